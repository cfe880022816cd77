// The task record: made, changed, copied and released.
#include "conv/task.h"

#include <algorithm>

#include "core/zelk_core.h"

namespace zelk {

// The memory holds no valid record yet: callers test for null and then assign all of it.
static conv_task *new_record() { return static_cast<conv_task *>(zelk_serv_malloc(sizeof(conv_task), 4096)); }

// The record's own copy of an array, or null for none. Of a rank that no execution takes nothing is kept.
static int32_t *keep(int32_t (&own)[most_dimensions], const int32_t *values, int32_t rank) {
  if (!values) return nullptr;
  // A negative rank copies nothing, and so does one above 7, which would overrun the array. The
  // result still isn't null, so the setting counts as given.
  if (rank <= most_dimensions) std::copy_n(values, std::max(rank, 0), own);
  return own;
}

static int32_t set(conv_task *task, int32_t setting, const int32_t *value) {
  if (!value) return CONV_NULL_POINTER;
  // Numbers outside 1 to 19 are unknown settings. Those inside without a case below exist but
  // can't be changed after creation.
  if (setting < 1 || setting > 19) return CONV_BAD_SETTING;
  switch (setting) {
  case CONV_SET_MODE:
    task->mode = *value;
    return CONV_OK;
  case CONV_SET_AUX:
    task->aux_setting = *value;
    return CONV_OK;
  case CONV_SET_START:
    // The length is the task's rank, so the caller's array must have that many values. It may go
    // away afterwards.
    task->start = keep(task->start_array, value, task->rank);
    return CONV_OK;
  case CONV_SET_DECIMATION:
    task->decimation = keep(task->decimation_array, value, task->rank);
    return CONV_OK;
  case CONV_SET_INTERNAL_PRECISION:
    task->internal_precision = *value;
    return CONV_OK;
  }
  return CONV_FIXED_SETTING;
}

} // namespace zelk

using namespace zelk;

// Neither the rank nor the codes are checked here, so a task can be made with values that an
// execution refuses. The caller's pointer is written only on success.
int32_t zelk_conv_avx2_newtaskx(conv_task **task, int32_t job, int32_t aux_code, int32_t mode, int32_t domain,
                                int32_t precision, int32_t rank, const int32_t *xshape, const int32_t *yshape,
                                const int32_t *zshape, const void *x, const int32_t *xstride) {
  if (!task || !xshape || !yshape || !zshape) return CONV_NULL_POINTER;
  conv_task *made = new_record();
  if (!made) return CONV_NO_TASK_MEMORY;
  *made = {};
  made->job = job;
  made->aux_code = aux_code;
  made->mode = mode;
  made->domain = domain;
  made->precision = made->internal_precision = precision;
  made->rank = rank;
  made->xshape = keep(made->xshape_array, xshape, rank);
  made->yshape = keep(made->yshape_array, yshape, rank);
  made->zshape = keep(made->zshape_array, zshape, rank);
  // Strides may be null, unlike shapes, and then stay null in the record.
  made->xstride = keep(made->xstride_array, xstride, rank);
  // Only the address is kept here, not the elements.
  made->x_data = x;
  conv_task_set_status(made, CONV_OK);
  *task = made;
  return CONV_OK;
}

int32_t zelk_conv_avx2_newtask(conv_task **task, int32_t job, int32_t aux_code, int32_t mode, int32_t domain,
                               int32_t precision, int32_t rank, const int32_t *xshape, const int32_t *yshape,
                               const int32_t *zshape) {
  return zelk_conv_avx2_newtaskx(task, job, aux_code, mode, domain, precision, rank, xshape, yshape, zshape, nullptr,
                                 nullptr);
}

int32_t zelk_conv_avx2_edittask(conv_task *task, int32_t setting, const int32_t *value) {
  if (!task) return CONV_NULL_POINTER;
  // An error sticks: after an edit with setting 25, a valid edit returns CONV_BAD_SETTING as well
  // and changes nothing.
  if (const int32_t status = conv_task_get_status(task)) return status;
  const int32_t status = set(task, setting, value);
  // Even a failed edit takes the commitment back; conv_task_commit sets it again only while the
  // status is CONV_OK.
  task->committed = 0;
  conv_task_set_status(task, status);
  return status;
}

int32_t zelk_conv_avx2_copytask(conv_task **copy, conv_task *task) {
  if (!copy || !task) return CONV_NULL_POINTER;
  if (const int32_t status = conv_task_get_status(task)) return status;
  conv_task *made = new_record();
  if (!made) return CONV_NO_TASK_MEMORY;
  *made = *task;
  // The assignment above left these pointers aimed at the arrays inside the old record. Each is
  // redirected to the copy's own array, or the copy would dangle once the original is deleted.
  // Null ones stay null.
  made->start = keep(made->start_array, task->start, task->rank);
  made->decimation = keep(made->decimation_array, task->decimation, task->rank);
  made->xshape = keep(made->xshape_array, task->xshape, task->rank);
  made->yshape = keep(made->yshape_array, task->yshape, task->rank);
  made->zshape = keep(made->zshape_array, task->zshape, task->rank);
  made->xstride = keep(made->xstride_array, task->xstride, task->rank);
  // Until the copy function replaces it, internal_data is still the original's. Data without such
  // a function can't be shared, so the copy fails.
  if (task->internal_data &&
      (!task->internal_copy || task->internal_copy(made, &made->internal_data, task->internal_data))) {
    // Just the record is freed, as the original goes on using its internal data.
    zelk_serv_free(made);
    return CONV_COPY_FAILED;
  }
  conv_task_set_status(made, CONV_OK);
  *copy = made;
  return CONV_OK;
}

int32_t zelk_conv_avx2_deletetask(conv_task **task) {
  if (!task) return CONV_NULL_POINTER;
  conv_task *const old = *task;
  // Deleting a null task succeeds, so a second call with the same variable does nothing.
  if (!old) return CONV_OK;
  int32_t status = CONV_OK;
  if (old->internal_data) {
    // A missing or failing release function is reported but stops nothing: data and record are
    // freed all the same.
    if (!old->internal_release || old->internal_release(old, old->internal_data)) status = CONV_RELEASE_FAILED;
    zelk_serv_free(old->internal_data);
  }
  zelk_serv_free(old);
  *task = nullptr;
  return status;
}

// The life of a task: what it keeps, how it stops, and the library's second set of names.
#include <vector>

#include "core/zelk_core.h"
#include "core/zelk_core_settings.h"
#include "tests/conv/arrays.h"

extern "C" {
// Follows tasks from creation through edits, copies and executions to deletion, and checks the
// status of each step. The declarations here borrow the types of the lower-case functions, so that
// the first test can call the library by its other names. The remaining tests cover three rules: a
// failed edit or execution sticks to its task, a task keeps its own copies of the caller's arrays,
// and foreign data attached to a task need callbacks to be copied and released.
decltype(zelk_conv_avx2_newtask) zelk_conv_avx2_NewTask;
decltype(zelk_conv_avx2_newtaskx) zelk_conv_avx2_NewTaskX;
decltype(zelk_conv_avx2_edittask) zelk_conv_avx2_EditTask;
decltype(zelk_conv_avx2_copytask) zelk_conv_avx2_CopyTask;
decltype(zelk_conv_avx2_deletetask) zelk_conv_avx2_DeleteTask;
decltype(zelk_conv_avx2_exec) zelk_conv_avx2_Exec;
decltype(zelk_conv_avx2_execx) zelk_conv_avx2_ExecX;
}

namespace zelk::test {

// Correlates lines of doubles, 3 with 4, for 6 lags.
static conv_task *new_task(int32_t rank = 1) {
  const numbers x = {3, 1, 1}, y = {4, 1, 1}, z = {6, 1, 1};
  conv_task *task = nullptr;
  EXPECT_EQ(zelk_conv_avx2_newtask(&task, CONV_CORRELATION, 0, CONV_DIRECT, CONV_REAL, CONV_DOUBLE, rank, x.data(),
                                   y.data(), z.data()),
            0);
  return task;
}
static const double x[] = {1, 2, 3}, y[] = {1, 1, 1, 1};

TEST(tasks, run_under_both_names) {
  double z[6] = {};
  // As y is all ones, each lag adds up a part of x: 3, 2 + 3, 1 + 2 + 3 twice, 1 + 2, and 1.
  const std::vector<double> all = {3, 5, 6, 6, 3, 1};
  const int32_t nx = 3, ny = 4, nz = 6, part = 2, start = 0, transforms = CONV_TRANSFORMS, stride = -1;
  conv_task *task = nullptr, *copy = nullptr;
  ASSERT_EQ(zelk_conv_avx2_NewTask(&task, CONV_CORRELATION, 0, CONV_DIRECT, CONV_REAL, CONV_DOUBLE, 1, &nx, &ny, &nz),
            0);
  EXPECT_EQ(zelk_conv_avx2_Exec(task, x, nullptr, y, nullptr, z, nullptr), 0);
  EXPECT_EQ(std::vector<double>(z, z + 6), all);
  EXPECT_EQ(zelk_conv_avx2_EditTask(task, CONV_SET_MODE, &transforms), 0);
  ASSERT_EQ(zelk_conv_avx2_CopyTask(&copy, task), 0);
  // The original goes before the copy runs, so the copy must not lean on anything it owned.
  EXPECT_EQ(zelk_conv_avx2_DeleteTask(&task), 0);
  std::fill_n(z, 6, 0);
  EXPECT_EQ(zelk_conv_avx2_Exec(copy, x, nullptr, y, nullptr, z, nullptr), 0);
  for (int i = 0; i < 6; ++i) EXPECT_NEAR(z[i], all[i], 1e-12);
  EXPECT_EQ(zelk_conv_avx2_DeleteTask(&copy), 0);

  // With an x of its own, stored backwards.
  const double second[] = {0, 1, 0, 0};
  ASSERT_EQ(zelk_conv_avx2_NewTaskX(&task, CONV_CORRELATION, 0, CONV_DIRECT, CONV_REAL, CONV_DOUBLE, 1, &nx, &ny, &part,
                                    x, &stride),
            0);
  EXPECT_EQ(zelk_conv_avx2_EditTask(task, CONV_SET_START, &start), 0);
  EXPECT_EQ(zelk_conv_avx2_ExecX(task, second, nullptr, z, nullptr), 0);
  // The stride -1 makes x read as 3, 2, 1 from the lowest address. The single 1 in second picks
  // the middle element at lag 0 and the first at lag 1; read forwards, x would give 2 and 1.
  EXPECT_EQ(z[0], 2);
  EXPECT_EQ(z[1], 3);
  EXPECT_EQ(zelk_conv_avx2_DeleteTask(&task), 0);

  const zelk_complex_double i = {0, 1};
  zelk_complex_double product;
  const int32_t one = 1;
  zelk_conv_avx2_newtask(&task, CONV_CORRELATION, 0, CONV_DIRECT, CONV_COMPLEX, CONV_DOUBLE, 1, &one, &one, &one);
  EXPECT_EQ(zelk_conv_avx2_exec(task, &i, nullptr, &i, nullptr, &product, nullptr), 0);
  EXPECT_EQ(product.re, -1); // nothing is conjugated
  EXPECT_EQ(product.im, 0);
  zelk_conv_avx2_deletetask(&task);
}

TEST(tasks, stop_at_a_failure) {
  const int32_t value = 1;
  double z[6];
  const struct {
    int32_t setting;
    const int32_t *value;
    int32_t status;
  } edits[] = {{CONV_SET_MODE, &value, 0},
               {CONV_SET_AUX, &value, 0},
               {CONV_SET_START, &value, 0},
               {CONV_SET_DECIMATION, &value, 0},
               {CONV_SET_INTERNAL_PRECISION, &value, 0},
               {1, &value, -2212},
               {8, &value, -2212},
               {19, &value, -2212},
               {0, &value, -2211},
               {20, &value, -2211},
               {25, nullptr, -5}};
  for (const auto &edit : edits) {
    conv_task *task = new_task(), *copy = nullptr;
    EXPECT_EQ(zelk_conv_avx2_edittask(task, edit.setting, edit.value), edit.status) << edit.setting;
    if (edit.status) {
      // This edit would be valid on a fresh task, but the first failure stays and every later call
      // except the deletion returns it.
      EXPECT_EQ(zelk_conv_avx2_edittask(task, CONV_SET_MODE, &value), edit.status);
      EXPECT_EQ(zelk_conv_avx2_copytask(&copy, task), edit.status);
      EXPECT_EQ(zelk_conv_avx2_exec(task, x, nullptr, y, nullptr, z, nullptr), edit.status);
      EXPECT_EQ(copy, nullptr);
    }
    EXPECT_EQ(zelk_conv_avx2_deletetask(&task), 0);
    EXPECT_EQ(task, nullptr);
  }

  conv_task *task = new_task();
  EXPECT_EQ(zelk_conv_avx2_execx(task, y, nullptr, z, nullptr), -2331); // it has no x
  // All arguments are good this time; the status is that of the execution before.
  EXPECT_EQ(zelk_conv_avx2_exec(task, x, nullptr, y, nullptr, z, nullptr), -2331);
  EXPECT_EQ(zelk_conv_avx2_deletetask(&task), 0);
  // The first deletion cleared the pointer, so a second one is harmless, unlike a null address.
  EXPECT_EQ(zelk_conv_avx2_deletetask(&task), 0);
  EXPECT_EQ(zelk_conv_avx2_deletetask(nullptr), -5);
  EXPECT_EQ(zelk_conv_avx2_edittask(nullptr, 3, &value), -5);
  EXPECT_EQ(zelk_conv_avx2_copytask(&task, nullptr), -5);
  EXPECT_EQ(zelk_conv_avx2_execx(nullptr, y, nullptr, z, nullptr), -5);
  EXPECT_EQ(zelk_conv_avx2_newtask(&task, 1, 0, 1, 1, 1, 1, &value, nullptr, &value), -5);
  zelk_core_fail_allocation(0);
  EXPECT_EQ(zelk_conv_avx2_newtask(&task, 1, 0, 1, 1, 1, 1, &value, &value, &value), -4);
  zelk_core_fail_allocation(-1);
  EXPECT_EQ(task, nullptr);
}

TEST(tasks, keep_copies_of_their_arrays) {
  // A task can be made with any of these ranks. Only its execution refuses those other than 3 and
  // 7, and does so before it misses x.
  for (const int32_t rank : {-1, 0, 3, 7, 8, 1000}) {
    const std::vector<int32_t> sizes(1000, 2);
    conv_task *task = nullptr, *copy = nullptr;
    ASSERT_EQ(
        zelk_conv_avx2_newtaskx(&task, 1, 0, 1, 1, 1, rank, sizes.data(), sizes.data(), sizes.data(), x, sizes.data()),
        0);
    std::vector<int32_t> start(1000, 1);
    EXPECT_EQ(zelk_conv_avx2_edittask(task, CONV_SET_START, start.data()), 0);
    // Overwrites the caller's array after the edit; the 1 expected below shows that the task had
    // copied it.
    start.assign(1000, 5);
    ASSERT_EQ(zelk_conv_avx2_copytask(&copy, task), 0);
    EXPECT_EQ(zelk_conv_avx2_edittask(task, CONV_SET_START, start.data()), 0);
    EXPECT_EQ(copy->decimation, nullptr);
    // Pointers must lead into the copy itself. Taken over unchanged, they would point into the
    // original and follow its next edit.
    EXPECT_EQ(copy->xstride, copy->xstride_array);
    EXPECT_EQ(copy->start, copy->start_array);
    if (rank == 3 || rank == 7) {
      EXPECT_EQ(copy->start[rank - 1], 1);
      EXPECT_EQ(copy->xshape[rank - 1], 2);
    } else {
      double z;
      EXPECT_EQ(zelk_conv_avx2_exec(copy, nullptr, nullptr, y, nullptr, &z, nullptr), -2301);
    }
    zelk_conv_avx2_deletetask(&task);
    zelk_conv_avx2_deletetask(&copy);
  }
}

TEST(tasks, carry_data_of_others) {
  const int64_t blocks = zelk_core_live_blocks();
  conv_task *task = new_task(), *copy = nullptr;
  task->internal_data = zelk_serv_malloc(8, 16);
  EXPECT_EQ(zelk_conv_avx2_copytask(&copy, task), -2230);
  task->internal_copy = [](conv_task *, void **data, void *) { return *data = zelk_serv_malloc(8, 16), 0; };
  // Unlike a failed edit, the refused copy above has not stopped the task, so it succeeds once a
  // callback is there.
  ASSERT_EQ(zelk_conv_avx2_copytask(&copy, task), 0);
  EXPECT_NE(copy->internal_data, task->internal_data);
  EXPECT_EQ(zelk_conv_avx2_deletetask(&copy), -2240); // nobody releases it
  task->internal_release = [](conv_task *, void *) { return 0; };
  EXPECT_EQ(zelk_conv_avx2_deletetask(&task), 0);
  EXPECT_EQ(zelk_core_live_blocks(), blocks);
}

} // namespace zelk::test

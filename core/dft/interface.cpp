// Descriptors for the kernel library's own domains: its record behind other names.
//
// What the names have in common stands first, on the record itself. Statuses are those of zelk_avx2/dft.h.
#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <utility>

#include "core/zelk_core_dft.h"

// A handle whose creation failed is empty, and what follows then fails, too: callers may look at the last status only.
static int32_t created(dfti_node **handle, int32_t status) {
  if (status) *handle = nullptr;
  return status;
}

// A null descriptor, as a failed creation leaves it, is answered with DFT_INVALID before its
// method table is touched.
static int32_t commit(dfti_node *node) { return node ? node->methods->prepare_commit(node) : int32_t(DFT_INVALID); }

// In place without an output. The pointers to the computations are there once a descriptor is committed.
static int32_t compute(dfti_node *node, dfti_compute *dfti_node::*direction, void *data, void *output = nullptr) {
  // `direction` points to a member, so one body serves both ways. A descriptor whose pointer isn't
  // set yet gives DFT_INVALID instead of a call through null.
  if (!node || !(node->*direction)) return DFT_INVALID;
  return (node->*direction)(node, data, output, nullptr, nullptr, nullptr);
}

static int32_t release(dfti_node **handle) {
  // The caller's handle is emptied before the descriptor is destroyed, so releasing it a second
  // time finds null and returns DFT_INVALID. Copies of the pointer held elsewhere are not cleared.
  dfti_node *const node = std::exchange(*handle, nullptr);
  if (!node) return DFT_INVALID;
  node->destroy(node);
  return DFT_OK;
}

// Settings that are whole numbers, by their public numbers.
static int32_t set_number(dfti_node *node, int64_t parameter, int64_t value) {
  // The entries below pass on whatever the handle holds, so the check for null is made here for
  // them.
  if (!node) return DFT_INVALID;
  switch (parameter) {
  case 10:
    node->conj_even_storage = int32_t(value);
    return DFT_OK;
  case 11:
    // compute_array reads this on each call to decide whether the caller passed an output, so it
    // has to agree with how the computation is called.
    node->placement = int32_t(value);
    return DFT_OK;
  case 21:
    node->packed_format = int32_t(value);
    return DFT_OK;
  // Accepted so that callers go on, but nothing is stored.
  case 26:
    return DFT_OK; // threads that share a descriptor: as many as there are
  default:
    // The descriptor stays as it was.
    return DFT_UNSUPPORTED;
  }
}

// The texts are literals: they last as long as the program and must not be freed.
static const char *text_of(int64_t status) {
  switch (status) {
  case DFT_OK:
    return "No error";
  case DFT_NO_MEMORY:
    return "Not enough memory";
  case DFT_INVALID:
    return "The descriptor is missing or its settings contradict each other";
  case DFT_UNSUPPORTED:
    return "The setting isn't supported";
  case DFT_TOO_LONG:
    return "The transform is too long";
  default:
    return "Internal error";
  }
}

// ---- for trigonometric transforms: real lines, one a call, from threads that have work of their own ----

static int32_t create_line(dfti_node **handle, decltype(zelk_dft_avx2_dfti_create_dr1d) *create, int64_t domain,
                           int64_t rank, int64_t length) {
  // Tested before anything is created, so the handle can be emptied without losing a descriptor.
  if (domain != DFT_REAL || rank != 1) return created(handle, DFT_UNSUPPORTED);
  const int32_t status = created(handle, create(handle, length, nullptr));
  // Only after a status of zero, because created() has emptied the handle otherwise.
  if (!status) (*handle)->thread_limit = 1;
  return status;
}

// The unnamed float is not read. The precision comes from the create function handed on.
int32_t zelk_dft_dfti_create_descriptor_s_1d(dfti_node **handle, float, int64_t domain, int64_t rank, int64_t length) {
  return create_line(handle, zelk_dft_avx2_dfti_create_sr1d, domain, rank, length);
}
int32_t zelk_dft_dfti_create_descriptor_d_1d(dfti_node **handle, double, int64_t domain, int64_t rank, int64_t length) {
  return create_line(handle, zelk_dft_avx2_dfti_create_dr1d, domain, rank, length);
}
// Everything arrives by address here, the handle too, and only the descriptor itself may be null.
int32_t zelk_dft_dfti_set_value_intval(dfti_node **handle, const int64_t *parameter, const int64_t *value) {
  return set_number(*handle, *parameter, *value);
}
int32_t zelk_dft_dfti_commit_descriptor_external(dfti_node **handle) { return commit(*handle); }
int32_t zelk_dft_dfti_free_descriptor_external(dfti_node **handle) { return release(handle); }

int32_t zelk_dft_dfti_compute_forward_s(dfti_node **handle, float *data) {
  return compute(*handle, &dfti_node::compute_forward, data);
}
int32_t zelk_dft_dfti_compute_forward_d(dfti_node **handle, double *data) {
  return compute(*handle, &dfti_node::compute_forward, data);
}
int32_t zelk_dft_dfti_compute_backward_s(dfti_node **handle, float *data) {
  return compute(*handle, &dfti_node::compute_backward, data);
}
int32_t zelk_dft_dfti_compute_backward_d(dfti_node **handle, double *data) {
  return compute(*handle, &dfti_node::compute_backward, data);
}

// A text longer than `size` - 1 characters is cut and still ends in a zero. The size is converted
// to an unsigned one, so it must not be negative.
void zelk_dft_dfti_error_message_external(char *text, int64_t size, const int64_t *status) {
  std::snprintf(text, size_t(size), "%s", text_of(*status));
}

// ---- for convolutions: whole arrays, lengths beginning with the slowest dimension ----

int32_t zelk_dft_dfticreatedescriptor_s_1d(dfti_node **handle, int32_t domain, int64_t length) {
  // Every domain but DFT_REAL gets a complex descriptor, whereas create_line refuses it.
  const auto create = domain == DFT_REAL ? zelk_dft_avx2_dfti_create_sr1d : zelk_dft_avx2_dfti_create_sc1d;
  return created(handle, create(handle, length, nullptr));
}
int32_t zelk_dft_dfticreatedescriptor_d_1d(dfti_node **handle, int32_t domain, int64_t length) {
  const auto create = domain == DFT_REAL ? zelk_dft_avx2_dfti_create_dr1d : zelk_dft_avx2_dfti_create_dc1d;
  return created(handle, create(handle, length, nullptr));
}

// The type of `create` is taken from one of the four functions, so all four have to keep the same
// signature.
static int32_t create_array(dfti_node **handle, decltype(zelk_dft_avx2_dfti_create_dcmd) *create, int32_t rank,
                            const int64_t *lengths) {
  int64_t fastest_first[7];
  // The array above holds seven lengths, so the rank must be checked before the copy. A rank of
  // zero is refused as well.
  if (rank < 1 || rank > 7) return created(handle, DFT_INVALID);
  // Callers name the slowest dimension first and the library the fastest: lengths 4, 5, 6 become
  // 6, 5, 4.
  std::reverse_copy(lengths, lengths + rank, fastest_first);
  return created(handle, create(handle, rank, fastest_first, nullptr));
}
int32_t zelk_dft_dfticreatedescriptor_s_md(dfti_node **handle, int32_t domain, int32_t rank, const int64_t *lengths) {
  const auto create = domain == DFT_REAL ? zelk_dft_avx2_dfti_create_srmd : zelk_dft_avx2_dfti_create_scmd;
  return create_array(handle, create, rank, lengths);
}
int32_t zelk_dft_dfticreatedescriptor_d_md(dfti_node **handle, int32_t domain, int32_t rank, const int64_t *lengths) {
  const auto create = domain == DFT_REAL ? zelk_dft_avx2_dfti_create_drmd : zelk_dft_avx2_dfti_create_dcmd;
  return create_array(handle, create, rank, lengths);
}

int32_t zelk_dft_dftisetvalue(dfti_node *node, int32_t parameter, ...) {
  va_list value;
  va_start(value, parameter);
  int32_t status = DFT_INVALID;
  // The parameter alone tells the type of the argument that follows: a double for 4 and 5, a
  // 32-bit integer for the others. Reading it as another type than the caller passed is undefined,
  // so a new setting with a double has to be added to this test. A scale for a null descriptor
  // keeps the DFT_INVALID from above.
  if (parameter != 4 && parameter != 5)
    status = set_number(node, parameter, va_arg(value, int32_t));
  else if (node)
    status = node->methods->set_scale(node, va_arg(value, double), parameter);
  va_end(value);
  return status;
}

int32_t zelk_dft_dfticommitdescriptor(dfti_node *node) { return commit(node); }

// The output follows the data where the descriptor wants one.
static int32_t compute_array(dfti_node *node, dfti_compute *dfti_node::*direction, void *data, va_list more) {
  // The argument is read only if the descriptor is out of place: in place callers may leave it
  // out, and reading one that isn't there is undefined. A null descriptor is let through as in
  // place, and compute() then refuses it.
  void *const output = node && node->placement == DFT_OUT_OF_PLACE ? va_arg(more, void *) : nullptr;
  return compute(node, direction, data, output);
}
int32_t zelk_dft_dfticomputeforward(dfti_node *node, void *data, ...) {
  va_list more;
  va_start(more, data);
  // The status is kept in a variable because va_end has to run before the return.
  const int32_t status = compute_array(node, &dfti_node::compute_forward, data, more);
  va_end(more);
  return status;
}
int32_t zelk_dft_dfticomputebackward(dfti_node *node, void *data, ...) {
  va_list more;
  va_start(more, data);
  const int32_t status = compute_array(node, &dfti_node::compute_backward, data, more);
  va_end(more);
  return status;
}

int32_t zelk_dft_dftifreedescriptor(dfti_node **handle) { return release(handle); }
// Gives 1 if both are the same status and 0 if not.
int32_t zelk_dft_dftierrorclass(int64_t status, int64_t error) { return status == error; }

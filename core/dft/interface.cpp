// Descriptors for the kernel library's own domains: its record behind other names.
//
// What the names have in common stands first, on the record itself. Statuses are those of zelk_avx2/dft.h.
#include <cstdio>
#include <utility>

#include "core/zelk_core_dft.h"

// A handle whose creation failed is empty, and what follows then fails, too: callers may look at the last status only.
static int32_t created(dfti_node **handle, int32_t status) {
  if (status) *handle = nullptr;
  return status;
}

static int32_t commit(dfti_node *node) { return node ? node->methods->prepare_commit(node) : int32_t(DFT_INVALID); }

// In place without an output. The pointers to the computations are there once a descriptor is committed.
static int32_t compute(dfti_node *node, dfti_compute *dfti_node::*direction, void *data, void *output = nullptr) {
  if (!node || !(node->*direction)) return DFT_INVALID;
  return (node->*direction)(node, data, output, nullptr, nullptr, nullptr);
}

static int32_t release(dfti_node **handle) {
  dfti_node *const node = std::exchange(*handle, nullptr);
  if (!node) return DFT_INVALID;
  node->destroy(node);
  return DFT_OK;
}

// Settings that are whole numbers, by their public numbers.
static int32_t set_number(dfti_node *node, int64_t parameter, int64_t value) {
  if (!node) return DFT_INVALID;
  switch (parameter) {
  case 10: node->conj_even_storage = int32_t(value); return DFT_OK;
  case 21: node->packed_format = int32_t(value); return DFT_OK;
  case 26: return DFT_OK; // threads that share a descriptor: as many as there are
  default: return DFT_UNSUPPORTED;
  }
}

static const char *text_of(int64_t status) {
  switch (status) {
  case DFT_OK: return "No error";
  case DFT_NO_MEMORY: return "Not enough memory";
  case DFT_INVALID: return "The descriptor is missing or its settings contradict each other";
  case DFT_UNSUPPORTED: return "The setting isn't supported";
  case DFT_TOO_LONG: return "The transform is too long";
  default: return "Internal error";
  }
}

// ---- for trigonometric transforms: real lines, one a call, from threads that have work of their own ----

static int32_t create_line(dfti_node **handle, decltype(zelk_dft_avx2_dfti_create_dr1d) *create, int64_t domain,
                           int64_t rank, int64_t length) {
  if (domain != DFT_REAL || rank != 1) return created(handle, DFT_UNSUPPORTED);
  const int32_t status = created(handle, create(handle, length, nullptr));
  if (!status) (*handle)->thread_limit = 1;
  return status;
}

int32_t zelk_dft_dfti_create_descriptor_s_1d(dfti_node **handle, float, int64_t domain, int64_t rank, int64_t length) {
  return create_line(handle, zelk_dft_avx2_dfti_create_sr1d, domain, rank, length);
}
int32_t zelk_dft_dfti_create_descriptor_d_1d(dfti_node **handle, double, int64_t domain, int64_t rank, int64_t length) {
  return create_line(handle, zelk_dft_avx2_dfti_create_dr1d, domain, rank, length);
}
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

void zelk_dft_dfti_error_message_external(char *text, int64_t size, const int64_t *status) {
  std::snprintf(text, size_t(size), "%s", text_of(*status));
}

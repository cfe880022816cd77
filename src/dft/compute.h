// The functions that compute with a chain of nodes.
#pragma once

#include "frame/work.h"
#include "zelk_avx2/dft.h"

namespace zelk::dft {

// Installs them in the first node, and how many arrays they take.
template <class T> void set_complex_functions(dfti_node *top);
template <class T> void set_real_functions(dfti_node *top);

// Calls run(work) with a work area for the chain's kernels: null if they need none, on the stack up to 16 KiB.
template <class Run> int32_t with_work_area(const dfti_node *top, const Run &run) {
  constexpr int64_t most_on_stack = 16 << 10;
  const int64_t bytes = top->max_work_size;
  if (bytes <= 0) return run(nullptr);
  if (bytes < most_on_stack) {
    alignas(4096) char area[most_on_stack];
    return run(area);
  }
  const work<char> area = obtain<char>(bytes, 4096);
  return area ? run(area.get()) : int32_t(DFT_NO_MEMORY);
}

// Element `offset` of an array of elements of this size.
inline void *element(void *array, int64_t offset, int64_t size) { return static_cast<char *>(array) + offset * size; }

} // namespace zelk::dft

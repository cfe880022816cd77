// The functions that compute with a chain of nodes.
#pragma once

#include <cstdlib>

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

// Calls run(from, to) for transforms that lie so many bytes apart. In place, spectra may lie further apart than their
// signals: then the last one goes first.
template <class Run> int32_t each_transform(int64_t count, bool in_place, const char *from, int64_t in_step, char *to,
                                            int64_t out_step, const Run &run) {
  if (in_place && std::abs(out_step) > std::abs(in_step)) {
    from += in_step * (count - 1);
    to += out_step * (count - 1);
    in_step = -in_step;
    out_step = -out_step;
  }
  int32_t status = DFT_OK;
  for (; count > 0 && !status; --count, from += in_step, to += out_step) status = run(from, to);
  return status;
}

} // namespace zelk::dft

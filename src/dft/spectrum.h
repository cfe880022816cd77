// Where the numbers of a real signal's spectrum lie along one dimension.
#pragma once

#include <algorithm>

#include "simd/reg.h"
#include "zelk_avx2/dft.h"

namespace zelk::dft {

// Complex storage has them in the order of this format, too.
inline int32_t format_of(const dfti_node *node) {
  return node->conj_even_storage == DFT_PAIRS ? int32_t(DFT_CCS) : node->packed_format;
}
// What the node's backward kernel reads.
inline int32_t kernel_format(const dfti_node *node) {
  const bool paired = node->internal_rank >= 2 && node->placement == DFT_OUT_OF_PLACE;
  return paired && format_of(node) == DFT_CCS ? int32_t(DFT_PERM) : format_of(node);
}

// A spectrum along one dimension as complex numbers X(0) .. X(n/2); then offsets and distances count these, or reals.
inline bool is_whole(const dfti_node *node) {
  return node->conj_even_storage == DFT_PAIRS ||
         (node->conj_even_storage == DFT_PACKED && node->packed_format == DFT_CCS);
}
inline int64_t spectrum_unit(const dfti_node *node) { return node->conj_even_storage == DFT_PAIRS ? 2 : 1; }

struct spectrum_order {
  int64_t pair;  // the real part of X(1); the others follow
  int64_t last;  // X(n/2) for even n
  int64_t slots; // all
};
inline spectrum_order order_of(int32_t format, int64_t n) {
  if (format == DFT_CCS) return {2, n, n / 2 * 2 + 2};
  if (format == DFT_PERM && n % 2 == 0) return {2, 1, n};
  return {1, n - 1, n};
}

// A plane of n1 times n2 real numbers whose first dimension is still transformed: columns 0 and (n1 even) n1/2 are the
// spectra of real signals. Writes what follows from their first halves. Rows of complex numbers are `row` reals apart.
template <class T> void complete_columns(T *plane, int64_t row, int64_t n1, int64_t n2) {
  for (int64_t column = 0; column <= n1 / 2; column += n1 % 2 ? n1 : std::max<int64_t>(n1 / 2, 1)) {
    T *const x = plane + 2 * column;
    store(x + 1, T(0));
    if (n2 % 2 == 0) store(x + row * (n2 / 2) + 1, T(0));
    for (int64_t j = n2 / 2 + 1; j < n2; ++j) {
      store(x + row * j, load<T>(x + row * (n2 - j)));
      store(x + row * j + 1, -load<T>(x + row * (n2 - j) + 1));
    }
  }
}

} // namespace zelk::dft

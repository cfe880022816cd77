// Rows of a dense row-major block times a piece of a vector.
#pragma once

#include "rounding/orders.h"
#include "rounding/terms.h"

namespace zelk {

// Row r of `size`, each product by `Step`. With a `start`, the sum begins with it. Rows in whole eights keep a register
// of sums, the others up to four.
template <class Step = plain_step, class T, class... Start>
ZELK_INLINE element_register<T> dense_row(const T *block, int64_t size, int64_t r, const T *x, Start... start) {
  const auto terms = products_of<Step>(in_a_row<T>{block + r * size}, in_a_row<T>{x});
  if constexpr (!is_complex<T>) {
    if (r >= size / 8 * 8) return sum_row<by_quarters<T>>(0, size, terms, start...);
  }
  return sum_row<by_lanes<real_of<T>>>(0, size, terms, start...);
}

} // namespace zelk

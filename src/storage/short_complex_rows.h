// The sums of several short rows of complex elements at once, for kernels that round all products: see
// storage/short_rows.h. The parts of a sum never meet, so each has its own addends, and rows sit side by side as real
// ones do.
#pragma once

#include "simd/split.h"
#include "storage/short_rows.h"

namespace zelk::ZELK_WIDTH {

// The sums are those of difference_step<conjugates>: one part adds the difference of two products, the other part adds
// two products in turn.
template <row_sum how, bool conjugates, class T> struct short_complex_rows {
  using V = reg<real_of<T>>;
  static constexpr int width = lanes<V>, rows = row_run<T>::rows;
  // Beyond so many entries a row on average, the addends of double complex rows leave no room in the first cache.
  static constexpr int mean = sizeof(T) == 16 ? 24 : row_run<T>::mean;
  static_assert(how.smallest().rounded && how.rest.rounded == sum_rest::all, "complex rows abreast round all products");

  row_run<T> run;
  run_addends<addend::number, real_of<T>> differences;
  run_addends<addend::pair, real_of<T>> products;

  ZELK_INLINE void collect(const T *values, const unaligned<index_t> *indices, const unaligned<T> *x, int64_t p) {
    const V low = load<V>(values), high = load<V>(values + width / 2);
    const V even = low_halves(low, high), odd = high_halves(low, high); // so that the parts come in order
    const V re = real_parts(even, odd), im = imaginary_parts(even, odd);
    const split<V> at = gather_split<V>([=](int i) { return x + indices[parts_order<V>(i)]; });
    const V straight = im * at.im, crossed = im * at.re;
    store(differences.first + p, conjugates ? fma(re, at.im, -crossed) : fma(re, at.re, -straight));
    store(products.first + p, conjugates ? re * at.re : crossed);
    store(products.second + p, conjugates ? straight : re * at.im);
  }

  // Takes the rows from row i on. Returns false if other ways are better.
  __attribute__((noinline)) bool take(const csr_matrix<T> &a, int64_t i, const unaligned<T> *x) {
    if (!run.find(a, i, longest_short_row(how)) || run.is_even) return false;
    if (run.count < width || run.count > mean * rows) return false;
    run.template for_registers<width>([ =, this ](const T *values, const auto *indices, int64_t p)
                                          __attribute__((always_inline)) { collect(values, indices, x, p); });
    return true;
  }

  // put(r, sums) for the elements of y that belong to row r and those behind it, as many as a register holds.
  template <class Put> ZELK_INLINE void finish(const Put &put) const {
    for (int r = 0; r < rows; r += width) {
      const V one = differences.template sums<how>(run, r), other = products.template sums<how>(run, r);
      const V re = conjugates ? other : one, im = conjugates ? one : other;
      const V low = alternate_low(re, im), high = alternate_high(re, im);
      put(r, low_halves(low, high));
      put(r + width / 2, high_halves(low, high));
    }
  }
};

} // namespace zelk::ZELK_WIDTH

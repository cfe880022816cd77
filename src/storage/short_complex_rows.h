// The sums of several short rows of complex elements at once, for kernels that round all products: see
// storage/short_rows.h. The parts of a sum never meet, so each has its own addends, and rows sit side by side as real
// ones do.
#pragma once

#include "simd/split.h"
#include "storage/short_rows.h"

namespace zelk::ZELK_WIDTH {

// What the products of an entry are to the parts of a sum. difference_step takes one from the other first where they
// are subtracted.
template <class Step> struct parts_addends;
template <> struct parts_addends<plain_step> {
  static constexpr addend real = addend::pair, imaginary = addend::pair;
  static constexpr bool conjugates = false;
};
template <bool conj> struct parts_addends<difference_step<conj>> {
  static constexpr addend real = conj ? addend::pair : addend::number, imaginary = conj ? addend::number : addend::pair;
  static constexpr bool conjugates = conj;
};

template <row_sum how, class Step, class T> struct short_complex_rows {
  using V = reg<real_of<T>>;
  using addends = parts_addends<Step>;
  static constexpr int width = lanes<V>, rows = row_run<T>::rows;
  static_assert(how.smallest().rounded && how.rest.rounded == sum_rest::all, "complex rows abreast round all products");

  row_run<T> run;
  run_addends<addends::real, real_of<T>> real;
  run_addends<addends::imaginary, real_of<T>> imaginary;

  ZELK_INLINE void collect(const T *values, const unaligned<index_t> *indices, const unaligned<T> *x, int64_t p) {
    const V low = load<V>(values), high = load<V>(values + width / 2);
    const V even = low_halves(low, high), odd = high_halves(low, high); // so that the parts come in order
    const V re = real_parts(even, odd), im = imaginary_parts(even, odd);
    const split<V> at = gather_split<V>([=](int i) { return x + indices[parts_order<V>(i)]; });
    const V straight = im * at.im, crossed = im * at.re;
    if constexpr (addends::real == addend::pair) {
      store(real.first + p, re * at.re);
      store(real.second + p, addends::conjugates ? straight : -straight);
    } else {
      store(real.first + p, fma(re, at.re, -straight));
    }
    if constexpr (addends::imaginary == addend::pair) {
      store(imaginary.first + p, crossed);
      store(imaginary.second + p, re * at.im);
    } else {
      store(imaginary.first + p, fma(re, at.im, -crossed));
    }
  }

  // Takes the rows from row i on. Returns false if other ways are better.
  __attribute__((noinline)) bool take(const csr_matrix<T> &a, int64_t i, const unaligned<T> *x) {
    if (!run.find(a, i, longest_short_row(how)) || run.is_even || run.count < width) return false;
    run.template for_registers<width>([ =, this ](const T *values, const auto *indices, int64_t p)
                                          __attribute__((always_inline)) { collect(values, indices, x, p); });
    return true;
  }

  // put(r, sums) for row r of the run and those behind it, as many as a register has elements.
  template <class Put> ZELK_INLINE void finish(const Put &put) const {
    for (int r = 0; r < rows; r += width) {
      const V re = real.template sums<how>(run, r), im = imaginary.template sums<how>(run, r);
      const V low = alternate_low(re, im), high = alternate_high(re, im);
      put(r, low_halves(low, high));
      put(r + width / 2, high_halves(low, high));
    }
  }
};

// add_up_rows() for such rows: put(i, sums) gets the sums themselves.
template <row_sum how, class Step, class T, class Put, class InTurn>
ZELK_INLINE void add_up_complex_rows(int64_t i, int64_t end, const csr_matrix<T> &a, const unaligned<T> *x,
                                     const Put &put, const InTurn &in_turn) {
  if (end - i <= foreseen_rows) return in_turn(i, end);
  short_complex_rows<how, Step, T> few;
  const auto at_once = [&](int64_t i) {
    if (!few.take(a, i, x)) return false;
    few.finish([&](int r, auto sums) { put(i + r, sums); });
    return true;
  };
  walk_runs(i, end, few.rows, at_once, in_turn);
}

} // namespace zelk::ZELK_WIDTH

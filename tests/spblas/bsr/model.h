// The product of a block with a vector once more, one number at a time, every rounding written out.
#pragma once

#include <cmath>

#include "rounding/orders.h"
#include "simd/width.h"
#include "tests/support/elements.h"
#include "tests/support/steps.h"
#include "tests/support/sums.h"

namespace zelk::ZELK_WIDTH::test {

using namespace zelk::test;

// alpha·a, or alpha·conj(a): three ways to round a complex one.
enum class rounded { one, other, all };
template <class T> T times_alpha(T alpha, T a, bool conjugated, rounded how = rounded::one) {
  if constexpr (is_complex<T>) {
    const T b = conjugated ? T{a.re, -a.im} : a;
    if (how == rounded::all) return {b.re * alpha.re - b.im * alpha.im, b.re * alpha.im + b.im * alpha.re};
    if (conjugated && how == rounded::one)
      return {std::fma(a.im, alpha.im, a.re * alpha.re), std::fma(a.re, alpha.im, -(a.im * alpha.re))};
    const real_of<T> re = std::fma(b.re, alpha.re, -(b.im * alpha.im));
    if (how == rounded::one) return {re, std::fma(b.im, alpha.re, b.re * alpha.im)};
    return {re, std::fma(b.re, alpha.im, b.im * alpha.re)};
  } else {
    return alpha * a;
  }
}

// sum + t·x with the products of x.im rounded, and added last.
template <class T> T add_paired(T sum, T t, T x) { return test::add_half_fused(sum, x, t); }

template <class T> struct line_model {
  static constexpr bool is_float = std::is_same_v<T, float>;
  static constexpr int lanes = 32 / sizeof(real_of<T>); // of partial sums
  int64_t size;
  T alpha;
  bool conjugated = false;
  bool has_short_ends = false; // single precision

  T entry(const T *block, int64_t line, int64_t k) const { return block[line * size + k]; }
  T scaled(T a, rounded how = rounded::one) const { return times_alpha(alpha, a, conjugated, how); }

  // What a line beyond the last eight adds to an element: products `from` to `end` - 1, rounded.
  T add_single_line(T sum, const T *line, int64_t count, const T *x) const {
    const auto add = [&](T &s, int64_t k, bool) { s = add_rounded(s, scaled(line[k]), x[k]); };
    if constexpr (is_complex<T>) {
      return add_up<T>(lanes == 8 ? rounded_by_8 : rounded_by_4, count, add, sum);
    } else if constexpr (is_single<T>) {
      return add_up<T>(row_sum{{{16, 16, true}, {4, 4, true}}, rounded_rest}, count, add, sum);
    } else {
      return add_up<T>(rounded_by_4, count, add, sum);
    }
  }

  void dots(const T *block, const T *x, T *y) const {
    const int64_t eights = size / 8 * 8, whole = is_float && !has_short_ends ? size : size / lanes * lanes;
    for (int64_t i = 0; i < size; ++i) {
      if (i >= eights) {
        y[i] = add_single_line(y[i], block + i * size, size, x);
        continue;
      }
      std::vector<T> sums(lanes);
      for (int64_t k = 0; k < whole; ++k)
        sums[k % lanes] = add_fused(sums[k % lanes], scaled(entry(block, i, k)), x[k]);
      y[i] = sum_of(y[i], meet(sums));
      for (int64_t k = whole; k < size; ++k) {
        const bool usual = i % 4 == 3 && !conjugated;
        const T t = scaled(entry(block, i, k), usual ? rounded::one : rounded::other);
        y[i] = is_complex<T> ? add_paired(y[i], t, x[k]) : add_fused(y[i], t, x[k]);
      }
    }
  }

  void updates(const T *block, const T *x, T *y) const {
    const int64_t eights = size / 8 * 8, fours = size / 4 * 4;
    for (int64_t j = 0; j < eights; j += 8) {
      for (int64_t i = 0; i < size; ++i) {
        const auto at = [&](int64_t k) { return entry(block, j + k, i); };
        if constexpr (is_complex<T>) {
          real_of<T> apart = scaled(at(1)).im * x[j + 1].im;
          for (int64_t k = 0; k < 8; ++k) {
            const T t = scaled(at(k)), by = x[j + k];
            if (k != 1) apart = std::fma(t.im, by.im, apart);
            y[i].re = std::fma(t.re, by.re, y[i].re);
            y[i].im = std::fma(t.re, by.im, std::fma(t.im, by.re, y[i].im));
          }
          y[i].re -= apart;
        } else if (i < fours || (is_float && !has_short_ends)) {
          for (int64_t k = 0; k < 8; ++k) y[i] = std::fma(at(k), alpha * x[j + k], y[i]);
        } else {
          T pair[4];
          for (int k = 0; k < 4; ++k) {
            const T last = at(k + 4) * (alpha * x[j + k + 4]);
            pair[k] = is_float ? at(k) * (alpha * x[j + k]) + last : std::fma(alpha * at(k), x[j + k], last);
          }
          y[i] = ((pair[0] + pair[2]) + (pair[1] + pair[3])) + y[i];
        }
      }
    }
    for (int64_t j = eights; j < size; ++j) {
      for (int64_t i = 0; i < size; ++i) {
        const T a = entry(block, j, i);
        if constexpr (is_complex<T>)
          y[i] = i < fours || conjugated ? add_fused(y[i], scaled(a), x[j])
                                         : add_paired(y[i], scaled(a, rounded::all), x[j]);
        else
          y[i] = i < fours ? std::fma(a, alpha * x[j], y[i]) : std::fma(alpha * a, x[j], y[i]);
      }
    }
  }

  // The diagonal block of a symmetric matrix, whose lines end at their diagonal entries or begin there.
  void symmetric(const T *block, bool ends, bool own_as_dot, const T *x, T *y) const {
    for (int64_t p = 0; p < size; ++p) {
      const int64_t first = ends ? 0 : p + 1, count = ends ? p : size - 1 - p;
      const T *const others = block + p * size + first;
      for (int64_t k = 0; k < count; ++k) y[first + k] = add_fused(y[first + k], scaled(others[k]), x[p]);
      if constexpr (!is_complex<T>) {
        if (count > 0) y[p] += add_single_line(0, others, count, x + first);
      } else if (own_as_dot) {
        y[p] = add_single_line(y[p], others, count, x + first);
      } else {
        for (int64_t k = 0; k < count; ++k) y[p] = add_fused(y[p], scaled(others[k]), x[first + k]);
      }
      y[p] = add_fused(y[p], scaled(entry(block, p, p)), x[p]);
    }
  }
};

} // namespace zelk::ZELK_WIDTH::test

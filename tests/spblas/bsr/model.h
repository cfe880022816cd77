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
// Unconjugated, `one` and `other` differ in which product of the imaginary part is rounded before
// the fused step; conjugated, they differ in the real part instead. `all` rounds both products of
// each part. A real T ignores `conjugated` and `how`.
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

// Works out y += alpha·block·x, so y must hold its starting values. A line is `size` consecutive
// entries of the block: dots() multiplies lines with x, updates() adds multiples of lines to y.
// The flags change the order and the roundings, not the product meant.
template <class T> struct line_model {
  static constexpr bool is_float = std::is_same_v<T, float>;
  static constexpr int lanes = 32 / sizeof(real_of<T>); // of partial sums
  int64_t size;
  T alpha;
  bool conjugated = false;
  bool has_short_ends = false; // single precision
  bool has_eights = true, has_usual_ends = false;

  // Lines from this number on are taken singly. Size 11 gives 8; without has_eights it is 0 and no
  // lines are grouped.
  int64_t in_eights() const { return has_eights ? size / 8 * 8 : 0; }

  T entry(const T *block, int64_t line, int64_t k) const { return block[line * size + k]; }
  T scaled(T a, rounded how = rounded::one) const { return times_alpha(alpha, a, conjugated, how); }

  // Adds the first `count` products of a line beyond the last eight to an element, rounded.
  T add_single_line(T sum, const T *line, int64_t count, const T *x) const {
    // The bool with which add_up asks for rounding is ignored, as the products are rounded here
    // wherever they stand in the order.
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
    // For float without short ends `whole` is the full size: with size 11, products 8 to 10 join
    // partial sums 0 to 2. For double it is 8, and the last three are added to y after the sums
    // have met.
    const int64_t eights = in_eights(), whole = is_float && !has_short_ends ? size : size / lanes * lanes;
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
        const bool usual = has_usual_ends || (i % 4 == 3 && !conjugated);
        const T t = scaled(entry(block, i, k), usual ? rounded::one : rounded::other);
        y[i] = is_complex<T> ? add_paired(y[i], t, x[k]) : add_fused(y[i], t, x[k]);
      }
    }
  }

  void updates(const T *block, const T *x, T *y) const {
    // Elements from `fours` on can be rounded differently: 8, 9 and 10 with size 11. Size 3 gives
    // 0, but 2 without eights.
    const int64_t eights = in_eights(), fours = !has_eights && size < 4 ? size / 2 * 2 : size / 4 * 4;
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
          // Products k and k + 4 form a pair, then 0 meets 2 and 1 meets 3, and y comes last. For
          // double, alpha goes to the entry in the first half and to x in the second, which rounds
          // differently.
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
    // An entry beside the diagonal serves twice, in its own place and mirrored, so the other half
    // of the block is not read. With size 4 and p = 1, a line that ends at its diagonal gives
    // entry 0, one that begins there gives 2 and 3. The diagonal entry is added once, last.
    for (int64_t p = 0; p < size; ++p) {
      const int64_t first = ends ? 0 : p + 1, count = ends ? p : size - 1 - p;
      const T *const others = block + p * size + first;
      for (int64_t k = 0; k < count; ++k) y[first + k] = add_fused(y[first + k], scaled(others[k]), x[p]);
      if constexpr (!is_complex<T>) {
        // Adding an empty sum of +0 would turn a y[p] of -0 into +0.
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

// sum - t·x: the imaginary part's products as a whole, of which the first is fused; the real part's in turn.
template <class T> T take_away(T sum, T t, T x, bool imaginary_first) {
  if constexpr (is_complex<T>) {
    const auto re = imaginary_first ? std::fma(-x.re, t.re, std::fma(t.im, x.im, sum.re))
                                    : std::fma(x.im, t.im, std::fma(-t.re, x.re, sum.re));
    return {re, sum.im - std::fma(t.re, x.im, t.im * x.re)};
  } else {
    return std::fma(-t, x, sum);
  }
}

// The same lines taken away, for skew-symmetric matrices.
template <class T> struct taken_model {
  static constexpr int lanes = 32 / sizeof(real_of<T>);
  int64_t size;
  T alpha;

  // Adds the terms of a line of complex numbers.
  auto terms(const T *line, const T *x) const {
    // The captures are copies because this function outlives the call, and references to the
    // parameters would dangle. `this` is still a pointer, so the model must live as long. `rounds`
    // changes the real part alone.
    return [=, this](T &sum, int64_t k, bool rounds) {
      const T t = times_alpha(alpha, line[k], false), by = x[k], all = take_away(sum, t, by, true);
      sum = rounds ? T{(sum.re + t.im * by.im) - t.re * by.re, all.im} : all;
    };
  }
  T take_single_line(T sum, const T *line, int64_t count, const T *x) const {
    return add_up<T>(lanes == 8 ? rounded_by_8 : rounded_by_4, count, terms(line, x), sum);
  }

  void dots(const T *block, const T *x, T *y) const {
    const line_model<T> minus{size, negated(alpha)};
    const int64_t eights = size / 8 * 8;
    for (int64_t i = 0; i < size; ++i) {
      const T *const line = block + i * size;
      if constexpr (is_complex<T>) {
        if (i >= eights) {
          y[i] = take_single_line(y[i], line, size, x);
          continue;
        }
        const int64_t whole = size / lanes * lanes;
        y[i] = add_up<T>(lanes == 8 ? by_8 : by_4, whole, terms(line, x), y[i]);
        for (int64_t k = whole; k < size; ++k) {
          // Odd lines fuse by.im·t.re onto the rounded t.im·by.re, even lines the other way round.
          const T t = times_alpha(alpha, line[k], false, i % 2 ? rounded::one : rounded::other), by = x[k];
          const auto im = i % 2 ? std::fma(by.im, t.re, t.im * by.re) : std::fma(by.re, t.im, t.re * by.im);
          y[i] = {(y[i].re + by.im * t.im) - t.re * by.re, y[i].im - im};
        }
      } else if (i >= eights) {
        y[i] = minus.add_single_line(y[i], line, size, x);
      } else {
        const auto add = [&](T &sum, int64_t k, bool rounds) {
          sum = rounds ? sum - alpha * line[k] * x[k] : std::fma(-(alpha * line[k]), x[k], sum);
        };
        y[i] = add_up<T>(is_single<T> ? row_sum{{{8, 8}}, {.goes = rest_place::into_partial_sums}}
                                      : row_sum{{{4, 4}}, rounded_rest},
                         size, add, y[i]);
      }
    }
  }

  void updates(const T *block, const T *x, T *y) const {
    const int64_t eights = size / 8 * 8, fours = size / 4 * 4;
    for (int64_t j = 0; j < eights; j += 8) {
      for (int64_t i = 0; i < size; ++i) {
        const auto at = [&](int64_t k) { return block[(j + k) * size + i]; };
        const T *const by = x + j;
        if constexpr (is_complex<T>) {
          real_of<T> re = 0, im = 0;
          for (int k : {1, 0, 2, 3, 4, 5, 6, 7}) {
            const T t = times_alpha(alpha, at(k), false);
            re = k == 1 ? t.re * by[k].re : std::fma(t.re, by[k].re, re);
          }
          for (int k = 0; k < 8; ++k) {
            const T t = times_alpha(alpha, at(k), false);
            im = k == 0 ? t.im * by[k].re : std::fma(t.im, by[k].re, im);
            im = std::fma(t.re, by[k].im, im);
            y[i].re = std::fma(t.im, by[k].im, y[i].re);
          }
          y[i] = {y[i].re - re, y[i].im - im};
        } else if (i < fours || is_single<T>) {
          T sum = std::fma(alpha * by[0], at(0), alpha * by[1] * at(1));
          for (int k = 2; k < 8; ++k) sum = std::fma(alpha * by[k], at(k), sum);
          y[i] -= sum;
        } else {
          T pair[4];
          for (int k = 0; k < 4; ++k) pair[k] = std::fma(alpha * at(k), by[k], at(k + 4) * (alpha * by[k + 4]));
          y[i] -= (pair[0] + pair[2]) + (pair[1] + pair[3]);
        }
      }
    }
    for (int64_t j = eights; j < size; ++j) {
      for (int64_t i = 0; i < size; ++i) {
        const T a = block[j * size + i];
        if constexpr (is_complex<T>)
          y[i] = take_away(y[i], times_alpha(alpha, a, false), x[j], true);
        else
          y[i] = i < fours ? std::fma(-a, alpha * x[j], y[i]) : std::fma(-(alpha * a), x[j], y[i]);
      }
    }
  }
};

} // namespace zelk::ZELK_WIDTH::test

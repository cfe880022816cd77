// Products of whole blocks once more, a number at a time, and calls of the kernels under test.
#pragma once

#include "rounding/orders.h"
#include "sparse/kernels.h"
#include "tests/sparse/matrices.h"
#include "tests/support/steps.h"
#include "tests/support/sums.h"

namespace zelk::test::ZELK_WIDTH {

// Goes by the real part, so float and complex float both count as single.
template <class T> inline constexpr bool is_single = sizeof(real_of<T>) == 4;

// a·x onto a sum, in an order that has a name.
template <class T> T ordered_dot(row_sum order, T sum, const T *a, const T *x, int64_t n) {
  // add_up chooses the order and says for each k whether the product is rounded before it is added
  // or fused with the sum. The two can differ in the last bit.
  const auto add = [=](T &to, int64_t k, bool rounded) {
    to = rounded ? add_rounded(to, a[k], x[k]) : add_fused(to, a[k], x[k]);
  };
  return add_up<T>(order, n, add, sum);
}
template <class T> inline constexpr row_sum line_order = is_complex<T>  ? is_single<T> ? rounded_by_8 : rounded_by_4
                                                         : is_single<T> ? quarters_32_4
                                                                        : quarters_16_4;

// The dot product of a line onto a sum.
template <class T> T plain_dot(T sum, const T *a, const T *x, int64_t n) {
  // Short lines pair even and odd products first. For n = 6 that is sum + ((p0 + p2 + p4) + (p1 +
  // p3 + p5)); for n = 5 the fifth product comes last, onto sum + ((p0 + p2) + (p1 + p3)).
  if (n >= 4 && n <= 6) {
    const auto p = [=](int k) { return half_fused_product(a[k], x[k]); };
    T first = sum_of(p(0), p(2)), second = sum_of(p(1), p(3));
    if (n == 6) first = add_fused(first, a[4], x[4]), second = add_fused(second, a[5], x[5]);
    sum = sum_of(sum, sum_of(first, second));
    return n == 5 ? add_fused(sum, a[4], x[4]) : sum;
  }
  return ordered_dot(line_order<T>, sum, a, x, n);
}

// sum + conj(a)·x with the real part's products in turn, and with the product formed first.
template <class T> T in_turn(T sum, T a, T x, bool rounded = false) {
  if constexpr (!is_complex<T>) {
    // For float the step is fused in double and then rounded to float, which is not always what a
    // fused step in float gives.
    return is_single<T> ? T(std::fma(double(a), double(x), double(sum))) : std::fma(a, x, sum);
  } else {
    // With a = p + qi and x = u + vi, conj(a)·x is (up + vq) + (vp - uq)i. For complex float all
    // of this runs in double, and each part is rounded to float once, at the end.
    const double p = a.re, q = a.im, u = x.re, v = x.im, im = std::fma(v, p, -(u * q));
    const double re = rounded ? (sum.re + u * p) + v * q : std::fma(v, q, std::fma(u, p, double(sum.re)));
    return {real_of<T>(re), real_of<T>(sum.im + im)};
  }
}
template <class T> T product_first(T sum, T a, T x) {
  if constexpr (is_complex<T> && is_single<T>)
    return add_in_double(sum, a, x);
  else if constexpr (is_complex<T>)
    return sum_of(sum, half_fused_product(conjugate(a), x));
  else
    return in_turn(sum, a, x);
}

// `in_group`: the line is one of eight whose sums are formed side by side.
template <class T> T conjugated_dot(T sum, const T *a, const T *x, int64_t n, bool in_group) {
  if (std::is_same_v<T, double> && !in_group) return ordered_dot(quarters_16_4, sum, a, x, n);
  const bool rounded = std::is_same_v<T, zelk_complex_double> && !in_group;
  // Element k goes to lane k % 4 as long as whole fours last. With n = 7, elements 0 to 3 fill the
  // lanes and 4 to 6 join the sum one by one.
  T lanes[4] = {};
  int64_t k = 0;
  for (; k < n / 4 * 4; ++k) lanes[k % 4] = in_turn(lanes[k % 4], a[k], x[k], rounded);
  // Without a whole four the lanes are skipped, since adding their +0 would turn a sum of -0 into
  // +0.
  if (k > 0) sum = sum_of(sum, sum_of(sum_of(lanes[0], lanes[2]), sum_of(lanes[1], lanes[3])));
  for (; k < n; ++k) sum = rounded ? in_turn(sum, a[k], x[k], true) : product_first(sum, a[k], x[k]);
  return sum;
}

// All lines onto element i. Double complex has a step of its own for the last ones, or only for the fifth of five.
template <class T> T plain_update(T y, const T *block, const T *x, int64_t n, int64_t i, bool only_fifth) {
  const bool turns = only_fifth ? n == 5 : n != 6,
             last = std::is_same_v<T, zelk_complex_double> && turns && i >= n / 4 * 4;
  for (int64_t j = 0; j < n; ++j) {
    const T a = block[j * n + i];
    if constexpr (is_complex<T>) {
      if (last) {
        y = {std::fma(x[j].re, a.re, y.re) - a.im * x[j].im, y.im + std::fma(a.re, x[j].im, a.im * x[j].re)};
        continue;
      }
    }
    y = add_fused(y, a, x[j]);
  }
  return y;
}

template <class T> T conjugated_update(T y, const T *block, const T *x, int64_t n, int64_t i) {
  const bool last = i >= n / 4 * 4;
  int64_t j = 0;
  // Double types take eight stored lines at a time and sum their products in a fixed grouping.
  // What is left, and all of single precision, goes through the loop at the end.
  for (; !is_single<T> && j + 8 <= n; j += 8) {
    const auto a = [=](int k) { return block[(j + k) * n + i]; };
    if constexpr (std::is_same_v<T, double>) {
      // Products k and k + 4 are fused into a pair, and the four pairs meet each other before they
      // meet y.
      const auto pair = [=](int k) { return std::fma(a(k), x[j + k], a(k + 4) * x[j + k + 4]); };
      if (last) {
        y = ((pair(0) + pair(2)) + (pair(1) + pair(3))) + y;
        continue;
      }
      for (int k = 0; k < 8; ++k) y = std::fma(a(k), x[j + k], y);
    } else if constexpr (std::is_same_v<T, zelk_complex_double>) {
      const auto w = [=](int k) { return half_fused_product(conjugate(a(k)), x[j + k]); };
      const auto t = [=](int k) { return w(k).im; };
      if (last) {
        y = sum_of(sum_of(sum_of(y, w(0)), sum_of(w(2), w(1))), sum_of(w(5), sum_of(w(4), w(3))));
        y = sum_of(y, sum_of(w(7), w(6)));
        continue;
      }
      // Only the real part advances here. The imaginary part waits for all eight products: 0, 3, 5
      // and 7 go onto the old value, 1, 2, 4 and 6 are summed apart, then both halves meet.
      for (int k = 0; k < 8; ++k) y.re = in_turn(y, a(k), x[j + k]).re;
      y.im = ((((y.im + t(0)) + t(3)) + t(5)) + t(7)) + (((t(1) + t(2)) + t(4)) + t(6));
    }
  }
  for (; j < n; ++j) y = last ? product_first(y, block[j * n + i], x[j]) : in_turn(y, block[j * n + i], x[j]);
  return y;
}

// `side_by_side`: eight conjugated dot products at a time, where so many are left.
template <class T> void add_block(const T *block, int64_t n, bool dots, bool conjugated, const T *x, T *y,
                                  bool side_by_side = true, bool only_fifth = false) {
  for (int64_t i = 0; i < n; ++i) {
    const T *const line = block + i * n;
    if (dots)
      y[i] = conjugated ? conjugated_dot(y[i], line, x, n, side_by_side && i < n / 8 * 8) : plain_dot(y[i], line, x, n);
    else
      y[i] = conjugated ? conjugated_update(y[i], block, x, n, i) : plain_update(y[i], block, x, n, i, only_fifth);
  }
}

template <class T> T scaled(T alpha, T s, T beta, T y) {
  // With beta zero y is not read at all, so a NaN in it does not reach the result.
  if (is_zero(beta)) return half_fused_product(alpha, s);
  if constexpr (!is_complex<T>)
    return std::fma(beta, y, alpha * s);
  else
    return {std::fma(alpha.re, s.re, std::fma(y.re, beta.re, std::fma(-alpha.im, s.im, -(y.im * beta.im)))),
            std::fma(beta.re, y.im, std::fma(beta.im, y.re, std::fma(s.im, alpha.re, s.re * alpha.im)))};
}

template <class T> sparse_status run(const stored_matrix<T> &stored, const sparse_descr &descr, int32_t operation,
                                     T alpha, const T *x, T beta, T *y, index_t lines) {
  const guarded<T> values(stored.values, 1);
  const guarded<index_t> indices(stored.indices);
  return mv_kernels<T>::by_blocks(0, lines, stored.how.base, stored.starts.data(), stored.ends.data(), indices, values,
                                  alpha, beta, x, y, operation, descr, stored.how.block_layout == sparse_column_major,
                                  stored.how.block_size);
}

} // namespace zelk::test::ZELK_WIDTH

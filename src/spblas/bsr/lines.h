// The product of one stored block with its part of x, line by line. A line is what lies in a row in memory: a row of
// the row-major blocks of base 0, a column of the column-major ones of base 1. So either base needs the same two
// operations: A·x is the dots of the one and the updates of the other, and the transposed block's product the opposite.
//
// All entries are multiplied by alpha. Lines are taken eight at a time, while there are as many, then one by one, and
// both have roundings of their own.
#pragma once

#include "rounding/orders.h"
#include "rounding/terms.h"
#include "simd/lanes.h"
#include "simd/transpose.h"
#include "simd/width.h"

namespace zelk {

// A line times alpha.
template <class T, bool conjugates = false> struct scaled_in_a_row {
  using element = T;
  const T *at;
  T alpha;
  template <class V> ZELK_INLINE V take(int64_t i) const { return scaled_entry<conjugates>(alpha, load<V>(at + i)); }
};

// The orders of dots. Behind whole steps, eight lines of complex numbers round in a way that no order knows.
template <class T> inline constexpr row_sum order_of_eight =
    is_complex<T>  ? row_sum{{by_lanes<real_of<T>>.stages[0]}, {.goes = rest_place::nowhere}}
    : is_single<T> ? row_sum{{{8, 8}}, {.goes = rest_place::into_partial_sums}}
                   : by_4;
template <class T> inline constexpr row_sum order_of_one = is_complex<T> ? rounded_by_lanes<real_of<T>>
                                                           : is_single<T>
                                                               ? row_sum{{{16, 16, true}, {4, 4, true}}, rounded_rest}
                                                               : rounded_by_4;

// How a line of a diagonal block adds its own terms to its element of y: real types always as a dot.
enum class own_terms { one_by_one, as_dot, by_4 };

template <class T, bool conjugates = false> struct scaled_lines {
  using E = element_register<T>;
  T alpha;
  int64_t size;
  // Single precision only: what lies behind whole steps of eight lines has its own rounding.
  bool has_short_ends = false;
  bool has_eights = true;      // else all lines come one by one
  bool has_usual_ends = false; // complex types only: behind whole steps entries are rounded as in them

  ZELK_INLINE int64_t in_eights() const { return has_eights ? size / 8 * 8 : 0; }
  // The elements that single lines update alike.
  ZELK_INLINE int64_t straight(int64_t length) const {
    if (is_complex<T> && conjugates) return length;
    return !has_eights && size < 4 ? length / 2 * 2 : length / 4 * 4;
  }

  ZELK_INLINE auto products(const T *line, const T *x) const {
    return products_of(scaled_in_a_row<T, conjugates>{line, alpha}, in_a_row<T>{x});
  }

  // y[i] := y[i] + line i · x
  void dots(const T *block, const T *x, T *y) const {
    if constexpr (!is_complex<T>) {
      for (int64_t i = 0; i < in_eights(); i += full_lanes<T>) dots_abreast(block + i * size, x, y + i);
    } else {
      for (int64_t i = 0; i < in_eights(); ++i) {
        const T *const line = block + i * size;
        E sum = sum_row<order_of_eight<T>>(0, size, products(line, x), load<E>(y + i));
        constexpr int64_t step = order_of_eight<T>.stages[0].entries;
        const bool usual = has_usual_ends || (!conjugates && i % 4 == 3);
        for (int64_t k = size / step * step; k < size; ++k) {
          const E a = load<E>(line + k);
          const E t = usual ? scaled_entry<conjugates>(alpha, a)
                            : times<T>(conjugates ? conjugate<T>(a) : a, broadcast_element<E>(alpha));
          sum = add_half_fused<T>(sum, load<E>(x + k), t);
        }
        store(y + i, sum);
      }
    }
    for (int64_t i = in_eights(); i < size; ++i) dot(block + i * size, size, x, y + i);
  }

  // A single line, or a part of it: y := y + line · x.
  ZELK_INLINE void dot(const T *line, int64_t length, const T *x, T *y) const {
    store(y, sum_row<order_of_one<T>>(0, length, products(line, x), load<E>(y)));
  }

  // y := y + line 0 · x[0] + line 1 · x[1] ...
  void updates(const T *block, const T *x, T *y) const {
    for (int64_t j = 0; j < in_eights(); j += 8) add_eight(block + j * size, x + j, y);
    for (int64_t j = in_eights(); j < size; j += 8)
      update(block + j * size, size, x + j, y, std::min<int64_t>(8, size - j));
  }

  // Up to eight single lines, or parts of them: y := y + line 0 · x[0] + line 1 · x[1] ...
  void update(const T *lines, int64_t length, const T *x, T *y, int64_t count = 1) const {
    const int64_t straight = this->straight(length);
    if constexpr (is_complex<T>) {
      in_steps(0, straight, [=, this]<class N>(N, int64_t i) {
        N sum = load_lanes<N>(y + i);
        for (int64_t k = 0; k < count; ++k)
          sum = plain_step::add<T, false>(sum, scaled_entry<conjugates>(alpha, load_lanes<N>(lines + k * size + i)),
                                          spread<N>(load<T>(x + k)));
        store_lanes(y + i, sum);
      });
    } else {
      T scaled_x[8];
      for (int64_t k = 0; k < count; ++k) scaled_x[k] = alpha * load<T>(x + k);
      add_straight(lines, size, count, scaled_x, straight, y);
    }
    for (int64_t i = straight; i < length; ++i) {
      E sum = load<E>(y + i);
      for (int64_t k = 0; k < count; ++k)
        sum = add_half_fused<T>(sum, load<E>(x + k), rounded_product<T>(load<E>(lines + k * size + i), alpha));
      store(y + i, sum);
    }
  }

  // y := y + line · x for the first `count` elements of a line. Real types may scale x instead.
  ZELK_INLINE void add_line(const T *line, int64_t count, T x, T *y) const {
    in_steps(0, count, [=, this]<class N>(N, int64_t i) {
      const N a = scaled_entry<conjugates>(alpha, load_lanes<N>(line + i));
      store_lanes(y + i, plain_step::add<T, false>(load_lanes<N>(y + i), a, spread<N>(x)));
    });
  }

  // The part of a line beside its diagonal entry, if lines of a diagonal block end there or if they begin there.
  struct beside {
    int64_t first, count;
  };
  ZELK_INLINE beside rest_of(int64_t line, bool ends) const {
    return ends ? beside{0, line} : beside{line + 1, size - 1 - line};
  }

  // y := y + S·x for the diagonal block of a symmetric matrix, of which one triangle is read. Every line is a dot for
  // its own element and an update of the others. For a skew-symmetric one, the two have alphas of opposite signs.
  void symmetric(const T *block, bool ends, own_terms how, bool has_diagonal, const T *x, T *y, T own_alpha) const {
    const scaled_lines own{own_alpha, size};
    for (int64_t p = 0; p < size; ++p) {
      const auto [first, count] = rest_of(p, ends);
      const T *const line = block + p * size, *const others = line + first;
      add_line(others, count, load<T>(x + p), y + first);
      E sum = load<E>(y + p);
      const auto terms = own.products(others, x + first);
      if constexpr (!is_complex<T>) {
        if (count > 0) sum = sum_row<order_of_one<T>>(0, count, terms) + sum; // +0 would turn a -0
      } else if (how == own_terms::as_dot) {
        sum = sum_row<order_of_one<T>>(0, count, terms, sum);
      } else if (how == own_terms::by_4) {
        sum = sum_row<rounded_by_4>(0, count, terms, sum);
      } else {
        sum = sum_row<one_by_one>(0, count, terms, sum);
      }
      if (has_diagonal) products(line + p, x + p).template add<false>(sum, 0);
      store(y + p, sum);
    }
  }

  // What eight lines of real numbers add to an element behind whole steps. `at` is where it lies in the first one.
  ZELK_INLINE T sum_of_eight(const T *at, const T *x, const T *scaled_x) const {
    const auto pair = [=, this](int k) {
      const T first = load<T>(at + k * size), last = load<T>(at + (k + 4) * size) * scaled_x[k + 4];
      return is_single<T> ? first * scaled_x[k] + last : fma(alpha * first, load<T>(x + k), last);
    };
    return (pair(0) + pair(2)) + (pair(1) + pair(3));
  }

private:
  // As many lines of real numbers as a register has lanes. The sums of each lie in a register of their own until they
  // meet side by side: the order is order_of_eight, or with short ends by_8.
  void dots_abreast(const T *lines, const T *x, T *y) const {
    using V = reg<T>;
    constexpr int w = lanes<V>;
    const V by = broadcast<V>(alpha);
    V sums[w] = {};
    int64_t k = 0;
    for (; k + w <= size; k += w) {
      const V other = load<V>(x + k);
#pragma GCC unroll 8
      for (int l = 0; l < w; ++l) sums[l] = fma(other, by * load<V>(lines + l * size + k), sums[l]);
    }
    if (is_single<T> && !has_short_ends && k < size) {
      const auto exists = reg<int32_t, 8>(lane_mask<float>(size - k));
      const V other = load_part<V>(x + k, size - k);
#pragma GCC unroll 8
      for (int l = 0; l < w; ++l) {
        const V sum = fma(other, by * load_part<V>(lines + l * size + k, size - k), sums[l]);
        if constexpr (is_single<T>) sums[l] = exists ? sum : sums[l];
      }
      k = size;
    }
    transpose(sums);
#pragma GCC unroll 4
    for (int half = w / 2; half > 0; half /= 2) {
#pragma GCC unroll 4
      for (int j = 0; j < half; ++j) sums[j] = sums[j] + sums[j + half];
    }
    V sum = load<V>(y) + sums[0];
    for (; k < size; ++k) {
      const at_steps<T> column{lines + k, size};
      sum = fma(broadcast<V>(load<T>(x + k)), by * column.template take<V>(0), sum);
    }
    store(y, sum);
  }

  // Whole registers, halves, then single elements.
  template <class Work> static ZELK_INLINE void in_steps(int64_t begin, int64_t end, const Work &work) {
    in_lanes<T, 16 / sizeof(real_of<T>)>(begin, end, work);
  }

  // Elements begin to end - 1 of real lines, which scale x.
  static ZELK_INLINE void add_straight(const T *lines, int64_t size, int64_t count, const T *scaled_x, int64_t end,
                                       T *y) {
    in_steps(0, end, [=]<class V>(V, int64_t i) {
      V sum = load<V>(y + i);
      for (int64_t k = 0; k < count; ++k) sum = fma(load<V>(lines + k * size + i), broadcast<V>(scaled_x[k]), sum);
      store(y + i, sum);
    });
  }

  void add_eight(const T *lines, const T *x, T *y) const {
    if constexpr (is_complex<T>) {
      in_steps(0, size, [=, this]<class N>(N, int64_t i) {
        const auto entry = [=, this](int k) {
          return scaled_entry<conjugates>(alpha, load_lanes<N>(lines + k * size + i));
        };
        N sum = load_lanes<N>(y + i);
        const N t0 = entry(0), t1 = entry(1), x0 = spread<N>(load<T>(x)), x1 = spread<N>(load<T>(x + 1));
        // The products of two imaginary parts have a sum of their own.
        auto apart = fma(t0.im, x0.im, t1.im * x1.im);
        const auto add = [&](N t, N by) __attribute__((always_inline)) {
          sum.re = fma(by.re, t.re, sum.re);
          sum.im = fma(by.im, t.re, fma(by.re, t.im, sum.im));
        };
        add(t0, x0);
        add(t1, x1);
#pragma GCC unroll 6
        for (int k = 2; k < 8; ++k) {
          const N t = entry(k), by = spread<N>(load<T>(x + k));
          add(t, by);
          apart = fma(t.im, by.im, apart);
        }
        sum.re = sum.re - apart;
        store_lanes(y + i, sum);
      });
    } else {
      T scaled_x[8];
      for (int k = 0; k < 8; ++k) scaled_x[k] = alpha * load<T>(x + k);
      const int64_t straight = is_single<T> && !has_short_ends ? size : size / 4 * 4;
      add_straight(lines, size, 8, scaled_x, straight, y);
      for (int64_t i = straight; i < size; ++i) store(y + i, sum_of_eight(lines + i, x, scaled_x) + load<T>(y + i));
    }
  }
};

} // namespace zelk

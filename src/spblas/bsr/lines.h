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
  bool has_short_ends =
      false; // single precision only: what lies behind whole steps of eight lines has its own rounding

  ZELK_INLINE int64_t in_eights() const { return size / 8 * 8; }

  ZELK_INLINE auto products(const T *line, const T *x) const {
    return products_of(scaled_in_a_row<T, conjugates>{line, alpha}, in_a_row<T>{x});
  }

  // y[i] := y[i] + line i · x
  void dots(const T *block, const T *x, T *y) const {
    for (int64_t i = 0; i < in_eights(); ++i) {
      const T *const line = block + i * size;
      E sum = load<E>(y + i);
      if (std::is_same_v<T, float> && has_short_ends)
        sum = sum_row<by_8>(0, size, products(line, x), sum);
      else
        sum = sum_row<order_of_eight<T>>(0, size, products(line, x), sum);
      if constexpr (is_complex<T>) {
        constexpr int64_t step = order_of_eight<T>.stages[0].entries;
        const bool usual = !conjugates && i % 4 == 3;
        for (int64_t k = size / step * step; k < size; ++k) {
          const E a = load<E>(line + k);
          const E t =
              usual ? scaled_entry(alpha, a) : times<T>(conjugates ? conjugate<T>(a) : a, broadcast_element<E>(alpha));
          sum = add_half_fused<T>(sum, load<E>(x + k), t);
        }
      }
      store(y + i, sum);
    }
    for (int64_t i = in_eights(); i < size; ++i)
      store(y + i, sum_row<order_of_one<T>>(0, size, products(block + i * size, x), load<E>(y + i)));
  }

  // y := y + line 0 · x[0] + line 1 · x[1] ...
  void updates(const T *block, const T *x, T *y) const {
    for (int64_t j = 0; j < in_eights(); j += 8) add_eight(block + j * size, x + j, y);
    if (in_eights() < size) add_others(block + in_eights() * size, size - in_eights(), x + in_eights(), y);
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
  // its own element and an update of the others.
  void symmetric(const T *block, bool ends, own_terms how, bool has_diagonal, const T *x, T *y) const {
    for (int64_t p = 0; p < size; ++p) {
      const auto [first, count] = rest_of(p, ends);
      const T *const line = block + p * size, *const others = line + first;
      add_line(others, count, load<T>(x + p), y + first);
      E sum = load<E>(y + p);
      const auto terms = products(others, x + first);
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

private:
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
      for (int64_t i = straight; i < size; ++i) {
        if constexpr (is_single<T>) {
          const auto pair = [&](int k) {
            return load<T>(lines + k * size + i) * scaled_x[k] + load<T>(lines + (k + 4) * size + i) * scaled_x[k + 4];
          };
          store(y + i, ((pair(0) + pair(2)) + (pair(1) + pair(3))) + load<T>(y + i));
          continue;
        }
        const auto pair = [&, this](int k) {
          const T first = load<T>(lines + k * size + i), second = load<T>(lines + (k + 4) * size + i);
          return fma(alpha * first, load<T>(x + k), second * scaled_x[k + 4]);
        };
        store(y + i, ((pair(0) + pair(2)) + (pair(1) + pair(3))) + load<T>(y + i));
      }
    }
  }

  void add_others(const T *lines, int64_t count, const T *x, T *y) const {
    const int64_t straight = is_complex<T> && conjugates ? size : size / 4 * 4;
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
    for (int64_t i = straight; i < size; ++i) {
      E sum = load<E>(y + i);
      for (int64_t k = 0; k < count; ++k)
        sum = add_half_fused<T>(sum, load<E>(x + k), rounded_product<T>(load<E>(lines + k * size + i), alpha));
      store(y + i, sum);
    }
  }
};

} // namespace zelk

// The same products taken away, for the mirror images of skew-symmetric blocks. They are rounded in their own way:
// whatever lines or steps of eight add up is subtracted as a whole.
#pragma once

#include "spblas/bsr/lines.h"

namespace zelk {

// sum - t·x for complex numbers: the imaginary part as a whole. Of the real part's products, that of the imaginary
// parts comes first or last. As subtract_product(), which takes registers.
template <bool imaginary_first, class N> ZELK_INLINE N take_product(N sum, N t, N x) {
  const auto re =
      imaginary_first ? fma(-x.re, t.re, fma(t.im, x.im, sum.re)) : fma(x.im, t.im, -fma(t.re, x.re, -sum.re));
  return {re, sum.im + fma(-t.re, x.im, -(x.re * t.im))};
}

// Takes a·x from a complex sum. Where products are rounded, only those of the real part are.
struct taken_step {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    if constexpr (sizeof(V) == 8) {
      return narrow(add<T, rounded>(widen(sum), widen(a), widen(x)));
    } else {
      const V all = subtract_product<T, true>(sum, a, x);
      if constexpr (!rounded) return all;
      return combine_parts((sum + imaginary_parts(a) * imaginary_parts(x)) - real_parts(a) * real_parts(x), all);
    }
  }
};

template <class T> struct taken_lines {
  using E = element_register<T>;
  T alpha;
  int64_t size;

  // y[i] := y[i] - line i · x
  void dots(const T *block, const T *x, T *y) const {
    const int64_t eights = size / 8 * 8;
    for (int64_t i = 0; i < size; ++i) {
      const T *const line = block + i * size;
      if constexpr (!is_complex<T>) {
        constexpr row_sum order = is_single<T> ? order_of_eight<T> : half_rounded_by_lanes<T>;
        const auto terms = scaled_lines<T>{-alpha, size}.products(line, x);
        const T old = load<T>(y + i);
        store(y + i, i < eights ? sum_row<order>(0, size, terms, old) : sum_row<order_of_one<T>>(0, size, terms, old));
      } else {
        if (i >= eights) {
          dot(line, size, x, y + i);
          continue;
        }
        const auto terms = products_of<taken_step>(scaled_in_a_row<T>{line, alpha}, in_a_row<T>{x});
        const E old = load<E>(y + i);
        constexpr int64_t step = order_of_eight<T>.stages[0].entries;
        T sum = to_element<T>(sum_row<order_of_eight<T>>(0, size, terms, old));
        for (int64_t k = size / step * step; k < size; ++k)
          sum = take_last(sum, load<T>(line + k), load<T>(x + k), i % 2);
        store(y + i, sum);
      }
    }
  }

  // A single line of complex numbers, or a part of it: y := y - line · x.
  ZELK_INLINE void dot(const T *line, int64_t length, const T *x, T *y) const {
    const auto terms = products_of<taken_step>(scaled_in_a_row<T>{line, alpha}, in_a_row<T>{x});
    store(y, sum_row<order_of_one<T>>(0, length, terms, load<E>(y)));
  }

  // y := y - line 0 · x[0] - line 1 · x[1] ...
  void updates(const T *block, const T *x, T *y) const {
    int64_t j = 0;
    for (; j + 8 <= size; j += 8) take_eight(block + j * size, x + j, y);
    for (; j < size; ++j) {
      if constexpr (is_complex<T>)
        take_line<true>(block + j * size, size, load<T>(x + j), y);
      else
        scaled_lines<T>{-alpha, size}.update(block + j * size, size, x + j, y);
    }
  }

  // y := y - line · x for a line of complex numbers, or a part of it.
  template <bool imaginary_first> ZELK_INLINE void take_line(const T *line, int64_t length, T x, T *y) const {
    in_steps(length, [=, this]<class N>(N, int64_t i) {
      store_lanes(y + i, take_product<imaginary_first>(load_lanes<N>(y + i),
                                                       scaled_entry(alpha, load_lanes<N>(line + i)), spread<N>(x)));
    });
  }

private:
  template <class Work> static ZELK_INLINE void in_steps(int64_t length, const Work &work) {
    in_lanes<T, 16 / sizeof(real_of<T>)>(0, length, work);
  }

  // Behind whole steps of eight lines. Even lines round other products.
  ZELK_INLINE T take_last(T sum, T a, T x, bool is_odd) const {
    const T t = is_odd ? times(alpha, a) : times(a, alpha);
    const auto im = is_odd ? fma(x.im, t.re, t.im * x.re) : fma(x.re, t.im, t.re * x.im);
    return {(sum.re + x.im * t.im) - t.re * x.re, sum.im - im};
  }

  void take_eight(const T *lines, const T *x, T *y) const {
    if constexpr (is_complex<T>) {
      in_steps(size, [=, this]<class N>(N, int64_t i) {
        const auto entry = [=, this](int k) { return scaled_entry(alpha, load_lanes<N>(lines + k * size + i)); };
        N sum = load_lanes<N>(y + i);
        const N t0 = entry(0), t1 = entry(1), x0 = spread<N>(load<T>(x)), x1 = spread<N>(load<T>(x + 1));
        auto re = fma(x0.re, t0.re, x1.re * t1.re), im = fma(t0.re, x0.im, x0.re * t0.im);
        im = fma(x1.im, t1.re, fma(x1.re, t1.im, im));
        sum.re = fma(t1.im, x1.im, fma(t0.im, x0.im, sum.re));
#pragma GCC unroll 6
        for (int k = 2; k < 8; ++k) {
          const N t = entry(k), by = spread<N>(load<T>(x + k));
          re = fma(by.re, t.re, re);
          im = fma(by.im, t.re, fma(by.re, t.im, im));
          sum.re = fma(t.im, by.im, sum.re);
        }
        store_lanes(y + i, N{sum.re - re, sum.im - im});
      });
    } else {
      T scaled_x[8];
      for (int k = 0; k < 8; ++k) scaled_x[k] = alpha * load<T>(x + k);
      const int64_t straight = is_single<T> ? size : size / 4 * 4;
      in_steps(straight, [&, this]<class V>(V, int64_t i) {
        const auto entry = [=, this](int k) { return load<V>(lines + k * size + i); };
        V sum = fma(entry(0), broadcast<V>(scaled_x[0]), entry(1) * broadcast<V>(scaled_x[1]));
#pragma GCC unroll 6
        for (int k = 2; k < 8; ++k) sum = fma(entry(k), broadcast<V>(scaled_x[k]), sum);
        store(y + i, load<V>(y + i) - sum);
      });
      for (int64_t i = straight; i < size; ++i)
        store(y + i, load<T>(y + i) - scaled_lines<T>{alpha, size}.sum_of_eight(lines + i, x, scaled_x));
    }
  }
};

} // namespace zelk

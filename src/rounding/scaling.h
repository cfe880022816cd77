// How alpha and beta meet a sum and the old y, for all element types. Complex formulas fix the order of all their
// products. With beta = 0 the old y is not read.
#pragma once

#include "rounding/products.h"

namespace zelk {

// In which order the products of alpha·s + beta·y add up. The first is rounded by itself, all others are fused. For
// real types it only says which of the two comes last; for complex ones it is the imaginary part's order. The real part
// always takes [-beta.im·y.im], -alpha.im·s.im, beta.re·y.re, alpha.re·s.re.
enum class scaling_order {
  y_alpha_s, // [beta.im·y.re], beta.re·y.im, alpha.im·s.re, alpha.re·s.im
  y_s_alpha, // [beta.im·y.re], beta.re·y.im, alpha.re·s.im, alpha.im·s.re
  alpha_s_y, // [alpha.im·s.re], alpha.re·s.im, beta.im·y.re, beta.re·y.im
  s_alpha_y  // [alpha.re·s.im], alpha.im·s.re, beta.im·y.re, beta.re·y.im
};

namespace detail {
// For each scaling_order, then for the real part: which products come one after another, as y_alpha_s counts them.
inline constexpr int scaling_products[][4] = {{0, 1, 2, 3}, {0, 1, 3, 2}, {2, 3, 0, 1}, {3, 2, 0, 1}, {0, 2, 1, 3}};
} // namespace detail

// alpha·s + beta·y for elements, or registers of them.
template <scaling_order how, class T, class V> ZELK_INLINE V scaled_sum(T alpha, V s, T beta, V y) {
  using enum scaling_order;
  if constexpr (!is_complex<T>) {
    const V by_alpha = broadcast<V>(alpha), by_beta = broadcast<V>(beta);
    if constexpr (how == y_alpha_s || how == y_s_alpha)
      return fma(by_alpha, s, by_beta * y);
    else
      return fma(by_beta, y, by_alpha * s);
  } else if constexpr (element_type<V>) {
    return to_element<T>(scaled_sum<how>(alpha, to_register(s), beta, to_register(y)));
  } else if constexpr (sizeof(V) == 8) {
    return narrow(scaled_sum<how>(alpha, widen(s), beta, widen(y)));
  } else {
    const V of[] = {swap_pairs(y), y, swap_pairs(s), s};
    const real_of<T> real[] = {-beta.im, beta.re, -alpha.im, alpha.re},
                     imaginary[] = {beta.im, beta.re, alpha.im, alpha.re};
    constexpr const int *real_order = detail::scaling_products[4], *order = detail::scaling_products[int(how)];
    const auto by = [&](int k) { return broadcast_pair<V>(real[real_order[k]], imaginary[order[k]]); };
    const auto number = [&](int k) { return combine_parts(of[real_order[k]], of[order[k]]); };
    return fma(by(3), number(3), fma(by(2), number(2), fma(by(1), number(1), by(0) * number(0))));
  }
}

// The same with y in memory. With beta = 0 it isn't read.
template <scaling_order how, class T, class V> ZELK_INLINE V scaled_sum(T alpha, V s, T beta, const T *y) {
  using enum scaling_order;
  if (!is_zero(beta)) return scaled_sum<how>(alpha, s, beta, load<V>(y));
  return how == y_alpha_s || how == alpha_s_y ? scaled_entry(alpha, s) : times<T>(s, broadcast_element<V>(alpha));
}

// y := alpha·s + beta·y
template <scaling_order how, class T, class V> ZELK_INLINE void put_sum(T alpha, V s, T beta, T *y) {
  if constexpr (is_complex<V>)
    store(y, scaled_sum<how>(alpha, to_register(s), beta, y));
  else
    store(y, scaled_sum<how>(alpha, s, beta, y));
}

// The first step of every product that adds to elements of y anywhere: y := times(beta, y) for n elements. With
// beta = 0 they are set to 0. Some kernels turn the product round for the last n mod 4 double complex elements.
template <bool turns_last = false, class T> void scale_all(int64_t n, T beta, T *y) {
  if (n <= 0) return;
  if (is_zero(beta)) {
    std::memset(static_cast<void *>(y), 0, n * sizeof(T));
    return;
  }
  const int64_t straight = turns_last && std::is_same_v<T, zelk_complex_double> ? n / 4 * 4 : n;
  each_register<T>(0, straight,
                   [=]<class V>(V, int64_t i) { store(y + i, times<T>(broadcast_element<V>(beta), load<V>(y + i))); });
  for (int64_t i = straight; i < n; ++i) store(y + i, times<T>(load<T>(y + i), beta));
}

} // namespace zelk

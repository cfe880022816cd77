// Columns of a matrix side by side in the lanes, so that each element of another matrix meets them all at once.
#pragma once

#include "lapack/lu/eliminate.h"
#include "simd/split.h"
#include "simd/transpose.h"

namespace zelk::lu {

template <class T> struct right_sides {
  int64_t count;
  T *b;
  int64_t ldb;
};

// An element of each of them, complex ones with their parts apart.
template <class T> using row = std::conditional_t<is_complex<T>, split<reg<real_of<T>>>, reg<real_of<T>>>;

template <class T> ZELK_INLINE row<T> throughout(T x) {
  using V = reg<real_of<T>>;
  if constexpr (is_complex<T>)
    return {broadcast<V>(x.re), broadcast<V>(x.im)};
  else
    return broadcast<V>(x);
}

// Every product rounded.
template <class T> ZELK_INLINE row<T> product(row<T> x, T l) {
  if constexpr (is_complex<T>)
    return rounded_product(x, throughout(l));
  else
    return x * throughout(l);
}

// c - l·x, with the roundings of eliminate().
template <bool rounded, leaving way = leaving::subtracted, class T>
ZELK_INLINE row<T> minus_product(row<T> c, T l, row<T> x) {
  const row<T> factor = throughout(l);
  if constexpr (!is_complex<T>) {
    return rounded ? c - factor * x : minus_fused<T>(c, factor, x);
  } else if constexpr (way == leaving::subtracted) {
    const row<T> product = rounded ? rounded_product(factor, x) : crossed(x, factor);
    return {c.re - product.re, c.im - product.im};
  } else {
    const auto re = c.re + (factor.im * x.im - factor.re * x.re);
    if constexpr (way == leaving::negated)
      return {re, c.im + (factor.re * -x.im - factor.im * x.re)};
    else
      return {re, c.im - (factor.re * x.im + factor.im * x.re)};
  }
}

// Between columns and lanes. Where there are fewer columns than lanes, the last one is taken several times.
template <bool back, class T> void move_sides(int64_t n, const right_sides<T> &b, row<T> *x) {
  using V = reg<real_of<T>>;
  constexpr int64_t count = lanes<V>;
  V *to = reinterpret_cast<V *>(x);
  for (int64_t i = 0, end = n * parts<T>; i < end; i += count) {
    const int64_t some = std::min(count, end - i);
    const auto side = [&](int64_t j) {
      return reinterpret_cast<real_of<T> *>(b.b + std::min(j, b.count - 1) * b.ldb) + i;
    };
    V tile[count];
    for (int j = 0; j < count; ++j)
      tile[j] = back ? to[i + j] : some == count ? load<V>(side(j)) : load_part<V>(side(j), some);
    transpose(tile);
    for (int j = 0; j < count; ++j) {
      if (!back)
        to[i + j] = tile[j];
      else if (some == count)
        store(side(j), tile[j]);
      else
        store_part(side(j), tile[j], some);
    }
  }
}

} // namespace zelk::lu

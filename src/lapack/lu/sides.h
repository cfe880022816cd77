// Columns of a matrix side by side in the lanes, so that each element of another matrix meets them all at once.
#pragma once

#include "dense/side_by_side.h"
#include "lapack/lu/eliminate.h"

namespace zelk::lu {

template <class T> struct right_sides {
  int64_t count;
  T *b;
  int64_t ldb;
};

// An element of each of them.
template <class T> using row = row_of_columns<T>;

// Every product rounded.
template <class T> ZELK_INLINE row<T> product(row<T> x, T l) {
  if constexpr (is_complex<T>)
    return rounded_product(x, zelk::spread<row<T>>(l));
  else
    return x * zelk::spread<row<T>>(l);
}

// c - l·x, with the roundings of eliminate().
template <bool rounded, leaving way = leaving::subtracted, class T>
ZELK_INLINE row<T> minus_product(row<T> c, T l, row<T> x) {
  const row<T> factor = zelk::spread<row<T>>(l);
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

} // namespace zelk::lu

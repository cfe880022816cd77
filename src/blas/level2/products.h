// What products, solves and their blocks share: scaling, and the product with a rectangle.
#pragma once

#include "blas/level2/columns.h"
#include "blas/level2/staging.h"

namespace zelk {

// y := beta * y; nothing for beta = 1.
template <class T> void scale(int64_t n, T beta, vector_view<T> y);

// y := alpha * op(A) * x + y for an m by n matrix, real or of the vectors' type.
template <class A, class T> void add_product(transposition op, int64_t m, int64_t n, T alpha, const columns<const A> &a,
                                             vector_view<const T> x, vector_view<T> y);

// y + alpha * sum, for a dot product: real types round once, complex ones every product and sum.
template <class T> ZELK_INLINE T add_scaled(T y, T alpha, T sum) {
  if constexpr (is_complex<T>)
    return plus(y, rounded_product(sum, alpha));
  else
    return fma(alpha, sum, y);
}
template <class T, register_type V> ZELK_INLINE V add_scaled(V y, T alpha, V sum) {
  if constexpr (is_complex<T>)
    return y + rounded_product<T>(sum, alpha);
  else
    return fma(broadcast<V>(alpha), sum, y);
}

} // namespace zelk

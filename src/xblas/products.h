// The routines behind the exports. They take matrices stored by rows, too.
#pragma once

#include "simd/element.h"
#include "zelk_avx2/xblas.h"

namespace zelk {

// What all of them share. Without a tail x is one vector.
template <class T> struct extended_product {
  int32_t order;
  T alpha;
  const T *a;
  int64_t lda;
  const T *x, *tail;
  int64_t incx;
  T beta;
  T *y;
  int64_t incy;
  int32_t prec;
};

template <class T> void multiply_general(const extended_product<T> &p, int32_t trans, int64_t m, int64_t n);
template <class T>
void multiply_band(const extended_product<T> &p, int32_t trans, int64_t m, int64_t n, int64_t kl, int64_t ku);
// The sums of at most `strip` rows, in whole blocks, are formed together.
template <class T> void multiply_symmetric(const extended_product<T> &p, bool hermitian, int32_t uplo, int64_t n,
                                           int64_t strip = INT64_MAX);

} // namespace zelk

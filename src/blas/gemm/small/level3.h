// The other operations of the dense level-3 family on the operands as they lie. They serve small symmetric products
// every day, all else when there is no memory for packing: plain loops, whose roundings are as fixed as anybody's.
//
// alpha = 0 reads neither A nor B. beta = 0 doesn't read C.
#pragma once

#include "blas/gemm/small/small.h"

namespace zelk {

// C := alpha * S * B + beta * C, or alpha * B * S + beta * C. S is symmetric or Hermitian, given by one triangle of A.
template <class T> struct small_symmetric {
  bool left, upper, hermitian;
  int64_t m, n;
  T alpha;
  const T *a;
  int64_t lda;
  const T *b;
  int64_t ldb;
  T beta;
  T *c;
  int64_t ldc;
};
template <class T> void symmetric_small(const small_symmetric<T> &x);

// One triangle of C, of order n: an update by products over the depth k.
template <class T> struct small_triangle {
  bool upper;
  int64_t n, k;
  T alpha;
  const T *a;
  int64_t lda;
  const T *b;
  int64_t ldb;
  T beta;
  T *c;
  int64_t ldc;

  // Its part of column j begins in this row, and has so many.
  int64_t first(int64_t j) const { return upper ? 0 : j; }
  int64_t rows(int64_t j) const { return upper ? j + 1 : n - j; }
  // Nothing is added and nothing scaled: C stays as it is.
  bool keeps() const { return n < 1 || (equals(beta, 1) && (k == 0 || is_zero(alpha))); }
};

// C := alpha * op(A) * op(B) + beta * C.
template <class T> void gemmt_small(gemm_operation op_a, gemm_operation op_b, const small_triangle<T> &x);
// C := alpha * A * A' + beta * C, or alpha * A' * A + beta * C if not `plain`. The Hermitian form takes the real parts
// of alpha and beta, and leaves a real diagonal.
template <class T> void rank_k_small(bool plain, bool hermitian, const small_triangle<T> &x);
// C := alpha * A * B' + alpha' * B * A' + beta * C, or with A' * B and B' * A. The Hermitian form conjugates the second
// alpha, takes the real part of beta, and leaves a real diagonal.
template <class T> void rank_2k_small(bool plain, bool hermitian, const small_triangle<T> &x);

} // namespace zelk

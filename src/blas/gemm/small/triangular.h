// Calls with a triangular operand, without the framework's records.
#pragma once

#include "blas/gemm/framework.h"
#include "blas/gemm/small/small.h"

namespace zelk {

// B := alpha * op(A) * B or alpha * B * op(A), or the solution of op(A) * X = alpha * B or X * op(A) = alpha * B. Only
// one triangle of A is read, and not the diagonal of a unit triangle.
template <class T> struct triangular_call {
  bool left, upper, unit;
  gemm_operation op;
  int64_t m, n;
  T alpha;
  const T *a;
  int64_t lda;
  T *b;
  int64_t ldb;

  bool plain() const { return op == gemm_operation::plain; }
  int64_t order() const { return left ? m : n; }
  int64_t across() const { return left ? n : m; }
  // A solve begins at the first row or column of B, or at the last one.
  bool solves_forward() const { return left != (upper == plain()); }

  const T *element(int64_t i, int64_t j) const { return a + (plain() ? i + j * lda : j + i * lda); } // of op(A)
  T value(int64_t i, int64_t j) const {
    const T x = load<T>(element(i, j));
    return op == gemm_operation::conjugated ? conjugate(x) : x;
  }
  // The part of B at row i and column j, with the triangle at row and column d.
  triangular_call part(int64_t d, int64_t i, int64_t j, int64_t rows, int64_t cols) const {
    triangular_call part = *this;
    part.m = rows;
    part.n = cols;
    part.a += d * (lda + 1);
    part.b += i + j * ldb;
    return part;
  }
};

// With letters of the caller: others than those named mean the right side, a lower triangle and a diagonal that counts.
template <class T> triangular_call<T> triangular_call_of(char side, char uplo, char transa, char diag, int64_t m,
                                                         int64_t n, const T &alpha, const T *a, int64_t lda, T *b,
                                                         int64_t ldb) {
  const bool left = is_letter(side, 'L'), upper = is_letter(uplo, 'U'), unit = is_letter(diag, 'U');
  return {left, upper, unit, gemm_operation_of<T>(transa), m, n, alpha, a, lda, b, ldb};
}

// The same from the records of a call.
template <class T> triangular_call<T> triangular_call_of(const gemm_problem<T> &problem, const zelk_gemm_matrix &a,
                                                         const zelk_gemm_matrix &b) {
  const gemm_operation op = a.flags & zelk_gemm_plain        ? gemm_operation::plain
                            : a.flags & zelk_gemm_conjugated ? gemm_operation::conjugated
                                                             : gemm_operation::transposed;
  return {problem.side_code == 0,
          (a.flags & zelk_gemm_upper) != 0,
          (a.flags & zelk_gemm_unit) != 0,
          op,
          b.rows,
          b.cols,
          problem.alpha,
          static_cast<const T *>(a.base),
          a.ld,
          static_cast<T *>(b.base),
          b.ld};
}

// B := alpha * op(A) * B or alpha * B * op(A) on the operands as they lie. The order and the rounding of every sum are
// fixed. Zeros of a real B (from the left) or A (from the right) spread no infinities, but for transposes from the
// left.
template <class T> void multiply_small(const triangular_call<T> &x);

} // namespace zelk

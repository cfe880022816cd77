// Products on the operands as they lie: nothing is packed, nothing allocated.
#pragma once

#include <algorithm>

#include "blas/gemm/traits.h"
#include "rounding/vector_sum.h"

namespace zelk {

// Columns up to this length go side by side: loops over single ones would cost more than their work.
constexpr int64_t short_column = 16;

enum class gemm_operation { plain, transposed, conjugated };

// N and n name the matrix itself. The transpose of a real matrix has any other letter; of a complex one it has T or t,
// and every other letter means the conjugate transpose.
template <class T> inline gemm_operation gemm_operation_of(char letter) {
  const char upper = letter & ~0x20;
  if (upper == 'N') return gemm_operation::plain;
  return !is_complex<T> || upper == 'T' ? gemm_operation::transposed : gemm_operation::conjugated;
}

// C := alpha * op(A) * op(B) + beta * C. beta = 0 doesn't read C. alpha = 0 forms the products all the same, so that a
// NaN in A or B reaches C. The order of every sum is fixed by the operations, the sizes and whether beta is 0.
template <class T> void gemm_small(gemm_operation op_a, gemm_operation op_b, int64_t m, int64_t n, int64_t k,
                                   const T &alpha, const T *a, int64_t lda, const T *b, int64_t ldb, const T &beta,
                                   T *c, int64_t ldc);

// The same for a real A with complex B and C.
template <class T> void gemm_small_mixed(gemm_operation op_a, gemm_operation op_b, int64_t m, int64_t n, int64_t k,
                                         const T &alpha, const real_of<T> *a, int64_t lda, const T *b, int64_t ldb,
                                         const T &beta, T *c, int64_t ldc);

// C := alpha * op(A) * op(B) + C for complex matrices of 3 to 10 rows and columns and a depth of 1 to 10. An element
// has the same bits wherever it stands. With alpha = 1 a part is C's own one and all that is added to it, in one fused
// chain with rising depths, minus the chain of all that is subtracted. With another alpha the part of the sum is one
// chain, what is subtracted first; then C takes it, times alpha, in two fused steps.
template <class T> void gemm_tiny(gemm_operation op_a, gemm_operation op_b, int64_t m, int64_t n, int64_t k,
                                  const T &alpha, const T *a, int64_t lda, const T *b, int64_t ldb, T *c, int64_t ldc);

// ---- what real and complex products share ----

// One call. Rows of C are named i, columns j, depths l.
template <class T> struct small_product {
  int64_t m, n, k;
  T alpha, beta;
  const unaligned<T> *a;
  int64_t lda;
  const unaligned<T> *b;
  int64_t ldb;
  bool b_plain; // op(B) = B
  unaligned<T> *c;
  int64_t ldc;

  // The column of A that begins at row i, and the one that is row i of the transpose.
  const unaligned<T> *column_from(int64_t i, int64_t l = 0) const { return a + i + l * lda; }
  const unaligned<T> *row_of_transpose(int64_t i) const { return a + i * lda; }
  // Column j of op(B), whose elements lie `step` apart.
  const unaligned<T> *factors(int64_t j) const { return b + (b_plain ? j * ldb : j); }
  int64_t step() const { return b_plain ? 1 : ldb; }
  unaligned<T> *result(int64_t i, int64_t j) const { return c + i + j * ldc; }
};

// The lanes folded in halves until one is left.
template <class V> ZELK_INLINE lane_type<V> fold_all(V v) {
  if constexpr (lanes<V> == 1)
    return v;
  else
    return fold_all(fold(v));
}

// Calls body(start, count, elements) for the depths 0 to `depth`, in pieces of 64 or all at once, with their elements
// side by side: where they lie, or gathered from `step` apart.
template <class T, class Body>
ZELK_INLINE void side_by_side(int64_t depth, const unaligned<T> *from, int64_t step, const Body &body) {
  constexpr int most = 64;
  if (step == 1) {
    body(0, depth, from);
    return;
  }
  unaligned<T> gathered[most];
  for (int64_t start = 0; start < depth; start += most) {
    const int64_t count = std::min<int64_t>(most, depth - start);
    for (int64_t l = 0; l < count; ++l) gathered[l] = from[(start + l) * step];
    body(start, count, gathered);
  }
}

} // namespace zelk

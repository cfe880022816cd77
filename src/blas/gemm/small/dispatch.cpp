// Hands a call of any type to the routine that works on the operands as they lie.
#include "blas/gemm/framework.h"
#include "blas/gemm/small/level3.h"
#include "blas/gemm/solve/solve.h"

namespace zelk {

// Reads the untyped problem record as a gemm_problem<T>, chooses a routine by its type and hands
// over the matrices' pointers, sizes and strides without copying elements. The caller must pick
// the T that the record and the matrices were made with, since the casts check nothing. Updates of
// one triangle of C share one bundle of arguments; the halves of a rank-2k update alter a copy of
// it and run as a triangular product.
template <class T> void gemm_small_dispatch(void *problem_record, const zelk_gemm_matrix *a, const zelk_gemm_matrix *b,
                                            const zelk_gemm_matrix *c) {
  const auto &problem = *static_cast<gemm_problem<T> *>(problem_record);
  const auto elements = [](const zelk_gemm_matrix *x) { return static_cast<T *>(x->base); };
  using enum gemm_operation;
  int32_t type = problem.type;
  if (!is_complex<T> && (type == zelk_gemm_hemm || type == zelk_gemm_herk || type == zelk_gemm_her2k))
    type = zelk_gemm_gemm; // real matrices have no Hermitian types

  // The depth k comes from a->cols whatever transa says, so the descriptor of A has to count the
  // columns of op(A). b is dereferenced here for syrk and herk too, and must point to a descriptor
  // even there.
  const auto triangle = [&] {
    return small_triangle<T>{is_letter(problem.uplo, 'U'),
                             c->rows,
                             a->cols,
                             problem.alpha,
                             elements(a),
                             a->ld,
                             elements(b),
                             b->ld,
                             problem.beta,
                             elements(c),
                             c->ld};
  };
  switch (type) {
  case zelk_gemm_symm:
  case zelk_gemm_hemm:
    return symmetric_small<T>({is_letter(problem.side, 'L'), is_letter(problem.uplo, 'U'), type == zelk_gemm_hemm,
                               c->rows, c->cols, problem.alpha, elements(a), a->ld, elements(b), b->ld, problem.beta,
                               elements(c), c->ld});
  case zelk_gemm_syrk:
  case zelk_gemm_herk:
    return rank_k_small(is_letter(problem.transa, 'N'), type == zelk_gemm_herk, triangle());
  case zelk_gemm_syr2k:
  case zelk_gemm_her2k:
    return rank_2k_small(is_letter(problem.transa, 'N'), type == zelk_gemm_her2k, triangle());
  case zelk_gemm_trmm:
    return multiply_small(triangular_call_of<T>(problem, *a, *b));
  case zelk_gemm_trsm:
    return solve_unblocked(triangular_call_of<T>(problem, *a, *b));
  case zelk_gemm_gemmt:
    return gemmt_small(gemm_operation_of<T>(*problem.transa), gemm_operation_of<T>(*problem.transb), triangle());
  case zelk_gemm_first_of_syr2k:
  case zelk_gemm_second_of_syr2k:
  case zelk_gemm_first_of_her2k:
  case zelk_gemm_second_of_her2k: {
    small_triangle<T> x = triangle();
    // The second half has the factors in the other order. Swapping the pointers together with
    // their strides lets the one call below serve both halves.
    if (type == zelk_gemm_second_of_syr2k || type == zelk_gemm_second_of_her2k) {
      std::swap(x.a, x.b);
      std::swap(x.lda, x.ldb);
    }
    // Relies on the order of the enumeration: both her2k halves stand at or above this value, both
    // syr2k halves below it.
    const bool hermitian = type >= zelk_gemm_first_of_her2k;
    const gemm_operation turned = hermitian ? conjugated : transposed;
    is_letter(problem.transa, 'N') ? gemmt_small(plain, turned, x) : gemmt_small(turned, plain, x);
    if constexpr (is_complex<T>) {
      // The two halves add conjugate numbers to a diagonal element, say 3 + 2i and 3 - 2i.
      // Dropping the imaginary part after each half leaves the same real sum, 6, and keeps the
      // diagonal real in between.
      for (int64_t i = 0; hermitian && i < x.n; ++i) {
        T *diagonal = x.c + i + i * x.ldc;
        store(diagonal, T{load<T>(diagonal).re, 0});
      }
    }
    return;
  }
  default:
    gemm_small(gemm_operation_of<T>(*problem.transa), gemm_operation_of<T>(*problem.transb), c->rows, c->cols, a->cols,
               problem.alpha, elements(a), a->ld, elements(b), b->ld, problem.beta, elements(c), c->ld);
  }
}

#define INSTANTIATE(T)                                                                                                 \
  template void gemm_small_dispatch<T>(void *, const zelk_gemm_matrix *, const zelk_gemm_matrix *,                     \
                                       const zelk_gemm_matrix *);
INSTANTIATE(float)
INSTANTIATE(double)
INSTANTIATE(zelk_complex_float)
INSTANTIATE(zelk_complex_double)

} // namespace zelk

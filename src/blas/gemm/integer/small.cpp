// The last resort: products without memory, an element at a time.
#include "blas/gemm/integer/integer.h"

namespace zelk {

// Computes each element of C from its own row of op(A) and column of op(B), with no packing and no
// buffers. A depth of 0 leaves the sum at 0, but C is still scaled by beta and given its offset.
template <class Type> void integer_small(const zelk_gemm_integer_problem *problem, const zelk_gemm_integer_matrix *a,
                                         const zelk_gemm_integer_matrix *b, const zelk_gemm_integer_matrix *c) {
  const int64_t m = c->matrix.rows, n = c->matrix.cols, k = a->matrix.cols;
  if (m <= 0 || n <= 0) return;
  const int64_t ao = load<typename Type::offset>(a->offset), bo = load<typename Type::offset>(b->offset);
  // A missing letter counts as not transposed.
  const auto plain = [](const char *letter) { return !letter || is_letter(letter, 'N'); };
  const int64_t lda = a->matrix.ld, ldb = b->matrix.ld;
  // `row` leads from one row of op(A) to the next and a_step along the depth. With lda 100, a
  // plain A has 1 and 100, a transposed one 100 and 1. B swaps the roles, as its depth runs down
  // the columns.
  const int64_t row = plain(problem->transa) ? 1 : lda, a_step = plain(problem->transa) ? lda : 1;
  const int64_t column = plain(problem->transb) ? ldb : 1, b_step = plain(problem->transb) ? 1 : ldb;
  const result_offset offset{static_cast<const int32_t *>(c->offset), problem->offset_code};
  const integer_scaling scaling{problem->alpha, problem->beta};

  for (int64_t j = 0; j < n; ++j) {
    int32_t *const result = static_cast<int32_t *>(c->matrix.base) + j * c->matrix.ld;
    for (int64_t i = 0; i < m; ++i) {
      const auto *of_a = anywhere(static_cast<const typename Type::a *>(a->matrix.base) + i * row);
      const auto *of_b = anywhere(static_cast<const typename Type::b *>(b->matrix.base) + j * column);
      int64_t sum = 0; // exact for any depth that fits memory
      for (int64_t l = 0; l < k; ++l) sum += (of_a[l * a_step] + ao) * (of_b[l * b_step] + bo);
      // The count of 1 limits the scaling to this element of C, and with beta 0 it isn't read at
      // all.
      const four_doubles scaled = scaling(broadcast<four_doubles>(double(sum)), result + i, 1);
      store_some(result + i, rounded(scaled + to_doubles(offset.at(i, j, 1))), 1);
    }
  }
}

#define INSTANTIATE(Type)                                                                                              \
  template void integer_small<Type>(const zelk_gemm_integer_problem *, const zelk_gemm_integer_matrix *,               \
                                    const zelk_gemm_integer_matrix *, const zelk_gemm_integer_matrix *);
INSTANTIATE(s16s16s32)
INSTANTIATE(s8u8s32)

} // namespace zelk

// Scaling: where a finished product meets alpha, beta and the offsets of C, and where there is no product.
#include "blas/gemm/integer/integer.h"

namespace zelk {

// Works on C in place, as beta * C plus the offset, for calls that add no product. Beta 1 without
// an offset returns before any element is touched.
void integer_scale(const zelk_gemm_integer_matrix *c, const float *beta, int32_t offset_code) {
  const float factor = *beta;
  const result_offset offset{static_cast<const int32_t *>(c->offset), offset_code};
  if (factor == 1 && offset_code == zelk_gemm_no_offset) return;
  for (int64_t j = 0; j < c->matrix.cols; ++j) {
    int32_t *const column = static_cast<int32_t *>(c->matrix.base) + j * c->matrix.ld;
    in_fours(
        c->matrix.rows, [=](int64_t i, int64_t count) __attribute__((always_inline)) {
          four_words x = load_some(column + i, count);
          // Beta 1 with an offset has to skip the conversion: a float holds every integer only up
          // to 2^24, so 16777217 would come back as 16777216.
          if (factor != 1) {
            const __m128 scaled = _mm_mul_ps(_mm_set1_ps(factor), _mm_cvtepi32_ps(__m128i(x)));
            x = rounded(four_doubles(_mm256_cvtps_pd(scaled)));
          }
          store_some(column + i, wrapped_sum(x, offset.at(i, j, count)), count);
        });
  }
}

void integer_merge(const zelk_gemm_matrix &c, float alpha, float beta, const int32_t *product, int64_t ld,
                   const result_offset &offset) {
  const integer_scaling scaling{alpha, beta};
  // Integers negate exactly without doubles. They also wrap: a sum of -2^31 stays -2^31, where the
  // rounding path would saturate to 2^31 - 1.
  const bool negates = alpha == -1 && beta == 0;
  for (int64_t j = 0; j < c.cols; ++j) {
    int32_t *const column = static_cast<int32_t *>(c.base) + j * c.ld;
    const int32_t *const from = product + j * ld;
    in_fours(
        c.rows, [=](int64_t i, int64_t count) __attribute__((always_inline)) {
          const four_words sum = load_some(from + i, count);
          const four_words x = negates ? four_words(_mm_sub_epi32(__m128i{}, __m128i(sum)))
                                       : rounded(scaling(to_doubles(sum), column + i, count));
          // The offset comes last, after rounding and saturation, and this addition wraps.
          store_some(column + i, wrapped_sum(x, offset.at(i, j, count)), count);
        });
  }
}

} // namespace zelk

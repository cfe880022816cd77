/*
 * Builds the kernels for 16-row strips from the shared template, each with a type that adds the
 * products of one word to its sum. Those types have an unnamed namespace, so the template's
 * instances stay private to this file.
 */
#include "blas/gemm/integer/kernel.h"

namespace zelk {

namespace {

struct dot_s16 {
  ZELK_INLINE __m256i operator()(__m256i sum, __m256i a, __m256i b) const {
    return _mm256_add_epi32(sum, _mm256_madd_epi16(a, b));
  }
  ZELK_INLINE __m128i operator()(__m128i sum, __m128i a, __m128i b) const {
    return _mm_add_epi32(sum, _mm_madd_epi16(a, b));
  }
};

// Pairs of products are clamped to 16 bits.
struct dot_s8u8 {
  ZELK_INLINE __m256i operator()(__m256i sum, __m256i a, __m256i b) const {
    // B is the unsigned side and has to come first.
    return _mm256_add_epi32(sum, _mm256_madd_epi16(_mm256_maddubs_epi16(b, a), _mm256_set1_epi16(1)));
  }
  ZELK_INLINE __m128i operator()(__m128i sum, __m128i a, __m128i b) const {
    return _mm_add_epi32(sum, _mm_madd_epi16(_mm_maddubs_epi16(b, a), _mm_set1_epi16(1)));
  }
};

} // namespace

void multiply_s16 ZELK_INTEGER_KERNEL_ARGS {
  multiply_integers<dot_s16, integer_strip>(to, depth, a, b, rows, cols, adds);
}
void multiply_s8u8 ZELK_INTEGER_KERNEL_ARGS {
  multiply_integers<dot_s8u8, integer_strip>(to, depth, a, b, rows, cols, adds);
}

} // namespace zelk

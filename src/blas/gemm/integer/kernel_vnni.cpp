// The same micro-kernels for processors with AVX-VNNI, whose instructions lose nothing. This file alone is compiled for
// them.
#include "blas/gemm/integer/kernel.h"

namespace zelk {

namespace {

struct dot_s16_vnni {
  ZELK_INLINE __m256i operator()(__m256i sum, __m256i a, __m256i b) const { return _mm256_dpwssd_avx_epi32(sum, a, b); }
  ZELK_INLINE __m128i operator()(__m128i sum, __m128i a, __m128i b) const { return _mm_dpwssd_avx_epi32(sum, a, b); }
};

struct dot_s8u8_vnni {
  ZELK_INLINE __m256i operator()(__m256i sum, __m256i a, __m256i b) const { return _mm256_dpbusd_avx_epi32(sum, b, a); }
  ZELK_INLINE __m128i operator()(__m128i sum, __m128i a, __m128i b) const { return _mm_dpbusd_avx_epi32(sum, b, a); }
};

} // namespace

void multiply_s16_vnni ZELK_INTEGER_KERNEL_ARGS {
  multiply_integers<dot_s16_vnni, integer_strip_vnni>(to, depth, a, b, rows, cols, adds);
}
void multiply_s8u8_vnni ZELK_INTEGER_KERNEL_ARGS {
  multiply_integers<dot_s8u8_vnni, integer_strip_vnni>(to, depth, a, b, rows, cols, adds);
}

} // namespace zelk

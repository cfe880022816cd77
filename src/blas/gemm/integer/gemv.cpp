// A matrix of bytes times a vector of bytes, one side signed and the other unsigned.
#include <algorithm>

#include "blas/gemm/integer/rounding.h"
#include "blas/gemm/traits.h"
#include "frame/work.h"
#include "zelk_avx2/gemm_integer.h"

namespace zelk {

// Folds eight words to four, two and one: 0x4E swaps the 64-bit halves, 0xB1 the neighbouring
// words. The additions wrap.
static int32_t total(__m256i x) {
  __m128i sum = _mm_add_epi32(_mm256_castsi256_si128(x), _mm256_extracti128_si256(x, 1));
  sum = _mm_add_epi32(sum, _mm_shuffle_epi32(sum, 0x4E));
  return _mm_cvtsi128_si32(_mm_add_epi32(sum, _mm_shuffle_epi32(sum, 0xB1)));
}

// The dot products of some lines with x. Pairs of products are clamped to 16 bits, but not in the last n mod 4 bytes.
template <class A, class X, int lines>
static void add_lines(int64_t n, const A *a, int64_t lda, const X *x, int32_t *sums) {
  // With n = 47, `whole` is 32 and `words` is 3, which leaves 3 bytes for the scalar loop.
  const int64_t whole = n / 32 * 32, words = n % 32 / 4;
  __m256i sum[lines] = {};
  const auto add = [&](const auto &bytes_at) __attribute__((always_inline)) {
    const __m256i from_x = bytes_at(x);
#pragma GCC unroll 8
    for (int i = 0; i < lines; ++i) {
      const __m256i from_a = bytes_at(a + i * lda);
      // The instruction wants its unsigned operand first, so the order depends on which side is
      // signed. A pair such as 255 * 127 + 255 * 127 = 64770 is clamped to 32767. The
      // multiplication by ones below then widens the pairs to 32 bits.
      const __m256i pairs =
          std::is_signed_v<A> ? _mm256_maddubs_epi16(from_x, from_a) : _mm256_maddubs_epi16(from_a, from_x);
      sum[i] = _mm256_add_epi32(sum[i], _mm256_madd_epi16(pairs, _mm256_set1_epi16(1)));
    }
  };
  for (int64_t p = 0; p < whole; p += 32) add([=](const void *line) { return load<__m256i>((const char *)line + p); });
  if (words) add([=](const void *line) { return __m256i(load_part<reg<float>>((const char *)line + whole, words)); });
  for (int i = 0; i < lines; ++i) {
    // Unsigned, so that an overflow wraps as it does in the vector sums instead of being
    // undefined.
    uint32_t rest = total(sum[i]);
    for (int64_t p = whole + 4 * words; p < n; ++p) rest += a[p + i * lda] * x[p];
    sums[i] = rest;
  }
}

template <class A, class X>
static void gemv(int64_t m, int64_t n, float alpha, const void *a, int64_t lda, const void *x, float beta, int32_t *y) {
  const integer_scaling scaling{alpha, beta};
  // Storing doesn't read y, and adding stays in wrapping integers. Only the other factors take the
  // way through doubles and rounding.
  const bool stores = alpha == 1 && beta == 0, adds = alpha == 1 && beta == 1;
  for_strips<8>(m, [&](int64_t i, auto lines) {
    // Room for the highest strip, which has 8 lines. in_fours() then hands the sums on in groups
    // of up to four.
    int32_t sums[8];
    add_lines<A, X, lines>(n, static_cast<const A *>(a) + i * lda, lda, static_cast<const X *>(x), sums);
    in_fours(lines, [&](int64_t q, int64_t count) {
      int32_t *const to = y + i + q;
      const four_words sum = load<four_words>(sums + q);
      store_some(to,
                 stores ? sum
                 : adds ? wrapped_sum(sum, load_some(to, count))
                        : rounded(scaling(to_doubles(sum), to, count)),
                 count);
    });
  });
}

// Without memory for a y with gaps. Here no pair is clamped.
template <class A, class X> static void gemv_in_place(int64_t m, int64_t n, float alpha, const void *a, int64_t lda,
                                                      const void *x, float beta, int32_t *y, int64_t incy) {
  const integer_scaling scaling{alpha, beta};
  for (int64_t i = 0; i < m; ++i) {
    const A *line = static_cast<const A *>(a) + i * lda;
    uint32_t sum = 0;
    for (int64_t p = 0; p < n; ++p) sum += line[p] * static_cast<const X *>(x)[p];
    // The sum is made signed again before it becomes a double. It fills all four lanes, but a
    // count of 1 limits what is read from and written to y to one element, so the gaps stay
    // untouched.
    store_some(y + i * incy, rounded(scaling(broadcast<four_doubles>(int32_t(sum)), y + i * incy, 1)), 1);
  }
}

} // namespace zelk

void zelk_blas_avx2_xgemv_s8u8s32(const void *, const void *, const int64_t *m, const int64_t *n, const float *alpha,
                                  const void *a, const int64_t *lda, const void *, const void *x, const void *,
                                  const void *, const float *beta, int32_t *y, const int64_t *incy, const void *,
                                  intptr_t a_is_unsigned) {
  using namespace zelk;
  const auto multiply = a_is_unsigned ? gemv<uint8_t, int8_t> : gemv<int8_t, uint8_t>;
  // A negative n counts as 0, so the sums are 0 and y is still scaled. Passed on as it is, n = -5
  // would give add_lines() a `words` of -1, which it would take for words to load.
  const int64_t rows = *m, cols = std::max<int64_t>(*n, 0), step = *incy;
  if (step == 1) return multiply(rows, cols, *alpha, a, *lda, x, *beta, y);
  // gemv() needs a y without gaps, so for any other step y is gathered, computed and scattered
  // again.
  const work<int32_t> packed = obtain<int32_t>(rows, 64);
  if (zelk_serv_check_ptr_and_warn(packed.get(), "GEMM_S8U8S32")) {
    const auto in_place = a_is_unsigned ? gemv_in_place<uint8_t, int8_t> : gemv_in_place<int8_t, uint8_t>;
    return in_place(rows, cols, *alpha, a, *lda, x, *beta, y, step);
  }
  const auto old = anywhere(y);
  // With a beta of 0 the old y isn't gathered. Element i lies at i * step from y for a negative
  // step too, so y has to point at the first element and not at the lowest address.
  if (*beta != 0) {
    for (int64_t i = 0; i < rows; ++i) packed[i] = old[i * step];
  }
  multiply(rows, cols, *alpha, a, *lda, x, *beta, packed.get());
  for (int64_t i = 0; i < rows; ++i) old[i * step] = packed[i];
}

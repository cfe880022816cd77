// Matrix-vector products in half precision and bfloat16. Elements are widened as they are used, and A is read once.
#include <algorithm>

#include "blas/gemm/low/convert.h"
#include "dense/vectors.h"
#include "frame/text.h"

namespace zelk {

namespace {

// A piece of a column is long enough for the processor to read ahead, and its sums stay in the first cache.
constexpr int64_t piece = 2048;
constexpr int side = 8; // columns that are read together

// Sums of bfloat16 products have alpha in them, those of halves get it at the end.
template <class Format> struct low_vector_product {
  using code = typename Format::code;
  static constexpr bool scales_first = std::is_same_v<Format, bfloat16_format>;
  float alpha;
  const code *a;
  int64_t lda;

  ZELK_INLINE eight_floats from_a(int64_t i, int64_t j, int64_t count) const {
    const eight_floats x = load_widened<Format>(a + i + j * lda, count);
    if (!scales_first) return x;
    const eight_floats scaled = alpha * x;
    // Zeros behind the last row stay zeros, though alpha may be infinite.
    return count == 8 ? scaled : eight_floats(_mm256_and_si256(__m256i(scaled), lane_mask<float>(count)));
  }

  // The processor doesn't foresee the next columns. All rows of these together ask for the same rows of those.
  ZELK_INLINE void fetch_next(int64_t i, int64_t j) const {
    const code *const next = a + i + (j + side + i / 8 % 4 * 2) * lda;
    __builtin_prefetch(next, 0, 2);
    __builtin_prefetch(next + lda, 0, 2);
  }

  // sums[i] += the products of rows first + i with some columns.
  template <int cols> void add_columns(int64_t first, int64_t rows, int64_t j, const float *x, float *sums) const {
    in_eights(
        rows, [&](int64_t i, int64_t count) __attribute__((always_inline)) {
          if (cols == side) fetch_next(first + i, j);
          eight_floats sum = load<eight_floats>(sums + i);
#pragma GCC unroll 8
          for (int q = 0; q < cols; ++q) sum = fma(from_a(first + i, j + q, count), broadcast<eight_floats>(x[q]), sum);
          store(sums + i, sum);
        });
  }

  // sums[q] += the products of rows first, first + 1 ... of column j + q with x.
  template <int cols> void add_dots(int64_t first, int64_t rows, int64_t j, const float *x, float *sums) const {
    eight_floats sum[cols] = {};
    in_eights(
        rows, [&](int64_t i, int64_t count) __attribute__((always_inline)) {
          if (cols == side) fetch_next(first + i, j);
          const eight_floats from_x = load<eight_floats>(x + i);
#pragma GCC unroll 8
          for (int q = 0; q < cols; ++q) sum[q] = fma(from_a(first + i, j + q, count), from_x, sum[q]);
        });
    for (int q = 0; q < cols; ++q) {
      const reg<float, 4> half = low_half(sum[q]) + high_half(sum[q]);
      sums[q] += (half[0] + half[1]) + (half[2] + half[3]);
    }
  }
};

} // namespace

// Elements of x in single precision, with zeros up to the next eight.
template <class Format> static void gather(int64_t n, const typename Format::code *x, int64_t inc, float *to) {
  for (int64_t i = 0; i < n; ++i) to[i] = as_float<Format>(x + i * inc);
  std::fill(to + n, to + (n + 7) / 8 * 8, 0.f);
}

// y := beta * y. Halves are rounded here, and again when the product joins them.
static void scale(int64_t n, float beta, float *y, int64_t inc) {
  for (int64_t i = 0; beta != 1 && i < n; ++i) store(y + i * inc, beta == 0 ? 0 : beta * load<float>(y + i * inc));
}
static void scale(int64_t n, float beta, zelk_half *y, int64_t inc) {
  for (int64_t i = 0; beta != 1 && i < n; ++i)
    store_half(y + i * inc, beta == 0 ? 0 : beta * as_float<half_format>(y + i * inc));
}

static void add(float, float sum, float *y) { store(y, load<float>(y) + sum); }
static void add(float alpha, float sum, zelk_half *y) { store_half(y, fma(alpha, sum, as_float<half_format>(y))); }

static float value(const float *x) { return load<float>(x); }
static float value(const zelk_half *x) { return as_float<half_format>(x); }

template <class Format, class S> static void gemv ZELK_GEMV_LOW_ARGS(typename Format::code, S) {
  const bool plain = is_letter(trans, 'N');
  const int64_t of_y = plain ? *m : *n, of_x = plain ? *n : *m, step_x = *incx, step_y = *incy;
  if (of_y <= 0) return;
  y = first_element(y, of_y, step_y);
  scale(of_y, value(beta), y, step_y);
  const low_vector_product<Format> product{value(alpha), a, *lda};
  if (of_x <= 0 || product.alpha == 0) return;
  x = first_element(x, of_x, step_x);

  alignas(32) float values[piece], sums[piece];
  for (int64_t i = 0; i < of_y; i += piece) {
    const int64_t count = std::min(piece, of_y - i);
    std::fill(sums, sums + (count + 7) / 8 * 8, 0.f);
    for (int64_t p = 0; p < of_x; p += piece) {
      const int64_t depth = std::min(piece, of_x - p), cols = plain ? depth : count;
      gather<Format>(depth, x + p * step_x, step_x, values);
      const auto add_some = [&](int64_t q, auto width) {
        if (plain)
          product.template add_columns<width>(i, count, p + q, values + q, sums);
        else
          product.template add_dots<width>(p, depth, i + q, values, sums + q);
      };
      int64_t q = 0;
      for (; cols - q >= side; q += side) add_some(q, std::integral_constant<int, side>{});
      for (; q < cols; ++q) add_some(q, std::integral_constant<int, 1>{});
    }
    for (int64_t q = 0; q < count; ++q) add(product.alpha, sums[q], y + (i + q) * step_y);
  }
}

} // namespace zelk

void zelk_blas_avx2_xhgemv ZELK_GEMV_LOW_ARGS(zelk_half, zelk_half) {
  zelk::gemv<zelk::half_format, zelk_half>(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);
}
void zelk_blas_avx2_xgemv_bf16bf16f32 ZELK_GEMV_LOW_ARGS(zelk_bfloat16, float) {
  zelk::gemv<zelk::bfloat16_format, float>(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);
}

// Complex products by three real ones instead of four: re·re, im·im and (re + im)·(re + im).
#include <algorithm>

#include "blas/gemm/framework.h"
#include "core/zelk_core.h"
#include "frame/work.h"
#include "rounding/scaling.h"

namespace zelk {

namespace {

// Computes alpha·op(A)·op(B) + beta·C for complex matrices on top of the real matrix product.
// gemm3m settles the trivial cases, hands small ones to the ordinary complex product, and cuts the
// rest into blocks of C. For each block, split_parts turns slices of A and B into real matrices,
// three real products sum up over all of k, and only then does join_parts bring in alpha, beta and
// the old C.
template <class T> struct three_products_of;
template <> struct three_products_of<zelk_complex_float> {
  static constexpr auto complex_entry = zelk_blas_avx2_xcgemm;
  static constexpr auto real_entry = zelk_blas_avx2_xsgemm;
  static constexpr const char *name = "CGEMM3M";
};
template <> struct three_products_of<zelk_complex_double> {
  static constexpr auto complex_entry = zelk_blas_avx2_xzgemm;
  static constexpr auto real_entry = zelk_blas_avx2_xdgemm;
  static constexpr const char *name = "ZGEMM3M";
};

constexpr int64_t widest = 1000, deepest = 128;

} // namespace

// Real parts, imaginary parts and their sums of a block of op(X), each a matrix without gaps.
template <class T> static void split_parts(char letter, int64_t rows, int64_t cols, const T *x, int64_t ldx,
                                           int64_t row, int64_t col, real_of<T> *const *out) {
  const bool plain = letter == 'N';
  const real_of<T> sign = letter == 'C' ? -1 : 1;
  // Element (r, s) of op(X) lies at x + r * down + s * across: with 'T' or 'C', element (2, 3) is
  // x[3 + 2 * ldx].
  const int64_t down = plain ? 1 : ldx, across = plain ? ldx : 1;
  int64_t to = 0;
  for (int64_t j = 0; j < cols; ++j) {
    const T *from = x + row * down + (col + j) * across;
    for (int64_t i = 0; i < rows; ++i, ++to) {
      const T value = load<T>(from + i * down);
      out[0][to] = value.re;
      out[1][to] = value.im * sign;
      // The conjugate's sign goes into the sum as well, or the third product would not match the
      // other two.
      out[2][to] = value.re + value.im * sign;
    }
  }
}

// A column of C from the three products.
template <class T>
static void join_parts(int64_t m, const real_of<T> *const *product, const T &alpha, const T &beta, T *c) {
  for (int64_t i = 0; i < m; ++i) {
    // For (1 + 2i)·(3 + 4i), p = 3, q = 8 and the third product is 3·7 = 21, so re = -5 and im =
    // 21 - 11 = 10.
    const auto p = product[0][i], q = product[1][i], re = p - q, im = product[2][i] - (p + q);
    put_sum<scaling_order::y_s_alpha>(alpha, T{re, im}, beta, c + i);
  }
}

template <class T> static void gemm3m ZELK_GEMM_ARGS(T) {
  using R = real_of<T>;
  using entries = three_products_of<T>;
  if (*m < 1 || *n < 1) return;
  const T alpha_value = load<T>(alpha), beta_value = load<T>(beta);
  // Nothing of A or B is read here; C is at most scaled.
  if (*k == 0 || equals(alpha_value, 0)) {
    if (!equals(beta_value, 1)) gemm_scale(*m, *n, beta_value, c, *ldc);
    return;
  }
  const auto multiply_plainly = [&] {
    entries::complex_entry(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  };
  if (*m < 9 || *n < 9 || *k < 9) return multiply_plainly();
  // Clearing bit 0x20 makes ASCII letters upper case, so 't' counts as 'T'.
  const char letter_a = *transa & ~0x20, letter_b = *transb & ~0x20;
  const auto is_known = [](char letter) { return letter == 'N' || letter == 'T' || letter == 'C'; };
  if (!is_known(letter_a) || !is_known(letter_b)) return;

  constexpr int64_t panel = widest * deepest;
  // With m = 2500 and n = 300 this is 1000 * 300 elements for each of the three products.
  const int64_t block = std::min(widest, *m) * std::min(widest, *n);
  // In one piece, which the thread may find again with all its pages at the next call.
  const work<R> memory = obtain<R>(6 * panel + 3 * block);
  // C is still untouched here, so the ordinary product can take over with the original arguments.
  if (zelk_serv_check_ptr_and_warn(memory.get(), entries::name)) return multiply_plainly();
  R *const a_parts = memory.get(), *const b_parts = a_parts + 3 * panel, *const products = b_parts + 3 * panel;
  R *const a_of[] = {a_parts, a_parts + panel, a_parts + 2 * panel};
  R *const b_of[] = {b_parts, b_parts + panel, b_parts + 2 * panel};
  R *const product_of[] = {products, products + block, products + 2 * block};
  const char plain = 'N';
  const R one = 1;

  // One block of C after the other: A is split again for each, but the products stay small enough to be kept.
  for (int64_t i = 0; i < *m; i += widest) {
    const int64_t rows = std::min(widest, *m - i);
    for (int64_t j = 0; j < *n; j += widest) {
      const int64_t cols = std::min(widest, *n - j);
      for (int64_t p = 0; p < *k; p += deepest) {
        const int64_t depth = std::min(deepest, *k - p);
        // This is beta of the real products: 0 at the first slice overwrites what an earlier block
        // left, 1 adds the later ones. k = 300 gives slices of 128, 128 and 44.
        const R adds = p > 0;
        split_parts(letter_a, rows, depth, a, *lda, i, p, a_of);
        split_parts(letter_b, depth, cols, b, *ldb, p, j, b_of);
        for (int t = 0; t < 3; ++t)
          entries::real_entry(&plain, &plain, &rows, &cols, &depth, &one, a_of[t], &rows, b_of[t], &depth, &adds,
                              product_of[t], &rows);
      }
      // Runs after the last slice, because beta may be applied to each element of C only once.
      for (int64_t l = 0; l < cols; ++l) {
        const R *const column[] = {product_of[0] + l * rows, product_of[1] + l * rows, product_of[2] + l * rows};
        join_parts(rows, column, alpha_value, beta_value, c + i + (j + l) * *ldc);
      }
    }
  }
}

} // namespace zelk

#define GEMM3M(letter, T)                                                                                              \
  void zelk_blas_avx2_x##letter##gemm3m ZELK_GEMM_ARGS(T) {                                                            \
    zelk::gemm3m<T>(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);                                     \
  }
// The letter is pasted into the name, here zelk_blas_avx2_xcgemm3m.
GEMM3M(c, zelk_complex_float)
GEMM3M(z, zelk_complex_double)

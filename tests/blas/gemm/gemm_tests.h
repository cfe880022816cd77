// One call of a matrix product, with arrays that end at an unreadable page.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <string>

#include "core/zelk_core.h"
#include "core/zelk_core_gemm.h"
#include "core/zelk_core_settings.h"
#include "tests/support/guarded.h"
#include "tests/support/matrix.h"
#include "zelk_avx2/gemm.h"

namespace zelk::test {

template <class T> struct gemm_of;
template <> struct gemm_of<float> {
  static constexpr auto entry = zelk_blas_avx2_xsgemm, core = zelk_blas_sgemm;
  static constexpr const char *name = "SGEMM";
};
template <> struct gemm_of<double> {
  static constexpr auto entry = zelk_blas_avx2_xdgemm, core = zelk_blas_dgemm;
  static constexpr const char *name = "DGEMM";
};
template <> struct gemm_of<zelk_complex_float> {
  static constexpr auto entry = zelk_blas_avx2_xcgemm, core = zelk_blas_cgemm;
  static constexpr const char *name = "CGEMM";
};
template <> struct gemm_of<zelk_complex_double> {
  static constexpr auto entry = zelk_blas_avx2_xzgemm, core = zelk_blas_zgemm;
  static constexpr const char *name = "ZGEMM";
};
using element_types = testing::Types<float, double, zelk_complex_float, zelk_complex_double>;

// The operands of a product. Leading dimensions are larger than needed, but for a single column of B; nothing lies
// behind the last element.
template <class T> struct operands {
  char transa, transb;
  int64_t m, n, k, lda, ldb, ldc;
  guarded<T> a, b, c;

  static size_t size(int64_t ld, int64_t rows, int64_t cols) { return cols ? ld * (cols - 1) + rows : 0; }

  template <class Fill>
  operands(const char *letters, int64_t m, int64_t n, int64_t k, const Fill &fill, size_t odd_bytes = 0)
      : transa(letters[0]), transb(letters[1]), m(m), n(n), k(k), lda((a_plain() ? m : k) + 3),
        ldb((b_plain() ? k : n) + (n > 1)), ldc(m + 2),
        a(fill(a_plain() ? size(lda, m, k) : size(lda, k, m), 1), odd_bytes),
        b(fill(b_plain() ? size(ldb, k, n) : size(ldb, n, k), 2), odd_bytes), c(fill(size(ldc, m, n), 3), odd_bytes) {}

  bool a_plain() const { return (transa & ~0x20) == 'N'; }
  bool b_plain() const { return (transb & ~0x20) == 'N'; }

  void multiply(T alpha, T beta) {
    gemm_of<T>::entry(&transa, &transb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
  }
  std::vector<T> expected(T alpha, T beta) const {
    const std::vector<T> va = a.values(), vb = b.values();
    return multiplied<T>(m, n, k, alpha, {va.data(), lda, transa}, {vb.data(), ldb, transb}, beta, c.values(), ldc);
  }
};

// Equal as numbers: exact results may differ in the sign of a zero.
template <class T> bool same_numbers(const std::vector<T> &x, const std::vector<T> &y) {
  using R = real_of<T>;
  const R *p = reinterpret_cast<const R *>(x.data()), *q = reinterpret_cast<const R *>(y.data());
  return x.size() == y.size() && std::equal(p, p + x.size() * parts<T>, q);
}

template <class T> auto wholes() {
  return [](size_t n, uint64_t seed) { return whole_numbers<T>(n, seed, 2); };
}
template <class T> auto roughs() {
  return [](size_t n, uint64_t seed) { return rough_numbers<T>(n, seed); };
}

// ---- packed panels and the order of sums, one element at a time ----

// The widths of the strips into which a panel cuts an extent.
inline std::vector<int> strips(int unit, int64_t extent) {
  std::vector<int> widths(extent / unit, unit);
  for (int digit = 16; digit > 0; digit /= 2) {
    if (extent % unit & digit) widths.push_back(digit);
  }
  return widths;
}

// Sums that an element of a tile keeps in the quick order.
template <class T> int sums_in_tile(int rows, int cols) {
  const std::string tile = std::to_string(rows) + "x" + std::to_string(cols) + " ";
  const auto in = [&](const char *list) { return std::string(list).find(" " + tile) != std::string::npos; };
  if (std::is_same_v<T, float>) return in(" 8x4 8x1 4x4 4x1 2x4 2x1 1x1 ") ? 2 : 1;
  if (std::is_same_v<T, double>) return in(" 8x1 4x1 ") ? 4 : in(" 4x4 2x1 1x4 1x2 1x1 ") ? 2 : 1;
  if (std::is_same_v<T, zelk_complex_float>) return in(" 4x2 2x2 1x2 ") ? 2 : 1;
  return in(" 2x2 1x2 ") ? 2 : 1;
}

template <class T> using sums_of = std::array<real_of<T>, 4>; // re·re, im·im, im·re, re·im

template <class T> void add_term(sums_of<T> &sum, T a, T b) {
  if constexpr (is_complex<T>)
    sum = {std::fma(a.re, b.re, sum[0]), std::fma(a.im, b.im, sum[1]), std::fma(a.im, b.re, sum[2]),
           std::fma(a.re, b.im, sum[3])};
  else
    sum[0] = std::fma(a, b, sum[0]);
}

// The k terms a(p)·b(p). Whole groups of four are shared among several sums, the first of which goes on from `sum`.
template <class T, class A, class B> void add_terms(sums_of<T> &sum, int64_t k, int sums, const A &a, const B &b) {
  int64_t p = 0;
  if (sums > 1 && k >= 4) {
    sums_of<T> all[4] = {sum};
    for (; p < k / 4 * 4; ++p) add_term(all[p % sums], a(p), b(p));
    for (int i = 0; i < 4; ++i) sum[i] = (all[0][i] + all[1][i]) + (all[2][i] + all[3][i]);
  }
  for (; p < k; ++p) add_term(sum, a(p), b(p));
}

template <class T> T joined(const sums_of<T> &sum) {
  if constexpr (is_complex<T>)
    return {sum[0] - sum[1], sum[2] + sum[3]};
  else
    return sum[0];
}

} // namespace zelk::test

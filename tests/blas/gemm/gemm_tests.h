// One call of a matrix product, with arrays that end at an unreadable page.
#pragma once

#include <gtest/gtest.h>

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

} // namespace zelk::test

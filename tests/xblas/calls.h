// The routines by element type, for tests and benchmarks: a call is a record.
#pragma once

#include "xblas/products.h"

namespace zelk::test {

// Lets tests and benchmarks describe a matrix-vector product as a record and run it with one call.
// The specializations map an element type to its exported routines. The run function reads the
// record and picks an export by routine and by whether there is a second vector, or goes straight
// to the underlying product functions for what the exports cannot express.
template <class T> struct xblas_exports;
// The third argument names the routine behind hemv and hemv2. Real types pass symv, so code
// written for all types can ask for hemv and gets the symmetric routine.
#define EXPORTS(t, T, hermitian)                                                                                       \
  template <> struct xblas_exports<T> {                                                                                \
    static constexpr auto gemv = zelk_xblas_avx2_blas_##t##gemv_x;                                                     \
    static constexpr auto gemv2 = zelk_xblas_avx2_blas_##t##gemv2_x;                                                   \
    static constexpr auto gbmv = zelk_xblas_avx2_blas_##t##gbmv_x;                                                     \
    static constexpr auto gbmv2 = zelk_xblas_avx2_blas_##t##gbmv2_x;                                                   \
    static constexpr auto symv = zelk_xblas_avx2_blas_##t##symv_x;                                                     \
    static constexpr auto symv2 = zelk_xblas_avx2_blas_##t##symv2_x;                                                   \
    static constexpr auto hemv = zelk_xblas_avx2_blas_##t##hermitian##_x;                                              \
    static constexpr auto hemv2 = zelk_xblas_avx2_blas_##t##hermitian##2_x;                                            \
  };
EXPORTS(s, float, symv)
EXPORTS(d, double, symv)
EXPORTS(c, zelk_complex_float, hemv)
EXPORTS(z, zelk_complex_double, hemv)

enum class routine { gemv, gbmv, symv, hemv };

// `form` is a code for op(A) or for the stored triangle.
template <class T> struct xblas_call {
  // Code that builds calls compares these values by order: symv and hemv must stay last in the
  // enumeration.
  routine name;
  int32_t form;
  // Symmetric and Hermitian calls use only n, and kl and ku matter only for band matrices.
  int64_t m, n, kl, ku;
  // Holds the addresses of the matrix and the vectors, which must outlive the run. A null tail
  // selects the routines with one vector.
  extended_product<T> p;
  int64_t strip = 0; // rows of a symmetric matrix that are taken together, if not as many as possible
};

// Through the export, which takes neither matrices stored by rows nor the length of a strip.
template <class T> void run(const xblas_call<T> &c) {
  using of = xblas_exports<T>;
  const auto &p = c.p;
  const bool symmetric = c.name == routine::symv || c.name == routine::hemv;
  // Either condition bypasses the exports. A strip length of 0 then becomes the largest integer,
  // meaning no limit, and for general and band matrices a strip changes only the path taken.
  if (p.order != ZELK_BLAS_COLUMNS || c.strip) {
    if (c.name == routine::gemv)
      multiply_general(p, c.form, c.m, c.n);
    else if (c.name == routine::gbmv)
      multiply_band(p, c.form, c.m, c.n, c.kl, c.ku);
    else
      multiply_symmetric(p, c.name == routine::hemv, c.form, c.n, c.strip ? c.strip : INT64_MAX);
  } else if (symmetric && p.tail) {
    (c.name == routine::hemv ? of::hemv2 : of::symv2)(&c.form, &c.n, &p.alpha, p.a, &p.lda, p.x, p.tail, &p.incx,
                                                      &p.beta, p.y, &p.incy, &p.prec);
  } else if (symmetric) {
    (c.name == routine::hemv ? of::hemv : of::symv)(&c.form, &c.n, &p.alpha, p.a, &p.lda, p.x, &p.incx, &p.beta, p.y,
                                                    &p.incy, &p.prec);
  } else if (c.name == routine::gemv && p.tail) {
    // The exports take their scalars by address, so these point into the record, which lives until
    // the call returns. Head and tail share one increment.
    of::gemv2(&c.form, &c.m, &c.n, &p.alpha, p.a, &p.lda, p.x, p.tail, &p.incx, &p.beta, p.y, &p.incy, &p.prec);
  } else if (c.name == routine::gemv) {
    of::gemv(&c.form, &c.m, &c.n, &p.alpha, p.a, &p.lda, p.x, &p.incx, &p.beta, p.y, &p.incy, &p.prec);
  } else if (p.tail) {
    of::gbmv2(&c.form, &c.m, &c.n, &c.kl, &c.ku, &p.alpha, p.a, &p.lda, p.x, p.tail, &p.incx, &p.beta, p.y, &p.incy,
              &p.prec);
  } else {
    // Only band matrices with a single vector are left at this point.
    of::gbmv(&c.form, &c.m, &c.n, &c.kl, &c.ku, &p.alpha, p.a, &p.lda, p.x, &p.incx, &p.beta, p.y, &p.incy, &p.prec);
  }
}

} // namespace zelk::test

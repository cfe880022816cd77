// The functions by element type, for tests and benchmarks.
#pragma once

#include <type_traits>

#include "simd/element.h"
#include "zelk_avx2/compact.h"

namespace zelk::test {

// Scalars come by value, double complex ones by address.
template <class To, class T> To passed(const T &x) {
  // The address is that of the caller's own object, since x is a reference. It stays valid through
  // the call because the wrappers below pass their own parameters, which live until they return.
  if constexpr (std::is_pointer_v<To>)
    return &x;
  else
    return x;
}

// Has no general definition, so another element type fails to compile instead of picking a wrong
// routine.
template <class T> struct functions;
// Takes the letter in the routine names, the element type, the type of the packed numbers and the
// type in which scalars are passed. The pointers to routines keep their exact signatures, while
// gemm and trsm are wrapped so that a test can give alpha and beta as plain values for all four
// types.
#define FUNCTIONS(t, T, R, S)                                                                                          \
  template <> struct functions<T> {                                                                                    \
    static constexpr auto pack = zelk_blas_avx2_x##t##gepack_compact;                                                  \
    static constexpr auto unpack = zelk_blas_avx2_x##t##geunpack_compact;                                              \
    static void gemm(int32_t layout, int32_t transa, int32_t transb, int64_t m, int64_t n, int64_t k, T alpha,         \
                     const R *a, int64_t lda, const R *b, int64_t ldb, T beta, R *c, int64_t ldc, int32_t format,      \
                     int64_t count) {                                                                                  \
      zelk_blas_avx2_x##t##gemm_compact(layout, transa, transb, m, n, k, passed<S>(alpha), a, lda, b, ldb,             \
                                        passed<S>(beta), c, ldc, format, count);                                       \
    }                                                                                                                  \
    static void trsm(int32_t layout, int32_t side, int32_t uplo, int32_t transa, int32_t diag, int64_t m, int64_t n,   \
                     T alpha, const R *a, int64_t lda, R *b, int64_t ldb, int32_t format, int64_t count) {             \
      zelk_blas_avx2_x##t##trsm_compact(layout, side, uplo, transa, diag, m, n, passed<S>(alpha), a, lda, b, ldb,      \
                                        format, count);                                                                \
    }                                                                                                                  \
    static constexpr auto getrfnp = zelk_lapack_ps_avx2_##t##getrfnp_compact_ps;                                       \
    static constexpr auto getrinp = zelk_lapack_ps_avx2_##t##getrinp_compact_ps;                                       \
    static constexpr auto geqrf = zelk_lapack_ps_avx2_##t##geqrf_compact_ps;                                           \
    static constexpr auto potrf = zelk_lapack_ps_avx2_##t##potrf_compact_ps;                                           \
  };
FUNCTIONS(s, float, float, float)
FUNCTIONS(d, double, double, double)
FUNCTIONS(c, zelk_complex_float, float, zelk_complex_float)
FUNCTIONS(z, zelk_complex_double, double, const zelk_complex_double *)

// Matrices in a group. Products and solves take other formats as one.
template <class T> int64_t width_of(int32_t format) {
  // Formats 181, 182 and 183 stand for 16, 32 and 64 bytes, which are divided by the size of a
  // real number, for complex types too. So 182 gives 8 matrices of floats or of complex floats,
  // and 4 of doubles or of complex doubles. A complex element of a group then fills two such runs
  // of bytes. Any other format gives 1, which keeps the divisions by width in compact_batch valid.
  return format < 181 || format > 183 ? 1 : (16 << (format - 181)) / int64_t(sizeof(real_of<T>));
}

} // namespace zelk::test

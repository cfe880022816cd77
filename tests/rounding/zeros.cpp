// Signs of zeros. Single elements must agree with registers, whose arithmetic the compiler doesn't rewrite.
#include <gtest/gtest.h>

#include <cmath>

#include "zelk_avx2/lapack.h"
#include "zelk_avx2/lapack_lu.h"
#include "zelk_avx2/lapack_reduction.h"
#include "zelk_avx2/lapack_rotations.h"
#include "zelk_avx2/sparse_solve.h"

using S = zelk_complex_float;
using Z = zelk_complex_double;

// Two products cancel, the negative of their sum is added to negative zeros: -0.
static const struct {
  const char *kernel;
  // Returns the one element that has to be a negative zero. Widening a float to double keeps its
  // sign.
  double (*result)();
} cases[] = {
    {"lartv",
     [] {
       const int64_t one = 1;
       const float cosine = 1;
       // The conjugate of sine times x is (1 + i)(1 + i), with real part 1 - 1 = 0, and -0 - 0 is
       // -0. Subtracting the two products one by one would give -0 - 1 + 1 = +0.
       const S sine{1, -1};
       S x{1, 1}, y{-0.0f, 0};
       zelk_lapack_ps_avx2_clartv(&one, &x, &one, &y, &one, &cosine, &sine, &one);
       return double(y.re);
     }},
    {"potrf",
     [] {
       const int64_t n = 6;
       int64_t info = 0;
       float a[n * n]{};
       for (int64_t i = 0; i < n; ++i) a[i + i * n] = 1;
       // Rows 4 and 5 of the factor are 1, 1 and 1, -1 in columns 0 and 2, so their products
       // cancel. The 3 on the diagonal leaves 3 - 1 - 1 = 1, and dividing by its root changes
       // nothing.
       a[4] = a[4 + 2 * n] = a[5] = 1;
       a[5 + 2 * n] = -1;
       a[4 + 4 * n] = a[5 + 5 * n] = 3;
       a[5 + 4 * n] = -0.0f;
       zelk_lapack_ps_avx2_spotrf_l_small("L", &n, a, &n, &info);
       return double(a[5 + 4 * n]);
     }},
    {"getrs, real",
     [] {
       const int64_t n = 4, nrhs = 1, pivots[] = {1, 2, 3, 4};
       // Stored by columns: the last one meets b = 1, -1 and gives 1 - 1, which is taken from the
       // -0 in b[3].
       const double a[] = {1, 0, 0, 0, /**/ 0, 1, 0, 0, /**/ 0, 0, 1, 0, /**/ 1, 1, 0, 1};
       double b[] = {1, -1, 0, -0.0};
       int64_t info = 0;
       zelk_lapack_ps_avx2_dgetrs_small("T", &n, &nrhs, a, &n, pivots, b, &n, &info);
       return b[3];
     }},
    {"getrs, complex",
     [] {
       const int64_t n = 2, nrhs = 1, pivots[] = {1, 2};
       // Here the real part of b[0] is 1 - 1, for which a plain subtraction gives +0. The sign
       // thus depends on how the kernel forms the difference.
       const Z a[] = {{1, 0}, {1, -1}, {0, 0}, {1, 0}};
       Z b[] = {{1, 0}, {1, 0}};
       int64_t info = 0;
       zelk_lapack_ps_avx2_zgetrs_small("T", &n, &nrhs, a, &n, pivots, b, &n, &info);
       return b[0].re;
     }},
    {"her2k_nb",
     [] {
       const int64_t n = 2, one = 1;
       // The element below the diagonal gets -(-1 · 1 + 1 · 1) added to its -0.
       const Z a[] = {{1, 0}, {-1, 0}}, b[] = {{1, 0}, {1, 0}}, minus{-1, 0}, plus{1, 0};
       Z c[] = {{0, 0}, {-0.0, 0}, {0, 0}, {0, 0}};
       zelk_lapack_ps_avx2_zher2k_nb("L", "N", &n, &one, &one, &minus, a, &n, b, &n, &plus, c, &n);
       return c[1].re;
     }},
    {"a sparse row",
     [] {
       const double values[] = {0, 1, -1, 0}, x[] = {0, 0, 0, 0, -0.0};
       const int32_t columns[] = {0, 1, 2, 3}, starts[] = {0, 0, 0, 0, 0}, order[] = {0, 1, 2, 3, 4};
       const int32_t diagonals[] = {0, 0, 0, 0, 4};
       // y[4] starts at 5, so a result that was never written can't pass.
       double y[] = {1, 1, 1, 0, 5};
       zelk_sparse_d_csr_ntl_sv_ker_i4_avx2(1, 4, 1, values, columns, starts, order, diagonals, x, y, 0);
       return y[4];
     }},
    {"a dense block",
     [] {
       double block[64]{}, y[8], x[] = {0, 0, 0, 0, -0.0, 0, 1, 1}, ones[] = {1, 1, 1, 1, 1, 1, 1, 1};
       // Row 4 of columns 6 and 7, which meet two ones of the solution and cancel against the -0
       // in x[4].
       block[6 * 8 + 4] = 1;
       block[7 * 8 + 4] = -1;
       zelk_sparse_d_dense_u_sv8x8_i4_avx2(block, x, y, ones);
       return y[4];
     }},
};

TEST(zeros, keep_their_signs) {
  for (const auto &[kernel, result] : cases) {
    const double value = result();
    // Both zeros compare equal to 0, so only signbit tells them apart.
    EXPECT_TRUE(value == 0 && std::signbit(value)) << kernel << ": " << value;
  }
}

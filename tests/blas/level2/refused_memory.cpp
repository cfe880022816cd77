// Strided vectors when memory is refused: the same results in whole numbers, whichever request fails, and nothing
// leaks. Hermitian updates round otherwise then; their bits are compared, too.
#include "core/zelk_core_settings.h"
#include "tests/blas/level2/model.h"

namespace zelk::test {

// Runs `call` on `result` with memory, and once with each of its requests refused.
template <class T, class Call> static void expect_same_without_memory(const std::vector<T> &result, const Call &call) {
  // The vector computed with memory at hand is the reference. Each later run starts from a fresh
  // copy of `result`, because a call overwrites its vector or matrix in place.
  guarded<T> want(result);
  // Both counts are taken once `want` exists and before the first call, so that their growth comes
  // from the calls alone.
  const int64_t before = zelk_core_allocations(), live = zelk_core_live_blocks();
  call(want.data());
  const int64_t requests = zelk_core_allocations() - before;
  // A call that asks for no memory would pass the loop below without testing anything.
  ASSERT_GT(requests, 0);
  // Round -1 refuses from the first request on; the others fail one request each. With 2 requests
  // there are three runs: k = -1, 0 and 1.
  for (int64_t k = -1; k < requests; ++k) {
    guarded<T> got(result);
    if (k < 0)
      zelk_core_refuse_allocations(1);
    else
      zelk_core_fail_allocation(k);
    call(got.data());
    // Both switches go back before the comparison: a failed ASSERT returns at once, and the
    // refusal would otherwise last into whatever runs next.
    zelk_core_refuse_allocations(0);
    zelk_core_fail_allocation(-1);
    ASSERT_TRUE(same_bits(got.values(), want.values())) << "request " << k;
  }
  // Runs that got some of their requests and were refused others have to give back what they got.
  ASSERT_EQ(zelk_core_live_blocks(), live);
}

// The entries for one element type, in the order in which MEMBERS lists them: the braces fill the
// struct by position. Solves share the argument lists of the products, so swapping trmv and trsv
// would still compile.
template <class T> struct members {
  using R = real_of<T>;
  void(*gemv) ZELK_GEMV_ARGS(T, T);
  void(*gpmv) ZELK_GPMV_ARGS(T);
  void(*both) ZELK_GEM2V_ARGS(T);
  void(*symv) ZELK_SYMV_ARGS(T);
  void(*spmv) ZELK_SPMV_ARGS(T);
  void(*ger) ZELK_GER_ARGS(T);
  // Rank-1 updates of a triangle take a real factor even for complex elements, hence R beside T.
  void(*syr) ZELK_SYR_ARGS(R, T);
  void(*spr) ZELK_SPR_ARGS(R, T);
  void(*syr2) ZELK_SYR2_ARGS(T);
  void(*spr2) ZELK_SPR2_ARGS(T);
  void(*trmv) ZELK_TRMV_ARGS(T);
  void(*tpmv) ZELK_TPMV_ARGS(T);
  void(*trsv) ZELK_TRMV_ARGS(T);
  void(*tpsv) ZELK_TPMV_ARGS(T);
};

template <class T> static void check(const members<T> &call) {
  // Small whole factors and whole elements keep sums and products exact, so a path that adds up in
  // another order still has to give the same bits.
  const T alpha = number<T>(2, -1), beta = number<T>(-1);
  const real_of<T> factor = 2;
  // Neither stride is 1, and one is negative. The same strides serve both directions below, so
  // each vector is read in some calls and written in others.
  const int64_t incx = 2, incy = -1;
  for (int64_t n : {129, 300}) {
    auto values = whole_numbers<T>(n * n, 1, 2);
    const guarded<T> x(spread(whole_numbers<T>(n, 2), incx)), y(spread(whole_numbers<T>(n, 3), incy));
    const std::vector<T> vx = x.values(), vy = y.values();
    // Three unused elements lie between columns, and m is 100 or 271, so that a mix-up of rows and
    // columns shows in gemv and ger.
    const int64_t lda = n + 3, m = n - 29;
    const guarded<T> a(
        make_matrix<T>(
            n, n, [=](int64_t i, int64_t j) { return i + j * lda; }, [](int64_t, int64_t) { return true; }, values)
            .data);
    for (char trans : {'N', 'T', 'C'}) {
      SCOPED_TRACE(testing::Message() << trans << n);
      // The matrix has n rows and m columns. 'N' therefore reads x and writes y, and the
      // transposed forms read y and write x; the strides change places with the vectors.
      expect_same_without_memory(trans == 'N' ? vy : vx, [&](T *to) {
        const int64_t from = trans == 'N' ? incx : incy, inc = trans == 'N' ? incy : incx;
        call.gemv(&trans, &n, &m, &alpha, a, &lda, trans == 'N' ? x : y, &from, &beta, to, &inc);
      });
      // The array of the full matrix is read here as if it were packed. Which matrix that makes
      // doesn't matter, since the runs are only compared with each other.
      const int64_t ldp = n;
      expect_same_without_memory(trans == 'N' ? vy : vx, [&](T *to) {
        const int64_t from = trans == 'N' ? incx : incy, inc = trans == 'N' ? incy : incx, few = 20;
        call.gpmv("U", &trans, &n, &few, &alpha, a, &ldp, trans == 'N' ? x : y, &from, &beta, to, &inc);
      });
    }
    // The call writes two vectors, and a round compares one of them. The other goes into a copy
    // made anew for each call, so that no run starts from what an earlier one left.
    for (int which : {1, 2}) { // either result
      expect_same_without_memory(which == 1 ? vy : vx, [&](T *to) {
        guarded<T> other(which == 1 ? vx : vy);
        call.both(&n, &n, &alpha, a, &lda, x, &incx, y, &incy, &beta, which == 1 ? to : other.data(), &incy,
                  which == 2 ? to : other.data(), &incx);
      });
    }
    // An update writes to the matrix itself, so the runs work on copies, and `a` stays as it was.
    const std::vector<T> before = a.values();
    expect_same_without_memory(before, [&](T *to) { call.ger(&n, &m, &alpha, x, &incx, y, &incy, to, &lda); });

    // Solves divide by the diagonal. Quotients by 1 and -2 stay exact, and no element there is 0.
    // Position i * (n + 1) is element (i, i) of a square without gaps.
    for (int64_t i = 0; i < n; ++i) values[i * (n + 1)] = number<T>(i % 2 ? 1 : -2);
    for (char uplo : {'U', 'L'}) {
      SCOPED_TRACE(testing::Message() << uplo << n);
      // Both forms hold the same triangle, so the loops below run the full and the packed members
      // on equal numbers.
      const auto full = make_triangle(uplo == 'U', false, n, values),
                 packed = make_triangle(uplo == 'U', true, n, values);
      const guarded<T> af(full.data), ap(packed.data);
      expect_same_without_memory(vy,
                                 [&](T *to) { call.symv(&uplo, &n, &alpha, af, &lda, x, &incx, &beta, to, &incy); });
      expect_same_without_memory(vy, [&](T *to) { call.spmv(&uplo, &n, &alpha, ap, x, &incx, &beta, to, &incy); });
      // The starting matrix is the plain data of the triangle, and `af` remains untouched for the
      // products and solves that follow.
      expect_same_without_memory(full.data, [&](T *to) { call.syr(&uplo, &n, &factor, x, &incx, to, &lda); });
      expect_same_without_memory(packed.data, [&](T *to) { call.spr(&uplo, &n, &factor, x, &incx, to); });
      expect_same_without_memory(full.data, [&](T *to) { call.syr2(&uplo, &n, &alpha, x, &incx, y, &incy, to, &lda); });
      expect_same_without_memory(packed.data, [&](T *to) { call.spr2(&uplo, &n, &alpha, x, &incx, y, &incy, to); });
      for (char trans : {'N', 'T', 'C'}) {
        // A solve of what a product gave is exact, too.
        guarded<T> product(vx);
        call.trmv(&uplo, &trans, "N", &n, af, &lda, product, &incx);
        expect_same_without_memory(vx, [&](T *to) { call.trmv(&uplo, &trans, "N", &n, af, &lda, to, &incx); });
        expect_same_without_memory(vx, [&](T *to) { call.tpmv(&uplo, &trans, "N", &n, ap, to, &incx); });
        // The solves start from the product, not from vx: their right-hand side then has a
        // solution in whole numbers, and no quotient on the way is rounded.
        const auto result = product.values();
        expect_same_without_memory(result, [&](T *to) { call.trsv(&uplo, &trans, "N", &n, af, &lda, to, &incx); });
        expect_same_without_memory(result, [&](T *to) { call.tpsv(&uplo, &trans, "N", &n, ap, to, &incx); });
        // Comparing runs with each other would miss an error common to them, so the solve also has
        // to lead back to the vector the product started from.
        call.trsv(&uplo, &trans, "N", &n, af, &lda, product, &incx);
        // The 2 is incx. Adding +0 turns -0 into +0 on both sides, so zeros of either sign compare
        // equal.
        for (int64_t i = 0; i < n; ++i) // but for signs of zeros
          ASSERT_TRUE(same_bits(sum_of(product.data()[2 * i], T{}), sum_of(vx[2 * i], T{}))) << i;
      }
    }
  }
}

// Pastes the type letter and the names together, in the order of `members`. The names that differ
// between real and complex types are parameters; `syr##2` makes syr2 or her2 from the same
// argument.
#define MEMBERS(t, both, symv, spmv, ger, syr, spr)                                                                    \
  {                                                                                                                    \
    zelk_blas_avx2_x##t##gemv, zelk_blas_avx2_x##t##gpmv, zelk_blas_avx2_x##t##both, zelk_blas_avx2_x##t##symv,        \
        zelk_blas_avx2_x##t##spmv, zelk_blas_avx2_x##t##ger, zelk_blas_avx2_x##t##syr, zelk_blas_avx2_x##t##spr,       \
        zelk_blas_avx2_x##t##syr##2, zelk_blas_avx2_x##t##spr##2, zelk_blas_avx2_x##t##trmv,                           \
        zelk_blas_avx2_x##t##tpmv, zelk_blas_avx2_x##t##trsv, zelk_blas_avx2_x##t##tpsv                                \
  }

// The complex types take different forms of ger: gerc with float and geru with double, so both the
// conjugating and the plain one run.
TEST(level2, refused_memory) {
  check<float>(MEMBERS(s, gem2vu, symv, spmv, ger, syr, spr));
  check<double>(MEMBERS(d, gem2vu, symv, spmv, ger, syr, spr));
  check<zelk_complex_float>(MEMBERS(c, gem2vc, hemv, hpmv, gerc, her, hpr));
  check<zelk_complex_double>(MEMBERS(z, gem2vc, hemv, hpmv, geru, her, hpr));
}

// Hermitian rank-1 updates round otherwise without memory: the diagonal's product apart, and in full double storage the
// rows behind the last whole group of four.
template <class T>
static void check_strided_update(void(*full) ZELK_SYR_ARGS(real_of<T>, T), void(*packed) ZELK_SPR_ARGS(real_of<T>, T)) {
  // 131 is no multiple of 4, so there are rows behind the last whole group of four.
  const int64_t n = 131, lda = n + 3, inc = 2;
  // 0.7 has no exact binary form and the elements are rough, so that a different order of
  // roundings shows in the bits.
  const real_of<T> alpha = 0.7;
  const auto x = rough_numbers<T>(n, 2), values = rough_numbers<T>(n * n, 1);
  const guarded<T> from(spread(x, inc));
  for (char uplo : {'U', 'L'}) {
    for (bool is_packed : {false, true}) {
      // `late` picks the one case in which the rows of the rest are rounded differently: full
      // storage of double complex elements.
      const bool upper = uplo == 'U', late = !is_packed && std::is_same_v<T, zelk_complex_double>;
      auto want = make_triangle(upper, is_packed, n, values);
      guarded<T> a(want.data);
      for (int64_t j = 0; j < n; ++j) {
        // The multiplier of column j is alpha * conj(x[j]). As alpha is real, each part is one
        // product with one rounding.
        const T t = {alpha * x[j].re, -(alpha * x[j].im)};
        for (int64_t i = upper ? 0 : j; i < (upper ? j + 1 : n); ++i) {
          T &e = want(i, j);
          const T v = x[i];
          // For the upper triangle and j = 6 the rest starts at row 4; for the lower one and j =
          // 0, 130 % 4 = 2 leaves rows 129 and 130.
          const bool in_rest = upper ? i >= j / 4 * 4 : i >= n - (n - j - 1) % 4;
          // On the diagonal the product is finished before e.re is added, and the imaginary part
          // becomes exactly 0. Rows of the rest round t.im * v.im by itself; the others fuse both
          // products onto the element one after the other.
          if (i == j)
            e = {std::fma(t.re, v.re, -(v.im * t.im)) + e.re, 0};
          else if (late && in_rest)
            e = {std::fma(t.re, v.re, e.re) - t.im * v.im, e.im + std::fma(t.im, v.re, t.re * v.im)};
          else
            e = {std::fma(-t.im, v.im, std::fma(v.re, t.re, e.re)), std::fma(t.re, v.im, std::fma(t.im, v.re, e.im))};
        }
      }
      // Refusal covers just the one call and ends before the ASSERT, which may return early.
      zelk_core_refuse_allocations(1);
      if (is_packed)
        packed(&uplo, &n, &alpha, from, &inc, a);
      else
        full(&uplo, &n, &alpha, from, &inc, a, &lda);
      zelk_core_refuse_allocations(0);
      ASSERT_TRUE(same_bits(a.values(), want.data)) << uplo << is_packed;
    }
  }
}

TEST(level2, hermitian_updates_without_memory) {
  check_strided_update<zelk_complex_float>(zelk_blas_avx2_xcher, zelk_blas_avx2_xchpr);
  check_strided_update<zelk_complex_double>(zelk_blas_avx2_xzher, zelk_blas_avx2_xzhpr);
}

} // namespace zelk::test

// Where the precision of the sums shows, what infinities and NaNs reach, and what stops a call.
#include <cfenv>

#include "tests/xblas/model.h"

namespace zelk::test {
namespace {

// Probes the extended-precision products at their edges: cancelling sums, overflow, infinities,
// NaNs, bad arguments and empty matrices. One helper builds a valid record for a small problem, a
// test may then bend a field, and a second helper places the data in guarded arrays, runs the call
// and returns y. Expected values are mostly small enough to work out by hand.
constexpr double inf = std::numeric_limits<double>::infinity(), nan = std::numeric_limits<double>::quiet_NaN();

// y after a call on contiguous vectors. Order, increments and precision are set unless the call has them.
template <class T> std::vector<T> result(xblas_call<T> c, const std::vector<T> &a, const std::vector<T> &x,
                                         const std::vector<T> &y, const std::vector<T> &tail = {}) {
  // The record is taken by value, so a test can use its own again; its data pointers are set here
  // for this call only.
  const guarded<T> matrix(a), head(x), rest(tail);
  guarded<T> to(y);
  c.p.a = matrix;
  c.p.x = head;
  // An empty tail has to become null, because that is what selects the routine with one vector.
  c.p.tail = tail.empty() ? nullptr : rest.data();
  c.p.y = to;
  run(c);
  return to.values();
}
template <class T> xblas_call<T> call(routine name, int64_t m, int64_t n, T alpha, T beta, int32_t prec) {
  // Relies on symv and hemv being the last two routines in the enumeration.
  const bool symmetric = name >= routine::symv, band = name == routine::gbmv;
  // A band matrix gets all its diagonals: m = n = 3 gives kl = ku = 2 and lda = 2 + 2 + 1 = 5. The
  // others get lda = m, so symmetric calls must pass m equal to n. The data pointers stay null
  // until result() fills them in.
  return {name,
          symmetric ? 122 : 111,
          m,
          n,
          band ? m - 1 : 0,
          band ? n - 1 : 0,
          {ZELK_BLAS_COLUMNS, alpha, nullptr, band ? m + n - 1 : m, nullptr, nullptr, 1, beta, nullptr, 1, prec}};
}

TEST(Xblas, PrecisionOfSums) {
  for_each_type([]<class T>(T) {
    const T one = number<T>(1), zero{};
    const std::vector<T> ones(3, one);
    // One row of ones times (large, 1, -large) is 1 if the sum keeps the small term, and 0 if it
    // is rounded away.
    const auto sum = [&](double large, int32_t prec) {
      return result(call(routine::gemv, 1, 3, one, zero, prec), ones, {number<T>(large), one, number<T>(-large)},
                    {zero})[0];
    };
    const bool single = std::is_same_v<real_of<T>, float>;
    // Counts through the precision codes, so it needs them in ascending order from single to
    // extra.
    for (int32_t prec = ZELK_BLAS_SINGLE; prec <= ZELK_BLAS_EXTRA; ++prec) {
      // A double has 53 bits, so 2^60 + 1 rounds to 2^60 and only the extra precision keeps the 1.
      EXPECT_TRUE(is(sum(0x1p60, prec), prec == ZELK_BLAS_EXTRA)) << prec;
      // A float has 24 bits, so 2^24 + 1 loses the 1, but only when float sums are kept in single
      // precision.
      EXPECT_TRUE(is(sum(0x1p24, prec), !single || prec != ZELK_BLAS_SINGLE)) << prec;
    }
    // A tail too small for the head still counts.
    const auto c = call(routine::gemv, 1, 1, one, one, ZELK_BLAS_EXTRA);
    // The head gives 1, which the old y of -1 cancels, so what remains is the tail of 2^-70.
    // Adding the tail to the head in double would have lost it.
    EXPECT_TRUE(is(result(c, {one}, {one}, {number<T>(-1)}, {number<T>(0x1p-70)})[0], 0x1p-70));
  });
}

TEST(Xblas, LargeElementsStayFinite) {
  for (routine name : {routine::gemv, routine::gbmv, routine::symv}) {
    const auto c = call(name, 1, 1, 1.0, 1.0, ZELK_BLAS_EXTRA);
    // Splitting a double for an exact product commonly multiplies it by 2^27 + 1, which takes
    // 1.5e300 past the largest double. The true result, 0.75e300, is well in range, and the added
    // 1 disappears in rounding.
    EXPECT_EQ(result(c, {1.5e300}, {0.5}, {1.0})[0], 0.75e300);
  }
}

// With a beta of 0, what y held never reaches the result; what A holds does, where it is read.
TEST(Xblas, NansThatAreReadOrNot) {
  const struct {
    routine name;
    bool two;
    double alpha;
    // Whether a NaN in A must reach y. With alpha = 0 that depends on the routine and on the
    // number of vectors, so the table lists it case by case.
    bool reads_a;
  } cases[] = {
      {routine::gemv, false, 0, false}, {routine::gemv, false, 1, true}, {routine::gemv, false, 2, true},
      {routine::gemv, true, 0, false},  {routine::gemv, true, 1, true},  {routine::gemv, true, 2, true},
      {routine::symv, false, 0, false}, {routine::symv, false, 1, true}, {routine::symv, false, 2, true},
      {routine::hemv, false, 0, false}, {routine::hemv, false, 1, true}, {routine::hemv, false, 2, true},
      {routine::symv, true, 0, true},   {routine::symv, true, 1, true},  {routine::hemv, true, 0, true},
      {routine::hemv, true, 1, true},   {routine::gbmv, false, 0, true}, {routine::gbmv, false, 1, true},
      {routine::gbmv, true, 0, true},   {routine::gbmv, true, 1, true},
  };
  for_each_type([&]<class T>(T) {
    const T one = number<T>(1), none = number<T>(nan, nan);
    // With all inputs finite the result is alpha itself, so anything but 0, 1 or 2 counts as a
    // NaN.
    const auto has_nan = [](T x) { return !(is(x, 0) || is(x, 1) || is(x, 2)); };
    for (const auto &[name, two, alpha, reads_a] : cases) {
      for (int32_t prec : {ZELK_BLAS_SINGLE, ZELK_BLAS_DOUBLE, ZELK_BLAS_EXTRA}) {
        const auto c = call(name, 1, 1, number<T>(alpha), T{}, prec);
        // The flag serves as the length: no element selects one vector, and a single zero selects
        // two.
        const std::vector<T> tail(two, T{});
        EXPECT_EQ(has_nan(result(c, {none}, {one}, {one}, tail)[0]), reads_a) << int(name) << two << alpha << prec;
        EXPECT_FALSE(has_nan(result(c, {one}, {one}, {none}, tail)[0])) << int(name) << two << alpha << prec;
      }
    }
  });
}

// alpha = 0 and beta = 1 change nothing, but products with general matrices multiply by 1, imaginary zero included.
TEST(Xblas, NothingToDo) {
  using T = zelk_complex_double;
  for (routine name : {routine::gemv, routine::gbmv, routine::symv, routine::hemv}) {
    const auto c = call<T>(name, 1, 1, {0, 0}, {1, 0}, ZELK_BLAS_DOUBLE);
    const T y = result(c, {{nan, nan}}, {{1, 0}}, {{1, inf}})[0];
    // Multiplying 1 + inf i by 1 + 0i gives a real part of 1 - 0 * inf, which is NaN. Routines
    // that leave y alone keep the 1. In all four, the NaN in A must stay out.
    EXPECT_EQ(std::isnan(y.re), name == routine::gemv);
    EXPECT_EQ(y.im, inf);
  }
}

// An overflow in one part meets the imaginary zero of alpha = 1, unless that factor is left out.
TEST(Xblas, SumsTimesOne) {
  using T = zelk_complex_double;
  const struct {
    routine name;
    bool two, scales, scales_alone; // with beta = 1, and with beta = 0
  } cases[] = {{routine::gemv, false, true, false},  {routine::gemv, true, false, false},
               {routine::gbmv, false, true, true},   {routine::gbmv, true, true, true},
               {routine::symv, false, false, false}, {routine::symv, true, true, true}};
  for (const auto &[name, two, scales, scales_alone] : cases) {
    for (double beta : {1, 0}) {
      const auto c = call<T>(name, 1, 1, {1, 0}, {beta, 0}, ZELK_BLAS_DOUBLE);
      // The product of 1e200 and 1e200 i has real part 0 and an imaginary part that overflows to
      // infinity. Multiplying that by 1 + 0i makes the real part NaN, which tells whether the
      // factor was applied.
      const T y = result(c, {{1e200, 0}}, {{0, 1e200}}, {{0, 0}}, std::vector<T>(two))[0];
      EXPECT_EQ(std::isnan(y.re), beta == 1 ? scales : scales_alone) << int(name) << two << beta;
      EXPECT_EQ(y.im, inf);
    }
  }
}

TEST(Xblas, InfinitiesReachNoOtherRow) {
  for_each_type([]<class T>(T) {
    const int64_t n = 40;
    for (int32_t prec : {ZELK_BLAS_SINGLE, ZELK_BLAS_DOUBLE, ZELK_BLAS_EXTRA}) {
      auto c = call(routine::gbmv, n, n, number<T>(1.5), number<T>(0.5), prec);
      // Narrows the full band to two diagonals below and one above, which take kl + ku + 1 = 4
      // places a column.
      c.kl = 2;
      c.ku = 1;
      c.p.lda = 4;
      const auto a = rough_numbers<T>(4 * n), y = rough_numbers<T>(n, 2);
      auto x = rough_numbers<T>(n, 3);
      const auto finite = result(c, a, x, y);
      // The first and last columns are cut off by the matrix edge, and 17 lies inside. Column j
      // reaches rows j - 1 to j + 2, so for 17 only rows 16 to 19 may change, and they must.
      for (int64_t j : {int64_t(0), int64_t(17), n - 1}) {
        const T old = std::exchange(x[j], number<T>(inf, inf));
        const auto got = result(c, a, x, y);
        for (int64_t i = 0; i < n; ++i)
          EXPECT_EQ(bool(same_bits(got[i], finite[i])), i < j - 1 || i > j + 2) << i << " " << j << " " << prec;
        // Puts the finite element back, so that the next column is tried alone.
        x[j] = old;
      }
    }
  });
}

// The diagonal of a Hermitian matrix has no imaginary part that could meet an infinity or be one.
TEST(Xblas, HermitianDiagonalsAreReal) {
  using Z = zelk_complex_double;
  for (int32_t prec : {ZELK_BLAS_DOUBLE, ZELK_BLAS_EXTRA}) {
    const auto c = call<Z>(routine::hemv, 1, 1, {1, 0}, {0, 0}, prec);
    if (prec == ZELK_BLAS_DOUBLE) { // longer sums split an infinity
      // With the diagonal taken as the real number 2, the product is 2 + inf i; using its stored
      // imaginary part would spread the NaN.
      EXPECT_TRUE(same_bits(result(c, {{2, nan}}, {{1, inf}}, {{0, 0}}), std::vector<Z>{{2, inf}}));
    }
    // The flags must be cleared right before the call, as earlier arithmetic may have raised them.
    // Multiplying the stored infinity by the 0 in x would raise the invalid flag even if the
    // outcome were dropped later.
    std::feclearexcept(FE_ALL_EXCEPT);
    EXPECT_TRUE(same_bits(result(c, {{2, inf}}, {{3, 0}}, {{0, 0}}), std::vector<Z>{{6, 0}})) << prec;
    EXPECT_FALSE(std::fetestexcept(FE_INVALID)) << prec;
  }
}

TEST(Xblas, BadArgumentsChangeNothing) {
  using T = zelk_complex_float;
  struct change {
    const char *name;
    // A lambda without captures converts to this plain function pointer, which also fixes its auto
    // parameter.
    void (*apply)(xblas_call<T> &);
  };
  // Each change spoils one field of a valid 3 x 3 call, and all four routines must refuse it. The
  // decrement of lda fits them all, since it starts at the smallest allowed value: 5 for the band
  // and 3 for the others.
  const change bad[] = {{"prec = 210", [](auto &c) { c.p.prec = 210; }},
                        {"prec = 215", [](auto &c) { c.p.prec = 215; }},
                        {"incx = 0", [](auto &c) { c.p.incx = 0; }},
                        {"incy = 0", [](auto &c) { c.p.incy = 0; }},
                        {"lda too small", [](auto &c) { --c.p.lda; }},
                        {"n = 0", [](auto &c) { c.n = 0; }},
                        {"n = -1", [](auto &c) { c.n = -1; }}};
  const change bad_general[] = {{"m = -1", [](auto &c) { c.m = -1; }}};
  // For m = n = 3 the largest allowed kl and ku are 2, so 3 is the first value out of range.
  const change bad_band[] = {{"kl = -1", [](auto &c) { c.kl = -1; }}, {"kl = m", [](auto &c) { c.kl = 3; }},
                             {"ku = -1", [](auto &c) { c.ku = -1; }}, {"ku = n", [](auto &c) { c.ku = 3; }},
                             {"m = 0", [](auto &c) { c.m = 0; }},     {"trans = 114", [](auto &c) { c.form = 114; }}};
  const change unknown_triangle[] = {{"uplo = 123", [](auto &c) { c.form = 123; }}};
  const std::vector<T> a = whole_numbers<T>(64), x = whole_numbers<T>(3), y = whole_numbers<T>(3, 2);
  for (bool two : {false, true}) {
    // With stops set, y must come back unchanged; otherwise it must differ.
    const auto check = [&](routine name, std::span<const change> changes, bool stops = true) {
      for (const change &how : changes) {
        // With alpha and beta both 1, a call that goes through adds A times x to y, which makes it
        // visible.
        auto c = call<T>(name, 3, 3, {1, 0}, {1, 0}, ZELK_BLAS_DOUBLE);
        how.apply(c);
        EXPECT_EQ(bool(same_bits(result(c, a, x, y, two ? x : std::vector<T>{}), y)), stops)
            << int(name) << two << " " << how.name;
      }
    };
    for (routine name : {routine::gemv, routine::gbmv, routine::symv, routine::hemv}) check(name, bad);
    check(routine::gemv, bad_general);
    check(routine::gbmv, bad_band);
    check(routine::symv, unknown_triangle, false); // it means the lower one
    // Only the Hermitian routine with one vector refuses the unknown code.
    check(routine::hemv, unknown_triangle, !two);
  }
}

// Without rows, the transpose has empty sums.
TEST(Xblas, EmptySums) {
  auto c = call(routine::gemv, 0, 3, 2.0, 3.0, ZELK_BLAS_EXTRA);
  const std::vector<double> y = {1, 2, 3};
  // Without transposition y has m = 0 elements, so none of the three numbers is touched. The lda
  // of 0 that comes with m = 0 is accepted.
  EXPECT_EQ(result(c, {}, {}, y), y);
  c.form = ZELK_BLAS_TRANSPOSED;
  // The transpose has three results, each 2 times an empty sum plus 3 times the old y.
  EXPECT_EQ(result(c, {}, {}, y), (std::vector<double>{3, 6, 9}));
}

} // namespace
} // namespace zelk::test

// Operations on compressed vectors, entry by entry, with positions that repeat.
#include <cmath>

#include "tests/blas/level1/vectors.h"
#include "tests/support/matrix.h"

namespace zelk::test {

// Checks operations on compressed vectors, where entry k of x belongs to element indx[k], counted
// from 1, of a full vector y. positions draws the indices, and the check functions work out the
// expected result in plain loops, then compare it with the library's. Results must agree exactly,
// so the loops also mirror which products are fused and in which order partial sums are joined.
// check_moves carries one y through its calls, so their order matters.
struct positions {
  static constexpr int64_t length = 40;
  std::vector<int64_t> indx;
  guarded<int64_t> passed; // the same, at an odd address
  // passed copies indx, which therefore has to be declared, and so initialised, first.
  explicit positions(int64_t nz) : indx(drawn(nz)), passed(indx, 1) {}

  static std::vector<int64_t> drawn(int64_t nz) {
    // The seed depends on nz alone, so a length gets the same positions in each run.
    random_source random(nz + 1);
    std::vector<int64_t> all(nz);
    for (auto &i : all) i = random.below(length) + 1;
    return all;
  }
};

template <class T> struct moves {
  void(*gthr) ZELK_GTHR_ARGS(T);
  void(*gthrz) ZELK_GTHRZ_ARGS(T);
  void(*sctr) ZELK_SCTR_ARGS(T);
  void(*axpyi) ZELK_AXPYI_ARGS(T);
};

// The place k matters only to the complex overload, which its constraint makes the better match
// for complex types.
template <class T> T updated(T alpha, T x, T y, int64_t) { return std::fma(alpha, x, y); }
template <class T> T updated(T a, T x, T y, int64_t k) requires is_complex<T> {
  const auto re = std::fma(x.re, a.re, y.re), im = std::fma(x.re, a.im, y.im);
  // In double complex, entries at even k round the second product on its own; those at odd k, and
  // all in single precision, fuse it. With a = 1+2i, x = 3+4i and y = 0, re goes from 3 to 3 - 8 =
  // -5 and im from 6 to 6 + 4 = 10.
  if (sizeof(T) == 16 && k % 2 == 0) return {re - a.im * x.im, im + a.re * x.im};
  return {std::fma(-a.im, x.im, re), std::fma(a.re, x.im, im)};
}

template <class T> void check_moves(const moves<T> &f) {
  for (int64_t nz : {0, 1, 2, 5, 8, 23}) {
    const positions p(nz);
    const std::vector<T> full = rough_numbers<T>(p.length, 5), values = rough_numbers<T>(nz, 6);
    guarded<T> x(nz, 1), y(full, 1);

    std::vector<T> want(nz), want_y = full;
    for (int64_t k = 0; k < nz; ++k) want[k] = full[p.indx[k] - 1];
    f.gthr(&nz, y, x, p.passed);
    EXPECT_TRUE(same_bits(x.values(), want));

    // Reads and clears in one step, so when a position repeats, the first entry gets the value and
    // later ones get zero.
    for (int64_t k = 0; k < nz; ++k) want[k] = std::exchange(want_y[p.indx[k] - 1], T{});
    f.gthrz(&nz, y, x, p.passed);
    EXPECT_TRUE(both(same_bits(x.values(), want), same_bits(y.values(), want_y)));

    // Of entries with the same position, the last one stays.
    for (int64_t k = 0; k < nz; ++k) want_y[p.indx[k] - 1] = values[k];
    f.sctr(&nz, values.data(), p.passed, y);
    EXPECT_TRUE(same_bits(y.values(), want_y));

    // Each call of the lambda takes off 1, giving about -0.3 and then -1.3, so the two parts of a
    // complex alpha differ.
    const T alpha = make<T>([v = 0.7]() mutable { return v -= 1; }), zero{};
    for (int64_t k = 0; k < nz; ++k) {
      T &to = want_y[p.indx[k] - 1];
      // A repeated position is updated again from its new value, so these updates can't be done
      // independently of each other.
      to = updated(alpha, values[k], to, k);
    }
    f.axpyi(&nz, &alpha, values.data(), p.passed, y);
    // With alpha zero y must stay as it is: multiplying these NaNs by zero would spread them.
    f.axpyi(&nz, &zero, nans<T>(nz).data(), p.passed, y);
    EXPECT_TRUE(same_bits(y.values(), want_y)) << nz;
  }
}

TEST(compressed, moves_and_updates) {
  check_moves<float>({zelk_blas_avx2_sgthr, zelk_blas_avx2_sgthrz, zelk_blas_avx2_ssctr, zelk_blas_avx2_saxpyi});
  check_moves<double>({zelk_blas_avx2_dgthr, zelk_blas_avx2_dgthrz, zelk_blas_avx2_dsctr, zelk_blas_avx2_daxpyi});
  check_moves<zelk_complex_float>(
      {zelk_blas_avx2_cgthr, zelk_blas_avx2_cgthrz, zelk_blas_avx2_csctr, zelk_blas_avx2_caxpyi});
  check_moves<zelk_complex_double>(
      {zelk_blas_avx2_zgthr, zelk_blas_avx2_zgthrz, zelk_blas_avx2_zsctr, zelk_blas_avx2_zaxpyi});
}

template <class T> void check_real(T(*doti) ZELK_DOTI_ARGS(T), void(*roti) ZELK_ROTI_ARGS(T)) {
  for (int64_t nz : {0, 1, 7, 8, 11, 16, 29}) {
    const positions p(nz);
    std::vector<T> x = rough_numbers<T>(nz, 5), y = rough_numbers<T>(p.length, 6);
    // Returns a reference, so the rotation below also writes y through it.
    auto b = [&](int64_t k) -> T & { return y[p.indx[k] - 1]; };
    T sum = 0;
    for (int64_t i = 0; i + 8 <= nz; i += 8) {
      T q[4];
      for (int j = 0; j < 4; ++j) {
        const T later = x[i + j + 4] * b(i + j + 4);
        // Adds the products of entries j and j + 4 of a group of eight. In double precision the
        // first is fused onto the rounded second; in single precision both are rounded.
        q[j] = sizeof(T) == 4 ? x[i + j] * b(i + j) + later : std::fma(x[i + j], b(i + j), later);
      }
      sum += (q[0] + q[2]) + (q[1] + q[3]);
    }
    // What is left over is added from the end: with nz = 11 the group takes entries 0 to 7, then
    // come 10, 9 and 8.
    for (int64_t i = nz - 1; i >= nz / 8 * 8; --i) sum = std::fma(x[i], b(i), sum);
    EXPECT_EQ(doti(&nz, x.data(), p.passed, y.data()), sum) << nz;

    const T c = T(0.6), s = T(0.8), one = 1, zero = 0;
    std::vector<T> rotated_x = x, rotated_y = y;
    roti(&nz, rotated_x.data(), p.passed, rotated_y.data(), &c, &s);
    // A rotation by c = 1 and s = 0 must change nothing, so the expected values include only the
    // first call.
    roti(&nz, rotated_x.data(), p.passed, rotated_y.data(), &one, &zero);
    for (int64_t k = 0; k < nz; ++k) {
      // Both old values are kept, since each new one needs both. For x = 1 and y = 2 they become
      // 0.8 * 2 + 0.6 = 2.2 and 0.6 * 2 - 0.8 = 0.4.
      const T old = x[k], t = b(k);
      x[k] = std::fma(s, t, c * old);
      b(k) = std::fma(c, t, -(s * old));
    }
    EXPECT_TRUE(both(same_bits(rotated_x, x), same_bits(rotated_y, y)));
  }
}

// One more term of a complex product. Behind the last whole group of four, double complex terms are fused.
template <class T> T with_term(T sum, T x, T y, bool conjugated, bool fused) {
  // The four results are two formulas in different roundings. For x = 1+2i and y = 3+4i the
  // conjugated term is 11-2i and the plain one -5+10i. The brackets fix the order of rounding and
  // can't be rearranged.
  if (!fused && conjugated) return {(sum.re + x.re * y.re) + x.im * y.im, x.re * y.im - (y.re * x.im - sum.im)};
  if (!fused) return {(sum.re + x.re * y.re) - y.im * x.im, (sum.im + x.im * y.re) + x.re * y.im};
  if (conjugated) return {std::fma(x.im, y.im, sum.re + y.re * x.re), std::fma(x.re, y.im, sum.im - y.re * x.im)};
  return {std::fma(x.re, y.re, sum.re) - y.im * x.im, std::fma(x.im, y.re, sum.im) + y.im * x.re};
}

template <class T> void check_complex(void(*dotci) ZELK_COMPLEX_DOTI_ARGS(T), void(*dotui) ZELK_COMPLEX_DOTI_ARGS(T)) {
  for (int64_t nz : {0, 1, 3, 4, 9, 22}) {
    const positions p(nz);
    const std::vector<T> x = rough_numbers<T>(nz, 5), y = rough_numbers<T>(p.length, 6);
    for (bool conjugated : {true, false}) {
      T lane[4] = {};
      const int64_t whole = nz / 4 * 4;
      const auto add = [&](T &sum, int64_t k) {
        // Whole groups of four go to four separate sums, term k to lane k % 4. With nz = 22, terms
        // 20 and 21 are added after the lanes are joined.
        sum = with_term(sum, x[k], y[p.indx[k] - 1], conjugated, sizeof(T) == 16 && k >= whole);
      };
      for (int64_t k = 0; k < whole; ++k) add(lane[k % 4], k);
      // got starts as NaN, so with nz = 0 the function has to write the zero itself.
      T want = sum_of(sum_of(lane[0], lane[2]), sum_of(lane[1], lane[3])), got = nans<T>(1)[0];
      for (int64_t k = whole; k < nz; ++k) add(want, k);
      (conjugated ? dotci : dotui)(&got, &nz, x.data(), p.passed, y.data());
      EXPECT_TRUE(got.re == want.re && got.im == want.im) << nz << (conjugated ? " conjugated" : "");
    }
  }
}

TEST(compressed, products_and_rotations) {
  check_real<float>(zelk_blas_avx2_sdoti, zelk_blas_avx2_sroti);
  check_real<double>(zelk_blas_avx2_ddoti, zelk_blas_avx2_droti);
  check_complex<zelk_complex_float>(zelk_blas_avx2_cdotci, zelk_blas_avx2_cdotui);
  check_complex<zelk_complex_double>(zelk_blas_avx2_zdotci, zelk_blas_avx2_zdotui);
}

} // namespace zelk::test

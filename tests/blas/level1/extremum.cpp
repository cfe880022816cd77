// i?amax, i?amin and cabs1.
#include <immintrin.h>

#include <cmath>
#include <limits>

#include "tests/blas/level1/vectors.h"

namespace zelk::test {

// Checks the searches for the largest and smallest magnitude, which return a position counted from
// 1, against a plain loop. check runs the same cases for each element type through the two
// functions in search_case: ties, lengths around the vector sizes, empty input and NaNs, whose
// treatment depends on the increment. Separate tests cover a signalling NaN and the magnitude of a
// complex number.
template <class T> struct search_case {
  const char *name;
  int64_t(*amax) ZELK_NORM_ARGS(T);
  int64_t(*amin) ZELK_NORM_ARGS(T);
};

// A complex number counts with the sum of its parts, not its modulus: 3+4i gives 7, not 5.
template <class T> real_of<T> magnitude(T x) {
  if constexpr (is_complex<T>)
    return std::abs(x.re) + std::abs(x.im);
  else
    return std::abs(x);
}

template <class T> void check(const search_case<T> &c) {
  SCOPED_TRACE(c.name);
  using R = real_of<T>;
  // Only the first part gets m and any other gets 0, so the magnitude is that of m for complex
  // types too.
  auto value = [](double m) {
    return make<T>([m, first = true]() mutable { return std::exchange(first, false) ? m : 0; });
  };

  // Around the vector lengths and the chunks, with few different values, so that ties abound.
  for (int64_t n : {1, 2, 3, 5, 8, 9, 16, 17, 31, 33, 64, 511, 512, 513, 1024, 1025, 2100}) {
    for (int64_t inc : {1, 3}) {
      for (int seed = 1; seed <= 3; ++seed) {
        guarded<T> x(whole_numbers<T>(elements_needed(n, inc), seed, seed == 3 ? 100000 : 3), inc == 1 ? 1 : 0);
        const std::vector<T> all = x.values();
        int64_t largest = 0, smallest = 0;
        for (int64_t i = 1; i < n; ++i) {
          // Strict comparisons keep the first of equal values. The index counts steps, not
          // elements, so it doesn't grow with the increment.
          if (magnitude(all[i * inc]) > magnitude(all[largest * inc])) largest = i;
          if (magnitude(all[i * inc]) < magnitude(all[smallest * inc])) smallest = i;
        }
        ASSERT_EQ(c.amax(&n, x, &inc), largest + 1) << n << " inc " << inc;
        ASSERT_EQ(c.amin(&n, x, &inc), smallest + 1) << n << " inc " << inc;
      }
    }
  }

  const int64_t none = 0, one = 1, two = 2, negative = -1, hundred = 100;
  std::vector<T> x(200, value(1));
  EXPECT_EQ(c.amax(&none, x.data(), &one), 0);
  // A negative increment gives 0 even for one element. With increment 1 a single element is the
  // answer without being read, hence the null pointer below.
  EXPECT_EQ(c.amax(&one, x.data(), &negative), 0);
  EXPECT_EQ(c.amin(&one, nullptr, &one), 1);

  // Increment 1: the first NaN wins, for both searches. The caller's flags survive and the search's join them.
  const R quiet = std::numeric_limits<R>::quiet_NaN();
  x[2] = value(9);
  x[6] = x[30] = value(quiet);
  const unsigned before = _mm_getcsr();
  // Clears the flags and then sets overflow alone, so an invalid flag found afterwards must come
  // from the search.
  _mm_setcsr((before & ~_MM_EXCEPT_MASK) | _MM_EXCEPT_OVERFLOW);
  EXPECT_EQ(c.amax(&hundred, x.data(), &one), 7);
  const unsigned after = _mm_getcsr();
  _mm_setcsr(before);
  EXPECT_EQ(after & (_MM_EXCEPT_OVERFLOW | _MM_EXCEPT_INVALID), unsigned(_MM_EXCEPT_OVERFLOW | _MM_EXCEPT_INVALID));
  EXPECT_EQ(c.amin(&hundred, x.data(), &one), 7);

  // Also as the only element of the last chunk.
  for (int64_t n : {513, 1025}) {
    // 513 is 512 + 1 and 1025 is 2 * 512 + 1, so the NaN stands alone at the end.
    std::vector<T> long_x(n, value(1));
    long_x[n - 1] = value(quiet);
    EXPECT_EQ(c.amax(&n, long_x.data(), &one), n);
    EXPECT_EQ(c.amin(&n, long_x.data(), &one), n);
  }

  // Other increments pass over quiet NaNs, but for one that stands first.
  x.assign(200, value(1));
  // With increment 2 this is position 3, and the 9 is at position 5.
  x[2 * 2] = value(quiet);
  x[2 * 4] = value(9);
  EXPECT_EQ(c.amax(&hundred, x.data(), &two), 5);
  x[0] = value(quiet);
  EXPECT_EQ(c.amax(&hundred, x.data(), &two), 1);
}

TEST(extremum, positions) {
  check<float>({"s", zelk_blas_avx2_xisamax, zelk_blas_avx2_xisamin});
  check<double>({"d", zelk_blas_avx2_xidamax, zelk_blas_avx2_xidamin});
  check<zelk_complex_float>({"c", zelk_blas_avx2_xicamax, zelk_blas_avx2_xicamin});
  check<zelk_complex_double>({"z", zelk_blas_avx2_xizamax, zelk_blas_avx2_xizamin});
}

TEST(extremum, signalling_nan_with_an_increment) {
  const int64_t n = 6, two = 2;
  std::vector<double> x(12, 1);
  x[2] = std::numeric_limits<double>::quiet_NaN();
  // All exponent bits are set and the quiet bit is clear. The bits are copied as bytes, as a
  // floating-point operation could make the NaN quiet.
  const uint64_t signalling = 0x7FF0000000000001;
  std::memcpy(&x[6], &signalling, 8);
  // The quiet NaN at position 2 would be passed over by itself. With the signalling one at
  // position 4, the answer is the first NaN of either kind.
  EXPECT_EQ(zelk_blas_avx2_xidamax(&n, x.data(), &two), 2);
}

TEST(extremum, cabs1) {
  const guarded<zelk_complex_double> z({{-1.5, 2}}, 1);
  const guarded<zelk_complex_float> c({{-1.5, 2}}, 1);
  // 1.5 + 2 is exact in both precisions; the modulus would be 2.5.
  EXPECT_EQ(zelk_blas_avx2_dcabs1(z), 3.5);
  EXPECT_EQ(zelk_blas_avx2_scabs1(c), 3.5f);
}

} // namespace zelk::test

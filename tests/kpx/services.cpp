// Vector services: their checks, and what they write at the sizes where they change their way.
#include "kpx/services.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <complex>

#include "core/zelk_core_settings.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"

namespace zelk::test {

// Runs fills, copies, scalings, complex products and conjugations, and compares the results with
// plain loops or hand-computed numbers, mostly bit for bit. The output arrays are mostly guarded
// ones at several offsets, read back through values(). The last test turns to null pointers, bad
// counts and refused allocations. Each test builds its own data, so they can run in any order.
TEST(services, copy_and_fill_every_byte) {
  // Sizes sit on both sides of 256, 32768 and 0x200000 bytes, with a few in between.
  for (int64_t bytes : {1, 31, 255, 256, 257, 32767, 32768, 40001, 0x200000, 0x200001}) {
    for (size_t odd : {0, 3}) {
      SCOPED_TRACE(testing::Message() << bytes << " bytes, " << odd << " off");
      guarded<uint8_t> to(bytes, odd);
      // 0x1FF doesn't fit a byte. Its low eight bits count, so the expected byte is 0xFF.
      EXPECT_EQ(kpx_set_bytes(0x1FF, to, bytes), KPX_OK);
      ASSERT_EQ(to.values(), std::vector<uint8_t>(bytes, 0xFF));
      std::vector<uint8_t> pattern(bytes);
      // i * 7 alone repeats after 256 bytes and would hide a block taken from the wrong place.
      // With i / 256 added, byte 256 is 1 where byte 0 is 0.
      for (int64_t i = 0; i < bytes; ++i) pattern[i] = uint8_t(i * 7 + i / 256);
      EXPECT_EQ(kpx_copy(pattern.data(), to.data(), bytes), KPX_OK);
      ASSERT_EQ(to.values(), pattern);
      EXPECT_EQ(kpx_zero(to.data(), bytes), KPX_OK);
      ASSERT_EQ(to.values(), std::vector<uint8_t>(bytes, 0));
      // The array holds zeros from the step before, so bytes left out would show.
      kpx_copy_vec(pattern.data(), to, bytes);
      ASSERT_EQ(to.values(), pattern);
      kpx_zero_str(to, bytes);
      ASSERT_EQ(to.values(), std::vector<uint8_t>(bytes, 0));
    }
  }
  // Larger than any cache, so that the fill goes past it.
  int32_t cache = 0;
  if (zelk_dft_kpxGetMaxCacheSizeB(&cache) == 0 && cache < 0x8000000) {
    // One byte lies before the filled range and one behind it. Both must still be 1, which gives
    // the sum of 2 below.
    std::vector<uint8_t> large(cache + 101, 1);
    EXPECT_EQ(kpx_set_bytes(9, large.data() + 1, cache + 99), KPX_OK);
    EXPECT_EQ(std::count(large.begin(), large.end(), 9), cache + 99);
    EXPECT_EQ(large.front() + large.back(), 2);
  }
}

template <class E> static void expect_repeated(E value) {
  for (size_t count : {1, 3, 31, 5000}) {
    for (size_t odd : {0, 3, 8}) {
      guarded<E> to(count, odd);
      EXPECT_EQ(kpx_set(value, to, count), KPX_OK);
      EXPECT_EQ(to.values(), std::vector<E>(count, value)) << sizeof(E) << " bytes each, " << odd << " off";
    }
  }
}
TEST(services, repeat_a_value_at_any_address) {
  // The type is named because the literal would make E an int. Bytes within the value differ, so a
  // fill that is a byte out of step fails.
  expect_repeated<int16_t>(0x1234);
  expect_repeated(0x12345678);
  expect_repeated(std::complex<double>(1, -2));
}

TEST(services, multiply_by_a_constant) {
  const double nan = std::nan("");
  const std::vector<double> x = {1, -2, nan, INFINITY, 0.5, 6, 7};
  std::vector<double> y = x;
  EXPECT_EQ(kpx_mul_const(1.0, y.data(), 7), KPX_OK);
  EXPECT_TRUE(same_bits(x, y)) << "a factor of 1 changes nothing";
  EXPECT_EQ(kpx_mul_const(-2.0, y.data(), 7), KPX_OK);
  EXPECT_EQ(y[1], 4);
  EXPECT_EQ(y[6], -14);
  // Plain products would leave NaN for the third and fourth elements and -0.0 for the second.
  // Expected is +0.0 throughout, also for a factor of -0.0.
  EXPECT_EQ(kpx_mul_const(-0.0, y.data(), 7), KPX_OK);
  EXPECT_TRUE(same_bits(y, std::vector<double>(7, 0.0))) << "a factor of 0 clears everything";
  EXPECT_EQ(kpx_mul_const(nan, y.data(), 7), KPX_OK);
  EXPECT_TRUE(std::isnan(y[0]) && std::isnan(y[6]));
}

TEST(services, multiply_complex_arrays) {
  for (int n : {1, 2, 3, 7, 8}) {
    const guarded<float> a(rough_numbers<float>(2 * n, 1)), b(rough_numbers<float>(2 * n, 2));
    // packed starts as a copy of b because kpx_mul_packed overwrites its second argument. It takes
    // a count of real numbers, 2 * n, where the others take n pairs.
    guarded<float> fused(2 * n, 1), rounded(2 * n, 1), packed(b);
    EXPECT_EQ(kpx_cmul_c<float>(a, b, fused, n), KPX_OK);
    kpx_mul_c<float>(a, b, rounded, n);
    EXPECT_EQ(kpx_mul_packed<float>(a, packed, 2 * n), KPX_OK);
    const std::vector<float> f = fused.values(), r = rounded.values();
    for (int k = 0; k < 2 * n; k += 2) {
      const float across_re = a[k + 1] * b[k + 1], across_im = a[k + 1] * b[k];
      // The fused way rounds one product first and takes in the other with a single rounding. The
      // other way rounds both products, so each result needs its own formula.
      EXPECT_EQ(f[k], std::fma(a[k], b[k], -across_re));
      EXPECT_EQ(f[k + 1], std::fma(a[k], b[k + 1], across_im));
      EXPECT_EQ(r[k], a[k] * b[k] - across_re);
      EXPECT_EQ(r[k + 1], a[k] * b[k + 1] + across_im);
      // The first two numbers of a packed spectrum are real.
      EXPECT_EQ(packed[k], k ? r[k] : a[0] * b[0]);
      EXPECT_EQ(packed[k + 1], k ? r[k + 1] : a[1] * b[1]);
    }
  }
}

template <class T> class conjugates : public testing::Test {};
using numbers = testing::Types<float, double, int16_t>;
TYPED_TEST_SUITE(conjugates, numbers);

TYPED_TEST(conjugates, in_either_order) {
  using T = TypeParam;
  for (int n : {1, 2, 3, 7, 8, 19}) {
    std::vector<T> x = whole_numbers<T>(2 * n), same(2 * n), reversed(2 * n);
    // For int16_t the negative of -32768 doesn't fit, and the expected conjugate is 32767. For
    // float and double it is exactly max().
    x[1] = std::numeric_limits<T>::lowest();
    for (int k = 0; k < n; ++k) {
      same[2 * k] = reversed[2 * (n - 1 - k)] = x[2 * k];
      same[2 * k + 1] = reversed[2 * (n - 1 - k) + 1] = k ? T(-x[2 * k + 1]) : std::numeric_limits<T>::max();
    }
    guarded<T> in(x, 1), out(2 * n, 1);
    kpx_conj_flip_c<T>(in, out, n);
    EXPECT_EQ(out.values(), reversed);
    EXPECT_EQ(kpx_conj_c<T>(in, out, n), KPX_OK);
    EXPECT_EQ(out.values(), same);
    EXPECT_EQ(kpx_conj_c<T>(in, in, n), KPX_OK);
    EXPECT_EQ(in.values(), same);
  }
}

TEST(services, check_pointers_then_counts) {
  double x = 5;
  EXPECT_EQ(kpx_zero<double>(nullptr, 0), KPX_NULL_POINTER);
  EXPECT_EQ(kpx_zero(&x, -1), KPX_BAD_SIZE);
  EXPECT_EQ(kpx_copy<double>(&x, nullptr, 0), KPX_NULL_POINTER);
  EXPECT_EQ(kpx_copy(&x, &x, 0), KPX_BAD_SIZE);
  EXPECT_EQ(kpx_mul_const<double>(2, nullptr, 1), KPX_NULL_POINTER);
  EXPECT_EQ(kpx_mul_const<double>(2, &x, 0), KPX_BAD_SIZE);
  EXPECT_EQ(kpx_mul_packed<double>(&x, nullptr, 0), KPX_NULL_POINTER);
  EXPECT_EQ(kpx_mul_packed<double>(&x, &x, 0), KPX_BAD_SIZE);
  EXPECT_EQ(x, 5);

  const int64_t allocations = zelk_core_allocations();
  EXPECT_EQ(kpx_malloc(0), nullptr);
  // 0x10000000 doubles are 2^31 bytes, one more than an int32_t can hold. The unchanged counter
  // shows that neither request got as far as an allocation.
  EXPECT_EQ(kpx_malloc<double>(0x10000000), nullptr);
  EXPECT_EQ(zelk_core_allocations(), allocations);
}

} // namespace zelk::test

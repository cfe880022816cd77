// Linear convolutions by all three methods, against the plain sum.
#include <gtest/gtest.h>

#include <cmath>

#include "core/zelk_core_settings.h"
#include "kpx/convolution.h"
#include "kpx/kpx.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"

namespace zelk::test {

template <class T> class convolution : public testing::Test {};
using precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(convolution, precisions);

TYPED_TEST(convolution, equals_the_plain_sum) {
  using T = TypeParam;
  struct {
    int len1, len2;
    // Set where the result must be exact. The other cases go through transforms and get a
    // tolerance.
    bool direct;
  } cases[] = {
      {1, 1, true},        {1, 7, true},      {4, 4, true},      {9, 8, true},       {17, 18, true},
      {100, 33, true},     {67, 5, true},     {131, 70, true},   {256, 256, true},   {1, 4097, true},
      {4095, 2, true},     {4096, 63, true},  {4100, 4, true},   {257, 256, false},  {599, 200, false},
      {3000, 1001, false},                                                                                // one block
      {64, 449, false},    {600, 200, false}, {70, 5000, false}, {10000, 64, false}, {3072, 1024, false}, // many blocks
  };
  for (auto [len1, len2, direct] : cases) {
    SCOPED_TRACE(testing::Message() << len1 << " by " << len2);
    // Whole numbers: a direct sum has one right answer.
    const guarded<T> a(whole_numbers<T>(len1, 1)), b(whole_numbers<T>(len2, 2));
    // Filled with NaN, which fails any comparison: an output that is left unwritten can't pass by
    // chance.
    guarded<T> c(nans<T>(len1 + len2 - 1));
    std::vector<double> sums(c.size());
    for (int i = 0; i < len1; ++i) {
      for (int j = 0; j < len2; ++j) sums[i + j] += double(a[i]) * double(b[j]);
    }
    ASSERT_EQ(kpx_conv_real<T>(a, len1, b, len2, c), KPX_OK);
    // The allowance grows with the root of the number of products. For 257 by 256 it is about 1026
    // epsilons, which is 1.2e-4 in float.
    const double tolerance = direct ? 0 : 4 * std::sqrt(double(len1) * len2) * std::numeric_limits<T>::epsilon();
    for (size_t k = 0; k < sums.size(); ++k) ASSERT_NEAR(c[k], sums[k], tolerance) << k;
  }
}

// The order of the roundings is part of the contract.
TEST(direct_convolution, rounds_in_its_own_order) {
  const int nx = 101, nh = 39, outputs = nx + nh - 1;
  const guarded<float> x(rough_numbers<float>(nx, 1)), h(rough_numbers<float>(nh, 2));
  guarded<float> y(outputs);
  kpx_conv_direct_s(x, nx, h, nh, y);
  for (int i = 0; i < outputs; ++i) {
    float sum = 0;
    // From the last tap down to the first, each product fused onto the sum. Near the ends, taps
    // without a matching input are skipped.
    for (int k = nh - 1; k >= 0; --k) {
      if (i - k >= 0 && i - k < nx) sum = std::fma(h[k], x[i - k], sum);
    }
    ASSERT_EQ(y[i], sum) << i;
  }

  const guarded<double> xd(rough_numbers<double>(nx, 3)), hd(rough_numbers<double>(nh, 4));
  // Starts with numbers other than zero, because this function adds to what the output holds
  // already.
  guarded<double> yd(rough_numbers<double>(outputs, 5), 8);
  std::vector<double> expected = yd.values();
  kpx_conv_direct_acc_d(xd, nx, hd, nh, yd);
  // Taps are taken in groups of four. The 39 taps make ten groups, and the last has just three,
  // for which product(3) counts as 0.
  for (int j = 0; j < nh; j += 4) {
    for (int i = j; i < outputs; ++i) {
      auto product = [&](int r) {
        return j + r < nh && i - j - r >= 0 && i - j - r < nx ? xd[i - j - r] * hd[j + r] : 0;
      };
      // Products are rounded before they are added. The old output joins between the two pair
      // sums, taps 3 and 2 before it and 0 and 1 after it; another grouping would differ in the
      // last bits.
      expected[i] = ((product(3) + product(2)) + expected[i]) + (product(0) + product(1));
    }
  }
  ASSERT_EQ(yd.values(), expected);

  // Outputs off their natural place take tap after tap.
  guarded<double> off(rough_numbers<double>(outputs, 5), 4);
  expected = off.values();
  // Same inputs and start values as above, but here each tap is finished over all inputs before
  // the next, so the expected bits are computed anew.
  kpx_conv_direct_acc_d(xd, nx, hd, nh, off);
  for (int j = 0; j < nh; ++j) {
    for (int i = 0; i < nx; ++i) expected[i + j] += xd[i] * hd[j];
  }
  ASSERT_EQ(off.values(), expected);
}

// At the ends up to sixteen neighbours share their taps; no other output minds an infinite one that it doesn't use.
TEST(direct_convolution, infinite_taps) {
  const int n = 119, shared = 15;
  const guarded<float> x(std::vector<float>(n, 1));
  for (int tap = 0; tap < n; ++tap) {
    guarded<float> h(x), y(2 * n - 1);
    // Output i uses this tap for i from tap to tap + n - 1. Since everything else is 1, an output
    // outside simply counts its products. With tap = 20 the first loop checks outputs 0 to 4, and
    // y[4] must be 5. A leak would show as infinity or NaN.
    h[tap] = INFINITY;
    kpx_conv_direct_s(x, n, h, n, y);
    for (int i = 0; i < tap - shared; ++i) ASSERT_EQ(y[i], i + 1) << tap;
    for (int i = n + tap + shared; i < 2 * n - 1; ++i) ASSERT_EQ(y[i], 2 * n - 1 - i) << tap;
  }
}

TYPED_TEST(convolution, reports_what_it_cannot_do) {
  using T = TypeParam;
  std::vector<T> x(1000), y(2000, T(7));
  // Both the pointer and its length are bad here, and the pointer has to be reported first.
  EXPECT_EQ(kpx_conv_real<T>(nullptr, 0, x.data(), 1, y.data()), KPX_NULL_POINTER);
  EXPECT_EQ(kpx_conv_real<T>(x.data(), 1, nullptr, 1, y.data()), KPX_NULL_POINTER);
  EXPECT_EQ(kpx_conv_real<T>(x.data(), 1, x.data(), 1, nullptr), KPX_NULL_POINTER);
  EXPECT_EQ(kpx_conv_real<T>(x.data(), 0, x.data(), 1, y.data()), KPX_BAD_SIZE);
  EXPECT_EQ(kpx_conv_real<T>(x.data(), 1, x.data(), -1, y.data()), KPX_BAD_SIZE);
  const int64_t live = zelk_core_live_blocks();
  // Lets each of the three allocations fail in turn, after 0, 1 or 2 that succeed. These lengths
  // need a transform; a direct sum would not reach them.
  for (int successes = 0; successes < 3; ++successes) { // the spec, its sines, the buffer
    zelk_core_fail_allocation(successes);
    EXPECT_EQ(kpx_conv_real<T>(x.data(), 1000, x.data(), 900, y.data()), KPX_OUT_OF_MEMORY) << successes;
  }
  // Switches the failures off again, or later tests in this process would run out of memory.
  zelk_core_fail_allocation(-1);
  // What was allocated before the failing step must have been released.
  EXPECT_EQ(zelk_core_live_blocks(), live);
  // Covers every failed call above: none of them may touch the output.
  EXPECT_EQ(y, std::vector<T>(2000, T(7)));
}

} // namespace zelk::test

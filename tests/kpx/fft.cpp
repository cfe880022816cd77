// Pieces of the power-of-two transforms by themselves.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <complex>
#include <numeric>

#include "kpx/bit_reversal.h"
#include "kpx/fft_kernels.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"

namespace zelk::test {

template <class T> class large : public testing::Test {
protected:
  // The first order beyond the medium transforms. Its bits are divided between columns and rows,
  // and row_order is what the columns leave.
  static constexpr int order = kpx_limits<T>::last_medium_order + 1, row_order = order - kpx_fft_column_bits<T>(order);

  // Creates the spec that each test borrows; the destructor releases it. The checks are EXPECT
  // because the fatal ones return from their function, which a constructor doesn't allow.
  large() { EXPECT_EQ((kpx_dft_create<T, kpx_data::interleaved>(&spec, 1 << order, KPX_SCALE_NONE, 0)), KPX_OK); }
  ~large() { EXPECT_EQ((kpx_dft_free<T, kpx_data::interleaved>(spec)), KPX_OK); }

  kpx_dft_spec<T> *spec;
};
using precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(large, precisions);

TYPED_TEST(large, tiles_are_put_into_reverse_bit_order) {
  using T = TypeParam;
  constexpr int tile_bits = 2 * kpx_limits<T>::tile_bits;
  const int32_t *list = this->spec->fft_spec->bitrev_table + (1 << (this->order - tile_bits));
  for (int bits : {0, 1, 2, tile_bits}) {
    std::vector<T> x(size_t(1) << bits), reversed(x.size());
    std::iota(x.begin(), x.end(), T(0));
    // x[i] is i, so the expected value is the reversed index itself: for two bits 0, 2, 1, 3.
    for (size_t i = 0; i < x.size(); ++i) reversed[i] = T(kpx_reverse_bits(i, bits));
    guarded<T> in(x, 1), out(x.size(), 1);
    // Up to four elements are reordered without a list. Only the full tile gets one, taken from
    // the spec's table.
    const int32_t *needed = bits > 2 ? list : nullptr;
    kpx_bitrev_copy<T>(in, out, in.size(), needed);
    EXPECT_EQ(out.values(), reversed) << bits;
    // Reversing the bits twice restores the index, so running in place on the copied result must
    // bring back x.
    kpx_bitrev_inplace<T>(out, out.size(), needed);
    EXPECT_EQ(out.values(), x) << bits;
  }
}

// A row is a transform of medium length whose input was put in order before: the same bits.
TYPED_TEST(large, rows_are_medium_transforms) {
  using T = TypeParam;
  constexpr int bits = large<T>::row_order, n = 1 << bits;
  const std::vector<T> x = rough_numbers<T>(2 * n);
  std::vector<T> reversed(2 * n), expected(2 * n);
  // Moves whole complex numbers: the pair k goes to the slot with the reversed index. The medium
  // transform gets x in natural order, the row gets this one.
  for (int k = 0; k < n; ++k) std::copy_n(&x[2 * k], 2, &reversed[2 * kpx_reverse_bits(k, bits)]);
  kpx_dft_spec<T> *medium;
  ASSERT_EQ((kpx_dft_create<T, kpx_data::interleaved>(&medium, n, KPX_SCALE_NONE, 0)), KPX_OK);
  kpx_dft_c<T, kpx_dir::inv>(x.data(), expected.data(), medium, nullptr);
  EXPECT_EQ((kpx_dft_free<T, kpx_data::interleaved>(medium)), KPX_OK);
  for (size_t odd : {0, 1}) {
    guarded<T> row(reversed, odd), work(2 * n);
    kpx_fft_large_leaf_c<T, kpx_dir::inv, kpx_layout::interleaved>(this->spec->fft_spec, row, bits, work);
    // Compares bit patterns, as both ways must do the same operations in the same order.
    EXPECT_TRUE(same_bits(row.values(), expected)) << odd;
  }
}

// The longest rows are combined 256 at a time, and sources are read past the caches. A unit impulse transforms to roots
// of unity.
TYPED_TEST(large, transforms_beyond_the_caches) {
  using T = TypeParam;
  const int64_t n = int64_t(32) << kpx_limits<T>::last_medium_order, place = 1234567;
  // Element k lies at index k * stride.
  const auto expect_roots = [&](const T *re, const T *im, int stride) {
    // The step is odd and n a power of two, so the samples don't keep falling on the same column
    // or row.
    for (int64_t k = 0; k < n; k += 4099) {
      // The product is reduced modulo n before it becomes an angle, in integers and thus without
      // error. Large angles would cost digits that the tolerance doesn't allow for.
      const long double turn = -2 * 3.14159265358979323846264338327950288L * (place * k % n) / n;
      ASSERT_NEAR(re[k * stride], std::cos(turn), 30 * std::numeric_limits<T>::epsilon()) << k;
      ASSERT_NEAR(im[k * stride], std::sin(turn), 30 * std::numeric_limits<T>::epsilon()) << k;
    }
  };
  // One number more than needed: the results start at index 1 and so lie off the beginning of the
  // buffer.
  std::vector<T> x(2 * n), y(2 * n + 1);
  kpx_dft_spec<T> *far;
  ASSERT_EQ((kpx_dft_create<T, kpx_data::interleaved>(&far, n, KPX_SCALE_NONE, 0)), KPX_OK);
  x[2 * place] = 1;
  ASSERT_EQ((kpx_dft_c<T, kpx_dir::fwd>(x.data(), y.data() + 1, far, nullptr)), KPX_OK);
  expect_roots(y.data() + 1, y.data() + 2, 2);
  ASSERT_EQ((kpx_dft_c<T, kpx_dir::fwd>(x.data(), x.data(), far, nullptr)), KPX_OK);
  // The run in place has to repeat the numbers of the run from x to y, not just come close to
  // them.
  EXPECT_TRUE(std::equal(x.begin(), x.end(), y.begin() + 1)) << "in place";
  EXPECT_EQ((kpx_dft_free<T, kpx_data::interleaved>(far)), KPX_OK);

  ASSERT_EQ((kpx_dft_create<T, kpx_data::split>(&far, n, KPX_SCALE_NONE, 0)), KPX_OK);
  // The transform in place has overwritten x, so the impulse is set up afresh, now in the split
  // layout with the real parts first.
  x.assign(2 * n, 0);
  x[place] = 1;
  T *re = y.data() + 1, *im = re + n;
  ASSERT_EQ((kpx_dft_split<T, kpx_dir::fwd>(x.data(), x.data() + n, re, im, far, nullptr)), KPX_OK);
  expect_roots(re, im, 1);
  EXPECT_EQ((kpx_dft_free<T, kpx_data::split>(far)), KPX_OK);
}

// A signal that lives on every sixteenth of 128 points goes through the first pass alone: the others only add zeros.
// This pass multiplies by sqrt(1/2) before it adds, in two ways.
TEST(medium_transforms, round_their_first_eight_points_in_a_fixed_order) {
  using number = std::complex<double>;
  constexpr int n = 128;
  // The root of 1/2 rounded down, one unit in the last place below the nearest double. Taking
  // std::sqrt(0.5) here could change the expected bits.
  const double r = 0x1.6a09e667f3bccp-1;
  // Multiplies by i through a swap and a sign, so it adds no rounding of its own.
  auto i = [](number z) { return number(-z.imag(), z.real()); };
  const std::vector<double> rough = rough_numbers<double>(16);
  std::vector<double> pairs(2 * n), re(n), im(n);
  number x[8], y[8], z[8];
  // Point q sits at index 16 * q of 128, which is 32 * q among interleaved numbers. The rest stays
  // zero from the construction of the vectors.
  for (int q = 0; q < 8; ++q) {
    x[q] = {rough[2 * q], rough[2 * q + 1]};
    pairs[32 * q] = re[16 * q] = x[q].real();
    pairs[32 * q + 1] = im[16 * q] = x[q].imag();
  }
  const number even = (x[0] + x[4]) + (x[2] + x[6]), odd = (x[1] + x[5]) + (x[3] + x[7]);
  const number even2 = (x[0] + x[4]) - (x[2] + x[6]), odd2 = (x[1] + x[5]) - (x[3] + x[7]);
  // The outputs of even index need no factor r, so both layouts share their order of additions.
  y[0] = z[0] = even + odd;
  y[4] = z[4] = even - odd;
  y[2] = z[2] = even2 - i(odd2);
  y[6] = z[6] = even2 + i(odd2);
  // Interleaved.
  const number p1 = x[0] - x[4], p3 = x[6] - x[2], p5 = r * (x[1] - x[5]), p7 = r * (x[7] - x[3]);
  const number l = p7 + p5, k = p7 - p5;
  y[1] = (p1 + l) + i(k + p3);
  y[7] = (p1 + l) - i(k + p3);
  y[3] = (p1 - l) + i(k - p3);
  y[5] = (p1 - l) - i(k - p3);
  // Split.
  const number u = x[1] - x[5], v = x[3] - x[7], a = r * (u - i(v)), b = -r * (u + i(v));
  const number e1 = p1 + i(p3), e3 = p1 - i(p3), f = a - i(a), g = b + i(b);
  z[1] = e1 + f;
  z[5] = e1 - f;
  z[3] = e3 + g;
  z[7] = e3 - g;

  kpx_dft_spec<double> *spec;
  ASSERT_EQ((kpx_dft_create<double, kpx_data::interleaved>(&spec, n, KPX_SCALE_NONE, 0)), KPX_OK);
  // Both transforms run in place, so pairs, re and im hold the results from here on.
  EXPECT_EQ((kpx_dft_c<double, kpx_dir::fwd>(pairs.data(), pairs.data(), spec, nullptr)), KPX_OK);
  EXPECT_EQ((kpx_dft_free<double, kpx_data::interleaved>(spec)), KPX_OK);
  ASSERT_EQ((kpx_dft_create<double, kpx_data::split>(&spec, n, KPX_SCALE_NONE, 0)), KPX_OK);
  EXPECT_EQ((kpx_dft_split<double, kpx_dir::fwd>(re.data(), im.data(), re.data(), im.data(), spec, nullptr)), KPX_OK);
  EXPECT_EQ((kpx_dft_free<double, kpx_data::split>(spec)), KPX_OK);
  // With signal on every sixteenth point the spectrum repeats after eight outputs, so j % 8 picks
  // the expected one. The comparison has no tolerance.
  for (int j = 0; j < n; ++j) {
    EXPECT_EQ(number(pairs[2 * j], pairs[2 * j + 1]), y[j % 8]) << j;
    EXPECT_EQ(number(re[j], im[j]), z[j % 8]) << j;
  }
}

} // namespace zelk::test

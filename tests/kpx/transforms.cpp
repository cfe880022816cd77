// Transforms of every kind of length, against the definition and back.
#include <algorithm>
#include <numeric>

#include "tests/kpx/reference.h"

namespace zelk::test {

// Every length up to 600, and above: primes and their products, smooth lengths, powers of two.
static std::vector<int> lengths() {
  std::vector<int> all(600);
  std::iota(all.begin(), all.end(), 1);
  for (int n : {729,  1021, 1024, 1155,  2000,  2002,  2048,  2187,  2310,  2384,   3125,   4093,   4096,   4099,  6859,
                7921, 8192, 9826, 10007, 16384, 32768, 44100, 47526, 65536, 131072, 177147, 262144, 524288, 600000})
    all.push_back(n);
  return all;
}

template <class T, kpx_data data> struct owned_spec {
  kpx_dft_spec<T> *spec = nullptr;
  guarded<char> work;

  owned_spec(int n, int flag) : work(create(n, flag), 1) {}
  ~owned_spec() { EXPECT_EQ((kpx_dft_free<T, data>(spec)), KPX_OK); }
  size_t create(int n, int flag) {
    int32_t bytes = 0;
    EXPECT_EQ((kpx_dft_create<T, data>(&spec, n, flag, 0)), KPX_OK);
    EXPECT_EQ((kpx_dft_get_buf_size<T, data>(spec, &bytes)), KPX_OK);
    return bytes;
  }
};

template <class T> class transforms : public testing::Test {
protected:
  static void expect_signal(const sample<T> &x, const std::vector<T> &found, const std::vector<T> &expected) {
    const T allowed = 4 * x.bound / std::sqrt((long double)x.n);
    size_t j = 0;
    while (j < x.n && std::abs(found[j] - expected[j]) <= allowed) ++j;
    ASSERT_EQ(j, x.n) << found[j] << " instead of " << expected[j];
  }
};
using precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(transforms, precisions);

// Arrays lie at odd addresses. One direction runs in place with a work buffer, the other out of place without.
TYPED_TEST(transforms, of_complex_data) {
  using T = TypeParam;
  for (int n : lengths()) {
    SCOPED_TRACE(n);
    const sample<T> &x = sample_of<T>(n);
    std::vector<T> pairs(2 * n), re(n), im(n);
    for (int j = 0; j < n; ++j) pairs[2 * j] = x.re[j], pairs[2 * j + 1] = x.im[j];

    owned_spec<T, kpx_data::interleaved> s(n, KPX_SCALE_INV);
    guarded<T> y(pairs, 1), back(2 * n, 1);
    ASSERT_EQ((kpx_dft_c<T, kpx_dir::fwd>(y, y, s.spec, s.work.data())), KPX_OK);
    const std::vector<T> spectrum = y.values();
    // Another place and other addresses change nothing.
    guarded<T> source(pairs), apart(2 * n);
    ASSERT_EQ((kpx_dft_c<T, kpx_dir::fwd>(source, apart, s.spec, nullptr)), KPX_OK);
    ASSERT_TRUE(same_bits(apart.values(), spectrum));
    ASSERT_TRUE(same_bits(source.values(), pairs)) << "the source changed";
    for (auto [k, value, mirrored] : x.bins)
      ASSERT_LE(std::abs(exact(spectrum[2 * k], spectrum[2 * k + 1]) - value), x.bound) << "bin " << k;
    ASSERT_EQ((kpx_dft_c<T, kpx_dir::inv>(y, back, s.spec, nullptr)), KPX_OK);
    const std::vector<T> signal = back.values();
    for (int j = 0; j < n; ++j) re[j] = signal[2 * j], im[j] = signal[2 * j + 1];
    this->expect_signal(x, re, x.re);
    this->expect_signal(x, im, x.im);

    owned_spec<T, kpx_data::split> t(n, KPX_SCALE_INV);
    guarded<T> a(x.re, 1), b(x.im, 1), c(n, 1), d(n, 1);
    ASSERT_EQ((kpx_dft_split<T, kpx_dir::fwd>(a, b, c, d, t.spec, nullptr)), KPX_OK);
    ASSERT_TRUE(both(same_bits(a.values(), x.re), same_bits(b.values(), x.im))) << "the source changed";
    re = c.values(), im = d.values();
    for (auto [k, value, mirrored] : x.bins) ASSERT_LE(std::abs(exact(re[k], im[k]) - value), x.bound) << "bin " << k;
    // Passes round alike whatever the layout, also those of short lengths, which run in another way.
    int k = s.spec->is_mixed ? 0 : n;
    while (k < n && spectrum[2 * k] == re[k] && spectrum[2 * k + 1] == im[k]) ++k;
    ASSERT_EQ(k, n);
    ASSERT_EQ((kpx_dft_split<T, kpx_dir::inv>(c, d, c, d, t.spec, t.work.data())), KPX_OK);
    this->expect_signal(x, c.values(), x.re);
    this->expect_signal(x, d.values(), x.im);
  }
}

TYPED_TEST(transforms, of_real_data) {
  using T = TypeParam;
  for (int n : lengths()) {
    SCOPED_TRACE(n);
    const sample<T> &x = sample_of<T>(n);
    owned_spec<T, kpx_data::real> s(n, KPX_SCALE_INV);
    char *work = s.work.data();
    const size_t half_size = n / 2 * 2 + 2;
    guarded<T> source(x.re, 1), paired(n, 1), packed(x.re, 1), half(half_size, 1);
    ASSERT_EQ((kpx_dft_fwd_r<T, kpx_spectrum::half>(source, half, s.spec, nullptr)), KPX_OK);
    ASSERT_EQ((kpx_dft_fwd_r<T, kpx_spectrum::paired>(source, paired, s.spec, work)), KPX_OK);
    ASSERT_EQ((kpx_dft_fwd_r<T, kpx_spectrum::packed>(packed, packed, s.spec, work)), KPX_OK);

    std::vector<T> h = half.values(), p = paired.values(), q = packed.values();
    for (auto [k, value, mirrored] : x.bins) {
      if (2 * k > size_t(n)) continue;
      // The signal is the real part of the sample, so its spectrum is the symmetric part of the sample's.
      ASSERT_LE(std::abs(exact(h[2 * k], h[2 * k + 1]) - (value + std::conj(mirrored)) / 2.0L), x.bound) << "bin " << k;
    }
    // All layouts hold the same numbers.
    ASSERT_EQ(h[1], 0);
    std::vector<T> in_order = {h[0]};
    in_order.insert(in_order.end(), h.begin() + 2, h.end());
    if (n % 2 == 0) {
      ASSERT_EQ(in_order.back(), 0);
      in_order.pop_back();
    }
    ASSERT_EQ(q, in_order);
    if (n % 2 == 0) std::rotate(q.begin() + 1, q.end() - 1, q.end());
    ASSERT_EQ(p, q);

    // Back again. The imaginary parts of the outer bins don't matter.
    h[1] = std::numeric_limits<T>::quiet_NaN();
    if (n % 2 == 0) h[n + 1] = h[1];
    guarded<T> in(h, 1), out(n, 1);
    ASSERT_EQ((kpx_dft_inv_r<T, kpx_spectrum::half>(in, out, s.spec, work)), KPX_OK);
    this->expect_signal(x, out.values(), x.re);
    ASSERT_EQ((kpx_dft_inv_r<T, kpx_spectrum::half>(in, in, s.spec, nullptr)), KPX_OK);
    std::vector<T> in_place = in.values();
    in_place.resize(n);
    this->expect_signal(x, in_place, x.re);
    ASSERT_EQ((kpx_dft_inv_r<T, kpx_spectrum::paired>(paired, paired, s.spec, nullptr)), KPX_OK);
    this->expect_signal(x, paired.values(), x.re);
  }
}

} // namespace zelk::test

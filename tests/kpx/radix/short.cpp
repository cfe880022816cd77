// The straight-line kernels: every length, layout, direction and scaling against the definition, and the last bits that
// their contract fixes.
#include "tests/kpx/reference.h"

namespace zelk::test {

// Holds no state; the fixture only lets each typed test run for float and for double.
template <class T> class short_kernels : public testing::Test {};
using precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(short_kernels, precisions);

template <class T> struct kernel {
  int n;
  bool inverse, unscaled;
  // c works on pairs, r on real data, split on separate real and imaginary arrays. r may be null:
  // the list has no real kernel of 64 points.
  kpx_small_c<T> *c, *r;
  kpx_small_split<T> *split;
};

// Lists 72 kernels: 18 lengths, 1 to 16 and then 32 and 64, in four variants of direction and
// scaling. Tables by length start at n = 1, hence n - 1; the others are indexed by the power of
// two.
template <class T> std::vector<kernel<T>> all_kernels() {
  using K = kpx_small_kernels<T>;
  std::vector<kernel<T>> all;
  for (bool inverse : {false, true}) {
    for (bool unscaled : {false, true}) {
      for (int n = 1; n <= 16; ++n) {
        all.push_back({n, inverse, unscaled, K::c[inverse][unscaled][n - 1], K::r[inverse][unscaled][n - 1],
                       K::split[inverse][unscaled][n - 1]});
      }
      for (int order : {5, 6}) {
        all.push_back({1 << order, inverse, unscaled, K::order_c[inverse][unscaled][order],
                       order == 5 ? K::order_r[inverse][unscaled][order] : nullptr,
                       K::order_split[inverse][unscaled][order]});
      }
    }
  }
  return all;
}

// The paired spectrum of the real part of a sample.
template <class T> std::vector<exact> real_spectrum(const sample<T> &x) {
  // The spectrum of the real part is (X[k] + conj(X[n - k])) / 2. Bin k is looked up at place k,
  // which holds only for samples short enough to store all their bins, up to 600 points.
  std::vector<exact> bins;
  for (size_t k = 0; 2 * k <= x.n; ++k) bins.push_back((x.bins[k].value + std::conj(x.bins[k].mirrored)) / 2.0L);
  return bins;
}
// Packs a real spectrum into n numbers: bin 0 and, for an even n, bin n / 2 without their
// imaginary parts, which are zero, then the other bins as pairs. n = 4 gives re0, re2, re1, im1; n
// = 5 gives re0, re1, im1, re2, im2.
template <class T> std::vector<T> paired(const std::vector<exact> &bins, size_t n) {
  std::vector<T> all = {T(bins[0].real())};
  if (n % 2 == 0) all.push_back(T(bins[n / 2].real()));
  for (size_t k = 1; 2 * k < n; ++k) {
    all.push_back(T(bins[k].real()));
    all.push_back(T(bins[k].imag()));
  }
  return all;
}

TYPED_TEST(short_kernels, equal_the_definition) {
  using T = TypeParam;
  for (const auto &k : all_kernels<T>()) {
    SCOPED_TRACE(testing::Message() << k.n << (k.inverse ? " inverse" : " forward") << (k.unscaled ? "" : " scaled"));
    const sample<T> x(k.n);
    // A kernel that multiplied by the NaN it has to ignore would fail the comparisons below.
    const T scale = k.unscaled ? std::numeric_limits<T>::quiet_NaN() : T(-0.375); // ignored, or exact
    const long double factor = k.unscaled ? 1 : -0.375L;
    // The unscaled inverse transform at a bin is the forward one at n - bin, so the mirrored value
    // serves and no second sample is needed.
    auto expected = [&](size_t bin) { return factor * (k.inverse ? x.bins[bin].mirrored : x.bins[bin].value); };

    std::vector<T> pairs;
    for (int j = 0; j < k.n; ++j) pairs.insert(pairs.end(), {x.re[j], x.im[j]});
    const guarded<T> in(pairs, 1);
    // Results start as NaN, so a place that is never written fails the bound. The in-place run
    // must then give the same bits as the one with separate output.
    guarded<T> out(nans<T>(2 * k.n), 1), in_place(pairs, 1);
    k.c(in, out, scale);
    k.c(in_place, in_place, scale);
    const std::vector<T> y = out.values();
    for (int j = 0; j < k.n; ++j) ASSERT_LE(std::abs(exact(y[2 * j], y[2 * j + 1]) - expected(j)), x.bound) << j;
    EXPECT_TRUE(same_bits(in_place.values(), y));

    const guarded<T> re(x.re, 1), im(x.im, 1);
    guarded<T> out_re(nans<T>(k.n), 1), out_im(nans<T>(k.n), 1), place_re(x.re, 1), place_im(x.im, 1);
    k.split(re, im, out_re, out_im, scale);
    k.split(place_re, place_im, place_re, place_im, scale);
    const std::vector<T> a = out_re.values(), b = out_im.values();
    for (int j = 0; j < k.n; ++j) ASSERT_LE(std::abs(exact(a[j], b[j]) - expected(j)), x.bound) << j;
    EXPECT_TRUE(both(same_bits(place_re.values(), a), same_bits(place_im.values(), b)));

    if (!k.r) continue;
    const std::vector<T> spectrum = paired<T>(real_spectrum(x), k.n);
    const guarded<T> from(k.inverse ? spectrum : x.re, 1);
    guarded<T> to(nans<T>(k.n), 1), place(from.values(), 1);
    k.r(from, to, scale);
    k.r(place, place, scale);
    const std::vector<T> found = to.values();
    for (int j = 0; j < k.n; ++j) {
      // Forward and back without a factor multiplies the signal by n, so the inverse is expected
      // to return n * x.
      const long double want = k.inverse ? k.n * (long double)x.re[j] : (long double)spectrum[j];
      ASSERT_LE(std::abs(found[j] - factor * want), 2 * x.bound) << j;
    }
    EXPECT_TRUE(same_bits(place.values(), found));
  }
}

TYPED_TEST(short_kernels, stand_in_their_tables) {
  using K = kpx_small_kernels<TypeParam>;
  for (int d : {0, 1}) {
    for (int u : {0, 1}) {
      for (int order : {0, 1, 2, 3, 4}) {
        const int n = 1 << order;
        EXPECT_EQ(K::order_c[d][u][order], K::c[d][u][n - 1]);
        EXPECT_EQ(K::order_split[d][u][order], K::split[d][u][n - 1]);
        EXPECT_EQ(K::order_r[d][u][order], K::r[d][u][n - 1]);
      }
      EXPECT_EQ(K::order_c[d][u][7], nullptr);
      EXPECT_EQ(K::order_split[d][u][7], nullptr);
    }
  }
  // Slots 0 and 1 are lengths 1 and 2, whose roots are only 1 and -1, their own conjugates, so the
  // direction changes nothing.
  for (int slot : {0, 1}) EXPECT_EQ(K::c[0][1][slot], K::c[1][1][slot]); // one kernel for both directions
}

// Lengths without twiddles: an inverse transform is the forward one in reversed order, to the last bit. A factor of 1
// changes nothing, and most members multiply their results by it.
TYPED_TEST(short_kernels, share_their_last_bits) {
  using T = TypeParam;
  using K = kpx_small_kernels<T>;
  for (int n = 1; n <= 16; ++n) {
    SCOPED_TRACE(n);
    const std::vector<T> x = rough_numbers<T>(2 * n, n);
    for (int u : {0, 1}) {
      std::vector<T> forward(2 * n), inverse(2 * n), unscaled(2 * n);
      K::c[0][u][n - 1](x.data(), forward.data(), T(0.7));
      K::c[1][u][n - 1](x.data(), inverse.data(), T(0.7));
      if (n != 9 && n != 16) { // these have twiddles
        for (int k = 0; k < n; ++k) {
          EXPECT_EQ(inverse[2 * k], forward[2 * ((n - k) % n)]);
          EXPECT_EQ(inverse[2 * k + 1], forward[2 * ((n - k) % n) + 1]);
        }
      }
      // From here u is the direction, not the scaling as above.
      K::c[u][0][n - 1](x.data(), forward.data(), 1);
      K::c[u][1][n - 1](x.data(), unscaled.data(), 1);
      EXPECT_EQ(forward, unscaled);
      // These lengths apply the factor before their last step, so 0.7 rounds differently there
      // than on finished results. The check goes both ways: these lengths must differ, and the
      // others must agree.
      const bool scales_earlier = sizeof(T) == 8 ? n == 8 || n == 16 : n == 6 || n == 10 || n == 14;
      K::c[u][0][n - 1](x.data(), forward.data(), T(0.7));
      for (T &y : unscaled) y *= T(0.7);
      EXPECT_EQ(forward == unscaled, !scales_earlier);
    }
  }
}

// Real inverse transforms of a power of two round as the unscaled ones do when the factor is 1, but for a single one.
TYPED_TEST(short_kernels, real_inverse_scaled_by_one) {
  using T = TypeParam;
  using K = kpx_small_kernels<T>;
  for (int order = 2; order <= 5; ++order) {
    const int n = 1 << order;
    // Gathers all seeds: 16 points in float must round differently for at least one of the 19
    // inputs, the other lengths must agree for all of them.
    bool same = true;
    for (int seed = 1; seed < 20; ++seed) {
      const std::vector<T> x = rough_numbers<T>(n, seed);
      std::vector<T> scaled(n), unscaled(n);
      K::order_r[1][0][order](x.data(), scaled.data(), 1);
      K::order_r[1][1][order](x.data(), unscaled.data(), 1);
      same &= scaled == unscaled;
    }
    EXPECT_EQ(same, !(sizeof(T) == 4 && n == 16)) << n;
  }
}

// ---- the contract of the double kernels on interleaved data, step by step ----

using complex = std::complex<double>;

// first: a rounded product; more: fused onto it.
static complex chain(complex sum, std::initializer_list<std::pair<double, complex>> more) {
  for (auto [w, x] : more) sum = {std::fma(w, x.real(), sum.real()), std::fma(w, x.imag(), sum.imag())};
  return sum;
}
static complex rounded(double w, complex x) { return {w * x.real(), w * x.imag()}; }
static complex turned(complex x) { return {x.imag(), -x.real()}; }

static std::vector<complex> odd_transform(const std::vector<complex> &y) {
  const size_t n = y.size();
  std::vector<complex> a(4), d(4), out(n), even(4), odd(4);
  for (size_t k = 1; k <= n / 2; ++k) a[k] = y[k] + y[n - k], d[k] = y[k] - y[n - k];
  // Only three points fuse onto y[0]; 5 and 7 finish the chain first and then add y[0]. The last
  // branch takes any other length for 7.
  if (n == 3) {
    out[0] = y[0] + a[1];
    even[1] = chain(y[0], {{-0.5, a[1]}});
    odd[1] = rounded(0.8660254037844386, d[1]);
  } else if (n == 5) {
    const double c1 = 0.30901699437494745, c2 = -0.8090169943749473, s1 = 0.9510565162951535, s2 = 0.5877852522924732;
    out[0] = y[0] + (a[2] + a[1]);
    even[1] = y[0] + chain(rounded(c2, a[2]), {{c1, a[1]}});
    even[2] = y[0] + chain(rounded(c2, a[1]), {{c1, a[2]}});
    odd[1] = chain(rounded(s1, d[1]), {{s2, d[2]}});
    odd[2] = chain(rounded(-s1, d[2]), {{s2, d[1]}});
  } else {
    const double c1 = 0.6234898018587336, c2 = -0.22252093395631434, c3 = -0.900968867902419;
    const double s1 = 0.7818314824680298, s2 = 0.9749279121818236, s3 = 0.43388373911755823;
    out[0] = y[0] + (a[3] + (a[2] + a[1]));
    even[1] = y[0] + chain(rounded(c2, a[2]), {{c1, a[1]}, {c3, a[3]}});
    // Weights follow output times pair modulo 7: output 2 with pair 2 gives 4, which mirrors to 3,
    // hence c3 here and -s3 in odd[2]. This chain begins with pair 1, that of output 1 with pair
    // 2.
    even[2] = y[0] + chain(rounded(c2, a[1]), {{c3, a[2]}, {c1, a[3]}});
    even[3] = y[0] + chain(rounded(c3, a[1]), {{c1, a[2]}, {c2, a[3]}});
    odd[1] = chain(rounded(s1, d[1]), {{s2, d[2]}, {s3, d[3]}});
    odd[2] = chain(rounded(-s3, d[2]), {{s2, d[1]}, {-s1, d[3]}});
    odd[3] = chain(rounded(-s1, d[2]), {{s3, d[1]}, {s2, d[3]}});
  }
  for (size_t q = 1; q <= n / 2; ++q) {
    out[q] = even[q] + turned(odd[q]);
    out[n - q] = even[q] - turned(odd[q]);
  }
  return out;
}

TEST(short_kernels_of_doubles, follow_their_contract) {
  for (int n : {3, 5, 7, 6, 10, 12, 14}) {
    SCOPED_TRACE(n);
    const std::vector<double> numbers = rough_numbers<double>(2 * n, n);
    std::vector<complex> x(n), expected(n), found(n);
    for (int j = 0; j < n; ++j) x[j] = {numbers[2 * j], numbers[2 * j + 1]};
    // n is split into coprime p and q, 12 into 4 * 3 and 6, 10, 14 into 2 * q, so no twiddles are
    // needed between the two steps. An odd n is a single transform of q = n points.
    const int p = n % 2 ? 1 : n == 12 ? 4 : 2, q = n / p;
    std::vector<std::vector<complex>> groups;
    for (int j = 0; j < p; ++j) {
      std::vector<complex> group;
      for (int m = 0; m < q; ++m) group.push_back(x[(q * j + p * m) % n]);
      groups.push_back(odd_transform(group));
    }
    for (int k = 0; k < q; ++k) {
      if (p == 1) {
        expected[k] = groups[0][k];
      } else if (p == 2) {
        // at is even and leaves k modulo q: for n = 6 and k = 1 it is 4, and the difference goes
        // to 4 + 3 = 7, which wraps to 1.
        const int at = (q + 1) * k % n;
        expected[at] = groups[0][k] + groups[1][k];
        expected[(at + q) % n] = groups[0][k] - groups[1][k];
      } else {
        const complex u = groups[0][k] + groups[2][k], v = groups[0][k] - groups[2][k];
        const complex w = groups[1][k] + groups[3][k], t = turned(groups[1][k] - groups[3][k]);
        const complex z[] = {u + w, v + t, u - w, v - t};
        // The place leaves l modulo 4 and k modulo 3: l = 3, k = 2 gives 35, which wraps to 11.
        for (int l = 0; l < 4; ++l) expected[(9 * l + 4 * k) % 12] = z[l];
      }
    }
    kpx_small_kernels<double>::c[0][1][n - 1](numbers.data(), reinterpret_cast<double *>(found.data()), 0);
    EXPECT_EQ(found, expected);
  }
}

// Powers of two: p points over the columns, twiddles, q points across. The sine's product is rounded, the cosine's
// fused.
static std::vector<complex> points(const std::vector<complex> &x) {
  if (x.size() == 2) return {x[0] + x[1], x[0] - x[1]};
  if (x.size() == 4) {
    const complex a = x[0] + x[2], b = x[0] - x[2], c = x[1] + x[3], d = turned(x[1] - x[3]);
    return {a + c, b + d, a - c, b - d};
  }
  const double r = 0.7071067811865476;
  const std::vector<complex> even = points({x[0] + x[4], x[1] + x[5], x[2] + x[6], x[3] + x[7]});
  // Both products are rounded before they are added or subtracted. Multiplying the sum or
  // difference by r instead would save nothing and could change the last bits.
  const complex b0 = x[0] - x[4], p = rounded(r, x[1] - x[5]), b2 = x[2] - x[6], q = rounded(r, x[3] - x[7]);
  const complex u = p - q, v = p + q;
  const complex g0 = b0 + u, g1 = b0 - u, h0 = turned(b2 + v), h1 = turned(b2 - v);
  return {even[0], g0 + h0, even[1], g1 - h1, even[2], g1 + h1, even[3], g0 - h0};
}

TEST(short_kernels_of_doubles, follow_their_contract_in_powers_of_two) {
  for (int n : {4, 8, 16, 32, 64}) {
    SCOPED_TRACE(n);
    const std::vector<double> numbers = rough_numbers<double>(2 * n, n);
    const int p = n == 64 ? 8 : 4, q = n / p;
    std::vector<complex> expected(n), found(n);
    std::vector<std::vector<complex>> columns;
    for (int j = 0; j < q; ++j) {
      std::vector<complex> column;
      for (int m = 0; m < p; ++m) column.emplace_back(numbers[2 * (j + q * m)], numbers[2 * (j + q * m) + 1]);
      column = points(column);
      for (int k = 0; k < p; ++k) {
        const long double turn = 2 * 3.14159265358979323846264338327950288L * j * k / n;
        auto listed = [](long double exact) { // two values lie one step below the nearest
          // The cosine of a quarter turn, computed from a rounded pi, is tiny but not zero; such
          // values are set to 0.
          const double value = std::abs(exact) < 1e-18L ? 0 : double(exact), size = std::abs(value);
          const bool low = size == 0.19509032201612828 || size == 0.2902846772544624;
          return low ? std::copysign(std::nextafter(size, 0), value) : value;
        };
        const double c = listed(std::cos(turn)), s = listed(std::sin(turn));
        // Multiplies by exp(-i * turn), which is c * x + s * turned(x). The call reads column[k]
        // twice before the result replaces it.
        column[k] = chain(rounded(s, turned(column[k])), {{c, column[k]}});
      }
      columns.push_back(column);
    }
    for (int k = 0; k < p; ++k) {
      std::vector<complex> across;
      for (int j = 0; j < q; ++j) across.push_back(columns[j][k]);
      // points() knows 2, 4 and 8 values and takes all else for 8. With n = 4, q is 1: the column
      // is already the result and must not go through it again.
      if (q > 1) across = points(across);
      for (int l = 0; l < q; ++l) expected[k + p * l] = across[l];
    }
    const int order = n == 4 ? 2 : n == 8 ? 3 : n == 16 ? 4 : n == 32 ? 5 : 6;
    kpx_small_kernels<double>::order_c[0][1][order](numbers.data(), reinterpret_cast<double *>(found.data()), 0);
    EXPECT_EQ(found, expected);
  }
}

} // namespace zelk::test

// Column kernels: the definition for all lengths, and a scalar model of those whose rounding is fixed.
#include "dft/small/columns.h"

#include <gtest/gtest.h>

#include "tests/support/fill.h"
#include "tests/support/guarded.h"
#include "tests/support/transforms.h"

namespace zelk::test {

using namespace zelk::dft;

// ---- the model: forward transforms, step by step ----

template <class R> struct value {
  // One complex number in the precision under test. Each operator rounds each part separately, so
  // the way an expression is written below fixes its last bits.
  R re, im;
  friend value operator+(value a, value b) { return {a.re + b.re, a.im + b.im}; }
  friend value operator-(value a, value b) { return {a.re - b.re, a.im - b.im}; }
  friend value operator*(R s, value a) { return {s * a.re, s * a.im}; }
  // s * a + b, rounded once.
  friend value fused(R s, value a, value b) { return {std::fma(s, a.re, b.re), std::fma(s, a.im, b.im)}; }
  value turned() const { return {im, -re}; } // times -i
};
template <class R> using values = std::vector<value<R>>;

// The 3-point transform. The step with -0.5 is fused and so rounded once, while the product with
// 0.866... is rounded by itself before it is added to t or taken from it. Folding that product
// into a fused step as well would change the expected bits.
template <class R> static values<R> three(value<R> z0, value<R> z1, value<R> z2) {
  const value<R> sum = z1 + z2, t = fused(R(-0.5), sum, z0), u = R(0.8660254037844386) * (z1 - z2).turned();
  return {z0 + sum, t + u, t - u};
}

// Symmetric pairs. The orders say which pair comes when in the chains of each output.
template <class R> struct chains {
  // Entry k - 1 belongs to the angle k / n of a turn, for k from 1 to n / 2. The larger angles are
  // folded back onto these in pairs().
  std::vector<double> cosine, sine; // of the angles k / n
  // Row q - 1 serves outputs q and n - q. It lists the pair numbers k in the order in which their
  // terms are added.
  std::vector<std::vector<int>> cosines, sines;
};
// Transforms an odd number of points by joining x[k] with x[n - k]. The sums of the pairs meet
// cosines, their differences meet sines. The indexing relies on a prime n: then k * q is no
// multiple of n, and the folded index stays at 0 or above.
template <class R> static values<R> pairs(const chains<R> &c, const values<R> &x) {
  const int n = x.size(), m = n / 2;
  values<R> y(n);
  value<R> sum = x[1] + x[n - 1];
  for (int k = 2; k <= m; ++k) sum = sum + (x[k] + x[n - k]);
  y[0] = x[0] + sum;
  for (int q = 1; q <= m; ++q) {
    value<R> even, odd;
    for (int i = 0; i < m; ++i) {
      const int k = c.cosines[q - 1][i], l = c.sines[q - 1][i];
      // Angles past half a turn are mirrored: the cosine keeps its sign, the sine changes it. For
      // n = 5 and k = l = q = 2 both e and f are 4, which gives cosine[0] and -sine[0].
      const int e = k * q % n, f = l * q % n;
      const R cosine = R(c.cosine[std::min(e, n - e) - 1]), sine = R(f <= m ? c.sine[f - 1] : -c.sine[n - f - 1]);
      const value<R> s = x[k] + x[n - k], d = (x[l] - x[n - l]).turned();
      // The first term is a rounded product, each later one is fused onto the chain. Swapping two
      // entries of an order table therefore changes the result in its last bits.
      even = i ? fused(cosine, s, even) : cosine * s;
      odd = i ? fused(sine, d, odd) : sine * d;
    }
    // x[0] joins after the chain is complete, not as its start. Outputs q and n - q share both
    // chains and differ in the sign of the odd one.
    y[q] = (x[0] + even) + odd;
    y[n - q] = (x[0] + even) - odd;
  }
  return y;
}
// With second set, output 1 adds its sine terms in the other order. The ten-point model asks for
// this in its second half.
template <class R> static values<R> five(const values<R> &x, bool second = false) {
  const std::vector<int> up = {1, 2}, down = {2, 1};
  return pairs<R>({{0.30901699437494745, -0.8090169943749473},
                   {0.9510565162951535, 0.5877852522924732},
                   {down, up},
                   {second ? down : up, down}},
                  x);
}
template <class R> static values<R> seven(const values<R> &x) {
  const std::vector<int> up = {1, 2, 3}, swapped = {2, 1, 3};
  return pairs<R>({{0.6234898018587336, -0.22252093395631434, -0.900968867902419},
                   {0.7818314824680298, 0.9749279121818236, 0.43388373911755823},
                   {swapped, up, up},
                   {up, swapped, swapped}},
                  x);
}

template <class R> static values<R> four(value<R> x0, value<R> x1, value<R> x2, value<R> x3) {
  const value<R> a = x0 + x2, b = x0 - x2, c = x1 + x3, e = (x1 - x3).turned();
  return {a + c, b + e, a - c, b - e};
}
// The sums a give the outputs of even index through four(), the differences b those of odd index.
// f is built from x[7] - x[3], which is -b[3], so e + f holds the scaled b[1] - b[3] and e - f the
// scaled b[1] + b[3].
template <class R> static values<R> eight(const values<R> &x) {
  values<R> a, b;
  for (int j = 0; j < 4; ++j) a.push_back(x[j] + x[j + 4]), b.push_back(x[j] - x[j + 4]);
  const values<R> even = four(a[0], a[1], a[2], a[3]);
  const R half = R(0.7071067811865476);
  const value<R> e = half * b[1], f = half * (x[7] - x[3]), g = b[0] + (e + f), h = b[0] - (e + f);
  const value<R> m1 = (b[2] + (e - f)).turned(), m2 = (b[2] - (e - f)).turned();
  return {even[0], g + m1, even[1], h - m2, even[2], h + m2, even[3], g - m1};
}

// Multiplies by cosine - i * sine. The sine product is rounded first, then the cosine product is
// fused onto it; the other way round would give other bits.
template <class R> static value<R> rotated(double cosine, double sine, value<R> x) {
  return fused(R(cosine), x, R(sine) * x.turned());
}
// Three transforms of every third point, then three across them. In between, g[r][k] is turned by
// r * k ninths of a turn, so g[1][2] and g[2][1] share one factor, and entries with r or k equal
// to 0 need none.
template <class R> static values<R> nine(const values<R> &x) {
  values<R> g[3], y(9);
  for (int r = 0; r < 3; ++r) g[r] = three(x[r], x[r + 3], x[r + 6]);
  const auto second = [](value<R> z) { return rotated(0.17364817766693036, 0.984807753012208, z); };
  g[1][1] = rotated(0.766044443118978, 0.6427876096865394, g[1][1]);
  g[1][2] = second(g[1][2]);
  g[2][1] = second(g[2][1]);
  g[2][2] = rotated(-0.9396926207859084, 0.3420201433256687, g[2][2]);
  for (int k = 0; k < 3; ++k) {
    const values<R> z = three(g[0][k], g[1][k], g[2][k]);
    for (int l = 0; l < 3; ++l) y[k + 3 * l] = z[l];
  }
  return y;
}

// As 3 and 4 have no common factor, this index order needs no rotations between the two stages.
// Input 4p + 3q and output 4k + 9l, both modulo 12, leave just the products p * k for three() and
// q * l for four(). For k = 2 and l = 1 the output is 17 % 12 = 5.
template <class R> static values<R> twelve(const values<R> &x) {
  values<R> w[4], y(12);
  for (int q = 0; q < 4; ++q) w[q] = three(x[3 * q], x[(4 + 3 * q) % 12], x[(8 + 3 * q) % 12]);
  for (int k = 0; k < 3; ++k) {
    const values<R> z = four(w[0][k], w[1][k], w[2][k], w[3][k]);
    for (int l = 0; l < 4; ++l) y[(4 * k + 9 * l) % 12] = z[l];
  }
  return y;
}

template <class R> static values<R> thirty_two(const values<R> &x) {
  const double quarter[] = {1,
                            0.9807852804032304,
                            0.9238795325112867,
                            0.8314696123025452,
                            0.7071067811865476,
                            0.5555702330196022,
                            0.3826834323650898,
                            0.19509032201612825,
                            0};
  // The table holds the cosines of e / 32 of a turn for e from 0 to 8, and both functions mirror
  // larger e into it. The largest e used is 7 * 3 = 21: its cosine is -quarter[5], its sine
  // -quarter[3].
  const auto cosine = [&](int e) { return e <= 8 ? quarter[e] : e <= 16 ? -quarter[16 - e] : -quarter[e - 16]; };
  const auto sine = [&](int e) { return e <= 8 ? quarter[8 - e] : e <= 16 ? quarter[e - 8] : -quarter[24 - e]; };
  values<R> t[8], y(32);
  for (int j = 0; j < 8; ++j) {
    t[j] = four(x[j], x[j + 8], x[j + 16], x[j + 24]);
    // Row j = 0 and column k = 0 have the factor 1 and are left as they are. At j * k = 8 the
    // factor is exactly -i, so the parts are swapped without any rounding.
    for (int k = 1; k < 4 && j; ++k)
      t[j][k] = j * k == 8 ? t[j][k].turned() : rotated(cosine(j * k), sine(j * k), t[j][k]);
  }
  for (int k = 0; k < 4; ++k) {
    values<R> z;
    for (int j = 0; j < 8; ++j) z.push_back(t[j][k]);
    z = eight(z);
    for (int l = 0; l < 8; ++l) y[k + 4 * l] = z[l];
  }
  return y;
}

// Empty where the order is free.
template <class R> static values<R> model(const values<R> &x) {
  // Splits 2p points into the even indices and those shifted by p, which avoids rotations for odd
  // p. With p = 3, h takes x[3], x[5], x[1], and for k = 1 the sum goes to y[4] and the difference
  // to y[1].
  const auto halves = [&](const auto &half, int p) { // p odd points twice
    values<R> g, h, y(2 * p);
    for (int q = 0; q < p; ++q) g.push_back(x[2 * q]), h.push_back(x[(p + 2 * q) % (2 * p)]);
    g = half(g, false);
    h = half(h, true);
    for (int k = 0; k < p; ++k) {
      y[(p + 1) * k % (2 * p)] = g[k] + h[k];
      y[((p + 1) * k + p) % (2 * p)] = g[k] - h[k];
    }
    return y;
  };
  switch (x.size()) {
  case 1:
    return {x[0]};
  case 2:
    return {x[0] + x[1], x[0] - x[1]};
  case 3:
    return three(x[0], x[1], x[2]);
  case 4:
    return four(x[0], x[1], x[2], x[3]);
  case 5:
    return five(x);
  case 6:
    return halves([](const values<R> &z, bool) { return three(z[0], z[1], z[2]); }, 3);
  case 7:
    return seven(x);
  case 8:
    return eight(x);
  case 9:
    return nine(x);
  case 10:
    return halves([](const values<R> &z, bool second) { return five(z, second); }, 5);
  case 12:
    return twelve(x);
  case 32:
    return thirty_two(x);
  }
  // Lengths such as 11 or 16 end here. The caller's loop over the model then has no rounds, and
  // these lengths are held to the error bound alone.
  return {};
}

// ---- the kernels ----

template <class R> class columns : public testing::Test {};
using precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(columns, precisions);

// Every number of columns around a register: the bits of each don't depend on it. The last row ends at a guard page.
TYPED_TEST(columns, follow_the_definition_and_the_model) {
  using R = TypeParam;
  constexpr int64_t most = 9;
  for (int64_t n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 32}) {
    for (int sign : {-1, 1}) {
      SCOPED_TRACE(testing::Message() << n << " points, sign " << sign);
      column_transform<R> *const kernel = column_kernel<R>(n, sign < 0 ? kpx_dir::fwd : kpx_dir::inv);
      const std::vector<R> x = rough_numbers<R>(2 * n * most);
      std::vector<R> whole(2 * n * most);
      // This run over nine columns, out of place, is the reference for the shorter runs below.
      // Strides count complex numbers, so point k of a column starts at 2 * (k * most + column).
      kernel(x.data(), most, whole.data(), most, most);
      for (int64_t column = 0; column < most; ++column) {
        std::vector<complex_number> signal, result;
        values<R> mirrored;
        for (int64_t k = 0; k < n; ++k) {
          const R *const from = x.data() + 2 * (k * most + column), *const to = whole.data() + 2 * (k * most + column);
          signal.emplace_back(from[0], from[1]);
          result.emplace_back(to[0], to[1]);
          // The model knows forward transforms only. For the other sign its input is conjugated
          // here and its output again in the comparison, which negates imaginary parts and adds no
          // rounding.
          mirrored.push_back({from[0], sign < 0 ? from[1] : -from[1]});
        }
        const std::vector<complex_number> expected = transformed(signal, sign);
        for (int64_t k = 0; k < n; ++k)
          ASSERT_LE(std::abs(expected[k] - result[k]), 4 * n * std::numeric_limits<R>::epsilon()) << k;
        mirrored = model(mirrored);
        for (size_t k = 0; k < mirrored.size(); ++k)
          ASSERT_EQ(result[k], complex_number(mirrored[k].re, sign < 0 ? mirrored[k].im : -mirrored[k].im)) << k;
      }
      for (int64_t count = 1; count < most; ++count) {
        // The last row is cut off after count columns: 2 points and 3 columns make 2 * (9 + 3) =
        // 24 numbers. A kernel that touches a full register there leaves the buffer.
        guarded<R> data(2 * ((n - 1) * most + count), 1);
        std::memcpy(data.data(), x.data(), data.size() * sizeof(R));
        kernel(data, most, data, most, count);
        const std::vector<R> got = data.values();
        // The transform runs in place, and i / 2 % most is the column of number i. Columns below
        // count must equal the run over nine, the others must still hold their input: with count =
        // 3, number 8 lies in column 4 and stays.
        for (int64_t i = 0; i < int64_t(got.size()); ++i)
          ASSERT_EQ(got[i], (i / 2 % most < count ? whole : x)[i]) << count << " columns, " << i;
      }
    }
  }
}

} // namespace zelk::test

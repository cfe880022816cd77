// The passes of mixed-radix plans in single precision, to the last bit: in which order the terms of a sum meet, and
// which products are rounded, depends on how many columns go together.
#include "kpx/radix/passes.h"

#include "tests/kpx/reference.h"

namespace zelk::test {

using complex = std::complex<float>;

// How a column is computed: in full or half registers, as (re, im) pairs or as parts.
enum shape { full_pairs, half_pairs, full_parts, half_parts };

// The pair that the chain of each output begins with, 1 or 2; the other one follows, then 3, 4 ...
struct orders {
  int radix;
  // Indexed by shape, then by output: character q - 1 belongs to outputs q and n - q. The
  // full_pairs cosines of radix 7, "211", begin output 1 with pair 2 and outputs 2 and 3 with pair
  // 1.
  const char *cosines[4], *sines[4];
};
static const orders all_orders[] = {
    {3, {"1", "1", "1", "1"}, {"1", "1", "1", "1"}},
    {5, {"21", "11", "21", "21"}, {"12", "12", "22", "22"}},
    {7, {"211", "111", "221", "222"}, {"122", "122", "222", "222"}},
    {13, {"122111", "111111", "222211", "222222"}, {"111222", "111222", "222222", "222222"}},
};

// The odd transform of y: one rounded product, then fused ones.
static std::vector<complex> odd_transform(const std::vector<complex> &y, const orders &order, shape s, bool inverse) {
  const int n = y.size(), h = n / 2;
  std::vector<complex> a(h + 1), b(h + 1), out(n);
  complex total;
  for (int k = 1; k <= h; ++k) {
    a[k] = y[k] + y[n - k];
    b[k] = y[k] - y[n - k];
    total = k == 1 ? a[1] : total + a[k];
  }
  out[0] = y[0] + total;
  // With fuse_first the first product is fused onto begin. Otherwise it is rounded by itself and
  // replaces begin, which is then ignored.
  auto chain = [&](const std::vector<complex> &x, char first, auto weight, complex begin, bool fuse_first) {
    complex sum = begin;
    for (int i = 1; i <= h; ++i) {
      // A leading 2 swaps only the first two terms: i = 1, 2, 3 take pairs 2, 1, 3. It needs at
      // least two pairs, so radix 3 must use "1".
      const int k = first == '2' && i < 3 ? 3 - i : i;
      const float w = weight(k);
      if (i == 1 && !fuse_first)
        sum = {w * x[k].real(), w * x[k].imag()};
      else
        sum = {std::fma(w, x[k].real(), sum.real()), std::fma(w, x[k].imag(), sum.imag())};
    }
    return sum;
  };
  for (int q = 1; q <= h; ++q) {
    const long double turn = 2 * 3.14159265358979323846264338327950288L / n * q;
    // Three points fuse their only product onto y[0], with one rounding. Longer transforms finish
    // the chain first and add y[0] after it, which rounds once more.
    complex even = chain(
        a, order.cosines[s][q - 1], [&](int k) { return float(std::cos(turn * k)); }, y[0], n == 3);
    if (n > 3) even = y[0] + even;
    const complex sine = chain(
        b, order.sines[s][q - 1], [&](int k) { return float(std::sin(turn * k)); }, 0, false);
    const complex odd(sine.imag(), -sine.real());
    // An inverse transform is the forward one with outputs q and n - q exchanged: for 5 points the
    // forward output 1 lands in place 4. The arithmetic, and so the rounding, stays the same.
    out[inverse ? n - q : q] = even + odd;
    out[inverse ? q : n - q] = even - odd;
  }
  return out;
}

// Gives x times w forward and x times the conjugate of w inverse. The branches are equal in exact
// arithmetic and differ in which product is fused onto the other.
static complex twiddled(complex x, complex w, int radix, shape s, bool inverse, bool blocks_joined) {
  const float re = x.real(), im = x.imag(), c = w.real(), d = w.imag();
  if (s <= half_pairs && !inverse) return {re * c - im * d, im * c + re * d};
  // Inverse half pairs fuse the product with d onto the rounded one with c. Inverse full pairs go
  // on to the last line, where the product with c is the fused one.
  if (s == half_pairs) return {std::fma(im, d, re * c), std::fma(-re, d, im * c)};
  // as_half moves the fused factor from c to d, forward only in the imaginary part and inverse
  // only in the real part.
  const bool as_half = (s == half_parts && radix != 5) || (radix == 7 && blocks_joined && !inverse);
  if (!inverse) return {std::fma(re, c, -(im * d)), as_half ? std::fma(re, d, im * c) : std::fma(im, c, re * d)};
  return {as_half ? std::fma(im, d, re * c) : std::fma(re, c, im * d), std::fma(im, c, -(re * d))};
}

// Which columns go together in a row of m.
static shape shape_of_column(int m, int j, bool blocks_joined) {
  // Parts go by eights, with a rest of four in half registers: m = 12 has columns 0 to 7 full and
  // 8 to 11 half. Joined blocks count as full even with m = 4.
  if (m % 4 == 0) return j < m / 8 * 8 || blocks_joined ? full_parts : half_parts;
  // In an odd row column 0 stands alone and the rest is counted from column 1 in fours: m = 7 has
  // column 0 half, 1 to 4 full, 5 and 6 half.
  if (m % 2 && j == 0) return half_pairs;
  return (j - m % 2) / 4 < (m - m % 2) / 4 ? full_pairs : half_pairs;
}

// Puts an element into groups of `width` real and as many imaginary parts.
static void place(std::vector<float> &x, int width, size_t element, complex value) {
  // With a width of 4, element 6 is number 2 of the second group: its real part goes to 8 + 2 =
  // 10, its imaginary part to 14. A width of 1 gives plain (re, im) pairs.
  const size_t at = element / width * 2 * width + element % width;
  x[at] = value.real();
  x[at + width] = value.imag();
}

template <int radix, kpx_dir dir> static void check_twiddled_pass(const orders &order) {
  constexpr bool inverse = dir == kpx_dir::inv;
  for (int m : {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 12, 14, 20}) {
    for (int blocks : {0, 1, 3}) { // 0: one block, in natural order
      if (blocks == 0 && m % 4) continue;
      SCOPED_TRACE(testing::Message() << "radix " << radix << ", " << m << " columns, " << blocks << " blocks");
      const bool joined = m == 4 && blocks > 0 && (radix == 5 || radix == 7);
      const size_t size = radix * m, all = size * std::max(blocks, 1);
      // The twiddles are rough numbers too, not roots of unity: the expected values are made with
      // the same ones, so only the rounding of the products matters.
      const std::vector<float> numbers = rough_numbers<float>(2 * all, m), roots = rough_numbers<float>(2 * size, 7);
      // Table entries that are not filled stay NaN. For an odd m these are the records of column
      // 0, so a pass that used them would fail the comparison.
      std::vector<float> work(2 * all), table = nans<float>(2 * (radix - 1) * m), expected(2 * all);
      auto element = [&](size_t e) { return complex(numbers[2 * e], numbers[2 * e + 1]); };
      auto root = [&](int r, int j) { return complex(roots[2 * (r * m + j)], roots[2 * (r * m + j) + 1]); };
      const int group = kpx_group<float>(m);
      for (size_t e = 0; e < all; ++e) place(work, group, e, element(e));
      for (int j = m % 2; j < m; ++j) { // columns in groups or, behind column 0 of an odd m, in pairs
        // For m = 7 and a group of 1, column 4 has first = 3 and lane = 1. In radix 3 its root r =
        // 2 has record 2 * 3 + 2 = 8 and lands at 18 and 19.
        const int together = std::max(group, 2), first = j - (j - m % 2) % together;
        for (int r = 1; r < radix; ++r) {
          const size_t record = (radix - 1) * first + (r - 1) * together, lane = j - first;
          const size_t at = 2 * record + (group > 1 ? lane : 2 * lane);
          table[at] = root(r, j).real();
          table[at + group] = root(r, j).imag();
        }
      }
      for (size_t block = 0; block < all; block += size) {
        for (int j = 0; j < m; ++j) {
          const shape s = shape_of_column(m, j, joined);
          std::vector<complex> y;
          for (int r = 0; r < radix; ++r) {
            y.push_back(element(block + r * m + j));
            // Input 0 takes no twiddle, and neither does column 0 of an odd row. In an even row
            // column 0 is multiplied like the others.
            if (r > 0 && (m % 2 == 0 || j > 0)) y[r] = twiddled(y[r], root(r, j), radix, s, inverse, joined);
          }
          y = odd_transform(y, order, s, inverse);
          for (int r = 0; r < radix; ++r) place(expected, blocks ? group : 1, block + r * m + j, y[r]);
        }
      }
      const guarded<float> twiddles(table);
      guarded<float> data(work);
      if (blocks)
        kpx_dft_pass<dir>(fixed_radix<radix>(), data.data(), work_output<float>{data}, m, blocks, twiddles.data());
      else
        kpx_dft_pass<dir>(fixed_radix<radix>(), data.data(), natural_output<float>{data}, m, 1, twiddles.data());
      ASSERT_EQ(data.values(), expected);
    }
  }
}

template <int radix, kpx_dir dir> static void check_first_pass(const orders &order) {
  // The blocks are taken in swapped order: the first output block reads the odd places, the second
  // the even ones.
  const int32_t starts[] = {1, 0};
  for (int count : {1, 3, 5, 7}) {
    SCOPED_TRACE(testing::Message() << "radix " << radix << ", " << count << " transforms");
    const int stride = 2, blocks = 2;
    const guarded<float> re(rough_numbers<float>(stride * count * radix, 1)),
        im(rough_numbers<float>(stride * count * radix, 2));
    guarded<float> out(2 * blocks * count * radix);
    kpx_dft_first_pass<dir>(fixed_radix<radix>(), split_source<float>{re, im}, stride, out.data(), count, blocks,
                            starts);
    std::vector<float> expected;
    for (int start : starts) {
      for (int k = 0; k < count; ++k) {
        std::vector<complex> y;
        for (int t = 0; t < radix; ++t) {
          const int at = start + k * stride + t * stride * count;
          y.emplace_back(re[at], im[at]);
        }
        // Counts 1 and 5 leave one transform over, which rounds as in a half register. The last
        // three of 3 or 7 still round like full ones.
        const bool alone = k == count - 1 && count % 4 == 1;
        for (complex z : odd_transform(y, order, alone ? half_pairs : full_pairs, dir == kpx_dir::inv))
          expected.insert(expected.end(), {z.real(), z.imag()});
      }
    }
    ASSERT_EQ(out.values(), expected);
  }
}

template <int radix> static void check_radix(const orders &order) {
  ASSERT_EQ(order.radix, radix);
  check_twiddled_pass<radix, kpx_dir::fwd>(order);
  check_twiddled_pass<radix, kpx_dir::inv>(order);
  check_first_pass<radix, kpx_dir::fwd>(order);
  check_first_pass<radix, kpx_dir::inv>(order);
}

TEST(passes, round_as_their_contract_says) {
  check_radix<3>(all_orders[0]);
  check_radix<5>(all_orders[1]);
  check_radix<7>(all_orders[2]);
  check_radix<13>(all_orders[3]);
}

// Radices 2 and 4 in the last stage, which no plan asks for, and all ways to write a result.
template <class T, int radix, kpx_dir dir> static void check_even_radix() {
  for (int groups : {2, 3, 4}) {
    const int m = groups * kpx_limits<T>::group, g = kpx_group<T>(m);
    SCOPED_TRACE(testing::Message() << "radix " << radix << ", " << m << " columns");
    const size_t size = radix * m;
    const std::vector<T> re = rough_numbers<T>(size, 1), im = rough_numbers<T>(size, 2);
    std::vector<T> work(2 * size), table(2 * (radix - 1) * m);
    std::vector<exact> expected(size);
    auto root = [](long double turns) { return std::polar(1.0L, 2 * 3.14159265358979323846264338327950288L * turns); };
    for (size_t e = 0; e < size; ++e) {
      work[e / g * 2 * g + e % g] = re[e];
      work[e / g * 2 * g + g + e % g] = im[e];
    }
    const int sign = dir == kpx_dir::fwd ? -1 : 1;
    for (int j = 0; j < m; ++j) {
      for (int r = 0; r < radix; ++r) {
        // The twiddle angle of input r in column j, as a fraction of a full turn. The table holds
        // the forward root for both directions; only the expected sum changes its sign with dir.
        const long double turn = (long double)r * j / size;
        if (r > 0) {
          const size_t at = 2 * ((radix - 1) * (j / g * g) + (r - 1) * g) + j % g;
          table[at] = T(root(-turn).real());
          table[at + g] = T(root(-turn).imag());
        }
        for (int q = 0; q < radix; ++q)
          expected[q * m + j] += exact(re[r * m + j], im[r * m + j]) * root(sign * (turn + (long double)r * q / radix));
      }
    }
    const guarded<T> src(work), twiddles(table);
    guarded<T> grouped(2 * size), pairs(2 * size), out_re(size), out_im(size);
    const fixed_radix<radix> points;
    kpx_dft_pass<dir>(points, src.data(), work_output<T>{grouped}, m, 1, twiddles.data());
    kpx_dft_pass<dir>(points, src.data(), natural_output<T>{pairs}, m, 1, twiddles.data());
    kpx_dft_pass<dir>(points, src.data(), split_output<T>{out_re, out_im}, m, 1, twiddles.data());
    // Only the split result is measured against the definition. Pairs and groups must equal it
    // exactly, which carries the bound over to them.
    for (size_t e = 0; e < size; ++e) {
      const exact found(out_re[e], out_im[e]);
      EXPECT_LE(std::abs(found - expected[e]), 8 * std::numeric_limits<T>::epsilon()) << e;
      EXPECT_EQ(exact(pairs[2 * e], pairs[2 * e + 1]), found);
      EXPECT_EQ(exact(grouped[e / g * 2 * g + e % g], grouped[e / g * 2 * g + g + e % g]), found);
    }
  }
}

TEST(passes, of_even_radices_equal_the_definition) {
  check_even_radix<double, 2, kpx_dir::fwd>();
  check_even_radix<double, 4, kpx_dir::inv>();
  check_even_radix<float, 2, kpx_dir::inv>();
  check_even_radix<float, 4, kpx_dir::fwd>();
}

// Real data of three and five points, and back.
TEST(passes, of_real_data_round_as_their_contract_says) {
  for (int seed = 1; seed < 20; ++seed) {
    const std::vector<float> x = rough_numbers<float>(5, seed);
    float y[5], s = x[1] + x[2];
    std::copy_n(x.data(), 3, y);
    real_odd_forward(y, fixed_roots<3>());
    EXPECT_EQ(y[0], s + x[0]);
    EXPECT_EQ(y[1], std::fma(s, -0.5f, x[0]));
    EXPECT_EQ(y[2], (x[1] - x[2]) * -0.8660254f);
    std::copy_n(x.data(), 3, y);
    real_odd_inverse(y, fixed_roots<3>());
    // 2 * cos(120 degrees) is -1, so x[1] is subtracted below without a product; t is the sine
    // term, with 2 * sin(120 degrees) = 1.7320508.
    const float t = -1.7320508f * x[2];
    EXPECT_EQ(y[0], std::fma(x[1], 2.f, x[0]));
    EXPECT_EQ(y[1], (x[0] - x[1]) + t);
    EXPECT_EQ(y[2], (x[0] - x[1]) - t);

    const float s1 = x[1] + x[4], t1 = x[1] - x[4], s2 = x[2] + x[3], t2 = x[2] - x[3];
    std::copy_n(x.data(), 5, y);
    real_odd_forward(y, fixed_roots<5>());
    EXPECT_EQ(y[0], (s2 + s1) + x[0]);
    EXPECT_EQ(y[1], std::fma(s2, -0.809017f, std::fma(s1, 0.309017f, x[0])));
    EXPECT_EQ(y[2], std::fma(t1, -0.95105654f, -(0.58778524f * t2)));
    EXPECT_EQ(y[3], std::fma(s2, 0.309017f, std::fma(s1, -0.809017f, x[0])));
    EXPECT_EQ(y[4], std::fma(t2, 0.95105654f, -(0.58778524f * t1)));
    std::copy_n(x.data(), 5, y);
    real_odd_inverse(y, fixed_roots<5>());
    // Outputs 1 and 4 share p1 and m1, outputs 2 and 3 share p2 and m2. The weights are doubled,
    // as in 2 * cos(72 degrees) = 0.618034, because each stored bin also stands for its conjugate.
    const float p1 = std::fma(x[1], 0.618034f, -(1.618034f * x[3])) + x[0];
    const float p2 = std::fma(x[3], 0.618034f, -(1.618034f * x[1])) + x[0];
    const float m1 = std::fma(x[2], -1.9021131f, -(1.1755705f * x[4]));
    const float m2 = std::fma(x[4], 1.9021131f, -(1.1755705f * x[2]));
    EXPECT_EQ(y[0], std::fma(x[3] + x[1], 2.f, x[0]));
    EXPECT_EQ(y[1], p1 + m1);
    EXPECT_EQ(y[4], p1 - m1);
    EXPECT_EQ(y[2], p2 + m2);
    EXPECT_EQ(y[3], p2 - m2);
  }
}

} // namespace zelk::test

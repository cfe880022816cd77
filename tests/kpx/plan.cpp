// Tables that the kernels share: their layouts and their exact symmetries.
#include "kpx/plan.h"

#include <gtest/gtest.h>

#include "tests/support/fill.h"
#include "tests/support/guarded.h"

namespace zelk::test {

// Each length is planned once per precision, and the radices are read back from the spec. Their
// product is the length: 5 * 3 * 3 * 8 = 360.
TEST(plan, factors_in_the_order_of_the_stages) {
  struct {
    int n;
    std::vector<int> in_double, in_single; // the last one is transformed first; none: the length has no plan
  } cases[] = {
      {18, {3, 6}, {3, 6}},
      {24, {3, 8}, {3, 8}},
      {48, {3, 16}, {3, 16}},
      {90, {5, 3, 6}, {5, 3, 6}},
      {91, {7, 13}, {7, 13}},
      {100, {5, 5, 4}, {5, 5, 4}},
      {360, {5, 3, 3, 8}, {5, 3, 3, 8}},
      {960, {5, 4, 3, 16}, {5, 4, 3, 16}},
      {194, {97, 2}, {}},
      {7921, {89, 89}, {}},
      {17, {}, {}},
      {8011, {}, {}},
  };
  // Only the radices are wanted, so the plan gets no roots and an arena without memory. factor_top
  // + 1 is the last stage: 3 for 360, which makes four radices.
  auto factors = [](auto spec, int n) {
    std::vector<int> all;
    kpx_arena tables;
    if (!kpx_dft_factorize(&spec, n)) return all;
    kpx_dft_mixed_plan(&spec, n, {nullptr, n}, &tables);
    for (int i = 0; i <= spec.factor_top + 1; ++i) all.push_back(spec.factors[i].radix);
    return all;
  };
  for (const auto &c : cases) {
    EXPECT_EQ(factors(kpx_dft_spec<double>{}, c.n), c.in_double) << c.n;
    EXPECT_EQ(factors(kpx_dft_spec<float>{}, c.n), c.in_single) << c.n;
  }
}

TEST(plan, of_360_points) {
  std::vector<double> roots(2 * 360 + 8);
  double *base = kpx_align(roots.data());
  kpx_dft_base_twiddles(360, base);
  guarded<char> memory(16384);
  kpx_arena tables{kpx_align(memory.data())};
  kpx_dft_spec<double> spec{};
  ASSERT_TRUE(kpx_dft_factorize(&spec, 360));
  kpx_dft_mixed_plan<double>(&spec, 360, {base, 360}, &tables);
  EXPECT_EQ(tables.used, 7360);
  EXPECT_EQ(spec.work_size, 5888);
  // Radix, rest, stride, batch. The rest is what is still to be split, 360 / 5 = 72, then 72 / 3 =
  // 24; the stride is the product of the earlier radices, 5 * 3 = 15 in the end.
  const int stages[3][4] = {{5, 72, 1, 1}, {3, 24, 5, 5}, {3, 8, 15, 15}};
  for (int i = 0; i < 3; ++i) {
    const kpx_dft_factor &f = spec.factors[i];
    EXPECT_EQ((std::vector<int>{f.radix, f.rest, f.stride, f.batch}), std::vector<int>(stages[i], stages[i] + 4)) << i;
  }
  // Entry 3 * a + b holds a + 5 * b: entry 4, with a = b = 1, holds 6.
  EXPECT_EQ(std::vector<int>(spec.input_order, spec.input_order + 15),
            (std::vector<int>{0, 5, 10, 1, 6, 11, 2, 7, 12, 3, 8, 13, 4, 9, 14}));
}

// Equal angles have the same bits wherever they stand, up to signs.
TEST(plan, roots_are_exactly_symmetric) {
  for (int n : {17, 18, 20, 360, 1001}) {
    SCOPED_TRACE(n);
    std::vector<double> t(2 * n);
    kpx_dft_base_twiddles(n, t.data());
    // A comparison with == would take +0.0 for -0.0, so the bits are compared.
    EXPECT_TRUE(same_bits(std::vector<double>{1, -0.0}, std::vector<double>(t.begin(), t.begin() + 2)));
    for (int k = 1; k < n; ++k) {
      EXPECT_EQ(t[2 * k], t[2 * (n - k)]);
      EXPECT_EQ(t[2 * k + 1], -t[2 * (n - k) + 1]);
      // A quarter turn on, the cosine reappears as the negated sine part. Multiples of an eighth
      // turn, such as k = 45 of 360, are left out.
      if (n % 4 == 0 && 8 * k % n != 0) {
        EXPECT_EQ(t[2 * k], -t[2 * ((k + n / 4) % n) + 1]);
      }
    }
  }
}

} // namespace zelk::test

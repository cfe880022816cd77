// The codelets of all lengths: against the definition, and what they give exactly.
#include "dft/codelets/codelets.h"

#include <numeric>

#include "tests/kpx/reference.h"
#include "tests/support/elements.h"

namespace zelk::test {

using complex = zelk_complex_double;

struct codelet {
  int n;
  bool backward;
  std::vector<complex> operator()(const std::vector<complex> &x, double scale = 1, bool in_place = false) const {
    // Only the scale of its own direction may be read, and vectors may begin at any address.
    dfti_node node = {};
    node.fwd_scale_d = node.bwd_scale_d = std::numeric_limits<double>::quiet_NaN();
    (backward ? node.bwd_scale_d : node.fwd_scale_d) = scale;
    guarded<complex> input(x, 8), output(nans<complex>(x.size()), 8);
    dfti_kernel *kernel = dft_z_codelet_table[backward ? n + 62 : n - 2];
    EXPECT_EQ(kernel(input, in_place ? input : output, &node, nullptr), 0);
    return (in_place ? input : output).values();
  }
};

template <class Check> void for_each_codelet(const Check &check) {
  for (int n = 2; n <= 64; ++n) {
    for (bool backward : {false, true}) {
      SCOPED_TRACE(testing::Message() << n << (backward ? " backward" : " forward"));
      check(codelet{n, backward});
    }
  }
}

TEST(dft_codelets, equal_the_definition) {
  EXPECT_EQ(dft_z_codelet_table[63], nullptr);
  for_each_codelet([](codelet f) {
    const sample<double> x(f.n);
    std::vector<complex> values;
    for (int j = 0; j < f.n; ++j) values.push_back({x.re[j], x.im[j]});
    const auto y = f(values, -0.375);
    long double worst = 0;
    for (int k = 0; k < f.n; ++k) {
      const exact expected = -0.375L * (f.backward ? x.bins[k].mirrored : x.bins[k].value);
      worst = std::max(worst, std::abs(exact(y[k].re, y[k].im) - expected));
    }
    EXPECT_LE(worst, 1e-14L);
    EXPECT_TRUE(same_bits(y, f(values, -0.375, true)));
  });
}

// Equal numbers, whatever the sign of a zero.
static void expect_equal(complex a, complex b, int k) {
  EXPECT_EQ(a.re, b.re) << "bin " << k;
  EXPECT_EQ(a.im, b.im) << "bin " << k;
}

TEST(dft_codelets, keep_exact_what_needs_no_rounding) {
  for_each_codelet([](codelet f) {
    const int n = f.n;
    const auto rough = rough_numbers<complex>(n, n);
    // The first element alone reaches every bin unchanged.
    std::vector<complex> x(n);
    x[0] = rough[0];
    const auto constant = f(x);
    for (int k = 0; k < n; ++k) expect_equal(constant[k], rough[0], k);
    // The spectrum of real numbers is symmetric.
    for (int j = 0; j < n; ++j) x[j] = {rough[j].re, 0};
    const auto symmetric = f(x);
    for (int k = 0; k < n; ++k) expect_equal(symmetric[k], conjugate(symmetric[(n - k) % n]), k);
    // With every d-th element alone, the bins repeat after n/d, where d and n/d have no common factor.
    for (int d = 2; d < n; ++d) {
      if (n % d || std::gcd(d, n / d) > 1) continue;
      for (int j = 0; j < n; ++j) x[j] = j % d ? complex{} : rough[j];
      const auto periodic = f(x);
      for (int k = 0; k < n; ++k) expect_equal(periodic[k], periodic[k % (n / d)], k);
    }
    // Mirrored inputs give mirrored bins, except where twiddles come between two steps.
    if (n % 9 == 0 || n % 16 == 0 || n % 25 == 0 || n % 49 == 0) return;
    for (int j = 0; j < n; ++j) x[j] = rough[std::min(j, n - j)];
    const auto mirrored = f(x);
    for (int k = 1; k < n; ++k) expect_equal(mirrored[k], mirrored[n - k], k);
  });
}

} // namespace zelk::test

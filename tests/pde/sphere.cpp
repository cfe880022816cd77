// Parts of a sphere, with solutions that are known: the error falls by four when the grid doubles.
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <string>

#include "core/zelk_core_settings.h"
#include "tests/pde/api.h"
#include "tests/support/guarded.h"

using std::numbers::pi;
using zelk::test::guarded;

namespace {

// Solves problems on parts of a sphere whose solution is chosen beforehand, and measures the
// largest error on the grid. A part gives the angles, q and the expected status; function supplies
// the solution and, by differences, the right-hand side that belongs to it. error_of takes both
// through init, commit, solve and free, and the tests compare its results between grids,
// precisions and repeated rounds. The parts are used by index as well, so their order matters.
struct part {
  bool periodic;
  double phi_hi, theta_lo, theta_hi, q;
  int64_t status; // of the solve

  std::string name() const {
    return std::string(periodic ? "periodic" : "not periodic") + " theta " + std::to_string(theta_lo) + " to " +
           std::to_string(theta_hi) + " q " + std::to_string(q);
  }
};

// cos(theta) + sin(theta) cos(phi) / 2, made 0 at ends that are no poles; or sin(theta) sin(phi), which is 0 for phi =
// 0 and pi. What isn't known in closed form comes from small differences.
struct function {
  const part &p;
  double operator()(double phi, double theta) const {
    double u = p.periodic ? std::cos(theta) + 0.5 * std::sin(theta) * std::cos(phi) : std::sin(theta) * std::sin(phi);
    for (double end : {p.theta_lo, p.theta_hi}) {
      // Each end that is no pole adds a factor that is 0 there: a part from 0.5 to 2 gets two, one
      // from 0 to 2 gets one, and the whole sphere none.
      if (end > 1e-6 && end < pi - 1e-6) u *= std::cos(theta) - std::cos(end);
    }
    return u;
  }
  double right_hand_side(double phi, double theta) const {
    const function &u = *this;
    const double h = 1e-4, s = std::sin(theta);
    // Leaving early also avoids the divisions by s and s * s below.
    if (s < 1e-6) return 0; // the pole's own isn't used
    const double along = std::sin(theta + h / 2) * (u(phi, theta + h) - u(phi, theta)) -
                         std::sin(theta - h / 2) * (u(phi, theta) - u(phi, theta - h));
    const double across = u(phi + h, theta) - 2 * u(phi, theta) + u(phi - h, theta);
    // The equation is minus the Laplacian on the sphere plus q * u. Both differences still lack
    // their division by h * h, which is done here once.
    return -(along / s + across / (s * s)) / (h * h) + p.q * u(phi, theta);
  }
};

// Returns the largest difference from the known solution. With more rounds, the same problem is
// committed and solved again before the comparison.
template <class T> double error_of(const part &p, int64_t n, int rounds = 1) {
  using use = api<T>;
  const function u = {p};
  const int64_t np = n, nt = n, count = (np + 1) * (nt + 1);
  // For n = 32 this makes 33 * 33 = 1089 points and 80 + 32 + 11 = 123 parameters.
  guarded<T> f(count), params(5 * np / 2 + nt + 11);
  guarded<int64_t> ints(125);
  const T phi_lo = 0, phi_hi = T(p.phi_hi), theta_lo = T(p.theta_lo), theta_hi = T(p.theta_hi), q = T(p.q);
  int64_t status = 7;
  dfti_node *first = nullptr, *second = nullptr;
  (p.periodic ? use::init_p : use::init_np)(&phi_lo, &phi_hi, &theta_lo, &theta_hi, &np, &nt, &q, ints, params,
                                            &status);
  ints[1] = ints[2] = 0;
  auto at = [&](int64_t i, int64_t j, auto value) {
    return value(p.phi_hi * double(i) / double(np), p.theta_lo + (p.theta_hi - p.theta_lo) * double(j) / double(nt));
  };
  for (int round = 0; round < rounds; ++round) {
    // Mode 9 builds on the first round's commit: check_refusals shows a half sphere refusing it
    // without one.
    if (round) ints[0] = 9;
    for (int64_t j = 0; j <= nt; ++j) {
      for (int64_t i = 0; i <= np; ++i) {
        // Filled anew each round, because the solve has replaced it with the solution.
        f[i + j * (np + 1)] = T(at(i, j, [&](double phi, double theta) { return u.right_hand_side(phi, theta); }));
      }
    }
    if (p.periodic)
      use::commit_p(f, &first, &second, ints, params, &status);
    else
      use::commit_np(f, &first, ints, params, &status);
    // A negative q makes the first commit answer 1, and otherwise 0 is expected.
    EXPECT_EQ(status, p.q < 0 && !round) << p.name();
    if (p.periodic)
      use::solve_p(f, &first, &second, ints, params, &status);
    else
      use::solve_np(f, &first, ints, params, &status);
    EXPECT_EQ(status, p.status) << p.name();
    EXPECT_EQ(ints[0], p.status) << p.name();
  }
  double mean = 0, error = 0;
  auto for_points = [&](auto body) {
    for (int64_t j = 0; j <= nt; ++j) {
      for (int64_t i = 0; i <= np; ++i) body(double(f[i + j * (np + 1)]), at(i, j, u));
    }
  };
  // On a whole sphere with q = 0 any constant can be added to a solution. Status 1 marks that
  // case, and the known solution is shifted to a mean of 0 before comparing.
  if (p.status) for_points([&](double, double want) { mean += want / double(count); });
  for_points([&](double got, double want) {
    const double difference = std::abs(got - (want - mean));
    // std::max would drop a NaN, since comparisons with it are false, so it counts as a huge error
    // instead.
    error = std::max(error, std::isnan(difference) ? 1e9 : difference);
  });
  if (p.periodic)
    zelk_pdepl_avx2_free_sph_p(&first, &second, ints, &status);
  else
    zelk_pdepl_avx2_free_sph_np(&first, ints, &status);
  EXPECT_EQ(status, 0);
  return error;
}

// Only the first part, a whole periodic sphere with q = 0, expects status 1. Tests pick parts[1],
// the same with q = 1, and parts[10], the half from 0.5 to 2, so new entries belong at the end.
const part parts[] = {
    {true, 2 * pi, 0, pi, 0, 1},  {true, 2 * pi, 0, pi, 1, 0}, {true, 2 * pi, 0, 2, 0, 0},
    {true, 2 * pi, 0, 2, 1, 0},   {true, 2 * pi, 1, pi, 1, 0}, {true, 2 * pi, 0.5, 2, 0, 0},
    {true, 2 * pi, 0.5, 2, 1, 0}, {true, 2 * pi, 0, 2, -1, 0}, {false, pi, 0, pi, 0, 0},
    {false, pi, 0, pi, 1, 0},     {false, pi, 0.5, 2, 0, 0},   {false, pi, 0, 2, 1, 0},
    {true, 2 * pi, 0, pi, -1, 0}, {false, pi, 0, pi, -3, 0},
};

} // namespace

TEST(sphere, approaches_the_solution) {
  const int64_t live = zelk_core_live_blocks();
  for (const part &p : parts) {
    const double coarse = error_of<double>(p, 32), fine = error_of<double>(p, 64);
    EXPECT_LT(coarse, 0.03) << p.name();
    // Halving the step should divide the error by 4, and the bounds allow a tenth either way.
    EXPECT_GT(coarse / fine, 3.6) << p.name() << " " << coarse;
    EXPECT_LT(coarse / fine, 4.4) << p.name() << " " << coarse;
    EXPECT_NEAR(error_of<float>(p, 32), coarse, 2e-4) << p.name();
  }
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

TEST(sphere, shares_its_work_among_threads) {
  // From 32 to 512 the step shrinks 16 times and the error about 256 times, so 0.03 would become
  // roughly 0.00012.
  EXPECT_LT(error_of<double>(parts[1], 512), 1e-4);
  EXPECT_LT(error_of<double>(parts[10], 512), 1e-4);
}

// With fine steps a q of 1 adds little to the equations, but isn't nothing.
TEST(sphere, keeps_the_mean_on_fine_grids) { EXPECT_LT(error_of<float>(parts[1], 512), 1e-3); }

TEST(sphere, takes_another_right_hand_side) {
  for (const part &p : parts) {
    if (p.q != 1) continue;
    // Every round gets the same right-hand side, so three rounds must end where one does.
    EXPECT_NEAR(error_of<double>(p, 32, 3), error_of<double>(p, 32), 1e-12) << p.name();
  }
}

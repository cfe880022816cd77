/*
 * Solves Poisson's equation on a square with a known solution, then times the solver. The plate
 * owns all that the library needs between calls, and its constructor initializes, fills in the
 * right-hand side and commits, so that a plate is ready to be solved.
 */
#include <cmath>
#include <vector>

#include "examples/tour/tour.h"
#include "zelk_avx2/pde.h"

using namespace zelk::bench;

// -div grad u = f on the unit square, u = 0 around it.
struct plate {
  // n has to stay the first member, because the sizes of the vectors below are computed from it.
  int64_t n, ints[125] = {}, status = 0;
  std::vector<double> f, edge, params;
  dfti_node *handle = nullptr;

  explicit plate(int64_t size) : n(size), f((n + 1) * (n + 1)), edge(n + 1), params(5 * n / 2 + 8) {
    const double lo = 0, hi = 1, q = 0;
    zelk_pdepl_avx2_d_init_helmholtz_2d(&lo, &hi, &lo, &hi, &n, &n, "DDDD", &q, ints, params.data(), &status);
    for (int64_t j = 0; j <= n; ++j) {
      for (int64_t i = 0; i <= n; ++i) {
        f[i + j * (n + 1)] =
            2 * M_PI * M_PI * std::sin(M_PI * double(i) / double(n)) * std::sin(M_PI * double(j) / double(n));
      }
    }
    call(zelk_pdepl_avx2_d_commit_helmholtz_2d);
  }
  ~plate() { zelk_pdepl_avx2_free_helmholtz_2d(&handle, ints, &status); }
  // Commit and solve have the same signature, so both go through here. The one vector of zeros
  // serves as all four edges.
  void call(decltype(zelk_pdepl_avx2_d_helmholtz_2d) *step) {
    double *const v = edge.data();
    step(f.data(), v, v, v, v, &handle, ints, params.data(), &status);
  }
};

void tour_solvers() {
  plate p(1000);
  p.call(zelk_pdepl_avx2_d_helmholtz_2d);
  // The solver writes u over f. The solution is sin(pi x) sin(pi y), which is 1 in the middle, at
  // step 500 of 1000 both ways.
  show("a plate of 1000 x 1000 steps, in its middle", p.f[500 * 1001 + 500], 1, 1e-5);
  const double operations = 5 * 1e6 * std::log2(1000); // of the Fourier transforms in it
  show_race(
      "solving it", operations, "flop", [&] { p.call(zelk_pdepl_avx2_d_helmholtz_2d); },
      arithmetic_limit<double>(operations));
}

// Trigonometric transforms, and solves on boxes, against the Fourier transforms inside them.
#include <string>
#include <vector>

#include "bench/support/limits.h"
#include "core/zelk_core_dft.h"
#include "tests/pde/api.h"

namespace zelk::bench {

// Races trigonometric transforms and Helmholtz solves against bare Fourier transforms that run
// through the same handle as the routine itself. Both templates follow one order: init, commit,
// which is given the handle to set, the race, and free only after it, since the limit still uses
// the handle. The initialiser of `registered` adds all cases before main and binds sizes and kinds
// as arguments, so state carries no ranges.
template <class T> struct functions : api<T> {
  // Transforms in place. The callers pass zeros, which stay zeros whatever scaling the handle
  // applies, so the pair can be repeated without end.
  static void there_and_back(dfti_node **handle, T *data) {
    if constexpr (std::is_same_v<T, float>)
      zelk_dft_dfti_compute_forward_s(handle, data), zelk_dft_dfti_compute_backward_s(handle, data);
    else
      zelk_dft_dfti_compute_forward_d(handle, data), zelk_dft_dfti_compute_backward_d(handle, data);
  }
};

template <class T> static void transform(benchmark::State &state, int64_t n, int64_t type) {
  using use = functions<T>;
  // n intervals have n + 1 points, both ends included.
  std::vector<T> f(n + 1), zeros(n + 1), params(3 * n + 4);
  int64_t int_params[20], status;
  dfti_node *handle = nullptr;
  use::tt_init(&n, &type, int_params, params.data(), &status);
  use::tt_commit(f.data(), &handle, int_params, params.data(), &status);
  // Filled after commit, which is given f too, so nothing it may do there matters. The values run
  // from -3 to 3 and start again every 7 points.
  for (int64_t j = 0; j <= n; ++j) f[j] = T(j % 7 - 3);
  race(
      state, 2.0 * n,
      [&] {
        use::tt_forward(f.data(), &handle, int_params, params.data(), &status);
        use::tt_backward(f.data(), &handle, int_params, params.data(), &status);
      },
      [&] { use::there_and_back(&handle, zeros.data()); });
  zelk_pdett_avx2_free_trig_transform(&handle, int_params, &status);
}

// On one thread, with n intervals each way. Each line is transformed there and back, in three dimensions along two
// axes.
template <class T> static void solve(benchmark::State &state, int dimensions, int64_t n, const char *letters) {
  using use = functions<T>;
  const bool plane = dimensions == 2;
  // A plane has n + 1 lines along its one transformed axis; a box has (n + 1)² along each of two,
  // 33,282 for n = 128.
  const int64_t lines = plane ? n + 1 : 2 * (n + 1) * (n + 1);
  // sides is as large as a face of the box and stands for all boundary values at once. It is 0, as
  // is f, so the solution is 0 and f can be solved again and again.
  std::vector<T> f((n + 1) * (n + 1) * (plane ? 1 : n + 1)), sides((n + 1) * (n + 1)), params(7 * n + 20), line(n + 1);
  int64_t ints[125] = {}, status;
  dfti_node *x = nullptr, *y = nullptr;
  // With q = 1 the problem has a unique solution even where all sides are Neumann or periodic;
  // with q = 0 it would be fixed only up to a constant.
  const T lo = 0, hi = 1, q = 1, *const v = sides.data();
  if (plane) {
    use::init_2d(&lo, &hi, &lo, &hi, &n, &n, letters, &q, ints, params.data(), &status);
    ints[24] = 1;
    use::commit_2d(f.data(), v, v, v, v, &x, ints, params.data(), &status);
  } else {
    use::init_3d(&lo, &hi, &lo, &hi, &lo, &hi, &n, &n, &n, letters, &q, ints, params.data(), &status);
    ints[24] = 1;
    use::commit_3d(f.data(), v, v, v, v, v, v, &x, &y, ints, params.data(), &status);
  }
  race(
      state, 2.0 * double(n * lines),
      [&] {
        if (plane)
          use::solve_2d(f.data(), v, v, v, v, &x, ints, params.data(), &status);
        else
          use::solve_3d(f.data(), v, v, v, v, v, v, &x, &y, ints, params.data(), &status);
      },
      [&] {
        // Repeats the transforms of one solve without its other work. The handle of x serves both
        // axes of a box, because n is the same each way.
        for (int64_t i = 0; i < lines; ++i) {
          for (int part = 0; part < (*letters == 'P' ? 2 : 1); ++part) { // periodic lines have two halves
            use::there_and_back(&x, line.data());
          }
        }
      });
  if (plane)
    zelk_pdepl_avx2_free_helmholtz_2d(&x, ints, &status);
  else
    zelk_pdepl_avx2_free_helmholtz_3d(&x, &y, ints, &status);
}

static const int registered = [] {
  // The strings are literals, so the pointers bound to the benchmarks stay valid until these run.
  for (const char *letters : {"DDDDDD", "NNNNNN", "DNDNDN", "PPPPPP"}) {
    for (int64_t n : {1000, 1024}) {
      // Gives names such as d/plane DN/1000; the first pair of letters is enough, as it repeats
      // along the other axes.
      const std::string name = std::string("plane ") + letters[0] + letters[1] + "/" + std::to_string(n);
      add_race("d/" + name, 10, solve<double>, 2, n, letters);
      add_race("s/" + name, 10, solve<float>, 2, n, letters);
    }
    const std::string name = std::string("box ") + letters[0] + letters[1] + "/128";
    add_race("d/" + name, 10, solve<double>, 3, 128, letters);
    add_race("s/" + name, 10, solve<float>, 3, 128, letters);
  }
  for (int64_t type = 0; type < 6; ++type) {
    // Six types at four lengths, one of them odd, in two precisions make 48 cases.
    for (int64_t n : {64, 1000, 1024, 1001}) {
      const std::string name = "type " + std::to_string(type) + "/" + std::to_string(n);
      add_race("d/" + name, 20, transform<double>, n, type);
      add_race("s/" + name, 20, transform<float>, n, type);
    }
  }
  return 0;
}();

} // namespace zelk::bench

// Trigonometric transforms against the Fourier transforms inside them.
#include <string>
#include <vector>

#include "bench/support/limits.h"
#include "core/zelk_core_dft.h"
#include "zelk_avx2/pde.h"

namespace zelk::bench {

template <class T> struct functions;
#define FUNCTIONS(t, T)                                                                                                \
  template <> struct functions<T> {                                                                                    \
    static constexpr auto init = zelk_pdett_avx2_##t##_init_trig_transform;                                            \
    static constexpr auto commit = zelk_pdett_avx2_##t##_commit_trig_transform;                                        \
    static constexpr auto forward = zelk_pdett_avx2_##t##_forward_trig_transform;                                      \
    static constexpr auto backward = zelk_pdett_avx2_##t##_backward_trig_transform;                                    \
    static constexpr auto dft = zelk_dft_dfti_compute_forward_##t;                                                     \
    static constexpr auto inverse_dft = zelk_dft_dfti_compute_backward_##t;                                            \
  };
FUNCTIONS(d, double)
FUNCTIONS(s, float)

template <class T> static void transform(benchmark::State &state, int64_t n, int64_t type) {
  using use = functions<T>;
  std::vector<T> f(n + 1), zeros(n + 1), params(3 * n + 4);
  int64_t int_params[20], status;
  dfti_node *handle = nullptr;
  use::init(&n, &type, int_params, params.data(), &status);
  use::commit(f.data(), &handle, int_params, params.data(), &status);
  for (int64_t j = 0; j <= n; ++j) f[j] = T(j % 7 - 3);
  race(
      state, 2.0 * n,
      [&] {
        use::forward(f.data(), &handle, int_params, params.data(), &status);
        use::backward(f.data(), &handle, int_params, params.data(), &status);
      },
      [&] {
        use::dft(&handle, zeros.data());
        use::inverse_dft(&handle, zeros.data());
      });
  zelk_pdett_avx2_free_trig_transform(&handle, int_params, &status);
}

static const int registered = [] {
  for (int64_t type = 0; type < 6; ++type) {
    for (int64_t n : {64, 1000, 1024, 1001}) {
      const std::string name = "type " + std::to_string(type) + "/" + std::to_string(n);
      add_race("d/" + name, 20, transform<double>, n, type);
      add_race("s/" + name, 20, transform<float>, n, type);
    }
  }
  return 0;
}();

} // namespace zelk::bench

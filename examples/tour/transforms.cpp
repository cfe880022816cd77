/*
 * Transforms a cosine whose spectrum is known, then times two lengths against an arithmetic limit.
 * A small owner holds the library's spec for as long as transforms use it and releases it at the
 * end of its scope.
 */
#include <cmath>

#include "examples/tour/tour.h"
#include "kpx/kpx.h"

using namespace zelk;
using namespace zelk::bench;

// The forward transform of n interleaved numbers, unscaled.
struct transform {
  kpx_dft_spec<double> *spec = nullptr;
  int32_t work_size = 0;
  explicit transform(int n) {
    kpx_dft_create<double, kpx_data::interleaved>(&spec, n, KPX_SCALE_NONE, 0);
    // The size depends on the spec, so this has to follow its creation.
    kpx_dft_get_buf_size<double, kpx_data::interleaved>(spec, &work_size);
  }
  ~transform() { kpx_dft_free<double, kpx_data::interleaved>(spec); }
};

void tour_transforms() {
  const int n = 1000;
  double x[2 * n] = {}, y[2 * n];
  // Imaginary parts stay 0. The cosine splits evenly between bins 3 and 997, which gives each n /
  // 2 = 500.
  for (int j = 0; j < n; ++j) x[2 * j] = std::cos(2 * M_PI * 3 * j / n);
  const transform small(n);
  kpx_dft_c<double, kpx_dir::fwd>(x, y, small.spec, nullptr);
  show("three waves in 1000 points: bin 3", y[2 * 3], n / 2, 1e-9);
  show("and bin 4", y[2 * 4], 0, 1e-9);

  for (int length : {4096, 1000}) {
    const transform t(length);
    // work_size counts bytes: 20 of them become 20 / 8 + 1 = 3 doubles, so a remainder still fits.
    auto from = buffer<double>(2 * length), to = buffer<double>(2 * length), work = buffer<double>(t.work_size / 8 + 1);
    const double operations = 5 * length * std::log2(length);
    show_race(
        length == 4096 ? "transforms of 4096 points" : "transforms of 1000 points", operations, "flop",
        [&] { kpx_dft_c<double, kpx_dir::fwd>(from.get(), to.get(), t.spec, work.get()); },
        arithmetic_limit<double>(operations));
  }
}

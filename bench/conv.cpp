// Convolutions by tasks. Direct sums as a share of the fused multiply-adds per second; transforms as a share of the
// direct method's work that they spare, too.
#include "zelk_avx2/conv.h"
#include "bench/support/limits.h"

namespace zelk::bench {

template <class T> static void convolve(benchmark::State &state, int32_t mode, int32_t rank, int32_t nx, int32_t ny) {
  // `start` skips the outputs where y only partly overlaps x. With nx = 400 and ny = 3 it begins
  // at 2 and 398 outputs remain in each dimension. nx must be at least ny. The arrays have three
  // places, of which `rank` are meant.
  const int32_t x_size[] = {nx, nx, nx}, y_size[] = {ny, ny, ny}, start[] = {ny - 1, ny - 1, ny - 1};
  const int32_t z_size[] = {nx - ny + 1, nx - ny + 1, nx - ny + 1};
  double x_count = 1, y_count = 1, z_count = 1;
  for (int d = 0; d < rank; ++d) {
    x_count *= nx;
    y_count *= ny;
    z_count *= z_size[d];
  }
  auto x = buffer<T>(size_t(x_count)), y = buffer<T>(size_t(y_count)), z = buffer<T>(size_t(z_count));
  conv_task *task = nullptr;
  zelk_conv_avx2_newtask(&task, CONV_CONVOLUTION, 0, mode, is_complex<T> ? CONV_COMPLEX : CONV_REAL,
                         sizeof(real_of<T>) == 4 ? CONV_SINGLE : CONV_DOUBLE, rank, x_size, y_size, z_size);
  // Has to be set before the task runs, as the output is sized for full overlaps only.
  zelk_conv_avx2_edittask(task, CONV_SET_START, start);
  // The direct method's count, for transforms as well: each output sums y_count products. 20000
  // numbers with 3 taps make 19998 * 3 * 2 = 119988 real operations; complex elements need four
  // times as many. Transforms can therefore exceed the limit.
  const double operations = 2.0 * parts<T> * parts<T> * y_count * z_count;
  race(
      state, operations, [&] { zelk_conv_avx2_exec(task, x.get(), nullptr, y.get(), nullptr, z.get(), nullptr); },
      arithmetic_limit<real_of<T>>(operations));
  zelk_conv_avx2_deletetask(&task);
}

template <class T> static void add_all(const char *type) {
  // Names read like direct/single/rank2/400/5.
  const auto add = [=](const char *method, int32_t mode, int32_t rank, int32_t nx, int32_t ny) {
    const std::string name = std::string(method) + "/" + type + "/rank" + std::to_string(rank) + "/" +
                             std::to_string(nx) + "/" + std::to_string(ny);
    add_race(name, 15, convolve<T>, mode, rank, nx, ny);
  };
  for (const int32_t taps : {3, 8, 16, 32, 64, 100, 256, 1000}) add("direct", CONV_DIRECT, 1, 20000, taps);
  for (const int32_t mask : {3, 5, 7, 9, 15}) add("direct", CONV_DIRECT, 2, 400, mask);
  for (const int32_t mask : {3, 5}) add("direct", CONV_DIRECT, 3, 60, mask);
  // Long kernels only, where transforms have much direct work to spare.
  add("transforms", CONV_TRANSFORMS, 1, 100000, 1000);
  add("transforms", CONV_TRANSFORMS, 2, 500, 100);
  add("transforms", CONV_TRANSFORMS, 3, 60, 20);
}

static const bool added = [] {
  add_all<float>("single");
  add_all<double>("double");
  add_all<zelk_complex_float>("single complex");
  add_all<zelk_complex_double>("double complex");
  return true;
}();

} // namespace zelk::bench

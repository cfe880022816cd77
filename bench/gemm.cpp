// Matrix products against the fused multiply-adds that the processor can do in registers.
#include "zelk_avx2/gemm.h"
#include "bench/support/limits.h"

using namespace zelk;
using namespace zelk::bench;

template <class T> static void product(benchmark::State &state, const char *letters, void(*gemm) ZELK_GEMM_ARGS(T),
                                       int64_t m, int64_t n, int64_t k) {
  // A has m * k elements either way, but a transposed A is stored k by m, so its columns start k
  // apart; B likewise with n.
  const int64_t lda = letters[0] == 'N' ? m : k, ldb = letters[1] == 'N' ? k : n;
  auto a = buffer<T>(m * k, 0.5), b = buffer<T>(k * n, 0.25), c = buffer<T>(m * n), one = buffer<T>(1),
       zero = buffer<T>(1, 0);
  // parts enters squared because each part of one factor meets each part of the other, and each
  // such pair costs a multiplication and an addition.
  const double operations = 2.0 * m * n * k * parts<T> * parts<T>;
  // With beta zero, BLAS overwrites C, so one run does not build on the result of the last.
  race(
      state, operations,
      [&] { gemm(letters, letters + 1, &m, &n, &k, one.get(), a.get(), &lda, b.get(), &ldb, zero.get(), c.get(), &m); },
      arithmetic_limit<real_of<T>>(operations));
}

// Lets one benchmark argument stand for the three sizes that product takes.
template <class T> static void square(benchmark::State &state, const char *letters, void(*gemm) ZELK_GEMM_ARGS(T)) {
  const int64_t n = state.range(0);
  product<T>(state, letters, gemm, n, n, n);
}

// The letters are string literals, so the pointers handed to add_race are still good when the
// benchmark runs, long after this has returned.
template <class T> static void add(const char *type, void(*gemm) ZELK_GEMM_ARGS(T)) {
  for (const char *letters : {"NN", "TT"}) {
    const std::string name = std::string("gemm/") + type + "/" + letters;
    // A real product of order 4000 is 2 * 4000^3 = 128 billion operations, eight times that of
    // order 2000, so it is registered with 2 instead of 5.
    for (int64_t n : {4, 8, 16, 32, 64, 256, 1000, 1024, 2000, 2048, 4000})
      add_race(name, n < 4000 ? 5 : 2, square<T>, letters, gemm)->Arg(n);
  }
  const std::string name = std::string("gemm_flat/") + type + "/";
  // The sizes are bound here as m, n and k, so these races take no Arg. This one is a row of 1000
  // times a B of 1000 by 1000.
  add_race(name + "1x1000x1000", 5, product<T>, "NN", gemm, 1, 1000, 1000);
  add_race(name + "1x30x30", 5, product<T>, "NN", gemm, 1, 30, 30);
  // The long side is k, the one summed over, so the result is just 4 by n.
  for (const int64_t n : {4, 12, 40})
    add_race(name + "4x" + std::to_string(n) + "x100000", 5, product<T>, "NN", gemm, 4, n, 100000);
}

// Tall A, few columns: A comes from memory and is read once.
template <class T> static void thin(benchmark::State &state, const char *letters, void(*gemm) ZELK_GEMM_ARGS(T)) {
  // A has 10 million elements, 80 MB in double. With the n that add_thin registers, B has at most
  // 6000 and C at most 240000, so only A is counted as traffic. B is passed with k as its leading
  // dimension, so the second letter must be N.
  const int64_t n = state.range(0), m = 20000, k = 500, lda = *letters == 'N' ? m : k;
  auto a = buffer<T>(m * k, 0.5), b = buffer<T>(k * n, 0.25), c = buffer<T>(m * n), one = buffer<T>(1),
       zero = buffer<T>(1, 0);
  const double bytes = double(m) * k * sizeof(T);
  race(
      state, bytes,
      [&] { gemm(letters, letters + 1, &m, &n, &k, one.get(), a.get(), &lda, b.get(), &k, zero.get(), c.get(), &m); },
      traffic_limit(traffic::reading, bytes));
}

template <class T> static void add_thin(const char *type, void(*gemm) ZELK_GEMM_ARGS(T)) {
  for (const char *letters : {"NN", "TN"}) {
    const std::string name = std::string("gemm_thin/") + type + "/" + letters;
    for (int64_t n : {1, 2, 3, 5, 12}) add_race(name, 5, thin<T>, letters, gemm)->Arg(n);
  }
}

// Tiny complex matrices, added to C: the sizes that have a kernel of their own.
template <class T> static void tiny(benchmark::State &state, const char *letters, void(*gemm) ZELK_GEMM_ARGS(T)) {
  const int64_t n = state.range(0);
  auto a = buffer<T>(n * n, 0.5), b = buffer<T>(n * n, 0.25), c = buffer<T>(n * n);
  // alpha is a reference to one of the two constants, 1 or -1, picked by the second argument. beta
  // is one in both cases, so C is read as well and goes on accumulating from run to run.
  const T one = {1, 0}, other = {-1, 0}, &alpha = state.range(1) ? one : other;
  const double operations = 8.0 * n * n * n;
  race(
      state, operations,
      [&] { gemm(letters, letters + 1, &n, &n, &n, &alpha, a.get(), &n, b.get(), &n, &one, c.get(), &n); },
      arithmetic_limit<real_of<T>>(operations));
}

template <class T> static void add_tiny(const char *type, void(*gemm) ZELK_GEMM_ARGS(T)) {
  for (const char *letters : {"NN", "CT"}) {
    const std::string name = std::string("gemm_tiny/") + type + "/" + letters;
    for (int64_t n : {3, 4, 6, 8, 10})
      for (int64_t alpha_one : {1, 0}) add_race(name, 5, tiny<T>, letters, gemm)->Args({n, alpha_one});
  }
}

// A real matrix times a complex one.
template <class R, class T>
static void mixed(benchmark::State &state, const char *letters, void(*gemm) ZELK_GEMM_MIXED_ARGS(R, T)) {
  // The matrices are square, so n is the leading dimension whatever the letters are.
  const int64_t n = state.range(0);
  auto a = buffer<R>(n * n, 0.5);
  auto b = buffer<T>(n * n, 0.25), c = buffer<T>(n * n);
  const T one = {1, 0}, zero = {0, 0};
  // A real number times a complex one, added to a sum, takes 2 multiplications and 2 additions,
  // half of what tiny counts.
  const double operations = 4.0 * n * n * n;
  race(
      state, operations,
      [&] { gemm(letters, letters + 1, &n, &n, &n, &one, a.get(), &n, b.get(), &n, &zero, c.get(), &n); },
      arithmetic_limit<R>(operations));
}

// A column times a row, added to a C of 32 KB or of 128 MB, or stored there.
template <class T> static void outer(benchmark::State &state, void(*gemmger) ZELK_GEMMGER_ARGS(T)) {
  // n follows from m so that C keeps its size in bytes. For float, m = 60 gives 8192 / 60 = 136
  // columns; for double, m = 2000 gives 16777216 / 2000 = 8388.
  const int64_t m = state.range(0), n = (m < 1000 ? 32 << 10 : 128 << 20) / sizeof(T) / m, stride = state.range(1);
  // The scalars start as zero and only their first real number is set below, so that complex ones
  // have no imaginary part.
  auto x = buffer<T>(m * stride), y = buffer<T>(n), c = buffer<T>(m * n), one = buffer<T>(1, 0), beta = buffer<T>(1, 0);
  reinterpret_cast<real_of<T> *>(one.get())[0] = 1;
  reinterpret_cast<real_of<T> *>(beta.get())[0] = state.range(2);
  // Each element of C is loaded and written back. The count is the same for beta 0, so those runs
  // can be compared with the others.
  const double bytes = double(m) * n * sizeof(T) * 2;
  const int64_t step = 1;
  race(
      state, bytes,
      [&] { gemmger("N", "N", &m, &n, one.get(), x.get(), &stride, y.get(), &step, beta.get(), c.get(), &m); },
      traffic_limit(traffic::updating, bytes));
}

template <class T> static void add_outer(const char *type, void(*gemmger) ZELK_GEMMGER_ARGS(T)) {
  // The stride spreads out the elements of x only; y is dense in these runs.
  for (const int64_t m : {60, 2000, 10000})
    for (const int64_t stride : {1, 30})
      for (const int64_t beta : {0, 1, 2})
        add_race(std::string("gemmger/") + type, 5, outer<T>, gemmger)->Args({m, stride, beta});
}

[[maybe_unused]] static const bool added = [] {
  add<float>("s", zelk_blas_avx2_xsgemm);
  add<double>("d", zelk_blas_avx2_xdgemm);
  add<zelk_complex_float>("c", zelk_blas_avx2_xcgemm);
  add<zelk_complex_double>("z", zelk_blas_avx2_xzgemm);
  // These go through square and are charged the full count of a complex product, so
  // multiplications saved by the method show up as a higher share.
  for (const int64_t n : {500, 2000}) {
    add_race("gemm3m/c/NN", 5, square<zelk_complex_float>, "NN", zelk_blas_avx2_xcgemm3m)->Arg(n);
    add_race("gemm3m/z/NN", 5, square<zelk_complex_double>, "NN", zelk_blas_avx2_xzgemm3m)->Arg(n);
  }
  // The second letter applies to the complex matrix, so NC is the case that conjugates.
  for (const char *letters : {"NN", "TN", "TT", "NC"}) {
    for (const int64_t n : {3, 8, 64, 1000}) {
      const std::string name = std::string("/") + letters;
      add_race("gemm_mixed/sc" + name, 5, mixed<float, zelk_complex_float>, letters, zelk_blas_avx2_xscgemm)->Arg(n);
      add_race("gemm_mixed/dz" + name, 5, mixed<double, zelk_complex_double>, letters, zelk_blas_avx2_xdzgemm)->Arg(n);
    }
  }
  add_thin<float>("s", zelk_blas_avx2_xsgemm);
  add_thin<double>("d", zelk_blas_avx2_xdgemm);
  add_tiny<zelk_complex_float>("c", zelk_blas_avx2_xcgemm);
  add_tiny<zelk_complex_double>("z", zelk_blas_avx2_xzgemm);
  add_outer<float>("s", zelk_blas_avx2_xsgemmger);
  add_outer<double>("d", zelk_blas_avx2_xdgemmger);
  add_outer<zelk_complex_float>("c", zelk_blas_avx2_xcgemmger);
  add_outer<zelk_complex_double>("z", zelk_blas_avx2_xzgemmger);
  return true;
}();

// Level-1 BLAS against the traffic that it must cause: in a short call (512 bytes), in the first cache (16 KB) and
// beyond all caches.
#include "zelk_avx2/level1.h"
#include "bench/support/limits.h"

using namespace zelk;
using namespace zelk::bench;

// Races vector kernels at stride 1, whose arguments all go by address, which is why the stride is
// an object. Each template turns state.range(0), the bytes of its vectors together, into a length,
// fills the vectors once, and gives race the bytes that a call moves along with a limit for the
// same kind of traffic. The initialiser of `added` registers each kernel before main, through add,
// with the same three sizes.
static const int64_t unit = 1;

// x is 0, so y keeps its values however often the kernel runs, while alpha is neither 0 nor 1 and
// invites no shortcut.
template <class T> static void axpy(benchmark::State &state, void(*kernel) ZELK_AXPY_ARGS(T)) {
  // Both vectors share the size: 512 bytes of float make n = 64, and 3 * 64 * 4 = 768 bytes of
  // traffic.
  const int64_t n = state.range(0) / (2 * sizeof(T));
  auto x = buffer<T>(n, 0), y = buffer<T>(n), alpha = buffer<T>(1, 0.5);
  const double bytes = 3.0 * n * sizeof(T); // x read, y read and written
  race(
      state, bytes, [&] { kernel(&n, alpha.get(), x.get(), &unit, y.get(), &unit); },
      traffic_limit(traffic::updating, bytes));
}

// A is the type of the factor, T that of the vector.
template <class A, class T> static void scal(benchmark::State &state, void(*kernel) ZELK_SCAL_ARGS(A, T)) {
  const int64_t n = state.range(0) / sizeof(T);
  // Twice the square of this number is about 0.9999998, so a complex factor with it in both parts
  // has a magnitude just below 1 and the vector does not grow.
  auto x = buffer<T>(n), alpha = buffer<A>(1, 0.7071067);
  // Each element is read and written back in place, hence 2 n.
  const double bytes = 2.0 * n * sizeof(T);
  race(
      state, bytes, [&] { kernel(&n, alpha.get(), x.get(), &unit); }, traffic_limit(traffic::updating, bytes));
}

template <class T> static void copy(benchmark::State &state, void(*kernel) ZELK_COPY_ARGS(T)) {
  const int64_t n = state.range(0) / (2 * sizeof(T));
  auto x = buffer<T>(n), y = buffer<T>(n);
  // One read of x and one write of y for each element.
  const double bytes = 2.0 * n * sizeof(T);
  race(
      state, bytes, [&] { kernel(&n, x.get(), &unit, y.get(), &unit); }, traffic_limit(traffic::copying, bytes));
}

// R may be wider than T: dot/ds takes float vectors and returns a double.
template <class R, class T> static void dot(benchmark::State &state, R(*kernel) ZELK_DOT_ARGS(T)) {
  const int64_t n = state.range(0) / (2 * sizeof(T));
  auto x = buffer<T>(n), y = buffer<T>(n);
  const double bytes = 2.0 * n * sizeof(T);
  // The result comes back by value, and DoNotOptimize counts as its use.
  race(
      state, bytes, [&] { benchmark::DoNotOptimize(kernel(&n, x.get(), &unit, y.get(), &unit)); },
      traffic_limit(traffic::reading, bytes));
}

// Complex results go through a pointer in front of the other arguments; that single element is
// left out of the traffic.
template <class T> static void complex_dot(benchmark::State &state, void(*kernel) ZELK_COMPLEX_DOT_ARGS(T)) {
  const int64_t n = state.range(0) / (2 * sizeof(T));
  auto x = buffer<T>(n), y = buffer<T>(n), result = buffer<T>(1);
  const double bytes = 2.0 * n * sizeof(T);
  race(
      state, bytes, [&] { kernel(result.get(), &n, x.get(), &unit, y.get(), &unit); },
      traffic_limit(traffic::reading, bytes));
}

// Norms, sums of magnitudes and searches read one vector.
template <class R, class T> static void norm(benchmark::State &state, R(*kernel) ZELK_NORM_ARGS(T)) {
  // The one vector gets the whole size: 16 KB of float are 4096 elements, not 2048 as in dot.
  const int64_t n = state.range(0) / sizeof(T);
  auto x = buffer<T>(n);
  const double bytes = double(n) * sizeof(T);
  race(
      state, bytes, [&] { benchmark::DoNotOptimize(kernel(&n, x.get(), &unit)); },
      traffic_limit(traffic::reading, bytes));
}

// kernel must have just the pointer type that run takes, since add_race passes it on.
template <class Run, class Kernel> static void add(const char *name, Run run, Kernel kernel) {
  add_race(name, 12, run, kernel)->Arg(512)->Arg(16 << 10)->Arg(256 << 20);
}

[[maybe_unused]] static const bool added = [] {
  using c = zelk_complex_float;
  using z = zelk_complex_double;
  // The element type is spelled out because add deduces Run from a finished function and cannot
  // choose an instance of a template.
  add("axpy/s", axpy<float>, zelk_blas_avx2_xsaxpy);
  add("axpy/d", axpy<double>, zelk_blas_avx2_xdaxpy);
  add("axpy/c", axpy<c>, zelk_blas_avx2_xcaxpy);
  add("axpy/z", axpy<z>, zelk_blas_avx2_xzaxpy);
  add("scal/s", scal<float, float>, zelk_blas_avx2_xsscal);
  add("scal/d", scal<double, double>, zelk_blas_avx2_xdscal);
  add("scal/c", scal<c, c>, zelk_blas_avx2_xcscal);
  add("scal/z", scal<z, z>, zelk_blas_avx2_xzscal);
  add("copy/s", copy<float>, zelk_blas_avx2_xscopy);
  add("copy/z", copy<z>, zelk_blas_avx2_xzcopy);
  add("dot/s", dot<float, float>, zelk_blas_avx2_xsdot);
  add("dot/d", dot<double, double>, zelk_blas_avx2_xddot);
  add("dot/ds", dot<double, float>, zelk_blas_avx2_xdsdot);
  add("dotc/c", complex_dot<c>, zelk_blas_avx2_xcdotc);
  add("dotc/z", complex_dot<z>, zelk_blas_avx2_xzdotc);
  add("nrm2/s", norm<float, float>, zelk_blas_avx2_xsnrm2);
  add("nrm2/c", norm<float, c>, zelk_blas_avx2_xscnrm2);
  add("nrm2/d", norm<double, double>, zelk_blas_avx2_xdnrm2);
  add("asum/s", norm<float, float>, zelk_blas_avx2_xsasum);
  add("asum/d", norm<double, double>, zelk_blas_avx2_xdasum);
  // A search returns a place, so its R is int64_t whatever the elements are.
  add("amax/s", norm<int64_t, float>, zelk_blas_avx2_xisamax);
  add("amax/z", norm<int64_t, z>, zelk_blas_avx2_xizamax);
  return true;
}();

// Level-2 BLAS against the traffic that its matrices cause: in the first cache (16 KB), the second one (256 KB) and
// beyond all caches.
#include "zelk_avx2/level2.h"

#include <cmath>

#include "bench/support/limits.h"

using namespace zelk;
using namespace zelk::bench;

// Races matrix-vector kernels at stride 1 on one square matrix whose size in bytes comes from
// state.range(0). Each template builds its operands once, then calls the kernel on them
// repeatedly, so that results pile up in x, y or a; the small fill values keep them from growing
// fast. Kernels that touch one triangle either run on both or count half the matrix. RUN registers
// a template with a kernel at three sizes.
static const int64_t unit = 1;

// A square matrix of so many bytes, small numbers, and 1.
template <class T> struct operands {
  // Must stay the first member: the initialisers of the buffers and of bytes read it.
  int64_t n;
  std::shared_ptr<T> a, x, y, one;
  double bytes;
  // The root is cut to a whole number and bytes is taken from the result: 16 KB of double give a
  // root of 45.25, so n = 45 and 45 * 45 * 8 = 16,200 bytes.
  explicit operands(benchmark::State &state)
      : n(std::sqrt(double(state.range(0)) / sizeof(T))), a(buffer<T>(n * n, 1e-4)), x(buffer<T>(n, 1e-4)),
        y(buffer<T>(n, 1e-4)), one(buffer<T>(1)), bytes(double(n) * n * sizeof(T)) {
    // Clears the imaginary part, so that the scalar is 1 + 0i. For real types the buffer has no
    // second element, and the test keeps the write away from it.
    if (is_complex<T>) reinterpret_cast<real_of<T> *>(one.get())[1] = 0;
  }
};

template <class T> static void gemv(benchmark::State &state, char trans, void(*kernel) ZELK_GEMV_ARGS(T, T)) {
  // const covers the pointers only; kernels still write to the buffers behind them.
  const operands<T> o(state);
  race(
      state, o.bytes,
      [&] {
        // one is both alpha and beta, so y gains A x with each call: about 64 * 1e-4 * 1e-4 =
        // 6.4e-7 an element for n = 64. As A is square, x and y fit either value of trans.
        kernel(&trans, &o.n, &o.n, o.one.get(), o.a.get(), &o.n, o.x.get(), &unit, o.one.get(), o.y.get(), &unit);
      },
      traffic_limit(traffic::reading, o.bytes));
}

// Both triangles of A, one after the other: the upper and the lower one take different loops.
template <class T> static void symv(benchmark::State &state, void(*kernel) ZELK_SYMV_ARGS(T)) {
  const operands<T> o(state);
  race(
      state, o.bytes,
      [&] {
        // Each call reads one triangle, about half of the matrix, and the two together make up
        // o.bytes.
        for (const char *uplo : {"U", "L"})
          kernel(uplo, &o.n, o.one.get(), o.a.get(), &o.n, o.x.get(), &unit, o.one.get(), o.y.get(), &unit);
      },
      traffic_limit(traffic::reading, o.bytes));
}

// Products and solves have the same parameters, so this serves trmv and trsv alike.
template <class T> static void triangular(benchmark::State &state, char trans, void(*kernel) ZELK_TRMV_ARGS(T)) {
  const operands<T> o(state);
  race(
      state, o.bytes,
      [&] { // each its own vector, which grows slowly then
        // The last "U" declares a unit diagonal, which is not read. A solve that divided by the
        // stored 1e-4 would multiply x by 10,000 in each call and soon overflow.
        kernel("U", &trans, "U", &o.n, o.a.get(), &o.n, o.x.get(), &unit);
        kernel("L", &trans, "U", &o.n, o.a.get(), &o.n, o.y.get(), &unit);
      },
      traffic_limit(traffic::reading, o.bytes));
}

template <class T> static void ger(benchmark::State &state, void(*kernel) ZELK_GER_ARGS(T)) {
  const operands<T> o(state);
  // Every element of A is read and written, hence twice the bytes. It grows by only 1e-4 * 1e-4 =
  // 1e-8 a call.
  race(
      state, 2 * o.bytes, [&] { kernel(&o.n, &o.n, o.one.get(), o.x.get(), &unit, o.y.get(), &unit, o.a.get(), &o.n); },
      traffic_limit(traffic::updating, 2 * o.bytes));
}

template <class T> static void syr(benchmark::State &state, char uplo, void(*kernel) ZELK_SYR_ARGS(real_of<T>, T)) {
  const operands<T> o(state);
  // The Hermitian update takes a real alpha even for complex elements, so o.one, which is a T,
  // does not fit.
  const real_of<T> one = 1;
  // Half of the matrix read and written again makes o.bytes once.
  race(
      state, o.bytes, [&] { kernel(&uplo, &o.n, &one, o.x.get(), &unit, o.a.get(), &o.n); },
      traffic_limit(traffic::updating, o.bytes));
}

// Both products go into A in one update, so the traffic is that of syr. Here alpha is a T.
template <class T> static void syr2(benchmark::State &state, char uplo, void(*kernel) ZELK_SYR2_ARGS(T)) {
  const operands<T> o(state);
  race(
      state, o.bytes, [&] { kernel(&uplo, &o.n, o.one.get(), o.x.get(), &unit, o.y.get(), &unit, o.a.get(), &o.n); },
      traffic_limit(traffic::updating, o.bytes));
}

// What follows letter goes to the template after its state. letter may be empty, and the name is
// then name alone. The caller adds the semicolon. With manual time the library counts what the
// body reports, not its own clock.
#define RUN(run, name, letter, ...)                                                                                    \
  BENCHMARK_CAPTURE(run, name##letter, __VA_ARGS__)                                                                    \
      ->Arg(16 << 10)                                                                                                  \
      ->Arg(256 << 10)                                                                                                 \
      ->Arg(128 << 20)                                                                                                 \
      ->UseManualTime()                                                                                                \
      ->Iterations(12)
RUN(gemv, s, N, 'N', zelk_blas_avx2_xsgemv);
RUN(gemv, d, N, 'N', zelk_blas_avx2_xdgemv);
RUN(gemv, c, N, 'N', zelk_blas_avx2_xcgemv);
RUN(gemv, z, N, 'N', zelk_blas_avx2_xzgemv);
RUN(gemv, s, T, 'T', zelk_blas_avx2_xsgemv);
RUN(gemv, d, T, 'T', zelk_blas_avx2_xdgemv);
RUN(gemv, c, T, 'T', zelk_blas_avx2_xcgemv);
RUN(gemv, z, T, 'T', zelk_blas_avx2_xzgemv);
// The small cases all have order 16: 1 KB of float, 2 KB of double and 4 KB of complex double each
// hold 256 elements.
BENCHMARK_CAPTURE(gemv, small_sN, 'N', zelk_blas_avx2_xsgemv)->Arg(1 << 10)->UseManualTime()->Iterations(12);
BENCHMARK_CAPTURE(gemv, small_sT, 'T', zelk_blas_avx2_xsgemv)->Arg(1 << 10)->UseManualTime()->Iterations(12);
BENCHMARK_CAPTURE(gemv, small_dN, 'N', zelk_blas_avx2_xdgemv)->Arg(2 << 10)->UseManualTime()->Iterations(12);
BENCHMARK_CAPTURE(gemv, small_dT, 'T', zelk_blas_avx2_xdgemv)->Arg(2 << 10)->UseManualTime()->Iterations(12);
BENCHMARK_CAPTURE(gemv, small_zN, 'N', zelk_blas_avx2_xzgemv)->Arg(4 << 10)->UseManualTime()->Iterations(12);
RUN(symv, s, , zelk_blas_avx2_xssymv);
RUN(symv, d, , zelk_blas_avx2_xdsymv);
// Complex types run the Hermitian kernels, whose parameters match those of symv.
RUN(symv, c, , zelk_blas_avx2_xchemv);
RUN(symv, z, , zelk_blas_avx2_xzhemv);
RUN(triangular, strmv, N, 'N', zelk_blas_avx2_xstrmv);
RUN(triangular, dtrmv, N, 'N', zelk_blas_avx2_xdtrmv);
RUN(triangular, ctrmv, N, 'N', zelk_blas_avx2_xctrmv);
RUN(triangular, ztrmv, N, 'N', zelk_blas_avx2_xztrmv);
RUN(triangular, strmv, T, 'T', zelk_blas_avx2_xstrmv);
RUN(triangular, dtrmv, T, 'T', zelk_blas_avx2_xdtrmv);
RUN(triangular, ctrmv, T, 'T', zelk_blas_avx2_xctrmv);
RUN(triangular, ztrmv, T, 'T', zelk_blas_avx2_xztrmv);
// From here on the same template runs solves.
RUN(triangular, strsv, N, 'N', zelk_blas_avx2_xstrsv);
RUN(triangular, dtrsv, N, 'N', zelk_blas_avx2_xdtrsv);
RUN(triangular, ctrsv, N, 'N', zelk_blas_avx2_xctrsv);
RUN(triangular, ztrsv, N, 'N', zelk_blas_avx2_xztrsv);
RUN(triangular, dtrsv, T, 'T', zelk_blas_avx2_xdtrsv);
RUN(ger, s, , zelk_blas_avx2_xsger);
RUN(ger, d, , zelk_blas_avx2_xdger);
RUN(ger, c, , zelk_blas_avx2_xcgeru);
RUN(ger, z, , zelk_blas_avx2_xzgeru);
// Each type takes one triangle, and the types take turns, so both loops are covered.
RUN(syr, s, U, 'U', zelk_blas_avx2_xssyr);
RUN(syr, d, L, 'L', zelk_blas_avx2_xdsyr);
RUN(syr, c, U, 'U', zelk_blas_avx2_xcher);
RUN(syr, z, L, 'L', zelk_blas_avx2_xzher);
RUN(syr2, s, L, 'L', zelk_blas_avx2_xssyr2);
RUN(syr2, d, U, 'U', zelk_blas_avx2_xdsyr2);
RUN(syr2, c, U, 'U', zelk_blas_avx2_xcher2);
RUN(syr2, z, L, 'L', zelk_blas_avx2_xzher2);

// Band routines against the traffic that their matrices cause, with 5, 33 and 257 diagonals: in the second cache
// (256 KB) and beyond all caches. Matrices of few rows would be mostly corners, which nobody reads.
#include "bench/support/limits.h"
#include "zelk_avx2/level2.h"

using namespace zelk;
using namespace zelk::bench;

// Races band kernels at stride 1. A band_case turns the two arguments of the benchmark, bytes and
// diagonals, into a matrix in band storage, with one row for each diagonal and one column for each
// column of the matrix. gbmv splits the diagonals evenly around the main one, while sbmv and
// triangle put all but one above it. x is 0, so repeated calls leave the vectors as they were.
// SIZES and FOUR register the templates.
static const int64_t unit = 1;

template <class T> struct band_case {
  // diagonals is the leading dimension as well. The order of the members matters: k and n are
  // computed from diagonals, and the buffers from n.
  int64_t diagonals, k, n;
  double bytes;
  std::shared_ptr<T> a, x, y, one;
  // 256 KB of float with 5 diagonals make 262,144 / 20 = 13,107 rows, and bytes is computed anew
  // from that as 262,140.
  explicit band_case(benchmark::State &state)
      : diagonals(state.range(1)), k(diagonals - 1), n(state.range(0) / (diagonals * sizeof(T))),
        bytes(double(n) * diagonals * sizeof(T)), a(buffer<T>(n * diagonals, 1e-3)), x(buffer<T>(n, 0)),
        y(buffer<T>(n)), one(buffer<T>(1)) {
    // Leaves 1 + 0i in a complex scalar; a real one has no second element to clear.
    if (is_complex<T>) reinterpret_cast<real_of<T> *>(one.get())[1] = 0;
  }
};

template <class T> static void gbmv(benchmark::State &state, char trans, void(*kernel) ZELK_GBMV_ARGS(T)) {
  const band_case<T> c(state);
  // The count of diagonals must be odd: 33 give k = 32 and 16 on each side, and 16 + 1 + 16 fill
  // the storage. An even count would leave a row unused.
  const int64_t half = c.k / 2;
  race(
      state, c.bytes,
      [&] {
        kernel(&trans, &c.n, &c.n, &half, &half, c.one.get(), c.a.get(), &c.diagonals, c.x.get(), &unit, c.one.get(),
               c.y.get(), &unit);
      },
      traffic_limit(traffic::reading, c.bytes));
}

template <class T> static void sbmv(benchmark::State &state, char uplo, void(*kernel) ZELK_SBMV_ARGS(T)) {
  // Elements off the main diagonal serve two products, but are stored and counted once.
  const band_case<T> c(state);
  race(
      state, c.bytes,
      [&] {
        kernel(&uplo, &c.n, &c.k, c.one.get(), c.a.get(), &c.diagonals, c.x.get(), &unit, c.one.get(), c.y.get(),
               &unit);
      },
      traffic_limit(traffic::reading, c.bytes));
}

// x is 0 and stays so.
template <class T> static void triangle(benchmark::State &state, char trans, void(*kernel) ZELK_TBMV_ARGS(T)) {
  const band_case<T> c(state);
  // "N" has the main diagonal read too, so the whole storage counts. A solve divides by its 1e-3,
  // which only a zero x survives unchanged.
  race(
      state, c.bytes, [&] { kernel("U", &trans, "N", &c.n, &c.k, c.a.get(), &c.diagonals, c.x.get(), &unit); },
      traffic_limit(traffic::reading, c.bytes));
}

// Follows a BENCHMARK_CAPTURE directly and continues its expression. 257 diagonals appear only
// with the large size: 256 KB of double would hold 127 rows, fewer than there are diagonals.
#define SIZES                                                                                                          \
  ->Args({256 << 10, 5})                                                                                               \
      ->Args({256 << 10, 33})                                                                                          \
      ->Args({128 << 20, 5})                                                                                           \
      ->Args({128 << 20, 33})                                                                                          \
      ->Args({128 << 20, 257})                                                                                         \
      ->UseManualTime()
// run is the template and name the end of the kernel's name. #letter[0] turns the bare N into the
// character 'N'. The semicolons are inside, so uses need none.
#define FOUR(run, name, letter, s, d, c, z)                                                                            \
  BENCHMARK_CAPTURE(run, s##_##letter, #letter[0], zelk_blas_avx2_##s##name) SIZES;                                    \
  BENCHMARK_CAPTURE(run, d##_##letter, #letter[0], zelk_blas_avx2_##d##name) SIZES;                                    \
  BENCHMARK_CAPTURE(run, c##_##letter, #letter[0], zelk_blas_avx2_##c##name) SIZES;                                    \
  BENCHMARK_CAPTURE(run, z##_##letter, #letter[0], zelk_blas_avx2_##z##name) SIZES;
FOUR(gbmv, gbmv, N, s, d, c, z)
FOUR(gbmv, gbmv, T, s, d, c, z)
BENCHMARK_CAPTURE(sbmv, s, 'U', zelk_blas_avx2_ssbmv) SIZES;
BENCHMARK_CAPTURE(sbmv, d, 'U', zelk_blas_avx2_dsbmv) SIZES;
// Written out one by one, as the complex kernels end in hbmv and the real ones in sbmv, and FOUR
// takes a single ending.
BENCHMARK_CAPTURE(sbmv, c, 'U', zelk_blas_avx2_chbmv) SIZES;
BENCHMARK_CAPTURE(sbmv, z, 'U', zelk_blas_avx2_zhbmv) SIZES;
FOUR(triangle, tbmv, N, s, d, c, z)
FOUR(triangle, tbmv, T, s, d, c, z)
FOUR(triangle, tbsv, N, s, d, c, z)
FOUR(triangle, tbsv, T, s, d, c, z)

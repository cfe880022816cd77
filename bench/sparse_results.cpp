// Sparse results and conversions against the copying of their operands and results, each byte counted once. Two sizes:
// within the caches, and beyond them.
#include "bench/support/limits.h"
#include "zelk_avx2/spblas_arith.h"
#include "zelk_avx2/spblas_convert.h"

using namespace zelk;
using namespace zelk::bench;

// The kernels take their scalars by address, so these constants need names.
static const int32_t per_row = 10, zero = 0, one = 1;

// A square one-based band: every row holds ten entries around its diagonal, two columns apart.
struct matrix {
  // For an operand this is the number of entries. For a result it is the room in values and
  // columns, and most kernels here get its address as the limit.
  int32_t n, count;
  std::shared_ptr<double> values;
  std::shared_ptr<int32_t> columns, starts;

  // buffer fills its memory with 1, so every value is 1 and starts[0] already holds the one-based
  // first position, which the constructor below never sets. The pointers stay writable in a const
  // matrix, so results can be const too.
  matrix(int32_t n, int32_t room)
      : n(n), count(room), values(buffer<double>(room)), columns(buffer<int32_t>(room)),
        starts(buffer<int32_t>(n + 1)) {}
  explicit matrix(int32_t n) : matrix(n, n * per_row) {
    for (int32_t i = 0; i < n; ++i) {
      // Row 50 gets first = 40 and the one-based columns 41, 43 to 59, with its diagonal 51 among
      // them. Clamping keeps the rows at both ends at ten entries; it needs n of at least 20, or
      // the bounds would cross.
      const int32_t first = std::clamp(i - per_row, 0, n - 2 * per_row);
      for (int32_t k = 0; k < per_row; ++k) columns.get()[i * per_row + k] = first + 2 * k + 1;
      starts.get()[i + 1] = (i + 1) * per_row + 1;
    }
  }
  // 8 bytes of value and 4 of column per entry, and 4 of row start per row: 248,000 bytes for 2000
  // rows, 124 MB for a million.
  double bytes() const { return 12.0 * count + 4.0 * n; }
};

static void multiply(benchmark::State &state) {
  // An inner row reaches from 10 columns before its diagonal to 8 after, in twos. In the product
  // that becomes 20 before to 16 after, 19 entries, so room for 40 a row is enough.
  const matrix a(state.range(0)), c(a.n, 4 * a.count);
  const int32_t request = 0;
  int32_t info;
  const auto run = [&] {
    zelk_spblas_lp64_avx2_dmcsr_notr(&one, &a.n, &a.n, &request, &zero, a.values.get(), a.columns.get(), a.starts.get(),
                                     a.values.get(), a.columns.get(), a.starts.get(), c.values.get(), c.columns.get(),
                                     c.starts.get(), &c.count, &zero, &zero, &info);
  };
  // The size of the result is known only after a product: until then all its starts are 1. This
  // call comes before the bytes are computed, and isn't timed.
  run();
  // The last row start gives the number of entries in the result, to within one.
  const double bytes = 2 * a.bytes() + 12.0 * c.starts.get()[a.n] + 4.0 * a.n;
  race(state, bytes, run, traffic_limit(traffic::copying, bytes));
}

static void add(benchmark::State &state) {
  // Both operands are the same matrix, so the sum has the same pattern and needs no more room than
  // one of them.
  const matrix a(state.range(0)), c(a.n, a.count);
  const double beta = 0.5;
  int32_t info;
  race(
      state, 3 * a.bytes(),
      [&] {
        zelk_spblas_lp64_avx2_dmcsradd_notr(&one, &a.n, &zero, &zero, a.values.get(), a.columns.get(), a.starts.get(),
                                            &beta, a.values.get(), a.columns.get(), a.starts.get(), c.values.get(),
                                            c.columns.get(), c.starts.get(), &c.count, &info);
      },
      traffic_limit(traffic::copying, 3 * a.bytes()));
}

// With a transposed operand, in blocks of so many rows of the result: time shouldn't grow with their number.
static void add_transposed(benchmark::State &state) {
  // Transposing mirrors the pattern, so the sum can have more entries than an operand, but no more
  // than both together.
  const matrix a(100'000), c(a.n, 2 * a.count);
  const double beta = 0.5;
  const int32_t rows = state.range(0);
  int32_t info;
  // Counts the whole room of the result, 24 MB beside 24.8 MB of operands, so the work is the same
  // figure for every block size.
  const double bytes = 2 * a.bytes() + 12.0 * c.count;
  race(
      state, bytes,
      [&] {
        zelk_spblas_lp64_avx2_dmcsradd_tr(&zero, &a.n, &a.n, &zero, &zero, a.values.get(), a.columns.get(),
                                          a.starts.get(), &beta, a.values.get(), a.columns.get(), a.starts.get(),
                                          c.values.get(), c.columns.get(), c.starts.get(), &c.count, &rows, &info);
      },
      traffic_limit(traffic::copying, bytes));
}

static void multiply_transposed(benchmark::State &state) {
  const matrix a(100'000), c(a.n, 4 * a.count);
  const int32_t rows = state.range(0), unsorted = 4;
  int32_t info, threads = 1;
  const double bytes = 2 * a.bytes() + 12.0 * c.count;
  race(
      state, bytes,
      [&] {
        zelk_spblas_lp64_avx2_dmultcsr_trom(&zero, &a.n, &a.n, &a.n, &zero, &unsorted, &rows, a.values.get(),
                                            a.columns.get(), a.starts.get(), a.values.get(), a.columns.get(),
                                            a.starts.get(), c.values.get(), c.columns.get(), c.starts.get(), &c.count,
                                            &threads, &info);
      },
      traffic_limit(traffic::copying, bytes));
}

static void to_columns(benchmark::State &state) {
  const matrix a(state.range(0)), c(a.n, a.count);
  const int32_t job[] = {0, 1, 1, 0, 0, 1};
  int32_t info;
  race(
      state, 2 * a.bytes(),
      [&] {
        zelk_spblas_lp64_avx2_zelk_internal_dcsrcsc(job, &a.n, a.values.get(), a.columns.get(), a.starts.get(),
                                                    c.values.get(), c.columns.get(), c.starts.get(), &info);
      },
      traffic_limit(traffic::copying, 2 * a.bytes()));
}

static void to_blocks(benchmark::State &state) {
  // Four rows starting at a multiple of 4 span 22 columns and touch at most 6 blocks of 16 values.
  // That is 24 values a row, within the 32 given. Both sizes of n are multiples of 4.
  const matrix a(state.range(0)), blocks(a.n, 32 * a.n);
  const int32_t job[] = {0, 1, 1, 0, 0, 1}, width = 4, stride = 16;
  int32_t info;
  const auto run = [&] {
    zelk_spblas_lp64_avx2_zelk_internal_dcsrbsr(job, &a.n, &width, &stride, a.values.get(), a.columns.get(),
                                                a.starts.get(), blocks.values.get(), blocks.columns.get(),
                                                blocks.starts.get(), &info);
  };
  run();
  // A block costs 16 values and one column index, 132 bytes. As in multiply, the number of blocks
  // has to come from a first run.
  const double bytes = a.bytes() + (8.0 * stride + 4) * blocks.starts.get()[a.n / width];
  race(state, bytes, run, traffic_limit(traffic::copying, bytes));
}

// The time is manual because race runs the limit inside the same loop and reports only the
// kernel's time. The small size stays below the 32 MB at which traffic_limit changes from memcpy
// to streaming stores, the large one is above it.
static void both_sizes(benchmark::internal::Benchmark *b) {
  b->Arg(2000)->Arg(1'000'000)->UseManualTime()->Iterations(6);
}
BENCHMARK(multiply)->Apply(both_sizes);
BENCHMARK(add)->Apply(both_sizes);
BENCHMARK(to_columns)->Apply(both_sizes);
BENCHMARK(to_blocks)->Apply(both_sizes);

// The matrix keeps its 100,000 rows, so these give 1000 blocks, 10 blocks and a single one.
static void block_sizes(benchmark::internal::Benchmark *b) {
  b->Arg(100)->Arg(10'000)->Arg(100'000)->UseManualTime()->Iterations(6);
}
BENCHMARK(add_transposed)->Apply(block_sizes);
BENCHMARK(multiply_transposed)->Apply(block_sizes);

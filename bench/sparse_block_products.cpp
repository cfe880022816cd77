// Rows of products of sparse block matrices, within the caches, against the peak of multiplications and additions. The
// counter `ns` is the time for a pair of blocks.
#include "bench/support/limits.h"
#include <algorithm>
#include <vector>

#include "zelk_avx2/sparse_product.h"

using namespace zelk;
using namespace zelk::bench;

// A square band of five blocks a row, which the product makes nine.
struct band_structure {
  // Half the length, rounded down, is the reach to either side: row 10 has columns 8 to 12.
  static constexpr int32_t rows = 40, length = 5;
  // Both lists of starts open with a zero, so that row i lies between elements i and i + 1, and
  // the last element is the total.
  std::vector<int32_t> starts = {0}, columns, result_starts = {0};
  int64_t pairs = 0;

  // The first loop clips the band at the edges, so that rows 0 and 1 have three and four blocks,
  // and 194 are stored in all.
  band_structure() {
    std::vector<int32_t> first, last;
    for (int32_t i = 0; i < rows; ++i) {
      first.push_back(std::max(0, i - length / 2)), last.push_back(std::min(rows - 1, i + length / 2));
      for (int32_t j = first[i]; j <= last[i]; ++j) columns.push_back(j);
      starts.push_back(columns.size());
    }
    // A loop of its own, since row i looks up the bounds of rows as far down as i + 2.
    for (int32_t i = 0; i < rows; ++i) {
      // Row i of the product reaches from the first column of its first neighbour to the last
      // column of its last one: 6 to 14 for row 10, but only 0 to 4 for row 0.
      result_starts.push_back(result_starts[i] + last[last[i]] - first[first[i]] + 1);
      // Each block of row i in column k meets all blocks of row k, which makes 25 pairs for an
      // inner row.
      for (int32_t k = first[i]; k <= last[i]; ++k) pairs += last[k] - first[k] + 1;
    }
  }
};

// A pair of blocks takes size cubed multiply-adds, each of two operations, or eight for complex
// numbers: 16 for real blocks of size 2.
template <class T> static void run_race(benchmark::State &state, int64_t pairs, const auto &run) {
  const int64_t size = state.range(0);
  const double work = double(pairs) * size * size * size * (is_complex<T> ? 8 : 2);
  race(state, work, run, arithmetic_limit<real_of<T>>(work));
  // Read after the race, which sets the rate. Billions of operations a second are operations a
  // nanosecond, so the quotient is the time of one run, then shared among the pairs.
  state.counters["ns"] = work / double(state.counters["Gwork/s"]) / double(pairs);
}

template <class T> static void multiply(benchmark::State &state, void(*kernel) ZELK_SPARSE_BLOCK_SPMM(int32_t, , T)) {
  const band_structure band;
  const int64_t area = state.range(0) * state.range(0);
  const auto a = buffer<T>(band.columns.size() * area, 0.01), b = buffer<T>(band.columns.size() * area, 0.01);
  auto c = buffer<T>(band.result_starts.back() * area);
  std::vector<int32_t> marker(band.rows, -1), columns(band.result_starts.back());
  const int32_t *const starts = band.starts.data();
  run_race<T>(state, band.pairs, [&] {
    // One array gives both the starts and the ends of the rows, as each row ends where the next
    // one starts.
    kernel(0, 0, 0, band.rows, marker.data(), starts, starts + 1, a.get(), band.columns.data(), starts, starts + 1,
           band.columns.data(), b.get(), 0, 0, band.result_starts.data(), c.get(), columns.data(), state.range(0));
  });
}

// One row of blocks, onto a dense one.
template <class T>
static void multiply_dense(benchmark::State &state, int64_t(*kernel) ZELK_SPARSE_BLOCK_SPMMD_F(int32_t, , T)) {
  const band_structure band;
  const int32_t size = state.range(0), nnz = band.rows;
  std::vector<int32_t> all(nnz);
  int64_t pairs = 0;
  // The row on the left has a block in every column, so each row of the band is used once and the
  // pairs add up to its 194 blocks.
  for (int32_t k = 0; k < nnz; ++k) all[k] = k, pairs += band.starts[k + 1] - band.starts[k];
  const auto a = buffer<T>(nnz * size * size, 0.01), b = buffer<T>(band.columns.size() * size * size, 0.01);
  auto c = buffer<T>(nnz * size * size);
  run_race<T>(state, pairs, [&] {
    kernel(nnz, all.data(), a.get(), b.get(), band.starts.data(), band.starts.data() + 1, band.columns.data(), c.get(),
           size, a.get()[0], 0, 0, size);
  });
}

template <class Run, class Kernel> static void add(const std::string &name, Run run, Kernel *kernel) {
  auto *race = add_race(name, 10, run, kernel)->ArgName("size");
  for (int size : {2, 3, 4, 5, 6, 8, 10, 16, 32}) race->Arg(size);
}

#define ADD(letter, T)                                                                                                 \
  add(#letter "/rrr", multiply<T>, zelk_sparse_##letter##_bsr__g_n_spmm_notr_row_rrr_i4_avx2);                         \
  add(#letter "/ccc", multiply<T>, zelk_sparse_##letter##_bsr__g_n_spmm_notr_row_ccc_i4_avx2);                         \
  add(#letter "/crr", multiply<T>, zelk_sparse_##letter##_bsr__g_n_spmm_notr_row_crr_i4_avx2);                         \
  add(#letter "/rcr", multiply<T>, zelk_sparse_##letter##_bsr__g_n_spmm_notr_row_rcr_i4_avx2);                         \
  add(#letter "/dense", multiply_dense<T>, zelk_sparse_##letter##_bsr_ng_n_spmmd_f_ker_i4_avx2);
// The initializer registers the benchmarks before they are run; the value itself is never read.
[[maybe_unused]] static const bool added = [] {
  ADD(s, float)
  ADD(d, double)
  ADD(c, zelk_complex_float)
  ADD(z, zelk_complex_double)
  return true;
}();

// Smoothers with a handle, and products into dense matrices, against reading as many bytes as the matrix has.
#include "core/zelk_core_settings.h"
#include "zelk_avx2/sparse.h"

extern "C" {
// C linkage leaves the parameter types out of the symbol, so the linker wouldn't notice a
// declaration that differs from its definition. Numbers pass as untyped pointers: callers must
// give doubles, to match handles made by the d variant.
sparse_status zelk_core_sparse_symgs_i4(int32_t, sparse_handle_i4 *, sparse_descr, const void *, const void *, void *);
sparse_status zelk_core_sparse_lu_smoother_i4(int32_t, sparse_handle_i4 *, sparse_descr, const void *, void *);
sparse_status zelk_core_sparse_sorv_i4(int32_t, sparse_handle_i4 *, sparse_descr, const void *, const void *,
                                       const void *, void *);
sparse_status zelk_core_sparse_syprd_i4(int32_t, sparse_handle_i4 *, const void *, int32_t, int32_t, const void *,
                                        const void *, void *, int32_t);
// The layout comes after the result here, but after the dense operand in syprd.
sparse_status zelk_core_sparse_syrkd_i4(int32_t, sparse_handle_i4 *, const void *, const void *, void *, int32_t,
                                        int32_t);
}
#include "bench/support/limits.h"

using namespace zelk;
using namespace zelk::bench;

// A symmetric matrix with one diagonal, and others at these distances on both sides.
struct banded_matrix {
  int32_t rows;
  // Zero-based: row i holds the entries from start[i] up to, but not including, start[i + 1].
  std::vector<int32_t> start = {0}, columns;
  std::vector<double> values;
  sparse_handle_i4 *handle = nullptr;

  banded_matrix(int32_t rows, std::vector<int32_t> distances, double diagonal) : rows(rows) {
    for (int32_t i = 0; i < rows; ++i) {
      const auto add = [&](int32_t j, double value) {
        if (j < 0 || j >= rows) return;
        columns.push_back(j);
        values.push_back(value);
      };
      // Largest distance first on the left, then the diagonal, then smallest first on the right:
      // columns ascend as long as the distances do. With {1, 600}, row 700 gets 100, 699, 700, 701
      // and 1300. Neighbours outside the matrix are dropped by add.
      for (size_t k = distances.size(); k-- > 0;) add(i - distances[k], 0.01);
      add(i, diagonal);
      for (const int32_t distance : distances) add(i + distance, 0.01);
      start.push_back(columns.size());
    }
    // Row ends are the same array as row starts, shifted by one. The handle is made only after the
    // loop, since push_back can move the arrays.
    zelk_sparse_d_create_csr_i4_avx2(&handle, 0, rows, rows, start.data(), &start[1], columns.data(), values.data());
  }
  // A copy would hold the same handle, and both destructors would destroy it.
  banded_matrix(const banded_matrix &) = delete;
  ~banded_matrix() { zelk_sparse_destroy_i4_avx2(handle); }
  // 12 bytes per entry; per row, 4 of row start and 8 in each of two vectors. The grid has
  // 1,998,798 entries, about 32 MB in all.
  double bytes() const { return 12.0 * columns.size() + 20.0 * rows; }
};

enum class smoother { gauss_seidel, lu, relaxation };

static void smooth(benchmark::State &state, smoother what, std::vector<int32_t> distances, bool prepared) {
  constexpr int32_t rows = 400000;
  // The relaxation's descriptor declares a unit diagonal, so the stored one is 1 to agree with it.
  // In all shapes the diagonal outweighs its neighbours: the cube has at most 14 of them, 0.14
  // together.
  const banded_matrix a(rows, distances, what == smoother::relaxation ? 1 : 2);
  const sparse_descr descr = what == smoother::lu ? sparse_descr{sparse_general, 0, 0}
                             : what == smoother::gauss_seidel
                                 ? sparse_descr{sparse_symmetric, sparse_lower, sparse_non_unit}
                                 : sparse_descr{sparse_symmetric, sparse_full, sparse_unit};
  // The hint has to name the operation and descriptor that the race will use, and comes before the
  // optimize call that acts on it. All of this happens outside the timed part.
  if (prepared) {
    if (what == smoother::gauss_seidel)
      zelk_sparse_set_symgs_hint_i4_avx2(a.handle, sparse_as_is, descr, 1000);
    else if (what == smoother::lu)
      zelk_sparse_set_lu_smoother_hint_i4_avx2(a.handle, sparse_as_is, descr, 1000);
    else
      zelk_sparse_set_sorv_hint_i4_avx2(sparse_sor_first, a.handle, descr, 1000);
    zelk_sparse_optimize_i4_avx2(a.handle);
  }
  const std::vector<double> b(rows, 1);
  // Never reset between calls: each smoothing step continues from the x that the last one left.
  std::vector<double> x(rows, 1);
  const double one = 1;
  zelk_core_set_threads(state.range(0));
  race(
      state, a.bytes(),
      [&] {
        if (what == smoother::gauss_seidel)
          zelk_core_sparse_symgs_i4(sparse_as_is, a.handle, descr, &one, b.data(), x.data());
        else if (what == smoother::lu)
          zelk_core_sparse_lu_smoother_i4(sparse_as_is, a.handle, descr, b.data(), x.data());
        else
          zelk_core_sparse_sorv_i4(sparse_sor_first, a.handle, descr, &one, &one, b.data(), x.data());
      },
      traffic_limit(traffic::reading, a.bytes()));
  // Put back to 0, so that the next benchmark doesn't inherit this one's thread count.
  zelk_core_set_threads(0);
}

// With B between the factors or without.
static void multiply(benchmark::State &state, bool with_b, int32_t layout) {
  constexpr int32_t rows = 2000;
  const banded_matrix a(rows, {1, 40, 300, 700}, 2);
  // Without B a single element will do, since that branch never passes it on.
  const std::vector<double> b(with_b ? rows * rows : 1, 1);
  std::vector<double> c(rows * rows);
  // Only the dense result is counted: 4,000,000 doubles, 32 MB. The sparse matrix, with 15,918
  // entries, adds under 0.2 MB and is left out, and so is B.
  const double one = 1, bytes = 8.0 * rows * rows;
  zelk_core_set_threads(state.range(0));
  race(
      state, bytes,
      [&] {
        if (with_b)
          zelk_core_sparse_syprd_i4(sparse_as_is, a.handle, b.data(), layout, rows, &one, &one, c.data(), rows);
        else
          zelk_core_sparse_syrkd_i4(sparse_as_is, a.handle, &one, &one, c.data(), layout, rows);
      },
      traffic_limit(traffic::reading, bytes));
  zelk_core_set_threads(0);
}

// Initializing this variable registers the benchmarks before main runs; the value itself means
// nothing.
[[maybe_unused]] static const bool added = [] {
  // Distances must ascend, as banded_matrix relies on it. Rows away from the ends have 5, 9 and 15
  // entries.
  const std::pair<std::string, std::vector<int32_t>> shapes[] = {
      {"grid", {1, 600}}, {"band", {1, 2, 3, 4}}, {"cube", {1, 70, 71, 4900, 4970, 4971, 5000}}};
  const std::pair<std::string, smoother> smoothers[] = {
      {"symgs", smoother::gauss_seidel}, {"lu_smoother", smoother::lu}, {"sorv", smoother::relaxation}};
  for (const auto &[name, what] : smoothers) {
    for (const auto &[shape, distances] : shapes) {
      // Each smoother and shape is run both ways, under names such as symgs/grid/by_rows and
      // symgs/grid/prepared.
      for (bool prepared : {false, true})
        add_race(name + "/" + shape + (prepared ? "/prepared" : "/by_rows"), 20, smooth, what, distances, prepared)
            ->ArgName("threads")
            ->Arg(1);
    }
  }
  for (int32_t layout : {sparse_row_major, sparse_column_major}) {
    const std::string end = layout == sparse_row_major ? "/by_rows" : "/by_columns";
    add_race("syprd" + end, 20, multiply, true, layout)->ArgName("threads")->Arg(1);
    add_race("syrkd" + end, 20, multiply, false, layout)->ArgName("threads")->Arg(1);
  }
  return true;
}();

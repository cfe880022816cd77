/*
 * Builds banded matrices in compressed sparse rows and checks a product and a triangular solve
 * against results known in closed form. A larger product is then raced against reading as many
 * bytes. The constructor fills the arrays, and the kernels read them through raw pointers.
 */
#include <utility>
#include <vector>

#include "examples/tour/tour.h"
#include "zelk_avx2/spblas.h"

using namespace zelk::bench;

// A matrix of n rows with the same values along some diagonals, which are given from the left.
struct banded {
  int32_t n;
  std::vector<double> values;
  std::vector<int32_t> columns, rows = {0};
  banded(int32_t n, const std::vector<std::pair<int, double>> &diagonals) : n(n) {
    for (int32_t i = 0; i < n; ++i) {
      for (auto [offset, value] : diagonals) {
        if (i + offset < 0 || i + offset >= n) continue;
        columns.push_back(i + offset);
        values.push_back(value);
      }
      // Row i spans rows[i] to rows[i + 1]. With three diagonals rows begins 0, 2, 5, since the
      // first row has no entry left of column 0.
      rows.push_back(int32_t(values.size()));
    }
  }
  void times(const double *x, double *y) const {
    const int32_t first = 1;
    const double one = 1, zero = 0;
    zelk_spblas_lp64_avx2_dcsr0ng__c__mvout_par(&first, &n, &n, &n, &one, values.data(), columns.data(), rows.data(),
                                                rows.data() + 1, x, y, &zero);
  }
};

void tour_sparse() {
  const int32_t n = 100;
  double x[n], y[n];
  for (int i = 0; i < n; ++i) x[i] = double(i) * i;
  // Row 50 gives 49 * 49 - 2 * 50 * 50 + 51 * 51 = 2401 - 5000 + 2601 = 2.
  banded(n, {{-1, 1}, {0, -2}, {1, 1}}).times(x, y);
  show("second differences of the squares", y[n / 2], 2);

  const banded differences(n, {{-1, -1}, {0, 1}});
  const double one = 1;
  for (int i = 0; i < n; ++i) x[i] = i + 1;
  // Row i states x[i] - x[i - 1] = i + 1, so the solution, which replaces the right side in x,
  // holds running sums.
  zelk_spblas_lp64_avx2_dcsr0ntlnc__svout_seq(&n, &one, differences.values.data(), differences.columns.data(),
                                              differences.rows.data(), differences.rows.data() + 1, x);
  show("1 + 2 + ... + 100, by solving for it", x[n - 1], 5050);

  const banded grid(1 << 20, {{-1024, -1}, {-1, -1}, {0, 4}, {1, -1}, {1024, -1}});
  auto from = buffer<double>(grid.n), to = buffer<double>(grid.n);
  // An entry takes 8 bytes of value and 4 of column; a row takes 4 of row end and 8 in each
  // vector.
  const double bytes = 12.0 * grid.values.size() + 20.0 * grid.n; // the matrix, two vectors
  show_race(
      "matrix of a 1024 x 1024 grid times a vector", bytes, "B", [&] { grid.times(from.get(), to.get()); },
      traffic_limit(traffic::reading, bytes));
}

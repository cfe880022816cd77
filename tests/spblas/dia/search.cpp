// The search for the main diagonal.
#include <gtest/gtest.h>

#include "simd/width.h"
#include "tests/support/guarded.h"
#include "zelk_avx2/spblas_dia.h"

namespace zelk::ZELK_WIDTH::test {

using zelk::test::guarded;

TEST(dia_search, names_the_triangles) {
  // Positions count from 1. `main` is one more than the number of negative distances, whether or
  // not a 0 stands there, and status -1 tells that none does. `first_upper` is the position after
  // `main`, but at most n: for {-4, -2} that is 2, not 4. `first_unit_upper` is the first positive
  // distance. If there is none, it is n with wide indices and n + 1 otherwise.
  struct {
    std::vector<index_t> distances;
    index_t last_lower, main, status, first_upper, first_unit_upper;
  } cases[] = {{{-3, -1, 0, 2}, 2, 3, 0, 4, 4},  {{-2, -1, 0}, 2, 3, 0, 3, wide_index ? 3 : 4},
               {{-2, -1, 1, 3}, 2, 3, -1, 4, 3}, {{-4, -2}, 2, 3, -1, 2, wide_index ? 2 : 3},
               {{0, 1, 2}, 0, 1, 0, 2, 2},       {{}, 0, 1, -1, 0, wide_index ? 0 : 1}};
  for (const auto &c : cases) {
    const guarded<index_t> idiag(c.distances, 1);
    const index_t n = c.distances.size();
    using answer = std::vector<index_t>;
    const auto ask = [&](auto *search) {
      // No answer is 77, so a result that a search leaves unwritten is noticed.
      answer a(5, 77);
      search(idiag, &n, &a[0], &a[1], &a[2], &a[3], &a[4]);
      return a;
    };
    SCOPED_TRACE(n ? c.distances[0] : 0);
    EXPECT_EQ(ask(ZELK_SPBLAS(find_diag_par_ln)), (answer{1, c.last_lower, 1, c.main, c.status}));
    EXPECT_EQ(ask(ZELK_SPBLAS(find_diag_par_lu)), (answer{1, c.last_lower, 1, c.main, 0}));
    EXPECT_EQ(ask(ZELK_SPBLAS(find_diag_par_un)), (answer{c.first_upper, n, c.main, n, c.status}));
    EXPECT_EQ(ask(ZELK_SPBLAS(find_diag_par_uu)), (answer{c.first_unit_upper, n, c.main, n, 0}));
  }
}

// What the searches answer is what the solves take, also where a triangle has no diagonals. Of six rows, every stored
// entry is one.
TEST(dia_search, answers_suit_the_solves) {
  for (const std::vector<index_t> &distances :
       std::vector<std::vector<index_t>>{{-2, -1, 0}, {-2, -1, 1, 3}, {-4, -2}, {0, 1, 2}, {}}) {
    const index_t m = 6, n = distances.size();
    const guarded<index_t> idiag(distances);
    const guarded<double> val(std::vector<double>(m * n, 1));
    for (bool is_lower : {true, false}) {
      std::vector<double> right = {1, 2, 3, 4, 5, 6};
      const std::vector<double> solution = right;
      for (index_t d : distances) {
        // The unit solves take the main diagonal as ones, which `right` already contains as a copy
        // of the solution. With {-2, -1, 0} and the lower triangle, row 2 becomes 3 + 1 + 2 = 6.
        if (d == 0 || (d < 0) != is_lower) continue;
        for (index_t i = 0; i < m; ++i)
          if (i + d >= 0 && i + d < m) right[i] += solution[i + d];
      }
      // The range found goes to the solve unchanged. For the upper triangle of {-2, -1, 0} it ends
      // at 3 and begins at 3 or 4, and x, which is the solution already, has to stay as it is.
      guarded<double> x(right);
      index_t first, last, third, fourth, status;
      (is_lower ? ZELK_SPBLAS(find_diag_par_lu) : ZELK_SPBLAS(find_diag_par_uu))(idiag, &n, &first, &last, &third,
                                                                                 &fourth, &status);
      (is_lower ? ZELK_SPBLAS(ddia1ntluf__svout_seq) : ZELK_SPBLAS(ddia1ntuuf__svout_seq))(&m, val, &m, idiag, x,
                                                                                           &first, &last);
      EXPECT_EQ(x.values(), solution) << n << " diagonals, lower " << is_lower;
    }
  }
}

} // namespace zelk::ZELK_WIDTH::test

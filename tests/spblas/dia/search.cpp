// The search for the main diagonal.
#include <gtest/gtest.h>

#include "simd/width.h"
#include "tests/support/guarded.h"
#include "zelk_avx2/spblas_dia.h"

namespace zelk::ZELK_WIDTH::test {

using zelk::test::guarded;

TEST(dia_search, names_the_triangles) {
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

} // namespace zelk::ZELK_WIDTH::test

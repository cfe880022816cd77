// Searches for the main diagonal among the distances of a matrix, in ascending order.
#include "storage/diagonals.h"
#include "zelk_avx2/spblas_dia.h"

namespace zelk::ZELK_WIDTH {

struct found_diagonal {
  index_t position; // from 1; if it isn't stored, where it would stand
  bool is_stored;
};
// Counts the negative distances and looks at the one behind them, so it relies on ascending order.
// Distances -2, 0, 3 give position 2, stored; -2, 3 give position 2 as well, not stored. With no
// diagonals nothing is read and the position is 1.
static found_diagonal find_main(const index_t *idiag, index_t ndiag) {
  const auto *distances = anywhere(idiag);
  index_t lower = 0;
  while (lower < ndiag && distances[lower] < 0) ++lower;
  return {index_t(lower + 1), lower < ndiag && distances[lower] == 0};
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// The strict lower triangle is what stands before the main diagonal. Without a negative distance
// tri_last is 0, below tri_first, which means an empty triangle.
#define LOWER(name, failure)                                                                                           \
  void ZELK_SPBLAS(name) ZELK_DIA_FIND_LOWER_ARGS(index_t) {                                                           \
    const found_diagonal main = find_main(idiag, *ndiag);                                                              \
    *tri_first = *outer = 1;                                                                                           \
    *tri_last = main.position - 1;                                                                                     \
    *main_pos = main.position;                                                                                         \
    *status = main.is_stored ? 0 : failure;                                                                            \
  }
LOWER(find_diag_par_ln, -1)
LOWER(find_diag_par_lu, 0)

void ZELK_SPBLAS(find_diag_par_un) ZELK_DIA_FIND_UPPER_ARGS(index_t) {
  // If the main diagonal comes last, the clamp makes tri_first its own position. The solves cope
  // with that: block_length meets distance 0 there and answers with a single block of m rows.
  const found_diagonal main = find_main(idiag, *ndiag);
  *tri_first = std::min<index_t>(main.position + 1, *ndiag);
  *tri_last = *outer = *ndiag;
  *main_pos = main.position;
  *status = main.is_stored ? 0 : -1;
}

void ZELK_SPBLAS(find_diag_par_uu) ZELK_DIA_FIND_UPPER_ARGS(index_t) {
  const found_diagonal main = find_main(idiag, *ndiag);
  // An absent main diagonal has no place to skip: its position is already that of the first
  // positive distance. With distances -1, 0 this is 3, past the end, which only wide indices clamp
  // to 2.
  const index_t first = main.position + main.is_stored;
  *tri_first = wide_index ? std::min(first, *ndiag) : first;
  *tri_last = *outer = *ndiag;
  *main_pos = main.position;
  *status = 0;
}

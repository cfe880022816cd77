// What products with entries by coordinates do to y itself: the old elements, ones on the diagonal, and the vectors of
// several threads.
#include "sparse/mv/positions.h"
#include "rounding/scaling.h"
#include "zelk_avx2/sparse_mv.h"

using namespace zelk::ZELK_WIDTH;

// Updates y from start to end - 1 without touching matrix entries: combine scales the old y by
// beta and adds alpha times x, alpha times the partial vectors, or neither. x stands for a
// diagonal of ones, so it stops at cols: with start 0, end 10 and cols 6, elements 0 to 5 can get
// alpha·x, while 6 to 9 can't. The merge kernel reads each partial vector at y's own index, not
// from start. The first two kernels pass null for x when alpha is zero, so a NaN in x can't reach
// y.
#define KERNELS(letter, T)                                                                                             \
  void ZELK_SPARSE(letter##_coo_mv_dnxu_ker) ZELK_SPARSE_COO_MV_UNIT(index_t, , T) {                                   \
    (void)reserved;                                                                                                    \
    combine<T>({start, end, cols}, alpha, zelk::is_zero(alpha) ? nullptr : x, beta, {}, y);                            \
  }                                                                                                                    \
  void ZELK_SPARSE(letter##_coo_mv_beta_y) ZELK_SPARSE_COO_MV_BETA(index_t, , T) {                                     \
    (void)reserved1, (void)reserved2;                                                                                  \
    combine<T>({start, end, cols}, alpha, unit_diag && !zelk::is_zero(alpha) ? x : nullptr, beta, {}, y);              \
  }                                                                                                                    \
  void ZELK_SPARSE(letter##_coo_mv_merge) ZELK_SPARSE_COO_MV_MERGE(index_t, , T) {                                     \
    (void)reserved;                                                                                                    \
    combine<T>({start, end, cols}, alpha, unit_diag ? x : nullptr, beta, {partials, step, count}, y);                  \
  }                                                                                                                    \
  void ZELK_SPARSE(letter##_coo_mv_zeroize_array) ZELK_SPARSE_COO_MV_ZEROS(index_t, , T) {                             \
    zelk::scale_all(int64_t(end) - start, T{}, y + start);                                                             \
  }

// One use defines all four kernels for an element type.
KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)

/*
 * Entry points that sort the entries of rows *first to *last, counted from 1, by column and in
 * place.
 */
#include "spblas/arith/sort.h"

#include "zelk_avx2/spblas_arith.h"

// The starts in ia count from 0 only if the range begins at row 1 and ia[0] is 0; otherwise they
// count from 1.
#define SORT_ROWS(name, T)                                                                                             \
  void ZELK_SPBLAS(name) ZELK_SPBLAS_SORT_ROWS_ARGS(zelk::ZELK_WIDTH::index_t, T) {                                    \
    if (*last < *first) return;                                                                                        \
    zelk::ZELK_WIDTH::sort_rows(*first - 1, *last, ia, ja, a, *first == 1 && zelk::anywhere(ia)[0] == 0 ? 0 : 1);      \
  }
SORT_ROWS(ssortrow, float)
SORT_ROWS(dsortrow, double)
SORT_ROWS(csortrow, zelk_complex_float)
SORT_ROWS(zsortrow, zelk_complex_double)

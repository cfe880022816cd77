// The diagonal of a block matrix times a dense matrix.
#include "spblas/bsr/dense.h"
#include "zelk_avx2/spblas_bsr.h"

namespace zelk::ZELK_WIDTH {

// Whole eights of a block are fused, for a single column, and all rows of several.
template <int base, class T>
static void add_diagonal(const product_of_base<T, base> &p, T alpha, const T *block, int64_t origin) {
  // With one column and blocks of 11, rows 0 to 7 are fused, and rows 8 to 10 half fused with a
  // rounded coefficient. With several columns `fused` equals `size`, and no row is left for the
  // second kind.
  const int64_t size = p.a.size, fused = p.c.last == 1 ? size / 8 * 8 : size;
  for (int64_t r = 0; r < size; ++r) {
    const T t = coefficient(alpha, load<T>(block + r * (size + 1)), false, r >= fused);
    add_row(p, r < fused ? term::fused : term::half_fused, t, origin + r, origin + r);
  }
}

template <int base, class T> static void multiply(const dense_arguments<T> &in, int64_t columns, bool is_unit) {
  if (*in.m < 1 || *in.lb < 1 || columns < 1) return;
  const product_of_base<T, base> p = in.template product<base>(columns, !is_unit);
  const T alpha = *in.alpha;
  const int64_t rows = *in.m, size = p.a.size;
  // A unit diagonal needs only alpha as its coefficient, so no stored block or position is read on
  // this path.
  if (is_unit) {
    if (columns == 1) return add_scaled(alpha, rows * size, p.b.at, p.c.at, term::half_fused);
    for (int64_t r = 0; r < rows * size; ++r) add_row(p, term::fused, alpha, r, r);
    return;
  }
  for (int64_t i = 0; i < rows; ++i) {
    // The whole row is searched, so its blocks may come in any order. A row without a diagonal
    // block leaves C alone, and a repeated one is added each time.
    for (int64_t q = p.a.begin(i); q < p.a.end(i); ++q)
      if (p.a.column(q) == i) add_diagonal<base, T>(p, alpha, p.a.block(q), i * size);
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// Base 1 computes one column, whatever n says.
#define DEFINE(T, name, base)                                                                                          \
  void ZELK_SPBLAS(name) ZELK_BSR_MM_SHORT_ARGS(index_t, T) {                                                          \
    multiply<base, T>(ZELK_DENSE_ARGUMENTS, base ? 1 : *n, *selector != 1);                                            \
  }
ZELK_BSR_MM_DIAGONAL(DEFINE)

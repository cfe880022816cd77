// Triangular block matrices, or their transposes, times dense ones.
#include "spblas/bsr/dense.h"
#include "spblas/bsr/lines.h"
#include "zelk_avx2/spblas_bsr.h"

namespace zelk::ZELK_WIDTH {

// Adds alpha times a triangular block matrix, or its transpose, times B to C, one block row after
// the other. Blocks of the other triangle are skipped, and those beside the diagonal are used
// whole. Diagonal blocks go to add_diagonal_block(), which cuts each line at the diagonal and, for
// a unit diagonal, adds alpha · B without reading the stored one. These three choices travel
// through all calls together.
struct triangle_of_blocks {
  bool transposes, is_lower, is_unit;
};

// The part of each line that lies in the triangle is a dot, or an update.
template <int base, class T> static void add_diagonal_block(const product_of_base<T, base> &p, T alpha,
                                                            triangle_of_blocks how, const T *block, int64_t i,
                                                            const scaled_lines<T> &lines) {
  // Lines are rows with base 0 and columns with base 1, which is why both tests below compare with
  // the base.
  const int64_t size = p.a.size, origin = i * size;
  const bool one_column = p.c.last == 1, ends = how.is_lower == (base == 0), by_dots = how.transposes == (base == 1);
  for (int64_t q = 0; q < size; ++q) {
    const int64_t first = ends ? 0 : q + how.is_unit, last = ends ? q + !how.is_unit : size;
    const T *const line = block + q * size, *const x = p.b.at + origin;
    T *const y = p.c.at + origin;
    if (first == last) continue;
    if (one_column) {
      by_dots ? lines.dot(line + first, last - first, x + first, y + q)
              : lines.update(line + first, last - first, x + q, y + first);
      continue;
    }
    for (int64_t k = first; k < last; ++k) {
      const T t = coefficient(alpha, load<T>(line + k), false, false);
      // Entry k takes row k of B to row q of C when lines are dots, and row q to row k when they
      // are updates.
      add_row(p, term::fused, t, origin + (by_dots ? k : q), origin + (by_dots ? q : k));
    }
  }
  // The ones on the diagonal, which the ranges above left out.
  if (!how.is_unit) return;
  if (one_column) return add_scaled(alpha, size, p.b.at + origin, p.c.at + origin);
  for (int64_t r = origin; r < origin + size; ++r) add_row(p, term::fused, alpha, r, r);
}

template <int base, class T>
static void multiply(const dense_arguments<T> &in, int64_t columns, triangle_of_blocks how) {
  if (*in.m < 1 || *in.lb < 1 || columns < 1) return;
  const product_of_base<T, base> p = in.template product<base>(columns);
  const T alpha = *in.alpha;
  const int64_t size = p.a.size;
  const scaled_lines<T> lines{alpha, size, !wide_index};
  for (int64_t i = 0; i < *in.m; ++i) {
    // Several columns of B take neighbouring blocks in one go. Base 1 is called with a single
    // column, so whatever gets past this branch can treat B and C as vectors.
    if constexpr (base == 0) {
      if (columns > 1) {
        for_runs(
            p.a, how.is_lower, i,
            [&](int64_t begin, int64_t end) {
              add_blocks<term::fused, false>(p, alpha, how.transposes, i, begin, end);
            },
            [&](const T *block) { add_diagonal_block<base, T>(p, alpha, how, block, i, lines); });
        continue;
      }
    }
    for_triangle(p.a, how.is_lower, i, [&](const T *block, int64_t j) {
      // A transposed block swaps its row and column: with size 2, i = 3 and j = 1 it reads B from
      // 6 and writes C from 2.
      const int64_t from = (how.transposes ? i : j) * size, to = (how.transposes ? j : i) * size;
      if (i == j) return add_diagonal_block<base, T>(p, alpha, how, block, i, lines);
      if (how.transposes == (base == 1))
        lines.dots(block, p.b.at + from, p.c.at + to);
      else
        lines.updates(block, p.b.at + from, p.c.at + to);
    });
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// Any operation but 1 transposes, only 1 as triangle means lower, and any diagonal but 1 means
// ones that aren't read.
#define DEFINE(T, name, base)                                                                                          \
  void ZELK_SPBLAS(name) ZELK_BSR_MM_ARGS(index_t, T) {                                                                \
    multiply<base, T>(ZELK_DENSE_ARGUMENTS, base ? 1 : *n, {*operation != 1, *triangle == 1, *diagonal != 1});         \
  }
ZELK_BSR_MM_TRIANGULAR(DEFINE)

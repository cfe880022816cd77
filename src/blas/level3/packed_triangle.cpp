// Products with a triangle in packed storage, in place. Blocks of the triangle are laid out as full matrices for the
// products of dense ones; thin operands, and all when there is no memory, meet the packed columns themselves.
#include <algorithm>

#include "blas/gemm/framework.h"
#include "dense/runs.h"
#include "frame/work.h"
#include "rounding/orders.h"
#include "rounding/terms.h"
#include "zelk_avx2/level3.h"

namespace zelk {

template <class R> struct trmm_entry;
template <> struct trmm_entry<float> { static constexpr auto run = zelk_blas_avx2_xstrmm; };
template <> struct trmm_entry<double> { static constexpr auto run = zelk_blas_avx2_xdtrmm; };

namespace {

template <class R> struct packed_call {
  bool left, upper, plain, unit;
  int64_t m, n;
  R alpha;
  const R *packed;
  R *b;
  int64_t ldb;

  int64_t order() const { return left ? m : n; }
  bool gives_upper() const { return upper == plain; } // op(A)
  R *element(int64_t i, int64_t j) const { return b + i + j * ldb; }
  // Where row 0 of a column of A lies, or would lie.
  const R *column(int64_t j) const { return packed + (upper ? j * (j + 1) / 2 : j * (2 * order() - j - 1) / 2); }
  R diagonal(int64_t j) const { return unit ? 1 : load<R>(column(j) + j); }
};

} // namespace

// ---- on the packed columns ----

// From the left, op(A) = A: every column of A goes into all columns of B while it is in the cache.
template <class R> static void add_packed_columns(const packed_call<R> &x) {
  for (int64_t step = 0; step < x.m; ++step) {
    const int64_t k = x.upper ? step : x.m - 1 - step, first = x.upper ? 0 : k + 1;
    const R *a = x.column(k);
    const R diagonal = x.diagonal(k);
    for (int64_t j = 0; j < x.n; ++j) {
      R *b = x.element(0, j);
      const R factor = load<R>(b + k);
      add_multiple(step, factor, a + first, b + first);
      store(b + k, diagonal * factor);
    }
  }
}

// From the left, transposed: dot products with two columns of A at a time.
template <class R, row_sum order> static void dot_pair(const packed_call<R> &x, int64_t r, R *b) {
  const auto terms = [&](int64_t j) { return products_of(in_a_row<R>{x.column(j)}, in_a_row<R>{b}); };
  const R first = load<R>(b + r), second = load<R>(b + r + 1);
  const R own = x.diagonal(r) * first, next = x.diagonal(r + 1) * second;
  if (x.upper) {
    const R sum = sum_row<order>(0, r, terms(r));
    const R next_sum = fma(load<R>(x.column(r + 1) + r), first, sum_row<order>(0, r, terms(r + 1)));
    store(b + r, own + sum);
    store(b + r + 1, next + next_sum);
  } else {
    const R start = fma(load<R>(x.column(r) + r + 1), second, own);
    store(b + r, sum_row<order>(r + 2, x.m, terms(r), start));
    store(b + r + 1, sum_row<order>(r + 2, x.m, terms(r + 1), next));
  }
}
template <class R> static void dot_packed_columns(const packed_call<R> &x) {
  const int64_t grouped = x.n / 4 * 4;
  for (int64_t done = 0; done + 2 <= x.m; done += 2) {
    const int64_t r = x.upper ? x.m - 2 - done : done;
    for (int64_t j = 0; j < x.n; ++j)
      (j < grouped ? dot_pair<R, by_8> : dot_pair<R, rounded_by_16_4>)(x, r, x.element(0, j));
  }
  if (x.m % 2 == 0) return;
  const int64_t last = x.upper ? 0 : x.m - 1;
  const R diagonal = x.diagonal(last);
  for (int64_t j = 0; j < x.n; ++j) store(x.element(last, j), diagonal * load<R>(x.element(last, j)));
}

// From the right: whole columns of B, with alpha in the factors.
template <class R> static void combine_columns(const packed_call<R> &x) {
  const bool forward = x.upper != x.plain;
  for (int64_t step = 0; step < x.n; ++step) {
    const int64_t own = forward ? step : x.n - 1 - step;
    const int64_t first = x.upper ? 0 : own + 1, last = x.upper ? own : x.n;
    const auto scale = [&] { scale_run(x.m, x.unit ? x.alpha : x.alpha * x.diagonal(own), x.element(0, own)); };
    if (x.plain) scale();
    for (int64_t other = first; other < last; ++other) {
      const R factor = x.alpha * load<R>(x.column(own) + other);
      add_multiple(x.m, factor, x.element(0, x.plain ? other : own), x.element(0, x.plain ? own : other));
    }
    if (!x.plain) scale();
  }
}

template <class R> static void multiply_packed_columns(const packed_call<R> &x) {
  if (!x.left) return combine_columns(x);
  if (x.alpha != 1) gemm_scale(x.m, x.n, x.alpha, x.b, x.ldb);
  x.plain ? add_packed_columns(x) : dot_packed_columns(x);
}

// ---- in blocks ----

// Rows and columns of A as a full matrix without gaps.
template <class R>
static void copy_rectangle(const packed_call<R> &x, int64_t row, int64_t rows, int64_t column, int64_t columns, R *to) {
  for (int64_t j = column; j < column + columns; ++j, to += rows) std::memcpy(to, x.column(j) + row, rows * sizeof(R));
}
// A block on the diagonal, with zeros in the other triangle.
template <class R> static void copy_triangle(const packed_call<R> &x, int64_t at, int64_t order, R *to) {
  std::fill_n(to, order * order, R(0));
  for (int64_t j = 0; j < order; ++j, to += order) {
    const int64_t first = x.upper ? 0 : j + 1, count = x.upper ? j : order - 1 - j;
    std::memcpy(to + first, x.column(at + j) + at + first, count * sizeof(R));
    to[j] = x.diagonal(at + j);
  }
}

constexpr int64_t triangle_block = 128, line_block = 1000;

namespace {

// B is overwritten block by block, in an order in which every part is read before it changes.
template <class R> struct packed_blocks {
  static constexpr int64_t other_block = 4096 / sizeof(R); // rows of B that one product updates

  const packed_call<R> &x;
  R *block;

  // The rectangle of op(A) at row i and column j; GEMM gets it as it is stored.
  void expand(int64_t i, int64_t rows, int64_t j, int64_t columns) const {
    x.plain ? copy_rectangle(x, i, rows, j, columns, block) : copy_rectangle(x, j, columns, i, rows, block);
  }
  void multiply_diagonal(int64_t at, int64_t order, int64_t m, int64_t n, R *b) const {
    copy_triangle(x, at, order, block);
    const char side = x.left ? 'L' : 'R', uplo = x.upper ? 'U' : 'L', trans = x.plain ? 'N' : 'T',
               diag = x.unit ? 'U' : 'N';
    trmm_entry<R>::run(&side, &uplo, &trans, &diag, &m, &n, &x.alpha, block, &order, b, &x.ldb);
  }
  // c += alpha * op(A)'s block * b, or b * the block.
  void add_product(int64_t m, int64_t n, int64_t k, const R *b, R *c) const {
    const R one = 1;
    const char plain = 'N', letter = x.plain ? 'N' : 'T';
    constexpr auto multiply = gemm_problem_of<R>::entry;
    if (x.left) {
      const int64_t ld = x.plain ? m : k;
      multiply(&letter, &plain, &m, &n, &k, &x.alpha, block, &ld, b, &x.ldb, &one, c, &x.ldb);
    } else {
      const int64_t ld = x.plain ? k : n;
      multiply(&plain, &letter, &m, &n, &k, &x.alpha, b, &x.ldb, block, &ld, &one, c, &x.ldb);
    }
  }

  // Blocks of the triangle, the short one last.
  template <class Body> void for_diagonal(bool forward, const Body &body) const {
    const int64_t order = x.order();
    for (int64_t done = 0; done < order; done += triangle_block) {
      const int64_t count = std::min(triangle_block, order - done);
      body(forward ? done : order - done - count, count);
    }
  }
  // Pieces of [from, to), the short one last: from its end backwards, or from its start.
  template <class Body>
  static void for_pieces(int64_t from, int64_t to, int64_t length, bool backward, const Body &body) {
    for (int64_t done = 0; done < to - from; done += length) {
      const int64_t count = std::min(length, to - from - done);
      body(backward ? to - done - count : from + done, count);
    }
  }

  // Rows of B take from a block what they need of it, then it meets its own triangle.
  void run_left() const {
    const bool upper = x.gives_upper();
    for (int64_t j = 0; j < x.n; j += line_block) {
      const int64_t n = std::min(line_block, x.n - j);
      for_diagonal(upper, [&](int64_t at, int64_t order) {
        for_pieces(upper ? 0 : at + order, upper ? at : x.m, other_block, !upper, [&](int64_t i, int64_t rows) {
          expand(i, rows, at, order);
          add_product(rows, n, order, x.element(at, j), x.element(i, j));
        });
        multiply_diagonal(at, order, order, n, x.element(at, j));
      });
    }
  }

  // Columns that have met their own triangle take what the next block, still as it was, adds to them.
  void run_right() const {
    const bool upper = x.gives_upper();
    for_diagonal(!upper, [&](int64_t at, int64_t order) {
      if (upper ? at + order < x.n : at > 0) {
        const int64_t from = upper ? at + order : 0, to = upper ? x.n : at;
        for_pieces(from, to, line_block, upper && !x.plain, [&](int64_t j, int64_t columns) {
          expand(at, order, j, columns);
          for_pieces(0, x.m, other_block, false, [&](int64_t i, int64_t rows) {
            add_product(rows, columns, order, x.element(i, at), x.element(i, j));
          });
        });
      }
      multiply_diagonal(at, order, x.m, order, x.element(0, at));
    });
  }
};

} // namespace

template <class R> static void multiply_by_packed_triangle ZELK_TPMM_ARGS(R) {
  if (*n < 1) return;
  const R alpha_value = load<R>(alpha);
  if (alpha_value == 0) return gemm_scale(*m, *n, alpha_value, b, *ldb);
  const bool left = is_letter(side, 'L'), upper = is_letter(uplo, 'U'), plain = is_letter(transa, 'N');
  const packed_call<R> x = {left, upper, plain, is_letter(diag, 'U'), *m, *n, alpha_value, ap, b, *ldb};
  if (x.m < 4 || x.n < 4) return multiply_packed_columns(x);
  const work<R> block = obtain<R>(triangle_block * (sizeof(R) == 4 ? 1024 : line_block));
  if (!block) return multiply_packed_columns(x);
  const packed_blocks<R> blocks{x, block.get()};
  x.left ? blocks.run_left() : blocks.run_right();
}

} // namespace zelk

#define MEMBER(letter, R)                                                                                              \
  void zelk_blas_avx2_x##letter##ptrmm ZELK_TPMM_ARGS(R) {                                                             \
    zelk::multiply_by_packed_triangle<R>(side, uplo, transa, diag, m, n, alpha, ap, b, ldb);                           \
  }
MEMBER(s, float)
MEMBER(d, double)

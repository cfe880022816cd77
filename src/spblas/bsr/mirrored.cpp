// Symmetric, Hermitian and skew-symmetric block matrices times dense ones. One triangle stands for both: each of its
// blocks adds its own product to C, and then that of its mirror image.
#include "spblas/bsr/dense.h"
#include "spblas/bsr/taken_lines.h"
#include "spblas/bsr/written_rows.h"
#include "storage/turned.h"
#include "zelk_avx2/spblas_bsr.h"

namespace zelk::ZELK_WIDTH {

// The stored triangle, and what is conjugated.
struct mirrored_matrix {
  matrix_kind kind;
  // The own product is that of the stored block, the image that of its mirrored counterpart. Each
  // has its own flag because a Hermitian matrix may conjugate just one of them.
  bool is_lower, has_diagonal, conjugates_own, conjugates_image;
  constexpr bool is(matrix_kind k) const { return kind == k; }
};

// ---- blocks beside the diagonal ----

// One column: A·x is the dots or the updates of the block's lines.
template <bool conjugates, class T>
static void add_half(T alpha, int64_t size, const T *block, bool by_dots, const T *x, T *y) {
  const scaled_lines<T, conjugates> lines{alpha, size};
  by_dots ? lines.dots(block, x, y) : lines.updates(block, x, y);
}

template <int base, class T, layout order> static void add_block_and_image(const block_product<T, order> &p, T alpha,
                                                                           const mirrored_matrix &how, const T *block,
                                                                           int64_t i, int64_t j) {
  // The stored block reads B at `other` and writes C at `own`; its image does the reverse. For
  // size 2 the block at (3, 1) has own = 6 and other = 2.
  const int64_t size = p.a.size, own = i * size, other = j * size;
  const auto half = how.conjugates_own ? add_half<true, T> : add_half<false, T>;
  half(alpha, size, block, base == 0, p.b.at + other, p.c.at + own);
  // The image of a skew-symmetric block has the opposite sign. Alpha is passed on unchanged, so
  // the sign has to come from taken_lines.
  if (how.is(matrix_kind::skew)) {
    const taken_lines<T> lines{alpha, size};
    base ? lines.dots(block, p.b.at + own, p.c.at + other) : lines.updates(block, p.b.at + own, p.c.at + other);
  } else {
    // Mirroring turns rows into columns, so the image takes dots where the stored block took
    // updates, and updates where it took dots.
    const auto image = how.conjugates_image ? add_half<true, T> : add_half<false, T>;
    image(alpha, size, block, base == 1, p.b.at + own, p.c.at + other);
  }
}

// Several columns: blocks `begin` to `end` - 1 of row i.
template <int base, class T, layout order> static void add_blocks_and_images(const block_product<T, order> &p, T alpha,
                                                                             const mirrored_matrix &how, int64_t i,
                                                                             int64_t begin, int64_t end) {
  const bool is_skew = how.is(matrix_kind::skew);
  constexpr term usual = base && is_complex<T> ? term::half_fused : term::fused;
  // Only real types with base 0 and 32-bit indices round the stored blocks differently from their
  // images.
  constexpr term own_term = is_complex<T> || base == 1 || wide_index ? usual : term::in_eights;
  if constexpr (is_complex<T>) {
    // The conjugation is known only at run time, but add_blocks wants it as a template argument,
    // so both versions are instantiated here.
    const auto add = [&](bool conjugates, bool transposes) {
      conjugates ? add_blocks<usual, true>(p, alpha, transposes, i, begin, end)
                 : add_blocks<usual, false>(p, alpha, transposes, i, begin, end);
    };
    // The whole run first adds to block row i, and only then do the images add to the rows of
    // their columns. Merging the two passes could change the order of additions, and with it the
    // rounding.
    add(how.conjugates_own, false);
    if (how.conjugates_image) return add(true, true);
  } else {
    add_blocks<own_term, false>(p, alpha, false, i, begin, end);
  }
  if constexpr (is_complex<T> && base == 0) {
    if (is_skew) return add_blocks<term::taken, false>(p, alpha, true, i, begin, end);
  }
  // Skew-symmetric matrices come here with base 0 only, since DEFINE_SKEW gives base 1 a single
  // column. Complex ones have already returned with term::taken, so only real ones need a negated
  // alpha.
  add_blocks<usual, false>(p, !is_complex<T> && is_skew ? negated(alpha) : alpha, true, i, begin, end);
}

// ---- diagonal blocks ----

// A line as a dot for its own element, and an update of the others: one column of complex numbers.
template <bool conjugates, class T> static void add_own_terms(T alpha, const T *line, int64_t count, const T *x, T *y) {
  // The length stands in for the block size, which is a stride between lines; a single line needs
  // none, and dot doesn't read it.
  scaled_lines<T, conjugates>{alpha, count}.dot(line, count, x, y);
}
template <bool conjugates, class T> static void add_others(T alpha, const T *line, int64_t count, T x, T *y) {
  scaled_lines<T, conjugates>{alpha, count}.add_line(line, count, x, y);
}
template <class T> static void add_line_as_dot(T alpha, const mirrored_matrix &how, bool column_major, const T *line,
                                               int64_t count, const T *x, T own_x, T *y, T *own_y) {
  const bool is_skew = how.is(matrix_kind::skew);
  // With column-major blocks a line is a column, so its dot belongs to the mirror image and its
  // update to the stored entries. With rows it is the other way round.
  const bool conjugates_dot = column_major ? how.conjugates_image : how.conjugates_own;
  const bool conjugates_update = column_major ? how.conjugates_own : how.conjugates_image;
  // The image's half carries the sign of a skew-symmetric matrix: here the update of a row, below
  // the dot of a column. For such a matrix exactly one of the two conditions holds.
  if (is_skew && !column_major)
    taken_lines<T>{alpha, count}.template take_line<false>(line, count, own_x, y);
  else
    (conjugates_update ? add_others<true, T> : add_others<false, T>)(alpha, line, count, own_x, y);
  if (is_skew && column_major)
    taken_lines<T>{alpha, count}.dot(line, count, x, own_y);
  else
    (conjugates_dot ? add_own_terms<true, T> : add_own_terms<false, T>)(alpha, line, count, x, own_y);
}

// How the two terms of an entry in a diagonal block are rounded.
struct pair_rounding {
  // This goes to coefficient for both terms of an entry, while the two terms below tell add_row
  // how to add them.
  bool rounds_entries;
  term own, image;
};
template <int base> static pair_rounding rounding_of(const mirrored_matrix &how, bool one_column) {
  if (how.is(matrix_kind::hermitian)) return {how.conjugates_own != how.conjugates_image, term::fused, term::fused};
  const term image = how.is(matrix_kind::skew) ? term::taken : term::fused;
  // The image keeps its sign through term::taken, as this case can be skew-symmetric.
  if (base == 1 && one_column && !how.conjugates_own) return {true, term::half_fused, image};
  // Both terms are half fused, with no term::taken: several columns with base 1 are never
  // skew-symmetric.
  if (base == 1 && !one_column && !wide_index) return {true, term::half_fused, term::half_fused};
  return {false, term::fused, image};
}

// Every entry beside the diagonal adds two terms, one after the other. A line's diagonal entry comes last.
template <int base, class T, layout order> static void
add_diagonal_block(const block_product<T, order> &p, T alpha, const mirrored_matrix &how, const T *block, int64_t i) {
  const int64_t size = p.a.size, origin = i * size;
  // True if the stored part of a line lies before its diagonal entry. In a lower triangle of size
  // 3, row 2 has entries 0 and 1 before it, but column 0 has entries 1 and 2 behind it.
  const bool one_column = p.c.last == 1, ends = how.is_lower == (base == 0);
  if constexpr (!is_complex<T>) {
    if (one_column) { // lines as dots and updates, which have opposite signs if the matrix is skew-symmetric
      const T image_alpha = how.is(matrix_kind::skew) ? -alpha : alpha;
      // The first alpha is for the updates, the last argument for the dots. With rows the updates
      // are the image, with columns the dots are, so image_alpha changes places with the base.
      const scaled_lines<T> lines{base ? alpha : image_alpha, size};
      return lines.symmetric(block, ends, own_terms::as_dot, how.has_diagonal, p.b.at + origin, p.c.at + origin,
                             base ? image_alpha : alpha);
    }
  }
  const pair_rounding by = rounding_of<base>(how, one_column);
  for (int64_t q = 0; q < size; ++q) {
    const T *const line = block + q * size;
    const int64_t first = ends ? 0 : q + 1, last = ends ? q : size;
    // Complex lines that begin at the diagonal are done as a whole with one column and 32-bit
    // indices. The flag skips only the loop over entries; the diagonal entry still follows.
    bool is_done = false;
    if constexpr (is_complex<T> && !wide_index) {
      if (one_column && !ends) {
        add_line_as_dot(alpha, how, base == 1, line + first, last - first, p.b.at + origin + first,
                        load<T>(p.b.at + origin + q), p.c.at + origin + first, p.c.at + origin + q);
        is_done = true;
      }
    }
    for (int64_t k = first; k < last && !is_done; ++k) {
      // r is the entry's row and s its column in the whole matrix. With base 1, size 3, i = 1, q =
      // 0 and k = 2 they are 5 and 3: C's row 5 gets its term from B's row 3, then row 3 one from
      // row 5.
      const int64_t r = origin + (base ? k : q), s = origin + (base ? q : k);
      const T a = load<T>(line + k), t = coefficient(alpha, a, how.conjugates_own, by.rounds_entries),
              u = coefficient(alpha, a, how.conjugates_image, by.rounds_entries);
      add_row(p, by.own, t, s, r);
      add_row(p, by.image, u, r, s);
    }
    // Without a diagonal, its entries are neither read nor added, while the rest of the block
    // still counts.
    if (!how.has_diagonal) continue;
    T a = load<T>(line + q);
    // Half fused are those of several columns with base 1, and the first entry of a line that has no others.
    const bool is_first = one_column && ends && q == 0 && !how.is(matrix_kind::hermitian) && !how.conjugates_own;
    const bool is_half = is_first || (!one_column && base == 1);
    if constexpr (is_complex<T>) {
      // The diagonal of a Hermitian matrix is real, so a stored imaginary part is ignored: 2 + 5i
      // with alpha = 3 + i gives 6 + 2i.
      if (how.is(matrix_kind::hermitian))
        a = {a.re * alpha.re, a.re * alpha.im};
      else
        a = coefficient(alpha, a, how.conjugates_own, is_half);
    } else {
      a = alpha * a;
    }
    add_row(p, is_half ? term::half_fused : term::fused, a, origin + q, origin + q);
  }
}

// Finds the rows of C that the triangle writes. False if some lie beside its own rows: it may be a share of a larger
// matrix.
template <class T>
static bool find_written(const block_matrix<T> &a, const mirrored_matrix &how, int64_t rows, written_rows &written) {
  for (int64_t i = 0; i < rows; ++i) {
    for (int64_t p = a.begin(i), end = a.end(i); p < end; ++p) {
      const int64_t j = a.column(p);
      // Blocks of the other triangle are passed over before their column is checked, so they can't
      // cause a refusal. A diagonal block of 1 whose diagonal doesn't count writes nothing and
      // needs no mark.
      if (i == j ? a.size == 1 && !how.has_diagonal : (j < i) != how.is_lower) continue;
      if (j < 0 || j >= rows) return false;
      // Both rows are marked, since the block writes to i and its image to j.
      written.add(i);
      written.add(j);
    }
  }
  return true;
}

template <int base, class T>
static void multiply(const dense_arguments<T> &in, int64_t columns, const mirrored_matrix &how) {
  const int64_t rows = *in.m;
  if (rows < 1 || *in.lb < 1 || columns < 1) return;
  const product_of_base<T, base> p = in.template product<base>(columns);
  const T alpha = *in.alpha;
  // Each block is finished together with its image before the next one, unlike the runs of several
  // columns below.
  if (columns == 1) {
    for (int64_t i = 0; i < rows; ++i) {
      for_triangle(p.a, how.is_lower, i, [&](const T *block, int64_t j) {
        if (i == j)
          add_diagonal_block<base, T>(p, alpha, how, block, i);
        else
          add_block_and_image<base, T>(p, alpha, how, block, i, j);
      });
    }
    return;
  }
  // This takes any product, so the same loop serves the matrices in place and their row-major
  // copies in a buffer.
  const auto multiply = [&](const auto &p) {
    for (int64_t i = 0; i < rows; ++i) {
      for_runs(
          p.a, how.is_lower, i,
          [&](int64_t begin, int64_t end) { add_blocks_and_images<base, T>(p, alpha, how, i, begin, end); },
          [&](const T *block) { add_diagonal_block<base, T>(p, alpha, how, block, i); });
    }
  };
  if constexpr (base == 1) {
    // The matrix is square and its images write wherever its blocks read, so B and C share one
    // range.
    const index_range all{0, rows * p.a.size};
    const auto by_rows = [&](int64_t, int64_t count, const T *b, T *c, int64_t ld) {
      multiply(block_product<T, layout::row_major>{p.a, {b, ld}, {c, ld, 0, count}});
    };
    written_rows written(0, rows, p.a.size);
    // The order of these conditions matters: marks must exist before find_written sets them, and
    // they must be complete before the buffer relies on them. If one fails, the product is done in
    // place below.
    if (written.marks && find_written(p.a, how, rows, written) &&
        multiply_side_by_side(all, all, p.b, p.c, true, 8, by_rows, written))
      return;
  }
  multiply(p);
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;
using zelk::matrix_kind;

// A symmetric matrix equals its transpose, so operations 0 and 1 do the same, and 2 conjugates
// both halves. Any other operation leaves C as it is.
#define DEFINE_SYMMETRIC(T, name, base)                                                                                \
  void ZELK_SPBLAS(name) ZELK_BSR_MM_ARGS(index_t, T) {                                                                \
    const bool conjugates = *operation == 2;                                                                           \
    if (*operation >= 0 && *operation <= 2)                                                                            \
      multiply<base, T>(ZELK_DENSE_ARGUMENTS, *n,                                                                      \
                        {matrix_kind::symmetric, *triangle == 1, *diagonal != 0, conjugates, conjugates});             \
  }
#define DEFINE_HERMITIAN(T, name, base)                                                                                \
  void ZELK_SPBLAS(name) ZELK_BSR_MM_ARGS(index_t, T) {                                                                \
    if (*operation >= 0 && *operation <= 2)                                                                            \
      multiply<base, T>(ZELK_DENSE_ARGUMENTS, *n,                                                                      \
                        {matrix_kind::hermitian, *triangle == 1, *diagonal != 0, *operation != 0, *operation != 1});   \
  }
// A skew-symmetric matrix has a zero diagonal, so the stored one is never used. Nothing is
// conjugated, and base 1 computes one column only.
#define DEFINE_SKEW(T, name, base)                                                                                     \
  void ZELK_SPBLAS(name) ZELK_BSR_MM_SHORT_ARGS(index_t, T) {                                                          \
    multiply<base, T>(ZELK_DENSE_ARGUMENTS, base ? 1 : *n, {matrix_kind::skew, *selector == 1, false, false, false});  \
  }
ZELK_BSR_MM_SYMMETRIC(DEFINE_SYMMETRIC)
ZELK_BSR_MM_HERMITIAN(DEFINE_HERMITIAN)
ZELK_BSR_MM_SKEW(DEFINE_SKEW)

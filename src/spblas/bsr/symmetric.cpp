// Products of symmetric block matrices with vectors: one triangle of blocks stands for both.
#include "spblas/bsr/lines.h"
#include "spblas/bsr/walk.h"
#include "zelk_avx2/spblas_bsr.h"

namespace zelk::ZELK_WIDTH {

// Blocks of 2 to 4 are summed whole before alpha meets them. Real types keep what a block row adds to itself in
// registers: its diagonal block apart from the others.
template <int size, class T> struct small_symmetric {
  using E = element_register<T>;
  // A block's partial results, one element of its vector to a register.
  struct sums {
    E of[size];
  };
  T alpha;
  // Real types keep sums here that alpha has already met. For complex types both stay at zero,
  // because join_own() writes past them.
  sums diagonal, others;

  explicit small_symmetric(T alpha, int64_t) : alpha(alpha) {}

  ZELK_INLINE void begin_row() { diagonal = others = {}; }

  static ZELK_INLINE void add(E &sum, E a, const T *x) { sum = plain_step::add<T, false>(sum, a, load<E>(x)); }

  ZELK_INLINE void join(const sums &s, T *y) const {
    const E by = broadcast_element<E>(alpha);
#pragma GCC unroll 4
    for (int i = 0; i < size; ++i) store(y + i, add_whole_product<T>(load<E>(y + i), by, s.of[i]));
  }
  // Real sums wait in `of_row` until end_row(). Complex ones go to y at once, so end_row() has
  // nothing left to do for them.
  ZELK_INLINE void join_own(const sums &s, sums &of_row, T *y) const {
    if constexpr (is_complex<T>) {
      join(s, y);
    } else {
#pragma GCC unroll 4
      for (int i = 0; i < size; ++i) of_row.of[i] = fma(alpha, s.of[i], of_row.of[i]);
    }
  }

  // One pass over the entries serves both triangles: the block itself times x goes to the row's
  // own y, its mirror image times own_x to y at the block's column.
  ZELK_INLINE void add_block(const T *block, bool column_major, const T *x, const T *own_x, T *y, T *own_y) {
    // Line p is row p of a row-major block and column p of a column-major one. A dot runs along
    // the line, an update multiplies the whole line by one element across it, so the two vectors
    // change places with the layout.
    const T *const along = column_major ? own_x : x, *const across = column_major ? x : own_x;
    sums dots{}, updates{};
#pragma GCC unroll 4
    for (int p = 0; p < size; ++p) {
#pragma GCC unroll 4
      for (int q = 0; q < size; ++q) {
        const E a = load<E>(block + p * size + q);
        add(dots.of[p], a, along + q);
        add(updates.of[q], a, across + p);
      }
    }
    // Row-major dots are results of this block row, column-major dots those of the mirror image;
    // the updates are the other half.
    join_own(column_major ? updates : dots, others, own_y);
    join(column_major ? dots : updates, y);
  }

  ZELK_INLINE void add_diagonal(const T *block, bool, bool ends, const T *x, T *y) {
    // Only the stored triangle is read. With size 3, p = 0 and q = 2 the entry is at 6 if lines
    // end at the diagonal, and at 2 if they start there.
    const int down = ends ? size : 1, along = ends ? 1 : size; // entry (q, p) or (p, q), where p <= q
    sums s{};
#pragma GCC unroll 4
    for (int p = 0; p < size; ++p) {
#pragma GCC unroll 4
      for (int q = p; q < size; ++q) {
        const E a = load<E>(block + p * along + q * down);
        add(s.of[p], a, x + q);
        // An entry on the diagonal is its own mirror image and must count once.
        if (q != p) add(s.of[q], a, x + p);
      }
    }
    join_own(s, diagonal, y);
  }

  // Sums of zeros only leave y as it is.
  ZELK_INLINE void end_row(T *y) const {
    if constexpr (!is_complex<T>) {
      // Two separate additions, `others` first: joining the sums beforehand or changing the order
      // would round differently.
      for (const sums &s : {others, diagonal}) {
        bool counts = false;
        // A NaN compares unequal to 0, so it still reaches y.
        for (int i = 0; i < size; ++i) counts |= s.of[i] != 0;
        for (int i = 0; counts && i < size; ++i) store(y + i, load<T>(y + i) + s.of[i]);
      }
    }
  }
};

// The same for real blocks of 4, whose lines fill a register.
template <class T> struct symmetric_of_4 {
  using V = reg<T, 4>;
  V alpha, diagonal, others;

  explicit symmetric_of_4(T alpha, int64_t) : alpha(broadcast<V>(alpha)) {}

  ZELK_INLINE void begin_row() { diagonal = others = V{}; }

  // Line p times x in lane p. After the transposition products[k] holds the k-th product of each
  // line, so adding the four registers sums all lines at once, as (0 + 2) + (1 + 3).
  static ZELK_INLINE V dots(V (&lines)[4], V x) {
    V products[4];
#pragma GCC unroll 4
    for (int p = 0; p < 4; ++p) products[p] = lines[p] * x;
    transpose(products);
    return (products[0] + products[2]) + (products[1] + products[3]);
  }
  // Lines times one element of x each, added up: the product with the transposed lines.
  static ZELK_INLINE V updates(V (&lines)[4], const T *x) {
    V sum = lines[0] * broadcast<V>(load<T>(x));
#pragma GCC unroll 3
    for (int p = 1; p < 4; ++p) sum = fma(lines[p], broadcast<V>(load<T>(x + p)), sum);
    return sum;
  }

  // The last argument, the row's own y, stays unused: that part gathers in `others` until
  // end_row(). Only y at the block's column is written here.
  ZELK_INLINE void add_block(const T *block, bool column_major, const T *x, const T *own_x, T *y, T *) {
    V lines[4];
#pragma GCC unroll 4
    for (int p = 0; p < 4; ++p) lines[p] = load<V>(block + 4 * p);
    const V along = dots(lines, load<V>(column_major ? own_x : x)), across = updates(lines, column_major ? x : own_x);
    others = fma(alpha, column_major ? across : along, others);
    store(y, fma(alpha, column_major ? along : across, load<V>(y)));
  }

  ZELK_INLINE void add_diagonal(const T *block, bool, bool ends, const T *x, T *) {
    // The stored triangle is copied to both sides, so that full registers can be loaded. For p = 1
    // and q = 2 the entry comes from 9 if lines end at the diagonal, otherwise from 6.
    T whole[4][4];
    for (int p = 0; p < 4; ++p) {
      for (int q = p; q < 4; ++q) whole[p][q] = whole[q][p] = load<T>(block + (ends ? 4 * q + p : 4 * p + q));
    }
    V lines[4];
    for (int p = 0; p < 4; ++p) lines[p] = load<V>(whole[p]);
    // `whole` equals its transpose, so updates give the same product as dots, without a
    // transposition.
    diagonal = fma(alpha, updates(lines, x), diagonal);
  }

  // Sums of zeros only leave y as it is.
  ZELK_INLINE void end_row(T *y) const {
    for (const V &s : {others, diagonal}) {
      if (s[0] != 0 || s[1] != 0 || s[2] != 0 || s[3] != 0) store(y, load<V>(y) + s);
    }
  }
};

// All others add line by line, and alpha meets every entry.
template <class T> struct symmetric_lines {
  scaled_lines<T> lines;

  symmetric_lines(T alpha, int64_t size) : lines{alpha, size} {}
  // Nothing is held back between blocks: add_block() and add_diagonal() work on y directly.
  void begin_row() {}
  void end_row(T *) {}

  // As in small_symmetric, the layout decides which vector the dots take. The row's own y comes
  // first in both cases.
  void add_block(const T *block, bool column_major, const T *x, const T *own_x, T *y, T *own_y) const {
    if (column_major) {
      lines.updates(block, x, own_y);
      lines.dots(block, own_x, y);
    } else {
      lines.dots(block, x, own_y);
      lines.updates(block, own_x, y);
    }
  }
  void add_diagonal(const T *block, bool, bool ends, const T *x, T *y) const {
    lines.symmetric(block, ends, !wide_index && !ends ? own_terms::as_dot : own_terms::one_by_one, true, x, y,
                    lines.alpha);
  }
};

// Their most common size, known to the compiler.
template <class T> struct lines_of_8 : symmetric_lines<T> {
  // The size passed in is ignored, so this type fits blocks of 8 only; multiply() sees to that.
  lines_of_8(T alpha, int64_t) : symmetric_lines<T>(alpha, 8) {}
};

// Blocks of 5 and 6 go line by line, too, but sum a line's first four products by themselves.
template <int size, class T> struct medium_symmetric : symmetric_lines<T> {
  using symmetric_lines<T>::symmetric_lines;
  using symmetric_lines<T>::lines;

  // Hides the base's version. The call is bound at compile time, since multiply_by() knows the
  // type itself.
  void add_block(const T *block, bool column_major, const T *x, const T *own_x, T *y, T *own_y) const {
    // Real blocks of 6 take alpha into x for the updates and leave the block as it is; their dots
    // still use the scaled entries. Other cases use the scaled entries for both.
    constexpr bool scales_x = size == 6 && !is_complex<T>;
    T entries[size * size], scaled_x[size];
    // `entries` has room for size * size, so lines.size must equal the template's size.
    each_register<T>(0, lines.size * lines.size,
                     [&]<class V>(V, int64_t i) { store(entries + i, scaled_entry(lines.alpha, load<V>(block + i))); });
    // The vector of the updates; the dots below get the other one.
    const T *const across = column_major ? x : own_x;
    if constexpr (scales_x) {
      for (int k = 0; k < size; ++k) scaled_x[k] = lines.alpha * load<T>(across + k);
    }
    const auto dots = [&](const T *along, T *to) { plain_lines::dots(entries, size, along, to); };
    const auto update = [&](T *to) {
      add_by_columns<plain_step>(scales_x ? block : entries, size, true, scales_x ? scaled_x : across, to);
    };
    if (column_major) {
      update(own_y);
      dots(own_x, y);
    } else {
      dots(x, own_y);
      update(y);
    }
  }
  void add_diagonal(const T *block, bool column_major, bool ends, const T *x, T *y) const {
    const bool by_4 = !wide_index && size == 6 && !column_major && !ends;
    lines.symmetric(block, ends, by_4 ? own_terms::by_4 : own_terms::one_by_one, true, x, y, lines.alpha);
  }
};

template <class T> struct symmetric_arguments {
  int64_t first, last; // block rows, counted from 0
  T alpha;
  bool is_lower;
  block_matrix<T> a;
  // Blocks of x and y are found relative to the origin that multiply_by() chooses by triangle.
  const T *x;
  T *y;
};

// Flattened so that the walk, the lambda and the methods of Sums become one loop. Rows also write
// y at the columns of their blocks, outside first to last, so calls for different rows can't share
// y at the same time.
template <class Sums, class T> __attribute__((flatten)) static void multiply_by(const symmetric_arguments<T> &in) {
  const block_matrix<T> a = in.a;
  // Rows of a lower triangle reach back to block 0, so x and y start there. Those of an upper one
  // meet no column before in.first, so x and y start at that block: with first = 3 and size 2,
  // column 5 is at element 4.
  const int64_t origin = in.is_lower ? 0 : in.first;
  Sums sums(in.alpha, a.size);
  for (int64_t i = in.first; i < in.last; ++i) {
    const T *const own_x = in.x + (i - origin) * a.size;
    T *const own_y = in.y + (i - origin) * a.size;
    // An empty row leaves its part of y untouched.
    if (a.begin(i) >= a.end(i)) continue;
    sums.begin_row();
    for_triangle(a, in.is_lower, i, [&](const T *block, int64_t j) {
      const int64_t at = (j - origin) * a.size;
      // for_triangle() has dropped the blocks of the other triangle. Lines of a diagonal block end
      // at the diagonal if they are rows of a lower triangle or columns of an upper one, hence the
      // comparison of is_lower with the layout.
      if (j != i)
        sums.add_block(block, a.column_major, in.x + at, own_x, in.y + at, own_y);
      else
        sums.add_diagonal(block, a.column_major, in.is_lower != a.column_major, own_x, own_y);
    });
    sums.end_row(own_y);
  }
}

template <class T> static void multiply(const symmetric_arguments<T> &in) {
  switch (in.a.size) {
  case 2:
    return multiply_by<small_symmetric<2, T>>(in);
  case 3:
    return multiply_by<small_symmetric<3, T>>(in);
  case 4:
    // Only real types have four-lane lines here; complex blocks of 4 are summed element by
    // element.
    return multiply_by<std::conditional_t<is_complex<T>, small_symmetric<4, T>, symmetric_of_4<T>>>(in);
  case 5:
    return multiply_by<medium_symmetric<5, T>>(in);
  case 6:
    return multiply_by<medium_symmetric<6, T>>(in);
  case 8:
    return multiply_by<lines_of_8<T>>(in);
  // Sizes 1, 7 and those above 8.
  default:
    return multiply_by<symmetric_lines<T>>(in);
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// Block rows come counted from 1 with the last included: 3 to 5 become 2 up to, but without, 5.
// Triangle and base follow from the routine's name. An empty range or block size returns before
// the matrix is looked at.
#define DEFINE(T, name)                                                                                                \
  void ZELK_SPBLAS(name##__mvout_par) ZELK_BSR_MVOUT_PAR_ARGS(index_t, T) {                                            \
    constexpr zelk::member me = zelk::member_named(#name);                                                             \
    (void)m;                                                                                                           \
    if (*last < *first || *lb < 1) return;                                                                             \
    multiply<T>({int64_t(*first) - 1, *last, *alpha, me.is_lower(),                                                    \
                 classic_blocks(val, indx, pntrb, pntre, *lb, me.base), x, y});                                        \
  }
ZELK_BSR_SYMMETRIC_PRODUCTS(DEFINE)

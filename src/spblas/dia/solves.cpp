// Solves with triangles that are stored by diagonals. The distance of the diagonal next to the main one is the length
// of blocks whose rows don't depend on each other: they are divided at once, then taken away from all rows to come.
#include "rounding/steps.h"
#include "spblas/diagonal_quotients.h"
#include "storage/diagonals.h"
#include "storage/member.h"
#include "zelk_avx2/spblas_dia.h"

namespace zelk::ZELK_WIDTH {

template <class T> using right_sides = dense_columns<T, layout::column_major>;

// y - a·x or y - conj(a)·x, by the steps of each type.
template <class T, bool conjugates, class V> ZELK_INLINE V take_away(V y, V a, V x) {
  constexpr bool is_single_complex = std::is_same_v<T, zelk_complex_float>;
  if constexpr (!is_complex<T>) {
    // Fused, so product and difference round once. Real types have nothing to conjugate and ignore
    // the flag.
    return fma(-a, x, y);
  } else if constexpr (sizeof(V) == 8) {
    // Eight bytes hold a lone single complex number. It is widened, so that it takes the same
    // steps as the elements of a longer register, and then narrowed again.
    return narrow(take_away<T, conjugates>(widen(y), widen(a), widen(x)));
  } else if constexpr (!conjugates) {
    if constexpr (is_single_complex)
      return subtract_product<T, false>(y, a, x);
    else
      return combine_parts(plain_step::add<T, false>(y, V(-a), x), y - times<T>(a, x));
  } else {
    // The product is negated through the coefficient, since the step can only add. Compared with
    // the plain case, combine_parts gets its two operands in the opposite order.
    const V other = conjugate<T>(a), in_turn = plain_step::add<T, false>(y, V(-other), x);
    return combine_parts(is_single_complex ? y + crossed<T>(V(-other), x) : y - crossed<T>(other, x), in_turn);
  }
}

// A view of the strict triangle and, apart from it, of the main diagonal. Positions count from 1
// and both ends belong to the range, so position k has its distance at distances[k - 1]; first >
// last means that there is no diagonal.
template <class T> struct dia_triangle {
  dia_matrix<T> a;
  member me;
  index_t first, last; // positions of the strict triangle, from 1
  const T *main;       // null: ones

  // Whether no distance comes twice.
  bool ascends() const {
    // Compares the neighbours at positions l and l + 1. Equal distances fail as well as descending
    // ones; ranges of fewer than two diagonals pass.
    for (int64_t l = first; l < last; ++l) {
      if (a.distances[l - 1] >= a.distances[l]) return false;
    }
    return true;
  }

  // The distance of the diagonal next to the main one, at most m, which is also the answer if there is none. 0 if it
  // lies on the wrong side.
  int64_t block_length(int64_t m) const {
    // In ascending order the main diagonal's neighbour is the last one of a lower triangle and the
    // first one of an upper triangle.
    const index_t next = me.is_lower() ? last : first;
    // An upper triangle of a matrix without diagonals comes with first and last both 0, so a
    // position of 0 has to be caught before distances[-1] is read.
    const int64_t distance = first > last || next == 0 ? 0 : int64_t(a.distances[next - 1]);
    // No two of the m rows are farther apart than m - 1, so a diagonal beyond m links none of them
    // and the whole triangle is one block.
    if (distance == 0 || distance > m || distance < -m) return m;
    // Distances -5, -2 of a lower triangle give 2: rows 0 and 1 are independent, row 2 needs row
    // 0. A neighbour at +3 would give -3, which becomes 0 and makes solve return with the sides
    // untouched.
    return std::max<int64_t>(me.is_lower() ? -distance : distance, 0);
  }
};

// What the solved rows of a block contribute is taken away from the rows that depend on them, diagonal by diagonal.
template <bool conjugates, class T>
static void take_block_away(const dia_triangle<T> &t, int64_t m, index_range block, const right_sides<T> &sides) {
  // Transposed lower triangles go through their diagonals from last to first, the others from
  // first to last. The order decides in which order a row's terms are rounded.
  const bool transposes = t.me.is_transposed(), turns = transposes && t.me.is_lower();
  // The opposite of `forwards` in solve. It affects nothing but the prefetch, which looks 8192
  // bytes, or 1024 doubles, towards lower rows.
  const bool backwards = transposes == t.me.is_lower();
  const index_range all{0, m};
  for (int64_t k = t.first; k <= t.last; ++k) {
    // With positions 1 to 3, turned, k = 1 gives l = 2 and k = 3 gives l = 0; otherwise l is k -
    // 1.
    const int64_t l = (turns ? int64_t(t.last) - (k - t.first) : k) - 1, distance = t.a.distances[l];
    // Coefficients lie in the row that gives, or in the one that takes.
    const index_range rows =
        transposes ? rows_of_diagonal(distance, block, all) : rows_of_diagonal(distance, all, block);
    // Near the edge of the matrix a diagonal may have no row that links the block to others.
    if (rows.is_empty()) continue;
    const T *const diagonal = t.a.diagonal(l);
    // i is the row of the coefficient. Untransposed, row i takes from row i + distance;
    // transposed, row i gives to row i + distance. For distance -2 and the block of rows 0 and 1,
    // coefficients 2 and 3 take x[0] and x[1] away from x[2] and x[3].
    const int64_t to = transposes ? distance : 0, from = distance - to;
    for (int64_t c = sides.first; c < sides.last; ++c) {
      T *const x = sides.element(0, c);
      each_register<T>(
          rows.begin, rows.end, [=]<class V>(V, int64_t i) __attribute__((always_inline)) {
            T *const y = x + i + to;
            // Hardware doesn't foresee blocks that go backwards.
            if (backwards) __builtin_prefetch(diagonal + i - 8192 / int64_t(sizeof(T)));
            // Reads and writes go to the same column. They don't overlap because diagonals are at
            // least a block's length away from the main one, so whole registers can be loaded and
            // stored.
            store(y, take_away<T, conjugates>(load<V>(y), load<V>(diagonal + i), load<V>(x + i + from)));
          });
    }
  }
}

// A row that takes what it needs of the solved ones itself: that of the farthest diagonal first, as it would get it
// from blocks of one row. For its neighbour it only waits at last.
template <bool conjugates, class T>
static void solve_row(const dia_triangle<T> &t, int64_t m, int64_t i, const right_sides<T> &sides, bool is_vector) {
  using E = element_register<T>;
  const bool transposes = t.me.is_transposed(), is_lower = t.me.is_lower();
  const T d = t.main ? load<T>(t.main + i) : number<T>(1);
  // Prepared once per row and applied in all columns. Conjugation happens here, so the division
  // itself needn't know of it.
  const pivot<T> by(conjugates ? conjugate(d) : d, !is_complex<T> && is_vector);
  for (int64_t c = sides.first; c < sides.last; ++c) {
    T *const x = sides.element(0, c);
    // The sum stays in a register and x(i) is written once, after its last term.
    E sum = load<E>(x + i);
    for (int64_t k = t.first; k <= t.last; ++k) {
      // Lower triangles have their farthest diagonal first, upper ones last, hence the reversal
      // for upper ones.
      const int64_t l = (is_lower ? k : int64_t(t.last) - (k - t.first)) - 1;
      // Transposed, the coefficient for row i lies in row i - distance, the one that gives;
      // otherwise it lies in row i itself.
      const uint64_t distance = int64_t(t.a.distances[l]), other = transposes ? i - distance : i + distance;
      // Unsigned numbers let one comparison check both ends: for i = 1 and distance -3, other
      // wraps to 2^64 - 2, which is not below m.
      if (other >= uint64_t(m)) continue; // there are distances of any size
      sum = take_away<T, conjugates>(sum, load<E>(t.a.diagonal(l) + (transposes ? other : i)), load<E>(x + other));
    }
    store(x + i, t.main ? by.apply(sum) : sum);
  }
}

// Walks the rows in the order in which they become known, by single rows or by blocks. Both ways
// overwrite the right-hand sides with the solution.
template <bool conjugates, class T>
static void solve(const dia_triangle<T> &t, int64_t m, const right_sides<T> &sides, bool is_vector) {
  if (m < 1 || sides.last <= sides.first) return;
  const int64_t length = t.block_length(m);
  // The neighbour lies on the wrong side of the main diagonal; the sides stay as they came, not
  // even divided.
  if (length < 1) return;
  // Lower triangles and transposed upper ones start at row 0, the other two kinds at row m - 1.
  const bool forwards = t.me.is_lower() != t.me.is_transposed();
  // For m > 1 a length of 1 means a neighbour right beside the main diagonal. For m = 1 it may
  // just be m, with a range that holds no usable diagonal, so that case goes to the blocks. Strict
  // ascent puts the other diagonals farther out on the same side, so solve_row reads only solved
  // rows.
  if (length == 1 && m > 1 && t.ascends()) {
    for (int64_t i = 0; i < m; ++i) solve_row<conjugates>(t, m, forwards ? i : m - 1 - i, sides, is_vector);
    return;
  }
  // For m = 10 and length 4, blocks begin at 0, 4 and 8 going forwards, and at 6, 2 and 0 going
  // backwards; the last has two rows either way.
  for (int64_t done = 0; done < m; done += length) {
    const int64_t rows = std::min(length, m - done), begin = forwards ? done : m - done - rows;
    // The division has to come before take_block_away, which spreads the finished values. A null
    // main diagonal stands for ones and needs no division.
    if (t.main && is_vector)
      divide_rows(rows, conjugates, t.main + begin, sides.element(begin, 0));
    else if (t.main)
      divide_rows(rows, conjugates, t.main + begin, sides, begin);
    // Behind the last block no row is waiting. This also keeps a range that merely repeats the
    // main diagonal from being used, since its block covers all m rows.
    if (done + rows < m) take_block_away<conjugates>(t, m, {begin, begin + rows}, sides);
  }
}

// Looks through all stored distances, in whatever order, and divides by each diagonal at distance
// 0. If none is stored the sides stay as they are; if it is stored twice they are divided twice.
template <class T>
static void divide(const dia_matrix<T> &a, int64_t m, bool conjugated, const right_sides<T> &sides, bool is_vector) {
  for (int64_t l = 0; l < a.count; ++l) {
    if (a.distances[l] != 0) continue;
    if (is_vector)
      divide_rows(m, conjugated, a.diagonal(l), sides.element(0, 0));
    else
      divide_rows(m, conjugated, a.diagonal(l), sides, 0);
  }
}

// The position counts from 1. It is widened before the product, which 32 bits may not hold:
// position 4 with an lval of 1000000000 begins at element 3000000000.
template <class T> static const T *main_diagonal(const T *val, const index_t *lval, const index_t *main_pos) {
  return val + (int64_t(*main_pos) - 1) * *lval;
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// A vector is column 0 alone, so its leading dimension doesn't matter and can be 0.
#define ONE_VECTOR(T) (right_sides<T>{x, 0, 0, 1})
// Turns columns counted from 1, both ends included, into a half-open range from 0: 5 to 8 become 4
// up to 8, four columns.
#define COLUMNS(T) (right_sides<T>{b, *ldb, int64_t(*first) - 1, *last})
// The letters of the name are read at compile time, so conjugation is a template argument and
// costs the loops nothing. The count of diagonals is left at 0 because the triangle goes by
// tri_first and tri_last.
#define SOLVE(T, name, main, sides, is_vector)                                                                         \
  constexpr zelk::member me = zelk::member_named(#name);                                                               \
  solve<me.is_conjugated(), T>({{val, *lval, idiag, 0}, me, *tri_first, *tri_last, main}, *m, sides, is_vector)

// The null pointer says that the diagonal holds ones. The parallel entry solves just the columns
// it is given, first to last.
#define DEFINE_UNIT(T, name)                                                                                           \
  void ZELK_SPBLAS(name##__svout_seq) ZELK_DIA_SVOUT_UNIT_ARGS(index_t, T) {                                           \
    SOLVE(T, name, nullptr, ONE_VECTOR(T), true);                                                                      \
  }                                                                                                                    \
  void ZELK_SPBLAS(name##__smout_par) ZELK_DIA_SMOUT_UNIT_ARGS(index_t, T) {                                           \
    (void)unused_ndiag;                                                                                                \
    SOLVE(T, name, nullptr, COLUMNS(T), false);                                                                        \
  }
ZELK_DIA_UNIT_SOLVES(DEFINE_UNIT)
#define DEFINE_UPPER(T, name)                                                                                          \
  void ZELK_SPBLAS(name##__svout_seq) ZELK_DIA_SVOUT_UPPER_ARGS(index_t, T) {                                          \
    SOLVE(T, name, main_diagonal(val, lval, main_pos), ONE_VECTOR(T), true);                                           \
  }                                                                                                                    \
  void ZELK_SPBLAS(name##__smout_par) ZELK_DIA_SMOUT_UPPER_ARGS(index_t, T) {                                          \
    (void)unused_ndiag;                                                                                                \
    SOLVE(T, name, main_diagonal(val, lval, main_pos), COLUMNS(T), false);                                             \
  }
ZELK_DIA_UPPER_SOLVES(DEFINE_UPPER)
#define DEFINE_LOWER(T, name)                                                                                          \
  void ZELK_SPBLAS(name##__svout_seq) ZELK_DIA_SVOUT_LOWER_ARGS(index_t, T) {                                          \
    (void)unused_outer;                                                                                                \
    SOLVE(T, name, main_diagonal(val, lval, main_pos), ONE_VECTOR(T), true);                                           \
  }                                                                                                                    \
  void ZELK_SPBLAS(name##__smout_par) ZELK_DIA_SMOUT_LOWER_ARGS(index_t, T) {                                          \
    (void)unused_ndiag, (void)unused_outer;                                                                            \
    SOLVE(T, name, main_diagonal(val, lval, main_pos), COLUMNS(T), false);                                             \
  }
ZELK_DIA_LOWER_SOLVES(DEFINE_LOWER)

#define DEFINE_DIAGONAL(T, name)                                                                                       \
  void ZELK_SPBLAS(name##__svout_seq) ZELK_DIA_SVOUT_DIAGONAL_ARGS(index_t, T) {                                       \
    divide<T>({val, *lval, idiag, *ndiag}, *m, zelk::member_named(#name).is_conjugated(), ONE_VECTOR(T), true);        \
  }                                                                                                                    \
  void ZELK_SPBLAS(name##__smout_seq) ZELK_DIA_SMOUT_DIAGONAL_ARGS(index_t, T) {                                       \
    divide<T>({val, *lval, idiag, *ndiag}, *m, zelk::member_named(#name).is_conjugated(), {b, *ldb, 0, *n}, false);    \
  }
ZELK_DIA_DIAGONAL_SOLVES(DEFINE_DIAGONAL)

// Solves with a triangle or the diagonal, for one vector and for some columns of a dense matrix.
#include "rounding/orders.h"
#include "rounding/quotients.h"
#include "rounding/terms.h"
#include "spblas/coo/triangle_by_rows.h"
#include "spblas/diagonal_quotients.h"
#include "spblas/substitution.h"
#include "zelk_avx2/spblas_coo.h"

namespace zelk::ZELK_WIDTH {

// What finishes a row's elements. Double complex numbers multiply by a reciprocal, all others divide.
template <class T> struct row_divisor {
  // Kept beside the divisor because apply() must hand x back untouched for a unit diagonal, with
  // no step that could round it.
  bool is_unit;
  pivot<T> by;
  // With a unit diagonal, d plays no part: the pivot is made from 1 and apply() passes it by.
  // Otherwise a conjugated solve conjugates d once here, so apply() needn't know of it. The last
  // argument is false only for double complex numbers with a diagonal that isn't unit.
  row_divisor(bool is_unit, bool conjugated, T d)
      : is_unit(is_unit), by(is_unit      ? number<T>(1)
                             : conjugated ? conjugate(d)
                                          : d,
                             is_unit || !std::is_same_v<T, zelk_complex_double>) {}
  template <class V> ZELK_INLINE V apply(V x) const { return is_unit ? x : by.apply(x); }
};

// ---- with rows ----

template <class T> inline constexpr row_sum sum_order = !is_complex<T> ? running
                                                        : std::is_same_v<T, zelk_complex_double>
                                                            ? quarters_16_4
                                                            : row_sum{{{16, 16, false, meeting::neighbours}, {0, 4}}};
// difference_step takes the conjugation as its own parameter, while plain_step has to be wrapped
// for it. substitute_entries() uses plain_step for double complex numbers too.
template <bool conjugates, class T> using sum_step =
    std::conditional_t<std::is_same_v<T, zelk_complex_double>, difference_step<conjugates>,
                       std::conditional_t<conjugates, conjugating<plain_step>, plain_step>>;

// The rows as substitute() takes them.
template <class T> struct rows_of_triangle {
  triangle_by_rows<T> *all;
  index_t first_column;
  // Changes `all`: entries that are in order are used up as they are taken, so a row can be asked
  // for only once, from the first on for lower triangles and from the last on for upper ones. The
  // terms lie in buffers that the next call overwrites.
  ZELK_INLINE csr_row<T> row(int64_t i) const { return all->row(i); }
  template <bool> ZELK_INLINE void prefetch_behind(const csr_row<T> &) const {}
};

// `is_lower` has to match what `rows` was built with: here it sets the direction of the solve,
// there it decides which entries are kept and from which end they are taken.
template <bool conjugates, bool is_lower, class T, layout order>
static void substitute_rows(triangle_by_rows<T> &rows, const right_sides<T, order> &sides, bool is_unit) {
  // Looks up rows.diagonal only when called. take() sets it anew for each row, so the row has to
  // be fetched before this is called, and no other row in between.
  const auto diagonal = [&](csr_row<T> &, index_t) __attribute__((always_inline)) {
    return row_divisor<T>(is_unit, conjugates, is_unit ? T{} : rows.diagonal);
  };
  // part::all needs no further test of the columns, since take() has already dropped the diagonal
  // and whatever lies on its other side or outside the matrix.
  substitute<!is_lower, sum_order<T>, sum_step<conjugates, T>, part::all>(
      rows.m, rows_of_triangle<T>{&rows, rows.a.base}, sides, diagonal);
}

// ---- without memory: every row looks through all entries ----

// Products are counted over all entries, whether or not they are in the row.
template <row_sum how, bool conjugates, class T, layout order>
static void substitute_entries(const triangle_by_rows<T> &rows, const right_sides<T, order> &sides, bool is_unit) {
  using S = element_register<T>;
  using step = std::conditional_t<conjugates, conjugating<plain_step>, plain_step>;
  const coordinates<T> &a = rows.a;
  // Costs about m · count steps for each right side, but needs no memory. It reads only the matrix
  // and has(), so a sort() that failed halfway does no harm.
  for (int64_t i = 0; i < rows.m; ++i) {
    // Rows are named with their base, as the entries name them. With m = 4 and base 1, a lower
    // triangle goes through 1, 2, 3, 4 and an upper one through 4, 3, 2, 1.
    const index_t own = index_t((rows.is_lower ? i : rows.m - 1 - i) + a.base);
    T diagonal{};
    for (int64_t p = 0; p < rows.count && !is_unit; ++p) {
      // Doesn't stop at the first match: the last diagonal entry has to win, as it does in take().
      if (a.rows[p] == own && a.columns[p] == own) diagonal = anywhere(a.values)[p];
    }
    const row_divisor<T> by(is_unit, conjugates, diagonal);
    for (int64_t c = sides.first; c < sides.last; ++c) {
      const auto add = [&](S &sum, int64_t p, bool is_single) {
        // has() admits only columns that were solved in earlier rounds, so the x read below is
        // final, although solutions and right sides share their memory.
        if (a.rows[p] != own || !rows.has(own, a.columns[p])) return;
        const S value = load<S>(a.values + p), x = load<S>(sides.element(a.columns[p], c));
        sum = is_complex<T> && is_single ? half_fused_step<conjugates>::template add<T, false>(sum, value, x)
                                         : step::template add<T, false>(sum, value, x);
      };
      const S sum = sum_row<how>(0, std::max<int64_t>(rows.count, 0), one_at_a_time<S>(add));
      T *to = sides.element(own, c);
      // With a right side of 7, one entry 2 whose x is 1, and a diagonal of 5, this stores (7 - 2)
      // / 5 = 1.
      store(to, by.apply(S(load<S>(to) - sum)));
    }
  }
}

// Picks the order of summation, which decides the last bits of the result. For float a vector
// comes first, unit or not. For many columns, a unit lower triangle takes by_16_4 in both layouts,
// a unit upper one only if column-major, and the rest by_8.
template <bool conjugates, class T, layout order> static void
substitute_entries(const triangle_by_rows<T> &rows, const right_sides<T, order> &sides, bool is_unit, bool is_vector) {
  const auto with = [&]<row_sum how>() { substitute_entries<how, conjugates>(rows, sides, is_unit); };
  if constexpr (std::is_same_v<T, float>) {
    if (is_vector)
      with.template operator()<row_sum{{{16, 16}}}>();
    else if (is_unit && (rows.is_lower || order == layout::column_major))
      with.template operator()<by_16_4>();
    else
      with.template operator()<by_8>();
  } else if constexpr (std::is_same_v<T, double>) {
    with.template operator()<by_8>();
  } else if constexpr (std::is_same_v<T, zelk_complex_float>) {
    is_unit ? with.template operator()<by_8>() : with.template operator()<one_by_one>();
  } else {
    is_unit ? with.template operator()<half_rounded_by_lanes<double>>() : with.template operator()<by_4>();
  }
}

// ---- the diagonal alone ----

template <class T> static T sum_of_diagonal(const coordinates<T> &a, int64_t count, index_t own) {
  T sum{};
  for (int64_t p = 0; p < count; ++p) {
    // Several diagonal entries in a row add up here, unlike in a triangle: 2 and 3 give a divisor
    // of 5.
    if (a.rows[p] == own && a.columns[p] == own) sum = plus(sum, T(anywhere(a.values)[p]));
  }
  return sum;
}

// One pass gathers all divisors if there is memory for m of them. Without it, each row searches
// all entries again. Both ways add duplicates in the order of the entries, so they reach the same
// divisors.
template <class T, layout order> static void divide(const coordinates<T> &a, int64_t m, int64_t count, bool conjugated,
                                                    const right_sides<T, order> &sides, bool is_vector) {
  if (const work<T> sums = obtain<T>(m)) {
    std::fill_n(sums.get(), m, T{});
    for (int64_t p = 0; p < count; ++p) {
      // Widened before the base is taken off, so that the difference can't overflow. With base 1,
      // row 3 becomes 2, while row 0 becomes -1 and is left out.
      const int64_t i = int64_t(a.rows[p]) - a.base;
      if (a.rows[p] == a.columns[p] && i >= 0 && i < m) sums[i] = plus(sums[i], T(anywhere(a.values)[p]));
    }
    if (is_vector)
      divide_rows(m, conjugated, sums.get(), sides.element(a.base, 0));
    else
      divide_rows(m, conjugated, sums.get(), sides, a.base);
    return;
  }
  for (int64_t i = 0; i < m; ++i) {
    const T sum = sum_of_diagonal(a, count, index_t(i + a.base));
    if (is_vector) {
      T *to = sides.element(i + a.base, 0);
      store(to, to_element<T>(row_divisor<T>(false, conjugated, sum).apply(load<element_register<T>>(to))));
    } else {
      divide_rows(1, conjugated, &sum, sides, i + a.base);
    }
  }
}

template <bool conjugates, class T, layout order> static void solve(member me, const coordinates<T> &a, int64_t m,
                                                                    int64_t count, const right_sides<T, order> &sides,
                                                                    bool is_vector) {
  // Comes before anything is built, so an empty matrix or an empty range of columns leaves the
  // right sides as they are.
  if (m < 1 || sides.last <= sides.first) return;
  if (me.kind == matrix_kind::diagonal) return divide(a, m, count, conjugates, sides, is_vector);
  triangle_by_rows<T> rows(a, m, count, me.is_lower());
  // sort() runs only if the entries aren't in order, and only its failure leads to the slow way.
  // Rows of more than 512 entries count as out of order too, as they wouldn't fit the fixed
  // buffers.
  if (!rows.in_order && !rows.sort())
    substitute_entries<conjugates>(rows, sides, me.is_unit(), is_vector);
  else if (me.is_lower())
    substitute_rows<conjugates, true>(rows, sides, me.is_unit());
  else
    substitute_rows<conjugates, false>(rows, sides, me.is_unit());
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// The vector becomes column 0 of a matrix with one column, so its stride of 0 doesn't matter.
// Taking the base off x lets indices be used as stored: with base 1, index 1 meets x[0]. Real
// types never ask for conjugation and so share the code of the plain members.
#define DEFINE_ONE(T, name)                                                                                            \
  void ZELK_SPBLAS(name##__svout_seq) ZELK_COO_SVOUT_ARGS(index_t, T) {                                                \
    constexpr zelk::member me = zelk::member_named(#name);                                                             \
    (void)unused_1, (void)unused_2, (void)unused_3;                                                                    \
    const right_sides<T, zelk::layout::column_major> sides{x - me.base, 0, 0, 1};                                      \
    solve<zelk::is_complex<T> && me.is_conjugated(), T>(me, {val, rowind, colind, me.base}, *m, *nnz, sides, true);    \
  }
ZELK_COO_SOLVES(DEFINE_ONE)
#define DEFINE_MANY(T, name)                                                                                           \
  void ZELK_SPBLAS(name##__smout_par) ZELK_COO_SMOUT_ARGS(index_t, T) {                                                \
    constexpr zelk::member me = zelk::member_named(#name);                                                             \
    (void)unused_1, (void)unused_2;                                                                                    \
    const right_sides<T, me.layout> sides{b - me.base, *ldb, int64_t(*first) - 1, *last};                              \
    solve<zelk::is_complex<T> && me.is_conjugated(), T>(me, {val, rowind, colind, me.base}, *m, *nnz, sides, false);   \
  }
ZELK_COO_SOLVES_FOR_MANY(DEFINE_MANY)

// Products that take the whole matrix in one call: its diagonal, and transposed triangles.
#include "rounding/scaling.h"
#include "spblas/axpy.h"
#include "spblas/csr/orders.h"
#include "storage/row_terms.h"
#include "zelk_avx2/spblas.h"

namespace zelk::ZELK_WIDTH {

// The diagonal entries of a row, times alpha and x. In registers, 64-bit kernels scale x first, the others the value.
template <class T> struct diagonal_terms {
  using S = T;
  static constexpr bool packed = true;
  csr_row<T> row;
  index_t own;
  T alpha, x;

  template <bool rounded, class V> ZELK_INLINE void add(V &sum, int64_t i) const {
    if constexpr (lanes<V> == 1) {
      // No early exit: if a row stores its diagonal more than once, all of these entries join the
      // sum.
      if (row.columns[i] == own) sum = fma<T>(row.value(i) * alpha, x, sum);
    } else {
      const V value = load<V>(row.values + i);
      const V next = wide_index ? fma(value, broadcast<V>(alpha * x), sum)
                                : fma(value * broadcast<V>(alpha), broadcast<V>(x), sum);
      // The product is formed in all lanes, but only those whose column is the row's own take it;
      // the others keep their sum.
      sum = lanes_in<part::diagonal, V>(row.columns + i, own) ? next : sum;
    }
  }
};

// A diagonal member gathers one sum for the row's own element of y; a triangle spreads x of this
// row over the elements that its columns name, so there y changes with each entry.
template <member me, class T>
requires(!is_complex<T>) static void add_row(const csr_row<T> &row, index_t own, T alpha, const T *x_at,
                                             unaligned<T> *y) {
  const T x = load<T>(x_at);
  if constexpr (me.kind == matrix_kind::diagonal) {
    const T sum =
        sum_row<find(product_orders, me, wide_index)>(row.begin, row.end, diagonal_terms<T>{row, own, alpha, x});
    // A sum of zero leaves y untouched, down to the sign of a zero. A NaN compares unequal to zero
    // and so still reaches y.
    if (sum != 0) y[own] = sum + y[own];
  } else {
    constexpr int group = find(transposed_groups, me, wide_index);
    // With a group of 4, a row of ten entries has eight that multiply the value by alpha·x and two
    // that scale the value first. A group of 0 sends all entries the second way, and the test
    // keeps it from being a divisor.
    const int64_t grouped = group ? row.begin + (row.end - row.begin) / group * group : row.begin;
    const T scaled_x = alpha * x;
    for (int64_t p = row.begin; p < row.end; ++p) {
      const index_t column = row.columns[p];
      // Entries outside the triangle are skipped but keep their place in the groups, since p is
      // compared with a boundary drawn over the whole row. Dropping them beforehand would change
      // how the others round.
      if (!lies_in<read_part(me)>(column, own)) continue;
      const T value = row.value(p);
      y[column] = p < grouped ? fma<T>(value, scaled_x, y[column]) : fma<T>(alpha * value, x, y[column]);
    }
    if (me.is_unit()) y[own] = fma<T>(alpha, x, y[own]);
  }
}

// alpha·a·x joins an element of y. Double complex numbers round more products than single ones.
template <member me, class T>
requires is_complex<T>
static void add_row(const csr_row<T> &row, index_t own, T alpha, const T *x, unaligned<T> *y) {
  using S = element_register<T>;
  constexpr bool is_diagonal = me.kind == matrix_kind::diagonal;
  constexpr bool rounds_singles = !me.is_single() || (me.operation == operation::transposed && me.is_unit());
  const int64_t group = complex_transposed_group(me, wide_index);
  // Here the group is a divisor without a test, so complex_transposed_group() must not give 0 for
  // a triangle. A diagonal member has no groups: all its entries count as single ones.
  const int64_t grouped = is_diagonal ? row.begin : row.begin + (row.end - row.begin) / group * group;
  for (int64_t p = row.begin; p < row.end; ++p) {
    const index_t column = row.columns[p];
    if (is_diagonal ? column != own : !lies_in<read_part(me)>(column, own)) continue;
    const bool is_single = p >= grouped, rounds = rounds_singles && is_single;
    const S a = scaled_entry<me.conjugates()>(alpha, load<S>(row.values + p), !rounds), b = load<S>(x);
    const S old = load<S>(y + column);
    store(y + column, rounds           ? add_half_fused<T>(old, b, a)
                      : me.is_single() ? plain_step::add<T, false>(old, a, b)
                                       : add_rounded_then_subtract<T>(old, b, a));
  }
  // The ones of a unit diagonal aren't taken from the matrix: alpha·x is added to the row's own
  // element once its stored entries are done.
  if constexpr (!is_diagonal && me.is_unit()) {
    const S old = load<S>(y + own), a = to_register(alpha), b = load<S>(x);
    store(y + own, me.is_single() ? plain_step::add<T, false>(old, a, b) : add_half_fused<T>(old, b, a));
  }
}

// The identity: no matrix is read.
constexpr bool is_identity(member m) { return m.kind == matrix_kind::diagonal && m.is_unit(); }

template <member me, class T>
static void whole_product(index_t m, index_t k, T alpha, csr_matrix<T> a, const T *x, T *y, T beta) {
  // Must come before any row, as the rows add to y. It covers k elements, while the loop below
  // runs over m rows.
  scale_all<true>(k, beta, y);
  if constexpr (is_identity(me)) {
    axpy(m, alpha, x, y);
  } else {
    // Only y is shifted to stored indices; x goes to add_row() as the address of the row's own
    // element, counted from zero.
    auto *stored_y = anywhere(y - a.first_column);
    for (int64_t i = 0; i < m; ++i) {
      const csr_row<T> row = a.row(i);
      a.prefetch_behind(row);
      add_row<me, T>(row, i + a.first_column, alpha, x + i, stored_y);
    }
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// The first field of the matrix is false for the identity and when there are no rows, the two
// cases in which whole_product() asks for no row.
#define DEFINE(T, name)                                                                                                \
  void ZELK_SPBLAS(name##__mvout_seq) ZELK_MVOUT_SEQ_ARGS(index_t, T) {                                                \
    constexpr zelk::member me = zelk::member_named(#name);                                                             \
    whole_product<me, T>(*m, *k, *alpha, {*m > 0 && !is_identity(me), val, indx, pntrb, pntre, me.base}, x, y, *beta); \
  }
ZELK_CSR_REAL_WHOLE_PRODUCTS(DEFINE)
ZELK_CSR_COMPLEX_WHOLE_PRODUCTS(DEFINE)

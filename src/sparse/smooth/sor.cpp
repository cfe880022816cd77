// Successive over-relaxation, forward: on a CSR matrix as it is stored, and on the split form, together with its
// product.
#include "rounding/orders.h"
#include "rounding/quotients.h"
#include "rounding/scaling.h"
#include "rounding/terms.h"
#include "simd/width.h"
#include "zelk_avx2/sparse_smooth.h"

namespace zelk::ZELK_WIDTH {

// Improves x by one forward sweep, row after row, so that later rows read elements that are
// already new. The stored form finds each row's whole residual and scales it by the diagonal's
// reciprocal. The split form takes its diagonal as ones, subtracts the stored entries in their own
// rows and carries their mirror images into b, which is therefore changed. Its outer entries are
// found by a running count, so its rows have to be walked from 0 upwards. The product with a
// vector reads the same split form and writes only y.
template <class T> static void scale_start(index_t n, T alpha, T *x) {
  if (!equals(alpha, 1)) scale_all(n, alpha, x);
}

// ---- as it is stored ----

template <class T> struct sor_rows {
  index_t n, base;
  // Starts and ends are separate arrays, so rows needn't adjoin. Both, and the columns, count from
  // base.
  const unaligned<index_t> *rows_start, *rows_end, *columns;
  const T *values;
};

// Values of a row whose diagonal counts as ones.
template <class T> struct with_ones {
  using element = T;
  const T *values;
  const unaligned<index_t> *columns;
  index_t own;
  template <class V> ZELK_INLINE V take(int64_t i) const {
    return from_elements<V, T>([=, this](int l) {
      // Columns are compared with the base still in them, so own has to carry it, too. A stored
      // diagonal value isn't read.
      const T value = columns[i + l] == own ? number<T>(1) : T(anywhere(values)[i + l]);
      return to_register(value);
    });
  }
};

template <bool unit, class T> static void relax_rows(const sor_rows<T> &a, T omega, T *x, const unaligned<T> *b) {
  constexpr row_sum order = is_complex<T> ? one_by_one : rounded_by_8;
  using step = subtracted<plain_step>;
  T inverse = number<T>(1); // stays from row to row
  for (index_t i = 0; i < a.n; ++i) {
    const index_t begin = a.rows_start[i] - a.base, end = a.rows_end[i] - a.base, own = i + a.base;
    // With base 1, row 0 has own = 1, and x - 1 lets column 1 reach x[0]. The columns themselves
    // never need shifting.
    const at_positions<T, index_t> of_x{x - a.base, a.columns};
    const auto right_side = to_register(T(b[i]));
    element_register<T> sum;
    if constexpr (unit) {
      // The sum also takes away the old x[i], which makes it the row's residual. For row 1 with
      // entries 2 and 1, b = 10 and x = (2, 3), that is 10 - 4 - 3 = 3, and omega = 1 turns x[1]
      // into 6.
      sum = sum_row<order>(begin, end, products_of<step>(with_ones<T>{a.values, a.columns, own}, of_x), right_side);
    } else {
      sum = sum_row<order>(begin, end, products_of<step>(in_a_row<T>{a.values}, of_x), right_side);
      // Searched from the back, so the last of several diagonal entries gives the reciprocal.
      // Without one, p ends at begin - 1, and the test below keeps the values from being read
      // there.
      index_t p = end - 1;
      while (p >= begin && a.columns[p] != own) --p;
      if (p >= begin) inverse = reciprocal<T>(anywhere(a.values)[p]);
    }
    const T rest = to_element<T>(sum), old = anywhere(x)[i];
    // Either way omega·inverse·rest is added, but which two factors are multiplied first decides
    // the rounding.
    anywhere(x)[i] = is_complex<T> ? add_whole_product(old, times(omega, inverse), rest)
                                   : add_whole_product(old, inverse, times(omega, rest));
  }
}

// ---- the split form ----

template <class T> struct split_form {
  index_t n, cols;
  // row_ptr holds n + 1 positions; these and the columns count from 0, with no base to remove.
  const unaligned<index_t> *row_ptr, *columns;
  const T *values;
  // Outer entries have counts but no starts: those of row i begin where those of row i - 1 end.
  const uint8_t *outer_count;
  // Counted from x + n, so offset 0 is the first outer column.
  const unaligned<int16_t> *offsets;
  const T *outer_values;

  bool has_outer() const { return cols > n; }
};

// Takes the products of entries i to end - 1 from a row's sum: fours as a whole, the others one by one, the last first.
// Single precision rounds products before it widens them.
template <class T, class X>
static double_of<T> subtract_entries(double_of<T> sum, int64_t i, int64_t end, const T *values, const X &x) {
  if constexpr (std::is_same_v<T, double>) {
    return subtract_fours(sum, i, end, in_a_row<T>{values}, x);
  } else {
    using W = double_of<T>;
    const auto product = [&](int64_t k) {
      return as<W>(times(T(anywhere(values)[k]), T(anywhere(x.at)[x.positions[k]])));
    };
    // From i = 0 to end = 7, products 0 + 2 and 1 + 3 are added up and taken away together; then
    // 6, 5 and 4 follow singly.
    for (; i <= end - 4; i += 4) {
      const W even = plus(product(i), product(i + 2)), odd = plus(product(i + 1), product(i + 3));
      sum = plus(sum, negated(plus(even, odd)));
    }
    for (int64_t k = end - 1; k >= i; --k) sum = plus(sum, negated(product(k)));
    return sum;
  }
}

// (1 - omega)·x + omega·rest
template <class T> static T relaxed(T omega, T x, double_of<T> rest) {
  if constexpr (std::is_same_v<T, double>) {
    // For omega = 1.5, x = 2 and rest = 4 this is 2 + 1.5·2 = 5; the other branch gets there by -1
    // + 6.
    return fma(omega, rest - x, x);
  } else {
    const T kept = times(plus(number<T>(1), negated(omega)), x);
    return as<T>(add_whole_product(as<double_of<T>>(kept), as<double_of<T>>(omega), rest));
  }
}

template <class T> static void relax_split(const split_form<T> &a, T alpha, T omega, T *x, unaligned<T> *b) {
  const bool from_zero = is_zero(alpha);
  // With alpha zero the outer elements are scaled as well, because the rows then skip their
  // products with them.
  scale_start(from_zero ? a.cols : a.n, alpha, x);
  int64_t outer = 0;
  for (index_t i = 0; i < a.n; ++i) {
    const index_t begin = a.row_ptr[i], end = a.row_ptr[i + 1];
    T own;
    if (from_zero) {
      // Elements that the sweep hasn't reached are zero, and b[i] has already lost its products
      // with the earlier ones, so there is nothing left to subtract.
      own = times(omega, T(b[i]));
    } else {
      auto rest = as<double_of<T>>(T(b[i]));
      if (a.has_outer()) {
        const int64_t next = outer + a.outer_count[i];
        rest = subtract_entries<T>(rest, outer, next, a.outer_values, at_positions<T, int16_t>{x + a.n, a.offsets});
        outer = next;
      }
      rest = subtract_entries<T>(rest, begin, end, a.values, at_positions<T, index_t>{x, a.columns});
      own = relaxed(omega, T(anywhere(x)[i]), rest);
    }
    anywhere(x)[i] = own;
    for (index_t p = begin; p < end; ++p) {
      auto &below = b[a.columns[p]];
      // An entry (0, 2) of value 3 stands for (2, 0), too: once x[0] is 2, b[2] loses 6 before row
      // 2 reads it.
      below = add_whole_product(T(below), negated(T(anywhere(a.values)[p])), own);
    }
  }
}

template <class T> static void multiply_split(const split_form<T> &a, T alpha, T beta, const T *x, T *y) {
  // All of y has to be scaled before the loop, since a row also adds to the elements of other
  // rows.
  scale_all(a.n, beta, y);
  int64_t outer = 0;
  for (index_t i = 0; i < a.n; ++i) {
    const index_t begin = a.row_ptr[i], end = a.row_ptr[i + 1];
    const T own = anywhere(x)[i], scaled = times(alpha, own);
    // Beginning with x[i] itself counts the diagonal as 1.
    auto sum = to_register(own);
    sum = sum_row<rounded_one_by_one>(begin, end,
                                      products_of(in_a_row<T>{a.values}, at_positions<T, index_t>{x, a.columns}), sum);
    for (index_t p = begin; p < end; ++p) {
      auto &other = anywhere(y)[a.columns[p]];
      // With the single entry (0, 1) = 3, x = (1, 2), alpha = 1 and beta = 0, row 0 gives y[0] = 1
      // + 6 = 7 and adds 3 to y[1], which row 1 completes to 5.
      other = add_whole_product(T(other), T(anywhere(a.values)[p]), scaled);
    }
    if (a.has_outer()) {
      const int64_t next = outer + a.outer_count[i];
      const at_positions<T, int16_t> of_x{x + a.n, a.offsets};
      sum = sum_row<running>(outer, next, products_of(in_a_row<T>{a.outer_values}, of_x), sum);
      outer = next;
    }
    // Only the gathered sum still needs alpha; the products added to other rows had it in
    // `scaled`.
    anywhere(y)[i] = add_whole_product(T(anywhere(y)[i]), alpha, to_element<T>(sum));
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// The order has to match the fields of split_form, as they are filled by position.
#define SPLIT_FORM                                                                                                     \
  {                                                                                                                    \
    n, ncols, zelk::anywhere(row_ptr), zelk::anywhere(col_indx), values, outer_count, zelk::anywhere(offsets),         \
        outer_values                                                                                                   \
  }
// unit_diag is known only at run time, so it picks one of two instances, and the row loop has no
// test for it.
#define KERNELS(letter, T)                                                                                             \
  sparse_status ZELK_SPARSE(letter##_csr_seq_fw_sor_def) ZELK_SPARSE_SOR(index_t, , T) {                               \
    scale_start(n, alpha, x);                                                                                          \
    const auto relax = unit_diag ? relax_rows<true, T> : relax_rows<false, T>;                                         \
    relax({n, base, zelk::anywhere(rows_start), zelk::anywhere(rows_end), zelk::anywhere(col_indx), values}, omega, x, \
          zelk::anywhere(b));                                                                                          \
    return sparse_success;                                                                                             \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_csr_seq_sym_u_full_fw_sor) ZELK_SPARSE_SOR_SPLIT(index_t, , T) {                  \
    relax_split<T>(SPLIT_FORM, alpha, omega, x, zelk::anywhere(b));                                                    \
    return sparse_success;                                                                                             \
  }                                                                                                                    \
  sparse_status ZELK_SPARSE(letter##_csr_seq_nt_sym_full_u_mv) ZELK_SPARSE_MV_SPLIT(index_t, , T) {                    \
    multiply_split<T>(SPLIT_FORM, alpha, beta, x, y);                                                                  \
    return sparse_success;                                                                                             \
  }
KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)

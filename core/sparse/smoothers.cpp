// Smoothers with a handle's matrix: on what was prepared for them, or on the matrix as it is stored.
#include <algorithm>
#include <cstring>

#include "core/sparse/block_smoother.h"
#include "core/sparse/drivers.h"
#include "core/sparse/smoother_data.h"
#include "core/sparse/split_rows.h"
#include "frame/work.h"
#include "rounding/scaling.h"
#include "rounding/steps.h"
#include "sparse/kernels.h"
#include "sparse/solve/sweeps.h"

namespace zelk::ZELK_WIDTH {

// ---- symmetric Gauss-Seidel ----

static sparse_status check_symgs(int32_t operation, const sparse_handle &a, const sparse_descr &descr) {
  if (const sparse_status status = check_matrix(operation, a, descr)) return status;
  const bool complex = is_complex_type(a.data_type);
  // A real Hermitian matrix passes as a symmetric one.
  const bool symmetric = descr.type == sparse_symmetric || (descr.type == sparse_hermitian && !complex);
  // A symmetric matrix equals its transpose, so plain transposition changes nothing and is
  // allowed. The conjugate transpose of a complex one is another matrix.
  const bool conjugated = complex && operation == sparse_conjugate_transposed;
  return a.format == sparse_csr && symmetric && !conjugated && descr.diag == sparse_non_unit ? sparse_success
                                                                                             : sparse_not_supported;
}

// With the matrix in slices: threads share the products, and the sweeps run on one.
template <class T> static sparse_status smooth_in_slices(const sparse_matrix_data &m, const sparse_symgs_data &s,
                                                         int threads, T alpha, const T *b, T *x, T *y) {
  // The first row of the last slice, where the backward sweep starts: 20 rows make 3 slices, so
  // last is 16 and tail is 4. A tail of 0 means that the last slice is full.
  const int64_t n = m.rows, last = (int64_t(s.nslices) - 1) * 8;
  const index_t tail = index_t(n % 8);
  // All memory is obtained before x or y is written, so a failure leaves both as they were.
  const work<T> solution = obtain<T>(n + 1), sums = obtain<T>(n), reduced = obtain<T>(n);
  if (!solution || !sums || !reduced) return sparse_alloc_failed;
  T *const all = solution.get();
  const T *const inverse = static_cast<const T *>(m.side->diag->inverse);
  const auto multiply = [&](int32_t fill) {
    on_parts(std::min<int64_t>(threads, s.tasks), [&, parts = std::min<int64_t>(threads, s.tasks)](int part) {
      // Tasks are dealt out in turn: of 7 tasks on 3 threads, the first thread does 0, 3 and 6.
      for (int64_t task = part; task < s.tasks; task += parts)
        smooth_kernels<T>::multiply_task(m.side, &s, {sparse_triangular, fill, sparse_non_unit}, all, sums.get(), task);
    });
  };

  // With a zero alpha the old x isn't read at all, so a NaN in it has no effect. The product with
  // the upper triangle is then zero, and its computation is skipped.
  const bool from_zero = is_zero(alpha);
  for (int64_t i = 0; i < n; ++i) all[i] = from_zero ? T{} : times(alpha, T(anywhere(x)[i]));
  all[n] = T{}; // for rows that were filled up
  if (from_zero)
    std::fill_n(sums.get(), n, T{});
  else
    multiply(sparse_upper);
  const sparse_triangle &lower = s.lower, &upper = s.upper_sweep;
  const auto values = [](const void *array) { return static_cast<const T *>(array); };
  // The forward sweep needs the product of the upper triangle with the old x in sums. It works in
  // place on the solution and leaves in reduced what the backward sweep starts from, so the three
  // steps can't change places.
  sweep_kernels<T>::forward_1(nullptr, s.nslices, tail, lower.columns, values(lower.values), lower.start, lower.steps,
                              lower.masks, nullptr, lower.kinds, values(lower.inner), b, all, all, reduced.get(),
                              sums.get(), inverse);
  // This one goes from the last slice to the first, so most of its arrays are passed from their
  // last slice on.
  sweep_kernels<T>::backward_1(nullptr, s.nslices, tail, upper.columns, values(upper.values), upper.start,
                               upper.masks + last, nullptr, upper.kinds, values(upper.inner), reduced.get() + last, all,
                               all + last, sums.get() + last, inverse + last);
  // The sweeps worked on a copy with one more element than x has, so x gets the first n only.
  std::memcpy(static_cast<void *>(x), all, n * sizeof(T));
  if (y) {
    multiply(sparse_lower); // onto U·x
    std::memcpy(static_cast<void *>(y), sums.get(), n * sizeof(T));
  }
  return sparse_success;
}

// y may be null.
static sparse_status smooth(int32_t operation, const sparse_handle &a, const sparse_descr &descr, const void *alpha,
                            const void *b, void *x, void *y) {
  // The checks come first, so an empty matrix with a wrong description is still refused.
  if (const sparse_status status = check_symgs(operation, a, descr)) return status;
  if (a.rows == 0) return sparse_success;
  return run_with_type(a.data_type, [&]<class T>(T) {
    using kernels = smooth_kernels<T>;
    const sparse_matrix_data &m = *a.data;
    const T *const values = static_cast<const T *>(m.values), *const from = static_cast<const T *>(b);
    T *const to = static_cast<T *>(x);
    // Slices can be used only if they were made from the triangle that the description names.
    // Otherwise the kernels below take the arrays as they are stored.
    if (const sparse_symgs_data *slices = symgs_slices(a, descr.fill == sparse_lower))
      return smooth_in_slices<T>(m, *slices, threads_for(a, m), scalar<T>(alpha), from, to, static_cast<T *>(y));
    // Only a caller who wants y pays for the product with the new x.
    return y ? kernels::symgs_mv(m.rows, m.base, values, m.rows_start, m.rows_end, m.col_indx, scalar<T>(alpha), from,
                                 to, static_cast<T *>(y), descr)
             : kernels::symgs(m.rows, m.base, values, m.rows_start, m.rows_end, m.col_indx, scalar<T>(alpha), from, to,
                              descr);
  });
}

// ---- LU smoother ----

template <class T> static sparse_status smooth_lu(sparse_handle &a, const T *b, T *x) {
  using kernels = smooth_kernels<T>;
  // Packed rows have their diagonal and offsets apart already, so with them the kernel runs
  // without any copy. The second half of the counts is for outer entries.
  const sparse_matrix_data &m = *a.data;
  const index_t n = m.rows;
  if (const sparse_packed_rows *packed = packed_rows(a))
    return kernels::lu_packed(n, nullptr, packed->counts, packed->counts + n, packed->offsets,
                              static_cast<const T *>(packed->values), static_cast<const T *>(packed->diagonal), x, b);

  // The kernel wants rows without their diagonal.
  const index_t entries = stored_entries(n, m.rows_start, m.rows_end);
  // A negative count stands for a number of entries that can't be used here. Otherwise it includes
  // the diagonal, so the arrays below are large enough.
  if (entries < 0) return sparse_not_supported;
  // A thread keeps the two blocks that it releases last, for the next call: so the large ones come first.
  const work<T> values = obtain<T>(entries);
  const work<index_t> columns = obtain<index_t>(entries), row_ptr = obtain<index_t>(n + int64_t(1));
  const work<T> diagonal = obtain<T>(n);
  if (!row_ptr || !columns || !values || !diagonal) return sparse_alloc_failed;
  const unaligned<T> *const old = anywhere(static_cast<const T *>(m.values));
  index_t at = 0;
  // Splits each row into its diagonal and the rest. Row 1 with columns 0, 1 and 3 puts columns 0
  // and 3 in the list, and its entry for column 1 in diagonal[1]. Columns are numbered from 0 here
  // whatever the base of the matrix.
  for (index_t i = 0; i < n; ++i) {
    bool found = false;
    row_ptr[i] = at;
    each_entry(m, i, [&](int64_t column, int64_t p) {
      if (column == i) {
        // A later entry in the same place replaces an earlier one, as in the packed rows, so both
        // ways give the same result.
        diagonal[i] = old[p];
        found = true;
      } else {
        columns[at] = index_t(column);
        values[at++] = old[p];
      }
    });
    // Without a diagonal entry the row can't be solved for its own unknown. x is still unchanged
    // at this point.
    if (!found) return sparse_invalid_value;
  }
  row_ptr[n] = at;
  return kernels::lu(0, n, nullptr, diagonal.get(), values.get(), row_ptr.get(), columns.get(), x, b);
}

// ---- successive over-relaxation ----

// The sum of a row's diagonal entries, as the kernel takes them, without the one that counts: the last one.
template <class T> static T surplus(const sparse_matrix_data &m, index_t i, bool unit) {
  int64_t count = 0;
  T sum{}, last{};
  each_entry(m, i, [&](int64_t column, int64_t p) {
    if (column != i) return;
    ++count;
    // The previous entry is added only when another one follows, so the last never gets into the
    // sum. Entries 2, 3 and 5 give 2 + 3 = 5.
    sum = plus(sum, last);
    last = anywhere(static_cast<const T *>(m.values))[p];
  });
  // With a unit diagonal the stored values don't matter, only how many there are: three entries
  // give 2, and none gives -1.
  return unit ? number<T>(count - 1) : sum;
}

// Chooses between the split form and the stored arrays, and corrects the right-hand side where the
// kernel would count the diagonal wrongly.
template <class T> static sparse_status relax(const sparse_handle &a, const sparse_descr &descr, bool unit, T omega,
                                              T alpha, const T *b, T *x) {
  using kernels = smooth_kernels<T>;
  const sparse_matrix_data &m = *a.data;
  const index_t n = m.rows;
  // It takes the upper entries for the lower ones as they are.
  const bool symmetric = descr.type == sparse_symmetric || !is_complex<T>;
  const sparse_split_form *const split = unit && symmetric ? split_form(a) : nullptr;
  // The split form has no diagonal entries, so there is nothing to count, and the matrix is
  // treated as if each row had one.
  const diagonal_counts diagonals = split ? diagonal_counts{1, 1} : count_diagonals(m);
  // A missing entry is an error only if the diagonal is read. With a unit diagonal, surplus makes
  // up for it.
  if (!unit && diagonals.least == 0) return sparse_invalid_value;

  // The kernel for the split form uses b up. The other one takes the diagonal as often as it's stored: b makes up for
  // that.
  const bool changes_b = split || !diagonals.are_one();
  // The caller's b is never written, so a copy is made whenever b has to change.
  const work<T> own_b = changes_b ? obtain<T>(n) : nullptr;
  if (changes_b && !own_b) return sparse_alloc_failed;
  // Has to come before the loop below, which multiplies by the scaled x. It comes after the checks
  // and the allocation, so that an error leaves x unscaled.
  if (!equals(alpha, 1)) scale_all(n, alpha, x);
  for (index_t i = 0; i < n && changes_b; ++i) {
    const T old = anywhere(b)[i];
    // Adds the surplus times the row's x: with diagonal entries 2, 3 and 5 and x = 4, b grows by
    // (2 + 3) * 4 = 20. Rows with a single entry have a surplus of zero.
    own_b[i] = split ? old : add_whole_product(old, surplus<T>(m, i, unit), T(anywhere(x)[i]));
  }
  const T one = number<T>(1);
  if (split)
    return kernels::sor_split(n, m.cols, one, omega, split->row_ptr, split->col_indx,
                              static_cast<const T *>(split->values), split->outer_count, split->offsets,
                              static_cast<const T *>(split->outer_values), x, own_b.get());
  return kernels::sor(n, nullptr, one, omega, unit, m.base, m.rows_start, m.rows_end, m.col_indx,
                      static_cast<const T *>(m.values), x, changes_b ? own_b.get() : b);
}

// Tells wrong arguments from cases that are merely not supported, which have different status
// codes.
static sparse_status check_relaxation(int32_t sor_type, const sparse_handle &a, const sparse_descr &descr) {
  if (sor_type < sparse_sor_first || sor_type > sparse_sor_last || !valid_descr(descr)) return sparse_invalid_value;
  // There may be more columns than rows, whatever the type.
  if (const sparse_status status = check_matrix(sparse_as_is, a, {sparse_general, 0, 0})) return status;
  // A symmetric or Hermitian matrix must have both triangles stored, as the kernel for stored
  // arrays reads whole rows.
  const bool whole = descr.type == sparse_general ||
                     ((descr.type == sparse_symmetric || descr.type == sparse_hermitian) && descr.fill == sparse_full);
  if (a.format != sparse_csr || sor_type != sparse_sor_first || !whole) return sparse_not_supported;
  // Each row has an unknown of its own in x, so x can't be shorter than the number of rows.
  return a.rows <= a.cols ? sparse_success : sparse_invalid_value;
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

sparse_status ZELK_CORE_OF_HANDLE(symgs)(int32_t operation, sparse_handle *matrix, sparse_descr descr,
                                         const void *alpha, const void *b, void *x) {
  if (!matrix || !alpha || !b || !x) return sparse_not_initialized;
  // The null stands for y and selects the kernel without a product.
  return smooth(operation, *matrix, descr, alpha, b, x, nullptr);
}

sparse_status ZELK_CORE_OF_HANDLE(symgs_mv)(int32_t operation, sparse_handle *matrix, sparse_descr descr,
                                            const void *alpha, const void *b, void *x, void *y) {
  // Here y is required, since a null would silently turn this into the call above.
  if (!matrix || !alpha || !b || !x || !y) return sparse_not_initialized;
  return smooth(operation, *matrix, descr, alpha, b, x, y);
}

sparse_status ZELK_CORE_OF_HANDLE(lu_smoother)(int32_t operation, sparse_handle *matrix, sparse_descr descr,
                                               const void *b, void *x) {
  if (!matrix || !b || !x) return sparse_not_initialized;
  if (const sparse_status status = check_matrix(operation, *matrix, descr, true)) return status;
  if (matrix->format == sparse_csc || operation != sparse_as_is || descr.type != sparse_general)
    return sparse_not_supported;
  // Each row needs its own diagonal entry, which only a square matrix can have.
  if (matrix->rows != matrix->cols) return sparse_invalid_value;
  if (matrix->rows == 0) return sparse_success;
  return run_with_type(matrix->data_type, [&]<class T>(T) {
    // Both have the same signature, so one call serves blocks and single numbers.
    const auto smooth = matrix->format == sparse_bsr ? smooth_blocks<T> : smooth_lu<T>;
    return smooth(*matrix, static_cast<const T *>(b), static_cast<T *>(x));
  });
}

sparse_status ZELK_CORE_OF_HANDLE(sorv)(int32_t sor_type, sparse_handle *matrix, sparse_descr descr, const void *omega,
                                        const void *alpha, const void *b, void *x) {
  if (!matrix || !omega || !alpha || !b || !x) return sparse_not_initialized;
  if (const sparse_status status = check_relaxation(sor_type, *matrix, descr)) return status;
  if (matrix->rows == 0) return sparse_success;
  // For a general matrix the request for a unit diagonal is ignored, and the stored one is used.
  const bool unit = descr.type != sparse_general && descr.diag == sparse_unit;
  // Scalars come as untyped pointers and are read only here, where the matrix's data type is
  // known. They must be of that same type.
  return run_with_type(matrix->data_type, [&]<class T>(T) {
    return relax<T>(*matrix, descr, unit, scalar<T>(omega), scalar<T>(alpha), static_cast<const T *>(b),
                    static_cast<T *>(x));
  });
}

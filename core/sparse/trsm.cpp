// Solves with a handle's matrix for many right-hand sides.
#include "core/sparse/solves.h"
#include "dense/copies.h"
#include "frame/work.h"
#include "rounding/products.h"

namespace zelk::ZELK_WIDTH {

// Through columns of its own, so that y changes only when all are solved.
template <class T> static sparse_status solve_apart(int32_t operation, T alpha, sparse_handle &a,
                                                    const sparse_descr &descr, index_t count, strided<const T> x,
                                                    strided<T> y) {
  // Rows are counted in blocks, so a BSR matrix of 10 rows with blocks of 3 has vectors of 30
  // elements. The product is formed in 64 bits.
  const int64_t n = int64_t(a.rows) * a.data->block_size;
  int64_t elements;
  // A size that overflows even 64 bits is reported just like memory that can't be had.
  if (__builtin_mul_overflow(n, int64_t(count), &elements)) return sparse_alloc_failed;
  const work<T> columns = obtain<T>(elements);
  if (!columns) return sparse_alloc_failed;
  // Blocks of a transposed matrix aren't conjugated: all else is.
  const bool conjugated = is_complex<T> && a.format == sparse_bsr && operation == sparse_conjugate_transposed;
  // Solving with the conjugate transpose is done as a transposed solve on conjugated numbers:
  // conjugate x and alpha, solve, conjugate the result. So this runs once before the solve and
  // once after it, and does nothing in all other cases.
  const auto conjugate_all = [&] {
    for (int64_t i = 0; i < elements && conjugated; ++i) columns[i] = conjugate(columns[i]);
  };
  if (takes_sides_by_rows(operation, a, descr, count)) {
    // The buffer has its right-hand sides side by side, `count` elements to a row without gaps, so
    // that both leading dimensions passed on are `count`.
    copy_block<output::buffer>(n, count, strided<T>(columns.get(), count), x.transposed());
    const sparse_status status =
        solve_numbers<T>(operation, alpha, a, descr, {sparse_row_major, count, count, columns.get(), columns.get()});
    // A failed solve leaves y as it was.
    if (status == sparse_success) copy_block(n, count, y.transposed(), strided<const T>(columns.get(), count));
    return status;
  }
  // Here each right-hand side is one run of n elements, whatever the steps in x were, and the
  // solve works in place on them.
  copy_block<output::buffer>(count, n, strided<T>(columns.get(), n), x);
  conjugate_all();
  const right_sides<T> sides = {sparse_column_major, count, index_t(n), columns.get(), columns.get()};
  // solve_blocks is only told whether to transpose, so alpha must be conjugated here along with
  // the numbers. solve_numbers gets the operation itself and an alpha as it came.
  const sparse_status status =
      a.format == sparse_bsr
          ? solve_blocks<T>(operation != sparse_as_is, conjugated ? conjugate(alpha) : alpha, a, descr, sides)
          : solve_numbers<T>(operation, alpha, a, descr, sides);
  if (status != sparse_success) return status;
  conjugate_all();
  copy_block(count, n, y, strided<const T>(columns.get(), n));
  return sparse_success;
}

template <class T> static sparse_status solve_matrix(int32_t operation, T alpha, sparse_handle &a,
                                                     const sparse_descr &descr, int32_t layout, const T *x,
                                                     index_t columns, index_t ldx, T *y, index_t ldy) {
  const bool by_rows = layout == sparse_row_major;
  // Blocks take one vector as it lies, and diagonal ones also several, if both matrices lie as they want them.
  const bool as_they_lie = a.format == sparse_bsr && !(is_complex<T> && operation == sparse_conjugate_transposed) &&
                           ldx == ldy && (by_rows ? ldx == columns : ldx % a.data->block_size == 0) &&
                           (columns == 1 || (descr.type == sparse_block_diagonal && descr.diag != sparse_unit));
  // Without a buffer x and y share one leading dimension in right_sides, hence ldx == ldy.
  if (by_rows && ldx == ldy && takes_sides_by_rows(operation, a, descr, columns))
    return solve_numbers<T>(operation, alpha, a, descr, {layout, columns, ldx, x, y});
  if (as_they_lie) return solve_blocks<T>(operation != sparse_as_is, alpha, a, descr, {layout, columns, ldx, x, y});
  // By rows, right-hand side j begins at x + j and its elements are ldx apart. By columns it
  // begins at x + j * ldx and its elements are adjacent.
  if (by_rows) return solve_apart<T>(operation, alpha, a, descr, columns, {x, 1, ldx}, {y, 1, ldy});
  return solve_apart<T>(operation, alpha, a, descr, columns, {x, ldx}, {y, ldy});
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

sparse_status ZELK_CORE_SPARSE_TRSM(int32_t operation, const void *alpha, sparse_handle *matrix, sparse_descr descr,
                                    int32_t layout, const void *x, index_t columns, index_t ldx, void *y, index_t ldy) {
  if (!matrix || !alpha || !x || !y) return sparse_not_initialized;
  if (layout != sparse_row_major && layout != sparse_column_major) return sparse_invalid_value;
  if (const sparse_status status = check_solve(operation, *matrix, descr)) return status;
  // The least leading dimension: a row holds one element of each right-hand side, a column a whole
  // vector, counted in elements and not in blocks.
  const index_t length = layout == sparse_row_major ? columns : matrix->rows * matrix->data->block_size;
  if (columns < 0 || ldx < length || ldy < length) return sparse_invalid_value;
  // Comes after the checks, so that wrong arguments are reported for empty problems, too.
  if (matrix->rows == 0 || columns == 0) return sparse_success;
  return run_with_type(matrix->data_type, [&]<class T>(T) {
    return solve_matrix<T>(operation, scalar<T>(alpha), *matrix, descr, layout, static_cast<const T *>(x), columns, ldx,
                           static_cast<T *>(y), ldy);
  });
}

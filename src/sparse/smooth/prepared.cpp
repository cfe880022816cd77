// Products with a matrix that was prepared for symmetric Gauss-Seidel steps.
#include <optional>

#include "simd/unrolled.h"
#include "sparse/handle.h"
#include "sparse/kernels.h"
#include "sparse/smooth/dense_blocks.h"

namespace zelk::ZELK_WIDTH {

// Types other than triangular take the whole matrix, whatever their fill. A triangle that is
// neither upper nor lower gives nothing, and the callers then return with y untouched.
static std::optional<dense_part> part_of(const sparse_descr &descr) {
  if (descr.type != sparse_triangular) return dense_part::whole;
  if (descr.fill == sparse_upper) return dense_part::upper;
  if (descr.fill == sparse_lower) return dense_part::lower;
  return {};
}

// Reads through both records without a test, so side and its diag must be there.
static const void *diagonal_of(const void *side) {
  return static_cast<const sparse_matrix_side *>(side)->diag->diagonal;
}

// Rows of one block, or all, and where their slices and steps begin.
struct row_block {
  index_t first_row, rows;
  // `slice` indexes the slice pointers, and the steps are what those pointers hold at that slice.
  // One step has an entry for each of the slice_rows rows.
  int64_t slice, lower_step, upper_step;
};

// Without `dot` there is no sum.
template <class T> static void multiply_slices(dense_part what, const sparse_symgs_data &a, const row_block &block,
                                               const T *diagonal, const T *x, T *y, real_of<T> *dot) {
  using kernels = solve_kernels<T>;
  // The last slice may be partly filled, and `tail` is the number of its rows, or 0 if it is full.
  // With slices of 8, 20 rows make 3 slices and a tail of 4.
  const index_t slices = (block.rows + slice_rows - 1) / slice_rows, tail = block.rows % slice_rows;
  // From steps to entries. Columns and values are moved to the block's first entry, while the
  // slice pointers keep their counts from the start of the matrix, so the first one passed on need
  // not be 0.
  const int64_t below = block.lower_step * slice_rows, above = block.upper_step * slice_rows;
  const index_t *const lower = a.lower_slice_ptr + block.slice, *const upper = a.upper_slice_ptr + block.slice,
                       *const lower_columns = a.lower_col_idx + below, *const upper_columns = a.upper_col_idx + above;
  const T *const lower_values = static_cast<const T *>(a.lower_values) + below, *const upper_values =
                                                                                    static_cast<const T *>(
                                                                                        a.upper_values) +
                                                                                    above;
  // Columns refer to the whole vector, so the kernels get x unmoved as well. Results, the diagonal
  // and the x that belongs to it go by the rows of the block.
  T *const own_y = y + block.first_row;
  const T *const own_x = x + block.first_row, *const own_diagonal = diagonal + block.first_row;
  // The upper triangle is taken without its diagonal. A sum is formed only for the whole matrix;
  // the triangles ignore `dot`.
  if (what == dense_part::upper)
    kernels::multiply_forward(nullptr, slices, tail, upper_columns, upper_values, upper, x, own_y);
  else if (what == dense_part::lower)
    kernels::multiply_backward(nullptr, slices, tail, lower_columns, lower_values, lower, x, own_y, own_x,
                               own_diagonal);
  else if (dot)
    kernels::multiply_all_dot(nullptr, slices, tail, upper_columns, upper_values, upper, lower_columns, lower_values,
                              lower, x, own_y, own_x, own_diagonal, dot);
  else
    kernels::multiply_all(nullptr, slices, tail, upper_columns, upper_values, upper, lower_columns, lower_values, lower,
                          x, own_y, own_x, own_diagonal);
}

// Runs through the blocks of one task. They may be any blocks of the matrix, but their slices lie
// one after another from task_slice_start on, which is why `slice` is carried along and not looked
// up.
template <class T> static void multiply_task(const void *side, const void *opt, const sparse_descr &descr, const T *x,
                                             T *y, index_t task, real_of<T> *dot) {
  const sparse_symgs_data &a = *static_cast<const sparse_symgs_data *>(opt);
  const std::optional<dense_part> what = part_of(descr);
  if (!what) return;
  int64_t slice = a.task_slice_start[task];
  for (index_t p = a.task_ptr[task]; p < a.task_ptr[task + 1]; ++p) {
    // The list names a block, and two neighbouring bounds enclose its rows: 40 and 60 mean 20 rows
    // from row 40 on.
    const index_t *const bounds = a.block_ptr + a.block_list[p];
    const row_block block = {bounds[0], bounds[1] - bounds[0], slice, a.lower_slice_ptr[slice],
                             a.upper_slice_ptr[slice]};
    multiply_slices(*what, a, block, static_cast<const T *>(diagonal_of(side)), x, y, dot);
    // Must round up just as multiply_slices does, since every block begins a new slice. After a
    // block of 20 rows the next one is 3 slices on, not 2.5.
    slice += (block.rows + slice_rows - 1) / slice_rows;
  }
}

// Works in whole slices, so x and y must be readable up to the next multiple of slice_rows;
// multiply_whole passes only such multiples. Complex elements are multiplied as they are, without
// a conjugate.
template <class T> static T dot_product(int64_t rows, const T *x, const T *y) {
  using rows_of = row_registers<T, slice_rows>;
  using V = typename rows_of::V;
  V dots[rows_of::count] = {};
  for (int64_t i = 0; i < rows; i += slice_rows) {
    unrolled<rows_of::count>([&]<int r>() {
      const int64_t at = i + r * rows_of::width;
      dots[r] = add_half_fused<T>(dots[r], load<V>(x + at), load<V>(y + at));
    });
  }
  return fold_rows<T>(dots);
}

// Turns the part, known only at run time, into one of three instances of multiply_dense. Each of
// them buffers its result, so x and y may be the same here.
template <int n, class T> static void multiply_block(dense_part what, const void *block, const T *x, T *y) {
  const auto multiply = what == dense_part::whole   ? multiply_dense<dense_part::whole, n, T>
                        : what == dense_part::upper ? multiply_dense<dense_part::upper, n, T>
                                                    : multiply_dense<dense_part::lower, n, T>;
  multiply(static_cast<const T *>(block), x, y);
}

// The product in one go, without tasks. Orders 64 and 8 read the dense square; other orders go
// through the slices, where the upper triangle uses a copy stored from the last slice to the
// first.
template <class T>
static void multiply_whole(const void *side, const void *opt, const sparse_descr &descr, const T *x, T *y, T *dot) {
  const sparse_symgs_data &a = *static_cast<const sparse_symgs_data *>(opt);
  const std::optional<dense_part> what = part_of(descr);
  if (!what) return;
  index_t rows = a.nrows;
  if (rows == 64) {
    multiply_block<64>(*what, a.dense_block, x, y);
  } else if (rows == 8) {
    multiply_block<8>(*what, a.dense_block, x, y);
  } else {
    // At least one slice is worked on, even if the count is 0.
    const index_t slices = std::max<index_t>(a.nslices, 1);
    // From here on rows include the padding of the last slice, so x and y must reach that far.
    rows = slices * slice_rows;
    if (what == dense_part::upper) {
      // Slice by slice, since the last one comes first.
      int64_t at = 0;
      for (index_t i = 0; i < slices; ++i) {
        const index_t *const steps = a.upper_rev_slice_ptr + i;
        // One slice at a time and without a tail, because results move backwards while the storage
        // runs on. With 24 rows and a slice height of 8, the slices write to y + 16, y + 8 and y.
        solve_kernels<T>::multiply_forward(nullptr, 1, 0, a.upper_rev_col_idx + at,
                                           static_cast<const T *>(a.upper_rev_values) + at, steps, x,
                                           y + (int64_t(a.nrows) - a.slice_height - int64_t(i) * slice_rows));
        // Columns and values are passed already moved, so `at` has to follow the steps of each
        // slice. Pointers that fall count as an empty slice and don't move it back.
        at += std::max<int64_t>(int64_t(steps[1]) - steps[0], 0) * slice_rows;
      }
    } else {
      // All rows as a single block that starts at 0 everywhere. No sum is asked for, as it follows
      // below from the finished y.
      multiply_slices<T>(*what, a, {0, rows, 0, 0, 0}, static_cast<const T *>(diagonal_of(side)), x, y, nullptr);
    }
  }
  // Reads x after y was written, so x must not be the same array as y when a sum is wanted. For a
  // triangle *dot keeps its old value.
  if (dot && what == dense_part::whole) store(dot, dot_product(rows, x, y));
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// The task kernels take their sum in the real type R, the whole ones in T itself, so for complex
// matrices the two kinds of `dot` point to different types.
#define KERNELS(letter, R, T)                                                                                          \
  void ZELK_SPARSE(letter##_mv_symgs_ker) ZELK_SPARSE_SYMGS_TASK(index_t, , T) {                                       \
    multiply_task<T>(side, opt, descr, x, y, task, nullptr);                                                           \
  }                                                                                                                    \
  void ZELK_SPARSE(letter##_dotmv_symgs_ker) ZELK_SPARSE_SYMGS_TASK_DOT(index_t, R, T) {                               \
    multiply_task<T>(side, opt, descr, x, y, task, dot);                                                               \
  }                                                                                                                    \
  void ZELK_SPARSE(letter##_mv_symgs_ker_1thr) ZELK_SPARSE_SYMGS_WHOLE(index_t, , T) {                                 \
    multiply_whole<T>(side, opt, descr, x, y, nullptr);                                                                \
  }                                                                                                                    \
  void ZELK_SPARSE(letter##_dotmv_symgs_ker_1thr) ZELK_SPARSE_SYMGS_WHOLE_DOT(index_t, , T) {                          \
    multiply_whole<T>(side, opt, descr, x, y, dot);                                                                    \
  }
KERNELS(s, float, float)
KERNELS(d, double, double)
KERNELS(c, float, zelk_complex_float)
KERNELS(z, double, zelk_complex_double)

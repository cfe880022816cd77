// Products with a matrix in the slices that solves work on: the sums of a slice's rows lie side by side in registers.
#include "storage/solved_slices.h"
#include "zelk_avx2/sparse_solve.h"

namespace zelk::ZELK_WIDTH {

// Multiplies a matrix in slices of 8 rows by a vector; the exported kernels at the end each pick
// one of four forms of the same routine at compile time. For each slice, multiply collects the
// sums of one or two sets of entries in registers, adds the diagonal's part where the form has one
// and stores the rows in y. One form also adds up a dot product with the new y. A set of entries
// is a cursor that moves on as it is read, so slices have to be visited in order from the first,
// with the partial one last.
template <class T> using register_of = typename row_registers<T, slice_rows>::V;
template <class T> constexpr int registers = row_registers<T, slice_rows>::count;

// One set of entries, from the next slice on.
template <class T> struct slice_entries {
  const index_t *columns;
  const T *values;
  const index_t *steps;

  ZELK_INLINE void add(register_of<T> (&sums)[registers<T>], int64_t slice, const T *x) {
    using V = register_of<T>;
    constexpr int width = slice_rows / registers<T>;
    // Only the difference of neighbouring offsets matters, so a base common to all of them
    // cancels. With offsets 3 and 5 the slice has 2 steps, and both cursors move on by 16 elements
    // to the start of the next slice.
    const int64_t count = int64_t(load<index_t>(steps + slice + 1)) - load<index_t>(steps + slice);
    for (int64_t p = 0; p < count; ++p, columns += slice_rows, values += slice_rows) {
      prefetch_ahead<slice_rows>(values);
      prefetch_ahead<slice_rows>(columns);
#pragma GCC unroll 4
      for (int r = 0; r < registers<T>; ++r) {
        // Lane group q of register r belongs to row r * width + q of the slice. The gather is
        // asked for a full register even in a partial slice, so the padding there needs column
        // indices at which x can be read.
        const V elements = gather_rows<false, V>(x, columns + r * width, width);
        sums[r] = add_half_fused<T>(sums[r], load<V>(values + r * width), elements);
      }
    }
  }
};

// forward overwrites y with the sums of one set. backward adds that set and the diagonal's part to
// what y already holds. all overwrites y with both sets and the diagonal's part, and all_with_dot
// does the same and adds the product of x_rows and the new y to *dot.
enum class form { forward, backward, all, all_with_dot };

template <form how, class T> static void multiply(index_t slices, index_t tail_rows, slice_entries<T> a,
                                                  slice_entries<T> b, const T *x, T *y, const T *x_rows,
                                                  const T *diagonal, real_of<T> *dot) {
  using V = register_of<T>;
  constexpr int count = registers<T>, width = slice_rows / count;
  constexpr bool with_dot = how == form::all_with_dot;
  V dots[count] = {};

  const auto multiply_slice = [&]<bool partial>(std::bool_constant<partial>, int64_t i, int64_t rows) {
    V sums[count] = {};
    if constexpr (how == form::backward) {
#pragma GCC unroll 4
      for (int r = 0; r < count; ++r) sums[r] = load_rows<partial, V>(y + i * slice_rows + r * width, rows - r * width);
    }
    a.add(sums, i, x);
    if constexpr (how == form::all || with_dot) b.add(sums, i, x);
#pragma GCC unroll 4
    for (int r = 0; r < count; ++r) {
      // In a partial slice `left` can be zero or negative: with 4 rows to a register and 3 rows in
      // the slice, the second register gets 3 - 4 = -1 and has no rows to load or store.
      const int64_t at = i * slice_rows + r * width, left = rows - r * width;
      V own{};
      if constexpr (how != form::forward) {
        // Partial slices round this product before they add it, but for real types with a dot product.
        constexpr bool rounds = partial && (is_complex<T> || !with_dot);
        const V d = load_rows<partial, V>(diagonal + at, left);
        own = load_rows<partial, V>(x_rows + at, left);
        sums[r] = rounds ? sums[r] + times<T>(d, own) : add_half_fused<T>(sums[r], d, own);
      }
      store_rows<partial>(y + at, sums[r], left);
      if constexpr (with_dot) {
        const V fresh = partial ? load_rows<partial, V>(y + at, left) : sums[r]; // nothing of rows that don't exist
        dots[r] = partial && is_complex<T> ? dots[r] + times<T>(own, fresh) : add_half_fused<T>(dots[r], own, fresh);
      }
    }
  };

  // A tail_rows of 0 means that the last slice is full. With 3 slices and tail_rows 5, two full
  // slices and one of 5 rows are multiplied, 21 rows in all.
  const int64_t full = int64_t(slices) - (tail_rows > 0);
  for (int64_t i = 0; i < full; ++i) multiply_slice(std::false_type{}, i, slice_rows);
  if (tail_rows > 0) multiply_slice(std::true_type{}, full, tail_rows);
  if constexpr (with_dot) {
    // The result is added to what *dot holds, so it has to be set before the first call and can
    // then be accumulated over several ranges of slices.
    const T sum = fold_rows<T>(dots);
    if constexpr (is_complex<T>)
      store(dot, sum.re + load<real_of<T>>(dot));
    else
      store(dot, sum + load<T>(dot));
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// Forms that lack a second set, a diagonal or a dot product pass empty sets and null pointers for
// them. multiply drops the matching reads at compile time, so a new form must keep those
// conditions in step.
#define KERNELS(letter, R, T)                                                                                          \
  void ZELK_SPARSE(letter##_mv_fwd_ker) ZELK_SPARSE_SLICES_FORWARD(index_t, , T) {                                     \
    multiply<form::forward, T>(slices, tail_rows, {col_indx, values, steps}, {}, x, y, nullptr, nullptr, nullptr);     \
  }                                                                                                                    \
  void ZELK_SPARSE(letter##_mv_bwd_ker) ZELK_SPARSE_SLICES_BACKWARD(index_t, , T) {                                    \
    multiply<form::backward, T>(slices, tail_rows, {col_indx, values, steps}, {}, x, y, x_rows, diagonal, nullptr);    \
  }                                                                                                                    \
  void ZELK_SPARSE(letter##_mv_all_ker) ZELK_SPARSE_SLICES_ALL(index_t, , T) {                                         \
    multiply<form::all, T>(slices, tail_rows, {col_indx, values, steps}, {col_indx2, values2, steps2}, x, y, x_rows,   \
                           diagonal, nullptr);                                                                         \
  }                                                                                                                    \
  void ZELK_SPARSE(letter##_dotmv_all_ker) ZELK_SPARSE_SLICES_DOT(index_t, R, T) {                                     \
    multiply<form::all_with_dot, T>(slices, tail_rows, {col_indx, values, steps}, {col_indx2, values2, steps2}, x, y,  \
                                    x_rows, diagonal, dot);                                                            \
  }
KERNELS(s, float, float)
KERNELS(d, double, double)
KERNELS(c, float, zelk_complex_float)
KERNELS(z, double, zelk_complex_double)

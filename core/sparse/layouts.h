// Matrices as the optimizers lay them out for products with a vector, and how a driver multiplies with them.
//
// A driver of y := alpha·op(A)·x + beta·y for a general matrix first asks for a layout:
//
//     if (const vector_layout layout = prepared_layout(*handle, operation, with_dot))
//       on every thread: multiply_share(layout, thread, threads, alpha, x, beta, y, dot);
//
// Everything else runs on the CSR kernels, with the lines that line_share gives each thread.
#pragma once

#include "core/zelk_core_sparse.h"

namespace zelk::ZELK_WIDTH {

// ---- for drivers ----

// One of the two, or none.
struct vector_layout {
  const sparse_esb_data *esb = nullptr;
  const sparse_dia_data *dia = nullptr;
  index_t cols = 0;
  explicit operator bool() const { return esb || dia; }
};

// What there is for op(matrix), taken whole. It is refilled if the matrix got new values. Only ESB gives dot products.
vector_layout prepared_layout(const sparse_handle &handle, int32_t operation, bool with_dot);

// One thread's rows of y := alpha·op(A)·x + beta·y. With a `dot`, which every thread has for itself, that becomes the
// sum of x·y over these rows, not conjugated; `dot` is null for a plain product. y isn't read when beta is 0.
template <class T>
void multiply_share(const vector_layout &layout, int thread, int threads, T alpha, const T *x, T beta, T *y, T *dot);

// The matrix's arrays as they are stored, or its transposed form's, which are those of a matrix stored the other way.
struct mv_source {
  const sparse_matrix_data &m;
  bool by_columns;
};
// The transposed form is taken where it saves the partial vectors. Blocks stay as they are.
mv_source choose_source(const sparse_handle &a, int32_t operation, const sparse_descr &descr);

// y := alpha·op(A)·x + beta·y for a matrix that was checked and isn't empty, on up to so many threads. Where they share
// rows of y, each adds to a vector of its own: that takes memory, and the last bits depend on their number.
template <class T> sparse_status multiply_vector(int32_t operation, T alpha, sparse_handle &a,
                                                 const sparse_descr &descr, const T *x, T beta, T *y, int threads);

// One thread's lines of a compressed matrix, counted from 0: equal in work if the matrix was optimized, else in number.
struct line_range {
  index_t begin, end;
};
line_range line_share(int32_t format, const sparse_matrix_data &m, int thread, int threads);

// ---- for optimizers ----

// Ranges of equal work for line_share(), for a CSR or BSR matrix and its transposed form, if there is one.
sparse_status add_ranges(sparse_handle &handle);
// The same as all that there is to prepare for the hint.
sparse_status prepare_ranges(sparse_handle &handle, sparse_hint_node &hint);

// Copying a matrix takes as long as several products.
constexpr index_t calls_worth_a_copy = 10;

// Prepares a CSR matrix for products under the hint. A general matrix gets tiles of diagonals if it consists of whole
// ones (not for dot products), or slices if they take little filling up, and if enough calls are expected. Both copy
// it, so neither happens when the memory hint wants the caller's arrays kept. All other matrices get ranges of equal
// work. When memory is short, the matrix stays as it was, or has the ranges alone.
sparse_status prepare_product(sparse_handle &handle, sparse_hint_node &hint, bool with_dot);

} // namespace zelk::ZELK_WIDTH

// Products of a handle's matrix with a vector: shared among threads, on the best form of the matrix that there is.
#include <algorithm>
#include <atomic>
#include <cstring>

#include "core/memory.h"
#include "core/sparse/coordinates.h"
#include "core/sparse/drivers.h"
#include "core/sparse/layouts.h"
#include "frame/work.h"
#include "rounding/steps.h"
#include "sparse/blocks/kernels.h"
#include "sparse/kernels.h"
#include "storage/mv_cases.h"

namespace zelk::ZELK_WIDTH {

// The transposed form is taken only where it spares the threads their partial vectors: the
// matrix's own lines would add to y anywhere, while lines cut the other way finish their own
// elements. Its arrays hold the same entries, so by_columns flips while operation and descr stay
// as the caller gave them.
mv_source choose_source(const sparse_handle &a, int32_t operation, const sparse_descr &descr) {
  const bool by_columns = a.format == sparse_csc;
  const bool helps = a.format != sparse_bsr && find_mv_case(by_columns, operation, descr).accumulates() &&
                     !find_mv_case(!by_columns, operation, descr).accumulates();
  return helps && a.has_prepared_data_t && a.data_t->values ? mv_source{*a.data_t, !by_columns}
                                                            : mv_source{*a.data, by_columns};
}

// What the kernels for optimized block matrices take: rows that lie back to back, of the matrix or its transposed form.
struct block_source {
  const sparse_matrix_data *m = nullptr; // none
  const void *values = nullptr;
  sparse_descr descr = {};
};

// The result is empty when these kernels don't fit, and multiply_vector then goes on to the
// general ones. It carries no operation, since that is already in the choice of arrays, values and
// fill.
static block_source choose_blocks(sparse_handle &a, int32_t operation, sparse_descr descr) {
  if (a.format != sparse_bsr || !known_mv_type(descr.type)) return {};
  const bool complex = is_complex_type(a.data_type);
  const auto suits = [&](const sparse_matrix_data &m, int32_t operation) {
    const mv_case me = find_mv_case(false, operation, descr);
    // The stored diagonal always counts there.
    return m.opt && m.opt->range_start && m.three_array && me.form == mv_form::gather && !me.unit && !me.conj_own;
  };
  // The kernels for any matrix are faster with triangles, unless these are transposed and need partial vectors.
  const bool is_triangle = descr.type == sparse_triangular || descr.type == sparse_block_triangular;
  if (is_triangle && operation == sparse_as_is) return {};
  const bool stored_whole = descr.type == sparse_symmetric || descr.type == sparse_hermitian;
  // A real matrix that is symmetric or Hermitian equals its transpose, so the operation is dropped
  // for it. Complex ones keep theirs, as a conjugation or transposition can change them.
  if (suits(*a.data, stored_whole && !complex ? sparse_as_is : operation)) return {a.data, a.data->values, descr};
  if (stored_whole || operation == sparse_as_is || !a.has_prepared_data_t || !suits(*a.data_t, sparse_as_is)) return {};
  // A lower triangle is an upper one in the transposed form: entry (2, 0) lies at (0, 2) there.
  descr.fill = descr.fill == sparse_lower ? sparse_upper : sparse_lower;
  if (!complex || operation == sparse_transposed) return {a.data_t, a.data_t->values, descr};
  const handle_lock lock(a); // a product of matrices may be adding them
  // If the conjugates are null, multiply_vector sees no values here and takes the general kernels.
  return {a.data_t, a.data_t->conj_values, descr};
}

// Threads write to y directly, each for its own block rows, because choose_blocks lets only
// gathering forms through.
template <class T>
static void multiply_blocks(const block_source &source, int threads, T alpha, const T *x, T beta, T *y) {
  using kernels = block_kernels<T>;
  const sparse_matrix_data &m = *source.m;
  const T *const values = static_cast<const T *>(source.values);
  const bool by_columns = m.block_col_major;
  const int32_t type = source.descr.type;
  const bool is_triangle = type == sparse_triangular || type == sparse_block_triangular;
  if (threads == 1 && !is_triangle) {
    kernels::whole(m.rows, m.cols, m.block_size, m.rows_start, m.col_indx, values, alpha, x, beta, y, m.base,
                   by_columns);
    return;
  }
  // These kernels take beta before alpha, unlike whole(). Both have type T, so the compiler
  // wouldn't notice a swap.
  on_parts(threads, [&](int thread) {
    const auto [begin, end] = line_share(sparse_bsr, m, thread, threads);
    if (is_triangle)
      (type == sparse_triangular ? kernels::triangle(by_columns) : kernels::block_triangle(by_columns))(
          begin, end, m.block_size, m.base, beta, alpha, y, x, values, m.rows_start, m.col_indx, source.descr);
    else
      kernels::general(by_columns)(begin, end, m.block_size, m.base, beta, alpha, y, x, values, m.rows_start,
                                   m.col_indx);
  });
}

// An empty layout tests as false and sends the caller to its next choice. Operations other than
// the plain one need the prepared transposed form.
static vector_layout choose_layout(const sparse_handle &a, int32_t operation, const sparse_descr &descr,
                                   bool with_dot) {
  const bool suits = descr.type == sparse_general && (operation == sparse_as_is || a.has_prepared_data_t);
  return suits ? prepared_layout(a, operation, with_dot) : vector_layout{};
}

// Tries the prepared layout first, then the kernels for optimized blocks, then those for any
// matrix. The caller sets the number of threads: products with several columns pass 1, as they
// already run a column on each thread.
template <class T> sparse_status multiply_vector(int32_t operation, T alpha, sparse_handle &a,
                                                 const sparse_descr &descr, const T *x, T beta, T *y, int threads) {
  using kernels = mv_kernels<T>;
  if (const vector_layout layout = choose_layout(a, operation, descr, false)) {
    on_parts(threads, [&](int thread) { multiply_share<T>(layout, thread, threads, alpha, x, beta, y, nullptr); });
    return sparse_success;
  }

  if (const block_source blocks = choose_blocks(a, operation, descr); blocks.values) {
    multiply_blocks(blocks, threads, alpha, x, beta, y);
    return sparse_success;
  }

  const mv_source source = choose_source(a, operation, descr);
  const sparse_matrix_data &m = source.m;
  // The length of y: a matrix of 3 by 5 blocks of size 2 gives 6 elements, or 10 when transposed.
  const int64_t n = int64_t(operation == sparse_as_is ? a.rows : a.cols) * m.block_size;
  const auto kernel = source.by_columns ? kernels::by_columns : kernels::by_rows;
  // Atomic because threads may store to it at the same time. Successes aren't stored, so they
  // can't hide a failure.
  std::atomic<sparse_status> status = sparse_success; // the last failure
  // The target is y itself when lines finish their own elements, or else a partial vector of the
  // thread.
  const auto run = [&](int thread, T *to) {
    const auto [begin, end] = line_share(a.format, m, thread, threads);
    const T *const values = static_cast<const T *>(m.values);
    if (a.format != sparse_bsr)
      kernel(begin, end, m.base, m.rows_start, m.rows_end, m.col_indx, values, alpha, beta, x, to, operation, descr);
    else if (const sparse_status answer =
                 kernels::by_blocks(begin, end, m.base, m.rows_start, m.rows_end, m.col_indx, values, alpha, beta, x,
                                    to, operation, descr, m.block_col_major, m.block_size))
      status = answer;
  };
  const mv_case me = find_mv_case(source.by_columns, operation, descr);
  if (!me.accumulates()) {
    // Products of blocks ask for a row of sums each. All are there before the first call changes y, far enough apart
    // for caches.
    const bool needs_sums = a.format == sparse_bsr && me.form == mv_form::gather;
    // Bytes for a row of sums, rounded down to a multiple of 128 with 128 more, so there is always
    // room: 3 doubles take 128 bytes, 16 doubles take 256.
    const size_t row = m.block_size * sizeof(T) / 128 * 128 + 128;
    char *sums = needs_sums ? allocate_array<char>(threads * row) : nullptr;
    if (needs_sums && !sums) return sparse_alloc_failed;
    on_parts(threads, [&](int thread) {
      if (sums) zelk_core_lend_memory(sums + thread * row, row);
      run(thread, y);
      // The loan must end on the same thread before sums is released, or a later kernel call could
      // write to freed memory.
      zelk_core_lend_memory(nullptr, 0);
    });
    release(sums);
    return status;
  }

  // Every thread adds to a vector of its own.
  T *partials = allocate_array<T>(size_t(threads) * n);
  // This takes threads * n elements: 8 threads and a million doubles need 64 MB. A failure here
  // leaves y as it was.
  if (!partials) return sparse_alloc_failed;
  on_parts(threads, [&](int thread) {
    // The kernels add to what they find, so each partial vector has to start from zeros.
    std::memset(static_cast<void *>(partials + thread * n), 0, n * sizeof(T));
    run(thread, partials + thread * n);
  });
  // Until here nothing has written to y, so it keeps its old values if a thread failed.
  if (status == sparse_success) {
    on_parts(threads, [&](int thread) {
      // The work is now cut by elements of y, and each range takes in the partial vectors of all
      // threads. With n = 10 and 4 threads the ranges begin at 0, 2, 5 and 7, without gaps or
      // overlap.
      kernels::merge(n * thread / threads, n * (thread + 1) / threads, n, threads, alpha, beta, partials, y);
    });
  }
  release(partials);
  return status;
}

// The template's body is visible only here, while products with dense matrices call it too, so
// each element type needs an instance.
#define INSTANCE(T)                                                                                                    \
  template sparse_status multiply_vector(int32_t, T, sparse_handle &, const sparse_descr &, const T *, T, T *, int);
INSTANCE(float)
INSTANCE(double)
INSTANCE(zelk_complex_float)
INSTANCE(zelk_complex_double)

template <class T> static sparse_status multiply_with_dot(int32_t operation, T alpha, sparse_handle &a,
                                                          const sparse_descr &descr, const T *x, T beta, T *y, T *dot) {
  // The shares of the dot product are allocated before anything changes y. A prepared layout
  // computes them along with the product; otherwise a second pass over x and y follows once y is
  // complete.
  const int threads = threads_for(a, *a.data);
  const work<T> dots = obtain<T>(threads);
  if (!dots) return sparse_alloc_failed;
  if (const vector_layout layout = choose_layout(a, operation, descr, true)) {
    on_parts(threads, [&](int thread) {
      // Summed in a local variable and stored once, so that threads don't keep writing to
      // neighbouring elements of dots.
      T own{};
      multiply_share<T>(layout, thread, threads, alpha, x, beta, y, &own);
      dots[thread] = own;
    });
  } else {
    if (const sparse_status status = multiply_vector<T>(operation, alpha, a, descr, x, beta, y, threads)) return status;
    // The number of rows serves for both vectors, as dotmv admits only square matrices.
    const int64_t n = int64_t(a.rows) * a.data->block_size;
    on_parts(threads, [&](int thread) {
      T own{};
      for (int64_t i = n * thread / threads; i < n * (thread + 1) / threads; ++i)
        own = add_whole_product(own, T(anywhere(x)[i]), T(anywhere(y)[i]));
      dots[thread] = own;
    });
  }
  T sum{};
  // Added in the order of the threads, not as they finish, so that timing can't change the
  // rounding. Another number of threads still can.
  for (int thread = 0; thread < threads; ++thread) sum = plus(sum, dots[thread]);
  *anywhere(dot) = sum;
  return sparse_success;
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

sparse_status ZELK_CORE_SPARSE_MV(int32_t operation, const void *alpha, sparse_handle *matrix, sparse_descr descr,
                                  const void *x, const void *beta, void *y) {
  if (!matrix || !alpha || !beta || !x || !y) return sparse_not_initialized;
  // Coordinate matrices leave before check_matrix and before anything reads matrix->data for the
  // threads.
  if (matrix->format == sparse_coo) return multiply_coordinates(operation, alpha, *matrix, descr, x, beta, y);
  if (const sparse_status status = check_matrix(operation, *matrix, descr, true)) return status;
  if (matrix->rows == 0) return sparse_success; // an empty matrix has no arrays
  // The lambda's argument only carries the type that belongs to data_type; the untyped pointers
  // are cast to it here.
  return run_with_type(matrix->data_type, [&]<class T>(T) {
    return multiply_vector<T>(operation, scalar<T>(alpha), *matrix, descr, static_cast<const T *>(x), scalar<T>(beta),
                              static_cast<T *>(y), threads_for(*matrix, *matrix->data));
  });
}

sparse_status ZELK_CORE_OF_HANDLE(dotmv)(int32_t operation, const void *alpha, sparse_handle *matrix,
                                         sparse_descr descr, const void *x, const void *beta, void *y, void *dot) {
  if (!matrix || !alpha || !beta || !x || !y || !dot) return sparse_not_initialized;
  if (const sparse_status status = check_matrix(operation, *matrix, descr, true)) return status;
  // The dot product pairs x with y element by element, so both must have the same length.
  if (matrix->rows != matrix->cols) return sparse_invalid_value;
  return run_with_type(matrix->data_type, [&]<class T>(T) {
    // A sum of no products is 0, so dot is still written for an empty matrix.
    if (matrix->rows == 0) {
      *zelk::anywhere(static_cast<T *>(dot)) = T{};
      // The cast gives both returns of the lambda one type, which its deduced return type
      // requires.
      return sparse_status(sparse_success);
    }
    return multiply_with_dot<T>(operation, scalar<T>(alpha), *matrix, descr, static_cast<const T *>(x), scalar<T>(beta),
                                static_cast<T *>(y), static_cast<T *>(dot));
  });
}

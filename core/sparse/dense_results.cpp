// Products of a handle's matrix with its own transpose, with or without a dense matrix between them, into a dense one.
#include <atomic>
#include <cmath>

#include "core/sparse/drivers.h"
#include "core/sparse/outer_factors.h"
#include "frame/work.h"

namespace zelk::ZELK_WIDTH {

#define PASS ZELK_CORE_ARGUMENTS

// Where the result goes, and its scalars. C is square, and `ld` is the distance in elements
// between its rows if `by_rows`, otherwise between its columns.
template <class T> struct dense_result {
  T alpha, beta;
  T *c;
  bool by_rows;
  index_t ld;
};

// Bytes that n rows of C and so many numbers besides move.
template <class T> static int threads_for_result(int64_t n, double numbers) {
  // Worked out in double, so that n² can't overflow, and capped before it becomes an integer
  // again. For n = 1000, 500000 numbers and T = double that is (500000 + 500000) · 8 = 8000000
  // bytes. There are at most n threads, so callers must have dealt with n = 0.
  const double bytes = (double(n) * double(n) / 2 + numbers) * sizeof(T);
  return std::min<int64_t>(threads_for_bytes(int64_t(std::min(bytes, 1e15))), n);
}

// ---- op(A)·B·op(A)ᴴ ----

template <class T> static sparse_status multiply_triple(int32_t operation, sparse_handle &a, const T *b, index_t ldb,
                                                        const dense_result<T> &to) {
  const bool transposed = operation != sparse_as_is;
  if (transposed) {
    // The kernels go through op(A) by rows, so a transposed operation needs the transpose in
    // `data_t` before anything is read from it.
    if (const sparse_status status = ZELK_CORE_SPARSE(transposeMatrix)(&a, operation)) return status;
  }
  const sparse_matrix_data &m = transposed ? *a.data_t : *a.data;
  const bool conjugated = is_complex<T> && operation == sparse_conjugate_transposed;
  const csr_arrays<T> factor = view<T>(m, conjugated ? m.conj_values : m.values);
  const index_t n = transposed ? a.cols : a.rows, order = transposed ? a.rows : a.cols;
  // This comes before any work on C, which is therefore unchanged when the matrix is declined here
  // or memory is short below.
  const index_t entries = stored_entries(n, m.rows_start, m.rows_end);
  if (entries < 0) return sparse_not_supported;

  const int threads = threads_for_result<T>(n, double(entries) * order);
  const int64_t row = int64_t(order) + 128 / sizeof(T); // apart for caches
  const work<T> rows = obtain<T>(threads * row);
  if (!rows) return sparse_alloc_failed;
  const auto kernel = to.by_rows ? row_kernels<T>::syprd_by_rows : row_kernels<T>::syprd_by_columns;
  constexpr index_t rows_at_once = 4;
  // Threads take four rows at a time as they become free, because rows of a triangle differ in
  // length and rows of A in entries. With n = 10 they get 0–4, 4–8 and 8–10. Relaxed order is
  // enough, as the counter only hands out ranges that don't overlap. Its 64 bits leave room for
  // the steps past n that end each thread's loop.
  std::atomic<int64_t> next = 0;
  on_parts(threads, [&](int part) {
    for (int64_t i; (i = next.fetch_add(rows_at_once, std::memory_order_relaxed)) < n;)
      kernel(i, std::min<int64_t>(i + rows_at_once, n), n, order, PASS(factor), b, ldb, to.alpha, to.beta, to.c, to.ld,
             rows.get() + part * row);
  });
  return sparse_success;
}

// ---- op(A)·op(A)ᴴ ----

// Calls change(element) for the upper triangle of some rows.
template <class T, class Change>
static void each_element(index_t begin, index_t end, index_t n, const dense_result<T> &to, const Change &change) {
  // The indices have 64 bits because i · ld may exceed `index_t`. Elements below the diagonal are
  // left alone.
  for (int64_t i = begin; i < end; ++i) {
    for (int64_t j = i; j < n; ++j) change(anywhere(to.c)[to.by_rows ? i * to.ld + j : i + j * to.ld]);
  }
}

// In every row of the right factor, the entries that belong to rows before `row`.
template <class T> static void skip_rows(const outer_factors<T> &f, index_t row, index_t *skip) {
  const csr_arrays<T> &r = f.right;
  for (index_t i = 0; i < f.k; ++i) {
    // A row whose end lies before its start counts as empty.
    const index_t start = r.rows_start[i], end = std::max(start, r.rows_end[i]);
    const index_t *const begin = r.col_indx + (start - r.base);
    // The binary search needs ascending columns in each row. With base 1, row 2 and stored columns
    // 1, 2, 4 it looks for 3 and skips two entries.
    skip[i] = std::lower_bound(begin, begin + (end - start), row + r.base) - begin;
  }
}

template <class T>
static sparse_status multiply_by_transposed(int32_t operation, sparse_handle &a, dense_result<T> to) {
  const int32_t transposition = is_complex<T> ? sparse_conjugate_transposed : sparse_transposed;
  // Both A and its transpose are needed whatever the operation is, since one is the left factor
  // and the other the right.
  if (const sparse_status status = ZELK_CORE_SPARSE(transposeMatrix)(&a, transposition)) return status;
  const sparse_matrix_data &m = *a.data, &t = *a.data_t;
  outer_factors<T> f;
  if (const sparse_status status = f.prepare(operation, a.rows, a.cols, view<T>(m, m.values),
                                             view<T>(t, is_complex<T> ? t.conj_values : t.values)))
    return status;
  if (const sparse_status status = f.add_up_repeated()) return status;
  const index_t n = f.n;
  const index_t entries = stored_entries(n, f.left.rows_start, f.left.rows_end);
  if (entries < 0) return sparse_not_supported;

  const int threads = threads_for_result<T>(n, entries);
  const work<index_t> skips = obtain<index_t>(threads * int64_t(f.k));
  if (!skips) return sparse_alloc_failed;
  // With `conjugated` set, the factors give the conjugate of the wanted product. So the whole
  // update is done in conjugates: alpha and beta here, the old C before the kernel, and the new C
  // after it.
  if (f.conjugated) {
    to.alpha = conjugate(to.alpha);
    to.beta = conjugate(to.beta);
  }
  const auto kernel = to.by_rows ? row_kernels<T>::syrkd_by_rows : row_kernels<T>::syrkd_by_columns;
  // Parts of a triangle that have about the same size.
  const auto bound = [=](int part) { return n - index_t(double(n) * std::sqrt(1 - double(part) / threads)); };
  on_parts(threads, [&](int part) {
    // With n = 100 and 4 threads the parts are rows 0–14, 14–30, 30–50 and 50–100, which hold
    // 1309, 1256, 1210 and 1275 elements of the triangle.
    const index_t begin = bound(part), end = part + 1 == threads ? n : bound(part + 1);
    index_t *const skip = skips.get() + part * int64_t(f.k);
    // Each thread has its own `skip`, set for the first row of its part, so that the kernel can
    // begin there without the parts before it.
    skip_rows(f, begin, skip);
    const auto conjugate_it = [](auto &element) { element = conjugate(T(element)); };
    if (is_zero(to.beta))
      each_element(begin, end, n, to, [](auto &element) { element = T{}; }); // the kernel would keep a NaN
    else if (f.conjugated)
      each_element(begin, end, n, to, conjugate_it);
    kernel(begin, end, n, PASS(f.left), PASS(f.right), skip, to.alpha, to.beta, to.c, to.ld);
    // Needed after a zero beta as well: the old C was cleared then, but what the kernel added is
    // still conjugated.
    if (f.conjugated) each_element(begin, end, n, to, conjugate_it);
  });
  return sparse_success;
}

static sparse_status check_result(int32_t operation, const sparse_handle &a, int32_t layout, index_t ldc) {
  if (const sparse_status status = check_matrix(operation, a, {sparse_general, 0, 0})) return status;
  if (layout != sparse_row_major && layout != sparse_column_major) return sparse_invalid_value;
  // C is square, so the same bound holds for both layouts. For a 3 × 5 matrix it is 3 as is and 5
  // transposed.
  if (ldc < (operation == sparse_as_is ? a.rows : a.cols)) return sparse_invalid_value;
  return a.format == sparse_csr ? sparse_success : sparse_not_supported;
}

template <class T>
static dense_result<T> result(const void *alpha, const void *beta, void *c, int32_t layout, index_t ldc) {
  return {scalar<T>(alpha), scalar<T>(beta), static_cast<T *>(c), layout == sparse_row_major, ldc};
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

sparse_status ZELK_CORE_OF_HANDLE(syprd)(int32_t operation, sparse_handle *matrix, const void *b, int32_t layout,
                                         index_t ldb, const void *alpha, const void *beta, void *c, index_t ldc) {
  if (!matrix || !b || !alpha || !beta || !c) return sparse_not_initialized;
  if (const sparse_status status = check_result(operation, *matrix, layout, ldc)) return status;
  // B stands between the factors, so its order is the other dimension of A than that of C.
  if (ldb < (operation == sparse_as_is ? matrix->cols : matrix->rows)) return sparse_invalid_value;
  if ((operation == sparse_as_is ? matrix->rows : matrix->cols) == 0) return sparse_success;
  return run_with_type(matrix->data_type, [&]<class T>(T) {
    return multiply_triple<T>(operation, *matrix, static_cast<const T *>(b), ldb,
                              result<T>(alpha, beta, c, layout, ldc));
  });
}

sparse_status ZELK_CORE_OF_HANDLE(syrkd)(int32_t operation, sparse_handle *matrix, const void *alpha, const void *beta,
                                         void *c, int32_t layout, index_t ldc) {
  if (!matrix || !alpha || !beta || !c) return sparse_not_initialized;
  if (const sparse_status status = check_result(operation, *matrix, layout, ldc)) return status;
  // Only the order of C counts here. A matrix that has rows but no columns goes on, as beta still
  // applies to C.
  if ((operation == sparse_as_is ? matrix->rows : matrix->cols) == 0) return sparse_success;
  return run_with_type(matrix->data_type, [&]<class T>(T) {
    return multiply_by_transposed<T>(operation, *matrix, result<T>(alpha, beta, c, layout, ldc));
  });
}

// Products with a handle whose matrix is stored by coordinates. Threads that reach different elements of y work on it
// side by side; others get vectors of their own.
#include "core/sparse/coordinates.h"

#include <algorithm>
#include <cmath>

#include "core/sparse/drivers.h"
#include "rounding/products.h"
#include "sparse/kernels.h"
#include "storage/mv_cases.h"

namespace zelk::ZELK_WIDTH {

static sparse_status check_coordinates(int32_t operation, const sparse_handle &a, const sparse_descr &descr) {
  if (!known_operation(operation) || !valid_descr(descr)) return sparse_invalid_value;
  if (!known_type(a.data_type) || !a.coo) return sparse_internal_error;
  if (descr.type != sparse_general && a.rows != a.cols) return sparse_invalid_value;
  const bool has_arrays = a.coo->row_indx && a.coo->col_indx && a.coo->values;
  return a.coo->nnz > 0 && !has_arrays ? sparse_internal_error : sparse_success;
}

// Some entries, and the elements of y that they reach.
struct piece {
  index_t begin, end, smallest, largest;
};
inline constexpr int most_pieces = 64;

// Cuts the entries where the element of y changes. Returns how many pieces there are, or 0 if their elements of y don't
// ascend from piece to piece.
static int cut(const index_t *reached, index_t nnz, int threads, piece *pieces) {
  int count = 0;
  for (int64_t part = 1, begin = 0; part <= threads && begin < nnz; ++part) {
    int64_t end = int64_t(nnz) / threads * part + int64_t(nnz) % threads * part / threads;
    if (end <= begin) continue;
    while (end < nnz && reached[end] == reached[end - 1]) ++end;
    pieces[count++] = {index_t(begin), index_t(end), 0, 0};
    begin = end;
  }
  on_parts(count, [&](int part) {
    piece &p = pieces[part];
    const auto [smallest, largest] = std::minmax_element(reached + p.begin, reached + p.end);
    p.smallest = *smallest;
    p.largest = *largest;
  });
  for (int part = 1; part < count; ++part) {
    if (pieces[part - 1].largest >= pieces[part].smallest) return 0;
  }
  return count;
}

template <class T> static bool is_finite(const T &x) {
  if constexpr (is_complex<T>)
    return std::isfinite(x.re) && std::isfinite(x.im);
  else
    return std::isfinite(x);
}

template <class T> static void multiply(int32_t operation, T alpha, const sparse_handle &a, const sparse_descr &descr,
                                        const T *x, T beta, T *y) {
  using kernels = mv_kernels<T>;
  const sparse_coo_data &m = *a.coo;
  const T *const values = static_cast<const T *>(m.values);
  const index_t n = operation == sparse_as_is ? a.rows : a.cols, x_length = operation == sparse_as_is ? a.cols : a.rows;
  const mv_case me = find_entries_case(operation, descr);
  const auto on_positions = [&](int threads, const auto &work) {
    on_parts(threads, [&](int part) { work(int64_t(n) * part / threads, int64_t(n) * (part + 1) / threads); });
  };
  const bool has_ones_only = me.form == mv_form::diagonal && me.unit;
  if (is_zero(alpha) || has_ones_only) {
    on_positions(threads_for_bytes(int64_t(n) * sizeof(T)), [&](index_t begin, index_t end) {
      if (is_zero(alpha))
        kernels::scale(begin, end, 0, x_length, 0, alpha, x, beta, 0, y);
      else
        kernels::unit_diagonal(begin, end, 0, x_length, alpha, beta, x, y);
    });
    return;
  }

  const int64_t entry_size = 2 * sizeof(index_t) + sizeof(T);
  int threads = std::min(threads_for_bytes(std::max<index_t>(m.nnz, 0) * entry_size), most_pieces);
  if (threads > 1 && me.form != mv_form::mirror) {
    piece pieces[most_pieces];
    const int count = cut(me.form == mv_form::scatter ? m.col_indx : m.row_indx, m.nnz, threads, pieces);
    // Rows without entries belong to the piece before them: they need beta, too.
    on_parts(count, [&](int part) {
      const piece &p = pieces[part];
      const index_t first = part == 0 ? 0 : p.smallest - m.base;
      const index_t last = part == count - 1 ? n : pieces[part + 1].smallest - m.base;
      kernels::entries(last - first, x_length - first, p.end - p.begin, m.base + first, m.row_indx + p.begin,
                       m.col_indx + p.begin, values + p.begin, alpha, beta, x + first, y + first, operation, descr);
    });
    if (count > 0) return;
  }

  // Vectors of their own pay where there are several entries for each element. An alpha that isn't finite would meet
  // their zeros.
  threads = int(std::min<int64_t>(threads, m.nnz / (2 * int64_t(n))));
  T *partials = threads > 1 && is_finite(alpha) ? allocate_array<T>(size_t(threads) * n) : nullptr;
  if (!partials) {
    kernels::entries(n, x_length, m.nnz, m.base, m.row_indx, m.col_indx, values, alpha, beta, x, y, operation, descr);
    return;
  }
  on_parts(threads, [&](int part) {
    T *const own = partials + int64_t(n) * part;
    const auto from = [&](int64_t part) { return index_t(m.nnz / threads * part + m.nnz % threads * part / threads); };
    kernels::clear(0, n, own);
    kernels::entries_apart(from(part), from(part + 1), m.base, m.row_indx, m.col_indx, values, alpha, beta, x, own,
                           operation, descr);
  });
  on_positions(threads, [&](index_t begin, index_t end) {
    kernels::merge_entries(begin, end, n, 0, x_length, threads, alpha, x, beta, partials, me.unit, y);
  });
  release(partials);
}

sparse_status multiply_coordinates(int32_t operation, const void *alpha, const sparse_handle &a,
                                   const sparse_descr &descr, const void *x, const void *beta, void *y) {
  if (const sparse_status status = check_coordinates(operation, a, descr)) return status;
  if (a.rows == 0) return sparse_success;
  run_with_type(a.data_type, [&]<class T>(T) {
    multiply<T>(operation, scalar<T>(alpha), a, descr, static_cast<const T *>(x), scalar<T>(beta), static_cast<T *>(y));
  });
  return sparse_success;
}

} // namespace zelk::ZELK_WIDTH

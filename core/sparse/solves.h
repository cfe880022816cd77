// Solves with triangles and diagonals of matrices of numbers and of blocks.
#pragma once

#include "core/sparse/drivers.h"
#include "storage/blocks.h"

namespace zelk::ZELK_WIDTH {

inline bool solves_with_blocks(int32_t type) {
  return type == sparse_triangular || type == sparse_block_triangular || type == sparse_block_diagonal;
}

// What is wrong with a solve. CSR matrices have triangles and a diagonal, BSR ones triangles, which may consist of
// whole blocks, and a block diagonal.
inline sparse_status check_solve(int32_t operation, const sparse_handle &a, const sparse_descr &descr) {
  if (const sparse_status status = check_matrix(operation, a, descr, true)) return status;
  const bool known = a.format == sparse_csr ? descr.type == sparse_triangular || descr.type == sparse_diagonal
                                            : a.format == sparse_bsr && solves_with_blocks(descr.type);
  return known ? sparse_success : sparse_not_supported;
}

// Calls solve(c) for every column c, on up to so many threads, and tells of a failure. A single column leaves the
// threads to whoever solves for it.
template <class Solve> sparse_status each_column(int64_t count, int threads, const Solve &solve) {
  if (count == 1) return solve(0);
  const int parts = std::min<int64_t>(threads, count);
  std::atomic<sparse_status> status = sparse_success;
  on_parts(parts, [&](int part) {
    for (int64_t c = part; c < count; c += parts) {
      if (const sparse_status answer = solve(c)) status = answer;
    }
  });
  return status;
}

// Calls work(begin, end) for shares of rows that don't need each other, on up to so many threads.
template <class Work> void share_rows(int64_t rows, int threads, const Work &work) {
  on_parts(threads, [&](int part) { work(rows * part / threads, rows * (part + 1) / threads); });
}

// Right-hand sides and solutions. They lie alike: by columns or by rows, which are `ld` elements apart.
template <class T> struct right_sides {
  int32_t layout;
  index_t count, ld;
  const T *x;
  T *y;
};

// Asks for a row of several, eight rows before its turn: hardware doesn't foresee wide ones, least of all backwards.
constexpr int64_t rows_ahead = 8;
template <class T> ZELK_INLINE void fetch_row(const right_sides<T> &sides, int64_t row) {
  prefetch_behind(sides.x + row * sides.ld, sides.count, 0);
  if (sides.x != sides.y) prefetch_behind(sides.y + row * sides.ld, sides.count, 0);
}

// Whether solve_numbers takes so many right-hand sides by rows, and is faster with them: if the matrix is a triangle,
// but for some that were prepared.
bool takes_sides_by_rows(int32_t operation, const sparse_handle &a, const sparse_descr &descr, index_t count);

// Solves op(A)·Y = alpha·X for a CSR matrix that was checked. Right-hand sides lie as columns, of which some may be
// solved when it fails, or by rows where it takes them so.
template <class T> sparse_status solve_numbers(int32_t operation, T alpha, sparse_handle &a, const sparse_descr &descr,
                                               const right_sides<T> &sides);

// Solves A·Y = alpha·X, or with A transposed, for a BSR matrix that was checked. If there are several columns, they
// must lie as such, and some may be solved when it fails; only a block diagonal that isn't unit takes all layouts of
// its kernels, and solves all or none.
template <class T> sparse_status solve_blocks(bool transposed, T alpha, sparse_handle &a, const sparse_descr &descr,
                                              const right_sides<T> &sides);

// Prepares a BSR matrix for solves under the hint. Where copies aren't welcome, only triangles gain by it.
sparse_status prepare_blocks(sparse_handle &handle, sparse_hint_node &hint);

} // namespace zelk::ZELK_WIDTH

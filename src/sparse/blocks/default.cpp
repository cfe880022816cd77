// Products of block matrices with a vector, straight from the arrays of a handle. One call works a range of block rows.
#include "sparse/blocks/diagonal.h"
#include "sparse/blocks/mirrored.h"
#include "sparse/blocks/triangle.h"
#include "storage/block_sums.h"
#include "zelk_avx2/sparse_mv.h"

namespace zelk::ZELK_WIDTH {

template <class T> static void add_vector(int64_t n, const T *x, T *y) {
  each_register<T>(0, n, [=]<class V>(V, int64_t i) { store(y + i, load<V>(y + i) + load<V>(x + i)); });
}

// y := alpha·sums + beta·y
template <class T> static void put_row(int64_t n, T alpha, const T *sums, T beta, T *y) {
  if constexpr (is_complex<T>) {
    for (int64_t i = 0; i < n; ++i) put_sum<scaling_order::alpha_s_y>(alpha, load<T>(sums + i), beta, y + i);
  } else {
    each_register<T>(
        0, n, [=]<class V>(V, int64_t i) { put_sum<scaling_order::alpha_s_y>(alpha, load<V>(sums + i), beta, y + i); });
  }
}

// Only lines as they are stored have sums in registers.
template <class Lines, int small, class T> using sums_of =
    block_sums<Lines, T, std::is_void_v<Lines> || std::is_base_of_v<conjugated_lines, Lines> ? 0 : small>;

// Adds the blocks of row i, by `Own` lines to the row's own sums, by `Spread` lines to the elements of y that belong to
// their columns. Where one of the two is void, nothing goes there.
template <class Own, class Spread, int small, class T>
static ZELK_INLINE void add_row(const block_mv_job<T> &job, const block_matrix<T> &a, int64_t i, T *sums) {
  const int64_t size = a.size;
  const T *const own_x = job.x + i * size;
  // Large blocks that follow each other are fetched ahead by hardware, and better.
  const bool fetches = job.me.side != mv_side::whole || size * size * int64_t(sizeof(T)) <= 4096;
  sums_of<Own, small, T> own;
  own.take(sums);
  bool lacks_ones = job.me.unit;
  for (int64_t p = a.begin(i), end = a.end(i); p < end; ++p) {
    const int64_t column = a.column(p);
    if (!job.uses(i, column)) continue;
    const T *const block = a.block(p);
    if (fetches) prefetch_behind(block, size * size);
    if (column == i && job.diagonal != diagonal_block::whole) {
      own.put(sums);
      if constexpr (std::is_void_v<Own> || std::is_void_v<Spread>)
        add_triangle<std::is_same_v<Spread, conjugated_lines>>(job, block, own_x, sums);
      else
        add_mirrored_triangle(job, block, own_x, sums);
      own.take(sums);
      lacks_ones = false;
      continue;
    }
    if constexpr (!std::is_void_v<Own>) own.add(!a.column_major, size, block, job.x + column * size);
    if constexpr (!std::is_void_v<Spread>) {
      T *const y = job.y + column * size;
      sums_of<Spread, small, T> others;
      others.take(y);
      others.add(a.column_major, size, block, own_x);
      others.put(y);
    }
  }
  own.put(sums);
  if (lacks_ones) add_vector(size, own_x, sums);
}

// Finishes the elements of its own rows.
template <int small, class T> static void gather_rows(const block_mv_job<T> &job) {
  block_matrix<T> a = job.a;
  if (small) a.size = small;
  T *const sums = job.sums;
  for (int64_t i = job.begin; i < job.end; ++i) {
    std::memset(static_cast<void *>(sums), 0, a.size * sizeof(T));
    add_row<plain_lines, void, small>(job, a, i, sums);
    put_row(a.size, job.alpha, sums, job.beta, job.y + i * a.size);
  }
}

// Adds to whatever elements the blocks reach.
template <class Own, class Spread, int small, class T> static void add_rows(const block_mv_job<T> &job) {
  block_matrix<T> a = job.a;
  if (small) a.size = small;
  for (int64_t i = job.begin; i < job.end; ++i) add_row<Own, Spread, small>(job, a, i, job.y + i * a.size);
}

template <int small, class T> static void multiply_lines(const block_mv_job<T> &job) {
  const mv_case me = job.me;
  if (me.form == mv_form::gather) return gather_rows<small>(job);
  if (me.form == mv_form::scatter) {
    if (me.conj_spread) return add_rows<void, conjugated_lines, 0>(job);
    if constexpr (std::is_same_v<T, zelk_complex_double> && !wide_index) {
      if (me.side != mv_side::whole) return add_rows<void, fused_lines, small>(job);
    }
    return add_rows<void, plain_lines, small>(job);
  }
  if (me.conj_own && me.conj_spread) return add_rows<conjugated_lines_in_turn, conjugated_lines, 0>(job);
  if (me.conj_own) return add_rows<conjugated_lines_in_turn, plain_lines, small>(job);
  // Doubles of a Hermitian matrix take the short forms of plain dot products here, with 32-bit indices.
  const bool short_forms = !wide_index && std::is_same_v<T, double> && job.a.size <= 6;
  if (me.conj_spread && !short_forms) return add_rows<plain_lines, conjugated_lines, small>(job);
  return add_rows<plain_lines, plain_lines, small>(job);
}

template <class T> static void multiply_by_size(const block_mv_job<T> &job) {
  switch (job.a.size) {
  case 1:
    return multiply_lines<1>(job);
  case 2:
  case 3:
    if constexpr (is_complex<T>)
      return multiply_small_complex(job);
    else
      return multiply_small_real(job);
  case 4:
    return multiply_lines<4>(job);
  case 5:
    return multiply_lines<5>(job);
  case 6:
    return multiply_lines<6>(job);
  case 7:
    return multiply_lines<7>(job);
  case 8:
    return multiply_lines<8>(job);
  default:
    return multiply_lines<0>(job);
  }
}

template <class T>
static sparse_status multiply_blocks(block_mv_job<T> job, int32_t operation, const sparse_descr &descr) {
  if (!known_mv_type(descr.type) || job.a.size < 1) return sparse_success;
  job.me = find_mv_case(false, operation, descr);
  job.diagonal = find_diagonal_block(job.me, descr.type);
  if (job.me.form == mv_form::diagonal) {
    multiply_diagonal(job, operation, descr.type);
    return sparse_success;
  }
  // Blocks of size 2 and 3 don't use the memory, but the answer doesn't depend on the block size.
  if (job.me.form == mv_form::gather && !(job.sums = allocate_array<T>(job.a.size))) return sparse_alloc_failed;
  multiply_by_size(job);
  release(job.sums);
  return sparse_success;
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define KERNEL(letter, T)                                                                                              \
  sparse_status ZELK_SPARSE(letter##_bsr_mv_def_ker) ZELK_SPARSE_MV_DEF_BLOCKS(index_t, , T) {                         \
    const block_matrix<T> a =                                                                                          \
        stored_blocks(values, col_indx, rows_start, rows_end, base, block_size, block_layout != 0);                    \
    return multiply_blocks<T>({start, end, a, {}, {}, alpha, beta, x, y, nullptr}, operation, descr);                  \
  }

KERNEL(s, float)
KERNEL(d, double)
KERNEL(c, zelk_complex_float)
KERNEL(z, zelk_complex_double)

// Products of block matrices with a vector, straight from the arrays of a handle. One call works a range of block rows.
#include "sparse/blocks/diagonal.h"
#include "sparse/blocks/mirrored.h"
#include "sparse/blocks/triangle.h"
#include "storage/block_sums.h"
#include "zelk_avx2/sparse_mv.h"

namespace zelk::ZELK_WIDTH {

// Finishes the elements of its own rows.
template <int small, class T> static sparse_status gather_rows(const block_mv_job<T> &job) {
  block_matrix<T> a = job.a;
  if (small) a.size = small;
  const int64_t size = a.size;
  void *const memory = allocate(size * sizeof(T));
  if (!memory) return sparse_alloc_failed;
  T *const sums = static_cast<T *>(memory);
  for (int64_t i = job.begin; i < job.end; ++i) {
    const T *const own_x = job.x + i * size;
    std::memset(memory, 0, size * sizeof(T));
    block_sums<plain_lines, T, small> row;
    row.take(sums);
    const auto in_memory = [&](const auto &work) {
      row.put(sums);
      work();
      row.take(sums);
    };
    walk_row(
        job, a, i,
        [&](const T *block, int64_t column) { row.add(!a.column_major, size, block, job.x + column * size); },
        [&](const T *block) { in_memory([&] { add_triangle<false>(job, block, own_x, sums); }); },
        [&] { in_memory([&] { add_vector(size, own_x, sums); }); });
    row.put(sums);
    put_row(size, job.alpha, sums, job.beta, job.y + i * size);
  }
  zelk_serv_free(memory);
  return sparse_success;
}

// Adds to the elements of y that belong to the blocks' columns.
template <class Lines, int small, class T> static sparse_status scatter_rows(const block_mv_job<T> &job) {
  block_matrix<T> a = job.a;
  if (small) a.size = small;
  const int64_t size = a.size;
  for (int64_t i = job.begin; i < job.end; ++i) {
    const T *const own_x = job.x + i * size;
    T *const own_y = job.y + i * size;
    walk_row(
        job, a, i,
        [&](const T *block, int64_t column) {
          block_sums<Lines, T, small> sums;
          sums.take(job.y + column * size);
          sums.add(a.column_major, size, block, own_x);
          sums.put(job.y + column * size);
        },
        [&](const T *block) { add_triangle<std::is_same_v<Lines, conjugated_lines>>(job, block, own_x, own_y); },
        [&] { add_vector(size, own_x, own_y); });
  }
  return sparse_success;
}

template <int small, class T> static sparse_status multiply_lines(const block_mv_job<T> &job) {
  if (job.me.form == mv_form::gather) return gather_rows<small>(job);
  if (job.me.form == mv_form::mirror) return mirror_rows<small>(job);
  if (job.me.conj_spread) return scatter_rows<conjugated_lines, 0>(job);
  if constexpr (std::is_same_v<T, zelk_complex_double> && !wide_index) {
    if (job.me.side != mv_side::whole) return scatter_rows<fused_lines, small>(job);
  }
  return scatter_rows<plain_lines, small>(job);
}

template <class T>
static sparse_status multiply_blocks(block_mv_job<T> job, int32_t operation, const sparse_descr &descr) {
  if (!known_mv_type(descr.type) || job.a.size < 1) return sparse_success;
  job.me = find_mv_case(false, operation, descr);
  job.diagonal = find_diagonal_block(job.me, descr.type);
  if (job.me.form == mv_form::diagonal) return multiply_diagonal(job, operation, descr.type);
  if (job.a.size == 2 || job.a.size == 3) {
    if constexpr (is_complex<T>)
      return multiply_small_complex(job);
    else
      return multiply_small_real(job);
  }
  switch (job.a.size) {
  case 1:
    return multiply_lines<1>(job);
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

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define KERNEL(letter, T)                                                                                              \
  sparse_status ZELK_SPARSE(letter##_bsr_mv_def_ker) ZELK_SPARSE_MV_DEF_BLOCKS(index_t, , T) {                         \
    const block_matrix<T> a{                                                                                           \
        values,     zelk::anywhere(col_indx), zelk::anywhere(rows_start), zelk::anywhere(rows_end), base,              \
        block_size, block_layout != 0};                                                                                \
    return multiply_blocks<T>({start, end, a, {}, {}, alpha, beta, x, y}, operation, descr);                           \
  }

KERNEL(s, float)
KERNEL(d, double)
KERNEL(c, zelk_complex_float)
KERNEL(z, zelk_complex_double)

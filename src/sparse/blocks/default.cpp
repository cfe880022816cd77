// Products of block matrices with a vector, straight from the arrays of a handle. One call works a range of block rows.
#include "sparse/blocks/diagonal.h"
#include "sparse/blocks/triangle.h"
#include "zelk_avx2/sparse_mv.h"

namespace zelk::ZELK_WIDTH {

// Adds what one block row gives, to the row's own sums or to the elements of y that belong to the blocks' columns.
template <class Lines, class T> static ZELK_INLINE void add_row(const block_mv_job<T> &job, int64_t i, T *sums) {
  constexpr bool conjugates = std::is_same_v<Lines, conjugated_lines>;
  const block_matrix<T> a = job.a;
  const T *const own_x = job.x + i * a.size;
  bool lacks_ones = job.me.unit;
  for (int64_t p = a.begin(i), end = a.end(i); p < end; ++p) {
    const int64_t column = a.column(p);
    if (!job.uses(i, column)) continue;
    const T *const x = sums ? job.x + column * a.size : own_x;
    T *const y = sums ? sums : job.y + column * a.size;
    if (column != i || job.diagonal == diagonal_block::whole) {
      a.template add_product<Lines>(!sums, a.block(p), x, y);
    } else if (job.diagonal != diagonal_block::identity) {
      add_triangle<conjugates>(job, a.block(p), x, y);
      lacks_ones = false;
    }
  }
  if (lacks_ones) add_vector(a.size, own_x, sums ? sums : job.y + i * a.size);
}

template <class T> static sparse_status gather_rows(const block_mv_job<T> &job) {
  const int64_t size = job.a.size;
  void *const memory = allocate(size * sizeof(T));
  if (!memory) return sparse_alloc_failed;
  T *const sums = static_cast<T *>(memory);
  for (int64_t i = job.begin; i < job.end; ++i) {
    std::memset(memory, 0, size * sizeof(T));
    add_row<plain_lines>(job, i, sums);
    put_row(size, job.alpha, sums, job.beta, job.y + i * size);
  }
  zelk_serv_free(memory);
  return sparse_success;
}

template <class Lines, class T> static sparse_status scatter_rows(const block_mv_job<T> &job) {
  for (int64_t i = job.begin; i < job.end; ++i) add_row<Lines>(job, i, static_cast<T *>(nullptr));
  return sparse_success;
}

template <class T> static sparse_status multiply_lines(const block_mv_job<T> &job) {
  if (job.me.form == mv_form::gather) return gather_rows(job);
  if (job.me.conj_spread) return scatter_rows<conjugated_lines>(job);
  if constexpr (std::is_same_v<T, zelk_complex_double> && !wide_index) {
    if (job.me.side != mv_side::whole) return scatter_rows<fused_lines>(job);
  }
  return scatter_rows<plain_lines>(job);
}

template <class T>
static sparse_status multiply_blocks(block_mv_job<T> job, int32_t operation, const sparse_descr &descr) {
  if (!known_mv_type(descr.type) || job.a.size < 1) return sparse_success;
  job.me = find_mv_case(false, operation, descr);
  job.diagonal = find_diagonal_block(job.me, descr.type);
  if (job.me.form == mv_form::diagonal) return multiply_diagonal(job, operation, descr.type);
  if (job.a.size == 2 || job.a.size == 3) return sparse_not_supported;
  if (job.me.form == mv_form::mirror) return sparse_not_supported;
  return multiply_lines(job);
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

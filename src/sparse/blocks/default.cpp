// Products of block matrices with a vector, straight from the arrays of a handle. One call works a range of block rows.
#include "sparse/blocks/mirrored.h"
#include "zelk_avx2/sparse_mv.h"

namespace zelk::ZELK_WIDTH {

// Finishes the elements of its own rows.
template <class T> static sparse_status gather_rows(const block_mv_job<T> &job) {
  const block_matrix<T> a = job.a;
  const bool identity = job.diagonal == diagonal_block::identity;
  void *const memory = allocate(a.size * sizeof(T));
  if (!memory) return sparse_alloc_failed;
  T *const sums = static_cast<T *>(memory);
  for (int64_t i = job.begin; i < job.end; ++i) {
    std::memset(memory, 0, a.size * sizeof(T));
    for (int64_t p = a.begin(i), end = a.end(i); p < end; ++p) {
      const int64_t column = a.column(p);
      if (!job.uses(i, column) || (identity && column == i)) continue;
      a.template add_product<plain_lines>(false, a.block(p), job.x + column * a.size, sums);
    }
    if (identity) add_vector(a.size, job.x + i * a.size, sums);
    put_row(a.size, job.alpha, sums, job.beta, job.y + i * a.size);
  }
  zelk_serv_free(memory);
  return sparse_success;
}

// Adds to the elements that belong to the blocks' columns.
template <class Lines, class T> static sparse_status scatter_rows(const block_mv_job<T> &job) {
  const block_matrix<T> a = job.a;
  const bool identity = job.diagonal == diagonal_block::identity;
  for (int64_t i = job.begin; i < job.end; ++i) {
    const T *const own_x = job.x + i * a.size;
    for (int64_t p = a.begin(i), end = a.end(i); p < end; ++p) {
      const int64_t column = a.column(p);
      if (!job.uses(i, column) || (identity && column == i)) continue;
      a.template add_product<Lines>(true, a.block(p), own_x, job.y + column * a.size);
    }
    if (identity) add_vector(a.size, own_x, job.y + i * a.size);
  }
  return sparse_success;
}

template <class T> static sparse_status multiply_lines(const block_mv_job<T> &job) {
  if (job.diagonal != diagonal_block::whole && job.diagonal != diagonal_block::identity) return sparse_not_supported;
  if (job.me.form == mv_form::gather) return gather_rows(job);
  return job.me.conj_spread ? scatter_rows<conjugated_lines>(job) : scatter_rows<plain_lines>(job);
}

template <class T>
static sparse_status multiply_blocks(block_mv_job<T> job, int32_t operation, const sparse_descr &descr) {
  if (!known_mv_type(descr.type) || job.a.size < 1) return sparse_success;
  job.me = find_mv_case(false, operation, descr);
  job.diagonal = find_diagonal_block(job.me, descr.type);
  if (job.me.form == mv_form::diagonal) return sparse_not_supported;
  if (job.a.size == 2 || job.a.size == 3) return sparse_not_supported;
  if (job.me.form == mv_form::mirror) return mirror_rows(job);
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

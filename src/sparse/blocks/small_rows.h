// The walk over a row of blocks of size 2 or 3, real and complex.
#pragma once

#include "sparse/blocks/job.h"

namespace zelk::ZELK_WIDTH {

// Calls add(column, p) if block p of row i counts as a whole, and add_diagonal(p) if a triangle of it does.
template <class T, class Add, class AddDiagonal> static ZELK_INLINE void
visit_block(const block_mv_job<T> &job, int64_t i, int64_t &p, const Add &add, const AddDiagonal &add_diagonal) {
  const int64_t column = job.a.column(p);
  if (!job.uses(i, column)) return;
  prefetch_behind(job.a.block(p), job.a.size * job.a.size);
  if (column != i || !job.has_triangles())
    add(column, p);
  else
    add_diagonal(p);
}

// The same for all blocks of a row; add(column, p) may move p on. Ones that no diagonal block has brought come last:
// add_ones().
template <class T, class Add, class AddDiagonal, class AddOnes>
static ZELK_INLINE void walk_row(const block_mv_job<T> &job, int64_t i, const Add &add, const AddDiagonal &add_diagonal,
                                 const AddOnes &add_ones) {
  bool lacks_ones = job.me.unit;
  for (int64_t p = job.a.begin(i), end = job.a.end(i); p < end; ++p) {
    visit_block(
        job, i, p, add, [&](int64_t p) __attribute__((always_inline)) {
          add_diagonal(p);
          lacks_ones = false;
        });
  }
  if (lacks_ones) add_ones();
}

} // namespace zelk::ZELK_WIDTH

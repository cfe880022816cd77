// A row of alpha·A + B for two sparse matrices: a merge of sorted rows, or a marker that tells where in C's row a
// column of A lies.
#include <algorithm>

#include "rounding/steps.h"
#include "simd/width.h"
#include "zelk_avx2/sparse_product.h"

namespace zelk::ZELK_WIDTH {

// Builds one row of C from a row of A and a row of B, whose entries are single elements or square
// blocks. A row_sum_job holds both operands and C's arrays, and its helpers move the blocks,
// turning those that aren't in C's order. add_sorted merges two rows sorted by column;
// add_unsorted writes A's entries first, then uses the marker to add B's entries to them or append
// them. Neither checks how much room C has, so its arrays must hold all columns that occur in
// either row.
template <class T> struct row_operand {
  index_t base, count;
  const index_t *col_indx;
  const T *values;
  bool transposed; // its blocks aren't in C's order

  index_t column(index_t i) const { return col_indx[i] - base; }
};

template <class T> struct row_sum_job {
  index_t block_size, c_base;
  row_operand<T> a, b;
  index_t *c_col_indx;
  T *c_values;
  T alpha;

  size_t block() const { return size_t(block_size) * block_size; }

  // Calls put(element, place in C) for whole registers or single elements of `count` blocks, from entry `from` of x on.
  template <class Put> ZELK_INLINE void each_element(const row_operand<T> &x, index_t from, index_t to, index_t count,
                                                     const Put &put) const {
    const T *blocks = x.values + from * block();
    T *c = c_values + to * block();
    if (!x.transposed) {
      each_register<T>(0, count * block(), [&](auto v, int64_t i) { put(load<decltype(v)>(blocks + i), c + i); });
      return;
    }
    // Turns each block on the way: with block_size 2, element 1 of the source goes to place 2 in
    // C.
    for (; count > 0; --count, blocks += block(), c += block()) {
      for (index_t i = 0; i < block_size; ++i) {
        for (index_t j = 0; j < block_size; ++j)
          put(load<element_register<T>>(blocks + size_t(j) * block_size + i), c + size_t(i) * block_size + j);
      }
    }
  }

  ZELK_INLINE void copy_b(index_t from, index_t to) const {
    each_element(b, from, to, 1, [](auto v, T *c) { store(c, v); });
  }
  ZELK_INLINE void scale_a(index_t from, index_t to, index_t count) const {
    each_element(a, from, to, count,
                 [this](auto v, T *c) { store(c, times<T>(broadcast_element<decltype(v)>(alpha), v)); });
  }
};

template <class T> static void add_sorted(const row_sum_job<T> &job, index_t col_bound) {
  const row_operand<T> &a = job.a, &b = job.b;
  for (index_t i = 0, j = 0, k = 0; i < a.count || j < b.count; ++k) {
    // A used-up row counts as standing at col_bound, so the other one wins every comparison. This
    // needs a col_bound above all columns, counted from 0.
    const index_t a_column = i < a.count ? a.column(i) : col_bound, b_column = j < b.count ? b.column(j) : col_bound;
    job.c_col_indx[k] = std::min(a_column, b_column) + job.c_base;
    if (a_column < b_column) {
      job.scale_a(i++, k, 1);
      continue;
    }
    // In a shared column B goes in first, alpha·A is added to it, and both rows move on. Columns
    // 0, 2 of A and 2, 3 of B give 0, 2, 3.
    job.copy_b(j++, k);
    if (a_column > b_column) continue;
    job.each_element(a, i++, k, 1, [&](auto v, T *c) {
      using V = decltype(v);
      store(c, plain_step::add<T, false>(load<V>(c), broadcast_element<V>(job.alpha), v));
    });
  }
}

template <class T> static void add_unsorted(const row_sum_job<T> &job, index_t *marker) {
  const row_operand<T> &a = job.a, &b = job.b;
  for (index_t i = 0; i < a.count; ++i) {
    job.c_col_indx[i] = a.column(i) + job.c_base;
    // Places count from 1, so that 0 can mean a column that A doesn't have. The marker has to come
    // in as zeros for the columns of both rows.
    marker[a.column(i)] = i + 1;
  }
  job.scale_a(0, 0, a.count);
  index_t count = std::max<index_t>(a.count, 0);
  for (index_t j = 0; j < b.count; ++j) {
    if (const index_t place = marker[b.column(j)]) {
      job.each_element(b, j, place - 1, 1, [](auto v, T *c) { store(c, load<decltype(v)>(c) + v); });
    } else {
      job.c_col_indx[count] = b.column(j) + job.c_base;
      job.copy_b(j, count++);
    }
  }
  // Only A's columns were marked, so clearing these leaves the marker ready for the next row.
  for (index_t i = 0; i < a.count; ++i) marker[a.column(i)] = 0;
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// The column and value arrays are read from index 0, so they must already point at the row's first
// entry.
#define OPERAND(x)                                                                                                     \
  { x##_base, *x##_rows_end - *x##_rows_start, x##_col_indx, x##_values, x##_col_major != c_col_major }
#define JOB                                                                                                            \
  { block_size, c_base, OPERAND(a), OPERAND(b), c_col_indx, c_values, alpha }

#define KERNELS(letter, T)                                                                                             \
  void ZELK_SPARSE(letter##_add_sorted_ker) ZELK_SPARSE_ADD_SORTED(index_t, , T) { add_sorted<T>(JOB, col_bound); }    \
  void ZELK_SPARSE(letter##_add_unsorted_ker) ZELK_SPARSE_ADD_UNSORTED(index_t, , T) {                                 \
    (void)col_bound;                                                                                                   \
    add_unsorted<T>(JOB, marker);                                                                                      \
  }

KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)

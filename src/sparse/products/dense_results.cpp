// Products of a sparse matrix with its own transpose into the upper triangle of a dense one.
#include "rounding/orders.h"
#include "rounding/scaling.h"
#include "rounding/terms.h"
#include "sparse/products/upper_rows.h"
#include "zelk_avx2/sparse_product.h"

namespace zelk::ZELK_WIDTH {

// A dense matrix, by rows or by columns.
template <class T> struct dense_places {
  T *at;
  int64_t row_step, col_step;
  // By rows, neighbours in a row lie 1 apart and neighbours in a column ld apart; by columns it's
  // the other way round.
  dense_places(T *at, bool by_rows, int64_t ld) : at(at), row_step(by_rows ? ld : 1), col_step(by_rows ? 1 : ld) {}
  ZELK_INLINE T *operator()(int64_t i, int64_t j) const { return at + i * row_step + j * col_step; }
};

// Calls work(V{}, i) for `count` elements that lie `step` apart, as many as V holds.
template <class T, class Work> ZELK_INLINE void each_at_steps(int64_t count, int64_t step, const Work &work) {
  // Only elements without gaps can be loaded as whole registers.
  if (step == 1) {
    each_register<T>(0, count, work);
  } else {
    for (int64_t i = 0; i < count; ++i) work(element_register<T>{}, i);
  }
}

// ---- A·B·Aᴴ ----

// sums += t·b, or t·conj(b)
template <class Step, class T> static void add_line(int64_t count, T *sums, const T *b, int64_t step, T t) {
  each_at_steps<T>(count, step, [=]<class V>(V, int64_t i) {
    store(sums + i, Step::template add<T, false>(load<V>(sums + i), load<V>(b + i * step), broadcast_element<V>(t)));
  });
}

// Each row i takes two stages. First work becomes row i of alpha·A·B, with B read from its upper
// triangle alone; then its products with the conjugated rows j of A give C(i, j) for j from i on.
// work needs room for `order` elements, and calls that run at the same time can't share it.
template <class T> static void multiply_triple(index_t row_begin, index_t row_end, index_t n, index_t order,
                                               const based_rows &a, const T *values, const dense_places<const T> &b,
                                               T alpha, T beta, const dense_places<T> &c, T *work) {
  constexpr index_t strip = 64; // lines of B, one or two to a page: they stay at hand for all entries of a row
  for (index_t i = row_begin; i < row_end; ++i) {
    std::fill_n(work, order, T{});
    for (index_t first = 0; first < order; first += strip) {
      const index_t last = std::min<int64_t>(int64_t(first) + strip, order);
      for (index_t p = a.begin(i); p < a.end(i); ++p) {
        // B(k, j) is stored for j from k on; before that it's the conjugate of B(j, k). In the
        // strip 64 to 127, k = 100 takes 64 to 99 from column 100 and 100 to 127 from row 100.
        // With k = 10 the whole strip comes from the row, with k = 200 from the column.
        const index_t k = a.col(p), split = std::clamp(k, first, last);
        const T t = times(alpha, T(anywhere(values)[p]));
        add_line<conjugated_step>(split - first, work + first, b(first, k), b.row_step, t);
        add_line<plain_step>(last - split, work + split, b(k, split), b.col_step, t);
      }
    }
    for (index_t j = i; j < n; ++j) {
      T *const to = c(i, j);
      // With beta zero C isn't read, so it may hold anything before the call.
      const T start = is_zero(beta) ? T{} : times(beta, load<T>(to));
      // Shifting work by base lets the stored columns index it directly.
      const auto terms = products_of<conjugating<plain_step>>(
          in_a_row<T>{values}, at_positions<T, index_t>{work - a.base, anywhere(a.col_indx)});
      store(to, sum_row<one_by_one>(a.begin(j), a.end(j), terms, to_register(start)));
    }
  }
}

// ---- A·R, where R has the structure of Aᵀ ----

// Without alpha it's 1.
template <class T> static void multiply_by_transposed(index_t row_begin, index_t row_end, index_t n,
                                                      const based_rows &a, const T *a_values, const based_rows &r,
                                                      const T *r_values, index_t *skip, const T *alpha, T beta,
                                                      const dense_places<T> &c) {
  for (index_t i = row_begin; i < row_end; ++i) {
    T *const row = c(i, 0);
    const int64_t step = c.col_step;
    // Only the part from the diagonal on is scaled. C is read even when beta is zero, so a NaN in
    // it stays.
    each_at_steps<T>(n - i, step, [=, from = row + i * step]<class V>(V, int64_t j) {
      store(from + j * step, times<T>(broadcast_element<V>(beta), load<V>(from + j * step)));
    });
    for (index_t p = a.begin(i); p < a.end(i); ++p) {
      // An entry in column k of A multiplies entries from row k of R. next_segment says which of
      // them, with skip carried through all rows of the call.
      const segment s = next_segment(r, a.col(p), skip);
      const T own = anywhere(a_values)[p];
      const auto t = to_register(alpha ? times(*alpha, own) : own);
      for (index_t q = s.begin; q < s.end; ++q) {
        T *const to = row + r.col(q) * step;
        using V = element_register<T>;
        // R's values are taken as stored; if they need conjugating, that must have happened
        // before.
        store(to, plain_step::add<T, false>(load<V>(to), load<V>(r_values + q), t));
      }
    }
  }
}

// ---- Aᴴ·A, row by row ----

template <class T> static void add_outer_products(index_t row_begin, index_t row_end, index_t n, const based_rows &a,
                                                  const T *values, const T *alpha, T beta, const dense_places<T> &c) {
  for (index_t line = 0; line < n; ++line) {
    if (c.col_step == 1)
      scale_all(n - line, beta, c(line, line));
    else
      scale_all(int64_t(line) + 1, beta, c(0, line));
  }
  // Single precision rounds once an update.
  using W = double_of<T>;
  for (index_t i = row_begin; i < row_end; ++i) {
    for (index_t p = a.begin(i); p < a.end(i); ++p) {
      // The element of Aᴴ is the conjugated one, and alpha is multiplied in once for all products
      // with this entry.
      const W own = conjugate(as<W>(T(anywhere(values)[p]))), t = alpha ? times(as<W>(*alpha), own) : own;
      for (index_t q = a.begin(i); q < a.end(i); ++q) {
        T *const to = c(a.col(p), a.col(q));
        store(to, as<T>(add_whole_product(as<W>(load<T>(to)), t, as<W>(T(anywhere(values)[q])))));
      }
    }
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define ROWS(x)                                                                                                        \
  { x##_base, x##_col_indx, x##_rows_start, x##_rows_end }

#define TRIPLE(letter, T, name, by_rows)                                                                               \
  void ZELK_SPARSE(letter##_csr__g_n_syprd_##name##_ker) ZELK_SPARSE_SYPRD(index_t, , T) {                             \
    multiply_triple<T>(row_begin, row_end, n, b_order, ROWS(a), a_values, {b, by_rows, ldb}, alpha, beta,              \
                       {c, by_rows, ldc}, work);                                                                       \
  }
// The alpha argument is a pointer: nullptr leaves the factor out, and &alpha is the address of the
// parameter that the _ALF kernels have.
#define TRANSPOSED(letter, T, name, ARGS, by_rows, alpha)                                                              \
  void ZELK_SPARSE(letter##_csr__g_n_syrkd_##name##_ker) ZELK_SPARSE_SYRKD##ARGS(index_t, , T) {                       \
    multiply_by_transposed<T>(row_begin, row_end, n, ROWS(a), a_values, ROWS(r), r_values, r_skip, alpha, beta,        \
                              {c, by_rows, ldc});                                                                      \
  }                                                                                                                    \
  void ZELK_SPARSE(letter##_csr__g_t_syrkd_##name##_ker) ZELK_SPARSE_OUTER##ARGS(index_t, , T) {                       \
    add_outer_products<T>(row_begin, row_end, n, ROWS(a), a_values, alpha, beta, {c, by_rows, ldc});                   \
  }
// The kernels named c take their dense matrices by rows, those named f by columns.
#define KERNELS(letter, T)                                                                                             \
  TRIPLE(letter, T, c, true)                                                                                           \
  TRIPLE(letter, T, f, false)                                                                                          \
  TRANSPOSED(letter, T, c, , true, nullptr)                                                                            \
  TRANSPOSED(letter, T, f, , false, nullptr)                                                                           \
  TRANSPOSED(letter, T, alf_c, _ALF, true, &alpha)                                                                     \
  TRANSPOSED(letter, T, alf_f, _ALF, false, &alpha)
KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)

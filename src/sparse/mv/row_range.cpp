// Products with general CSR matrices whose rows lie back to back: a range of rows, positioned by the caller.
#include "rounding/orders.h"
#include "rounding/scaling.h"
#include "rounding/steps.h"
#include "storage/row_terms.h"
#include "storage/short_rows.h"
#include "zelk_avx2/sparse_mv.h"

namespace zelk::ZELK_WIDTH {

// Rows are added up in as many partial sums where they are longer than that on average, else one by one.
constexpr int long_rows = wide_index ? 4 : 8;

// The last four sums of single precision meet as neighbours.
template <class T>
constexpr sum_stage last_four{.sums = 4, .meet = std::is_same_v<T, float> ? meeting::neighbours : meeting::halves};
// Single rows and groups of rows both take this order, so a long row is added up alike wherever it
// falls in the range.
template <class T> constexpr row_sum long_order{{{long_rows, long_rows}, last_four<T>}, {.goes = rest_place::apart}};

// y := alpha·s + beta·y, the old y always read. What is fused into the other product depends on the path.
template <bool is_long, class T> ZELK_INLINE T add_scaled(T alpha, T s, T beta, T y) {
  // The plain product is rounded first, the other one enters the fma unrounded. Long rows round
  // beta·y first, short ones alpha·s, so the two paths can differ in the last bit.
  if constexpr (!is_complex<T>)
    return is_long ? fma(alpha, s, beta * y) : fma(beta, y, alpha * s);
  else if constexpr (std::is_same_v<T, zelk_complex_float>)
    return plus(times(s, alpha), times(y, beta));
  else if constexpr (is_long)
    return add_half_fused(times(y, beta), s, alpha);
  else
    return add_half_fused(times(s, alpha), y, beta);
}

// The matrix and y begin at the range's first row, so row 0 of the job is the caller's row start.
template <class T> struct range_job {
  index_t rows;
  csr_matrix<T> a;
  T alpha, beta;
  const T *x; // of stored column 0
  T *y;
};

// The rows i to end - 1, one by one.
template <class T, bool reads_y, bool is_long>
__attribute__((noinline)) static void multiply_in_turn(int64_t i, int64_t end, range_job<T> job) {
  constexpr row_sum how = is_long ? long_order<T> : row_sum{};
  for (; i < end; ++i) {
    const csr_row<T> row = job.a.row(i);
    job.a.prefetch_behind(row);
    const row_terms<T, part::all, range_step<is_long>> terms{row, anywhere(job.x), 0};
    const T sum = to_element<T>(sum_row<how>(row.begin, row.end, terms));
    unaligned<T> &y = anywhere(job.y)[i];
    if constexpr (reads_y)
      y = add_scaled<is_long, T>(job.alpha, sum, job.beta, y);
    else
      y = times(sum, job.alpha);
  }
}

// With own_x, the x of the first row, returns its product with the new y.
template <class T, bool reads_y, bool is_long> static T multiply_range(range_job<T> job, const T *own_x) {
  using E = element_register<T>;
  E dot{};
  // The dot product is added up element by element, without partial sums or conjugation. It takes
  // the new y, so it has to follow the store of the same rows.
  const auto add_to_dot = [&](int64_t i, int64_t end) {
    if (!own_x) return;
    for (; i < end; ++i) dot = plain_step::add<T, false>(dot, load<E>(job.y + i), load<E>(own_x + i));
  };
  const auto in_turn = [&](int64_t i, int64_t end) {
    multiply_in_turn<T, reads_y, is_long>(i, end, job);
    add_to_dot(i, end);
  };
  // Complex rows go one by one in blocks: 2500 rows run as 0 to 1023, 1024 to 2047 and 2048 to
  // 2499.
  if constexpr (is_complex<T>) {
    for (int64_t i = 0; i < job.rows; i += 1024) in_turn(i, std::min<int64_t>(i + 1024, job.rows)); // y stays in cache
  } else {
    const auto put = [&](int64_t i, const auto &sums) {
      using V = reg<T>;
      const V sum = sums(), alpha = broadcast<V>(job.alpha);
      if constexpr (reads_y)
        store(job.y + i, add_scaled<is_long, V>(alpha, sum, broadcast<V>(job.beta), load<V>(job.y + i)));
      else
        store(job.y + i, sum * alpha);
      add_to_dot(i, i + lanes<V>);
    };
    constexpr row_sum how = is_long ? long_order<T> : one_by_one;
    add_up_rows<how, part::all>(0, job.rows, job.a, anywhere(job.x), put, in_turn);
  }
  return to_element<T>(dot);
}

template <class T, bool reads_y> static T multiply(const range_job<T> &job, const T *own_x = nullptr) {
  // Without rows there is no last row to look up below, and the dot product is zero.
  if (job.rows <= 0) return T{};
  // From the first row's start to the last row's end, which counts the entries only if the rows
  // have no gaps.
  const index_t entries = job.a.ends[job.rows - 1] - job.a.begins[0];
  // The division drops the remainder. Where long_rows is 8, 10 rows with 90 entries take the long
  // path and 10 rows with 89 the short one.
  return entries / job.rows > long_rows ? multiply_range<T, reads_y, true>(job, own_x)
                                        : multiply_range<T, reads_y, false>(job, own_x);
}

// ---- entries that are all 1 ----

template <class T> struct pattern_terms {
  using S = element_register<T>;
  static constexpr bool packed = true;
  const unaligned<index_t> *columns;
  const unaligned<T> *x;

  // An entry of 1 adds x itself, so no values are read and nothing is multiplied.
  template <bool, class V> ZELK_INLINE void add(V &sum, int64_t i) const {
    if constexpr (sizeof(V) == sizeof(S))
      sum = sum + load<V>(x + columns[i]);
    else
      sum = sum + gather<part::all, V>(x, columns + i, 0);
  }
};

template <class T, bool in_groups> static void sum_pattern(index_t start, index_t end, T beta, T alpha, T *y,
                                                           const T *x, const index_t *row_ptr,
                                                           const index_t *col_indx) {
  constexpr int sums = is_complex<T> ? long_rows : 4;
  constexpr row_sum how = in_groups ? row_sum{{{sums, sums}, last_four<T>}} : row_sum{};
  const auto *pointers = anywhere(row_ptr);
  // col_indx begins at the range's first entry, but the pointers may count from further up. If
  // pointers[start] is 100, entry 100 reads col_indx[0].
  const pattern_terms<T> terms{anywhere(col_indx) - pointers[start], anywhere(x)};
  // row_ptr and y are indexed by the absolute row, unlike in range_job, where both begin at the
  // range.
  for (int64_t i = start; i < end; ++i) {
    const T sum = to_element<T>(sum_row<how>(pointers[i], pointers[i + 1], terms));
    put_sum<is_complex<T> ? scaling_order::s_alpha_y : scaling_order::y_alpha_s>(alpha, sum, beta, y + i);
  }
}

template <class T> static void multiply_pattern(index_t start, index_t end, T beta, T alpha, T *y, const T *x,
                                                const index_t *row_ptr, const index_t *col_indx) {
  if (end <= start) return;
  const index_t entries = anywhere(row_ptr)[end] - anywhere(row_ptr)[start];
  // Complex rows always add up in groups. Real ones do from 4 entries a row on average: 40 entries
  // in 10 rows are enough, 39 aren't.
  const bool in_groups = is_complex<T> || double(entries) / double(end - start) >= 4;
  (in_groups ? sum_pattern<T, true> : sum_pattern<T, false>)(start, end, beta, alpha, y, x, row_ptr, col_indx);
}

// ---- transposed ----

template <class T> static T *multiply_transposed(index_t n, index_t base, range_job<T> job) {
  // Rows add to y in whatever columns they have, so beta must reach all n elements before the
  // first row does.
  scale_all(n, job.beta, job.y);
  using E = element_register<T>;
  // Stored columns count from base: with base 1, column 1 lands on job.y[0].
  unaligned<T> *y = anywhere(job.y) - base;
  for (int64_t i = 0; i < job.rows; ++i) {
    const csr_row<T> row = job.a.row(i);
    job.a.prefetch_behind(row);
    // x has one element a row in this product, so it is indexed by i and not by stored columns.
    const E scaled = to_register(times<T>(job.alpha, anywhere(job.x)[i]));
    for (int64_t p = row.begin; p < row.end; ++p) {
      unaligned<T> *const to = y + row.columns[p];
      // Each entry loads y again after the previous store, so a column that occurs twice in a row
      // counts twice.
      store(to, add_whole_product<T>(load<E>(to), scaled, load<E>(row.values + p)));
    }
  }
  return job.y;
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// A row ends where the next one starts. The other names are parameters of the kernel that uses the
// macro.
#define JOB(rows)                                                                                                      \
  { rows, {(rows) > 0, values, col_indx, row_ptr, row_ptr + 1, 0}, alpha, beta, x, y }

// The ker form ignores beta and the old y. ker_beta reads y even when beta is zero, so a NaN in it
// stays. x is indexed by stored columns, so the element that belongs to row start is x[base +
// start].
#define PRODUCT(letter, T, form, reads_y)                                                                              \
  int64_t ZELK_SPARSE(letter##_csr_ng_n_mv_##form) ZELK_SPARSE_MV_ROWS(index_t, , T) {                                 \
    (void)base;                                                                                                        \
    multiply<T, reads_y>(JOB(end - start));                                                                            \
    return end - start;                                                                                                \
  }                                                                                                                    \
  T *ZELK_SPARSE(letter##_csr_ng_n_dotmv_##form) ZELK_SPARSE_DOTMV_ROWS(index_t, , T) {                                \
    *zelk::anywhere(dot) = multiply<T, reads_y>(JOB(end - start), x + (int64_t(base) + start));                        \
    return dot;                                                                                                        \
  }

#define KERNELS(letter, T)                                                                                             \
  PRODUCT(letter, T, ker, false)                                                                                       \
  PRODUCT(letter, T, ker_beta, true)                                                                                   \
  void ZELK_SPARSE(letter##_csr_ng_n_mv_ker_b) ZELK_SPARSE_MV_PATTERN(index_t, , T) {                                  \
    (void)base;                                                                                                        \
    multiply_pattern<T>(start, end, beta, alpha, y, x, row_ptr, col_indx);                                             \
  }                                                                                                                    \
  T *ZELK_SPARSE(letter##_csr_ng_t_mv_ker) ZELK_SPARSE_MV_TRANSPOSED(index_t, , T) {                                   \
    return multiply_transposed<T>(n, base, JOB(rows));                                                                 \
  }

KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)

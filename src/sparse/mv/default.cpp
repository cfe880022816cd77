// Products of any matrix with a vector, straight from the arrays of a handle. One call works a range of lines.
#include "rounding/scaling.h"
#include "simd/unrolled.h"
#include "sparse/mv/lines.h"
#include "storage/short_complex_rows.h"
#include "storage/spread_rows.h"
#include "zelk_avx2/sparse_mv.h"

namespace zelk::ZELK_WIDTH {

template <class T> struct mv_job {
  index_t begin, end;
  csr_matrix<T> a;
  T alpha, beta;
  const T *x;
  T *y;
};

// ---- the line's own element ----

// Real types have one running sum, single complex ones are of different widths for each case.
template <class T> constexpr row_sum gather_order(mv_case me) {
  const bool all = used_part(me) == part::all;
  if (!is_complex<T>) return {{{4, 1, all}}, {.last_first = true}};
  const bool by_8 =
      std::is_same_v<T, zelk_complex_float> && !all && !me.conj_own && (me.side == mv_side::whole || wide_index);
  const int sums = by_8 ? 8 : 4;
  return {{{sums, sums, all}}, {.rounded = all ? sum_rest::all : 0}};
}

template <class T, mv_case me> __attribute__((noinline)) static void gather_in_turn(mv_job<T> job) {
  using step = std::conditional_t<me.conj_own, conjugated_step, plain_step>;
  constexpr bool alpha_first = me.unit && std::is_same_v<T, zelk_complex_float>;
  constexpr scaling_order order = alpha_first ? scaling_order::alpha_s_y : scaling_order::s_alpha_y;
  const index_t base = job.a.first_column;
  for (int64_t i = job.begin; i < job.end; ++i) {
    const csr_row<T> row = job.a.row(i);
    const row_terms<T, used_part(me), step> terms{row, anywhere(job.x - base), index_t(i + base)};
    job.a.prefetch_behind(row);
    auto sum = sum_row<gather_order<T>(me)>(row.begin, row.end, terms);
    if constexpr (me.unit) sum = sum + load<element_register<T>>(job.x + i);
    put_sum<order>(job.alpha, to_element<T>(sum), job.beta, job.y + i);
  }
}

template <class T, mv_case me> static void gather_lines(mv_job<T> job) {
  const auto *origin = anywhere(job.x - job.a.first_column);
  const auto in_turn = [=](int64_t i, int64_t end) {
    mv_job<T> some = job;
    some.begin = i, some.end = end;
    gather_in_turn<T, me>(some);
  };
  if constexpr (me.conj_own || (is_complex<T> && used_part(me) != part::all)) {
    in_turn(job.begin, job.end);
  } else if constexpr (is_complex<T>) {
    add_up_complex_rows<gather_order<T>(me), plain_step>(
        job.begin, job.end, job.a, origin,
        [=](int64_t i, auto sum) { put_sum<scaling_order::s_alpha_y>(job.alpha, sum, job.beta, job.y + i); }, in_turn);
  } else {
    add_up_rows<gather_order<T>(me), used_part(me)>(
        job.begin, job.end, job.a, origin,
        [=](int64_t i, const auto &sums) {
          reg<T> sum = sums();
          if constexpr (me.unit) sum = sum + load<reg<T>>(job.x + i);
          put_sum<scaling_order::s_alpha_y>(job.alpha, sum, job.beta, job.y + i);
        },
        in_turn);
  }
}

template <class T, mv_case me> static void scale_by_diagonal(mv_job<T> job) {
  if constexpr (me.unit) {
    each_register<T>(job.begin, job.end, [=]<class V>(V, int64_t i) {
      put_sum<scaling_order::y_alpha_s>(job.alpha, load<V>(job.x + i), job.beta, job.y + i);
    });
    return;
  }
  // Single precision computes conjugated values in double.
  using W = std::conditional_t<!me.conj_own, T, std::conditional_t<is_complex<T>, zelk_complex_double, double>>;
  const bool reads_y = !is_zero(job.beta);
  for (int64_t i = job.begin; i < job.end; ++i) {
    const csr_row<T> row = job.a.row(i);
    unaligned<T> &y = anywhere(job.y)[i];
    int64_t p = row.begin;
    while (p < row.end && row.columns[p] != i + job.a.first_column) ++p;
    const T scaled = reads_y ? times<T>(job.beta, y) : T{};
    if (p >= row.end) {
      y = scaled;
      continue;
    }
    const W value = as<W>(row.value(p));
    const W product = times(times(as<W>(job.alpha), me.conj_own ? conjugate(value) : value), as<W>(load<T>(job.x + i)));
    if (!reads_y)
      y = as<T>(product);
    else if constexpr (std::is_same_v<W, T>)
      store(&y, plain_step::add<T, false>(to_register(product), to_register(job.beta), load<element_register<T>>(&y)));
    else
      y = as<T>(plus(product, as<W>(scaled)));
  }
}

// ---- elements anywhere ----

template <class T, mv_case me> static void scatter_lines(mv_job<T> job) {
  using E = element_register<T>;
  const index_t base = job.a.first_column;
  if constexpr (used_part(me) == part::all)
    return spread_rows(
        job.begin, job.end, job.a, anywhere(job.y - base), [=](int64_t i) { return load<E>(job.x + i); },
        [](E old, E value, E own_x) { return add_spread<T>(me, old, value, own_x); });
  for (int64_t i = job.begin; i < job.end; ++i) {
    const csr_row<T> row = job.a.row(i);
    job.a.prefetch_behind(row);
    scatter_line<E, T>(me, row, index_t(i + base), {job.x - base, 1}, {job.y - base, 1});
  }
}

template <class T, mv_case me> static void mirror_lines(mv_job<T> job) {
  const index_t base = job.a.first_column;
  for (int64_t i = job.begin; i < job.end; ++i) {
    const csr_row<T> row = job.a.row(i);
    job.a.prefetch_behind(row);
    mirror_line<element_register<T>, T>(me, row, index_t(i + base), {job.x - base, 1}, {job.y - base, 1});
  }
}

// ---- the choice ----

template <class T> using mv_kernel = void (*)(mv_job<T>);

// Null for numbers that aren't the case of any matrix.
template <class T, int number> constexpr mv_kernel<T> kernel_for() {
  constexpr mv_case me = [] {
    mv_case me = mv_case::numbered(number);
    if (std::is_same_v<T, double>) me.conj_own = me.conj_spread = false; // nothing is computed differently
    return me;
  }();
  if constexpr (me.form == mv_form::gather && !me.conj_spread)
    return gather_lines<T, me>;
  else if constexpr (me.form == mv_form::diagonal && me.side == mv_side::whole && !me.conj_spread)
    return scale_by_diagonal<T, me>;
  else if constexpr (me.form == mv_form::scatter && !me.conj_own)
    return scatter_lines<T, me>;
  else if constexpr (me.form == mv_form::mirror && me.side != mv_side::whole)
    return mirror_lines<T, me>;
  else
    return nullptr;
}

template <class T>
static int64_t multiply(bool by_columns, const mv_job<T> &job, int32_t operation, const sparse_descr &descr) {
  static constexpr auto kernels = table_of<mv_case::count>([]<int number>() { return kernel_for<T, number>(); });
  if (known_mv_type(descr.type)) kernels[find_mv_case(by_columns, operation, descr).number()](job);
  return 0;
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define KERNEL(letter, T, format, by_columns)                                                                          \
  int64_t ZELK_SPARSE(letter##_##format##_mv_def_ker) ZELK_SPARSE_MV_DEF(index_t, , T) {                               \
    return multiply<T>(by_columns, {start, end, {values, col_indx, rows_start, rows_end, base}, alpha, beta, x, y},    \
                       operation, descr);                                                                              \
  }
#define KERNELS(letter, T)                                                                                             \
  KERNEL(letter, T, csr, false)                                                                                        \
  KERNEL(letter, T, csc, true)

KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)

// Products of any matrix with a vector, straight from the arrays of a handle. One call works a range of lines.
#include "rounding/scaling.h"
#include "simd/unrolled.h"
#include "storage/mv_lines.h"
#include "storage/short_complex_rows.h"
#include "storage/spread_rows.h"
#include "zelk_avx2/sparse_mv.h"

namespace zelk::ZELK_WIDTH {

// Multiplies a range of stored lines by a vector, with the kernel that a table holds for the case
// of operation, descr and storage format. Gather and diagonal kernels apply alpha and beta and
// write just the elements begin to end - 1 of y, so separate ranges don't meet. Scatter and mirror
// kernels use neither factor and add to elements of y outside the range as well. Their y must hold
// its starting values beforehand, and ranges that run at the same time need vectors of their own.
template <class T> struct mv_job {
  index_t begin, end;
  csr_matrix<T> a;
  T alpha, beta;
  const T *x;
  T *y;
};

// ---- the line's own element ----

template <class T, mv_case me> __attribute__((noinline)) static void gather_in_turn(mv_job<T> job) {
  using step = std::conditional_t<me.conj_own, conjugated_step, plain_step>;
  // Stored columns count from base, so x is moved back by it: with base 1, column 5 reads (x -
  // 1)[5], which is x[4].
  const index_t base = job.a.first_column;
  for (int64_t i = job.begin; i < job.end; ++i) {
    const csr_row<T> row = job.a.row(i);
    // The last member is the row's own column as stored, i + base, against which the terms tell
    // the diagonal and the two sides apart.
    const row_terms<T, used_part(me), step> terms{row, anywhere(job.x - base), index_t(i + base)};
    job.a.prefetch_behind(row);
    auto sum = sum_row<gather_order<T>(me)>(row.begin, row.end, terms);
    // A unit diagonal counts as 1·x[i], added before alpha so that it is scaled with the rest.
    if constexpr (me.unit) sum = sum + load<element_register<T>>(job.x + i);
    put_sum<gather_scaling<T>(me)>(job.alpha, to_element<T>(sum), job.beta, job.y + i);
  }
}

// Picks between helpers that may take rows together and the plain loop of gather_in_turn. Both
// have to give the same order of additions and scaling for a row.
template <class T, mv_case me> static void gather_lines(mv_job<T> job) {
  const auto *origin = anywhere(job.x - job.a.first_column);
  // Handed to the helpers too, for ranges of rows they leave to the plain loop. It changes a copy,
  // so the job itself keeps its range.
  const auto in_turn = [=](int64_t i, int64_t end) {
    mv_job<T> some = job;
    some.begin = i, some.end = end;
    gather_in_turn<T, me>(some);
  };
  // Conjugated entries, and complex matrices of which just a part is used, go row by row.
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
          // The sum must be complete before the unit diagonal joins it and put_sum scales it.
          reg<T> sum = sums();
          if constexpr (me.unit) sum = sum + load<reg<T>>(job.x + i);
          put_sum<scaling_order::s_alpha_y>(job.alpha, sum, job.beta, job.y + i);
        },
        in_turn);
  }
}

template <class T, mv_case me> static void scale_by_diagonal(mv_job<T> job) {
  // Without stored values one call covers the range: begin = 2 and end = 6 scale four elements
  // from x + 2 on. Otherwise each row brings its own diagonal, hence one call for each element.
  if constexpr (me.unit) // no row is read
    return scale_line<T, me>({}, 0, job.end - job.begin, job.alpha, job.x + job.begin, job.beta, job.y + job.begin);
  for (int64_t i = job.begin; i < job.end; ++i)
    scale_line<T, me>(job.a.row(i), index_t(i + job.a.first_column), 1, job.alpha, job.x + i, job.beta, job.y + i);
}

// ---- elements anywhere ----

template <class T, mv_case me> static void scatter_lines(mv_job<T> job) {
  using E = element_register<T>;
  const index_t base = job.a.first_column;
  // With every entry in use no column has to be compared with the diagonal, so the rows can go to
  // spread_rows. Triangles and unit diagonals need the test in scatter_line.
  if constexpr (used_part(me) == part::all)
    return spread_rows(
        job.begin, job.end, job.a, anywhere(job.y - base), [=](int64_t i) { return load<E>(job.x + i); },
        [](E old, E value, E own_x) { return add_spread<T>(me, old, value, own_x); });
  for (int64_t i = job.begin; i < job.end; ++i) {
    const csr_row<T> row = job.a.row(i);
    job.a.prefetch_behind(row);
    // The 1 is the distance between rows of x and y, which makes a row a single element: stored
    // column 5 with base 1 is y[4].
    scatter_line<E, T>(me, row, index_t(i + base), {job.x - base, 1}, {job.y - base, 1});
  }
}

template <class T, mv_case me> static void mirror_lines(mv_job<T> job) {
  const index_t base = job.a.first_column;
  for (int64_t i = job.begin; i < job.end; ++i) {
    const csr_row<T> row = job.a.row(i);
    job.a.prefetch_behind(row);
    // Each entry beside the diagonal works twice: a 3 in row 2, column 0 adds 3·x[0] to y[2] and
    // 3·x[2] to y[0]. Entries of the other triangle are skipped, so a matrix stored in full isn't
    // counted double.
    mirror_line<element_register<T>, T>(me, row, index_t(i + base), {job.x - base, 1}, {job.y - base, 1});
  }
}

// ---- the choice ----

template <class T> using mv_kernel = void (*)(mv_job<T>);

// Null for numbers that aren't the case of any matrix.
template <class T, int number> constexpr mv_kernel<T> kernel_for() {
  // Cases that as_computed makes equal for T share one instance of a kernel.
  constexpr mv_case me = as_computed<T>(mv_case::numbered(number));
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
  // An unknown type returns 0 as well and leaves y untouched, so the result doesn't tell the two
  // apart.
  if (known_mv_type(descr.type)) kernels[find_mv_case(by_columns, operation, descr).number()](job);
  return 0;
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// The lines of a csc matrix are columns, yet they travel in the same csr_matrix. by_columns is the
// one sign of that, and find_mv_case needs it to choose between gathering and scattering.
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

// General and triangular matrices of blocks times vectors, to the last bit against single numbers.
#include "storage/mv_cases.h"
#include "tests/sparse/blocks/kinds.h"
#include "tests/sparse/blocks/model.h"

namespace zelk::test::ZELK_WIDTH {

// What a line of a diagonal block's triangle gives to the line's own element.
template <class T>
static T run_dot(T sum, const T *a, const T *x, int64_t n, bool has_gaps, bool conjugated, bool unit) {
  constexpr bool is_double = std::is_same_v<T, double>;
  // Conjugation means nothing for real numbers, so double with gaps takes the plain path in either
  // case. Only the order depends on whether the entries were neighbours in the block.
  if (!conjugated || (is_double && has_gaps))
    return ordered_dot(!has_gaps ? line_order<T> : is_complex<T> ? rounded_by_4 : folded_blocks<T>, sum, a, x, n);
  if (std::is_same_v<T, float> && has_gaps) {
    const auto add = [=](T &to, int64_t k, bool) { to = in_turn(to, a[k], x[k]); };
    return add_up<T>({{{16, 16}}}, n, add, sum);
  }
  // conjugated_dot would add the rest of a complex double line with rounded products. With ones
  // the rest has the product formed first, so it is cut off here: of 7 elements, 4 go through the
  // lanes and 3 through the loop below.
  const int64_t ordered = std::is_same_v<T, zelk_complex_double> && unit ? n / 4 * 4 : n;
  sum = conjugated_dot(sum, a, x, ordered, false);
  for (int64_t k = ordered; k < n; ++k) sum = product_first(sum, a[k], x[k]);
  return sum;
}

// `lower`: the triangle that is stored.
template <class T> static void add_triangle(const T *block, int64_t n, bool by_columns, bool lower, bool gathers,
                                            bool conjugated, bool unit, const T *x, T *y) {
  for (int64_t k = 0; k < n; ++k) {
    if (unit) y[k] = sum_of(y[k], x[k]);
    std::vector<T> run;
    // Copies the line from the diagonal on, or from just behind it with ones, so that a diagonal
    // that isn't read never enters. The copy has no gaps, which is why run_dot is told about those
    // in the block.
    for (int64_t j = k + unit; j < n; ++j) run.push_back(block[lower == by_columns ? k * n + j : j * n + k]);
    const int64_t from = k + unit, length = n - from;
    // A gathered upper triangle and a scattered lower one both give element k the sum of its line.
    // In the other two cases x[k] is spread over the elements of the line, and the loop below does
    // the work.
    if (gathers != lower) y[k] = run_dot(y[k], run.data(), x + from, length, lower != by_columns, conjugated, unit);
    for (int64_t j = 0; j < length && gathers == lower; ++j) {
      T &to = y[from + j];
      // Of a line of 6 entries, the first 4 are added in turn and the last 2 with their product
      // formed first.
      if (conjugated)
        to = j < length / 4 * 4 ? in_turn(to, run[j], x[k]) : product_first(to, run[j], x[k]);
      else
        to = unit && std::is_same_v<T, zelk_complex_float> ? add_fused(to, x[k], run[j]) : add_fused(to, run[j], x[k]);
    }
  }
}

template <class T> static std::vector<T> expected(const stored_matrix<T> &stored, const sparse_descr &descr,
                                                  int32_t operation, T alpha, const std::vector<T> &x, T beta,
                                                  std::vector<T> y) {
  const mv_case me = find_mv_case(false, operation, descr);
  const int64_t n = stored.how.block_size, base = stored.how.base;
  const bool gathers = me.form == mv_form::gather, by_columns = stored.how.block_layout == sparse_column_major;
  const bool lower = me.side == mv_side::lower, whole = me.side == mv_side::whole;
  for (int64_t i = 0; i < stored.lines; ++i) {
    // A gathered row is summed from zero and scaled once at its end. A scattered row adds straight
    // onto y, at the columns of its blocks.
    std::vector<T> sums(n);
    const T *const own_x = &x[i * n];
    bool lacks_ones = me.unit;
    for (int64_t p = stored.starts[i] - base; p < stored.ends[i] - base; ++p) {
      const int64_t j = stored.indices[p] - base;
      // Blocks on the far side of the diagonal may be stored but don't count. fill_blocks fills
      // them with NaN, so reading one would show.
      if (!whole && (lower ? j > i : j < i)) continue;
      const T *const block = &stored.values[p * n * n];
      T *const to = gathers ? sums.data() : &y[j * n];
      if (i == j && descr.type == sparse_triangular) {
        add_triangle(block, n, by_columns, lower, gathers, me.conj_spread, me.unit, own_x, to);
        // add_triangle has added the ones already. Other kinds don't read a diagonal block with
        // ones at all, so theirs are still to come after the last block.
        lacks_ones = false;
      } else if (i != j || !me.unit) {
        // Gathering from rows or scattering from columns makes dot products, the other two pairs
        // make updates.
        add_block(block, n, gathers != by_columns, me.conj_spread, gathers ? &x[j * n] : own_x, to, true,
                  !whole && !wide_index && !gathers);
      }
    }
    // This runs for the empty row, too: a gathered one becomes beta·y plus alpha times zero, or
    // alpha times zero alone if beta is zero. Scattered rows use neither scalar.
    for (int64_t k = 0; k < n; ++k) {
      T &to = gathers ? sums[k] : y[i * n + k];
      if (lacks_ones) to = sum_of(to, own_x[k]);
      if (gathers) y[i * n + k] = scaled(alpha, to, beta, y[i * n + k]);
    }
  }
  return y;
}

// A general matrix has no ones even where its descriptor asks for them, as in the first case. A
// triangular one with full fill is filled like an upper one, since matrix_kind::reads asks only
// whether the fill is lower.
constexpr sparse_descr bit_cases[] = {
    {sparse_general, sparse_lower, sparse_unit},          {sparse_symmetric, sparse_full, sparse_non_unit},
    {sparse_symmetric, sparse_full, sparse_unit},         {sparse_hermitian, sparse_full, sparse_non_unit},
    {sparse_hermitian, sparse_full, sparse_unit},         {sparse_triangular, sparse_lower, sparse_non_unit},
    {sparse_triangular, sparse_lower, sparse_unit},       {sparse_triangular, sparse_upper, sparse_non_unit},
    {sparse_triangular, sparse_full, sparse_unit},        {sparse_block_triangular, sparse_lower, sparse_non_unit},
    {sparse_block_triangular, sparse_upper, sparse_unit},
};

TEST(sparse_blocks, add_up_in_their_order) {
  const auto test = [&]<class T>(T) {
    for (index_t size : {1, 4, 5, 6, 7, 8, 9, 12, 13, 16, 17, 32, 35, 39}) {
      const index_t n = 4 * size;
      const auto x = rough_numbers<T>(n, 9), y = rough_numbers<T>(n, 10), scalars = rough_numbers<T>(2, 11);
      const guarded<T> vector(x, 1);
      for (const sparse_descr &descr : bit_cases) {
        const auto a = fill_four_rows<T>({descr, size});
        for (int32_t layout : {sparse_row_major, sparse_column_major}) {
          const stored_matrix<T> stored(
              a,
              {.format = sparse_bsr, .base = layout == sparse_row_major, .block_size = size, .block_layout = layout});
          for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
            // Zero takes the branch of scaled that leaves y unread. Each beta starts from a fresh
            // copy of y.
            for (const T beta : {scalars[1], T{}}) {
              guarded<T> result(y, 1);
              EXPECT_EQ(run(stored, descr, operation, scalars[0], vector.data(), beta, result.data(), 4),
                        sparse_success);
              EXPECT_TRUE(same_bits(result.values(), expected(stored, descr, operation, scalars[0], x, beta, y)))
                  << "size " << size << " layout " << layout << " type " << descr.type << " fill " << descr.fill
                  << " diagonal " << descr.diag << " operation " << operation << " element " << sizeof(T)
                  << (is_complex<T> ? " complex" : "");
            }
          }
        }
      }
    }
  };
  for_each_type(test);
}

} // namespace zelk::test::ZELK_WIDTH

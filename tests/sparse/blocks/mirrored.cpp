// Symmetric and Hermitian matrices of which one triangle counts, to the last bit against single numbers.
#include "storage/mv_cases.h"
#include "tests/sparse/blocks/kinds.h"
#include "tests/sparse/blocks/model.h"

namespace zelk::test::ZELK_WIDTH {

// A diagonal block, entry after entry of the lines behind the diagonal: rows of an upper triangle, columns of a lower.
template <class T>
static void add_triangle(const T *block, int64_t n, const mv_case &me, bool by_columns, const T *x, T *y) {
  // Entries behind the diagonal are neighbours when a lower triangle lies by columns or an upper
  // one by rows. With n = 4 and k = 1, entry then reads block[6] and block[7], otherwise block[9]
  // and block[13].
  const bool lower = me.side == mv_side::lower, in_a_row = lower == by_columns;
  // Seen from y[k], a lower triangle gives element k its mirrored entries and the elements r
  // behind it the stored ones, so the two conjugation flags swap their roles there.
  const bool conj_own = lower ? me.conj_spread : me.conj_own, conj_others = lower ? me.conj_own : me.conj_spread;
  const auto conjugated = [](T sum, T a, T v) {
    return is_single<T> ? product_first(sum, a, v) : add_fused(sum, conjugate(a), v);
  };
  // Where this holds, the loop over r leaves y[k] alone and add_up forms its sum afterwards in a
  // named order. Otherwise each product joins y[k] at once.
  const bool sums_apart = std::is_same_v<T, double> || (std::is_same_v<T, float> && !conj_own && !conj_others);
  const row_sum strided = is_single<T> ? row_sum{{{16, 16, true}, {4, 4, true}}, rounded_rest} : rounded_by_4;
  const row_sum order = !in_a_row ? strided : is_single<T> ? quarters_32_4 : quarters_16_4;
  for (int64_t k = 0; k < n; ++k) {
    // fill_blocks puts NaN into what isn't read of a diagonal: all of it with ones, the imaginary
    // part if Hermitian. So ones use x[k] alone, and where just one side conjugates only d.re
    // enters.
    const T d = block[k * n + k];
    if (me.unit)
      y[k] = sum_of(y[k], x[k]);
    else if (conj_own && conj_others)
      y[k] = conjugated(y[k], d, x[k]);
    else if (!conj_own && !conj_others)
      y[k] = add_fused(y[k], d, x[k]);
    else if constexpr (is_complex<T>)
      y[k] = {std::fma(d.re, x[k].re, y[k].re), std::fma(d.re, x[k].im, y[k].im)};
    else
      y[k] = std::fma(d, x[k], y[k]);

    const int64_t length = n - 1 - k;
    const auto entry = [=](int64_t r) { return block[in_a_row ? k * n + r : r * n + k]; };
    for (int64_t r = k + 1; r < n; ++r) {
      const T a = entry(r);
      if (!sums_apart) y[k] = conj_own ? conjugated(y[k], a, x[r]) : add_fused(y[k], a, x[r]);
      // The product for y[r] has several forms. The rounded one needs float, neighbouring entries
      // and at least 65 of them: a block of size 67 has 66 and 65 for k = 0 and 1, one of size 37
      // never gets there.
      if (conj_others && !sums_apart)
        y[r] = conjugated(y[r], a, x[k]);
      else if (conj_own && is_complex<T>)
        y[r] = sum_of(y[r], half_fused_product(x[k], a));
      else if (conj_own && !sums_apart && in_a_row && length >= 65)
        y[r] = add_rounded(y[r], a, x[k]);
      else
        y[r] = add_fused(y[r], a, x[k]);
    }
    if constexpr (!is_complex<T>) {
      const auto add = [=](T &to, int64_t i, bool rounded) {
        to = rounded ? add_rounded(to, entry(k + 1 + i), x[k + 1 + i]) : add_fused(to, entry(k + 1 + i), x[k + 1 + i]);
      };
      // The finished sum joins y[k] in one addition. The last k has nothing behind its diagonal
      // and is left out.
      if (sums_apart && length > 0) y[k] += add_up<T>(order, length, add);
    }
  }
}

template <class T> static std::vector<T> expected(const stored_matrix<T> &stored, const mv_case &me,
                                                  const std::vector<T> &x, std::vector<T> y) {
  const int64_t n = stored.how.block_size, base = stored.how.base;
  const bool by_columns = stored.how.block_layout == sparse_column_major;
  // Only these have forms for dot products of four to six elements though they conjugate.
  const bool plain_mirror = !wide_index && std::is_same_v<T, double> && !me.conj_own && n <= 6;
  for (int64_t i = 0; i < stored.lines; ++i) {
    bool has_diagonal = false;
    for (int64_t p = stored.starts[i] - base; p < stored.ends[i] - base; ++p) {
      const int64_t j = stored.indices[p] - base;
      const T *const block = &stored.values[p * n * n];
      if (i == j) {
        has_diagonal = true;
        add_triangle(block, n, me, by_columns, &x[i * n], &y[i * n]);
      } else if ((me.side == mv_side::lower) == (j < i)) {
        add_block(block, n, !by_columns, me.conj_own, &x[j * n], &y[i * n], false);
        // The same memory read the other way is the transposed block, so `dots` flips and x and y
        // change places: stored by rows, the first call takes dot products and this one updates.
        add_block(block, n, by_columns, me.conj_spread && !plain_mirror, &x[i * n], &y[j * n]);
      }
    }
    // add_triangle adds the ones where a diagonal block is stored. Block row 1 lacks its own and
    // row 3 is empty, yet their elements of y must still get x.
    for (int64_t k = 0; me.unit && !has_diagonal && k < n; ++k) y[i * n + k] = sum_of(y[i * n + k], x[i * n + k]);
  }
  return y;
}

TEST(mirrored_sparse_blocks, add_up_in_their_order) {
  const auto test = [&]<class T>(T, const matrix_kind &me) {
    const auto x = rough_numbers<T>(4 * me.size, 9), y = rough_numbers<T>(4 * me.size, 10);
    const guarded<T> vector(x, 1);
    const auto a = fill_four_rows<T>(me);
    for (int32_t layout : {sparse_row_major, sparse_column_major}) {
      const stored_matrix<T> stored(a, {.format = sparse_bsr,
                                        .base = layout == sparse_row_major,
                                        .block_size = me.size,
                                        .block_layout = layout,
                                        .reversed = me.descr.diag == sparse_unit});
      for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
        guarded<T> result(y, 1);
        // x[0] serves as both scalars while expected takes none, so the bits agree only if the
        // kernel adds straight onto y for these kinds.
        EXPECT_EQ(run(stored, me.descr, operation, x[0], vector.data(), x[0], result.data(), 4), sparse_success);
        EXPECT_TRUE(same_bits(result.values(), expected(stored, find_mv_case(false, operation, me.descr), x, y)))
            << "layout " << layout << " operation " << operation << " element " << sizeof(T)
            << (is_complex<T> ? " complex" : "");
      }
    }
  };
  for (const index_t size : {1, 4, 5, 6, 7, 8, 9, 13, 17, 21, 33, 37, 67}) {
    for_each_kind(size, [&](const matrix_kind &me) {
      if (me.mirrored()) for_each_type([&](auto element) { test(element, me); });
    });
  }
}

} // namespace zelk::test::ZELK_WIDTH

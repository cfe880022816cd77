// Products of general matrices with two to four single complex columns. They fill half a register, so two rows share
// one: the first row has lanes 0, 1, 4 and 5.
#pragma once

#include "spblas/mm/product.h"
#include "spblas/mm/row_rounding.h"

namespace zelk::ZELK_WIDTH {

ZELK_INLINE reg<float> other_row(reg<float> v) {
  return pick_lanes<8, [](int i) { return i ^ 2; }>(v, v);
}

template <row_rounding how, bool is_part>
static void multiply_two_rows(const mm_product<zelk_complex_float> &p, int64_t i, int64_t n) {
  using T = zelk_complex_float;
  using V = reg<float>;
  using N = split<V>;
  const csr_row<T> row[2] = {p.a.row(i), p.a.row(i + 1)};
  T *const to[2] = {p.c.element(p.own_column(i), 0), p.c.element(p.own_column(i + 1), 0)};
  const auto load_both = [=](const T *first, const T *second) __attribute__((always_inline)) {
    const V a = is_part ? load_part<V>(first, 2 * n) : load<V>(first);
    const V b = is_part ? load_part<V>(second, 2 * n) : load<V>(second);
    return N{real_parts(a, b), imaginary_parts(a, b)};
  };
  N c{};
  if (p.reads_c) c = scaled_entry(p.beta, load_both(to[0], to[1]));

  // Entries of both rows at a time, `step` from each: the entries `from` on, so many. Where one row has none left, its
  // lanes do what the other row's do, for nothing: anything else might raise flags.
  const auto add_all = [=](N c, const int64_t(&from)[2], const int64_t(&count)[2], int step, const auto &add)
      __attribute__((always_inline)) {
    for (int64_t k = 0; k < std::max(count[0], count[1]); k += step) {
      const bool has[2] = {k < count[0], k < count[1]};
      const int64_t at[2] = {(has[0] ? from[0] : from[1]) + k, (has[1] ? from[1] : from[0]) + k};
      const auto value = [&](int e) __attribute__((always_inline)) {
        const auto a = p.scaled_all(reg<float, 4>(
            reg<double, 2>{load<double>(row[0].values + at[0] + e), load<double>(row[0].values + at[1] + e)}));
        const V both = join(a, a);
        return N{real_parts(both), imaginary_parts(both)};
      };
      const auto x = [&](int e, int) __attribute__((always_inline)) {
        return load_both(p.b.element(row[0].columns[at[0] + e], 0), p.b.element(row[0].columns[at[1] + e], 0));
      };
      if (has[0] && has[1]) {
        c = add(c, value, x);
        continue;
      }
      const int32_t first = -has[0], second = -has[1];
      const reg<int32_t> goes_on = {first, first, second, second, first, first, second, second};
      const auto chosen = [=](N a, N b) { return N{goes_on ? a.re : b.re, goes_on ? a.im : b.im}; };
      c = chosen(add(chosen(c, {other_row(c.re), other_row(c.im)}), value, x), c);
    }
    return c;
  };
  int64_t from[2], whole[2], left[2];
  for (int r = 0; r < 2; ++r) {
    p.a.prefetch_behind(row[r]);
    const int64_t count = std::max<int64_t>(row[r].end - row[r].begin, 0);
    from[r] = row[r].begin, whole[r] = count & -8, left[r] = count & 7;
  }
  c = add_all(
      c, from, whole, 8, [](N c, const auto &value, const auto &x) __attribute__((always_inline)) {
        N sum[1] = {c};
        add_eight<how>(sum, value, x);
        return sum[0];
      });
  for (int r = 0; r < 2; ++r) from[r] += whole[r];
  c = add_all(
      c, from, left, 1, [](N c, const auto &value, const auto &x) __attribute__((always_inline)) {
        add_one<how>(c, value(0), x(0, 0));
        return c;
      });

  const V fresh[2] = {alternate_low(c.re, c.im), alternate_high(c.re, c.im)};
  for (int r = 0; r < 2; ++r) is_part ? store_part(to[r], fresh[r], 2 * n) : store(to[r], fresh[r]);
}

} // namespace zelk::ZELK_WIDTH

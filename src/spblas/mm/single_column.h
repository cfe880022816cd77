// Products of general matrices with a single column: rows sit side by side, each in a lane, so that none waits for its
// own sum, and no branch depends on the length of a single row.
#pragma once

#include "simd/lanes.h"
#include "spblas/mm/product.h"
#include "spblas/mm/row_rounding.h"
#include "storage/row_terms.h"
#include "storage/short_rows.h"

namespace zelk::ZELK_WIDTH {

// A run of rows. The factors of their products are collected first, all in one go.
template <row_rounding how, class T> struct single_column {
  using R = real_of<T>;
  using V = reg<R>;
  using N = reg<lane_number<T>, lanes<V>>;
  using addends = run_addends<addend::product, R>;
  static constexpr int width = lanes<V>, rows = row_run<T>::rows, parts = is_complex<T> ? 2 : 1;
  using counts = reg<int32_t, width>;
  using words = words_of<V>;

  row_run<T> run;
  addends part[parts]; // of A's entries, scaled, and of B's elements
  int32_t most_single; // entries that a row has behind its eights

  // As many elements as there are lanes: some(i) gives a register of those from the i-th on.
  template <class Some> static ZELK_INLINE N each_in_a_lane(const Some &some) {
    if constexpr (is_complex<T>) {
      const V low = some(0), high = some(width / 2);
      const V even = low_halves(low, high), odd = high_halves(low, high); // so that the parts come in order
      return {real_parts(even, odd), imaginary_parts(even, odd)};
    } else {
      return some(0);
    }
  }
  template <class Place> static ZELK_INLINE N gather(const Place &place) {
    return each_in_a_lane([=](int i) __attribute__((always_inline)) {
      return collect<V, T>([=](int e) __attribute__((always_inline)) { return place(i + e); });
    });
  }

  // Doubles gain only where the processor doesn't foresee the lengths of rows.
  static constexpr bool pays_always = !std::is_same_v<T, double>;

  // Returns false if the rows from row i on aren't such a run.
  __attribute__((noinline)) bool take(const mm_product<T> &p, int64_t i) {
    if (!run.find(p.a, i, row_run<T>::longest) || run.count < width) return false;
    if (run.is_even && !pays_always) return false;
    most_single = 0;
    for (int r = 0; r < rows; ++r) most_single = std::max(most_single, run.lengths[r] & 7);
    run.template for_registers<width>([&](const T *values, const auto *columns,
                                          int64_t k) __attribute__((always_inline)) {
      const N a = p.scaled_all(each_in_a_lane([=](int i) { return load<V>(values + i); }));
      const N x = gather([ =, b = p.b ](int e) __attribute__((always_inline)) { return b.element(columns[e], 0); });
      if constexpr (is_complex<T>) {
        store(part[0].first + k, a.re);
        store(part[0].second + k, x.re);
        store(part[1].first + k, a.im);
        store(part[1].second + k, x.im);
      } else {
        store(part[0].first + k, a);
        store(part[0].second + k, x);
      }
    });
    return true;
  }

  // Four entries of as many rows as there are lanes, from positions `from` on.
  struct factors {
    N a[4], x[4];
  };
  ZELK_INLINE factors load_factors(counts from) const {
    int32_t places[width];
    store(places, from);
    const auto re = part[0].load_columns(places), im = part[parts - 1].load_columns(places);
    factors f;
#pragma GCC unroll 4
    for (int e = 0; e < 4; ++e) {
      if constexpr (is_complex<T>)
        f.a[e] = {re.first[e], im.first[e]}, f.x[e] = {re.second[e], im.second[e]};
      else
        f.a[e] = re.first[e], f.x[e] = re.second[e];
    }
    return f;
  }

  static ZELK_INLINE N chosen(words where, N x, N y) {
    if constexpr (is_complex<T>)
      return {where ? x.re : y.re, where ? x.im : y.im};
    else
      return where ? x : y;
  }

  // Adds entries of as many rows as there are lanes, from the positions `at` on, to their sums c. All rows of a run
  // take each step together, so that the next rows' sums can go on while the first ones wait.
  ZELK_INLINE N add_group(N c, counts at, words inside) const {
    N sum[1] = {c};
    factors low = load_factors(at), high;
    if constexpr (!is_complex<T>) high = load_factors(at + 4); // complex ones would fill too many registers
    add_eight<how>(
        sum,
        [&](int e) __attribute__((always_inline)) {
          if (is_complex<T> && e == 4) high = load_factors(at + 4);
          return e < 4 ? low.a[e] : high.a[e - 4];
        },
        [&](int e, int) __attribute__((always_inline)) { return e < 4 ? low.x[e] : high.x[e - 4]; });
    return chosen(inside, sum[0], c);
  }
  ZELK_INLINE N add_singly(N c, counts at, words left) const {
    const factors f = load_factors(at);
#pragma GCC unroll 4
    for (int e = 0; e < 4; ++e) { // what a row doesn't have must not raise flags
      const words inside = left > e;
      N sum = c;
      add_one<how>(sum, chosen(inside, f.a[e], N{}), chosen(inside, f.x[e], N{}));
      c = chosen(inside, sum, c);
    }
    return c;
  }

  // The rows from row i on, which take() has taken.
  ZELK_INLINE void multiply(const mm_product<T> &p, int64_t i) const {
    T c[rows];
    N sums[rows / width];
    if (p.reads_c) {
      for (int r = 0; r < rows; ++r) c[r] = load<T>(p.c.element(p.own_column(i + r), 0));
    }
    for (int r = 0; r < rows; r += width) {
      const N old = each_in_a_lane([&](int l) { return load<V>(c + r + l); });
      sums[r / width] = p.reads_c ? scaled_entry(p.beta, old) : N{};
    }

    const auto for_sums = [&](const auto &add) __attribute__((always_inline)) {
      for (int r = 0; r < rows; r += width)
        sums[r / width] = add(sums[r / width], load<counts>(run.at + r), load<counts>(run.lengths + r));
    };
    for (int32_t k = 0; k + 8 <= run.reach; k += 8) {
      for_sums([ =, this ](N sum, counts at, counts length) __attribute__((always_inline)) {
        const counts inside = (length & -8) > k;
        return add_group(sum, inside ? at + k : counts{} + addends::blank, __builtin_convertvector(inside, words));
      });
    }
    for (int32_t k = 0; k < most_single; k += 4) {
      for_sums([ =, this ](N sum, counts at, counts length) __attribute__((always_inline)) {
        return add_singly(sum, at + (length & -8) + k, __builtin_convertvector((length & 7) - k, words));
      });
    }

    for (int r = 0; r < rows; r += width) {
      const N sum = sums[r / width];
      if constexpr (is_complex<T>) {
        const V low = alternate_low(sum.re, sum.im), high = alternate_high(sum.re, sum.im);
        store(c + r, low_halves(low, high));
        store(c + r + width / 2, high_halves(low, high));
      } else {
        store(c + r, sum);
      }
    }
    for (int r = 0; r < rows; ++r) store(p.c.element(p.own_column(i + r), 0), c[r]);
  }
};

} // namespace zelk::ZELK_WIDTH

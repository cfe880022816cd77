// Systems for several right sides at once: these lie in the lanes, and each gets the result that it has alone.
#pragma once

#include "lapack/lu/divisors.h"
#include "lapack/lu/sides.h"
#include "rounding/orders.h"
#include "rounding/terms.h"
#include "simd/abreast.h"

namespace zelk::lu {

// The pivots of U, and what is left of the right sides. Where these fill several registers, each has its own rows, and
// all go through the matrix together: no one waits for its own results.
template <class T> struct system {
  static constexpr int64_t longest = 512, room = 1024; // on the stack
  std::conditional_t<is_complex<T>, scaled_divisor<T>, divisor<T>> pivots[longest];
  row<T> x[room];
  int64_t registers, height; // of each of them, whole tiles
};

template <form f, class T> ZELK_INLINE row<T> divided(const factors<T> &lu, const system<T> &of, int64_t i, row<T> x) {
  if constexpr (is_complex<T>)
    return of.pivots[i].apply(x, rounding_of<T>(f, lu.n, 0, 1, false));
  else
    return of.pivots[i].apply(x);
}

// ---- A·X = B ----

// `high` rows of L·Y = B or, the last ones first, of U·X = Y. They take their products in the order of the columns.
template <int high, bool up, bool rounded, class T> void solve_rows(const factors<T> &lu, system<T> &of, int64_t from) {
  for (row<T> *x = of.x; x < of.x + of.height * of.registers; x += of.height) {
    row<T> own[high];
#pragma GCC unroll 8
    for (int r = 0; r < high; ++r) own[r] = x[from + r];
    for (int64_t k = up ? lu.n - 1 : 0, end = up ? from + high - 1 : from; k != end; k += up ? -1 : 1) {
      const row<T> other = x[k];
      const T *column = lu.column(k) + from;
#pragma GCC unroll 8
      for (int r = 0; r < high; ++r) own[r] = minus_product<rounded>(own[r], load<T>(column + r), other);
    }
#pragma GCC unroll 8
    for (int s = 0; s < high; ++s) {
      const int r = up ? high - 1 - s : s;
      if constexpr (up) own[r] = divided<form::plain>(lu, of, from + r, own[r]);
      x[from + r] = own[r];
#pragma GCC unroll 8
      for (int t = s + 1; t < high; ++t) {
        const int q = up ? high - 1 - t : t;
        own[q] = minus_product<is_complex<T>>(own[q], lu.at(from + q, from + r), own[r]);
      }
    }
  }
}

// Complex rows go up in groups of four from the top: within a group every product is rounded.
template <class T> void solve_plain(const factors<T> &lu, system<T> &of) {
  constexpr int high = is_complex<T> ? 4 : 8;
  constexpr bool rounded = is_complex<T>;
  const int64_t n = lu.n, rest = n % high;
  int64_t i = 0;
  for (; i < rest; ++i) solve_rows<1, false, rounded>(lu, of, i);
  for (; i < n; i += high) solve_rows<high, false, rounded>(lu, of, i);
  for (i = n; i > n - rest; --i) solve_rows<1, true, rounded>(lu, of, i - 1);
  for (; i > 0; i -= high) solve_rows<high, true, false>(lu, of, i - high);
}

// ---- Aᵀ·X = B and Aᴴ·X = B ----

// Subtracts conj(e)·v.
struct minus_conjugated_step {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V e, V v) {
    if constexpr (element_type<V>) {
      return {sum.re + fma(-e.im, v.im, -(e.re * v.re)), (e.im * v.re + sum.im) - e.re * v.im};
    } else if constexpr (sizeof(V) == 8) {
      return narrow(add<T, rounded>(widen(sum), widen(e), widen(v)));
    } else {
      const V p = real_parts(e) * v, q = imaginary_parts(e) * swap_pairs(v);
      return combine_parts(sum + fma(-imaginary_parts(e), swap_pairs(v), -p), (q + sum) - p);
    }
  }
};

// sum - the products of m elements e with rows of x, for `wide` registers abreast. The partial sums go through the rows
// four at a time, so that they stay in registers.
template <row_sum order, class Step, int wide, class T> ZELK_INLINE abreast<row<T>, wide>
subtract_products(int64_t m, const T *e, const row<T> *x, int64_t height, abreast<row<T>, wide> sum) {
  using S = abreast<row<T>, wide>;
  constexpr sum_stage stage = order.stages[0];
  constexpr int apart = stage.entries / 4;
  constexpr row_sum four{{{4, 4, stage.rounded, stage.meet}}, {.goes = rest_place::nowhere}};
  const auto add = [=]<bool rounded>(S &sum, int64_t i) {
    const row<T> factor = zelk::spread<row<T>>(load<T>(e + i));
#pragma GCC unroll 2
    for (int r = 0; r < wide; ++r) sum.of[r] = Step::template add<T, rounded>(sum.of[r], factor, x[i + r * height]);
  };
  const int64_t steps = m / stage.entries;
  S met[apart];
#pragma GCC unroll 8
  for (int k = 0; k < apart; ++k)
    met[k] = sum_row<four>(0, 4 * steps, one_at_a_time<S>([=](S &sum, int64_t i, bool) {
                             add.template operator()<stage.rounded>(sum, i * apart + k);
                           }));
  int64_t i = steps * stage.entries;
  if constexpr (is_complex<T>) {
    for (int k = 1; k < apart; ++k) met[0] = met[0] + met[k];
    if (i > 0) sum = sum + met[0];
    for (; i < m; ++i) add.template operator()<false>(sum, i);
  } else { // then by fours
    S last[4];
#pragma GCC unroll 4
    for (int k = 0; k < 4; ++k) last[k] = apart == 8 ? met[k] + met[k + apart / 2] : met[k];
    for (; i + 4 <= m; i += 4) {
#pragma GCC unroll 4
      for (int k = 0; k < 4; ++k) add.template operator()<true>(last[k], i + k);
    }
    if (i > 0) sum = sum + ((last[0] + last[2]) + (last[1] + last[3]));
    for (; i < m; ++i) add.template operator()<true>(sum, i);
  }
  return sum;
}

template <form f, class T> void solve_transposed(const factors<T> &lu, system<T> &of) {
  using R = real_of<T>;
  using Step =
      std::conditional_t<!is_complex<T>, plain_step,
                         std::conditional_t<f == form::conjugated, minus_conjugated_step, taken_by_parts_step>>;
  constexpr row_sum order = is_complex<T> ? by_lanes<R> : by_quarters<R>;
  // Row i of all registers: what comes from begin(x[i]) by m products goes through end() back into its place.
  const auto solve_row = [&](int64_t i, int64_t from, int64_t m, const auto &begin, const auto &end) {
    row<T> *x = of.x;
    const auto some = [&]<int wide>(std::integral_constant<int, wide>) {
      const auto sums = subtract_products<order, Step, wide>(
          m, lu.column(i) + from, x + from, of.height,
          each_abreast<row<T>, wide>([&](int r) { return begin(x[i + r * of.height]); }));
      for (int r = 0; r < wide; ++r) x[i + r * of.height] = end(sums.of[r]);
      x += wide * of.height;
    };
    int64_t left = of.registers;
    for (; left > 1 && !is_complex<T>; left -= 2) some(std::integral_constant<int, 2>{});
    for (; left > 0; --left) some(std::integral_constant<int, 1>{});
  };
  // Real solutions change their sign, so that their products are added: else every factor would have to.
  const auto turned = [](row<T> x) { return is_complex<T> ? x : negated(x); };
  for (int64_t i = 0; i < lu.n; ++i)
    solve_row(
        i, 0, i, [](row<T> x) { return x; }, [&](row<T> x) { return turned(divided<f>(lu, of, i, x)); });
  for (int64_t i = lu.n - 2; i >= 0; --i) solve_row(i, i + 1, lu.n - i - 1, turned, turned);
  for (int64_t i = 0; i < of.height * of.registers; ++i) of.x[i] = turned(of.x[i]);
}

// ---- all forms ----

// The pages of the stack that this takes would cost small systems more than they themselves do: it stays a function of
// its own.
template <form f, class T>
__attribute__((noinline)) right_sides<T> solve_in_lanes(const factors<T> &lu, right_sides<T> b) {
  constexpr int64_t count = lanes<reg<real_of<T>>>;
  system<T> of;
  of.height = (lu.n + count - 1) / count * count;
  for (int64_t i = 0; i < lu.n; ++i) {
    const T d = lu.at(i, i);
    if constexpr (is_complex<T>)
      of.pivots[i] = scaled_divisor<T>(f == form::conjugated ? conjugate(d) : d);
    else
      of.pivots[i] = divisor<T>(d, f != form::plain || i < lu.n - 1);
  }
  while (2 * b.count > count) {
    of.registers = std::min((b.count + count / 2 - 1) / count, system<T>::room / of.height);
    const int64_t some = std::min(b.count, of.registers * count);
    // Calls work(sides, b, x) for each register of them.
    const auto for_registers = [&](const auto &work) {
      for (int64_t r = 0; r < of.registers; ++r)
        work(std::min(count, some - r * count), b.b + r * count * b.ldb, of.x + r * of.height);
    };
    for_registers([&](int64_t sides, T *at, row<T> *x) { load_columns(lu.n, sides, at, b.ldb, x); });
    if constexpr (f == form::plain)
      solve_plain(lu, of);
    else
      solve_transposed<f>(lu, of);
    for_registers([&](int64_t sides, T *at, row<T> *x) { store_columns(lu.n, sides, at, b.ldb, x); });
    b = {b.count - some, b.b + some * b.ldb, b.ldb};
  }
  return b;
}

// Solves for as many right sides as it pays for. The others come back.
template <form f, class T> ZELK_INLINE right_sides<T> solve_side_by_side(const factors<T> &lu, right_sides<T> b) {
  const bool pays = lu.n >= 8 && lu.n <= system<T>::longest && 2 * b.count > lanes<reg<real_of<T>>>;
  return pays ? solve_in_lanes<f>(lu, b) : b;
}

} // namespace zelk::lu

// The sums of a product of two blocks, many at a time: neighbours in a line of the result lie in the lanes of a
// register, and several lines are taken together. So nothing is gathered, and no register is folded.
#pragma once

#include <algorithm>

#include "dense/tile.h"
#include "rounding/orders.h"
#include "rounding/steps.h"
#include "simd/lanes.h"

namespace zelk {

// A register of sums for each of several lines.
template <class N, int count> struct line_registers { N of[count]; };
namespace detail {
template <class N, int count> struct register_traits<line_registers<N, count>> : register_traits<N> {};
} // namespace detail
template <class N, int count>
ZELK_INLINE line_registers<N, count> operator+(const line_registers<N, count> &x, const line_registers<N, count> &y) {
  line_registers<N, count> sum;
#pragma GCC unroll 8
  for (int l = 0; l < count; ++l) sum.of[l] = x.of[l] + y.of[l];
  return sum;
}

// The two factors as the sums read them. For every term, one gives a number to each line, the other a row of numbers
// for the lanes. In a result that is stored by columns, the second one is the left factor: the product is `turned`.
template <class T> struct line_factors {
  const T *numbers;
  int64_t to_line, to_term;
  const T *rows;
  int64_t to_row;
};

// The products a·b of a block of lines, for the orders of rounding/row_sum.h.
template <class T, class N, int count, bool turned, class Step> struct line_terms {
  using S = line_registers<N, count>;
  static constexpr bool packed = false;
  static constexpr int lines = count;
  static constexpr bool single = is_single<T>;
  line_factors<T> factors;

  // sum := join(sum, a, b) for term m of every line.
  template <class Join> ZELK_INLINE void each(S &sum, int64_t m, const Join &join) const {
    const N row = load_lanes<N>(factors.rows + m * factors.to_row);
#pragma GCC unroll 8
    for (int l = 0; l < count; ++l) {
      const N number = spread<N>(load<T>(factors.numbers + l * factors.to_line + m * factors.to_term));
      sum.of[l] = turned ? join(sum.of[l], row, number) : join(sum.of[l], number, row);
    }
  }
  // The same for terms m to m + 3 together: join(sum, a, b) with four of each.
  template <class Join> ZELK_INLINE void each_four(S &sum, int64_t m, const Join &join) const {
    N row[4], number[4];
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) row[i] = load_lanes<N>(factors.rows + (m + i) * factors.to_row);
#pragma GCC unroll 8
    for (int l = 0; l < count; ++l) {
#pragma GCC unroll 4
      for (int i = 0; i < 4; ++i)
        number[i] = spread<N>(load<T>(factors.numbers + l * factors.to_line + (m + i) * factors.to_term));
      sum.of[l] = turned ? join(sum.of[l], row, number) : join(sum.of[l], number, row);
    }
  }
  template <bool rounded> ZELK_INLINE void add(S &sum, int64_t m) const {
    each(
        sum, m, [](N s, N a, N b) __attribute__((always_inline)) { return Step::template add<T, rounded>(s, a, b); });
  }
  // Single products, as times(b, a) rounds them.
  ZELK_INLINE S product(int64_t m) const {
    S p{};
    each(
        p, m, [](N, N a, N b) __attribute__((always_inline)) {
          if constexpr (is_complex<T>)
            return times(b, a);
          else
            return a * b;
        });
    return p;
  }
};

// ---- orders of a sum: sum(size, terms) ----

// Any order of rounding/orders.h. With a `fixed` size the compiler unrolls it.
template <row_sum how, class Step = plain_step, int fixed_size = 0> struct summed {
  using step = Step;
  static constexpr int fixed = fixed_size;
  template <class Terms> static ZELK_INLINE typename Terms::S sum(int64_t size, const Terms &terms) {
    return sum_row<how>(0, fixed ? fixed : size, terms);
  }
};

// folded_blocks<T> with few registers: pairs of terms meet as soon as they are there, so four lines fit.
template <int fixed_size = 0> struct folded_eights {
  using step = plain_step;
  static constexpr int fixed = fixed_size;
  template <class Terms> static ZELK_INLINE typename Terms::S sum(int64_t size, const Terms &terms) {
    if (fixed) size = fixed;
    typename Terms::S sum{};
    int64_t m = 0;
    for (; m + 8 <= size; m += 8) {
      const auto even = pair(m, terms) + pair(m + 2, terms), odd = pair(m + 1, terms) + pair(m + 3, terms);
      sum = sum + (even + odd);
    }
    for (int64_t k = size - 1; k >= m; --k) terms.template add<false>(sum, k);
    return sum;
  }

private:
  template <class Terms> static ZELK_INLINE typename Terms::S pair(int64_t m, const Terms &terms) {
    auto sum = terms.product(m + 4);
    terms.template add<Terms::single>(sum, m);
    return sum;
  }
};

// Calls work(N{}) for the widest register that `length` elements fill.
template <class T, int width = full_lanes<lane_number<T>>, class Work>
ZELK_INLINE void with_widest(int64_t length, const Work &work) {
  if (width == 1 || length >= width)
    work(reg<lane_number<T>, width>{});
  else
    with_widest<T, std::max(1, width / 2)>(length, work);
}

// Elements of the result, line by line: their new values are combine(place, sum).
template <class T> struct line_results {
  T *at;
  int64_t to_line;
};

// Lines `first_line` to end_line - 1 in lanes `first` to end - 1, `together` lines at a time. The factors' rows begin
// with lane `first`.
template <class Order, bool turned, int together, class T, class Combine>
ZELK_INLINE void sum_lines(const line_factors<T> &f, const line_results<T> &results, int64_t size, int64_t first_line,
                           int64_t end_line, int64_t first, int64_t end, const Combine &combine) {
  if (first == end) return;
  with_widest<T>(
      end - first, [&]<class N>(N) __attribute__((always_inline)) {
        constexpr int64_t w = lanes<N>;
        const auto take = [&]<int count>(int64_t line) __attribute__((always_inline)) {
          T *const to = results.at + line * results.to_line + first;
          const auto put = [&](int64_t lane, const line_registers<N, count> &values) __attribute__((always_inline)) {
#pragma GCC unroll 4
            for (int l = 0; l < count; ++l) store_lanes(to + l * results.to_line + lane, values.of[l]);
          };
          // From the last register on, which may overlap the one before: so each is stored when the next one has been
          // read.
          line_registers<N, count> ready{};
          int64_t ready_lane = -1;
          for (int64_t lane = end - first - w;; lane = (lane - 1) / w * w) {
            const line_terms<T, N, count, turned, typename Order::step> terms{
                {f.numbers + line * f.to_line, f.to_line, f.to_term, f.rows + lane, f.to_row}};
            auto sums = Order::sum(size, terms);
#pragma GCC unroll 4
            for (int l = 0; l < count; ++l) sums.of[l] = combine(to + l * results.to_line + lane, sums.of[l]);
            if (ready_lane >= 0) put(ready_lane, ready);
            ready = sums;
            ready_lane = lane;
            if (lane == 0) break;
          }
          put(0, ready);
        };
        int64_t line = first_line;
        for (; end_line - line >= together; line += together) take.template operator()<together>(line);
        if constexpr (together > 1) {
          for (; line < end_line; ++line) take.template operator()<1>(line);
        }
      });
}

// ---- factors whose rows lie across the lanes ----

// Some columns of a block that is stored by columns, or rows of one stored by rows, turned so that they fill lanes.
template <class T> struct turned_lines {
  static constexpr int64_t capacity = 32768 / sizeof(T);
  alignas(32) T at[capacity];

  // How many lines of so many elements fit: whole registers, or none.
  static int64_t most(int64_t size) { return capacity / size / 8 * 8; }

  // Element m of line l goes to at[m * count + l].
  ZELK_INLINE void fill(const T *lines, int64_t size, int64_t count) {
    constexpr int w = tile_width<T>;
    int64_t l = 0;
    for (; l + w <= count; l += w) {
      int64_t m = 0;
      for (; m + w <= size; m += w) {
        const tile<T, w> t = load_across(lines + l * size + m, size * int64_t(sizeof(T)));
#pragma GCC unroll 8
        for (int i = 0; i < w; ++i) store(at + (m + i) * count + l, t.row[i]);
      }
      for (; m < size; ++m) {
        for (int i = 0; i < w; ++i) at[m * count + l + i] = load<T>(lines + (l + i) * size + m);
      }
    }
    for (; l < count; ++l) {
      for (int64_t m = 0; m < size; ++m) at[m * count + l] = load<T>(lines + l * size + m);
    }
  }
};

// Calls work(factors, first, end) for runs of lanes from `first` to end - 1, with factors as sum_lines() takes them.
// `rows` is a block of which a line gives the terms for a lane. There is at least one lane.
template <class T, class Work>
ZELK_INLINE void turned_runs(line_factors<T> f, int64_t size, int64_t first, int64_t end, const Work &work) {
  turned_lines<T> lines;
  const T *const block = f.rows;
  // Lines that are too long for that go one by one, as they lie.
  const int64_t fitting = lines.most(size), most = std::max<int64_t>(fitting, 1);
  int64_t l = first;
  do {
    const int64_t count = std::min(most, end - l);
    if (fitting > 0) lines.fill(block + l * size, size, count);
    f.rows = fitting > 0 ? lines.at : block + l * size;
    f.to_row = count;
    work(f, l, l + count);
    l += count;
  } while (l < end);
}

} // namespace zelk

// The sums of several short rows at once, one a lane, so that no branch depends on the length of a single row. They are
// what sum_row gives, bit for bit.
//
//   entries as they lie      a a a a a b b c c c c c c d d d
//
//   lane of row a   a a a a | a . . .
//           row b   . . . . | b b . .
//           row c   c c c c | c c . .
//           row d   . . . . | d d d .
//                   groups    single entries
//
// Groups of four or eight are added while any row has one, then the entries behind them. A dot adds -0: no sum changes.
#pragma once

#include "simd/transpose.h"
#include "storage/row_terms.h"

namespace zelk::ZELK_WIDTH {

// Four elements of as many rows as T has lanes: lane r of column l becomes element l of row r.
template <class T, int rows> ZELK_INLINE void to_columns(const reg<T, 4> (&row)[rows], reg<T, rows> (&column)[4]) {
  if constexpr (rows == 8) {
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) column[i] = join(row[i], row[i + 4]);
    transpose_in_halves(column);
  } else {
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) column[i] = row[i];
    transpose(column);
  }
}

// A few rows of which each begins where the one before ends, none of them long.
template <class T> struct row_run {
  static constexpr int width = 32 / sizeof(T), rows = 4 * width;
  // In longer rows the entries take so much time that a branch a row doesn't count.
  static constexpr int longest = 63, mean = 5 * width;
  // For an array with an item an entry. The last row may write as many items as the longest, rounded up to a register:
  // at most 71. Behind them there is a blank group of 8.
  static constexpr int room = rows * mean + 80;

  int32_t at[rows], lengths[rows];
  const T *values;
  const unaligned<index_t> *columns;
  int64_t count;
  int64_t reach; // no row is longer
  bool is_even;  // nearly all are equally long

  // Looks at the rows from row i on. Returns false if they aren't such a run.
  ZELK_INLINE bool find(const csr_matrix<T> &a, int64_t i, int longest) {
    using I = reg<index_t>;
    constexpr int w = lanes<I>;
    const index_t origin = a.begins[i];
    count = int64_t(a.ends[i + rows - 1]) - origin;
    if (uint64_t(count) > uint64_t(rows * mean)) return false;
    const I first = I{} + index_t(a.ends[i] - origin);
    I bad{}, seen{}, uneven{};
#pragma GCC unroll 8
    for (int r = 0; r < rows; r += w) {
      const I begin = load<I>(a.begins + i + r), length = load<I>(a.ends + i + r) - begin;
      store(at + r, __builtin_convertvector(begin - origin, reg<int32_t, w>));
      store(lengths + r, __builtin_convertvector(length, reg<int32_t, w>));
      const int64_t next = i + std::max(r, 1);
      bad |= (load<I>(a.ends + next - 1) ^ load<I>(a.begins + next)) | I((length < 0) | (length > longest));
      seen |= length;
      uneven -= length != first;
    }
    if (!_mm256_testz_si256(__m256i(bad), __m256i(bad))) return false;
    reach = 0;
    int odd = 0;
#pragma GCC unroll 8
    for (int l = 0; l < w; ++l) reach |= seen[l], odd += uneven[l];
    is_even = odd <= rows / 8;
    values = a.values + origin;
    columns = a.columns + origin;
    return true;
  }

  // Gives every entry what of(r) says of its row r. Each row writes as much as the longest may need, and the next one
  // writes over the rest.
  template <class E, class Of> ZELK_INLINE void for_entries(E *items, const Of &of) const {
    for (int r = 0; r < rows; ++r) {
      const auto item = broadcast<reg<E>>(of(r));
      for (int64_t p = 0; p < reach; p += lanes<reg<E>>) store(items + at[r] + p, item);
    }
  }
};

// Goes through the rows first to last - 1: at_once(i) takes a run of rows from row i on, if it can, else in_turn(i,
// end) takes some one by one. Rows that were no run are seldom followed by one, so the next look comes later each time.
template <class AtOnce, class InTurn>
ZELK_INLINE void walk_runs(int64_t first, int64_t last, int rows, const AtOnce &at_once, const InTurn &in_turn) {
  int64_t stretch = rows;
  for (int64_t i = first; i < last;) {
    if (last - i >= rows && at_once(i)) {
      i += rows;
      stretch = rows;
    } else {
      const int64_t end = std::min(i + stretch, last);
      in_turn(i, end);
      i = end;
      stretch = std::min<int64_t>(2 * stretch, 64 * rows);
    }
  }
}

// The sums of a run of rows. Their entries are collected first, all in one go, with the elements of x that they meet.
template <row_sum how, part which, class T> struct short_rows {
  using V = reg<T>;
  using word = std::conditional_t<sizeof(T) == 8, int64_t, int32_t>;
  static constexpr int width = lanes<V>, rows = row_run<T>::rows;
  static constexpr sum_stage step = how.smallest(); // the only one that these rows take
  static constexpr sum_rest rest = how.rest;
  static constexpr int group = step.entries; // entries that are added at once
  // All products are rounded, so the factors aren't needed.
  static constexpr bool has_products =
      step.rounded && rest.rounded == rest.all && !rest.last_first && rest.goes == rest_place::onto_sum;
  static constexpr int longest = how.stages[0].entries > group ? std::min(how.stages[0].entries - 1, 63) : 63;
  static_assert(!step.folds, "short rows don't fold the sums of every step");
  static_assert(step.sums == 1 ? group == 4 : step.sums == group && (group == 4 || group == 8),
                "short rows take fours or eights with a sum for each entry, or fours onto one sum");
  static_assert(step.sums == 1 || step.rounded == has_products,
                "short rows round the products of a step only if they round those of single entries as well");
  static_assert(group == 4 || step.meet == meeting::halves, "the sums of eights meet in halves in short rows");
  static_assert(how.count() < 3 || how.stages[1].entries == 0,
                "short rows know no step between the first stage's and the smallest");
  static_assert(!rest.last_first || group <= 5, "short rows take up to four single entries from the last to the first");
  static_assert(rest.goes != rest_place::into_partial_sums, "short rows add single entries to one sum");
  static constexpr int room = row_run<T>::room, blank = room - 8; // there lies a group that adds nothing

  row_run<T> run;
  T values[room];
  T factors[has_products ? 1 : room];
  index_t diagonals[which == part::all ? 1 : room]; // for every entry, its row's own column

  short_rows() {
    for (int i = blank; i < room; ++i) {
      values[i] = T(-0.0);
      if constexpr (!has_products) factors[i] = 1;
    }
  }

  // The elements of x for the entries inside. The others read what one of these reads, or zeros if there is none: x may
  // end before their columns, and a choice for every lane would cost more than all the rest.
  template <class Words>
  static ZELK_INLINE V gather_some(const unaligned<T> *x, const unaligned<index_t> *indices, Words inside) {
    using I = reg<index_t, width>;
    const int some = sizeof(T) == 4 ? _mm256_movemask_ps(__m256(inside)) : _mm256_movemask_pd(__m256d(inside));
    const int one = __builtin_ctz(some | 1 << (width - 1));
    const index_t shared = some ? index_t(indices[one]) : 0;
    if (!some) x = reinterpret_cast<const unaligned<T> *>(detail::nothing);
    unaligned<index_t> columns[width];
    store(columns, __builtin_convertvector(inside, I) ? load<I>(indices) : I{} + shared);
    return gather<part::all, V>(x, columns, 0);
  }

  template <class R>
  ZELK_INLINE void collect(const T *from, const unaligned<index_t> *indices, const unaligned<T> *x, int64_t p) {
    R value = load<R>(from + p), factor;
    if constexpr (which == part::all) {
      if constexpr (lanes<R> == 1)
        factor = x[indices[p]];
      else
        factor = gather<part::all, R>(x, indices + p, 0);
    } else if constexpr (lanes<R> == 1) {
      const bool inside = lies_in<which>(index_t(indices[p]), diagonals[p]);
      factor = inside ? R(x[indices[p]]) : 1;
      if (!inside) value = R(-0.0);
    } else {
      const index_t *own = diagonals + p;
      const auto inside = words_where<which, T, width>(
          indices + p, [=](auto some, int lane) { return load<decltype(some)>(own + lane); });
      value = inside ? value : broadcast<R>(T(-0.0));
      const __m256i outside = ~__m256i(inside);
      if (_mm256_testz_si256(outside, outside)) // as in a matrix that stores nothing else
        factor = gather<part::all, R>(x, indices + p, 0);
      else
        factor = inside ? gather_some(x, indices + p, inside) : broadcast<R>(1);
    }
    if constexpr (has_products) value *= factor;
    store(values + p, value);
    if constexpr (!has_products) store(factors + p, factor);
  }

  // Takes the rows from row i on. Returns false if it is better to take them one by one: they are long, or don't follow
  // each other, or they are equally long, so that branches are foreseen.
  __attribute__((noinline)) bool take(const csr_matrix<T> &a, int64_t i, const unaligned<T> *x) {
    if (!run.find(a, i, longest) || (run.is_even && !(has_products && width == 8))) return false;
    if (!has_products && run.count > 20 * rows) return false;
    if constexpr (which != part::all)
      run.for_entries(diagonals, [=](int r) { return index_t(i + r + a.first_column); });
    const int64_t count = run.count;
    const T *from = run.values;
    const auto *indices = run.columns;
    if (count < width) {
      for (int64_t p = 0; p < count; ++p) collect<T>(from, indices, x, p);
      return true;
    }
    for (int64_t p = 0; p < count - width; p += width) {
      __builtin_prefetch(from + p + 320);
      __builtin_prefetch(indices + p + 320);
      collect<V>(from, indices, x, p);
    }
    collect<V>(from, indices, x, count - width);
    return true;
  }

  template <bool rounded, class R> static ZELK_INLINE R plus_product(R sum, R value, R factor) {
    if constexpr (has_products)
      return sum + value;
    else
      return rounded ? sum + value * factor : fma(value, factor, sum);
  }

  // Entries of as many rows as there are lanes, from positions `from` on, in columns. What isn't used adds nothing.
  struct terms {
    V value[4], factor[4];
  };
  ZELK_INLINE terms load_terms(const int32_t (&from)[width]) const {
    reg<T, 4> value[width], factor[width];
#pragma GCC unroll 8
    for (int r = 0; r < width; ++r) {
      value[r] = load<reg<T, 4>>(values + from[r]);
      if constexpr (!has_products) factor[r] = load<reg<T, 4>>(factors + from[r]);
    }
    terms t;
    to_columns<T, width>(value, t.value);
    if constexpr (!has_products) to_columns<T, width>(factor, t.factor);
    return t;
  }

  // The sums of the rows `first` to first + width - 1 of the run.
  template <class... Start> ZELK_INLINE V sums(int first, Start... start) const {
    using counts = reg<int32_t, width>;
    const counts length = load<counts>(run.lengths + first), grouped = length & -group;
    int32_t most = 0, from[width], ends[width];
    store(ends, load<counts>(run.at + first) + grouped);
#pragma GCC unroll 8
    for (int r = 0; r < width; ++r) most = std::max(most, grouped[r]);
    auto begin = [&](int r, int32_t p) {
      const int32_t next = run.at[first + r] + p;
      return next < ends[r] ? next : blank;
    };
    V sum{};
    if constexpr (step.sums == 1) {
      if constexpr (sizeof...(start) > 0) sum = (start, ...);
      for (int32_t p = 0; p < most; p += group) {
#pragma GCC unroll 8
        for (int r = 0; r < width; ++r) from[r] = begin(r, p);
        const terms t = load_terms(from);
#pragma GCC unroll 4
        for (int l = 0; l < 4; ++l) sum = plus_product<step.rounded>(sum, t.value[l], t.factor[l]);
      }
    } else {
      partial_sums<T, group> lane[width];
#pragma GCC unroll 8
      for (auto &l : lane) l.clear();
      using G = std::remove_reference_t<decltype(lane[0].at[0])>;
      for (int32_t p = 0; p < most; p += group) {
#pragma GCC unroll 8
        for (int r = 0; r < width; ++r) {
          int32_t q = begin(r, p);
#pragma GCC unroll 2
          for (G &l : lane[r].at) {
            if constexpr (has_products)
              l += load<G>(values + q);
            else
              l = fma(load<G>(values + q), load<G>(factors + q), l);
            q += lanes<G>;
          }
        }
      }
      reg<T, 4> four[width];
#pragma GCC unroll 8
      for (int r = 0; r < width; ++r) four[r] = lane[r].template met<meeting::halves, 4>().at[0];
      V column[4];
      to_columns<T, width>(four, column);
      constexpr sum_stage last = how.stages[how.count() - 1];
      sum = last.sums == 4 && last.meet == meeting::neighbours ? (column[0] + column[1]) + (column[2] + column[3])
                                                               : (column[0] + column[2]) + (column[1] + column[3]);
    }
    using words = reg<word, width>;
    if constexpr (sizeof...(start) > 0 && step.sums > 1)
      sum = __builtin_convertvector(grouped, words) > 0 ? (start + ... + sum) : (start, ...);

    // the single entries
    const words left = __builtin_convertvector(length - grouped, words);
    V own{};
    V &to = rest.goes == rest_place::apart ? own : sum;
#pragma GCC unroll 2
    for (int done = 0; done < group - 1; done += 4) {
#pragma GCC unroll 8
      for (int r = 0; r < width; ++r) from[r] = ends[r] + done;
      terms t = load_terms(from);
      const int some = std::min(4, group - 1 - done);
#pragma GCC unroll 4
      for (int l = 0; l < some; ++l) {
        t.value[l] = left > done + l ? t.value[l] : broadcast<V>(T(-0.0));
        if constexpr (!has_products) t.factor[l] = left > done + l ? t.factor[l] : broadcast<V>(1);
      }
#pragma GCC unroll 4
      for (int k = 0; k < some; ++k) {
        const int l = rest.last_first ? some - 1 - k : k;
        to = rest.rounded == rest.all || done + l < rest.rounded ? plus_product<true>(to, t.value[l], t.factor[l])
                                                                 : plus_product<false>(to, t.value[l], t.factor[l]);
      }
    }
    return rest.goes == rest_place::apart ? own + sum : sum;
  }
};

// Goes through the rows i to end - 1: put(i, sums) finishes some that can be added up side by side, row i and those
// behind it, of which sums(start...) gives the sums; in_turn(i, end) does others one by one. `x` points to the element
// of stored column 0.
template <row_sum how, part which, class T, class Put, class InTurn>
ZELK_INLINE void add_up_rows(int64_t i, int64_t end, const csr_matrix<T> &a, const unaligned<T> *x, const Put &put,
                             const InTurn &in_turn) {
  short_rows<how, which, T> few;
  auto at_once = [&](int64_t i) {
    if (!few.take(a, i, x)) return false;
    for (int r = 0; r < few.rows; r += few.width) put(i + r, [&](auto... start) { return few.sums(r, start...); });
    return true;
  };
  walk_runs(i, end, few.rows, at_once, in_turn);
}

} // namespace zelk::ZELK_WIDTH

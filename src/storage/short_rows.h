// The sums of several short rows at once, one a lane, so that no branch depends on the length of a single row. They are
// what sum_row gives, bit for bit.
//
// Kernels call add_up_rows(), at the end. Its short_rows take 32 rows at a time that lie one behind the other, a
// row_run, in two steps. The first goes through the entries as they lie, whatever their rows, and notes what each adds:
// run_addends.
//
//   a0 a1 a2 a3 a4 b0 b1 c0 c1 c2 c3 c4 c5 d0 d1 d2
//
// The second gives every row a lane and adds groups of four or eight while any row of the run has one, then the single
// entries behind them. A dot adds -0: no sum changes.
//
//   lane 0   a0 a1 a2 a3 | a4 .  .
//        1   .  .  .  .  | b0 b1 .
//        2   c0 c1 c2 c3 | c4 c5 .
//        3   .  .  .  .  | d0 d1 d2
//            groups        single entries
#pragma once

#include "simd/transpose.h"
#include "storage/row_terms.h"

namespace zelk::ZELK_WIDTH {

// Four elements of as many rows as T has lanes become four columns with a lane for each row.
//
//   row[0]  a0 a1 a2 a3      column[0]  a0 b0 c0 d0
//   row[1]  b0 b1 b2 b3      column[1]  a1 b1 c1 d1
//   row[2]  c0 c1 c2 c3      column[2]  a2 b2 c2 d2
//   row[3]  d0 d1 d2 d3      column[3]  a3 b3 c3 d3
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
  static constexpr int rows = 32, longest = 63;
  // In longer rows on average, the entries take so much time that a branch a row doesn't count.
  static constexpr int mean = sizeof(T) == 16 ? 20 : 40;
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
      seen = length > seen ? length : seen;
      uneven -= length != first;
    }
    if (!_mm256_testz_si256(__m256i(bad), __m256i(bad))) return false;
    reach = 0;
    int odd = 0;
#pragma GCC unroll 8
    for (int l = 0; l < w; ++l) reach = std::max<int64_t>(reach, seen[l]), odd += uneven[l];
    is_even = odd <= rows / 8;
    values = a.values + origin;
    columns = a.columns + origin;
    return true;
  }

  // collect(values, columns, p) for the entries p to p + width - 1 of the run, until all have had their turn, the last
  // ones maybe twice.
  template <int width, class Collect> ZELK_INLINE void for_registers(const Collect &collect) const {
    const T *const from = values; // or they would be read again for each turn
    const auto *const indices = columns;
    const int64_t last = count - width;
    for (int64_t p = 0; p < last; p += width) {
      __builtin_prefetch(from + p + 320);
      __builtin_prefetch(indices + p + 320);
      collect(from + p, indices + p, p);
    }
    collect(from + last, indices + last, last);
  }

  // Gives every entry what of(r) says of its row r. Each row writes as much as the longest may need, and the next one
  // writes over the rest.
  template <class E, class Of> ZELK_INLINE void for_entries(E *items, const Of &of) const {
    const int64_t longest = reach; // the stores below could change it, for all the compiler knows
    for (int r = 0; r < rows; ++r) {
      reg<real_of<E>> item;
      if constexpr (is_complex<E>)
        item = broadcast_element<decltype(item)>(of(r));
      else
        item = broadcast<decltype(item)>(of(r));
      E *const to = items + at[r];
      for (int64_t p = 0; p < longest; p += 32 / sizeof(E)) store(to + p, item);
    }
  }
};

// In a loop of products, the processor remembers the branches of so many rows, and one by one is the fastest way. Some
// remember more, but a wrong guess costs more than it gains.
inline constexpr int64_t foreseen_rows = 4096;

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

// What an entry adds to its row's sum: a number, two of them in turn, or a product.
enum class addend { number, pair, product };

// What the entries of a run of rows add, an item an entry, and the sums of its rows.
template <addend what, class T> struct run_addends {
  using V = reg<T>;
  static constexpr int width = lanes<V>, room = row_run<T>::room;
  static constexpr int blank = room - 8; // there lies a group that adds nothing
  static constexpr T no_second = what == addend::product ? 1 : -0.0;

  T first[room], second[what == addend::number ? 1 : room];

  run_addends() {
    for (int i = blank; i < room; ++i) {
      first[i] = T(-0.0);
      if constexpr (what != addend::number) second[i] = no_second;
    }
  }

  template <bool rounded, class R> static ZELK_INLINE R add(R sum, R first, R second) {
    if constexpr (what == addend::number)
      return sum + first;
    else if constexpr (what == addend::pair)
      return (sum + first) + second;
    else
      return rounded ? sum + first * second : fma(first, second, sum);
  }

  // Four items of as many rows as there are lanes, from position from[r] on in lane r.
  struct columns {
    V first[4], second[4];
  };
  ZELK_INLINE columns load_columns(const int32_t (&from)[width]) const {
    reg<T, 4> rows[width];
    columns c;
#pragma GCC unroll 8
    for (int r = 0; r < width; ++r) rows[r] = load<reg<T, 4>>(first + from[r]);
    to_columns<T, width>(rows, c.first);
    if constexpr (what != addend::number) {
#pragma GCC unroll 8
      for (int r = 0; r < width; ++r) rows[r] = load<reg<T, 4>>(second + from[r]);
      to_columns<T, width>(rows, c.second);
    }
    return c;
  }

  // The sums of the rows `from_row` to from_row + width - 1 of the run. All rows of a run take as many steps as the
  // longest: branches that depended on fewer rows would be foreseen less often.
  template <row_sum how, class E, class... Start>
  ZELK_INLINE V sums(const row_run<E> &run, int from_row, Start... start) const {
    constexpr sum_stage step = how.smallest(); // the only one that these rows take
    constexpr sum_rest rest = how.rest;
    constexpr int group = step.entries; // entries that are added at once
    static_assert(!step.folds, "short rows don't fold the sums of every step");
    static_assert(step.sums == 1 ? group == 4 : step.sums == group && (group == 4 || group == 8),
                  "short rows take fours or eights with a sum for each entry, or fours onto one sum");
    static_assert(group == 4 || step.meet == meeting::halves, "the sums of eights meet in halves in short rows");
    static_assert(how.count() < 3 || how.stages[1].entries == 0,
                  "short rows know no step between the first stage's and the smallest");
    static_assert(!rest.last_first || group <= 5,
                  "short rows take up to four single entries from the last to the first");
    static_assert(rest.goes != rest_place::into_partial_sums, "short rows add single entries to one sum");

    using counts = reg<int32_t, width>;
    using words = words_of<V>;
    const counts at = load<counts>(run.at + from_row), length = load<counts>(run.lengths + from_row);
    const counts grouped = length & -group; // entries of each row that are in groups
    const int32_t most = int32_t(run.reach) & -group;
    int32_t from[width];
    // Where the rows have their groups from entry p on. Rows that are through take the blank one.
    const auto place = [&](int32_t p) { store(from, grouped > p ? at + p : counts{} + blank); };
    V sum{};
    if constexpr (step.sums == 1) { // a row has one sum: column after column goes onto those of all
      if constexpr (sizeof...(start) > 0) sum = (start, ...);
      for (int32_t p = 0; p < most; p += group) {
        place(p);
        const columns c = load_columns(from);
#pragma GCC unroll 4
        for (int l = 0; l < 4; ++l) sum = add<step.rounded>(sum, c.first[l], c.second[l]);
      }
    } else {
      // A row has a sum for each entry of a group, and adds groups as they lie. When four sums of each row are left,
      // they are turned:
      //
      //   row[0]  a0+a4 a1+a5 a2+a6 a3+a7      column[0]  a0+a4 b0+b4 c0+c4 d0+d4
      partial_sums<T, group> row[width];
#pragma GCC unroll 8
      for (auto &r : row) r.clear();
      using G = std::remove_reference_t<decltype(row[0].at[0])>;
      for (int32_t p = 0; p < most; p += group) {
        place(p);
#pragma GCC unroll 8
        for (int r = 0; r < width; ++r) {
          const T *a = first + from[r], *b = what == addend::number ? a : second + from[r];
#pragma GCC unroll 2
          for (G &own : row[r].at) {
            own = add<step.rounded>(own, load<G>(a), load<G>(b));
            a += lanes<G>, b += lanes<G>;
          }
        }
      }
      reg<T, 4> four[width];
#pragma GCC unroll 8
      for (int r = 0; r < width; ++r) four[r] = row[r].template met<meeting::halves, 4>().at[0];
      V column[4];
      to_columns<T, width>(four, column);
      constexpr sum_stage last = how.stages[how.count() - 1];
      sum = last.sums == 4 && last.meet == meeting::neighbours ? (column[0] + column[1]) + (column[2] + column[3])
                                                               : (column[0] + column[2]) + (column[1] + column[3]);
      if constexpr (sizeof...(start) > 0)
        sum = __builtin_convertvector(grouped, words) > 0 ? (start + ... + sum) : (start, ...);
    }

    // The single entries, column after column, too. Rows that have no more of them add nothing.
    const words left = __builtin_convertvector(length - grouped, words);
    V own{};
    V &to = rest.goes == rest_place::apart ? own : sum;
#pragma GCC unroll 2
    for (int done = 0; done < group - 1; done += 4) {
      store(from, at + grouped + done);
      columns c = load_columns(from);
      const int some = std::min(4, group - 1 - done);
#pragma GCC unroll 4
      for (int l = 0; l < some; ++l) {
        c.first[l] = left > done + l ? c.first[l] : broadcast<V>(T(-0.0));
        if constexpr (what != addend::number) c.second[l] = left > done + l ? c.second[l] : broadcast<V>(no_second);
      }
#pragma GCC unroll 4
      for (int k = 0; k < some; ++k) {
        const int l = rest.last_first ? some - 1 - k : k;
        to = rest.rounded == rest.all || done + l < rest.rounded ? add<true>(to, c.first[l], c.second[l])
                                                                 : add<false>(to, c.first[l], c.second[l]);
      }
    }
    return rest.goes == rest_place::apart ? own + sum : sum;
  }
};

// The longest row that goes through one stage only.
constexpr int longest_short_row(row_sum how) {
  const int first = how.stages[0].entries;
  return first > how.smallest().entries ? std::min(first - 1, 63) : 63;
}

// The sums of a run of rows. Their entries are collected first, all in one go, with the elements of x that they meet.
template <row_sum how, part which, class T> struct short_rows {
  using V = reg<T>;
  static constexpr int width = lanes<V>, rows = row_run<T>::rows;
  // Where all products are rounded, the factors aren't needed.
  static constexpr bool has_products = how.smallest().rounded && how.rest.rounded == sum_rest::all;
  // Then single precision gains even where branches are foreseen.
  static constexpr bool pays_always = has_products && width == 8;
  // In longer rows on average, four running sums abreast are no faster than one after the other.
  static constexpr int mean = how.smallest().sums == 1 && width == 4 ? 28 : row_run<T>::mean;

  row_run<T> run;
  run_addends<has_products ? addend::number : addend::product, T> addends;
  index_t diagonals[which == part::all ? 1 : row_run<T>::room]; // for every entry, its row's own column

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

  ZELK_INLINE void collect(const T *values, const unaligned<index_t> *indices, const unaligned<T> *x, int64_t p) {
    V value = load<V>(values), factor;
    if constexpr (which == part::all) {
      factor = gather<part::all, V>(x, indices, 0);
    } else {
      const index_t *own = diagonals + p;
      const auto inside =
          words_where<which, T, width>(indices, [=](auto some, int lane) { return load<decltype(some)>(own + lane); });
      const __m256i outside = ~__m256i(inside);
      if (_mm256_testz_si256(outside, outside)) { // as in a matrix that stores nothing else
        factor = gather<part::all, V>(x, indices, 0);
      } else {
        value = inside ? value : broadcast<V>(T(-0.0));
        factor = inside ? gather_some(x, indices, inside) : broadcast<V>(1);
      }
    }
    if constexpr (has_products) value *= factor;
    store(addends.first + p, value);
    if constexpr (!has_products) store(addends.second + p, factor);
  }

  // Takes the rows from row i on. Returns false if it is better to take them one by one: they are long, or almost
  // empty, or don't follow each other, or they are equally long, so that branches are foreseen.
  __attribute__((noinline)) bool take(const csr_matrix<T> &a, int64_t i, const unaligned<T> *x) {
    if (!run.find(a, i, longest_short_row(how)) || (run.is_even && !pays_always)) return false;
    if (run.count < width || run.count > mean * rows) return false;
    if constexpr (which != part::all)
      run.for_entries(diagonals, [=](int r) { return index_t(i + r + a.first_column); });
    run.template for_registers<width>([ =, this ](const T *values, const auto *indices, int64_t p)
                                          __attribute__((always_inline)) { collect(values, indices, x, p); });
    return true;
  }

  template <class... Start> ZELK_INLINE V sums(int first, Start... start) const {
    return addends.template sums<how>(run, first, start...);
  }
};

// Goes through the rows i to end - 1: put(i, sums) finishes some that can be added up side by side, row i and those
// behind it, of which sums(start...) gives the sums; in_turn(i, end) does others one by one. `x` points to the element
// of stored column 0.
template <row_sum how, part which, class T, class Put, class InTurn>
ZELK_INLINE void add_up_rows(int64_t i, int64_t end, const csr_matrix<T> &a, const unaligned<T> *x, const Put &put,
                             const InTurn &in_turn) {
  using together = short_rows<how, which, T>;
  if (!together::pays_always && end - i <= foreseen_rows) return in_turn(i, end);
  together few;
  auto at_once = [&](int64_t i) {
    if (!few.take(a, i, x)) return false;
    for (int r = 0; r < few.rows; r += few.width) put(i + r, [&](auto... start) { return few.sums(r, start...); });
    return true;
  };
  walk_runs(i, end, few.rows, at_once, in_turn);
}

} // namespace zelk::ZELK_WIDTH

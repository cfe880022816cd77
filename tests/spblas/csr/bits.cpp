// Products and solves with rough numbers, to the last bit: in which order a row is added up, and what is rounded.
#include <gtest/gtest.h>

#include "core/zelk_core_settings.h"
#include "spblas/csr/orders.h"
#include "tests/spblas/csr/rough.h"
#include "tests/spblas/model.h"
#include "zelk_avx2/spblas.h"

namespace zelk::ZELK_WIDTH::test {

// Works out products and solves with compressed rows in plain loops that round as the kernels are
// expected to, then compares bits. A row becomes a list of terms, and add_up adds them in an order
// that mostly comes from tables, by member and width of the index. For products row_product
// gathers a row into one y, spread_row writes to y[j] as well, and whole_row serves kernels that
// take all rows in one call. Solves share solve, which a method steers; those with many columns
// are checked column by column, with memory and without.
template <class T> bool is_strict(member me, int64_t i, entry<T> e) {
  return e.column != i && is_used(me, i, e.column);
}

// ---- products ----

// The terms of the row sum: all entries, those of the member marked.
template <class T> std::vector<term<T>> terms_of(const row_of<T> &row, int64_t i, const std::vector<T> &x, member me) {
  std::vector<term<T>> terms;
  // Entries the member doesn't use are marked, not dropped, so the others keep their places and
  // with them their groups.
  for (auto [j, v] : row) terms.push_back({v, x[j], is_used(me, i, j)});
  return terms;
}

template <class T>
T row_product(member me, const rough_matrix<T> &m, int64_t i, T alpha, const std::vector<T> &x, T beta, T y) {
  const bool is_general = me.kind == matrix_kind::general, picks = picks_order(me, wide_index);
  // Whole-number division: a quotient of 10.9 is cut to 10 and is not long yet.
  const bool is_long = picks && m.a.pointers[order] / order > 10;
  const T sum = add_up<T>(is_long ? long_row_order(me) : find(product_orders, me, wide_index),
                          terms_of(m.rows[i], i, x, me), me.is_unit() ? std::optional<T>(x[i]) : std::nullopt);
  // Both forms are alpha·sum + beta·y, but one product is rounded before the other is fused, and
  // which one it is changes the last bits.
  return is_general && !picks ? std::fma(alpha, sum, beta * y) : std::fma(beta, y, alpha * sum);
}

// Gathers strict entries into y[i] and spreads them to y[j]; transposed members only spread, and
// the whole row. With two passes the first adds the whole row to y[i], and the second takes off
// again what isn't strict while it spreads the rest. If row 1 of a lower member holds columns 0, 1
// and 2, the first pass adds three products and the second takes off those of 1 and 2. y must be
// scaled by beta before the first row.
template <class T>
void spread_row(member me, const row_of<T> &row, int64_t i, T alpha, const std::vector<T> &x, std::vector<T> &y) {
  const bool two_passes = me.kind == matrix_kind::skew || (me.is_unit() && me.base == 0);
  if (me.is_transposed()) {
    for (auto [j, v] : row) y[j] = std::fma(alpha * x[i], v, y[j]);
    return;
  }
  if (two_passes) {
    const member everything = member_named("dcsr0ng__c");
    const T sum = add_up<T>(find(product_orders, me, wide_index), terms_of(row, i, x, everything));
    y[i] = std::fma(alpha, sum, y[i]);
  }
  const bool in_pairs = !wide_index && (two_passes || me.is_unit());
  const size_t paired = in_pairs ? row.size() / 2 * 2 : 0;
  T lane[2] = {}, sum = !two_passes && me.is_unit() ? x[i] : 0;
  for (size_t p = 0; p < row.size(); ++p) {
    // The two lanes join sum before the first entry left over, so a row of 7 adds 6 entries in
    // pairs and then the last. A row with nothing left over never gets here, and its lanes join
    // behind the loop.
    if (p == paired) sum += lane[0] + lane[1];
    T &to = p < paired ? lane[p % 2] : sum;
    const auto [j, v] = row[p];
    const bool strict = is_strict(me, i, row[p]);
    const T a = two_passes ? (me.kind == matrix_kind::skew ? -alpha * v : alpha * v) : v;
    const T b = two_passes ? x[i] : alpha * x[i];
    if (strict) y[j] = p < paired ? y[j] + a * b : std::fma(a, b, y[j]);
    if (two_passes ? !strict : is_used(me, i, j)) to = std::fma(two_passes ? alpha * v : v, x[j], to);
  }
  if (paired == row.size()) sum += lane[0] + lane[1];
  if (two_passes)
    y[i] = me.is_unit() ? std::fma(alpha, x[i], y[i] - sum) : y[i] - sum;
  else
    y[i] = me.is_unit() ? y[i] + alpha * sum : std::fma(alpha, sum, y[i]);
}

template <class T>
void whole_row(member me, const row_of<T> &row, int64_t i, T alpha, const std::vector<T> &x, std::vector<T> &y) {
  if (me.kind == matrix_kind::diagonal && me.is_unit()) {
    y[i] = std::fma(alpha, x[i], y[i]);
  } else if (me.kind == matrix_kind::diagonal) {
    const row_sum how = find(product_orders, me, wide_index);
    // If the smallest group holds 4, a row of 11 has 8 grouped entries. With a wide index alpha
    // goes onto x for those and onto the value for the other 3; v·(alpha·x) and (v·alpha)·x can
    // differ in the last bit.
    const size_t grouped = row.size() / how.smallest().entries * how.smallest().entries;
    std::vector<term<T>> terms;
    for (auto [j, v] : row) {
      const bool scales_x = wide_index && terms.size() < grouped;
      terms.push_back({scales_x ? v : v * alpha, scales_x ? alpha * x[i] : x[i], i == j});
    }
    y[i] += add_up<T>(how, terms);
  } else {
    const int group = find(transposed_groups, me, wide_index);
    for (size_t p = 0; p < row.size(); ++p) {
      const auto [j, v] = row[p];
      if (!is_used(me, i, j)) continue;
      // A group of 0 means there are none; testing it first also avoids dividing by zero.
      const bool scales_x = group && p < row.size() / group * group;
      y[j] = scales_x ? std::fma(v, alpha * x[i], y[j]) : std::fma(alpha * v, x[i], y[j]);
    }
    if (me.is_unit()) y[i] = std::fma(alpha, x[i], y[i]);
  }
}

template <class T> static const T alpha = T(0.7);
template <class T> static const T beta = T(-0.3);
static const index_t first = 1, n = order;

template <class T> void check_rows(member me, void(*kernel) ZELK_MVOUT_PAR_ARGS(index_t, T)) {
  // The matrix is a copy, since lengthen changes it, and the changes stay for the next count. Only
  // the first n rows are modelled and compared.
  for_lengths<T>(me.base, false, [&](rough_matrix<T> m) {
    for (const index_t last : row_counts) {
      const std::vector<T> x = rough_numbers<T>(last, 2);
      std::vector<T> y = rough_numbers<T>(last, 3), want = y;
      for (int64_t i = 0; i < n; ++i) want[i] = row_product(me, m, i, alpha<T>, x, beta<T>, want[i]);
      lengthen(m.a, last);
      kernel(&first, &last, &n, &n, &alpha<T>, m.a.values.data(), m.a.indices.data(), m.a.begins(), m.a.ends(),
             x.data(), y.data(), &beta<T>);
      for (int64_t i = 0; i < n; ++i) ASSERT_TRUE(same_bits(y[i], want[i])) << "row " << i << " of " << last;
    }
  });
}

template <class T> void check_spread(member me, void(*kernel) ZELK_MVOUT_PAR_ARGS(index_t, T)) {
  for_lengths<T>(me.base, false, [&](rough_matrix<T> m) {
    for (const index_t last : row_counts) {
      const std::vector<T> x = rough_numbers<T>(last, 2);
      std::vector<T> y = rough_numbers<T>(last, 3), want = y;
      // All of y is scaled first, because a row may write to a y[j] whose own row comes later;
      // row_product can apply beta row by row.
      for (T &v : want) v *= beta<T>;
      for (int64_t i = 0; i < n; ++i) spread_row(me, m.rows[i], i, alpha<T>, x, want);
      lengthen(m.a, last);
      kernel(&first, &last, &n, &n, &alpha<T>, m.a.values.data(), m.a.indices.data(), m.a.begins(), m.a.ends(),
             x.data(), y.data(), &beta<T>);
      for (int64_t i = 0; i < n; ++i) ASSERT_TRUE(same_bits(y[i], want[i])) << "row " << i << " of " << last;
    }
  });
}

template <class T> static void check_whole(member me, void(*kernel) ZELK_MVOUT_SEQ_ARGS(index_t, T)) {
  for_lengths<T>(me.base, false, [&](const rough_matrix<T> &m) {
    const std::vector<T> x = rough_numbers<T>(n, 2);
    std::vector<T> y = rough_numbers<T>(n, 3), want = y;
    for (T &v : want) v *= beta<T>;
    for (int64_t i = 0; i < n; ++i) whole_row(me, m.rows[i], i, alpha<T>, x, want);
    kernel(&n, &n, &alpha<T>, m.a.values.data(), m.a.indices.data(), m.a.begins(), m.a.ends(), x.data(), y.data(),
           &beta<T>);
    EXPECT_TRUE(same_bits(y, want));
  });
}

#define CHECK(check, name, form)                                                                                       \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check(member_named(#name), ZELK_SPBLAS(name##form));                                                               \
  }
#define CHECK_ROWS(T, name) CHECK(check_rows<T>, name, __mvout_par)
#define CHECK_SPREAD(T, name) CHECK(check_spread<T>, name, __mvout_par)
#define CHECK_WHOLE(T, name) CHECK(check_whole<T>, name, __mvout_seq)

TEST(csr_bits, products){ZELK_CSR_REAL_ROW_PRODUCTS(CHECK_ROWS) ZELK_CSR_REAL_SPREAD_PRODUCTS(CHECK_SPREAD)
                             ZELK_CSR_REAL_WHOLE_PRODUCTS(CHECK_WHOLE)}

TEST(csr_bits, products_of_three_arrays) {
  const std::vector<double> x = rough_numbers<double>(n, 2), old = rough_numbers<double>(n, 3);
  const member everything = member_named("dcsr1ng__f");
  for_lengths<double>(1, false, [&](const rough_matrix<double> &m) {
    std::vector<double> y = old, want = old;
    const row_sum how = wide_index ? row_sum{} : by_4;
    // want is set, not added to, so nothing of the old y may be left.
    for (int64_t i = 0; i < n; ++i) want[i] = add_up<double>(how, terms_of(m.rows[i], i, x, everything));
    ZELK_SPBLAS(dcsr1ng__f__gemvout_par)
    (&first, &n, nullptr, nullptr, nullptr, m.a.values.data(), m.a.indices.data(), m.a.begins(), nullptr, x.data(),
     y.data());
    EXPECT_TRUE(same_bits(y, want));
  });
  for_lengths<double>(0, false, [&](const rough_matrix<double> &m) {
    std::vector<double> y = old, want = old;
    const row_sum how =
        wide_index ? rounded_one_by_one : row_sum{{{8, 8, false, meeting::neighbours}, {0, 2}}, rounded_rest};
    for (int64_t i = 0; i < n; ++i) {
      row_of<double> row = m.rows[i];
      // A diagonal entry counts once, so it is added on its own and taken out before the rest is
      // both spread and gathered. It is looked for only at the end of its row.
      if (row.back().column == i) {
        want[i] = std::fma(x[i], row.back().value, want[i]);
        row.pop_back();
      }
      for (auto [j, v] : row) want[j] = std::fma(x[i], v, want[j]);
      want[i] += add_up<double>(how, terms_of(row, i, x, everything));
    }
    const index_t lower = 1, base = 0;
    ZELK_SPBLAS(dcsrsymmvs)
    (&lower, &n, m.a.values.data(), m.a.indices.data(), m.a.begins(), x.data(), y.data(), nullptr, &base);
    EXPECT_TRUE(same_bits(y, want));
  });
}

// ---- solves ----

// How one right-hand side is solved.
struct method {
  row_sum how;
  bool divides; // by the diagonal; else it is multiplied by the reciprocal
  bool rounds_eights = false;
  bool is_sorted = false; // only what lies behind the diagonal is looked at
};

template <class T> void solve(member me, const rough_matrix<T> &m, method by, std::vector<T> &x) {
  for (int64_t k = 0; k < order; ++k) {
    // Transposing turns a lower triangle into an upper one, so lower as it stands and upper
    // transposed run forwards, the other two backwards.
    const int64_t i = me.is_lower() != me.is_transposed() || me.kind == matrix_kind::diagonal ? k : order - 1 - k;
    const row_of<T> &row = m.rows[i];
    T diagonal = 0;
    std::vector<term<T>> terms;
    for (auto e : row) {
      if (e.column == i) diagonal = e.value;
      terms.push_back({e.value, x[e.column], is_strict(me, i, e)});
    }
    // A reciprocal rounds twice: 49 / 49 is 1, while 49 · (1 / 49) in double falls just short of
    // it.
    auto divide = [&](T v) { return me.is_unit() ? v : by.divides ? v / diagonal : v * (1 / diagonal); };
    if (me.kind == matrix_kind::diagonal) {
      // alpha comes in for diagonals alone; solves with triangles are expected to ignore the one
      // they are given.
      x[i] = divide(alpha<T> * x[i]);
    } else if (!me.is_transposed()) {
      // Here what doesn't count is dropped, so the first entry behind the diagonal takes the first
      // place in the sum.
      if (by.is_sorted) std::erase_if(terms, [](auto &t) { return !t.counts; });
      x[i] = divide(x[i] - add_up<T>(by.how, terms));
    } else {
      // x[i] is final before its multiples are taken off the rows still to come.
      x[i] = divide(x[i]);
      for (size_t p = 0; p < row.size(); ++p) {
        T &to = x[row[p].column];
        const bool rounded = by.rounds_eights && p < row.size() / 8 * 8;
        if (is_strict(me, i, row[p])) to = rounded ? to - row[p].value * x[i] : std::fma(-row[p].value, x[i], to);
      }
    }
  }
}

template <class T> void check_solve(member me, void(*kernel) ZELK_SVOUT_SEQ_ARGS(index_t, T)) {
  method by{{}, true, !wide_index && !me.is_single() && me.base == 0 && me.is_lower()};
  if (me.kind == matrix_kind::triangular && !me.is_transposed()) by.how = find(solve_orders, me, wide_index);
  for_lengths<T>(me.base, false, [&](const rough_matrix<T> &m) {
    std::vector<T> x = rough_numbers<T>(n, 2), want = x;
    solve(me, m, by, want);
    kernel(&n, &alpha<T>, m.a.values.data(), m.a.indices.data(), m.a.begins(), m.a.ends(), x.data());
    EXPECT_TRUE(same_bits(x, want));
  });
}

// Ten columns: a register of them and some single ones.
template <class T> void check_solve_many(member me, void(*kernel) ZELK_SMOUT_PAR_ARGS(index_t, T)) {
  const bool is_row_major = me.layout == layout::row_major;
  const index_t count = 10, ld = is_row_major ? count : n, none = 0;
  const bool adds_up = me.kind == matrix_kind::triangular && !me.is_transposed();
  const bool is_sorted = adds_up && !me.is_lower() && !me.is_unit() && me.base == 1;
  for_lengths<T>(me.base, is_sorted, [&](const rough_matrix<T> &m) {
    for (bool memory_is_short : {false, true}) {
      const bool has_sums = me.is_lower() && !memory_is_short;
      // Lower triangles that add up rows take the default row_sum while there is memory. When it
      // is refused they take an order from the table and divide by the diagonal; all other cases
      // multiply by the reciprocal, with memory or without.
      const method by{adds_up && !has_sums ? find(solve_many_orders, me, wide_index) : row_sum{},
                      adds_up && me.is_lower() && memory_is_short, false, is_sorted};
      const std::vector<T> sides = rough_numbers<T>(n * count, 2);
      std::vector<T> b = sides;
      zelk_core_refuse_allocations(memory_is_short);
      kernel(&first, &count, &n, &count, &alpha<T>, m.a.values.data(), m.a.indices.data(), m.a.begins(), m.a.ends(),
             b.data(), &ld, &none);
      zelk_core_refuse_allocations(false);
      for (int64_t c = 0; c < count; ++c) {
        std::vector<T> want(n), x(n);
        for (int64_t i = 0; i < n; ++i) {
          want[i] = sides[is_row_major ? i * count + c : c * n + i];
          x[i] = b[is_row_major ? i * count + c : c * n + i];
        }
        // The first eight columns get alpha · (1 / diagonal) as one factor, made before x comes
        // in; columns 8 and 9 go through solve as (alpha · x) · (1 / diagonal), which rounds
        // differently.
        if (me.kind == matrix_kind::diagonal && is_row_major && c < 8) {
          for (int64_t i = 0; i < n; ++i) {
            T diagonal = 0;
            for (auto [j, v] : m.rows[i]) diagonal = i == j ? v : diagonal;
            want[i] *= alpha<T> * (1 / diagonal);
          }
        } else {
          solve(me, m, by, want);
        }
        ASSERT_TRUE(same_bits(x, want)) << "column " << c << (memory_is_short ? ", memory is short" : "");
      }
    }
  });
}

#define CHECK_SOLVE(T, name) CHECK(check_solve<T>, name, __svout_seq)
#define CHECK_SOLVE_MANY(T, name) CHECK(check_solve_many<T>, name, __smout_par)

TEST(csr_bits, solves) {
  ZELK_CSR_REAL_SOLVES(CHECK_SOLVE)
  ZELK_CSR_REAL_SOLVES(CHECK_SOLVE_MANY)
}

} // namespace zelk::ZELK_WIDTH::test

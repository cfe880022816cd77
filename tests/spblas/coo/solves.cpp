// Solves with triangles and diagonals of coordinate matrices, to the last bit, with memory and without.
#include <gtest/gtest.h>

#include "core/zelk_core_settings.h"
#include "rounding/orders.h"
#include "tests/spblas/coo/model.h"
#include "tests/spblas/quotients.h"
#include "tests/support/sums.h"
#include "zelk_avx2/spblas_coo.h"

namespace zelk::ZELK_WIDTH::test {

// Checks solving kernels against a plain model that repeats their roundings. For every case check
// makes a list of entries and a right-hand side, lets solve_triangle or solve_diagonal work out
// the wanted x, and calls the kernel through a lambda that knows its arguments. The same input
// runs again with one allocation after another refused, since the model expects other last bits
// from some kernels that are short of memory. Two further tests have answers known beforehand: a
// very long row, and divisors near the ends of the exponent range.
template <class T> using one_kernel = void(*) ZELK_COO_SVOUT_ARGS(index_t, T);
template <class T> using many_kernel = void(*) ZELK_COO_SMOUT_ARGS(index_t, T);

static constexpr index_t order = 42;

static bool is_strict(member me, int64_t i, int64_t j) { return me.is_lower() ? j < i : j > i; }

// Rows of all lengths around the edges of groups. Diagonals come twice, some are missing, and what isn't used is NaN:
// the other triangle, ones that are taken for granted, and entries outside the matrix.
template <class T> static entry_list<T> entries_of(member me, bool in_rows, bool has_gaps) {
  random_source random(order);
  const auto some = [&](double scale, double from) { return make<T>([&] { return from + scale * random.rough(); }); };
  const T nan = nans<T>(1)[0];
  const int lengths[] = {0, 1, 2, 3, 4, 5, 15, 16, 17, 21, 33, 7, 12};
  entry_list<T> all;
  for (int64_t i = 0; i < order; ++i) {
    // Row 5 of a lower triangle has 5 columns inside and 36 outside, that of an upper one 36
    // inside and 5 outside.
    const int64_t inside = me.is_lower() ? i : order - 1 - i, outside = order - 1 - inside;
    entry_list<T> row;
    for (int k = 0; k < lengths[i % std::size(lengths)] && inside; ++k) {
      const int64_t distance = 1 + random.below(inside);
      const bool counts = me.kind != matrix_kind::diagonal;
      row.push_back({i, me.is_lower() ? i - distance : i + distance, counts ? some(0.1, 0) : nan});
    }
    if (outside) row.push_back({i, me.is_lower() ? order - 1 : 0, nan});
    // Lies on the triangle's own side, so comparing column and row alone would take it in; only a
    // check of the range keeps this NaN out of x.
    row.push_back({i, me.is_lower() ? -1 : order, nan});
    for (int k = 0; k < 2 && !(has_gaps && (i == 2 || i == order - 1)); ++k)
      row.push_back({i, i, me.is_unit() ? nan : some(0.5, 1.5)});
    for (size_t k = row.size(); k > 1; --k) std::swap(row[k - 1], row[random.below(k)]);
    all.insert(all.end(), row.begin(), row.end());
  }
  all.insert(all.begin(), {-1, -1, nan});
  all.push_back({order, order, nan});
  for (size_t k = all.size(); k > 1 && !in_rows; --k) std::swap(all[k - 1], all[random.below(k)]);
  return all;
}

// ---- the model ----

enum class sums { with_rows, by_fused_steps, by_split_singles };

// s + a·x, or s + conj(a)·x.
template <class T> static T add_term(sums how, T s, T a, T x, bool conjugated, bool rounded) {
  if constexpr (!is_complex<T>) {
    return rounded ? s + a * x : std::fma(a, x, s);
  } else {
    // The part whose two products are added goes onto the sum product by product; the part whose
    // products are subtracted is made on its own and then added. Conjugating a swaps the two
    // parts, and rounded touches just the one that goes step by step.
    if (is_z<T> && how == sums::with_rows) {
      if (conjugated)
        return {rounded ? (s.re + a.re * x.re) + a.im * x.im : std::fma(x.im, a.im, std::fma(x.re, a.re, s.re)),
                s.im + std::fma(x.im, a.re, -(x.re * a.im))};
      return {s.re + std::fma(x.re, a.re, -(a.im * x.im)),
              rounded ? (s.im + a.im * x.re) + a.re * x.im : std::fma(x.im, a.re, std::fma(x.re, a.im, s.im))};
    }
    // Each part fuses one product and rounds the other: the one with x.re is fused as a stands,
    // the one with x.im when a is conjugated.
    if (how == sums::by_split_singles && rounded) {
      if (conjugated) return {std::fma(x.im, a.im, s.re + a.re * x.re), std::fma(x.im, a.re, s.im - a.im * x.re)};
      return {std::fma(x.re, a.re, s.re) - x.im * a.im, std::fma(x.re, a.im, s.im) + x.im * a.re};
    }
    if (conjugated) a.im = -a.im;
    return {std::fma(-a.im, x.im, std::fma(x.re, a.re, s.re)), std::fma(x.im, a.re, std::fma(x.re, a.im, s.im))};
  }
}

template <class T> static row_sum order_without_memory(member me, bool is_vector) {
  const bool is_unit = me.is_unit();
  if (is_c<T>) return is_unit ? by_8 : one_by_one;
  if (is_z<T>) return is_unit ? row_sum{{{4, 4}}, rounded_rest} : by_4;
  if (std::is_same_v<T, double>) return by_8;
  if (is_vector) return {{{16, 16}}};
  return is_unit && (me.base || me.is_lower()) ? by_16_4 : by_8;
}

// Takes rows in the order in which their x become known: 0 to 41 for a lower triangle, 41 to 0 for
// an upper one. Each row scans the whole list, so entries may come in any order. x is the
// right-hand side on entry and the solution on return.
template <class T>
static void solve_triangle(member me, const entry_list<T> &all, std::vector<T> &x, bool has_memory, bool is_vector) {
  const bool conjugated = me.is_conjugated();
  for (int64_t k = 0; k < order; ++k) {
    const int64_t i = me.is_lower() ? k : order - 1 - k;
    entry_list<T> row; // without memory every entry has its place
    T diagonal{};
    for (const auto &e : all) {
      const bool counts = e.row == i && is_strict(me, i, e.column) && e.column >= 0 && e.column < order;
      // With memory p counts the row's own strict entries. Without it p is the place in the whole
      // list, and what doesn't count leaves a blank with row -1. An entry at place 20 that is
      // third in its row is added as p = 2 or as p = 20, which can put it in another group.
      if (counts || !has_memory) row.push_back(counts ? e : entry<T>{-1, 0, T{}});
      // Of two entries on the diagonal the later one is the divisor. With none it stays zero, and
      // the infinities or NaNs go on into rows that use this x.
      if (e.row == i && e.column == i) diagonal = e.value;
    }
    const row_sum with_rows = !is_complex<T> ? running
                              : is_z<T>      ? quarters_16_4
                                             : row_sum{{{16, 16, false, meeting::neighbours}, {0, 4}}};
    const sums steps = has_memory                ? sums::with_rows
                       : is_z<T> && me.is_unit() ? sums::by_split_singles
                                                 : sums::by_fused_steps;
    const auto add = [&](T &sum, int64_t p, bool rounded) {
      if (row[p].row == i) sum = add_term(steps, sum, row[p].value, x[row[p].column], conjugated, rounded);
    };
    const T sum = add_up<T>(has_memory ? with_rows : order_without_memory<T>(me, is_vector), row.size(), add);
    // Taken off in one step: subtracting term by term from x[i] would round at other places.
    x[i] = sum_of(x[i], zelk::test::negated(sum));
    if (!me.is_unit()) x[i] = divided(x[i], diagonal, conjugated, is_z<T>);
  }
}

// Entries on the diagonal are added up here, where solve_triangle takes the last: of 1.5 and then
// 1.75 the divisor is 3.25, not 1.75.
template <class T>
static void solve_diagonal(member me, const entry_list<T> &all, std::vector<T> &x, bool has_memory, bool is_vector) {
  for (int64_t i = 0; i < order; ++i) {
    T sum{};
    for (const auto &e : all) {
      if (e.row == i && e.column == i) sum = sum_of(sum, e.value);
    }
    const bool by_reciprocal = is_z<T> || !is_vector || (is_complex<T> && has_memory);
    x[i] = divided(x[i], sum, me.is_conjugated(), by_reciprocal);
    // 42 / 4 * 4 is 40, so a zero divisor gives NaN in rows 0 to 39. Of the two gaps row 2 is
    // among them, while row 41 keeps the plain quotient.
    const bool is_estimated = std::is_same_v<T, float> && is_vector && has_memory && i < order / 4 * 4;
    if (is_estimated && is_zero(sum)) x[i] = nans<T>(1)[0];
  }
}

// call(entries, x) solves for the vector x, or for two columns that are both x.
template <class T, class Call> static void check(member me, bool is_vector, const Call &call) {
  for (const bool in_rows : {true, false}) {
    for (const bool has_gaps : {false, true}) {
      const entry_list<T> all = entries_of<T>(me, in_rows, has_gaps);
      const std::vector<T> start = rough_numbers<T>(order, 5);
      for (const int failing : {-1, 0, 1, 2}) { // the allocation that is refused; there may be fewer
        SCOPED_TRACE(testing::Message() << (in_rows ? "in rows" : "shuffled") << (has_gaps ? ", with gaps" : "")
                                        << ", refusing " << failing);
        const bool is_diagonal = me.kind == matrix_kind::diagonal;
        // Entries in rows are expected to give a triangle the same bits whatever is refused.
        // Shuffled ones lose them when allocation 0 or 1 fails, and diagonals when 0 does, in
        // either order.
        const bool has_memory = failing < 0 || (is_diagonal ? failing > 0 : in_rows || failing > 1);
        std::vector<T> want = start;
        (is_diagonal ? solve_diagonal<T> : solve_triangle<T>)(me, all, want, has_memory, is_vector);
        const int64_t blocks = zelk_core_live_blocks();
        zelk_core_fail_allocation(failing);
        const std::vector<T> got = call(all, start);
        // Taken back before the assertions, since a failing ASSERT returns at once and would leave
        // the refusal in force.
        zelk_core_fail_allocation(-1);
        ASSERT_EQ(zelk_core_live_blocks(), blocks);
        ASSERT_TRUE(same_numbers(got, want));
      }
    }
  }
}

template <class T> static void check_one(member me, one_kernel<T> kernel) {
  check<T>(me, true, [=](const entry_list<T> &all, const std::vector<T> &start) {
    const stored_entries<T> a(all, me.base);
    const index_t count = all.size();
    guarded<T> x(start, 1);
    kernel(&order, nullptr, nullptr, a.values, a.rows, a.columns, &count, nullptr, x);
    return x.values();
  });
  // An empty system comes with null arrays, so the kernel has to return before it reads an entry
  // or x.
  const index_t none = 0;
  kernel(&none, nullptr, nullptr, nullptr, nullptr, nullptr, &none, nullptr, nullptr);
}

template <class T> static void check_many(member me, many_kernel<T> kernel) {
  check<T>(me, false, [=](const entry_list<T> &all, const std::vector<T> &start) {
    const stored_entries<T> a(all, me.base);
    // Columns 2 to 6 of seven.
    const bool by_rows = me.layout == layout::row_major;
    // first and last count from 1 and are both included, so the loops run over j = 1 to 5. ld is
    // one more than needed, 8 by rows or 43 by columns, which leaves padding to be watched as
    // well.
    const index_t count = all.size(), first = 2, last = 6, columns = 7, ld = by_rows ? columns + 1 : order + 1;
    const auto at = [=](int64_t i, int64_t j) { return by_rows ? i * ld + j : j * ld + i; };
    const T untouched = zelk::test::number<T>(77);
    std::vector<T> b(ld * (by_rows ? order : columns), untouched);
    for (int64_t i = 0; i < order; ++i) {
      for (int64_t j = first - 1; j < last; ++j) b[at(i, j)] = start[i];
    }
    guarded<T> out(b, 1);
    kernel(&first, &last, &order, nullptr, nullptr, a.values, a.rows, a.columns, &count, out, &ld);
    const std::vector<T> got = out.values();
    std::vector<T> x(order);
    // Takes the last column as the answer and writes it into all five. Comparing the whole array
    // then shows that the five agree and that all else is as before.
    for (int64_t i = 0; i < order; ++i) x[i] = got[at(i, last - 1)];
    for (int64_t i = 0; i < order; ++i) {
      for (int64_t j = first - 1; j < last; ++j) b[at(i, j)] = x[i];
    }
    EXPECT_TRUE(same_numbers(got, b)) << "columns differ, or others were touched";
    return x;
  });
}

#define CHECK_ONE(T, name)                                                                                             \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_one<T>(member_named(#name), ZELK_SPBLAS(name##__svout_seq));                                                 \
  }
#define CHECK_MANY(T, name)                                                                                            \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_many<T>(member_named(#name), ZELK_SPBLAS(name##__smout_par));                                                \
  }
TEST(coo_solves, one) { ZELK_COO_SOLVES(CHECK_ONE); }
TEST(coo_solves, many) { ZELK_COO_SOLVES_FOR_MANY(CHECK_MANY); }

// A row that is too long for what is kept at hand. It takes memory, which may be refused.
TEST(coo_solves, long_rows) {
  const index_t m = 2, count = 1002;
  std::vector<double> values(count, 0.001);
  std::vector<index_t> rows(count, 2), columns(count, 1);
  // Counted from 1, the first row says x1 = 1 and the second 1000 · 0.001 · x1 + x2 = 2, so both
  // answers are 1.
  rows[0] = 1, values[0] = values[count - 1] = 1, columns[count - 1] = 2;
  for (const int failing : {-1, 0, 1, 2, 3}) {
    guarded<double> x(std::vector<double>{1, 2});
    const int64_t blocks = zelk_core_live_blocks();
    zelk_core_fail_allocation(failing);
    ZELK_SPBLAS(dcoo1ntlnf__svout_seq)
    (&m, nullptr, nullptr, values.data(), rows.data(), columns.data(), &count, nullptr, x);
    zelk_core_fail_allocation(-1);
    EXPECT_EQ(zelk_core_live_blocks(), blocks);
    EXPECT_EQ(x.values()[0], 1);
    EXPECT_NEAR(x.values()[1], 1, 1e-12) << failing;
  }
}

// Squares of divisors neither overflow nor vanish, and reciprocals don't either.
template <class T> static T quotient_of(one_kernel<T> kernel, T x, T d) {
  const index_t one = 1;
  kernel(&one, nullptr, nullptr, &d, &one, &one, &one, nullptr, &x);
  return x;
}
TEST(coo_solves, extreme_divisors) {
  using Z = zelk_complex_double;
  using C = zelk_complex_float;
  // The square of 2^600 is 2^1200, past the largest double near 2^1024, and 2^-1200 lies below the
  // smallest, 2^-1074.
  for (const auto kernel : {ZELK_SPBLAS(zcoo1nd_nf__svout_seq), ZELK_SPBLAS(zcoo1ntlnf__svout_seq)}) {
    EXPECT_TRUE(same_bits(quotient_of<Z>(kernel, {1, 0}, {0x1p600, 0}), Z{0x1p-600, 0}));
    EXPECT_TRUE(same_bits(quotient_of<Z>(kernel, {1, 0}, {0x1p-600, 0}), Z{0x1p600, 0}));
  }
  for (const auto kernel : {ZELK_SPBLAS(ccoo1nd_nf__svout_seq), ZELK_SPBLAS(ccoo1ntlnf__svout_seq)})
    EXPECT_TRUE(same_bits(quotient_of<C>(kernel, {1e30f, 1e30f}, {1e30f, 1e30f}), C{1, 0}));
  const auto kernel = ZELK_SPBLAS(scoo1nd_nf__svout_seq);
  EXPECT_EQ(quotient_of<float>(kernel, 0x1p127f, 0x1p127f), 1);
  // The reciprocal of 2^-149 would be 2^149 and overflow, but the quotient is 2^9 = 512.
  EXPECT_EQ(quotient_of<float>(kernel, 0x1p-140f, 0x1p-149f), 512);
}

} // namespace zelk::ZELK_WIDTH::test

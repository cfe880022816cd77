// Solves with CSR matrices: all members get the product of their matrix with a known solution.
#include <gtest/gtest.h>

#include <cfenv>
#include <limits>

#include "core/zelk_core_settings.h"
#include "tests/spblas/matrices.h"
#include "zelk_avx2/spblas.h"

namespace zelk::ZELK_WIDTH::test {

// Rows of 1 to 140 entries with powers of two on the diagonal: then every step of a solve for whole numbers is exact.
template <class T> sparse_matrix<T> draw_for(member m, bool sorted) {
  sparse_matrix<T> a = draw<T>({.rows = 150, .columns = 150, .most = 140, .base = m.base, .sorted = sorted}, 5);
  for (int64_t i = 0; i < a.rows; ++i) {
    for (int64_t p = a.pointers[i] - a.base; p < a.pointers[i + 1] - a.base; ++p)
      if (const double d = (1 << i % 3) * (i % 2 ? -1 : 1); a.indices[p] - a.base == i)
        a.values[p] = is_complex<T> && i % 5 < 2 ? number<T>(0, d) : number<T>(d, 0);
  }
  poison_unused(a, m);
  return a;
}

// A dense matrix of solutions or right-hand sides, `count` columns in the layout of the member. What lies between the
// columns, or rows, is NaN.
template <class T> struct block {
  int64_t rows, count, ld;
  bool row_major;
  std::vector<T> all;
  block(int64_t rows, int64_t count, bool row_major)
      : rows(rows), count(count), ld((row_major ? count : rows) + 2), row_major(row_major),
        all(nans<T>(ld * (row_major ? rows : count))) {}
  T &at(int64_t i, int64_t c) { return all[row_major ? i * ld + c : c * ld + i]; }
};

template <class T> struct system {
  sparse_matrix<T> a;
  block<T> solutions, sides;
};

// alpha is used by the diagonal kind only.
template <class T> system<T> system_for(member me, int64_t count, bool sorted, T alpha) {
  system<T> s{draw_for<T>(me, sorted),
              {150, count, me.layout == layout::row_major},
              {150, count, me.layout == layout::row_major}};
  const std::vector<T> matrix = meant(s.a, me);
  std::vector<T> x = whole_numbers<T>(150 * count, 3);
  for (T &value : x)
    value = make<T>([part = numbers_in<T>({value}), i = 0]() mutable {
      const auto number = part[i++];
      return number == 0 ? 5 : number; // no zeros, which would have two signs
    });
  for (int64_t c = 0; c < count; ++c) {
    for (int64_t i = 0; i < 150; ++i) {
      T side{};
      for (int64_t j = 0; j < 150; ++j) side = plus(side, times(matrix[i * 150 + j], x[c * 150 + j]));
      s.solutions.at(i, c) = me.kind == matrix_kind::diagonal ? times(x[c * 150 + i], alpha) : x[c * 150 + i];
      s.sides.at(i, c) = side;
    }
  }
  return s;
}

template <class T> void check_one(member me, void(*kernel) ZELK_SVOUT_SEQ_ARGS(index_t, T)) {
  const T alpha = is_complex<T> ? number<T>(0, 4) : number<T>(4, 0);
  system<T> s = system_for<T>(me, 1, false, alpha);
  const index_t n = 150;
  const csr_arrays<T> in(s.a);
  guarded<T> x(n);
  for (int64_t i = 0; i < n; ++i) x[i] = s.sides.at(i, 0);
  kernel(&n, &alpha, in.values, in.columns, in.begins, in.ends, x);
  const index_t nothing = 0; // then no array is read
  kernel(&nothing, &alpha, nullptr, nullptr, nullptr, nullptr, x);
  for (int64_t i = 0; i < n; ++i) ASSERT_TRUE(same_bits(x[i], s.solutions.at(i, 0))) << i;
}

template <class T> void check_many(member me, void(*kernel) ZELK_SMOUT_PAR_ARGS(index_t, T)) {
  const T alpha = is_complex<T> ? number<T>(0, 4) : number<T>(4, 0);
  const index_t n = 150, count = 15;
  const bool sorted = me.base == 1 && !me.is_transposed() && !me.is_lower();
  system<T> s = system_for<T>(me, count, sorted, alpha);
  const index_t ld = s.sides.ld;
  for (bool memory_is_short : {false, true}) {
    // The columns 2 to 15 in two calls; the first one stays as it is.
    // The second time everything lies at odd addresses, and the stored columns are shifted.
    const size_t odd_bytes = memory_is_short;
    const index_t shift = memory_is_short ? 3 : 0, coff = me.base ? -shift : shift;
    for (index_t &j : s.a.indices) j += shift;
    const csr_arrays<T> in(s.a, odd_bytes);
    guarded<T> b(s.sides.all, odd_bytes);
    zelk_core_refuse_allocations(memory_is_short);
    for (auto [first, last] : {std::pair<index_t, index_t>{2, 12}, {13, 12}, {13, 15}})
      kernel(&first, &last, &n, &count, &alpha, in.values, in.columns, in.begins, in.ends, b, &ld, &coff);
    zelk_core_refuse_allocations(false);
    block<T> expected = s.solutions;
    for (int64_t i = 0; i < n; ++i) expected.at(i, 0) = s.sides.at(i, 0);
    ASSERT_TRUE(same_bits(b.values(), expected.all)) << "memory is short: " << memory_is_short;
  }
  EXPECT_EQ(zelk_core_live_blocks(), 0);
}

#define CHECK(T, name)                                                                                                 \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_one<T>(member_named(#name), ZELK_SPBLAS(name##__svout_seq));                                                 \
    check_many<T>(member_named(#name), ZELK_SPBLAS(name##__smout_par));                                                \
  }
TEST(csr_solves, find_known_solutions) {
  ZELK_CSR_REAL_SOLVES(CHECK)
  ZELK_CSR_COMPLEX_SOLVES(CHECK)
}

// ---- rows without a diagonal, or with two ----

// Row 0 holds its diagonal twice, 2 and then 4, row 1 is empty: it ends before it begins. Positions begin far from 0.
template <class T> struct odd_rows {
  int base;
  index_t far = wide_index ? index_t(uint64_t(1) << 40) : 1 << 30;
  T values[2] = {number<T>(2, 0), number<T>(4, 0)};
  index_t columns[2] = {base, base}, begins[2] = {far, far + 4}, ends[2] = {far + 2, far + 3};
};

// The solution for two right-hand sides of 8.
template <class T> struct outcome { T first, second; };
template <class T> outcome<T> expected_outcome(member me, bool takes_last, bool skips_empty) {
  const T eight = number<T>(8, 0);
  if (me.is_unit()) return {eight, eight};
  const T first = number<T>(takes_last ? 2 : 4, 0);
  if constexpr (is_complex<T>)
    return {first, nans<T>(1)[0]};
  else
    return {first, skips_empty ? 8 : std::numeric_limits<T>::infinity()};
}
// Equal numbers, or both NaN.
template <class T> void expect_outcome(const T (&x)[2], const outcome<T> &want) {
  const auto got = numbers_in<T>({x[0], x[1]}), numbers = numbers_in<T>({want.first, want.second});
  for (size_t i = 0; i < got.size(); ++i) {
    if (numbers[i] == numbers[i])
      EXPECT_EQ(got[i], numbers[i]);
    else
      EXPECT_NE(got[i], got[i]);
  }
}

template <class T> void check_odd_rows(member me, void(*kernel) ZELK_SVOUT_SEQ_ARGS(index_t, T)) {
  const odd_rows<T> a{me.base};
  const index_t n = 2;
  const T one = number<T>(1, 0), eight = number<T>(8, 0);
  T x[2] = {eight, eight};
  const bool is_triangular = me.kind == matrix_kind::triangular;
  const bool takes_last = is_triangular && (!me.is_transposed() || (me.is_lower() && me.base == 1));
  const outcome<T> want = expected_outcome<T>(me, takes_last, me.is_transposed());
  kernel(&n, &one, a.values, a.columns, a.begins, a.ends, x);
  expect_outcome(x, want);
}

template <class T> void check_odd_rows(member me, void(*kernel) ZELK_SMOUT_PAR_ARGS(index_t, T)) {
  const bool substitutes = me.kind == matrix_kind::triangular && !me.is_transposed();
  if (substitutes && !me.is_lower() && me.base == 1) return; // needs one diagonal entry
  const odd_rows<T> a{me.base};
  const index_t n = 2, one = 1, none = 0;
  const T alpha = number<T>(1, 0), eight = number<T>(8, 0);
  T b[2] = {eight, eight};
  const outcome<T> want = expected_outcome<T>(me, substitutes && me.is_lower(), false);
  const index_t ld = me.layout == layout::row_major ? 1 : 2;
  kernel(&one, &one, &n, &one, &alpha, a.values, a.columns, a.begins, a.ends, b, &ld, &none);
  expect_outcome(b, want);
}

#define CHECK_ODD_ROWS(T, name)                                                                                        \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_odd_rows<T>(member_named(#name), ZELK_SPBLAS(name##__svout_seq));                                            \
    check_odd_rows<T>(member_named(#name), ZELK_SPBLAS(name##__smout_par));                                            \
  }
TEST(csr_solves, choose_among_diagonals){ZELK_CSR_REAL_SOLVES(CHECK_ODD_ROWS) ZELK_CSR_COMPLEX_SOLVES(CHECK_ODD_ROWS)}

// Ones are never divided by, and a row of sums that no memory can hold is done without.
TEST(csr_solves, unit_diagonals_and_absurd_widths) {
  const index_t one = 1, zero = 0, columns = std::numeric_limits<index_t>::max() / 2 + 1, begin = 0, end = 0;
  const float alpha = 1;
  for (const auto solve : {ZELK_SPBLAS(scsr0ntuuc__smout_par), ZELK_SPBLAS(scsr0ntluc__smout_par)}) {
    float b = 3;
    std::feclearexcept(FE_ALL_EXCEPT);
    solve(&one, &one, &one, &columns, &alpha, nullptr, nullptr, &begin, &end, &b, &one, &zero);
    EXPECT_FALSE(std::fetestexcept(FE_DIVBYZERO));
    EXPECT_EQ(b, 3);
  }
}

} // namespace zelk::ZELK_WIDTH::test

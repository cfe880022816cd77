// Gauss-Seidel sweeps over block matrices, and division by their diagonal.
#include <gtest/gtest.h>

#include "tests/spblas/bsr/blocks.h"
#include "tests/spblas/bsr/model.h"
#include "zelk_avx2/spblas_bsr.h"

namespace zelk::ZELK_WIDTH::test {

// by_columns takes entry (i, j) of the system from place (j, i) of the matrix, so the transposed
// matrix is solved; conjugates also flips the imaginary parts.
struct way {
  bool by_columns, conjugates;
};

// By which quotients stay exact.
template <class T> T exact_divisor(int64_t i) {
  // The squared moduli of 1 + i and 2i are 2 and 4, powers of two, so dividing by them is as exact
  // for small whole numbers as dividing by 1, 2 or -2.
  const double re[] = {1, 2, -2, 1, 0}, im[] = {0, 0, 0, 1, 2};
  return is_complex<T> ? number<T>(re[i % 5], im[i % 5]) : number<T>(re[i % 3]);
}

// Where vectors lie: an element between two columns, or two vectors, belongs to nobody.
template <class T> struct placed_vectors {
  // With base 0 the vectors lie side by side, with base 1 one after another. For order 4 and two
  // vectors, base 0 gives ld 3, a free place 2 and room for 10; base 1 gives ld 5, a free place 4
  // and room for 9. A single vector has no gaps.
  int base;
  int64_t order, count, ld;
  placed_vectors(int base, int64_t order, int64_t count)
      : base(base), order(order), count(count), ld(count == 1 ? 1 : (base ? order : count) + 1) {}
  int64_t at(int64_t i, int64_t v) const { return count == 1 ? i : base ? v * ld + i : i * ld + v; }
  int64_t room() const { return at(order - 1, count - 1) + 1; }
};

// Multiplies a known solution of whole numbers by the triangle to get the right-hand side, and
// expects the sweep to bring the solution back exactly. Forward uses the lower triangle of the
// system, backward the upper one. Entries the sweep must not use are NaN, so that using one spoils
// the result.
template <class T> void check_sweep(int base, void(*kernel) ZELK_BSR_GAUSS_ARGS(index_t, T), way how) {
  for (int64_t size : {1, 3, 5, 7, 8, 65}) {
    for (int choice = 0; choice < 4; ++choice) {
      for (int64_t vectors : {1, 6, int(32 / sizeof(T))}) { // the last ones fill a register
        SCOPED_TRACE(testing::Message() << size << " " << choice << " " << vectors);
        // The four choices cover both directions with both kinds of diagonal: 1 is forward with
        // ones assumed on the diagonal, 2 is backward with division.
        const index_t forward = choice % 2, nonunit = choice / 2, rows = 4, count = vectors, lb = size, shift = 2;
        stored_blocks<T> a = draw_blocks<T>({rows, size, base, shift, false, true});
        const placed_vectors<T> place(base, a.order(), vectors);
        const std::vector<T> solution = whole_numbers<T>(a.order() * vectors, 2);
        // The gaps between vectors hold 77 in `want` too, so a write there fails the comparison.
        std::vector<T> x(place.room(), number<T>(77)), want = x;
        for (int64_t i = 0; i < a.order(); ++i) {
          for (int64_t v = 0; v < vectors; ++v)
            want[place.at(i, v)] = x[place.at(i, v)] = solution[i * vectors + v]; // with a diagonal of ones
        }
        a.for_entries([&](int64_t i, int64_t j, T &value) {
          // The swap comes first, so that triangle and diagonal below are those of the system, not
          // of the storage.
          if (how.by_columns) std::swap(i, j);
          if (i == j && nonunit) value = exact_divisor<T>(i);
          if (forward ? j > i : j < i) value = nans<T>(1)[0];
          if (i == j && !nonunit) value = nans<T>(1)[0];
          if (i == j ? !nonunit : forward ? j > i : j < i) return;
          const T entry = how.conjugates ? conjugate(value) : value;
          for (int64_t v = 0; v < vectors; ++v) {
            T &to = x[place.at(i, v)];
            const T by = solution[j * vectors + v];
            // x already holds the solution once, for a diagonal of ones, so a diagonal entry
            // counts one less: entry 2 and solution 3 add (2 - 1)·3 to 3, which makes 6.
            to = sum_of(to, product_of(i == j ? sum_of(entry, number<T>(-1)) : entry, by));
          }
        });
        const guarded<T> values(a.values, 1);
        guarded<T> result(x, 1);
        const guarded<index_t> columns(a.columns), begins(a.begins, 1), ends(a.ends);
        const index_t ld = place.ld;
        kernel(&forward, &nonunit, &rows, &count, &lb, values, columns, begins, ends, result,
               vectors == 1 ? nullptr : &ld, &shift);
        EXPECT_EQ(numbers_in(result.values()), numbers_in(want));
      }
    }
  }
}

// Two block rows with all their blocks, rough numbers. With base 0 several vectors are rounded in a way of their own.
template <class T>
void check_sweep_bits(int base, void(*kernel) ZELK_BSR_GAUSS_ARGS(index_t, T), way how, int64_t vectors) {
  constexpr bool is_s = std::is_same_v<T, float>;
  const bool side_by_side = vectors > 1 && base == 0;
  // The four blocks lie in the order (0, 0), (0, 1), (1, 0), (1, 1). The columns count from base,
  // begins and ends from 0 in either case.
  const index_t rows = 2, one = 1, none = 0, begins[] = {0, 2}, ends[] = {2, 4},
                columns[] = {index_t(base), index_t(base + 1), index_t(base), index_t(base + 1)};
  for (int64_t size : {1, 2, 3, 4, 5, 6, 8, 9, 11, 17, 35, 70}) {
    for (const index_t forward : {0, 1}) {
      SCOPED_TRACE(testing::Message() << size << (forward ? " forward" : " backward"));
      std::vector<T> values = rough_numbers<T>(4 * size * size, 1);
      // Blocks lie by columns for base 1 and by rows for base 0, and a transposed system turns
      // this round. With size 3 and base 0, entry (1, 0, 2, 1) is at (2·3 + 2)·3 + 1 = 25 by rows
      // and at (1·3 + 1)·3 + 2 = 14 by columns.
      const bool column_major = (base == 1) != how.by_columns;
      const auto place = [&](int64_t i, int64_t j, int64_t r, int64_t c) {
        if (how.by_columns) std::swap(i, j);
        return ((2 * i + j) * size + (column_major ? c : r)) * size + (column_major ? r : c);
      };
      for (T &v : values) v = product_of(v, number<T>(0.25));
      for (int64_t i = 0; i < 2; ++i) {
        for (int64_t r = 0; r < size; ++r) {
          T &d = values[place(i, i, r, r)];
          d = sum_of(d, number<T>(2));
        }
      }
      const auto entry = [&](int64_t i, int64_t j, int64_t r, int64_t c) {
        const T a = values[place(i, j, r, c)];
        return how.conjugates ? conjugate(a) : a;
      };
      const placed_vectors<T> placed(base, 2 * size, vectors);
      std::vector<T> all = rough_numbers<T>(placed.room(), 2), x(2 * size), want = x;
      // With seven vectors the sizes above reach each of the places 0 to 6: 8 gives 1, 35 gives 0.
      const int64_t chosen = size % vectors; // this one is looked at
      // Copied before the call, because the kernel overwrites `all` with its results.
      for (int64_t i = 0; i < 2 * size; ++i) want[i] = all[placed.at(i, chosen)];
      const index_t lb = size, count = vectors, ld = placed.ld;
      kernel(&forward, &one, &rows, &count, &lb, values.data(), columns, begins, ends, all.data(), &ld, &none);
      for (int64_t i = 0; i < 2 * size; ++i) x[i] = all[placed.at(i, chosen)];

      // Products inside a diagonal block, and all those by columns, are subtracted at once.
      const bool rounds = !is_complex<T> && !(how.by_columns && base == 0) && !side_by_side;
      const auto take = [&](T sum, T a, T by) {
        return rounds ? add_rounded(sum, negated(a), by) : add_fused(sum, negated(a), by);
      };
      // In this case the terms run from the last column down, which changes the roundings.
      const bool is_turned = how.by_columns && base == 0 && !forward;
      const row_sum of_lines = is_complex<T> ? (is_single<T> ? rounded_by_8 : rounded_by_4) : by_quarters<T>;
      // Row r needs the k elements found before it: columns 0 to r - 1 forward, r + 1 to the end
      // backward. With size 5, backward, k = 2 means row 2 with columns 3 and 4. Results replace
      // the right-hand side in `want`, so the order of the rows is fixed.
      const auto solve = [&](int64_t i) {
        for (int64_t k = 0; k < size; ++k) {
          const int64_t r = forward ? k : size - 1 - k, first = forward ? 0 : r + 1;
          T &sum = want[i * size + r];
          if (wide_index && !forward && !is_turned && !side_by_side) {
            const auto add = [&](T &s, int64_t n, bool rounded) {
              const T a = negated(entry(i, i, r, first + n)), by = want[i * size + first + n];
              s = rounded ? add_rounded(s, a, by) : add_fused(s, a, by);
            };
            const bool by_4 = is_complex<T> && !how.by_columns && base == 1;
            sum = add_up<T>(by_4 ? rounded_by_4 : of_lines, k, add, sum);
          } else {
            int64_t n = 0;
            // Only vectors side by side get here with this set, as the branch above takes the
            // other cases. Eight products are summed from 0 and added as one: k = 11 makes one
            // group and three single terms.
            const bool in_eights = wide_index && !forward && !how.by_columns && std::is_same_v<T, zelk_complex_float>;
            for (; in_eights && n + 8 <= k; n += 8) {
              T eight{};
              for (int64_t c = first + n; c < first + n + 8; ++c)
                eight = take(eight, entry(i, i, r, c), want[i * size + c]);
              sum = sum_of(sum, eight);
            }
            for (; n < k; ++n) {
              const int64_t c = is_turned ? size - 1 - n : first + n;
              sum = take(sum, entry(i, i, r, c), want[i * size + c]);
            }
          }
          const T d = entry(i, i, r, r);
          if constexpr (is_complex<T>) {
            using W = std::conditional_t<is_single<T>, double, long double>;
            // Both parts are computed in the wider type and rounded back to the type of T at the
            // end.
            const W re = d.re, im = d.im, q = 1 / (re * re + im * im), a = sum.re, b = sum.im;
            sum = {real_of<T>((a * re + b * im) * q), real_of<T>((b * re - a * im) * q)};
          } else {
            // A rounded reciprocal times the sum can differ from the quotient in the last bit, so
            // the two cases are kept apart.
            sum = side_by_side ? sum * (1 / d) : sum / d;
          }
        }
      };
      const auto update = [&](int64_t i, int64_t j) { // row i takes its products with block j away
        for (int64_t r = 0; r < size; ++r) {
          T &to = want[i * size + r];
          // These products are taken from the element one after another; in the other cases a line
          // is summed from 0 and subtracted whole.
          if (how.by_columns || side_by_side) {
            for (int64_t n = 0; n < size; ++n) {
              const int64_t c = is_turned ? size - 1 - n : n;
              to = take(to, entry(i, j, r, c), want[j * size + c]);
            }
            continue;
          }
          const auto add = [&](T &s, int64_t c, bool rounded) {
            const T a = entry(i, j, r, c), by = want[j * size + c];
            s = rounded ? add_rounded(s, a, by) : add_fused(s, a, by);
          };
          row_sum order = of_lines;
          if (base) order = is_complex<T> ? rounded_by_4 : is_s && !wide_index ? half_rounded_by_8 : folded_blocks<T>;
          T sum = add_up<T>(order, size, add, T{});
          // Size 5 replaces the sum above: products 0 and 2 meet, 1 and 3 meet, then the halves,
          // then the fifth. For a real T with base 1, a plain chain of five fused terms replaces
          // that again.
          if (size == 5) {
            T p[4];
            for (int c = 0; c < 4; ++c) p[c] = half_fused_product(want[j * size + c], entry(i, j, r, c));
            const T four = sum_of(sum_of(p[0], p[2]), sum_of(p[1], p[3])), a = entry(i, j, r, 4),
                    by = want[j * size + 4];
            sum = is_complex<T> && !is_single<T> ? test::add_half_fused(four, by, a) : add_fused(four, a, by);
            if (!is_complex<T> && base) {
              sum = {};
              for (int c = 0; c < 5; ++c) sum = add_fused(sum, entry(i, j, r, c), want[j * size + c]);
            }
          }
          to = sum_of(to, negated(sum));
        }
      };
      // A block row must be final before its products are taken from the other one. Of the two
      // blocks beside the diagonal, forward uses (1, 0) and backward (0, 1).
      const int64_t first = forward ? 0 : 1;
      solve(first);
      update(1 - first, first);
      solve(1 - first);
      EXPECT_TRUE(same_bits(x, want));
    }
  }
}

// The preprocessor splits `{false, false}` at its comma into two arguments, and __VA_ARGS__ joins
// them again. __VA_OPT__ leaves out the comma for checks that take just the base and the kernel.
#define CHECK(check, T, name, base, ...)                                                                               \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check<T>(base, ZELK_SPBLAS(name) __VA_OPT__(, ) __VA_ARGS__);                                                      \
  }
// Seven vectors are needed besides one, since base 0 then takes the roundings for vectors side by
// side.
#define CHECK_ROWS(T, name, base)                                                                                      \
  CHECK(check_sweep, T, name, base, {false, false})                                                                    \
  CHECK(check_sweep_bits, T, name, base, {false, false}, 1)                                                            \
  CHECK(check_sweep_bits, T, name, base, {false, false}, 7)
#define CHECK_COLUMNS(T, name, base)                                                                                   \
  CHECK(check_sweep, T, name, base, {true, false})                                                                     \
  CHECK(check_sweep_bits, T, name, base, {true, false}, 1)                                                             \
  CHECK(check_sweep_bits, T, name, base, {true, false}, 7)
#define CHECK_CONJUGATED(T, name, base)                                                                                \
  CHECK(check_sweep, T, name, base, {true, true})                                                                      \
  CHECK(check_sweep_bits, T, name, base, {true, true}, 1)                                                              \
  CHECK(check_sweep_bits, T, name, base, {true, true}, 7)

TEST(bsr_sweeps, all) {
  ZELK_BSR_ROW_SWEEPS(CHECK_ROWS)
  ZELK_BSR_COLUMN_SWEEPS(CHECK_COLUMNS)
  ZELK_BSR_CONJUGATED_SWEEPS(CHECK_CONJUGATED)
}

// Block rows 0 and 2 of 3 have no diagonal block, row 1 has nothing else. Nothing outside the arrays is looked at.
template <class T> void check_missing_diagonals(int base, void(*kernel) ZELK_BSR_GAUSS_ARGS(index_t, T), way how) {
  for (const index_t forward : {0, 1}) {
    const index_t rows = 3, size = 1, one = 1, none = 0;
    const guarded<index_t> columns(std::vector<index_t>{index_t(base + 1), index_t(base + 1), index_t(base + 1)}),
        begins({0, 1, 2}), ends({1, 2, 3});
    const guarded<T> values(std::vector<T>{number<T>(3), number<T>(2), number<T>(5)});
    guarded<T> x(std::vector<T>{number<T>(100), number<T>(8), number<T>(100)});
    kernel(&forward, &one, &rows, &one, &size, values, columns, begins, ends, x, nullptr, &none);
    // The middle is 4 in the end. By rows it goes to the others; by columns they go to it, before it is divided.
    std::vector<T> want{number<T>(100), number<T>(4), number<T>(100)};
    // By columns the middle is (8 - 3·100) / 2 = -146 forward and (8 - 5·100) / 2 = -246 backward.
    // By rows, forward makes the last 100 - 5·4 = 80, backward the first 100 - 3·4 = 88. Rows
    // without a diagonal block are not divided.
    if (how.by_columns)
      want[1] = number<T>((8 - (forward ? 300 : 500)) / 2.);
    else
      want[forward ? 2 : 0] = number<T>(forward ? 80 : 88);
    EXPECT_EQ(numbers_in(x.values()), numbers_in(want));
  }
}
#define CHECK_MISSING_ROWS(T, name, base) CHECK(check_missing_diagonals, T, name, base, {false, false})
#define CHECK_MISSING_COLUMNS(T, name, base) CHECK(check_missing_diagonals, T, name, base, {true, false})
TEST(bsr_sweeps, missing_diagonals) {
  ZELK_BSR_ROW_SWEEPS(CHECK_MISSING_ROWS)
  ZELK_BSR_COLUMN_SWEEPS(CHECK_MISSING_COLUMNS)
}

// ---- division ----

template <class T> void check_division(int base, void(*kernel) ZELK_BSR_INVDIAG_ARGS(index_t, T)) {
  for (int64_t size : {1, 4, 7}) {
    for (int64_t vectors : {1, 6}) {
      // With base 1 one vector is divided even where count is 6, and ld is null there too.
      const int64_t divided = base ? 1 : vectors;
      const index_t rows = 4, count = vectors, lb = size, shift = 1;
      stored_blocks<T> a = draw_blocks<T>({rows, size, base, shift}); // row 1 is empty
      const placed_vectors<T> place(base, a.order(), divided);
      std::vector<T> x(place.room(), number<T>(77)), want = x;
      const std::vector<T> quotients = whole_numbers<T>(place.room(), 2, 8);
      std::vector<bool> is_done(a.order());
      a.for_entries([&](int64_t i, int64_t j, T &value) {
        // The first diagonal block visited in a row gives the divisors. A repeated one turns to
        // NaN, like everything off the diagonal.
        value = i == j && !is_done[i] ? exact_divisor<T>(i) : nans<T>(1)[0];
        if (i != j || is_done[i]) return;
        is_done[i] = true;
        for (int64_t v = 0; v < divided; ++v) {
          want[place.at(i, v)] = quotients[place.at(i, v)];
          x[place.at(i, v)] = product_of(value, quotients[place.at(i, v)]);
        }
      });
      // For a single vector the elements of the empty row keep their 77. For several, 0 goes in
      // and NaN is expected.
      for (int64_t i = size; i < 2 * size; ++i) {
        for (int64_t v = 0; v < divided && divided > 1; ++v)
          x[place.at(i, v)] = {}, want[place.at(i, v)] = nans<T>(1)[0];
      }
      const guarded<T> values(a.values, 1);
      guarded<T> result(x, 1);
      const guarded<index_t> columns(a.columns), begins(a.begins, 1), ends(a.ends);
      const index_t ld = place.ld;
      kernel(&rows, &count, &lb, values, columns, begins, ends, result, divided == 1 ? nullptr : &ld, &shift);
      // NaN is unequal to itself, so comparing whole vectors would reject the NaN expected above;
      // the loop accepts NaN against NaN.
      const std::vector<real_of<T>> got = numbers_in(result.values()), expected = numbers_in(want);
      for (size_t i = 0; i < got.size(); ++i)
        EXPECT_TRUE(got[i] == expected[i] || (got[i] != got[i] && expected[i] != expected[i])) << i;
    }
  }
}
#define CHECK_DIVISION(T, name, base) CHECK(check_division, T, name, base)
TEST(bsr_sweeps, division){ZELK_BSR_DIAGONAL_QUOTIENTS(CHECK_DIVISION)}

// Quotients at the ends of the range: a reciprocal would be 0, or infinite.
TEST(bsr_sweeps, extreme_divisors) {
  const index_t one = 1, size = 2, none = 0, column = 0, begin = 0;
  // One block of 2 by 2, filled with d, divides two equal elements, and both results must have the
  // bits of `want`.
  const auto divide = [&](auto kernel, auto d, auto x, auto want) {
    const decltype(d) values[] = {d, d, d, d};
    decltype(x) result[] = {x, x};
    kernel(&one, &one, &size, values, &column, &begin, &one, result, nullptr, &none);
    for (auto r : result) EXPECT_TRUE(same_bits(r, want));
  };
  const auto s = ZELK_SPBLAS(sbsr_cspblas_invdiag);
  divide(s, 0.f, 1.f, std::numeric_limits<float>::infinity());
  // The reciprocal of 1e-39 would be 1e39, beyond the largest float of about 3.4e38.
  divide(s, 1e-39f, 1e-39f, 1.f);
  divide(s, 1.7e38f, 1.7e38f, 1.f);
  // The square of 1e200 exceeds the largest double, about 1.8e308, so a squared modulus in double
  // would be infinite.
  divide(ZELK_SPBLAS(zbsr_cspblas_invdiag), zelk_complex_double{1e200, 1e200}, zelk_complex_double{1e200, 1e200},
         zelk_complex_double{1, 0});
}

} // namespace zelk::ZELK_WIDTH::test

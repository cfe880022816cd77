// Solves of single rows to the last bit.
#include "rounding/orders.h"
#include "sparse/kernels.h"
#include "tests/sparse/matrices.h"
#include "tests/support/sums.h"

namespace zelk::test::ZELK_WIDTH {

// start less the products of a and y.
template <class T> static T subtract(T start, const std::vector<T> &a, const std::vector<T> &y) {
  const int64_t n = a.size();
  if constexpr (is_complex<T>) {
    const auto add = [&](T &sum, int64_t p, bool) {
      const T v = a[p], w = y[p];
      // This product is rounded by itself, and the other half of the imaginary part is then fused
      // with it. Swapping the two would change last bits.
      const auto cross = w.re * v.im;
      sum = {v.im * w.im - (w.re * v.re - sum.re), sum.im + std::fma(-w.im, v.re, -cross)};
    };
    return add_up<T>(by_4, n, add, start);
  } else if constexpr (sizeof(T) == 4) {
    return add_up<T>(
        rounded_by_8, n, [&](T &sum, int64_t p, bool) { sum = sum - y[p] * a[p]; }, start);
  } else {
    // Four products at a time are gathered in t, beginning with the second, and reach `start` as
    // one number. The rest is subtracted singly from the last entry back: of 7 entries, 0 to 3
    // form a group, then come 6, 5 and 4.
    int64_t p = 0;
    for (; p + 4 <= n; p += 4) {
      T t = y[p + 1] * a[p + 1];
      t = std::fma(y[p], a[p], t);
      t = std::fma(y[p + 2], a[p + 2], t);
      start = start + std::fma(-y[p + 3], a[p + 3], -t);
    }
    for (int64_t q = n - 1; q >= p; --q) start = std::fma(-y[q], a[q], start);
    return start;
  }
}

template <class T> static T divided(T s, T d, bool conjugated) {
  if constexpr (is_complex<T>) {
    using wide = std::conditional_t<sizeof(T) == 8, double, long double>;
    using R = real_of<T>;
    // Multiplies by the conjugate of d and divides by its squared size, in a wider type. For s = 5
    // and d = 1 + 2i the norm is 5 and the quotient 1 - 2i; conjugated it is 1 + 2i.
    const wide h = d.re, l = conjugated ? -d.im : d.im, re = s.re, im = s.im, norm = h * h + l * l;
    // Single precision divides both parts by the norm. The cases below multiply by its rounded
    // reciprocal instead, which can differ in the last bit.
    if (sizeof(T) == 8 && !conjugated) return {R((h * re + l * im) / norm), R((im * h - re * l) / norm)};
    const wide m = 1 / norm;
    return {R((h * re + l * im) * m), R((im * h - re * l) * m)};
  } else {
    return s / d;
  }
}

// A row in the middle of a matrix, `count` entries on the side that a kernel reads, and NaN wherever it must not look.
template <class T> static void check_row(bool lower, bool unit, bool stored, index_t count, index_t base, int odd) {
  const index_t i = 50, n = 100;
  const T nan = nans<T>(1)[0];
  const auto values = rough_numbers<T>(count, 3 + count), solved = rough_numbers<T>(count, 70 + count);
  const T alpha = rough_numbers<T>(1, 5)[0], right_side = rough_numbers<T>(1, 6)[0],
          diagonal = rough_numbers<T>(1, 7)[0];
  std::vector<T> a = {nan}, x(n, nan), y(n, nan);
  std::vector<index_t> columns = {0}, bounds(n, -1), order(n, -1), places(n, -1); // the first entry is another row's
  // Adds the entries left or right of the diagonal. The side that the kernel reads gets `count`
  // real values, the other one three NaNs. Columns are two apart, so the elements of y between
  // them stay NaN. Even 19 entries on the left end at column 46, before the diagonal at 50.
  const auto add_side = [&](bool left) {
    const bool used = left == lower;
    for (index_t k = 0; k < (used ? count : 3); ++k) {
      const index_t column = (left ? i - 40 : i + 1) + 2 * k;
      columns.push_back(column + base);
      a.push_back(used ? values[k] : nan);
      if (used) y[column] = solved[k];
    }
  };
  const index_t begin = a.size();
  add_side(true);
  // Counted from 0 whatever the base is, unlike columns and bounds. Without a stored diagonal this
  // is where the right side begins.
  places[i] = a.size();
  if (stored) {
    columns.push_back(i + base);
    a.push_back(unit ? nan : diagonal);
  }
  add_side(false);
  // A lower row needs its beginning and an upper one its end; the place of the diagonal gives the
  // other limit. A lower row with base 1 has the bound 2, as one foreign entry precedes it.
  bounds[i] = (lower ? begin : index_t(a.size())) + base;
  // The kernel is given position 7 and must find row 50 through the order; x and y are indexed by
  // the row itself.
  order[7] = i;
  x[i] = right_side;

  const guarded<T> a_array(a, odd), x_array(x, odd);
  const guarded<index_t> column_array(columns), bound_array(bounds), order_array(order), place_array(places);
  guarded<T> y_array(y, odd);
  const auto kernel = lower ? solve_kernels<T>::lower_row : solve_kernels<T>::upper_row;
  EXPECT_EQ(
      kernel(unit, 7, alpha, a_array, column_array, bound_array, order_array, place_array, x_array, y_array, base), 0);
  const T sum = subtract(half_fused_product(alpha, right_side), values, solved);
  y[i] = divided(sum, unit ? number<T>(1) : diagonal, false);
  // All of y is compared, so a write to any other row is noticed as well.
  EXPECT_TRUE(same_bits(y_array.values(), y)) << (lower ? "lower " : "upper ") << count << " entries, unit " << unit
                                              << " stored " << stored << " base " << base;
}

TEST(sparse_solve, rounds_rows_as_told) {
  for_each_type([]<class T>(T) {
    SCOPED_TRACE(testing::Message() << (is_complex<T> ? "complex " : "real ") << sizeof(T));
    for (bool lower : {true, false}) {
      // Up to 19 entries give groups of 4 and of 8 with every possible remainder.
      for (index_t count = 0; count <= 19; ++count) {
        for (index_t base : {0, 1}) {
          check_row<T>(lower, false, true, count, base, 0);
          check_row<T>(lower, true, true, count, base, 1);
          check_row<T>(lower, true, false, count, base, 0);
        }
      }
    }
  });
}

TEST(sparse_solve, divides_by_the_diagonal) {
  for_each_type([]<class T>(T) {
    const auto numbers = rough_numbers<T>(3, sizeof(T));
    const guarded<T> a(std::vector<T>{nans<T>(1)[0], numbers[0]}), x(std::vector<T>{nans<T>(1)[0], numbers[1]});
    const guarded<index_t> places(std::vector<index_t>{0, 1});
    for (bool unit : {false, true}) {
      for (bool conjugated : {false, true}) {
        // Both elements start as 7, so it shows whether the kernel wrote to the wrong one, or
        // wrote at all where it shouldn't.
        const T untouched = number<T>(7);
        guarded<T> y(std::vector<T>(2, untouched));
        const auto kernel = conjugated ? solve_kernels<T>::conjugated_diagonal : solve_kernels<T>::diagonal;
        EXPECT_EQ(kernel(unit, 1, numbers[2], a, nullptr, nullptr, places, x, y), 0);
        const T product = half_fused_product(numbers[2], numbers[1]);
        const T quotient = divided(product, unit ? number<T>(1) : numbers[0], conjugated);
        // Conjugation means nothing for real numbers, and that kernel must leave y as it was.
        const bool does_nothing = conjugated && !is_complex<T>;
        EXPECT_TRUE(same_bits(y.values(), {untouched, does_nothing ? untouched : quotient})) << unit << conjugated;
      }
    }
  });
  // No square overflows.
  const zelk_complex_double one = {1, 0}, huge = {1e200, 1e200};
  zelk_complex_double y;
  const index_t place = 0;
  // The square of 1e200 is beyond double, so a norm computed in that type would be infinite and
  // the quotient lost. Dividing a number by itself must give exactly 1.
  solve_kernels<zelk_complex_double>::diagonal(0, 0, one, &huge, nullptr, nullptr, &place, &huge, &y);
  EXPECT_EQ(y.re, 1);
  EXPECT_EQ(y.im, 0);
}

} // namespace zelk::test::ZELK_WIDTH

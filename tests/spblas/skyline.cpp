// Skylines, made by the conversion from compressed rows.
#include "zelk_avx2/spblas_skyline.h"

#include <gtest/gtest.h>

#include "spblas/axpy.h"
#include "tests/spblas/matrices.h"
#include "tests/support/dense_matrix.h"
#include "zelk_avx2/spblas_convert.h"

namespace zelk::ZELK_WIDTH::test {

// Runs the skyline kernels for all four element types and compares them with dense models.
// Products and solves take one triangle of a drawn matrix through skyline_of and work out the
// expected numbers from the dense form of the same matrix, with data that keep the arithmetic
// exact. The tests of extreme diagonals and of rounding write tiny skylines by hand instead, and
// the latter compares bits.
template <class T> struct kernels {
  void(*convert) ZELK_SPBLAS_SKYLINE_ARGS(index_t, T);
  void(*triangle) ZELK_SKYMMGK_ARGS(index_t, T);
  void(*symmetric) ZELK_SKYMMSK_ARGS(index_t, T);
  void(*skew) ZELK_SKYMMKK_ARGS(index_t, T);
  void(*solve) ZELK_SKYSVK_ARGS(index_t, T);
};
#define KERNELS(letter, T)                                                                                             \
  template <> const kernels<T> of<T>{ZELK_SPBLAS(zelk_internal_##letter##csrsky), ZELK_SPBLAS(letter##skymmgk),        \
                                     ZELK_SPBLAS(letter##skymmsk), ZELK_SPBLAS(letter##skymmkk),                       \
                                     ZELK_SPBLAS(letter##skysvk)};
template <class T> const kernels<T> of;
KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)

template <class T> struct stored_skyline {
  std::vector<T> values;
  std::vector<index_t> pointers;
};
template <class T> stored_skyline<T> skyline_of(sparse_matrix<T> a, bool is_upper, index_t base) {
  const index_t n = a.rows, job[] = {0, 0, base, is_upper, index_t(n * n), 0};
  // Room for n * n values is enough, as one triangle with its diagonal fills at most n * (n + 1) /
  // 2.
  stored_skyline<T> s{std::vector<T>(n * n), std::vector<index_t>(n + 1)};
  index_t info = 0;
  of<T>.convert(job, &n, a.values.data(), a.indices.data(), a.pointers.data(), s.values.data(), s.pointers.data(),
                &info);
  s.values.resize(s.pointers[n] - base);
  return s;
}

// Flags of which both or neither are zero go with rows.
static const std::pair<index_t, index_t> flags[] = {{0, 0}, {1, 2}, {0, 2}, {1, 0}};

template <class T> void check_products() {
  const index_t n = 23, columns = 3, ldb = n + 1, ldc = n + 2;
  const sparse_matrix<T> a = draw<T>({.rows = n, .columns = n, .most = 5}, 5);
  const std::vector<T> all = dense(a);
  const dense_matrix<T> b_part = [&] {
    dense_matrix<T> part(n, columns);
    part.elements = whole_numbers<T>(n * columns, 2);
    return part;
  }();
  // One NaN stays between columns and would show up in C if it were used; the array ends with the
  // last row of the last column.
  std::vector<T> b = nans<T>(ldb * columns - 1);
  for (int i = 0; i < n; ++i)
    for (int j = 0; j < columns; ++j) b[i + j * ldb] = b_part(i, j);
  const T alpha = number<T>(2, -1);
  for (auto [first, second] : flags) {
    for (index_t has_diagonal : {0, 2}) {
      // {0, 0} and {1, 2} give the lower triangle, {0, 2} and {1, 0} the upper one; second / 2
      // makes the base 0 or 1.
      const bool is_upper = (first == 0) != (second == 0);
      stored_skyline<T> s = skyline_of(a, is_upper, second / 2);
      // The diagonal is the last entry of its line. Where it is not to count it becomes NaN, so a
      // kernel that used it would spoil the result.
      for (int i = 0; i < n && !has_diagonal; ++i) s.values[s.pointers[i + 1] - s.pointers[0] - 1] = nans<T>(1)[0];
      const guarded<T> values(s.values, 1);
      const guarded<index_t> pointers(s.pointers, 1);
      const auto expect = [&](const char *what, const auto &matrix, const auto &multiply) {
        dense_matrix<T> m(n, n);
        for (int i = 0; i < n; ++i) {
          for (int j = 0; j < n; ++j) m(i, j) = product_of(alpha, matrix(i, j));
        }
        const dense_matrix<T> product = m * b_part;
        std::vector<T> want = whole_numbers<T>(ldc * columns - 2, 3);
        // c starts from the old values, so it is made before the loop below adds the product to
        // `want`. The elements between columns must keep their old numbers.
        guarded<T> c(want, 1);
        for (int i = 0; i < n; ++i) {
          for (int j = 0; j < columns; ++j) want[i + j * ldc] = sum_of(want[i + j * ldc], product(i, j));
        }
        multiply(guarded<T>(b, 1), c);
        EXPECT_EQ(numbers_in(c.values()), numbers_in(want)) << what << first << second << has_diagonal;
      };
      // The triangle's entry, and zero on the other side.
      const auto own = [&](int i, int j) {
        // The diagonal is asked for first, because j > i is false there and would count it as part
        // of the lower triangle.
        return i == j ? has_diagonal ? all[i * n + i] : T{} : (j > i) == is_upper ? all[i * n + j] : T{};
      };
      expect("triangle ", own, [&](const T *from, T *c) {
        of<T>.triangle(&first, nullptr, &n, &columns, &second, &has_diagonal, &alpha, values, pointers, from, &ldb, c,
                       &ldc);
      });
      // Off the diagonal one of the two is zero, so the sum mirrors the triangle; the diagonal is
      // taken once, not doubled.
      expect(
          "symmetric ", [&](int i, int j) { return i == j ? own(i, i) : sum_of(own(i, j), own(j, i)); },
          [&](const T *from, T *c) {
            of<T>.symmetric(nullptr, &n, &columns, &has_diagonal, &alpha, values, pointers, from, &ldb, c, &ldc);
          });
      // The stored side keeps its sign and the mirrored one is negated. The kernel is not told of
      // has_diagonal, so NaNs on the diagonal must not reach C.
      expect(
          "skew ", [&](int i, int j) { return i == j ? T{} : sum_of(own(i, j), negated(own(j, i))); },
          [&](const T *from, T *c) {
            of<T>.skew(&first, nullptr, &n, &columns, &second, &alpha, values, pointers, from, &ldb, c, &ldc);
          });
    }
  }
}
TEST(skyline, products_match_dense_ones) {
  for_each_type([]<class T>(T) { check_products<T>(); });
}

// Where the solution is known, and all quotients are exact.
template <class T> void check_solves() {
  const index_t n = 30;
  sparse_matrix<T> a = draw<T>({.rows = n, .columns = n, .most = 3}, 9);
  // Powers of two, the last one 2i for complex numbers, so that dividing small whole numbers by
  // them is exact.
  const T pivots[] = {number<T>(1), number<T>(-2), number<T>(0.5), number<T>(is_complex<T> ? 0 : 4, 2)};
  for (int i = 0; i < n; ++i) {
    for (index_t p = a.pointers[i]; p < a.pointers[i + 1]; ++p)
      if (a.indices[p] == i) a.values[p] = pivots[i % 4];
  }
  const std::vector<T> all = dense(a), solution = whole_numbers<T>(n, 2, 1);
  for (auto [first, second] : flags) {
    for (index_t has_diagonal : {0, 1}) {
      const bool is_upper = (first == 0) != (second == 0);
      const stored_skyline<T> s = skyline_of(a, is_upper, second / 2);
      std::vector<T> right(n);
      for (int i = 0; i < n; ++i) {
        // Without has_diagonal the solve must take the diagonal as one, though s still holds the
        // pivots.
        right[i] = has_diagonal ? product_of(all[i * n + i], solution[i]) : solution[i];
        for (int j = 0; j < n; ++j)
          if (j != i && (j > i) == is_upper) right[i] = sum_of(right[i], product_of(all[i * n + j], solution[j]));
      }
      guarded<T> x(right, 1);
      of<T>.solve(&first, nullptr, &second, &has_diagonal, &n, guarded<T>(s.values, 1), guarded<index_t>(s.pointers, 1),
                  x);
      EXPECT_EQ(numbers_in(x.values()), numbers_in(solution)) << first << second << has_diagonal;
    }
  }
}
TEST(skyline, solves_undo_products) {
  for_each_type([]<class T>(T) { check_solves<T>(); });
}

// Squares of the diagonal neither overflow nor vanish.
TEST(skyline, solves_with_extreme_diagonals) {
  const index_t n = 2, zero = 0, one = 1, pointers[] = {0, 1, 2};
  using T = zelk_complex_double;
  // |d|² would be 2^1401 for the first and 2^-1400 for the second, both out of range for double.
  // The quotients are 2 / (1 + i) = 1 - i and 1 + 2i.
  const T values[] = {{0x1p700, 0x1p700}, {0x1p-700, 0}};
  for (index_t flag : {0, 1}) {
    T x[] = {{0x1p701, 0}, {0x1p-700, 0x1p-699}};
    of<T>.solve(&flag, nullptr, &zero, &one, &n, values, pointers, x);
    EXPECT_EQ(numbers_in<T>({x[0], x[1]}), (std::vector<double>{1, -1, 1, 2}));
  }
}

// A line of two entries, the second on the diagonal: what is rounded on the way from its dot product to C, and before
// it is added as a column.
template <class T> void check_rounding() {
  const std::vector<T> v = rough_numbers<T>(3, 1), b = rough_numbers<T>(2, 2), old = rough_numbers<T>(2, 3);
  const index_t n = 2, one = 1, zero = 0, ld = 2, pointers[] = {0, 1, 3};
  const T alpha = rough_numbers<T>(1, 4)[0], minus = negated(alpha), none{};
  const auto dot = [&](T x, T y) { return add_half_fused(none, x, y); };
  const auto check = [&](const std::vector<T> &c, T first, T second) { EXPECT_TRUE(same_bits(c, {first, second})); };
  const T values[] = {none, v[0], none}; // only the entry beside the diagonal counts
  const T sum = dot(b[0], v[0]);
  // The columns of the core's update, which is tested elsewhere.
  const auto update = [&](T y, T scale) {
    const std::vector<T> x = {v[0]};
    std::vector<T> result = {y};
    axpy(index_t(1), scale, x.data(), result.data());
    return result[0];
  };
  std::vector<T> c = old;
  // Lower triangle: the line is row 1, so c[1] gets alpha times the dot product and c[0] stays.
  of<T>.triangle(&one, nullptr, &n, &one, &one, &zero, &alpha, values, pointers, b.data(), &ld, c.data(), &ld);
  check(c, old[0], add_half_fused(old[1], alpha, sum));
  c = old;
  // Upper triangle: the line is column 1, so alpha * b[1] is rounded first and then scales v[0]
  // into c[0].
  of<T>.triangle(&one, nullptr, &n, &one, &zero, &zero, &alpha, values, pointers, b.data(), &ld, c.data(), &ld);
  check(c, update(old[0], half_fused_product(alpha, b[1])), old[1]);
  c = old;
  // Both halves at once. The factors of the scale are swapped against the triangle's:
  // half_fused_product fuses the products of its first factor's real part, so for complex numbers
  // the order can change the last bit.
  of<T>.symmetric(nullptr, &n, &one, &zero, &alpha, values, pointers, b.data(), &ld, c.data(), &ld);
  check(c, update(old[0], half_fused_product(b[1], alpha)), add_half_fused(old[1], alpha, sum));
  c = old;
  of<T>.skew(&one, nullptr, &n, &one, &zero, &alpha, values, pointers, b.data(), &ld, c.data(), &ld);
  T scale = product_of(alpha, b[1]), joined = add_half_fused(old[1], sum, minus);
  if constexpr (is_complex<T>) { // minus times b, twice negated
    // The real part rounds alpha.re * b[1].re first and fuses the product of the imaginary parts,
    // the reverse of half_fused_product.
    scale = {std::fma(-alpha.im, b[1].im, alpha.re * b[1].re), std::fma(alpha.re, b[1].im, alpha.im * b[1].re)};
    // For double complex numbers the imaginary part of the product is rounded before the old value
    // is added; otherwise the old value enters the first fused step.
    if (std::is_same_v<T, zelk_complex_double>) joined.im = std::fma(minus.im, sum.re, minus.re * sum.im) + old[1].im;
  }
  check(c, update(old[0], scale), joined);
}
TEST(skyline, products_round_as_told) {
  for_each_type([]<class T>(T) { check_rounding<T>(); });
}

} // namespace zelk::ZELK_WIDTH::test

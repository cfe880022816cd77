// Solves with dense triangles to the last bit.
#include "rounding/products.h"
#include "sparse/kernels.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {

// y less a·x.
template <class T> static T take_away(T y, T a, T x, bool rounds_all) {
  // The order of roundings decides the last bit. For complex types the products with a.re are
  // rounded first; those with a.im are rounded as well if rounds_all is set, and otherwise fused
  // into the sum. Real types fuse in either case.
  if constexpr (is_complex<T>) {
    const auto re = a.re * x.re, im = a.re * x.im;
    if (rounds_all) return {y.re + (a.im * x.im - re), y.im - (a.im * x.re + im)};
    return {y.re + std::fma(a.im, x.im, -re), y.im + std::fma(-x.re, a.im, -im)};
  } else {
    return std::fma(-x, a, y);
  }
}

// Once y[i] is known, its multiple of column i is taken from the rows still to be solved, so the
// elements of a lie column by column. The diagonal of a isn't read; inverse replaces it.
template <class T> static std::vector<T> solve_by_columns(int n, bool lower, const std::vector<T> &a, std::vector<T> y,
                                                          const std::vector<T> &inverse) {
  const bool rounds = n == 8 && !lower && sizeof(T) == 16;
  for (int k = 0; k < n; ++k) {
    const int i = lower ? k : n - 1 - k;
    y[i] = rounds ? product_of(y[i], inverse[i]) : half_fused_product(inverse[i], y[i]);
    // Within the group of four rows that holds i, the products round separately. For i = 6 these
    // are rows 4 and 5, while rows 0 to 3 are fused.
    for (int j = lower ? i + 1 : 0; j < (lower ? n : i); ++j)
      y[j] = take_away(y[j], a[i * n + j], y[i], rounds && j >= i / 4 * 4);
  }
  return y;
}

// Real upper triangles of order 8, as they add up row by row.
template <class T>
static std::vector<T> solve_by_rows(const std::vector<T> &block, std::vector<T> x, const std::vector<T> &inverse) {
  const auto a = [&](int i, int k) { return block[k * 8 + i]; };
  x[7] = x[7] * inverse[7];
  x[6] = std::fma(-x[7], a(6, 7), x[6]) * inverse[6];
  x[5] = (x[5] + std::fma(-x[7], a(5, 7), -(x[6] * a(5, 6)))) * inverse[5];
  // t gathers the columns from 7 down to i + 2, and column i + 1 joins last with the opposite
  // sign. For i = 3 the order is 7, 6, 5, then 4; changing it would change the bits.
  for (int i = 4; i >= 0; --i) {
    T t = std::fma(x[7], a(i, 7), x[6] * a(i, 6));
    for (int k = 5; k >= i + 2; --k) t = std::fma(x[k], a(i, k), t);
    x[i] = (x[i] + std::fma(-x[i + 1], a(i, i + 1), -t)) * inverse[i];
  }
  return x;
}

template <class T> static std::vector<T> solve(int n, bool lower, const std::vector<T> &a, const std::vector<T> &x,
                                               const std::vector<T> &inverse) {
  if constexpr (!is_complex<T>) {
    // The kernels for real upper triangles of order 8 add in another order than the rest, so they
    // need their own model.
    if (n == 8 && !lower) return solve_by_rows(a, x, inverse);
  }
  return solve_by_columns(n, lower, a, x, inverse);
}

TEST(sparse_solve, solves_dense_triangles) {
  for_each_type([]<class T>(T) {
    using kernels = solve_kernels<T>;
    for (int n : {8, 64}) {
      for (bool lower : {true, false}) {
        const auto kernel = n == 8 ? (lower ? kernels::dense_lower_8 : kernels::dense_upper_8)
                                   : (lower ? kernels::dense_lower_64 : kernels::dense_upper_64);
        for (int seed = 1; seed <= 10; ++seed) {
          const auto right_side = rough_numbers<T>(n, seed), inverse = rough_numbers<T>(n, seed + 20);
          auto block = rough_numbers<T>(n * n, seed + 40);
          for (int i = 0; i < n; ++i) {
            for (int j = 0; j < n; ++j) {
              // NaN on the diagonal and in the other triangle would reach the result if a kernel
              // read them; the inverses come separately.
              if (i == j || (j < i) != lower) block[j * n + i] = nans<T>(1)[0];
            }
          }
          const auto wanted = solve(n, lower, block, right_side, inverse);
          const guarded<T> a(block, seed % 2), x(right_side, seed % 2), d(inverse, seed % 2);
          guarded<T> y(n, seed % 2), in_place(x);
          kernel(a, x, y, d);
          kernel(a, in_place, in_place, d);
          EXPECT_TRUE(same_bits(y.values(), wanted)) << "order " << n << " lower " << lower << " size " << sizeof(T);
          EXPECT_TRUE(same_bits(in_place.values(), wanted)) << "in place";
        }
      }
    }
  });
}

} // namespace zelk::test::ZELK_WIDTH

// Triangular solves: as the caller sees them, and to the last bit, a matrix at a time.
#include <algorithm>

#include "tests/compact/batches.h"

namespace zelk::test {

// Checks batched triangular solves in three ways. Whole-number systems built from a known solution
// must give it back; a scalar model, run on one matrix at a time, must agree to the last bit; and
// factors of 0, incomplete groups and unknown codes must leave, scale or clear the right-hand
// sides as expected. The first two tests share one enumeration of layouts, sides, triangles,
// transpositions and diagonals, and put NaNs where a solve has no business reading, so that a
// wrong read spreads into the result.
template <class T> using compact_solves = each_type<T>;
TYPED_TEST_SUITE(compact_solves, element_types);

// As the code below reads them: side 141 puts the coefficients left of the unknowns, uplo 121 is
// the upper triangle, transa 111 takes the matrix as stored, 112 exchanged, 113 exchanged and
// conjugated, and diag 132 takes the diagonal as ones.
struct kind {
  int32_t layout, side, uplo, transa, diag;
  bool left() const { return side == 141; }
};
template <class Check> static void for_each_kind(const Check &check) {
  for (int32_t layout : {101, 102}) {
    for (int32_t side : {141, 142}) {
      for (int32_t uplo : {121, 122}) {
        for (int32_t transa : {111, 112, 113}) {
          for (int32_t diag : {131, 132}) check(kind{layout, side, uplo, transa, diag});
        }
      }
    }
  }
}
static std::string name(const kind &x) { return told(x.layout, x.side, x.uplo, x.transa, x.diag); }

// What isn't to be read holds NaNs.
template <class T> static void hide_rest(const kind &x, compact_batch<T> &a) {
  const T nan = number<T>(NAN, NAN);
  for (int64_t t = 0; t < a.matrices(); ++t) {
    for (int64_t i = 0; i < a.rows; ++i) {
      for (int64_t j = 0; j < a.rows; ++j) {
        // A diagonal of ones is hidden as a whole; off the diagonal, uplo 121 hides the elements
        // with i > j and 122 those with i < j.
        if (i == j ? x.diag == 132 : (i < j) != (x.uplo == 121)) a.set(t, i, j, nan);
      }
    }
  }
}

// Whole numbers and diagonals of 1 and 2 in size: every way of computing gives the same.
TYPED_TEST(compact_solves, equations_hold) {
  using T = TypeParam;
  for_each_kind([](const kind &x) {
    const int64_t m = 5, n = 3, order = x.left() ? m : n;
    // Spreads three formats over the kinds: for uplo 121, transa 111 gives 232 % 3 = 1 and so 182,
    // 112 gives 183 and 113 gives 181.
    const int32_t format = 181 + (x.uplo + x.transa) % 3;
    const int64_t count = 2 * width_of<T>(format);
    compact_batch<T> a(x.layout, format, order, order, 1, count, 1, 2);
    const compact_batch<T> solution(x.layout, format, m, n, 2, count, 2, 3);
    compact_batch<T> b = solution;
    const T diagonals[] = {number<T>(1), number<T>(-2), is_complex<T> ? number<T>(0, 2) : number<T>(2)};
    for (int64_t t = 0; t < count; ++t) {
      for (int64_t i = 0; i < order; ++i) a.set(t, i, i, diagonals[(t + i) % 3]);
      // Element (i, j) of the matrix that is really applied: ones and zeros are filled in where
      // storage isn't to be read, and the triangle is tested after the exchange, on the stored
      // position.
      const auto op = [&](int64_t i, int64_t j) {
        if (i == j && x.diag == 132) return number<T>(1);
        if (x.transa != 111) std::swap(i, j);
        const T value = i == j || (i < j) == (x.uplo == 121) ? a.get(t, i, j) : number<T>(0);
        return x.transa == 113 ? conjugate(value) : value;
      };
      for (int64_t i = 0; i < m; ++i) {
        for (int64_t j = 0; j < n; ++j) {
          T sum = {};
          for (int64_t p = 0; p < order; ++p)
            sum = sum_of(sum, x.left() ? product_of(op(i, p), solution.get(t, p, j))
                                       : product_of(solution.get(t, i, p), op(p, j)));
          // Halved because the solve is called with a factor of 2: a sum of 6 is stored as 3 and
          // doubled back to 6 before solving.
          b.set(t, i, j, product_of(sum, number<T>(0.5)));
        }
      }
    }
    hide_rest(x, a);
    functions<T>::trsm(x.layout, x.side, x.uplo, x.transa, x.diag, m, n, number<T>(2), a.numbers, a.ld, b.numbers, b.ld,
                       format, count);
    for (int64_t t = 0; t < count; ++t) {
      for (int64_t i = 0; i < m; ++i) {
        for (int64_t j = 0; j < n; ++j) {
          const T got = b.get(t, i, j), want = solution.get(t, i, j);
          // Adding 0 turns -0 into +0, so the sign of a zero doesn't count in the comparison of
          // bits.
          ASSERT_TRUE(same_bits(sum_of(got, number<T>(0)), sum_of(want, number<T>(0)))) << name(x) << t << i << j;
        }
      }
    }
  });
}

// One matrix by columns: B takes its updates as they come, unknown after unknown.
template <class T> struct scalar_solve {
  bool left, lower, unit;
  int32_t transa;
  bool vectors;
  int64_t m, n;

  // Gives b - a * x, or b - conj(a) * x. The real form rounds once; the complex one finishes the
  // product first and rounds again when b is added.
  static T update(T b, T a, T x, bool conjugated) {
    if constexpr (!is_complex<T>)
      return std::fma(-x, a, b);
    else if (conjugated)
      return {b.re + std::fma(-a.im, x.im, -(a.re * x.re)), b.im + std::fma(a.im, x.re, -(a.re * x.im))};
    else
      return {b.re + std::fma(a.im, x.im, -(a.re * x.re)), b.im + std::fma(-a.re, x.im, -(a.im * x.re))};
  }
  T divided(T b, T d, bool odd_column) const {
    if constexpr (!is_complex<T>) {
      // Dividing rounds once, multiplying by the reciprocal twice: in double precision 49 / 49 is
      // 1, but 49 * (1 / 49) falls just short of it.
      return left && (vectors || odd_column) ? b / d : b * (1 / d);
    } else {
      const auto r = 1 / std::fma(d.im, d.im, d.re * d.re);
      const bool conjugated = transa == 113;
      if (left && conjugated) return {std::fma(d.re, b.re, -(d.im * b.im)) * r, std::fma(d.im, b.re, d.re * b.im) * r};
      if (left) return {std::fma(d.im, b.im, d.re * b.re) * r, std::fma(d.re, b.im, -(d.im * b.re)) * r};
      // From the right the reciprocal is rounded before it meets b, while from the left b is
      // multiplied first and scaled by r last. For d = 2i, r is 1/4 and c is -i/2.
      const T c = {d.re * r, (conjugated ? d.im : -d.im) * r};
      return {std::fma(b.re, c.re, -(b.im * c.im)), std::fma(c.re, b.im, b.re * c.im)};
    }
  }
  template <class A, class B> void run(const A &a, const B &b) const {
    // up means that unknown 0 stands alone in its equation and can be solved first. That holds for
    // a lower matrix on the left; on the right, a lower matrix leaves the last unknown alone
    // instead, and transposing turns either case round.
    const bool plain = transa == 111, up = left ? lower == plain : lower != plain;
    const int64_t order = left ? m : n, sides = left ? n : m;
    const auto x = [&](int64_t unknown, int64_t side) -> T & { return left ? b(unknown, side) : b(side, unknown); };
    const auto coefficient = [&](int64_t equation, int64_t unknown) {
      // A transposed matrix on the right is exchanged twice, so it is read like a plain one on the
      // left.
      return left == plain ? a(equation, unknown) : a(unknown, equation);
    };
    for (int64_t step = 0; step < order; ++step) {
      const int64_t i = up ? step : order - 1 - step;
      for (int64_t s = 0; s < sides; ++s) {
        if (!left && plain) { // gathers the solved columns in ascending order
          const int64_t begin = lower ? i + 1 : 0, end = lower ? order : i;
          for (int64_t p = begin; p < end;) {
            if (is_complex<T> || lower || !vectors) {
              x(i, s) = update(x(i, s), coefficient(i, p), x(p, s), false);
              ++p;
            } else if constexpr (!is_complex<T>) {
              // With 7 solved columns the chunks are 4, 2 and 1. Each sums its products from 0 and
              // changes x(i, s) by a single subtraction, so other chunk sizes would round
              // differently.
              const int64_t chunk = end - p >= 4 ? 4 : end - p >= 2 ? 2 : 1;
              T sum = 0;
              for (int64_t l = 0; l < chunk; ++l, ++p) sum = std::fma(x(p, s), coefficient(i, p), sum);
              x(i, s) = x(i, s) - sum;
            }
          }
        }
        if (!unit) x(i, s) = divided(x(i, s), a(i, i), s == sides - 1 && sides % 2 != 0);
        if (left || !plain) {
          // Takes the finished unknown out of the equations still to be solved, so it has to
          // follow the division. The plain right side skips this, having gathered its terms above.
          for (int64_t k = up ? i + 1 : 0; k < (up ? order : i); ++k)
            x(k, s) = update(x(k, s), coefficient(k, i), x(i, s), transa == 113);
        }
      }
    }
  }
};

TYPED_TEST(compact_solves, rounding) {
  using T = TypeParam;
  const int64_t shapes[][2] = {{1, 5}, {5, 1}, {6, 5}, {9, 6}};
  for_each_kind([&](const kind &x) {
    for (int32_t format : {0, 181, 182, 183}) {
      for (const auto &shape : shapes) {
        const int64_t m = shape[0], n = shape[1], width = width_of<T>(format);
        const int64_t groups = std::min(m, n) == 1 ? 7 : 2; // single sides run beside those of other groups
        const int64_t count = groups * width + (width > 1);
        const int64_t order = x.left() ? m : n;
        compact_batch<T> a(x.layout, format, order, order, 2, count, 1), got(x.layout, format, m, n, 1, count, 2);
        hide_rest(x, a);
        compact_batch<T> want = got;
        const bool exchanged = x.layout == 101;
        const T alpha = number<T>(0.7, m > 1 ? 0.4 : 0);
        // A matrix stored by rows is its transpose stored by columns, so side, triangle and sizes
        // are exchanged for the model while transa stays.
        const scalar_solve<T> model = {.left = x.left() != exchanged,
                                       .lower = (x.uplo == 122) != exchanged,
                                       .unit = x.diag == 132,
                                       .transa = x.transa,
                                       .vectors = format > 181,
                                       .m = exchanged ? n : m,
                                       .n = exchanged ? m : n};
        // The model stops at the whole groups. The matrix beyond them, number 8 where the width is
        // 4 and there are 2 groups, keeps its first numbers in want.
        for (int64_t t = 0; t < groups * width; ++t) {
          std::vector<T> b(m * n);
          const auto place = [&](int64_t i, int64_t j) -> T & { return b[exchanged ? j + i * m : i + j * m]; };
          for (int64_t i = 0; i < m; ++i) {
            for (int64_t j = 0; j < n; ++j) b[i + j * m] = half_fused_product(alpha, want.get(t, i, j));
          }
          model.run([&](int64_t i, int64_t j) { return exchanged ? a.get(t, j, i) : a.get(t, i, j); }, place);
          for (int64_t i = 0; i < m; ++i) {
            for (int64_t j = 0; j < n; ++j) want.set(t, i, j, b[i + j * m]);
          }
        }
        const int32_t code = exchanged || m % 2 ? x.layout : 0; // all but rows are columns
        functions<T>::trsm(code, x.side, x.uplo, x.transa, x.diag, m, n, alpha, a.numbers, a.ld, got.numbers, got.ld,
                           format, count);
        ASSERT_TRUE(got == want) << name(x) << told(format, m, n);
      }
    }
  });
}

TYPED_TEST(compact_solves, factors_of_0_and_unknown_codes) {
  using T = TypeParam;
  const T nan = number<T>(NAN, NAN);
  for (int32_t layout : layouts) {
    const int64_t width = width_of<T>(182);
    compact_batch<T> a(layout, 182, 2, 2, 0, width), got(layout, 182, 2, 2, 1, width), want = got;
    for (int64_t t = 0; t < width; ++t) {
      for (int64_t e = 0; e < 4; ++e) {
        a.set(t, e / 2, e % 2, nan);
        want.set(t, e / 2, e % 2, sum_of(want.get(t, e / 2, e % 2), want.get(t, e / 2, e % 2)));
      }
    }
    const auto solve = [&](int32_t transa, int32_t diag, T alpha, int64_t count) {
      functions<T>::trsm(layout, 141, 121, transa, diag, 2, 2, alpha, a.numbers, 2, got.numbers, 3, 182, count);
    };
    solve(111, 131, number<T>(0), width - 1); // not a whole group
    // An unknown transa is expected to leave B multiplied by alpha and unsolved, which is why want
    // holds doubled numbers; the NaNs in A must not get in.
    solve(114, 131, number<T>(2), width);
    EXPECT_TRUE(got == want);
    // A factor of 0 has to store zeros rather than multiply, since NaN * 0 would stay NaN.
    got.set(0, 1, 1, nan);
    solve(111, 0, number<T>(-0.0), width);
    for (int64_t t = 0; t < width; ++t) {
      for (int64_t e = 0; e < 4; ++e) want.set(t, e / 2, e % 2, number<T>(0));
    }
    EXPECT_TRUE(got == want);
  }
}

} // namespace zelk::test

// Solves without packed panels: the bits of both solvers against scalar substitution, and whole blocked solves.
#include "blas/gemm/solve/solve.h"

#include "rounding/quotients.h"
#include "tests/blas/gemm/in_place.h"

namespace zelk::test {

namespace {

// ---- the unblocked solver, element by element ----

// What a row has left behind the terms a(q)·b(q).
template <class R, class A, class B> R less_dot(R t, int64_t count, const A &a, const B &b, bool in_group) {
  const int w = 32 / sizeof(R);
  int64_t q = 0;
  if (in_group) {
    std::vector<R> sum(w);
    for (; q < count / w * w; ++q) sum[q % w] = std::fma(-a(q), b(q), sum[q % w]);
    // The test on q keeps t as it is when no register was filled: adding +0 would turn a -0 into
    // +0.
    if (q > 0) t = t + folded(sum);
    for (; q < count; ++q) t = std::fma(-a(q), b(q), t);
    return t;
  }
  // Outside a group, four registers are used. Doubles with count = 23 fuse 16 terms into them,
  // round terms 16 to 19 into `four`, which is then added to t, and subtract the last three one by
  // one.
  std::vector<R> sum(4 * w), four(4);
  for (; q < count / (4 * w) * (4 * w); ++q) sum[q % (4 * w)] = std::fma(-a(q), b(q), sum[q % (4 * w)]);
  for (int l = 0; l < w; ++l) sum[l] = (sum[l] + sum[w + l]) + (sum[2 * w + l] + sum[3 * w + l]);
  for (int l = 0; l < 4; ++l) four[l] = w == 4 ? sum[l] : sum[l] + sum[l + 4];
  for (; q < count / 4 * 4; ++q) four[q % 4] = four[q % 4] - a(q) * b(q);
  if (q > 0) t = t + folded(four);
  for (; q < count; ++q) t = t - a(q) * b(q);
  return t;
}

template <class R> void solve_plainly(const triangular_call<R> &x) {
  // The solve is in place: an entry of b is right-hand side until its step and solution
  // afterwards. From the left, a plain matrix pushes each found value into the rows still open,
  // and a transposed one gathers from the solved rows; from the right it is the other way round.
  const bool forward = x.solves_forward(), plain = x.plain();
  const auto b = [&](int64_t i, int64_t j) -> R & { return x.b[i + j * x.ldb]; };
  const auto a = [&](int64_t i, int64_t j) { return x.value(i, j); };
  const auto at = [&](int64_t step) { return forward ? step : x.order() - 1 - step; };
  for (int64_t j = 0; j < x.n && x.left; ++j) {
    const bool in_group = j < x.n / 8 * 8 && (x.upper || x.unit);
    // Pushing needs alpha in all rows first, because later rows are changed before their own step.
    // The gathering way applies it when the row is reached.
    if (plain)
      for (int64_t i = 0; i < x.m; ++i) b(i, j) = x.alpha * b(i, j);
    for (int64_t step = 0; step < x.m; ++step) {
      // Earlier steps have solved `step` rows starting at `first`: with m = 5, going backward,
      // step 2 has k = 2 and reads rows 3 and 4.
      const int64_t k = at(step), first = forward ? 0 : k + 1;
      if (!plain)
        b(k, j) = less_dot<R>(
            x.alpha * b(k, j), step, [&](int64_t q) { return a(k, first + q); },
            [&](int64_t q) { return b(first + q, j); }, in_group);
      if (!x.unit) b(k, j) = b(k, j) / a(k, k);
      for (int64_t next = step + 1; plain && next < x.m; ++next)
        b(at(next), j) = std::fma(-a(at(next), k), b(k, j), b(at(next), j));
    }
  }
  for (int64_t i = 0; i < x.m && !x.left; ++i) {
    for (int64_t step = 0; step < x.n; ++step) {
      const int64_t j = at(step);
      if (plain) {
        R t = x.alpha * b(i, j);
        int64_t k = forward ? 0 : j + 1;
        const int64_t end = forward ? j : x.n;
        // Only a backward solve takes groups of eight; a forward one fuses its terms singly in the
        // loop below.
        for (; !forward && end - k >= 8; k += 8) {
          const auto p = [&](int c) { return a(k + c, j) * b(i, k + c); };
          if (sizeof(R) == 8 && i >= x.m / 4 * 4) {
            std::vector<R> pair(4);
            for (int c = 0; c < 4; ++c) pair[c] = std::fma(a(k + c, j), b(i, k + c), p(c + 4));
            t = t - folded(pair);
          } else {
            // The chain starts from the rounded second product, then fuses the first and terms 2
            // to 7; t gets a single subtraction.
            R s = std::fma(a(k, j), b(i, k), p(1));
            for (int c = 2; c < 8; ++c) s = std::fma(a(k + c, j), b(i, k + c), s);
            t = t - s;
          }
        }
        for (; k < end; ++k) t = std::fma(-a(k, j), b(i, k), t);
        b(i, j) = x.unit ? t : t / a(j, j);
      } else {
        if (!x.unit) b(i, j) = b(i, j) / a(j, j);
        for (int64_t next = step + 1; next < x.n; ++next)
          b(i, at(next)) = std::fma(-a(j, at(next)), b(i, j), b(i, at(next)));
        // Alpha comes last: the loop above has to spread the unscaled value, since the columns it
        // changes are not scaled yet either.
        b(i, j) = x.alpha * b(i, j);
      }
    }
  }
}

using C = zelk_complex_float;
C fused_scale(C alpha, C b) {
  return {std::fma(b.re, alpha.re, -(b.im * alpha.im)), std::fma(alpha.re, b.im, b.re * alpha.im)};
}
C less_product(C t, C x, C v) {
  // Forms t - x * v, with -rest in place of t.re - x.re * v.re. For t.re = x.re = v.re = 1, rest
  // is +0 and -rest is -0, where a direct fma would give +0.
  float rest = std::fma(x.re, v.re, -t.re);
  asm("" : "+x"(rest)); // the compiler may form -rest at once, which changes the sign of a zero
  return {std::fma(v.im, x.im, -rest), t.im + std::fma(-x.re, v.im, -(v.re * x.im))};
}
C less_rounded(C t, C x, C v) { return {t.re - (x.re * v.re - x.im * v.im), t.im - (x.re * v.im + x.im * v.re)}; }
// b * conj(c) / |c|^2 in double, rounded to float at the end. Products of two floats are exact in
// double and cannot overflow there. (3 + i) / (1 + i) has re = 4, im = -2 and d = 2, which gives 2
// - i.
C over(C b, C c) {
  const double re = double(b.re) * c.re + double(b.im) * c.im, im = double(b.im) * c.re - double(b.re) * c.im;
  const double d = double(c.re) * c.re + double(c.im) * c.im;
  return {float(re / d), float(im / d)};
}

void solve_plainly(const triangular_call<C> &x) {
  const bool forward = x.solves_forward(), plain = x.plain(), conjugates = x.op == gemm_operation::conjugated;
  const auto b = [&](int64_t i, int64_t j) -> C & { return x.b[i + j * x.ldb]; };
  const auto a = [&](int64_t i, int64_t j) { return x.value(i, j); };
  const auto at = [&](int64_t step) { return forward ? step : x.order() - 1 - step; };
  // An alpha of 1 is not multiplied out, as 1 + 0i could change the sign of a zero.
  const auto scaled = [&](C v) { return equals(x.alpha, 1) ? v : fused_scale(x.alpha, v); };
  for (int64_t j = 0; j < x.n && x.left; ++j) {
    for (int64_t i = 0; plain && i < x.m; ++i) b(i, j) = scaled(b(i, j));
    for (int64_t step = 0; step < x.m; ++step) {
      const int64_t k = at(step), first = forward ? 0 : k + 1;
      if (!plain) {
        const C old = b(k, j);
        // How the scaled row is rounded depends on the form: a unit diagonal fuses throughout, a
        // conjugated forward solve just in row 0.
        const bool fused = x.unit || (conjugates && forward && k == 0);
        C t = fused ? fused_scale(x.alpha, old) : product_of(old, x.alpha);
        // -op(a)·b, with a as it is stored.
        const auto term = [&](int64_t q) -> C {
          // Column k of the stored matrix is row k of op(A). s is read without the conjugation
          // that a(k, first + q) has, and the signs below supply it.
          const C s = x.a[first + q + k * x.lda], v = b(first + q, j);
          if (conjugates) return {std::fma(-v.re, s.re, -(s.im * v.im)), std::fma(s.im, v.re, -(v.im * s.re))};
          return {std::fma(v.im, s.im, -(v.re * s.re)), std::fma(-s.im, v.re, -(s.re * v.im))};
        };
        std::vector<float> re(8), im(8);
        int64_t q = 0;
        // Eight sums run over whole eights of solved rows and are then folded onto t; 19 solved
        // rows leave three to go in one by one.
        for (; q < step / 8 * 8; ++q) re[q % 8] = re[q % 8] + term(q).re, im[q % 8] = im[q % 8] + term(q).im;
        if (q > 0) t = {t.re + folded(re), t.im + folded(im)};
        for (; q < step; ++q) t = x.unit ? sum_of(t, term(q)) : less_rounded(t, a(k, first + q), b(first + q, j));
        b(k, j) = t;
      }
      if (!x.unit) b(k, j) = over(b(k, j), a(k, k));
      for (int64_t next = step + 1; plain && next < x.m; ++next)
        b(at(next), j) = less_product(b(at(next), j), b(k, j), a(at(next), k));
    }
  }
  for (int64_t i = 0; i < x.m && !x.left; ++i) {
    const bool single = i >= x.m / 4 * 4;
    for (int64_t step = 0; step < x.n; ++step) {
      const int64_t j = at(step), end = forward ? j : x.n;
      if (!plain) {
        if (!x.unit) b(i, j) = over(b(i, j), a(j, j));
        // The columns still open lie behind j going forward and before it going backward. With n =
        // 5 and step 1 these are columns 2 to 4, or 0 to 2.
        const int64_t first = forward ? j + 1 : 0, count = x.n - 1 - step;
        for (int64_t l = 0; l < count; ++l) {
          const C f = a(j, first + l), v = b(i, j);
          C &t = b(i, first + l);
          if (!conjugates || !single)
            t = less_product(t, f, v);
          else if (!forward || l >= count / 8 * 8 || l % 8 == 0)
            t = less_rounded(t, f, v);
          else // f.im is that of the conjugate
            t = {t.re + std::fma(-f.re, v.re, f.im * v.im), t.im + std::fma(-f.im, v.re, -(v.im * f.re))};
        }
        b(i, j) = scaled(b(i, j));
        continue;
      }
      C t = scaled(b(i, j));
      int64_t k = forward ? 0 : j + 1;
      for (; !forward && end - k >= 8; k += 8) {
        const auto f = [&](int c) { return a(k + c, j); };
        const auto v = [&](int c) { return b(i, k + c); };
        // p gathers products of real parts and q the mixed ones, both to be subtracted from t at
        // the end. r starts from t.re and adds the products of imaginary parts, whose sign is
        // plus.
        float p = f(1).re * v(1).re, q = f(0).im * v(0).re, r = std::fma(f(0).im, v(0).im, t.re);
        for (const int c : {0, 2, 3, 4, 5, 6}) p = std::fma(f(c).re, v(c).re, p);
        q = std::fma(v(0).im, f(0).re, q);
        for (int c = 1; c < 7; ++c) {
          q = std::fma(v(c).im, f(c).re, std::fma(f(c).im, v(c).re, q));
          r = std::fma(f(c).im, v(c).im, r);
        }
        q = std::fma(f(7).im, v(7).re, q);
        t = {std::fma(v(7).im, f(7).im, r + std::fma(-f(7).re, v(7).re, -p)), t.im + std::fma(-f(7).re, v(7).im, -q)};
      }
      for (; k < end; ++k) t = less_product(t, a(k, j), b(i, k));
      b(i, j) = x.unit ? t : over(t, a(j, j));
    }
  }
}

} // namespace

// Double complex solves have no fixed rounding.
template <class T> class unblocked_solve : public testing::Test {};
using rounded_types = testing::Types<float, double, zelk_complex_float>;
TYPED_TEST_SUITE(unblocked_solve, rounded_types);

TYPED_TEST(unblocked_solve, bits) {
  using T = TypeParam;
  for (const std::string &letters : all_letters()) {
    // An order of 71 gives dot products of up to 70 terms, enough to fill four registers of floats
    // twice and leave six terms over.
    for (const auto &[m, n] :
         {std::pair<int64_t, int64_t>{1, 1}, {3, 9}, {13, 5}, {23, 8}, {38, 11}, {71, 2}, {7, 39}}) {
      for (const T alpha : {number<T>(1), number<T>(0.7, -0.3)}) {
        triangular_data<T> got(letters.c_str(), m, n, alpha), want(letters.c_str(), m, n, alpha);
        solve_unblocked(got.x);
        solve_plainly(want.x);
        EXPECT_TRUE(same_bits(got.b.values(), want.b.values())) << letters << ' ' << m << ' ' << n;
      }
    }
  }
}

// Where terms cancel, or are zeros themselves.
TEST(unblocked_complex_solve, signs_of_zeros) {
  for (const std::string &letters : all_letters()) {
    for (const auto &[m, n] : {std::pair<int64_t, int64_t>{3, 1}, {4, 9}, {9, 4}, {13, 2}}) {
      const size_t size = triangular_data<C>::size(letters.c_str(), m, n);
      std::vector<C> a = whole_numbers<C>(size, 1, 1);
      // A step of the order plus 2 walks down the diagonal, as columns lie the order plus 1 apart.
      for (size_t i = 0; i < size; i += (letters[0] == 'L' ? m : n) + 2) a[i] = {1, 1};
      // Whole numbers let terms cancel exactly, and comparing bits tells -0 from +0.
      const std::vector<C> b = whole_numbers<C>((m + 1) * n - 1, 2, 1);
      triangular_data<C> got(letters.c_str(), m, n, {1, 0}, a, b), want(letters.c_str(), m, n, {1, 0}, a, b);
      solve_unblocked(got.x);
      solve_plainly(want.x);
      EXPECT_TRUE(same_bits(got.b.values(), want.b.values())) << letters << ' ' << m << ' ' << n;
    }
  }
}

template <class T> class blocked_solve : public testing::Test {};
TYPED_TEST_SUITE(blocked_solve, element_types);

TYPED_TEST(blocked_solve, kernel_bits) {
  using T = TypeParam;
  for (const std::string &letters : all_letters()) {
    const bool left = letters[0] == 'L';
    for (int64_t order = left ? solve_rows<T> : 1; order <= 40; order += left ? solve_rows<T> : 3) {
      const int64_t across = (1 + order % 5) * solve_lanes<T>, m = left ? order : across, n = left ? across : order;
      for (const bool divides : {false, true}) {
        if (divides && (is_complex<T> || letters[3] == 'U')) continue;
        triangular_data<T> got(letters.c_str(), m, n, number<T>(1)), want(letters.c_str(), m, n, number<T>(1));
        const triangular_call<T> &x = want.x;
        const diagonal_step how = x.unit    ? diagonal_step::unit
                                  : divides ? diagonal_step::divides
                                            : diagonal_step::reciprocal;
        // Room for the triangle: order 4 needs 10 entries, or 6 when a unit diagonal is left out.
        guarded<T> packed(order * (order + 1) / 2 - (x.unit ? order : 0)), panel(24 * order);
        pack_triangle(got.x, how, packed.data());
        solve_packed(got.x, how, packed.data(), panel.data());

        const auto at = [&](int64_t step) { return x.solves_forward() ? step : order - 1 - step; };
        for (int64_t place = 0; place < across; ++place) {
          const auto b = [&](int64_t line) -> T & { return x.b[left ? line + place * x.ldb : place + line * x.ldb]; };
          for (int64_t step = 0; step < order; ++step) {
            const int64_t line = at(step);
            T t = b(line);
            for (int64_t before = 0; before < step; ++before) {
              const T c = left ? x.value(line, at(before)) : x.value(at(before), line), s = b(at(before));
              if constexpr (is_complex<T>)
                t = {std::fma(s.im, c.im, std::fma(-s.re, c.re, t.re)),
                     std::fma(-s.re, c.im, std::fma(-c.re, s.im, t.im))};
              else
                t = std::fma(-c, s, t);
            }
            if (!x.unit) {
              const T d = x.value(line, line);
              if constexpr (std::is_same_v<T, zelk_complex_float>) {
                const double q = double(d.re) * d.re + double(d.im) * d.im;
                // The two forms round differently before the cast: one takes a single quotient,
                // the other a product with the rounded 1 / q.
                const bool conjugated = letters[2] == 'C';
                t = product_of(t, conjugated ? T{float(d.re / q), float(-d.im / q)}
                                             : T{float(d.re * (1 / q)), float(-d.im * (1 / q))});
              } else if constexpr (is_complex<T>) {
                t = product_of(t, smith_reciprocal(d));
              } else {
                // Multiplying by 1 / d rounds twice and can miss t / d by a bit, so the two
                // diagonal steps have expected values of their own.
                t = divides ? t / d : t * (1 / d);
              }
            }
            b(line) = t;
          }
        }
        EXPECT_TRUE(same_bits(got.b.values(), want.b.values())) << letters << ' ' << order << divides;
      }
    }
  }
}

// Whole numbers through all levels of blocks, and through what whole tiles leave over.
TYPED_TEST(blocked_solve, whole_solves) {
  using T = TypeParam;
  // This is 1024 for float, 512 for double and single complex, and 256 for double complex.
  const int64_t large = 16 * 256 / sizeof(T);
  for (const std::string &letters : all_letters()) {
    for (const auto &[order, across] :
         {std::pair<int64_t, int64_t>{3, 30}, {37, 29}, {large / 2 + 3, 5}, {large + 9, 9}}) {
      const bool left = letters[0] == 'L';
      if (order > 100 && letters[3] == 'U') continue;
      if (order > large && (left || letters[2] != 'N')) continue; // two levels only from the right
      const int64_t m = left ? order : across, n = left ? across : order, ldb = m + 1;
      std::vector<T> values = whole_numbers<T>(triangular_data<T>::size(letters.c_str(), m, n), 3, 1);
      for (int64_t i = 0; i < order; ++i) {
        // The product below is formed from the full square, so the half outside the triangle must
        // be 0.
        for (int64_t j = 0; j < order; ++j)
          if (i != j && (letters[1] == 'U') != (i < j)) values[i + j * (order + 1)] = {};
        // The diagonal alternates 1 and -2, whose reciprocals are exact in binary. A unit solve
        // assumes ones, so ones must stand there for the product.
        values[i * (order + 2)] = letters[3] == 'U' ? number<T>(1) : number<T>(i % 2 ? -2 : 1);
      }
      const std::vector<T> solution = whole_numbers<T>(ldb * n - 1, 4, 2);
      const matrix_view<T> a{values.data(), order + 1, letters[2]}, x{solution.data(), ldb};
      // The right-hand side is 4 * op(A) * X or 4 * X * op(A), and the alpha of 0.25 undoes the 4
      // exactly, so the solve must give `solution` back without error.
      const std::vector<T> product =
          multiplied<T>(m, n, order, number<T>(4), left ? a : x, left ? x : a, T{}, solution, ldb);
      triangular_data<T> got(letters.c_str(), m, n, number<T>(0.25), values, product);
      solve_in_blocks(got.x);
      EXPECT_TRUE(same_numbers(got.b.values(), solution)) << letters << ' ' << order;
    }
  }
}

} // namespace zelk::test

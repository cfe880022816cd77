// Eigenvalues and eigenvectors, against the products that define them.
#include <gtest/gtest.h>

#include <functional>

#include "core/zelk_core_settings.h"
#include "tests/lapack/wide.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"
#include "zelk_avx2/lapack_eigen.h"

using namespace zelk;
using namespace zelk::test;

namespace {

using square = std::vector<double>; // by columns

// One answer of the solver, with the vectors as it stored them: a real value has one column, a
// complex pair shares two. info starts at 5 so that a solver that never sets it is noticed.
struct eigenproblem {
  int64_t n = 0, info = 5;
  std::vector<wide> values;
  std::vector<double> left, right, wi;
  int64_t ldl = 0, ldr = 0;

  // Gives element i of vector j as a complex number. For a pair, the two columns hold the real and
  // imaginary parts of the vector whose value has the positive imaginary part, and the other
  // vector is its conjugate. With wi = {1, -1}, both j = 0 and j = 1 read columns 0 and 1, and j =
  // 1 flips the sign of the second.
  wide element(bool of_left, int64_t i, int64_t j) const {
    const std::vector<double> &v = of_left ? left : right;
    const int64_t ld = of_left ? ldl : ldr;
    if (wi[j] == 0) return v[i + j * ld];
    const int64_t first = wi[j] > 0 ? j : j - 1;
    return {v[i + first * ld], wi[j] > 0 ? v[i + (first + 1) * ld] : -v[i + (first + 1) * ld]};
  }
};

// Copies the matrix into a wider one, solves it and collects the results. The three leading
// dimensions differ, so mixing them up would show. The first letter asks for left vectors and the
// second for right ones.
eigenproblem solve(int64_t n, const square &matrix, const char *letters, size_t odd = 0) {
  const int64_t lda = n + 1, ldl = n + 2, ldr = n + 3;
  // Clearing bit 0x20 turns 'v' into 'V'. Other letters, such as 'N' or 'x', mean no vectors.
  const auto wants = [&](int i) { return (letters[i] & ~0x20) == 'V'; };
  // Just the least the solver accepts: 4n with vectors, 3n without.
  const int64_t lwork = (wants(0) || wants(1) ? 4 : 3) * n;
  std::vector<double> padded = nans<double>(lda * n);
  // Element at has row at % n and column at / n. The last row of each padded column stays NaN, so
  // reading it would spoil the results.
  for (int64_t at = 0; at < n * n; ++at) padded[at % n + at / n * lda] = matrix[at];
  guarded<double> a(padded, odd), wr(n, odd), wi(n, odd), work(nans<double>(lwork), odd);
  guarded<double> left(nans<double>(wants(0) ? ldl * n : 0), odd), right(nans<double>(wants(1) ? ldr * n : 0), odd);
  eigenproblem got;
  got.n = n;
  zelk_lapack_ps_avx2_dgeev_small(letters, letters + 1, &n, a, &lda, wr, wi, left, &ldl, right, &ldr, work, &lwork,
                                  &got.info);
  const std::vector<double> re = wr.values();
  got.wi = wi.values(), got.left = left.values(), got.right = right.values(), got.ldl = ldl, got.ldr = ldr;
  for (int64_t i = 0; i < n; ++i) got.values.emplace_back(re[i], got.wi[i]);
  return got;
}

// The largest element of A·v - lambda·v, or of u'·A - lambda·u', against the largest element of A.
long double residual(const square &a, const eigenproblem &got, bool left) {
  const int64_t n = got.n;
  long double most = 0, size = 0;
  for (const double x : a) size = std::max<long double>(size, std::fabs(x));
  // A zero matrix would otherwise lead to a division by zero below.
  if (size == 0) size = 1;
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < n; ++i) {
      // u'·A = lambda·u' is checked as A'·u = conj(lambda)·u, hence the conjugate here and the
      // swapped indices of a below.
      const wide value = left ? std::conj(got.values[j]) : got.values[j];
      // Dividing by size first keeps the terms moderate for matrices with elements around 1e300 or
      // 1e-300.
      wide sum = -(value / size) * got.element(left, i, j);
      for (int64_t k = 0; k < n; ++k) sum += (a[left ? k + i * n : i + k * n] / size) * got.element(left, k, j);
      const long double d = std::abs(sum);
      if (!(d <= most)) most = d;
    }
  }
  return most;
}

// Checks one set of vectors for what the solver promises: a small residual, length 1, and for
// complex ones a largest element that is real. The limits grow with the order; for n = 50 the
// residual may reach 1.1e-13.
void expect_right(const square &a, const eigenproblem &got, bool left, const char *name) {
  EXPECT_LE(residual(a, got, left), 2e-15 * (got.n + 5)) << name << " " << got.n << (left ? " left" : " right");
  for (int64_t j = 0; j < got.n; ++j) {
    long double length = 0, most = 0;
    wide largest = 0;
    for (int64_t i = 0; i < got.n; ++i) {
      const wide x = got.element(left, i, j);
      length += std::norm(x);
      // The margin keeps the first of several nearly equal elements as the largest one.
      if (std::abs(x) > most * (1 + 1e-14L)) most = std::abs(x), largest = x;
    }
    EXPECT_NEAR(double(length), 1, 1e-14 * (got.n + 5)) << name;
    // Looks at a pair once, at its first value. The second must follow directly and be the exact
    // conjugate.
    if (got.wi[j] > 0) {
      EXPECT_EQ(got.wi[j + 1], -got.wi[j]);
      bool is_real = false; // among equals any may be the real one
      for (int64_t i = 0; i < got.n; ++i) {
        const wide x = got.element(left, i, j);
        is_real = is_real || (x.imag() == 0 && std::abs(x) >= most * (1 - 1e-13L));
      }
      EXPECT_TRUE(is_real) << name << largest.real();
    }
  }
}

// How far the eigenvalues of one are from the nearest ones of the other, which are taken only once.
long double apart(std::vector<wide> a, std::vector<wide> b) {
  long double most = 0;
  for (const wide &x : a) {
    // Needs at least as many values in b as in a, since an element is taken out for each x and an
    // empty b has no nearest one.
    const auto nearest = std::ranges::min_element(b, {}, [&](const wide &y) { return std::abs(x - y); });
    const long double d = std::abs(*nearest - x);
    if (!(d <= most)) most = d;
    // A value that occurs twice needs two partners: {1, 1} against {1, 2} gives 1, not 0.
    b.erase(nearest);
  }
  return most;
}

struct kind {
  const char *name;
  // Computes the element in row i and column j. rough is a random number drawn for each element,
  // whether the kind uses it or not.
  std::function<double(int64_t n, int64_t i, int64_t j, double rough)> element;
  bool defective = false; // rounding moves such values far
};
// Rows and columns of a matrix with a triangle, a full block and a triangle on its diagonal, in another order.
double permuted(int64_t n, int64_t i, int64_t j, double x) {
  // Steps of 7 reach each place once as long as n isn't a multiple of 7, which holds for the
  // orders used here. For n = 9, rows 0, 1, 2 go to 3, 1, 8.
  const int64_t row = (i * 7 + 3) % n, column = (j * 7 + 3) % n, third = n / 3;
  // For n = 9 the full block covers 3 to 5. Below n = 3, third is 0 and the whole matrix is full.
  const auto is_full = [=](int64_t k) { return k >= third && k < n - third; };
  return row <= column || (is_full(row) && is_full(column)) ? x : 0;
}
// Equal pairs ±i, coupled with the next ones: the vectors' elements grow beyond all bounds.
double equal_pairs(int64_t, int64_t i, int64_t j, double) {
  // Each 2 by 2 block on the diagonal is {0, 1; -1, 0}, with the values ±i. An odd order leaves a
  // single 0 at the end.
  if (i / 2 == j / 2) return double(j - i);
  return double(j == i + 2);
}
// Later tests take kinds[0] as the full random matrix, so that entry must stay first.
const kind kinds[] = {
    {"full", [](int64_t, int64_t, int64_t, double x) { return x; }},
    {"symmetric", [](int64_t, int64_t i, int64_t j, double) { return std::sin(double(i * j + i + j)); }},
    {"cyclic", [](int64_t n, int64_t i, int64_t j, double) { return double(i == (j + 1) % n); }},
    {"upper triangle", [](int64_t, int64_t i, int64_t j, double x) { return i <= j ? x + 2 * double(i == j) : 0; }},
    {"lower triangle", [](int64_t, int64_t i, int64_t j, double x) { return i >= j ? x + 2 * double(i == j) : 0; }},
    {"few coupled", permuted},
    {"badly scaled", [](int64_t, int64_t i, int64_t j, double x) { return std::ldexp(x, int(j - i)); }},
    {"equal values", [](int64_t, int64_t i, int64_t j, double) { return 3.0 * (i == j) + 1e8 * (j == i + 1); }, true},
    {"tiny values", [](int64_t, int64_t i, int64_t j, double) { return 1e-200 * (i == j) + double(j == i + 1); }, true},
    {"equal pairs", equal_pairs, true},
    {"zero", [](int64_t, int64_t, int64_t, double) { return 0.0; }},
    {"huge", [](int64_t, int64_t, int64_t, double x) { return x * 1e300; }},
    {"small", [](int64_t, int64_t, int64_t, double x) { return x * 1e-300; }},
};
square matrix_of(const kind &which, int64_t n) {
  // The order is the seed, so the same kind and order give the same matrix each time.
  random_source random(n);
  square a(n * n);
  for (int64_t at = 0; at < n * n; ++at) a[at] = which.element(n, at % n, at / n, random.rough());
  return a;
}

} // namespace

TEST(eigen, vectors_and_values_belong_together) {
  for (const kind &which : kinds) {
    for (const int64_t n : {1, 2, 3, 4, 5, 8, 9, 17, 50}) {
      const square a = matrix_of(which, n);
      const eigenproblem both = solve(n, a, "VV", n % 8);
      ASSERT_EQ(both.info, 0) << which.name << n;
      expect_right(a, both, true, which.name);
      expect_right(a, both, false, which.name);
      // Each alone, and values alone, which aren't rounded as those with vectors. A triangle's are exact.
      const eigenproblem left = solve(n, a, "vx"), right = solve(n, a, "Nv"), none = solve(n, a, "NN");
      // Row n of the first column lies between the vectors, as the leading dimensions exceed n. It
      // must still hold the NaN it was filled with.
      EXPECT_TRUE(std::isnan(left.left[n]) && std::isnan(right.right[n])); // not theirs
      expect_right(a, left, true, which.name);
      expect_right(a, right, false, which.name);
      long double size = 0;
      for (const double x : a) size = std::max<long double>(size, std::fabs(x));
      // Values computed with and without vectors may differ by rounding, which defective matrices
      // magnify, so those are left out.
      if (!which.defective) {
        EXPECT_LE(apart(none.values, both.values), size * 1e-10) << which.name << n;
      }
    }
  }
}

TEST(eigen, known_values) {
  struct known {
    int64_t n;
    square a;
    std::vector<wide> values;
  };
  const long double root = std::sqrt(33.0L);
  // Matrices are given by columns: {1, 3, 2, 4} has the rows 1 2 and 3 4, with trace 5 and
  // determinant -2. That gives (5 ± root) / 2, as 25 + 8 = 33.
  const known table[] = {
      {2, {0, 1, -1, 0}, {{0, 1}, {0, -1}}},
      {2, {1, 3, 2, 4}, {(5 - root) / 2, (5 + root) / 2}},
      {2, {5, 1, 0, 7}, {7, 5}},
      {3, {1, 0, 0, 2, 3, 0, 4, 5, 6}, {1, 3, 6}},
      {4, {0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 1, 0, 0, 0}, {1, -1, {0, 1}, {0, -1}}},
  };
  for (const known &k : table) EXPECT_LE(apart(k.values, solve(k.n, k.a, "NV").values), 1e-14);
  const eigenproblem turn = solve(2, table[0].a, "NV");
  // Of a pair, the value with the positive imaginary part comes first, and here both are exact.
  EXPECT_EQ(turn.wi, (std::vector<double>{1, -1}));
}

// Scaling raises them to the size of the other elements, which must not cost the vectors what they need.
TEST(eigen, rounding_errors_for_zeros) {
  random_source random(1);
  for (int round = 0; round < 300; ++round) {
    const int64_t n = 3 + round % 10;
    square a(n * n);
    for (double &x : a) {
      x = random.rough();
      if (random.below(3) != 0) x *= 1e-18;
    }
    const eigenproblem got = solve(n, a, "VV", round % 8);
    ASSERT_EQ(got.info, 0);
    // Much looser than in expect_right: 6e-11 for n = 3 against 1.6e-14 there.
    EXPECT_LE(residual(a, got, true), 2e-11 * n) << n << " " << round;
    EXPECT_LE(residual(a, got, false), 2e-11 * n) << n << " " << round;
    if (round >= 20) continue;
    const int64_t live = zelk_core_live_blocks();
    for (const int64_t successes : {0, 1}) { // the values don't need the memory
      zelk_core_fail_allocation(successes);
      // The values must be equal to the last bit, although got was computed at another offset in
      // most rounds. Failing is switched off again before the blocks are counted.
      EXPECT_EQ(solve(n, a, "VV").values, got.values);
      zelk_core_fail_allocation(-1);
      EXPECT_EQ(zelk_core_live_blocks(), live);
    }
  }
}

// Two values are 0 but for rounding errors of the largest element, or almost so. Columns add up to 0: equal elements
// are a left vector. Scaling got it right of the first matrix, and only the correction does of the second one.
TEST(eigen, rates_of_reactions) {
  const square rates[] = {
      {-1e-6, 1e-6, 0, 1e8, -1e8 - 1e-7, 1e-7, 1e-7, 0, -1e-7},
      {-1e-8, 1e-8, 0, 0, 1e6, -1e6 - 1e-2, 1e-2, 0, 0, 1e-2, -1e6 - 1e-2, 1e6, 0, 0, 1e-2, -1e-2},
  };
  for (const square &a : rates) {
    const int64_t n = a.size() == 9 ? 3 : 4;
    const eigenproblem got = solve(n, a, "VV");
    EXPECT_LE(residual(a, got, true), 1e-15);
    // Picks the value closest to 0, to which the left vector of equal elements belongs.
    const auto j =
        std::ranges::min_element(got.values, {}, [](const wide &x) { return std::abs(x); }) - got.values.begin();
    // At length 1, n equal elements are 1 / sqrt(n) each: about 0.577 for three and 0.5 for four.
    // The sign is free, hence std::abs.
    for (int64_t i = 0; i < n; ++i) EXPECT_NEAR(std::abs(got.element(true, i, j)), std::sqrt(1.0 / double(n)), 1e-6);
  }
}

// A block far smaller than what stands beside it: its shifts must not vanish.
TEST(eigen, small_blocks_beside_large_ones) {
  for (const int64_t n : {3, 4, 7, 20}) {
    // The squares show why these scales matter: 1e-100 squared is an ordinary double, 1e-160
    // squared is subnormal, and 1e-170 squared is 0.
    for (const double scale : {1e-100, 1e-160, 1e-170, 1e-200, 1e-250, 1e-270}) {
      const square block = matrix_of(kinds[0], n);
      square a((n + 1) * (n + 1));
      a[0] = 1;
      // Moves the block one row down and one column right. The first row and column stay 0 but for
      // a[0], so the values are 1 and those of the scaled block.
      for (int64_t at = 0; at < n * n; ++at) a[at % n + 1 + (at / n + 1) * (n + 1)] = block[at] * scale;
      for (const char *letters : {"NN", "VV"}) {
        const eigenproblem got = solve(n + 1, a, letters);
        ASSERT_EQ(got.info, 0) << n << " " << scale;
        std::vector<wide> want = solve(n, block, "NN").values, small;
        for (const wide &x : got.values) {
          // Leaves out the value 1 that stands alone and scales the others back, so that they can
          // be compared with those of the unscaled block.
          if (std::abs(x) < 0.5) small.push_back(x / wide(scale));
        }
        // Must come before apart, which takes one element out of small for each one in want.
        ASSERT_EQ(small.size(), want.size());
        EXPECT_LE(apart(want, small), 1e-12) << n << " " << scale;
      }
    }
  }
}

TEST(eigen, not_a_number) {
  // By columns, these are the first diagonal element, one below it, one inside and the last
  // diagonal element.
  for (const int64_t at : {0, 1, 7, 24}) {
    square a = matrix_of(kinds[0], 5);
    a[at] = NAN;
    const int64_t before = zelk_core_errors();
    EXPECT_GT(solve(5, a, "VV").info, 0);
    int64_t position = 0;
    EXPECT_EQ(zelk_core_errors(), before + 1);
    EXPECT_STREQ(zelk_core_last_error(&position), "DGEBAL");
    // The third argument of DGEBAL is the matrix. One error is reported, although the caller sees
    // a positive info.
    EXPECT_EQ(position, 3);
  }
}

TEST(eigen, work) {
  for (const char *letters : {"NN", "Nv", "VN"}) {
    const int64_t n = 6, ld = 6, needed = std::string(letters) == "NN" ? 18 : 24;
    // -1 asks for the size needed, as usual in LAPACK; the other is one too few. Neither call may
    // touch the arrays, which are null.
    for (const int64_t lwork : {int64_t(-1), needed - 1}) {
      guarded<double> work(1);
      int64_t info = 5, position = 0;
      const int64_t before = zelk_core_errors();
      zelk_lapack_ps_avx2_dgeev_small(letters, letters + 1, &n, nullptr, &ld, nullptr, nullptr, nullptr, &ld, nullptr,
                                      &ld, work, &lwork, &info);
      // The size needed is stored in both cases, and work has room for nothing else.
      EXPECT_EQ(work[0], needed);
      // lwork is argument 13 of DGEEV, hence -13. The query is no error and isn't counted as one.
      EXPECT_EQ(info, lwork == -1 ? 0 : -13);
      EXPECT_EQ(zelk_core_errors() - before, lwork != -1);
      if (lwork != -1) {
        EXPECT_STREQ(zelk_core_last_error(&position), "DGEEV");
        EXPECT_EQ(position, 13);
      }
    }
  }
  // Order 0 succeeds with empty arrays and lwork 0.
  EXPECT_EQ(solve(0, {}, "VV").info, 0);
}

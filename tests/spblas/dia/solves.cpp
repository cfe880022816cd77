// Solves with triangles and diagonals stored by diagonals, to the last bit.
#include <gtest/gtest.h>

#include "rounding/products.h"
#include "simd/width.h"
#include "storage/member.h"
#include "tests/spblas/quotients.h"
#include "tests/support/elements.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"
#include "zelk_avx2/spblas_dia.h"

namespace zelk::ZELK_WIDTH::test {

using namespace zelk::test;

// Double complex numbers have a formula of their own in less_product.
template <class T> inline constexpr bool is_z = std::is_same_v<T, zelk_complex_double>;

// What a kernel gets. Positions count from 1.
template <class T> struct problem {
  // The values of each diagonal take ld = m + 2 elements, so two lie unused behind its m rows.
  index_t m, ld;
  std::vector<index_t> distances;
  std::vector<T> values; // NaN outside the matrix, and in diagonals that aren't used
  // The strict triangle is at positions `first` to `last`, the main diagonal at `main`.
  index_t first, last, main;
  // Rows count from 0 here, but positions from 1.
  T value(int64_t row, int64_t position) const { return values[(position - 1) * ld + row]; }
};

// The strict triangle has diagonals at these distances from the main one, which ascend.
template <class T> static problem<T> problem_of(member me, index_t m, const std::vector<index_t> &away) {
  const index_t count = away.size();
  problem<T> p{m, m + 2, {}, {}, 0, 0, 0};
  // For distances 1, 2 and 5 the lower form stores -5, -2, -1, 0, 1 with first 1, last 3 and main
  // 4. The 1 at the end belongs to the other triangle and stays NaN.
  if (me.is_lower()) {
    for (index_t k = count; k > 0; --k) p.distances.push_back(-away[k - 1]);
    p.distances.insert(p.distances.end(), {0, 1});
    p.first = 1, p.last = count, p.main = count + 1;
  } else {
    // The upper form of 1, 2 and 5 is -1, 0, 1, 2, 5 with first 3, last 5 and main 2. Without
    // strict diagonals the range is 2 to 2, the main diagonal itself, which is also the kind of
    // answer that find_diag_par_un gives.
    p.distances = {-1, 0};
    p.distances.insert(p.distances.end(), away.begin(), away.end());
    p.first = count ? 3 : 2, p.last = count + 2, p.main = 2;
  }
  p.values = nans<T>(p.ld * p.distances.size());
  random_source random(m + count);
  for (index_t k = 1; k <= index_t(p.distances.size()); ++k) {
    const bool is_main = k == p.main;
    // A unit diagonal remains NaN, so a kernel that divides by it or reads it is caught.
    if (is_main ? me.is_unit() : k < p.first || k > p.last) continue;
    for (int64_t i = 0; i < m; ++i) {
      const int64_t column = i + p.distances[k - 1];
      if (column < 0 || column >= m) continue;
      p.values[(k - 1) * p.ld + i] = make<T>([&] { return random.rough() + (is_main ? 2 : 0); });
    }
  }
  return p;
}

// y - a·x, or y - conj(a)·x.
template <class T> static T less_product(T y, T a, T x, bool conjugated) {
  // Real numbers are rounded once. For complex ones, one part takes y into the first of two fused
  // steps, while the other rounds the whole product before y joins it.
  if constexpr (!is_complex<T>) {
    return std::fma(-a, x, y);
  } else if (conjugated) {
    const auto re = is_z<T> ? y.re - std::fma(a.im, x.im, a.re * x.re) : std::fma(-x.im, a.im, -(x.re * a.re)) + y.re;
    return {re, std::fma(-a.re, x.im, std::fma(a.im, x.re, y.im))};
  } else {
    // The two forms differ only in signs of zeros and NaN: with y.im = -0 and a product that
    // cancels to +0, the difference stays -0, but the sum becomes +0.
    const auto im = is_z<T> ? y.im - std::fma(a.re, x.im, a.im * x.re) : std::fma(-x.im, a.re, -(x.re * a.im)) + y.im;
    return {std::fma(a.im, x.im, std::fma(-a.re, x.re, y.re)), im};
  }
}

template <class T>
static void solve(member me, const problem<T> &p, int64_t length, std::vector<T> &x, bool is_vector) {
  const bool transposes = me.is_transposed(), conjugated = me.is_conjugated();
  // A lower triangle is solved from the first row on, its transpose from the last row back, and an
  // upper one the other way round.
  const bool forwards = me.is_lower() != transposes;
  // No row depends on another one less than `length` away, so that many rows can be finished
  // together. Each step divides its rows and then takes them out of the rows still to come.
  for (int64_t done = 0; done < p.m; done += length) {
    // Backwards with 10 rows and length 3, the steps begin at 7, 4, 1 and 0, and the last has a
    // single row.
    const int64_t rows = std::min(length, p.m - done), begin = forwards ? done : p.m - done - rows;
    for (int64_t i = begin; i < begin + rows && !me.is_unit(); ++i) {
      const T d = p.value(i, p.main);
      x[i] = divided(x[i], d, conjugated, is_complex<T> || !is_vector);
      // For a vector of floats, the whole fours of a step give NaN when divided by zero, and the
      // rows behind them keep what `divided` gives: of 10 rows, the first 8 are affected.
      const bool is_estimated = std::is_same_v<T, float> && is_vector && i - begin < rows / 4 * 4;
      if (is_estimated && is_zero(d)) x[i] = nans<T>(1)[0];
    }
    for (index_t n = 0; n <= p.last - p.first; ++n) {
      // The order matters, since several diagonals can change the same element and each change
      // rounds. Lower triangles store the farthest diagonal first, so their transposes run through
      // the positions backwards to begin with the nearest, as upper ones do anyway. The plain
      // lower solve begins with the farthest.
      const index_t k = transposes && me.is_lower() ? p.last - n : p.first + n;
      const int64_t distance = p.distances[k - 1];
      for (int64_t s = begin; s < begin + rows; ++s) {
        int64_t to;
        // Row r of a diagonal at distance d has its entry in column r + d. A plain solve knows the
        // column s and changes row s - d: for d = -5, x[0] changes x[5]. Transposed, s is the row
        // and s + d is changed. Extreme distances can overflow even 64 bits, and reach no element
        // then.
        if (transposes ? __builtin_add_overflow(s, distance, &to) : __builtin_sub_overflow(s, distance, &to)) continue;
        // The last step changes nothing more. This matters when a single step takes all rows: the
        // range may then name the main diagonal, or hold strict ones that do reach into the
        // matrix, and none of them may be applied.
        if (to < 0 || to >= p.m || done + rows >= p.m) continue;
        x[to] = less_product(x[to], p.value(transposes ? s : to, k), x[s], conjugated);
      }
    }
  }
}

// call(problem, x) solves for a vector, or for two columns that are both x.
template <class T, class Call> static void check(member me, bool is_vector, const Call &call) {
  const std::vector<index_t> triangles[] = {{},     {1},       {1, 2, 5}, {2, 3},   {3, 5}, {3, 4, 9, 12},
                                            {4, 6}, {5, 6, 7}, {6},       {10, 11}, {13}};
  for (const index_t m : {1, 10, 13, 23}) {
    for (const auto &away : triangles) {
      SCOPED_TRACE(testing::Message() << m << " rows, nearest diagonal " << (away.empty() ? 0 : away[0]));
      problem<T> p = problem_of<T>(me, m, away);
      const std::vector<T> start = rough_numbers<T>(m, 7);
      // The nearest diagonal sets the length of a step: 13 with 23 rows gives steps of 13 and 10.
      const int64_t length = away.empty() ? m : std::min(away[0], m);
      for (const index_t zero : {index_t(-1), m / 2, m - 1}) { // a divisor
        // -1 stands for no zero. The zeros stay in place, so the last round has two of them, in
        // the middle and at the end, unless m is 1. Unit members have no divisors and repeat the
        // same solve.
        if (zero >= 0 && !me.is_unit()) p.values[(p.main - 1) * p.ld + zero] = {};
        std::vector<T> want = start;
        solve(me, p, length, want, is_vector);
        ASSERT_TRUE(same_numbers(call(p, start), want)) << "zero at " << zero;
      }
    }
  }
  // The nearest diagonal lies on the wrong side: nothing is done, unless it doesn't reach into the matrix.
  problem<T> p = problem_of<T>(me, 10, {2, 3});
  // The diagonal next to the main one: the last of a lower triangle, the first of an upper one.
  index_t &nearest = p.distances[(me.is_lower() ? p.last : p.first) - 1];
  const std::vector<T> start = rough_numbers<T>(10, 7);
  const index_t side = me.is_lower() ? 1 : -1,
                far = me.is_lower() ? std::numeric_limits<index_t>::max() : std::numeric_limits<index_t>::min();
  // Nothing done also means not divided. The border lies just behind m: distance 10 still leaves x
  // alone, 11 doesn't.
  for (const index_t distance : {side, index_t(10 * side)}) {
    nearest = distance;
    EXPECT_TRUE(same_bits(call(p, start), start)) << distance;
  }
  for (const index_t distance : {index_t(11 * side), far}) {
    nearest = distance;
    std::vector<T> want = start;
    // Now all 10 rows form one step: they are divided, unless the diagonal is unit, and the other
    // diagonal, 3 away, isn't applied although it reaches into the matrix.
    solve(me, p, 10, want, is_vector);
    EXPECT_TRUE(same_numbers(call(p, start), want)) << distance;
  }
}

// One vector, by a kernel that takes these arguments in front of the last ones.
template <class T, class Kernel> static auto one_vector(const Kernel &kernel) {
  // The problem itself is passed on as well, because the wrapped kernel still needs the positions
  // that follow the common arguments.
  return [=](const problem<T> &p, const std::vector<T> &start) {
    guarded<T> x(start, 1);
    const guarded<T> values(p.values, 1);
    const guarded<index_t> distances(p.distances, 1);
    kernel(p, &p.m, values.data(), &p.ld, distances.data(), x.data());
    return x.values();
  };
}
// Columns 2 to 4 of five.
template <class T, class Kernel> static auto columns(const Kernel &kernel) {
  return [=](const problem<T> &p, const std::vector<T> &start) {
    const index_t first = 2, last = 4, ld = p.m + 1;
    // Column distance m + 1 leaves one element between columns. That element and the columns 1 and
    // 5 hold 77 and must keep it.
    std::vector<T> b(5 * ld, zelk::test::number<T>(77));
    const auto fill = [&](const std::vector<T> &x) {
      for (int64_t j = first - 1; j < last; ++j) std::copy(x.begin(), x.end(), b.begin() + j * ld);
    };
    fill(start);
    guarded<T> out(b, 1);
    // The temporary copies live until the call has returned, which is as long as the kernel needs
    // them.
    kernel(p, &first, &last, &p.m, guarded<T>(p.values, 1), &p.ld, guarded<index_t>(p.distances, 1), out, &ld);
    const std::vector<T> got = out.values(), x(got.begin() + ld, got.begin() + ld + p.m);
    // The first column solved is written over all three in b, so one comparison finds both columns
    // that differ and writes outside them.
    fill(x);
    EXPECT_TRUE(same_numbers(got, b)) << "columns differ, or others were touched";
    return x;
  };
}

// The variable arguments bring their own leading comma, so that they can follow &p.last directly
// or be absent.
#define CHECK(T, name, ...)                                                                                            \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    constexpr member me = member_named(#name);                                                                         \
    check<T>(me, true, one_vector<T>([](const problem<T> &p, auto... in) {                                             \
               ZELK_SPBLAS(name##__svout_seq)(in..., &p.first, &p.last __VA_ARGS__);                                   \
             }));                                                                                                      \
    check<T>(me, false,                                                                                                \
             columns<T>([](const problem<T> &p, const index_t *first, const index_t *last, const index_t *m,           \
                           const T *values, const index_t *ld, const index_t *distances, T *b, const index_t *ldb) {   \
               ZELK_SPBLAS(name##__smout_par)                                                                          \
               (first, last, m, values, ld, distances, nullptr, b, ldb, &p.first, &p.last __VA_ARGS__);                \
             }));                                                                                                      \
  }
#define CHECK_UNIT(T, name) CHECK(T, name)
// The empty argument produces that comma: the kernel gets `&p.last, &p.main`.
#define CHECK_UPPER(T, name) CHECK(T, name, , &p.main)
// Lower solves take one more pointer in front of the main position. It is null here, so they must
// do without it.
#define CHECK_LOWER(T, name) CHECK(T, name, , nullptr, &p.main)
TEST(dia_solves, triangles) {
  ZELK_DIA_UNIT_SOLVES(CHECK_UNIT);
  ZELK_DIA_UPPER_SOLVES(CHECK_UPPER);
  ZELK_DIA_LOWER_SOLVES(CHECK_LOWER);
}

// Every diagonal at distance 0 divides in turn, all others aren't read.
#define CHECK_DIAGONAL(T, name)                                                                                        \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    const index_t m = 7, ld = 8, n = 2, distances[] = {0, -1, 0}, count = 3, none = 1;                                 \
    const bool conjugated = member_named(#name).is_conjugated();                                                       \
    std::vector<T> values = rough_numbers<T>(3 * ld), x = rough_numbers<T>(m, 2), b = x, one = x, many = x;            \
    std::fill_n(values.begin() + ld, ld, nans<T>(1)[0]);                                                               \
    b.insert(b.end(), {zelk::test::number<T>(77)});                                                                    \
    b.insert(b.end(), x.begin(), x.end());                                                                             \
    for (int k = 0; k < 3; k += 2) {                                                                                   \
      for (int i = 0; i < m; ++i) {                                                                                    \
        one[i] = divided(one[i], values[k * ld + i], conjugated, is_complex<T>);                                       \
        many[i] = divided(many[i], values[k * ld + i], conjugated, true);                                              \
      }                                                                                                                \
    }                                                                                                                  \
    ZELK_SPBLAS(name##__svout_seq)(&m, values.data(), &ld, distances + 1, &none, x.data());                            \
    ZELK_SPBLAS(name##__svout_seq)(&m, values.data(), &ld, distances, &count, x.data());                               \
    EXPECT_TRUE(same_bits(x, one));                                                                                    \
    ZELK_SPBLAS(name##__smout_seq)(&m, &n, values.data(), &ld, distances, &count, b.data(), &ld);                      \
    EXPECT_TRUE(same_bits(std::vector<T>(b.begin(), b.begin() + m), many));                                            \
    EXPECT_TRUE(same_bits(std::vector<T>(b.begin() + ld, b.end()), many));                                             \
  }
// The first call of the vector kernel sees only the diagonal at distance -1, which is NaN, and
// must leave x alone. The second divides by the columns 0 and 2 of the values, one after the
// other. Real vectors and matrices have separate expected results, as `divided` gets a different
// last argument for them.
TEST(dia_solves, diagonals) { ZELK_DIA_DIAGONAL_SOLVES(CHECK_DIAGONAL); }

} // namespace zelk::ZELK_WIDTH::test

// The bits of triangular products without memory, element by element.
#include "tests/blas/gemm/in_place.h"

namespace zelk::test {

namespace {

using C = zelk_complex_float;

// What an element begins with, and how terms join it: each type has its own roundings.
float product(float x, float y) { return x * y; }
double product(double x, double y) { return x * y; }
// The order of the arguments matters: the imaginary part rounds x.im * y.re by itself and fuses
// the other product, so swapping x and y can change its last bit.
C product(C x, C y) { return {std::fma(x.re, y.re, -(x.im * y.im)), std::fma(x.re, y.im, x.im * y.re)}; }
template <class R> R fused(R sum, R t, R x) { return std::fma(t, x, sum); }
// Each part takes two fused steps, the one with x.re first.
C fused(C sum, C t, C x) {
  return {std::fma(-t.im, x.im, std::fma(x.re, t.re, sum.re)), std::fma(t.re, x.im, std::fma(t.im, x.re, sum.im))};
}
// As fused, but the product with x.im is rounded before it joins. Rows behind the last whole four
// use it.
C last_fused(C sum, C t, C x) {
  return {std::fma(t.re, x.re, sum.re) - t.im * x.im, std::fma(t.im, x.re, sum.im) + t.re * x.im};
}

// Adds the dot product of a and b to s. Terms go round-robin into lanes, the lanes are folded into
// s, and the leftovers follow one at a time. In a group all steps are fused: 13 floats make 8 in
// lanes and 5 single ones.
template <class R> R with_dot(R s, int64_t count, const R *a, const R *b, bool in_group, const triangular_call<R> &) {
  const int w = 32 / sizeof(R);
  int64_t q = 0;
  if (in_group) {
    std::vector<R> sum(w);
    for (; q < count / w * w; ++q) sum[q % w] = std::fma(a[q], b[q], sum[q % w]);
    // Without the test an empty sum would still be added, and -0.0 + 0.0 is 0.0, another bit
    // pattern.
    if (q > 0) s = s + folded(sum);
    for (; q < count; ++q) s = std::fma(a[q], b[q], s);
    return s;
  }
  // Outside a group the lanes fill four registers. For 45 floats, 32 terms are fused into these
  // lanes, 12 go through lanes of four, and one is left.
  std::vector<R> sum(4 * w), four(4);
  for (; q < count / (4 * w) * (4 * w); ++q) sum[q % (4 * w)] = std::fma(a[q], b[q], sum[q % (4 * w)]);
  // The registers are added in pairs, (0 + 1) + (2 + 3). Another grouping would round differently.
  for (int l = 0; l < w; ++l) sum[l] = (sum[l] + sum[w + l]) + (sum[2 * w + l] + sum[3 * w + l]);
  for (int l = 0; l < 4; ++l) four[l] = w == 4 ? sum[l] : sum[l] + sum[l + 4];
  // From here on products are rounded before they are added. q is a multiple of four, so lane 0
  // comes first.
  for (; q < count / 4 * 4; ++q) four[q % 4] = four[q % 4] + a[q] * b[q];
  if (q > 0) s = s + folded(four);
  for (; q < count; ++q) s = s + a[q] * b[q];
  return s;
}
// The complex form has one set of eight lanes for each part. The operation decides whether a is
// conjugated, and outside the conjugated case in_group changes just the imaginary part.
C with_dot(C s, int64_t count, const C *a, const C *b, bool in_group, const triangular_call<C> &x) {
  const auto add = [&](float &re, float &im, C p, C q) {
    if (x.op == gemm_operation::conjugated) {
      re = (re + q.re * p.re) + p.im * q.im;
      im = im + std::fma(q.im, p.re, -(q.re * p.im));
    } else {
      re = re + std::fma(q.re, p.re, -(q.im * p.im));
      im = in_group ? std::fma(p.re, q.im, std::fma(p.im, q.re, im)) : (im + q.re * p.im) + p.re * q.im;
    }
  };
  std::vector<float> re(8), im(8);
  int64_t q = 0;
  for (; q < count / 8 * 8; ++q) add(re[q % 8], im[q % 8], a[q], b[q]);
  if (q > 0) s = {s.re + folded(re), s.im + folded(im)};
  for (; q < count; ++q) add(s.re, s.im, a[q], b[q]);
  return s;
}

// What column j takes from eight others, with their factors.
C with_eight(C y, const C *t, const C *x) {
  // Products to be subtracted are gathered in s and taken off once at the end. Term 1 begins s
  // with a rounded product, so the loop over s leaves it out.
  float r = y.re, s = x[1].im * t[1].im, im = y.im;
  for (int q = 0; q < 8; ++q) r = std::fma(t[q].re, x[q].re, r);
  for (const int q : {0, 2, 3, 4, 5, 6, 7}) s = std::fma(t[q].im, x[q].im, s);
  for (int q = 0; q < 8; ++q) im = std::fma(t[q].re, x[q].im, std::fma(t[q].im, x[q].re, im));
  return {r - s, im};
}

// Each element is built from `old` alone, so the order of the loops doesn't matter, though the
// product under test works in place.
template <class T> std::vector<T> multiplied_plainly(const triangular_call<T> &x, const std::vector<T> &old) {
  std::vector<T> result = old;
  const auto b = [&](int64_t i, int64_t j) { return old[i + j * x.ldb]; };
  const int64_t order = x.order();
  for (int64_t j = 0; j < x.n; ++j) {
    for (int64_t i = 0; i < x.m; ++i) {
      const int64_t own = x.left ? i : j;
      // An upper plain A from the left gives true: row i takes rows behind it. The same A from the
      // right gives false: column j takes columns before it.
      const bool after = (x.upper == x.plain()) == x.left; // takes what comes behind its own row or column
      // A unit diagonal isn't looked up, and the branches for it don't use this value.
      const T diagonal = x.unit ? T{} : x.value(own, own);
      T &to = result[i + j * x.ldb];
      if (x.left && !x.plain()) {
        // The dot product runs down column i of A, beside the diagonal. With m = 5 and i = 3, an
        // upper A gives rows 0 to 2 and a lower one row 4.
        const int64_t first = x.upper ? 0 : i + 1, count = x.upper ? i : x.m - 1 - i;
        // Columns are grouped for a lower A only. With n = 13, groups of four cover 12 columns and
        // groups of eight cover 8.
        const int64_t unit = is_complex<T> && !x.unit ? 4 : 8;
        T s = b(i, j);
        if constexpr (is_complex<T>) {
          if (!x.unit && x.op == gemm_operation::conjugated) // `diagonal` is the conjugate
            s = {std::fma(-diagonal.im, s.im, diagonal.re * s.re), std::fma(diagonal.re, s.im, diagonal.im * s.re)};
          else if (!x.unit)
            s = product(s, diagonal);
        } else if (!x.unit) {
          s = s * diagonal;
        }
        // The diagonal term comes first, the dot product is added to it, and alpha is applied
        // last.
        s = with_dot(s, count, x.a + first + i * x.lda, &old[first + j * x.ldb], !x.upper && j < x.n / unit * unit, x);
        to = product(x.alpha, s);
        continue;
      }
      // Factors: alpha * B from the left, alpha * op(A) from the right.
      const auto factor = [&](int64_t k) {
        // The arguments stand in the order that gives the right roundings. See product for complex
        // numbers.
        if (x.left) return product(x.alpha, b(k, j));
        return x.plain() ? product(x.alpha, x.value(k, j)) : product(x.value(k, j), x.alpha);
      };
      // The element starts with its diagonal term. From the right, a transposed unit triangle with
      // alpha 1 leaves it as it is, without multiplying by 1.
      if (x.left)
        to = x.unit ? factor(i) : product(factor(i), diagonal);
      else if (x.unit)
        to = !x.plain() && equals(x.alpha, 1) ? to : product(x.alpha, to);
      else
        to = product(factor(j), to);
      const int64_t first = after ? own + 1 : 0, last = after ? order : own;
      // Rising, but for those that come towards their own place from before it.
      const bool falling = !after && (x.left || !x.plain());
      int64_t done = 0;
      if constexpr (is_complex<T>) {
        // Takes terms by eights while eight remain. With n = 39, column 0 has 38 terms: four
        // eights, then 6 single ones.
        for (; !x.left && x.plain() && !x.upper && last - first - done >= 8; done += 8) {
          T t[8], v[8];
          for (int q = 0; q < 8; ++q) t[q] = factor(first + done + q), v[q] = b(i, first + done + q);
          to = with_eight(to, t, v);
        }
      }
      for (; done < last - first; ++done) {
        // Falling order starts beside the diagonal: own = 5 takes 4, 3, 2, 1, 0.
        const int64_t k = falling ? last - 1 - done : first + done;
        const T other = x.left ? x.value(i, k) : b(i, k);
        if constexpr (is_complex<T>) {
          if (!x.left && x.plain()) {
            const T t = product_of(x.alpha, x.value(k, j));
            // With m = 23, rows 20 to 22 take the other rounding.
            to = i >= x.m / 4 * 4 ? last_fused(to, t, other) : fused(to, t, other);
            continue;
          }
        }
        to = fused(to, factor(k), other);
      }
    }
  }
  return result;
}

} // namespace

// Double complex products have no fixed rounding.
template <class T> class small_triangular : public testing::Test {};
using rounded_types = testing::Types<float, double, C>;
TYPED_TEST_SUITE(small_triangular, rounded_types);

TYPED_TEST(small_triangular, bits) {
  using T = TypeParam;
  for (const std::string &letters : all_letters()) {
    for (const auto &[m, n] : {std::pair<int64_t, int64_t>{1, 1}, {3, 9}, {23, 8}, {38, 13}, {71, 2}, {7, 39}}) {
      for (const T alpha : {number<T>(1), number<T>(0.7, -0.3)}) {
        triangular_data<T> x(letters.c_str(), m, n, alpha);
        // Computed before the call, which overwrites B.
        const std::vector<T> want = multiplied_plainly(x.x, x.b.values());
        multiply_small(x.x);
        EXPECT_TRUE(same_bits(x.b.values(), want)) << letters << ' ' << m << ' ' << n;
      }
    }
  }
}

// Real zeros keep infinities away from where nothing would be added.
TEST(small_triangular_zeros, spread_nothing) {
  const double infinity = INFINITY;
  for (const char *letters : {"LUNU", "RUNU", "RUTU"}) {
    const bool left = letters[0] == 'L';
    // Index 3 is the element above the diagonal of A. From the left it is infinite and meets zeros
    // in the second row of B. From the right it is 0 and meets an infinity in B.
    const double corner = left ? infinity : 0, second = left ? 0 : 1;
    triangular_data<double> x(letters, 2, 2, 1, {0, 0, 0, corner, 0}, {1, second, 0, 1, second});
    if (!left) x.b[letters[2] == 'N' ? 0 : 3] = infinity;
    const std::vector<double> old = x.b.values();
    multiply_small(x.x);
    // 0 * infinity is a NaN, so adding even one such term would change B.
    EXPECT_TRUE(same_bits(x.b.values(), old)) << letters;
  }
}

} // namespace zelk::test

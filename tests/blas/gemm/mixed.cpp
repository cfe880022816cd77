// Products of a real with a complex matrix.
#include <cmath>

#include "blas/gemm/small/small.h"
#include "core/zelk_core_settings.h"
#include "rounding/orders.h"
#include "tests/blas/gemm/gemm_tests.h"
#include "tests/support/sums.h"

namespace zelk::test {

// Checks products alpha * op(A) * op(B) + beta * C in which A is real and B, C and the scalars are
// complex, in both precisions. A mixed_call owns the operands and sends them either through the
// entry or straight to the small kernel. Both overwrite C in place, so each test takes its
// expected values from the untouched C first. Tests on whole numbers compare values with a plain
// complex reference, while small_bits compares bits with small_element, which replays the order
// and the roundings of the kernel.
template <class T> static auto mixed_entry() {
  if constexpr (std::is_same_v<T, zelk_complex_float>)
    return zelk_blas_avx2_xscgemm;
  else
    return zelk_blas_avx2_xdzgemm;
}

namespace {

template <class T> struct mixed_call {
  using R = real_of<T>;
  // The order of these members matters: the constructor computes lda, ldb and ldc first and sizes
  // a, b and c with them.
  char transa, transb;
  int64_t m, n, k, lda, ldb, ldc;
  guarded<R> a;
  guarded<T> b, c;

  // Clearing bit 0x20 makes a small letter a capital, so 'n' and 'N' are both plain.
  static bool plain(char letter) { return (letter & ~0x20) == 'N'; }
  // Leading dimensions exceed the stored rows, so that gaps lie between columns. "TN" with m = 9,
  // k = 70 gives lda = 71, ldb = 72 and ldc = 10. fill_b fills C as well as B, with another seed.
  template <class FillA, class FillB>
  mixed_call(const char *letters, int64_t m, int64_t n, int64_t k, const FillA &fill_a, const FillB &fill_b)
      : transa(letters[0]), transb(letters[1]), m(m), n(n), k(k), lda((plain(transa) ? m : k) + 1),
        ldb((plain(transb) ? k : n) + 2), ldc(m + 1),
        a(fill_a(operands<R>::size(lda, plain(transa) ? m : k, plain(transa) ? k : m), 1), 3),
        b(fill_b(operands<T>::size(ldb, plain(transb) ? k : n, plain(transb) ? n : k), 2), 5),
        c(fill_b(operands<T>::size(ldc, m, n), 3), 1) {}

  void multiply(T alpha, T beta) {
    mixed_entry<T>()(&transa, &transb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
  }
  // Goes round the entry, so the small kernel runs whatever the sizes are.
  void multiply_small(T alpha, T beta) {
    gemm_small_mixed<T>(gemm_operation_of<R>(transa), gemm_operation_of<T>(transb), m, n, k, alpha, a, lda, b, ldb,
                        beta, c, ldc);
  }
  // Widens A to complex numbers so that the reference for complex products can be used. It reads C
  // as it stands and must therefore run before multiply. The views hold bare pointers, which is
  // why B's values are kept in a named vector.
  std::vector<T> expected(T alpha, T beta) const {
    std::vector<T> wide;
    for (const R x : a.values()) wide.push_back(number<T>(x));
    const std::vector<T> vb = b.values();
    return multiplied<T>(m, n, k, alpha, {wide.data(), lda, transa}, {vb.data(), ldb, transb}, beta, c.values(), ldc);
  }
};

} // namespace

template <class T> class mixed_products : public testing::Test {};
using complex_types = testing::Types<zelk_complex_float, zelk_complex_double>;
TYPED_TEST_SUITE(mixed_products, complex_types);

// Whole numbers, on both sides of every block and of the sizes from which blocks are used.
TYPED_TEST(mixed_products, sizes_and_letters) {
  using T = TypeParam;
  const int64_t sizes[][3] = {{1, 5, 4},   {3, 4, 4},    {4, 3, 4},      {4, 4, 3},     {4, 4, 4},
                              {5, 9, 193}, {7, 193, 11}, {1001, 193, 5}, {70, 67, 130}, {0, 3, 3}};
  const T alphas[] = {number<T>(2, -1), number<T>(2), number<T>(0, 1), number<T>(0)};
  const T betas[] = {number<T>(0), number<T>(1), number<T>(-1, 2)};
  // Four alphas and three betas have no common factor, so 12 turns meet every pair, and the 60
  // products meet each pair five times. Turn 5 takes alphas[1] and betas[2].
  int turn = 0;
  for (const auto &[m, n, k] : sizes) {
    for (const char *letters : {"NN", "nT", "NC", "TN", "Tt", "Cc"}) {
      mixed_call<T> x(letters, m, n, k, wholes<real_of<T>>(), wholes<T>());
      const T alpha = alphas[turn % 4], beta = betas[turn++ % 3];
      const std::vector<T> want = x.expected(alpha, beta);
      // The count is taken after the operands exist, so a difference later can only come from the
      // product.
      const int64_t live = zelk_core_live_blocks();
      x.multiply(alpha, beta);
      EXPECT_TRUE(same_numbers(x.c.values(), want)) << letters << " " << m << " " << n << " " << k;
      EXPECT_EQ(zelk_core_live_blocks(), live);
    }
  }
}

TYPED_TEST(mixed_products, refused_memory) {
  using T = TypeParam;
  for (const int64_t granted : {0, 1}) {
    mixed_call<T> x("TN", 9, 7, 70, wholes<real_of<T>>(), wholes<T>());
    const std::vector<T> want = x.expected(number<T>(1, 1), number<T>(2, 0));
    const int64_t live = zelk_core_live_blocks();
    zelk_core_fail_allocation(granted);
    x.multiply(number<T>(1, 1), number<T>(2, 0));
    // Reset directly after the product, before the comparisons allocate vectors of their own.
    zelk_core_fail_allocation(-1);
    EXPECT_TRUE(same_numbers(x.c.values(), want));
    EXPECT_EQ(zelk_core_live_blocks(), live);
  }
}

// A scalar of 0 hides what it names. An infinity in one part of B stays out of the other while alpha is real.
TYPED_TEST(mixed_products, special_values) {
  using T = TypeParam;
  using R = real_of<T>;
  const T zero = number<T>(0), one = number<T>(1), infinite = number<T>(1, INFINITY);
  const auto ones = [](size_t n, uint64_t) { return std::vector<R>(n, 1); };
  for (const int64_t order : {2, 5}) {
    for (const char *letters : {"NN", "NT", "TC", "TN", "TT"}) {
      mixed_call<T> x(letters, order, order, order, ones, [](size_t n, uint64_t) { return nans<T>(n); });
      // fill_b put NaNs into B and C alike. Alpha 0 must keep those of B out, and beta 1 must
      // leave those of C as they are, bit for bit.
      x.multiply(zero, one);
      EXPECT_TRUE(same_bits(x.c.values(), nans<T>(x.c.size())));
      // Negative zero counts as 0 too: C isn't scaled but overwritten with positive zeros.
      x.multiply(zero, number<T>(-0.0, 0));
      for (int64_t i = 0; i < order; ++i) EXPECT_TRUE(same_bits(x.c.values()[i], zero));
      for (size_t i = 0; i < x.c.size(); ++i) store(x.c.data() + i, nans<T>(1)[0]); // at any address
      for (size_t i = 0; i < x.b.size(); ++i) store(x.b.data() + i, one);
      // With C full of NaNs again, beta 0 must not read it. Each element is a sum of `order` ones,
      // so order 5 gives 5.
      x.multiply(one, zero);
      EXPECT_TRUE(same_numbers<T>({x.c.values()[0]}, {number<T>(order)})) << letters;
    }
  }
  // Four terms of 1 * (1 + infinity i), times 2, make 8 in the real part. Multiplying by alpha's
  // imaginary 0 as well would put 0 * infinity, a NaN, there.
  mixed_call<T> x("NN", 4, 4, 4, ones, [=](size_t n, uint64_t) { return std::vector<T>(n, infinite); });
  x.multiply(number<T>(2), zero);
  EXPECT_TRUE(same_numbers<T>({x.c.values()[0]}, {number<T>(8, INFINITY)}));
}

// ---- small products, to the last bit ----

// Element (i, j): a(l) and b(l) are its factors, b as stored.
template <class T, class A, class B>
static T small_element(const mixed_call<T> &x, int64_t i, int64_t j, T alpha, T beta, T old, const A &a, const B &b) {
  using R = real_of<T>;
  constexpr bool single = sizeof(R) == 4;
  // Reals in 32 bytes: 8 floats or 4 doubles.
  constexpr int w = 32 / sizeof(R);
  const auto fma = [](R p, R q, R r) { return std::fma(p, q, r); };
  const bool clears = beta.re == 0 && beta.im == 0, keeps = beta.re == 1 && beta.im == 0;
  // Only capitals are recognized here, so callers must pass them. A 'C' for A means the same as
  // 'T', as A is real.
  const bool a_plain = x.transa == 'N', b_plain = x.transb == 'N', conjugated = x.transb == 'C';
  const R ar = alpha.re, ai = alpha.im, br = beta.re, bi = beta.im;

  // Here C is scaled first, then the terms join it one by one with rising l, alpha already
  // multiplied into B. The other cases sum the terms first and apply alpha to the sum.
  if (a_plain || conjugated) {
    T c = clears ? T{} : old;
    // The parts differ in which product is rounded by itself. With doubles and m = 7, rows 0 to 3
    // round bi * c.re first, rows 4 to 6 br * c.im.
    if (!clears && !keeps)
      c = {fma(br, c.re, -(bi * c.im)),
           single || i < x.m / 4 * 4 ? fma(br, c.im, bi * c.re) : fma(bi, c.re, br * c.im)};
    for (int64_t l = 0; l < x.k; ++l) {
      const T u = b(l);
      T f = {ar * u.re - ai * u.im, ar * u.im + ai * u.re};
      if (conjugated) {
        f = {ar * u.re + ai * u.im, ai * u.re - ar * u.im};
        // Same value, one rounding fewer in each part. With a plain A and k = 6 this holds for l =
        // 4 and 5, with a transposed A for every l.
        if (single && (!a_plain || l >= x.k / 4 * 4)) f = {fma(ai, u.im, ar * u.re), fma(ai, u.re, -(ar * u.im))};
      }
      c = {fma(a(l), f.re, c.re), fma(a(l), f.im, c.im)};
    }
    return c;
  }

  // `rounded` rounds the product before it is added; otherwise both happen in one fused step.
  const auto add = [&](T &sum, int64_t l, bool rounded) {
    const R f = a(l);
    const T u = b(l);
    sum = rounded ? T{sum.re + f * u.re, sum.im + f * u.im} : T{fma(f, u.re, sum.re), fma(f, u.im, sum.im)};
  };
  const T c = old;
  if (b_plain) {
    // Rows go in pairs, and an odd last row has other roundings: with m = 7, row 6.
    const bool in_pair = i < x.m / 2 * 2;
    const row_sum order{{{w, w, !in_pair}}, rounded_rest};
    const T s = add_up<T>(order, x.k, add);
    const T t = in_pair ? T{ar * s.re - ai * s.im, ar * s.im + ai * s.re}
                        : T{fma(ar, s.re, -(ai * s.im)), fma(ai, s.re, ar * s.im)};
    // Returns before `old` is used, as beta 0 must not read C.
    if (clears) return t;
    if (in_pair || (x.m == 1 && !single)) return {fma(br, c.re, t.re) - bi * c.im, fma(bi, c.re, t.im) + br * c.im};
    return {fma(-bi, c.im, fma(br, c.re, t.re)), fma(br, c.im, fma(bi, c.re, t.im))};
  }
  row_sum order = rounded_by_4;
  // With n = 11 and beta 0, columns 0 to 9 form pairs and column 10 keeps the default order. With
  // any other beta, columns 0 to 7 form a group of eight and columns 8 to 10 keep the default.
  if (clears && j < x.n / 2 * 2) order = i >= x.m / 4 * 4 ? running : single ? by_8 : by_4;
  if (!clears && j < x.n / 8 * 8) order = single ? rounded_one_by_one : one_by_one;
  const T s = add_up<T>(order, x.k, add);
  if (clears) return {fma(ar, s.re, -(ai * s.im)), fma(ai, s.re, ar * s.im)};
  // Beta 1 has no path of its own here; it goes through the same chain of fused steps.
  return {fma(ar, s.re, fma(br, c.re, fma(-ai, s.im, -(bi * c.im)))),
          fma(br, c.im, fma(bi, c.re, fma(ai, s.re, ar * s.im)))};
}

TYPED_TEST(mixed_products, small_bits) {
  using T = TypeParam;
  using R = real_of<T>;
  // Neither part is a binary fraction, so a changed order of operations can show in the last bit.
  const T alpha = number<T>(0.7, -0.3);
  for (const char *letters : {"NN", "NT", "NC", "TN", "TT", "TC"}) {
    for (const T &beta : {number<T>(0), number<T>(1), number<T>(1.1, 0.2)}) {
      for (const int64_t m : {1, 2, 3, 4, 5, 7, 35}) {
        for (const int64_t n : {1, 2, 3, 8, 11}) {
          for (const int64_t k : {1, 3, 4, 6, 9, 21, 71}) {
            if (m == 35 && k > 9 && k < 71) continue;
            mixed_call<T> x(letters, m, n, k, roughs<R>(), roughs<T>());
            const std::vector<T> old = x.c.values(), b = x.b.values();
            const std::vector<R> a = x.a.values();
            x.multiply_small(alpha, beta);
            const std::vector<T> got = x.c.values();
            for (int64_t j = 0; j < n; ++j) {
              for (int64_t i = 0; i < m; ++i) {
                // Factor l of row i lies along a row of a plain A and down a column of a
                // transposed one. With k = 6 and lda = 7, factor 2 of row 1 of a transposed A is
                // a[9].
                const auto from_a = [&](int64_t l) { return a[x.transa == 'N' ? i + l * x.lda : l + i * x.lda]; };
                const auto from_b = [&](int64_t l) { return b[x.transb == 'N' ? l + j * x.ldb : j + l * x.ldb]; };
                const int64_t at = i + j * x.ldc;
                ASSERT_TRUE(same_bits(got[at], small_element(x, i, j, alpha, beta, old[at], from_a, from_b)))
                    << letters << " " << m << " " << n << " " << k << " beta " << beta.re << " at " << i << " " << j;
              }
            }
          }
        }
      }
    }
  }
}

} // namespace zelk::test

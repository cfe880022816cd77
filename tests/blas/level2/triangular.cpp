// Products and solves with triangles, in full and packed storage, to the last bit.
#include "tests/blas/level2/model.h"

namespace zelk::test {

// Which of the triangular operations is meant; the model derives its direction and order from
// these four.
struct member {
  bool solves, upper, unit;
  char trans;
};

template <class T> static T quotient_of(T x, T d) {
  // Float elements are divided in double precision and rounded to float at the end, so the plain
  // formula with the squared norm suffices.
  if constexpr (std::is_same_v<T, zelk_complex_float>) {
    const double re = d.re, im = d.im, norm = re * re + im * im;
    return {float((x.re * re + x.im * im) / norm), float((x.im * re - x.re * im) / norm)};
  } else if constexpr (is_complex<T>) {
    // The part of d with the larger magnitude divides, which keeps |r| at most 1 and avoids
    // squaring d; equal magnitudes take the turned form. For x = 1 + 2i and d = 3 + 4i, r = 0.75
    // and norm = 6.25, which gives 0.44 + 0.08i.
    const bool turned = std::abs(d.im) >= std::abs(d.re); // x / d = (-i x) / (-i d)
    if (turned) {
      const double r = d.re / d.im, norm = (r * r + 1) * d.im;
      return {(x.re * r + x.im) / norm, (x.im * r - x.re) / norm};
    }
    const double r = d.im / d.re, norm = (r * r + 1) * d.re;
    return {(x.re + x.im * r) / norm, (x.im - x.re * r) / norm};
  } else {
    return x / d;
  }
}
// a * x, the products with a.im fused onto the others.
template <class T> static T diagonal_product(T a, T x) {
  if constexpr (is_complex<T>)
    return {std::fma(-a.im, x.im, x.re * a.re), std::fma(a.im, x.re, x.im * a.re)};
  else
    return a * x;
}

// Works in place on x with the columns offset to offset + n - 1 of a triangle of order m. Each
// group of columns has two parts: its block on the diagonal, and the rows outside it, which
// `others` handles.
template <class T> static std::vector<T> result(member me, int64_t m, int64_t n, int64_t offset,
                                                const stored_matrix<T> &a, std::vector<T> x) {
  // op(A) is upper for an upper triangle as it stands or a lower one transposed. An upper product
  // runs forward, since x[i] needs later elements that are still old; an upper solve runs
  // backward, since it needs them solved. Lower ones are the reverse.
  const bool plain = me.trans == 'N', gives_upper = me.upper == plain, forward = gives_upper != me.solves;
  const auto op = [&](int64_t i, int64_t j) { // element of op(A)
    return plain ? a(i, j) : me.trans == 'C' ? conjugate(a(j, i)) : a(j, i);
  };
  const int64_t width = is_complex<T> ? 4 : 8;
  for (int64_t done = 0; done < n; done += width) {
    const int64_t count = std::min(width, n - done);
    // With offset 0, n = 11 and a width of 8, forward groups are 0 to 7 and 8 to 10; backward ones
    // are 3 to 10 and then 0 to 2. The short group comes last either way.
    const int64_t begin = forward ? offset + done : offset + n - done - count, end = begin + count;
    const int64_t first = me.upper ? 0 : end, last = me.upper ? begin : m;
    // Plain members spread each x[k] over the rows outside the block; transposed ones gather these
    // rows into x[k] with a dot product. Solves negate x, so they subtract through the same
    // additions.
    const auto others = [&] {
      for (int64_t k = begin; k < end; ++k) {
        if (plain) {
          for (int64_t i = first; i < last; ++i) x[i] = add_fused(x[i], a(i, k), me.solves ? negated(x[k]) : x[k]);
        } else {
          const auto sum = dot<T, T>(
              last - first, [&](int64_t i) { return a(first + i, k); },
              [&](int64_t i) { return me.solves ? negated(x[first + i]) : x[first + i]; });
          x[k] = sum_of(x[k], sum.total(me.trans == 'C'));
        }
      }
    };
    // A plain product has to spread the block's elements before they change, and a transposed
    // solve has to take off the solved rows before it divides. The other two need the block
    // finished first.
    if (plain != me.solves) others();
    // Products inside the block read their factors from this copy, because x[i] is overwritten
    // while later rows still need its old value.
    const std::vector<T> old = x;
    for (int64_t k = 0; k < count; ++k) {
      if (me.solves) { // each element loses the solved ones, in their order
        // Row i follows the direction of the solve, so the k elements before it in that order are
        // already final.
        const int64_t i = forward ? begin + k : end - 1 - k;
        for (int64_t l = 0; l < k; ++l) {
          const int64_t j = forward ? begin + l : end - 1 - l;
          x[i] = add_fused(x[i], negated(x[j]), op(i, j));
        }
        if (!me.unit) x[i] = quotient_of(x[i], op(i, i));
      } else { // the nearest first
        const int64_t i = begin + k;
        if (!me.unit) x[i] = diagonal_product(op(i, i), x[i]);
        // From the diagonal outwards: in a block of rows 0 to 3, row 1 of an upper op(A) adds
        // columns 2 and 3, and row 3 of a lower one adds 2, 1 and 0.
        for (int64_t j = gives_upper ? i + 1 : i - 1; j >= begin && j < end; j += gives_upper ? 1 : -1)
          x[i] = add_fused(x[i], old[j], op(i, j));
      }
    }
    if (plain == me.solves) others();
  }
  return x;
}

// Products and solves have the same signatures, so `solves` has to tell the model which of them
// the pointers are.
template <class T> struct members {
  bool solves;
  void(*full) ZELK_TRMV_ARGS(T);
  void(*packed) ZELK_TPMV_ARGS(T);
  void(*full_share) ZELK_TRMV_KERNEL_ARGS(T);
  void(*packed_share) ZELK_TRMV_KERNEL_ARGS(T);
};

template <class T> static void check(const members<T> &call) {
  for (int64_t n : {1, 2, 4, 5, 8, 11, 16, 23, 37, 66, 131}) {
    auto values = rough_numbers<T>(n * n, 1);
    // Complex elements get 3 + 4i at i = 0, 4 + 3i at i = 3 and 3 + 3i at i = 2: a larger
    // imaginary part, a larger real part and a tie.
    for (int64_t i = 0; i < n; ++i) // both forms of a division, and its even case
      values[i * (n + 1)] = number<T>(3 + i % 2, i % 3 == 0 ? 4 - i % 2 : i % 3 == 1 ? -4 : 3 + i % 2);
    const auto x = rough_numbers<T>(n, 2);
    // Counts through two triangles, two kinds of diagonal and three forms of op(A). For example, 7
    // is a lower triangle, not unit, with T.
    for (int which = 0; which < 12; ++which) {
      const member me = {call.solves, which % 2 == 0, which / 2 % 2 == 0, "NTC"[which / 4]};
      auto stored = values;
      // A unit diagonal must not be read: NaN there would spread into the result.
      for (int64_t i = 0; me.unit && i < n; ++i) stored[i * (n + 1)] = nans<T>(1)[0];
      const auto full = make_triangle(me.upper, false, n, stored), packed = make_triangle(me.upper, true, n, stored);
      const guarded<T> a(full.data), ap(packed.data, 1);
      // X stands for a letter that isn't known, which has to mean lower, and not unit.
      const char uplo = me.upper ? 'u' : 'X', diag = me.unit ? 'u' : 'X';
      // An unknown letter has to mean transposed, too. For odd n, N and C are passed in lower
      // case: 0x20 is the bit that sets the two cases apart in ASCII.
      const char trans = me.trans == 'T' ? 'X' : n % 2 ? me.trans | 0x20 : me.trans;
      const auto want = result(me, n, n, 0, full, x);
      const int64_t lda = n + 3, ldp = me.upper ? 0 : n;
      SCOPED_TRACE(testing::Message() << (me.upper ? "upper " : "lower ") << me.trans << (me.unit ? " unit" : "")
                                      << " n=" << n << " solves=" << me.solves);
      for (int64_t inc : {1, 2, -1}) {
        guarded<T> in_full(spread(x, inc), 1), in_packed(spread(x, inc));
        call.full(&uplo, &trans, &diag, &n, a, &lda, in_full, &inc);
        ASSERT_TRUE(same_bits(in_full.values(), spread(want, inc))) << inc;
        call.packed(&uplo, &trans, &diag, &n, ap, in_packed, &inc);
        ASSERT_TRUE(same_bits(in_packed.values(), spread(want, inc))) << inc;
      }
      const int64_t offset = n / 3, count = n - offset - n / 4;
      // The order stays n, so a share also reads or changes elements of x outside its columns. For
      // n = 11 it has columns 3 to 8.
      const auto want_share = result(me, n, count, offset, full, x);
      guarded<T> in_full(x), in_packed(x);
      call.full_share(&uplo, &trans, &diag, &n, &count, &offset, a, &lda, in_full);
      call.packed_share(&uplo, &trans, &diag, &n, &count, &offset, ap, &ldp, in_packed);
      ASSERT_TRUE(both(same_bits(in_full.values(), want_share), same_bits(in_packed.values(), want_share)));
    }
  }
  // Transposed members add an empty sum, which makes +0 of -0; plain ones with ones on the diagonal do nothing.
  for (char trans : {'N', 'T'}) {
    // With one row and ones on the diagonal there is no element to read, so the matrix may be
    // null.
    const int64_t one = 1;
    T x = number<T>(-0.0, -0.0);
    call.full("U", &trans, "U", &one, nullptr, &one, &x, &one);
    ASSERT_TRUE(same_bits(x, trans == 'N' ? number<T>(-0.0, -0.0) : T{}));
  }
}

// The shares are named after the whole operations with _kernel behind them; the order is that of
// `members`.
#define MEMBERS(solves, t, full, packed)                                                                               \
  {                                                                                                                    \
    solves, zelk_blas_avx2_x##t##full, zelk_blas_avx2_x##t##packed, zelk_blas_avx2_x##t##full##_kernel,                \
        zelk_blas_avx2_x##t##packed##_kernel                                                                           \
  }

TEST(level2, triangular_products) {
  check<float>(MEMBERS(false, s, trmv, tpmv));
  check<double>(MEMBERS(false, d, trmv, tpmv));
  check<zelk_complex_float>(MEMBERS(false, c, trmv, tpmv));
  check<zelk_complex_double>(MEMBERS(false, z, trmv, tpmv));
}

TEST(level2, triangular_solves) {
  check<float>(MEMBERS(true, s, trsv, tpsv));
  check<double>(MEMBERS(true, d, trsv, tpsv));
  check<zelk_complex_float>(MEMBERS(true, c, trsv, tpsv));
  check<zelk_complex_double>(MEMBERS(true, z, trsv, tpsv));
}

} // namespace zelk::test

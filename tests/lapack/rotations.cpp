// Rotations and short reflectors against the plain chain.
#include <gtest/gtest.h>

#include <functional>

#include "tests/lapack/wide.h"
#include "tests/support/elements.h"
#include "tests/support/guarded.h"
#include "tests/support/matrix.h"
#include "zelk_avx2/lapack_rotations.h"

using namespace zelk;
using namespace zelk::test;

namespace {

// Declared without a body, so a type outside the four below fails to compile. The specialisations
// let one generic test body reach the routines of the type it runs for.
// `sequences[which][backward]` has the rows lv, lt, lb and the columns f, b, and the loops of the
// first test rely on that order.
template <class T> struct rotations_of;
#define ROTATIONS(R, T, t)                                                                                             \
  template <> struct rotations_of<T> {                                                                                 \
    using sequence = void ZELK_LASR_ARGS(R, T);                                                                        \
    static constexpr sequence *sequences[3][2] = {                                                                     \
        {zelk_lapack_ps_avx2_##t##lasr_lvf, zelk_lapack_ps_avx2_##t##lasr_lvb},                                        \
        {zelk_lapack_ps_avx2_##t##lasr_ltf, zelk_lapack_ps_avx2_##t##lasr_ltb},                                        \
        {zelk_lapack_ps_avx2_##t##lasr_lbf, zelk_lapack_ps_avx2_##t##lasr_lbb}};                                       \
    static constexpr auto vectors = zelk_lapack_ps_avx2_##t##lartv;                                                    \
    static constexpr auto two = zelk_lapack_ps_avx2_##t##rot2;                                                         \
    static constexpr auto three = zelk_lapack_ps_avx2_##t##rot3;                                                       \
  };
ROTATIONS(float, float, s)
ROTATIONS(double, double, d)
ROTATIONS(float, zelk_complex_float, c)
ROTATIONS(double, zelk_complex_double, z)

// One rotation of two numbers: the cosine's products are fused, or for the second number the sine's.
template <class R> void turn(R &x, R &y, R c, R s, bool other) {
  // Both results come from the old x and y, so neither may be stored before the other is computed.
  // Which product is rounded before the fused step decides the last bit: normally s * x is rounded
  // and c * y fused, with `other` it is the reverse.
  const R first = std::fma(c, x, s * y), second = other ? std::fma(-s, x, c * y) : std::fma(c, y, -(s * x));
  x = first;
  y = second;
}

} // namespace

TEST(rotations, sequences_bit_for_bit) {
  for_each_type([](auto type) {
    using T = decltype(type);
    using R = real_of<T>;
    for (const int64_t m : {1, 2, 3, 5, 6, 9, 66, 70}) {
      for (const int64_t n : {0, 1, 3, 4, 7, 27}) {
        // The stride leaves one unused element below each column. The comparison covers the whole
        // storage, so a write there shows up too.
        const int64_t lda = m + 1;
        const std::vector<T> before = rough_numbers<T>(lda * n, m);
        // With m = 1 there are no rotations and with n = 0 no columns; the matrix must then come
        // back unchanged.
        const std::vector<R> c = rough_numbers<R>(m - 1, 2), s = rough_numbers<R>(m - 1, 3);
        for (int which = 0; which < 3; ++which) {
          for (const bool backward : {false, true}) {
            std::vector<T> want = before;
            for (int64_t j = 0; j < n; ++j) {
              for (int64_t step = 0; step < m - 1; ++step) {
                // For m = 5, k runs 0, 1, 2, 3 forward and 3, 2, 1, 0 backward. The rotations
                // share rows, so the order changes the result.
                const int64_t k = backward ? m - 2 - step : step;
                // Rotation k turns rows k and k + 1 for 0, the first row and k + 1 for 1, and k
                // and the last row for 2.
                const int64_t p = which == 1 ? 0 : k, q = which == 2 ? m - 1 : k + 1;
                // The bits must follow the routine's grouping by four: the other form applies in
                // the columns left over, for the steps that fill whole groups. With n = 7 and m =
                // 6 that is columns 4 to 6 in steps 0 to 3, while step 4 is normal again.
                const bool other =
                    !is_complex<T> && which == 0 && !backward && j >= n / 4 * 4 && step < (m - 1) / 4 * 4;
                // c and s are real, so the parts of a complex element are turned as separate real
                // numbers.
                R *x = reinterpret_cast<R *>(&want[p + j * lda]), *y = reinterpret_cast<R *>(&want[q + j * lda]);
                for (int part = 0; part < parts<T>; ++part) turn(x[part], y[part], c[k], s[k], other);
              }
            }
            guarded<T> a(before);
            rotations_of<T>::sequences[which][backward](&m, &n, guarded<R>(c), guarded<R>(s), a, &lda);
            EXPECT_TRUE(same_bits(a.values(), want)) << which << backward << " " << m << " " << n;
          }
        }
      }
    }
  });
}

TEST(rotations, vectors_and_short_reflectors) {
  for_each_type([](auto type) {
    using T = decltype(type);
    using R = real_of<T>;
    const auto conjugated = [](T x) { return zelk::test::conjugate(x); };
    const auto minus = [](T x, T y) { return sum_of(x, negated(y)); };
    for (const int64_t n : {0, 1, 3, 4, 9, 37}) {
      for (const int64_t inc : {1, 2}) {
        const int64_t size = n * inc;
        // Sums and products of small whole numbers are exact, so a distance of 0 can be demanded
        // in whatever order the routine works. c and s need not belong to one angle, as only the
        // formulas are tested.
        const std::vector<T> x = whole_numbers<T>(size, 1), y = whole_numbers<T>(size, 2),
                             z = whole_numbers<T>(size, 3), s = whole_numbers<T>(size, 4);
        const std::vector<R> c = whole_numbers<R>(size, 5);
        std::vector<T> x1 = x, y1 = y, x2 = x, y2 = y, x3 = x, y3 = y, z3 = z;
        const T tau = zelk::test::number<T>(2, 1), v = zelk::test::number<T>(-1, 2), w = zelk::test::number<T>(3, -2);
        // With inc = 2 the elements between keep their old values in x1 and y1, and the comparison
        // includes them.
        for (int64_t i = 0; i < size; i += inc) {
          const T by = zelk::test::number<T>(c[i]);
          x1[i] = sum_of(product_of(by, x[i]), product_of(s[i], y[i]));
          y1[i] = minus(product_of(by, y[i]), product_of(conjugated(s[i]), x[i]));
        }
        // The reflector is I - tau * u * u^H with u = (1, conj(v)), or (1, conj(v), conj(w)) when
        // z takes part.
        for (int64_t i = 0; i < size; ++i) {
          const T sum = sum_of(x[i], product_of(v, y[i]));
          const T h = product_of(tau, sum), g = product_of(tau, sum_of(sum, product_of(w, z[i])));
          x2[i] = minus(x[i], h);
          y2[i] = minus(y[i], product_of(conjugated(v), h));
          x3[i] = minus(x[i], g);
          y3[i] = minus(y[i], product_of(conjugated(v), g));
          z3[i] = minus(z[i], product_of(conjugated(w), g));
        }
        guarded<T> gx(x), gy(y), hx(x), hy(y), ix(x), iy(y), iz(z);
        rotations_of<T>::vectors(&n, gx, &inc, gy, &inc, guarded<R>(c), guarded<T>(s), &inc);
        EXPECT_EQ(distance_of(gx.values(), x1) + distance_of(gy.values(), y1), 0) << n << " " << inc;
        // The strides are null here, and the expected values cover `size` neighbouring elements,
        // so inc = 2 merely gives further lengths such as 18 and 74.
        rotations_of<T>::two(&size, hx, nullptr, hy, nullptr, &tau, &v);
        EXPECT_EQ(distance_of(hx.values(), x2) + distance_of(hy.values(), y2), 0) << size;
        rotations_of<T>::three(&size, ix, nullptr, iy, nullptr, iz, nullptr, &tau, &v, &w);
        EXPECT_EQ(distance_of(ix.values(), x3) + distance_of(iy.values(), y3) + distance_of(iz.values(), z3), 0)
            << size;
      }
    }
  });
}

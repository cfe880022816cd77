// Products, steps and quotients of single elements and of registers.
#include <gtest/gtest.h>

#include "rounding/quotients.h"
#include "rounding/scaling.h"
#include "rounding/steps.h"
#include "tests/support/elements.h"
#include "tests/support/fill.h"

namespace zelk::test {

// A register gives each of its elements the bits that the element gets alone, in registers of all widths.
template <class T, class V, class Work> void expect_alike(const char *name, const Work &work) {
  // Counts elements, not reals: 32 bytes hold eight floats but only two complex doubles.
  constexpr int width = sizeof(V) / sizeof(T);
  for (int seed = 1; seed < 20; ++seed) {
    // One array holds the three operands in turn: sum, then a, then b, each of width elements.
    // Element i of the register must match the work done on the i-th of each.
    const auto all = rough_numbers<T>(3 * width, seed);
    T got[width], want[width];
    // The T{} is passed for its type alone. It tells the work which element a register holds, as a
    // register of floats could hold real or complex ones.
    store(got, work(T{}, load<V>(&all[0]), load<V>(&all[width]), load<V>(&all[2 * width])));
    for (int i = 0; i < width; ++i) want[i] = work(T{}, all[i], all[width + i], all[2 * width + i]);
    ASSERT_TRUE(same_bits(got, want, width))
        << name << (is_complex<T> ? ", complex, " : ", real, ") << width << " elements of " << sizeof(T) << " bytes";
  }
}

// Turns an expression in sum, a and b into a generic function, used with V as the element itself
// and as a register of one element, of 16 bytes and of 32 bytes. E stays the element type in all
// of them. The casts to void quiet warnings where an expression leaves out sum or b.
#define ALIKE(...)                                                                                                     \
  for_each_type([]<class T>(T) {                                                                                       \
    const auto work = []<class E, class V>(E, V sum, V a, V b) -> V {                                                  \
      (void)sum, (void)b;                                                                                              \
      return __VA_ARGS__;                                                                                              \
    };                                                                                                                 \
    expect_alike<T, zelk::elements<T, 1>>(#__VA_ARGS__, work);                                                         \
    expect_alike<T, zelk::elements<T, 16 / sizeof(T)>>(#__VA_ARGS__, work);                                            \
    expect_alike<T, zelk::elements<T, 32 / sizeof(T)>>(#__VA_ARGS__, work);                                            \
  })

TEST(rounding, registers_round_as_elements_do) {
  ALIKE(zelk::times<E>(a, b));
  ALIKE(zelk::crossed<E>(a, b));
  ALIKE(zelk::rounded_product<E>(a, zelk::number<E>(0.7f)));
  // The coefficient is a single element in both runs, and the fixed seed makes it the same number,
  // so only the handling of a can differ.
  ALIKE(zelk::scaled_entry(rough_numbers<E>(1, 3)[0], a));
  ALIKE(zelk::scaled_entry(rough_numbers<E>(1, 3)[0], a, false));
  ALIKE(zelk::scaled_entry<true>(rough_numbers<E>(1, 3)[0], a));
  ALIKE(zelk::scaled_entry<true>(rough_numbers<E>(1, 3)[0], a, false));
  ALIKE(zelk::plain_step::add<E, false>(sum, a, b));
  ALIKE(zelk::plain_step::add<E, true>(sum, a, b));
  ALIKE(zelk::conjugated_step::add<E, false>(sum, a, b));
  ALIKE(zelk::conjugated_step::add<E, true>(sum, a, b));
  ALIKE(zelk::add_half_fused<E>(sum, a, b));
  ALIKE(zelk::add_whole_product<E>(sum, a, b));
  ALIKE(zelk::half_whole_step::add<E, false>(sum, a, b));
  ALIKE(zelk::whole_product_step::add<E, false>(sum, a, b));
  ALIKE(zelk::crossed_step::add<E, false>(sum, a, b));
  ALIKE(zelk::taken_by_parts_step::add<E, false>(sum, a, b));
  ALIKE(zelk::taken_whole_step::add<E, false>(sum, a, b));
  ALIKE(zelk::add_conjugate<E>(sum, a, b));
  ALIKE(zelk::difference_step<false>::add<E, false>(sum, a, b));
  ALIKE(zelk::difference_step<false>::add<E, true>(sum, a, b));
  ALIKE(zelk::difference_step<true>::add<E, false>(sum, a, b));
  ALIKE(zelk::difference_step<true>::add<E, true>(sum, a, b));
  ALIKE(zelk::pivot<E>(zelk::number<E>(0.7f), true).apply(a));
  ALIKE(zelk::pivot<E>(zelk::number<E>(0.7f), false).apply(a));
  ALIKE(zelk::conjugating<zelk::plain_step>::add<E, false>(sum, a, b));
  // Kept out of ALIKE because the two calls are written differently: for a single element its type
  // is deduced, for a register it has to be named. It is run for complex elements only.
  const auto turned = []<class E, class V>(E, V sum, V a, V b) -> V {
    if constexpr (std::is_same_v<E, V>)
      return zelk::add_rounded_then_subtract<true>(sum, a, b);
    else
      return zelk::add_rounded_then_subtract<E, true>(sum, a, b);
  };
  expect_alike<zelk_complex_float, reg<float>>("turned", turned);
  expect_alike<zelk_complex_double, reg<double>>("turned", turned);
}

// On whole numbers all forms agree, so what is conjugated or subtracted shows.
TEST(rounding, steps_add_what_they_say) {
  for_each_type([]<class T>(T) {
    const auto all = whole_numbers<T>(3 * 50);
    // Each round takes three neighbouring numbers, so the array's length must be a multiple of 3.
    for (size_t i = 0; i < all.size(); i += 3) {
      const T sum = all[i], a = all[i + 1], b = all[i + 2];
      // For a = 1 + 2i and b = 3 + i the product is 1 + 7i, with a conjugated 5 - 5i. A step that
      // conjugates when it shouldn't, or the other way round, is therefore off by far more than
      // rounding. The steps that subtract get -a below, to end at the same sum.
      const T plain = sum_of(sum, product_of(a, b)), conjugated = sum_of(sum, product_of(conjugate(a), b));
      const T sums[] = {zelk::plain_step::add<T, false>(sum, a, b),
                        zelk::plain_step::add<T, true>(sum, a, b),
                        zelk::add_half_fused(sum, a, b),
                        zelk::add_whole_product(sum, a, b),
                        zelk::add_half_whole(sum, a, b),
                        zelk::whole_product_step::add<T, false>(sum, a, b),
                        zelk::crossed_step::add<T, false>(sum, a, b),
                        zelk::range_step<true>::add<T, false>(sum, a, b),
                        zelk::taken_by_parts_step::add<T, false>(sum, negated(a), b),
                        zelk::taken_whole_step::add<T, false>(sum, negated(a), b),
                        sum_of(sum, zelk::scaled_entry(a, b)),
                        zelk::difference_step<>::add<T, false>(sum, a, b),
                        zelk::difference_step<>::add<T, true>(sum, a, b),
                        zelk::add_rounded_then_subtract(sum, a, b),
                        sum_of(sum, zelk::crossed(a, b)),
                        sum_of(sum, zelk::rounded_product(a, b))};
      // The difference is tested for zero rather than the bits compared, since forms may rightly
      // differ in the sign of a zero.
      for (const T &s : sums) EXPECT_TRUE(zelk::is_zero(sum_of(s, product_of(number<T>(-1), plain))));
      // All of these conjugate a. scaled_entry<true> conjugates its second argument, so a and b
      // are given to it in reverse.
      for (const T &s :
           {zelk::conjugated_step::add<T, false>(sum, a, b), zelk::add_conjugate(sum, a, b),
            zelk::difference_step<true>::add<T, false>(sum, a, b), zelk::difference_step<true>::add<T, true>(sum, a, b),
            zelk::conjugating<zelk::plain_step>::add<T, false>(sum, a, b),
            zelk::add_rounded_then_subtract<true>(sum, a, b), sum_of(sum, zelk::scaled_entry<true>(b, a)),
            sum_of(sum, zelk::scaled_entry<true>(b, a, false))})
        EXPECT_TRUE(zelk::is_zero(sum_of(s, product_of(number<T>(-1), conjugated))));
    }
  });
}

// The orders of alpha·s + beta·y, written out.
template <scaling_order how, class T> void check_scaled_sum() {
  // Four numbers make one case: alpha, s, beta and the old y.
  const auto all = rough_numbers<T>(4 * 20);
  for (size_t i = 0; i < all.size(); i += 4) {
    const T a = all[i], s = all[i + 1], b = all[i + 2], old = all[i + 3];
    // The innermost product is rounded by itself and each fma around it rounds once more, so the
    // nesting is the order. how picks the entry by its value, so this list must follow the order
    // of the enumerators.
    const real_of<T> parts[] = {fma(a.re, s.im, fma(a.im, s.re, fma(b.re, old.im, b.im * old.re))),
                                fma(a.im, s.re, fma(a.re, s.im, fma(b.re, old.im, b.im * old.re))),
                                fma(b.re, old.im, fma(b.im, old.re, fma(a.re, s.im, a.im * s.re))),
                                fma(b.re, old.im, fma(b.im, old.re, fma(a.im, s.re, a.re * s.im)))};
    // The real part is the same for all four orders; they differ in the imaginary part alone.
    const T want{fma(a.re, s.re, fma(b.re, old.re, fma(-a.im, s.im, -(b.im * old.im)))), parts[int(how)]};
    T y = old;
    put_sum<how>(a, s, b, &y);
    EXPECT_TRUE(same_bits(y, want));

    constexpr bool alpha_first = how == scaling_order::y_alpha_s || how == scaling_order::alpha_s_y;
    // With beta zero the old y must not be read: a NaN times zero is still NaN and would show in
    // the result. What remains is one product, whose bits depend on which factor comes first.
    y = nans<T>(1)[0];
    put_sum<how>(a, s, T{}, &y);
    EXPECT_TRUE(same_bits(y, alpha_first ? zelk::times(a, s) : zelk::times(s, a)));
  }
}

template <class T> void check_scaling() {
  check_scaled_sum<scaling_order::y_alpha_s, T>();
  check_scaled_sum<scaling_order::y_s_alpha, T>();
  check_scaled_sum<scaling_order::alpha_s_y, T>();
  check_scaled_sum<scaling_order::s_alpha_y, T>();
  const T beta = rough_numbers<T>(1, 3)[0];
  // Seven elements, so that a rest is left over after the full registers.
  std::vector<T> y = rough_numbers<T>(7), want = y;
  zelk::scale_all<true>(7, beta, y.data());
  // Complex doubles from the fifth on expect beta as the second factor, all others as the first.
  // The order matters to the bits, because it decides which partial product is rounded before the
  // fma.
  for (size_t i = 0; i < 7; ++i)
    want[i] = sizeof(T) == 16 && i >= 4 ? zelk::times(want[i], beta) : zelk::times(beta, want[i]);
  EXPECT_TRUE(same_bits(y, want));
}
TEST(rounding, scaling) {
  check_scaling<zelk_complex_float>();
  check_scaling<zelk_complex_double>();
}

TEST(rounding, quotients_keep_to_the_whole_range) {
  for_each_type([]<class T>(T) {
    using R = real_of<T>;
    // The squared size of d is 25 · 2^(2 · power). At 120 for float and 1000 for double that
    // overflows, and at the negative powers it vanishes, so a quotient that forms it unscaled
    // fails here.
    for (int power : {0, sizeof(R) == 4 ? 120 : 1000, sizeof(R) == 4 ? -120 : -1000}) {
      const T d = number<T>(std::ldexp(4, power), std::ldexp(3, power)), x = number<T>(2, -6);
      // (2 - 6i)(4 + 3i) = 26 - 18i, times the power of two: exact and still in range, so the
      // quotient can be asked for to the bit.
      const T xd = zelk::times(x, d);
      for (const T &q : {zelk::quotient(xd, d), zelk::quotient_by_reciprocal(xd, d)}) EXPECT_TRUE(same_bits(q, x));
      // The reciprocal of 4 + 3i is 0.16 - 0.12i, which binary can't hold, hence a tolerance for
      // complex numbers. A real d is a power of two and its reciprocal is exact.
      const T rest = sum_of(zelk::times(zelk::reciprocal(d), d), number<T>(-1));
      if constexpr (is_complex<T>)
        EXPECT_LT(std::abs(rest.re) + std::abs(rest.im), 1e-6);
      else
        EXPECT_EQ(rest, 0);
    }
  });
  // Dividing and multiplying by a reciprocal round differently.
  EXPECT_EQ(zelk::quotient(5.0, 49.0), 5.0 / 49);
  // 1/49 is rounded before the product is rounded again, where the quotient above rounds just
  // once.
  EXPECT_EQ(zelk::quotient_by_reciprocal(5.0, 49.0), 5 * (1 / 49.0));
}

} // namespace zelk::test

// Sums in all their orders against the scalar model, to the last bit.
#include <gtest/gtest.h>

#include "rounding/orders.h"
#include "rounding/terms.h"
#include "tests/support/elements.h"
#include "tests/support/fill.h"
#include "tests/support/sums.h"

namespace zelk::test {

// Terms packed in registers, at steps, and for several right-hand sides at once; with a start value and subtracted.
template <row_sum how, class T> void check_order(const char *name) {
  using V = reg<real_of<T>>;
  constexpr int width = sizeof(V) / sizeof(T);
  // Lengths on, just below and just above the multiples of 4, 8, 16, 32 and 64, where blocks end
  // and rests begin, and the empty sum.
  for (int64_t n : {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 11, 13, 15, 16, 17, 22, 31, 32, 35, 47, 63, 64, 70, 79, 133}) {
    SCOPED_TRACE(testing::Message() << name << ", " << n << " terms of " << sizeof(T) << " bytes");
    // x is twice as long because the second form reads it at steps of 2.
    const auto a = rough_numbers<T>(n, 1), x = rough_numbers<T>(2 * n, 2);
    const T start = rough_numbers<T>(1, 3)[0];
    // Computes one product at a time, while add_up settles the order and tells which products are
    // rounded before they are added. Subtraction negates a, which is exact, so it brings no
    // rounding of its own.
    const auto model = [&](int step, bool subtracts, std::optional<T> start) {
      const auto add = [&](T &sum, int64_t i, bool rounded) {
        T v = a[i];
        if constexpr (is_complex<T>)
          v = subtracts ? T{-v.re, -v.im} : v;
        else
          v = subtracts ? -v : v;
        sum = rounded ? plain_step::add<T, true>(sum, v, x[i * step]) : plain_step::add<T, false>(sum, v, x[i * step]);
      };
      return add_up<T>(how, n, add, start);
    };
    const in_a_row<T> first{a.data()};
    const at_steps<T> second{x.data(), 2};
    const T plain = to_element<T>(sum_row<how>(0, n, products_of(first, in_a_row<T>{x.data()})));
    EXPECT_TRUE(same_bits(plain, model(1, false, {})));
    // Start value, step and subtraction are tested together; the model gets the same three.
    const T begun =
        to_element<T>(sum_row<how>(0, n, products_of<subtracted<plain_step>>(first, second), to_register<T>(start)));
    EXPECT_TRUE(same_bits(begun, model(2, true, start)));

    // Every element of the registers holds the same pair of factors, so each side must arrive at
    // the one scalar sum, start value included.
    const auto add = [&](V &sum, int64_t i, bool rounded) {
      const V va = broadcast_element<V>(a[i]), vx = broadcast_element<V>(x[i]);
      sum = rounded ? plain_step::add<T, true>(sum, va, vx) : plain_step::add<T, false>(sum, va, vx);
    };
    T sides[width];
    store(sides, sum_row<how>(0, n, one_at_a_time<V>(add), broadcast_element<V>(start)));
    for (const T &side : sides) EXPECT_TRUE(same_bits(side, model(1, false, start)));
  }
}

// Variadic because the braces of a row_sum hold commas, which the preprocessor takes for
// separators of arguments. The text of the order also serves as its name in failures.
#define CHECK(...) for_each_type([]<class T>(T) { check_order<__VA_ARGS__, T>(#__VA_ARGS__); })

TEST(orders, agree_with_the_model) {
  CHECK(one_by_one);
  CHECK(running);
  CHECK(by_4_2);
  CHECK(by_16_4_2);
  CHECK(by_64_16_4);
  CHECK(quarters_32_4);
  CHECK(folded_by_4);
  CHECK(folded_pairs);
  // Neighbouring registers; a rest in the partial sums; one apart, of which two products are rounded.
  CHECK(row_sum{{{64, 64, false, meeting::neighbours}, {8, 8}}});
  CHECK(row_sum{{{8, 8, true}}, {.rounded = 3, .goes = rest_place::into_partial_sums}});
  // The second block has length 0 in its first field, unlike the others, and the rest is kept
  // apart, so this order runs through a mixture of the settings above.
  CHECK(row_sum{{{8, 8}, {0, 4, false, meeting::neighbours}}, {.rounded = 2, .goes = rest_place::apart}});
}

} // namespace zelk::test

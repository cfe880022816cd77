// Elements in lanes: in, through arithmetic and back, in their own type and wider.
#include "simd/lanes.h"

#include <gtest/gtest.h>

#include "rounding/steps.h"
#include "tests/support/elements.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"

namespace zelk::test {

// y[i] := y[i] + t * x[i * inc] for all rows, in lanes of W.
template <class W, class T> void check_lanes(int64_t inc) {
  constexpr int64_t w = full_lanes<lane_number<W>>;
  // For w = 8 the lengths are 0, 1, 7, 8 and 21: nothing, less than a full group, exactly one
  // group, and two groups with a rest of 5.
  for (int64_t n : {int64_t(0), int64_t(1), w - 1, w, 2 * w + w / 2 + 1}) {
    const auto old = whole_numbers<T>(n, 1), strided = whole_numbers<T>(n * inc, 2);
    const T t = number<T>(3, -2);
    guarded<T> x(n * inc), y(n);
    std::copy(strided.begin(), strided.end(), x.data());
    std::copy(old.begin(), old.end(), y.data());
    int64_t next = 0;
    in_lanes<W, 2>(0, n, [&]<class N>(N, int64_t i) {
      EXPECT_EQ(i, next);
      // A piece has to start where the one before it ended; with the check against n after the
      // loop, no element is left out or done twice.
      next = i + lanes<N>;
      const N others = inc == 1 ? load_lanes<N>(x.data() + i) : gather<N>(x.data() + i * inc, inc);
      store_lanes(y.data() + i, plain_step::add<N, false>(load_lanes<N>(y.data() + i), spread<N>(t), others));
    });
    EXPECT_EQ(next, n);
    std::vector<T> want(n);
    // The model works element by element in T, even where the lanes compute in the wider W, and
    // the comparison is of bits.
    for (int64_t i = 0; i < n; ++i) want[i] = sum_of(old[i], product_of(t, strided[i * inc]));
    EXPECT_TRUE(same_bits(y.data(), want.data(), n)) << n << " elements of " << sizeof(T) << " as " << sizeof(W);
  }
}

TEST(simd, lanes) {
  for (int64_t inc : {1, 3}) {
    for_each_type([=]<class T>(T) { check_lanes<T, T>(inc); });
    // Here w counts lanes of double while memory holds float.
    check_lanes<double, float>(inc);
    check_lanes<zelk_complex_double, zelk_complex_float>(inc);
  }
}

} // namespace zelk::test

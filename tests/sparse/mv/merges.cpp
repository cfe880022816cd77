// The merges of partial vectors: their orders, their ranges, and what they don't read.
#include "rounding/products.h"
#include "sparse/kernels.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"
#include "tests/support/steps.h"

#include <gtest/gtest.h>

namespace zelk::test::ZELK_WIDTH {

using namespace zelk::ZELK_WIDTH;

// Checks, to the last bit, the kernels that add up partial result vectors lying step elements
// apart. The function merged models one element of merge1: it adds in the order expected for that
// number of vectors, with sum working from left to right. The order also depends on where the
// element lies, in a whole block or in the tail behind the blocks. check_merges runs 0 to 11
// vectors through merge1 and through merge, whose model is a chain of fused additions.
template <class T> static T sum(T a, T b) { return sum_of(a, b); }
template <class T, class... Rest> static T sum(T a, T b, Rest... rest) { return sum(sum_of(a, b), rest...); }

// One element; p are the partial vectors' elements.
template <class T> static T merged(const std::vector<T> &p, T y, bool in_tail) {
  constexpr bool single = sizeof(real_of<T>) == 4, complex_single = single && is_complex<T>;
  const size_t n = p.size();
  // Eight vectors, and ten or more, are added to y one by one with y first. With the other counts
  // the sum starts from partial vectors and y comes in later.
  if (n == 8 || n > 9) {
    for (T x : p) y = sum(y, x);
    return y;
  }
  const auto in_turn = [&] {
    T s = p[0];
    for (size_t k = 1; k < n; ++k) s = sum(s, p[k]);
    return sum(s, y);
  };
  // In whole blocks just the real types with seven or nine vectors add in pairs; the rest go in
  // turn, with y last.
  if (!in_tail) {
    if (!is_complex<T> && n == 7) return sum(sum(sum(p[0], p[1]), sum(p[2], p[3])), sum(sum(p[6], y), sum(p[4], p[5])));
    if (!is_complex<T> && n == 9)
      return sum(sum(sum(p[4], p[5]), sum(p[6], p[7])), sum(sum(sum(p[0], p[1]), sum(p[2], p[3])), sum(p[8], y)));
    return in_turn();
  }
  // With three vectors or fewer there is no p[3] to read; four then stays zero and no case uses
  // it.
  const T four = n > 3 ? sum(sum(p[0], p[1]), sum(p[2], p[3])) : T{};
  if (complex_single) {
    switch (n) {
    case 3:
      return sum(sum(p[0], p[1]), sum(p[2], y));
    case 4:
      return sum(four, y);
    case 5:
      return sum(four, sum(p[4], y));
    case 6:
      return sum(four, sum(p[4], p[5], y));
    case 7:
      return sum(sum(four, sum(p[4], p[5], p[6])), y);
    case 9:
      if (wide_index) return sum(sum(p[0], p[1], p[4], p[6], p[8]), sum(p[2], p[3], p[5], p[7], y));
      return sum(sum(four, sum(p[4], p[5], p[6])), sum(p[7], p[8], y));
    }
  } else if (!is_complex<T> && wide_index && (n == 5 || n == 6)) {
    return n == 5 ? sum(four, p[4], y) : sum(four, p[4], p[5], y);
  } else if (!is_complex<T> && single && n == 9) {
    const T seven = sum(four, sum(p[4], p[5], p[6]));
    return wide_index ? sum(seven, p[7], p[8], y) : sum(seven, sum(p[7], p[8], y));
  }
  return in_turn();
}

template <class T> static void check_merges() {
  // The range holds two whole blocks of 32 bytes and the longest possible tail. For float, end is
  // 3 + 16 + 7 = 26 and body_end is 26 - 23 % 8 = 19.
  constexpr index_t start = 3, end = 3 + 2 * 32 / sizeof(T) + 32 / sizeof(T) - 1, length = end + 2, step = length + 3;
  constexpr index_t block = 32 / sizeof(T), body_end = end - (end - start) % block;
  const auto y = rough_numbers<T>(length, 1), scalars = rough_numbers<T>(2, 2);
  const T alpha = scalars[0];
  for (index_t count : {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}) {
    // Even for count 0 one vector is there, since the model of merge below takes in the first
    // vector whatever the count.
    const guarded<T> partials(rough_numbers<T>(std::max<index_t>(count, 1) * step, 3), 1);
    const std::vector<T> all = partials.values();
    guarded<T> plain(y, 1);
    EXPECT_EQ(mv_kernels<T>::merge1(start, end, step, count, partials, plain), plain.data());
    std::vector<T> expected = y;
    for (index_t i = start; i < end && count > 0; ++i) {
      std::vector<T> p;
      for (index_t k = 0; k < count; ++k) p.push_back(all[k * step + i]);
      expected[i] = merged(p, y[i], i >= body_end);
    }
    EXPECT_TRUE(same_bits(plain.values(), expected)) << count << " vectors of size " << sizeof(T);

    for (T beta : {scalars[1], T{}}) {
      // With beta zero the old y is all NaN, so a kernel that reads it gives itself away in the
      // result.
      const std::vector<T> old = is_zero(beta) ? nans<T>(length) : y;
      guarded<T> scaled(old);
      EXPECT_EQ(mv_kernels<T>::merge(start, end, step, count, alpha, beta, partials, scaled), scaled.data());
      const std::vector<T> got = scaled.values();
      EXPECT_TRUE(both(same_bits(got[start - 1], old[start - 1]), same_bits(got[end], old[end])));
      for (index_t i = start; i < end; ++i) {
        // The first vector is scaled as the unit matrix scales x.
        T s;
        mv_kernels<T>::by_rows(0, 1, 0, nullptr, nullptr, nullptr, nullptr, alpha, beta, &all[i], &(s = old[i]),
                               sparse_as_is, {sparse_diagonal, sparse_full, sparse_unit});
        for (index_t k = 1; k < count; ++k) s = add_fused(s, alpha, all[k * step + i]);
        EXPECT_TRUE(same_bits(got[i], s)) << count << " vectors of size " << sizeof(T) << ", element " << i;
      }
    }
    // An empty and a reversed range must leave y as the first merge1 made it.
    mv_kernels<T>::merge1(5, 5, step, count, partials, plain);
    mv_kernels<T>::merge(5, 4, step, count, alpha, alpha, partials, plain);
    EXPECT_TRUE(same_bits(plain.values(), expected));
  }
}

TEST(sparse_mv, merges_partial_vectors) {
  check_merges<float>();
  check_merges<double>();
  check_merges<zelk_complex_float>();
  check_merges<zelk_complex_double>();
}

} // namespace zelk::test::ZELK_WIDTH

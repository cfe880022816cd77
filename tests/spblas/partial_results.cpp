// Sums of partial results: which elements are added, and in which order. All types are sums of real numbers.
#include <algorithm>

#include <gtest/gtest.h>

#include "simd/width.h"
#include "tests/support/elements.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"
#include "zelk_avx2/spblas_arith.h"

namespace zelk::ZELK_WIDTH::test {

using namespace zelk::test;

// The vectors' values for one element, in the order of their numbers.
template <class T> using addends = std::vector<T>;

// Adds strictly from left to right, rounding after each addition. If from equals q.size(), y comes
// back unchanged, so the other models can hand over a remainder that may be empty.
template <class T> T in_turn(T y, const addends<T> &q, size_t from = 0) {
  for (; from < q.size(); ++from) y = sum_of(y, q[from]);
  return y;
}
// Those behind the last whole four come in reverse.
template <class T> T last_reversed(T y, addends<T> q) {
  // Of seven addends the first four stay in place, and the order becomes 0, 1, 2, 3, 6, 5, 4.
  std::reverse(q.begin() + q.size() / 4 * 4, q.end());
  return in_turn(y, q);
}
template <class T> T cross(const T *u) { return sum_of(sum_of(u[0], u[2]), sum_of(u[1], u[3])); }
template <class T> T in_eights(T y, const addends<T> &q) {
  const size_t whole = q.size() / 8 * 8;
  // One sum for each remainder of k by 8. With 17 addends s[0] becomes q[0] + q[8], and q[16] is
  // left for in_turn.
  T s[8] = {};
  for (size_t k = 0; k < whole; ++k) s[k % 8] = sum_of(s[k % 8], q[k]);
  const T even = sum_of(sum_of(s[0], s[2]), sum_of(s[4], s[6])), odd = sum_of(sum_of(s[1], s[3]), sum_of(s[5], s[7]));
  // Without a whole eight y must skip this addition, since adding the zero sums would turn -0 into
  // +0.
  return in_turn(whole ? sum_of(y, sum_of(even, odd)) : y, q, whole);
}
// With or without fours behind the sixteens.
template <class T> T in_sixteens(T y, const addends<T> &q, bool has_fours) {
  size_t k = 0;
  T s[16] = {}, u[4];
  for (; k < q.size() / 16 * 16; ++k) s[k % 16] = sum_of(s[k % 16], q[k]);
  for (int r = 0; r < 4; ++r) u[r] = sum_of(sum_of(s[r], s[r + 4]), sum_of(s[r + 8], s[r + 12]));
  // Of 21 addends with has_fours, q[16] to q[19] go into u and q[20] is added singly; without it,
  // all five are added singly.
  for (; has_fours && k < q.size() / 4 * 4; ++k) u[k % 4] = sum_of(u[k % 4], q[k]);
  return in_turn(k ? sum_of(y, cross(u)) : y, q, k);
}

enum class form { split, lower, upper };
// `is_whole`: the element lies in a whole four.
template <class T> T summed(form f, int64_t n, bool is_whole, T y, const addends<T> &q) {
  constexpr bool is_c = std::is_same_v<T, zelk_complex_float>;
  if (f == form::split) {
    if (!is_c || is_whole) return in_turn(y, q);
    size_t k = 0;
    // Of eight addends y takes 0, 1, 5 and 7, while 2, 3, 4 and 6 are summed apart and join at the
    // end. Of 17, two such rounds run and q[16] follows alone.
    for (; k + 8 <= q.size(); k += 8) {
      const T first = in_turn(y, {q[k], q[k + 1], q[k + 5], q[k + 7]});
      y = sum_of(first, in_turn(q[k + 2], {q[k + 3], q[k + 4], q[k + 6]}));
    }
    return in_turn(y, q, k);
  }
  // From 100 elements on, those in whole fours have the same order for both triangles. With n =
  // 102, elements 0 to 99 return here, while 100 and 101 go on below like all elements of shorter
  // vectors.
  if (n >= 100 && is_whole) return is_complex<T> ? in_turn(y, q) : last_reversed(y, q);
  if constexpr (is_complex<T>)
    return in_sixteens(y, q, f == form::upper && !is_c);
  else
    return f == form::lower ? in_eights(y, q) : last_reversed(y, q);
}

template <class T> struct kernels {
  void(*split) ZELK_SPBLAS_SPLIT_ARGS(index_t, T);
  void(*lower) ZELK_SPBLAS_SPLIT_LOWER_ARGS(index_t, T);
  void(*upper) ZELK_SPBLAS_SPLIT_UPPER_ARGS(index_t, T);
};

template <class T> void check(const kernels<T> &of) {
  // Seven leaves three elements behind the whole four, 99 and 100 lie on either side of the bound
  // in `summed`, and 102 has a remainder beyond that bound.
  for (index_t n : {7, 99, 100, 102}) {
    for (index_t count : {0, 1, 3, 7, 8, 9, 15, 16, 17, 21}) {
      const std::vector<T> old = rough_numbers<T>(n, 9);
      const auto expect = [&](form f, const std::vector<T> &y, const auto &value) {
        std::vector<T> want = old;
        for (index_t i = 0; i < n; ++i) {
          addends<T> q;
          for (index_t k = 0; k < count; ++k) q.push_back(value(k, i));
          want[i] = summed(f, n, i < n / 4 * 4, old[i], q);
        }
        EXPECT_TRUE(same_bits(y, want)) << int(f) << ": " << n << " elements of " << count << " vectors";
      };

      // Rows 3 to n + 2 of columns that lie apart.
      const index_t first = 3, last = n + 2, parts = count + 1, ld = n + 5;
      // The last element used is (count - 1) * ld + 2 + n - 1 = count * ld - 4, so the array ends
      // right behind it. Without vectors the size would be negative.
      const std::vector<T> columns = rough_numbers<T>(std::max<index_t>(count * ld - 3, 0), count);
      std::vector<T> all = nans<T>(2);
      all.insert(all.end(), old.begin(), old.end());
      guarded<T> y(all, 1);
      of.split(&first, &last, &parts, &ld, guarded<T>(columns, 1), y);
      all = y.values();
      expect(form::split, {all.begin() + 2, all.end()}, [&](index_t k, index_t i) { return columns[k * ld + 2 + i]; });

      // The third chunk of the vectors from the third on.
      std::vector<std::vector<T>> vectors;
      for (index_t k = 0; k < count; ++k) vectors.push_back(rough_numbers<T>(3 * n, 20 + k));
      // Two null pointers stand for vectors 1 and 2, as counting starts at 1 and `own` is 3; `end`
      // is one past the last.
      std::vector<const T *> list(2);
      for (const auto &v : vectors) list.push_back(v.data());
      const index_t own = 3, end = own + count;
      guarded<T> lower(old, 1);
      of.lower(&end, &n, &own, nullptr, guarded<const T *>(list, 1), lower);
      expect(form::lower, lower.values(), [&](index_t k, index_t i) { return vectors[k][2 * n + i]; });

      // Vectors that end with their chunk for this call: the last has it first.
      const index_t stride = n + 1;
      // With n = 7 and three vectors the stride is 8, and the lengths are 23, 15 and 7.
      for (index_t k = 0; k < count; ++k) vectors[k] = rough_numbers<T>((count - 1 - k) * stride + n, 50 + k);
      list.resize(1);
      for (const auto &v : vectors) list.push_back(v.data());
      guarded<T> upper(old, 1);
      of.upper(&n, &stride, &count, nullptr, guarded<const T *>(list, 1), upper);
      expect(form::upper, upper.values(),
             [&](index_t k, index_t i) { return vectors[k][(count - 1 - k) * stride + i]; });
    }
  }
}

// The order must be that of the fields in `kernels`: split, lower, upper.
#define KERNELS(letter)                                                                                                \
  { ZELK_SPBLAS(letter##split_par), ZELK_SPBLAS(letter##split_syml_par), ZELK_SPBLAS(letter##split_symu_par) }
TEST(partial_results, are_added_in_order) {
  check<float>(KERNELS(s));
  check<double>(KERNELS(d));
  check<zelk_complex_float>(KERNELS(c));
  check<zelk_complex_double>(KERNELS(z));
}

TEST(partial_results, get_work_memory) {
  int64_t size = 0;
  EXPECT_EQ(ZELK_SPBLAS(spmalloc)(&size), nullptr);
  size = int64_t(1) << 62; // no 32-bit number, under either name
  EXPECT_EQ(ZELK_SPBLAS(spmalloc)(&size), nullptr);
  size = 1000;
  void *const block = ZELK_SPBLAS(spmalloc)(&size);
  ASSERT_NE(block, nullptr);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 128, 0u);
  ZELK_SPBLAS(spfree)(&block);
}

} // namespace zelk::ZELK_WIDTH::test

// Brings the partial vectors of several threads together.
#include <utility>

#include "rounding/scaling.h"
#include "rounding/steps.h"
#include "simd/width.h"
#include "zelk_avx2/sparse_mv.h"

namespace zelk::ZELK_WIDTH {

// Adds count partial vectors, stored step elements apart, into elements start to end - 1 of y.
// merge scales the partial vectors by alpha and y by beta. merge1 scales nothing and picks a
// function by count, whose order of additions is a text read at compile time. Floating-point sums
// depend on their order, so these texts decide the last bits of the result. Both index y and the
// partial vectors by the same i, so threads can share the work by taking separate ranges.
template <class T>
static T *merge(index_t start, index_t end, int64_t step, index_t count, T alpha, T beta, const T *partials, T *y) {
  each_register<T>(start, end, [&](auto v, int64_t i) {
    using V = decltype(v);
    const V factor = broadcast_element<V>(alpha);
    // Partial vector 0 is read before count is looked at, so count must be at least 1.
    V sum = scaled_sum<scaling_order::y_alpha_s>(alpha, load<V>(partials + i), beta, y + i);
    // With alpha = 2, beta = 3, y = 1 and partial vectors 4 and 5, the sum starts as 3·1 + 2·4 =
    // 11 and ends as 11 + 2·5 = 21.
    for (index_t k = 1; k < count; ++k)
      sum = plain_step::add<T, false>(sum, factor, load<V>(partials + (k * step + i)));
    store(y + i, sum);
  });
  return y;
}

// ---- sums without scaling ----

// The order of a sum, as a bracketed pair of two sums, each a bracketed pair, the digit of a partial vector, or y.
struct sum_order {
  // Held as an array because a pointer to a string literal can't be part of a template argument.
  // The longest order, ten terms in nine pairs of brackets, takes 28 characters and leaves room
  // for the closing zero.
  char text[32] = {};
  constexpr sum_order(const char *order) {
    for (int i = 0; order[i]; ++i) text[i] = order[i];
  }
  // Where the sum that starts at `at` ends.
  constexpr int behind(int at) const {
    // In "((10)y)" the sum at 1 opens one bracket, closes it at 4 and ends at 5, where y stands. A
    // digit or y has no bracket, so the loop must run once before it tests.
    int open = 0;
    do {
      open += text[at] == '(' ? 1 : text[at] == ')' ? -1 : 0;
      ++at;
    } while (open > 0);
    return at;
  }
};

// Each opening bracket becomes one addition of the sum right behind it and the sum after that:
// "((10)y)" is (p1 + p0) + y. Closing brackets are skipped by behind. A partial vector is a single
// digit, so numbers above 9 can't be written.
template <sum_order order, int at = 0, class Partial, class V> ZELK_INLINE V add_in_order(const Partial &partial, V y) {
  constexpr char c = order.text[at];
  if constexpr (c == '(')
    return add_in_order<order, at + 1>(partial, y) + add_in_order<order, order.behind(at + 1)>(partial, y);
  else if constexpr (c == 'y')
    return y;
  else
    return partial(c - '0');
}

struct merge_orders {
  sum_order body, tail; // the tail is what whole blocks leave over
};

// Indexed by the number of vectors; the unused place at 8 keeps 9 at its own index.
constexpr sum_order in_turn[] = {"y",
                                 "(0y)",
                                 "((10)y)",
                                 "(((10)2)y)",
                                 "((((10)2)3)y)",
                                 "(((((10)2)3)4)y)",
                                 "((((((10)2)3)4)5)y)",
                                 "(((((((10)2)3)4)5)6)y)",
                                 "",
                                 "(((((((((10)2)3)4)5)6)7)8)y)"};

// For 1 to 7 and 9 vectors. Any other number is added to y one by one.
template <class T> constexpr merge_orders orders_for(int count) {
  // Bracketing matters most in single precision. With p1 + p0 = 1, p2 = 2^24 and y = -2^24,
  // "(((10)2)y)" loses the 1 and gives 0, while "((10)(2y))" gives 1.
  constexpr bool single = sizeof(real_of<T>) == 4;
  const sum_order plain = in_turn[count];
  if (single && is_complex<T>) {
    constexpr sum_order tails[] = {"y",
                                   "(0y)",
                                   "((10)y)",
                                   "((10)(2y))",
                                   "(((10)(23))y)",
                                   "(((10)(23))(4y))",
                                   "(((10)(23))((45)y))",
                                   "((((10)(23))((45)6))y)",
                                   "",
                                   wide_index ? "(((((10)4)6)8)((((23)5)7)y))" : "((((10)(23))((45)6))((78)y))"};
    return {plain, tails[count]};
  }
  if (is_complex<T>) return {plain, plain};
  // Just real types get here. Some orders also depend on wide_index, so the two index widths can
  // round differently.
  switch (count) {
  case 5:
    return {plain, wide_index ? "((((10)(23))4)y)" : plain};
  case 6:
    return {plain, wide_index ? "(((((10)(23))4)5)y)" : plain};
  case 7:
    return {"(((01)(23))((6y)(45)))", plain};
  case 9: {
    const sum_order single_tail = wide_index ? "((((((10)(23))((45)6))7)8)y)" : "((((01)(23))((45)6))((78)y))";
    return {"(((45)(67))(((01)(23))(8y)))", single ? single_tail : plain};
  }
  default:
    return {plain, plain};
  }
}

template <class T, int count>
static void add_partials(int64_t start, int64_t end, int64_t step, const T *partials, T *y) {
  using V = reg<real_of<T>>;
  constexpr merge_orders orders = orders_for<T>(count);
  // Elements in 32 bytes: 8 floats, 4 doubles or complex floats, 2 complex doubles. Complex ones
  // can use real registers because their parts are added separately.
  constexpr int64_t block = 32 / sizeof(T);
  // The order travels as a type so that it stays a constant, and the W argument gives nothing but
  // the register type.
  const auto add = [&]<sum_order order, class W>(std::integral_constant<sum_order, order>, W, int64_t i) {
    store(y + i, add_in_order<order>([&](int k) { return load<W>(partials + (k * step + i)); }, load<W>(y + i)));
  };
  int64_t i = start;
  // Floats from 3 to 20 (end = 21) make blocks at 3 and 11 and leave 19 and 20 to the tail. Blocks
  // count from start, so another split of the range can change which order an element gets.
  for (; i + block <= end; i += block) add(std::integral_constant<sum_order, orders.body>{}, V{}, i);
  for (; i < end; ++i) add(std::integral_constant<sum_order, orders.tail>{}, element_register<T>{}, i);
}

template <class T> static T *merge1(index_t start, index_t end, int64_t step, index_t count, const T *partials, T *y) {
  static constexpr void (*by_count[])(int64_t, int64_t, int64_t, const T *, T *) = {nullptr,
                                                                                    add_partials<T, 1>,
                                                                                    add_partials<T, 2>,
                                                                                    add_partials<T, 3>,
                                                                                    add_partials<T, 4>,
                                                                                    add_partials<T, 5>,
                                                                                    add_partials<T, 6>,
                                                                                    add_partials<T, 7>,
                                                                                    nullptr,
                                                                                    add_partials<T, 9>};
  // The bounds must be tested before the table is read.
  if (count > 0 && count < 10 && by_count[count]) {
    by_count[count](start, end, step, partials, y);
  } else if (count > 0) {
    // Eight vectors, or ten and more, start from y and add partial vector 0 first, whereas the
    // table's orders bring y in later. With count zero or less y stays as it is.
    each_register<T>(start, end, [&](auto v, int64_t i) {
      auto sum = load<decltype(v)>(y + i);
      for (index_t k = 0; k < count; ++k) sum = sum + load<decltype(v)>(partials + (k * step + i));
      store(y + i, sum);
    });
  }
  return y;
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// Both return y as it was passed, so the pointer refers to element 0 and not to start.
#define KERNELS(letter, T)                                                                                             \
  T *ZELK_SPARSE(letter##_csr_mv_merge) ZELK_SPARSE_MV_MERGE(index_t, , T) {                                           \
    return merge<T>(start, end, step, count, alpha, beta, partials, y);                                                \
  }                                                                                                                    \
  T *ZELK_SPARSE(letter##_csr_mv_merge1) ZELK_SPARSE_MV_MERGE1(index_t, , T) {                                         \
    return merge1<T>(start, end, step, count, partials, y);                                                            \
  }

KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)

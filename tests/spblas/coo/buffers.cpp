// General products through buffers, to the last bit: entries that follow each other go in pairs.
#include <gtest/gtest.h>

#include "tests/spblas/coo/model.h"
#include "zelk_avx2/spblas_coo.h"

namespace zelk::ZELK_WIDTH::test {

// Checks kernels that add a scaled sparse matrix times dense columns to a buffer held by rows,
// then leave a turned copy in a second buffer. The expected sums are built one column at a time in
// scalar code that takes the entries in the same pairs and rounds at the same steps, since the
// comparison is bit by bit. A fixed list of eleven entries, cut to shorter lengths, covers the
// ways in which two entries can meet.
template <class T> using kernel_of = void(*) ZELK_COO_BUFFERED_ARGS(index_t, T);

// The generator steps before it returns: the first number is -0.4, the next one -1.5.
template <class T> static const T alpha = make<T>([x = 0.7]() mutable { return x -= 1.1; });

// c + t·x + u·y for two entries of one row.
template <class T> static T add_pair(T c, T t, T x, T u, T y, bool rounded) {
  // For complex numbers the two products of imaginary parts are gathered apart and added to the
  // real part last, while the imaginary part is one chain of fused steps. Another grouping could
  // change the last bit.
  if constexpr (!is_complex<T>)
    return rounded ? (c + t * x) + u * y : std::fma(u, y, std::fma(t, x, c));
  else
    return {std::fma(u.re, y.re, std::fma(t.re, x.re, c.re)) + std::fma(-u.im, y.im, -(t.im * x.im)),
            std::fma(u.re, y.im, std::fma(u.im, y.re, std::fma(t.re, x.im, std::fma(t.im, x.re, c.im))))};
}
// c + t·x for the second entry of a column.
template <class T> static T add_second(T c, T t, T x) {
  // Unlike in a pair of one row, the real part of the product is complete before c is added.
  if constexpr (!is_complex<T>)
    return std::fma(t, x, c);
  else
    return {c.re + std::fma(t.re, x.re, -(t.im * x.im)), std::fma(t.re, x.im, std::fma(t.im, x.re, c.im))};
}

template <class T> static void check(kernel_of<T> kernel, index_t m, index_t k, index_t first, index_t last) {
  SCOPED_TRACE(testing::Message() << m << " by " << k << ", columns " << first << " to " << last);
  // Alone, in one row, in one column, the same place twice, neither, and a last one.
  const index_t rows[] = {1, 2, 3, 3, 1, 4, 2, 2, 4, 1, 3}, columns[] = {1, 3, 2, 4, 2, 2, 3, 3, 1, 4, 5};
  // The buffers have as many rows as the larger dimension: for 4 by 5 a fifth row gets no entries
  // but is turned all the same.
  const int64_t all = std::max(m, k), ldb = k + 2, width = std::max(last - first + 1, index_t(0));
  const auto values = rough_numbers<T>(std::size(rows), 1), b = rough_numbers<T>(ldb * last, 2);
  const auto start = rough_numbers<T>(all * last, 3);
  for (const index_t count : {11, 10, 1, 0}) {
    std::vector<T> c = start;
    for (int64_t j = first - 1; j < last; ++j) {
      const auto at = [&](index_t row) -> T & { return c[(row - 1) * last + j]; };
      const auto x = [&](index_t p) { return b[j * ldb + columns[p] - 1]; };
      const auto t = [&](index_t p) { return factor('Q', alpha<T>, values[p], false); };
      for (index_t p = 0; p < count; p += 2) {
        T &to = at(rows[p]);
        // The row is tested first, so the same place twice counts as a pair of one row, not of one
        // column.
        if (p + 1 < count && rows[p] == rows[p + 1]) {
          // Doubles round each step in the columns left over after groups of four, counted from
          // the first of the call. Columns 3 to 9 are seven, so 7, 8 and 9 round.
          const bool rounds = std::is_same_v<T, double> && j - (first - 1) >= width / 4 * 4;
          to = add_pair(to, t(p), x(p), t(p + 1), x(p + 1), rounds);
          continue;
        }
        to = add('F', to, t(p), x(p));
        if (p + 1 == count) break;
        T &next = at(rows[p + 1]);
        next = columns[p] == columns[p + 1] ? add_second(next, t(p + 1), x(p + 1)) : add('F', next, t(p + 1), x(p + 1));
      }
    }
    // The turned copy covers all columns from 1 on, also those before first, which still hold
    // their start values.
    std::vector<T> turned(c.size());
    for (int64_t i = 0; i < all; ++i) {
      for (int64_t j = 0; j < last; ++j) turned[j * all + i] = c[i * last + j];
    }
    guarded<T> bwork(nans<T>(c.size()), 1), cwork(start, 1);
    const index_t ld = ldb;
    kernel(&first, &last, &m, &k, &alpha<T>, guarded<T>(values), rows, columns, &count, guarded<T>(b, 1), &ld, nullptr,
           nullptr, bwork, cwork);
    EXPECT_TRUE(same_bits(cwork.values(), c)) << count << " entries";
    EXPECT_TRUE(same_bits(bwork.values(), turned)) << count << " entries";
  }
}

// The range 4 to 3 is empty, yet the turned copy of three columns is still expected. With last at
// 0 there is nothing to turn either, and the null arrays must not be touched.
#define CHECK(T, name)                                                                                                 \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    const auto kernel = ZELK_SPBLAS(name##__mmout_par);                                                                \
    for (const index_t last : {1, 4, 6, 11}) check<T>(kernel, 4, 5, 1, last);                                          \
    check<T>(kernel, 7, 5, 3, 9);                                                                                      \
    check<T>(kernel, 4, 5, 4, 3);                                                                                      \
    const index_t one = 1, none = 0;                                                                                   \
    kernel(&one, &none, &one, &one, &alpha<T>, nullptr, nullptr, nullptr, &one, nullptr, &one, nullptr, nullptr,       \
           nullptr, nullptr);                                                                                          \
  }
TEST(coo_mm, buffers) { ZELK_COO_BUFFERED_PRODUCTS(CHECK); }

} // namespace zelk::ZELK_WIDTH::test

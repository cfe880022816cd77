// Kernels for dense results, against a scalar model of their sums.
#include "tests/sparse/block_products/model.h"

namespace zelk::test::ZELK_WIDTH {

// What fixes the order of an element's sum, and how it reaches C.
struct dense_element {
  // by_columns is the layout of C, the next two those of the blocks of A and B. grouped marks
  // blocks of B within the full groups of their row, in_eight the columns of a block below the
  // last multiple of 8.
  bool by_columns, a_by_columns, b_by_columns, grouped, in_eight;
};

template <class R> static R sum_of_products(const factors<R> &a, const factors<R> &b, const dense_element &e) {
  const int n = a.size();
  if (e.in_eight) {
    // Outside the groups a term rounds twice, product and sum, unless B and C both lie by columns.
    const bool fused = e.grouped || (e.by_columns && e.b_by_columns);
    // With doubles, B by rows and an odd size, the last term is fused even if the others are not:
    // for n = 9 terms 0 to 7 round twice and term 8 once.
    const bool last_fused = sizeof(R) == 8 && !e.b_by_columns && n % 2;
    R sum = 0;
    for (int m = 0; m < n; ++m) {
      if (fused || (last_fused && m == n - 1))
        sum = std::fma(a[m], b[m], sum);
      else
        sum += a[m] * b[m];
    }
    return sum;
  }
  const bool running = e.grouped || (e.a_by_columns && !e.b_by_columns);
  // real_dot() would take these sizes from term 0 upwards, so they are summed here from the last
  // term down: 4, 3, 2, 1, 0 for n = 5.
  if (n >= 4 && n <= 6) { // all rest
    R sum = 0;
    for (int m = n - 1; m >= 0; --m) sum = std::fma(a[m], b[m], sum);
    return sum;
  }
  // With 0 real_dot() adds the products of full eights one at a time, with 1 it folds them. The
  // sizes below 8 that get here have no eights and come out the same either way.
  return real_dot(a, b, running ? 0 : 1);
}

template <class T> static T complex_sum(const factors<T> &a, const factors<T> &b, const dense_element &e) {
  using R = real_of<T>;
  const int n = a.size();
  // The order within a term decides the bits: a.re * b.re goes in before a.im * b.im, and a.im *
  // b.re before a.re * b.im.
  const auto fused = [&](T s, int m) -> T {
    return {std::fma(-a[m].im, b[m].im, std::fma(a[m].re, b[m].re, s.re)),
            std::fma(a[m].re, b[m].im, std::fma(a[m].im, b[m].re, s.im))};
  };
  T s{};
  int m = 0;
  if (e.in_eight) {
    for (; m < n; ++m) s = fused(s, m);
    return s;
  }
  for (; m + 4 <= n; m += 4) {
    const T *const x = a.data() + m, *const y = b.data() + m;
    for (int j = 0; j < 4; ++j) s.re = std::fma(x[j].re, y[j].re, s.re);
    if (e.grouped) {
      // The imaginary products gather in the order 1, 0, 2, and term 3 is fused onto the negated
      // sum, so the four reach s.re in one addition.
      const R other = std::fma(x[2].im, y[2].im, std::fma(x[0].im, y[0].im, x[1].im * y[1].im));
      s.re += std::fma(-x[3].im, y[3].im, -other);
      for (int j = 0; j < 4; ++j) s.im = (s.im + x[j].im * y[j].re) + x[j].re * y[j].im;
      continue;
    }
    // Outside the groups the same four products gather in the order 0, 1, 2, 3.
    R other = x[0].im * y[0].im;
    for (int j = 1; j < 4; ++j) other = std::fma(x[j].im, y[j].im, other);
    s.re -= other;
    // inner starts from both products of terms 1 and 2, outer from one product each of terms 0 and
    // 3. Moving a bracket changes the last bits.
    const R inner = (x[1].im * y[1].re + x[2].im * y[2].re) + (x[1].re * y[1].im + x[2].re * y[2].im);
    const R outer = std::fma(x[0].re, y[0].im, x[3].im * y[3].re);
    s.im = ((s.im + x[3].re * y[3].im) + outer) + std::fma(x[0].im, y[0].re, inner);
  }
  // For n = 7 the rest is terms 6, 5, 4 in this order; below n = 4 it is the whole sum.
  for (int k = n - 1; k >= m; --k) s = sizeof(R) == 8 && !e.grouped ? add_half_fused(s, b[k], a[k]) : fused(s, k);
  return s;
}

template <class T> static T updated(T c, T alpha, const factors<T> &a, const factors<T> &b, const dense_element &e) {
  if constexpr (!is_complex<T>) {
    return std::fma(alpha, sum_of_products(a, b, e), c);
  } else {
    const T s = complex_sum(a, b, e);
    // alpha meets the finished sum. The real part is rounded before it goes onto c.re, whereas
    // groups fuse both imaginary products onto c.im.
    const auto re = c.re + std::fma(s.re, alpha.re, -(s.im * alpha.im));
    if (e.grouped) return {re, std::fma(alpha.im, s.re, std::fma(alpha.re, s.im, c.im))};
    return {re, c.im + std::fma(alpha.im, s.re, s.im * alpha.re)};
  }
}

// One block of A meets a row of B that fills groups and leaves a rest, in which a column comes twice; another one a row
// of a single block. C has a column of blocks that only the scaling reaches, and one that nothing does.
TEST(block_product_rows, of_a_dense_result) {
  for_each_type([](auto element) {
    using T = decltype(element);
    constexpr bool z = std::is_same_v<T, zelk_complex_double>;
    const std::vector<T> scalars = rough_numbers<T>(2, 1);
    // Block row 0 of B is empty, row 1 has ten blocks with column 1 at places 0, 2 and 8, and row
    // 2 has one block.
    const std::vector<index_t> b_cols = {1, 2, 1, 4, 5, 6, 7, 8, 1, 3, 2}, starts = {0, 0, 10}, ends = {0, 10, 11};
    for (int size : {1, 2, 3, 4, 5, 7, 8, 9, 12, 16, 17}) {
      const int64_t area = size * size, width = 10 * size;
      const guarded<index_t> a_cols(std::vector<index_t>{1, 0, 2}), begin(starts), end(ends), cols(b_cols);
      const guarded<T> a(rough_numbers<T>(3 * area, 2), 1), b(rough_numbers<T>(11 * area, 3), 1);
      const auto a_values = a.values(), b_values = b.values();
      for (int form = 0; form < 8; ++form) {
        const bool by_columns = form & 1, a_major = form & 2, b_major = form & 4;
        for (const T beta : {scalars[1], T{}}) {
          SCOPED_TRACE(testing::Message() << "size " << size << " form " << form);
          const int64_t ld = (by_columns ? size : width) + 3;
          const auto at = [&](int64_t r, int64_t c) { return by_columns ? c * ld + r : r * ld + c; };
          // The last line has no padding behind it: C ends with its last element.
          guarded<T> c(rough_numbers<T>(at(size - 1, width - 1) + 1, 4), 1);
          std::vector<T> want = c.values();
          for (int r = 0; r < size; ++r) {
            // Scaling belongs to by_rows() alone and starts at block column 1. A zero beta writes
            // zeros instead of multiplying.
            for (int64_t j = size; j < width && !by_columns; ++j) {
              T &x = want[at(r, j)];
              x = same_bits(beta, T{}) ? T{} : half_fused_product(beta, x);
            }
          }
          const bool alike = z && !wide_index && b_major; // by rows as by columns
          const bool many = is_complex<T> && (by_columns || alike);
          // Of ten blocks in a row of B, groups of 4 or 8 cover eight and leave two, while groups
          // of 2 cover all ten. A row of one block is a rest in any case.
          const int group = !many ? 2 : z ? 4 : 8;
          // Block 1 of A names the empty row of B and adds nothing.
          for (int i : {0, 2}) {
            const index_t first = starts[a_cols[i]], count = ends[a_cols[i]] - first;
            for (index_t k = 0; k < count; ++k) {
              for (int r = 0; r < size; ++r) {
                for (int q = 0; q < size; ++q) {
                  factors<T> x(size), y(size);
                  for (int m = 0; m < size; ++m) {
                    x[m] = a_values[i * area + (a_major ? m * size + r : r * size + m)];
                    y[m] = b_values[(first + k) * area + (b_major ? q * size + m : m * size + q)];
                  }
                  T &to = want[at(r, b_cols[first + k] * size + q)];
                  // C is updated once per block of B, so the three blocks in column 1 round into
                  // it one after the other, in stored order.
                  to = updated(to, scalars[0], x, y,
                               {by_columns, a_major, b_major, k < count / group * group, !many && q < size / 8 * 8});
                }
              }
            }
          }
          using kernels = block_row_kernels<T>;
          if (by_columns)
            kernels::by_columns(3, a_cols, a, b, begin, end, cols, c, ld, scalars[0], a_major, b_major, size);
          else
            kernels::by_rows(3, a_cols, a, width - size, 1, b, begin, end, cols, c, beta, scalars[0], a_major, b_major,
                             size, ld);
          // want began as a copy of C, so this also requires the padding and block column 0 to be
          // unchanged.
          EXPECT_TRUE(same_bits(c.values(), want));
        }
      }
    }
  });
}

// alpha meets finished sums only.
TEST(block_product_rows, of_a_dense_result_that_cancels) {
  for_each_type([](auto element) {
    using T = decltype(element);
    // huge times huge overflows, 1e60 for float and 1e400 for double. The sizes are even, so the
    // alternating signs in a column of B cancel and C keeps its old value; alpha applied to single
    // terms would not cancel.
    const T huge = number<T>(sizeof(real_of<T>) == 4 ? 1e30 : 1e200), old = number<T>(3, 4);
    for (int size : {2, 4, 8, 10}) {
      const std::vector<T> a(size * size, huge);
      std::vector<T> b(size * size), c(size * size, old);
      for (int i = 0; i < size * size; ++i) b[i] = number<T>(i % size % 2 ? -1 : 1); // by columns
      const index_t first = 0, last = 1;
      block_row_kernels<T>::by_columns(1, &first, a.data(), b.data(), &first, &last, &first, c.data(), size, huge, 0, 1,
                                       size);
      block_row_kernels<T>::by_rows(1, &first, a.data(), 0, 0, b.data(), &first, &last, &first, c.data(), T{}, huge, 0,
                                    1, size, size);
      EXPECT_TRUE(same_bits(c, std::vector<T>(size * size, old)));
    }
  });
}

} // namespace zelk::test::ZELK_WIDTH

// The entries: every operation, sizes around the register and cache blocks, all kinds of alpha and beta.
#include <cmath>
#include <thread>

#include <xmmintrin.h>

#include "tests/blas/gemm/gemm_tests.h"

namespace zelk::test {

// Runs general products for each element type and compares them with a plain reference. An
// `operands` object holds letters, sizes and arrays; expected() has to come before multiply(),
// which overwrites C. Whole numbers keep results exact, so most tests compare values and needn't
// know the order of summation. The reproducible mode is instead compared with itself, on numbers
// that do round. Some tests change settings outside the operands, such as refused allocations, the
// reproducible mode or the exception mask, and set them back after the products.
template <class T> class products : public testing::Test {
protected:
  static void check(const char *letters, int64_t m, int64_t n, int64_t k, T alpha, T beta, size_t odd_bytes = 0) {
    operands<T> x(letters, m, n, k, wholes<T>(), odd_bytes);
    const std::vector<T> want = x.expected(alpha, beta);
    x.multiply(alpha, beta);
    EXPECT_TRUE(same_numbers(x.c.values(), want)) << letters << " " << m << " " << n << " " << k;
  }
};
TYPED_TEST_SUITE(products, element_types);

static const char *const all_letters[] = {"NN", "NT", "NC", "TN", "TT", "TC", "CN", "CT", "CC", "nt", "tc", "cn"};

TYPED_TEST(products, every_operation_and_size) {
  using T = TypeParam;
  const T alpha = number<T>(2, -1), beta = number<T>(-1, 3), one = number<T>(1), none = number<T>(0);
  const int64_t sizes[][3] = {{1, 1, 1},  {2, 3, 4},   {3, 10, 10}, {4, 2, 5},    {6, 7, 6},    {7, 1, 33},
                              {1, 9, 40}, {9, 17, 9},  {12, 8, 12}, {13, 5, 31},  {23, 11, 19}, {24, 4, 36},
                              {47, 9, 3}, {25, 80, 7}, {80, 81, 9}, {90, 75, 130}};
  for (const char *letters : all_letters) {
    for (const auto &[m, n, k] : sizes) {
      this->check(letters, m, n, k, one, none);
      this->check(letters, m, n, k, alpha, beta);
      this->check(letters, m, n, k, number<T>(-1), one, 1);
    }
  }
}

TYPED_TEST(products, cache_blocks) {
  using T = TypeParam;
  // The limits are in bytes, so larger elements make shorter blocks. n_block is 384 for floats and
  // 96 for double complex numbers, and the widest C has 2 * 384 + 5 = 773 or 197 columns.
  const int64_t m_block = 40000 / sizeof(T), n_block = 1536 / sizeof(T);
  const int64_t sizes[][3] = {{75, 72, 257}, {74, 73, 384 + 3}, {77, 2 * n_block + 5, 100}, {m_block + 40, 73, 20}};
  for (const auto &[m, n, k] : sizes) {
    this->check("NN", m, n, k, number<T>(1), number<T>(0));
    this->check("CT", m, n, k, number<T>(1), number<T>(3));
  }
}

// What a scalar of 0 names isn't read, and sizes of 0 change nothing.
TYPED_TEST(products, scalars_of_zero_and_empty_operands) {
  using T = TypeParam;
  const T zero = number<T>(0), one = number<T>(1), three = number<T>(3);
  for (const char *letters : all_letters) {
    for (int64_t n : {2, 5, 9, 80}) {
      operands<T> x(letters, n + 1, n, 10, wholes<T>());
      // The reference is computed now, on a copy, because x's own operands are filled with NaNs
      // below.
      const std::vector<T> old = x.c.values(), product = [&] {
        operands<T> clean = x;
        return clean.expected(one, zero);
      }();
      // Overwrites everything, the gaps between columns included.
      const auto poison = [](guarded<T> &to) {
        const std::vector<T> bad = nans<T>(to.size());
        std::memcpy(to.data(), bad.data(), bad.size() * sizeof(T));
      };
      // The gaps must be left out: they keep NaNs in C but old numbers in the reference, so
      // comparing whole arrays would fail.
      const auto block = [&](const std::vector<T> &all) { // without what lies between the columns
        std::vector<T> only;
        for (int64_t j = 0; j < x.n; ++j) only.insert(only.end(), &all[j * x.ldc], &all[j * x.ldc] + x.m);
        return only;
      };
      poison(x.c);
      x.multiply(one, zero);
      EXPECT_TRUE(same_numbers(block(x.c.values()), block(product))) << letters << n;

      // C gets its old values back before A and B are spoiled. With alpha 0 their NaNs must not
      // reach it.
      std::memcpy(x.c.data(), old.data(), old.size() * sizeof(T));
      poison(x.a);
      poison(x.b);
      x.multiply(zero, one);
      EXPECT_TRUE(same_bits(x.c.values(), old)) << letters << n;
      // The call before changed nothing, so C still holds `old` and must now hold three times
      // that.
      x.multiply(zero, three);
      std::vector<T> scaled = block(old);
      for (T &v : scaled) v = product_of(three, v);
      EXPECT_TRUE(same_numbers(block(x.c.values()), scaled)) << letters << n;
      x.multiply(zero, zero);
      EXPECT_TRUE(same_numbers(block(x.c.values()), std::vector<T>(x.m * x.n, zero))) << letters << n;

      // With k = 0 the sum has no terms, and what remains is beta * C.
      operands<T> empty(letters, n + 1, n, 0, wholes<T>());
      const std::vector<T> want = empty.expected(one, three);
      empty.multiply(one, three);
      EXPECT_TRUE(same_numbers(empty.c.values(), want)) << letters << n;
      // Beta 1 must leave C alone. A full complex product with 1 would form 0 * infinity and turn
      // the real part into a NaN.
      empty.c[0] = number<T>(1, INFINITY);
      const std::vector<T> kept = empty.c.values();
      empty.multiply(three, one);
      EXPECT_TRUE(same_bits(empty.c.values(), kept)) << letters << n;
    }
  }
  operands<T> x("NN", 5, 5, 5, wholes<T>());
  const std::vector<T> old = x.c.values();
  // Beta is 0, yet C must stay as it is, since no element belongs to the product. m is put back
  // first so that n is tested by itself.
  x.m = 0;
  x.multiply(one, zero);
  x.m = 5;
  x.n = 0;
  x.multiply(one, zero);
  EXPECT_TRUE(same_bits(x.c.values(), old));
}

// In the reproducible mode an element has the same bits in whatever tile of whatever product it is computed.
TYPED_TEST(products, reproducible_bits) {
  using T = TypeParam;
  const T alpha = number<T>(0.7, -0.3), beta = number<T>(1.1, 0.2);
  for (const char *letters : {"NN", "TC"}) {
    operands<T> whole(letters, 61, 27, 230, roughs<T>());
    // C before the product. Each part has to begin with the same values as the whole.
    const guarded<T> old = whole.c;
    zelk_core_set_reproducible(1);
    whole.multiply(alpha, beta);
    for (int64_t m = 1; m <= 25; ++m) {
      // Odd m takes n = 1, 3, 5, 7, even m every n from 1 to 7.
      for (int64_t n = 1; n <= 7; n += m % 2 + 1) {
        // The copy is made after the product, so its C holds results and is reset below. With m =
        // 25 and n = 7 the part starts at row 36 and column 20.
        operands<T> part = whole; // rows from 61 - m, columns from 27 - n on
        const int64_t i = whole.m - m, j = whole.n - n;
        std::memcpy(part.c.data(), old.data(), old.size() * sizeof(T));
        // Row i of op(A) starts i elements on in a plain A but i columns on in a transposed one.
        // For column j of op(B) it is the other way round. The leading dimensions stay those of
        // the whole.
        gemm_of<T>::entry(&part.transa, &part.transb, &m, &n, &part.k, &alpha,
                          part.a + (part.a_plain() ? i : i * part.lda), &part.lda,
                          part.b + (part.b_plain() ? j * part.ldb : j), &part.ldb, &beta, part.c + i + j * part.ldc,
                          &part.ldc);
        for (int64_t q = j; q < whole.n; ++q)
          ASSERT_TRUE(same_bits(part.c + i + q * part.ldc, whole.c + i + q * whole.ldc, m))
              << letters << " " << m << " " << n << " column " << q;
      }
    }
    zelk_core_set_reproducible(0);
  }
}

TYPED_TEST(products, refused_memory) {
  using T = TypeParam;
  const T alpha = number<T>(2, 1), beta = number<T>(3, -2);
  for (const char *letters : {"NN", "NT", "CN", "TT", "TC", "CC"}) {
    operands<T> x(letters, 85, 77, 300, wholes<T>());
    const std::vector<T> want = x.expected(alpha, beta);
    const int64_t warnings = zelk_core_warnings(), blocks = zelk_core_live_blocks();
    // Without memory the product must still be right, and it must leave exactly one warning, which
    // names the entry.
    zelk_core_refuse_allocations(1);
    x.multiply(alpha, beta);
    zelk_core_refuse_allocations(0);
    EXPECT_TRUE(same_numbers(x.c.values(), want)) << letters;
    EXPECT_EQ(zelk_core_warnings(), warnings + 1);
    EXPECT_STREQ(zelk_core_last_warning(), gemm_of<T>::name);
    // Read after the refused call, so that only the next product is counted. It may allocate once
    // and must give the block back.
    const int64_t allocations = zelk_core_allocations();
    x.multiply(alpha, beta);
    EXPECT_EQ(zelk_core_allocations(), allocations + 1);
    EXPECT_EQ(zelk_core_live_blocks(), blocks);
  }
}

// Nothing but the data may raise an exception, whatever lies beside it.
TYPED_TEST(products, unmasked_exceptions) {
  using T = TypeParam;
  const T one = number<T>(1), zero = number<T>(0);
  for (int64_t n : {1, 3, 6, 9, 12, 75}) {
    operands<T> x("NN", n, n, n, wholes<T>());
    const std::vector<T> want = x.expected(one, zero);
    // C is all NaNs, gaps too. Beta 0 must replace those in the product without computing with any
    // of them.
    std::vector<T> all = nans<T>(x.c.size());
    std::memcpy(x.c.data(), all.data(), all.size() * sizeof(T));
    const unsigned masked = _mm_getcsr();
    // A set bit masks an exception, so clearing these makes an invalid operation, a division by
    // zero or an overflow trap at once. Clearing _MM_EXCEPT_MASK drops flags left by earlier work.
    _mm_setcsr(masked & ~(_MM_MASK_INVALID | _MM_MASK_DIV_ZERO | _MM_MASK_OVERFLOW | _MM_EXCEPT_MASK));
    x.multiply(one, zero);
    // Restored before the comparisons, so that only the product runs with traps.
    _mm_setcsr(masked);
    for (int64_t j = 0; j < n; ++j)
      EXPECT_TRUE(same_numbers(std::vector<T>(x.c + j * x.ldc, x.c + j * x.ldc + n),
                               std::vector<T>(&want[j * x.ldc], &want[j * x.ldc] + n)));
  }
}

// An infinity in the data is no invalid operation, wherever the last register ends.
template <class T> static void check_infinities() {
  const T infinity = std::numeric_limits<T>::infinity();
  const auto ones = [](size_t n, uint64_t) { return std::vector<T>(n, 1); };
  for (const char *letters : {"NN", "NT", "TN", "TT"}) {
    for (int64_t n : {1, 2, 3, 5, 7, 9}) {
      for (const auto &[m, k] : {std::pair{1, 11}, {3, 11}, {6, 6}, {7, 11}, {130, 11}}) {
        operands<T> x(letters, m, n, k, ones);
        // The infinities stand in row 0 of op(A) and column 0 of op(B). Multiplying one by a zero
        // used as filling would be invalid and trap.
        x.a[0] = x.b[0] = infinity;
        const unsigned masked = _mm_getcsr();
        _mm_setcsr(masked & ~(_MM_MASK_INVALID | _MM_EXCEPT_MASK));
        x.multiply(1, 0);
        _mm_setcsr(masked);
        EXPECT_EQ(x.c[0], infinity);
        // The last element meets an infinity only if it lies in row 0 or column 0. With m = 3, n =
        // 2 and k = 11 it is a sum of eleven ones.
        EXPECT_EQ(x.c[m - 1 + (n - 1) * x.ldc], m == 1 || n == 1 ? infinity : k);

        operands<T> y(letters, m, n, k, ones);
        // Beta is infinite here, so scaling a zero in the gaps would be invalid. No gap is filled
        // behind the last column.
        for (int64_t j = 0; j + 1 < n; ++j) std::fill_n(y.c + j * y.ldc + m, y.ldc - m, T(0)); // not to be scaled
        _mm_setcsr(masked & ~(_MM_MASK_INVALID | _MM_EXCEPT_MASK));
        y.multiply(1, infinity);
        _mm_setcsr(masked);
        EXPECT_EQ(y.c[m - 1 + (n - 1) * y.ldc], infinity);
      }
    }
  }
}
TEST(unmasked_exceptions, infinite_elements) {
  check_infinities<float>();
  check_infinities<double>();
}

TYPED_TEST(products, through_the_core_library) {
  using T = TypeParam;
  const T alpha = number<T>(2, 1), beta = number<T>(-1);
  operands<T> x("TN", 20, 9, 7, wholes<T>());
  const std::vector<T> want = x.expected(alpha, beta);
  // Takes the same arguments as the entry, so the same reference applies.
  gemm_of<T>::core(&x.transa, &x.transb, &x.m, &x.n, &x.k, &alpha, x.a, &x.lda, x.b, &x.ldb, &beta, x.c, &x.ldc);
  EXPECT_TRUE(same_numbers(x.c.values(), want));
}

TYPED_TEST(products, threads_on_disjoint_blocks) {
  using T = TypeParam;
  const T alpha = number<T>(1, 1), beta = number<T>(2);
  operands<T> x("NT", 101, 160, 90, wholes<T>());
  const std::vector<T> want = x.expected(alpha, beta);
  std::vector<std::thread> threads;
  // Four threads take 40 columns each. n has to be a multiple of 40, as every thread computes a
  // full block.
  for (int64_t j = 0; j < x.n; j += 40) {
    // j is copied because the loop changes it while threads run. The rest is shared and outlives
    // them, as they are joined below.
    threads.emplace_back([&, j] {
      const int64_t n = 40;
      // B is transposed, so the block's columns of op(B) start at row j of B, while those of C
      // start j columns on.
      gemm_of<T>::entry(&x.transa, &x.transb, &x.m, &n, &x.k, &alpha, x.a, &x.lda, x.b + j, &x.ldb, &beta,
                        x.c + j * x.ldc, &x.ldc);
    });
  }
  // C may only be read once all threads have finished.
  for (std::thread &t : threads) t.join();
  EXPECT_TRUE(same_numbers(x.c.values(), want));
}

} // namespace zelk::test

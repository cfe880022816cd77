// Products of symmetric and Hermitian matrices, in full and packed storage, to the last bit.
#include "tests/blas/level2/model.h"

namespace zelk::test {

// Adds alpha * A * x to y for the columns offset to offset + n - 1 of a triangle of order m. A
// stored element outside the diagonal blocks counts twice: in its own row, through row_sum, and
// mirrored, through the dot product of its column.
template <class T> static std::vector<T> product(bool upper, int64_t m, int64_t n, int64_t offset, T alpha,
                                                 const stored_matrix<T> &a, const std::vector<T> &x, std::vector<T> y) {
  // Elements outside the stored triangle are the conjugates of their mirror images, and the
  // imaginary part on the diagonal counts as 0 whatever is stored there.
  const auto whole = [&](int64_t i, int64_t j) { // element (i, j) of the whole matrix
    T e = (upper ? i <= j : i >= j) ? a(i, j) : conjugate(a(j, i));
    if constexpr (is_complex<T>)
      if (i == j) e.im = 0;
    return e;
  };
  // Columns go in groups of two for complex elements and four for real ones. The width decides
  // which products share a sum, and with that the bits.
  const int64_t width = is_complex<T> ? 2 : 4;
  for (int64_t j = offset; j < offset + n; j += width) {
    // Rows outside the group: above it in an upper triangle, below it in a lower one. Real
    // elements with m = 13 and j = 4 give rows 0 to 3 or 8 to 12.
    const int64_t count = std::min(width, offset + n - j), first = upper ? 0 : j + count, end = upper ? j : m;
    std::vector<T> f(count);
    for (int64_t k = 0; k < count; ++k) f[k] = product_of(x[j + k], alpha);
    std::vector<partial_sum<T, T>> sums(count);
    // The square block on the diagonal goes into the dot products with both its halves, so its
    // rows need nothing from row_sum.
    const auto add_own_rows = [&] {
      for (int64_t row = j; row < j + count; ++row)
        for (int64_t k = 0; k < count; ++k) sums[k].add(whole(row, j + k), x[row]);
    };
    // Rows are added from top to bottom: the block comes first in a lower triangle and last in an
    // upper one. The dot product carries on from sums[k], so this order reaches the bits.
    if (!upper) add_own_rows();
    for (int64_t k = 0; k < count; ++k)
      sums[k] = dot<T, T>(
          end - first, [&](int64_t i) { return a(first + i, j + k); }, [&](int64_t i) { return x[first + i]; },
          sums[k]);
    if (upper) add_own_rows();
    // The products of one row are summed up first and reach y[i] in a single addition.
    for (int64_t i = first; i < end; ++i)
      y[i] = sum_of(y[i], row_sum<T>(
                              count, false, [&](int k) { return a(i, j + k); }, f));
    // The dot products ran down columns, while row j + k of the matrix holds the conjugates, hence
    // total(true). alpha comes in only here, whereas f already contains it.
    for (int64_t k = 0; k < count; ++k) y[j + k] = add_scaled(y[j + k], alpha, sums[k].total(true));
  }
  return y;
}

// The shares have one signature for full and packed storage, so the packed one takes a column
// distance, too.
template <class T> struct members {
  void(*full) ZELK_SYMV_ARGS(T);
  void(*packed) ZELK_SPMV_ARGS(T);
  void(*full_share) ZELK_SYMV_KERNEL_ARGS(T);
  void(*packed_share) ZELK_SYMV_KERNEL_ARGS(T);
};

template <class T> static void check(const members<T> &call) {
  const T alpha = number<T>(0.7, -0.4), beta = number<T>(1.3, 0.2);
  for (int64_t n : {1, 2, 3, 4, 5, 7, 8, 13, 38, 71, 130}) {
    auto values = rough_numbers<T>(n * n, 1);
    // NaN in the imaginary parts of the diagonal would spread into y if a member read them.
    if constexpr (is_complex<T>)
      for (int64_t i = 0; i < n; ++i) values[i * (n + 1)].im = std::numeric_limits<real_of<T>>::quiet_NaN();
    const auto x = rough_numbers<T>(n, 2), y = rough_numbers<T>(n, 3);
    std::vector<T> scaled = y;
    // beta is applied first, with a rounding of its own, and the products are added to the scaled
    // vector.
    for (T &v : scaled) v = product_of(v, beta);
    // Any letter but U and u has to count as lower, which X checks.
    for (char uplo : {'U', 'u', 'L', 'X'}) {
      const bool upper = uplo == 'U' || uplo == 'u';
      const auto full = make_triangle(upper, false, n, values), packed = make_triangle(upper, true, n, values);
      const guarded<T> a(full.data), ap(packed.data, 1);
      const auto want = product(upper, n, n, 0, alpha, full, x, scaled);
      const int64_t lda = n + 3, ldp = upper ? 0 : n;
      for (int64_t inc : {1, 2, -1}) {
        const int64_t incy = -inc;
        SCOPED_TRACE(testing::Message() << uplo << " n=" << n << " inc=" << inc);
        const guarded<T> from(spread(x, inc));
        guarded<T> to(spread(y, incy)), to_packed(to);
        call.full(&uplo, &n, &alpha, a, &lda, from, &inc, &beta, to, &incy);
        ASSERT_TRUE(same_bits(to.values(), spread(want, incy)));
        call.packed(&uplo, &n, &alpha, ap, from, &inc, &beta, to_packed, &incy);
        ASSERT_TRUE(same_bits(to_packed.values(), spread(want, incy)));
      }
      // A share of the columns, at any place.
      const int64_t offset = n / 3, count = n - offset - n / 4;
      // Shares take no beta, so the model starts from y instead of `scaled`. For n = 13 the share
      // is columns 4 to 9.
      const auto want_share = product(upper, n, count, offset, alpha, full, x, y);
      guarded<T> to(y), to_packed(y);
      const guarded<T> from(x);
      call.full_share(&uplo, &n, &count, &offset, &alpha, a, &lda, from, to);
      call.packed_share(&uplo, &n, &count, &offset, &alpha, ap, &ldp, from, to_packed);
      ASSERT_TRUE(both(same_bits(to.values(), want_share), same_bits(to_packed.values(), want_share))) << uplo << n;
    }
  }
  // The first columns of a matrix that doesn't fit into the caches.
  const int64_t m = 3001, n = 9, offset = 0;
  // Only the lower triangle is stored. Nine columns also leave a last group of a single one, for
  // either width.
  const auto first = make_matrix<T>(
      m, n, [=](int64_t i, int64_t j) { return i + j * m; }, std::greater_equal<>{}, rough_numbers<T>(m * n, 1));
  const auto x = rough_numbers<T>(m, 2), y = rough_numbers<T>(m, 3);
  const guarded<T> a(first.data), from(x);
  guarded<T> to(y);
  call.full_share("L", &m, &n, &offset, &alpha, a, &m, from, to);
  ASSERT_TRUE(same_bits(to.values(), product(false, m, n, offset, alpha, first, x, y)));
}

TEST(level2, symmetric_products) {
  check<float>(
      {zelk_blas_avx2_xssymv, zelk_blas_avx2_xsspmv, zelk_blas_avx2_xssymv_kernel, zelk_blas_avx2_xsspmv_kernel});
  check<double>(
      {zelk_blas_avx2_xdsymv, zelk_blas_avx2_xdspmv, zelk_blas_avx2_xdsymv_kernel, zelk_blas_avx2_xdspmv_kernel});
  check<zelk_complex_float>(
      {zelk_blas_avx2_xchemv, zelk_blas_avx2_xchpmv, zelk_blas_avx2_xchemv_kernel, zelk_blas_avx2_xchpmv_kernel});
  check<zelk_complex_double>(
      {zelk_blas_avx2_xzhemv, zelk_blas_avx2_xzhpmv, zelk_blas_avx2_xzhemv_kernel, zelk_blas_avx2_xzhpmv_kernel});
}

} // namespace zelk::test

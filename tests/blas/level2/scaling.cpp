// y := beta * y: what counts as 0, and each product rounded by itself.
#include <gtest/gtest.h>

#include "tests/blas/level1/vectors.h"
#include "tests/support/elements.h"
#include "zelk_avx2/level2.h"

namespace zelk::test {

template <class T> static void check_scaling(void(*scale) ZELK_GEMV_MSCALE_ARGS(T)) {
  // Zeros of both signs have to clear y. The last factor is 1 but for a tiny imaginary part, so a
  // complex one still needs the whole product.
  for (T beta : {number<T>(0.7, 0.3), number<T>(0, 0), number<T>(-0.0, -0.0), number<T>(1, 1e-30)}) {
    for (int64_t inc : {1, 2, -3}) {
      for (int64_t n : {-1, 0, 1, 7, 40}) {
        const int64_t count = std::max<int64_t>(n, 0);
        // Adding +0 makes +0 of -0, so one comparison finds both zeros. The vector then starts as
        // NaN, which a multiplication by 0 would keep.
        const bool clears = same_bits(sum_of(beta, T{}), T{});
        std::vector<T> before =
            clears ? nans<T>(elements_needed(count, inc)) : rough_numbers<T>(elements_needed(count, inc));
        std::vector<T> want = before;
        for (int64_t i = 0; i < count; ++i) {
          T &y = want[at(i, n, inc)];
          y = clears ? T{} : product_of(y, beta);
        }
        guarded<T> y(before);
        // The member expects the address of element 0, which lies last in memory for a negative
        // stride: n = 7 and inc = -3 give data() + 18.
        scale(&n, &beta, inc < 0 && n > 0 ? y.data() - (n - 1) * inc : y.data(), &inc);
        ASSERT_TRUE(same_bits(y.values(), want)) << "n=" << n << " inc=" << inc;
      }
    }
  }
}

TEST(level2, scaling) {
  check_scaling(zelk_blas_avx2_xsgemv_mscale);
  check_scaling(zelk_blas_avx2_xdgemv_mscale);
  check_scaling(zelk_blas_avx2_xcgemv_mscale);
  check_scaling(zelk_blas_avx2_xzgemv_mscale);
}

} // namespace zelk::test

// Descriptors as the domains of the kernel library use them.
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <string>
#include <vector>

#include "core/zelk_core_dft.h"
#include "core/zelk_core_settings.h"

// The unnamed argument carries no data. Its type picks the precision, so that `check_lines` can
// call one name for both.
static int32_t create(dfti_node **handle, float, int64_t n) {
  return zelk_dft_dfti_create_descriptor_s_1d(handle, DFT_SINGLE, DFT_REAL, 1, n);
}
static int32_t create(dfti_node **handle, double, int64_t n) {
  return zelk_dft_dfti_create_descriptor_d_1d(handle, DFT_DOUBLE, DFT_REAL, 1, n);
}
static int32_t forward(dfti_node **handle, float *x) { return zelk_dft_dfti_compute_forward_s(handle, x); }
static int32_t forward(dfti_node **handle, double *x) { return zelk_dft_dfti_compute_forward_d(handle, x); }
static int32_t backward(dfti_node **handle, float *x) { return zelk_dft_dfti_compute_backward_s(handle, x); }
static int32_t backward(dfti_node **handle, double *x) { return zelk_dft_dfti_compute_backward_d(handle, x); }

// The export takes both numbers by address, and the parameters of this function provide those
// addresses for the length of the call.
static int32_t set(dfti_node **handle, int64_t parameter, int64_t value) {
  return zelk_dft_dfti_set_value_intval(handle, &parameter, &value);
}

template <class T> static void check_lines(int64_t n) {
  dfti_node *handle = nullptr;
  ASSERT_EQ(create(&handle, T(0), n), 0);
  // The statuses are joined by OR, so the result is 0 only when all three settings were accepted.
  EXPECT_EQ(set(&handle, 21, DFT_PERM) | set(&handle, 10, DFT_PACKED) | set(&handle, 26, 4), 0);
  std::vector<T> x(n), line;
  // Whole numbers from -14 to 14, which both precisions hold exactly.
  for (int64_t j = 0; j < n; ++j) x[j] = T((j * 37 + 11) % 29 - 14);
  line = x;
  EXPECT_EQ(forward(&handle, line.data()), DFT_INVALID); // not committed
  ASSERT_EQ(zelk_dft_dfti_commit_descriptor_external(&handle), 0);
  ASSERT_EQ(forward(&handle, line.data()), 0);
  const double bound = n * 30 * std::numeric_limits<T>::epsilon();
  for (int64_t k = 0; 2 * k <= n; ++k) {
    double re = 0, im = 0;
    for (int64_t j = 0; j < n; ++j) {
      // Reducing j * k modulo n keeps the angle below one full turn, where the reference loses
      // less accuracy.
      const double angle = 2 * std::numbers::pi * double(j * k % n) / double(n);
      re += x[j] * std::cos(angle);
      im -= x[j] * std::sin(angle);
    }
    // Where the real part of term k lies. For n = 5 the line holds re0, re1, im1, re2, im2. For n
    // = 4 it holds re0, re2, re1, im1, with the middle term moved up to place 1.
    const int64_t at = k == 0 ? 0 : 2 * k == n ? 1 : n % 2 ? 2 * k - 1 : 2 * k;
    EXPECT_NEAR(line[at], re, bound) << n << " " << k;
    // These terms of a real line have no imaginary part, and the packed form keeps no place for
    // one.
    if (k == 0 || 2 * k == n) continue;
    EXPECT_NEAR(line[at + 1], im, bound) << n << " " << k;
  }
  ASSERT_EQ(backward(&handle, line.data()), 0);
  // Neither direction scales, so going there and back multiplies the line by n.
  for (int64_t j = 0; j < n; ++j) EXPECT_NEAR(line[j] / n, x[j], bound) << n << " " << j;
  EXPECT_EQ(zelk_dft_dfti_free_descriptor_external(&handle), 0);
  EXPECT_EQ(handle, nullptr);
}

TEST(public_descriptors, transform_real_lines_in_place) {
  const int64_t live = zelk_core_live_blocks();
  for (int64_t n : {1, 2, 3, 4, 5, 12, 17, 64, 105}) {
    check_lines<double>(n);
    check_lines<float>(n);
  }
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

TEST(public_descriptors, fail_from_an_empty_handle_on) {
  dfti_node *handle = nullptr;
  double x = 0;
  // 0 makes the very next allocation fail, and -1 below ends that.
  zelk_core_fail_allocation(0);
  EXPECT_EQ(create(&handle, 0.0, 8), DFT_NO_MEMORY);
  zelk_core_fail_allocation(-1);
  EXPECT_EQ(handle, nullptr);
  EXPECT_EQ(set(&handle, 10, DFT_PACKED), DFT_INVALID);
  EXPECT_EQ(zelk_dft_dfti_commit_descriptor_external(&handle), DFT_INVALID);
  EXPECT_EQ(backward(&handle, &x), DFT_INVALID);
  EXPECT_EQ(zelk_dft_dfti_free_descriptor_external(&handle), DFT_INVALID);
  EXPECT_EQ(zelk_dft_dfti_create_descriptor_d_1d(&handle, DFT_DOUBLE, DFT_COMPLEX, 1, 8), DFT_UNSUPPORTED);
  char text[8] = "xxxxxxx";
  const int64_t status = DFT_NO_MEMORY;
  // A limit of 6 leaves room for five characters and the terminator. Comparing all 8 bytes also
  // shows that the x behind them wasn't touched.
  zelk_dft_dfti_error_message_external(text, 6, &status);
  EXPECT_EQ(std::string(text, 8), std::string("Not e\0x\0", 8));
}

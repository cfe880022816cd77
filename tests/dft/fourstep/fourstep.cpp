// Long transforms against the definition: with and without a buffer, in place or not, on several threads at once.
#include "dft/fourstep/fourstep.h"

#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <numbers>
#include <thread>

#include "core/zelk_core_settings.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"

namespace zelk::test {

using namespace zelk::dft;

// The primary template stands for double and the specialization below it for float, so the typed
// tests reach the right entry point through R alone. Any type other than float would get the
// double version.
template <class R> static constexpr auto create = zelk_dft_avx2_dfti_create_dc1d;
template <> constexpr auto create<float> = zelk_dft_avx2_dfti_create_sc1d;
template <class R> static constexpr auto make_plan = zelk_dft_avx2_xz_init_data_1d_via_2d;
template <> constexpr auto make_plan<float> = zelk_dft_avx2_xc_init_data_1d_via_2d;

using exact = std::complex<long double>;

// Sums bin k straight from the definition in long double, over pairs of real and imaginary part.
// The sign is -1 for forward and 1 for backward, and no scale is applied here.
template <class R> static exact bin(const std::vector<R> &x, int64_t k, int sign) {
  const int64_t n = x.size() / 2;
  const auto root_of = [=](int64_t e) { return std::polar(1.0L, sign * 2 * std::numbers::pi_v<long double> * e / n); };
  const exact step = root_of(k);
  exact sum = 0, root = 1;
  for (int64_t j = 0; j < n; ++j, root *= step) {
    // Repeated multiplication by step gathers rounding errors, so every 64th root is computed
    // afresh. Reducing j * k modulo n keeps the angle within one turn: for n = 100, k = 3 and j =
    // 64, the exponent 192 becomes 92.
    if (j % 64 == 0) root = root_of(j * k % n);
    sum += exact(x[2 * j], x[2 * j + 1]) * root;
  }
  return sum;
}

// The scale goes onto the reference, not onto y, and the bound grows with it and with the square
// root of n. For n = 64 and scale 1 it is 8 * 8 * 4 = 256 epsilons.
template <class R> static void expect_spectrum(const std::vector<R> &x, const R *y, int sign, double scale) {
  const int64_t n = x.size() / 2;
  const double bound = 8 * std::numeric_limits<R>::epsilon() * std::sqrt(double(n)) * 4 * scale;
  // Each bin costs n steps, so only short lengths have all of theirs checked. From 200 on the
  // stride is n / 5: n = 1000 gives bins 0, 200, 400, 600 and 800.
  for (int64_t k = 0; k < n; k += n < 200 ? 1 : n / 5) {
    EXPECT_LE(std::abs((long double)(scale)*bin(x, k, sign) - exact(y[2 * k], y[2 * k + 1])), bound) << k;
  }
}

template <class R> class four_steps_of : public testing::Test {};
using precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(four_steps_of, precisions);

// Factors below and above a group, equal ones, and a prime one.
TYPED_TEST(four_steps_of, equal_the_definition) {
  using R = TypeParam;
  // Among these, 187 is 11 * 17, 6561 is 81 * 81, and 4 * 331 contains the prime 331.
  for (int64_t n : {4, 6, 35, 64, 128, 187, 1000, 4 * 331, 6561}) {
    for (int32_t workspace : {DFT_WORKSPACE_ALLOWED, DFT_WORKSPACE_AVOIDED}) {
      SCOPED_TRACE(testing::Message() << n << ", workspace " << workspace);
      const auto x = whole_numbers<R>(2 * n, n);
      dfti_node *node = nullptr;
      ASSERT_EQ(create<R>(&node, n, nullptr), 0);
      // Only the forward scale is changed. The backward result is expected at scale 1, so a mix-up
      // of the two scales would show.
      node->forward_scale = 0.5;
      ASSERT_EQ(node->methods->prepare_commit(node), 0);
      node->length = n;
      node->workspace = workspace;
      // The plan is made by a direct call, with the node as both arguments, so the test does not
      // depend on whether a commit would choose four steps for such short lengths.
      ASSERT_EQ(make_plan<R>(node, node), 0);
      EXPECT_EQ(node->fourstep->buffer != nullptr, workspace == DFT_WORKSPACE_ALLOWED);
      const guarded<R> input(x);
      guarded<R> out(2 * n), in(x);
      // The extra parentheses keep the preprocessor from splitting the macro argument at the comma
      // between the template arguments.
      ASSERT_EQ((four_steps<R, kpx_dir::fwd>(input, out, node, nullptr)), 0);
      expect_spectrum<R>(x, out, -1, 0.5);
      EXPECT_TRUE(same_bits(input.values(), x));
      // The in-place run has its own copy of x, because it overwrites what it reads.
      ASSERT_EQ((four_steps<R, kpx_dir::inv>(in, in, node, nullptr)), 0);
      expect_spectrum<R>(x, in, 1, 1);
      node->destroy(node);
    }
  }
}

TEST(four_steps_plan, has_factors_of_like_length) {
  // len1 is the smaller factor: 60000000 is 5000 * 12000, and 7 << 24 is 7168 * 16384. Status 102
  // goes to lengths without two factors above one, such as 1, 2 and the prime 1000003. The last
  // two rows can be split and are still refused, with status 9.
  static const struct {
    int64_t length, len1;
    int32_t status;
  } cases[] = {{100000000, 10000, 0}, {129140163, 6561, 0},   {60000000, 5000, 0},     {7 << 24, 7168, 0},
               {1 << 17, 256, 0},     {2 * 10007, 2, 0},      {1000003, 0, 102},       {1, 0, 102},
               {2, 0, 102},           {2 * 16777259ll, 0, 9}, {int64_t(1) << 54, 0, 9}};
  dfti_node *node = nullptr;
  ASSERT_EQ(zelk_dft_avx2_dfti_create_dc1d(&node, 8, nullptr), 0);
  // Without a workspace the plan holds no buffer, which matters at a hundred million points.
  node->workspace = DFT_WORKSPACE_AVOIDED;
  for (const auto &c : cases) {
    // One node is planned again for each row, so a refused length must also clear the plan that an
    // earlier row left behind.
    node->length = c.length;
    ASSERT_EQ(zelk_dft_avx2_xz_init_data_1d_via_2d(node, node), c.status) << c.length;
    EXPECT_EQ(node->fourstep ? node->fourstep->len1 : 0, c.len1) << c.length;
  }
  node->destroy(node);
}

// Through the descriptor, where transforms may be interleaved or apart.
TYPED_TEST(four_steps_of, serve_descriptors_without_workspace) {
  using R = TypeParam;
  for (int64_t n : {1 << 17, 177147}) {
    for (int32_t placement : {DFT_IN_PLACE, DFT_OUT_OF_PLACE}) {
      const auto x = whole_numbers<R>(2 * n, n);
      dfti_node *node = nullptr;
      ASSERT_EQ(create<R>(&node, n, nullptr), 0);
      node->workspace = DFT_WORKSPACE_AVOIDED;
      node->placement = placement;
      // Two transforms, n complex elements apart on both sides. The second therefore starts at
      // real number 2 * n.
      node->batch.entries[0] = {2, n, n, 0, 0};
      ASSERT_EQ(node->methods->prepare_commit(node), 0);
      ASSERT_TRUE(node->fourstep);
      guarded<R> data(4 * n), result(4 * n);
      // Both transforms get the same signal, so comparing their bits is enough to check the second
      // one.
      for (int i = 0; i < 2; ++i) std::copy(x.begin(), x.end(), data + 2 * n * i);
      const bool in_place = placement == DFT_IN_PLACE;
      ASSERT_EQ(node->compute_forward(node, data, in_place ? nullptr : result.data(), nullptr, nullptr, nullptr), 0);
      const R *const y = in_place ? data : result;
      expect_spectrum<R>(x, y, -1, 1);
      EXPECT_TRUE(same_bits(y, y + 2 * n, 2 * n));
      node->destroy(node);
    }
  }
}

// The threads of a descriptor share a single transform.
TYPED_TEST(four_steps_of, serve_single_transforms_on_several_threads) {
  using R = TypeParam;
  for (bool in_place : {false, true}) {
    const int64_t n = in_place ? 1 << 17 : 177147;
    const auto x = whole_numbers<R>(2 * n, n);
    dfti_node *node = nullptr;
    ASSERT_EQ(create<R>(&node, n, nullptr), 0);
    node->thread_limit = 3;
    node->placement = in_place ? DFT_IN_PLACE : DFT_OUT_OF_PLACE;
    node->forward_scale = 0.5;
    ASSERT_EQ(node->methods->prepare_commit(node), 0);
    ASSERT_TRUE(node->fourstep);
    EXPECT_EQ(node->threads, 3);
    guarded<R> data(x), result(2 * n);
    // y is where the result will lie, while output is what the call receives, which is null in
    // place.
    R *const y = in_place ? data : result, *const output = in_place ? nullptr : y;
    ASSERT_EQ(node->compute_forward(node, data, output, nullptr, nullptr, nullptr), 0);
    expect_spectrum<R>(x, y, -1, 0.5);
    EXPECT_EQ(node->fourstep->busy, 0);

    // While another computation has the plan's buffer.
    node->fourstep->busy = 1;
    // The forward run may have overwritten data, so the signal is put back before the backward
    // run.
    std::copy(x.begin(), x.end(), data.data());
    // With the buffer taken, the computation must allocate its own. Failing the first allocation
    // has to give DFT_NO_MEMORY before any data is changed, and -1 switches the failures off
    // again.
    zelk_core_fail_allocation(0);
    EXPECT_EQ(node->compute_backward(node, data, output, nullptr, nullptr, nullptr), DFT_NO_MEMORY);
    zelk_core_fail_allocation(-1);
    EXPECT_TRUE(same_bits(data.values(), x));
    ASSERT_EQ(node->compute_backward(node, data, output, nullptr, nullptr, nullptr), 0);
    expect_spectrum<R>(x, y, 1, 1);
    // A computation that did not take the buffer must not release it either, so the flag set above
    // has to survive.
    EXPECT_EQ(node->fourstep->busy, 1);
    node->destroy(node);
  }
}

TEST(four_steps_buffer, serves_one_computation_and_others_have_their_own) {
  constexpr int64_t n = 1 << 14;
  dfti_node *node = nullptr;
  ASSERT_EQ(zelk_dft_avx2_dfti_create_dc1d(&node, n, nullptr), 0);
  ASSERT_EQ(node->methods->prepare_commit(node), 0);
  ASSERT_EQ(zelk_dft_avx2_xz_init_data_1d_via_2d(node, node), 0);
  const auto x = rough_numbers<double>(2 * n);
  std::vector<double> expected(2 * n), results[4];
  ASSERT_EQ((four_steps<double, kpx_dir::fwd>(x.data(), expected.data(), node, nullptr)), 0);
  std::vector<std::thread> threads;
  for (auto &result : results) {
    // The capture refers to the vector in results, not to the loop variable, so it stays valid
    // when the loop moves on. Each thread writes to its own vector and shares only x and the node.
    threads.emplace_back([&] {
      result.resize(2 * n);
      for (int i = 0; i < 20; ++i) four_steps<double, kpx_dir::fwd>(x.data(), result.data(), node, nullptr);
    });
  }
  for (std::thread &thread : threads) thread.join();
  for (const auto &result : results) EXPECT_TRUE(same_bits(result, expected));
  EXPECT_EQ(node->fourstep->busy, 0);
  node->destroy(node);
}

TEST(four_steps_plan, survives_every_failing_allocation) {
  const int64_t live = zelk_core_live_blocks();
  constexpr int64_t n = 2000;
  const auto x = whole_numbers<double>(2 * n);
  dfti_node *node = nullptr;
  ASSERT_EQ(zelk_dft_avx2_dfti_create_dc1d(&node, n, nullptr), 0);
  ASSERT_EQ(node->methods->prepare_commit(node), 0);
  int failures = 0;
  // Each round lets one more allocation succeed before one fails, until planning and transform
  // both get through. The count also rises after the successful round, so at least 2 at the end
  // means that at least one round failed.
  for (int32_t status = DFT_NO_MEMORY; status; ++failures) {
    ASSERT_LT(failures, 100);
    std::vector<double> y(2 * n);
    zelk_core_fail_allocation(failures);
    status = zelk_dft_avx2_xz_init_data_1d_via_2d(node, node);
    EXPECT_EQ(node->fourstep == nullptr, status != 0);
    // The countdown is still running here, so failures inside the transform are reached as well as
    // those in the planning.
    if (!status) status = four_steps<double, kpx_dir::fwd>(x.data(), y.data(), node, nullptr);
    zelk_core_fail_allocation(-1);
    if (!status) expect_spectrum<double>(x, y.data(), -1, 1);
  }
  EXPECT_GE(failures, 2);
  node->destroy(node);
  // The count was taken before the node existed, so blocks left behind by a failed round would
  // show here too.
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

} // namespace zelk::test

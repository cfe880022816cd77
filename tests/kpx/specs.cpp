// The life of a spec: sizes, statuses, buffers, threads.
#include <gtest/gtest.h>

#include <cmath>
#include <thread>

#include "core/zelk_core_settings.h"
#include "kpx/fft.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"

namespace zelk::test {

// Lengths for each algorithm: straight-line, direct, power of two, mixed radix, Bluestein, and real data's halves.
static constexpr int lengths[] = {1, 16, 17, 18, 34, 64, 90, 97, 101, 182, 362, 1024, 2048, 2310, 4099, 1 << 19};

// Keeps no state. It lets each test run once with float and once with double, and the tests make
// and free their specs themselves.
template <class T> class specs : public testing::Test {};
using precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(specs, precisions);

// Runs one forward transform in place, in the layout chosen at compile time, and hands back its
// status. Split data lie in one array, real parts first and imaginary parts from spec->length on,
// so x needs twice the length. The spec must not be null there, as its length is read before the
// call.
template <class T, kpx_data data> static kpx_status compute(const kpx_dft_spec<T> *spec, T *x, void *work) {
  if constexpr (data == kpx_data::interleaved)
    return kpx_dft_c<T, kpx_dir::fwd>(x, x, spec, work);
  else if constexpr (data == kpx_data::split)
    return kpx_dft_split<T, kpx_dir::fwd>(x, x + spec->length, x, x + spec->length, spec, work);
  else
    return kpx_dft_fwd_r<T, kpx_spectrum::packed>(x, x, spec, work);
}

// A spec in memory of its caller, at any address, needs no more than it asked for, and nothing of the init buffer
// later.
template <class T, kpx_data data> static void run_in_own_memory() {
  for (int n : lengths) {
    SCOPED_TRACE(n);
    int32_t spec_bytes, init_bytes, work_bytes, needed;
    ASSERT_EQ((kpx_dft_get_size<T, data>(n, KPX_SCALE_FWD, 0, &spec_bytes, &init_bytes, &work_bytes)), KPX_OK);
    // Both buffers have just the sizes reported, so a write beyond them hits the guards.
    guarded<char> memory(spec_bytes), work(work_bytes, 3);
    auto *spec = reinterpret_cast<kpx_dft_spec<T> *>(memory.data());
    {
      // This buffer is gone before the first transform. A spec that still pointed into it would
      // read released memory.
      guarded<char> init(init_bytes, 5);
      ASSERT_EQ((kpx_dft_init<T, data>(n, KPX_SCALE_FWD, 0, spec, init)), KPX_OK);
    }
    ASSERT_EQ((kpx_dft_get_buf_size<T, data>(spec, &needed)), KPX_OK);
    // The size told before init may be more than the finished spec needs, never less.
    ASSERT_LE(needed, work_bytes);

    const std::vector<T> x = rough_numbers<T>(2 * n);
    guarded<T> y(x), z(x);
    zelk_core_refuse_allocations(1); // with a work buffer, nothing is allocated
    kpx_status status = compute<T, data>(spec, y, needed ? work.data() : nullptr);
    // Allocations are allowed again before the status is checked. A failing ASSERT leaves the
    // function at once and would otherwise keep them refused for the tests that follow.
    zelk_core_refuse_allocations(0);
    ASSERT_EQ(status, KPX_OK);
    ASSERT_EQ((compute<T, data>(spec, z, nullptr)), KPX_OK);
    ASSERT_TRUE(same_bits(y.values(), z.values())) << "whose work buffer it is makes no difference";

    // Without memory for a work buffer, nothing happens.
    const std::vector<T> before = z.values();
    zelk_core_refuse_allocations(1);
    status = compute<T, data>(spec, z, nullptr);
    zelk_core_refuse_allocations(0);
    // A spec that needs no work buffer succeeds even now and transforms z once more, so z is
    // compared with its old contents just for the others.
    ASSERT_EQ(status, needed ? KPX_OUT_OF_MEMORY : KPX_OK);
    if (needed) {
      ASSERT_TRUE(same_bits(z.values(), before));
    }

    ASSERT_EQ((kpx_dft_free<T, data>(spec)), KPX_OK);
    // The memory still belongs to the caller after the first free, so the spec can be looked at
    // again. Free must have marked it, for a second free and a transform both have to refuse it.
    ASSERT_EQ((kpx_dft_free<T, data>(spec)), KPX_WRONG_KIND);
    ASSERT_EQ((compute<T, data>(spec, z, nullptr)), KPX_WRONG_KIND);
  }
}
TYPED_TEST(specs, live_in_memory_of_their_caller) {
  run_in_own_memory<TypeParam, kpx_data::interleaved>();
  run_in_own_memory<TypeParam, kpx_data::split>();
  run_in_own_memory<TypeParam, kpx_data::real>();
}

TYPED_TEST(specs, scale_as_the_flag_says) {
  using T = TypeParam;
  for (int n : {5, 17, 60, 256, 1 << 19}) {
    SCOPED_TRACE(n);
    const T root = T(std::sqrt(double(n)));
    // With n = 256, a constant signal of 1 adds up to 256 at bin 0. Scaling forward makes that 1,
    // scaling both ways divides by the root, 16, and leaves 16 in each direction.
    struct {
      int flag;
      T fwd, inv; // of a constant signal: its spectrum at 0, and the sum of a constant spectrum at 0
    } cases[] = {
        {KPX_SCALE_FWD, 1, T(n)}, {KPX_SCALE_INV, T(n), 1}, {KPX_SCALE_BOTH, root, root}, {KPX_SCALE_NONE, T(n), T(n)}};
    for (auto [flag, fwd, inv] : cases) {
      kpx_dft_spec<T> *c, *r;
      ASSERT_EQ((kpx_dft_create<T, kpx_data::interleaved>(&c, n, flag, 0)), KPX_OK);
      ASSERT_EQ((kpx_dft_create<T, kpx_data::real>(&r, n, flag, 0)), KPX_OK);
      // As pairs, these are the numbers 1 + i, so the real and the imaginary part of bin 0 have
      // the same expected value. The forward check reads y[0] and the inverse one y[1].
      std::vector<T> ones(2 * n, T(1)), y(2 * n);
      // Grows with n as the sums do: for float and n = 1 << 19 it is 0.5.
      const T tolerance = T(n) * 8 * std::numeric_limits<T>::epsilon();
      kpx_dft_c<T, kpx_dir::fwd>(ones.data(), y.data(), c, nullptr);
      EXPECT_NEAR(y[0], fwd, tolerance);
      kpx_dft_c<T, kpx_dir::inv>(ones.data(), y.data(), c, nullptr);
      EXPECT_NEAR(y[1], inv, tolerance);
      kpx_dft_fwd_r<T, kpx_spectrum::paired>(ones.data(), y.data(), r, nullptr);
      EXPECT_NEAR(y[0], fwd, tolerance);
      // Reads as a half spectrum what was written as a paired one. That works for a constant
      // signal, whose one bin that isn't about 0 comes first in both layouts. The half layout also
      // reaches beyond the n numbers just written, where the complex inverse left values near 0.
      kpx_dft_inv_r<T, kpx_spectrum::half>(y.data(), y.data(), r, nullptr);
      // Forward and back gives the signal again with each flag but KPX_SCALE_NONE, which leaves it
      // n times as large.
      EXPECT_NEAR(y[0], flag == KPX_SCALE_NONE ? T(n) : T(1), tolerance);
      kpx_dft_free<T, kpx_data::interleaved>(c);
      kpx_dft_free<T, kpx_data::real>(r);
    }
  }
}

TYPED_TEST(specs, refuse_in_a_fixed_order) {
  using T = TypeParam;
  using limits = kpx_limits<T>;
  constexpr auto c = kpx_data::interleaved, r = kpx_data::real;
  int32_t a, b, w;
  // Length and flag are wrong as well, but the missing pointer is reported.
  EXPECT_EQ((kpx_dft_get_size<T, c>(0, 0, 0, &a, &b, nullptr)), KPX_NULL_POINTER);
  struct {
    int n, flag;
    kpx_status status;
  } cases[] = {{0, 0, KPX_BAD_SIZE},
               {-5, 8, KPX_BAD_SIZE},
               {16, 0, KPX_BAD_NORM_FLAG},
               {limits::other_lengths + 2, 3, KPX_BAD_NORM_FLAG},
               {16, 16, KPX_BAD_NORM_FLAG},
               {16, -1, KPX_BAD_NORM_FLAG},
               {limits::other_lengths + 2, 8, KPX_BAD_SIZE},
               {limits::bluestein + 4, 8, KPX_BAD_SIZE}, // no small factors
               {2 << limits::last_order, 8, KPX_BAD_ORDER}};
  // Rows with two faults show which check comes first. A length below 1 goes before a bad flag,
  // and a bad flag before a length that is too large: other_lengths + 2 gives KPX_BAD_NORM_FLAG
  // with flag 3 and KPX_BAD_SIZE with flag 8.
  for (auto [n, flag, status] : cases) {
    SCOPED_TRACE(testing::Message() << n << " with flag " << flag);
    kpx_dft_spec<T> *spec = nullptr;
    EXPECT_EQ((kpx_dft_get_size<T, c>(n, flag, 0, &a, &b, &w)), status);
    EXPECT_EQ((kpx_dft_create<T, c>(&spec, n, flag, 0)), status);
    EXPECT_EQ(spec, nullptr);
  }
  EXPECT_EQ((kpx_dft_get_size<T, r>(2 << limits::last_order, 8, 0, &a, &b, &w)), KPX_OK) << "real data go further";

  EXPECT_EQ((kpx_dft_create<T, c>(nullptr, 0, 0, 0)), KPX_NULL_POINTER);
  EXPECT_EQ((kpx_dft_init<T, c>(0, 0, 0, nullptr, nullptr)), KPX_NULL_POINTER);
  EXPECT_EQ((kpx_dft_free<T, c>(nullptr)), KPX_NULL_POINTER);
  kpx_dft_spec<T> *spec;
  const int64_t live = zelk_core_live_blocks();
  // First the first allocation fails, then the second. In the latter case the block already
  // obtained must be given back, which the count of live blocks shows.
  for (int successes : {0, 1}) {
    zelk_core_fail_allocation(successes);
    EXPECT_EQ((kpx_dft_create<T, c>(&spec, 17, 8, 0)), KPX_OUT_OF_MEMORY);
  }
  zelk_core_fail_allocation(-1);
  EXPECT_EQ(zelk_core_live_blocks(), live);

  ASSERT_EQ((kpx_dft_create<T, r>(&spec, 17, 8, 0)), KPX_OK);
  T x[40] = {};
  // The spec pointer is valid here and the init buffer is missing, which length 17 needs. The
  // temporary vector lives until the end of the statement.
  EXPECT_EQ((kpx_dft_init<T, c>(17, 8, 0, std::vector<kpx_dft_spec<T>>(4).data(), nullptr)), KPX_NULL_POINTER);
  EXPECT_EQ((kpx_dft_c<T, kpx_dir::fwd>(nullptr, x, spec, nullptr)), KPX_WRONG_KIND) << "the spec comes first";
  EXPECT_EQ((kpx_dft_split<T, kpx_dir::fwd>(x, x, x, x, spec, nullptr)), KPX_WRONG_KIND);
  EXPECT_EQ((kpx_dft_fwd_r<T, kpx_spectrum::half>(x, x, nullptr, nullptr)), KPX_NULL_POINTER);
  EXPECT_EQ((kpx_dft_fwd_r<T, kpx_spectrum::half>(nullptr, x, spec, nullptr)), KPX_NULL_POINTER);
  EXPECT_EQ((kpx_dft_inv_r<T, kpx_spectrum::paired>(x, nullptr, spec, nullptr)), KPX_NULL_POINTER);
  EXPECT_EQ((kpx_dft_get_buf_size<T, c>(spec, &a)), KPX_WRONG_KIND);
  EXPECT_EQ((kpx_dft_get_buf_size<T, r>(spec, nullptr)), KPX_NULL_POINTER);
  // A refused free must leave the spec intact, or the right one on the next line would fail.
  EXPECT_EQ((kpx_dft_free<T, c>(spec)), KPX_WRONG_KIND);
  EXPECT_EQ((kpx_dft_free<T, r>(spec)), KPX_OK);
}

// The power-of-two spec checks its order before the pointers, and leaves the caller's pointer alone when it fails.
TYPED_TEST(specs, of_powers_of_two_refuse_as_well) {
  using T = TypeParam;
  constexpr auto c = kpx_data::interleaved;
  int32_t a, b, w;
  // Order 31 is refused although a pointer is null. Order 30 gets past that check and meets the
  // null pointer, and with the pointer given, the flag.
  EXPECT_EQ((kpx_fft_get_size<T, c>(31, 8, 0, nullptr, &b, &w)), KPX_BAD_ORDER);
  EXPECT_EQ((kpx_fft_get_size<T, c>(30, 3, 0, nullptr, &b, &w)), KPX_NULL_POINTER);
  EXPECT_EQ((kpx_fft_get_size<T, c>(30, 3, 0, &a, &b, &w)), KPX_BAD_NORM_FLAG);
  EXPECT_EQ((kpx_fft_get_size<T, c>(kpx_limits<T>::last_order + 1, 8, 0, &a, &b, &w)), KPX_BAD_ORDER);
  EXPECT_EQ((kpx_fft_get_size<T, c>(6, 8, 0, &a, &b, &w)), KPX_OK);
  EXPECT_EQ(b + w, 0);

  kpx_fft_spec<T> *spec = nullptr;
  alignas(64) char memory[1 << 16];
  EXPECT_EQ((kpx_fft_init<T, c>(&spec, 5, 3, 0, memory, nullptr)), KPX_BAD_NORM_FLAG);
  EXPECT_EQ((kpx_fft_init<T, c>(&spec, 5, 8, 0, nullptr, nullptr)), KPX_NULL_POINTER);
  // 2048 points need an init buffer and 1024 don't, so the same null pointer is refused here and
  // accepted below.
  EXPECT_EQ((kpx_fft_init<T, c>(&spec, 11, 8, 0, memory, nullptr)), KPX_NULL_POINTER);
  EXPECT_EQ(spec, nullptr);
  ASSERT_EQ((kpx_fft_init<T, c>(&spec, 10, 8, 0, memory, nullptr)), KPX_OK) << "short ones need no buffer";
  EXPECT_EQ(kpx_fft_free_r(spec), KPX_WRONG_KIND);
  ASSERT_EQ((kpx_fft_create_r<T>(&spec, 10, 8, 0)), KPX_OK);
  EXPECT_EQ(kpx_fft_free_r(spec), KPX_OK);
}

TYPED_TEST(specs, serve_threads_at_once) {
  using T = TypeParam;
  for (int n : {2048, 2310, 4099}) {
    kpx_dft_spec<T> *spec;
    ASSERT_EQ((kpx_dft_create<T, kpx_data::interleaved>(&spec, n, KPX_SCALE_NONE, 0)), KPX_OK);
    const std::vector<T> x = rough_numbers<T>(2 * n);
    std::vector<T> alone(2 * n), results[4];
    kpx_dft_c<T, kpx_dir::fwd>(x.data(), alone.data(), spec, nullptr);
    std::vector<std::thread> threads;
    for (auto &y : results) {
      // The threads share x and the spec, which they just read, and each writes its own element of
      // results. With a null work pointer they have no buffer of the caller's in common.
      threads.emplace_back([&] {
        for (int i = 0; i < 20; ++i) {
          // The transform overwrites y, so each round starts from a new copy. Without it the
          // rounds would transform their own output.
          y = x;
          kpx_dft_c<T, kpx_dir::fwd>(y.data(), y.data(), spec, nullptr);
        }
      });
    }
    for (auto &t : threads) t.join();
    // All threads made the same in-place call and must agree to the last bit. The run alone went
    // out of place and is held to 1e-3.
    for (const auto &y : results) EXPECT_TRUE(same_bits(y, results[0]));
    for (int i = 0; i < 2 * n; ++i) ASSERT_NEAR(results[0][i], alone[i], 1e-3);
    EXPECT_EQ((kpx_dft_free<T, kpx_data::interleaved>(spec)), KPX_OK);
  }
}

} // namespace zelk::test

// What stops an execution. z then stays as it was, and nothing stays allocated.
#include <sys/mman.h>

#include "core/zelk_core_settings.h"
#include "tests/conv/arrays.h"

namespace zelk::test {

// Checks executions that have to stop, through bad arguments, refused lengths and precisions, or
// missing memory: the status they return and what they leave behind. Tests fill a description,
// often from the small task built here, and hand it to run or to the library. The memory tests
// throw switches of the allocator that outlast a call, so they have to be set back. Huge arrays
// are imitated with zero strides or unreserved pages.
static description task_of(int rank, int32_t job, int32_t mode) {
  description what;
  what.job = job;
  what.mode = mode;
  what.x = dense(rank, {7, 3, 1, 1, 1, 1, 1});
  what.y = dense(rank, {20, 5, 1, 1, 1, 1, 1});
  what.z = dense(rank, {4, 4, 1, 1, 1, 1, 1});
  return what;
}

TEST(executions, check_their_arguments) {
  constexpr int32_t most = INT32_MAX;
  // In the last dimension. The first status is that of convolutions.
  const struct {
    // From the second row on, one argument is mended at a time, which also fixes the order of the
    // checks: sizes of x, y and z, stride of z, start, decimation. Lengths 7 and 20 give
    // convolution outputs 0 to 25 and lags -6 to 19. The last output counts as well: start 1 and
    // decimation 7 end at 1 + 3 * 7 = 22, inside a convolution but past lag 19. In the last row 2
    // * 2^30 overflows 32 bits and must still be refused.
    int32_t nx, ny, nz, z_stride, start, decimation, convolution, correlation;
  } cases[] = {
      {7, 20, 1, 1, 0, most, 0, 0},
      {0, 0, 0, 0, -9, 0, -2311, -2311},
      {7, 0, 0, 0, -9, 0, -2312, -2312},
      {7, 20, 0, 0, -9, 0, -2313, -2313},
      {7, 20, 1, 0, -9, 0, -2323, -2323},
      {7, 20, 1, 1, -9, 0, -2302, -2302},
      {7, 20, 1, 1, -6, 1, -2302, 0},
      {7, 20, 1, 1, -7, 1, -2302, -2302},
      {7, 20, 1, 1, 25, 1, 0, -2302},
      {7, 20, 1, 1, 26, 1, -2302, -2302},
      {7, 20, 1, 1, 19, 1, 0, 0},
      {7, 20, 1, 1, 20, 1, 0, -2302},
      {7, 20, 1, 1, 0, 0, -2303, -2303},
      {7, 20, 4, 1, 0, 6, 0, 0},
      {7, 20, 4, 1, 1, 7, 0, -2303},
      {7, 20, 4, 1, 5, 7, -2303, -2303},
      {7, 20, 3, 1, 0, 1 << 30, -2303, -2303},
  };
  for (const int rank : {1, 2}) {
    for (const int32_t job : {CONV_CONVOLUTION, CONV_CORRELATION}) {
      for (const int32_t mode : {CONV_DIRECT, CONV_TRANSFORMS}) {
        const std::vector<double> x(100, 1), y(1000, 1);
        for (const auto &[nx, ny, nz, z_stride, start, decimation, convolution, correlation] : cases) {
          description what = task_of(rank, job, mode);
          const int d = rank - 1;
          what.x.size[d] = nx;
          what.y.size[d] = ny;
          what.z.size[d] = nz;
          what.z.stride[d] *= z_stride;
          what.start[d] = start;
          what.decimation[d] = decimation;
          std::vector<double> z(100, 5);
          const int32_t status = job == CONV_CONVOLUTION ? convolution : correlation;
          SCOPED_TRACE(testing::Message() << rank << " " << job << " " << mode << ": " << nx << " " << ny << " " << nz
                                          << " " << z_stride << " " << start << " " << decimation);
          // The extra parentheses keep the comma between the template arguments from splitting the
          // macro's arguments.
          EXPECT_EQ((run<double, double>(what, x.data(), y.data(), z.data())), status);
          if (status) {
            EXPECT_EQ(z, std::vector<double>(100, 5));
          }
        }
        // Which comes first: a missing array or a bad size of another one.
        description what = task_of(rank, job, mode);
        double z[100];
        what.x.size[0] = what.y.size[0] = 0;
        // A missing x is reported first at both ranks. After that, rank 1 sees the bad size of x
        // before a missing y or z, while rank 2 sees the missing pointers first.
        EXPECT_EQ((run<double, double>(what, nullptr, nullptr, nullptr)), -2331);
        EXPECT_EQ((run<double, double>(what, x.data(), nullptr, z)), rank == 1 ? -2311 : -2332);
        EXPECT_EQ((run<double, double>(what, x.data(), y.data(), nullptr)), rank == 1 ? -2311 : -2333);
      }
    }
  }
}

TEST(executions, take_lines_of_some_length_and_precision) {
  // y and z are left out so that nothing is computed, and one x will do for any size. A line that
  // passes the checks of length and precision gets as far as the missing y, -2332.
  const auto status = [](int32_t mode, int32_t size, int32_t precision) {
    description what = task_of(1, CONV_CONVOLUTION, mode);
    what.x.size[0] = size;
    const double x = 0;
    return precision == CONV_SINGLE ? run<double, float>(what, &x, nullptr, nullptr)
                                    : run<double, double>(what, &x, nullptr, nullptr);
  };
  // Double data with single sums are refused, unless the line is cut into sections.
  EXPECT_EQ(status(CONV_DIRECT, 5, CONV_SINGLE), -2000);
  EXPECT_EQ(status(CONV_TRANSFORMS, 1 << 25, CONV_SINGLE), -2000);
  EXPECT_EQ(status(CONV_TRANSFORMS, (1 << 25) + 1, CONV_SINGLE), -2332);
  EXPECT_EQ(status(0, (1 << 25) + 1, CONV_SINGLE), -2000);
  EXPECT_EQ(status(CONV_DIRECT, 5, CONV_DOUBLE), -2332);
}

// Two lines beyond the engine's reach have other transforms, which ask for memory first.
TEST(executions, find_transforms_for_two_long_lines) {
  const struct { int32_t nx, ny; } cases[] = {{1 << 25, (1 << 25) + 2}, {(1 << 24) + 1, 1 << 26}};
  // The first request for memory fails before any data are needed, so one double can stand for
  // each long array. The -2001 shows that a transform was found.
  zelk_core_refuse_allocations(1);
  for (const auto &[nx, ny] : cases) {
    const int32_t nz = nx + ny - 1, one = 1, start = 0;
    double x = 0, z = 0;
    const conv_problem problem{.convolves = true,
                               .rank = 1,
                               .x = {&x, &nx, {1}},
                               .y = {&x, &ny, {1}},
                               .z = {&z, &nz, {1}},
                               .start = &start,
                               .decimation = &one,
                               .short_indices = true};
    EXPECT_EQ((conv_line_fft<double, double>(problem)), -2001) << nx << " " << ny;
  }
  // The loop uses EXPECT because ASSERT would leave the test before this reset.
  zelk_core_refuse_allocations(0);
}

// Some methods count the whole result's elements in 32 bits.
TEST(executions, refuse_too_long_results) {
  // The full result has 2 * (2^31 - 1) - 1 = 4294967293 elements, too many for a signed 32-bit
  // count, although z asks for only one.
  const int32_t sizes[] = {INT32_MAX, INT32_MAX}, one[] = {1, 1}, none[] = {0, 0};
  const struct {
    int32_t rank, mode, precision;
  } cases[] = {{1, 0, CONV_DOUBLE}, {1, CONV_DIRECT, CONV_SINGLE}, {2, CONV_DIRECT, CONV_DOUBLE}};
  for (const auto &[rank, mode, precision] : cases) {
    conv_task *task = nullptr;
    ASSERT_EQ(zelk_conv_avx2_newtask(&task, CONV_CONVOLUTION, 0, mode, CONV_REAL, precision, rank, sizes, sizes, one),
              0);
    double x = 1, z = 0;
    EXPECT_EQ(zelk_conv_avx2_exec(task, &x, none, &x, none, &z, nullptr), -2302) << rank << " " << mode;
    zelk_conv_avx2_deletetask(&task);
  }
}

// Repeats one task and grants one more allocation each time: with successes = 0 the first request
// fails, with 1 the second, until a run meets no failure. Every run must leave either the whole
// result or the old z, and no block behind.
template <class T, class S> static void fail_in_turn(const description &what) {
  const std::vector<T> x = whole_numbers<T>(what.x.span()), y = whole_numbers<T>(what.y.span(), 2);
  const std::vector<T> untouched(what.z.span(), number<T>(77));
  std::vector<T> want = untouched;
  ASSERT_EQ((run<T, S>(what, x.data(), y.data(), want.data())), 0); // what is made once for all calls is made now
  conv_task *task;
  const int32_t precision = precision_of<S>;
  const int64_t blocks = zelk_core_live_blocks();
  for (int successes = 0;; ++successes) {
    ASSERT_EQ(zelk_conv_avx2_newtask(&task, what.job, 0, what.mode, domain_of<T>, precision_of<T>, what.x.rank,
                                     what.x.size.data(), what.y.size.data(), what.z.size.data()),
              0);
    zelk_conv_avx2_edittask(task, CONV_SET_INTERNAL_PRECISION, &precision);
    zelk_conv_avx2_edittask(task, CONV_SET_START, what.start.data());
    std::vector<T> z = untouched;
    const int64_t before = zelk_core_allocations();
    zelk_core_fail_allocation(successes);
    const int32_t status = zelk_conv_avx2_exec(task, x.data(), what.x.stride.data(), y.data(), what.y.stride.data(),
                                               z.data(), what.z.stride.data());
    zelk_core_fail_allocation(-1);
    // Status 0 alone must not end the loop, as a transform may succeed in spite of a failed
    // request. The run must also have made no more requests than were granted.
    const bool was_enough = zelk_core_allocations() - before <= successes && !status;
    // Transforms can do without some of their memory.
    EXPECT_TRUE(status == 0 || status == -2001 || status == -2800) << status;
    EXPECT_TRUE(same_bits(z, status ? untouched : want)) << successes;
    if (status) {
      // Memory is available again by now, yet the task repeats its first failure.
      EXPECT_EQ(zelk_conv_avx2_exec(task, x.data(), nullptr, y.data(), nullptr, z.data(), nullptr), status);
    }
    EXPECT_EQ(zelk_conv_avx2_deletetask(&task), 0);
    EXPECT_EQ(zelk_core_live_blocks(), blocks) << successes;
    if (was_enough) break;
    ASSERT_LT(successes, 1000);
  }
}

TEST(executions, survive_without_memory) {
  for (const int rank : {1, 2, 3}) {
    for (const int32_t job : {CONV_CONVOLUTION, CONV_CORRELATION}) {
      for (const int32_t mode : {CONV_DIRECT, CONV_TRANSFORMS}) {
        description what = task_of(rank, job, mode);
        if (rank == 1) what.x.size[0] = what.y.size[0] = 300; // the engine transforms them
        for (layout *operand : {&what.x, &what.y}) {
          for (int d = 0; d < rank; ++d) operand->stride[d] = 2 * dense(rank, operand->size).stride[d];
        }
        if (rank == 1) what.z = dense(1, {299, 1, 1, 1, 1, 1, 1});
        SCOPED_TRACE(testing::Message() << rank << " " << job << " " << mode);
        for_each_kind([&](auto t, auto s) { fail_in_turn<decltype(t), decltype(s)>(what); });
      }
    }
  }
}

TEST(executions, refuse_what_no_memory_holds) {
  // Two sizes of 2^30 give 2^31 - 1 outputs per dimension, the most an int32_t holds, so the
  // refusal comes from memory and not from the sizes.
  constexpr int32_t huge = 1 << 30;
  for (const int32_t job : {CONV_CONVOLUTION, CONV_CORRELATION}) {
    for (const int32_t mode : {CONV_DIRECT, CONV_TRANSFORMS}) {
      description what;
      what.job = job;
      what.mode = mode;
      what.x = what.y = {3, {huge, huge, huge, 1, 1, 1, 1}, {}}; // a single number each
      what.z = dense(3, {1, 1, 1, 1, 1, 1, 1});
      if (job == CONV_CORRELATION) what.start = {1 - huge, 1 - huge, 1 - huge};
      const double x = 3, y = 5;
      double z = 0;
      // Only a direct correlation reads its operands in place. At the first lag, the last x meets
      // the first y in each dimension, which leaves one product, 3 * 5 = 15.
      const bool needs_copy = mode != CONV_DIRECT || job == CONV_CONVOLUTION;
      EXPECT_EQ((run<double, double>(what, &x, &y, &z)), needs_copy ? -2001 : 0);
      EXPECT_EQ(z, needs_copy ? 0 : 15);
    }
  }
}

// Strides of arrays without gaps can be longer than 32 bits.
TEST(executions, reach_far_elements) {
  const numbers size = {1 << 16, 1 << 16, 2, 1, 1, 1, 1};
  const size_t elements = size_t(2) << 32, bytes = elements * sizeof(float);
  void *memory = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (memory == MAP_FAILED) GTEST_SKIP() << "no room for so many addresses";
  float *const y = static_cast<float *>(memory), x = 3;
  y[elements - 1] = 5;
  for (const int32_t job : {CONV_CONVOLUTION, CONV_CORRELATION}) {
    description what;
    what.job = job;
    what.x = what.z = dense(3, {1, 1, 1, 1, 1, 1, 1});
    what.y.rank = 3;
    what.y.size = size;
    // With a single x, this output is x times the last y for both jobs. The rest of the fresh
    // mapping reads as zero, so an index cut to 32 bits would give 0 and not 15.
    what.start = {size[0] - 1, size[1] - 1, size[2] - 1};
    float z = 0;
    EXPECT_EQ((run<float, float>(what, &x, y, &z, false)), 0);
    EXPECT_EQ(z, 15);
  }
  munmap(memory, bytes);
}

} // namespace zelk::test

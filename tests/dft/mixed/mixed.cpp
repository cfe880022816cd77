// Batches that lie side by side: every length against the definition, what lies beside them, threads, memory.
#include "dft/mixed/mixed.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <complex>
#include <thread>

#include "core/zelk_core_settings.h"
#include "dft/backends.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"

namespace zelk::test {

using namespace zelk::dft;
using exact = std::complex<long double>;

// Threads in teams, however many the test wants.
static int teams = 1, members = 1;
// Stands in for the service that runs a body on groups of threads, and ignores the sizes it is
// given. Each team shares one barrier. With 2 teams of 2, thread 3 is member 1 of team 1. The
// largest status is returned, so a positive one from any thread is not lost among zeros.
static int32_t run_in_teams(void *, int64_t, int64_t, int64_t, dfti_group_body *body, void *task) {
  std::vector<dfti_barrier> barriers(teams);
  std::vector<int32_t> results(teams * members);
  std::vector<std::thread> threads;
  for (int i = 0; i < teams * members; ++i) {
    // i is captured by value because the loop changes it while the threads run; everything else
    // outlives them, as they are joined before the return.
    threads.emplace_back([&, i] {
      const int team = i / members;
      results[i] = body(&barriers[team], teams, team, members, i % members, task);
    });
  }
  for (std::thread &thread : threads) thread.join();
  return *std::max_element(results.begin(), results.end());
}

// Strides count complex elements from one row to the next. Row j holds element j of every
// transform, side by side, so a stride must be at least the number of transforms.
struct shape {
  int64_t length, transforms, in_stride, out_stride;
  int32_t placement = DFT_OUT_OF_PLACE;
  int32_t threads = 1;
  double forward_scale = 1, backward_scale = 1;
};

// A descriptor that ends with its test.
template <class T> struct batch {
  dfti_node *node = nullptr;
  dfti_services services;
  int32_t status;
  explicit batch(const shape &s) {
    constexpr bool wide = sizeof(T) == 8;
    (wide ? zelk_dft_avx2_dfti_create_dc1d : zelk_dft_avx2_dfti_create_sc1d)(&node, s.length, nullptr);
    // A copy, so that the services not replaced below keep working. The node then points into this
    // object, which must therefore stay where it is until the node is destroyed.
    services = *node->services;
    services.parallel_groups = run_in_teams;
    services.group_threads = [] { return 64; };
    services.cache_size = [](int) { return int64_t(1); }; // nothing is too small for threads
    node->services = &services;
    node->placement = s.placement;
    node->thread_limit = s.threads;
    node->dims.entries[0].input_stride = s.in_stride;
    node->dims.entries[0].output_stride = s.out_stride;
    node->batch.entries[0] = {s.transforms, 1, 1, 0, 0};
    node->forward_scale = s.forward_scale;
    node->backward_scale = s.backward_scale;
    // Leaves the commit no other backend to fall back on, so a refusal shows in status. The list
    // ends with null and is static, because the node keeps a pointer to it.
    static const dfti_bkd *const only[] = {&backends<T>::c1d_mixed_radix, nullptr};
    node->bkdlist = only;
    // Comes last, after every setting it has to take into account. The result is kept for the test
    // to check, as a constructor cannot return it.
    status = node->methods->prepare_commit(node);
  }
  ~batch() { node->destroy(node); }
  int32_t forward(T *x, T *y) { return node->compute_forward(node, x, y, nullptr, nullptr, nullptr); }
  int32_t backward(T *x, T *y) { return node->compute_backward(node, x, y, nullptr, nullptr, nullptr); }
};

template <class T> class mixed : public testing::Test {};
using precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(mixed, precisions);

TEST(mixed_lengths, have_their_factors) {
  int count = 0;
  mixed_factors f;
  // Starts below zero and goes on past 65536, the longest length the tests use, so refusals at
  // both ends are covered.
  for (int64_t n = -3; n <= 70000; ++n) {
    if (!find_mixed_factors(n, &f)) continue;
    ++count;
    // Passes that are not needed have radix 1, so the product of all three is right for any number
    // of passes.
    EXPECT_EQ(int64_t(f.radix[0]) * f.radix[1] * f.radix[2], n);
  }
  EXPECT_EQ(count, 623);
  // (1ll << 32) + 27 would look like 27, which is accepted, if the length were cut to 32 bits.
  static const struct {
    int64_t length;
    int32_t passes, radix[3];
  } cases[] = {{27, 1, {27, 1, 1}},
               {56, 2, {8, 7, 1}},
               {390, 3, {13, 6, 5}},
               {550, 3, {10, 11, 5}},
               {864, 3, {12, 12, 6}},
               {1152, 2, {64, 18, 1}},
               {4096, 3, {16, 16, 16}},
               {65536, 3, {64, 32, 32}},
               {(1ll << 32) + 27, 0, {}},
               {17, 0, {}},
               {21, 0, {}}};
  for (const auto &c : cases) {
    // Cleared first, because a refused length is expected to leave zero passes and zero radices.
    f = {};
    EXPECT_EQ(find_mixed_factors(c.length, &f), c.passes > 0) << c.length;
    EXPECT_EQ(f.passes, c.passes) << c.length;
    for (int i = 0; i < 3; ++i) EXPECT_EQ(f.radix[i], c.radix[i]) << c.length;
  }
}

// The transforms are one signal times powers of two, so that all of them have the same bits.
TYPED_TEST(mixed, equal_the_definition) {
  using T = TypeParam;
  // One transform more than a group holds, so both a full group and a remainder are run.
  const int64_t w = dft_group<T>, transforms = w + 1;
  mixed_factors factors;
  guarded<T> input(65536 * 2 * transforms), output(65536 * 2 * (transforms + 2));
  for (int64_t n = 6; n <= 65536; ++n) {
    if (!find_mixed_factors(n, &factors)) continue;
    SCOPED_TRACE(n);
    const auto signal = rough_numbers<T>(2 * n, n);
    // Rounded to T before use, so that the node and the reference below work with the same number.
    const T forward_scale = T(0.7);
    batch<T> d({n, transforms, transforms, transforms + 2, DFT_OUT_OF_PLACE, 1, forward_scale});
    ASSERT_EQ(d.status, 0);
    // Places each batch at the very end of the guarded memory, whatever its length. An output row
    // has two unused elements after it, and the extra 4 reals shift the last row so that its final
    // value is the last one in the block.
    T *const x = input + (65536 - n) * 2 * transforms, *const y = output + (65536 - n) * 2 * (transforms + 2) + 4;
    for (int64_t j = 0; j < n; ++j) {
      // i / 2 is the transform and i % 2 the part: i = 5 is the imaginary part of transform 2,
      // scaled by 4. Powers of two change only the exponent, so rounding is the same in every
      // transform.
      for (int64_t i = 0; i < 2 * transforms; ++i) x[2 * j * transforms + i] = signal[2 * j + i % 2] * T(1 << i / 2);
    }
    ASSERT_EQ(d.forward(x, y), 0);
    bool same = true;
    for (int64_t k = 0; k < n; ++k) {
      const T *row = y + 2 * k * (transforms + 2);
      // Compares each transform with the first one after scaling, which leaves only the first to
      // be checked against the definition.
      for (int64_t i = 2; i < 2 * transforms; ++i) same &= row[i] == row[i % 2] * T(1 << i / 2);
    }
    EXPECT_TRUE(same);
    // Some bins; the way back shows whether others are wrong.
    const double eps = std::numeric_limits<T>::epsilon(), bound = 4 * eps * std::sqrt(double(n));
    // Seeded with the length, so a failing bin comes up again in the next run.
    random_source random(n);
    for (int64_t k : {random.below(n), n - 1}) {
      const auto root_of = [&](int64_t e) {
        return std::polar(1.0L, -2 * 3.14159265358979323846264338327950288L * e / n);
      };
      const exact step = root_of(k);
      exact sum = 0, root = 1;
      for (int64_t j = 0; j < n; ++j, root *= step) {
        // As the roots are multiplied up, their error grows; a fresh one every 64 steps limits it.
        // The remainder keeps the angle below a full turn.
        if (j % 64 == 0) root = root_of(j * k % n);
        sum += root * exact(signal[2 * j], signal[2 * j + 1]);
      }
      const T *bin = y + 2 * k * (transforms + 2);
      EXPECT_LE(std::abs((long double)(forward_scale)*sum - exact(bin[0], bin[1])), bound);
    }
    // In place, at the stride of the output.
    batch<T> back({n, transforms, transforms + 2, 0, DFT_IN_PLACE, 1, 1, 1 / (double(n) * forward_scale)});
    // Forward and backward together multiply by n and by the forward scale. The backward scale is
    // the inverse of both, so y must return to the signal.
    ASSERT_EQ(back.backward(y, nullptr), 0);
    double worst = 0;
    // Walks through the first transform only. j = 5 is the imaginary part of element 2 and lies at
    // 4 * (transforms + 2) + 1.
    for (int64_t j = 0; j < 2 * n; ++j)
      worst = std::max(worst, std::abs(double(y[j / 2 * 2 * (transforms + 2) + j % 2]) - signal[j]));
    EXPECT_LE(worst, 16 * eps);
  }
}

// A length for each number of passes.
static constexpr int64_t lengths[] = {9, 48, 280};

TYPED_TEST(mixed, leave_their_neighbours_alone) {
  using T = TypeParam;
  constexpr int64_t w = dft_group<T>;
  for (int64_t n : lengths) {
    for (int64_t transforms = 1; transforms <= w + 2; ++transforms) {
      // Rows as long as a group serve as working memory.
      for (int64_t stride : {transforms, std::max(transforms, w), transforms + 3}) {
        // Strides equal to the number of transforms leave no gap; the others leave neighbours in
        // each row that the transforms must not touch.
        SCOPED_TRACE(testing::Message() << n << ", " << transforms << " with stride " << stride);
        const auto values = rough_numbers<T>(2 * n * stride, transforms);
        // All three start with the same values, gaps included, so y and z can be compared as a
        // whole afterwards.
        const guarded<T> x(values);
        guarded<T> y(values), z(values);
        batch<T> out({n, transforms, stride, stride, DFT_OUT_OF_PLACE, 1, 0.3});
        batch<T> in({n, transforms, stride, stride, DFT_IN_PLACE, 1, 0.3});
        ASSERT_EQ(out.forward(const_cast<T *>(x.data()), y), 0);
        ASSERT_EQ(in.forward(z, nullptr), 0);
        EXPECT_TRUE(same_bits(x.values(), values));
        EXPECT_TRUE(same_bits(y.values(), z.values()));
        bool untouched = true;
        // With 2 transforms and stride 5, reals 0 to 3 of every 10 belong to the batch, and 4 to 9
        // must still have their first values.
        for (int64_t i = 0; i < int64_t(values.size()); ++i)
          untouched = untouched && (i % (2 * stride) < 2 * transforms || y[i] == values[i]);
        EXPECT_TRUE(untouched);
      }
    }
  }
}

// Rows a large power of two apart are copied aside first, several groups at once.
TYPED_TEST(mixed, give_the_same_bits_at_any_stride) {
  using T = TypeParam;
  for (int64_t n : {int64_t(48), int64_t(280)}) {
    // Rows are far complex elements apart, which is 65536 bytes in both precisions. Nine groups
    // and one more transform are more than the four groups that the plan is expected to copy aside
    // at a time.
    const int64_t transforms = 9 * dft_group<T> + 1, far = 32768 / sizeof(T);
    const auto x = rough_numbers<T>(2 * n * transforms, n);
    // The last row of spread is not padded to the full stride, so the guarded memory ends right
    // after its last transform.
    guarded<T> dense(x), spread(2 * (far * (n - 1) + transforms));
    batch<T> one({n, transforms, transforms, 0, DFT_IN_PLACE}), other({n, transforms, far, 0, DFT_IN_PLACE});
    for (int64_t j = 0; j < n; ++j) std::copy_n(&x[2 * j * transforms], 2 * transforms, spread + 2 * j * far);
    ASSERT_EQ(one.forward(dense, nullptr), 0);
    ASSERT_EQ(other.forward(spread, nullptr), 0);
    EXPECT_EQ(static_cast<mixed_plan<T> *>(other.node->plan)->groups_aside, 4);
    for (int64_t j = 0; j < n; ++j)
      ASSERT_TRUE(same_bits(spread + 2 * j * far, dense + 2 * j * transforms, 2 * transforms)) << "row " << j;
  }
}

TYPED_TEST(mixed, give_the_same_bits_on_any_threads) {
  using T = TypeParam;
  for (int64_t n : lengths) {
    for (int64_t transforms : {dft_group<T> - 1, 5 * dft_group<T> + 1}) {
      const auto x = rough_numbers<T>(2 * n * transforms, n);
      // Runs one backward transform on fresh data and returns the result from wherever the
      // placement puts it, so all variants can be compared with one reference.
      const auto transformed = [&](int32_t threads, int32_t placement) {
        batch<T> d({n, transforms, transforms, transforms, placement, threads, 1, 0.3});
        guarded<T> data(x), result(x.size());
        const bool in_place = placement == DFT_IN_PLACE;
        EXPECT_EQ(d.backward(data, in_place ? nullptr : result.data()), 0);
        return (in_place ? data : result).values();
      };
      const auto expected = transformed(1, DFT_IN_PLACE);
      for (int32_t threads : {3, 9}) {
        // The runner may form any teams.
        for (auto [t, m] : {std::pair(threads, 1), {1, 3}, {2, 2}, {12, 1}}) {
          // The number of threads that arrive may be above or below the limit of the descriptor:
          // 12 for a limit of 3, or 3 for a limit of 9. Work must be shared out by what the body
          // is told, not by the limit.
          SCOPED_TRACE(testing::Message() << n << ", " << threads << " threads, " << t << " teams of " << m);
          // run_in_teams reads these when the computation starts, so they have to be set before
          // the calls.
          teams = t, members = m;
          EXPECT_TRUE(same_bits(transformed(threads, DFT_IN_PLACE), expected));
          EXPECT_TRUE(same_bits(transformed(threads, DFT_OUT_OF_PLACE), expected));
        }
      }
    }
  }
}

TEST(mixed_backend, takes_what_lies_side_by_side) {
  batch<double> d({280, 5, 5, 5, DFT_IN_PLACE});
  dfti_node *const node = d.node;
  EXPECT_EQ(d.status, 0);
  EXPECT_EQ(node->status, DFT_COMMITTED);
  EXPECT_EQ(node->layout_mode, 1);
  const auto x = rough_numbers<double>(2 * 280 * 5);
  auto y = x, z = x;
  EXPECT_EQ(d.forward(y.data(), nullptr), 0);
  // Calling the node's kernel directly must give the same bits as going through compute_forward.
  EXPECT_EQ(node->kernel_z_fwd(z.data(), nullptr, node, nullptr), 0);
  EXPECT_TRUE(same_bits(y, z));
  // Another backend's node stays as it is; one of our own is released once.
  EXPECT_EQ(backends<float>::c1d_mixed_radix.uncommit(&backends<float>::c1d_mixed_radix, node), DFT_FAILED);
  EXPECT_EQ(node->status, DFT_COMMITTED);
  // Committing again must release the earlier plan, or the number of live blocks would grow.
  const int64_t live = zelk_core_live_blocks();
  EXPECT_EQ(node->methods->prepare_commit(node), 0);
  EXPECT_EQ(zelk_core_live_blocks(), live);

  // The batch is first committed as it stands. Then one field is changed and the backend's own
  // commit is called, so the status is that of the backend alone.
  const auto status_with = [](auto change) {
    batch<double> one({280, 5, 5, 5, DFT_OUT_OF_PLACE});
    change(*one.node);
    return one.node->bkdlist[0]->commit(one.node->bkdlist[0], one.node);
  };
  // With nothing changed the commit succeeds, which shows that the refusals below come from the
  // changes.
  EXPECT_EQ(status_with([](dfti_node &) {}), 0);
  EXPECT_EQ(status_with([](dfti_node &n) { n.domain = DFT_REAL; }), DFT_DECLINED);
  EXPECT_EQ(status_with([](dfti_node &n) { n.complex_storage = DFT_SPLIT; }), DFT_DECLINED);
  EXPECT_EQ(status_with([](dfti_node &n) { n.idims.count = 2; }), DFT_DECLINED);
  EXPECT_EQ(status_with([](dfti_node &n) { n.ibatch.count = 2; }), DFT_DECLINED);
  // 17 is one of the lengths that find_mixed_factors refuses.
  EXPECT_EQ(status_with([](dfti_node &n) { n.idims.entries[0].length = 17; }), DFT_DECLINED);
  // An output stride of 2 between transforms means that they no longer lie side by side.
  EXPECT_EQ(status_with([](dfti_node &n) { n.ibatch.entries[0].output_stride = 2; }), DFT_DECLINED);
}

TEST(mixed_backend, settles_its_threads) {
  // The descriptor allows 8 threads in every row. 20 transforms settle for 5 of them, or for 4
  // when the service offers no more than that.
  static const struct {
    int64_t transforms;
    int32_t cached, threads;
  } cases[] = {{20, 16, 5}, {12, 16, 8}, {4, 16, 8}, {40, 16, 8}, {20, 4, 4}};
  for (const auto &c : cases) {
    // Static, because the service is a plain function that can capture nothing. It is assigned on
    // every round, as the initial value would be set only once.
    static int32_t cached;
    cached = c.cached;
    batch<double> d({8, c.transforms, c.transforms, 0, DFT_IN_PLACE, 8});
    d.services.group_threads = [] { return cached; };
    // The constructor has already committed with 64 threads on offer, so a second commit is needed
    // for the new service to count.
    EXPECT_EQ(d.node->methods->prepare_commit(d.node), 0);
    EXPECT_EQ(d.node->threads, c.threads) << c.transforms;
  }
}

TEST(mixed_backend, survives_every_failing_allocation) {
  const int64_t live = zelk_core_live_blocks();
  {
    batch<double> d({2880, 9, 9, 9, DFT_IN_PLACE, 2});
    EXPECT_EQ(d.status, 0);
    const auto x = rough_numbers<double>(2 * 2880 * 9);
    guarded<double> data(x);
    // The first allocation of the computation fails, and the data must come back unchanged.
    zelk_core_fail_allocation(0);
    EXPECT_EQ(d.forward(data, nullptr), DFT_NO_MEMORY);
    zelk_core_fail_allocation(-1);
    EXPECT_TRUE(same_bits(data.values(), x));
    // Lets one more allocation succeed each round and ends with the first commit that gets
    // through. Success at 3 means that the commit allocates exactly three times; a change in that
    // number has to be carried over here.
    for (int failures = 0;; ++failures) {
      zelk_core_fail_allocation(failures);
      const int32_t status = d.node->methods->prepare_commit_kept(d.node);
      zelk_core_fail_allocation(-1);
      EXPECT_EQ(d.node->plan == nullptr, status != 0);
      if (!status) {
        EXPECT_EQ(failures, 3);
        break;
      }
      EXPECT_EQ(status, DFT_NO_MEMORY);
    }
  }
  // The inner block has ended, so the batch is destroyed and nothing it allocated may remain.
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

TEST(mixed_backend, measures_what_it_takes) {
  // Both cursors start at null, so after the commit their distance from null is the number of
  // bytes asked for.
  dfti_bump_state plan = {}, work = {};
  dfti_mem_arena arena = {&plan, nullptr, &work, 1};
  batch<double> d({280, 5, 5, 5});
  // The constructor has committed with real memory, which must be given back before the node is
  // committed for measuring.
  d.node->uncommit(d.node);
  d.node->arena = &arena;
  const dfti_bkd *const record = d.node->bkdlist[0];
  EXPECT_EQ(record->commit(record, d.node), 0);
  // Detached before the node is destroyed, so that the release does not run with the measuring
  // arena in place.
  d.node->arena = nullptr;
  EXPECT_EQ(d.node->plan, nullptr);
  // 280 * 64 = 17920 bytes of working memory. No plan exists at this point, since a commit that
  // measures only moves the cursors.
  EXPECT_EQ(work.cursor - (char *)nullptr, 280 * 64);
  // The plan itself is rounded up to a multiple of 64 bytes. The two tables take 768 and 3584
  // bytes, which are such multiples already and need no rounding.
  const auto blocks = (sizeof(mixed_plan<double>) + 63) / 64 * 64 + 8 * 6 * 16 + 56 * 4 * 16;
  EXPECT_EQ(plan.cursor - (char *)nullptr, int64_t(blocks));
}

} // namespace zelk::test

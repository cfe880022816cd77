// Trigonometric transforms against their definitions.
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>
#include <vector>

#include "core/zelk_core_settings.h"
#include "tests/pde/api.h"
#include "tests/support/guarded.h"

using std::numbers::pi;
using zelk::test::guarded;

// The last index used by each of the types 0 to 5, plus one. For n = 5, m is 2 and the lengths are
// 4, 6, 9, 9, 14 and 14. The type indexes the array unchecked, so it must be in range.
static int64_t table_length(int64_t n, int64_t type) {
  const int64_t m = n / 2, last[] = {m + 1, 2 * m + 1, n + m + 1, n + m + 1, 2 * n + m + 1, 2 * n + m + 1};
  return last[type] + 1;
}

// cos(pi p / q), with p reduced first
static double cosine(int64_t p, int64_t q) { return std::cos(pi * double(p % (2 * q)) / double(q)); }
// Multiples of 2q are whole turns and are dropped in integers, which is exact. Without that,
// products such as 8191 · 8191 for n = 4096 would lose bits when multiplied by pi.
static double sine(int64_t p, int64_t q) { return std::sin(pi * double(p % (2 * q)) / double(q)); }

// Twice the sum that defines result k, or what isn't transformed; raw, so without a factor.
static double raw_result(int64_t type, bool forward, int64_t n, const std::vector<double> &x, int64_t k) {
  double sum = 0;
  // Both bounds are included. The factor 2 is here, so a term that counts once is given the weight
  // 0.5 by its caller.
  auto add = [&](int64_t first, int64_t last, auto term) {
    for (int64_t j = first; j <= last; ++j) sum += 2 * x[j] * term(j);
  };
  switch (type) {
  case 0:
    // The sines vanish at both ends: place 0 is expected to come out as 0 whatever went in, and
    // place n keeps its input.
    if (k == 0 || k == n) return k ? x[n] : 0;
    add(1, n - 1, [&](int64_t j) { return sine(j * k, n); });
    return sum;
  case 1:
    add(0, n, [&](int64_t j) { return cosine(j * k, n) * (j == 0 || j == n ? 0.5 : 1); });
    return sum;
  case 2:
    if (k == n) return x[n];
    add(0, n - 1, [&](int64_t j) {
      // Forward, the angle has whole j and half k; backward they change places. Only the forward
      // sum has a term of angle 0 to halve, that of j = 0.
      return forward ? cosine(j * (2 * k + 1), 2 * n) * (j ? 1 : 0.5) : cosine(k * (2 * j + 1), 2 * n);
    });
    return sum;
  case 3: // in its usual place
    // Here place 0 is the one left out and 1 to n are transformed, so the halved term of the
    // forward sum is the last, not the first.
    if (k == 0) return x[0];
    add(1, n, [&](int64_t j) {
      return forward ? sine(j * (2 * k - 1), 2 * n) * (j < n ? 1 : 0.5) : sine(k * (2 * j - 1), 2 * n);
    });
    return sum;
  default:
    if (k == n) return x[n];
    add(0, n - 1, [&](int64_t j) {
      // Swapping j and k leaves p as it is, so both directions use the same sum and differ only in
      // the scale that check applies.
      const int64_t p = (2 * j + 1) * (2 * k + 1);
      return type == 4 ? cosine(p, 4 * n) : sine(p, 4 * n);
    });
    return sum;
  }
}

// Takes one transform through init, commit, both directions and release, and compares its results
// with raw_result. The ASSERTs return from this function only, so the caller goes on with its next
// case.
template <class T> static void check(int64_t n, int64_t type, bool raw) {
  // A seed for each pair of n and type, since type stays below 6. Both precisions and both modes
  // draw the same numbers.
  std::mt19937 random(n * 6 + type);
  std::uniform_real_distribution<double> value(-1, 1);
  guarded<T> f(n + 1), params(table_length(n, type));
  // The status starts at 7 so that a call which doesn't write it can't pass for a success.
  int64_t int_params[20], status = 7;
  dfti_node *handle = nullptr;
  api<T>::tt_init(&n, &type, int_params, params.data(), &status);
  ASSERT_EQ(status, 0);
  int_params[10] = raw;
  int_params[2] = 0;
  for (int64_t j = 0; j <= n; ++j) f[j] = T(0);
  api<T>::tt_commit(raw ? nullptr : f.data(), &handle, int_params, params.data(), &status); // raw: ends aren't checked
  ASSERT_EQ(status, 0);
  for (bool forward : {true, false}) {
    std::vector<double> x(n + 1);
    // Rounded to T first, then kept in x, so that the reference sums start from exactly what the
    // transform gets. Each direction has fresh input, so errors of one can't cancel in the other.
    for (int64_t j = 0; j <= n; ++j) x[j] = f[j] = T(value(random));
    (forward ? api<T>::tt_forward : api<T>::tt_backward)(f.data(), &handle, int_params, params.data(), &status);
    ASSERT_EQ(status, 0);
    // In raw mode type 3 works one place earlier.
    const bool moved = raw && type == 3;
    std::vector<double> at = x;
    if (moved) {
      // For n = 4, f[0] to f[3] hold places 1 to 4 and f[4] holds place 0. The results are read
      // back by the same rule below.
      at[0] = x[n];
      for (int64_t j = 1; j <= n; ++j) at[j] = x[j - 1];
    }
    // With the doubled sums this makes 2/n forward and 1 backward, which makes the two directions
    // inverse to each other.
    const double scale = raw ? 1 : forward ? 1 / double(n) : 0.5;
    double worst = 0, sum = 0;
    // A reference result costs n terms, so long transforms are sampled: 241 of the 4097 results
    // for n = 4096. The squares are weighted by the step to stand for those passed over.
    const int64_t step = n > 300 ? 17 : 1;
    for (int64_t k = 0; k <= n; k += step) {
      double want = raw_result(type, forward, n, at, k) * scale;
      // Place n comes through unscaled in types 4 and 5, and in type 0 backward. Elsewhere its
      // result is scaled like the others, even where raw_result just hands back x[n].
      const bool outside = type >= 4 ? k == n : type == 0 && k == n && !forward;
      if (outside && !raw) want = x[n];
      const T got = moved ? k ? f[k - 1] : f[n] : f[k];
      worst = std::max(worst, std::abs(double(got) - want));
      sum += want * want * double(step);
    }
    const double rms = std::sqrt(sum / double(n)), epsilon = std::numeric_limits<T>::epsilon();
    // The error allowed, in units of epsilon: for n = 4096 it is 20 + 2.5 · 64 = 180 for types 0
    // and 1, and 8 + 1024 = 1032 for the rest.
    const double growth = type < 2 ? 20 + 2.5 * std::sqrt(double(n)) : 8 + 0.25 * double(n);
    EXPECT_LE(worst, growth * epsilon * std::max(rms, scale))
        << "type " << type << " n " << n << " raw " << raw << (forward ? " forward" : " backward") << sizeof(T);
  }
  zelk_pdett_avx2_free_trig_transform(&handle, int_params, &status);
  EXPECT_EQ(status, 0);
}

TEST(trig_transforms, agree_with_their_definitions) {
  const int64_t live = zelk_core_live_blocks();
  std::vector<int64_t> sizes = {64, 257, 1000, 4096};
  for (int64_t n = 2; n <= 17; ++n) sizes.push_back(n);
  for (int64_t n : sizes) {
    for (int64_t type = 0; type < 6; ++type) {
      for (bool raw : {false, true}) {
        check<double>(n, type, raw);
        check<float>(n, type, raw);
      }
    }
  }
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

// Callers may keep tables: their angles are sums that drift, in the precision of the transform.
TEST(trig_transforms, add_up_the_angles_of_their_tables) {
  const int64_t n = 1000, type = 4;
  std::vector<float> params(table_length(n, type)), f(n + 1);
  int64_t int_params[20], status;
  dfti_node *handle = nullptr;
  api<float>::tt_init(&n, &type, int_params, params.data(), &status);
  api<float>::tt_commit(f.data(), &handle, int_params, params.data(), &status);
  const float step = float(pi) / float(n);
  // Starting a quarter step below zero makes the first sum step / 4 and the second 3 step / 4. The
  // sums must stay in float and be added one by one: k · step would round differently, and the
  // comparison is exact.
  float whole = 0, quarter = -step / 4;
  for (int64_t k = 1; k <= n; ++k) {
    quarter += step / 2;
    ASSERT_EQ(params[n + 1 + k], float(std::sin(double(quarter)))) << k;
    if (k > n / 2) continue;
    whole += step;
    ASSERT_EQ(params[2 * k], float(std::cos(double(whole)))) << k;
  }
  zelk_pdett_avx2_free_trig_transform(&handle, int_params, &status);
}

// What a call leaves in the status, and whether the next ones are refused.
TEST(trig_transforms, check_their_parameters_and_ends) {
  // Type 0 checks both ends, type 2 the last, type 3 the first, types 1 and 4 none. An end of 1
  // passes a tolerance of 1, while -1.5 gives status 1. A NaN on either side passes.
  const struct {
    int64_t n, type;
    double first, last, tolerance;
    int64_t threads, status;
  } cases[] = {
      {1, 7, 0, 0, 1, 1, -100}, {4, 6, 0, 0, 1, 1, -100}, {4, -1, 0, 0, 1, 1, -100}, {4, 0, 1, 0, 1, 1, 0},
      {4, 0, -1.5, 0, 1, 1, 1}, {4, 0, 0, 2, 1, 1, 1},    {4, 2, 9, 0, 1, 1, 0},     {4, 2, 0, 9, 1, 1, 1},
      {4, 3, 9, 0, 1, 1, 1},    {4, 3, 0, 9, 1, 1, 0},    {4, 1, 9, 9, -1, 1, 0},    {4, 0, 0, 0, -1, 1, 10},
      {4, 2, 0, 1, -1, 1, 11},  {4, 4, 9, 9, 1, -3, 10},  {4, 0, NAN, 0, 0, 1, 0},   {4, 0, 9, 9, NAN, 1, 0},
  };
  for (const auto &c : cases) {
    double f[5] = {c.first, 1, 2, 3, c.last}, params[20];
    int64_t int_params[20], status;
    dfti_node *handle = nullptr;
    zelk_pdett_avx2__d_init_trig_transform(&c.n, &c.type, int_params, params, &status);
    int_params[1] = int_params[2] = 0;
    int_params[9] = c.threads;
    // Set after init, which would otherwise have the last word on the tolerance.
    params[0] = c.tolerance;
    zelk_pdett_avx2__d_commit_trig_transform(f, &handle, int_params, params, &status);
    const std::string name = std::to_string(c.n) + " " + std::to_string(c.type) + " " + std::to_string(c.status);
    EXPECT_EQ(status, c.status) << name;
    EXPECT_EQ(int_params[6], c.status) << name;
    zelk_pdett_avx2__d_forward_trig_transform(f, &handle, int_params, params, &status);
    // Any status but 0 blocks the transforms, the positive ones too, until int_params[6] is
    // cleared. After a positive one the handle is still good, as the backward call shows.
    EXPECT_EQ(status, c.status ? -10000 : 0) << name;
    if (c.status < 0) continue;
    int_params[6] = 0;
    zelk_pdett_avx2__d_backward_trig_transform(f, &handle, int_params, params, &status);
    EXPECT_EQ(status, 0) << name;
    zelk_pdett_avx2__free_trig_transform(&handle, int_params, &status);
    EXPECT_EQ(status, 0) << name;
    zelk_pdett_avx2__free_trig_transform(&handle, int_params, &status);
    EXPECT_EQ(status, -1000) << name; // nothing there
  }
}

// Of another length than the commit's.
TEST(trig_transforms, notice_a_changed_length) {
  for (int64_t type = 0; type < 6; ++type) {
    const int64_t n = 2000;
    std::vector<double> f(n + 1), params(table_length(n, type));
    int64_t int_params[20], status;
    dfti_node *handle = nullptr;
    api<double>::tt_init(&n, &type, int_params, params.data(), &status);
    int_params[1] = 0;
    api<double>::tt_commit(f.data(), &handle, int_params, params.data(), &status);
    for (const auto transform : {api<double>::tt_forward, api<double>::tt_backward}) {
      int_params[0] = 101;
      // Cleared before each call, or a status left by the one before would be answered with -10000
      // instead of the error looked for.
      int_params[6] = 0;
      transform(f.data(), &handle, int_params, params.data(), &status);
      EXPECT_EQ(status, -1000) << type;
    }
    zelk_pdett_avx2_free_trig_transform(&handle, int_params, &status);
  }
}

TEST(trig_transforms, fail_with_a_status) {
  const int64_t live = zelk_core_live_blocks();
  for (int64_t n : {600, 601}) {
    for (int64_t type : {0, 2, 3, 4, 5}) {
      std::vector<double> line(n + 1), tables(table_length(n, type));
      double *const f = line.data(), *const params = tables.data();
      int64_t int_params[20], status;
      dfti_node *handle = nullptr;
      int failures = 0;
      // Round after round, a later allocation of the commit fails, until one commit gets through
      // with none refused. That last handle is kept for the checks below.
      for (;; ++failures) {
        api<double>::tt_init(&n, &type, int_params, params, &status);
        int_params[1] = int_params[2] = 0;
        zelk_core_fail_allocation(failures);
        api<double>::tt_commit(f, &handle, int_params, params, &status);
        zelk_core_fail_allocation(-1);
        if (!status) break;
        EXPECT_EQ(status, -1000);
        // A failed commit may leave a handle behind, which has to be released before the next
        // round or the count of live blocks wouldn't return to its start.
        if (handle) zelk_pdett_avx2_free_trig_transform(&handle, int_params, &status);
      }
      EXPECT_GT(failures, 2);
      if (type >= 2) {
        // Place 603 or 1203 for n = 600. Forward answers a zero there with -200, a negative zero
        // included, and backward accepts it. Backward goes first because forward's status would
        // block it.
        const int64_t at = (type < 4 ? n : 2 * n) + 3;
        const double sine = params[at];
        params[at] = -0.0;
        api<double>::tt_backward(f, &handle, int_params, params, &status);
        EXPECT_EQ(status, 0);
        api<double>::tt_forward(f, &handle, int_params, params, &status);
        EXPECT_EQ(status, -200);
        EXPECT_EQ(int_params[6], -200);
        params[at] = sine;
        int_params[6] = 0;
      }
      zelk_core_refuse_allocations(1);
      api<double>::tt_forward(f, &handle, int_params, params, &status);
      zelk_core_refuse_allocations(0);
      // These cases can't do without memory and must report -1000. The others may either fail or
      // succeed.
      const bool needs_memory = type == 2 || type == 3 || (type > 3 && n % 2);
      EXPECT_TRUE(status == -1000 || (status == 0 && !needs_memory)) << type << " " << n;
      int_params[6] = 0;
      zelk_pdett_avx2_free_trig_transform(&handle, int_params, &status);
      api<double>::tt_forward(f, &handle, int_params, params, &status);
      EXPECT_EQ(status, -1000); // released
    }
  }
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

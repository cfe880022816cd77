// Statuses, messages and places that calls leave behind, whatever the solution is.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <limits>
#include <string>
#include <vector>

#include "core/zelk_core.h"
#include "core/zelk_core_settings.h"
#include "tests/pde/api.h"

namespace {

// Drives the solvers' init, commit, solve and free calls through good, bad and badly ordered use,
// in both precisions. A problem runs the init in its constructor; tests then change its ints or
// params and go on to commit, solve and free, which all share those arrays and the two handles.
// check_refusals works through a table of mistakes, and check_commits compares one problem that is
// committed repeatedly with new ones. Several tests compare the number of live core blocks before
// and after to find leaks. The order of the kinds matters: k >= sphere picks the spherical ones,
// so these must stay last.
enum kind { plane, space, free_steps, sphere, half_sphere };

// A small problem with a right-hand side of ones.
template <class T> struct problem {
  using use = api<T>;
  kind k;
  // 7 is none of the statuses that the tests expect, so a status that no call wrote can't pass for
  // a result.
  int64_t ints[125] = {}, status = 7;
  // With the default n of 8 a box has 9 * 9 * 9 = 729 points, which f holds easily, and eight
  // steps of 0.125 fill the range from 0 to 1.
  std::vector<T> params = std::vector<T>(200), f = std::vector<T>(2000, T(1)), g = std::vector<T>(200),
                 steps = std::vector<T>(8, T(0.125));
  // No destructor releases these: a test must call free() itself, and a copied problem points to
  // the same nodes.
  dfti_node *first = nullptr, *second = nullptr;

  explicit problem(kind k, const char *letters = "DDDDDD", int64_t n = 8, double q = 1, bool inner_points = false)
      : k(k) {
    // Must stand before the init, which takes it into account when it fills in the grid sizes.
    ints[4] = inner_points;
    const T lo = 0, hi = 1, value = T(q);
    // free_steps starts as an ordinary box and differs only from the commit on, where its steps go
    // in.
    if (k == plane)
      use::init_2d(&lo, &hi, &lo, &hi, &n, &n, letters, &value, ints, params.data(), &status);
    else if (k == space || k == free_steps)
      use::init_3d(&lo, &hi, &lo, &hi, &lo, &hi, &n, &n, &n, letters, &value, ints, params.data(), &status);
    else
      (k == sphere ? use::init_p : use::init_np)(&lo, &hi, &lo, &hi, &n, &n, &value, ints, params.data(), &status);
    // -1 sends messages to the log file, where check_refusals looks for them. Tests that expect
    // failures but don't read the log set 0 to keep the calls silent.
    ints[1] = -1;
    // A half sphere refuses -1 here with -100, as a case in check_refusals expects, so the
    // spherical kinds start with 0.
    ints[2] = k >= sphere ? 0 : -1;
  }
  int64_t commit(int64_t mode = 0) {
    ints[0] = mode;
    const T *const v = g.data();
    switch (k) {
    case plane:
      use::commit_2d(f.data(), v, v, v, v, &first, ints, params.data(), &status);
      break;
    case space:
      use::commit_3d(f.data(), v, v, v, v, v, v, &first, &second, ints, params.data(), &status);
      break;
    case sphere:
      use::commit_p(f.data(), &first, &second, ints, params.data(), &status);
      break;
    case half_sphere:
      use::commit_np(f.data(), &first, ints, params.data(), &status);
      break;
    case free_steps:
      // Free steps are called in single precision only. For double this drops out at compile time
      // and status keeps its old value, so commit_again leaves that pair out.
      if constexpr (sizeof(T) == 4) {
        zelk_pdepl_avx2_s_commit_helmholtz_nonuniform_3d(f.data(), v, v, v, v, v, v, &first, &second, ints,
                                                         params.data(), steps.data(), &status);
      }
    }
    // The commit reports twice, and a later solve depends on the copy in ints[0]: anything
    // negative there makes it answer -10000.
    EXPECT_EQ(ints[0], status);
    return status;
  }
  int64_t solve() {
    const T *const v = g.data();
    switch (k) {
    case plane:
      use::solve_2d(f.data(), v, v, v, v, &first, ints, params.data(), &status);
      break;
    case space:
      use::solve_3d(f.data(), v, v, v, v, v, v, &first, &second, ints, params.data(), &status);
      break;
    case sphere:
      use::solve_p(f.data(), &first, &second, ints, params.data(), &status);
      break;
    case half_sphere:
      use::solve_np(f.data(), &first, ints, params.data(), &status);
      break;
    case free_steps:
      if constexpr (sizeof(T) == 4) {
        zelk_pdepl_avx2_s_helmholtz_nonuniform_3d(f.data(), v, v, v, v, v, v, &first, &second, ints, params.data(),
                                                  &status);
      }
    }
    return status;
  }
  int64_t free() {
    switch (k) {
    case plane:
      zelk_pdepl_avx2_free_helmholtz_2d(&first, ints, &status);
      break;
    case space:
    case free_steps:
      zelk_pdepl_avx2_free_helmholtz_3d(&first, &second, ints, &status);
      break;
    case sphere:
      zelk_pdepl_avx2_free_sph_p(&first, &second, ints, &status);
      break;
    case half_sphere:
      zelk_pdepl_avx2_free_sph_np(&first, ints, &status);
    }
    return status;
  }
};

// Reading also removes the file, so each call returns just what was written since the last one.
// Some calls are made only to clear it.
std::string log_text() { return take_log("ZELK_Poisson_Library_Log.txt"); }

// The messages of a call: a code's, after what `number` is in its only place.
std::string line(int32_t number) {
  const std::string text = zelk_serv_get_msg(number, 0);
  // Without a value in the text, find gives npos and substr keeps all of it.
  return text.substr(0, text.find(" ?"));
}

// Each case makes a new problem, spoils it and commits. The commit must give the listed status,
// leave the data alone and log the listed message, and a solve after it must be refused.
template <class T> void check_refusals() {
  constexpr bool single = sizeof(T) == 4;
  const struct {
    kind k;
    const char *letters;
    int64_t mode;
    std::function<void(problem<T> &)> change;
    int64_t status;
    int32_t message; // a line of it
  } cases[] = {
      {plane, "DDDD", 5, {}, -10000, 122},
      {plane, "DDDD", 0, [](auto &p) { p.ints[12] = 0; }, -100, 16},
      {plane, "DDDD", 0, [](auto &p) { p.ints[13] = -1; }, -100, 21},
      {plane, "DDxD", 0, {}, -100, 95},
      {plane, "PDDD", 0, {}, -100, 1185},
      {plane, "DDDP", 0, {}, -100, single ? 99 : 1191},
      {plane, "DDDD", 0, [](auto &p) { p.params[0] = 0; }, -100, 54},
      {plane, "DDDD", 0, [](auto &p) { p.params[1] = -1; }, -100, 59},
      {plane, "DDDD", 0, [](auto &p) { p.ints[12] = 1; }, -1000, 133},
      {plane, "PPDD", 0, [](auto &p) { p.ints[12] = 3; }, -1000, 141},
      {plane, "DDDD", 0, [](auto &p) { p.ints[24] = -2; }, -1000, 133},
      {plane, "DDDD", 9, [](auto &p) { p.ints[5] = 16; }, -100, 80},
      {plane, "DDDD", 9, [](auto &p) { p.ints[9] = 3; }, -100, 99},
      {plane, "DDDD", 99, [](auto &p) { p.params[1] = 0; }, -100, 162},
      {plane, "DDDD", 0, [](auto &p) { p.params[0] = std::numeric_limits<T>::denorm_min(); }, -2, 156},
      {space, "DDDDDD", 0, [](auto &p) { p.ints[14] = 0; }, -100, 36},
      {space, "DDDDDD", 0, [](auto &p) { p.ints[5] = -1; }, -100, 84},
      {space, "DDDDDP", 0, {}, -100, single ? 119 : 1198},
      {space, "DDDDxD", 0, {}, -100, 107},
      {space, "DDDDDD", 0, [](auto &p) { p.params[2] = 0; }, -100, 74},
      {space, "DDDDDD", 9, [](auto &p) { p.params[2] = 0; }, -100, 198},
      {space, "PPDDDD", 0, [](auto &p) { p.ints[12] = 2; }, -1000, single ? 129 : 141},
      {space, "DDPPDD", 0, [](auto &p) { p.ints[13] = 2; }, -1000, single ? 133 : 141},
      {half_sphere, "", 3, {}, -10000, 125},
      {half_sphere, "", 0, [](auto &p) { p.ints[12] = 0; }, -100, 26},
      {half_sphere, "", 0, [](auto &p) { p.ints[2] = -1; }, -100, 104},
      {half_sphere, "", 0, [](auto &p) { p.params[0] = 0; }, -100, 64},
      {half_sphere, "", 0, [](auto &p) { p.params[1] = 0; }, -100, 69},
      {half_sphere, "", 9, {}, -10000, 125}, // nothing to scale by
      {sphere, "", 0, [](auto &p) { p.ints[12] = 7; }, -100, 43},
      {sphere, "", 0, [](auto &p) { p.ints[12] = 2; }, -1000, 141},
  };
  log_text();
  for (const auto &c : cases) {
    problem<T> p(c.k, c.letters);
    // Comes before the case's own change, which must have the last word: the plane case that sets
    // ints[5] to 16 would otherwise get 0 back.
    p.ints[5] = c.k >= sphere;
    // Cases with {} hold an empty function, and calling one would throw.
    if (c.change) c.change(p);
    const std::string name = std::to_string(&c - cases) + " " + c.letters;
    // A plane's commit in mode 0 turns f[0] from 1 to 0, so an unchanged value shows that the
    // refusal came before any work on the data.
    const T before = p.f[0];
    EXPECT_EQ(p.commit(c.mode), c.status) << name;
    EXPECT_EQ(p.f[0], before) << name;
    const std::string text = log_text();
    EXPECT_NE(text.find(line(c.message)), std::string::npos) << name << "\n" << line(c.message) << "\n" << text;
    EXPECT_EQ(p.solve(), -10000) << name;
    log_text();
    // A failed commit can leave a handle behind, which has to go before the caller compares live
    // blocks.
    if (p.first || p.second) p.free();
    log_text();
  }
  // Logs grow by appending, so leftovers would stand before the text that the message tests expect
  // at the start of this file.
  take_log("ZELK_Trig_Transforms_Log.txt");
}

} // namespace

TEST(solver_calls, refuse_bad_parameters) {
  const int64_t live = zelk_core_live_blocks();
  check_refusals<double>();
  check_refusals<float>();
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

// A call that comes too early, a grid that changed since the commit, and sides that don't go together.
TEST(solver_calls, refuse_what_was_not_committed) {
  const int64_t live = zelk_core_live_blocks();
  for (kind k : {plane, space, free_steps, sphere, half_sphere}) {
    problem<float> p(k);
    p.ints[1] = 0;
    EXPECT_EQ(p.solve(), -10000) << k; // after init
    p.ints[5] = k >= sphere;
    EXPECT_EQ(p.commit(), 0) << k;
    EXPECT_EQ(p.solve(), 0) << k;
    p.ints[12] = 6;
    EXPECT_EQ(p.solve(), -100) << k;
    p.ints[12] = 8;
    // The failed solve left its error here. Without the reset the next solve would stop at that
    // with -10000 and never look at the sides.
    p.ints[0] = 0;
    if (k >= sphere) {
      p.ints[13] = 7;
      EXPECT_EQ(p.solve(), -100) << k;
    } else {
      p.ints[6] = 2; // with a given value above
      p.ints[7] = 2;
      p.ints[8] = 2;
      EXPECT_EQ(p.solve(), -100) << k;
    }
    EXPECT_EQ(p.solve(), -10000) << k;
    EXPECT_EQ(p.free(), 0) << k;
    EXPECT_EQ(p.ints[0], 0) << k;
    // free() has set ints[0] to 0, so the missing commit shows as -100 here and not as the -10000
    // that follows an init.
    EXPECT_EQ(p.solve(), -100) << k; // released
    EXPECT_EQ(p.free(), -1000) << k;
  }
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

// Sides that go together, but want another transform than the one that stands.
TEST(solver_calls, refuse_other_sides_than_the_commits) {
  for (kind k : {plane, space, free_steps}) {
    for (const char *letters : {"DDDDDD", "NNNNNN", "DNDNDN", "PPPPPP"}) {
      for (int64_t side : {0, 1, 2}) {
        problem<float> p(k, letters);
        p.ints[1] = p.ints[2] = 0;
        EXPECT_EQ(p.commit(), 0) << k;
        // The two sides of one direction lie next to each other, from place 6 for a plane and from
        // place 8 for a box.
        int64_t *const sides = p.ints + (k == plane ? 6 : 8);
        const bool same = sides[0] == side && sides[1] == side;
        sides[0] = sides[1] = side;
        // Writing the committed value again must do no harm. With DNDNDN the two sides differ, so
        // all three values of side have to be refused.
        EXPECT_EQ(p.solve(), same ? 0 : -100) << k << letters << side;
        EXPECT_EQ(p.free(), 0);
      }
    }
  }
}

TEST(solver_calls, survive_every_failing_allocation) {
  const int64_t live = zelk_core_live_blocks();
  for (kind k : {plane, space, free_steps, sphere, half_sphere}) {
    for (const char *letters : {"DDDDDD", "DNNDDN", "PPPPPP"}) {
      for (int64_t n : {8, 7}) {
        // Spheres take no letters, so one round of them is enough, and a periodic one refuses an
        // odd n such as 7.
        if (k >= sphere && (n % 2 || *letters != 'D')) continue;
        int failures = 0;
        // Moves the failing allocation one further each round, until commit and solve both get
        // through without meeting it.
        for (bool done = false; !done; ++failures) {
          problem<float> p(k, letters, n);
          p.ints[1] = 0;
          p.ints[5] = k >= sphere;
          zelk_core_fail_allocation(failures);
          const int64_t committed = p.commit(), solved = committed ? 0 : p.solve();
          // Turned off before the checks, since a round that needed fewer allocations hasn't used
          // the failure up.
          zelk_core_fail_allocation(-1);
          EXPECT_TRUE(committed == 0 || committed == -1000) << k << letters << committed;
          EXPECT_TRUE(solved == 0 || solved == 1 || solved == -100 || solved == -99999) << k << letters << solved;
          done = !committed && solved >= 0;
          p.free();
          ASSERT_EQ(zelk_core_live_blocks(), live) << k << letters << failures;
        }
        // If the forced failures had no effect, the first round would succeed and leave failures
        // at 1.
        EXPECT_GT(failures, 10) << k << letters;
      }
    }
  }
}

// Without another init: the same problem, then others that the caller makes of it. Each must give what a new problem
// gives, and hold as much memory.
template <class T> void check_commits(kind k, const char *letters) {
  const std::function<void(problem<T> &)> changes[] = {
      [](auto &) {},
      [](auto &p) { p.params[0] = 2; },
      [k](auto &p) { p.ints[k == free_steps ? 123 : 13] = p.ints[13] = 6; },
      [](auto &p) { p.params[0] = 2, p.params[1] = T(0.75), p.params[3] = 3; },
  };
  const int64_t live = zelk_core_live_blocks();
  problem<T> again(k, letters);
  again.ints[1] = 0;
  EXPECT_EQ(again.commit(), 0);
  const int64_t held = zelk_core_live_blocks();
  for (size_t round = 0; round < std::size(changes); ++round) {
    const std::string name = std::to_string(k) + letters + std::to_string(round);
    problem<T> fresh(k, letters);
    // The new problem needs all changes up to this round, while `again` still carries the earlier
    // ones and gets only the latest.
    for (size_t i = 0; i <= round; ++i) changes[i](fresh);
    EXPECT_EQ(fresh.commit(), 0) << name;
    EXPECT_EQ(fresh.solve(), 0) << name;
    EXPECT_EQ(fresh.free(), 0) << name;

    changes[round](again);
    // Copies the handles as they are before the failing commit, so both problems then commit from
    // the same state.
    problem<T> copy = again;
    // Nothing turns this off: the commits below must succeed because the one failure is used up.
    zelk_core_fail_allocation(1);
    EXPECT_EQ(again.commit(), -1000) << name;
    for (problem<T> *p : {&again, &copy}) {
      // The solve leaves its solution in f, so the ones have to be put back for each run.
      p->f.assign(p->f.size(), 1);
      EXPECT_EQ(p->commit(), 0) << name;
      EXPECT_EQ(p->solve(), 0) << name;
      EXPECT_EQ(p->f, fresh.f) << name;
    }
    EXPECT_EQ(copy.free(), 0) << name;
    // Only the copy was freed, so what remains must be just what one committed problem held at the
    // start.
    EXPECT_EQ(zelk_core_live_blocks(), held) << name;
  }
  EXPECT_EQ(again.free(), 0);
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

TEST(solver_calls, commit_again) {
  for (kind k : {plane, space, free_steps, sphere, half_sphere}) {
    for (const char *letters : {"DNPPDD", "PPNDNN"}) {
      if (k != free_steps) check_commits<double>(k, letters);
      check_commits<float>(k, letters);
    }
  }
}

// Only free steps know grids of inner points. An init that was told of one mustn't make a smaller box.
TEST(solver_calls, take_whole_boxes_whatever_the_init_left_out) {
  problem<float> whole(space, "DNDDPP"), told(space, "DNDDPP", 8, 1, true);
  // From 8, the directions with DN and PP come out as 7 and the one with DD as 6. The commit must
  // still treat the box as whole.
  EXPECT_EQ(std::vector<int64_t>(told.ints + 12, told.ints + 15), (std::vector<int64_t>{7, 6, 7}));
  for (problem<float> *p : {&whole, &told}) {
    EXPECT_EQ(p->commit(), 0);
    EXPECT_EQ(p->solve(), 0);
    EXPECT_EQ(p->free(), 0);
  }
  EXPECT_EQ(told.f, whole.f);
}

// Places and steps, as callers and later calls find them.
TEST(solver_calls, lay_out_the_parameters) {
  problem<double> p(space, "DNNDNN", 4);
  EXPECT_EQ(p.commit(), 0);
  // Read in pairs, the places run on without gaps: 6 to 10 and 11 to 15 are n + 1 = 5 long, 16 to
  // 23 and 24 to 31 are 8 long.
  EXPECT_EQ(std::vector<int64_t>(p.ints + 15, p.ints + 23), (std::vector<int64_t>{6, 10, 11, 15, 16, 23, 24, 31}));
  EXPECT_EQ(p.ints[25], 23);
  EXPECT_EQ(p.ints[26], 23);
  EXPECT_EQ(p.params[2], 0.25);
  p.free();

  problem<float> ring(free_steps, "DDNNPP", 8);
  EXPECT_EQ(ring.commit(), 0);
  // The sixth entry compares ints[24] with itself, so its value is left open.
  EXPECT_EQ(std::vector<int64_t>(ring.ints + 19, ring.ints + 27),
            (std::vector<int64_t>{24, 30, 38, 51, 1, ring.ints[24], 31, 37}));
  EXPECT_EQ(ring.ints[120], 53);
  // 8 is one over the step of 0.125.
  for (int i = 53; i < 62; ++i) EXPECT_EQ(ring.params[i], 8);
  ring.free();

  // Angles are rounded once, to the precision of the problem, before their sines.
  problem<float> part(half_sphere, "", 11);
  part.ints[5] = 1;
  EXPECT_EQ(part.commit(), 0);
  for (int64_t j = 0; j <= 11; ++j) {
    // The step and the product are floats on purpose: working in double would change the last
    // digits, and the comparison is exact. Places in ints count from 1, hence the - 1 below.
    const float angle = 1 / 11.0f * float(j);
    EXPECT_EQ(part.params[part.ints[17] - 1 + j], float(std::sin(double(angle)))) << j;
  }
  part.free();

  // 90 doesn't take the sides in, 900 doesn't scale, 999 does nothing.
  for (int64_t mode : {0, 90, 900, 990, 999}) {
    problem<double> q(plane, "DDNN", 4);
    for (double &g : q.g) g = 1;
    EXPECT_EQ(q.commit(mode), 0);
    // Scaling multiplies by the squared step, 0.25 * 0.25 = 0.0625, and the given side adds its 1
    // to the point beside it. So mode 0 gives 1.0625, 90 gives 0.0625, 900 gives 2, and 990 and
    // 999 leave 1.
    const double scaled = mode % 1000 < 900 ? 0.0625 : 1, inner = scaled + (mode % 100 < 90 ? 1 : 0);
    EXPECT_EQ(q.f[1 + 5 * 2], inner) << mode;
    EXPECT_EQ(q.f[0], mode % 100 < 90 ? 0 : scaled) << mode;
    EXPECT_EQ(q.params[0], mode == 999 ? 1 : 0.25);
    if (q.first) q.free();
  }
}

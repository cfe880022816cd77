// The standing team: who works, with whom, and what it survives.
#include "core/team.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cfenv>
#include <thread>
#include <vector>

#include "frame/barrier.h"

// The members of a team count one another at a meeting: their number, or 0 when they disagree on it.
static int headcount(int wanted) {
  zelk::barrier door;
  std::atomic<int> present = 0, agreed = 0;
  const int size = on_team(wanted, [&](int rank, int size) {
    ++present;
    meet(door, size, rank);
    agreed += present == size;
    meet(door, size, rank);
  });
  return agreed == size ? size : 0;
}

TEST(team, has_the_size_that_its_bodies_are_told) {
  for (int round = 0; round < 100; ++round) {
    for (int wanted : {8, 1, 3, 12, 2, -1}) ASSERT_EQ(headcount(wanted), std::max(wanted, 1));
  }
}

TEST(team, members_see_what_was_written_before_a_meeting) {
  constexpr int most = 5, rounds = 500;
  zelk::barrier between;
  int written[most] = {};
  std::atomic<int> wrong = 0;
  on_team(most, [&](int rank, int size) {
    for (int round = 1; round <= rounds; ++round) {
      written[rank] = round;
      meet(between, size, rank);
      for (int other = 0; other < size; ++other) wrong += written[other] != round;
      meet(between, size, rank);
    }
  });
  EXPECT_EQ(wrong, 0);
  EXPECT_EQ(between.arrivals, 2 * rounds * (most - 1));
  EXPECT_EQ(between.releases, between.arrivals);
}

// Members that come too late for one call find the next ones as they should.
TEST(team, runs_every_part_once) {
  for (int round = 0; round < 3000; ++round) {
    std::atomic<int> runs[9] = {};
    on_parts(9, [&](int part) { ++runs[part]; });
    for (const std::atomic<int> &count : runs) ASSERT_EQ(count, 1);
    if (round % 100 == 0) {
      ASSERT_EQ(headcount(5), 5);
    }
  }
}

TEST(team, leaves_calls_from_inside_and_calls_that_find_it_busy_alone) {
  std::atomic<int> within = 0, beside = 0, parts = 0;
  const int limit = zelk_core_team_limit();
  on_team(2, [&](int, int) {
    within += headcount(4) + zelk_core_team_limit();
    std::thread([&] { beside += headcount(4); }).join();
    on_parts(7, [&](int part) { parts += part + 1; });
  });
  EXPECT_EQ(within, 4);
  EXPECT_EQ(beside, 2);
  EXPECT_EQ(parts, 2 * 28);
  // A body that runs alone has no team either.
  on_team(1, [&](int, int) { EXPECT_EQ(headcount(4), 1); });
  EXPECT_EQ(headcount(4), 4);
  EXPECT_EQ(zelk_core_team_limit(), limit);
}

TEST(team, rounds_as_its_caller_does) {
  headcount(4);
  const auto check = [](auto one) {
    const volatile decltype(one) three = 3, numerator = one;
    std::vector<decltype(one)> thirds(4);
    for (int direction : {FE_UPWARD, FE_DOWNWARD}) {
      fesetround(direction);
      on_team(4, [&](int rank, int) { thirds[rank] = numerator / three; });
      EXPECT_EQ(thirds, std::vector(4, numerator / three));
      fesetround(FE_TONEAREST);
    }
  };
  check(1.0);
  check(1.0L);
}

// ---- in processes of their own ----

static int exit_code_of(pid_t child) {
  int status;
  waitpid(child, &status, 0);
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

TEST(team, works_in_a_forked_child) {
  ASSERT_EQ(headcount(4), 4);
  const auto forked = [] {
    alarm(20); // rather than wait for threads that aren't there
    const pid_t child = fork();
    if (!child) _exit(headcount(3));
    return exit_code_of(child);
  };
  EXPECT_EQ(forked(), 3);
  // In the midst of another thread's call.
  int code = 0;
  on_team(2, [&](int rank, int) {
    if (rank == 0) std::thread([&] { code = forked(); }).join();
  });
  EXPECT_EQ(code, 3);
  alarm(0);
}

TEST(team_DeathTest, keeps_to_the_processors_that_the_program_may_use) {
  GTEST_FLAG_SET(death_test_style, "threadsafe"); // a program of its own, which hasn't asked yet
  const auto confined = [] {
    cpu_set_t one;
    CPU_ZERO(&one);
    CPU_SET(sched_getcpu(), &one);
    _exit(sched_setaffinity(0, sizeof one, &one) ? 0 : zelk_core_processors());
  };
  EXPECT_EXIT(confined(), testing::ExitedWithCode(1), "");
}

struct last_call {
  ~last_call() {
    if (headcount(3) != 3) _exit(1);
  }
};

TEST(team_DeathTest, works_until_the_process_ends) {
  const auto run = [](int before) {
    static last_call at_the_end;
    if (before) headcount(before);
    std::exit(0);
  };
  EXPECT_EXIT(run(0), testing::ExitedWithCode(0), "");
  EXPECT_EXIT(run(5), testing::ExitedWithCode(0), "");
}

#ifndef __SANITIZE_ADDRESS__
TEST(team_DeathTest, is_smaller_when_threads_are_refused) {
  const auto run = [] {
    const rlimit none = {1 << 20, RLIM_INFINITY}; // no room for a stack
    setrlimit(RLIMIT_AS, &none);
    const int size = headcount(200);
    std::_Exit(size >= 1 && size < 200 && headcount(200) == size ? 0 : 1);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}
#endif

// Index ranges, character fields and small numbers.
#include <gtest/gtest.h>

#include <limits>
#include <string>
#include <vector>

#include "frame/numbers.h"
#include "frame/partition.h"
#include "frame/text.h"

using namespace zelk;

struct share {
  int64_t first, count;
  bool operator==(const share &) const = default;
};
// GoogleTest picks this up for its failure messages, where a share then reads as "3 +3" and not as
// raw bytes.
static void PrintTo(const share &s, std::ostream *out) { *out << s.first << " +" << s.count; }

// Asks for the parts one by one, counted from 0. The count starts at -1, which no expected share
// contains, so a split that leaves it unwritten is noticed.
template <class Split> static std::vector<share> shares(int64_t parts, Split split) {
  std::vector<share> all;
  for (int64_t i = 0; i < parts; ++i) {
    int64_t count = -1;
    const int64_t first = split(&i, &parts, &count);
    all.push_back({first, count});
  }
  return all;
}

static std::vector<share> even(int64_t n, int64_t parts) {
  return shares(parts, [&](auto i, auto p, auto count) { return split_even(i, p, &n, count); });
}
static std::vector<share> blocked(int64_t n, int64_t parts, int64_t block) {
  return shares(parts, [&](auto i, auto p, auto count) { return split_blocked(i, p, &n, &block, count); });
}
static std::vector<share> triangle(int64_t n, int64_t parts, char which) {
  return shares(parts, [&](auto i, auto p, auto count) { return split_triangle(i, p, &n, &which, count); });
}

TEST(partition, gives_the_stated_shares) {
  using list = std::vector<share>;
  // The remainder goes to the first parts, one each: 10 = 4 * 2 + 2, so two parts get 3 and two
  // get 2.
  EXPECT_EQ(even(10, 4), (list{{0, 3}, {3, 3}, {6, 2}, {8, 2}}));
  EXPECT_EQ(even(2, 4), (list{{0, 1}, {1, 1}, {2, 0}, {2, 0}}));
  // 50 holds four whole blocks of 12 and 2 left over. The parts get 2, 1 and 1 blocks, and the
  // last one also takes the rest: 12 + 2 = 14.
  EXPECT_EQ(blocked(50, 3, 12), (list{{0, 24}, {24, 12}, {36, 14}}));
  EXPECT_EQ(blocked(5, 3, 12), (list{{0, 0}, {0, 0}, {0, 5}}));
  // A block size of 0 must not end in a division by zero; the first part gets everything.
  EXPECT_EQ(blocked(5, 2, 0), (list{{0, 5}, {0, 0}}));
  // Shares are balanced by entries, not columns. In an upper triangle column j has j + 1 entries,
  // so the parts hold 15, 21 and 19 of the 55. The lower triangle below is the mirror image.
  EXPECT_EQ(triangle(10, 3, 'U'), (list{{0, 5}, {5, 3}, {8, 2}}));
  EXPECT_EQ(triangle(10, 3, 'u'), triangle(10, 3, 'U'));
  EXPECT_EQ(triangle(10, 3, 'L'), (list{{0, 2}, {2, 3}, {5, 5}}));
  EXPECT_EQ(triangle(10, 1, 'U'), (list{{0, 10}}));
  // Half of the entries lie in the last 1 - sqrt(1/2) of the columns, however many there are.
  EXPECT_EQ(triangle(int64_t(1) << 40, 2, 'U')[1].first >> 20, 741455);
}

TEST(partition, covers_every_index_once) {
  // The squares of the last two lengths don't fit into int64_t, so a split that computes with n *
  // n in integers would fail here.
  for (int64_t n : {int64_t(0), int64_t(1), int64_t(7), int64_t(12345), int64_t(3037000500), int64_t(1) << 45}) {
    for (int64_t parts : {1, 2, 3, 16}) {
      for (const auto &all : {even(n, parts), blocked(n, parts, 8), triangle(n, parts, 'U'), triangle(n, parts, 'L')}) {
        // Where the next share has to begin. Equality with it excludes gaps and overlaps at once,
        // and the final check excludes a missing tail.
        int64_t next = 0;
        for (const share &one : all) {
          EXPECT_EQ(one.first, next);
          EXPECT_GE(one.count, 0);
          next += one.count;
        }
        EXPECT_EQ(next, n);
      }
    }
  }
  const int64_t n = 10, block = 2;
  for (int64_t parts : {1, 3}) {
    // Part numbers just below and just above the valid range. The count is set to 5 before each
    // call, so the expected 0 has to be written by the function.
    for (int64_t outside : {int64_t(-1), parts}) {
      int64_t count = 5;
      EXPECT_EQ(split_even(&outside, &parts, &n, &count), 0);
      EXPECT_EQ(count, 0);
      count = 5;
      EXPECT_EQ(split_blocked(&outside, &parts, &n, &block, &count), 0);
      EXPECT_EQ(count, 0);
      count = 5;
      EXPECT_EQ(split_triangle(&outside, &parts, &n, "U", &count), 0);
      EXPECT_EQ(count, 0);
    }
  }
}

TEST(text, is_cut_or_padded) {
  const auto assign = [](int32_t length, const std::string &from) {
    // The buffer is longer than any length passed, so a byte written past the field replaces a
    // visible mark.
    std::string to = "########";
    fstr_assign_padded(to.data(), from.data(), length, static_cast<int32_t>(from.size()));
    return to;
  };
  EXPECT_EQ(assign(5, "abc"), "abc  ###");
  EXPECT_EQ(assign(2, "abc"), "ab######");
  EXPECT_EQ(assign(-1, "abc"), "########");

  const auto concat = [](int32_t length, const std::string &first, const std::string &second) {
    std::string to = "########";
    fstr_concat_padded(to.data(), first.data(), second.data(), length, static_cast<int32_t>(first.size()),
                       static_cast<int32_t>(second.size()));
    return to;
  };
  EXPECT_EQ(concat(6, "ab", "cd"), "abcd  ##");
  EXPECT_EQ(concat(3, "ab", "cd"), "abc#####");
  // The first text fills the field by itself, and nothing of the second one is used.
  EXPECT_EQ(concat(2, "abc", "d"), "ab######");
}

TEST(numbers, powers_and_conversions) {
  const auto power_of = [](double x, int32_t e) { return dpow_int(&x, &e); };
  const double nan = std::numeric_limits<double>::quiet_NaN();
  EXPECT_EQ(power_of(2, -2), 0.25);
  EXPECT_EQ(power_of(-3, 5), -243);
  EXPECT_EQ(power_of(nan, 0), 1);
  // The exponent has no positive counterpart in int32_t, so negating it in that type would
  // overflow.
  EXPECT_EQ(power_of(1, std::numeric_limits<int32_t>::min()), 1);

  const auto nearest = [](float x) { return snint(&x); };
  const int32_t none = std::numeric_limits<int32_t>::min();
  EXPECT_EQ(nearest(2.5f), 3);
  EXPECT_EQ(nearest(-2.5f), -3);
  EXPECT_EQ(nearest(0), 0);
  // This is the largest float below one half. Adding 0.5 in float gives a tie that rounds to 1,
  // and that result is expected here, not the mathematically nearest 0.
  EXPECT_EQ(nearest(0x1.fffffep-2f), 1);
  // Values outside the range give the smallest int32_t, as does NaN in the truncation below.
  EXPECT_EQ(nearest(3e9f), none);
  const auto toward_zero = [](double x) { return dint_trunc(&x); };
  EXPECT_EQ(toward_zero(-2.9), -2);
  EXPECT_EQ(toward_zero(nan), none);

  // 2^24 + 1 is no float. Its neighbours are 2^24 and 2^24 + 2, and a plain conversion would take
  // the lower one.
  EXPECT_EQ(rounded_up<float>((1 << 24) + 1), (1 << 24) + 2);
  EXPECT_EQ(rounded_up<double>((int64_t(1) << 53) + 1), 0x1p53 + 2);
  // Rounding up would give 2^63, which int64_t can't hold. The expected value is the largest float
  // below that, so here the result is smaller than its argument.
  EXPECT_EQ(rounded_up<float>(INT64_MAX), 0x1p63 - 0x1p39);
}

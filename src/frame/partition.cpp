/*
 * Computes contiguous shares of an index range from a part's number alone, so threads need not
 * talk to each other to agree on them. Even shares are blocked ones with a block of 1; triangular
 * ones come from a square root. All pass through undivided first, which settles single parts and
 * bad indices, so the arithmetic after it can rely on 0 <= i < p and p >= 2.
 */
#include "frame/partition.h"

#include <algorithm>
#include <cmath>

#include "frame/text.h"

namespace zelk {

// The cases without a split: one part takes all, and an index out of range nothing.
static bool undivided(int64_t index, int64_t parts, int64_t n, int64_t *count) {
  if (parts > 1 && index >= 0 && index < parts) return false;
  *count = parts <= 1 && index == 0 ? n : 0;
  return true;
}

int64_t split_even(const int64_t *index, const int64_t *parts, const int64_t *n, int64_t *count) {
  const int64_t one = 1;
  return split_blocked(index, parts, n, &one, count);
}

int64_t split_blocked(const int64_t *index, const int64_t *parts, const int64_t *n, const int64_t *block,
                      int64_t *count) {
  // A block below 1 can't divide n; it is treated as one part, so index 0 takes everything.
  const int64_t i = *index, p = *block < 1 ? 1 : *parts;
  if (undivided(i, p, *n, count)) return 0;
  // For n = 23, blocks of 4 and 3 parts there are 5 blocks, each = 1 and extra = 2: the shares
  // start at 0, 8 and 16 and hold 8, 8 and 7.
  const int64_t blocks = *n / *block, each = blocks / p, extra = blocks % p;
  *count = (each + (i < extra)) * *block;
  if (i == p - 1) *count += *n % *block;
  return (each * i + std::min(i, extra)) * *block;
}

int64_t split_triangle(const int64_t *index, const int64_t *parts, const int64_t *n, const char *triangle,
                       int64_t *count) {
  const int64_t i = *index, p = *parts;
  if (undivided(i, p, *n, count)) return 0;
  // The product is formed in 128 bits because n * (n + 1) can exceed 64.
  const double entries = static_cast<double>(static_cast<__int128>(*n) * (*n + 1) / 2 / p);
  // The columns, from the short end, that hold the entries of k parts.
  const auto columns = [&](int64_t k) {
    // Solves c * (c + 1) / 2 = k * entries for c, rounded down. For n = 100 and 2 parts entries is
    // 2525, and k = 1 gives 70 columns.
    return static_cast<int64_t>((std::sqrt(8 * static_cast<double>(k) * entries + 1) - 1) / 2);
  };
  const bool upper = is_letter(triangle, 'U');
  // A lower triangle has its short columns at the end, so it counts back from n: the example above
  // splits at 30 instead of 70. One part's end and the next one's start come from the same call,
  // so they meet exactly.
  int64_t first = upper ? columns(i) : *n - columns(p - i);
  int64_t end = upper ? columns(i + 1) : *n - columns(p - i - 1);
  // The outer ends are set outright, so that rounding can't lose a column.
  if (i == 0) first = 0;
  if (i == p - 1) end = *n;
  *count = end - first;
  return first;
}

} // namespace zelk

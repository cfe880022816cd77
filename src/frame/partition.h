// A thread's share of the indices 0 to n - 1. Each function returns the first index of the share and writes how many
// there are. Parts count from 0; an index outside 0 to parts - 1 gets nothing.
#pragma once

#include <cstdint>

namespace zelk {

// Shares that differ by one at most, the larger ones first.
int64_t split_even(const int64_t *index, const int64_t *parts, const int64_t *n, int64_t *count);

// The same in whole blocks. What doesn't fill a block goes to the last part.
int64_t split_blocked(const int64_t *index, const int64_t *parts, const int64_t *n, const int64_t *block,
                      int64_t *count);

// Columns of a triangle of order n, upper for 'U' and 'u' and lower otherwise, with about as many entries for each.
int64_t split_triangle(const int64_t *index, const int64_t *parts, const int64_t *n, const char *triangle,
                       int64_t *count);

} // namespace zelk

// The lengths of the mixed-radix backend, and the radices that each is made of.
#include "dft/mixed/mixed.h"

#include <algorithm>

namespace zelk::dft {

// Fast ones, by length. They come before the search below, which would choose other radices for half of them.
static constexpr int32_t preferred[][3] = {
    {8},          {16},         {25},         {32},         {6, 6},       {8, 5},      {8, 6},       {7, 7},
    {10, 5},      {6, 9},       {10, 6},      {7, 9},       {64},         {10, 7},     {12, 6},      {15, 5},
    {10, 8},      {14, 6},      {8, 11},      {12, 8},      {10, 10},     {7, 15},     {12, 9},      {14, 8},
    {8, 15},      {8, 16},      {14, 10},     {12, 12},     {15, 10},     {16, 10},    {18, 9},      {12, 15},
    {16, 12},     {14, 14},     {25, 8},      {14, 15},     {16, 15},     {25, 10},    {18, 14},     {16, 16},
    {15, 18},     {8, 7, 5},    {8, 9, 5},    {25, 15},     {7, 9, 7},    {10, 10, 5}, {12, 7, 6},   {32, 16},
    {10, 13, 4},  {11, 8, 6},   {10, 9, 6},   {7, 13, 6},   {10, 11, 5},  {7, 10, 8},  {11, 13, 4},  {32, 18},
    {7, 14, 6},   {11, 9, 6},   {10, 10, 6},  {7, 11, 8},   {13, 8, 6},   {15, 7, 6},  {64, 10},     {12, 9, 6},
    {10, 13, 5},  {10, 11, 6},  {7, 12, 8},   {13, 13, 4},  {7, 7, 14},   {10, 14, 5}, {13, 9, 6},   {64, 11},
    {8, 15, 6},   {11, 11, 6},  {7, 13, 8},   {10, 15, 5},  {14, 9, 6},   {64, 12},    {11, 14, 5},  {10, 13, 6},
    {7, 14, 8},   {11, 12, 6},  {25, 32},     {15, 9, 6},   {64, 13},     {10, 14, 6}, {11, 13, 6},  {12, 12, 6},
    {10, 11, 8},  {7, 14, 9},   {64, 14},     {15, 12, 5},  {14, 13, 5},  {11, 14, 6}, {13, 12, 6},  {64, 15},
    {11, 11, 8},  {18, 9, 6},   {10, 7, 14},  {11, 15, 6},  {10, 10, 10}, {14, 9, 8},  {13, 13, 6},  {32, 32},
    {10, 13, 8},  {15, 10, 7},  {12, 11, 8},  {7, 11, 14},  {15, 9, 8},   {14, 13, 6}, {10, 10, 11}, {10, 25, 5},
    {15, 12, 8},  {18, 9, 9},   {64, 25},     {8, 16, 14},  {14, 14, 10}, {8, 10, 25}, {15, 15, 9},  {64, 32},
    {15, 16, 10}, {10, 10, 25}, {8, 32, 10},  {16, 12, 15}, {18, 18, 9},  {25, 25, 5}, {16, 25, 8},  {10, 25, 16},
    {15, 18, 15}, {25, 8, 25},  {12, 32, 15}, {25, 15, 16}, {25, 25, 10}, {25, 32, 8}, {25, 25, 12}, {25, 32, 10},
    {18, 25, 18}};

// Zeros and ones are skipped, so a row of the table may be short: {6, 6} is stored as {6, 6, 0}
// and gives length 36, 2 passes and the radices {6, 6, 1}.
static mixed_factors factors_of(const int32_t (&radix)[3]) {
  mixed_factors factors = {1, 0, {1, 1, 1}};
  for (int32_t r : radix) {
    if (r > 1) factors.length *= factors.radix[factors.passes++] = r;
  }
  return factors;
}

// Entries of radix 0 stand for no radix, so a match on 0 is refused.
static bool is_later_radix(int64_t radix) {
  for (const auto &entry : dft_radix_tw_table<double>) {
    if (entry.radix == radix) return radix != 0;
  }
  return false;
}

// A row of the table wins outright, whatever the search would find. Nothing is written to
// `factors` before a full factorization is known, which keeps them as they are on failure.
bool find_mixed_factors(int64_t length, mixed_factors *factors) {
  for (const auto &radix : preferred) {
    const mixed_factors row = factors_of(radix);
    if (row.length == length) {
      *factors = row;
      return true;
    }
  }
  // As few passes as possible; then the smallest sum of squares; then the largest first radices, which come last.
  int64_t best = INT64_MAX;
  for (const auto &first : dft_radix_notw_table<double>) {
    // The test for 0 has to come first, as the remainder would divide by it.
    if (first.radix == 0 || length % first.radix) continue;
    for (const auto &second : dft_radix_tw_table<double>) {
      const int64_t a = first.radix, b = std::max(second.radix, int64_t(1)), c = length / a / b; // 1: no such pass
      // The product shows whether the divisions above left a remainder. A third pass needs a
      // second one and a radix that has a kernel for later passes. The last test turns away length
      // 0, for which the product matches with c = 0.
      if (a * b * c != length || (c > 1 ? b == 1 || !is_later_radix(c) : c != 1)) continue;
      // The passes sit above bit 32, so they outweigh the squares: 130 as 10 x 13 costs 2 << 32 |
      // 269.
      const int64_t passes = 1 + (b > 1) + (c > 1), cost = passes << 32 | (a * a + b * b + c * c);
      // Equal costs go on and replace the earlier choice. So of 10 x 13 and 13 x 10, which cost
      // the same, the one whose first radix comes later in the table stays.
      if (cost > best) continue;
      best = cost;
      *factors = factors_of({int32_t(a), int32_t(b), int32_t(c)});
    }
  }
  return best < INT64_MAX;
}

} // namespace zelk::dft

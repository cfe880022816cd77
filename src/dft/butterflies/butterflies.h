// The radix butterflies that mixed-radix transforms are made of.
//
// The transforms of a batch lie side by side: element j of all of them, then element j + 1. A pass takes one group of
// them, 64 bytes wide, and runs a row of butterflies over it. Each butterfly is a short transform of `radix` elements,
// unscaled, its results in natural order. Twiddled ones multiply their inputs first.
#pragma once

#include <algorithm>
#include <array>

#include "kpx/kpx.h"

namespace zelk {

// Transforms in a full group: 4 in double, 8 in single precision.
template <class T> inline constexpr int64_t dft_group = 32 / sizeof(T);

// The butterflies of a pass. Distances count complex elements; any address will do.
template <class T> struct dft_columns {
  int64_t count;             // butterflies
  int64_t transforms;        // in this group, 1 to dft_group<T>: nothing beside them is read or written
  int64_t in_leg, in_step;   // from one input of a butterfly to its next; from one butterfly's inputs to the next one's
  int64_t out_leg, out_step; // the same for the outputs
  const T *twiddles = nullptr; // of inputs 1 to radix - 1, for one butterfly after the other; both directions read them
  T scale = 1;                 // of the outputs of butterflies without twiddles
};

// A butterfly reads all of its inputs before it writes the first output: with equal distances, it works in place.
template <class T> using dft_pass = void (*)(const T *in, T *out, const dft_columns<T> &columns);

// Whether rows so many bytes apart, one for each position, crowd into a few sets of the caches, as they do where their
// distance has a large power of two. The bounds are measured.
inline bool rows_crowd(int64_t apart, int64_t rows) {
  const int64_t power = apart & -apart;
  return power >= 2048 && std::min(power, int64_t(1) << 20) * rows > 128 << 10;
}

template <class T> struct dft_radix_entry {
  int64_t radix;
  dft_pass<T> forward, backward;
};

// The function of a radix. Each stands in the source of its group.
template <class T, int radix, bool twiddled, kpx_dir dir>
void dft_butterflies(const T *in, T *out, const dft_columns<T> &columns);

template <class T, bool twiddled, int... radix> struct dft_radix_table {
  static constexpr dft_radix_entry<T> entries[] = {
      {radix, dft_butterflies<T, radix, twiddled, kpx_dir::fwd>, dft_butterflies<T, radix, twiddled, kpx_dir::inv>}...,
      {}};
};

// Entries in ascending order, ended by one of zeros: those without twiddles, for first passes, and those for later
// ones.
template <class T> inline constexpr auto &dft_radix_notw_table =
    dft_radix_table<T, false, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 18, 22, 25, 27, 32, 64>::entries;
template <class T> inline constexpr auto &dft_radix_tw_table =
    dft_radix_table<T, true, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 18, 25, 32>::entries;

// Further lengths that take a single pass, but aren't the first radix of longer ones.
template <class T> inline constexpr auto &dft_lone_table =
    dft_radix_table<T, false, 2, 3, 4, 5, 20, 21, 24, 28, 30, 35, 36, 40, 42, 45, 48, 56, 60, 63>::entries;

// All lengths that take a single pass, each at its own place; others have no functions.
template <class T> inline constexpr auto dft_single_pass = [] {
  std::array<dft_radix_entry<T>, 65> entries = {};
  for (const auto *table : {dft_radix_notw_table<T>, dft_lone_table<T>})
    for (; table->radix; ++table) entries[table->radix] = *table;
  return entries;
}();
template <class T> bool has_single_pass(int64_t n) {
  return n < int64_t(dft_single_pass<T>.size()) && dft_single_pass<T>[n].radix != 0;
}

} // namespace zelk

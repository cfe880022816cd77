// A real signal of n = 2m numbers, read as m complex ones, transforms to Z_0 .. Z_(m-1). These passes turn Z into the
// signal's spectrum X in the paired layout, and back.
//
// Both take a table with an entry for each k = 1 .. m/2. theta = 2 pi k / n:
//   forward: cos(theta) / 2 and 1/2 - sin(theta) / 2
//   inverse: cos(theta) and -sin(theta)
// Doubles lie in groups of two entries, first parts before second parts; floats entry by entry, or with the entries of
// each pair exchanged, which suits the registers better and serves the powers of two.
#pragma once

#include <algorithm>

#include "kpx/kpx.h"

namespace zelk {

enum class kpx_real_table {
  in_order,
  exchanged,
  // For long transforms: `fine` plain (cos, -sin) entries for k = 1, 2 .., then a coarse entry for every `fine` of k.
  // The twiddle is their product.
  two_levels,
};

template <class T> inline constexpr int64_t kpx_fine_entries = sizeof(T) == 8 ? 512 : 1024;

// The form for a signal of 2^order numbers.
template <class T> constexpr kpx_real_table kpx_fft_real_form(int order) {
  return order < (sizeof(T) == 8 ? 17 : 19) ? kpx_real_table::exchanged : kpx_real_table::two_levels;
}

// Writes entry k, given cos(theta) and -sin(theta).
template <class T>
inline void kpx_put_real_entry(T *table, kpx_real_table form, bool forward, int64_t k, T cos, T minus_sin) {
  if (forward && form != kpx_real_table::two_levels) {
    cos = T(0.5) * cos;
    minus_sin = T(0.5 + 0.5 * double(minus_sin));
  }
  --k;
  if constexpr (sizeof(T) == 8) {
    table[k / 2 * 4 + k % 2] = cos;
    table[k / 2 * 4 + k % 2 + 2] = minus_sin;
  } else {
    if (form != kpx_real_table::in_order) k ^= 1;
    table[2 * k] = cos;
    table[2 * k + 1] = minus_sin;
  }
}

// In place, Z to X.
template <class T> void kpx_real_post(T *data, int64_t m, const T *table, kpx_real_table form);
// X, from the paired or the half layout, to 2 Z. dst may be src.
template <class T>
void kpx_real_pre(const T *src, T *dst, int64_t m, const T *table, kpx_real_table form, kpx_spectrum from);

// What both do to the numbers k and m - k for first <= k < end, which may be shared out from 1 to m/2: shares begin at
// 1 and a multiple of kpx_real_block. The numbers 0 and m are left.
inline constexpr int64_t kpx_real_block = 128;
template <class T>
void kpx_real_post_pairs(T *data, int64_t m, const T *table, kpx_real_table form, int64_t first, int64_t end);
template <class T> void kpx_real_pre_pairs(const T *src, T *dst, int64_t m, const T *table, kpx_real_table form,
                                           int64_t first, int64_t end);

// The table of two levels for m, which serves both directions: its length, and its entries by way of
// sines(k) -> {cos(theta), -sin(theta)}.
template <class T> int64_t kpx_two_levels_length(int64_t m) {
  return 2 * (kpx_fine_entries<T> + std::max<int64_t>(m / 2 - 1, 0) / kpx_fine_entries<T> + 1);
}
template <class T, class Sines> void kpx_fill_two_levels(T *table, int64_t m, const Sines &sines) {
  constexpr int64_t fine = kpx_fine_entries<T>;
  for (int64_t k = 1; k <= fine; ++k) {
    const auto [cos, minus_sin] = sines(k);
    kpx_put_real_entry(table, kpx_real_table::two_levels, true, k, cos, minus_sin);
  }
  for (int64_t i = fine; 2 * i < kpx_two_levels_length<T>(m); ++i) {
    const auto [cos, minus_sin] = sines((i - fine) * fine);
    table[2 * i] = cos;
    table[2 * i + 1] = minus_sin;
  }
}

// A spectrum of n real points from the half to the paired layout; dst may be src. Returns dst.
template <class T> T *kpx_half_to_paired(const T *src, T *dst, int64_t n);
// In place from the paired layout to another.
template <class T> void kpx_paired_to(kpx_spectrum to, T *data, int64_t n);

} // namespace zelk

// Plan and tables of the power-of-two transforms.
//
// A transform of 2^order points is a chain of passes. Each combines transforms of `span` points, radix by radix, until
// the span is the whole length. Twiddle tables hold the records of all passes but the first, in the order in which the
// passes run. A record serves `lanes` neighbouring positions: for every leg but the first, their cosines and then their
// negated sines.
#pragma once

#include "kpx/services.h"

namespace zelk {

// log2 of the radix of the pass that begins at span 2^span.
template <class T> constexpr int kpx_fft_pass_bits(int order, int span) {
  const int left = order - span;
  const bool odd = order % 2;
  if constexpr (sizeof(T) == 8) {
    if (span == 0) return order <= 10 ? 3 : 2;
    if (left == 2 || left == 4) return 2;
    return order <= 10 || (odd && !(order == 11 && span >= 5) && !(order >= 15 && span == 8)) ? 3 : 2;
  } else {
    if (span <= 2) return 2;
    if (span == 4) return odd || order == 10 ? 3 : 2;
    return left != 3 && (left < 5 || order > 11) ? 2 : 3;
  }
}

// A quarter wave: sines of 2 pi k / 2^order for k = 0 .. 2^(order - 2). Every twiddle is one of them, up to its sign.
template <class T> struct kpx_sine_table {
  const T *sines;
  int order;

  // (cos, -sin) of 2 pi q / 2^period.
  struct pair {
    T cos, minus_sin;
  };
  pair operator()(int64_t q, int period) const {
    const int64_t quarter = int64_t(1) << (order - 2), step = int64_t(1) << (order - period);
    const int64_t angle = q * step, rest = angle & (quarter - 1);
    const T up = sines[rest], down = sines[quarter - rest];
    switch (angle / quarter) {
    case 0:
      return {down, -up};
    case 1:
      return {-up, -down};
    case 2:
      return {-down, up};
    default:
      return {up, down};
    }
  }
};

// The table for orders up to 10, and the computed one for the orders above, written to `buffer`.
template <class T> kpx_sine_table<T> kpx_fft_short_sines();
template <class T> kpx_sine_table<T> kpx_fft_make_twiddles(int order, T *buffer);

// These lay their tables out in `tables` and fill them from `sines`, or only measure.
//
// Bit-reversal table of 2^order points, and the twiddle table: enters them into the spec.
template <class T>
void kpx_fft_medium_tables(kpx_fft_spec<T> *spec, int order, const kpx_sine_table<T> &sines, kpx_arena *tables);
// The same for the large path: tile offsets with a swap list, stage twiddles and column twiddles. Sets work_size.
template <class T>
void kpx_fft_large_tables(kpx_fft_spec<T> *spec, int order, const kpx_sine_table<T> &sines, kpx_arena *tables);
// Tables that turn half-length complex spectra into real ones and back (see real_spectrum.h).
template <class T>
void kpx_fft_real_tables(kpx_fft_spec<T> *spec, int order, const kpx_sine_table<T> &sines, kpx_arena *tables);

// The large path sees 2^order points as 2^column_bits rows.
template <class T> constexpr int kpx_fft_column_bits(int order) {
  return order < kpx_limits<T>::last_medium_order + 5 ? 4 : 8;
}

// `bits` low bits of k in reverse order.
constexpr int64_t kpx_reverse_bits(int64_t k, int bits) {
  int64_t r = 0;
  for (int i = 0; i < bits; ++i) r |= (k >> i & 1) << (bits - 1 - i);
  return r;
}

} // namespace zelk

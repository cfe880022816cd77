// Transforms whose length the compiler knows.
#pragma once

#include "simd/reg.h"

namespace zelk::dft {

// Where the transforms of a batch lie, in complex elements.
struct fixed_layout {
  int64_t in_stride, out_stride;     // from one element to the next
  int64_t in_distance, out_distance; // from one transform to the next
};

// Computes `count` transforms, each after another or in whole groups. A group is read before it is written.
template <class T>
using fixed_run = void(const T *in, T *out, const fixed_layout &layout, int64_t count, const T *twiddles);

template <class T> struct fixed_length {
  int64_t length;
  int64_t columns, rows; // of the twiddle factors, if there are any: exp(-2 pi i column row / length)
  fixed_run<T> *forward, *backward;
};

// Complex numbers in a register.
template <class T> inline constexpr int64_t abreast = full_lanes<T> / 2;

template <class T> struct fixed_lengths {
  static const fixed_length<T> in_two_passes[6]; // with unit strides: 128 to 2048 by powers of two, then 168
  static const fixed_length<T> n96;              // `abreast` transforms together, with any strides
};

} // namespace zelk::dft

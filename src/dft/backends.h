// The backends, each defined where it is built:
//
//   template <class T> const dfti_bkd backends<T>::c1d_pow2 = {commit<T>, uncommit<T>, nullptr};
//   template const dfti_bkd backends<float>::c1d_pow2;
//   template const dfti_bkd backends<double>::c1d_pow2;
//
// and asked in the order of the lists in backends.cpp, where a new one gets its line.
#pragma once

#include "zelk_avx2/dft.h"

namespace zelk::dft {

// For each precision.
template <class T> struct backends {
  // complex data, one dimension
  static const dfti_bkd c1d_pow2;        // powers of two from 128 to 2048
  static const dfti_bkd c1d_mixed_radix; // products of small factors
  static const dfti_bkd c1d_n96, c1d_n168;
  static const dfti_bkd c1d_batched; // three and more transforms that fill a cache each
  static const dfti_bkd c1d_small;   // up to 4096 points
  static const dfti_bkd c1d_bluestein, c1d_bluestein_one;
  static const dfti_bkd split_one; // split storage, a batch of one entry
  // more dimensions
  static const dfti_bkd cmd_cube3, cmd_square2; // small ones of equal lengths
  static const dfti_bkd cmd_2d, cmd_3d, cmd_4d;

  // real data, one dimension
  static const dfti_bkd r1d_small, r1d_large; // up to 4096 points, and even lengths above
  static const dfti_bkd r1d_batched;
  static const dfti_bkd r1d_bluestein, r1d_bluestein_one;
  // more dimensions
  static const dfti_bkd rmd_cube3, rmd_square2;
  static const dfti_bkd rmd_3d, rmd_2d_even, rmd_batched2;
};

// For both.
extern const dfti_bkd split_many; // split storage, batches of several entries
extern const dfti_bkd cmd_split;  // split storage, more dimensions
// Single precision, one plane with a side of 8.
extern const dfti_bkd cmd_small_s;

} // namespace zelk::dft

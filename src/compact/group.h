// A group of matrices as one matrix whose elements are registers, a lane for each matrix.
#pragma once

#include <algorithm>

#include "rounding/products.h"
#include "simd/lanes.h"
#include "zelk_avx2/compact.h"

namespace zelk {

// The elements of a format whose numbers fill so many bits. 0: groups of a single ordinary matrix.
template <class T, int bits> struct compact {
  using R = real_of<T>;
  static constexpr int width = bits ? bits / 8 / sizeof(R) : 1; // matrices
  static constexpr int lanes = std::min(width, full_lanes<R>);  // of a register
  using V = reg<R, lanes>;
  using element = reg<lane_number<T>, lanes>;
  static constexpr int numbers = width * parts<T>; // of an element in all lanes
};

// Calls work.operator()<bits>().
template <class Work> inline void with_format(int32_t format, const Work &work) {
  switch (format) {
  case ZELK_COMPACT_128:
    return work.template operator()<128>();
  case ZELK_COMPACT_256:
    return work.template operator()<256>();
  case ZELK_COMPACT_512:
    return work.template operator()<512>();
  default:
    return work.template operator()<0>();
  }
}

// Some lanes of a group. Rows and columns lie so many numbers apart.
template <class T, int bits> struct group_matrix {
  using shape = compact<T, bits>;
  using E = typename shape::element;
  using V = typename shape::V;
  real_of<T> *base;
  int64_t row, column;

  ZELK_INLINE E operator()(int64_t i, int64_t j) const {
    const real_of<T> *p = base + i * row + j * column;
    if constexpr (is_complex<T>)
      return {load<V>(p), load<V>(p + shape::width)};
    else
      return load<V>(p);
  }
  ZELK_INLINE void set(int64_t i, int64_t j, E x) const {
    real_of<T> *p = base + i * row + j * column;
    if constexpr (is_complex<T>) {
      store(p, x.re);
      store(p + shape::width, x.im);
    } else {
      store(p, x);
    }
  }
  // The part that begins with element (i, j).
  ZELK_INLINE group_matrix from(int64_t i, int64_t j) const { return {base + i * row + j * column, row, column}; }
  // A copy for the registers: behind a reference, the fields would be read again after every store.
  ZELK_INLINE group_matrix held() const { return {base, row, column}; }
  // The same part of a matrix that lies so many numbers further.
  ZELK_INLINE group_matrix beyond(int64_t numbers) const { return {base + numbers, row, column}; }
  ZELK_INLINE group_matrix transposed() const { return {base, column, row}; }
};

// All groups of an operand. Rows, columns and groups lie so many elements apart.
template <class T> struct batch {
  real_of<T> *base;
  int64_t row, column, group;

  batch transposed() const { return {base, column, row, group}; }
  template <int bits> ZELK_INLINE group_matrix<T, bits> at(int64_t g, int64_t lane) const {
    constexpr int64_t n = compact<T, bits>::numbers;
    return {base + g * group * n + lane, row * n, column * n};
  }
};

// Calls work(g, lane) for the lanes that registers hold, group by group.
template <class T, int bits, class Work> ZELK_INLINE void each_slice(int64_t groups, const Work &work) {
  using shape = compact<T, bits>;
  for (int64_t g = 0; g < groups; ++g) {
    for (int64_t lane = 0; lane < shape::width; lane += shape::lanes) work(g, lane);
  }
}

template <class E> ZELK_INLINE E minus(E a, E b) {
  if constexpr (is_complex<E>)
    return {a.re - b.re, a.im - b.im};
  else
    return a - b;
}

} // namespace zelk

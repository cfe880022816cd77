// What an execution works on: its arrays with all defaults filled in, and the checks that every method makes.
#pragma once

#include <algorithm>
#include <cstdlib>

#include "conv/task.h"
#include "simd/element.h"

namespace zelk {

// An array as its owner describes it. The pointer is its lowest address.
template <class Pointer> struct conv_operand {
  Pointer data;
  const int32_t *shape;
  int64_t stride[most_dimensions];
};

struct conv_problem {
  bool convolves;
  int32_t rank;
  conv_operand<const void *> x, y;
  conv_operand<void *> z;
  const int32_t *start, *decimation;
  // Whether indices of the whole result must fit in 32 bits.
  bool short_indices;
};

// A method for elements of T and sums of S. Returns a status.
template <class T, class S> int32_t conv_line_direct(const conv_problem &p);
template <class T, class S> int32_t conv_box_direct(const conv_problem &p);
template <class T, class S> int32_t conv_line_fft(const conv_problem &p);
template <class T, class S> int32_t conv_box_fft(const conv_problem &p);

// Which of the outputs exist, in dimension d.
inline int32_t check_range(const conv_problem &p, int d) {
  const int64_t nx = p.x.shape[d], ny = p.y.shape[d], start = p.start[d], step = p.decimation[d];
  const int64_t first = p.convolves ? 0 : 1 - nx, last = p.convolves ? nx + ny - 2 : ny - 1;
  if (start < first || start > last || (p.convolves && p.short_indices && last > INT32_MAX)) return CONV_BAD_START;
  return step < 1 || start + step * (p.z.shape[d] - 1) > last ? CONV_BAD_DECIMATION : CONV_OK;
}

inline int32_t check_line(const conv_problem &p) {
  if (!p.x.data) return CONV_NO_X;
  if (p.x.shape[0] < 1) return CONV_BAD_X_SIZE;
  if (!p.y.data) return CONV_NO_Y;
  if (p.y.shape[0] < 1) return CONV_BAD_Y_SIZE;
  if (!p.z.data) return CONV_NO_Z;
  if (p.z.shape[0] < 1) return CONV_BAD_Z_SIZE;
  if (p.z.stride[0] == 0) return CONV_BAD_Z_STRIDE;
  return check_range(p, 0);
}

inline int32_t check_box(const conv_problem &p, int32_t least_rank) {
  if (p.rank < least_rank || p.rank > most_dimensions) return CONV_BAD_RANK;
  if (!p.x.data) return CONV_NO_X;
  if (!p.y.data) return CONV_NO_Y;
  if (!p.z.data) return CONV_NO_Z;
  for (int d = 0; d < p.rank; ++d) {
    if (p.x.shape[d] < 1) return CONV_BAD_X_SIZE;
    if (p.y.shape[d] < 1) return CONV_BAD_Y_SIZE;
    if (p.z.shape[d] < 1) return CONV_BAD_Z_SIZE;
    if (p.z.stride[d] == 0) return CONV_BAD_Z_STRIDE;
    if (const int32_t status = check_range(p, d)) return status;
  }
  return CONV_OK;
}

// An array with its first element's address: element (i, j ...) lies i * step[0] + j * step[1] ... elements from there.
// Dimensions behind its rank have one element.
template <class T> struct conv_box {
  T *first;
  int64_t size[most_dimensions], step[most_dimensions];

  T *at(const int64_t *index) const {
    T *p = first;
    for (int d = 0; d < most_dimensions; ++d) p += index[d] * step[d];
    return p;
  }
  // The largest number stands for all that are too large. No memory has so many.
  int64_t count() const {
    int64_t all = 1;
    for (const int64_t n : size) {
      if (__builtin_mul_overflow(all, n, &all)) return INT64_MAX;
    }
    return all;
  }
  // Without gaps from the second dimension on, whatever the first one's step is.
  bool is_dense(int rank) const {
    int64_t distance = 1;
    for (int d = 1; d < rank; ++d) {
      if (__builtin_mul_overflow(distance, size[d - 1], &distance) || step[d] != distance) return false;
    }
    return true;
  }
  conv_box reversed() const {
    conv_box other = *this;
    for (int d = 0; d < most_dimensions; ++d) {
      other.first += (size[d] - 1) * step[d];
      other.step[d] = -step[d];
    }
    return other;
  }
};

template <class T, class Pointer> conv_box<T> box_of(const conv_operand<Pointer> &operand, int rank) {
  conv_box<T> box{static_cast<T *>(operand.data), {}, {}};
  for (int d = 0; d < most_dimensions; ++d) {
    box.size[d] = d < rank ? operand.shape[d] : 1;
    box.step[d] = d < rank ? operand.stride[d] : 0;
    if (box.step[d] < 0) box.first -= (box.size[d] - 1) * box.step[d];
  }
  return box;
}

// An array without gaps of the same sizes.
template <class T, class Other> conv_box<T> dense_box(T *first, const conv_box<Other> &like) {
  conv_box<T> box{first, {}, {}};
  int64_t distance = 1;
  for (int d = 0; d < most_dimensions; distance *= box.size[d++]) {
    box.size[d] = like.size[d];
    box.step[d] = distance;
  }
  return box;
}

} // namespace zelk

// Transforms along lines that lie anywhere in memory. A node's kernel wants consecutive elements: where a line's are,
// it runs there; other lines are gathered into a buffer, some side by side, transformed there, and scattered.
//
//   line_buffer buffer;
//   const line_kernel forward{node->kernel_z_fwd, node, work};
//   status = run_lines(buffer, forward, count, lines<zelk_complex_double>(data, step, distance, node->length));
#pragma once

#include <algorithm>

#include "frame/work.h"
#include "simd/element.h"
#include "zelk_avx2/dft.h"

namespace zelk::dft {

// Lines that a transform reads or writes.
struct line_set {
  char *p;
  int64_t step;      // bytes from element to element
  int64_t distance;  // and from line to line
  int64_t length;    // elements that are moved
  int32_t element;   // bytes of one: 4, 8 or 16
  int32_t unit;      // what a caller's strides and distances count, in bytes
  int64_t imaginary; // bytes from real to imaginary parts where they lie apart, else 0; then `element` is one part
};

// Elements that are whole: complex numbers, or real ones.
template <class T> line_set lines(const void *p, int64_t step, int64_t distance, int64_t length) {
  constexpr int size = sizeof(T);
  return {static_cast<char *>(const_cast<void *>(p)), step * size, distance * size, length, size, size, 0};
}
// Complex numbers as two real ones, `apart` from each other. All distances count real numbers, odd ones too.
template <class R> line_set pairs(const void *p, int64_t step, int64_t distance, int64_t length, int64_t apart = 1) {
  line_set set = lines<R>(p, step, distance, length);
  if (apart == 1)
    set.element *= 2;
  else
    set.imaginary = apart * set.unit;
  return set;
}
// Split storage.
template <class R> line_set split_lines(const dfti_split &data, int64_t step, int64_t distance, int64_t length) {
  line_set set = lines<R>(data.re, step, distance, length);
  set.imaginary = static_cast<char *>(data.im) - static_cast<char *>(data.re);
  return set;
}

struct line_kernel {
  dfti_kernel *run;
  dfti_node *node;
  void *work;
  bool split = false;  // it takes the address of a dfti_split for each array
  bool paired = false; // real lines 2i and 2i + 1 may go as one complex line: all are rows of one array
};

// Memory for a block of lines. It is obtained when the first lines need it and serves all that follow. A few short ones
// have room in the record.
class line_buffer {
public:
  line_buffer() {}
  // Null when there is none.
  char *of_size(int64_t bytes) {
    if (bytes <= int64_t(sizeof few)) return few;
    if (bytes > size) {
      block.reset();
      block = obtain<char>(bytes, 4096);
      size = block ? bytes : 0;
    }
    return block.get();
  }

private:
  work<char> block;
  int64_t size = 0;
  alignas(64) char few[1024];
};

// Transforms `count` lines. `from` and `to` may be the same lines; else no line may lie where a later one is read. The
// first status other than 0 ends it, and the lines that were in the buffer with the failing one aren't written.
int32_t run_lines(line_buffer &buffer, const line_kernel &kernel, int64_t count, const line_set &from,
                  const line_set &to);
inline int32_t run_lines(line_buffer &buffer, const line_kernel &kernel, int64_t count, const line_set &data) {
  return run_lines(buffer, kernel, count, data, data);
}

// The same for consecutive numbers, in pairs. Declines kernels that aren't the node's real ones, and long lines.
int32_t run_paired(const line_kernel &kernel, int64_t count, const line_set &from, const line_set &to);

// Directions in which lines repeat: dimensions, a batch, a thread's share of one. Strides are those of either side.
struct line_axes {
  line_axes() = default;
  line_axes(const line_axes &other) : used(other.used) { std::copy_n(other.axis, used, axis); }

  void add(int64_t count, int64_t from, int64_t to) {
    if (count != 1 && used < most) axis[used++] = {count, from, to};
  }
  void add(int64_t count, int64_t stride) { add(count, stride, stride); }

  struct entry {
    int64_t count, from, to;
  };
  // Lengths of 1 are left out, so more than these would be more lines than there can be.
  static constexpr int most = 64;
  int used = 0;
  entry axis[most];
};

// Transforms the lines at all combinations of the axes; the distances of `from` and `to` don't count. Neighbours are
// taken together, whichever axes they lie on, so the order is free.
int32_t run_grid(line_buffer &buffer, const line_kernel &kernel, const line_axes &axes, const line_set &from,
                 const line_set &to);
inline int32_t run_grid(line_buffer &buffer, const line_kernel &kernel, const line_axes &axes, const line_set &data) {
  return run_grid(buffer, kernel, axes, data, data);
}

} // namespace zelk::dft

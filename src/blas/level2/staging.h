// Vectors with any increment, and how they become contiguous: in place, on the stack, in work memory, or block by
// block.
#pragma once

#include <algorithm>

#include "dense/vectors.h"
#include "frame/text.h"
#include "frame/work.h"

namespace zelk {

// A vector by its first logical element.
template <class T> struct vector_view {
  using element = std::remove_const_t<T>;
  T *first;
  int64_t inc;

  auto &operator[](int64_t i) const { return anywhere(first)[i * inc]; }
  vector_view from(int64_t i) const { return {first + i * inc, inc}; }
  operator vector_view<const T>() const { return {first, inc}; }

  // As many numbers as V holds, from number i on, for the sweep over columns.
  template <class V> ZELK_INLINE V load(int64_t i) const {
    constexpr int count = lanes<V> / parts<element>;
    element part[count];
    for (int k = 0; k < count; ++k) part[k] = (*this)[i / parts<element> + k];
    return zelk::load<V>(part);
  }
};

// A caller's vector of n elements.
template <class T> vector_view<T> vector_of(int64_t n, T *x, int64_t inc) { return {first_element(x, n, inc), inc}; }

template <class T> void copy_in(int64_t n, vector_view<const T> from, T *to) {
  for (int64_t i = 0; i < n; ++i) to[i] = from[i];
}
template <class T> void copy_out(int64_t n, const T *from, vector_view<T> to) {
  for (int64_t i = 0; i < n; ++i) to[i] = from[i];
}

// Elements that find room on the stack; also the length of the blocks when memory is refused.
inline constexpr int64_t block_length = 128;

// Room for a contiguous copy of a vector, or the vector itself if it is contiguous. Null without memory.
template <class T> struct contiguous_room {
  using element = std::remove_const_t<T>;
  element stack[block_length];
  work<element> memory;
  T *data;

  contiguous_room(int64_t n, vector_view<T> v) {
    if (v.inc == 1)
      data = v.first;
    else if (n <= block_length)
      data = stack;
    else
      data = (memory = obtain<element>(n, 64)).get();
  }
  // Copies a strided vector here, and back.
  void fill(int64_t n, vector_view<T> v) {
    if (v.inc != 1) copy_in<element>(n, v, const_cast<element *>(data));
  }
  void put_back(int64_t n, vector_view<T> v) {
    if (v.inc != 1) copy_out(n, data, v);
  }
};

// Calls work(i, count, elements) with elements i to i + count - 1 of v in a row: with all at once, or in blocks when
// there is no memory for a copy. A vector that isn't const is written back.
template <class T, class Work> void by_contiguous_parts(int64_t n, vector_view<T> v, const Work &work) {
  using element = std::remove_const_t<T>;
  if (v.inc == 1) {
    work(0, n, v.first);
    return;
  }
  contiguous_room<T> room(n, v);
  const int64_t length = room.data ? n : block_length;
  if (!room.data) room.data = room.stack;
  for (int64_t i = 0; i < n; i += length) {
    const int64_t count = std::min(n - i, length);
    room.fill(count, v.from(i));
    work(i, count, room.data);
    if constexpr (std::is_same_v<T, element>) room.put_back(count, v.from(i));
  }
}

// ---- letters ----

enum class transposition { none, transposed, conjugated };
template <class T> transposition transposition_of(char trans) {
  if (is_letter(trans, 'N')) return transposition::none;
  return is_complex<T> && is_letter(trans, 'C') ? transposition::conjugated : transposition::transposed;
}

} // namespace zelk

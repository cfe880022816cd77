// What the entry points share: letters, lines, sizes. Below them every matrix is a number of lines of consecutive
// elements, whatever its storage order.
#pragma once

#include "dense/copies.h"
#include "rounding/scaling.h"
#include "zelk_avx2/trans.h"

namespace zelk::trans {

// What a letter says about an operand with elements of type T.
struct operation {
  bool known = true, transposes = false, conjugates = false;

  template <class T> static operation of(char letter) {
    switch (letter) {
    case 'N':
    case 'n':
      return {};
    case 'R':
    case 'r':
      return {.conjugates = is_complex<T>};
    case 'T':
    case 't':
      return {.transposes = true};
    case 'C':
    case 'c':
      return {.transposes = true, .conjugates = is_complex<T>};
    default:
      return {.known = false};
    }
  }
};

inline bool by_columns(char ordering) { return ordering == 'C' || ordering == 'c'; }
inline bool by_rows(char ordering) { return ordering == 'R' || ordering == 'r'; }

// The lines of a matrix. Whoever cares for unknown orderings asks before; here they mean rows.
struct extent {
  int64_t lines, length;
  extent(char ordering, size_t rows, size_t cols)
      : lines(by_columns(ordering) ? cols : rows), length(by_columns(ordering) ? rows : cols) {}
};

// Work on this many elements, and more than `bytes`, goes to the core library's threads.
template <class T> bool worth_sharing(size_t rows, size_t cols, size_t bytes) {
  return rows > 16 && cols > 16 && rows * cols * sizeof(T) > bytes;
}

// What a copy does to its elements: alpha·x, or alpha·conj(x).
template <class T, bool conjugates = false, bool fused = true> struct scaled {
  T alpha;
  template <class V> ZELK_INLINE V operator()(V x) const { return scaled_entry<conjugates>(alpha, x, fused); }
};

// The square matrix a := alpha * op(a), for an operation that transposes.
template <class T> void imatcopy_square_t(bool conjugates, int64_t n, T alpha, T *a, int64_t lda);

} // namespace zelk::trans

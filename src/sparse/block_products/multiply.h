// Products of two square blocks, C := A·B and C += A·B, in the orders of summation that the kernels for sparse results
// are bound to. They depend on the block size, on how the blocks are stored, and on the product that wants them.
#pragma once

#include <cstdint>

namespace zelk {

enum class block_use {
  product,        // A·B
  transposed,     // A·Aᵀ
  middle,         // the first product of A·B·Aᵀ
  middle_at_last, // and the second one
};

// What the order of a block's sums depends on.
struct block_case {
  block_use use;
  bool a_by_columns, b_by_columns, c_by_columns; // how the blocks are stored
  bool values_alone;                             // C's structure is there
  bool wide_index;
};

struct block_shape {
  int64_t size;
  bool c_by_columns;
};

// `fresh` blocks are written whatever they held.
template <class T> using block_function = void(const T *a, const T *b, T *c, const block_shape &shape, bool fresh);

template <class T> struct block_functions {
  block_function<T> *first; // for the blocks that the first one of a row of A makes
  block_function<T> *fresh; // for others that are new
  block_function<T> *there; // for blocks that are added to
};

template <class T> block_functions<T> find_block_functions(const block_case &which, int64_t size);
// Those for blocks of size 2 and 3.
template <class T, int size> block_functions<T> find_small_functions(const block_case &which);

// Blocks as entries of the walks through sparse rows.
template <class T> struct block_entries {
  block_functions<T> multiply;
  block_shape shape;
  const T *left, *right;
  T *to;

  block_entries(const block_case &which, int64_t size, const T *left, const T *right, T *to)
      : multiply(find_block_functions<T>(which, size)), shape{size, which.c_by_columns}, left(left), right(right),
        to(to) {}

  int64_t place(int64_t position) const { return position * shape.size * shape.size; }
  const T *take(int64_t p) const { return left + place(p); }
  void put_first(int64_t at, const T *a, int64_t q) const {
    multiply.first(a, right + place(q), to + place(at), shape, true);
  }
  void put(int64_t at, const T *a, int64_t q) const {
    multiply.fresh(a, right + place(q), to + place(at), shape, true);
  }
  void add(int64_t at, const T *a, int64_t q) const {
    multiply.there(a, right + place(q), to + place(at), shape, false);
  }
  block_entries from(int64_t start) const {
    block_entries moved = *this;
    moved.to += place(start);
    return moved;
  }
};

} // namespace zelk

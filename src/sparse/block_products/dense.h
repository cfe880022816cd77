// A product of two square blocks, added to a dense matrix.
#pragma once

#include "simd/element.h"

namespace zelk {

template <class T> struct dense_place {
  T *at;
  int64_t ld;
  bool by_columns;
};

struct dense_case {
  int64_t size;
  bool a_by_columns, b_by_columns;
  bool eights;  // of columns have an order of their own, by rows also for complex numbers
  bool grouped; // the blocks of a row of B that come in groups are added in another order than the rest
};

// C += alpha·A·B
template <class T>
void add_block_product(const T *a, const T *b, const dense_place<T> &c, T alpha, const dense_case &how);

} // namespace zelk

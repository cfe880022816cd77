// Several columns of a dense matrix in the lanes of a register: a sparse matrix's entry then meets them all at once,
// and no column knows of the others.
#pragma once

#include "dense/layout.h"
#include "simd/element_register.h"

namespace zelk {

// The columns first to last - 1 of a matrix whose element (0, 0) lies at `at`. Rows may count from any base.
template <class T, layout order> struct dense_columns {
  using element_type = std::remove_const_t<T>;
  T *at;
  int64_t ld, first = 0, last = 0;

  ZELK_INLINE T *element(int64_t row, int64_t column) const {
    return order == layout::row_major ? at + row * ld + column : at + column * ld + row;
  }
  // The matrix from a column on.
  ZELK_INLINE dense_columns<const element_type, order> from(int64_t column) const { return {element(0, column), ld}; }

  // A row's elements in as many columns as V holds, from `column` on.
  template <class V> ZELK_INLINE V load_row(int64_t row, int64_t column) const {
    T *const p = element(row, column);
    if constexpr (order == layout::row_major || sizeof(V) == sizeof(T))
      return load<V>(p);
    else
      return from_elements<V, element_type>(
          [=, this](int i) { return load<element_register<element_type>>(p + i * ld); });
  }
  template <class V> ZELK_INLINE void store_row(int64_t row, int64_t column, V v) const {
    T *const p = element(row, column);
    if constexpr (order == layout::row_major || sizeof(V) == sizeof(T))
      store(p, v);
    else
      scatter(v, [=, this](int i) { return p + i * ld; });
  }

  // work(V{}, column) for all columns, as many at once as V holds. Those of column-major matrices come one by one
  // unless they are to be gathered: that pays where every column's walk would cost as much as a gathered load.
  template <bool gathers = order == layout::row_major, class Work>
  ZELK_INLINE void for_columns(const Work &work) const {
    if constexpr (gathers)
      each_register<element_type>(first, last, work);
    else
      for (int64_t c = first; c < last; ++c) work(element_register<element_type>{}, c);
  }

  // The elements of a register to place(0), place(1) ... Complex ones move as a whole: single ones like doubles.
  template <class V, class Place> static ZELK_INLINE void scatter(V v, const Place &place) {
    if constexpr (sizeof(T) == 16) {
      store(place(0), low_half(v));
      store(place(1), high_half(v));
    } else {
      using number = std::conditional_t<sizeof(T) == 8, double, float>;
      const auto numbers = reg<number>(v);
#pragma GCC unroll 8
      for (int i = 0; i < lanes<reg<number>>; ++i) store(place(i), number(numbers[i]));
    }
  }
};

} // namespace zelk

// The products of a row's entries with a vector, or with several columns of a dense matrix, restricted to a part of the
// matrix, as terms of a row_sum.
#pragma once

#include "dense/columns.h"
#include "rounding/row_sum.h"
#include "rounding/steps.h"
#include "storage/csr.h"
#include "storage/parts.h"

namespace zelk::ZELK_WIDTH {

namespace detail {
// Read in place of elements that don't belong to a sum.
alignas(16) inline constexpr double nothing[2] = {};

// Lanes share a diagonal, or have one each.
ZELK_INLINE index_t diagonal_of(index_t all, int) { return all; }
ZELK_INLINE index_t diagonal_of(const index_t *each, int lane) { return each[lane]; }
} // namespace detail

// The elements that lie at place(0), place(1) ... in a register.
template <class V, class T, class Place> ZELK_INLINE V collect(const Place &place) {
  return from_elements<V, T>([&](int i) { return load<element_register<T>>(place(i)); });
}

// x[columns[0]], x[columns[1]] ... Single loads: gather instructions are slower on many processors. Outside the part x
// isn't touched, since it may end there, and zeros come instead.
template <part which, class V, class T, class Diagonal>
ZELK_INLINE V gather(const unaligned<T> *x, const unaligned<index_t> *columns, Diagonal diagonal) {
  auto place = [=](int lane) {
    index_t column;
    if constexpr (wide_index) {
      column = columns[lane];
    } else { // a load for two
      const int64_t pair = load<int64_t>(columns + lane / 2 * 2);
      column = lane % 2 ? pair >> 32 : pair;
    }
    const void *from = x + column;
    if constexpr (which != part::all) {
      if (!lies_in<which>(column, detail::diagonal_of(diagonal, lane))) from = detail::nothing;
    }
    return from;
  };
  return collect<V, T>(place);
}

// Whether test(read) is true for all of some columns, a register at a time: read(k) gives those k places further on.
template <class Test>
ZELK_INLINE bool true_for_all(const unaligned<index_t> *columns, int64_t count, const Test &test) {
  using I = reg<index_t>;
  constexpr int w = lanes<I>;
  I wrong{};
  int64_t p = 0;
  for (; p <= count - w; p += w) wrong |= ~I(test([=](int k) { return load<I>(columns + p + k); }));
  if (p < count)
    wrong |=
        ~I(test([=](int k) { return load_part<I>(columns + p + k, count - p); })) & I(lane_mask<index_t>(count - p));
  return _mm256_testz_si256(__m256i(wrong), __m256i(wrong));
}

// Whether a row's columns ascend, so that none comes twice.
template <class T> ZELK_INLINE bool ascends(const csr_row<T> &row) {
  return true_for_all(row.columns + row.begin, row.end - row.begin - 1, [](auto read) { return read(0) < read(1); });
}

// Whether all of a row's entries lie in a part of the matrix: then nobody has to ask for each.
template <part which, class T> ZELK_INLINE bool all_lie_in(const csr_row<T> &row, index_t diagonal) {
  if constexpr (which == part::all)
    return true;
  else
    return true_for_all(row.columns + row.begin, row.end - row.begin,
                        [=](auto read) { return lies_in<which>(read(0), reg<index_t>{} + diagonal); });
}

// Values times elements of x. `x` points to the element of stored column 0, `diagonal` is the row's own column as it
// would be stored.
template <class T, part which, class Step = plain_step> struct row_terms {
  using S = element_register<T>;
  static constexpr bool packed = true;
  csr_row<T> row;
  const unaligned<T> *x;
  index_t diagonal;

  template <bool rounded, class V> ZELK_INLINE void add(V &sum, int64_t i) const {
    if constexpr (sizeof(V) == sizeof(S)) {
      const index_t column = row.columns[i];
      if (which != part::all && !lies_in<which>(column, diagonal)) return;
      sum = Step::template add<T, rounded>(sum, load<V>(row.values + i), load<V>(x + column));
    } else {
      const V a = load<V>(row.values + i), b = gather<which, V>(x, row.columns + i, diagonal);
      if constexpr (which == part::all) {
        sum = Step::template add<T, rounded>(sum, a, b);
      } else { // an infinity that isn't used must not meet the zeros: that would raise a flag
        const auto inside = lanes_in<which, V, T>(row.columns + i, diagonal);
        sum = inside ? Step::template add<T, rounded>(sum, inside ? a : V{}, b) : sum;
      }
    }
  }
};

// Values times rows of a dense matrix: V has a sum for each of as many columns as it holds elements of T, from the
// first column of `x` on. x.at points to the row of stored column 0.
template <class V, part which, class T, layout order, class Step = plain_step> struct column_terms {
  using S = V;
  static constexpr bool packed = false;
  csr_row<T> row;
  dense_columns<const T, order> x;
  index_t diagonal;

  template <bool rounded> ZELK_INLINE void add(V &sum, int64_t i) const {
    const index_t column = row.columns[i];
    if (which != part::all && !lies_in<which>(column, diagonal)) return;
    sum = Step::template add<T, rounded>(sum, broadcast_element<V>(row.value(i)), x.template load_row<V>(column, 0));
  }
};

} // namespace zelk::ZELK_WIDTH

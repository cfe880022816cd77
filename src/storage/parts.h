// Parts of a matrix: which of a row's entries a kernel uses.
#pragma once

#include "simd/reg.h"
#include "simd/width.h"
#include "storage/member.h"

namespace zelk {

// A part of a matrix, by an entry's column and the column of its row's diagonal.
enum class part { all, lower, below, upper, above, diagonal, off_diagonal };

template <part which, class I> ZELK_INLINE auto lies_in(I column, I diagonal) {
  if constexpr (which == part::lower)
    return column <= diagonal;
  else if constexpr (which == part::below)
    return column < diagonal;
  else if constexpr (which == part::upper)
    return column >= diagonal;
  else if constexpr (which == part::above)
    return column > diagonal;
  else if constexpr (which == part::off_diagonal)
    return column != diagonal;
  else
    return column == diagonal;
}

// The entries strictly inside the triangle that a kernel uses.
constexpr part strict_part(member m) { return m.is_lower() ? part::below : part::above; }
// The entries that a triangular kernel reads: the diagonal as well, unless it is taken as ones.
constexpr part read_part(member m) { return m.is_unit() ? strict_part(m) : m.is_lower() ? part::lower : part::upper; }

} // namespace zelk

namespace zelk::ZELK_WIDTH {

// A part of each row that ends or begins at its diagonal, chosen at run time: a comparison serves both triangles.
struct diagonal_side {
  index_t turn, limit;
  ZELK_INLINE bool has(index_t column, index_t own) const { return ((column - own) ^ turn) >= limit; }
};

// What a triangle leaves out, its stored diagonal included if it is taken as ones.
constexpr diagonal_side outside(bool is_lower, bool is_unit) {
  return {is_lower ? 0 : -1, index_t(is_lower) - is_unit};
}

// Words of R's length for some stored columns, one each, set where a column lies in the part. own(indices{}, lane)
// gives the columns of their rows' diagonals, for as many lanes as `indices` has, from a lane on.
template <part which, class R, int count, class Own>
ZELK_INLINE auto words_where(const unaligned<index_t> *columns, const Own &own) {
  if constexpr (count * sizeof(index_t) > 32) { // the compiler would compare one by one
    using half = reg<index_t, count / 2>;
    using words = reg<int32_t, count>;
    const auto low = lies_in<which>(load<half>(columns), own(half{}, 0));
    const auto high = lies_in<which>(load<half>(columns + count / 2), own(half{}, count / 2));
    return __builtin_shufflevector(words(low), words(high), 0, 2, 4, 6, 8, 10, 12, 14);
  } else {
    using indices = reg<index_t, count>;
    return __builtin_convertvector(lies_in<which>(load<indices>(columns), own(indices{}, 0)), words_of<reg<R, count>>);
  }
}

// Lanes of V set where the stored columns lie in the part, one column an element of T.
template <part which, class V, class T = lane_type<V>>
ZELK_INLINE auto lanes_in(const unaligned<index_t> *columns, index_t diagonal) {
  const auto words =
      words_where<which, lane_type<V>, lanes<V> / parts<T>>(columns, [=](auto none, int) { return none + diagonal; });
  if constexpr (is_complex<T>)
    return alternate(words, words);
  else
    return words;
}

} // namespace zelk::ZELK_WIDTH

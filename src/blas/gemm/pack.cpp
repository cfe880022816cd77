/*
 * Copies a block of an operand into strips for the micro-kernel, and applies conjugation and a
 * scale on the way. gemm_pack decides once whether real products are needed, then lets for_strips
 * cut the extent and hands each strip to one of two loops. Which loop is fixed at compile time by
 * how the elements of one depth lie in memory. Both write the same layout, so the reader of a
 * panel needn't know where it came from.
 */
#include "blas/gemm/pack.h"

#include "simd/transpose.h"

namespace zelk {

namespace {

// What happens to every element on its way. Factors of 1 and -1 only touch sign bits, so that the elements keep all
// others; conjugation, too, is a sign.
template <class T> struct treatment {
  T scale;
  bool multiplies;
  real_of<T> sign_re, sign_im; // negative: flipped, before the product

  treatment(const T &scale, bool conjugates) : scale(scale) {
    // The two signs combine: for a scale of -1 with conjugation, the real part is flipped and the
    // imaginary one, flipped twice, stays. For a scale of 2 only the conjugation is a sign, and
    // the product follows it.
    const bool negates = equals(scale, -1);
    multiplies = !negates && !equals(scale, 1);
    sign_re = negates ? -1 : 1;
    sign_im = negates != conjugates ? -1 : 1;
  }
  template <bool multiplying, class V> ZELK_INLINE V apply(V x) const {
    // Complex elements pass through here even when they are multiplied, because they may need
    // conjugation first. A real element that is multiplied has a sign of 1, so its flip is left
    // out.
    if constexpr (is_complex<T>)
      x = flip_signs(x, broadcast_pair<V>(sign_re, sign_im));
    else if constexpr (!multiplying)
      x = flip_signs(x, broadcast<V>(sign_re));
    return multiplying ? rounded_product<T>(x, scale) : x;
  }
};

} // namespace

// One strip whose elements lie side by side.
template <class T, int width, bool multiplies>
static void pack_side_by_side(int64_t depth, const T *from, int64_t ld, const treatment<T> &change, T *to) {
  // Registers have 32 bytes, so a strip of 16 floats takes two loads of 8 and one of 4 floats a
  // single shorter load. The width must be a multiple of n, or the last store would run into the
  // next depth.
  constexpr int full = 32 / sizeof(T), n = width < full ? width : full;
  using V = elements<T, n>;
  for (; depth > 0; --depth, from += ld, to += width) {
#pragma GCC unroll 4
    for (int i = 0; i < width; i += n) store(to + i, change.template apply<multiplies>(load<V>(from + i)));
  }
}

// One strip whose elements lie a column apart: square tiles, transposed in registers.
template <class T, int width, bool multiplies>
static void pack_a_column_apart(int64_t depth, const T *from, int64_t ld, const treatment<T> &change, T *to) {
  constexpr int full = 32 / sizeof(T), n = width < full ? width : full;
  int64_t p = 0;
  if constexpr (n > 1) {
    using V = elements<T, n>;
    // Only whole tiles of n depths are transposed. With n = 8 and a depth of 10, the last two go
    // through the loop over single elements, as reading a full register there would pass the end
    // of the block.
    for (; depth - p >= n; p += n) {
#pragma GCC unroll 4
      for (int i = 0; i < width; i += n) {
        V tile[n];
#pragma GCC unroll 8
        for (int j = 0; j < n; ++j) __builtin_prefetch(from + p + (i + j + width) * ld); // for the next strip
#pragma GCC unroll 8
        // Before the transposition tile[j] has n depths of column i + j; afterwards it has depth p
        // + j of n neighbouring columns, which is what a strip stores side by side.
        for (int j = 0; j < n; ++j) tile[j] = change.template apply<multiplies>(load<V>(from + p + (i + j) * ld));
        transpose<parts<T>>(tile);
#pragma GCC unroll 8
        for (int j = 0; j < n; ++j) store(to + (p + j) * width + i, tile[j]);
      }
    }
  }
  for (; p < depth; ++p) {
    for (int i = 0; i < width; ++i)
      store(to + p * width + i, change.template apply<multiplies>(load<elements<T, 1>>(from + p + i * ld)));
  }
}

template <class T, lie how, int unit>
void gemm_pack(int64_t depth, int64_t extent, const T *from, int64_t ld, const T &scale, bool conjugates, T *to) {
  const treatment<T> change(scale, conjugates);
  const auto pack = [&]<bool multiplies>(std::bool_constant<multiplies>) {
    // Strips differ in width, but all have the same depth, so the one at `start` begins at start *
    // depth in both cases. Only the step through the source differs: by elements or by whole
    // columns.
    for_strips<unit>(extent, [&](int64_t start, auto width) {
      if constexpr (how == lie::side_by_side)
        pack_side_by_side<T, width, multiplies>(depth, from + start, ld, change, to + start * depth);
      else
        pack_a_column_apart<T, width, multiplies>(depth, from + start * ld, ld, change, to + start * depth);
    });
  };
  if (change.multiplies)
    pack(std::true_type{});
  else
    pack(std::false_type{});
}

#define PACK(T, how, unit)                                                                                             \
  template void gemm_pack<T, lie::how, gemm_tile<T>::unit>(int64_t, int64_t, const T *, int64_t, const T &, bool, T *);
#define PACKS(T)                                                                                                       \
  PACK(T, side_by_side, rows)                                                                                          \
  PACK(T, side_by_side, cols)                                                                                          \
  PACK(T, a_column_apart, rows)                                                                                        \
  PACK(T, a_column_apart, cols)
PACKS(float)
PACKS(double)
PACKS(zelk_complex_float)
PACKS(zelk_complex_double)

} // namespace zelk

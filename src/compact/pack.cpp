// Ordinary matrices into groups and back. A complex matrix moves as a real one with twice as many numbers a line.
#include "compact/group.h"
#include "simd/transpose.h"

namespace zelk {

struct lines_of_matrix {
  int64_t count, length, ld, ld_packed; // numbers, or positions of W numbers
};

// One line of numbers, from or to the matrices of some lanes: as many numbers at a time as 16 bytes hold.
template <bool packs, class V, class R>
static void move_line(int64_t length, R *const *matrices, int64_t offset, R *packed, int64_t width) {
  // side is 4 floats or 2 doubles; a register holds one or two such halves, each for side
  // matrices.
  constexpr int side = 16 / sizeof(R), halves = lanes<V> / side;
  using half = reg<R, side>;
  R *at[lanes<V>];
  for (int l = 0; l < lanes<V>; ++l) at[l] = matrices[l] + offset;
  // Turns side numbers of each matrix into side registers, or back. With 8 floats a register,
  // tile[0] starts as numbers i to i + 3 of matrices 0 and 4 and ends as number i of matrices 0 to
  // 7.
  const auto move = [&](int64_t i) __attribute__((always_inline)) {
    V tile[side];
    R *to = packed + i * width;
    if constexpr (packs) {
#pragma GCC unroll 4
      for (int l = 0; l < side; ++l) {
        if constexpr (halves == 2)
          tile[l] = join(load<half>(at[l] + i), load<half>(at[l + side] + i));
        else
          tile[l] = load<half>(at[l] + i);
      }
      transpose_in_halves(tile);
#pragma GCC unroll 4
      // The step is width, not the lanes of V: a group wider than a register is filled slice by
      // slice.
      for (int l = 0; l < side; ++l) store(to + l * width, tile[l]);
    } else {
#pragma GCC unroll 4
      for (int l = 0; l < side; ++l) tile[l] = load<V>(to + l * width);
      // The transposition undoes itself, so the same call serves both ways.
      transpose_in_halves(tile);
#pragma GCC unroll 4
      for (int l = 0; l < side; ++l) {
        if constexpr (halves == 2)
          store(at[l] + i, low_half(tile[l]));
        else
          store(at[l] + i, tile[l]);
      }
      // The upper halves follow all the lower ones, so a matrix that occurs twice keeps the number
      // of its highest lane, as in move_singly.
      if constexpr (halves == 2) {
#pragma GCC unroll 4
        for (int l = 0; l < side; ++l) store(at[l + side] + i, high_half(tile[l]));
      }
    }
  };
  int64_t i = 0;
  for (; i + side <= length; i += side) move(i);
  if (i == length) return;
  // For length 7 and side 4, move(0) and move(3) both carry number 3, with the same value. Lines
  // shorter than side go number by number instead.
  if (length >= side) return move(length - side); // some numbers once more
  for (; i < length; ++i) {
    for (int l = 0; l < lanes<V>; ++l) {
      if constexpr (packs)
        anywhere(packed)[i * width + l] = anywhere(at[l])[i];
      else
        anywhere(at[l])[i] = anywhere(packed)[i * width + l];
    }
  }
}

// Whether no line of a matrix overlaps the same line of another one. A matrix may occur several times.
template <class R> static bool lines_apart(int count, R *const *matrices, int64_t length) {
  const int64_t bytes = length * sizeof(R);
  const auto place = [&](int l) { return reinterpret_cast<intptr_t>(matrices[l]); };
  bool ascend = true;
  for (int l = 1; l < count; ++l) ascend = ascend && place(l) - place(l - 1) >= bytes;
  if (ascend) return true;
  for (int l = 1; l < count; ++l) {
    for (int other = 0; other < l; ++other) {
      const int64_t apart = std::abs(place(l) - place(other));
      // The same line lies at the same offset in every matrix, so the starts decide. With lines of
      // 32 bytes, starts 16 bytes apart overlap; a distance of 32 is enough, and 0 is the same
      // matrix again.
      if (apart != 0 && apart < bytes) return false;
    }
  }
  return true;
}

// The last group, or one whose matrices overlap: number by number.
template <class T, bool packs, class R> static void move_singly(bool by_columns, bool by_rows_first, int64_t rows,
                                                                int64_t columns, int count, R *const *matrices,
                                                                int64_t lda, R *packed, int64_t ld_packed, int width) {
  const int64_t outer = by_rows_first ? rows : columns, inner = by_rows_first ? columns : rows;
  for (int64_t x = 0; x < outer; ++x) {
    for (int64_t y = 0; y < inner; ++y) {
      const int64_t i = by_rows_first ? x : y, j = by_rows_first ? y : x;
      // The layout fixes where an element lies, by_rows_first just the order of the visits, which
      // matters when matrices overlap and the last write stays.
      const int64_t line = by_columns ? j : i, place = by_columns ? i : j;
      for (int part = 0; part < parts<T>; ++part) {
        const auto group = anywhere(packed) + ((line * ld_packed + place) * parts<T> + part) * width;
        const int64_t offset = (line * lda + place) * parts<T> + part;
        for (int l = 0; l < count; ++l) {
          if constexpr (packs)
            group[l] = anywhere(matrices[l])[offset];
          else
            anywhere(matrices[l])[offset] = group[l];
        }
        // Spare lanes of the last group get the identity matrix, so that factoring them without
        // exchanges meets pivots of 1. Unpacking skips them.
        for (int l = count; packs && l < width; ++l) group[l] = R(i == j && part == 0);
      }
    }
  }
}

template <class T, bool packs> static void move(int32_t layout, int64_t rows, int64_t columns, T *const *matrices_at,
                                                int64_t lda, const real_of<T> *packed_at, int64_t ld_packed,
                                                int32_t format, int64_t matrix_count) {
  using R = real_of<T>;
  if (rows < 1 || columns < 1) return;
  const bool by_columns = layout == ZELK_COMPACT_COLUMNS;
  R *const *matrices = reinterpret_cast<R *const *>(matrices_at);
  R *packed = const_cast<R *>(packed_at);
  const int64_t size = ld_packed * (by_columns ? columns : rows) * parts<T>;
  lines_of_matrix x = {by_columns ? columns : rows, (by_columns ? rows : columns) * parts<T>, lda * parts<T>,
                       ld_packed * parts<T>};
  // Lines without gaps on both sides become one: 4 complex columns of 3 rows make a line of 24
  // numbers. lines_apart then compares whole matrices.
  if (x.length == x.ld && x.length == x.ld_packed) x = {1, x.length * x.count, 0, 0};
  with_format(format, [&]<int bits>() {
    using shape = compact<R, bits>;
    constexpr int width = shape::width;
    // Any format but the three with a size in bits moves nothing.
    if constexpr (bits != 0) {
      for (; matrix_count >= width; matrix_count -= width, matrices += width, packed += size * width) {
        // Only unpacking writes to the matrices, so only there can their overlap matter. Going
        // along the lines keeps the order in which the fast way takes them.
        if (!packs && !lines_apart(width, matrices, x.length)) {
          move_singly<T, packs>(by_columns, !by_columns, rows, columns, width, matrices, lda, packed, ld_packed, width);
          continue;
        }
        for (int64_t line = 0; line < x.count; ++line) {
          for (int lane = 0; lane < width; lane += shape::lanes)
            move_line<packs, typename shape::V>(x.length, matrices + lane, line * x.ld,
                                                packed + line * x.ld_packed * width + lane, width);
        }
      }
      // Of 10 matrices with width 4, two are left here, and packing fills lanes 2 and 3 of their
      // group.
      if (matrix_count > 0)
        move_singly<T, packs>(by_columns, true, rows, columns, int(matrix_count), matrices, lda, packed, ld_packed,
                              width);
    }
  });
}

} // namespace zelk

// Packing only reads the matrices, so no write follows from dropping their const.
#define PACK(letter, T, R)                                                                                             \
  void zelk_blas_avx2_x##letter##gepack_compact ZELK_GEPACK_COMPACT_ARGS(T, R) {                                       \
    zelk::move<T, true>(layout, rows, columns, const_cast<T *const *>(matrices), lda, packed, ld_packed, format,       \
                        matrix_count);                                                                                 \
  }                                                                                                                    \
  void zelk_blas_avx2_x##letter##geunpack_compact ZELK_GEUNPACK_COMPACT_ARGS(T, R) {                                   \
    zelk::move<T, false>(layout, rows, columns, matrices, lda, packed, ld_packed, format, matrix_count);               \
  }
PACK(s, float, float)
PACK(d, double, double)
PACK(c, zelk_complex_float, float)
PACK(z, zelk_complex_double, double)

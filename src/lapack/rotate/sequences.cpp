// Sequences of rotations from the left. Columns take all of them in one pass, side by side: the elements that the next
// rotation needs as well stay in registers.
#include "dense/columns.h"
#include "dense/tile.h"
#include "zelk_avx2/lapack_rotations.h"

namespace zelk {

namespace {

enum class pairs { neighbours, with_top, with_bottom };

struct sequence {
  pairs which;
  bool forward;

  // The element that stays is the first of the pair, and the first of the new pair is the one that is complete.
  constexpr bool keeps_first() const { return which == pairs::with_top || (which == pairs::neighbours && forward); }
  constexpr bool completes_first() const {
    return which == pairs::with_bottom || (which == pairs::neighbours && forward);
  }
  // Where rotation k finds its other element, and where it puts the complete one.
  constexpr int reads() const { return keeps_first(); }
  constexpr int writes() const { return which == pairs::neighbours ? !forward : which == pairs::with_top; }
  constexpr bool starts_on_top() const { return keeps_first(); }
  constexpr bool ends_on_top() const { return which == pairs::with_top || (which == pairs::neighbours && !forward); }
};

} // namespace

// One rotation of the element that stays with another one: returns the complete one. `other_rounding` fuses the sine's
// product onto what becomes the second of the pair, not the cosine's.
template <sequence how, class V> ZELK_INLINE V rotate(V &kept, V other, V cosine, V sine, bool other_rounding) {
  const V x = how.keeps_first() ? kept : other, y = how.keeps_first() ? other : kept;
  const V first = fma(cosine, x, sine * y);
  const V second = other_rounding ? fma(-sine, x, cosine * y) : fma(cosine, y, -(sine * x));
  kept = how.completes_first() ? second : first;
  return how.completes_first() ? first : second;
}

// Some columns one element at a time, the first rotations with the other rounding.
template <sequence how, int columns, class T> static void
rotate_columns(int64_t m, const real_of<T> *c, const real_of<T> *s, T *a, int64_t lda, int64_t other_rounding) {
  using V = element_register<T>;
  V kept[columns];
#pragma GCC unroll 4
  for (int j = 0; j < columns; ++j) kept[j] = load<V>(a + j * lda + (how.starts_on_top() ? 0 : m - 1));
  for (int64_t step = 0; step < m - 1; ++step) {
    const int64_t k = how.forward ? step : m - 2 - step;
    const V cosine = broadcast<V>(load<real_of<T>>(c + k)), sine = broadcast<V>(load<real_of<T>>(s + k));
#pragma GCC unroll 4
    for (int j = 0; j < columns; ++j) {
      T *at = a + j * lda + k;
      store(at + how.writes(),
            rotate<how>(kept[j], load<V>(at + how.reads()), cosine, sine, columns == 1 && step < other_rounding));
    }
  }
#pragma GCC unroll 4
  for (int j = 0; j < columns; ++j) store(a + j * lda + (how.ends_on_top() ? 0 : m - 1), kept[j]);
}

// Columns in the lanes of `count` registers. Their rows come and go in square tiles, the last few one by one.
template <sequence how, int count, class T>
static void rotate_tiles(int64_t m, const real_of<T> *c, const real_of<T> *s, T *a, int64_t lda) {
  using V = reg<real_of<T>>;
  constexpr int w = tile_width<T>;
  const dense_columns<T, layout::column_major> matrix{a, lda};
  const auto turn = [=](V &kept, V other, int64_t k) {
    return rotate<how>(kept, other, broadcast<V>(load<real_of<T>>(c + k)), broadcast<V>(load<real_of<T>>(s + k)),
                       false);
  };
  V kept[count];
#pragma GCC unroll 4
  for (int q = 0; q < count; ++q) kept[q] = matrix.template load_row<V>(how.starts_on_top() ? 0 : m - 1, q * w);
  int64_t step = 0;
  for (; m - 1 - step >= w; step += w) {
    const int64_t k = how.forward ? step : m - 1 - w - step;
#pragma GCC unroll 4
    for (int q = 0; q < count; ++q) {
      tile<T, w> t = load_across(matrix.element(k + how.reads(), q * w), lda * sizeof(T));
#pragma GCC unroll 8
      for (int i = 0; i < w; ++i) {
        const int row = how.forward ? i : w - 1 - i;
        t.row[row] = turn(kept[q], t.row[row], k + row);
      }
      store_across(matrix.element(k + how.writes(), q * w), lda * sizeof(T), t);
    }
  }
  for (; step < m - 1; ++step) {
    const int64_t k = how.forward ? step : m - 2 - step;
#pragma GCC unroll 4
    for (int q = 0; q < count; ++q)
      matrix.store_row(k + how.writes(), q * w, turn(kept[q], matrix.template load_row<V>(k + how.reads(), q * w), k));
  }
#pragma GCC unroll 4
  for (int q = 0; q < count; ++q) matrix.store_row(how.ends_on_top() ? 0 : m - 1, q * w, kept[q]);
}

template <sequence how, class T> static void rotate ZELK_LASR_ARGS(real_of<T>, T) {
  if (*m < 2 || *n < 1) return;
  const bool differs = !is_complex<T> && how.which == pairs::neighbours && how.forward;
  // More than 16 columns side by side are more than memory delivers well.
  constexpr int w = tile_width<T>, count = w == 8 ? 2 : 4;
  int64_t j = 0;
  for (; *n - j >= count * w; j += count * w) rotate_tiles<how, count>(*m, c, s, a + j * *lda, *lda);
  for (; *n - j >= w; j += w) rotate_tiles<how, 1>(*m, c, s, a + j * *lda, *lda);
  if constexpr (w > 4)
    for (; *n - j >= 4; j += 4) rotate_columns<how, 4>(*m, c, s, a + j * *lda, *lda, 0);
  for (; j < *n; ++j) rotate_columns<how, 1>(*m, c, s, a + j * *lda, *lda, differs ? (*m - 1) / 4 * 4 : 0);
}

} // namespace zelk

#define DEFINE(R, T, t, name, ...)                                                                                     \
  void zelk_lapack_ps_avx2_##t##lasr_l##name ZELK_LASR_ARGS(R, T) {                                                    \
    zelk::rotate<zelk::sequence{__VA_ARGS__}, T>(m, n, c, s, a, lda);                                                  \
  }
#define DEFINE_ALL(R, T, t)                                                                                            \
  DEFINE(R, T, t, vf, zelk::pairs::neighbours, true)                                                                   \
  DEFINE(R, T, t, vb, zelk::pairs::neighbours, false)                                                                  \
  DEFINE(R, T, t, tf, zelk::pairs::with_top, true)                                                                     \
  DEFINE(R, T, t, tb, zelk::pairs::with_top, false)                                                                    \
  DEFINE(R, T, t, bf, zelk::pairs::with_bottom, true)                                                                  \
  DEFINE(R, T, t, bb, zelk::pairs::with_bottom, false)
DEFINE_ALL(float, float, s)
DEFINE_ALL(double, double, d)
DEFINE_ALL(float, zelk_complex_float, c)
DEFINE_ALL(double, zelk_complex_double, z)

// Sequences of rotations from the left. A column takes all of them in one pass: the element that the next rotation
// needs as well stays in a register.
#include "rounding/products.h"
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

// `other_rounding` rotations of real neighbours, forward, fuse the sine's product onto what stays, not the cosine's.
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
      const V other = load<V>(at + how.reads());
      const V x = how.keeps_first() ? kept[j] : other, y = how.keeps_first() ? other : kept[j];
      const V first = fma(cosine, x, sine * y);
      const V second = columns == 1 && step < other_rounding ? fma(-sine, x, cosine * y) : fma(cosine, y, -(sine * x));
      store(at + how.writes(), how.completes_first() ? first : second);
      kept[j] = how.completes_first() ? second : first;
    }
  }
#pragma GCC unroll 4
  for (int j = 0; j < columns; ++j) store(a + j * lda + (how.ends_on_top() ? 0 : m - 1), kept[j]);
}

template <sequence how, class T> static void rotate ZELK_LASR_ARGS(real_of<T>, T) {
  if (*m < 2 || *n < 1) return;
  const bool differs = !is_complex<T> && how.which == pairs::neighbours && how.forward;
  int64_t j = 0;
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

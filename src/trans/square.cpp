// Square matrices transposed in place: every tile changes places with its mirror image.
#include "core/zelk_core.h"
#include "trans/trans.h"

namespace zelk::trans {

// A block is a cache line wide: two tiles by two.
template <class T> static constexpr int64_t block = 64 / sizeof(T);

template <class T> static ZELK_INLINE T *place(T *a, int64_t lda, int64_t line, int64_t position) {
  return a + line * lda + position;
}

template <class T, class F>
static ZELK_INLINE void exchange_tiles(T *a, int64_t lda, int64_t line, int64_t position, const F &f) {
  constexpr int w = tile_width<T>;
  T *const one = place(a, lda, line, position), *const other = place(a, lda, position, line);
  const tile<T, w> first = load_across(one, lda);
  if (one != other) {
    const tile<T, w> second = load_across(other, lda);
    detail::store_tile<false, w>(matrix<T>{one, lda}, f, second);
  }
  detail::store_tile<false, w>(matrix<T>{other, lda}, f, first);
}

// The block in block line I and column J, and its mirror image.
template <class T, class F>
static ZELK_INLINE void exchange_blocks(T *a, int64_t lda, int64_t i, int64_t j, const F f) {
  constexpr int w = tile_width<T>;
  const int64_t line = i * block<T>, position = j * block<T>;
  exchange_tiles(a, lda, line, position, f);
  if (i != j) exchange_tiles(a, lda, line + w, position, f);
  exchange_tiles(a, lda, line + w, position + w, f);
  exchange_tiles(a, lda, line, position + w, f);
}

// Asks for `height` blocks of a column, and for their mirror images.
template <class T>
static ZELK_INLINE void fetch_blocks(T *a, int64_t lda, int64_t row, int64_t column, int64_t height) {
  for (int64_t i = 0; i < height * block<T>; ++i)
    _mm_prefetch(place(a, lda, row * block<T> + i, column * block<T>), _MM_HINT_T1);
  for (int64_t i = 0; i < block<T>; ++i) {
    for (int64_t j = 0; j < height; ++j)
      _mm_prefetch(place(a, lda, column * block<T> + i, (row + j) * block<T>), _MM_HINT_T1);
  }
}

// Lines from `first` on, and the positions from `first` on in the lines before them.
template <class T, class F> static void exchange_edge(T *a, int64_t n, int64_t lda, int64_t first, const F f) {
  using E = reg<real_of<T>, parts<T>>;
  for (int64_t line = 0; line < n; ++line) {
    for (int64_t position = std::max(line, first); position < n; ++position) {
      T *const one = place(a, lda, line, position), *const other = place(a, lda, position, line);
      const E x = load<E>(one), y = load<E>(other);
      store<E>(one, f(y));
      store<E>(other, f(x));
    }
  }
}

// One thread's share of the whole blocks. They are taken in panels, to use what the processor fetches around them. A
// panel is answerable for the half of the others that follows it cyclically: so all have as much to do, and no two
// threads write the same element.
template <class T, class F>
static void exchange_share(int64_t n, T *a, int64_t lda, int thread, int threads, const F f) {
  // Lines that lie pages apart compete for the same places in the caches.
  const int64_t side = lda * sizeof(T) % 4096 == 0 ? 2 : 4;
  const int64_t blocks = n / block<T>, panels = (blocks + side - 1) / side, half = panels / 2;
  const bool far = n * n * int64_t(sizeof(T)) > 1 << 20;
  for (int64_t i = thread; i < panels; i += threads) {
    const int64_t first = i * side, height = std::min(side, blocks - first);
    const int64_t others = i < half ? half : panels - half - 1;
    for (int64_t k = 0; k <= others; ++k) {
      const int64_t start = (i + k) % panels * side;
      for (int64_t column = start; column < std::min(start + side, blocks); ++column) {
        if (far) fetch_blocks(a, lda, first, column + side, height);
        for (int64_t row = first; row < first + height && (k > 0 || row <= column); ++row)
          exchange_blocks(a, lda, row, column, f);
      }
    }
  }
}

template <class T, class F> static void exchange(int64_t n, T *a, int64_t lda, const F f) {
  exchange_share(n, a, lda, 0, 1, f);
  exchange_edge(a, n, lda, n / block<T> * block<T>, f);
}

template <class T> static void imatcopy_square_t_worker ZELK_SQUARE_WORKER_ARGS(T) {
  exchange_share(n, a, lda, thread, threads, moved{});
}

template <class T> static constexpr int(*square_driver) ZELK_SQUARE_ARGS(T) = nullptr;
template <> constexpr auto square_driver<float> = zelk_trans_zelk_simatcopy_square_t_par;
template <> constexpr auto square_driver<double> = zelk_trans_zelk_dimatcopy_square_t_par;
template <> constexpr auto square_driver<zelk_complex_float> = zelk_trans_zelk_cimatcopy_square_t_par;
template <> constexpr auto square_driver<zelk_complex_double> = zelk_trans_zelk_zimatcopy_square_t_par;

template <class T> void imatcopy_square_t(bool conjugates, int64_t n, T alpha, T *a, int64_t lda) {
  if constexpr (is_complex<T>) {
    if (conjugates) {
      constexpr rounding how = sizeof(T) == 8 ? rounding::apart : rounding::fused;
      exchange(n, a, lda, scaled<T, true, how>{alpha});
      return;
    }
  }
  if (!is_one(alpha)) {
    exchange(n, a, lda, scaled<T>{alpha});
  } else if (n <= 256 || !square_driver<T>(n, a, lda, imatcopy_square_t_worker<T>)) {
    exchange(n, a, lda, moved{});
  }
}

#define IMATCOPY_SQUARE_T(T) template void imatcopy_square_t(bool, int64_t, T, T *, int64_t);
IMATCOPY_SQUARE_T(float)
IMATCOPY_SQUARE_T(double)
IMATCOPY_SQUARE_T(zelk_complex_float)
IMATCOPY_SQUARE_T(zelk_complex_double)

} // namespace zelk::trans

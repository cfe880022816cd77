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
  exchange_tiles(a, lda, line, position + w, f);
  if (i != j) exchange_tiles(a, lda, line + w, position, f);
  exchange_tiles(a, lda, line + w, position + w, f);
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

template <class T, class F> static void exchange(int64_t n, T *a, int64_t lda, const F f) {
  const int64_t blocks = n / block<T>;
  for (int64_t i = 0; i < blocks; ++i) {
    for (int64_t j = i; j < blocks; ++j) exchange_blocks(a, lda, i, j, f);
  }
  exchange_edge(a, n, lda, blocks * block<T>, f);
}

// One thread's share of the whole blocks. A block line is answerable for the half of the others that follows it
// cyclically, so all have as much to do, and no two threads write the same element.
template <class T> static void imatcopy_square_t_worker ZELK_SQUARE_WORKER_ARGS(T) {
  const int64_t blocks = n / block<T>, half = blocks / 2;
  for (int64_t i = thread; i < blocks; i += threads) {
    const int64_t others = i < half ? half : blocks - half - 1;
    for (int64_t j = 0; j <= others; ++j) exchange_blocks(a, lda, i, (i + j) % blocks, moved{});
  }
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

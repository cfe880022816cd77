// Square matrices transposed in place: every tile changes places with its mirror image.
#include "core/zelk_core_trans.h"
#include "trans/trans.h"

namespace zelk::trans {

// A block is a cache line wide: two tiles by two.
template <class T> static constexpr int64_t block = 64 / sizeof(T);

template <class T> static ZELK_INLINE T *place(T *a, int64_t lda, int64_t line, int64_t position) {
  return a + line * lda + position;
}

template <class T, class F> static ZELK_INLINE void exchange_tiles(T *one, T *other, int64_t lda, const F &f) {
  constexpr int w = tile_width<T>;
  const tile<T, w> first = load_across(one, lda * sizeof(T));
  if (one != other) {
    const tile<T, w> second = load_across(other, lda * sizeof(T));
    detail::store_tile<w>(strided<T>{one, lda}, f, second);
  }
  detail::store_tile<w>(strided<T>{other, lda}, f, first);
}

// Some blocks of lines, and the blocks of positions where they meet another panel's.
struct panel {
  int64_t first, size;
};

// Asks for a byte of some lines: a quarter of a block's.
template <class T> static ZELK_INLINE void fetch(const T *p, int64_t lda, int byte) {
#pragma GCC unroll 4
  for (int k = 0; k < block<T> / 4; ++k) _mm_prefetch(reinterpret_cast<const char *>(p + k * lda) + byte, _MM_HINT_T1);
}

// Exchanges the blocks in the lines of `rows` and the positions of `columns` with their mirror images, and asks for
// those that come next. The tiles are taken along diagonals, one of each block at a time. Otherwise, where lines lie
// pages apart, neighbours would compete for the same places in the nearest cache, and every load would wait for the
// stores before it: the processor compares only the part of their addresses within a page.
template <class T, class F> [[gnu::noinline]] static void exchange_panels(T *a, int64_t lda, panel rows, panel columns,
                                                                          panel next_rows, panel next_columns, bool far,
                                                                          const F f) {
  constexpr int w = tile_width<T>;
  const int64_t line = rows.first * block<T>, position = columns.first * block<T>;
  const int64_t next_line = next_rows.first * block<T>, next_position = next_columns.first * block<T>;
  const bool own = line == position; // then half of the tiles are images of the others
  for (int64_t diagonal = 0; diagonal < columns.size; ++diagonal) {
    for (int quarter = 0; quarter < 4; ++quarter) {
      const int64_t low = quarter / 2 * w, right = (quarter == 1 || quarter == 2) * w;
      const int64_t ahead = diagonal * block<T> + quarter * (block<T> / 4);
      const T *next = place(a, lda, next_line + ahead, next_position);
      const T *next_image = place(a, lda, next_position + ahead, next_line);
      T *one = place(a, lda, line + low, position + right + diagonal * block<T>);
      T *other = place(a, lda, position + right + diagonal * block<T>, line + low);
      if (far) { // a line may begin and end within cache lines
        fetch(next, lda, 0);
        fetch(next_image, lda, 0);
      }
      int64_t until_edge = columns.size - diagonal;
      for (int64_t left = rows.size; left > 0; --left) {
        if (far) {
          fetch(next, lda, 63);
          fetch(next_image, lda, 63);
          next += block<T>;
          next_image += block<T>;
        }
        if (!own || one <= other) exchange_tiles(one, other, lda, f);
        one += block<T> * (lda + 1);
        other += block<T> * (lda + 1);
        if (--until_edge == 0) { // the diagonal goes on at the first position
          one -= columns.size * block<T>;
          other -= columns.size * block<T> * lda;
          until_edge = columns.size;
        }
      }
    }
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

// One thread's share of the whole blocks. They are taken in panels. A panel is answerable for the half of the others
// that follows it cyclically: so all have as much to do, and no two threads write the same element.
template <class T, class F>
static void exchange_share(int64_t n, T *a, int64_t lda, int thread, int threads, const F f) {
  const int64_t blocks = n / block<T>, side = threads > 1 && blocks < 32 * threads ? 4 : 6;
  const int64_t panels = (blocks + side - 1) / side, half = panels / 2;
  const auto panel_at = [=](int64_t i) {
    const int64_t first = i % panels * side;
    return panel{first, std::min(side, blocks - first)};
  };
  const bool far = n * n * int64_t(sizeof(T)) > 1 << 20;
  for (int64_t i = thread; i < panels; i += threads) {
    const int64_t others = i < half ? half : panels - half - 1;
    for (int64_t k = 0; k <= others; ++k) {
      const int64_t next = k < others ? i : i + threads;
      exchange_panels(a, lda, panel_at(i), panel_at(i + k), panel_at(next), panel_at(k < others ? i + k + 1 : next),
                      far, f);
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
      constexpr bool fused = std::is_same_v<T, zelk_complex_double>;
      exchange(n, a, lda, scaled<T, true, fused>{alpha});
      return;
    }
  }
  if (!equals(alpha, 1)) {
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

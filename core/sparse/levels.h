// The rows of a triangle sorted by level: a row's level is above those of all rows that it needs. Rows of one level
// can be solved at the same time.
#pragma once

#include <immintrin.h>

#include <algorithm>
#include <atomic>

#include "core/team.h"
#include "sparse/handle.h"

namespace zelk::ZELK_WIDTH {

// An order as it lies in one array of indices: the number of levels, where each begins, the number of rows, and the
// rows themselves.
struct level_order {
  int64_t levels;
  const index_t *first, *rows;
  explicit level_order(const index_t *array) : levels(array[0]), first(array + 1), rows(first + levels + 1) {}
  int64_t rows_of_a_level() const { return first[levels] / levels; }
};

// The order of a triangle of a square matrix that isn't empty. Null when memory is short.
index_t *order_by_level(const sparse_matrix_data &m, bool lower);

// Threads take as many rows of a level at a time. Smaller levels go together, to one thread.
constexpr int64_t rows_of_piece = 512;

// Runs work(slice, begin, end) on up to `threads` threads until all rows are done, level after level. The rows from
// `begin` on are whole slices of 8, but for the last one of a level.
//
// Nobody takes a piece before it can be done. So a thread that waits for a processor holds up the others only in the
// middle of a piece, and a busy machine costs little.
template <class Work> void on_levels(const level_order &order, int threads, const Work &work) {
  struct alignas(64) counter {
    std::atomic<int64_t> pieces = 0;
  } taken, done;
  const auto take = [&](int64_t piece, int64_t needed) {
    for (int checks = 0; taken.pieces.load(std::memory_order_relaxed) == piece; ++checks) {
      int64_t next = piece;
      if (done.pieces.load(std::memory_order_acquire) >= needed) {
        if (taken.pieces.compare_exchange_strong(next, piece + 1, std::memory_order_relaxed)) return true;
      } else if (checks < 2000) {
        _mm_pause();
      } else {
        zelk_serv_thread_yield();
      }
    }
    return false;
  };
  const auto is_small = [&](int64_t level) { return order.first[level + 1] - order.first[level] < 2 * rows_of_piece; };

  with_helpers(std::min<int64_t>(threads, order.rows_of_a_level() / rows_of_piece), [&] {
    int64_t piece = 0, slice = 0;
    for (int64_t level = 0; level < order.levels;) {
      const int64_t needed = piece;
      if (is_small(level)) {
        const bool mine = take(piece++, needed);
        for (; level < order.levels && is_small(level); ++level) {
          const int64_t begin = order.first[level], end = order.first[level + 1];
          if (mine) work(slice, begin, end);
          slice += (end - begin + 7) / 8;
        }
        if (mine) done.pieces.fetch_add(1, std::memory_order_release);
        continue;
      }
      const int64_t end = order.first[level + 1];
      for (int64_t begin = order.first[level]; begin < end; begin += rows_of_piece) {
        const int64_t stop = std::min(begin + rows_of_piece, end);
        if (take(piece++, needed)) {
          work(slice, begin, stop);
          done.pieces.fetch_add(1, std::memory_order_release);
        }
        slice += (stop - begin + 7) / 8;
      }
      ++level;
    }
  });
}

} // namespace zelk::ZELK_WIDTH

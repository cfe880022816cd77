// Compressed rows to and from square blocks in compressed rows.
#include <algorithm>
#include <cstring>

#include "frame/work.h"
#include "storage/compressed.h"
#include "zelk_avx2/spblas_convert.h"

namespace zelk::ZELK_WIDTH {

// Converts between compressed rows and square blocks, in the direction that job[0] picks.
// Expanding writes one matrix row at a time, gathering the matching line of every block in the
// block row. Gathering first numbers the blocks that a block row touches, then clears them and
// stores the values; a table of the last block seen in each block column links both steps. In
// either direction job[1] is the base of the rows, job[2] that of the blocks and also their
// layout, and info reports how it ended.
template <class T> static void from_blocks ZELK_SPBLAS_BLOCKS_ARGS(index_t, T) {
  const int64_t width = *mblk, stride = *ldabsr;
  // Base 0 goes with row-major blocks, any other with column-major ones. With width 3, entry (1,
  // 2) is at 5 or at 7.
  const int64_t row_step = job[2] == 0 ? width : 1, column_step = job[2] == 0 ? 1 : width;
  // Values are looked at only to find zeros or to copy them. Otherwise absr isn't read, and just
  // the pattern is written.
  const bool drops_zeros = job[3] == 1, reads = drops_zeros || job[5];
  const compressed<T> blocks(absr, jab, iab, job[2]);
  *info = 0;
  compressed_writer<T> to(job[5] ? acsr : nullptr, ja, ia, job[1]);
  if (width < 1) return;
  for (int64_t k = 0; k < *m; ++k) {
    const int64_t begin = blocks.begin(k), end = blocks.end(k);
    // Rows must come out in order, so the blocks of a block row are passed `width` times, a line
    // of each at a time.
    for (int64_t i = 0; i < width; ++i) {
      for (int64_t q = begin; q < end; ++q) {
        const int64_t row = q * stride + i * row_step, first_column = blocks.index(q) * width;
        for (int64_t j = 0; j < width; ++j) {
          const T value = reads ? anywhere(absr)[row + j * column_step] : T{};
          if (drops_zeros && is_zero(value)) continue;
          // Tested after zeros are dropped, so these never use up room. info names the row, from
          // 1: with width 3, k = 2 and i = 1 give 8.
          if (to.is_full()) {
            *info = index_t(k * width + i + 1);
            return;
          }
          to.add(first_column + j, value);
        }
      }
      to.end_line(k * width + i);
    }
  }
}

// Calls visit(begin, end) for the positions of lines `first` to `last` - 1. Neighbours whose positions follow on each
// other, as they do in most matrices, come in one go.
template <class T, class Visit>
static void for_positions(const compressed<T> &from, int64_t first, int64_t last, const Visit &visit) {
  // Lines at [0, 3), [3, 5) and [7, 9) give visits of [0, 5) and [7, 9). If the first line doesn't
  // begin at 0, an empty visit comes first, so `visit` must bear begin == end.
  int64_t begin = 0, end = 0;
  for (int64_t i = first; i < last; ++i) {
    const csr_row<T> line = from.line(i);
    if (line.begin != end) {
      visit(begin, end);
      begin = line.begin;
    }
    end = line.end;
  }
  // The last run is still open when the loop ends.
  visit(begin, end);
}

// The greatest of `count` indices, or 0.
static int64_t greatest(const unaligned<index_t> *indices, int64_t count) {
  using V = reg<index_t>;
  V most = {};
  int64_t p = 0;
  for (; p + lanes<V> <= count; p += lanes<V>) {
    const V some = load<V>(indices + p);
    most = some > most ? some : most;
  }
  index_t result = 0;
  for (int lane = 0; lane < lanes<V>; ++lane) result = std::max<index_t>(result, most[lane]);
  for (; p < count; ++p) result = std::max<index_t>(result, indices[p]);
  return result;
}

template <class T> static void to_blocks ZELK_SPBLAS_BLOCKS_ARGS(index_t, T) {
  const int64_t rows = std::max<int64_t>(*m, 0), width = *mblk, stride = *ldabsr;
  const index_t other_base = job[2];
  // With -1 only the number of blocks is found, above 0 values are stored as well, and otherwise
  // just the pattern is.
  const bool counts = job[5] == -1, fills = job[5] > 0;
  const compressed<T> from(acsr, ja, ia, job[1]);
  *info = width < 1;
  if (*info) return;

  // One item a block column: the last block there, from 1. The matrix may have more block columns than block rows.
  int64_t columns = rows;
  for_positions(from, 0, rows, [&](int64_t begin, int64_t end) {
    columns = std::max(columns, greatest(from.indices + begin, end - begin) - from.base + 1);
  });
  // Rounded up: 7 columns in blocks of 3 make 3 block columns.
  const int64_t block_columns = (columns - 1) / width + 1;
  const work<index_t> last_block = obtain<index_t>(block_columns);
  *info = !last_block ? -1 : stride / width < width ? 2 : 0;
  // The quotient tests stride < width * width without forming the product: for width 3, a stride
  // of 8 fails and 9 passes. Nothing has been written to iab or jab yet.
  if (*info) return;
  const int64_t block_size = width * width;
  std::fill_n(last_block.get(), block_columns, 0);

  // column / width, as a multiplication: divisions took a good part of the time. Exact for columns * width < 2^64.
  const auto block_of = [factor = UINT64_MAX / width](uint64_t column) {
    // The factor is rounded down, and adding 1 makes up for it. With width 3, column 3 would
    // otherwise give 2^64 - 1, which shifts to 0 instead of 1.
    return int64_t((unsigned __int128)(column + 1) * factor >> 64);
  };
  auto *starts = anywhere(iab), *block_column = anywhere(jab);
  const int64_t row_step = other_base == 0 ? width : 1, column_step = other_base == 0 ? 1 : width;
  int64_t count = 0;
  if (!counts) starts[0] = other_base;
  for (int64_t first = 0, k = 1; first < rows; first += width, ++k) {
    // First the blocks, then their values: in one loop each entry would wait for the one before to be stored.
    const int64_t before = count, last = std::min(first + width, rows);
    for_positions(from, first, last, [&](int64_t begin, int64_t end) {
      for (int64_t p = begin; p < end; ++p) {
        const int64_t at = block_of(from.index(p));
        // Numbers up to `before` belong to earlier block rows, so the table needs no clearing in
        // between. If before = 4, a 3 found here is old and the block becomes number 5. Blocks are
        // numbered as they are first met, so their columns needn't ascend.
        if (last_block[at] > before) continue;
        last_block[at] = index_t(++count);
        if (!counts) block_column[count - 1] = index_t(at + other_base);
      }
    });
    if (!counts) starts[k] = index_t(count + other_base);
    if (!fills) continue;
    // Entries that the matrix doesn't store must read as zero. Elements between width * width and
    // the stride are left alone.
    for (int64_t q = before; q < count; ++q)
      std::memset(static_cast<void *>(absr + q * stride), 0, block_size * sizeof(T));
    for (int64_t i = first; i < last; ++i) {
      for (int64_t p = from.begin(i), end = from.end(i); p < end; ++p) {
        const int64_t column = from.index(p), at = block_of(column);
        auto *block = anywhere(absr) + (last_block[at] - 1) * stride;
        // An assignment, not a sum: of duplicate entries the last one stays.
        block[(i - first) * row_step + (column - at * width) * column_step] = from.value(p);
      }
    }
  }
  // When only counting, iab receives nothing but this total.
  if (counts) starts[0] = index_t(count);
}

} // namespace zelk::ZELK_WIDTH

// Both directions share one argument list, so the arrays that one reads are those the other
// writes.
#define BLOCKS(name, T)                                                                                                \
  void ZELK_SPBLAS(name) ZELK_SPBLAS_BLOCKS_ARGS(zelk::ZELK_WIDTH::index_t, T) {                                       \
    using namespace zelk::ZELK_WIDTH;                                                                                  \
    const auto convert = job[0] == 0 ? to_blocks<T> : from_blocks<T>;                                                  \
    convert(job, m, mblk, ldabsr, acsr, ja, ia, absr, jab, iab, info);                                                 \
  }
BLOCKS(zelk_internal_scsrbsr, float)
BLOCKS(zelk_internal_dcsrbsr, double)
BLOCKS(zelk_internal_ccsrbsr, zelk_complex_float)
BLOCKS(zelk_internal_zcsrbsr, zelk_complex_double)

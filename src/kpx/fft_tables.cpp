/*
 * Fills the tables of the power-of-two transforms from a single quarter wave of sines. Each
 * builder first takes its block from the arena and writes only if it got memory, so a measuring
 * run takes the same blocks as a filling one; work_size is set in both. The large path recurses
 * until its rows fit the medium path, and lays out the innermost twiddles before those of the
 * levels around them.
 */
#include "kpx/fft_tables.h"

#include <algorithm>
#include <array>

#include "kpx/real_spectrum.h"

namespace zelk {

// ---- sines ----

template <class T> static constexpr auto short_sines = [] {
  // Steps of pi / 512 are steps of 2 pi / 1024, hence order 10 below. Entry 256 is the sine of a
  // right angle, which lookups of quarter - rest need at rest 0.
  std::array<T, 257> all{};
  for (int k = 0; k <= 256; ++k) all[k] = T(__builtin_sinl(k * (3.14159265358979323846264338327950288L / 512)));
  return all;
}();

template <class T> kpx_sine_table<T> kpx_fft_short_sines() { return {short_sines<T>.data(), 10}; }

template <class T> kpx_sine_table<T> kpx_fft_make_twiddles(int order, T *buffer) {
  const int64_t quarter = int64_t(1) << (order - 2);
  const double unit = 6.283185307179586 / double(int64_t(1) << order);
  // The upper half is taken as cosines of the complement, so no angle exceeds pi/4. At order 11, k
  // = 257 becomes the cosine of 255 steps and k = 512 that of 0.
  for (int64_t k = 0; k <= quarter; ++k)
    buffer[k] =
        T(2 * k <= quarter ? zelk_serv_libm_sin(unit * double(k)) : zelk_serv_libm_cos(unit * double(quarter - k)));
  return {buffer, order};
}

// ---- twiddles ----

// Records of `width` positions for legs 1 .. legs. position(p) is the one to turn by: leg j gets 2 pi j position(p) /
// 2^period.
template <class T, class Position> static T *write_records(const kpx_sine_table<T> &sines, int period, int legs,
                                                           int64_t positions, int width, const Position &position,
                                                           T *to) {
  for (int64_t p = 0; p < positions; p += width) {
    for (int j = 1; j <= legs; ++j, to += 2 * width) {
      for (int lane = 0; lane < width; ++lane) {
        // The product must stay below 2^period, as the lookup knows four quarters only. It does,
        // since j is below the radix and the position below 2^period / radix. Leg 3 at position 3
        // of period 4 is 9/16 of a turn, in the third quarter.
        auto [cos, minus_sin] = sines(j * position(p + lane), period);
        to[lane] = cos;
        to[width + lane] = minus_sin;
      }
    }
  }
  return to;
}

template <class T> static const T *stage_twiddles(int order, const kpx_sine_table<T> &sines, kpx_arena *tables) {
  // A pass takes 2 (radix - 1) span numbers, which is twice the growth of the span, so the sum
  // stays below 2 << order. For doubles of order 7 the passes at spans 8 and 32 take 48 + 192 =
  // 240.
  T *table = tables->take<T>((int64_t(2) << order) + 2);
  if (!table) return table;
  T *to = table;
  for (int span = kpx_fft_pass_bits<T>(order, 0); span < order;) {
    const int bits = kpx_fft_pass_bits<T>(order, span);
    const int64_t length = int64_t(1) << span;
    // Only the float pass at span 4 has fewer positions than lanes.
    const int width = int(std::min<int64_t>(length, kpx_limits<T>::lanes));
    to = write_records(
        sines, span + bits, (1 << bits) - 1, length, width, [](int64_t p) { return p; }, to);
    span += bits;
  }
  return table;
}

template <class T>
void kpx_fft_medium_tables(kpx_fft_spec<T> *spec, int order, const kpx_sine_table<T> &sines, kpx_arena *tables) {
  const int64_t entries = int64_t(1) << (order - 2);
  int32_t *bitrev = tables->take<int32_t>(entries + 1);
  if (bitrev) {
    // With order 7 there are 32 entries, and entry 1 is 2 * 16 = 32.
    for (int64_t k = 0; k < entries; ++k) bitrev[k] = int32_t(2 * kpx_reverse_bits(k, order - 2));
    bitrev[entries] = 0;
  }
  spec->bitrev_table = bitrev;
  spec->twiddle_table = stage_twiddles(order, sines, tables);
  spec->work_size = int32_t(2 * sizeof(T) << order);
}

// ---- the large path ----

// Offsets of the source tile for every tile, then the list by which a tile of 2^(2 * tile_bits) elements is reversed:
// pairs (4a, 4 rev(a)) of middle bits, 0, the middle bits that are their own reversal in falling order, 0.
template <class T> static const int32_t *large_bitrev_tables(int order, kpx_arena *tables) {
  constexpr int side = kpx_limits<T>::tile_bits, middle = 2 * side - 2;
  const int64_t tiles = int64_t(1) << (order - 2 * side);
  constexpr int32_t listed = 1 << middle;
  int32_t *table = tables->take<int32_t>(tiles + listed + 1);
  if (!table) return table;
  for (int64_t k = 0; k < tiles; ++k) table[k] = int32_t(kpx_reverse_bits(k, order - 2 * side) << side);
  // Pairs grow from the front and self-reversed values from the back. Every a but 0 takes one
  // slot, and two zeros end the lists, which fills listed + 1 slots exactly. For doubles that is
  // 240 + 15 + 2 = 257.
  int32_t *pairs = table + tiles, *own = pairs + listed;
  *own = 0;
  // Starts at 1 because a 0 would end a list. A value above its reversal is skipped, as its
  // partner has already listed both.
  for (int32_t a = 1; a < listed; ++a) {
    const int32_t b = int32_t(kpx_reverse_bits(a, middle));
    if (a < b) {
      *pairs++ = 4 * a;
      *pairs++ = 4 * b;
    } else if (a == b) {
      *--own = 4 * a;
    }
  }
  *pairs = 0;
  return table;
}

// Twiddles of the passes that combine the rows of a level, column tile by column tile.
template <class T> static void write_columns(int order, const kpx_sine_table<T> &sines, T *to) {
  constexpr int width = kpx_limits<T>::lanes, tile = kpx_limits<T>::tile_bits;
  const int columns = kpx_fft_column_bits<T>(order), row = order - columns;
  for (int64_t first = 0; first < int64_t(1) << row; first += 1 << tile) {
    // The place in its sub-transform of position p of the tile.
    auto place = [=](int64_t p) { return first + (p & ((1 << tile) - 1)) + (p >> tile << row); };
    for (int done = 0; done < columns;) {
      // Four column bits split into 2, 2 and eight into 3, 3, 2, so the last pass has radix 4.
      const int bits = (columns - done) % 2 == 0 && columns - done <= 6 ? 2 : 3;
      const int64_t span = int64_t(1) << (tile + done);
      // The last pass stores legs 1 and 2 for half the positions. Leg 3 turns by their sum, and a
      // position half a span further turns leg 1 by another eighth and leg 2 by another quarter.
      if (done + bits == columns)
        to = write_records(sines, row + done + bits, 2, span / 2, width, place, to);
      else
        to = write_records(sines, row + done + bits, (1 << bits) - 1, span, width, place, to);
      done += bits;
    }
  }
}

template <class T> static void column_tables(kpx_fft_spec<T> *spec, int order, int depth,
                                             const kpx_sine_table<T> &sines, kpx_arena *tables) {
  const int columns = kpx_fft_column_bits<T>(order), row = order - columns;
  // A float transform of order 28 has rows of order 20, which are split once more into rows of
  // order 16: two depths.
  if (row > kpx_limits<T>::last_medium_order) {
    column_tables(spec, row, depth + 1, sines, tables);
  } else {
    spec->twiddle_table = stage_twiddles(row, sines, tables);
    // A plain assignment, made at the innermost level before any other level raises the size to
    // its own need.
    spec->work_size = int32_t(2 * sizeof(T) << row);
  }
  // With eight column bits a column takes 14 + 112 + 128 = 254 of its 256 numbers; a full last
  // pass would not fit.
  T *table = tables->take<T>(int64_t(1) << order);
  if (table) write_columns(order, sines, table);
  spec->column_twiddles[depth] = table;
  spec->work_size = std::max(spec->work_size, int32_t(2 * sizeof(T) << (columns + kpx_limits<T>::tile_bits)));
}

template <class T>
void kpx_fft_large_tables(kpx_fft_spec<T> *spec, int order, const kpx_sine_table<T> &sines, kpx_arena *tables) {
  spec->bitrev_table = large_bitrev_tables<T>(order, tables);
  column_tables(spec, order, 0, sines, tables);
  // Two square tiles are exchanged at a time.
  spec->work_size = std::max(spec->work_size, int32_t(4 * sizeof(T) << (2 * kpx_limits<T>::tile_bits)));
}

// ---- real data ----

template <class T>
void kpx_fft_real_tables(kpx_fft_spec<T> *spec, int order, const kpx_sine_table<T> &sines, kpx_arena *tables) {
  const int64_t quarter = int64_t(1) << (order - 2);
  const kpx_real_table form = kpx_fft_real_form<T>(order);
  const bool two_levels = form == kpx_real_table::two_levels;
  const auto roots = [&](int64_t k) { return sines(k, order); };
  for (bool forward : {true, false}) {
    T *table = tables->take<T>(two_levels ? kpx_two_levels_length<T>(2 * quarter) : 2 * quarter);
    (forward ? spec->real_fwd_twiddles : spec->real_inv_twiddles) = table;
    // The second table has to be measured too, so the loop goes on.
    if (!table) continue;
    if (two_levels) {
      kpx_fill_two_levels(table, 2 * quarter, roots);
      continue;
    }
    // The root at k = 0 is 1 and gets no entry.
    for (int64_t k = 1; k <= quarter; ++k) {
      const auto [cos, minus_sin] = roots(k);
      kpx_put_real_entry(table, form, forward, k, cos, minus_sin);
    }
  }
}

#define TABLES(T)                                                                                                      \
  template kpx_sine_table<T> kpx_fft_short_sines<T>();                                                                 \
  template kpx_sine_table<T> kpx_fft_make_twiddles(int, T *);                                                          \
  template void kpx_fft_medium_tables(kpx_fft_spec<T> *, int, const kpx_sine_table<T> &, kpx_arena *);                 \
  template void kpx_fft_large_tables(kpx_fft_spec<T> *, int, const kpx_sine_table<T> &, kpx_arena *);                  \
  template void kpx_fft_real_tables(kpx_fft_spec<T> *, int, const kpx_sine_table<T> &, kpx_arena *);
TABLES(float)
TABLES(double)

} // namespace zelk

// Products with matrices in slices and in tiles of diagonals, beyond the caches, against reading as many bytes as must
// move.
#include "zelk_avx2/sparse_esb.h"
#include "bench/support/limits.h"
#include "rounding/products.h"

using namespace zelk;
using namespace zelk::bench;

// 256 MB of slices of `height` rows, with `length` entries a row near the diagonal.
template <class I, class T> struct slices {
  I height, count, rows;
  std::shared_ptr<T> values;
  std::shared_ptr<I> columns, start;

  // The count comes from the bytes of a full slice: 8 rows of 5 doubles with 32-bit columns take
  // 480, which makes 559240 slices. Rounding down keeps the matrix whole slices, with no partial
  // one at the end.
  slices(I height, I length) : height(height), count((256 << 20) / (height * length * (sizeof(T) + sizeof(I)))) {
    rows = count * height;
    values = buffer<T>(int64_t(rows) * length, 0.01);
    // Made with new[], the arrays need the deleter for arrays, and hold nothing defined until the
    // loops below fill them.
    columns = {new I[int64_t(rows) * length], std::default_delete<I[]>()};
    start = {new I[count + 1], std::default_delete<I[]>()};
    // A fixed seed, so that the same height and length give the same matrix each time.
    uint64_t state = 1;
    // Starts count entries, not bytes. The one beyond the last slice is both its end and the total
    // that `bytes` uses.
    for (I s = 0; s <= count; ++s) start.get()[s] = s * height * length;
    for (I i = 0; i < rows; ++i) {
      // Steps below are 20 on average, so starting 20 * length before the diagonal brings the last
      // entry close to it.
      I column = std::max<I>(0, i - 20 * length);
      for (I j = 0; j < length; ++j) {
        state = state * 6364136223846793005u + 1442695040888963407u;
        // The step is 1 to 39, so columns rise along a row until they are held at the last one,
        // where they may repeat. The shift takes the high bits, since the low bits of such a
        // generator have short periods.
        column = std::min<I>(rows - 1, column + 1 + (state >> 33) % 39);
        // Within a slice, the entries with the same j of all its rows lie next to each other. For
        // height 8 and length 5, entry 2 of row 10 is in slice 1, at (5 + 2) * 8 + 2 = 58.
        columns.get()[(i / height * int64_t(length) + j) * height + i % height] = column;
      }
    }
  }
  // Each entry moves a value and a column, each slice one start, and each row an element of both x
  // and y.
  double bytes() const {
    return double(start.get()[count]) * (sizeof(T) + sizeof(I)) + double(count) * sizeof(I) +
           double(rows) * 2 * sizeof(T);
  }
};

template <class I, class T, class Kernel> static void run_slices(benchmark::State &state, Kernel kernel, int height) {
  const slices<I, T> a(height, state.range(0));
  auto x = buffer<T>(a.rows), y = buffer<T>(a.rows);
  const T alpha = number<T>(1), beta{};
  race(
      state, a.bytes(), [&] { kernel(a, x.get(), y.get(), alpha, beta); }, traffic_limit(traffic::reading, a.bytes()));
}

// Tiles whose entries are diagonals next to each other.
template <class I, class T, class Kernel> static void run_tiles(benchmark::State &state, Kernel *kernel) {
  // A diagonal of a tile has eight values but a single index. Five diagonals of doubles with
  // 32-bit indices take 340 bytes, which makes 789516 tiles.
  const I length = state.range(0), tiles = (256 << 20) / (length * (8 * sizeof(T) + sizeof(I))), rows = 8 * tiles;
  auto values = buffer<T>(int64_t(rows) * length, 0.01), x = buffer<T>(rows), y = buffer<T>(rows);
  std::shared_ptr<I> start(new I[tiles + 1], std::default_delete<I[]>()),
      first(new I[int64_t(tiles) * length], std::default_delete<I[]>());
  for (I t = 0; t <= tiles; ++t) start.get()[t] = t * length;
  for (I t = 0; t < tiles; ++t) {
    // Diagonal j of tile t begins at column 8 * t + j, its place for the first row of the tile.
    // The minimum matters only in the last tiles when there are more than eight diagonals.
    for (I j = 0; j < length; ++j) first.get()[int64_t(t) * length + j] = std::min<I>(8 * t + j, rows - 1);
  }
  // The one index more is the start of the tile; the two vectors count like two more diagonals of
  // eight values.
  const double bytes = double(tiles) * ((length + 1) * sizeof(I) + (length + 2) * 8 * sizeof(T));
  const T alpha = number<T>(1), beta{};
  race(
      state, bytes,
      [&] { kernel(tiles, 0, rows, start.get(), first.get(), values.get(), alpha, beta, x.get(), y.get()); },
      traffic_limit(traffic::reading, bytes));
}

template <class Run, class... Rest> static void add(const std::string &name, Run run, Rest... rest) {
  add_race(name, 20, run, rest...)->Arg(5)->Arg(12)->Arg(30);
}

// Height is part of the kernel's name here, and goes to `run_slices` as well, because the layout
// must match it. The type of the kernel is spelled out as a function pointer, to which a lambda
// without captures converts.
#define ADD_FIXED(letter, T, I, width, height)                                                                         \
  add(                                                                                                                 \
      "esb_" #height "/" #letter "/" #width, run_slices<I, T, void (*)(const slices<I, T> &, const T *, T *, T, T)>,   \
      [](const slices<I, T> &a, const T *x, T *y, T alpha, T beta) {                                                   \
        zelk_sparse_##letter##_xESB_SpMV_##height##_##width##_avx2(0, a.count, 0, nullptr, a.values.get(),             \
                                                                   a.columns.get(), a.start.get(), a.start.get() + 1,  \
                                                                   x, y, nullptr, alpha, beta);                        \
      },                                                                                                               \
      height);
// The kernel for slices of 16 is told the height as its first argument, which has to agree with
// the 16 that builds the slices.
#define ADD(letter, T, I, width)                                                                                       \
  ADD_FIXED(letter, T, I, width, 8)                                                                                    \
  ADD_FIXED(letter, T, I, width, 4)                                                                                    \
  add(                                                                                                                 \
      "esb_16/" #letter "/" #width, run_slices<I, T, void (*)(const slices<I, T> &, const T *, T *, T, T)>,            \
      [](const slices<I, T> &a, const T *x, T *y, T alpha, T beta) {                                                   \
        zelk_sparse_##letter##_xESB_SpMV_##width##_avx2(16, 0, a.count, 0, nullptr, a.values.get(), a.columns.get(),   \
                                                        a.start.get(), a.start.get() + 1, x, y, nullptr, alpha, beta); \
      },                                                                                                               \
      16);                                                                                                             \
  add("dia/" #letter "/" #width, run_tiles<I, T, void ZELK_SPARSE_DIA_MV(I, , T)>,                                     \
      zelk_sparse_##letter##_dia_mv_ker_##width##_avx2);

// Index type and suffix are given separately and must agree: int32_t with i4, int64_t with i8.
[[maybe_unused]] static const bool added = [] {
  ADD(s, float, int32_t, i4)
  ADD(d, double, int32_t, i4)
  ADD(c, zelk_complex_float, int32_t, i4)
  ADD(z, zelk_complex_double, int32_t, i4)
  ADD(s, float, int64_t, i8)
  ADD(d, double, int64_t, i8)
  ADD(c, zelk_complex_float, int64_t, i8)
  ADD(z, zelk_complex_double, int64_t, i8)
  return true;
}();

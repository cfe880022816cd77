// Products with matrices stored by diagonals, beyond the caches: with vectors against reading as many bytes as must
// move, with dense matrices against multiply-adds in registers.
#include "bench/support/limits.h"
#include "rounding/products.h"
#include "zelk_avx2/spblas_dia.h"

using namespace zelk;
using namespace zelk::bench;

// The upper half of a grid's neighbours, or both halves: the main diagonal and those near -1 to 1 lines, and planes, of
// it. Five diagonals lie scattered.
template <class T> struct grid {
  int64_t order, count;
  std::vector<int64_t> distances;
  std::shared_ptr<T> values;

  // The distances come out in ascending order. The order of the matrix is worked out last, from
  // the diagonals that are left.
  grid(int64_t points, bool is_half) {
    if (points == 5) {
      distances = {-90001, -3001, 0, 3001, 90001};
    } else {
      // 9 points stay in one plane, 27 take three. Lines lie 300 apart and planes 90000, so z = 1,
      // y = -1, x = 0 is the diagonal (300 - 1) * 300 = 89700.
      const int64_t planes = points == 27 ? 1 : 0;
      for (int64_t z = -planes; z <= planes; ++z)
        for (int64_t y = -1; y <= 1; ++y)
          for (int64_t x = -1; x <= 1; ++x) distances.push_back((z * 300 + y) * 300 + x);
    }
    // Keeps the main diagonal and those above it: 5 become 3, 9 become 5 and 27 become 14.
    if (is_half) std::erase_if(distances, [](int64_t d) { return d < 0; });
    count = distances.size();
    // The values fill about 256 MB whatever the type and the number of diagonals: 9 diagonals of
    // doubles have 33554432 / 9 = 3728270 rows.
    order = (256 << 20) / int64_t(sizeof(T)) / count;
    values = buffer<T>(order * count, 0.01);
  }
};

template <class T>
static void with_vector(benchmark::State &state, void(*kernel) ZELK_DIA_MVOUT_ARGS(int64_t, T), bool is_half) {
  const grid<T> a(state.range(0), is_half);
  auto x = buffer<T>(a.order), y = buffer<T>(a.order);
  const T alpha = number<T>(1);
  // For each row, one number from each stored diagonal and three more for the vectors: 30 for a
  // whole matrix of 27 diagonals, 17 for its half.
  const double bytes = double(a.order) * (a.count + 3) * sizeof(T);
  race(
      state, bytes,
      [&] {
        kernel(nullptr, nullptr, &a.order, &a.order, &alpha, a.values.get(), &a.order, a.distances.data(), &a.count,
               x.get(), y.get());
      },
      traffic_limit(traffic::reading, bytes));
}

template <class T>
static void with_matrix(benchmark::State &state, void(*kernel) ZELK_DIA_MMOUT_ARGS(int64_t, T), bool is_half) {
  const grid<T> a(state.range(0), is_half);
  const int64_t columns = state.range(1), one = 1;
  auto b = buffer<T>(a.order * columns), c = buffer<T>(a.order * columns);
  const T alpha = number<T>(1);
  // A half matrix does the work of the whole one, as each stored diagonal but the main one is used
  // twice: 14 count as 27. A complex multiply-add is 4 multiplications and 4 additions, a real one
  // 1 and 1.
  const double operations = double(a.order) * (is_half ? 2 * a.count - 1 : a.count) * columns * (is_complex<T> ? 8 : 2);
  race(
      state, operations,
      [&] {
        kernel(&one, &columns, &a.order, &a.order, &alpha, a.values.get(), &a.order, a.distances.data(), &a.count,
               b.get(), &a.order, &alpha, c.get(), &a.order);
      },
      arithmetic_limit<real_of<T>>(operations));
}

// The order of the arguments matters: the first is read as the points of the grid, the second as
// the columns of B and C.
#define ADD(T, name, is_half)                                                                                          \
  add_race(#name "__mvout_par", 8, with_vector<T>, zelk_spblas_avx2_##name##__mvout_par, is_half)                      \
      ->ArgName("diagonals")                                                                                           \
      ->ArgsProduct({{5, 9, 27}});                                                                                     \
  add_race(#name "__mmout_par", 3, with_matrix<T>, zelk_spblas_avx2_##name##__mmout_par, is_half)                      \
      ->ArgNames({"diagonals", "columns"})                                                                             \
      ->ArgsProduct({{9, 27}, {8}});

// The last argument must fit the kernel's storage: true hands it only the diagonals from 0
// upwards.
[[maybe_unused]] static const bool added = [] {
  ADD(float, sdia1ng__f, false)
  ADD(double, ddia1ng__f, false)
  ADD(double, ddia1tg__f, false)
  ADD(double, ddia1nsunf, true)
  ADD(zelk_complex_float, cdia1ng__f, false)
  ADD(zelk_complex_float, cdia1nhunf, true)
  ADD(zelk_complex_double, zdia1ng__f, false)
  ADD(zelk_complex_double, zdia1cg__f, false)
  ADD(zelk_complex_double, zdia1nsunf, true)
  return true;
}();

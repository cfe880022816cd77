// Classic kernels for block matrices. Vectors: beyond the caches, against reading as many bytes as must move. Dense
// matrices: in the caches, against multiply-adds in registers.
#include "bench/support/band.h"
#include "bench/support/limits.h"
#include "rounding/products.h"
#include "zelk_avx2/spblas_bsr.h"

using namespace zelk;
using namespace zelk::bench;

// Eight blocks a row.
template <class T> struct block_band {
  // Kernels take their integers by address, so the number one sits here beside the block size.
  int32_t size, one = 1;
  // One block: its size * size values and one column index. Doubles in blocks of 3 take 9 * 8 + 4
  // = 76 bytes.
  int64_t block_bytes;
  // Members initialize in this order: `a` needs block_bytes, and `values` needs a.entries. Moving
  // one of them would read an unset member.
  band<int32_t, T> a;
  std::shared_ptr<T> values;
  T alpha = number<T>(0.5), beta{};
  // The band counts in single entries, so the budget shrinks by the ratio of an entry to a block.
  // With blocks of 2 doubles that is 12 / 36, a third of 256 MiB, and the blocks then fill the
  // whole budget again.
  block_band(int64_t size, int base, int64_t bytes = 256 << 20)
      : size(size), block_bytes(size * size * sizeof(T) + sizeof(int32_t)),
        a(8, base, false, bytes * int64_t(sizeof(T) + sizeof(int32_t)) / block_bytes),
        values(buffer<T>(a.entries * size * size, 0.01)) {}
  // Where rows of blocks begin. Kernels get this and the same array one further on as the ends, so
  // no second array is needed.
  const int32_t *begins() const { return a.pointers.get(); }
  // Each block once, and for each row a pointer and three vector pieces: x read, y read and
  // written back. Blocks of 2 doubles, eight a row, make 8 * 36 + 4 + 48 = 340 bytes.
  double bytes() const {
    return double(a.entries) * block_bytes + double(a.rows) * (sizeof(int32_t) + 3 * size * sizeof(T));
  }
};

template <class T>
static void symmetric(benchmark::State &state, void(*kernel) ZELK_BSR_MVOUT_PAR_ARGS(int32_t, T), int base) {
  // The first argument of the benchmark is the block size. `base` must be the one the kernel
  // expects, as it shapes the indices.
  const block_band<T> m(state.range(0), base);
  auto x = buffer<T>(m.a.rows * m.size), y = buffer<T>(m.a.rows * m.size);
  race(
      state, m.bytes(),
      [&] {
        kernel(&m.one, &m.a.rows, nullptr, &m.size, &m.alpha, m.values.get(), m.a.columns.get(), m.begins(),
               m.begins() + 1, x.get(), y.get());
      },
      traffic_limit(traffic::reading, m.bytes()));
}

template <class T>
static void general(benchmark::State &state, void(*kernel) ZELK_BSR_GEMVOUT_PAR_ARGS(int32_t, T), int base) {
  const block_band<T> m(state.range(0), base);
  auto x = buffer<T>(m.a.rows * m.size), y = buffer<T>(m.a.rows * m.size);
  race(
      state, m.bytes(),
      [&] {
        // Unlike symmetric(), this kernel takes a beta, which is zero here.
        kernel(&m.one, &m.a.rows, nullptr, &m.size, &m.alpha, m.values.get(), m.a.columns.get(), m.begins(),
               m.begins() + 1, x.get(), &m.beta, y.get());
      },
      traffic_limit(traffic::reading, m.bytes()));
}

// Forwards, with a diagonal of ones.
template <class T> static void sweep(benchmark::State &state, void(*kernel) ZELK_BSR_GAUSS_ARGS(int32_t, T), int base) {
  const block_band<T> m(state.range(0), base);
  // Zeros, because x is overwritten by each run: a sweep from zeros ends in zeros, so repetition
  // can't make the numbers grow.
  auto x = buffer<T>(m.a.rows * m.size, 0);
  const int32_t none = 0;
  race(
      state, m.bytes(),
      [&] {
        kernel(&m.one, &none, &m.a.rows, &m.one, &m.size, m.values.get(), m.a.columns.get(), m.begins(), m.begins() + 1,
               x.get(), nullptr, &none);
      },
      traffic_limit(traffic::reading, m.bytes()));
}

// 16 columns.
template <class T>
static void dense(benchmark::State &state, void(*kernel) ZELK_BSR_MM_SHORT_ARGS(int32_t, T), int base) {
  // 64 KiB of blocks instead of the default 256 MiB keep the matrix within the caches.
  const block_band<T> m(state.range(0), base, 64 << 10);
  // The base picks the layout, too: zero-based kernels get rows of n numbers one after another,
  // one-based ones whole columns, so the leading dimension is n or rows.
  const int32_t n = 16, none = 0, rows = m.a.rows * m.size, ld = base ? rows : n;
  auto b = buffer<T>(int64_t(rows) * n), c = buffer<T>(int64_t(rows) * n);
  // A multiplication and an addition for each stored value and column, or eight real operations if
  // complex. A real block of 4 with 16 columns makes 16 * 16 * 2 = 512.
  const double work = double(m.a.entries) * m.size * m.size * n * (is_complex<T> ? 8 : 2);
  race(
      state, work,
      [&] {
        kernel(&m.one, &m.a.rows, &n, &m.size, &m.alpha, m.values.get(), m.a.columns.get(), m.begins(), m.begins() + 1,
               b.get(), &ld, c.get(), &ld, &none);
      },
      arithmetic_limit<real_of<T>>(work));
}

template <class Run, class Kernel> static void add(const std::string &name, Run run, Kernel kernel, int base) {
  add_race(name, 8, run, kernel, base)->ArgName("size")->ArgsProduct({{2, 3, 4, 6, 8, 13}});
}

// The base is given by hand, since names such as dbsrmmgen have no digit to read it from.
#define ADD(run, T, name, base) add(#name, run<T>, zelk_spblas_lp64_avx2_##name, base);

// Registers while static objects are initialized, before main() runs. The value itself has no use.
[[maybe_unused]] static const bool added = [] {
  ADD(symmetric, double, dbsr0nslnc__mvout_par, 0)
  ADD(symmetric, double, dbsr1nslnf__mvout_par, 1)
  ADD(symmetric, float, sbsr0nslnc__mvout_par, 0)
  ADD(symmetric, zelk_complex_float, cbsr0nslnc__mvout_par, 0)
  ADD(symmetric, zelk_complex_double, zbsr1nslnf__mvout_par, 1)
  ADD(general, double, dbsr0ng__c__gemvout_par, 0)
  ADD(general, double, dbsr1ng__f__gemvout_par, 1)
  ADD(general, float, sbsr0ng__c__gemvout_par, 0)
  ADD(general, zelk_complex_double, zbsr0ng__c__gemvout_par, 0)
  ADD(sweep, double, dbsr_cspblas_gauss, 0)
  ADD(sweep, double, dbsr_gauss, 1)
  ADD(sweep, zelk_complex_double, zbsr_cspblas_gauss, 0)
  ADD(dense, double, cspblas_dbsrmmgen, 0)
  ADD(dense, double, dbsrmmgen, 1)
  ADD(dense, zelk_complex_double, cspblas_zbsrmmgen, 0)
  return true;
}();

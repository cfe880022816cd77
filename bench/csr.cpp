// Products and solves with CSR matrices beyond the caches, against reading as many bytes as must move.
#include "bench/support/limits.h"
#include "zelk_avx2/spblas.h"

using namespace zelk;
using namespace zelk::bench;

// A square matrix with `length` entries in every row, or, mixed, half as many to half as many more, near the diagonal,
// which comes last: 256 MB.
template <class I, class T> struct band {
  I rows, base;
  int64_t entries;
  std::shared_ptr<T> values;
  std::shared_ptr<I> columns, pointers;

  band(I length, I base, bool mixed) : rows((256 << 20) / (length * (sizeof(T) + sizeof(I)))), base(base), entries(0) {
    values = buffer<T>(int64_t(rows) * length * 2, 0.01);
    columns = {new I[int64_t(rows) * length * 2], std::default_delete<I[]>()};
    pointers = {new I[rows + 1], std::default_delete<I[]>()};
    uint64_t state = 1;
    for (I i = 0; i < rows; ++i) {
      pointers.get()[i] = entries + base;
      I column = std::max<I>(0, i - 40 * length);
      state = state * 6364136223846793005u + 1442695040888963407u;
      const I count = mixed ? length / 2 + I((state >> 33) % (length + 1)) : length;
      for (I p = 1; p < count && column < i; ++p) {
        state = state * 6364136223846793005u + 1442695040888963407u;
        columns.get()[entries++] = column + base;
        column += 1 + (state >> 33) % 79;
      }
      columns.get()[entries++] = i + base;
    }
    pointers.get()[rows] = entries + base;
  }

  // The matrix, a vector read, and one read or written.
  double bytes() const {
    return double(entries) * (sizeof(T) + sizeof(I)) + double(rows) * (sizeof(I) + 2 * sizeof(T));
  }
};

template <class I, class T>
static void product(benchmark::State &state, void(*kernel) ZELK_MVOUT_PAR_ARGS(I, T), int base) {
  const band<I, T> a(state.range(0), base, state.range(1));
  auto x = buffer<T>(a.rows), y = buffer<T>(a.rows);
  const I one = 1;
  const T alpha = 1, beta = 0;
  race(
      state, a.bytes(),
      [&] {
        kernel(&one, &a.rows, &a.rows, &a.rows, &alpha, a.values.get(), a.columns.get(), a.pointers.get(),
               a.pointers.get() + 1, x.get(), y.get(), &beta);
      },
      traffic_limit(traffic::reading, a.bytes()));
}

template <class I, class T>
static void solve(benchmark::State &state, void(*kernel) ZELK_SVOUT_SEQ_ARGS(I, T), int base) {
  const band<I, T> a(state.range(0), base, state.range(1));
  auto x = buffer<T>(a.rows, 0);
  const T alpha = 1;
  race(
      state, a.bytes(),
      [&] {
        kernel(&a.rows, &alpha, a.values.get(), a.columns.get(), a.pointers.get(), a.pointers.get() + 1, x.get());
      },
      traffic_limit(traffic::reading, a.bytes()));
}

template <class Run, class Kernel> static void add(const std::string &name, Run run, Kernel kernel, int base) {
  benchmark::RegisterBenchmark(name.c_str(), run, kernel, base)
      ->ArgNames({"length", "mixed"})
      ->ArgsProduct({{5, 12, 30}, {0, 1}})
      ->UseManualTime()
      ->Iterations(8);
}

#define ADD(run, T, name, form)                                                                                        \
  add(#name #form "/i4", run<int32_t, T>, zelk_spblas_lp64_avx2_##name##form, #name[4] - '0');                         \
  add(#name #form "/i8", run<int64_t, T>, zelk_spblas_avx2_##name##form, #name[4] - '0');

[[maybe_unused]] static const bool added = [] {
  ADD(product, double, dcsr0ng__c, __mvout_par)
  ADD(product, double, dcsr1ng__f, __mvout_par)
  ADD(product, float, scsr0ng__c, __mvout_par)
  ADD(product, float, scsr1ng__f, __mvout_par)
  ADD(product, double, dcsr1tg__f, __mvout_par)
  ADD(product, double, dcsr0ntlnc, __mvout_par)
  ADD(product, float, scsr0ntlnc, __mvout_par)
  ADD(product, double, dcsr0nslnc, __mvout_par)
  ADD(product, double, dcsr0nsluc, __mvout_par)
  ADD(solve, double, dcsr0ntlnc, __svout_seq)
  ADD(solve, float, scsr0ntlnc, __svout_seq)
  ADD(solve, double, dcsr0ttlnc, __svout_seq)
  return true;
}();

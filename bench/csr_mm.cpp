// Products of CSR matrices with dense ones of 1 to 32 columns, against fused multiply-adds in registers: in cache, and
// beyond. Few columns can't reach that: there the matrix itself must be read, too.
#include "bench/support/band.h"
#include "bench/support/limits.h"
#include "rounding/products.h"
#include "zelk_avx2/spblas_mm.h"

using namespace zelk;
using namespace zelk::bench;

template <class T>
static void product(benchmark::State &state, void(*kernel) ZELK_MMOUT_PAR_ARGS(int32_t, T), const std::string &name) {
  const int32_t one = 1, n = state.range(0);
  // Arguments are columns, row length, mixed and far. The last chooses 40 MiB, beyond the caches,
  // or 100 KiB within them. The base is the fifth character of the name.
  const band<int32_t, T> a(state.range(1), name[4] - '0', state.range(2), state.range(3) ? 40 << 20 : 100 << 10);
  // The tenth character is the layout: c stores rows of n numbers, f columns of m. Only ng__c gets
  // its range over the m rows; the others get the n columns. For dcsr0ng__f, ld is m and last is
  // n.
  const int32_t m = a.rows, ld = name[9] == 'c' ? n : m, last = name.substr(5) == "ng__c" ? m : n;
  const size_t size = size_t(m) * n;
  auto b = buffer<T>(size), c = buffer<T>(size);
  const T alpha = number<T>(0.5), beta = number<T>(0);
  // Two operations for each entry and column, or eight if complex.
  const double entries = a.entries, operations = entries * n * (is_complex<T> ? 8 : 2);
  race(
      state, operations,
      [&] {
        kernel(&one, &last, &m, &n, &m, &alpha, a.values.get(), a.columns.get(), a.pointers.get(), a.pointers.get() + 1,
               b.get(), &ld, c.get(), &ld, &beta);
      },
      arithmetic_limit<real_of<T>>(operations));
  // Read after race(), which sets the rate. Work divided by billions a second gives nanoseconds:
  // with 16 real columns an entry is 32 operations, at 64 Gwork/s half a nanosecond.
  state.counters["ns/entry"] = operations / state.counters["Gwork/s"] / entries;
}

// The two products add up: 4 cases with short and long rows for 16 columns, then 28 that vary the
// columns with rows of 12.
#define ADD(T, name)                                                                                                   \
  add_race(#name, 8, product<T>, zelk_spblas_lp64_avx2_##name##__mmout_par, #name)                                     \
      ->ArgNames({"columns", "length", "mixed", "far"})                                                                \
      ->ArgsProduct({{16}, {6, 30}, {0}, {0, 1}})                                                                      \
      ->ArgsProduct({{1, 2, 3, 4, 8, 16, 32}, {12}, {0, 1}, {0, 1}});
// Appends the layout letter that product() looks for.
#define ADD_LAYOUTS(T, name) ADD(T, name##c) ADD(T, name##f)
// The underscores pad each kind to four characters, which keeps the layout letter in tenth place.
// Six kinds in two layouts make twelve kernels for each type.
#define ADD_KINDS(T, t)                                                                                                \
  ADD_LAYOUTS(T, t##csr0ng__)                                                                                          \
  ADD_LAYOUTS(T, t##csr0tg__)                                                                                          \
  ADD_LAYOUTS(T, t##csr0ntln)                                                                                          \
  ADD_LAYOUTS(T, t##csr0nsln)                                                                                          \
  ADD_LAYOUTS(T, t##csr0nal_)                                                                                          \
  ADD_LAYOUTS(T, t##csr0ttln)

[[maybe_unused]] static const bool added = [] {
  ADD_KINDS(double, d)
  ADD_KINDS(float, s)
  ADD_KINDS(zelk_complex_float, c)
  ADD_KINDS(zelk_complex_double, z)
  return true;
}();

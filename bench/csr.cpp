// Products and solves with CSR matrices beyond the caches, against reading as many bytes as must move.
#include "bench/support/band.h"
#include "bench/support/limits.h"
#include "rounding/products.h"
#include "zelk_avx2/spblas.h"

using namespace zelk;
using namespace zelk::bench;

template <class I, class T>
static void product(benchmark::State &state, void(*kernel) ZELK_MVOUT_PAR_ARGS(I, T), int base) {
  // Arguments are the row length and whether lengths are mixed. The base must fit the kernel,
  // because columns and pointers are built with it.
  const band<I, T> a(state.range(0), base, state.range(1));
  // The matrix is square, so its row count sizes x as well as y.
  auto x = buffer<T>(a.rows), y = buffer<T>(a.rows);
  const I one = 1;
  // Alpha is one and beta zero, so the product is neither scaled nor added to older values of y.
  const T alpha = number<T>(1), beta{};
  race(
      state, a.bytes(),
      [&] {
        // Starts and ends of rows come from one array: the end of a row is the start of the next,
        // hence the pointers shifted by one. This needs rows without gaps, which a single pointer
        // array implies.
        kernel(&one, &a.rows, &a.rows, &a.rows, &alpha, a.values.get(), a.columns.get(), a.pointers.get(),
               a.pointers.get() + 1, x.get(), y.get(), &beta);
      },
      traffic_limit(traffic::reading, a.bytes()));
}

// Other than product(), a solve has one vector and no range of rows: the sequential kernel takes
// the whole triangle at once.
template <class I, class T>
static void solve(benchmark::State &state, void(*kernel) ZELK_SVOUT_SEQ_ARGS(I, T), int base) {
  const band<I, T> a(state.range(0), base, state.range(1));
  // x is both right side and solution. Starting from zeros keeps it zero, so thousands of repeated
  // solves can't overflow or drift into tiny, slow numbers.
  auto x = buffer<T>(a.rows, 0);
  const T alpha = number<T>(1);
  race(
      state, a.bytes(),
      [&] {
        kernel(&a.rows, &alpha, a.values.get(), a.columns.get(), a.pointers.get(), a.pointers.get() + 1, x.get());
      },
      traffic_limit(traffic::reading, a.bytes()));
}

template <class Run, class Kernel> static void add(const std::string &name, Run run, Kernel kernel, int base) {
  // Four row lengths, each uniform and mixed: eight cases for a kernel.
  add_race(name, 8, run, kernel, base)->ArgNames({"length", "mixed"})->ArgsProduct({{5, 12, 20, 30}, {0, 1}});
}

// Registers each kernel twice, with 32-bit and 64-bit indices, from libraries that differ in their
// prefix. Wider indices raise an entry of doubles from 12 to 16 bytes. The base is read from the
// fifth character of the name: 0 in dcsr0ng__c, 1 in dcsr1ng__f.
#define ADD(run, T, name, form)                                                                                        \
  add(#name #form "/i4", run<int32_t, T>, zelk_spblas_lp64_avx2_##name##form, #name[4] - '0');                         \
  add(#name #form "/i8", run<int64_t, T>, zelk_spblas_avx2_##name##form, #name[4] - '0');

// Runs during static initialization, so the races exist before main() starts.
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
  ADD(product, zelk_complex_double, zcsr0ng__c, __mvout_par)
  ADD(product, zelk_complex_double, zcsr1ng__f, __mvout_par)
  ADD(product, zelk_complex_float, ccsr0ng__c, __mvout_par)
  ADD(product, zelk_complex_float, ccsr1ng__f, __mvout_par)
  ADD(product, zelk_complex_double, zcsr0ntlnc, __mvout_par)
  ADD(product, zelk_complex_float, ccsr0ntlnc, __mvout_par)
  ADD(product, zelk_complex_double, zcsr1tg__f, __mvout_par)
  ADD(product, zelk_complex_float, ccsr1tg__f, __mvout_par)
  ADD(product, zelk_complex_double, zcsr0nslnc, __mvout_par)
  ADD(product, zelk_complex_double, zcsr0nhlnc, __mvout_par)
  ADD(product, zelk_complex_double, zcsr1nhluf, __mvout_par)
  ADD(product, zelk_complex_float, ccsr0nslnc, __mvout_par)
  ADD(product, zelk_complex_float, ccsr0nsluc, __mvout_par)
  ADD(product, zelk_complex_float, ccsr0nal_c, __mvout_par)
  ADD(product, zelk_complex_float, ccsr0nhlnc, __mvout_par)
  ADD(product, zelk_complex_float, ccsr1nhluf, __mvout_par)
  ADD(solve, zelk_complex_double, zcsr0ntlnc, __svout_seq)
  ADD(solve, zelk_complex_float, ccsr0ntlnc, __svout_seq)
  ADD(solve, zelk_complex_double, zcsr0ttlnc, __svout_seq)
  return true;
}();

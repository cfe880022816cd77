// Matrix copies, transpositions and sums against the traffic that they must cause.
#include "zelk_avx2/trans.h"
#include "bench/support/limits.h"
#include "tests/support/elements.h"

using namespace zelk;
using namespace zelk::bench;
using zelk::test::number;

// Out of place, on this thread. `alpha` 1 moves the elements.
template <class T>
static void copy(benchmark::State &state, void(*kernel) ZELK_OMATCOPY2_ARGS(T), char trans, double alpha) {
  const size_t n = state.range(0);
  auto a = buffer<T>(n * n), b = buffer<T>(n * n);
  // Every element is read once and written once. The leading 2.0 makes the whole product floating
  // point. For doubles, n = 1000 gives 16 MB, which the limit copies with memcpy, and n = 5000
  // gives 400 MB, which it streams.
  const double bytes = 2.0 * n * n * sizeof(T);
  race(
      state, bytes, [&] { kernel('C', trans, n, n, number<T>(alpha, 0), a.get(), n, 1, b.get(), n, 1); },
      traffic_limit(traffic::copying, bytes));
}

template <class T>
static void in_place(benchmark::State &state, void(*kernel) ZELK_IMATCOPY_ARGS(T), char trans, double alpha) {
  // Square, so that rows, columns and both leading dimensions stay n after a transposition, and
  // the next call can work on what this one left. With alpha 2 the elements double at every call,
  // growing away from the slow denormal range.
  const size_t n = state.range(0);
  auto a = buffer<T>(n * n);
  // The same memory counts twice, as in the updating limit: for 256 and doubles that is 1,048,576
  // bytes, and the limit updates 65,536 doubles, as many as the matrix has.
  const double bytes = 2.0 * n * n * sizeof(T);
  race(
      state, bytes, [&] { kernel('C', trans, n, n, number<T>(alpha, 0), a.get(), n, n); },
      traffic_limit(traffic::updating, bytes));
}

// The limit reads as much as it writes; a sum reads twice as much.
template <class T>
static void add(benchmark::State &state, void(*kernel) ZELK_OMATADD_ARGS(T), char transa, char transb) {
  const size_t n = state.range(0);
  auto a = buffer<T>(n * n), b = buffer<T>(n * n), c = buffer<T>(n * n);
  // For n = 5000 and doubles this is 600 MB: the sum reads 400 and writes 200, the limit reads 300
  // and writes 300.
  const double bytes = 3.0 * n * n * sizeof(T);
  race(
      state, bytes,
      [&] {
        kernel('C', transa, transb, n, n, number<T>(0.5, 1), a.get(), n, number<T>(0.25, 1), b.get(), n, c.get(), n);
      },
      traffic_limit(traffic::copying, bytes));
}

// A thousand small matrices out of place, shared out by the core library.
template <class T> static void batch(benchmark::State &state, void(*kernel) ZELK_OMATCOPY_BATCH_STRIDED_ARGS(T)) {
  // Matrices lie back to back, size elements apart. A thousand of them take 1 MB of traffic at n =
  // 8 in doubles and 160 MB at n = 100.
  const size_t n = state.range(0), size = n * n, matrices = 1000;
  auto a = buffer<T>(size * matrices), b = buffer<T>(size * matrices);
  const double bytes = 2.0 * size * matrices * sizeof(T);
  race(
      state, bytes, [&] { kernel('C', 'T', n, n, number<T>(1, 0), a.get(), n, size, b.get(), n, size, matrices); },
      traffic_limit(traffic::copying, bytes));
}

template <class Run, class Kernel, class... Args>
static void add_case(const char *name, Run run, Kernel kernel, std::initializer_list<int64_t> sizes, Args... args) {
  // The trailing arguments are stored as given and converted only when the body is called, so a
  // plain 1 or 2 can stand for the double alpha.
  auto *b = add_race(name, 12, run, kernel, args...);
  for (int64_t n : sizes) b->Arg(n);
}

[[maybe_unused]] static const bool added = [] {
  using c = zelk_complex_float;
  using z = zelk_complex_double;
  // Sizes within the caches, and beyond: convenient ones, odd ones, powers of two.
  add_case("copy/s/T", copy<float>, zelk_trans_avx2_zelk_somatcopy2_seq, {64, 6000, 6001, 8192}, 'T', 1);
  // At 8192 the columns are 65,536 bytes apart, so the elements of one row compete for the same
  // few cache sets. A transposition has to cope with that; 5000 and 5001 hardly show it.
  add_case("copy/d/T", copy<double>, zelk_trans_avx2_zelk_domatcopy2_seq, {64, 256, 500, 1000, 5000, 5001, 8192}, 'T',
           1);
  add_case("copy/c/C", copy<c>, zelk_trans_avx2_zelk_comatcopy2_seq, {64, 5000, 5001, 8192}, 'C', 1);
  add_case("copy/z/T", copy<z>, zelk_trans_avx2_zelk_zomatcopy2_seq, {64, 4000, 4001, 4096}, 'T', 1);
  // The same kernel as above with a factor to apply, so the difference is the cost of the
  // arithmetic.
  add_case("copy/z/T scaled", copy<z>, zelk_trans_avx2_zelk_zomatcopy2_seq, {4000, 4096}, 'T', 2);
  add_case("copy/d/N scaled", copy<double>, zelk_trans_avx2_zelk_domatcopy2_seq, {5000}, 'N', 2);
  add_case("in place/s/T", in_place<float>, zelk_trans_avx2_zelk_simatcopy, {256, 6000, 6001, 8192}, 'T', 2);
  add_case("in place/d/T", in_place<double>, zelk_trans_avx2_zelk_dimatcopy, {256, 5000, 5001, 8192}, 'T', 2);
  add_case("in place/c/T", in_place<c>, zelk_trans_avx2_zelk_cimatcopy, {256, 5000, 5001, 8192}, 'T', 2);
  add_case("in place/z/C", in_place<z>, zelk_trans_avx2_zelk_zimatcopy, {256, 4000, 4001, 4096}, 'C', 2);
  add_case("in place/d/N", in_place<double>, zelk_trans_avx2_zelk_dimatcopy, {256, 5000}, 'N', 2);
  // Moves alone: the core library shares them out.
  add_case("in place/s/T threads", in_place<float>, zelk_trans_avx2_zelk_simatcopy, {6000, 8192}, 'T', 1);
  add_case("in place/d/T threads", in_place<double>, zelk_trans_avx2_zelk_dimatcopy, {600, 1000, 2000, 5000}, 'T', 1);
  // These call the variants without _seq, while the limit still runs on a single thread, so a
  // share above 100% is possible.
  add_case("copy/d/N threads", copy<double>, zelk_trans_avx2_zelk_domatcopy2, {1000, 1500, 2000, 5000}, 'N', 2);
  add_case("copy/d/T threads", copy<double>, zelk_trans_avx2_zelk_domatcopy2, {1000, 1500, 2000, 5000}, 'T', 1);
  add_case("add/d/NT threads", add<double>, zelk_trans_avx2_zelk_domatadd, {1000, 1500, 2000, 5000}, 'N', 'T');
  add_case("add/c/TC threads", add<c>, zelk_trans_avx2_zelk_comatadd, {5000}, 'T', 'C');
  add_case("batch/d threads", batch<double>, zelk_trans_avx2_zelk_domatcopy_batch_strided, {8, 20, 100});
  // Back to the _seq variants, to be read against the add cases with threads.
  add_case("add/d/NN", add<double>, zelk_trans_avx2_zelk_domatadd_seq, {64, 5000}, 'N', 'N');
  add_case("add/d/NT", add<double>, zelk_trans_avx2_zelk_domatadd_seq, {64, 5000}, 'N', 'T');
  add_case("add/z/NN", add<z>, zelk_trans_avx2_zelk_zomatadd_seq, {64, 4000}, 'N', 'N');
  add_case("add/c/TC", add<c>, zelk_trans_avx2_zelk_comatadd_seq, {64, 5000}, 'T', 'C');
  return true;
}();

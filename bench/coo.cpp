// Coordinate matrices, row after row or shuffled: with vectors, beyond the caches, against reading as many bytes as
// must move; with dense matrices of 16 columns, against fused multiply-adds in registers. Solves by diagonals, too.
#include "bench/support/band.h"
#include "bench/support/limits.h"
#include "rounding/products.h"
#include "zelk_avx2/spblas_coo.h"
#include "zelk_avx2/spblas_dia.h"

using namespace zelk;
using namespace zelk::bench;

using I = int32_t;

// A band in coordinate form: columns and values stay those of the band, and an array of row
// indices is added.
template <class T> struct scattered {
  band<I, T> a;
  I count;
  std::shared_ptr<I> rows;

  // kind 0: rows of one length, 1: of mixed lengths, 2: shuffled.
  scattered(I length, int kind, I base, int64_t size) : a(length, base, kind == 1, size), count(a.entries) {
    // The deleter for arrays is named because a shared_ptr<I> would otherwise call plain delete on
    // memory from new[].
    rows = {new I[count], std::default_delete<I[]>()};
    // Spells out row pointers as one row index for each entry. Pointers include the base, so it is
    // subtracted for positions and added to the index. With base 1 and pointers 1 and 6, positions
    // 0 to 4 get row 1.
    for (I i = 0; i < a.rows; ++i)
      std::fill(rows.get() + a.pointers.get()[i] - base, rows.get() + a.pointers.get()[i + 1] - base, i + base);
    // A fixed start gives the same shuffle in each run, so timings stay comparable.
    uint64_t state = 1;
    for (I p = count - 1; p > 0 && kind == 2; --p) { // not far: as if rows had been built side by side
      state = state * 6364136223846793005u + 1442695040888963407u;
      // An entry moves back by less than 100 * length places, about a hundred rows: 499 at most
      // for length 5. The upper bits are taken because the low ones of such a generator repeat
      // soon. max() stops at the first entry.
      const I q = std::max<I>(0, p - I((state >> 33) % (100 * length)));
      // All three arrays swap together, or entries would change their place in the matrix. The
      // band's pointers no longer describe the order afterwards.
      std::swap(rows.get()[p], rows.get()[q]);
      std::swap(a.columns.get()[p], a.columns.get()[q]);
      std::swap(a.values.get()[p], a.values.get()[q]);
    }
  }
  // Each entry has a value and two indices, and each row three vector elements. Five doubles a row
  // make 5 * 16 + 24 = 104 bytes.
  double bytes() const { return double(count) * (sizeof(T) + 2 * sizeof(I)) + double(a.rows) * 3 * sizeof(T); }
};

static constexpr int64_t far_size = 128 << 20;

template <class T> static void product(benchmark::State &state, void(*kernel) ZELK_COO_MVOUT_PAR_ARGS(I, T), I base) {
  const scattered<T> s(state.range(0), state.range(1), base, far_size);
  auto x = buffer<T>(s.a.rows), y = buffer<T>(s.a.rows);
  const I one = 1;
  const T alpha = number<T>(1);
  race(
      state, s.bytes(),
      [&] {
        kernel(&one, &s.count, &s.a.rows, &s.a.rows, &alpha, s.a.values.get(), s.rows.get(), s.a.columns.get(),
               &s.count, x.get(), y.get());
      },
      traffic_limit(traffic::reading, s.bytes()));
}

template <class T> static void solve(benchmark::State &state, void(*kernel) ZELK_COO_SVOUT_ARGS(I, T), I base) {
  const scattered<T> s(state.range(0), state.range(1), base, far_size);
  // Solved in place from zeros, which stay zeros, so any number of runs works on the same values.
  auto x = buffer<T>(s.a.rows, 0);
  race(
      state, s.bytes(),
      [&] {
        kernel(&s.a.rows, nullptr, nullptr, s.a.values.get(), s.rows.get(), s.a.columns.get(), &s.count, nullptr,
               x.get());
      },
      traffic_limit(traffic::reading, s.bytes()));
}

template <class T>
static void matrix_product(benchmark::State &state, void(*kernel) ZELK_COO_MMOUT_ARGS(I, T), I base) {
  // 8 MiB here, not far_size, as the race is against arithmetic.
  const scattered<T> s(state.range(0), state.range(1), base, 8 << 20);
  // With base 1 the dense matrices are stored by columns, so the leading dimension is the row
  // count; with base 0 it is the 16 columns.
  const I one = 1, n = 16, ld = base ? s.a.rows : n;
  auto b = buffer<T>(int64_t(s.a.rows) * n), c = buffer<T>(int64_t(s.a.rows) * n);
  const T alpha = number<T>(0.5), beta{};
  // Two operations for each entry and column, or eight for complex numbers.
  const double operations = double(s.count) * n * (is_complex<T> ? 8 : 2);
  race(
      state, operations,
      [&] {
        kernel(&one, &n, &s.a.rows, &s.a.rows, &alpha, s.a.values.get(), s.rows.get(), s.a.columns.get(), &s.count,
               b.get(), &ld, c.get(), &ld, &beta);
      },
      arithmetic_limit<real_of<T>>(operations));
}

// Four diagonals below the main one, the first of them `length` away.
template <class T>
static void solve_by_diagonals(benchmark::State &state, void(*kernel) ZELK_DIA_SVOUT_LOWER_ARGS(I, T), I) {
  // Five diagonals of m numbers fill far_size: 3355443 rows of doubles. first, last and main count
  // from one in `distances`, so 1 to 4 are the lower diagonals and 5 the main one. The unnamed
  // base is not needed.
  const I length = state.range(0), m = far_size / sizeof(T) / 5, first = 1, last = 4, main = 5;
  // Ascending, with the main diagonal at the end, where `main` points. Length 8 gives -32, -24,
  // -16, -8 and 0.
  const I distances[] = {-4 * length, -3 * length, -2 * length, -length, 0};
  auto values = buffer<T>(int64_t(m) * 5), x = buffer<T>(m, 0);
  // Five diagonals, and x both read and written: seven numbers a row.
  const double bytes = double(m) * 7 * sizeof(T);
  race(
      state, bytes, [&] { kernel(&m, values.get(), &m, distances, x.get(), &first, &last, nullptr, &main); },
      traffic_limit(traffic::reading, bytes));
}

// The fifth character of the name is the index base, as in dcoo1ng__f, so names passed here must
// keep that digit in its place. Four lengths and three kinds make twelve cases for each kernel.
#define ADD(run, T, name, form)                                                                                        \
  add_race(#name #form, 8, run<T>, zelk_spblas_lp64_avx2_##name##form, #name[4] - '0')                                 \
      ->ArgNames({"length", "kind"})                                                                                   \
      ->ArgsProduct({{2, 5, 12, 30}, {0, 1, 2}});

[[maybe_unused]] static const bool added = [] {
  ADD(product, double, dcoo0ng__c, __mvout_par)
  ADD(product, double, dcoo1ng__f, __mvout_par)
  ADD(product, double, dcoo0ntlnc, __mvout_par)
  ADD(product, double, dcoo0nslnc, __mvout_par)
  ADD(product, zelk_complex_float, ccoo0ng__c, __mvout_par)
  ADD(product, zelk_complex_double, zcoo0ng__c, __mvout_par)
  ADD(solve, double, dcoo0ntlnc, __svout_seq)
  ADD(solve, float, scoo0ntlnc, __svout_seq)
  ADD(solve, zelk_complex_double, zcoo0ntlnc, __svout_seq)
  ADD(matrix_product, double, dcoo0ng__c, __mmout_par)
  ADD(matrix_product, double, dcoo1ng__f, __mmout_par)
  ADD(matrix_product, double, dcoo0nslnc, __mmout_par)
  ADD(matrix_product, zelk_complex_double, zcoo0ng__c, __mmout_par)
  ADD(matrix_product, zelk_complex_double, zcoo1ng__f, __mmout_par)
#define ADD_DIAGONALS(T, name)                                                                                         \
  add_race(#name, 8, solve_by_diagonals<T>, zelk_spblas_lp64_avx2_##name, 1)                                           \
      ->ArgName("length")                                                                                              \
      ->ArgsProduct({{1, 8, 300, 90000}});
  ADD_DIAGONALS(double, ddia1ntlnf__svout_seq)
  ADD_DIAGONALS(double, ddia1ttlnf__svout_seq)
  return true;
}();

// Dense factors and norms: against the fused multiply-adds that the processor can do in registers, norms against
// reading their matrix.
#include <random>

#include "bench/support/limits.h"
#include "rounding/products.h"
#include "zelk_avx2/lapack.h"
#include "zelk_avx2/lapack_lu.h"
#include "zelk_avx2/lapack_norms.h"
#include "zelk_avx2/lapack_qr.h"

using namespace zelk;
using namespace zelk::bench;

// Races dense LAPACK kernels of four element types on column-major square matrices of order 100,
// 200 and 400. The initialiser of `added` runs before main and calls add for each type, which
// registers a table of cases. A case pairs a race (factors, solves or norms) with its amount of
// work and a function to run; the race builds one square and hands it to that function again and
// again. The square is not reset between calls, so a case must leave its operand fit for the next
// call or work on a copy.
template <class T> struct functions;
// The names are pasted, so t must be a bare letter: FUNCTIONS(d, double) makes
// functions<double>::lange stand for zelk_lapack_ps_avx2_xdlange, and getrf for
// zelk_lapack_ps_avx2_dgetrf_small.
#define FUNCTIONS(t, T)                                                                                                \
  template <> struct functions<T> {                                                                                    \
    static constexpr auto lange = zelk_lapack_ps_avx2_x##t##lange;                                                     \
    static constexpr auto lansy = zelk_lapack_ps_avx2_x##t##lansy;                                                     \
    static constexpr auto potrf = zelk_lapack_ps_avx2_##t##potrf_small;                                                \
    static constexpr auto potrf_l = zelk_lapack_ps_avx2_##t##potrf_l_small;                                            \
    static constexpr auto potrf_u = zelk_lapack_ps_avx2_##t##potrf_u_small;                                            \
    static constexpr auto getc2 = zelk_lapack_ps_avx2_##t##getc2;                                                      \
    static constexpr auto getrf = zelk_lapack_ps_avx2_##t##getrf_small;                                                \
    static constexpr auto getrs = zelk_lapack_ps_avx2_##t##getrs_small;                                                \
    static constexpr auto getri = zelk_lapack_ps_avx2_##t##getri_small;                                                \
    static constexpr auto getrinp = zelk_lapack_ps_avx2_##t##getrinp_small;                                            \
    static constexpr auto geqrf = zelk_lapack_ps_avx2_##t##geqrf_small;                                                \
  };
FUNCTIONS(s, float)
FUNCTIONS(d, double)
FUNCTIONS(c, zelk_complex_float)
FUNCTIONS(z, zelk_complex_double)

// Random numbers up to `size`, and 1 on the diagonal where these are tiny: then factors are what their matrix was, and
// can be taken again and again.
template <class T> struct square {
  using R = real_of<T>;
  int64_t n;
  // copy is scratch for the cases that must spare a, and holds the right sides in solve.
  std::shared_ptr<T> a, copy, tau, room;
  std::shared_ptr<R> work;
  // columns has no defined values until getc2 writes them; rows starts as the identity.
  std::shared_ptr<int64_t> rows, columns;
  int64_t info = 0;

  square(int64_t n, double size)
      : n(n), a(buffer<T>(n * n)), copy(buffer<T>(n * n)), tau(buffer<T>(n)), room(buffer<T>(n)), work(buffer<R>(n)),
        rows(buffer_of_places(n)), columns(buffer_of_places(n)) {
    // The default seed is fixed, so each run and each kernel sees the same matrix.
    std::mt19937 random(1);
    R *numbers = reinterpret_cast<R *>(a.get());
    // The 32 random bits are scaled to the range from -1 to 1: 3221225472 gives 1.5 - 1 = 0.5,
    // then times size. Filling plain reals covers the imaginary parts too.
    for (int64_t i = 0; i < n * n * parts<T>; ++i) numbers[i] = R(size * (random() * 0x1p-31 - 1));
    // Steps of n + 1 walk down the diagonal. The test of size ends the loop at once for the norms,
    // which pass 1.
    for (int64_t i = 0; i < n && size < 1e-6; ++i) a.get()[i * (n + 1)] = number<T>(1);
    // One-based pivots that exchange nothing. With them a can pass for finished LU factors, so
    // getrs and getri need no getrf before them.
    for (int64_t i = 0; i < n; ++i) rows.get()[i] = i + 1;
  }
  // The array deleter is needed because the memory comes from new[].
  static std::shared_ptr<int64_t> buffer_of_places(int64_t n) {
    return {new int64_t[n], std::default_delete<int64_t[]>()};
  }
};

// A plain function pointer, so the lambdas in the table must not capture anything.
template <class T> using call = void (*)(square<T> &);

// So many times n³ operations, real ones; those of complex elements are four times as many.
template <class T> static void factors(benchmark::State &state, double cubes, call<T> run) {
  // A product of two elements of 1e-9 is 1e-18, which vanishes beside the 1 on the diagonal even
  // in double.
  square<T> x(state.range(0), 1e-9);
  // For n = 100 and a third of a cube this is 333,333 operations for real elements and 1,333,333
  // for complex ones. Starting with the double cubes keeps the product out of integers.
  const double operations = cubes * x.n * x.n * x.n * parts<T> * parts<T>;
  race(
      state, operations, [&] { run(x); }, arithmetic_limit<real_of<T>>(operations));
}

// For so many right sides.
template <class T> static void solves(benchmark::State &state, double sides, call<T> run) {
  // A solve takes 2 n² operations for each right side, and dividing by n cancels one factor of the
  // cube in factors: 8 sides at n = 200 give 0.08 * 200³ = 640,000.
  factors<T>(state, 2 * sides / state.range(0), run);
}
// The right sides are the first 8 columns of copy, so n must not be below 8. It has an address,
// which getrs takes.
constexpr int64_t sides = 8;
// The letter is a template argument so that solve<T, 'N'> has the plain signature of call<T>.
template <class T, char letter> static void solve(square<T> &x) {
  const char trans = letter;
  functions<T>::getrs(&trans, &x.n, &sides, x.a.get(), &x.n, x.rows.get(), x.copy.get(), &x.n, &x.info);
}

// Reads that share of the matrix.
template <class T> static void norms(benchmark::State &state, double share, call<T> run) {
  square<T> x(state.range(0), 1);
  const double bytes = share * x.n * x.n * sizeof(T);
  race(
      state, bytes, [&] { run(x); }, traffic_limit(traffic::reading, bytes));
}

template <class T> static void add(const std::string &letter) {
  using use = functions<T>;
  using S = square<T>;
  // The meaning of work depends on the race beside it: multiples of n³ for factors, a count of
  // right sides for solves, the share of the matrix that is read for norms. lansy reads one
  // triangle, hence 0.5.
  const struct {
    const char *name;
    void (*race)(benchmark::State &, double, call<T>);
    double work;
    call<T> run;
  } cases[] = {
      {"lange/M", norms<T>, 1, [](S &x) { keep(use::lange("M", &x.n, &x.n, x.a.get(), &x.n, x.work.get())); }},
      {"lange/O", norms<T>, 1, [](S &x) { keep(use::lange("O", &x.n, &x.n, x.a.get(), &x.n, x.work.get())); }},
      {"lange/I", norms<T>, 1, [](S &x) { keep(use::lange("I", &x.n, &x.n, x.a.get(), &x.n, x.work.get())); }},
      {"lansy/MU", norms<T>, 0.5, [](S &x) { keep(use::lansy("M", "U", &x.n, x.a.get(), &x.n, x.work.get())); }},
      {"lansy/ML", norms<T>, 0.5, [](S &x) { keep(use::lansy("M", "L", &x.n, x.a.get(), &x.n, x.work.get())); }},
      {"lansy/OU", norms<T>, 0.5, [](S &x) { keep(use::lansy("O", "U", &x.n, x.a.get(), &x.n, x.work.get())); }},
      {"lansy/OL", norms<T>, 0.5, [](S &x) { keep(use::lansy("O", "L", &x.n, x.a.get(), &x.n, x.work.get())); }},
      {"potrf/U", factors<T>, 1 / 3.0, [](S &x) { use::potrf("U", &x.n, x.a.get(), &x.n, &x.info); }},
      {"potrf/L", factors<T>, 1 / 3.0, [](S &x) { use::potrf("L", &x.n, x.a.get(), &x.n, &x.info); }},
      {"potrf_u", factors<T>, 1 / 3.0, [](S &x) { use::potrf_u("U", &x.n, x.a.get(), &x.n, &x.info); }},
      {"potrf_l", factors<T>, 1 / 3.0, [](S &x) { use::potrf_l("L", &x.n, x.a.get(), &x.n, &x.info); }},
      {"getc2", factors<T>, 2 / 3.0,
       [](S &x) { use::getc2(&x.n, x.a.get(), &x.n, x.rows.get(), x.columns.get(), &x.info); }},
      {"getrf", factors<T>, 2 / 3.0, [](S &x) { use::getrf(&x.n, &x.n, x.a.get(), &x.n, x.rows.get(), &x.info); }},
      {"getrf/exchanges", factors<T>, 2 / 3.0,
       [](S &x) { // the large elements lie above the diagonal
         // Shifting by one element moves the 1 of column j from row j to row j - 1: for n = 100,
         // a[101] lands in copy[100], the top of column 1. Copying each time is part of the raced
         // call, as getrf overwrites its input.
         std::copy_n(x.a.get() + 1, x.n * x.n - 1, x.copy.get());
         use::getrf(&x.n, &x.n, x.copy.get(), &x.n, x.rows.get(), &x.info);
       }},
      {"getrs/N", solves<T>, sides, solve<T, 'N'>},
      {"getrs/T", solves<T>, sides, solve<T, 'T'>},
      {"getrs/C", solves<T>, sides, solve<T, 'C'>},
      {"getri", factors<T>, 4 / 3.0,
       [](S &x) { use::getri(&x.n, x.a.get(), &x.n, x.rows.get(), x.room.get(), &x.n, &x.info); }},
      {"getrinp", factors<T>, 4 / 3.0, [](S &x) { use::getrinp(&x.n, x.a.get(), &x.n, x.room.get(), &x.n, &x.info); }},
      {"geqrf", factors<T>, 4 / 3.0,
       [](S &x) { // its vectors shrink from call to call
         std::copy_n(x.a.get(), x.n * x.n, x.copy.get());
         use::geqrf(&x.n, &x.n, x.copy.get(), &x.n, x.tau.get(), x.room.get(), &x.n, &x.info);
       }},
  };
  for (const auto &x : cases) {
    // Names read like d/getrf/exchanges; work and run go to the race after its state.
    auto *one = add_race(letter + "/" + x.name, 12, x.race, x.work, x.run);
    for (const int64_t n : {100, 200, 400}) one->Arg(n);
  }
}

[[maybe_unused]] static const bool added = [] {
  add<float>("s");
  add<double>("d");
  add<zelk_complex_float>("c");
  add<zelk_complex_double>("z");
  return true;
}();

// Products in extended precision. Double-double sums are held against the arithmetic peak, an instruction for each
// operation; sums in double against the traffic that the matrix causes.
#include "bench/support/limits.h"
#include "tests/xblas/calls.h"

using namespace zelk;
using namespace zelk::bench;
using zelk::test::routine;
using zelk::test::xblas_call;

// Operations that a term costs in double-double.
template <class T> constexpr double operations = !is_complex<T> ? (sizeof(T) == 4 ? 11 : 22) : sizeof(T) == 8 ? 56 : 88;

static constexpr int64_t diagonals = 33;

template <class T> static void product(benchmark::State &state, routine name, int32_t form, int32_t prec) {
  const bool band = name == routine::gbmv, symmetric = name >= routine::symv;
  // Of a large band matrix, as many elements as of the others.
  const int64_t order = state.range(0), n = band ? order * order / diagonals : order;
  const int64_t lda = band ? diagonals : n;
  const auto a = buffer<T>(lda * n), x = buffer<T>(n), y = buffer<T>(n);
  xblas_call<T> c{name, form, n, n, diagonals / 2, diagonals / 2, {}};
  c.p = {ZELK_BLAS_COLUMNS, {}, a.get(), lda, x.get(), nullptr, 1, {}, y.get(), 1, prec};
  reinterpret_cast<real_of<T> &>(c.p.alpha) = 1;
  const double elements = double(lda) * n;
  if (prec == ZELK_BLAS_EXTRA) {
    const double work = 2 * elements * operations<T>; // the limit counts two for an instruction
    race(
        state, work, [&] { test::run(c); }, arithmetic_limit<double>(work));
  } else {
    const double bytes = elements * sizeof(T) / (symmetric ? 2 : 1);
    race(
        state, bytes, [&] { test::run(c); }, traffic_limit(traffic::reading, bytes));
  }
}

template <class T> static void add(const char *type) {
  const struct {
    const char *name;
    routine of;
    int32_t form;
  } cases[] = {{"gemv/N", routine::gemv, ZELK_BLAS_PLAIN}, {"gemv/T", routine::gemv, ZELK_BLAS_TRANSPOSED},
               {"gbmv/N", routine::gbmv, ZELK_BLAS_PLAIN}, {"gbmv/T", routine::gbmv, ZELK_BLAS_TRANSPOSED},
               {"symv/U", routine::symv, ZELK_BLAS_UPPER}, {"symv/L", routine::symv, ZELK_BLAS_LOWER}};
  for (int32_t prec : {ZELK_BLAS_EXTRA, ZELK_BLAS_DOUBLE}) {
    for (const auto &[name, of, form] : cases) {
      const std::string all = std::string(name) + "/" + type + (prec == ZELK_BLAS_EXTRA ? "/extra" : "/double");
      auto *b = add_race(all, 9, product<T>, of, form, prec);
      if (prec == ZELK_BLAS_EXTRA) b->Arg(100);
      b->Arg(4000);
    }
  }
}

[[maybe_unused]] static const bool added = [] {
  add<float>("s");
  add<double>("d");
  add<zelk_complex_float>("c");
  add<zelk_complex_double>("z");
  return true;
}();

// Batches of small matrices: within the caches against the arithmetic peak, beyond them against memory traffic.
#include "bench/support/limits.h"
#include "tests/compact/functions.h"
#include "tests/support/elements.h"

using namespace zelk;
using namespace zelk::bench;
using zelk::test::functions;
using zelk::test::number;

constexpr int32_t layout = ZELK_COMPACT_COLUMNS, plain = ZELK_COMPACT_PLAIN, upper = ZELK_COMPACT_UPPER;
// `cached` is a switch as well as a size: measure() and add() compare with it exactly. That works
// because the constant is handed through without arithmetic.
constexpr double cached = 10e3, large = 64e6; // bytes of a batch

// Identities, whole groups of them, keep their values however often they are factored.
template <class T> struct identities {
  using R = real_of<T>;
  // `count` is in matrices, not groups, and a multiple of the group's width.
  int64_t n, count;
  // Shared: copying an identities object copies the pointer, not the numbers.
  std::shared_ptr<R> numbers;
  identities(int64_t n, int32_t format, double bytes) : n(n) {
    // A group interleaves `width` matrices, and `size` is its real numbers. For n = 4, four lanes
    // and real elements that is 4 * 4 * 4 = 64.
    const int64_t width = test::width_of<T>(format), size = n * n * width * parts<T>;
    // Rounds down, but to one group at least. Doubles with 64 numbers a group take 512 bytes, so
    // 10e3 bytes hold 19 groups; a complex group with n = 16 and four lanes takes 16384 bytes and
    // is used although it exceeds the budget.
    const int64_t groups = std::max<int64_t>(1, int64_t(bytes / (size * sizeof(R))));
    count = groups * width;
    numbers = buffer<R>(groups * size, 0);
    for (int64_t g = 0; g < groups; ++g) {
      // Diagonal elements are n + 1 elements apart, each with `width` real parts followed by the
      // imaginary ones. Only the real parts become 1. With n = 4 and four real lanes the ones
      // start at 0, 20, 40 and 60.
      for (int64_t i = 0; i < n; ++i) std::fill_n(numbers.get() + g * size + i * (n + 1) * width * parts<T>, width, 1);
    }
  }
  double bytes() const { return double(count) * n * n * sizeof(T); }
};

// `operations` are real ones for each matrix; those of a complex matrix are four times as many.
template <class T, class Work> static void measure(benchmark::State &state, const identities<T> &a, double bytes,
                                                   double operations, traffic kind, const Work &work) {
  // The factor parts * parts is 1 for real types and 4 for complex ones.
  operations *= a.count * parts<T> * parts<T>;
  // Small batches race against arithmetic. Others race against moving the batch twice: one read
  // and one written for copying, or the same one read and written back for updating.
  if (bytes == cached)
    race(state, operations, work, arithmetic_limit<real_of<T>>(operations));
  else
    race(state, 2 * a.bytes(), work, traffic_limit(kind, 2 * a.bytes()));
}

template <class T> static void gemm(benchmark::State &state, int32_t format, double bytes) {
  const int64_t n = state.range(0);
  // `b` shares the numbers of `a`, so the inputs are one batch in memory and `c` is the second:
  // the two that measure() counts as traffic. `c` needs memory of its own as it is written.
  const identities<T> a(n, format, bytes), b = a, c(n, format, bytes);
  measure(state, a, bytes, 2.0 * n * n * n, traffic::copying, [&] {
    functions<T>::gemm(layout, plain, plain, n, n, n, number<T>(1), a.numbers.get(), n, b.numbers.get(), n,
                       number<T>(0), c.numbers.get(), n, format, a.count);
  });
}

// The side is a template argument so that both versions have the signature which the table in
// add() asks for.
template <class T, int32_t side> static void trsm(benchmark::State &state, int32_t format, double bytes) {
  const int64_t n = state.range(0);
  // Solving with the identity leaves `b` an identity, so each run starts from the same numbers.
  const identities<T> a(n, format, bytes), b(n, format, bytes);
  measure(state, a, bytes, 1.0 * n * n * n, traffic::copying, [&] {
    functions<T>::trsm(layout, side, upper, plain, ZELK_COMPACT_NON_UNIT, n, n, number<T>(1), a.numbers.get(), n,
                       b.numbers.get(), n, format, a.count);
  });
}

template <class T> static void getrfnp(benchmark::State &state, int32_t format, double bytes) {
  const int64_t n = state.range(0);
  const identities<T> a(n, format, bytes);
  int64_t info;
  // Factors in place; an identity comes out as it went in. 2.0 / 3 must stay floating-point, as
  // integers would give 0. For n = 8 it makes about 341 operations a matrix.
  measure(state, a, bytes, 2.0 / 3 * n * n * n, traffic::updating,
          [&] { functions<T>::getrfnp(&layout, &n, &n, a.numbers.get(), &n, &info, &format, &a.count); });
}

template <class T> static void getrinp(benchmark::State &state, int32_t format, double bytes) {
  const int64_t n = state.range(0), lwork = 0;
  const identities<T> a(n, format, bytes);
  const auto work = buffer<real_of<T>>(64 * n);
  int64_t info;
  measure(state, a, bytes, 4.0 / 3 * n * n * n, traffic::updating, [&] {
    functions<T>::getrinp(&layout, &n, a.numbers.get(), &n, work.get(), &lwork, &info, &format, &a.count);
  });
}

template <class T> static void geqrf(benchmark::State &state, int32_t format, double bytes) {
  const int64_t n = state.range(0), lwork = 0;
  const identities<T> a(n, format, bytes);
  // n factors for each matrix. Since count covers whole groups, the lanes of the last group have
  // room, too. Allocated as T, it holds both parts of complex factors when passed as real numbers.
  const auto tau = buffer<T>(a.count * n);
  real_of<T> work;
  int64_t info;
  measure(state, a, bytes, 4.0 / 3 * n * n * n, traffic::updating, [&] {
    functions<T>::geqrf(&layout, &n, &n, a.numbers.get(), &n, reinterpret_cast<real_of<T> *>(tau.get()), &work, &lwork,
                        &info, &format, &a.count);
  });
}

template <class T> static void potrf(benchmark::State &state, int32_t format, double bytes) {
  const int64_t n = state.range(0);
  const identities<T> a(n, format, bytes);
  int64_t info;
  measure(state, a, bytes, 1.0 / 3 * n * n * n, traffic::updating,
          [&] { functions<T>::potrf(&layout, &upper, &n, a.numbers.get(), &n, &info, &format, &a.count); });
}

// One function for both directions: they move the same bytes, and `packs` only decides which
// routine is called.
template <class T, bool packs> static void pack(benchmark::State &state, int32_t format, double bytes) {
  const int64_t n = state.range(0);
  const identities<T> a(n, format, bytes);
  const auto from = buffer<T>(a.count * n * n);
  std::vector<T *> matrices;
  // The routines take one pointer for each matrix. These lie n * n elements apart in a single
  // buffer.
  for (int64_t t = 0; t < a.count; ++t) matrices.push_back(from.get() + t * n * n);
  // Packing does no arithmetic, so even the cached size is measured against traffic, without
  // measure().
  race(
      state, 2 * a.bytes(),
      [&] {
        if constexpr (packs)
          functions<T>::pack(layout, n, n, matrices.data(), n, a.numbers.get(), n, format, a.count);
        else
          functions<T>::unpack(layout, n, n, matrices.data(), n, a.numbers.get(), n, format, a.count);
      },
      traffic_limit(traffic::copying, 2 * a.bytes()));
}

template <class T> static void add(const char *type) {
  // Everything here must fit one function type, with format and bytes as the only extra arguments.
  const std::pair<const char *, void (*)(benchmark::State &, int32_t, double)> routines[] = {
      {"gemm", gemm<T>},         {"trsm/left", trsm<T, ZELK_COMPACT_LEFT>},
      {"getrfnp", getrfnp<T>},   {"trsm/right", trsm<T, ZELK_COMPACT_RIGHT>},
      {"getrinp", getrinp<T>},   {"geqrf", geqrf<T>},
      {"potrf", potrf<T>},       {"pack", pack<T, true>},
      {"unpack", pack<T, false>}};
  for (const auto &[name, run] : routines) {
    // Each format decides through width_of() how many matrices share a group, and so the count
    // that a batch of given bytes holds.
    for (int32_t format : {181, 182, 183}) {
      for (double bytes : {cached, large}) {
        const std::string where = bytes == cached ? "/cached" : "/large";
        auto *b =
            add_race(std::string(name) + "/" + type + "/" + std::to_string(format) + where, 9, run, format, bytes);
        // Nine routines, three formats, two batch sizes and three orders make 162 cases for each
        // element type.
        for (int64_t n : {4, 8, 16}) b->Arg(n);
      }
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

// Factors of symmetric indefinite matrices with blocks of order 1 and 2 on the diagonal. A rests on its lower triangle;
// the upper one is the same matrix with rows and columns counted from the end.
#include <cmath>
#include <utility>

#include "simd/element_register.h"
#include "zelk_avx2/lapack.h"

namespace zelk {

template <class T> struct stored_triangle {
  bool upper;
  int64_t n;
  T *a;
  int64_t lda;

  // Where row or column k lies.
  int64_t place(int64_t k) const { return upper ? n - 1 - k : k; }
  unaligned<T> &at(int64_t i, int64_t j) const { return anywhere(a)[place(i) + place(j) * lda]; }
  // Rows i to the end of a column, in the order of memory.
  T *rows_from(int64_t i, int64_t column) const { return a + (upper ? 0 : i) + place(column) * lda; }
};

// The largest element of column k below the diagonal, the first one in memory. A NaN is never taken.
template <class T> static std::pair<T, int64_t> largest_below(const stored_triangle<T> &x, int64_t k) {
  T largest = 0;
  int64_t row = x.upper ? x.n - 1 : k + 1;
  for (int64_t step = 0; step < x.n - k - 1; ++step) {
    const int64_t i = x.upper ? x.n - 1 - step : k + 1 + step;
    const T size = std::fabs(x.at(i, k));
    if (size > largest) largest = size, row = i;
  }
  return {largest, row};
}

// The largest element beside the diagonal in row r and column r, from column k on.
template <class T> static T largest_around(const stored_triangle<T> &x, int64_t k, int64_t r) {
  T largest = largest_below(x, r).first;
  for (int64_t j = k; j < r; ++j) {
    const T size = std::fabs(x.at(r, j));
    if (size > largest) largest = size;
  }
  return largest;
}

// Rows and columns p and q, p < q, of what isn't factored yet.
template <class T> static void exchange(const stored_triangle<T> &x, int64_t p, int64_t q) {
  for (int64_t i = p + 1; i < q; ++i) std::swap(x.at(i, p), x.at(q, i));
  std::swap(x.at(p, p), x.at(q, q));
  for (int64_t i = q + 1; i < x.n; ++i) std::swap(x.at(i, p), x.at(i, q));
}

template <class T> static void step_of_one(const stored_triangle<T> &x, int64_t k, bool divides) {
  const T pivot = x.at(k, k), inverse = 1 / pivot;
  const auto scaled = [=]<class V>(V v) { return divides ? v / broadcast<V>(pivot) : v * broadcast<V>(inverse); };
  // Of two factors, that of the smaller index is scaled first.
  for (int64_t j = k + 1; j < x.n; ++j) {
    const T own = x.at(j, k), factor = scaled(own);
    const T *column = x.rows_from(j, k);
    T *c = x.rows_from(j, j);
    each_register<T>(0, x.n - j, [&]<class V>(V, int64_t i) {
      const V v = load<V>(column + i), old = load<V>(c + i);
      store(c + i, x.upper ? fma(-scaled(v), broadcast<V>(own), old) : fma(broadcast<V>(-factor), v, old));
    });
  }
  T *column = x.rows_from(k + 1, k);
  each_register<T>(0, x.n - k - 1, [&]<class V>(V, int64_t i) { store(column + i, scaled(load<V>(column + i))); });
}

template <class T> static void step_of_two(const stored_triangle<T> &x, int64_t k, bool divides) {
  // The block is [p b; b q] in the order of memory.
  const int64_t first = x.upper ? k + 1 : k, second = x.upper ? k : k + 1;
  const T p = x.at(first, first), b = x.at(k + 1, k), q = x.at(second, second);
  const bool quotient = divides || (!x.upper && x.n < (sizeof(T) == 4 ? 60 : 45));
  const T ratio = quotient ? q / b : 1 / b * q, inverse = 1 / b;
  const T determinant = fma(p, ratio, -b), scale = 1 / determinant;
  for (int64_t j = k + 2; j < x.n; ++j) {
    const T u = x.at(j, first), v = x.at(j, second);
    const T w1 = divides ? fma(ratio, u, -v) / determinant : fma(ratio, u, -v) * scale;
    const T w2 = divides ? fma(v / b, p, -u) / determinant : fma(inverse, v * p, -u) * scale;
    const T *columns[] = {x.rows_from(j, first), x.rows_from(j, second)};
    T *c = x.rows_from(j, j);
    each_register<T>(0, x.n - j, [&]<class V>(V, int64_t i) {
      const V product = broadcast<V>(w1) * load<V>(columns[0] + i);
      store(c + i, fma(broadcast<V>(-w2), load<V>(columns[1] + i), -product) + load<V>(c + i));
    });
    x.at(j, first) = w1;
    x.at(j, second) = w2;
  }
}

template <class T> static void factor(const stored_triangle<T> &x, int64_t *ipiv, int64_t *info) {
  constexpr T alpha = T(0.6403882032022076); // (1 + √17) / 8
  // Beyond these, products of two elements could leave the range: quotients come first.
  constexpr T least = sizeof(T) == 4 ? 0x1p-60 : 0x1p-500, most = 1 / least;
  const auto is_far = [](T size) { return !(size >= least && size <= most); };
  const auto record = [&](int64_t k, int64_t p, int sign) {
    store<int64_t>(ipiv + x.place(k), sign * (x.place(p) + 1));
  };

  for (int64_t k = 0; k < x.n;) {
    const T own = std::fabs(x.at(k, k));
    const auto [below, row] = largest_below(x, k);
    if ((own > below ? own : below) == 0) {
      if (load<int64_t>(info) == 0) store<int64_t>(info, x.place(k) + 1);
      record(k, k, 1);
      ++k;
      continue;
    }
    int64_t p = k;
    bool in_pairs = false, divides = is_far(own);
    if (!(own >= alpha * below)) {
      const T around = largest_around(x, k, row);
      const bool far = is_far(below) || is_far(around);
      const T enough = far ? alpha * below * (below / around) : alpha * below * below / around;
      // Where that vanishes, a pivot of 0 or one whose quotients overflow could seem large.
      if (!(own >= enough && std::isfinite(below / own))) {
        p = row;
        const T other = std::fabs(x.at(row, row));
        in_pairs = !(other >= alpha * around);
        divides = in_pairs ? far : is_far(other);
      }
    }
    const int64_t with = in_pairs ? k + 1 : k;
    if (p != with) {
      if (in_pairs) std::swap(x.at(k + 1, k), x.at(p, k));
      exchange(x, with, p);
    }
    record(k, p, in_pairs ? -1 : 1);
    if (in_pairs) {
      record(k + 1, p, -1);
      step_of_two(x, k, divides);
      k += 2;
    } else {
      if (k + 1 < x.n) step_of_one(x, k, divides);
      ++k;
    }
  }
}

} // namespace zelk

#define DEFINE(T, t, triangle, upper)                                                                                  \
  void zelk_lapack_ps_avx2_##t##sytrf_##triangle##_small ZELK_SYTRF_ARGS(T) {                                          \
    (void)uplo;                                                                                                        \
    zelk::factor<T>({upper, *n, a, *lda}, ipiv, info);                                                                 \
  }
DEFINE(float, s, l, false)
DEFINE(float, s, u, true)
DEFINE(double, d, l, false)
DEFINE(double, d, u, true)

// Scalar models of the factorizations run on one matrix after another; this holds a routine against its model.
#pragma once

#include <cfenv>

#include "core/zelk_core_settings.h"
#include "tests/compact/batches.h"

namespace zelk::test {

// Groups of 256 bits round natively on processors 4 and 5.
struct way {
  int32_t format;
  bool native;
};
inline const way ways[] = {{181, false}, {182, true}, {182, false}, {183, false}};
inline std::string name(const way &x) { return told(x.format, x.native ? "native" : "generic"); }

struct on_processor {
  explicit on_processor(int code) { zelk_core_set_processor(ZELK_CORE_CPU_DETECT, code); }
  explicit on_processor(const way &x) : on_processor(x.native ? 5 : 6) {}
  ~on_processor() { zelk_core_set_processor(ZELK_CORE_CPU_DETECT, -1); }
  on_processor(const on_processor &) = delete;
};

// Divisions by 0 and invalid operations end the program while it lives.
struct exceptions_unmasked {
  exceptions_unmasked() {
    std::feclearexcept(FE_ALL_EXCEPT);
    feenableexcept(FE_DIVBYZERO | FE_INVALID);
  }
  ~exceptions_unmasked() { fedisableexcept(FE_ALL_EXCEPT); }
};

template <class T> struct dense {
  int64_t rows, columns;
  std::vector<T> elements;
  dense(int64_t rows, int64_t columns) : rows(rows), columns(columns), elements(rows * columns) {}
  T &operator()(int64_t i, int64_t j) { return elements[i + j * rows]; }
};
template <class T> dense<T> matrix_of(const compact_batch<T> &from, int64_t t) {
  dense<T> x(from.rows, from.columns);
  for (int64_t i = 0; i < x.rows; ++i) {
    for (int64_t j = 0; j < x.columns; ++j) x(i, j) = from.get(t, i, j);
  }
  return x;
}
template <class T> void put_back(compact_batch<T> &to, int64_t t, dense<T> &x) {
  for (int64_t i = 0; i < x.rows; ++i) {
    for (int64_t j = 0; j < x.columns; ++j) to.set(t, i, j, x(i, j));
  }
}

// x·y. The parts of a complex product have one rounded and one fused product each: `first` fuses that of the real
// parts in the real part, `by_x` that of x's real part in the imaginary one.
template <class T> T complex_product(T x, T y, bool first, bool by_x) {
  if constexpr (!is_complex<T>)
    return x * y;
  else
    return {first ? std::fma(x.re, y.re, -(x.im * y.im)) : std::fma(-x.im, y.im, x.re * y.re),
            by_x ? std::fma(x.re, y.im, x.im * y.re) : std::fma(x.im, y.re, x.re * y.im)};
}

// sum + x·y, with all products fused: those with the real part of y first.
template <class T> T add_fused(T sum, T x, T y) {
  if constexpr (!is_complex<T>)
    return std::fma(x, y, sum);
  else
    return {std::fma(-x.im, y.im, std::fma(x.re, y.re, sum.re)), std::fma(x.re, y.im, std::fma(x.im, y.re, sum.im))};
}

template <class T> T smith(T d) {
  if (std::fabs(d.re) >= std::fabs(d.im)) {
    const auto t = d.im / d.re, q = 1 / std::fma(t, d.im, d.re);
    return {std::fma(t, decltype(t)(0), decltype(t)(1)) * q, -t * q};
  }
  const auto t = d.re / d.im, q = 1 / std::fma(t, d.re, d.im);
  return {t * q, std::fma(t, decltype(t)(0), decltype(t)(-1)) * q};
}

// `by_real` fuses the square of the real part.
template <class T> T inverse_of(T d, bool native, bool by_real = true) {
  if constexpr (!is_complex<T>) {
    return 1 / d;
  } else {
    if (!native) return smith(d);
    const auto s = by_real ? std::fma(d.re, d.re, d.im * d.im) : std::fma(d.im, d.im, d.re * d.re);
    return {d.re / s, -d.im / s};
  }
}

} // namespace zelk::test

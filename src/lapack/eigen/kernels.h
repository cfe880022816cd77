// The loops that the phases of the eigenproblem share.
#pragma once

#include "dense/runs.h"
#include "lapack/reflector.h"
#include "rounding/orders.h"
#include "rounding/rotations.h"
#include "rounding/terms.h"
#include "simd/element_register.h"

namespace zelk {

// A matrix by columns. Rows and columns count from 0.
struct real_matrix {
  double *first;
  int64_t ld;
  double *at(int64_t i, int64_t j) const { return first + i + j * ld; }
  unaligned<double> &operator()(int64_t i, int64_t j) const { return *anywhere(at(i, j)); }
};

// √(x² + y²), without squares that leave the range.
inline double pair_length(double x, double y) {
  if (std::isnan(x) || std::isnan(y)) return x + y;
  const double a = std::fabs(x), b = std::fabs(y), most = std::max(a, b), least = std::min(a, b);
  if (least == 0) return most;
  const double r = least / most;
  return most * std::sqrt(fma(r, r, 1.0));
}

// The reflector of a column in which pairs are measured as above.
inline double reflector_of(int64_t count, double &alpha, double *x, bool divides) {
  const auto rest = [=] { return scaled_length<double, true>(count, x); };
  const double length = rest();
  if (length == 0) return 0;
  return make_reflector(count, alpha, x, divides, pair_length(alpha, length),
                        [&] { return pair_length(alpha, rest()); });
}

inline double dot(int64_t count, const double *x, const double *y) {
  return sum_row<quarters_16_4>(0, count, products_of(in_a_row<double>{x}, in_a_row<double>{y}));
}

inline void rotate_columns(int64_t count, double *x, double *y, double cosine, double sine) {
  each_register<double>(0, count, [=]<class V>(V, int64_t i) {
    V a = load<V>(x + i), b = load<V>(y + i);
    rotate(a, b, broadcast<V>(cosine), broadcast<V>(sine));
    store(x + i, a);
    store(y + i, b);
  });
}

// y := y + A·x for some rows and columns from a's first element on. Eight columns go over y at once.
inline void add_product(int64_t rows, int64_t columns, real_matrix a, const double *x, double *y) {
  using V = reg<double>;
  int64_t j = 0;
  for (; j + 8 <= columns; j += 8) {
    V factors[8];
#pragma GCC unroll 8
    for (int c = 0; c < 8; ++c) factors[c] = broadcast<V>(load<double>(x + j + c));
    int64_t i = 0;
    for (; i + 4 <= rows; i += 4) {
      V sum = load<V>(y + i);
#pragma GCC unroll 8
      for (int c = 0; c < 8; ++c) sum = fma(factors[c], load<V>(a.at(i, j + c)), sum);
      store(y + i, sum);
    }
    for (; i < rows; ++i) {
      const at_steps<double> row{a.at(i, j), a.ld};
      const V upper = row.take<V>(4) * load<V>(x + j + 4), sums = fma(row.take<V>(0), load<V>(x + j), upper);
      const reg<double, 2> halves = low_half(sums) + high_half(sums);
      store(y + i, (halves[0] + halves[1]) + load<double>(y + i));
    }
  }
  for (; j < columns; ++j) add_multiple(rows, load<double>(x + j), a.at(0, j), y);
}

} // namespace zelk

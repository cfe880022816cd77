// Fourier transforms by their definition, and walks over data of several dimensions.
#pragma once

#include <cmath>
#include <complex>
#include <cstdint>
#include <numbers>
#include <vector>

namespace zelk::test {

using complex_number = std::complex<double>;
using indices = std::vector<int64_t>;

// The sums over x[j] exp(sign 2 pi i jk / n), times the scale.
inline std::vector<complex_number> transformed(const std::vector<complex_number> &x, int sign, double scale = 1) {
  const int64_t n = x.size();
  std::vector<complex_number> roots(n), y(n);
  for (int64_t j = 0; j < n; ++j) roots[j] = std::polar(1.0, sign * 2 * std::numbers::pi * double(j) / double(n));
  for (int64_t k = 0; k < n; ++k) {
    double re = 0, im = 0; // a product of std::complex would look for infinities
    for (int64_t j = 0, i = 0; j < n; ++j, i = i + k < n ? i + k : i + k - n) {
      re += x[j].real() * roots[i].real() - x[j].imag() * roots[i].imag();
      im += x[j].real() * roots[i].imag() + x[j].imag() * roots[i].real();
    }
    y[k] = {scale * re, scale * im};
  }
  return y;
}

// The same along every dimension of data without gaps, the first one fastest.
inline std::vector<complex_number> transformed(const indices &lengths, std::vector<complex_number> x, int sign,
                                               double scale = 1) {
  const int64_t total = x.size();
  int64_t step = 1;
  for (const int64_t &n : lengths) {
    std::vector<complex_number> line(n);
    for (int64_t first = 0; first < total; ++first) {
      if (first / step % n) continue;
      for (int64_t j = 0; j < n; ++j) line[j] = x[first + j * step];
      line = transformed(line, sign, &n == &lengths[0] ? scale : 1);
      for (int64_t j = 0; j < n; ++j) x[first + j * step] = line[j];
    }
    step *= n;
  }
  return x;
}

// Calls visit(index) for all indices, the first one fastest.
template <class Visit> void each_index(const indices &lengths, const Visit &visit) {
  int64_t total = 1;
  for (int64_t n : lengths) total *= n;
  indices at(lengths.size());
  for (int64_t i = 0; i < total; ++i) {
    for (int64_t k = 0, rest = i; k < int64_t(lengths.size()); rest /= lengths[k++]) at[k] = rest % lengths[k];
    visit(at);
  }
}

inline int64_t place(const indices &at, const indices &strides) {
  int64_t sum = 0;
  for (size_t k = 0; k < at.size(); ++k) sum += at[k] * strides[k];
  return sum;
}

} // namespace zelk::test

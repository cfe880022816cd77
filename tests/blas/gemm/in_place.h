// Products and solves with a triangle, in place, without the framework's records.
#pragma once

#include "blas/gemm/small/triangular.h"
#include "tests/blas/gemm/gemm_tests.h"

namespace zelk::test {

// A triangle with NaN wherever nobody may look, and a right-hand side of m by n.
template <class T> struct triangular_data {
  guarded<T> a, b;
  triangular_call<T> x;

  triangular_data(const char *letters, int64_t m, int64_t n, T alpha, std::vector<T> values, std::vector<T> right)
      : a(nans<T>(values.size())), b(right) {
    const int64_t order = letters[0] == 'L' ? m : n, lda = order + 1;
    x = triangular_call_of(letters[0], letters[1], letters[2], letters[3], m, n, alpha, a.data(), lda, b.data(), m + 1);
    for (int64_t j = 0; j < order; ++j) {
      for (int64_t i = 0; i < order; ++i)
        if (x.upper ? i < j : i > j) a[i + j * lda] = values[i + j * lda];
      if (!x.unit) a[j * (lda + 1)] = values[j * (lda + 1)];
    }
  }
  triangular_data(const char *letters, int64_t m, int64_t n, T alpha)
      : triangular_data(letters, m, n, alpha, rough_numbers<T>(size(letters, m, n), 1),
                        rough_numbers<T>((m + 1) * n - 1, 2)) {}
  static size_t size(const char *letters, int64_t m, int64_t n) {
    const int64_t order = letters[0] == 'L' ? m : n;
    return (order + 1) * order - 1;
  }
};

inline std::vector<std::string> all_letters() {
  std::vector<std::string> all;
  for (const char side : {'L', 'R'})
    for (const char uplo : {'U', 'L'})
      for (const char trans : {'N', 'T', 'C'})
        for (const char diag : {'U', 'N'}) all.push_back({side, uplo, trans, diag});
  return all;
}

// The lanes of a register added in halves.
template <class R> R folded(const std::vector<R> &s) {
  if (s.size() == 4) return (s[0] + s[2]) + (s[1] + s[3]);
  return ((s[0] + s[4]) + (s[2] + s[6])) + ((s[1] + s[5]) + (s[3] + s[7]));
}

} // namespace zelk::test

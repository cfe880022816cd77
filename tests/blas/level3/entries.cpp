// Every entry in whole numbers against plain loops, for all letters, with NaN in all that must not be read, with memory
// and without.
#include <gtest/gtest.h>

#include <cmath>

#include "core/zelk_core_settings.h"
#include "tests/support/guarded.h"
#include "tests/support/matrix.h"
#include "zelk_avx2/level3.h"

namespace zelk::test {

template <class T> struct level3_of;
#define REAL_ENTRIES(letter, T)                                                                                        \
  template <> struct level3_of<T> {                                                                                    \
    static constexpr auto symm = zelk_blas_avx2_x##letter##symm, hemm = symm;                                          \
    static constexpr auto syrk = zelk_blas_avx2_x##letter##syrk, herk = syrk;                                          \
    static constexpr auto tiled_syrk = zelk_blas_avx2_##letter##syrk_pst, tiled_herk = tiled_syrk;                     \
    static constexpr auto order_four = zelk_blas_avx2_##letter##syrk_4k;                                               \
    static constexpr auto syr2k = zelk_blas_avx2_x##letter##syr2k, her2k = syr2k;                                      \
    static constexpr auto trmm = zelk_blas_avx2_x##letter##trmm, trsm = zelk_blas_avx2_x##letter##trsm;                \
  };
#define COMPLEX_ENTRIES(letter, T)                                                                                     \
  template <> struct level3_of<T> {                                                                                    \
    static constexpr auto symm = zelk_blas_avx2_x##letter##symm, hemm = zelk_blas_avx2_x##letter##hemm;                \
    static constexpr auto syrk = zelk_blas_avx2_x##letter##syrk;                                                       \
    static constexpr auto herk = zelk_blas_avx2_x##letter##herk;                                                       \
    static constexpr auto tiled_syrk = zelk_blas_avx2_##letter##syrk_pst;                                              \
    static constexpr auto tiled_herk = zelk_blas_avx2_##letter##herk_pst;                                              \
    static constexpr auto syr2k = zelk_blas_avx2_x##letter##syr2k;                                                     \
    static constexpr auto her2k = zelk_blas_avx2_x##letter##her2k;                                                     \
    static constexpr auto trmm = zelk_blas_avx2_x##letter##trmm, trsm = zelk_blas_avx2_x##letter##trsm;                \
  };
REAL_ENTRIES(s, float)
REAL_ENTRIES(d, double)
COMPLEX_ENTRIES(c, zelk_complex_float)
COMPLEX_ENTRIES(z, zelk_complex_double)

using element_types = testing::Types<float, double, zelk_complex_float, zelk_complex_double>;
template <class T> class level3 : public testing::Test {};
TYPED_TEST_SUITE(level3, element_types);

template <class T> static T nan_of() { return nans<T>(1)[0]; }

// Equal as numbers, and NaN where NaN is wanted.
template <class T> static bool matches(const std::vector<T> &got, const std::vector<T> &want) {
  const auto *p = reinterpret_cast<const real_of<T> *>(got.data()),
             *q = reinterpret_cast<const real_of<T> *>(want.data());
  bool right = got.size() == want.size();
  for (size_t i = 0; right && i < got.size() * parts<T>; ++i)
    right = p[i] == q[i] || (std::isnan(p[i]) && std::isnan(q[i]));
  return right;
}

static bool in_triangle(char uplo, int64_t i, int64_t j) { return (uplo & ~0x20) == 'U' ? i <= j : i >= j; }

// A square matrix of which one triangle is stored, with NaN in all else, and the whole matrix that it means.
enum class meaning { symmetric, hermitian, triangular, unit };
template <class T> struct half_stored {
  int64_t order, ld;
  guarded<T> stored;
  std::vector<T> whole;

  half_stored(meaning means, char uplo, int64_t order, std::vector<T> values)
      : order(order), ld(order + 1), stored(ld * order), whole(ld * order) {
    for (int64_t j = 0; j < order; ++j) {
      for (int64_t i = 0; i < order; ++i) {
        const bool mine = in_triangle(uplo, i, j),
                   mirrored = means == meaning::symmetric || means == meaning::hermitian;
        T x = mine ? values[i + j * order] : mirrored ? values[j + i * order] : T{}, seen = mine ? x : nan_of<T>();
        if (means == meaning::hermitian && !mine) x = conjugate(x);
        if (means == meaning::unit && i == j) x = number<T>(1), seen = nan_of<T>();
        if constexpr (is_complex<T>) {
          if (means == meaning::hermitian && i == j) x.im = 0, seen.im = nan_of<T>().im;
        }
        whole[i + j * ld] = x;
        stored[i + j * ld] = seen;
      }
    }
  }
  matrix_view<T> view(char letter = 'N') const { return {whole.data(), ld, letter}; }
};

template <class T> struct scalars { T alpha, beta; };
template <class T> static std::vector<scalars<T>> scalar_cases(bool real = false) {
  const auto x = [&](double re, double im) { return number<T>(re, real ? 0 : im); };
  return {{x(2, -1), x(-1, 1)}, {x(-1, 2), T{}}, {T{}, x(2, 1)}, {T{}, x(1, 0)}, {x(1, 0), x(1, 0)}};
}

// Runs a call, every 17th without memory, too: each warns on the error stream. 17 meets all letters in turn.
template <class T, class Call> static void check_call(const guarded<T> &before, const std::vector<T> &want,
                                                      const std::string &name, const Call &call) {
  static int calls = 0;
  for (const bool refused : {false, true}) {
    if (refused && ++calls % 17) return;
    guarded<T> c(before);
    const int64_t live = zelk_core_live_blocks();
    zelk_core_refuse_allocations(refused);
    call(c.data());
    zelk_core_refuse_allocations(0);
    EXPECT_TRUE(matches(c.values(), want)) << name << (refused ? " without memory" : "");
    EXPECT_EQ(zelk_core_live_blocks(), live);
  }
}

static std::string named(std::initializer_list<char> letters, std::initializer_list<int64_t> sizes) {
  std::string name(letters);
  for (const int64_t size : sizes) name += " " + std::to_string(size);
  return name;
}

TYPED_TEST(level3, products_with_symmetric_matrices) {
  using T = TypeParam;
  for (const bool hermitian : {false, true}) {
    if (hermitian && !is_complex<T>) continue;
    for (const char side : {'L', 'r'}) {
      for (const char uplo : {'u', 'L'}) {
        for (const auto &[m, n] :
             {std::pair<int64_t, int64_t>{1, 1}, {2, 3}, {7, 7}, {8, 1}, {9, 10}, {10, 9}, {11, 3}, {33, 61}, {0, 2}}) {
          const int64_t order = side == 'L' ? m : n, ldb = m + 2, ldc = m + 1, b_size = n * ldb;
          const half_stored<T> a(hermitian ? meaning::hermitian : meaning::symmetric, uplo, order,
                                 whole_numbers<T>(order * order, 1, 2));
          const guarded<T> b(whole_numbers<T>(b_size, 2, 2));
          const std::vector<T> vb = b.values();
          const matrix_view<T> first = side == 'L' ? a.view() : matrix_view<T>{vb.data(), ldb},
                               second = side == 'L' ? matrix_view<T>{vb.data(), ldb} : a.view();
          for (const auto &[alpha, beta] : scalar_cases<T>()) {
            const bool reads = !same_bits(beta, T{});
            const guarded<T> c(reads ? whole_numbers<T>(n * ldc, 3, 2) : nans<T>(n * ldc));
            const std::vector<T> want = multiplied<T>(m, n, order, alpha, first, second, beta, c.values(), ldc);
            check_call(c, want, named({hermitian ? 'h' : 's', side, uplo}, {m, n}), [&](T *to) {
              (hermitian ? level3_of<T>::hemm : level3_of<T>::symm)(&side, &uplo, &m, &n, &alpha, a.stored, &a.ld, b,
                                                                    &ldb, &beta, to, &ldc);
            });
          }
        }
      }
    }
  }
}

// One triangle of C before an update, and what it must be afterwards: whole(i, j) inside, the old NaN outside.
template <class T> struct updated_triangle {
  guarded<T> before;
  std::vector<T> want;
  updated_triangle(char uplo, int64_t n, int64_t ldc, const std::vector<T> &old, const std::vector<T> &whole,
                   bool hermitian, bool reads, bool writes)
      : before(old), want(whole) {
    for (int64_t at = 0; at < int64_t(old.size()); ++at) {
      const int64_t i = at % ldc, j = at / ldc;
      const bool inside = i < n && in_triangle(uplo, i, j);
      if (!inside || !reads) before[at] = nan_of<T>();
      if (!inside) want[at] = nan_of<T>();
      if constexpr (is_complex<T>) {
        if (hermitian && inside && i == j) before[at].im = nan_of<T>().im, want[at].im = writes ? 0 : nan_of<T>().im;
      }
    }
  }
};

TYPED_TEST(level3, updates) {
  using T = TypeParam;
  using R = real_of<T>;
  for (const bool hermitian : {false, true}) {
    if (hermitian && !is_complex<T>) continue;
    const char transposed = hermitian ? 'C' : 'T';
    for (const char trans : {'n', transposed}) {
      for (const char uplo : {'U', 'l'}) {
        for (const auto &[n, k] :
             {std::pair<int64_t, int64_t>{1, 1}, {4, 19}, {8, 0}, {25, 97}, {128, 3}, {129, 9}, {0, 1}}) {
          const bool plain = trans == 'n';
          const int64_t lda = (plain ? n : k) + 1, ldb = lda + 1, ldc = n + 2, cols = plain ? k : n;
          const guarded<T> a(whole_numbers<T>(lda * cols, 1, 2)), b(whole_numbers<T>(ldb * cols, 2, 2));
          const std::vector<T> va = a.values(), vb = b.values(), old = whole_numbers<T>(ldc * n, 3, 2);
          const char first = plain ? 'N' : transposed, second = plain ? transposed : 'N';
          const matrix_view<T> a1{va.data(), lda, first}, a2{va.data(), lda, second}, b1{vb.data(), ldb, first},
              b2{vb.data(), ldb, second};
          const auto name = [&](char of) { return named({hermitian ? 'h' : 's', of, trans, uplo}, {n, k}); };

          for (const auto &[alpha, beta] : scalar_cases<T>(hermitian)) {
            const bool reads = !same_bits(beta, T{});
            const bool writes = !(same_bits(beta, number<T>(1)) && (k == 0 || same_bits(alpha, T{})));
            const updated_triangle<T> c(uplo, n, ldc, old, multiplied<T>(n, n, k, alpha, a1, a2, beta, old, ldc),
                                        hermitian, reads, writes);
            const auto real_alpha = reinterpret_cast<const R *>(&alpha), real_beta = reinterpret_cast<const R *>(&beta);
            check_call(c.before, c.want, name('k'), [&](T *to) {
              if (hermitian)
                level3_of<T>::herk(&uplo, &trans, &n, &k, real_alpha, a, &lda, real_beta, to, &ldc);
              else
                level3_of<T>::syrk(&uplo, &trans, &n, &k, &alpha, a, &lda, &beta, to, &ldc);
            });
            check_call(c.before, c.want, name('t'), [&](T *to) {
              if (hermitian)
                level3_of<T>::tiled_herk(&uplo, &trans, &n, &k, real_alpha, a, &lda, real_beta, to, &ldc);
              else
                level3_of<T>::tiled_syrk(&uplo, &trans, &n, &k, &alpha, a, &lda, &beta, to, &ldc);
            });
            if constexpr (!is_complex<T>) {
              if (n != 4) continue;
              check_call(c.before, c.want, name('4'), [&](T *to) {
                level3_of<T>::order_four(&uplo, &trans, &n, &k, &alpha, a, &lda, &beta, to, &ldc);
              });
            }
          }
          for (auto [alpha, beta] : scalar_cases<T>()) {
            if constexpr (is_complex<T>) {
              if (hermitian) beta.im = 0;
            }
            const bool reads = !same_bits(beta, T{});
            const bool writes = !(same_bits(beta, number<T>(1)) && (k == 0 || same_bits(alpha, T{})));
            const std::vector<T> half = multiplied<T>(n, n, k, alpha, a1, b2, beta, old, ldc);
            const T other = hermitian ? conjugate(alpha) : alpha;
            const updated_triangle<T> c(uplo, n, ldc, old,
                                        multiplied<T>(n, n, k, other, b1, a2, number<T>(1), half, ldc), hermitian,
                                        reads, writes);
            check_call(c.before, c.want, name('2'), [&](T *to) {
              if (hermitian)
                level3_of<T>::her2k(&uplo, &trans, &n, &k, &alpha, a, &lda, b, &ldb, reinterpret_cast<const R *>(&beta),
                                    to, &ldc);
              else
                level3_of<T>::syr2k(&uplo, &trans, &n, &k, &alpha, a, &lda, b, &ldb, &beta, to, &ldc);
            });
          }
        }
      }
    }
  }
}

// A negative depth is none: beta = 0 clears C, and A isn't read.
TYPED_TEST(level3, negative_depths) {
  using T = TypeParam;
  const int64_t n = 4, k = -3;
  const T one = number<T>(1), zero = {};
  const std::vector<T> old = whole_numbers<T>(n * n, 1, 2);
  for (const char uplo : {'U', 'L'}) {
    std::vector<T> want = old;
    for (int64_t at = 0; at < n * n; ++at)
      if (in_triangle(uplo, at % n, at / n)) want[at] = zero;
    const auto check = [&](auto entry) {
      guarded<T> c(old);
      entry(&uplo, "N", &n, &k, &one, nullptr, &n, &zero, c, &n);
      EXPECT_TRUE(matches(c.values(), want)) << uplo;
    };
    check(level3_of<T>::syrk);
    check(level3_of<T>::tiled_syrk);
    if constexpr (!is_complex<T>) check(level3_of<T>::order_four);
  }
}

// Triangles with powers of two on the diagonal, so that solves are exact: each takes its product back.
TYPED_TEST(level3, triangular_products_and_solves) {
  using T = TypeParam;
  const T alpha = is_complex<T> ? number<T>(0, 2) : number<T>(2),
          back = is_complex<T> ? number<T>(0, -0.5) : number<T>(0.5);
  const T one = number<T>(1), zero = {};
  for (const int64_t order : {1, 2, 5, 8, 10, 11, 13, 14, 25, 36, 80, 136}) {
    for (const int64_t other : {1, 4, 19}) {
      if (order > 36 && other < 19) continue;
      std::vector<T> values = whole_numbers<T>(order * order, 1, 1);
      for (int64_t i = 0; i < order; ++i) {
        // Far from the diagonal zeros keep the numbers small.
        for (int64_t j = 0; j < order; ++j)
          if (std::abs(i - j) > 3 && (i * 7 + j) % 11) values[i + j * order] = zero;
        values[i * (order + 1)] = is_complex<T> && i % 3 == 0 ? number<T>(0, 2) : number<T>(i % 2 ? 1 : -2);
      }
      for (const char side : {'L', 'r'}) {
        const int64_t m = side == 'L' ? order : other, n = side == 'L' ? other : order, ldb = m + 1;
        const std::vector<T> x = whole_numbers<T>(ldb * n, 2, 2);
        for (const char uplo : {'U', 'l'}) {
          for (const char diag : {'u', 'N'}) {
            const half_stored<T> a(diag == 'u' ? meaning::unit : meaning::triangular, uplo, order, values);
            for (const char trans : {'n', 'T', 'C'}) {
              const matrix_view<T> b{x.data(), ldb};
              const std::vector<T> product = side == 'L'
                                                 ? multiplied<T>(m, n, order, alpha, a.view(trans), b, zero, x, ldb)
                                                 : multiplied<T>(m, n, order, alpha, b, a.view(trans), zero, x, ldb);
              const std::string name = named({side, uplo, trans, diag}, {order, other});
              const auto call = [&](auto entry, const T &factor) {
                return [=, &a, &factor](T *to) {
                  entry(&side, &uplo, &trans, &diag, &m, &n, &factor, a.stored, &a.ld, to, &ldb);
                };
              };
              check_call(guarded<T>(x), product, "trmm " + name, call(level3_of<T>::trmm, alpha));
              check_call(guarded<T>(product), x, "trsm " + name, call(level3_of<T>::trsm, back));
              if (order > 11 || trans != 'n') continue;
              std::vector<T> cleared = x;
              for (int64_t at = 0; at < ldb * n; ++at)
                if (at % ldb < m) cleared[at] = zero;
              check_call(guarded<T>(x), cleared, "trmm by 0 " + name, call(level3_of<T>::trmm, zero));
              check_call(guarded<T>(x), cleared, "trsm by 0 " + name, call(level3_of<T>::trsm, zero));
              check_call(guarded<T>(x), x, "nothing " + name, [&](T *to) {
                const int64_t none = 0;
                level3_of<T>::trsm(&side, &uplo, &trans, &diag, &m, &none, &one, nullptr, &a.ld, to, &ldb);
                level3_of<T>::trmm(&side, &uplo, &trans, &diag, &none, &n, &one, nullptr, &a.ld, to, &ldb);
              });
            }
          }
        }
      }
    }
  }
}

} // namespace zelk::test

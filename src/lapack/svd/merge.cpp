// Joins the singular vectors of two halves: those of the small matrix between them, times those of the halves.
#include <algorithm>
#include <cmath>

#include "core/zelk_core.h"
#include "core/zelk_core_gemm.h"
#include "core/zelk_core_vectors.h"
#include "lapack/scalars.h"
#include "simd/element_register.h"
#include "zelk_avx2/lapack_svd.h"

namespace zelk {

namespace {

// What differs between the two types.
template <class R> struct routines;
template <> struct routines<float> {
  static constexpr const char *name = "SLASD3";
  static constexpr auto root = zelk_lapack_ps_avx2_slasd4;
  static constexpr auto length = zelk_blas_snrm2;
  static constexpr auto multiply = zelk_blas_sgemm;
};
template <> struct routines<double> {
  static constexpr const char *name = "DLASD3";
  static constexpr auto root = zelk_lapack_ps_avx2_dlasd4;
  static constexpr auto length = zelk_blas_dnrm2;
  static constexpr auto multiply = zelk_blas_dgemm;
};

template <class R> struct stored_columns {
  R *x;
  int64_t ld;
  R *operator()(int64_t i, int64_t j) const { return x + i + j * ld; }
};

} // namespace

template <class R> static R length_of(int64_t count, const R *x) {
  const int64_t one = 1;
  return routines<R>::length(&count, x, &one);
}

// C := A·B, or C + A·B.
template <class R> static void multiply(int64_t m, int64_t n, int64_t k, stored_columns<const R> a,
                                        stored_columns<const R> b, bool adds, stored_columns<R> c) {
  const R one = 1, beta = adds;
  routines<R>::multiply("N", "N", &m, &n, &k, &one, a.x, &a.ld, b.x, &b.ld, &beta, c.x, &c.ld);
}

template <class R> static void copy_row(int64_t count, stored_columns<const R> from, stored_columns<R> to) {
  for (int64_t j = 0; j < count; ++j) store(to(0, j), load<R>(from(0, j)));
}

// The row z that has exactly the roots that were found. With it the vectors are orthogonal, however near the roots lie.
// The columns of `below` and `above` hold the poles minus and plus a root.
template <class R> static void refine_row(int64_t k, const R *poles, stored_columns<const R> below,
                                          stored_columns<const R> above, const R *signs, R *z) {
  each_register<R>(0, k,
                   [=]<class V>(V, int64_t i) { store(z + i, load<V>(below(i, k - 1)) * load<V>(above(i, k - 1))); });
  for (int64_t j = 0; j + 1 < k; ++j) {
    // Every pole meets all others.
    const auto meet = [=](int64_t first, int64_t last, R pole) {
      each_register<R>(first, last, [=]<class V>(V, int64_t i) {
        const V own = load<V>(poles + i), other = broadcast<V>(pole);
        const V ratio = load<V>(below(i, j)) * load<V>(above(i, j)) / (own - other) / (own + other);
        store(z + i, load<V>(z + i) * ratio);
      });
    };
    meet(0, j + 1, load<R>(poles + j + 1));
    meet(j + 1, k, load<R>(poles + j));
  }
  for (int64_t i = 0; i < k; ++i) store(z + i, with_sign(std::sqrt(std::fabs(load<R>(z + i))), load<R>(signs + i)));
}

// The singular values d of the small matrix, and its vectors, as long as they come out. False if a root can't be found.
template <class R> static bool find_vectors(int64_t k, const R *poles, R *z, R *d, R *signs, stored_columns<R> left,
                                            stored_columns<R> right, int64_t *info) {
  std::copy_n(anywhere(z), k, anywhere(signs));
  const R length = length_of(k, z), rho = length * length, scale = 1 / length;
  for (int64_t i = 0; i < k; ++i) store(z + i, load<R>(z + i) * scale);
  for (int64_t i = 0; i < k; ++i) {
    const int64_t which = i + 1;
    routines<R>::root(&k, &which, poles, z, left(0, i), &rho, d + i, right(0, i), info);
    if (*info) return false;
  }
  refine_row<R>(k, poles, {left.x, left.ld}, {right.x, right.ld}, signs, z);

  for (int64_t i = 0; i < k; ++i) {
    R *minus = left(0, i), *plus = right(0, i);
    each_register<R>(0, k, [=]<class V>(V, int64_t j) {
      const V x = load<V>(z + j) / load<V>(minus + j) / load<V>(plus + j);
      store(plus + j, x);
      store(minus + j, x * load<V>(poles + j));
    });
    store(minus, R(-1));
  }
  return true;
}

template <class R> static void merge ZELK_LASD3_ARGS(R) {
  const int64_t upper = *nl, lower = *nr, order = *k, rows = upper + lower + 1, cols = rows + *sqre;
  int64_t position = 0;
  if (upper < 1)
    position = 1;
  else if (lower < 1)
    position = 2;
  else if (*sqre != 0 && *sqre != 1)
    position = 3;
  if (order < 1 || order > rows)
    position = 4;
  else if (*ldq < order)
    position = 7;
  else if (*ldu < rows)
    position = 10;
  else if (*ldu2 < rows)
    position = 12;
  else if (*ldvt < cols)
    position = 14;
  else if (*ldvt2 < cols)
    position = 16;
  *info = -position;
  if (position) return zelk_serv_xerbla(routines<R>::name, &position, 6);

  const stored_columns<R> small = {q, *ldq}, left = {u, *ldu}, right = {vt, *ldvt}, half_right = {vt2, *ldvt2};
  const stored_columns<const R> half_left = {u2, *ldu2};
  const auto from = [](auto matrix, int64_t i, int64_t j) { return stored_columns<const R>{matrix(i, j), matrix.ld}; };
  const auto to = [](stored_columns<R> matrix, int64_t i, int64_t j) {
    return stored_columns<R>{matrix(i, j), matrix.ld};
  };

  if (order == 1) {
    const R value = load<R>(z);
    store(d, std::fabs(value));
    copy_row(cols, from(half_right, 0, 0), right);
    for (int64_t i = 0; i < rows; ++i) store(u + i, value > 0 ? load<R>(u2 + i) : -load<R>(u2 + i));
    return;
  }

  if (!find_vectors<R>(order, dsigma, z, d, q, left, right, info)) return;
  // Normalises the small vectors and puts their elements, `step` apart, where the halves have theirs. Several at a time
  // fill whole cache lines when they become rows.
  const auto permute = [&](stored_columns<R> vectors, int64_t step, int64_t next) {
    constexpr int64_t group = 8;
    for (int64_t i = 0; i < order; i += group) {
      const int64_t count = std::min(group, order - i);
      R sizes[group];
      for (int64_t c = 0; c < count; ++c) sizes[c] = length_of(order, vectors(0, i + c));
      for (int64_t j = 0; j < order; ++j) {
        const int64_t row = j == 0 ? 0 : idxc[j] - 1;
        for (int64_t c = 0; c < count; ++c)
          store(q + j * step + (i + c) * next, load<R>(vectors(row, i + c)) / sizes[c]);
      }
    }
  };

  // The halves' columns: the one between them, then those with upper rows only, with lower rows only, with all.
  const int64_t only_upper = ctot[0], whole = ctot[2];
  const int64_t in_lower = ctot[1] + ctot[2], first_whole = 1 + ctot[0] + ctot[1], first_lower = 1 + ctot[0];

  permute(left, 1, small.ld);
  if (order == 2) {
    multiply<R>(rows, 2, 2, half_left, from(small, 0, 0), false, left);
  } else {
    if (only_upper > 0) multiply<R>(upper, order, only_upper, from(half_left, 0, 1), from(small, 1, 0), false, left);
    if (whole > 0)
      multiply<R>(upper, order, whole, from(half_left, 0, first_whole), from(small, first_whole, 0), only_upper > 0,
                  left);
    if (only_upper == 0 && whole == 0) { // nothing but zeros
      for (int64_t j = 0; j < order; ++j) std::copy_n(anywhere(half_left(0, j)), upper, anywhere(left(0, j)));
    }
    copy_row(order, from(small, 0, 0), to(left, upper, 0));
    multiply<R>(lower, order, in_lower, from(half_left, upper + 1, first_lower), from(small, first_lower, 0), false,
                to(left, upper + 1, 0));
  }

  permute(right, small.ld, 1);
  if (order == 2) return multiply<R>(2, cols, 2, from(small, 0, 0), from(half_right, 0, 0), false, right);
  const int64_t behind = upper + 1;
  multiply<R>(order, behind, first_lower, from(small, 0, 0), from(half_right, 0, 0), false, right);
  if (whole > 0)
    multiply<R>(order, behind, whole, from(small, 0, first_whole), from(half_right, first_whole, 0), true, right);
  // The row between the halves has to lie beside the lower ones.
  const int64_t at = first_lower - 1;
  if (at > 0) {
    std::copy_n(anywhere(small(0, 0)), order, anywhere(small(0, at)));
    copy_row(cols - behind, from(half_right, 0, behind), to(half_right, at, behind));
  }
  multiply<R>(order, cols - behind, 1 + in_lower, from(small, 0, at), from(half_right, at, behind), false,
              to(right, 0, behind));
}

} // namespace zelk

#define DEFINE(T, t)                                                                                                   \
  void zelk_lapack_ps_avx2_##t##lasd3 ZELK_LASD3_ARGS(T) {                                                             \
    zelk::merge(nl, nr, sqre, k, d, q, ldq, dsigma, u, ldu, u2, ldu2, vt, ldvt, vt2, ldvt2, idxc, ctot, z, info);      \
  }
DEFINE(float, s)
DEFINE(double, d)

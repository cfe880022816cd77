// Matrices stored by diagonals, and their products entry by entry: every rounding and the order of all terms.
#pragma once

#include "rounding/products.h"
#include "storage/member.h"
#include "tests/spblas/matrices.h"
#include "tests/support/steps.h"
#include "zelk_avx2/spblas_dia.h"

namespace zelk::ZELK_WIDTH::test {

// Values in columns of `ld` elements; `rows` and `columns` are those of the matrix, all of them counted from 0.
template <class T> struct diagonals {
  int64_t rows, columns, ld;
  std::vector<index_t> distances;
  std::vector<T> values;

  bool has(int64_t i, size_t l) const { return -i <= distances[l] && distances[l] < columns - i; }
  T &at(int64_t i, size_t l) { return values[i + l * ld]; }
  const T &at(int64_t i, size_t l) const { return values[i + l * ld]; }
};

inline bool is_skew(member me) { return me.kind == matrix_kind::skew; }
inline bool has_letter_t(member me) { return me.operation == operation::transposed; }
// Rows of the product are columns of the matrix.
inline bool walks_back(member me) { return me.transposes() || (is_skew(me) && has_letter_t(me)); }

inline bool reads(member me, int64_t distance) {
  if (distance == 0) return is_used(me, 0, 0);
  const bool is_below = (distance < 0) != (is_skew(me) && has_letter_t(me));
  return is_used(me, is_below, !is_below);
}

// Values of the diagonals that a member reads, NaN everywhere else.
template <class T> diagonals<T> draw_diagonals(member me, int64_t rows, int64_t columns,
                                               const std::vector<index_t> &distances, const std::vector<T> &numbers) {
  diagonals<T> a{rows, columns, rows + 2, distances, nans<T>((rows + 2) * distances.size())};
  size_t next = 0;
  for (size_t l = 0; l < distances.size(); ++l) {
    for (int64_t i = 0; i < rows; ++i)
      if (a.has(i, l) && reads(me, distances[l])) a.at(i, l) = numbers[next++ % numbers.size()];
  }
  return a;
}

// What an entry does to an element of the product. `single`: it stands behind the last whole four. `image`: it is the
// mirror image of a symmetric or Hermitian entry.
struct update {
  bool scales_value, conjugates, subtracts, single, image;
};

template <class T> T updated(T y, T v, T x, T alpha, update u) {
  if constexpr (!is_complex<T>) {
    if (!u.scales_value) return std::fma(alpha * x, v, y);
    return std::fma(u.subtracts ? -(v * alpha) : v * alpha, x, y);
  } else {
    const T t = half_fused_product(alpha, x);
    if (u.subtracts && !u.conjugates)
      return {std::fma(-v.re, t.re, std::fma(t.im, v.im, y.re)), y.im + std::fma(-v.im, t.re, -(t.im * v.re))};
    if (u.subtracts)
      return {y.re + std::fma(-t.re, v.re, -(t.im * v.im)), std::fma(-v.re, t.im, std::fma(v.im, t.re, y.im))};
    if (!u.conjugates) return u.single ? zelk::test::add_half_fused(y, v, product_of(x, alpha)) : add_fused(y, t, v);
    if (u.single && u.image) return {(y.re + t.im * v.im) + t.re * v.re, (y.im + t.im * v.re) - t.re * v.im};
    if (u.single) return {std::fma(t.im, v.im, y.re) + t.re * v.re, std::fma(t.im, v.re, y.im) - t.re * v.im};
    return {std::fma(t.re, v.re, std::fma(t.im, v.im, y.re)), std::fma(-v.im, t.re, std::fma(v.re, t.im, y.im))};
  }
}

// C := C + alpha * op(A) * B, with B and C in columns of their own; a vector product has a single one.
template <class T> void add_product(member me, bool is_vector, int64_t m, int64_t k, T alpha, const diagonals<T> &a,
                                    const std::vector<std::vector<T>> &b, std::vector<std::vector<T>> &c) {
  const bool is_diagonal = me.kind == matrix_kind::diagonal, is_z = std::is_same_v<T, zelk_complex_double>;
  if (is_diagonal) k = m;
  if (me.is_unit()) {
    for (size_t j = 0; j < c.size(); ++j) axpy(index_t(m), alpha, b[j].data(), c[j].data());
  }
  const int64_t row_block = is_diagonal ? m : std::min<int64_t>(m, 20000);
  const int64_t column_block = is_diagonal ? k : std::min<int64_t>(k, 5000);
  const auto work = [&](int64_t rs, int64_t re, int64_t cs, int64_t ce, size_t l) {
    const int64_t d = a.distances[l];
    if (!reads(me, d) || d <= -m - k || d >= m + k) return;
    const int64_t e = walks_back(me) ? -d : d, lo = std::max(rs, cs - e), hi = std::min(re, ce - e);
    const bool is_mirrored = me.is_mirrored() && d != 0, is_hermitian = me.kind == matrix_kind::hermitian;
    for (int64_t i = lo; i < hi; ++i) {
      const int64_t q = i + e;
      const T v = a.at(walks_back(me) ? q : i, l);
      for (size_t j = 0; j < c.size(); ++j) {
        const bool stands_alone = is_vector ? i >= lo + (hi - lo) / 4 * 4 : j >= c.size() / 4 * 4;
        const auto is_single = [&](bool conjugates, bool image) {
          if (!stands_alone) return false;
          if (is_vector) return is_z && !is_mirrored;
          if (is_z) return true;
          return !conjugates && !image && !is_diagonal && (!me.is_mirrored() || d != 0);
        };
        const bool conj = is_hermitian ? is_mirrored && has_letter_t(me) : me.is_conjugated();
        c[j][i] = updated(c[j][i], v, b[j][q], alpha, {is_mirrored, conj, false, is_single(conj, false), false});
        if (!is_mirrored) continue;
        const bool image_conj = is_hermitian ? !has_letter_t(me) : me.is_conjugated();
        c[j][q] =
            updated(c[j][q], v, b[j][i], alpha, {true, image_conj, is_skew(me), is_single(image_conj, true), true});
      }
    }
  };
  for (int64_t r = 0; r < m / row_block; ++r) {
    for (int64_t s = 0; s < k / column_block; ++s) {
      for (size_t l = 0; l < a.distances.size(); ++l)
        work(r * row_block, r + 1 == m / row_block ? m : (r + 1) * row_block, s * column_block,
             s + 1 == k / column_block ? k : (s + 1) * column_block, l);
    }
  }
}

} // namespace zelk::ZELK_WIDTH::test

// Products with dense matrices once more, a dense column at a time, every rounding written out.
#pragma once

#include <cmath>
#include <vector>

#include "rounding/orders.h"
#include "simd/width.h"
#include "spblas/axpy.h"
#include "storage/member.h"
#include "tests/support/elements.h"
#include "tests/support/sums.h"

namespace zelk::ZELK_WIDTH::test {

using namespace zelk::test;

// Works out one column of C in plain scalar code, so that a kernel's result can be compared with
// it bit by bit. The free functions settle which products are rounded and which are fused, and
// column_model combines them in an order of additions that depends on type and matrix. Its
// multiply() picks the method: some return the new c[i] from one row, others write into the whole
// column because a row also reaches other elements. Old C is read from the vector that takes the
// result, so multiply() may run just once per column, and b must not be the same vector as c.
template <class T> struct entry {
  int64_t column;
  T value;
};
template <class T> using row_of = std::vector<entry<T>>;

template <class T> inline constexpr bool is_c = std::is_same_v<T, zelk_complex_float>;
template <class T> inline constexpr bool is_z = std::is_same_v<T, zelk_complex_double>;
template <class T> inline constexpr bool is_s = std::is_same_v<T, float>;

// In each part one product is rounded first and the other fused onto it: c.im * beta.im comes
// first in the real part, c.re * beta.im in the imaginary one. Swapping them can change the last
// bit.
template <class T> T scaled(T beta, T c) {
  if constexpr (is_complex<T>)
    return {std::fma(c.re, beta.re, -(c.im * beta.im)), std::fma(beta.re, c.im, c.re * beta.im)};
  else
    return beta * c;
}

// alpha times an entry, for sums over whole rows, and for what is taken away from triangles.
template <class T> T whole_factor(T a, T v, bool conjugated) {
  // The two factor functions differ only in the product rounded first. Conjugated, this one rounds
  // v.re * a.re in the real part and outside_factor() rounds v.im * a.im; plain, this one rounds
  // v.re * a.im in the imaginary part and the other v.im * a.re.
  if constexpr (is_complex<T>) {
    if (conjugated) return {std::fma(v.im, a.im, v.re * a.re), std::fma(v.re, a.im, -(v.im * a.re))};
    return {std::fma(v.re, a.re, -(v.im * a.im)), std::fma(a.re, v.im, v.re * a.im)};
  } else {
    return a * v;
  }
}
template <class T> T outside_factor(T a, T v, bool conjugated) {
  if constexpr (is_complex<T>) {
    if (conjugated) return {std::fma(v.re, a.re, v.im * a.im), std::fma(v.re, a.im, -(v.im * a.re))};
    return {std::fma(v.re, a.re, -(v.im * a.im)), std::fma(v.re, a.im, v.im * a.re)};
  } else {
    return a * v;
  }
}

// sum + t * x.
template <class T> T plus_product(T sum, T t, T x, bool rounded = false) {
  // Fused, each part is rounded twice, once per product. With `rounded` it is four times, after
  // every product and every addition, which holds only while the compiler does not contract these
  // expressions itself.
  if constexpr (is_complex<T>) {
    if (rounded) return {(sum.re + t.re * x.re) - t.im * x.im, (sum.im + t.im * x.re) + t.re * x.im};
    return {std::fma(-t.im, x.im, std::fma(x.re, t.re, sum.re)), std::fma(x.im, t.re, std::fma(x.re, t.im, sum.im))};
  } else {
    return rounded ? sum + t * x : std::fma(t, x, sum);
  }
}
template <class T> T minus(T a, T b) {
  if constexpr (is_complex<T>)
    return {a.re - b.re, a.im - b.im};
  else
    return a - b;
}

// One column: C := alpha * op(A) * B + beta * C.
template <class T> struct column_model {
  member me;
  // Rows, b and c are held by reference and must outlive the model.
  const std::vector<row_of<T>> &rows;
  T alpha, beta;
  const std::vector<T> &b;
  std::vector<T> &c;

  bool clears() const { return is_zero(beta); }
  // With beta zero the old element is not read, so a NaN in it cannot reach the result.
  T start(int64_t i) const { return clears() ? T{} : scaled(beta, c[i]); }
  bool is_inside(int64_t i, int64_t j) const { return me.is_lower() ? j < i : j > i; }
  // A stored diagonal entry does not count if the diagonal is unit: in row 2 of a lower triangle
  // column 1 is kept, column 2 only without a unit diagonal, column 3 not at all.
  bool is_kept(int64_t i, int64_t j) const { return is_inside(i, j) || (i == j && !me.is_unit()); }

  // ---- general matrices ----

  T by_columns(const row_of<T> &row, T old) const {
    const bool conjugated = me.is_conjugated();
    // Products are summed without alpha, which multiplies the finished sum below. Conjugated, the
    // real part takes its two products one by one and the imaginary part as a fused pair;
    // otherwise it is the other way round.
    const auto add = [&](T &sum, int64_t k, bool) {
      const T v = row[k].value, x = b[row[k].column];
      if constexpr (!is_complex<T>)
        sum = sum + v * x;
      else if (conjugated)
        sum = {(sum.re + x.re * v.re) + v.im * x.im, sum.im + std::fma(x.im, v.re, -(x.re * v.im))};
      else
        sum = {sum.re + std::fma(x.re, v.re, -(x.im * v.im)), (sum.im + x.re * v.im) + v.re * x.im};
    };
    const row_sum how = is_complex<T>                              ? rounded_by_4
                        : std::is_same_v<T, double> && !wide_index ? rounded_by_8
                                                                   : rounded_one_by_one;
    const T s = add_up<T>(how, row.size(), add), a = alpha, y = beta;
    // Without beta `old` has to stay out of the formula, since 0 * NaN is NaN.
    if constexpr (!is_complex<T>)
      return clears() ? a * s : std::fma(a, s, y * old);
    else if (clears())
      return {std::fma(a.re, s.re, -(a.im * s.im)), std::fma(a.im, s.re, a.re * s.im)};
    else
      return {std::fma(a.re, s.re, std::fma(y.re, old.re, std::fma(-a.im, s.im, -(old.im * y.im)))),
              std::fma(a.im, s.re, std::fma(a.re, s.im, std::fma(y.re, old.im, old.re * y.im)))};
  }

  // Column j of n.
  T by_rows(const row_of<T> &row, int64_t i, int64_t j, int64_t n) const {
    const size_t eights = row.size() / 8 * 8;
    const bool is_few = n == 4 || n == 8;
    T sum = start(i);
    const auto t = [&](size_t k) { return whole_factor(alpha, row[k].value, me.is_conjugated()); };
    const auto x = [&](size_t k) { return b[row[k].column]; };
    for (size_t k = 0; k < eights; k += 8) {
      if constexpr (is_complex<T>) {
        const bool rounds = is_z<T> ? is_few && !clears() : is_few || n == 16;
        // Products of imaginary parts are gathered apart and leave the real part once per group.
        // Entry k + 1 starts with a rounded product, entry k is fused onto it, and the loop
        // continues from k + 2.
        auto apart = t(k + 1).im * x(k + 1).im;
        apart = std::fma(t(k).im, x(k).im, apart);
        for (size_t e = k; e < k + 8; ++e) {
          const T a = t(e), v = x(e);
          sum.re = std::fma(a.re, v.re, sum.re);
          sum.im = rounds ? (sum.im + a.im * v.re) + a.re * v.im : std::fma(a.re, v.im, std::fma(a.im, v.re, sum.im));
          if (e > k + 1) apart = std::fma(a.im, v.im, apart);
        }
        sum.re = sum.re - apart;
      } else if (j >= n / 4 * 4 && (!is_s<T> || (me.base == 1 && !wide_index))) {
        T f[4];
        for (int h = 0; h < 4; ++h) f[h] = std::fma(t(k + h), x(k + h), t(k + h + 4) * x(k + h + 4));
        sum = ((f[0] + f[2]) + (f[1] + f[3])) + sum;
      } else {
        const bool rounds = is_few || (is_s<T> && (n == 16 || n == 24));
        for (size_t e = k; e < k + 8; ++e) sum = plus_product(sum, t(e), x(e), rounds);
      }
    }
    // The rule differs from that of the groups: with 24 columns of float the groups round every
    // step, but these last entries are fused.
    for (size_t k = eights; k < row.size(); ++k)
      sum = plus_product(sum, t(k), x(k), !is_complex<T> && (is_few || (is_s<T> && n == 16)));
    return sum;
  }

  // ---- triangles and skew-symmetric matrices ----

  T whole_row(const row_of<T> &row, int64_t i) const {
    // Entries outside the triangle count here too, so they must be finite: triangle() and skew()
    // subtract them later, and NaN - NaN stays NaN.
    const row_sum how = is_c<T> ? rounded_by_8 : is_complex<T> || !wide_index ? rounded_by_4 : folded_by_4;
    const auto add = [&](T &sum, int64_t k, bool rounded) {
      sum = plus_product(sum, whole_factor(alpha, row[k].value, me.is_conjugated()), b[row[k].column], rounded);
    };
    return add_up<T>(how, row.size(), add, start(i));
  }

  // Sums the whole row, then takes away what is not kept. With alpha and b all ones and beta zero,
  // row 1 of a lower triangle holding 2 in column 0 and 5 in column 3 gives 7 - 5 = 2. Merely
  // skipping the 5 could give other last bits.
  T triangle(const row_of<T> &row, int64_t i) const {
    const T sum = whole_row(row, i);
    const row_sum how = is_c<T> || (std::is_same_v<T, double> && wide_index) ? by_8 : is_complex<T> ? by_4 : by_16_4;
    const T rest = add_up<T>(how, row.size(), [&](T &sum, int64_t k, bool) {
      const auto [j, v] = row[k];
      if (!is_kept(i, j)) sum = plus_product(sum, outside_factor(alpha, v, me.is_conjugated()), b[j]);
    });
    if (!me.is_unit()) return minus(sum, rest);
    const T x = b[i], a = alpha;
    if constexpr (is_complex<T>)
      return {std::fma(-a.im, x.im, -rest.re) + std::fma(x.re, a.re, sum.re),
              std::fma(a.re, x.im, std::fma(a.im, x.re, sum.im - rest.im))};
    else
      return std::fma(a, x, sum - rest);
  }

  // The first loop must finish before the second, which changes c[j] of other rows; scaling by
  // beta after that would scale those changes too. With alpha 1, an entry 2 at (2, 0) of a lower
  // matrix adds 2 * b[0] to c[2] and takes 2 * b[2] from c[0]. Diagonal entries and those on the
  // other side are subtracted again through `rest`.
  void skew() {
    for (size_t i = 0; i < rows.size(); ++i) c[i] = whole_row(rows[i], i);
    for (size_t i = 0; i < rows.size(); ++i) {
      const row_of<T> &row = rows[i];
      const T x = b[i];
      const auto add = [&](T &sum, int64_t k, bool) {
        const auto [j, v] = row[k];
        const T t = whole_factor(alpha, v, me.is_conjugated()), z = c[j];
        if (!is_inside(i, j))
          sum = plus_product(sum, t, b[j]);
        else if constexpr (is_complex<T>)
          c[j] = {std::fma(x.im, t.im, -zelk::fma(t.re, x.re, -z.re)), z.im + std::fma(-x.im, t.re, -(t.im * x.re))};
        else
          c[j] = std::fma(-t, x, z);
      };
      const T rest = add_up<T>(is_c<T> ? by_8 : is_z<T> ? by_4 : row_sum{}, row.size(), add);
      c[i] = minus(c[i], rest);
    }
  }

  // ---- symmetric and Hermitian matrices ----

  void mirrored() {
    const bool by_rows = me.layout == layout::row_major, is_hermitian = me.kind == matrix_kind::hermitian;
    // In a Hermitian matrix exactly one of an entry and its image is conjugated, in the other kind
    // both or neither.
    const bool own_conjugated = me.operation != operation::plain, image_conjugated = own_conjugated != is_hermitian;
    // All elements are scaled before any row is added, because images may reach rows not yet
    // visited.
    for (size_t i = 0; i < rows.size(); ++i) c[i] = start(i);
    for (size_t i = 0; i < rows.size(); ++i) {
      const row_of<T> &row = rows[i];
      const T x = b[i], a = alpha;
      T scaled_x;
      if constexpr (is_complex<T>)
        scaled_x = {x.re * a.re - x.im * a.im,
                    me.is_unit() ? std::fma(a.im, x.re, a.re * x.im) : x.im * a.re + x.re * a.im};
      else
        scaled_x = a * x;
      const auto add = [&](T &sum, int64_t k, bool) {
        const auto [j, v] = row[k];
        if (!is_kept(i, j)) return;
        // An inside entry counts twice: its image meets b[i] and goes straight to c[j], then the
        // entry itself goes on to meet b[j] in the sum of its own row.
        if (is_inside(i, j)) {
          const T image = image_conjugated ? conjugate(v) : v;
          if (by_rows)
            c[j] = plus_product(c[j], whole_factor(a, v, image_conjugated), x);
          else if (me.is_unit())
            c[j] = plus_product(c[j], scaled_x, image);
          else
            c[j] = add_half_fused(c[j], image, scaled_x);
        } else if constexpr (is_complex<T>) {
          if (is_hermitian) {
            sum = {std::fma(v.re, x.re, sum.re), std::fma(v.re, x.im, sum.im)};
            return;
          }
        }
        sum = plus_product(sum, own_conjugated ? conjugate(v) : v, b[j]);
      };
      const row_sum how = !me.is_unit() || !is_complex<T> ? row_sum{} : is_c<T> ? by_8 : by_4;
      // The implicit diagonal contributes x: in column-major order the sum starts with it, in
      // row-major order it is added last.
      const bool starts = me.is_unit() && !by_rows;
      T s = add_up<T>(how, row.size(), add, starts ? std::optional<T>(x) : std::nullopt), old = c[i];
      if (me.is_unit() && by_rows) s = sum_of(s, x);
      if constexpr (is_complex<T>) {
        if (starts)
          c[i] = {(s.re * a.re + old.re) - a.im * s.im,
                  (row.empty() ? scaled_x.im : std::fma(s.im, a.re, s.re * a.im)) + old.im};
        else
          c[i] = by_rows && !me.is_unit() ? plus_product(old, s, a) : plus_product(old, a, s);
      } else {
        c[i] = plus_product(old, a, s, starts);
      }
    }
  }

  // ---- transposed matrices ----

  void transposed() {
    const bool is_triangle = me.kind == matrix_kind::triangular, conjugated = me.is_conjugated();
    for (size_t i = 0; i < c.size(); ++i) c[i] = start(i);
    for (size_t i = 0; i < rows.size(); ++i) {
      const row_of<T> &row = rows[i];
      const T x = b[i], a = alpha;
      // Every entry is added, even outside a triangle; the next loop takes those back before the
      // following row.
      for (size_t k = 0; k < row.size(); ++k) {
        const auto [j, v] = row[k];
        T &to = c[j];
        if constexpr (is_complex<T>) {
          const bool fused =
              is_z<T> || k < row.size() / 8 * 8 || (is_triangle && conjugated && !(me.is_unit() && clears()));
          const T w = conjugated ? conjugate(v) : v;
          const T t = {w.re * a.re - w.im * a.im, w.im * a.re + w.re * a.im};
          to = fused ? plus_product(to, whole_factor(a, v, conjugated), x)
                     : T{std::fma(x.re, t.re, to.re) - t.im * x.im, std::fma(x.re, t.im, to.im) + t.re * x.im};
        } else {
          const size_t group = is_s<T> ? 8 : 4;
          const bool has_groups = me.layout == layout::column_major && clears() && !(wide_index && me.base == 1);
          // Whether alpha is first multiplied by x or by v decides the rounding. With groups, a
          // float row of 20 entries uses a * x for the first 16 and a * v for the last 4;
          // triangles use a * x throughout.
          const bool scales_x = is_triangle || (has_groups && k < row.size() / group * group);
          to = scales_x ? std::fma(a * x, v, to) : std::fma(x, a * v, to);
        }
      }
      for (auto [j, v] : row) {
        if (!is_triangle || is_kept(i, j)) continue;
        T &to = c[j];
        if constexpr (is_complex<T>) {
          const T t = conjugated ? whole_factor(a, v, true) : outside_factor(a, v, false);
          to = {std::fma(-x.re, t.re, std::fma(t.im, x.im, to.re)), to.im + std::fma(-x.im, t.re, -(t.im * x.re))};
        } else {
          to = std::fma(-(a * x), v, to);
        }
      }
      if (me.is_unit()) c[i] = is_complex<T> ? plus_product(c[i], a, x) : sum_of(c[i], product_of(a, x));
    }
  }

  // ---- the diagonal ----

  // In one type the last elements of a line of B, fewer than four, meet beta in another way. `place` is that in the
  // line.
  T scaled_in_line(int64_t i, int64_t place, int64_t length) const {
    T result = start(i);
    if constexpr (is_z<T>) {
      // Rounds c.im * beta.re first, where scaled() rounds c.re * beta.im. In a line of 11 these
      // are places 8 to 10.
      if (place >= length / 4 * 4 && !clears()) result.im = std::fma(beta.im, c[i].re, c[i].im * beta.re);
    }
    return result;
  }

  void diagonal(int64_t column, int64_t n) {
    const int64_t m = rows.size();
    for (int64_t i = 0; i < m; ++i) {
      if (me.is_unit()) {
        c[i] = me.layout == layout::row_major ? scaled_in_line(i, column, n) : scaled_in_line(i, i, m);
        axpy(index_t(1), alpha, &b[i], &c[i]);
        continue;
      }
      c[i] = start(i);
      for (auto [j, v] : rows[i])
        if (j == i) c[i] = plus_product(c[i], whole_factor(alpha, v, me.is_conjugated()), b[i]);
    }
  }

  // Column `j` of n.
  void multiply(int64_t j, int64_t n) {
    const bool is_transposed =
        me.is_transposed() && (me.kind == matrix_kind::general || me.kind == matrix_kind::triangular);
    if (is_transposed) return transposed();
    // Comes before is_mirrored(), so a skew matrix gets here whatever that answers.
    if (me.kind == matrix_kind::skew) return skew();
    if (me.is_mirrored()) return mirrored();
    if (me.kind == matrix_kind::diagonal) return diagonal(j, n);
    for (size_t i = 0; i < rows.size(); ++i)
      c[i] = me.kind == matrix_kind::triangular  ? triangle(rows[i], i)
             : me.layout == layout::column_major ? by_columns(rows[i], c[i])
                                                 : by_rows(rows[i], i, j, n);
  }
};

} // namespace zelk::ZELK_WIDTH::test

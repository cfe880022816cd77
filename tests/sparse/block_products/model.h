// Products of two blocks, element by element, in the orders that the kernels promise.
#pragma once

#include <string_view>

#include "sparse/kernels.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {

// first is for blocks made by the first block of A in a row, fresh for those made by a later one.
// Both ignore the old value and differ just in the exceptions that apply; there adds to it.
enum class making { first, fresh, there };

// What stands in a row of factors, fetched one by one.
template <class T> using factors = std::vector<T>;

// ---- sizes 2 and 3 ----

// Elements whose sums begin with term 1, as "row column row column ..."; for each way to make a block.
struct exceptions {
  std::string_view first, fresh, there;
};
inline bool holds(const exceptions &e, making how, int r, int c) {
  const std::string_view all = how == making::first ? e.first : how == making::fresh ? e.fresh : e.there;
  // Pairs begin three characters apart: 20 02 gives (2, 0) at place 0 and (0, 2) at place 3. An
  // empty list has no exceptions.
  for (size_t i = 0; i + 1 < all.size(); i += 3) {
    if (all[i] - '0' == r && all[i + 1] - '0' == c) return true;
  }
  return false;
}

// The kernels' letters, for products of two matrices and of one with its own transpose.
enum letters { ccc, crr, rcr, rrr, own_rr, own_cc, none };

// letters is the index into these rows, so the enum and the tables have to keep the same order.
// The last row, for none, is empty.
inline constexpr exceptions double_3[] = {{"20 02", "20 02", "01 12"},
                                          {"", "20", "01 12"},
                                          {"02 11", "00 01 10", "00 10 20"},
                                          {"02 21", "02 20", "00 10 11 12"},
                                          {"", "10 11", "10 12"},
                                          {"", "01 11 12", "01 21"},
                                          {}};
inline constexpr exceptions single_3[] = {{"10 11 12", "00 20 01 21 02", "21"},
                                          {"01 11 21", "00 02 10 12 20", "12"},
                                          {"00 02 10 12 21", "01 11 20", "11"},
                                          {"01 11 21", "00 02 10 12 20", "12"},
                                          {"", "10 11", "10 12"},
                                          {"", "01 11 12", "01 21"},
                                          {}};
// Of single complex numbers: real parts, products of imaginary parts, and exchanged first pairs of imaginary parts.
inline constexpr exceptions complex_2[][3] = {
    {{}, {"10", "10", ""}, {"00 01", "10 11", "01"}},
    {{}, {}, {"", "", "01"}},
    {{"00 01 10", "00 01 10", ""}, {"00 10", "00 10", "00 10"}, {"00 10", "00 10", "10"}},
    {{"00 01 10", "00 01 10", ""}, {"01", "01", ""}, {"", "", "01"}}};
// The three entries of a row are the parts that is() asks for in small_element(). Four rows are
// enough: own_rr reads the row of rrr, own_cc that of ccc, and none reads no row.
inline constexpr exceptions complex_3[][3] = {
    {{}, {"00 10 20 11 21", "00 10 20 11 21", "00 10 20 11 21"}, {"00 10 11 02", "00 10 11 02", "00 10 11 02"}},
    {{}, {"11", "11", "11"}, {}},
    {{"00 01 02 11", "00 01 02 11", "00 01 02 11"}, {"01 12 21", "01 12 21", "01 12 21"}, {"01 20", "01 20", "01 20"}},
    {{}, {"00 01 02 11", "00 01 02 11", "11"}, {}}};

// turned exchanges the first two terms and leaves the others in place: for n = 3 the order is 1,
// 0, 2.
template <class R> R chain(R sum, const R *a, const R *b, int n, bool turned) {
  for (int k = 0; k < n; ++k) {
    const int m = turned && k < 2 ? 1 - k : k;
    sum = std::fma(a[m], b[m], sum);
  }
  return sum;
}

// One element of a block of size 2 or 3, from row r of A and column c of B. A larger n would
// overrun the arrays of three that the complex branch uses.
template <class T>
T small_element(T old, const factors<T> &a, const factors<T> &b, int r, int c, letters which, making how, bool fuses) {
  const int n = a.size();
  const bool fresh = how != making::there;
  using R = real_of<T>;
  // Minus zero is neutral: the first fused step gives just the rounded product, whereas a start
  // from +0 would turn a product of -0 into +0.
  constexpr R nothing = R(-0.0);
  if constexpr (!is_complex<T>) {
    const exceptions *const table = sizeof(T) == 4 ? single_3 : double_3;
    // Among reals, size 2 has a single exception: element (0, 0) of rcr with wide indices, if how
    // is not first and nothing is fused onto the old value.
    const bool turned = n == 3 ? holds(table[which], how, r, c)
                               : wide_index && which == rcr && !fuses && how != making::first && r + c == 0;
    // Fused onto the old value, n terms round n times. Otherwise the sum is finished first, and
    // adding it is one rounding more.
    if (!fresh && fuses) return chain(old, a.data(), b.data(), n, turned);
    const T sum = chain(nothing, a.data(), b.data(), n, turned);
    return fresh ? sum : old + sum;
  } else {
    // Double complex numbers and products marked none have no exceptions. The tables must not be
    // read for none, as its index lies behind their four rows.
    const bool plain = sizeof(R) == 8 || which == none;
    const letters like = which == own_rr ? rrr : which == own_cc ? ccc : which;
    const auto is = [&](int part) { return !plain && holds((n == 2 ? complex_2 : complex_3)[like][part], how, r, c); };
    R a_re[3] = {}, a_im[3] = {}, b_re[3] = {}, b_im[3] = {};
    for (int m = 0; m < n; ++m) a_re[m] = a[m].re, a_im[m] = a[m].im, b_re[m] = b[m].re, b_im[m] = b[m].im;
    // r + c == 4 means element (2, 2) of size 3. It has an order of its own: the imaginary
    // products are gathered with their sign turned, and the real products are then fused onto
    // them.
    if (!plain && r + c == 4 && (fresh || like == crr || like == rcr)) {
      R w = std::fma(-a_im[2], b_im[2], -std::fma(a_im[1], b_im[1], a_im[0] * b_im[0]));
      // Here ccc takes the terms as 0, 1, 2 and the other letters as 2, 0, 1.
      for (int m : {2, 0, 1}) w = std::fma(a_re[like == ccc ? (m + 1) % 3 : m], b_re[like == ccc ? (m + 1) % 3 : m], w);
      R im = fresh ? nothing : old.im;
      for (int m = 0; m < 3; ++m) im = std::fma(a_re[m], b_im[m], std::fma(a_im[m], b_re[m], im));
      return {fresh ? w : w + old.re, im};
    }
    // The real part comes from two separate chains that are subtracted at the end, the imaginary
    // part from a single one.
    const R real = chain(nothing, a_re, b_re, n, is(0)), other = chain(nothing, a_im, b_im, n, is(1));
    // The product that comes first is rounded by itself and the other fused onto it, so exchanging
    // them changes the bits.
    R im = is(2) ? std::fma(a_im[0], b_re[0], a_re[0] * b_im[0]) : std::fma(a_re[0], b_im[0], a_im[0] * b_re[0]);
    for (int m = 1; m < n; ++m) {
      im = std::fma(a_im[m], b_re[m], im);
      // The very last product is rounded and then added, while those before it are fused.
      im = m + 1 < n ? std::fma(a_re[m], b_im[m], im) : im + a_re[m] * b_im[m];
    }
    if (fresh) return {real - other, im};
    // For element (0, 0) of these letters the old real part comes in before the imaginary products
    // are subtracted; (x + old) - y and (x - y) + old can round differently.
    const bool between = !plain && r + c == 0 && (like == crr || like == rrr);
    return {between ? (real + old.re) - other : (real - other) + old.re, im + old.im};
  }
}

// ---- other sizes ----

// Sums of so many lanes: the upper half goes onto the lower one until one is left.
template <class T> T folded(std::vector<T> lanes) {
  // The number of lanes must be a power of two, as three would lose the last one. Eight are added
  // as 0 + 4, 1 + 5, 2 + 6 and 3 + 7, then four and two in the same way.
  while (lanes.size() > 1) {
    const size_t half = lanes.size() / 2;
    for (size_t i = 0; i < half; ++i) lanes[i] = sum_of(lanes[i], lanes[i + half]);
    lanes.resize(half);
  }
  return lanes[0];
}

// contiguous picks the order: 2 sums in wide groups, 1 folds eight products at a time, 0 adds them
// singly. Sizes 4 to 6 are settled before that.
template <class R> R real_dot(const factors<R> &a, const factors<R> &b, int contiguous) {
  const int n = a.size(), eights = n / 8 * 8;
  if (n >= 4 && n <= 6) {
    if (contiguous < 2) return chain(R(-0.0), a.data(), b.data(), n, false);
    // One lane has terms 0 and 2, the other 1 and 3. For n = 6 terms 4 and 5 go onto a lane each;
    // for n = 5 term 4 goes onto the sum of both.
    R even = a[0] * b[0] + a[2] * b[2], odd = a[1] * b[1] + a[3] * b[3];
    if (n == 6) return std::fma(a[4], b[4], even) + std::fma(a[5], b[5], odd);
    return n == 5 ? std::fma(a[4], b[4], even + odd) : even + odd;
  }
  R sum = 0;
  if (contiguous == 2) {
    // w is 8 for float and 4 for double. For n = 36, float has one group of 32 and double two
    // groups of 16, and both have one four left.
    const int w = 32 / sizeof(R), groups = n / (4 * w) * 4 * w, fours = n / 4 * 4;
    std::vector<R> u(4 * w), v(w);
    for (int m = 0; m < groups; ++m) u[m % (4 * w)] = std::fma(a[m], b[m], u[m % (4 * w)]);
    for (int l = 0; l < w; ++l) v[l] = (u[l] + u[w + l]) + (u[2 * w + l] + u[3 * w + l]);
    // float folds its eight lanes to four, because the terms after the groups are taken in fours.
    if (w == 8) {
      for (int l = 0; l < 4; ++l) v[l] = v[l] + v[l + 4];
      v.resize(4);
    }
    for (int m = groups; m < fours; ++m) v[m % 4] += a[m] * b[m];
    sum = folded(v);
    for (int m = fours; m < n; ++m) sum += a[m] * b[m];
    return sum;
  }
  for (int m = 0; m < eights; ++m) {
    if (contiguous == 0) {
      sum += a[m] * b[m];
    } else if (m % 8 == 0) {
      std::vector<R> p(8);
      for (int j = 0; j < 8; ++j) p[j] = a[m + j] * b[m + j];
      if (sizeof(R) == 8) {
        // With doubles the upper four products are rounded and the lower four fused onto them.
        for (int j = 0; j < 4; ++j) p[j] = std::fma(a[m + j], b[m + j], p[j + 4]);
        p.resize(4);
      }
      sum += folded(p);
    }
  }
  // What the eights leave runs backwards and fused: terms 11, 10, 9, 8 for n = 12.
  for (int m = n - 1; m >= eights; --m) sum = std::fma(a[m], b[m], sum);
  return sum;
}

template <class T> T complex_dot(const factors<T> &a, const factors<T> &b, int contiguous, bool a_by_columns) {
  const int n = a.size();
  const auto fused = [&](T s, int m) -> T {
    return {std::fma(-a[m].im, b[m].im, std::fma(a[m].re, b[m].re, s.re)),
            std::fma(a[m].re, b[m].im, std::fma(a[m].im, b[m].re, s.im))};
  };
  const auto rounded = [&](T s, int m) -> T {
    return {(s.re + a[m].re * b[m].re) - a[m].im * b[m].im, (s.im + a[m].im * b[m].re) + a[m].re * b[m].im};
  };
  if (n >= 4 && n <= 6) {
    const auto term = [&](int m) { return half_fused_product(b[m], a[m]); };
    const T even = sum_of(term(0), term(2)), odd = sum_of(term(1), term(3));
    // With both factors contiguous, terms 4 and 5 go onto a lane each. Otherwise they go onto the
    // joint sum, whose real part takes both real products before the imaginary ones.
    if (n == 6 && contiguous == 2) return sum_of(fused(even, 4), fused(odd, 5));
    const T sum = sum_of(even, odd);
    if (n < 6) return n == 5 ? fused(sum, 4) : sum;
    const auto re = std::fma(a[5].re, b[5].re, std::fma(a[4].re, b[4].re, sum.re));
    return {re + std::fma(-a[4].im, b[4].im, -(a[5].im * b[5].im)), fused(fused(sum, 4), 5).im};
  }
  const bool z = sizeof(T) == 16;
  // For n = 12, single numbers with both factors contiguous fill eight lanes once and leave a rest
  // of four; otherwise four lanes are filled three times without a rest.
  const int width = !z && contiguous == 2 ? 8 : 4, steps = n / width * width;
  std::vector<T> lanes(width);
  for (int m = 0; m < steps; ++m) lanes[m % width] = rounded(lanes[m % width], m);
  T sum = folded(lanes);
  for (int m = steps; m < n; ++m) sum = z && a_by_columns ? add_half_fused(sum, b[m], a[m]) : rounded(sum, m);
  return sum;
}

// ---- whole blocks ----

struct product_model {
  int size;
  bool a_by_columns, b_by_columns, c_by_columns;
  letters which;
  int contiguous;  // in how many of the factors the products of a sum lie in a row
  bool half_fused; // see complex_dot()
  bool fuses;      // sizes 2 and 3: products are fused onto the old value

  int place(bool by_columns, int r, int c) const { return by_columns ? c * size + r : r * size + c; }

  // to must not overlap a or b, since elements are written while later ones still need the
  // factors.
  template <class T> void apply(const T *a, const T *b, T *to, making how) const {
    for (int r = 0; r < size; ++r) {
      for (int c = 0; c < size; ++c) {
        factors<T> x(size), y(size);
        for (int m = 0; m < size; ++m) x[m] = a[place(a_by_columns, r, m)], y[m] = b[place(b_by_columns, m, c)];
        T &old = to[place(c_by_columns, r, c)];
        if (size == 2 || size == 3) {
          // Sums with the own transpose mix both ways.
          const bool apart =
              size == 3 && (which == own_rr || which == own_cc) && place(c_by_columns, r, c) < (sizeof(T) == 4 ? 8 : 4);
          // With fuses set, own products of size 3 fuse onto the old value in the last stored
          // element for float and in the last five for double.
          old = small_element(old, x, y, r, c, which, how, fuses && !apart);
          continue;
        }
        // A start from +0 turns a sum of -0 into +0, unlike sizes 2 and 3, where a newly made real
        // element keeps its sign.
        const T start = how == making::there ? old : T{};
        if constexpr (is_complex<T>)
          old = sum_of(start, complex_dot(x, y, contiguous, half_fused));
        else
          old = start + real_dot(x, y, contiguous);
      }
    }
  }
};

} // namespace zelk::test::ZELK_WIDTH

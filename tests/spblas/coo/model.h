// Products of coordinate matrices once more, an entry after another, every rounding written out.
#pragma once

#include <algorithm>

#include "rounding/products.h"
#include "tests/support/guarded.h"
#include "tests/support/sparse_rows.h"

namespace zelk::ZELK_WIDTH::test {

using namespace zelk::test;

template <class T> struct entry {
  int64_t row, column;
  T value;
};
template <class T> using entry_list = std::vector<entry<T>>;

template <class T> inline constexpr bool is_z = std::is_same_v<T, zelk_complex_double>;
template <class T> inline constexpr bool is_c = std::is_same_v<T, zelk_complex_float>;

// Entries around the diagonal of a square matrix, some of them twice. What a member must not read is NaN.
template <class T> entry_list<T> rough_entries(member me, int64_t order, int64_t count, bool in_rows) {
  random_source random(count);
  const auto values = rough_numbers<T>(count, count + 1);
  entry_list<T> all;
  for (int64_t e = 0; e < count; ++e) {
    const int64_t i = random.below(order), j = random.below(4) ? random.below(order) : i;
    all.push_back({i, j, is_used(me, i, j) ? values[e] : nans<T>(1)[0]});
  }
  if (in_rows) std::stable_sort(all.begin(), all.end(), [](auto &a, auto &b) { return a.row < b.row; });
  return all;
}

// The three arrays of a call.
template <class T> struct stored_entries {
  guarded<T> values;
  guarded<index_t> rows, columns;
  stored_entries(const entry_list<T> &all, int base)
      : values(of(all, [](auto &e) { return e.value; }), 1),
        rows(of(all, [=](auto &e) { return index_t(e.row + base); }), 1),
        columns(of(all, [=](auto &e) { return index_t(e.column + base); }), 1) {}

private:
  template <class Get> static auto of(const entry_list<T> &all, const Get &get) {
    std::vector<decltype(get(all[0]))> one;
    for (const auto &e : all) one.push_back(get(e));
    return one;
  }
};

// alpha·v or alpha·conj(v): P rounds every product, Q fuses one in each part. R takes the real part of v alone.
template <class T> T factor(char form, T a, T v, bool conjugated) {
  if constexpr (!is_complex<T>)
    return a * v;
  else if (form == 'R')
    return {v.re * a.re, v.re * a.im};
  else if (form == 'P' && conjugated)
    return {v.re * a.re + v.im * a.im, v.re * a.im - v.im * a.re};
  else if (form == 'P')
    return {v.re * a.re - v.im * a.im, v.im * a.re + v.re * a.im};
  else if (conjugated)
    return {std::fma(v.im, a.im, v.re * a.re), std::fma(v.re, a.im, -(v.im * a.re))};
  else
    return {std::fma(v.re, a.re, -(v.im * a.im)), std::fma(v.im, a.re, v.re * a.im)};
}

// c + t·x: F fuses every product, H those with the real part of x; + rounds them all. - takes t·x away.
template <class T> T add(char form, T c, T t, T x) {
  if constexpr (!is_complex<T>)
    return form == '+' ? c + t * x : std::fma(form == '-' ? -t : t, x, c);
  else if (form == 'F')
    return {std::fma(-t.im, x.im, std::fma(t.re, x.re, c.re)), std::fma(t.re, x.im, std::fma(t.im, x.re, c.im))};
  else if (form == 'H')
    return {std::fma(t.re, x.re, c.re) - t.im * x.im, std::fma(t.im, x.re, c.im) + t.re * x.im};
  else
    return {zelk::fma(t.im, x.im, -zelk::fma(t.re, x.re, -c.re)), c.im + std::fma(-t.re, x.im, -(t.im * x.re))};
}

// What a member's letters come to: factor and step of an entry, the step of its image, factor and step of the diagonal.
struct rounding {
  char factor = 'Q', step = 'F', image = 'F', own_factor = 'Q', own_step = 'F';
};

template <class T>
void add_entry(member me, rounding how, const entry<T> &e, T alpha, const std::vector<T> &x, std::vector<T> &y) {
  const auto [i, j, v] = e;
  const bool conjugated = me.is_conjugated(), is_hermitian = me.kind == matrix_kind::hermitian;
  if (!is_used(me, i, j)) return;
  if (i == j && me.is_mirrored()) {
    y[i] = add(how.own_step, y[i], factor(how.own_factor, alpha, v, conjugated), x[i]);
    return;
  }
  y[i] = add(how.step, y[i], factor(how.factor, alpha, v, conjugated), x[j]);
  if (me.is_mirrored()) y[j] = add(how.image, y[j], factor(how.factor, alpha, v, conjugated != is_hermitian), x[i]);
}

} // namespace zelk::ZELK_WIDTH::test

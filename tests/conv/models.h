// What direct sums round, and in which order, as scalar formulas.
#pragma once

#include "rounding/orders.h"
#include "tests/conv/arrays.h"
#include "tests/support/sums.h"

namespace zelk::test {

template <class S> struct factors { S a, b; };

// A product as a whole.
template <class S> S whole(const factors<S> &t) {
  if constexpr (is_complex<S>)
    return {fma(t.a.re, t.b.re, -(t.a.im * t.b.im)), fma(t.a.im, t.b.re, t.a.re * t.b.im)};
  else
    return t.a * t.b;
}
template <class S> S fused(S sum, const factors<S> &t) {
  if constexpr (is_complex<S>) {
    sum.re = fma(-t.a.im, t.b.im, fma(t.a.re, t.b.re, sum.re));
    sum.im = fma(t.a.re, t.b.im, fma(t.a.im, t.b.re, sum.im));
    return sum;
  } else {
    return fma(t.a, t.b, sum);
  }
}
template <class S> S separate(S sum, const factors<S> &t) {
  if constexpr (is_complex<S>)
    return {(sum.re + t.a.re * t.b.re) - t.a.im * t.b.im, (sum.im + t.a.im * t.b.re) + t.a.re * t.b.im};
  else
    return sum + t.a * t.b;
}

template <class S> S add_in_order(row_sum how, const std::vector<factors<S>> &terms, std::optional<S> start = {}) {
  const auto add = [&](S &sum, int64_t i, bool rounded) {
    sum = rounded ? separate(sum, terms[i]) : fused(sum, terms[i]);
  };
  return add_up<S>(how, int64_t(terms.size()), add, start);
}

// The kinds of tasks, as columns of the tables.
enum kind { s, d, s_dint, c, z, c_dint };
template <class T, class S> constexpr kind kind_of() {
  constexpr bool widens = !std::is_same_v<T, S>, single = sizeof(real_of<S>) == 4;
  return is_complex<T> ? (widens ? c_dint : single ? c : z) : widens ? s_dint : single ? s : d;
}

// Numbers whose sums show every rounding, or zeros whose sums show every sign.
template <class T> std::vector<T> telling_numbers(size_t n, uint64_t seed, bool zeros) {
  std::vector<T> all = rough_numbers<T>(n, seed);
  if (!zeros) return all;
  random_source random(seed);
  // The last one's products are too small for anything but a zero with their sign.
  const double some[] = {0, 1, sizeof(real_of<T>) == 4 ? -1e-30 : -1e-200};
  for (T &x : all) x = make<T>([&] { return random.below(4) ? -0.0 : some[random.below(3)]; });
  return all;
}

template <class S, class T> std::vector<S> widened(const std::vector<T> &from) {
  std::vector<S> all;
  for (const T &x : from) all.push_back(as<S>(x));
  return all;
}

} // namespace zelk::test

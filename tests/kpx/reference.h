// The transform by its definition, in long double.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <map>
#include <vector>

#include "kpx/kpx.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"

namespace zelk::test {

using exact = std::complex<long double>;

// A signal and some bins of its forward transform: all of a short one, a few of a long one with their mirror images.
template <class T> struct sample {
  size_t n;
  std::vector<T> re, im;
  struct bin {
    size_t k;
    exact value, mirrored; // at k and at n - k
  };
  std::vector<bin> bins;
  long double bound; // what rounding may add to a bin: it grows with the number of stages

  explicit sample(size_t length) : n(length), re(rough_numbers<T>(n, n)), im(rough_numbers<T>(n, n + 1)) {
    const auto root = [&](size_t k) { return std::polar(1.0L, -2 * 3.14159265358979323846264338327950288L * k / n); };
    constexpr size_t run = 600; // roots that are taken from a table, or made from each other
    std::vector<exact> roots(n <= run ? n : 0);
    for (size_t k = 0; k < roots.size(); ++k) roots[k] = root(k);
    // Bins k and n - k meet the same products, with other signs.
    const auto at = [&](size_t k) {
      long double a = 0, b = 0, c = 0, d = 0;
      const auto add = [&](size_t j, exact r) {
        a += re[j] * r.real(), b += im[j] * r.imag();
        c += re[j] * r.imag(), d += im[j] * r.real();
      };
      for (size_t j = 0, turn = 0; j < roots.size(); ++j) {
        add(j, roots[turn]);
        turn += k;
        if (turn >= n) turn -= n;
      }
      const exact step = root(k);
      for (size_t first = roots.size(); first < n; first += run) {
        exact r = root(first * k % n);
        for (size_t j = first; j < std::min(first + run, n); ++j) {
          add(j, r);
          r = {r.real() * step.real() - r.imag() * step.imag(), r.real() * step.imag() + r.imag() * step.real()};
        }
      }
      return bin{k, {a - b, d + c}, {a + b, d - c}};
    };
    random_source random(n);
    if (n <= run) {
      for (size_t k = 0; k <= n / 2; ++k) bins.push_back(at(k));
      for (size_t k = n / 2 + 1; k < n; ++k) bins.push_back({k, bins[n - k].mirrored, bins[n - k].value});
    } else {
      for (size_t k : {size_t(0), n / 2, size_t(random.below(n)), size_t(random.below(n))}) bins.push_back(at(k));
    }
    bound = std::numeric_limits<T>::epsilon() * (2 + std::log2((long double)n)) * std::sqrt((long double)n);
  }
};

// The sample of a length, made once for all tests.
template <class T> const sample<T> &sample_of(size_t n) {
  static std::map<size_t, sample<T>> all;
  return all.try_emplace(n, n).first->second;
}

} // namespace zelk::test

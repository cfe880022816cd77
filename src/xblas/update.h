// From sums to results: y := alpha * sum + beta * y. The routines differ in what they leave out; none reads y for a
// beta of 0.
#pragma once

#include "xblas/sums.h"

namespace zelk {

// What is left out isn't added as a zero: that would show in the sign of a zero, and in infinities.
struct result_rule {
  bool forms_sums = true, scales = true;
  bool adds_first = false; // head and tail are added, then scaled
  bool beta_first = false; // the first factor of beta * y
};

// The results of `rows` rows, from registers of sums: of x alone, or of its head and its tail.
template <class A, int vectors, class T> void store_results(const result_rule &how, T alpha, T beta, int64_t rows,
                                                            const abreast<typename A::sum, vectors> *sums, T *y,
                                                            int64_t incy) {
  using N = typename A::number;
  constexpr int64_t width = A::width;
  const bool reads_y = !is_zero(beta);
  const N by_alpha = spread<N>(as<typename A::wide>(alpha)), by_beta = spread<N>(as<typename A::wide>(beta));
  for (int64_t i = 0; i < rows; i += width, ++sums) {
    const int64_t count = std::min(width, rows - i);
    T apart[width] = {};
    T *const to = y + i * incy, *const old = count == width && incy == 1 ? to : apart;
    if (old == apart && reads_y) {
      for (int64_t k = 0; k < count; ++k) apart[k] = load<T>(to + k * incy);
    }
    const auto scaled = [&](typename A::sum s) { return how.scales ? A::scaled(s, by_alpha) : s; };
    typename A::sum sum{};
    if (vectors == 1)
      sum = scaled(sums->of[0]);
    else if (how.adds_first)
      sum = scaled(sums->of[0] + sums->of[vectors - 1]);
    else
      sum = scaled(sums->of[0]) + scaled(sums->of[vectors - 1]);
    N result{};
    if (reads_y) {
      const N from = load_lanes<N>(old);
      const auto kept = how.beta_first ? A::product(by_beta, from) : A::product(from, by_beta);
      result = how.forms_sums ? rounded(sum + kept) : rounded(kept);
    } else if (how.forms_sums) {
      result = rounded(sum);
    }
    store_lanes(old, result);
    if (old == apart) {
      for (int64_t k = 0; k < count; ++k) store(to + k * incy, apart[k]);
    }
  }
}

} // namespace zelk

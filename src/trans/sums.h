// Weighted sums of two elements.
//
// The order in which the products are added is part of the result. A real sum rounds the first operand's product and
// fuses the second's. The four products of a complex sum have an order for every pair of operations, and sometimes
// another one where a line's last elements don't fill a group.
#pragma once

#include "simd/reg.h"

namespace zelk::trans {

// s1 * x + s2 * y.
template <class T, bool fuses_second = true> struct real_sum {
  T s1, s2;
  template <class V> ZELK_INLINE V operator()(V x, V y) const {
    const V a = broadcast<V>(s1), b = broadcast<V>(s2);
    return fuses_second ? fma(b, y, a * x) : fma(a, x, b * y);
  }
};

// The products that make the real and the imaginary part, named by the part of x or y that they hold: the first is
// rounded, each other fused into the sum. After a bar a sum of its own begins, which then is added to the first; after
// a minus, one of negated products, which is subtracted.
struct chain {
  char re[12], im[12];
  constexpr bool operator==(const chain &) const = default;
};

template <class T, chain order> struct complex_sum {
  using R = real_of<T>;
  R weight[2][2][2]; // of part, of the result's part, by operand and part

  complex_sum(T s1, bool conjugates1, T s2, bool conjugates2) {
    const T s[] = {s1, s2};
    const bool conjugates[] = {conjugates1, conjugates2};
    for (int of : {0, 1}) {
      weight[0][of][0] = s[of].re;
      weight[0][of][1] = conjugates[of] ? s[of].im : -s[of].im;
      weight[1][of][0] = s[of].im;
      weight[1][of][1] = conjugates[of] ? -s[of].re : s[of].re;
    }
  }

  static constexpr char letter(int part, int at) { return (part ? order.im : order.re)[at]; }
  static constexpr bool of_y(int part, int term) { return letter(part, 3 * term) == 'y'; }
  static constexpr bool imaginary(int part, int term) { return letter(part, 3 * term + 1) == 'i'; }
  static constexpr char sign(int part, int term) { return term > 0 ? letter(part, 3 * term - 1) : ' '; }
  static constexpr bool same_shape = sign(0, 1) == sign(1, 1) && sign(0, 2) == sign(1, 2) && sign(0, 3) == sign(1, 3);

  template <int part, int term, class V> static ZELK_INLINE V value(V x, V y) {
    const V v = of_y(part, term) ? y : x;
    return imaginary(part, term) ? imaginary_parts(v) : real_parts(v);
  }

  // Adds the products from `term` on, the real parts in the order of `re`, the imaginary parts in that of `im`.
  template <int re, int im, int term, bool negates = false, class V> ZELK_INLINE V add(V sum, V x, V y) const {
    if constexpr (term == 4) {
      return sum;
    } else {
      constexpr char before = sign(re, term);
      constexpr bool negated = negates || before == '-';
      const R a = weight[0][of_y(re, term)][imaginary(re, term)], b = weight[1][of_y(im, term)][imaginary(im, term)];
      const V factor = negated ? broadcast_pair<V>(-a, -b) : broadcast_pair<V>(a, b);
      const V v = combine_parts(value<re, term>(x, y), value<im, term>(x, y));
      if constexpr (term == 0)
        return add<re, im, 1>(factor * v, x, y);
      else if constexpr (before == '|')
        return sum + add<re, im, term + 1>(factor * v, x, y);
      else if constexpr (before == '-')
        return sum - add<re, im, term + 1, true>(factor * v, x, y);
      else
        return add<re, im, term + 1, negated>(fma(factor, v, sum), x, y);
    }
  }

  template <class V> ZELK_INLINE V operator()(V x, V y) const {
    if constexpr (same_shape)
      return add<0, 1, 0>(V{}, x, y);
    else
      return combine_parts(add<0, 0, 0>(V{}, x, y), add<1, 1, 0>(V{}, x, y));
  }
};

} // namespace zelk::trans

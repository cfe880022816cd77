// How general matrices round their products with row-major ones: whatever lies in the lanes, columns or rows, does the
// same.
#pragma once

#include "dense/side_by_side.h"

namespace zelk::ZELK_WIDTH {

// What is rounded follows from the number of columns. Entries go in eights, and the rest one by one.
enum class row_rounding {
  fused,
  rounded,        // real products before they are added, and complex ones' imaginary parts in whole eights
  rounded_eights, // real products in whole eights only
  met             // whole eights add up by themselves
};

// Adds eight entries to `tile` registers of sums: value(e) is the number, and x(e, r) the columns of B that it meets.
template <row_rounding how, int tile, class V, class A, class X>
ZELK_INLINE void add_eight(V (&c)[tile], const A &value, const X &x) {
  if constexpr (how == row_rounding::met) {
#pragma GCC unroll 8
    for (int r = 0; r < tile; ++r) {
      V sum[4];
#pragma GCC unroll 4
      for (int e = 0; e < 4; ++e)
        sum[e] = fma(in_each_lane<V>(value(e)), x(e, r), in_each_lane<V>(value(e + 4)) * x(e + 4, r));
      c[r] = ((sum[0] + sum[2]) + (sum[1] + sum[3])) + c[r];
    }
  } else {
#pragma GCC unroll 8
    for (int e = 0; e < 8; ++e) {
      const V a = in_each_lane<V>(value(e));
#pragma GCC unroll 8
      for (int r = 0; r < tile; ++r) c[r] = how == row_rounding::fused ? fma(a, x(e, r), c[r]) : c[r] + a * x(e, r);
    }
  }
}
// The products of imaginary parts are added up by themselves, then subtracted.
template <row_rounding how, int tile, class V, class A, class X>
ZELK_INLINE void add_eight(split<V> (&c)[tile], const A &value, const X &x) {
  V apart[tile], first{};
#pragma GCC unroll 8
  for (int e = 0; e < 8; ++e) {
    const auto a = value(e);
    const V re = in_each_lane<V>(a.re), im = in_each_lane<V>(a.im);
    if (e == 0) first = im;
#pragma GCC unroll 8
    for (int r = 0; r < tile; ++r) {
      const split<V> b = x(e, r);
      c[r].re = fma(re, b.re, c[r].re);
      c[r].im = how == row_rounding::fused ? fma(re, b.im, fma(im, b.re, c[r].im)) : (c[r].im + im * b.re) + re * b.im;
      if (e == 0)
        apart[r] = b.im;
      else if (e == 1)
        apart[r] = fma(first, apart[r], im * b.im);
      else if (e < 7)
        apart[r] = fma(im, b.im, apart[r]);
      else
        c[r].re = c[r].re + fma(-im, b.im, -apart[r]);
    }
  }
}

template <row_rounding how, class V, class A> ZELK_INLINE void add_one(V &c, A scaled, V x) {
  const V a = in_each_lane<V>(scaled);
  c = how == row_rounding::rounded ? c + a * x : fma(a, x, c);
}
template <row_rounding, class V, class A> ZELK_INLINE void add_one(split<V> &c, A scaled, split<V> x) {
  const V re = in_each_lane<V>(scaled.re), im = in_each_lane<V>(scaled.im);
  c = {fma(-im, x.im, fma(re, x.re, c.re)), fma(re, x.im, fma(im, x.re, c.im))};
}

} // namespace zelk::ZELK_WIDTH

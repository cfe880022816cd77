// How a product joins a sum, which always comes first. Real types fuse it. Which of a complex one's four products are
// rounded before they are added, and in which order they come, is part of a kernel's contract:
//
//                                  real part              imaginary part
//   plain_step                     s + rr - ii            s + ir + ri
//   difference_step                s + [rr - [ii]]        s + ir + ri
//   half_fused_step                s + rr - [ii]          s + ir + [ri]
//   half_whole_step                s + rr - [ii]          s + [ri + [ir]]
//   whole_product_step             s + [rr - [ii]]        s + [ir + [ri]]
//   crossed_step                   s + [[rr] - ii]        s + [[ir] + ri]
//   add_half_fused                 s + rr - [ii]          s + ri + [ir]
//   add_whole_product              s + [rr - [ii]]        s + [ri + [ir]]
//   add_rounded_then_subtract      s + [rr] - ii          s + [ri] + [ir]
//   taken_by_parts_step            [ii] - [[rr] - s]      s - [ri + [ir]]
//   taken_whole_step               s - [[rr] - ii]        s - [[ir] + ri]
//   subtract_product               s - rr + ii, or turned s - [ri + [ir]]
//
// s is the sum, ri the product of the first factor's real and the second one's imaginary part. What stands in brackets
// is rounded by itself, all else is fused. Some steps have a form in which every product is rounded, and others one for
// the conjugate of the first factor.
//
// All steps take elements, or registers of elements, whose type is named then: add_half_fused(sum, a, b),
// add_half_fused<T>(sum, va, vb). Those that kernels take as a parameter are records, and name it always:
// Step::add<T, rounded>(sum, a, x).
#pragma once

#include "rounding/products.h"

namespace zelk {

// Adds a·x, the products with the real part of x first. Either all four are fused or all are rounded.
struct plain_step {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    if constexpr (!is_complex<T>)
      return rounded ? sum + a * x : fma(a, x, sum);
    else if constexpr (element_type<V> && rounded)
      return {(sum.re + x.re * a.re) - x.im * a.im, (sum.im + x.re * a.im) + x.im * a.re};
    else if constexpr (element_type<V>)
      return {fma(-x.im, a.im, fma(x.re, a.re, sum.re)), fma(x.im, a.re, fma(x.re, a.im, sum.im))};
    else if constexpr (sizeof(V) == 8)
      return narrow(add<T, rounded>(widen(sum), widen(a), widen(x)));
    else if constexpr (rounded)
      return add_alternating(sum + real_parts(x) * a, imaginary_parts(x) * swap_pairs(a));
    else
      return fma(negate_real(imaginary_parts(x)), swap_pairs(a), fma(real_parts(x), a, sum));
  }
};

// Subtracts what another step adds: a changes its sign, not the product.
template <class Step> struct subtracted {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    if constexpr (element_type<V> && is_complex<T>)
      return Step::template add<T, rounded>(sum, V{-a.re, -a.im}, x);
    else
      return Step::template add<T, rounded>(sum, -a, x);
  }
};

// Adds conj(a)·x. Single precision computes in double and rounds once, the real type as well.
struct conjugated_step {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    if constexpr (std::is_same_v<real_of<T>, double>) {
      return plain_step::add<T, rounded>(sum, conjugate<T>(a), x);
    } else if constexpr (std::is_same_v<V, float>) {
      return float(fma<double>(a, x, sum));
    } else if constexpr (element_type<V>) {
      return to_element<T>(add<T, rounded>(to_register(sum), to_register(a), to_register(x)));
    } else if constexpr (lanes<V> == 8) {
      return join(add<T, rounded>(low_half(sum), low_half(a), low_half(x)),
                  add<T, rounded>(high_half(sum), high_half(a), high_half(x)));
    } else if constexpr (!is_complex<T>) {
      using D = reg<double, lanes<V>>;
      return convert<V>(fma(convert<D>(a), convert<D>(x), convert<D>(sum)));
    } else {
      using D = reg<double, lanes<V>>;
      const D wide_a = convert<D>(a), wide_x = convert<D>(x);
      const D product = fma(imaginary_parts(wide_x), swap_pairs(wide_a), negate_imaginary(real_parts(wide_x) * wide_a));
      return convert<V>(convert<D>(sum) + product);
    }
  }
};

// What a step adds to a register's sums, one after the other.
template <class V> struct two_addends { V first, last; };

// Adds a·x, or conj(a)·x. Where one product is taken from the other, their difference is rounded as in times(x, a) and
// added as a whole. The other part adds both in turn, that with the real part of x first: fused, or rounded.
template <bool conjugates = false> struct difference_step {
  // The rounded step's, for complex elements.
  template <class T, class V> static ZELK_INLINE two_addends<V> addends(V a, V x) {
    const V none = broadcast<V>(lane_type<V>(-0.0)), re = real_parts(a), product = imaginary_parts(a) * swap_pairs(x);
    if constexpr (conjugates)
      return {fma(re, x, -combine_parts(V{}, product)), combine_parts(product, none)};
    else
      return {combine_parts(none, product), fma(re, x, -combine_parts(product, V{}))};
  }

  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    if constexpr (!is_complex<T>) {
      return plain_step::add<T, rounded>(sum, a, x);
    } else if constexpr (element_type<V>) {
      const auto in_turn = [](auto s, auto p, auto q, auto r, auto t) {
        return rounded ? (s + p * q) + r * t : fma(r, t, fma(p, q, s));
      };
      if constexpr (conjugates)
        return {in_turn(sum.re, x.re, a.re, x.im, a.im), sum.im + fma(x.im, a.re, -(x.re * a.im))};
      else
        return {sum.re + fma(x.re, a.re, -(x.im * a.im)), in_turn(sum.im, x.re, a.im, x.im, a.re)};
    } else if constexpr (sizeof(V) == 8) {
      return narrow(add<T, rounded>(widen(sum), widen(a), widen(x)));
    } else {
      // The part that adds takes a product in each of two steps, the other part nothing in one: -0 changes no sum.
      const V none = broadcast<V>(lane_type<V>(-0.0));
      if constexpr (!rounded && conjugates) {
        const V both = fma(real_parts(x), a, combine_parts(sum, none));
        const V all = fma_alternating<false>(imaginary_parts(x), swap_pairs(a), both);
        return combine_parts(all, sum + all);
      } else {
        const V re = real_parts(a), im = imaginary_parts(a), turned = swap_pairs(x);
        if constexpr (rounded) {
          const auto [first, last] = addends<T>(a, x);
          return (sum + first) + last;
        } else {
          const V all = fma_alternating<true>(re, x, fma(im, turned, combine_parts(none, sum)));
          return combine_parts(sum + all, all);
        }
      }
    }
  }
};

// Adds conj(a)·x by another step.
template <class Step> struct conjugating {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    return Step::template add<T, rounded>(sum, conjugate<T>(a), x);
  }
};

// Adds a·b: the products with the real part of a are fused, the others rounded and added last.
template <element_type T> ZELK_INLINE T add_half_fused(T sum, T a, T b) {
  if constexpr (is_complex<T>)
    return {fma(a.re, b.re, sum.re) - a.im * b.im, fma(a.re, b.im, sum.im) + a.im * b.re};
  else
    return fma(a, b, sum);
}
template <class T, register_type V> ZELK_INLINE V add_half_fused(V sum, V a, V b) {
  if constexpr (!is_complex<T>)
    return fma(a, b, sum);
  else if constexpr (sizeof(V) == 8)
    return narrow(add_half_fused<T>(widen(sum), widen(a), widen(b)));
  else
    return add_alternating(fma(real_parts(a), b, sum), imaginary_parts(a) * swap_pairs(b));
}

// Adds times(a, b), a complex product as a whole.
template <element_type T> ZELK_INLINE T add_whole_product(T sum, T a, T b) {
  if constexpr (is_complex<T>)
    return plus(sum, times(a, b));
  else
    return fma(a, b, sum);
}
template <class T, register_type V> ZELK_INLINE V add_whole_product(V sum, V a, V b) {
  if constexpr (!is_complex<T>)
    return fma(a, b, sum);
  else if constexpr (sizeof(V) == 8)
    return narrow(add_whole_product<T>(widen(sum), widen(a), widen(b)));
  else
    return sum + times<T>(a, b);
}

// Adds a·x, a complex product as a whole: the products with the real part of x are fused onto the others.
struct whole_product_step {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    if constexpr (!is_complex<T>)
      return plain_step::add<T, rounded>(sum, a, x);
    else if constexpr (element_type<V>)
      return add_whole_product(sum, x, a);
    else
      return add_whole_product<T>(sum, x, a);
  }
};
// The same with the products of the imaginary part of x fused.
struct crossed_step {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    if constexpr (!is_complex<T>)
      return plain_step::add<T, rounded>(sum, a, x);
    else if constexpr (element_type<V>)
      return plus(sum, crossed(a, x));
    else
      return sum + crossed<T>(a, x);
  }
};

// Takes a·x from a sum: from the real part of a complex one the two rounded products in turn, from the imaginary part
// both as a whole.
struct taken_by_parts_step {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    if constexpr (!is_complex<T>) {
      return plain_step::add<T, rounded>(sum, -a, x);
    } else if constexpr (element_type<V>) {
      return {a.im * x.im - (a.re * x.re - sum.re), sum.im + fma(-a.re, x.im, -(a.im * x.re))};
    } else if constexpr (sizeof(V) == 8) {
      return narrow(add<T, rounded>(widen(sum), widen(a), widen(x)));
    } else {
      const V re = real_parts(a), first = re * x, last = imaginary_parts(a) * swap_pairs(x);
      return combine_parts(last - (first - sum), sum + fma(-re, x, -last));
    }
  }
};
// Takes a·x from a sum as a whole.
using taken_whole_step = subtracted<crossed_step>;

// Adds a·x in ranges of rows that lie back to back. Complex products have one factor first, x or a; single ones are
// rounded as a whole where they are added one by one.
template <bool x_first> struct range_step {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    const V p = x_first ? x : a, q = x_first ? a : x;
    if constexpr (!is_complex<T>)
      return fma(a, x, sum);
    else if constexpr (sizeof(V) == 8)
      return add_whole_product<T>(sum, p, q);
    else
      return add_half_fused<T>(sum, p, q);
  }
};

// Adds conj(a)·x: the real part's products in turn, or, where products are `rounded`, as a whole like the imaginary
// part's always. Single precision computes in double and rounds once.
struct conjugated_line_step {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    if constexpr (!is_complex<T> || (rounded && std::is_same_v<T, zelk_complex_float>)) {
      return conjugated_step::add<T, rounded>(sum, a, x);
    } else if constexpr (std::is_same_v<T, zelk_complex_double>) {
      return rounded ? add_whole_product<T>(sum, conjugate<T>(a), x) : difference_step<true>::add<T, false>(sum, a, x);
    } else if constexpr (lanes<V> == 8) {
      return join(add<T, rounded>(low_half(sum), low_half(a), low_half(x)),
                  add<T, rounded>(high_half(sum), high_half(a), high_half(x)));
    } else {
      using D = reg<double, lanes<V>>;
      return convert<V>(
          difference_step<true>::add<zelk_complex_double, false>(convert<D>(sum), convert<D>(a), convert<D>(x)));
    }
  }
};

// Adds a·b: the real part as add_half_fused() does it, the imaginary part as add_whole_product().
template <element_type T> ZELK_INLINE T add_half_whole(T sum, T a, T b) {
  if constexpr (is_complex<T>)
    return {add_half_fused(sum, a, b).re, add_whole_product(sum, a, b).im};
  else
    return fma(a, b, sum);
}
template <class T, register_type V> ZELK_INLINE V add_half_whole(V sum, V a, V b) {
  if constexpr (is_complex<T>)
    return combine_parts(add_half_fused<T>(sum, a, b), add_whole_product<T>(sum, a, b));
  else
    return fma(a, b, sum);
}
struct half_whole_step {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    return add_half_whole<T>(sum, a, x);
  }
};

// Adds conj(a)·b: the products with the real part of b are rounded and added first, the others fused.
template <element_type T> ZELK_INLINE T add_conjugate(T sum, T a, T b) {
  if constexpr (is_complex<T>)
    return {fma(a.im, b.im, sum.re + a.re * b.re), fma(a.re, b.im, sum.im - a.im * b.re)};
  else
    return fma(a, b, sum);
}
template <class T, register_type V> ZELK_INLINE V add_conjugate(V sum, V a, V b) {
  if constexpr (!is_complex<T>)
    return fma(a, b, sum);
  else if constexpr (sizeof(V) == 8)
    return narrow(add_conjugate<T>(widen(sum), widen(a), widen(b)));
  else
    return fma(imaginary_parts(b), swap_pairs(a), sum + real_parts(b) * negate_imaginary(a));
}

// Adds a·b, or conj(a)·b: the products with the real part of a are rounded, then the others: fused where they are
// subtracted, else rounded as well.
template <bool conjugates = false, element_type T> ZELK_INLINE T add_rounded_then_subtract(T sum, T a, T b) {
  if constexpr (!is_complex<T>)
    return sum + a * b;
  else if constexpr (conjugates)
    return {(sum.re + a.re * b.re) + a.im * b.im, fma(-a.im, b.re, sum.im + a.re * b.im)};
  else
    return {fma(-a.im, b.im, sum.re + a.re * b.re), (sum.im + a.re * b.im) + a.im * b.re};
}
template <class T, bool conjugates = false, register_type V> ZELK_INLINE V add_rounded_then_subtract(V sum, V a, V b) {
  if constexpr (!is_complex<T>) {
    return sum + a * b;
  } else if constexpr (sizeof(V) == 8) {
    return narrow(add_rounded_then_subtract<T, conjugates>(widen(sum), widen(a), widen(b)));
  } else {
    const V first = sum + real_parts(a) * b, a_im = imaginary_parts(a), turned = swap_pairs(b);
    const V added = first + a_im * turned, subtracted = fma(-a_im, turned, first);
    return conjugates ? combine_parts(added, subtracted) : combine_parts(subtracted, added);
  }
}

// Adds a·x as add_half_fused(), the real part of x fused, or conj(a)·x as add_conjugate().
template <bool conjugates> struct half_fused_step {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    return conjugates ? add_conjugate<T>(sum, a, x) : add_half_fused<T>(sum, x, a);
  }
};

// Subtracts a·x: the imaginary part as a whole. The real part takes two fused steps, with the imaginary parts' product
// first or last.
template <class T, bool imaginary_first, class V> ZELK_INLINE V subtract_product(V sum, V a, V x) {
  if constexpr (!is_complex<T>) {
    return fma(-a, x, sum);
  } else {
    const V re = real_parts(x), im = imaginary_parts(x), a_re = real_parts(a), a_im = imaginary_parts(a);
    const V real = imaginary_first ? fma(-re, a_re, fma(a_im, im, sum)) : fma(im, a_im, -fma(a_re, re, -sum));
    return combine_parts(real, sum + fma(-im, a_re, -(a_im * re)));
  }
}

// sum + alpha·a, all products fused: those with the real part of alpha first.
template <class T, class V> ZELK_INLINE V add_scaled_entry(V sum, T alpha, V a) {
  return plain_step::add<T, false>(sum, a, broadcast_element<V>(alpha));
}

} // namespace zelk

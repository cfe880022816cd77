// Diagonal blocks of size 2 and 3 that count by elements, times their part of x: of complex matrices that are
// triangular, symmetric or Hermitian.
#pragma once

#include "sparse/blocks/small_complex.h"

namespace zelk {

// ---- diagonal blocks of triangular and symmetric matrices ----

// Which elements of row r count: those before the diagonal one, and those behind it.
struct diagonal_rows {
  // Without ones, the diagonal element comes along with either side. One flag must be set then:
  // add_diagonal takes the elements behind whenever `before` is false.
  bool before, behind;
  bool unit;     // the diagonal counts as ones
  bool together; // the two products behind the first of three ones meet before they join the sum
};

// sum + a·x for one element: conjugated ones join part by part, or as a whole.
template <bool conjugates, class T> ZELK_INLINE T add_element(T sum, T a, T x, bool by_part = false) {
  // For conjugated elements, `by_part` changes the real part alone: its two products are fused
  // onto the sum in turn, or meet first and then join it. Each call rounds to T, so a chain of
  // calls rounds after every element.
  if constexpr (!conjugates)
    return plain_step::add<T, false>(sum, x, a);
  else if (by_part)
    return add_row<part_orders{subtraction::last, addition::in_turn}, true, 1>(sum, &a, &x);
  else
    return add_row<part_orders{subtraction::last, addition::in_turn_apart}, true, 1>(sum, &a, &x);
}

template <bool conjugates, int n, class T> ZELK_INLINE small_vector<n, T>
add_diagonal(diagonal_rows rows, small_vector<n, T> y, const small_block<n, T> &d, const small_vector<n, T> &x) {
  constexpr part_orders order = conjugates ? part_orders{subtraction::first, addition::in_turn}
                                           : part_orders{subtraction::between, addition::mixed_apart};
  unrolled<n>([&]<int r>() __attribute__((always_inline)) {
    const T *const a = d[r].data();
    T sum = y[r];
    // add_row needs the number of elements as a constant, hence the unrolled rows. For n = 3 and r
    // = 1, `before` takes a[0] and a[1], `behind` takes a[1] and a[2].
    if (!rows.unit) {
      if (rows.before && rows.behind)
        sum = add_row<order, conjugates, n>(sum, a, x.data());
      else if (rows.before)
        sum = add_row<order, conjugates, r + 1>(sum, a, x.data());
      else
        sum = add_row<order, conjugates, n - r>(sum, a + r, x.data() + r);
    } else {
      if (rows.before) {
        for (int c = 0; c < r; ++c) sum = add_element<conjugates>(sum, a[c], x[c], n == 3 && c == 0);
      }
      // This is the product with the one on the diagonal, whose stored element isn't read. It
      // joins after the products before it and ahead of those behind it.
      sum = plus(sum, x[r]);
      // Of sizes 2 and 3, only row 0 of size 3 has two products behind. They start from -0, which
      // leaves a product as it is: +0 would turn a product of -0 into +0.
      if (rows.behind && rows.together && n - r == 3) {
        const T none{-0.0, -0.0};
        sum = plus(sum, plus(add_element<conjugates>(none, a[n - 2], x[n - 2]),
                             add_element<conjugates>(none, a[n - 1], x[n - 1])));
      } else if (rows.behind) {
        for (int c = r + 1; c < n; ++c) sum = add_element<conjugates>(sum, a[c], x[c]);
      }
    }
    y[r] = sum;
  });
  return y;
}

// ---- diagonal blocks of Hermitian matrices ----
//
// What is stored counts in the matrix's precision, its mirror image in double. Of the diagonal only real parts count.

// conj(a)·x for n elements, in double.
template <int n, class T> ZELK_INLINE zelk_complex_double mirrored_product(const T *a, const T *x) {
  using D = zelk_complex_double;
  D wide_a[n], wide_x[n];
  // Widening is exact, and a product of two floats fits a double without rounding, so in single
  // precision only the sums round. The result stays in double, for callers to add to before they
  // round. n must be at least 1.
  for (int j = 0; j < n; ++j) wide_a[j] = as<D>(a[j]), wide_x[j] = as<D>(x[j]);
  return add_row<part_orders{subtraction::last, addition::in_turn_apart}, true, n>(D{-0.0, -0.0}, wide_a, wide_x);
}

// sum + x·d for a number d.
template <class T> ZELK_INLINE T add_scaled(T sum, real_of<T> d, T x) {
  return {fma(x.re, d, sum.re), fma(x.im, d, sum.im)};
}

template <int n, class T> ZELK_INLINE small_vector<n, T>
add_lower_hermitian(small_vector<n, T> y, const small_block<n, T> &h, const small_vector<n, T> &x) {
  using D = zelk_complex_double;
  const T none{-0.0, -0.0};
  // fma onto -0 is just a rounded product, so the diagonal's product is rounded to T before it is
  // widened, while those with mirrored elements are formed in double.
  const D own = as<D>(add_scaled(none, h[0][0].re, x[0])), old = as<D>(y[0]), a = as<D>(h[1][0]), u = as<D>(x[1]);
  const T second = add_scaled(times(x[0], h[1][0]), h[1][1].re, x[1]);
  if constexpr (n == 2) {
    // conj(a)·u: with a = 1+2i and u = 3+4i, the real part gets 3 + 8 = 11 and the imaginary part
    // -2·3 + 1·4 = -2. The old sum joins last, and only then is the result rounded to T.
    const double im = a.re * u.im + fma(-a.im, u.re, own.im);
    return {as<T>(D{fma(u.im, a.im, fma(u.re, a.re, own.re)) + old.re, im + old.im}), plus(second, y[1])};
  } else {
    const D b = as<D>(h[2][0]), v = as<D>(x[2]), last = as<D>(h[2][1]);
    const double re = fma(v.im, b.im, fma(v.re, b.re, fma(u.im, a.im, fma(u.re, a.re, own.re)))) + old.re;
    const double im = fma(v.im, b.re, fma(u.im, a.re, own.im)) + (old.im - fma(v.re, b.im, u.re * a.im));
    const D middle = add_row<part_orders{subtraction::first, addition::in_turn}, true, 1>(as<D>(second), &last, &v);
    // Element 2 has only stored products, none mirrored, so it stays in T throughout.
    const T p = h[2][0], q = h[2][1];
    const T third{fma(q.re, x[1].re, p.re * x[0].re) - fma(q.im, x[1].im, x[0].im * p.im),
                  fma(q.re, x[1].im, fma(x[0].re, p.im, x[0].im * p.re)) + q.im * x[1].re};
    return {as<T>(D{re, im}), as<T>(plus(middle, as<D>(y[1]))), plus(add_scaled(third, h[2][2].re, x[2]), y[2])};
  }
}

template <int n, class T> ZELK_INLINE small_vector<n, T>
add_upper_hermitian(small_vector<n, T> y, const small_block<n, T> &h, const small_vector<n, T> &x) {
  using D = zelk_complex_double;
  using R = real_of<T>;
  // This brings the elements above the diagonal side by side: columns[2] begins with h[0][2] and
  // h[1][2], which element 2 needs conjugated.
  const small_block<n, T> columns = transposed<n>(h);
  const auto mirrored = [&]<int r>() __attribute__((always_inline)) {
    const D product = mirrored_product<r>(columns[r].data(), x.data()), old = as<D>(y[r]);
    const D own = as<D>(add_scaled(T{-0.0, -0.0}, h[r][r].re, x[r]));
    // The last row has nothing behind its diagonal. Row 1 of size 3 has h[1][2], whose product is
    // formed in T and meets the old sum first.
    if (r + 1 == n) return as<T>(plus(product, plus(own, old)));
    return as<T>(plus(plus(product, own), plus(as<D>(times(x[n - 1], h[r][n - 1])), old)));
  };
  const T first = add_scaled(y[0], h[0][0].re, x[0]);
  if constexpr (n == 2) {
    return {plain_step::add<T, false>(first, h[0][1], x[1]), mirrored.template operator()<1>()};
  } else {
    const R re[] = {h[0][1].re, h[0][2].re}, im[] = {h[0][1].im, h[0][2].im};
    const R x_re[] = {x[1].re, x[2].re}, x_im[] = {x[1].im, x[2].im};
    return {T{subtract_half<subtraction::first, 2, R>(first.re, re, x_re, im, x_im),
              add_both<addition::in_turn, 2, R>(first.im, im, x_re, re, x_im)},
            mirrored.template operator()<1>(), mirrored.template operator()<2>()};
  }
}

// The same with ones on the diagonal.
template <int n, class T> ZELK_INLINE small_vector<n, T>
add_lower_hermitian_with_ones(small_vector<n, T> y, const small_block<n, T> &h, const small_vector<n, T> &x) {
  if constexpr (n == 2) {
    y.add(x);
    return {add_element<true>(y[0], h[1][0], x[1]), add_whole_product(y[1], x[0], h[1][0])};
  } else {
    // Each element below the diagonal serves twice, conjugated for y[c] and as stored for y[r]. By
    // this order, y[2] gets its own x after both products, y[0] before them.
    unrolled<n>([&]<int c>() __attribute__((always_inline)) {
      y[c] = plus(y[c], x[c]);
      for (int r = c + 1; r < n; ++r) {
        y[c] = add_element<true>(y[c], h[r][c], x[r]);
        y[r] = add_whole_product(y[r], x[c], h[r][c]);
      }
    });
    return y;
  }
}

template <int n, class T> ZELK_INLINE small_vector<n, T>
add_upper_hermitian_with_ones(small_vector<n, T> y, const small_block<n, T> &h, const small_vector<n, T> &x) {
  y[0] = plus(y[0], x[0]);
  if constexpr (n == 2) {
    return {add_half_whole(y[0], h[0][1], x[1]), plus(add_element<true>(y[1], h[0][1], x[0]), x[1])};
  } else {
    const auto add = [](T sum, T a, T x) { return plain_step::add<T, true>(sum, a, x); };
    y[0] = plus(y[0], plus(add(T{}, h[0][1], x[1]), add(T{}, h[0][2], x[2])));
    y[1] = add(plus(add_element<true>(y[1], h[0][1], x[0], true), x[1]), h[1][2], x[2]);
    y[2] = add_element<true>(add_element<true>(y[2], h[0][2], x[0], true), h[1][2], x[1]);
    y[2] = plus(y[2], x[2]);
    return y;
  }
}

} // namespace zelk

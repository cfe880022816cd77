// Products of blocks of all sizes but 2 and 3.
#include "sparse/block_products/multiply.h"
#include "sparse/block_products/sums.h"

namespace zelk {

// Sizes 4 to 6, real numbers, where a factor isn't read in a row: one product after the other, the first one rounded.
template <int size> struct fused_in_turn {
  using step = plain_step;
  template <class Terms> static ZELK_INLINE typename Terms::S sum(int64_t, const Terms &terms) {
    auto sum = terms.product(0);
#pragma GCC unroll 8
    for (int m = 1; m < size; ++m) terms.template add<false>(sum, m);
    return sum;
  }
};

// Where both factors are, and complex numbers: the first four meet as (0 + 2) + (1 + 3). A fifth is fused onto that, or
// a fifth and a sixth onto the halves. `imaginary_apart` is how complex numbers take these two otherwise.
template <int size, bool imaginary_apart = false> struct first_four_meet {
  using step = plain_step;
  template <class Terms> static ZELK_INLINE typename Terms::S sum(int64_t, const Terms &terms) {
    auto even = terms.product(0) + terms.product(2), odd = terms.product(1) + terms.product(3);
    if constexpr (size == 6 && !imaginary_apart) {
      terms.template add<false>(even, 4);
      terms.template add<false>(odd, 5);
    }
    auto sum = even + odd;
    if constexpr (size == 5) terms.template add<false>(sum, 4);
    if constexpr (size == 6 && imaginary_apart) {
      // All but the products of two imaginary parts, which make a sum of their own.
      typename Terms::S apart{};
      const auto join = [](auto s, auto a, auto b) __attribute__((always_inline)) {
        s.re = fma(b.re, a.re, s.re);
        s.im = fma(b.im, a.re, fma(b.re, a.im, s.im));
        return s;
      };
      terms.each(
          apart, 5, [](auto s, auto a, auto b) __attribute__((always_inline)) {
            s.re = a.im * b.im;
            return s;
          });
      terms.each(
          apart, 4, [](auto s, auto a, auto b) __attribute__((always_inline)) {
            s.re = fma(-a.im, b.im, -s.re);
            return s;
          });
      terms.each(sum, 4, join);
      terms.each(sum, 5, join);
#pragma GCC unroll 4
      for (int l = 0; l < Terms::lines; ++l) sum.of[l].re = sum.of[l].re + apart.of[l].re;
    }
    return sum;
  }
};

// Rounded products in steps, and behind them those with the left block's imaginary part.
struct half_fused_rest {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V b) {
    if constexpr (rounded)
      return plain_step::add<T, true>(sum, a, b);
    else
      return add_half_fused(sum, b, a);
  }
};
static constexpr row_sum rounded_fours{{{4, 4, true}}};

template <class T, class Order, bool turned, int together>
static void multiply(const T *a, const T *b, T *c, const block_shape &s, bool fresh) {
  const auto [factors, across] = lay_out(a, b, s.size, s.a_by_columns, s.b_by_columns, s.c_by_columns);
  each_run(factors, across, s.size, 0, s.size, [&](const line_factors<T> &f, int64_t first, int64_t end) {
    sum_lines<Order, turned, together>(
        f, s.size, 0, s.size, first,
        end, [&]<class N>(int64_t line, int64_t lane, N sum) __attribute__((always_inline)) {
          T *const to = c + line * s.size + lane;
          store_lanes(to, (fresh ? N{} : load_lanes<N>(to)) + sum);
        });
  });
}

// Whether the products of a sum lie in a row in both blocks, in one, or in none.
enum class in_rows { both, one, none };

static in_rows rows_of(const block_case &which) {
  // Between the products of A·B·Aᵀ the blocks lie as suits the second one, but its order is that of others.
  if (which.use == block_use::middle_at_last)
    return which.b_by_columns && !which.c_by_columns ? in_rows::both : in_rows::one;
  if (!which.a_by_columns && which.b_by_columns) return in_rows::both;
  return which.a_by_columns && !which.b_by_columns ? in_rows::none : in_rows::one;
}

template <class T> static block_function<T> *find_real(in_rows rows, int64_t size) {
  if (rows == in_rows::both) {
    if (size == 4) return multiply<T, first_four_meet<4>, false, 4>;
    if (size == 5) return multiply<T, first_four_meet<5>, false, 4>;
    if (size == 6) return multiply<T, first_four_meet<6>, false, 4>;
    return multiply<T, summed<by_quarters<T>>, false, 1>;
  }
  if (size == 4) return multiply<T, fused_in_turn<4>, false, 4>;
  if (size == 5) return multiply<T, fused_in_turn<5>, false, 4>;
  if (size == 6) return multiply<T, fused_in_turn<6>, false, 4>;
  if (rows == in_rows::none) return multiply<T, summed<running_eights>, false, 4>;
  if (size == 8) return multiply<T, summed<folded_blocks<T>, plain_step, 8>, false, 2>;
  return multiply<T, summed<folded_blocks<T>>, false, 2>;
}

template <class T, bool turned> static block_function<T> *find_complex(in_rows rows, int64_t size, bool a_by_columns) {
  if (size == 4) return multiply<T, first_four_meet<4>, turned, 2>;
  if (size == 5) return multiply<T, first_four_meet<5>, turned, 2>;
  if (size == 6)
    return rows == in_rows::both ? multiply<T, first_four_meet<6>, turned, 2>
                                 : multiply<T, first_four_meet<6, true>, turned, 2>;
  if constexpr (is_single<T>)
    return rows == in_rows::both ? multiply<T, summed<rounded_by_8>, turned, 1>
                                 : multiply<T, summed<rounded_by_4>, turned, 1>;
  else
    return a_by_columns ? multiply<T, summed<rounded_fours, half_fused_rest>, turned, 1>
                        : multiply<T, summed<rounded_by_4>, turned, 1>;
}

template <class T> block_functions<T> find_block_functions(const block_case &which, int64_t size) {
  if (size == 2) return find_small_functions<T, 2>(which);
  if (size == 3) return find_small_functions<T, 3>(which);
  block_function<T> *found;
  if constexpr (is_complex<T>) {
    const auto find = which.c_by_columns ? find_complex<T, true> : find_complex<T, false>;
    // Of A·B·Aᵀ, the second product has A's layout on the right.
    found =
        find(rows_of(which), size, which.use == block_use::middle_at_last ? which.b_by_columns : which.a_by_columns);
  } else {
    found = find_real<T>(rows_of(which), size);
  }
  return {found, found, found};
}

template block_functions<float> find_block_functions(const block_case &, int64_t);
template block_functions<double> find_block_functions(const block_case &, int64_t);
template block_functions<zelk_complex_float> find_block_functions(const block_case &, int64_t);
template block_functions<zelk_complex_double> find_block_functions(const block_case &, int64_t);

} // namespace zelk

// Products of blocks of all sizes but 2 and 3.
#include "sparse/block_products/multiply.h"
#include "sparse/block_products/sums.h"

namespace zelk {

// Sizes 4 to 6, real numbers, where a factor isn't read in a row: one product after the other, the first one rounded.
template <int size> struct fused_in_turn {
  using step = plain_step;
  static constexpr int fixed = size;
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
  static constexpr int fixed = size;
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

// How the factors lie that sum_lines() takes: the numbers of a line in a row or one in each row, and the lanes side by
// side but for `across`.
enum class lying { in_rows, in_columns, across };

template <class T, class Order, bool turned, lying how, int together>
static void multiply(const T *a, const T *b, T *c, const block_shape &s, bool fresh) {
  const int64_t size = Order::fixed ? Order::fixed : s.size;
  constexpr bool in_rows = how != lying::in_columns;
  const line_factors<T> factors{s.c_by_columns ? b : a, in_rows ? size : 1, in_rows ? 1 : size, s.c_by_columns ? a : b,
                                size};
  const auto run = [&](const line_factors<T> &f, int64_t first, int64_t end) __attribute__((always_inline)) {
    sum_lines<Order, turned, together>(
        f, line_results<T>{c, size}, size, 0, size, first,
        end, [=]<class N>(const T *old, N sum) __attribute__((always_inline)) {
          return (fresh ? N{} : load_lanes<N>(old)) + sum;
        });
  };
  if constexpr (how == lying::across) {
    if (size > 0) turned_runs(factors, size, 0, size, run);
  } else {
    run(factors, 0, size);
  }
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

template <class T, lying how> static block_function<T> *find_real(in_rows rows, int64_t size) {
  if constexpr (how == lying::across) {
    if (size == 4) return multiply<T, first_four_meet<4>, false, how, 4>;
    if (size == 5) return multiply<T, first_four_meet<5>, false, how, 4>;
    if (size == 6) return multiply<T, first_four_meet<6>, false, how, 3>;
    if (size == 8) return multiply<T, summed<rounded_by_4, plain_step, 8>, false, how, 2>;
    // Without a whole step of the quarters, only fours are left.
    if (size < by_quarters<T>.stages[0].entries) return multiply<T, summed<rounded_by_4>, false, how, 2>;
    return multiply<T, summed<by_quarters<T>>, false, how, 1>;
  } else {
    if (size == 4) return multiply<T, fused_in_turn<4>, false, how, 4>;
    if (size == 5) return multiply<T, fused_in_turn<5>, false, how, 4>;
    if (size == 6) return multiply<T, fused_in_turn<6>, false, how, 3>;
    if constexpr (how == lying::in_columns) {
      if (rows == in_rows::none) return multiply<T, summed<running_eights>, false, how, 4>;
    }
    if (size == 8) return multiply<T, folded_eights<8>, false, how, 4>;
    return multiply<T, folded_eights<>, false, how, 4>;
  }
}

template <class T, bool turned, lying how> static block_function<T> *find_complex(int64_t size, bool a_by_columns) {
  constexpr bool both = how == lying::across;
  if (size == 4) return multiply<T, first_four_meet<4>, turned, how, 2>;
  if (size == 5) return multiply<T, first_four_meet<5>, turned, how, 2>;
  if (size == 6) return multiply<T, first_four_meet<6, !both>, turned, how, 2>;
  if constexpr (is_single<T>)
    return multiply<T, summed<both ? rounded_by_8 : rounded_by_4>, turned, how, 1>;
  else
    return a_by_columns ? multiply<T, summed<rounded_fours, half_fused_rest>, turned, how, 1>
                        : multiply<T, summed<rounded_by_4>, turned, how, 1>;
}

template <class T, lying how> static block_function<T> *find_function(const block_case &which, int64_t size) {
  if constexpr (is_complex<T>) {
    // Of A·B·Aᵀ, the second product has A's layout on the right.
    const bool a_by_columns = which.use == block_use::middle_at_last ? which.b_by_columns : which.a_by_columns;
    return which.c_by_columns ? find_complex<T, true, how>(size, a_by_columns)
                              : find_complex<T, false, how>(size, a_by_columns);
  } else {
    return find_real<T, how>(rows_of(which), size);
  }
}

template <class T> block_functions<T> find_block_functions(const block_case &which, int64_t size) {
  if (size == 2) return find_small_functions<T, 2>(which);
  if (size == 3) return find_small_functions<T, 3>(which);
  block_function<T> *found;
  if (rows_of(which) == in_rows::both)
    found = find_function<T, lying::across>(which, size);
  else if (which.c_by_columns ? which.b_by_columns : !which.a_by_columns)
    found = find_function<T, lying::in_rows>(which, size);
  else
    found = find_function<T, lying::in_columns>(which, size);
  return {found, found, found};
}

template block_functions<float> find_block_functions(const block_case &, int64_t);
template block_functions<double> find_block_functions(const block_case &, int64_t);
template block_functions<zelk_complex_float> find_block_functions(const block_case &, int64_t);
template block_functions<zelk_complex_double> find_block_functions(const block_case &, int64_t);

} // namespace zelk

// Small products with a symmetric or Hermitian matrix.
#include "blas/gemm/small/columns.h"
#include "dense/side_by_side.h"
#include "rounding/scaling.h"

namespace zelk {

// The diagonal element, of which a Hermitian matrix has the real part only.
template <class T> static T diagonal_of(const small_symmetric<T> &x, int64_t i) {
  T value = load<T>(x.a + i + i * x.lda);
  if constexpr (is_complex<T>) {
    if (x.hermitian) value.im = 0;
  }
  return value;
}

// ---- S on the right: a column of C takes multiples of all columns of B ----

// C := its own column of B times the diagonal, and beta * C.
template <class T> static void start_column(const small_symmetric<T> &x, int64_t j) {
  const T *b = x.b + j * x.ldb, diagonal = diagonal_of(x, j);
  T *c = x.c + j * x.ldc, factor;
  if constexpr (is_complex<T>)
    factor = x.hermitian ? T{x.alpha.re * diagonal.re, x.alpha.im * diagonal.re} : times(x.alpha, diagonal);
  else
    factor = x.alpha * diagonal;
  each_register<T>(0, x.m, [=, beta = x.beta]<class V>(V, int64_t i) {
    put_sum<scaling_order::y_alpha_s>(factor, load<V>(b + i), beta, c + i);
  });
}

// Column j of S beside the diagonal lies in column j of A on the stored side, and in row j on the other.
template <class T> static column_factors<T> factors_of(const small_symmetric<T> &x, int64_t j, bool stored) {
  return {x.alpha, x.a + (stored ? j * x.lda : j), stored ? 1 : x.lda, x.hermitian && !stored};
}

// All other columns of B, for rows from `row` on.
template <class T> static void add_beside_diagonal(const small_symmetric<T> &x, int64_t row, int64_t j) {
  const auto add = [&](int64_t from, int64_t count, bool stored) {
    column_factors<T> factors = factors_of(x, j, stored);
    factors.elements += from * factors.step;
    add_columns(x.m - row, count, x.b + row + from * x.ldb, x.ldb, factors, x.c + row + j * x.ldc);
  };
  add(0, j, x.upper);
  add(j + 1, x.n - 1 - j, !x.upper);
}

// The same for the first rows and a few columns of B, while a register of each is at hand: so few that no eight go
// together, which makes no difference for single precision.
template <class T> constexpr int64_t few_columns = 8;
template <> constexpr int64_t few_columns<float> = 16;

template <class T> static void add_few_columns(const small_symmetric<T> &x, int64_t rows) {
  T factor[few_columns<T>][few_columns<T>];
  for (int64_t j = 0; j < x.n; ++j) {
    for (int64_t l = 0; l < j; ++l) factor[j][l] = factors_of(x, j, x.upper).at(l, false);
    for (int64_t l = j + 1; l < x.n; ++l) factor[j][l] = factors_of(x, j, !x.upper).at(l, false);
  }
  in_lanes<T, 4>(0, rows, [&]<class N>(N, int64_t i) {
    N b[few_columns<T>];
    for (int64_t l = 0; l < x.n; ++l) b[l] = load_lanes<N>(x.b + i + l * x.ldb);
    for (int64_t j = 0; j < x.n; ++j) {
      T *const c = x.c + i + j * x.ldc;
      N sum = load_lanes<N>(c);
      for (int64_t l = 0; l < j; ++l) sum = plain_step::add<T, false>(sum, spread<N>(factor[j][l]), b[l]);
      for (int64_t l = j + 1; l < x.n; ++l) sum = plain_step::add<T, false>(sum, spread<N>(factor[j][l]), b[l]);
      store_lanes(c, sum);
    }
  });
}

template <class T> static void columns_from_right(const small_symmetric<T> &x) {
  for (int64_t j = 0; j < x.n; ++j) start_column(x, j);
  int64_t row = 0;
  if (x.n > 1 && x.n <= few_columns<T>) {
    row = std::is_same_v<T, zelk_complex_float> ? x.m / 4 * 4 : x.m; // the rows behind fours round in another way
    if (row > 0) add_few_columns(x, row);
  }
  for (int64_t j = 0; j < x.n && row < x.m; ++j) add_beside_diagonal(x, row, j);
}

// ---- S on the left: every stored column serves as a column and as a row ----

namespace {
// Columns that are computed together round unlike those alone; complex ones set the first of a group apart as well.
struct column_place {
  bool in_group, first;
};
} // namespace

// Whether the sums of complex columns fuse their products. A group of two rounds like a single column.
template <class T> static bool fuses_columns(const small_symmetric<T> &x, bool in_group) {
  return in_group && (x.hermitian || x.upper || is_zero(x.beta));
}

// The sum of a stored column times the same rows of B: the row's part beside the diagonal.
template <class T>
static T mirrored_sum(const small_symmetric<T> &x, int64_t count, const T *a, const T *b, column_place place) {
  using R = real_of<T>;
  if constexpr (is_complex<T>) {
    const bool fuses = fuses_columns(x, place.in_group);
    const auto sum = [&]<conjugated_side which>() {
      return fuses ? complex_dot<which, by_lanes<R>>(count, a, b, 1)
                   : complex_dot<which, rounded_by_lanes<R>>(count, a, b, 1);
    };
    return x.hermitian ? sum.template operator()<conjugated_side::left>()
                       : sum.template operator()<conjugated_side::neither>();
  } else {
    const auto terms = products_of(in_a_row<T>{a}, in_a_row<T>{b});
    return place.in_group ? sum_row<by_lanes<R>>(0, count, terms) : sum_row<by_quarters<R>>(0, count, terms);
  }
}

// The element of the diagonal's row: its own product, the rest of the row times alpha, and beta * C. N is an element,
// or one in each lane.
template <class T, class N>
static ZELK_INLINE N finish_row(const small_symmetric<T> &x, N scaled, N a, N sum, N c, bool alone) {
  const N alpha = spread<N>(x.alpha), beta = spread<N>(x.beta);
  const bool stores = is_zero(x.beta);
  if constexpr (is_complex<T>) {
    N total;
    if (x.hermitian) {
      const N rest = times(alpha, sum);
      total = {fma(scaled.re, a.re, rest.re), fma(scaled.im, a.re, rest.im)};
    } else if (alone && stores) {
      const N own = {fma(a.re, scaled.re, -(a.im * scaled.im)), fma(a.im, scaled.re, a.re * scaled.im)};
      total = plus(own, {fma(alpha.re, sum.re, -(sum.im * alpha.im)), fma(alpha.im, sum.re, sum.im * alpha.re)});
    } else {
      total = {fma(a.re, scaled.re, -(a.im * scaled.im)) + fma(alpha.re, sum.re, -(alpha.im * sum.im)),
               fma(a.im, scaled.re, fma(a.re, scaled.im, fma(alpha.re, sum.im, alpha.im * sum.re)))};
    }
    return stores ? total : plain_step::add<T, false>(total, beta, c);
  } else {
    return stores ? fma(scaled, a, alpha * sum) : fma(alpha, sum, fma(beta, c, scaled * a));
  }
}

template <class T> static void column_from_left(const small_symmetric<T> &x, int64_t j, column_place place) {
  constexpr bool single_complex = std::is_same_v<T, zelk_complex_float>;
  const bool alone = !place.in_group, plainly = is_complex<T> && (alone || place.first);
  const T *b = x.b + j * x.ldb;
  T *c = x.c + j * x.ldc;
  for (int64_t step = 0; step < x.m; ++step) {
    // Only rows that are complete take the multiples of this row's element.
    const int64_t i = x.upper ? step : x.m - 1 - step, from = x.upper ? 0 : i + 1;
    const T *a = x.a + from + i * x.lda, element = load<T>(b + i);
    const T scaled = plainly ? rounded_product(element, x.alpha) : times(x.alpha, element);
    const T sum = mirrored_sum(x, step, a, b + from, place);
    const int64_t whole = step / 8 * 8;
    each_rows<T>(step, [&]<class V>(V, int64_t k) {
      const V va = load<V>(a + k), old = load<V>(c + from + k);
      if constexpr (!is_complex<T>)
        store(c + from + k, fma(va, broadcast<V>(scaled), old));
      else if (single_complex && plainly && k >= whole)
        store(c + from + k, add_half_fused(old, va, scaled));
      else
        store(c + from + k, plain_step::add<T, false>(old, scaled, va));
    });
    store(c + i, finish_row(x, scaled, diagonal_of(x, i), sum, is_zero(x.beta) ? T{} : load<T>(c + i), alone));
  }
}

// The place in a group of four of the column that a lane holds.
template <class V> constexpr V place_in_four = []<int... i>(std::integer_sequence<int, i...>) {
  return V{lane_type<V>(i % 4)...};
}
(std::make_integer_sequence<int, lanes<V>>{});

// The same for short columns [from, to) side by side. Complex ones that begin a group are chosen by lane.
template <class T, row_sum order, conjugated_side which = conjugated_side::neither>
static void short_columns_from_left(const small_symmetric<T> &x, int64_t from, int64_t to, int64_t group) {
  using N = row_of_columns<T>;
  const bool alone = group == 1;
  const auto choose = [group](N plain, N other) {
    if constexpr (!is_complex<T>) {
      return other;
    } else {
      using V = real_of<N>;
      const V place = place_in_four<V>, zero = {};
      const auto first = group == 1   ? place >= zero
                         : group == 2 ? place == zero || place == broadcast<V>(2)
                                      : place == zero;
      return N{first ? plain.re : other.re, first ? plain.im : other.im};
    }
  };
  N b[short_column], c[short_column];
  for (; from < to; from += lanes<N>) {
    const int64_t count = std::min<int64_t>(lanes<N>, to - from);
    load_columns(x.m, count, x.b + from * x.ldb, x.ldb, b);
    if (!is_zero(x.beta)) load_columns<T>(x.m, count, x.c + from * x.ldc, x.ldc, c);
    for (int64_t step = 0; step < x.m; ++step) {
      const int64_t i = x.upper ? step : x.m - 1 - step, first = x.upper ? 0 : i + 1;
      if (first < 0 || first + step > short_column) __builtin_unreachable(); // long steps of the order never run
      const auto element = [&](int64_t k) { return spread<N>(load<T>(x.a + k + i * x.lda)); };
      const auto terms = one_at_a_time<N>([&](N &sum, int64_t k, bool rounded) {
        if constexpr (is_complex<T>)
          rounded ? add_term<which, true>(sum, element(k), b[k]) : add_term<which, false>(sum, element(k), b[k]);
        else
          sum = rounded ? sum + element(k) * b[k] : fma(element(k), b[k], sum);
      });
      const N scaled = choose(scaled_entry(x.alpha, b[i], false), scaled_entry(x.alpha, b[i]));
      const N sum = sum_row<order>(first, first + step, terms);
      for (int64_t k = first; k < first + step; ++k) {
        const N old = c[k], a = element(k);
        c[k] = plain_step::add<T, false>(old, scaled, a);
        if constexpr (std::is_same_v<T, zelk_complex_float>)
          if (k - first >= step / 8 * 8) c[k] = choose(add_half_fused(old, a, scaled), c[k]);
      }
      c[i] = finish_row(x, scaled, spread<N>(diagonal_of(x, i)), sum, c[i], alone);
    }
    store_columns(x.m, count, x.c + from * x.ldc, x.ldc, c);
  }
}

template <class T>
static void short_columns_from_left(const small_symmetric<T> &x, int64_t from, int64_t to, int64_t group) {
  const bool in_group = group > 1;
  if constexpr (!is_complex<T>) {
    (in_group ? short_columns_from_left<T, by_lanes<T>> : short_columns_from_left<T, by_quarters<T>>)(x, from, to,
                                                                                                      group);
  } else {
    using enum conjugated_side;
    constexpr row_sum fused = by_lanes<real_of<T>>, rounded = rounded_by_lanes<real_of<T>>;
    constexpr void (*columns[2][2])(const small_symmetric<T> &, int64_t, int64_t, int64_t) = {
        {short_columns_from_left<T, rounded, neither>, short_columns_from_left<T, rounded, left>},
        {short_columns_from_left<T, fused, neither>, short_columns_from_left<T, fused, left>}};
    columns[fuses_columns(x, in_group)][x.hermitian](x, from, to, group);
  }
}

template <class T> static void columns_from_left(const small_symmetric<T> &x) {
  const bool in_pairs = is_complex<T> && !x.hermitian && !x.upper && !is_zero(x.beta);
  const int64_t group = !is_complex<T> ? 8 : in_pairs ? 2 : 4, grouped = x.n / group * group;
  const int64_t few = x.m > 3 && x.m <= short_column ? 2 - is_complex<T> : x.n; // so many cost less one by one
  for (int64_t j = 0; j < x.n;) {
    const bool in_group = j < grouped;
    const int64_t end = in_group ? grouped : x.n;
    if (end - j > few) {
      short_columns_from_left(x, j, end, in_group ? group : 1);
      j = end;
    } else {
      column_from_left(x, j, {in_group, j % group == 0});
      ++j;
    }
  }
}

template <class T> void symmetric_small(const small_symmetric<T> &x) {
  if (x.m < 1 || x.n < 1) return;
  if (is_zero(x.alpha)) {
    for (int64_t j = 0; j < x.n; ++j) scale_column(x.m, x.beta, x.c + j * x.ldc);
  } else if (x.left) {
    columns_from_left(x);
  } else {
    columns_from_right(x);
  }
}

template void symmetric_small(const small_symmetric<float> &);
template void symmetric_small(const small_symmetric<double> &);
template void symmetric_small(const small_symmetric<zelk_complex_float> &);
template void symmetric_small(const small_symmetric<zelk_complex_double> &);

} // namespace zelk

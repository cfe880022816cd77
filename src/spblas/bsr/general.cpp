// Any block matrix, its transpose or its conjugate transpose, times a dense one.
#include "spblas/bsr/dense.h"
#include "spblas/bsr/lines.h"
#include "zelk_avx2/spblas_bsr.h"

namespace zelk::ZELK_WIDTH {

enum class general_operation { transposed, plain, conjugate_transposed };

// ---- small blocks, one column: the products of a line meet before they reach y ----

// Row-major blocks of 1 to 4.
template <class T> static void add_short_dots(T alpha, int64_t size, const T *block, const T *x, T *y) {
  using E = element_register<T>;
  const E by = broadcast_element<E>(alpha);
  const bool scales_x = std::is_same_v<T, float> && size < 4;
  for (int64_t i = 0; i < size; ++i) {
    const auto entry = [&](int k) { return load<E>(block + i * size + k); };
    const auto product = [&](int k) {
      const E other = load<E>(x + k);
      return scales_x ? times<T>(entry(k), times<T>(by, other)) : times<T>(other, scaled_entry(alpha, entry(k)));
    };
    const auto add_last = [&](E sum, int k) {
      return plain_step::add<T, false>(sum, scaled_entry(alpha, entry(k)), load<E>(x + k));
    };
    E sum = load<E>(y + i);
    if (size == 1)
      sum = add_last(sum, 0);
    else if (size == 4)
      sum = sum + ((product(0) + product(2)) + (product(1) + product(3)));
    else
      sum = sum + (product(0) + product(1));
    store(y + i, size == 3 ? add_last(sum, 2) : sum);
  }
}

// Column-major blocks of 2 and 3: alpha meets the sum of a block's row, or column.
template <int size, general_operation how, class T>
static void add_scaled_sums(T alpha, const T *block, const T *x, T *y) {
  constexpr bool is_plain = how == general_operation::plain,
                 conjugates = how == general_operation::conjugate_transposed;
  // With 32-bit indices blocks of two doubles begin with their last product, and fuse alpha's.
  constexpr bool is_turned = std::is_same_v<T, double> && !wide_index && size == 2;
  for (int i = 0; i < size; ++i) {
    const int first = is_plain ? is_turned : i == 0;
    const auto entry = [&](int k) {
      const T a = load<T>(block + (is_plain ? k * size + i : i * size + k));
      return conjugates ? conjugate(a) : a;
    };
    T sum = times(entry(first), load<T>(x + first));
    for (int k = 0; k < size; ++k)
      if (k != first) sum = plain_step::add<T, false>(sum, entry(k), load<T>(x + k));
    const T old = load<T>(y + i);
    if constexpr (!is_complex<T>)
      store(y + i, is_plain && !is_turned ? old + alpha * sum : fma(alpha, sum, old));
    else if (conjugates)
      store(y + i, add_half_fused(old, sum, alpha));
    else
      store(y + i,
            T{fma(alpha.re, sum.re, old.re - alpha.im * sum.im), fma(alpha.im, sum.re, old.im + alpha.re * sum.im)});
  }
}

// ---- one column ----

template <int base, general_operation how, class T>
static void add_to_column(T alpha, int64_t size, const T *block, const T *x, T *y) {
  constexpr bool is_plain = how == general_operation::plain, by_dots = is_plain == (base == 0);
  // With 32-bit indices dots of column-major blocks go eight lines at a time, but for double complex.
  constexpr bool has_eights = by_dots && base == 1 && !wide_index && !std::is_same_v<T, zelk_complex_double>;
  if constexpr (base == 1) {
    if (size == 2) return add_scaled_sums<2, how>(alpha, block, x, y);
    if (size == 3) return add_scaled_sums<3, how>(alpha, block, x, y);
  } else if constexpr (by_dots) {
    if (size <= 4) return add_short_dots(alpha, size, block, x, y);
  }
  const scaled_lines<T, is_complex<T> && how == general_operation::conjugate_transposed> lines{alpha, size, has_eights,
                                                                                               has_eights, true};
  by_dots ? lines.dots(block, x, y) : lines.updates(block, x, y);
}

// ---- several columns, column-major ----

// The plain product, which knows no sums: each column is rounded as one alone. Whole fours of rows scale B if they are
// real.
template <class T, class N, bool in_fours> struct column_rules {
  N alpha;
  template <class Old> ZELK_INLINE N start(const Old &old, int) const { return old(); }
  ZELK_INLINE void add(N &sum, N a, N x, int) const {
    if constexpr (in_fours && !is_complex<T>)
      sum = fma(a, alpha * x, sum);
    else
      sum = add_term(in_fours ? term::fused : term::half_fused, sum, coefficient(alpha, a, false, !in_fours), x);
  }
  template <class Old> ZELK_INLINE N finish(N sum, const Old &, int) const { return sum; }
};

template <class T> static void add_to_columns(const product_of_base<T, 1> &p, T alpha, int64_t i) {
  const auto add = [&]<int registers, bool partial, class N>(N, int64_t column, int64_t count) {
    each_rows(p.a.size, [&]<int rows>(int64_t row) {
      const column_rules<T, N, rows == 4> rules{spread<N>(alpha)};
      p.template multiply_tile<tile_shape{rows, registers, partial}, N>(i, row, column, count, rules);
    });
  };
  p.template each_columns<2 / parts<T>>(add);
}

template <int base, general_operation how, class T> static void multiply(const dense_arguments<T> &in) {
  constexpr bool is_plain = how == general_operation::plain;
  const int64_t columns = *in.n;
  if (*in.m < 1 || *in.lb < 1 || columns < 1) return;
  const product_of_base<T, base> p = in.template product<base>(columns);
  const T alpha = *in.alpha;
  const int64_t size = p.a.size;
  for (int64_t i = 0; i < *in.m; ++i) {
    if (p.a.begin(i) >= p.a.end(i)) continue;
    if constexpr (base == 1 && is_plain) {
      if (columns > 1 && size > 3) {
        add_to_columns(p, alpha, i);
        continue;
      }
    }
    if (base == 1 || columns == 1) {
      for (int64_t c = 0; c < columns; ++c) {
        for_blocks(p.a, i, [&](const T *block, int64_t j) {
          const int64_t from = (is_plain ? j : i) * size, to = (is_plain ? i : j) * size;
          add_to_column<base, how>(alpha, size, block, p.b.element(from, c), p.c.element(to, c));
        });
      }
    } else if constexpr (base == 0 && is_plain) {
      add_block_row(p, i, rules_of_terms<term::fused, false>(alpha));
    } else if constexpr (base == 0) {
      for_blocks(p.a, i, [&](const T *block, int64_t j) {
        add_block<term::fused, is_complex<T> && how == general_operation::conjugate_transposed>(p, alpha, block, true,
                                                                                                i * size, j * size);
      });
    }
  }
}

template <int base, class T> static void multiply(const dense_arguments<T> &in, index_t selector) {
  using enum general_operation;
  if (selector == 1) return multiply<base, plain>(in);
  if (selector == 0) return multiply<base, transposed>(in);
  if (selector == 2 || base == 1) multiply<base, conjugate_transposed>(in);
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define DEFINE(T, name, base)                                                                                          \
  void ZELK_SPBLAS(name) ZELK_BSR_MM_SHORT_ARGS(index_t, T) {                                                          \
    multiply<base, T>(dense_arguments<T> ZELK_DENSE_ARGUMENTS, *selector);                                             \
  }
ZELK_BSR_MM_GENERAL(DEFINE)

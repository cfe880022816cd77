// Any block matrix, its transpose or its conjugate transpose, times a dense one.
#include "spblas/bsr/dense.h"
#include "spblas/bsr/lines.h"
#include "spblas/bsr/written_rows.h"
#include "storage/extent.h"
#include "storage/turned.h"
#include "zelk_avx2/spblas_bsr.h"

namespace zelk::ZELK_WIDTH {

// The order matches the selectors 0, 1 and 2, which the last multiply compares as plain numbers.
enum class general_operation { transposed, plain, conjugate_transposed };

// ---- small blocks, one column: the products of a line meet before they reach y ----

// Row-major blocks of 1 to 4.
template <class T> static void add_short_dots(T alpha, int64_t size, const T *block, const T *x, T *y) {
  using E = element_register<T>;
  const E by = broadcast_element<E>(alpha);
  // Real single-precision blocks below 4 multiply the entry by alpha times x, the others x by
  // alpha times the entry. The two can differ in the last bit.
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
    // A block of 1 has only a last product, 2 and 3 add their first two as a pair, and 4 adds (0 +
    // 2) + (1 + 3). With products 1, 2, 3, 4 and y = 10 this is 10 + (4 + 6) = 20.
    if (size == 1)
      sum = add_last(sum, 0);
    else if (size == 4)
      sum = sum + ((product(0) + product(2)) + (product(1) + product(3)));
    else
      sum = sum + (product(0) + product(1));
    // The third product of a block of 3 joins after the pair is already in y's sum, not inside the
    // bracket.
    store(y + i, size == 3 ? add_last(sum, 2) : sum);
  }
}

// Column-major blocks of 2 and 3: alpha meets the sum of a block's row, or column. a(k) and x(k) are its elements, and
// `old` what it joins; i counts the rows.
template <int size, general_operation how, class T, class N, class A, class X>
static ZELK_INLINE N add_scaled_sum(N old, N alpha, const A &a, const X &x, int i) {
  constexpr bool is_plain = how == general_operation::plain;
  // With 32-bit indices blocks of two doubles begin with their last product, and fuse alpha's.
  constexpr bool is_turned = std::is_same_v<T, double> && !wide_index && size == 2;
  // The product that opens the sum is only multiplied; the others are then added to it in
  // ascending order. A transposed block of 3 takes 1, 0, 2 for i = 0, but 0, 1, 2 for i = 1 and 2.
  const int first = is_plain ? is_turned : i == 0;
  N sum;
  if constexpr (is_complex<T>)
    sum = times(a(first), x(first));
  else
    sum = a(first) * x(first);
#pragma GCC unroll 3
  for (int k = 0; k < size; ++k)
    if (k != first) sum = plain_step::add<N, false>(sum, a(k), x(k));
  // In the last complex case the products with sum.im join `old` first, and those with sum.re are
  // fused on afterwards. With alpha = 1 + 2i, sum = 3 + 4i and old = 0, the parts are 3 + (0 - 8)
  // = -5 and 6 + (0 + 4) = 10.
  if constexpr (!is_complex<T>)
    return is_plain && !is_turned ? old + alpha * sum : fma(alpha, sum, old);
  else if constexpr (how == general_operation::conjugate_transposed)
    return add_half_fused(old, sum, alpha);
  else
    return {fma(alpha.re, sum.re, old.re - alpha.im * sum.im), fma(alpha.im, sum.re, old.im + alpha.re * sum.im)};
}

template <int size, general_operation how, class T>
static void add_scaled_sums(T alpha, const T *block, const T *x, T *y) {
  constexpr bool is_plain = how == general_operation::plain;
  for (int i = 0; i < size; ++i) {
    const auto entry = [&](int k) {
      // For size 3 and i = 1, the plain product takes elements 1, 4 and 7, a row of the block, and
      // the transposed ones 3, 4 and 5, a column.
      const T a = load<T>(block + (is_plain ? k * size + i : i * size + k));
      return how == general_operation::conjugate_transposed ? conjugate(a) : a;
    };
    store(y + i, add_scaled_sum<size, how, T>(
                     load<T>(y + i), alpha, entry, [=](int k) { return load<T>(x + k); }, i));
  }
}

// ---- one column ----

template <int base, general_operation how, class T>
static void add_to_column(T alpha, int64_t size, const T *block, const T *x, T *y) {
  // Dots serve the plain product of base 0 and the transposed ones of base 1; the other two
  // pairings are updates.
  constexpr bool is_plain = how == general_operation::plain, by_dots = is_plain == (base == 0);
  // With 32-bit indices dots of column-major blocks go eight lines at a time, but for double complex.
  constexpr bool has_eights = by_dots && base == 1 && !wide_index && !std::is_same_v<T, zelk_complex_double>;
  // With base 1 a block of 1 still goes on to the lines below. With base 0 only the plain product
  // branches off, so a transposed one is done by updates at any size.
  if constexpr (base == 1) {
    if (size == 2) return add_scaled_sums<2, how>(alpha, block, x, y);
    if (size == 3) return add_scaled_sums<3, how>(alpha, block, x, y);
  } else if constexpr (by_dots) {
    if (size <= 4) return add_short_dots(alpha, size, block, x, y);
  }
  // Short ends matter only behind lines taken by eights, so they can share that flag.
  const scaled_lines<T, is_complex<T> && how == general_operation::conjugate_transposed> lines{alpha, size, has_eights,
                                                                                               has_eights, true};
  by_dots ? lines.dots(block, x, y) : lines.updates(block, x, y);
}

// ---- several columns, column-major ----

// The plain product, which knows no sums: each column is rounded as one alone. Whole fours of rows scale B if they are
// real.
template <class T, class N, bool in_fours> struct column_rules {
  N alpha;
  // The sum begins as the old element of C and finish returns it unchanged, so every term is
  // rounded into C directly, in the order of the blocks.
  template <class Old> ZELK_INLINE N start(const Old &old, int) const { return old(); }
  ZELK_INLINE void add(N &sum, N a, N x, int) const {
    // A real block of 7 multiplies its entries by alpha times x in rows 0 to 3, while rows 4 to 6
    // scale the entry by alpha and round it first.
    if constexpr (in_fours && !is_complex<T>)
      sum = fma(a, alpha * x, sum);
    else
      sum = add_term(in_fours ? term::fused : term::half_fused, sum, coefficient(alpha, a, false, !in_fours), x);
  }
  template <class Old> ZELK_INLINE N finish(N sum, const Old &, int) const { return sum; }
};

// Blocks of 2 and 3.
template <class T, class N, int size> struct small_column_rules {
  N alpha;
  template <class Old> ZELK_INLINE N start(const Old &old, int) const { return old(); }
  // Here a and x are functions of the element number, not values: one call adds a whole row of the
  // block, and alpha meets only its sum.
  template <class A, class X> ZELK_INLINE void add(N &sum, const A &a, const X &x, int r) const {
    sum = add_scaled_sum<size, general_operation::plain, T>(sum, alpha, a, x, r);
  }
  template <class Old> ZELK_INLINE N finish(N sum, const Old &, int) const { return sum; }
};

// Blocks of `size`, or of any size if that is 0.
template <int size, class T> static ZELK_INLINE void add_to_columns(product_of_base<T, 1> p, T alpha, int64_t rows) {
  for (int64_t i = 0; i < rows; ++i) {
    // A row whose end doesn't lie behind its begin is empty, and C is neither loaded nor stored
    // for it.
    if (p.a.begin(i) >= p.a.end(i)) continue;
    p.template each_columns<2 / parts<T>>([&]<int registers, bool partial, class N>(
        N, int64_t column, int64_t count) __attribute__((always_inline)) {
      // A known size makes one tile as tall as the block, beginning at row 0. Otherwise each_rows
      // cuts the block into tiles, and the height of a tile decides its rounding.
      if constexpr (size > 0) {
        const small_column_rules<T, N, size> rules{spread<N>(alpha)};
        constexpr tile_shape shape{size, registers, partial, taking::at_once, size};
        p.template multiply_tile<shape, N>(i, 0, column, count, rules);
      } else {
        each_rows(
            p.a.size, [&]<int some>(int64_t row) __attribute__((always_inline)) {
              const column_rules<T, N, some == 4> rules{spread<N>(alpha)};
              p.template multiply_tile<tile_shape{some, registers, partial}, N>(i, row, column, count, rules);
            });
      }
    });
  }
}

// The same for row-major matrices.
template <int size, class T> static void add_to_rows(product_of_base<T, 0> p, T alpha, int64_t rows) {
  // p is this function's own copy, so the size can be overwritten by the same number as a
  // compile-time constant. 0 means unknown and keeps the size read at run time.
  if (size > 0) p.a.size = size;
  // Alpha is handed over once, and each tile asks for the rules in its own register type by
  // rules(N{}).
  const auto rules = rules_of_terms<term::fused, false>(alpha);
  for (int64_t i = 0; i < rows; ++i) {
    if (p.a.begin(i) >= p.a.end(i)) continue;
    p.template each_columns<2 / parts<T>>([&]<int registers, bool partial, class N>(N, int64_t column, int64_t count) {
      add_tiles<size, taking::singly, registers, partial, N>(p, i, column, count, rules(N{}));
    });
  }
}

// ---- several columns, column-major, of a transposed product: each is rounded as one alone ----

// Blocks of 2 to 4.
template <class T, class N, int size> struct transposed_rules {
  N alpha;
  template <class Old> ZELK_INLINE N start(const Old &old, int) const { return old(); }
  template <class A, class X> ZELK_INLINE void add(N &sum, const A &a, const X &x, int r) const {
    // Blocks of 2 and 3 share add_scaled_sum with the path for one column, which keeps the
    // roundings of both the same.
    if constexpr (size < 4) {
      sum = add_scaled_sum<size, general_operation::transposed, T>(sum, alpha, a, x, r);
    } else {
      const auto product = [&](int k) __attribute__((always_inline)) { return alpha * a(k) * x(k); };
      // If all four products are -0, their sum is -0, and adding zero makes it +0. An element of C
      // that was -0 then becomes +0, too.
      sum = sum + (((product(0) + product(2)) + (product(1) + product(3))) + N{}); // no -0
    }
  }
  template <class Old> ZELK_INLINE N finish(N sum, const Old &, int) const { return sum; }
};

// They go through a buffer, where they lie side by side. False, with nothing done, if that doesn't pay or takes too
// much memory.
template <int size, class T> static bool add_turned(const product_of_base<T, 1> &p, T alpha, int64_t rows) {
  const extent used = extent_of(p.a.columns - p.a.first_position, p.a.begins, p.a.ends, 0, rows);
  // With 100 block rows and 100 used block columns, at least 400 stored blocks are needed before
  // the buffer is worth its copying.
  if (used.entries < 2 * (rows + used.columns())) return false;
  // Stored column numbers may begin at first_column, and `end` lies one behind the last. With
  // first_column = 1 and used columns 3 to 7, this gives 2 and 7.
  const int64_t first = int64_t(used.first) - p.a.first_column, end = int64_t(used.last) - p.a.first_column + 1;
  written_rows written(first, end, size);
  // Without memory for the marks the caller goes on column by column; C hasn't been touched yet.
  if (!written.marks) return false;
  for (int64_t i = 0; i < rows; ++i) {
    // A transposed block writes the rows of C that its column number names, so columns are marked,
    // not i.
    for (int64_t q = p.a.begin(i), behind = p.a.end(i); q < behind; ++q) written.add(p.a.column(q));
  }
  const auto rules = [=]<class N>(N) { return transposed_rules<T, N, size>{spread<N>(alpha)}; };
  const auto add = [&](int64_t, int64_t count, const T *b, T *c, int64_t ld) {
    // The buffer for C begins at row first * size, but blocks count rows from 0, hence the shifted
    // pointer. With first = 2 and size = 3, row 6 is the buffer's first.
    const block_product<T, layout::row_major> some{p.a, {b, ld}, {c - first * size * ld, ld, 0, count}};
    for (int64_t i = 0; i < rows; ++i)
      add_by_rules<size, true, taking::at_once>(some, i, p.a.begin(i), p.a.end(i), rules);
  };
  return multiply_side_by_side({0, rows * size}, {first * size, end * size}, p.b, p.c, true, 8, add, written);
}
template <class T> static bool add_turned(const dense_arguments<T> &in) {
  const int64_t rows = *in.m, columns = *in.n, size = *in.lb;
  // This runs before multiply has checked its arguments, so empty dimensions must be turned away
  // here as well. Blocks of 4 need four columns, smaller ones two.
  if (rows < 1 || size < 2 || size > 4 || columns < (size < 4 ? 2 : 4)) return false;
  const auto add = size == 2 ? add_turned<2, T> : size == 3 ? add_turned<3, T> : add_turned<4, T>;
  return add(in.template product<1>(columns), *in.alpha, rows);
}

template <int base, general_operation how, class T> static void multiply(const dense_arguments<T> &in) {
  constexpr bool is_plain = how == general_operation::plain;
  const int64_t columns = *in.n;
  if (*in.m < 1 || *in.lb < 1 || columns < 1) return;
  const product_of_base<T, base> p = in.template product<base>(columns);
  const T alpha = *in.alpha;
  const int64_t size = p.a.size;
  // Blocks of 1 match none of these and take the loop below, one column after the other.
  if constexpr (base == 1 && is_plain) {
    if (columns > 1 && size == 2) return add_to_columns<2>(p, alpha, *in.m);
    if (columns > 1 && size == 3) return add_to_columns<3>(p, alpha, *in.m);
    if (columns > 1 && size > 3) return add_to_columns<0>(p, alpha, *in.m);
  }
  if constexpr (base == 0 && is_plain) {
    const auto add = [&]<int known>() { add_to_rows<known>(p, alpha, *in.m); };
    if (columns > 1) return is_complex<T> ? add.template operator()<0>() : with_size(size, add);
  }
  for (int64_t i = 0; i < *in.m; ++i) {
    if (p.a.begin(i) >= p.a.end(i)) continue;
    // What remains for the other branch is base 0, transposed, with several columns.
    if (base == 1 || columns == 1) {
      for (int64_t c = 0; c < columns; ++c) {
        for_blocks(p.a, i, [&](const T *block, int64_t j) {
          // A transposed block swaps its two places: for size 3 the block at (1, 4) reads B from
          // row 12 and writes C from row 3, transposed it reads from 3 and writes from 12.
          const int64_t from = (is_plain ? j : i) * size, to = (is_plain ? i : j) * size;
          add_to_column<base, how>(alpha, size, block, p.b.element(from, c), p.c.element(to, c));
        });
      }
    } else if constexpr (base == 0 && !is_plain) {
      add_blocks<term::fused, is_complex<T> && how == general_operation::conjugate_transposed>(
          p, alpha, true, i, p.a.begin(i), p.a.end(i));
    }
  }
}

template <int base, class T> static void multiply(const dense_arguments<T> &in, index_t selector) {
  using enum general_operation;
  if (selector == 1) return multiply<base, plain>(in);
  // For real types the conjugate transpose is the transpose, so one attempt serves every selector
  // but 1.
  if constexpr (base == 1 && !is_complex<T>) {
    if (add_turned(in)) return;
  }
  if (selector == 0) return multiply<base, transposed>(in);
  // With base 1 every remaining selector means the conjugate transpose. With base 0 one other than
  // 0, 1 and 2 does nothing, and C keeps its values.
  if (selector == 2 || base == 1) multiply<base, conjugate_transposed>(in);
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define DEFINE(T, name, base)                                                                                          \
  void ZELK_SPBLAS(name) ZELK_BSR_MM_SHORT_ARGS(index_t, T) {                                                          \
    multiply<base, T>(dense_arguments<T> ZELK_DENSE_ARGUMENTS, *selector);                                             \
  }
ZELK_BSR_MM_GENERAL(DEFINE)

// Products of block matrices with dense ones.
#include <gtest/gtest.h>
#include <sys/mman.h>

#include <utility>

#include "tests/spblas/bsr/blocks.h"
#include "tests/spblas/bsr/model.h"
#include "zelk_avx2/spblas_bsr.h"

namespace zelk::ZELK_WIDTH::test {

// Three selectors; kinds that have one use the first.
struct selectors {
  // `first` is the operation: 1 for the matrix as stored, 0 for the transposed one, 2 for the
  // conjugated forms. For a skew-symmetric matrix it is the triangle instead, and for a diagonal
  // one 1 means that the stored diagonal is used. `triangle` 1 is the lower one. `diagonal` 0
  // stands for ones in a triangular matrix and for no diagonal in a symmetric or Hermitian one.
  index_t first, triangle, diagonal;
};

// Both wrappers take the same arguments, so the checks can call either kind of kernel without
// knowing its signature. This one passes all three selectors on.
template <class T> struct long_kernel {
  void(*run) ZELK_BSR_MM_ARGS(index_t, T);
  void operator()(selectors s, const index_t *m, const index_t *n, const index_t *lb, const T *alpha, const T *val,
                  const index_t *indx, const index_t *pntrb, const index_t *pntre, const T *b, const index_t *ldb, T *c,
                  const index_t *ldc, const index_t *shift) const {
    run(&s.first, &s.triangle, &s.diagonal, m, n, lb, alpha, val, indx, pntrb, pntre, b, ldb, c, ldc, shift);
  }
};
template <class T> struct short_kernel {
  void(*run) ZELK_BSR_MM_SHORT_ARGS(index_t, T);
  void operator()(selectors s, const index_t *m, const index_t *n, const index_t *lb, const T *alpha, const T *val,
                  const index_t *indx, const index_t *pntrb, const index_t *pntre, const T *b, const index_t *ldb, T *c,
                  const index_t *ldc, const index_t *shift) const {
    run(&s.first, m, n, lb, alpha, val, indx, pntrb, pntre, b, ldb, c, ldc, shift);
  }
};

template <class T> T real_alone(T a) {
  if constexpr (is_complex<T>) a.im = 0;
  return a;
}

// What the entry (i, j) of a kind's matrix comes to: add(i, j, a) for each element of the dense matrix that it is part
// of. An entry that adds nothing must not be read.
template <class T, class Add>
void entry_means(char kind, selectors s, int base, int64_t i, int64_t j, T a, const Add &add) {
  // Strictly inside the triangle: diagonal entries are treated apart by the kinds that use them.
  const bool is_inside = kind == 'k' ? (s.first == 1 ? j < i : j > i) : s.triangle == 1 ? j < i : j > i;
  const T other = conjugate(a);
  switch (kind) {
  case 'g':
    if (s.first == 1) return add(i, j, a);
    if (s.first == 0) return add(j, i, a);
    // Selectors other than 0, 1 and 2 count as 2 with base 1, and read nothing with base 0.
    if (s.first == 2 || base) add(j, i, other);
    return;
  case 'd':
    if (s.first == 1 && i == j) add(i, j, a);
    return;
  case 'k':
    if (is_inside) add(i, j, a), add(j, i, negated(a));
    return;
  case 't':
    // Each operation but 1 transposes, 2 included, and without a conjugate.
    if (is_inside || (i == j && s.diagonal == 1)) s.first == 1 ? add(i, j, a) : add(j, i, a);
    return;
  case 's':
  case 'h':
    if (s.first < 0 || s.first > 2) return;
    if (i == j && s.diagonal != 0) add(i, j, kind == 'h' ? real_alone(a) : s.first == 2 ? other : a);
    if (!is_inside) return;
    // The mirrored entry of a Hermitian matrix is the conjugate of the stored one. Operation 0
    // conjugates the image, 1 the entry at its own place, and 2 both.
    add(i, j, s.first == 2 || (kind == 'h' && s.first == 1) ? other : a);
    add(j, i, s.first == 2 || (kind == 'h' && s.first == 0) ? other : a);
  }
}

// The product of `taken` block rows from row `first` on, a share of a larger matrix: it has columns on both sides.
template <class T, class Kernel>
void check_product(char kind, int base, Kernel kernel, selectors s, int64_t first, int64_t taken) {
  for (int64_t size : {1, 2, 3, 4, 5, 8, 9, 17}) {
    for (int64_t n : {1, 3, 17}) {
      SCOPED_TRACE(testing::Message() << size << " " << n << " selectors " << s.first << s.triangle << s.diagonal
                                      << " rows from " << first);
      // With base 1 the diagonal, skew-symmetric and triangular kernels work on one column: they
      // get null for the column count and for both strides, and n beyond 1 is skipped.
      const bool one_column = base && (kind == 'd' || kind == 'k' || kind == 't');
      const int64_t columns = one_column ? 1 : n, rows = 5;
      if (one_column && n > 1) continue;
      stored_blocks<T> a = draw_blocks<T>({rows, size, base, 2});
      const int64_t order = a.order(), ld = (base ? order : columns) + 1;
      // Base 0 goes with dense rows one after another, base 1 with columns, and one spare element
      // separates the lines. A single column is packed whatever the base.
      const auto at = [&](int64_t i, int64_t v) { return columns == 1 ? i : base ? v * ld + i : i * ld + v; };
      // Whole numbers throughout, so that all forms of rounding agree and the test is only about
      // which entries are used, and where.
      const T alpha = number<T>(2, -1);
      std::vector<T> b = whole_numbers<T>(at(order - 1, columns - 1) + 1, 2);
      std::vector<T> c = whole_numbers<T>(b.size(), 3), want = c;
      const auto add = [&](int64_t i, int64_t j, T value) {
        const T t = product_of(alpha, value);
        for (int64_t v = 0; v < columns; ++v) want[at(i, v)] = sum_of(want[at(i, v)], product_of(t, b[at(j, v)]));
      };
      a.for_entries([&](int64_t i, int64_t j, T &value) {
        if (i / size < first || i / size >= first + taken) return;
        bool is_read = false;
        entry_means(kind, s, base, i, j, value, [&](int64_t r, int64_t c, T v) { add(r, c, v), is_read = true; });
        // A diagonal block that is stored twice adds its ones twice, and a row without one gets
        // none.
        if (kind == 't' && s.diagonal != 1 && i == j) add(i, i, number<T>(1)); // for every stored diagonal block
        // An entry that the kind ignores becomes NaN, so a kernel that uses it after all spoils
        // its result. `value` refers into `a.values`, which is copied to `values` only below,
        // after this loop.
        if (!is_read) value = nans<T>(1)[0];
      });
      // Without its stored diagonal this kind is alpha times b, once in each row of the share,
      // whatever blocks are stored.
      const bool is_unit_diagonal = kind == 'd' && s.first != 1;
      for (int64_t i = first * size; i < (first + taken) * size && is_unit_diagonal; ++i) add(i, i, number<T>(1));

      // The kernel numbers the share's rows from 0, so the shift moves columns back by `first`.
      // With base 0 and `first` 2, block column 0 is stored as 2 and the shift is 4: it comes out
      // as -2, two block rows before `origin`.
      const index_t m = taken, count = columns, lb = size, stride = ld, shift = a.shift + (base ? -first : first);
      const guarded<T> values(a.values, 1), dense(b, 1);
      guarded<T> result(c);
      const guarded<index_t> indx(a.columns), begins(a.begins, 1), ends(a.ends);
      // Positions begin at 5 and count from the first `begins` that a call gets. A share that
      // starts at a later row therefore needs `values` and `indx` moved on by the blocks before
      // it.
      const int64_t blocks = a.begins[first] - a.begins[0], origin = at(first * size, 0);
      // A unit diagonal with base 1 gets null for all arrays of the matrix; with base 0 it gets
      // them with NaN in the share's entries.
      const bool has_no_matrix = is_unit_diagonal && base;
      const auto needed = [&](const auto *p) { return has_no_matrix ? nullptr : p; };
      kernel(s, &m, one_column ? nullptr : &count, &lb, &alpha, needed(values.data() + blocks * size * size),
             needed(indx.data() + blocks), needed(begins.data() + first), needed(ends.data() + first),
             dense.data() + origin, columns == 1 ? nullptr : &stride, result.data() + origin,
             columns == 1 ? nullptr : &stride, needed(&shift));
      EXPECT_EQ(numbers_in(result.values()), numbers_in(want));
    }
  }
}

template <class T, class Kernel> void check_selectors(char kind, int base, Kernel kernel) {
  const bool has_three = kind == 's' || kind == 'h' || kind == 't';
  for (index_t first : {0, 1, 2, 3}) {
    for (index_t triangle : {0, 1}) {
      for (index_t diagonal : {0, 1, 2}) {
        if (!has_three && (triangle || diagonal)) continue;
        // All 5 block rows, then rows 2 and 3 as a share, with columns before and after it.
        for (const auto &[row, taken] : {std::pair{0, 5}, {2, 2}})
          check_product<T>(kind, base, kernel, {first, triangle, diagonal}, row, taken);
      }
    }
  }
}

// ---- bits ----

// One block of row 1 beside the diagonal, and that on it, or one of both: `beside` and `on` do the same to a column.
template <class T, class Kernel, class Beside, class On>
void check_bits(int base, Kernel kernel, selectors s, bool has_diagonal, const Beside &beside, const On &on) {
  for (int64_t size : {1, 2, 3, 4, 5, 7, 8, 9, 11, 12, 16, 17, 23, 40}) {
    SCOPED_TRACE(testing::Message() << size << " selectors " << s.first << s.triangle << s.diagonal);
    // Only block row `own` has blocks: row 1 for the lower triangle, with columns 0 and 1, or row
    // 0 for the upper one, with columns 1 and 0. The block beside the diagonal is stored first in
    // both, so the model adds in that order too.
    const bool is_lower = s.triangle == 1;
    const int64_t own = is_lower ? 1 : 0, other = 1 - own;
    const index_t m = 2, one = 1, lb = size, none = 0, begins[] = {0, index_t(is_lower ? 0 : 2)},
                  ends[] = {index_t(is_lower ? 0 : 1 + has_diagonal), index_t(is_lower ? 1 + has_diagonal : 2)},
                  columns[] = {index_t(other + base), index_t(own + base)};
    const T alpha = number<T>(0.7, 0.3);
    const std::vector<T> values = rough_numbers<T>(2 * size * size, 1), x = rough_numbers<T>(2 * size, 2);
    std::vector<T> y = rough_numbers<T>(2 * size, 3), want = y;
    kernel(s, &m, &one, &lb, &alpha, values.data(), columns, begins, ends, x.data(), nullptr, y.data(), nullptr, &none);
    beside(size, alpha, values.data(), x.data() + other * size, x.data() + own * size, want.data() + own * size,
           want.data() + other * size);
    if (has_diagonal) on(size, alpha, values.data() + size * size, x.data() + own * size, want.data() + own * size);
    EXPECT_TRUE(same_bits(y, want));
  }
}

// A·x by the model of lines, or with the transposed block.
template <class T> void multiply(const line_model<T> &lines, bool by_dots, const T *block, const T *x, T *y) {
  // Lines are rows with base 0 and columns with base 1. A row of the block gives one element of
  // the result as a dot product; a column is added to all of them.
  by_dots ? lines.dots(block, x, y) : lines.updates(block, x, y);
}

// Symmetric, Hermitian and skew-symmetric matrices.
template <class T, class Kernel> void check_mirrored_bits(char kind, int base, Kernel kernel) {
  const bool is_skew = kind == 'k', is_hermitian = kind == 'h';
  for (index_t operation : {0, 1, 2}) {
    for (index_t triangle : {0, 1}) {
      // Keeps the operation equal to the triangle: of six pairs just (0, 0) and (1, 1) remain, so
      // each triangle of a skew-symmetric matrix runs once.
      if (is_skew && operation != triangle) continue; // the first selector is the triangle
      const bool own_is_conjugated = !is_skew && (is_hermitian ? operation != 0 : operation == 2);
      const bool image_is_conjugated = !is_skew && (is_hermitian ? operation != 1 : operation == 2);
      // True if line q runs from 0 up to the diagonal, as rows of a lower triangle and columns of
      // an upper one do; otherwise it begins there.
      const bool ends = (triangle == 1) == (base == 0), is_plain = !is_hermitian && !own_is_conjugated;
      const auto beside = [&](int64_t size, T alpha, const T *block, const T *x, const T *own_x, T *own_y, T *y) {
        // The stored block adds to its own block row, its mirror image to the other one. What is a
        // dot product for one is an update for the other, as both walk the same lines.
        multiply<T>({size, alpha, own_is_conjugated}, base == 0, block, x, own_y);
        if (!is_skew)
          multiply<T>({size, alpha, image_is_conjugated}, base == 1, block, own_x, y);
        else if (base)
          taken_model<T>{size, alpha}.dots(block, own_x, y);
        else
          taken_model<T>{size, alpha}.updates(block, own_x, y);
      };
      const auto on = [&](int64_t size, T alpha, const T *block, const T *x, T *y) {
        for (int64_t q = 0; q < size; ++q) {
          const int64_t first = ends ? 0 : q + 1, last = ends ? q : size;
          const T *const line = block + q * size;
          if constexpr (is_complex<T>) {
            const bool rounds = (is_hermitian && operation != 2) || (base && is_plain);
            const auto how = rounds ? rounded::all : rounded::one;
            // With 32-bit indices lines that begin at the diagonal add up their own terms first.
            const bool is_dot = !wide_index && !ends;
            // A line does two things: its entries update the elements k, and the same entries add
            // up in a dot product for element q. With base 0 the dot product belongs to the stored
            // triangle, with base 1 to the image, hence the exchange of the two conjugate flags.
            if (is_dot) {
              const line_model<T> dots{size, alpha, base ? image_is_conjugated : own_is_conjugated};
              const line_model<T> updates{size, alpha, base ? own_is_conjugated : image_is_conjugated};
              const taken_model<T> taken{size, alpha};
              for (int64_t k = first; k < last; ++k) {
                const T t = updates.scaled(line[k]);
                y[k] = is_skew && !base ? take_away(y[k], t, x[q], false) : add_fused(y[k], t, x[q]);
              }
              y[q] = is_skew && base ? taken.take_single_line(y[q], line + first, last - first, x + first)
                                     : dots.add_single_line(y[q], line + first, last - first, x + first);
            }
            for (int64_t k = first; k < last && !is_dot; ++k) {
              const int64_t r = base ? k : q, c = base ? q : k;
              const T t = times_alpha(alpha, line[k], own_is_conjugated, how);
              const T u = times_alpha(alpha, line[k], image_is_conjugated, how);
              y[r] = base && is_plain ? add_paired(y[r], t, x[c]) : add_fused(y[r], t, x[c]);
              y[c] = is_skew ? take_away(y[c], u, x[r], false) : add_fused(y[c], u, x[r]);
            }
            if (is_skew) continue;
            const bool is_half = is_plain && ends && q == 0;
            const T d = is_hermitian
                            ? T{line[q].re * alpha.re, line[q].re * alpha.im}
                            : times_alpha(alpha, line[q], own_is_conjugated, is_half ? rounded::all : rounded::one);
            y[q] = is_half ? add_paired(y[q], d, x[q]) : add_fused(y[q], d, x[q]);
          } else {
            const line_model<T> lines{size, alpha};
            // The image of a skew-symmetric entry is subtracted. With base 0 the image is what
            // goes to the elements k, with base 1 it is the dot product for q, so just one of the
            // two signs turns.
            const T sign_of_others = is_skew && !base ? -1 : 1, sign_of_own = is_skew && base ? -1 : 1;
            for (int64_t k = first; k < last; ++k) y[k] = std::fma(sign_of_others * (alpha * line[k]), x[q], y[k]);
            // An empty line is skipped: adding its zero could turn an element of -0 into +0.
            if (first < last) y[q] += sign_of_own * lines.add_single_line(0, line + first, last - first, x + first);
            if (!is_skew) y[q] = std::fma(alpha * line[q], x[q], y[q]);
          }
        }
      };
      check_bits<T>(base, kernel, {operation, triangle, 1}, true, beside, on);
    }
  }
}

template <class T, class Kernel> void check_triangular_bits(int base, Kernel kernel) {
  for (int choice = 0; choice < 8; ++choice) {
    const index_t operation = choice % 2, triangle = choice / 2 % 2, is_unit = choice / 4;
    // Dot products serve the plain product with base 0 and the transposed one with base 1: in
    // both, a line gives one element of y.
    const bool by_dots = (operation == 1) == (base == 0), ends = (triangle == 1) == (base == 0);
    const auto lines = [](int64_t size, T alpha) {
      return line_model<T>{size, alpha, false, !wide_index && std::is_same_v<T, float>};
    };
    const auto on = [&](int64_t size, T alpha, const T *block, const T *x, T *y) {
      for (int64_t q = 0; q < size; ++q) {
        const int64_t first = ends ? 0 : q + is_unit, count = (ends ? q + 1 : size - q) - is_unit;
        const T *const line = block + q * size + first;
        for (int64_t k = 0; k < count && !by_dots; ++k) {
          T &to = y[first + k];
          // Updates go in fours and the rest rounds otherwise: of 7 real entries, 0 to 3 are
          // multiplied by alpha * x[q], while in 4 to 6 alpha meets the entry first.
          const bool is_last = k >= count / 4 * 4;
          if constexpr (is_complex<T>)
            to = is_last ? add_paired(to, times_alpha(alpha, line[k], false, rounded::all), x[q])
                         : add_fused(to, times_alpha(alpha, line[k], false), x[q]);
          else
            to = is_last ? std::fma(alpha * line[k], x[q], to) : std::fma(line[k], alpha * x[q], to);
        }
        if (by_dots) y[q] = lines(size, alpha).add_single_line(y[q], line, count, x + first);
      }
      // Ones on the diagonal add alpha * x after all lines are done; added earlier, they could
      // change the roundings that follow.
      for (int64_t q = 0; q < size && is_unit; ++q) y[q] = add_fused(y[q], alpha, x[q]);
    };
    // The transposed triangle adds to the other block row.
    const auto beside = [&](int64_t size, T alpha, const T *block, const T *x, const T *own_x, T *own_y, T *y) {
      multiply<T>(lines(size, alpha), by_dots, block, operation == 1 ? x : own_x, operation == 1 ? own_y : y);
    };
    check_bits<T>(base, kernel, {operation, triangle, 1 - is_unit}, true, beside, on);
  }
}

// Blocks of 1 to 4 have forms of their own.
template <class T, class Kernel> void check_general_bits(int base, Kernel kernel) {
  for (index_t operation : {0, 1, 2}) {
    const auto beside = [&](int64_t size, T alpha, const T *block, const T *x, const T *own_x, T *own_y, T *y) {
      const bool is_plain = operation == 1, by_dots = is_plain == (base == 0);
      const bool in_eights = by_dots && base && !wide_index && !std::is_same_v<T, zelk_complex_double>;
      const line_model<T> lines{size, alpha, operation == 2, in_eights && std::is_same_v<T, float>, in_eights, true};
      T *const to = is_plain ? own_y : y;
      const T *const from = is_plain ? x : own_x;
      const bool conjugates = operation == 2;
      const auto entry = [&](int64_t i, int64_t k) { // of row i of what is multiplied
        // Gives the entry in row i of the matrix that multiplies, already transposed or conjugated
        // as the operation asks, so that the formulas below needn't tell these cases apart. By
        // dots, row i is line i; by updates, it lies across the lines.
        const T a = block[by_dots ? i * size + k : k * size + i];
        return conjugates ? conjugate(a) : a;
      };
      // Blocks of 2 and 3 with base 1 first sum up a row without alpha and multiply by it at the
      // end, once per row.
      if (base && (size == 2 || size == 3)) {
        const bool is_turned = std::is_same_v<T, double> && !wide_index && size == 2;
        for (int64_t i = 0; i < size; ++i) {
          // The first term is rounded differently from those fused onto it, so it matters which
          // one starts. A transposed product starts row 0 with term 1 and the other rows with term
          // 0; a plain one starts with term 0, or with 1 if turned.
          const int64_t first = is_plain ? is_turned : i == 0;
          T sum = half_fused_product(entry(i, first), from[first]);
          for (int64_t k = 0; k < size; ++k)
            if (k != first) sum = add_fused(sum, entry(i, k), from[k]);
          if constexpr (!is_complex<T>)
            to[i] = is_plain && !is_turned ? to[i] + alpha * sum : std::fma(alpha, sum, to[i]);
          else if (conjugates)
            to[i] = test::add_half_fused(to[i], sum, alpha);
          else
            to[i] = {std::fma(alpha.re, sum.re, to[i].re - alpha.im * sum.im),
                     std::fma(alpha.im, sum.re, to[i].im + alpha.re * sum.im)};
        }
      } else if (base == 0 && is_plain && size <= 4) {
        for (int64_t i = 0; i < size; ++i) {
          const auto product = [&](int64_t k) {
            if constexpr (std::is_same_v<T, float>) {
              if (size < 4) return entry(i, k) * (alpha * from[k]);
            }
            return half_fused_product(from[k], lines.scaled(entry(i, k)));
          };
          const auto last = [&](int64_t k) { to[i] = add_fused(to[i], lines.scaled(entry(i, k)), from[k]); };
          if (size == 1) last(0);
          // The first two products are added to each other before they reach y, as y + (p0 + p1).
          // The third entry of a block of 3 is then fused on.
          if (size == 2 || size == 3) to[i] = sum_of(to[i], sum_of(product(0), product(1)));
          if (size == 3) last(2);
          // Four products pair up as (p0 + p2) + (p1 + p3); adding them from left to right could
          // change the last bits.
          if (size == 4) to[i] = sum_of(to[i], sum_of(sum_of(product(0), product(2)), sum_of(product(1), product(3))));
        }
      } else {
        multiply<T>(lines, by_dots, block, from, to);
      }
    };
    check_bits<T>(base, kernel, {operation, 1, 1}, false, beside, [](auto...) {});
  }
}

// Several columns, one block beside the diagonal: each element of C takes term after term. General kernels with base 1
// round each column like a single one.
template <class T, class Kernel> void check_columns_bits(char kind, int base, Kernel kernel) {
  const bool has_one_column = base && (kind == 'k' || kind == 't');
  for (int64_t size : {1, 2, 3, 5, 8, 13, 18}) {
    for (index_t operation : {0, 1, 2}) {
      if (has_one_column) continue;
      SCOPED_TRACE(testing::Message() << size << " operation " << operation);
      const int64_t n = 11, order = 2 * size, ld = base ? order : n;
      const index_t m = 2, count = n, one = 1, lb = size, stride = ld, none = 0, begins[] = {0, 0}, ends[] = {0, 1},
                    column = base;
      const T alpha = number<T>(0.7, 0.3);
      const std::vector<T> values = rough_numbers<T>(size * size, 1), b = rough_numbers<T>(order * n, 2);
      std::vector<T> c = rough_numbers<T>(order * n, 3), want = c;
      // The block lies below the diagonal; the triangle of a skew-symmetric matrix is its only selector.
      const selectors s{kind == 'k' ? 1 : operation, 1, 1};
      kernel(s, &m, &count, &lb, &alpha, values.data(), &column, begins, ends, b.data(), &stride, c.data(), &stride,
             &none);
      if (kind == 'g' && base) {
        // The kernel itself serves as the model here, one column at a time; check_general_bits
        // compares single columns with the scalar model.
        for (int64_t v = 0; v < n; ++v)
          kernel(s, &m, &one, &lb, &alpha, values.data(), &column, begins, ends, b.data() + v * ld, &stride,
                 want.data() + v * ld, &stride, &none);
        EXPECT_TRUE(same_bits(c, want));
        continue;
      }
      const auto at = [&](int64_t i, int64_t v) { return base ? v * ld + i : i * ld + v; };
      const auto entry = [&](int64_t r, int64_t k) { return values[base ? k * size + r : r * size + k]; };
      const bool meets = !wide_index && !base && !is_complex<T> && (kind == 's' || kind == 'k');
      const auto add = [&](bool is_image, bool conjugates, bool takes) {
        for (int64_t v = 0; v < n; ++v) {
          for (int64_t i = 0; i < size; ++i) {
            // The stored block takes b from block row 0 and adds to block row 1. Its image goes
            // the other way, with row and column of the entry exchanged.
            T &to = want[at(is_image ? i : size + i, v)];
            const auto t = [&](int64_t k) {
              return times_alpha(alpha, is_image ? entry(k, i) : entry(i, k), conjugates,
                                 base ? rounded::all : rounded::one);
            };
            const auto x = [&](int64_t k) { return b[at(is_image ? size + k : k, v)]; };
            int64_t k = 0;
            if constexpr (!is_complex<T>) {
              // Whole eights are summed before they reach C: entry j pairs with j + 4, then the
              // pairs add up as (0 + 2) + (1 + 3). Of 13 entries the last 5 go on one by one
              // below.
              for (; meets && !is_image && k + 8 <= size; k += 8) {
                const auto pair = [&](int64_t j) {
                  const T last = t(k + j + 4) * x(k + j + 4);
                  return std::is_same_v<T, float> ? t(k + j) * x(k + j) + last : std::fma(t(k + j), x(k + j), last);
                };
                to += (pair(0) + pair(2)) + (pair(1) + pair(3));
              }
            }
            for (; k < size; ++k)
              to = takes  ? take_away(to, t(k), x(k), false)
                   : base ? add_paired(to, t(k), x(k))
                          : add_fused(to, t(k), x(k));
          }
        }
      };
      const bool is_hermitian = kind == 'h', is_mirrored = is_hermitian || kind == 's' || kind == 'k';
      // Mirrored kinds use the block twice; the others use it once, as stored for operation 1 and
      // transposed for the rest. The two calls write different block rows, so their order is free.
      if (is_mirrored || operation == 1)
        add(false, is_hermitian ? operation != 0 : kind == 's' && operation == 2, false);
      if (is_mirrored || operation != 1)
        add(true, is_hermitian ? operation != 1 : kind != 't' && kind != 'k' && operation == 2, kind == 'k');
      EXPECT_TRUE(same_bits(c, want));
    }
  }
}

// Diagonal blocks, several columns. Of the diagonal alone, a single one, too: whole eights of a block are fused.
template <class T, class Kernel> void check_diagonal_bits(char kind, int base, Kernel kernel) {
  for (int64_t size : {1, 3, 8, 13}) {
    for (int choice = 0; choice < 12; ++choice) {
      // Three operations, two triangles and two diagonals make twelve choices: 7 is operation 1,
      // triangle 0, diagonal 1.
      const index_t operation = choice % 3, triangle = choice / 3 % 2, diagonal = choice / 6;
      const bool is_alone = kind == 'd', is_skew = kind == 'k', is_hermitian = kind == 'h', is_triangular = kind == 't';
      if (base && (is_skew || is_triangular)) continue; // these have one column
      SCOPED_TRACE(testing::Message() << size << " selectors " << operation << triangle << diagonal);
      // The diagonal kind has no triangle, so with base 0 that selector decides between one column
      // and seven.
      const int64_t n = is_alone && (base || triangle) ? 1 : 7, ld = base ? size : n;
      const index_t one = 1, count = n, lb = size, stride = ld, none = 0, begin = 0, column = base;
      const T alpha = number<T>(0.7, 0.3);
      const std::vector<T> values = rough_numbers<T>(size * size, 1), b = rough_numbers<T>(size * n, 2);
      std::vector<T> c = rough_numbers<T>(size * n, 3), want = c;
      kernel({is_skew ? triangle : operation, triangle, diagonal}, &one, &count, &lb, &alpha, values.data(), &column,
             &begin, &one, b.data(), &stride, c.data(), &stride, &none);

      const auto at = [&](int64_t i, int64_t v) { return base ? v * ld + i : i * ld + v; };
      const auto add = [&](int64_t to, int64_t from, T t, bool is_half) { // to all columns
        for (int64_t v = 0; v < n; ++v) {
          T &y = want[at(to, v)];
          y = is_half ? add_paired(y, t, b[at(from, v)]) : add_fused(y, t, b[at(from, v)]);
        }
      };
      const bool ends = (triangle == 1) == (base == 0), is_plain = is_triangular || is_skew || operation != 2;
      const bool own_is_conjugated = is_hermitian ? operation != 0 : !is_plain;
      const bool image_is_conjugated = is_hermitian ? operation != 1 : !is_plain;
      const bool is_half = base && !is_hermitian && !wide_index;
      const auto how = is_half || (is_hermitian && is_plain) ? rounded::all : rounded::one;
      for (int64_t q = 0; q < size; ++q) {
        const T d = values[q * (size + 1)];
        if (is_alone) {
          // Of 13 entries in a single column, 8 to 12 round in the other form when the stored
          // diagonal is used, but just 12 when alpha stands alone.
          const bool is_last = n == 1 && q >= (operation == 1 ? size / 8 * 8 : size / 4 * 4);
          const T t = times_alpha(alpha, d, false, is_last ? rounded::all : rounded::one);
          add(q, q, operation == 1 ? t : alpha, is_last);
          continue;
        }
        const bool is_whole = is_triangular && diagonal == 1; // the diagonal entry is one of the line's
        for (int64_t k = ends ? 0 : q + !is_whole; k < (ends ? q + is_whole : size); ++k) {
          const int64_t r = base ? k : q, s = base ? q : k;
          const T a = values[q * size + k], t = times_alpha(alpha, a, own_is_conjugated, how);
          if (!is_triangular || operation == 1) add(r, s, t, is_half);
          if (is_triangular && operation != 1) add(s, r, t, false);
          if (is_triangular) continue;
          for (int64_t v = 0; v < n && is_skew; ++v) {
            T &y = want[at(s, v)];
            y = take_away(y, t, b[at(r, v)], false);
          }
          if (!is_skew) add(s, r, times_alpha(alpha, a, image_is_conjugated, how), is_half);
        }
        if (is_skew || is_triangular || diagonal == 0) continue;
        T t = times_alpha(alpha, d, own_is_conjugated, base ? rounded::all : rounded::one);
        if constexpr (is_complex<T>) t = is_hermitian ? T{d.re * alpha.re, d.re * alpha.im} : t;
        add(q, q, t, base);
      }
      for (int64_t q = 0; q < size && is_triangular && diagonal == 0; ++q) add(q, q, alpha, false);
      EXPECT_TRUE(same_bits(c, want));
    }
  }
}

// Calls may share C if they write different elements. Here the pages between the first rows and the last ones, which
// alone have entries, can't be written.
TEST(bsr_dense, writes_no_other_rows) {
  // A column of C has 1024 * 2 = 2048 doubles, four pages of 512. The first and the last page stay
  // writable and the two between become read-only, so that a store there crashes the test.
  const index_t blocks = 1024, size = 2, n = 4, ld = blocks * size, page = 4096 / sizeof(double), repeats = 2100,
                none = 0, one = 1;
  const size_t bytes = n * ld * sizeof(double);
  auto *const c =
      static_cast<double *>(mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  ASSERT_TRUE(c != MAP_FAILED);
  // `mprotect` needs a page-aligned address: `mmap` returns one, and a column is a whole number of
  // pages long. The sums count on pages of 4096 bytes.
  for (index_t j = 0; j < n; ++j)
    ASSERT_EQ(mprotect(c + j * ld + page, (ld - 2 * page) * sizeof(double), PROT_READ), 0);
  const double alpha = 1;
  const std::vector<double> b(n * ld, 1), values(repeats * size * size, 1);
  // Sets each checked element back to 0, so that the second kernel starts from a C of zeros.
  const auto check = [&](double want) {
    for (index_t j = 0; j < n; ++j) {
      for (const index_t i : {index_t(0), index_t(1), ld - 2, ld - 1}) EXPECT_EQ(std::exchange(c[j * ld + i], 0), want);
    }
  };

  std::vector<index_t> columns(repeats), begins(blocks, 2), ends(blocks, 2);
  // The single block row, transposed, sends its 2100 blocks by turns to block rows 1 and 1024.
  // Each block of ones adds 2 to an element, and 1050 * 2 = 2100 is the value checked.
  for (index_t p = 0; p < repeats; ++p) columns[p] = p % 2 ? blocks : 1;
  const index_t begin = 1, end = repeats + 1;
  ZELK_SPBLAS(dbsrmmgen)
  (&none, &one, &n, &size, &alpha, values.data(), columns.data(), &begin, &end, b.data(), &ld, c, &ld, &none);
  check(repeats);

  // Block (0, 0), then those of the last row, in columns 0 and 1023.
  const index_t corners[] = {1, 1, blocks};
  // Block rows begin and end at 2 and so are empty, but for the first, 1 to 2, and the last, 2 to
  // 4. Each checked element gets 2 from a diagonal block and 2 from the block below the diagonal
  // or its image, 4 in all.
  begins[0] = 1;
  ends[blocks - 1] = 4;
  ZELK_SPBLAS(dbsrmmsym)
  (&one, &one, &one, &blocks, &n, &size, &alpha, values.data(), corners, begins.data(), ends.data(), b.data(), &ld, c,
   &ld, &none);
  check(4);
  munmap(c, bytes);
}

// The braces end the trace together with the check of the kernel it names, so failures in the next
// kernel don't carry this name.
#define CHECK_LONG(T, name, base, kind)                                                                                \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_selectors<T>(kind, base, long_kernel<T>{ZELK_SPBLAS(name)});                                                 \
  }
#define CHECK_SHORT(T, name, base, kind)                                                                               \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_selectors<T>(kind, base, short_kernel<T>{ZELK_SPBLAS(name)});                                                \
  }
// Kind and wrapper go together: symmetric, Hermitian and triangular kernels take three selectors,
// the others one.
#define CHECK_SYMMETRIC(T, name, base) CHECK_LONG(T, name, base, 's')
#define CHECK_HERMITIAN(T, name, base) CHECK_LONG(T, name, base, 'h')
#define CHECK_TRIANGULAR(T, name, base) CHECK_LONG(T, name, base, 't')
#define CHECK_SKEW(T, name, base) CHECK_SHORT(T, name, base, 'k')
#define CHECK_GENERAL(T, name, base) CHECK_SHORT(T, name, base, 'g')
#define CHECK_DIAGONAL(T, name, base) CHECK_SHORT(T, name, base, 'd')

TEST(bsr_dense, values){ZELK_BSR_MM_SYMMETRIC(CHECK_SYMMETRIC) ZELK_BSR_MM_HERMITIAN(CHECK_HERMITIAN)
                            ZELK_BSR_MM_TRIANGULAR(CHECK_TRIANGULAR) ZELK_BSR_MM_SKEW(CHECK_SKEW)
                                ZELK_BSR_MM_GENERAL(CHECK_GENERAL) ZELK_BSR_MM_DIAGONAL(CHECK_DIAGONAL)}

// The last argument is a wrapper type, followed directly by its braces, so `long_kernel<T>`
// becomes a wrapper around the named kernel. It must stay last.
#define CHECK_BITS(T, name, check, ...)                                                                                \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check<T>(__VA_ARGS__{ZELK_SPBLAS(name)});                                                                          \
  }
#define CHECK_SYMMETRIC_BITS(T, name, base) CHECK_BITS(T, name, check_mirrored_bits, 's', base, long_kernel<T>)
#define CHECK_HERMITIAN_BITS(T, name, base) CHECK_BITS(T, name, check_mirrored_bits, 'h', base, long_kernel<T>)
#define CHECK_SKEW_BITS(T, name, base) CHECK_BITS(T, name, check_mirrored_bits, 'k', base, short_kernel<T>)
#define CHECK_TRIANGULAR_BITS(T, name, base) CHECK_BITS(T, name, check_triangular_bits, base, long_kernel<T>)
#define CHECK_GENERAL_BITS(T, name, base) CHECK_BITS(T, name, check_general_bits, base, short_kernel<T>)

#define CHECK_SYMMETRIC_COLUMNS(T, name, base) CHECK_BITS(T, name, check_columns_bits, 's', base, long_kernel<T>)
#define CHECK_HERMITIAN_COLUMNS(T, name, base) CHECK_BITS(T, name, check_columns_bits, 'h', base, long_kernel<T>)
#define CHECK_SKEW_COLUMNS(T, name, base) CHECK_BITS(T, name, check_columns_bits, 'k', base, short_kernel<T>)
#define CHECK_TRIANGULAR_COLUMNS(T, name, base) CHECK_BITS(T, name, check_columns_bits, 't', base, long_kernel<T>)
#define CHECK_GENERAL_COLUMNS(T, name, base) CHECK_BITS(T, name, check_columns_bits, 'g', base, short_kernel<T>)

#define CHECK_SYMMETRIC_DIAGONAL(T, name, base) CHECK_BITS(T, name, check_diagonal_bits, 's', base, long_kernel<T>)
#define CHECK_HERMITIAN_DIAGONAL(T, name, base) CHECK_BITS(T, name, check_diagonal_bits, 'h', base, long_kernel<T>)
#define CHECK_SKEW_DIAGONAL(T, name, base) CHECK_BITS(T, name, check_diagonal_bits, 'k', base, short_kernel<T>)
#define CHECK_TRIANGULAR_DIAGONAL(T, name, base) CHECK_BITS(T, name, check_diagonal_bits, 't', base, long_kernel<T>)
#define CHECK_DIAGONAL_ALONE(T, name, base) CHECK_BITS(T, name, check_diagonal_bits, 'd', base, short_kernel<T>)
TEST(bsr_dense, bits_of_one_column){ZELK_BSR_MM_SYMMETRIC(CHECK_SYMMETRIC_BITS)
                                        ZELK_BSR_MM_HERMITIAN(CHECK_HERMITIAN_BITS) ZELK_BSR_MM_SKEW(CHECK_SKEW_BITS)
                                            ZELK_BSR_MM_TRIANGULAR(CHECK_TRIANGULAR_BITS)
                                                ZELK_BSR_MM_GENERAL(CHECK_GENERAL_BITS)}

TEST(bsr_dense, bits_of_several_columns){
    ZELK_BSR_MM_SYMMETRIC(CHECK_SYMMETRIC_COLUMNS) ZELK_BSR_MM_HERMITIAN(CHECK_HERMITIAN_COLUMNS)
        ZELK_BSR_MM_SKEW(CHECK_SKEW_COLUMNS) ZELK_BSR_MM_TRIANGULAR(CHECK_TRIANGULAR_COLUMNS)
            ZELK_BSR_MM_GENERAL(CHECK_GENERAL_COLUMNS)}

TEST(bsr_dense, bits_of_diagonal_blocks) {
  ZELK_BSR_MM_SYMMETRIC(CHECK_SYMMETRIC_DIAGONAL)
  ZELK_BSR_MM_HERMITIAN(CHECK_HERMITIAN_DIAGONAL)
  ZELK_BSR_MM_SKEW(CHECK_SKEW_DIAGONAL)
  ZELK_BSR_MM_TRIANGULAR(CHECK_TRIANGULAR_DIAGONAL)
  ZELK_BSR_MM_DIAGONAL(CHECK_DIAGONAL_ALONE)
}

} // namespace zelk::ZELK_WIDTH::test

// Products and solves with a triangle, in place: x := op(A) * x, or x := op(A)^-1 * x.
//
// Columns are taken in strips. A strip meets its own rows in a small triangle, and all other rows in a sweep. What
// differs between the members is the direction, and which of the two comes first.
#pragma once

#include "blas/level2/dots_abreast.h"
#include "blas/level2/products.h"
#include "rounding/quotients.h"
#include "simd/unrolled.h"

namespace zelk {

template <class T> inline constexpr int strip_width = is_complex<T> ? 4 : 8;

// How a triangle is used.
struct triangle_use {
  bool solves, upper, unit;
  transposition op;

  // From its first columns to the last.
  constexpr bool forward() const { return (upper == (op == transposition::none)) != solves; }
};
template <class T> triangle_use use_of(bool solves, char uplo, char trans, char diag) {
  return {solves, is_letter(uplo, 'U'), is_letter(diag, 'U'), transposition_of<T>(trans)};
}

// Calls work(first, count) for pieces of n columns, at most `length` long; the short one comes last.
template <class Work> void in_pieces(bool forward, int64_t n, int64_t length, const Work &work) {
  for (int64_t done = 0; done < n; done += length) {
    const int64_t count = std::min(n - done, length);
    work(forward ? done : n - done - count, count);
  }
}

namespace detail {

// The diagonal element divides; single complex numbers in double precision.
template <class T> ZELK_INLINE T divided(T x, T d) {
  if constexpr (std::is_same_v<T, zelk_complex_double>)
    return smith_quotient(x, d);
  else if constexpr (is_complex<T>)
    return quotient(x, d);
  else
    return x / d;
}

// A strip's own rows. Products start with the diagonal, then take the nearest element first; solves take the elements
// in the order in which they are solved, and divide last.
//
// `width` is the strip's where the compiler is to know it, else 0.
template <triangle_use use, int width, class T>
ZELK_INLINE void meet_own_rows(int any_width, const columns<const T> &a, T *x) {
  const int count = width ? width : any_width;
  if (count > strip_width<T>) __builtin_unreachable();
  const auto at = [=](int k) { return use.forward() ? k : count - 1 - k; };
  const unaligned<T> *column[strip_width<T>] = {};
#pragma GCC unroll 8
  for (int k = 0; k < count; ++k) column[k] = anywhere(a[k]);
  const auto element = [&](int i, int j) {
    if (use.op == transposition::none) return T(column[j][i]);
    const T e = column[i][j];
    return use.op == transposition::conjugated ? conjugate(e) : e;
  };
  T v[strip_width<T>] = {};
#pragma GCC unroll 8
  for (int k = 0; k < count; ++k) v[k] = anywhere(x)[k];
#pragma GCC unroll 8
  for (int k = 0; k < count; ++k) {
    const int i = at(k);
    if constexpr (use.solves) {
      if (!use.unit) v[i] = divided(v[i], element(i, i));
      const T by = negated(v[i]);
#pragma GCC unroll 8
      for (int l = k + 1; l < count; ++l) v[at(l)] = plain_step::add<T, false>(v[at(l)], by, element(at(l), i));
    } else {
      T sum = use.unit ? v[i] : crossed(v[i], element(i, i));
#pragma GCC unroll 8
      for (int l = k + 1; l < count; ++l) sum = plain_step::add<T, false>(sum, v[at(l)], element(i, at(l)));
      v[i] = sum;
    }
  }
  if constexpr (width > 0 && use.op != transposition::none) { // read next in registers, which wait for single elements
    using V = reg<real_of<T>>;
    constexpr int rows = lanes<V> / parts<T>;
#pragma GCC unroll 2
    for (int r = 0; r < width; r += rows)
      store(x + r, from_elements<V, T>([&](int i) __attribute__((always_inline)) { return to_register(v[r + i]); }));
  } else {
#pragma GCC unroll 8
    for (int k = 0; k < count; ++k) anywhere(x)[k] = v[k];
  }
}

// The same for the product of a whole strip: its rows stay in registers, and each column serves all that it has.
template <triangle_use use, class T> ZELK_INLINE void multiply_own_rows(const columns<const T> &a, T *x) {
  using R = real_of<T>;
  using V = reg<R>;
  constexpr int count = strip_width<T>, registers = count * parts<T> / lanes<V>;
  constexpr bool takes_diagonal = !use.unit && !is_complex<T>;
  V sum[registers];
#pragma GCC unroll 2
  for (int r = 0; r < registers; ++r) {
    constexpr int rows = lanes<V> / parts<T>;
    if constexpr (takes_diagonal)
      sum[r] = broadcast<V>(R(-0.0)); // changes no product
    else
      sum[r] = load<V>(x + r * rows);
    if constexpr (!use.unit && is_complex<T>)
      sum[r] = crossed<T>(sum[r], from_elements<V, T>([&](int i) {
                            return load<element_register<T>>(a[r * rows + i] + r * rows + i);
                          }));
  }
#pragma GCC unroll 8
  for (int step = 0; step < count; ++step) {
    const int k = use.upper ? step : count - 1 - step;
    const V by = broadcast_element<V>(T(anywhere(x)[k]));
#pragma GCC unroll 2
    for (int r = 0; r < registers; ++r) {
      const int split = (k + (use.upper == takes_diagonal)) * parts<T> - r * lanes<V>; // lanes above the border
      if (use.upper ? split <= 0 : split >= lanes<V>) continue;
      const R *const column = reinterpret_cast<const R *>(a[k]) + r * lanes<V>;
      if (use.upper ? split >= lanes<V> : split <= 0) {
        sum[r] = plain_step::add<T, false>(sum[r], by, load<V>(column));
      } else {
        const __m256i mask = use.upper ? lane_mask<R>(split) : ~lane_mask<R>(split);
        const V next = plain_step::add<T, false>(sum[r], by, load_masked<V>(column, mask));
        sum[r] = decltype(next < next)(mask) ? next : sum[r];
      }
    }
  }
#pragma GCC unroll 2
  for (int r = 0; r < registers; ++r) store(reinterpret_cast<R *>(x) + r * lanes<V>, sum[r]);
}

template <class T, class Work> ZELK_INLINE void in_strip(int64_t count, const Work &work) {
  if constexpr (is_complex<T>)
    in_groups<3, 2, 1>(0, count, work);
  else
    in_groups<7, 6, 5, 4, 3, 2, 1>(0, count, work);
}

// What `size` columns of a strip give to its other rows, or get from them. `a` begins with these rows.
template <triangle_use use, int size, class T>
ZELK_INLINE void meet_other_rows(int64_t rows, const columns<const T> &a, T *others, T *strip) {
  if constexpr (use.op == transposition::none) {
    T factors[size];
#pragma GCC unroll 8
    for (int i = 0; i < size; ++i) factors[i] = use.solves ? negated<T>(anywhere(strip)[i]) : T(anywhere(strip)[i]);
    if constexpr (size == strip_width<T>) {
      const auto add = [&](int64_t i, int64_t count) __attribute__((always_inline)) {
        sweep<update::fused, size>(count, a.from(i, 0), factors, contiguous<T>(nullptr), others + i,
                                   column_sums<T, reg<real_of<T>>, 0>{});
      };
      if (use.solves && use.upper && rows >= size) { // the next strip waits for these
        rows -= size;
        add(rows, size);
      }
      add(0, rows);
    } else
      add_columns<update::fused, size>(rows, a, factors, others);
  } else if constexpr (size == columns_abreast<T>) {
    using V = reg<real_of<T>>;
    T sums[size];
    sum_abreast(rows, a, contiguous<T, use.solves>(others)).template put<use.op == transposition::conjugated>(sums);
#pragma GCC unroll 2
    for (int k = 0; k < size; k += lanes<V> / parts<T>) store(strip + k, load<V>(strip + k) + load<V>(sums + k));
  } else {
    const auto sums = column_products<size>(rows, a, contiguous<T, use.solves>(others));
#pragma GCC unroll 8
    for (int i = 0; i < size; ++i)
      anywhere(strip)[i] = plus<T>(anywhere(strip)[i], total<T, use.op == transposition::conjugated>(sums.of[i]));
  }
}

// A strip from column j on, with which row 0 of `a` begins. It has `width` columns, or any_width where that is 0.
template <triangle_use use, int width, class T>
ZELK_INLINE void apply_strip(int64_t m, int64_t j, int64_t any_width, const columns<const T> &a, T *x) {
  constexpr bool plain = use.op == transposition::none;
  const int64_t count = width ? width : any_width, first = use.upper ? 0 : j + count, rows = use.upper ? j : m - first;
  const columns<const T> own = a.from(j, 0), beside = a.from(first, 0);
  const auto meet_others = [&]() __attribute__((always_inline)) {
    if constexpr (width > 0)
      meet_other_rows<use, width>(rows, beside, x + first, x + j);
    else
      in_strip<T>(count, [&]<int size>(std::integral_constant<int, size>, int64_t k) {
        meet_other_rows<use, size>(rows, beside.from(0, k), x + first, x + j + k);
      });
  };
  // The others need a strip as it was before a product, and as it is after a solve; or give it what it needs.
  if (plain != use.solves) meet_others();
  if constexpr (width > 0 && plain && !use.solves)
    multiply_own_rows<use>(own, x + j);
  else
    meet_own_rows<use, width>(count, own, x + j);
  if (plain == use.solves) meet_others();
}

template <triangle_use use, class T>
void apply_columns(int64_t m, int64_t n, int64_t offset, const columns<const T> &a, T *x) {
  constexpr int width = strip_width<T>, step = use.forward() ? width : -width;
  int64_t j = use.forward() ? offset : offset + n - width;
  columns<const T> strip = a.from(0, j);
  for (; n >= width; n -= width, j += step) {
    apply_strip<use, width>(m, j, width, strip, x);
    strip = strip.from(0, step);
  }
  if (!use.forward()) j = offset;
  if (n > 0) apply_strip<use, 0>(m, j, n, a.from(0, j), x);
}

} // namespace detail

// The columns offset to offset + n - 1 of a triangle of order m, with all their rows.
template <bool solves, class T>
void apply_triangle(triangle_use use, int64_t m, int64_t n, int64_t offset, const columns<const T> &a, T *x) {
  if (m < 1) return;
  constexpr int members = is_complex<T> ? 12 : 8;
  static constexpr auto routines = table_of<members>([]<int i>() {
    return detail::apply_columns<triangle_use{solves, i % 2 != 0, i / 2 % 2 != 0, transposition(i / 4)}, T>;
  });
  routines[int(use.op) * 4 + use.unit * 2 + use.upper](m, n, offset, a, x);
}

// The whole operation on a caller's vector.
template <bool solves, class T>
void apply_triangle(triangle_use use, int64_t n, const columns<const T> &a, T *x_lowest, int64_t incx) {
  if (n < 1) return;
  const vector_view<T> x = vector_of(n, x_lowest, incx);
  {
    contiguous_room<T> room(n, x);
    if (room.data) {
      room.fill(n, x);
      apply_triangle<solves>(use, n, n, 0, a, room.data);
      room.put_back(n, x);
      return;
    }
  }
  // Without memory: the triangles on the diagonal through the stack, and the rectangles beside them.
  const T one = number<T>(solves ? -1 : 1);
  in_pieces(use.forward(), n, block_length, [&](int64_t begin, int64_t count) {
    const int64_t end = begin + count;
    const bool above = use.forward() != solves; // the part that was multiplied already, or isn't solved yet
    const int64_t other = above ? 0 : end, others = above ? begin : n - end;
    const auto meet_others = [&] {
      if (use.op == transposition::none)
        add_product<T, T>(use.op, others, count, one, a.from(other, begin), x.from(begin), x.from(other));
      else
        add_product<T, T>(use.op, count, others, one, a.from(begin, other), x.from(begin), x.from(other));
    };
    if (!solves) meet_others();
    T block[block_length];
    copy_in<T>(count, x.from(begin), block);
    apply_triangle<solves>(use, count, count, 0, a.from(begin, begin), block);
    copy_out(count, block, x.from(begin));
    if (solves) meet_others();
  });
}

// Exports: in full and packed storage, and their shares.
#define ZELK_TRIANGULAR(full, packed, T, solves)                                                                       \
  void full ZELK_TRMV_ARGS(T) {                                                                                        \
    zelk::apply_triangle<solves, T>(zelk::use_of<T>(solves, *uplo, *trans, *diag), *n, zelk::full_columns(a, *lda), x, \
                                    *incx);                                                                            \
  }                                                                                                                    \
  void packed ZELK_TPMV_ARGS(T) {                                                                                      \
    const auto use = zelk::use_of<T>(solves, *uplo, *trans, *diag);                                                    \
    zelk::apply_triangle<solves, T>(use, *n, zelk::packed_columns(use.upper, ap, use.upper ? 0 : *n), x, *incx);       \
  }                                                                                                                    \
  void full##_kernel ZELK_TRMV_KERNEL_ARGS(T) {                                                                        \
    zelk::apply_triangle<solves, T>(zelk::use_of<T>(solves, *uplo, *trans, *diag), *m, *n, *offset,                    \
                                    zelk::full_columns(a, *lda), x);                                                   \
  }                                                                                                                    \
  void packed##_kernel ZELK_TRMV_KERNEL_ARGS(T) {                                                                      \
    const auto use = zelk::use_of<T>(solves, *uplo, *trans, *diag);                                                    \
    zelk::apply_triangle<solves, T>(use, *m, *n, *offset, zelk::packed_columns(use.upper, a, *lda), x);                \
  }

} // namespace zelk

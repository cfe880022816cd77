// Products and solves with a triangle, in place: x := op(A) * x, or x := op(A)^-1 * x.
//
// Columns are taken in strips. A strip meets its own rows in a small triangle, element by element, and all other rows
// in a sweep. What differs between the members is the direction, and which of the two comes first.
#pragma once

#include "blas/level2/products.h"
#include "rounding/quotients.h"

namespace zelk {

template <class T> inline constexpr int strip_width = is_complex<T> ? 4 : 8;

// How a triangle is used. `forward`: from its first columns to the last.
struct triangle_use {
  bool upper, unit, forward;
  transposition op;
};
template <class T> triangle_use use_of(bool solves, char uplo, char trans, char diag) {
  const bool upper = is_letter(uplo, 'U');
  const transposition op = transposition_of<T>(trans);
  const bool gives_upper = upper == (op == transposition::none);
  return {upper, is_letter(diag, 'U'), gives_upper != solves, op};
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
template <class T> ZELK_INLINE T negative(T x) {
  if constexpr (is_complex<T>)
    return {-x.re, -x.im};
  else
    return -x;
}

// A strip's own rows. Products start with the diagonal, then take the nearest element first; solves take the elements
// in the order in which they are solved, and divide last.
//
// `width` is the strip's where the compiler is to know it, else 0.
template <bool solves, class T, transposition op, bool unit, bool forward, int width>
ZELK_INLINE void meet_own_rows(int any_width, const columns<const T> &a, T *x) {
  const int count = width ? width : any_width;
  if (count > strip_width<T>) __builtin_unreachable();
  const auto at = [=](int k) { return forward ? k : count - 1 - k; };
  const unaligned<T> *column[strip_width<T>] = {};
#pragma GCC unroll 8
  for (int k = 0; k < count; ++k) column[k] = anywhere(a[k]);
  const auto element = [&](int i, int j) {
    if (op == transposition::none) return T(column[j][i]);
    const T e = column[i][j];
    return op == transposition::conjugated ? conjugate(e) : e;
  };
  T v[strip_width<T>] = {};
#pragma GCC unroll 8
  for (int k = 0; k < count; ++k) v[k] = anywhere(x)[k];
#pragma GCC unroll 8
  for (int k = 0; k < count; ++k) {
    const int i = at(k);
    if constexpr (solves) {
      if (!unit) v[i] = divided(v[i], element(i, i));
      const T by = negative(v[i]);
#pragma GCC unroll 8
      for (int l = k + 1; l < count; ++l) v[at(l)] = plain_step::add<T, false>(v[at(l)], by, element(at(l), i));
    } else {
      T sum = unit ? v[i] : crossed(v[i], element(i, i));
#pragma GCC unroll 8
      for (int l = k + 1; l < count; ++l) sum = plain_step::add<T, false>(sum, v[at(l)], element(i, at(l)));
      v[i] = sum;
    }
  }
#pragma GCC unroll 8
  for (int k = 0; k < count; ++k) anywhere(x)[k] = v[k];
}

template <class T> using own_rows = void (*)(int count, const columns<const T> &a, T *x);

template <bool solves, class T, int member> void meet_own_rows_as(int count, const columns<const T> &a, T *x) {
  constexpr transposition op = transposition(member / 4);
  constexpr bool unit = member / 2 % 2, forward = member % 2;
  if (count == strip_width<T>)
    meet_own_rows<solves, T, op, unit, forward, strip_width<T>>(count, a, x);
  else
    meet_own_rows<solves, T, op, unit, forward, 0>(count, a, x);
}
template <bool solves, class T, int... member>
own_rows<T> own_rows_of(const triangle_use &use, std::integer_sequence<int, member...>) {
  static constexpr own_rows<T> members[] = {meet_own_rows_as<solves, T, member>...};
  return members[int(use.op) * 4 + use.unit * 2 + use.forward];
}

template <class T, class Work> ZELK_INLINE void in_strip(int64_t count, const Work &work) {
  if constexpr (is_complex<T>)
    in_groups<4, 3, 2, 1>(0, count, work);
  else
    in_groups<8, 4, 3, 2, 1>(0, count, work);
}

} // namespace detail

// The columns offset to offset + n - 1 of a triangle of order m, with all their rows.
template <bool solves, class T>
void apply_triangle(triangle_use use, int64_t m, int64_t n, int64_t offset, const columns<const T> &a, T *x) {
  if (m < 1) return;
  const bool plain = use.op == transposition::none;
  const auto own = detail::own_rows_of<solves, T>(use, std::make_integer_sequence < int, is_complex<T> ? 12 : 8 > {});
  in_pieces(use.forward, n, strip_width<T>, [&](int64_t at, int64_t count) {
    const int64_t begin = offset + at, end = begin + count;
    const int64_t first = use.upper ? 0 : end, rows = use.upper ? begin : m - end;
    const auto meet_others = [&] {
      detail::in_strip<T>(count, [&]<int size>(std::integral_constant<int, size>, int64_t k) {
        const columns<const T> beside = a.from(first, begin + k);
        auto *const strip = anywhere(x + begin + k);
        if (plain) {
          T factors[size];
          for (int i = 0; i < size; ++i) factors[i] = solves ? detail::negative<T>(strip[i]) : T(strip[i]);
          add_columns<update::fused, size>(rows, beside, factors, x + first);
        } else {
          const auto sums = column_products<size>(rows, beside, contiguous<T, solves>(x + first));
          for (int i = 0; i < size; ++i) {
            T sum = total<T>(sums.of[i]);
            if constexpr (is_complex<T>)
              if (use.op == transposition::conjugated) sum = total<T, true>(sums.of[i]);
            strip[i] = plus<T>(strip[i], sum);
          }
        }
      });
    };
    // The others need a strip as it was before a product, and as it is after a solve; or give it what it needs.
    if (plain != solves) meet_others();
    own(count, a.from(begin, begin), x + begin);
    if (plain == solves) meet_others();
  });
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
  in_pieces(use.forward, n, block_length, [&](int64_t begin, int64_t count) {
    const int64_t end = begin + count;
    const bool above = use.forward != solves; // the part that was multiplied already, or isn't solved yet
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

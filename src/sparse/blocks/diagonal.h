// Products with diagonal and block-diagonal matrices. Of every block row only the first stored diagonal block counts,
// and the row finishes its own elements of y, without memory for sums.
#pragma once

#include "rounding/orders.h"
#include "rounding/terms.h"
#include "sparse/blocks/job.h"

namespace zelk::ZELK_WIDTH {

// formula(of ...) in double precision, rounded once.
template <class V, class Formula, class... Vs> static ZELK_INLINE V in_double(const Formula &formula, Vs... of) {
  if constexpr (lanes<V> == 1) {
    return V(formula(double(of)...));
  } else if constexpr (lanes<V> == 8) {
    using half = reg<float, 4>;
    return join(in_double<half>(formula, low_half(of)...), in_double<half>(formula, high_half(of)...));
  } else {
    return convert<V>(formula(convert<reg<double, lanes<V>>>(of)...));
  }
}

// Single precision conjugates in double. The real type counts, too.
template <class T, bool conjugates> inline constexpr bool computes_in_double = conjugates && sizeof(real_of<T>) == 4;

// ---- alpha meets an entry, or a real x, before the other factor ----

// beta·y. With beta = 0 it is -0, which adds nothing, and y isn't read.
template <class V, class T> static ZELK_INLINE V scaled_old(T beta, const T *y) {
  return is_zero(beta) ? broadcast<V>(lane_type<V>(-0.0)) : times<T>(broadcast_element<V>(beta), load<V>(y));
}

// sum + (alpha·a)·x
template <bool conjugates, class T, class V> static ZELK_INLINE V add_scaled(V sum, T alpha, V a, V x) {
  if constexpr (computes_in_double<T, conjugates>) {
    using W = double_of<T>;
    const auto add = [=]<class D>(D sum, D a, D x) {
      return add_whole_product<W>(sum, scaled_entry<conjugates>(as<W>(alpha), a), x);
    };
    return in_double<V>(add, sum, a, x);
  } else {
    return plain_step::add<T, false>(sum, scaled_entry<conjugates>(alpha, a), x);
  }
}

// ---- diagonal matrices ----

template <bool conjugates, class T>
static void scale_by_diagonal(const T *block, int64_t size, T alpha, const T *x, T beta, T *y) {
  const at_steps<T> diagonal{block, size + 1};
  each_register<T>(0, size, [=]<class V>(V, int64_t i) {
    const V d = diagonal.template take<V>(i), other = load<V>(x + i);
    if constexpr (conjugates && std::is_same_v<T, double>) {
      const V product = broadcast<V>(alpha) * d * other;
      store(y + i, beta == 0 ? product : fma(broadcast<V>(beta), load<V>(y + i), product));
    } else {
      store(y + i, add_scaled<conjugates>(scaled_old<V>(beta, y + i), alpha, d, other));
    }
  });
}

// ---- block-diagonal matrices, by lines as storage/blocks.h has them ----

// Behind whole fours, double complex fuses the products with the real part of x.
struct diagonal_step {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    if constexpr (std::is_same_v<T, zelk_complex_double> && !rounded)
      return add_half_fused<T>(sum, x, a);
    else
      return plain_step::add<T, rounded>(sum, a, x);
  }
};
struct conjugated_diagonal_step {
  template <class T, bool rounded, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    if constexpr (sizeof(real_of<T>) == 4) {
      using W = double_of<T>;
      const auto add = []<class D>(D sum, D a, D x) { return plain_step::add<W, false>(sum, conjugate<W>(a), x); };
      return in_double<V>(add, sum, a, x);
    } else {
      return plain_step::add<T, rounded>(sum, conjugate<T>(a), x);
    }
  }
};

// y[i] := alpha·(line i · x) + beta·y[i]
template <bool conjugates, class T>
static void put_dots(const T *block, int64_t size, T alpha, const T *x, T beta, T *y) {
  constexpr bool half_fused = std::is_same_v<T, zelk_complex_double> && !conjugates;
  constexpr row_sum rounded_fours{{{4, 4, true}}};
  constexpr row_sum order = half_fused                          ? rounded_fours
                            : computes_in_double<T, conjugates> ? by_4
                            : conjugates                        ? rounded_by_4
                                                                : plain_lines::order<T>();
  using Step = std::conditional_t<conjugates, conjugated_diagonal_step, diagonal_step>;
  for (int64_t i = 0; i < size; ++i) {
    const in_a_row<T> line{block + i * size}, other{x};
    const T sum = to_element<T>(sum_row<order>(0, size, products_of<Step>(line, other)));
    if constexpr (!is_complex<T>) {
      put_sum<scaling_order::alpha_s_y>(alpha, sum, beta, y + i);
    } else {
      T fresh = half_fused ? times(alpha, sum) : times(sum, alpha);
      if (!is_zero(beta)) {
        const T old = load<T>(y + i);
        fresh = half_fused ? add_half_fused(fresh, old, beta) : plain_step::add<T, false>(fresh, beta, old);
      }
      store(y + i, fresh);
    }
  }
}

// Eight lines onto a register of complex elements. The products of two imaginary parts add up apart, the second line's
// first.
template <class V, class Entry, class Other>
static ZELK_INLINE V add_eight_lines(V sum, const Entry &entry, const Other &other) {
  V apart = imaginary_parts(other(1)) * swap_pairs(entry(1));
#pragma GCC unroll 8
  for (int k = 0; k < 8; ++k) {
    const V a = entry(k), x = other(k), first = fma(real_parts(x), a, sum);
    const V both = fma(imaginary_parts(x), swap_pairs(a), combine_parts(apart, first));
    sum = combine_parts(first, both);
    if (k != 1) apart = both;
  }
  return combine_parts(sum - apart, sum);
}

// y := alpha·(line 0 · x[0] + line 1 · x[1] ...) + beta·y for the real elements from `begin` on, behind the whole
// fours.
template <class T>
static void put_last_updates(const T *block, int64_t size, int64_t begin, T alpha, const T *x, T beta, T *y) {
  const auto b = [=](int64_t j) { return load<T>(x + j); };
  for (int64_t i = begin; i < size; ++i) {
    const auto a = [=](int64_t j) { return load<T>(block + j * size + i); };
    T sum = fma(alpha * a(0), b(0), scaled_old<T>(beta, y + i));
    int64_t j = 1;
    for (; j + 8 <= size; j += 8) {
      if constexpr (std::is_same_v<T, float>) {
        for (int k = 0; k < 8; ++k) sum = fma(alpha * b(j + k), a(j + k), sum);
      } else {
        const auto pair = [=](int64_t k) { return fma(alpha * a(k), b(k), a(k + 4) * (alpha * b(k + 4))); };
        sum = ((pair(j) + pair(j + 2)) + (pair(j + 1) + pair(j + 3))) + sum;
      }
    }
    for (; j < size; ++j) sum = fma(alpha * a(j), b(j), sum);
    store(y + i, sum);
  }
}

// The same for all elements. Whole fours of real ones meet alpha·x[j], all others x[j] after alpha.
template <bool conjugates, class T>
static void put_updates(const T *block, int64_t size, T alpha, const T *x, T beta, T *y) {
  constexpr bool wide = computes_in_double<T, conjugates>, entries_first = is_complex<T> || wide;
  const int64_t straight = entries_first ? size : size / 4 * 4;
  const int64_t step = is_complex<T> && !wide ? 8 : plain_lines::lines_at_once<T>(size);
  for (int64_t from = 0, to; from < size; from = to) {
    to = std::min(size, from + step + (from == 0));
    plain_lines::each_width<T>(0, straight, [=]<class V>(V, int64_t i) {
      const auto line = [=](int64_t j) { return load<V>(block + j * size + i); };
      const auto other = [=](int64_t j) { return broadcast_from<V>(x + j); };
      V sum = from == 0 ? scaled_old<V>(beta, y + i) : load<V>(y + i);
      int64_t j = from;
      if constexpr (is_complex<T> && !wide) {
        const auto entry = [=](int64_t j) { return scaled_entry<conjugates>(alpha, line(j)); };
        if (j == 0) {
          sum = scaled_sum<scaling_order::y_s_alpha>(load<T>(x), entry(0), beta, y + i);
          j = 1;
        }
        if (to - j == 8) {
          sum = add_eight_lines(
              sum, [=](int k) { return entry(j + k); }, [=](int k) { return other(j + k); });
          j = to;
        }
      }
      for (; j < to; ++j)
        sum = entries_first ? add_scaled<conjugates>(sum, alpha, line(j), other(j))
                            : add_scaled<conjugates>(sum, alpha, other(j), line(j));
      store(y + i, sum);
    });
  }
  if constexpr (!entries_first) put_last_updates(block, size, straight, alpha, x, beta, y);
}

// ---- rows ----

// put(block, size, alpha, x, beta, y) for every row's diagonal block and its elements of x and y.
template <class T, class Put> static void put_diagonal_rows(const block_mv_job<T> &job, const Put &put) {
  const block_matrix<T> &a = job.a;
  for (int64_t i = job.begin; i < job.end; ++i) {
    T *const y = job.y + i * a.size;
    const int64_t end = a.end(i);
    int64_t p = a.begin(i);
    while (p < end && a.column(p) != i) ++p;
    if (p < end)
      put(a.block(p), a.size, job.alpha, job.x + i * a.size, job.beta, y);
    else
      scale_all(a.size, job.beta, y);
  }
}

template <class T> static void multiply_diagonal(const block_mv_job<T> &job, int32_t operation, int32_t type) {
  const int64_t size = job.a.size;
  if (job.me.unit) { // nothing of the matrix is read
    each_register<T>(job.begin * size, job.end * size, [=]<class V>(V, int64_t i) {
      const V old = scaled_old<V>(job.beta, job.y + i);
      store(job.y + i, plain_step::add<T, false>(old, broadcast_element<V>(job.alpha), load<V>(job.x + i)));
    });
  } else if (type == sparse_diagonal) {
    put_diagonal_rows(job, job.me.conj_own ? scale_by_diagonal<true, T> : scale_by_diagonal<false, T>);
  } else { // a transposed block is what the other layout makes of it
    const bool plain = operation == sparse_as_is, dots = plain != job.a.column_major;
    const bool conjugates = !std::is_same_v<T, double> && !plain && operation != sparse_transposed;
    if (conjugates)
      put_diagonal_rows(job, dots ? put_dots<true, T> : put_updates<true, T>);
    else
      put_diagonal_rows(job, dots ? put_dots<false, T> : put_updates<false, T>);
  }
}

} // namespace zelk::ZELK_WIDTH

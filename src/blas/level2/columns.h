// The columns of a matrix in any storage, and the one sweep over a few of them that all products and solves are made
// of.
#pragma once

#include "rounding/steps.h"
#include "rounding/vector_sum.h"

namespace zelk {

// On the same row, the second column lies `step` elements behind the first one, and each further step is `growth`
// longer than the last: 1 in a packed upper triangle, -1 in a lower one, 0 in full storage.
template <class T> struct columns {
  T *first; // row 0
  int64_t step, growth;

  T *operator[](int64_t j) const { return first + j * step + j * (j - 1) / 2 * growth; }
  columns from(int64_t row, int64_t column) const { return {(*this)[column] + row, step + column * growth, growth}; }
};
template <class T> columns<T> full_columns(T *a, int64_t lda) { return {a, lda, 0}; }
// ldp: see the exported header.
template <class T> columns<T> packed_columns(bool upper, T *ap, int64_t ldp) {
  return {ap, upper ? ldp + 1 : ldp - 1, upper ? 1 : -1};
}

// Calls work(size, j) for groups of neighbouring columns: of the first size while enough are left, then the next.
template <int size, int... smaller, class Work>
ZELK_INLINE void in_groups(int64_t begin, int64_t end, const Work &work) {
  for (; end - begin >= size; begin += size) work(std::integral_constant<int, size>{}, begin);
  if constexpr (sizeof...(smaller) > 0) in_groups<smaller...>(begin, end, work);
}

// ---- sums ----

// The dot products of `count` columns of A with one vector, side by side.
template <class A, class V, int count> struct column_sums {
  using sum = std::conditional_t<is_complex<A>, complex_sum<V>, plain_sum<V>>;
  static constexpr int width = lanes<V>;
  sum of[count];
  ZELK_INLINE auto fold() const {
    column_sums<A, decltype(zelk::fold(V{})), count> half;
#pragma GCC unroll 8
    for (int k = 0; k < count; ++k) half.of[k] = of[k].fold();
    return half;
  }
};
template <class A, class V> struct column_sums<A, V, 0> {
  static constexpr int width = lanes<V>;
  ZELK_INLINE auto fold() const { return column_sums<A, decltype(zelk::fold(V{})), 0>{}; }
};

// The sum of single elements in the first lanes of full registers, zeros in the others.
template <class V, class E> ZELK_INLINE V extended(E e) {
  if constexpr (lanes<V> == lanes<E>)
    return e;
  else
    return extended<V>(join(e, E{}));
}
template <class V, class E> ZELK_INLINE plain_sum<V> extended(plain_sum<E> sum) { return {extended<V>(sum.value)}; }
template <class V, class E> ZELK_INLINE complex_sum<V> extended(complex_sum<E> sum) {
  return {extended<V>(sum.straight), extended<V>(sum.crossed)};
}

// The lanes of memory that a mask names; zeros in the others, which aren't read.
template <class V> ZELK_INLINE V load_masked(const void *p, __m256i mask) {
  if constexpr (sizeof(V) == 32)
    return V(_mm256_maskload_ps(static_cast<const float *>(p), mask));
  else
    return V(_mm_maskload_ps(static_cast<const float *>(p), _mm256_castsi256_si128(mask)));
}

namespace detail {
// Within halves of 16 bytes: the first or the last halves of all runs of `length` lanes, those of a before those of b.
template <int length, bool last, class V> ZELK_INLINE V half_runs(V a, V b) {
  return zelk::pick_lanes<lanes<V>, [](int i) {
    constexpr int side = 16 / sizeof(lane_type<V>), half = length / 2;
    const int run = i % (side / 2) / half;
    return i / side * side + run * length + i % half + last * half + (i % side < side / 2 ? 0 : lanes<V>);
  }>(a, b);
}
} // namespace detail

// Folds runs of `length` lanes by half, and puts what comes of two registers into one.
template <int length, class V, int n> ZELK_INLINE void fold_together(const V (&sums)[n], V (&folded)[n / 2]) {
#pragma GCC unroll 4
  for (int i = 0; i < n / 2; ++i) {
    if constexpr (length * sizeof(lane_type<V>) > 16) {
      const V a = sums[i], b = sums[i + n / 2];
      folded[i] = low_halves(a, b) + high_halves(a, b);
    } else {
      const V a = sums[2 * i], b = sums[2 * i + 1];
      folded[i] = detail::half_runs<length, false>(a, b) + detail::half_runs<length, true>(a, b);
    }
  }
}

// What came of a column: the sum of its elements, conjugated or not, times those of the vector.
template <class T, bool conjugates = false, class Sum> ZELK_INLINE T total(const Sum &sum) {
  if constexpr (requires { sum.value; })
    return to_element<T>(sum.value);
  else if constexpr (conjugates)
    return {sum.straight[0] + sum.straight[1], sum.crossed[0] - sum.crossed[1]};
  else
    return {sum.straight[0] - sum.straight[1], sum.crossed[0] + sum.crossed[1]};
}

// The same for columns side by side.
template <class T, bool conjugates = false, class Sum> ZELK_INLINE auto totals(const Sum &sums) {
  if constexpr (is_complex<T>) {
    const auto first = combine_parts(sums.straight, swap_pairs(sums.crossed)),
               second = combine_parts(swap_pairs(sums.straight), sums.crossed);
    return conjugates ? first + negate_imaginary(second) : add_alternating(first, second);
  } else {
    return sums.value;
  }
}

// ---- the sweep ----

// How columns times their factors reach y.
enum class update {
  none,
  sum,         // added up in groups of up to four, then added
  sum_by_part, // the same, complex products with the imaginary parts of the factors in a sum of their own
  fused        // added one by one
};

// The vector of the dot products: its elements, or their negatives.
template <class T, bool negates = false> struct contiguous {
  using element = T;
  const real_of<T> *x;
  contiguous(const T *x) : x(reinterpret_cast<const real_of<T> *>(x)) {}
  template <class V> ZELK_INLINE V load(int64_t i) const {
    return negates ? -zelk::load<V>(x + i) : zelk::load<V>(x + i);
  }
};

namespace detail {

// One row after another, as many as V holds: each element of A is loaded once for both uses. A may be real with complex
// vectors.
template <class A, class T, update how, int count, class X, bool fetches = false> struct row_step {
  using R = real_of<T>;
  const R *column[count];
  T factor[count];
  X x;
  R *y;
  const char *coming = nullptr; // what is fetched meanwhile

  template <class V> static ZELK_INLINE V load_column(const R *column, int64_t i) {
    if constexpr (is_complex<T> && !is_complex<A>) {
      const auto half = load<reg<R, lanes<V> / 2>>(column + i / 2);
      return alternate(half, half);
    } else {
      return load<V>(column + i);
    }
  }

  template <class V> ZELK_INLINE V updated(V sum, const V (&a)[count]) const {
    V by[count];
#pragma GCC unroll 8
    for (int k = 0; k < count; ++k) by[k] = broadcast_element<V>(factor[k]);
    if constexpr (how == update::fused) {
#pragma GCC unroll 8
      for (int k = 0; k < count; ++k) sum = plain_step::add<A, false>(sum, a[k], by[k]);
      return sum;
    }
#pragma GCC unroll 2
    for (int g = 0; g < count; g += 4) {
      const int end = g + 4 < count ? g + 4 : count;
      if constexpr (!is_complex<A>) {
        V group = a[g] * by[g];
#pragma GCC unroll 4
        for (int k = g + 1; k < end; ++k) group = fma(a[k], by[k], group);
        sum = sum + group;
      } else if constexpr (how == update::sum) {
        V group = fma(negate_real(imaginary_parts(by[g])), swap_pairs(a[g]), a[g] * real_parts(by[g]));
#pragma GCC unroll 4
        for (int k = g + 1; k < end; ++k) group = plain_step::add<A, false>(group, a[k], by[k]);
        sum = sum + group;
      } else {
        V straight = a[g] * real_parts(by[g]), crossed = a[g] * negate_imaginary(imaginary_parts(by[g]));
#pragma GCC unroll 4
        for (int k = g + 1; k < end; ++k) {
          straight = fma(a[k], real_parts(by[k]), straight);
          crossed = fma(a[k], negate_imaginary(imaginary_parts(by[k])), crossed);
        }
        sum = sum + (straight + swap_pairs(crossed));
      }
    }
    return sum;
  }

  template <class V, int sums> ZELK_INLINE void operator()(column_sums<A, V, sums> &sum, int64_t i) const {
    if constexpr (fetches) {
#pragma GCC unroll 4
      for (int line = 0; line < count * int(sizeof(V)); line += 64)
        __builtin_prefetch(coming + i * count * sizeof(R) + line);
    }
    V a[count];
#pragma GCC unroll 8
    for (int k = 0; k < count; ++k) {
      V next = load_column<V>(column[k], i); // the array itself must stay out of the asm's sight
      if constexpr (is_complex<A> || (sums > 0 && how != update::none && !fetches))
        asm("" : "+x"(next)); // or every use loads it
      a[k] = next;
    }
    if constexpr (sums > 0) {
      const V vx = x.template load<V>(i);
#pragma GCC unroll 8
      for (int k = 0; k < count; ++k) sum.of[k].add(vx, a[k]);
    }
    if constexpr (how != update::none) store(y + i, updated(load<V>(y + i), a));
  }
};

} // namespace detail

// `rows` rows of `count` columns. Each adds its elements times its factor to y, and sums up its elements times those of
// x, which it returns, folded to `last` lanes; `start` is where the sums begin. Rows that can't fill them stay out.
template <update how, int count, int last, bool fetches = false, class A, class T, class X, class S> ZELK_INLINE auto
sweep(int64_t rows, const columns<const A> &a, const T *factors, X x, T *y, S start, const A *coming = nullptr) {
  using R = real_of<T>;
  detail::row_step<A, T, how, count, X, fetches> step{
      {}, {}, x, reinterpret_cast<R *>(y), reinterpret_cast<const char *>(coming)};
#pragma GCC unroll 8
  for (int k = 0; k < count; ++k) {
    step.column[k] = reinterpret_cast<const R *>(a[k]);
    if constexpr (how != update::none) step.factor[k] = factors[k];
  }
  return sum_in_halves<last>(start, rows * parts<T>, step);
}
template <update how, int count, class A, class T, class X, class S>
ZELK_INLINE auto sweep(int64_t rows, const columns<const A> &a, const T *factors, X x, T *y, S start) {
  return sweep<how, count, parts<T>>(rows, a, factors, x, y, start);
}

// Only the update.
template <update how, int count, class A, class T>
void add_columns(int64_t rows, const columns<const A> &a, const T *factors, T *y) {
  sweep<how, count>(rows, a, factors, contiguous<T>(nullptr), y, column_sums<A, reg<real_of<T>>, 0>{});
}
// Only the dot products.
template <int count, class A, class X> auto column_products(int64_t rows, const columns<const A> &a, X x) {
  using T = typename X::element;
  return sweep<update::none, count>(rows, a, (const T *)nullptr, x, (T *)nullptr,
                                    column_sums<A, reg<real_of<T>>, count>{});
}

} // namespace zelk

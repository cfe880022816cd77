// The passes that a mixed-radix plan is made of, for complex data.
//
// A first pass gathers the caller's input and transforms it in pieces of `radix` points; each twiddled pass then
// combines `radix` neighbouring transforms of m points into one. In a block of radix * m elements the transforms are
// rows, and every column is a butterfly of its own: registers hold neighbouring columns.
//
// In the working format of kpx_grouped(m) a register holds real or imaginary parts alone, otherwise (re, im) pairs.
// Full registers take two records of 128 bits a part, neighbours or not; the last columns fill half registers.
#pragma once

#include <algorithm>

#include "kpx/radix/transform.h"

namespace zelk {

// Elements in a group, which are also the lanes of half a register.
template <class T> inline constexpr int group = kpx_limits<T>::group;
template <class T> using half_reg = reg<T, group<T>>;

// ---- where a pass writes: row by row, element by element ----

// In the working format, or interleaved in natural order, or as two arrays.
template <class T> struct work_output { T *to; };
template <class T> struct natural_output { T *to; };
template <class T> struct split_output { T *re, *im; };

// Columns e, e + 1 ... of a row. The second group of a full register goes `apart` numbers behind the first.
template <class T> ZELK_INLINE void put(work_output<T> out, int64_t e, int64_t apart, cnum<reg<T>> x) {
  store(out.to + 2 * e, join(low_half(x.re), low_half(x.im)));
  store(out.to + 2 * e + apart, join(high_half(x.re), high_half(x.im)));
}
template <class T> ZELK_INLINE void put(work_output<T> out, int64_t e, int64_t, cnum<half_reg<T>> x) {
  store(out.to + 2 * e, join(x.re, x.im));
}
template <class T, class V> ZELK_INLINE void put(work_output<T> out, int64_t e, int64_t, cpairs<V> x) {
  store(out.to + 2 * e, x.v);
}
template <class T, class V> ZELK_INLINE void put(natural_output<T> out, int64_t e, int64_t, cnum<V> x) {
  if constexpr (sizeof(V) == 32) {
    store(out.to + 2 * e, alternate(low_half(x.re), low_half(x.im)));
    store(out.to + 2 * e + lanes<V>, alternate(high_half(x.re), high_half(x.im)));
  } else {
    store(out.to + 2 * e, alternate(x.re, x.im));
  }
}
template <class T, class V> ZELK_INLINE void put(split_output<T> out, int64_t e, int64_t, cnum<V> x) {
  store(out.re + e, x.re);
  store(out.im + e, x.im);
}
template <class T, class V> ZELK_INLINE void put(split_output<T> out, int64_t e, int64_t, cpairs<V> x) {
  store(out.re + e, even_lanes(x.v));
  store(out.im + e, odd_lanes(x.v));
}

template <class C> ZELK_INLINE C columns_at(const typename C::real *p, int64_t apart) {
  using T = typename C::real;
  using H = half_reg<T>;
  if constexpr (std::is_same_v<C, cnum<reg<T>>>)
    return {join(load<H>(p), load<H>(p + apart)), join(load<H>(p + group<T>), load<H>(p + group<T> + apart))};
  else if constexpr (std::is_same_v<C, cnum<H>>)
    return {load<H>(p), load<H>(p + group<T>)};
  else if constexpr (std::is_same_v<C, cpairs<reg<T>>>)
    return {join(load<H>(p), load<H>(p + apart))};
  else
    return {load<decltype(C::v)>(p)};
}

// The product with a stage's twiddle. One of the two products in each part is rounded, the other fused; which one is
// part of the contract in single precision, as the order of chains is. `blocks_joined`: see twiddled_pass.
template <int radix, kpx_dir dir, bool blocks_joined, class V> ZELK_INLINE cnum<V> pass_twiddle(cnum<V> w, cnum<V> a) {
  constexpr bool round_real =
      (shape_of<cnum<V>> == narrow_parts && radix != 5) || (radix == 7 && blocks_joined && dir == kpx_dir::fwd);
  if constexpr (!round_real)
    return twiddle<dir>(w, a);
  else if constexpr (dir == kpx_dir::fwd)
    return {fma(w.re, a.re, -(w.im * a.im)), fma(w.im, a.re, w.re * a.im)};
  else
    return {fma(w.im, a.im, w.re * a.re), fma(w.re, a.im, -(w.im * a.re))};
}
template <int radix, kpx_dir dir, bool blocks_joined, class V>
ZELK_INLINE cpairs<V> pass_twiddle(cpairs<V> w, cpairs<V> a) {
  if constexpr (sizeof(lane_type<V>) == 8)
    return twiddle<dir>(w, a);
  else if constexpr (dir == kpx_dir::fwd) // both products rounded
    return {a.v * real_parts(w.v) + detail::flip<false>(swap_pairs(a.v) * imaginary_parts(w.v))};
  else if constexpr (sizeof(V) == 32)
    return twiddle<dir>(w, a);
  else
    return {fma(turn<kpx_dir::fwd>(a).v, imaginary_parts(w.v), a.v * real_parts(w.v))};
}

struct column_step {
  int64_t row;                   // elements between the rows
  int64_t apart, twiddles_apart; // numbers between the two records that fill a register
};

// One butterfly for the columns that C holds, from column e. All inputs are read first: the output may be the source.
template <int radix, kpx_dir dir, class C, bool blocks_joined = false, class T, class Out>
ZELK_INLINE void butterfly_columns(const T *src, Out out, int64_t e, column_step step, const T *twiddles) {
  constexpr int record = shape_of<C> == wide_parts || shape_of<C> == narrow_parts ? 2 * group<T> : group<T>;
  constexpr bool column_0 = std::is_same_v<C, cpairs<reg<T, 2>>>; // alone in odd rows, and not multiplied
  C x[radix];
#pragma GCC unroll 16
  for (int r = 0; r < radix; ++r) {
    x[r] = columns_at<C>(src + 2 * (e + r * step.row), step.apart);
    if (r > 0 && !column_0)
      x[r] = pass_twiddle<radix, dir, blocks_joined>(columns_at<C>(twiddles + (r - 1) * record, step.twiddles_apart),
                                                     x[r]);
  }
  transform<radix, dir>(x);
#pragma GCC unroll 16
  for (int r = 0; r < radix; ++r) put(out, e + r * step.row, step.apart, x[r]);
}

// `blocks` blocks of m columns, all with the same twiddles.
template <int radix, kpx_dir dir, class T, class Out>
void twiddled_pass(const T *src, Out out, int32_t m, int32_t blocks, const T *twiddles) {
  constexpr int g = group<T>;
  constexpr int column = 2 * (radix - 1); // a column's numbers in the table
  constexpr bool in_work = std::is_same_v<Out, work_output<T>>;
  // A block of one group fills half a register: two blocks go together. Not where their last bits would differ.
  constexpr bool join_blocks = in_work && (sizeof(T) == 8 || (radix != 3 && radix != 13));
  const int64_t size = int64_t(radix) * m;
  if (join_blocks && m == g) {
    for (int32_t b = 0; b < blocks; b += 2) {
      const int64_t apart = b + 1 < blocks ? 2 * size : 0; // the last one may go with itself
      butterfly_columns<radix, dir, cnum<reg<T>>, true>(src, out, b * size, {m, apart, 0}, twiddles);
    }
    return;
  }
  for (int64_t at = 0; at < blocks * size; at += size) {
    int32_t j = 0;
    if (kpx_grouped<T>(m)) {
      for (; m - j >= 2 * g; j += 2 * g)
        butterfly_columns<radix, dir, cnum<reg<T>>>(src, out, at + j, {m, 2 * g, g * column}, twiddles + j * column);
      if (j < m) butterfly_columns<radix, dir, cnum<half_reg<T>>>(src, out, at + j, {m, 0, 0}, twiddles + j * column);
    } else if constexpr (!std::is_same_v<Out, natural_output<T>>) {
      if (m % 2) { // column 0 has no twiddles
        butterfly_columns<radix, dir, cpairs<reg<T, 2>>>(src, out, at, {m, 0, 0}, twiddles);
        j = 1;
      }
      for (; m - j >= g; j += g)
        butterfly_columns<radix, dir, cpairs<reg<T>>>(src, out, at + j, {m, g, g / 2 * column}, twiddles + j * column);
      if constexpr (g > 2) {
        if (j < m)
          butterfly_columns<radix, dir, cpairs<half_reg<T>>>(src, out, at + j, {m, 0, 0}, twiddles + j * column);
      }
    }
  }
}

// ---- first passes ----

template <class T> struct interleaved_source {
  const T *p;
  interleaved_source operator+(int64_t e) const { return {p + 2 * e}; }
};
template <class T> struct split_source {
  const T *re, *im;
  split_source operator+(int64_t e) const { return {re + e, im + e}; }
};

template <class T> ZELK_INLINE reg<T, 2> one_at(interleaved_source<T> src) { return load<reg<T, 2>>(src.p); }
template <class T> ZELK_INLINE reg<T, 2> one_at(split_source<T> src) {
  return reg<T, 2>{load<T>(src.re), load<T>(src.im)};
}

// The elements at[0], at[1] ... side by side, as many as a register takes.
ZELK_INLINE reg<double> gather(interleaved_source<double> src, const int64_t *at) {
  return join(load<reg<double, 2>>((src + at[0]).p), load<reg<double, 2>>((src + at[1]).p));
}
ZELK_INLINE reg<float> gather(interleaved_source<float> src, const int64_t *at) {
  const auto one = [&](int i) { return load<double>((src + at[i]).p); };
  return reg<float>(reg<double>{one(0), one(1), one(2), one(3)});
}
ZELK_INLINE reg<double> gather(split_source<double> src, const int64_t *at) {
  return join(one_at(src + at[0]), one_at(src + at[1]));
}
ZELK_INLINE reg<float> gather(split_source<float> src, const int64_t *at) {
  return join(join(one_at(src + at[0]), one_at(src + at[1])), join(one_at(src + at[2]), one_at(src + at[3])));
}

// x[q] holds output q of several transforms; the first `count` of them are written one behind the other, in the
// working format of n.
template <int n, class T> ZELK_INLINE void put_transforms(T *to, const cpairs<reg<T>> (&x)[n], int count) {
  constexpr int together = 32 / (2 * sizeof(T)), records = 2 * n / group<T>;
  half_reg<T> record[together][records];
  if constexpr (sizeof(T) == 8) {
#pragma GCC unroll 16
    for (int q = 0; q < n; ++q) {
      reg<T> v = x[q].v;
      if constexpr (kpx_grouped<T>(n)) { // the real parts of q and q + 1, then their imaginary parts
        const reg<T> a = x[q & ~1].v, b = x[q | 1].v;
        v = q & 1 ? __builtin_shufflevector(a, b, 1, 5, 3, 7) : __builtin_shufflevector(a, b, 0, 4, 2, 6);
      }
      record[0][q] = low_half(v);
      record[1][q] = high_half(v);
    }
  } else if constexpr (kpx_grouped<T>(n)) {
    const auto evens = [](reg<T> a, reg<T> b) { return __builtin_shufflevector(a, b, 0, 2, 8, 10, 4, 6, 12, 14); };
    const auto odds = [](reg<T> a, reg<T> b) { return __builtin_shufflevector(a, b, 1, 3, 9, 11, 5, 7, 13, 15); };
#pragma GCC unroll 16
    for (int q = 0; q < n; q += 4) {
      const reg<T> re[2] = {evens(x[q].v, x[q + 1].v), evens(x[q + 2].v, x[q + 3].v)};
      const reg<T> im[2] = {odds(x[q].v, x[q + 1].v), odds(x[q + 2].v, x[q + 3].v)};
      const reg<T> out[2][2] = {{evens(re[0], re[1]), evens(im[0], im[1])}, {odds(re[0], re[1]), odds(im[0], im[1])}};
#pragma GCC unroll 16
      for (int i = 0; i < 4; ++i) {
        record[i / 2][q / 2 + i % 2] = low_half(out[i / 2][i % 2]);
        record[2 + i / 2][q / 2 + i % 2] = high_half(out[i / 2][i % 2]);
      }
    }
  } else {
#pragma GCC unroll 16
    for (int q = 0; q + 1 < n; q += 2) {
      const reg<double> a = reg<double>(x[q].v), b = reg<double>(x[q + 1].v);
      const reg<T> even = reg<T>(__builtin_shufflevector(a, b, 0, 4, 2, 6));
      const reg<T> odd = reg<T>(__builtin_shufflevector(a, b, 1, 5, 3, 7));
      record[0][q / 2] = low_half(even);
      record[1][q / 2] = low_half(odd);
      record[2][q / 2] = high_half(even);
      record[3][q / 2] = high_half(odd);
    }
  }
#pragma GCC unroll 16
  for (int i = 0; i < together; ++i) {
    if (i == count) break;
#pragma GCC unroll 16
    for (int r = 0; r < records; ++r) store(to + 2 * n * i + group<T> * r, record[i][r]);
    if constexpr (sizeof(T) == 4 && n % 2) store(to + 2 * n * (i + 1) - 2, reg<double>(x[n - 1].v)[i]);
  }
}

// Transforms of `radix` points: for each block and k < count, from elements order[block] + k * stride + t * stride *
// count. They are written one behind the other.
template <int radix, kpx_dir dir, class T, class Source>
void first_pass(Source src, int32_t stride, T *dst, int32_t count, int32_t blocks, const int32_t *order) {
  constexpr int together = 32 / (2 * sizeof(T));
  const int64_t distance = int64_t(stride) * count;
  for (int32_t b = 0; b < blocks; ++b) {
    for (int32_t k = 0; k < count; k += together) {
      const Source from = src + (order[b] + int64_t(k) * stride);
      const int left = std::min(count - k, together);
      if (sizeof(T) == 4 && radix % 2 && left == 1) { // last bits are those of half registers
        cpairs<reg<T, 2>> x[radix];
#pragma GCC unroll 16
        for (int t = 0; t < radix; ++t) x[t] = {one_at(from + t * distance)};
        transform<radix, dir>(x);
#pragma GCC unroll 16
        for (int t = 0; t < radix; ++t) store(dst + 2 * t, x[t].v);
      } else {
        int64_t at[together]; // lanes left over repeat the last transform
#pragma GCC unroll 16
        for (int i = 0; i < together; ++i) at[i] = int64_t(std::min(i, left - 1)) * stride;
        cpairs<reg<T>> x[radix];
#pragma GCC unroll 16
        for (int t = 0; t < radix; ++t) x[t] = {gather(from + t * distance, at)};
        transform<radix, dir>(x);
        put_transforms(dst, x, left);
      }
      dst += 2 * radix * left;
    }
  }
}

} // namespace zelk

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

#include "kpx/radix/tabled.h"
#include "kpx/radix/transform.h"
#include "simd/transpose.h"

namespace zelk {

// Columns in half a register.
template <class T> inline constexpr int group = kpx_limits<T>::group;
template <class T> using half_reg = reg<T, group<T>>;

// Stands for the distance of two records where there is one only, a group as wide as a register.
struct one_record {
  operator int64_t() const { return 0; }
};

// ---- where a pass writes: row by row, element by element ----

// In the working format, or interleaved in natural order, or as two arrays.
template <class T> struct work_output { T *to; };
template <class T> struct natural_output { T *to; };
template <class T> struct split_output { T *re, *im; };

// Columns e, e + 1 ... of a row. The second group of a full register goes `apart` numbers behind the first.
template <class T> ZELK_INLINE void put(work_output<T> out, int64_t e, int64_t apart, split<reg<T>> x) {
  store(out.to + 2 * e, low_halves(x.re, x.im));
  store(out.to + 2 * e + apart, high_halves(x.re, x.im));
}
template <class T> ZELK_INLINE void put(work_output<T> out, int64_t e, one_record, split<reg<T>> x) {
  store(out.to + 2 * e, x.re);
  store(out.to + 2 * e + lanes<reg<T>>, x.im);
}
template <class T> ZELK_INLINE void put(work_output<T> out, int64_t e, int64_t, split<half_reg<T>> x) {
  store(out.to + 2 * e, join(x.re, x.im));
}
template <class T, class V> ZELK_INLINE void put(work_output<T> out, int64_t e, int64_t apart, inum<V> x) {
  if (sizeof(V) < 32 || apart == group<T>) {
    store(out.to + 2 * e, x.v);
  } else {
    store(out.to + 2 * e, low_half(x.v));
    store(out.to + 2 * e + apart, high_half(x.v));
  }
}
template <class T, class V> ZELK_INLINE void put(natural_output<T> out, int64_t e, int64_t, split<V> x) {
  if constexpr (sizeof(V) == 32) {
    V a, b; // in each half, the pairs of its first and of its last columns
    if constexpr (lanes<V> == 4) {
      a = __builtin_shufflevector(x.re, x.im, 0, 4, 2, 6);
      b = __builtin_shufflevector(x.re, x.im, 1, 5, 3, 7);
    } else {
      a = __builtin_shufflevector(x.re, x.im, 0, 8, 1, 9, 4, 12, 5, 13);
      b = __builtin_shufflevector(x.re, x.im, 2, 10, 3, 11, 6, 14, 7, 15);
    }
    store(out.to + 2 * e, low_halves(a, b));
    store(out.to + 2 * e + lanes<V>, high_halves(a, b));
  } else {
    store(out.to + 2 * e, alternate(x.re, x.im));
  }
}
template <class T, class V> ZELK_INLINE void put(split_output<T> out, int64_t e, int64_t, split<V> x) {
  store(out.re + e, x.re);
  store(out.im + e, x.im);
}
template <class T, class V> ZELK_INLINE void put(split_output<T> out, int64_t e, int64_t, inum<V> x) {
  store(out.re + e, even_lanes(x.v));
  store(out.im + e, odd_lanes(x.v));
}

// ---- where it reads ----

template <class T> struct interleaved_source {
  const T *p;
  interleaved_source operator+(int64_t e) const { return {p + 2 * e}; }
};
template <class T> struct split_source {
  const T *re, *im;
  split_source operator+(int64_t e) const { return {re + e, im + e}; }
};

// Asks for `count` neighbours.
template <class T> ZELK_INLINE void fetch(const T *p, int64_t count) {
  for (int64_t i = 0; i < count - 1; i += 64 / sizeof(T)) _mm_prefetch(p + i, _MM_HINT_T0);
  _mm_prefetch(p + count - 1, _MM_HINT_T0);
}
template <class T> ZELK_INLINE void fetch(interleaved_source<T> src, int64_t count) { fetch(src.p, 2 * count); }
template <class T> ZELK_INLINE void fetch(split_source<T> src, int64_t count) {
  fetch(src.re, count);
  fetch(src.im, count);
}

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

// The columns that C holds, from one record or, `apart` numbers from each other, two.
template <class C> ZELK_INLINE C columns_at(const constant_of<C> *p, int64_t apart) {
  using T = constant_of<C>;
  using H = half_reg<T>;
  if constexpr (std::is_same_v<C, split<reg<T>>>) {
    const reg<T> a = load<reg<T>>(p), b = load<reg<T>>(p + apart);
    return {low_halves(a, b), high_halves(a, b)};
  } else if constexpr (std::is_same_v<C, split<H>>) {
    return {load<H>(p), load<H>(p + group<T>)};
  } else if constexpr (std::is_same_v<C, inum<reg<T>>>) {
    return {apart == group<T> ? load_once<reg<T>>(p) : join(load<H>(p), load<H>(p + apart))};
  } else {
    return {load_once<decltype(C::v)>(p)};
  }
}
template <class C> ZELK_INLINE C columns_at(const constant_of<C> *p, one_record) {
  return load_parts<reg<constant_of<C>>>(p);
}

// ---- the radix of a pass ----

// One with code of its own, or any odd one up to 149.
template <int n> struct fixed_radix {
  static constexpr int length = n, longest = n;
  static constexpr int twiddled_rows = n - 1; // row 0 isn't in the table
};
template <class T> struct any_radix {
  static constexpr int longest = 149;
  int length, twiddled_rows;
  root_table<T> roots;
  any_radix(int n, const void *direct_table) : length(n), twiddled_rows(n), roots(n, direct_table) {}
};

// Calls pass(radix) with one of the fixed ones, or with a table.
template <class T, int... fixed, class Pass>
static void with_radix(int32_t radix, const void *direct_table, const Pass &pass) {
  const bool found = ((radix == fixed && (pass(fixed_radix<fixed>()), true)) || ...);
  if (!found) pass(any_radix<T>(radix, direct_table));
}

// The transform of the rows that get(r) reads; put(r, y) takes the results. All are read before the first is put.
template <kpx_dir dir, int n, class Get, class Put>
ZELK_INLINE void transform_rows(fixed_radix<n>, const Get &get, const Put &put) {
  decltype(get(0)) x[n];
#pragma GCC unroll 16
  for (int r = 0; r < n; ++r) x[r] = get(r);
  transform<n, dir>(x);
#pragma GCC unroll 16
  for (int r = 0; r < n; ++r) put(r, x[r]);
}
template <kpx_dir dir, class T, class Get, class Put>
ZELK_INLINE void transform_rows(const any_radix<T> &radix, const Get &get, const Put &put) {
  halves<decltype(packed(get(0)))> work[root_table<T>::most_pairs];
  transform_tabled_complex<dir>(radix.roots, work, get, put);
}

// ---- twiddled passes ----

// The product with a twiddle. One of the two products in each part is rounded, the other fused; which one is part of
// the contract in single precision, as the order of chains is. Radices without code of their own round both, and so do
// forward pairs in single precision. `joined`: see kpx_dft_pass.
template <class Radix, kpx_dir dir, bool joined, class V> ZELK_INLINE split<V> pass_twiddle(split<V> w, split<V> a) {
  constexpr int n = Radix::longest;
  constexpr bool round_real =
      (shape_of<split<V>> == narrow_parts && n != 5) || (n == 7 && joined && dir == kpx_dir::fwd);
  if constexpr (std::is_same_v<Radix, any_radix<lane_type<V>>>)
    return dir == kpx_dir::fwd ? split<V>{a.re * w.re - a.im * w.im, a.im * w.re + a.re * w.im}
                               : split<V>{a.re * w.re + a.im * w.im, a.im * w.re - a.re * w.im};
  else if constexpr (!round_real)
    return twiddle<dir>(w, a);
  else if constexpr (dir == kpx_dir::fwd)
    return {fma(w.re, a.re, -(w.im * a.im)), fma(w.im, a.re, w.re * a.im)};
  else
    return {fma(w.im, a.im, w.re * a.re), fma(w.re, a.im, -(w.im * a.re))};
}
template <class Radix, kpx_dir dir, bool joined, class V> ZELK_INLINE inum<V> pass_twiddle(inum<V> w, inum<V> a) {
  constexpr bool single = sizeof(lane_type<V>) == 4;
  constexpr bool plain = std::is_same_v<Radix, any_radix<lane_type<V>>> || (single && dir == kpx_dir::fwd);
  const V across = swap_pairs(a.v) * imaginary_parts(w.v);
  if constexpr (plain && dir == kpx_dir::fwd)
    return {add_alternating(V(a.v * real_parts(w.v)), across)};
  else if constexpr (plain)
    return {a.v * real_parts(w.v) + negate_imaginary(across)};
  else if constexpr (single && (joined || sizeof(V) < 32))
    return {fma(turn<kpx_dir::fwd>(a).v, imaginary_parts(w.v), a.v * real_parts(w.v))};
  else
    return twiddle<dir>(w, a);
}

template <class T, class Out> struct pass_data {
  const T *src;
  Out out;
  int64_t m;
  const T *twiddles;
};

// The butterfly of as many columns as C holds, from column j of the block that begins at element `at`. Full registers
// take one record, or two that are `apart` numbers from each other, of the data and of the twiddles. All inputs are
// read before the first output is written: a pass may work in place. Column 0 of an odd number isn't twiddled.
template <kpx_dir dir, class C, bool joined = false, bool twiddled = true, class Radix, class T, class Out,
          class Apart = int64_t>
ZELK_INLINE void butterfly_columns(const Radix &radix, const pass_data<T, Out> &pass, int64_t at, int64_t j,
                                   Apart apart = {}, Apart twiddles_apart = {}) {
  constexpr bool fixed = !std::is_same_v<Radix, any_radix<T>>;
  constexpr bool parts = shape_of<C> == wide_parts || shape_of<C> == narrow_parts;
  constexpr int half = parts ? 2 * group<T> : fixed ? group<T> : 2;
  constexpr int record = std::is_same_v<Apart, one_record> ? 2 * half : half;
  const T *twiddles = pass.twiddles + j * 2 * radix.twiddled_rows;
  const auto twiddle_at = ZELK_EACH(int r) {
    if constexpr (fixed || parts || !twiddled) {
      return columns_at<C>(twiddles + (r - fixed) * record, twiddles_apart);
    } else { // the table has column after column
      const interleaved_source<T> row{twiddles + r * record};
      const int64_t n = radix.length, columns[] = {0, n, 2 * n, 3 * n};
      if constexpr (sizeof(C) == 32)
        return C{gather(row, columns)};
      else
        return C{join(one_at(row), one_at(row + n))};
    }
  };
  const auto get = ZELK_EACH(int r) {
    const C x = columns_at<C>(pass.src + 2 * (at + j + r * pass.m), apart);
    if constexpr (twiddled)
      return r > 0 ? pass_twiddle<Radix, dir, joined>(twiddle_at(r), x) : x;
    else
      return x;
  };
  const auto give = ZELK_EACH(int r, C y) { put(pass.out, at + j + r * pass.m, apart, y); };
  transform_rows<dir>(radix, get, give);
}

// `blocks` blocks of m columns, all with the same twiddles.
template <kpx_dir dir, class Radix, class T, class Out> void kpx_dft_pass(const Radix &radix, const T *src, Out out,
                                                                          int64_t m, int32_t blocks, const T *twiddles,
                                                                          kpx_line &next = kpx_next) {
  using full = split<reg<T>>;
  using full_pairs = inum<reg<T>>;
  constexpr int g = group<T>;
  constexpr int n = Radix::longest;
  constexpr bool single = sizeof(T) == 4, in_work = std::is_same_v<Out, work_output<T>>;
  // What fills half a register goes together with that of the next block. Not where the last bits would differ.
  constexpr bool join_groups = in_work && (!single || (n != 3 && n != 13));
  constexpr bool join_pairs = in_work && (!single || n == 3 || n == 11);
  const int column = 2 * radix.twiddled_rows; // a column's numbers in the table
  const int64_t size = radix.length * m;
  const pass_data<T, Out> pass{src, out, m, twiddles};
  const auto for_two_blocks = ZELK_EACH(const auto &f) {
    for (int32_t b = 0; b < blocks; b += 2) f(b * size, b + 1 < blocks ? 2 * size : 0); // the last one with itself
  };
  if (join_groups && m == g) {
    for_two_blocks(
        ZELK_EACH(int64_t at, int64_t apart) { butterfly_columns<dir, full, true>(radix, pass, at, 0, apart); });
    return;
  }
  if (kpx_group<T>(m) == 2 * g) {
    for (int64_t at = 0; at < blocks * size; at += size) {
      for (int64_t j = 0; j < m; j += 2 * g) {
        next.ask((radix.length + 3) / 4);
        butterfly_columns<dir, full>(radix, pass, at, j, one_record());
      }
    }
    return;
  }
  const bool grouped = kpx_grouped<T>(m), joined = join_pairs && !grouped && blocks > 1;
  for (int64_t at = 0; at < blocks * size; at += size) {
    next.ask(int(size * sizeof(T) / 128 + 1)); // a quarter of what the block moves
    int64_t j = 0;
    if (grouped) {
      for (; m - j >= 2 * g; j += 2 * g) butterfly_columns<dir, full>(radix, pass, at, j, 2 * g, g * column);
      if (j < m) butterfly_columns<dir, split<half_reg<T>>>(radix, pass, at, j);
    } else if constexpr (!std::is_same_v<Out, natural_output<T>>) {
      if (m % 2 && (single || !joined)) butterfly_columns<dir, inum<reg<T, 2>>, false, false>(radix, pass, at, 0);
      for (j = m % 2; m - j >= g; j += g) butterfly_columns<dir, full_pairs>(radix, pass, at, j, g, g / 2 * column);
      if constexpr (single) {
        if (j < m && !joined) butterfly_columns<dir, inum<half_reg<T>>>(radix, pass, at, j);
      }
    }
  }
  if constexpr (join_pairs) {
    if (joined && (single ? m & 2 : m % 2)) { // the last two columns, or column 0
      for_two_blocks(ZELK_EACH(int64_t at, int64_t apart) {
        butterfly_columns<dir, full_pairs, true, single>(radix, pass, at, single ? m - 2 : 0, apart);
      });
    }
  }
}

// ---- first passes ----

// Output q of several transforms of n points, one behind the other: lane i goes to transform place(i).
template <class T, class Place> ZELK_INLINE void put_lanes(int n, T *to, const Place &place, int q, inum<reg<T>> x) {
#pragma GCC unroll 4
  for (int i = 0; i < 32 / int(2 * sizeof(T)); ++i) {
    if constexpr (sizeof(T) == 8)
      store(to + 2 * (n * place(i) + q), i ? high_half(x.v) : low_half(x.v));
    else
      store(to + 2 * (n * place(i) + q), reg<double>(x.v)[i]);
  }
}

// All outputs, in the working format of n. Those that the next pass reads in one register are stored together: a load
// that meets two stores waits for both.
template <int n, class T, class Place>
ZELK_INLINE void put_transforms(fixed_radix<n>, T *to, const Place &place, const inum<reg<T>> (&x)[n]) {
  constexpr int together = 32 / (2 * sizeof(T)); // transforms, and numbers in a register
  constexpr int first = n % 2;                   // column 0 of an odd radix stands alone
  const auto put = ZELK_EACH(int i, int q, auto v) { store(to + 2 * (n * place(i) + q), v); };
  const auto column = ZELK_EACH(int q) { return reg<double>(x[q].v); };
  if constexpr (kpx_group<T>(n) == 2 * group<T>) {
    constexpr int width = lanes<reg<T>>;
#pragma GCC unroll 4
    for (int q = 0; q < n; q += width) {
      reg<T> parts[width];
#pragma GCC unroll 8
      for (int i = 0; i < width; ++i) parts[i] = x[q + i].v;
      transpose(parts);
#pragma GCC unroll 8
      for (int i = 0; i < width; ++i) put(i / 2, q + i % 2 * (width / 2), parts[i]);
    }
    return;
  }
  if constexpr (first) put_lanes(n, to, place, 0, x[0]);
#pragma GCC unroll 16
  for (int q = first; q + together <= n; q += together) {
    if constexpr (sizeof(T) == 8) {
      reg<T> a = x[q].v, b = x[q + 1].v;
      if constexpr (kpx_grouped<T>(n)) { // real parts first, then imaginary parts
        const split<reg<T>> parts{__builtin_shufflevector(a, b, 0, 4, 2, 6), __builtin_shufflevector(a, b, 1, 5, 3, 7)};
        a = parts.re, b = parts.im;
      }
      put(0, q, low_halves(a, b));
      put(1, q, high_halves(a, b));
    } else if constexpr (kpx_grouped<T>(n)) {
      const auto evens = [](reg<T> a, reg<T> b) { return __builtin_shufflevector(a, b, 0, 2, 8, 10, 4, 6, 12, 14); };
      const auto odds = [](reg<T> a, reg<T> b) { return __builtin_shufflevector(a, b, 1, 3, 9, 11, 5, 7, 13, 15); };
      const reg<T> re[2] = {evens(x[q].v, x[q + 1].v), evens(x[q + 2].v, x[q + 3].v)};
      const reg<T> im[2] = {odds(x[q].v, x[q + 1].v), odds(x[q + 2].v, x[q + 3].v)};
      const reg<T> even_re = evens(re[0], re[1]), even_im = evens(im[0], im[1]);
      const reg<T> odd_re = odds(re[0], re[1]), odd_im = odds(im[0], im[1]);
      put(0, q, low_halves(even_re, even_im));
      put(1, q, low_halves(odd_re, odd_im));
      put(2, q, high_halves(even_re, even_im));
      put(3, q, high_halves(odd_re, odd_im));
    } else {
      reg<double> rows[4] = {column(q), column(q + 1), column(q + 2), column(q + 3)};
      transpose(rows);
#pragma GCC unroll 4
      for (int i = 0; i < 4; ++i) put(i, q, rows[i]);
    }
  }
  if constexpr (sizeof(T) == 4 && n % 4 / 2) { // two columns are left
    const reg<double> a = column(n - 2), b = column(n - 1);
    const reg<double> even = __builtin_shufflevector(a, b, 0, 4, 2, 6), odd = __builtin_shufflevector(a, b, 1, 5, 3, 7);
    put(0, n - 2, low_half(even));
    put(1, n - 2, low_half(odd));
    put(2, n - 2, high_half(even));
    put(3, n - 2, high_half(odd));
  }
}

// Transforms in a full register.
template <class T> inline constexpr int transforms_abreast = 32 / (2 * sizeof(T));
// Where a block ends with a single transform, that one may have the last bits of half registers. Otherwise registers
// are filled across the blocks.
template <class T, class Radix> constexpr bool ends_alone(int32_t count) {
  return sizeof(T) == 4 && !std::is_same_v<Radix, any_radix<T>> && Radix::longest % 2 &&
         count % transforms_abreast<T> == 1;
}

// As many transforms as a register takes, or the `left` that are left, of the elements at[i] + t * distance. They are
// written one behind the other. Lanes left over repeat the last one.
template <kpx_dir dir, class Radix, class T, class Source> ZELK_INLINE void
first_transforms(const Radix &radix, Source src, const int64_t *at, int64_t distance, T *dst, int left, bool alone) {
  const auto get = ZELK_EACH(int t) { return inum<reg<T>>{gather(src + t * distance, at)}; };
  const auto in_order = [](int i) { return i; };
  const auto repeated = [=](int i) { return std::min(i, left - 1); };
  if constexpr (std::is_same_v<Radix, any_radix<T>>) {
    transform_rows<dir>(
        radix, get, ZELK_EACH(int q, inum<reg<T>> y) { put_lanes(radix.length, dst, repeated, q, y); });
  } else if (alone) {
    transform_rows<dir>(
        radix, [&](int t) { return inum<reg<T, 2>>{one_at(src + (at[0] + t * distance))}; },
        [&](int q, inum<reg<T, 2>> y) { store(dst + 2 * q, y.v); });
  } else {
    inum<reg<T>> x[Radix::longest];
    transform_rows<dir>(radix, get, [&](int q, inum<reg<T>> y) { x[q] = y; });
    if (left == transforms_abreast<T>)
      put_transforms(radix, dst, in_order, x);
    else
      put_transforms(radix, dst, repeated, x);
  }
}

// Transforms of `radix` points: for each block and k < count, from elements order[block] + k * stride + t * stride *
// count. They are written one behind the other.
template <kpx_dir dir, class Radix, class T, class Source>
void kpx_dft_first_pass(const Radix &radix, Source src, int32_t stride, T *dst, int32_t count, int32_t blocks,
                        const int32_t *order) {
  constexpr int together = transforms_abreast<T>;
  const bool lone = ends_alone<T, Radix>(count);
  const int64_t distance = int64_t(stride) * count, all = int64_t(blocks) * count;
  int32_t block = 0, k = 0;
  for (int64_t done = 0; done < all;) {
    const int left = std::min<int64_t>((lone ? count - k : all - done), together);
    int64_t at[together];
#pragma GCC unroll 4
    for (int i = 0; i < together; ++i) {
      at[i] = order[block] + int64_t(k) * stride;
      if (i + 1 < left && ++k == count) k = 0, ++block;
    }
    if (++k == count) k = 0, ++block;
    first_transforms<dir>(radix, src, at, distance, dst, left, lone && left == 1);
    dst += 2 * radix.length * left;
    done += left;
  }
}

} // namespace zelk

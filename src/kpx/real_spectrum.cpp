/*
 * Converts between the transform Z of m complex numbers and the spectrum of the real signal behind
 * them, and moves spectra from one layout to another. Both conversions run through walk_pairs,
 * which loads number k and its mirror m - k, gets the twiddle for k from one of three table forms,
 * lets a step function combine the three and stores both results. The two real ends of the
 * spectrum share number 0 and are handled apart by kpx_real_post and kpx_real_pre. Each pair is
 * loaded whole before it is stored, so the conversions can work in place.
 */
#include "kpx/real_spectrum.h"

#include <cstring>

#include "kpx/fft_passes.h"

namespace zelk {

// ---- neighbours from the front and their mirror images from the back, lane by lane ----

// The order of a register's complex numbers reversed.
template <class V> static ZELK_INLINE V reverse_numbers(V v) {
  // With 8 lanes, i = 0, 1, 2, 3 pick lanes 6, 7, 4, 5: the numbers swap places, but each keeps
  // its real part before its imaginary part.
  return pick_lanes<lanes<V>, [](int i) { return lanes<V> - 2 - i / 2 * 2 + i % 2; }>(v, v);
}

template <class V> static ZELK_INLINE split<V> load_front(const lane_type<V> *p) {
  if constexpr (lanes<V> == 1)
    return {load<V>(p), load<V>(p + 1)};
  else
    return load_apart<V>(p);
}
template <class V> static ZELK_INLINE void store_front(lane_type<V> *p, split<V> x) {
  if constexpr (lanes<V> == 1) {
    store(p, x.re);
    store(p + 1, x.im);
  } else {
    store(p, alternate_low(x.re, x.im));
    store(p + lanes<V>, alternate_high(x.re, x.im));
  }
}

// p: the last of the numbers, which comes to the first lane.
template <class V> static ZELK_INLINE split<V> load_back(const lane_type<V> *p) {
  if constexpr (lanes<V> == 1)
    return load_front<V>(p);
  else
    return apart(reverse_numbers(load<V>(p + 2 - lanes<V>)), reverse_numbers(load<V>(p + 2 - 2 * lanes<V>)));
}
template <class V> static ZELK_INLINE void store_back(lane_type<V> *p, split<V> x) {
  if constexpr (lanes<V> == 1) {
    store_front(p, x);
  } else {
    store(p + 2 - lanes<V>, reverse_numbers(alternate_low(x.re, x.im)));
    store(p + 2 - 2 * lanes<V>, reverse_numbers(alternate_high(x.re, x.im)));
  }
}

// The table's entries k, k + 1 ... in the same order of lanes.
template <class V, kpx_real_table form> static ZELK_INLINE split<V> entries(const lane_type<V> *table, int64_t k) {
  using T = lane_type<V>;
  // Entries count from k = 1, their places from 0. Registers need k - 1 to be a multiple of their
  // lanes, or they would split a group of two entries.
  --k;
  if constexpr (lanes<V> == 1) {
    // A double entry k = 4 has its parts at 5 and 7. A float entry k = 4 has them at 6 and 7 in
    // order, or at 4 and 5 when exchanged.
    const int64_t at = sizeof(T) == 8 ? k / 2 * 4 + k % 2 : 2 * (form == kpx_real_table::in_order ? k : k ^ 1);
    return {table[at], table[at + (sizeof(T) == 8 ? 2 : 1)]};
  } else if constexpr (lanes<V> == 4) {
    V a = load<V>(table + 2 * k), b = load<V>(table + 2 * k + 4);
    const V even = real_parts(a, b), odd = imaginary_parts(a, b);
    return {low_halves(even, odd), high_halves(even, odd)};
  } else if constexpr (form == kpx_real_table::in_order) {
    return load_apart<V>(table + 2 * k);
  } else {
    // Counted from 0, a holds entries 1, 0, 3, 2 and b holds 5, 4, 7, 6. The shuffles undo the
    // exchange and leave the lanes as 0, 1, 4, 5, 2, 3, 6, 7.
    V a = load<V>(table + 2 * k), b = load<V>(table + 2 * k + 8);
    return {__builtin_shufflevector(a, b, 2, 0, 10, 8, 6, 4, 14, 12),
            __builtin_shufflevector(a, b, 3, 1, 11, 9, 7, 5, 15, 13)};
  }
}

template <class V, kpx_real_table form, bool forward>
static ZELK_INLINE split<V> turn_of(const lane_type<V> *table, int64_t k) {
  if constexpr (form != kpx_real_table::two_levels) {
    return entries<V, form>(table, k);
  } else {
    // For doubles, k = 1000 takes coarse entry 1, which stands for 512, and fine entry 488. A
    // register uses a single coarse entry, so its k must not cross a multiple of `fine`; shares
    // that begin one past a multiple of kpx_real_block see to that.
    constexpr int64_t fine = kpx_fine_entries<lane_type<V>>;
    const lane_type<V> *coarse = table + 2 * (fine + (k - 1) / fine);
    split<V> w = twiddle<kpx_dir::fwd>(split<V>{broadcast<V>(coarse[0]), broadcast<V>(coarse[1])},
                                       entries<V, form>(table, (k - 1) % fine + 1));
    // The stored entries are plain (cos, -sin), as the inverse wants them. The forward step
    // expects cos / 2 and 1/2 - sin / 2, made here.
    if (!forward) return w;
    const V half = broadcast<V>(0.5);
    return {half * w.re, fma(half, w.im, half)};
  }
}

// Half open: end itself is not visited, and first == end is an empty range.
struct pair_range {
  int64_t first, end;
};

// Calls step with every k of the range and m - k, whole registers first. In the middle both may meet in one number.
template <class T, kpx_real_table form, bool forward, class Step>
static void walk_pairs(const T *src, T *dst, int64_t m, const T *table, pair_range range, const Step &step) {
  auto at = [&](auto v, int64_t k) {
    using V = decltype(v);
    // Both sides are loaded before either is stored. When k = m - k, the second store overwrites
    // the first with the result for the same number.
    split<V> front = load_front<V>(src + 2 * k), back = load_back<V>(src + 2 * (m - k));
    step(front, back, turn_of<V, form, forward>(table, k));
    store_front(dst + 2 * k, front);
    store_back(dst + 2 * (m - k), back);
  };
  int64_t k = range.first;
  for (; k + lanes<reg<T>> <= range.end; k += lanes<reg<T>>) at(reg<T>{}, k);
  for (; k < range.end; ++k) at(T{}, k);
}

template <class T, bool forward, class Step> static void
walk_pairs(const T *src, T *dst, int64_t m, const T *table, kpx_real_table form, pair_range range, const Step &step) {
  if (form == kpx_real_table::in_order)
    walk_pairs<T, kpx_real_table::in_order, forward>(src, dst, m, table, range, step);
  else if (form == kpx_real_table::exchanged)
    walk_pairs<T, kpx_real_table::exchanged, forward>(src, dst, m, table, range, step);
  else
    walk_pairs<T, kpx_real_table::two_levels, forward>(src, dst, m, table, range, step);
}

template <class T>
void kpx_real_post_pairs(T *data, int64_t m, const T *table, kpx_real_table form, int64_t first, int64_t end) {
  walk_pairs<T, true>(data, data, m, table, form, {first, end}, [](auto &front, auto &back, auto w) {
    // The halves inside w spare a separate halving: back.re + g is half the sum of the real parts
    // plus half of s cos - a sin. For k = m/2, w is 0 up to rounding, so the number just becomes
    // its conjugate. The new back is computed before front is overwritten, as it needs the old
    // one.
    auto a = front.re - back.re, s = front.im + back.im;
    auto g = fma(a, w.im, s * w.re), h = fma(s, w.im, -(a * w.re));
    auto back_re = front.re - g, back_im = h - front.im;
    front = {back.re + g, h - back.im};
    back = {back_re, back_im};
  });
}

template <class T> void kpx_real_post(T *data, int64_t m, const T *table, kpx_real_table form) {
  auto *ends = anywhere(data);
  const T re = ends[0], im = ends[1];
  // Z_0 = 3 + 1i gives X_0 = 4 and X_m = 2. Both are real, so they fit in the place of one complex
  // number.
  ends[0] = re + im;
  ends[1] = re - im;
  kpx_real_post_pairs(data, m, table, form, 1, m / 2 + 1);
}

template <class T> void kpx_real_pre_pairs(const T *src, T *dst, int64_t m, const T *table, kpx_real_table form,
                                           int64_t first, int64_t end) {
  // Nothing is halved here, so the results are twice Z. The sums p and t carry the even part, u
  // and v the odd part turned by the twiddle, whose sign differs between k and m - k.
  walk_pairs<T, false>(src, dst, m, table, form, {first, end}, [](auto &front, auto &back, auto w) {
    auto p = front.re + back.re, t = front.im - back.im;
    auto a = front.re - back.re, s = front.im + back.im;
    auto u = fma(a, w.im, -(w.re * s)), v = fma(a, w.re, w.im * s);
    front = {p + u, t + v};
    back = {p - u, v - t};
  });
}

template <class T>
void kpx_real_pre(const T *src, T *dst, int64_t m, const T *table, kpx_real_table form, kpx_spectrum from) {
  // X_m sits at index 2m in the half layout and at 1 in the paired one. Both ends are read before
  // dst[0] and dst[1] are written, which may be the same places.
  const T first = anywhere(src)[0], last = anywhere(src)[from == kpx_spectrum::half ? 2 * m : 1];
  kpx_real_pre_pairs(src, dst, m, table, form, 1, m / 2 + 1);
  // X_0 = 4 and X_m = 2 give 6 and 2, twice the Z_0 = 3 + 1i they came from.
  anywhere(dst)[0] = first + last;
  anywhere(dst)[1] = first - last;
}

// ---- layouts ----

template <class T> T *kpx_half_to_paired(const T *src, T *dst, int64_t n) {
  const T first = anywhere(src)[0], last = anywhere(src)[n];
  anywhere(dst)[0] = first;
  // An odd n has no real last term, so everything after X_0 moves down by one over the zero
  // imaginary part: for n = 5, six numbers become five. An even n puts its last term into that
  // gap, and the others keep their places.
  if (n % 2) {
    std::memmove(dst + 1, src + 2, (n - 1) * sizeof(T));
  } else {
    std::memmove(dst + 2, src + 2, (n - 2) * sizeof(T));
    anywhere(dst)[1] = last;
  }
  return dst;
}

// The half layout needs room for n + 1 numbers if n is odd and n + 2 if it is even. Cases not
// listed change nothing: for odd n the packed and the paired layout are the same.
template <class T> void kpx_paired_to(kpx_spectrum to, T *data, int64_t n) {
  auto *x = anywhere(data);
  if (to == kpx_spectrum::half && n % 2) {
    std::memmove(data + 2, data + 1, (n - 1) * sizeof(T));
    x[1] = 0;
  } else if (to == kpx_spectrum::half) {
    x[n] = x[1];
    x[n + 1] = 0;
    x[1] = 0;
  } else if (to == kpx_spectrum::packed && n % 2 == 0) {
    // Saved first, because the move down by one overwrites x[1]. For n = 4, X_0 X_2 Re X_1 Im X_1
    // becomes X_0 Re X_1 Im X_1 X_2.
    const T last = x[1];
    std::memmove(data + 1, data + 2, (n - 2) * sizeof(T));
    x[n - 1] = last;
  }
}

// The templates are defined in this source file, so other files can link only to the types
// instantiated here.
#define SPECTRA(T)                                                                                                     \
  template void kpx_real_post(T *, int64_t, const T *, kpx_real_table);                                                \
  template void kpx_real_post_pairs(T *, int64_t, const T *, kpx_real_table, int64_t, int64_t);                        \
  template void kpx_real_pre_pairs(const T *, T *, int64_t, const T *, kpx_real_table, int64_t, int64_t);              \
  template void kpx_real_pre(const T *, T *, int64_t, const T *, kpx_real_table, kpx_spectrum);                        \
  template T *kpx_half_to_paired(const T *, T *, int64_t);                                                             \
  template void kpx_paired_to(kpx_spectrum, T *, int64_t);
SPECTRA(float)
SPECTRA(double)

} // namespace zelk

// Vector registers over float and double, and the few operations that kernels are written in.
//
// reg<T> is a full 256-bit register, reg<T, n> a narrower one. They add, subtract, multiply and compare with the
// plain operators, each result rounded; fma() rounds once. A template that takes any of these types also takes the
// scalar T, so that one formula serves the vector loop and its last elements with the same bits.
// Complex elements lie in registers as they do in memory: real and imaginary parts alternate.
#pragma once

#include <immintrin.h>

#include <bit>
#include <cstdint>
#include <cstring>
#include <utility>

#include "simd/element.h"

#define ZELK_INLINE inline __attribute__((always_inline))

namespace zelk {

namespace detail {
template <class T, int n> struct register_of { typedef T type __attribute__((vector_size(n * sizeof(T)))); };
template <class T> struct register_of<T, 1> { using type = T; };

template <class V> struct register_traits {
  using real = std::remove_cvref_t<decltype(std::declval<V>()[0])>;
  static constexpr int lanes = sizeof(V) / sizeof(real);
};
template <> struct register_traits<float> {
  using real = float;
  static constexpr int lanes = 1;
};
template <> struct register_traits<double> {
  using real = double;
  static constexpr int lanes = 1;
};
template <> struct register_traits<long double> {
  using real = long double;
  static constexpr int lanes = 1;
};
} // namespace detail

template <class T, int n = 32 / sizeof(T)> using reg = typename detail::register_of<T, n>::type;

// Numbers a full register holds. Those made of several, such as split<T>, fill as many registers.
template <class T> inline constexpr int full_lanes = 32 / sizeof(T);

template <class V> using lane_type = typename detail::register_traits<V>::real;
template <class V> inline constexpr int lanes = detail::register_traits<V>::lanes;

// A whole number as wide as a lane, for each lane of V: its bits, or what a comparison gives.
template <class V> using words_of = reg<std::conditional_t<sizeof(lane_type<V>) == 8, int64_t, int32_t>, lanes<V>>;

// ---- memory: any address ----

template <class V> ZELK_INLINE V load(const void *p) {
  V v;
  std::memcpy(&v, p, sizeof v);
  return v;
}

template <class V> ZELK_INLINE void store(void *p, V v) { std::memcpy(p, &v, sizeof v); }

// Past the caches, to an aligned place, for a full register. _mm_sfence() follows the last one: other threads may read
// the data as soon as the caller says so.
template <class V> ZELK_INLINE void stream(void *p, V v) { _mm256_stream_si256(static_cast<__m256i *>(p), __m256i(v)); }

namespace detail {
// The window that starts at entry 8 - n has its first n words set.
alignas(64) inline constexpr int32_t mask_words[16] = {-1, -1, -1, -1, -1, -1, -1, -1, 0, 0, 0, 0, 0, 0, 0, 0};
} // namespace detail

// Words set for the first `count` lanes of a full register over T.
template <class T> ZELK_INLINE __m256i lane_mask(int64_t count) {
  return load<__m256i>(detail::mask_words + 8 - count * (sizeof(T) / 4));
}

// The first `count` lanes from memory, zeros in the others. Nothing behind them is read.
template <class V> ZELK_INLINE V load_part(const void *p, int64_t count) {
  if constexpr (sizeof(V) == 32 && sizeof(lane_type<V>) == 8) {
    return V(_mm256_maskload_pd(static_cast<const double *>(p), lane_mask<double>(count)));
  } else if constexpr (sizeof(V) == 32) {
    return V(_mm256_maskload_ps(static_cast<const float *>(p), lane_mask<float>(count)));
  } else if constexpr (lanes<V> == 4) {
    return V(_mm_maskload_ps(static_cast<const float *>(p), _mm256_castsi256_si128(lane_mask<float>(count))));
  } else {
    V v{};
    std::memcpy(&v, p, count * sizeof(lane_type<V>));
    return v;
  }
}

// Stores the first `count` lanes, fewer than all, and touches nothing behind them. In halving pieces: masked stores
// are slow on many processors.
template <class V> ZELK_INLINE void store_part(void *p, V v, int64_t count) {
  using T = lane_type<V>;
  T *to = static_cast<T *>(p);
  if constexpr (lanes<V> == 8) {
    reg<T, 4> low = __builtin_shufflevector(v, v, 0, 1, 2, 3);
    if (count & 4) {
      store(to, low);
      to += 4;
      low = __builtin_shufflevector(v, v, 4, 5, 6, 7);
    }
    store_part(to, low, count & 3);
  } else if constexpr (lanes<V> == 4) {
    reg<T, 2> low = __builtin_shufflevector(v, v, 0, 1);
    if (count & 2) {
      store(to, low);
      to += 2;
      low = __builtin_shufflevector(v, v, 2, 3);
    }
    if (count & 1) store(to, T(low[0]));
  } else if constexpr (lanes<V> == 2) {
    if (count & 1) store(to, T(v[0]));
  }
}

// Lanes converted to V's type.
template <class V, class From> ZELK_INLINE V convert(From v) {
  if constexpr (sizeof(V) == 32 && lanes<V> == 4 && std::is_same_v<lane_type<From>, float>)
    return V(_mm256_cvtps_pd(__m128(v))); // the compiler would take it in two halves
  else
    return __builtin_convertvector(v, V);
}

// As many elements of T as V has lanes, converted to V's type.
template <class V, class T> ZELK_INLINE V load_as(const T *p) {
  if constexpr (std::is_same_v<T, lane_type<V>>)
    return load<V>(p);
  else if constexpr (lanes<V> == 1)
    return V(load<T>(p));
  else
    return convert<V>(load<reg<T, lanes<V>>>(p));
}
template <class V, class T> ZELK_INLINE V load_part_as(const T *p, int64_t count) {
  if constexpr (std::is_same_v<T, lane_type<V>>)
    return load_part<V>(p, count);
  else
    return convert<V>(load_part<reg<T, lanes<V>>>(p, count));
}

// ---- lanes ----

template <class V> ZELK_INLINE V broadcast(lane_type<V> x) {
  if constexpr (lanes<V> == 1) {
    return x;
  } else {
    return x - V{};
  }
}

namespace detail {
template <auto pick, class V, int... lane> ZELK_INLINE auto pick_lanes(V a, V b, std::integer_sequence<int, lane...>) {
  if constexpr (lanes<V> == 1)
    return reg<V, 2>{a, b};
  else if constexpr (sizeof...(lane) == 1)
    return a[pick(0)];
  else
    return __builtin_shufflevector(a, b, pick(lane)...);
}
} // namespace detail

// n lanes out of a and b, whose lanes are counted on from those of a: the i-th is lane pick(i).
template <int n, auto pick, class V> ZELK_INLINE auto pick_lanes(V a, V b) {
  return detail::pick_lanes<pick>(a, b, std::make_integer_sequence<int, n>{});
}

// The real parts of x with the imaginary parts of y.
template <class V> ZELK_INLINE V combine_parts(V x, V y) {
  constexpr int w = lanes<V>;
  return pick_lanes<w, [](int i) { return i % 2 ? w + i : i; }>(x, y);
}

// a, b, a, b ...: one complex constant for every element of a register.
template <class V> ZELK_INLINE V broadcast_pair(lane_type<V> a, lane_type<V> b) {
  if constexpr (lanes<V> == 2)
    return V{a, b};
  else
    return combine_parts(broadcast<V>(a), broadcast<V>(b));
}

template <class V> ZELK_INLINE auto low_half(V v) {
  return pick_lanes<lanes<V> / 2, [](int i) { return i; }>(v, v);
}
template <class V> ZELK_INLINE auto high_half(V v) {
  constexpr int half = lanes<V> / 2;
  return pick_lanes<half, [](int i) { return half + i; }>(v, v);
}

// One register of two halves.
template <class V> ZELK_INLINE auto join(V low, V high) {
  return pick_lanes<2 * lanes<V>, [](int i) { return i; }>(low, high);
}

// The first halves of two full registers, and their second halves, in one register.
template <class V> ZELK_INLINE V low_halves(V a, V b) {
  if constexpr (lanes<V> == 8)
    return __builtin_shufflevector(a, b, 0, 1, 2, 3, 8, 9, 10, 11);
  else
    return __builtin_shufflevector(a, b, 0, 1, 4, 5);
}
template <class V> ZELK_INLINE V high_halves(V a, V b) {
  if constexpr (lanes<V> == 8)
    return __builtin_shufflevector(a, b, 4, 5, 6, 7, 12, 13, 14, 15);
  else
    return __builtin_shufflevector(a, b, 2, 3, 6, 7);
}

// a[0], b[0], a[1], b[1] ...: a register twice as long.
template <class V> ZELK_INLINE auto alternate(V a, V b) {
  constexpr int w = lanes<V>;
  return pick_lanes<2 * w, [](int i) { return i % 2 * w + i / 2; }>(a, b);
}

// The same from two full registers: the first lanes of every half of 16 bytes alternate, or the last ones.
template <class V> ZELK_INLINE V alternate_low(V a, V b) {
  constexpr int w = lanes<V>, half = w * 16 / (sizeof(V) < 16 ? 16 : sizeof(V));
  return pick_lanes<w, [](int i) { return i % 2 * w + i / half * half + i % half / 2; }>(a, b);
}
template <class V> ZELK_INLINE V alternate_high(V a, V b) {
  constexpr int w = lanes<V>, half = w * 16 / (sizeof(V) < 16 ? 16 : sizeof(V));
  return pick_lanes<w, [](int i) { return i % 2 * w + i / half * half + i % half / 2 + half / 2; }>(a, b);
}

// Every second lane, from the first or from the second on.
template <class V> ZELK_INLINE auto even_lanes(V v) {
  return pick_lanes<lanes<V> / 2, [](int i) { return 2 * i; }>(v, v);
}
template <class V> ZELK_INLINE auto odd_lanes(V v) {
  return pick_lanes<lanes<V> / 2, [](int i) { return 2 * i + 1; }>(v, v);
}

// (im, re) for every (re, im).
template <class V> ZELK_INLINE V swap_pairs(V v) {
  return pick_lanes<lanes<V>, [](int i) { return i ^ 1; }>(v, v);
}

// (re, re) for every (re, im), and (im, im).
template <class V> ZELK_INLINE V real_parts(V v) {
  return pick_lanes<lanes<V>, [](int i) { return i & ~1; }>(v, v);
}
template <class V> ZELK_INLINE V imaginary_parts(V v) {
  return pick_lanes<lanes<V>, [](int i) { return i | 1; }>(v, v);
}

// All real parts, or all imaginary parts, of the complex elements in two full registers. Lane i belongs to element
// parts_order<V>(i), counted on from a to b: that spares a step. alternate_low() and alternate_high() lead back.
template <class V> constexpr int parts_order(int lane) {
  if (sizeof(V) <= 16) return lane;
  constexpr int half = lanes<V> / 2, quarter = half / 2;
  return lane % half / quarter * half + lane / half * quarter + lane % quarter;
}
template <class V> ZELK_INLINE V real_parts(V a, V b) {
  return pick_lanes<lanes<V>, [](int i) { return 2 * parts_order<V>(i); }>(a, b);
}
template <class V> ZELK_INLINE V imaginary_parts(V a, V b) {
  return pick_lanes<lanes<V>, [](int i) { return 2 * parts_order<V>(i) + 1; }>(a, b);
}

// ---- arithmetic with one rounding ----

// a * b + c, rounded once. Write fma(a, b, -c) for a * b - c and fma(-a, b, c) for c - a * b: the sign is free.
template <class V> ZELK_INLINE V fma(V a, V b, V c) {
  if constexpr (std::is_same_v<V, float> || std::is_same_v<V, double>) {
    V r;
    if constexpr (sizeof(V) == 4)
      r = __builtin_fmaf(a, b, c);
    else
      r = __builtin_fma(a, b, c);
    // Or the compiler would compute -fma(a, b, c) as fma(-a, b, -c), which has the other sign where the result is 0.
    asm("" : "+x"(r));
    return r;
  } else if constexpr (sizeof(V) == 8) { // two floats, in the low half of a 128-bit register
    using wide = reg<float, 4>;
    wide r = fma(wide{a[0], a[1]}, wide{b[0], b[1]}, wide{c[0], c[1]});
    return V{r[0], r[1]};
  } else if constexpr (sizeof(V) == 32 && lanes<V> == 4) {
    return V(_mm256_fmadd_pd(__m256d(a), __m256d(b), __m256d(c)));
  } else if constexpr (sizeof(V) == 32) {
    return V(_mm256_fmadd_ps(__m256(a), __m256(b), __m256(c)));
  } else if constexpr (lanes<V> == 2) {
    return V(_mm_fmadd_pd(__m128d(a), __m128d(b), __m128d(c)));
  } else {
    return V(_mm_fmadd_ps(__m128(a), __m128(b), __m128(c)));
  }
}

// Subtracts b from the real parts of a and adds it to the imaginary ones.
template <class V> ZELK_INLINE V add_alternating(V a, V b) {
  if constexpr (sizeof(V) == 32 && lanes<V> == 4)
    return V(_mm256_addsub_pd(__m256d(a), __m256d(b)));
  else if constexpr (sizeof(V) == 32)
    return V(_mm256_addsub_ps(__m256(a), __m256(b)));
  else if constexpr (lanes<V> == 2)
    return V(_mm_addsub_pd(__m128d(a), __m128d(b)));
  else
    return V(_mm_addsub_ps(__m128(a), __m128(b)));
}

// Flips the sign of every lane in which `signs` is negative (-0.0 does), and no other bit, be it a NaN.
template <class V> ZELK_INLINE V flip_signs(V v, V signs) {
  if constexpr (std::is_same_v<V, float>) {
    return std::bit_cast<float>(std::bit_cast<uint32_t>(v) ^ (std::bit_cast<uint32_t>(signs) & 0x80000000u));
  } else if constexpr (std::is_same_v<V, double>) {
    return std::bit_cast<double>(std::bit_cast<uint64_t>(v) ^ (std::bit_cast<uint64_t>(signs) & uint64_t(1) << 63));
  } else {
    typedef int32_t words __attribute__((vector_size(sizeof(V)))); // of 64 bits, half a register would leave it
    const V sign = broadcast<V>(lane_type<V>(-0.0));
    return V(words(v) ^ (words(signs) & words(sign)));
  }
}

// a·b - c in the real parts and a·b + c in the imaginary ones, or the other way round, rounded once.
template <bool real_subtracts, class V> ZELK_INLINE V fma_alternating(V a, V b, V c) {
#define ZELK_ALTERNATING(bits, type)                                                                                   \
  V(real_subtracts ? _mm##bits##_fmaddsub_p##type(a, b, c) : _mm##bits##_fmsubadd_p##type(a, b, c))
  if constexpr (sizeof(V) == 8)
    return fma(a, b, flip_signs(c, real_subtracts ? broadcast_pair<V>(-0.0, 0.0) : broadcast_pair<V>(0.0, -0.0)));
  else if constexpr (sizeof(V) == 32 && lanes<V> == 4)
    return ZELK_ALTERNATING(256, d);
  else if constexpr (sizeof(V) == 32)
    return ZELK_ALTERNATING(256, s);
  else if constexpr (lanes<V> == 2)
    return ZELK_ALTERNATING(, d);
  else
    return ZELK_ALTERNATING(, s);
#undef ZELK_ALTERNATING
}

template <class V> ZELK_INLINE V square_root(V v) {
  if constexpr (std::is_same_v<V, float>)
    return __builtin_sqrtf(v);
  else if constexpr (std::is_same_v<V, double>)
    return __builtin_sqrt(v);
  else if constexpr (sizeof(V) == 8)
    return low_half(square_root(reg<float, 4>{v[0], v[1]}));
  else if constexpr (sizeof(V) == 32 && lanes<V> == 4)
    return V(_mm256_sqrt_pd(__m256d(v)));
  else if constexpr (sizeof(V) == 32)
    return V(_mm256_sqrt_ps(__m256(v)));
  else if constexpr (lanes<V> == 2)
    return V(_mm_sqrt_pd(__m128d(v)));
  else
    return V(_mm_sqrt_ps(__m128(v)));
}

template <class V> ZELK_INLINE V abs(V v) {
  if constexpr (std::is_same_v<V, float>) {
    return __builtin_fabsf(v);
  } else if constexpr (std::is_same_v<V, double>) {
    return __builtin_fabs(v);
  } else {
    using words = words_of<V>;
    using word = lane_type<words>;
    return V(words(v) & (words{} + ~(word(1) << (sizeof(word) * 8 - 1))));
  }
}

} // namespace zelk

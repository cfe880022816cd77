/*
 * Copies, fills, scales, multiplies, conjugates and rearranges arrays for the rest of the library.
 * Large copies and repeated patterns share cover, which writes the unaligned ends first and then
 * aligned registers in a chosen direction, or past the caches. The complex routines share
 * for_complex, which hands an operation whole registers and then single numbers. Functions that
 * return a status check pointers and sizes first; the void ones rely on their caller for that.
 */
#include "kpx/services.h"

#include "dense/runs.h"
#include "kpx/butterfly.h"

namespace zelk {

static constexpr int64_t string_copy_from = 0x8000; // bytes: short copies don't repay the string move's start
static constexpr int64_t backward_copy_from = 0x4000, backward_fill_from = 0x8000;
static constexpr int64_t streamed_fill_above = 0x200000;

kpx_status kpx_copy_bytes(const void *src, void *dst, int64_t bytes) {
  if (!src || !dst) return KPX_NULL_POINTER;
  if (bytes < 1) return KPX_BAD_SIZE;
  if (bytes < string_copy_from)
    std::memcpy(dst, src, bytes);
  else
    asm volatile("rep movsb" : "+D"(dst), "+S"(src), "+c"(bytes) : : "memory");
  return KPX_OK;
}

// A count of 0 writes nothing. The count is taken as unsigned, so it must not be negative.
void kpx_zero_str(void *dst, int64_t bytes) { asm volatile("rep stosb" : "+D"(dst), "+c"(bytes) : "a"(0) : "memory"); }

using bytes32 = reg<float>; // raw bytes

// Covers a region of 64 bytes or more: both ends, and from the first 64-byte boundary on whole registers. at(i) is what
// belongs to its byte i and the 31 behind.
enum class route { forwards, backwards, past_the_caches };
// Up to 63 bytes may precede the boundary, which the first two stores cover; fewer than 32 may
// follow the last whole register, which the third covers. With 100 bytes and the boundary at 16,
// the loop writes 16 to 79 and the ends 0 to 63 and 68 to 99. Some bytes are written twice, so
// at(i) must give the same bytes each time.
template <class At> static void cover(char *dst, int64_t bytes, route way, const At &at) {
  store(dst, at(0));
  store(dst + 32, at(32));
  store(dst + bytes - 32, at(bytes - 32));
  const int64_t first = kpx_align(dst) - dst, last = first + (bytes - first) / 32 * 32;
  if (way == route::past_the_caches) {
    for (int64_t i = first; i < last; i += 32) stream(dst + i, at(i));
    // Streaming stores are weakly ordered; the fence puts them before any store that follows.
    _mm_sfence();
  } else if (way == route::backwards) {
    for (int64_t i = last; (i -= 32) >= first;) store(dst + i, at(i));
  } else {
    for (int64_t i = first; i < last; i += 32) store(dst + i, at(i));
  }
}

// The regions must not overlap: the end of dst is written before the middle of src is read.
void kpx_copy_vec(const void *src, void *dst, int64_t bytes) {
  const char *from = static_cast<const char *>(src);
  if (bytes < 64)
    std::memcpy(dst, src, bytes);
  else
    cover(static_cast<char *>(dst), bytes, bytes < backward_copy_from ? route::forwards : route::backwards,
          [=](int64_t i) { return load<bytes32>(from + i); });
}

// pattern.bytes must hold 63 bytes that repeat every 32. Short regions copy up to 63 of them
// directly, and the loads below begin at offsets up to 31 and take 32 bytes.
kpx_status kpx_repeat(const kpx_pattern &pattern, void *dst, int64_t bytes, bool backwards) {
  if (!dst) return KPX_NULL_POINTER;
  if (bytes < 1) return KPX_BAD_SIZE;
  if (bytes < 64) {
    std::memcpy(dst, pattern.bytes, bytes);
    return KPX_OK;
  }
  // A region that wouldn't fit the caches shouldn't empty them.
  int32_t cache = 0;
  // The cache size is asked for only above 2 MiB. If the query fails or yields nothing positive,
  // ordinary stores are used. Streaming takes precedence over the backward route.
  const bool streamed =
      bytes > streamed_fill_above && zelk_dft_kpxGetMaxCacheSizeB(&cache) == 0 && cache > 0 && bytes > cache;
  backwards = backwards && bytes >= backward_fill_from;
  cover(static_cast<char *>(dst), bytes,
        streamed    ? route::past_the_caches
        : backwards ? route::backwards
                    : route::forwards,
        [&](int64_t i) { return load<bytes32>(pattern.bytes + (i & 31)); });
  return KPX_OK;
}

template <class T> kpx_status kpx_mul_const(T factor, T *x, int64_t count) {
  if (!x) return KPX_NULL_POINTER;
  if (count < 1) return KPX_BAD_SIZE;
  if (factor == 1) return KPX_OK;
  // Filling with zeros differs from multiplying by 0, which would turn infinities into NaN and
  // keep NaNs.
  if (factor == 0) return kpx_zero(x, count);
  scale_run(count, factor, x);
  return KPX_OK;
}

// ---- complex arrays ----

namespace {

// Applies op to whole registers of interleaved numbers, then to single ones.
template <class T, class Op> void for_complex(int64_t count, const Op &op) {
  // Here i counts complex numbers, while op gets an index in reals. Five complex floats make one
  // register at 0 and a single number at 8.
  int64_t i = 0;
  for (; 2 * (count - i) >= lanes<reg<T>>; i += lanes<reg<T>> / 2) op(reg<T>{}, 2 * i);
  for (; i < count; ++i) op(reg<T, 2>{}, 2 * i);
}

// For (1 + 2i)(3 + 4i), across is (8, 6) and the real part of x times y is (3, 4), which combine
// to (-5, 10). The fused form skips one rounding, so the two may differ in the last bits. Both
// factors are loaded before the store, so c may be a or b itself.
template <bool fused, class T> void multiply(const T *a, const T *b, T *c, int64_t count) {
  for_complex<T>(count, [=](auto v, int64_t i) {
    using V = decltype(v);
    const V x = load_once<V>(a + i), y = load_once<V>(b + i), across = imaginary_parts(x) * swap_pairs(y);
    store(c + i,
          fused ? fma_alternating<kpx_dir::fwd>(real_parts(x), y, across) : V(real_parts(x) * y + negate_real(across)));
  });
}

} // namespace

template <class T> kpx_status kpx_cmul_c(const T *table, const T *src, T *dst, int64_t count) {
  if (!table || !src || !dst) return KPX_NULL_POINTER;
  if (count < 1) return KPX_BAD_SIZE;
  multiply<true>(table, src, dst, count);
  return KPX_OK;
}

template <class T> void kpx_mul_c(const T *a, const T *b, T *c, int64_t count) { multiply<false>(a, b, c, count); }

template <class V> static ZELK_INLINE V conjugate(V v) {
  if constexpr (std::is_floating_point_v<lane_type<V>>) {
    return negate_imaginary(v);
  } else {
    typedef int32_t pairs __attribute__((vector_size(sizeof(V))));
    // The mask selects the upper 16 bits of each pair, the imaginary part. ~v is -v - 1, and
    // subtracting a true lane adds the 1 back: 5 gives -6, then -5. For -32768 the comparison is
    // false and the result stays at 32767 instead of wrapping around.
    const V imaginary = V(pairs{} + int32_t(0xFFFF0000)), negated = ~v - (v != INT16_MIN); // a true lane is -1
    return (negated & imaginary) | (v & ~imaginary);
  }
}

template <class T> kpx_status kpx_conj_c(const T *src, T *dst, int64_t count) {
  if (!src || !dst) return KPX_NULL_POINTER;
  if (count < 1) return KPX_BAD_SIZE;
  for_complex<T>(count, [=](auto v, int64_t i) { store(dst + i, conjugate(load<decltype(v)>(src + i))); });
  return KPX_OK;
}

// Output k comes from input count - 1 - k, so dst must not be src: the later steps would read
// numbers already replaced.
template <class T> void kpx_conj_flip_c(const T *src, T *dst, int64_t count) {
  for (int64_t k = 0; k < count; ++k) store(dst + 2 * k, conjugate(load<reg<T, 2>>(src + 2 * (count - 1 - k))));
}

// The index i counts reals in dst, so each part is read at i / 2: the second register of floats
// starts at dst + 8 and takes its parts from re + 4 and im + 4.
template <class T> void kpx_split_to_c(const T *re, const T *im, T *dst, int64_t count) {
  for_complex<T>(count, [=](auto v, int64_t i) {
    using part = decltype(even_lanes(v));
    store(dst + i, alternate(load<part>(re + i / 2), load<part>(im + i / 2)));
  });
}

template <class T> void kpx_c_to_split(const T *src, T *re, T *im, int64_t count) {
  for_complex<T>(count, [=](auto v, int64_t i) {
    v = load<decltype(v)>(src + i);
    store(re + i / 2, even_lanes(v));
    store(im + i / 2, odd_lanes(v));
  });
}

template <class T> kpx_status kpx_mul_packed(const T *a, T *b, int32_t n) {
  if (!a || !b) return KPX_NULL_POINTER;
  if (n < 1) return KPX_BAD_SIZE;
  // An even n starts with two real terms, an odd n with one, and these multiply as reals. For n =
  // 6 two complex numbers remain, for n = 2 none. The product replaces b.
  const int32_t reals = n % 2 ? 1 : 2;
  for (int32_t i = 0; i < reals; ++i) b[i] *= a[i];
  kpx_mul_c(a + reals, b + reals, b + reals, (n - reals) / 2);
  return KPX_OK;
}

// Kept apart from the other services because 16-bit integers are instantiated for conjugation
// alone.
#define CONJUGATES(T)                                                                                                  \
  template kpx_status kpx_conj_c(const T *, T *, int64_t);                                                             \
  template void kpx_conj_flip_c(const T *, T *, int64_t);
#define SERVICES(T)                                                                                                    \
  CONJUGATES(T)                                                                                                        \
  template kpx_status kpx_mul_const(T, T *, int64_t);                                                                  \
  template kpx_status kpx_cmul_c(const T *, const T *, T *, int64_t);                                                  \
  template void kpx_mul_c(const T *, const T *, T *, int64_t);                                                         \
  template void kpx_split_to_c(const T *, const T *, T *, int64_t);                                                    \
  template void kpx_c_to_split(const T *, T *, T *, int64_t);                                                          \
  template kpx_status kpx_mul_packed(const T *, T *, int32_t);
SERVICES(float)
SERVICES(double)
CONJUGATES(int16_t)

} // namespace zelk

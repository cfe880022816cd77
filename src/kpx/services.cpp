#include "kpx/services.h"

#include "kpx/butterfly.h"

namespace zelk {

static constexpr int64_t string_copy_from = 0x8000;   // bytes: short copies don't repay the string move's start
static constexpr int64_t backward_fill_from = 0x8000; // what is written last stays in the cache: the region's start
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

using bytes32 = reg<float>; // raw bytes

static bytes32 repeat(int32_t value) { return bytes32(_mm256_set1_epi8(char(value))); }

static void fill(int32_t value, char *dst, int64_t bytes, bool backward) {
  const bytes32 v = repeat(value);
  if (bytes < 256) {
    std::memset(dst, value, bytes);
    return;
  }
  char *end = dst + bytes;
  store(dst, v);
  store(end - 32, v);
  dst = reinterpret_cast<char *>((reinterpret_cast<uintptr_t>(dst) + 32) & -uintptr_t(32));
  int64_t blocks = (end - dst) / 32;
  if (backward && bytes >= backward_fill_from) {
    while (--blocks >= 0) store(dst + 32 * blocks, v);
  } else {
    for (int64_t i = 0; i < blocks; ++i) store(dst + 32 * i, v);
  }
}

// Past the caches, so that a region that wouldn't fit doesn't empty them.
static void stream(int32_t value, char *dst, int64_t bytes) {
  const bytes32 v = repeat(value);
  char *end = dst + bytes;
  store(dst, v);
  store(dst + 32, v);
  store(end - 32, v);
  for (dst = kpx_align(dst); end - dst >= 32; dst += 32) _mm256_stream_ps(reinterpret_cast<float *>(dst), __m256(v));
  _mm_sfence();
}

kpx_status kpx_set_bytes(int32_t value, void *dst, int64_t bytes) {
  if (!dst) return KPX_NULL_POINTER;
  if (bytes < 1) return KPX_BAD_SIZE;
  int32_t cache = 0;
  if (bytes > streamed_fill_above && zelk_dft_kpxGetMaxCacheSizeB(&cache) == 0 && cache > 0 && bytes > cache)
    stream(value, static_cast<char *>(dst), bytes);
  else
    fill(value, static_cast<char *>(dst), bytes, value != 0);
  return KPX_OK;
}

template <class T> kpx_status kpx_mul_const(T factor, T *x, int64_t count) {
  if (!x) return KPX_NULL_POINTER;
  if (count < 1) return KPX_BAD_SIZE;
  if (factor == 1) return KPX_OK;
  if (factor == 0) return kpx_zero(x, count);
  using V = reg<T>;
  int64_t i = 0;
  for (; count - i >= lanes<V>; i += lanes<V>) store(x + i, broadcast<V>(factor) * load<V>(x + i));
  for (; i < count; ++i) store(x + i, factor * load<T>(x + i));
  return KPX_OK;
}

// ---- complex arrays ----

namespace {

// Applies op to whole registers of interleaved numbers, then to single ones.
template <class T, class Op> void for_complex(int64_t count, const Op &op) {
  int64_t i = 0;
  for (; 2 * (count - i) >= lanes<reg<T>>; i += lanes<reg<T>> / 2) op(reg<T>{}, 2 * i);
  for (; i < count; ++i) op(reg<T, 2>{}, 2 * i);
}

template <bool fused, class T> void multiply(const T *a, const T *b, T *c, int64_t count) {
  for_complex<T>(count, [=](auto v, int64_t i) {
    using V = decltype(v);
    const V x = load<V>(a + i), y = load<V>(b + i), across = imaginary_parts(x) * swap_pairs(y);
    store(c + i, fused ? fma_alternating<kpx_dir::fwd>(real_parts(x), y, across)
                       : V(real_parts(x) * y + negate_real_parts(across)));
  });
}

} // namespace

template <class T> kpx_status kpx_cmul_c(const T *table, const T *src, T *dst, int64_t count) {
  if (!table || !src || !dst) return KPX_NULL_POINTER;
  if (count < 1) return KPX_BAD_SIZE;
  multiply<true>(table, src, dst, count);
  return KPX_OK;
}

template <class T> kpx_status kpx_conj_c(const T *src, T *dst, int64_t count) {
  if (!src || !dst) return KPX_NULL_POINTER;
  if (count < 1) return KPX_BAD_SIZE;
  for_complex<T>(count, [=](auto v, int64_t i) { store(dst + i, negate_imaginary_parts(load<decltype(v)>(src + i))); });
  return KPX_OK;
}

template <class T> kpx_status kpx_mul_packed(const T *a, T *b, int32_t n) {
  if (!a || !b) return KPX_NULL_POINTER;
  if (n < 1) return KPX_BAD_SIZE;
  const int32_t reals = n % 2 ? 1 : 2;
  for (int32_t i = 0; i < reals; ++i) b[i] *= a[i];
  multiply<false>(a + reals, b + reals, b + reals, (n - reals) / 2);
  return KPX_OK;
}

#define SERVICES(T)                                                                                                    \
  template kpx_status kpx_mul_const(T, T *, int64_t);                                                                  \
  template kpx_status kpx_cmul_c(const T *, const T *, T *, int64_t);                                                  \
  template kpx_status kpx_conj_c(const T *, T *, int64_t);                                                             \
  template kpx_status kpx_mul_packed(const T *, T *, int32_t);
SERVICES(float)
SERVICES(double)

} // namespace zelk

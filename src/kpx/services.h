// Memory, vector services and complex products of the primitives engine.
#pragma once

#include <cstring>

#include "core/zelk_core.h"
#include "kpx/kpx.h"

namespace zelk {

// `count` elements at a 64-byte boundary. Null for counts below 1, for blocks of 2^31 bytes and more, and when memory
// is short.
template <class T = char> T *kpx_malloc(int64_t count) {
  if (count < 1 || count > INT32_MAX / int64_t(sizeof(T))) return nullptr;
  return static_cast<T *>(zelk_dft_kpxMalloc(int32_t(count * sizeof(T))));
}
inline void kpx_free(void *block) { zelk_dft_kpxFree(block); }

// The vector services check their pointers, then the count, which must be 1 or more. The source comes first.
kpx_status kpx_copy_bytes(const void *src, void *dst, int64_t bytes);
kpx_status kpx_set_bytes(int32_t value, void *dst, int64_t bytes);
template <class T> kpx_status kpx_copy(const T *src, T *dst, int64_t count) {
  return kpx_copy_bytes(src, dst, count * int64_t(sizeof(T)));
}
template <class T> kpx_status kpx_zero(T *dst, int64_t count) {
  return kpx_set_bytes(0, dst, count * int64_t(sizeof(T)));
}
// A factor of 1 changes nothing, one of 0 clears the array whatever it holds.
template <class T> kpx_status kpx_mul_const(T factor, T *x, int64_t count);

// Products of `count` complex numbers: dst = src * table, fused; dst may be src.
template <class T> kpx_status kpx_cmul_c(const T *table, const T *src, T *dst, int64_t count);
template <class T> kpx_status kpx_conj_c(const T *src, T *dst, int64_t count);
// b *= a for real spectra of n numbers in the paired layout, each product and each sum rounded.
template <class T> kpx_status kpx_mul_packed(const T *a, T *b, int32_t n);

inline constexpr int64_t kpx_round_up(int64_t bytes) { return (bytes + 63) / 64 * 64; }
template <class T> T *kpx_align(T *p) {
  return reinterpret_cast<T *>(kpx_round_up(int64_t(reinterpret_cast<uintptr_t>(p))));
}

// A buffer that is handed out in pieces, each from a 64-byte boundary. Without memory it only measures.
struct kpx_arena {
  char *base = nullptr; // at a 64-byte boundary
  int64_t used = 0;

  template <class T> T *take(int64_t count) {
    T *piece = base ? reinterpret_cast<T *>(base + used) : nullptr;
    used += kpx_round_up(count * int64_t(sizeof(T)));
    return piece;
  }
};

// The work buffer of one compute call: the caller's from its first 64-byte boundary, or one of the call's own.
class kpx_work {
public:
  kpx_work(void *callers, int32_t bytes) {
    if (bytes <= 0) return;
    if (!callers) own = kpx_malloc(bytes);
    start = callers ? kpx_align(callers) : own;
    missing = !start;
  }
  ~kpx_work() {
    if (own) kpx_free(own);
  }
  kpx_work(const kpx_work &) = delete;
  kpx_work &operator=(const kpx_work &) = delete;

  void *start = nullptr;
  bool missing = false;

private:
  void *own = nullptr;
};

} // namespace zelk

// What one thread can do on this machine: plain loops that reach its limits of memory traffic and arithmetic.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <memory>

#include "simd/reg.h"

namespace zelk::bench {

// Makes the compiler compute a value, and believe that memory was read.
template <class V> ZELK_INLINE void keep(const V &value) { asm volatile("" : : "g"(&value) : "memory"); }

// Seconds that one call takes, on average of `repeats`.
template <class Work> double seconds(int repeats, const Work &work) {
  auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < repeats; ++i) work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count() / repeats;
}

// ---- memory traffic ----

// Fresh memory at a 64-byte boundary, filled so that its pages exist.
template <class T> std::shared_ptr<T> buffer(size_t n, double value = 1) {
  using R = real_of<T>;
  R *p = static_cast<R *>(std::aligned_alloc(64, (n * sizeof(T) + 63) / 64 * 64));
  std::fill_n(p, n * parts<T>, R(value));
  return {reinterpret_cast<T *>(p), &std::free};
}

enum class traffic { reading, updating, copying };

// A plain loop that moves `bytes` in all: an updated or copied byte counts twice, once read and once written.
inline auto traffic_limit(traffic kind, double bytes) {
  size_t n = size_t(bytes / sizeof(double) / (kind == traffic::reading ? 1 : 2)) / 32 * 32;
  auto from = buffer<double>(n + 16), to = buffer<double>(kind == traffic::copying ? n + 16 : 1);
  return [=] {
    using V = reg<double>;
    double *p = from.get();
    if (kind == traffic::reading) {
      V s[8] = {}; // enough that loading is the limit, not adding
      for (size_t i = 0; i < n; i += 32) {
#pragma GCC unroll 8
        for (int j = 0; j < 8; ++j) s[j] += load<V>(p + i + 4 * j);
      }
      keep((s[0] + s[1] + s[2] + s[3]) + (s[4] + s[5] + s[6] + s[7]));
    } else if (kind == traffic::updating) {
      V one = broadcast<V>(1.0);
      asm("" : "+x"(one)); // the compiler must not see that nothing changes
      for (size_t i = 0; i < n; i += 16) {
#pragma GCC unroll 4
        for (int j = 0; j < 4; ++j) store(p + i + 4 * j, load<V>(p + i + 4 * j) * one);
      }
      keep(*p);
    } else if (bytes < 32 << 20) {
      std::memcpy(to.get(), p, n * sizeof(double));
      keep(*p);
    } else { // from memory to memory: what is overwritten needn't be fetched first
      for (size_t i = 0; i < n; i += 16) {
#pragma GCC unroll 4
        for (int j = 0; j < 4; ++j) stream(to.get() + i + 4 * j, load<V>(p + i + 4 * j));
      }
      _mm_sfence();
    }
  };
}

// ---- arithmetic ----

// Fused multiply-adds in registers: `operations` real ones, each product and each sum counted.
template <class R> auto arithmetic_limit(double operations) {
  int64_t passes = std::max<int64_t>(1, int64_t(operations / (2 * 12 * lanes<reg<R>>)));
  // Inlined into a large function, the compiler would keep the sums in memory.
  return [=]() __attribute__((noinline)) {
    using V = reg<R>;
    V s[12];
#pragma GCC unroll 12
    for (int j = 0; j < 12; ++j) s[j] = broadcast<V>(R(j));
    V a = broadcast<V>(R(0.5)), b = broadcast<V>(R(1));
    asm("" : "+x"(a), "+x"(b));
    for (int64_t i = 0; i < passes; ++i) {
#pragma GCC unroll 12
      for (int j = 0; j < 12; ++j) {
        V next = fma(a, s[j], b); // the array itself must stay out of the asm's sight, or it leaves the registers
        asm("" : "+x"(next));
        s[j] = next;
      }
    }
    V sum{};
#pragma GCC unroll 12
    for (int j = 0; j < 12; ++j) sum += s[j];
    keep(sum);
  };
}

} // namespace zelk::bench

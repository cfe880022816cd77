// The one walk behind all vector updates: whole registers where the vectors are contiguous, elements elsewhere.
#pragma once

#include "simd/reg.h"

namespace zelk {

// Logical element 0 of a vector: with a negative increment it lies last in memory.
template <class T> ZELK_INLINE T *first_element(T *x, int64_t n, int64_t inc) {
  return inc < 0 ? x - (n - 1) * inc : x;
}

// What an operation does to its two vectors. y is always written.
struct access {
  bool reads_x = true, writes_x = false, reads_y = true;
};

namespace detail {

// Vectors of this many bytes come from memory, whatever the machine.
inline constexpr int64_t beyond_caches = 16 << 20;

template <access how, class V, bool streams = false, class Op> ZELK_INLINE void apply(void *x, void *y, const Op &op) {
  V vx{}, vy{};
  if constexpr (how.reads_x) vx = load<V>(x);
  if constexpr (how.reads_y) vy = load<V>(y);
  op(vx, vy);
  if constexpr (how.writes_x) store(x, vx);
  if constexpr (streams)
    stream(y, vy);
  else
    store(y, vy);
}

// The last `count` numbers, fewer than V has lanes, in halving pieces down to one element. The next call finds them in
// the pieces they were stored in: a masked load would have to wait until they reach the cache.
template <access how, class V, int element, class R, class Op>
ZELK_INLINE void apply_part(R *x, R *y, int64_t count, const Op &op) {
  constexpr int half = lanes<V> / 2;
  if constexpr (half >= element) {
    using H = reg<R, half>;
    if (count & half) {
      apply<how, H>(x, y, op);
      x += half;
      y += half;
    }
    apply_part<how, H, element>(x, y, count, op);
  }
}

// n real numbers on both sides, `element` of them in an element. The operation comes by value, or its constants would
// be read again after every store.
template <access how, int element, class R, class Op> void walk_contiguous(int64_t n, R *x, R *y, const Op op) {
  using V = reg<R>;
  constexpr int w = lanes<V>, pass = 4 * w, strip = 2048 / sizeof(R);
  const auto passes = [&]<bool streams>(std::bool_constant<streams>, int64_t last) {
    for (; n >= last + pass; n -= pass, x += pass, y += pass) {
#pragma GCC unroll 4
      for (int i = 0; i < pass; i += w) apply<how, V, streams>(x + i, y + i, op);
    }
  };
  const size_t past = reinterpret_cast<uintptr_t>(y) % sizeof(V);
  const bool can_align = past % (element * sizeof(R)) == 0; // a register must not begin inside an element
  if (past != 0 && can_align && n >= pass) {                // stores that straddle cache lines cost twice
    const int64_t lead = (sizeof(V) - past) / sizeof(R);
    apply_part<how, V, element>(x, y, lead, op);
    x += lead;
    y += lead;
    n -= lead;
  }
  if (n * int64_t(sizeof(R)) >= beyond_caches) {
    if constexpr (!how.reads_y) {
      if (can_align) {
        passes(std::true_type{}, 0); // y needn't be fetched only to be overwritten
        _mm_sfence();
      }
    } else if constexpr (how.reads_x) {
      // Memory serves two vectors in turn faster than at once.
      while (n >= strip) {
        for (R *of : {y, x}) {
          for (int64_t i = 0; i < strip; i += 64 / sizeof(R)) _mm_prefetch(of + i, _MM_HINT_T0);
        }
        passes(std::false_type{}, n - strip);
      }
    }
  }
  passes(std::false_type{}, 0);
  for (; n >= w; n -= w, x += w, y += w) apply<how, V>(x, y, op);
  apply_part<how, V, element>(x, y, n, op);
}

} // namespace detail

// Applies op(x, y) to the pairs of logical elements 0 to n - 1, in this order. op takes references to two registers
// of any width whose lanes hold the real numbers of whole elements, and gives each element the same bits in all of
// them. An operation on one vector reads no x.
template <access how, class T, class Op> void walk(int64_t n, T *x, int64_t incx, T *y, int64_t incy, const Op op) {
  using R = real_of<T>;
  if (n <= 0) return;
  if (incx == 1 && incy == 1) {
    detail::walk_contiguous<how, parts<T>>(n * parts<T>, reinterpret_cast<R *>(x), reinterpret_cast<R *>(y), op);
    return;
  }
  x = first_element(x, n, incx);
  y = first_element(y, n, incy);
  for (int64_t i = 0; i < n; ++i, x += incx, y += incy) detail::apply<how, reg<R, parts<T>>>(x, y, op);
}

} // namespace zelk

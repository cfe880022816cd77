#include "kpx/convolution.h"

#include <algorithm>
#include <cstring>

#include "simd/reg.h"

namespace zelk {

// ---- single precision: outputs stay in registers while the taps go by ----

// out[t] = the sum of h[taps - 1 - u] * window[u + t] for u = 0 .. taps - 1, for `registers` whole registers, or for
// the first `count` lanes of one.
template <class V, int registers> static void outputs(const float *window, const float *h, int64_t taps, float *out) {
  V sum[registers] = {};
  for (int64_t u = 0; u < taps; ++u) {
    const V tap = broadcast<V>(h[taps - 1 - u]);
#pragma GCC unroll 8
    for (int r = 0; r < registers; ++r) sum[r] = fma(tap, load<V>(window + u + r * lanes<V>), sum[r]);
  }
#pragma GCC unroll 8
  for (int r = 0; r < registers; ++r) store(out + r * lanes<V>, sum[r]);
}
static void last_outputs(const float *window, const float *h, int64_t taps, float *out, int64_t count) {
  using V = reg<float, 4>;
  V sum{};
  for (int64_t u = 0; u < taps; ++u) sum = fma(broadcast<V>(h[taps - 1 - u]), load_part<V>(window + u, count), sum);
  store_part(out, sum, count);
}

// Covers `count` outputs with blocks, the widest first: eight sums are needed to keep the multipliers busy.
// at(first, width) says which window and which taps a block takes.
struct taps_of_block {
  const float *window, *h;
  int64_t taps;
};
static constexpr int widest = 64;

template <class At> static void all_outputs(float *out, int64_t count, const At &at) {
  int64_t i = 0;
  auto blocks = [&](auto v, auto registers) {
    using V = decltype(v);
    constexpr int64_t width = registers.value * lanes<V>;
    for (; count - i >= width; i += width) {
      const taps_of_block b = at(i, width);
      outputs<V, registers.value>(b.window, b.h, b.taps, out + i);
    }
  };
  blocks(reg<float>{}, std::integral_constant<int, widest / 8>{});
  blocks(reg<float>{}, std::integral_constant<int, 4>{});
  blocks(reg<float>{}, std::integral_constant<int, 2>{});
  blocks(reg<float>{}, std::integral_constant<int, 1>{});
  blocks(reg<float, 4>{}, std::integral_constant<int, 1>{});
  if (i < count) {
    const taps_of_block b = at(i, count - i);
    last_outputs(b.window, b.h, b.taps, out + i, count - i);
  }
}

void kpx_conv_direct_s(const float *x, int32_t nx, const float *h, int32_t nh, float *out) {
  const int64_t edge = nh - 1; // outputs at either end that see only a part of h
  // The ends of x with zeros outside it, so that a block may take the same taps for all of its outputs.
  float padded[widest + 256 + widest] = {};
  float *ends = padded + widest;

  std::memcpy(ends, x, edge * sizeof(float));
  all_outputs(out, edge, [=](int64_t first, int64_t width) -> taps_of_block {
    return {ends - (width - 1), h, first + width};
  });
  all_outputs(out + edge, nx - edge, [=](int64_t first, int64_t) -> taps_of_block { return {x + first, h, nh}; });
  std::memcpy(ends, x + nx - edge, edge * sizeof(float));
  all_outputs(out + nx, edge, [=](int64_t first, int64_t) -> taps_of_block {
    return {ends + first, h + first + 1, edge - first};
  });
}

// ---- double precision: outputs stay in memory while x goes by ----

// out + the products of `taps` neighbouring taps with x[0], x[-1] ..., in this order of sums.
template <int taps, class V, class Product> static ZELK_INLINE V add_taps(V out, const Product &product) {
  const V low = taps > 1 ? product(0) + product(1) : product(0);
  if constexpr (taps == 4)
    return ((product(3) + product(2)) + out) + low;
  else if constexpr (taps == 3)
    return (product(2) + out) + low;
  else
    return out + low;
}

template <int taps> static void sweep(const double *x, int64_t n, const double *h, double *out) {
  using V = reg<double>;
  V tap[taps];
  for (int r = 0; r < taps; ++r) tap[r] = broadcast<V>(h[r]);
  // The ends, where some taps have no input.
  auto at_end = [=](int64_t m) {
    out[m] = add_taps<taps>(out[m], [=](int r) { return m - r >= 0 && m - r < n ? x[m - r] * h[r] : 0.0; });
  };
  int64_t m = 0;
  for (; m < taps - 1; ++m) at_end(m);
  for (; n - m >= lanes<V>; m += lanes<V>) {
    store(out + m,
          add_taps<taps>(
              load<V>(out + m), [&](int r) __attribute__((always_inline)) { return load<V>(x + m - r) * tap[r]; }));
  }
  for (; m < n + taps - 1; ++m) at_end(m);
}

void kpx_conv_direct_acc_d(const double *x, int32_t n, const double *h, int32_t nh, double *out) {
  if (n < 8) {
    for (int32_t j = 0; j < nh; ++j) {
      for (int32_t i = 0; i < n; ++i) out[i + j] += x[i] * h[j];
    }
    return;
  }
  int32_t j = 0;
  for (; nh - j >= 4; j += 4) sweep<4>(x, n, h + j, out + j);
  if (nh - j == 3) sweep<3>(x, n, h + j, out + j);
  if (nh - j == 2) sweep<2>(x, n, h + j, out + j);
  if (nh - j == 1) sweep<1>(x, n, h + j, out + j);
}

} // namespace zelk

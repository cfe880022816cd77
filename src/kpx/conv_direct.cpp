#include "kpx/convolution.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "simd/unrolled.h"

namespace zelk {

// ---- single precision: outputs stay in registers while the taps go by ----

// The outputs at either end see only a part of h: those in front the first taps, those behind the last ones. Sixteen
// neighbours take the same taps, with zeros outside x for some of them, so that an infinite tap spoils no others.
enum class place { front, middle, behind };
static constexpr int together = 16, widest = 64;

// out[t] = the sum of h[taps - 1 - u] * window[u + t] for u = 0 .. taps - 1, for `width` outputs.
template <place where, int width> static void outputs(const float *window, const float *h, int64_t taps, float *out) {
  using V = reg<float, std::min(width, 8)>;
  constexpr int w = lanes<V>, registers = width / w, groups = std::max(width / together, 1), high = registers / groups;
  V sum[registers] = {};
  int64_t u = 0;
  const auto add = [&]<int first, int last>(int64_t end) { // to some of the registers, up to u = end - 1
    for (; u < end; ++u) {
      const V tap = broadcast<V>(load<float>(h + taps - 1 - u));
#pragma GCC unroll 8
      for (int r = first; r < last; ++r) sum[r] = fma(tap, load<V>(window + u + r * w), sum[r]);
    }
  };
  if constexpr (where == place::front)
    unrolled<groups - 1>(
        [&]<int g>() { add.template operator()<(groups - 1 - g) * high, registers>((g + 1) * together); });
  add.template operator()<0, registers>(where == place::behind ? taps - (groups - 1) * together : taps);
  if constexpr (where == place::behind)
    unrolled<groups - 1>(
        [&]<int g>() { add.template operator()<0, (groups - 1 - g) * high>(taps - (groups - 2 - g) * together); });
#pragma GCC unroll 8
  for (int r = 0; r < registers; ++r) store(out + r * w, sum[r]);
}
// The same for up to three.
static void few_outputs(const float *window, const float *h, int64_t taps, float *out, int64_t count) {
  using V = reg<float, 4>;
  V sum{};
  for (int64_t u = 0; u < taps; ++u)
    sum = fma(broadcast<V>(load<float>(h + taps - 1 - u)), load_part<V>(window + u, count), sum);
  store_part(out, sum, count);
}

// Covers `count` outputs with blocks, the widest next to the middle: eight sums are needed to keep the multipliers
// busy. at(first, width) says which window and which taps a block takes.
struct taps_of_block {
  const float *window, *h;
  int64_t taps;
};
template <place where, class At> static void all_outputs(float *out, int64_t count, const At &at) {
  int64_t i = 0;
  const auto blocks = [&]<int width>(int64_t times) {
    for (; times > 0; --times, i += width) {
      const taps_of_block b = at(i, width);
      outputs<where, width>(b.window, b.h, b.taps, out + i);
    }
  };
  const auto once = [&]<int... width>(std::integer_sequence<int, width...>) {
    (blocks.template operator()<width>(count / width % 2), ...);
  };
  const auto few = [&] {
    const int64_t width = count % 4;
    if (!width) return;
    const taps_of_block b = at(i, width);
    few_outputs(b.window, b.h, b.taps, out + i, width);
    i += width;
  };
  if constexpr (where == place::front) {
    few();
    once(std::integer_sequence<int, 4, 8, 16, 32>{});
    blocks.template operator()<widest>(count / widest);
  } else {
    blocks.template operator()<widest>(count / widest);
    once(std::integer_sequence<int, 32, 16, 8, 4>{});
    few();
  }
}

void kpx_conv_direct_s(const float *x, int32_t nx, const float *h, int32_t nh, float *out) {
  const int64_t edge = nh - 1; // outputs at either end that see only a part of h
  // The ends of x with zeros outside it, so that neighbours may take the same taps.
  float padded[widest + 256 + widest] = {};
  float *ends = padded + widest;

  std::memcpy(ends, x, edge * sizeof(float));
  all_outputs<place::front>(out, edge, [=](int64_t first, int64_t width) -> taps_of_block {
    return {ends - (width - 1), h, first + width};
  });
  all_outputs<place::middle>(out + edge, nx - edge, [=](int64_t first, int64_t) -> taps_of_block {
    return {x + first, h, nh};
  });
  std::memcpy(ends, x + nx - edge, edge * sizeof(float));
  all_outputs<place::behind>(out + nx, edge, [=](int64_t first, int64_t) -> taps_of_block {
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
  for (int r = 0; r < taps; ++r) tap[r] = broadcast<V>(load<double>(h + r));
  // The ends, where some taps have no input.
  auto at_end = [=](int64_t m) {
    out[m] = add_taps<taps>(
        out[m], [=](int r) { return m - r >= 0 && m - r < n ? load<double>(x + m - r) * load<double>(h + r) : 0.0; });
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
  if (n < 8 || reinterpret_cast<uintptr_t>(out) % sizeof(double)) { // tap by tap, which rounds in another order
    for (int32_t j = 0; j < nh; ++j) {
      for (int32_t i = 0; i < n; ++i)
        store(out + i + j, load<double>(out + i + j) + load<double>(x + i) * load<double>(h + j));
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

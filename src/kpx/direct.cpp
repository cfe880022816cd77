// The definition of the transform, halved by symmetry: terms k and n - k meet the same cosines and opposite sines, so
// outputs j and n - j come from one pass over the sums s_k and the differences d_k of mirrored terms:
//   C_j = x_0 + sum s_k cos(2 pi jk/n)    S_j = sum d_k (-sin(2 pi jk/n))
// Every product and every sum is rounded, in the order of k.
#include "kpx/direct.h"

#include "kpx/butterfly.h"

namespace zelk {

// A term holds `width` numbers: 1 of real data, 2 of complex data. The pairs (s, d) and (C, S) fill a register
// together.
template <class T, int width> struct halves {
  using term = reg<T, width>;
  using both = reg<T, 2 * width>;

  static ZELK_INLINE both join(term a, term b) {
    if constexpr (width == 1)
      return both{a, b};
    else
      return __builtin_shufflevector(a, b, 0, 1, 2, 3);
  }
  // (s cos, d -sin) for the root (cos, -sin) at w.
  static ZELK_INLINE both times(const T *w, both pair) {
    const auto root = load<reg<T, 2>>(w);
    if constexpr (width == 1)
      return root * pair;
    else
      return __builtin_shufflevector(root, root, 0, 0, 1, 1) * pair;
  }
};

// Outputs j .. j + count - 1 together, so that their chains of additions overlap. Terms go to `sums` partial sums in
// turn, which are added at the end. Takes the place of each root from the table's list (see plan.cpp).
template <class T, int width, int sums, int count, class Finish>
static ZELK_INLINE void outputs(int64_t n, int64_t j, reg<T, width> x0, const T *roots, const uint32_t *places,
                                const T *pairs, const Finish &finish) {
  using form = halves<T, width>;
  using both = typename form::both;
  both total[count][sums];
  uint32_t place[count];
#pragma GCC unroll 4
  for (int i = 0; i < count; ++i) {
    total[i][0] = form::join(x0, reg<T, width>{});
    if (sums == 2) total[i][sums - 1] = both{};
    place[i] = uint32_t(2 * (j + i));
  }
  const char *next = reinterpret_cast<const char *>(places + j);
  auto add = [&](int64_t k, int sum) {
    const both pair = load<both>(pairs + 2 * width * k);
#pragma GCC unroll 4
    for (int i = 0; i < count; ++i) {
      total[i][sum] += form::times(roots + place[i], pair);
      place[i] = load<uint32_t>(next + 4 * i + 2 * int64_t(place[i])); // places[place / 2 + j + i]
    }
  };
  int64_t k = 0;
  for (; k + sums <= n / 2; k += sums) {
#pragma GCC unroll 2
    for (int s = 0; s < sums; ++s) add(k + s, s);
  }
  if (k < n / 2) add(k, 0);
#pragma GCC unroll 4
  for (int i = 0; i < count; ++i) {
    const both all = sums == 2 ? total[i][0] + total[i][sums - 1] : total[i][0];
    finish(j + i, low_half(all), high_half(all));
  }
}

// x0 is the first term; pair(k) makes (s_k, d_k). All input is read before finish(j, C_j, S_j) takes the first result,
// y_0 as j = 0.
template <class T, int width, int sums, class Pair, class Finish> static ZELK_INLINE void
direct(int64_t n, const void *direct_table, void *work, reg<T, width> x0, const Pair &pair, const Finish &finish) {
  const T *roots = static_cast<const T *>(direct_table);
  const uint32_t *places = reinterpret_cast<const uint32_t *>(roots + 2 * n);
  T *pairs = static_cast<T *>(work);
  reg<T, width> y0 = x0;
  for (int64_t k = 1; k <= n / 2; ++k) {
    const auto both = pair(k);
    store(pairs + 2 * width * (k - 1), both);
    y0 += low_half(both);
  }
  finish(0, y0, reg<T, width>{});
  int64_t j = 1;
  for (; j + 3 <= n / 2; j += 4) outputs<T, width, sums, 4>(n, j, x0, roots, places, pairs, finish);
  const int64_t left = n / 2 + 1 - j;
  if (left == 3) outputs<T, width, sums, 3>(n, j, x0, roots, places, pairs, finish);
  if (left == 2) outputs<T, width, sums, 2>(n, j, x0, roots, places, pairs, finish);
  if (left == 1) outputs<T, width, sums, 1>(n, j, x0, roots, places, pairs, finish);
}

// ---- complex data ----

template <class T, kpx_dir dir, class Get, class Put> static ZELK_INLINE void
direct_complex(int64_t n, const void *direct_table, void *work, const Get &get, const Put &put) {
  using V = reg<T, 2>;
  auto pair = [&](int64_t k) {
    const V a = get(k), b = get(n - k);
    return halves<T, 2>::join(a + b, a - b);
  };
  direct<T, 2, 1>(n, direct_table, work, get(0), pair, [&](int64_t j, V c, V s) {
    if (j == 0) {
      put(0, c);
      return;
    }
    const V turned = turn<kpx_dir::inv>(inum<V>{s}).v; // directions differ in which output is which
    put(dir == kpx_dir::fwd ? j : n - j, V(c + turned));
    put(dir == kpx_dir::fwd ? n - j : j, V(c - turned));
  });
}

template <class T, kpx_dir dir>
void kpx_dft_direct_c(const T *src, T *dst, int64_t n, const void *direct_table, void *work) {
  using V = reg<T, 2>;
  direct_complex<T, dir>(
      n, direct_table, work, [=](int64_t k) { return load<V>(src + 2 * k); },
      [=](int64_t j, V y) { store(dst + 2 * j, y); });
}

template <class T, kpx_dir dir> void kpx_dft_direct_split(const T *src_re, const T *src_im, T *dst_re, T *dst_im,
                                                          int64_t n, const void *direct_table, void *work) {
  using V = reg<T, 2>;
  direct_complex<T, dir>(
      n, direct_table, work,
      [=](int64_t k) {
        return V{load<T>(src_re + k), load<T>(src_im + k)};
      },
      [=](int64_t j, V y) {
        store(dst_re + j, T(y[0]));
        store(dst_im + j, T(y[1]));
      });
}

// ---- real data ----

template <class T, kpx_dir dir>
void kpx_dft_direct_r(const T *src, T *dst, int64_t n, const void *direct_table, void *work) {
  auto pair = [=](int64_t k) {
    if constexpr (dir == kpx_dir::fwd) {
      const T a = load<T>(src + k), b = load<T>(src + n - k);
      return reg<T, 2>{a + b, a - b};
    } else { // a number of the spectrum stands for its mirror image, too
      return T(2) * load<reg<T, 2>>(src + 2 * k - 1);
    }
  };
  direct<T, 1, 2>(n, direct_table, work, load<T>(src), pair, [=](int64_t j, T c, T s) {
    if (j == 0) {
      store(dst, c);
    } else if constexpr (dir == kpx_dir::fwd) {
      store(dst + 2 * j - 1, c);
      store(dst + 2 * j, s);
    } else {
      store(dst + j, c + s);
      store(dst + n - j, c - s);
    }
  });
}

#define KERNELS(T, dir)                                                                                                \
  template void kpx_dft_direct_c<T, dir>(const T *, T *, int64_t, const void *, void *);                               \
  template void kpx_dft_direct_split<T, dir>(const T *, const T *, T *, T *, int64_t, const void *, void *);           \
  template void kpx_dft_direct_r<T, dir>(const T *, T *, int64_t, const void *, void *);
KERNELS(float, kpx_dir::fwd)
KERNELS(float, kpx_dir::inv)
KERNELS(double, kpx_dir::fwd)
KERNELS(double, kpx_dir::inv)

} // namespace zelk

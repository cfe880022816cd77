#include "kpx/direct.h"

namespace zelk {

// ---- complex numbers, one transform at a time ----

// C - iS and C + iS, given -S: the outputs j and n - j of a forward transform, the other way round of an inverse one.
template <kpx_dir dir, class V, class Put>
static ZELK_INLINE void put_pair(int64_t n, int64_t j, V c, V s, const Put &put) {
  const inum<V> turned = turn<kpx_dir::inv>(inum<V>{s});
  put(dir == kpx_dir::fwd ? j : n - j, c + turned.v);
  put(dir == kpx_dir::fwd ? n - j : j, c - turned.v);
}

template <kpx_dir dir, class T, class Get, class Put> static ZELK_INLINE void
direct_complex(int64_t n, const kpx_direct_table<T> &table, T *scratch, const Get &get, const Put &put) {
  using form = kpx_beside<T, 2>;
  using V = typename form::term;
  kpx_direct_sums<form, 1>(
      n, table, scratch, get, [](V a, V b) { return form::join(a + b, a - b); }, [&](V y) { put(0, y); },
      [&](int64_t j, V c, V s) { put_pair<dir>(n, j, c, s, put); });
}

template <class T, kpx_dir dir>
void kpx_dft_direct_c(const T *src, T *dst, int64_t n, const void *direct_table, void *work) {
  using V = reg<T, 2>;
  direct_complex<dir>(
      n, kpx_direct_table<T>(direct_table, n), static_cast<T *>(work), [=](int64_t k) { return load<V>(src + 2 * k); },
      [=](int64_t j, V y) { store(dst + 2 * j, y); });
}

template <class T, kpx_dir dir> void kpx_dft_direct_split(const T *src_re, const T *src_im, T *dst_re, T *dst_im,
                                                          int64_t n, const void *direct_table, void *work) {
  using V = reg<T, 2>;
  direct_complex<dir>(
      n, kpx_direct_table<T>(direct_table, n), static_cast<T *>(work),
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
  using form = kpx_beside<T, 1>;
  const kpx_direct_table<T> table(direct_table, n);
  T *scratch = static_cast<T *>(work);
  if constexpr (dir == kpx_dir::fwd) {
    kpx_direct_sums<form, 2>(
        n, table, scratch, [=](int64_t k) { return load<T>(src + k); },
        [](T a, T b) { return form::join(a + b, a - b); }, [=](T y) { store(dst, y); },
        [=](int64_t j, T re, T im) {
          store(dst + 2 * j - 1, re);
          store(dst + 2 * j, im);
        });
  } else { // the parts of each number of the spectrum, twice, are the pair
    kpx_direct_sums<form, 2>(
        n, table, scratch,
        [=](int64_t k) {
          return load<T>(src + (k == 0 ? 0 : k <= n / 2 ? 2 * k - 1 : 2 * (n - k)));
        },
        [](T re, T im) { return form::join(2 * re, 2 * im); }, [=](T y) { store(dst, y); },
        [=](int64_t j, T p, T q) {
          store(dst + j, p + q);
          store(dst + n - j, p - q);
        });
  }
}

// ---- mixed-radix passes ----

template <class T, kpx_dir dir> void kpx_dft_generic_first_pass(const T *src_re, const T *src_im, int step,
                                                                int64_t stride, T *dst, int32_t radix, int32_t count,
                                                                const void *direct_table, void *scratch) {
  using V = reg<T, 2>;
  for (int64_t s = 0; s < count; ++s, dst += 2 * radix) {
    const T *re = src_re + s * stride * step, *im = src_im + s * stride * step;
    const int64_t distance = stride * count * step;
    direct_complex<dir>(
        radix, kpx_direct_table<T>(direct_table, radix), static_cast<T *>(scratch),
        [=](int64_t k) {
          return V{load<T>(re + k * distance), load<T>(im + k * distance)};
        },
        [=](int64_t j, V y) { store(dst + 2 * j, y); });
  }
}

// w * x, or conj(w) * x, every step rounded.
template <kpx_dir dir, class V> static ZELK_INLINE V times_root(V w, V x) {
  const V across = imaginary_parts(w) * swap_pairs(x);
  return real_parts(w) * x + (dir == kpx_dir::fwd ? negate_real_parts(across) : negate_imaginary_parts(across));
}

// Groups of columns, as they lie in a register: their real parts, then their imaginary parts.
template <class V> static ZELK_INLINE V swap_halves(V v) {
  if constexpr (lanes<V> == 4)
    return __builtin_shufflevector(v, v, 2, 3, 0, 1);
  else
    return __builtin_shufflevector(v, v, 4, 5, 6, 7, 0, 1, 2, 3);
}
template <class V> static ZELK_INLINE V signs(lane_type<V> low, lane_type<V> high) {
  if constexpr (lanes<V> == 4)
    return V{low, low, high, high};
  else
    return V{low, low, low, low, high, high, high, high};
}
template <kpx_dir dir, class V> static ZELK_INLINE V times_grouped_root(V w, V x) {
  V re, im;
  if constexpr (lanes<V> == 4) {
    re = __builtin_shufflevector(w, w, 0, 1, 0, 1);
    im = __builtin_shufflevector(w, w, 2, 3, 2, 3);
  } else {
    re = __builtin_shufflevector(w, w, 0, 1, 2, 3, 0, 1, 2, 3);
    im = __builtin_shufflevector(w, w, 4, 5, 6, 7, 4, 5, 6, 7);
  }
  const V sign = dir == kpx_dir::fwd ? signs<V>(-1, 1) : signs<V>(1, -1);
  return re * x + sign * (im * swap_halves(x));
}

// Transforms the columns of a block, whose rows are `rest` elements long. put(row, column, y) takes a number, or a
// group of them.
template <class T, kpx_dir dir, class PutOne, class PutGroup>
static void generic_pass(const T *src, int64_t radix, int64_t rest, const void *direct_table, const void *twiddles,
                         void *scratch_at, const PutOne &put_one, const PutGroup &put_group) {
  const kpx_direct_table<T> table(direct_table, radix);
  const T *roots = static_cast<const T *>(twiddles);
  T *scratch = static_cast<T *>(scratch_at);
  if (kpx_grouped<T>(int32_t(rest))) {
    using form = kpx_columns<T>;
    using V = typename form::term;
    constexpr int group = lanes<V> / 2;
    for (int64_t q = 0; q < rest; q += group) {
      const T *column = src + 2 * q, *root = roots + 2 * radix * q;
      auto get = [=](int64_t k) {
        const V x = load<V>(column + 2 * k * rest);
        return k == 0 ? x : times_grouped_root<dir>(load<V>(root + 2 * k * group), x);
      };
      kpx_direct_sums<form, 1>(
          radix, table, scratch, get, [](V a, V b) { return form::join(a + b, a - b); },
          [&](V y) { put_group(0, q, y); },
          [&](int64_t j, V c, V s) {
            const V turned = signs<V>(-1, 1) * swap_halves(s);
            put_group(dir == kpx_dir::fwd ? j : radix - j, q, V(c + turned));
            put_group(dir == kpx_dir::fwd ? radix - j : j, q, V(c - turned));
          });
    }
  } else {
    using V = reg<T, 2>;
    for (int64_t q = 0; q < rest; ++q) {
      const T *column = src + 2 * q, *root = roots + 2 * radix * q;
      auto get = [=](int64_t k) {
        const V x = load<V>(column + 2 * k * rest);
        return k == 0 || q == 0 ? x : times_root<dir>(load<V>(root + 2 * k), x);
      };
      direct_complex<dir>(radix, table, scratch, get, [&](int64_t j, V y) { put_one(j, q, y); });
    }
  }
}

template <class T, kpx_dir dir> void kpx_dft_generic_pass(const T *src, T *dst, int32_t radix, int32_t rest,
                                                          const void *direct_table, const void *twiddles,
                                                          void *scratch) {
  auto put = [=](int64_t row, int64_t column, auto y) { store(dst + 2 * (row * rest + column), y); };
  generic_pass<T, dir>(src, radix, rest, direct_table, twiddles, scratch, put, put);
}

template <class T, kpx_dir dir> void kpx_dft_generic_pass_split(const T *src, T *dst_re, T *dst_im, int32_t radix,
                                                                int32_t rest, const void *direct_table,
                                                                const void *twiddles, void *scratch) {
  auto put = [=](int64_t row, int64_t column, auto y) {
    store(dst_re + row * rest + column, low_half(y));
    store(dst_im + row * rest + column, high_half(y));
  };
  generic_pass<T, dir>(src, radix, rest, direct_table, twiddles, scratch, put, put);
}

#define KERNELS(T, dir)                                                                                                \
  template void kpx_dft_direct_c<T, dir>(const T *, T *, int64_t, const void *, void *);                               \
  template void kpx_dft_direct_split<T, dir>(const T *, const T *, T *, T *, int64_t, const void *, void *);           \
  template void kpx_dft_direct_r<T, dir>(const T *, T *, int64_t, const void *, void *);                               \
  template void kpx_dft_generic_first_pass<T, dir>(const T *, const T *, int, int64_t, T *, int32_t, int32_t,          \
                                                   const void *, void *);                                              \
  template void kpx_dft_generic_pass<T, dir>(const T *, T *, int32_t, int32_t, const void *, const void *, void *);    \
  template void kpx_dft_generic_pass_split<T, dir>(const T *, T *, T *, int32_t, int32_t, const void *, const void *,  \
                                                   void *);
KERNELS(float, kpx_dir::fwd)
KERNELS(float, kpx_dir::inv)
KERNELS(double, kpx_dir::fwd)
KERNELS(double, kpx_dir::inv)

} // namespace zelk

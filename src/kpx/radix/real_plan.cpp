// Runs a mixed-radix plan over real data of odd length. All results between the passes are half spectra (see real.h),
// so a pass of radix r joins r spectra of m points into one, or splits it again. No pass works in place.
#include "kpx/radix/passes.h"

namespace zelk {

// Between the signal and the spectrum of as many real numbers as the radix has. get(r) reads them, put(r, y) takes the
// results; all are read before the first is put.
template <kpx_dir dir, int n, class Get, class Put>
static ZELK_INLINE void transform_real_rows(fixed_radix<n>, const Get &get, const Put &put) {
  decltype(get(0)) x[n];
#pragma GCC unroll 16
  for (int r = 0; r < n; ++r) x[r] = get(r);
  if constexpr (dir == kpx_dir::fwd)
    real_odd_forward(x, fixed_roots<n>());
  else
    real_odd_inverse(x, fixed_roots<n>());
#pragma GCC unroll 16
  for (int r = 0; r < n; ++r) put(r, x[r]);
}
template <kpx_dir dir, class T, class Get, class Put>
static ZELK_INLINE void transform_real_rows(const any_radix<T> &radix, const Get &get, const Put &put) {
  halves<decltype(get(0))> work[root_table<T>::most_pairs];
  transform_tabled_real<dir, 1>(radix.roots, work, get, put);
}

// ---- the pass next to the signal ----

// Transforms of `radix` points between a signal and spectra, which lie one behind the other: for each block and
// k < count, the signal's elements order[block] + k * stride + t * stride * count. Registers take one from each of
// several transforms.
template <kpx_dir dir, class Radix, class T> static void kpx_dft_signal_pass_r(const Radix &radix, const T *src, T *dst,
                                                                               int32_t stride, int32_t count,
                                                                               int32_t blocks, const int32_t *order) {
  using V = reg<T>;
  constexpr int w = lanes<V>;
  const int n = radix.length;
  const int64_t distance = int64_t(stride) * count;
  int32_t block = 0, k = 0;
  for (int64_t left = int64_t(blocks) * count, done = 0; left > 0; left -= w, done += w) {
    const int together = std::min<int64_t>(left, w);
    int64_t signal[w], spectrum[w]; // where each transform begins; lanes left over repeat the last one
    for (int i = 0; i < w; ++i) {
      if (i < together) {
        signal[i] = order[block] + int64_t(k) * stride;
        spectrum[i] = (done + i) * n;
        if (++k == count) k = 0, ++block;
      } else {
        signal[i] = signal[i - 1];
        spectrum[i] = spectrum[i - 1];
      }
    }
    constexpr bool forward = dir == kpx_dir::fwd;
    const int64_t *from = forward ? signal : spectrum, *to = forward ? spectrum : signal;
    const int64_t from_step = forward ? distance : 1, to_step = forward ? 1 : distance;
    const auto take = ZELK_EACH(int t) {
      V v{};
#pragma GCC unroll 8
      for (int i = 0; i < w; ++i) v[i] = load<T>(src + from[i] + t * from_step);
      return v;
    };
    const auto give = ZELK_EACH(int t, V y) {
#pragma GCC unroll 8
      for (int i = 0; i < w; ++i) store(dst + to[i] + t * to_step, T(y[i]));
    };
    transform_real_rows<dir>(radix, take, give);
  }
}

// ---- the passes between spectra ----

// Harmonics k, k - 1 ... from the conjugates of k, k + 1 ...
template <class V> static ZELK_INLINE inum<V> mirrored(inum<V> x) {
  if constexpr (lanes<V> == 8)
    x.v = __builtin_shufflevector(x.v, x.v, 6, 7, 4, 5, 2, 3, 0, 1);
  else if constexpr (lanes<V> == 4)
    x.v = __builtin_shufflevector(x.v, x.v, 2, 3, 0, 1);
  return {negate_imaginary(x.v)};
}

// Column k of the short spectra, and as many behind it as C holds, against harmonics k, l * m + k and l * m - k of the
// long one. The butterfly is that of complex data; of its outputs, or inputs, the last half are conjugates.
template <kpx_dir dir, class C, class Radix, class T> static ZELK_INLINE void
spectrum_columns(const Radix &radix, const T *src, T *dst, int64_t m, int64_t k, const T *twiddles) {
  constexpr int w = sizeof(C) / (2 * sizeof(T));
  const int n = radix.length, rows = radix.twiddled_rows;
  const auto short_at = ZELK_EACH(int r) { return r * m + 2 * k - 1; };
  const auto long_at = ZELK_EACH(int r) { return 2 * (2 * r < n ? r * m + k : (n - r) * m - k - w + 1) - 1; };
  const auto twiddle_at = ZELK_EACH(int r) {
    const interleaved_source<T> row{twiddles + 2 * (k * rows + r - (n - rows))};
    const int64_t columns[] = {0, rows, 2 * rows, 3 * rows};
    if constexpr (w == 1)
      return C{one_at(row)};
    else
      return C{gather(row, columns)};
  };
  const auto take = ZELK_EACH(int r) {
    if constexpr (dir == kpx_dir::fwd) {
      const C x = columns_at<C>(src + short_at(r), group<T>);
      return r > 0 ? twiddle<dir>(twiddle_at(r), x) : x;
    } else {
      const C x = columns_at<C>(src + long_at(r), group<T>);
      return 2 * r > n ? mirrored(x) : x;
    }
  };
  const auto give = ZELK_EACH(int r, C y) {
    if constexpr (dir == kpx_dir::fwd) {
      store(dst + long_at(r), 2 * r > n ? mirrored(y).v : y.v);
    } else {
      if (r > 0) { // the products with the real part are rounded, the others fused
        const C t = twiddle_at(r);
        y.v = fma_alternating<dir>(imaginary_parts(y.v), swap_pairs(t.v), real_parts(y.v) * t.v);
      }
      store(dst + short_at(r), y.v);
    }
  };
  transform_rows<dir>(radix, take, give);
}

template <kpx_dir dir, class Radix, class T>
static void kpx_dft_pass_r(const Radix &radix, const T *src, T *dst, int64_t m, int32_t blocks, const T *twiddles) {
  constexpr bool forward = dir == kpx_dir::fwd;
  constexpr int w = group<T>; // columns in a register
  const int64_t columns = (m - 1) / 2;
  for (int32_t b = 0; b < blocks; ++b, src += radix.length * m, dst += radix.length * m) {
    const auto short_at = ZELK_EACH(int r) { return r * m; };
    const auto long_at = ZELK_EACH(int r) { return (r + 1) / 2 * 2 * m - r % 2; };
    // Harmonic 0 of the short spectra is real.
    transform_real_rows<dir>(
        radix, ZELK_EACH(int r) { return load<T>(src + (forward ? short_at(r) : long_at(r))); },
        ZELK_EACH(int r, T y) { store(dst + (forward ? long_at(r) : short_at(r)), y); });
    if (columns >= w) { // the last register may do some columns again
      for (int64_t k = 1; k <= columns; k += w)
        spectrum_columns<dir, inum<reg<T>>>(radix, src, dst, m, std::min(k, columns - w + 1), twiddles);
    } else {
      for (int64_t k = 1; k <= columns; ++k) spectrum_columns<dir, inum<reg<T, 2>>>(radix, src, dst, m, k, twiddles);
    }
  }
}

// ---- the plan ----

template <kpx_dir dir, class T>
static void run_signal_pass(const kpx_dft_spec<T> &spec, const T *src, T *dst, int32_t blocks) {
  const kpx_dft_factor &last = spec.factors[spec.factor_top];
  const auto pass = [&](const auto &radix) {
    kpx_dft_signal_pass_r<dir>(radix, src, dst, last.stride, last.radix, blocks, spec.input_order);
  };
  with_radix<T, 3, 5, 7, 11, 13>(last.rest, spec.factors[spec.factor_top + 1].direct_table, pass);
}

template <kpx_dir dir, class T>
static void run_spectrum_pass(const kpx_dft_spec<T> &spec, int32_t stage, const T *src, T *dst, int32_t blocks) {
  const kpx_dft_factor &f = spec.factors[stage];
  const auto pass = [&](const auto &radix) {
    kpx_dft_pass_r<dir>(radix, src, dst, f.rest, blocks, static_cast<const T *>(f.twiddles));
  };
  with_radix<T, 3, 5, 7, 11, 13>(f.radix, f.direct_table, pass);
}

// The transform of the points that `stage` and those behind it cover. A long one is split into its parts, which are
// finished one after the other; what fits the cache is swept pass by pass. `work` has room for the points twice.
template <class T>
static void kpx_dft_mixed_fwd_rec_r(const kpx_dft_spec<T> &spec, int32_t stage, const T *src, T *dst, T *work) {
  const kpx_dft_factor &f = spec.factors[stage];
  const int32_t top = spec.factor_top;
  const int64_t size = int64_t(f.radix) * f.rest;
  if (stage == top) {
    run_signal_pass<kpx_dir::fwd>(spec, src, work, 1);
  } else if (size > kpx_limits<T>::sweep) {
    for (int32_t r = 0; r < f.radix; ++r)
      kpx_dft_mixed_fwd_rec_r(spec, stage + 1, src + int64_t(r) * f.stride, work + int64_t(r) * f.rest, work + size);
  } else {
    T *from = work, *to = work + size;
    run_signal_pass<kpx_dir::fwd>(spec, src, from, spec.factors[top].batch);
    for (int32_t k = top; k > stage; --k, std::swap(from, to))
      run_spectrum_pass<kpx_dir::fwd>(spec, k, from, to, spec.factors[k].batch);
    work = from;
  }
  run_spectrum_pass<kpx_dir::fwd>(spec, stage, work, dst, 1);
}

// The same steps backwards.
template <class T>
static void kpx_dft_mixed_inv_rec_r(const kpx_dft_spec<T> &spec, int32_t stage, const T *src, T *dst, T *work) {
  const kpx_dft_factor &f = spec.factors[stage];
  const int32_t top = spec.factor_top;
  const int64_t size = int64_t(f.radix) * f.rest;
  run_spectrum_pass<kpx_dir::inv>(spec, stage, src, work, 1);
  if (stage == top) {
    run_signal_pass<kpx_dir::inv>(spec, work, dst, 1);
  } else if (size > kpx_limits<T>::sweep) {
    for (int32_t r = 0; r < f.radix; ++r)
      kpx_dft_mixed_inv_rec_r(spec, stage + 1, work + int64_t(r) * f.rest, dst + int64_t(r) * f.stride, work + size);
  } else {
    T *from = work, *to = work + size;
    for (int32_t k = stage + 1; k <= top; ++k, std::swap(from, to))
      run_spectrum_pass<kpx_dir::inv>(spec, k, from, to, spec.factors[k].batch);
    run_signal_pass<kpx_dir::inv>(spec, from, dst, spec.factors[top].batch);
  }
}

template <class T, kpx_dir dir> void kpx_dft_mixed_r(const kpx_dft_spec<T> *spec, const T *src, T *dst, void *work) {
  if constexpr (dir == kpx_dir::fwd)
    kpx_dft_mixed_fwd_rec_r(*spec, 0, src, dst, static_cast<T *>(work));
  else
    kpx_dft_mixed_inv_rec_r(*spec, 0, src, dst, static_cast<T *>(work));
}

template void kpx_dft_mixed_r<double, kpx_dir::fwd>(const kpx_dft_spec<double> *, const double *, double *, void *);
template void kpx_dft_mixed_r<double, kpx_dir::inv>(const kpx_dft_spec<double> *, const double *, double *, void *);
template void kpx_dft_mixed_r<float, kpx_dir::fwd>(const kpx_dft_spec<float> *, const float *, float *, void *);
template void kpx_dft_mixed_r<float, kpx_dir::inv>(const kpx_dft_spec<float> *, const float *, float *, void *);

} // namespace zelk

// Straight-line transforms of real data, lengths 1 to 16 and 32. A scaled forward member multiplies the first sums and
// differences by its factor, an inverse one the inputs or their first sums.
#include "kpx/radix/real.h"
#include "kpx/short/tables.h"

namespace zelk {

// Transforms real numbers in a local array: kpx_dft_small_r loads them, runs real_forward or
// real_inverse in place and stores the result. Those two choose a method by length at compile
// time: powers of two recurse into halves, 9 has its own code, other odd lengths below 15 use the
// odd-length routines, and 6, 10, 12, 14 and 15 split into coprime factors. All parts share one
// packed spectrum, reached through harmonic and set_harmonic: the real harmonic 0, then the real
// and imaginary parts of each next one, with a lone real number last for even lengths. Inverses
// don't divide by the length.
template <int n, bool scaled, class T> ZELK_INLINE void real_forward(T (&x)[n], T factor);
// `member` is the length of the whole transform, of which this one may be a part.
template <int n, bool scaled, int member = n, class T> ZELK_INLINE void real_inverse(T (&x)[n], T factor);

// ---- powers of two: the even harmonics are those of a half as long signal ----

// (cos -+ i sin) * x for e / n of a turn. An eighth of a turn takes plain products.
template <int n, kpx_dir dir, bool fused, class T> ZELK_INLINE split<T> rotate_real(int e, split<T> x) {
  const split<T> t = turn<dir>(x);
  const T cosine = T(root_of(n, e).cosine), sine = T(root_of(n, e).sine);
  if (e == 0) return x;
  // Sine and cosine are equal here, as for n = 16 and e = 2, so one factor can be taken out of the
  // sum.
  if (8 * e == n) return cosine * (x + t);
  return fused ? fma(cosine, x, sine * t) : cosine * x + sine * t;
}

template <int n, kpx_dir dir, bool scaled, class T> ZELK_INLINE void odd_harmonics(split<T> (&z)[n], T factor) {
  if constexpr (n == 8)
    butterfly8<dir, eighths::results, scaled>(z, root_half<T>, factor);
  else
    transform<n, dir, scaled ? scale_at::sums : scale_at::nowhere>(z, factor);
}

template <int n, bool scaled, class T> ZELK_INLINE void power_of_two_forward(T (&x)[n], T factor) {
  constexpr int h = n / 2, q = n / 4;
  T a[h], b[h];
#pragma GCC unroll 16
  for (int j = 0; j < h; ++j) {
    a[j] = x[j] + x[j + h];
    b[j] = x[j] - x[j + h];
    // Both branches are scaled here, which is why the calls below pass scaled = false.
    if constexpr (scaled) a[j] = a[j] * factor, b[j] = b[j] * factor;
  }
  real_forward<h, false>(a, factor);
#pragma GCC unroll 16
  for (int k = 0; k <= q; ++k) set_harmonic(x, 2 * k, harmonic(a, k));
  split<T> z[q];
#pragma GCC unroll 16
  // In harmonics 4m + 1, elements q apart differ by a factor of -i. Two real differences therefore
  // fold into one complex number, and q points suffice.
  for (int j = 0; j < q; ++j) z[j] = rotate_real<n, kpx_dir::fwd, true>(j, split<T>{b[j], -b[j + q]});
  odd_harmonics<q, kpx_dir::fwd, false>(z, factor);
#pragma GCC unroll 16
  // n = 16 gives harmonics 1, 5, 9 and 13. The last two are the conjugates of 7 and 3, so the odd
  // harmonics are complete.
  for (int m = 0; m < q; ++m) set_harmonic(x, 4 * m + 1, z[m]);
}

template <int n, bool scaled, int member, class T> ZELK_INLINE void power_of_two_inverse(T (&x)[n], T factor) {
  constexpr int h = n / 2, q = n / 4;
  // This tests member, not n, so that the inner transforms of 8 and 4 numbers round like the 16
  // they belong to.
  constexpr bool fused = !(member == 16 && scaled && sizeof(T) == 4); // this one member rounds both products
  T u[h];
  split<T> z[q];
#pragma GCC unroll 16
  for (int k = 0; k <= q; ++k) set_harmonic(u, k, harmonic(x, 2 * k));
#pragma GCC unroll 16
  for (int m = 0; m < q; ++m) z[m] = harmonic(x, 4 * m + 1);
  real_inverse<h, scaled, member>(u, factor);
  odd_harmonics<q, kpx_dir::inv, scaled>(z, factor);
#pragma GCC unroll 16
  for (int j = 0; j < q; ++j) {
    // A harmonic and its conjugate add up to twice a real part. Half a period later the odd
    // harmonics change sign; a quarter later those of 4m + 1 are multiplied by i, which makes
    // -v.im the real part.
    const split<T> v = T(2) * rotate_real<n, kpx_dir::inv, fused>(j, z[j]);
    x[j] = u[j] + v.re;
    x[j + h] = u[j] - v.re;
    x[j + q] = u[j + q] - v.im;
    x[j + q + h] = u[j + q] + v.im;
  }
}

// ---- coprime factors p * q: as in transform_composite, but conjugate results are formed once ----

template <int n> constexpr int output_at(int k, int l) { // the harmonic that is k modulo p and l modulo q
  constexpr int p = first_factor(n), q = n / p;
  // If 15 is split into p = 3 and q = 5, k = 2 and l = 1 give 2 * 10 + 1 * 6 = 26, which is
  // harmonic 11. This needs p and q to be coprime.
  return (k * one_modulo(p, q) + l * one_modulo(q, p)) % n;
}

template <int n, bool scaled, class T> ZELK_INLINE void composite_forward(T (&x)[n], T factor) {
  constexpr int p = first_factor(n), q = n / p;
  T group[q][p], sums[q];
#pragma GCC unroll 16
  for (int j = 0; j < q; ++j) {
#pragma GCC unroll 16
    // With this order of inputs, harmonic (k, l) turns by jl / q + mk / p, so no twiddles are
    // needed between the stages.
    for (int m = 0; m < p; ++m) group[j][m] = x[(p * j + q * m) % n];
    real_forward<p, scaled>(group[j], factor);
    sums[j] = group[j][0];
  }
  real_forward<q, false>(sums, factor);
#pragma GCC unroll 16
  for (int l = 0; l <= q / 2; ++l) set_harmonic(x, output_at<n>(0, l), harmonic(sums, l));
#pragma GCC unroll 16
  // Rows k and p - k are conjugates, so k can stop at p / 2 while l runs through all q.
  for (int k = 1; k <= p / 2; ++k) {
    split<T> across[q];
#pragma GCC unroll 16
    for (int j = 0; j < q; ++j) across[j] = harmonic(group[j], k);
    transform<q, kpx_dir::fwd>(across);
#pragma GCC unroll 16
    for (int l = 0; l < q; ++l) set_harmonic(x, output_at<n>(k, l), across[l]);
  }
}

template <int n, class T> ZELK_INLINE void composite_inverse(T (&x)[n]) {
  constexpr int p = first_factor(n), q = n / p;
  T across[p][q];
#pragma GCC unroll 16
  for (int l = 0; l <= q / 2; ++l) {
    if (l == 0 || 2 * l == q) { // these harmonics are a spectrum themselves
      T y[p];
#pragma GCC unroll 16
      for (int k = 0; k <= p / 2; ++k) set_harmonic(y, k, harmonic(x, output_at<n>(k, l)));
      real_inverse<p, false>(y, T());
#pragma GCC unroll 16
      for (int t = 0; t < p; ++t) set_harmonic(across[t], l, split<T>{y[t], 0});
    } else {
      // The conjugates of these values belong to q - l, so the p values have no symmetry among
      // themselves and need a complex transform.
      split<T> z[p];
#pragma GCC unroll 16
      for (int k = 0; k < p; ++k) z[k] = harmonic(x, output_at<n>(k, l));
      transform<p, kpx_dir::inv>(z);
#pragma GCC unroll 16
      for (int t = 0; t < p; ++t) set_harmonic(across[t], l, z[t]);
    }
  }
#pragma GCC unroll 16
  for (int t = 0; t < p; ++t) {
    // Each across[t] is now a packed spectrum of q real numbers. T() goes unused, as real_inverse
    // has already scaled the inputs where needed.
    real_inverse<q, false>(across[t], T());
#pragma GCC unroll 16
    for (int j = 0; j < q; ++j) x[(p * j + q * t) % n] = across[t][j];
  }
}

// ---- 9 = 3 * 3: the sine of a third is part of the twiddles ----

template <bool scaled, class T> ZELK_INLINE void nine_forward(T (&x)[9], T factor) {
  constexpr T third = T(detail::roots_of_prime<3>::sine[0]);
  constexpr T cosine[] = {0, T(root_of(9, 1).cosine), T(root_of(9, 2).cosine)};
  constexpr T sine[] = {0, T(root_of(9, 1).sine), T(root_of(9, 2).sine)};
  // Cosines and sines of the twiddles times `third`, which saves a multiplication below. Entry 0
  // is unused, as r = 0 has no twiddle. For float the last sine is a product of two rounded
  // values.
  constexpr T cosine_third[] = {0, T(0.6634139481689384), T(0.1503837331804353)};
  constexpr T sine_third[] = {0, T(0.5566703992264194), sizeof(T) == 8 ? T(0.8528685319524432) : sine[2] * third};
  T sums[3];
  split<T> z[3];
#pragma GCC unroll 3
  for (int r = 0; r < 3; ++r) {
    T x0 = x[r], u = x[r + 3] + x[r + 6], v = x[r + 3] - x[r + 6];
    if constexpr (scaled) x0 = x0 * factor, u = u * factor, v = v * factor;
    sums[r] = x0 + u;
    const T c = fma(T(-0.5), u, x0);
    z[r] = r == 0 ? split<T>{c, -third * v}
                  : split<T>{fma(cosine[r], c, -(sine_third[r] * v)), fma(-sine[r], c, -(cosine_third[r] * v))};
  }
  real_odd_forward(sums, fixed_roots<3>());
  set_harmonic(x, 0, harmonic(sums, 0));
  set_harmonic(x, 3, harmonic(sums, 1));
  transform<3, kpx_dir::fwd>(z);
#pragma GCC unroll 3
  // Harmonic 7 is the conjugate of 2, which completes 0 to 4.
  for (int m = 0; m < 3; ++m) set_harmonic(x, 3 * m + 1, z[m]);
}

template <class T> ZELK_INLINE void nine_inverse(T (&x)[9]) {
  // Harmonic k lies at 2k - 1 and 2k, so harmonic 3 is x[5] and x[6].
  T u[3] = {x[0], x[5], x[6]};
  split<T> v[3] = {harmonic(x, 1), harmonic(x, 4), harmonic(x, 7)};
  real_odd_inverse(u, fixed_roots<3>());
  transform<3, kpx_dir::inv>(v);
#pragma GCC unroll 3
  for (int r = 0; r < 3; ++r) {
    if (r > 0) v[r] = rotate<kpx_dir::inv>(root_of(9, r), v[r]);
    T y[3] = {u[r], v[r].re, v[r].im};
    real_odd_inverse(y, fixed_roots<3>());
#pragma GCC unroll 3
    for (int q = 0; q < 3; ++q) x[r + 3 * q] = y[q];
  }
}

// ---- all lengths ----

template <int n, bool scaled, class T> ZELK_INLINE void real_forward(T (&x)[n], [[maybe_unused]] T factor) {
  if constexpr (n == 1) {
    if constexpr (scaled) x[0] = x[0] * factor;
  } else if constexpr (n == 2) {
    const T sum = x[0] + x[1], difference = x[0] - x[1];
    x[0] = scaled ? sum * factor : sum;
    x[1] = scaled ? difference * factor : difference;
  } else if constexpr ((n & (n - 1)) == 0) {
    power_of_two_forward<n, scaled>(x, factor);
  } else if constexpr (n == 9) {
    nine_forward<scaled>(x, factor);
  } else if constexpr (n % 2 && n < 15) {
    // These are 3, 5, 7, 11 and 13; 9 was taken above.
    real_odd_forward<scaled>(x, fixed_roots<n>(), factor);
  } else {
    composite_forward<n, scaled>(x, factor);
  }
}

template <int n, bool scaled, int member, class T> ZELK_INLINE void real_inverse(T (&x)[n], T factor) {
  // Scaling the inputs first lets the methods for these lengths do without a factor. Powers of two
  // pass it down instead.
  if constexpr ((n & (n - 1)) != 0 && scaled) {
#pragma GCC unroll 16
    for (T &y : x) y = y * factor;
  }
  if constexpr (n <= 2)
    real_forward<n, scaled>(x, factor);
  else if constexpr ((n & (n - 1)) == 0)
    power_of_two_inverse<n, scaled, member>(x, factor);
  else if constexpr (n == 9)
    nine_inverse(x);
  else if constexpr (n % 2 && n < 15)
    real_odd_inverse(x, fixed_roots<n>());
  else
    composite_inverse(x);
}

template <class T, int n, kpx_dir dir, bool scaled> static void kpx_dft_small_r(const T *src, T *dst, T factor) {
  // Working on a copy allows dst to be src.
  T x[n];
#pragma GCC unroll 32
  for (int i = 0; i < n; ++i) x[i] = load<T>(src + i);
  if constexpr (dir == kpx_dir::fwd)
    real_forward<n, scaled>(x, factor);
  else
    real_inverse<n, scaled>(x, factor);
#pragma GCC unroll 32
  for (int i = 0; i < n; ++i) store(dst + i, x[i]);
}

template <class T>
kpx_small_c<T> *const kpx_small_kernels<T>::r[2][2][16] = ZELK_KPX_ROWS(ZELK_KPX_LENGTHS, kpx_dft_small_r, T);
template <class T>
kpx_small_c<T> *const kpx_small_kernels<T>::order_r[2][2][6] = ZELK_KPX_ROWS(ZELK_KPX_ORDERS_TO_5, kpx_dft_small_r, T);

template kpx_small_c<double> *const kpx_small_kernels<double>::r[2][2][16];
template kpx_small_c<double> *const kpx_small_kernels<double>::order_r[2][2][6];
template kpx_small_c<float> *const kpx_small_kernels<float>::r[2][2][16];
template kpx_small_c<float> *const kpx_small_kernels<float>::order_r[2][2][6];

} // namespace zelk

// Straight-line transforms of real numbers to their spectra and back, for 1 to 64 points; rader.h has the longer
// primes.
//
// A number V may be a register of several that go the same way: they are added, subtracted and multiplied by real
// constants, nothing else. So a complex number in one register passes for a real number, with a spectrum of its own.
#pragma once

#include "kpx/butterfly.h"

namespace zelk::codelets {

// cos and sin of 2 pi e / n, rounded once.
struct root {
  double cosine, sine;
};
constexpr root root_of(int n, int e) {
  const long double angle = 2 * 3.14159265358979323846264338327950288L * e / n;
  return {double(__builtin_cosl(angle)), double(__builtin_sinl(angle))};
}
template <int n> struct root_table {
  root at[n];
  constexpr root_table() : at() {
    for (int e = 0; e < n; ++e) at[e] = root_of(n, e);
  }
};
template <int n> inline constexpr root_table<n> roots;

// The spectrum of n real numbers: bins 0 to n/2. The first one is real, the last one of an even length, too, and
// their imaginary parts aren't set.
template <int n, class V> struct spectrum {
  split<V> bin[n / 2 + 1];
  ZELK_INLINE split<V> get(int k) const { return 2 * k <= n ? bin[k] : split<V>{bin[n - k].re, -bin[n - k].im}; }
  ZELK_INLINE void set(int k, split<V> z) { bin[2 * k <= n ? k : n - k] = 2 * k <= n ? z : split<V>{z.re, -z.im}; }
};
constexpr bool is_real_bin(int n, int k) { return k == 0 || 2 * k == n; }

// X_k = sum of x_j exp(-2 pi i jk/n).
template <int n, class V> ZELK_INLINE spectrum<n, V> analyse(const V (&x)[n]);
// x_j = sum over the bins of the real part of X_k exp(2 pi i jk/n): every bin counts once.
template <int n, class V> ZELK_INLINE void synthesise(const spectrum<n, V> &s, V (&x)[n]);

// ---- complex numbers: the spectra of both parts ----

template <int n, class V> ZELK_INLINE void transform(split<V> (&z)[n]) {
  V re[n], im[n];
#pragma GCC unroll 64
  for (int j = 0; j < n; ++j) re[j] = z[j].re, im[j] = z[j].im;
  const spectrum<n, V> a = analyse(re), b = analyse(im);
#pragma GCC unroll 64
  for (int k = 0; k <= n / 2; ++k) {
    if (is_real_bin(n, k)) {
      z[k] = {a.bin[k].re, b.bin[k].re};
    } else {
      z[k] = {a.bin[k].re - b.bin[k].im, a.bin[k].im + b.bin[k].re};
      z[n - k] = {a.bin[k].re + b.bin[k].im, b.bin[k].re - a.bin[k].im};
    }
  }
}
template <int n, class V> ZELK_INLINE void transform_back(split<V> (&z)[n]) {
  transform(z);
#pragma GCC unroll 64
  for (int k = 1; 2 * k < n; ++k) std::swap(z[k], z[n - k]);
}

// exp(-+2 pi i e/n) * z, for less than a quarter of a turn in even lengths.
template <int n, kpx_dir dir, class V> ZELK_INLINE split<V> rotate(int e, split<V> z) {
  if (e == 0) return z;
  const split<V> t = turn<dir>(z);
  const root w = roots<n>.at[e];
  return 8 * e == n ? w.cosine * (z + t) : fma(w.cosine, z, w.sine * t);
}

// ---- the odd bins of 2h numbers whose second half is the first one negated ----

// Bins 1, 3 ... up to h, the others are their conjugates.
template <int h, class V> struct odd_bins {
  static constexpr int count = h / 2 + h % 2;
  split<V> bin[count]; // the last one of an odd h is real
};

template <int h, class V> ZELK_INLINE odd_bins<h, V> analyse_odd(const V (&x)[h]) {
  odd_bins<h, V> s;
  if constexpr (h % 2) { // every second sign changed, they are the bins of h numbers
    V y[h];
#pragma GCC unroll 64
    for (int j = 0; j < h; ++j) y[j] = j % 2 ? -x[j] : x[j];
    const spectrum<h, V> t = analyse(y);
#pragma GCC unroll 64
    for (int k = 0; k < s.count; ++k) s.bin[k] = t.get((k + h / 2 + 1) % h);
  } else {
    constexpr int q = h / 2;
    split<V> z[q];
#pragma GCC unroll 64
    for (int j = 0; j < q; ++j) z[j] = rotate<2 * h, kpx_dir::fwd>(j, split<V>{x[j], -x[j + q]});
    transform(z);
#pragma GCC unroll 64
    for (int m = 0; m < q; ++m) { // bin 4m + 1
      if (4 * m + 1 < h)
        s.bin[2 * m] = z[m];
      else
        s.bin[h - 1 - 2 * m] = {z[m].re, -z[m].im};
    }
  }
  return s;
}

template <int h, class V> ZELK_INLINE void synthesise_odd(const odd_bins<h, V> &s, V (&x)[h]) {
  if constexpr (h % 2) {
    spectrum<h, V> t;
#pragma GCC unroll 64
    for (int k = 0; k < s.count; ++k) t.set((k + h / 2 + 1) % h, s.bin[k]);
    synthesise(t, x);
#pragma GCC unroll 64
    for (int j = 1; j < h; j += 2) x[j] = -x[j];
  } else {
    constexpr int q = h / 2;
    split<V> z[q];
#pragma GCC unroll 64
    for (int m = 0; m < q; ++m)
      z[m] = 4 * m + 1 < h ? s.bin[2 * m] : split<V>{s.bin[h - 1 - 2 * m].re, -s.bin[h - 1 - 2 * m].im};
    transform_back(z);
#pragma GCC unroll 64
    for (int j = 0; j < q; ++j) {
      const split<V> y = rotate<2 * h, kpx_dir::inv>(j, z[j]);
      x[j] = y.re;
      x[j + q] = -y.im;
    }
  }
}

// ---- odd primes p: sums and differences of the pairs j, p - j ----

// What the pairs give: x0 + sum of cos(2 pi jk/p) * sums[j], and sum of sin(2 pi jk/p) * differences[j], for j and k
// from 1 to p/2. In [0] it returns x0 + sum of sums[j].
template <int p, class V> ZELK_INLINE void weigh_pairs_by_rader(V (&even)[p / 2 + 1], V (&odd)[p / 2 + 1]);

template <int p, class V> ZELK_INLINE void weigh_pairs(V (&even)[p / 2 + 1], V (&odd)[p / 2 + 1]) {
  constexpr int h = p / 2;
  if constexpr (p > 11) {
    weigh_pairs_by_rader<p>(even, odd);
  } else {
    V sums[h + 1], differences[h + 1];
    V total = even[1];
#pragma GCC unroll 64
    for (int j = 0; j <= h; ++j) {
      sums[j] = even[j], differences[j] = odd[j];
      if (j > 1) total = total + even[j];
    }
    even[0] = sums[0] + total;
#pragma GCC unroll 64
    for (int k = 1; k <= h; ++k) {
      even[k] = sums[0];
#pragma GCC unroll 64
      for (int j = 1; j <= h; ++j) {
        const root w = roots<p>.at[j * k % p];
        even[k] = fma(broadcast<V>(w.cosine), sums[j], even[k]);
        odd[k] = j == 1 ? broadcast<V>(w.sine) * differences[1] : fma(broadcast<V>(w.sine), differences[j], odd[k]);
      }
    }
  }
}

// ---- other odd factors: p points in each of q groups, then q points across them ----

constexpr bool is_prime(int n) {
  for (int d = 2; d * d <= n; ++d) {
    if (n % d == 0) return false;
  }
  return n > 1;
}
// The power of the smallest prime that divides n, or that prime, if nothing else does.
constexpr int first_factor(int n) {
  int prime = 2, power = 1;
  while (n % prime) ++prime;
  for (int rest = n; rest % prime == 0; rest /= prime) power *= prime;
  return power == n ? prime : power;
}

// Coprime factors need no twiddles: groups and bins are picked so that all of them are 1.
template <int n> struct two_factors {
  static constexpr int p = first_factor(n), q = n / p;
  static constexpr bool coprime = q % p != 0;
  static constexpr int input(int j, int m) { return coprime ? (p * j + q * m) % n : j + q * m; }
  static constexpr int bin(int k, int l) { // k modulo p, and l modulo q
    if (!coprime) return k + p * l;
    int b = k;
    while (b % q != l) b += p;
    return b;
  }
};

template <int n, class V> ZELK_INLINE spectrum<n, V> analyse_composite(const V (&x)[n]) {
  using s = two_factors<n>;
  constexpr int p = s::p, q = s::q;
  spectrum<p, V> group[q];
#pragma GCC unroll 64
  for (int j = 0; j < q; ++j) {
    V y[p];
#pragma GCC unroll 64
    for (int m = 0; m < p; ++m) y[m] = x[s::input(j, m)];
    group[j] = analyse(y);
  }
  spectrum<n, V> result;
#pragma GCC unroll 64
  for (int k = 0; k <= p / 2; ++k) {
    if (is_real_bin(p, k)) {
      V y[q];
#pragma GCC unroll 64
      for (int j = 0; j < q; ++j) y[j] = group[j].bin[k].re;
      const spectrum<q, V> across = analyse(y);
#pragma GCC unroll 64
      for (int l = 0; l <= q / 2; ++l) result.set(s::bin(k, l), across.bin[l]);
    } else {
      split<V> z[q];
#pragma GCC unroll 64
      for (int j = 0; j < q; ++j) z[j] = rotate<n, kpx_dir::fwd>(s::coprime ? 0 : j * k, group[j].bin[k]);
      transform(z);
#pragma GCC unroll 64
      for (int l = 0; l < q; ++l) result.set(s::bin(k, l), z[l]);
    }
  }
  return result;
}

// The same steps back.
template <int n, class V> ZELK_INLINE void synthesise_composite(const spectrum<n, V> &spectrum_of_x, V (&x)[n]) {
  using s = two_factors<n>;
  constexpr int p = s::p, q = s::q;
  spectrum<p, V> group[q];
#pragma GCC unroll 64
  for (int k = 0; k <= p / 2; ++k) {
    if (is_real_bin(p, k)) {
      spectrum<q, V> across;
      V y[q];
#pragma GCC unroll 64
      for (int l = 0; l <= q / 2; ++l) across.bin[l] = spectrum_of_x.get(s::bin(k, l));
      synthesise(across, y);
#pragma GCC unroll 64
      for (int j = 0; j < q; ++j) group[j].bin[k].re = y[j];
    } else {
      split<V> z[q];
#pragma GCC unroll 64
      for (int l = 0; l < q; ++l) z[l] = spectrum_of_x.get(s::bin(k, l));
      transform_back(z);
#pragma GCC unroll 64
      for (int j = 0; j < q; ++j) group[j].bin[k] = rotate<n, kpx_dir::inv>(s::coprime ? 0 : j * k, z[j]);
    }
  }
#pragma GCC unroll 64
  for (int j = 0; j < q; ++j) {
    V y[p];
    synthesise(group[j], y);
#pragma GCC unroll 64
    for (int m = 0; m < p; ++m) x[s::input(j, m)] = y[m];
  }
}

// ---- all lengths ----

// Lengths whose even and odd bins come from the sums and differences of their halves.
constexpr bool halves(int n) { return n % 4 == 2 || (n & (n - 1)) == 0; }

template <int n, class V> ZELK_INLINE spectrum<n, V> analyse(const V (&x)[n]) {
  constexpr int h = n / 2;
  spectrum<n, V> s;
  if constexpr (n == 1) {
    s.bin[0].re = x[0];
  } else if constexpr (halves(n)) {
    V sums[h], differences[h];
#pragma GCC unroll 64
    for (int j = 0; j < h; ++j) sums[j] = x[j] + x[j + h], differences[j] = x[j] - x[j + h];
    const spectrum<h, V> even = analyse(sums);
    const odd_bins<h, V> odd = analyse_odd(differences);
#pragma GCC unroll 64
    for (int k = 0; k <= h; ++k) s.bin[k] = k % 2 ? odd.bin[k / 2] : even.bin[k / 2];
  } else if constexpr (is_prime(n)) {
    V even[h + 1], odd[h + 1];
    even[0] = x[0];
#pragma GCC unroll 64
    for (int j = 1; j <= h; ++j) even[j] = x[j] + x[n - j], odd[j] = x[j] - x[n - j];
    weigh_pairs<n>(even, odd);
    s.bin[0].re = even[0];
#pragma GCC unroll 64
    for (int k = 1; k <= h; ++k) s.bin[k] = {even[k], -odd[k]};
  } else {
    return analyse_composite(x);
  }
  return s;
}

template <int n, class V> ZELK_INLINE void synthesise(const spectrum<n, V> &s, V (&x)[n]) {
  constexpr int h = n / 2;
  if constexpr (n == 1) {
    x[0] = s.bin[0].re;
  } else if constexpr (halves(n)) {
    spectrum<h, V> even;
    odd_bins<h, V> odd;
#pragma GCC unroll 64
    for (int k = 0; k <= h; ++k) (k % 2 ? odd.bin[k / 2] : even.bin[k / 2]) = s.bin[k];
    V sums[h], differences[h];
    synthesise(even, sums);
    synthesise_odd(odd, differences);
#pragma GCC unroll 64
    for (int j = 0; j < h; ++j) x[j] = sums[j] + differences[j], x[j + h] = sums[j] - differences[j];
  } else if constexpr (is_prime(n)) {
    V even[h + 1], odd[h + 1];
    even[0] = s.bin[0].re;
#pragma GCC unroll 64
    for (int k = 1; k <= h; ++k) even[k] = s.bin[k].re, odd[k] = -s.bin[k].im;
    weigh_pairs<n>(even, odd);
    x[0] = even[0];
#pragma GCC unroll 64
    for (int j = 1; j <= h; ++j) x[j] = even[j] + odd[j], x[n - j] = even[j] - odd[j];
  } else {
    synthesise_composite(s, x);
  }
}

} // namespace zelk::codelets

// Odd primes from 13 on. With the pairs in the order of the powers of a primitive root, their weighted sums are two
// correlations of length h = p/2, of the sums with cosines and of the differences with sines, which change sign after
// h steps. Each is a product of spectra.
#pragma once

#include "dft/codelets/half_spectrum.h"

namespace zelk::codelets {

constexpr int primitive_root(int p) {
  for (int g = 2;; ++g) {
    int power = g, order = 1;
    for (; power != 1; ++order) power = power * g % p;
    if (order == p - 1) return g;
  }
}

// What belongs to the powers of the primitive root, and the spectra of the weights.
template <int p> struct rader_table {
  static constexpr int h = p / 2;
  struct place {
    int pair;      // 1 to h
    bool mirrored; // the power is p - pair
  };
  place power[h], inverse[h]; // of g^q and of g^-q
  root cosines[h / 2 + 1];    // bins 0 to h/2, what a correlation of length h multiplies by
  root sines[h / 2 + h % 2];  // bins 1, 3 .. of 2h
  constexpr rader_table() : power(), inverse(), cosines(), sines() {
    constexpr int g = primitive_root(p);
    int powers[p - 1] = {1};
    for (int q = 1; q < p - 1; ++q) powers[q] = powers[q - 1] * g % p;
    for (int q = 0; q < h; ++q) {
      const int a = powers[q], b = powers[(p - 1 - q) % (p - 1)];
      power[q] = {a <= h ? a : p - a, a > h};
      inverse[q] = {b <= h ? b : p - b, b > h};
    }
    // Conjugates, since the order of the outputs is reversed. Single bins count half as much as pairs.
    long double cosine[2 * h] = {}, sine[2 * h] = {};
    const long double turn = 2 * 3.14159265358979323846264338327950288L;
    for (int e = 0; e < 2 * h; ++e)
      cosine[e] = __builtin_cosl(turn * e / (2 * h)), sine[e] = __builtin_sinl(turn * e / (2 * h));
    for (int f = 0; f <= h; ++f) {
      long double re = 0, im = 0;
      for (int q = 0; q < h; ++q) {
        const long double angle = turn * powers[q] / p, weight = f % 2 ? __builtin_sinl(angle) : __builtin_cosl(angle);
        re += weight * cosine[f * q % (2 * h)], im += weight * sine[f * q % (2 * h)];
      }
      const int count = f % h ? 2 : 1;
      const root bin = {double(count * re / h), double(count * im / h)};
      if (f % 2)
        sines[f / 2] = bin;
      else
        cosines[f / 2] = bin;
    }
  }
};
template <int p> inline constexpr rader_table<p> rader;

template <class V> ZELK_INLINE split<V> times(root w, split<V> z) {
  return fma(w.cosine, z, w.sine * turn<kpx_dir::inv>(z));
}

template <int p, class V> ZELK_INLINE void weigh_pairs_by_rader(V (&even)[p / 2 + 1], V (&odd)[p / 2 + 1]) {
  constexpr int h = p / 2;
  constexpr const rader_table<p> &table = rader<p>;
  V sums[h], differences[h];
#pragma GCC unroll 64
  for (int q = 0; q < h; ++q) {
    const auto [pair, mirrored] = table.power[q];
    sums[q] = even[pair];
    differences[q] = mirrored ? -odd[pair] : odd[pair];
  }
  spectrum<h, V> s = analyse(sums);
  odd_bins<h, V> t = analyse_odd(differences);
  const V total = even[0] + s.bin[0].re;
  // x0 reaches all outputs with the first bin.
  s.bin[0].re = fma(broadcast<V>(table.cosines[0].cosine), s.bin[0].re, even[0]);
#pragma GCC unroll 64
  for (int k = 1; k <= h / 2; ++k) {
    if (2 * k == h)
      s.bin[k].re = broadcast<V>(table.cosines[k].cosine) * s.bin[k].re;
    else
      s.bin[k] = times(table.cosines[k], s.bin[k]);
  }
#pragma GCC unroll 64
  for (int k = 0; k < t.count; ++k) {
    if (2 * k + 1 == h)
      t.bin[k].re = broadcast<V>(table.sines[k].cosine) * t.bin[k].re;
    else
      t.bin[k] = times(table.sines[k], t.bin[k]);
  }
  synthesise(s, sums);
  synthesise_odd(t, differences);
  even[0] = total;
#pragma GCC unroll 64
  for (int q = 0; q < h; ++q) {
    const auto [pair, mirrored] = table.inverse[q];
    even[pair] = sums[q];
    odd[pair] = mirrored ? -differences[q] : differences[q];
  }
}

} // namespace zelk::codelets

// Into which factors a mixed-radix plan splits its length. The passes of short lengths know them when they are
// compiled.
#pragma once

#include <utility>

#include "kpx/kpx.h"

namespace zelk {

// Fills the spec's factor list for n points. False when the length has no usable factorisation.
template <class T> constexpr bool kpx_dft_factorize(kpx_dft_spec<T> *spec, int64_t n) {
  int count = 0;
  auto append = [&](int64_t radix) {
    if (radix == 3 && count == 1 && spec->factors[0].radix == 2)
      spec->factors[0].radix = 6;
    else
      spec->factors[count++].radix = int32_t(radix);
  };
  int64_t rest = n;
  for (; rest % 4 == 0; rest /= 4) append(4);
  if (rest % 2 == 0) { // the odd one out comes first
    append(4);
    spec->factors[0].radix = 2;
    rest /= 2;
  }
  for (int64_t j = 3; j * j <= rest;) {
    if (rest % j == 0) {
      append(j);
      rest /= j;
    } else if (j > kpx_limits<T>::trial_divisor) {
      return false;
    } else {
      j += 2;
    }
  }
  const bool grouped = n % kpx_limits<T>::group == 0;
  if (count == 0 || rest > (grouped ? 150 : kpx_limits<T>::direct)) return false;
  append(rest);
  spec->factor_top = count - 2;
  return true;
}

// The even factor that the list begins with goes to the last place, which is transformed first: stages then have
// radix 4 or an odd one, and all their columns lie in whole groups. A leading 2 or 4 first takes in a 4 behind it.
template <class T> constexpr void kpx_dft_order_factors(kpx_dft_spec<T> *spec) {
  kpx_dft_factor *f = spec->factors;
  if (f[1].radix == 4 && f[0].radix != 6) {
    f[0].radix *= 4;
    for (int i = 1; i <= spec->factor_top; ++i) f[i].radix = f[i + 1].radix;
    --spec->factor_top;
  }
  if (f[0].radix % 2 == 0) std::swap(f[0].radix, f[spec->factor_top + 1].radix);
}

} // namespace zelk

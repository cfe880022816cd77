// What the factorizations share: formats, groups one after another, reciprocals.
#pragma once

#include "compact/terms.h"
#include "core/zelk_core.h"
#include "frame/numbers.h"
#include "rounding/quotients.h"
#include "rounding/steps.h"

namespace zelk {

// Calls work.operator()<bits, native>(groups). Groups of 256 bits round in ways of their own on processors whose
// registers they fill: that is the native way.
template <class T, class Work> inline void with_groups(int32_t format, int64_t matrix_count, const Work &work) {
  if (matrix_count < 1) return;
  const int processor = zelk_serv_cpu_detect();
  with_format(format, [&]<int bits>() {
    constexpr int64_t width = compact<T, bits>::width;
    const int64_t groups = (matrix_count - 1) / width + 1;
    if constexpr (bits == 256) {
      if (processor == 4 || processor == 5) return work.template operator()<256, true>(groups);
    }
    if constexpr (bits != 0) work.template operator()<bits, false>(groups);
  });
}

// A line of n elements in all lanes, as work[0] tells it. An unknown format counts as -1 lane.
template <class T> inline real_of<T> work_size(int32_t format, int64_t n) {
  int64_t numbers = -parts<T>;
  with_format(format, [&]<int bits>() {
    if (bits) numbers = compact<T, bits>::numbers;
  });
  return rounded_up<real_of<T>>(numbers * n);
}

// A group's matrices, m by n.
template <class T> inline batch<T> in_layout(int32_t layout, int64_t m, int64_t n, real_of<T> *a, int64_t lda) {
  if (layout == ZELK_COMPACT_COLUMNS) return {a, 1, lda, lda * n};
  return {a, lda, 1, lda * m};
}

// The conjugate of d over |d|², without scaling. The zeros turn infinite parts into NaNs.
template <class E, class V> ZELK_INLINE E conjugate_over(E d, V norm) {
  return {fma(d.im, V{}, d.re) / norm, fma(d.re, V{}, -d.im) / norm};
}
template <bool native, class E> ZELK_INLINE E reciprocal_of(E d) {
  if constexpr (!is_complex<E>)
    return broadcast<E>(1) / d;
  else if constexpr (native)
    return conjugate_over(d, fma(d.re, d.re, d.im * d.im));
  else
    return smith_factor<E>(d).reciprocal();
}

// As many sums as run side by side.
template <class T> inline constexpr int abreast_sums = is_complex<T> ? 4 : 8;

} // namespace zelk

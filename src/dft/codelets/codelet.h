// The codelet of one length: the spectrum of real numbers that are complex, then the last step, which knows the
// direction.
#pragma once

#include "dft/codelets/codelets.h"
#include "dft/codelets/rader.h"

namespace zelk {

// One body for both directions. `signs` turns swapped parts into a product with i or -i.
template <int n> static __attribute__((noinline)) int32_t transform_points(const double *x, double *y, double scale,
                                                                           reg<double, 2> signs) {
  using V = reg<double, 2>;
  V numbers[n];
#pragma GCC unroll 64
  for (int j = 0; j < n; ++j) numbers[j] = load<V>(x + 2 * j);
  const codelets::spectrum<n, V> s = codelets::analyse(numbers);
  const V factor = broadcast<V>(scale);
#pragma GCC unroll 64
  for (int k = 0; k <= n / 2; ++k) {
    const auto [re, im] = s.bin[k];
    if (codelets::is_real_bin(n, k)) {
      store(y + 2 * k, factor * re);
    } else {
      const V turned = flip_signs(swap_pairs(im), signs);
      store(y + 2 * k, factor * (re + turned));
      store(y + 2 * (n - k), factor * (re - turned));
    }
  }
  return 0;
}

template <int n> int32_t dft_z_codelet_forward(const void *input, void *output, dfti_node *node, void *) {
  const reg<double, 2> i = {-0.0, 0.0};
  return transform_points<n>(static_cast<const double *>(input), static_cast<double *>(output), node->fwd_scale_d, i);
}
template <int n> int32_t dft_z_codelet_backward(const void *input, void *output, dfti_node *node, void *) {
  const reg<double, 2> minus_i = {0.0, -0.0};
  return transform_points<n>(static_cast<const double *>(input), static_cast<double *>(output), node->bwd_scale_d,
                             minus_i);
}

#define ZELK_CODELET(n)                                                                                                \
  template int32_t dft_z_codelet_forward<n>(const void *, void *, dfti_node *, void *);                                \
  template int32_t dft_z_codelet_backward<n>(const void *, void *, dfti_node *, void *);

} // namespace zelk

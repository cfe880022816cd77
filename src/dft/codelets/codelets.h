// Node kernels for 2 to 64 double complex points, in straight-line code. They take any address, source and destination
// may be the same, and `work` isn't touched.
#pragma once

#include "zelk_avx2/dft.h"

namespace zelk {

// Forward kernels, a null, backward kernels: those of n points stand at [n - 2] and [n + 62].
extern dfti_kernel *const dft_z_codelet_table[127];

// ---- the lengths, in two groups that compile side by side ----

#define ZELK_CODELETS_TO_50(each)                                                                                      \
  each(2) each(3) each(4) each(5) each(6) each(7) each(8) each(9) each(10) each(11) each(12) each(13) each(14)         \
      each(15) each(16) each(17) each(18) each(19) each(20) each(21) each(22) each(23) each(24) each(25) each(26)      \
          each(27) each(28) each(29) each(30) each(31) each(32) each(33) each(34) each(35) each(36) each(37) each(38)  \
              each(39) each(40) each(41) each(42) each(43) each(44) each(45) each(46) each(47) each(48) each(49)       \
                  each(50)
#define ZELK_CODELETS_FROM_51(each)                                                                                    \
  each(51) each(52) each(53) each(54) each(55) each(56) each(57) each(58) each(59) each(60) each(61) each(62) each(63) \
      each(64)

template <int n> int32_t dft_z_codelet_forward(const void *input, void *output, dfti_node *node, void *work);
template <int n> int32_t dft_z_codelet_backward(const void *input, void *output, dfti_node *node, void *work);

} // namespace zelk

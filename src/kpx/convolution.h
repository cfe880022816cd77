// Direct linear convolutions of a long operand x (nx numbers) with a short one h (nh <= nx). No array needs alignment.
#pragma once

#include <cstdint>

namespace zelk {

// Writes all nx + nh - 1 outputs, each one fused sum from the last tap to the first. nh is at most 256.
void kpx_conv_direct_s(const float *x, int32_t nx, const float *h, int32_t nh, float *out);
// Adds x * h into the n + nh - 1 outputs, every product and every sum rounded, four taps at a time.
void kpx_conv_direct_acc_d(const double *x, int32_t n, const double *h, int32_t nh, double *out);

} // namespace zelk

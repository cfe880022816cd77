// Node kernels on the primitives engine, which takes all lengths up to longest_length.
//
// The engine doesn't scale here: its kernels multiply the result by the node's scale, unless that is 1.
#pragma once

#include <type_traits>

#include "kpx/kpx.h"
#include "zelk_avx2/dft.h"

namespace zelk::dft {

// Whether the engine can do the scaling of a one-dimensional descriptor itself; `flag`, if given, is then how.
bool kpx_norm_flag(const dfti_node *node, int32_t *flag);

// Gives the node kernels for this kind of data and their spec, and widens the work area of the chain. For a descriptor
// that is only measured the spec is counted instead. `top` is the first node of the chain.
template <class T, kpx_data data> int32_t set_engine_kernels(dfti_node *node, const dfti_node *top);

// The node's kernel for complex data.
template <class T> dfti_kernel *&complex_kernel(dfti_node *node, kpx_dir dir) {
  if constexpr (std::is_same_v<T, float>)
    return dir == kpx_dir::fwd ? node->kernel_c_fwd : node->kernel_c_bwd;
  else
    return dir == kpx_dir::fwd ? node->kernel_z_fwd : node->kernel_z_bwd;
}
// And for real data, whose spectrum is in the node's format.
template <class T> dfti_kernel *&real_kernel(dfti_node *node, kpx_dir dir) {
  if constexpr (std::is_same_v<T, float>)
    return dir == kpx_dir::fwd ? node->kernel_s_fwd : node->kernel_s_bwd;
  else
    return dir == kpx_dir::fwd ? node->kernel_d_fwd : node->kernel_d_bwd;
}

} // namespace zelk::dft

// The core commit of real data.
#include <algorithm>

#include "core/zelk_core_dft.h"
#include "dft/commit.h"
#include "dft/compute.h"
#include "dft/engine.h"

namespace zelk::dft {

// The first dimension turns real numbers into a spectrum. Along the others that is complex, but for its first and last
// column.
template <class T> static int32_t set_kernels(dfti_node *node, const dfti_node *top) {
  if (top->conj_even_storage != DFT_PAIRS && top->internal_rank > 2) return DFT_UNSUPPORTED;
  if (node != top) {
    if (const int32_t status = set_complex_kernels<T>(node, top)) return status;
  }
  return set_engine_kernels<T, kpx_data::real>(node, top);
}

static void set_planes(dfti_node *top) {
  if (top->conj_even_storage == DFT_PAIRS) {
    top->dft2d_s_fwd = zelk_dft_avx2_xsccdft2d;
    top->dft2d_s_bwd = zelk_dft_avx2_xccsdft2d;
    top->dft2d_d_fwd = zelk_dft_avx2_xdzzdft2d;
    top->dft2d_d_bwd = zelk_dft_avx2_xzzddft2d;
  } else {
    top->dft2d_s_fwd = zelk_dft_avx2_xscdft2d;
    top->dft2d_s_bwd = zelk_dft_avx2_xcsdft2d;
    top->dft2d_d_fwd = zelk_dft_avx2_xdzdft2d;
    top->dft2d_d_bwd = zelk_dft_avx2_xzddft2d;
  }
}

template <class T> static void set_functions(dfti_node *top) {
  if (top->internal_rank == 2) set_planes(top);
  set_real_functions<T>(top);
}

} // namespace zelk::dft

using namespace zelk::dft;

ZELK_DFT_COMMIT(s_r2c_1d, float)
ZELK_DFT_COMMIT(s_r2c_md, float)
ZELK_DFT_COMMIT(d_r2c_1d, double)
ZELK_DFT_COMMIT(d_r2c_md, double)

// Whole computations for descriptors with several threads: the drivers of the kernel library do them on one.
#include "core/zelk_core_dft.h"

#define HOOK(name, driver)                                                                                             \
  int32_t zelk_dft_compute_##name##_par ZELK_DFT_PAR_ARGS {                                                            \
    return zelk_dft_avx2_##driver(args->node, data, args->node->n_transforms, work);                                   \
  }
#define HOOK_OUT(name, driver)                                                                                         \
  int32_t zelk_dft_compute_##name##_par ZELK_DFT_PAR_OUT_ARGS {                                                        \
    return zelk_dft_avx2_##driver(args->node, input, output, args->node->n_transforms, work);                          \
  }

#define IN_PLACE_AND_OUT(t)                                                                                            \
  HOOK(forward_##t, x##t##forward)                                                                                     \
  HOOK(backward_##t, x##t##backward)                                                                                   \
  HOOK_OUT(forward_##t##_out, x##t##forward_out)                                                                       \
  HOOK_OUT(backward_##t##_out, x##t##backward_out)
IN_PLACE_AND_OUT(c)
IN_PLACE_AND_OUT(z)
IN_PLACE_AND_OUT(s)
IN_PLACE_AND_OUT(d)

#define REAL_AND_COMPLEX(fwd, bwd)                                                                                     \
  HOOK_OUT(forward_##fwd, x##fwd##forward)                                                                             \
  HOOK_OUT(backward_##bwd, x##bwd##backward)                                                                           \
  HOOK_OUT(forward_##fwd##_out, x##fwd##forward_out)                                                                   \
  HOOK_OUT(backward_##bwd##_out, x##bwd##backward_out)
REAL_AND_COMPLEX(sc, cs)
REAL_AND_COMPLEX(dz, zd)

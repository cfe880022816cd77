// The end of a generated kernel.
#include "zelk_avx2/jit.h"

int zelk_blas_avx2_zelk_jit_destroy(zelk_jit_gemm_generator *generator) {
  if (!generator) return 0;
  if (generator->kind < 201 || generator->kind > 204) return 2;
  generator->functions[0](generator, 1);
  return 0;
}

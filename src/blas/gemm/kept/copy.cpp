// An operand that is kept for several products: a plain copy, transposed and scaled.
#include "frame/text.h"
#include "zelk_avx2/gemm.h"
#include "zelk_avx2/trans.h"

// The result is always op(A), m by k, or op(B), k by n, already multiplied by alpha. The copy
// expects the shape of its source: a transposed A with m = 3 and k = 5 is passed as 5 by 3 and
// arrives as 3 by 5.
template <class T, class Copy> static void keep(const Copy &copy, ZELK_GEMM_PACK_PARAMETERS(T)) {
  const bool is_a = zelk::is_letter(identifier, 'A'), plain = zelk::is_letter(trans, 'N');
  const int64_t rows = is_a ? *m : *k, cols = is_a ? *k : *n;
  if (rows < 1 || cols < 1) return;
  if (plain)
    copy('C', 'N', rows, cols, *alpha, src, *ld, 1, dest, *ld_dest, 1);
  else
    copy('C', 'T', cols, rows, *alpha, src, *ld, 1, dest, *ld_dest, 1);
}

void zelk_blas_avx2_xsgemm_pack(ZELK_GEMM_PACK_PARAMETERS(float)) {
  keep<float>(zelk_trans_avx2_zelk_somatcopy2_seq, identifier, trans, m, n, k, alpha, src, ld, dest, ld_dest);
}
void zelk_blas_avx2_xdgemm_pack(ZELK_GEMM_PACK_PARAMETERS(double)) {
  keep<double>(zelk_trans_avx2_zelk_domatcopy2_seq, identifier, trans, m, n, k, alpha, src, ld, dest, ld_dest);
}

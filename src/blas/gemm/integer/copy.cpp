// Operands of 1- and 2-byte elements that are kept for several products: plain copies, transposed if asked.
#include "dense/copies.h"
#include "frame/text.h"
#include "zelk_avx2/gemm_low.h"

namespace zelk {

// The extents are those of op(A), m by k, or op(B), k by n, so the copy has that shape whatever
// `trans` says, and a letter other than N reads the source transposed. With an extent below 1 it
// returns before it uses either pointer.
template <class T> static void copy_operand(char identifier, char trans, int64_t m, int64_t n, int64_t k,
                                            const void *src, int64_t ld, void *dest, int64_t ld_dest) {
  const bool is_a = is_letter(identifier, 'A'), plain = is_letter(trans, 'N');
  const int64_t rows = is_a ? m : k, cols = is_a ? k : n;
  if (rows < 1 || cols < 1) return;
  const strided<const T> from(static_cast<const T *>(src), ld);
  copy_block(cols, rows, strided<T>(static_cast<T *>(dest), ld_dest), plain ? from : from.transposed());
}

} // namespace zelk

#define COPY(name, T, word)                                                                                            \
  void zelk_blas_avx2_xgemm_##name##_pack ZELK_GEMM_COPY_ARGS(T) {                                                     \
    (void)unused;                                                                                                      \
    zelk::copy_operand<word>(*identifier, *trans, *m, *n, *k, src, *ld, dest, *ld_dest);                               \
  }
// The last argument is an unsigned integer as wide as the element. Elements move as bare bits,
// without arithmetic or conversion, so the six entries share two instances of the copy.
COPY(s16s16s32, int16_t, uint16_t)
COPY(f16f16f32, zelk_half, uint16_t)
COPY(bf16bf16f32, zelk_bfloat16, uint16_t)
COPY(s8u8s32, int8_t, uint8_t)
COPY(e4m3e4m3f32, zelk_e4m3, uint8_t)
COPY(e5m2e5m2f32, zelk_e5m2, uint8_t)

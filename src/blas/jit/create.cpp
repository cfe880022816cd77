// Generated kernels that a caller keeps.
#include <utility>

#include "blas/jit/types.h"
#include "frame/text.h"

namespace zelk {

// Hands requests for a kernel to the generator of the element type, together with jit_fallback,
// which does the product through the ordinary gemm. The fallback gets only the operand pointers
// per call and takes everything else from the record behind the generator, so T must match the
// type it was created for. By rows, C = A * B is the column product of the transposes in reverse
// order, hence the swap there. The record's letters, sizes and strides are passed unswapped and so
// have to describe the product by columns.
template <class T> void jit_fallback(const zelk_jit_gemm_generator *generator, const void *a, const void *b, void *c) {
  const auto &x = *reinterpret_cast<const typename jit_of<T>::record *>(generator);
  if (is_letter(x.layout, 'R')) std::swap(a, b);
  jit_of<T>::gemm(&x.transa, &x.transb, &x.shape.m, &x.shape.n, &x.shape.k, &x.alpha, static_cast<const T *>(a),
                  &x.shape.lda, static_cast<const T *>(b), &x.shape.ldb, &x.beta, static_cast<T *>(c), &x.shape.ldc);
}

template <class T> static int create ZELK_JIT_CREATE_ARGS(T) {
  return jit_of<T>::generate(generator, *layout, *transa, *transb, *m, *n, *k, alpha, *lda, *ldb, beta, *ldc, 1,
                             jit_fallback<T>);
}

template <class T> static int create_by_letter ZELK_JIT_CREATE_BY_LETTER_ARGS(T) {
  const char letter = *transa;
  // The letters O, U and V stand for N, T and C by rows, so 'U' becomes layout R with 'T'. Other
  // letters, lower case ones included, go on unchanged with layout C.
  const char by_rows = letter == 'O' ? 'N' : letter == 'U' ? 'T' : letter == 'V' ? 'C' : 0;
  return create<T>(generator, by_rows ? "R" : "C", by_rows ? &by_rows : transa, transb, m, n, k, alpha, lda, ldb, beta,
                   ldc);
}

} // namespace zelk

// The header only declares jit_fallback, and the cache takes its address too, so each type needs
// the explicit instantiation here to link.
#define CREATE(letter, T)                                                                                              \
  template void zelk::jit_fallback<T>(const zelk_jit_gemm_generator *, const void *, const void *, void *);            \
  int zelk_blas_avx2_jit_create_x##letter##gemm ZELK_JIT_CREATE_ARGS(T) {                                              \
    return zelk::create<T>(generator, layout, transa, transb, m, n, k, alpha, lda, ldb, beta, ldc);                    \
  }                                                                                                                    \
  int zelk_blas_avx2_zelk_jit_create_##letter##gemm ZELK_JIT_CREATE_BY_LETTER_ARGS(T) {                                \
    return zelk::create_by_letter<T>(generator, transa, transb, m, n, k, alpha, lda, ldb, beta, ldc);                  \
  }                                                                                                                    \
  zelk_jit_gemm_kernel *zelk_blas_avx2_zelk_jit_get_##letter##gemm_ptr(const zelk_jit_gemm_generator *generator) {     \
    return generator ? generator->kernel : nullptr;                                                                    \
  }
CREATE(s, float)
CREATE(d, double)
CREATE(c, zelk_complex_float)
CREATE(z, zelk_complex_double)

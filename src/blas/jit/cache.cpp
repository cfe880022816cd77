// Matrix products with generated kernels that are kept for the next call of the same shape.
#include <cstring>

#include "blas/jit/types.h"
#include "core/zelk_core.h"

namespace zelk {

static constexpr int lists = 4096, most_kernels = 4096;

static void destroy(zelk_jit_gemm_generator *generator) {
  if (generator) generator->functions[0](generator, 1);
}

// The call as an entry would have it, without its kernel.
template <class T> static zelk_jit_gemm_entry described(char transa, char transb, int64_t m, int64_t n, int64_t k,
                                                        const T &alpha, int64_t lda, int64_t ldb, const T &beta,
                                                        int64_t ldc, int *list) {
  const uint32_t h = uint32_t(m) + 16 * uint32_t(n) + 256 * uint32_t(k);
  *list = (h + (h >> 11)) % lists;
  zelk_jit_gemm_entry x = {};
  x.tag = uint64_t(jit_of<T>::code) << 24 | (transb & 3) << 14 | (transa & 3) << 12 | *list;
  x.m = m;
  x.n = n;
  x.k = k;
  x.lda = lda;
  x.ldb = ldb;
  x.ldc = ldc;
  std::memcpy(x.alpha, &alpha, sizeof alpha);
  std::memcpy(x.beta, &beta, sizeof beta);
  return x;
}

// The caller holds the list's lock. Factors compare by their bits, so that a NaN is found again.
static const zelk_jit_gemm_entry *find(const zelk_jit_gemm_entry &x, int list) {
  zelk_jit_gemm_entry *at;
  for (zelk__blas_read_no_lock_jit_hashtable(&at, list); at; at = at->next) {
    if (at->tag == x.tag && at->m == x.m && at->n == x.n && at->k == x.k && at->lda == x.lda && at->ldb == x.ldb &&
        at->ldc == x.ldc && !std::memcmp(at->alpha, x.alpha, sizeof x.alpha) &&
        !std::memcmp(at->beta, x.beta, sizeof x.beta))
      return at;
  }
  return nullptr;
}

static int kernels() {
  zelk__blas_lock_total_jits();
  const int total = zelk__blas_get_total_jits();
  zelk__blas_unlock_total_jits();
  return total;
}

// Makes the entry's kernel and links it, if there is room. False when there is no kernel, and nothing was done.
// The caller holds the list's lock for writing.
template <class T> static bool multiply_with_new_kernel(zelk_jit_gemm_entry x, int list, const char *transa,
                                                        const char *transb, const T *alpha, const T *a, const T *b,
                                                        const T *beta, T *c) {
  if (kernels() >= most_kernels) return false;
  const int status = jit_of<T>::generate(&x.generator, 'C', *transa, *transb, x.m, x.n, x.k, alpha, x.lda, x.ldb, beta,
                                         x.ldc, 1, jit_fallback<T>);
  if (status == 2) return false;
  auto *entry = status ? nullptr : static_cast<zelk_jit_gemm_entry *>(zelk_serv_malloc(sizeof x, 64));
  if (status || zelk_serv_check_ptr_and_warn(entry, jit_of<T>::name)) {
    destroy(x.generator);
    return false;
  }
  x.kernel = x.generator->kernel;
  zelk__blas_read_no_lock_jit_hashtable(&x.next, list);
  *entry = x;

  zelk__blas_lock_total_jits();
  const bool has_room = zelk__blas_get_total_jits() < most_kernels; // other lists grow meanwhile
  if (has_room) {
    zelk__blas_write_jit_hashtable(entry, list);
    zelk__blas_incr_number_jits(list);
  }
  zelk__blas_unlock_total_jits();
  x.kernel(nullptr, a, b, c);
  if (!has_room) {
    zelk_serv_free(entry);
    destroy(x.generator);
  }
  return true;
}

template <class T> static void gemm ZELK_GEMM_ARGS(T) {
  int list;
  const zelk_jit_gemm_entry x = described<T>(*transa, *transb, *m, *n, *k, *alpha, *lda, *ldb, *beta, *ldc, &list);
  zelk__blas_read_lock_jit_hashtable(list);
  const zelk_jit_gemm_entry *found = find(x, list);
  if (found) found->kernel(nullptr, a, b, c);
  zelk__blas_read_unlock_jit_hashtable(list);
  if (found) return;

  zelk__blas_write_lock_jit_hashtable(list);
  found = find(x, list); // another thread may have been faster
  if (found) found->kernel(nullptr, a, b, c);
  const bool done = found || multiply_with_new_kernel<T>(x, list, transa, transb, alpha, a, b, beta, c);
  zelk__blas_write_unlock_jit_hashtable(list);
  if (!done) jit_of<T>::gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

} // namespace zelk

#define GEMM(letter, T)                                                                                                \
  void zelk_blas_avx2_zelk_##letter##gemm_jit ZELK_GEMM_ARGS(T) {                                                      \
    zelk::gemm<T>(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);                                       \
  }
GEMM(s, float)
GEMM(d, double)
GEMM(c, zelk_complex_float)
GEMM(z, zelk_complex_double)

// What there are no kernels for yet. Optimizers leave the matrix to the plain kernels; products of BSR matrices say
// that they aren't supported.
#include "core/zelk_core_sparse.h"

#pragma GCC diagnostic ignored "-Wunused-parameter"

using namespace zelk::ZELK_WIDTH;

#define NO_OPTIMIZER(name)                                                                                             \
  sparse_status ZELK_CORE_SPARSE(optimize_##name)(sparse_handle *, sparse_hint_node *, sparse_opt_workspace *) {       \
    return sparse_success;                                                                                             \
  }
NO_OPTIMIZER(csr_symgs)
NO_OPTIMIZER(bsr_mv)
NO_OPTIMIZER(bsr_lu_smoother)

#define NOT_SUPPORTED(name, ...)                                                                                       \
  sparse_status ZELK_CORE_SPARSE(name)(__VA_ARGS__) { return sparse_not_supported; }

NOT_SUPPORTED(bsr__g_n_spmm_set_workspace_len, index_t, index_t, int32_t, int64_t *, index_t *)
NOT_SUPPORTED(bsr__g_n_spmm_allocate_workspace, int64_t, void **)

// The last arguments are those that only BSR has.
#define NO_PRODUCTS(letter, T)                                                                                         \
  NOT_SUPPORTED(letter##_bsr__g_n_spmm_compute_nnz, index_t, index_t, ZELK_CORE_GROUPS(a, b), index_t, index_t *,      \
                index_t, void *, int32_t, index_t, index_t, index_t)                                                   \
  NOT_SUPPORTED(letter##_bsr__g_n_spmm_finalize, index_t, index_t, ZELK_CORE_GROUPS(a, b), index_t, void *, index_t *, \
                index_t *, int32_t, index_t, void *, int32_t, index_t, index_t, index_t)                               \
  NOT_SUPPORTED(letter##_bsr_ng_n_spmmd, index_t, index_t, ZELK_CORE_GROUPS(a, b), T *, int32_t, index_t, T, T,        \
                index_t, index_t, index_t)                                                                             \
  NOT_SUPPORTED(letter##_bsr__g_n_syrk, int32_t, int32_t, index_t, index_t, ZELK_CORE_GROUPS(a, t), index_t, void **,  \
                index_t **, index_t **, index_t, index_t)                                                              \
  NOT_SUPPORTED(letter##_bsr__g_n_sypr, int32_t, int32_t, index_t, index_t, ZELK_CORE_GROUPS(a, t),                    \
                const sparse_descr *, sparse_handle *, index_t, void **, index_t **, index_t **, index_t, index_t,     \
                index_t)

NO_PRODUCTS(s, float)
NO_PRODUCTS(d, double)
NO_PRODUCTS(c, zelk_complex_float)
NO_PRODUCTS(z, zelk_complex_double)

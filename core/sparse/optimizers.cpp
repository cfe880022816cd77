// Preparations that don't exist yet: these decline, and the matrix runs on the plain kernels.
#include "core/zelk_core_sparse.h"

using namespace zelk::ZELK_WIDTH;

#define DECLINES(name)                                                                                                 \
  sparse_status ZELK_CORE_SPARSE(optimize_##name)(sparse_handle *, sparse_hint_node *, sparse_opt_workspace *) {       \
    return sparse_success;                                                                                             \
  }
DECLINES(csr_mv)
DECLINES(csr_dotmv)
DECLINES(csr_mm)
DECLINES(csr_trsv)
DECLINES(csr_symgs)
DECLINES(csr_lu_smoother)
DECLINES(csr_sorv)
DECLINES(bsr_mv)
DECLINES(bsr_mm)
DECLINES(bsr_trsv)
DECLINES(bsr_trsm)
DECLINES(bsr_lu_smoother)

// What there are no kernels for yet. Optimizers leave the matrix to the plain kernels.
#include "core/zelk_core_sparse.h"

#pragma GCC diagnostic ignored "-Wunused-parameter"

using namespace zelk::ZELK_WIDTH;

#define NO_OPTIMIZER(name)                                                                                             \
  sparse_status ZELK_CORE_SPARSE(optimize_##name)(sparse_handle *, sparse_hint_node *, sparse_opt_workspace *) {       \
    return sparse_success;                                                                                             \
  }
NO_OPTIMIZER(bsr_mv)
NO_OPTIMIZER(bsr_lu_smoother)

/* The stages of the PDE solvers. Each works in place on the context's grid, skips its work when an earlier stage has
 * failed, and reports a failure by a negative status there. */
#ifndef ZELK_CORE_PDE_H
#define ZELK_CORE_PDE_H

#include "zelk_avx2/pde.h"

ZELK_BEGIN

/* Threads that solves may use. */
ZELK_EXPORT void zelk_pdepl_pl_get_max_thread(int64_t *threads, int64_t *status);

/* A member for each pair of kinds of an axis's lower and upper side: values given (d), derivatives (n), periodic (p).
 */
#define ZELK_PDE_STAGE(name)                                                                                           \
  ZELK_EXPORT void name##dd(pl_stage_ctx *ctx);                                                                        \
  ZELK_EXPORT void name##dn(pl_stage_ctx *ctx);                                                                        \
  ZELK_EXPORT void name##nd(pl_stage_ctx *ctx);                                                                        \
  ZELK_EXPORT void name##nn(pl_stage_ctx *ctx);                                                                        \
  ZELK_EXPORT void name##pp(pl_stage_ctx *ctx)

/* Transforms along an axis and back, and solves along another one for every mode. On the sphere: phi is x. */
#define ZELK_PDE_STAGES(t)                                                                                             \
  ZELK_PDE_STAGE(zelk_pdepl_##t##_ft_2d_);                                                                             \
  ZELK_PDE_STAGE(zelk_pdepl_##t##_lu_2d_);                                                                             \
  ZELK_PDE_STAGE(zelk_pdepl_##t##_inv_ft_2d_);                                                                         \
  ZELK_PDE_STAGE(zelk_pdepl_##t##_ft_3d_x_);                                                                           \
  ZELK_PDE_STAGE(zelk_pdepl_##t##_ft_3d_y_);                                                                           \
  ZELK_PDE_STAGE(zelk_pdepl_##t##_lu_3d_);                                                                             \
  ZELK_PDE_STAGE(zelk_pdepl_##t##_inv_ft_3d_y_);                                                                       \
  ZELK_PDE_STAGE(zelk_pdepl_##t##_inv_ft_3d_x_)
ZELK_PDE_STAGES(d);
ZELK_PDE_STAGES(s);

/* Free steps along x, which is solved along. */
ZELK_PDE_STAGE(zelk_pdepl_s_ft_3d_z_);
ZELK_PDE_STAGE(zelk_pdepl_s_lu_nonuniform_3d_);
ZELK_PDE_STAGE(zelk_pdepl_s_inv_ft_3d_z_);

/* Solves along theta: with an end that is no pole, and from pole to pole. */
ZELK_EXPORT void zelk_pdepl_d_lu_sph_2d_dd(pl_stage_ctx *ctx);
ZELK_EXPORT void zelk_pdepl_d_lu_sph_2d_pp(pl_stage_ctx *ctx);
ZELK_EXPORT void zelk_pdepl_s_lu_sph_2d_dd(pl_stage_ctx *ctx);
ZELK_EXPORT void zelk_pdepl_s_lu_sph_2d_pp(pl_stage_ctx *ctx);

ZELK_END

#endif

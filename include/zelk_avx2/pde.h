/* Poisson's and Helmholtz's equation by fast direct methods, and the trigonometric transforms under them.
 *
 * Solved is -div grad u + q u = f with a constant q, on boxes in two and three dimensions and on parts of a sphere, by
 * differences of second order. A problem lives in the caller's arrays: integer parameters, real parameters, handles of
 * transforms and the grid f. It runs through
 *
 *   init      fills the parameters, and checks nothing
 *   commit    checks them, sets up the transforms, and makes a right-hand side of f and the boundary values
 *   solve     puts the solution in the place of f
 *   free      releases the transforms
 *
 * Every f needs a commit before its solve. With 9 in int_params[0] it keeps what the last one set up.
 *
 * All arguments are addresses but for the printers' text length; integers have 64 bits. The status goes to the last
 * argument and to int_params[0]: 0, 1 with a warning, -100 for bad parameters or a stage that failed, -1000 for a
 * transform that failed, -10000 for a call out of turn, -99999 without memory. After a failed call the next one is
 * refused until the caller puts 0 back into int_params[0], and so is another commit after a warning. A solve on a box
 * leaves 0 there unless it fails, even if it warns. Messages go to the screen where int_params[1] (errors) or [2]
 * (warnings) is positive, to ZELK_Poisson_Library_Log.txt where it is negative, and nowhere where it is 0.
 */
#ifndef ZELK_AVX2_PDE_H
#define ZELK_AVX2_PDE_H

#include "zelk_avx2/dft.h"

ZELK_BEGIN

/* ---- trigonometric transforms ----
 *
 * In place on f[0 .. n], after init and commit. Forward results are scaled by 2/n, and backward undoes forward:
 *
 *   0  sine transform of f[1 .. n-1]               forward, with angles pi j k / n
 *   1  cosine transform of f[0 .. n], ends halved
 *   2  staggered cosine transform of f[0 .. n-1]   pi j (2k+1) / 2n, f[0] halved
 *   3  staggered sine transform of f[1 .. n]       pi j (2k-1) / 2n, f[n] halved
 *   4  cosine and
 *   5  sine transform of f[0 .. n-1]               pi (2j+1) (2k+1) / 4n
 *
 * int_params[20]: 0 n; 1 and 2 switches of errors and warnings, as above, with a log file ZELK_Trig_Transforms_Log.txt;
 * 5 type; 6 status; 7 non-zero: commit makes tables and a descriptor; 8 form of the messages; 9 threads that share the
 * transform; 10 non-zero: no scaling, no checks of f's ends, and type 3 takes f[0 .. n-1]. The real parameters begin
 * with the tolerance for those ends; tables follow, up to entry m + 1, 2m + 1, n + m + 1 (types 2 and 3) or 2n + m + 1
 * (4 and 5), where m = n / 2. Statuses: -200 for a table that was changed to 0; the others are those above, with 10
 * more when commit corrected a parameter. A commit that warned refuses transforms until entry 6 is 0 again.
 */
#define ZELK_TT_INIT_ARGS(T) (const int64_t *n, const int64_t *type, int64_t *int_params, T *params, int64_t *status)
#define ZELK_TT_ARGS(T) (T * f, dfti_node * *handle, int64_t * int_params, T * params, int64_t * status)

ZELK_EXPORT void zelk_pdett_avx2_d_init_trig_transform ZELK_TT_INIT_ARGS(double);
ZELK_EXPORT void zelk_pdett_avx2_s_init_trig_transform ZELK_TT_INIT_ARGS(float);
ZELK_EXPORT void zelk_pdett_avx2_d_commit_trig_transform ZELK_TT_ARGS(double);
ZELK_EXPORT void zelk_pdett_avx2_s_commit_trig_transform ZELK_TT_ARGS(float);
ZELK_EXPORT void zelk_pdett_avx2_d_forward_trig_transform ZELK_TT_ARGS(double);
ZELK_EXPORT void zelk_pdett_avx2_s_forward_trig_transform ZELK_TT_ARGS(float);
ZELK_EXPORT void zelk_pdett_avx2_d_backward_trig_transform ZELK_TT_ARGS(double);
ZELK_EXPORT void zelk_pdett_avx2_s_backward_trig_transform ZELK_TT_ARGS(float);
ZELK_EXPORT void zelk_pdett_avx2_free_trig_transform(dfti_node **handle, int64_t *int_params, int64_t *status);
/* The same under second names. */
ZELK_EXPORT void zelk_pdett_avx2__d_init_trig_transform ZELK_TT_INIT_ARGS(double);
ZELK_EXPORT void zelk_pdett_avx2__s_init_trig_transform ZELK_TT_INIT_ARGS(float);
ZELK_EXPORT void zelk_pdett_avx2__d_commit_trig_transform ZELK_TT_ARGS(double);
ZELK_EXPORT void zelk_pdett_avx2__s_commit_trig_transform ZELK_TT_ARGS(float);
ZELK_EXPORT void zelk_pdett_avx2__d_forward_trig_transform ZELK_TT_ARGS(double);
ZELK_EXPORT void zelk_pdett_avx2__s_forward_trig_transform ZELK_TT_ARGS(float);
ZELK_EXPORT void zelk_pdett_avx2__d_backward_trig_transform ZELK_TT_ARGS(double);
ZELK_EXPORT void zelk_pdett_avx2__s_backward_trig_transform ZELK_TT_ARGS(float);
ZELK_EXPORT void zelk_pdett_avx2__free_trig_transform(dfti_node **handle, int64_t *int_params, int64_t *status);

/* ---- parameters of a problem ----
 *
 * Integers, 125 of them. Clear them before init: boxes read entries 4 and 5, which it leaves as they are.
 *   0        status; before a commit its mode: 0, or 9 at the units to keep the last set-up and take another right-hand
 *            side, at the tens to leave out the boundary values, at the hundreds the scaling of f; 999 does neither
 *   1, 2     switches of errors and warnings
 *   4        non-zero before init, in single precision and three dimensions with free steps: f holds only the points
 *            that are solved for
 *   5        at most 15, in three dimensions 63; on the sphere 0 from pole to pole, else 1
 *   6 .. 11  kinds of the sides x, y, z, lower and upper: 0 values are given (D), 1 outward derivatives (N), 2 periodic
 *            (P), as the letters say
 *   12 .. 14 nx, ny, nz, numbers of intervals; on the sphere those of phi and theta
 *   15 .. 28 places in the real parameters, counted from 1
 *   23, 24   form of the messages; threads
 *   29 .. 38 what the last commit replaced and set up, for the next one
 *   40, 60, 80, 100  transforms
 *   120, 122 .. 124  free steps: place of their reciprocals, counted from 0; sizes as they were given
 *
 * Reals: 0 .. 2 lengths, after the commit steps; 3 q; 4 a tolerance; from 5 on spectra and tables. The commits below
 * say how many there are. Without given values a problem counts as singular when q times the square of its largest step
 * isn't above the tolerance, which init sets to 1e-10. That step is theta's on the sphere, and at least 1 where steps
 * are free.
 *
 * Grids begin with x: u(i, j, k) is f[i + (nx+1) (j + (ny+1) k)]. Boundary values lie in the same order without the
 * coordinate that is fixed. They aren't read on periodic sides. Where sides with given values meet, the last one in the
 * order of the arguments holds. Without any, and with q = 0, u is found up to a constant: its mean is 0, and the status
 * is 1.
 *
 * Where a side with derivatives ends, the mean of the last value and the next one inwards counts: in two dimensions at
 * both ends, in three on the sides of x and y at both ends of z.
 *
 * A commit that sets up turns lengths into steps, and on the sphere multiplies q. Another one without an init takes a
 * number that still stands as the last one left it for what it was before, and releases the transforms of the last. */
#define ZELK_PDE_INIT_2D_ARGS(T)                                                                                       \
  (const T *x_lo, const T *x_hi, const T *y_lo, const T *y_hi, const int64_t *nx, const int64_t *ny,                   \
   const char *bc_letters, const T *q, int64_t *int_params, T *params, int64_t *status)
#define ZELK_PDE_INIT_3D_ARGS(T)                                                                                       \
  (const T *x_lo, const T *x_hi, const T *y_lo, const T *y_hi, const T *z_lo, const T *z_hi, const int64_t *nx,        \
   const int64_t *ny, const int64_t *nz, const char *bc_letters, const T *q, int64_t *int_params, T *params,           \
   int64_t *status)

/* Commit and solve. Real parameters: 5 nx / 2 + 8, with periodic x 5 nx / 2 + ny + 11. */
#define ZELK_PDE_2D_ARGS(T)                                                                                            \
  (T * f, const T *bnd_x_lo, const T *bnd_x_hi, const T *bnd_y_lo, const T *bnd_y_hi, dfti_node **x_handle,            \
   int64_t *int_params, T *params, int64_t *status)
/* Real parameters: 5 (nx + ny) / 2 + 11. */
#define ZELK_PDE_3D_ARGS(T)                                                                                            \
  (T * f, const T *bnd_x_lo, const T *bnd_x_hi, const T *bnd_y_lo, const T *bnd_y_hi, const T *bnd_z_lo,               \
   const T *bnd_z_hi, dfti_node **x_handle, dfti_node **y_handle, int64_t *int_params, T *params, int64_t *status)

ZELK_EXPORT void zelk_pdepl_avx2_d_init_helmholtz_2d ZELK_PDE_INIT_2D_ARGS(double);
ZELK_EXPORT void zelk_pdepl_avx2_s_init_helmholtz_2d ZELK_PDE_INIT_2D_ARGS(float);
ZELK_EXPORT void zelk_pdepl_avx2_d_commit_helmholtz_2d ZELK_PDE_2D_ARGS(double);
ZELK_EXPORT void zelk_pdepl_avx2_s_commit_helmholtz_2d ZELK_PDE_2D_ARGS(float);
ZELK_EXPORT void zelk_pdepl_avx2_d_helmholtz_2d ZELK_PDE_2D_ARGS(double);
ZELK_EXPORT void zelk_pdepl_avx2_s_helmholtz_2d ZELK_PDE_2D_ARGS(float);
ZELK_EXPORT void zelk_pdepl_avx2_free_helmholtz_2d(dfti_node **x_handle, int64_t *int_params, int64_t *status);

ZELK_EXPORT void zelk_pdepl_avx2_d_init_helmholtz_3d ZELK_PDE_INIT_3D_ARGS(double);
ZELK_EXPORT void zelk_pdepl_avx2_s_init_helmholtz_3d ZELK_PDE_INIT_3D_ARGS(float);
ZELK_EXPORT void zelk_pdepl_avx2_d_commit_helmholtz_3d ZELK_PDE_3D_ARGS(double);
ZELK_EXPORT void zelk_pdepl_avx2_s_commit_helmholtz_3d ZELK_PDE_3D_ARGS(float);
ZELK_EXPORT void zelk_pdepl_avx2_d_helmholtz_3d ZELK_PDE_3D_ARGS(double);
ZELK_EXPORT void zelk_pdepl_avx2_s_helmholtz_3d ZELK_PDE_3D_ARGS(float);
ZELK_EXPORT void zelk_pdepl_avx2_free_helmholtz_3d(dfti_node **x_handle, dfti_node **y_handle, int64_t *int_params,
                                                   int64_t *status);

/* A box with free steps along x: x_steps has the length of each interval. Real parameters: 5 (ny + nz) / 2 + nx + 14.
 * The free of three dimensions releases both transforms. */
ZELK_EXPORT void zelk_pdepl_avx2_s_init_helmholtz_nonuniform_3d ZELK_PDE_INIT_3D_ARGS(float);
ZELK_EXPORT void zelk_pdepl_avx2_s_commit_helmholtz_nonuniform_3d(float *f, const float *bnd_x_lo,
                                                                  const float *bnd_x_hi, const float *bnd_y_lo,
                                                                  const float *bnd_y_hi, const float *bnd_z_lo,
                                                                  const float *bnd_z_hi, dfti_node **z_handle,
                                                                  dfti_node **y_handle, int64_t *int_params,
                                                                  float *params, const float *x_steps, int64_t *status);
ZELK_EXPORT void zelk_pdepl_avx2_s_helmholtz_nonuniform_3d ZELK_PDE_3D_ARGS(float);

/* Part of a sphere: longitude phi, np intervals, and the angle theta from the north pole, nt intervals; u(i, j) is
 * f[i + (np+1) j]. u is 0 at every end that isn't a pole, and with `np` also at both ends of phi. `p` is periodic in
 * phi; np is even. int_params[2] is 0 or 1. Real parameters: 5 np / 2 + nt + 11. */
#define ZELK_PDE_INIT_SPHERE_ARGS(T)                                                                                   \
  (const T *phi_lo, const T *phi_hi, const T *theta_lo, const T *theta_hi, const int64_t *np, const int64_t *nt,       \
   const T *q, int64_t *int_params, T *params, int64_t *status)
#define ZELK_PDE_SPHERE_NP_ARGS(T) (T * f, dfti_node * *phi_handle, int64_t * int_params, T * params, int64_t * status)
#define ZELK_PDE_SPHERE_P_ARGS(T)                                                                                      \
  (T * f, dfti_node * *phi_handle_1, dfti_node * *phi_handle_2, int64_t * int_params, T * params, int64_t * status)

ZELK_EXPORT void zelk_pdepl_avx2_d_init_sph_np ZELK_PDE_INIT_SPHERE_ARGS(double);
ZELK_EXPORT void zelk_pdepl_avx2_s_init_sph_np ZELK_PDE_INIT_SPHERE_ARGS(float);
ZELK_EXPORT void zelk_pdepl_avx2_d_init_sph_p ZELK_PDE_INIT_SPHERE_ARGS(double);
ZELK_EXPORT void zelk_pdepl_avx2_s_init_sph_p ZELK_PDE_INIT_SPHERE_ARGS(float);
ZELK_EXPORT void zelk_pdepl_avx2_d_commit_sph_np ZELK_PDE_SPHERE_NP_ARGS(double);
ZELK_EXPORT void zelk_pdepl_avx2_s_commit_sph_np ZELK_PDE_SPHERE_NP_ARGS(float);
ZELK_EXPORT void zelk_pdepl_avx2_d_commit_sph_p ZELK_PDE_SPHERE_P_ARGS(double);
ZELK_EXPORT void zelk_pdepl_avx2_s_commit_sph_p ZELK_PDE_SPHERE_P_ARGS(float);
ZELK_EXPORT void zelk_pdepl_avx2_d_sph_np ZELK_PDE_SPHERE_NP_ARGS(double);
ZELK_EXPORT void zelk_pdepl_avx2_s_sph_np ZELK_PDE_SPHERE_NP_ARGS(float);
ZELK_EXPORT void zelk_pdepl_avx2_d_sph_p ZELK_PDE_SPHERE_P_ARGS(double);
ZELK_EXPORT void zelk_pdepl_avx2_s_sph_p ZELK_PDE_SPHERE_P_ARGS(float);
ZELK_EXPORT void zelk_pdepl_avx2_free_sph_np(dfti_node **phi_handle, int64_t *int_params, int64_t *status);
ZELK_EXPORT void zelk_pdepl_avx2_free_sph_p(dfti_node **phi_handle_1, dfti_node **phi_handle_2, int64_t *int_params,
                                            int64_t *status);

/* Says what a code means, with the parameters that it is about. Codes in 0 .. 899 and 10000 .. 10899 are errors, all
 * others warnings; a switch of 0 writes to the log file. The text isn't read. */
#define ZELK_PDE_PRINT_ARGS(T)                                                                                         \
  (const int64_t *code, const int64_t *int_params, const T *params, const char *text, int64_t text_length)
ZELK_EXPORT void zelk_pdepl_avx2_d_pl_print_diagnostics_c ZELK_PDE_PRINT_ARGS(double);
ZELK_EXPORT void zelk_pdepl_avx2_d_pl_print_diagnostics_f ZELK_PDE_PRINT_ARGS(double);
ZELK_EXPORT void zelk_pdepl_avx2_s_pl_print_diagnostics_c ZELK_PDE_PRINT_ARGS(float);
ZELK_EXPORT void zelk_pdepl_avx2_s_pl_print_diagnostics_f ZELK_PDE_PRINT_ARGS(float);

/* ---- stages ----
 *
 * What a solve hands to the stages of the core library. Each kind of problem fills in what it has, in the members of
 * its precision. */
typedef struct {
  double *f_d;
  float *f_s;
  double *params_d;
  float *params_s;
  const double *spectrum_d; /* two dimensions and the sphere */
  const float *spectrum_s;
  const double *spectrum1_d; /* three dimensions: the first transform's, then the second's */
  const float *spectrum1_s;
  const double *spectrum2_d;
  const float *spectrum2_s;
  int64_t *int_params;
  const double *sines_d; /* the sphere: of theta */
  const float *sines_s;
  double q_d; /* and q times the squared step */
  float q_s;
  int64_t nx, ny, nz;
  int64_t degenerate; /* 1: the lowest mode is singular */
  int64_t status;     /* negative: a stage failed */
  int64_t reduced;    /* 1: f may hold only the points that are solved for; single precision, three dimensions */
  dfti_node *handle;  /* two dimensions and the sphere */
  dfti_node *handle1, *handle2;
  int64_t unused;
  int64_t work[14]; /* the stages' own, 0 at first */
} pl_stage_ctx;

ZELK_END

#endif

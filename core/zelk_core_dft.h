/* What the kernels ask of the core library for discrete Fourier transforms. Statuses are those of zelk_avx2/dft.h. */
#ifndef ZELK_CORE_DFT_H
#define ZELK_CORE_DFT_H

#include "zelk_avx2/dft.h"

ZELK_BEGIN

/* Fills in all services but the cache's size. */
ZELK_EXPORT void zelk_dft_fill_services(dfti_services *services);

/* The general backend of each class of descriptors, behind the special ones: takes whatever the core commit takes. */
ZELK_EXPORT int32_t zelk_dft_commit_node_s_c2c_1d_omp(dfti_node *node);
ZELK_EXPORT int32_t zelk_dft_commit_node_s_c2c_md_omp(dfti_node *node);
ZELK_EXPORT int32_t zelk_dft_commit_node_s_r2c_1d_omp(dfti_node *node);
ZELK_EXPORT int32_t zelk_dft_commit_node_s_r2c_md_omp(dfti_node *node);
ZELK_EXPORT int32_t zelk_dft_commit_node_d_c2c_1d_omp(dfti_node *node);
ZELK_EXPORT int32_t zelk_dft_commit_node_d_c2c_md_omp(dfti_node *node);
ZELK_EXPORT int32_t zelk_dft_commit_node_d_r2c_1d_omp(dfti_node *node);
ZELK_EXPORT int32_t zelk_dft_commit_node_d_r2c_md_omp(dfti_node *node);

/* Lays out the chain of a prepared descriptor: a node for each internal dimension, with its length and strides, without
 * kernels. May lower the number of threads. */
#define ZELK_DFT_MODE_ARGS (dfti_node * node, int32_t thread_mode, void *third, void *fourth)
ZELK_EXPORT int32_t zelk_dft_threaded_mode_definition_s_c2c_1d ZELK_DFT_MODE_ARGS;
ZELK_EXPORT int32_t zelk_dft_threaded_mode_definition_s_c2c_md ZELK_DFT_MODE_ARGS;
ZELK_EXPORT int32_t zelk_dft_threaded_mode_definition_s_r2c_1d ZELK_DFT_MODE_ARGS;
ZELK_EXPORT int32_t zelk_dft_threaded_mode_definition_s_r2c_md ZELK_DFT_MODE_ARGS;
ZELK_EXPORT int32_t zelk_dft_threaded_mode_definition_d_c2c_1d ZELK_DFT_MODE_ARGS;
ZELK_EXPORT int32_t zelk_dft_threaded_mode_definition_d_c2c_md ZELK_DFT_MODE_ARGS;
ZELK_EXPORT int32_t zelk_dft_threaded_mode_definition_d_r2c_1d ZELK_DFT_MODE_ARGS;
ZELK_EXPORT int32_t zelk_dft_threaded_mode_definition_d_r2c_md ZELK_DFT_MODE_ARGS;

/* Whole computations on as many threads as the descriptor has, each with a work area of its own; `work` serves one. */
typedef struct {
  dfti_node *node;
} dfti_par_args;
#define ZELK_DFT_PAR_ARGS (const dfti_par_args *args, void *data, void *work)
#define ZELK_DFT_PAR_OUT_ARGS (const dfti_par_args *args, void *input, void *output, void *work)

/* Complex data; and real data with a packed spectrum. */
ZELK_EXPORT int32_t zelk_dft_compute_forward_c_par ZELK_DFT_PAR_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_forward_z_par ZELK_DFT_PAR_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_forward_s_par ZELK_DFT_PAR_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_forward_d_par ZELK_DFT_PAR_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_backward_c_par ZELK_DFT_PAR_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_backward_z_par ZELK_DFT_PAR_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_backward_s_par ZELK_DFT_PAR_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_backward_d_par ZELK_DFT_PAR_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_forward_c_out_par ZELK_DFT_PAR_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_forward_z_out_par ZELK_DFT_PAR_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_forward_s_out_par ZELK_DFT_PAR_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_forward_d_out_par ZELK_DFT_PAR_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_backward_c_out_par ZELK_DFT_PAR_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_backward_z_out_par ZELK_DFT_PAR_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_backward_s_out_par ZELK_DFT_PAR_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_backward_d_out_par ZELK_DFT_PAR_OUT_ARGS;

/* Real data with a complex spectrum; in place, both addresses lie in one array. */
ZELK_EXPORT int32_t zelk_dft_compute_forward_sc_par ZELK_DFT_PAR_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_forward_dz_par ZELK_DFT_PAR_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_backward_cs_par ZELK_DFT_PAR_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_backward_zd_par ZELK_DFT_PAR_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_forward_sc_out_par ZELK_DFT_PAR_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_forward_dz_out_par ZELK_DFT_PAR_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_backward_cs_out_par ZELK_DFT_PAR_OUT_ARGS;
ZELK_EXPORT int32_t zelk_dft_compute_backward_zd_out_par ZELK_DFT_PAR_OUT_ARGS;

/* ---- descriptors for domains that transform ---- */

/* Real lines, transformed in place one a call; threads may share the descriptor. A failed creation leaves the handle
 * empty, as a release does, and an empty handle is refused. Domain DFT_REAL, rank 1. */
ZELK_EXPORT int32_t zelk_dft_dfti_create_descriptor_s_1d(dfti_node **handle, float precision, int64_t domain,
                                                         int64_t rank, int64_t length);
ZELK_EXPORT int32_t zelk_dft_dfti_create_descriptor_d_1d(dfti_node **handle, double precision, int64_t domain,
                                                         int64_t rank, int64_t length);
/* 10: storage of the spectrum; 21: its packed format; 26: threads that share the descriptor. */
ZELK_EXPORT int32_t zelk_dft_dfti_set_value_intval(dfti_node **handle, const int64_t *parameter, const int64_t *value);
ZELK_EXPORT int32_t zelk_dft_dfti_commit_descriptor_external(dfti_node **handle);
ZELK_EXPORT int32_t zelk_dft_dfti_free_descriptor_external(dfti_node **handle);
ZELK_EXPORT int32_t zelk_dft_dfti_compute_forward_s(dfti_node **handle, float *data);
ZELK_EXPORT int32_t zelk_dft_dfti_compute_forward_d(dfti_node **handle, double *data);
ZELK_EXPORT int32_t zelk_dft_dfti_compute_backward_s(dfti_node **handle, float *data);
ZELK_EXPORT int32_t zelk_dft_dfti_compute_backward_d(dfti_node **handle, double *data);
/* What a status means, cut to `size` bytes with the terminator. */
ZELK_EXPORT void zelk_dft_dfti_error_message_external(char *text, int64_t size, const int64_t *status);

/* Whole arrays, for convolutions: complex ones, transformed in place, or real ones and their spectra. Domains are
 * DFT_COMPLEX and DFT_REAL; lengths begin with the dimension that varies slowest. Handles are as above. */
ZELK_EXPORT int32_t zelk_dft_dfticreatedescriptor_s_1d(dfti_node **handle, int32_t domain, int64_t length);
ZELK_EXPORT int32_t zelk_dft_dfticreatedescriptor_d_1d(dfti_node **handle, int32_t domain, int64_t length);
ZELK_EXPORT int32_t zelk_dft_dfticreatedescriptor_s_md(dfti_node **handle, int32_t domain, int32_t rank,
                                                       const int64_t *lengths);
ZELK_EXPORT int32_t zelk_dft_dfticreatedescriptor_d_md(dfti_node **handle, int32_t domain, int32_t rank,
                                                       const int64_t *lengths);
/* 4, 5: the scale forward or backward, a double. 10, 11, 21: storage of the spectrum, placement and packed format, an
 * int32_t. */
ZELK_EXPORT int32_t zelk_dft_dftisetvalue(dfti_node *node, int32_t parameter, ...);
ZELK_EXPORT int32_t zelk_dft_dfticommitdescriptor(dfti_node *node);
/* The output follows the input where the placement is DFT_OUT_OF_PLACE. */
ZELK_EXPORT int32_t zelk_dft_dfticomputeforward(dfti_node *node, void *data, ...);
ZELK_EXPORT int32_t zelk_dft_dfticomputebackward(dfti_node *node, void *data, ...);
ZELK_EXPORT int32_t zelk_dft_dftifreedescriptor(dfti_node **handle);
/* Non-zero when the status is of this class. 0: success. */
ZELK_EXPORT int32_t zelk_dft_dftierrorclass(int64_t status, int64_t error);

ZELK_END

#endif

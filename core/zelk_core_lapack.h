/* The core library's factorizations: arguments as in zelk_avx2/lapack_lu.h. */
#ifndef ZELK_CORE_LAPACK_H
#define ZELK_CORE_LAPACK_H

#include "zelk_avx2/lapack_lu.h"

/* Declares LU factorizations (getrf) and the solves that use their results (getrs), for real and
   complex elements in both precisions. Factor first, then pass the factors and pivots unchanged to
   the getrs of the same type. */
ZELK_BEGIN

ZELK_EXPORT void zelk_lapack_sgetrf ZELK_GETRF_ARGS(float);
ZELK_EXPORT void zelk_lapack_dgetrf ZELK_GETRF_ARGS(double);
ZELK_EXPORT void zelk_lapack_cgetrf ZELK_GETRF_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_lapack_zgetrf ZELK_GETRF_ARGS(zelk_complex_double);
ZELK_EXPORT void zelk_lapack_sgetrs ZELK_GETRS_ARGS(float);
ZELK_EXPORT void zelk_lapack_dgetrs ZELK_GETRS_ARGS(double);
ZELK_EXPORT void zelk_lapack_cgetrs ZELK_GETRS_ARGS(zelk_complex_float);
ZELK_EXPORT void zelk_lapack_zgetrs ZELK_GETRS_ARGS(zelk_complex_double);

ZELK_END

#endif

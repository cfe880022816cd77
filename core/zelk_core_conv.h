/* What the convolutions ask of the core library, besides memory and transforms. */
#ifndef ZELK_CORE_CONV_H
#define ZELK_CORE_CONV_H

#include "zelk_avx2/conv.h"

ZELK_BEGIN

/* Runs body(index, count, record) for every index below a count of its own choice, and returns when all have ended.
 * They don't wait for each other. */
ZELK_EXPORT void zelk_conv_do_parallel(void (*body)(int32_t index, int32_t count, void *record), void *record);

ZELK_END

#endif

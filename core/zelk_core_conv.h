/* What the convolutions ask of the core library, besides memory and transforms. */
#ifndef ZELK_CORE_CONV_H
#define ZELK_CORE_CONV_H

#include "zelk_avx2/conv.h"

ZELK_BEGIN

/* Runs body(index, count, record) for every index below a count of its own choice, and returns when all have ended.
 * They don't wait for each other. */
ZELK_EXPORT void zelk_conv_do_parallel(void (*body)(int32_t index, int32_t count, void *record), void *record);

/* The kernel library's tasks, public under names of our own. It exports them in turn, as zelk_conv_avx2_NewTask ... */
ZELK_EXPORT __typeof__(zelk_conv_avx2_newtask) zelk_conv_newtask;
ZELK_EXPORT __typeof__(zelk_conv_avx2_newtaskx) zelk_conv_newtaskx;
ZELK_EXPORT __typeof__(zelk_conv_avx2_edittask) zelk_conv_edittask;
ZELK_EXPORT __typeof__(zelk_conv_avx2_copytask) zelk_conv_copytask;
ZELK_EXPORT __typeof__(zelk_conv_avx2_deletetask) zelk_conv_deletetask;
ZELK_EXPORT __typeof__(zelk_conv_avx2_exec) zelk_conv_exec;
ZELK_EXPORT __typeof__(zelk_conv_avx2_execx) zelk_conv_execx;

ZELK_END

#endif

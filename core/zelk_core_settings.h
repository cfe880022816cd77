/* The core library's own settings. Tests use them to choose modes and to make services fail. */
#ifndef ZELK_CORE_SETTINGS_H
#define ZELK_CORE_SETTINGS_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* Reproducible results on (non-zero) or off. */
ZELK_EXPORT void zelk_core_set_reproducible(int on);

/* The next `successes` allocations succeed, the one after them fails, later ones succeed. -1: none fails. */
ZELK_EXPORT void zelk_core_fail_allocation(int64_t successes);
/* Every allocation fails until it is turned off. */
ZELK_EXPORT void zelk_core_refuse_allocations(int on);
/* Blocks that are allocated and not yet released, and all allocations so far. */
ZELK_EXPORT int64_t zelk_core_live_blocks(void);
ZELK_EXPORT int64_t zelk_core_allocations(void);

/* Warnings so far, and the routine that the last one named. */
ZELK_EXPORT int64_t zelk_core_warnings(void);
ZELK_EXPORT const char *zelk_core_last_warning(void);

ZELK_END

#endif

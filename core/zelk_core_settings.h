/* The core library's own settings. Programs choose modes; tests also make services fail, and ask what was reported. */
#ifndef ZELK_CORE_SETTINGS_H
#define ZELK_CORE_SETTINGS_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

/* Reproducible results on (non-zero) or off. */
ZELK_EXPORT void zelk_core_set_reproducible(int on);
/* Verbose mode on (non-zero) or off. */
ZELK_EXPORT void zelk_core_set_verbose(int on);

/* Shares that a sparse product with a vector is cut into, a thread for each if there are so many. 0: as many as are
 * worth it on this machine. Sums of products that add up the columns of a matrix depend on this number, on nothing else
 * about threads. */
ZELK_EXPORT void zelk_core_set_threads(int threads);
ZELK_EXPORT int zelk_core_threads(void);

/* The next `successes` allocations succeed, the one after them fails, later ones succeed. -1: none fails. */
ZELK_EXPORT void zelk_core_fail_allocation(int64_t successes);
/* Every allocation fails until it is turned off. */
ZELK_EXPORT void zelk_core_refuse_allocations(int on);
/* Blocks that are allocated and not yet released, and all allocations so far. */
ZELK_EXPORT int64_t zelk_core_live_blocks(void);
ZELK_EXPORT int64_t zelk_core_allocations(void);

/* Warnings of short memory so far, and the routine that the last one named. */
ZELK_EXPORT int64_t zelk_core_warnings(void);
ZELK_EXPORT const char *zelk_core_last_warning(void);

/* Bad arguments reported so far; the routine that the last one named, and the argument's position. */
ZELK_EXPORT int64_t zelk_core_errors(void);
ZELK_EXPORT const char *zelk_core_last_error(int64_t *position);

/* The last line of verbose mode. */
ZELK_EXPORT const char *zelk_core_last_verbose_line(void);

/* Sets the answer of a processor query for all later calls. -1: the query answers by itself again. */
enum zelk_core_processor_query {
  ZELK_CORE_CPU_DETECT,
  ZELK_CORE_CPU_HAS_AVXVNNI,
  ZELK_CORE_CPU_IS_QRV,
  ZELK_CORE_CPU_IS_SVZK,
  ZELK_CORE_CPU_QUERIES
};
ZELK_EXPORT void zelk_core_set_processor(enum zelk_core_processor_query query, int answer);

ZELK_END

#endif

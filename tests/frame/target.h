// Functions of a small module that is loaded at the first call, with every kind of argument.
#pragma once

#include <immintrin.h>

#include "zelk_avx2/types.h"

ZELK_BEGIN

// The sum of all numbers, each times its place in the list, counted from 1.
ZELK_EXPORT double target_weigh(int64_t a, int64_t b, int64_t c, int64_t d, int64_t e, int64_t f, __m256d p, __m256d q,
                                __m256d r, __m256d s, __m256d t, __m256d u, __m256d v, __m256d w, int64_t g, double h);
ZELK_EXPORT int target_format(char *text, const char *format, ...);

// Stubs for what the module lacks: a function that nobody has, one that only its dependencies have, and a whole module.
ZELK_EXPORT void target_lacks(void);
ZELK_EXPORT void target_borrows(void);
ZELK_EXPORT void target_nowhere(void);

ZELK_END

// The passes behind i?amax and i?amin. A magnitude is |x|, or |re| + |im| for complex elements. The only signal that a
// pass met a NaN is the processor's invalid-operation flag, so the caller must not inline them.
#pragma once

#include "simd/reg.h"

namespace zelk {

enum class extremum { largest, smallest };

// The extreme magnitude of n elements; 0 for n <= 0.
template <class T, extremum which> real_of<T> extreme_abs_unit(int64_t n, const T *x);

// Index of the first of n elements whose magnitude equals `value`, which one of them has; -1 for n <= 0.
template <class T> int64_t find_abs(int64_t n, const T *x, real_of<T> value);

// Index of the first element of extreme magnitude, any positive increment; -1 for n <= 0. A quiet NaN is never chosen
// and, as the first element, never replaced.
template <class T, extremum which> int64_t kernel_strided(int64_t n, const T *x, int64_t incx);

} // namespace zelk

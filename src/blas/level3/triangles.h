// Products with triangles that have ways of their own.
#pragma once

#include "blas/gemm/solve/solve.h"

namespace zelk {

constexpr int largest_small_triangle = 10;

// For a real triangle of order 1 to 10.
template <class R> void multiply_by_small_triangle(const triangular_call<R> &x);

} // namespace zelk

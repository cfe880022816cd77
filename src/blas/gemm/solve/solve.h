// Solves with a triangle that don't pack B: small triangles, those without reciprocals of their diagonal, and all when
// there is no memory.
#pragma once

#include "blas/gemm/small/triangular.h"

namespace zelk {

// By division, on the operands as they lie. The order and the rounding of every sum are fixed.
template <class T> void solve_unblocked(const triangular_call<T> &x);

// Packs blocks of the triangle, with reciprocals of their diagonals where they have some, and leaves what lies beside
// them to products. Without memory it is solve_unblocked().
template <class T> void solve_in_blocks(const triangular_call<T> &x);

// ---- the kernel (kernel.cpp) ----

enum class diagonal_step { reciprocal, divides, unit };

// Rows (from the left) or columns (from the right) of B that lie in a register each. From the left, the triangle must
// have a multiple of solve_rows<T> rows.
template <class T> inline constexpr int solve_lanes = full_lanes<real_of<T>>;
template <class T> inline constexpr int solve_rows = 32 / sizeof(T);

// The triangle in the order of its solution; `packed` takes order * (order + 1) / 2 elements.
template <class T> void pack_triangle(const triangular_call<T> &x, diagonal_step how, T *packed);
// Solves for x.across() columns or rows, a multiple of solve_lanes<T>. `panel` takes 24 elements for each row or column
// of the triangle. Every element has the bits of plain substitution, each step in one rounding.
template <class T> void solve_packed(const triangular_call<T> &x, diagonal_step how, const T *packed, T *panel);

} // namespace zelk

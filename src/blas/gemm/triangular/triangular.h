// Triangular products and solves: the pieces that know where the diagonal is.
//
// They work on one diagonal block of op(A): k rows and columns, cut into the strips of the other operand's panels.
#pragma once

#include "blas/gemm/framework.h"

namespace zelk {

// Which case a routine is made for; the triangle is that of op(A).
struct triangular_case {
  bool left, lower;
  // Elements take the depths from their own place on, and cross the diagonal before the rectangle. The others take all
  // depths up to their own place, and cross it last.
  constexpr bool diagonal_first() const { return left != lower; }
  // A solve begins at the first row or column, or at the last one.
  constexpr bool solves_forward() const { return left == lower; }
};

// Calls body with each of the four cases as a constant and returns the answer for the one at hand.
template <class Body> constexpr auto for_case(triangular_case which, const Body &body) {
  constexpr auto constant = []<bool left, bool lower>() {
    return std::integral_constant<triangular_case, triangular_case{left, lower}>{};
  };
  if (which.left)
    return which.lower ? body(constant.template operator()<true, true>())
                       : body(constant.template operator()<true, false>());
  return which.lower ? body(constant.template operator()<false, true>())
                     : body(constant.template operator()<false, false>());
}

// ---- slots of the kernel table, by case ----

// Packs what a block of op(A) holds of the triangle. The offset is the first row (left) or column (right) minus the
// first depth. In strips that cross the diagonal, the other triangle's elements next to it are copied as they are
// stored; nothing else of it is read.
template <class T> zelk_gemm_packer *triangular_packer(triangular_case which);
// What becomes of the packed diagonal: ones for a unit triangle, for solves -1 / x else.
using diagonal_hook = void(zelk_gemm_matrix *panel, int64_t offset);
template <class T> diagonal_hook *unit_hook(bool left);
template <class T> diagonal_hook *invert_hook(bool left);

// C := the triangle's product. The offset is that of the packers.
template <class T> zelk_gemm_multiplier *triangular_multiplier(triangular_case which, bool reproducible);
// Solves for C, whose triangle is packed negated with the reciprocals on its diagonal, and puts the solution into the
// other operand's panel, too. The offset says how many depths of the block are solved.
template <class T> zelk_gemm_multiplier *triangular_solver(triangular_case which, bool reproducible);

} // namespace zelk

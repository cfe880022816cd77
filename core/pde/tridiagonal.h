// Symmetric tridiagonal systems along an axis, one for each mode of the axes that were transformed. They share their
// off-diagonals, and a mode adds its number to the diagonal.
#pragma once

#include "frame/work.h"

namespace zelk::pde {

// Unknown j: diagonal + mode * weight, and -link to unknown j + 1. The right-hand side is multiplied by `scale`.
struct equation {
  double link, diagonal, weight, scale;
  double excess; // of the diagonal over both links, which a small one would drown in
};

struct tridiagonal {
  work<equation> rows;
  int64_t size = 0;
  double around = 0;  // the link between the last unknown and the first
  double steady = 0;  // modes above this one need no exchanges of rows
  bool alike = false; // all rows are, but for the first and the last
  bool open = false;  // no value is given at an end: a mode of 0 has no solution

  static constexpr int together = 16; // modes that are solved at once

  // Work memory for a thread.
  work<double> strips() const { return obtain<double>(size * 4 * together); }

  // Solves for `count` modes side by side, at most `together`: unknown j of all of them begins at f + j * step. Returns
  // false when one has no solution.
  template <class T> bool solve(T *f, int64_t step, int64_t count, const double *modes, double *strips) const;

  // For one mode, whatever its diagonal. A singular one gets the solution that is 0 at the last unknown, after the mean
  // of the right-hand side was taken out, weighted as the rows are.
  template <class T> bool solve_alone(T *f, int64_t step, double mode, bool singular) const;
};

} // namespace zelk::pde

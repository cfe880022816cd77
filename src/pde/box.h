// Boxes in two and three dimensions, and with free steps along x. In two dimensions nz is 0.
#pragma once

#include "pde/problem.h"

namespace zelk::pde {

template <class T> struct box {
  problem<T> p;
  T *f;
  const T *values[6];     // on the sides x, y, z, lower and upper
  dfti_node **handles[2]; // of the axes that are transformed: x and y, with free steps z and y
  const T *x_steps;       // free steps

  int64_t size(int axis) const { return p.ints[12 + axis]; }
  int64_t kind(int side) const { return p.ints[6 + side]; }
};

// A side of the grid: points (i, j) with i varying fastest, as its values do.
template <class T> struct face {
  T *f;
  int64_t inwards; // distance to the next point inside
  int64_t width, step, height, stride;
  const T *values;

  template <class Body> void for_rows(const Body &body) const {
    for (int64_t j = 0; j < height; ++j) body(f + j * stride, values + j * width, j);
  }
};

// A side of two dimensions has one point a row.
template <class T> face<T> side_of(const box<T> &b, int dimensions, int side) {
  const int64_t nx = b.size(0) + 1, ny = b.size(1) + 1, nz = dimensions == 3 ? b.size(2) + 1 : 1;
  const int axis = side / 2;
  const int64_t step[] = {1, nx, nx * ny}, last[] = {nx - 1, ny - 1, nz - 1};
  T *const f = side % 2 ? b.f + last[axis] * step[axis] : b.f;
  const int64_t inwards = side % 2 ? -step[axis] : step[axis];
  const T *const values = b.values[side];
  if (dimensions == 2) return {f, inwards, 1, 1, axis ? nx : ny, axis ? 1 : nx, values};
  if (axis == 2) return {f, inwards, nx, 1, ny, nx, values};
  return {f, inwards, axis ? nx : ny, axis ? 1 : nx, nz, nx * ny, values};
}

// Multiplies the whole grid.
template <class T> void scale_grid(const box<T> &b, int dimensions, T factor);

// How boundary values enter the equations of the points beside them: a value that is given, and a derivative.
template <class T> struct side_weights { T given, derivative; };
// Takes the boundary values into the right-hand side, and halves it where derivatives are given. In two dimensions the
// given sides of y are cleared first. With free steps all are, and none on a grid of inner points.
enum class fold_order { plane, space, free_steps, inner_points };
template <class T> void fold(const box<T> &b, fold_order order, const side_weights<T> *weights);

} // namespace zelk::pde

// Triangles in slices, as sweeps read them: built by an optimizer, read by a driver.
#pragma once

#include "core/sparse/solves.h"

namespace zelk::ZELK_WIDTH {

// What the entries are laid out for.
enum class triangle_use {
  solves,              // by level, where levels are wide
  sweeps,              // the rows stay in their order
  sweeps_and_products, // so they do, and what lies within a slice stands in its last steps, too
  products             // all entries stand in steps, from the first row on
};

// Lays out the entries of a square CSR matrix on one side of its diagonal. The values are left to fill_triangle. False,
// with nothing kept, when memory is short or the rows are so uneven that filling them up would cost too much.
bool add_triangle(int32_t data_type, const sparse_matrix_data &m, bool lower, sparse_triangle &triangle,
                  triangle_use use = triangle_use::solves);

void free_triangle(sparse_triangle &triangle);

// Takes the matrix's values, and for a triangle by level the reciprocals of its diagonal: all, or what changes with a
// row of the matrix. The entries must be where they were.
void fill_triangle(int32_t data_type, const sparse_matrix_data &m, bool lower, sparse_triangle &triangle,
                   int64_t row = -1, triangle_use use = triangle_use::solves);

// Solves the triangle's rows begin to end - 1, from slice `slice` on: all of them, or some of a level. x, the whole
// vector, has their right-hand sides and then the solutions, and behind its last row a 0. `inverse` has the reciprocals
// of the diagonal; without it the diagonal is 1.
template <class T> void sweep_triangle(const sparse_triangle &triangle, bool lower, int64_t slice, int64_t begin,
                                       int64_t end, const T *inverse, T *x);

// Solves the whole triangle for several right-hand sides that lie by rows, with the same results.
template <class T> void sweep_abreast(const sparse_matrix_data &m, bool lower, const sparse_triangle &triangle,
                                      const T *inverse, T alpha, bool conjugated, const right_sides<T> &sides);

} // namespace zelk::ZELK_WIDTH

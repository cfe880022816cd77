// What a product with a matrix does with each stored line, a row of CSR or a column of CSC. The kernels follow it, and
// so does whoever splits a product among them.
#pragma once

#include "storage/parts.h"
#include "zelk_avx2/sparse.h"

namespace zelk {

enum class mv_form {
  gather,   // finishes the line's own element of y
  diagonal, // the same, with the diagonal entry alone
  scatter,  // adds each entry to another element of y
  mirror,   // does both, with an entry and its mirror image
};

enum class mv_side { whole, lower, upper };

struct mv_case {
  mv_form form;
  mv_side side = mv_side::whole; // the entries in use, by their index and the line's
  bool unit = false;             // the diagonal counts as ones
  bool conj_own = false;         // values are conjugated where they go into the line's own sum ...
  bool conj_spread = false;      // ... and where they go to other elements

  constexpr bool accumulates() const { return form == mv_form::scatter || form == mv_form::mirror; }

  // All cases, numbered.
  static constexpr int count = 4 * 3 * 2 * 2 * 2;
  constexpr int number() const { return (((int(form) * 3 + int(side)) * 2 + unit) * 2 + conj_own) * 2 + conj_spread; }
  static constexpr mv_case numbered(int n) {
    return {mv_form(n / 24), mv_side(n / 8 % 3), n / 4 % 2 != 0, n / 2 % 2 != 0, n % 2 != 0};
  }
};

constexpr bool known_mv_type(int32_t type) { return type >= sparse_general && type <= sparse_block_diagonal; }

// For a known type. A column matrix is the row matrix of its transpose.
constexpr mv_case find_mv_case(bool by_columns, int32_t operation, const sparse_descr &descr) {
  const bool conjugated = operation != sparse_as_is && operation != sparse_transposed;
  const bool lower = (descr.fill == sparse_lower) != by_columns, unit = descr.diag != sparse_non_unit;
  const mv_side triangle = lower ? mv_side::lower : mv_side::upper;
  const bool one_triangle = descr.fill == sparse_lower || descr.fill == sparse_upper;
  switch (descr.type) {
  case sparse_general:
  case sparse_triangular:
  case sparse_block_triangular: {
    const bool general = descr.type == sparse_general, gathers = (operation == sparse_as_is) != by_columns;
    return {gathers ? mv_form::gather : mv_form::scatter, general ? mv_side::whole : triangle, !general && unit,
            gathers && conjugated, !gathers && conjugated};
  }
  case sparse_symmetric: {
    const bool conj = operation == sparse_conjugate_transposed;
    if (one_triangle) return {mv_form::mirror, triangle, unit, conj, conj};
    return {conj ? mv_form::scatter : mv_form::gather, mv_side::whole, unit, false, conj};
  }
  case sparse_hermitian: {
    const bool transposed = (operation == sparse_transposed) != by_columns;
    if (one_triangle) return {mv_form::mirror, triangle, unit, transposed, !transposed};
    return {transposed ? mv_form::scatter : mv_form::gather, mv_side::whole, unit};
  }
  default:
    return {mv_form::diagonal, mv_side::whole, descr.diag == sparse_unit, operation == sparse_conjugate_transposed};
  }
}

// The same for entries by coordinates, whose rows are the lines. What is stored whole needn't be symmetric there.
constexpr mv_case find_entries_case(int32_t operation, const sparse_descr &descr) {
  const bool whole = descr.fill != sparse_lower && descr.fill != sparse_upper;
  const mv_case me = find_mv_case(false, operation, descr);
  const bool turns = (descr.type == sparse_symmetric && operation == sparse_transposed) ||
                     (descr.type == sparse_hermitian && operation == sparse_conjugate_transposed);
  if (!whole || !turns) return me;
  return {mv_form::scatter, mv_side::whole, me.unit, false, operation == sparse_conjugate_transposed};
}

// The entries that a case uses.
constexpr part used_part(mv_case me) {
  if (me.form == mv_form::diagonal) return part::diagonal;
  if (me.side == mv_side::lower) return me.unit ? part::below : part::lower;
  if (me.side == mv_side::upper) return me.unit ? part::above : part::upper;
  return me.unit ? part::off_diagonal : part::all;
}

} // namespace zelk

// The third call for a box: stages of the core library, then the values that are given.
#include <algorithm>

#include "core/zelk_core_pde.h"
#include "pde/box.h"
#include "pde/stages.h"

namespace zelk::pde {

// Declared without a body, so that a type other than the two below fails to compile.
template <class T> struct stages;
// Each table holds one kernel for each combination of side kinds on an axis. The transforms there
// and back and the solve between them must come from the same precision, which the specialization
// by T ensures.
#define STAGES(t, T)                                                                                                   \
  template <> struct stages<T> {                                                                                       \
    static constexpr stage_function plane_x[] = ZELK_PDE_BY_SIDES(zelk_pdepl_##t##_ft_2d_);                            \
    static constexpr stage_function plane_solve[] = ZELK_PDE_BY_SIDES(zelk_pdepl_##t##_lu_2d_);                        \
    static constexpr stage_function plane_back[] = ZELK_PDE_BY_SIDES(zelk_pdepl_##t##_inv_ft_2d_);                     \
    static constexpr stage_function x[] = ZELK_PDE_BY_SIDES(zelk_pdepl_##t##_ft_3d_x_);                                \
    static constexpr stage_function y[] = ZELK_PDE_BY_SIDES(zelk_pdepl_##t##_ft_3d_y_);                                \
    static constexpr stage_function solve[] = ZELK_PDE_BY_SIDES(zelk_pdepl_##t##_lu_3d_);                              \
    static constexpr stage_function back_y[] = ZELK_PDE_BY_SIDES(zelk_pdepl_##t##_inv_ft_3d_y_);                       \
    static constexpr stage_function back_x[] = ZELK_PDE_BY_SIDES(zelk_pdepl_##t##_inv_ft_3d_x_);                       \
  };
STAGES(d, double)
STAGES(s, float)
static constexpr stage_function free_z[] = ZELK_PDE_BY_SIDES(zelk_pdepl_s_ft_3d_z_);
// These exist in single precision only, which is why they stand outside the template.
static constexpr stage_function free_solve[] = ZELK_PDE_BY_SIDES(zelk_pdepl_s_lu_nonuniform_3d_);
static constexpr stage_function free_back_z[] = ZELK_PDE_BY_SIDES(zelk_pdepl_s_inv_ft_3d_z_);

// A value that is given stands on its side whatever the transforms left there.
template <class T> static void copy_given(const box<T> &b, int dimensions) {
  for (int side = 0; side < 2 * dimensions; ++side) {
    if (b.kind(side) != given) continue;
    const face<T> s = side_of(b, dimensions, side);
    s.for_rows([&](T *row, const T *values, int64_t) {
      for (int64_t i = 0; i < s.width; ++i) row[i * s.step] = values[i];
    });
  }
}

template <class T, size_t n>
static void solve(const box<T> &b, int dimensions, bool free_steps, const stage (&list)[n]) {
  const problem<T> &p = b.p;
  if (!may_solve(p, 12)) return;
  // By axis: the messages of codes 0, 1 and 11 show int_params[12], [13] and [14], where init puts
  // the three sizes.
  constexpr int64_t codes[] = {0, 1, 11};
  for (int axis = 0; axis < dimensions; ++axis) {
    if (b.size(axis) <= 0) {
      p.refuse(codes[axis]);
      return;
    }
  }
  const work_context context = make_context(p, b.f);
  if (!context) return;
  pl_stage_ctx &ctx = *context;
  if (dimensions == 2) {
    // at() counts from 1: with ints[15] = 6 the spectrum starts at params[5].
    fill<T>(ctx.spectrum_d, ctx.spectrum_s, p.at(15));
    ctx.handle = *b.handles[0];
  } else {
    fill<T>(ctx.spectrum1_d, ctx.spectrum1_s, p.at(15));
    fill<T>(ctx.spectrum2_d, ctx.spectrum2_s, p.at(17));
    ctx.nz = b.size(2);
    ctx.handle1 = *b.handles[0];
    ctx.handle2 = *b.handles[1];
    // Init shrinks sizes for ints[4] in single precision only, so the double context is not told
    // of it.
    if constexpr (sizeof(T) == 4) ctx.reduced = p.ints[4] != 0;
  }
  bool open = true;            // no side has given values
  // After a commit params[axis] holds a step, no longer a length. With free steps the start value
  // is 1, so q alone must then be tiny for the test below.
  double largest = free_steps; // step; free ones count as 1
  for (int axis = 0; axis < dimensions; ++axis) {
    const int64_t pair = pair_of(p.ints, 6 + 2 * axis);
    open &= pair == 3 || pair == 6;
    largest = std::max(largest, double(p.params[axis]));
  }
  // Without given values and with q near 0, adding a constant to a solution gives another one, and
  // the stages must know this before they run. With a largest step of 0.1 and init's limit of
  // 1e-10, q = 1e-9 gives 1e-11 and counts as degenerate, q = 1 gives 0.01 and does not. One given
  // side rules it out for any q.
  ctx.degenerate = open && std::abs(largest * largest * double(p.params[3])) <= double(p.params[4]);
  run_stages(p, ctx, list);
  // Rows run along x and include the side points: sizes 8, 4 and 2 make 5 * 3 = 15 rows of 9
  // values.
  const int64_t rows = (b.size(1) + 1) * (dimensions == 3 ? b.size(2) + 1 : 1);
  finish(p, ctx, b.f, b.size(0) + 1, rows);
  // The cast turns negative results into huge numbers, so one comparison lets just 0 and 1 pass. A
  // result of 1 stays with the caller, while ints[0] still becomes 0 below.
  if (uint64_t(*p.result) > 1) return;
  // With free steps and ints[4] set, the grid holds only the points that are solved for. It has no
  // place for given values, and copying would overwrite solved points.
  if (!free_steps || !p.ints[4]) copy_given(b, dimensions);
  p.ints[0] = 0;
}

} // namespace zelk::pde

using namespace zelk::pde;

// In each stage the first number is the entry where init stored the kinds of that axis's sides, 6
// for x, 8 for y and 10 for z, and the second is a code of the message table. Going back mirrors
// the way there: the last axis transformed is the first undone, with the solve along the remaining
// axis in the middle. The bounds are listed in the order in which sides are numbered, lower before
// upper.
#define SOLVE(t, T)                                                                                                    \
  void zelk_pdepl_avx2_##t##_helmholtz_2d ZELK_PDE_2D_ARGS(T) {                                                        \
    const problem<T> p = {int_params, params, status};                                                                 \
    const box<T> b = {p, f, {bnd_x_lo, bnd_x_hi, bnd_y_lo, bnd_y_hi}, {x_handle}, nullptr};                            \
    using s = stages<T>;                                                                                               \
    const stage list[] = {{s::plane_x, 6, 25}, {s::plane_solve, 8, 26}, {s::plane_back, 6, 25}};                       \
    solve(b, 2, false, list);                                                                                          \
  }                                                                                                                    \
  void zelk_pdepl_avx2_##t##_helmholtz_3d ZELK_PDE_3D_ARGS(T) {                                                        \
    const problem<T> p = {int_params, params, status};                                                                 \
    const box<T> b = {                                                                                                 \
        p, f, {bnd_x_lo, bnd_x_hi, bnd_y_lo, bnd_y_hi, bnd_z_lo, bnd_z_hi}, {x_handle, y_handle}, nullptr};            \
    using s = stages<T>;                                                                                               \
    const stage list[] = {{s::x, 6, 31}, {s::y, 8, 31}, {s::solve, 10, 26}, {s::back_y, 8, 31}, {s::back_x, 6, 31}};   \
    solve(b, 3, false, list);                                                                                          \
  }
SOLVE(d, double)
SOLVE(s, float)

// The first transform's axis is z here.
void zelk_pdepl_avx2_s_helmholtz_nonuniform_3d ZELK_PDE_3D_ARGS(float) {
  const problem<float> p = {int_params, params, status};
  const box<float> b = {
      p, f, {bnd_x_lo, bnd_x_hi, bnd_y_lo, bnd_y_hi, bnd_z_lo, bnd_z_hi}, {x_handle, y_handle}, nullptr};
  using s = stages<float>;
  // Only y and z are transformed, and the solve runs along x, hence entry 6 for it. The order is
  // y, z, solve, z, y, and each way back uses the entry of its way there.
  const stage list[] = {
      {s::y, 8, 31}, {free_z, 10, 31}, {free_solve, 6, 26}, {free_back_z, 10, 31}, {s::back_y, 8, 31}};
  solve(b, 3, true, list);
}

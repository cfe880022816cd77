// The second call for a box: checks, steps, transforms and spectra, then the right-hand side.
#include <algorithm>

#include "pde/box.h"

namespace zelk::pde {

// What differs between the three kinds of boxes. Two of them have a solved axis whose squared step multiplies all
// equations; with free steps along x nothing is multiplied.
enum class box_kind { plane, space, free_steps };

// Carries out one commit for any kind of box. The members after kind are derived from the first
// two, in order of declaration, so that order matters. p refers to the b inside the same object,
// and b must therefore come before it.
template <class T> struct box_commit {
  box<T> b;
  box_kind kind;

  const problem<T> &p = b.p;
  const int64_t *ints = b.p.ints;
  T *params = b.p.params;
  int dimensions = kind == box_kind::plane ? 2 : 3;
  // The axis that isn't transformed: y in the plane, z in space, x with free steps. Its step is
  // the unit in which the other axes are measured.
  int solved = kind == box_kind::plane ? 1 : kind == box_kind::space ? 2 : 0;
  bool free_steps = kind == box_kind::free_steps;

  // Intervals between the sides, whatever the grid holds of them.
  int64_t intervals(int axis) const { return free_steps ? ints[122 + axis] : ints[12 + axis]; }

  // Looks at the sizes of the grid, not at intervals, which can differ with free steps.
  bool check_sizes() const {
    constexpr int64_t codes[] = {0, 1, 11};
    for (int axis = 0; axis < dimensions; ++axis) {
      if (b.size(axis) <= 0) return p.refuse(codes[axis]);
    }
    return true;
  }

  bool check_switches() const {
    // The cast turns negative values into huge ones, so one comparison checks both ends of the
    // range.
    return uint64_t(ints[5]) <= (dimensions == 2 ? 15 : 63) || p.refuse(dimensions == 2 ? 5 : 19);
  }

  bool check_sides() const {
    constexpr int64_t codes[] = {6, 7, 8, 9, 20, 21};
    for (int side = 0; side < 2 * dimensions; ++side) {
      // Negative kinds fail too, as the cast makes them large.
      if (uint64_t(b.kind(side)) > periodic) return p.refuse(codes[side]);
    }
    return true;
  }

  bool check_pairs() const {
    const bool single = sizeof(T) == 4;
    const int64_t codes[] = {10067, single && dimensions == 2 ? 9 : 10089, single ? 22 : 10020};
    for (int axis = 0; axis < dimensions; ++axis) {
      // An axis is periodic on both sides or on neither; later code looks at the lower side alone
      // to decide.
      if ((b.kind(2 * axis) == periodic) != (b.kind(2 * axis + 1) == periodic)) return p.refuse(codes[axis]);
    }
    return true;
  }

  // ---- transforms and spectra: of x, or z with free steps, and in three dimensions of y ----

  int axis_of(int transform) const { return transform ? 1 : free_steps ? 2 : 0; }

  // Writes to ints the places in params of the spectra and of the transforms' own parameters. A
  // periodic axis has two transforms of half the length and so two areas. In space with n = 8 and
  // m = 4, the places for y start at 34 whether x is periodic or not: 20 + 13 + 1, or 20 + 6 + 1 +
  // 6 + 1.
  void lay_out() const {
    int64_t *const i = p.ints;
    const int64_t n = intervals(axis_of(0)), m = intervals(1);
    const bool ring = b.kind(2 * axis_of(0)) == periodic, second_ring = b.kind(2) == periodic;
    i[15] = 6;
    if (dimensions == 2) {
      i[16] = n + 6 + ring;
      i[19] = n + 7;
      i[20] = 2 * n + n / 2 + 7;
      if (!ring) return;
      i[17] = n + 8;
      i[18] = n + m + 9;
      i[19] = n + m + 10;
      i[20] = i[19] + 3 * n / 4;
      i[25] = i[20] + 1;
      i[26] = i[25] + 3 * n / 4;
      return;
    }
    i[16] = n + 6;
    i[17] = n + 7;
    i[18] = n + m + 7;
    i[19] = n + m + 8;
    i[20] = i[19] + (ring ? 3 * n / 4 : 3 * n / 2 + 1);
    // Without a ring the second area is empty, and its two places fall together with the end of
    // the first.
    i[25] = i[20] + ring;
    i[26] = ring ? i[25] + 3 * n / 4 : i[20];
    i[21] = i[26] + 1;
    i[22] = i[21] + (second_ring ? 3 * m / 4 : 3 * m / 2 + 1);
    if (!second_ring) return;
    i[27] = i[22] + 1;
    i[28] = i[27] + 3 * m / 4;
  }

  // The numbers are indices into ints, not places in params. Both handles are the same cell, so
  // for a periodic axis set_up releases the first transform before it commits the second there.
  transformed_axis transformed(int transform) const {
    const int axis = axis_of(transform);
    dfti_node **const handle = b.handles[transform];
    transformed_axis a = {b.kind(2 * axis), b.kind(2 * axis + 1), intervals(axis), 15, 40, 19, 80, 25, handle, handle};
    if (transform) {
      a.spectrum = 17;
      a.block = 60;
      a.area = 21;
      a.second_block = 100;
      a.second_area = 27;
    }
    if (dimensions == 3 && sizeof(T) == 4) {
      a.first_commit_failed = transform ? 24 : 23;
      if (transform) a.second_commit_failed = 30;
    }
    return a;
  }

  // Fills the spectrum of one transformed axis from the sines that make_spectrum supplies. set_up
  // uses this place as a scratch line, so the spectrum has to be made after it.
  bool make_axis_spectrum(int transform) const {
    const int axis = axis_of(transform);
    const int64_t n = intervals(axis), lower = b.kind(2 * axis), upper = b.kind(2 * axis + 1);
    T *const out = p.at(transform ? 17 : 15);
    const T step = params[axis];
    if (free_steps) {
      const bool from_one = ints[4] && lower == given && upper == given; // the grid has no place for mode 0
      make_spectrum(n, lower, upper, from_one, out, [=](T sine) {
        const T root = (sine + sine) / step;
        return root * root;
      });
      return true;
    }
    if (step == 0) return p.refuse(26, status_no_step);
    // The equations are multiplied by the square of unit, and the spectrum is too. params[3]
    // enters with the first transform only, or it would count twice in space. A unit of 0.5, a
    // step of 0.25 and a sine of 1 give a root of 4, so 16 plus the shift.
    const T unit = params[solved], factor = 1 / step, q = transform ? T(0) : params[3];
    const T shift = unit * unit * q + (dimensions == 2 ? T(2) : T(1));
    make_spectrum(n, lower, upper, 0, out, [=](T sine) {
      const T root = factor * ((unit + unit) * sine);
      return root * root + shift;
    });
    return true;
  }

  // The order matters: kinds are checked before anything depends on them, steps come before the
  // spectra that divide by them, and lay_out comes before set_up, which finds its areas through
  // ints.
  bool set_up_all(bool &warned) const {
    constexpr int64_t codes[] = {3, 4, 18};
    if (dimensions == 3 && !check_switches()) return false;
    if (!check_sides() || !check_pairs()) return false;
    for (int axis = 0; axis < dimensions; ++axis) {
      if (!make_step(p, axis, intervals(axis), codes[axis])) return false;
    }
    // A negative coefficient is reported but doesn't stop the set-up; the warning reaches p.end
    // through warned.
    if (params[3] < 0) {
      warned = true;
      report(904, ints, params);
    }
    lay_out();
    const transformed_axis axes[] = {transformed(0), transformed(1)};
    // The plane transforms one axis, so the second entry is left out of the span there.
    if (!set_up(p, b.handles, std::span(axes, dimensions - 1))) return false;
    for (int transform = 0; transform < dimensions - 1; ++transform) {
      if (!make_axis_spectrum(transform)) return false;
    }
    return true;
  }

  // ---- the right-hand side ----

  void fold_sides() const {
    // Both sides of an axis share their weights, except along free steps. A unit of 0.5 and a step
    // of 0.25 give 4 for a value and 1 for a derivative.
    side_weights<T> weights[6];
    for (int axis = 0; axis < dimensions; ++axis) {
      const T unit = free_steps ? T(1) : params[solved], r = 1 / params[axis];
      side_weights<T> w = {(unit * r) * (unit * r), unit * unit * r};
      // The step is the unit here, so the ratio is exactly 1 and is set without rounding.
      if (axis == solved) w = {1, unit};
      // One interval between a value and a derivative: the point is halved, and the value with it.
      if (axis == solved && intervals(axis) == 1 && b.kind(2 * axis) != b.kind(2 * axis + 1)) w.given = 2;
      weights[2 * axis] = weights[2 * axis + 1] = w;
    }
    if (free_steps) {
      const int64_t n = intervals(0);
      for (int upper = 0; upper < 2; ++upper) {
        // The second difference on unequal steps, with a the step at the side. Steps 1 and 3 give
        // 2 / (1 * 4) = 0.5, and equal steps give 1 / a². A single interval has no next step,
        // which leaves 2 / a².
        const T a = b.x_steps[upper ? n - 1 : 0], next = n == 1 ? T(0) : b.x_steps[upper ? n - 2 : 1];
        weights[upper] = {2 / (a * (a + next)), 1 / a};
      }
    }
    fold(b,
         dimensions == 2 ? fold_order::plane
         : !free_steps   ? fold_order::space
         : ints[4]       ? fold_order::inner_points
                         : fold_order::free_steps,
         weights);
  }

  bool run(bool &warned) const {
    if (!check_sizes()) return false;
    if (p.sets_up()) {
      if (!set_up_all(warned)) return false;
    } else {
      // Without a set-up, only what the following steps rely on is checked: a positive step for
      // scaling, and valid switches and kinds for folding.
      if (!free_steps && p.scales() && params[solved] <= 0) return p.refuse(dimensions == 2 ? 15 : 33);
      if (p.folds() && (!check_switches() || !check_sides())) return false;
    }
    // Scaling has to come before folding, because the weights already contain the square of the
    // step.
    if (!free_steps && p.scales()) scale_grid(b, dimensions, params[solved] * params[solved]);
    if (p.folds()) fold_sides();
    return true;
  }

  // Their places follow from the sizes, so they are written by every commit.
  void store_steps() const {
    // The reciprocals go behind a place computed from y and z: 4 and 6 intervals give 5 * 10 / 2 +
    // 13 = 38. One more entry than there are steps is written, repeating the last.
    const int64_t n = intervals(0);
    p.ints[120] = 5 * (intervals(1) + intervals(2)) / 2 + 13;
    // Without an interval there is no last reciprocal to repeat, so only the place is stored.
    if (std::min({n, intervals(1), intervals(2)}) < 1) return;
    T *const out = params + ints[120];
    for (int64_t i = 0; i < n; ++i) out[i] = 1 / b.x_steps[i];
    out[n] = out[n - 1];
  }

  void commit() const {
    *p.result = status_running;
    if (!p.has_mode()) {
      p.refuse(12, status_bad_call);
      return;
    }
    // An init for free steps may have left out points that this grid has.
    if (kind == box_kind::space && sizeof(T) == 4 && ints[4]) std::copy_n(ints + 122, 3, p.ints + 12);
    bool warned = false;
    // An ints[0] of 999 skips the checks and all work on the grid, but the steps below are still
    // stored and p.end still runs.
    if (ints[0] != 999 && !run(warned)) return;
    if (free_steps) store_steps();
    p.end(warned);
  }
};

} // namespace zelk::pde

using namespace zelk::pde;

// The plane gives one handle and four sides, and the rest of the box is null. The step pointer is
// null for both kinds, since it is read only with free steps.
#define COMMIT(t, T)                                                                                                   \
  void zelk_pdepl_avx2_##t##_commit_helmholtz_2d ZELK_PDE_2D_ARGS(T) {                                                 \
    const problem<T> p = {int_params, params, status};                                                                 \
    const box<T> b = {p, f, {bnd_x_lo, bnd_x_hi, bnd_y_lo, bnd_y_hi}, {x_handle}, nullptr};                            \
    box_commit<T>{b, box_kind::plane}.commit();                                                                        \
  }                                                                                                                    \
  void zelk_pdepl_avx2_##t##_commit_helmholtz_3d ZELK_PDE_3D_ARGS(T) {                                                 \
    const problem<T> p = {int_params, params, status};                                                                 \
    const box<T> b = {                                                                                                 \
        p, f, {bnd_x_lo, bnd_x_hi, bnd_y_lo, bnd_y_hi, bnd_z_lo, bnd_z_hi}, {x_handle, y_handle}, nullptr};            \
    box_commit<T>{b, box_kind::space}.commit();                                                                        \
  }
COMMIT(d, double)
COMMIT(s, float)

void zelk_pdepl_avx2_s_commit_helmholtz_nonuniform_3d(float *f, const float *bnd_x_lo, const float *bnd_x_hi,
                                                      const float *bnd_y_lo, const float *bnd_y_hi,
                                                      const float *bnd_z_lo, const float *bnd_z_hi,
                                                      dfti_node **z_handle, dfti_node **y_handle, int64_t *int_params,
                                                      float *params, const float *x_steps, int64_t *status) {
  const problem<float> p = {int_params, params, status};
  // The handle of z comes first because transform 0 belongs to z with free steps, as axis_of says.
  const box<float> b = {
      p, f, {bnd_x_lo, bnd_x_hi, bnd_y_lo, bnd_y_hi, bnd_z_lo, bnd_z_hi}, {z_handle, y_handle}, x_steps};
  box_commit<float>{b, box_kind::free_steps}.commit();
}

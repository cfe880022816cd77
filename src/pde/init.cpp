// The first call for a box, and the last.
#include <algorithm>

#include "core/zelk_core_pde.h"
#include "pde/problem.h"

namespace zelk::pde {

static int64_t kind_of_letter(char letter) {
  switch (letter) {
  case 'D':
  case 'd':
    return given;
  case 'N':
  case 'n':
    return derivative;
  case 'P':
  case 'p':
    return periodic;
  default:
    return -1; // for the commit to refuse
  }
}

template <class T> static void init(const problem<T> &p, int dimensions, const T *const *bounds,
                                    const int64_t *const *sizes, const char *letters, T q) {
  p.end(status_running);
  // Turns on errors and warnings, both on the screen since the values are positive, and picks the
  // message lines for callers that count from 0.
  p.ints[1] = p.ints[2] = p.ints[23] = 1;
  // The kinds must be stored before the loop over the axes, which reads them back to shrink the
  // sizes.
  for (int side = 0; side < 2 * dimensions; ++side) p.ints[6 + side] = kind_of_letter(letters[side]);
  for (int axis = 0; axis < dimensions; ++axis) {
    int64_t &size = p.ints[12 + axis] = *sizes[axis];
    p.params[axis] = *bounds[2 * axis + 1] - *bounds[2 * axis];
    // Only single precision in space goes on from here. It keeps the full size apart, because
    // ints[4], which is read and not set here, can shrink the working one.
    if (dimensions == 2 || sizeof(T) == 8) continue;
    p.ints[122 + axis] = size;
    const int64_t *const kinds = p.ints + 6 + 2 * axis;
    // With 8 steps, two given sides leave 8 - 1 - 1 = 6, that is 7 points; two derivative sides
    // keep 8, or 9 points; a periodic pair loses one of its two equal ends: 7, or 8 points.
    if (p.ints[4]) size -= (kinds[0] != derivative) + (kinds[1] == given); // only the points that are solved for
  }
  p.params[3] = q;
  p.params[4] = T(1e-10);
  p.ints[15] = p.ints[40] = 0; // nothing is set up
  // Zeroed entries do no harm in original(): only a parameter of 0 matches them, and it gets 0
  // back.
  std::fill(p.ints + kept_numbers, p.ints + kept_end, 0);
  zelk_pdepl_pl_get_max_thread(p.ints + 24, p.result);
  // Comes last, so that it replaces whatever the thread query left in the result.
  p.end(0);
}

// Releases both transforms, whatever becomes of the first. `other` may be missing.
static void release(dfti_node **handle, dfti_node **other, int64_t *ints, int64_t *result, int64_t code) {
  const float nothing = 0;
  *result = status_running;
  zelk_pdett_avx2_free_trig_transform(handle, ints + 40, result);
  if (other) {
    // A status of its own keeps a success of the second release from wiping out a failure of the
    // first.
    int64_t second = status_running;
    zelk_pdett_avx2_free_trig_transform(other, ints + 60, &second);
    if (second) *result = second;
  }
  if (*result) {
    // The codes passed in, 14 and 32, show int_params[45], and 32 also int_params[65]: entry 5 of
    // the blocks at 40 and 60 that the releases get. Neither shows a real parameter, so a dummy
    // will do.
    report(code, ints, &nothing);
    *result = status_transform;
  }
  ints[0] = *result;
  // Only the two handle entries are forgotten. The numbers kept from 29 on stay, so another commit
  // can still get the lengths back from the steps.
  std::fill(ints + kept_transforms, ints + kept_end, 0);
}

} // namespace zelk::pde

using namespace zelk::pde;

#define INIT(t, T)                                                                                                     \
  void zelk_pdepl_avx2_##t##_init_helmholtz_2d ZELK_PDE_INIT_2D_ARGS(T) {                                              \
    const T *const bounds[] = {x_lo, x_hi, y_lo, y_hi};                                                                \
    const int64_t *const sizes[] = {nx, ny};                                                                           \
    init<T>({int_params, params, status}, 2, bounds, sizes, bc_letters, *q);                                           \
  }                                                                                                                    \
  void zelk_pdepl_avx2_##t##_init_helmholtz_3d ZELK_PDE_INIT_3D_ARGS(T) {                                              \
    const T *const bounds[] = {x_lo, x_hi, y_lo, y_hi, z_lo, z_hi};                                                    \
    const int64_t *const sizes[] = {nx, ny, nz};                                                                       \
    init<T>({int_params, params, status}, 3, bounds, sizes, bc_letters, *q);                                           \
  }
INIT(d, double)
INIT(s, float)

void zelk_pdepl_avx2_s_init_helmholtz_nonuniform_3d ZELK_PDE_INIT_3D_ARGS(float) {
  zelk_pdepl_avx2_s_init_helmholtz_3d(x_lo, x_hi, y_lo, y_hi, z_lo, z_hi, nx, ny, nz, bc_letters, q, int_params, params,
                                      status);
}

void zelk_pdepl_avx2_free_helmholtz_2d(dfti_node **x_handle, int64_t *int_params, int64_t *status) {
  release(x_handle, nullptr, int_params, status, 14);
}
void zelk_pdepl_avx2_free_helmholtz_3d(dfti_node **x_handle, dfti_node **y_handle, int64_t *int_params,
                                       int64_t *status) {
  release(x_handle, y_handle, int_params, status, 32);
}

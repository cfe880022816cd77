// Parts of a sphere: phi is transformed, and theta solved along. The core library's stages for two dimensions serve
// phi.
#include <algorithm>

#include "core/zelk_core_pde.h"
#include "pde/problem.h"
#include "pde/stages.h"

namespace zelk::pde {

// Sets up, solves and releases problems on a grid of np steps in phi by nt steps in theta, where
// ring means periodic in phi. init writes sizes, lengths and q into the caller's ints and params.
// A commit, as its mode asks, fills tables in params, sets up the phi transforms and weights f;
// solve then takes f through a forward, a theta and a back stage. The state between calls lies in
// those arrays and the handles, so init, commit, solve and release come in this order and share
// them.
template <class T>
static void init(const problem<T> &p, bool ring, const T *const (&bounds)[4], int64_t np, int64_t nt, T q) {
  const T pole = T(sizeof(T) == 8 ? 1e-10 : 1e-4); // how near an end must come to one
  p.end(status_running);
  p.ints[1] = p.ints[2] = p.ints[23] = 1;
  // In float, theta from 0 to 3.1416 misses pi by about 7e-6, less than 1e-4, and so counts as
  // pole to pole. A single end elsewhere, as in 0 to 1.5, is enough to make the problem open.
  const bool open = std::abs(*bounds[2]) > pole || std::abs(T(std::numbers::pi) - *bounds[3]) > pole;
  p.ints[5] = !ring || open; // 0 from pole to pole
  p.ints[12] = np;
  p.ints[13] = nt;
  p.params[0] = *bounds[1] - *bounds[0];
  p.params[1] = *bounds[3] - *bounds[2];
  p.params[2] = *bounds[2];
  p.params[3] = q;
  p.params[4] = T(1e-10);
  // run takes a zero in ints[15] for a first commit, and may_solve refuses as long as ints[40] is
  // 0.
  p.ints[15] = p.ints[40] = 0; // nothing is set up
  std::fill(p.ints + kept_numbers, p.ints + kept_end, 0);
  zelk_pdepl_pl_get_max_thread(p.ints + 24, p.result);
  p.end(0);
}

template <class T> struct sphere_commit {
  problem<T> p;
  T *f;
  dfti_node **handle, **second_handle; // the second one of a periodic problem, or null

  const int64_t *ints = p.ints;
  T *params = p.params;
  int64_t np = ints[12], nt = ints[13];
  bool ring = second_handle;

  // Places in params. They tell solves whether the sizes are still those of the commit.
  void lay_out() const {
    // With np = 8 and nt = 4 the spectrum starts at 6, the sines at 16 and the next stretch at 22.
    // That one ends at 22 + 6 = 28 in a periodic problem, which has another from 29 to 35, and at
    // 22 + 12 = 34 otherwise.
    int64_t *const i = p.ints;
    i[15] = 6;
    i[16] = np + 7;
    i[17] = np + 8;
    i[18] = np + nt + 9;
    i[19] = np + nt + 10;
    i[20] = i[19] + (ring ? 3 * np / 4 : np + np / 2);
    if (ring) {
      i[25] = i[20] + 1;
      i[26] = i[25] + 3 * np / 4;
    } else {
      i[21] = i[22] = 0;
    }
  }

  bool set_up_transforms(bool &warned) const {
    if (uint64_t(ints[2]) > 1) return p.refuse(10009);
    if (params[3] < 0) {
      warned = true;
      report(10904, ints, params);
    }
    lay_out();
    // 40 and 80 are the blocks of ints that belong to the two handles; release passes the same
    // pairs when it frees them.
    transformed_axis a = {
        ring ? periodic : given, ring ? periodic : given, np, 15, 40, 19, 80, 25, handle, second_handle};
    a.init_failed = 10023;
    a.commit_failed = 10024;
    return set_up(p, {handle, second_handle}, std::span(&a, 1));
  }

  // Sines of theta, steps instead of lengths, the spectrum, and q times the squared step.
  bool make_tables() const {
    const T start = params[2], length = (p.original(1) + start) - start, part = T(1) / T(nt);
    for (int64_t j = 0; j <= nt; ++j) p.at(17)[j] = sine(std::fma(part, length * T(j), start));
    if (!make_step(p, 0, np, 10003) || !make_step(p, 1, nt, 10004)) return false;
    const T step = params[0], unit = params[1], factor = 1 / step;
    if (step == 0) return p.refuse(10026, status_no_step);
    const side_kind kind = ring ? periodic : given;
    // An entry is the square of 2 unit sine / step, so it already contains the squared theta step.
    // With a phi step of 0.25, a theta step of 0.5 and a sine of 1 it is 4 squared, 16.
    make_spectrum(np, kind, kind, 0, p.at(15), [=](T sine) {
      const T root = factor * ((unit + unit) * sine);
      return root * root;
    });
    const T q = p.original(3);
    // Starts from the original q, so that a repeated commit does not apply the squared step twice.
    // With q = 2 and a theta step of 0.5, params[3] becomes 0.5.
    p.replace(3, q, q * (unit * unit));
    return true;
  }

  bool scale() const {
    if (params[0] == 0) return p.refuse(10016, status_no_step);
    for (int64_t j = 0; j <= nt; ++j) {
      // Gives f the squared theta step that the spectrum and q already contain, times the sine, so
      // a row at a pole becomes 0 or nearly 0. Each call multiplies again: f must not have been
      // weighted before.
      const T weight = params[1] * params[1] * p.at(17)[j];
      T *const row = f + j * (np + 1);
      for (int64_t i = 0; i <= np; ++i) row[i] *= weight;
    }
    return true;
  }

  bool run(bool &warned) const {
    // first has to be read here, because lay_out writes 6 to ints[15] and the tests further down
    // still need the old answer.
    const bool checked = ints[0] != 999, first = ints[15] == 0;
    if (checked) {
      if (np <= 0) return p.refuse(10000);
      if (nt <= 0) return p.refuse(1);
      if (ring && np % 2) return p.refuse(10202);
    } else if (!ring || np <= 0 || nt <= 0) {
      return true;
    }
    if (!p.sets_up() && first && !ring && p.scales()) return p.refuse(10012, status_bad_call); // by what sines?
    if (p.sets_up()) {
      if (!set_up_transforms(warned)) return false;
    } else if (first && ring) {
      // A periodic problem gets its steps and sines even if its first commit sets up no transform,
      // so that scale has something to work with.
      lay_out();
    }
    if ((p.sets_up() || (first && ring)) && !make_tables()) return false;
    if (!p.scales()) return true;
    if (!p.sets_up() && params[1] <= 0) return p.refuse(10015);
    return scale();
  }

  void commit() const {
    *p.result = status_running;
    if (!p.has_mode()) {
      p.refuse(10012, status_bad_call);
      return;
    }
    bool warned = false;
    if (run(warned)) p.end(warned);
  }
};

template <class T> struct sphere_stages;
// forward and back are indexed by ring, so dd comes first. theta is indexed by ints[5], where 0
// means pole to pole, so there pp comes first. An exchange in one list would silently pick the
// wrong stage.
#define STAGES(t, T)                                                                                                   \
  template <> struct sphere_stages<T> {                                                                                \
    static constexpr stage_function forward[] = {zelk_pdepl_##t##_ft_2d_dd, zelk_pdepl_##t##_ft_2d_pp};                \
    static constexpr stage_function theta[] = {zelk_pdepl_##t##_lu_sph_2d_pp, zelk_pdepl_##t##_lu_sph_2d_dd};          \
    static constexpr stage_function back[] = {zelk_pdepl_##t##_inv_ft_2d_dd, zelk_pdepl_##t##_inv_ft_2d_pp};           \
  };
STAGES(d, double)
STAGES(s, float)

// Whether np and nt are those that the commit laid the parameters out for.
static bool is_laid_out(const int64_t *i, bool ring) {
  const int64_t np = i[12], nt = i[13], area = 3 * np / 4;
  return i[15] == 6 && i[16] == np + 7 && i[17] == np + 8 && i[18] == np + nt + 9 && i[19] == np + nt + 10 &&
         i[20] == i[19] + (ring ? area : np + np / 2) && (!ring || (i[25] == i[20] + 1 && i[26] == i[25] + area));
}

// ctx.status carries failures from stage to stage, and finish makes the result of it. In a
// periodic problem from pole to pole whose scaled q is at most params[4] in size, the solution is
// fixed only up to a constant; finish then takes out the mean and ends with 1, unless a stage
// failed.
template <class T> static void solve(const problem<T> &p, T *f, dfti_node *handle, bool ring) {
  if (!may_solve(p, 10012)) return;
  const int64_t *const ints = p.ints, np = ints[12], nt = ints[13];
  if (np <= 0 || nt <= 0) {
    p.refuse(np <= 0 ? 10000 : 10001);
    return;
  }
  const bool changed = !is_laid_out(ints, ring);
  if (changed) report(903, ints, p.params);
  const work_context context = make_context(p, f);
  if (!context) return;
  pl_stage_ctx &ctx = *context;
  fill<T>(ctx.spectrum_d, ctx.spectrum_s, p.at(15));
  fill<T>(ctx.sines_d, ctx.sines_s, p.at(17));
  if constexpr (sizeof(T) == 8)
    ctx.q_d = p.params[3];
  else
    ctx.q_s = p.params[3];
  ctx.handle = handle;
  // An end that is no pole fixes the mean.
  ctx.degenerate = ring && ints[5] == 0 && std::abs(p.params[3]) <= p.params[4];
  using stages = sphere_stages<T>;
  run(p, ctx, stages::forward[ring], 25);
  // theta has two entries, so another value of ints[5] must not reach it and becomes no_stage, for
  // finish to report. Given sides of phi take entry 1 whatever ints[5] holds.
  if (!ring || uint64_t(ints[5]) <= 1)
    run(p, ctx, stages::theta[ring ? ints[5] : 1], 26);
  else
    ctx.status = no_stage;
  run(p, ctx, stages::back[ring], 25);
  finish(p, ctx, f, np + 1, nt + 1);
  // Changed sizes turn a success into a warning. The cast makes negative statuses huge, so a
  // failure is not overwritten.
  if (changed && uint64_t(*p.result) <= 1) p.end(1);
}

// Releases every transform, whatever becomes of the others.
static void release(int64_t *ints, int64_t *result, dfti_node **handle, dfti_node **second_handle) {
  const double nothing = 0;
  int64_t all = 0;
  *result = status_running;
  auto free = [&](dfti_node **cell, int block, int64_t code) {
    int64_t status = status_running;
    zelk_pdett_avx2_free_trig_transform(cell, ints + block, &status);
    if (!status) return;
    report(code, ints, &nothing);
    all = status_transform;
  };
  free(handle, 40, 10014);
  if (second_handle) free(second_handle, 80, 10032);
  *result = ints[0] = all;
  // Comes last, because the calls above still work on blocks of ints.
  std::fill(ints + kept_transforms, ints + kept_end, 0);
}

} // namespace zelk::pde

using namespace zelk::pde;

// The solving functions read the handle through its pointer before solve makes any check, so the
// pointer must be valid even for a problem that was never set up. The periodic one solves with the
// second handle.
#define SPHERE(t, T)                                                                                                   \
  void zelk_pdepl_avx2_##t##_init_sph_np ZELK_PDE_INIT_SPHERE_ARGS(T) {                                                \
    init<T>({int_params, params, status}, false, {phi_lo, phi_hi, theta_lo, theta_hi}, *np, *nt, *q);                  \
  }                                                                                                                    \
  void zelk_pdepl_avx2_##t##_init_sph_p ZELK_PDE_INIT_SPHERE_ARGS(T) {                                                 \
    init<T>({int_params, params, status}, true, {phi_lo, phi_hi, theta_lo, theta_hi}, *np, *nt, *q);                   \
  }                                                                                                                    \
  void zelk_pdepl_avx2_##t##_commit_sph_np ZELK_PDE_SPHERE_NP_ARGS(T) {                                                \
    sphere_commit<T>{{int_params, params, status}, f, phi_handle, nullptr}.commit();                                   \
  }                                                                                                                    \
  void zelk_pdepl_avx2_##t##_commit_sph_p ZELK_PDE_SPHERE_P_ARGS(T) {                                                  \
    sphere_commit<T>{{int_params, params, status}, f, phi_handle_1, phi_handle_2}.commit();                            \
  }                                                                                                                    \
  void zelk_pdepl_avx2_##t##_sph_np ZELK_PDE_SPHERE_NP_ARGS(T) {                                                       \
    solve<T>({int_params, params, status}, f, *phi_handle, false);                                                     \
  }                                                                                                                    \
  void zelk_pdepl_avx2_##t##_sph_p ZELK_PDE_SPHERE_P_ARGS(T) {                                                         \
    (void)phi_handle_1;                                                                                                \
    solve<T>({int_params, params, status}, f, *phi_handle_2, true);                                                    \
  }
SPHERE(d, double)
SPHERE(s, float)

void zelk_pdepl_avx2_free_sph_np(dfti_node **phi_handle, int64_t *int_params, int64_t *status) {
  release(int_params, status, phi_handle, nullptr);
}
void zelk_pdepl_avx2_free_sph_p(dfti_node **phi_handle_1, dfti_node **phi_handle_2, int64_t *int_params,
                                int64_t *status) {
  release(int_params, status, phi_handle_1, phi_handle_2);
}

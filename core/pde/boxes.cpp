// Solves along the axis of a box that isn't transformed, for all modes of the others.
#include "core/pde/stage.h"
#include "core/pde/tridiagonal.h"
#include "zelk_avx2/trans.h"

namespace zelk::pde {

namespace {

// The axis that is solved along. Its steps may differ.
struct solved_axis {
  tridiagonal system;
  int64_t first = 0;  // place of the first unknown on a line
  int64_t repeat = 0; // place that gets the first unknown once more, or 0
};

// Equations of `n` intervals, multiplied by half the steps beside a point; step(i) is that of interval i. Where
// derivatives are given, the commit has halved the right-hand side.
template <class Step> solved_axis make_axis(sides kind, int64_t n, int64_t stored, const Step &step) {
  const bool lower = kind == sides::dd || kind == sides::dn, upper = kind == sides::dd || kind == sides::nd;
  const bool ring = kind == sides::pp, reduced = stored <= n;
  solved_axis a;
  a.first = !reduced && lower;
  a.repeat = ring && !reduced ? n : 0;
  a.system.size = ring ? n : n + 1 - lower - upper;
  a.system.rows = obtain<equation>(a.system.size);
  if (!a.system.rows) return a;
  // The ring of a reduced grid begins with its second point.
  const int64_t begin = lower || (ring && reduced);
  for (int64_t j = 0; j < a.system.size; ++j) {
    const int64_t point = begin + j;
    const bool at_lower = !ring && point == 0, at_upper = !ring && point == n;
    const double before = at_lower ? 0 : step((point + n - 1) % n), after = at_upper ? 0 : step(point % n);
    const double links = (before > 0 ? 1 / before : 0) + (after > 0 ? 1 / after : 0), half = (before + after) / 2;
    a.system.rows[j] = {after > 0 ? 1 / after : 0, links, half, at_lower || at_upper ? 2 * half : half,
                        lower && j == 0 ? 1 / before : 0};
  }
  a.system.open = ring || kind == sides::nn;
  // A mode between this and 0 leaves all pivots but the last positive. Solved on its own it would drown beside the
  // links between thin layers.
  double length = 0;
  for (int64_t i = 0; i < n; ++i) length += step(i);
  a.system.steady = -1 / (length * length);
  if (ring && n > 1) a.system.around = a.system.rows[n - 1].link;
  if (ring && n == 1) a.system.rows[0].link = a.system.rows[0].diagonal = 0; // its own neighbour
  return a;
}

// Two axes' modes in the order of the grid, the first one varying fastest. `unit` makes them fit the equations.
struct mode_plane {
  work<double> first, second;
  int64_t firsts, seconds;
  double q, unit;

  double operator[](int64_t place) const { return unit * (first[place % firsts] + second[place / firsts] + q); }
  int64_t size() const { return firsts * seconds; }
};

bool add_axis(work<double> &values, const axis &a, bool may_be_reduced, double step) {
  if (!a.fits(may_be_reduced)) return false;
  values = obtain<double>(a.stored);
  if (values) find_modes(a, step, values.get());
  return bool(values);
}

// solve(place, count, modes, strips) for blocks of modes; false when one has no solution.
template <class Solve>
void for_modes(pl_stage_ctx *ctx, const mode_plane &modes, const tridiagonal &system, const Solve &solve) {
  constexpr int64_t together = tridiagonal::together;
  const int64_t first = ctx->degenerate; // solved before
  const int64_t blocks = (modes.size() - first + together - 1) / together;
  std::atomic<bool> failed = false;
  share(ctx, blocks, modes.size() * system.size, [&](int64_t begin, int64_t end) {
    const work<double> strips = system.strips();
    bool solved = bool(strips);
    for (int64_t block = begin; block < end && solved; ++block) {
      const int64_t place = first + block * together, count = std::min(together, modes.size() - place);
      double values[together];
      for (int64_t i = 0; i < count; ++i) values[i] = modes[place + i];
      solved = solve(place, count, values, strips.get());
    }
    if (!solved) failed = true;
  });
  if (failed) ctx->status = -1;
}

// Uniform steps: equations are multiplied by the squared step, so one of 1 stands for it.
template <class T> void solve_uniform(pl_stage_ctx *ctx, sides kind, int64_t n, const mode_plane &modes) {
  solved_axis a = make_axis(kind, n, n + 1, [](int64_t) { return 1.0; });
  if (!a.system.rows) {
    ctx->status = -1;
    return;
  }
  a.system.alike = true;
  const int64_t step = modes.size();
  T *const f = grid<T>(ctx), *const unknowns = f + a.first * step;
  if (ctx->degenerate && !a.system.solve_alone(unknowns, step, 0, true)) ctx->status = -1;
  for_modes(ctx, modes, a.system, [&](int64_t place, int64_t count, const double *values, double *strips) {
    return a.system.solve(unknowns + place, step, count, values, strips);
  });
  if (a.repeat) std::copy_n(f, step, f + a.repeat * step);
}

template <class T> void solve_2d(pl_stage_ctx *ctx, sides kind) {
  if (ctx->status) return;
  const T *const p = params<T>(ctx);
  const sides x = kind_of(ctx, 6);
  mode_plane modes = {{}, obtain<double>(1), ctx->nx + 1, 1, double(p[3]), double(p[1]) * double(p[1])};
  if (!modes.second || !add_axis(modes.first, {x, committed_length(ctx, place::only, x), ctx->nx + 1}, false, p[0])) {
    ctx->status = -1;
    return;
  }
  modes.second[0] = 0;
  solve_uniform<T>(ctx, kind, ctx->ny, modes);
}

template <class T> void solve_3d(pl_stage_ctx *ctx, sides kind) {
  if (ctx->status) return;
  const T *const p = params<T>(ctx);
  const sides x = kind_of(ctx, 6), y = kind_of(ctx, 8);
  mode_plane modes = {{}, {}, ctx->nx + 1, ctx->ny + 1, double(p[3]), double(p[2]) * double(p[2])};
  if (!add_axis(modes.first, {x, committed_length(ctx, place::first, x), ctx->nx + 1}, false, p[0]) ||
      !add_axis(modes.second, {y, committed_length(ctx, place::second, y), ctx->ny + 1}, false, p[1])) {
    ctx->status = -1;
    return;
  }
  solve_uniform<T>(ctx, kind, ctx->nz, modes);
}

// Free steps along x. The unknowns of a mode are consecutive, so blocks of modes are turned on the way.
void solve_free_steps(pl_stage_ctx *ctx, sides kind) {
  if (ctx->status) return;
  const float *const p = ctx->params_s;
  const int64_t n = ctx->int_params[122], stored = ctx->nx + 1;
  const bool reduced = ctx->reduced;
  const sides y = kind_of(ctx, 8), z = kind_of(ctx, 10);
  mode_plane modes = {{}, {}, ctx->ny + 1, ctx->nz + 1, double(p[3]), 1};
  const float *const reciprocals = p + ctx->int_params[120];
  solved_axis a;
  if (add_axis(modes.first, {y, committed_length(ctx, place::second, y), ctx->ny + 1}, reduced, p[1]) &&
      add_axis(modes.second, {z, committed_length(ctx, place::first, z), ctx->nz + 1}, reduced, p[2]) &&
      axis{kind, n, stored}.fits(reduced))
    a = make_axis(kind, n, stored, [&](int64_t i) { return 1 / double(reciprocals[i]); });
  if (!a.system.rows) {
    ctx->status = -1;
    return;
  }
  float *const f = ctx->f_s;
  if (ctx->degenerate && !a.system.solve_alone(f + a.first, 1, 0, true)) ctx->status = -1;
  if (ctx->degenerate && a.repeat) f[a.repeat] = f[0];
  for_modes(ctx, modes, a.system, [&](int64_t place, int64_t count, const double *values, double *strips) {
    constexpr int64_t together = tridiagonal::together;
    const work<float> turned = obtain<float>(stored * together);
    if (!turned) return false;
    float *const lines = f + place * stored, *const columns = turned.get();
    zelk_trans_avx2_zelk_somatcopy('R', 'T', count, stored, 1, lines, stored, columns, together);
    const bool solved = a.system.solve(columns + a.first * together, together, count, values, strips);
    if (a.repeat) std::copy_n(columns, count, columns + a.repeat * together);
    zelk_trans_avx2_zelk_somatcopy('R', 'T', stored, count, 1, columns, together, lines, stored);
    return solved;
  });
}

} // namespace

} // namespace zelk::pde

using namespace zelk::pde;

ZELK_DEFINE_PDE_STAGE(zelk_pdepl_d_lu_2d_, solve_2d<double>)
ZELK_DEFINE_PDE_STAGE(zelk_pdepl_s_lu_2d_, solve_2d<float>)
ZELK_DEFINE_PDE_STAGE(zelk_pdepl_d_lu_3d_, solve_3d<double>)
ZELK_DEFINE_PDE_STAGE(zelk_pdepl_s_lu_3d_, solve_3d<float>)
ZELK_DEFINE_PDE_STAGE(zelk_pdepl_s_lu_nonuniform_3d_, solve_free_steps)

// What the stages of the PDE solvers share: the context in either precision, axes and their modes, and threads.
#pragma once

#include <algorithm>
#include <atomic>

#include "core/team.h"
#include "core/zelk_core_pde.h"

namespace zelk::pde {

// The kinds of an axis's lower and upper side.
enum class sides { dd, dn, nd, nn, pp };

template <class T> T *grid(const pl_stage_ctx *ctx);
template <> inline double *grid(const pl_stage_ctx *ctx) { return ctx->f_d; }
template <> inline float *grid(const pl_stage_ctx *ctx) { return ctx->f_s; }
template <class T> T *params(const pl_stage_ctx *ctx);
template <> inline double *params(const pl_stage_ctx *ctx) { return ctx->params_d; }
template <> inline float *params(const pl_stage_ctx *ctx) { return ctx->params_s; }

// An axis that is transformed. A line of the grid has a place for each of the n + 1 points; where only those are stored
// that are solved for, it is shorter.
struct axis {
  sides kind;
  int64_t n, stored;

  bool reduced() const { return stored <= n; }
  // Where lines of the grid begin on one with all points. Modes have the same places.
  int64_t first() const { return reduced() && (kind == sides::dd || kind == sides::dn); }
  bool fits(bool may_be_reduced) const {
    const int64_t left_out = (kind != sides::nn && kind != sides::nd) + (kind == sides::dd || kind == sides::nd);
    return n > 0 && (stored == n + 1 || (may_be_reduced && stored == n + 1 - left_out));
  }
};

// The transformed axes: the only one in two dimensions, and the two in three.
enum class place { only, first, second };

// The length that the commit set the transform up for.
inline int64_t committed_length(const pl_stage_ctx *ctx, place at, sides kind) {
  const int64_t *const p = ctx->int_params;
  if (kind != sides::pp) return p[at == place::second ? 60 : 40];
  return at == place::only ? p[16] - 7 : at == place::first ? p[16] - 6 : p[18] - p[17];
}

// The kinds that int_params[side] and [side + 1] name; the sides of x begin at 6.
inline sides kind_of(const pl_stage_ctx *ctx, int side) {
  const int64_t lower = ctx->int_params[side], upper = ctx->int_params[side + 1];
  return lower == 2 ? sides::pp : sides(2 * lower + upper);
}

// The eigenvalues of an axis's difference operator, (2 sin t / step)^2, to each place of a line. A place without a mode
// gets infinity, so that its equations have the solution 0.
void find_modes(const axis &a, double step, double *values);

// Runs body(first, last) for shares of `items`, with so many points in all.
template <class Body> void share(const pl_stage_ctx *ctx, int64_t items, int64_t points, const Body &body) {
  constexpr int64_t points_per_thread = 1 << 15;
  const int64_t most = std::min({items, points / points_per_thread, ctx->int_params[24]});
  const int parts = int(std::clamp<int64_t>(most, 1, zelk_core_team_limit()));
  if (parts == 1) return body(int64_t(0), items);
  on_parts(parts, [&](int64_t part) { body(items * part / parts, items * (part + 1) / parts); });
}

} // namespace zelk::pde

// A stage's five members: name##dd and so on call run(kind).
#define ZELK_DEFINE_PDE_STAGE(name, run)                                                                               \
  void name##dd(pl_stage_ctx *ctx) { run(ctx, zelk::pde::sides::dd); }                                                 \
  void name##dn(pl_stage_ctx *ctx) { run(ctx, zelk::pde::sides::dn); }                                                 \
  void name##nd(pl_stage_ctx *ctx) { run(ctx, zelk::pde::sides::nd); }                                                 \
  void name##nn(pl_stage_ctx *ctx) { run(ctx, zelk::pde::sides::nn); }                                                 \
  void name##pp(pl_stage_ctx *ctx) { run(ctx, zelk::pde::sides::pp); }

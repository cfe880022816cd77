// Solves along theta, for all modes along phi.
//
// The equations are multiplied by the squared step along theta and sin(theta). At an end that is no pole the solution
// is 0, and so are all modes but the mean at a pole.
#include <cmath>

#include "core/pde/stage.h"
#include "core/pde/tridiagonal.h"

namespace zelk::pde {

namespace {

template <class T> struct theta_axis {
  int64_t n;
  double start, step, q; // q times the squared step

  double sine(double point) const { return std::sin(start + point * step); }
  bool is_pole(int64_t point) const { return std::abs(sine(double(point))) <= (sizeof(T) == 8 ? 1e-10 : 1e-4); }

  // The points between the ends. A mode along phi adds its number over the sine.
  tridiagonal make_rows() const {
    tridiagonal t = {obtain<equation>(n - 1), n - 1};
    if (!t.rows) return t;
    for (int64_t j = 1; j < n; ++j) {
      const double s = sine(double(j)), before = sine(double(j) - 0.5), after = sine(double(j) + 0.5);
      t.rows[j - 1] = {after, before + after + q * s, 1 / s, 1, q * s + (j == 1 ? before : 0)};
      t.steady = std::max(t.steady, -q * s * s);
    }
    return t;
  }

  // The mean over phi lives at the poles, too. There its equation is that of a cap half a step wide, whose right-hand
  // side is that of the next ring: the commit multiplied the pole's own by 0.
  bool solve_mean(T *f, int64_t stride, bool singular) const {
    const bool north = is_pole(0), south = is_pole(n);
    const int64_t first = !north, size = n + 1 - !north - !south;
    tridiagonal t = {obtain<equation>(size), size};
    if (!t.rows) return false;
    const double cap = (1 - std::cos(step / 2)) / step, edge = std::sin(step / 2);
    auto make_pole = [&](int64_t pole, int64_t next) {
      t.rows[pole - first] = {edge, edge, cap, 1, 0};
      f[pole * stride] = n > 1 ? T(cap * double(f[next * stride]) / sine(double(next))) : T(0);
    };
    for (int64_t j = 1; j < n; ++j) {
      const double before = j == 1 && north ? edge : sine(double(j) - 0.5);
      const double after = j == n - 1 && south ? edge : sine(double(j) + 0.5);
      t.rows[j - first] = {after, before + after, sine(double(j)), 1, 0};
    }
    if (north) make_pole(0, 1);
    if (south) make_pole(n, n - 1);
    return t.solve_alone(f + first * stride, stride, q, singular);
  }
};

template <class T> void solve_theta(pl_stage_ctx *ctx) {
  if (ctx->status) return;
  const int64_t *const ints = ctx->int_params;
  const T *const p = params<T>(ctx);
  const int64_t np = ctx->nx, stride = np + 1;
  const sides kind = ints[40] == np ? sides::dd : sides::pp;
  const theta_axis<T> theta = {ctx->ny, double(p[2]), double(p[1]), sizeof(T) == 8 ? ctx->q_d : double(ctx->q_s)};
  const axis phi = {kind, committed_length(ctx, place::only, kind), stride};
  const work<double> modes = obtain<double>(stride);
  const tridiagonal rows = theta.make_rows();
  if (theta.n != ints[18] - ints[17] - 1 || !phi.fits(false) || !modes || !rows.rows) {
    ctx->status = -1;
    return;
  }
  find_modes(phi, double(p[0]) / double(p[1]), modes.get());
  T *const f = grid<T>(ctx), *const last = f + theta.n * stride;
  const int64_t first = kind == sides::pp; // the mean is solved for on its own
  if (first && !theta.solve_mean(f, stride, ctx->degenerate)) {
    ctx->status = -1;
    return;
  }
  constexpr int64_t together = tridiagonal::together;
  std::atomic<bool> failed = false;
  share(ctx, (stride - first + together - 1) / together, stride * theta.n, [&](int64_t begin, int64_t end) {
    const work<double> strips = rows.strips();
    bool solved = bool(strips);
    for (int64_t block = begin; block < end && solved; ++block) {
      const int64_t i = first + block * together, count = std::min(together, stride - i);
      solved = rows.solve(f + stride + i, stride, count, modes.get() + i, strips.get());
    }
    if (!solved) failed = true;
  });
  if (failed) ctx->status = -1;
  const bool mean_at_north = first && theta.is_pole(0), mean_at_south = first && theta.is_pole(theta.n);
  std::fill(f + mean_at_north, f + stride, T(0));
  std::fill(last + mean_at_south, last + stride, T(0));
}

} // namespace

} // namespace zelk::pde

using namespace zelk::pde;

void zelk_pdepl_d_lu_sph_2d_dd(pl_stage_ctx *ctx) { solve_theta<double>(ctx); }
void zelk_pdepl_d_lu_sph_2d_pp(pl_stage_ctx *ctx) { solve_theta<double>(ctx); }
void zelk_pdepl_s_lu_sph_2d_dd(pl_stage_ctx *ctx) { solve_theta<float>(ctx); }
void zelk_pdepl_s_lu_sph_2d_pp(pl_stage_ctx *ctx) { solve_theta<float>(ctx); }

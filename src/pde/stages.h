// A solve hands its context from one stage of the core library to the next.
#pragma once

#include <memory>
#include <span>

#include "core/zelk_core.h"
#include "pde/problem.h"

namespace zelk::pde {

using stage_function = void (*)(pl_stage_ctx *);

struct stage {
  const stage_function *by_sides; // dd, dn, nd, nn, pp
  int side;                       // the entry of the lower side's kind
  int64_t failed;                 // what is reported then
};
#define ZELK_PDE_BY_SIDES(name)                                                                                        \
  { name##dd, name##dn, name##nd, name##nn, name##pp }

inline int64_t pair_of(const int64_t *ints, int side) { return 2 * ints[side] + ints[side + 1]; }

struct release_context {
  void operator()(pl_stage_ctx *ctx) const { zelk_serv_free(ctx); }
};
using work_context = std::unique_ptr<pl_stage_ctx, release_context>;

// Marks the problem as running. A solve follows a commit that set it up.
template <class T> bool may_solve(const problem<T> &p, int64_t code) {
  if (uint64_t(p.ints[0]) > 1 || p.ints[40] == 0) return p.refuse(code, status_bad_call);
  p.end(status_running);
  return true;
}

// The member of a context that belongs to the precision.
template <class T, class D, class S> void fill(D &twice, S &single, T *value) {
  if constexpr (sizeof(T) == 8)
    twice = value;
  else
    single = value;
}

// What all solves fill in; null without memory.
template <class T> work_context make_context(const problem<T> &p, T *f) {
  work_context ctx(static_cast<pl_stage_ctx *>(zelk_serv_malloc(sizeof(pl_stage_ctx), 64)));
  if (!ctx) return ctx;
  *ctx = {};
  fill<T>(ctx->f_d, ctx->f_s, f);
  fill<T>(ctx->params_d, ctx->params_s, p.params);
  ctx->int_params = p.ints;
  ctx->nx = p.ints[12];
  ctx->ny = p.ints[13];
  return ctx;
}

constexpr int64_t no_stage = 7;

template <class T> void run(const problem<T> &p, pl_stage_ctx &ctx, stage_function function, int64_t failed) {
  function(&ctx);
  if (ctx.status >= 0) return;
  report(failed, p.ints, p.params);
  ctx.status = status_bad_parameter;
}

template <class T> void run_stages(const problem<T> &p, pl_stage_ctx &ctx, std::span<const stage> list) {
  for (const stage &s : list) {
    const int64_t pair = pair_of(p.ints, s.side);
    if ((pair >= 0 && pair < 4) || pair == 6)
      run(p, ctx, s.by_sides[pair < 4 ? pair : 4], s.failed);
    else
      ctx.status = no_stage;
  }
}

// Takes the mean out of `rows` rows of `length` numbers.
template <class T> void remove_mean(T *f, int64_t length, int64_t rows);

// The result of all stages. A solution up to a constant gets the mean 0.
template <class T> void finish(const problem<T> &p, pl_stage_ctx &ctx, T *f, int64_t length, int64_t rows) {
  if (ctx.degenerate && !ctx.status) {
    report(900, p.ints, p.params);
    ctx.status = 1;
    remove_mean(f, length, rows);
  } else if (ctx.status == no_stage) {
    report(13, p.ints, p.params);
    ctx.status = status_bad_parameter;
  }
  p.end(ctx.status);
}

} // namespace zelk::pde

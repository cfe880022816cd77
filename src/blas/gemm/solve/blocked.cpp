// Solves in blocks of the triangle. A solved block goes into all that is left of B as a product at once.
#include "blas/gemm/solve/solve.h"
#include "frame/work.h"
#include "rounding/quotients.h"

namespace zelk {

namespace {

// Block sizes at the two levels: large blocks keep products deep, small ones keep the solves cheap.
struct solve_plan {
  int64_t coarse, fine; // along the triangle
  int64_t across;
};

template <class T> struct solve_memory { T *packed, *panel; };

} // namespace

// Sizes in double and single complex precision. Others hold twice or half as many elements in the same bytes.
template <class T> static solve_plan plan_for(bool left, int64_t m, int64_t n) {
  const auto scaled = [](int64_t size) { return size * 8 / int64_t(sizeof(T)); };
  const int64_t order = left ? m : n;
  const auto plan = [&](int64_t coarse, int64_t fine) { return solve_plan{scaled(coarse), scaled(fine), scaled(512)}; };
  if (order < scaled(256)) return plan(256, 256);
  if (order < scaled(left ? 4096 : 512)) return plan(128, 128);
  if (!left && (order < scaled(2048) || (order < scaled(4096) && m < scaled(200)))) return plan(128, 32);
  return plan(512, 128);
}

// ---- a block of the triangle ----

template <class T> static bool lacks_reciprocals(const triangular_call<T> &x) {
  bool found = false;
  for (int64_t i = 0; i < x.order(); ++i) found |= lacks_reciprocal(load<T>(x.element(i, i)));
  return found;
}

template <class T> static void solve_block(const triangular_call<T> &x, const solve_memory<T> &memory) {
  diagonal_step how = x.unit ? diagonal_step::unit : diagonal_step::reciprocal;
  if (!x.unit && lacks_reciprocals(x)) {
    if (is_complex<T>) return solve_unblocked(x);
    how = diagonal_step::divides;
  }
  // Whole registers and, from the left, whole tiles of rows are the kernel's.
  const int64_t whole = x.across() / solve_lanes<T> * solve_lanes<T>, edge = x.left ? x.m % solve_rows<T> : 0;
  const int64_t order = x.order() - edge, from = x.solves_forward() ? 0 : edge;
  if (whole > 0 && order == 0) {
    solve_unblocked(x.part(0, 0, 0, x.m, whole));
  } else if (whole > 0) {
    const triangular_call<T> inner = x.left ? x.part(from, from, 0, order, whole) : x.part(0, 0, 0, whole, x.n);
    pack_triangle(inner, how, memory.packed);
    solve_packed(inner, how, memory.packed, memory.panel);
    if (edge > 0) {
      const int64_t at = x.solves_forward() ? order : 0;
      const triangular_call<T> rest = x.part(at, at, 0, edge, whole);
      gemm_small(x.op, gemm_operation::plain, edge, whole, order, number<T>(-1), x.element(at, from), x.lda, inner.b,
                 x.ldb, number<T>(1), rest.b, x.ldb);
      solve_unblocked(rest);
    }
  }
  const int64_t left_over = x.across() - whole;
  if (left_over == 0) return;
  solve_unblocked(x.left ? x.part(0, 0, whole, x.m, left_over) : x.part(0, whole, 0, left_over, x.n));
}

// ---- the triangle ----

// What is solved of B, in rows or columns [from, to) of the triangle, goes into rows or columns [first, last).
template <class T> static void subtract_solved(const triangular_call<T> &x, int64_t from, int64_t to, int64_t first,
                                               int64_t last, int64_t at, int64_t count) {
  const int64_t depth = to - from, rest = last - first;
  if (rest <= 0) return;
  const T minus_one = number<T>(-1), one = number<T>(1);
  const char plain = 'N', letter = x.plain() ? 'N' : x.op == gemm_operation::transposed ? 'T' : 'C';
  constexpr auto multiply = gemm_problem_of<T>::entry;
  if (x.left)
    multiply(&letter, &plain, &rest, &count, &depth, &minus_one, x.element(first, from), &x.lda,
             x.b + from + at * x.ldb, &x.ldb, &one, x.b + first + at * x.ldb, &x.ldb);
  else
    multiply(&plain, &letter, &count, &rest, &depth, &minus_one, x.b + at + from * x.ldb, &x.ldb,
             x.element(from, first), &x.lda, &one, x.b + at + first * x.ldb, &x.ldb);
}

template <class T> static void solve_level(const triangular_call<T> &x, const solve_plan &plan, bool coarse,
                                           const solve_memory<T> &memory) {
  const int64_t order = x.order(), size = coarse ? plan.coarse : plan.fine;
  const bool forward = x.solves_forward(), deeper = coarse && order > plan.fine;
  const auto solve = [&](int64_t step, int64_t at) {
    const int64_t from = forward ? step : std::max<int64_t>(order - step - size, 0);
    const int64_t to = forward ? std::min(step + size, order) : order - step;
    const int64_t count = std::min(plan.across, x.across() - at);
    const triangular_call<T> block =
        x.left ? x.part(from, from, at, to - from, count) : x.part(from, at, from, count, to - from);
    if (deeper)
      solve_level(block, plan, false, memory);
    else
      solve_block(block, memory);
    subtract_solved(x, from, to, forward ? to : 0, forward ? order : from, at, count);
  };
  if (x.left) {
    for (int64_t at = 0; at < x.n; at += plan.across)
      for (int64_t step = 0; step < order; step += size) solve(step, at);
  } else {
    for (int64_t step = 0; step < order; step += size)
      for (int64_t at = 0; at < x.m; at += plan.across) solve(step, at);
  }
}

template <class T> void solve_in_blocks(const triangular_call<T> &call) {
  if (call.m < 1 || call.n < 1) return;
  if (is_zero(call.alpha)) return gemm_scale(call.m, call.n, call.alpha, call.b, call.ldb);

  const solve_plan plan = plan_for<T>(call.left, call.m, call.n);
  const auto solve = [&](const solve_memory<T> &memory) {
    triangular_call<T> x = call;
    if (!equals(x.alpha, 1)) gemm_scale(x.m, x.n, x.alpha, x.b, x.ldb);
    x.alpha = number<T>(1);
    solve_level<T>(x, plan, true, memory);
  };
  constexpr int64_t small = 32; // it takes longer to obtain work memory than to solve with a small triangle
  if (call.order() <= small) {
    alignas(64) char packed[small * (small + 1) / 2 * sizeof(T)], panel[24 * small * sizeof(T)];
    return solve({reinterpret_cast<T *>(packed), reinterpret_cast<T *>(panel)});
  }

  // The areas lie at different places within their pages, so that they don't contend for the same cache sets.
  constexpr int64_t page = 4096, large_page = 2 << 20;
  const int64_t panel_size = plan.fine * 128 * sizeof(T);
  const int64_t packed_size = plan.fine * up_to(gemm_tile<T>::rows, plan.fine / 2 + 2) * sizeof(T);
  const work<char> block = obtain<char>(packed_size + panel_size + 2 * large_page + 10624);
  if (zelk_serv_check_ptr_and_warn(block.get(), gemm_problem_of<T>::names[zelk_gemm_trsm])) {
    solve_unblocked(call);
    return;
  }
  char *panel = block.get() + (up_to(page, uintptr_t(block.get())) - uintptr_t(block.get())) + 768;
  char *packed = panel + panel_size;
  packed += up_to(large_page, uintptr_t(packed)) - uintptr_t(packed) + 1664;
  solve({reinterpret_cast<T *>(packed), reinterpret_cast<T *>(panel)});
}

template void solve_in_blocks(const triangular_call<float> &);
template void solve_in_blocks(const triangular_call<double> &);
template void solve_in_blocks(const triangular_call<zelk_complex_float> &);
template void solve_in_blocks(const triangular_call<zelk_complex_double> &);

} // namespace zelk

// Sweeps of triangular solves over slices of 8 rows. A slice's rows lie side by side in registers: the entries outside
// the slice are taken step by step for all of them, then row after row is solved and eliminated from the others.
#include "simd/unrolled.h"
#include "storage/solved_slices.h"
#include "zelk_avx2/sparse_sweeps.h"

namespace zelk::ZELK_WIDTH {

// ---- forward ----

template <class T, row_end end, slice_form how> static void sweep_forward(sweep_range<T> a) {
  using rows_of = row_registers<T, slice_rows>;
  using V = typename rows_of::V;
  constexpr int count = rows_of::count, width = rows_of::width;
  // ker0 and ker1 also keep the right side as it is after elimination, before the diagonal is
  // applied. ker1 takes in `sums` on top of that.
  constexpr bool with_sums = end == row_end::ker1, with_reduced = end == row_end::ker0 || with_sums;

  const auto solve_slice = [&]<bool partial>(std::bool_constant<partial>, int64_t i, int rows) {
    V b[count], d[count] = {}, q[count] = {}, solution[count];
    unrolled<count>([&]<int r>() { b[r] = load_rows<partial, V>(a.rhs + r * width, rows - r * width); });

    // A negative count is taken as no steps at all.
    const int64_t steps = std::max<int64_t>(load<index_t>(a.steps + i), 0);
    const index_t *columns = a.columns;
    const T *values = a.values;
    for (int64_t p = 0; p < steps; ++p, columns += slice_rows, values += slice_rows) {
      prefetch_ahead<slice_rows>(values);
      prefetch_ahead<slice_rows>(columns);
      unrolled<count>([&]<int r>() {
        constexpr int at = r * width;
        const V entries = load_rows<partial, V>(values + at, rows - at);
        const V elements = gather_rows<partial, V>(a.x, columns + at, rows - at);
        // Full slices of real types fuse the product with the subtraction; complex types and
        // partial slices round it first. Changing this changes results in the last bits.
        b[r] = is_complex<T> || partial ? b[r] - times<T>(entries, elements) : fma(-entries, elements, b[r]);
      });
    }
    // In the whole matrix, the step right after the outer entries holds those within the slice,
    // and the loop has just stopped there.
    const T *inner = how == slice_form::whole_matrix ? values : a.inner;
    if constexpr (!partial) {
      // A slice may own more steps than this sweep reads, so the cursors move by its whole extent.
      // Without kinds, that is the outer steps and one more: 3 steps move them by 4 * 8 = 32
      // elements. `start` is null for the whole matrix and mustn't be read then. The partial slice
      // comes last and needs no move.
      const int64_t owned = how == slice_form::any_kind
                                ? int64_t(load<index_t>(a.start + i + 1)) - load<index_t>(a.start + i)
                                : steps + 1;
      a.columns += owned * slice_rows;
      a.values += owned * slice_rows;
    }

    unrolled<count>([&]<int r>() {
      constexpr int at = r * width;
      if constexpr (end != row_end::u) d[r] = load_rows<partial, V>(a.inverse + at, rows - at);
      if constexpr (with_sums) {
        // The sums are used up here: they go into q, scaled by the inverse diagonal, and zeros are
        // left in their place.
        q[r] = times<T>(d[r], load_rows<partial, V>(a.sums + at, rows - at));
        store_rows<partial>(a.sums + at, V{}, rows - at);
      }
    });

    // Rows that are solved later get something here, too, which nobody reads.
    const slice_kind kind = {how == slice_form::any_kind ? int64_t(load<index_t>(a.kinds + i)) : 1};
    unrolled<count>([&]<int r>() { solution[r] = solve_forward<T, end, true, partial>(b[r], d[r], q[r], kind); });
    // A row may depend only on rows at least `lead` before it. With a lead of 3, rows 0 to 2 are
    // final already, and the step for row k completes row k + 3. With a lead of 8 no step is left
    // to do.
    const int lead = kind.lead();
    unrolled<slice_rows - 1>([&]<int k>() {
      if (k + lead >= rows) return;
      const int64_t mask = load<index_t>(a.masks + k);
      const V solved = broadcast_row<T, k>(solution);
      // A dense slice has a column of 8 values for each solved row. Otherwise there is a single
      // value per row, and the masks tell which solved row it goes with.
      const T *column = kind.dense() ? inner + k * slice_rows : inner;
      unrolled<count>([&]<int r>() {
        constexpr int at = r * width;
        // With 4 rows to a register, the first one drops out from k = 3 on.
        if constexpr (at + width - 1 > k) { // the others are solved
          // The mask clears the product in the other rows, so padding or an infinite value there
          // can't reach their right sides.
          b[r] -= keep_rows<T, at>(times<T>(load<V>(column + at), solved), mask);
          // The whole register is solved again, but only row k + lead is taken over; later rows
          // still lack some of their entries.
          const V fresh = solve_forward<T, end, false, partial>(b[r], d[r], q[r], kind);
          solution[r] = replace_rows<T, at>(solution[r], fresh, int64_t(1) << (k + lead));
        }
      });
    });

    unrolled<count>([&]<int r>() {
      constexpr int at = r * width;
      store_rows<partial>(a.solution + at, solution[r], rows - at);
      if constexpr (with_reduced) store_rows<partial>(a.reduced + at, b[r], rows - at);
    });
    a.masks += slice_rows;
    a.rhs += slice_rows;
    a.solution += slice_rows;
    if constexpr (how != slice_form::whole_matrix) a.inner += kind.values();
    if constexpr (end != row_end::u) a.inverse += slice_rows;
    if constexpr (with_reduced) a.reduced += slice_rows;
    if constexpr (with_sums) a.sums += slice_rows;
  };

  // A tail of 0 or 8 rows counts as a full slice: 5 slices with a tail of 3 are 4 full ones and
  // then 3 rows. The other forms ignore tail_rows and take all slices as full.
  const bool has_tail = how == slice_form::any_kind && a.tail_rows > 0 && a.tail_rows < slice_rows;
  const int64_t full = int64_t(a.slices) - has_tail;
  for (int64_t i = 0; i < full; ++i) solve_slice(std::false_type{}, i, slice_rows);
  if (has_tail) solve_slice(std::true_type{}, full, a.tail_rows);
}

// ---- backward ----

template <class T, row_end end, slice_form how> static void sweep_backward(sweep_range<T> a) {
  using rows_of = row_registers<T, slice_rows>;
  using V = typename rows_of::V;
  constexpr int count = rows_of::count, width = rows_of::width;
  constexpr bool with_sums = end == row_end::ker1;

  const auto solve_slice = [&]<bool partial>(std::bool_constant<partial>, int64_t i, int rows) {
    const T *inner = a.inner;
    // Columns, values and offsets are read upwards, in the order of the sweep, while masks, right
    // side, inverse, solution and sums run downwards from the last slice. So i counts slices as
    // they are visited, not as they lie in the vectors.
    int64_t steps = int64_t(load<index_t>(a.start + i + 1)) - load<index_t>(a.start + i);
    if constexpr (how == slice_form::whole_matrix) {
      // Here the first step holds the entries within the slice and the outer ones follow. With 6
      // steps in `start` and 2 in `steps`, one inner step and 4 outer ones are read.
      steps -= load<index_t>(a.steps + i + 1);
      inner = a.values;
      a.columns += slice_rows;
      a.values += slice_rows;
    }
    V sums[count] = {};
    for (int64_t p = 0; p < steps; ++p, a.columns += slice_rows, a.values += slice_rows) {
      prefetch_ahead<slice_rows>(a.values);
      prefetch_ahead<slice_rows>(a.columns);
      unrolled<count>([&]<int r>() {
        constexpr int at = r * width;
        // Full registers are read even in a partial slice; rows that don't exist are left out when
        // the results are stored.
        sums[r] = add_half_fused<T>(sums[r], load<V>(a.values + at), gather_rows<false, V>(a.x, a.columns + at, width));
      });
    }

    const slice_kind kind = {how == slice_form::any_kind ? int64_t(load<index_t>(a.kinds + i)) : 1};
    const int lead = kind.lead();
    V d[count] = {}, t[count] = {}, rhs[count], apart[count];
    // Solutions take the place of their sums, unless those are asked for. The zeros that are added to them from then on
    // turn -0 into 0.
    V(&solution)[count] = with_sums ? apart : sums;
    unrolled<count>([&]<int r>() {
      constexpr int at = r * width;
      rhs[r] = load_rows<partial, V>(a.rhs + at, rows - at);
      if constexpr (end != row_end::u) {
        d[r] = load_rows<partial, V>(a.inverse + at, rows - at);
        t[r] = times<T>(d[r], rhs[r]);
      }
      const V fresh = solve_backward<T, end, how, true, partial>(sums[r], d[r], t[r], rhs[r], kind);
      // The last `lead` rows are final at once: with 8 rows and a lead of 3, the mask -1 << 5
      // picks rows 5 to 7. Where solutions share the registers of the sums, the other rows must
      // keep their sums, as they are still being added to. A lead beyond the number of rows picks
      // all of them.
      solution[r] = with_sums ? fresh : replace_rows<T, at>(sums[r], fresh, -1 << std::max(rows - lead, 0));
    });
    unrolled<slice_rows - 1>([&]<int step>() {
      constexpr int k = slice_rows - 1 - step;
      // Row k completes row k - lead, so with a lead of 3 the steps run from k = 7, which
      // completes row 4, down to k = 3, which completes row 0.
      if (k >= rows || k < lead) return;
      const int64_t mask = load<index_t>(a.masks + k);
      const V solved = broadcast_row<T, k>(solution);
      const T *column = kind.dense() ? inner + k * slice_rows : inner;
      unrolled<count>([&]<int r>() {
        constexpr int at = r * width;
        sums[r] += keep_rows<T, at>(times<T>(load<V>(column + at), solved), mask);
        const V fresh = solve_backward<T, end, how, false, partial>(sums[r], d[r], t[r], rhs[r], kind);
        // Only this one row takes its solution. Rows before it still wait for entries, and those
        // after it were solved earlier.
        solution[r] = replace_rows<T, at>(solution[r], fresh, int64_t(1) << (k - lead));
      });
    });

    unrolled<count>([&]<int r>() {
      constexpr int at = r * width;
      store_rows<partial>(a.solution + at, solution[r], rows - at);
      // These are the sums of the entries behind the diagonal, without the right side, in the
      // layout that the forward ker1 sweep reads and clears.
      if constexpr (with_sums) store_rows<partial>(a.sums + at, sums[r], rows - at);
    });
    a.masks -= slice_rows;
    a.rhs -= slice_rows;
    a.solution -= slice_rows;
    if constexpr (how != slice_form::whole_matrix) a.inner += kind.values();
    if constexpr (end != row_end::u) a.inverse -= slice_rows;
    if constexpr (with_sums) a.sums -= slice_rows;
  };

  const bool has_tail = how == slice_form::any_kind && a.tail_rows > 0 && a.tail_rows < slice_rows;
  // The partial slice holds the last rows, so the backward sweep starts with it, and the full ones
  // follow from i = 1.
  if (has_tail) solve_slice(std::true_type{}, 0, a.tail_rows);
  for (int64_t i = has_tail; i < a.slices; ++i) solve_slice(std::false_type{}, i, slice_rows);
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// The variable arguments fill the last three fields of sweep_range in order: inverse, reduced and
// sums. The fields are set by position, so their order there has to stay as it is.
#define SWEEP(direction, steps, name, T, ARGS, end, how, ...)                                                          \
  void ZELK_SPARSE(name) ARGS(index_t, , T) {                                                                          \
    sweep_##direction<T, row_end::end, slice_form::how>({slices, tail_rows, col_indx, values, slice_start, steps,      \
                                                         masks, kinds, inner_values, rhs, x, solution, __VA_ARGS__});  \
  }
#define FORWARD(...) SWEEP(forward, steps, __VA_ARGS__)
// Backward sweeps read step counts only for the whole matrix, so these get null.
#define BACKWARD(...) SWEEP(backward, nullptr, __VA_ARGS__)
// The esb kernels solve in place, so their gathers see the solutions of earlier slices. The
// forward one shifts `steps` by one, as its sweep reads entry i where the backward one reads i +
// 1. The backward one starts writing at the last slice: with 3 slices, at x + 16.
#define KERNELS(letter, T)                                                                                             \
  FORWARD(letter##_sv_fwd_ker_u, T, ZELK_SPARSE_FORWARD_U, u, any_kind, nullptr, nullptr, nullptr)                     \
  FORWARD(letter##_sv_fwd_ker_n, T, ZELK_SPARSE_FORWARD_N, n, any_kind, inv_diag, nullptr, nullptr)                    \
  FORWARD(letter##_sv_fwd_ker0, T, ZELK_SPARSE_FORWARD_0, ker0, any_kind, inv_diag, reduced, nullptr)                  \
  FORWARD(letter##_sv_fwd_ker1, T, ZELK_SPARSE_FORWARD_1, ker1, any_kind, inv_diag, reduced, sums)                     \
  FORWARD(letter##_sv_fwd_ker_n_high_opt, T, ZELK_SPARSE_FORWARD_N, n, chained, inv_diag, nullptr, nullptr)            \
  FORWARD(letter##_sv_fwd_ker0_high_opt, T, ZELK_SPARSE_FORWARD_0, ker0, chained, inv_diag, reduced, nullptr)          \
  FORWARD(letter##_sv_fwd_ker1_high_opt, T, ZELK_SPARSE_FORWARD_1, ker1, chained, inv_diag, reduced, sums)             \
  BACKWARD(letter##_sv_bwd_ker0_u, T, ZELK_SPARSE_BACKWARD_U, u, any_kind, nullptr, nullptr, nullptr)                  \
  BACKWARD(letter##_sv_bwd_ker0, T, ZELK_SPARSE_BACKWARD_0, ker0, any_kind, inv_diag, nullptr, nullptr)                \
  BACKWARD(letter##_sv_bwd_ker1, T, ZELK_SPARSE_BACKWARD_1, ker1, any_kind, inv_diag, nullptr, sums)                   \
  BACKWARD(letter##_sv_bwd_ker0_high_opt, T, ZELK_SPARSE_BACKWARD_0, ker0, chained, inv_diag, nullptr, nullptr)        \
  BACKWARD(letter##_sv_bwd_ker1_high_opt, T, ZELK_SPARSE_BACKWARD_1, ker1, chained, inv_diag, nullptr, sums)           \
  void ZELK_SPARSE(letter##_sv_esb_fwd_ker_n_1thr) ZELK_SPARSE_SWEEP(index_t, , T) {                                   \
    (void)slice_start;                                                                                                 \
    sweep_forward<T, row_end::n, slice_form::whole_matrix>({slices, 0, col_indx, values, nullptr, steps + 1, masks,    \
                                                            nullptr, nullptr, rhs, x, x, inv_diag, nullptr, nullptr}); \
  }                                                                                                                    \
  void ZELK_SPARSE(letter##_sv_esb_bwd_ker0_1thr) ZELK_SPARSE_SWEEP(index_t, , T) {                                    \
    sweep_backward<T, row_end::ker0, slice_form::whole_matrix>(                                                        \
        {slices, 0, col_indx, values, slice_start, steps, masks, nullptr, nullptr, rhs, x,                             \
         x + (int64_t(slices) - 1) * slice_rows, inv_diag, nullptr, nullptr});                                         \
  }
KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)

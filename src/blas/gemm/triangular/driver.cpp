// Triangular products and solves in place: B := alpha * op(A) * B or alpha * B * op(A), and their inverses.
//
// op(A) is cut into diagonal blocks. A block's rows or columns of B meet its triangle; their product with the rest of
// op(A) beside the block is a plain one. A product adds that first, while B still holds its old values; a solve
// subtracts it from what is solved later.
#include "blas/gemm/blocks.h"
#include "blas/gemm/solve/solve.h"
#include "blas/gemm/triangular/triangular.h"
#include "core/zelk_core.h"
#include "rounding/quotients.h"

namespace zelk {

// Multiplies or solves with a triangular op(A), overwriting B. The table function at the end picks
// packers, diagonal hook, kernel and driver for one of the triangle's cases. The driver scales B
// by alpha, finds memory for the panels and hands over to triangular_work, whose run() cuts op(A)
// into blocks of k_block and pairs each diagonal block with the plain product beside it. Both
// steps pack into the same buffers, so nothing packed by one outlives the other. Solves whose
// diagonal has an element without a reciprocal leave for solve_in_blocks before B is touched.
template <class T> static bool diagonal_lacks_reciprocal(const zelk_gemm_matrix &a) {
  bool found = false;
  // The step ld + 1 walks down the diagonal: with ld = 5 the elements are 0, 6, 12. It is the same
  // walk whether A is transposed or not.
  for (int64_t i = 0; i < a.rows; ++i)
    found |= lacks_reciprocal(load<T>(static_cast<const T *>(a.base) + i * (a.ld + 1)));
  return found;
}

// ---- blocks ----

namespace {

template <class T, bool solves> struct triangular_work {
  triangular_case which;
  const zelk_gemm_matrix *a;
  zelk_gemm_matrix *b;
  const zelk_gemm_kernel_info *info, *plain; // plain: the table of the products beside the diagonal
  zelk_gemm_buffers buffers;
  // A solve packs op(A) negated, so that kernels which can only add products subtract them from
  // the right-hand sides.
  T one = number<T>(1), sign = number<T>(solves ? -1 : 1);

  // Blocks of rows or columns [from, to) of op(A), in the order in which B may be overwritten.
  template <class Body> void for_blocks(int64_t from, int64_t to, int64_t size, const Body &body) const {
    // Solves and products run in opposite directions, as a solve needs finished neighbours and a
    // product needs old ones. Both directions make the same cuts: [0, 10) by 4 gives 0, 4, 8
    // upwards, and 8, 4, 0 downwards, where the last block [8, 10) is the short one. The range
    // must not be empty; the driver returns early for an empty B.
    if (solves == which.solves_forward())
      for (int64_t at = from; at < to; at += size) body(at, std::min(at + size, to));
    else
      for (int64_t at = from + (to - from - 1) / size * size; at >= from; at -= size) body(at, std::min(at + size, to));
  }

  zelk_gemm_matrix panel(const zelk_gemm_matrix &of, int64_t depth, int64_t extent) const {
    // The copy keeps the base, so each panel made from the same buffer starts at the same memory
    // and overwrites the one before.
    zelk_gemm_matrix panel = of;
    panel.rows = depth;
    panel.cols = extent;
    return panel;
  }

  // Block [f, h) of op(A) and its rows or columns of B.
  void diagonal(int64_t f, int64_t h) {
    const int64_t depth = h - f, across = which.left ? b->cols : b->rows;
    const int64_t triangle_block = which.left ? buffers.m_block : buffers.n_block;
    const int64_t other_block = which.left ? buffers.n_block : gemm_tile<T>::rows;
    const auto pack_triangle = which.left ? info->pack_a : info->pack_b;
    const auto pack_other = which.left ? info->pack_b : info->pack_a;
    for_blocks(f, h, triangle_block, [&](int64_t from, int64_t to) {
      // Both count from the block's edge. With f = 0, h = 10 and the triangle [4, 8), offset is 4;
      // solved is 4 going forward, but 2 going backward, where [8, 10) came first.
      const int64_t offset = from - f, solved = which.solves_forward() ? from - f : h - to;
      zelk_gemm_matrix triangle = panel(which.left ? buffers.a_panel : buffers.b_panel, depth, to - from);
      const zelk_gemm_matrix source =
          which.left ? block_of(*a, from, f, to - from, depth) : block_of(*a, f, from, depth, to - from);
      pack_triangle(&source, &triangle, &sign, &offset);
      // The hook must follow the packing, which writes A's own diagonal into the panel.
      if (info->diag_hook) info->diag_hook(&triangle, offset);
      for (int64_t at = 0; at < across; at += other_block) {
        const int64_t count = clipped(at, other_block, across);
        zelk_gemm_matrix other = panel(which.left ? buffers.b_panel : buffers.a_panel, depth, count);
        // The first block of a solve fills the panel itself.
        if (!solves || solved > 0) {
          // Packed anew for each triangle, because the panel is reused along B. For a solve this
          // also brings in the solutions that earlier triangles left in B.
          const zelk_gemm_matrix old =
              which.left ? block_of(*b, f, at, depth, count) : block_of(*b, at, f, count, depth);
          pack_other(&old, &other, &one, nullptr);
        }
        const zelk_gemm_matrix c =
            which.left ? block_of(*b, from, at, to - from, count) : block_of(*b, at, from, count, to - from);
        info->diag_kernel(&one, which.left ? &triangle : &other, which.left ? &other : &triangle, &one, &c,
                          solves ? &solved : &offset);
      }
    });
  }

  // The rest of op(A)'s rows or columns [f, h), which reaches from the block to one end.
  void beside(int64_t f, int64_t h) {
    const int64_t depth = h - f, order = which.left ? b->rows : b->cols;
    // The part beside is [0, f) or [h, order). At the last block it is empty. It never overlaps
    // [f, h), so the product may read one part of B while it updates another.
    const int64_t from = which.diagonal_first() ? 0 : h, count = which.diagonal_first() ? f : order - h;
    if (count == 0) return;
    const zelk_gemm_matrix first =
        which.left ? block_of(*a, from, f, count, depth) : block_of(*b, 0, f, b->rows, depth);
    const zelk_gemm_matrix second =
        which.left ? block_of(*b, f, 0, depth, b->cols) : block_of(*a, f, from, depth, count);
    const zelk_gemm_matrix c =
        which.left ? block_of(*b, from, 0, count, b->cols) : block_of(*b, 0, from, b->rows, count);
    blocked_product<T>{plain, sign, one, &first, &second, &c, buffers}.run();
  }

  void run() {
    for_blocks(0, which.left ? b->rows : b->cols, buffers.k_block, [&](int64_t f, int64_t h) {
      if (!solves) beside(f, h);
      diagonal(f, h);
      if (solves) beside(f, h);
    });
  }
};

} // namespace

template <class T, bool solves, bool left, bool lower> static int triangular_driver ZELK_GEMM_DRIVER_ARGS {
  (void)c;
  constexpr triangular_case which{left, lower};
  auto &problem = *static_cast<gemm_problem<T> *>(problem_record);
  if (b->rows <= 0 || b->cols <= 0) return 0;

  // This has to come before the scaling below: the other solver gets the problem with alpha still
  // in it. A unit diagonal is not read at all.
  if (solves && !(a->flags & zelk_gemm_unit) && diagonal_lacks_reciprocal<T>(*a)) {
    solve_in_blocks(triangular_call_of<T>(problem, *a, *b));
    return 0;
  }
  triangular_work<T, solves> work{which, a, b, info, nullptr, {}};
  if (buffers) {
    work.buffers = *buffers;
  } else {
    constexpr panel_use use = solves ? left ? panel_use::solve_from_left : panel_use::solve_from_right
                              : left ? panel_use::multiply_from_left
                                     : panel_use::multiply_from_right;
    gemm_initialize_buffers(sizeof(T), left ? a : b, left ? b : a, &info->blk, &work.buffers, use);
  }
  small_panels memory;
  const bool small = !buffers && small_panels::hold<T>(b->rows, b->cols, left ? b->rows : b->cols);
  if (small) {
    work.buffers.a_panel.base = memory.a;
    work.buffers.b_panel.base = memory.b;
  } else {
    work.buffers.allocate(&work.buffers);
    // Without memory the small path takes over. B is still unscaled here and alpha unchanged, so
    // it starts from the full problem.
    if (zelk_serv_check_ptr_and_warn(work.buffers.allocation, info->name)) {
      info->small_path(&problem, a, b, c);
      return 0;
    }
  }

  // Alpha goes into B once, ahead of everything else. The record then says 1, also for the caller,
  // so that the copy made for the plain products does not apply it again. With alpha = 0 the
  // scaling is the whole result.
  if (!equals(problem.alpha, 1)) info->beta_scaler(b, &problem.alpha);
  if (!equals(problem.alpha, 0)) {
    problem.alpha = number<T>(1);
    gemm_problem<T> product = problem;
    product.type = zelk_gemm_gemm;
    zelk_gemm_kernel_info plain;
    // For a triangle on the right, B is the first factor of the products beside the diagonal,
    // hence the swap. The blocking is shared because both kinds of product use the same panels.
    gemm_initialize_kernel_info<T>(&product, left ? a : b, left ? b : a, &info->blk, &plain);
    work.plain = &plain;
    work.run();
  }
  if (!small) work.buffers.release(&work.buffers);
  return 0;
}

// ---- the table ----

template <class T> void gemm_use_triangular_operand(const gemm_problem<T> &problem, const zelk_gemm_matrix &a,
                                                    bool reproducible, zelk_gemm_kernel_info *info) {
  const bool plain = a.flags & zelk_gemm_plain, upper = a.flags & zelk_gemm_upper, unit = a.flags & zelk_gemm_unit;
  const bool left = problem.side_code == 0, solves = problem.type == zelk_gemm_trsm;
  // Transposing swaps the triangles: a plain lower A and a transposed upper A both give a lower
  // op(A).
  const triangular_case which{left, plain != upper};
  (left ? info->pack_a : info->pack_b) = triangular_packer<T>(which);
  // Unit comes first, so a unit solve stores ones and inverts nothing. A product with a stored
  // diagonal needs no hook.
  info->diag_hook = unit ? unit_hook<T>(left) : solves ? invert_hook<T>(left) : nullptr;
  info->diag_kernel = (solves ? triangular_solver<T> : triangular_multiplier<T>)(which, reproducible);
  info->driver = for_case(which, [&](auto constant) -> zelk_gemm_driver * {
    constexpr triangular_case known = constant.value;
    return solves ? triangular_driver<T, true, known.left, known.lower>
                  : triangular_driver<T, false, known.left, known.lower>;
  });
}

#define INSTANTIATE(T)                                                                                                 \
  template void gemm_use_triangular_operand<T>(const gemm_problem<T> &, const zelk_gemm_matrix &, bool,                \
                                               zelk_gemm_kernel_info *);
INSTANTIATE(float)
INSTANTIATE(double)
INSTANTIATE(zelk_complex_float)
INSTANTIATE(zelk_complex_double)

} // namespace zelk

// The blocked drivers: beta first, then blocks that are packed and multiplied.
#include <algorithm>

#include "blas/gemm/framework.h"
#include "core/zelk_core.h"

namespace zelk {

// Beta is applied to C before the product. What is left for the first block of the depth is to store (0) or to add (1).
// False when C is complete with that.
template <class T> static bool apply_beta(gemm_problem<T> &problem, zelk_gemm_matrix *c, int64_t depth,
                                          const zelk_gemm_kernel_info *info, bool clears = false) {
  if (c->rows <= 0 || c->cols <= 0) return false;
  const bool stores = equals(problem.beta, 0), adds = equals(problem.beta, 1);
  const bool ends_here = depth <= 0 || equals(problem.alpha, 0);
  if (!adds && (!stores || clears || ends_here)) {
    info->beta_scaler(c, &problem.beta);
    problem.beta = number<T>(1);
  }
  return !ends_here;
}

// The largest block that begins at `start`.
static int64_t clipped(int64_t start, int64_t block, int64_t extent) { return std::min(block, extent - start); }

namespace {

// One product on its way through the blocks. Rows of the first operand are named r, depths p, columns j.
template <class T> struct product {
  const zelk_gemm_kernel_info *info;
  const gemm_problem<T> *problem;
  const zelk_gemm_matrix *a, *b, *c;
  zelk_gemm_buffers buffers;
  int64_t depth; // of the panels at hand
  T one = number<T>(1);

  // The packs of symmetric operands find the diagonal through the offset.
  void pack_b(int64_t p, int64_t j) {
    depth = clipped(p, buffers.k_block, a->cols);
    const int64_t offset = p - j, cols = clipped(j, buffers.n_block, c->cols);
    zelk_gemm_matrix panel = buffers.b_panel;
    panel.rows = buffers.b_panel.rows = depth;
    panel.cols = buffers.b_panel.cols = cols;
    const zelk_gemm_matrix block = block_of(*b, p, j, depth, cols);
    info->pack_b(&block, &panel, &one, &offset);
  }

  // The part of the panel that holds some rows, `position` rows behind its start.
  zelk_gemm_matrix part_of_a(int64_t position, int64_t rows) const {
    zelk_gemm_matrix panel = buffers.a_panel;
    panel.rows = depth;
    panel.cols = rows;
    panel.base = panel.address(0, position, &panel);
    return panel;
  }

  void pack_a(int64_t r, int64_t rows, int64_t p, int64_t position) {
    depth = clipped(p, buffers.k_block, a->cols);
    const int64_t offset = p - r;
    zelk_gemm_matrix panel = part_of_a(position, rows);
    const zelk_gemm_matrix block = block_of(*a, r, p, rows, depth);
    info->pack_a(&block, &panel, &problem->alpha, &offset);
  }

  void multiply(int64_t r, int64_t rows, int64_t p, int64_t j, int64_t position) {
    const int64_t offset = 0;
    const zelk_gemm_matrix panel = part_of_a(position, rows);
    const zelk_gemm_matrix block = block_of(*c, r, j, rows, buffers.b_panel.cols);
    info->kernel(&one, &panel, &buffers.b_panel, p == 0 ? &problem->beta : &one, &block, &offset);
  }

  // All columns for a block of rows and depths. Each strip of A is multiplied as soon as it is packed, while it lies in
  // the first cache; later columns find the whole block packed. If there are none, one strip's place is enough.
  void rows_by_strips(int64_t i, int64_t p) {
    const int64_t rows = clipped(i, buffers.m_block, c->rows);
    const bool returns = buffers.n_block < c->cols;
    for (int64_t j = 0; j < c->cols; j += buffers.n_block) {
      pack_b(p, j);
      if (j > 0) {
        multiply(i, rows, p, j, 0);
        continue;
      }
      for (int64_t r = 0; r < rows; r += gemm_tile<T>::rows) {
        const int64_t strip = clipped(r, gemm_tile<T>::rows, rows), position = returns ? r : 0;
        pack_a(i + r, strip, p, position);
        multiply(i + r, strip, p, j, position);
      }
    }
  }

  void run() {
    const int64_t m = c->rows, n = c->cols, k = a->cols;
    const int64_t m_block = buffers.m_block, n_block = buffers.n_block, k_block = buffers.k_block;
    const auto whole_block = [&](int64_t i, int64_t p) { pack_a(i, clipped(i, m_block, m), p, 0); };
    const auto multiply_block = [&](int64_t i, int64_t p, int64_t j) { multiply(i, clipped(i, m_block, m), p, j, 0); };
    switch (info->blk.loop_order) {
    case zelk_gemm_order_kmn:
      for (int64_t p = 0; p < k; p += k_block)
        for (int64_t i = 0; i < m; i += m_block) rows_by_strips(i, p);
      break;
    case zelk_gemm_order_knm:
      for (int64_t p = 0; p < k; p += k_block)
        for (int64_t j = 0; j < n; j += n_block) {
          pack_b(p, j);
          for (int64_t i = 0; i < m; i += m_block) {
            whole_block(i, p);
            multiply_block(i, p, j);
          }
        }
      break;
    case zelk_gemm_order_kmn_whole:
      for (int64_t p = 0; p < k; p += k_block)
        for (int64_t i = 0; i < m; i += m_block) {
          whole_block(i, p);
          for (int64_t j = 0; j < n; j += n_block) {
            pack_b(p, j);
            multiply_block(i, p, j);
          }
        }
      break;
    default:
      for (int64_t i = 0; i < m; i += m_block)
        for (int64_t p = 0; p < k; p += k_block) rows_by_strips(i, p);
    }
  }
};

} // namespace

template <class T> int gemm_driver ZELK_GEMM_DRIVER_ARGS {
  auto &problem = *static_cast<gemm_problem<T> *>(problem_record);
  zelk_gemm_matrix *first = a, *second = b;
  if (problem.type == zelk_gemm_symm || problem.type == zelk_gemm_hemm) {
    // A is the symmetric operand. On the left its packs expect it as if transposed.
    if (problem.side_code != 0) {
      std::swap(first, second);
    } else {
      a->flags |= zelk_gemm_transposed;
      a->address = gemm_address_transposed;
    }
  }
  if (!apply_beta<T>(problem, c, first->cols, info)) return 0;

  product<T> work{info, &problem, first, second, c, {}, 0};
  if (buffers)
    work.buffers = *buffers;
  else
    gemm_initialize_buffers(sizeof(T), first, second, &info->blk, &work.buffers);
  work.buffers.allocate(&work.buffers);
  if (zelk_serv_check_ptr_and_warn(work.buffers.allocation, gemm_problem_of<T>::name)) {
    info->small_path(&problem, a, b, c);
    return 0;
  }
  work.run();
  work.buffers.release(&work.buffers);
  return 0;
}

template <class T> int gemm_driver_v4 ZELK_GEMM_DRIVER_ARGS {
  auto &problem = *static_cast<gemm_problem<T> *>(problem_record);
  // Complex products clear C instead of storing their first block: the two differ in the sign of zeros.
  if (!apply_beta<T>(problem, c, a->cols, info, is_complex<T>)) return 0;
  if (zelk_serv_check_ptr_and_warn(buffers->allocation, gemm_problem_of<T>::name)) {
    info->small_path(&problem, a, b, c);
    return 0;
  }
  const T one = number<T>(1);
  const int64_t offset = 0, m = c->rows, n = c->cols, k = a->cols;
  for (int64_t j = 0; j < n; j += buffers->n_block) {
    const int64_t cols = clipped(j, buffers->n_block, n);
    buffers->b_panel.rows = k;
    buffers->b_panel.cols = cols;
    zelk_gemm_matrix b_panel = buffers->b_panel;
    const zelk_gemm_matrix b_block = block_of(*b, 0, j, k, cols), c_block = block_of(*c, 0, j, m, cols);
    const zelk_gemm_matrix a_panel = block_of(buffers->a_panel, 0, 0, k, m);
    info->pack_b(&b_block, &b_panel, &one, &offset);
    info->kernel(&one, &a_panel, &b_panel, &problem.beta, &c_block, &offset);
  }
  return 0;
}

#define INSTANTIATE(T)                                                                                                 \
  template int gemm_driver<T> ZELK_GEMM_DRIVER_ARGS;                                                                   \
  template int gemm_driver_v4<T> ZELK_GEMM_DRIVER_ARGS;
INSTANTIATE(float)
INSTANTIATE(double)
INSTANTIATE(zelk_complex_float)
INSTANTIATE(zelk_complex_double)

} // namespace zelk

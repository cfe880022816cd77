// The blocked drivers: beta first, then blocks that are packed and multiplied.
#include "blas/gemm/blocks.h"
#include "core/zelk_core.h"

namespace zelk {

// Beta is applied to C before the product, or to one triangle of C if there is an offset. What is left for the first
// block of the depth is to store (0) or to add (1). False when C is complete with that.
template <class T> static bool apply_beta(gemm_problem<T> &problem, zelk_gemm_matrix *c, int64_t depth,
                                          const int64_t *offset, const zelk_gemm_kernel_info *info,
                                          bool clears = false) {
  if (c->rows <= 0 || c->cols <= 0) return false;
  const bool stores = equals(problem.beta, 0), adds = equals(problem.beta, 1);
  const bool ends_here = depth <= 0 || equals(problem.alpha, 0);
  if (!adds && (!stores || clears || ends_here)) {
    if (offset)
      info->tri_beta_scaler(c, &problem.beta, offset);
    else
      info->beta_scaler(c, &problem.beta);
    problem.beta = number<T>(1);
  }
  return !ends_here;
}

// One small block, which the kernel takes whole.
template <class T> static void multiply_block(const gemm_problem<T> &problem, zelk_gemm_matrix a, zelk_gemm_matrix b,
                                              const zelk_gemm_matrix *c, int64_t diagonal,
                                              const zelk_gemm_kernel_info *info) {
  small_panels memory;
  const T one = number<T>(1);
  const int64_t none = 0;
  zelk_gemm_matrix a_panel, b_panel;
  a_panel.base = memory.a;
  b_panel.base = memory.b;
  a.rows = c->rows;
  b.rows = a.cols;
  b.cols = c->cols;
  info->pack_b(&b, &b_panel, &one, &none);
  info->pack_a(&a, &a_panel, &problem.alpha, &none);
  info->kernel(&one, &a_panel, &b_panel, &problem.beta, c, &diagonal);
}

// False when there is no memory: the small path does without.
template <class T> static bool multiply(gemm_problem<T> &problem, const zelk_gemm_matrix *a, const zelk_gemm_matrix *b,
                                        const zelk_gemm_matrix *c, int64_t diagonal, const zelk_gemm_buffers *buffers,
                                        const zelk_gemm_kernel_info *info, const char *name) {
  if (!buffers && small_panels::hold<T>(c->rows, c->cols, a->cols)) {
    multiply_block<T>(problem, *a, *b, c, diagonal, info);
    return true;
  }
  blocked_product<T> work{info, problem.alpha, problem.beta, a, b, c, {}, diagonal};
  if (buffers) {
    work.buffers = *buffers;
  } else {
    zelk_gemm_matrix columns = *b; // the record of an updated triangle has another shape
    columns.cols = c->cols;
    gemm_initialize_buffers(sizeof(T), a, &columns, &info->blk, &work.buffers);
  }
  work.buffers.allocate(&work.buffers);
  if (zelk_serv_check_ptr_and_warn(work.buffers.allocation, name)) return false;
  work.run();
  work.buffers.release(&work.buffers);
  return true;
}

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
  if (apply_beta<T>(problem, c, first->cols, nullptr, info) &&
      !multiply<T>(problem, first, second, c, 0, buffers, info, gemm_problem_of<T>::names[zelk_gemm_gemm]))
    info->small_path(&problem, a, b, c);
  return 0;
}

template <class T> int gemm_triangle_driver ZELK_GEMM_TRIANGLE_DRIVER_ARGS {
  auto &problem = *static_cast<gemm_problem<T> *>(problem_record);
  const bool done = !apply_beta<T>(problem, c, a->cols, offset, info) ||
                    multiply<T>(problem, a, b, c, *offset, buffers, info, info->name);
  return done ? 0 : 2;
}

// ---- the first operand lies packed in the caller's buffers ----

template <class T> static void multiply_packed(const gemm_problem<T> &problem, const zelk_gemm_matrix *a,
                                               const zelk_gemm_matrix *b, const zelk_gemm_matrix *c, int64_t diagonal,
                                               zelk_gemm_buffers *buffers, const zelk_gemm_kernel_info *info) {
  const T one = number<T>(1);
  const int64_t m = c->rows, n = c->cols, k = a->cols;
  for (int64_t j = 0; j < n; j += buffers->n_block) {
    const int64_t cols = clipped(j, buffers->n_block, n), from_diagonal = diagonal - j, offset = -j;
    buffers->b_panel.rows = k;
    buffers->b_panel.cols = cols;
    zelk_gemm_matrix b_panel = buffers->b_panel;
    const zelk_gemm_matrix b_block = block_of(*b, 0, j, k, cols), c_block = block_of(*c, 0, j, m, cols);
    const zelk_gemm_matrix a_panel = block_of(buffers->a_panel, 0, 0, k, m);
    info->pack_b(&b_block, &b_panel, &one, &offset);
    info->kernel(&one, &a_panel, &b_panel, &problem.beta, &c_block, &from_diagonal);
  }
}

template <class T> int gemm_driver_v4 ZELK_GEMM_DRIVER_ARGS {
  auto &problem = *static_cast<gemm_problem<T> *>(problem_record);
  // Complex products clear C instead of storing their first block: the two differ in the sign of zeros.
  if (!apply_beta<T>(problem, c, a->cols, nullptr, info, is_complex<T>)) return 0;
  if (zelk_serv_check_ptr_and_warn(buffers->allocation, gemm_problem_of<T>::names[zelk_gemm_gemm]))
    info->small_path(&problem, a, b, c);
  else
    multiply_packed<T>(problem, a, b, c, 0, buffers, info);
  return 0;
}

// Alpha, too, lies in the packed operand.
template <class T> int gemm_triangle_driver_v4 ZELK_GEMM_TRIANGLE_DRIVER_ARGS {
  auto &problem = *static_cast<gemm_problem<T> *>(problem_record);
  if (!apply_beta<T>(problem, c, a->cols, offset, info)) return 0;
  if (zelk_serv_check_ptr_and_warn(buffers->allocation, info->name)) return 2;
  multiply_packed<T>(problem, a, b, c, *offset, buffers, info);
  return 0;
}

#define INSTANTIATE(T)                                                                                                 \
  template int gemm_driver<T> ZELK_GEMM_DRIVER_ARGS;                                                                   \
  template int gemm_driver_v4<T> ZELK_GEMM_DRIVER_ARGS;                                                                \
  template int gemm_triangle_driver<T> ZELK_GEMM_TRIANGLE_DRIVER_ARGS;                                                 \
  template int gemm_triangle_driver_v4<T> ZELK_GEMM_TRIANGLE_DRIVER_ARGS;
INSTANTIATE(float)
INSTANTIATE(double)
INSTANTIATE(zelk_complex_float)
INSTANTIATE(zelk_complex_double)

} // namespace zelk

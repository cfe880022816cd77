// The framework of packed matrix products: what stands behind the records of zelk_avx2/gemm.h.
#pragma once

#include "blas/gemm/traits.h"
#include "frame/text.h"

namespace zelk {

// x, rounded up to a multiple of `unit`. Small products feel every division.
inline int64_t up_to(int64_t unit, int64_t x) { return unit == 1 ? x : (x + unit - 1) / unit * unit; }

// ---- operands (operand.cpp) ----

void *gemm_address_normal(int64_t i, int64_t j, const zelk_gemm_matrix *matrix);
void *gemm_address_transposed(int64_t i, int64_t j, const zelk_gemm_matrix *matrix);
void *gemm_panel_address(int64_t i, int64_t j, const zelk_gemm_matrix *panel);

// Rows i, i + 1 ... and columns j, j + 1 ... of an operand or a packed panel.
inline zelk_gemm_matrix block_of(const zelk_gemm_matrix &matrix, int64_t i, int64_t j, int64_t rows, int64_t cols) {
  zelk_gemm_matrix block = matrix;
  block.base = matrix.address(i, j, &matrix);
  block.rows = rows;
  block.cols = cols;
  return block;
}

// N 0, T 1, C 2, in either case; -1 for others.
int32_t gemm_transposition_code(char letter);
// op(X) with its shape, as the letter names it.
zelk_gemm_matrix gemm_operand(char letter, int64_t rows, int64_t cols, const void *base, int64_t ld, int64_t elem_size);
template <class T> zelk_gemm_matrix gemm_operand(char letter, int64_t rows, int64_t cols, const T *base, int64_t ld) {
  return gemm_operand(letter, rows, cols, base, ld, sizeof(T));
}
// A call of type GEMM.
template <class T>
gemm_problem<T> gemm_problem_for(const char *transa, const char *transb, const T &alpha, const T &beta);

// ---- register blocks and work panels (info.cpp, buffers.cpp) ----

template <class T> void gemm_init_blk_info(zelk_gemm_blk_info *blk);
template <class T> int gemm_check_blk_info(zelk_gemm_blk_info *blk);
// Completes a record whose register block has to be mr by nr. `elem_size` is that of C. Returns what `check` does.
int gemm_complete_blk_info(zelk_gemm_blk_info *blk, int64_t mr, int64_t nr, int64_t elem_size);
// For a record that has just been initialised.
int gemm_map_thread(const zelk_gemm_thread_mapping *mapping, zelk_gemm_blk_info *blk);

// What the panels serve. A triangular solve cuts its depth at the register blocks of its triangle.
// A triangular product from the left has blocks as deep as B is wide, as long as B isn't wide.
enum class panel_use { product, multiply_from_left, multiply_from_right, solve_from_left, solve_from_right };
void gemm_initialize_buffers(int64_t elem_size, const zelk_gemm_matrix *a, const zelk_gemm_matrix *b,
                             const zelk_gemm_blk_info *blk, zelk_gemm_buffers *buffers,
                             panel_use use = panel_use::product);

// ---- routines of the kernel table ----

// C := beta * C. beta = 0 doesn't read C.
template <class T> void gemm_scale(int64_t m, int64_t n, const T &beta, T *c, int64_t ldc);

template <class T> void gemm_initialize_kernel_info(const gemm_problem<T> *problem, const zelk_gemm_matrix *a,
                                                    const zelk_gemm_matrix *b, const zelk_gemm_blk_info *blk,
                                                    zelk_gemm_kernel_info *info);

#define ZELK_GEMM_DRIVER_ARGS                                                                                          \
  (void *problem_record, zelk_gemm_matrix *a, zelk_gemm_matrix *b, zelk_gemm_matrix *c, zelk_gemm_buffers *buffers,    \
   const zelk_gemm_kernel_info *info)

// Cuts the product into blocks and packs them.
template <class T> int gemm_driver ZELK_GEMM_DRIVER_ARGS;
// The same for a first operand that lies packed in the caller's buffers.
template <class T> int gemm_driver_v4 ZELK_GEMM_DRIVER_ARGS;

#define ZELK_GEMM_TRIANGLE_DRIVER_ARGS                                                                                 \
  (void *problem_record, zelk_gemm_matrix *a, zelk_gemm_matrix *b, zelk_gemm_matrix *c, const int64_t *offset,         \
   zelk_gemm_buffers *buffers, const zelk_gemm_kernel_info *info)

// The same two for one triangle of C. They return 2 when there is no memory: the problem's beta is
// what is still to be applied then.
template <class T> int gemm_triangle_driver ZELK_GEMM_TRIANGLE_DRIVER_ARGS;
template <class T> int gemm_triangle_driver_v4 ZELK_GEMM_TRIANGLE_DRIVER_ARGS;

// For products that may be too small or too thin to pay for packing.
template <class T> int gemm_direct_driver ZELK_GEMM_DRIVER_ARGS;
// Computes the whole product on the unpacked operands, without memory of its own.
template <class T> void gemm_small_dispatch(void *problem_record, const zelk_gemm_matrix *a, const zelk_gemm_matrix *b,
                                            const zelk_gemm_matrix *c);

// ---- what other types than plain products put into the table ----

// The pack of a symmetric or Hermitian first operand (symmetric.cpp).
template <class T>
void gemm_use_symmetric_pack(const gemm_problem<T> &problem, const zelk_gemm_matrix &a, zelk_gemm_kernel_info *info);
// Scaler, kernel and driver for one triangle of C (triangle.cpp).
template <class T>
void gemm_use_triangle(const gemm_problem<T> &problem, bool reproducible, zelk_gemm_kernel_info *info);
// Pack, hook, diagonal kernel and driver for a triangular first operand (triangular/driver.cpp).
template <class T> void gemm_use_triangular_operand(const gemm_problem<T> &problem, const zelk_gemm_matrix &a,
                                                    bool reproducible, zelk_gemm_kernel_info *info);

} // namespace zelk

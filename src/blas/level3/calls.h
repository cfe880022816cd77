// How level-3 entries describe their calls to the framework of packed products.
#pragma once

#include "blas/gemm/framework.h"
#include "zelk_avx2/level3.h"

namespace zelk {

// The place of an argument among the letters of its kind, -1 for others.
inline int32_t letter_code(const char *argument, const char *letters) {
  for (int32_t i = 0; letters[i]; ++i) {
    if (is_letter(argument, letters[i])) return i;
  }
  return -1;
}

// A call without operation letters.
template <class T> gemm_problem<T> level3_problem(zelk_gemm_type type, const T &alpha, const T &beta) {
  gemm_problem<T> problem = {};
  problem.alpha = alpha;
  problem.beta = beta;
  problem.side_code = problem.uplo_code = problem.diag_code = 2;
  problem.transa_code = problem.transb_code = 3;
  problem.type = type;
  return problem;
}

// One triangle of C += alpha * op(A) * op(B) behind C := beta * C, which the problem's beta then says is done.
struct triangle_operands {
  zelk_gemm_matrix a, b, c;
};
// False without memory: the small path is left to do, with the problem's beta.
template <class T>
[[nodiscard]] bool update_triangle(gemm_problem<T> &problem, triangle_operands &x, zelk_gemm_kernel_info &info) {
  gemm_init_blk_info<T>(&info.blk);
  gemm_initialize_kernel_info<T>(&problem, &x.a, &x.b, &info.blk, &info);
  const int64_t offset = 0;
  return info.tri_driver(&problem, &x.a, &x.b, &x.c, &offset, nullptr, &info) != 2;
}

} // namespace zelk

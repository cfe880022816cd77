// Calls of all types through the kernel table, as their entries make them.
#pragma once

#include "blas/gemm/framework.h"
#include "tests/blas/gemm/gemm_tests.h"

namespace zelk::test {

struct call_letters {
  char side = 0, uplo = 0, diag = 0, transa = 'N', transb = 'N';
};

template <class T> struct table_call {
  call_letters letters;
  gemm_problem<T> problem;
  zelk_gemm_matrix a, b, c;
  zelk_gemm_kernel_info info;

  // The first operand's triangle, or C's where there is no side.
  table_call(zelk_gemm_type type, call_letters x, T alpha, T beta, zelk_gemm_matrix a, zelk_gemm_matrix b,
             zelk_gemm_matrix c)
      : letters(x), problem(gemm_problem_for<T>(&letters.transa, &letters.transb, alpha, beta)), a(a), b(b), c(c) {
    problem.type = type;
    problem.side = &letters.side;
    problem.uplo = &letters.uplo;
    problem.diag = &letters.diag;
    if (x.side) problem.side_code = x.side == 'R';
    if (x.uplo) problem.uplo_code = x.uplo == 'L';
    if (x.diag) problem.diag_code = x.diag == 'N';
    const int32_t triangle = x.uplo == 'U' ? zelk_gemm_upper : x.uplo == 'L' ? zelk_gemm_lower : 0;
    const int32_t diagonal = x.diag == 'U' ? zelk_gemm_unit : x.diag == 'N' ? zelk_gemm_non_unit : 0;
    (x.side ? this->a : this->c).flags |= triangle | diagonal;
    gemm_init_blk_info<T>(&info.blk);
    gemm_initialize_kernel_info<T>(&problem, &this->a, &this->b, &info.blk, &info);
  }

  int run(zelk_gemm_buffers *buffers = nullptr) {
    const int64_t offset = 0;
    if (info.tri_driver) {
      const int status = info.tri_driver(&problem, &a, &b, &c, &offset, buffers, &info);
      if (status == 2) info.small_path(&problem, &a, &b, &c);
      return status;
    }
    return info.driver(&problem, &a, &b, c.base ? &c : nullptr, buffers, &info);
  }
};

// Runs a call on work panels of the test's own, for one strip of columns and `strips` strips of rows.
template <class T> void run_on_small_blocks(table_call<T> &call, panel_use use, int strips) {
  const bool from_right = use == panel_use::multiply_from_right || use == panel_use::solve_from_right;
  zelk_gemm_buffers x;
  gemm_initialize_buffers(sizeof(T), from_right ? &call.b : &call.a, from_right ? &call.a : &call.b, &call.info.blk, &x,
                          use);
  x.m_block = strips * gemm_tile<T>::rows;
  x.n_block = gemm_tile<T>::cols;
  call.run(&x);
}

} // namespace zelk::test

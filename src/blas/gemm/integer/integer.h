// What the files of integer products share, and what the two families differ in.
#pragma once

#include "blas/gemm/framework.h"
#include "blas/gemm/integer/rounding.h"
#include "zelk_avx2/gemm_integer.h"

namespace zelk {

struct s16s16s32 {
  using a = int16_t;
  using b = int16_t;
  using offset = int16_t;
  static constexpr const char *name = "GEMM_S16S16S32";
  static constexpr auto initialize_buffers = zelk_blas_avx2_gemm_s16s16s32_initialize_buffers;
  static constexpr auto initialize_kernel_info = zelk_blas_avx2_gemm_s16s16s32_initialize_kernel_info;
};
struct s8u8s32 {
  using a = int8_t;
  using b = uint8_t;
  using offset = int8_t;
  static constexpr const char *name = "GEMM_S8U8S32";
  static constexpr auto initialize_buffers = zelk_blas_avx2_gemm_s8u8s32_initialize_buffers;
  static constexpr auto initialize_kernel_info = zelk_blas_avx2_gemm_s8u8s32_initialize_kernel_info;
};

// The offsets of C, or of a block whose first one they begin with.
struct result_offset {
  const int32_t *first;
  int32_t code; // zelk_gemm_offset_code; any other value is none

  // Those of some rows in column j.
  ZELK_INLINE four_words at(int64_t i, int64_t j, int64_t count) const {
    switch (code) {
    case zelk_gemm_offset_fixed:
      return four_words{} + load<int32_t>(first);
    case zelk_gemm_offset_by_column:
      return four_words{} + load<int32_t>(first + j);
    case zelk_gemm_offset_by_row:
      return load_some(first + i, count);
    default:
      return four_words{};
    }
  }
};

void integer_init_blk_info(zelk_gemm_blk_info *blk);

#define ZELK_GEMM_INTEGER_DRIVER_ARGS                                                                                  \
  (const zelk_gemm_integer_problem *problem, const zelk_gemm_integer_matrix *a, const zelk_gemm_integer_matrix *b,     \
   const zelk_gemm_integer_matrix *c, zelk_gemm_integer_buffers *buffers, const zelk_gemm_integer_kernel_info *info)

// Cuts the product into blocks and packs them (driver.cpp).
template <class Type> int64_t integer_driver ZELK_GEMM_INTEGER_DRIVER_ARGS;
// The same for a first operand that lies packed in the caller's buffers.
template <class Type> int64_t integer_driver_v4 ZELK_GEMM_INTEGER_DRIVER_ARGS;
// Without memory (small.cpp).
template <class Type> void integer_small(const zelk_gemm_integer_problem *problem, const zelk_gemm_integer_matrix *a,
                                         const zelk_gemm_integer_matrix *b, const zelk_gemm_integer_matrix *c);

// C := beta * C, the product in single precision, and its offset (merge.cpp).
void integer_scale(const zelk_gemm_integer_matrix *c, const float *beta, int32_t offset_code);
// C := alpha * product + beta * C, and its offset.
void integer_merge(const zelk_gemm_matrix &c, float alpha, float beta, const int32_t *product, int64_t ld,
                   const result_offset &offset);

} // namespace zelk

// Updates of one triangle of C: rank-k updates and their kin. Element (i, j) of a block belongs to the upper triangle
// when i + offset <= j, to the lower one when i + offset >= j.
#include <algorithm>

#include "blas/gemm/framework.h"
#include "blas/gemm/kernel.h"

namespace zelk {

namespace {

struct range {
  int64_t from, to;
};

// The rows of a column that belong to the triangle. `diagonal` is the row of the diagonal and may lie outside.
template <bool upper> range rows_of_triangle(int64_t diagonal, int64_t m) {
  if (upper) return {0, std::clamp<int64_t>(diagonal + 1, 0, m)};
  return {std::clamp<int64_t>(diagonal, 0, m), m};
}

template <class T> void clear_imaginary(T *x) {
  if constexpr (is_complex<T>) store(&x->im, real_of<T>(0));
}

} // namespace

// Hermitian matrices have a real beta and a real diagonal.
template <class T, bool upper, bool hermitian>
static void scale_triangle(const zelk_gemm_matrix *block, const T &beta, int64_t offset) {
  const int64_t m = block->rows;
  for (int64_t j = 0; j < block->cols; ++j) {
    const int64_t diagonal = j - offset;
    const range rows = rows_of_triangle<upper>(diagonal, m);
    T *column = static_cast<T *>(block->base) + j * block->ld, *first = column + rows.from;
    const int64_t count = rows.to - rows.from;
    if constexpr (hermitian) {
      gemm_scale(2 * count, 1, beta.re, reinterpret_cast<real_of<T> *>(first), block->ld);
      if (diagonal >= 0 && diagonal < m) clear_imaginary(column + diagonal);
    } else {
      gemm_scale(count, 1, beta, first, block->ld);
    }
  }
}

template <class T, bool hermitian>
static void kinfo_scale_triangle(const zelk_gemm_matrix *c, const void *beta, const int64_t *offset) {
  const auto scale =
      c->flags & zelk_gemm_upper ? scale_triangle<T, true, hermitian> : scale_triangle<T, false, hermitian>;
  scale(c, *static_cast<const T *>(beta), *offset);
}

// Strips of rows meet the diagonal in a few columns. Their product goes to a tile aside, and the triangle's part of it
// to C, so that every element has the bits of the whole product.
template <class T, bool upper, bool hermitian, term_order order>
static void kinfo_update_triangle(const void *, const zelk_gemm_matrix *a, const zelk_gemm_matrix *b, const void *beta,
                                  const zelk_gemm_matrix *block, const int64_t *offset) {
  constexpr int mr = gemm_tile<T>::rows, nr = gemm_tile<T>::cols;
  const int64_t n = block->cols, k = a->rows, ldc = block->ld;
  const bool adds = !equals(*static_cast<const T *>(beta), 0);
  const T *a_panel = static_cast<const T *>(a->base), *b_panel = static_cast<const T *>(b->base);
  T aside[mr * (mr + 2 * nr)];

  for_strips<mr>(block->rows, [&](int64_t i, auto rows) {
    const int64_t at = *offset + i; // the column where the strip's first row meets the diagonal
    const int64_t first = std::min(std::max<int64_t>(at, 0) / nr * nr, n);
    const int64_t last = std::min(up_to(nr, std::max<int64_t>(at + rows, 0)), n);
    T *c = static_cast<T *>(block->base) + i;
    const T *strip = a_panel + i * k;
    const int64_t from = upper ? last : 0, to = upper ? n : first;
    if (to > from) gemm_kernel<T>(rows, to - from, k, strip, b_panel + from * k, c + from * ldc, ldc, adds, order);
    if (last > first) gemm_kernel<T>(rows, last - first, k, strip, b_panel + first * k, aside, rows, false, order);
    for (int64_t j = first; j < last; ++j) {
      const int64_t diagonal = j - at;
      const range part = rows_of_triangle<upper>(diagonal, rows);
      const T *source = aside + (j - first) * rows;
      T *column = c + j * ldc;
      each_register<T>(
          part.from, part.to, [&]<class V>(V, int64_t r) __attribute__((always_inline)) {
            const V product = load<V>(source + r);
            store(column + r, adds ? load<V>(column + r) + product : product);
          });
      if (hermitian && diagonal >= 0 && diagonal < rows) clear_imaginary(column + diagonal);
    }
  });
}

template <class T>
void gemm_use_triangle(const gemm_problem<T> &problem, bool reproducible, zelk_gemm_kernel_info *info) {
  const auto fill = [&]<bool hermitian>(std::bool_constant<hermitian>) {
    constexpr auto quick = term_order::quick, strict = term_order::strict;
    static constexpr zelk_gemm_multiplier *kernels[2][2] = {
        {kinfo_update_triangle<T, true, hermitian, quick>, kinfo_update_triangle<T, true, hermitian, strict>},
        {kinfo_update_triangle<T, false, hermitian, quick>, kinfo_update_triangle<T, false, hermitian, strict>}};
    info->kernel = kernels[problem.uplo_code != 0][reproducible];
    info->tri_beta_scaler = kinfo_scale_triangle<T, hermitian>;
  };
  if (is_complex<T> && (problem.type == zelk_gemm_herk || problem.type == zelk_gemm_her2k))
    fill(std::bool_constant<is_complex<T>>{});
  else
    fill(std::false_type{});
  info->tri_driver = info->blk.variant == 4 ? gemm_triangle_driver_v4<T> : gemm_triangle_driver<T>;
}

template void gemm_use_triangle<float>(const gemm_problem<float> &, bool, zelk_gemm_kernel_info *);
template void gemm_use_triangle<double>(const gemm_problem<double> &, bool, zelk_gemm_kernel_info *);
template void gemm_use_triangle<zelk_complex_float>(const gemm_problem<zelk_complex_float> &, bool,
                                                    zelk_gemm_kernel_info *);
template void gemm_use_triangle<zelk_complex_double>(const gemm_problem<zelk_complex_double> &, bool,
                                                     zelk_gemm_kernel_info *);

} // namespace zelk

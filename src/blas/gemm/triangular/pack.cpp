// Packing of triangles, and what is done to their packed diagonal.
#include <algorithm>

#include "blas/gemm/pack.h"
#include "blas/gemm/triangular/triangular.h"
#include "rounding/quotients.h"

namespace zelk {

// Packs the triangle of a diagonal block into strips and then alters the packed diagonal. The
// packer copies just the depths that a strip's triangle reaches, but keeps each element where a
// full panel would have it, so that kernels can index by depth; the rest of the panel stays
// unwritten. Afterwards a hook from unit_hook or invert_hook may replace the diagonal in the
// panel, leaving A itself alone. Both halves rely on the same offset, the depth at which the
// block's first row or column meets the diagonal.
template <class T, triangular_case which> static void
kinfo_pack_triangle(const zelk_gemm_matrix *block, zelk_gemm_matrix *panel, const void *scale, const int64_t *offset) {
  constexpr int unit = which.left ? gemm_tile<T>::rows : gemm_tile<T>::cols;
  panel->rows = which.left ? block->cols : block->rows;
  panel->cols = which.left ? block->rows : block->cols;
  const int64_t depth = panel->rows, ld = block->ld;
  const bool transposed = !(block->flags & zelk_gemm_plain), conjugates = block->flags & zelk_gemm_conjugated;
  const auto pack =
      which.left == transposed ? gemm_pack<T, lie::a_column_apart, unit> : gemm_pack<T, lie::side_by_side, unit>;
  const int64_t along = which.left == transposed ? ld : 1, deeper = which.left == transposed ? 1 : ld;

  for_strips<unit>(panel->cols, [&](int64_t start, auto width) {
    const int64_t diagonal = start + *offset;
    // The whole square at the diagonal is copied, both its halves. With depth 10, start 4, width 4
    // and offset 0, the depths are 4 to 9 if the diagonal comes first, else 0 to 7.
    const int64_t from = which.diagonal_first() ? std::clamp<int64_t>(diagonal, 0, depth) : 0;
    const int64_t until = which.diagonal_first() ? depth : std::clamp<int64_t>(diagonal + width, 0, depth);
    if (from >= until) return;
    pack(until - from, width, static_cast<const T *>(block->base) + start * along + from * deeper, ld,
         *static_cast<const T *>(scale), conjugates, static_cast<T *>(panel->base) + start * depth + from * width);
  });
}

template <class T> zelk_gemm_packer *triangular_packer(triangular_case which) {
  return for_case(which, [](auto constant) -> zelk_gemm_packer * { return kinfo_pack_triangle<T, constant.value>; });
}

// ---- the diagonal ----

// -1 / x. The rule is the element type's own.
static double negative_reciprocal(double x) { return -1 / x; }
static float negative_reciprocal(float x) { return -1 / x; }
// Negating x before the reciprocal gives the same as -1 / x.
static zelk_complex_float negative_reciprocal(zelk_complex_float x) { return reciprocal_in_double({-x.re, -x.im}); }
static zelk_complex_double negative_reciprocal(zelk_complex_double x) {
  return smith_reciprocal<zelk_complex_double>({-x.re, -x.im});
}

template <class T, int unit, bool inverts> static void change_diagonal(zelk_gemm_matrix *panel, int64_t offset) {
  const int64_t depth = panel->rows;
  for_strips<unit>(panel->cols, [&](int64_t start, auto width) {
    T *strip = static_cast<T *>(panel->base) + start * depth;
    for (int i = 0; i < width; ++i) {
      const int64_t p = start + i + offset;
      if (p < 0 || p >= depth) continue;
      // Strides go by the strip's real width, as the last strips can be narrower than unit. A
      // solve has packed the diagonal negated, so 4 stands here as -4 and becomes 0.25, a plain
      // factor for the kernel.
      T &x = strip[p * width + i];
      x = inverts ? negative_reciprocal(x) : number<T>(1);
    }
  });
}

template <class T> diagonal_hook *unit_hook(bool left) {
  return left ? change_diagonal<T, gemm_tile<T>::rows, false> : change_diagonal<T, gemm_tile<T>::cols, false>;
}
template <class T> diagonal_hook *invert_hook(bool left) {
  return left ? change_diagonal<T, gemm_tile<T>::rows, true> : change_diagonal<T, gemm_tile<T>::cols, true>;
}

#define INSTANTIATE(T)                                                                                                 \
  template zelk_gemm_packer *triangular_packer<T>(triangular_case);                                                    \
  template diagonal_hook *unit_hook<T>(bool);                                                                          \
  template diagonal_hook *invert_hook<T>(bool);
INSTANTIATE(float)
INSTANTIATE(double)
INSTANTIATE(zelk_complex_float)
INSTANTIATE(zelk_complex_double)

} // namespace zelk

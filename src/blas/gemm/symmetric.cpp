// Packs of symmetric and Hermitian operands, of which one triangle is stored: the panels are those of the whole matrix.
#include <algorithm>

#include "blas/gemm/framework.h"
#include "blas/gemm/pack.h"

namespace zelk {

// Packed index x (a row on the left, a column on the right) and depth p lie in the matrix at (x, p), where a strip's
// elements are side by side, or at (p, x), where they are a column apart. Only one of the two places is stored. x is on
// the diagonal at depth x - offset.
template <class T, bool left, bool upper, bool hermitian>
static void kinfo_pack_symmetric(const zelk_gemm_matrix *block, zelk_gemm_matrix *panel, const void *scale_of_all,
                                 const int64_t *diagonal) {
  constexpr int unit = left ? gemm_tile<T>::rows : gemm_tile<T>::cols;
  panel->rows = left ? block->cols : block->rows;
  panel->cols = left ? block->rows : block->cols;
  const int64_t depth = panel->rows, ld = block->ld, offset = diagonal ? *diagonal : 0;
  const T *apart = static_cast<const T *>(block->base), *beside = apart + offset * (ld - 1);
  const T &scale = *static_cast<const T *>(scale_of_all);

  for_strips<unit>(panel->cols, [&](int64_t start, auto width) {
    T *to = static_cast<T *>(panel->base) + start * depth;
    const auto pack = [&](int64_t from, int64_t until, bool from_apart) {
      const bool conjugates = hermitian && from_apart == left;
      if (from >= until) return;
      if (from_apart)
        gemm_pack<T, lie::a_column_apart, unit>(until - from, width, apart + from + start * ld, ld, scale, conjugates,
                                                to + from * width);
      else
        gemm_pack<T, lie::side_by_side, unit>(until - from, width, beside + start + from * ld, ld, scale, conjugates,
                                              to + from * width);
    };
    // The strip crosses the diagonal from `first` to `last`.
    const int64_t first = std::clamp<int64_t>(start - offset, 0, depth);
    const int64_t last = std::clamp<int64_t>(start + width - offset, 0, depth);
    pack(0, first, upper);
    pack(last, depth, !upper);
    if (first == last) return;
    T crossing[width * width];
    for (int64_t p = first; p < last; ++p) {
      for (int64_t x = start; x < start + width; ++x) {
        const int64_t beyond = x - offset - p; // the diagonal
        const bool from_apart = upper ? beyond > 0 : beyond < 0;
        T value = load<T>(from_apart ? apart + p + x * ld : beside + x + p * ld);
        if constexpr (hermitian) {
          if (beyond == 0)
            value.im = 0;
          else if (from_apart == left)
            value.im = -value.im;
        }
        crossing[(p - first) * width + x - start] = value;
      }
    }
    gemm_pack<T, lie::side_by_side, unit>(last - first, width, crossing, width, scale, false, to + first * width);
  });
}

template <class T>
void gemm_use_symmetric_pack(const gemm_problem<T> &problem, const zelk_gemm_matrix &a, zelk_gemm_kernel_info *info) {
  constexpr bool may = is_complex<T>;
  static constexpr zelk_gemm_packer *packs[2][2][2] = {
      {{kinfo_pack_symmetric<T, false, false, false>, kinfo_pack_symmetric<T, false, false, may>},
       {kinfo_pack_symmetric<T, false, true, false>, kinfo_pack_symmetric<T, false, true, may>}},
      {{kinfo_pack_symmetric<T, true, false, false>, kinfo_pack_symmetric<T, true, false, may>},
       {kinfo_pack_symmetric<T, true, true, false>, kinfo_pack_symmetric<T, true, true, may>}}};
  const bool left = problem.side_code == 0;
  const auto pack = packs[left][(a.flags & zelk_gemm_upper) != 0][problem.type == zelk_gemm_hemm];
  (left ? info->pack_a : info->pack_b) = pack;
}

template void gemm_use_symmetric_pack<float>(const gemm_problem<float> &, const zelk_gemm_matrix &,
                                             zelk_gemm_kernel_info *);
template void gemm_use_symmetric_pack<double>(const gemm_problem<double> &, const zelk_gemm_matrix &,
                                              zelk_gemm_kernel_info *);
template void gemm_use_symmetric_pack<zelk_complex_float>(const gemm_problem<zelk_complex_float> &,
                                                          const zelk_gemm_matrix &, zelk_gemm_kernel_info *);
template void gemm_use_symmetric_pack<zelk_complex_double>(const gemm_problem<zelk_complex_double> &,
                                                           const zelk_gemm_matrix &, zelk_gemm_kernel_info *);

} // namespace zelk

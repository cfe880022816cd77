// The kernel table of each element type, and its register blocks.
#include "blas/gemm/framework.h"
#include "blas/gemm/kernel.h"
#include "blas/gemm/pack.h"
#include "core/zelk_core.h"

namespace zelk {

// ---- register blocks ----

template <class T> void gemm_init_blk_info(zelk_gemm_blk_info *blk) {
  // 0 stands for "not chosen". The check replaces it with a default in all of these but
  // `pack_api`, and keeps what a caller has set in between.
  blk->partition = blk->variant = blk->loop_order = blk->pack_api = 0;
  blk->vnni = 0;
  blk->mr = gemm_tile<T>::rows;
  blk->nr = gemm_tile<T>::cols;
  blk->kr = 1;
  // Elements in 32 bytes: 8 floats, 4 doubles or single complex numbers, 2 double complex numbers.
  blk->vector_width = 32 / sizeof(T);
  blk->check = gemm_check_blk_info<T>;
}

int gemm_complete_blk_info(zelk_gemm_blk_info *blk, int64_t mr, int64_t nr, int64_t elem_size) {
  // Has to be read before the next lines overwrite the sizes. The result tells the caller whether
  // the record already had the right register block; it is corrected either way.
  const bool was_right = blk->mr == mr && blk->nr == nr && blk->kr == 1;
  blk->mr = mr;
  blk->nr = nr;
  blk->kr = 1;
  // The next power of two: 6 becomes 8, 4 stays 4.
  blk->mr_padded = std::bit_ceil(uint64_t(mr));
  // Counted in elements, not bytes: 16 for float, 8 for double, 4 for double complex.
  blk->a_align = blk->b_align = 64 / elem_size;
  // Variant 16 overrides the partition that the caller chose, while the lines below only fill in
  // zeros.
  if (blk->variant == 16) blk->partition = 4;
  if (blk->partition == 0) blk->partition = 2;
  if (blk->variant == 0) blk->variant = 2;
  if (blk->loop_order == 0) blk->loop_order = zelk_gemm_order_mkn;
  return was_right;
}

// Variant 16 has a register block of its own. A record fresh from `gemm_init_blk_info` holds the
// ordinary one, so this returns 0 for variant 16 wherever the two differ.
template <class T> int gemm_check_blk_info(zelk_gemm_blk_info *blk) {
  using tile = gemm_tile<T>;
  return blk->variant == 16 ? gemm_complete_blk_info(blk, tile::direct_rows, tile::direct_cols, sizeof(T))
                            : gemm_complete_blk_info(blk, tile::rows, tile::cols, sizeof(T));
}

int gemm_map_thread(const zelk_gemm_thread_mapping *mapping, zelk_gemm_blk_info *blk) {
  // Indexed by the kernel number of the mapping: 1 gives variant 4, a first operand packed by the
  // caller, and 5 gives 16. The zeros at 2 and 4 become 2 in the check, and so does a number past
  // the end, which leaves the initialised 0 alone.
  constexpr int32_t variants[] = {2, 4, 0, 32, 0, 16};
  if (mapping->kernel < sizeof variants / sizeof *variants) blk->variant = variants[mapping->kernel];
  return blk->check(blk);
}

// ---- routines behind the slots ----

template <class T> static void kinfo_mscale(const zelk_gemm_matrix *c, const void *beta) {
  gemm_scale(c->rows, c->cols, *static_cast<const T *>(beta), static_cast<T *>(c->base), c->ld);
}

// The panel is turned: its rows are the depth and its columns the rows of the product, so a 100 by
// 30 block gives a panel of 30 rows and 100 columns. The drivers and the kernel rely on that
// shape. `scale` is where alpha enters the product.
template <class T, lie how, bool conjugates>
static void kinfo_pack_a(const zelk_gemm_matrix *block, zelk_gemm_matrix *panel, const void *scale, const int64_t *) {
  panel->rows = block->cols;
  panel->cols = block->rows;
  gemm_pack<T, how, gemm_tile<T>::rows>(panel->rows, panel->cols, static_cast<const T *>(block->base), block->ld,
                                        *static_cast<const T *>(scale), conjugates, static_cast<T *>(panel->base));
}

// B keeps its shape, since its rows are the depth already. The drivers pass 1 as `scale` here, or
// alpha would count twice.
template <class T, lie how, bool conjugates>
static void kinfo_pack_b(const zelk_gemm_matrix *block, zelk_gemm_matrix *panel, const void *scale, const int64_t *) {
  panel->rows = block->rows;
  panel->cols = block->cols;
  gemm_pack<T, how, gemm_tile<T>::cols>(panel->rows, panel->cols, static_cast<const T *>(block->base), block->ld,
                                        *static_cast<const T *>(scale), conjugates, static_cast<T *>(panel->base));
}

template <class T, term_order order> static void kinfo_kernel(const void *, const zelk_gemm_matrix *a,
                                                              const zelk_gemm_matrix *b, const void *beta,
                                                              const zelk_gemm_matrix *c, const int64_t *) {
  // Beta only chooses between storing and adding. A value other than 0 adds to C as it is, so the
  // driver must have scaled C before and left 0 or 1. Alpha is ignored, as it lies in the packed
  // A.
  const bool adds = !equals(*static_cast<const T *>(beta), 0);
  gemm_kernel(c->rows, c->cols, a->rows, static_cast<const T *>(a->base), static_cast<const T *>(b->base),
              static_cast<T *>(c->base), c->ld, adds, order);
}

// ---- the table ----

template <class T> void gemm_initialize_kernel_info(const gemm_problem<T> *problem, const zelk_gemm_matrix *a,
                                                    const zelk_gemm_matrix *b, const zelk_gemm_blk_info *blk,
                                                    zelk_gemm_kernel_info *info) {
  // Transposed counts before conjugated; real elements have no conjugates.
  constexpr auto form = [](const zelk_gemm_matrix *x) {
    // The result is an index into the two tables below: 0 as it lies, 1 transposed, 2 conjugated.
    // For real elements a conjugated operand gets 1 as well.
    if (x->flags & zelk_gemm_transposed) return 1;
    return x->flags & zelk_gemm_conjugated ? 1 + is_complex<T> : 0;
  };
  // The pack sees A by depth, so a plain A has the elements of one step side by side in a column,
  // and a transposed A has them a column apart. For B it is the other way round, hence the
  // opposite order in the second table.
  constexpr zelk_gemm_packer *a_packs[] = {kinfo_pack_a<T, lie::side_by_side, false>,
                                           kinfo_pack_a<T, lie::a_column_apart, false>,
                                           kinfo_pack_a<T, lie::a_column_apart, is_complex<T>>};
  constexpr zelk_gemm_packer *b_packs[] = {kinfo_pack_b<T, lie::a_column_apart, false>,
                                           kinfo_pack_b<T, lie::side_by_side, false>,
                                           kinfo_pack_b<T, lie::side_by_side, is_complex<T>>};

  const bool reproducible = zelk_serv_cbwr_get(-1) & 0x10000;
  // The entries pass the block of `info` itself, which needs no copy. Another caller's record is
  // copied first, so the check completes the copy and leaves the original as it was.
  if (blk != &info->blk) info->blk = *blk;
  info->blk.check(&info->blk);
  info->small_m = gemm_problem_of<T>::small_m;
  info->small_n = gemm_tile<T>::cols;
  info->small_k = 4;
  // Read after the check, which may just have turned variant 0 into 2.
  const int32_t type = problem->type, variant = info->blk.variant;
  // The range test guards the index. A null name also marks a type that gets no special treatment:
  // the tests below then take it as a plain product.
  info->name = type >= zelk_gemm_gemm && type <= zelk_gemm_gemmt ? gemm_problem_of<T>::names[type] : nullptr;
  info->beta_scaler = kinfo_mscale<T>;
  // Beside a symmetric or triangular operand the other one is never transposed.
  const bool plain = info->name && (type == zelk_gemm_symm || type == zelk_gemm_hemm || type == zelk_gemm_trmm ||
                                    type == zelk_gemm_trsm);
  info->pack_a = a_packs[plain ? 0 : form(a)];
  info->pack_b = b_packs[plain ? 0 : form(b)];
  info->kernel = reproducible ? kinfo_kernel<T, term_order::strict> : kinfo_kernel<T, term_order::quick>;
  info->driver = variant == 4 ? gemm_driver_v4<T> : gemm_driver<T>;
  // The caller's record may be uninitialised, so slots that a type doesn't use are set to null
  // here.
  info->diag_hook = nullptr;
  info->diag_kernel = nullptr;
  info->tri_beta_scaler = nullptr;
  info->tri_driver = nullptr;
  info->small_path = gemm_small_dispatch<T>;

  // Comes last because these calls replace slots that were filled above with the defaults of a
  // plain product.
  switch (info->name ? type : -1) {
  case zelk_gemm_symm:
  case zelk_gemm_hemm:
    gemm_use_symmetric_pack<T>(*problem, *a, info);
    break;
  case zelk_gemm_syrk:
  case zelk_gemm_herk:
  case zelk_gemm_syr2k:
  case zelk_gemm_her2k:
  case zelk_gemm_gemmt:
    gemm_use_triangle<T>(*problem, reproducible, info);
    break;
  case zelk_gemm_trmm:
  case zelk_gemm_trsm:
    gemm_use_triangular_operand<T>(*problem, *a, reproducible, info);
    break;
  case zelk_gemm_gemm:
    if constexpr (!is_complex<T>) {
      // This driver works on the operands as they lie, so there is nothing to pack and both slots
      // are null.
      if (variant == 16) {
        info->driver = gemm_direct_driver<T>;
        info->pack_a = info->pack_b = nullptr;
      }
    }
    break;
  default: // real matrices take Hermitian types as plain products
    break;
  }
}

#define INSTANTIATE(T)                                                                                                 \
  template void gemm_init_blk_info<T>(zelk_gemm_blk_info *);                                                           \
  template void gemm_initialize_kernel_info<T>(const gemm_problem<T> *, const zelk_gemm_matrix *,                      \
                                               const zelk_gemm_matrix *, const zelk_gemm_blk_info *,                   \
                                               zelk_gemm_kernel_info *);
INSTANTIATE(float)
INSTANTIATE(double)
INSTANTIATE(zelk_complex_float)
INSTANTIATE(zelk_complex_double)

} // namespace zelk

// The mapping initialises the record first, because `gemm_map_thread` may leave the variant
// untouched and the check reads the fields to see which are still 0.
#define TABLE(letter, T)                                                                                               \
  void zelk_blas_avx2_##letter##gemm_initialize_kernel_info ZELK_GEMM_INFO_ARGS(zelk_gemm_problem_##letter) {          \
    (void)c;                                                                                                           \
    zelk::gemm_initialize_kernel_info<T>(problem, a, b, blk, info);                                                    \
  }                                                                                                                    \
  int zelk_blas_avx2_##letter##gemm_map_thread_to_kernel ZELK_GEMM_MAPPING_ARGS {                                      \
    zelk::gemm_init_blk_info<T>(blk);                                                                                  \
    return zelk::gemm_map_thread(mapping, blk);                                                                        \
  }                                                                                                                    \
  int zelk_blas_avx2_##letter##gemm_api_support() { return 4; }
TABLE(s, float)
TABLE(d, double)
TABLE(c, zelk_complex_float)
TABLE(z, zelk_complex_double)

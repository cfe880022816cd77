// The kernel tables of the integer products, and the routines behind their slots.
#include <algorithm>

#include "blas/gemm/integer/integer.h"
#include "blas/gemm/integer/kernel.h"
#include "blas/gemm/integer/pack.h"
#include "core/zelk_core.h"

namespace zelk {

// ---- register blocks ----

static int check_blk_info(zelk_gemm_blk_info *blk) {
  // Variant 16 gets strips of 16 rows and 6 columns even with VNNI. Otherwise a strip has 24 rows
  // with VNNI and 16 without, and 4 columns.
  const bool other = blk->variant == 16;
  return gemm_complete_blk_info(blk, blk->vnni && !other ? integer_strip_vnni : integer_strip, other ? 6 : integer_cols,
                                sizeof(int32_t));
}

// The block isn't complete after this. It only gets its starting values and the function that
// completes it, which initialize_kernel_info() calls through `check`. `mr` follows from `vnni`, so
// a change of one needs a change of the other.
void integer_init_blk_info(zelk_gemm_blk_info *blk) {
  *blk = {};
  blk->vnni = zelk_serv_cpuhasavxvnni() != 0;
  blk->mr = blk->vnni ? integer_strip_vnni : integer_strip;
  blk->nr = integer_cols;
  blk->kr = 1;
  blk->vector_width = 16;
  blk->check = check_blk_info;
}

// ---- packs ----

template <class T, class Offset, lie how, int unit> static void pack(const zelk_gemm_matrix &block,
                                                                     zelk_gemm_integer_matrix *panel, int64_t depth,
                                                                     int64_t extent, const void *other_offset) {
  // The sums are made only if the other operand's offset isn't zero; a null pointer asks for none.
  // kinfo_kernel() reads them under the same condition, so the two tests must stay alike, or it
  // would use sums that were never written.
  pack_integers<T, how, unit>(depth, extent, static_cast<const T *>(block.base), block.ld,
                              static_cast<T *>(panel->matrix.base), load<Offset>(other_offset) ? panel->sums : nullptr);
}

template <class Type, lie how, int unit> static void kinfo_pack_a(const zelk_gemm_integer_matrix *block,
                                                                  zelk_gemm_integer_matrix *panel, const float *,
                                                                  const int64_t *, const void *other_offset) {
  // The panel of A is turned: its rows are the depth and its columns are the rows of A. A block of
  // 48 rows with a depth of 300 becomes a panel of 300 by 48. The kernel takes k from these rows.
  panel->matrix.rows = block->matrix.cols;
  panel->matrix.cols = block->matrix.rows;
  pack<typename Type::a, typename Type::offset, how, unit>(block->matrix, panel, panel->matrix.rows, panel->matrix.cols,
                                                           other_offset);
}

template <class Type, lie how> static void kinfo_pack_b(const zelk_gemm_integer_matrix *block,
                                                        zelk_gemm_integer_matrix *panel, const float *, const int64_t *,
                                                        const void *other_offset) {
  // B already has its depth in its rows, so nothing is turned here.
  panel->matrix.rows = block->matrix.rows;
  panel->matrix.cols = block->matrix.cols;
  pack<typename Type::b, typename Type::offset, how, integer_cols>(block->matrix, panel, panel->matrix.rows,
                                                                   panel->matrix.cols, other_offset);
}

// ---- the micro-kernel, which sees the bare elements ----
//
// The sum of (a + ao) * (b + bo) is that of a * b, and bo times the row's sum of A, ao times the column's sum of B, and
// k * ao * bo. All of it wraps.

template <class Type, integer_kernel *multiply>
static void kinfo_kernel(const float *, const zelk_gemm_integer_matrix *a, const zelk_gemm_integer_matrix *b,
                         const float *beta, const zelk_gemm_integer_matrix *c, const int32_t *, const int32_t *code) {
  constexpr int64_t most_rows = 20 * 48, most_cols = 384; // whole strips; a packed operand can have any height
  constexpr int64_t elem_size = sizeof(typename Type::a);
  // The corrections lie on the stack, so larger blocks are done in pieces. 960 is a multiple of 16
  // and of 24, and 384 one of 4, so every piece begins at the start of a strip, as the addresses
  // below require.
  uint32_t of_rows[most_rows], of_cols[most_cols];
  // The offsets are sign-extended and then taken modulo 2^32: -1 becomes 2^32 - 1, and its
  // products still have the right low 32 bits, without signed overflow.
  const uint32_t ao = load<typename Type::offset>(a->offset), bo = load<typename Type::offset>(b->offset);
  const int64_t m = c->matrix.rows, n = c->matrix.cols, k = a->matrix.rows;
  const auto *co = anywhere(static_cast<const int32_t *>(c->offset));
  // This part is the same for all of C, so it joins the rows only; in the columns too it would
  // count twice. For k = 10, ao = 2 and bo = -3 it is -60. `co` is read only if the code asks for
  // it and may otherwise be null.
  const uint32_t constant = uint32_t(k) * ao * bo + (*code == zelk_gemm_offset_fixed ? *co : 0);
  const bool by_row = *code == zelk_gemm_offset_by_row, by_column = *code == zelk_gemm_offset_by_column;
  const int32_t *const row_sums = bo ? a->sums : nullptr, *const col_sums = ao ? b->sums : nullptr;

  for (int64_t j = 0; j < n; j += most_cols) {
    const int64_t cols = std::min(most_cols, n - j);
    for (int64_t q = 0; q < cols; ++q)
      of_cols[q] = (by_column ? co[j + q] : 0) + (col_sums ? ao * uint32_t(col_sums[j + q]) : 0);
    for (int64_t i = 0; i < m; i += most_rows) {
      const int64_t rows = std::min(most_rows, m - i);
      for (int64_t q = 0; q < rows; ++q)
        of_rows[q] = constant + (by_row ? co[i + q] : 0) + (row_sums ? bo * uint32_t(row_sums[i + q]) : 0);
      const integer_block to{rows, cols, static_cast<int32_t *>(c->matrix.base) + i + j * c->matrix.ld, c->matrix.ld};
      // The micro-kernel counts bytes: a depth of 5 numbers of 16 bits is one of 10. As strips
      // aren't filled up, line i begins at i * k elements. Beta is only tested for zero, so
      // callers must pass 0 or 1 and scale by any other value themselves.
      multiply(to, k * elem_size, static_cast<const char *>(a->matrix.base) + i * k * elem_size,
               static_cast<const char *>(b->matrix.base) + j * k * elem_size, reinterpret_cast<int32_t *>(of_rows),
               reinterpret_cast<int32_t *>(of_cols), *beta != 0);
    }
  }
}

// ---- the table ----

template <class Type, integer_kernel *plain, integer_kernel *vnni>
static void initialize_kernel_info ZELK_GEMM_INTEGER_INFO_ARGS {
  constexpr auto beside = lie::side_by_side, apart = lie::a_column_apart;
  // The first index is VNNI, the second whether A is transposed. Strips of A are packed 24 or 16
  // rows high to match the kernel chosen below.
  constexpr zelk_gemm_integer_packer *a_packs[2][2] = {
      {kinfo_pack_a<Type, beside, integer_strip>, kinfo_pack_a<Type, apart, integer_strip>},
      {kinfo_pack_a<Type, beside, integer_strip_vnni>, kinfo_pack_a<Type, apart, integer_strip_vnni>}};
  // Integers have no conjugate, so a conjugated operand counts as transposed and a merely
  // conjugated one does too.
  const auto turned = [](const zelk_gemm_integer_matrix *x) {
    return (x->matrix.flags & (zelk_gemm_transposed | zelk_gemm_conjugated)) != 0;
  };
  (void)c;
  // `blk` may be the one inside `info`, as when gemm() calls. Another one is copied, and the check
  // below completes the copy and not the caller's.
  if (blk != &info->blk) info->blk = *blk;
  info->blk.check(&info->blk);
  const bool has_vnni = info->blk.vnni != 0;
  info->small_m = 16;
  info->small_n = 4;
  info->small_k = 1;
  if (problem->type == zelk_gemm_integer) info->name = Type::name;
  info->pack_a = a_packs[has_vnni][turned(a)];
  // The reverse of A: the lines of B are its columns, which lie a column apart unless B is
  // transposed, while the lines of A are its rows, which lie side by side unless A is.
  info->pack_b = turned(b) ? kinfo_pack_b<Type, beside> : kinfo_pack_b<Type, apart>;
  info->beta_scaler = integer_scale;
  info->diag_hook = nullptr;
  // The kernel and the pack of A must come from the same flag, since a kernel for 24 rows would
  // read a panel in strips of 16 in the wrong order.
  info->kernel = has_vnni ? kinfo_kernel<Type, vnni> : kinfo_kernel<Type, plain>;
  info->diag_kernel = nullptr;
  // Variant 4 stands for an A that is already packed in the caller's buffers.
  info->driver = info->blk.variant == 4 ? integer_driver_v4<Type> : integer_driver<Type>;
  info->small_path = integer_small<Type>;
}

} // namespace zelk

#define TABLE(Type, plain, vnni)                                                                                       \
  void zelk_blas_avx2_gemm_##Type##_initialize_kernel_info ZELK_GEMM_INTEGER_INFO_ARGS {                               \
    zelk::initialize_kernel_info<zelk::Type, zelk::plain, zelk::vnni>(problem, a, b, c, blk, info);                    \
  }                                                                                                                    \
  int zelk_blas_avx2_gemm_##Type##_map_thread_to_kernel ZELK_GEMM_MAPPING_ARGS {                                       \
    zelk::integer_init_blk_info(blk);                                                                                  \
    return zelk::gemm_map_thread(mapping, blk);                                                                        \
  }
// The first kernel is for strips of 16 rows, the second for 24 rows with VNNI.
TABLE(s16s16s32, multiply_s16, multiply_s16_vnni)
TABLE(s8u8s32, multiply_s8u8, multiply_s8u8_vnni)

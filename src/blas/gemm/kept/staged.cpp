// A first operand that is packed once and serves many products, from any number of threads.
#include <algorithm>

#include "blas/gemm/framework.h"
#include "core/zelk_core.h"

namespace zelk {

namespace {

enum stage : int32_t { create, pack, compute, release, destroy };

// Whoever changes the panel holds the lock and waits until it has no users.
struct kept_operand {
  zelk_gemm_buffers buffers; // its panel of A holds all of alpha * op(A)
  int64_t room;              // elements
  const char *address;       // null: nothing is packed
  int64_t m, k, lda;
  char letter;
  int32_t lock;
  int64_t users;
};

template <class T> struct gemm_entry;
template <> struct gemm_entry<float> { static constexpr auto call = zelk_blas_avx2_xsgemm; };
template <> struct gemm_entry<double> { static constexpr auto call = zelk_blas_avx2_xdgemm; };
template <> struct gemm_entry<zelk_complex_float> { static constexpr auto call = zelk_blas_avx2_xcgemm; };
template <> struct gemm_entry<zelk_complex_double> { static constexpr auto call = zelk_blas_avx2_xzgemm; };

} // namespace

static void lock_unused(kept_operand &kept) {
  zelk_serv_lock(&kept.lock);
  while (kept.users > 0) {
    zelk_serv_unlock(&kept.lock);
    zelk_serv_thread_yield();
    zelk_serv_lock(&kept.lock);
  }
}

static zelk_gemm_blk_info blocks_for_packed(void (*initialise)(zelk_gemm_blk_info *)) {
  zelk_gemm_blk_info blk;
  initialise(&blk);
  blk.variant = 4;
  blk.check(&blk);
  return blk;
}

template <class T> static kept_operand *create_operand(const zelk_gemm_matrix &a, const zelk_gemm_matrix &b) {
  auto *kept = static_cast<kept_operand *>(zelk_serv_allocate(sizeof(kept_operand), 128));
  if (!kept) return nullptr;
  *kept = {};
  const zelk_gemm_blk_info blk = blocks_for_packed(gemm_init_blk_info<T>);
  zelk_gemm_buffers &x = kept->buffers;
  gemm_initialize_buffers(sizeof(T), &a, &b, &blk, &x);
  x.mode = 1;
  x.m_block = up_to(blk.mr, std::max(x.m_block, a.rows));
  x.k_block = std::max(x.k_block, a.cols);
  kept->room = x.m_block * x.k_block;
  x.allocate(&x);
  if (x.allocation) return kept;
  zelk_serv_deallocate(kept);
  return nullptr;
}

// How many rows behind the packed operand's first one a call's operand begins, or -1. It must end where a strip does.
template <class T>
static int64_t rows_behind(const kept_operand &kept, const void *a, int64_t m, int64_t k, int64_t lda, char letter) {
  if (!kept.address || k != kept.k || lda != kept.lda || letter != kept.letter) return -1;
  const int64_t row = ((letter & ~0x20) == 'N' ? 1 : lda) * int64_t(sizeof(T)), mr = gemm_tile<T>::rows;
  const int64_t distance = static_cast<const char *>(a) - kept.address;
  if (distance < 0 || (distance > 0 && distance % (row * mr) != 0)) return -1;
  const int64_t behind = distance ? distance / row : 0, left = kept.m - behind;
  return m == left || (m < left && m % mr == 0) ? behind : -1;
}

template <class T> static int staged(ZELK_GEMM_STAGED_PARAMETERS(T)) {
  const auto multiply_plainly = [&] {
    gemm_entry<T>::call(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
    return 1;
  };
  if (!handle || (!*handle && *stage != create)) return *stage == compute ? multiply_plainly() : 1;
  auto *kept = static_cast<kept_operand *>(*handle);
  const auto a_record = [&] { return gemm_operand(*transa, *m, *k, a, *lda); };
  const auto b_record = [&] { return gemm_operand(*transb, *k, *n, b, *ldb); };
  // Packs go by the letters of the call at hand.
  const auto table = [&](const char *letter_b, const zelk_gemm_matrix &first, const zelk_gemm_matrix &second) {
    const gemm_problem<T> problem = gemm_problem_for<T>(transa, letter_b, number<T>(1), number<T>(0));
    const zelk_gemm_blk_info blk = blocks_for_packed(gemm_init_blk_info<T>);
    zelk_gemm_kernel_info info;
    gemm_initialize_kernel_info<T>(&problem, &first, &second, &blk, &info);
    return info;
  };

  switch (*stage) {
  case create:
    *handle = create_operand<T>(a_record(), b_record());
    return *handle ? 0 : 1;

  case pack: {
    const zelk_gemm_matrix source = a_record();
    const zelk_gemm_kernel_info info = table(transa, source, source);
    const int64_t offset = 0;
    lock_unused(*kept);
    const bool fits = *m * *k <= kept->room;
    kept->address = nullptr;
    if (fits) {
      info.pack_a(&source, &kept->buffers.a_panel, alpha, &offset);
      kept->address = reinterpret_cast<const char *>(a);
      kept->m = *m;
      kept->k = *k;
      kept->lda = *lda;
      kept->letter = *transa;
    }
    zelk_serv_unlock(&kept->lock);
    return !fits;
  }

  case compute: {
    zelk_serv_lock(&kept->lock);
    const int64_t behind = rows_behind<T>(*kept, a, *m, *k, *lda, *transa);
    if (behind >= 0) ++kept->users;
    zelk_serv_unlock(&kept->lock);
    if (behind < 0) return multiply_plainly();

    zelk_gemm_matrix first = a_record(), second = b_record(), result = gemm_operand('N', *m, *n, c, *ldc);
    const zelk_gemm_kernel_info info = table(transb, first, second);
    zelk_gemm_buffers local;
    gemm_initialize_buffers(sizeof(T), &first, &second, &info.blk, &local);
    local.mode = 2;
    local.k_block = std::max(local.k_block, *k); // the depth isn't cut
    local.allocate(&local);
    const bool has_memory = local.allocation;
    if (has_memory) {
      local.a_panel = kept->buffers.a_panel;
      local.a_panel.base = static_cast<T *>(local.a_panel.base) + behind * *k;
      // Alpha lies in the panel.
      gemm_problem<T> problem = gemm_problem_for<T>(transa, transb, number<T>(1), load<T>(beta));
      info.driver(&problem, &first, &second, &result, &local, &info);
      local.release(&local);
    }
    zelk_serv_lock(&kept->lock);
    --kept->users;
    zelk_serv_unlock(&kept->lock);
    return has_memory ? 0 : multiply_plainly();
  }

  case release:
    lock_unused(*kept);
    kept->address = nullptr;
    zelk_serv_unlock(&kept->lock);
    return 0;

  case destroy:
    kept->buffers.release(&kept->buffers);
    zelk_serv_deallocate(kept);
    *handle = nullptr;
    return 0;

  default:
    return 1;
  }
}

} // namespace zelk

#define STAGED(letter, T)                                                                                              \
  int zelk_blas_avx2_x##letter##gemm_internal(ZELK_GEMM_STAGED_PARAMETERS(T)) {                                        \
    return zelk::staged<T>(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, stage, handle);               \
  }
STAGED(s, float)
STAGED(d, double)
STAGED(c, zelk_complex_float)
STAGED(z, zelk_complex_double)

// A packed first operand that serves many products.
#pragma once

#include <algorithm>

#include "blas/gemm/framework.h"
#include "core/zelk_core.h"

namespace zelk {

// Whoever changes the panel holds the lock and waits until it has no users.
struct kept_operand {
  zelk_gemm_buffers buffers; // its panel of A holds all of alpha * op(A)
  int64_t room;              // elements
  const char *address;       // null: nothing is packed
  int64_t m, k, lda;
  char letter;
  int32_t lock;
  int64_t users;

  void remember(const void *a, int64_t rows, int64_t depth, int64_t ld, char trans) {
    address = static_cast<const char *>(a);
    m = rows;
    k = depth;
    lda = ld;
    letter = trans;
  }
};

inline void lock_unused(kept_operand &kept) {
  zelk_serv_lock(&kept.lock);
  while (kept.users > 0) {
    zelk_serv_unlock(&kept.lock);
    zelk_serv_thread_yield();
    zelk_serv_lock(&kept.lock);
  }
}

inline zelk_gemm_blk_info blocks_for_packed(void (*initialise)(zelk_gemm_blk_info *)) {
  zelk_gemm_blk_info blk;
  initialise(&blk);
  blk.variant = 4;
  blk.check(&blk);
  return blk;
}

// Makes room for all of op(A). False without memory.
template <class T> bool make_room(kept_operand *kept, const zelk_gemm_matrix &a, const zelk_gemm_matrix &b) {
  *kept = {};
  const zelk_gemm_blk_info blk = blocks_for_packed(gemm_init_blk_info<T>);
  zelk_gemm_buffers &x = kept->buffers;
  gemm_initialize_buffers(sizeof(T), &a, &b, &blk, &x);
  x.mode = 1;
  x.m_block = up_to(blk.mr, std::max(x.m_block, a.rows));
  kept->room = x.m_block * x.k_block;
  x.allocate(&x);
  return x.allocation;
}

// How many rows behind the packed operand's first one a call's operand begins, or -1. It must end where a strip does.
template <class T>
int64_t rows_behind(const kept_operand &kept, const void *a, int64_t m, int64_t k, int64_t lda, char letter) {
  if (!kept.address || k != kept.k || lda != kept.lda || letter != kept.letter) return -1;
  const int64_t row = (is_letter(letter, 'N') ? 1 : lda) * int64_t(sizeof(T)), mr = gemm_tile<T>::rows;
  const int64_t distance = static_cast<const char *>(a) - kept.address;
  if (distance < 0 || (distance > 0 && distance % (row * mr) != 0)) return -1;
  const int64_t behind = distance ? distance / row : 0, left = kept.m - behind;
  return m == left || (m < left && m % mr == 0) ? behind : -1;
}

// The table for a packed first operand. Packs go by the letters of the call at hand.
template <class T> zelk_gemm_kernel_info table_for_packed(const char *transa, const char *transb,
                                                          const zelk_gemm_matrix &a, const zelk_gemm_matrix &b) {
  const gemm_problem<T> problem = gemm_problem_for<T>(transa, transb, number<T>(1), number<T>(0));
  const zelk_gemm_blk_info blk = blocks_for_packed(gemm_init_blk_info<T>);
  zelk_gemm_kernel_info info;
  gemm_initialize_kernel_info<T>(&problem, &a, &b, &blk, &info);
  return info;
}

} // namespace zelk

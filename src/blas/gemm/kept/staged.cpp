// A first operand that is packed once and serves many products, from any number of threads.
#include "blas/gemm/kept/handle.h"

namespace zelk {

namespace {

// Callers pass these as numbers in *stage, so their order must not change.
enum stage : int32_t { create, pack, compute, release, destroy };

} // namespace

// Returns 0 if the stage did its work with the handle and 1 if not. A compute that returns 1 has
// still multiplied, by way of the plain entry.
template <class T> static int staged(ZELK_GEMM_STAGED_PARAMETERS(T)) {
  const auto multiply_plainly = [&] {
    gemm_problem_of<T>::entry(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
    return 1;
  };
  if (!handle || (!*handle && *stage != create)) return *stage == compute ? multiply_plainly() : 1;
  auto *kept = static_cast<kept_operand *>(*handle);
  const auto a_record = [&] { return gemm_operand(*transa, *m, *k, a, *lda); };
  const auto b_record = [&] { return gemm_operand(*transb, *k, *n, b, *ldb); };

  switch (*stage) {
  case create:
    kept = static_cast<kept_operand *>(zelk_serv_allocate(sizeof(kept_operand), 128));
    // A record without a panel is given back at once, so the handle is either null or has room to
    // pack into.
    if (kept && !make_room<T>(kept, a_record(), b_record())) {
      zelk_serv_deallocate(kept);
      kept = nullptr;
    }
    *handle = kept;
    return !kept;

  case pack: {
    const zelk_gemm_matrix source = a_record();
    // There is no B in this stage, so A and its letter take its place in building the table.
    const zelk_gemm_kernel_info info = table_for_packed<T>(transa, transa, source, source);
    const int64_t offset = 0;
    lock_unused(*kept);
    const bool fits = *m * *k <= kept->room;
    // Forgetting the old operand first means that one which doesn't fit leaves nothing that a
    // later compute could match.
    kept->address = nullptr;
    if (fits) {
      info.pack_a(&source, &kept->buffers.a_panel, alpha, &offset);
      kept->remember(a, *m, *k, *lda, *transa);
    }
    zelk_serv_unlock(&kept->lock);
    return !fits;
  }

  case compute: {
    zelk_serv_lock(&kept->lock);
    const int64_t behind = rows_behind<T>(*kept, a, *m, *k, *lda, *transa);
    // Counted under the same lock as the comparison, so no thread can repack in between. The
    // product itself runs without the lock, and several threads may share the panel.
    if (behind >= 0) ++kept->users;
    zelk_serv_unlock(&kept->lock);
    if (behind < 0) return multiply_plainly();

    zelk_gemm_matrix first = a_record(), second = b_record(), result = gemm_operand('N', *m, *n, c, *ldc);
    const zelk_gemm_kernel_info info = table_for_packed<T>(transa, transb, first, second);
    zelk_gemm_buffers local;
    gemm_initialize_buffers(sizeof(T), &first, &second, &info.blk, &local);
    local.mode = 2;
    local.allocate(&local);
    const bool has_memory = local.allocation;
    if (has_memory) {
      local.a_panel = kept->buffers.a_panel;
      // Rows are packed in strips that take k elements per row, and `behind` is a whole number of
      // strips. With 12 rows behind and k = 100, the panel starts 1200 elements later.
      local.a_panel.base = static_cast<T *>(local.a_panel.base) + behind * *k;
      // Alpha lies in the panel.
      gemm_problem<T> problem = gemm_problem_for<T>(transa, transb, number<T>(1), load<T>(beta));
      info.driver(&problem, &first, &second, &result, &local, &info);
      local.release(&local);
    }
    zelk_serv_lock(&kept->lock);
    // Must follow the last use of the panel, since lock_unused lets a new pack begin once no users
    // are left.
    --kept->users;
    zelk_serv_unlock(&kept->lock);
    return has_memory ? 0 : multiply_plainly();
  }

  // Only the address is dropped. The memory stays, and a later pack can fill it again.
  case release:
    lock_unused(*kept);
    kept->address = nullptr;
    zelk_serv_unlock(&kept->lock);
    return 0;

  case destroy:
    // Takes no lock and waits for no users, so the caller must see to it that nobody is computing
    // with this handle.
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

// Packed first operands that the threads of a group share: each packs and multiplies its own strips of rows, and one
// packs the columns of B for all.
#include "blas/gemm/kept/handle.h"
#include "frame/barrier.h"
#include "frame/partition.h"

namespace zelk {

namespace {

enum stage : int32_t { create, pack, compute, release, destroy, panel_address };

// One allocation holds this header and the slots behind it. `count` covers the slots that
// make_room has initialised, which is what destroy_all relies on.
struct kept_operands {
  int64_t count;
  char *panels;       // of B, one for each group
  int64_t panel_room; // elements
  kept_operand slots[];
};

} // namespace

static void destroy_all(kept_operands *all) {
  for (int64_t i = 0; i < all->count; ++i) all->slots[i].buffers.release(&all->slots[i].buffers);
  zelk_serv_deallocate(all->panels);
  zelk_serv_deallocate(all);
}

template <class T>
static kept_operands *create_all(int64_t count, int64_t panels, const zelk_gemm_matrix &a, const zelk_gemm_matrix &b) {
  auto *all =
      static_cast<kept_operands *>(zelk_serv_allocate(sizeof(kept_operands) + count * sizeof(kept_operand), 128));
  if (!all) return nullptr;
  *all = {};
  bool complete = true;
  // A slot that fails is counted too, because make_room clears it before it can fail. If the third
  // of four fails, count is 3 and the untouched fourth is never released.
  for (; complete && all->count < count; ++all->count) complete = make_room<T>(&all->slots[all->count], a, b);
  if (complete) {
    const zelk_gemm_buffers &x = all->slots[0].buffers;
    // 64 elements are at least 256 bytes, so every group's panel keeps the alignment of the first.
    all->panel_room = up_to(64, x.n_block * x.k_block);
    all->panels = static_cast<char *>(zelk_serv_allocate(all->panel_room * panels * sizeof(T), 128));
  }
  // The header was cleared above, so this test also catches a slot that failed, for which no
  // panels were requested.
  if (all->panels) return all;
  destroy_all(all);
  return nullptr;
}

namespace {

// A thread's part of a call.
template <class T> struct team_member {
  // Every thread of a group must pass the same sizes, letters, operands and handle. Each decides
  // for itself whether the packed operand fits or serves, and threads that disagreed would wait at
  // different meetings.
  const char *transa, *transb;
  const int64_t *m, *n, *k;
  const T *alpha, *a;
  const int64_t *lda;
  const T *b;
  const int64_t *ldb;
  const T *beta;
  T *c;
  const int64_t *ldc, *thread, *team;
  barrier *meeting;

  bool leads() const { return *thread == 0; }
  void meet_all() const { meet(*meeting, *team, *thread); }

  int64_t row() const { return is_letter(transa, 'N') ? 1 : *lda; } // from one row of op(A) to the next
  zelk_gemm_matrix rows_of_a(int64_t first, int64_t count) const {
    return gemm_operand(*transa, count, *k, a + first * row(), *lda);
  }
  zelk_gemm_matrix whole_b() const { return gemm_operand(*transb, *k, *n, b, *ldb); }
  // The first of its own rows, which are whole strips.
  int64_t own_rows(int64_t *count) const {
    const int64_t mr = gemm_tile<T>::rows;
    return split_blocked(thread, team, m, &mr, count);
  }

  int create(void **handles, int64_t slot, int64_t slots, int64_t panels) const;
  int pack(kept_operand &kept) const;
  int multiply(kept_operands &all, kept_operand &kept, int64_t panel) const;
  int multiply_plainly() const;
};

} // namespace

// Slot 0 creates the whole set, so it has to come before the others, which only get new room in
// the existing set.
template <class T> int team_member<T>::create(void **handles, int64_t slot, int64_t slots, int64_t panels) const {
  const zelk_gemm_matrix first = rows_of_a(0, *m), second = whole_b();
  if (slot == 0) {
    *handles = create_all<T>(slots, panels, first, second);
    return !*handles;
  }
  // The other operands stay as they are.
  auto *all = static_cast<kept_operands *>(*handles);
  if (!all) return 1;
  kept_operand &kept = all->slots[slot];
  // The old panel must go first: make_room clears the record, and with it the only pointer to that
  // memory.
  kept.buffers.release(&kept.buffers);
  return !make_room<T>(&kept, first, second);
}

// The leader takes the lock for the whole group and holds it from before the first meeting until
// after the second, while all threads write their strips.
template <class T> int team_member<T>::pack(kept_operand &kept) const {
  if (leads()) {
    lock_unused(kept);
    kept.address = nullptr;
  }
  meet_all();
  // The slot may have no memory if create failed to give it new room.
  const bool fits = kept.buffers.allocation && *m * *k <= kept.room;
  if (fits) {
    int64_t count;
    const int64_t first = own_rows(&count), offset = 0;
    const zelk_gemm_matrix source = rows_of_a(first, count);
    zelk_gemm_matrix panel = kept.buffers.a_panel;
    // `first` begins a strip, so threads never write to the same one. With strips of 6 rows and k
    // = 10, a thread that starts at row 18 writes from element 180.
    panel.base = static_cast<T *>(panel.base) + first * *k;
    // With more threads than strips some have no rows, but they must still come to the meeting
    // below.
    if (count > 0) table_for_packed<T>(transa, transa, source, source).pack_a(&source, &panel, alpha, &offset);
  }
  meet_all();
  if (leads()) {
    // Remembered only after the meeting, when every strip is in place.
    if (fits) kept.remember(a, *m, *k, *lda, *transa);
    zelk_serv_unlock(&kept.lock);
  }
  return !fits;
}

// Without a packed operand.
template <class T> int team_member<T>::multiply_plainly() const {
  // No strips matter here, so the rows are split evenly, and each thread multiplies into its own
  // rows of C. The 1 reports that no packed operand was used.
  int64_t count;
  const int64_t first = split_even(thread, team, m, &count);
  gemm_problem_of<T>::entry(transa, transb, &count, n, k, alpha, a + first * row(), lda, b, ldb, beta, c + first, ldc);
  return 1;
}

template <class T> int team_member<T>::multiply(kept_operands &all, kept_operand &kept, int64_t panel) const {
  // All compare before the operand may change.
  if (leads()) zelk_serv_lock(&kept.lock);
  // Until the leader has the lock, another group could still change the record that all are about
  // to read.
  meet_all();
  const int64_t behind = rows_behind<T>(kept, a, *m, *k, *lda, *transa);
  // As many columns of B as fit into the panel at full depth, rounded down to whole tiles: a room
  // of 4096 with k = 300 gives 13, and 12 with tiles of 4 columns. A depth beyond the room gives
  // 0, and the product is done plainly.
  const int64_t n_block = all.panel_room / std::max<int64_t>(*k, 1) / gemm_tile<T>::cols * gemm_tile<T>::cols;
  const bool serves = behind >= 0 && n_block > 0;
  meet_all();
  if (leads()) {
    // The whole group counts as one user, whatever its size.
    kept.users += serves;
    zelk_serv_unlock(&kept.lock);
  }
  if (!serves) return multiply_plainly();

  int64_t count;
  const int64_t first = own_rows(&count), offset = 0;
  const zelk_gemm_matrix source = rows_of_a(first, count), second = whole_b();
  const zelk_gemm_matrix result = gemm_operand('N', count, *n, c + first, *ldc);
  const zelk_gemm_kernel_info info = table_for_packed<T>(transa, transb, source, second);
  const T one = number<T>(1);
  T rest = load<T>(beta);
  // The kernel meets each element of C once, as every block of columns has the full depth. Any
  // beta but 0 and 1 is applied beforehand by each thread to its own rows, which leaves the kernel
  // with 1.
  if (!equals(rest, 0) && !equals(rest, 1)) {
    info.beta_scaler(&result, &rest);
    rest = one;
  }
  // These are private copies of the records, so each thread can point them at its own strips
  // without disturbing the shared ones.
  zelk_gemm_matrix a_panel = kept.buffers.a_panel, b_panel = kept.buffers.b_panel;
  a_panel.base = static_cast<T *>(a_panel.base) + (behind + first) * *k;
  a_panel.rows = *k;
  a_panel.cols = count;
  b_panel.base = all.panels + panel * all.panel_room * sizeof(T);
  for (int64_t j = 0; j < *n; j += n_block) {
    b_panel.rows = *k;
    b_panel.cols = std::min(n_block, *n - j);
    // One thread packs the block for all, and the meeting after it keeps the others from reading
    // too early. Alpha is 1 here because the panel of A already holds it.
    if (leads()) {
      const zelk_gemm_matrix columns = block_of(second, 0, j, *k, b_panel.cols);
      info.pack_b(&columns, &b_panel, &one, &offset);
    }
    meet_all();
    const zelk_gemm_matrix block = block_of(result, 0, j, count, b_panel.cols);
    info.kernel(&one, &a_panel, &b_panel, &rest, &block, &offset);
    meet_all(); // the panel is free again
  }
  // Every thread has passed the last meeting by now and is done with the panel of A, so a waiting
  // pack may go on.
  if (leads()) {
    zelk_serv_lock(&kept.lock);
    --kept.users;
    zelk_serv_unlock(&kept.lock);
  }
  return 0;
}

template <class T> static int team(ZELK_GEMM_TEAM_PARAMETERS(T)) {
  if (!thread || !team || !meeting) return 1;
  const team_member<T> own = {transa, transb, m,    n, k,   alpha,  a,    lda,
                              b,      ldb,    beta, c, ldc, thread, team, static_cast<barrier *>(meeting)};
  if (*stage < create || *stage > panel_address) return 1;
  // These stages are the leader's alone. The others return at once without a meeting, so the group
  // has to synchronise by itself before it uses a new handle.
  if (!own.leads() && (*stage == create || *stage == release || *stage == destroy)) return 0;
  if (*stage == create) return own.create(handles, *slot, *nslots, *npanels);

  auto *all = handles ? static_cast<kept_operands *>(*handles) : nullptr;
  // Without a set of operands a compute still yields its product, each thread doing its share.
  // Other stages report failure.
  if (!all) return *stage == compute ? own.multiply_plainly() : 1;
  kept_operand &kept = all->slots[*slot];
  switch (*stage) {
  case pack:
    return own.pack(kept);
  case compute:
    return own.multiply(*all, kept, *panel);
  case release:
    lock_unused(kept);
    kept.address = nullptr;
    zelk_serv_unlock(&kept.lock);
    return 0;
  case destroy:
    destroy_all(all);
    *handles = nullptr;
    return 0;
  // For element types other than double, nothing is stored and the stage just returns 0.
  default: // the address of the packed panel, as a number
    if constexpr (std::is_same_v<T, double>)
      store(const_cast<double *>(a), double(reinterpret_cast<int64_t>(kept.buffers.a_panel.base)));
    return 0;
  }
}

} // namespace zelk

#define TEAM(letter, T)                                                                                                \
  int zelk_blas_avx2_x##letter##gemm_internal_team(ZELK_GEMM_TEAM_PARAMETERS(T)) {                                     \
    return zelk::team<T>(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, stage, handles, slot, nslots,   \
                         panel, npanels, thread, team, meeting);                                                       \
  }
TEAM(s, float)
TEAM(d, double)
TEAM(c, zelk_complex_float)
TEAM(z, zelk_complex_double)

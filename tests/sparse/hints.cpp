// Hints, and what optimize makes of them.
#include "core/zelk_core_sparse.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {

// Exercises the hint setters of sparse handles and what optimize does with the nodes they leave on
// a handle's list. A setter validates its arguments and may push a node onto `handle->hints`;
// optimize then runs the optimizers of nodes that are not done and links those with a result into
// `handle->applied`. The tests read these fields directly, so they depend on list order and on the
// `done` flags. Several also compare the number of live blocks before a matrix is made and after
// it is destroyed, which takes an inner scope around the matrix.
constexpr sparse_descr general = {20, 0, 0}, symmetric = {21, 42, 51}, lower = {23, 40, 50};

// Walks the list from its head, so a handle without hints gives 0.
static int hints_of(const sparse_handle *handle) {
  int count = 0;
  for (const sparse_hint_node *node = handle->hints; node; node = node->next) ++count;
  return count;
}

// Whether each hint is refused, and the formats for which it's recorded.
TEST(sparse_hints, are_checked_and_recorded) {
  // One row per setter: `good` is accepted and `bad` refused with operation 10, while `csr` and
  // `bsr` tell whether acceptance also leaves a node in that format.
  struct hint {
    const char *name;
    // The common signature that lets one loop drive them all. Setters with other arguments are
    // wrapped in lambdas, which must capture nothing to convert to this pointer.
    sparse_status (*set)(sparse_handle *, int32_t operation, sparse_descr, index_t calls);
    sparse_descr good, bad;
    bool csr, bsr;
  };
  const hint hints[] = {
      {"mv", ZELK_SPARSE(set_mv_hint), general, {21, 43, 50}, true, true},
      {"dotmv", ZELK_SPARSE(set_dotmv_hint), lower, {27, 40, 50}, true, false},
      {"symgs", ZELK_SPARSE(set_symgs_hint), symmetric, {24, 40, 0}, true, false},
      {"sv", ZELK_SPARSE(set_sv_hint), lower, general, true, true},
      {"lu_smoother", ZELK_SPARSE(set_lu_smoother_hint), general, lower, true, true},
      {"mm",
       [](sparse_handle *h, int32_t op, sparse_descr descr, index_t calls) {
         // Operation and descriptor are valid here, so the refusal comes from 103, and on the next
         // line from the 0. A null handle is reported ahead of either. Being refused, both calls
         // add no node and leave the counts below intact.
         EXPECT_EQ(ZELK_SPARSE(set_mm_hint)(h, 10, general, 103, 4, 1), h ? 3 : 1);
         EXPECT_EQ(ZELK_SPARSE(set_mm_hint)(h, 10, general, 101, 0, 1), h ? 3 : 1);
         return ZELK_SPARSE(set_mm_hint)(h, op, descr, 102, 4, calls);
       },
       general,
       {19, 40, 50},
       true,
       true},
      {"sm",
       [](sparse_handle *h, int32_t op, sparse_descr descr, index_t calls) {
         return ZELK_SPARSE(set_sm_hint)(h, op, descr, 101, 4, calls);
       },
       lower, general, false, true},
      {"sorv",
       [](sparse_handle *h, int32_t op, sparse_descr descr, index_t calls) {
         // This setter takes its operation first and offset by 100: the loop's 10 arrives as 110,
         // and its 9 and 13 as 109 and 113, which must be refused too.
         return ZELK_SPARSE(set_sorv_hint)(op + 100, h, descr, calls);
       },
       symmetric,
       {21, 0, 51},
       true,
       false},
  };
  const auto a = sparse_numbers<double>(12, 12, 7);
  for (const hint &h : hints) {
    for (int32_t format : {sparse_coo, sparse_csr, sparse_csc, sparse_bsr}) {
      SCOPED_TRACE(testing::Message() << h.name << " format " << format);
      // Blocks of 2 divide the 12 rows and columns evenly, as stored_matrix requires.
      const stored_matrix<double> matrix(a, {.format = format, .block_size = format == sparse_bsr ? 2 : 1});
      EXPECT_EQ(h.set(nullptr, 10, h.good, 1), sparse_not_initialized);
      // 13 and 9 lie just outside the operations 10 to 12 that these tests use successfully.
      EXPECT_EQ(h.set(matrix.handle, 13, h.good, 1), sparse_invalid_value);
      EXPECT_EQ(h.set(matrix.handle, 9, h.good, 1), sparse_invalid_value);
      EXPECT_EQ(h.set(matrix.handle, 10, h.bad, 1), sparse_invalid_value);
      EXPECT_EQ(h.set(matrix.handle, 10, h.good, 0), sparse_invalid_value);
      // A refusal must come before the list is touched, whatever the format.
      EXPECT_EQ(hints_of(matrix.handle), 0);
      EXPECT_EQ(h.set(matrix.handle, 10, h.good, 1), sparse_success);
      // The bool converts to 0 or 1, so a recorded hint must have left exactly one node. COO and
      // CSC accept the call as well but record nothing.
      EXPECT_EQ(hints_of(matrix.handle), format == sparse_csr ? h.csr : format == sparse_bsr ? h.bsr : false);
    }
  }

  // Solves need a square matrix; the smoother has no complex form; only one kind of relaxation is prepared for.
  const stored_matrix<double> wide(sparse_numbers<double>(4, 5, 8));
  EXPECT_EQ(ZELK_SPARSE(set_sv_hint)(wide.handle, 10, lower, 1), sparse_invalid_value);
  // Success does not imply a record: this call and the next three are accepted, yet the sum below
  // must stay 0.
  EXPECT_EQ(ZELK_SPARSE(set_sorv_hint)(111, wide.handle, symmetric, 1), sparse_success);
  EXPECT_EQ(ZELK_SPARSE(set_sorv_hint)(110, wide.handle, lower, 1), sparse_success);
  EXPECT_EQ(ZELK_SPARSE(set_lu_smoother_hint)(wide.handle, 11, general, 1), sparse_success);
  const stored_matrix<zelk_complex_float> complex(sparse_numbers<zelk_complex_float>(4, 4, 8));
  // Operation 99 passes here because the complex setter succeeds without judging it.
  EXPECT_EQ(ZELK_SPARSE(set_lu_smoother_hint)(complex.handle, 99, general, 1), sparse_success);
  EXPECT_EQ(hints_of(wide.handle) + hints_of(complex.handle), 0);
}

// An optimizer that counts its calls, and succeeds or not.
static int calls;
// Leaves a non-null result, which is what gets a node into the applied list, and stores the
// running call number in `core_word` to reveal the order of the runs. The workspace buffer is
// allocated when its slot is empty, so a later run that finds it filled reuses it.
static sparse_status succeed(sparse_handle *, sparse_hint_node *node, sparse_opt_workspace *workspace) {
  if (!workspace->slots->buffers[1]) workspace->slots->buffers[1] = allocate(8);
  node->result = &calls;
  node->core_word = ++calls;
  return sparse_success;
}
// Returns success like the other one but sets no result, so its node counts as run without being
// applied.
static sparse_status decline(sparse_handle *, sparse_hint_node *, sparse_opt_workspace *) {
  ++calls;
  return sparse_success;
}

TEST(sparse_hints, run_their_optimizer_once) {
  const int64_t blocks = zelk_core_live_blocks();
  {
    const stored_matrix<double> matrix(sparse_numbers<double>(8, 8, 9));
    sparse_handle *handle = matrix.handle;
    // Returns whether the call pushed a new node, seen by the head of the list changing. The
    // optimizer is replaced just for a new node; otherwise the one passed in is ignored.
    const auto hint = [&](sparse_descr descr, sparse_optimizer optimizer) {
      const sparse_hint_node *before = handle->hints;
      EXPECT_EQ(ZELK_SPARSE(set_mv_hint)(handle, sparse_as_is, descr, 5), sparse_success);
      if (handle->hints == before) return false;
      handle->hints->optimizer = optimizer;
      return true;
    };
    calls = 0;
    EXPECT_TRUE(hint(lower, succeed));
    EXPECT_TRUE(hint(lower, succeed)) << "not prepared yet";
    EXPECT_TRUE(hint(general, decline));
    EXPECT_EQ(ZELK_SPARSE(optimize)(handle), sparse_success);
    // One call for each node, the two equal hints included. The second optimize adds none, since
    // all three are done.
    EXPECT_EQ(calls, 3);
    EXPECT_EQ(ZELK_SPARSE(optimize)(handle), sparse_success);
    EXPECT_EQ(calls, 3);
    // The newest hint ran first, so the oldest heads the list of those that succeeded.
    const sparse_hint_node *applied = handle->applied.mv;
    // The declined node ran first as call 1, then the second `lower` as 2 and the first as 3. Each
    // success goes to the front, giving 3, then 2, then the end.
    ASSERT_TRUE(applied && applied->next_applied);
    EXPECT_EQ(applied->core_word, 3);
    EXPECT_FALSE(applied->next_applied->next_applied);

    // One that was declined gets another chance, in the same record.
    EXPECT_TRUE(handle->hints->done);
    // The general hint was added last, so its node is still the head. Repeating it clears `done`
    // but keeps `decline` as its optimizer.
    EXPECT_FALSE(hint(general, succeed));
    EXPECT_FALSE(handle->hints->done);

    EXPECT_FALSE(hint(lower, succeed)) << "prepared before";
    // Equal to `lower` field by field, so descriptors are matched by value.
    EXPECT_FALSE(hint({23, 40, 50}, succeed));
    EXPECT_TRUE(hint({23, 41, 50}, succeed)) << "another triangle";
    EXPECT_TRUE(hint({23, 40, 51}, succeed)) << "another diagonal";
  }
  EXPECT_EQ(zelk_core_live_blocks(), blocks);
}

// Which hints make optimize take copies of the caller's arrays, or a transposed form.
TEST(sparse_hints, decide_on_copies_and_transposed_forms) {
  struct request {
    int32_t operation, memory_hint;
    sparse_descr descr;
    bool three_array, copied, transposed;
  };
  // The first two rows differ in the operation alone: 10 leads to copies, 11 to a transposed form.
  // The third repeats the second with separate ends, which adds the copies. With 80 as the memory
  // hint neither is made.
  const request requests[] = {
      {10, 81, general, true, true, false},       {11, 81, general, true, false, true},
      {11, 81, general, false, true, true},       {12, 81, {21, 40, 50}, true, false, false},
      {12, 81, {22, 40, 50}, false, true, false}, {10, 80, general, false, false, false},
      {11, 80, general, false, false, false},
  };
  const auto a = sparse_numbers<double>(12, 12, 10);
  for (const request &r : requests) {
    SCOPED_TRACE(&r - requests);
    const stored_matrix<double> matrix(a, {.base = 1, .three_array = r.three_array});
    EXPECT_EQ(ZELK_SPARSE(set_memory_hint)(matrix.handle, r.memory_hint), sparse_success);
    EXPECT_EQ(ZELK_SPARSE(set_mv_hint)(matrix.handle, r.operation, r.descr, 1), sparse_success);
    EXPECT_EQ(ZELK_SPARSE(optimize)(matrix.handle), sparse_success);
    EXPECT_EQ(matrix.handle->data->owned, r.copied);
    EXPECT_EQ(matrix.handle->data_t != nullptr, r.transposed);
    // Read through the exports, so the matrix must be unchanged whether or not its arrays were
    // replaced.
    EXPECT_TRUE(dense_of<double>(matrix.handle) == a);
  }
}

TEST(sparse_hints, survive_refused_allocations) {
  for (int32_t format : {sparse_coo, sparse_csr}) {
    const auto a = sparse_numbers<double>(12, 12, 11);
    sparse_handle *handle = nullptr;
    const stored_matrix<double> source(a, {.format = format, .three_array = format == sparse_coo});
    ASSERT_EQ(ZELK_SPARSE(copy)(source.handle, general, &handle), sparse_success);
    ZELK_SPARSE(destroy)(handle);
    // What optimize itself needs is reported; copies, transposed forms and the optimizers' needs are not.
    for (int successes = 0; successes < 20; ++successes) {
      const int64_t blocks = zelk_core_live_blocks();
      {
        const stored_matrix<double> matrix(a, {.format = format, .three_array = format == sparse_coo});
        // Armed after the matrix is built, so the count starts at the first hint. One allocation
        // is refused and later ones go through.
        zelk_core_fail_allocation(successes);
        const sparse_status set = ZELK_SPARSE(set_mv_hint)(matrix.handle, 11, general, 1);
        const sparse_status qr = ZELK_SPARSE(set_qr_hint)(matrix.handle, 0);
        const sparse_status optimized = ZELK_SPARSE(optimize)(matrix.handle);
        zelk_core_fail_allocation(-1);
        // For CSR the mv node is allocation 0 and the QR record allocation 1. COO records no mv
        // hint, so its QR record is allocation 0 and optimize's own need is 1. A CSR handle's
        // optimize therefore reports success at every count.
        EXPECT_EQ(set, format == sparse_csr && successes == 0 ? 2 : 0);
        EXPECT_EQ(qr, successes == (format == sparse_csr ? 1 : 0) ? 2 : 0);
        EXPECT_EQ(optimized, format == sparse_coo && successes == 1 ? 2 : 0);
        EXPECT_TRUE(dense_of<double>(matrix.handle) == a);
      }
      EXPECT_EQ(zelk_core_live_blocks(), blocks);
    }
  }
}

TEST(sparse_hints, settings) {
  const stored_matrix<float> matrix(sparse_numbers<float>(4, 4, 12));
  sparse_handle *handle = matrix.handle;
  EXPECT_EQ(ZELK_SPARSE(set_memory_hint)(handle, 80), sparse_success);
  EXPECT_EQ(ZELK_SPARSE(set_memory_hint)(handle, 79), sparse_invalid_value);
  EXPECT_EQ(ZELK_SPARSE(set_memory_hint)(nullptr, 80), sparse_not_initialized);
  // The refused 79 must not have replaced the 80.
  EXPECT_EQ(handle->memory_hint, 80);

  // The flag stays once it is set, and so does the record, whose buffers go with the handle.
  EXPECT_EQ(ZELK_SPARSE(set_qr_hint)(nullptr, 0), sparse_not_initialized);
  EXPECT_EQ(ZELK_SPARSE(set_qr_hint)(handle, 1), sparse_success);
  sparse_qr_data *qr = handle->qr;
  ASSERT_TRUE(qr);
  // It is the argument 0 that raises the flag; 1 creates the record and leaves the flag as it is.
  EXPECT_EQ(qr->hint_flag, 0);
  EXPECT_EQ(ZELK_SPARSE(set_qr_hint)(handle, 0), sparse_success);
  EXPECT_EQ(ZELK_SPARSE(set_qr_hint)(handle, 1), sparse_success);
  EXPECT_EQ(handle->qr, qr);
  EXPECT_EQ(qr->hint_flag, 1);

  int32_t info = 7;
  EXPECT_EQ(ZELK_SPARSE(get_error_info)(handle, &info), sparse_success);
  EXPECT_EQ(ZELK_SPARSE(get_error_info)(handle, nullptr), sparse_not_initialized);
  // The call succeeds without writing to `info`.
  EXPECT_EQ(info, 7);
  EXPECT_EQ(ZELK_SPARSE(set_verbose_mode)(1), sparse_not_supported);

  // Filled with -1, so the zeros expected below must have been written by the call.
  guarded<index_t> parameters(std::vector<index_t>(128, -1));
  EXPECT_EQ(ZELK_SPARSE(ee_init)(parameters), sparse_success);
  std::vector<index_t> want(128);
  want[1] = 6, want[5] = 512, want[6] = 1;
  EXPECT_EQ(parameters.values(), want);
  EXPECT_EQ(ZELK_SPARSE(ee_init)(nullptr), sparse_invalid_value);
}

} // namespace zelk::test::ZELK_WIDTH

// What a caller says about the operations to come, and the preparation that follows from it.
#include "core/zelk_core_sparse.h"
#include "sparse/handle.h"

namespace zelk::ZELK_WIDTH {

// An operation that hints can name: its list in the handle, and the optimizers for CSR and BSR, where there are any.
struct hint_kind {
  // A pointer to member, so that one constant serves for every handle: `handle.applied.*kind.list`
  // is then the head of that handle's list of hints whose preparation succeeded.
  sparse_hint_node *sparse_applied_hints::*list;
  // Null means that there is no preparation for the format. add_hint_node then reports success and
  // records nothing, so a null must not be taken for a refusal.
  sparse_optimizer csr, bsr;
  bool dense; // has a dense matrix as operand
  // Makes set_hint refuse the general matrix type, a handle without data and a matrix that isn't
  // square.
  bool solve;
};

// Pastes the prefix before ZELK_CORE_SPARSE sees the name: OPTIMIZER(csr_mv) becomes
// ZELK_CORE_SPARSE(optimize_csr_mv).
#define OPTIMIZER(name) ZELK_CORE_SPARSE(optimize_##name)
using applied = sparse_applied_hints;
// The address of a handle's list tells the kinds apart later on, so no two of these constants may
// share a member of sparse_applied_hints.
static const hint_kind mv{&applied::mv, OPTIMIZER(csr_mv), OPTIMIZER(bsr_mv), false, false};
static const hint_kind dotmv{&applied::dotmv, OPTIMIZER(csr_dotmv), nullptr, false, false};
static const hint_kind mm{&applied::mm, OPTIMIZER(csr_mm), OPTIMIZER(bsr_mm), true, false};
static const hint_kind sv{&applied::sv, OPTIMIZER(csr_trsv), OPTIMIZER(bsr_trsv), false, true};
// With a CSR handle a valid hint of this kind passes all checks of set_hint and still leaves no
// node behind, because the optimizer is null.
static const hint_kind sm{&applied::sm, nullptr, OPTIMIZER(bsr_trsm), true, true};
static const hint_kind symgs{&applied::symgs, OPTIMIZER(csr_symgs), nullptr, false, false};
// This kind and lu_smoother don't go through set_hint but have setters of their own, so their two
// flags are not read.
static const hint_kind sorv{&applied::sorv, OPTIMIZER(csr_sorv), nullptr, false, false};
static const hint_kind lu_smoother{&applied::lu_smoother, OPTIMIZER(csr_lu_smoother), OPTIMIZER(bsr_lu_smoother), false,
                                   false};

// Whether two valid hints of one kind ask for the same preparation: the number of calls and the dense operand don't
// count, nor do a fill and a diagonal that the type doesn't use.
static bool identical(const sparse_hint_node &a, const sparse_hint_node &b) {
  // Operation and matrix type must agree in every case. Fill and diagonal are compared below, and
  // only where the type gives them a meaning.
  if (a.operation != b.operation || a.descr.type != b.descr.type) return false;
  const int32_t type = a.descr.type;
  // Every type but these three has a triangle to choose. Two general hints that differ only in
  // fill are therefore the same, while two triangular ones are not.
  const bool uses_fill = type != sparse_general && type != sparse_diagonal && type != sparse_block_diagonal;
  // A range test, which relies on the numeric order of the type constants: a new type placed
  // between these two would have its diagonal compared as well.
  const bool uses_diag = type >= sparse_symmetric && type <= sparse_diagonal;
  return (!uses_fill || a.descr.fill == b.descr.fill) && (!uses_diag || a.descr.diag == b.descr.diag);
}

// Ends in one of four ways: the preparation is there already, there is none for the format, a
// declined node is used again, or a new node is put in front of handle.hints. The hint comes by
// value because its optimizer and links are filled in here. Nothing is prepared yet; that is left
// to run_optimizers.
static sparse_status add_hint_node(sparse_handle &handle, const hint_kind &kind, sparse_hint_node hint) {
  // A reference to the head inside the handle, not a copy, since nodes keep its address in their
  // `applied` field. The handle must therefore stay where it is as long as it has nodes.
  sparse_hint_node *&applied = handle.applied.*kind.list;
  // A node can be in two chains at once: handle.hints, linked by `next`, and the list of its kind,
  // linked by `next_applied`.
  for (const sparse_hint_node *node = applied; node; node = node->next_applied) {
    // run_optimizers enters a node here only after its optimizer gave a result, so there is
    // nothing left to do, even if the new hint expects more calls.
    if (identical(*node, hint)) return sparse_success;
  }
  // Formats other than CSR and BSR have no optimizer at all.
  hint.optimizer = handle.format == sparse_csr ? kind.csr : handle.format == sparse_bsr ? kind.bsr : nullptr;
  // A hint is only advice, so one that can't be used is no error for the caller.
  if (!hint.optimizer) return sparse_success;
  // One that was declined may do better now: other values, or more calls.
  for (sparse_hint_node *node = handle.hints; node; node = node->next) {
    // Identical nodes in the applied list have been ruled out above, so a node that is done and
    // still matches must have been declined. One that is still pending is passed over, and the new
    // hint gets a node of its own.
    if (node->applied != &applied || !node->done || !identical(*node, hint)) continue;
    // The assignment below replaces the whole node, so the link to the rest of the chain has to be
    // carried over first or the nodes behind it would be lost. It also replaces `done` with the
    // fresh hint's value, which makes run_optimizers try the node again.
    hint.next = node->next;
    hint.applied = &applied;
    *node = hint;
    // The node has kept its place in handle.hints, so there is nothing to allocate or link.
    return sparse_success;
  }
  // The new node belongs to the handle once it is linked in. If the allocation fails, the handle
  // is left as it was.
  auto *node = allocate_array<sparse_hint_node>(1);
  if (!node) return sparse_alloc_failed;
  *node = hint;
  // Must come after the copy, which would overwrite it. run_optimizers uses this address to put
  // the node into the right list without knowing its kind.
  node->applied = &applied;
  // New nodes go to the front, so run_optimizers meets the latest hint first.
  node->next = handle.hints;
  handle.hints = node;
  return sparse_success;
}

// Checks what the caller passed before add_hint_node changes anything. A null handle is reported
// ahead of bad arguments. A hint that isn't for a solve is accepted even if the handle has no
// data; optimize is the one to report that.
static sparse_status set_hint(const hint_kind &kind, sparse_handle *handle, const sparse_hint_node &hint) {
  if (!handle) return sparse_not_initialized;
  // An expected count of 1 is the least that is accepted; zero and negative counts are refused.
  if (!known_operation(hint.operation) || !valid_descr(hint.descr) || hint.expected_calls < 1)
    return sparse_invalid_value;
  // Layout and column count are looked at for these kinds only; the others leave both at their
  // initial values.
  if (kind.dense) {
    const bool known_layout = hint.layout == sparse_row_major || hint.layout == sparse_column_major;
    if (!known_layout || hint.columns < 1) return sparse_invalid_value;
  }
  if (kind.solve) {
    // A general matrix names no triangle or diagonal to solve with.
    if (hint.descr.type == sparse_general) return sparse_invalid_value;
    // Comes after the checks of the arguments, so an invalid descriptor is reported as such even
    // if the handle has no data.
    if (!handle->data) return sparse_internal_error;
    if (handle->rows != handle->cols) return sparse_invalid_value;
  }
  return add_hint_node(*handle, kind, hint);
}

// The macro stands for the parameter list, which brings the names handle, operation, descr and
// expected_calls into scope. The order of the checks decides what a caller sees: some hints are
// accepted without effect before the remaining arguments have been examined.
static sparse_status set_lu_smoother_hint ZELK_SPARSE_HINT(index_t, sparse_handle, ) {
  if (!handle) return sparse_not_initialized;
  // There is no preparation for complex values. This test comes first, so for such a matrix even
  // an unknown operation or a count of 0 yields success.
  if (is_complex_type(handle->data_type)) return sparse_success;
  if (!known_operation(operation) || !valid_descr(descr) || expected_calls < 1) return sparse_invalid_value;
  // Transposed operations are valid but have no preparation. As this precedes the type check, a
  // transposed hint with a symmetric type succeeds, while the same type with the operation
  // sparse_as_is is refused below.
  if (operation != sparse_as_is) return sparse_success;
  if (descr.type != sparse_general) return sparse_invalid_value;
  return add_hint_node(*handle, lu_smoother,
                       {.operation = operation, .descr = descr, .expected_calls = expected_calls});
}

// Takes no operation, unlike the other hints. Valid arguments always lead to success, except when
// the memory for a node runs out, but only one combination of them is recorded.
static sparse_status set_sorv_hint ZELK_SPARSE_SOR_HINT(index_t, sparse_handle, ) {
  if (!handle) return sparse_not_initialized;
  // A range test, which relies on the kinds of sweep being numbered without gaps from first to
  // last.
  if (sor_type < sparse_sor_first || sor_type > sparse_sor_last) return sparse_invalid_value;
  if (!valid_descr(descr) || expected_calls < 1) return sparse_invalid_value;
  // The one case that there is a preparation for.
  const bool prepared = sor_type == sparse_sor_first && descr.type == sparse_symmetric && descr.fill == sparse_full &&
                        descr.diag == sparse_unit;
  // For instance, a symmetric matrix with unit diagonal whose fill isn't sparse_full is accepted
  // here and leaves no node.
  if (!prepared) return sparse_success;
  // The operation keeps its initial value, the same for every such hint, so identical compares
  // these nodes correctly. It can't cause a transposition either, because complete_forms passes
  // over symmetric types.
  return add_hint_node(*handle, sorv, {.descr = descr, .expected_calls = expected_calls, .sor_type = sor_type});
}

// ---- optimize ----

// Gives a record that is missing, all zeros.
template <class Record> static bool complete(Record *&record) {
  // A record that exists is left untouched, so repeated calls keep what it holds. The result is
  // false only if the allocation failed.
  if (!record) record = allocate_record<Record>();
  return record;
}

// Brings every record that the optimizers may rely on into being, before any of them runs. The
// calls with two arguments go to another overload, which works on one form of the matrix.
static bool complete_records(sparse_handle &handle) {
  // A COO handle needs only its record of indices; the rest concerns the other formats.
  if (handle.format == sparse_coo) return complete(handle.coo->indices);
  const bool complex = is_complex_type(handle.data_type);
  // The transposed form is optional, so its absence counts as complete.
  return complete_records(*handle.data, complex) && (!handle.data_t || complete_records(*handle.data_t, complex));
}

// Arrays of its own, and transposed forms, as far as the hints want them.
static void complete_forms(sparse_handle &handle) {
  // optimize has made sure that data isn't null before it calls this.
  const sparse_matrix_data &m = *handle.data;
  bool untransposed = false;
  // Goes over all hints, those already dealt with included, since their operations still count
  // when the forms are made anew.
  for (const sparse_hint_node *node = handle.hints; node; node = node->next)
    untransposed |= node->operation == sparse_as_is;
  // Copies only what the handle doesn't own yet, and only if there is a hint at all. If
  // three_array is set and every hint is for a transposed operation, the caller's arrays are left
  // alone; one more hint with sparse_as_is makes the copy necessary.
  if (m.copyable && !m.owned && handle.hints && (!m.three_array || untransposed))
    ZELK_CORE_SPARSE(copy_sparse_matrix)(&handle);
  for (const sparse_hint_node *node = handle.hints; node; node = node->next) {
    // A symmetric matrix equals its transpose and a Hermitian one its conjugate transpose, so
    // neither gets a second form.
    const bool symmetric = node->descr.type == sparse_symmetric || node->descr.type == sparse_hermitian;
    if (node->operation == sparse_as_is || symmetric) continue;
    // The flag was cleared by optimize, so here it tells whether an earlier hint of this same pass
    // has already produced a transposed form. If so, a later failure keeps that form; if not, any
    // form left from an earlier pass is dropped.
    if (ZELK_CORE_SPARSE(transposeMatrix)(&handle, node->operation) == sparse_success)
      handle.has_prepared_data_t = 1;
    else if (!handle.has_prepared_data_t)
      free_transposed(handle); // it may be out of date
  }
}

// Tries each pending hint once. The optimizers share one workspace, and a node that succeeds is
// put at the front of its kind's list while it also stays in handle.hints.
static void run_optimizers(sparse_handle &handle, sparse_opt_workspace &workspace) {
  for (sparse_hint_node *node = handle.hints; node; node = node->next) {
    if (node->done) continue;
    // Success without a result counts as declined: the node isn't listed, and add_hint_node may
    // use it again when the same hint is given later.
    if (node->optimizer(&handle, node, &workspace) == sparse_success && node->result) {
      node->next_applied = *node->applied;
      *node->applied = node;
    }
    // Set whatever the outcome, so the next call of optimize doesn't repeat the attempt. A failed
    // optimizer isn't reported to the caller, as the matrix can be used without the preparation.
    node->done = 1;
  }
}

// The order matters: records first, then copies and transposed forms, then the optimizers, which
// find both in place. It may be called again after further hints; only pending ones are run then.
static sparse_status optimize(sparse_handle *handle) {
  if (!handle) return sparse_not_initialized;
  if (!handle->data) return sparse_internal_error;
  // Starts with null buffers. They are scratch memory for all optimizers of this call and don't
  // outlive it.
  sparse_index_buffers slots = {};
  sparse_opt_workspace workspace = {&slots, 1};
  // Returning here leaks no scratch memory, because the workspace hasn't been handed to anyone
  // yet.
  if (!complete_records(*handle)) return sparse_alloc_failed;
  // What the caller has written into his arrays since the last time counts now.
  handle->has_prepared_data_t = 0;
  // Copies and transposed forms are made only if the caller allowed it by the memory hint.
  // Otherwise the flag cleared above stays 0.
  if (handle->format != sparse_coo && handle->memory_hint == sparse_copy_arrays) complete_forms(*handle);
  run_optimizers(*handle, workspace);
  // Only after the last optimizer, since each of them may use buffers that an earlier one left in
  // the workspace.
  for (void *&buffer : slots.buffers) release(buffer);
  return sparse_success;
}

// ---- settings ----

static sparse_status set_qr_hint ZELK_SPARSE_SETTING(index_t, sparse_handle, ) {
  // The record for QR is created on the first call, whatever the value. Only the value 0 sets the
  // flag; any other succeeds without changing it, and nothing here clears it again.
  if (!handle) return sparse_not_initialized;
  if (!complete(handle->qr)) return sparse_alloc_failed;
  if (value == 0) handle->qr->hint_flag = 1;
  return sparse_success;
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// The argument serves twice: HINT(mv) defines the public set_mv_hint and passes the constant mv,
// which is found through the using directive above. Layout and columns aren't filled in, which is
// fine as long as the kind isn't dense.
#define HINT(kind)                                                                                                     \
  sparse_status ZELK_SPARSE(set_##kind##_hint) ZELK_SPARSE_HINT(index_t, sparse_handle, ) {                            \
    return set_hint(kind, handle, {.operation = operation, .descr = descr, .expected_calls = expected_calls});         \
  }
// Does the same for kinds with a dense operand and also passes on the layout and the column count,
// which set_hint then insists on.
#define DENSE_HINT(kind)                                                                                               \
  sparse_status ZELK_SPARSE(set_##kind##_hint) ZELK_SPARSE_DENSE_HINT(index_t, sparse_handle, ) {                      \
    return set_hint(kind, handle,                                                                                      \
                    {.operation = operation,                                                                           \
                     .descr = descr,                                                                                   \
                     .expected_calls = expected_calls,                                                                 \
                     .layout = layout,                                                                                 \
                     .columns = columns});                                                                             \
  }

// The macro has to match the `dense` flag of the constant: mm and sm need DENSE_HINT, or set_hint
// would check a layout and a column count that nobody has supplied.
HINT(mv)
HINT(dotmv)
HINT(sv)
HINT(symgs)
DENSE_HINT(mm)
DENSE_HINT(sm)

sparse_status ZELK_SPARSE(set_lu_smoother_hint) ZELK_SPARSE_HINT(index_t, sparse_handle, ) {
  // Calls the static function of the same purpose in the namespace, which takes its parameters
  // from the same macro, so the two lists can't drift apart.
  return set_lu_smoother_hint(handle, operation, descr, expected_calls);
}
// The kind of sweep comes before the handle in this parameter list, unlike in the other setters.
sparse_status ZELK_SPARSE(set_sorv_hint) ZELK_SPARSE_SOR_HINT(index_t, sparse_handle, ) {
  return set_sorv_hint(sor_type, handle, descr, expected_calls);
}

sparse_status ZELK_SPARSE(optimize) ZELK_SPARSE_OF_HANDLE(index_t, sparse_handle, ) { return optimize(handle); }

// Only stores the choice. It takes effect at the next optimize, which makes copies and transposed
// forms only under sparse_copy_arrays; going back to sparse_keep_arrays doesn't undo here what was
// made before.
sparse_status ZELK_SPARSE(set_memory_hint) ZELK_SPARSE_SETTING(index_t, sparse_handle, ) {
  if (!handle) return sparse_not_initialized;
  if (value != sparse_keep_arrays && value != sparse_copy_arrays) return sparse_invalid_value;
  handle->memory_hint = value;
  return sparse_success;
}

sparse_status ZELK_SPARSE(set_qr_hint) ZELK_SPARSE_SETTING(index_t, sparse_handle, ) {
  return set_qr_hint(handle, value);
}

// Refuses every mode, and does so without looking at the handle.
sparse_status ZELK_SPARSE(set_verbose_mode) ZELK_SPARSE_VERBOSE(index_t, sparse_handle, ) {
  (void)mode;
  return sparse_not_supported;
}

sparse_status ZELK_SPARSE(get_error_info) ZELK_SPARSE_ERROR_INFO(index_t, sparse_handle, ) {
  // A null info is reported in the same way as a null handle, not as an invalid value. Nothing is
  // written through info.
  return handle && info ? sparse_success : sparse_not_initialized;
}

// Fills an array of settings with its defaults and needs no matrix. The caller must provide room
// for at least 128 entries, as the length can't be checked here.
sparse_status ZELK_SPARSE(ee_init) ZELK_SPARSE_EE_INIT(index_t, sparse_handle, ) {
  if (!parameters) return sparse_invalid_value;
  // Clearing comes first, since it would otherwise wipe out the three values set below. The
  // remaining 125 entries stay zero.
  for (int i = 0; i < 128; ++i) parameters[i] = 0;
  parameters[1] = 6;
  parameters[5] = 512;
  parameters[6] = 1;
  return sparse_success;
}

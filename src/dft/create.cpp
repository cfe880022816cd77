// Creation, copies and the end of descriptors.
#include <algorithm>
#include <atomic>
#include <cstring>
#include <iterator>

#include "core/zelk_core.h"
#include "core/zelk_core_dft.h"
#include "dft/node.h"
#include "kpx/kpx.h"

namespace zelk::dft {

// The table is the core library's to fill, and it stands before any descriptor does.
static const dfti_services *services() {
  static dfti_services table;
  static int32_t lock;
  static std::atomic<bool> filled;
  // The acquire pairs with the release store below: a thread that sees `filled` set also sees the
  // whole table, and later calls don't take the lock.
  if (!filled.load(std::memory_order_acquire)) {
    zelk_serv_lock(&lock);
    // Another thread may have filled the table while this one waited. Relaxed is enough, as the
    // lock already orders the two.
    if (!filled.load(std::memory_order_relaxed)) {
      zelk_dft_fill_services(&table);
      // The core library may leave this entry null, and then the general query stands in. It has
      // to be set before `filled` is.
      if (!table.cache_size) table.cache_size = zelk_serv_get_cache_size;
      filled.store(true, std::memory_order_release);
    }
    zelk_serv_unlock(&lock);
  }
  return &table;
}

// The record at `node` and its dimensions.
static void release_record(dfti_node *node) {
  // Memory from an arena isn't given back piece by piece, so neither the record nor its dimensions
  // are released here.
  if (node->flags2 & DFT_IN_ARENA) return;
  for (dfti_dims *array : {&node->dims, &node->batch, &node->idims, &node->ibatch}) dims_free(array);
  release(node);
}

// The record goes last, because uncommit still reads the chain, the backend and the buffers from
// it. It is called through the node, so set_defaults must have run before.
void destroy(dfti_node *node) {
  if (!node) return;
  node->uncommit(node);
  release_record(node);
}

// The template arguments must match the slot the pointer comes from, since the void pointer has
// lost its type.
template <class T, kpx_data data> static void release_spec(void **spec) {
  if (*spec) kpx_dft_free<T, data>(static_cast<kpx_dft_spec<T> *>(*spec));
  *spec = nullptr;
}

// Takes a node back to its settings: what a commit made is released, while dimensions, scales and
// strides stay. Released pointers become null, so a second call finds nothing more to free.
void uncommit(dfti_node *node) {
  // The next node uncommits itself in turn, so this one call takes down the whole chain behind the
  // node.
  if (node->next) node->next->destroy(node->next);
  node->next = nullptr;
  // The backend's hook runs while the specs and buffers of the node still exist.
  if (node->bkd && node->bkd->uncommit) node->bkd->uncommit(node->bkd, node);
  node->bkd = nullptr;
  if (node->fourstep && node->fourstep_release) {
    node->fourstep_release(node);
    node->fourstep = nullptr;
    node->fourstep_release = nullptr;
  }
  node->committed_data = 0;
  node->work_size = node->max_work_size = 0;
  release_spec<double, kpx_data::interleaved>(&node->spec_c_d);
  release_spec<float, kpx_data::interleaved>(&node->spec_c_s);
  release_spec<double, kpx_data::split>(&node->spec_split_d);
  release_spec<float, kpx_data::split>(&node->spec_split_s);
  release_spec<double, kpx_data::real>(&node->spec_r_d);
  release_spec<float, kpx_data::real>(&node->spec_r_s);
  for (void **buffer : {&node->aux_buffer1, &node->aux_buffer0}) {
    if (*buffer) release(*buffer);
    *buffer = nullptr;
  }
  node->status = DFT_NOT_COMMITTED;
  // make_inner tells by a null compute_forward that no backend took the node, so no old pointer
  // may survive here.
  node->compute_forward = node->compute_backward = nullptr;
  // The other flags, such as DFT_FWD_STRIDES_SET, belong to the settings and outlive the commit.
  node->flags &= ~(DFT_KERNEL_ONLY | DFT_4STEP_SINGLE | DFT_ABREAST);
}

// An empty record: a new one, or the one at `handle` where creation is only measured.
static dfti_node *new_record(dfti_node **handle, dfti_mem_arena *arena) {
  dfti_bump_state *const state = state_of(arena);
  // Without a state, an arena that only measures has nothing to allocate from, and the heap isn't
  // used in its place.
  if (state || !only_measures(arena)) {
    if (auto *node = static_cast<dfti_node *>(get_zeros(sizeof(dfti_node), 64, state))) {
      if (state) node->flags2 = DFT_IN_ARENA;
      return node;
    }
  }
  // When measuring, the caller's own record is used again. Otherwise getting here means that
  // memory ran out.
  if (!only_measures(arena) || !*handle) return nullptr;
  dfti_node *const node = *handle;
  node->uncommit(node);
  // The dimension arrays are carried over, because a measuring arena gives no new ones and
  // dims_alloc then depends on their capacity. DFT_IN_ARENA stays too, as it says who owns the
  // memory. All else is wiped.
  dfti_node kept = {};
  kept.dims = node->dims;
  kept.batch = node->batch;
  kept.idims = node->idims;
  kept.ibatch = node->ibatch;
  kept.flags2 = node->flags2 & DFT_IN_ARENA;
  *node = kept;
  return node;
}

// Sets dense strides with the first dimension running fastest: lengths 4, 3, 2 get strides 1, 4,
// 12. On failure the arrays made so far stay in the node for the caller to release.
static int32_t new_dims(dfti_node *node, int32_t rank, const int64_t *lengths, dfti_mem_arena *arena) {
  for (dfti_dims *array : {&node->dims, &node->idims}) {
    if (const int32_t status = dims_alloc(array, rank, arena)) return status;
    // Unsigned, so that huge lengths wrap around instead of being undefined behaviour.
    uint64_t stride = 1;
    for (int32_t i = 0; i < rank; ++i) {
      array->entries[i] = {lengths[i], int64_t(stride), int64_t(stride), 0, 0};
      stride *= uint64_t(lengths[i]);
    }
  }
  for (dfti_dims *array : {&node->batch, &node->ibatch}) {
    if (const int32_t status = dims_alloc(array, 1, arena)) return status;
    // One transform, at distance 0.
    array->entries[0] = {1, 0, 0, 0, 0};
  }
  return DFT_OK;
}

// Fields not named here keep what they had, so the record must come in zeroed, apart from the
// arrays that new_record kept.
static void set_defaults(dfti_node *node) {
  node->uncommit = uncommit;
  node->destroy = destroy;
  node->methods = &node_methods;
  node->services = services();
  std::memcpy(node->magic, "DFT", 4);
  node->status = DFT_NOT_COMMITTED;
  node->packed_format = DFT_FORMAT_UNSET;
  node->complex_storage = node->conj_even_storage = DFT_PAIRS;
  node->real_storage = DFT_SPLIT;
  node->placement = DFT_IN_PLACE;
  node->workspace = DFT_WORKSPACE_ALLOWED;
  node->ordering = DFT_ORDERING;
  node->transposition = DFT_TRANSPOSITION;
  node->thread_setting = 1;
  node->forward_scale = node->backward_scale = 1;
  node->core_setting = 2;
}

// Copies the settings and not the commit: the new node has no chain, specs, buffers or compute
// functions. It lies on the heap even if the source is in an arena, and the handle is written on
// success alone.
int32_t copy(dfti_node *from, dfti_node **handle) {
  auto *node = static_cast<dfti_node *>(get_zeros(sizeof(dfti_node), 64));
  if (!node) return DFT_NO_MEMORY;
  set_defaults(node);
  static constexpr dfti_dims dfti_node::*arrays[] = {&dfti_node::dims, &dfti_node::batch, &dfti_node::idims,
                                                     &dfti_node::ibatch};
  for (dfti_dims dfti_node::*array : arrays) {
    // If the third array fails, destroy frees the first two. It can be called this early because
    // set_defaults has already put uncommit in place.
    if (dims_copy(&(node->*array), &(from->*array), dims_view::same, nullptr)) {
      destroy(node);
      return DFT_NO_MEMORY;
    }
  }
  auto take = [&](auto... field) { ((node->*field = from->*field), ...); };
  take(&dfti_node::domain, &dfti_node::precision, &dfti_node::bkdlist, &dfti_node::services, &dfti_node::rank,
       &dfti_node::internal_rank, &dfti_node::n_transforms, &dfti_node::layout_mode);
  take(&dfti_node::packed_format, &dfti_node::complex_storage, &dfti_node::real_storage, &dfti_node::conj_even_storage,
       &dfti_node::placement, &dfti_node::transposition, &dfti_node::workspace, &dfti_node::ordering,
       &dfti_node::options);
  take(&dfti_node::input_offset, &dfti_node::output_offset, &dfti_node::input_distance, &dfti_node::output_distance,
       &dfti_node::fwd_domain_offset, &dfti_node::bwd_domain_offset);
  take(&dfti_node::thread_limit, &dfti_node::thread_setting, &dfti_node::forward_scale, &dfti_node::backward_scale);
  take(&dfti_node::core_word, &dfti_node::core_setting, &dfti_node::inner, &dfti_node::last_core_word);
  std::copy_n(from->core_words, std::size(from->core_words), node->core_words);
  // Flags that a commit sets, such as DFT_KERNEL_ONLY, must not pass to an uncommitted node.
  node->flags = from->flags & DFT_FWD_STRIDES_SET;
  // DFT_IN_ARENA is left out on purpose: with it, release_record would skip this heap record and
  // leak it.
  node->flags2 = from->flags2 & (DFT_BWD_STRIDES_SET | DFT_FWD_DISTANCE_SET | DFT_BWD_DISTANCE_SET);
  *handle = node;
  return DFT_OK;
}

// Creates a one-dimensional descriptor, applies the settings and commits it. The caller gets
// either a committed node, which destroy_inner ends, or null with a status.
int32_t make_inner(dfti_node **inner, int32_t precision, int32_t domain, const inner_settings &settings) {
  *inner = nullptr;
  const bool real = domain == DFT_REAL, single = precision == DFT_SINGLE;
  auto *create = single ? real ? zelk_dft_avx2_dfti_create_sr1d : zelk_dft_avx2_dfti_create_sc1d
                 : real ? zelk_dft_avx2_dfti_create_dr1d
                        : zelk_dft_avx2_dfti_create_dc1d;
  dfti_node *node = nullptr;
  int32_t status = create(&node, settings.length, nullptr);
  if (status) return status;
  node_methods.set_name(node, settings.name, int64_t(std::strlen(settings.name)), ' ');
  node->dims.entries[0].input_stride = settings.input_stride;
  node->dims.entries[0].output_stride = settings.output_stride;
  node->batch.entries[0] = {settings.transforms, settings.input_distance, settings.output_distance, 0, 0};
  node->placement = settings.placement;
  node->forward_scale = settings.forward_scale;
  node->backward_scale = settings.backward_scale;
  node->thread_limit = settings.thread_limit;
  node->packed_format = settings.packed_format;
  // A packed format makes sense with packed storage alone, so the storage follows from it.
  if (settings.packed_format != DFT_FORMAT_UNSET) node->conj_even_storage = DFT_PACKED;
  node->flags |= settings.flags;
  node->inner = 1;
  status = prepare_commit(node);
  if (!status && !node->compute_forward) status = DFT_FAILED; // no backend was asked
  if (status)
    destroy(node);
  else
    *inner = node;
  return status;
}

// Unlike make_inner this doesn't commit. The node keeps the default strides of 1 and a single
// transform, and the caller sets what differs before committing.
int32_t create_split_inner(dfti_node **inner, const dfti_node *node, int64_t length) {
  if (const int32_t status = zelk_dft_avx2_dfti_create_node(inner, node->precision, node->domain, 1, &length, nullptr))
    return status;
  const auto take = [&](auto... field) { (((*inner)->*field = node->*field), ...); };
  take(&dfti_node::complex_storage, &dfti_node::placement, &dfti_node::bkdlist, &dfti_node::services,
       &dfti_node::forward_scale, &dfti_node::backward_scale, &dfti_node::thread_limit, &dfti_node::thread_setting);
  return DFT_OK;
}

void destroy_inner(dfti_node **inner) {
  if (*inner) (*inner)->destroy(*inner);
  *inner = nullptr;
}

} // namespace zelk::dft

using namespace zelk::dft;

// The handle is read as well as written: with a measuring arena it may hold a record to use again,
// so it must be null or point to a valid one.
int32_t zelk_dft_avx2_dfti_create_node(dfti_node **handle, int32_t precision, int32_t domain, int32_t rank,
                                       const int64_t *lengths, dfti_mem_arena *arena) {
  if (rank < 0) return DFT_INVALID;
  dfti_node *const node = new_record(handle, arena);
  if (!node) return DFT_NO_MEMORY;
  set_defaults(node);
  node->arena = arena;
  node->precision = precision;
  node->domain = domain;
  node->rank = rank;
  if (const int32_t status = new_dims(node, rank, lengths, arena)) {
    // When measuring, the record may be the caller's own, still reachable through the handle, so
    // it isn't released.
    if (!only_measures(arena)) release_record(node);
    return status;
  }
  *handle = node;
  return DFT_OK;
}

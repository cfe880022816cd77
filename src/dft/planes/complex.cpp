// Complex data of two to four dimensions: the rows and columns of one plane after another, then the lines along each
// further dimension. Descriptors of one dimension do the work.
#include <algorithm>

#include "dft/backends.h"
#include "dft/compute.h"
#include "dft/install.h"
#include "dft/mixed/mixed.h"
#include "dft/node.h"
#include "dft/share.h"

namespace zelk::dft {

// The inner descriptors belong to the plan. `rows` and last[0] together finish a plane; the others
// run once the planes are done.
struct planes_plan {
  int64_t threads;
  bool one_by_one;    // planes are fewer than threads, so all threads compute each
  dfti_node *rows;    // of a plane, from the input to the output
  dfti_node *last[3]; // along the second to fourth dimension, lines that begin in one row of the output, in place
  bool whole_planes;  // from the third dimension on they begin in one plane, which has no gaps
};

// ---- computing ----

// Planes (dimension 1), or bundles of lines along a later dimension, which begin at the indices from dimension `inner`
// on: a transform has so many.
static int64_t bundles(const dfti_node *node, int dimension, int inner) {
  // With lengths 32 x 20 x 10, dimension 1 has 10 planes. Dimension 2 has 20 bundles of 32 lines
  // if they begin in rows (inner = 1), and a single one of 640 lines if they begin in the plane
  // (inner = 2).
  int64_t count = 1;
  for (int k = inner; k < node->internal_rank; ++k) count *= k == dimension ? 1 : node->idims.entries[k].length;
  return count;
}

// Where one of them begins, counted through all transforms.
template <int64_t dfti_dim::*stride>
static int64_t start_of(const dfti_node *node, int dimension, int inner, int64_t bundle) {
  // The number is taken apart like one of mixed base, the lowest dimension first, and what remains
  // is the transform. With 20 and 6 as the lengths of the second and fourth dimension, bundle 127
  // along the third (inner = 1) has index 7 in the second, 0 in the fourth and belongs to
  // transform 1.
  int64_t start = 0;
  for (int k = inner; k < node->internal_rank; ++k) {
    if (k == dimension) continue;
    const dfti_dim &dim = node->idims.entries[k];
    start += bundle % dim.length * (dim.*stride);
    bundle /= dim.length;
  }
  return start + bundle * (node->ibatch.entries[0].*stride);
}

template <class T, dfti_compute *dfti_node::*direction>
static int32_t compute(dfti_node *node, void *input, void *output, void *, void *, dfti_bump_state *) {
  constexpr int64_t size = 2 * sizeof(T);
  const auto &plan = *static_cast<const planes_plan *>(node->plan);
  // In place the output pointer isn't used at all, and the input's offset holds for both.
  const bool in_place = node->placement == DFT_IN_PLACE;
  void *const x = element(input, node->input_offset, size);
  void *const y = in_place ? x : element(output, node->output_offset, size);
  const auto run = [&](dfti_node *inner, void *from, void *to) {
    return (inner->*direction)(inner, from, to, nullptr, nullptr, nullptr);
  };
  // This has to match the number of lines that make_plan() gave to the descriptors: a whole plane
  // of them for the later dimensions, or one row.
  const auto inner = [&](int dimension) { return dimension > 1 && plan.whole_planes ? 2 : 1; };
  // Bundles are numbered through all transforms, so a range may run from one transform into the
  // next.
  const auto transform = [&](int dimension, int64_t first, int64_t end) -> int32_t {
    for (int64_t i = first; i < end; ++i) {
      void *const to = element(y, start_of<&dfti_dim::output_stride>(node, dimension, inner(dimension), i), size);
      if (dimension == 1) {
        void *const from = element(x, start_of<&dfti_dim::input_stride>(node, dimension, 1, i), size);
        if (const int32_t status = run(plan.rows, from, in_place ? nullptr : to)) return status;
      }
      // In dimension 1 the columns follow at once on the rows of the same plane, while its data
      // are still near. All later work is in place in the output, so the input is read by the rows
      // alone.
      if (const int32_t status = run(plan.last[dimension - 1], to, nullptr)) return status;
    }
    return DFT_OK;
  };

  const int64_t transforms = node->n_transforms;
  // With enough transforms each thread takes whole ones, and the dimensions follow each other
  // within a thread without waiting for the others.
  if (transforms >= plan.threads) {
    return share_out(node, plan.threads, transforms, 1, [&](int64_t first, int64_t end) -> int32_t {
      for (int64_t t = first; t < end; ++t) {
        for (int k = 1; k < node->internal_rank; ++k) {
          const int64_t count = bundles(node, k, inner(k));
          if (const int32_t status = transform(k, t * count, (t + 1) * count)) return status;
        }
      }
      return DFT_OK;
    });
  }
  // Otherwise the threads share one dimension at a time. A line along a later dimension crosses
  // all planes of its transform, so these must be complete before it starts.
  for (int k = 1; k < node->internal_rank; ++k) {
    // If all threads work on each plane, the planes go one after another, and the inner
    // descriptors bring in the threads.
    const int64_t threads = k == 1 && plan.one_by_one ? 1 : plan.threads;
    const int32_t status = share_out(node, threads, transforms * bundles(node, k, inner(k)), 1,
                                     [&](int64_t first, int64_t end) { return transform(k, first, end); });
    if (status) return status;
  }
  return DFT_OK;
}

// ---- commit ----

template <int rank> static bool takes(const dfti_node *node, int64_t least) {
  const dfti_dims &dims = node->idims;
  const dfti_dim *const dim = dims.entries;
  if (node->arena || node->domain != DFT_COMPLEX || node->complex_storage != DFT_PAIRS || dims.count != rank ||
      node->ibatch.count != 1 || dim[0].input_stride != 1 || dim[0].output_stride != 1)
    return false;
  const auto [shortest, longest] =
      std::minmax_element(dim, dim + rank, [](const dfti_dim &a, const dfti_dim &b) { return a.length < b.length; });
  // Lines of other lengths run no faster than on the core commit.
  const bool gains = std::any_of(dim + 1, dim + rank, [](const dfti_dim &d) {
    // The factors are dropped, as only their existence counts. The first dimension isn't asked: 97
    // x 64 gains by its columns of 64, whatever the rows do.
    mixed_factors factors;
    return find_mixed_factors(d.length, &factors);
  });
  if (!gains) return false;
  if (shortest->length < least) return false;
  if constexpr (rank == 2) return true;
  // For one thread, three dimensions of up to 16 points or four of up to 15 are left to others.
  if (node->threads == 1 && longest->length <= (rank == 3 ? 16 : 15)) return false;
  // From the second dimension on the strides must rise strictly on both sides.
  for (int k = 2; k < rank; ++k) {
    if (dim[k - 1].input_stride >= dim[k].input_stride || dim[k - 1].output_stride >= dim[k].output_stride)
      return false;
  }
  return true;
}

// Threads that have something to do, and in two dimensions also enough of it.
template <class T, int rank> static int32_t threads_for(const dfti_node *node) {
  // `group` is the complex numbers in 64 bytes: 4 in double precision, 8 in single.
  const dfti_dim *const dim = node->idims.entries;
  const int64_t transforms = node->n_transforms, group = 64 / (2 * sizeof(T));
  int64_t most = node->threads;
  if constexpr (rank == 2) {
    const int64_t bytes = transforms * dim[0].length * dim[1].length * int64_t(2 * sizeof(T));
    const int64_t touched = node->placement == DFT_IN_PLACE ? bytes : 2 * bytes;
    const int64_t cached = std::max(node->services->group_threads(), 1);
    // A plane of 100 x 100 in double precision has 160000 bytes, which allows 40 threads.
    most = (bytes + 4095) / 4096; // a page each
    // Few transforms that fit into half of the second caches of these threads stay among them.
    if (transforms <= cached && touched <= cache_size(node, 2) * cached / 2) most = std::min(most, cached);
    if (touched <= cache_size(node, 1) / 2) most = 1;
  } else if constexpr (rank == 3) {
    // The planes offer their rows in pieces of two groups, the third dimension its lines by
    // groups. For 64 x 64 x 64 in double precision that is min(64 * 8, 64 * 16) = 512 threads at
    // most.
    const int64_t blocks = std::max<int64_t>(dim[0].length / (2 * group), 1);
    const int64_t groups = std::min(dim[1].length, dim[0].length / group);
    most = transforms * std::min(dim[1].length * blocks, dim[2].length * groups);
  }
  return int32_t(std::min<int64_t>(most, node->threads));
}

template <class T, int rank> static int32_t make_plan(dfti_node *node, planes_plan *plan) {
  // This comes first, because the plan's own threads are taken from it.
  node->threads = threads_for<T, rank>(node);
  const dfti_dim *const dim = node->idims.entries;
  int64_t numbers = node->n_transforms;
  for (int k = 0; k < rank; ++k) numbers *= dim[k].length;
  const bool small = is_small(node, numbers * int64_t(2 * sizeof(T)));
  // Small data are computed by one thread, though the node keeps its count.
  plan->threads = small ? 1 : node->threads;
  // One plane and 8 threads make it true; 8 planes in all, over however many transforms, don't.
  plan->one_by_one = node->n_transforms * bundles(node, 1, 1) < plan->threads;
  // The lines of a whole plane have distance 1 only if its rows follow each other without gaps.
  plan->whole_planes = small && dim[1].output_stride == dim[0].length;
  // Inner descriptors get several threads only where compute() calls them from a single one;
  // elsewhere the threads are already shared out.
  const int32_t threads = plan->one_by_one ? int32_t(plan->threads) : 1;

  int32_t status = make_inner(&plan->rows, node->precision, DFT_COMPLEX,
                              {.length = dim[0].length,
                               .transforms = dim[1].length,
                               .input_distance = dim[1].input_stride,
                               .output_distance = dim[1].output_stride,
                               .placement = node->placement,
                               .thread_limit = threads});
  for (int k = 1; k < rank && !status; ++k) {
    // The scale goes with the last dimension alone, so that it is applied once. The strides of
    // these lines are those of the output on both sides, since the rows have already moved the
    // data there.
    const bool scales = k == rank - 1;
    status = make_inner(&plan->last[k - 1], node->precision, DFT_COMPLEX,
                        {.length = dim[k].length,
                         .input_stride = dim[k].output_stride,
                         .output_stride = dim[k].output_stride,
                         .transforms = dim[0].length * (k > 1 && plan->whole_planes ? dim[1].length : 1),
                         .input_distance = 1,
                         .output_distance = 1,
                         .forward_scale = scales ? node->forward_scale : 1,
                         .backward_scale = scales ? node->backward_scale : 1,
                         .thread_limit = k == 1 ? threads : 1});
  }
  return status;
}

// Each inner descriptor is destroyed before the plan that points to it. In two dimensions last[1]
// and last[2] were never made, which destroy_inner() allows for.
static void free_plan(dfti_node *, planes_plan *plan) {
  destroy_inner(&plan->rows);
  for (dfti_node *&inner : plan->last) destroy_inner(&inner);
  release(plan);
}
constexpr auto end_plan = uncommit_plan<planes_plan, free_plan>;

// A node that doesn't suit is declined before anything is made for it, and the compute functions
// are installed only once the plan is complete.
template <class T, int rank> static int32_t commit(const dfti_bkd *record, dfti_node *node, int64_t least) {
  if (!takes<rank>(node, least)) return DFT_DECLINED;
  if (const int32_t status =
          commit_plan<planes_plan>(record, node, [=](auto *plan) { return make_plan<T, rank>(node, plan); }))
    return status;
  install(node, compute<T, &dfti_node::compute_forward>, compute<T, &dfti_node::compute_backward>);
  return DFT_OK;
}

template <class T, int rank> static int32_t commit(const dfti_bkd *record, dfti_node *node) {
  return commit<T, rank>(record, node, rank == 2 ? 16 : 9);
}

// One plane in single precision may have a side of 8.
static int32_t commit_small(const dfti_bkd *record, dfti_node *node) {
  // The bits of the four numbers are joined, so the remainder is 0 only if each is a multiple of
  // 8: 8 | 24 gives 24 and passes, 8 | 12 gives 12 and leaves 4. The count is tested before the
  // second dimension is read.
  const dfti_dim *const dim = node->idims.entries;
  if (node->precision != DFT_SINGLE || node->n_transforms != 1 || node->forward_scale != 1 ||
      node->backward_scale != 1 || node->idims.count != 2 ||
      (dim[0].length | dim[1].length | dim[1].input_stride | dim[1].output_stride) % 8)
    return DFT_DECLINED;
  return commit<float, 2>(record, node, 8);
}

const dfti_bkd cmd_small_s = {commit_small, end_plan, nullptr};
template <class T> const dfti_bkd backends<T>::cmd_2d = {commit<T, 2>, end_plan, nullptr};
template <class T> const dfti_bkd backends<T>::cmd_3d = {commit<T, 3>, end_plan, nullptr};
template <class T> const dfti_bkd backends<T>::cmd_4d = {commit<T, 4>, end_plan, nullptr};
// The records are static members of a template, so each precision has to be instantiated here for
// other files to link to them.
#define RECORDS(T)                                                                                                     \
  template const dfti_bkd backends<T>::cmd_2d;                                                                         \
  template const dfti_bkd backends<T>::cmd_3d;                                                                         \
  template const dfti_bkd backends<T>::cmd_4d;
RECORDS(float)
RECORDS(double)

} // namespace zelk::dft

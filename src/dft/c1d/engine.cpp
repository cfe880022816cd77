// Batches on the primitives engine, each thread with its share: split storage of any layout, and short vectors of
// pairs.
#include <algorithm>

#include "dft/backends.h"
#include "dft/commit.h"
#include "dft/compute.h"
#include "dft/engine.h"
#include "dft/install.h"
#include "dft/lines/lines.h"
#include "dft/share.h"

namespace zelk::dft {

// Commit functions accept or decline a node, set its kernels and install compute functions. These
// describe input and output as line sets and pass them to `run`, which shares the batch out among
// threads. Each share works on line sets of its own, moved to its first transform, with its own
// work area and buffer. Commit must come first, since compute takes the kernel, strides and batch
// from the node.
struct engine_task {
  dfti_node *node;
  dfti_kernel *kernel;
  line_set from, to;
  int64_t block; // lines that share cache lines
};

static int32_t run(const engine_task &task, int64_t tasks) {
  dfti_node *const node = task.node;
  // Counted in points of the whole batch: 127 transforms of 64 points are 8128 and stay on one
  // thread, while 128 of them are 8192 and are shared out.
  const bool is_short = node->length * node->n_transforms < 1 << 13; // done before other threads have woken up
  return share_out(node, is_short ? 1 : tasks, node->n_transforms, task.block, [&](int64_t first, int64_t end) {
    line_set from = task.from, to = task.to;
    // The task is common to all shares, so each one moves copies.
    from.p += first * from.distance;
    to.p += first * to.distance;
    return with_work_area(node, [&](void *work) {
      line_buffer buffer;
      return run_lines(buffer, {task.kernel, node, work, from.imaginary != 0}, end - first, from, to);
    });
  });
}

// Neighbours in a cache line.
template <class T> static int64_t lines_together(int64_t step, int64_t distance) {
  // Counts the lines whose elements fall into 64 bytes. Floats at distance 3 give 16 / 3 = 5,
  // doubles at distance 1 give 8. Distance 0 counts as 1, and a quotient of 0 for lines far apart
  // is raised to 1. Lines with step 1 lie along the cache lines, so they need no grouping.
  return step == 1 ? 1 : std::clamp<int64_t>(64 / int64_t(sizeof(T)) / std::max<int64_t>(std::abs(distance), 1), 1, 16);
}

// ---- split storage ----

template <class T, kpx_dir dir>
static int32_t compute_split(dfti_node *node, void *re, void *im, void *out_re, void *out_im, dfti_bump_state *) {
  // Commit admits just one entry in each, so these two describe the whole problem.
  const dfti_dim &dim = node->idims.entries[0], &batch = node->ibatch.entries[0];
  const auto lines_of = [&](void *re, void *im, int64_t offset, int64_t step, int64_t distance) {
    return split_lines<T>({element(re, offset, sizeof(T)), element(im, offset, sizeof(T))}, step, distance, dim.length);
  };
  const line_set from = lines_of(re, im, node->input_offset, dim.input_stride, batch.input_stride);
  // `to` starts as a copy of `from`, so in place the results go back with the offset and strides
  // of the input, and those of the output are not read.
  engine_task task = {node, complex_kernel<T>(node, dir), from, from,
                      lines_together<T>(dim.input_stride, batch.input_stride)};
  if (node->placement != DFT_IN_PLACE) {
    task.to = lines_of(out_re, out_im, node->output_offset, dim.output_stride, batch.output_stride);
    // The side with more lines to a cache line decides: with input distance 1 and output distance
    // 4 in doubles, 8 beats 2.
    task.block = std::max(task.block, lines_together<T>(dim.output_stride, batch.output_stride));
  }
  constexpr int64_t least = 256 / sizeof(T); // points that are worth a task
  const int64_t transforms = batch.length;
  // Grouped lines get a task for each block. Otherwise short transforms are put together: 100 of 8
  // points in double precision make 800 / 32 = 25 tasks. Longer ones get a task each.
  return run(task, task.block > 1        ? transforms / task.block
                   : dim.length <= least ? dim.length * transforms / least
                                         : transforms);
}

template <class T> static int32_t commit_split(const dfti_bkd *record, dfti_node *node) {
  // All conditions are tested before `take_over`, so a declined node is left as it was.
  if (node->arena || node->precision != (sizeof(T) == 4 ? DFT_SINGLE : DFT_DOUBLE) || node->domain != DFT_COMPLEX ||
      node->complex_storage != DFT_SPLIT || node->flags & DFT_4STEP_FACTOR || node->idims.count != 1 ||
      node->ibatch.count != 1)
    return DFT_DECLINED;
  take_over(record, node);
  if (const int32_t status = set_engine_kernels<T, kpx_data::split>(node, node)) return status;
  node->max_work_size = node->work_size;
  install_split(node, compute_split<T, kpx_dir::fwd>, compute_split<T, kpx_dir::inv>);
  return DFT_OK;
}

// ---- short vectors ----

template <class T, kpx_dir dir>
static int32_t compute_small(dfti_node *node, void *input, void *output, void *, void *, dfti_bump_state *) {
  // After this line equal pointers mean in place, which the choice of the output distance below
  // relies on.
  if (!output) output = input;
  dfti_kernel *const kernel = complex_kernel<T>(node, dir);
  // A single transform has nothing to share, so it skips the line sets and goes straight to the
  // kernel.
  if (node->n_transforms == 1)
    return with_work_area(node, [=](void *work) { return kernel(input, output, node, work); });
  const dfti_dim &batch = node->ibatch.entries[0];
  using C = complex_of<T>;
  engine_task task = {node, kernel, lines<C>(input, 1, batch.input_stride, node->length),
                      lines<C>(output, 1, output == input ? batch.input_stride : batch.output_stride, node->length), 1};
  return run(task, node->threads);
}

// Threads that are worth waking: a page of data for each at least, and no more than share a cache unless they fill it.
template <class T> static int32_t threads_for(const dfti_node *node) {
  const int64_t transforms = node->n_transforms, bytes = transforms * node->length * 2 * int64_t(sizeof(T));
  // A single transform can't be divided, so it counts as one page however long it is. Otherwise
  // parts of a page count as a whole: 8000 bytes make 2.
  const int64_t pages = transforms < 2 ? transforms : (bytes + 4095) / 4096;
  const int64_t touched = node->placement == DFT_IN_PLACE ? bytes : 2 * bytes;
  const int64_t group = node->services->group_threads();
  int64_t most = std::min(pages, group);
  // Out of place, input and output both count, so 3000 bytes of data touch 6000 and pass this
  // limit. With a group of 4 threads and a cache of 1 MiB, the group is no longer a limit from 2
  // MiB on.
  if (touched <= 4096)
    most = 1;
  else if (touched >= group * node->services->cache_size(2) / 2)
    most = pages;
  return int32_t(std::min<int64_t>(most, node->threads));
}

template <class T> static int32_t commit_small(const dfti_bkd *record, dfti_node *node) {
  const dfti_dim &dim = node->idims.entries[0];
  // `compute_small` applies neither offsets nor strides between elements, so nodes that have them
  // must be turned away here.
  if (node->arena || node->domain != DFT_COMPLEX || node->complex_storage != DFT_PAIRS || node->idims.count != 1 ||
      node->ibatch.count != 1 || dim.length > 4096 || dim.input_stride != 1 || dim.output_stride != 1 ||
      node->input_offset || node->output_offset || node->flags & DFT_4STEP_FACTOR || !kpx_norm_flag(node, nullptr))
    return DFT_DECLINED;
  take_over(record, node);
  if (const int32_t status = set_complex_kernels<T>(node, node)) return status;
  node->max_work_size = node->work_size;
  // Replaces the limit that the node came with; `compute_small` passes the new one on as its
  // number of tasks.
  node->threads = threads_for<T>(node);
  node->compute_forward = compute_small<T, kpx_dir::fwd>;
  node->compute_backward = compute_small<T, kpx_dir::inv>;
  node->layout_mode = node->placement == DFT_IN_PLACE ? 1 : 2;
  node->status = DFT_COMMITTED;
  return DFT_OK;
}

// Neither commit makes a plan of its own, so `let_go` stands where the records in fixed.cpp have a
// function that frees one.
template <class T> const dfti_bkd backends<T>::split_one = {commit_split<T>, let_go, nullptr};
template <class T> const dfti_bkd backends<T>::c1d_small = {commit_small<T>, let_go, nullptr};
#define RECORDS(T)                                                                                                     \
  template const dfti_bkd backends<T>::split_one;                                                                      \
  template const dfti_bkd backends<T>::c1d_small;
RECORDS(float)
RECORDS(double)

} // namespace zelk::dft

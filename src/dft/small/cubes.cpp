// Which descriptors the kernels of small cubes and squares take, and on how many threads.
#include <algorithm>

#include "dft/node.h"
#include "dft/small/columns.h"

namespace zelk::dft {

bool is_small_cube(const dfti_node *node, int rank) {
  const dfti_dims &dims = node->idims;
  const int64_t n = dims.entries[0].length;
  // The last condition declines a single cube of edge 16 or 32 when several threads are at hand.
  // With more transforms, or one thread, such cubes are taken.
  return !node->arena && dims.count == rank && node->ibatch.count == 1 && dims.entries[0].input_stride == 1 &&
         dims.entries[0].output_stride == 1 && node->forward_scale == 1 && node->backward_scale == 1 &&
         ((n >= 1 && n <= 16) || n == 32) &&
         std::all_of(dims.entries, dims.entries + rank, [=](const dfti_dim &dim) { return dim.length == n; }) &&
         !(rank == 3 && n >= 16 && node->n_transforms == 1 && node->threads > 1);
}

int32_t threads_for_cubes(const dfti_node *node, int rank, int64_t size) {
  const int64_t n = node->length, transforms = node->n_transforms;
  // The size is that of all transforms together: 4 cubes of edge 8 with elements of 16 bytes make
  // 4 * 512 * 16 = 32768 bytes.
  if (is_small(node, transforms * (rank == 3 ? n * n * n : n * n) * size)) return 1;
  // A transform isn't divided, so threads beyond their number would have nothing to do.
  return int32_t(std::min<int64_t>(node->threads, transforms));
}

} // namespace zelk::dft

// Complex data.
#include "dft/compute.h"

#include "core/zelk_core_dft.h"
#include "dft/engine.h"
#include "dft/node.h"

namespace zelk::dft {

// Who computes: a driver on this thread, or the core library on several.
struct complex_ways {
  int32_t (*driver)(dfti_node *, void *, int64_t, void *);
  int32_t (*driver_out)(dfti_node *, void *, void *, int64_t, void *);
  int32_t (*threads)(const dfti_par_args *, void *, void *);
  int32_t (*threads_out)(const dfti_par_args *, void *, void *, void *);
};
// Empty for the general case; the four specialisations below hold the functions.
template <class T, kpx_dir dir> static constexpr complex_ways ways = {};
// The names are pasted together: WAYS(double, inv, z, backward) gives zelk_dft_avx2_xzbackward and
// zelk_dft_compute_backward_z_par, each with its `_out` partner.
#define WAYS(T, dir, t, direction)                                                                                     \
  template <> constexpr complex_ways ways<T, kpx_dir::dir> = {                                                         \
      zelk_dft_avx2_x##t##direction, zelk_dft_avx2_x##t##direction##_out, zelk_dft_compute_##direction##_##t##_par,    \
      zelk_dft_compute_##direction##_##t##_out_par};
WAYS(float, fwd, c, forward)
WAYS(float, inv, c, backward)
WAYS(double, fwd, z, forward)
WAYS(double, inv, z, backward)

template <class T> static dfti_kernel *four_step_hook(const dfti_node *node, kpx_dir dir) {
  if constexpr (std::is_same_v<T, float>)
    return dir == kpx_dir::fwd ? node->hook_c_fwd : node->hook_c_bwd;
  else
    return dir == kpx_dir::fwd ? node->hook_z_fwd : node->hook_z_bwd;
}

// Two dimensions in one call: the first node and the next one each supply a kernel and their
// strides. The placement is tested as in set_planes() of the commit, so the function called is the
// one that was installed.
template <class T, kpx_dir dir> static int32_t run_plane(dfti_node *top, void *input, void *output, void *work) {
  dfti_node *const next = top->next;
  const auto &plane = std::is_same_v<T, float> ? top->dft2d_c : top->dft2d_z;
  dfti_kernel *const kernel1 = complex_kernel<T>(top, dir), *const kernel2 = complex_kernel<T>(next, dir);
  if (top->placement == DFT_IN_PLACE)
    return plane.in_place(input, &top->input_stride, &next->input_stride, kernel1, kernel2, top, work);
  return plane.out(input, output, &top->input_stride, &next->input_stride, &top->output_stride, &next->output_stride,
                   kernel1, kernel2, top, work);
}

// Input and output begin at their first elements and are the same in place.
template <class T, kpx_dir dir> static int32_t run(dfti_node *top, void *input, void *output, void *work) {
  // The cheapest way comes first: a lone kernel, then a plane, then a driver on this thread, and
  // threads only for what is left.
  constexpr const complex_ways &way = ways<T, dir>;
  const bool in_place = top->placement == DFT_IN_PLACE;
  if (top->flags & DFT_KERNEL_ONLY) return complex_kernel<T>(top, dir)(input, output, top, work);
  if (top->flags & DFT_2D_ONLY) return run_plane<T, dir>(top, input, output, work);
  // The size of all transforms together, as pairs: 10 of 1000 points in double precision make 10 *
  // 1000 * 16 = 160000 bytes.
  const int64_t bytes = top->total_length * top->n_transforms * int64_t(2 * sizeof(T));
  // Split data stays on this thread whatever its size, so the threaded functions below see pairs
  // only.
  if (top->threads == 1 || top->complex_storage == DFT_SPLIT || is_small(top, bytes)) {
    if (in_place) return way.driver(top, input, top->n_transforms, work);
    return way.driver_out(top, input, output, top->n_transforms, work);
  }
  if (top->internal_rank == 1 && top->n_transforms == 1) {
    // Without a hook, a single transform goes on to the core library's threads like the others.
    // With one, it needs the four-step plan and fails if there is none.
    if (dfti_kernel *const hook = four_step_hook<T>(top, dir))
      return top->fourstep ? hook(input, output, top, work) : int32_t(DFT_FAILED);
  }
  const dfti_par_args args = {top};
  return in_place ? way.threads(&args, input, work) : way.threads_out(&args, input, output, work);
}

// The meaning of the arrays depends on the layout. Pairs go from data1 to data2, or stay in data1.
// Split data has its real and imaginary parts in data1 and data2, and its results go to data3 and
// data4, or back to the same two.
template <class T, kpx_dir dir>
static int32_t compute(dfti_node *top, void *data1, void *data2, void *data3, void *data4, dfti_bump_state *) {
  const bool in_place = top->placement == DFT_IN_PLACE;
  return with_work_area(top, [=](void *work) {
    if (top->complex_storage == DFT_SPLIT) {
      // Offsets count complex elements, which take one T in each split array but two among pairs:
      // in double precision an offset of 3 is 24 bytes here and 48 bytes below.
      auto part = [](void *array, int64_t offset) { return element(array, offset, sizeof(T)); };
      dfti_split from = {part(data1, top->input_offset), part(data2, top->input_offset)}, to = from;
      if (!in_place) to = {part(data3, top->output_offset), part(data4, top->output_offset)};
      // For split data run() gets the addresses of these two descriptions instead of arrays. They
      // live on the stack until it returns.
      return run<T, dir>(top, &from, in_place ? &from : &to, work);
    }
    void *const input = element(data1, top->input_offset, 2 * sizeof(T));
    return run<T, dir>(top, input, in_place ? input : element(data2, top->output_offset, 2 * sizeof(T)), work);
  });
}

template <class T> void set_complex_functions(dfti_node *top) {
  top->compute_forward = compute<T, kpx_dir::fwd>;
  top->compute_backward = compute<T, kpx_dir::inv>;
  // The number of arrays: pairs take 1 in place and 2 otherwise, split data 2 and 4.
  top->layout_mode = (top->placement == DFT_IN_PLACE ? 1 : 2) * (top->complex_storage == DFT_SPLIT ? 2 : 1);
}
template void set_complex_functions<float>(dfti_node *);
template void set_complex_functions<double>(dfti_node *);

} // namespace zelk::dft

// Real data, whose spectrum is packed or complex.
#include "core/zelk_core_dft.h"
#include "dft/compute.h"
#include "dft/engine.h"
#include "dft/node.h"

namespace zelk::dft {

using driver = int32_t(dfti_node *, void *, int64_t, void *);
using driver_out = int32_t(dfti_node *, void *, void *, int64_t, void *);
using threads = int32_t(const dfti_par_args *, void *, void *);
using threads_out = int32_t(const dfti_par_args *, void *, void *, void *);

// Who computes, on this thread or on several. Only packed spectra in place are one array.
struct real_ways {
  // This is the one form with a single array argument. The others take an input and an output
  // pointer even in place, because the two may begin at different bytes of the same array.
  driver *packed;
  driver_out *packed_out, *whole, *whole_out;
  threads *packed_threads;
  threads_out *packed_threads_out, *whole_threads, *whole_threads_out;
};
// The primary template holds null pointers. A type and direction without a WAYS line would still
// compile and then call through null, so a new pair needs its own line below.
template <class T, kpx_dir dir> static constexpr real_ways ways = {};
#define WAYS(T, dir, t, tt, direction)                                                                                 \
  template <> constexpr real_ways ways<T, kpx_dir::dir> = {                                                            \
      zelk_dft_avx2_x##t##direction,                                                                                   \
      zelk_dft_avx2_x##t##direction##_out,                                                                             \
      zelk_dft_avx2_x##tt##direction,                                                                                  \
      zelk_dft_avx2_x##tt##direction##_out,                                                                            \
      zelk_dft_compute_##direction##_##t##_par,                                                                        \
      zelk_dft_compute_##direction##_##t##_out_par,                                                                    \
      zelk_dft_compute_##direction##_##tt##_par,                                                                       \
      zelk_dft_compute_##direction##_##tt##_out_par,                                                                   \
  };
// The third argument names the packed functions and the fourth those with a complex spectrum. The
// fourth turns with the direction, sc forward and cs backward, while the third stays the same.
WAYS(float, fwd, s, sc, forward)
WAYS(float, inv, s, cs, backward)
WAYS(double, fwd, d, dz, forward)
WAYS(double, inv, d, zd, backward)

template <class T> static dfti_2d_real *plane(const dfti_node *top, kpx_dir dir) {
  if constexpr (std::is_same_v<T, float>) return dir == kpx_dir::fwd ? top->dft2d_s_fwd : top->dft2d_s_bwd;
  return dir == kpx_dir::fwd ? top->dft2d_d_fwd : top->dft2d_d_bwd;
}

// Input and output begin at their first elements. In place both lie in one array.
template <class T, kpx_dir dir> static int32_t run(dfti_node *top, void *input, void *output, void *work) {
  constexpr const real_ways &way = ways<T, dir>;
  const bool in_place = top->placement == DFT_IN_PLACE, packed = top->conj_even_storage == DFT_PACKED;
  // Here neither the thread count nor the size is looked at, and no number of transforms is passed
  // on: the kernel gets the two arrays and the node.
  if (top->flags & DFT_KERNEL_ONLY) return real_kernel<T>(top, dir)(input, output, top, work);
  if (top->flags & DFT_2D_ONLY) {
    // The strides are passed by address from the first two nodes of the chain, so DFT_2D_ONLY
    // needs a second node to be there.
    const dfti_node *const next = top->next;
    return plane<T>(top, dir)(input, output, &top->input_stride, &next->input_stride, &top->output_stride,
                              &next->output_stride, top, work);
  }
  // The size is counted in real elements for both directions: 1000 points in 16 float transforms
  // are 1000 * 16 * 4 = 64000 bytes.
  if (top->threads == 1 || is_small(top, top->total_length * top->n_transforms * int64_t(sizeof(T)))) {
    if (packed && in_place) return way.packed(top, input, top->n_transforms, work);
    driver_out *const run = packed ? way.packed_out : in_place ? way.whole : way.whole_out;
    return run(top, input, output, top->n_transforms, work);
  }
  // The arguments live in this stack frame, so the threads have to be done with them when the call
  // returns.
  const dfti_par_args args = {top};
  if (packed && in_place) return way.packed_threads(&args, input, work);
  threads_out *const run = packed ? way.packed_threads_out : in_place ? way.whole_threads : way.whole_threads_out;
  return run(&args, input, output, work);
}

template <class T, kpx_dir dir>
static int32_t compute(dfti_node *top, void *data1, void *data2, void *, void *, dfti_bump_state *) {
  constexpr bool forward = dir == kpx_dir::fwd;
  const bool in_place = top->placement == DFT_IN_PLACE, packed = top->conj_even_storage == DFT_PACKED;
  // For float a spectrum element has 4 bytes when packed and 8 when complex. The offsets below are
  // scaled by this on the spectrum's side.
  const int64_t spectrum = packed ? sizeof(T) : 2 * sizeof(T);
  void *const input = element(data1, top->input_offset, forward ? sizeof(T) : spectrum);
  // Packed in place, the output offset isn't read. With a complex spectrum in place it counts in
  // other units than the input offset: for float with both at 3, a forward transform reads from
  // byte 12 and writes from byte 24.
  void *const output = packed && in_place
                           ? input
                           : element(in_place ? data1 : data2, top->output_offset, forward ? spectrum : sizeof(T));
  return with_work_area(top, [=](void *work) { return run<T, dir>(top, input, output, work); });
}

// Placement and storage are read again at each computation, but layout_mode is fixed here, so this
// has to run again after the placement changes.
template <class T> void set_real_functions(dfti_node *top) {
  top->compute_forward = compute<T, kpx_dir::fwd>;
  top->compute_backward = compute<T, kpx_dir::inv>;
  top->layout_mode = top->placement == DFT_IN_PLACE ? 1 : 2;
}
// The template's body is in this source file, so other files can link to these two instances
// alone.
template void set_real_functions<float>(dfti_node *);
template void set_real_functions<double>(dfti_node *);

} // namespace zelk::dft

// Short real transforms on the primitives engine, one after another on one thread.
#include "dft/engine.h"

#include "dft/backends.h"
#include "dft/compute.h"
#include "dft/install.h"
#include "dft/lines/lines.h"
#include "dft/spectrum.h"

namespace zelk::dft {

// Runs short real transforms of contiguous numbers with the engine's kernels, on one thread.
// commit takes over a suitable node, sets its kernels and then chooses the entry points. compute
// goes through the transforms one after another in a single work area. compute_rows, chosen for
// inner nodes that store pairs, hands them to run_paired and goes back to compute if that
// declines.
template <class T, kpx_dir dir>
static int32_t compute(dfti_node *node, void *input, void *output, void *, void *, dfti_bump_state *) {
  constexpr bool forward = dir == kpx_dir::fwd;
  const int64_t unit = spectrum_unit(node);
  // Distances count reals on the real side and numbers of the spectrum on the other, so the unit
  // applies to the input backward and to the output forward.
  const int64_t in_step = node->input_distance * (forward ? 1 : unit);
  int64_t out_step = node->output_distance * (forward ? unit : 1);
  const bool in_place = !output || output == input;
  if (in_place) {
    output = input;
    if (unit == 1) out_step = in_step; // reals lie over reals
  }
  constexpr int64_t size = sizeof(T);
  dfti_kernel *const kernel = real_kernel<T>(node, dir);
  return with_work_area(node, [=](void *work) {
    return each_transform(node->n_transforms, in_place, static_cast<const char *>(input), size * in_step,
                          static_cast<char *>(output), size * out_step,
                          [=](const char *x, char *y) { return kernel(x, y, node, work); });
  });
}

// Rows of another backend's array, two at a time.
template <class T, kpx_dir dir>
static int32_t compute_rows(dfti_node *node, void *input, void *output, void *, void *, dfti_bump_state *) {
  // The spectrum is in pairs here, two reals to a number: the units are 1 and 2 forward, 2 and 1
  // backward.
  const int64_t in_unit = dir == kpx_dir::fwd ? 1 : 2, out_unit = 3 - in_unit;
  const line_set from = lines<T>(input, 1, in_unit * node->input_distance, node->length);
  const line_set to = lines<T>(output ? output : input, 1, out_unit * node->output_distance, node->length);
  const int32_t status = run_paired({real_kernel<T>(node, dir), node, nullptr}, node->n_transforms, from, to);
  return status == DFT_DECLINED ? compute<T, dir>(node, input, output, nullptr, nullptr, nullptr) : status;
}

template <class T> static int32_t commit(const dfti_bkd *record, dfti_node *node) {
  const dfti_dim &dim = node->idims.entries[0];
  // Several transforms on several threads are declined, as this backend would run them all on one.
  if (node->arena || node->domain != DFT_REAL || !is_whole(node) || node->idims.count != 1 || node->ibatch.count != 1 ||
      dim.length > 4096 || dim.input_stride != 1 || dim.output_stride != 1 || node->input_offset ||
      node->output_offset || node->flags & DFT_4STEP_FACTOR || !kpx_norm_flag(node, nullptr) ||
      (node->n_transforms > 1 && node->threads > 1))
    return DFT_DECLINED;
  take_over(record, node);
  // The kernels come first: on failure the node gets neither entry points nor the committed
  // status.
  if (const int32_t status = set_engine_kernels<T, kpx_data::real>(node, node)) return status;
  node->max_work_size = node->work_size;
  node->threads = 1;
  const bool rows = node->inner && node->conj_even_storage == DFT_PAIRS;
  node->compute_forward = rows ? compute_rows<T, kpx_dir::fwd> : compute<T, kpx_dir::fwd>;
  node->compute_backward = rows ? compute_rows<T, kpx_dir::inv> : compute<T, kpx_dir::inv>;
  node->layout_mode = node->placement == DFT_IN_PLACE ? 1 : 2;
  node->status = DFT_COMMITTED;
  return DFT_OK;
}

template <class T> const dfti_bkd backends<T>::r1d_small = {commit<T>, let_go, nullptr};
template const dfti_bkd backends<float>::r1d_small;
template const dfti_bkd backends<double>::r1d_small;

} // namespace zelk::dft

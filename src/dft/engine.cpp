/*
 * Binds descriptor nodes to the transforms of the kpx primitives. set_engine_kernels chooses a
 * node's functions by precision, direction and kind of data, then builds the spec they will read,
 * or just counts its memory when the descriptor is being measured. At compute time a kernel takes
 * that spec from the node, runs the primitive and multiplies the result by the node's scale in a
 * second pass. Real data has one more layer, a pair of function pointers in the node that settle
 * which spectrum format is read or written. So setup has to succeed before a kernel runs.
 */
#include "dft/engine.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "dense/runs.h"
#include "dft/node.h"

namespace zelk::dft {

static int32_t status_of(kpx_status status) {
  switch (status) {
  case KPX_OK:
    return DFT_OK;
  case KPX_OUT_OF_MEMORY:
    return DFT_NO_MEMORY;
  case KPX_NULL_POINTER:
    return DFT_INVALID;
  default:
    return DFT_FAILED;
  }
}

// The comparisons are exact, so a scale fits if it equals 1, 1 / n or 1 / sqrt(n) as rounded here
// in double: for n = 1000, 0.001 is taken and 0.00100001 isn't. Just the first dimension is read.
// When nothing fits, `flag` keeps its value and the result is false.
bool kpx_norm_flag(const dfti_node *node, int32_t *flag) {
  const double forward = node->forward_scale, backward = node->backward_scale;
  const double n = double(uint64_t(node->dims.entries[0].length));
  int32_t fitting = 0;
  if (forward == 1 && backward == 1)
    fitting = KPX_SCALE_NONE;
  else if (forward == 1 / n && backward == 1)
    fitting = KPX_SCALE_FWD;
  else if (forward == 1 && backward == 1 / n)
    fitting = KPX_SCALE_INV;
  else if (forward == 1 / std::sqrt(n) && backward == forward)
    fitting = KPX_SCALE_BOTH;
  if (fitting && flag) *flag = fitting;
  return fitting;
}

// ---- the fields of a node, by precision, direction and data ----

template <class T, kpx_data data> static void *&spec_field(dfti_node *node) {
  constexpr bool single = std::is_same_v<T, float>;
  if constexpr (data == kpx_data::interleaved) return single ? node->spec_c_s : node->spec_c_d;
  if constexpr (data == kpx_data::split) return single ? node->spec_split_s : node->spec_split_d;
  if constexpr (data == kpx_data::real) return single ? node->spec_r_s : node->spec_r_d;
}
template <class T, kpx_data data> static const kpx_dft_spec<T> *spec_of(dfti_node *node) {
  return static_cast<const kpx_dft_spec<T> *>(spec_field<T, data>(node));
}

template <class T, kpx_dir dir> static T scale_of(const dfti_node *node) {
  if constexpr (std::is_same_v<T, float>) return dir == kpx_dir::fwd ? node->fwd_scale_s : node->bwd_scale_s;
  return dir == kpx_dir::fwd ? node->fwd_scale_d : node->bwd_scale_d;
}

// The else branch matters: float and double pointers have different types, and a second live
// return would break the deduction of auto.
template <class T> static auto &real_transform(dfti_node *node, kpx_dir dir) {
  if constexpr (std::is_same_v<T, float>)
    return dir == kpx_dir::fwd ? node->real_fwd_s : node->real_bwd_s;
  else
    return dir == kpx_dir::fwd ? node->real_fwd_d : node->real_bwd_d;
}

// ---- complex kernels ----

template <class T, kpx_dir dir>
static int32_t transform_pairs(const void *input, void *output, dfti_node *node, void *work) {
  const kpx_status status = kpx_dft_c<T, dir>(static_cast<const T *>(input), static_cast<T *>(output),
                                              spec_of<T, kpx_data::interleaved>(node), work);
  if (status) return status_of(status);
  const T factor = scale_of<T, dir>(node);
  // The run counts real numbers, two for each complex element: length 1000 scales 2000 values.
  if (factor != 1) scale_run(2 * node->length, factor, static_cast<T *>(output));
  return DFT_OK;
}

template <class T, kpx_dir dir>
static int32_t transform_split(const void *input, void *output, dfti_node *node, void *work) {
  const auto &from = *static_cast<const dfti_split *>(input);
  const dfti_split to = *static_cast<const dfti_split *>(output);
  const kpx_status status =
      kpx_dft_split<T, dir>(static_cast<const T *>(from.re), static_cast<const T *>(from.im), static_cast<T *>(to.re),
                            static_cast<T *>(to.im), spec_of<T, kpx_data::split>(node), work);
  if (status) return status_of(status);
  if (const T factor = scale_of<T, dir>(node); factor != 1)
    for (void *part : {to.re, to.im}) scale_run(node->length, factor, static_cast<T *>(part));
  return DFT_OK;
}

// ---- real kernels ----

static bool has_whole_spectrum(const dfti_node *node) {
  return node->conj_even_storage == DFT_PAIRS || node->packed_format == DFT_CCS;
}

template <class T, kpx_spectrum to> static int32_t forward_to(const T *x, T *y, const void *spec, void *work) {
  return kpx_dft_fwd_r<T, to>(x, y, static_cast<const kpx_dft_spec<T> *>(spec), work);
}
template <class T, kpx_spectrum from> static int32_t backward_from(const T *x, T *y, const void *spec, void *work) {
  return kpx_dft_inv_r<T, from>(x, y, static_cast<const kpx_dft_spec<T> *>(spec), work);
}
// The engine doesn't read this format: X(n/2) moves from the end to the second place.
template <class T> static int32_t backward_from_packed(const T *x, T *y, const void *spec, void *work) {
  const int64_t n = static_cast<const kpx_dft_spec<T> *>(spec)->length;
  const int64_t moved = n % 2 ? 0 : 1;
  // Read first, since in place the move below overwrites it. For n = 8, x holds X0 R1 I1 R2 I2 R3
  // I3 R4; six elements go to y + 2 and R4 to y[1], giving X0 R4 R1 I1 R2 I2 R3 I3. For odd n
  // there is no X(n/2): `moved` is 0 and the order stays.
  const T last = load<T>(x + n - 1);
  if (x != y) store(y, load<T>(x));
  std::memmove(y + 1 + moved, x + 1, size_t(n - 1 - moved) * sizeof(T));
  if (moved) store(y + 1, last);
  // The reordered spectrum lies in y by now, so the transform runs in place there, and an input
  // apart from y is left unchanged.
  return backward_from<T, kpx_spectrum::paired>(y, y, spec, work);
}

template <class T> static bool set_real_transforms(dfti_node *node) {
  auto &forward = real_transform<T>(node, kpx_dir::fwd);
  auto &backward = real_transform<T>(node, kpx_dir::inv);
  // Pairs storage is tested first and so overrides packed_format. When no format fits, the
  // pointers keep their values and the caller reports DFT_UNSUPPORTED.
  if (has_whole_spectrum(node)) {
    forward = forward_to<T, kpx_spectrum::half>;
    backward = backward_from<T, kpx_spectrum::half>;
  } else if (node->packed_format == DFT_PACK) {
    forward = forward_to<T, kpx_spectrum::packed>;
    backward = backward_from_packed<T>;
  } else if (node->packed_format == DFT_PERM) {
    forward = forward_to<T, kpx_spectrum::paired>;
    backward = backward_from<T, kpx_spectrum::paired>;
  } else {
    return false;
  }
  return true;
}

template <class T> static int32_t transform_real_forward(const void *input, void *output, dfti_node *node, void *work) {
  T *const y = static_cast<T *>(output);
  const int32_t status =
      real_transform<T>(node, kpx_dir::fwd)(static_cast<const T *>(input), y, spec_of<T, kpx_data::real>(node), work);
  // The pointer's type returns int32_t, but the number is still the engine's own status and has to
  // be mapped.
  if (status) return status_of(kpx_status(status));
  const T factor = scale_of<T, kpx_dir::fwd>(node);
  // The bool adds one. n = 7 gives 4 complex values, 8 reals, all scaled; n = 8 gives 10 reals, of
  // which 9 are scaled, since the last is the imaginary part of X(4), zero for real input.
  if (factor != 1) scale_run(node->length + has_whole_spectrum(node), factor, y);
  return DFT_OK;
}

template <class T>
static int32_t transform_real_backward(const void *input, void *output, dfti_node *node, void *work) {
  const T *const x = static_cast<const T *>(input);
  T *const y = static_cast<T *>(output);
  const auto *spec = spec_of<T, kpx_data::real>(node);
  int32_t status;
  // The stored pointer would read the half spectrum, so the paired reader is called directly for
  // this case.
  if (node->internal_rank >= 2 && node->placement == DFT_OUT_OF_PLACE && has_whole_spectrum(node)) {
    status = backward_from<T, kpx_spectrum::paired>(x, y, spec, work); // so the drivers hand on their rows
  } else {
    status = real_transform<T>(node, kpx_dir::inv)(x, y, spec, work);
    // In place, the CCS spectrum reached past the n real results; the element right after them is
    // set to zero. It stays outside the scaling below, which covers n elements.
    if (node->packed_format == DFT_CCS && node->placement == DFT_IN_PLACE) store(y + node->length, T(0));
  }
  if (status) return status_of(kpx_status(status));
  if (const T factor = scale_of<T, kpx_dir::inv>(node); factor != 1) scale_run(node->length, factor, y);
  return DFT_OK;
}

// ---- setup ----

// What creation would take from each of the arena's states.
template <class T, kpx_data data> static kpx_status measure_spec(dfti_node *node, const dfti_mem_arena *arena) {
  int32_t spec = 0, init = 0, work = 0;
  const kpx_status status =
      kpx_dft_get_size<T, data>(int32_t(node->length), KPX_SCALE_NONE, node->kpx_hint, &spec, &init, &work);
  if (status) return status;
  // A failed query returns above, before anything is counted; null states of the arena are left
  // out.
  if (arena->descriptor) get_memory(spec, 0, arena->descriptor);
  if (arena->initialisation) get_memory(init, 0, arena->initialisation);
  if (arena->work) get_memory(work, 0, arena->work);
  node->work_size = work;
  return status;
}

template <class T, kpx_data data> static kpx_status make_spec(dfti_node *node) {
  kpx_dft_spec<T> *spec = nullptr;
  // KPX_SCALE_NONE matches the kernels, which multiply by the node's scale themselves; a scaling
  // spec would scale the result twice.
  kpx_status status = kpx_dft_create<T, data>(&spec, int32_t(node->length), KPX_SCALE_NONE, 0);
  if (status) return status;
  // Stored before the next call can fail, so that the node holds the spec even then.
  spec_field<T, data>(node) = spec;
  int32_t work = 0;
  status = kpx_dft_get_buf_size<T, data>(spec, &work);
  // Raised, not set, so a larger need recorded earlier survives.
  node->work_size = std::max<int64_t>(node->work_size, work);
  return status;
}

template <class T, kpx_data data> int32_t set_engine_kernels(dfti_node *node, const dfti_node *top) {
  // Compared as unsigned, so a negative length counts as too long. The test comes before the casts
  // to int32_t when the spec is made.
  if (uint64_t(node->length) > uint64_t(longest_length(node, node->length))) return DFT_TOO_LONG;
  if constexpr (data == kpx_data::interleaved) {
    complex_kernel<T>(node, kpx_dir::fwd) = transform_pairs<T, kpx_dir::fwd>;
    complex_kernel<T>(node, kpx_dir::inv) = transform_pairs<T, kpx_dir::inv>;
  } else if constexpr (data == kpx_data::split) {
    complex_kernel<T>(node, kpx_dir::fwd) = transform_split<T, kpx_dir::fwd>;
    complex_kernel<T>(node, kpx_dir::inv) = transform_split<T, kpx_dir::inv>;
  } else {
    if (!set_real_transforms<T>(node)) return DFT_UNSUPPORTED;
    real_kernel<T>(node, kpx_dir::fwd) = transform_real_forward<T>;
    real_kernel<T>(node, kpx_dir::inv) = transform_real_backward<T>;
  }
  node->kernels_set = 1;
  return status_of(only_measures(top->arena) ? measure_spec<T, data>(node, top->arena) : make_spec<T, data>(node));
}

#define SET(T)                                                                                                         \
  template int32_t set_engine_kernels<T, kpx_data::interleaved>(dfti_node *, const dfti_node *);                       \
  template int32_t set_engine_kernels<T, kpx_data::split>(dfti_node *, const dfti_node *);                             \
  template int32_t set_engine_kernels<T, kpx_data::real>(dfti_node *, const dfti_node *);
SET(float)
SET(double)

} // namespace zelk::dft

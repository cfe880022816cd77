// One long real transform of even length n, as a complex one of m = n/2 points.
#include "dft/backends.h"
#include "dft/install.h"
#include "dft/node.h"
#include "dft/roots.h"
#include "dft/share.h"
#include "dft/spectrum.h"
#include "kpx/real_spectrum.h"
#include "simd/reg.h"

namespace zelk::dft {

// Computes a real transform of n points by reading neighbouring reals as the parts of m complex
// numbers. Forward, the complex transform runs first, and then each pair of outputs k and m - k is
// combined with roots from the table into the real signal's spectrum. Backward does the reverse:
// it prepares the pairs in the output, then runs the complex transform in place there. Numbers 0
// and m are handled apart in both directions, since they come from the first complex number alone.
template <class T> struct half_length_plan {
  dfti_node *forward, *backward; // the latter in place; one descriptor, where both are
  T *table;
};

// Shares out the pairs of numbers k and m - k.
template <class Body> static void share_pairs(const dfti_node *node, const Body &body) {
  // Shares count from 0 but k starts at 1, hence the shift. For n = 16384, m is 8192 and k runs
  // from 1 to 4096, where the last is its own mirror.
  share_out(node, node->threads, node->length / 4, kpx_real_block,
            [&](int64_t first, int64_t end) { body(first + 1, end + 1); });
}

// In place a transform isn't moved: its first numbers must have one place.
static bool is_moved(const dfti_node *node, int64_t reals, int64_t complex) {
  // Offsets count reals on one side and pairs on the other, so a real offset of 6 agrees with a
  // complex offset of 3.
  return node->placement == DFT_IN_PLACE && node->conj_even_storage == DFT_PAIRS && reals != 2 * complex;
}

template <class T>
static int32_t forward(dfti_node *node, void *input, void *output, void *, void *, dfti_bump_state *) {
  const auto &plan = *static_cast<const half_length_plan<T> *>(node->plan);
  const bool in_place = node->placement == DFT_IN_PLACE;
  if (is_moved(node, node->input_offset, node->output_offset)) return DFT_INVALID;
  T *const x = static_cast<T *>(input) + node->input_offset;
  T *const y = in_place ? x : static_cast<T *>(output) + spectrum_unit(node) * node->output_offset;
  dfti_node *const inner = plan.forward;
  if (const int32_t status = inner->compute_forward(inner, x, in_place ? nullptr : y, nullptr, nullptr, nullptr))
    return status;
  const int64_t m = node->length / 2;
  share_pairs(node, [=](int64_t first, int64_t end) {
    kpx_real_post_pairs(y, m, plan.table, kpx_real_table::two_levels, first, end);
  });
  // Numbers 0 and m are both real, the sum and the difference of the parts: 3 and 1 give 4 and 2.
  // Number m lies past the m numbers of the inner transform, so the output needs room for n + 2
  // reals.
  const T re = load<T>(y), im = load<T>(y + 1);
  store(y, re + im);
  store(y + 1, T(0));
  store(y + 2 * m, re - im);
  store(y + 2 * m + 1, T(0));
  return DFT_OK;
}

template <class T>
static int32_t backward(dfti_node *node, void *input, void *output, void *, void *, dfti_bump_state *) {
  const auto &plan = *static_cast<const half_length_plan<T> *>(node->plan);
  const bool in_place = node->placement == DFT_IN_PLACE;
  // Backward the reals are on the output side, so the offsets change places.
  if (is_moved(node, node->output_offset, node->input_offset)) return DFT_INVALID;
  T *const x = static_cast<T *>(input) + spectrum_unit(node) * node->input_offset;
  T *const y = in_place ? x : static_cast<T *>(output) + node->output_offset;
  const int64_t m = node->length / 2;
  // Read before anything is written, because in place y is x. The imaginary parts of these two
  // numbers are not looked at.
  const T first = load<T>(x), last = load<T>(x + 2 * m);
  share_pairs(node, [=](int64_t first, int64_t end) {
    kpx_real_pre_pairs(x, y, m, plan.table, kpx_real_table::two_levels, first, end);
  });
  // Undoes the forward step but for a factor of 2: 4 and 2 give 6 and 2, not 3 and 1. With the m
  // of the inner transform, this makes the usual unscaled factor n.
  store(y, first + last);
  store(y + 1, first - last);
  // The inner transform covers 2m reals, so the one after them would otherwise keep its old
  // spectrum value.
  if (in_place && node->packed_format == DFT_CCS) store(y + 2 * m, T(0));
  dfti_node *const inner = plan.backward;
  return inner->compute_backward(inner, y, nullptr, nullptr, nullptr, nullptr);
}

template <class T> static int32_t make_plan(dfti_node *node, half_length_plan<T> *plan) {
  const int64_t m = node->length / 2;
  // The work on the pairs is linear, so scales given to the inner transform scale the whole
  // result.
  inner_settings settings = {.length = m,
                             .placement = node->placement,
                             .forward_scale = node->forward_scale,
                             .backward_scale = node->backward_scale,
                             .thread_limit = node->threads,
                             .name = "R2C_1D_E|f"};
  if (const int32_t status = make_inner(&plan->forward, node->precision, DFT_COMPLEX, settings)) return status;
  plan->backward = plan->forward;
  // The backward transform runs in place even if the node doesn't, since its input is already in
  // y. Only then is a second descriptor needed.
  if (node->placement != DFT_IN_PLACE) {
    settings.placement = DFT_IN_PLACE;
    settings.name = "R2C_1D_E|b";
    if (const int32_t status = make_inner(&plan->backward, node->precision, DFT_COMPLEX, settings)) return status;
  }
  plan->table = static_cast<T *>(plan_memory(node, kpx_two_levels_length<T>(m) * sizeof(T)));
  if (!plan->table) return DFT_NO_MEMORY;
  kpx_fill_two_levels(plan->table, m, [=](int64_t k) {
    std::pair<T, T> root;
    // The root for k is exp(-i pi k / m), cosine first: k = m/2 gives (0, -1). The quotient is
    // formed in double and rounded once to T.
    sine_and_cosine_of_pi(T(double(-k) / double(m)), &root.second, &root.first);
    return root;
  });
  // The pairs are shared among as many threads as the inner transform has settled on.
  node->threads = plan->forward->threads;
  return DFT_OK;
}

template <class T> static void free_plan(dfti_node *, half_length_plan<T> *plan) {
  // Both pointers may name one descriptor, which must be destroyed once.
  if (plan->backward != plan->forward) destroy_inner(&plan->backward);
  destroy_inner(&plan->forward);
  release(plan->table);
  release(plan);
}

// On one thread the engine is as fast, where it takes the length.
static bool gains(const dfti_node *node, int64_t bytes) {
  return node->length > longest_length(node, node->length) || (node->threads > 1 && !is_small(node, bytes));
}

template <class T> static int32_t commit(const dfti_bkd *record, dfti_node *node) {
  const dfti_dim &dim = node->idims.entries[0];
  // An odd length can't be split into pairs of reals.
  if (node->arena || node->domain != DFT_REAL || !is_whole(node) || node->idims.count != 1 || node->ibatch.count != 1 ||
      node->n_transforms != 1 || dim.length % 2 || dim.length <= (sizeof(T) == 4 ? 8192 : 4096) ||
      dim.input_stride != 1 || dim.output_stride != 1 || !gains(node, dim.length * int64_t(sizeof(T))))
    return DFT_DECLINED;
  const auto make = [=](half_length_plan<T> *plan) { return make_plan(node, plan); };
  if (const int32_t status = commit_plan<half_length_plan<T>>(record, node, make)) return status;
  install(node, forward<T>, backward<T>);
  return DFT_OK;
}

template <class T>
const dfti_bkd backends<T>::r1d_large = {commit<T>, uncommit_plan<half_length_plan<T>, free_plan<T>>, nullptr};
template const dfti_bkd backends<float>::r1d_large;
template const dfti_bkd backends<double>::r1d_large;

} // namespace zelk::dft

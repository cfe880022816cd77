// A descriptor in one line, for verbose mode: layouts that follow from the lengths are left out.
#include "core/zelk_core.h"
#include "dft/node.h"

namespace zelk::dft {

static bool in_place(const dfti_node *node) { return node->placement == DFT_IN_PLACE; }

// What the line says besides the lengths: all strides, and the batch as "*count" with or without its distances, or as
// "vcount" where the transforms are interleaved.
struct shown {
  bool strides, distances, interleaved;
};

// Walks from the innermost dimension outward with the stride that gapless data would have. Lengths
// 4 and 3 expect strides 1 and 4, then a distance of 12 between transforms. The first mismatch
// decides the answer. In place the output's strides and distance aren't compared.
static shown complex_layout(const dfti_node *node) {
  const dfti_dims &dims = node->dims;
  const dfti_dim &batch = node->batch.entries[0], &first = dims.entries[0];
  const bool out = !in_place(node);
  int64_t product = 1;
  for (int32_t i = 0; i < dims.count; ++i) {
    const dfti_dim &dim = dims.entries[i];
    if (dim.input_stride != product || (out && dim.output_stride != product)) {
      // Interleaved means that neighbours in memory belong to different transforms: 8 transforms
      // with a first stride of 8 and a distance of 1 are shown as "v8". This can only show at the
      // first dimension.
      const bool interleaved = i == 0 && first.input_stride == batch.length && batch.input_stride == 1 &&
                               (!out || (first.output_stride == first.input_stride && batch.output_stride == 1));
      return interleaved ? shown{false, false, true} : shown{true, true, false};
    }
    product *= dim.length;
  }
  const bool dense = batch.input_stride == product && (!out || batch.output_stride == product);
  return {false, !dense, false};
}

// Real data forward or backward: the strides of the real side and of its spectrum, whose rows have these lengths.
static shown real_layout(const dfti_node *node) {
  const dfti_dims &dims = node->dims;
  const dfti_dim &batch = node->batch.entries[0];
  // In place a row of reals must have room for its n/2 + 1 complex numbers. For n = 8 that is half
  // = 5 and a row of 10 reals; out of place the row is 8.
  const int64_t half = dims.entries[0].length / 2 + 1, row = in_place(node) ? 2 * half : dims.entries[0].length;
  // Checks one side, chosen by a pointer to the stride member. Only the innermost length differs
  // between the real side and the spectrum; the outer ones are shared. The distance is written on
  // success alone.
  auto matches = [&](int64_t dfti_dim::*stride, int64_t first_length, int64_t *distance) {
    int64_t expected = 1;
    for (int32_t i = 0; i < dims.count; ++i) {
      if (dims.entries[i].*stride != expected) return false;
      expected *= i ? dims.entries[i].length : first_length;
    }
    *distance = expected;
    return true;
  };
  int64_t input, output;
  const auto in = &dfti_dim::input_stride, out = &dfti_dim::output_stride;
  // Either side may be the real one, so both directions are tried. If the first attempt fails
  // halfway, the second writes both distances anew before they count.
  const bool fits = (matches(in, row, &input) && matches(out, half, &output)) ||
                    (matches(in, half, &input) && matches(out, row, &output));
  // Without a fit the distances may be unset; the test of fits comes first and keeps them from
  // being read.
  return {!fits, !fits || batch.input_stride != input || batch.output_stride != output, false};
}

static const char *format_name(int32_t format) {
  return format == DFT_CCS ? "ccs" : format == DFT_PACK ? "pack" : "perm";
}

} // namespace zelk::dft

using namespace zelk::dft;

void zelk_dft_avx2_dfti_verbose(dfti_node *node) {
  // An empty mode string means that nothing is printed. The layout functions read the first
  // dimension, so a node without one must stop here.
  if (!*zelk_serv_verbose_mode() || node->dims.count < 1) return;
  const bool complex = node->domain == DFT_COMPLEX;
  const shown show = complex ? complex_layout(node) : real_layout(node);
  const dfti_dim &batch = node->batch.entries[0];

  char line[512] = "", *end = line;
  size_t budget = sizeof line - 1;
  // Appends to the line: each call starts at the end the last one returned, and the budget goes
  // along by address, so that all pieces share one limit.
  auto add = [&](const char *format, auto... values) {
    end = zelk_serv_sprintf_char_s(end, &budget, format, values...);
  };
  add("FFT(%s%s%s%s", node->precision == DFT_SINGLE ? "s" : "d", complex ? "c" : "r", in_place(node) ? "i" : "o",
      complex && node->complex_storage == DFT_SPLIT ? "/" : "");
  // From the last entry to the first, so the innermost length is printed last: entries of 16 and
  // 32 give "32x16".
  for (int32_t i = node->dims.count - 1; i >= 0; --i) {
    const dfti_dim &dim = node->dims.entries[i];
    add("%Ii", dim.length);
    if (show.strides) add(":%Ii:%Ii", dim.input_stride, dim.output_stride);
    if (i) add("x");
  }
  // A single transform shows neither count nor distances, even if its distance is unusual.
  if (batch.length >= 2) {
    add(show.interleaved ? "v%Ii" : "*%Ii", batch.length);
    if (show.distances) add(":%Ii:%Ii", batch.input_stride, batch.output_stride);
  }
  add(",");
  if (node->forward_scale != 1) add("fScale=%lg,", node->forward_scale);
  if (node->backward_scale != 1) add("bScale=%lg,", node->backward_scale);
  if (!complex && node->conj_even_storage == DFT_PACKED) add("pack=%s,", format_name(node->packed_format));
  if (node->workspace != DFT_WORKSPACE_ALLOWED)
    add("wSpace=%s,", node->workspace == DFT_WORKSPACE_AVOIDED ? "avoid" : "none");
  if (node->options & DFT_INPUT_MAY_CHANGE) add("destruct=allow,");
  int64_t thread_limit;
  node->methods->get_thread_limit(node, &thread_limit);
  // Closes the parenthesis opened by the first piece. The address tells descriptors of the same
  // shape apart.
  add("tLim=%Ii,desc:%p)", thread_limit, static_cast<void *>(node));
  zelk_serv_print_verbose_info(0, line, 0);
}

// Copying stops at the end of the text, at 198 characters or at length, whichever comes first; a
// length of zero or less writes nothing.
int32_t zelk_dft_avx2_dfti_get_version_string(char *buffer, int32_t length) {
  char text[199] = "";
  zelk_serv_get_version_string_c(text, 198);
  for (int32_t i = 0; i < length && i < 198 && text[i]; ++i) buffer[i] = text[i];
  return DFT_OK;
}

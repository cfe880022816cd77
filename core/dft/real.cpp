// The same for real data and their spectra.
#include <vector>

#include "core/dft/share.h"
#include "dft/spectrum.h"
#include "simd/element.h"

using namespace zelk::dft;

namespace {

// What a precision has of everything.
struct real_kernels {
  // Members rather than kernels, because each dimension has its own: rows use top->*real_fwd,
  // columns next->*complex_fwd.
  dfti_kernel *dfti_node::*real_fwd, *dfti_node::*real_bwd, *dfti_node::*complex_fwd, *dfti_node::*complex_bwd;
  // packed spectra
  decltype(zelk_dft_avx2_dz2_c_dft) *rows_forward, *rows_backward, *pairs;
  // For a packed spectrum going backward to another array. Its type must match that of
  // columns_to_pairs, as plane_backward chooses between the two in one expression.
  decltype(zelk_dft_avx2_zd2_r_out_dft) *pairs_out;
  // complex ones
  decltype(zelk_dft_avx2_ddz2_c_out_dft) *rows_to_half;
  // In place on the output, after rows_to_half has filled it.
  decltype(zelk_dft_avx2_z2_r_dft) *columns;
  decltype(zelk_dft_avx2_zzd2_r_out_dft) *columns_to_pairs;
  // The first two dimensions in one pass. Further ones follow with lines_forward, one at a time.
  decltype(zelk_dft_avx2_ddz2_nd_out_par) *planes_forward;
  decltype(zelk_dft_avx2_ddz1_nd_out_par) *lines_forward;
  // The mirror image: lines_backward deals with the outer dimensions first, and this one ends with
  // the first two.
  decltype(zelk_dft_avx2_zzd2_nd_out_par) *planes_backward;
  decltype(zelk_dft_avx2_zzd1_nd_out_par) *lines_backward;
};
// The entries fill real_kernels by position, so their order must be that of its fields. Several
// have the same type, and the compiler wouldn't notice if they were swapped.
#define KERNELS(r, c)                                                                                                  \
  &dfti_node::kernel_##r##_fwd, &dfti_node::kernel_##r##_bwd, &dfti_node::kernel_##c##_fwd,                            \
      &dfti_node::kernel_##c##_bwd, zelk_dft_avx2_##r##c##2_c_dft, zelk_dft_avx2_##c##r##2_c_dft,                      \
      zelk_dft_avx2_##r##c##2_r_dft, zelk_dft_avx2_##c##r##2_r_out_dft, zelk_dft_avx2_##r##r##c##2_c_out_dft,          \
      zelk_dft_avx2_##c##2_r_dft, zelk_dft_avx2_##c##c##r##2_r_out_dft, zelk_dft_avx2_##r##r##c##2_nd_out_par,         \
      zelk_dft_avx2_##r##r##c##1_nd_out_par, zelk_dft_avx2_##c##c##r##2_nd_out_par,                                    \
      zelk_dft_avx2_##c##c##r##1_nd_out_par
// All pointers are null here. Only float and double have real entries.
template <class R> constexpr real_kernels use = {};
template <> constexpr real_kernels use<float> = {KERNELS(s, c)};
template <> constexpr real_kernels use<double> = {KERNELS(d, z)};

dfti_node *last_of(dfti_node *node) {
  while (node->next) node = node->next;
  return node;
}
// The outermost dimension other than `dimension`, to share out among threads while lines run along
// that one. Of three dimensions, numbered from 0, it gives 1 for dimension 2 and 2 for dimension
// 1. There must be at least two.
dfti_node *last_but(dfti_node *top, const dfti_node *dimension) {
  dfti_node *const last = last_of(top);
  return last == dimension ? last->prev : last;
}

// In place: whether each row of the signal and its spectrum have one place, so that every pass stays there.
bool rows_are_shared(const dfti_node *top, const void *input, const void *output, bool forward) {
  if (input != output) return false;
  // A packed spectrum takes the strides of the input, see real_run::to, so its rows coincide by
  // themselves.
  if (top->conj_even_storage != DFT_PAIRS) return true;
  // Strides count real numbers on one side and complex ones on the other. Rows of 8 real numbers
  // have 5 complex ones in their spectrum: they share their place if they are 10 apart as real
  // numbers and 5 as complex ones.
  const auto twice = [=](int64_t in, int64_t out) { return forward ? in == 2 * out : out == 2 * in; };
  if (top->input_stride != 1 || top->output_stride != 1) return false;
  for (const dfti_node *node = top->next; node; node = node->next)
    if (!twice(node->input_stride, node->output_stride)) return false;
  // The distance matters only if there is a second transform.
  return top->n_transforms == 1 || twice(top->input_distance, top->output_distance);
}

// One transform of two and more dimensions, all threads at work on each pass.
template <class R> struct real_run {
  dfti_node *top;
  R *input, *output;
  // For what the calling thread does by itself between the shared passes, and for its own share in
  // them.
  void *work;
  bool in_place;
  // This and `packed` follow from `top`, so they must be declared after it. Whoever makes a
  // real_run gives the five members above.
  dfti_node *next = top->next;
  bool packed = top->conj_even_storage != DFT_PAIRS;

  // Strides of the output. In place a packed spectrum has those of the input.
  int64_t to(const dfti_node *node) const { return packed && in_place ? node->input_stride : node->output_stride; }

  // The library's passes report through a pointer, share_out wants a returned status. It begins as
  // zero, so a pass that writes nothing has succeeded.
  template <class Body> int32_t share(int64_t items, int64_t block, const Body &body) const {
    return share_out(top, items, block, work, [&](int64_t first, int64_t count, void *area) {
      int32_t status = 0;
      body(first, count, area, &status);
      return status;
    });
  }

  // ---- packed spectra, and two dimensions backward ----

  // The rows of the output, which lie there already.
  int32_t rows(decltype(use<R>.rows_forward) body, dfti_kernel *kernel) const {
    // The first is the way from number to number in a row, the second from row to row. Both
    // directions use this, with the pass and the kernel for each.
    const int64_t step = to(top), distance = to(next);
    return share(next->length, 1, [&](int64_t first, int64_t count, void *area, int32_t *status) {
      body(output + first * distance, &step, &distance, &count, kernel, top, status, area);
    });
  }

  // Rows first, then columns. After the rows, columns X(0) and, for even n, X(n/2) are real and
  // get a real transform. Each other one is a pair of columns, real and imaginary parts, and gets
  // a complex transform.
  int32_t packed_forward() const {
    const spectrum_order order = order_of(format_of(top), top->length);
    const int64_t n = top->length, step = to(top), distance = to(next), one = 1;
    dfti_kernel *const kernel = top->*use<R>.real_fwd;
    // The signal is copied first, so that all passes can then work within the output.
    if (!in_place) {
      const int64_t s = top->input_stride;
      for (int64_t i = 0; i < next->length; ++i) {
        const auto *const from = zelk::anywhere(const_cast<const R *>(input) + i * next->input_stride);
        auto *const row = zelk::anywhere(output + i * distance);
        for (int64_t j = 0; j < n; ++j) row[j * step] = from[j * s];
      }
    }
    int32_t status = rows(use<R>.rows_forward, kernel);
    if (status || next->length < 2) return status;
    // For n = 8 both X(0) and X(4) are real columns, for n = 7 only X(0).
    for (int i = 0; i < (n % 2 ? 1 : 2) && !status; ++i) {
      R *const column = output + (i ? order.last * step : 0);
      // The pass for rows does a column, too: `distance` stands where the step goes, and there is
      // just one line.
      use<R>.rows_forward(column, &distance, &one, &one, next->*use<R>.real_fwd, next, &status, work);
    }
    if (status) return status;
    // n = 8 and n = 7 both leave three pairs. Real and imaginary part are neighbours in the row,
    // hence 2 * first.
    return share((n - 1) / 2, 8, [&](int64_t first, int64_t count, void *area, int32_t *failure) {
      use<R>.pairs(output + (order.pair + 2 * first) * step, &step, &distance, &count, next->*use<R>.complex_fwd, top,
                   failure, area);
    });
  }

  // Column X(0) or X(n/2) of a spectrum, from `from` to `column`.
  int32_t real_column(const R *spectrum, R *column, R *line) const {
    // The column is gathered in `line` in the format its kernel expects, transformed there, and
    // written out with the stride of the output. As `line` is complete before anything is written,
    // `column` may lie on top of the spectrum.
    const auto *const from = zelk::anywhere(spectrum);
    const int64_t m = next->length, s = next->input_stride;
    const int32_t format = kernel_format(next);
    const spectrum_order order = order_of(format, m);
    // The stored format is already that of the kernel, so the slots are copied as they are.
    if (packed && format == format_of(next)) {
      for (int64_t i = 0; i < order.slots; ++i) line[i] = from[i * s];
    } else { // pairs, in rows or one above the other
      // Where the imaginary part lies from the real one: a row further down in a packed column,
      // right beside it in complex storage. With s = 10 the real part of number 2 is from[40], and
      // its imaginary part is from[50] or from[41].
      const int64_t apart = packed ? s : 1;
      line[0] = from[0];
      // Only numbers up to the middle are read, as the rest of a real column's spectrum is
      // conjugate to them. For m = 6 these are 1 and 2, and number 3 follows below as from[6 * s].
      for (int64_t k = 1; k <= (m - 1) / 2; ++k) {
        line[order.pair + 2 * k - 2] = from[2 * k * s];
        line[order.pair + 2 * k - 1] = from[2 * k * s + apart];
      }
      if (m % 2 == 0) line[order.last] = from[m * s];
    }
    if (const int32_t status = (next->*use<R>.real_bwd)(line, line, next, work)) return status;
    for (int64_t i = 0; i < m; ++i) zelk::anywhere(column)[i * to(next)] = line[i];
    return 0;
  }

  // The reverse of the forward order: columns first, then rows, since only the last pass yields
  // real numbers.
  int32_t plane_backward() const {
    const int64_t n = top->length, step = to(top), distance = to(next), s = top->input_stride;
    // `in` tells where the numbers lie in the given spectrum, `out` where the kernel for rows
    // looks for them. The column passes write to the places of `out`, so no reordering is needed
    // before the rows. In complex storage with n = 8 and a stride of 1, X(1) begins at real number
    // 2 and X(4) at 8.
    const spectrum_order in = order_of(format_of(top), n), out = order_of(kernel_format(top), n);
    // In complex storage a number of the spectrum is two real ones.
    const int64_t pair = packed ? in.pair * s : 2 * s, following = 2 * s, last = packed ? in.last * s : n * s;
    // One line serves both real columns, which this thread does in turn before the others are
    // shared out.
    R *const line = static_cast<R *>(zelk_serv_allocate((next->length + 2) * sizeof(R), 64));
    if (!line) return DFT_NO_MEMORY;
    int32_t status = real_column(input, output, line);
    if (!status && n % 2 == 0) status = real_column(input + last, output + out.last * step, line);
    if (!status) {
      status = share((n - 1) / 2, 8, [&](int64_t first, int64_t count, void *area, int32_t *failure) {
        R *const from = input + pair + first * following, *const columns = output + (out.pair + 2 * first) * step;
        dfti_kernel *const kernel = next->*use<R>.complex_bwd;
        // A packed spectrum in place is transformed where it lies, and `from` isn't used.
        // Otherwise the pass reads the input and writes the output, and the storage decides which
        // one.
        if (packed && in_place)
          use<R>.pairs(columns, &step, &distance, &count, kernel, top, failure, area);
        else
          (packed ? use<R>.pairs_out : use<R>.columns_to_pairs)(from, columns, &count, kernel, top, failure, area);
      });
    }
    zelk_serv_deallocate(line);
    // Each row takes numbers from every column, so the rows wait for all columns and are skipped
    // after a failure.
    return status ? status : rows(use<R>.rows_backward, top->*use<R>.real_bwd);
  }

  // ---- complex spectra ----

  int32_t forward() const {
    dfti_node *const last = last_of(top);
    int32_t status;
    // Two dimensions have passes of their own, with strides given by address.
    if (last == next) {
      status = share(next->length, 1, [&](int64_t first, int64_t count, void *area, int32_t *failure) {
        // Input strides count real numbers. Those of the output count complex ones, so they are
        // doubled for a pointer to real numbers.
        use<R>.rows_to_half(input + first * next->input_stride, output + 2 * first * next->output_stride,
                            &top->input_stride, &next->input_stride, &top->output_stride, &next->output_stride, &count,
                            top->*use<R>.real_fwd, top, failure, area);
      });
      if (status || next->length < 2) return status;
      // Only the columns of the half spectrum exist: five of them for rows of 8.
      return share(top->half_length, 8, [&](int64_t first, int64_t count, void *area, int32_t *failure) {
        use<R>.columns(output + 2 * first * top->output_stride, &top->output_stride, &next->output_stride, &count,
                       next->*use<R>.complex_fwd, top, failure, area);
      });
    }
    // Three and more dimensions: each item of the outermost one is a set of planes, whose rows and
    // columns are done together.
    status = share(last->length, 1, [&](int64_t first, int64_t count, void *area, int32_t *failure) {
      *failure = use<R>.planes_forward(input + first * last->input_stride, output + 2 * first * last->output_stride,
                                       &count, top->*use<R>.real_fwd, next->*use<R>.complex_fwd, top, area);
    });
    // One pass for each dimension from the third on. Each works on the whole output of the one
    // before, so a failure ends the loop.
    for (dfti_node *node = next->next; node && !status; node = node->next) {
      // Threads can't share out the dimension the lines run along. Of four dimensions, numbered
      // from 0, dimension 2 is shared out by 3, and dimension 3 by 2.
      const dfti_node *const outer = last_but(top, node);
      status = share(outer->length, 1, [&](int64_t first, int64_t count, void *area, int32_t *failure) {
        *failure = use<R>.lines_forward(output + 2 * first * outer->output_stride, &count, &node->dim_index, top,
                                        node->*use<R>.complex_fwd, node, area);
      });
    }
    return status;
  }

  // Along one dimension, from an array with the strides of `chain` to one with `strides`.
  int32_t lines_backward(R *from, R *between, dfti_node *chain, int64_t index,
                         const std::vector<int64_t> &strides) const {
    // `index` counts from 0, the fastest dimension. The input strides of `chain` must describe
    // `from`, while `strides` holds those of `between` by dim_index.
    dfti_node *dimension = chain;
    for (int64_t i = 0; i < index; ++i) dimension = dimension->next;
    const dfti_node *const outer = last_but(chain, dimension);
    const int64_t stride = strides[outer->dim_index];
    return share(outer->length, 1, [&](int64_t first, int64_t count, void *area, int32_t *failure) {
      *failure = use<R>.lines_backward(from + 2 * first * outer->input_stride, between + 2 * first * stride, &count,
                                       &index, dimension->*use<R>.complex_bwd, chain, dimension, area);
    });
  }

  // From the outermost dimension inward: the last one from the input to `between`, those down to
  // the third within `between`, and the first two from there to the output. With three dimensions
  // the middle step falls away.
  int32_t backward() const {
    const int rank = top->internal_rank;
    std::vector<int64_t> strides(rank);
    std::vector<dfti_node> chain; // as top's, for the array between the passes
    R *between = input;
    int64_t stride = 1;
    for (dfti_node *node = top; node; node = node->next) {
      // Out of place the array is dense and counts complex numbers. For 8 x 6 x 4, fastest first,
      // the strides are 1, 5 and 30, and `stride` ends as 120, the size of the whole.
      strides[node->dim_index] = in_place ? node->input_stride : stride;
      stride *= node == top ? top->half_length : node->length;
      if (!in_place) chain.push_back(*node);
    }
    // The copies still point to top's own dimensions, so they are linked to each other. This waits
    // until the vector is full, because adding an element may move the earlier ones.
    for (int i = 0; i < int(chain.size()); ++i) {
      chain[i].input_stride = strides[i];
      chain[i].prev = i ? &chain[i - 1] : nullptr;
      chain[i].next = i + 1 < rank ? &chain[i + 1] : nullptr;
    }
    // Twice the count, as each complex number is two real ones. In place the input itself serves
    // as `between`, and nothing is allocated.
    if (!in_place) between = static_cast<R *>(zelk_serv_allocate(2 * stride * sizeof(R), 4096));
    if (!between) return DFT_NO_MEMORY;
    // This pass still reads the input, so it takes top's strides. The next ones read `between` and
    // need `chain`, unless both are one array.
    int32_t status = lines_backward(input, between, top, rank - 1, strides);
    for (int k = 2; k < rank - 1 && !status; ++k)
      status = lines_backward(between, between, in_place ? top : chain.data(), k, strides);
    if (!status) {
      // The last pass leaves the half spectrum: its offset into `between` is doubled, that into
      // the real output isn't.
      const dfti_node *const last = last_of(top);
      status = share(last->length, 1, [&](int64_t first, int64_t count, void *area, int32_t *failure) {
        *failure = use<R>.planes_backward(between + 2 * first * strides[rank - 1], output + first * last->output_stride,
                                          &count, top, nullptr, area);
      });
    }
    // Reached after a failed pass, too. In place `between` belongs to the caller.
    if (!in_place) zelk_serv_deallocate(between);
    return status;
  }

  int32_t run(bool is_forward) const {
    if (packed && is_forward) return packed_forward();
    if (is_forward) return forward();
    // Two dimensions backward go to plane_backward in either storage.
    return next->next ? backward() : plane_backward();
  }
};

// The driver takes some transforms on one thread. Those that share an array, but not its rows, may overwrite each
// other's input: only the driver knows a way, and for all at once.
template <class R, class Driver>
int32_t run(dfti_node *top, void *input, void *output, bool forward, void *work, const Driver &driver) {
  const bool packed = top->conj_even_storage != DFT_PAIRS, in_place = top->placement == DFT_IN_PLACE;
  if (in_place && !rows_are_shared(top, input, output, forward)) return driver(input, output, top->n_transforms, work);
  // Bytes for each step of a distance: a packed spectrum is counted in real numbers, any other in
  // complex ones.
  const int64_t size = sizeof(R), spectrum = packed ? size : 2 * size;
  // Distances in bytes from here on. Forward in double precision with complex spectra, an input
  // distance of 10 and an output distance of 5 are both 80.
  const int64_t from = top->input_distance * (forward ? size : spectrum);
  const int64_t to = packed && in_place ? from : top->output_distance * (forward ? spectrum : size);
  const bool is_plane = top->internal_rank > 1 && top->next->length > 1;
  // With a transform or more for each thread, whole transforms are shared out. With fewer, they go
  // one after another, and all threads work on each, which takes two dimensions and more than one
  // row. So with 4 threads 3 planes go one by one, and 4 are shared out.
  if (top->n_transforms >= top->threads || !is_plane) {
    // `to` is in bytes already, hence the size of 1. Results 8 bytes apart go in blocks of 16,
    // those 80 apart singly, or in twos if there is an inner dimension.
    const int64_t block = std::max(block_of(to, 1), int64_t(top->inner ? 2 : 1)); // rows may run in pairs
    return share_out(top, top->n_transforms, block, work, [&](int64_t first, int64_t count, void *area) {
      return driver(at(input, first, from), at(output, first, to), count, area);
    });
  }
  for (int64_t i = 0; i < top->n_transforms; ++i) {
    const real_run<R> one = {top, reinterpret_cast<R *>(at(input, i, from)), reinterpret_cast<R *>(at(output, i, to)),
                             work, in_place};
    // The first failure ends the loop, and later transforms are not computed.
    if (const int32_t status = one.run(forward)) return status;
  }
  return 0;
}

} // namespace

// Each entry hands its single-threaded driver to run(), which calls it for a share of the
// transforms or doesn't need it.
#define OUT(name, R, direction, forward, driver)                                                                       \
  int32_t zelk_dft_compute_##direction##_##name##_par ZELK_DFT_PAR_OUT_ARGS {                                          \
    return run<R>(args->node, input, output, forward, work, [&](void *from, void *to, int64_t count, void *area) {     \
      return zelk_dft_avx2_##driver(args->node, from, to, count, area);                                                \
    });                                                                                                                \
  }
// The first entry has one array and passes it as input and output, so its driver ignores the
// second pointer.
#define PACKED(t, R, direction, forward)                                                                               \
  int32_t zelk_dft_compute_##direction##_##t##_par ZELK_DFT_PAR_ARGS {                                                 \
    return run<R>(args->node, data, data, forward, work, [&](void *from, void *, int64_t count, void *area) {          \
      return zelk_dft_avx2_x##t##direction(args->node, from, count, area);                                             \
    });                                                                                                                \
  }                                                                                                                    \
  OUT(t##_out, R, direction, forward, x##t##direction##_out)
// Both entries take an output here. They differ in the driver.
#define PAIRS(t, R, direction, forward)                                                                                \
  OUT(t, R, direction, forward, x##t##direction)                                                                       \
  OUT(t##_out, R, direction, forward, x##t##direction##_out)
PACKED(s, float, forward, true)
PACKED(s, float, backward, false)
PACKED(d, double, forward, true)
PACKED(d, double, backward, false)
PAIRS(sc, float, forward, true)
PAIRS(cs, float, backward, false)
PAIRS(dz, double, forward, true)
PAIRS(zd, double, backward, false)

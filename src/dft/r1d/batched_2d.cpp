// Small real planes that lie side by side, some at a time, so that their numbers stay in the caches: batches of rows
// and of columns, by descriptors of one dimension.
#include <algorithm>

#include "dft/backends.h"
#include "dft/compute.h"
#include "dft/install.h"
#include "dft/node.h"
#include "dft/r1d/batched.h"
#include "dft/share.h"
#include "frame/work.h"
#include "simd/element_register.h"

namespace zelk::dft {

// Transforms batches of real planes whose numbers are interleaved, a group of `together` planes at
// a time, by inner descriptors that each run over the whole group at once. Forward, the rows go
// from input to output and the columns then run in place there. Backward, the columns go first
// into packed memory that belongs to the share, and the rows go from there to the output. commit
// picks the group size before make_plan builds the descriptors, because their strides depend on
// it, and compute shares the groups out among the threads.
struct planes_in_lanes {
  int64_t together;                                  // planes
  dfti_node *rows, *columns;                         // forward, the columns in place
  dfti_node *back_columns, *edge_column, *back_rows; // backward, through memory where planes lie side by side, too
};

static int32_t run(dfti_node *inner, bool forward, void *from, void *to) {
  return (forward ? inner->compute_forward : inner->compute_backward)(inner, from, to, nullptr, nullptr, nullptr);
}

// Each row run turns n reals per plane into n/2 + 1 complex numbers, so the two strides count
// elements of different sizes. A column needs a number from every row, so the columns wait until
// the last row is done.
template <class T> static int32_t forward(const dfti_node *node, const planes_in_lanes &plan, void *x, void *y) {
  const dfti_dim *const dim = node->idims.entries;
  for (int64_t j = 0; j < dim[1].length; ++j) {
    if (const int32_t status = run(plan.rows, true, element(x, dim[1].input_stride * j, sizeof(T)),
                                   element(y, dim[1].output_stride * j, 2 * sizeof(T))))
      return status;
  }
  // The other columns are conjugates of these and aren't stored: for n = 8 there are 5.
  for (int64_t k = 0; k <= dim[0].length / 2; ++k) {
    if (const int32_t status = run(plan.columns, true, element(y, dim[0].output_stride * k, 2 * sizeof(T)), nullptr))
      return status;
  }
  return DFT_OK;
}

// Columns 0 and n1/2 are spectra of real signals: only half of each is read, and the rest follows from it.
template <class T> static void copy_half(const complex_of<T> *from, int64_t from_row, complex_of<T> *to, int64_t to_row,
                                         int64_t n, int64_t width) {
  // Row n - j is the conjugate of row j. For n = 6, rows 0 to 3 are read, row 1 also fills row 5
  // and row 2 fills row 4. Rows 0 and 3 are their own mirrors and must be real, so zeros take the
  // place of their imaginary parts.
  for (int64_t j = 0; 2 * j <= n; ++j) {
    const bool real = j == 0 || 2 * j == n;
    each_register<complex_of<T>>(0, width, [&]<class V>(V, int64_t i) {
      const V x = load<V>(from + from_row * j + i);
      store(to + to_row * j + i, real ? combine_parts(x, V{}) : x);
      if (!real) store(to + to_row * (n - j) + i, negate_imaginary(x));
    });
  }
}

template <class T>
static int32_t backward(const dfti_node *node, const planes_in_lanes &plan, void *x, void *y, complex_of<T> *memory) {
  using C = complex_of<T>;
  const dfti_dim *const dim = node->idims.entries;
  // A row of the memory holds h + 1 numbers for each plane, with the planes side by side: for n =
  // 8 and 16 planes, that is 5 * 16 = 80 complex numbers.
  const int64_t h = dim[0].length / 2, row = (h + 1) * plan.together;
  for (int64_t k = 0; k <= h; ++k) {
    C *const from = static_cast<C *>(x) + dim[0].input_stride * k, *const to = memory + plan.together * k;
    const bool edge = k == 0 || k == h;
    // copy_half has already put an edge column into the memory, so its transform runs in place
    // there. The other columns go from the input to the memory in one step.
    if (edge) copy_half<T>(from, dim[1].input_stride, to, row, dim[1].length, plan.together);
    if (const int32_t status =
            edge ? run(plan.edge_column, false, to, nullptr) : run(plan.back_columns, false, from, to))
      return status;
  }
  // Each row takes a number from every column, so this loop can't be merged with the one above.
  for (int64_t j = 0; j < dim[1].length; ++j) {
    if (const int32_t status =
            run(plan.back_rows, false, memory + row * j, element(y, dim[1].output_stride * j, sizeof(T))))
      return status;
  }
  return DFT_OK;
}

template <class T, bool is_forward>
static int32_t compute(dfti_node *node, void *input, void *output, void *, void *, dfti_bump_state *) {
  constexpr int64_t in_size = (is_forward ? 1 : 2) * sizeof(T), out_size = (is_forward ? 2 : 1) * sizeof(T);
  const auto &plan = *static_cast<const planes_in_lanes *>(node->plan);
  return share_out(node, node->threads, node->n_transforms / plan.together, 1,
                   [=, &plan](int64_t first, int64_t end) -> int32_t {
                     // Room for the half spectra of one group, laid out as backward expects. A
                     // share obtains it once and uses it again for each of its groups, so threads
                     // never write to the same memory. Forward leaves it empty.
                     const int64_t numbers = (node->length / 2 + 1) * node->idims.entries[1].length * plan.together;
                     work<complex_of<T>> memory;
                     if (!is_forward && !(memory = obtain<complex_of<T>>(numbers, 4096))) return DFT_NO_MEMORY;
                     for (int64_t i = first; i < end; ++i) {
                       // Neighbouring planes are one element apart, so group i starts `together` *
                       // i elements in, counted in reals on one side and in complex numbers on the
                       // other.
                       void *const x = element(input, node->input_offset + plan.together * i, in_size);
                       void *const y = element(output, node->output_offset + plan.together * i, out_size);
                       const int32_t status =
                           is_forward ? forward<T>(node, plan, x, y) : backward<T>(node, plan, x, y, memory.get());
                       if (status) return status;
                     }
                     return DFT_OK;
                   });
}

static int32_t make_plan(dfti_node *node, planes_in_lanes *plan) {
  const dfti_dim *const dim = node->idims.entries;
  const int64_t n = dim[0].length, m = dim[1].length, together = plan->together, row = (n / 2 + 1) * together;
  int32_t status = DFT_OK;
  const auto make = [&](dfti_node **inner, int32_t domain, int64_t length, int64_t from, int64_t to, int32_t placement,
                        double forward_scale, double backward_scale) {
    // After a failure the later calls do nothing, so the first bad status is the one returned.
    if (!status)
      status = make_inner(inner, node->precision, domain,
                          {.length = length,
                           .input_stride = from,
                           .output_stride = to,
                           .transforms = together,
                           .input_distance = 1,
                           .output_distance = 1,
                           .placement = placement,
                           .forward_scale = forward_scale,
                           .backward_scale = backward_scale});
  };
  // The node's scale goes to the rows alone, in both directions. The columns have 1, or the result
  // would be scaled twice.
  make(&plan->rows, DFT_REAL, n, dim[0].input_stride, dim[0].output_stride, DFT_OUT_OF_PLACE, node->forward_scale, 1);
  make(&plan->columns, DFT_COMPLEX, m, dim[1].output_stride, dim[1].output_stride, DFT_IN_PLACE, 1, 1);
  // The output stride here, both strides of edge_column and the input stride of back_rows describe
  // the memory that backward addresses by hand. Change them together with `row` there.
  make(&plan->back_columns, DFT_COMPLEX, m, dim[1].input_stride, row, DFT_OUT_OF_PLACE, 1, 1);
  make(&plan->edge_column, DFT_COMPLEX, m, row, row, DFT_IN_PLACE, 1, 1);
  make(&plan->back_rows, DFT_REAL, n, together, dim[0].output_stride, DFT_OUT_OF_PLACE, 1, node->backward_scale);
  return status;
}

static void free_plan(dfti_node *, planes_in_lanes *plan) {
  for (dfti_node **inner : {&plan->rows, &plan->columns, &plan->back_columns, &plan->edge_column, &plan->back_rows})
    destroy_inner(inner);
  release(plan);
}

template <class T> static int32_t commit(const dfti_bkd *record, dfti_node *node) {
  const dfti_dim &batch = node->ibatch.entries[0];
  // The batch must lie with stride 1 on both sides, as the inner descriptors have distance 1, and
  // must fill whole registers, as groups are counted in them.
  if (node->arena || node->domain != DFT_REAL || node->conj_even_storage != DFT_PAIRS || node->idims.count != 2 ||
      node->ibatch.count != 1 || !fits_lanes(node->length) || node->idims.entries[1].length < 4 ||
      batch.input_stride != 1 || batch.output_stride != 1 || batch.length % full_lanes<T> ||
      node->placement == DFT_IN_PLACE)
    return DFT_DECLINED;
  const int64_t groups = batch.length / full_lanes<T>;
  const auto make = [=](planes_in_lanes *plan) {
    // groups & -groups is the lowest set bit, a power of two that divides groups, so no plane is
    // left over. 12 registers of planes make three groups of 4 registers; 16 are capped at 8 and
    // make two.
    plan->together = full_lanes<T> * std::min<int64_t>(groups & -groups, 8);
    return make_plan(node, plan);
  };
  if (const int32_t status = commit_plan<planes_in_lanes>(record, node, make)) return status;
  const int64_t numbers = node->length * node->idims.entries[1].length * batch.length;
  // With one thread share_out calls the body directly for all groups, without parallel_run.
  if (is_small(node, numbers * int64_t(sizeof(T)))) node->threads = 1;
  install(node, compute<T, true>, compute<T, false>);
  return DFT_OK;
}

template <class T>
const dfti_bkd backends<T>::rmd_batched2 = {commit<T>, uncommit_plan<planes_in_lanes, free_plan>, nullptr};
template const dfti_bkd backends<float>::rmd_batched2;
template const dfti_bkd backends<double>::rmd_batched2;

} // namespace zelk::dft

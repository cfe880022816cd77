// Real data of two and three dimensions, whose spectrum is complex. Forward: the rows and columns of each plane, then
// the lines along the third dimension. Backward the same in reverse, by descriptors of one dimension each way.
//
// Rows have N1 real numbers, or h + 1 complex ones, h = N1/2 rounded down. Before the second dimension goes back,
// columns 0 and (N1 even) h are the spectra of real signals, of which only half is read.
#include <algorithm>
#include <cstring>

#include "dense/copies.h"
#include "dft/backends.h"
#include "dft/install.h"
#include "dft/node.h"
#include "dft/share.h"
#include "dft/spectrum.h"
#include "frame/work.h"

namespace zelk::dft {

// A null forward[0] or backward[0] tells compute() that the layout doesn't allow that direction.
// The fields after them serve the way back only.
struct real_planes {
  int64_t threads;
  bool one_by_one; // planes are fewer than threads, so all threads compute each
  // Along the first to third dimension. Those that the layout has no room for are missing.
  dfti_node *forward[3], *backward[3];

  // Backward, N1 being even, column 0 takes in column h, which can't stay in a row of the output. Columns of complex
  // numbers don't fit odd lengths and distances: then whole rows are kept, in place or in memory.
  bool whole_rows;
  // In complex numbers they are half as much, so both have to be even wherever columns are
  // transformed.
  int64_t row, plane;    // distances in real numbers, where the work is done
  dfti_node *last_lines; // column h along the third dimension, in memory
  // Used in two dimensions out of place, and 0 otherwise.
  int64_t copied;        // columns of a plane that are copied to the output first
  dfti_node *others;     // and what transforms the others on their way there
};

// In place, the data at `from` are the ones transformed and `to` is ignored, so callers may pass
// both without asking which case it is.
static int32_t run(dfti_node *inner, bool forward, const void *from, void *to) {
  return (forward ? inner->compute_forward : inner->compute_backward)(
      inner, const_cast<void *>(from), inner->placement == DFT_IN_PLACE ? nullptr : to, nullptr, nullptr, nullptr);
}

// Two real signals side by side are one of complex numbers. Its spectrum takes the place of column 0.
template <class T> static void join_columns(T *first, int64_t row, const T *last, int64_t last_row, int64_t n) {
  // With X = a + bi and Y = c + di in row j, the joined spectrum is X + iY there, and conj(X) + i
  // conj(Y) in row n - j. So 1 + 2i and 3 + 4i give -3 + 5i and 5 + 1i. Rows above n / 2 are
  // written but never read. Row 0, and row n / 2 if n is even, are their own mirror images: their
  // imaginary parts count as 0, and there is no second row to store.
  for (int64_t j = 0; 2 * j <= n; ++j) {
    T *const x = first + row * j;
    const T *const y = last + last_row * j;
    const bool real = j == 0 || 2 * j == n;
    const T a = load<T>(x), b = real ? 0 : load<T>(x + 1), c = load<T>(y), d = real ? 0 : load<T>(y + 1);
    store(x, a - d);
    store(x + 1, b + c);
    if (real) continue;
    store(first + row * (n - j), a + d);
    store(first + row * (n - j) + 1, c - b);
  }
}

// One transform on so many threads.
template <class T> struct real_transform {
  // Holds no data of its own; `plan` is a reference, so the node's plan must outlive it.
  const dfti_node *node;
  const real_planes &plan;
  int64_t threads;
  // In two dimensions n3 is 1, and the steps along the third dimension are left out.
  int64_t n2 = node->idims.entries[1].length, n3 = node->internal_rank == 3 ? node->idims.entries[2].length : 1;

  // Gives each index to one thread. A thread stops at its first failure.
  template <class Body> int32_t each(int64_t count, const Body &body) const {
    return share_out(node, threads, count, 1, [&](int64_t first, int64_t end) -> int32_t {
      for (int64_t i = first; i < end; ++i)
        if (const int32_t status = body(i)) return status;
      return DFT_OK;
    });
  }
  // Where the inner descriptors have the threads, the planes go one by one on the calling thread.
  // The lines along the third dimension still use all threads through each().
  template <class Body> int32_t each_plane(const Body &body) const {
    return real_transform{node, plan, plan.one_by_one ? 1 : threads}.each(n3, body);
  }

  int32_t forward(const T *x, T *y) const {
    const dfti_dim *const dim = node->idims.entries;
    // Input distances count real numbers and output distances complex ones, hence the factor 2.
    // dim[2] is read only if there is a third dimension.
    int32_t status = each_plane([&](int64_t i) {
      const T *const from = n3 > 1 ? x + dim[2].input_stride * i : x;
      T *const to = n3 > 1 ? y + 2 * dim[2].output_stride * i : y;
      const int32_t rows = run(plan.forward[0], true, from, to);
      // The columns are transformed where the rows left them, in the output.
      return rows ? rows : run(plan.forward[1], true, to, to);
    });
    if (!status && n3 > 1)
      status = each(n2, [&](int64_t i) {
        // A job is the h + 1 lines that begin in one row. They cross all planes, so they wait
        // until each_plane() has finished.
        T *const line = y + 2 * dim[1].output_stride * i;
        return run(plan.forward[2], true, line, line);
      });
    return status;
  }

  // The third dimension goes first, then in each plane column h is dealt with, then the columns,
  // then the rows. The rows come last because they alone turn complex numbers into real ones, and
  // because column h has no room in a row of N1 real numbers.
  int32_t backward(const T *x, T *y) const {
    const dfti_dim *const dim = node->idims.entries;
    const int64_t n = node->length, h = n / 2;
    const bool in_place = node->placement == DFT_IN_PLACE;
    work<T> memory;
    // `to` is where the planes are worked on, `waiting` where column h of each plane is kept until
    // it is joined. At most one of them is in memory.
    T *to = y, *waiting = nullptr;
    if (n3 > 1 && !in_place) {
      // Either complete planes, or n2 * n3 complex numbers for column h. In place, and in two
      // dimensions, no memory is needed.
      memory = obtain<T>(plan.whole_rows ? plan.plane * n3 : 2 * n2 * n3, 4096);
      if (!memory) return DFT_NO_MEMORY;
      (plan.whole_rows ? to : waiting) = memory.get();
    }
    if (n3 > 1) {
      const int32_t status = each(n2, [&](int64_t i) {
        // In place the result stays in x, which is the same as `to`, and the row distances agree
        // since with_room() asks for real distances twice the complex ones.
        return run(plan.backward[2], false, x + 2 * dim[1].input_stride * i, to + plan.row * i);
      });
      if (status) return status;
    }
    if (waiting) {
      using C = complex_of<T>;
      // Column h of all planes is gathered as n3 rows of n2 numbers. The input isn't written to,
      // and the lines along the third dimension then run in this memory.
      copy_block<output::buffer>(
          n3, n2, strided<C>(reinterpret_cast<C *>(waiting), n2),
          strided<const C>(reinterpret_cast<const C *>(x) + h, dim[2].input_stride, dim[1].input_stride));
      if (const int32_t status = run(plan.last_lines, false, waiting, waiting)) return status;
    }
    return each_plane([&](int64_t i) {
      T *const plane = to + plan.plane * i;
      // Complete rows have a place for column h, so nothing is joined. Otherwise only columns 0 to
      // h - 1 go on from here.
      if (plan.whole_rows) {
        complete_columns(plane, plan.row, n, n2);
      } else {
        // Out of place in two dimensions, the first columns are copied so that column 0 can be
        // changed in the output and not in the input. Without copied columns the loop ends at
        // once.
        const int64_t from = 2 * dim[1].input_stride;
        for (int64_t j = 0; j < n2 && plan.copied; ++j)
          std::memcpy(plane + plan.row * j, x + from * j, 2 * plan.copied * sizeof(T));
        // In memory, column h of plane i is a row of n2 complex numbers, so its elements are 2
        // real numbers apart. Otherwise it is still in the input: in place, or in two dimensions,
        // where i is 0.
        if (waiting)
          join_columns(plane, plan.row, waiting + 2 * n2 * i, 2, n2);
        else
          join_columns(plane, plan.row, x + plan.plane * i + 2 * h, from, n2);
      }
      // Afterwards column 0 holds the real value of column 0 and, as its imaginary part, that of
      // column h. This is the packed order in which the rows are then read.
      int32_t status = run(plan.backward[1], false, plane, plane);
      // The columns that weren't copied go straight from the input to the output, with no join, as
      // neither column 0 nor h is among them.
      if (!status && plan.others) status = run(plan.others, false, x + 2 * plan.copied, plane + 2 * plan.copied);
      // The rows end in the output, either in place or from the memory; in the first case the last
      // argument is ignored.
      return status ? status : run(plan.backward[0], false, plane, n3 > 1 ? y + dim[2].output_stride * i : y);
    });
  }
};

template <class T, bool forward>
static int32_t compute(dfti_node *node, void *input, void *output, void *, void *, dfti_bump_state *) {
  // Offsets and distances count real numbers on the real side and complex ones on the other: 1 and
  // 2 forward, 2 and 1 backward.
  constexpr int in_unit = forward ? 1 : 2, out_unit = 3 - in_unit;
  const auto &plan = *static_cast<const real_planes *>(node->plan);
  // A commit succeeds if one direction has room, so the other one is refused only when it is
  // called.
  if (!(forward ? plan.forward : plan.backward)[0]) return DFT_INVALID;
  const T *const x = static_cast<const T *>(input) + in_unit * node->input_offset;
  T *const y =
      node->placement == DFT_IN_PLACE ? const_cast<T *>(x) : static_cast<T *>(output) + out_unit * node->output_offset;
  // Threads are used at one level only: over the transforms, or within each of them. make_plan()
  // makes the same choice for the inner descriptors.
  const bool alone = node->n_transforms >= plan.threads; // a thread has whole transforms
  const real_transform<T> one = {node, plan, alone ? 1 : plan.threads};
  return share_out(node, alone ? plan.threads : 1, node->n_transforms, 1, [=](int64_t first, int64_t end) -> int32_t {
    for (int64_t i = first; i < end; ++i) {
      const T *const from = x + in_unit * node->input_distance * i;
      T *const to = y + out_unit * node->output_distance * i;
      if (const int32_t status = forward ? one.forward(from, to) : one.backward(from, to)) return status;
    }
    return DFT_OK;
  });
}

// ---- commit ----

struct directions {
  bool forward, backward;
};

// Which ones have room for their rows and planes: real numbers on one side, complex ones on the other. In place one
// side's distances are twice those of the other.
static directions with_room(const dfti_node *node) {
  // Checks each distance against the space that the dimensions before it fill. For 100 x 20 x 10,
  // rows need 100 real and 51 complex numbers, planes 2000 and 1020. In place the real distance of
  // the rows must then be at least 102.
  const dfti_dims &dims = node->idims;
  const int64_t n = dims.entries[0].length, half = n / 2 + 1;
  const auto fits = [&](int64_t dfti_dim::*reals, int64_t dfti_dim::*complex) {
    int64_t rows = 1;
    for (int k = 1; k < dims.count; ++k) {
      const dfti_dim &dim = dims.entries[k];
      if (dim.*reals < n * rows || dim.*complex < half * rows) return false;
      if (node->placement == DFT_IN_PLACE && dim.*reals != 2 * (dim.*complex)) return false;
      rows *= dim.length;
    }
    return true;
  };
  // Forward has its real numbers in the input, backward in the output.
  return {fits(&dfti_dim::input_stride, &dfti_dim::output_stride),
          fits(&dfti_dim::output_stride, &dfti_dim::input_stride)};
}

template <int rank> static bool takes(const dfti_node *node) {
  const dfti_dims &dims = node->idims;
  const dfti_dim *const dim = dims.entries, &batch = node->ibatch.entries[0];
  if (node->arena || node->domain != DFT_REAL || node->conj_even_storage != DFT_PAIRS || dims.count != rank ||
      node->ibatch.count != 1 || dim[0].input_stride != 1 || dim[0].output_stride != 1)
    return false;
  // Of the sides, the shortest decides whether the work is worth it and the longest whether a
  // single thread should take it on.
  const auto [shortest, longest] =
      std::minmax_element(dim, dim + rank, [](const dfti_dim &a, const dfti_dim &b) { return a.length < b.length; });
  const directions room = with_room(node);
  // One direction with room is enough.
  if (!room.forward && !room.backward) return false;
  // N1 has to be even here, so whole rows are never kept in two dimensions. Several transforms
  // must be at least a row's distance apart on both sides.
  if constexpr (rank == 2) // columns of complex numbers don't fit odd distances of real ones
    return shortest->length >= 16 && dim[0].length % 2 == 0 && !(room.backward && dim[1].output_stride % 2) &&
           (batch.length == 1 ||
            (batch.input_stride >= dim[1].input_stride && batch.output_stride >= dim[1].output_stride));
  // For one thread at least one side must exceed 15, and planes must lie further apart than rows
  // on both sides.
  return shortest->length >= 9 && !(node->threads == 1 && longest->length <= 15) &&
         dim[1].input_stride < dim[2].input_stride && dim[1].output_stride < dim[2].output_stride;
}

// Threads that have something to do, and in two dimensions also enough of it.
template <class T, int rank> static int32_t threads_for(const dfti_node *node) {
  const dfti_dim *const dim = node->idims.entries;
  const int64_t transforms = node->n_transforms, group = 64 / (2 * sizeof(T));
  int64_t most;
  if constexpr (rank == 2) {
    // The quotient is h + 1 columns in groups, rounded up: N1 = 100 has 51 columns, which in
    // double precision make (50 + 4) / 4 = 13 groups. More threads than that, or than rows, would
    // have nothing to do.
    most = transforms * std::min(dim[1].length, (dim[0].length / 2 + group) / group);
    const int64_t numbers = transforms * dim[0].length * dim[1].length;
    const int64_t touched = numbers * int64_t(sizeof(T)) * (node->placement == DFT_IN_PLACE ? 1 : 2);
    const int64_t cache = cache_size(node, 1), available = node->services->thread_count();
    // Data within half of the joint caches of the available threads get no more threads than
    // these, and data within half of one cache get a single one.
    if (touched <= cache * available / 2) most = std::min(most, available);
    if (touched <= cache / 2) most = 1;
  } else {
    most = transforms * std::max(dim[1].length, dim[2].length);
  }
  return int32_t(std::min<int64_t>(most, node->threads));
}

// Only the rows may work out of place; what follows is in place in the output and uses its
// distances. The scale is given to the last dimension, so it is applied once.
static int32_t make_forward(dfti_node *node, real_planes *plan, int32_t threads) {
  const dfti_dim *const dim = node->idims.entries;
  int32_t status = make_inner(&plan->forward[0], node->precision, DFT_REAL,
                              {.length = dim[0].length,
                               .transforms = dim[1].length,
                               .input_distance = dim[1].input_stride,
                               .output_distance = dim[1].output_stride,
                               .placement = node->placement,
                               .thread_limit = threads});
  for (int k = 1; k < node->internal_rank && !status; ++k)
    status = make_inner(&plan->forward[k], node->precision, DFT_COMPLEX,
                        {.length = dim[k].length,
                         .input_stride = dim[k].output_stride,
                         .output_stride = dim[k].output_stride,
                         .transforms = dim[0].length / 2 + 1,
                         .input_distance = 1,
                         .output_distance = 1,
                         .forward_scale = k == node->internal_rank - 1 ? node->forward_scale : 1,
                         .thread_limit = k == 1 ? threads : 1});
  return status;
}

template <class T> static int32_t make_backward(dfti_node *node, real_planes *plan, int32_t threads) {
  const dfti_dim *const dim = node->idims.entries;
  const int64_t n = dim[0].length, h = n / 2, n2 = dim[1].length;
  const bool cube = node->internal_rank == 3, in_place = node->placement == DFT_IN_PLACE, even = n % 2 == 0;
  const int64_t out_plane = cube ? dim[2].output_stride : 0;
  // In two dimensions the distance of the planes is 0 and so doesn't matter.
  plan->whole_rows = !even || dim[1].output_stride % 2 || out_plane % 2;
  // In place, whole rows fit where they are, as the complex side has room for h + 1 numbers. Out
  // of place they need memory with distances of its own.
  const bool apart = plan->whole_rows && !in_place;
  // For N1 = 9 and N2 = 10, h is 4, a row in memory has 10 real numbers and a plane 100.
  plan->row = apart ? 2 * (h + 1) : dim[1].output_stride;
  plan->plane = apart ? plan->row * n2 : out_plane;

  int32_t status = DFT_OK;
  // After a failure the remaining calls do nothing, and the first status is the one returned.
  const auto make = [&](dfti_node **inner, int32_t domain, const inner_settings &settings) {
    if (!status) status = make_inner(inner, node->precision, domain, settings);
  };
  // The third dimension comes first on the way back and carries the scale, for column h as well.
  // If that column has to wait in memory, these lines are only h to a row and `last_lines` does
  // the rest.
  if (cube) {
    make(&plan->backward[2], DFT_COMPLEX,
         {.length = dim[2].length,
          .input_stride = dim[2].input_stride,
          .output_stride = plan->plane / 2,
          .transforms = plan->whole_rows || in_place ? h + 1 : h,
          .input_distance = 1,
          .output_distance = 1,
          .placement = node->placement,
          .backward_scale = node->backward_scale});
    if (!plan->whole_rows && !in_place)
      make(&plan->last_lines, DFT_COMPLEX,
           {.length = dim[2].length,
            .input_stride = n2,
            .output_stride = n2,
            .transforms = n2,
            .input_distance = 1,
            .output_distance = 1,
            .backward_scale = node->backward_scale,
            .thread_limit = int32_t(plan->threads)});
  }
  // Without whole rows there are h columns, since column h has been joined to column 0 by then.
  inner_settings columns = {.length = n2,
                            .input_stride = plan->row / 2,
                            .output_stride = plan->row / 2,
                            .transforms = plan->whole_rows ? h + 1 : h,
                            .input_distance = 1,
                            .output_distance = 1,
                            .backward_scale = cube ? 1 : node->backward_scale,
                            .thread_limit = threads};
  // A group of columns, 4 in double and 8 in single precision, is copied for the sake of column 0.
  // Sides are at least 16, so h is at least 8 and there are always that many.
  if (!cube && !in_place) columns.transforms = plan->copied = 64 / (2 * sizeof(T));
  make(&plan->backward[1], DFT_COMPLEX, columns);
  if (plan->copied && plan->copied < h) {
    // The settings are used again for the other columns, which read the input at its own distance.
    // They keep the scale, because each column passes through just one of the two descriptors.
    columns.input_stride = dim[1].input_stride;
    columns.transforms = h - plan->copied;
    columns.placement = DFT_OUT_OF_PLACE;
    make(&plan->others, DFT_COMPLEX, columns);
  }
  // The input distance counts complex numbers if whole rows are kept, and real numbers if the
  // spectrum is packed, hence the halving in one case only.
  make(&plan->backward[0], DFT_REAL,
       {.length = n,
        .transforms = n2,
        .input_distance = plan->whole_rows ? plan->row / 2 : plan->row,
        .output_distance = dim[1].output_stride,
        .placement = apart ? DFT_OUT_OF_PLACE : DFT_IN_PLACE,
        .thread_limit = threads,
        .packed_format = plan->whole_rows ? DFT_FORMAT_UNSET : DFT_PERM});
  return status;
}

// In most plans some of these are missing, which destroy_inner() allows for. The plan itself goes
// last, because it holds the pointers.
static void free_plan(dfti_node *, real_planes *plan) {
  for (int k = 0; k < 3; ++k) {
    destroy_inner(&plan->forward[k]);
    destroy_inner(&plan->backward[k]);
  }
  for (dfti_node **inner : {&plan->last_lines, &plan->others}) destroy_inner(inner);
  release(plan);
}
constexpr auto end_plan = uncommit_plan<real_planes, free_plan>;

// The order matters: the node's threads, then the plan's, then whether planes are taken one by
// one, as each is derived from the one before.
template <class T, int rank> static int32_t make_plan(dfti_node *node, real_planes *plan) {
  node->threads = threads_for<T, rank>(node);
  const int64_t planes = rank == 3 ? node->idims.entries[2].length : 1;
  const int64_t numbers = node->n_transforms * node->length * node->idims.entries[1].length * planes;
  plan->threads = is_small(node, numbers * int64_t(sizeof(T))) ? 1 : node->threads;
  // Has to be the same test as in compute(), or inner descriptors with several threads would run
  // inside threads that are already shared out.
  const bool alone = node->n_transforms >= plan->threads;
  plan->one_by_one = !alone && planes < plan->threads;
  const int32_t threads = plan->one_by_one ? int32_t(plan->threads) : 1;

  // A direction without room gets no descriptors, and its null pointers are what compute() looks
  // at.
  const directions room = with_room(node);
  const int32_t status = room.forward ? make_forward(node, plan, threads) : int32_t(DFT_OK);
  return !status && room.backward ? make_backward<T>(node, plan, threads) : status;
}

// Nothing is made for a node that is declined, and compute functions are installed for both
// directions, even if only one has room.
template <class T, int rank> static int32_t commit(const dfti_bkd *record, dfti_node *node) {
  if (!takes<rank>(node)) return DFT_DECLINED;
  if (const int32_t status =
          commit_plan<real_planes>(record, node, [=](auto *plan) { return make_plan<T, rank>(node, plan); }))
    return status;
  install(node, compute<T, true>, compute<T, false>);
  return DFT_OK;
}

template <class T> const dfti_bkd backends<T>::rmd_3d = {commit<T, 3>, end_plan, nullptr};
template <class T> const dfti_bkd backends<T>::rmd_2d_even = {commit<T, 2>, end_plan, nullptr};
// Other files can link to these members only if both precisions are instantiated here.
#define RECORDS(T)                                                                                                     \
  template const dfti_bkd backends<T>::rmd_3d;                                                                         \
  template const dfti_bkd backends<T>::rmd_2d_even;
RECORDS(float)
RECORDS(double)

} // namespace zelk::dft

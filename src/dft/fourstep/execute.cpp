// With input index j1 * len2 + j2 and output index k1 + len1 * k2: columns j2 first, then rows k1.
#include <algorithm>

#include "core/zelk_core.h"
#include "dense/copies.h"
#include "dense/runs.h"
#include "dft/engine.h"
#include "dft/fourstep/fourstep.h"
#include "frame/work.h"
#include "rounding/products.h"
#include "zelk_avx2/trans.h"

namespace zelk::dft {

// The elements of a register in reverse order.
template <class V> ZELK_INLINE V reversed(V v) {
  // Complex numbers change places but keep real before imaginary, which is what i ^ 1 is for: with
  // 8 lanes the order is 6 7 4 5 2 3 0 1.
  return pick_lanes<lanes<V>, [](int i) { return lanes<V> - 1 - (i ^ 1); }>(v, v);
}

// Column j of the matrix times its twiddle factors.
template <class T, bool forward> static void twiddle_column(T *x, int64_t n, const T *chirp, int64_t j) {
  // `difference` is c(j - k). The squares leave (j + k)^2 - (j - k)^2 = 4jk, so the product is
  // exp(-2 pi i jk / n) for the whole transform's length n; with j = 2 and k = 3, 25 - 1 = 24 = 4
  // * 6. Backward conjugates the other factor.
  const auto multiply = [=]<class V>(V difference, int64_t k) {
    const V sum = load<V>(chirp + j + k);
    const V factor = forward ? times<T>(sum, conjugate<T>(difference)) : times<T>(conjugate<T>(sum), difference);
    store(x + k, times<T>(load<V>(x + k), factor));
  };
  // c(j - k) = c(k - j) is read forwards where k - j isn't below the mirrored beginning of the table.
  constexpr int64_t width = 32 / sizeof(T);
  // Below `turn` the table is read downwards from c(j), in reversed registers; from there on
  // upwards. Rounding j down keeps registers whole in the first loop, and the second then starts
  // less than a register below c(0), inside the mirrored part. For width 4 and j = 10, turn is 8
  // and the second loop starts at c(-2) = c(2).
  const int64_t turn = j < n ? j / width * width : n;
  each_register<T>(0, turn, [=]<class V>(V, int64_t k) {
    constexpr int64_t count = sizeof(V) / sizeof(T);
    multiply(reversed(load<V>(chirp + j - k - (count - 1))), k);
  });
  each_register<T>(turn, n, [=]<class V>(V, int64_t k) { multiply(load<V>(chirp + k - j), k); });
}

// `count` columns from `first` on, transformed and multiplied. Matrices have a line for each column. Where source and
// destination are the same, columns are whole vectors, and stay in their places.
template <class T> static int32_t transform_columns(const dfti_4step_data &plan, dfti_kernel *kernel, void *inner_work,
                                                    int64_t first, int64_t count, strided<const T> source,
                                                    strided<T> destination, bool forward) {
  const int64_t n = plan.len1, width = std::min(count, four_step_block<T>);
  // Equal start pointers are taken to mean equal layouts as well; the caller has to see to that.
  const bool in_place = source.p == destination.p;
  work<T> block;
  if (!in_place && count > 0 && !(block = obtain<T>(width * plan.ld1, 4096))) return DFT_NO_MEMORY;
  for (int64_t i = 0; i < count; i += width) {
    const int64_t columns = std::min(width, count - i);
    // Out of place, a block of columns is gathered into contiguous vectors for the kernel, at most
    // 32 at a time for 8-byte elements.
    const strided<T> vectors = in_place ? destination.from(i, 0) : strided<T>(block.get(), plan.ld1);
    if (!in_place) copy_block<output::buffer>(columns, n, vectors, source.from(i, 0));
    // first + i + c is the column's number in the whole matrix, which the twiddle factor needs,
    // while source and destination begin at the first column of this call.
    for (int64_t c = 0; c < columns; ++c) {
      T *const x = vectors.from(c, 0).p;
      if (const int32_t status = kernel(x, x, plan.inner1, inner_work)) return status;
      (forward ? twiddle_column<T, true> : twiddle_column<T, false>)(x, n, chirp_of<T>(plan), first + i + c);
    }
    if (!in_place) copy_block<output::buffer>(columns, n, destination.from(i, 0), vectors);
  }
  return DFT_OK;
}

// `count` rows, transformed and scaled. They lie in `rows` already, or come from where they go.
template <class T> static int32_t transform_rows(T *data, int64_t len1, int64_t len2, int64_t ld2, dfti_kernel *kernel,
                                                 int64_t count, dfti_node *inner, void *inner_work, real_of<T> factor,
                                                 T *rows) {
  const int64_t width = std::min(count, four_step_block<T>);
  work<T> block;
  if (!rows && count > 0 && !(block = obtain<T>(width * ld2, 4096))) return DFT_NO_MEMORY;
  for (int64_t i = 0; i < count; i += width) {
    const int64_t together = std::min(width, count - i);
    // Row i begins at data + i and its elements are len1 apart, so element k2 of row k1 sits at k1
    // + len1 * k2: for len1 = 4, element 5 of row 3 is at 23.
    const strided<T> place(data + i, 1, len1), vectors(rows ? rows + i * ld2 : block.get(), ld2);
    if (!rows) copy_block<output::buffer>(together, len2, vectors, place);
    for (int64_t r = 0; r < together; ++r) {
      T *const x = vectors.from(r, 0).p;
      if (const int32_t status = kernel(x, x, inner, inner_work)) return status;
      // The scale is applied here and not to the columns, so it enters once.
      if (factor != 1) scale_run(2 * len2, factor, reinterpret_cast<real_of<T> *>(x));
    }
    copy_block<output::buffer>(together, len2, place, vectors);
  }
  return DFT_OK;
}

// The plan's buffer for one computation at a time, and blocks of their own for others.
template <class T> class row_buffer {
public:
  explicit row_buffer(dfti_4step_data &plan) : plan(plan) {
    zelk_serv_lock(&plan.lock);
    // The lock covers just the test and the setting of `busy`, not the computation. Whoever finds
    // the buffer taken doesn't wait for it but obtains memory; if that fails, get() gives null and
    // the caller must check.
    shared = plan.buffer && !plan.busy;
    if (shared) plan.busy = 1;
    zelk_serv_unlock(&plan.lock);
    if (!shared) own = obtain<T>(plan.len1 * plan.ld2, 4096);
  }
  ~row_buffer() {
    if (!shared) return;
    zelk_serv_lock(&plan.lock);
    plan.busy = 0;
    zelk_serv_unlock(&plan.lock);
  }
  row_buffer(const row_buffer &) = delete;
  row_buffer &operator=(const row_buffer &) = delete;
  T *get() const { return shared ? static_cast<T *>(plan.buffer) : own.get(); }

private:
  dfti_4step_data &plan;
  bool shared;
  work<T> own;
};

static void transpose(zelk_complex_float *x, int64_t rows, int64_t columns) {
  zelk_trans_avx2_zelk_cimatcopy('C', 'T', rows, columns, {1, 0}, x, rows, columns);
}
static void transpose(zelk_complex_double *x, int64_t rows, int64_t columns) {
  zelk_trans_avx2_zelk_zimatcopy('C', 'T', rows, columns, {1, 0}, x, rows, columns);
}

template <class R, kpx_dir dir> int32_t four_steps(const void *input, void *output, dfti_node *node, void *) {
  using T = complex_of<R>;
  constexpr bool forward = dir == kpx_dir::fwd;
  dfti_4step_data &plan = *node->fourstep;
  const int64_t len1 = plan.len1, len2 = plan.len2;
  dfti_kernel *const kernel1 = complex_kernel<R>(plan.inner1, dir), *const kernel2 =
                                                                        complex_kernel<R>(plan.inner2, dir);
  // The columns are finished before the rows begin, so one work area of the larger size serves
  // both inner transforms.
  const int64_t bytes = std::max(plan.inner1->work_size, plan.inner2->work_size);
  const work<char> inner_work = bytes ? obtain<char>(bytes, 4096) : nullptr;
  if (bytes && !inner_work) return DFT_NO_MEMORY;
  const R factor = std::is_same_v<R, float> ? (forward ? node->fwd_scale_s : node->bwd_scale_s)
                                            : R(forward ? node->fwd_scale_d : node->bwd_scale_d);
  const T *const x = static_cast<const T *>(input);
  T *const y = static_cast<T *>(output);

  const auto run = [&](strided<const T> source, strided<T> destination, T *rows) {
    const int32_t status = transform_columns<T>(plan, kernel1, inner_work.get(), 0, len2, source, destination, forward);
    if (status) return status;
    return transform_rows<T>(y, len1, len2, plan.ld2, kernel2, len1, plan.inner2, inner_work.get(), factor, rows);
  };
  const strided<const T> columns(x, 1, len2);
  const strided<T> vectors(y, len1);
  if (plan.mode == 0) {
    const row_buffer<T> buffer(plan);
    if (!buffer.get()) return DFT_NO_MEMORY;
    // A column is stored with its elements ld2 apart, so row k1 lies contiguous at k1 * ld2 and
    // the rows pass needs no gathering. x and y may be the same, as y is first written when the
    // columns are done.
    return run(columns, strided<T>(buffer.get(), 1, plan.ld2), buffer.get());
  }
  // y itself holds the transformed columns between the passes; the rows are then gathered from it
  // in blocks.
  if (x != y) return run(columns, vectors, nullptr);
  // In place, the columns must become contiguous first: element j1 * len2 + j2 goes to j2 * len1 +
  // j1, so for len1 = 4 and len2 = 8 element 13 (j1 = 1, j2 = 5) goes to 21.
  transpose(y, len2, len1);
  return run(vectors, vectors, nullptr);
}
#define KERNELS(R)                                                                                                     \
  template int32_t four_steps<R, kpx_dir::fwd>(const void *, void *, dfti_node *, void *);                             \
  template int32_t four_steps<R, kpx_dir::inv>(const void *, void *, dfti_node *, void *);
KERNELS(float)
KERNELS(double)

template <class T> static int32_t columns_of(void *source, void *destination, dfti_kernel *kernel, int64_t count,
                                             void *inner_work, const dfti_4step_data &plan, int64_t first,
                                             int32_t direction) {
  T *const x = static_cast<T *>(source), *const y = static_cast<T *>(destination);
  const strided<T> vectors(y ? y : x, plan.len1);
  const strided<const T> columns(x, 1, plan.len2);
  // Without a destination of its own the data is taken as already transposed, with columns
  // contiguous and len1 apart.
  const bool in_place = !y || x == y;
  return transform_columns<T>(plan, kernel, inner_work, first, count, in_place ? strided<const T>(vectors) : columns,
                              plan.mode == 0 ? strided<T>(y, 1, plan.ld2) : vectors, direction == 1);
}

} // namespace zelk::dft

using namespace zelk::dft;

// Pass 3 hands over no rows, so they are gathered from `data`, and its inner descriptor is the
// caller's, whereas passes 1 and 2 use the plan's inner1. The kernel's work area comes from the
// caller in both.
#define PASSES(x, R)                                                                                                   \
  int32_t zelk_dft_avx2_##x##_4step_1_2(dfti_node *, int64_t, int64_t, void *source, void *destination,                \
                                        dfti_kernel *kernel, int64_t count, void *work, dfti_4step_data *plan,         \
                                        int64_t first, int32_t direction) {                                            \
    return columns_of<zelk::complex_of<R>>(source, destination, kernel, count, work, *plan, first, direction);         \
  }                                                                                                                    \
  int32_t zelk_dft_avx2_##x##_4step_3(void *data, int64_t len1, int64_t len2, int64_t ld2, dfti_kernel *kernel,        \
                                      int64_t count, dfti_node *inner, void *work, R scale) {                          \
    using T = zelk::complex_of<R>;                                                                                     \
    return transform_rows<T>(static_cast<T *>(data), len1, len2, ld2, kernel, count, inner, work, scale, nullptr);     \
  }
PASSES(xc, float)
PASSES(xz, double)

// Real data of any rank: the drivers, which run whole transforms on the calling thread.
#include "dft/drivers/real.h"

namespace zelk::dft {

template <class R> int32_t real_passes<R>::packed_columns_forward(const real_array<R> &b) {
  dfti_node *const next = node[1];
  const int64_t n = top->length, m = next->length, t = b.stride[0];
  const spectrum_order order = order_of(format_of(top), n);
  const line_axes alone = transforms(b, b);
  for (int i = 0; i < (n % 2 ? 1 : 2); ++i) {
    const line_set from = lines<R>(b.p + (i ? order.last * t : 0), b.stride[1], 0, m);
    line_set to = from;
    to.length = order_of(format_of(top), m).slots;
    const int32_t status = run_grid(buffer, {real_kernel<R>(next, kpx_dir::fwd), next, work}, alone, from, to);
    if (status) return status;
  }
  line_axes axes = alone;
  axes.add((n - 1) / 2, 2 * t);
  return run_grid(buffer, {complex_kernel<R>(next, kpx_dir::fwd), next, work}, axes,
                  pairs<R>(b.p + order.pair * t, b.stride[1], 0, m, t));
}

template <class R> int32_t real_passes<R>::columns_backward(const real_array<R> &a, const real_array<R> &b) {
  dfti_node *const next = node[1];
  const int64_t n = top->length, m = next->length, s = a.stride[0], t = b.stride[0];
  const spectrum_order in = order_of(format_of(top), n), out = order_of(kernel_format(top), n);
  const line_axes alone = transforms(a, b);
  const auto real_column = [&](int64_t from, int64_t to) {
    const line_set column = packed() ? lines<R>(a.p + from, a.stride[1], 0, order_of(format_of(top), m).slots)
                                     : pairs<R>(a.p + from, a.stride[1], 0, m / 2 + 1);
    return run_grid(buffer, {backward_kernel<R>(next), next, work}, alone, column,
                    lines<R>(b.p + to * t, b.stride[1], 0, m));
  };
  if (const int32_t status = real_column(0, 0)) return status;
  // Where the order changes, pairs move down by one: they are written behind those that are still to be read.
  line_axes axes = alone;
  axes.add((n - 1) / 2, packed() ? 2 * s : s, 2 * t);
  const line_set columns =
      packed() ? pairs<R>(a.p + in.pair * s, a.stride[1], 0, m, s) : pairs<R>(a.p + s, a.stride[1], 0, m);
  const int32_t status = run_grid(buffer, {complex_kernel<R>(next, kpx_dir::inv), next, work}, axes, columns,
                                  pairs<R>(b.p + out.pair * t, b.stride[1], 0, m, t));
  if (status || n % 2) return status;
  return real_column((packed() ? in.last : n / 2) * s, out.last);
}

// Only moves half a spectrum.
template <class R> static int32_t keep(const void *input, void *output, dfti_node *node, void *) {
  if (input != output) std::memcpy(output, input, (node->length / 2 + 1) * 2 * sizeof(R));
  return DFT_OK;
}

// Rows and columns plane by plane, while the plane is in the cache, then the higher dimensions one after another.
template <class R> int32_t real_passes<R>::forward(const real_array<R> &a, const real_array<R> &b, bool staged) {
  const int last = rank - 1;
  if (!staged) {
    int32_t status = each_plane(rank, a, b, [&](const auto &x, const auto &y) { return plane_forward(x, y); });
    for (int k = 2; k <= last && !status; ++k) status = along(k, b, b, kpx_dir::fwd);
    return status;
  }
  // The last pass writes to the output.
  const real_array<R> between = stage();
  if (!between.p) return DFT_NO_MEMORY;
  int32_t status = each_plane(rank, a, between, [&](const auto &x, const auto &y) {
    return last > 1 ? plane_forward(x, y) : rows_forward(x, y);
  });
  for (int k = 2; k < last && !status; ++k) status = along(k, between, between, kpx_dir::fwd);
  if (status) return status;
  if (last > 0 && node[last]->length > 1) return along(last, between, b, kpx_dir::fwd);
  return rows(between, spectrum(between), b, spectrum(b), keep<R>);
}

// The last dimension first, then the third and those above, then columns and rows plane by plane.
template <class R> int32_t real_passes<R>::backward(const real_array<R> &a, const real_array<R> &b, bool staged) {
  const int last = rank - 1;
  const bool same_rows = a.p == b.p && !staged;
  if (last < 2 && !staged) return plane_backward(a, b, b);
  const real_array<R> between = same_rows ? a : stage();
  if (!between.p) return DFT_NO_MEMORY;
  // Rows between the last two dimensions are real numbers side by side.
  const auto as_reals = [](real_array<R> x) {
    x.stride[0] = 1;
    return x;
  };
  if (last < 2) {
    if (last == 1 && node[1]->length > 1) return plane_backward(a, as_reals(between), b);
    const int32_t status = rows(a, spectrum(a), between, spectrum(between), keep<R>);
    return status ? status : rows_backward(between, b);
  }
  int32_t status = along(last, a, between, kpx_dir::inv);
  for (int k = 2; k < last && !status; ++k) status = along(k, between, between, kpx_dir::inv);
  if (status) return status;
  return each_plane(rank, between, b, [&](const auto &x, const auto &y) { return plane_backward(x, as_reals(x), y); });
}

template struct real_passes<float>;
template struct real_passes<double>;

namespace {

// ---- complex storage ----

// What one transform touches: from the lowest to behind the highest number.
template <class R> struct extent {
  const R *low, *high;

  extent(const real_passes<R> &p, const real_array<R> &a, bool spectrum) : low(a.p), high(a.p + 1 + spectrum) {
    for (int k = 0; k < p.rank; ++k) {
      const int64_t n = k == 0 && spectrum ? p.half() : p.node[k]->length;
      include((n - 1) * a.stride[k]);
    }
  }
  void include(int64_t reals) { (reals < 0 ? low : high) += reals; }
};

// How input and output meet when they share an array.
enum class sharing {
  none,    // they don't, or each row's output lies over its input
  one,     // each transform has to leave its input before it writes
  together // all transforms have to
};

template <class R>
sharing sharing_of(const real_passes<R> &p, const real_array<R> &a, const real_array<R> &b, kpx_dir dir) {
  const bool forward = dir == kpx_dir::fwd;
  const extent<R> in(p, a, !forward), out(p, b, forward);
  extent<R> all_in = in, all_out = out;
  all_in.include((p.count - 1) * a.batch);
  all_out.include((p.count - 1) * b.batch);
  // Backward in place, the rows of a plane are longer between both passes than those of the output.
  const bool rows_fit = forward || p.rank != 2 || p.top->placement == DFT_OUT_OF_PLACE;
  if (rows_fit && (all_in.high <= all_out.low || all_out.high <= all_in.low)) return sharing::none;
  const bool same_rows = a.p == b.p && a.stride[0] == (forward ? 1 : 2) && b.stride[0] == (forward ? 2 : 1) &&
                         std::equal(a.stride + 1, a.stride + p.rank, b.stride + 1);
  if (same_rows && (p.count == 1 || a.batch == b.batch)) return sharing::none;
  // The output of one transform against the input of the next, for the first and for the last of them.
  const auto passes = [&](int64_t i) { return out.high + i * b.batch > in.low + (i + 1) * a.batch; };
  const bool overwrites = p.count > 1 && (a.batch <= 0 || passes(0) || passes(p.count - 2));
  return overwrites ? sharing::together : sharing::one;
}

// Runs one transform after another; or all together when they lie inside each other, or must.
template <class R, class Run>
int32_t each_transform(real_passes<R> &p, real_array<R> a, real_array<R> b, bool together, const Run &run) {
  const auto inside = [](const real_array<R> &x) { return std::abs(x.batch) < std::abs(x.stride[0]); };
  if (together || p.rank == 1 || (inside(a) && inside(b))) return run(a, b);
  const int64_t count = p.count;
  p.count = 1;
  for (int64_t i = 0; i < count; ++i) {
    if (const int32_t status = run(a.from(i * a.batch), b.from(i * b.batch))) return status;
  }
  return DFT_OK;
}

template <class R>
int32_t transform_to_pairs(real_passes<R> &p, const real_array<R> &a, const real_array<R> &b, kpx_dir dir) {
  const sharing shared = sharing_of(p, a, b, dir);
  return each_transform(p, a, b, shared == sharing::together, [&](const auto &x, const auto &y) {
    return dir == kpx_dir::fwd ? p.forward(x, y, shared != sharing::none) : p.backward(x, y, shared != sharing::none);
  });
}

template <class R>
int32_t transform_pairs(dfti_node *top, void *input, void *output, int64_t count, void *work, kpx_dir dir) {
  if (count <= 0) return DFT_OK;
  real_passes<R> p(top, count, work);
  const bool forward = dir == kpx_dir::fwd;
  return transform_to_pairs(p, p.input(input, forward ? 1 : 2), p.output(output, forward ? 2 : 1), dir);
}

// ---- packed spectra ----

// A whole spectrum has two numbers more than the signal. In place they go back with it, the first of them as 0, except
// for single lines in double precision.
template <class R> int64_t returned(const dfti_node *node) {
  const int64_t n = node->length;
  const bool interleaved = node->input_distance == 1 && n != 1;
  const bool whole = node->placement == DFT_IN_PLACE && (sizeof(R) == 4 || interleaved);
  return whole ? order_of(format_of(node), n).slots : n;
}

template <class R>
int32_t transform_packed(real_passes<R> &p, const real_array<R> &a, const real_array<R> &b, kpx_dir dir) {
  return each_transform(p, a, b, false, [&](const auto &x, const auto &y) {
    if (dir == kpx_dir::fwd) return p.plane_forward(x, y);
    if (p.rank > 1) return p.plane_backward(x, y, y);
    return p.rows(x, p.spectrum(x), y, p.reals(y, returned<R>(p.top)), backward_kernel<R>(p.top));
  });
}

template <class R>
int32_t transform_packed(dfti_node *top, void *input, void *output, int64_t count, void *work, kpx_dir dir) {
  if (count <= 0) return DFT_OK;
  if (top->internal_rank > 2) return DFT_UNSUPPORTED;
  real_passes<R> p(top, count, work);
  const real_array<R> a = p.input(input, 1);
  return transform_packed(p, a, input == output ? a : p.output(output, 1), dir);
}

// ---- one plane, with strides of the caller's ----

template <class R> int32_t plane(void *input, void *output, const int64_t *s1, const int64_t *s2, const int64_t *t1,
                                 const int64_t *t2, dfti_node *node, void *work, kpx_dir dir, bool packed) {
  real_passes<R> p(node, 1, work);
  p.rank = std::min(p.rank, 2);
  const bool forward = dir == kpx_dir::fwd;
  const int from = packed || forward ? 1 : 2, to = packed || !forward ? 1 : 2;
  const auto array = [](void *data, int64_t stride1, int64_t stride2) {
    real_array<R> x(static_cast<R *>(data), 0, 2);
    x.stride[0] = stride1;
    x.stride[1] = stride2;
    return x;
  };
  const real_array<R> a = array(input, *s1 * from, *s2 * from), b = array(output, *t1 * to, *t2 * to);
  if (packed) return transform_packed(p, a, input == output ? a : b, dir);
  return transform_to_pairs(p, a, b, dir);
}

} // namespace
} // namespace zelk::dft

using namespace zelk::dft;
using zelk::kpx_dir;

#define PACKED(t, R, direction, dir)                                                                                   \
  int32_t zelk_dft_avx2_x##t##direction ZELK_DFT_DRIVER_ARGS {                                                         \
    return transform_packed<R>(node, data, data, count, work, kpx_dir::dir);                                           \
  }                                                                                                                    \
  int32_t zelk_dft_avx2_x##t##direction##_out ZELK_DFT_DRIVER_OUT_ARGS {                                               \
    return transform_packed<R>(node, input, output, count, work, kpx_dir::dir);                                        \
  }
PACKED(s, float, forward, fwd)
PACKED(s, float, backward, inv)
PACKED(d, double, forward, fwd)
PACKED(d, double, backward, inv)

#define PAIRS(t, R, direction, dir)                                                                                    \
  int32_t zelk_dft_avx2_x##t##direction ZELK_DFT_DRIVER_OUT_ARGS {                                                     \
    return transform_pairs<R>(node, input, output, count, work, kpx_dir::dir);                                         \
  }                                                                                                                    \
  int32_t zelk_dft_avx2_x##t##direction##_out ZELK_DFT_DRIVER_OUT_ARGS {                                               \
    return transform_pairs<R>(node, input, output, count, work, kpx_dir::dir);                                         \
  }
PAIRS(sc, float, forward, fwd)
PAIRS(cs, float, backward, inv)
PAIRS(dz, double, forward, fwd)
PAIRS(zd, double, backward, inv)

#define PLANE(name, R, dir, packed)                                                                                    \
  int32_t zelk_dft_avx2_##name(void *input, void *output, const int64_t *s1, const int64_t *s2, const int64_t *t1,     \
                               const int64_t *t2, dfti_node *node, void *work) {                                       \
    return plane<R>(input, output, s1, s2, t1, t2, node, work, kpx_dir::dir, packed);                                  \
  }
PLANE(xscdft2d, float, fwd, true)
PLANE(xcsdft2d, float, inv, true)
PLANE(xdzdft2d, double, fwd, true)
PLANE(xzddft2d, double, inv, true)
PLANE(xsccdft2d, float, fwd, false)
PLANE(xccsdft2d, float, inv, false)
PLANE(xdzzdft2d, double, fwd, false)
PLANE(xzzddft2d, double, inv, false)

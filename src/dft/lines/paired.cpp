// Rows of real numbers, two as one of complex numbers. Several pairs lie side by side in the lanes of registers: there
// the numbers of a row and of its partner are the real and the imaginary parts. Rounding errors of one reach the other,
// which the next dimension would see to anyway.
#include "dense/copies.h"
#include "dft/butterflies/butterflies.h"
#include "dft/engine.h"
#include "dft/lines/lines.h"
#include "dft/spectrum.h"
#include "kpx/butterfly.h"

namespace zelk::dft {

// The spectrum of both rows from that of the pair, and back. A buffer's row has a number of every line; there are
// `width` lines, which fill registers.
template <class T> static void part(const T *pairs, T *spectra, int64_t n, const spectrum_order &order, int64_t width) {
  using V = reg<T>;
  for (int64_t k = 0; 2 * k <= n; ++k) {
    const bool real = k == 0 || 2 * k == n;
    const T *const a = pairs + width * k, *const b = pairs + width * (k ? n - k : 0);
    T *const re = spectra + width * (k == 0 ? 0 : real ? order.last : order.pair + 2 * k - 2), *const im = re + width;
    const bool has_imaginary = !real || order.slots > n;
    for (int64_t i = 0; i < width; i += lanes<V>) {
      const V x = load<V>(a + i), y = load<V>(b + i);
      store(re + i, x + y);
      if (has_imaginary) store(im + i, real ? V{} : swap_pairs(negate_real(x - y)));
    }
  }
}
template <class T> static void join(const T *spectra, T *pairs, int64_t n, const spectrum_order &order, int64_t width) {
  using V = reg<T>;
  for (int64_t k = 0; 2 * k <= n; ++k) {
    const bool real = k == 0 || 2 * k == n;
    const T *const re = spectra + width * (k == 0 ? 0 : real ? order.last : order.pair + 2 * k - 2);
    for (int64_t i = 0; i < width; i += lanes<V>) {
      const V x = load<V>(re + i), y = real ? V{} : swap_pairs(load<V>(re + width + i));
      store(pairs + width * k + i, add_alternating(x, y));
      if (!real) store(pairs + width * (n - k) + i, add_alternating(x, -y));
    }
  }
}

// Consecutive numbers, `distance` bytes from row to row.
template <class T> static strided<T> rows_of(char *p, int64_t distance) {
  return strided<T>(reinterpret_cast<T *>(p), 0).with(distance, sizeof(T));
}

template <class T>
static void run(const dfti_node *node, kpx_dir dir, int64_t count, const line_set &from, const line_set &to) {
  constexpr int64_t lane = full_lanes<T>, group = dft_group<T>, room = (16 << 10) / sizeof(T);
  const bool forward = dir == kpx_dir::fwd;
  const int64_t n = node->length;
  const spectrum_order order = order_of(forward ? format_of(node) : kernel_format(node), n);
  const dft_radix_entry<T> &entry = dft_single_pass<T>[n];
  const dft_pass<T> pass = forward ? entry.forward : entry.backward;
  const T scale = T(forward ? node->fwd_scale_d / 2 : node->bwd_scale_d);
  const int64_t reads = forward ? n : order.slots, writes = forward ? order.slots : n;
  const int64_t most = room / (n + order.slots) / lane * lane;
  alignas(64) T block[room];
  for (int64_t first = 0; first < count; first += most) {
    const int64_t some = std::min(count - first, most), width = (some + lane - 1) / lane * lane, leg = width / 2;
    T *const pairs = block, *const spectra = block + n * width;
    T *const given = forward ? pairs : spectra, *const results = forward ? spectra : pairs;
    for (int64_t k = 1; k <= reads && some < width; ++k) store(given + width * k - lane, reg<T>{});
    copy_block<output::buffer, T>(some, reads, strided<T>(given, 1, width),
                                  rows_of<const T>(from.p + first * from.distance, from.distance));
    if (!forward) join(spectra, pairs, n, order, width);
    const int64_t whole = leg / group, rest = leg % group;
    if (whole > 0) pass(pairs, pairs, {whole, group, leg, group, leg, group, nullptr, scale});
    T *const others = pairs + 2 * group * whole;
    if (rest > 0) pass(others, others, {1, rest, leg, group, leg, group, nullptr, scale});
    if (forward) part(pairs, spectra, n, order, width);
    copy_block<output::buffer, T>(some, writes, rows_of<T>(to.p + first * to.distance, to.distance),
                                  strided<const T>(results, 1, width));
  }
}

template <class T>
static int32_t run(const line_kernel &kernel, int64_t count, const line_set &from, const line_set &to) {
  for (kpx_dir dir : {kpx_dir::fwd, kpx_dir::inv})
    if (kernel.run == real_kernel<T>(kernel.node, dir)) return run<T>(kernel.node, dir, count, from, to), DFT_OK;
  return DFT_DECLINED;
}

int32_t run_paired(const line_kernel &kernel, int64_t count, const line_set &from, const line_set &to) {
  const int64_t n = kernel.node->length;
  const bool gains = n > 16 && (n % 2 || n <= 40); // the engine is good at others
  if (!gains || !has_single_pass<float>(n)) return DFT_DECLINED;
  return kernel.node->precision == DFT_SINGLE ? run<float>(kernel, count, from, to)
                                              : run<double>(kernel, count, from, to);
}

} // namespace zelk::dft

// Transforms that fit the caches, and the rows of those that don't.
#include "kpx/fft_kernels.h"

namespace zelk {

// ---- first passes, which need no twiddles ----

// Reads the source in reverse bit order: a register of neighbours from each of `radix` segments. The result of lane t
// lies a fraction of the array behind that of lane 0.
template <class T, kpx_dir dir, int radix, kpx_data from>
static void first_pass(const T *src_re, const T *src_im, T *a, int64_t n, const int32_t *bitrev) {
  using V = reg<T>;
  constexpr int width = lanes<V>, bits = radix == 4 ? 2 : 3;
  // Each round takes one register from every segment. With n = 1024, floats at radix 4 need 1024 /
  // 32 = 32 rounds.
  for (int64_t i = 0; i < n / (radix * width); ++i) {
    // One table serves both radices: its offsets are halved for radix 4 and quartered for radix 8.
    // The base has to stay within the first segment, since the legs add multiples of n / radix to
    // it.
    const int64_t base = bitrev[i] >> (bits - 1);
    split<V> x[radix];
#pragma GCC unroll 8
    for (int q = 0; q < radix; ++q) {
      const int64_t at = base + q * (n / radix);
      if constexpr (from == kpx_data::interleaved)
        x[q] = load_apart<V>(src_re + 2 * at);
      else
        x[q] = {load<V>(src_re + at), load<V>(src_im + at)};
    }
    butterfly<dir, radix, from == kpx_data::interleaved ? eighths::differences : eighths::parts>(x,
                                                                                                 kpx_fft_root_half<T>);
#pragma GCC unroll 2
    // Four legs at a time: the transposition turns their eight registers into one block per lane,
    // four real parts followed by four imaginary ones. Radix 8 goes round twice.
    for (int u = 0; u < radix; u += 4) {
      V group[8] = {x[u].re, x[u + 1].re, x[u + 2].re, x[u + 3].re, x[u].im, x[u + 1].im, x[u + 2].im, x[u + 3].im};
      transpose(group);
      store_eights(a + 2 * (radix * i + u), group, [n](int lane) {
        int element = from == kpx_data::interleaved ? parts_order<V>(lane) : lane;
        // Neighbours in the source differ in their lowest index bits, which reversal makes the
        // highest. For split floats and n = 1024, lane 1 becomes 4 and goes 4 * 256 = 1024 values
        // on, half the array.
        return kpx_reverse_bits(element, width == 4 ? 2 : 3) * (2 * n / width);
      });
    }
  }
}

// Input in reverse bit order: four neighbours make a butterfly. In place if the arrays are the same.
template <class T, kpx_dir dir, kpx_data from>
static void ordered_first_pass(const T *src_re, const T *src_im, T *a, int64_t count) {
  using V = reg<T>;
  constexpr int width = lanes<V>;
  // A round reads eight full registers before it stores to the same range, which is what allows
  // the arrays to be the same.
  for (int64_t i = 0; i < count; i += 4 * width) {
    V r[8];
    split<V> x[4];
    if constexpr (from == kpx_data::interleaved) {
      load_eights(src_re + 2 * i, r);
      transpose(r);
      for (int q = 0; q < 4; ++q) x[q] = {r[2 * q], r[2 * q + 1]};
    } else {
#pragma GCC unroll 8
      for (int g = 0; g < 8; ++g) {
        if constexpr (width == 4) {
          // With four lanes, the first four registers hold real parts and the last four imaginary
          // ones.
          r[g] = load<V>((g < 4 ? src_re : src_im) + i + 4 * (g % 4));
        } else {
          // With eight lanes, each register holds four real parts below their four imaginary ones.
          // Either way the transposition leaves neighbour q in r[q] and r[q + 4].
          r[g] = join(load<reg<T, 4>>(src_re + i + 4 * g), load<reg<T, 4>>(src_im + i + 4 * g));
        }
      }
      transpose(r);
      for (int q = 0; q < 4; ++q) x[q] = {r[q], r[q + 4]};
    }
    // Of four neighbours in reverse bit order, the second and third have changed places, so x[2]
    // is leg 1 and x[1] is leg 2. The group below lists the results in the same order.
    butterfly4<dir>(x[0], x[2], x[1], x[3]);
    V group[8] = {x[0].re, x[2].re, x[1].re, x[3].re, x[0].im, x[2].im, x[1].im, x[3].im};
    transpose(group);
    // Blocks stay side by side, unlike in first_pass: lane t holds the butterfly of the t-th four
    // neighbours.
    store_eights(a + 2 * i, group, [](int lane) { return 8 * lane; });
  }
}

static bool aligned(const void *p) { return reinterpret_cast<uintptr_t>(p) % 32 == 0; }

// ---- medium orders ----

template <class T, kpx_dir dir, kpx_data from, kpx_layout to> static void
medium(const kpx_fft_spec<T> *spec, const T *src_re, const T *src_im, kpx_fft_target<T> dst, int order, T *a) {
  const int64_t n = int64_t(1) << order;
  if constexpr (sizeof(T) == 8) {
    if (kpx_fft_pass_bits<T>(order, 0) == 3)
      first_pass<T, dir, 8, from>(src_re, src_im, a, n, spec->bitrev_table);
    else
      first_pass<T, dir, 4, from>(src_re, src_im, a, n, spec->bitrev_table);
  } else {
    first_pass<T, dir, 4, from>(src_re, src_im, a, n, spec->bitrev_table);
  }
  // The first pass scatters its lanes over the whole array, so it is complete before the run
  // starts, and the function for first passes by range has nothing to do.
  kpx_fft_run<T, dir, to>(a, dst, order, spec->twiddle_table, [](int64_t, int64_t) {});
}

template <class T, kpx_dir dir>
void kpx_fft_medium_c(const kpx_fft_spec<T> *spec, const T *src, T *dst, int order, T *work) {
  // The first pass writes all over `a` while it still reads the source, so the destination can
  // serve as `a` only if it is another array. It must also be aligned, as work buffers are.
  T *a = dst != src && aligned(dst) ? dst : work;
  medium<T, dir, kpx_data::interleaved, kpx_layout::interleaved>(spec, src, nullptr, {dst, nullptr}, order, a);
}

template <class T, kpx_dir dir> void kpx_fft_medium_split(const kpx_fft_spec<T> *spec, const T *src_re, const T *src_im,
                                                          T *dst_re, T *dst_im, int order, T *work) {
  // The passes work on one array that holds both parts, which two separate destinations can't
  // offer, so this takes the work buffer.
  medium<T, dir, kpx_data::split, kpx_layout::split>(spec, src_re, src_im, {dst_re, dst_im}, order, work);
}

// ---- rows of the large path ----

template <class T, kpx_dir dir, kpx_layout to>
void kpx_fft_large_leaf_c(const kpx_fft_spec<T> *spec, T *row, int order, T *work) {
  // The row may be its own working array here, because ordered_first_pass runs in place.
  T *a = aligned(row) ? row : work;
  // The run asks for the first pass range by range. `from` and `count` are in complex numbers, so
  // offsets into the arrays double.
  kpx_fft_run<T, dir, to>(a, {row, nullptr}, order, spec->twiddle_table, [=](int64_t from, int64_t count) {
    ordered_first_pass<T, dir, kpx_data::interleaved>(row + 2 * from, nullptr, a + 2 * from, count);
  });
}

template <class T, kpx_dir dir>
void kpx_fft_large_leaf_split(const kpx_fft_spec<T> *spec, T *row_re, T *row_im, int order, T *work) {
  // Only the offset into `work` doubles: the row's parts lie in arrays of their own.
  kpx_fft_run<T, dir, kpx_layout::split>(
      work, {row_re, row_im}, order, spec->twiddle_table, [=](int64_t from, int64_t count) {
        ordered_first_pass<T, dir, kpx_data::split>(row_re + from, row_im + from, work + 2 * from, count);
      });
}

#define KERNELS(T, dir)                                                                                                \
  template void kpx_fft_medium_c<T, dir>(const kpx_fft_spec<T> *, const T *, T *, int, T *);                           \
  template void kpx_fft_medium_split<T, dir>(const kpx_fft_spec<T> *, const T *, const T *, T *, T *, int, T *);       \
  template void kpx_fft_large_leaf_c<T, dir, kpx_layout::working>(const kpx_fft_spec<T> *, T *, int, T *);             \
  template void kpx_fft_large_leaf_c<T, dir, kpx_layout::interleaved>(const kpx_fft_spec<T> *, T *, int, T *);         \
  template void kpx_fft_large_leaf_split<T, dir>(const kpx_fft_spec<T> *, T *, T *, int, T *);
KERNELS(float, kpx_dir::fwd)
KERNELS(float, kpx_dir::inv)
KERNELS(double, kpx_dir::fwd)
KERNELS(double, kpx_dir::inv)

} // namespace zelk

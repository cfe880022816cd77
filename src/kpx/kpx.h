// The primitives engine: one-dimensional discrete Fourier transforms of every length, and real convolutions.
//
// A transform is described by a spec, which is sized, initialised into memory of its caller (or created, which
// allocates), computed with any number of times, and released. An initialised spec is only read: threads may share it,
// each with its own work buffer and destination. It points into itself and into the memory behind it, so that a copy
// of it is no spec, and it must stay where it was initialised.
//
// The length chooses the algorithm:
//   up to 16              straight-line kernels        short/
//   powers of two         radix 4 and 8 on registers   fft_*.cpp
//   products of factors   mixed radix                  plan.cpp, radix/
//   short primes          the definition, halved       direct.cpp
//   all others            Bluestein's convolution      bluestein.cpp
// Real data of even length run as half as many complex numbers (real_spectrum.cpp).
//
// One template serves both precisions: T is float or double. Forward transforms use exp(-2 pi i jk/n), inverse ones
// exp(+2 pi i jk/n). Tables hold (cos, -sin) of the forward angle; inverse code conjugates where it uses them.
#pragma once

#include <cstdint>

namespace zelk {

enum kpx_status : int32_t {
  KPX_OK = 0,
  KPX_BAD_SIZE = -6,
  KPX_NULL_POINTER = -8,
  KPX_OUT_OF_MEMORY = -9,
  KPX_WRONG_KIND = -13,
  KPX_BAD_ORDER = -17,
  KPX_BAD_NORM_FLAG = -18,
};

enum class kpx_dir { fwd, inv };

// interleaved: (re, im) pairs. split: an array of real and one of imaginary parts. real: n real numbers.
enum class kpx_data { interleaved, split, real };

// How a real signal's spectrum X_0 .. X_(n/2) is stored. The engine works in `paired`, n numbers:
// X_0, for even n X_(n/2), then Re X_1, Im X_1, Re X_2 ... `packed` has X_(n/2) at the end. `half` is n/2 + 1 complex
// numbers, whose imaginary parts at X_0 and X_(n/2) are written as 0 and never read.
enum class kpx_spectrum { paired, packed, half };

// Normalisation flags: which directions are scaled, by 1/n or by 1/sqrt(n).
enum kpx_norm : int32_t { KPX_SCALE_FWD = 1, KPX_SCALE_INV = 2, KPX_SCALE_BOTH = 4, KPX_SCALE_NONE = 8 };

// Where the precisions differ.
template <class T> struct kpx_limits;
template <> struct kpx_limits<double> {
  static constexpr int first_dft_kind = 16, first_fft_kind = 7;
  static constexpr int direct = 90;        // longest direct transform
  static constexpr int trial_divisor = 88; // the factoriser gives up behind it
  static constexpr int sweep = 500;        // longer mixed-radix blocks are split depth first
  static constexpr int group = 2;          // columns that half a register holds
  static constexpr int lanes = 4;          // of the power-of-two kernels
  static constexpr int other_lengths = 0x3ffffff, bluestein = 0x1ffffff; // above: powers of two only
  static constexpr int last_order = 27, last_medium_order = 17;
  static constexpr int tile_bits = 5; // the large path's square tiles are 2^5 wide
};
template <> struct kpx_limits<float> {
  static constexpr int first_dft_kind = 13, first_fft_kind = 4;
  static constexpr int direct = 50;
  static constexpr int trial_divisor = 48;
  static constexpr int sweep = 2000;
  static constexpr int group = 4;
  static constexpr int lanes = 8;
  static constexpr int other_lengths = 0x7ffffff, bluestein = 0x3ffffff;
  static constexpr int last_order = 28, last_medium_order = 18;
  static constexpr int tile_bits = 6;
};

inline constexpr int kpx_longest_small = 16; // lengths with a straight-line kernel of their own

// ---- power-of-two spec ----

// Its tables follow directly.
template <class T> struct alignas(64) kpx_fft_spec {
  int32_t kind; // kpx_limits<T>::first_fft_kind + data; 0 once released
  int32_t order;
  int32_t fwd_scaled, inv_scaled;
  T scale;
  int32_t hint;
  int32_t work_size;
  int32_t owned;
  void *self;
  const int32_t *bitrev_table;
  const T *twiddle_table;
  const T *real_fwd_twiddles, *real_inv_twiddles;
  const T *column_twiddles[2]; // by recursion depth
};

// ---- any-length spec and its mixed-radix plan ----

// A plan of F factors has stages 0 .. factor_top (= F - 2), and a last factor, which is transformed first, without
// twiddles. Stage k combines `radix` transforms of `rest` points. Notation: w = exp(-2 pi i / (radix * rest)).
struct kpx_dft_factor {
  int32_t radix; // in the record behind the last stage: the last factor
  int32_t rest;
  int32_t stride; // of the stage's input in the source: the product of the radices before it
  int32_t batch;  // sub-transforms of this stage in one breadth-first sweep
  // Direct table (see plan.cpp) of `radix` when it is odd and above 13, else null; in the record behind the last
  // stage, that of the last factor.
  const void *direct_table;
  // w^(jq) of row j and column q, columns in groups as the working format has them (see plan.cpp). Rows begin at 1 for
  // radices up to 13 and at 0 for others.
  const void *twiddles;
};

template <class T> struct kpx_dft_spec {
  int32_t kind; // kpx_dft_kind; 0 once released
  int32_t length;
  int32_t fwd_scaled, inv_scaled;
  T scale;
  int32_t hint;
  int32_t work_size;
  int32_t is_pow2;
  int32_t real_odd; // real data of odd length with a plan
  int32_t bluestein_length;
  const void *direct_twiddles;
  const T *real_fwd_twiddles, *real_inv_twiddles;
  const T *chirp, *chirp_spectrum;
  kpx_fft_spec<T> *fft_spec;
  kpx_dft_spec<T> *inner_spec;
  int32_t is_mixed;
  int32_t factor_top;
  const int32_t *input_order; // source offset of each group of the first pass
  kpx_dft_factor factors[20];
  int32_t owned;
  void *self;
};

// What a spec of this precision and data is called in its record.
template <class T, kpx_data data> inline constexpr int32_t kpx_dft_kind = kpx_limits<T>::first_dft_kind + int(data);

// The entry points. Sizes are in bytes; buffers may begin anywhere and are used from their first 64-byte boundary. A
// null work buffer makes a compute call allocate its own. Destinations may be the sources.

template <class T, kpx_data data>
kpx_status kpx_dft_get_size(int32_t n, int32_t flag, int32_t hint, int32_t *spec, int32_t *init, int32_t *work);
template <class T, kpx_data data>
kpx_status kpx_dft_init(int32_t n, int32_t flag, int32_t hint, kpx_dft_spec<T> *spec, void *init);
template <class T, kpx_data data>
kpx_status kpx_dft_create(kpx_dft_spec<T> **spec, int32_t n, int32_t flag, int32_t hint);
template <class T, kpx_data data> kpx_status kpx_dft_free(kpx_dft_spec<T> *spec);
template <class T, kpx_data data> kpx_status kpx_dft_get_buf_size(const kpx_dft_spec<T> *spec, int32_t *bytes);

template <class T, kpx_dir dir> kpx_status kpx_dft_c(const T *src, T *dst, const kpx_dft_spec<T> *spec, void *work);
template <class T, kpx_dir dir> kpx_status kpx_dft_split(const T *src_re, const T *src_im, T *dst_re, T *dst_im,
                                                         const kpx_dft_spec<T> *spec, void *work);
template <class T, kpx_spectrum to>
kpx_status kpx_dft_fwd_r(const T *src, T *dst, const kpx_dft_spec<T> *spec, void *work);
// From `paired` or `half`.
template <class T, kpx_spectrum from>
kpx_status kpx_dft_inv_r(const T *src, T *dst, const kpx_dft_spec<T> *spec, void *work);

// The full linear convolution: len1 + len2 - 1 numbers.
template <class T> kpx_status kpx_conv_real(const T *src1, int32_t len1, const T *src2, int32_t len2, T *dst);

// Where a thread's next transform reads and writes, as far as nobody has asked for it yet. Passes do so bit by bit:
// while they compute, memory answers.
struct kpx_line {
  const char *in, *out;
  int64_t bytes;

  void ask(int lines) {
    if (bytes <= 0) return;
    for (int i = 0; i < lines; ++i, in += 64, out += 64, bytes -= 64) {
      __builtin_prefetch(in);
      __builtin_prefetch(out);
    }
  }
};
inline thread_local kpx_line kpx_next;

// ---- straight-line kernels of short lengths ----

// One whole transform of one fixed length. They check nothing, take any address, read all input before the first
// store, and multiply by `scale` or ignore it. Split data: n numbers an array. Real data: n numbers, spectra `paired`.
template <class T> using kpx_small_c = void(const T *src, T *dst, T scale);
template <class T> using kpx_small_split = void(const T *src_re, const T *src_im, T *dst_re, T *dst_im, T scale);

// Tables by [direction][unscaled][length - 1], or [order] for powers of two; null where there is no kernel.
template <class T> struct kpx_small_kernels {
  static kpx_small_c<T> *const c[2][2][16];
  static kpx_small_split<T> *const split[2][2][16];
  static kpx_small_c<T> *const r[2][2][16];
  static kpx_small_c<T> *const order_c[2][2][8]; // orders 0 to 6
  static kpx_small_split<T> *const order_split[2][2][8];
  static kpx_small_c<T> *const order_r[2][2][6]; // orders 0 to 5
};

// ---- mixed-radix transforms ----

// Run the plan of `spec`, whose length is factors[0].radix * factors[0].rest, above kpx_longest_small, unscaled. `work`
// lies at a 64-byte boundary and has the spec's work_size.
template <class T, kpx_dir dir> void kpx_dft_mixed_c(const kpx_dft_spec<T> *spec, const T *src, T *dst, void *work);
template <class T, kpx_dir dir> void kpx_dft_mixed_split(const kpx_dft_spec<T> *spec, const T *src_re, const T *src_im,
                                                         T *dst_re, T *dst_im, void *work);
// Odd lengths: a real signal to its paired spectrum, or back.
template <class T, kpx_dir dir> void kpx_dft_mixed_r(const kpx_dft_spec<T> *spec, const T *src, T *dst, void *work);

// The working format between passes, for blocks of `rest` columns: groups of elements, their real parts and then their
// imaginary parts, a register each. Where `rest` is no multiple of a group, half registers do, or else it is
// interleaved.
template <class T> constexpr int kpx_group(int32_t rest) {
  constexpr int half = kpx_limits<T>::group;
  return rest % (2 * half) == 0 ? 2 * half : rest % half == 0 ? half : 1;
}
template <class T> constexpr bool kpx_grouped(int32_t rest) { return kpx_group<T>(rest) > 1; }

} // namespace zelk

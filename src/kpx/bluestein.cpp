// Bluestein's method: since jk = (j^2 + k^2 - (k - j)^2) / 2, a transform of n points is a chirp times a convolution
// with a chirp, and that convolution runs on two transforms of a longer, friendlier length.
#include <algorithm>
#include <bit>
#include <iterator>

#include "kpx/butterfly.h"
#include "kpx/plan.h"

namespace zelk {

// The convolution needs the chirp from -(n - 1) to outputs - 1.
static int64_t inner_length(int64_t n, int64_t outputs) {
  static constexpr int32_t lengths[] = {128,  144,  160,  192,  200,  256,  288,  320,  384,  400,  512,
                                        576,  640,  768,  800,  1024, 1152, 1280, 1536, 1600, 2048, 2304,
                                        2560, 3072, 3200, 4096, 4608, 5120, 6144, 6400, 8192};
  const uint64_t least = n + outputs - 1;
  if (outputs < n) return std::bit_ceil(least);
  // The chirp is even, so its two ends may share a place: just behind a power of two, that halves the length.
  if (std::has_single_bit(least - 1)) return least - 1;
  return n <= 4096 ? *std::lower_bound(std::begin(lengths), std::end(lengths), least) : std::bit_ceil(least);
}

template <class T> kpx_status kpx_dft_bluestein_init(kpx_dft_spec<T> *spec, int64_t n, int64_t outputs,
                                                     kpx_roots<T> base, kpx_arena *tables, kpx_arena *init) {
  const int64_t length = inner_length(n, outputs);
  int32_t spec_size, init_size, work_size;
  kpx_status status = kpx_dft_get_size<T, kpx_data::interleaved>(int32_t(length), KPX_SCALE_NONE, 0, &spec_size,
                                                                 &init_size, &work_size);
  if (status) return status;
  T *chirp = tables->take<T>(2 * n), *spectrum = tables->take<T>(2 * length);
  spec->chirp = chirp;
  spec->chirp_spectrum = spectrum;
  spec->bluestein_length = int32_t(length);
  spec->inner_spec = reinterpret_cast<kpx_dft_spec<T> *>(tables->take<char>(spec_size));
  // The chirp is made of 2n roots; an even real length has them already.
  T *own_roots = base.n == n ? init->take<T>(4 * n) : nullptr;
  char *buffer = init->take<char>(std::max(init_size, work_size));
  const int64_t whole_work = 2 * int64_t(sizeof(T)) * length + work_size;
  if (whole_work > INT32_MAX - 128) return KPX_BAD_SIZE;
  spec->work_size = int32_t(whole_work) + 64;
  if (!chirp) return KPX_OK;

  if (own_roots) kpx_dft_base_twiddles(2 * n, own_roots);
  const T *roots = own_roots ? own_roots : base.roots;
  for (int64_t k = 0, square = 0; k < n; ++k) { // square = k^2 mod 2n
    chirp[2 * k] = roots[2 * square];
    chirp[2 * k + 1] = roots[2 * square + 1];
    square += 2 * k + 1;
    if (square >= 2 * n) square -= 2 * n;
  }
  kpx_conj_c(chirp, spectrum, outputs);
  kpx_zero(spectrum + 2 * outputs, 2 * (length - outputs));
  kpx_conj_flip_c(chirp + 2, spectrum + 2 * (length - n + 1), n - 1);
  status = kpx_dft_init<T, kpx_data::interleaved>(int32_t(length), KPX_SCALE_NONE, 0, spec->inner_spec, buffer);
  if (!status) status = kpx_dft_c<T, kpx_dir::fwd>(spectrum, spectrum, spec->inner_spec, buffer);
  if (!status) status = kpx_mul_const(1 / T(length), spectrum, 2 * length);
  return status;
}

// ---- computing ----

// Convolves the first n numbers of `a` with the chirp, or with the chirp read backwards. The inner transforms' work
// buffer lies behind `a`.
template <kpx_dir dir, class T> static kpx_status convolve(const kpx_dft_spec<T> *spec, T *a, int64_t n) {
  constexpr kpx_dir back = dir == kpx_dir::fwd ? kpx_dir::inv : kpx_dir::fwd;
  const int64_t length = spec->bluestein_length;
  T *work = a + 2 * length;
  kpx_zero(a + 2 * n, 2 * (length - n));
  kpx_status status = kpx_dft_c<T, dir>(a, a, spec->inner_spec, work);
  if (status) return status;
  kpx_cmul_c(spec->chirp_spectrum, a, a, length);
  return kpx_dft_c<T, back>(a, a, spec->inner_spec, work);
}

// The inverse transform is the forward one read backwards from the second output on.
template <kpx_dir dir, class E> static void mirror(E *x, int64_t n) {
  if (dir == kpx_dir::inv) std::reverse(anywhere(x) + 1, anywhere(x) + n);
}

template <class T, kpx_dir dir>
kpx_status kpx_dft_bluestein_c(const kpx_dft_spec<T> *spec, const T *src, T *dst, int64_t n, void *work) {
  T *a = static_cast<T *>(work);
  kpx_cmul_c(spec->chirp, src, a, n);
  if (kpx_status status = convolve<kpx_dir::fwd>(spec, a, n)) return status;
  kpx_cmul_c(spec->chirp, a, dst, n);
  mirror<dir>(reinterpret_cast<complex_of<T> *>(dst), n);
  return KPX_OK;
}

template <class T, kpx_dir dir> kpx_status kpx_dft_bluestein_split(const kpx_dft_spec<T> *spec, const T *src_re,
                                                                   const T *src_im, T *dst_re, T *dst_im, void *work) {
  const int64_t n = spec->length;
  T *a = static_cast<T *>(work);
  kpx_split_to_c(src_re, src_im, a, n);
  kpx_cmul_c(spec->chirp, a, a, n);
  if (kpx_status status = convolve<kpx_dir::fwd>(spec, a, n)) return status;
  kpx_cmul_c(spec->chirp, a, a, n);
  kpx_c_to_split(a, dst_re, dst_im, n);
  mirror<dir>(dst_re, n);
  mirror<dir>(dst_im, n);
  return KPX_OK;
}

// Half of the spectrum is enough, as the outputs of one direction and as the inputs of the other.
template <class T, kpx_dir dir>
kpx_status kpx_dft_bluestein_r(const kpx_dft_spec<T> *spec, const T *src, T *dst, void *work) {
  const int64_t n = spec->length, half = n / 2 + 1;
  const int64_t inputs = dir == kpx_dir::fwd ? n : half, outputs = n + half - inputs;
  T *a = static_cast<T *>(work);
  a[0] = load<T>(src);
  a[1] = 0;
  for (int64_t k = 1; k < inputs; ++k) {
    if constexpr (dir == kpx_dir::fwd) {
      a[2 * k] = load<T>(src + k);
      a[2 * k + 1] = 0;
    } else { // conjugated: the signal is real, so the forward transform gives it as well
      a[2 * k] = 2 * load<T>(src + 2 * k - 1);
      a[2 * k + 1] = -2 * load<T>(src + 2 * k);
    }
  }
  kpx_cmul_c(spec->chirp, a, a, inputs);
  if (kpx_status status = convolve<dir>(spec, a, inputs)) return status;
  kpx_cmul_c(spec->chirp, a, a, outputs);
  if (dir == kpx_dir::fwd) {
    store(dst, a[0]);
    std::memcpy(dst + 1, a + 2, (n - 1) * sizeof(T));
  } else {
    for (int64_t k = 0; k < n; ++k) store(dst + k, a[2 * k]);
  }
  return KPX_OK;
}

#define TRANSFORMS(T, dir)                                                                                             \
  template kpx_status kpx_dft_bluestein_c<T, dir>(const kpx_dft_spec<T> *, const T *, T *, int64_t, void *);           \
  template kpx_status kpx_dft_bluestein_split<T, dir>(const kpx_dft_spec<T> *, const T *, const T *, T *, T *,         \
                                                      void *);                                                         \
  template kpx_status kpx_dft_bluestein_r<T, dir>(const kpx_dft_spec<T> *, const T *, T *, void *);
#define EACH_TYPE(T)                                                                                                   \
  template kpx_status kpx_dft_bluestein_init(kpx_dft_spec<T> *, int64_t, int64_t, kpx_roots<T>, kpx_arena *,           \
                                             kpx_arena *);                                                             \
  TRANSFORMS(T, kpx_dir::fwd)                                                                                          \
  TRANSFORMS(T, kpx_dir::inv)
EACH_TYPE(float)
EACH_TYPE(double)

} // namespace zelk

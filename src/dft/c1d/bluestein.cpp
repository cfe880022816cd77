// Any length but powers of two, as a convolution with a chirp: jk = (j j + k k - (j - k)(j - k)) / 2.
#include <algorithm>
#include <bit>

#include "dense/copies.h"
#include "dft/backends.h"
#include "dft/compute.h"
#include "dft/install.h"
#include "dft/node.h"
#include "dft/roots.h"
#include "dft/share.h"
#include "frame/work.h"
#include "rounding/products.h"

namespace zelk::dft {

// Computes n points through a cyclic convolution of m points, m a power of two. make_plan builds
// the chirp and the kernel's spectrum once, at commit. For each transform, compute lets begin
// multiply the input by the chirp into a work array, clears the rest of it, transforms it forward,
// multiplies by the kernel, transforms it back, and lets finish multiply by the chirp again and
// scale. The backward direction uses the same tables, conjugated. Real signals take the same path
// and differ only in begin and finish.
template <class C> struct bluestein_plan {
  dfti_node *inner; // of m points
  int64_t m;
  C *chirp;  // exp(-i pi k k / n), n of them
  C *kernel; // the spectrum of their conjugates, divided by m
};

// Calls body(first, end) for shares of the indices below n, on the node's threads if they are worth waking.
template <class Body> static void share_points(const dfti_node *node, int64_t n, const Body &body) {
  // The limit applies to the n passed here, not to the node's length: with 3000 points begin and
  // finish stay on one thread, while the kernel product over m = 8192 may be shared.
  share_out(node, n < 1 << 12 ? 1 : node->threads, n, 16, body);
}

// to[k] = x[k] * y[k], or with the conjugate of y.
template <class C> static void multiply(C *to, const C *x, const C *y, int64_t first, int64_t end, bool conjugates) {
  // Each register is loaded and stored at the same index, so `to` may be x itself, as in the
  // kernel product.
  each_register<C>(first, end, [=]<class V>(V, int64_t k) {
    const V factor = load<V>(y + k);
    store(to + k, times<C>(load<V>(x + k), conjugates ? conjugate<C>(factor) : factor));
  });
}

// a := x * chirp. Of a real signal's spectrum the first half is given; X(0) and X(n/2) are real.
template <class C, bool backward>
static void begin(const dfti_node *node, const bluestein_plan<C> &plan, const void *input, C *a) {
  using R = real_of<C>;
  const int64_t n = node->length, step = node->input_stride;
  if (node->domain == DFT_COMPLEX) {
    const C *x = static_cast<const C *>(input);
    if (step != 1) {
      // Strided input is gathered into a first and then multiplied in place; with unit stride the
      // product reads the input directly.
      copy_block<output::buffer>(1, n, strided<C>(a, 0), strided<const C>(x, 0, step));
      x = a;
    }
    share_points(node, n, [=](int64_t k, int64_t end) { multiply(a, x, plan.chirp, k, end, backward); });
  } else if (!backward) {
    const auto *const x = anywhere(static_cast<const R *>(input));
    share_points(node, n, [=](int64_t k, int64_t end) {
      for (; k < end; ++k) a[k] = {x[k * step] * plan.chirp[k].re, x[k * step] * plan.chirp[k].im};
    });
  } else {
    const auto *const x = anywhere(static_cast<const C *>(input));
    share_points(node, n, [=](int64_t k, int64_t end) {
      for (; k < end; ++k) {
        // The missing half follows from X(n - k) = conj X(k): for n = 6, k = 4 reads X(2) and
        // negates its imaginary part.
        C value = x[(k <= n / 2 ? k : n - k) * step];
        if (k > n / 2) value.im = -value.im;
        // Whatever the caller left in these imaginary parts is ignored. For odd n, 2 * k == n
        // never holds and this concerns k = 0 alone.
        if (k == 0 || 2 * k == n) value.im = 0;
        a[k] = times(value, conjugate(plan.chirp[k]));
      }
    });
  }
}

template <class C, bool backward>
static void finish(const dfti_node *node, const bluestein_plan<C> &plan, C *c, void *output, int64_t step) {
  using R = real_of<C>;
  const int64_t n = node->length;
  const R scale = R(backward ? node->backward_scale : node->forward_scale);
  const C *const chirp = plan.chirp;
  if (node->domain == DFT_COMPLEX) {
    // With unit stride the products go straight to the output; otherwise they overwrite c and are
    // scattered afterwards.
    C *const y = static_cast<C *>(output), *const to = step == 1 ? y : c;
    share_points(node, n, [=](int64_t first, int64_t end) {
      each_register<C>(first, end, [=]<class V>(V, int64_t k) {
        const V p = load<V>(chirp + k);
        store(to + k, times<C>(load<V>(c + k), broadcast<V>(scale) * (backward ? conjugate<C>(p) : p)));
      });
    });
    if (step != 1) copy_block<output::buffer>(1, n, strided<C>(y, 0, step), strided<const C>(c, 0));
  } else if (!backward) {
    auto *const y = anywhere(static_cast<C *>(output));
    // Outputs 0 to n / 2 suffice for a real signal: 4 of them for n = 6 and also for n = 7. The
    // imaginary part is set to exactly zero where it must vanish, instead of keeping rounding
    // errors.
    share_points(node, n / 2 + 1, [=](int64_t k, int64_t end) {
      for (; k < end; ++k) {
        const C value = times(chirp[k], c[k]);
        const bool real = k == 0 || 2 * k == n;
        y[k * step] = C{scale * value.re, real ? 0 : scale * value.im};
      }
    });
  } else {
    auto *const y = anywhere(static_cast<R *>(output));
    share_points(node, n, [=](int64_t k, int64_t end) {
      // The real part of c * conj(chirp); the imaginary part vanishes but for rounding and is not
      // computed.
      for (; k < end; ++k) y[k * step] = scale * fma(c[k].re, chirp[k].re, c[k].im * chirp[k].im);
    });
  }
}

template <class C, bool backward>
static int32_t compute(dfti_node *node, void *input, void *output, void *, void *, dfti_bump_state *) {
  const auto &plan = *static_cast<const bluestein_plan<C> *>(node->plan);
  const int64_t n = node->length, m = plan.m;
  const bool real = node->domain == DFT_REAL, in_place = !output || output == input;
  // Offsets and distances count elements of their own side: real numbers for the signal, complex
  // ones for the spectrum.
  const int64_t in_size = real && !backward ? sizeof(real_of<C>) : sizeof(C);
  const int64_t out_size = real && backward ? sizeof(real_of<C>) : sizeof(C);
  const char *const x = static_cast<const char *>(input) + node->input_offset * in_size;
  // A complex transform in place writes where it read and ignores output_offset; a real one in
  // place applies it, in output elements.
  char *const y = in_place && !real ? const_cast<char *>(x)
                                    : static_cast<char *>(in_place ? input : output) + node->output_offset * out_size;
  // One array serves all transforms of the call, so runs must not overlap in time. Since begin
  // reads the whole input into it before finish writes, input and output of a transform may
  // coincide.
  const work<C> memory = obtain<C>(m, 4096);
  C *const a = memory.get();
  if (!a) return DFT_NO_MEMORY;
  const auto run = [&](const char *from, char *to) -> int32_t {
    begin<C, backward>(node, plan, from, a);
    // Needed for each transform, as the previous one leaves its convolution here. For n = 5 and m
    // = 16 it clears a[5] to a[15].
    std::fill(a + n, a + m, C{});
    dfti_node *const inner = plan.inner;
    if (const int32_t status = inner->compute_forward(inner, a, nullptr, nullptr, nullptr, nullptr)) return status;
    // The kernel sequence is even, k and m - k being equal, so the conjugate of its spectrum is
    // the spectrum of its conjugate. That is why one kernel serves both directions.
    share_points(node, m, [=](int64_t k, int64_t end) { multiply(a, a, plan.kernel, k, end, backward); });
    if (const int32_t status = inner->compute_backward(inner, a, nullptr, nullptr, nullptr, nullptr)) return status;
    finish<C, backward>(node, plan, a, to, node->output_stride);
    return DFT_OK;
  };
  return each_transform(node->n_transforms, in_place, x, node->input_distance * in_size, y,
                        node->output_distance * out_size, run);
}

template <class C> static int32_t make_plan(dfti_node *node, bluestein_plan<C> *plan, const char *name) {
  const int64_t n = node->length;
  if (n > int64_t(1) << 61) return DFT_INVALID; // m would leave its type
  // The differences j - k run from -(n - 1) to n - 1, which is 2n - 1 values that must stay
  // distinct modulo m. For n = 1000, 1999 rounds up to 2048.
  const int64_t m = plan->m = int64_t(std::bit_ceil(uint64_t(2 * n - 1)));
  const int32_t status = make_inner(&plan->inner, node->precision, DFT_COMPLEX,
                                    {.length = m, .thread_limit = node->threads, .name = name});
  if (status) return status;
  plan->kernel = static_cast<C *>(plan_memory(node, size_t(m + n) * sizeof(C)));
  if (!plan->kernel) return DFT_NO_MEMORY;
  // The chirp lies behind the kernel in the same allocation and must not be released by itself.
  C *const kernel = plan->kernel, *const chirp = plan->chirp = kernel + m;
  using R = real_of<C>;
  const R step = 1 / R(n);
  std::fill(kernel + n, kernel + m, C{});
  // The angle has period 2n in k k, so the square is carried modulo 2n from (k + 1)(k + 1) = k k +
  // 2k + 1. It neither overflows nor loses digits when converted to R. For n = 5 it runs 0, 1, 4,
  // 9, 6.
  for (int64_t k = 0, square = 0; k < n; square = (square + 2 * k + 1) % (2 * n), ++k) { // k k modulo 2n
    sine_and_cosine_of_pi(step * R(square), &kernel[k].im, &kernel[k].re);
    chirp[k] = conjugate(kernel[k]);
    // Negative differences wrap to the end. As m >= 2n - 1, m - k is at least n and never meets
    // the front part; k = 0 is left out since kernel[m] is already chirp[0].
    if (k) kernel[m - k] = kernel[k];
  }
  dfti_node *const inner = plan->inner;
  if (const int32_t failure = inner->compute_forward(inner, kernel, nullptr, nullptr, nullptr, nullptr)) return failure;
  // The inverse's factor 1 / m goes into the kernel, which saves compute a scaling pass. m is a
  // power of two, so the factor is exact.
  const R part = 1 / R(m);
  for (int64_t k = 0; k < m; ++k) kernel[k] = {part * kernel[k].re, part * kernel[k].im};
  return DFT_OK;
}

// Releasing the kernel also frees the chirp. The kernel may be null, as after a failed allocation
// in make_plan.
template <class C> static void free_plan(dfti_node *node, bluestein_plan<C> *plan) {
  destroy_inner(&plan->inner);
  if (plan->kernel) release_plan(node, plan->kernel);
  release_plan(node, plan);
}
template <class C> constexpr auto end_plan = uncommit_plan<bluestein_plan<C>, free_plan<C>>;

template <bool any_stride> static bool takes(const dfti_node *node) {
  const dfti_dim &dim = node->idims.entries[0];
  const bool real = node->domain == DFT_REAL;
  if (node->arena || (real ? node->conj_even_storage : node->complex_storage) != DFT_PAIRS) return false;
  if (node->idims.count != 1 || node->ibatch.count != 1 || node->flags & DFT_4STEP_FACTOR) return false;
  if (dim.length < 3 || std::has_single_bit(uint64_t(dim.length))) return false;
  // With any_stride, complex transforms are taken at all strides but real ones only out of place;
  // without it, both strides must be 1.
  return any_stride ? !real || node->placement != DFT_IN_PLACE : dim.input_stride == 1 && dim.output_stride == 1;
}

template <class C, bool any_stride> static int32_t commit(const dfti_bkd *record, dfti_node *node) {
  if (!takes<any_stride>(node)) return DFT_DECLINED;
  const auto make = [=](auto *plan) { return make_plan(node, plan, any_stride ? "1d_LRG|r" : ""); };
  if (const int32_t status = commit_plan<bluestein_plan<C>>(record, node, make)) return status;
  install(node, compute<C, false>, compute<C, true>);
  return DFT_OK;
}

template <class T>
const dfti_bkd backends<T>::c1d_bluestein = {commit<complex_of<T>, false>, end_plan<complex_of<T>>, nullptr};
template <class T>
const dfti_bkd backends<T>::c1d_bluestein_one = {commit<complex_of<T>, true>, end_plan<complex_of<T>>, nullptr};
// The same functions as for c1d: takes, begin and finish read the domain from the node.
template <class T>
const dfti_bkd backends<T>::r1d_bluestein = {commit<complex_of<T>, false>, end_plan<complex_of<T>>, nullptr};
template <class T>
const dfti_bkd backends<T>::r1d_bluestein_one = {commit<complex_of<T>, true>, end_plan<complex_of<T>>, nullptr};
#define RECORDS(T)                                                                                                     \
  template const dfti_bkd backends<T>::c1d_bluestein;                                                                  \
  template const dfti_bkd backends<T>::c1d_bluestein_one;                                                              \
  template const dfti_bkd backends<T>::r1d_bluestein;                                                                  \
  template const dfti_bkd backends<T>::r1d_bluestein_one;
RECORDS(float)
RECORDS(double)

} // namespace zelk::dft

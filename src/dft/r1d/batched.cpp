// Short real transforms of even length n that lie side by side, one in each lane of a register. As h = n/2 complex
// numbers they run in two passes, h = a * b with factors up to 16.
#include <algorithm>
#include <array>

#include "dft/backends.h"
#include "dft/install.h"
#include "dft/node.h"
#include "dft/roots.h"
#include "dft/share.h"
#include "kpx/fft_passes.h"
#include "kpx/radix/transform.h"

namespace zelk::dft {

// Complex numbers whose parts lie in registers of their own, `step` real numbers from one to the next.
template <class T> struct parts_apart {
  T *re, *im;
  int64_t step;
};

// Transforms a few of them; first they are multiplied by twiddle factors, if there are any.
template <class T> using codelet = void(parts_apart<const T> in, parts_apart<T> out, const T *twiddles);

template <class T, int n, kpx_dir dir> static void run(parts_apart<const T> in, parts_apart<T> out, const T *twiddles) {
  using V = reg<T>;
  cnum<V> x[n];
#pragma GCC unroll 16
  for (int k = 0; k < n; ++k) x[k] = {load<V>(in.re + in.step * k), load<V>(in.im + in.step * k)};
  if (twiddles) {
#pragma GCC unroll 16
    for (int k = 0; k < n; ++k)
      x[k] = twiddle<dir>(cnum<V>{broadcast<V>(twiddles[2 * k]), broadcast<V>(twiddles[2 * k + 1])}, x[k]);
  }
  if constexpr (n > 1) transform<n, dir>(x);
#pragma GCC unroll 16
  for (int k = 0; k < n; ++k) {
    store(out.re + out.step * k, x[k].re);
    store(out.im + out.step * k, x[k].im);
  }
}

template <class T, kpx_dir dir> static codelet<T> *codelet_of(int64_t n) {
  static constexpr auto table = []<int... n>(std::integer_sequence<int, n...>) {
    return std::array{run<T, n + 1, dir>...};
  }
  (std::make_integer_sequence<int, 16>());
  return table[n - 1];
}

static constexpr int64_t longest = 512;

template <class T> struct batched_plan {
  int64_t h, a, b;
  // For the second pass, a row for each result of the first: scale * exp(-2 pi i jk / h). The first row is left out
  // where nothing is scaled.
  T forward[longest], backward[longest];
  T post[longest / 2], pre[longest / 2]; // pairs for k: cos / 2 and 1/2 - sin / 2 of 2 pi k / n; cos and -sin
  bool forward_scales, backward_scales;
};

// Scratch memory has registers of real and of imaginary parts in turn.
template <class T> inline constexpr int64_t pair_of_registers = 2 * full_lanes<T>;
template <class T> static parts_apart<T> scratch(T *memory, int64_t first, int64_t step) {
  constexpr int64_t pair = pair_of_registers<T>;
  return {memory + pair * first, memory + pair * first + pair / 2, pair * step};
}
template <class T> static parts_apart<const T> as_input(parts_apart<T> x) { return {x.re, x.im, x.step}; }

// Both passes. Number k of the input and of the output are `in` and `out` moved by k steps.
template <class T, kpx_dir dir>
static void transform_half(const batched_plan<T> &plan, parts_apart<const T> in, parts_apart<T> out, T *memory) {
  const int64_t a = plan.a, b = plan.b;
  const T *const twiddles = dir == kpx_dir::fwd ? plan.forward : plan.backward;
  const bool scales = dir == kpx_dir::fwd ? plan.forward_scales : plan.backward_scales;
  if (a > 1) {
    codelet<T> *const columns = codelet_of<T, dir>(a);
    for (int64_t c = 0; c < b; ++c)
      columns({in.re + in.step * c, in.im + in.step * c, in.step * b}, scratch(memory, c, b), nullptr);
  }
  codelet<T> *const rows = codelet_of<T, dir>(b);
  for (int64_t r = 0; r < a; ++r)
    rows(a > 1 ? as_input(scratch(memory, r * b, 1)) : in, {out.re + out.step * r, out.im + out.step * r, out.step * a},
         r || scales ? twiddles + 2 * r * b : nullptr);
}

template <class T>
static void forward(const batched_plan<T> &plan, const T *x, int64_t in_step, T *y, int64_t out_step) {
  using V = reg<T>;
  constexpr int64_t pair = pair_of_registers<T>;
  const int64_t h = plan.h;
  alignas(64) T first[longest / 2 * pair], z[longest / 2 * pair];
  transform_half<T, kpx_dir::fwd>(plan, {x, x + in_step, 2 * in_step}, scratch(z, 0, 1), first);
  const auto load_number = [&](int64_t k) { return cnum<V>{load<V>(z + pair * k), load<V>(z + pair * k + pair / 2)}; };
  const auto put = [&](int64_t k, V re, V im) { store_interleaved(y + 2 * out_step * k, cnum<V>{re, im}); };
  const cnum<V> zero = load_number(0);
  put(0, zero.re + zero.im, V{});
  put(h, zero.re - zero.im, V{});
  for (int64_t k = 1; 2 * k < h; ++k) {
    const cnum<V> u = load_number(k), v = load_number(h - k);
    const V d = u.re - v.re, s = u.im + v.im;
    const V c = broadcast<V>(plan.post[2 * k]), e = broadcast<V>(plan.post[2 * k + 1]);
    const V p = fma(e, d, c * s), q = fma(e, s, -(c * d));
    put(k, v.re + p, q - v.im);
    put(h - k, u.re - p, q - u.im);
  }
  if (h % 2 == 0) {
    const cnum<V> middle = load_number(h / 2);
    put(h / 2, middle.re, -middle.im);
  }
}

template <class T>
static void backward(const batched_plan<T> &plan, const T *x, int64_t in_step, T *y, int64_t out_step) {
  using V = reg<T>;
  constexpr int64_t pair = pair_of_registers<T>;
  const int64_t h = plan.h;
  alignas(64) T first[longest / 2 * pair], z[longest / 2 * pair];
  const auto get = [&](int64_t k) {
    const V a = load<V>(x + 2 * in_step * k), b = load<V>(x + 2 * in_step * k + pair / 2);
    return apart(low_halves(a, b), high_halves(a, b));
  };
  const auto put = [&](int64_t k, V re, V im) {
    store(z + pair * k, re);
    store(z + pair * k + pair / 2, im);
  };
  const V zero = get(0).re, last = get(h).re;
  put(0, zero + last, zero - last);
  for (int64_t k = 1; 2 * k < h; ++k) {
    const cnum<V> u = get(k), v = get(h - k);
    const V d = u.re - v.re, s = u.im + v.im, t = u.im - v.im, sum = u.re + v.re;
    const V c = broadcast<V>(plan.pre[2 * k]), e = broadcast<V>(plan.pre[2 * k + 1]);
    const V r = fma(e, d, -(c * s)), p = fma(c, d, e * s);
    put(k, sum + r, t + p);
    put(h - k, sum - r, p - t);
  }
  if (h % 2 == 0) {
    const cnum<V> middle = get(h / 2);
    put(h / 2, middle.re + middle.re, -(middle.im + middle.im));
  }
  transform_half<T, kpx_dir::inv>(plan, as_input(scratch(z, 0, 1)), {y, y + out_step, 2 * out_step}, first);
}

template <class T, kpx_dir dir>
static int32_t compute(dfti_node *node, void *input, void *output, void *, void *, dfti_bump_state *) {
  constexpr int64_t in_unit = dir == kpx_dir::fwd ? 1 : 2, out_unit = 3 - in_unit, width = full_lanes<T>;
  const auto &plan = *static_cast<const batched_plan<T> *>(node->plan);
  const T *const x = static_cast<const T *>(input) + in_unit * node->input_offset;
  T *const y = static_cast<T *>(output) + out_unit * node->output_offset;
  // Two groups share a cache line.
  return share_out(node, node->threads, node->n_transforms / width, 2, [=, &plan](int64_t group, int64_t end) {
    for (; group < end; ++group)
      (dir == kpx_dir::fwd ? forward<T> : backward<T>)(plan, x + in_unit * width * group, node->input_stride,
                                                       y + out_unit * width * group, node->output_stride);
  });
}

// ---- commit ----

// The largest divisor up to the square root, or 0 where the other factor is too large.
static int64_t first_factor_of(int64_t h) {
  int64_t a = 1;
  for (int64_t d = 2; d * d <= h; ++d)
    if (h % d == 0) a = d;
  return h / a <= 16 ? a : 0;
}

template <class T> static void fill(const dfti_node *node, batched_plan<T> *plan) {
  const int64_t h = plan->h;
  for (int64_t r = 0; r < plan->a; ++r) {
    for (int64_t c = 0; c < plan->b; ++c) {
      T sine, cosine;
      sine_and_cosine_of_pi(T(-2.0 * double(r * c) / double(h)), &sine, &cosine);
      const int64_t at = 2 * (r * plan->b + c);
      plan->forward[at] = T(node->forward_scale) * cosine;
      plan->forward[at + 1] = T(node->forward_scale) * sine;
      plan->backward[at] = T(node->backward_scale) * cosine;
      plan->backward[at + 1] = T(node->backward_scale) * sine;
    }
  }
  for (int64_t k = 0; 2 * k < h; ++k) {
    T sine, cosine;
    sine_and_cosine_of_pi(T(double(k) / double(h)), &sine, &cosine);
    plan->post[2 * k] = T(0.5) * cosine;
    plan->post[2 * k + 1] = T(0.5 - 0.5 * double(sine));
    plan->pre[2 * k] = cosine;
    plan->pre[2 * k + 1] = -sine;
  }
  plan->forward_scales = node->forward_scale != 1;
  plan->backward_scales = node->backward_scale != 1;
}

static int32_t uncommit(const dfti_bkd *record, dfti_node *node) {
  if (const int32_t status = let_go(record, node)) return status;
  release(node->plan);
  node->plan = nullptr;
  return DFT_OK;
}

template <class T> static int32_t commit(const dfti_bkd *record, dfti_node *node) {
  const dfti_dim &batch = node->ibatch.entries[0];
  const int64_t n = node->length;
  if (node->arena || node->domain != DFT_REAL || node->conj_even_storage != DFT_PAIRS || node->idims.count != 1 ||
      node->ibatch.count != 1 || n < 2 || n > longest || n % 2 || !first_factor_of(n / 2) || batch.input_stride != 1 ||
      batch.output_stride != 1 || batch.length % full_lanes<T> || node->placement == DFT_IN_PLACE)
    return DFT_DECLINED;
  take_over(record, node);
  auto *const plan = new_plan<batched_plan<T>>(node);
  if (!plan) return DFT_NO_MEMORY;
  node->plan = plan;
  plan->h = n / 2;
  plan->a = first_factor_of(plan->h);
  plan->b = plan->h / plan->a;
  fill(node, plan);
  if (is_small(node, n * batch.length * int64_t(sizeof(T)))) node->threads = 1;
  install(node, compute<T, kpx_dir::fwd>, compute<T, kpx_dir::inv>);
  return DFT_OK;
}

template <class T> const dfti_bkd backends<T>::r1d_batched = {commit<T>, uncommit, nullptr};
template const dfti_bkd backends<float>::r1d_batched;
template const dfti_bkd backends<double>::r1d_batched;

} // namespace zelk::dft

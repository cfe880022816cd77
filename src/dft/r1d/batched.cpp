// Short real transforms of even length n that lie side by side, one in each lane of a register. As h = n/2 complex
// numbers they run in two passes, h = a * b with factors up to 16.
#include "dft/r1d/batched.h"

#include <algorithm>
#include <cstring>

#include "dft/backends.h"
#include "dft/install.h"
#include "dft/node.h"
#include "dft/roots.h"
#include "dft/share.h"
#include "kpx/fft_passes.h"
#include "kpx/radix/transform.h"
#include "simd/unrolled.h"

namespace zelk::dft {

// Transforms n complex numbers whose parts lie in registers of their own, `gap` real numbers apart, and `step` from one
// to the next. First they are multiplied by twiddle factors, if there are any.
template <class T> using codelet = void(const T *in, int64_t in_step, int64_t in_gap, T *out, int64_t out_step,
                                        int64_t out_gap, const T *twiddles);

// Many numbers don't fit the registers. So each is fetched when its turn has come, and put away at once.
template <int n, kpx_dir dir, class C, class Load, class Store>
static ZELK_INLINE void transform_from(const Load &load, const Store &store) {
  constexpr int p = first_factor(n), q = n / p;
  constexpr bool twiddles = !coprime(p, q);
  C group[q][p];
#pragma GCC unroll 16
  for (int j = 0; j < q; ++j) {
#pragma GCC unroll 16
    for (int m = 0; m < p; ++m) group[j][m] = load(twiddles ? j + q * m : (p * j + q * m) % n);
    transform<p, dir>(group[j]);
  }
#pragma GCC unroll 16
  for (int k = 0; k < p; ++k) {
    C across[q];
#pragma GCC unroll 16
    for (int j = 0; j < q; ++j) {
      const C &x = group[j][k];
      across[j] = !twiddles || j * k == 0 ? x : 4 * j * k == n ? turn<dir>(x) : rotate<dir>(root_of(n, j * k), x);
    }
    transform<q, dir>(across);
#pragma GCC unroll 16
    for (int l = 0; l < q; ++l)
      store(twiddles ? k + p * l : (k * one_modulo(p, q) + l * one_modulo(q, p)) % n, across[l]);
  }
}

template <class T, int n, kpx_dir dir> static void run(const T *in, int64_t in_step, int64_t in_gap, T *out,
                                                       int64_t out_step, int64_t out_gap, const T *twiddles) {
  using V = reg<T>;
  const auto transform_all = [&](const auto &load) __attribute__((always_inline)) {
    const auto put = [&](int k, split<V> x) __attribute__((always_inline)) {
      store(out + out_step * k, x.re);
      store(out + out_step * k + out_gap, x.im);
    };
    if constexpr (n == 6 || n == 9 || n == 10 || n == 12 || n > 13) {
      transform_from<n, dir, split<V>>(load, put);
    } else {
      split<V> x[n];
#pragma GCC unroll 16
      for (int k = 0; k < n; ++k) x[k] = load(k);
      if constexpr (n > 1) transform<n, dir>(x);
#pragma GCC unroll 16
      for (int k = 0; k < n; ++k) put(k, x[k]);
    }
  };
  const auto number = [&](int k) __attribute__((always_inline)) {
    return split<V>{load<V>(in + in_step * k), load<V>(in + in_step * k + in_gap)};
  };
  if (twiddles)
    transform_all(ZELK_EACH(int k) {
      return twiddle<dir>(split<V>{broadcast<V>(twiddles[2 * k]), broadcast<V>(twiddles[2 * k + 1])}, number(k));
    });
  else
    transform_all(number);
}

template <class T, kpx_dir dir> static codelet<T> *codelet_of(int64_t n) {
  static constexpr auto table = table_of<16>([]<int i>() { return run<T, i + 1, dir>; });
  return table[n - 1];
}

static constexpr int64_t longest = 512;

template <class T> struct batched_plan {
  int64_t h, a, b;
  // For the second pass, a row for each result of the first: scale * exp(-2 pi i jk / h). The first row is left out
  // where nothing is scaled.
  T forward[longest], backward[longest];
  T post[longest], pre[longest]; // pairs for k: cos / 2 and 1/2 - sin / 2 of 2 pi k / n; cos and -sin
  bool forward_scales, backward_scales;
};

// Numbers in scratch memory: a register of real parts, then one of imaginary parts.
template <class T> inline constexpr int64_t gap = full_lanes<T>;
template <class T> inline constexpr int64_t pair = 2 * gap<T>;
template <class T> static ZELK_INLINE split<reg<T>> load_pair(const T *p) {
  return {load<reg<T>>(p), load<reg<T>>(p + gap<T>)};
}
template <class T> static ZELK_INLINE void store_pair(T *p, reg<T> re, reg<T> im) {
  store(p, re);
  store(p + gap<T>, im);
}

// Row r of the second pass has the numbers r + a q, so row a - r has those that h takes them from.
template <class T>
static void forward(const batched_plan<T> &plan, const T *x, int64_t in_step, T *y, int64_t out_step) {
  using V = reg<T>;
  const int64_t a = plan.a, b = plan.b, h = plan.h;
  alignas(64) T first[longest / 2 * pair<T>], results[2][16 * pair<T>];
  if (a > 1) {
    codelet<T> *const columns = codelet_of<T, kpx_dir::fwd>(a);
    for (int64_t c = 0; c < b; ++c)
      columns(x + 2 * in_step * c, 2 * in_step * b, in_step, first + pair<T> * c, pair<T> * b, gap<T>, nullptr);
  }
  codelet<T> *const rows = codelet_of<T, kpx_dir::fwd>(b);
  const auto run_row = [&](int64_t r, T *to) {
    const T *const twiddles = r || plan.forward_scales ? plan.forward + 2 * r * b : nullptr;
    if (a > 1)
      rows(first + pair<T> * r * b, pair<T>, gap<T>, to, pair<T>, gap<T>, twiddles);
    else
      rows(x, 2 * in_step, in_step, to, pair<T>, gap<T>, twiddles);
  };
  const auto put = [&](int64_t k, V re, V im) { store_interleaved(y + 2 * out_step * k, split<V>{re, im}); };
  // X(k) and X(h - k) from Z(k) and Z(h - k).
  const auto finish = [&](int64_t k, split<V> u, split<V> v) {
    const V d = u.re - v.re, s = u.im + v.im;
    const V c = broadcast<V>(plan.post[2 * k]), e = broadcast<V>(plan.post[2 * k + 1]);
    const V p = fma(e, d, c * s), q = fma(e, s, -(c * d));
    put(k, v.re + p, q - v.im);
    if (2 * k != h) put(h - k, u.re - p, q - u.im);
  };
  run_row(0, results[0]);
  const split<V> zero = load_pair(results[0]);
  put(0, zero.re + zero.im, V{});
  put(h, zero.re - zero.im, V{});
  for (int64_t q = 1; 2 * q <= b; ++q)
    finish(a * q, load_pair(results[0] + pair<T> * q), load_pair(results[0] + pair<T> * (b - q)));
  for (int64_t r = 1; 2 * r <= a; ++r) {
    const bool middle = 2 * r == a;
    run_row(r, results[0]);
    if (!middle) run_row(a - r, results[1]);
    const T *const others = results[middle ? 0 : 1];
    for (int64_t q = 0; q < (middle ? (b + 1) / 2 : b); ++q)
      finish(r + a * q, load_pair(results[0] + pair<T> * q), load_pair(others + pair<T> * (b - 1 - q)));
  }
}

// Column c of the first pass has the numbers c + b j, and column b - c those that h takes them from.
template <class T>
static void backward(const batched_plan<T> &plan, const T *x, int64_t in_step, T *y, int64_t out_step) {
  using V = reg<T>;
  const int64_t a = plan.a, b = plan.b, h = plan.h;
  alignas(64) T first[longest / 2 * pair<T>], numbers[2][16 * pair<T>];
  const auto get = [&](int64_t k) {
    const V p = load<V>(x + 2 * in_step * k), q = load<V>(x + 2 * in_step * k + gap<T>);
    return apart(low_halves(p, q), high_halves(p, q));
  };
  // 2 Z(k) and 2 Z(h - k) from X(k) and X(h - k).
  const auto begin = [&](int64_t k, T *to, T *other) {
    const split<V> u = get(k), v = get(h - k);
    const V d = u.re - v.re, s = u.im + v.im, t = u.im - v.im, sum = u.re + v.re;
    const V c = broadcast<V>(plan.pre[2 * k]), e = broadcast<V>(plan.pre[2 * k + 1]);
    const V r = fma(e, d, -(c * s)), p = fma(c, d, e * s);
    store_pair(to, sum + r, t + p);
    if (2 * k != h) store_pair(other, sum - r, p - t);
  };
  codelet<T> *const columns = codelet_of<T, kpx_dir::inv>(a), *const rows = codelet_of<T, kpx_dir::inv>(b);
  const auto run_column = [&](int64_t c, const T *from) {
    columns(from, pair<T>, gap<T>, first + pair<T> * c, pair<T> * b, gap<T>, nullptr);
  };
  const V zero = get(0).re, last = get(h).re;
  store_pair(a > 1 ? numbers[0] : first, zero + last, zero - last);
  for (int64_t k = 1; 2 * k <= h && a == 1; ++k) begin(k, first + pair<T> * k, first + pair<T> * (h - k));
  for (int64_t j = 1; 2 * j <= a; ++j) begin(b * j, numbers[0] + pair<T> * j, numbers[0] + pair<T> * (a - j));
  if (a > 1) run_column(0, numbers[0]);
  for (int64_t c = 1; 2 * c <= b && a > 1; ++c) {
    const bool middle = 2 * c == b;
    T *const others = numbers[middle ? 0 : 1];
    for (int64_t j = 0; j < (middle ? (a + 1) / 2 : a); ++j)
      begin(c + b * j, numbers[0] + pair<T> * j, others + pair<T> * (a - 1 - j));
    run_column(c, numbers[0]);
    if (!middle) run_column(b - c, numbers[1]);
  }
  for (int64_t r = 0; r < a; ++r)
    rows(first + pair<T> * r * b, pair<T>, gap<T>, y + 2 * out_step * r, 2 * out_step * a, out_step,
         r || plan.backward_scales ? plan.backward + 2 * r * b : nullptr);
}

// Rows so far apart crowd into a few sets of the caches. They are copied aside, some groups at a time.
template <class T> static bool is_crowded(int64_t numbers) { return numbers * int64_t(sizeof(T)) % 2048 == 0; }
static constexpr int64_t most_aside = 8, longest_aside = 256;

template <class T, kpx_dir dir>
static int32_t compute(dfti_node *node, void *input, void *output, void *, void *, dfti_bump_state *) {
  constexpr int64_t in_unit = dir == kpx_dir::fwd ? 1 : 2, out_unit = 3 - in_unit, width = full_lanes<T>;
  const auto &plan = *static_cast<const batched_plan<T> *>(node->plan);
  const T *const x = static_cast<const T *>(input) + in_unit * node->input_offset;
  T *const y = static_cast<T *>(output) + out_unit * node->output_offset;
  constexpr auto *const transform = dir == kpx_dir::fwd ? forward<T> : backward<T>;
  const int64_t n = node->length, half = n / 2 + 1, in_rows = dir == kpx_dir::fwd ? n : half;
  const int64_t in_step = in_unit * node->input_stride, out_step = out_unit * node->output_stride;
  const bool crowded = n > 16 && (is_crowded<T>(in_step) || is_crowded<T>(out_step));
  // Two groups share a cache line.
  return share_out(node, node->threads, node->n_transforms / width, 2, [=, &plan](int64_t group, int64_t end) {
    if (crowded) {
      constexpr int64_t room = most_aside * (longest_aside + 2) * width;
      constexpr int64_t in_row = in_unit * width * most_aside, out_row = out_unit * width * most_aside;
      alignas(64) T given[room], results[room];
      for (; group + most_aside <= end; group += most_aside) {
        for (int64_t k = 0; k < in_rows; ++k)
          std::memcpy(given + in_row * k, x + in_unit * width * group + in_step * k, in_row * sizeof(T));
        for (int64_t i = 0; i < most_aside; ++i)
          transform(plan, given + in_unit * width * i, width * most_aside, results + out_unit * width * i,
                    width * most_aside);
        for (int64_t k = 0; k < n + half - in_rows; ++k)
          std::memcpy(y + out_unit * width * group + out_step * k, results + out_row * k, out_row * sizeof(T));
      }
    }
    for (; group < end; ++group)
      transform(plan, x + in_unit * width * group, node->input_stride, y + out_unit * width * group,
                node->output_stride);
  });
}

// ---- commit ----

// 1 where one pass is enough; else the largest divisor up to the square root, or 0 where the other factor is too large.
static int64_t first_factor_of(int64_t h) {
  int64_t a = 1;
  if (h <= 16) return a;
  for (int64_t d = 2; d * d <= h; ++d)
    if (h % d == 0) a = d;
  return h / a <= 16 ? a : 0;
}

bool fits_lanes(int64_t n) { return n >= 2 && n <= longest && n % 2 == 0 && first_factor_of(n / 2); }

template <class T> static int32_t make_plan(const dfti_node *node, batched_plan<T> *plan) {
  const int64_t h = plan->h = node->length / 2;
  plan->a = first_factor_of(h);
  plan->b = h / plan->a;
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
  for (int64_t k = 0; k < h; ++k) {
    T sine, cosine;
    sine_and_cosine_of_pi(T(double(k) / double(h)), &sine, &cosine);
    plan->post[2 * k] = T(0.5) * cosine;
    plan->post[2 * k + 1] = T(0.5 - 0.5 * double(sine));
    plan->pre[2 * k] = cosine;
    plan->pre[2 * k + 1] = -sine;
  }
  plan->forward_scales = node->forward_scale != 1;
  plan->backward_scales = node->backward_scale != 1;
  return DFT_OK;
}

template <class T> static int32_t commit(const dfti_bkd *record, dfti_node *node) {
  const dfti_dim &batch = node->ibatch.entries[0];
  const int64_t n = node->length;
  if (node->arena || node->domain != DFT_REAL || node->conj_even_storage != DFT_PAIRS || node->idims.count != 1 ||
      node->ibatch.count != 1 || !fits_lanes(n) || batch.input_stride != 1 || batch.output_stride != 1 ||
      batch.length % full_lanes<T> || node->placement == DFT_IN_PLACE ||
      (n > longest_aside && (is_crowded<T>(2 * node->input_stride) || is_crowded<T>(2 * node->output_stride))))
    return DFT_DECLINED;
  const auto make = [=](batched_plan<T> *plan) { return make_plan(node, plan); };
  if (const int32_t status = commit_plan<batched_plan<T>>(record, node, make)) return status;
  if (is_small(node, n * batch.length * int64_t(sizeof(T)))) node->threads = 1;
  install(node, compute<T, kpx_dir::fwd>, compute<T, kpx_dir::inv>);
  return DFT_OK;
}

template <class T> const dfti_bkd backends<T>::r1d_batched = {commit<T>, uncommit_plan<void, release_plan>, nullptr};
template const dfti_bkd backends<float>::r1d_batched;
template const dfti_bkd backends<double>::r1d_batched;

} // namespace zelk::dft

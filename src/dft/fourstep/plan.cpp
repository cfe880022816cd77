// Plans of long transforms: the two lengths, the descriptors of the inner transforms, and the twiddle factors.
#include <algorithm>
#include <bit>
#include <cmath>

#include "dft/fourstep/fourstep.h"
#include "dft/node.h"
#include "dft/roots.h"

namespace zelk::dft {

// The estimate is cut to an integer, so it is raised until its square reaches x: for 10, 3 becomes
// 4. The bound keeps root * root within 64 bits.
static int64_t ceil_sqrt(int64_t x) {
  uint64_t root = uint64_t(std::sqrt(double(x)));
  while (root < UINT32_MAX && root * root < uint64_t(x)) ++root;
  return int64_t(root);
}

// The shorter of two factors, about as long as each other. 1 for prime numbers.
static int64_t shorter_factor(int64_t n) {
  if (n < 2) return 1;
  // For 2^21 the exponent 21 is halved to 10: 1024, with 2048 as the other factor.
  if (std::has_single_bit(uint64_t(n))) return int64_t(1) << (std::bit_width(uint64_t(n)) - 1) / 2;
  int64_t primes[64], rest = n;
  int count = 0;
  const auto take_out = [&](int64_t prime) {
    for (; rest % prime == 0; rest /= prime) primes[count++] = prime;
  };
  take_out(2);
  take_out(3);
  // Composite candidates such as 25 divide nothing any more, as their primes are gone. Testing d
  // <= rest / d avoids the overflow of d * d.
  for (int64_t d = 5; d <= rest / d; d += 6) {
    take_out(d);
    take_out(d + 2);
  }
  if (rest > 1) primes[count++] = rest;
  const int64_t most = ceil_sqrt(n);
  int64_t a = 1, b = 1;
  // From the largest prime down, a prime goes to a when a is smaller or b would exceed `most`,
  // otherwise to b. 1000 = 2^3 * 5^3 gives b = 25 and a = 40. A prime n goes to a alone, and the
  // minimum is 1.
  while (count--) {
    const int64_t prime = primes[count];
    (a < b || prime > most / b ? a : b) *= prime;
  }
  return std::min(a, b);
}

// Vectors begin at odd multiples of a cache line, so that neighbours don't compete for places in the caches.
template <class T> static int64_t padded(int64_t length) {
  constexpr int64_t line = four_step_group<T>;
  // For 8-byte elements a line is 8: 1000 = 125 * 8 stays, and 1024 becomes 1032 = 129 * 8.
  return (length + line - 1) / (2 * line) * (2 * line) + line;
}

static void release_plan(dfti_node *node) {
  dfti_4step_data *const plan = node->fourstep;
  if (!plan) return;
  // Equal lengths share one descriptor, which must be destroyed once.
  if (plan->inner2 != plan->inner1) destroy_inner(&plan->inner2);
  destroy_inner(&plan->inner1);
  for (void *block : {plan->twiddles, plan->buffer}) {
    if (block) release(block);
  }
  release(plan);
  node->fourstep = nullptr;
  node->fourstep_release = nullptr;
}

template <class T> static void fill_chirp(const dfti_4step_data &plan) {
  T *const chirp = const_cast<T *>(chirp_of<T>(plan));
  const int64_t period = 4 * plan.len1 * plan.len2;
  const double step = -2.0 / double(period);
  for (int64_t m = 0; m < plan.len1 + plan.len2; ++m) {
    // The square is reduced modulo 4n as an integer, so large m keep an accurate angle, here in
    // units of pi: for n = 16 and m = 10, 100 % 64 = 36 gives -1.125.
    sine_and_cosine_of_pi(real_of<T>(step * double(m * m % period)), &chirp[m].im, &chirp[m].re);
    if (m <= four_step_group<T>) chirp[-m] = chirp[m];
  }
}

template <class T> static int32_t fill_plan(dfti_node *node, dfti_4step_data *plan) {
  const int64_t table = plan->len1 + plan->len2 + four_step_group<T>;
  plan->twiddles = get_memory(size_t(table) * sizeof(T), 64);
  if (!plan->twiddles) return DFT_NO_MEMORY;
  fill_chirp<T>(*plan);
  inner_settings settings = {.length = plan->len1, .flags = DFT_4STEP_FACTOR};
  if (const int32_t status = make_inner(&plan->inner1, node->precision, DFT_COMPLEX, settings)) return status;
  plan->inner2 = plan->inner1;
  if (plan->len1 == plan->len2) return DFT_OK;
  settings.length = plan->len2;
  return make_inner(&plan->inner2, node->precision, DFT_COMPLEX, settings);
}

template <class R> int32_t plan_four_steps(dfti_node *node) {
  using T = complex_of<R>;
  // A plan from an earlier call goes first, so an early return leaves none behind.
  release_plan(node);
  const int64_t len1 = shorter_factor(node->length);
  if (len1 == 1) return DFT_NO_FACTORS;
  const int64_t len2 = node->length / len1;
  for (int64_t length : {len1, len2}) {
    if (length > longest_length(node, length)) return DFT_TOO_LONG;
  }
  auto *const plan = static_cast<dfti_4step_data *>(get_zeros(sizeof(dfti_4step_data), 64));
  if (!plan) return DFT_NO_MEMORY;
  plan->len1 = len1;
  plan->len2 = len2;
  plan->ld1 = padded<T>(len1);
  plan->ld2 = padded<T>(len2);
  plan->mode = node->workspace == DFT_WORKSPACE_AVOIDED;
  // Without it every computation takes a buffer of its own.
  if (plan->mode == 0) plan->buffer = get_memory(size_t(len1 * plan->ld2) * sizeof(T), 4096);
  // Attached before it is filled, because release_plan finds a half made plan through the node.
  node->fourstep = plan;
  node->fourstep_release = release_plan;
  const int32_t status = fill_plan<T>(node, plan);
  if (status) release_plan(node);
  return status;
}
template int32_t plan_four_steps<float>(dfti_node *);
template int32_t plan_four_steps<double>(dfti_node *);

} // namespace zelk::dft

int32_t zelk_dft_avx2_xc_init_data_1d_via_2d(dfti_node *node, dfti_node *) {
  return zelk::dft::plan_four_steps<float>(node);
}
int32_t zelk_dft_avx2_xz_init_data_1d_via_2d(dfti_node *node, dfti_node *) {
  return zelk::dft::plan_four_steps<double>(node);
}

#include "kpx/plan.h"

#include <algorithm>

namespace zelk {

template <class T> void kpx_dft_base_twiddles(int64_t n, T *table) {
  const double unit = 6.283185307179586 / double(n);
  auto set = [=](int64_t k, T re, T im) {
    table[2 * k] = re;
    table[2 * k + 1] = im;
  };
  auto re = [=](int64_t k) { return table[2 * k]; };
  auto im = [=](int64_t k) { return table[2 * k + 1]; };
  const int64_t computed = n % 2 ? n / 2 : n % 4 ? n / 4 : n / 8;
  for (int64_t k = 0; k <= computed; ++k)
    set(k, T(zelk_serv_libm_cos(unit * double(k))), T(-zelk_serv_libm_sin(unit * double(k))));
  // The rest by symmetry: about an eighth of the circle, a quarter, and a half.
  if (n % 4 == 0) {
    for (int64_t k = n / 8 + 1; k <= n / 4; ++k) set(k, -im(n / 4 - k), -re(n / 4 - k));
  }
  if (n % 2 == 0) {
    for (int64_t k = n / 4 + 1; k <= n / 2; ++k) set(k, -re(n / 2 - k), im(n / 2 - k));
  }
  for (int64_t k = n / 2 + 1; k < n; ++k) set(k, re(n - k), -im(n - k));
}

template <class T> const void *kpx_dft_direct_table(int64_t length, kpx_roots<T> base, kpx_arena *tables) {
  char *table = tables->take<char>(length * int64_t(2 * sizeof(T) + 2 * sizeof(int32_t)));
  if (!table) return nullptr;
  T *roots = reinterpret_cast<T *>(table);
  int32_t *places = reinterpret_cast<int32_t *>(roots + 2 * length);
  for (int64_t k = 0; k < length; ++k) {
    roots[2 * k] = base.roots[2 * k * (base.n / length)];
    roots[2 * k + 1] = base.roots[2 * k * (base.n / length) + 1];
    places[k] = places[k + length] = int32_t(2 * k);
  }
  return table;
}

// ---- plan ----

static constexpr int last_own_radix = 13; // odd radices above go through the direct method
static bool is_generic(int32_t radix) { return radix % 2 && radix > last_own_radix; }

// The twiddles of a stage, in the order in which its pass reads them: column by column or in groups of columns; within
// those row by row. Generic radices store row 0 as well.
template <class T> static const T *stage_twiddles(const kpx_dft_spec<T> *spec, const kpx_dft_factor &stage,
                                                  int64_t step, kpx_roots<T> base, kpx_arena *tables) {
  const int64_t radix = stage.radix, rest = stage.rest;
  T *table = tables->take<T>(2 * radix * rest);
  if (!table) return table;
  const bool grouped = kpx_grouped<T>(int32_t(rest)); // real parts first, then imaginary parts
  // Complex floats that aren't grouped still go in pairs. Column 0 of an odd number stands alone and needs no twiddles.
  const bool pairs = sizeof(T) == 4 && !grouped && !is_generic(stage.radix) && !spec->real_odd;
  const int64_t width = pairs ? 2 : kpx_group<T>(int32_t(rest));
  const int64_t first_row = is_generic(stage.radix) ? 0 : 1;
  for (int64_t q = pairs ? rest % 2 : 0; q < rest; q += width) {
    T *to = table + 2 * (radix - first_row) * q;
    for (int64_t j = first_row; j < radix; ++j, to += 2 * width) {
      for (int64_t i = 0; i < width; ++i) {
        const T *root = base.roots + 2 * j * (q + i) * step;
        to[grouped ? i : 2 * i] = root[0];
        to[grouped ? width + i : 2 * i + 1] = root[1];
      }
    }
  }
  return table;
}

// Where the groups of the first pass begin in the source: the mixed-radix digits of the group's number in reverse, for
// the stages of one sweep.
template <class T> static const int32_t *input_order(const kpx_dft_spec<T> *spec, kpx_arena *tables) {
  const int32_t groups = spec->factors[spec->factor_top].batch;
  int32_t *order = tables->take<int32_t>(groups);
  if (!order) return order;
  order[0] = 0;
  int32_t count = 1;
  for (int stage = spec->factor_top - 1; stage >= 0; --stage) {
    const int32_t radix = spec->factors[stage].radix;
    const int32_t copies = count < groups ? radix : 1;
    for (int32_t i = 0; i < count; ++i) order[i] *= radix;
    for (int32_t b = 1; b < copies; ++b) {
      for (int32_t i = 0; i < count; ++i) order[b * count + i] = order[i] + b;
    }
    count *= copies;
  }
  return order;
}

template <class T> void kpx_dft_mixed_plan(kpx_dft_spec<T> *spec, int64_t n, kpx_roots<T> base, kpx_arena *tables) {
  kpx_dft_order_factors(spec);
  const int top = spec->factor_top;
  kpx_dft_factor &last = spec->factors[top + 1];
  int64_t scratch = is_generic(last.radix) ? last.radix : 0; // complex numbers
  int32_t table_of = 0;                                      // the generic radix whose direct table was built last
  const void *direct = nullptr;
  auto direct_table = [&](int32_t radix) -> const void * {
    if (!is_generic(radix)) return nullptr;
    if (radix != table_of) direct = kpx_dft_direct_table(radix, base, tables);
    table_of = radix;
    return direct;
  };

  int64_t rest = n, stride = 1, batch = 1;
  for (int k = 0; k <= top; ++k) {
    kpx_dft_factor &stage = spec->factors[k];
    const int64_t length = rest;
    rest /= stage.radix;
    stage.rest = int32_t(rest);
    stage.stride = int32_t(stride);
    stage.batch = int32_t(batch);
    stage.direct_table = direct_table(stage.radix);
    if (k == top) last.direct_table = direct_table(last.radix);
    stage.twiddles = stage_twiddles(spec, stage, base.n / n * stride, base, tables);
    if (is_generic(stage.radix))
      scratch = std::max<int64_t>(scratch, stage.radix * (kpx_grouped<T>(stage.rest) ? kpx_limits<T>::group : 1));
    stride *= stage.radix;
    batch = length > kpx_limits<T>::sweep ? 1 : batch * stage.radix;
  }
  spec->input_order = input_order(spec, tables);
  spec->work_size = int32_t(2 * int64_t(sizeof(T)) * (n + scratch) + 128);
}

#define PLANS(T)                                                                                                       \
  template void kpx_dft_base_twiddles(int64_t, T *);                                                                   \
  template const void *kpx_dft_direct_table(int64_t, kpx_roots<T>, kpx_arena *);                                       \
  template void kpx_dft_mixed_plan(kpx_dft_spec<T> *, int64_t, kpx_roots<T>, kpx_arena *);
PLANS(float)
PLANS(double)

} // namespace zelk

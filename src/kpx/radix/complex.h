// Runs a mixed-radix plan over complex data. Compiled once for each precision and direction.
#pragma once

#include "kpx/radix/factors.h"
#include "kpx/radix/passes.h"

namespace zelk {

template <kpx_dir dir, class T, class Source>
static void run_first_pass(const kpx_dft_spec<T> &spec, Source src, T *dst, int32_t blocks) {
  const kpx_dft_factor &last = spec.factors[spec.factor_top];
  const auto pass = [&](const auto &radix) {
    kpx_dft_first_pass<dir>(radix, src, last.stride, dst, last.radix, blocks, spec.input_order);
  };
  with_radix<T, 2, 3, 4, 5, 6, 7, 8, 11, 13, 16>(last.rest, spec.factors[spec.factor_top + 1].direct_table, pass);
}

template <kpx_dir dir, class T, class Out>
static void run_stage(const kpx_dft_spec<T> &spec, int32_t stage, const T *src, Out out, int32_t blocks) {
  const kpx_dft_factor &f = spec.factors[stage];
  const auto pass = [&](const auto &radix) {
    kpx_dft_pass<dir>(radix, src, out, f.rest, blocks, static_cast<const T *>(f.twiddles));
  };
  with_radix<T, 2, 3, 4, 5, 7, 11, 13>(f.radix, f.direct_table, pass);
}

// What fits the cache is swept pass by pass; longer transforms are finished one after the other.
template <class T> static bool is_long(const kpx_dft_spec<T> &spec, int32_t stage) {
  const kpx_dft_factor &f = spec.factors[stage];
  return stage < spec.factor_top && int64_t(f.radix) * f.rest > kpx_limits<T>::sweep;
}

// The transforms that a stage combines begin at neighbouring elements of the source, and so share its cache lines.
template <class T> struct neighbours {
  const kpx_dft_spec<T> &spec;
  int32_t stage;
  int32_t count = spec.factors[stage].stride;

  // Calls body(i, result) for each, whose results lie apart from `dst` on.
  template <class Body> void each(T *dst, const Body &body) const {
    for (int32_t i = 0; i < count; ++i) {
      int64_t place = 0;
      for (const kpx_dft_factor *f = spec.factors; f < spec.factors + stage; ++f)
        place += i / f->stride % f->radix * int64_t(f->rest);
      body(i, dst + 2 * place);
    }
  }
};

// Leaves in dst, in the working format, what `stage` combines, for all neighbours together. `next` is read after them.
template <kpx_dir dir, class T, class Source>
static void kpx_dft_mixed_rec(const neighbours<T> &all, int32_t stage, Source src, T *dst, Source next) {
  const kpx_dft_spec<T> &spec = all.spec;
  const kpx_dft_factor &f = spec.factors[stage];
  if (is_long(spec, stage)) {
    for (int32_t r = 0; r < f.radix; ++r, src = src + f.stride, dst += 2 * int64_t(f.rest)) {
      kpx_dft_mixed_rec<dir>(all, stage + 1, src, dst, r + 1 < f.radix ? src + f.stride : next);
      all.each(dst, [&](int32_t, T *row) { run_stage<dir>(spec, stage + 1, row, work_output<T>{row}, 1); });
    }
    return;
  }
  const int32_t top = spec.factor_top;
  const int64_t n = int64_t(f.radix) * f.rest, bytes = n * f.stride * int64_t(2 * sizeof(T));
  all.each(dst, [&](int32_t i, T *row) {
    if (bytes > 8 << 20) // otherwise this costs more than it gains
      for (int64_t e = n * i / all.count; e < n * (i + 1) / all.count; ++e) fetch(next + e * f.stride, all.count);
    run_first_pass<dir>(spec, src + i, row, spec.factors[top].batch);
    for (int32_t k = top; k > stage; --k) run_stage<dir>(spec, k, row, work_output<T>{row}, spec.factors[k].batch);
  });
}

// Leaves in dst, in the working format, what the last stage combines.
template <kpx_dir dir, class T, class Source> static void run_plan(const kpx_dft_spec<T> &spec, Source src, T *dst) {
  constexpr int64_t together = 128 / (2 * sizeof(T)); // neighbours in two cache lines
  int32_t stage = 0;
  while (is_long(spec, stage) && spec.factors[stage].stride < together) ++stage;
  kpx_dft_mixed_rec<dir>(neighbours<T>{spec, stage}, stage, src, dst, src);
  for (; stage > 0; --stage) run_stage<dir>(spec, stage, dst, work_output<T>{dst}, spec.factors[stage].stride);
}

// ---- short lengths ----

// Their passes take a few registers each, and less time than finding out what to do. So each length up to twice the
// last prime with a direct transform in single precision has a function that knows its plan, with the same passes
// inside.
inline constexpr int longest_short_plan = 94;

// The fields of a spec that don't lie in its tables.
template <class T, int n> inline constexpr kpx_dft_spec<T> short_plan = [] {
  kpx_dft_spec<T> plan{};
  plan.is_mixed = kpx_dft_factorize(&plan, n);
  if (!plan.is_mixed) return plan;
  kpx_dft_order_factors(&plan);
  for (int32_t k = 0, done = 1; k <= plan.factor_top; ++k) {
    plan.factors[k].stride = plan.factors[k].batch = done;
    done *= plan.factors[k].radix;
    plan.factors[k].rest = n / done;
  }
  return plan;
}();

template <int n, class T> ZELK_INLINE auto known_radix([[maybe_unused]] const void *direct_table) {
  if constexpr (n <= 13 || n == 16)
    return fixed_radix<n>();
  else
    return any_radix<T>(n, direct_table);
}

template <kpx_dir dir, int n, class T>
__attribute__((flatten)) static void run_short_plan(const kpx_dft_spec<T> &spec, const T *src, T *dst) {
  constexpr const kpx_dft_spec<T> &plan = short_plan<T, n>;
  constexpr int top = plan.factor_top;
  alignas(32) T data[2 * n];
  kpx_line none = {}; // so short a line isn't worth the question

  constexpr const kpx_dft_factor &last = plan.factors[top];
  constexpr int count = last.radix, together = transforms_abreast<T>;
  const auto radix = known_radix<last.rest, T>(spec.factors[top + 1].direct_table);
  constexpr bool lone = ends_alone<T, std::remove_const_t<decltype(radix)>>(count);
  constexpr int all = n / last.rest, run = lone ? count : all; // registers are filled within a run
  constexpr int steps = (run + together - 1) / together;
  const auto first_step = [&]<int i>(std::integral_constant<int, i>) {
    constexpr int begin = i % steps * together, left = std::min(run - begin, together), done = i / steps * run + begin;
    int64_t at[together];
#pragma GCC unroll 4
    for (int j = 0; j < together; ++j) {
      const int e = done + std::min(j, left - 1);
      at[j] = spec.input_order[e / count] + e % count * last.stride;
    }
    first_transforms<dir>(radix, interleaved_source<T>{src}, at, all, data + 2 * last.rest * done, left,
                          lone && left == 1);
  };
  const auto stage = [&]<int k>(std::integral_constant<int, k>) {
    constexpr const kpx_dft_factor &f = plan.factors[k];
    const auto pass = [&](auto out) {
      kpx_dft_pass<dir>(known_radix<f.radix, T>(spec.factors[k].direct_table), data, out, f.rest, f.batch,
                        static_cast<const T *>(spec.factors[k].twiddles), none);
    };
    if constexpr (k > 0)
      pass(work_output<T>{data});
    else if constexpr (kpx_grouped<T>(f.rest))
      pass(natural_output<T>{dst});
    else
      pass(work_output<T>{dst});
  };
  // Not `unrolled`: the compiler doesn't flatten what is behind a function that is always inlined.
  const auto for_each = []<int... i>(std::integer_sequence<int, i...>, const auto &f) {
    (f(std::integral_constant<int, i>()), ...);
  };
  for_each(std::make_integer_sequence<int, all / run * steps>(), first_step);
  for_each(std::make_integer_sequence<int, top + 1>(),
           [&]<int i>(std::integral_constant<int, i>) { stage(std::integral_constant<int, top - i>()); });
}

template <class T> using short_plan_function = void(const kpx_dft_spec<T> &, const T *, T *);

// From length 17 on; null where there is no plan.
template <kpx_dir dir, class T> static constexpr auto
    short_plans = table_of<longest_short_plan - kpx_longest_small>([]<int i>() -> short_plan_function<T> * {
      constexpr int n = kpx_longest_small + 1 + i;
      if constexpr (n % 32 && short_plan<T, n>.is_mixed)
        return run_short_plan<dir, n, T>;
      else
        return nullptr;
    });

// ---- the plan ----

template <class T, kpx_dir dir> void kpx_dft_mixed_c(const kpx_dft_spec<T> *spec, const T *src, T *dst, void *work) {
  const int64_t n = int64_t(spec->factors[0].radix) * spec->factors[0].rest;
  if (const auto transform = n <= longest_short_plan ? short_plans<dir, T>[n - kpx_longest_small - 1] : nullptr) {
    transform(*spec, src, dst);
    return;
  }
  T *data = src == dst ? static_cast<T *>(work) : dst;
  run_plan<dir>(*spec, interleaved_source<T>{src}, data);
  if (kpx_grouped<T>(spec->factors[0].rest))
    run_stage<dir>(*spec, 0, data, natural_output<T>{dst}, 1);
  else
    run_stage<dir>(*spec, 0, data, work_output<T>{dst}, 1);
}

template <class T, kpx_dir dir> void kpx_dft_mixed_split(const kpx_dft_spec<T> *spec, const T *src_re, const T *src_im,
                                                         T *dst_re, T *dst_im, void *work) {
  T *data = static_cast<T *>(work);
  run_plan<dir>(*spec, split_source<T>{src_re, src_im}, data);
  run_stage<dir>(*spec, 0, data, split_output<T>{dst_re, dst_im}, 1);
}

#define ZELK_KPX_COMPLEX_PLANS(T, dir)                                                                                 \
  template void kpx_dft_mixed_c<T, kpx_dir::dir>(const kpx_dft_spec<T> *, const T *, T *, void *);                     \
  template void kpx_dft_mixed_split<T, kpx_dir::dir>(const kpx_dft_spec<T> *, const T *, const T *, T *, T *, void *);

} // namespace zelk

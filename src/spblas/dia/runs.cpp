// The terms of several diagonals join a few registers of y at once, so that each of its elements is read and written
// once for all of them, and a value is read once for several dense columns.
#include "spblas/dia/runs.h"

#include "rounding/steps.h"

namespace zelk {

template <run_term how, class T, class V> ZELK_INLINE V add_term(V y, V v, V x, T alpha) {
  const V a = broadcast_element<V>(alpha);
  if constexpr (!is_complex<T>) {
    return how == run_term::plain ? fma(v, a * x, y) : fma(how == run_term::taken ? -(a * v) : a * v, x, y);
  } else if constexpr (how == run_term::half_fused) {
    return add_half_fused<T>(y, v, rounded_product<T>(x, alpha));
  } else {
    const V t = times<T>(a, x), turned = negate_imaginary(swap_pairs(t));
    switch (how) {
    case run_term::taken:
      return subtract_product<T, true>(y, t, v);
    case run_term::conjugated_taken:
      return swap_pairs(subtract_product<T, true>(swap_pairs(y), v, swap_pairs(t)));
    case run_term::conjugated:
      return plain_step::add<T, false>(y, swap_pairs(v), turned);
    case run_term::conjugated_rounded:
      return plain_step::add<T, true>(y, swap_pairs(v), turned);
    case run_term::conjugated_half_fused:
      return add_half_fused<T>(y, turned, swap_pairs(v));
    default:
      return plain_step::add<T, false>(y, t, v);
    }
  }
}

// Calls work.operator()<how>(), so that registers needn't ask.
template <class T, class Work> ZELK_INLINE void with_term(run_term how, const Work &work) {
#define CASE(name)                                                                                                     \
  case run_term::name:                                                                                                 \
    return work.template operator()<run_term::name>()
  if constexpr (is_complex<T>) {
    switch (how) {
      CASE(half_fused);
      CASE(conjugated);
      CASE(conjugated_half_fused);
      CASE(conjugated_rounded);
      CASE(taken);
      CASE(conjugated_taken);
    default:
      return work.template operator()<run_term::plain>();
    }
  } else {
    switch (how) {
      CASE(scaled);
      CASE(taken);
    default:
      return work.template operator()<run_term::plain>();
    }
  }
#undef CASE
}

// Several registers of rows from i on, in several columns from j on, take the terms of all runs.
template <class T, class V, int registers, int columns>
ZELK_INLINE void add_tile(const diagonal_run<T> *runs, int count, const dia_columns<T> &on, int64_t i, int64_t j) {
  constexpr int64_t step = sizeof(V) / sizeof(T);
  T *const c = on.c + i + j * on.ldc;
  V sums[columns][registers];
#pragma GCC unroll 8
  for (int q = 0; q < columns; ++q) {
#pragma GCC unroll 8
    for (int r = 0; r < registers; ++r) sums[q][r] = load<V>(c + r * step + q * on.ldc);
  }
  for (const diagonal_run<T> *run = runs; run < runs + count; ++run) {
    const T *const values = run->values + i, *const b = on.b + (i + run->to_x) + j * on.ldb;
    for (int line = 0; line < registers * int(sizeof(V)); line += 64)
      __builtin_prefetch(reinterpret_cast<const char *>(values) + 1024 + line);
    with_term<T>(
        j < on.whole ? run->how : run->how_last, [&]<run_term how>() __attribute__((always_inline)) {
          // Or the compiler would load x before it asks, and keep the sums in memory.
          const T *x = b;
          asm volatile("" : "+r"(x));
#pragma GCC unroll 8
          for (int r = 0; r < registers; ++r) {
            const V v = load<V>(values + r * step);
#pragma GCC unroll 8
            for (int q = 0; q < columns; ++q)
              sums[q][r] = add_term<how>(sums[q][r], v, load<V>(x + r * step + q * on.ldb), on.alpha);
          }
        });
  }
#pragma GCC unroll 8
  for (int q = 0; q < columns; ++q) {
#pragma GCC unroll 8
    for (int r = 0; r < registers; ++r) store(c + r * step + q * on.ldc, sums[q][r]);
  }
}

template <int registers, int columns, class T> static void
add_rows(const diagonal_run<T> *runs, int count, const dia_columns<T> &on, int64_t i, int64_t end, int64_t j) {
  using V = reg<real_of<T>>;
  constexpr int64_t step = sizeof(V) / sizeof(T);
  for (; i + registers * step <= end; i += registers * step) add_tile<T, V, registers, columns>(runs, count, on, i, j);
  for (; i + step <= end; i += step) add_tile<T, V, 1, columns>(runs, count, on, i, j);
  for (; i < end; ++i) add_tile<T, element_register<T>, 1, columns>(runs, count, on, i, j);
}

template <class T> void add_runs(const diagonal_run<T> *runs, int count, const dia_columns<T> &on) {
  constexpr int64_t most_rows = 8192 / sizeof(T); // their values stay near for the next columns
  for (int64_t row = 0, next; row < INT64_MAX; row = next) {
    // The runs that have this row, and the last row that they all have.
    diagonal_run<T> here[most_runs];
    int found = 0;
    next = INT64_MAX;
    for (int r = 0; r < count; ++r) {
      if (runs[r].end <= row) continue;
      if (runs[r].begin <= row) here[found++] = runs[r];
      next = std::min(next, runs[r].begin <= row ? runs[r].end : runs[r].begin);
    }
    if (found == 0) continue;
    for (int64_t i = row; i < next; i += most_rows) {
      const int64_t end = std::min(next, i + most_rows);
      int64_t j = 0;
      for (; j + 4 <= on.whole; j += 4) add_rows<2, 4>(here, found, on, i, end, j);
      for (; j < on.count; ++j) add_rows<8, 1>(here, found, on, i, end, j);
    }
  }
}

template void add_runs(const diagonal_run<float> *, int, const dia_columns<float> &);
template void add_runs(const diagonal_run<double> *, int, const dia_columns<double> &);
template void add_runs(const diagonal_run<zelk_complex_float> *, int, const dia_columns<zelk_complex_float> &);
template void add_runs(const diagonal_run<zelk_complex_double> *, int, const dia_columns<zelk_complex_double> &);

} // namespace zelk

// One reflector on a matrix from either side, and two from the right in one pass.
#include "core/zelk_core_level2.h"
#include "frame/text.h"
#include "rounding/orders.h"
#include "rounding/terms.h"
#include "zelk_avx2/lapack_qr.h"

namespace zelk {

// Multiplies a matrix in place by I - tau·v·v', from the left or the right, and by two such
// reflectors from the right in one sweep over the columns. `reflect` returns at once for a tau of
// 0, hands short vectors to `reflect_small`, and leaves the rest to a matrix-vector product into
// `work` and a rank-one update. `reflect_twice` first works out how far its two vectors overlap,
// then gives blocks of rows to `reflect_rows`, the widest first. That overlap lets both sums of a
// row come from its old elements.
template <class T> struct vector_routines;
template <> struct vector_routines<double> {
  static constexpr auto gemv = zelk_blas_dgemv;
  static constexpr auto ger = zelk_blas_dger;
};
template <> struct vector_routines<zelk_complex_float> {
  static constexpr auto gemv = zelk_blas_cgemv;
  // The conjugating kind: from the right the update needs v', from the left the conjugate of
  // `work`, which holds C'·v.
  static constexpr auto ger = zelk_blas_cgerc;
};

// Up to this order a reflector needs no product in `work`.
template <class T> static bool is_small(bool left, int64_t order) {
  // `kept` in reflect_small has room for 10 numbers, so no limit here may exceed that. An order of
  // 0 isn't small and takes the way over `work`.
  const int64_t most = is_complex<T> ? (left ? 10 : 2) : (left ? 8 : 10);
  return order >= 1 && order <= most;
}

template <class T> static void reflect_small(bool left, int64_t m, int64_t n, const T *v, T tau, T *c, int64_t ldc) {
  const int64_t order = left ? m : n, others = left ? n : m, step = left ? 1 : ldc, next = left ? ldc : 1;
  T kept[10]; // v might be part of C
  for (int64_t i = 0; i < order; ++i) kept[i] = load<T>(v + i);
  if (order == 1) {
    const T factor = plus(number<T>(1), negated(times(times(tau, kept[0]), conjugate(kept[0]))));
    for (int64_t j = 0; j < others; ++j) store(c + j * next, times(factor, load<T>(c + j * next)));
    return;
  }
  for (int64_t j = 0; j < others; ++j, c += next) {
    T sum{};
    for (int64_t i = 0; i < order; ++i)
      sum = plain_step::add<T, false>(sum, left ? conjugate(kept[i]) : kept[i], load<T>(c + i * step));
    // With v = (1, 2), tau = 0.4 and a real column (3, 1) the sum is 5, the factor -2, and the
    // column becomes (1, -3).
    const T factor = negated(times(tau, sum));
    for (int64_t i = 0; i < order; ++i)
      store(c + i * step,
            plain_step::add<T, false>(load<T>(c + i * step), left ? kept[i] : conjugate(kept[i]), factor));
  }
}

template <class T> static void reflect ZELK_LARFX_ARGS(T) {
  const T factor = load<T>(tau);
  if (is_zero(factor)) return;
  const bool left = is_letter(side, 'L');
  if (is_small<T>(left, left ? *m : *n)) return reflect_small(left, *m, *n, v, factor, c, *ldc);
  const T one = number<T>(1), zero{}, minus = negated(factor);
  const int64_t step = 1;
  // From the left `work` takes n numbers, from the right m. As beta is zero, what it held before
  // doesn't count.
  vector_routines<T>::gemv(left ? "C" : "N", m, n, &one, c, ldc, v, &step, &zero, work, &step);
  vector_routines<T>::ger(m, n, &minus, left ? v : work, &step, left ? work : v, &step, c, ldc);
}

// ---- two reflectors ----

namespace {
// Column 0 has v only, the last one u only: u is that of the first reflector, one column to the right.
template <class T> struct two_reflectors {
  int64_t m;
  const T *u, *v; // from column 0 on; their places for the ones hold tau
  T w, u_factor, v_factor, coupling;
};
} // namespace

// Some rows side by side. The sums of rows that come alone go over the columns in steps of four.
template <class V, int count, class T> static void reflect_rows(const two_reflectors<T> &x, T *c, int64_t ldc) {
  constexpr int64_t rows = lanes<V> / parts<T>;
  const auto all = [](T value) { return broadcast_element<V>(value); };
  const auto add = [](V sum, V a, V b) { return plain_step::add<T, false>(sum, a, b); };
  const T last = load<T>(x.u + x.m);
  const V w = all(x.w);
  V s1[count], s2[count];
#pragma GCC unroll 6
  for (int r = 0; r < count; ++r) {
    // Columns 0, 1 and m stay outside the loops, since a vector has a 1 or nothing there. The
    // loops cover 2 to m - 1, so m must be at least 2.
    const V first = load<V>(c + ldc + r * rows);
    s1[r] = first;
    s2[r] = add(load<V>(c + r * rows), w, first);
  }
  if constexpr (rows == 1) {
    const at_steps<T> row{c, ldc};
    s1[0] = sum_row<rounded_by_4>(2, x.m, products_of(in_a_row<T>{x.u}, row), s1[0]);
    s2[0] = sum_row<rounded_by_4>(2, x.m, products_of(in_a_row<T>{x.v}, row), s2[0]);
  } else {
    for (int64_t k = 2; k < x.m; ++k) {
      const V u = all(load<T>(x.u + k)), v = all(load<T>(x.v + k));
#pragma GCC unroll 6
      for (int r = 0; r < count; ++r) {
        const V column = load<V>(c + k * ldc + r * rows);
        s1[r] = add(s1[r], u, column);
        s2[r] = add(s2[r], v, column);
      }
    }
  }
  // The multiples of both vectors.
#pragma GCC unroll 6
  for (int r = 0; r < count; ++r) {
    s1[r] = add(s1[r], all(last), load<V>(c + x.m * ldc + r * rows));
    s1[r] = times<T>(all(x.u_factor), s1[r]);
    // The second reflector has to see the row as the first one leaves it. `coupling` times s1
    // makes up for that, so s1 must have its factor by now. With u = (0, 1, 1), v = (1, 1, 0),
    // both taus 1 and a row (1, 2, 3): s1 = -5, coupling = -1, s2 = -3 + 5 = 2, and the row
    // becomes (3, -1, -2).
    s2[r] = add(times<T>(all(x.v_factor), s2[r]), all(x.coupling), s1[r]);
    T *row = c + r * rows;
    store(row, load<V>(row) + s2[r]);
    store(row + ldc, add(s1[r] + load<V>(row + ldc), all(conjugate(x.w)), s2[r]));
    store(row + x.m * ldc, add(load<V>(row + x.m * ldc), all(conjugate(last)), s1[r]));
  }
  // Long real rows that come alone add up both multiples before the old element joins them;
  // otherwise one follows the other. Only the rounding differs.
  const bool apart = !is_complex<T> && rows == 1 && x.m >= 67;
  for (int64_t k = 2; k < x.m; ++k) {
    const V u = all(conjugate(load<T>(x.u + k))), v = all(conjugate(load<T>(x.v + k)));
#pragma GCC unroll 6
    for (int r = 0; r < count; ++r) {
      T *at = c + k * ldc + r * rows;
      const V old = load<V>(at);
      store(at, apart ? old + add(u * s1[r], v, s2[r]) : add(add(old, u, s1[r]), v, s2[r]));
    }
  }
}

template <class T> static void reflect_twice ZELK_APPLY_2HV_ARGS(T) {
  using V = reg<real_of<T>>;
  const int64_t length = *m, ld = *ldc;
  const T *second = v + *ldv, w = load<T>(second + 1), tau1 = conjugate(load<T>(v)), tau2 = conjugate(load<T>(second));
  two_reflectors<T> x{length, v - 1, second, w, negated(tau1), negated(tau2), {}};
  // What the second vector has of the first.
  if constexpr (is_complex<T>) {
    // The vectors share columns 1 to m - 1. In column 1 the product is 1·w, which starts the sum;
    // the other m - 2 pairs follow.
    const auto terms = products_of<conjugating<plain_step>>(in_a_row<T>{v + 1}, in_a_row<T>{second + 2});
    x.coupling = to_element<T>(sum_row<rounded_by_4>(0, length - 2, terms, to_register(w)));
  } else {
    const auto terms = products_of(in_a_row<T>{v + 1}, in_a_row<T>{second + 2});
    x.coupling = sum_row<quarters_16_4>(0, length - 2, terms, w);
  }
  x.coupling = negated(times(x.coupling, tau2));

  constexpr int64_t rows = 32 / sizeof(T), wide = is_complex<T> ? 4 : 6;
  int64_t i = 0;
  // Of 31 real rows 24 go in six registers, 4 in one and 3 alone; of 15 complex ones 8, 4 and 3.
  for (; *n - i >= wide * rows; i += wide * rows) reflect_rows<V, wide>(x, c + i, ld);
  // Rows that come alone round otherwise: complex ones behind the last four.
  for (; *n - i >= 4; i += 4) reflect_rows<V, int(4 / rows)>(x, c + i, ld);
  for (; i < *n; ++i) reflect_rows<element_register<T>, 1>(x, c + i, ld);
}

} // namespace zelk

void zelk_lapack_ps_avx2_dlarfx ZELK_LARFX_ARGS(double) { zelk::reflect(side, m, n, v, tau, c, ldc, work); }
void zelk_lapack_ps_avx2_clarfx ZELK_LARFX_ARGS(zelk_complex_float) { zelk::reflect(side, m, n, v, tau, c, ldc, work); }
void zelk_lapack_ps_avx2_dapply_2hv ZELK_APPLY_2HV_ARGS(double) { zelk::reflect_twice(c, v, m, n, ldc, ldv); }
void zelk_lapack_ps_avx2_zapply_2hv ZELK_APPLY_2HV_ARGS(zelk_complex_double) {
  zelk::reflect_twice(c, v, m, n, ldc, ldv);
}

// The kernel of blocked solves. Rows or columns of B go through a panel, in the order in which they are solved, each in
// registers of its own: solves from the left and from the right, forward and backward, are all the same there.
#include "blas/gemm/solve/solve.h"
#include "rounding/quotients.h"
#include "simd/split.h"
#include "simd/transpose.h"

namespace zelk {

// Rows or columns that are solved together.
constexpr int together = 4;

// ---- the triangle ----

static float inverse(float x, bool) { return 1 / x; }
static double inverse(double x, bool) { return 1 / x; }
// A conjugate's parts are divided, others multiplied by a reciprocal.
static zelk_complex_float inverse(zelk_complex_float x, bool conjugated) {
  return conjugated ? quotient(zelk_complex_float{1, 0}, x) : reciprocal_in_double(x);
}
static zelk_complex_double inverse(zelk_complex_double x, bool) { return smith_reciprocal(x); }

// For each strip: what it takes from every row or column before it, then its own triangle, a diagonal element last in
// its line.
template <class T> void pack_triangle(const triangular_call<T> &x, diagonal_step how, T *packed) {
  const int64_t order = x.order(), sign = x.solves_forward() ? 1 : -1;
  const bool along_columns = x.left == x.plain(); // the elements of a strip lie side by side
  const int64_t along = sign * (along_columns ? 1 : x.lda), deeper = sign * (along_columns ? x.lda : 1);
  const bool conjugates = x.op == gemm_operation::conjugated;
  const T *first = x.solves_forward() ? x.a : x.a + (order - 1) * (x.lda + 1);
  // What position `to` takes from position `from`.
  const auto factor = [&](int64_t from, int64_t to) {
    const T value = load<T>(first + from * deeper + to * along);
    return conjugates ? conjugate(value) : value;
  };
  for_strips<together>(order, [&](int64_t start, auto strip) {
    constexpr int width = strip;
    for (int64_t from = 0; from < start; ++from) {
#pragma GCC unroll 4
      for (int i = 0; i < width; ++i) *packed++ = factor(from, start + i);
    }
    for (int i = 0; i < width; ++i) {
      for (int j = 0; j < i; ++j) *packed++ = factor(start + j, start + i);
      if (how == diagonal_step::unit) continue;
      const T value = factor(start + i, start + i);
      *packed++ = how == diagonal_step::divides ? value : inverse(value, conjugates);
    }
  });
}

// ---- the panel ----

// So many registers across hold a row or column; complex ones have others for their imaginary parts.
template <class T, int across> struct solve_line {
  using R = real_of<T>;
  using V = reg<R>;
  static constexpr int registers = across * parts<T>;
  V at[registers];

  static ZELK_INLINE solve_line from(const R *p) {
    solve_line line;
#pragma GCC unroll 4
    for (int r = 0; r < registers; ++r) line.at[r] = load<V>(p + r * lanes<V>);
    return line;
  }
  ZELK_INLINE void put(R *p) const {
#pragma GCC unroll 4
    for (int r = 0; r < registers; ++r) store(p + r * lanes<V>, at[r]);
  }
  // Takes factor·x out.
  ZELK_INLINE void subtract(const T &factor, const solve_line &x) {
    if constexpr (is_complex<T>) {
      const V re = broadcast<V>(factor.re), im = broadcast<V>(factor.im);
      at[0] = fma(im, x.at[1], fma(-re, x.at[0], at[0]));
      at[1] = fma(-im, x.at[0], fma(-re, x.at[1], at[1]));
    } else {
      const V f = broadcast<V>(factor);
#pragma GCC unroll 4
      for (int r = 0; r < registers; ++r) at[r] = fma(-f, x.at[r], at[r]);
    }
  }
  template <diagonal_step how> ZELK_INLINE void finish(const T &d) {
    if constexpr (is_complex<T>) {
      const V re = broadcast<V>(d.re), im = broadcast<V>(d.im), old = at[0];
      at[0] = re * old - im * at[1];
      at[1] = im * old + re * at[1];
    } else {
      const V f = broadcast<V>(d);
#pragma GCC unroll 4
      for (int r = 0; r < registers; ++r) at[r] = how == diagonal_step::divides ? at[r] / f : at[r] * f;
    }
  }
};

template <class T, int across, diagonal_step how>
static void solve_panel(int64_t order, const T *packed, real_of<T> *panel) {
  using line = solve_line<T, across>;
  constexpr int64_t length = line::registers * lanes<typename line::V>;
  for_strips<together>(order, [&](int64_t start, auto strip) {
    constexpr int width = strip;
    line sum[width];
#pragma GCC unroll 4
    for (int i = 0; i < width; ++i) sum[i] = line::from(panel + (start + i) * length);
    const real_of<T> *solved = panel;
    for (int64_t from = 0; from < start; ++from, solved += length, packed += width) {
      const line x = line::from(solved);
#pragma GCC unroll 4
      for (int i = 0; i < width; ++i) sum[i].subtract(packed[i], x);
    }
#pragma GCC unroll 4
    for (int i = 0; i < width; ++i) {
#pragma GCC unroll 4
      for (int j = 0; j < i; ++j) sum[i].subtract(*packed++, sum[j]);
      if constexpr (how != diagonal_step::unit) sum[i].template finish<how>(*packed++);
      sum[i].put(panel + (start + i) * length);
    }
  });
}

// ---- between B and the panel ----

// Calls body(place in B, place in the panel) for everything that moves at a time: a register of a column, and from the
// left as many columns as it has lanes.
template <class T, int across, class Body>
static ZELK_INLINE void for_pieces(const triangular_call<T> &x, int64_t at, real_of<T> *panel, const Body &body) {
  constexpr int w = solve_lanes<T>;
  constexpr int64_t length = across * w * parts<T>;
  const int64_t order = x.order(), step = x.left ? solve_rows<T> : 1;
  for (int64_t i = 0; i < order; i += step) {
    real_of<T> *line = panel + (x.solves_forward() ? i : order - 1 - i) * length;
#pragma GCC unroll 3
    for (int r = 0; r < across; ++r)
      body(x.left ? x.b + i + (at + r * w) * x.ldb : x.b + at + r * w + i * x.ldb, line + r * w);
  }
}

template <class T, int across, bool left, bool in>
static void move_panel(const triangular_call<T> &x, int64_t at, real_of<T> *panel) {
  using V = reg<real_of<T>>;
  constexpr int w = lanes<V>;
  const int64_t next = (x.solves_forward() ? 1 : -1) * across * w * parts<T>;
  for_pieces<T, across>(x, at, panel, [&](T *b, real_of<T> *line) {
    if constexpr (left) {
      // Lane numbers turn into registers: rows, or the parts of rows.
      const auto place = [&](int i) { return line + i / parts<T> * next + i % parts<T> * w; };
      V tile[w];
#pragma GCC unroll 8
      for (int i = 0; i < w; ++i) tile[i] = in ? load<V>(b + i * x.ldb) : load<V>(place(i));
      transpose(tile);
#pragma GCC unroll 8
      for (int i = 0; i < w; ++i) in ? store(place(i), tile[i]) : store(b + i * x.ldb, tile[i]);
    } else if constexpr (is_complex<T>) {
      if constexpr (in) {
        const split<V> s = load_split<V>(b);
        store(line, s.re);
        store(line + w, s.im);
      } else {
        store_split(b, split<V>{load<V>(line), load<V>(line + w)});
      }
    } else {
      in ? store(line, load<V>(b)) : store(b, load<V>(line));
    }
  });
}

template <class T, diagonal_step how>
static void solve_all(const triangular_call<T> &x, const T *packed, real_of<T> *panel) {
  constexpr int w = solve_lanes<T>;
  for_strips<is_complex<T> ? 1 : 3>(x.across() / w, [&](int64_t start, auto across) {
    (x.left ? move_panel<T, across, true, true> : move_panel<T, across, false, true>)(x, start * w, panel);
    solve_panel<T, across, how>(x.order(), packed, panel);
    (x.left ? move_panel<T, across, true, false> : move_panel<T, across, false, false>)(x, start * w, panel);
  });
}

template <class T> void solve_packed(const triangular_call<T> &x, diagonal_step how, const T *packed, T *panel) {
  auto *numbers = reinterpret_cast<real_of<T> *>(panel);
  if (how == diagonal_step::unit)
    solve_all<T, diagonal_step::unit>(x, packed, numbers);
  else if (is_complex<T> || how == diagonal_step::reciprocal)
    solve_all<T, diagonal_step::reciprocal>(x, packed, numbers);
  else if constexpr (!is_complex<T>)
    solve_all<T, diagonal_step::divides>(x, packed, numbers);
}

#define INSTANTIATE(T)                                                                                                 \
  template void pack_triangle(const triangular_call<T> &, diagonal_step, T *);                                         \
  template void solve_packed(const triangular_call<T> &, diagonal_step, const T *, T *);
INSTANTIATE(float)
INSTANTIATE(double)
INSTANTIATE(zelk_complex_float)
INSTANTIATE(zelk_complex_double)

} // namespace zelk

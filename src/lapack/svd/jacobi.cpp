// Singular values of small matrices: rotations from both sides make one pair of elements beside the diagonal vanish
// after the other, until all are small. Complex pairs are made real first.
#include <algorithm>
#include <utility>

#include "lapack/scalars.h"
#include "rounding/rotations.h"
#include "rounding/steps.h"
#include "simd/element_register.h"
#include "zelk_avx2/lapack_svd.h"

namespace zelk {

// Finds the singular values of the leading k x k block by sweeps over pairs (p, q). For each pair
// that isn't small yet, rotate_pair turns two rows and two columns of A, and does the same to the
// columns of U and the rows of VT, so that the product U·A·VT stays as it was. The pairs share
// `scale`, which sets what counts as small and therefore when decompose stops. Signs, order and
// the output s come last, because they read the finished diagonal.
template <class T> static real_of<T> real_part(T x) {
  if constexpr (is_complex<T>)
    return x.re;
  else
    return x;
}
// Needs no root and no squares that could overflow. For 3 + 4i it gives 7, where the modulus is 5,
// which is near enough for comparing.
template <class T> static real_of<T> size_of(T x) {
  if constexpr (is_complex<T>)
    return std::fabs(x.re) + std::fabs(x.im);
  else
    return std::fabs(x);
}

namespace {

template <class T> struct matrices {
  int64_t m, n, k; // the leading k x k block of A takes part
  T *a;
  int64_t lda;
  T *u; // null: not wanted
  int64_t ldu;
  T *vt;
  int64_t ldvt;
  real_of<T> scale; // the largest diagonal element so far

  T at(int64_t i, int64_t j) const { return load<T>(a + i + j * lda); }
  // The scale never falls. The order of arguments matters: beside a NaN std::max and std::min
  // return their first one, so a NaN on the diagonal leaves the scale as it was.
  void raise_scale(int64_t i) {
    // Beside an infinite one every pair would be small.
    scale = std::max(scale, std::min(size_of(at(i, i)), std::numeric_limits<real_of<T>>::max()));
  }
};

// Elements x, and those of y beside them.
template <class T> struct two_lines {
  // 0 for a matrix that isn't wanted; the loops over the lines then do nothing, and callers
  // needn't ask.
  int64_t count;
  T *x, *y;
  // In elements of T: 1 along a column, the leading dimension along a row.
  int64_t step;
};
template <class T> two_lines<T> rows_of_a(const matrices<T> &all, int64_t p, int64_t q) {
  return {all.k, all.a + p, all.a + q, all.lda};
}
template <class T> two_lines<T> columns_of_a(const matrices<T> &all, int64_t p, int64_t q) {
  return {all.k, all.a + p * all.lda, all.a + q * all.lda, 1};
}
template <class T> two_lines<T> columns_of_u(const matrices<T> &all, int64_t p, int64_t q) {
  if (!all.u) return {};
  return {all.m, all.u + p * all.ldu, all.u + q * all.ldu, 1};
}
template <class T> two_lines<T> rows_of_vt(const matrices<T> &all, int64_t p, int64_t q) {
  if (!all.vt) return {};
  return {all.n, all.vt + p, all.vt + q, all.ldvt};
}

template <class R> struct rotation { R c, s; };

} // namespace

// c and s are real, so the real and imaginary parts of complex elements turn independently and can
// be handled as twice as many reals.
template <bool fuses_own, class T> static void rotate(const two_lines<T> &lines, rotation<real_of<T>> by) {
  using R = real_of<T>;
  const auto turn = [=]<class V>(V, R *x, R *y) {
    V a = load<V>(x), b = load<V>(y);
    rotate<fuses_own>(a, b, broadcast<V>(by.c), broadcast<V>(by.s));
    store(x, a);
    store(y, b);
  };
  R *x = reinterpret_cast<R *>(lines.x), *y = reinterpret_cast<R *>(lines.y);
  if (lines.step == 1) {
    each_register<R>(0, lines.count * parts<T>, [&]<class V>(V v, int64_t i) { turn(v, x + i, y + i); });
  } else {
    // Elements of a row lie apart in memory, so they are turned one by one.
    for (int64_t i = 0; i < lines.count; ++i, x += lines.step * parts<T>, y += lines.step * parts<T>)
      turn(element_register<T>{}, x, y);
  }
}

// x := c·x + s·y, y := c'·y - s'·x.
template <class T> static void rotate_complex(const two_lines<T> &lines, T c, T s) {
  const auto combined = [](T f, T x, T g, T y) { return plain_step::add<T, false>(times(f, x), g, y); };
  for (int64_t i = 0; i < lines.count; ++i) {
    T *x = lines.x + i * lines.step, *y = lines.y + i * lines.step;
    // Both old values are needed for both results, so they are read before either is stored.
    const T a = load<T>(x), b = load<T>(y);
    store(x, combined(c, a, s, b));
    store(y, combined(conjugate(c), b, negated(conjugate(s)), a));
  }
}

// Uses x alone; callers pass the same index twice to name a single line.
template <class T> static void multiply(const two_lines<T> &line, T factor) {
  for (int64_t i = 0; i < line.count; ++i) {
    T *x = line.x + i * line.step;
    store(x, times(factor, load<T>(x)));
  }
}

template <class T> static void exchange(const two_lines<T> &lines) {
  for (int64_t i = 0; i < lines.count; ++i)
    std::swap(anywhere(lines.x)[i * lines.step], anywhere(lines.y)[i * lines.step]);
}

// ---- one pair ----

template <class R> static constexpr R least = std::numeric_limits<R>::min();

// What still counts as zero beside a diagonal element of this size.
template <class R> static R negligible(R scale, R floor) {
  // For float and a scale of 1 this is about 6e-9. Where the scale is zero or tiny, the floor
  // takes over.
  const double product = double(std::numeric_limits<R>::epsilon() / 2) * 0.1 * scale;
  return floor > product ? floor : R(product);
}

// √(a² + b²) for sizes a and b. A NaN stays one.
template <class R> static R length_of(R a, R b) {
  // std::max and std::min would drop a NaN in b but keep one in a, hence the test of b alone.
  // Dividing by the larger avoids squares that leave the range: 3 and 4 give 4·√(1 + 0.75²) = 5.
  // If both are 0, the quotient is a NaN, but isn't used.
  const R most = std::isnan(b) ? b : std::max(a, b), other = std::min(a, b), r = other / most;
  return other == 0 ? most : most * std::sqrt(fma(r, r, R(1)));
}

// The rotations from the left and from the right that make the block (pp, x; y, qq) diagonal. One makes it symmetric,
// and is then joined with one that acts on both sides.
template <class R> static std::pair<rotation<R>, rotation<R>> rotations_for(R pp, R x, R y, R qq) {
  constexpr R most = std::numeric_limits<R>::max();
  const R largest = std::max(std::max(std::fabs(pp), std::fabs(x)), std::max(std::fabs(y), std::fabs(qq)));
  // The rotations depend on ratios only, so scaling doesn't change them. Infinite elements are
  // left out, as dividing them would never end.
  if (largest > most / 4 && largest <= most) return rotations_for(pp / 8, x / 8, y / 8, qq / 8); // sums must fit
  const R d = y - x;
  rotation<R> even = {1, 0}, both = {1, 0};
  // Written as a negation so that a NaN enters the branch and reaches the result. A subnormal d
  // counts as zero, which means symmetric already.
  if (!(least < R >> std::fabs(d))) {
    // Equal elements beside the diagonal require c·d = s·(pp + qq). The block (4, 0; 3, 0) has d =
    // 3 and rho = 4/3, hence r = 0.6, c = 0.8 and s = 0.6. That alone makes it diagonal, with 5
    // and 0.
    const R rho = (qq + pp) / d, r = 1 / length_of(R(1), std::fabs(rho));
    even = {r == 0 ? std::copysign(R(1), rho) : rho * r, r}; // rho may be infinite
  }
  // The element beside the diagonal after the first rotation.
  const R w = fma(x, even.c, even.s * qq);
  if (!(least < R >> 2 * std::fabs(w))) {
    // Half the difference of the new diagonal elements, qq less pp, over w.
    const R zeta = fma(-even.c, qq, fma(even.s, y + x, even.c * pp)) * R(-0.5) / w, size = std::fabs(zeta);
    // The smaller root of t² + 2·zeta·t - 1, so the angle is at most 45 degrees. Adding the two
    // sizes avoids cancellation. For (0, 1; 1, 0) zeta is 0 and t is -1, which leads to the
    // diagonal 1, -1.
    const R t = (zeta > 0 ? R(1) : R(-1)) / (length_of(R(1), size) + size);
    both.c = 1 / length_of(R(1), std::fabs(t));
    both.s = both.c * t;
  }
  // The right rotation is the inverse of `both`; the angle of the left one is that of `even` less
  // that of `both`.
  return {{fma(both.s, even.s, both.c * even.c), fma(both.c, even.s, -(both.s * even.c))}, {both.c, -both.s}};
}

// |z| / z.
static zelk_complex_float phase_of(zelk_complex_float z) {
  // Squares of floats neither overflow nor vanish in double. 3 + 4i gives 0.6 - 0.8i. Zero would
  // give a NaN, so callers test the imaginary part first.
  const double size = modulus(z), re = z.re, im = z.im, inverse = 1 / fma(re, re, im * im);
  return {float(size * re * inverse), float(-(size * im) * inverse)};
}
static zelk_complex_double phase_of(zelk_complex_double z) {
  // Dividing by the larger part keeps the ratio within 1, so that no square of z is formed.
  const bool flat = std::fabs(z.im) < std::fabs(z.re);
  const double ratio = flat ? z.im / z.re : z.re / z.im;
  const double divisor = flat ? fma(ratio, z.im, z.re) : fma(ratio, z.re, z.im);
  // A smaller z has the same phase. The tests for finite parts keep an infinite z from calling
  // this forever.
  if (std::isinf(divisor) && std::isfinite(z.re) && std::isfinite(z.im))
    return phase_of(zelk_complex_double{z.re / 4, z.im / 4});
  const double size = modulus(z), inverse = 1 / divisor;
  if (flat) return {size * inverse, -ratio * size * inverse};
  return {size * ratio * inverse, -size * inverse};
}

// Makes A(q, p) zero, and what is left of the block real.
template <class T> static void make_real(const matrices<T> &all, int64_t p, int64_t q) {
  using R = real_of<T>;
  const auto turns = [](T x) { return std::fabs(x.im) > least<R>; };
  T alpha = all.at(p, p), beta = all.at(q, p);
  R r = length_of(modulus(alpha), modulus(beta));
  if (r != 0) {
    // 1 / r would overflow. c and s are ratios, so alpha, beta and r can be scaled up together.
    if (std::isinf(1 / r)) { // subnormal numbers
      const T up = number<T>(1 / least<R>);
      alpha = times(up, alpha);
      beta = times(up, beta);
      r = length_of(modulus(alpha), modulus(beta));
    }
    const R inverse = 1 / r;
    // With these, A(p, p) becomes r, which is real, and the two terms of A(q, p) cancel.
    const T c = {alpha.re * inverse, -alpha.im * inverse}, s = {beta.re * inverse, beta.im * inverse};
    rotate_complex(rows_of_a(all, p, q), c, conjugate(s));
    rotate_complex(columns_of_u(all, p, q), conjugate(c), s);
    if (turns(all.at(p, q))) {
      const T f = phase_of(all.at(p, q));
      // Column q is turned rather than row p, because A(p, p) is real already and has to remain
      // so.
      multiply(columns_of_a(all, q, q), f);
      multiply(rows_of_vt(all, q, q), conjugate(f));
    }
  } else {
    store(all.a + p + p * all.lda, T{});
    store(all.a + q + p * all.lda, T{});
    if (turns(all.at(p, q))) {
      const T f = phase_of(all.at(p, q));
      // Here A(p, p) is zero, so row p can be turned without harm to it.
      multiply(rows_of_a(all, p, p), f);
      multiply(columns_of_u(all, p, p), conjugate(f));
    }
  }
  // Comes last, since the steps above change A(q, q). Row q can take the phase because A(q, p) is
  // zero by now.
  if (turns(all.at(q, q))) {
    const T f = phase_of(all.at(q, q));
    multiply(rows_of_a(all, q, q), f);
    multiply(columns_of_u(all, q, q), conjugate(f));
  }
}

// False if the pair is small already.
template <class T> static bool rotate_pair(matrices<T> &all, int64_t p, int64_t q) {
  using R = real_of<T>;
  const auto is_small = [&](R floor) { // a NaN isn't: it has to show in the result
    const R limit = negligible(all.scale, floor);
    return size_of(all.at(p, q)) <= limit && size_of(all.at(q, p)) <= limit;
  };
  const auto raise_scale = [&] {
    all.raise_scale(p);
    all.raise_scale(q);
  };
  if (is_small(least<R>)) return false;
  if constexpr (is_complex<T>) {
    make_real(all, p, q);
    raise_scale();
    // True although no rotation follows: the matrix has been changed, so other pairs have to be
    // looked at again.
    if (is_small(0)) return true;
  }
  const auto [left, right] =
      rotations_for(real_part(all.at(p, p)), real_part(all.at(p, q)), real_part(all.at(q, p)), real_part(all.at(q, q)));
  if (!is_complex<T> && all.m == 2 && all.n == 2)
    rotate<true>(rows_of_a(all, p, q), left);
  else
    rotate<false>(rows_of_a(all, p, q), left);
  rotate<false>(columns_of_u(all, p, q), left);
  rotate<true>(columns_of_a(all, p, q), right);
  rotate<true>(rows_of_vt(all, p, q), right);
  raise_scale();
  return true;
}

// ---- all pairs ----

template <class T> static void set_identity(int64_t rows, int64_t cols, T *x, int64_t ld) {
  for (int64_t j = 0; j < cols; ++j) {
    if (rows > 0) std::fill_n(anywhere(x + j * ld), rows, unaligned<T>{T{}});
    if (j < rows) store(x + j + j * ld, number<T>(1));
  }
}

// Takes the sign or the phase of a diagonal element over to U.
template <class T> static void make_positive(const matrices<T> &all, int64_t i) {
  using R = real_of<T>;
  T *diagonal = all.a + i + i * all.lda;
  const T d = load<T>(diagonal);
  const two_lines<T> column = columns_of_u(all, i, i);
  if constexpr (is_complex<T>) {
    // Still needed after the sweeps: pairs that were small from the start never went through
    // make_real, and with k = 1 there are no pairs. An element 3 + 4i becomes 5, and its column of
    // U is multiplied by 0.6 + 0.8i.
    if (std::fabs(d.im) > least<R>) {
      const R size = modulus(d), inverse = 1 / size;
      store(diagonal, T{size, 0});
      return multiply(column, T{d.re * inverse, d.im * inverse});
    }
  }
  if (!(real_part(d) < 0)) return;
  store(diagonal, number<T>(-real_part(d)));
  for (int64_t j = 0; j < column.count; ++j) store(column.x + j, negated(load<T>(column.x + j)));
}

template <class T> static void decompose(char jobu, char jobvt, int64_t m, int64_t n, T *a, int64_t lda, real_of<T> *s,
                                         int64_t ncu, T *u, int64_t ldu, int64_t nrvt, T *vt, int64_t ldvt) {
  // With any letter but Y and N, the rotations are applied to what the caller has put into the
  // matrix.
  if (jobu == 'Y') set_identity(m, ncu, u, ldu);
  if (jobvt == 'Y') set_identity(nrvt, n, vt, ldvt);
  const int64_t k = std::min(m, n);
  matrices<T> all = {m, n, k, a, lda, jobu == 'N' ? nullptr : u, ldu, jobvt == 'N' ? nullptr : vt, ldvt, 0};
  const auto size = [&](int64_t i) { return size_of(all.at(i, i)); };
  // Has to precede the first pair, whose limit depends on the scale.
  for (int64_t i = 0; i < k; ++i) all.raise_scale(i);

  // A single pair is the whole matrix, and one call makes it diagonal.
  if (k == 2) {
    rotate_pair(all, 0, 1);
  } else {
    bool rotated = true;
    // Rotating one pair disturbs others that share a row or column with it, so it takes a sweep
    // without any change to end early.
    for (int64_t sweep = 0; sweep < 5 * k && rotated; ++sweep) {
      rotated = false;
      for (int64_t p = 1; p < k; ++p) {
        for (int64_t q = 0; q < p; ++q) rotated |= rotate_pair(all, p, q);
      }
    }
  }

  for (int64_t i = 0; i < k; ++i) make_positive(all, i);
  for (int64_t j = 0; j < k; ++j) {
    int64_t largest = j;
    // Each exchange moves whole columns and rows, so the largest is sought first and at most one
    // exchange is made for each j. Equal values stay in place.
    for (int64_t i = j + 1; i < k; ++i) {
      if (size(i) > size(largest)) largest = i;
    }
    if (largest != j) {
      // Of A, the diagonal elements alone change places; the rest isn't read again.
      exchange<T>({1, a + j + j * lda, a + largest + largest * lda, 1});
      exchange(columns_of_u(all, j, largest));
      exchange(rows_of_vt(all, j, largest));
    }
    store(s + j, real_part(all.at(j, j)));
  }
}

} // namespace zelk

// All work is done in place, so the work arrays stay untouched. `unused` names the extra rwork of
// the complex routines; the real ones have none and name work again.
#define DEFINE(t, unused, ...)                                                                                         \
  void zelk_lapack_ps_avx2_##t##gesvd_square_small __VA_ARGS__ {                                                       \
    (void)work, (void)lwork, (void)unused;                                                                             \
    zelk::decompose(*jobu, *jobvt, *m, *n, a, *lda, s, *ncu, u, *ldu, *nrvt, vt, *ldvt);                               \
    *info = 0;                                                                                                         \
  }
DEFINE(s, work, ZELK_REAL_GESVD_SMALL_ARGS(float))
DEFINE(d, work, ZELK_REAL_GESVD_SMALL_ARGS(double))
DEFINE(c, rwork, ZELK_COMPLEX_GESVD_SMALL_ARGS(float, zelk_complex_float))
DEFINE(z, rwork, ZELK_COMPLEX_GESVD_SMALL_ARGS(double, zelk_complex_double))

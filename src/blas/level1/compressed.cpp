// Operations on a compressed vector and a full one. Entries are taken one after another, since positions may repeat.
#include "rounding/orders.h"
#include "rounding/terms.h"
#include "zelk_avx2/level1.h"

namespace zelk {

// Moves or combines the nz entries of x with the elements of y that indx names. Positions count
// from 1, so each access takes one off, and they are not checked against the length of y. The
// loops load and store y entry by entry, which lets a repeated position see what the earlier entry
// left. With nz zero or negative the loops do nothing.
template <class T> static void axpyi(int64_t nz, const T *alpha_at, const T *x, const unaligned<int64_t> *indx, T *y) {
  using R = real_of<T>;
  using V = reg<R, parts<T>>;
  const T alpha = load<T>(alpha_at);
  if (is_zero(alpha)) return;
  for (int64_t k = 0; k < nz; ++k) {
    // With positions 3, 3 the second pass loads the sum that the first one stored, so both entries
    // count. Gathering several positions before storing would lose one.
    T *to = y + (indx[k] - 1);
    const V vx = load<V>(x + k), vy = load<V>(to);
    if constexpr (!is_complex<T>) {
      store(to, fma(alpha, vx, vy));
    } else {
      // The real part of x multiplies alpha, the imaginary part multiplies i * alpha. For alpha =
      // 1+2i, x = 3+4i and y = 0, sum is {3, 6}, turned is {-2, 1}, and the result {-5, 10}.
      const V sum = fma(real_parts(vx), V{alpha.re, alpha.im}, vy), turned{-alpha.im, alpha.re};
      // Double complex entries go in pairs, of which the first rounds its second product by itself.
      const bool rounded = sizeof(R) == 8 && k % 2 == 0;
      // Even k rounds the product before adding it, odd k rounds once. An odd nz therefore ends on
      // a separately rounded entry.
      store(to, rounded ? sum + imaginary_parts(vx) * turned : fma(imaginary_parts(vx), turned, sum));
    }
  }
}

template <class T> static T doti(int64_t nz, const T *x, const unaligned<int64_t> *indx, const T *y) {
  // Shifting y back by one lets the positions be used as they are: position 1 reads y[0].
  return sum_row<folded_blocks<T>>(0, nz, products_of(in_a_row<T>{x}, at_positions<T, int64_t>{y - 1, indx}));
}

template <class T, bool conjugated>
static void complex_doti(T *result, int64_t nz, const T *x, const unaligned<int64_t> *indx, const T *y) {
  using R = real_of<T>;
  using V = reg<R, 2>; // real and imaginary sum
  const auto *xs = anywhere(x), *ys = anywhere(y);
  auto add = [=](V &sum, int64_t k, bool rounded) {
    const T a = xs[k], b = ys[indx[k] - 1];
    // Both branches give the same sum up to rounding; the order and grouping of the terms decide
    // the last bits. For a = 1+2i and b = 3+4i they add {11, -2} when conjugated and {-5, 10}
    // otherwise.
    if (!rounded)
      sum =
          to_register(conjugated ? add_conjugate(to_element<T>(sum), a, b) : add_half_fused(to_element<T>(sum), b, a));
    else if constexpr (conjugated)
      sum = V{(sum[0] + a.re * b.re) + a.im * b.im, a.re * b.im - (b.re * a.im - sum[1])};
    else
      sum = V{(sum[0] + a.re * b.re) - b.im * a.im, (sum[1] + a.im * b.re) + a.re * b.im};
  };
  // Double precision fuses the terms behind the fours.
  constexpr row_sum how = sizeof(R) == 4 ? rounded_by_4 : row_sum{{{4, 4, true}}};
  const V sum = sum_row<how>(0, nz, one_at_a_time<V>(add));
  *anywhere(result) = T{sum[0], sum[1]};
}

// Elements move bit for bit.
template <class T> static void gthr(int64_t nz, const T *y, T *x, const unaligned<int64_t> *indx) {
  for (int64_t k = 0; k < nz; ++k) std::memcpy(x + k, y + (indx[k] - 1), sizeof(T));
}
template <class T> static void gthrz(int64_t nz, T *y, T *x, const unaligned<int64_t> *indx) {
  for (int64_t k = 0; k < nz; ++k) {
    std::memcpy(x + k, y + (indx[k] - 1), sizeof(T));
    // Clearing at once means that a repeated position gathers its value only the first time:
    // positions 2, 2 with 7 in y[1] give x = 7, 0.
    std::memset(y + (indx[k] - 1), 0, sizeof(T));
  }
}
template <class T> static void sctr(int64_t nz, const T *x, const unaligned<int64_t> *indx, T *y) {
  // For a repeated position the last entry wins, so the order of the loop matters.
  for (int64_t k = 0; k < nz; ++k) std::memcpy(y + (indx[k] - 1), x + k, sizeof(T));
}

template <class T> static void roti(int64_t nz, T *x, const unaligned<int64_t> *indx, T *y, T c, T s) {
  // The identity rotation returns without touching either vector.
  if (c == 1 && s == 0) return;
  auto *xs = anywhere(x), *ys = anywhere(y);
  for (int64_t k = 0; k < nz; ++k) {
    // Both old values are needed for both results, so they are read before either store.
    const T a = xs[k], b = ys[indx[k] - 1];
    // One product is rounded by itself and the other fused, here and for y. With c = 0 and s = 1,
    // x becomes b and y becomes -a.
    xs[k] = fma(s, b, c * a);
    ys[indx[k] - 1] = fma(c, b, -(s * a));
  }
}

} // namespace zelk

// Wrapping indx with anywhere gives the routines the unaligned element type they take, so callers
// need not align the positions.
#define COMPRESSED(letter, T)                                                                                          \
  void zelk_blas_avx2_##letter##axpyi ZELK_AXPYI_ARGS(T) { zelk::axpyi(*nz, alpha, x, zelk::anywhere(indx), y); }      \
  void zelk_blas_avx2_##letter##gthr ZELK_GTHR_ARGS(T) { zelk::gthr(*nz, y, x, zelk::anywhere(indx)); }                \
  void zelk_blas_avx2_##letter##gthrz ZELK_GTHRZ_ARGS(T) { zelk::gthrz(*nz, y, x, zelk::anywhere(indx)); }             \
  void zelk_blas_avx2_##letter##sctr ZELK_SCTR_ARGS(T) { zelk::sctr(*nz, x, zelk::anywhere(indx), y); }
COMPRESSED(s, float)
COMPRESSED(d, double)
COMPRESSED(c, zelk_complex_float)
COMPRESSED(z, zelk_complex_double)

#define REAL_COMPRESSED(letter, T)                                                                                     \
  T zelk_blas_avx2_##letter##doti ZELK_DOTI_ARGS(T) { return zelk::doti(*nz, x, zelk::anywhere(indx), y); }            \
  void zelk_blas_avx2_##letter##roti ZELK_ROTI_ARGS(T) { zelk::roti(*nz, x, zelk::anywhere(indx), y, *c, *s); }
REAL_COMPRESSED(s, float)
REAL_COMPRESSED(d, double)

#define COMPLEX_COMPRESSED(letter, T)                                                                                  \
  void zelk_blas_avx2_##letter##dotci ZELK_COMPLEX_DOTI_ARGS(T) {                                                      \
    zelk::complex_doti<T, true>(result, *nz, x, zelk::anywhere(indx), y);                                              \
  }                                                                                                                    \
  void zelk_blas_avx2_##letter##dotui ZELK_COMPLEX_DOTI_ARGS(T) {                                                      \
    zelk::complex_doti<T, false>(result, *nz, x, zelk::anywhere(indx), y);                                             \
  }
COMPLEX_COMPRESSED(c, zelk_complex_float)
COMPLEX_COMPRESSED(z, zelk_complex_double)

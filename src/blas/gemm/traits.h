// What an element type decides in a matrix product. Everything else is written once for all four.
#pragma once

#include <bit>

#include "rounding/products.h"
#include "zelk_avx2/gemm.h"

namespace zelk {

// Sizes follow from the sixteen registers. A tile of C is three registers high and four real columns wide: twelve sums,
// three registers of A and one part of B. A complex column counts twice, once for each part of B.
template <class T> struct gemm_tile {
  static constexpr int rows = 96 / sizeof(T), cols = 4 / parts<T>;
  // The block that unpacked products use.
  static constexpr int direct_rows = 64 / sizeof(T), direct_cols = 6 / parts<T>;
};

// By zelk_gemm_type. Real matrices have no Hermitian types.
#define ZELK_GEMM_NAMES(letter)                                                                                        \
  {                                                                                                                    \
    letter "GEMM", letter "SYMM", nullptr, letter "SYRK", nullptr, letter "SYR2K", nullptr, letter "TRMM",             \
        letter "TRSM", letter "GEMMT"                                                                                  \
  }
#define ZELK_GEMM_COMPLEX_NAMES(letter)                                                                                \
  {                                                                                                                    \
    letter "GEMM", letter "SYMM", letter "HEMM", letter "SYRK", letter "HERK", letter "SYR2K", letter "HER2K",         \
        letter "TRMM", letter "TRSM", letter "GEMMT"                                                                   \
  }

template <class T> struct gemm_problem_of;
template <> struct gemm_problem_of<float> {
  using type = zelk_gemm_problem_s;
  static constexpr auto entry = zelk_blas_avx2_xsgemm;
  static constexpr const char *names[] = ZELK_GEMM_NAMES("S");
  static constexpr int64_t small_m = 12;
};
template <> struct gemm_problem_of<double> {
  using type = zelk_gemm_problem_d;
  static constexpr auto entry = zelk_blas_avx2_xdgemm;
  static constexpr const char *names[] = ZELK_GEMM_NAMES("D");
  static constexpr int64_t small_m = 8;
};
template <> struct gemm_problem_of<zelk_complex_float> {
  using type = zelk_gemm_problem_c;
  static constexpr auto entry = zelk_blas_avx2_xcgemm;
  static constexpr const char *names[] = ZELK_GEMM_COMPLEX_NAMES("C");
  static constexpr int64_t small_m = 8;
};
template <> struct gemm_problem_of<zelk_complex_double> {
  using type = zelk_gemm_problem_z;
  static constexpr auto entry = zelk_blas_avx2_xzgemm;
  static constexpr const char *names[] = ZELK_GEMM_COMPLEX_NAMES("Z");
  static constexpr int64_t small_m = 6;
};
template <class T> using gemm_problem = typename gemm_problem_of<T>::type;

// The first `count` lanes from memory, and the first one again in all others: what is computed there besides raises no
// exception of its own.
template <class V> ZELK_INLINE V load_repeating(const void *p, int64_t count) {
  const V part = load_part<V>(p, count);
  return words_of<V>(lane_mask<lane_type<V>>(count)) ? part : broadcast<V>(part[0]);
}

namespace detail {
template <int width, class Body> ZELK_INLINE void for_last_strips(int64_t at, int64_t extent, const Body &body) {
  if (extent - at >= width) {
    body(at, std::integral_constant<int, width>{});
    at += width;
  }
  if constexpr (width > 1) for_last_strips<width / 2>(at, extent, body);
}
template <int width, class Body>
ZELK_INLINE void for_last_strips_backward(int64_t at, int64_t extent, const Body &body) {
  const bool has = extent - at >= width;
  if constexpr (width > 1) for_last_strips_backward<width / 2>(has ? at + width : at, extent, body);
  if (has) body(at, std::integral_constant<int, width>{});
}
} // namespace detail

// Calls body(start, width) for the strips into which packed panels cut an extent: as many of `unit` as fit, then one
// for each binary digit of the rest, the largest first. The width is a constant.
template <int unit, bool backward = false, class Body> ZELK_INLINE void for_strips(int64_t extent, const Body &body) {
  constexpr int last = std::bit_floor(unsigned(unit - 1));
  if constexpr (backward) {
    int64_t at = extent / unit * unit;
    detail::for_last_strips_backward<last>(at, extent, body);
    while (at > 0) body(at -= unit, std::integral_constant<int, unit>{});
  } else {
    int64_t at = 0;
    for (; extent - at >= unit; at += unit) body(at, std::integral_constant<int, unit>{});
    if constexpr (unit > 1) detail::for_last_strips<last>(at, extent, body);
  }
}

} // namespace zelk

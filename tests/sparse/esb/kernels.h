// The kernels of an element type, and the scalar arithmetic that their results are held against.
#pragma once

#include <gtest/gtest.h>

#include <cmath>

#include "tests/sparse/matrices.h"
#include "zelk_avx2/sparse_esb.h"

namespace zelk::test::ZELK_WIDTH {

template <class T> struct esb_api;
#define ESB_API(T, letter)                                                                                             \
  template <> struct esb_api<T> {                                                                                      \
    static constexpr auto *mv = ZELK_SPARSE(letter##_xESB_SpMV);                                                       \
    static constexpr auto *mv_8 = ZELK_SPARSE(letter##_xESB_SpMV_8);                                                   \
    static constexpr auto *mv_4 = ZELK_SPARSE(letter##_xESB_SpMV_4);                                                   \
    static constexpr auto *dotmv = ZELK_SPARSE(letter##_ESB_SpDOTMV);                                                  \
    static constexpr auto *dotmv_8 = ZELK_SPARSE(letter##_ESB_SpDOTMV_8);                                              \
    static constexpr auto *dotmv_4 = ZELK_SPARSE(letter##_ESB_SpDOTMV_4);                                              \
    static constexpr auto *dia = ZELK_SPARSE(letter##_dia_mv_ker);                                                     \
  };
ESB_API(float, s)
ESB_API(double, d)
ESB_API(zelk_complex_float, c)
ESB_API(zelk_complex_double, z)

// a·b + sum: complex products fuse those with the real part of a, and round the others before they are added.
template <class T> static T add_half_fused(T sum, T a, T b) {
  if constexpr (is_complex<T>)
    return {std::fma(a.re, b.re, sum.re) - a.im * b.im, std::fma(a.re, b.im, sum.im) + a.im * b.re};
  else
    return std::fma(a, b, sum);
}

template <class T> static T half_fused_product(T a, T b) {
  if constexpr (is_complex<T>)
    return {std::fma(a.re, b.re, -(a.im * b.im)), std::fma(a.re, b.im, a.im * b.re)};
  else
    return a * b;
}

template <class T> static T element(double re, double im) {
  if constexpr (is_complex<T>)
    return {real_of<T>(re), real_of<T>(im)};
  else
    return T(re);
}

// Runs `check` with an element of each type.
template <class Check> static void for_each_type(const Check &check) {
  check(float{});
  check(double{});
  check(zelk_complex_float{});
  check(zelk_complex_double{});
}

} // namespace zelk::test::ZELK_WIDTH

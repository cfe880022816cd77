// The kernels of an element type.
#pragma once

#include <gtest/gtest.h>

#include <cmath>

#include "tests/sparse/matrices.h"
#include "zelk_avx2/sparse_esb.h"

namespace zelk::test::ZELK_WIDTH {

// Lets a templated test reach the vector kernels of its element type by that type, where the
// library tells them apart by a letter in the name. ESB_API fills in one specialization for each
// type, and the primary template is declared without a body, so a use with any other type doesn't
// compile.
template <class T> struct esb_api;
// The letter is pasted to the name first and ZELK_SPARSE gets the result, as in s_xESB_SpMV for
// float. The type of each pointer is deduced from the kernel's declaration.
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

} // namespace zelk::test::ZELK_WIDTH

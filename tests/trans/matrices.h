// The functions by element type, plain formulas for their elements, and the sizes that all tests run over.
#pragma once

#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/elements.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"
#include "zelk_avx2/trans.h"

namespace zelk::test {

// Gives the copy and sum tests one vocabulary. The functions are picked by element type through
// specializations, and the typed test suites run over the same four types. The letter checks, the
// product formula and the span let a test build its expected array, and the comparison then checks
// that array bit for bit against a guarded one. The template itself has no body, so any other type
// fails to compile.
template <class T> struct functions;
// Pastes the type's letter into the function names, so that a test for T reaches them as
// functions<T>::omatcopy and the like.
#define FUNCTIONS(t, T)                                                                                                \
  template <> struct functions<T> {                                                                                    \
    static constexpr auto imatcopy = zelk_trans_avx2_zelk_##t##imatcopy;                                               \
    static constexpr auto imatcopy_batch = zelk_trans_avx2_zelk_##t##imatcopy_batch;                                   \
    static constexpr auto imatcopy_batch_strided = zelk_trans_avx2_zelk_##t##imatcopy_batch_strided;                   \
    static constexpr auto omatcopy = zelk_trans_avx2_zelk_##t##omatcopy;                                               \
    static constexpr auto omatcopy2 = zelk_trans_avx2_zelk_##t##omatcopy2;                                             \
    static constexpr auto omatcopy2_seq = zelk_trans_avx2_zelk_##t##omatcopy2_seq;                                     \
    static constexpr auto omatcopy_batch = zelk_trans_avx2_zelk_##t##omatcopy_batch;                                   \
    static constexpr auto omatcopy_batch_strided = zelk_trans_avx2_zelk_##t##omatcopy_batch_strided;                   \
    static constexpr auto omatadd = zelk_trans_avx2_zelk_##t##omatadd;                                                 \
    static constexpr auto omatadd_seq = zelk_trans_avx2_zelk_##t##omatadd_seq;                                         \
    static constexpr auto omatadd_batch_strided = zelk_trans_avx2_zelk_##t##omatadd_batch_strided;                     \
  };
// A further element type needs a line in this list as well as an entry in element_types.
FUNCTIONS(s, float)
FUNCTIONS(d, double)
FUNCTIONS(c, zelk_complex_float)
FUNCTIONS(z, zelk_complex_double)

template <class T> class each_type : public testing::Test {};
using element_types = testing::Types<float, double, zelk_complex_float, zelk_complex_double>;

// Around the sides of tiles and blocks.
inline const size_t sides[] = {0, 1, 2, 3, 4, 5, 7, 8, 9, 17, 33};

// Any other letter, known or not, counts as no transposition.
inline bool transposes(char letter) { return letter == 'T' || letter == 'C' || letter == 't' || letter == 'c'; }
// Real types never conjugate, so for them 'C' expects the same as 'T' and 'R' the same as 'N'.
template <class T> bool conjugates(char letter) {
  return is_complex<T> && (letter == 'R' || letter == 'C' || letter == 'r' || letter == 'c');
}

// alpha * x or alpha * conj(x). With `by_part`, alpha's imaginary part meets x's real part in the fused product.
template <class T> T product(T alpha, T x, bool conjugated, bool by_part = false) {
  // Real elements ignore both flags and take one rounded product.
  if constexpr (!is_complex<T>) {
    return alpha * x;
  } else if (!conjugated) {
    // In each part one product is rounded first and the other enters the sum exactly, so swapping
    // them can change the last bit. For alpha = 2 - i and x = 3 + 4i this gives 10 + 5i, and the
    // conjugated branch gives 2 - 11i. The by_part flag affects the imaginary part here, but the
    // real part in the conjugated branch.
    return {std::fma(alpha.re, x.re, -(alpha.im * x.im)),
            by_part ? std::fma(alpha.im, x.re, alpha.re * x.im) : std::fma(alpha.re, x.im, alpha.im * x.re)};
  } else {
    return {by_part ? std::fma(alpha.re, x.re, alpha.im * x.im) : std::fma(alpha.im, x.im, alpha.re * x.re),
            std::fma(alpha.im, x.re, -(alpha.re * x.im))};
  }
}

// Large arrays are compared where they lie.
template <class T> testing::AssertionResult same_bits(const guarded<T> &got, const std::vector<T> &want) {
  return got.size() == want.size() ? same_bits(got.data(), want.data(), want.size()) : same_bits(got.values(), want);
}

// Elements from the first to the last of a matrix.
inline size_t span(size_t lines, size_t length, size_t ld, size_t stride = 1) {
  // The last line counts only up to its last element: 3 lines of 4 with ld = 6 span 2 * 6 + 3 + 1
  // = 16, not 18. The test for empty matrices keeps the unsigned subtractions from wrapping
  // around.
  return lines && length ? (lines - 1) * ld + (length - 1) * stride + 1 : 0;
}

} // namespace zelk::test

// Runs a level-1 operation over sizes, increments and addresses, against the plain loop over logical elements.
#pragma once

#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/fill.h"
#include "tests/support/guarded.h"
#include "tests/support/vectors.h"
#include "zelk_avx2/level1.h"

namespace zelk::test {

// Around the widths of all vector loops: a scalar, a register, a pass of the main loop.
inline const int64_t sizes[] = {0, 1, 2, 3, 4, 5, 7, 8, 9, 11, 15, 16, 17, 31, 32, 33, 47, 63, 64, 65, 100, 131};

// kernel(n, x, incx, y, incy) works on the vectors; formula(x, y) does the same to one pair of elements.
template <class T, class Kernel, class Formula>
void expect_elementwise(const char *name, const Kernel &kernel, const Formula &formula) {
  for (placement p : placements) {
    for (int64_t n : sizes) {
      guarded<T> x(rough_numbers<T>(elements_needed(n, p.incx), 1), p.odd_bytes);
      guarded<T> y(rough_numbers<T>(elements_needed(n, p.incy), 2), p.odd_bytes);
      std::vector<T> want_x = x.values(), want_y = y.values();
      for (int64_t i = 0; i < n; ++i) formula(want_x[at(i, n, p.incx)], want_y[at(i, n, p.incy)]);
      kernel(&n, x.data(), &p.incx, y.data(), &p.incy);
      ASSERT_TRUE(both(same_bits(x.values(), want_x), same_bits(y.values(), want_y)))
          << name << " n=" << n << " incx=" << p.incx << " incy=" << p.incy << " odd bytes=" << p.odd_bytes;
    }
  }
}

} // namespace zelk::test

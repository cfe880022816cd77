// What a block-diagonal matrix leaves of a right-hand side.
#include "simd/unrolled.h"
#include "simd/width.h"
#include "sparse/blocks/dense_rows.h"
#include "zelk_avx2/sparse_blocks.h"

namespace zelk::ZELK_WIDTH {

// y + (b - D·x) for a row of a block of size 4.
template <class T> ZELK_INLINE T add_rest_of_four(const T *row, const T *x, T b, T y) {
  // The real part is split in two: imaginary holds b.re plus the products of imaginary parts, real
  // the products of real parts. For row[0] = 1 + 2i, x[0] = 3 + 4i and zeros elsewhere, imaginary
  // is 8, real is 3 and other is 4 + 6 = 10. That gives 5 - 10i, the negative of the product.
  if constexpr (is_complex<T>) {
    using R = real_of<T>;
    R imaginary = b.re, real = row[0].re * x[0].re, other = row[0].re * x[0].im;
    unrolled<4>([&]<int c>() __attribute__((always_inline)) {
      imaginary = fma(row[c].im, x[c].im, imaginary);
      // The products of column 0 that start real and other must not join a second time.
      if constexpr (c > 0) real = fma(row[c].re, x[c].re, real), other = fma(row[c].re, x[c].im, other);
      other = fma(row[c].im, x[c].re, other);
    });
    return {(imaginary + y.re) - real, (y.im + b.im) - other};
  } else if constexpr (std::is_same_v<T, double>) {
    return (y + b) - ((row[0] * x[0] + row[1] * x[1]) + (row[2] * x[2] + row[3] * x[3]));
  } else {
    // The first product is negated and the others are taken away in turn, so y + b joins a sum
    // that is negative already.
    return (y + b) + fma(-row[3], x[3], fma(-row[2], x[2], fma(-row[1], x[1], -(row[0] * x[0]))));
  }
}

template <class T>
static void add_rest(int64_t begin, int64_t end, int64_t size, const T *blocks, const T *x, const T *b, T *y) {
  using E = element_register<T>;
  using step = std::conditional_t<std::is_same_v<T, zelk_complex_float>, taken_by_parts_step, subtracted<plain_step>>;
  // There is one block for each block row, so i alone finds the block and the parts of x, b and y.
  for (int64_t i = begin; i < end; ++i) {
    const T *const block = blocks + i * size * size, *const own_x = x + i * size;
    if (size == 4) {
      T row[4], xs[4];
      // x is copied before the first store to y, so the four rows of a block work from the same x.
      std::memcpy(xs, own_x, sizeof xs);
      for (int64_t r = 0; r < 4; ++r) {
        std::memcpy(row, block + r * 4, sizeof row);
        T *const to = y + i * 4 + r;
        store(to, add_rest_of_four(row, xs, load<T>(b + i * 4 + r), load<T>(to)));
      }
      continue;
    }
    for (int64_t r = 0; r < size; ++r) {
      T *const to = y + i * size + r;
      // The sum of a row starts from b and the products are taken from it; y joins last, in a
      // rounding of its own.
      store(to, load<E>(to) + dense_row<step>(block, size, r, own_x, load<E>(b + i * size + r)));
    }
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define KERNEL(letter, T)                                                                                              \
  sparse_status ZELK_SPARSE(letter##_block_diag_mv_ker) ZELK_SPARSE_BLOCK_RESIDUAL(index_t, , T) {                     \
    add_rest<T>(start, end, size, diag_blocks, x, b, y);                                                               \
    return sparse_success;                                                                                             \
  }
KERNEL(s, float)
KERNEL(d, double)
KERNEL(c, zelk_complex_float)
KERNEL(z, zelk_complex_double)

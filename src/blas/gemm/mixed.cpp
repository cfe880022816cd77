// Products of a real with a complex matrix. Alpha times a block of B becomes a real panel, its real parts beside its
// imaginary ones, so that one real product gives both parts of C.
#include <algorithm>

#include "blas/gemm/small/small.h"
#include "frame/work.h"
#include "rounding/scaling.h"
#include "rounding/steps.h"

namespace zelk {

namespace {

// A block of B has at most 192 by 192 complex elements, which makes a real panel of 192 by 384.
// The product for up to 1000 rows of C needs 1000 by 384 reals.
constexpr int64_t block_rows = 1000, block_side = 192;

// Only the type of the argument counts: it selects the real product of the same precision.
constexpr auto multiply(float) { return zelk_blas_avx2_xsgemm; }
constexpr auto multiply(double) { return zelk_blas_avx2_xdgemm; }

} // namespace

// The parts of alpha * x or alpha * conj(x), each by itself.
template <class T>
static void take_apart(int64_t n, T alpha, bool conjugates, const T *x, real_of<T> *re, real_of<T> *im) {
  const bool is_real = alpha.im == 0 && !conjugates; // then an infinity in one part of x leaves the other alone
  each_register<T>(0, n, [=]<class V>(V, int64_t i) {
    V v = load<V>(x + i);
    if (conjugates) v = conjugate<T>(v);
    v = is_real ? broadcast<V>(alpha.re) * v : scaled_entry(alpha, v);
    store(re + i, even_lanes(v));
    store(im + i, odd_lanes(v));
  });
}

// c := (re, im) + beta * c.
template <class T> static void put_together(int64_t n, const real_of<T> *re, const real_of<T> *im, T beta, T *c) {
  // With beta = 0, C is only written, so old NaNs vanish. With beta = 1 it is added without a
  // product.
  const bool clears = is_zero(beta), keeps = equals(beta, 1);
  each_register<T>(0, n, [=]<class V>(V, int64_t i) {
    using half = reg<real_of<T>, lanes<V> / 2>;
    const V sum = alternate(load<half>(re + i), load<half>(im + i));
    if (clears)
      store(c + i, sum);
    else
      store(c + i, keeps ? load<V>(c + i) + sum : add_scaled_entry(sum, beta, load<V>(c + i)));
  });
}

template <class R, class T> static void gemm_mixed ZELK_GEMM_MIXED_ARGS(R, T) {
  if (*m < 1 || *n < 1) return;
  const T from_b = load<T>(alpha), from_c = load<T>(beta);
  // Nothing of A or B is read here, and C is merely scaled.
  if (*k == 0 || is_zero(from_b)) {
    if (equals(from_c, 1)) return;
    for (int64_t j = 0; j < *n; ++j) scale_all(*m, from_c, c + j * *ldc);
    return;
  }
  work<R> panel, product;
  // If any dimension is below 4, both buffers stay empty, and the test below leads to the small
  // product just as it does when memory is short.
  if (std::min({*m, *n, *k}) >= 4) {
    panel = obtain<R>(block_side * 2 * block_side);
    product = obtain<R>(block_rows * 2 * block_side);
  }
  const gemm_operation op_a = gemm_operation_of<R>(*transa), op_b = gemm_operation_of<T>(*transb);
  if (!panel || !product) {
    panel.reset(), product.reset();
    return gemm_small_mixed(op_a, op_b, *m, *n, *k, from_b, a, *lda, b, *ldb, from_c, c, *ldc);
  }

  const bool a_plain = op_a == gemm_operation::plain, b_plain = op_b == gemm_operation::plain;
  const bool conjugates = op_b == gemm_operation::conjugated;
  const R one = 1;
  for (int64_t i = 0; i < *m; i += block_rows) {
    const int64_t rows = std::min(block_rows, *m - i);
    for (int64_t j = 0; j < *n; j += block_side) {
      const int64_t cols = std::min(block_side, *n - j), both = 2 * cols;
      for (int64_t l = 0; l < *k; l += block_side) {
        const int64_t depth = std::min(block_side, *k - l);
        // The panel keeps the orientation of B, so transb fits it as well. For a plain B it is
        // depth by 2 * cols: with depth 5 and 3 columns, the real parts of column 1 begin at 5 and
        // its imaginary parts at 20, which is column 4.
        if (b_plain) {
          for (int64_t q = 0; q < cols; ++q) {
            R *re = panel.get() + q * depth;
            take_apart(depth, from_b, false, b + l + (j + q) * *ldb, re, re + cols * depth);
          }
        } else {
          // Here the panel is 2 * cols by depth, with the imaginary parts below the real ones.
          // Conjugation happens during the copy, since for a real panel the letter C merely
          // transposes.
          for (int64_t q = 0; q < depth; ++q) {
            R *re = panel.get() + q * both;
            take_apart(cols, from_b, conjugates, b + j + (l + q) * *ldb, re, re + cols);
          }
        }
        // `before` is a number, not a pointer: the beta of the real product. It is 0 for the first
        // piece of the depth, which overwrites the buffer, and 1 for later ones, which add to it.
        const R *from = a + (a_plain ? i + l * *lda : l + i * *lda), before = l > 0;
        multiply(R{})(transa, transb, &rows, &both, &depth, &one, from, lda, panel.get(), b_plain ? &depth : &both,
                      &before, product.get(), &rows);
      }
      // Beta is applied only after the whole depth is summed, so each element of C is updated
      // once. Column q of the product has the real parts and column cols + q the imaginary ones.
      for (int64_t q = 0; q < cols; ++q) {
        const R *re = product.get() + q * rows;
        put_together(rows, re, re + cols * rows, from_c, c + i + (j + q) * *ldc);
      }
    }
  }
}

} // namespace zelk

#define GEMM_MIXED(letters, R, T)                                                                                      \
  void zelk_blas_avx2_x##letters##gemm ZELK_GEMM_MIXED_ARGS(R, T) {                                                    \
    zelk::gemm_mixed<R, T>(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);                              \
  }
GEMM_MIXED(sc, float, zelk_complex_float)
GEMM_MIXED(dz, double, zelk_complex_double)

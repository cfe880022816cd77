// Updates of one triangle of C by a matrix times its own transpose, tile by tile along the diagonal. What lies beside a
// tile is a plain product.
#include <algorithm>

#include "blas/gemm/small/level3.h"
#include "blas/level3/calls.h"
#include "frame/work.h"

namespace zelk {

namespace {

// Scales one triangle of C by beta and adds alpha·op(A) times its plain or conjugate transpose.
// update_by_tiles fills the fields, settles calls that have no product to add, and otherwise hands
// over to run. That walks the diagonal: each tile is computed from packed rows of op(A), or for
// complex symmetric matrices as a whole square in a buffer, and multiply fills the strip next to
// it. Complex triangles get beta from scale before the first tile, while real ones get it together
// with their first terms.
template <class T, bool hermitian> struct tiled_update {
  using S = std::conditional_t<hermitian, real_of<T>, T>; // scalars
  // Real and Hermitian tiles are dot products of this routine's own, over so many depths at a time.
  static constexpr bool own_products = !is_complex<T> || hermitian;
  static constexpr int64_t depth = hermitian ? 48 : 72;
  // Tile orders: 32 for real numbers, 128 for complex symmetric matrices, and for Hermitian ones
  // 128 / 8 = 16 in single and 128 / 16 = 8 in double precision.
  static constexpr int64_t largest = !is_complex<T> ? 32 : !hermitian ? 128 : 128 / int64_t(sizeof(T));

  bool upper, plain;
  int64_t n, k;
  S alpha;
  const T *a;
  int64_t lda;
  S beta;
  T *c;
  int64_t ldc;

  T *element(int64_t i, int64_t j) const { return c + i + j * ldc; }
  const T *row(int64_t i) const { return a + (plain ? i : i * lda); } // of op(A)
  static T as_element(S x) {
    if constexpr (hermitian)
      return number<T>(x);
    else
      return x;
  }

  // The triangle times beta. A Hermitian diagonal becomes real.
  void scale() const {
    for (int64_t j = 0; j < n; ++j) {
      const int64_t first = upper ? 0 : j, last = upper ? j + 1 : n;
      for (int64_t i = first; i < last; ++i) {
        T *to = element(i, j);
        // With beta = 0 the old value isn't read, so a NaN or an infinity in C can't survive as it
        // would in 0·x.
        if (is_zero(beta)) {
          store(to, T{});
          continue;
        }
        T x = load<T>(to);
        if constexpr (hermitian)
          x = {beta * x.re, i == j ? 0 : beta * x.im};
        else
          x = times(beta, x);
        store(to, x);
      }
    }
  }

  // Rows i of op(A) times the conjugate or plain transpose of rows j, onto C.
  void multiply(int64_t i, int64_t rows, int64_t j, int64_t cols, const T &onto, T *to, int64_t ld) const {
    // Strips are empty where a tile touches the end of the triangle, as with end = n.
    if (rows < 1 || cols < 1) return;
    const char other = hermitian ? 'C' : 'T', first = plain ? 'N' : other, second = plain ? other : 'N';
    const T factor = as_element(alpha);
    gemm_problem_of<T>::entry(&first, &second, &rows, &cols, &k, &factor, row(i), &lda, row(j), &lda, &onto, to, &ld);
  }

  // ---- own dot products ----

  // The tile's rows of op(A), each without gaps: real parts, then imaginary ones.
  using R = real_of<T>;
  // Rows lie a full line apart even when fewer than depth terms are packed, so imaginary parts
  // begin at depth in every slice.
  static constexpr int64_t line = depth * parts<T>;
  static constexpr int64_t panel_size = largest * line;

  void pack(int64_t start, int64_t rows, int64_t from, int64_t count, R *panel) const {
    const int64_t down = plain ? 1 : lda, deeper = plain ? lda : 1;
    for (int64_t i = 0; i < rows; ++i) {
      for (int64_t l = 0; l < count; ++l) {
        const T x = load<T>(a + (start + i) * down + (from + l) * deeper);
        R *to = panel + i * line + l;
        if constexpr (is_complex<T>) {
          to[0] = x.re;
          // When A is turned, op(A) is its conjugate transpose. Changing the sign here lets
          // add_dots treat both cases alike.
          to[depth] = plain ? x.im : -x.im;
        } else {
          *to = x;
        }
      }
    }
  }

  // Each row's product with each column's: the lanes take the terms in turn.
  template <int rows, int cols> static void add_dots(int64_t count, const R *x, const R *y, T (&sum)[rows][cols]) {
    using V = reg<R>;
    constexpr int w = lanes<V>;
    const auto add = [&]<class W>(W(&re)[rows][cols], W(&im)[rows][cols], int64_t l) {
#pragma GCC unroll 2
      for (int q = 0; q < cols; ++q) {
        const W b = load<W>(y + q * line + l);
#pragma GCC unroll 4
        for (int p = 0; p < rows; ++p) {
          const W v = load<W>(x + p * line + l);
          re[p][q] = fma(v, b, re[p][q]);
          if constexpr (is_complex<T>) {
            const W b_im = load<W>(y + q * line + depth + l), v_im = load<W>(x + p * line + depth + l);
            // The column's number is conjugated: (1+2i) times the conjugate of 3+4i gives 1·3 +
            // 2·4 = 11 here and 2·3 - 1·4 = 2 below.
            re[p][q] = fma(v_im, b_im, re[p][q]);
            im[p][q] = fma(-v, b_im, fma(v_im, b, im[p][q]));
          }
        }
      }
    };
    V re[rows][cols] = {}, im[rows][cols] = {};
    int64_t l = 0;
    for (; count - l >= w; l += w) add(re, im, l);
    R last_re[rows][cols], last_im[rows][cols];
    for (int p = 0; p < rows; ++p) {
      for (int q = 0; q < cols; ++q) {
        last_re[p][q] = fold_all(re[p][q]);
        last_im[p][q] = fold_all(im[p][q]);
      }
    }
    // The lanes are folded first, then leftover terms join one at a time. With 8 lanes and 20
    // terms, two rounds above take 16 and this loop takes 4.
    for (; l < count; ++l) add(last_re, last_im, l);
    for (int p = 0; p < rows; ++p) {
      for (int q = 0; q < cols; ++q) {
        if constexpr (is_complex<T>)
          sum[p][q] = {last_re[p][q], last_im[p][q]};
        else
          sum[p][q] = last_re[p][q];
      }
    }
  }

  // A Hermitian triangle already has its beta from scale, so `onto` matters for real numbers
  // alone; a zero there means that C isn't read. The imaginary part of a Hermitian diagonal is
  // stored as 0, whatever rounding left in the sum.
  void add_sum(int64_t i, int64_t j, T sum, S onto) const {
    T *to = element(i, j);
    if constexpr (hermitian) {
      const T old = load<T>(to);
      store(to, T{fma(alpha, sum.re, old.re), i == j ? 0 : fma(alpha, sum.im, old.im)});
    } else {
      const T product = alpha * sum;
      store(to, is_zero(onto) ? product : fma(onto, load<T>(to), product));
    }
  }

  void add_own_tile(int64_t start, int64_t order, R *panel) const {
    for (int64_t from = 0; from < k; from += depth) {
      const int64_t count = std::min(depth, k - from);
      // Beta belongs to the first slice alone: k = 100 at depth 72 adds 72 terms to beta·C, then
      // 28 to that result. Using beta twice would scale the first 72 terms as well.
      const S onto = from == 0 ? beta : S(1);
      pack(start, order, from, count, panel);
      for_strips<2>(order, [&](int64_t j, auto width) {
        for_strips<4>(order, [&](int64_t i, auto height) {
          constexpr int rows = height, cols = width;
          // Skips blocks wholly outside the triangle. Those that cross the diagonal are computed
          // in full, and the test below picks what is stored: for upper, rows 0 to 3 by columns 0
          // and 1 give eight sums, of which three are kept.
          if (upper ? i >= j + cols : i + rows <= j) return;
          T sum[rows][cols];
          add_dots<rows, cols>(count, panel + i * line, panel + j * line, sum);
          for (int p = 0; p < rows; ++p) {
            for (int q = 0; q < cols; ++q)
              if (upper ? i + p <= j + q : i + p >= j + q) add_sum(start + i + p, start + j + q, sum[p][q], onto);
          }
        });
      });
    }
  }

  // ---- tiles that are whole products ----

  void add_product_tile(int64_t start, int64_t order, T *product) const {
    // The square goes to a buffer because a product written straight to C would also change the
    // other triangle.
    multiply(start, order, start, order, T{}, product, largest);
    for (int64_t j = 0; j < order; ++j) {
      // Only the lower half of the product is read. For an upper triangle it is mirrored, which
      // works because the product is symmetric.
      for (int64_t i = j; i < order; ++i) {
        T *to = upper ? element(start + j, start + i) : element(start + i, start + j);
        store(to, plus(load<T>(to), product[i + j * largest]));
      }
    }
  }

  void run(T *memory) const {
    const int64_t tile = sizeof(T) == 16 && !hermitian && !plain ? 32 : largest;
    // A real lower triangle begins at its end, and its short tile comes last.
    const bool backward = !is_complex<T> && !upper;
    const T strip_beta = is_complex<T> ? number<T>(1) : as_element(beta);
    // With beta = 1 this pass is skipped, yet a Hermitian diagonal still becomes real, since
    // add_sum stores every element of it.
    if (is_complex<T> && !equals(beta, 1)) scale();
    alignas(32) R panel[own_products ? panel_size : 1];
    for (int64_t done = 0; done < n; done += tile) {
      // Backward with n = 70 and tiles of 32, the starts are 38, 6 and 0 and the orders 32, 32 and
      // 6.
      const int64_t order = std::min(tile, n - done), start = backward ? n - done - order : done, end = start + order;
      if constexpr (own_products)
        add_own_tile(start, order, panel);
      else
        add_product_tile(start, order, memory);
      // The strip lies below the tile for lower, to its right for complex upper and above it for
      // real upper. Tiles and strips together cover the triangle without overlap, so no element of
      // C meets beta twice.
      if (!upper)
        multiply(end, n - end, start, order, strip_beta, element(end, start), ldc);
      else if (is_complex<T>)
        multiply(start, order, end, n - end, strip_beta, element(start, end), ldc);
      else
        multiply(0, start, start, order, strip_beta, element(0, start), ldc);
    }
  }
};

} // namespace

template <class T, bool hermitian, class S> static void update_by_tiles ZELK_SYRK_ARGS(T, S) {
  const tiled_update<T, hermitian> x = {
      is_letter(uplo, 'U'), is_letter(trans, 'N'), *n, *k, load<S>(alpha), a, *lda, load<S>(beta), c, *ldc};
  const bool adds = !is_zero(x.alpha) && x.k > 0;
  if (x.n < 1 || (equals(x.beta, 1) && !adds)) return;
  // This can't be left to run: for k = 0 a real tile would have no first slice of terms to bring
  // beta along.
  if (!adds) return x.scale();
  if constexpr (x.own_products) {
    x.run(nullptr);
  } else {
    const work<T> product = obtain<T>(x.largest * x.largest);
    // If the buffer is reported missing, rank_k_small does the whole update, beta included. That
    // has to be decided before run, which scales C first.
    if (zelk_serv_check_ptr_and_warn(product.get(), gemm_problem_of<T>::names[zelk_gemm_syrk]))
      return rank_k_small<T>(x.plain, false, {x.upper, x.n, x.k, x.alpha, a, x.lda, a, x.lda, x.beta, c, x.ldc});
    x.run(product.get());
  }
}

} // namespace zelk

// MEMBER(che, ...) for example defines zelk_blas_avx2_cherk_pst, with real alpha and beta.
#define MEMBER(name, T, S, hermitian)                                                                                  \
  void zelk_blas_avx2_##name##rk_pst ZELK_SYRK_ARGS(T, S) {                                                            \
    zelk::update_by_tiles<T, hermitian>(uplo, trans, n, k, alpha, a, lda, beta, c, ldc);                               \
  }
MEMBER(ssy, float, float, false)
MEMBER(dsy, double, double, false)
MEMBER(csy, zelk_complex_float, zelk_complex_float, false)
MEMBER(zsy, zelk_complex_double, zelk_complex_double, false)
MEMBER(che, zelk_complex_float, float, true)
MEMBER(zhe, zelk_complex_double, double, true)

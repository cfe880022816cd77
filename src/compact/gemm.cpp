// Products of small matrices, group by group.
#include "compact/terms.h"
#include "rounding/steps.h"

namespace zelk {

// Computes beta·C + alpha·op(A)·op(B) for many small matrices at once, with the numbers of one
// group side by side in the lanes. gemm turns its arguments into one of these records, in which
// transposition is just a swap of steps, and chooses a routine by number type and register width.
// multiply cuts C into narrow column strips and feeds portions of terms to add_terms, keeping
// partial sums in C. Single complex numbers go through multiply_each or multiply_in_groups, which
// finish an element's sum before storing it.
template <class T> struct group_product {
  int64_t m, n, k, groups;
  T alpha, beta;
  batch<T> a, b, c; // op(A) and op(B); conjugates are taken on the way
  bool conjugates_a, conjugates_b;
};

// What a sum begins with: beta·C.
template <class E, class T, class Matrix> static ZELK_INLINE E start(const Matrix &c, int64_t i, int64_t j, T beta) {
  // With beta = 0 C isn't read, so old NaNs in it don't reach the result.
  if (is_zero(beta)) return E{};
  const E x = c(i, j);
  return equals(beta, 1) ? x : times<E>(spread<E>(beta), x);
}

// -0 where imaginary parts change their sign.
template <class T, class V> static ZELK_INLINE V conjugation(bool conjugates) {
  return broadcast<V>(conjugates ? real_of<T>(-0.0) : real_of<T>(0));
}
template <class E, class V> static ZELK_INLINE E conjugate_if(E x, V signs) {
  if constexpr (is_complex<E>) x.im = flip_signs(x.im, signs);
  return x;
}

// Some columns of C take `count` terms. A function of its own, or its loops would have to share the registers for
// addresses.
template <class T, int bits, bool rounded, int columns>
static __attribute__((noinline)) void add_terms(int64_t m, int64_t count, const group_matrix<T, bits> &a_at,
                                                const group_matrix<T, bits> &b_at, const group_matrix<T, bits> &c_at,
                                                bool conjugates_a, const T *beta) {
  using E = typename compact<T, bits>::element;
  const auto signs = conjugation<T, typename compact<T, bits>::V>(conjugates_a);
  const auto a = a_at.held(), b = b_at.held(), c = c_at.held();
  in_pieces<is_complex<T> ? 2 : 4>(
      0, m, [=]<int rows>(int64_t i) __attribute__((always_inline)) {
        const auto to = c.from(i, 0);
        E sums[columns][rows];
        // Since `to` already begins at row i, the inner i counts from 0 within the piece.
        each_sum<rows, columns>([&](int i, int j) __attribute__((always_inline)) {
          // A null beta says that C already holds earlier terms, so the sum continues from it
          // unscaled.
          sums[j][i] = beta ? start<E>(to, i, j, *beta) : to(i, j);
        });
        take_terms(
            sums, count, a.from(i, 0), b, [=](E sum, E l, E r) __attribute__((always_inline)) {
              // Only the conjugate of A is taken here; that of B was taken when multiply filled
              // its panel.
              return plain_step::add<E, rounded>(sum, conjugate_if(l, signs), r);
            });
        each_sum<rows, columns>([&](int i, int j) __attribute__((always_inline)) { to.set(i, j, sums[j][i]); });
      });
}

// A group's product. alpha·B joins A.
template <class T, int bits> static void multiply(const group_product<T> &x, const group_matrix<T, bits> &a,
                                                  const group_matrix<T, bits> &b, const group_matrix<T, bits> &c) {
  using E = typename compact<T, bits>::element;
  using V = typename compact<T, bits>::V;
  constexpr bool rounds = !is_complex<T> && bits <= 128;
  constexpr int64_t columns = is_complex<T> ? 2 : 3, most = 48, size = compact<T, bits>::numbers;
  alignas(32) real_of<T> panel[most * columns * size]; // `most` terms
  const E alpha = spread<E>(x.alpha);
  const V signs_b = conjugation<T, V>(x.conjugates_b);
  // Without alpha or a conjugate to apply, B is read in place and the panel stays unused.
  const bool scales = !equals(x.alpha, 1) || x.conjugates_b;
  // A negative k counts as 0, which still lets beta reach C.
  const int64_t k = std::max<int64_t>(x.k, 0);
  for (int64_t j = 0, width; j < x.n; j += width) {
    width = std::min(x.n - j, columns);
    // With n = 7 the widths are 3, 2 and 2 instead of 3, 3 and 1.
    if (columns == 3 && x.n - j == 4) width = 2; // rather two pairs than a single one
    const T *beta = &x.beta;                     // for the first terms
    // `count` terms from p on, forward or back.
    const auto take = [&](int64_t p, int64_t count, int64_t step, auto rounded) __attribute__((always_inline)) {
      constexpr bool rounds_all = decltype(rounded)::value;
      const auto add = width == 1   ? add_terms<T, bits, rounds_all, 1>
                       : width == 2 ? add_terms<T, bits, rounds_all, 2>
                                    : add_terms<T, bits, rounds_all, columns>;
      // The body runs once even for count = 0: that round adds no terms but stores beta·C.
      do {
        // The panel holds 48 terms, so 100 scaled terms go in portions of 48, 48 and 4.
        const int64_t some = scales ? std::min(count, most) : count;
        // A step of -1 makes the column distance of A and the row distance of B negative, so both
        // walk back from term p together.
        const group_matrix<T, bits> left = {a.base + p * a.column, a.row, a.column * step};
        group_matrix<T, bits> right = {b.base + p * b.row + j * b.column, b.row * step, b.column};
        if (scales) {
          const group_matrix<T, bits> scaled = {panel, columns * size, size};
          for (int64_t l = 0; l < some; ++l) {
            // The conjugate comes before alpha, as alpha itself must not be conjugated.
            for (int64_t w = 0; w < width; ++w) scaled.set(l, w, times<E>(alpha, conjugate_if(right(l, w), signs_b)));
          }
          right = scaled;
        }
        add(x.m, some, left, right, c.from(0, j), x.conjugates_a, beta);
        // Captured by reference, so the null also holds for later portions and for a second call
        // of take; beta is applied once per strip.
        beta = nullptr;
        p += some * step;
        count -= some;
      } while (count > 0);
    };
    if constexpr (rounds) { // products of whole eights, and the rest from the last one back
      // With k = 11 this takes terms 0 to 7, and the next line takes 10, 9 and 8. With k = 0 only
      // the next line runs, with p held at 0, so that C still gets its beta.
      if (k >= 8) take(0, k / 8 * 8, 1, std::true_type{});
      if (k % 8 != 0 || k == 0) take(std::max<int64_t>(k - 1, 0), k % 8, -1, std::false_type{});
    } else {
      take(0, k, 1, std::false_type{});
    }
  }
}

// Every single complex term meets alpha by itself.
template <int bits> static void multiply_each(const group_product<zelk_complex_float> &x) {
  using T = zelk_complex_float;
  using E = typename compact<T, bits>::element;
  using V = typename compact<T, bits>::V;
  const E alpha = spread<E>(x.alpha);
  const V signs_a = conjugation<T, V>(x.conjugates_a), signs_b = conjugation<T, V>(x.conjugates_b);
  constexpr int64_t slices = compact<T, bits>::width / compact<T, bits>::lanes;
  // One counter covers groups and the registers within them: with 2 slices of 4 lanes, s = 5 means
  // group 2 from lane 4 on.
  for (int64_t s = 0; s < x.groups * slices; ++s) { // a loop within a loop would take registers from the sums
    const int64_t g = s / slices, lane = s % slices * compact<T, bits>::lanes;
    const auto a = x.a.template at<bits>(g, lane), b = x.b.template at<bits>(g, lane),
               c = x.c.template at<bits>(g, lane);
    in_pieces<2>(0, x.n, [&]<int width>(int64_t j) {
      in_pieces<2>(0, x.m, [&]<int height>(int64_t i) {
        E sums[width][height];
        each_sum<height, width>([&](int h, int w)
                                    __attribute__((always_inline)) { sums[w][h] = start<E>(c, i + h, j + w, x.beta); });
        take_terms(
            sums, x.k, a.from(i, 0), b.from(0, j), [=](E sum, E l, E r) __attribute__((always_inline)) {
              // The two factors are multiplied first and alpha comes last, unlike in multiply,
              // where alpha is already in B. The rounding differs accordingly.
              const E term = times<E>(conjugate_if(l, signs_a), conjugate_if(r, signs_b));
              return plain_step::add<E, false>(sum, term, alpha);
            });
        each_sum<height, width>([&](int h, int w) __attribute__((always_inline)) { c.set(i + h, j + w, sums[w][h]); });
      });
    });
  }
}

// The same with terms in pairs, or spread over two or four sums that meet in the end. Nothing is fused but a last term
// without a partner.
template <int bits> static void multiply_in_groups(const group_product<zelk_complex_float> &x, int ways) {
  using T = zelk_complex_float;
  using E = typename compact<T, bits>::element;
  using V = typename compact<T, bits>::V;
  const E alpha = spread<E>(x.alpha);
  const V signs_a = conjugation<T, V>(x.conjugates_a), signs_b = conjugation<T, V>(x.conjugates_b);
  each_slice<T, bits>(x.groups, [&](int64_t g, int64_t lane) {
    const auto a = x.a.template at<bits>(g, lane), b = x.b.template at<bits>(g, lane),
               c = x.c.template at<bits>(g, lane);
    for (int64_t j = 0; j < x.n; ++j) {
      for (int64_t i = 0; i < x.m; ++i) {
        const auto term = [&](int64_t p) {
          return times<E>(conjugate_if(a(i, p), signs_a), conjugate_if(b(p, j), signs_b));
        };
        E sum = start<E>(c, i, j, x.beta);
        int64_t p = 0;
        if (ways == 1) {
          for (; p + 1 < x.k; p += 2) {
            const E first = term(p), second = term(p + 1);
            // Evaluated from left to right onto the running sum, so regrouping these terms would
            // change the rounded result.
            sum.re = sum.re + alpha.re * first.re + alpha.re * second.re - alpha.im * (first.im + second.im);
            sum.im = sum.im + alpha.im * first.re + alpha.re * first.im + alpha.im * second.re + alpha.re * second.im;
          }
          // An odd k leaves one term over. p isn't advanced past it, which matters for the loop
          // after this branch.
          if (p < x.k) sum = plain_step::add<E, false>(sum, alpha, term(p));
        } else if (x.k >= ways) {
          E sums[4] = {};
          // Whole rounds only: with k = 7 and four ways, terms 0 to 3 go to one sum each and the
          // last three are left for the loop below. If k < ways, that loop takes all terms.
          for (; p < x.k / ways * ways; ++p) {
            E &one = sums[p % ways];
            one = plain_step::add<E, true>(one, alpha, term(p));
          }
          // The partial sums already contain alpha and join beta·C just once. Four of them meet as
          // 0 with 2 and 1 with 3, an order that the rounding depends on.
          sum = sum + (ways == 2 ? sums[0] + sums[1] : (sums[0] + sums[2]) + (sums[1] + sums[3]));
        }
        // The test of ways keeps the last term of an odd k from being added twice: with one way
        // and k = 3, p is still 2 here although term 2 is already in the sum.
        for (; ways > 1 && p < x.k; ++p) sum = plain_step::add<E, true>(sum, alpha, term(p));
        c.set(i, j, sum);
      }
    }
  });
}

template <class T, int bits> static void multiply_all(const group_product<T> &x) {
  each_slice<T, bits>(x.groups, [&](int64_t g, int64_t lane) {
    multiply<T, bits>(x, x.a.template at<bits>(g, lane), x.b.template at<bits>(g, lane),
                      x.c.template at<bits>(g, lane));
  });
}

template <class T> static void gemm(int32_t layout, int32_t transa, int32_t transb, int64_t m, int64_t n, int64_t k,
                                    T alpha, const real_of<T> *a, int64_t lda, const real_of<T> *b, int64_t ldb, T beta,
                                    real_of<T> *c, int64_t ldc, int32_t format, int64_t matrix_count) {
  // Rows read as columns give the transpose, and the transpose of op(A)·op(B) has the factors in
  // reverse order. So a 2 by 5 result stored by rows is computed as 5 by 2 by columns, with ldc
  // unchanged.
  if (layout == ZELK_COMPACT_ROWS) { // the transposed product, on the same buffers
    std::swap(m, n);
    std::swap(a, b);
    std::swap(lda, ldb);
    std::swap(transa, transb);
  }
  if (m < 1 || n < 1) return;
  const auto turned = [](int32_t code) { return code == ZELK_COMPACT_TRANSPOSED || code == ZELK_COMPACT_CONJUGATED; };
  const auto operand = [&](const real_of<T> *x, int64_t ld, int64_t rows, int64_t columns, int32_t code) {
    // The distance between groups follows the stored shape: if op(A) is 3 by 5 and turned, A is
    // stored as 5 by 3 and takes ld·3. The cast only suits the type of batch, as the products
    // write to C and their own panel.
    const batch<T> stored = {const_cast<real_of<T> *>(x), 1, ld, ld * (turned(code) ? rows : columns)};
    return turned(code) ? stored.transposed() : stored;
  };
  group_product<T> x = {.m = m,
                        .n = n,
                        .k = k,
                        .groups = 0,
                        .alpha = alpha,
                        .beta = beta,
                        .a = operand(a, lda, m, k, transa),
                        .b = operand(b, ldb, k, n, transb),
                        .c = {c, 1, ldc, ldc * n},
                        .conjugates_a = transa == ZELK_COMPACT_CONJUGATED,
                        .conjugates_b = transb == ZELK_COMPACT_CONJUGATED};
  with_format(format, [&]<int bits>() {
    x.groups = matrix_count / compact<T, bits>::width;
    if constexpr (std::is_same_v<T, zelk_complex_float>) {
      // The number of ways depends on the operands after the swap for rows: four if both are
      // conjugated, two if A is turned and B isn't, otherwise one.
      if (bits > 128)
        multiply_each<bits>(x);
      else
        multiply_in_groups<bits>(x, x.conjugates_a && x.conjugates_b ? 4 : turned(transa) && !turned(transb) ? 2 : 1);
    } else if constexpr (is_complex<T> || bits > 128) {
      multiply_all<T, bits>(x);
    } else { // alpha joins A instead
      // multiply puts alpha into its second operand, so the transposed product, with B first and A
      // second, brings alpha to A. The conjugation flags needn't change places, since conjugate_if
      // leaves real numbers alone.
      const batch<T> left = x.a;
      x.a = x.b.transposed();
      x.b = left.transposed();
      x.c = x.c.transposed();
      std::swap(x.m, x.n);
      multiply_all<T, bits>(x);
    }
  });
}

} // namespace zelk

// `value` is a star where alpha and beta arrive as pointers, as for double complex, and empty
// where they arrive by value.
#define GEMM(name, T, R, S, value)                                                                                     \
  void name ZELK_GEMM_COMPACT_ARGS(R, S) {                                                                             \
    zelk::gemm<T>(layout, transa, transb, m, n, k, value alpha, a, lda, b, ldb, value beta, c, ldc, format,            \
                  matrix_count);                                                                                       \
  }
GEMM(zelk_blas_avx2_xsgemm_compact, float, float, float, )
GEMM(zelk_blas_avx2_xdgemm_compact, double, double, double, )
GEMM(zelk_blas_avx2_xcgemm_compact, zelk_complex_float, float, zelk_complex_float, )
GEMM(zelk_blas_avx2_xzgemm_compact, zelk_complex_double, double, const zelk_complex_double *, *)

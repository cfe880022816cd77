// Products of small matrices, group by group.
#include "compact/terms.h"
#include "rounding/steps.h"

namespace zelk {

template <class T> struct group_product {
  int64_t m, n, k, groups;
  T alpha, beta;
  batch<T> a, b, c; // op(A) and op(B); conjugates are taken on the way
  bool conjugates_a, conjugates_b;
};

// What a sum begins with: beta·C.
template <class E, class T, class Matrix>
ZELK_INLINE E start(const Matrix &c, int64_t i, int64_t j, T beta) {
  if (is_zero(beta)) return E{};
  const E x = c(i, j);
  return equals(beta, 1) ? x : times<E>(in_all_lanes<E>(beta), x);
}

// -0 where imaginary parts change their sign.
template <class T, class V> ZELK_INLINE V conjugation(bool conjugates) {
  return broadcast<V>(conjugates ? real_of<T>(-0.0) : real_of<T>(0));
}
template <class E, class V> ZELK_INLINE E conjugate_if(E x, V signs) {
  if constexpr (is_complex<E>) x.im = flip_signs(x.im, signs);
  return x;
}

// alpha·B joins A. With `rounds`, a real sum rounds the products of whole eights, and takes the rest from the last one
// back.
template <class T, int bits, bool rounds> static void multiply(const group_product<T> &x) {
  using E = typename compact<T, bits>::element;
  using V = typename compact<T, bits>::V;
  constexpr int columns = is_complex<T> ? 2 : 3, rows = is_complex<T> ? 2 : 4;
  constexpr int64_t most = 48, size = compact<T, bits>::numbers; // terms of a panel
  const E alpha = in_all_lanes<E>(x.alpha);
  const V signs_a = conjugation<T, V>(x.conjugates_a), signs_b = conjugation<T, V>(x.conjugates_b);
  const int64_t k = std::max<int64_t>(x.k, 0);
  alignas(32) real_of<T> panel[most * columns * size];
  each_slice<T, bits>(x.groups, [&](int64_t g, int64_t lane) {
    const auto a = x.a.template at<bits>(g, lane), b = x.b.template at<bits>(g, lane),
               c = x.c.template at<bits>(g, lane);
    in_pieces<columns>(0, x.n, [&]<int width>(int64_t j) {
      const group_matrix<T, bits> scaled = {panel, width * size, size};
      bool begins = true;
      // `count` terms from p on, forward or back.
      const auto take = [&](int64_t p, int64_t count, int64_t step, auto rounded) {
        do {
          const int64_t some = std::min(count, most);
          for (int64_t l = 0; l < some; ++l) {
            for (int w = 0; w < width; ++w)
              scaled.set(l, w, times<E>(alpha, conjugate_if(b(p + l * step, j + w), signs_b)));
          }
          const group_matrix<T, bits> left = {a.base + p * a.column, a.row, a.column * step};
          in_pieces<rows>(0, x.m, [&]<int height>(int64_t i) {
            E sums[width][height];
            each_sum<height, width>([&](int h, int w) __attribute__((always_inline)) {
              sums[w][h] = begins ? start<E>(c, i + h, j + w, x.beta) : c(i + h, j + w);
            });
            take_terms(sums, some, left.from(i, 0), scaled, [=](E sum, E l, E r) __attribute__((always_inline)) {
              return plain_step::add<E, decltype(rounded)::value>(sum, conjugate_if(l, signs_a), r);
            });
            each_sum<height, width>(
                [&](int h, int w) __attribute__((always_inline)) { c.set(i + h, j + w, sums[w][h]); });
          });
          begins = false;
          p += some * step;
          count -= some;
        } while (count > 0);
      };
      if constexpr (rounds) {
        if (k >= 8) take(0, k / 8 * 8, 1, std::true_type{});
        if (k % 8 != 0 || k == 0) take(std::max<int64_t>(k - 1, 0), k % 8, -1, std::false_type{});
      } else {
        take(0, k, 1, std::false_type{});
      }
    });
  });
}

// Every single complex term meets alpha by itself.
template <int bits> static void multiply_each(const group_product<zelk_complex_float> &x) {
  using T = zelk_complex_float;
  using E = typename compact<T, bits>::element;
  using V = typename compact<T, bits>::V;
  const E alpha = in_all_lanes<E>(x.alpha);
  const V signs_a = conjugation<T, V>(x.conjugates_a), signs_b = conjugation<T, V>(x.conjugates_b);
  each_slice<T, bits>(x.groups, [&](int64_t g, int64_t lane) {
    const auto a = x.a.template at<bits>(g, lane), b = x.b.template at<bits>(g, lane),
               c = x.c.template at<bits>(g, lane);
    in_pieces<2>(0, x.n, [&]<int width>(int64_t j) {
      in_pieces<2>(0, x.m, [&]<int height>(int64_t i) {
        E sums[width][height];
        each_sum<height, width>([&](int h, int w) __attribute__((always_inline)) {
          sums[w][h] = start<E>(c, i + h, j + w, x.beta);
        });
        take_terms(sums, x.k, a.from(i, 0), b.from(0, j), [=](E sum, E l, E r) __attribute__((always_inline)) {
          const E term = times<E>(conjugate_if(l, signs_a), conjugate_if(r, signs_b));
          return plain_step::add<E, false>(sum, term, alpha);
        });
        each_sum<height, width>(
            [&](int h, int w) __attribute__((always_inline)) { c.set(i + h, j + w, sums[w][h]); });
      });
    });
  });
}

// The same with terms in pairs, or spread over two or four sums that meet in the end. Nothing is fused but a last term
// without a partner.
template <int bits> static void multiply_in_groups(const group_product<zelk_complex_float> &x, int spread) {
  using T = zelk_complex_float;
  using E = typename compact<T, bits>::element;
  using V = typename compact<T, bits>::V;
  const E alpha = in_all_lanes<E>(x.alpha);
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
        if (spread == 1) {
          for (; p + 1 < x.k; p += 2) {
            const E first = term(p), second = term(p + 1);
            sum.re = sum.re + alpha.re * first.re + alpha.re * second.re - alpha.im * (first.im + second.im);
            sum.im = sum.im + alpha.im * first.re + alpha.re * first.im + alpha.im * second.re + alpha.re * second.im;
          }
          if (p < x.k) sum = plain_step::add<E, false>(sum, alpha, term(p));
        } else if (x.k >= spread) {
          E sums[4] = {};
          for (; p < x.k / spread * spread; ++p) {
            E &one = sums[p % spread];
            one = plain_step::add<E, true>(one, alpha, term(p));
          }
          sum = sum + (spread == 2 ? sums[0] + sums[1] : (sums[0] + sums[2]) + (sums[1] + sums[3]));
        }
        for (; spread > 1 && p < x.k; ++p) sum = plain_step::add<E, true>(sum, alpha, term(p));
        c.set(i, j, sum);
      }
    }
  });
}

template <class T>
static void gemm(int32_t layout, int32_t transa, int32_t transb, int64_t m, int64_t n, int64_t k, T alpha,
                 const real_of<T> *a, int64_t lda, const real_of<T> *b, int64_t ldb, T beta, real_of<T> *c, int64_t ldc,
                 int32_t format, int64_t matrix_count) {
  if (layout == ZELK_COMPACT_ROWS) { // the transposed product, on the same buffers
    std::swap(m, n);
    std::swap(a, b);
    std::swap(lda, ldb);
    std::swap(transa, transb);
  }
  if (m < 1 || n < 1) return;
  const auto turned = [](int32_t code) { return code == ZELK_COMPACT_TRANSPOSED || code == ZELK_COMPACT_CONJUGATED; };
  const auto operand = [&](const real_of<T> *x, int64_t ld, int64_t rows, int64_t columns, int32_t code) {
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
      if (bits > 128)
        multiply_each<bits>(x);
      else
        multiply_in_groups<bits>(x, x.conjugates_a && x.conjugates_b ? 4 : turned(transa) && !turned(transb) ? 2 : 1);
    } else if constexpr (is_complex<T> || bits > 128) {
      multiply<T, bits, false>(x);
    } else { // alpha joins A instead
      const batch<T> left = x.a;
      x.a = x.b.transposed();
      x.b = left.transposed();
      x.c = x.c.transposed();
      std::swap(x.m, x.n);
      multiply<T, bits, true>(x);
    }
  });
}

} // namespace zelk

#define GEMM(name, T, R, S, value)                                                                                     \
  void name ZELK_GEMM_COMPACT_ARGS(R, S) {                                                                             \
    zelk::gemm<T>(layout, transa, transb, m, n, k, value alpha, a, lda, b, ldb, value beta, c, ldc, format,            \
                  matrix_count);                                                                                       \
  }
GEMM(zelk_blas_avx2_xsgemm_compact, float, float, float, )
GEMM(zelk_blas_avx2_xdgemm_compact, double, double, double, )
GEMM(zelk_blas_avx2_xcgemm_compact, zelk_complex_float, float, zelk_complex_float, )
GEMM(zelk_blas_avx2_xzgemm_compact, zelk_complex_double, double, const zelk_complex_double *, *)

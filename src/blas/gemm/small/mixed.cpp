// Products of a real with a complex matrix on the operands as they lie. Columns of C take multiples of A's elements
// where A is as it is, or B conjugated; in all other cases each element is a dot product.
#include "blas/gemm/small/small.h"
#include "rounding/orders.h"
#include "rounding/scaling.h"
#include "rounding/steps.h"

namespace zelk {

namespace {

// Computes alpha * op(A) * op(B) + beta * C for a real A and complex B and C. The entry point at
// the end bundles its arguments in this struct and passes it to one of three loops: updates of C's
// columns in slabs of 64 depths, dot products with columns of B, or dot products with its rows.
// Which rounding a term gets depends on its place in C, on the depth and on beta, so the bounds
// that split rows, columns and depths decide the last bits of the results.
template <class T> struct mixed_product {
  using R = real_of<T>;
  int64_t m, n, k;
  T alpha, beta;
  const R *a;
  int64_t lda;
  const T *b;
  int64_t ldb;
  T *c;
  int64_t ldc;

  T *result(int64_t i, int64_t j) const { return c + i + j * ldc; }
};

// Two lanes for every one of a's.
template <class V, class R> ZELK_INLINE V doubled(const R *a) {
  // A complex register holds real and imaginary parts in turn, so each real element is needed
  // twice: a0, a1 become a0, a0, a1, a1. The wide form reads lanes<V> / 2 elements of a, the
  // narrow one a single element.
  if constexpr (lanes<V> == 2) {
    return broadcast<V>(load<R>(a));
  } else {
    const auto v = load<reg<R, lanes<V> / 2>>(a);
    return alternate(v, v);
  }
}

} // namespace

// ---- elements of C take multiples of A's ----

// Some registers of C take the depths one by one.
template <int registers, class V, class T, class R>
ZELK_INLINE void add_columns(int64_t depth, const T *factor, const R *a, int64_t lda, V (&sum)[registers]) {
  constexpr int rows = lanes<V> / 2;
  for (int64_t l = 0; l < depth; ++l, a += lda) {
    // As A is real, its doubled elements times this factor give both parts of the product lane by
    // lane. No cross terms arise, and one fma a register is enough.
    const V by = broadcast_element<V>(factor[l]);
#pragma GCC unroll 4
    for (int r = 0; r < registers; ++r) sum[r] = fma(doubled<V>(a + r * rows), by, sum[r]);
  }
}

// With A transposed, blocks of it are turned first.
template <bool transposed, class T> static void update(const mixed_product<T> &x, bool conjugates_b, int64_t step) {
  using R = real_of<T>;
  using V = reg<R>;
  constexpr bool single = sizeof(R) == 4;
  constexpr int most = 64, rows = lanes<V> / 2;
  const bool clears = is_zero(x.beta), keeps = equals(x.beta, 1);
  T factor[most];
  // Holds a block of 64 rows by 64 depths of op(A), stored by columns. Without transposition it's
  // unused, but an array needs at least one element.
  R turned[transposed ? most * most : 1];
  const int64_t height = transposed ? most : x.m;

  int64_t start = 0;
  // The body runs once even for k = 0: depth is then 0 and C still gets its scaling by beta. For k
  // = 150 the slabs have 64, 64 and 22 depths.
  do {
    const int64_t depth = std::clamp<int64_t>(x.k - start, 0, most);
    for (int64_t top = 0; top < x.m; top += height) {
      const int64_t bottom = std::min(top + height, x.m);
      const R *a = x.a + top + start * x.lda;
      if constexpr (transposed) {
        for (int64_t i = top; i < bottom; ++i) {
          for (int64_t l = 0; l < depth; ++l) turned[i - top + l * most] = load<R>(x.a + start + l + i * x.lda);
        }
        a = turned;
      }
      const int64_t lda = transposed ? most : x.lda;
      for (int64_t j = 0; j < x.n; ++j) {
        // A step of 1 can also come from a transposed B with ldb = 1. Then j * ldb equals j, so
        // the test picks the right element either way.
        const T *b = x.b + (step == 1 ? j * x.ldb : j) + start * step;
        for (int64_t l = 0; l < depth; ++l) {
          const T element = load<T>(b + l * step);
          // Both branches form alpha times the element, conjugated if asked, and differ in
          // rounding. With A as it is, the fused form is for depths behind the last whole four of
          // all k, not of the slab: for k = 10, depths 8 and 9.
          const bool fuses = single && conjugates_b && (transposed || start + l >= x.k / 4 * 4);
          factor[l] = fuses ? crossed(conjugate(element), x.alpha)
                            : rounded_product(conjugates_b ? conjugate(element) : element, x.alpha);
        }
        const auto add = [&]<class W, int registers>(W, std::integral_constant<int, registers>, int64_t i) {
          W sum[registers] = {};
          T *c = x.result(i, j);
          constexpr int per = lanes<W> / 2;
#pragma GCC unroll 4
          for (int r = 0; r < registers; ++r) {
            // Beta belongs to the first slab alone; later slabs find partial sums in C and must
            // load them unscaled. In the first slab a zero beta leaves the sum at zero without
            // reading C, so a NaN there doesn't survive.
            if (start > 0 || !clears) sum[r] = load<W>(c + r * per);
            if (start > 0 || clears || keeps) continue;
            const W beta = broadcast_element<W>(x.beta);
            // Double precision takes the rows behind the last four in the other order.
            sum[r] = single || i < x.m / 4 * 4 ? times<T>(beta, sum[r]) : times<T>(sum[r], beta);
          }
          // a already points at row `top`, or at the first row of the turned block, so the row
          // offset is relative to `top`.
          add_columns(depth, factor, a + (i - top), lda, sum);
#pragma GCC unroll 4
          for (int r = 0; r < registers; ++r) store(c + r * per, sum[r]);
        };
        int64_t i = top;
        // With two rows to a register, 11 rows go as 8, 2 and 1. The single rows use a register of
        // one element, so nothing is written below the block.
        for (; bottom - i >= 4 * rows; i += 4 * rows) add(V{}, std::integral_constant<int, 4>{}, i);
        for (; bottom - i >= rows; i += rows) add(V{}, std::integral_constant<int, 1>{}, i);
        for (; i < bottom; ++i) add(element_register<T>{}, std::integral_constant<int, 1>{}, i);
      }
    }
    start += most;
  } while (start < x.k);
}

// ---- dot products ----

namespace {

// Both factors contiguous, several terms in a register.
template <class T> struct terms_in_lanes {
  using S = element_register<T>;
  static constexpr bool packed = true;
  const real_of<T> *a;
  const T *b;
  template <bool rounded, class V> ZELK_INLINE void add(V &sum, int64_t l) const {
    // One call covers lanes<V> / 2 depths from l on, as each complex term fills two lanes.
    const V va = doubled<V>(a + l), vb = load<V>(b + l);
    sum = rounded ? sum + va * vb : fma(va, vb, sum);
  }
};

// Terms of several columns, a column a lane: the elements of B at one depth lie side by side.
template <class T, int columns> struct terms_of_columns {
  using S = elements<T, columns>;
  static constexpr bool packed = false;
  const real_of<T> *a;
  const T *b;
  int64_t ldb;
  template <bool rounded> ZELK_INLINE void add(S &sum, int64_t l) const {
    // One element of A serves all columns of the strip, while B's elements for them are read
    // together from its row-wise neighbours at depth l.
    const S va = broadcast<S>(load<real_of<T>>(a + l)), vb = load<S>(b + l * ldb);
    sum = rounded ? sum + va * vb : fma(va, vb, sum);
  }
};

} // namespace

template <class T> static void dots_with_columns(const mixed_product<T> &x) {
  using R = real_of<T>;
  const bool clears = is_zero(x.beta);
  for (int64_t j = 0; j < x.n; ++j) {
    for (int64_t i = 0; i < x.m; ++i) {
      const terms_in_lanes<T> terms{x.a + i * x.lda, x.b + j * x.ldb};
      // For five rows, rows 0 to 3 are in pairs and row 4 is alone. The pairing selects the order
      // of the sum here and the roundings of alpha and beta below.
      const bool in_pair = i < x.m / 2 * 2;
      const T sum = to_element<T>(in_pair ? sum_row<half_rounded_by_lanes<R>>(0, x.k, terms)
                                          : sum_row<rounded_by_lanes<R>>(0, x.k, terms));
      T fresh = in_pair ? rounded_product(sum, x.alpha) : times(sum, x.alpha);
      if (!clears) {
        const T old = load<T>(x.result(i, j));
        // A lone row in double precision adds beta * C like the paired rows, though its sum and
        // its alpha were rounded as for an unpaired one.
        const bool rounds = in_pair || (x.m == 1 && sizeof(R) == 8);
        fresh = rounds ? add_half_fused(fresh, old, x.beta) : plain_step::add<T, false>(fresh, x.beta, old);
      }
      store(x.result(i, j), fresh);
    }
  }
}

// Columns `first` to end - 1, all their sums in one order.
template <row_sum order, class T>
static void dots_with_rows(const mixed_product<T> &x, int64_t i, int64_t first, int64_t end) {
  // A strip is at most 32 bytes wide: four columns in single precision, two in double. Its width
  // reaches the lambda as a compile-time constant, which sizes the register and the array of sums.
  for_strips<32 / sizeof(T)>(end - first, [&](int64_t at, auto columns) {
    const int64_t j = first + at;
    const terms_of_columns<T, columns> terms{x.a + i * x.lda, x.b + j, x.ldb};
    T sums[columns];
    store(sums, sum_row<order>(0, x.k, terms));
    for (int q = 0; q < columns; ++q) put_sum<scaling_order::s_alpha_y>(x.alpha, sums[q], x.beta, x.result(i, j + q));
  });
}

template <class T> static void dots_with_rows(const mixed_product<T> &x) {
  constexpr bool single = is_single<T>;
  constexpr row_sum in_blocks = single ? by_8 : by_4, in_eights = single ? rounded_one_by_one : one_by_one;
  const bool clears = is_zero(x.beta);
  // For n = 13, columns 0 to 11 are whole if beta is zero, and 0 to 7 otherwise. The rest take the
  // rounded_by_4 order in each row.
  const int64_t whole = clears ? x.n / 2 * 2 : x.n / 8 * 8;
  for (int64_t i = 0; i < x.m; ++i) {
    if (!clears)
      dots_with_rows<in_eights>(x, i, 0, whole);
    else if (i < x.m / 4 * 4)
      dots_with_rows<in_blocks>(x, i, 0, whole);
    else
      dots_with_rows<running>(x, i, 0, whole);
    dots_with_rows<rounded_by_4>(x, i, whole, x.n);
  }
}

template <class T> void gemm_small_mixed(gemm_operation op_a, gemm_operation op_b, int64_t m, int64_t n, int64_t k,
                                         const T &alpha, const real_of<T> *a, int64_t lda, const T *b, int64_t ldb,
                                         const T &beta, T *c, int64_t ldc) {
  // A depth of zero doesn't return here, because C must still be scaled by beta.
  if (m <= 0 || n <= 0) return;
  const mixed_product<T> x = {m, n, k, alpha, beta, a, lda, b, ldb, c, ldc};
  const bool conjugates_b = op_b == gemm_operation::conjugated;
  // The distance in B from one depth to the next: down a column if B is as it is, along a row if
  // it's transposed or conjugated.
  const int64_t step = op_b == gemm_operation::plain ? 1 : ldb;
  if (op_a == gemm_operation::plain)
    update<false>(x, conjugates_b, step);
  else if (conjugates_b)
    update<true>(x, conjugates_b, step);
  else if (op_b == gemm_operation::plain)
    dots_with_columns(x);
  else
    dots_with_rows(x);
}

#define GEMM_SMALL(T)                                                                                                  \
  template void gemm_small_mixed(gemm_operation, gemm_operation, int64_t, int64_t, int64_t, const T &,                 \
                                 const real_of<T> *, int64_t, const T *, int64_t, const T &, T *, int64_t);
GEMM_SMALL(zelk_complex_float)
GEMM_SMALL(zelk_complex_double)

} // namespace zelk

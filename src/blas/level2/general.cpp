// Products of a general matrix, or of a rectangle inside a packed triangle, and a vector.
#include "blas/level2/dots_abreast.h"
#include "blas/level2/products.h"
#include "zelk_avx2/level2.h"

namespace zelk {

// Adds the columns times their factors to rows of y, which stay in registers meanwhile: `registers` of them from row i
// on.
template <update how, int registers, class V, class A, class T> static ZELK_INLINE void
add_in_registers(int64_t i, int64_t n, const columns<const A> &a, const T *factors, const T *y, V (&sum)[registers]) {
  // Elements of y in one register: 8 lanes hold 8 real rows, or 4 complex ones, whose two parts
  // take a lane each.
  constexpr int rows = lanes<V> / parts<T>;
#pragma GCC unroll 4
  // y is read once here and not written: the caller gets the new rows in `sum` and decides when to
  // store them.
  for (int r = 0; r < registers; ++r) sum[r] = load<V>(y + i + r * rows);
  in_groups<4, 3, 2, 1>(
      0, n, [&]<int size>(std::integral_constant<int, size>, int64_t j) __attribute__((always_inline)) {
        const columns<const A> group = a.from(i, j);
        // Just load_column and updated are called on this step, while the loads from y are done
        // above. So both pointers stay null, and only columns and factors are filled in.
        detail::row_step<A, T, how, size, contiguous<T>> step{{}, {}, nullptr, nullptr};
#pragma GCC unroll 4
        for (int k = 0; k < size; ++k) {
          step.column[k] = reinterpret_cast<const real_of<T> *>(group[k]);
          step.factor[k] = factors[j + k];
        }
#pragma GCC unroll 4
        // Each register takes its share of all columns in the group before the next register does.
        // The offset counts real lanes, not elements: with 8 lanes, register 1 of a complex column
        // begins at number 8, which is row 4.
        for (int r = 0; r < registers; ++r) {
          V part[size];
#pragma GCC unroll 4
          for (int k = 0; k < size; ++k) part[k] = step.template load_column<V>(step.column[k], r * lanes<V>);
          sum[r] = step.updated(sum[r], part);
        }
      });
}

// Handles any m from 1 on without a loop over single rows. Whole registers go in blocks of up to
// 4, and the rows left over are covered by one more register that ends exactly at row m and
// overlaps those before it.
template <update how, class V, class A, class T>
static void add_few_rows(int64_t m, int64_t n, const columns<const A> &a, const T *factors, T *y) {
  constexpr int rows = lanes<V> / parts<T>;
  if (m >= rows) {
    V last[1] = {}; // rows beside whole registers, with some of those before them: computed before anything is stored
    // With m = 13 and 8 rows a register, this one covers rows 5 to 12. Rows 5 to 7 also belong to
    // the first whole register, so they must be read from the old y: after the store below they
    // would get the products twice.
    if (m % rows != 0) add_in_registers<how>(m - rows, n, a, factors, y, last);
    in_groups<4, 2, 1>(0, m / rows, [&]<int size>(std::integral_constant<int, size>, int64_t block) {
      V sum[size];
      add_in_registers<how>(block * rows, n, a, factors, y, sum);
#pragma GCC unroll 4
      for (int r = 0; r < size; ++r) store(y + (block + r) * rows, sum[r]);
    });
    // Writes the overlapped rows a second time, with the same values, as both registers began from
    // the old y and added the columns in the same order.
    if (m % rows != 0) store(y + m - rows, last[0]);
  } else if constexpr (rows > 1) {
    // Too few rows for this width, so half of it is tried. Three floats pass by 8 and 4 lanes and
    // end with 2: rows 0 and 1 as a whole register, rows 1 and 2 as the overlapping one.
    add_few_rows<how, decltype(low_half(V{}))>(m, n, a, factors, y);
  }
}

// y := alpha * A * x + y with a contiguous y. The columns' order fixes the bits, the rows' doesn't: y goes through the
// second cache piece by piece, however long it is.
template <class A, class T>
static void add_rows(int64_t m, int64_t n, T alpha, const columns<const A> &a, vector_view<const T> x, T *y) {
  // 64 KiB of y: 16384 floats or 4096 complex doubles.
  constexpr int64_t piece = 65536 / sizeof(T);
  // The matrix decides, not the vectors: a real matrix with complex vectors is added in the same
  // way as an all real one.
  constexpr update how = is_complex<A> ? update::sum_by_part : update::sum;
  // Small matrices, such as 64 by 64 floats, which are just 16384 bytes. Here a few rows go
  // through all columns at once, so y is loaded and stored once, not once for every group of
  // columns. All factors are needed together, and n must not exceed their room on the stack.
  if (n <= block_length && m * n * int64_t(sizeof(A)) <= 16384) {
    T factors[block_length];
    for (int64_t j = 0; j < n; ++j) factors[j] = rounded_product<T>(x[j], alpha);
    add_few_rows<how, reg<real_of<T>>>(m, n, a, factors, y);
    return;
  }
  // All columns are added to one piece of y before the next piece begins. The factors are computed
  // anew for each piece, with the same results.
  for (int64_t i = 0; i < m; i += piece) {
    const int64_t rows = std::min(m - i, piece);
    const auto add = [&]<int size>(std::integral_constant<int, size>, int64_t j) {
      T factors[size];
      for (int k = 0; k < size; ++k) factors[k] = rounded_product<T>(x[j + k], alpha);
      add_columns<how, size>(rows, a.from(i, j), factors, y + i);
    };
    if constexpr (is_complex<A>)
      in_groups<4, 3, 2, 1>(0, n, add);
    else
      in_groups<8, 4, 3, 2, 1>(0, n, add);
  }
}

// y := alpha * op(A) * x + y, a dot product for every column.
template <class A, class T, class X> static void add_dot_products(transposition op, int64_t m, int64_t n, T alpha,
                                                                  const columns<const A> &a, X x, vector_view<T> y) {
  const auto add = [&]<int size>(std::integral_constant<int, size>, int64_t j) __attribute__((always_inline)) {
    // The shortcut needs a full group, a matrix of the vectors' type and a contiguous x. What
    // fails one of these goes through column_products below.
    if constexpr (size == columns_abreast<T> && std::is_same_v<A, T> && std::is_same_v<X, contiguous<T>>) {
      T sums[size];
      const auto all = sum_abreast(m, a.from(0, j), x);
      // Conjugation doesn't change the pass over the rows, only how the two kinds of complex sums
      // are combined at the end.
      if (op == transposition::conjugated)
        all.template put<true>(sums);
      else
        all.template put<false>(sums);
      // The group's sums fill one register for 8 floats or 4 complex floats, and two for 8 doubles
      // or 4 complex doubles, hence the step of the loop.
      if (y.inc == 1) {
        using V = reg<real_of<T>>;
#pragma GCC unroll 2
        for (int k = 0; k < size; k += lanes<V> / parts<T>) {
          T *const to = y.first + j + k;
          store(to, add_scaled<T>(load<V>(to), alpha, load<V>(sums + k)));
        }
      } else {
        for (int k = 0; k < size; ++k) y[j + k] = add_scaled<T>(y[j + k], alpha, sums[k]);
      }
      return;
    }
    const auto sums = column_products<size>(m, a.from(0, j), x);
    for (int k = 0; k < size; ++k) {
      T sum;
      // A real matrix has nothing to conjugate, so for it `conjugated` gives the same as
      // `transposed`, even with complex vectors.
      if constexpr (is_complex<A>)
        sum = op == transposition::conjugated ? total<T, true>(sums.of[k]) : total<T>(sums.of[k]);
      else
        sum = total<T>(sums.of[k]);
      y[j + k] = add_scaled<T>(y[j + k], alpha, sum);
    }
  };
  // Groups of 8 are for real matrices with a contiguous x. A strided x is gathered element by
  // element for each load, in groups of at most 4 columns.
  if constexpr (is_complex<A> || std::is_same_v<X, vector_view<const T>>)
    in_groups<4, 3, 2, 1>(0, n, add);
  else
    in_groups<8, 4, 3, 2, 1>(0, n, add);
}

// Splits the rows, not the columns, if no memory is left for a copy. Without transposition y must
// be contiguous, and x may keep its increment, since it just gives a factor for each column.
// Otherwise x must be contiguous, and every block of rows adds its own part of the dot products to
// y.
template <class A, class T> void add_product(transposition op, int64_t m, int64_t n, T alpha, const columns<const A> &a,
                                             vector_view<const T> x, vector_view<T> y) {
  if (m < 1 || n < 1) return;
  if (op == transposition::none)
    by_contiguous_parts(m, y,
                        [&](int64_t i, int64_t rows, T *part) { add_rows(rows, n, alpha, a.from(i, 0), x, part); });
  else
    by_contiguous_parts(m, x, [&](int64_t i, int64_t rows, const T *part) {
      add_dot_products(op, rows, n, alpha, a.from(i, 0), contiguous<T>(part), y);
    });
}

// The same with the caller's work memory, which isn't touched for up to 4 columns.
template <class T> static void add_product(transposition op, int64_t m, int64_t n, T alpha, const columns<const T> &a,
                                           vector_view<const T> x, vector_view<T> y, T *work) {
  // There is no beta here: y must have been scaled before.
  if (m < 1 || n < 1) return;
  if (op == transposition::none) {
    if (y.inc == 1) {
      add_rows(m, n, alpha, a, x, y.first);
      return;
    }
    T block[block_length];
    // Up to 4 columns use the stack and go block by block: 300 rows as 128, 128 and 44. With more
    // columns and a strided y, `work` must have room for all m elements.
    T *const room = n > 4 ? work : block;
    const int64_t length = n > 4 ? m : block_length;
    for (int64_t i = 0; i < m; i += length) {
      const int64_t rows = std::min(m - i, length);
      // The product is added to what the room holds, so y has to be copied in first, not just out.
      copy_in<T>(rows, y.from(i), room);
      add_rows(rows, n, alpha, a.from(i, 0), x, room);
      copy_out(rows, room, y.from(i));
    }
  } else if (x.inc != 1 && n <= 4) {
    add_dot_products(op, m, n, alpha, a, x, y);
  } else {
    // Here `work` takes the m elements of a strided x. A contiguous x is used where it lies.
    if (x.inc != 1) copy_in(m, x, work);
    add_dot_products(op, m, n, alpha, a, contiguous<T>(x.inc == 1 ? x.first : work), y);
  }
}

// The whole operation on callers' vectors.
template <class A, class T> static void multiply(transposition op, int64_t m, int64_t n, T alpha,
                                                 const columns<const A> &a, const T *x, int64_t incx, T beta, T *y,
                                                 int64_t incy) {
  // An empty matrix leaves y as it is, not even scaled by beta.
  if (m < 1 || n < 1) return;
  const bool plain = op == transposition::none;
  // Without transposition y has m elements and x has n, otherwise the other way round.
  const vector_view<T> to = vector_of(plain ? m : n, y, incy);
  scale(plain ? m : n, beta, to);
  // With alpha = 0 neither the matrix nor x is read, so a NaN in them doesn't reach y.
  if (!is_zero(alpha)) add_product(op, m, n, alpha, a, vector_of(plain ? n : m, x, incx), to);
}

} // namespace zelk

using namespace zelk;

// Also instantiates add_product for the pair of types, since products.h only declares it and
// symmetric.cpp calls it. The letter is read by the vectors' type T, so 'C' counts as conjugated
// for a real matrix with complex vectors too.
#define GEMV(name, A, T)                                                                                               \
  template void zelk::add_product(transposition, int64_t, int64_t, T, const columns<const A> &, vector_view<const T>,  \
                                  vector_view<T>);                                                                     \
  void name ZELK_GEMV_ARGS(A, T) {                                                                                     \
    multiply<A, T>(transposition_of<T>(*trans), *m, *n, *anywhere(alpha), full_columns(a, *lda), x, *incx,             \
                   *anywhere(beta), y, *incy);                                                                         \
  }
GEMV(zelk_blas_avx2_xsgemv, float, float)
GEMV(zelk_blas_avx2_xdgemv, double, double)
GEMV(zelk_blas_avx2_xcgemv, zelk_complex_float, zelk_complex_float)
GEMV(zelk_blas_avx2_xzgemv, zelk_complex_double, zelk_complex_double)
GEMV(zelk_blas_avx2_xscgemv, float, zelk_complex_float)
GEMV(zelk_blas_avx2_xdzgemv, double, zelk_complex_double)

#define GEMV_KERNEL(name, T)                                                                                           \
  void name ZELK_GEMV_KERNEL_ARGS(T) {                                                                                 \
    add_product<T>(transposition_of<T>(*trans), *m, *n, *anywhere(alpha), full_columns(a, *lda), {x, *incx},           \
                   {y, *incy}, work);                                                                                  \
  }
GEMV_KERNEL(zelk_blas_avx2_xsgemv_kernel, float)
GEMV_KERNEL(zelk_blas_avx2_xdgemv_kernel, double)
GEMV_KERNEL(zelk_blas_avx2_xcgemv_kernel, zelk_complex_float)
GEMV_KERNEL(zelk_blas_avx2_xzgemv_kernel, zelk_complex_double)

#define GPMV(name, T)                                                                                                  \
  void name ZELK_GPMV_ARGS(T) {                                                                                        \
    multiply<T, T>(transposition_of<T>(*trans), *m, *n, *anywhere(alpha),                                              \
                   packed_columns(is_letter(*uplo, 'U'), ap, *ldp), x, *incx, *anywhere(beta), y, *incy);              \
  }
GPMV(zelk_blas_avx2_xsgpmv, float)
GPMV(zelk_blas_avx2_xdgpmv, double)
GPMV(zelk_blas_avx2_xcgpmv, zelk_complex_float)
GPMV(zelk_blas_avx2_xzgpmv, zelk_complex_double)

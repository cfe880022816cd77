// Products of a symmetric or Hermitian matrix and a vector, from one stored triangle.
#include "blas/level2/products.h"
#include "simd/transpose.h"
#include "zelk_avx2/level2.h"

namespace zelk {

// Adds what the `count` columns have in common with their own rows, row by row. `a` is the diagonal block; v and Sum
// are those of single elements.
template <bool upper, int count, class T, class Sums>
static ZELK_INLINE void add_diagonal_block(const columns<const T> &a, const T *x, Sums &sums) {
  using V = element_register<T>;
#pragma GCC unroll 4
  // Sum k collects x[row] times the element in this row of column k. That is the dot product of a
  // column, although row k of the matrix is wanted. Both agree because of the symmetry, and for
  // complex types after the conjugation in the final total.
  for (int row = 0; row < count; ++row) {
    const V vx = load<V>(x + row);
#pragma GCC unroll 4
    for (int k = 0; k < count; ++k) {
      const bool stored = upper ? row <= k : row >= k;
      // An element of the other triangle is read from its mirror image: with the upper one stored,
      // row 2 of column 0 comes from row 0 of column 2.
      T element = *anywhere(stored ? a[k] + row : a[row] + k);
      if constexpr (is_complex<T>) {
        // The diagonal of a Hermitian matrix is real by definition, so whatever is stored as its
        // imaginary part must not enter the sums.
        if (row == k) element.im = 0; // never read on
        if (!stored) element = conjugate(element);
      }
      sums.of[k].add(vx, to_register(element));
    }
  }
}

// Folds n registers, each to an n-th of its length: that of register k becomes part k of the result.
template <class V, int n, int length = lanes<V>> static ZELK_INLINE V fold_each(const V (&sums)[n]) {
  // Halves the number of registers until one is left, so n must be a power of two. Of 4 registers,
  // 0 is folded with 2 and 1 with 3. The second fold, with half the length, then brings the sums
  // into the order 0, 1, 2, 3.
  if constexpr (n == 1) {
    return sums[0];
  } else {
    V folded[n / 2];
    fold_together<length>(sums, folded);
    return fold_each<V, n / 2, length / 2>(folded);
  }
}

// The sums of all columns in one register, side by side, which is as long as each of theirs.
template <class A, class V, int count> static ZELK_INLINE auto side_by_side(const column_sums<A, V, count> &sums) {
  // `part` points to a member of the sums. Thus the two kinds of complex sums are folded apart
  // from each other, and combined only when the totals are taken.
  const auto folded = [&](auto part) __attribute__((always_inline)) {
    V of[count];
#pragma GCC unroll 8
    for (int k = 0; k < count; ++k) of[k] = sums.of[k].*part;
    return fold_each(of);
  };
  if constexpr (is_complex<A>)
    return complex_sum<V>{folded(&complex_sum<V>::straight), folded(&complex_sum<V>::crossed)};
  else
    return plain_sum<V>{folded(&plain_sum<V>::value)};
}

// Each of them again in the first lanes of a full register.
template <class V, class A, class Sum> static ZELK_INLINE auto one_by_one(const Sum &sums) {
  // The way back from side_by_side, for sums that go on in a sweep with full registers.
  constexpr int count = Sum::width / parts<A>;
  const auto alone = [](auto v, auto &each, auto part) __attribute__((always_inline)) {
    // The other registers are zero. Transposing a, b, c, d above three rows of zeros gives a, 0,
    // 0, 0, then b, 0, 0, 0 and so on. The zeros matter, since all lanes of a column's register
    // are added up later.
    decltype(v) of[count] = {v};
    transpose<parts<A>>(of);
#pragma GCC unroll 4
    for (int k = 0; k < count; ++k) each.of[k].*part = extended<V>(of[k]);
  };
  column_sums<A, V, count> each;
  if constexpr (is_complex<A>) {
    alone(sums.straight, each, &complex_sum<V>::straight);
    alone(sums.crossed, each, &complex_sum<V>::crossed);
  } else {
    alone(sums.value, each, &plain_sum<V>::value);
  }
  return each;
}

// Sweeps over most of the rows, tells how many, and fetches the next columns meanwhile, one after the other: memory
// serves one run of addresses far faster than several at once.
template <update how, int count, class T, class S> static __attribute__((noinline)) int64_t
sweep_and_fetch(int64_t rows, const columns<const T> &a, const T *factors, const T *x, T *y, S &sums) {
  // Rows in one register of the sums.
  constexpr int width = S::width / parts<T>;
  // The share is rounded down to whole registers. With 1000 rows of floats, 4 columns and 8 lanes
  // it is 31 * 8 = 248 rows, so 992 are done here and the caller has to add the other 8.
  const int64_t share = rows / (count * width) * width;
  S sum = sums;
  // The shares follow each other down the rows and carry the sums along. While share k is swept,
  // column k of the next group is fetched.
  for (int k = 0; k < count; ++k) {
    const int64_t i = k * share;
    sum =
        sweep<how, count, S::width, true>(share, a.from(i, 0), factors, contiguous<T>(x + i), y + i, sum, a[count + k]);
  }
  sums = sum;
  return count * share;
}

// As many columns as are added up together. Their sums stand side by side in one register.
template <class T> inline constexpr int group_size = is_complex<T> ? 2 : 4;
// Room for one element of each column in a group: 16 bytes for 4 floats or 2 complex floats, 32
// for 4 doubles or 2 complex doubles.
template <class T> using group_register = elements<T, group_size<T>>;

// The same for a whole group: the block is made whole, and each of its rows serves all sums at once.
template <bool upper, class T, class Sums>
static ZELK_INLINE void add_diagonal_block(const columns<const T> &a, const T *x, Sums &sums) {
  using Q = group_register<T>;
  constexpr int count = group_size<T>;
  Q rows[count];
  if constexpr (is_complex<T>) {
    // Takes the real part alone and sets the imaginary one to zero, as the version for single
    // elements does.
    const auto diagonal = [&](int k) { return element_register<T>{load<real_of<T>>(a[k] + k), 0}; };
    // The one stored element beside the diagonal: row 0 of column 1 in the upper triangle, row 1
    // of column 0 in the lower. Its conjugate stands in for the other.
    const auto beside = load<element_register<T>>(upper ? a[1] : a[0] + 1), mirrored = conjugate<T>(beside);
    rows[0] = join(diagonal(0), upper ? beside : mirrored);
    rows[1] = join(upper ? mirrored : beside, diagonal(1));
  } else {
    using bits = words_of<Q>;
    Q stored[count], turned[count];
#pragma GCC unroll 4
    // The masks keep the loads inside the stored triangle, because in packed storage the rest of
    // these addresses belongs to other columns. Upper column k keeps lanes 0 to k, lower column k
    // lanes k to 3.
    for (int k = 0; k < count; ++k)
      stored[k] = turned[k] = load_masked<Q>(a[k], upper ? lane_mask<T>(k + 1) : ~lane_mask<T>(k));
    transpose(turned);
#pragma GCC unroll 4
    // Lanes left out are zero, so OR joins the two triangles. For the upper one, row 1 is a01,
    // a11, 0, 0 joined with 0, a11, a12, a13. The diagonal is in both with equal bits and stays as
    // it is.
    for (int k = 0; k < count; ++k) rows[k] = Q(bits(stored[k]) | bits(turned[k]));
  }
#pragma GCC unroll 4
  // Row k of the block holds one element for each column, so a single multiplication by x[k]
  // serves all sums.
  for (int k = 0; k < count; ++k) sums.add(broadcast_element<Q>(T(anywhere(x)[k])), rows[k]);
}

// A whole group from column j on, with which row 0 of `a` begins.
template <bool upper, class T> static ZELK_INLINE void add_group(bool far, int64_t m, int64_t j, T alpha,
                                                                 const columns<const T> &a, const T *x, T *y) {
  constexpr int count = group_size<T>;
  using V = reg<real_of<T>>;
  using Q = group_register<T>;
  // For the rows outside the diagonal block, which get these columns times alpha * x. The group's
  // own rows of y get the sums instead, at the very end.
  T factors[count];
  store(factors, rounded_product<T>(load<Q>(x + j), alpha));
  typename column_sums<T, Q, count>::sum all{};
  column_sums<T, V, count> sums{};
  // The sums take the rows from top to bottom in both cases: the lower triangle begins with the
  // diagonal block, the upper one ends with it.
  if constexpr (!upper) {
    add_diagonal_block<upper>(a.from(j, 0), x + j, all);
    sums = one_by_one<V, T>(all);
  }
  int64_t i = upper ? 0 : j + count;
  // The mask works because a group has 2 or 4 columns, a power of two. With 11 rows left, 11 & 3 =
  // 3 of them are `rest` for real types. Complex types have at most one.
  const int64_t end = upper ? j : m, rest = (end - i) & (count - 1);
  if (far) {
    // The call takes its sums by reference and isn't inlined. Handing over a copy lets `sums`
    // itself stay in registers.
    column_sums<T, V, count> most = sums;
    i += sweep_and_fetch<update::sum, count>(end - i, a.from(i, 0), factors, x + i, y + i, most);
    sums = most;
  }
  // Takes what is left up to a multiple of the group size, and returns the sums folded to the
  // length of Q, as side_by_side and the last rows need them.
  const auto folded =
      sweep<update::sum, count, lanes<Q>>(end - rest - i, a.from(i, 0), factors, contiguous<T>(x + i), y + i, sums);
  i = end - rest;
  if (rest < 2) {
    all = side_by_side(folded);
    if (rest) { // a last row has an element for each sum
      all.add(broadcast_element<Q>(T(anywhere(x)[i])),
              from_elements<Q, T>([&](int k) { return load<element_register<T>>(a[k] + i); }));
      // The sums have this row already, so now just y gets it. With no sums to form, x isn't
      // needed and may be null.
      sweep<update::sum, count>(1, a.from(i, 0), factors, contiguous<T>(nullptr), y + i,
                                column_sums<T, element_register<T>, 0>{});
    }
  } else if constexpr (!is_complex<T>) {
    // Two or three rows go on from the folded sums and end with one total per column, which are
    // then put side by side. Complex types can't come here, as their rest is below 2.
    const auto single = sweep<update::sum, count>(rest, a.from(i, 0), factors, contiguous<T>(x + i), y + i, folded);
    all.value = from_elements<Q, T>([&](int k) { return single.of[k].value; });
  }
  if constexpr (upper) add_diagonal_block<upper>(a.from(j, 0), x + j, all);
  // The sweeps left these rows of y out, so they are written once, with the diagonal block and
  // everything beside it. `true` asks for the conjugated total, which turns the products with
  // columns into products with rows.
  store(y + j, add_scaled<T>(load<Q>(y + j), alpha, totals<T, true>(all)));
}

// y := alpha * A * x + y with the columns offset to offset + n - 1 of a matrix of order m.
template <bool upper, class T> static void add_columns_and_rows(int64_t m, int64_t n, int64_t offset, T alpha,
                                                                const columns<const T> &a, const T *x, T *y) {
  if (m < 1) return;
  using V = reg<real_of<T>>;
  // Measured by the full square, even if one triangle is read: 2048 doubles a side make exactly 32
  // MiB and don't count as far, 2049 do.
  const bool far = m * m * int64_t(sizeof(T)) > 32 << 20; // from the caches, columns come in time by themselves
  columns<const T> group = a.from(0, offset);
  // Moves offset and n along, so that afterwards they describe the columns left over: up to 3 real
  // ones or one complex one.
  for (; n >= group_size<T>; n -= group_size<T>, offset += group_size<T>) {
    add_group<upper>(far, m, offset, alpha, group, x, y);
    group = group.from(0, group_size<T>);
  }
  const auto add = [&]<int count>(std::integral_constant<int, count>, int64_t j) {
    T factors[count];
    for (int k = 0; k < count; ++k) factors[k] = rounded_product<T>(anywhere(x)[j + k], alpha);
    const columns<const T> diagonal = a.from(j, j);
    column_sums<T, element_register<T>, count> sums{};
    // The same order as in add_group: rows above, then the diagonal block for the upper triangle,
    // the block and then the rows below for the lower one.
    if constexpr (upper) {
      sums = sweep<update::sum, count>(j, a.from(0, j), factors, contiguous<T>(x), y, column_sums<T, V, count>{});
      add_diagonal_block<upper, count>(diagonal, x + j, sums);
    } else {
      add_diagonal_block<upper, count>(diagonal, x + j, sums);
      column_sums<T, V, count> start;
      // The block's sums are single elements, while the sweep works with full registers, so it
      // must start from widened ones.
      for (int k = 0; k < count; ++k) start.of[k] = extended<V>(sums.of[k]);
      const int64_t below = j + count;
      sums =
          sweep<update::sum, count>(m - below, a.from(below, j), factors, contiguous<T>(x + below), y + below, start);
    }
    for (int k = 0; k < count; ++k) {
      auto &to = anywhere(y)[j + k];
      to = add_scaled<T>(to, alpha, total<T, is_complex<T>>(sums.of[k]));
    }
  };
  if constexpr (is_complex<T>)
    in_groups<1>(offset, offset + n, add);
  else
    in_groups<3, 2, 1>(offset, offset + n, add);
}

// Turns the triangle, known only at run time, into a template argument, so that the loops needn't
// test it.
template <class T> static void add_share(bool upper, int64_t m, int64_t n, int64_t offset, T alpha,
                                         const columns<const T> &a, const T *x, T *y) {
  if (upper)
    add_columns_and_rows<true>(m, n, offset, alpha, a, x, y);
  else
    add_columns_and_rows<false>(m, n, offset, alpha, a, x, y);
}

// Without memory for copies: the triangles on the diagonal through the stack, the rectangle beside each of them twice.
template <class T> static void add_in_blocks(bool upper, int64_t n, T alpha, const columns<const T> &a,
                                             vector_view<const T> x, vector_view<T> y) {
  // The rectangle beside a block stands for its mirror image too, which is conjugated in a
  // Hermitian matrix.
  const transposition mirrored = is_complex<T> ? transposition::conjugated : transposition::transposed;
  T x_block[block_length], y_block[block_length];
  for (int64_t i = 0; i < n; i += block_length) {
    const int64_t count = std::min(n - i, block_length), end = i + count;
    // The stored rectangle lies above the block or below it. With n = 300 and i = 128 that is rows
    // 0 to 127 for the upper triangle and rows 256 to 299 for the lower. At the matrix's edge it
    // has no rows, and add_product returns at once.
    const int64_t outside = upper ? 0 : end, rows = upper ? i : n - end;
    const columns<const T> beside = a.from(outside, i);
    copy_in(count, x.from(i), x_block);
    copy_in<T>(count, y.from(i), y_block);
    // The triangle comes before the rectangle here and after it for the upper case, so that
    // y_block gets its rows from top to bottom.
    if (!upper) add_share(upper, count, count, 0, alpha, a.from(i, i), x_block, y_block);
    // Writes to y itself while y_block holds a copy of part of it. That works because the rows
    // outside the block don't overlap those copied.
    add_product<T, T>(transposition::none, rows, count, alpha, beside, {x_block, 1}, y.from(outside));
    add_product<T, T>(mirrored, rows, count, alpha, beside, x.from(outside), {y_block, 1});
    if (upper) add_share(upper, count, count, 0, alpha, a.from(i, i), x_block, y_block);
    // Has to happen before the next block, whose rectangle may add to these same rows of y.
    copy_out(count, y_block, y.from(i));
  }
}

template <class T> static void multiply(bool upper, int64_t n, T alpha, const columns<const T> &a, const T *x,
                                        int64_t incx, T beta, T *y, int64_t incy) {
  if (n < 1) return;
  const vector_view<T> to = vector_of(n, y, incy);
  // Scaling comes first and on its own, so everything after it just adds, and alpha = 0 can stop
  // without reading the matrix or x.
  scale(n, beta, to);
  if (is_zero(alpha)) return;
  const vector_view<const T> from = vector_of(n, x, incx);
  {
    // The rooms live in a scope of their own, so they are gone before the blocks below take their
    // stack.
    contiguous_room<const T> x_room(n, from);
    contiguous_room<T> y_room(n, to);
    // Both are needed: fill copies to `data` without a test, so it must not run with a null one.
    if (x_room.data && y_room.data) {
      x_room.fill(n, from);
      y_room.fill(n, to);
      add_share(upper, n, n, 0, alpha, a, x_room.data, y_room.data);
      y_room.put_back(n, to);
      return;
    }
  }
  add_in_blocks(upper, n, alpha, a, from, to);
}

// ---- two products in one pass ----

// y1 := alpha * A * x1 + y1, y2 := alpha * op(A) * x2 + y2, all contiguous.
template <class T>
static void add_both(int64_t m, int64_t n, T alpha, const columns<const T> &a, const T *x1, const T *x2, T *y1, T *y2) {
  // Each column is read once for both products: times its factor it goes to y1, and its dot
  // product with x2 goes to y2. So x1 and y2 have n elements, x2 and y1 have m. For complex types
  // the total is conjugated, which makes op the conjugate transpose.
  const auto add = [&]<int count>(std::integral_constant<int, count>, int64_t j) {
    T factors[count];
    for (int k = 0; k < count; ++k) factors[k] = rounded_product<T>(anywhere(x1)[j + k], alpha);
    const auto sums = sweep<update::fused, count>(m, a.from(0, j), factors, contiguous<T>(x2), y1,
                                                  column_sums<T, reg<real_of<T>>, count>{});
    for (int k = 0; k < count; ++k) {
      auto &to = anywhere(y2)[j + k];
      to = add_scaled<T>(to, alpha, total<T, is_complex<T>>(sums.of[k]));
    }
  };
  if constexpr (is_complex<T>)
    in_groups<2, 1>(0, n, add);
  else
    in_groups<4, 3, 2, 1>(0, n, add);
}

template <class T> static void multiply_both(int64_t m, int64_t n, T alpha, const columns<const T> &a,
                                             vector_view<const T> x1, vector_view<const T> x2, T beta,
                                             vector_view<T> y1, vector_view<T> y2) {
  // Both results are scaled by the same beta, even if alpha = 0 ends the work right after.
  scale(m, beta, y1);
  scale(n, beta, y2);
  if (is_zero(alpha)) return;
  {
    contiguous_room<const T> x1_room(n, x1), x2_room(m, x2);
    contiguous_room<T> y1_room(m, y1), y2_room(n, y2);
    // If one of the four has no room, none is used, and the whole product goes through the stack.
    // Nothing has been added to y1 or y2 by then.
    if (x1_room.data && x2_room.data && y1_room.data && y2_room.data) {
      x1_room.fill(n, x1);
      x2_room.fill(m, x2);
      y1_room.fill(m, y1);
      y2_room.fill(n, y2);
      add_both(m, n, alpha, a, x1_room.data, x2_room.data, y1_room.data, y2_room.data);
      y1_room.put_back(m, y1);
      y2_room.put_back(n, y2);
      return;
    }
  }
  T x1_block[block_length], x2_block[block_length], y1_block[block_length], y2_block[block_length];
  // Tiles of at most 128 by 128: 200 rows and 300 columns make 2 * 3 = 6 of them. y2_block stays
  // for all tiles of a column block and collects their sums, so it is written back after the inner
  // loop. y1 is copied in and out for every tile, since each column block adds to all its rows
  // again.
  for (int64_t j = 0; j < n; j += block_length) {
    const int64_t width = std::min(n - j, block_length);
    copy_in(width, x1.from(j), x1_block);
    copy_in<T>(width, y2.from(j), y2_block);
    for (int64_t i = 0; i < m; i += block_length) {
      const int64_t rows = std::min(m - i, block_length);
      copy_in(rows, x2.from(i), x2_block);
      copy_in<T>(rows, y1.from(i), y1_block);
      add_both(rows, width, alpha, a.from(i, j), x1_block, x2_block, y1_block, y2_block);
      copy_out(rows, y1_block, y1.from(i));
    }
    copy_out(width, y2_block, y2.from(j));
  }
}

} // namespace zelk

using namespace zelk;

// Makes four functions for a type: the whole operation for full and for packed storage, and a
// kernel for each. The kernels add just the columns from `offset` on, without beta, and take x and
// y as contiguous. A share also writes to rows of y outside its own columns, so shares that run at
// the same time need a y each.
#define SYMV(full, packed, T)                                                                                          \
  void full ZELK_SYMV_ARGS(T) {                                                                                        \
    multiply<T>(is_letter(*uplo, 'U'), *n, *anywhere(alpha), full_columns(a, *lda), x, *incx, *anywhere(beta), y,      \
                *incy);                                                                                                \
  }                                                                                                                    \
  void packed ZELK_SPMV_ARGS(T) {                                                                                      \
    const bool upper = is_letter(*uplo, 'U');                                                                          \
    multiply<T>(upper, *n, *anywhere(alpha), packed_columns(upper, ap, upper ? 0 : *n), x, *incx, *anywhere(beta), y,  \
                *incy);                                                                                                \
  }                                                                                                                    \
  void full##_kernel ZELK_SYMV_KERNEL_ARGS(T) {                                                                        \
    add_share<T>(is_letter(*uplo, 'U'), *m, *n, *offset, *anywhere(alpha), full_columns(a, *lda), x, y);               \
  }                                                                                                                    \
  void packed##_kernel ZELK_SYMV_KERNEL_ARGS(T) {                                                                      \
    const bool upper = is_letter(*uplo, 'U');                                                                          \
    add_share<T>(upper, *m, *n, *offset, *anywhere(alpha), packed_columns(upper, a, *lda), x, y);                      \
  }
// The real types are symmetric and the complex ones Hermitian, which follows from is_complex<T> in
// the code above, not from an argument.
SYMV(zelk_blas_avx2_xssymv, zelk_blas_avx2_xsspmv, float)
SYMV(zelk_blas_avx2_xdsymv, zelk_blas_avx2_xdspmv, double)
SYMV(zelk_blas_avx2_xchemv, zelk_blas_avx2_xchpmv, zelk_complex_float)
SYMV(zelk_blas_avx2_xzhemv, zelk_blas_avx2_xzhpmv, zelk_complex_double)

#define GEM2V(name, T)                                                                                                 \
  void name ZELK_GEM2V_ARGS(T) {                                                                                       \
    if (*m < 1 || *n < 1) return;                                                                                      \
    multiply_both<T>(*m, *n, *anywhere(alpha), full_columns(a, *lda), vector_of(*n, x1, *incx1),                       \
                     vector_of(*m, x2, *incx2), *anywhere(beta), vector_of(*m, y1, *incy1),                            \
                     vector_of(*n, y2, *incy2));                                                                       \
  }
GEM2V(zelk_blas_avx2_xsgem2vu, float)
GEM2V(zelk_blas_avx2_xdgem2vu, double)
GEM2V(zelk_blas_avx2_xcgem2vc, zelk_complex_float)
GEM2V(zelk_blas_avx2_xzgem2vc, zelk_complex_double)

// Products of a triangle of a block matrix with a vector, by elements or by whole blocks, and of its diagonal blocks.
#include "rounding/scaling.h"
#include "sparse/blocks/small_complex.h"
#include "sparse/blocks/small_real.h"
#include "zelk_avx2/sparse_blocks.h"

namespace zelk::ZELK_WIDTH {

// Computes y := beta·y + alpha·A·x for the lower triangle, the upper triangle or the diagonal
// blocks of a block matrix. The kernels at the end turn a matrix description into a job, and
// multiply passes it on by block size. Sizes 2 and 3 gather the sums of a block row in local
// variables and apply alpha and beta once, when the row is done. Other sizes scale y by beta first
// and then add block after block with alpha inside each product, so that scaling has to come
// before the first block. Either way a block row writes to its own part of y alone.
enum class selection { lower, upper, diagonal };

// What one call works on. Positions in x follow from the block column and those in y from the
// block row, both times the block size.
template <class T> struct selected_job {
  block_matrix<T> a;
  selection selected;
  bool cuts; // the diagonal blocks, so that only the triangle's elements count
  T alpha, beta;
  const T *x;
  T *y;

  // The diagonal block belongs to each of the three selections. In row 2 a lower triangle takes
  // columns 0 to 2, an upper one column 2 and those behind it. Whether a diagonal block counts in
  // full is decided later, by cuts.
  bool has(int64_t row, int64_t column) const {
    if (selected == selection::diagonal) return column == row;
    return selected == selection::lower ? column <= row : column >= row;
  }
};

// ---- blocks of size 2 and 3: a row's sums, then alpha ----

// The products with columns `begin` to end - 1 of a row.
template <int begin, int end, class T> ZELK_INLINE T add_columns(T sum, const T *row, const T *x) {
  if constexpr (is_complex<T>) {
    constexpr part_orders order{subtraction::first, addition::in_turn};
    return add_row<order, false, end - begin>(sum, row + begin, x + begin);
  } else {
    // The products join in ascending columns, one rounding each: begin = 1 and end = 3 add column
    // 1, then column 2.
    for (int c = begin; c < end; ++c) sum = fma(row[c], x[c], sum);
    return sum;
  }
}

// y := beta·y + alpha·s. Complex elements have an order of their own for either size.
template <int n, class T> ZELK_INLINE void finish(T alpha, T s, T beta, T *y) {
  if constexpr (!is_complex<T>) {
    // With beta zero the complex branch below does not read y, so a NaN or infinity left there
    // does not get into the result.
    put_sum<scaling_order::alpha_s_y>(alpha, s, beta, y);
  } else if (is_zero(beta)) {
    store_element(y, times(alpha, s));
  } else {
    const T old = load_element(y);
    // Both sizes compute the same value and differ only in the order of rounding. With s = 3 + i,
    // alpha = 1 + i, old = 1 + i and beta = 2, the real part for size 2 runs 0, -1, 2, 4: beta·old
    // ends it. For size 3 the product of s.re and alpha.re comes last.
    if constexpr (n == 2)
      store_element(y, T{fma(old.re, beta.re, fma(s.re, alpha.re, fma(-s.im, alpha.im, -(old.im * beta.im)))),
                         fma(old.im, beta.re, fma(old.re, beta.im, fma(s.re, alpha.im, s.im * alpha.re)))});
    else
      store_element(y, T{fma(s.re, alpha.re, fma(old.re, beta.re, fma(-old.im, beta.im, -(s.im * alpha.im)))),
                         fma(s.im, alpha.re, fma(s.re, alpha.im, fma(old.im, beta.re, old.re * beta.im)))});
  }
}

// The range counts block rows. The layout is a template parameter, so the offsets within a block
// are constants.
template <int n, bool column_major, class T>
static void multiply_small(const selected_job<T> &job, int64_t begin, int64_t end) {
  const block_matrix<T> &a = job.a;
  for (int64_t i = begin; i < end; ++i) {
    // The sums start at zero, so a row without a selected block still ends as beta·y.
    small_vector<n, T> sums{};
    for (int64_t p = a.begin(i), last = a.end(i); p < last; ++p) {
      const int64_t column = a.column(p);
      // Blocks are tested one by one, so their columns need not be sorted, and a column that
      // occurs twice is added twice.
      if (!job.has(i, column)) continue;
      const auto x = small_vector<n, T>::from(job.x + column * n);
      const T *const block = a.values + p * n * n;
      small_vector<n, T> rows[n];
      unrolled<n>([&]<int r>() __attribute__((always_inline)) {
        unrolled<n>([&]<int c>() __attribute__((always_inline)) {
          // Both layouts end up in rows here. For n = 3, the element in row 0 and column 1 comes
          // from offset 3 if columns are stored together, and from offset 1 otherwise.
          rows[r][c] = load_element(block + (column_major ? c * n + r : r * n + c));
        });
      });
      // Only the diagonal block of a triangle by elements is cut. In its row 1 of 3 a lower
      // triangle then takes columns 0 and 1, an upper one columns 1 and 2. Elements on the other
      // side may hold anything, as they never reach a sum.
      const bool whole = column != i || !job.cuts;
      unrolled<n>([&]<int r>() __attribute__((always_inline)) {
        if (whole)
          sums[r] = add_columns<0, n>(sums[r], rows[r].data(), x.data());
        else if (job.selected == selection::lower)
          sums[r] = add_columns<0, r + 1>(sums[r], rows[r].data(), x.data());
        else
          sums[r] = add_columns<r, n>(sums[r], rows[r].data(), x.data());
      });
    }
    unrolled<n>([&]<int r>()
                    __attribute__((always_inline)) { finish<n>(job.alpha, sums[r], job.beta, job.y + i * n + r); });
  }
}

// ---- other sizes: every block onto y, which has met beta before ----

// Adds a·x·alpha. Real types scale x, complex ones the element of the block.
template <class T> struct scaling_step {
  T alpha;

  // The unnamed parameter lets callers write add<T, rounded> as they do for plain_step. Real types
  // ignore rounded: they always fuse the product with the sum.
  template <class, bool rounded, class V> ZELK_INLINE V add(V sum, V a, V x) const {
    const V by = broadcast_element<V>(alpha);
    if constexpr (is_complex<T>)
      return plain_step::add<T, rounded>(sum, times<T>(by, a), x);
    else
      return fma(a, by * x, sum);
  }
};

// Complex blocks of size 4 sum the products of imaginary parts apart, those of column 1 first.
template <class T> static void add_four(const T *block, bool column_major, T alpha, const T *x, T *y) {
  using V = reg<real_of<T>>;
  // The number of complex elements in 32 bytes: four in single precision, which makes one pass,
  // and two in double precision, which makes two.
  constexpr int w = 32 / sizeof(T);
  for (int i = 0; i < 4; i += w) {
    V columns[4], xs[4];
    for (int k = 0; k < 4; k += w) {
      const tile<T, w> t = column_major ? load_along<w>(block + k * 4 + i, 4 * sizeof(T))
                                        : load_across(block + i * 4 + k, 4 * sizeof(T));
      // From here on columns[c] holds the elements of column c in rows i to i + w - 1, whichever
      // way the block is stored.
      for (int j = 0; j < w; ++j) columns[k + j] = t.row[j];
    }
    const V old = load<V>(y + i);
    // Two sums start from the old y. The first collects products with the real parts of x and
    // gives the real parts of the result, the second collects full products and gives the
    // imaginary parts.
    V real = old, both = old;
    for (int k = 0; k < 4; ++k) {
      columns[k] = times<T>(broadcast_element<V>(alpha), columns[k]);
      xs[k] = broadcast_from<V>(x + k);
      real = fma(columns[k], real_parts(xs[k]), real);
      both = plain_step::add<T, false>(both, columns[k], xs[k]);
    }
    V apart = swap_pairs(columns[1]) * imaginary_parts(xs[1]);
    for (const int k : {0, 2, 3}) apart = fma(swap_pairs(columns[k]), imaginary_parts(xs[k]), apart);
    // For an element 1 + 2i and x = 3 + 4i on a zero y, the real lane is 3 - 8 = -5. Its neighbour
    // in the first operand is of no use, which is why the imaginary part comes from the other sum.
    store(y + i, combine_parts(real - apart, both));
  }
}

template <class T> static void add_whole(const selected_job<T> &job, const T *block, const T *x, T *y) {
  const int64_t size = job.a.size;
  const bool column_major = job.a.column_major;
  const scaling_step<T> step{job.alpha};
  if constexpr (is_complex<T>) {
    if (size == 4) return add_four(block, column_major, job.alpha, x, y);
    if (size == 5 && !column_major) { // the last row rounds its products with x
      using E = element_register<T>;
      // The first four of five rows go together. The last one starts at element 4 · 5 = 20, and
      // its stored sum depends on no other row.
      add_rectangle(block, 5, false, 4, 5, x, y, step);
      E sum = load<E>(y + 4);
      for (int c = 0; c < 5; ++c) sum = step.template add<T, true>(sum, load<E>(block + 20 + c), load<E>(x + c));
      return store(y + 4, sum);
    }
  }
  add_rectangle(block, size, column_major, size, size, x, y, step);
}

// Rows go together, as many as a register has elements. The columns in which only some of them count go one by one.
template <class T> static void add_triangle(const selected_job<T> &job, const T *block, const T *x, T *y) {
  using E = element_register<T>;
  constexpr int64_t w = 32 / sizeof(T);
  const int64_t size = job.a.size;
  const bool column_major = job.a.column_major, lower = job.selected == selection::lower;
  const scaling_step<T> step{job.alpha};
  const auto at = [=](int64_t r, int64_t c) { return block + (column_major ? c * size + r : r * size + c); };
  for (int64_t i = 0; i < size; i += w) {
    const int64_t end = std::min(size, i + w);
    // The columns before i count in full for these rows. With size 6 and w = 4, the second pass
    // adds a rectangle of 2 rows and 4 columns; then row 4 takes column 4, and row 5 takes columns
    // 4 and 5.
    if (lower) add_rectangle(at(i, 0), size, column_major, end - i, i, x, y + i, step);
    for (int64_t r = i; r < end; ++r) {
      E sum = load<E>(y + r);
      for (int64_t c = lower ? i : r; c < (lower ? r + 1 : end); ++c)
        sum = step.template add<T, false>(sum, load<E>(at(r, c)), load<E>(x + c));
      store(y + r, sum);
    }
    // An upper triangle goes the other way round: first the ragged columns r to end - 1, then the
    // full ones from end on. The last rows have none of these.
    if (!lower && end < size) add_rectangle(at(i, end), size, column_major, end - i, size - end, x + end, y + i, step);
  }
}

template <class T> static void multiply_large(const selected_job<T> &job, int64_t begin, int64_t end) {
  const block_matrix<T> &a = job.a;
  for (int64_t i = begin; i < end; ++i) {
    T *const y = job.y + i * a.size;
    // This must happen once for each row and before its blocks, which add to y in place. Rows
    // without blocks are scaled too.
    scale_all(a.size, job.beta, y);
    for (int64_t p = a.begin(i), last = a.end(i); p < last; ++p) {
      const int64_t column = a.column(p);
      if (!job.has(i, column)) continue;
      if (column == i && job.cuts)
        add_triangle(job, a.block(p), job.x + column * a.size, y);
      else
        add_whole(job, a.block(p), job.x + column * a.size, y);
    }
  }
}

// The small sizes have the layout compiled in; multiply_large reads it from the matrix instead.
template <bool column_major, class T> static void multiply(const selected_job<T> &job, int64_t begin, int64_t end) {
  if (job.a.size == 2) return multiply_small<2, column_major>(job, begin, end);
  if (job.a.size == 3) return multiply_small<3, column_major>(job, begin, end);
  multiply_large(job, begin, end);
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// Kernels by elements take triangular matrices alone, those by blocks also block-diagonal ones;
// for other types they return with y untouched. A fill other than sparse_lower counts as upper. As
// by_elements becomes cuts, a diagonal selection never cuts its blocks, and add_triangle meets
// only lower and upper.
#define KERNEL(letter, T, name, column_major, by_elements)                                                             \
  void ZELK_SPARSE(letter##_##name##_n_mv_ker) ZELK_SPARSE_MV_SELECTED_BLOCKS(index_t, , T) {                          \
    const bool diagonal = !by_elements && descr.type == sparse_block_diagonal;                                         \
    if (descr.type != (by_elements ? sparse_triangular : sparse_block_triangular) && !diagonal) return;                \
    const selection selected = diagonal                     ? selection::diagonal                                      \
                               : descr.fill == sparse_lower ? selection::lower                                         \
                                                            : selection::upper;                                        \
    const auto a = stored_blocks(values, col_indx, rows_start, rows_start + 1, base, size, column_major);              \
    multiply<column_major, T>({a, selected, by_elements, alpha, beta, x, y}, start, end);                              \
  }
#define KERNELS(letter, T)                                                                                             \
  KERNEL(letter, T, bsr0nt, false, true)                                                                               \
  KERNEL(letter, T, bsr1nt, true, true)                                                                                \
  KERNEL(letter, T, bsr0nblt, false, false)                                                                            \
  KERNEL(letter, T, bsr1nblt, true, false)
KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)

// Products of block matrices with a vector for complex blocks of size 2 and 3.
#include "sparse/blocks/small_complex_diagonal.h"
#include "sparse/blocks/small_rows.h"

namespace zelk::ZELK_WIDTH {

// Multiplies complex block matrices of block size 2 or 3 with a vector, in one of three forms that
// the job names. Gathering sums up a row and then writes its own elements, and is the one form
// that applies alpha and beta here. Scattering adds a row's x, times its blocks, to the elements
// of y that belong to their columns, and mirroring does both with each block off the diagonal.
// Gathering takes four rows side by side as far as their runs of plain blocks allow, and carries
// their state in open_row until each row is finished alone. The diagonal block goes a way of its
// own wherever only a triangle of it counts.
template <int n, class T>
static ZELK_INLINE small_block<n, T> load_block(const block_matrix<T> &a, int64_t position, bool turned) {
  const T *const from = a.block(position);
  // The block is transposed if just one of the two holds. For n = 3 and k = 1, row 0 and column 1
  // are then read from offset 3 instead of 1. A turned block stored by columns is read straight
  // through, which gives its transpose.
  const bool by_columns = turned != a.column_major;
  small_block<n, T> block;
  unrolled<n * n>([&]<int k>() __attribute__((always_inline)) {
    block[k / n][k % n] = load_element(from + (by_columns ? k % n * n + k / n : k));
  });
  return block;
}

// ---- rows that finish their own elements ----

// y := alpha·sum + beta·y. Single precision rounds the first two elements of a triangle with ones in a way of its own.
template <int n, class T>
static ZELK_INLINE void finish_row(const block_mv_job<T> &job, const small_vector<n, T> &sum, T *y) {
  const bool apart = single_complex<T> && n == 3 && job.diagonal == diagonal_block::triangle_with_ones;
  const T alpha = job.alpha, beta = job.beta;
  unrolled<n>([&]<int r>() __attribute__((always_inline)) {
    const T s{sum[r].re, sum[r].im};
    // This return leaves the function for one element only; the loop over r goes on.
    if (r == 2 || !apart) return put_sum<scaling_order::alpha_s_y>(alpha, s, beta, y + r);
    T fresh = rounded_product(s, alpha);
    // With beta zero y is not read. Otherwise the real part is built anew from two sums, one of
    // products of real parts and one of products of imaginary parts, while the imaginary part goes
    // on from the rounded product.
    if (!is_zero(beta)) {
      const T old = load<T>(y + r);
      fresh = {fma(old.re, beta.re, alpha.re * s.re) + fma(-old.im, beta.im, -(alpha.im * s.im)),
               fma(beta.re, old.im, fma(beta.im, old.re, fresh.im))};
    }
    store(y + r, fresh);
  });
}

// Matrices that are used whole sum every other block apart.
template <int n, class T> static bool alternates(const block_mv_job<T> &job) {
  // Among matrices used whole and without ones, only double precision of size 2 with wide indices
  // has a single sum. begin_row adds nothing ahead for rows that alternate, so pairs count from
  // the first block of the row.
  return job.me.side == mv_side::whole && !job.me.unit && (n == 3 || single_complex<T> || !wide_index);
}

// The columns of a row whose blocks count as they are stored: from the first on, all but one.
struct column_range {
  int64_t first;
  uint64_t length;
  int64_t except;
  // One unsigned comparison checks both bounds. With first = 3, column 2 gives -1, which wraps to
  // the largest number and fails.
  ZELK_INLINE bool has(int64_t column) const { return uint64_t(column - first) < length && column != except; }
};
template <class T> static ZELK_INLINE column_range plain_columns(const block_mv_job<T> &job, int64_t i) {
  const mv_side side = job.me.side;
  // For row 3 of a lower triangle with a diagonal block of its own kind, this is first 0, length 4
  // and except 3, hence columns 0 to 2. The -1 excludes nothing, as no column is negative.
  return {side == mv_side::upper ? i : 0, side == mv_side::lower ? uint64_t(i) + 1 : INT64_MAX,
          job.diagonal == diagonal_block::whole ? -1 : i};
}

// A row on its way.
template <int n, class T> struct open_row {
  int64_t i, at, run, end; // the blocks that are left, and how many plain ones come first
  // True as long as a diagonal of ones has not met its block. If it stays true to the end of the
  // row, x itself has to be added.
  bool lacks_ones;
  // Rows that alternate put every second block into other, which joins sum after the last whole
  // pair.
  small_vector<n, T> sum, other;
};

// Adds the blocks of a row up to `end`.
template <int n, class T> static void add_blocks(const block_mv_job<T> &job, int64_t end, open_row<n, T> &row) {
  const bool triangle = job.has_triangles(), lower = job.me.side == mv_side::lower;
  const column_range plain = plain_columns(job, row.i);
  const auto add = [&](small_vector<n, T> & sum, int64_t p) __attribute__((always_inline)) {
    const int64_t column = job.a.column(p);
    if (plain.has(column)) {
      const T *const block = job.a.block(p);
      const auto x = small_vector<n, T>::from(job.x + column * n);
      // gather_rows chooses the kind of product by the same condition. The two must agree, or a
      // block would be rounded differently depending on whether its row went alone or with others.
      if (n == 3 && triangle)
        add_product<product_kind::plain>(sum, block, job.a.column_major, x);
      else
        add_product<product_kind::running>(sum, block, job.a.column_major, x);
    } else if (column == row.i && triangle) {
      const diagonal_rows rows{lower, !lower, job.me.unit, true};
      const auto x = small_vector<n, T>::from(job.x + column * n);
      sum = add_diagonal<false, n>(rows, sum, load_block<n>(job.a, p, false), x);
      // The rows handed to add_diagonal say that the diagonal holds ones, so they are accounted
      // for and must not be added again.
      row.lacks_ones = false;
    }
  };
  small_vector<n, T> sum = row.sum, other = row.other;
  int64_t p = row.at;
  if (alternates<n>(job)) {
    for (; p + 1 < end; p += 2) add(sum, p), add(other, p + 1);
    // Five blocks go 0 and 2 to sum, 1 and 3 to other; then the two join and block 4 follows.
    // row.other is not cleared, so a row that alternates may come through here only once.
    sum.add(other);
  }
  for (; p < end; ++p) add(sum, p);
  row.sum = sum, row.at = end;
}

// Prepares a row so that row.at stands at a run of plain blocks. Blocks before it, such as the
// diagonal block of an upper triangle, are added right away. If row 2 of an upper triangle has
// columns 0, 2, 3 and 5, then 0 is passed over, 2 is added as a triangle, and the run is 2 blocks
// long.
template <int n, class T>
static ZELK_INLINE void begin_row(const block_mv_job<T> &job, int64_t i, open_row<n, T> &row) {
  row.i = i, row.at = job.a.begin(i), row.end = job.a.end(i), row.lacks_ones = job.me.unit;
  unrolled<n>([&]<int r>() __attribute__((always_inline)) { row.sum[r] = row.other[r] = {}; });
  // A matrix used whole and without ones has plain blocks only, so its run is the row and no
  // column is looked at.
  int64_t run_end = row.end;
  if (job.me.side != mv_side::whole || job.me.unit) {
    const column_range plain = plain_columns(job, i);
    int64_t first = row.at;
    while (first < row.end && !plain.has(job.a.column(first))) ++first;
    if (first > row.at) add_blocks(job, first, row);
    for (run_end = first; run_end < row.end && plain.has(job.a.column(run_end));) ++run_end;
  }
  // add_blocks may have moved row.at, so the run is counted from there. A row that ends before it
  // begins gets 0.
  row.run = std::max<int64_t>(run_end - row.at, 0);
}

// Adds the next `count` blocks of four rows side by side, all of them plain. With `alike` none are left of their runs.
template <product_kind kind, int n, class T>
static void add_side_by_side(const block_mv_job<T> &job, int64_t count, bool alike, open_row<n, T> *rows) {
  const T *blocks[] = {job.a.block(rows[0].at), job.a.block(rows[1].at), job.a.block(rows[2].at),
                       job.a.block(rows[3].at)};
  const int64_t at[] = {rows[0].at, rows[1].at, rows[2].at, rows[3].at};
  // The next four rows, or a page: hardware stops at its end.
  const int64_t distance = std::max<int64_t>(4096, (at[3] + count - at[0]) * n * n * sizeof(T));
  small_vector<n, four<T>> sum, other{};
  unrolled<n>([&]<int r>() __attribute__((always_inline)) {
    // Lanes stand for rows: sum[r] holds element r of four block rows.
    sum[r] = join_four(rows[0].sum[r], rows[1].sum[r], rows[2].sum[r], rows[3].sum[r]);
  });
  const auto add = [&](small_vector<n, four<T>> & sum, int64_t k) __attribute__((always_inline)) {
    const T *xs[4];
    // The rows have their blocks in different columns, so each lane fetches x from a place of its
    // own.
    unrolled<4>([&]<int l>() __attribute__((always_inline)) { xs[l] = job.x + job.a.column(at[l] + k) * n; });
    small_vector<n, four<T>> x;
    unrolled<n>([&]<int c>() __attribute__((always_inline)) { x[c] = load_four(xs, c); });
    add_product<kind>(sum, &blocks[0], job.a.column_major, x);
    unrolled<4>([&]<int l>() __attribute__((always_inline)) {
      prefetch_behind(blocks[l], n * n, distance);
      blocks[l] += n * n;
    });
  };
  int64_t k = 0;
  if (alternates<n>(job)) {
    for (; k + 1 < count; k += 2) add(sum, k), add(other, k + 1);
    // Rows that go on apart get other back unjoined, since more pairs may follow; add_blocks joins
    // it for them.
    if (alike) sum.add(other);
  }
  for (; k < count; ++k) add(sum, k);
  unrolled<4>([&]<int l>() __attribute__((always_inline)) {
    unrolled<n>([&]<int r>() __attribute__((always_inline)) {
      rows[l].sum[r] = {sum[r].re[l], sum[r].im[l]};
      rows[l].other[r] = {other[r].re[l], other[r].im[l]};
    });
    rows[l].at += count;
  });
}

// Goes through the rows in groups of four. A last group of fewer rows skips the common part and is
// added row by row.
template <int n, class T> static void gather_rows(block_mv_job<T> job) {
  for (int64_t first = job.begin; first < job.end; first += 4) {
    const int count = std::min<int64_t>(4, job.end - first);
    open_row<n, T> rows[4];
    int64_t shortest = INT64_MAX, longest = 0;
    for (int l = 0; l < count; ++l) {
      begin_row(job, first + l, rows[l]);
      shortest = std::min(shortest, rows[l].run), longest = std::max(longest, rows[l].run);
    }
    // Where rows go on apart, whole pairs lie behind them.
    const bool in_pairs = alternates<n>(job), alike = count == 4 && shortest == longest;
    // With runs of 5, 7, 7 and 9 blocks, four are taken together. A fifth would go to sum, and the
    // one behind it, which belongs to other, would then go to sum as well.
    if (in_pairs && !alike) shortest &= ~1;
    if (count == 4 && shortest > 0) {
      if (n == 3 && job.has_triangles())
        add_side_by_side<product_kind::plain>(job, shortest, alike, rows);
      else
        add_side_by_side<product_kind::running>(job, shortest, alike, rows);
    }
    for (int l = 0; l < count; ++l) {
      open_row<n, T> &row = rows[l];
      // A row without any blocks left still has to pass here if its other was not joined yet.
      if (row.at < row.end || (in_pairs && !alike)) add_blocks(job, row.end, row);
      if (row.lacks_ones) row.sum.add(small_vector<n, T>::from(job.x + row.i * n));
      finish_row<n>(job, row.sum, job.y + row.i * n);
    }
  }
}

// ---- rows that add to the elements of their blocks' columns ----

// Block p, a plain one, and up to three behind it, whose columns ascend: no two of them add to the same elements. They
// lie side by side. Returns their number.
template <product_kind kind, int n, class T>
static ZELK_INLINE int spread_blocks(const block_mv_job<T> &job, const column_range &plain, int64_t p, int64_t end,
                                     const small_vector<n, T> &x) {
  int64_t columns[4];
  // Behind the end of the row the last column is repeated. It does not exceed the one before, so
  // the count stops there and no index beyond the row is read.
  unrolled<4>([&]<int l>() __attribute__((always_inline)) { columns[l] = job.a.column(std::min(p + l, end - 1)); });
  const auto follows = [&](int l) __attribute__((always_inline)) {
    return columns[l] > columns[l - 1] && plain.has(columns[l]);
  };
  // Columns 4, 7, 7 and 9 give 2. The third block would add to the same elements as the second,
  // and side by side one of the two additions would be lost.
  const int count = !follows(1) ? 1 : !follows(2) ? 2 : !follows(3) ? 3 : 4;
  if (count == 1) {
    add_product<kind>(job.y + columns[0] * n, job.a.block(p), !job.a.column_major, x);
    return 1;
  }
  // Lanes without a block of their own read block p once more and add to this array, which is then
  // dropped.
  T nowhere[n] = {};
  prefetch_behind(job.a.block(p), 4 * n * n);
  const T *blocks[4];
  T *to[4];
  unrolled<4>([&]<int l>() __attribute__((always_inline)) {
    blocks[l] = job.a.block(l < count ? p + l : p);
    to[l] = l < count ? job.y + columns[l] * n : nowhere;
  });
  small_vector<n, four<T>> xs;
  unrolled<n>([&]<int r>() __attribute__((always_inline)) { xs[r] = join_four(x[r], x[r], x[r], x[r]); });
  add_product<kind>(&to[0], &blocks[0], !job.a.column_major, xs);
  return count;
}

// A row adds to y at the columns of its blocks, so two ranges of rows can reach the same elements
// and must not write to one y at the same time.
template <product_kind kind, int n, class T> static void scatter_rows(block_mv_job<T> job) {
  constexpr bool conjugates = kind != product_kind::plain;
  const bool lower = job.me.side == mv_side::lower;
  // The blocks act as their transposes, which turns a lower triangle into an upper one; hence the
  // sides are swapped.
  const diagonal_rows rows{!lower, lower, job.me.unit, conjugates || job.a.column_major};
  using vector = small_vector<n, T>;
  job.a.size = n; // the compiler knows it now
  for (int64_t i = job.begin; i < job.end; ++i) {
    T *const own_y = job.y + i * n;
    const auto x = vector::from(job.x + i * n);
    const column_range plain = plain_columns(job, i);
    const int64_t end = job.a.end(i);
    // The first callback leaves p on the last block it has taken, not behind it: four blocks move
    // it by 3. The last one adds x alone, which is what a diagonal of ones contributes.
    walk_row(
        job, i,
        [&](int64_t, int64_t & p)
            __attribute__((always_inline)) { p += spread_blocks<kind, n>(job, plain, p, end, x) - 1; },
        [&](int64_t p) __attribute__((always_inline)) {
          const auto block = load_block<n>(job.a, p, true);
          add_diagonal<conjugates, n>(rows, vector::from(own_y), block, x).put(own_y);
        },
        [&]() __attribute__((always_inline)) {
          vector y = vector::from(own_y);
          y.add(x);
          y.put(own_y);
        });
  }
}

// ---- rows of which each block counts twice ----

// A diagonal block, of which one triangle counts for both.
template <int n, class T> static ZELK_INLINE small_vector<n, T>
add_mirrored(const mv_case &me, small_vector<n, T> y, small_block<n, T> d, const small_vector<n, T> &x) {
  bool lower = me.side == mv_side::lower;
  // If both halves are conjugated or neither is, the mirror image is a plain copy: for a lower
  // triangle d[0][1] becomes d[1][0]. Then the full block is multiplied. d is a copy, so the
  // matrix keeps its values.
  if (me.conj_own == me.conj_spread) {
    for (int r = 1; r < n; ++r) {
      for (int c = 0; c < r; ++c) (lower ? d[c][r] : d[r][c]) = lower ? d[r][c] : d[c][r];
    }
    const diagonal_rows all{true, true, me.unit, false};
    return me.conj_own ? add_diagonal<true, n>(all, y, d, x) : add_diagonal<false, n>(all, y, d, x);
  }
  // The transpose of a Hermitian matrix is one, too, with the other triangle stored.
  if (me.conj_own) d = transposed<n>(d), lower = !lower;
  if (me.unit) return lower ? add_lower_hermitian_with_ones<n>(y, d, x) : add_upper_hermitian_with_ones<n>(y, d, x);
  return lower ? add_lower_hermitian<n>(y, d, x) : add_upper_hermitian<n>(y, d, x);
}

template <product_kind own_kind, product_kind spread_kind, int n, class T>
static void mirror_rows(block_mv_job<T> job) {
  using vector = small_vector<n, T>;
  job.a.size = n;
  for (int64_t i = job.begin; i < job.end; ++i) {
    const auto x = vector::from(job.x + i * n);
    // own stays in registers for the row and is stored after its last block.
    auto own = vector::from(job.y + i * n); // no block but the diagonal one reaches it from this row
    const column_range plain = plain_columns(job, i);
    const int64_t end = job.a.end(i);
    walk_row(
        job, i,
        [&](int64_t column, int64_t & p) __attribute__((always_inline)) {
          if constexpr (n == 2) { // reading the block once gains more than blocks side by side
            const T *const block = job.a.block(p);
            // The block serves twice: as it is stored for the elements of this row, and with the
            // layout reversed, hence transposed, for those of its column.
            add_product<own_kind>(own, block, job.a.column_major, vector::from(job.x + column * n));
            add_product<spread_kind>(job.y + column * n, block, !job.a.column_major, x);
          } else {
            // The blocks are spread in one go, then added to own one by one. The loop ends before
            // ++p, so with a count of 3 p moves twice and rests on the last block taken.
            for (int count = spread_blocks<spread_kind, n>(job, plain, p, end, x);; ++p) {
              const auto other_x = vector::from(job.x + job.a.column(p) * n);
              add_product<own_kind>(own, job.a.block(p), job.a.column_major, other_x);
              if (--count == 0) break;
            }
          }
        },
        [&](int64_t p)
            __attribute__((always_inline)) { own = add_mirrored<n>(job.me, own, load_block<n>(job.a, p, false), x); },
        [&]() __attribute__((always_inline)) { own.add(x); });
    own.put(job.y + i * n);
  }
}

template <int n, class T> static void mirror_rows(const block_mv_job<T> &job) {
  constexpr auto plain = product_kind::plain, conjugated = product_kind::conjugated_mirror;
  // The two flags are independent: one picks how a block counts for its own row, the other how its
  // mirror image counts.
  if (job.me.conj_own)
    return job.me.conj_spread ? mirror_rows<conjugated, conjugated, n>(job) : mirror_rows<conjugated, plain, n>(job);
  return job.me.conj_spread ? mirror_rows<plain, conjugated, n>(job) : mirror_rows<plain, plain, n>(job);
}

template <int n, class T> static void multiply(const block_mv_job<T> &job) {
  if (job.me.form == mv_form::gather) return gather_rows<n>(job);
  if (job.me.form == mv_form::mirror) return mirror_rows<n>(job);
  if (!job.me.conj_spread) return scatter_rows<product_kind::plain, n>(job);
  // Conjugated products have a kind for each layout, while a plain one serves both.
  return job.a.column_major ? scatter_rows<product_kind::conjugated_by_columns, n>(job)
                            : scatter_rows<product_kind::conjugated_by_rows, n>(job);
}

// Any size but 2 is handled as 3, so a caller may pass only these two.
template <class T> void multiply_small_complex(const block_mv_job<T> &job) {
  return job.a.size == 2 ? multiply<2>(job) : multiply<3>(job);
}
// The template is defined in a source file, so other files can link only to the types instantiated
// here.
template void multiply_small_complex(const block_mv_job<zelk_complex_float> &);
template void multiply_small_complex(const block_mv_job<zelk_complex_double> &);

} // namespace zelk::ZELK_WIDTH

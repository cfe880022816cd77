// Products of block matrices with a vector for complex blocks of size 2 and 3.
#include "sparse/blocks/job.h"
#include "sparse/blocks/small_complex_diagonal.h"

namespace zelk::ZELK_WIDTH {

template <int n, class T> static ZELK_INLINE small_vector<n, T> part_of(const T *x, int64_t i) {
  small_vector<n, T> part;
  unrolled<n>([&]<int r>() __attribute__((always_inline)) { part[r] = load_element(x, i * n + r); });
  return part;
}

template <int n, class T> static ZELK_INLINE void put_part(T *x, int64_t i, const small_vector<n, T> &part) {
  unrolled<n>([&]<int r>() __attribute__((always_inline)) {
    auto *const parts = reinterpret_cast<real_of<T> *>(x + i * n + r);
    store(parts, part[r].re), store(parts + 1, part[r].im);
  });
}

template <int n, class T>
static ZELK_INLINE small_block<n, T> load_block(const block_matrix<T> &a, int64_t position, bool turned) {
  const T *const from = a.block(position);
  const bool by_columns = turned != a.column_major;
  small_block<n, T> block;
  unrolled<n * n>([&]<int k>() __attribute__((always_inline)) {
    block[k / n][k % n] = load_element(from, by_columns ? k % n * n + k / n : k);
  });
  return block;
}

// Asks for the block that lies so many bytes behind this one.
template <int n, class T> static ZELK_INLINE void prefetch_behind(const T *block, int64_t distance) {
  const char *const next = reinterpret_cast<const char *>(block) + distance;
  for (int byte = 0; byte < n * n * int(sizeof(T)); byte += 64) __builtin_prefetch(next + byte);
}

static bool has_triangle(diagonal_block diagonal) {
  return diagonal == diagonal_block::triangle || diagonal == diagonal_block::triangle_with_ones;
}

// ---- rows that finish their own elements ----

// y := alpha·sum + beta·y. Single precision rounds the first two elements of a triangle with ones in a way of its own.
template <int n, class T>
static ZELK_INLINE void finish_row(const block_mv_job<T> &job, const small_vector<n, T> &sum, T *y) {
  const bool apart = single_complex<T> && n == 3 && job.diagonal == diagonal_block::triangle_with_ones;
  const T alpha = job.alpha, beta = job.beta;
  unrolled<n>([&]<int r>() __attribute__((always_inline)) {
    const T s{sum[r].re, sum[r].im};
    if (r == 2 || !apart) return put_sum<true>(alpha, s, beta, y + r);
    T fresh = rounded_product(s, alpha);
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
  return job.me.side == mv_side::whole && !job.me.unit && (n == 3 || single_complex<T> || !wide_index);
}

// The columns of a row whose blocks count as they are stored: from the first on, all but one.
struct column_range {
  int64_t first;
  uint64_t length;
  int64_t except;
  ZELK_INLINE bool has(int64_t column) const { return uint64_t(column - first) < length && column != except; }
};
template <class T> static ZELK_INLINE column_range plain_columns(const block_mv_job<T> &job, int64_t i) {
  const mv_side side = job.me.side;
  return {side == mv_side::upper ? i : 0, side == mv_side::lower ? uint64_t(i) + 1 : INT64_MAX,
          job.diagonal == diagonal_block::whole ? -1 : i};
}

// A row on its way.
template <int n, class T> struct open_row {
  int64_t i, at, run, end; // the blocks that are left, and how many plain ones come first
  bool lacks_ones;
  small_vector<n, T> sum, other;
};

// Adds the blocks of a row up to `end`.
template <int n, class T> static void add_blocks(const block_mv_job<T> &job, int64_t end, open_row<n, T> &row) {
  const bool triangle = has_triangle(job.diagonal), lower = job.me.side == mv_side::lower;
  const column_range plain = plain_columns(job, row.i);
  const auto add = [&](small_vector<n, T> & sum, int64_t p) __attribute__((always_inline)) {
    const int64_t column = job.a.column(p);
    if (plain.has(column)) {
      const T *const block = job.a.block(p);
      const auto x = part_of<n>(job.x, column);
      sum = n == 3 && triangle ? add_product<product_kind::plain, n>(sum, block, job.a.column_major, x)
                               : add_product<product_kind::running, n>(sum, block, job.a.column_major, x);
    } else if (column == row.i && triangle) {
      const diagonal_rows rows{lower, !lower, job.me.unit, true};
      sum = add_diagonal<false, n>(rows, sum, load_block<n>(job.a, p, false), part_of<n>(job.x, column));
      row.lacks_ones = false;
    }
  };
  small_vector<n, T> sum = row.sum, other = row.other;
  int64_t p = row.at;
  if (alternates<n>(job)) {
    for (; p + 1 < end; p += 2) add(sum, p), add(other, p + 1);
    sum = sum_of<n>(sum, other);
  }
  for (; p < end; ++p) add(sum, p);
  row.sum = sum, row.at = end;
}

template <int n, class T>
static ZELK_INLINE void begin_row(const block_mv_job<T> &job, int64_t i, open_row<n, T> &row) {
  row.i = i, row.at = job.a.begin(i), row.end = job.a.end(i), row.lacks_ones = job.me.unit;
  unrolled<n>([&]<int r>() __attribute__((always_inline)) { row.sum[r] = row.other[r] = {}; });
  int64_t run_end = row.end;
  if (job.me.side != mv_side::whole || job.me.unit) {
    const column_range plain = plain_columns(job, i);
    int64_t first = row.at;
    while (first < row.end && !plain.has(job.a.column(first))) ++first;
    if (first > row.at) add_blocks(job, first, row);
    for (run_end = first; run_end < row.end && plain.has(job.a.column(run_end));) ++run_end;
  }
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
    sum[r] = join_four(rows[0].sum[r], rows[1].sum[r], rows[2].sum[r], rows[3].sum[r]);
  });
  const auto add = [&](small_vector<n, four<T>> & sum, int64_t k) __attribute__((always_inline)) {
    const T *xs[4];
    unrolled<4>([&]<int l>() __attribute__((always_inline)) { xs[l] = job.x + job.a.column(at[l] + k) * n; });
    small_vector<n, four<T>> x;
    unrolled<n>([&]<int c>() __attribute__((always_inline)) { x[c] = load_four(xs, c); });
    sum = add_product<kind, n>(sum, &blocks[0], job.a.column_major, x);
    unrolled<4>([&]<int l>() __attribute__((always_inline)) {
      prefetch_behind<n>(blocks[l], distance);
      blocks[l] += n * n;
    });
  };
  int64_t k = 0;
  if (alternates<n>(job)) {
    for (; k + 1 < count; k += 2) add(sum, k), add(other, k + 1);
    if (alike) sum = sum_of<n>(sum, other);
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

template <int n, class T> static sparse_status gather_rows(block_mv_job<T> job) {
  // The sums stay in registers, but whoever has no memory gets the answer that blocks of other sizes give.
  void *const memory = allocate(n * sizeof(T));
  if (!memory) return sparse_alloc_failed;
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
    if (in_pairs && !alike) shortest &= ~1;
    if (count == 4 && shortest > 0) {
      if (n == 3 && has_triangle(job.diagonal))
        add_side_by_side<product_kind::plain>(job, shortest, alike, rows);
      else
        add_side_by_side<product_kind::running>(job, shortest, alike, rows);
    }
    for (int l = 0; l < count; ++l) {
      open_row<n, T> &row = rows[l];
      if (row.at < row.end || (in_pairs && !alike)) add_blocks(job, row.end, row);
      if (row.lacks_ones) row.sum = sum_of<n>(row.sum, part_of<n>(job.x, row.i));
      finish_row<n>(job, row.sum, job.y + row.i * n);
    }
  }
  zelk_serv_free(memory);
  return sparse_success;
}

// ---- rows that add to the elements of their blocks' columns ----

// Block p, a plain one, and up to three behind it, whose columns ascend: no two of them add to the same elements. They
// lie side by side. Returns their number.
template <product_kind kind, int n, class T>
static ZELK_INLINE int spread_blocks(const block_mv_job<T> &job, const column_range &plain, int64_t p, int64_t end,
                                     const small_vector<n, T> &x) {
  int64_t columns[4];
  unrolled<4>([&]<int l>() __attribute__((always_inline)) { columns[l] = job.a.column(std::min(p + l, end - 1)); });
  const auto follows = [&](int l) __attribute__((always_inline)) {
    return columns[l] > columns[l - 1] && plain.has(columns[l]);
  };
  const int count = !follows(1) ? 1 : !follows(2) ? 2 : !follows(3) ? 3 : 4;
  if (count == 1) {
    const auto y = part_of<n>(job.y, columns[0]);
    put_part<n>(job.y, columns[0], add_product<kind, n>(y, job.a.block(p), !job.a.column_major, x));
    return 1;
  }
  T nowhere[n] = {};
  prefetch_behind<2 * n>(job.a.block(p), 4096);
  const T *const block = job.a.block(p), *const blocks[] = {block, block + n * n, count > 2 ? block + 2 * n * n : block,
                                                            count > 3 ? block + 3 * n * n : block};
  T *const to[] = {job.y + columns[0] * n, job.y + columns[1] * n, count > 2 ? job.y + columns[2] * n : nowhere,
                   count > 3 ? job.y + columns[3] * n : nowhere};
  small_vector<n, four<T>> y, xs;
  unrolled<n>([&]<int r>() __attribute__((always_inline)) {
    y[r] = load_four<T>(to, r);
    xs[r] = join_four(x[r], x[r], x[r], x[r]);
  });
  y = add_product<kind, n>(y, &blocks[0], !job.a.column_major, xs);
  unrolled<n>([&]<int r>() __attribute__((always_inline)) { store_four(to, r, y[r]); });
  return count;
}

template <product_kind kind, int n, class T> static sparse_status scatter_rows(block_mv_job<T> job) {
  constexpr bool conjugates = kind != product_kind::plain;
  const bool triangle = has_triangle(job.diagonal), lower = job.me.side == mv_side::lower;
  const diagonal_rows rows{!lower, lower, job.me.unit, conjugates || job.a.column_major};
  for (int64_t i = job.begin; i < job.end; ++i) {
    bool lacks_ones = job.me.unit;
    const auto x = part_of<n>(job.x, i);
    const column_range plain = plain_columns(job, i);
    for (int64_t p = job.a.begin(i), end = job.a.end(i); p < end; ++p) {
      const int64_t column = job.a.column(p);
      if (plain.has(column)) {
        p += spread_blocks<kind, n>(job, plain, p, end, x) - 1;
      } else if (column == i && triangle) {
        const auto block = load_block<n>(job.a, p, true);
        put_part<n>(job.y, i, add_diagonal<conjugates, n>(rows, part_of<n>(job.y, i), block, x));
        lacks_ones = false;
      }
    }
    if (lacks_ones) put_part<n>(job.y, i, sum_of<n>(part_of<n>(job.y, i), x));
  }
  return sparse_success;
}

// ---- rows of which each block counts twice ----

// A diagonal block, of which one triangle counts for both.
template <int n, class T> static ZELK_INLINE small_vector<n, T>
add_mirrored(const mv_case &me, small_vector<n, T> y, small_block<n, T> d, const small_vector<n, T> &x) {
  bool lower = me.side == mv_side::lower;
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
static sparse_status mirror_rows(block_mv_job<T> job) {
  for (int64_t i = job.begin; i < job.end; ++i) {
    bool lacks_ones = job.me.unit;
    const auto x = part_of<n>(job.x, i);
    auto own = part_of<n>(job.y, i); // no block but the diagonal one reaches it from this row
    const column_range plain = plain_columns(job, i);
    for (int64_t p = job.a.begin(i), end = job.a.end(i); p < end; ++p) {
      const int64_t column = job.a.column(p);
      if (!job.uses(i, column)) continue;
      if (column == i) {
        own = add_mirrored<n>(job.me, own, load_block<n>(job.a, p, false), x);
        lacks_ones = false;
      } else if constexpr (n == 2) { // reading the block once gains more than blocks side by side
        const T *const block = job.a.block(p);
        own = add_product<own_kind, n>(own, block, job.a.column_major, part_of<n>(job.x, column));
        const auto y = part_of<n>(job.y, column);
        put_part<n>(job.y, column, add_product<spread_kind, n>(y, block, !job.a.column_major, x));
      } else {
        for (int count = spread_blocks<spread_kind, n>(job, plain, p, end, x);; ++p) {
          own = add_product<own_kind, n>(own, job.a.block(p), job.a.column_major, part_of<n>(job.x, job.a.column(p)));
          if (--count == 0) break;
        }
      }
    }
    if (lacks_ones) own = sum_of<n>(own, x);
    put_part<n>(job.y, i, own);
  }
  return sparse_success;
}

template <int n, class T> static sparse_status mirror_rows(const block_mv_job<T> &job) {
  constexpr auto plain = product_kind::plain, conjugated = product_kind::conjugated_mirror;
  if (job.me.conj_own)
    return job.me.conj_spread ? mirror_rows<conjugated, conjugated, n>(job) : mirror_rows<conjugated, plain, n>(job);
  return job.me.conj_spread ? mirror_rows<plain, conjugated, n>(job) : mirror_rows<plain, plain, n>(job);
}

template <int n, class T> static sparse_status multiply(const block_mv_job<T> &job) {
  if (job.me.form == mv_form::gather) return gather_rows<n>(job);
  if (job.me.form == mv_form::mirror) return mirror_rows<n>(job);
  if (!job.me.conj_spread) return scatter_rows<product_kind::plain, n>(job);
  return job.a.column_major ? scatter_rows<product_kind::conjugated_by_columns, n>(job)
                            : scatter_rows<product_kind::conjugated_by_rows, n>(job);
}

template <class T> sparse_status multiply_small_complex(const block_mv_job<T> &job) {
  return job.a.size == 2 ? multiply<2>(job) : multiply<3>(job);
}
template sparse_status multiply_small_complex(const block_mv_job<zelk_complex_float> &);
template sparse_status multiply_small_complex(const block_mv_job<zelk_complex_double> &);

} // namespace zelk::ZELK_WIDTH

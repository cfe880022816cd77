// Products of block matrices with a vector for complex blocks of size 2 and 3.
#include "sparse/blocks/small_complex.h"
#include "sparse/blocks/job.h"

namespace zelk::ZELK_WIDTH {

template <int n, class T> static ZELK_INLINE small_vector<n, T> part_of(const T *x, int64_t i) {
  return load<small_vector<n, T>>(x + i * n);
}

template <int n, class T>
static ZELK_INLINE small_block<n, T> load_block(const block_matrix<T> &a, int64_t position, bool turned) {
  const auto stored = load<small_block<n, T>>(a.block(position));
  return turned != a.column_major ? transposed<n>(stored) : stored;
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
  unrolled<n>([&]<int r> {
    const T s = sum[r];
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

template <int n, class T> static sparse_status gather_rows(const block_mv_job<T> &job) {
  // The sums stay in registers, but whoever has no memory gets the answer that blocks of other sizes give.
  void *const memory = allocate(n * sizeof(T));
  if (!memory) return sparse_alloc_failed;
  const bool triangle = has_triangle(job.diagonal), lower = job.me.side == mv_side::lower;
  // Matrices that are used whole sum every other block apart.
  const bool alternates = job.me.side == mv_side::whole && !job.me.unit && (n == 3 || single_complex<T> || !wide_index);
  for (int64_t i = job.begin; i < job.end; ++i) {
    bool lacks_ones = job.me.unit;
    const auto add = [&](small_vector<n, T> &sum, int64_t p) {
      const int64_t column = job.a.column(p);
      if (!job.uses(i, column) || (column == i && job.diagonal == diagonal_block::identity)) return;
      const auto block = load_block<n>(job.a, p, false);
      const auto x = part_of<n>(job.x, column);
      if (column == i && triangle) {
        sum = add_diagonal<false, n>({lower, !lower, job.me.unit, true}, sum, block, x);
        lacks_ones = false;
      } else if (n == 3 && triangle) {
        sum = add_product<product_kind::plain, n>(sum, block, x);
      } else {
        sum = add_product<product_kind::running, n>(sum, block, x);
      }
    };
    small_vector<n, T> sum{}, other{};
    int64_t p = job.a.begin(i);
    const int64_t end = job.a.end(i);
    if (alternates) {
      for (; p + 1 < end; p += 2) add(sum, p), add(other, p + 1);
      sum = sum_of<n>(sum, other);
    }
    for (; p < end; ++p) add(sum, p);
    if (lacks_ones) sum = sum_of<n>(sum, part_of<n>(job.x, i));
    finish_row<n>(job, sum, job.y + i * n);
  }
  zelk_serv_free(memory);
  return sparse_success;
}

// ---- rows that add to the elements of their blocks' columns ----

template <product_kind kind, int n, class T> static sparse_status scatter_rows(const block_mv_job<T> &job) {
  constexpr bool conjugates = kind != product_kind::plain;
  const bool triangle = has_triangle(job.diagonal), lower = job.me.side == mv_side::lower;
  const diagonal_rows rows{!lower, lower, job.me.unit, conjugates || job.a.column_major};
  for (int64_t i = job.begin; i < job.end; ++i) {
    bool lacks_ones = job.me.unit;
    const auto x = part_of<n>(job.x, i);
    for (int64_t p = job.a.begin(i), end = job.a.end(i); p < end; ++p) {
      const int64_t column = job.a.column(p);
      if (!job.uses(i, column) || (column == i && job.diagonal == diagonal_block::identity)) continue;
      T *const to = job.y + column * n;
      const auto block = load_block<n>(job.a, p, true);
      const auto y = load<small_vector<n, T>>(to);
      if (column == i && triangle) {
        store(to, add_diagonal<conjugates, n>(rows, y, block, x));
        lacks_ones = false;
      } else {
        store(to, add_product<kind, n>(y, block, x));
      }
    }
    if (lacks_ones) store(job.y + i * n, sum_of<n>(part_of<n>(job.y, i), x));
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

template <int n, class T> static sparse_status mirror_rows(const block_mv_job<T> &job) {
  const auto add = [](bool conjugates, const small_vector<n, T> &y, const small_block<n, T> &b,
                      const small_vector<n, T> &x) {
    return conjugates ? add_product<product_kind::conjugated_mirror, n>(y, b, x)
                      : add_product<product_kind::plain, n>(y, b, x);
  };
  for (int64_t i = job.begin; i < job.end; ++i) {
    bool lacks_ones = job.me.unit;
    const auto x = part_of<n>(job.x, i);
    auto own = part_of<n>(job.y, i); // no block but the diagonal one reaches it from this row
    for (int64_t p = job.a.begin(i), end = job.a.end(i); p < end; ++p) {
      const int64_t column = job.a.column(p);
      if (!job.uses(i, column)) continue;
      const auto block = load_block<n>(job.a, p, false);
      if (column == i) {
        own = add_mirrored<n>(job.me, own, block, x);
        lacks_ones = false;
        continue;
      }
      own = add(job.me.conj_own, own, block, part_of<n>(job.x, column));
      store(job.y + column * n, add(job.me.conj_spread, part_of<n>(job.y, column), transposed<n>(block), x));
    }
    if (lacks_ones) own = sum_of<n>(own, x);
    store(job.y + i * n, own);
  }
  return sparse_success;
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

// Small products of real matrices. With A as it is, columns of C take multiples of A's columns; with A transposed,
// every element of C is a dot product.
#include <algorithm>

#include "blas/gemm/small/small.h"
#include "simd/sum.h"

namespace zelk {

namespace {

// op(B), element (l, j) at p[l * down + j * right].
template <class R> struct right_factor {
  const unaligned<R> *p;
  int64_t down, right;
  bool plain; // op(B) = B
  R at(int64_t l, int64_t j) const { return p[l * down + j * right]; }
};

} // namespace

// ---- columns of C take multiples of A's columns ----

// Rows of one register, or the first `count` of them, of `cols` columns of C. Each group of four columns of A adds its
// sum, times alpha, in one rounding; the last columns of A add one by one.
template <class V, int cols, bool partly, class R>
static void update_rows(int64_t count, int64_t k, R alpha, const unaligned<R> *a, int64_t lda, right_factor<R> b,
                        R beta, unaligned<R> *c, int64_t ldc) {
  const auto read = [count](const unaligned<R> *p) {
    (void)count;
    if constexpr (partly)
      return load_repeating<V>(p, count);
    else
      return load<V>(p);
  };
  V sum[cols] = {};
#pragma GCC unroll 4
  for (int j = 0; j < cols; ++j) {
    if (beta == 0) continue;
    sum[j] = read(c + j * ldc);
    if (beta != 1) sum[j] = broadcast<V>(beta) * sum[j];
  }
  int64_t l = 0;
  for (; k - l >= 4; l += 4, a += 4 * lda) {
    const V a0 = read(a), a1 = read(a + lda), a2 = read(a + 2 * lda), a3 = read(a + 3 * lda);
#pragma GCC unroll 4
    for (int j = 0; j < cols; ++j) {
      V group = a0 * broadcast<V>(b.at(l, j));
      group = fma(a1, broadcast<V>(b.at(l + 1, j)), group);
      group = fma(a2, broadcast<V>(b.at(l + 2, j)), group);
      group = fma(a3, broadcast<V>(b.at(l + 3, j)), group);
      sum[j] = fma(group, broadcast<V>(alpha), sum[j]);
    }
  }
  for (; l < k; ++l, a += lda) {
    const V a0 = read(a);
#pragma GCC unroll 4
    for (int j = 0; j < cols; ++j) sum[j] = fma(a0, broadcast<V>(alpha * b.at(l, j)), sum[j]);
  }
#pragma GCC unroll 4
  for (int j = 0; j < cols; ++j) {
    if constexpr (partly)
      store_part(c + j * ldc, sum[j], count);
    else
      store(c + j * ldc, sum[j]);
  }
}

// One element of the last, odd column, below its last whole register: groups meet in another order.
static double update_last(int64_t k, double alpha, const unaligned<double> *row, int64_t lda, right_factor<double> b,
                          double c) {
  const auto a = [=](int64_t l) -> double { return row[l * lda]; };
  const auto product = [=](int64_t l) { return a(l) * b.at(l, 0); };
  const auto chain = [=](int64_t l) {
    double group = product(l);
    for (int r = 1; r < 4; ++r) group = fma(a(l + r), b.at(l + r, 0), group);
    return group;
  };
  int64_t l = 0;
  for (; k - l >= 32; l += 32) {
    reg<double> eight;
    for (int q = 0; q < 4; ++q) eight[q] = fma(alpha, chain(l + 4 * q), alpha * chain(l + 16 + 4 * q));
    c = c + fold_all(eight);
  }
  for (; k - l >= 4; l += 4) {
    const double group = b.plain ? (product(l) + product(l + 2)) + (product(l + 1) + product(l + 3)) : chain(l);
    c = fma(group, alpha, c);
  }
  for (; l < k; ++l) c = fma(a(l), alpha * b.at(l, 0), c);
  return c;
}

template <class R> static void update_columns(int64_t m, int64_t n, int64_t k, R alpha, const unaligned<R> *a,
                                              int64_t lda, right_factor<R> b, R beta, unaligned<R> *c, int64_t ldc) {
  using V = reg<R>;
  constexpr int w = lanes<V>;
  for_strips<4>(n, [&](int64_t j, auto cols) {
    const right_factor<R> b_cols{b.p + j * b.right, b.down, b.right, b.plain};
    unaligned<R> *c_cols = c + j * ldc;
    int64_t i = 0;
    for (; m - i >= w; i += w) update_rows<V, cols, false>(w, k, alpha, a + i, lda, b_cols, beta, c_cols + i, ldc);
    if constexpr (std::is_same_v<R, double> && cols == 1) {
      for (; i < m; ++i) {
        const double old = c_cols[i], start = beta == 0 ? 0 : beta == 1 ? old : beta * old;
        c_cols[i] = update_last(k, alpha, a + i, lda, b_cols, start);
      }
    } else if (i < m) {
      update_rows<V, cols, true>(m - i, k, alpha, a + i, lda, b_cols, beta, c_cols + i, ldc);
    }
  });
}

// ---- dot products ----

template <class R> static void store_dot(R sum, R alpha, R beta, unaligned<R> *c) {
  const R product = alpha * sum;
  *c = beta == 0 ? product : fma(beta, R(*c), product);
}

enum class rounding { fused, rounded };
template <rounding how, class V> ZELK_INLINE V add_product(V a, V b, V sum) {
  return how == rounding::fused ? fma(a, b, sum) : sum + a * b;
}

// B as it is: both factors are contiguous, and the lanes take the terms in turn. Rows i to i + rows - 1 of C.
template <rounding how, int rows, int cols, class R>
static void dot_in_lanes(int64_t k, R alpha, const unaligned<R> *a, int64_t lda, const unaligned<R> *b, int64_t ldb,
                         R beta, unaligned<R> *c, int64_t ldc) {
  using V = reg<R>;
  constexpr int w = lanes<V>;
  V sum[rows][cols] = {};
  int64_t l = 0;
  for (; k - l >= w; l += w) {
#pragma GCC unroll 4
    for (int j = 0; j < cols; ++j) {
      const V vb = load<V>(b + l + j * ldb);
#pragma GCC unroll 4
      for (int i = 0; i < rows; ++i) sum[i][j] = add_product<how>(load<V>(a + l + i * lda), vb, sum[i][j]);
    }
  }
#pragma GCC unroll 4
  for (int i = 0; i < rows; ++i) {
#pragma GCC unroll 4
    for (int j = 0; j < cols; ++j) {
      R total = fold_all(sum[i][j]);
      for (int64_t rest = l; rest < k; ++rest)
        total = add_product<how>(R(a[rest + i * lda]), R(b[rest + j * ldb]), total);
      store_dot(total, alpha, beta, c + i + j * ldc);
    }
  }
}

// Four registers take the terms in turn; groups of four and single terms follow, rounded.
template <class R> static R dot_in_registers(int64_t k, const unaligned<R> *a, const unaligned<R> *b) {
  using V = reg<R>;
  constexpr int w = lanes<V>;
  V sum[4] = {};
  int64_t l = 0;
  for (; k - l >= 4 * w; l += 4 * w) {
#pragma GCC unroll 4
    for (int r = 0; r < 4; ++r) sum[r] = fma(load<V>(a + l + r * w), load<V>(b + l + r * w), sum[r]);
  }
  const V all = (sum[0] + sum[1]) + (sum[2] + sum[3]);
  reg<R, 4> four;
  if constexpr (w == 4)
    four = all;
  else
    four = fold(all);
  for (; k - l >= 4; l += 4) four = four + load<reg<R, 4>>(a + l) * load<reg<R, 4>>(b + l);
  R total = fold_all(four);
  for (; l < k; ++l) total = total + a[l] * b[l];
  return total;
}

template <class R> static void dots_with_columns(int64_t m, int64_t n, int64_t k, R alpha, const unaligned<R> *a,
                                                 int64_t lda, const unaligned<R> *b, int64_t ldb, R beta,
                                                 unaligned<R> *c, int64_t ldc) {
  for_strips<2>(n, [&](int64_t j, auto cols) {
    const unaligned<R> *b_col = b + j * ldb;
    unaligned<R> *c_col = c + j * ldc;
    int64_t i = 0;
    constexpr rounding how = cols == 2 ? rounding::rounded : rounding::fused;
    for (; m - i >= 4; i += 4) dot_in_lanes<how, 4, cols>(k, alpha, a + i * lda, lda, b_col, ldb, beta, c_col + i, ldc);
    for (; i < m; ++i) {
      if constexpr (cols == 2)
        dot_in_lanes<how, 1, cols>(k, alpha, a + i * lda, lda, b_col, ldb, beta, c_col + i, ldc);
      else
        store_dot(dot_in_registers(k, a + i * lda, b_col), alpha, beta, c_col + i);
    }
  });
}

// B transposed: the elements of one depth lie side by side, so that the lanes are columns of C. Every lane adds its
// terms in the same order, which the block of C decides. `term` gives the factors of depth l: term.a(l), term.b(l).
namespace {

template <class V> struct row_and_columns {
  const unaligned<lane_type<V>> *row, *columns;
  int64_t ldb, count;
  ZELK_INLINE V a(int64_t l) const { return broadcast<V>(row[l]); }
  ZELK_INLINE V b(int64_t l) const {
    return count == lanes<V> ? load<V>(columns + l * ldb) : load_repeating<V>(columns + l * ldb, count);
  }
  ZELK_INLINE V fused(int64_t l, V sum) const { return fma(a(l), b(l), sum); }
  ZELK_INLINE V rounded(int64_t l, V sum) const { return sum + a(l) * b(l); }
};

// One sum: `plain` rounded terms in increasing depth, then fused ones from the last back to it.
template <class V> V chain_then_back(int64_t k, int64_t plain, const row_and_columns<V> &term) {
  V sum = {};
  for (int64_t l = 0; l < plain; ++l) sum = term.rounded(l, sum);
  for (int64_t l = k - 1; l >= plain; --l) sum = term.fused(l, sum);
  return sum;
}

template <class V> V fused_chain(int64_t k, const row_and_columns<V> &term) {
  V sum = {};
  for (int64_t l = 0; l < k; ++l) sum = term.fused(l, sum);
  return sum;
}

// Groups of four terms go to `sums` sums in turn. What is left follows rounded, one by one.
template <int sums, rounding how, class V> V groups_in_turn(int64_t k, const row_and_columns<V> &term) {
  V sum[sums] = {};
  int64_t l = 0;
  for (; k - l >= 4 * sums; l += 4 * sums) {
#pragma GCC unroll 4
    for (int r = 0; r < 4; ++r) {
#pragma GCC unroll 4
      for (int g = 0; g < sums; ++g) {
        const int64_t at = l + 4 * g + r;
        sum[g] = how == rounding::fused ? term.fused(at, sum[g]) : term.rounded(at, sum[g]);
      }
    }
  }
  if constexpr (sums == 4) {
    V total = (sum[0] + sum[2]) + (sum[1] + sum[3]);
    for (; l < k; ++l) total = term.rounded(l, total);
    return total;
  } else {
    V total = sum[0] + sum[1];
    for (; l < k / 4 * 4; ++l) total = term.rounded(l, total);
    if (k - l >= 2) {
      total = (term.a(l) * term.b(l) + term.a(l + 1) * term.b(l + 1)) + total;
      l += 2;
    }
    if (l < k) total = term.rounded(l, total);
    return total;
  }
}

} // namespace

// The last, odd column, some rows at a time: eight products at once, then the rest from its end backwards.
template <int rows, class R> static void dots_of_last_column(int64_t k, R alpha, const unaligned<R> *a, int64_t lda,
                                                             const unaligned<R> *b, int64_t ldb, R beta,
                                                             unaligned<R> *c) {
  using V = reg<R>;
  constexpr int w = lanes<V>;
  const int64_t eights = k / 8 * 8, fours = k / 4 * 4;
  R sum[rows] = {};
  side_by_side(eights, b, ldb, [&](int64_t start, int64_t count, const unaligned<R> *column) {
    for (int64_t p = 0; p < count; p += 8) {
#pragma GCC unroll 4
      for (int i = 0; i < rows; ++i) {
        const unaligned<R> *row = a + start + p + i * lda;
        V eight = load<V>(row + 8 - w) * load<V>(column + p + 8 - w);
        if constexpr (w == 4) eight = fma(load<V>(row), load<V>(column + p), eight);
        sum[i] = sum[i] + fold_all(eight);
      }
    }
  });
  for (int i = 0; i < rows; ++i) {
    const auto back = [&](int64_t from, int64_t to) {
      for (int64_t l = from; l-- > to;) sum[i] = fma(R(a[l + i * lda]), R(b[l * ldb]), sum[i]);
    };
    back(fours, eights);
    back(k, fours);
    store_dot(sum[i], alpha, beta, c + i);
  }
}

template <class R> static void dots_with_rows(int64_t m, int64_t n, int64_t k, R alpha, const unaligned<R> *a,
                                              int64_t lda, const unaligned<R> *b, int64_t ldb, R beta, unaligned<R> *c,
                                              int64_t ldc) {
  using V = reg<R>;
  const auto block = [&](int64_t i, int64_t rows_end, int64_t j, int64_t columns_end, const auto &order) {
    for (; j < columns_end; j += lanes<V>) {
      const int64_t count = std::min<int64_t>(lanes<V>, columns_end - j);
      for (int64_t row = i; row < rows_end; ++row) {
        const V sum = order(row_and_columns<V>{a + row * lda, b + j, ldb, count});
        for (int64_t r = 0; r < count; ++r) store_dot(sum[r], alpha, beta, c + row + (j + r) * ldc);
      }
    }
  };
  const auto whole = [](int64_t unit, int64_t x) { return x / unit * unit; };
  const auto forward = [k](const auto &term) { return chain_then_back(k, k, term); };
  const auto fused = [k](const auto &term) { return fused_chain(k, term); };
  const auto rounded_groups = [k](const auto &term) { return groups_in_turn<4, rounding::rounded>(k, term); };

  const int64_t pairs = whole(2, n);
  if (k >= 4 && beta != 0) {
    const int64_t rows = whole(2, m);
    block(0, rows, 0, pairs, [k](const auto &term) { return groups_in_turn<4, rounding::fused>(k, term); });
    block(rows, m, 0, pairs, rounded_groups);
  } else if (k >= 4) {
    const int64_t rows = whole(2, m), columns = whole(4, n);
    block(0, rows, 0, columns, [k](const auto &term) { return groups_in_turn<2, rounding::fused>(k, term); });
    block(rows, m, 0, columns, [&](const auto &term) { return chain_then_back(k, whole(4, k), term); });
    block(0, m, columns, pairs, rounded_groups);
  } else {
    const int64_t rows = whole(4, m), columns = whole(beta == 0 ? 8 : 4, n);
    block(0, rows, 0, columns, fused);
    if (beta == 0)
      block(rows, m, 0, columns, forward);
    else
      block(rows, m, 0, columns, [k](const auto &term) { return chain_then_back(k, 0, term); });
    block(0, m, columns, pairs, forward);
  }
  if (pairs < n) {
    for_strips<4>(m, [&](int64_t i, auto some) {
      dots_of_last_column<some>(k, alpha, a + i * lda, lda, b + pairs, ldb, beta, c + i + pairs * ldc);
    });
  }
}

template <class R> void gemm_small(operation op_a, operation op_b, int64_t m, int64_t n, int64_t k, const R &alpha,
                                   const R *a, int64_t lda, const R *b, int64_t ldb, const R &beta, R *c, int64_t ldc) {
  const bool b_plain = op_b == operation::plain;
  const auto *ua = anywhere(a), *ub = anywhere(b);
  auto *uc = anywhere(c);
  if (op_a == operation::plain)
    update_columns(m, n, k, alpha, ua, lda, {ub, b_plain ? 1 : ldb, b_plain ? ldb : 1, b_plain}, beta, uc, ldc);
  else if (b_plain)
    dots_with_columns(m, n, k, alpha, ua, lda, ub, ldb, beta, uc, ldc);
  else
    dots_with_rows(m, n, k, alpha, ua, lda, ub, ldb, beta, uc, ldc);
}

#define GEMM_SMALL(R)                                                                                                  \
  template void gemm_small(operation, operation, int64_t, int64_t, int64_t, const R &, const R *, int64_t, const R *,  \
                           int64_t, const R &, R *, int64_t);
GEMM_SMALL(float)
GEMM_SMALL(double)

} // namespace zelk

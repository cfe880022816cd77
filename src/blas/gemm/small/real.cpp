// Small products of real matrices. With A as it is, columns of C take multiples of A's columns; with A transposed,
// every element of C is a dot product.
#include "blas/gemm/small/small.h"

namespace zelk {

// ---- columns of C take multiples of A's columns ----

// Rows of one register from row i on, or the first `count` of them, in `cols` columns of C. Each group of four columns
// of A adds its sum, times alpha, in one rounding; the last columns of A add one by one.
template <int cols, bool partly, class R>
static void update_rows(const small_product<R> &x, int64_t i, int64_t j, int64_t count) {
  using V = reg<R>;
  const auto read = [count](const unaligned<R> *p) {
    (void)count;
    if constexpr (partly)
      return load_repeating<V>(p, count);
    else
      return load<V>(p);
  };
  const R alpha = x.alpha, beta = x.beta;
  const int64_t k = x.k, lda = x.lda, down = x.step(), right = x.b_plain ? x.ldb : 1;
  const unaligned<R> *a = x.column_from(i), *b = x.factors(j);

  V sum[cols] = {};
#pragma GCC unroll 4
  for (int q = 0; q < cols; ++q) {
    if (beta == 0) continue;
    sum[q] = read(x.result(i, j + q));
    if (beta != 1) sum[q] = broadcast<V>(beta) * sum[q];
  }
  int64_t l = 0;
  for (; k - l >= 4; l += 4, a += 4 * lda, b += 4 * down) {
    const V a0 = read(a), a1 = read(a + lda), a2 = read(a + 2 * lda), a3 = read(a + 3 * lda);
#pragma GCC unroll 4
    for (int q = 0; q < cols; ++q) {
      const unaligned<R> *factor = b + q * right;
      V group = a0 * broadcast<V>(factor[0]);
      group = fma(a1, broadcast<V>(factor[down]), group);
      group = fma(a2, broadcast<V>(factor[2 * down]), group);
      group = fma(a3, broadcast<V>(factor[3 * down]), group);
      sum[q] = fma(group, broadcast<V>(alpha), sum[q]);
    }
  }
  for (; l < k; ++l, a += lda, b += down) {
    const V a0 = read(a);
#pragma GCC unroll 4
    for (int q = 0; q < cols; ++q) sum[q] = fma(a0, broadcast<V>(alpha * b[q * right]), sum[q]);
  }
#pragma GCC unroll 4
  for (int q = 0; q < cols; ++q) {
    if constexpr (partly)
      store_part(x.result(i, j + q), sum[q], count);
    else
      store(x.result(i, j + q), sum[q]);
  }
}

// One element of the last, odd column, below its last whole register: double precision lets the groups meet in another
// order there.
static void update_last(const small_product<double> &x, int64_t i, int64_t j) {
  const auto a = [&](int64_t l) -> double { return *x.column_from(i, l); };
  const auto b = [&](int64_t l) -> double { return x.factors(j)[l * x.step()]; };
  const auto product = [&](int64_t l) { return a(l) * b(l); };
  const auto chain = [&](int64_t l) {
    double group = product(l);
    for (int r = 1; r < 4; ++r) group = fma(a(l + r), b(l + r), group);
    return group;
  };
  double sum = x.beta == 0 ? 0 : double(*x.result(i, j));
  if (x.beta != 0 && x.beta != 1) sum = x.beta * sum;
  int64_t l = 0;
  for (; x.k - l >= 32; l += 32) {
    reg<double> eight;
    for (int q = 0; q < 4; ++q) eight[q] = fma(x.alpha, chain(l + 4 * q), x.alpha * chain(l + 16 + 4 * q));
    sum = sum + fold_all(eight);
  }
  for (; x.k - l >= 4; l += 4) {
    const double group = x.b_plain ? (product(l) + product(l + 2)) + (product(l + 1) + product(l + 3)) : chain(l);
    sum = fma(group, x.alpha, sum);
  }
  for (; l < x.k; ++l) sum = fma(a(l), x.alpha * b(l), sum);
  *x.result(i, j) = sum;
}

template <class R> static void update_columns(const small_product<R> &x) {
  constexpr int w = lanes<reg<R>>;
  for_strips<4>(x.n, [&](int64_t j, auto cols) {
    int64_t i = 0;
    for (; x.m - i >= w; i += w) update_rows<cols, false>(x, i, j, w);
    if constexpr (std::is_same_v<R, double> && cols == 1) {
      for (; i < x.m; ++i) update_last(x, i, j);
    } else if (i < x.m) {
      update_rows<cols, true>(x, i, j, x.m - i);
    }
  });
}

// ---- dot products ----

template <class R> static void store_dot(const small_product<R> &x, int64_t i, int64_t j, R sum) {
  const R product = x.alpha * sum;
  unaligned<R> *c = x.result(i, j);
  *c = x.beta == 0 ? product : fma(x.beta, R(*c), product);
}

namespace {
enum class rounding { fused, rounded };
}
template <rounding how, class V> ZELK_INLINE V add_product(V a, V b, V sum) {
  return how == rounding::fused ? fma(a, b, sum) : sum + a * b;
}

// B as it is: both factors are contiguous. The lanes take the terms in turn, in a block of C.
template <rounding how, int rows, int cols, class R>
static void dots_in_lanes(const small_product<R> &x, int64_t i, int64_t j) {
  using V = reg<R>;
  constexpr int w = lanes<V>;
  const unaligned<R> *a = x.row_of_transpose(i), *b = x.factors(j);
  const int64_t k = x.k, lda = x.lda, ldb = x.ldb;
  V sum[rows][cols] = {};
  int64_t l = 0;
  for (; k - l >= w; l += w) {
#pragma GCC unroll 4
    for (int q = 0; q < cols; ++q) {
      const V vb = load<V>(b + l + q * ldb);
#pragma GCC unroll 4
      for (int p = 0; p < rows; ++p) sum[p][q] = add_product<how>(load<V>(a + l + p * lda), vb, sum[p][q]);
    }
  }
#pragma GCC unroll 4
  for (int p = 0; p < rows; ++p) {
#pragma GCC unroll 4
    for (int q = 0; q < cols; ++q) {
      R total = fold_all(sum[p][q]);
      for (int64_t r = l; r < k; ++r) total = add_product<how>(R(a[r + p * lda]), R(b[r + q * ldb]), total);
      store_dot(x, i + p, j + q, total);
    }
  }
}

// Four registers take the terms in turn; groups of four and single terms follow, rounded.
template <class R> static void dot_in_registers(const small_product<R> &x, int64_t i, int64_t j) {
  using V = reg<R>;
  constexpr int w = lanes<V>;
  const unaligned<R> *a = x.row_of_transpose(i), *b = x.factors(j);
  V sum[4] = {};
  int64_t l = 0;
  for (; x.k - l >= 4 * w; l += 4 * w) {
#pragma GCC unroll 4
    for (int r = 0; r < 4; ++r) sum[r] = fma(load<V>(a + l + r * w), load<V>(b + l + r * w), sum[r]);
  }
  const V all = (sum[0] + sum[1]) + (sum[2] + sum[3]);
  reg<R, 4> four;
  if constexpr (w == 4)
    four = all;
  else
    four = fold(all);
  for (; x.k - l >= 4; l += 4) four = four + load<reg<R, 4>>(a + l) * load<reg<R, 4>>(b + l);
  R total = fold_all(four);
  for (; l < x.k; ++l) total = total + a[l] * b[l];
  store_dot(x, i, j, total);
}

template <class R> static void dots_with_columns(const small_product<R> &x) {
  for_strips<2>(x.n, [&](int64_t j, auto cols) {
    constexpr rounding how = cols == 2 ? rounding::rounded : rounding::fused;
    int64_t i = 0;
    for (; x.m - i >= 4; i += 4) dots_in_lanes<how, 4, cols>(x, i, j);
    for (; i < x.m; ++i) {
      if constexpr (cols == 2)
        dots_in_lanes<how, 1, cols>(x, i, j);
      else
        dot_in_registers(x, i, j);
    }
  });
}

// B transposed: the elements of one depth lie side by side, so that the lanes are columns of C. All lanes add their
// terms in the same order, which the place in C decides.
namespace {

// A register for each of some rows, which share what is read of B.
template <class V, int rows> struct row_sums {
  V row[rows];
  ZELK_INLINE row_sums operator+(const row_sums &other) const {
    row_sums sum;
#pragma GCC unroll 4
    for (int p = 0; p < rows; ++p) sum.row[p] = row[p] + other.row[p];
    return sum;
  }
};

template <class V, int rows> struct terms {
  using sums = row_sums<V, rows>;
  const unaligned<lane_type<V>> *a, *b;
  int64_t lda, ldb, count;

  template <rounding how> ZELK_INLINE sums add(int64_t l, sums sum) const {
    const V vb = count == lanes<V> ? load<V>(b + l * ldb) : load_repeating<V>(b + l * ldb, count);
#pragma GCC unroll 4
    for (int p = 0; p < rows; ++p) sum.row[p] = add_product<how>(broadcast<V>(a[l + p * lda]), vb, sum.row[p]);
    return sum;
  }
  ZELK_INLINE sums product(int64_t l) const {
    const V vb = count == lanes<V> ? load<V>(b + l * ldb) : load_repeating<V>(b + l * ldb, count);
    sums products;
#pragma GCC unroll 4
    for (int p = 0; p < rows; ++p) products.row[p] = broadcast<V>(a[l + p * lda]) * vb;
    return products;
  }
};

// One sum: rounded terms up to depth `turn`, then fused ones from the last back to it.
template <class Terms> auto there_and_back(int64_t k, int64_t turn, const Terms &x) {
  typename Terms::sums sum = {};
  for (int64_t l = 0; l < turn; ++l) sum = x.template add<rounding::rounded>(l, sum);
  for (int64_t l = k - 1; l >= turn; --l) sum = x.template add<rounding::fused>(l, sum);
  return sum;
}

template <class Terms> auto fused_chain(int64_t k, const Terms &x) {
  typename Terms::sums sum = {};
  for (int64_t l = 0; l < k; ++l) sum = x.template add<rounding::fused>(l, sum);
  return sum;
}

// Groups of four terms go to `sums` sums in turn. What is left follows rounded, one by one.
template <int sums, rounding how, class Terms> auto groups_in_turn(int64_t k, const Terms &x) {
  typename Terms::sums sum[sums] = {};
  int64_t l = 0;
  for (; k - l >= 4 * sums; l += 4 * sums) {
#pragma GCC unroll 4
    for (int r = 0; r < 4; ++r) {
#pragma GCC unroll 4
      for (int g = 0; g < sums; ++g) sum[g] = x.template add<how>(l + 4 * g + r, sum[g]);
    }
  }
  auto total = sums == 4 ? (sum[0] + sum[2]) + (sum[1] + sum[3 % sums]) : sum[0] + sum[1];
  // Of two sums: the first two terms behind the last whole group meet before they are added.
  const int64_t pair = sums == 2 && k % 4 >= 2 ? k / 4 * 4 : k;
  for (; l < k; ++l) {
    if (l == pair) {
      total = (x.product(l) + x.product(l + 1)) + total;
      ++l;
    } else {
      total = x.template add<rounding::rounded>(l, total);
    }
  }
  return total;
}

} // namespace

// Some rows of the last, odd column: eight products at once, then the rest from its end backwards.
template <int rows, class R> static void last_column(const small_product<R> &x, int64_t i, int64_t j) {
  using V = reg<R>;
  constexpr int w = lanes<V>;
  const int64_t eights = x.k / 8 * 8, fours = x.k / 4 * 4, lda = x.lda;
  const unaligned<R> *a = x.row_of_transpose(i), *b = x.factors(j);
  R sum[rows] = {};
  side_by_side(eights, b, x.ldb, [&](int64_t start, int64_t count, const unaligned<R> *column) {
    for (int64_t l = 0; l < count; l += 8) {
#pragma GCC unroll 4
      for (int p = 0; p < rows; ++p) {
        const unaligned<R> *row = a + start + l + p * lda;
        V eight = load<V>(row + 8 - w) * load<V>(column + l + 8 - w);
        if constexpr (w == 4) eight = fma(load<V>(row), load<V>(column + l), eight);
        sum[p] = sum[p] + fold_all(eight);
      }
    }
  });
  for (int p = 0; p < rows; ++p) {
    const auto back = [&](int64_t from, int64_t to) {
      for (int64_t l = from; l-- > to;) sum[p] = fma(R(a[l + p * lda]), R(b[l * x.ldb]), sum[p]);
    };
    back(fours, eights);
    back(x.k, fours);
    store_dot(x, i + p, j, sum[p]);
  }
}

template <class R> static void dots_with_rows(const small_product<R> &x) {
  using V = reg<R>;
  const int64_t m = x.m, n = x.n, k = x.k;
  const auto block = [&](int64_t i, int64_t rows_end, int64_t j, int64_t columns_end, const auto &order) {
    for (; j < columns_end; j += lanes<V>) {
      const int64_t count = std::min<int64_t>(lanes<V>, columns_end - j);
      const auto some_rows = [&](int64_t start, auto rows) {
        const int64_t row = i + start;
        const auto sum = order(terms<V, rows>{x.row_of_transpose(row), x.factors(j), x.lda, x.ldb, count});
        for (int p = 0; p < rows; ++p) {
          for (int64_t q = 0; q < count; ++q) store_dot(x, row + p, j + q, R(sum.row[p][q]));
        }
      };
      for_strips<2>(rows_end - i, some_rows);
    }
  };
  const auto whole = [](int64_t unit, int64_t count) { return count / unit * unit; };
  const auto turning_at = [k](int64_t turn) { return [=](const auto &t) { return there_and_back(k, turn, t); }; };
  const auto fused = [k](const auto &t) { return fused_chain(k, t); };
  const auto four_sums = [k](const auto &t) { return groups_in_turn<4, rounding::fused>(k, t); };
  const auto four_rounded_sums = [k](const auto &t) { return groups_in_turn<4, rounding::rounded>(k, t); };
  const auto two_sums = [k](const auto &t) { return groups_in_turn<2, rounding::fused>(k, t); };

  const int64_t pairs = whole(2, n);
  if (k >= 4 && x.beta != 0) {
    const int64_t rows = whole(2, m);
    block(0, rows, 0, pairs, four_sums);
    block(rows, m, 0, pairs, four_rounded_sums);
  } else if (k >= 4) {
    const int64_t rows = whole(2, m), columns = whole(4, n);
    block(0, rows, 0, columns, two_sums);
    block(rows, m, 0, columns, turning_at(whole(4, k)));
    block(0, m, columns, pairs, four_rounded_sums);
  } else {
    const int64_t rows = whole(4, m), columns = whole(x.beta == 0 ? 8 : 4, n);
    block(0, rows, 0, columns, fused);
    block(rows, m, 0, columns, turning_at(x.beta == 0 ? k : 0));
    block(0, m, columns, pairs, turning_at(k));
  }
  if (pairs < n) for_strips<4>(m, [&](int64_t i, auto rows) { last_column<rows>(x, i, pairs); });
}

template <class R> void gemm_small(gemm_operation op_a, gemm_operation op_b, int64_t m, int64_t n, int64_t k,
                                   const R &alpha, const R *a, int64_t lda, const R *b, int64_t ldb, const R &beta,
                                   R *c, int64_t ldc) {
  const bool b_plain = op_b == gemm_operation::plain;
  const small_product<R> x = {m, n, k, alpha, beta, anywhere(a), lda, anywhere(b), ldb, b_plain, anywhere(c), ldc};
  if (op_a == gemm_operation::plain)
    update_columns(x);
  else if (b_plain)
    dots_with_columns(x);
  else
    dots_with_rows(x);
}

#define GEMM_SMALL(R)                                                                                                  \
  template void gemm_small(gemm_operation, gemm_operation, int64_t, int64_t, int64_t, const R &, const R *, int64_t,   \
                           const R *, int64_t, const R &, R *, int64_t);
GEMM_SMALL(float)
GEMM_SMALL(double)

} // namespace zelk

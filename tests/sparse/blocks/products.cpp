// Block matrices times vectors: to the last bit against single numbers, and as a whole against dense matrices.
#include "rounding/products.h"
#include "core/zelk_core_sparse.h"
#include "rounding/orders.h"
#include "sparse/kernels.h"
#include "sparse/mv/cases.h"
#include "tests/sparse/matrices.h"
#include "tests/sparse/mv/model.h"
#include "tests/support/sums.h"

namespace zelk::test::ZELK_WIDTH {

template <class T> inline constexpr bool is_single = sizeof(real_of<T>) == 4;

// ---- a number at a time ----

// The dot product of a line onto a sum.
template <class T> static T plain_dot(T sum, const T *a, const T *x, int64_t n) {
  if (n >= 4 && n <= 6) {
    const auto p = [=](int k) { return half_fused_product(a[k], x[k]); };
    T first = sum_of(p(0), p(2)), second = sum_of(p(1), p(3));
    if (n == 6) first = add_fused(first, a[4], x[4]), second = add_fused(second, a[5], x[5]);
    sum = sum_of(sum, sum_of(first, second));
    return n == 5 ? add_fused(sum, a[4], x[4]) : sum;
  }
  constexpr row_sum order = is_complex<T>  ? is_single<T> ? rounded_by_8 : rounded_by_4
                            : is_single<T> ? quarters_32_4
                                           : quarters_16_4;
  const auto add = [=](T &to, int64_t k, bool rounded) {
    to = rounded ? add_rounded(to, a[k], x[k]) : add_fused(to, a[k], x[k]);
  };
  return add_up<T>(order, n, add, sum);
}

// sum + conj(a)·x with the real part's products in turn, and with the product formed first.
template <class T> static T in_turn(T sum, T a, T x, bool rounded = false) {
  if constexpr (!is_complex<T>) {
    return is_single<T> ? T(std::fma(double(a), double(x), double(sum))) : std::fma(a, x, sum);
  } else {
    const double p = a.re, q = a.im, u = x.re, v = x.im, im = std::fma(v, p, -(u * q));
    const double re = rounded ? (sum.re + u * p) + v * q : std::fma(v, q, std::fma(u, p, double(sum.re)));
    return {real_of<T>(re), real_of<T>(sum.im + im)};
  }
}
template <class T> static T product_first(T sum, T a, T x) {
  if constexpr (is_complex<T> && is_single<T>)
    return add_in_double(sum, a, x);
  else if constexpr (is_complex<T>)
    return sum_of(sum, half_fused_product(conjugate(a), x));
  else
    return in_turn(sum, a, x);
}

// `in_group`: the line is one of eight whose sums are formed side by side.
template <class T> static T conjugated_dot(T sum, const T *a, const T *x, int64_t n, bool in_group) {
  if constexpr (std::is_same_v<T, double>) {
    const auto add = [=](T &to, int64_t k, bool rounded) {
      to = rounded ? add_rounded(to, a[k], x[k]) : add_fused(to, a[k], x[k]);
    };
    if (!in_group) return add_up<T>(quarters_16_4, n, add, sum);
  }
  const bool rounded = std::is_same_v<T, zelk_complex_double> && !in_group;
  T lanes[4] = {};
  int64_t k = 0;
  for (; k < n / 4 * 4; ++k) lanes[k % 4] = in_turn(lanes[k % 4], a[k], x[k], rounded);
  if (k > 0) sum = sum_of(sum, sum_of(sum_of(lanes[0], lanes[2]), sum_of(lanes[1], lanes[3])));
  for (; k < n; ++k) sum = rounded ? in_turn(sum, a[k], x[k], true) : product_first(sum, a[k], x[k]);
  return sum;
}

// All lines onto element i.
template <class T> static T plain_update(T y, const T *block, const T *x, int64_t n, int64_t i) {
  const bool last = std::is_same_v<T, zelk_complex_double> && n != 6 && i >= n / 4 * 4;
  for (int64_t j = 0; j < n; ++j) {
    const T a = block[j * n + i];
    if constexpr (is_complex<T>) {
      if (last) {
        y = {std::fma(x[j].re, a.re, y.re) - a.im * x[j].im, y.im + std::fma(a.re, x[j].im, a.im * x[j].re)};
        continue;
      }
    }
    y = add_fused(y, a, x[j]);
  }
  return y;
}

template <class T> static T conjugated_update(T y, const T *block, const T *x, int64_t n, int64_t i) {
  const bool last = i >= n / 4 * 4;
  int64_t j = 0;
  for (; !is_single<T> && j + 8 <= n; j += 8) {
    const auto a = [=](int k) { return block[(j + k) * n + i]; };
    if constexpr (std::is_same_v<T, double>) {
      const auto pair = [=](int k) { return std::fma(a(k), x[j + k], a(k + 4) * x[j + k + 4]); };
      if (last) {
        y = ((pair(0) + pair(2)) + (pair(1) + pair(3))) + y;
        continue;
      }
      for (int k = 0; k < 8; ++k) y = std::fma(a(k), x[j + k], y);
    } else if constexpr (std::is_same_v<T, zelk_complex_double>) {
      const auto w = [=](int k) { return half_fused_product(conjugate(a(k)), x[j + k]); };
      const auto t = [=](int k) { return w(k).im; };
      if (last) {
        y = sum_of(sum_of(sum_of(y, w(0)), sum_of(w(2), w(1))), sum_of(w(5), sum_of(w(4), w(3))));
        y = sum_of(y, sum_of(w(7), w(6)));
        continue;
      }
      for (int k = 0; k < 8; ++k) y.re = in_turn(y, a(k), x[j + k]).re;
      y.im = ((((y.im + t(0)) + t(3)) + t(5)) + t(7)) + (((t(1) + t(2)) + t(4)) + t(6));
    }
  }
  for (; j < n; ++j) y = last ? product_first(y, block[j * n + i], x[j]) : in_turn(y, block[j * n + i], x[j]);
  return y;
}

template <class T> static void add_block(const T *block, int64_t n, bool dots, bool conjugated, const T *x, T *y) {
  for (int64_t i = 0; i < n; ++i) {
    if (dots)
      y[i] =
          conjugated ? conjugated_dot(y[i], block + i * n, x, n, i < n / 8 * 8) : plain_dot(y[i], block + i * n, x, n);
    else
      y[i] = conjugated ? conjugated_update(y[i], block, x, n, i) : plain_update(y[i], block, x, n, i);
  }
}

template <class T> static T scaled(T alpha, T s, T beta, T y) {
  if (is_zero(beta)) return half_fused_product(alpha, s);
  if constexpr (!is_complex<T>)
    return std::fma(beta, y, alpha * s);
  else
    return {std::fma(alpha.re, s.re, std::fma(y.re, beta.re, std::fma(-alpha.im, s.im, -(y.im * beta.im)))),
            std::fma(beta.re, y.im, std::fma(beta.im, y.re, std::fma(s.im, alpha.re, s.re * alpha.im)))};
}

template <class T> static std::vector<T> expected(const stored_matrix<T> &stored, const mv_case &me, T alpha,
                                                  const std::vector<T> &x, T beta, std::vector<T> y) {
  const int64_t n = stored.how.block_size, base = stored.how.base;
  const bool gathers = me.form == mv_form::gather, by_columns = stored.how.block_layout == sparse_column_major;
  for (int64_t i = 0; i < stored.lines; ++i) {
    std::vector<T> sums(n);
    for (int64_t p = stored.starts[i] - base; p < stored.ends[i] - base; ++p) {
      const int64_t j = stored.indices[p] - base;
      if (me.unit && i == j) continue;
      add_block(&stored.values[p * n * n], n, gathers != by_columns, me.conj_spread, &x[(gathers ? j : i) * n],
                gathers ? sums.data() : &y[j * n]);
    }
    for (int64_t k = 0; k < n; ++k) {
      T &to = y[i * n + k];
      const T own = me.unit ? x[i * n + k] : T{};
      if (gathers)
        to = scaled(alpha, me.unit ? sum_of(sums[k], own) : sums[k], beta, to);
      else if (me.unit)
        to = sum_of(to, own);
    }
  }
  return y;
}

template <class T> static sparse_status run(const stored_matrix<T> &stored, const sparse_descr &descr,
                                            int32_t operation, T alpha, const T *x, T beta, T *y, index_t lines) {
  const guarded<T> values(stored.values, 1);
  const guarded<index_t> indices(stored.indices);
  return mv_kernels<T>::by_blocks(0, lines, stored.how.base, stored.starts.data(), stored.ends.data(), indices, values,
                                  alpha, beta, x, y, operation, descr, stored.how.block_layout == sparse_column_major,
                                  stored.how.block_size);
}

TEST(sparse_blocks, add_up_in_their_order) {
  const auto test = [&]<class T>(T) {
    for (index_t size : {1, 4, 5, 6, 7, 8, 9, 12, 13, 16, 17, 32, 35, 39}) {
      dense_matrix<T> a(4 * size, 4 * size);
      const auto rough = rough_numbers<T>(a.elements.size(), size);
      for (index_t i = 0; i < a.rows; ++i) { // the last block row is empty, the second lacks its diagonal block
        for (index_t j = 0; j < a.cols; ++j) {
          if (i / size != 3 && (i / size != 1 || j / size != 1)) a(i, j) = rough[size_t(i) * a.cols + j];
        }
      }
      const auto x = rough_numbers<T>(a.cols, 9), y = rough_numbers<T>(a.rows, 10), scalars = rough_numbers<T>(2, 11);
      const guarded<T> vector(x, 1);
      for (int32_t layout : {sparse_row_major, sparse_column_major}) {
        const stored_matrix<T> stored(
            a, {.format = sparse_bsr, .base = layout == sparse_row_major, .block_size = size, .block_layout = layout});
        for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
          for (const sparse_descr &descr : {sparse_descr{sparse_general, sparse_lower, sparse_unit},
                                            {sparse_symmetric, sparse_full, sparse_non_unit},
                                            {sparse_symmetric, sparse_full, sparse_unit},
                                            {sparse_hermitian, sparse_full, sparse_non_unit},
                                            {sparse_hermitian, sparse_full, sparse_unit}}) {
            for (const T beta : {scalars[1], T{}}) {
              guarded<T> result(y, 1);
              EXPECT_EQ(run(stored, descr, operation, scalars[0], vector.data(), beta, result.data(), 4),
                        sparse_success);
              const mv_case me = find_mv_case(false, operation, descr);
              EXPECT_TRUE(same_bits(result.values(), expected(stored, me, scalars[0], x, beta, y)))
                  << "size " << size << " layout " << layout << " type " << descr.type << " diagonal " << descr.diag
                  << " operation " << operation << " element " << sizeof(T) << (is_complex<T> ? " complex" : "");
            }
          }
        }
      }
    }
  };
  for_each_type(test);
}

// ---- the whole road ----

TEST(sparse_blocks, give_the_product_with_any_number_of_threads) {
  const int64_t live = zelk_core_live_blocks();
  const auto test = [&]<class T>(T) {
    const T alpha = make<T>([k = 2]() mutable { return k++; });
    for (const storage &how :
         {storage{.format = sparse_bsr, .block_size = 4},
          {.format = sparse_bsr, .base = 1, .block_size = 5, .three_array = false},
          {.format = sparse_bsr, .block_size = 9, .block_layout = sparse_column_major, .reversed = true}}) {
      const auto a = sparse_numbers<T>(7 * how.block_size, 10 * how.block_size, 3, 20);
      const stored_matrix<T> stored(a, how);
      for (int threads : {1, 3, 8}) {
        zelk_core_set_threads(threads);
        for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
          const auto op_a = apply(operation, a);
          const guarded<T> x(whole_numbers<T>(op_a.cols, 5));
          for (T beta : {T{}, alpha}) {
            const std::vector<T> old = is_zero(beta) ? nans<T>(op_a.rows) : whole_numbers<T>(op_a.rows, 6);
            guarded<T> y(old);
            ASSERT_EQ(ZELK_CORE_SPARSE_MV(operation, &alpha, stored.handle, {sparse_general, 0, 0}, x, &beta, y),
                      sparse_success);
            const std::vector<T> got = y.values();
            for (index_t i = 0; i < op_a.rows; ++i) {
              T sum{};
              for (index_t j = 0; j < op_a.cols; ++j) sum = sum_of(sum, product_of(op_a(i, j), x.data()[j]));
              sum = product_of(alpha, sum);
              if (!is_zero(beta)) sum = sum_of(sum, product_of(beta, old[i]));
              EXPECT_TRUE(is_zero(sum_of(sum, negated(got[i])))) << "element " << i << " operation " << operation;
            }
          }
        }
      }
    }
  };
  for_each_type(test);
  zelk_core_set_threads(0);
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

// Whatever is refused leaves y as it was.
TEST(sparse_blocks, refuse_what_they_cannot_do) {
  const auto a = sparse_numbers<double>(24, 24, 5);
  const std::vector<double> x(24, 1), old(24, 7);
  const double one = 1;
  for (index_t size : {2, 3, 4}) {
    const stored_matrix<double> stored(a, {.format = sparse_bsr, .block_size = size});
    for (int32_t type = sparse_general; type <= sparse_block_diagonal; ++type) {
      for (int32_t operation : {sparse_as_is, sparse_transposed}) {
        std::vector<double> y = old;
        const sparse_status status = ZELK_CORE_SPARSE_MV(operation, &one, stored.handle,
                                                         {type, sparse_lower, sparse_unit}, x.data(), &one, y.data());
        const bool whole_blocks = type == sparse_general || type == sparse_block_triangular;
        EXPECT_EQ(status, size == 4 && whole_blocks ? sparse_success : sparse_not_supported);
        EXPECT_EQ(y == old, status != sparse_success) << "size " << size << " type " << type;
      }
    }
  }
  const stored_matrix<double> stored(a, {.format = sparse_bsr, .block_size = 4});
  const sparse_descr general = {sparse_general, 0, 0};
  for (const index_t lines : {0, 6}) {
    std::vector<double> y = old;
    zelk_core_fail_allocation(0);
    EXPECT_EQ(run(stored, general, sparse_as_is, 1., x.data(), 1., y.data(), lines), sparse_alloc_failed);
    zelk_core_fail_allocation(-1);
    EXPECT_EQ(y, old);
  }
  std::vector<double> y = old;
  EXPECT_EQ(run(stored, {27, 0, 0}, sparse_as_is, 1., x.data(), 1., y.data(), 6), sparse_success);
  EXPECT_EQ(y, old);
}

} // namespace zelk::test::ZELK_WIDTH

// Products of block matrices with dense ones.
#include <gtest/gtest.h>

#include "tests/spblas/bsr/blocks.h"
#include "tests/spblas/bsr/model.h"
#include "zelk_avx2/spblas_bsr.h"

namespace zelk::ZELK_WIDTH::test {

// Three selectors; kinds that have one use the first.
struct selectors {
  index_t first, triangle, diagonal;
};

template <class T> struct long_kernel {
  void(*run) ZELK_BSR_MM_ARGS(index_t, T);
  void operator()(selectors s, const index_t *m, const index_t *n, const index_t *lb, const T *alpha, const T *val,
                  const index_t *indx, const index_t *pntrb, const index_t *pntre, const T *b, const index_t *ldb, T *c,
                  const index_t *ldc, const index_t *shift) const {
    run(&s.first, &s.triangle, &s.diagonal, m, n, lb, alpha, val, indx, pntrb, pntre, b, ldb, c, ldc, shift);
  }
};
template <class T> struct short_kernel {
  void(*run) ZELK_BSR_MM_SHORT_ARGS(index_t, T);
  void operator()(selectors s, const index_t *m, const index_t *n, const index_t *lb, const T *alpha, const T *val,
                  const index_t *indx, const index_t *pntrb, const index_t *pntre, const T *b, const index_t *ldb, T *c,
                  const index_t *ldc, const index_t *shift) const {
    run(&s.first, m, n, lb, alpha, val, indx, pntrb, pntre, b, ldb, c, ldc, shift);
  }
};

template <class T> T real_alone(T a) {
  if constexpr (is_complex<T>) a.im = 0;
  return a;
}

// What the entry (i, j) of a kind's matrix comes to: add(i, j, a) for each element of the dense matrix that it is part
// of. An entry that adds nothing must not be read.
template <class T, class Add>
void entry_means(char kind, selectors s, int base, int64_t i, int64_t j, T a, const Add &add) {
  const bool is_inside = kind == 'k' ? (s.first == 1 ? j < i : j > i) : s.triangle == 1 ? j < i : j > i;
  const T other = conjugate(a);
  switch (kind) {
  case 'g':
    if (s.first == 1) return add(i, j, a);
    if (s.first == 0) return add(j, i, a);
    if (s.first == 2 || base) add(j, i, other);
    return;
  case 'd':
    if (s.first == 1 && i == j) add(i, j, a);
    return;
  case 'k':
    if (is_inside) add(i, j, a), add(j, i, negated(a));
    return;
  case 't':
    if (is_inside || (i == j && s.diagonal == 1)) s.first == 1 ? add(i, j, a) : add(j, i, a);
    return;
  case 's':
  case 'h':
    if (s.first < 0 || s.first > 2) return;
    if (i == j && s.diagonal != 0) add(i, j, kind == 'h' ? real_alone(a) : s.first == 2 ? other : a);
    if (!is_inside) return;
    add(i, j, s.first == 2 || (kind == 'h' && s.first == 1) ? other : a);
    add(j, i, s.first == 2 || (kind == 'h' && s.first == 0) ? other : a);
  }
}

template <class T, class Kernel> void check_product(char kind, int base, Kernel kernel, selectors s) {
  for (int64_t size : {1, 2, 3, 4, 5, 8, 9, 17}) {
    for (int64_t n : {1, 3, 17}) {
      SCOPED_TRACE(testing::Message() << size << " " << n << " selectors " << s.first << s.triangle << s.diagonal);
      const bool one_column = base && (kind == 'd' || kind == 'k' || kind == 't');
      const int64_t columns = one_column ? 1 : n, rows = 5;
      if (one_column && n > 1) continue;
      stored_blocks<T> a = draw_blocks<T>({rows, size, base, 2});
      const int64_t order = a.order(), ld = (base ? order : columns) + 1;
      const auto at = [&](int64_t i, int64_t v) { return columns == 1 ? i : base ? v * ld + i : i * ld + v; };
      const T alpha = number<T>(2, -1);
      std::vector<T> b = whole_numbers<T>(at(order - 1, columns - 1) + 1, 2);
      std::vector<T> c = whole_numbers<T>(b.size(), 3), want = c;
      const auto add = [&](int64_t i, int64_t j, T value) {
        const T t = product_of(alpha, value);
        for (int64_t v = 0; v < columns; ++v) want[at(i, v)] = sum_of(want[at(i, v)], product_of(t, b[at(j, v)]));
      };
      a.for_entries([&](int64_t i, int64_t j, T &value) {
        bool is_read = false;
        entry_means(kind, s, base, i, j, value, [&](int64_t r, int64_t c, T v) { add(r, c, v), is_read = true; });
        if (kind == 't' && s.diagonal != 1 && i == j) add(i, i, number<T>(1)); // for every stored diagonal block
        if (!is_read) value = nans<T>(1)[0];
      });
      const bool is_unit_diagonal = kind == 'd' && s.first != 1;
      for (int64_t i = 0; i < order && is_unit_diagonal; ++i) add(i, i, number<T>(1));

      const index_t m = rows, count = columns, lb = size, stride = ld;
      const guarded<T> values(a.values, 1), dense(b, 1);
      guarded<T> result(c);
      const guarded<index_t> indx(a.columns), begins(a.begins, 1), ends(a.ends);
      const bool has_no_matrix = is_unit_diagonal && base;
      const auto needed = [&](const auto *p) { return has_no_matrix ? nullptr : p; };
      kernel(s, &m, one_column ? nullptr : &count, &lb, &alpha, needed(values.data()), needed(indx.data()),
             needed(begins.data()), needed(ends.data()), dense.data(), columns == 1 ? nullptr : &stride, result.data(),
             columns == 1 ? nullptr : &stride, needed(&a.shift));
      EXPECT_EQ(numbers_in(result.values()), numbers_in(want));
    }
  }
}

template <class T, class Kernel> void check_selectors(char kind, int base, Kernel kernel) {
  const bool has_three = kind == 's' || kind == 'h' || kind == 't';
  for (index_t first : {0, 1, 2, 3}) {
    for (index_t triangle : {0, 1}) {
      for (index_t diagonal : {0, 1, 2}) {
        if (has_three || (triangle == 0 && diagonal == 0))
          check_product<T>(kind, base, kernel, {first, triangle, diagonal});
      }
    }
  }
}

#define CHECK_LONG(T, name, base, kind)                                                                                \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_selectors<T>(kind, base, long_kernel<T>{ZELK_SPBLAS(name)});                                                 \
  }
#define CHECK_SHORT(T, name, base, kind)                                                                               \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_selectors<T>(kind, base, short_kernel<T>{ZELK_SPBLAS(name)});                                                \
  }
#define CHECK_SYMMETRIC(T, name, base) CHECK_LONG(T, name, base, 's')
#define CHECK_HERMITIAN(T, name, base) CHECK_LONG(T, name, base, 'h')
#define CHECK_TRIANGULAR(T, name, base) CHECK_LONG(T, name, base, 't')
#define CHECK_SKEW(T, name, base) CHECK_SHORT(T, name, base, 'k')
#define CHECK_GENERAL(T, name, base) CHECK_SHORT(T, name, base, 'g')
#define CHECK_DIAGONAL(T, name, base) CHECK_SHORT(T, name, base, 'd')

TEST(bsr_dense, values) {
  ZELK_BSR_MM_SYMMETRIC(CHECK_SYMMETRIC)
  ZELK_BSR_MM_HERMITIAN(CHECK_HERMITIAN)
  ZELK_BSR_MM_TRIANGULAR(CHECK_TRIANGULAR)
  ZELK_BSR_MM_SKEW(CHECK_SKEW)
  ZELK_BSR_MM_GENERAL(CHECK_GENERAL)
  ZELK_BSR_MM_DIAGONAL(CHECK_DIAGONAL)
}

} // namespace zelk::ZELK_WIDTH::test

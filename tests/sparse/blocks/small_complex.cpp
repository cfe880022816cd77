// Complex matrices with blocks of size 2 and 3 times vectors: as what they stand for, and to the last bit.
#include "sparse/mv/cases.h"
#include "tests/sparse/blocks/model.h"

namespace zelk::test::ZELK_WIDTH {

// ---- whole numbers ----

constexpr index_t block_rows = 12;

// One triangle, or all, of a matrix that counts by elements or by blocks.
struct stored_kind {
  sparse_descr descr;
  index_t size;

  bool unit() const { return descr.type != sparse_general && descr.diag != sparse_non_unit; }
  bool any_triangle() const { return descr.type == sparse_triangular || descr.type == sparse_block_triangular; }
  bool mirrored() const {
    return (descr.type == sparse_symmetric || descr.type == sparse_hermitian) && descr.fill != sparse_full;
  }
  bool by_elements() const { return descr.type == sparse_triangular || mirrored(); }
  bool reads(index_t i, index_t j) const {
    if (!by_elements()) i /= size, j /= size;
    if (i == j) return !unit();
    return (!any_triangle() && !mirrored()) || (descr.fill == sparse_lower ? j < i : j > i);
  }
  template <class T> T meant(const dense_matrix<T> &a, index_t i, index_t j) const {
    if (unit() && (by_elements() ? i == j : i / size == j / size)) return number<T>(i == j);
    const bool hermitian = descr.type == sparse_hermitian;
    if (mirrored() && hermitian && i == j) return number<T>(a(i, i).re);
    if (reads(i, j)) return a(i, j);
    return !mirrored() ? T{} : hermitian ? conjugate(a(j, i)) : a(j, i);
  }
};

// Rows of many lengths, some without a diagonal block, others empty. What isn't read is NaN. What is stored whole is
// what its type says.
template <class T> static dense_matrix<T> fill_blocks(const stored_kind &me) {
  const index_t n = block_rows * me.size;
  dense_matrix<T> a(n, n);
  const auto numbers = whole_numbers<T>(size_t(n) * n, me.size);
  const T nan = nans<T>(1)[0];
  for (index_t i = 0; i < n; ++i) {
    for (index_t j = 0; j < n; ++j) {
      const index_t row = i / me.size, column = j / me.size;
      if (row == 5 || column == 5 || (row * column + row + column) % 3 == 1 || (row == column && row % 3 == 1))
        continue;
      const bool turns = j < i && (me.descr.type == sparse_symmetric || me.descr.type == sparse_hermitian);
      T x = numbers[turns ? size_t(j) * n + i : size_t(i) * n + j];
      if (turns && me.descr.type == sparse_hermitian) x = conjugate(x);
      if (i == j && me.descr.type == sparse_hermitian) x.im = me.mirrored() ? nan.im : 0;
      a(i, j) = me.reads(i, j) ? x : nan;
    }
  }
  return a;
}

// Two calls share the rows.
template <class T> static void check_product(const stored_kind &me, int32_t operation, int32_t layout) {
  const auto a = fill_blocks<T>(me);
  const index_t n = a.rows;
  dense_matrix<T> meant(n, n);
  for (index_t i = 0; i < n; ++i) {
    for (index_t j = 0; j < n; ++j) meant(i, j) = me.meant(a, i, j);
  }
  const auto op_a = apply(operation, meant);
  const stored_matrix<T> stored(a, {.format = sparse_bsr,
                                    .base = layout == sparse_row_major,
                                    .block_size = me.size,
                                    .block_layout = layout,
                                    .three_array = me.descr.fill == sparse_lower,
                                    .reversed = me.descr.fill == sparse_upper});
  const guarded<index_t> indices(stored.indices);
  const guarded<T> values(stored.values, 1), x(whole_numbers<T>(n, 9), 1);
  const bool accumulates = find_mv_case(false, operation, me.descr).accumulates();
  const T alpha = number<T>(2, 3), beta = number<T>(me.size - 2, -0.0);
  const auto old = accumulates || me.size == 3 ? whole_numbers<T>(n, 10) : nans<T>(n);
  guarded<T> y(old, 1);
  for (const auto &[begin, end] : {std::pair<index_t, index_t>{0, 5}, {5, block_rows}}) {
    EXPECT_EQ(mv_kernels<T>::by_blocks(begin, end, stored.how.base, stored.starts.data(), stored.ends.data(), indices,
                                       values, alpha, beta, x, y, operation, me.descr, layout != sparse_row_major,
                                       me.size),
              sparse_success);
  }
  const auto got = y.values(), xs = x.values();
  for (index_t i = 0; i < n; ++i) {
    T sum{};
    for (index_t j = 0; j < n; ++j) sum = sum_of(sum, product_of(op_a(i, j), xs[j]));
    if (!accumulates) sum = product_of(alpha, sum);
    if (accumulates || me.size == 3) sum = sum_of(sum, old[i]);
    ASSERT_TRUE(is_zero(sum_of(sum, negated(got[i])))) << "element " << i;
  }
}

template <class Test> static void for_each_kind(const Test &test) {
  for (const int32_t type :
       {sparse_general, sparse_symmetric, sparse_hermitian, sparse_triangular, sparse_block_triangular}) {
    for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
      for (int32_t fill = sparse_lower; fill <= sparse_full; ++fill) {
        for (int32_t diag = sparse_non_unit; diag <= sparse_unit; ++diag) {
          for (const int32_t layout : {sparse_row_major, sparse_column_major}) {
            for (const index_t size : {2, 3}) {
              SCOPED_TRACE(testing::Message() << "type " << type << " operation " << operation << " fill " << fill
                                              << " diagonal " << diag << " layout " << layout << " size " << size);
              test(stored_kind{{type, fill, diag}, size}, operation, layout);
            }
          }
        }
      }
    }
  }
}

TEST(small_complex_blocks, multiply_by_what_the_matrix_stands_for) {
  for_each_kind([](const stored_kind &me, int32_t operation, int32_t layout) {
    check_product<zelk_complex_float>(me, operation, layout);
    check_product<zelk_complex_double>(me, operation, layout);
  });
}

} // namespace zelk::test::ZELK_WIDTH

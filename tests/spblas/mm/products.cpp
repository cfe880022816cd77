// All products of compressed rows with dense matrices, to the last bit.
#include <gtest/gtest.h>

#include <sys/mman.h>

#include "core/zelk_core_settings.h"
#include "tests/spblas/mm/model.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"
#include "zelk_avx2/spblas_mm.h"

namespace zelk::ZELK_WIDTH::test {

// Runs the kernels on a deliberately awkward matrix and compares every element of C, and the gaps
// between its lines, with column_model. check() builds the operands, lets the model fill `want`
// column by column and then calls the kernel on guarded copies. check_par() and check_seq() supply
// that call, the first in several ranges, the second in one go. Two further tests cover matrices
// without rows and elements at very large offsets.
template <class T> using par_kernel = void(*) ZELK_MMOUT_PAR_ARGS(index_t, T);
template <class T> using seq_kernel = void(*) ZELK_MMOUT_SEQ_ARGS(index_t, T);

static bool is_spread(member m) {
  return m.is_transposed() && (m.kind == matrix_kind::general || m.kind == matrix_kind::triangular);
}
// For these members a kernel's range counts rows of A, for the others columns of B and C.
static bool takes_rows(member m) {
  return m.kind == matrix_kind::general && !m.is_transposed() && m.layout == layout::row_major;
}

// Rows of all lengths around the edges of groups, unsorted, on both sides of the diagonal, with repeated columns and
// diagonals. What a member must not read is NaN.
template <class T> struct rough_matrix {
  // The model reads `rows`, with columns from zero; the kernels read the arrays below, with
  // me.base added to the columns.
  std::vector<row_of<T>> rows;
  std::vector<T> values;
  std::vector<index_t> columns, begins, ends;

  explicit rough_matrix(member me, uint64_t seed = 1) {
    random_source random(seed);
    const int lengths[] = {0, 1, 2, 3, 4, 5, 7, 8, 9, 12, 15, 16, 17, 20, 33, 40, 0, 6, 11, 24};
    const auto nan = std::numeric_limits<real_of<T>>::quiet_NaN();
    const int64_t order = std::size(lengths);
    // Row pointers start at 5 and not at me.base, so a kernel has to measure offsets from the
    // first pointer.
    const index_t origin = 5;
    for (int64_t i = 0; i < order; ++i) {
      row_of<T> row(lengths[i]);
      // A zero from below(3) puts the entry on the diagonal. Rows with more than 20 entries must
      // repeat columns, as there are only 20.
      for (auto &[j, v] : row) j = random.below(3) ? random.below(order) : i, v = rough_numbers<T>(1, random.next())[0];
      begins.push_back(origin + values.size());
      for (auto [j, v] : row) {
        columns.push_back(j + me.base);
        const bool is_used = j == i ? !me.is_unit() : me.is_lower() ? j < i : j > i;
        // Triangles and skew matrices get no NaN here, since their sums run over whole rows and
        // subtract the unwanted part. NaN goes only into `values`; `rows` keeps the numbers.
        const bool skips = (me.is_mirrored() && me.kind != matrix_kind::skew && !is_used) ||
                           (me.kind == matrix_kind::diagonal && j != i);
        if (skips) v = make<T>([=] { return nan; });
        if constexpr (is_complex<T>) {
          if (me.kind == matrix_kind::hermitian && i == j) v.im = nan;
        }
        values.push_back(v);
      }
      // An empty row may end before it begins: row 16 ends one below its begin, and kernels must
      // take that as empty.
      ends.push_back(row.empty() ? begins.back() - i % 3 : origin + values.size());
      rows.push_back(row);
    }
  }
};

// A dense matrix with gaps between its lines, which nobody touches.
template <class T> struct dense {
  layout order;
  // `ld` has to be declared before `all`, whose size depends on it. No gap follows the last line:
  // 20 rows of 11 columns have ld 14 and 20 * 14 - 3 = 277 elements.
  int64_t rows, columns, ld;
  std::vector<T> all;
  dense(layout order, int64_t rows, int64_t columns, uint64_t seed)
      : order(order), rows(rows), columns(columns), ld((order == layout::row_major ? columns : rows) + 3),
        all(rough_numbers<T>(ld * (order == layout::row_major ? rows : columns) - 3, seed)) {}
  T &at(int64_t i, int64_t j) { return all[order == layout::row_major ? i * ld + j : j * ld + i]; }
  std::vector<T> column(int64_t j) {
    std::vector<T> x;
    for (int64_t i = 0; i < rows; ++i) x.push_back(at(i, j));
    return x;
  }
  void set_column(int64_t j, const std::vector<T> &x) {
    for (int64_t i = 0; i < rows; ++i) at(i, j) = x[i];
  }
};

// Each call of the generator subtracts 1.1, giving -0.4 first and -1.5 next.
template <class T> static const T alpha = make<T>([x = 0.7]() mutable { return x -= 1.1; });
template <class T> static const T betas[] = {T{}, make<T>([x = 0.6]() mutable { return x -= 0.9; })};

template <class T, class Call> void check(member me, int64_t n, size_t odd, const Call &call) {
  const rough_matrix<T> a(me);
  const int64_t order = a.rows.size();
  for (const T beta : betas<T>) {
    SCOPED_TRACE(is_zero(beta) ? "beta = 0" : "beta");
    dense<T> b(me.layout, order, n, 2), c(me.layout, order, n, 3), want = c;
    // With beta zero old C is all NaN, so a kernel that reads it fails the comparison.
    if (is_zero(beta)) c.all = nans<T>(c.all.size()), want = c;
    for (int64_t j = 0; j < n; ++j) {
      const std::vector<T> x = b.column(j);
      std::vector<T> y = want.column(j);
      column_model<T>{me, a.rows, alpha<T>, beta, x, y}.multiply(j, n);
      want.set_column(j, y);
    }
    guarded<T> values(a.values, odd), in(b.all, odd), out(c.all, odd);
    guarded<index_t> columns(a.columns, odd), begins(a.begins, odd), ends(a.ends, odd);
    zelk_core_refuse_allocations(n == 27); // then column-major matrices go without buffers
    call(order, beta, values, columns, begins, ends, in, b.ld, out, c.ld);
    // Switched back at once, before an ASSERT can leave the function with it still on.
    zelk_core_refuse_allocations(false);
    dense<T> got = c;
    got.all = out.values();
    for (int64_t i = 0; i < order; ++i) {
      for (int64_t j = 0; j < n; ++j) {
        ASSERT_TRUE(same_bits(got.at(i, j), want.at(i, j)))
            << i << ", " << j << " of " << n << " columns, " << a.rows[i].size() << " entries";
      }
    }
    // Covers the gaps too, so a write between the lines is noticed.
    ASSERT_TRUE(same_bits(got.all, want.all)) << "beside the matrix";
  }
}

template <class T> void check_par(member me, par_kernel<T> kernel) {
  const bool by_rows = takes_rows(me);
  std::vector<index_t> counts = {1, 2, 11, 27, 35};
  // The model has special cases for 4, 8, 16 and 24 columns and for those left over after fours,
  // hence the many widths.
  if (by_rows) counts = {1, 2, 3, 4, 5, 7, 8, 9, 12, 16, 17, 20, 24, 28, 32, 33, 55};
  for (const index_t n : counts) {
    check<T>(me, n, n % 2,
             [&](index_t m, T beta, const T *values, const index_t *columns, const index_t *begins, const index_t *ends,
                 const T *b, index_t ldb, T *c, index_t ldc) {
               const index_t all = by_rows ? m : n, cut = all / 2;
               // Ranges count from 1 and include both ends: 11 columns give 1 to 5, the empty 6 to
               // 5, and 6 to 11. An empty range must leave C alone, or beta would be applied
               // twice. With one column the first two ranges are empty.
               for (auto [first, last] : {std::pair<index_t, index_t>{1, cut}, {cut + 1, cut}, {cut + 1, all}}) {
                 kernel(&first, &last, by_rows ? nullptr : &m, by_rows ? &n : nullptr, is_spread(me) ? &m : nullptr,
                        &alpha<T>, values, columns, begins, ends, b, &ldb, c, &ldc, &beta);
               }
             });
  }
}

template <class T> void check_seq(member me, seq_kernel<T> kernel) {
  for (const index_t n : {1, 11}) {
    check<T>(me, n, n % 2,
             [&](index_t m, T beta, const T *values, const index_t *columns, const index_t *begins, const index_t *ends,
                 const T *b, index_t ldb, T *c, index_t ldc) {
               // A unit diagonal needs no stored matrix, so these kernels must work without one.
               if (me.is_unit()) values = nullptr, columns = begins = ends = nullptr;
               kernel(&m, &n, nullptr, &alpha<T>, values, columns, begins, ends, b, &ldb, c, &ldc, &beta);
             });
  }
}

// The name selects both the member for the model and the kernel, so the two cannot drift apart.
// The braces end each trace before the next begins.
#define CHECK_PAR(T, name)                                                                                             \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_par<T>(member_named(#name), ZELK_SPBLAS(name##__mmout_par));                                                 \
  }
#define CHECK_SEQ(T, name)                                                                                             \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_seq<T>(member_named(#name), ZELK_SPBLAS(name##__mmout_seq));                                                 \
  }

TEST(csr_mm, general) {
  ZELK_CSR_MM_ROWS(CHECK_PAR);
  ZELK_CSR_MM_COLUMNS(CHECK_PAR);
}
TEST(csr_mm, triangles) { ZELK_CSR_MM_TRIANGLES(CHECK_PAR); }
TEST(csr_mm, skew) { ZELK_CSR_MM_SKEW(CHECK_PAR); }
TEST(csr_mm, mirrored) { ZELK_CSR_MM_MIRRORED(CHECK_PAR); }
TEST(csr_mm, transposed) { ZELK_CSR_MM_TRANSPOSED(CHECK_PAR); }
TEST(csr_mm, diagonals) { ZELK_CSR_MM_DIAGONALS(CHECK_SEQ); }

// Without rows only transposed matrices have anything to do: C has k rows then.
template <class T> void check_no_rows(member me, par_kernel<T> kernel) {
  if (takes_rows(me)) return;
  const index_t none = 0, one = 1, n = 3, k = 3, ld = 3;
  const T beta = zelk::test::number<T>(2);
  std::vector<T> c(9, zelk::test::number<T>(1));
  // The matrix and B are null, so nothing may be read from them. Transposed members still scale
  // all 3 by 3 elements from 1 to 2; for the others C has no rows and stays 1.
  kernel(&one, &n, &none, nullptr, &k, &alpha<T>, nullptr, nullptr, nullptr, nullptr, nullptr, &ld, c.data(), &ld,
         &beta);
  EXPECT_TRUE(same_bits(c, std::vector<T>(9, zelk::test::number<T>(is_spread(me) ? 2 : 1))));
}
#define CHECK_NO_ROWS(T, name)                                                                                         \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_no_rows<T>(member_named(#name), ZELK_SPBLAS(name##__mmout_par));                                             \
  }
TEST(csr_mm, no_rows) {
  ZELK_CSR_MM_COLUMNS(CHECK_NO_ROWS);
  ZELK_CSR_MM_TRIANGLES(CHECK_NO_ROWS);
  ZELK_CSR_MM_SKEW(CHECK_NO_ROWS);
  ZELK_CSR_MM_MIRRORED(CHECK_NO_ROWS);
  ZELK_CSR_MM_TRANSPOSED(CHECK_NO_ROWS);
}

// Small integers, large matrices: the last rows and columns lie behind 2^31 elements. Memory is only reserved.
TEST(csr_mm, far_elements) {
  const index_t ld = 1 << 30, one = 1, four = 4;
  // Room for 3 * 2^30 floats and 1024 more, so that elements `last` and `last + 3` still fit.
  // Fresh anonymous pages are zero, and only those touched take memory.
  const size_t bytes = (size_t(3) << 32) + 4096;
  void *memory[2];
  for (void *&p : memory) {
    p = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    ASSERT_NE(p, MAP_FAILED);
  }
  float *b = static_cast<float *>(memory[0]), *c = static_cast<float *>(memory[1]);
  const size_t last = 3 * size_t(ld);
  b[last] = 5;
  const float value = 2, scale = 1, zero = 0;
  // Just the fourth row has an entry, 2 in the fourth column counted from zero as 3. It meets the
  // 5 in B, hence 10 everywhere below.
  const index_t begins[] = {0, 0, 0, 0}, ends[] = {0, 0, 0, 1}, column = 3;
  const auto run = [&](par_kernel<float> kernel, index_t first, index_t to, const index_t *at) {
    // Cleared before each kernel, so that the 10 of the previous one cannot pass for its result.
    c[last] = 0;
    kernel(&first, &to, &four, &one, &four, &scale, &value, at, begins, ends, b, &ld, c, &ld, &zero);
    return c[last];
  };
  EXPECT_EQ(run(ZELK_SPBLAS(scsr0ng__c__mmout_par), 4, 4, &column), 10);
  EXPECT_EQ(run(ZELK_SPBLAS(scsr0ntlnc__mmout_par), 1, 1, &column), 10);
  EXPECT_EQ(run(ZELK_SPBLAS(scsr0tg__c__mmout_par), 1, 1, &column), 10);
  b[last + 3] = 5; // in column-major matrices the last column is far away
  const auto in_columns = [&](par_kernel<float> kernel) {
    c[last + 3] = 0;
    kernel(&four, &four, &four, &four, &four, &scale, &value, &column, begins, ends, b, &ld, c, &ld, &zero);
    return c[last + 3];
  };
  EXPECT_EQ(in_columns(ZELK_SPBLAS(scsr0ng__f__mmout_par)), 10);
  EXPECT_EQ(in_columns(ZELK_SPBLAS(scsr0nsunf__mmout_par)), 10);
  // A failed EXPECT does not leave the test, so the mappings are released in that case as well.
  for (void *p : memory) munmap(p, bytes);
}

} // namespace zelk::ZELK_WIDTH::test

// Products with matrices stored by diagonals.
#include <gtest/gtest.h>

#include <sys/mman.h>

#include "spblas/axpy.h"
#include "tests/spblas/dia/model.h"

namespace zelk::ZELK_WIDTH::test {

// The two pointer types are distinct, so they select the `run` that fits, and check_bits reads
// from the type whether it has a vector kernel.
template <class T> using vector_kernel = void(*) ZELK_DIA_MVOUT_ARGS(index_t, T);
template <class T> using matrix_kernel = void(*) ZELK_DIA_MMOUT_ARGS(index_t, T);

// Both kernels in one shape: the product in `count` columns of C, from `first` on.
template <class T> struct call {
  // `first` counts from 0 and is the number of columns in front that must stay as they are. The
  // vector form ignores `first` and `count`.
  member me;
  index_t m, k, first, count;
  T alpha;
};

// Works on copies in guarded memory, shifted by `odd`, and returns the whole of y, so that the
// caller also sees elements that should not have changed.
template <class T> std::vector<T> run(vector_kernel<T> kernel, const call<T> &in, const diagonals<T> &a,
                                      const std::vector<T> &x, const std::vector<T> &y, size_t odd = 0) {
  const guarded<T> val(a.values, odd), read(x, odd);
  const guarded<index_t> idiag(a.distances, odd);
  guarded<T> result(y, odd);
  const index_t lval = a.ld, ndiag = a.distances.size();
  // Members of the diagonal kind get a null pointer for k, as all members do for the two leading
  // arguments: reading through one of these would crash the test.
  const bool reads_k = in.me.kind != matrix_kind::diagonal;
  kernel(nullptr, nullptr, &in.m, reads_k ? &in.k : nullptr, &in.alpha, val, &lval, idiag, &ndiag, read, result);
  return result.values();
}

template <class T> std::vector<T> run(matrix_kernel<T> kernel, const call<T> &in, const diagonals<T> &a,
                                      const std::vector<T> &b, const std::vector<T> &c, size_t odd = 0) {
  // B and C hold exactly `last` columns each, so their column distances follow from their sizes.
  const guarded<T> val(a.values, odd), read(b, odd);
  const guarded<index_t> idiag(a.distances, odd);
  guarded<T> result(c, odd);
  const index_t lval = a.ld, ndiag = a.distances.size(), last = in.first + in.count;
  // The kernel counts columns from 1 and includes the last: `first` 2 and `count` 3 become columns
  // 3 to 5. A count of 0 gives an empty range, such as 2 to 1, but then `first` must be above 0,
  // or these divisions are by zero.
  const index_t first = in.first + 1, ldb = b.size() / last, ldc = c.size() / last;
  const bool reads_k = in.me.kind != matrix_kind::diagonal;
  kernel(&first, &last, &in.m, reads_k ? &in.k : nullptr, &in.alpha, val, &lval, idiag, &ndiag, read, &ldb, nullptr,
         result, &ldc);
  return result.values();
}

// The extreme distances reach no entry of a matrix. They show whether a kernel adds a row number
// to a distance before it has compared the two, which would overflow.
static const index_t smallest = std::numeric_limits<index_t>::min(), greatest = std::numeric_limits<index_t>::max();
// In no order, and with 0, 3 and -1 twice. A repeated diagonal has values of its own and takes its
// turn where it stands, as in add_product.
static const std::vector<index_t> distances = {0,  3, -1, 2,  smallest, -8, 0,  1, -3, 7, 4,  -2,
                                               -7, 8, 9,  -4, greatest, -1, -9, 3, 5,  6, -15};

// All members with rough numbers, in which a wrong order or rounding shows.
template <class T, class Kernel> void check_bits(member me, Kernel kernel) {
  constexpr bool is_vector = std::is_same_v<Kernel, vector_kernel<T>>;
  // Only the general and triangular kinds are tried with k different from m.
  const bool is_square = me.kind != matrix_kind::general && me.kind != matrix_kind::triangular;
  // Runs of 15 to 19 rows and others; as many columns as there are ways to share them.
  for (auto [m, k] : {std::pair{19, 19}, {20, is_square ? 20 : 34}, {37, is_square ? 37 : 18}, {1, 1}}) {
    const bool back = walks_back(me);
    // The matrix is k by m where the member walks back. Diagonals that the member must not read
    // are NaN, so that using one shows in the result.
    const diagonals<T> a = draw_diagonals(me, back ? k : m, back ? m : k, distances, rough_numbers<T>(997, m));
    // Columns are taken in fours where possible, and the rest may round differently: 1 and 3 have
    // no whole four, 8 has nothing else, and 21 is five fours and one left over.
    for (int n : is_vector ? std::vector{1} : std::vector{1, 3, 8, 21}) {
      // With 37 rows and k = 18, the ones on the diagonal still read 37 elements of each column of
      // B, so 18 would be too few.
      const int rows = me.is_unit() ? std::max(m, k) : k; // of B: the ones on the diagonal don't ask for k
      // The two columns in front and the gaps behind each column hold rough numbers too. They are
      // compared in the end, so a stray write is found.
      const int first = is_vector ? 0 : 2, ldb = is_vector ? rows : rows + 1, ldc = is_vector ? m : m + 3;
      const call<T> in{me, m, k, first, n, number<T>(0.7, -0.3)};
      std::vector<T> b = rough_numbers<T>(ldb * (first + n), 2), c = rough_numbers<T>(ldc * (first + n), 3);
      // An odd m, such as 19 or 37, also moves all arrays to odd addresses.
      const std::vector<T> got = run<T>(kernel, in, a, b, c, m % 2);
      std::vector<std::vector<T>> from, to;
      for (int j = first; j < first + n; ++j) {
        from.emplace_back(b.begin() + j * ldb, b.begin() + j * ldb + rows);
        to.emplace_back(c.begin() + j * ldc, c.begin() + j * ldc + m);
      }
      add_product(me, is_vector, m, k, in.alpha, a, from, to);
      // Only the columns that were computed are put back into c. All else there keeps its first
      // value, which makes c the complete expected memory.
      for (int j = first; j < first + n; ++j) std::copy(to[j - first].begin(), to[j - first].end(), &c[j * ldc]);
      EXPECT_TRUE(same_bits(got, c)) << m << " by " << k << ", columns " << n;
    }
  }
}

// One name gives both the kernel, by pasting, and the description of the member, by member_named,
// so the two can't get out of step.
#define CHECK_VECTOR(T, name)                                                                                          \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_bits<T, vector_kernel<T>>(member_named(#name), ZELK_SPBLAS(name##__mvout_par));                              \
  }
#define CHECK_MATRIX(T, name)                                                                                          \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_bits<T, matrix_kernel<T>>(member_named(#name), ZELK_SPBLAS(name##__mmout_par));                              \
  }
TEST(dia_products, with_vectors_round_as_told){
    ZELK_DIA_REAL_VECTOR_PRODUCTS(CHECK_VECTOR)
        ZELK_DIA_COMPLEX_VECTOR_PRODUCTS(CHECK_VECTOR)} TEST(dia_products, with_matrices_round_as_told) {
  ZELK_DIA_REAL_MATRIX_PRODUCTS(CHECK_MATRIX)
  ZELK_DIA_COMPLEX_MATRIX_PRODUCTS(CHECK_MATRIX)
}

// The same against a dense product, in whole numbers.
template <class T> void check_meaning(member me, matrix_kernel<T> kernel) {
  const int n = 21;
  const diagonals<T> a = draw_diagonals(me, n, n, distances, whole_numbers<T>(997));
  // The same matrix by rows, counted from 0. The first pointer is there from the start, and each
  // row adds its end.
  sparse_matrix<T> all{n, n, 0, {}, {}, {0}};
  for (int i = 0; i < n; ++i) {
    for (size_t l = 0; l < distances.size(); ++l) {
      // This test has to come before the sum below: `has` leaves only distances with 0 <= i + d <
      // 21, so the extreme ones never reach the addition.
      if (!a.has(i, l) || !reads(me, distances[l])) continue;
      all.indices.push_back(i + distances[l]);
      all.values.push_back(a.at(i, l));
    }
    all.pointers.push_back(all.indices.size());
  }
  member same = me;
  if (is_skew(me) && has_letter_t(me)) { // the transpose of the matrix whose other triangle is stored
    // The transpose of a skew matrix is its negative. If 5 is stored at row 0, column 3, the
    // matrix has -5 at row 3, column 0, and that is what its transpose has at row 0, column 3. So
    // the stored triangle, negated, describes the product without a transposition.
    same.operation = operation::plain;
    same.triangle = me.is_lower() ? triangle::upper : triangle::lower;
    for (T &v : all.values) v = negated(v);
  }
  std::vector<T> matrix = meant(all, same);
  // add_product takes the main diagonal of a Hermitian matrix as it is stored, imaginary parts
  // included, even for the transposed member. The dense matrix has to agree with that, hence one
  // more conjugation. Ones need none.
  if (me.kind == matrix_kind::hermitian && has_letter_t(me) && !me.is_unit()) {
    for (int i = 0; i < n; ++i) matrix[i * (n + 1)] = conjugate(matrix[i * (n + 1)]);
  }
  const T alpha = number<T>(2, -1);
  const std::vector<T> x = whole_numbers<T>(n, 2), y = whole_numbers<T>(n, 3);
  std::vector<T> want = y;
  for (int i = 0; i < n; ++i) {
    // Sums of whole numbers this small are exact, so the order of the terms doesn't matter here,
    // unlike in check_bits.
    for (int j = 0; j < n; ++j) want[i] = sum_of(want[i], product_of(alpha, product_of(matrix[i * n + j], x[j])));
  }
  EXPECT_EQ(numbers_in(run<T>(kernel, {me, n, n, 0, 1, alpha}, a, x, y)), numbers_in(want));
}
#define CHECK_MEANING(T, name)                                                                                         \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_meaning<T>(member_named(#name), ZELK_SPBLAS(name##__mmout_par));                                             \
  }
TEST(dia_products,
     match_dense_ones){ZELK_DIA_REAL_MATRIX_PRODUCTS(CHECK_MEANING) ZELK_DIA_COMPLEX_MATRIX_PRODUCTS(CHECK_MEANING)}

// Large matrices are taken in blocks, which shows where terms cancel: 2^53 swallows a one.
TEST(dia_products, go_block_by_block) {
  // Blocks have 20000 rows and 5000 columns, and the last one also takes the remainder: 14999
  // columns make two blocks, of 5000 and 9999. In the first case diagonal 0 is stored last but
  // lies in the first block, so its terms are added before those of 5500 and 10500. A null vector
  // kernel is skipped.
  struct {
    const char *name;
    member me;
    vector_kernel<double> with_vector;
    matrix_kernel<double> with_matrix;
    index_t m, k;
    std::vector<index_t> distances;
  } cases[] = {
#define CASE(letters) #letters, member_named("ddia1" #letters "f")
#define KERNELS(letters) ZELK_SPBLAS(ddia1##letters##f__mvout_par), ZELK_SPBLAS(ddia1##letters##f__mmout_par)
      {CASE(ng__), KERNELS(ng__), 4000, 14999, {5500, 10500, 0}},
      {CASE(tg__), KERNELS(tg__), 4000, 14999, {-5500, -10500, 0}},
      {CASE(nsun), KERNELS(nsun), 59999, 59999, {1, 5000, 25000}},
      {CASE(nsln), KERNELS(nsln), 59999, 59999, {-25000, -5000, -1}},
      {CASE(nau_), KERNELS(nau_), 59999, 59999, {1, 5000, 25000}},
      {CASE(tal_), nullptr, ZELK_SPBLAS(ddia1tal_f__mmout_par), 59999, 59999, {25000, 5000, 1}},
      {CASE(tau_), nullptr, ZELK_SPBLAS(ddia1tau_f__mmout_par), 59999, 59999, {-1, -5000, -25000}},
      // Blocks that no diagonal reaches, and columns beyond the last row.
      {CASE(ng__), KERNELS(ng__), 45000, 70000, {60000, -44000, 24999, 0}}};
#undef CASE
#undef KERNELS
  random_source random;
  std::vector<double> numbers(100003);
  // The order shows in the sum: 2^53 + 1 - 2^53 gives 0, as the one is rounded away, but 2^53 -
  // 2^53 + 1 gives 1.
  for (double &x : numbers) x = std::vector{0x1p53, 1., -0x1p53}[random.below(3)];
  for (const auto &c : cases) {
    SCOPED_TRACE(c.name);
    const bool back = walks_back(c.me);
    const diagonals<double> a = draw_diagonals(c.me, back ? c.k : c.m, back ? c.m : c.k, c.distances, numbers);
    // With x and alpha all ones, each term is a stored value or its negative, so nothing but the
    // order of additions can change the result.
    const std::vector<double> x(c.k, 1), y(numbers.end() - c.m, numbers.end());
    std::vector<std::vector<double>> want{y};
    // One model result serves both kernels, because for real numbers the model rounds alike for
    // vectors and for matrices.
    add_product(c.me, true, c.m, c.k, 1.0, a, {x}, want);
    const call<double> in{c.me, c.m, c.k, 0, 1, 1.0};
    if (c.with_vector) {
      EXPECT_TRUE(same_bits(run<double>(c.with_vector, in, a, x, y), want[0]));
    }
    EXPECT_TRUE(same_bits(run<double>(c.with_matrix, in, a, x, y), want[0]));
  }
}

TEST(dia_products, do_nothing_without_rows_or_columns) {
  const member me = member_named("ddia1ntluf");
  // The values are all NaN: if one of them entered a product, y would show it.
  const diagonals<double> a{3, 3, 3, {-1}, nans<double>(3)};
  const std::vector<double> x = {1, 2, 3}, y = {4, 5, 6};
  for (auto [m, k] : {std::pair<index_t, index_t>{0, 3}, {-5, 3}})
    EXPECT_EQ(run<double>(ZELK_SPBLAS(ddia1ntluf__mvout_par), {me, m, k, 0, 1, 2}, a, x, y), y);
  // The ones on the diagonal don't ask how many columns there are.
  EXPECT_EQ(run<double>(ZELK_SPBLAS(ddia1ntluf__mvout_par), {me, 3, 0, 0, 1, 2}, a, x, y),
            (std::vector<double>{6, 9, 12}));
  // No columns at all: `run` passes the range 2 to 1. Starting at 1 rather than 0 keeps `last`
  // from being zero there.
  EXPECT_EQ(run<double>(ZELK_SPBLAS(ddia1ntluf__mmout_par), {me, 3, 3, 1, 0, 2}, a, x, y), y);
}

// Values lie farther apart than 32 bits count. Only the pages that are used take memory.
TEST(dia_products, reach_values_beyond_32_bits) {
  // Distance 9 lies outside a matrix of five columns, and the diagonal at distance 1 reads zeros
  // from fresh pages. That leaves the main diagonal, in the fourth column of values.
  const index_t ld = 1 << 30, n = 5, count = 4, distances[] = {9, 1, 9, 0};
  // 2^34 bytes. The conversion comes first because 4 * 2^30 no longer fits into a 32-bit index.
  const size_t bytes = size_t(count) * ld * sizeof(float);
  void *const room = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  ASSERT_NE(room, MAP_FAILED);
  float *const val = static_cast<float *>(room);
  // The main diagonal starts at element 3 * 2^30 = 3221225472, beyond the greatest signed 32-bit
  // number. An offset computed in 32 bits would miss it.
  for (int i = 0; i < n; ++i) val[size_t(3) * ld + i] = i + 1;
  const float alpha = 1, x[] = {1, 1, 1, 1, 1};
  float y[5] = {};
  ZELK_SPBLAS(sdia1ng__f__mvout_par)(nullptr, nullptr, &n, &n, &alpha, val, &ld, distances, &count, x, y);
  EXPECT_EQ(std::vector(y, y + n), (std::vector<float>{1, 2, 3, 4, 5}));
  munmap(room, bytes);
}

} // namespace zelk::ZELK_WIDTH::test

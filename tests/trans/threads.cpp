// Matrices and batches that are large enough for several threads, against the single-thread forms, bit for bit.
#include "tests/trans/matrices.h"

namespace zelk::test {

// Compares the general entry points with the single-thread ones on large inputs, for four element
// types. Copies and sums run over orderings and letters, with both forms writing to vectors that
// start out equal, so whole vectors can be compared. The batch test first builds its references
// matrix by matrix, then feeds them to the strided and grouped forms in an order that matters,
// because later steps reuse the outputs of earlier ones.
template <class T> using threads = each_type<T>;
TYPED_TEST_SUITE(threads, element_types);

TYPED_TEST(threads, copies) {
  using T = TypeParam;
  // The sides are odd and shrink with the element size: 1501 for float and 751 for complex double.
  // As most exceeds both sides, one square array fits each ordering and transposition and leaves
  // gaps between lines.
  const size_t rows = size_t(3002 / std::sqrt(sizeof(T))) | 1, cols = rows + 2, most = cols + 1;
  const std::vector<T> a = rough_numbers<T>(most * most);
  for (char ordering : {'C', 'R'}) {
    for (char trans : {'N', 'T', 'R', 'C'}) {
      for (T alpha : {number<T>(1, 0), number<T>(0.7, -1.3)}) {
        std::vector<T> b(most * most), want = b;
        functions<T>::omatcopy(ordering, trans, rows, cols, alpha, a.data(), most, b.data(), most);
        // Strides of 1 make the strided form the same copy as the plain one.
        functions<T>::omatcopy2_seq(ordering, trans, rows, cols, alpha, a.data(), most, 1, want.data(), most, 1);
        ASSERT_TRUE(same_bits(b, want)) << ordering << trans;
      }
    }
  }
}

// Roundings of complex sums depend on the number of lines, on the size, and on the output's address.
TYPED_TEST(threads, sums) {
  using T = TypeParam;
  const struct {
    size_t lines, length, gap, offset;
  } cases[] = {{1701, 5212 / sizeof(T), 0, 0}, {1701, 5212 / sizeof(T), 0, 1}, {907, 9204 / sizeof(T), 1, 0}};
  const T alpha = number<T>(0.7, -1.3), beta = number<T>(-0.2, 0.4);
  // The inputs hold 1701 * 5600 bytes, enough for each case with its gap, whether or not the
  // operand is transposed.
  const std::vector<T> x = rough_numbers<T>(1701 * 5600 / sizeof(T), 1),
                       y = rough_numbers<T>(1701 * 5600 / sizeof(T), 2);
  // Both outputs live through all cases, so places that a case does not write hold equal leftovers
  // from earlier ones.
  std::vector<T> c(1701 * 5600 / sizeof(T)), want = c;
  char ordering = 'C';
  for (const auto &[lines, length, gap, offset] : cases) {
    for (char transa : {'N', 'T', 'R', 'C'}) {
      for (char transb : {'N', 'T', 'R', 'C'}) {
        // The ordering flips on each call. As four transb letters run inside, 'N' and 'R' meet row
        // ordering, and 'T' and 'C' meet column ordering.
        ordering = ordering == 'C' ? 'R' : 'C';
        // Rows and columns trade places with the ordering, so that the result has the listed
        // number of lines either way.
        const size_t rows = ordering == 'C' ? length : lines, cols = ordering == 'C' ? lines : length;
        const size_t lda = (transposes(transa) ? lines : length) + gap,
                     ldb = (transposes(transb) ? lines : length) + gap;
        // Both kernels write at the same offset, since the address can change the rounding.
        const auto add = [&](const auto kernel, std::vector<T> &to) {
          kernel(ordering, transa, transb, rows, cols, alpha, x.data(), lda, beta, y.data(), ldb, &to[offset],
                 length + gap);
        };
        add(functions<T>::omatadd, c);
        add(functions<T>::omatadd_seq, want);
        ASSERT_TRUE(same_bits(c, want)) << ordering << transa << transb << " " << lines << " lines, offset " << offset;
      }
    }
  }
}

TYPED_TEST(threads, batches) {
  using T = TypeParam;
  // Large enough for threads of their own, were they not in a batch.
  const size_t n = sizeof(T) == 4 ? 600 : 370, size = n * n, batch = 11, few = 2;
  const T one = number<T>(1, 0), beta = number<T>(-0.2, 0.4);
  const std::vector<T> a = rough_numbers<T>(size * batch, 1), b = rough_numbers<T>(size * batch, 2);
  std::vector<T> turned(size * batch), sum = turned, c = turned;
  // These lists point into a, c and ab, so those vectors must keep their storage until the end of
  // the test.
  std::vector<const T *> from;
  std::vector<T *> to, in_place;
  std::vector<T> ab = a;
  for (size_t i = 0; i < batch; ++i) {
    from.push_back(&a[i * size]);
    to.push_back(&c[i * size]);
    in_place.push_back(&ab[i * size]);
    functions<T>::omatcopy2_seq('C', 'T', n, n, one, from[i], n, 1, &turned[i * size], n, 1);
    functions<T>::omatadd_seq('C', 'N', 'T', n, n, one, from[i], n, beta, &b[i * size], n, &sum[i * size], n);
  }
  functions<T>::omatadd_batch_strided('C', 'N', 'T', n, n, one, a.data(), n, size, beta, b.data(), n, size, c.data(), n,
                                      size, batch);
  EXPECT_TRUE(same_bits(c, sum));
  functions<T>::omatcopy_batch_strided('C', 'T', n, n, one, a.data(), n, size, c.data(), n, size, batch);
  EXPECT_TRUE(same_bits(c, turned));
  // This leaves the transposed matrices in ab, which the last call of the test starts from.
  functions<T>::imatcopy_batch_strided('C', 'T', n, n, one, ab.data(), n, n, size, batch);
  EXPECT_TRUE(same_bits(ab, turned));

  const char trans[] = {'T', 'T'};
  // The groups hold 2 and 9 matrices. The local sides hides the list of the same name in the
  // header and serves as rows, columns and line distances alike.
  const size_t sides[] = {n, n}, sizes[] = {few, batch - few};
  const T ones[] = {one, one};
  // c already holds the transposed matrices, so without clearing it the next check would pass even
  // if nothing were written. Assigning the same size keeps the storage, so the pointers in to stay
  // valid.
  c.assign(c.size(), T{});
  functions<T>::omatcopy_batch('C', trans, sides, sides, ones, from.data(), sides, to.data(), sides, 2, sizes);
  EXPECT_TRUE(same_bits(c, turned));
  // Transposing ab a second time must bring back a exactly, as alpha = 1 does not round.
  functions<T>::imatcopy_batch('C', trans, sides, sides, ones, in_place.data(), sides, sides, 2, sizes);
  EXPECT_TRUE(same_bits(ab, a));
}

} // namespace zelk::test

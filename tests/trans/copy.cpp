// Copies out of place, against the plain loop.
#include "tests/trans/matrices.h"

namespace zelk::test {

// Runs the out-of-place copies for four element types and compares them bit for bit with results
// built element by element. The shape and size tests share one helper, which fills source and
// target with different numbers, works out the expected array, calls the single-thread strided
// form and compares whole arrays, so a stray write between lines fails too. The other tests call
// the plain, strided and batched forms directly, for exact moves, unknown letters and empty
// batches.
template <class T> using copies = each_type<T>;
TYPED_TEST_SUITE(copies, element_types);

// Whether the piece that holds position i has four, when n positions are halved down to pieces of at most four.
static bool in_piece_of_four(size_t i, size_t n) {
  // On each round i becomes relative to the half that holds it, and an odd n gives its extra
  // position to the second half. With n = 9 the pieces are 4, 2 and 3 long, so only positions 0 to
  // 3 answer true; with n = 7 they are 3 and 4, so positions 3 to 6 do.
  while (n > 4) {
    const size_t half = n / 2;
    if (i < half) {
      n = half;
    } else {
      i -= half;
      n -= half;
    }
  }
  return n == 4;
}

struct layout {
  // Gaps are elements added after a line's length times its stride; odd_bytes goes to the guarded
  // arrays.
  size_t gap_a, stride_a, gap_b, stride_b, odd_bytes;
};

template <class T> static void check(char ordering, char trans, size_t rows, size_t cols, T alpha, layout at) {
  const bool turns = transposes(trans), conj = conjugates<T>(trans), one = same_bits(alpha, number<T>(1, 0));
  const size_t lines = ordering == 'C' ? cols : rows, length = ordering == 'C' ? rows : cols;
  // A stride of 2, a gap of 1 and 3 elements a line give lda = 7. A transposed result has lines as
  // long as the source has lines, hence the switch for ldb.
  const size_t lda = length * at.stride_a + at.gap_a, ldb = (turns ? lines : length) * at.stride_b + at.gap_b;
  const std::vector<T> from = rough_numbers<T>(span(lines, length, lda, at.stride_a), 1);
  std::vector<T> want = rough_numbers<T>(span(turns ? length : lines, turns ? lines : length, ldb, at.stride_b), 2);
  // b must take its contents from want before the loop below changes it, so that places outside
  // the result agree.
  guarded<T> a(from, at.odd_bytes), b(want, at.odd_bytes);
  for (size_t i = 0; i < lines; ++i) {
    for (size_t j = 0; j < length; ++j) {
      // This picks the rounding expected for complex doubles: elements outside a group of four use
      // the other fused form. Without transposition the groups start at 0, so of 9 elements only
      // the last is outside.
      const bool grouped = turns ? in_piece_of_four(j, length) : j < length / 4 * 4;
      T x = from[i * lda + j * at.stride_a];
      // A transposition with alpha = 1 moves bits and at most flips a sign; without transposition
      // the product is formed even for 1.
      if (!turns || !one)
        x = product(alpha, x, conj, sizeof(T) == 16 && !grouped);
      else if constexpr (is_complex<T>)
        x.im = conj ? -x.im : x.im;
      want[turns ? j * ldb + i * at.stride_b : i * ldb + j * at.stride_b] = x;
    }
  }
  functions<T>::omatcopy2_seq(ordering, trans, rows, cols, alpha, a, lda, at.stride_a, b, ldb, at.stride_b);
  // A failed assertion leaves only this helper, so the caller's loops go on to the next shape.
  ASSERT_TRUE(same_bits(b, want)) << ordering << trans << " " << rows << " x " << cols << " gaps " << at.gap_a << " "
                                  << at.gap_b << " strides " << at.stride_a << " " << at.stride_b;
}

TYPED_TEST(copies, every_shape_letter_and_layout) {
  const layout layouts[] = {{0, 1, 0, 1, 0}, {3, 1, 4, 1, 0}, {0, 1, 0, 1, 1}, {1, 2, 0, 3, 0}};
  for (char trans : {'N', 'T', 'R', 'C'}) {
    for (TypeParam alpha : {number<TypeParam>(1, 0), number<TypeParam>(0.7, -1.3)}) {
      for (const layout &at : layouts) {
        for (size_t rows : sides) {
          // The parity of rows picks the ordering, which covers both without doubling the number
          // of calls.
          for (size_t cols : sides) check(rows % 2 ? 'C' : 'R', trans, rows, cols, alpha, at);
        }
      }
    }
  }
}

// Elements of a line may lie further apart than the lines: such a copy is a transposition.
TYPED_TEST(copies, interleaved_lines) {
  using T = TypeParam;
  const T one = number<T>(1, 0);
  for (size_t lines : {1, 2, 9}) {
    for (size_t length : {1, 3, 9}) {
      const std::vector<T> a = whole_numbers<T>(lines * length);
      std::vector<T> interleaved(a.size()), turned(a.size());
      functions<T>::omatcopy2('R', 'N', lines, length, one, a.data(), 1, lines, interleaved.data(), length, 1);
      functions<T>::omatcopy('R', 'T', length, lines, one, a.data(), lines, turned.data(), length);
      EXPECT_TRUE(same_bits(interleaved, turned)) << lines << " lines of " << length;
    }
  }
}

// Beyond the size from which outputs are written past the caches.
TYPED_TEST(copies, large_matrices) {
  // The root keeps the matrix near 2100 * 2100 bytes, about 4.4 million, for each type: 1050
  // floats or 525 complex doubles a side.
  const size_t side = size_t(2100 / std::sqrt(sizeof(TypeParam)));
  for (size_t gap : {0, 1, 8}) {
    for (char trans : {'N', 'T', 'C'}) check('C', trans, side, side + 13, number<TypeParam>(1, 0), {gap, 1, gap, 1, 0});
  }
  check('R', 'T', side + 5, side, number<TypeParam>(0.3, 2), {0, 1, 0, 1, 0});
  // A result line takes 4096 bytes for each type, such as 1024 floats, and a source line of 1040
  // elements is a multiple of 64 bytes too.
  check('C', 'T', 1040, 4096 / sizeof(TypeParam), number<TypeParam>(1, 0),
        {0, 1, 0, 1, 0}); // every line begins at a cache line
}

// Moves keep what a product would change.
TYPED_TEST(copies, moves_are_exact_and_products_are_not) {
  using T = TypeParam;
  using R = real_of<T>;
  const R infinity = std::numeric_limits<R>::infinity();
  const std::vector<T> a = {number<T>(infinity, 0), number<T>(-0.0, 1), number<T>(std::nan(""), 2), number<T>(3, -0.0)};
  std::vector<T> b(4), turned = {a[0], a[2], a[1], a[3]};
  // The negative zero in the imaginary part must still count as 1. A real multiplication would
  // turn the infinite element's imaginary part into NaN, since 0 times infinity is NaN.
  const T one = number<T>(1, -0.0), zero = number<T>(0, 0);
  functions<T>::omatcopy('C', 'n', 2, 2, one, a.data(), 2, b.data(), 2);
  EXPECT_TRUE(same_bits(a, b));
  functions<T>::omatcopy('r', 't', 2, 2, one, a.data(), 2, b.data(), 2);
  EXPECT_TRUE(same_bits(turned, b));
  // An alpha of zero must still multiply: infinity times 0 gives the NaN looked for below, where a
  // plain fill with zeros would not.
  functions<T>::omatcopy('C', 'N', 2, 2, zero, a.data(), 2, b.data(), 2);
  EXPECT_TRUE(std::isnan(reinterpret_cast<R *>(b.data())[0]));
}

TYPED_TEST(copies, unknown_letters_do_nothing) {
  using T = TypeParam;
  // b starts with other numbers than a, so even a partial copy would show.
  const std::vector<T> a = rough_numbers<T>(6, 1), before = rough_numbers<T>(6, 2);
  std::vector<T> b = before;
  functions<T>::omatcopy('X', 'N', 2, 3, a[0], a.data(), 2, b.data(), 2);
  functions<T>::omatcopy('C', 'X', 2, 3, a[0], a.data(), 2, b.data(), 2);
  EXPECT_TRUE(same_bits(b, before));
}

TYPED_TEST(copies, batches) {
  using T = TypeParam;
  // A matrix has 15 elements, so a distance of 17 leaves two places after each that must stay
  // blank.
  const size_t rows = 3, cols = 5, distance = 17, batch = 4;
  const T alpha = number<T>(2, -1);
  const std::vector<T> a = whole_numbers<T>(distance * batch), blank = nans<T>(distance * batch);
  std::vector<T> want = blank, strided = blank, grouped = blank;
  for (size_t i = 0; i < batch; ++i)
    functions<T>::omatcopy('C', 'T', rows, cols, alpha, &a[i * distance], rows, &want[i * distance], cols);
  functions<T>::omatcopy_batch_strided('C', 'T', rows, cols, alpha, a.data(), rows, distance, strided.data(), cols,
                                       distance, batch);
  EXPECT_TRUE(same_bits(strided, want));

  // Two groups with an empty one between them, and matrices without elements.
  const char trans[] = {'T', 'N', 'C', 'T'};
  // The pointer lists advance by each group's size: the first group takes entries 0 to 2, the
  // second none, the third the null entry with its 0 rows, and the last entry 4.
  const size_t all_rows[] = {rows, rows, 0, rows}, all_cols[] = {cols, cols, cols, cols}, sizes[] = {3, 0, 1, 1};
  const T alphas[] = {alpha, alpha, alpha, alpha};
  const T *from[] = {&a[0], &a[distance], &a[2 * distance], nullptr, &a[3 * distance]};
  T *to[] = {&grouped[0], &grouped[distance], &grouped[2 * distance], nullptr, &grouped[3 * distance]};
  functions<T>::omatcopy_batch('C', trans, all_rows, all_cols, alphas, from, all_rows, to, all_cols, 4, sizes);
  EXPECT_TRUE(same_bits(grouped, want));

  functions<T>::omatcopy_batch('C', nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, nullptr);
  functions<T>::omatcopy_batch_strided('C', 'T', rows, cols, alpha, nullptr, rows, 1, nullptr, cols, 1, 0);
  strided = blank;
  // A batch of one never steps to a second matrix, so distances of 0 are accepted and the first 15
  // elements must match.
  functions<T>::omatcopy_batch_strided('C', 'T', rows, cols, alpha, &a[0], rows, 0, &strided[0], cols, 0, 1);
  EXPECT_TRUE(same_bits(std::vector<T>(&strided[0], &strided[15]), std::vector<T>(&want[0], &want[15])));
}

} // namespace zelk::test

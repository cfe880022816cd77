// Copies in place, against the plain loop on a copy.
#include "tests/trans/matrices.h"

namespace zelk::test {

// Tests the copies that overwrite their own source, for four element types. The helper computes
// the expected array from an untouched copy of the input and a formula passed by the test, then
// runs the call on a guarded array and compares everything, gaps included. The tests vary shapes
// and line distances, very wide gaps, square transpositions with their exact rounding, the
// handling of unknown letters, and batches.
template <class T> using in_place = each_type<T>;
TYPED_TEST_SUITE(in_place, element_types);

// Every result element is one source element, scaled; all other places keep their contents.
template <class T, class Formula> static void check(char ordering, char trans, size_t rows, size_t cols, T alpha,
                                                    size_t lda, size_t ldb, const std::vector<T> &all,
                                                    const Formula &formula) {
  const bool turns = transposes(trans);
  const size_t lines = ordering == 'C' ? cols : rows, length = ordering == 'C' ? rows : cols;
  guarded<T> ab(all);
  // The loop reads from all and writes to want, so overlap between old and new places cannot
  // disturb the expected values. Source places that the result does not cover keep their old
  // elements.
  std::vector<T> want = all;
  for (size_t i = 0; i < lines; ++i) {
    for (size_t j = 0; j < length; ++j) want[turns ? j * ldb + i : i * ldb + j] = formula(all[i * lda + j]);
  }
  functions<T>::imatcopy(ordering, trans, rows, cols, alpha, ab, lda, ldb);
  ASSERT_TRUE(same_bits(ab, want)) << ordering << trans << " " << rows << " x " << cols << " lda " << lda << " ldb "
                                   << ldb;
}

TYPED_TEST(in_place, every_shape_letter_and_distance) {
  using T = TypeParam;
  const T alpha = number<T>(3, -2);
  for (char trans : {'N', 'T', 'R', 'C'}) {
    for (size_t rows : sides) {
      for (size_t cols : sides) {
        const char ordering = rows % 2 ? 'C' : 'R';
        const size_t lines = ordering == 'C' ? cols : rows, length = ordering == 'C' ? rows : cols;
        const size_t new_lines = transposes(trans) ? length : lines, new_length = transposes(trans) ? lines : length;
        // Each pair is added to the old and the new line length. Without transposition, lines thus
        // keep their distance, move apart or move together, which changes what a write could
        // overwrite before it is read.
        const size_t gaps[][2] = {{0, 0}, {0, 3}, {3, 0}, {2, 2}};
        for (const auto &gap : gaps) {
          const size_t lda = length + gap[0], ldb = new_length + gap[1];
          // One array holds both the source and the result, so it needs the larger span. For 5
          // lines of 3 with gaps 0 and 3 and no transposition, the spans are 15 and 27, and 27
          // elements are made.
          const size_t needed = std::max(span(lines, length, lda), span(new_lines, new_length, ldb));
          check(ordering, trans, rows, cols, alpha, lda, ldb, whole_numbers<T>(needed),
                [&](T x) { return product(alpha, x, conjugates<T>(trans)); });
        }
      }
    }
  }
}

// There are billions of places between the lines, and a call that steps through them takes many seconds.
TYPED_TEST(in_place, wide_gaps_cost_no_time) {
  using T = TypeParam;
  const size_t lda = 1 << 18, ldb = lda + 2;
  const T alpha = number<T>(3, -2);
  // The source has 4 lines of 5 and the result 5 lines of 4. The result reaches further, to 4 *
  // 262146 + 4 = 1048588 elements, so its span sizes the array.
  check('C', 'T', 5, 4, alpha, lda, ldb, whole_numbers<T>(span(5, 4, ldb)),
        [&](T x) { return product(alpha, x, false); });
}

// Square transpositions say how they round, and with alpha = 1 they only move, on one thread or on several.
TYPED_TEST(in_place, square_transpositions) {
  using T = TypeParam;
  const T one = number<T>(1, -0.0), alpha = number<T>(0.7, -1.3);
  for (size_t n : {1, 5, 16, 37, 256, 257, 1111}) {
    for (size_t gap : {0, 3}) {
      const std::vector<T> all = rough_numbers<T>(span(n, n, n + gap));
      // The formula hands x back untouched, so alpha = 1 with a negative zero beside it must not
      // cause a multiplication.
      check('C', 'T', n, n, one, n + gap, n + gap, all, [](T x) { return x; });
      check('C', 'T', n, n, alpha, n + gap, n + gap, all, [&](T x) { return product(alpha, x, false); });
    }
    const std::vector<T> all = rough_numbers<T>(n * n);
    // This is alpha times conj(x). For complex floats both products in each part are rounded
    // before they are added, while product() fuses one of them, so the last bit may differ; the
    // other types follow product().
    check('C', 'C', n, n, alpha, n, n, all, [&](T x) {
      if constexpr (std::is_same_v<T, zelk_complex_float>) // all products are rounded
        return T{x.im * alpha.im + x.re * alpha.re, x.re * alpha.im - x.im * alpha.re};
      else
        return product(alpha, x, true);
    });
  }
}

TYPED_TEST(in_place, letters_are_looked_at_where_they_matter) {
  using T = TypeParam;
  const T two = number<T>(2, 0);
  const std::vector<T> all = whole_numbers<T>(12);
  // The 3 x 3 matrix uses 9 of the 12 elements, and the last three must stay as they were.
  check('C', 'N', 3, 3, two, 3, 3, all, [&](T x) { return product(two, x, false); });
  guarded<T> ab(all);
  // For a 3 x 4 matrix the ordering decides where lines begin, so an unknown one stops the call.
  // An unknown trans letter stops even a square one.
  functions<T>::imatcopy('X', 'N', 3, 4, two, ab, 3, 3);
  functions<T>::imatcopy('C', 'X', 3, 3, two, ab, 3, 3);
  EXPECT_TRUE(same_bits(ab, all));
  // With equal sides and equal distances both orderings name the same places, so the unknown
  // letter does no harm and the element is doubled. This relies on the two calls above having left
  // ab alone.
  functions<T>::imatcopy('X', 'n', 1, 1, two, ab, 1, 1);
  EXPECT_TRUE(same_bits(ab.values()[0], product(two, all[0], false)));
}

TYPED_TEST(in_place, batches) {
  using T = TypeParam;
  // 15 elements at a distance of 16 leave one place after each matrix that must not change.
  const size_t rows = 3, cols = 5, distance = 16, batch = 3;
  const T alpha = number<T>(2, -1);
  const std::vector<T> all = whole_numbers<T>(distance * batch);
  std::vector<T> want = all, strided = all, grouped = all;
  for (size_t i = 0; i < batch; ++i)
    functions<T>::imatcopy('R', 'T', rows, cols, alpha, &want[i * distance], cols, rows);
  functions<T>::imatcopy_batch_strided('R', 'T', rows, cols, alpha, strided.data(), cols, rows, distance, batch);
  EXPECT_TRUE(same_bits(strided, want));

  const char trans[] = {'T', 'N', 'T'};
  // Group sizes 1, 1 and 2 use up four pointers. The middle group has no columns, so its null
  // pointer must not be followed, yet it still takes its place in the list.
  const size_t all_rows[] = {rows, rows, rows}, all_cols[] = {cols, 0, cols}, sizes[] = {1, 1, 2};
  const T alphas[] = {alpha, alpha, alpha};
  T *ab[] = {&grouped[0], nullptr, &grouped[distance], &grouped[2 * distance]};
  functions<T>::imatcopy_batch('R', trans, all_rows, all_cols, alphas, ab, all_cols, all_rows, 3, sizes);
  EXPECT_TRUE(same_bits(grouped, want));
  // With no groups, none of the arrays may be read, so null is allowed for all of them.
  functions<T>::imatcopy_batch('R', nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, nullptr);
}

} // namespace zelk::test

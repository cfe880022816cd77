// Columns in the lanes of a register against single elements.
#include "dense/columns.h"

#include <gtest/gtest.h>

#include "tests/support/elements.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"

namespace zelk::test {

// Copies columns 1 to 11 of a matrix, row by row.
template <class T, layout order, bool gathers> static void check() {
  const int64_t rows = 3, columns = 12, ld = order == layout::row_major ? columns : rows;
  // The values of a are unrelated to each other, so a lane stored under the wrong column or row
  // shows up in b.
  const guarded<T> a(rough_numbers<T>(rows * columns), 1);
  guarded<T> b(nans<T>(rows * columns), 1);
  std::vector<T> want = a.values();
  // Column 0 lies outside the range from 1 to columns, so b keeps its NaN there: at i * 12 in
  // row-major order, at i in column-major order, where a column's 3 elements are adjacent.
  for (int64_t i = 0; i < rows; ++i) want[order == layout::row_major ? i * ld : i] = nans<T>(1)[0];
  const dense_columns<const T, order> from{a, ld, 1, columns};
  const dense_columns<T, order> to{b, ld};
  for (int64_t i = 0; i < rows; ++i) {
    from.template for_columns<gathers>(
        [=]<class V>(V, int64_t c) { to.store_row(i, c, from.template load_row<V>(i, c)); });
  }
  // Compared by bits, because the NaNs of column 0 are unequal to themselves.
  EXPECT_TRUE(same_bits(b.values(), want));
}

TEST(dense_columns, lie_in_lanes) {
  for_each_type([]<class T>(T) {
    check<T, layout::row_major, true>();
    check<T, layout::column_major, true>();
    check<T, layout::column_major, false>();
  });
}

} // namespace zelk::test

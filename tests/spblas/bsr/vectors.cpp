// Products of block matrices with vectors.
#include <gtest/gtest.h>

#include "tests/spblas/bsr/blocks.h"
#include "tests/spblas/bsr/model.h"
#include "zelk_avx2/spblas_bsr.h"

namespace zelk::ZELK_WIDTH::test {

static const int64_t sizes[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 12, 14, 17, 18, 33};

// Block rows 3 to 6 of 7. Nothing else counts, and nothing else changes.
template <class T> void check_symmetric(member me, void(*kernel) ZELK_BSR_MVOUT_PAR_ARGS(index_t, T)) {
  const index_t first = 3, last = 6;
  const T alpha = number<T>(2, -1);
  for (int64_t size : sizes) {
    SCOPED_TRACE(size);
    stored_blocks<T> a = draw_blocks<T>({7, size, me.base});
    const int64_t n = a.order(), from = (first - 1) * size, to = last * size, skipped = me.is_lower() ? 0 : from;
    std::vector<T> x = whole_numbers<T>(n, 2), y = whole_numbers<T>(n, 3), want = y;
    a.for_entries([&](int64_t i, int64_t j, T &value) {
      const bool is_inside = me.is_lower() ? j <= i : j >= i;
      if (i < from || i >= to || !is_inside) {
        value = nans<T>(1)[0];
        return;
      }
      const T t = product_of(alpha, value);
      want[i] = sum_of(want[i], product_of(t, x[j]));
      if (i != j) want[j] = sum_of(want[j], product_of(t, x[i]));
    });
    const index_t lb = size;
    const guarded<T> values(a.values, 1), vector(x);
    guarded<T> result(y, 1);
    const guarded<index_t> columns(a.columns, 1), begins(a.begins), ends(a.ends, 1);
    kernel(&first, &last, nullptr, &lb, &alpha, values, columns, begins, ends, vector.data() + skipped,
           reinterpret_cast<T *>(reinterpret_cast<char *>(result.data()) + skipped * sizeof(T)));
    EXPECT_EQ(numbers_in(result.values()), numbers_in(want));
    const index_t none = 2;
    kernel(&first, &none, nullptr, &lb, &alpha, nullptr, nullptr, begins, nullptr, nullptr, nullptr);
  }
}

// One block beside the diagonal and one on it, by the model of lines. Sizes of 2 to 6 sum in ways of their own.
template <class T> void check_symmetric_bits(member me, void(*kernel) ZELK_BSR_MVOUT_PAR_ARGS(index_t, T)) {
  const T alpha = number<T>(0.7, 0.3);
  for (int64_t size = 1; size <= 40; ++size) {
    if (size >= 2 && size <= 6) continue;
    SCOPED_TRACE(size);
    const bool is_lower = me.is_lower(), ends = is_lower != (me.base == 1);
    const index_t own = is_lower ? 2 : 1, lb = size, begins[] = {0, 0}, row_ends[] = {index_t(is_lower ? 0 : 2), 2},
                  columns[] = {index_t((is_lower ? 0 : 1) + me.base), index_t(own - 1 + me.base)};
    const std::vector<T> values = rough_numbers<T>(2 * size * size, 1), x = rough_numbers<T>(2 * size, 2);
    std::vector<T> y = rough_numbers<T>(2 * size, 3), want = y;
    kernel(&own, &own, nullptr, &lb, &alpha, values.data(), columns, begins, row_ends, x.data(), y.data());

    const line_model<T> lines{size, alpha};
    const int64_t at = (own - 1) * size, away = size - at;
    if (me.base) {
      lines.updates(values.data(), x.data() + away, want.data() + at);
      lines.dots(values.data(), x.data() + at, want.data() + away);
    } else {
      lines.dots(values.data(), x.data() + away, want.data() + at);
      lines.updates(values.data(), x.data() + at, want.data() + away);
    }
    lines.symmetric(values.data() + size * size, ends, !wide_index && !ends, x.data() + at, want.data() + at);
    EXPECT_TRUE(same_bits(y, want));
  }
}

#define CHECK(check, name, form)                                                                                       \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check(member_named(#name), ZELK_SPBLAS(name##form));                                                               \
  }
#define CHECK_SYMMETRIC(T, name) CHECK(check_symmetric<T>, name, __mvout_par)
#define CHECK_SYMMETRIC_BITS(T, name) CHECK(check_symmetric_bits<T>, name, __mvout_par)

TEST(bsr_vectors, symmetric){ZELK_BSR_SYMMETRIC_PRODUCTS(CHECK_SYMMETRIC)} TEST(bsr_vectors, symmetric_bits){
    ZELK_BSR_SYMMETRIC_PRODUCTS(CHECK_SYMMETRIC_BITS)}

// A whole row that adds nothing leaves y alone, but only where a row is summed apart.
TEST(bsr_vectors, symmetric_zeros) {
  for (int64_t size : {3, 5}) {
    const index_t one = 1, lb = size, column = 0, begin = 0, end = 1;
    const double alpha = 1;
    const std::vector<double> values(size * size, 1.), x(size);
    std::vector<double> y(size, -0.);
    ZELK_SPBLAS(dbsr0nslnc__mvout_par)
    (&one, &one, nullptr, &lb, &alpha, values.data(), &column, &begin, &end, x.data(), y.data());
    for (double v : y) EXPECT_EQ(std::signbit(v), size == 3);
  }
}

} // namespace zelk::ZELK_WIDTH::test

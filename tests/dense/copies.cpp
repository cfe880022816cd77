// Copies of blocks with any strides against plain loops.
#include "dense/copies.h"

#include <gtest/gtest.h>

#include "tests/support/elements.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"

namespace zelk::test {

// Strides in real numbers. `line` gets room for the elements of a line where it is 0.
struct strides {
  int64_t line, step;
};

// Where element (i, j) lies, in real numbers.
static int64_t place(strides s, int64_t i, int64_t j) { return i * s.line + j * s.step; }

// Whole numbers of 1 and 2 bytes stand beside the four element types.
template <class R> static std::vector<R> any_numbers(size_t n) {
  if constexpr (std::is_floating_point_v<R>) {
    return rough_numbers<R>(n);
  } else {
    random_source random;
    std::vector<R> all(n);
    for (R &x : all) x = static_cast<R>(random.next() >> 20);
    return all;
  }
}
template <class R> static std::vector<R> gaps(size_t n) {
  if constexpr (std::is_floating_point_v<R>)
    return nans<R>(n);
  else
    return std::vector<R>(n, 77);
}

template <output kind, class T> static void check(int64_t lines, int64_t length, strides to, strides from) {
  using R = real_of<T>;
  const auto size = [=](strides s) { return place(s, lines - 1, length - 1) + parts<T>; };
  const guarded<R> source(any_numbers<R>(size(from)));
  guarded<R> result(gaps<R>(size(to)));
  std::vector<R> want = result.values();
  for (int64_t i = 0; i < lines; ++i) {
    for (int64_t j = 0; j < length; ++j)
      for (int part = 0; part < parts<T>; ++part) want[place(to, i, j) + part] = source[place(from, i, j) + part];
  }
  const auto matrix = []<class E>(E *p, strides s) {
    return strided<E>(p, 0).with(s.line * sizeof(R), s.step * sizeof(R));
  };
  copy_block<kind>(lines, length, matrix(reinterpret_cast<T *>(result.data()), to),
                   matrix(reinterpret_cast<const T *>(source.data()), from));
  EXPECT_TRUE(same_bits(result.values(), want))
      << lines << " x " << length << " to " << to.line << ", " << to.step << " from " << from.line << ", " << from.step;
}

// Lines packed, interleaved and with gaps on both sides; complex elements an odd number of reals apart, too.
TEST(copies, reach_any_strides) {
  const auto copies = []<class T>(T) {
    const int p = parts<T>;
    for (auto [lines, length] : {std::pair<int64_t, int64_t>{1, 1}, {3, 17}, {8, 8}, {16, 70}, {33, 9}, {70, 33}}) {
      const strides all[] = {{length * p, p},    {length * p + 1, p},         {p, lines * p},
                             {p, lines * p + 3}, {3 * length * p + 1, 3 * p}, {2 * p, 2 * lines * p}};
      for (strides to : all) {
        for (strides from : all) check<output::buffer, T>(lines, length, to, from);
      }
    }
  };
  for_each_type(copies);
  copies(uint8_t{});
  copies(uint16_t{});
}

TEST(copies, write_large_results_past_the_caches) {
  for_each_type([]<class T>(T) {
    const int64_t p = parts<T>, lines = 1030, length = (5 << 20) / (lines * sizeof(T));
    for (strides to : {strides{length * p, p}, strides{length * p + 1, p}}) {
      check<output::result, T>(lines, length, to, {length * p, p});
      check<output::result, T>(lines, length, to, {p, lines * p});
    }
  });
}

} // namespace zelk::test

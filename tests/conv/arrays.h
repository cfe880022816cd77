// Arrays of up to seven dimensions with any strides, and convolutions of them by the definition.
#pragma once

#include <array>
#include <numeric>

#include "conv/operand.h"
#include "rounding/products.h"
#include "tests/support/elements.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"

namespace zelk::test {

using numbers = std::array<int32_t, most_dimensions>;

// Sizes beyond rank must stay 1, because count and index run over all dimensions. Strides count
// elements and may be negative or 0.
struct layout {
  int rank = 1;
  numbers size = {1, 1, 1, 1, 1, 1, 1}, stride = {};

  // Elements from the lowest address to the highest one.
  int64_t span() const {
    int64_t last = 0;
    for (int d = 0; d < rank; ++d) last += int64_t(size[d] - 1) * std::abs(stride[d]);
    return last + 1;
  }
  // Places count from the lowest address, so a negative stride starts at the far end: with size 4
  // and stride -2, index 0 is at 6 and index 3 at 0.
  int64_t at(const numbers &index) const {
    int64_t place = 0;
    for (int d = 0; d < rank; ++d)
      place += int64_t(stride[d] < 0 ? size[d] - 1 - index[d] : index[d]) * std::abs(stride[d]);
    return place;
  }
  int64_t count() const {
    int64_t all = 1;
    for (const int32_t n : size) all *= n;
    return all;
  }
  // Dimension 0 runs fastest: with sizes 3 and 2, i = 4 gives (1, 1). It is the order elements
  // uses, whatever the strides are.
  numbers index(int64_t i) const {
    numbers at{};
    for (int d = 0; d < most_dimensions; i /= size[d++]) at[d] = int32_t(i % size[d]);
    return at;
  }
};

// Sizes 3, 4 and 2 give strides 1, 3 and 12.
inline layout dense(int rank, const numbers &size) {
  layout all{rank, size, {}};
  int32_t distance = 1;
  for (int d = 0; d < rank; distance *= size[d++]) all.stride[d] = distance;
  return all;
}

// Along dimension d, output k stands for position start[d] + decimation[d] * k of the result.
struct description {
  int32_t job = CONV_CONVOLUTION, mode = CONV_DIRECT;
  layout x, y, z;
  numbers start = {}, decimation = {1, 1, 1, 1, 1, 1, 1};
};

template <class T> inline constexpr int32_t domain_of = is_complex<T> ? CONV_COMPLEX : CONV_REAL;
template <class T> inline constexpr int32_t precision_of = sizeof(real_of<T>) == 4 ? CONV_SINGLE : CONV_DOUBLE;

// Runs a task for elements of T and sums of S through the exports.
template <class T, class S>
int32_t run(const description &what, const T *x, const T *y, T *z, bool gives_strides = true) {
  conv_task *task = nullptr;
  const int32_t precision = precision_of<S>;
  EXPECT_EQ(zelk_conv_avx2_newtask(&task, what.job, 0, what.mode, domain_of<T>, precision_of<T>, what.x.rank,
                                   what.x.size.data(), what.y.size.data(), what.z.size.data()),
            0);
  EXPECT_EQ(zelk_conv_avx2_edittask(task, CONV_SET_START, what.start.data()), 0);
  EXPECT_EQ(zelk_conv_avx2_edittask(task, CONV_SET_DECIMATION, what.decimation.data()), 0);
  EXPECT_EQ(zelk_conv_avx2_edittask(task, CONV_SET_INTERNAL_PRECISION, &precision), 0);
  const auto strides = [=](const layout &of) { return gives_strides ? of.stride.data() : nullptr; };
  // The status of exec goes back to the caller, while the other calls are checked here; the task
  // is deleted even if exec fails.
  const int32_t status = zelk_conv_avx2_exec(task, x, strides(what.x), y, strides(what.y), z, strides(what.z));
  EXPECT_EQ(zelk_conv_avx2_deletetask(&task), 0);
  return status;
}

// The elements behind strides, in their logical order.
template <class T> std::vector<T> elements(const layout &of, const std::vector<T> &memory) {
  std::vector<T> all(of.count());
  for (size_t i = 0; i < all.size(); ++i) all[i] = memory[of.at(of.index(int64_t(i)))];
  return all;
}

// By the definition, in double precision.
template <class T>
std::vector<T> by_definition(const description &what, const std::vector<T> &x, const std::vector<T> &y) {
  using W = double_of<T>;
  const bool convolves = what.job == CONV_CONVOLUTION;
  std::vector<T> z(what.z.count());
  for (int64_t k = 0; k < what.z.count(); ++k) {
    const numbers output = what.z.index(k);
    W sum{};
    for (int64_t i = 0; i < what.x.count(); ++i) {
      const numbers at = what.x.index(i);
      int64_t other = 0, distance = 1;
      bool exists = true;
      for (int d = 0; d < what.x.rank; ++d) {
        // With start 0, decimation 2 and output 3, n is 6; element 2 of x then meets element 4 of
        // y in a convolution and element 8 in a correlation.
        const int64_t n = what.start[d] + int64_t(what.decimation[d]) * output[d],
                      j = convolves ? n - at[d] : n + at[d];
        exists = exists && j >= 0 && j < what.y.size[d];
        // Goes on even when j is out of range; other is then meaningless and is used only if
        // exists still holds. Both vectors are in logical order, so the distances are those of
        // dense arrays.
        other += j * distance;
        distance *= what.y.size[d];
      }
      if (exists) sum = sum_of(sum, product_of(as<W>(x[i]), as<W>(y[other])));
    }
    z[k] = as<T>(sum);
  }
  return z;
}

// Runs `check` for every pair of elements and sums.
template <class Check> void for_each_kind(const Check &check) {
  // The values only carry types to a generic lambda. The last two pairs keep single-precision
  // elements but sum them in double precision.
  check(float{}, float{});
  check(double{}, double{});
  check(zelk_complex_float{}, zelk_complex_float{});
  check(zelk_complex_double{}, zelk_complex_double{});
  check(float{}, double{});
  check(zelk_complex_float{}, zelk_complex_double{});
}

} // namespace zelk::test

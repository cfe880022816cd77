// Products with matrices in the slices that solves work on, to the last bit.
#include "sparse/kernels.h"
#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {

// Entries in slices of 8 rows, some of them empty.
template <class T> struct slice_set {
  std::vector<index_t> steps = {7}, columns; // only differences count
  std::vector<T> values;

  slice_set(index_t slices, index_t cols, int seed) {
    random_source random(seed);
    for (index_t s = 0; s < slices; ++s) {
      // With seed 1 slice 2 is empty, with seed 2 slices 1 and 4 are, so two sets used together
      // have their gaps in different places.
      const index_t count = (s + seed) % 3 == 0 ? 0 : 1 + random.below(5);
      steps.push_back(steps.back() + count);
      for (index_t p = 0; p < count * 8; ++p) {
        columns.push_back(random.below(cols));
        values.push_back(make<T>([&] { return random.rough(); }));
      }
    }
  }
  // Adds the products of one row to `sum`, step by step. The eight rows of a slice lie side by
  // side in each step, so row 13 is found at place 5 of every step of slice 1. The 7 that `steps`
  // starts with is taken off again.
  T add(T sum, index_t row, const std::vector<T> &x) const {
    for (index_t p = steps[row / 8] - 7; p < steps[row / 8 + 1] - 7; ++p)
      sum = add_half_fused(sum, values[p * 8 + row % 8], x[columns[p * 8 + row % 8]]);
    return sum;
  }
};

// Folds eight lanes in a fixed order, as floating-point sums depend on it: first i with i + 4,
// then neighbours for float, but 0 with 2 and 1 with 3 for the other types. Of complex sums only
// the real part remains.
template <class T> static real_of<T> real_sum(std::vector<T> lanes) {
  for (int i = 0; i < 4; ++i) lanes[i] = sum_of(lanes[i], lanes[i + 4]);
  if constexpr (std::is_same_v<T, float>)
    return (lanes[0] + lanes[1]) + (lanes[2] + lanes[3]);
  else if constexpr (is_complex<T>)
    return sum_of(sum_of(lanes[0], lanes[2]), sum_of(lanes[1], lanes[3])).re;
  else
    return (lanes[0] + lanes[2]) + (lanes[1] + lanes[3]);
}

// The order matters: kinds from `all` on also read the second set of slices.
enum class kind { forward, backward, all, with_dot };

template <class T> static void check_product(kind how, index_t slices, index_t tail) {
  using R = real_of<T>;
  // A positive tail is the number of rows in the last slice: 5 slices with tail 3 have 35 rows.
  // Zero and negative tails mean that all slices are full.
  const index_t rows = slices * 8 - (tail > 0 ? 8 - tail : 0), cols = 50;
  const slice_set<T> a(slices, cols, 1), b(slices, cols, 2);
  const auto x = rough_numbers<T>(cols, 3), own = rough_numbers<T>(rows, 4), diagonal = rough_numbers<T>(rows, 5);
  // Only the backward product adds to what y holds. For the others y begins as NaN, which would
  // show in the result if it were read.
  const auto old = how == kind::backward ? rough_numbers<T>(rows, 6) : nans<T>(rows);

  std::vector<T> wanted, lanes(8);
  for (index_t i = 0; i < rows; ++i) {
    const bool partial = tail > 0 && i / 8 == slices - 1;
    T sum = a.add(how == kind::backward ? old[i] : T{}, i, x);
    if (how >= kind::all) sum = b.add(sum, i, x);
    if (how != kind::forward) {
      // In a partial last slice the product with the diagonal is rounded before it is added,
      // except for real numbers with a dot product. A tail of 8 counts as partial too, though no
      // row is missing.
      const bool rounds = partial && (is_complex<T> || how != kind::with_dot);
      sum = rounds ? sum_of(sum, half_fused_product(diagonal[i], own[i])) : add_half_fused(sum, diagonal[i], own[i]);
    }
    wanted.push_back(sum);
    T &lane = lanes[i % 8];
    lane = partial && is_complex<T> ? sum_of(lane, half_fused_product(own[i], sum)) : add_half_fused(lane, own[i], sum);
  }

  const guarded<index_t> a_columns(a.columns), a_steps(a.steps), b_columns(b.columns), b_steps(b.steps);
  const guarded<T> a_values(a.values), b_values(b.values), x_array(x, 1), own_array(own, 1), d(diagonal);
  guarded<T> y(old, 1);
  R dot = 1.5;
  using kernels = solve_kernels<T>;
  if (how == kind::forward)
    kernels::multiply_forward(nullptr, slices, tail, a_columns, a_values, a_steps, x_array, y);
  else if (how == kind::backward)
    kernels::multiply_backward(nullptr, slices, tail, a_columns, a_values, a_steps, x_array, y, own_array, d);
  else if (how == kind::all)
    kernels::multiply_all(nullptr, slices, tail, a_columns, a_values, a_steps, b_columns, b_values, b_steps, x_array, y,
                          own_array, d);
  else
    kernels::multiply_all_dot(nullptr, slices, tail, a_columns, a_values, a_steps, b_columns, b_values, b_steps,
                              x_array, y, own_array, d, &dot);
  EXPECT_TRUE(same_bits(y.values(), wanted));
  // The dot product is added to what was there, and kinds without one must leave the 1.5 alone.
  EXPECT_EQ(dot, how == kind::with_dot ? real_sum(lanes) + R(1.5) : R(1.5));
}

TEST(sparse_solve, multiplies_in_slices) {
  for_each_type([]<class T>(T) {
    for (kind how : {kind::forward, kind::backward, kind::all, kind::with_dot}) {
      for (index_t slices : {0, 1, 2, 5}) {
        for (index_t tail : {-1, 0, 1, 3, 4, 7, 8}) {
          // Without slices a tail would make the number of rows negative, or describe a last slice
          // that doesn't exist.
          if (slices == 0 && tail > 0) continue;
          SCOPED_TRACE(testing::Message()
                       << "kind " << int(how) << ", " << slices << " slices, tail " << tail << ", size " << sizeof(T));
          check_product<T>(how, slices, tail);
        }
      }
    }
  });
}

} // namespace zelk::test::ZELK_WIDTH

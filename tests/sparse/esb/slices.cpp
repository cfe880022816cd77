// Products with matrices in slices, to the last bit.
#include "sparse/kernels.h"
#include "tests/sparse/matrices.h"
#include "tests/support/steps.h"

namespace zelk::test::ZELK_WIDTH {

// A matrix in slices of random width, some of them empty. What no kernel may use is NaN, or far outside x.
template <class T> struct sliced_matrix {
  // slices includes a last one that is only partly filled, and tail_rows is 0 when the rows fill
  // it. With height 8, 52 rows make 7 slices and a tail of 4.
  index_t height, rows, slices, tail_rows;
  // start has one element more than there are slices. Slice s takes the elements from start[s] - 7
  // up to start[s + 1] - 7 of columns and values.
  std::vector<index_t> start, columns;
  std::vector<T> values;

  sliced_matrix(index_t height, index_t rows, index_t cols)
      : height(height), rows(rows), slices((rows + height - 1) / height), tail_rows(rows % height) {
    random_source random(height * 100 + rows);
    start.push_back(7); // only differences count
    for (index_t s = 0; s < slices; ++s) {
      // Slices 2, 6 and so on are empty, the others are 1 to 11 entries wide.
      const index_t width = s % 4 == 2 ? 0 : index_t(1 + random.below(11));
      start.push_back(start.back() + width * height);
      for (index_t p = 0; p < width * height; ++p) {
        // Entries lie column by column, so p % height is the row within the slice. In slice 6 of
        // 52 rows with height 8, lanes 0 to 3 are rows 48 to 51 and lanes 4 to 7 are padding.
        const bool used = s * height + p % height < rows;
        columns.push_back(used ? index_t(random.below(cols)) : index_t(1) << 30);
        values.push_back(used ? make<T>([&] { return random.rough(); }) : nans<T>(1)[0]);
      }
    }
  }
};

// What a kernel is asked to do. fixed picks the kernels made for one height, 8 or 4, instead of
// the generic ones that take the height as an argument; end is one past the last slice.
template <class T> struct slice_call {
  bool fixed, with_dot;
  index_t first, end;
  T alpha, beta;
};

// Adds a·x to a row's sum with the rounding steps of the kernel in question, since results are
// compared bit by bit. Real types fuse throughout. In the generic double complex kernel, rows left
// over from groups of four round one product of each part on its own, which a fused step would
// not.
template <class T> T add_entry(const slice_call<T> &call, bool grouped, T sum, T a, T x) {
  if constexpr (is_complex<T>) {
    if (call.fixed) return add_half_fused(sum, a, x);
    if (!grouped && sizeof(T) == 16)
      return {std::fma(a.re, x.re, sum.re) - x.im * a.im, std::fma(a.im, x.re, x.im * a.re) + sum.im};
  }
  return add_fused(sum, a, x);
}

template <class T> T new_element(const slice_call<T> &call, T sum, T y) {
  const T a = call.alpha, b = call.beta, scaled = half_fused_product(a, sum);
  if constexpr (is_complex<T>) {
    // With a zero beta the old y isn't used at all, so a NaN in it can't reach the result. Minus
    // zero counts as zero here, too.
    if (b.re == 0 && b.im == 0) return scaled;
    if (call.fixed) return add_half_fused(scaled, b, y);
    const auto im = std::fma(a.re, sum.im, std::fma(a.im, sum.re, std::fma(b.re, y.im, b.im * y.re)));
    // The real part is the sum of two separately finished halves here; in the line below it runs
    // through one chain of fused steps, which rounds differently.
    if (call.with_dot && wide_index) return {scaled.re + std::fma(b.re, y.re, -(b.im * y.im)), im};
    return {std::fma(sum.re, a.re, std::fma(b.re, y.re, std::fma(-sum.im, a.im, -(b.im * y.im)))), im};
  } else {
    if (b == 0) return scaled;
    // Fixed kernels round alpha·sum and fuse beta·y onto it, generic ones round beta·y and fuse
    // alpha·sum onto that.
    return call.fixed ? std::fma(b, y, scaled) : std::fma(a, sum, b * y);
  }
}

// A generic kernel's dot product over one slice: groups of rows in partial sums, the other rows one by one.
template <class T> T add_slice(const slice_call<T> &call, T total, const T *x, const T *y, index_t rows) {
  // Compares bits, so only a beta of plus zero takes the fused way, and only for real types.
  const bool fused = !is_complex<T> && same_bits(call.beta, T{});
  const index_t group = fused ? 16 : sizeof(T) == 4 || std::is_same_v<T, zelk_complex_float> ? 8 : 4;
  // With 21 rows of float and no beta, 16 rows go through the group and 5 are left. With a beta
  // the group is 8, and the same 16 rows take two passes over it.
  const index_t grouped = rows / group * group;
  if (grouped > 0) {
    std::vector<T> sums(group);
    for (index_t i = 0; i < grouped; ++i)
      sums[i % group] = fused ? add_half_fused(sums[i % group], y[i], x[i]) : add_rounded(sums[i % group], y[i], x[i]);
    if (fused && sizeof(T) == 4) { // the four quarters meet in pairs
      for (index_t i = 0; i < 4; ++i) sums[i] = sum_of(sum_of(sums[i], sums[4 + i]), sum_of(sums[8 + i], sums[12 + i]));
      sums.resize(4);
    }
    total = sum_of(total, meet(sums));
  }
  // Left-over rows are added with a rounded product even where the groups were fused, and after
  // the groups, as the order shows in the last bits.
  for (index_t i = grouped; i < rows; ++i) total = add_rounded(total, y[i], x[i]);
  return total;
}

// Returns the dot product.
template <class T> T model(const sliced_matrix<T> &m, const slice_call<T> &call, const T *x, T *y) {
  const index_t height = m.height, group = 4;
  std::vector<T> lanes(height);
  T total{};
  for (index_t s = call.first; s < call.end; ++s) {
    const index_t rows = std::min(height, m.rows - s * height);
    // x is counted from row 0 of the matrix but y from the first row of the range, which is why y
    // moves along by itself at the end of the loop.
    const T *x_rows = x + s * height;
    for (index_t r = 0; r < rows; ++r) {
      T sum{};
      // Steps by the height to stay in one row. An empty slice gives a sum of zero, yet its y is
      // still scaled by beta or overwritten.
      for (index_t p = m.start[s] - 7 + r; p < m.start[s + 1] - 7; p += height)
        sum = add_entry(call, r < rows / group * group, sum, m.values[p], x[m.columns[p]]);
      y[r] = new_element(call, sum, y[r]);
      // Fixed kernels keep one partial sum for each lane across all slices and join them at the
      // end, whereas generic ones finish a dot product for each slice.
      if (call.with_dot && call.fixed) lanes[r] = add_half_fused(lanes[r], x_rows[r], y[r]);
    }
    if (call.with_dot && !call.fixed) total = add_slice(call, total, x_rows, y, rows);
    y += height;
  }
  if (!call.fixed) return total;
  return sizeof(T) == 4 ? meet_as_neighbours(lanes) : meet(lanes);
}

template <class T> void run(const sliced_matrix<T> &m, const slice_call<T> &call, const T *x, T *y, T *dot) {
  // The arrays are cut to begin at the first slice of the range, but start keeps its offsets, so a
  // kernel has to work with differences to the first of them. The tail counts only if the range
  // reaches the last slice.
  const index_t begin = m.start[call.first] - 7, tail = call.end == m.slices ? m.tail_rows : 0;
  const guarded<T> values(std::vector<T>(m.values.begin() + begin, m.values.end()));
  const guarded<index_t> columns(std::vector<index_t>(m.columns.begin() + begin, m.columns.end()));
  const guarded<index_t> start(std::vector<index_t>(m.start.begin() + call.first, m.start.begin() + call.end)),
      end(std::vector<index_t>(m.start.begin() + call.first + 1, m.start.begin() + call.end + 1));
  using kernels = mv_kernels<T>;
  const auto fixed = [&](auto mv, auto dotmv) {
    if (call.with_dot)
      dotmv(call.first, call.end, tail, nullptr, values, columns, start, end, x, y, dot, nullptr, call.alpha,
            call.beta);
    else
      mv(call.first, call.end, tail, nullptr, values, columns, start, end, x, y, nullptr, call.alpha, call.beta);
  };
  if (!call.fixed && call.with_dot)
    kernels::slices_dot(m.height, call.first, call.end, tail, nullptr, values, columns, start, end, x, y, dot, nullptr,
                        call.alpha, call.beta);
  else if (!call.fixed)
    kernels::slices(m.height, call.first, call.end, tail, nullptr, values, columns, start, end, x, y, nullptr,
                    call.alpha, call.beta);
  else if (m.height == 8)
    fixed(kernels::slices_8, kernels::slices_dot_8);
  else
    fixed(kernels::slices_4, kernels::slices_dot_4);
}

// Every height and remainder, whole matrices, ranges and a tail alone, with a beta and without.
TEST(sparse_slices, multiply_to_the_last_bit) {
  for_each_type([](auto type) {
    using T = decltype(type);
    for (index_t height : {1, 3, 4, 6, 8, 13, 16, 21, 32}) {
      for (index_t tail : {index_t(0), index_t(1), height / 2, height - 1}) {
        const index_t rows = 6 * height + tail;
        const sliced_matrix<T> m(height, rows, rows);
        const std::vector<T> elements = rough_numbers<T>(rows, 5);
        const guarded<T> x(elements, 1);
        for (const bool fixed : {false, true}) {
          if (fixed && height != 8 && height != 4) continue;
          // All slices, a range that begins with the empty slice 2, the last slice alone, and no
          // slice at all.
          const index_t ranges[][2] = {{0, m.slices}, {2, m.slices - 1}, {m.slices - 1, m.slices}, {1, 1}};
          // Bit 0 asks for a dot product, bit 1 for a beta, and the other two choose the range: 13
          // is the empty range with a dot product and without a beta.
          for (int variant = 0; variant < 16; ++variant) {
            const auto &[first, end] = ranges[variant / 4];
            slice_call<T> call = {fixed, bool(variant & 1), first, end, number<T>(0.7, -0.3), number<T>(0, -0.0)};
            if (variant & 2) call.beta = number<T>(-1.3, 0.9);
            SCOPED_TRACE(testing::Message() << sizeof(T) << " bytes, " << height << " rows a slice, tail " << tail
                                            << (fixed ? ", fixed" : "") << ", variant " << variant);
            // With height 8 and 52 rows, the last slice alone covers min(52, 56) - 48 = 4 rows,
            // and the range from 1 to 1 covers none.
            const size_t covered = std::min(rows, end * height) - first * height;
            // An old y that mustn't be read is NaN.
            guarded<T> y(variant & 2 ? rough_numbers<T>(covered, 6) : nans<T>(covered), 3), dot(1);
            std::vector<T> want = y.values();
            const T want_dot = model<T>(m, call, elements.data(), want.data());
            run<T>(m, call, x, y, dot);
            EXPECT_TRUE(same_bits(y.values(), want));
            EXPECT_TRUE(!call.with_dot || same_bits(dot.data()[0], want_dot));
          }
        }
      }
    }
  });
}

// Rows that don't exist add nothing to a dot product, also when alpha is infinite; a NaN for beta counts.
TEST(sparse_slices, take_factors_that_are_not_finite) {
  const auto check = [](auto type) {
    using T = decltype(type);
    // One slice of height 8 and width 1 with 7 real rows; each row's sum is 1 · x[0] = 1.
    const std::vector<T> ones(7, 1);
    const guarded<T> x(ones), values(std::vector<T>(8, 1));
    const guarded<index_t> columns(std::vector<index_t>(8, 0)), start(std::vector<index_t>(1, 0)),
        end(std::vector<index_t>(1, 8));
    guarded<T> y(ones), dot(1);
    // Each row becomes infinity · 1 + 1 · 1. If the eighth lane multiplied a zero sum by infinity,
    // its NaN would spoil the dot product.
    mv_kernels<T>::slices_dot_8(0, 1, 7, nullptr, values, columns, start, end, x, y, dot, nullptr, INFINITY, 1);
    EXPECT_EQ(dot.data()[0], INFINITY);
    EXPECT_EQ(y.values(), std::vector<T>(7, INFINITY));
    mv_kernels<T>::slices_8(0, 1, 7, nullptr, values, columns, start, end, x, y, nullptr, 1, NAN);
    mv_kernels<T>::slices(8, 0, 1, 7, nullptr, values, columns, start, end, x, y, nullptr, 1, NAN);
    for (T element : y.values()) EXPECT_TRUE(std::isnan(element));

    // More rows than a slice has: the generic kernels leave the last slice and the dot product alone.
    mv_kernels<T>::slices_dot(8, 0, 1, 9, nullptr, values, columns, start, end, x, y, dot, nullptr, 1, 0);
    // Both still have what the calls before left there; a beta of 0 would otherwise have
    // overwritten the NaN.
    EXPECT_EQ(dot.data()[0], INFINITY);
    EXPECT_TRUE(std::isnan(y.values()[0]));
  };
  check(float{});
  check(double{});
}

} // namespace zelk::test::ZELK_WIDTH

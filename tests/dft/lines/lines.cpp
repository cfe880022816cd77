// Kernels along strided lines against the kernel on plain copies of them, and the exported copies.
#include "dft/lines/lines.h"

#include <gtest/gtest.h>

#include "core/zelk_core_settings.h"
#include "tests/support/elements.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"

namespace zelk::dft {

using test::guarded;

// Lines as seen by plain loops: all distances in real numbers.
struct layout {
  int parts; // 1 real, 2 complex
  // Step leads from one element of a line to the next, distance from one line to the next, and
  // apart from a real part to its imaginary part.
  int64_t step, distance, apart;
  int64_t length;
  bool split = false;

  int64_t at(int64_t line, int64_t j) const { return line * distance + j / parts * step + j % parts * apart; }
  int64_t reals() const { return length * parts; }
  // Looking at the first and last line is enough, since with distances that are not negative no
  // line between them reaches further.
  int64_t size(int64_t count) const {
    int64_t end = 0;
    for (int64_t j = 0; j < reals(); ++j) end = std::max({end, at(0, j), at(count - 1, j)});
    return end + 1;
  }
  // The same view serves for reading and writing, so the const of an input is cast away here. Real
  // lines are told by parts; split only matters for complex ones.
  template <class R> line_set in(const R *data) const {
    R *const p = const_cast<R *>(data);
    if (parts == 1) return lines<R>(p, step, distance, length);
    if (split) return split_lines<R>({p, p + apart}, step, distance, length);
    return pairs<R>(p, step, distance, length, apart);
  }
};

// Travels through the work pointer of the kernels. Reads and writes count real numbers. Calls are
// counted from 1, so fails_at = 0 means that no call fails.
struct task {
  int64_t reads, writes;
  int fails_at, calls = 0;
};

// Every result depends on all that is read and on its place. Split lines are seen as one sequence of pairs.
template <class R> static std::vector<R> transformed(const std::vector<R> &x, int64_t writes) {
  // The weight j + 1 makes the order matter: {1, 2} gives 1 + 4 = 5, but {2, 1} gives 2 + 2 = 4.
  // With the small whole numbers that check uses, the sums are exact even in float, so results can
  // be compared bit by bit.
  R sum = 0;
  for (size_t j = 0; j < x.size(); ++j) sum += x[j] * R(j + 1);
  std::vector<R> y(writes);
  for (int64_t j = 0; j < writes; ++j) y[j] = sum + R(j);
  return y;
}
template <class R> static int32_t plain_kernel(const void *in, void *out, dfti_node *, void *work) {
  task &t = *static_cast<task *>(work);
  // Fails before anything is written to out.
  if (++t.calls == t.fails_at) return 42;
  const R *x = static_cast<const R *>(in);
  // The whole input is copied before the first write, so in and out may be the same memory.
  const std::vector<R> y = transformed(std::vector<R>(x, x + t.reads), t.writes);
  std::copy(y.begin(), y.end(), static_cast<R *>(out));
  return 0;
}
template <class R> static int32_t split_kernel(const void *in, void *out, dfti_node *, void *work) {
  task &t = *static_cast<task *>(work);
  if (++t.calls == t.fails_at) return 42;
  const dfti_split &x = *static_cast<const dfti_split *>(in), &y = *static_cast<dfti_split *>(out);
  std::vector<R> all(t.reads);
  // Even numbers come from the real array and odd ones from the imaginary array, which makes the
  // sequence equal to that of interleaved pairs. The results are dealt out the same way below.
  for (int64_t j = 0; j < t.reads; ++j) all[j] = static_cast<R *>(j % 2 ? x.im : x.re)[j / 2];
  all = transformed(all, t.writes);
  for (int64_t j = 0; j < t.writes; ++j) static_cast<R *>(j % 2 ? y.im : y.re)[j / 2] = all[j];
  return 0;
}

template <class R> static void check(int64_t count, const layout &from, const layout &to, int fails_at = 0) {
  // The gaps between elements hold NaN, so a kernel fed from a wrong place would return NaN in all
  // its results.
  std::vector<R> given = test::nans<R>(from.size(count));
  for (int64_t i = 0; i < count; ++i) {
    for (int64_t j = 0; j < from.reals(); ++j) given[from.at(i, j)] = R((i * 7 + j * 3) % 11 - 5);
  }
  const guarded<R> input(given);
  guarded<R> output(test::nans<R>(to.size(count)));
  // Starts from the untouched output, so writes into gaps are found too. When a call is to fail,
  // the loop below is skipped and nothing at all may have been written.
  std::vector<R> want = output.values();
  for (int64_t i = 0; i < count && !fails_at; ++i) {
    std::vector<R> x(from.reals());
    for (int64_t j = 0; j < from.reals(); ++j) x[j] = given[from.at(i, j)];
    const std::vector<R> y = transformed(x, to.reals());
    for (int64_t j = 0; j < to.reals(); ++j) want[to.at(i, j)] = y[j];
  }
  task t{from.reals(), to.reals(), fails_at};
  line_buffer buffer;
  const line_kernel kernel{from.split ? split_kernel<R> : plain_kernel<R>, nullptr, &t, from.split};
  EXPECT_EQ(run_lines(buffer, kernel, count, from.in(input.data()), to.in(output.data())), fails_at ? 42 : 0);
  EXPECT_TRUE(test::same_bits(output.values(), want))
      << sizeof(R) << ": " << count << " lines, steps " << from.step << " and " << to.step;
}

TEST(lines, are_transformed_wherever_they_lie) {
  for (int64_t n : {1, 2, 5, 8, 13, 64}) {
    for (int64_t count : {1, 2, 7, 8, 9, 16, 17, 37}) {
      // h is the number of pairs in half a spectrum of n real numbers, both ends included. w is
      // odd and larger than 2 * count, so columns that far apart do not overlap.
      const int64_t h = n / 2 + 1, w = 2 * count + 3;
      const std::pair<layout, layout> cases[] = {
          {{2, 2, 2 * n + 2, 1, n}, {2, 2, 2 * n, 1, n}},                     // rows, where they lie
          {{2, 2 * count, 2, 1, n}, {2, 2 * count + 2, 2, 1, n}},             // columns
          {{2, w, 2, 1, n}, {2, w + 2, 2, 1, n}},                             // pairs an odd number of reals apart
          {{2, 2 * w, 4, 2, n}, {2, 3 * w, 6, 3, n}},                         // with gaps between the parts
          {{1, count, 1, 1, n}, {1, count, 1, 1, n + 2}},                     // real lines that grow
          {{1, count, 1, 1, n + 2}, {1, 1, n + 3, 1, n}},                     // and shrink
          {{1, 1, n, 1, n}, {2, 2 * count, 2, 1, h}},                         // real to half a spectrum
          {{2, 6, 6 * h + 2, 1, h}, {1, count, 1, 1, n}},                     // and back
          {{2, 1, n, count * n, n, true}, {2, 1, n + 1, w * n + 9, n, true}}, // split storage
          {{2, count, 1, count * n, n, true}, {2, 3, 3 * n, w * n * 3, n, true}},
      };
      for (const auto &[from, to] : cases) {
        check<float>(count, from, to);
        check<double>(count, from, to);
      }
    }
  }
}

TEST(lines, of_a_failing_block_are_not_written) {
  // The call that fails may be the first, one in the middle or the last of eight. Even the results
  // of the calls before it must not reach the output.
  for (int fails_at : {1, 3, 8}) check<double>(8, {2, 16, 2, 1, 5}, {2, 16, 2, 1, 5}, fails_at);
  zelk_core_fail_allocation(0);
  line_buffer buffer;
  double x[400] = {};
  // The kernel has no task and would follow a null pointer if it were called, so the failed
  // allocation must be noticed before the first call.
  EXPECT_EQ(run_lines(buffer, {plain_kernel<double>, nullptr, nullptr}, 1, lines<double>(x, 2, 0, 200)), DFT_NO_MEMORY);
}

// Axes that continue each other, that don't, and one that lies closer than those before it.
TEST(lines, repeat_along_axes) {
  // In the first row 3 * 1 = 3 and 4 * 3 = 12, so each axis goes on where the one before ends. In
  // the second the input leaves a gap after 3 lines. In the third the second axis has the smaller
  // distance. The last has a count of 0 and must make no call.
  struct {
    int64_t count[3], from[3], to[3];
  } cases[] = {
      {{3, 4, 5}, {1, 3, 12}, {1, 3, 12}},
      {{3, 4, 5}, {1, 4, 16}, {1, 3, 12}},
      {{4, 3, 1}, {5, 1, 0}, {3, 1, 0}},
      {{2, 9, 0}, {1, 2, 3}, {1, 2, 3}},
  };
  // All line offsets in the cases stay below 100, so lines never run into the next element of
  // another line.
  const int64_t n = 6, step = 100;
  for (const auto &c : cases) {
    const std::vector<double> input = test::whole_numbers<double>(n * step);
    std::vector<double> output(n * step), want(n * step);
    line_axes axes;
    for (int k = 0; k < 3; ++k) axes.add(c.count[k], c.from[k], c.to[k]);
    for (int64_t i = 0; i < c.count[0] * c.count[1] * c.count[2]; ++i) {
      const int64_t at[] = {i % c.count[0], i / c.count[0] % c.count[1], i / c.count[0] / c.count[1]};
      int64_t from = 0, to = 0;
      for (int k = 0; k < 3; ++k) from += at[k] * c.from[k], to += at[k] * c.to[k];
      std::vector<double> x(n);
      for (int64_t j = 0; j < n; ++j) x[j] = input[from + j * step];
      x = transformed(x, n);
      for (int64_t j = 0; j < n; ++j) want[to + j * step] = x[j];
    }
    task t{n, n, 0};
    line_buffer buffer;
    // The lines themselves get distance 0, since the axes carry all the offsets.
    EXPECT_EQ(run_grid(buffer, {plain_kernel<double>, nullptr, &t}, axes, lines<double>(input.data(), step, 0, n),
                       lines<double>(output.data(), step, 0, n)),
              0);
    EXPECT_EQ(t.calls, c.count[0] * c.count[1] * c.count[2]);
    // c refers into cases, so the difference of addresses is the number of the row.
    EXPECT_TRUE(test::same_bits(output, want)) << &c - cases;
  }
}

// A negative increment counts back from the pointer that is given.
TEST(copies, move_and_scale_vectors) {
  for (int64_t incx : {1, 3, -2, 0}) {
    for (int64_t incy : {1, 2, -3}) {
      const int64_t n = 11;
      const std::vector<zelk_complex_float> x = test::whole_numbers<zelk_complex_float>(n * 6);
      std::vector<zelk_complex_float> y(n * 6), want(n * 6);
      // Leaves room to count back: with increment -2 the 11 elements are read from index 22 down
      // to 2, and with -3 they are written from 33 down to 3.
      const int64_t i0 = incx < 0 ? 2 * n : 0, j0 = incy < 0 ? 3 * n : 0;
      // An increment of 0 for x is expected to copy nothing, so y keeps its zeros.
      for (int64_t i = 0; i < n && incx; ++i) want[j0 + i * incy] = x[i0 + i * incx];
      zelk_dft_avx2_dft_ccopy(&n, x.data() + i0, &incx, y.data() + j0, &incy);
      EXPECT_TRUE(test::same_bits(y, want)) << incx << " " << incy;

      // Halving is exact here, so the scaled values can be compared by their bits.
      const float half = 0.5;
      for (int64_t i = 0; i < n; ++i) {
        want[j0 + i * incy].re *= half;
        want[j0 + i * incy].im *= half;
      }
      zelk_dft_avx2_dft_csscal(&n, &half, y.data() + j0, &incy);
      EXPECT_TRUE(test::same_bits(y, want)) << incx << " " << incy;
    }
  }
  const std::vector<double> x = test::whole_numbers<double>(2 * 15);
  std::vector<double> y(2 * 40, -1), want = y;
  // Row r of the source, 5 elements apart, becomes a column of steps of 7 that starts at 2 * r.
  // Element 3 of row 2 goes from 13 to 21 + 4 = 25. The fifth element of each source row is
  // skipped, and places not written must keep their -1.
  for (int r = 0; r < 3; ++r) {
    for (int j = 0; j < 4; ++j)
      for (int part : {0, 1}) want[2 * (7 * j + 2 * r) + part] = x[2 * (5 * r + j) + part];
  }
  zelk_dft_avx2_scatter_z_z(4, 3, (const zelk_complex_double *)x.data(), 5, (zelk_complex_double *)y.data(), 7, 2);
  EXPECT_EQ(y, want);
}

} // namespace zelk::dft

// Tasks of all kinds through the exports, against the definition. Whole numbers make direct sums exact, and what
// transforms give is rounded to them.
#include <atomic>

#include "conv/copy.h"
#include "tests/conv/arrays.h"

namespace zelk::test {

// Dimensions in any order in memory, some of them backwards, with gaps, or repeating an element.
static layout any_layout(random_source &random, int rank, const numbers &size, bool repeats) {
  // Strides start at zero, and each of the first `rank` ones is set below.
  layout all{rank, size, {}};
  numbers order{};
  std::iota(order.begin(), order.begin() + rank, 0);
  // One swap is enough to make any dimension the densest one, because `order[0]` gets its stride
  // first. The other dimensions keep their order, apart from the one swapped.
  if (random.below(2)) std::swap(order[0], order[random.below(rank)]);
  int32_t distance = 1 + int32_t(random.below(5) == 0);
  for (int i = 0; i < rank; ++i) {
    const int d = order[i];
    all.stride[d] = random.below(4) ? distance : -distance;
    // A stride of 0 makes the whole dimension read one element. It takes no room, so `distance`
    // stays as it is for the next dimension.
    if (repeats && random.below(8) == 0) {
      all.stride[d] = 0;
      continue;
    }
    // The next dimension steps over the whole extent of this one, so two different indices never
    // meet unless a stride is 0. With size 3 and distance 2 the offsets are 0, 2 and 4, and the
    // next distance is 6, or 7 with a gap.
    distance = distance * size[d] + int32_t(random.below(4) == 0);
  }
  return all;
}

// What z covers: all of the result, or a part that may touch both of its ends.
static void choose_outputs(random_source &random, description &what, int d) {
  const int32_t nx = what.x.size[d], ny = what.y.size[d], all = nx + ny - 1;
  // A position in the full result, counted from 0 for both jobs. Only the last line turns it into
  // the start that the job expects.
  const int32_t from = random.below(2) ? 0 : int32_t(random.below(all));
  what.decimation[d] = 1 + int32_t(random.below(3) == 0 ? random.below(all) : 0);
  // How many outputs fit from `from` to the end. With nx = 5, ny = 3, from = 1 and a decimation of
  // 2, `all` is 7 and `most` is 5 / 2 + 1 = 3, for the positions 1, 3 and 5.
  const int32_t most = (all - 1 - from) / what.decimation[d] + 1;
  what.z.size[d] = random.below(2) ? most : 1 + int32_t(random.below(most));
  // A correlation counts its outputs as shifts, the first of which is 1 - nx, where a convolution
  // begins at 0.
  what.start[d] = from + (what.job == CONV_CONVOLUTION ? 0 : 1 - nx);
}

static description any_task(random_source &random, int rank, int32_t most_elements) {
  description what;
  what.job = random.below(2) ? CONV_CONVOLUTION : CONV_CORRELATION;
  what.mode = random.below(2) ? CONV_DIRECT : CONV_TRANSFORMS;
  numbers x_size, y_size;
  x_size.fill(1);
  y_size.fill(1);
  for (int d = 0; d < rank; ++d) {
    // Each operand is the longer one in some dimension.
    x_size[d] = 1 + int32_t(random.below(random.below(2) ? most_elements : 3));
    y_size[d] = 1 + int32_t(random.below(random.below(2) ? most_elements : 3));
  }
  what.x = any_layout(random, rank, x_size, true);
  what.y = any_layout(random, rank, y_size, true);
  what.z.rank = rank;
  // This reads the sizes of x and y and sets those of z, so it belongs after the operands' layouts
  // and before the layout of z.
  for (int d = 0; d < rank; ++d) choose_outputs(random, what, d);
  // No repeats here: with a stride of 0 several outputs would share one place, and no single value
  // would be right for it.
  what.z = any_layout(random, rank, what.z.size, false);
  return what;
}

static std::string text_of(const description &what) {
  std::ostringstream text;
  text << "job " << what.job << ", mode " << what.mode;
  const auto add = [&](const char *name, const numbers &values) {
    text << ", " << name;
    for (int d = 0; d < what.x.rank; ++d) text << " " << values[d];
  };
  add("x", what.x.size);
  add("strides", what.x.stride);
  add("y", what.y.size);
  add("strides", what.y.stride);
  add("z", what.z.size);
  add("strides", what.z.stride);
  add("start", what.start);
  add("decimation", what.decimation);
  return text.str();
}

// To whole numbers, without the sign of a zero. NaNs keep their bits.
template <class T> static T rounded(T x) {
  // A small negative error such as -0.2 rounds to -0.0, and adding 0 turns that into +0.0. Without
  // it, a comparison of bits would tell the two zeros apart.
  const auto round = [](auto part) { return std::isnan(part) ? part : std::nearbyint(part) + 0; };
  if constexpr (is_complex<T>)
    return {round(x.re), round(x.im)};
  else
    return round(x);
}

template <class T, class S> static void check(const description &what, uint64_t seed, bool gives_strides = true) {
  const size_t odd = seed % 4 == 0 ? 3 : 0;
  const guarded<T> x(whole_numbers<T>(what.x.span(), seed), odd), y(whole_numbers<T>(what.y.span(), seed + 1), odd);
  guarded<T> z(nans<T>(what.z.span()), odd);
  // The expected array starts as the same NaNs that z holds before the call, and only the places
  // of outputs are replaced. Since whole arrays are compared in the end, a write into a gap
  // between outputs fails as a wrong sum does.
  std::vector<T> want = z.values();
  ASSERT_EQ((run<T, S>(what, x, y, z, gives_strides)), 0);
  const std::vector<T> sums = by_definition(what, elements(what.x, x.values()), elements(what.y, y.values()));
  for (int64_t k = 0; k < what.z.count(); ++k) want[what.z.at(what.z.index(k))] = rounded(sums[k]);
  std::vector<T> got = z.values();
  for (T &value : got) value = rounded(value);
  ASSERT_TRUE(same_bits(got, want));
}

TEST(convolutions, of_any_shape) {
  for (int rank = 1; rank <= most_dimensions; ++rank) {
    // Lengths shrink as the rank grows, so that the direct sums stay affordable: an operand has at
    // most 90, 400, 512 or 625 elements for ranks 1 to 4.
    const int32_t most = rank == 1 ? 90 : rank == 2 ? 20 : rank == 3 ? 8 : rank == 4 ? 5 : 3;
    for (int i = 0; i < 250; ++i) {
      // The seed depends on nothing but the rank and the round, so a failing task comes back on
      // every run.
      random_source random(1000 * rank + i);
      const description what = any_task(random, rank, most);
      SCOPED_TRACE(text_of(what));
      for_each_kind([&](auto t, auto s) { check<decltype(t), decltype(s)>(what, i + 1); });
      // A failed ASSERT in `check` leaves only that function, so the loops have to stop by
      // themselves.
      if (testing::Test::HasFatalFailure()) return;
    }
  }
}

// Lines too long for one transform are cut into sections, whichever operand is the longer one.
TEST(convolutions, of_long_lines) {
  const struct {
    int32_t nx, ny;
  } cases[] = {{50000, 3}, {3, 50000}, {40000, 1}, {2, 40000}, {60000, 9000}, {20000, 20000}};
  for (const auto &[nx, ny] : cases) {
    for (const int32_t job : {CONV_CONVOLUTION, CONV_CORRELATION}) {
      for_each_kind([&](auto t, auto s) {
        using T = decltype(t);
        using S = decltype(s);
        // With nx = 50000 and ny = 3, `all` is 50002 and nz is 50001 / 7 + 1 = 7144. The last
        // output then lies at 7143 * 7 = 50001, the very end of the full result.
        const int32_t all = nx + ny - 1, step = 7, nz = (all - 1) / step + 1;
        // Few of them are not 0, so that the definition takes a moment.
        std::vector<T> x(nx), y(ny), whole(all), z(nz);
        random_source random(nx);
        for (std::vector<T> *operand : {&x, &y}) {
          for (int i = 0; i < 200; ++i)
            (*operand)[random.below(int64_t(operand->size()))] = number<T>(1 + i % 3, i % 2);
        }
        const bool convolves = job == CONV_CONVOLUTION;
        for (int32_t i = 0; i < nx; ++i) {
          // A correlation is computed as a convolution with x reversed, so `whole[0]` belongs to
          // the shift 1 - nx, which is also the start given below.
          const T factor = x[convolves ? i : nx - 1 - i];
          if (is_zero(factor)) continue;
          for (int32_t j = 0; j < ny; ++j) whole[i + j] = sum_of(whole[i + j], product_of(factor, y[j]));
        }
        const int32_t start = convolves ? 0 : 1 - nx;
        const conv_problem problem{.convolves = convolves,
                                   .rank = 1,
                                   .x = {x.data(), &nx, {1}},
                                   .y = {y.data(), &ny, {1}},
                                   .z = {z.data(), &nz, {1}},
                                   .start = &start,
                                   .decimation = &step,
                                   .short_indices = false};
        ASSERT_EQ((conv_box_fft<T, S>(problem)), 0);
        for (int32_t k = 0; k < nz; ++k)
          ASSERT_TRUE(same_bits(rounded(z[k]), rounded(whole[k * step]))) << nx << " " << ny << " " << job << " " << k;
      });
    }
  }
}

// More threads than there is work for, or as many as there are.
TEST(convolutions, share_work_without_gaps) {
  for (const int64_t count : {0, 1, 3, 1000}) {
    // Atomic counters, because parts that overlap would touch the same element from two threads. A
    // gap shows as 0 and an overlap as 2.
    std::vector<std::atomic<int>> visits(count);
    conv_share(count, int64_t(1) << 30, [&](int64_t begin, int64_t end) {
      for (int64_t i = begin; i < end; ++i) ++visits[i];
    });
    for (const auto &times : visits) EXPECT_EQ(times, 1);
  }
}

// Large enough for copies to be shared out.
TEST(convolutions, of_large_arrays) {
  for (const int32_t job : {CONV_CONVOLUTION, CONV_CORRELATION}) {
    for_each_kind([&](auto t, auto s) {
      using T = decltype(t);
      using S = decltype(s);
      description what;
      what.job = job;
      what.x = dense(3, {90, 80, 40, 1, 1, 1, 1});
      what.y = dense(3, {3, 4, 2, 1, 1, 1, 1});
      what.z = dense(3, {92, 83, 41, 1, 1, 1, 1});
      // x has its last dimension contiguous, with 80 * 40 = 3200 elements between neighbours in
      // the first. This has to be set before the span is taken for the data.
      what.x.stride = {3200, 40, 1};
      for (int d = 0; d < 3 && job == CONV_CORRELATION; ++d) what.start[d] = 1 - what.x.size[d];
      const std::vector<T> x = whole_numbers<T>(what.x.span()), y = whole_numbers<T>(what.y.span(), 2);
      std::vector<T> direct(what.z.span()), transformed(what.z.span());
      ASSERT_EQ((run<T, S>(what, x.data(), y.data(), direct.data())), 0);
      what.mode = CONV_TRANSFORMS;
      ASSERT_EQ((run<T, S>(what, x.data(), y.data(), transformed.data())), 0);
      for (T &value : direct) value = rounded(value);
      for (T &value : transformed) value = rounded(value);
      ASSERT_TRUE(same_bits(transformed, direct));
    });
  }
}

} // namespace zelk::test

// Every butterfly of all tables: against the definition, and itself in other layouts, directions and places.
#include "dft/butterflies/butterflies.h"

#include <gtest/gtest.h>

#include <cmath>
#include <complex>

#include "tests/support/fill.h"
#include "tests/support/guarded.h"

namespace zelk::test {

using exact = std::complex<long double>;

// Rows of butterflies: elements first, then butterflies, then transforms, with distances of their own for both sides.
struct layout {
  // Distances count complex elements: element (leg, butterfly, transform) of a side lies at leg *
  // side_leg + butterfly * side_step + transform.
  int64_t in_leg, in_step, out_leg, out_step;
};

// One pass of `count` butterflies, each over the same elements x[leg][butterfly][transform], wherever they lie.
template <class T> struct pass_run {
  using element = std::complex<T>;
  int64_t radix, count, transforms;
  // x always has room for a full group of transforms, even if fewer run. w holds radix - 1
  // twiddles for each butterfly, one butterfly after another, as leg 0 has none.
  std::vector<element> x, w;

  pass_run(int64_t radix, int64_t count, int64_t transforms)
      : radix(radix), count(count), transforms(transforms), x(radix * count * dft_group<T>), w(count * (radix - 1)) {
    // The seed is the radix alone. Two runs of equal radix and count thus hold the same x,
    // whatever their number of transforms, and their results can be compared.
    random_source random(radix);
    for (element &e : x) e = element(T(random.rough()), T(random.rough()));
    // Twiddles of magnitude 1, so that conjugating one inverts it.
    for (size_t i = 0; i < w.size(); ++i) w[i] = element(std::polar(1.0, 0.1 + 0.7 * double(i)));
  }
  element at(int64_t leg, int64_t butterfly, int64_t t) const {
    return x[(leg * count + butterfly) * dft_group<T> + t];
  }

  // The outputs in the order of x. Whatever must not be read is NaN; whatever must not be written keeps its bits.
  std::vector<element> operator()(dft_pass<T> pass, const layout &l, T scale = 1, bool in_place = false) const {
    // The index of the last element plus one. With radix 3, count 2, leg 11, step 5 and 4
    // transforms that is 2 * 11 + 5 + 4 = 31.
    const auto size = [&](int64_t leg, int64_t step) { return (radix - 1) * leg + (count - 1) * step + transforms; };
    // The real part is the NaN, and it alone is looked at when the written elements are counted.
    const element nan(std::numeric_limits<T>::quiet_NaN(), 0);
    guarded<element> in(std::vector(size(l.in_leg, l.in_step), nan));
    guarded<element> out(std::vector(size(l.out_leg, l.out_step), nan));
    const guarded<element> twiddles(w);
    for (int64_t k = 0; k < radix; ++k)
      for (int64_t i = 0; i < count; ++i)
        for (int64_t t = 0; t < transforms; ++t) in[k * l.in_leg + i * l.in_step + t] = at(k, i, t);
    // An in-place run reads its results from the buffer sized for the input, so the output
    // distances have to equal the input ones.
    guarded<element> &to = in_place ? in : out;
    const T *from = reinterpret_cast<const T *>(in.data());
    pass(from, reinterpret_cast<T *>(to.data()),
         {count, transforms, l.in_leg, l.in_step, l.out_leg, l.out_step, reinterpret_cast<const T *>(twiddles.data()),
          scale});
    // Results go back to the order of x with a full group per butterfly. Slots from `transforms`
    // on get zeros, which callers must skip.
    std::vector<element> y;
    size_t written = 0;
    for (int64_t k = 0; k < radix; ++k)
      for (int64_t i = 0; i < count; ++i)
        for (int64_t t = 0; t < dft_group<T>; ++t)
          y.push_back(t < transforms ? to[k * l.out_leg + i * l.out_step + t] : element());
    // Counts over the whole buffer, gaps included: a stray write into a gap raises the number, a
    // missing output or a NaN read from a gap lowers it.
    for (const element &e : to.values()) written += !std::isnan(e.real());
    EXPECT_EQ(written, size_t(radix * count * transforms)) << "radix " << radix;
    return y;
  }
};

// Input legs lie as in x. On the output side the results of one butterfly are adjacent groups:
// output m of butterfly i starts at (i * radix + m) * g.
template <class T> layout columns(int64_t radix, int64_t count) {
  const int64_t g = dft_group<T>;
  return {count * g, g, g, radix * g};
}

// Each table ends with an entry of radix 0. The first two tables hold butterflies without
// twiddles, the last one those that multiply their inputs first.
template <class T, class Check> void for_each_butterfly(const Check &check) {
  for (const auto *table : {dft_radix_notw_table<T>, dft_lone_table<T>})
    for (const auto *e = table; e->radix; ++e) check(*e, false);
  for (const auto *e = dft_radix_tw_table<T>; e->radix; ++e) check(*e, true);
}

template <class T> struct butterflies : testing::Test {};
using precisions = testing::Types<double, float>;
TYPED_TEST_SUITE(butterflies, precisions);

TYPED_TEST(butterflies, compute_the_transform) {
  using T = TypeParam;
  // The reference is a plain sum in long double, so its own rounding is small beside that of T.
  for_each_butterfly<T>([](const dft_radix_entry<T> &entry, bool twiddled) {
    const int64_t r = entry.radix, count = 3, g = dft_group<T>;
    const pass_run<T> run(r, count, g);
    for (bool inverse : {false, true}) {
      const auto y = run(inverse ? entry.backward : entry.forward, columns<T>(r, count));
      long double worst = 0;
      for (int64_t i = 0; i < count; ++i) {
        for (int64_t t = 0; t < g; ++t) {
          long double size = 0;
          std::vector<exact> x(r);
          for (int64_t k = 0; k < r; ++k) {
            x[k] = exact(run.at(k, i, t));
            // For radix 4, leg 3 of butterfly 2 takes w[2 * 3 + 3 - 1] = w[8], the last of 9.
            const exact w = twiddled && k > 0 ? exact(run.w[i * (r - 1) + k - 1]) : exact(1);
            x[k] *= inverse ? std::conj(w) : w;
            // Twiddles are included, and the root of this sum is the norm against which the error
            // of each output is measured.
            size += std::norm(x[k]);
          }
          for (int64_t m = 0; m < r; ++m) {
            exact sum = 0;
            for (int64_t k = 0; k < r; ++k)
              sum += x[k] * std::polar(1.0L, (inverse ? 2 : -2) * 3.14159265358979323846L * (m * k % r) / r);
            worst = std::max(worst, std::abs(sum - exact(y[(m * count + i) * g + t])) / std::sqrt(size));
          }
        }
      }
      EXPECT_LT(worst, 4 * std::numeric_limits<T>::epsilon()) << "radix " << r << (twiddled ? " twiddled" : "");
    }
  });
}

// Far and near legs, rows that crowd into the same cache sets, groups that aren't full, in place.
TYPED_TEST(butterflies, give_the_same_bits_wherever_data_lie) {
  using T = TypeParam;
  for_each_butterfly<T>([](const dft_radix_entry<T> &entry, bool) {
    // The number of elements in 4096 bytes: 256 for double, 512 for float.
    const int64_t r = entry.radix, g = dft_group<T>, page = 4096 / (2 * sizeof(T));
    for (dft_pass<T> pass : {entry.forward, entry.backward}) {
      // A full group in the plain layout is the reference. Smaller groups must give the same bits
      // in the lanes they do fill.
      const auto expected = pass_run<T>(r, 2, g)(pass, columns<T>(r, 2));
      for (int64_t transforms = 1; transforms <= g; ++transforms) {
        const pass_run<T> run(r, 2, transforms);
        const auto check = [&](const layout &l, T scale, bool in_place) {
          const auto y = run(pass, l, scale, in_place);
          for (size_t i = 0; i < y.size(); ++i) {
            // These slots are the zeros that the run filled in, not results.
            if (int64_t(i) % g >= transforms) continue;
            ASSERT_TRUE(same_bits(y[i], scale * expected[i]))
                << "radix " << r << ", " << transforms << " transforms, in place: " << in_place << ", element " << i;
          }
        };
        // Two butterflies fill up to 2 * g + 1 elements of an input leg and 2 * g of an output
        // leg, so gaps remain between the legs on both sides.
        check({2 * g + 3, g + 1, 2 * g + 1, g}, 1, false);
        check({2 * g, g, 2 * g, g}, 1, true);
        // Legs a whole 4096 bytes apart. The condition picks groups of 1, 4, 7 and so on, which
        // keeps the number of runs down.
        if (transforms % 3 == 1) check({page, g, page, g}, 1, true);
      }
    }
  });
}

// The inverse butterfly has the forward one's results in reverse, from the second on, if its twiddles are conjugates.
TYPED_TEST(butterflies, mirror_each_other) {
  using T = TypeParam;
  for_each_butterfly<T>([](const dft_radix_entry<T> &entry, bool twiddled) {
    const int64_t r = entry.radix, g = dft_group<T>;
    pass_run<T> run(r, 1, g);
    const auto forward = run(entry.forward, columns<T>(r, 1));
    // Only the twiddles change between the two runs; x has to stay as it is.
    for (auto &w : run.w) w = std::conj(w);
    const auto backward = run(entry.backward, columns<T>(r, 1));
    for (int64_t k = 0; k < r; ++k) {
      if (r % 11 == 0 && k % 11 == 0) continue; // these are summed in another order
      // Output 0 pairs with itself through % r; for r = 5, output 2 pairs with output 3. Equality
      // is exact, not within a bound, and the first transform of the group stands for the rest.
      EXPECT_EQ(forward[k * g], backward[(r - k) % r * g]) << "radix " << r << (twiddled ? " twiddled" : "");
    }
  });
}

// Results that only the contract's order of operations gives.
TEST(single_butterflies, round_in_the_order_of_the_contract) {
  using element = std::complex<float>;
  const auto ones = [](int64_t) { return element(1); };
  const auto ramp = [](int64_t j) { return element(float(j)); };
  const auto second = [](int64_t j) { return element(j == 1); };
  const auto sixth = [](int64_t j) { return element(j == 5); };
  // Mixed signs of zero: every sum is zero, and only the order and signs of the additions decide
  // which zero comes out.
  const auto zeros = [](int64_t j) { return j == 1 || j == 4 ? element(0, 0) : element(-0.0f, -0.0f); };
  const struct {
    int64_t radix;
    bool inverse;
    element (*x)(int64_t);
    int64_t k;
    element y;
  } cases[] = {
      {13, false, ones, 1, {-0x1p-25f, 0}},
      {14, false, ones, 2, {1.37802374e-07f, 0}},
      {15, false, second, 6, {-0.809017003f, -0.587785304f}},
      {18, false, second, 4, {0.173648193f, -0.984807849f}},
      {22, false, ones, 2, {-5.31492077e-08f, 0}},
      {22, true, ramp, 2, {-10.9999990f, -37.4625626f}},
      {25, false, sixth, 2, {-0.809017003f, -0.587785244f}},
      {25, false, sixth, 7, {-0.809017003f, -0.587785304f}},
      {25, true, second, 12, {-0.992114782f, 0.125333264f}},
      {27, false, ramp, 1, {-13.4999990f, 115.499878f}},
      {32, false, second, 3, {0.831469595f, -0.555570185f}},
      {32, false, zeros, 12, {0, -0.0f}},
      {32, true, zeros, 12, {0, -0.0f}},
      {32, true, zeros, 20, {-0.0f, 0}},
      {64, false, second, 1, {0.99518472f, -0.0980171338f}},
  };
  for (const auto &c : cases) {
    // The search ends only at a match, so each case needs a radix that this table holds.
    const auto *entry = dft_radix_notw_table<float>;
    while (entry->radix != c.radix) ++entry;
    std::vector<element> x(c.radix);
    for (int64_t j = 0; j < c.radix; ++j) x[j] = c.x(j);
    // One butterfly on one transform, in place, with adjacent elements: the counts and distances
    // are all 1.
    float *data = reinterpret_cast<float *>(x.data());
    (c.inverse ? entry->backward : entry->forward)(data, data, {1, 1, 1, 1, 1, 1});
    // Bits are compared because == takes 0 and -0.0f for equal, and some cases differ in nothing
    // else.
    EXPECT_TRUE(same_bits(x[c.k], c.y)) << "radix " << c.radix << ", output " << c.k << ": " << x[c.k];
  }
}

} // namespace zelk::test

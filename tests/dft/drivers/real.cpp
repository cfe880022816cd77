// Whole descriptors of real data on the core commit: the places of a spectrum's numbers against the definition, and any
// layout against one without gaps.
#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <numbers>

#include "core/zelk_core_settings.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"
#include "tests/support/transforms.h"
#include "zelk_avx2/dft.h"

namespace zelk::test {

// Strides count what the descriptor counts: for spectra in complex storage complex numbers, else real ones.
struct layout {
  indices lengths, real, spectrum;
  // The signal begins at the start of its array; only the spectrum can be shifted, by an offset in
  // the same unit as its strides.
  int64_t transforms = 1, real_distance = 0, spectrum_distance = 0, spectrum_offset = 0;
};

// A descriptor is built for one direction: the real side is the input of a forward transform and
// the output of a backward one, and the strides are assigned accordingly. compute() must therefore
// be called with the direction given to the constructor. Tests of both directions make two
// descriptors.
template <class R> struct real_descriptor {
  dfti_node *node = nullptr;
  int32_t status;
  real_descriptor(const layout &l, bool forward, int32_t placement, int32_t format, int32_t threads = 1) {
    constexpr bool single = sizeof(R) == 4;
    const int32_t rank = l.lengths.size();
    zelk_dft_avx2_dfti_create_node(&node, single ? DFT_SINGLE : DFT_DOUBLE, DFT_REAL, rank, l.lengths.data(), nullptr);
    // Sorts a pair of real and spectral strides into input and output. The batch goes through it
    // as well, with distances in place of strides.
    const auto set = [&](dfti_dim &dim, int64_t real, int64_t spectrum) {
      dim.input_stride = forward ? real : spectrum;
      dim.output_stride = forward ? spectrum : real;
    };
    for (int i = 0; i < rank; ++i) set(node->dims.entries[i], l.real[i], l.spectrum[i]);
    node->batch.entries[0].length = l.transforms;
    set(node->batch.entries[0], l.real_distance, l.spectrum_distance);
    (forward ? node->output_offset : node->input_offset) = l.spectrum_offset;
    node->placement = placement;
    node->thread_limit = threads;
    // Only forward results are scaled; a backward transform returns the signal times the number of
    // its elements.
    node->forward_scale = 0.5;
    // DFT_PAIRS stands for a spectrum of complex numbers and leaves the storage as creation set
    // it. The other formats need both the packed storage and the format itself.
    if (format != DFT_PAIRS) {
      node->conj_even_storage = DFT_PACKED;
      node->packed_format = format;
    }
    status = node->methods->prepare_commit(node);
    auto *commit = single      ? rank == 1 ? zelk_dft_avx2_commit_descriptor_core_s_r2c_1d
                                           : zelk_dft_avx2_commit_descriptor_core_s_r2c_md
                   : rank == 1 ? zelk_dft_avx2_commit_descriptor_core_d_r2c_1d
                               : zelk_dft_avx2_commit_descriptor_core_d_r2c_md;
    // The commit still sees the true total length, as the larger one is written only afterwards.
    if (!status) status = commit(node, nullptr, nullptr, nullptr);
    if (threads > 1) node->total_length = 1 << 20; // it looks as if it were worth them
  }
  ~real_descriptor() { node->destroy(node); }
  int32_t compute(bool forward, void *x, void *y = nullptr) {
    return (forward ? node->compute_forward : node->compute_backward)(node, x, y, nullptr, nullptr, nullptr);
  }
};

// ---- where the numbers of a spectrum lie ----

enum class use { read, only_written, reserved }; // by transforms in both directions, or forward ones

// Part 0 or 1 of X(k), `at` real numbers behind the first one.
struct slot {
  // Counted in real numbers for every format, even where the strides count complex ones. The
  // offset of the spectrum and the distance between transforms aren't included.
  int64_t at;
  indices k;
  int part;
  use how;
};

// One dimension in a packed format.
struct packed_slot {
  int64_t k;
  int part;
  use how;
};
// Lists what lies along one dimension, in order. For n = 4, DFT_PACK gives Re0 Re1 Im1 Re2,
// DFT_PERM gives Re0 Re2 Re1 Im1, and DFT_CCS gives Re0 Im0 Re1 Im1 Re2 Im2, where Im0 and Im2 are
// zeros that are written but not needed as input.
static std::vector<packed_slot> packed_line(int32_t format, int64_t n) {
  std::vector<packed_slot> all;
  // For real input, X(0) and, with an even n, X(n/2) have no imaginary part.
  const auto is_real = [n](int64_t k) { return k == 0 || 2 * k == n; };
  for (int64_t k = 0; k <= n / 2; ++k) {
    all.push_back({k, 0, use::read});
    if (!is_real(k) || format == DFT_CCS) all.push_back({k, 1, is_real(k) ? use::only_written : use::read});
  }
  // DFT_CCS takes n + 2 numbers for any n. An odd n fills only n + 1 of them: n = 5 has three
  // pairs and one reserved number.
  if (format == DFT_CCS && n % 2) all.push_back({0, 0, use::reserved});
  if (format == DFT_PERM && n % 2 == 0) { // X(n/2) comes second
    all.insert(all.begin() + 1, all.back());
    all.pop_back();
  }
  return all;
}

// The order of the slots depends on the lengths and the format but not on the strides.
// check_layout relies on this when it pairs the slots of two layouts by their index.
static std::vector<slot> slots_of(const layout &l, int32_t format) {
  std::vector<slot> all;
  const int64_t n = l.lengths[0], m = l.lengths.size() > 1 ? l.lengths[1] : 1;
  if (format == DFT_PAIRS) {
    indices half = l.lengths;
    // The first dimension is cut to its nonredundant half, since the remaining bins are conjugates
    // of these: 10 leaves 6 bins, and 7 leaves 4.
    half[0] = n / 2 + 1;
    each_index(half, [&](const indices &k) {
      // At k[0] = 0 and n/2 a bin and its conjugate partner both lie in the stored half, so the
      // rows beyond m/2 are written but not read: rows 3 and 4 for m = 5. Bins that are their own
      // partner are real, and their imaginary part isn't read either. From three dimensions on,
      // that would depend on the further indices too, so no bin is marked as real there.
      const bool edge = k[0] == 0 || 2 * k[0] == n;
      const int64_t row = k.size() > 1 ? k[1] : 0;
      const bool real = edge && k.size() < 3 && (row == 0 || 2 * row == m);
      for (int part : {0, 1}) {
        const bool unread = (edge && row > m / 2) || (real && part);
        // Strides count complex numbers here, hence the factor 2: with strides {1, 7}, bin (3, 2)
        // is complex number 17 and takes the real numbers 34 and 35.
        all.push_back({2 * place(k, l.spectrum) + part, k, part, unread ? use::only_written : use::read});
      }
    });
    return all;
  }
  const std::vector<packed_slot> row = packed_line(format, n), column = packed_line(format, m);
  for (int64_t p = 0; p < int64_t(row.size()); ++p) {
    const packed_slot &r = row[p];
    const auto add = [&](int64_t q, int64_t l2, int part, use how) {
      // (p, q) is the place in storage and (r.k, l2) the bin found there. With one dimension both
      // are cut to their first index.
      const indices at = {p, q}, k = {r.k, l2};
      const size_t rank = l.lengths.size();
      all.push_back(
          {place(indices(at.begin(), at.begin() + rank), l.spectrum), indices(k.begin(), k.begin() + rank), part, how});
    };
    if (r.how == use::reserved) continue;
    // Where the first dimension gives a real bin, the values along the second one are again the
    // spectrum of a real sequence and are packed in the same way. For 4 by 4 in DFT_PACK, p = 0
    // and p = 3 hold packed columns of X(0, q) and X(2, q), while p = 1 and p = 2 hold Re X(1, q)
    // and Im X(1, q) for all four q.
    if (m > 1 && (r.k == 0 || 2 * r.k == n) && !r.part) {
      for (int64_t q = 0; q < int64_t(column.size()); ++q) add(q, column[q].k, column[q].part, column[q].how);
    } else {
      // Beside a real column all is 0, like the imaginary part of its first number.
      for (int64_t q = 0; q < m; ++q) add(q, r.how == use::only_written ? 0 : q, r.part, r.how);
    }
  }
  return all;
}

// ---- the definition ----

template <class R>
static std::complex<double> value_of(const indices &lengths, const std::vector<R> &x, const indices &k) {
  std::complex<double> sum = 0;
  int64_t i = 0;
  each_index(lengths, [&](const indices &j) {
    double turns = 0;
    for (size_t d = 0; d < j.size(); ++d) turns += double(j[d] * k[d] % lengths[d]) / lengths[d];
    // x has no gaps and is read in the order in which each_index visits the indices. The sum is
    // the forward transform without any scale.
    sum += double(x[i++]) * std::polar(1.0, -2 * std::numbers::pi * turns);
  });
  return sum;
}

// Strides without gaps; in place there is room for the spectrum.
static layout dense(const indices &lengths, int32_t format, bool in_place) {
  layout l = {lengths, {1}, {1}};
  // `padded` is the room for one line of the spectrum in real numbers: with n = 7, 9 for DFT_CCS,
  // 8 for DFT_PAIRS and 7 for the others. Strides of DFT_PAIRS count complex numbers, so they use
  // half of it. In place, {4, 3, 5} in DFT_PAIRS gets the real strides {1, 6, 18} and the spectral
  // ones {1, 3, 9}.
  const int64_t n = lengths[0], padded = format == DFT_CCS ? n + 2 : format == DFT_PAIRS ? n / 2 * 2 + 2 : n;
  int64_t real = in_place ? padded : n, spectrum = format == DFT_PAIRS ? padded / 2 : padded;
  for (size_t k = 1; k < lengths.size(); ++k) {
    l.real.push_back(real);
    l.spectrum.push_back(spectrum);
    real *= lengths[k];
    spectrum *= lengths[k];
  }
  return l;
}

template <class R> class real_descriptors : public testing::Test {};
using precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(real_descriptors, precisions);

template <class R> static void check_definition(const indices &lengths, int32_t format, bool in_place) {
  SCOPED_TRACE(testing::Message() << testing::PrintToString(lengths) << " format " << format << " in place "
                                  << in_place);
  const int32_t placement = in_place ? DFT_IN_PLACE : DFT_OUT_OF_PLACE;
  const layout l = dense(lengths, format, in_place);
  const std::vector<slot> slots = slots_of(l, format);
  int64_t total = 1, size = 0;
  for (int64_t n : lengths) total *= n;
  // Reserved slots count as well, because they are part of the room a spectrum needs. In place,
  // the array must also reach the last element of the signal.
  for (const slot &s : slots) size = std::max(size, s.at + 1);
  if (in_place) each_index(lengths, [&](const indices &j) { size = std::max(size, place(j, l.real) + 1); });
  const std::vector<R> x = rough_numbers<R>(total);
  const double tolerance = 16 * std::sqrt(double(total)) * std::numeric_limits<R>::epsilon();

  real_descriptor<R> forward(l, true, placement, format), backward(l, false, placement, format);
  ASSERT_EQ(forward.status, 0);
  ASSERT_EQ(backward.status, 0);
  // Everything outside the signal is NaN, so a transform that reads padding or an output not yet
  // written spoils its results.
  guarded<R> signal(in_place ? nans<R>(size) : x), spectrum(nans<R>(size));
  R *const result = in_place ? signal.data() : spectrum.data();
  int64_t i = 0;
  if (in_place) each_index(lengths, [&](const indices &j) { signal[place(j, l.real)] = x[i++]; });
  ASSERT_EQ(forward.compute(true, signal, in_place ? nullptr : result), 0);
  // The backward input comes from the definition rather than from the forward result, so an error
  // in one direction can't hide one in the other. Slots that are only written or reserved remain
  // NaN: using one of them would show in the output.
  std::vector<R> given = nans<R>(size);
  for (const slot &s : slots) {
    if (s.how == use::reserved) continue;
    const std::complex<double> value = value_of(lengths, x, s.k);
    ASSERT_NEAR(result[s.at], 0.5 * (s.part ? value.imag() : value.real()), tolerance) << s.at;
    if (s.how == use::read) given[s.at] = R(s.part ? value.imag() : value.real());
  }

  const guarded<R> input(given);
  guarded<R> output(in_place ? given : nans<R>(total));
  ASSERT_EQ(in_place ? backward.compute(false, output) : backward.compute(false, (R *)input.data(), output), 0);
  i = 0;
  each_index(lengths, [&](const indices &j) {
    // Nothing divides by the number of elements on the way back, so both the signal and the
    // tolerance grow by `total`.
    ASSERT_NEAR(output[place(j, l.real)], x[i++] * double(total), total * tolerance) << testing::PrintToString(j);
  });
  EXPECT_TRUE(same_bits(input.values(), given));
}

TYPED_TEST(real_descriptors, follow_the_definition) {
  for (bool in_place : {false, true}) {
    for (int32_t format : {DFT_PAIRS, DFT_CCS, DFT_PACK, DFT_PERM}) {
      // Lengths from 1 to 8 in both dimensions bring together odd and even ones, and also 1 and 2,
      // where the first and the middle bin are all there is.
      for (int64_t n = 1; n <= 8; ++n) {
        check_definition<TypeParam>({n}, format, in_place);
        for (int64_t m = 1; m <= 8; ++m) check_definition<TypeParam>({n, m}, format, in_place);
      }
    }
    // From three dimensions on, only DFT_PAIRS is checked.
    for (const indices &lengths : {indices{4, 3, 5}, {5, 1, 4}, {6, 4, 1}, {1, 2, 3}, {3, 4, 2, 5}, {4, 1, 3, 2}})
      check_definition<TypeParam>(lengths, DFT_PAIRS, in_place);
  }
}

// ---- layouts ----

// One array in place, else two. All that belongs neither to a signal nor to a spectrum must survive.
template <class R>
static void check_layout(const layout &l, int32_t format, bool in_place, bool forward, int32_t threads) {
  SCOPED_TRACE(testing::Message() << testing::PrintToString(l.lengths) << " format " << format << " in place "
                                  << in_place << " forward " << forward << " threads " << threads);
  const int32_t placement = in_place ? DFT_IN_PLACE : DFT_OUT_OF_PLACE;
  // The model computes one transform at a time, on one thread and without gaps; check_definition
  // tests layouts of this kind against the definition. The tested descriptor has to reproduce its
  // bits.
  const layout plain = dense(l.lengths, format, in_place);
  real_descriptor<R> tested(l, forward, placement, format, threads), model(plain, forward, placement, format);
  ASSERT_EQ(tested.status, 0);
  ASSERT_EQ(model.status, 0);

  // Pairs of places: in the plain layout, and in this one.
  std::vector<std::pair<int64_t, int64_t>> signal, spectrum;
  each_index(l.lengths, [&](const indices &j) { signal.push_back({place(j, plain.real), place(j, l.real)}); });
  // The slots already count real numbers, but the offset and the distance of a complex spectrum
  // don't, so only these two are multiplied by the unit.
  const int64_t unit = format == DFT_PAIRS ? 2 : 1;
  const std::vector<slot> there = slots_of(plain, format), here = slots_of(l, format);
  for (size_t i = 0; i < here.size(); ++i)
    if (here[i].how != use::reserved) spectrum.push_back({there[i].at, unit * l.spectrum_offset + here[i].at});
  const auto &from = forward ? signal : spectrum, &to = forward ? spectrum : signal;
  const int64_t from_distance = forward ? l.real_distance : unit * l.spectrum_distance;
  const int64_t to_distance = forward ? unit * l.spectrum_distance : l.real_distance;
  // For side 1 the size covers all transforms of the tested layout, for side 0 a single one in the
  // plain layout.
  const auto size = [&](const auto &places, int64_t distance, int side) {
    int64_t last = 0;
    for (auto [a, b] : places) last = std::max(last, side ? b + (l.transforms - 1) * distance : a);
    return last + 1;
  };
  int64_t input_size = size(from, from_distance, 1), output_size = size(to, to_distance, 1);
  // Reserved numbers were left out of the pairs above, yet a transform may touch them, so the
  // model gets room for them.
  const int64_t plain_size = std::max(size(from, 0, 0), size(to, 0, 0)) + 2; // a reserved number or two
  if (in_place) input_size = output_size = std::max(input_size, output_size) + (format == DFT_CCS ? 2 * l.real[0] : 0);

  const std::vector<R> given = rough_numbers<R>(input_size);
  guarded<R> input(given, 1), output(in_place ? given : rough_numbers<R>(output_size, 7), 1);
  // Expectations start as a copy of the whole output array. Whatever no transform overwrites below
  // is thus expected to keep its bits.
  std::vector<R> want = output.values();
  // In place, a number that belonged to the input but not to any result may have been used as
  // scratch, so it isn't compared. All inputs are marked before any result is unmarked, because
  // the result of one transform may lie on the input of another.
  std::vector<bool> open(want.size()); // input in place may stay or not
  for (int64_t t = 0; t < l.transforms && in_place; ++t)
    for (auto [a, b] : from) open[b + t * from_distance] = true;
  for (int64_t t = 0; t < l.transforms; ++t) {
    std::vector<R> x(plain_size), y(plain_size);
    // The input is taken from `given`, which stays intact, and not from the shared array. The
    // model therefore gives the right answer even where transforms overlap each other.
    for (auto [a, b] : from) x[a] = given[b + t * from_distance];
    ASSERT_EQ(model.compute(forward, x.data(), in_place ? nullptr : y.data()), 0);
    for (auto [a, b] : to) {
      want[b + t * to_distance] = in_place ? x[a] : y[a];
      open[b + t * to_distance] = false;
    }
  }
  ASSERT_EQ(in_place ? tested.compute(forward, output) : tested.compute(forward, input, output), 0);
  const std::vector<R> got = output.values();
  for (size_t i = 0; i < want.size(); ++i) {
    if (open[i]) continue;
    ASSERT_TRUE(same_bits(got[i], want[i])) << i;
  }
  EXPECT_TRUE(same_bits(input.values(), given));
}

struct layout_case {
  layout l;
  bool in_place;
};

TYPED_TEST(real_descriptors, with_complex_spectra_take_any_layout) {
  // In place, {16} with strides 2 and 1 and {9} with strides 1 and 2 are the hard ones. In the
  // latter, spectral strides count pairs, so Im X(2) of the first transform lands on real number 2
  // * 4 + 1 = 9, where the second signal begins. In the last case two signals fill the numbers 0
  // to 39, and an offset of 20 complex numbers starts the spectra at 40.
  const layout_case cases[] = {
      {{{60}, {1}, {1}, 9, 61, 33}, false},
      {{{30}, {19}, {18}, 17, 1, 1}, false},
      {{{7}, {3}, {2}, 3, 40, 9}, false},
      {{{64}, {1}, {2}, 3, 64, 70}, false},
      {{{12, 9}, {1, 12}, {1, 8}, 3, 110, 75}, false},
      {{{9, 12}, {2, 20}, {3, 30}, 2, 300, 400}, false},
      {{{10, 7}, {5, 50}, {5, 30}, 5, 1, 1}, false},
      {{{34, 33}, {1, 34}, {1, 18}}, false},
      {{{5, 6, 7}, {1, 5, 31}, {1, 3, 18}, 2, 250, 126}, false},
      {{{6, 5, 1}, {1, 6, 30}, {1, 4, 20}}, false},
      {{{6, 5, 4}, {3, 20, 101}, {2, 9, 50}, 2, 500, 300}, false},
      {{{4, 3, 2, 5}, {1, 4, 12, 24}, {2, 7, 30, 70}, 2, 121, 400}, false},
      // in place: over each other, with gaps, and where an early spectrum would meet a later signal
      {{{10}, {1}, {1}, 4, 12, 6}, true},
      {{{10, 6}, {1, 14}, {1, 7}, 2, 90, 45}, true},
      {{{5, 4, 3}, {1, 6, 24}, {1, 3, 12}, 2, 72, 36}, true},
      {{{4, 3, 2, 5}, {1, 6, 18, 36}, {1, 3, 9, 18}, 2, 180, 90}, true},
      {{{5}, {4}, {4}, 2, 2, 2}, true},
      {{{16}, {2}, {1}, 3, 32, 9}, true},
      {{{9}, {1}, {2}, 3, 9, 10}, true},
      {{{12, 5}, {2, 24}, {1, 7}, 3, 120, 35}, true},
      {{{12, 5}, {1, 12}, {2, 14}, 3, 60, 70}, true},
      {{{7, 1}, {2, 14}, {1, 4}, 2, 14, 4}, true},
      {{{6, 5, 4}, {2, 12, 60}, {1, 4, 20}, 2, 240, 80}, true},
      {{{6, 5, 1}, {1, 6, 30}, {3, 12, 60}, 2, 30, 60}, true},
      {{{4, 3, 2, 5}, {3, 12, 36, 72}, {1, 3, 9, 18}, 2, 360, 90}, true},
      {{{4, 3, 2, 5}, {1, 4, 12, 24}, {2, 6, 18, 36}, 1, 120, 180}, true},
      {{{4, 5}, {1, 4}, {2, 6}, 2, 20, 30, 20}, true}, // one behind the other
  };
  for (const auto &[l, in_place] : cases) {
    for (int32_t threads : {1, 3}) {
      check_layout<TypeParam>(l, DFT_PAIRS, in_place, true, threads);
      check_layout<TypeParam>(l, DFT_PAIRS, in_place, false, threads);
    }
  }
}

TYPED_TEST(real_descriptors, with_packed_spectra_take_any_layout) {
  // Packed spectra count real numbers in strides and distances. The same strides serve all three
  // formats, so they leave room for the longest, DFT_CCS: 60 elements need the distance of 62.
  const layout cases[] = {
      {{60}, {1}, {1}, 9, 63, 62},
      {{30}, {18}, {18}, 17, 1, 1},
      {{7}, {3}, {2}, 3, 40, 31},
      {{9}, {2}, {2}, 2, 30, 30},
      {{10, 7}, {1, 13}, {1, 12}, 2, 130, 120},
      {{9, 8}, {2, 23}, {3, 40}, 2, 300, 500},
      {{34, 6}, {1, 36}, {1, 37}},
      {{8, 1}, {3, 40}, {2, 30}, 2, 40, 30},
      {{10, 7}, {5, 60}, {5, 60}, 5, 1, 1},
  };
  for (layout l : cases) {
    // Out of place comes first, since the round in place replaces the spectral side of l by the
    // real one; in a packed format both count real numbers.
    for (bool in_place : {false, true}) {
      if (in_place) {
        l.spectrum = l.real;
        l.spectrum_distance = l.real_distance;
      }
      for (int32_t format : {DFT_CCS, DFT_PACK, DFT_PERM}) {
        for (bool forward : {true, false})
          for (int32_t threads : {1, 3}) check_layout<TypeParam>(l, format, in_place, forward, threads);
      }
    }
  }
}

// In place, a signal is two numbers shorter than its whole spectrum. The first of them becomes 0, but for single lines
// with gaps in double precision.
TYPED_TEST(real_descriptors, leave_a_zero_behind_signals) {
  const int64_t n = 8;
  for (const layout &l : {layout{{n}, {1}, {1}}, {{n}, {3}, {3}}, {{n}, {4}, {4}, 4, 1, 1}}) {
    real_descriptor<TypeParam> d(l, false, DFT_IN_PLACE, DFT_CCS);
    // A spectrum of 8 elements takes 10 numbers in DFT_CCS, all 5 at first. The number checked
    // below held the real part of X(4), so a 0 there was written by the transform.
    std::vector<TypeParam> x((n + 2) * l.real[0], 5);
    ASSERT_EQ(d.compute(false, x.data()), 0);
    EXPECT_EQ(x[n * l.real[0]], sizeof(TypeParam) == 8 && l.real[0] == 3 ? 5 : 0) << l.real[0];
  }
}

// A kernel that fails ends the computation; so does missing memory, wherever it is missed. Nothing is left behind.
TEST(real_descriptors_in_trouble, report_it) {
  const layout_case cases[] = {{{{6, 40, 4, 3}, {1, 6, 240, 960}, {1, 4, 160, 640}}, false},
                               {{{6, 5, 4, 3}, {2, 12, 60, 240}, {1, 4, 20, 80}}, true},
                               {{{70, 9}, {2, 140}, {1, 36}}, true},
                               {{{300}, {1}, {2}, 3, 300, 302}, true}};
  for (const auto &[l, in_place] : cases) {
    for (bool forward : {true, false}) {
      for (int32_t threads : {1, 3}) {
        const int64_t before = zelk_core_live_blocks();
        {
          real_descriptor<double> d(l, forward, in_place ? DFT_IN_PLACE : DFT_OUT_OF_PLACE, DFT_PAIRS, threads);
          ASSERT_EQ(d.status, 0);
          // 4000 numbers hold the largest array of these cases: the first spectrum takes 640 * 3
          // complex numbers, or 3840 real ones.
          std::vector<double> x(4000), y(4000);
          int64_t failures = 0;
          // Each round refuses a later allocation, until a computation gets through. The 1 only
          // lets the loop begin, and the limit of 100 ends it if no round succeeds. The successful
          // round is counted too, so more than 1 means that at least one computation ran out of
          // memory.
          for (int32_t status = 1; status && failures < 100; ++failures) {
            zelk_core_fail_allocation(failures);
            status = d.compute(forward, x.data(), in_place ? nullptr : y.data());
            // Refusal is switched off after each round, as a computation with fewer allocations
            // would leave it pending for later ones.
            zelk_core_fail_allocation(-1);
            ASSERT_TRUE(status == 0 || status == DFT_NO_MEMORY) << status;
          }
          EXPECT_GT(failures, 1);
          dfti_node *last = d.node;
          while (last->next) last = last->next;
          // Failing in the last node of the chain means that, with several dimensions, the
          // computation is already under way. All four kernels are replaced, so it doesn't matter
          // whether that node works on real or complex lines or in which direction. The code 42
          // must come back as it is.
          for (auto kernel :
               {&dfti_node::kernel_d_fwd, &dfti_node::kernel_d_bwd, &dfti_node::kernel_z_fwd, &dfti_node::kernel_z_bwd})
            last->*kernel = [](const void *, void *, dfti_node *, void *) -> int32_t { return 42; };
          EXPECT_EQ(d.compute(forward, x.data(), in_place ? nullptr : y.data()), 42);
        }
        // The descriptor was destroyed at the end of the block, so any block still alive was lost
        // by a computation that failed.
        EXPECT_EQ(zelk_core_live_blocks(), before);
      }
    }
  }
}

} // namespace zelk::test

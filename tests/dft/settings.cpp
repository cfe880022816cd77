// Descriptors before any computation: creation, settings, the internal view, the search for a backend, memory.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <functional>
#include <string>
#include <vector>

#include "core/zelk_core_settings.h"
#include "dft/node.h"

using namespace zelk::dft;

// Turns an array of dimensions into one string, in which the tests here compare whole layouts:
// length, input stride, output stride and the two strides by domain, closed by a bar, as in "4 1 1
// 0 0 | ". The tests create descriptors, change them through their method table or directly, and
// look at the status and view that `prepare_commit` leaves. Fake backends add a letter to the
// shared string `asked`, which has to be emptied before each stretch that is checked. Counts of
// live blocks, taken before creation and after `destroy`, show whether memory came back.
static std::string text(const dfti_dims &array) {
  std::string all;
  for (int i = 0; i < array.count; ++i) {
    const dfti_dim &d = array.entries[i];
    for (int64_t v : {d.length, d.input_stride, d.output_stride, d.fwd_domain_stride, d.bwd_domain_stride})
      all += std::to_string(v) + " ";
    all += "| ";
  }
  return all;
}

// Backends that note who was asked, and answer as they are told.
static std::string asked;
// Name and answer are template arguments, so each fake backend is a plain function that fits into
// a record. Only an answer of zero puts the record into the node, which is what later makes its
// release reachable.
template <char name, int32_t answer> static int32_t note(const dfti_bkd *record, dfti_node *node) {
  asked += name;
  if (!answer) node->bkd = record;
  return answer;
}
// Adds a '-', so that `asked` shows where a release falls among the questions.
static int32_t note_release(const dfti_bkd *, dfti_node *) {
  asked += '-';
  return 0;
}
static constexpr dfti_bkd declines = {note<'d', DFT_DECLINED>, nullptr, nullptr};
static constexpr dfti_bkd fails = {note<'f', DFT_NO_MEMORY>, nullptr, nullptr};
// The only one of the three with a release function.
static constexpr dfti_bkd takes = {note<'t', DFT_OK>, note_release, nullptr};

// A descriptor that ends with its test.
struct descriptor {
  dfti_node *node = nullptr;
  // Uses EXPECT because the ASSERT macros return from the function they stand in, which a
  // constructor doesn't allow.
  descriptor(int32_t precision, int32_t domain, std::vector<int64_t> lengths) {
    EXPECT_EQ(zelk_dft_avx2_dfti_create_node(&node, precision, domain, lengths.size(), lengths.data(), nullptr), 0);
  }
  ~descriptor() { node->destroy(node); }
  dfti_node *operator->() { return node; }
  // Lets a descriptor be passed straight to the methods, which take a plain node.
  operator dfti_node *() { return node; }
};

TEST(dims, sort_merge_and_concat) {
  // Out of order, with a unit dimension in between. The strides fit together up to the last one: 4
  // points at stride 1 are followed by stride 4, 3 points at 4 by stride 12, and 5 points at 12
  // would be followed by 60, not 61.
  dfti_dim entries[] = {{3, 4, 4, 0, 0}, {1, 9, 9, 0, 0}, {4, 1, 1, 0, 0}, {5, 12, 12, 0, 0}, {7, 61, 61, 0, 0}};
  dfti_dims array = {5, 5, entries}, copied = {}, both = {};
  dims_sort(&array);
  dims_remove_unit(&array);
  // Taken before the merge, so that it keeps the four separate dimensions.
  ASSERT_EQ(dims_copy(&copied, &array, dims_view::same, nullptr), 0);
  EXPECT_EQ(text(copied), "4 1 1 0 0 | 3 4 4 0 0 | 5 12 12 0 0 | 7 61 61 0 0 | ");
  // 4, 3 and 5 points become one dimension of 60 at stride 1. The 7 at stride 61 stay apart, as
  // they leave a gap.
  dims_merge(&array);
  EXPECT_EQ(text(array), "60 1 1 0 0 | 7 61 61 0 0 | ");
  ASSERT_EQ(dims_concat(&both, &array, &copied, nullptr), 0);
  EXPECT_EQ(text(both), text(array) + text(copied));
  // Nothing but unit dimensions: one of them, the first, must remain so that the array doesn't
  // become empty.
  dfti_dim ones[] = {{1, 5, 3, 7, 9}, {1, 6, 6, 0, 0}};
  dfti_dims units = {2, 2, ones};
  dims_remove_unit(&units);
  dfti_dim *const block = both.entries;
  // The view in place replaces output strides by input strides and the backward domain by the
  // forward one, so 5 3 7 9 becomes 5 5 7 7. The block of six entries from the concatenation is
  // large enough and is used again.
  ASSERT_EQ(dims_copy(&both, &units, dims_view::in_place, nullptr), 0);
  EXPECT_EQ(text(both), "1 5 5 7 7 | ");
  EXPECT_EQ(both.entries, block);
  // Only these two own blocks; `array` and `units` point at entries on the stack.
  dims_free(&both);
  dims_free(&copied);
}

TEST(descriptors, are_configured_and_copied) {
  const int64_t live = zelk_core_live_blocks();
  dfti_node *node = nullptr, *copied = nullptr;
  const int64_t lengths[] = {4, 5, 6};
  ASSERT_EQ(zelk_dft_avx2_dfti_create_srmd(&node, 3, lengths, nullptr), 0);
  // By default the dimensions lie tightly one after the other, the first one fastest: 1, then 4,
  // then 4 * 5 = 20.
  EXPECT_EQ(text(node->dims), "4 1 1 0 0 | 5 4 4 0 0 | 6 20 20 0 0 | ");
  EXPECT_EQ(text(node->batch), "1 0 0 0 0 | ");
  const dfti_node_methods &m = *node->methods;

  // The first number is the offset, the others are strides. That is why 7 and 8 don't show up in
  // the text of the dimensions but come back from the getters.
  int64_t in[] = {7, 1, 10, 100}, out[] = {8, 2, 20, 200}, got[4];
  EXPECT_EQ(m.set_input_strides(node, in), 0);
  EXPECT_EQ(m.set_output_strides(node, out), 0);
  EXPECT_EQ(m.set_fwd_domain_strides(node, in), 0);
  EXPECT_EQ(m.set_input_distance(node, 1000), 0);
  EXPECT_EQ(m.set_bwd_domain_distance(node, 3000), 0);
  // Refused values are followed by accepted ones, and the copy below must show the accepted ones.
  EXPECT_EQ(m.set_transforms(node, 0), DFT_INVALID);
  EXPECT_EQ(m.set_transforms(node, 9), 0);
  EXPECT_EQ(m.set_thread_limit(node, -1), DFT_INVALID);
  EXPECT_EQ(m.set_thread_limit(node, 3), 0);
  EXPECT_EQ(m.set_scale(node, 0.5, 5), 0);
  EXPECT_EQ(m.set_scale(node, 0.5, 6), DFT_INVALID);
  EXPECT_EQ(m.set_name(node, "name", 4, '.'), 0);
  char name[11] = "";
  // The name is padded to ten characters, which with the closing zero just fill the array,
  // although the call says 99.
  EXPECT_EQ(m.get_name(node, name, 99), 0);
  EXPECT_STREQ(name, "name......");

  ASSERT_EQ(m.copy(node, &copied), 0);
  // In each dimension the last number stays 0, since strides of the backward domain were never
  // set. The batch below likewise shows zeros for the two distances that weren't given.
  EXPECT_EQ(text(copied->dims), "4 1 2 1 0 | 5 10 20 10 0 | 6 100 200 100 0 | ");
  EXPECT_EQ(text(copied->batch), "9 1000 0 0 3000 | ");
  // The copy shares the list of backends by address.
  EXPECT_EQ(copied->bkdlist, node->bkdlist);
  EXPECT_EQ(m.get_output_strides(copied, got), 0);
  EXPECT_EQ(std::vector(got, got + 4), std::vector(out, out + 4));
  EXPECT_EQ(m.get_fwd_domain_strides(copied, got), 0);
  EXPECT_EQ(std::vector(got, got + 4), std::vector(in, in + 4));
  EXPECT_EQ(m.get_thread_limit(copied, got), 0);
  EXPECT_EQ(got[0], 3);
  double scale;
  EXPECT_EQ(m.get_scale(copied, &scale, 5), 0);
  EXPECT_EQ(scale, 0.5);
  copied->destroy(copied);
  node->destroy(node);
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

TEST(descriptors, ask_their_backends_in_order) {
  static const struct {
    // The lists end with a null. A backend that declines or fails passes the question on, and the
    // first to accept ends the search: in the second case the fourth one isn't asked. An empty
    // list commits without a backend.
    std::vector<const dfti_bkd *> list;
    int32_t status;
    const char *asked;
  } cases[] = {
      {{nullptr}, DFT_OK, ""},
      {{&declines, &fails, &takes, &declines, nullptr}, DFT_OK, "dft"},
      {{&declines, &fails, nullptr}, DFT_NO_MEMORY, "df"},
      {{&fails, &declines, nullptr}, DFT_NO_MEMORY, "fd"},
  };
  for (const auto &c : cases) {
    descriptor d(DFT_DOUBLE, DFT_COMPLEX, {12});
    d->bkdlist = c.list.data();
    asked = "";
    EXPECT_EQ(d->methods->prepare_commit(d), c.status);
    EXPECT_EQ(asked, c.asked);
    // Only a new scale releases what was committed, and a NaN is never the same.
    asked = "";
    for (double scale : {1.0, 2.0, 2.0}) d->methods->set_scale(d, scale, 4);
    // Of the three scales only the first 2.0 is a change, so there is one '-', and only where
    // `takes` had committed.
    EXPECT_EQ(asked, c.status || !*c.asked ? "" : "-");
  }
  // One point more than 2^25, a length at which a refusal by the backends gets a status of its
  // own.
  descriptor d(DFT_SINGLE, DFT_COMPLEX, {(1 << 25) + 1});
  const dfti_bkd *list[] = {&takes, nullptr}, *none[] = {&declines, nullptr};
  d->bkdlist = list;
  EXPECT_EQ(d->methods->prepare_commit(d), 0);
  asked = "";
  d->bkdlist = none;
  const int64_t strides[] = {0, 2};
  d->methods->set_input_strides(d, strides);
  d->placement = DFT_OUT_OF_PLACE;
  // Only the input has stride 2 so far. The same refusal becomes `DFT_TOO_LONG` once the output
  // has it too.
  EXPECT_EQ(d->methods->prepare_commit(d), DFT_INVALID);
  d->methods->set_output_strides(d, strides);
  EXPECT_EQ(d->methods->prepare_commit(d), DFT_TOO_LONG);
  // What `takes` had committed is released before `declines` is asked, and each of the two later
  // commits asks it once.
  EXPECT_EQ(asked, "-dd");
}

TEST(descriptors, make_and_check_their_internal_view) {
  // `takes` accepts whatever it is asked, so a status other than zero comes from making the view
  // and not from a backend.
  const dfti_bkd *list[] = {&takes, nullptr};
  auto status = [&](int32_t domain, int32_t placement, std::vector<int64_t> lengths, std::vector<int64_t> in,
                    std::vector<int64_t> out, dfti_dim batch, std::string view = "") {
    descriptor d(DFT_DOUBLE, domain, lengths);
    d->placement = placement;
    d->bkdlist = list;
    d->methods->set_input_strides(d, in.data());
    d->methods->set_output_strides(d, out.data());
    d->batch.entries[0] = batch;
    const int32_t result = d->methods->prepare_commit(d);
    const std::string got = text(d->idims) + "/ " + text(d->ibatch);
    // Without an expected view the empty string is compared with itself, which leaves only the
    // status to check.
    EXPECT_EQ(view.empty() ? view : got, view);
    return result;
  };
  const auto in = DFT_IN_PLACE, out = DFT_OUT_OF_PLACE;
  // Complex dimensions go by stride, and in place the output's strides are the input's.
  EXPECT_EQ(status(DFT_COMPLEX, in, {3, 1, 4}, {0, 4, 9, 1}, {0, 0, 0, 0}, {2, 12, 0, 0, 0},
                   "4 1 1 0 0 | 3 4 4 0 0 | / 2 12 12 0 0 | "),
            0);
  // The 4 points would all be written to one place, as the output's second stride is 0.
  EXPECT_EQ(status(DFT_COMPLEX, out, {3, 4}, {0, 1, 3}, {0, 1, 0}, {1, 0, 0, 0, 0}), DFT_INVALID);
  // Two transforms at input distance 0 would lie on each other. The output's distance of 3 doesn't
  // help in place.
  EXPECT_EQ(status(DFT_COMPLEX, in, {3}, {0, 1}, {0, 1}, {2, 0, 3, 0, 0}), DFT_INVALID);
  // A descriptor without dimensions can be created but not committed.
  EXPECT_EQ(status(DFT_COMPLEX, in, {}, {0}, {0}, {1, 0, 0, 0, 0}), DFT_INVALID);
  // Spectra over their real data: one side has twice the other's strides.
  EXPECT_EQ(
      status(DFT_REAL, in, {4, 3}, {2, 1, 6}, {1, 1, 3}, {2, 18, 9, 0, 0}, "4 1 1 0 0 | 3 6 3 0 0 | / 2 18 9 0 0 | "),
      0);
  // The same layout seen from the backward side: spectra at stride 3 and offset 1 go in, signals
  // at 6 and 2 come out.
  EXPECT_EQ(status(DFT_REAL, in, {4, 3}, {1, 1, 3}, {2, 1, 6}, {1, 0, 0, 0, 0}), 0);
  // Equal strides on both sides fit neither direction in place, since a pair takes the room of two
  // numbers. Out of place they are fine, as the last case shows.
  EXPECT_EQ(status(DFT_REAL, in, {4, 3}, {0, 1, 3}, {0, 1, 3}, {1, 0, 0, 0, 0}), DFT_INVALID);
  // The rows are right, 6 against 3, but the distances are equal where one should be twice the
  // other.
  EXPECT_EQ(status(DFT_REAL, in, {4, 3}, {0, 1, 6}, {0, 1, 3}, {2, 18, 18, 0, 0}), DFT_INVALID);
  EXPECT_EQ(status(DFT_REAL, out, {4, 3}, {0, 1, 3}, {0, 1, 3}, {1, 0, 0, 0, 0}), 0);
}

// Real data whose rows lie as one direction needs them: the other one would write them over each other.
TEST(descriptors, refuse_directions_that_their_layout_has_no_room_for) {
  const auto in = DFT_IN_PLACE, out = DFT_OUT_OF_PLACE;
  const struct {
    std::vector<int64_t> lengths;
    int32_t placement;
    // Rows of 8 points in place, 10 numbers apart on input and 5 on output: forward writes 5 pairs
    // every 5 pairs, which just fits, while backward would write 8 numbers every 5.
    int64_t input_stride, output_stride; // of rows, and of all behind them
    int64_t transforms;
    int32_t forward, backward;
  } cases[] = {
      {{8, 8}, in, 10, 5, 1, DFT_OK, DFT_INVALID},
      {{8, 8}, in, 5, 10, 1, DFT_INVALID, DFT_OK},
      {{8, 8}, out, 8, 5, 1, DFT_OK, DFT_INVALID},
      {{8, 8}, out, 5, 8, 1, DFT_OK, DFT_OK}, // rows that are only read may overlap
      {{9, 4, 3}, in, -10, -5, 1, DFT_OK, DFT_INVALID},
      {{8}, in, 10, 5, 3, DFT_OK, DFT_INVALID},
      {{8}, in, 5, 10, 3, DFT_INVALID, DFT_OK},
      {{8}, out, 8, 5, 3, DFT_OK, DFT_INVALID},
      {{8}, in, 10, 5, 1, DFT_OK, DFT_OK}, // no other row
      {{8, 1}, in, 10, 5, 1, DFT_OK, DFT_OK},
      {{1}, out, 1, 1, 5, DFT_OK, DFT_OK},
      {{99, 3}, in, 400, 200, 2, DFT_OK, DFT_OK}, // apart, with room for both
  };
  for (const auto &c : cases) {
    dfti_node *node = nullptr;
    const int32_t rank = int32_t(c.lengths.size());
    ASSERT_EQ(rank == 1 ? zelk_dft_avx2_dfti_create_dr1d(&node, c.lengths[0], nullptr)
                        : zelk_dft_avx2_dfti_create_drmd(&node, rank, c.lengths.data(), nullptr),
              0);
    node->placement = c.placement;
    // Counts the rows placed so far, so that each further dimension steps over all rows of those
    // before it. For lengths 9, 4, 3 and stride -10 the steps are -10, -40 and -120 for the batch.
    int64_t rows = 1;
    const auto set = [&](dfti_dim &dim) {
      dim.input_stride = rows * c.input_stride;
      dim.output_stride = rows * c.output_stride;
      rows *= dim.length;
    };
    for (int32_t i = 1; i < rank; ++i) set(node->dims.entries[i]);
    node->batch.entries[0].length = c.transforms;
    set(node->batch.entries[0]);
    // Commit succeeds in each case, as it doesn't know which direction will be asked for. The
    // refusal comes from the compute functions.
    EXPECT_EQ(node->methods->prepare_commit(node), 0) << &c - cases;
    // The transforms start in the middle because negative strides lead to places before the start.
    std::vector<double> x(20000), y(20000);
    double *const second = c.placement == in ? nullptr : &y[10000];
    EXPECT_EQ(node->compute_forward(node, &x[10000], second, nullptr, nullptr, nullptr), c.forward) << &c - cases;
    EXPECT_EQ(node->compute_backward(node, &x[10000], second, nullptr, nullptr, nullptr), c.backward) << &c - cases;
    node->destroy(node);
  }
}

// Strides by domain may only say what those of input and output say, in the order of one direction or of the other.
TEST(descriptors, refuse_layouts_by_domain) {
  struct side {
    int64_t strides[3], distance;
  };
  // Each holds offset, two strides and distance. A spectrum of 8 points has 5 pairs, so `spectrum`
  // and `reals` describe the same memory, the one in pairs and the other in single numbers.
  const side rows = {{0, 1, 8}, 64}, reals = {{0, 1, 10}, 80}, spectrum = {{0, 1, 5}, 40};
  const side wide_reals = {{0, 1, 20}, 160}, wide_spectrum = {{0, 1, 10}, 80};
  const struct {
    int32_t domain, storage, placement;
    side input, output, forward, backward;
    int32_t status;
  } cases[] = {
      {DFT_COMPLEX, DFT_PAIRS, DFT_IN_PLACE, rows, rows, rows, rows, DFT_OK},
      {DFT_COMPLEX, DFT_PAIRS, DFT_IN_PLACE, rows, rows, {{0, 1, 10}, 64}, {{0, 1, 10}, 64}, DFT_UNSUPPORTED},
      {DFT_COMPLEX, DFT_PAIRS, DFT_IN_PLACE, rows, rows, {{3, 1, 8}, 64}, {{3, 1, 8}, 64}, DFT_UNSUPPORTED},
      {DFT_COMPLEX, DFT_PAIRS, DFT_IN_PLACE, rows, rows, {{0, 1, 8}, 80}, {{0, 1, 8}, 80}, DFT_UNSUPPORTED},
      {DFT_COMPLEX, DFT_SPLIT, DFT_OUT_OF_PLACE, rows, reals, rows, reals, DFT_OK},
      {DFT_REAL, DFT_PAIRS, DFT_IN_PLACE, reals, spectrum, reals, spectrum, DFT_OK},
      {DFT_REAL, DFT_PAIRS, DFT_IN_PLACE, spectrum, reals, reals, spectrum, DFT_OK},
      {DFT_REAL, DFT_PAIRS, DFT_IN_PLACE, wide_reals, wide_spectrum, reals, spectrum, DFT_UNSUPPORTED},
      {DFT_REAL, DFT_PAIRS, DFT_OUT_OF_PLACE, spectrum, rows, rows, spectrum, DFT_OK},
      {DFT_REAL, DFT_PACKED, DFT_IN_PLACE, rows, reals, rows, rows, DFT_OK}, // the output has no strides of its own
  };
  for (const auto &c : cases) {
    const int64_t lengths[] = {8, 8};
    dfti_node *node = nullptr;
    // Real and complex creation have the same signature, so one pointer serves both.
    const auto create = c.domain == DFT_REAL ? zelk_dft_avx2_dfti_create_drmd : zelk_dft_avx2_dfti_create_dcmd;
    ASSERT_EQ(create(&node, 2, lengths, nullptr), 0);
    const dfti_node_methods &m = *node->methods;
    node->placement = c.placement;
    (c.domain == DFT_REAL ? node->conj_even_storage : node->complex_storage) = c.storage;
    // Only packed storage needs this; without a format it would be refused for another reason than
    // the one tested.
    node->packed_format = DFT_PERM;
    // With two transforms the distances matter as well as the strides.
    m.set_transforms(node, 2);
    m.set_input_strides(node, c.input.strides);
    m.set_output_strides(node, c.output.strides);
    m.set_fwd_domain_strides(node, c.forward.strides);
    m.set_bwd_domain_strides(node, c.backward.strides);
    m.set_input_distance(node, c.input.distance);
    m.set_output_distance(node, c.output.distance);
    m.set_fwd_domain_distance(node, c.forward.distance);
    m.set_bwd_domain_distance(node, c.backward.distance);
    EXPECT_EQ(m.prepare_commit(node), c.status) << &c - cases;
    node->destroy(node);
  }
}

TEST(descriptors, survive_every_failing_allocation) {
  const int64_t live = zelk_core_live_blocks(), lengths[] = {4, 5};
  dfti_node *node = nullptr;
  int failures = 0;
  for (;; ++failures) {
    // Refuses a later allocation in each round until creation gets through. After each failure the
    // node must still be null and the blocks already taken must be back.
    zelk_core_fail_allocation(failures);
    const int32_t status = zelk_dft_avx2_dfti_create_dcmd(&node, 2, lengths, nullptr);
    zelk_core_fail_allocation(-1);
    if (!status) break;
    EXPECT_EQ(status, DFT_NO_MEMORY);
    EXPECT_EQ(node, nullptr);
    EXPECT_EQ(zelk_core_live_blocks(), live);
  }
  // Rounds 0 to 4 failed, so creation makes five allocations. A change in their number has to be
  // followed here.
  EXPECT_EQ(failures, 5);
  // The copy is made to fail halfway, with some of its blocks already taken. The original must
  // stay fit to be destroyed.
  zelk_core_fail_allocation(2);
  dfti_node *copied = nullptr;
  EXPECT_EQ(node->methods->copy(node, &copied), DFT_NO_MEMORY);
  EXPECT_EQ(copied, nullptr);
  zelk_core_fail_allocation(-1);
  node->destroy(node);
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

// What a measured creation counts is what creation in an arena takes, which asks the heap for nothing.
TEST(descriptors, lie_in_an_arena_that_was_measured) {
  const int64_t live = zelk_core_live_blocks(), lengths[] = {4, 5, 6};
  dfti_node *node = nullptr;
  ASSERT_EQ(zelk_dft_avx2_dfti_create_dcmd(&node, 3, lengths, nullptr), 0);
  dfti_bump_state count = {nullptr, 0};
  dfti_mem_arena measure = {&count, nullptr, nullptr, 1};
  // A node is already in place when creation is measured, and measuring must keep it instead of
  // making another.
  dfti_node *const there = node;
  ASSERT_EQ(zelk_dft_avx2_dfti_create_dcmd(&node, 3, lengths, &measure), 0);
  EXPECT_EQ(node, there);
  const int64_t more[] = {1, 2, 3, 4};
  EXPECT_EQ(zelk_dft_avx2_dfti_create_dcmd(&node, 4, more, &measure), DFT_NO_MEMORY); // no room in what is there
  // The cursor counts up from null, so it has to go back there; otherwise the earlier calls would
  // be included in the sum.
  count.cursor = nullptr;
  ASSERT_EQ(zelk_dft_avx2_dfti_create_dcmd(&node, 3, lengths, &measure), 0);
  const size_t bytes = reinterpret_cast<uintptr_t>(count.cursor);
  // Measuring made no node of its own, so this is still the one from the heap.
  node->destroy(node);

  std::vector<char> memory(bytes + 64);
  // Moves up to the next multiple of 64, as the measurement also began at an aligned address,
  // zero. A remainder of 16 adds 48; a remainder of 0 adds nothing, thanks to the outer modulo.
  // The 64 extra bytes above make room for this.
  char *const start = memory.data() + (64 - reinterpret_cast<uintptr_t>(memory.data()) % 64) % 64;
  dfti_bump_state state = {start, 1};
  dfti_mem_arena arena = {&state, nullptr, nullptr, 0};
  // Counted before creation and compared after `destroy`, so that neither may go to the heap.
  const int64_t allocations = zelk_core_allocations();
  ASSERT_EQ(zelk_dft_avx2_dfti_create_dcmd(&node, 3, lengths, &arena), 0);
  EXPECT_EQ(reinterpret_cast<char *>(node), start);
  // The measured size is exact, not just an upper bound.
  EXPECT_EQ(state.cursor, start + bytes);
  EXPECT_EQ(text(node->idims), "4 1 1 0 0 | 5 4 4 0 0 | 6 20 20 0 0 | ");
  node->destroy(node);
  EXPECT_EQ(zelk_core_allocations(), allocations);
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

TEST(descriptors, report_themselves_in_a_line) {
  using change = std::function<void(dfti_node *)>;
  // Captures by value, because the change is called after the arguments of `strides` are gone.
  auto strides = [](std::vector<int64_t> in, std::vector<int64_t> out, dfti_dim batch) {
    return [=](dfti_node *node) {
      node->methods->set_input_strides(node, in.data());
      node->methods->set_output_strides(node, out.data());
      node->batch.entries[0] = batch;
    };
  };
  const struct {
    int32_t precision, domain, placement;
    std::vector<int64_t> lengths;
    change set;
    // Only the beginning of the line. Lengths appear in reverse, 8 and 16 as 16x8, and a tight
    // layout isn't spelled out: three transforms 128 apart print as *3, but 200 on input prints
    // both distances.
    const char *line;
  } cases[] = {
      {DFT_DOUBLE, DFT_COMPLEX, DFT_IN_PLACE, {1024}, [](dfti_node *) {}, "FFT(dci1024,tLim=0"},
      {DFT_SINGLE,
       DFT_COMPLEX,
       DFT_IN_PLACE,
       {8, 16},
       strides({0, 1, 8}, {0, 1, 8}, {3, 128, 128, 0, 0}),
       "FFT(sci16x8*3,"},
      {DFT_SINGLE,
       DFT_COMPLEX,
       DFT_IN_PLACE,
       {8, 16},
       strides({0, 1, 8}, {0, 1, 8}, {3, 200, 128, 0, 0}),
       "FFT(sci16x8*3:200:128,"},
      {DFT_DOUBLE, DFT_COMPLEX, DFT_IN_PLACE, {64}, strides({0, 5}, {0, 1}, {5, 1, 9, 0, 0}), "FFT(dci64v5,"},
      {DFT_DOUBLE,
       DFT_COMPLEX,
       DFT_OUT_OF_PLACE,
       {8, 16},
       strides({0, 1, 9}, {0, 1, 8}, {1, 0, 0, 0, 0}),
       "FFT(dco16:9:8x8:1:1,"},
      {DFT_DOUBLE, DFT_REAL, DFT_OUT_OF_PLACE, {10}, strides({0, 1}, {0, 1}, {4, 10, 6, 0, 0}), "FFT(dro10*4,"},
      {DFT_DOUBLE,
       DFT_REAL,
       DFT_IN_PLACE,
       {10, 3},
       strides({0, 1, 6}, {0, 1, 12}, {2, 18, 40, 0, 0}),
       "FFT(dri3x10*2:18:40,"},
      {DFT_DOUBLE,
       DFT_REAL,
       DFT_OUT_OF_PLACE,
       {10},
       [](dfti_node *node) {
         // Settings that differ from their defaults appear in the line; the first case shows that
         // unchanged scales don't.
         node->forward_scale = 0.5;
         node->backward_scale = NAN;
         node->conj_even_storage = DFT_PACKED;
         node->workspace = DFT_WORKSPACE_AVOIDED;
         node->options = DFT_INPUT_MAY_CHANGE;
       },
       "FFT(dro10,fScale=0.5,bScale=nan,pack=perm,wSpace=avoid,destruct=allow,tLim=0,desc:0x"},
  };
  // This switch holds for the whole process, so the test turns it off again at the end.
  zelk_core_set_verbose(1);
  for (const auto &c : cases) {
    descriptor d(c.precision, c.domain, c.lengths);
    d->placement = c.placement;
    c.set(d);
    zelk_dft_avx2_dfti_verbose(d);
    // Cuts the line to the expected length, since what follows, such as the descriptor's address,
    // changes from run to run.
    EXPECT_EQ(std::string(zelk_core_last_verbose_line()).substr(0, std::strlen(c.line)), c.line);
  }
  // A line that is too long is cut.
  descriptor d(DFT_DOUBLE, DFT_COMPLEX, std::vector<int64_t>(300, 1));
  zelk_dft_avx2_dfti_verbose(d);
  // 300 lengths with an x between them would take 599 characters by themselves.
  EXPECT_EQ(std::strlen(zelk_core_last_verbose_line()), 511u);
  zelk_core_set_verbose(0);

  char version[3] = {'x', 'x', 'x'};
  EXPECT_EQ(zelk_dft_avx2_dfti_get_version_string(version, 2), 0);
  // With room for two characters just these are written, without a closing zero, and the third
  // stays as it was.
  EXPECT_EQ(std::string(version, 3), "zex");
}

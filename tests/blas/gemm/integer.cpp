// Products of 16-bit and 8-bit integers: whole calls against plain loops, with both families of kernels.
#include "blas/gemm/integer/integer.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <map>

#include "blas/gemm/integer/kernel.h"
#include "blas/gemm/integer/pack.h"
#include "core/zelk_core_settings.h"
#include "tests/blas/gemm/gemm_tests.h"
#include "zelk_avx2/gemm_low.h"

namespace zelk::test {

// Keeps bits 20 and up of a 64-bit draw and cuts them to T, so negative numbers and extremes turn
// up as readily as small ones. Operands with different seeds get different numbers.
template <class T> static std::vector<T> any_integers(size_t n, uint64_t seed) {
  random_source random(seed);
  std::vector<T> all(n);
  for (T &x : all) x = static_cast<T>(random.next() >> 20);
  return all;
}

static bool has_vnni() { return zelk_serv_cpuhasavxvnni() != 0; }

// The plain kernels everywhere, and those for AVX-VNNI where the processor has it.
template <class Body> static void with_each_kernel(const Body &body) {
  // A setting of 0 hides AVX-VNNI and -1 lifts that again. It has to be lifted before has_vnni is
  // asked, and it also leaves the processor's own answer in force for the tests that follow. The
  // body is told by its argument which family is at work.
  zelk_core_set_processor(ZELK_CORE_CPU_HAS_AVXVNNI, 0);
  body(false);
  zelk_core_set_processor(ZELK_CORE_CPU_HAS_AVXVNNI, -1);
  if (has_vnni()) body(true);
}

// ---- the model ----

static int32_t nearest(double x) {
  // A NaN needs its own answer because converting it to an integer is undefined in C++. INT_MIN is
  // what the x86 conversion instructions give for it.
  if (std::isnan(x)) return INT_MIN;
  // Halves go away from zero: 2.5 becomes 3.0 and then 3, -2.5 becomes -3.0 and then -3. The
  // limits are applied while the number is still a double, which holds 2^31 - 1 exactly, since a
  // cast from outside the range would be undefined.
  return int32_t(x >= 0 ? std::min(x + 0.5, 0x1p31 - 1) : std::max(x - 0.5, -0x1p31));
}

namespace {

// One call with its operands, and the model that predicts its outcome. The model reads the
// starting values from c itself, so expected() must be called before run() overwrites them. The
// scalars, offsets and even k may be changed between construction and those two calls.
template <class Type> struct integer_call {
  using A = typename Type::a;
  using B = typename Type::b;
  using O = typename Type::offset;

  // The order of the declarations matters: the letters are initialised first because a_plain() and
  // b_plain() read them for the leading dimensions, and those in turn give the sizes of the
  // buffers below.
  char transa, transb, offsetc; // 0: no letter
  int64_t m, n, k, lda, ldb, ldc;
  guarded<A> a;
  guarded<B> b;
  guarded<int32_t> c, co;
  O ao = -3, bo = 5;
  float alpha = 1, beta = 0;

  // The last column ends with its last row, without the padding: 15 rows and 2 columns with ld 18
  // take 33 elements, not 36. With no columns the formula would give rows - ld, hence the separate
  // 0.
  static size_t size(int64_t ld, int64_t rows, int64_t cols) { return cols ? ld * (cols - 1) + rows : 0; }
  // Clearing bit 0x20 folds lower case into upper case. A missing letter counts as N, and a letter
  // other than N, such as the X in the tests, means transposed.
  bool a_plain() const { return !transa || (transa & ~0x20) == 'N'; }
  bool b_plain() const { return !transb || (transb & ~0x20) == 'N'; }

  // A '-' in the string stands for a null pointer in the call. The leading dimensions exceed the
  // least possible ones by 3, 1 and 2, so a kernel that confuses an extent with a leading
  // dimension reads or writes the wrong places.
  integer_call(const char *letters, int64_t m, int64_t n, int64_t k)
      : transa(letters[0] == '-' ? 0 : letters[0]), transb(letters[1] == '-' ? 0 : letters[1]),
        offsetc(letters[2] == '-' ? 0 : letters[2]), m(m), n(n), k(k), lda((a_plain() ? m : k) + 3),
        ldb((b_plain() ? k : n) + 1), ldc(m + 2), a(any_integers<A>(a_plain() ? size(lda, m, k) : size(lda, k, m), 1)),
        b(any_integers<B>(b_plain() ? size(ldb, k, n) : size(ldb, n, k), 2)),
        c(any_integers<int32_t>(size(ldc, m, n), 3), 1), co(any_integers<int32_t>(offsets(), 4), 3) {}

  // The length of co: one offset for the whole of C, one for each column with R, one for each row
  // with C, and none without a letter.
  int64_t offsets() const { return offsetc == 'F' ? 1 : offsetc == 'R' ? n : offsetc == 'C' ? m : 0; }
  int32_t element_of_a(int64_t i, int64_t l) const { return a[a_plain() ? i + l * lda : l + i * lda]; }
  int32_t element_of_b(int64_t l, int64_t j) const { return b[b_plain() ? l + j * ldb : j + l * ldb]; }
  // With R the column chooses the offset and with C the row does; F takes the single one. Without
  // offsets co is empty and must not be read.
  int32_t offset(int64_t i, int64_t j) const {
    return offsets() ? load<int32_t>(co.data() + (offsetc == 'R' ? j : offsetc == 'C' ? i : 0)) : 0;
  }

  void run() {
    // The choice is made at compile time because the two entries take pointers to different
    // element types.
    const auto entry = [] {
      if constexpr (std::is_same_v<Type, s16s16s32>)
        return zelk_blas_avx2_xgemm_s16s16s32;
      else
        return zelk_blas_avx2_xgemm_s8u8s32;
    }();
    // The parameter is a reference so that the address returned is that of the member. With a
    // parameter by value the pointer would dangle before the entry reads it.
    const auto letter = [](const char &x) { return x ? &x : nullptr; };
    entry(letter(transa), letter(transb), letter(offsetc), &m, &n, &k, &alpha, a, &lda, &ao, b, &ldb, &bo, &beta, c,
          &ldc, co);
  }

  // Products of pairs that are clamped begin anew with each block of the depth.
  int64_t depth_block() const { return k <= 256 ? 256 : k < 768 ? (k + 1) / 2 : 384; }

  // Sums (a + ao) * (b + bo) over the depth, multiplied out into a * b + ao * b + bo * a + ao *
  // bo. Only the a * b part goes through the clamp, which is why the offsets are added apart. The
  // arithmetic is unsigned, so it wraps modulo 2^32 without undefined behaviour.
  std::vector<int32_t> expected(bool clamps, int64_t block) const {
    std::vector<int32_t> result = c.values();
    std::vector<int32_t> row(k);
    for (int64_t i = 0; i < m; ++i) {
      uint32_t sum_of_a = 0;
      for (int64_t l = 0; l < k; ++l) sum_of_a += row[l] = element_of_a(i, l);
      for (int64_t j = 0; j < n; ++j) {
        // The two terms that don't depend on single elements of B: k * ao * bo, and bo times the
        // sum of A's row, which is the same for all columns.
        uint32_t sum = uint32_t(k) * ao * bo + bo * sum_of_a;
        // The blocks matter only for clamping, through the pairs they form. With k = 257 the block
        // is 129: element 128 stands alone and 129 pairs with 130, whereas one undivided block
        // would pair 128 with 129.
        for (int64_t p = 0; p < k; p += block) {
          const int64_t end = std::min(p + block, k);
          for (int64_t l = p; l < end; l += 2) {
            const int32_t x = element_of_b(l, j), y = l + 1 < end ? element_of_b(l + 1, j) : 0;
            // Two products of -32768 * -32768 add up to 2^31, one more than an int32_t holds,
            // hence 64 bits. As an example of clamping, two byte products of -128 * 255 give
            // -65280, which becomes -32768.
            const int64_t pair = int64_t(row[l]) * x + (l + 1 < end ? int64_t(row[l + 1]) * y : 0);
            sum += uint32_t(clamps ? std::clamp<int64_t>(pair, -32768, 32767) : pair) + uint32_t(ao) * uint32_t(x + y);
          }
        }
        int32_t &to = result[i + j * ldc];
        const uint32_t old = to;
        const int32_t product = sum;
        // The operands don't count here, and C is scaled in single precision, so large values lose
        // their low bits unless beta is 1. In the other branches, alpha 1 with beta 0 or 1 and
        // alpha -1 with beta 0 wrap; the rest goes through double and saturates. Even there the
        // product has already wrapped to 32 bits.
        if (k == 0 || alpha == 0)
          to = beta == 1 ? to : nearest(beta * float(to));
        else if (alpha == 1 && (beta == 0 || beta == 1))
          to = beta == 0 ? sum : old + sum;
        else if (alpha == -1 && beta == 0)
          to = -sum;
        else
          to = nearest(beta == 0 ? double(alpha) * product : std::fma(double(beta), to, double(alpha) * product));
        // The offset comes after rounding and saturation and wraps: a result held at INT_MAX with
        // an offset of 1 ends as INT_MIN.
        to = uint32_t(to) + uint32_t(offset(i, j));
      }
    }
    return result;
  }
};

} // namespace

template <class Type> class integer_products : public testing::Test {};
using integer_types = testing::Types<s16s16s32, s8u8s32>;
TYPED_TEST_SUITE(integer_products, integer_types);

// Around the strips of all kernels, the blocks of every extent and the work area; every road that alpha and beta take.
TYPED_TEST(integer_products, sizes_letters_and_offsets) {
  const int64_t sizes[][3] = {{1, 1, 1},   {15, 3, 2},    {16, 4, 3},    {17, 5, 4},   {23, 7, 5},
                              {24, 4, 0},  {25, 6, 257},  {47, 5, 258},  {48, 8, 766}, {49, 3, 769},
                              {50, 25, 9}, {31, 193, 50}, {33, 385, 48}, {961, 2, 3},  {10000, 3, 2}};
  // The seven pairs rotate against eight strings of letters. As 7 and 8 share no factor, 56 turns
  // bring every string together with every pair, and the 15 sizes make 120 turns.
  const std::pair<float, float> scalars[] = {{1, 0}, {1, 1}, {-1, 0}, {0.5, 0.5}, {2e-4f, -1}, {0, 0.5}, {1, -2}};
  with_each_kernel([&](bool vnni) {
    // Counting starts anew for each family of kernels, so both see the same calls.
    int turn = 0;
    for (const auto &[m, n, k] : sizes) {
      for (const char *letters : {"NNF", "TNR", "NTC", "cC-", "--F", "tnX", "XnC", "NXR"}) {
        integer_call<TypeParam> x(letters, m, n, k);
        std::tie(x.alpha, x.beta) = scalars[turn++ % std::size(scalars)];
        if (turn % 3 == 0) x.ao = 0;
        if (turn % 5 == 0) x.bo = 0;
        // Only byte products without AVX-VNNI clamp their pairs; the 16-bit ones and those with
        // AVX-VNNI wrap. The size of the offset tells the two types apart.
        const bool clamps = sizeof(x.ao) == 1 && !vnni;
        const std::vector<int32_t> want = x.expected(clamps, x.depth_block());
        const int64_t live = zelk_core_live_blocks();
        x.run();
        EXPECT_TRUE(same_bits(x.c.values(), want)) << letters << " " << m << " " << n << " " << k << " vnni " << vnni
                                                   << " alpha " << x.alpha << " beta " << x.beta;
        EXPECT_EQ(zelk_core_live_blocks(), live);
      }
    }
  });
}

// One element: where it wraps, and where it is saturated.
TEST(integer_products, limits) {
  struct limit {
    int16_t a, b;
    int64_t k;
    float alpha, beta;
    int32_t c, co, want;
  };
  const int32_t most = INT_MAX, least = INT_MIN;
  // The first rows wrap: four products of 2^30 make 2^32, hence 0, and two make 2^31, hence
  // INT_MIN, which is its own negative. Then 2.5 and -2.5 round away from zero, and 2^24 + 1 loses
  // its last bit as a float before it is halved. A k of -3 acts like 0, leaving 5 + 1 = 6. A NaN
  // in alpha or beta gives INT_MIN before the offset.
  for (const limit &x : {limit{-32768, -32768, 4, 1, 0, 7, 0, 0},
                         {-32768, -32768, 2, 1, 0, 7, 0, least},
                         {-32768, -32768, 2, -1, 0, 7, 0, least},
                         {32767, 32767, 2, 2, 0, 7, 1, least}, // saturated first
                         {1, 5, 1, 0.5, 0.5, 0, 0, 3},
                         {-1, 5, 1, 0.5, 0.5, 0, 0, -3},
                         {1, 1, 1, 0, 0.5, (1 << 24) + 1, 0, 1 << 23},
                         {1, 1, 1, 0, 1, most, 1, least},
                         {1, 1, -3, 2, 1, 5, 1, 6},
                         {1, 1, 1, NAN, 0, 5, 1, least + 1},
                         {1, 1, 1, 1, NAN, 5, 0, least}}) {
    // The buffers are built for a depth of at least 0, since a negative one would spoil their
    // sizes; the true k is put in afterwards.
    integer_call<s16s16s32> call("NNF", 1, 1, std::max<int64_t>(x.k, 0));
    std::fill_n(call.a.data(), call.a.size(), x.a);
    std::fill_n(call.b.data(), call.b.size(), x.b);
    store(call.c.data(), x.c);
    store(call.co.data(), x.co);
    call.k = x.k;
    call.ao = call.bo = 0;
    call.alpha = x.alpha;
    call.beta = x.beta;
    call.run();
    EXPECT_EQ(call.c.values()[0], x.want) << x.a << " " << x.b << " " << x.k << " alpha " << x.alpha;
  }
}

// Nothing is clamped then, and the offset comes in before the rounding.
TYPED_TEST(integer_products, refused_memory) {
  // With 0 the first request for memory fails, with 1 a later one does. Both must end in the same
  // result and one warning, with whatever was granted given back.
  for (const int64_t granted : {0, 1}) {
    integer_call<TypeParam> x("TNR", 19, 6, 40);
    x.alpha = 0.5;
    x.beta = -0.25;
    std::vector<int32_t> want = x.c.values();
    for (int64_t j = 0; j < x.n; ++j) {
      for (int64_t i = 0; i < x.m; ++i) {
        double sum = 0;
        // Summed in double, 40 products of about 2^30 remain exact and aren't reduced modulo 2^32,
        // unlike in expected().
        for (int64_t l = 0; l < x.k; ++l) sum += double(x.element_of_a(i, l) + x.ao) * (x.element_of_b(l, j) + x.bo);
        int32_t &to = want[i + j * x.ldc];
        to = nearest(std::fma(-0.25, to, 0.5 * sum) + x.offset(i, j));
      }
    }
    const int64_t live = zelk_core_live_blocks(), warnings = zelk_core_warnings();
    zelk_core_fail_allocation(granted);
    x.run();
    // Lifted before the checks, so that the refusal can't reach allocations outside the call.
    zelk_core_fail_allocation(-1);
    EXPECT_TRUE(same_bits(x.c.values(), want));
    EXPECT_EQ(zelk_core_live_blocks(), live);
    EXPECT_EQ(zelk_core_warnings(), warnings + 1);
    EXPECT_STREQ(zelk_core_last_warning(), TypeParam::name);
  }
}

// ---- panels and kernels ----

// The panel's bytes: groups of 4, 2 and 1 bytes of each line of a strip.
template <class T, lie how, int unit> static void check_pack(int64_t depth, int64_t extent) {
  // Side by side, the lines of a strip are neighbours in memory and a step in depth is ld
  // elements; otherwise a line runs through memory and the next one is ld elements on.
  const bool beside = how == lie::side_by_side;
  const int64_t ld = (beside ? extent : depth) + 5;
  const guarded<T> from(any_integers<T>(ld * ((beside ? depth : extent) - 1) + (beside ? extent : depth), 7));
  guarded<T> to(depth * extent);
  guarded<int32_t> sums(extent);
  pack_integers<T, how, unit>(depth, extent, from, ld, to, sums);
  std::vector<T> want;
  std::vector<int32_t> want_sums;
  int64_t start = 0;
  for (const int width : strips(unit, extent)) {
    for (int64_t p = 0, size; p < depth; p += size) {
      const int64_t left = (depth - p) * sizeof(T);
      // The largest power of two, up to 4 bytes, that still fits. Seven bytes of depth are taken
      // as 4, 2 and 1; three 16-bit numbers as a group of two and a single one. While p is below
      // depth at least one element is left, so size is never 0 and the loop advances.
      size = std::bit_floor(uint64_t(std::min<int64_t>(left, 4))) / sizeof(T);
      for (int64_t i = start; i < start + width; ++i) {
        for (int64_t q = p; q < p + size; ++q) want.push_back(from[beside ? i + q * ld : q + i * ld]);
      }
    }
    for (int64_t i = start; i < start + width; ++i) {
      want_sums.push_back(0);
      for (int64_t q = 0; q < depth; ++q) want_sums.back() += from[beside ? i + q * ld : q + i * ld];
    }
    start += width;
  }
  EXPECT_TRUE(same_bits(to.values(), want)) << beside << " " << unit << " " << depth << " " << extent;
  EXPECT_TRUE(same_bits(sums.values(), want_sums)) << beside << " " << unit << " " << depth << " " << extent;
}

TEST(integer_products, packs) {
  for (const int64_t depth : {1, 2, 3, 4, 7, 32, 45, 78}) {
    for (const int64_t extent : {1, 2, 3, 7, 15, 16, 23, 24, 63}) {
      // The type and the width come in as tag arguments, because a lambda's template parameters
      // can't be given plainly in a call.
      const auto check = [=]<class T, int unit>(T, std::integral_constant<int, unit>) {
        check_pack<T, lie::side_by_side, unit>(depth, extent);
        check_pack<T, lie::a_column_apart, unit>(depth, extent);
      };
      check(int16_t{}, std::integral_constant<int, 16>{});
      check(int16_t{}, std::integral_constant<int, 24>{});
      check(int16_t{}, std::integral_constant<int, 4>{});
      check(int8_t{}, std::integral_constant<int, 16>{});
      check(int8_t{}, std::integral_constant<int, 24>{});
      check(uint8_t{}, std::integral_constant<int, 4>{});
    }
  }
}

namespace {
// What AVX-VNNI does for 16-bit numbers.
struct exact_dot {
  // Neighbouring 16-bit products are added to the 32-bit word they share. A single product is at
  // most 2^30 and fits an int; the sum is unsigned because it may wrap.
  template <class V> V operator()(V sum, V a, V b) const {
    auto words = reg<uint32_t, sizeof(V) / 4>(sum);
    const auto x = reg<int16_t, sizeof(V) / 2>(a), y = reg<int16_t, sizeof(V) / 2>(b);
    for (size_t i = 0; i < sizeof(V) / 2; ++i) words[i / 2] += uint32_t(x[i] * y[i]);
    return V(words);
  }
};
} // namespace

// The strips of 24 rows on every processor: only the instruction itself is another one.
TEST(integer_products, strips_for_vnni_without_it) {
  // These leave remainders everywhere: 63 is two strips of 24 and 15 rows, 7 is 4 and 3 columns,
  // and the odd depth of 9 ends in a single number without a partner.
  const int64_t m = 63, n = 7, k = 9;
  const auto a = any_integers<int16_t>(m * k, 1), b = any_integers<int16_t>(k * n, 2);
  const auto of_rows = any_integers<int32_t>(m, 3), of_cols = any_integers<int32_t>(n, 4);
  guarded<int16_t> packed_a(m * k), packed_b(k * n);
  guarded<int32_t> c(m * n);
  pack_integers<int16_t, lie::side_by_side, 24>(k, m, a.data(), m, packed_a, nullptr);
  pack_integers<int16_t, lie::a_column_apart, 4>(k, n, b.data(), k, packed_b, nullptr);
  // The depth is passed in bytes, hence k * 2. The sums for rows and columns are random numbers
  // here rather than those of packing, which shows that the kernel merely adds them.
  multiply_integers<exact_dot, 24>({m, n, c, m}, k * 2, reinterpret_cast<const char *>(packed_a.data()),
                                   reinterpret_cast<const char *>(packed_b.data()), of_rows.data(), of_cols.data(),
                                   false);
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < m; ++i) {
      uint32_t sum = uint32_t(of_rows[i]) + uint32_t(of_cols[j]);
      for (int64_t l = 0; l < k; ++l) sum += uint32_t(a[i + l * m] * b[l + j * k]);
      ASSERT_EQ(c[i + j * m], int32_t(sum)) << i << " " << j;
    }
  }
}

// ---- tables and buffers ----

TEST(integer_products, blocks) {
  struct block {
    int64_t m, n, k;
    int64_t m_block, n_block, k_block, k_block_of_bytes_with_vnni;
  };
  with_each_kernel([](bool vnni) {
    // The depth is halved, rounded up, once it passes 256: 257 gives 129. From 768 on it is 384,
    // except for bytes with AVX-VNNI, where 1000 gives 500 and 1536 gives 768. The m blocks are
    // whole strips of 16 rows, as 112 for 100.
    for (const block &x : {block{1, 1, 1, 16, 4, 128, 128},
                           {20000, 1000, 256, 9984, 384, 256, 256},
                           {100, 1000, 47, 112, 24, 128, 128},
                           {100, 100, 257, 112, 100, 129, 129},
                           {100, 100, 1000, 112, 100, 384, 500},
                           {100, 100, 1536, 112, 100, 384, 768}}) {
      zelk_gemm_blk_info blk;
      integer_init_blk_info(&blk);
      EXPECT_EQ(blk.check(&blk), 1);
      zelk_gemm_integer_matrix a = {}, b = {};
      a.matrix.rows = x.m;
      a.matrix.cols = b.matrix.rows = x.k;
      b.matrix.cols = x.n;
      zelk_gemm_integer_buffers buffers;
      for (const int elem_size : {1, 2}) {
        (elem_size == 1 ? s8u8s32::initialize_buffers : s16s16s32::initialize_buffers)(&a, &b, &blk, &buffers);
        // Strips have 24 rows here, so 100 rows give 120 instead of 112. The limit of 9984 suits
        // both widths, being 416 strips of 24 or 624 of 16.
        if (vnni)
          EXPECT_EQ(buffers.m_block, up_to(24, std::min<int64_t>(x.m, 9984)));
        else
          EXPECT_EQ(buffers.m_block, x.m_block);
        EXPECT_EQ(buffers.n_block, vnni ? std::min<int64_t>(x.n_block, 192) : x.n_block);
        EXPECT_EQ(buffers.k_block, vnni && elem_size == 1 ? x.k_block_of_bytes_with_vnni : x.k_block);
      }
    }
  });
  zelk_gemm_blk_info blk;
  const zelk_gemm_thread_mapping other = {5};
  // blk is uninitialised up to here, so the values compared next must come from this call,
  // although it returns 0.
  EXPECT_EQ(zelk_blas_avx2_gemm_s8u8s32_map_thread_to_kernel(&other, &blk), 0);
  EXPECT_EQ(std::tuple(blk.partition, blk.variant, blk.mr, blk.nr, blk.mr_padded), std::tuple(4, 16, 16, 6, 16));

  const int64_t one = 1, thousand = 1000;
  EXPECT_EQ(zelk_blas_avx2_gemm_s16s16s32_pack_get_size("A", &one, &one, &one), (2 * 1280 + 4) * 1280 + 6301440);
  EXPECT_EQ(zelk_blas_avx2_gemm_s8u8s32_pack_get_size("b", &one, &one, &one), (2560 + 4) * 2560 + 6300544);
  EXPECT_EQ(zelk_blas_avx2_gemm_s8u8s32_pack_get_size("C", &one, &one, &one), 0);
  EXPECT_EQ(zelk_blas_avx2_hgemm_pack_get_size("b", &one, &thousand, &thousand), 2560 * 1280 + 4198528);
  EXPECT_EQ(zelk_blas_avx2_gemm_e5m2e5m2f32_pack_get_size("A", &one, &one, &one), 2560 * 2560 + 4198528);
}

// A first operand that the caller has packed: all of its depth and its rows at once. Panels in a caller's buffer have
// room for their sums.
TYPED_TEST(integer_products, packed_operand) {
  with_each_kernel([](bool vnni) {
    for (const float alpha : {1.f, 0.5f}) {
      integer_call<TypeParam> x("NNC", 1111, 30, 301);
      x.alpha = alpha;
      // The packed panel holds the whole depth as one block, so pairs run through all 301
      // elements. The usual block of 151 would leave element 150 alone and shift the pairs behind
      // it.
      const std::vector<int32_t> want = x.expected(sizeof(x.ao) == 1 && !vnni, x.k);
      const int64_t live = zelk_core_live_blocks();

      zelk_gemm_integer_matrix a = {gemm_operand('N', x.m, x.k, x.a.data(), x.lda), &x.ao, nullptr, nullptr};
      zelk_gemm_integer_matrix b = {gemm_operand('N', x.k, x.n, x.b.data(), x.ldb), &x.bo, nullptr, nullptr};
      zelk_gemm_integer_matrix c = {gemm_operand('N', x.m, x.n, x.c.data(), x.ldc), x.co.data(), nullptr, nullptr};
      zelk_gemm_integer_problem problem = {};
      problem.alpha = x.alpha;
      problem.offset_code = zelk_gemm_offset_by_row;
      problem.type = zelk_gemm_integer;
      zelk_gemm_integer_kernel_info info;
      integer_init_blk_info(&info.blk);
      info.blk.variant = 4;
      info.blk.pack_api = 2;
      TypeParam::initialize_kernel_info(&problem, &a, &b, &c, &info.blk, &info);

      // The first set owns the panel of A and the second that of B; mode is 1 for the one and 2
      // for the other. Mode and n_block are set before allocate and must stay as they are
      // afterwards, because the bounds below are computed from them.
      zelk_gemm_integer_buffers kept[2]; // of A, then of B
      for (int i = 0; i < 2; ++i) {
        TypeParam::initialize_buffers(&a, &b, &info.blk, &kept[i]);
        kept[i].mode = i + 1;
        // Fewer than the 30 columns of the problem, so the driver has to go through B in more than
        // one block while it reuses the panel of A.
        kept[i].n_block = 24;
        EXPECT_EQ(kept[i].allocate(&kept[i]), 0);
        zelk_gemm_integer_matrix &panel = i ? kept[i].b_panel : kept[i].a_panel;
        const int64_t lines = i ? kept[i].n_block : kept[i].m_block;
        // The sums must begin behind the last packed element, and the next check has them end
        // within the allocation.
        EXPECT_GE(reinterpret_cast<char *>(panel.sums),
                  static_cast<char *>(panel.matrix.base) + lines * x.k * sizeof(x.ao));
        EXPECT_LE(reinterpret_cast<char *>(panel.sums + lines),
                  static_cast<char *>(kept[i].allocation) + kept[i].size(&kept[i]));
      }
      // The offset of B is handed over while A is packed, because it is the factor of A's row sums
      // in the product.
      info.pack_a(&a, &kept[0].a_panel, &problem.alpha, nullptr, &x.bo);
      // The second set only borrows this panel, so the first must not be released before the
      // driver has returned.
      kept[1].a_panel = kept[0].a_panel;
      EXPECT_EQ(info.driver(&problem, &a, &b, &c, &kept[1], &info), 0);
      EXPECT_TRUE(same_bits(x.c.values(), want)) << vnni << " " << alpha;
      for (auto &buffers : kept) buffers.release(&buffers);
      EXPECT_EQ(zelk_core_live_blocks(), live);
    }
  });
}

// ---- copies ----

TEST(integer_products, copies) {
  const auto check = []<class T>(void(*copy) ZELK_GEMM_COPY_ARGS(T)) {
    const int64_t m = 37, n = 41, k = 70, ld = 75, ld_dest = 72;
    // A leading dimension of 75 is above every extent, and k is the largest of them, so the same
    // source serves plain and transposed reading of both operands.
    const auto src = any_integers<T>(ld * k, 5);
    for (const char *letters : {"AN", "at", "BN", "XC"}) {
      const bool is_a = (*letters & ~0x20) == 'A', plain = letters[1] == 'N';
      const int64_t rows = is_a ? m : k, cols = is_a ? k : n;
      // The 9s in the rows between the copied part and ld_dest must survive, which the comparison
      // of whole buffers shows.
      std::vector<T> dest(ld_dest * cols, 9), want = dest;
      for (int64_t j = 0; j < cols; ++j) {
        for (int64_t i = 0; i < rows; ++i) want[i + j * ld_dest] = src[plain ? i + j * ld : j + i * ld];
      }
      copy(letters, letters + 1, &m, &n, &k, nullptr, src.data(), &ld, dest.data(), &ld_dest);
      EXPECT_TRUE(same_bits(dest, want)) << letters;
    }
  };
  check(zelk_blas_avx2_xgemm_s16s16s32_pack);
  check(zelk_blas_avx2_xgemm_s8u8s32_pack);
}

// ---- matrix times vector ----

// All extremes, so that pairs are clamped; the bytes behind the last four aren't.
TEST(integer_products, matrix_vector) {
  const std::pair<float, float> scalars[] = {{1, 0}, {1, 1}, {0.5, 0}, {-0.125, 2}, {0, 0.5}};
  int turn = 0;
  for (const int64_t n : {0, 1, 3, 4, 6, 31, 32, 35, 67, 100}) {
    for (const int64_t m : {1, 2, 7, 13, 17}) {
      for (const int64_t incy : {1, 2, -3}) {
        for (const bool a_is_unsigned : {false, true}) {
          // Refusal is tried only with strides other than 1. It is decided before turn is
          // advanced, so it combines in changing ways with the five pairs of scalars.
          const bool refused = turn % 4 == 0 && incy != 1;
          const auto [alpha, beta] = scalars[turn++ % 5];
          const int64_t lda = n + m % 3;
          const guarded<uint8_t> a(any_integers<uint8_t>(n ? lda * (m - 1) + n : 0, turn)),
              x(any_integers<uint8_t>(n, 2));
          guarded<int32_t> y(any_integers<int32_t>((m - 1) * std::abs(incy) + 1, 3));
          // Row 0 lies at the far end when the stride is negative, and the entry is given that
          // address. With m = 7 and incy = -3 there are 19 elements; row 0 is at index 18 and row
          // 6 at index 0.
          int32_t *const first = incy < 0 ? y.data() + y.size() - 1 : y.data();
          std::map<int64_t, int32_t> want;
          for (int64_t i = 0; i < m; ++i) {
            const auto product = [&](int64_t p) {
              // The same bytes are read with the signs swapped: either A is unsigned and x signed,
              // or the reverse.
              const uint8_t u = a[p + i * lda], v = x[p];
              return a_is_unsigned ? u * int8_t(v) : int8_t(u) * v;
            };
            int32_t sum = 0;
            for (int64_t p = 0; p < n; ++p) {
              // Pairs are clamped within whole groups of four. For n = 6 these are elements 0 to
              // 3, while 4 and 5 are added as they are. An odd p inside the groups adds nothing,
              // since its product went in with the even one before it.
              if (refused || p >= n / 4 * 4)
                sum += product(p);
              else if (p % 2 == 0)
                sum += std::clamp(product(p) + product(p + 1), -32768, 32767);
            }
            const int32_t old = first[i * incy];
            // Results wrap for an alpha of 1, which the table pairs only with a beta of 0 or 1.
            // After a refusal they are rounded and saturated even then.
            const bool wraps = !refused && alpha == 1;
            want[i * incy] = wraps       ? uint32_t(sum) + (beta == 1 ? uint32_t(old) : 0)
                             : beta == 0 ? nearest(double(alpha) * sum)
                                         : nearest(std::fma(double(beta), old, double(alpha) * sum));
          }
          const int64_t live = zelk_core_live_blocks();
          if (refused) zelk_core_fail_allocation(0);
          zelk_blas_avx2_xgemv_s8u8s32(nullptr, nullptr, &m, &n, &alpha, a, &lda, nullptr, x, nullptr, nullptr, &beta,
                                       first, &incy, nullptr, a_is_unsigned);
          zelk_core_fail_allocation(-1);
          EXPECT_EQ(zelk_core_live_blocks(), live);
          for (const auto &[place, value] : want)
            ASSERT_EQ(first[place], value)
                << m << " " << n << " " << incy << " " << a_is_unsigned << " alpha " << alpha;
        }
      }
    }
  }
}

} // namespace zelk::test

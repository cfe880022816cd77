// Products in half precision, bfloat16 and the 8-bit formats.
#include <algorithm>
#include <xmmintrin.h>

#include <cmath>

#include "blas/gemm/low/convert.h"
#include "tests/blas/gemm/gemm_tests.h"

namespace zelk::test {

// ---- formats ----

// The value of a code, by the definition of its format; infinities and NaNs by their bits.
static float value_of(int code, int exponent_bits, int mantissa_bits, bool has_infinities) {
  // The bias is half the top exponent, rounded down: 15 gives 7 for four bits, 31 gives 15 for
  // five.
  const int top = (1 << exponent_bits) - 1, bias = top / 2, mantissa = code & ((1 << mantissa_bits) - 1);
  const int exponent = code >> mantissa_bits & top;
  const uint32_t sign = uint32_t(code >> (exponent_bits + mantissa_bits) & 1) << 31;
  // Without infinities only the mantissa of all ones is a NaN, and the rest of the top exponent
  // holds ordinary numbers. With 4 and 3 bits, code 0x78 is 8 * 2^5 = 256 and 0x7E is 448, while
  // 0x7F is the NaN.
  const bool special = exponent == top && (has_infinities || mantissa == (1 << mantissa_bits) - 1);
  if (special) return std::bit_cast<float>(sign | 0x7F800000 | uint32_t(mantissa) << (23 - mantissa_bits));
  // A nonzero exponent brings the hidden leading one. Exponent 0 has none and takes the scale of
  // exponent 1, so code 1 with 4 and 3 bits is 2^-9.
  const float size = exponent ? std::ldexp(float(mantissa + (1 << mantissa_bits)), exponent - bias - mantissa_bits)
                              : std::ldexp(float(mantissa), 1 - bias - mantissa_bits);
  // Negating rather than multiplying or subtracting from 0 keeps the minus sign of a zero, which
  // matters because the codes are compared bit by bit.
  return sign ? -size : size;
}

// Codes are widened eight at a time, so their number must be a multiple of 8; otherwise the last
// step would go past the end of both vectors.
template <class Format> static std::vector<float> all_widened(int codes) {
  std::vector<typename Format::code> all(codes);
  std::vector<float> values(codes);
  for (int i = 0; i < codes; ++i) all[i] = i;
  for (int i = 0; i < codes; i += 8) store(values.data() + i, load_widened<Format>(all.data() + i));
  return values;
}

TEST(low_precision, every_code) {
  const auto check = [](const std::vector<float> &got, int exponent_bits, int mantissa_bits, bool has_infinities) {
    for (size_t code = 0; code < got.size(); ++code) {
      float want = value_of(code, exponent_bits, mantissa_bits, has_infinities);
      // The instruction makes signalling NaNs quiet.
      if (has_infinities && std::isnan(want)) want = std::bit_cast<float>(std::bit_cast<uint32_t>(want) | 0x400000);
      ASSERT_TRUE(same_bits(got[code], want)) << code;
    }
  };
  check(all_widened<e4m3_format>(256), 4, 3, false);
  check(all_widened<e5m2_format>(256), 5, 2, true);
  check(all_widened<half_format>(65536), 5, 10, true);
  const std::vector<float> upper = all_widened<bfloat16_format>(65536);
  // A bfloat16 is the upper half of a float, so the expected bits are simply the code moved up by
  // 16, with NaNs left untouched.
  for (uint32_t code = 0; code < 65536; ++code) ASSERT_TRUE(same_bits(upper[code], std::bit_cast<float>(code << 16)));
}

static zelk_half half(float x) {
  zelk_half h;
  store_half(&h, x);
  return h;
}

// The results are rounded to nearest whatever the mode.
TEST(low_precision, halves_are_rounded_to_nearest) {
  const int64_t one = 1;
  const zelk_half unit = half(1), zero = 0;
  const unsigned mode = _mm_getcsr();
  for (const unsigned other : {_MM_ROUND_NEAREST, _MM_ROUND_UP, _MM_ROUND_TOWARD_ZERO}) {
    _mm_setcsr((mode & ~_MM_ROUND_MASK) | other);
    // Halves between 0.5 and 1 lie 2^-11 apart, so the excess of 2^-21 must vanish. Rounding
    // upwards would instead give the next half above 0.5 + 2^-10.
    const zelk_half a = half(1 + 0x1p-10f), b = half(0.5f + 0x1p-11f); // 0.5 + 2^-10 + 2^-21
    zelk_half c = 0;
    zelk_blas_avx2_xhgemm("N", "N", &one, &one, &one, &unit, &a, &one, &b, &one, &zero, &c, &one);
    // The largest half is 65504 and the midpoint to 65536 is 65520: just below it the result stays
    // 0x7BFF, and at it the tie goes to infinity, 0x7C00. The third number lies midway between
    // 0x3C01 and 0x3C02 and goes to the even one.
    const zelk_half below = half(65519), above = half(65520), tie = half(1 + 3 * 0x1p-11f);
    // The old mode is back before the checks, so that neither they nor later tests run with a
    // changed one.
    _mm_setcsr(mode);
    EXPECT_EQ(as_float<half_format>(&c), 0.5f + 0x1p-10f);
    EXPECT_EQ(std::tuple(below, above, tie), std::tuple(0x7BFF, 0x7C00, 0x3C02));
  }
}

// ---- products ----

namespace {

// One entry: the format of A and B, and that of C and the scalars.
template <class Format, class S> struct low_entry {
  using format = Format;
  using code = typename Format::code;
  using result = S;
};
using e4m3 = low_entry<e4m3_format, float>;
using e5m2 = low_entry<e5m2_format, float>;
using bf16 = low_entry<bfloat16_format, float>;
using f16 = low_entry<half_format, float>;
using f16_all = low_entry<half_format, zelk_half>;

// The names that the entries put into their warnings, compared with the last warning when memory
// is refused.
template <class Entry> const char *name_of() {
  return std::is_same_v<Entry, e4m3>   ? "GEMM_E4M3E4M3F32"
         : std::is_same_v<Entry, e5m2> ? "GEMM_E5M2E5M2F32"
         : std::is_same_v<Entry, bf16> ? "GEMM_BF16BF16F32"
         : std::is_same_v<Entry, f16>  ? "GEMM_F16F16F32"
                                       : "HGEMM";
}

// Small whole numbers and a few halves, which all formats have.
template <class Format> typename Format::code coded(float x) {
  // Halves are converted by rounding and bfloat16 by cutting off the lower 16 bits. The 8-bit
  // formats search a table of their 256 values, built once for each format. A number that the
  // format lacks would end that search at 256, which is no code, so callers must pass
  // representable ones.
  if constexpr (std::is_same_v<Format, half_format>) return half(x);
  if constexpr (std::is_same_v<Format, bfloat16_format>) return std::bit_cast<uint32_t>(x) >> 16;
  static const std::vector<float> values = all_widened<Format>(256);
  return std::find(values.begin(), values.end(), x) - values.begin();
}
template <class S> S scalar(float x) {
  if constexpr (std::is_same_v<S, float>)
    return x;
  else
    return half(x);
}
float number_of(float x) { return x; }
float number_of(zelk_half x) { return as_float<half_format>(&x); }

template <class T, class Convert> std::vector<T> converted(const std::vector<float> &x, const Convert &convert) {
  std::vector<T> all;
  for (const float value : x) all.push_back(convert(value));
  return all;
}

// One call with its operands both as floats and in coded form. The model works from the floats,
// which run() never touches, so expected() may be called before or after it.
template <class Entry> struct low_call {
  using code = typename Entry::code;
  using S = typename Entry::result;
  char transa, transb;
  int64_t m, n, k, lda, ldb, ldc;
  std::vector<float> va, vb, vc; // their values
  guarded<code> a, b;
  guarded<S> c;
  float alpha = 2, beta = -1;

  // Only T and C transpose, in either case. Other letters such as X count as plain here, unlike in
  // the integer products.
  static bool turns(char letter) { return (letter & ~0x20) == 'T' || (letter & ~0x20) == 'C'; }
  static size_t size(int64_t ld, int64_t rows, int64_t cols) { return cols && rows ? ld * (cols - 1) + rows : 0; }
  low_call(const char *letters, int64_t m, int64_t n, int64_t k)
      : transa(letters[0]), transb(letters[1]), m(m), n(n), k(k), lda((turns(transa) ? k : m) + 1),
        ldb((turns(transb) ? n : k) + 2), ldc(m + 1),
        va(whole_numbers<float>(turns(transa) ? size(lda, k, m) : size(lda, m, k), 1, 2)),
        vb(whole_numbers<float>(turns(transb) ? size(ldb, n, k) : size(ldb, k, n), 2, 2)),
        vc(whole_numbers<float>(size(ldc, m, n), 3)), a(converted<code>(va, coded<typename Entry::format>)),
        b(converted<code>(vb, coded<typename Entry::format>)), c(converted<S>(vc, scalar<S>)) {}

  void run() {
    const S from_product = scalar<S>(alpha), from_c = scalar<S>(beta);
    const auto call = [&](void(*entry) ZELK_GEMM_LOW_ARGS(code)) {
      // The body is compiled only for float results. For the entry with halves throughout, the
      // scalars and C have another type and would not fit these parameters.
      if constexpr (std::is_same_v<S, float>)
        entry(&transa, &transb, nullptr, &m, &n, &k, &from_product, a, &lda, nullptr, b, &ldb, nullptr, &from_c, c,
              &ldc);
    };
    if constexpr (std::is_same_v<Entry, f16_all>)
      zelk_blas_avx2_xhgemm(&transa, &transb, &m, &n, &k, &from_product, a, &lda, b, &ldb, &from_c, c, &ldc);
    else if constexpr (std::is_same_v<Entry, f16>)
      call(zelk_blas_avx2_xgemm_f16f16f32);
    else if constexpr (std::is_same_v<Entry, bf16>)
      call(zelk_blas_avx2_xgemm_bf16bf16f32);
    else if constexpr (std::is_same_v<Entry, e4m3>)
      call(zelk_blas_avx2_xgemm_e4m3e4m3f32);
    else
      call(zelk_blas_avx2_xgemm_e5m2e5m2f32);
  }
  std::vector<float> expected() const {
    // The letters are reduced to T or N first, so the model needs no rule of its own for C, X or
    // lower case.
    const char ta = turns(transa) ? 'T' : 'N', tb = turns(transb) ? 'T' : 'N';
    return multiplied<float>(m, n, k, alpha, {va.data(), lda, ta}, {vb.data(), ldb, tb}, beta, vc, ldc);
  }
  std::vector<float> got() const {
    std::vector<float> all;
    for (const S x : c.values()) all.push_back(number_of(x));
    return all;
  }
};

} // namespace

template <class Entry> class low_products : public testing::Test {};
using low_entries = testing::Types<e4m3, e5m2, bf16, f16, f16_all>;
TYPED_TEST_SUITE(low_products, low_entries);

TYPED_TEST(low_products, sizes_and_letters) {
  const std::pair<float, float> scalars[] = {{2, -1}, {1, 0}, {-1, 1}, {0, 2}};
  int turn = 0;
  // The three outcomes of allocation rotate against four pairs of scalars, so twelve turns bring
  // every one of them together with every pair. One size has a depth of 0, where C is only scaled
  // by beta.
  for (const auto &[m, n, k] : {std::array<int64_t, 3>{1, 1, 1}, {9, 5, 0}, {7, 13, 12}, {90, 75, 17}, {7, 9, 1540}}) {
    for (const char *letters : {"NN", "tN", "NC", "cT", "XN", "NX"}) {
      for (const int64_t granted : {-1, 0, 1}) { // allocations
        low_call<TypeParam> x(letters, m, n, k);
        std::tie(x.alpha, x.beta) = scalars[turn++ % 4];
        const int64_t live = zelk_core_live_blocks(), warnings = zelk_core_warnings();
        zelk_core_fail_allocation(granted);
        x.run();
        zelk_core_fail_allocation(-1);
        EXPECT_TRUE(same_numbers(x.got(), x.expected()))
            << letters << " " << m << " " << n << " " << k << " alpha " << x.alpha << " granted " << granted;
        EXPECT_EQ(zelk_core_live_blocks(), live);
        // A refusal is expected to warn only where there is a product to compute; for a depth of 0
        // the number of warnings is left open.
        if (k > 0 && granted >= 0) {
          EXPECT_EQ(zelk_core_warnings(), warnings + 1);
          EXPECT_STREQ(zelk_core_last_warning(), name_of<TypeParam>());
        }
      }
    }
  }
}

// An alpha of 0 hides a NaN in A, with memory and without, and a beta of 0 one in C.
TYPED_TEST(low_products, hidden_nans) {
  for (const int64_t granted : {-1, 0}) {
    low_call<TypeParam> x("NN", 3, 2, 2);
    // Only the coded operand is spoiled. The model still reads the whole numbers in va, so it
    // predicts beta times C.
    std::fill_n(x.a.data(), x.a.size(), typename TypeParam::code(-1)); // a NaN in every format
    x.alpha = 0;
    zelk_core_fail_allocation(granted);
    x.run();
    EXPECT_TRUE(same_numbers(x.got(), x.expected()));
    std::fill_n(x.c.data(), x.c.size(), scalar<typename TypeParam::result>(NAN));
    x.beta = 0;
    zelk_core_fail_allocation(granted);
    x.run();
    zelk_core_fail_allocation(-1);
    // With m = 3 the leading dimension of C is 4, so index 4 is the first element of the second
    // column. Index 3 lies between the columns and keeps its NaN.
    EXPECT_EQ(x.got()[4], 0);
  }
}

TEST(low_precision, kept_halves) {
  const int64_t m = 11, n = 3, k = 9, ld = 12, ld_dest = 13;
  // A square of ld by ld elements is large enough for reading both operands plain or transposed.
  const std::vector<float> values = whole_numbers<float>(ld * ld);
  const std::vector<zelk_half> src = converted<zelk_half>(values, half);
  for (const float factor : {1.f, 0.5f}) {
    for (const char *letters : {"AN", "aT", "BN", "BC"}) {
      const bool is_a = (*letters & ~0x20) == 'A', plain = letters[1] == 'N';
      std::vector<zelk_half> dest(ld_dest * k, 7), want = dest;
      for (int64_t j = 0; j < (is_a ? k : n); ++j) {
        // The factor is applied to the float and rounded to a half afterwards. The 7s that fill
        // dest must remain wherever no element is copied.
        for (int64_t i = 0; i < (is_a ? m : k); ++i)
          want[i + j * ld_dest] = half(factor * values[plain ? i + j * ld : j + i * ld]);
      }
      const zelk_half alpha = half(factor);
      zelk_blas_avx2_xhgemm_pack(letters, letters + 1, &m, &n, &k, &alpha, src.data(), &ld, dest.data(), &ld_dest);
      EXPECT_TRUE(same_bits(dest, want)) << letters << " " << factor;
    }
  }
}

// ---- matrix times vector ----

template <class Entry> class low_vector_products : public testing::Test {};
using low_vector_entries = testing::Types<bf16, f16_all>;
TYPED_TEST_SUITE(low_vector_products, low_vector_entries);

template <class Entry>
static void check_vector(char trans, int64_t m, int64_t n, int64_t incx, int64_t incy, float alpha, float beta) {
  using Format = typename Entry::format;
  using code = typename Entry::code;
  using S = typename Entry::result;
  // Here a letter other than N means transposed, so X acts as T, the opposite of the rule in
  // low_call.
  const bool plain = (trans & ~0x20) == 'N';
  const int64_t lda = m + 1, of_x = plain ? n : m, of_y = plain ? m : n;
  // With a negative stride, element 0 lies at the far end and the last one at index 0: for length
  // 7 and stride -3, element 0 is at 18 and element 6 at 0. The entries get the start of the
  // buffer in both cases.
  const auto place = [](int64_t i, int64_t length, int64_t inc) { return inc > 0 ? i * inc : (i + 1 - length) * inc; };
  const auto size = [](int64_t length, int64_t inc) { return length ? (length - 1) * std::abs(inc) + 1 : 0; };
  const std::vector<float> va = whole_numbers<float>(n && m ? lda * (n - 1) + m : 0, 1, 1),
                           vx = whole_numbers<float>(size(of_x, incx), 2, 1),
                           vy = whole_numbers<float>(size(of_y, incy), 3);
  const guarded<code> a(converted<code>(va, coded<Format>)), x(converted<code>(vx, coded<Format>));
  guarded<S> y(converted<S>(vy, scalar<S>));
  std::vector<float> want = vy;
  // Where x has no elements, as for m = 0 and n = 3 transposed, the sum is 0 and y is still scaled
  // by beta.
  for (int64_t i = 0; i < of_y; ++i) {
    float sum = 0;
    for (int64_t l = 0; l < of_x; ++l) sum += va[plain ? i + l * lda : l + i * lda] * vx[place(l, of_x, incx)];
    float &to = want[place(i, of_y, incy)];
    to = alpha * sum + beta * to;
  }
  const S from_product = scalar<S>(alpha), from_y = scalar<S>(beta);
  if constexpr (std::is_same_v<S, float>)
    zelk_blas_avx2_xgemv_bf16bf16f32(&trans, &m, &n, &from_product, a, &lda, x, &incx, &from_y, y, &incy);
  else
    zelk_blas_avx2_xhgemv(&trans, &m, &n, &from_product, a, &lda, x, &incx, &from_y, y, &incy);
  // Goes over the whole buffer and not just the strided places, so a write between them shows up
  // too.
  for (size_t i = 0; i < want.size(); ++i)
    ASSERT_EQ(number_of(y[i]), want[i]) << trans << " " << m << " " << n << " " << incx << " " << incy << " at " << i;
}

TYPED_TEST(low_vector_products, sizes_and_strides) {
  const std::pair<float, float> scalars[] = {{1, 0}, {2, 1}, {-1, 2}, {0, -1}};
  int turn = 0;
  for (const auto &[m, n] :
       {std::pair<int64_t, int64_t>{1, 1}, {8, 4}, {13, 7}, {0, 3}, {3, 0}, {2051, 5}, {3, 2053}}) {
    for (const char trans : {'N', 'n', 'T', 'X'}) {
      for (const auto &[incx, incy] : {std::pair<int64_t, int64_t>{1, 1}, {2, -1}, {-3, 2}}) {
        // A size takes twelve turns, four letters by three strides, so each pair of strides meets
        // all four pairs of scalars at every size.
        const auto [alpha, beta] = scalars[turn++ % 4];
        check_vector<TypeParam>(trans, m, n, incx, incy, alpha, beta);
      }
    }
  }
}

// Where alpha is infinite, nothing but the elements themselves may turn a sum into a NaN.
TEST(low_precision, infinite_alpha) {
  const int64_t m = 3, one = 1;
  // Three ones serve as both the column of A and the vector x. Their sum is 3, and infinity times
  // 3 is infinity, whereas multiplying alpha into a zero that merely fills up a register would
  // give a NaN. The NaN in y must be hidden by the beta of 0.
  const zelk_bfloat16 unit = coded<bfloat16_format>(1), a[] = {unit, unit, unit};
  const float alpha = INFINITY, beta = 0;
  float y = NAN;
  zelk_blas_avx2_xgemv_bf16bf16f32("T", &m, &one, &alpha, a, &m, a, &one, &beta, &y, &one);
  EXPECT_EQ(y, INFINITY);
}

} // namespace zelk::test

// Sums of two matrices, against the plain loop with the products in their stated order.
#include <initializer_list>

#include "core/zelk_core_settings.h"
#include "tests/trans/matrices.h"

namespace zelk::test {

// Sums of two scaled matrices are compared bit for bit with a scalar model, so the order in which
// products are rounded and fused matters as much as their values. For the single-thread form,
// check picks the operand that comes first and a formula for each element, and complex_sum
// evaluates it through chain. Later tests cover output over an operand, factors of zero and
// batches; several use whole numbers, so that they look at which elements are combined rather than
// at rounding. Two tests change settings of the core, for the processor and for allocations, and
// set them again after their loops.
template <class T> using sums = each_type<T>;
TYPED_TEST_SUITE(sums, element_types);

// A sum of products: the first rounded, the others fused.
template <class R> static R chain(std::initializer_list<std::pair<R, R>> products) {
  // The list must not be empty, because its first product starts the sum. {{a, b}, {c, d}} gives
  // fma(c, d, a * b), so swapping two entries can change the last bit. A subtracted product is
  // passed with one factor negated, which is exact and adds no rounding.
  R sum = products.begin()->first * products.begin()->second;
  for (auto p = products.begin() + 1; p != products.end(); ++p) sum = std::fma(p->first, p->second, sum);
  return sum;
}

// Which formula: that of a whole group, that of a line's last elements, and those of long sums along the lines.
enum class place { grouped, single, paired, unpaired };

// Computes s·x + t·y, where s and x belong to the operand that comes first, not necessarily to A.
// All branches agree in exact arithmetic and differ only in the order of the products and in which
// of them are fused. The two formulas for long sums are chosen before the conjugation flags are
// looked at, so a caller may ask for them only when neither operand is conjugated.
template <class T> static T complex_sum(T s, T x, bool conj1, T t, T y, bool conj2, bool both_turned, place at) {
  using R = real_of<T>;
  const R sr = s.re, si = s.im, xr = x.re, xi = x.im, tr = t.re, ti = t.im, yr = y.re, yi = y.im;
  constexpr bool is_double = sizeof(R) == 8;
  // In double precision each operand's complex product is finished on its own and the two are then
  // added. In single precision, below, all four products run through one chain.
  if (at == place::paired && is_double)
    return {chain<R>({{-si, xi}, {sr, xr}}) + chain<R>({{-ti, yi}, {tr, yr}}),
            chain<R>({{si, xr}, {sr, xi}}) + chain<R>({{ti, yr}, {tr, yi}})};
  if (at == place::paired)
    return {chain<R>({{sr, xr}, {-si, xi}, {tr, yr}, {-ti, yi}}), chain<R>({{sr, xi}, {si, xr}, {tr, yi}, {ti, yr}})};
  if (at == place::unpaired)
    return {chain<R>({{-si, xi}, {sr, xr}, {tr, yr}, {-ti, yi}}), chain<R>({{si, xr}, {sr, xi}, {tr, yi}, {ti, yr}})};
  const bool single = at == place::single;
  if (!conj1 && !conj2) {
    // The real part subtracts the two products of imaginary parts as one sum. This also decides
    // the sign of a zero result, which signs_of_exact_zeros relies on.
    if (single && is_double)
      return {chain<R>({{sr, xr}, {tr, yr}}) - chain<R>({{si, xi}, {ti, yi}}),
              chain<R>({{si, xr}, {sr, xi}, {ti, yr}}) + tr * yi};
    return {chain<R>({{-si, xi}, {-ti, yi}, {sr, xr}, {tr, yr}}), chain<R>({{si, xr}, {sr, xi}, {ti, yr}, {tr, yi}})};
  }
  if (conj1 && conj2)
    return {chain<R>({{sr, xr}, {si, xi}, {tr, yr}, {ti, yi}}), chain<R>({{-sr, xi}, {-tr, yi}, {si, xr}, {ti, yr}})};
  if (conj2) {
    if (single && is_double)
      return {chain<R>({{-si, xi}, {sr, xr}, {tr, yr}}) + ti * yi, chain<R>({{sr, xi}, {si, xr}, {ti, yr}}) - tr * yi};
    // Only here does it matter that both operands are transposed: in single precision their last
    // elements then take the fully fused formula of whole groups below.
    if (single && !both_turned)
      return {chain<R>({{-si, xi}, {sr, xr}, {tr, yr}}) + ti * yi, chain<R>({{si, xr}, {sr, xi}, {ti, yr}}) - tr * yi};
    return {chain<R>({{-si, xi}, {sr, xr}, {tr, yr}, {ti, yi}}), chain<R>({{si, xr}, {sr, xi}, {ti, yr}, {-tr, yi}})};
  }
  if (single && is_double)
    return {chain<R>({{si, xi}, {sr, xr}, {tr, yr}}) - ti * yi, chain<R>({{-sr, xi}, {si, xr}, {ti, yr}}) + tr * yi};
  if (single)
    return {chain<R>({{sr, xr}, {si, xi}, {tr, yr}}) - ti * yi, chain<R>({{-sr, xi}, {si, xr}, {ti, yr}}) + tr * yi};
  return {chain<R>({{sr, xr}, {si, xi}, {tr, yr}, {-ti, yi}}), chain<R>({{-sr, xi}, {si, xr}, {ti, yr}, {tr, yi}})};
}

// Pairs of letters whose second operand comes first.
template <class T> static bool second_first(char a, char b) {
  // Real and complex elements differ in two pairs: CT and NR put the second operand first only for
  // complex ones. A pair that isn't listed starts with the first operand.
  const std::string pair = {a, b};
  if (is_complex<T>)
    return pair == "TN" || pair == "CN" || pair == "TT" || pair == "CT" || pair == "NR" || pair == "TR" || pair == "CR";
  return pair == "TN" || pair == "CN" || pair == "TR" || pair == "CR" || pair == "TT";
}

// Elements added to the smallest leading dimension of A, B and C, and the bytes by which all three
// arrays miss their natural alignment.
struct gaps {
  size_t a, b, c, odd_bytes;
};

// Lines and length describe the output by rows: element j of line i lies at i * ldc + j. A
// transposed operand is stored as `length` lines of `lines` elements, hence its other smallest
// leading dimension. The last argument must agree with the processor setting in force, since it
// switches formulas in the model only.
template <class T>
static void check(char transa, char transb, size_t lines, size_t length, gaps gap, bool excepted_processor = false) {
  const bool turns[] = {transposes(transa), transposes(transb)};
  const bool conj[] = {conjugates<T>(transa), conjugates<T>(transb)};
  const size_t lds[] = {(turns[0] ? lines : length) + gap.a, (turns[1] ? lines : length) + gap.b}, ldc = length + gap.c;
  const T scales[] = {number<T>(0.7, -1.3), number<T>(-0.2, 0.4)};
  std::vector<T> values[2];
  for (int i : {0, 1})
    values[i] = rough_numbers<T>(span(turns[i] ? length : lines, turns[i] ? lines : length, lds[i]), 1 + i);
  guarded<T> a(values[0], gap.odd_bytes), b(values[1], gap.odd_bytes);
  guarded<T> c(rough_numbers<T>(span(lines, length, ldc), 3), gap.odd_bytes);
  // Starting from the old contents of C keeps the numbers between its lines, so the comparison
  // also notices a write into a gap.
  std::vector<T> want = c.values();

  // Index of the operand whose product starts the sum. For real elements and the letters TN it is
  // 1: B's product is rounded and A's is fused onto it.
  const int first = second_first<T>(transa, transb), second = 1 - first;
  const bool along = !turns[0] && !turns[1], across = turns[0] && turns[1];
  const bool tight = lds[0] == length && lds[1] == length && ldc == length;
  // Data without gaps counts as long only above 1600000 bytes. With 16-byte elements, 2 lines of
  // 50000 are exactly at the limit and not paired; with 8-byte elements, 3 lines of 66667 take
  // 1600008 bytes and are.
  const bool paired =
      along && !conj[0] && !conj[1] && !excepted_processor && !(tight && lines * length * sizeof(T) <= 1600000);
  // Elements in 64 bytes: 8 of single complex, 4 of double complex. A line of 20 single complex
  // elements has whole groups up to element 15, and elements 16 to 19 are single.
  const size_t group = 64 / sizeof(T);
  for (size_t i = 0; i < lines; ++i) {
    for (size_t j = 0; j < length; ++j) {
      const T x = values[first][turns[first] ? j * lds[first] + i : i * lds[first] + j];
      const T y = values[second][turns[second] ? j * lds[second] + i : i * lds[second] + j];
      T &result = want[i * ldc + j];
      if constexpr (!is_complex<T>) {
        result = std::fma(scales[second], y, scales[first] * x);
      } else {
        place at = j >= length / group * group ? place::single : place::grouped;
        if (across && !conj[0] && !conj[1] && lines >= 800 && !excepted_processor)
          at = i >= lines / group * group ? place::single : place::grouped;
        if (paired) {
          // Without gaps the whole matrix is one run and positions count on through the lines;
          // otherwise each line is a run of its own.
          const size_t start = tight ? 0 : i * ldc, position = tight ? i * ldc + j : j,
                       end = tight ? want.size() : length;
          // Pairs begin at a multiple of 16 bytes, so an 8-byte element in front of that stands
          // alone, and so does a last one without a partner. The address is that of c, the array
          // given to the call, not that of the model's copy. A run of 31 elements has one alone:
          // the first if lead is 1, otherwise the last.
          const size_t lead = reinterpret_cast<uintptr_t>(c.data() + start) % 16 == 8;
          const bool alone = position < lead || (position == end - 1 && (end - lead) % 2);
          at = alone && sizeof(T) == 8 ? place::unpaired : place::paired;
        }
        result = complex_sum(scales[first], x, conj[first], scales[second], y, conj[second], across, at);
      }
    }
  }
  functions<T>::omatadd_seq('R', transa, transb, lines, length, scales[0], a, lds[0], scales[1], b, lds[1], c, ldc);
  ASSERT_TRUE(same_bits(c, want)) << transa << transb << " " << lines << " lines of " << length << ", gaps " << gap.a
                                  << " " << gap.b << " " << gap.c << ", odd bytes " << gap.odd_bytes;
}

TYPED_TEST(sums, every_shape_and_pair_of_letters) {
  for (char transa : {'N', 'T', 'R', 'C'}) {
    for (char transb : {'N', 'T', 'R', 'C'}) {
      // No gaps, a different gap in each matrix, and a gap in B alone, which is enough to make the
      // data count as not tight.
      for (gaps gap : {gaps{0, 0, 0, 0}, gaps{1, 2, 3, 0}, gaps{0, 1, 0, 0}}) {
        for (size_t lines : sides) {
          for (size_t length : sides) check<TypeParam>(transa, transb, lines, length, gap);
        }
      }
      // Real elements may lie anywhere.
      if (!is_complex<TypeParam>) check<TypeParam>(transa, transb, 33, 20, {1, 2, 3, 1});
    }
  }
}

TYPED_TEST(sums, large_matrices_and_the_excepted_processor) {
  const size_t length = 4000 / sizeof(TypeParam); // more than 4 MiB in 1150 lines
  for (bool excepted : {false, true}) {
    zelk_core_set_processor(ZELK_CORE_CPU_IS_QRV, excepted);
    // This size and the next lie on either side of the limit for long sums without gaps.
    check<TypeParam>('N', 'N', 2, 50000, {0, 0, 0, 0}, excepted);
    check<TypeParam>('N', 'N', 3, 66667, {0, 0, 0, 0}, excepted);
    // The lines are 35 elements apart, so 8-byte elements start alternately at and between
    // multiples of 16 bytes, and both kinds of lone element occur.
    check<TypeParam>('N', 'N', 5, 31, {1, 2, 4, 0}, excepted);
    check<TypeParam>('N', 'N', 1150, length, {0, 0, 1, 0}, excepted);
    check<TypeParam>('N', 'T', 1150, length, {0, 0, 0, 0}, excepted);
    // 799 and 803 lie on either side of the 800 lines from which groups run across the lines.
    check<TypeParam>('T', 'T', 799, 7, {0, 0, 0, 0}, excepted);
    check<TypeParam>('T', 'T', 803, 7, {0, 0, 0, 0}, excepted);
  }
  // A failed assertion in check leaves only check, so the loop goes on and this line is still
  // reached.
  zelk_core_set_processor(ZELK_CORE_CPU_IS_QRV, -1);
}

// The sum as callers see it: C may be an operand, and an operand whose factor is 0 drops out.
TYPED_TEST(sums, output_that_is_an_operand) {
  using T = TypeParam;
  // Whole factors and whole elements keep the sums exact, so the expected values needn't follow
  // any order of products.
  const T alpha = number<T>(2, 1), beta = number<T>(-1, 3);
  const size_t rows = 19, cols = 18, ldc = 21, ldx = 22;
  const std::vector<T> c0 = whole_numbers<T>(span(cols, rows, ldc), 1), x = whole_numbers<T>(ldx * 19, 2);
  const auto plus = [](T a, T b) {
    if constexpr (is_complex<T>)
      return T{a.re + b.re, a.im + b.im};
    else
      return a + b;
  };
  for (bool short_of_memory : {false, true}) {
    // The results must be the same with allocations refused, and the count of live blocks must
    // come back to where it was.
    zelk_core_refuse_allocations(short_of_memory);
    const int64_t blocks = zelk_core_live_blocks();
    for (char trans : {'N', 'T', 'R', 'C'}) {
      std::vector<T> want = c0;
      for (size_t i = 0; i < cols; ++i) {
        for (size_t j = 0; j < rows; ++j)
          want[i * ldc + j] =
              plus(product(alpha, c0[i * ldc + j], false),
                   product(beta, x[transposes(trans) ? j * ldx + i : i * ldx + j], conjugates<T>(trans)));
      }
      // The letter and the leading dimension of the operand that is C don't count.
      guarded<T> c(c0), other(c0);
      functions<T>::omatadd('C', 'T', trans, rows, cols, alpha, c, 1, beta, x.data(), ldx, c, ldc);
      EXPECT_TRUE(same_bits(c, want)) << trans << short_of_memory;
      functions<T>::omatadd('C', trans, 'T', rows, cols, beta, x.data(), ldx, alpha, other, 1, other, ldc);
      EXPECT_TRUE(same_bits(other, want)) << trans << short_of_memory;
    }
    // Both operands are C here, each taken as it lies despite the letter T, so every element is
    // multiplied by alpha + beta = (1, 4).
    std::vector<T> want = c0;
    for (size_t i = 0; i < cols; ++i) {
      for (size_t j = 0; j < rows; ++j)
        want[i * ldc + j] = plus(product(alpha, c0[i * ldc + j], false), product(beta, c0[i * ldc + j], false));
    }
    guarded<T> c(c0);
    functions<T>::omatadd('C', 'N', 'T', rows, cols, alpha, c, 1, beta, c, 1, c, ldc);
    EXPECT_TRUE(same_bits(c, want)) << short_of_memory;
    EXPECT_EQ(zelk_core_live_blocks(), blocks);
  }
  zelk_core_refuse_allocations(0);
}

// Past a line's last group the products of imaginary parts are subtracted together. Here they cancel each other.
TEST(sums, signs_of_exact_zeros) {
  // The real products are -0 and add up to -0; the imaginary ones give 1 - 1 = +0, and -0 - +0 is
  // -0. The chain for whole groups would end in +0 instead.
  const zelk_complex_double one = {1, 1}, x = {-0., 1}, y = {-0., -1};
  zelk_complex_double sum;
  zelk_trans_avx2_zelk_zomatadd_seq('R', 'N', 'N', 1, 1, one, &x, 1, one, &y, 1, &sum, 1);
  EXPECT_TRUE(same_bits(sum, {-0., 0}));
}

TYPED_TEST(sums, a_factor_of_zero_drops_its_operand) {
  using T = TypeParam;
  // A negative zero must count as zero too. The dropped operand is all NaN, which would show in
  // the result if it took part.
  const T zero = number<T>(-0.0, 0), beta = number<T>(2, 1);
  const size_t rows = 3, cols = 5;
  const std::vector<T> x = whole_numbers<T>(15), unread = nans<T>(15);
  std::vector<T> c(15), want(15);
  for (size_t i = 0; i < cols; ++i) {
    for (size_t j = 0; j < rows; ++j) want[i * rows + j] = product(beta, x[j * cols + i], false);
  }
  functions<T>::omatadd('C', 'N', 'T', rows, cols, zero, unread.data(), rows, beta, x.data(), cols, c.data(), rows);
  EXPECT_TRUE(same_bits(c, want));
  // Clearing C keeps the first call's correct result from passing for the second's.
  c.assign(15, T{});
  functions<T>::omatadd('C', 'T', 'N', rows, cols, beta, x.data(), cols, zero, unread.data(), rows, c.data(), rows);
  EXPECT_TRUE(same_bits(c, want));
  // The single-thread form doesn't drop the operand: C held the expected values before this call,
  // and NaN must now have spoilt them.
  functions<T>::omatadd_seq('C', 'T', 'N', rows, cols, beta, x.data(), cols, zero, unread.data(), rows, c.data(), rows);
  EXPECT_FALSE(same_bits(c, want));
}

// The single-thread form may write over an operand that isn't transposed, whatever the other one is.
TYPED_TEST(sums, output_over_an_operand_as_it_lies) {
  using T = TypeParam;
  const T alpha = number<T>(0.7, -1.3), beta = number<T>(-0.2, 0.4);
  const auto add = functions<T>::omatadd_seq;
  for (size_t lines : {5, 37, sizeof(T) == 4 ? 1040 : 805}) {
    // The operand x is a square of ldx lines, large enough to be read either way round.
    const size_t length = lines + 3, ldc = length + 1, ldx = length + 100;
    const std::vector<T> c0 = rough_numbers<T>(span(lines, length, ldc), 1), x = rough_numbers<T>(ldx * ldx, 2);
    for (char own : {'N', 'R'}) {
      for (char other : {'N', 'T', 'R', 'C'}) {
        guarded<T> want(c0), first(c0), second(c0); // alike to the address, which decides about some roundings
        // The expected values come from the same function with a separate source, so this compares
        // only writing in place with writing elsewhere.
        add('R', own, other, lines, length, alpha, c0.data(), ldc, beta, x.data(), ldx, want, ldc);
        add('R', own, other, lines, length, alpha, first, ldc, beta, x.data(), ldx, first, ldc);
        ASSERT_TRUE(same_bits(first.values(), want.values())) << own << other << lines;
        add('R', other, own, lines, length, beta, x.data(), ldx, alpha, c0.data(), ldc, want, ldc);
        add('R', other, own, lines, length, beta, x.data(), ldx, alpha, second, ldc, second, ldc);
        ASSERT_TRUE(same_bits(second.values(), want.values())) << other << own << lines;
      }
    }
  }
}

// In place and with lines of these distances, single precision rounds the transposed operand's product.
TEST(sums, in_place_rounding_in_single_precision) {
  const size_t n = 24;
  for (size_t ld : {1000, 1024, 8192, 8193, 8200, 8312}) {
    const std::vector<float> c0 = rough_numbers<float>(n * n, 1), y = rough_numbers<float>(span(n, n, ld), 2);
    std::vector<float> c = c0, want = c0;
    for (size_t i = 0; i < n; ++i) {
      for (size_t j = 0; j < n; ++j) {
        const float own = c0[i * n + j], other = y[j * ld + i];
        // From a distance of 8192 on, the transposed operand's product is rounded and the one of
        // C's own element fused; at 1000 and 1024 it is the other way round, as in check for NT.
        want[i * n + j] = ld >= 8192 ? std::fma(0.7f, own, 0.3f * other) : std::fma(0.3f, other, 0.7f * own);
      }
    }
    zelk_trans_avx2_zelk_somatadd_seq('C', 'N', 'T', n, n, 0.7f, c.data(), n, 0.3f, y.data(), ld, c.data(), n);
    EXPECT_TRUE(same_bits(c, want)) << ld;
  }
}

TYPED_TEST(sums, batches) {
  using T = TypeParam;
  // Each matrix fills 15 of its 16 places, so the last place of each must stay zero.
  const size_t rows = 3, cols = 5, distance = 16, batch = 3;
  const T alpha = number<T>(2, 1), beta = number<T>(-1, 3);
  const std::vector<T> a = whole_numbers<T>(distance * batch, 1), b = whole_numbers<T>(distance * batch, 2);
  std::vector<T> want(distance * batch), c = want;
  for (size_t i = 0; i < batch; ++i)
    functions<T>::omatadd('C', 'N', 'T', rows, cols, alpha, &a[i * distance], rows, beta, &b[i * distance], cols,
                          &want[i * distance], rows);
  // Matrices from n on must stay untouched; with n = 0 nothing at all is written.
  for (size_t n : {size_t(0), size_t(1), batch}) {
    c.assign(c.size(), T{});
    functions<T>::omatadd_batch_strided('C', 'N', 'T', rows, cols, alpha, a.data(), rows, distance, beta, b.data(),
                                        cols, distance, c.data(), rows, distance, n);
    std::vector<T> expected = want;
    std::fill(expected.begin() + n * distance, expected.end(), T{});
    EXPECT_TRUE(same_bits(c, expected)) << n;
  }
}

} // namespace zelk::test

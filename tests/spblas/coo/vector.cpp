// Products of coordinate matrices with a vector, to the last bit.
#include <gtest/gtest.h>

#include "tests/spblas/coo/model.h"
#include "zelk_avx2/spblas_coo.h"

namespace zelk::ZELK_WIDTH::test {

// Compares product kernels with add_entry, which applies a list of entries one by one in stored
// order. rounding_of says for each member which steps are fused, and with_unit_diagonal adds the
// diagonal that is taken for granted. check_par runs lists of several lengths, whole or as a range
// of entries, and then an empty one. check_seq runs the diagonal members, where a unit diagonal is
// held to a tolerance and the others to the last bit.
template <class T> using par_kernel = void(*) ZELK_COO_MVOUT_PAR_ARGS(index_t, T);
template <class T> using seq_kernel = void(*) ZELK_COO_MVOUT_SEQ_ARGS(index_t, T);

template <class T> static const T alpha = make<T>([x = 0.7]() mutable { return x -= 1.1; });

static bool takes_range(member me) {
  return me.kind == matrix_kind::general ? me.base == 1 : me.kind != matrix_kind::triangular;
}

template <class T> static rounding rounding_of(member me, int64_t count) {
  const char image = me.kind == matrix_kind::skew ? '-' : 'F';
  const bool is_general = me.kind == matrix_kind::general;
  // count is what the range holds, not the length of the arrays. With 65 entries a one-based
  // general member rounds its products when all are asked for, but entries 4 to 64 are only 61 and
  // stay fused.
  if (!is_complex<T>) return {'Q', is_general && count > 64 && (wide_index || me.base) ? '+' : 'F', image};
  if (is_general && (is_z<T> || !me.is_conjugated())) return {'P', 'H'};
  if (me.kind == matrix_kind::hermitian) return {'P', is_z<T> && me.is_unit() ? 'H' : 'F', image};
  if (is_c<T> || (me.kind == matrix_kind::symmetric && !me.is_unit())) return {'Q', 'F', image};
  // The lists returned here end at image or before, so entries on the diagonal of a mirrored
  // member keep Q and F.
  return {'P', 'H', image};
}

// 21 elements: those behind whole fours round in a way of their own.
static constexpr index_t order = 21;

template <class T> static std::vector<T> with_unit_diagonal(std::vector<T> y, const std::vector<T> &x) {
  // Elements 0 to 19 are fused and element 20 takes form H, which differs from F for complex
  // values alone.
  for (index_t i = 0; i < order; ++i) y[i] = add(i < order / 4 * 4 ? 'F' : 'H', y[i], alpha<T>, x[i]);
  return y;
}

template <class T> void check_par(member me, par_kernel<T> kernel) {
  const auto x = rough_numbers<T>(order, 2), start = rough_numbers<T>(order, 3);
  const guarded<T> in(x, 1);
  // Long rows and mixed ones, below and above what is walked at once.
  for (const auto &[count, in_rows] : {std::pair{64, false}, {65, true}, {129, false}, {1100, true}, {1100, false}}) {
    const entry_list<T> all = rough_entries<T>(me, order, count, in_rows);
    const stored_entries<T> a(all, me.base);
    const bool ranged = takes_range(me);
    for (const index_t first : {1, 4}) {
      // With first at 4 a range leaves out three entries at the front and one at the back. Members
      // without a range get the full list both times.
      const index_t last = ranged ? count - (first == 4) : count, from = ranged ? first : 1;
      // -5 is passed as the count when a range is given, so the kernel must go by the range alone.
      const index_t entries = last + 1 - from, nonsense = -5;
      std::vector<T> want = start;
      for (index_t e = from; e <= last; ++e) add_entry(me, rounding_of<T>(me, entries), all[e - 1], alpha<T>, x, want);
      // Comes after all entries, as the order of the additions decides the last bits.
      if (me.is_unit()) want = with_unit_diagonal(want, x);
      guarded<T> y(start, 1);
      kernel(ranged ? &first : nullptr, ranged ? &last : nullptr, me.is_unit() ? &order : nullptr, nullptr, &alpha<T>,
             a.values, a.rows, a.columns, ranged ? &nonsense : &last, in, y);
      ASSERT_TRUE(same_bits(y.values(), want)) << count << " entries from " << first;
    }
  }
  // Range 1 to 0 and count 0 are both empty, so whichever the member goes by, it must leave the
  // null arrays alone; a unit diagonal is still added.
  const index_t none = 0, one = 1;
  guarded<T> y(start);
  kernel(&one, &none, &order, nullptr, &alpha<T>, nullptr, nullptr, nullptr, &none, in, y);
  EXPECT_TRUE(same_bits(y.values(), me.is_unit() ? with_unit_diagonal(start, x) : start)) << "no entries";
}

template <class T> void check_seq(member me, seq_kernel<T> kernel) {
  const auto x = rough_numbers<T>(order, 2), start = rough_numbers<T>(order, 3);
  const index_t count = 100;
  const entry_list<T> all = rough_entries<T>(me, order, count, false);
  const stored_entries<T> a(all, me.base);
  guarded<T> y(start, 1);
  if (me.is_unit()) {
    kernel(&order, nullptr, &alpha<T>, nullptr, nullptr, nullptr, nullptr, guarded<T>(x, 1), y);
    for (index_t i = 0; i < order; ++i) {
      const T want = sum_of(start[i], product_of(alpha<T>, x[i])), got = y.values()[i];
      for (int p = 0; p < parts<T>; ++p) {
        real_of<T> a[2], b[2];
        // Copying the bytes gives the parts of real and complex values alike. A real value fills
        // just the first place, and p stops at parts<T>.
        std::memcpy(a, &got, sizeof got), std::memcpy(b, &want, sizeof want);
        EXPECT_NEAR(a[p], b[p], 1e-6) << i;
      }
    }
  } else {
    std::vector<T> want = start;
    const rounding how = is_z<T> ? rounding{'P', 'H'} : rounding{};
    for (const auto &e : all) add_entry(me, how, e, alpha<T>, x, want);
    kernel(nullptr, nullptr, &alpha<T>, a.values, a.rows, a.columns, &count, guarded<T>(x, 1), y);
    EXPECT_TRUE(same_bits(y.values(), want));
  }
}

#define CHECK_PAR(T, name)                                                                                             \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_par<T>(member_named(#name), ZELK_SPBLAS(name##__mvout_par));                                                 \
  }
#define CHECK_SEQ(T, name)                                                                                             \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_seq<T>(member_named(#name), ZELK_SPBLAS(name##__mvout_seq));                                                 \
  }
TEST(coo_mv, shares) { ZELK_COO_PRODUCTS(CHECK_PAR); }
TEST(coo_mv, diagonals) { ZELK_COO_DIAGONALS(CHECK_SEQ); }

} // namespace zelk::ZELK_WIDTH::test

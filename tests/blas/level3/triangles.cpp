// Products of real matrices with small triangles and with packed ones, in whole numbers against plain loops.
#include <gtest/gtest.h>

#include "core/zelk_core_settings.h"
#include "tests/support/guarded.h"
#include "tests/support/matrix.h"
#include "zelk_avx2/level3.h"

namespace zelk::test {

template <class R> struct real_triangles;
template <> struct real_triangles<float> {
  static constexpr auto full = zelk_blas_avx2_xstrmm;
  static constexpr auto packed = zelk_blas_avx2_xsptrmm;
};
template <> struct real_triangles<double> {
  static constexpr auto full = zelk_blas_avx2_xdtrmm;
  static constexpr auto packed = zelk_blas_avx2_xdptrmm;
};
template <class R> class real_products : public testing::Test {};
using real_types = testing::Types<float, double>;
TYPED_TEST_SUITE(real_products, real_types);

namespace {

// One call. NaN stands wherever nothing may be read.
template <class R> struct triangle_product {
  char side, uplo, trans, diag;
  int64_t m, n, order, ldb;
  R alpha;
  guarded<R> full, packed, b;
  std::vector<R> want;

  triangle_product(const char *letters, int64_t m, int64_t n, R alpha)
      : side(letters[0]), uplo(letters[1]), trans(letters[2]), diag(letters[3]), m(m), n(n), order(side == 'L' ? m : n),
        ldb(m + 2), alpha(alpha), full(nans<R>(order * order)), packed(order * (order + 1) / 2),
        b(whole_numbers<R>(ldb * (n - 1) + m, 2, 2)) {
    std::vector<R> whole(order * order);
    const std::vector<R> values = whole_numbers<R>(packed.size(), 1, 2);
    int64_t at = 0;
    for (int64_t j = 0; j < order; ++j) {
      for (int64_t i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : order); ++i, ++at) {
        const bool one = i == j && diag == 'U';
        whole[i + j * order] = one ? 1 : values[at];
        full[i + j * order] = packed[at] = one ? nans<R>(1)[0] : values[at];
      }
    }
    const std::vector<R> old = b.values();
    const matrix_view<R> a{whole.data(), order, trans}, x{old.data(), ldb};
    want = multiplied<R>(m, n, order, alpha, side == 'L' ? a : x, side == 'L' ? x : a, 0, old, ldb);
  }
  bool multiplies_full() {
    real_triangles<R>::full(&side, &uplo, &trans, &diag, &m, &n, &alpha, full, &order, b, &ldb);
    return b.values() == want;
  }
  bool multiplies_packed() {
    real_triangles<R>::packed(&side, &uplo, &trans, &diag, &m, &n, &alpha, packed, b, &ldb);
    return b.values() == want;
  }
};

} // namespace

static const char *const forms[] = {"LUNN", "LUTN", "LLNU", "LLCU", "RUNN", "RUTN", "RLNU", "RLTU"};

TYPED_TEST(real_products, small_triangles) {
  for (const char *form : forms) {
    for (int64_t order = 1; order <= 11; ++order) {
      for (int64_t across = 1; across <= 17; across += order % 3 + 1) {
        const int64_t m = form[0] == 'L' ? order : across, n = form[0] == 'L' ? across : order;
        for (const int alpha : {1, -3})
          EXPECT_TRUE(triangle_product<TypeParam>(form, m, n, alpha).multiplies_full()) << form << m << 'x' << n;
      }
    }
  }
}

TYPED_TEST(real_products, packed_triangles) {
  for (const char *form : forms) {
    const bool left = form[0] == 'L';
    for (const auto &[order, across] : {std::pair<int64_t, int64_t>{1, 1},
                                        {3, 9},
                                        {4, 4},
                                        {22, 3},
                                        {37, 6},
                                        {129, 7},
                                        {left ? 5 : 1025, left ? 1001 : 5},
                                        {left ? 1300 : 129, left ? 4 : 1030}}) {
      if (order * across > 3000 && form[3] == 'U') continue; // those without it have all directions
      const int64_t m = left ? order : across, n = left ? across : order;
      triangle_product<TypeParam> x(form, m, n, 2), without_memory(x);
      EXPECT_TRUE(x.multiplies_packed()) << form << m << 'x' << n;
      zelk_core_refuse_allocations(1);
      EXPECT_TRUE(without_memory.multiplies_packed()) << form << m << 'x' << n << " without memory";
      zelk_core_refuse_allocations(0);
    }
  }
  // Nothing is read for alpha = 0, and nothing done for an empty B.
  triangle_product<TypeParam> x("LUNN", 5, 6, 0);
  const int64_t none = 0;
  real_triangles<TypeParam>::packed("L", "U", "N", "N", &x.m, &none, &x.alpha, nullptr, x.b, &x.ldb);
  EXPECT_FALSE(x.b.values() == x.want);
  real_triangles<TypeParam>::packed("L", "U", "N", "N", &x.m, &x.n, &x.alpha, nullptr, x.b, &x.ldb);
  EXPECT_TRUE(x.b.values() == x.want);
}

} // namespace zelk::test

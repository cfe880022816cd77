// Real matrices with blocks of size 2 and 3 times vectors, to the last bit by their formulas.
#include <algorithm>

#include "storage/mv_cases.h"
#include "tests/sparse/blocks/kinds.h"
#include "tests/sparse/blocks/model.h"
#include "tests/sparse/blocks/small_formulas.h"

namespace zelk::test::ZELK_WIDTH {

// Works out y for sparse matrices of 2 by 2 and 3 by 3 blocks and holds the library's products
// against it. A case is a matrix kind with an operation and a layout, and its name of eight
// letters selects the formulas. From these, small_model goes through the block rows: it either
// gathers a row into separate sums or also spreads blocks into y at their columns, then joins the
// sums at the row's end. The order of additions is part of the expectation, since another order
// rounds differently. Signs of zeros are tested apart, by direct calls of the kernels.
struct small_product : matrix_kind {
  int32_t operation, layout;

  mv_case how() const { return find_mv_case(false, operation, descr); }
  bool lower() const { return how().side == mv_side::lower; }

  // As in the patterns of the formulas.
  template <class T> std::string name() const {
    const auto [type, fill, diag] = descr;
    const bool any_triangle = type == sparse_triangular || type == sparse_block_triangular;
    // Each letter is found by the distance from the first constant of its group, so those
    // constants must follow one another in this order. A symmetric lower non-unit matrix of
    // doubles, transposed, by rows, in size 2 with 8-byte indices is 8dTSLNR2.
    return {wide_index ? '8' : '4',
            sizeof(T) == 4 ? 's' : 'd',
            "NTC"[operation - sparse_as_is],
            "GSHT?B"[type - sparse_general],
            "LUF"[(any_triangle ? std::min<int32_t>(fill, sparse_upper) : fill) - sparse_lower],
            "NU"[diag - sparse_non_unit],
            layout == sparse_row_major ? 'R' : 'C',
            char('0' + size)};
  }
};

template <class Test> static void for_each_product(const Test &test) {
  for (const index_t size : {2, 3}) {
    for_each_kind(size, [&](const matrix_kind &me) {
      if (me.descr.type == sparse_diagonal || me.descr.type == sparse_block_diagonal) return;
      for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
        for (const int32_t layout : {sparse_row_major, sparse_column_major}) test(small_product{me, operation, layout});
      }
    });
  }
}

// Blocks in rows of many lengths, some without a diagonal block, others empty.
static bool is_stored(index_t row, index_t column) {
  // As 7 and 19 have no common factor, the test below picks exactly length of 19 columns, before
  // diagonal blocks are dropped. Row 0 is empty, row 3 gets 15 % 11 = 4 blocks, and row 1 gets 19
  // less its diagonal block.
  const index_t length = row % 4 == 1 ? 19 : (row * 5) % 11;
  return (column * 7 + row) % 19 < length && (row != column || row % 3 != 1);
}

// ---- a number at a time ----

// A block row's sums: of diagonal blocks that count by elements, and of the others.
template <class T> struct row_model {
  T own[3] = {}, others[3] = {};
};

template <class T> struct small_model {
  const small_product &me;
  const stored_matrix<T> &stored;
  const std::vector<T> &x;
  // Must stay ahead of the formulas, which are looked up by this name while the members are
  // initialized in order.
  const std::string name = me.name<T>();
  const mv_case how = me.how();
  const int n = me.size;
  const bool gathers = how.form == mv_form::gather, mirrors = how.form == mv_form::mirror;
  const bool general = how.side == mv_side::whole && !how.unit;
  // One triangle of a symmetric matrix: these add to y at a row's end, others at once.
  const bool sums_first = mirrors && n == 2 && !how.unit && (!is_single<T> || (!how.conj_own && !how.conj_spread));
  const formulas diagonal{diagonal_formulas, name}, own{own_formulas, name}, all{general_formulas, name},
      lane{lane_formulas, name}, diagonal_lane{diagonal_lane_formulas, name}, spread{spread_formulas, name};

  int64_t column(int64_t p) const { return stored.indices[p] - stored.how.base; }
  // Tells whether a stored block takes part. With a unit diagonal that counts by blocks, the whole
  // diagonal block is left out and expected adds x in its place. Otherwise a one-sided case takes
  // its triangle with the diagonal.
  bool counts(int64_t i, int64_t p) const {
    const int64_t j = column(p);
    if (i == j && how.unit && !me.by_elements()) return false;
    return how.side == mv_side::whole || (me.lower() ? j <= i : j >= i);
  }
  formula_values<T> values(int64_t p, int64_t segment, const T *y) const {
    return {&stored.values[p * n * n], &x[segment * n], y, n, me.layout != sparse_row_major, me.lower()};
  }

  void add(const formulas &how_block, int64_t p, bool is_diagonal, row_model<T> &sums) const {
    // With ones, only one row of a gathered triangle keeps its diagonal block apart.
    const auto at = [&](int r) -> T & {
      // The rows of one block may go to different sums. In a gathered lower triangle with ones,
      // row 0 goes to own and the rest to others; in an upper one, the last row goes to own. Hence
      // the old values are collected per row first and written back the same way.
      const bool apart = !gathers || !how.unit || r == (me.lower() ? 0 : n - 1);
      return (is_diagonal ? apart : mirrors && !sums_first) ? sums.own[r] : sums.others[r];
    };
    T y[3];
    for (int r = 0; r < n; ++r) y[r] = at(r);
    how_block.apply(values(p, column(p), y), y);
    for (int r = 0; r < n; ++r) at(r) = y[r];
  }

  // The row's sums, and whether it has a diagonal block that counts by elements.
  bool gather(int64_t i, int64_t p, int64_t end, row_model<T> &sums) const {
    const bool triangular = me.descr.type == sparse_triangular, wants_8 = is_single<T> && !me.lower();
    // The parity is that of all stored blocks in the row, whether they count or not.
    const bool odd = (end - p) % 2, has_lanes = wide_index && n == 2 && !(triangular && how.unit);
    const int lanes = general || (triangular && !wants_8) ? 4 : 8;
    std::vector<row_model<T>> side_by_side(lanes);
    bool met_diagonal = false;
    const auto add_block = [&](const formulas &block, const formulas &triangle, int64_t p, row_model<T> &to) {
      if (!counts(i, p)) return;
      const bool is_diagonal = column(p) == i && triangular;
      add(is_diagonal ? triangle : block, p, is_diagonal, to);
      met_diagonal |= is_diagonal;
    };
    // Lanes go by stored position: a block that does not count still uses up its lane. A row of 19
    // blocks with 4 lanes makes four passes and leaves 3 blocks for the loop at the end; 8 lanes
    // make two passes and leave 3 as well.
    for (; has_lanes && end - p >= lanes; p += lanes) {
      for (int l = 0; l < lanes; ++l) add_block(lane, diagonal_lane, p + l, side_by_side[l]);
    }
    for (int r = 0; r < n; ++r) {
      std::vector<T> own, others;
      // Here lane is one lane's sums and hides the formulas of that name. Own and others are
      // joined separately, because expected adds them to each other only at the row's end.
      for (const auto &lane : side_by_side) own.push_back(lane.own[r]), others.push_back(lane.others[r]);
      sums.own[r] = meet(own), sums.others[r] = meet(others);
    }
    for (; p < end; ++p) {
      // With 32-bit indices, a general row of 5 blocks of size 2 takes blocks 0 to 3 by the
      // general formulas and block 4 by the fused ones.
      const bool fuses = n == 2 && !wide_index && odd && p == end - 1;
      add_block(general && !fuses ? all : own, diagonal, p, sums);
    }
    return met_diagonal;
  }

  std::vector<T> expected(T alpha, T beta, std::vector<T> y) const {
    for (int64_t i = 0; i < stored.lines; ++i) {
      const int64_t begin = stored.starts[i] - stored.how.base, end = stored.ends[i] - stored.how.base;
      row_model<T> sums;
      bool met_diagonal = false;
      if (gathers) {
        met_diagonal = gather(i, begin, end, sums);
      } else {
        // Here own continues from y instead of zero. The copy stays valid through the row: where
        // own is used at the end, diagonal blocks are not spread, so nothing else writes to these
        // elements of y.
        if (!sums_first) std::copy_n(&y[i * n], n, sums.own);
        for (int64_t p = begin; p < end; ++p) {
          const bool is_diagonal = column(p) == i && me.by_elements();
          if (!counts(i, p)) continue;
          if (is_diagonal || mirrors) add(is_diagonal ? diagonal : own, p, is_diagonal, sums);
          met_diagonal |= is_diagonal;
          // The transposed part: x comes from this row and the result goes to the block's column.
          // Later rows see these changes in y, so rows must be handled in order.
          if (!is_diagonal) spread.apply(values(p, i, &y[column(p) * n]), &y[column(p) * n]);
        }
      }
      for (int r = 0; r < n; ++r) {
        T &to = y[i * n + r];
        // A unit diagonal adds x here unless a diagonal block's formula has already done so.
        // Without ones the addend is -0.0, which leaves every sum as it is; +0.0 would turn a sum
        // of -0.0 into +0.0.
        const T ones = how.unit && !met_diagonal ? x[i * n + r] : T(-0.0), own = sums.own[r], others = sums.others[r];
        if (gathers)
          to = scaled(alpha, (own + others) + ones, beta, to);
        else
          to = (sums_first ? (to + own) + others : me.by_elements() ? own : to) + ones;
      }
    }
    return y;
  }
};

TEST(small_real_blocks, are_summed_by_their_formulas) {
  const auto test = [&]<class T>(T, const small_product &me) {
    const index_t n = 19 * me.size;
    const auto x = rough_numbers<T>(n, 9), y = rough_numbers<T>(n, 10), scalars = rough_numbers<T>(2, 11);
    const auto a = fill_blocks(me, 19, 19, rough_numbers<T>(size_t(n) * n, me.size), is_stored);
    // Index base and order change along with the case instead of multiplying the cases: size 2
    // counts from 1, size 3 from 0, and unit diagonals come with the reversed storage.
    const stored_matrix<T> stored(a, {.format = sparse_bsr,
                                      .base = me.size == 2,
                                      .block_size = me.size,
                                      .block_layout = me.layout,
                                      .reversed = me.descr.diag == sparse_unit});
    guarded<T> result(y, 1);
    const guarded<T> vector(x, 1);
    EXPECT_EQ(run(stored, me.descr, me.operation, scalars[0], vector.data(), scalars[1], result.data(), 19),
              sparse_success);
    EXPECT_TRUE(same_bits(result.values(), small_model<T>{me, stored, x}.expected(scalars[0], scalars[1], y)))
        << me.name<T>();
  };
  for_each_product([&](const small_product &me) { test(float{}, me), test(double{}, me); });
}

// Element 1 of y after a product with one diagonal block, all entries alike.
template <class T>
static T multiply_zeros(const small_product &me, T entry, const std::vector<T> &x, T beta, std::vector<T> y) {
  const index_t starts[] = {0, 1}, column = 0;
  const std::vector<T> block(9, entry);
  EXPECT_EQ(mv_kernels<T>::by_blocks(0, 1, 0, starts, starts + 1, &column, block.data(), 1, beta, x.data(), y.data(),
                                     me.operation, me.descr, me.layout != sparse_row_major, me.size),
            sparse_success);
  // Holds for both zeros, as -0.0 equals 0. Only the sign bit that the caller reads tells them
  // apart.
  EXPECT_EQ(y[1], 0);
  return y[1];
}

TEST(small_real_blocks, keep_or_lose_the_sign_of_a_zero) {
  const auto is_negative = []<class T>(T zero) { return std::signbit(zero); };
  const auto test = [&]<class T>(T) {
    const std::vector<T> zeros(3), negative(3, -0.0);
    // Rows whose sums are zero stay as they are, if sums come before y at all.
    small_product symmetric{{{sparse_symmetric, sparse_lower, sparse_non_unit}, 2}, sparse_as_is, sparse_row_major};
    EXPECT_TRUE(is_negative(multiply_zeros<T>(symmetric, 1, zeros, 1, negative)));
    symmetric.size = 3;
    EXPECT_FALSE(is_negative(multiply_zeros<T>(symmetric, 1, zeros, 1, negative)));
    // Sums that vanish in the last step.
    const T tiny = std::numeric_limits<T>::min();
    const small_product triangle{
        {{sparse_block_triangular, sparse_lower, sparse_non_unit}, 3}, sparse_as_is, sparse_row_major};
    // Each product is -tiny * tiny, which is -2^-252 in single and -2^-2044 in double. Both are
    // too small even for a subnormal number, so nothing but the sign can survive.
    EXPECT_EQ(is_negative(multiply_zeros<T>(triangle, -tiny, {tiny, tiny, tiny}, 0, zeros)),
              !is_single<T> || wide_index);
  };
  test(float{}), test(double{});
  const small_product ones{{{sparse_symmetric, sparse_lower, sparse_unit}, 3}, sparse_as_is, sparse_column_major};
  // All terms are -0.0, and such a sum stays -0.0 in any order. A positive result means that a
  // +0.0 has entered, which is expected with 8-byte indices only.
  EXPECT_EQ(is_negative(multiply_zeros<double>(ones, 1, {-0.0, -0.0, -0.0}, 1, {-0.0, -0.0, -0.0})), !wide_index);
}

} // namespace zelk::test::ZELK_WIDTH

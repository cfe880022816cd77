// Products with a dense matrix. A member's letters are values here: all members of a type and a layout share their
// code.
#include "spblas/coo/blocks.h"
#include "spblas/coo/forms.h"
#include "spblas/dense_sides.h"
#include "storage/turned.h"
#include "zelk_avx2/spblas_coo.h"

namespace zelk::ZELK_WIDTH {

static diagonal_range used_diagonals(member me) {
  constexpr index_t far = std::numeric_limits<index_t>::max();
  if (me.kind == matrix_kind::general) return {-far, far};
  if (me.kind == matrix_kind::diagonal) return {0, 0};
  const bool is_strict = me.is_unit() || me.kind == matrix_kind::skew;
  return me.is_lower() ? diagonal_range{-far, -index_t(is_strict)} : diagonal_range{is_strict, far};
}

// Which columns are half fused. They go in groups: the first of each is, and so are those behind the last whole group.
struct column_groups {
  int64_t size; // 1: all are half fused, 0: none is
  int64_t whole;
  column_groups(int64_t size, int64_t columns) : size(size), whole(size ? columns / size * size : columns) {}
  bool is_half_fused(int64_t i) const { return i >= whole || (size && i % size == 0); }
};

// How the products of a call are rounded. With row-major matrices all is fused but Hermitian factors.
struct dense_rounding {
  bool rounds_factor;  // complex: all products of alpha·a; those of half fused columns always are
  bool rounds_product; // real: t·b before it is added; mirror images are always fused
  column_groups entry, image;
};

template <class T> static dense_rounding rounding_of(member me, int64_t count, int64_t m, int64_t columns) {
  using enum matrix_kind;
  const bool by_columns = me.layout == layout::column_major, is_hermitian = me.kind == hermitian;
  const bool is_pair = columns == 2 && count > 2 * m;
  dense_rounding how{is_hermitian, false, {0, columns}, {0, columns}};
  if (!by_columns) return how;
  const bool is_stored_symmetric = me.kind == symmetric && !me.is_unit();
  if constexpr (!is_complex<T>) {
    how.rounds_product = is_stored_symmetric || (me.kind == general && count > 64 && !is_pair);
  } else if (!me.is_single()) {
    how.rounds_factor = me.kind != diagonal && (!is_stored_symmetric || !wide_index);
    if (me.kind == general)
      how.entry = {is_pair ? 2 : 8, columns};
    else if (me.kind == diagonal)
      how.entry = {4, columns};
    else if (me.kind == triangular || me.kind == skew || me.is_unit())
      how.entry = {1, columns};
    else if (is_stored_symmetric && !wide_index)
      how.image = {1, columns};
  }
  return how;
}

enum class images { none, same, opposite };

// Column-major matrices are multiplied as many columns at a time.
template <class T> inline constexpr int most_columns = 128 / sizeof(T);

// `by_place`: what is rounded hangs on the column.
template <class T, layout order, bool by_place> struct coordinate_product : dense_sides<T, order> {
  coordinates<T> a;
  int64_t begin, end; // of the entries to add
  diagonal_range used;
  bool conjugates, is_hermitian;
  dense_rounding how;
  int64_t place = 0; // of the first column among those of the call

  // The lanes of columns that are half fused, if any can be, and whether a register from a column on has some.
  struct half_fused_lanes {
    static constexpr int count = by_place ? most_columns<T> : 0;
    int64_t of[2 * count + 2];
    bool any[count + 1];

    half_fused_lanes(const column_groups &groups, int64_t place) {
      for (int i = 0; i < count; ++i) of[2 * i] = of[2 * i + 1] = -int64_t(groups.is_half_fused(place + i));
      for (int i = 0; i < count; ++i) any[i] = of[2 * i] || (i + 1 < count && of[2 * i + 2]);
    }
  };

  // alpha·v or alpha·conj(v), throughout a register.
  template <class V> ZELK_INLINE V factor(V value, bool conjugated, bool fused) const {
    return is_complex<T> && conjugated ? scaled_entry<true>(this->alpha, value, fused)
                                       : scaled_entry(this->alpha, value, fused);
  }

  // The entries of one row that lie together, from `begin` to `end` - 1. C's part of the row stays in registers.
  template <images with, class V, int n> ZELK_INLINE void add_run(abreast<V, n>, int64_t j, index_t row, int64_t begin,
                                                                  int64_t end, const half_fused_lanes &entries,
                                                                  const half_fused_lanes &mirrored) const {
    using S = abreast<V, n>;
    const auto each = [](const auto &of) __attribute__((always_inline)) { return each_abreast<V, n>(of); };
    // c + t·b for register r, where `half` is what t is in half fused lanes.
    const auto add = [&](V c, V t, V half, V b, const half_fused_lanes &lanes_of, int r)
        __attribute__((always_inline)) {
      const V sum = plain_step::add<T, false>(c, t, b);
      if constexpr (by_place) {
        const int64_t column = j + r * int64_t(sizeof(V) / sizeof(T));
        if (lanes_of.any[column])
          return load<reg<int64_t, lanes<V>>>(lanes_of.of + 2 * column) ? add_half_fused<T>(c, b, half) : sum;
      }
      return sum;
    };

    S sum = each([&](int r) __attribute__((always_inline)) { return this->template load_c<V>(row, j, r); }), own{};
    if constexpr (with != images::none)
      own = each([&](int r) __attribute__((always_inline)) { return this->template load_b<V>(row, j, r); });
    for (int64_t p = begin; p < end; ++p) {
      const index_t column = a.columns[p];
      if (!used.has(column, row)) continue;
      const V value = broadcast_element<V>(T(anywhere(a.values)[p]));
      if (with == images::same && column == row) {
        V t = factor(value, conjugates, true);
        if constexpr (is_complex<T>) {
          if (is_hermitian) t = real_parts(value) * broadcast_element<V>(this->alpha);
        }
        sum = each([&](int r) __attribute__((always_inline)) {
          return !is_complex<T> && how.rounds_product ? sum.of[r] + t * own.of[r]
                                                      : plain_step::add<T, false>(sum.of[r], t, own.of[r]);
        });
        continue;
      }
      const V t = factor(value, conjugates, !how.rounds_factor);
      const V half = by_place ? factor(value, conjugates, false) : t;
      sum = each([&](int r) __attribute__((always_inline)) {
        const V b = this->template load_b<V>(column, j, r);
        if constexpr (!is_complex<T>) {
          if (how.rounds_product) return sum.of[r] + t * b;
        }
        return add(sum.of[r], t, half, b, entries, r);
      });
      if constexpr (with == images::same) {
        const V image = is_hermitian ? factor(value, true, false) : t;
        this->store_c(column, j, each([&](int r) __attribute__((always_inline)) {
                        return add(this->template load_c<V>(column, j, r), image, image, own.of[r], mirrored, r);
                      }));
      } else if constexpr (with == images::opposite) {
        this->store_c(column, j, each([&](int r) __attribute__((always_inline)) {
                        return subtract_product<T, false>(this->template load_c<V>(column, j, r), t, own.of[r]);
                      }));
      }
    }
    this->store_c(row, j, sum);
  }

  template <images with> ZELK_INLINE void fetch(index_t row, index_t column) const {
    for (int64_t j = this->c.first; j < this->c.last; j += 64 / sizeof(T)) {
      __builtin_prefetch(this->c.element(row, j));
      __builtin_prefetch(this->b.element(column, j));
      if (with == images::none) continue;
      __builtin_prefetch(this->c.element(column, j));
      __builtin_prefetch(this->b.element(row, j));
    }
  }

  // run(row, begin, end) for all entries that count, in their order: those of a row that lie together are one run,
  // with others that don't count among them.
  template <images with, class Run> ZELK_INLINE void for_runs(const Run &run) const {
    for (int64_t p = begin; p < end;) {
      const index_t row = a.rows[p];
      if (!used.has(a.columns[p], row)) {
        ++p;
        continue;
      }
      int64_t next = p + 1;
      while (next < end && a.rows[next] == row) ++next;
      if (order == layout::row_major && next == p + 1 && next + 32 < end)
        fetch<with>(a.rows[next + 32], a.columns[next + 32]); // rows in no order
      run(row, p, next);
      p = next;
    }
  }

  template <images with> void add_entries() const {
    // Eight columns of column-major matrices. Images take registers, too.
    constexpr int tile = order != layout::row_major ? sizeof(T) / 4 : with == images::none ? 4 : 2;
    const half_fused_lanes entries(how.entry, place), mirrored(how.image, place);
    if constexpr (order == layout::row_major) {
      for_runs<with>([&](index_t row, int64_t begin, int64_t end) __attribute__((always_inline)) {
        this->template for_columns<tile>([&](auto none, int64_t j) __attribute__((always_inline)) {
          add_run<with>(none, j, row, begin, end, entries, mirrored);
        });
      });
    } else {
      this->template for_columns<tile>([&](auto none, int64_t j) __attribute__((always_inline)) {
        for_runs<with>([&](index_t row, int64_t begin, int64_t end) __attribute__((always_inline)) {
          add_run<with>(none, j, row, begin, end, entries, mirrored);
        });
      });
    }
  }
  void add_entries(member me) const {
    if (me.kind == matrix_kind::skew)
      add_entries<images::opposite>();
    else if (me.is_mirrored())
      add_entries<images::same>();
    else
      add_entries<images::none>();
  }
};

// Column-major matrices: block by block of the entries. Where these outweigh the rows that they reach, some columns lie
// side by side meanwhile. C has `rows` rows.
template <class T, bool by_place> static void
multiply_blocks(const coordinate_product<T, layout::column_major, by_place> &sides, member me, int64_t rows) {
  const int64_t count = sides.end, first = sides.c.first, last = sides.c.last;
  const auto add_gathered = [&](int64_t begin, int64_t end) {
    auto p = sides;
    p.begin = begin;
    p.end = end;
    for (int64_t j = first; j < last; j += most_columns<T>) {
      p.b = {sides.b.element(0, j), sides.b.ld};
      p.c = {sides.c.element(0, j), sides.c.ld, 0, std::min<int64_t>(most_columns<T>, last - j)};
      p.place = j - first;
      p.add_entries(me);
    }
  };
  if (last - first < 8 || count < 4 * rows) {
    sides.template scale_c<true>(rows);
    return add_gathered(0, count);
  }

  coordinate_product<T, layout::row_major, by_place> p{{sides.alpha, nullptr, 0, nullptr, 0, sides.beta, 0, 0, 0},
                                                       sides.a,
                                                       0,
                                                       0,
                                                       sides.used,
                                                       sides.conjugates,
                                                       sides.is_hermitian,
                                                       sides.how};
  // Rows of C are scaled when a block reaches them, so that they are near. What is left over of four is rounded in its
  // own way, but only at the end.
  dense_sides<T, layout::column_major> unscaled = sides;
  const auto scale_until = [&](int64_t row) {
    const int64_t done = unscaled.first_row - sides.first_row, next = std::min((row + 63) / 64 * 64, rows);
    if (next <= done) return;
    unscaled.template scale_c<true>(next - done);
    unscaled.first_row += next - done;
  };
  for (; p.begin < count; p.begin = p.end) {
    const entry_block block = block_from(p.begin, p.a, count, p.used, me.is_mirrored());
    p.end = block.end;
    if (block.rows.is_empty()) continue;
    scale_until(block.rows.end - sides.first_row);
    const auto add = [&](int64_t j, int64_t columns, const T *b, T *c, int64_t ld) {
      p.b = {b - block.columns.begin * ld, ld};
      p.c = {c - block.rows.begin * ld, ld, 0, columns};
      p.place = j - first;
      p.add_entries(me);
    };
    const bool pays = 2 * block.lines() <= p.end - p.begin;
    if (!pays || !multiply_side_by_side(block.columns, block.rows, sides.b, sides.c, true, most_columns<T>, add))
      add_gathered(p.begin, p.end);
  }
  scale_until(rows);
}

// Adds alpha·B for m rows. Which elements are half fused hangs on whether there were entries; of single complex numbers
// none is.
template <class T, layout order>
static void add_unit_diagonal(const dense_sides<T, order> &p, member me, int64_t m, bool has_entries) {
  constexpr bool all_fused = is_single<T>;
  const int64_t first = p.c.first, n = p.c.last - first, eights = n / 8 * 8;
  const auto add_line = [&](int64_t row, int64_t j, int64_t length, int64_t fused) {
    add_scaled(length, all_fused ? length : fused, p.alpha, p.b.element(p.first_row + row, j),
               p.c.element(p.first_row + row, j));
  };
  if constexpr (order == layout::row_major) {
    for (int64_t i = 0; i < m; ++i) {
      if (has_entries) {
        add_line(i, first, eights, 0);
        add_line(i, first + eights, n - eights, i < m / 4 * 4 ? n : 0);
      } else {
        add_line(i, first, n, n / 4 * 4);
      }
    }
  } else {
    for (int64_t j = 0; j < n; ++j) {
      const bool is_inner = !has_entries                         ? j < eights && j % 8 > 0
                            : me.kind == matrix_kind::triangular ? j < n / 4 * 4 && (j % 4 == 1 || j % 4 == 2)
                                                                 : false;
      add_line(0, first + j, m, is_inner ? m : m / 4 * 4);
    }
  }
}

template <class T, layout order>
static void multiply(member me, const index_t *first, const index_t *last, const index_t *m, const index_t *k,
                     const T *alpha, const T *val, const index_t *rowind, const index_t *colind, const index_t *nnz,
                     const T *b, const index_t *ldb, T *c, const index_t *ldc, const T *beta) {
  const int64_t begin = int64_t(*first) - 1, end = *last;
  if (end <= begin) return;
  const bool is_triangular = me.kind == matrix_kind::triangular;
  const bool is_identity = me.kind == matrix_kind::diagonal && me.is_unit();
  const int64_t rows = is_triangular && !me.is_unit() ? 0 : *m, count = is_identity ? 0 : *nnz;
  const int64_t scaled_rows = is_triangular ? *k : rows;
  // Only double complex numbers, column-major, are rounded by their column.
  constexpr bool by_place = std::is_same_v<T, zelk_complex_double> && order == layout::column_major;
  const coordinate_product<T, order, by_place> p{{*alpha, b, *ldb, c, *ldc, *beta, me.base, begin, end},
                                                 {val, rowind, colind, index_t(me.base)},
                                                 0,
                                                 count,
                                                 used_diagonals(me),
                                                 me.is_conjugated(),
                                                 me.kind == matrix_kind::hermitian,
                                                 rounding_of<T>(me, count, rows, end - begin)};
  if constexpr (order == layout::row_major) {
    p.template scale_c<true>(scaled_rows);
    p.add_entries(me);
  } else {
    multiply_blocks(p, me, scaled_rows);
  }
  if (me.is_unit()) add_unit_diagonal<T, order>(p, me, rows, count > 0);
}

} // namespace zelk::ZELK_WIDTH

#define DEFINE(T, name)                                                                                                \
  void ZELK_SPBLAS(name##__mmout_par) ZELK_COO_MMOUT_ARGS(zelk::ZELK_WIDTH::index_t, T) {                              \
    constexpr zelk::member me = zelk::member_named(#name);                                                             \
    zelk::ZELK_WIDTH::multiply<T, me.layout>(me, first, last, m, k, alpha, val, rowind, colind, nnz, b, ldb, c, ldc,   \
                                             beta);                                                                    \
  }
ZELK_COO_PRODUCTS(DEFINE)
ZELK_COO_DIAGONALS(DEFINE)

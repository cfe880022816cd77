// Products with a dense matrix. A member's letters are values here: all members of a type and a layout share their
// code.
#include <limits>

#include "spblas/coo/forms.h"
#include "spblas/dense_sides.h"
#include "zelk_avx2/spblas_coo.h"

namespace zelk::ZELK_WIDTH {

// The diagonals of a matrix whose entries count: column - row lies between both, limits included.
struct diagonal_range {
  int64_t from, to;
  ZELK_INLINE bool has(index_t column, index_t row) const {
    const int64_t distance = int64_t(column) - row;
    return distance >= from && distance <= to;
  }
};
static diagonal_range used_diagonals(member me) {
  constexpr int64_t far = std::numeric_limits<int64_t>::max();
  if (me.kind == matrix_kind::general) return {-far, far};
  if (me.kind == matrix_kind::diagonal) return {0, 0};
  const bool is_strict = me.is_unit() || me.kind == matrix_kind::skew;
  return me.is_lower() ? diagonal_range{-far, -int64_t(is_strict)} : diagonal_range{is_strict, far};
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

template <class T, layout order> struct coordinate_product : dense_sides<T, order> {
  // Only double complex numbers, column-major, are rounded by their column.
  static constexpr bool by_place = std::is_same_v<T, zelk_complex_double> && order == layout::column_major;

  coordinates<T> a;
  int64_t count;
  diagonal_range used;
  bool conjugates, is_hermitian;
  dense_rounding how;

  // The lanes of a tile that are half fused, if any can be. It begins with column `place` of the call.
  template <class V, int n> struct half_fused_lanes {
    reg<int64_t, by_place ? sizeof(V) / 8 : 1> of[n];

    half_fused_lanes(const column_groups &groups, int64_t place) : of{} {
      if constexpr (by_place) {
        for (int i = 0; i < n * lanes<V>; ++i)
          of[i / lanes<V>][i % lanes<V>] = -int64_t(groups.is_half_fused(place + i / 2));
      }
    }
  };

  // alpha·v or alpha·conj(v), throughout a register.
  template <class V> ZELK_INLINE V factor(V value, bool conjugated, bool fused) const {
    return is_complex<T> && conjugated ? scaled_entry<true>(this->alpha, value, fused)
                                       : scaled_entry(this->alpha, value, fused);
  }

  // The entries of one row that lie together, from `begin` to `end` - 1. C's part of the row stays in registers.
  template <images with, class V, int n>
  ZELK_INLINE void add_run(abreast<V, n>, int64_t j, index_t row, int64_t begin, int64_t end) const {
    using S = abreast<V, n>;
    const auto each = [](const auto &of) __attribute__((always_inline)) { return each_abreast<V, n>(of); };
    // c + t·b, where `half` is what t is in half fused lanes.
    const auto add = [&](V c, V t, V half, V b, auto lanes) __attribute__((always_inline)) {
      V sum = plain_step::add<T, false>(c, t, b);
      if constexpr (by_place) sum = lanes ? add_half_fused<T>(c, b, half) : sum;
      return sum;
    };
    const half_fused_lanes<V, n> entry_lanes(how.entry, j - this->c.first), image_lanes(how.image, j - this->c.first);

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
        return add(sum.of[r], t, half, b, entry_lanes.of[r]);
      });
      if constexpr (with == images::same) {
        const V image = is_hermitian ? factor(value, true, false) : t;
        this->store_c(column, j, each([&](int r) __attribute__((always_inline)) {
                        return add(this->template load_c<V>(column, j, r), image, image, own.of[r], image_lanes.of[r]);
                      }));
      } else if constexpr (with == images::opposite) {
        this->store_c(column, j, each([&](int r) __attribute__((always_inline)) {
                        return subtract_product<T, false>(this->template load_c<V>(column, j, r), t, own.of[r]);
                      }));
      }
    }
    this->store_c(row, j, sum);
  }

  // run(row, begin, end) for all entries that count, in their order: those of a row that lie together are one run,
  // with others that don't count among them.
  template <class Run> ZELK_INLINE void for_runs(const Run &run) const {
    for (int64_t p = 0; p < count;) {
      const index_t row = a.rows[p];
      if (!used.has(a.columns[p], row)) {
        ++p;
        continue;
      }
      int64_t end = p + 1;
      while (end < count && a.rows[end] == row) ++end;
      run(row, p, end);
      p = end;
    }
  }

  template <images with> void add_entries() const {
    // Eight columns of column-major matrices. Images take registers, too.
    constexpr int tile = order != layout::row_major ? sizeof(T) / 4 : with == images::none ? 4 : 2;
    if constexpr (order == layout::row_major) {
      for_runs([&](index_t row, int64_t begin, int64_t end) __attribute__((always_inline)) {
        this->template for_columns<tile>([&](auto none, int64_t j) __attribute__((always_inline)) {
          add_run<with>(none, j, row, begin, end);
        });
      });
    } else {
      this->template for_columns<tile>([&](auto none, int64_t j) __attribute__((always_inline)) {
        for_runs([&](index_t row, int64_t begin, int64_t end)
                     __attribute__((always_inline)) { add_run<with>(none, j, row, begin, end); });
      });
    }
  }
};

// Adds alpha·B for m rows. Which elements are half fused hangs on whether there were entries; of single complex numbers
// none is.
template <class T, layout order>
static void add_unit_diagonal(const coordinate_product<T, order> &p, member me, int64_t m, bool has_entries) {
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
  const coordinate_product<T, order> p{{*alpha, b, *ldb, c, *ldc, *beta, me.base, begin, end},
                                       {val, rowind, colind, index_t(me.base)},
                                       count,
                                       used_diagonals(me),
                                       me.is_conjugated(),
                                       me.kind == matrix_kind::hermitian,
                                       rounding_of<T>(me, count, rows, end - begin)};
  p.template scale_c<true>(is_triangular ? *k : rows);
  if (me.kind == matrix_kind::skew)
    p.template add_entries<images::opposite>();
  else if (me.is_mirrored())
    p.template add_entries<images::same>();
  else
    p.template add_entries<images::none>();
  if (me.is_unit()) add_unit_diagonal(p, me, rows, count > 0);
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

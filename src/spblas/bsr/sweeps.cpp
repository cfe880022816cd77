// Gauss-Seidel sweeps: the triangle of all points, the diagonal included, is solved with in place. Matrices come by
// block rows, or by block columns; then the arrays are those of the transposed matrix, whose blocks are transposed,
// too.
#include "rounding/quotients.h"
#include "spblas/bsr/dense.h"
#include "storage/block_sums.h"
#include "zelk_avx2/spblas_bsr.h"

namespace zelk::ZELK_WIDTH {

template <class T> struct sweep {
  bool is_forward, divides;
  int64_t rows, count, ld;
  block_matrix<T> a;
  T *x;
};

// The blocks of a sorted row: those before the diagonal block, if there is one, and those behind it.
struct sorted_row {
  int64_t begin, diagonal, behind, end;
};
template <class T> static sorted_row sort_out(const block_matrix<T> &a, int64_t row) {
  const int64_t begin = a.begin(row), end = std::max(begin, a.end(row));
  int64_t p = begin;
  while (p < end && a.column(p) < row) ++p;
  return {begin, p, p + (p < end && a.column(p) == row), end};
}

// A block, whatever its layout.
template <class T> struct entries {
  const T *at;
  int64_t size, down, along;
  entries(const T *block, int64_t size, bool column_major)
      : at(block), size(size), down(column_major ? 1 : size), along(column_major ? size : 1) {}
  ZELK_INLINE const T *operator()(int64_t r, int64_t c) const { return at + r * down + c * along; }
};

// The blocks of a row. In large matrices each also asks for that in its place two rows later: hardware would fetch
// those that a sweep leaves out, too.
template <class T> struct blocks_of_row {
  const block_matrix<T> &a;
  bool column_major;
  int64_t ahead = 0; // in bytes
  blocks_of_row(const sweep<T> &s, int64_t row, bool column_major) : a(s.a), column_major(column_major) {
    const int64_t bytes = a.size * a.size * sizeof(T), later = s.is_forward ? row + 2 : row - 2;
    if (later >= 0 && later < s.rows && a.end(s.rows - 1) * bytes > 1 << 20)
      ahead = (a.begin(later) - a.begin(row)) * bytes;
  }
  ZELK_INLINE entries<T> operator()(int64_t p) const {
    if (ahead != 0) prefetch_behind(a.block(p), a.size * a.size, ahead);
    return {a.block(p), a.size, column_major};
  }
};

// Takes blocks of a row, times several vectors whose elements lie side by side, from the row's part of x. Or each, if
// they are transposed, from that of its column. Returns false, with nothing done, where single blocks are faster: with
// complex vectors, and with just as many as fill a register.
template <class T> static bool take_together(const sweep<T> &s, const blocks_of_row<T> &block, bool transposes,
                                             int64_t row, int64_t begin, int64_t end) {
  if constexpr (!is_complex<T>) {
    if (s.count == lanes<reg<T>>) return false;
    for (int64_t p = begin; p < end; ++p) block(p); // to have them fetched
    const block_product<T, layout::row_major> all{s.a, {s.x, s.ld}, {s.x, s.ld, 0, s.count}};
    add_blocks<term::fused, false>(all, T(-1), transposes, row, begin, end);
  }
  return !is_complex<T>;
}

// Takes B·x from y for `count` vectors, whose elements lie side by side. Every product is subtracted at once, those of
// the last column first if asked.
template <class Step, class T>
static void take_side_by_side(const entries<T> &b, bool last_first, const T *x, T *y, int64_t ld, int64_t count) {
  each_register<T>(0, count, [=]<class V>(V, int64_t k) {
    const auto take = [=]<int rows>(std::integral_constant<int, rows>, int64_t r) {
      V sums[rows];
#pragma GCC unroll 4
      for (int i = 0; i < rows; ++i) sums[i] = load<V>(y + (r + i) * ld + k);
      for (int64_t j = 0; j < b.size; ++j) {
        const int64_t c = last_first ? b.size - 1 - j : j;
        const V by = load<V>(x + c * ld + k);
#pragma GCC unroll 4
        for (int i = 0; i < rows; ++i)
          sums[i] = Step::template add<T, false>(sums[i], broadcast_from<V>(b(r + i, c)), by);
      }
#pragma GCC unroll 4
      for (int i = 0; i < rows; ++i) store(y + (r + i) * ld + k, sums[i]);
    };
    int64_t r = 0;
    for (; r + 4 <= b.size; r += 4) take(std::integral_constant<int, 4>{}, r);
    for (; r < b.size; ++r) take(std::integral_constant<int, 1>{}, r);
  });
}

// How the points inside a diagonal block are taken from each other: one product after another, or as a sum.
enum class inside { in_turn, last_first, by_lanes, by_4, in_eights };

// Solves with one triangle of a diagonal block, for vectors side by side.
template <class Step, bool conjugates, class T>
static void solve_inside(const sweep<T> &s, const entries<T> &d, inside how, bool by_reciprocal, T *x) {
  using Summed = subtracted<std::conditional_t<conjugates, conjugating<plain_step>, plain_step>>;
  for (int64_t k = 0; k < d.size; ++k) {
    const int64_t r = s.is_forward ? k : d.size - 1 - k, first = s.is_forward ? 0 : r + 1, end = first + k;
    const T own = s.divides ? load<T>(d(r, r)) : number<T>(1);
    const pivot<T> divisor(conjugates ? conjugate(own) : own, !is_complex<T> && !by_reciprocal);
    each_register<T>(0, s.count, [&]<class V>(V, int64_t v) {
      const auto taken = [&](V sum, int64_t c) __attribute__((always_inline)) {
        return Step::template add<T, false>(sum, broadcast_from<V>(d(r, c)), load<V>(x + c * s.ld + v));
      };
      V sum = load<V>(x + r * s.ld + v);
      int64_t c = first;
      if constexpr (std::is_same_v<V, element_register<T>>) {
        const auto terms = products_of<Summed>(at_steps<T>{d(r, 0), d.along}, at_steps<T>{x + v, s.ld});
        if (how == inside::by_lanes) sum = sum_row<plain_lines::order<T>()>(first, end, terms, sum), c = end;
        if (how == inside::by_4) sum = sum_row<rounded_by_4>(first, end, terms, sum), c = end;
      }
      if (how == inside::in_eights) {
        for (; end - c >= 8; c += 8) {
          V eight{};
          for (int64_t i = c; i < c + 8; ++i) eight = taken(eight, i);
          sum = sum + eight;
        }
      }
      for (; c < end; ++c) sum = taken(sum, how == inside::last_first ? first + end - 1 - c : c);
      store(x + r * s.ld + v, s.divides ? divisor.apply(sum) : sum);
    });
  }
}

// Real products are rounded before they are subtracted, complex ones fused.
struct rounded_reals {
  template <class T, bool, class V> static ZELK_INLINE V add(V sum, V a, V x) {
    return plain_step::add<T, !is_complex<T>>(sum, a, x);
  }
};

// Adds B·x to y for one vector, or takes it away. B is column-major, and of `known` size unless that is 0.
template <class Step, int known, class T>
static void add_columns(const T *block, int64_t size, bool last_first, const T *x, T *y) {
  if (known > 0) size = known;
  plain_lines::each_width<T>(0, size, [=]<class V>(V, int64_t i) {
    V sum = load<V>(y + i);
#pragma GCC unroll 8
    for (int64_t j = 0; j < size; ++j) {
      const int64_t c = last_first ? size - 1 - j : j;
      sum = Step::template add<T, false>(sum, load<V>(block + c * size + i), broadcast_from<V>(x + c));
    }
    store(y + i, sum);
  });
}

// ---- by rows ----

// Adds rows `first` to `first` + `count` - 1 of B·x to sums.
template <int base, class T>
static void add_rows(const entries<T> &b, int64_t first, int64_t count, const T *x, T *sums) {
  using E = element_register<T>;
  constexpr bool is_s1 = std::is_same_v<T, float> && base == 1;
  constexpr row_sum order = base == 0              ? plain_lines::order<T>()
                            : is_complex<T>        ? rounded_by_4
                            : is_s1 && !wide_index ? half_rounded_by_lanes<T>
                                                   : folded_blocks<T>;
  for (int64_t r = 0; r < count; ++r) {
    const T *const line = b(first + r, 0);
    E sum = load<E>(sums + r);
    const auto add = [&]<class A>(A a) {
      if (b.size != 5) return sum_row<order>(0, b.size, products_of(a, in_a_row<T>{x}), sum);
      if constexpr (is_complex<T>) {
        T entries[5];
        for (int k = 0; k < 5; ++k) store(entries + k, a.template take<E>(k));
        sum = plain_lines::add_short_dot<4, T>(sum, x, entries);
        const E last = load<E>(x + 4), entry = load<E>(entries + 4);
        return is_single<T> ? plain_step::add<T, false>(sum, entry, last) : add_half_fused<T>(sum, last, entry);
      } else if constexpr (base == 0) {
        return plain_lines::add_short_dot<5, T>(sum, line, x);
      } else {
        return sum_row<one_by_one>(0, 5, products_of(a, in_a_row<T>{x}), sum);
      }
    };
    if constexpr (base == 0)
      store(sums + r, add(in_a_row<T>{line}));
    else
      store(sums + r, add(at_steps<T>{line, b.along}));
  }
}

// Row-major blocks of a size that the compiler knows keep their sums in registers.
template <int size, class T>
static void take_small_row(const blocks_of_row<T> &block, int64_t begin, int64_t end, const T *x, T *own_x) {
  T products[size] = {};
  block_sums<plain_lines, T, size> sums;
  sums.take(products);
  for (int64_t p = begin; p < end; ++p) sums.add(true, size, block(p).at, x + block.a.column(p) * size);
  sums.put(products);
  for (int r = 0; r < size; ++r) store(own_x + r, load<T>(own_x + r) - products[r]);
}

// The products of a row of blocks with one vector are summed apart and subtracted once, a panel of rows at a time.
template <int base, class T>
static void take_row(const blocks_of_row<T> &block, int64_t begin, int64_t end, const T *x, T *own_x) {
  using E = element_register<T>;
  const int64_t size = block.a.size;
  if constexpr (base == 0 && !is_complex<T>) {
    switch (size) {
    case 2:
      return take_small_row<2>(block, begin, end, x, own_x);
    case 3:
      return take_small_row<3>(block, begin, end, x, own_x);
    case 4:
      return take_small_row<4>(block, begin, end, x, own_x);
    case 5:
      return take_small_row<5>(block, begin, end, x, own_x);
    case 8:
      return take_small_row<8>(block, begin, end, x, own_x);
    }
  }
  constexpr int64_t panel = 64;
  for (int64_t first = 0; first < size; first += panel) {
    const int64_t count = std::min(panel, size - first);
    T sums[panel] = {};
    // Lines of fewer than eight real numbers may come together, column after column, where these lie in one piece.
    const auto add = [&]<int known>() __attribute__((always_inline)) {
      for (int64_t p = begin; p < end; ++p) {
        const T *const part = x + block.a.column(p) * size;
        if constexpr (known < 0)
          add_rows<base>(block(p), first, count, part, sums);
        else if (is_single<T> && !wide_index && size != 5)
          add_columns<rounded_reals, known>(block(p).at, size, false, part, sums);
        else
          add_columns<plain_step, known>(block(p).at, size, size != 5, part, sums);
      }
    };
    if (base == 1 && !is_complex<T> && size < 8)
      with_size(size, add);
    else
      add.template operator()<-1>();
    for (int64_t r = 0; r < count; ++r) store(own_x + first + r, load<E>(own_x + first + r) - load<E>(sums + r));
  }
}

template <int base, class T> static void sweep_by_rows(const sweep<T> &s) {
  const bool is_single_vector = s.count == 1, has_sums = wide_index && !s.is_forward;
  for (int64_t k = 0; k < s.rows; ++k) {
    const int64_t i = s.is_forward ? k : s.rows - 1 - k;
    const sorted_row row = sort_out(s.a, i);
    const int64_t begin = s.is_forward ? row.begin : row.behind, end = s.is_forward ? row.diagonal : row.end;
    T *const own_x = s.x + i * s.a.size * s.ld;
    const blocks_of_row<T> block(s, i, base == 1);
    if (is_single_vector) {
      take_row<base>(block, begin, end, s.x, own_x);
      if (row.diagonal == row.behind) continue;
      const inside how = !has_sums ? inside::in_turn : base == 1 && is_complex<T> ? inside::by_4 : inside::by_lanes;
      solve_inside<subtracted<rounded_reals>, false>(s, block(row.diagonal), how, false, own_x);
    } else {
      if (!take_together(s, block, false, i, begin, end)) {
        for (int64_t p = begin; p < end; ++p)
          take_side_by_side<subtracted<plain_step>>(block(p), false, s.x + s.a.column(p) * s.a.size * s.ld, own_x, s.ld,
                                                    s.count);
      }
      if (row.diagonal == row.behind) continue;
      const bool in_eights = has_sums && std::is_same_v<T, zelk_complex_float>;
      solve_inside<subtracted<plain_step>, false>(s, block(row.diagonal),
                                                  in_eights ? inside::in_eights : inside::in_turn, true, own_x);
    }
  }
}

// ---- by columns ----

template <int base, bool conjugates, class T> static void sweep_by_columns(const sweep<T> &s) {
  using chosen = std::conditional_t<base == 0, plain_step, rounded_reals>;
  using Step = subtracted<std::conditional_t<conjugates, conjugating<chosen>, chosen>>;
  const bool last_first = base == 0 && !s.is_forward;
  const inside how = last_first                                 ? inside::last_first
                     : base == 1 && wide_index && !s.is_forward ? inside::by_lanes
                                                                : inside::in_turn;
  const int64_t size = s.a.size;
  for (int64_t k = 0; k < s.rows; ++k) {
    const int64_t i = s.is_forward ? k : s.rows - 1 - k;
    const sorted_row row = sort_out(s.a, i);
    T *const own_x = s.x + i * size * s.ld;
    const blocks_of_row<T> block(s, i, base == 0);
    if (row.diagonal != row.behind) solve_inside<Step, conjugates>(s, block(row.diagonal), how, s.count != 1, own_x);
    const int64_t begin = s.is_forward ? row.behind : row.begin, end = s.is_forward ? row.end : row.diagonal;
    if constexpr (base == 0) {
      if (s.count != 1 && !last_first && take_together(s, block, true, i, begin, end)) continue;
    }
    const auto take = [&]<int known>() __attribute__((always_inline)) {
      for (int64_t n = 0; n < end - begin; ++n) {
        const int64_t p = s.is_forward ? begin + n : end - 1 - n;
        T *const y = s.x + s.a.column(p) * size * s.ld;
        if (s.count != 1)
          take_side_by_side<Step>(block(p), last_first, own_x, y, s.ld, s.count);
        else if constexpr (base == 0)
          add_columns<Step, known>(block(p).at, size, last_first, own_x, y);
        else
          add_by_columns<Step>(block(p).at, size, false, own_x, y);
      }
    };
    if constexpr (base == 0)
      with_size(size, take);
    else
      take.template operator()<0>();
  }
}

// With base 0 the elements of several vectors lie side by side. With base 1 they are swept one after another.
template <int base, class T, class Run> static void run_sweep(sweep<T> s, const index_t *ldx, const index_t *indx,
                                                              const index_t *pntrb, const index_t *pntre, const T *val,
                                                              int64_t size, index_t shift, const Run &run) {
  if (s.rows < 1 || s.count < 1 || size < 1) return;
  s.a = classic_blocks(val, indx, pntrb, pntre, size, base, shift);
  const int64_t count = s.count, ld = count == 1 ? 1 : int64_t(*ldx);
  if (base == 0) {
    s.ld = ld;
    run(s);
    return;
  }
  s.count = s.ld = 1;
  for (int64_t v = 0; v < count; ++v, s.x += ld) run(s);
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define DEFINE(T, name, base, run)                                                                                     \
  void ZELK_SPBLAS(name) ZELK_BSR_GAUSS_ARGS(index_t, T) {                                                             \
    run_sweep<base, T>({*forward != 0, *nonunit != 0, *m, *n, 1, {}, x}, ldx, indx, pntrb, pntre, val, *lb, *shift,    \
                       [](const sweep<T> &s) { run(s); });                                                             \
  }
#define DEFINE_ROWS(T, name, base) DEFINE(T, name, base, (sweep_by_rows<base, T>))
#define DEFINE_COLUMNS(T, name, base) DEFINE(T, name, base, (sweep_by_columns<base, false, T>))
#define DEFINE_CONJUGATED(T, name, base) DEFINE(T, name, base, (sweep_by_columns<base, true, T>))
ZELK_BSR_ROW_SWEEPS(DEFINE_ROWS)
ZELK_BSR_COLUMN_SWEEPS(DEFINE_COLUMNS)
ZELK_BSR_CONJUGATED_SWEEPS(DEFINE_CONJUGATED)

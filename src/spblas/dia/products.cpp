// Products with matrices stored by diagonals: which diagonals a member reads, in which order, and how they count.
#include "rounding/products.h"
#include "spblas/axpy.h"
#include "spblas/dia/runs.h"
#include "storage/diagonals.h"
#include "storage/member.h"
#include "zelk_avx2/spblas_dia.h"

namespace zelk::ZELK_WIDTH {

// Every entry A(i, j) adds to element i of y, or as its transpose's entry to element j, or to both: its own run and the
// turned one. A product with dense columns rounds the last of them in its own way, one with a vector the last rows of
// a run.
struct run_rules {
  member me;
  bool is_complex, is_double, has_columns;

  bool is_skew() const { return me.kind == matrix_kind::skew; }
  bool has_letter_t() const { return me.operation == operation::transposed; }
  // The rows of op(A) are columns of A, and so are those of its triangle.
  bool takes_columns() const { return me.transposes() || (is_skew() && has_letter_t()); }

  bool reads(int64_t distance) const {
    if (me.kind == matrix_kind::general) return true;
    if (distance == 0) return !is_skew() && !me.is_unit();
    return (distance < 0) == (me.is_lower() != (is_skew() && has_letter_t()));
  }

  // `is_last`: in the last dense columns, or in the last rows of a run.
  run_term of(bool is_turned, bool is_main, bool is_last) const {
    const bool is_mirrored = me.is_mirrored() && !is_main, is_image = is_mirrored && is_turned && !is_skew();
    const bool is_other = has_letter_t() != is_turned; // of the runs of a skew-symmetric or Hermitian matrix
    const bool subtracts = is_skew() && is_other;
    if (!is_complex) return subtracts ? run_term::taken : is_mirrored ? run_term::scaled : run_term::plain;
    if (me.kind == matrix_kind::hermitian ? is_mirrored && is_other : me.is_conjugated()) {
      if (subtracts) return run_term::conjugated_taken;
      if (!is_last || !rounds_last(is_mirrored) || !is_double) return run_term::conjugated;
      return has_columns && is_image ? run_term::conjugated_rounded : run_term::conjugated_half_fused;
    }
    if (subtracts) return run_term::taken;
    const bool is_exempt = !is_double && (is_image || is_main_alone(is_main));
    return is_last && rounds_last(is_mirrored) && !is_exempt ? run_term::half_fused : run_term::plain;
  }

private:
  // With vectors only double complex numbers do, where an element takes one term at a time.
  bool rounds_last(bool is_mirrored) const { return has_columns || (is_double && !is_mirrored); }
  // The main diagonal where it has a loop of its own.
  bool is_main_alone(bool is_main) const { return me.kind == matrix_kind::diagonal || (me.is_mirrored() && is_main); }
};

template <class T> struct dia_product {
  run_rules rules;
  dia_matrix<T> a;
  run_queue<T> runs;

  void add_run(int64_t l, index_range rows, bool is_turned) {
    const int64_t d = a.distances[l], to_x = is_turned ? -d : d;
    const bool is_main = d == 0;
    const run_term how = rules.of(is_turned, is_main, false), how_last = rules.of(is_turned, is_main, true);
    const T *const values = is_turned ? a.diagonal(l) - d : a.diagonal(l);
    if (is_turned) rows = rows.shifted(d);
    const int64_t last_rows = !rules.has_columns && how != how_last ? (rows.end - rows.begin) % 4 : 0;
    runs.add({rows.begin, rows.end - last_rows, values, to_x, how, how_last});
    runs.add({rows.end - last_rows, rows.end, values, to_x, how_last, how_last});
  }

  // Some rows of a diagonal. An element that both runs reach takes the term of the entry first that is stored first.
  void add(int64_t l, index_range rows) {
    const member me = rules.me;
    if (!me.is_mirrored() || a.distances[l] == 0) return add_run(l, rows, me.transposes());
    const bool is_upper = a.distances[l] > 0;
    add_run(l, rows, is_upper);
    add_run(l, rows, !is_upper);
  }
};

// The rows or columns of a matrix in blocks, of which the last takes the remainder.
struct blocks {
  int64_t length, size, count;
  blocks(int64_t length, int64_t most) : length(length), size(std::min(length, most)), count(length / size) {}
  index_range operator[](int64_t b) const { return {b * size, b + 1 == count ? length : (b + 1) * size}; }
  int64_t with(int64_t index) const { return std::min(index / size, count - 1); }
};

// Block by block, since the order in which an element's terms arrive is fixed. Diagonals reach few of the blocks beside
// each other, so the loop goes from one that any of them reaches to the next.
template <class T> static void add_blocks(index_t m, index_t k, dia_product<T> &p) {
  const run_rules rules = p.rules;
  const bool turns = rules.takes_columns();
  const blocks rows(m, 20000), columns(k, 5000);
  for (int64_t r = 0; r < rows.count; ++r) {
    for (int64_t c = 0, next; c < columns.count; c = next) {
      next = columns.count;
      for (int64_t l = 0; l < p.a.count; ++l) {
        const int64_t d = p.a.distances[l];
        if (!rules.reads(d)) continue;
        // The columns of op(A) that it reaches in these rows, and its part in this block.
        const index_range all{0, k}, own = rows[r];
        const index_range found = turns ? rows_of_diagonal(d, all, own) : rows_of_diagonal(d, own, all);
        if (found.is_empty()) continue;
        const int64_t to_columns = turns ? 0 : d;
        const index_range reached = found.shifted(to_columns), block = columns[c];
        const int64_t first = columns.with(reached.begin), last = columns.with(reached.end - 1);
        if (first <= c && c <= last) {
          const index_range here{std::max(reached.begin, block.begin), std::min(reached.end, block.end)};
          p.add(l, here.shifted(-to_columns));
        }
        if (last > c) next = std::min(next, std::max(first, c + 1));
      }
    }
  }
}

template <class T> static void multiply(member me, bool has_columns, index_t m, const index_t *k,
                                        const dia_matrix<T> &a, const dia_columns<T> &on) {
  if (on.count < 1) return;
  dia_product<T> p{{me, is_complex<T>, !is_single<T>, has_columns}, a, on};
  if (me.kind == matrix_kind::diagonal) {
    for (int64_t l = 0; l < a.count; ++l)
      if (a.distances[l] == 0) p.add(l, {0, m});
  } else {
    if (me.is_unit()) {
      for (int64_t j = 0; j < on.count; ++j) axpy(m, on.alpha, on.b + j * on.ldb, on.c + j * on.ldc);
    }
    if (m > 0 && *k > 0) add_blocks(m, *k, p);
  }
  p.runs.finish();
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define DEFINE_MVOUT(T, name)                                                                                          \
  void ZELK_SPBLAS(name##__mvout_par) ZELK_DIA_MVOUT_ARGS(index_t, T) {                                                \
    (void)first, (void)last;                                                                                           \
    multiply<T>(zelk::member_named(#name), false, *m, k, {val, *lval, idiag, *ndiag}, {*alpha, x, 0, y, 0, 1, 1});     \
  }
ZELK_DIA_REAL_VECTOR_PRODUCTS(DEFINE_MVOUT)
ZELK_DIA_COMPLEX_VECTOR_PRODUCTS(DEFINE_MVOUT)

#define DEFINE_MMOUT(T, name)                                                                                          \
  void ZELK_SPBLAS(name##__mmout_par) ZELK_DIA_MMOUT_ARGS(index_t, T) {                                                \
    (void)beta;                                                                                                        \
    const int64_t j = int64_t(*first) - 1, n = *last - j;                                                              \
    multiply<T>(zelk::member_named(#name), true, *m, k, {val, *lval, idiag, *ndiag},                                   \
                {*alpha, b + j * *ldb, *ldb, c + j * *ldc, *ldc, n / 4 * 4, n});                                       \
  }
ZELK_DIA_REAL_MATRIX_PRODUCTS(DEFINE_MMOUT)
ZELK_DIA_COMPLEX_MATRIX_PRODUCTS(DEFINE_MMOUT)

// Matrices scaled, respaced and transposed in their own storage, without work memory.
#include "core/zelk_core_trans.h"
#include "trans/trans.h"

namespace zelk::trans {

// The leading dimension changes from lda to ldb. When the lines move apart, the last goes first, in pieces that don't
// reach their old places.
template <class T, class F>
static void respace(int64_t lines, int64_t length, T *ab, int64_t lda, int64_t ldb, const F f) {
  const strided<T> from = {ab, lda}, to = {ab, ldb};
  if (lda >= ldb) {
    walk_matrix(lines, length, to, f, operand<reading::along, T>(ab, lda));
    return;
  }
  for (int64_t i = lines - 1; i >= 0; --i) {
    const int64_t distance = i * (ldb - lda), most = i > 0 ? distance : length;
    for (int64_t end = length, n; end > 0; end -= n) {
      n = std::min(most, end);
      walk_matrix(1, n, to.from(i, end - n), f, operand<reading::along, T>(from.from(i, end - n).p, lda));
    }
  }
}

// Transposes by following chains: the element at position p of the source belongs at next(p), where another one makes
// room. A chain that leaves the source is moved from its end on, one that closes when the loop meets its first element.
// What lies in the gaps takes no part, so that wide ones cost no time.
template <class T, class F>
static void follow_chains(size_t lines, size_t length, T *ab, size_t lda, size_t ldb, const F f) {
  using E = reg<real_of<T>, parts<T>>;
  const auto next = [=](size_t p) { return p % lda * ldb + p / lda; };
  const auto previous = [=](size_t p) { return p % ldb * lda + p / ldb; };
  const auto in_source = [=](size_t p) { return p % lda < length && p / lda < lines; };
  const auto in_result = [=](size_t p) { return p % ldb < lines && p / ldb < length; };
  const bool all_close = lda <= length && ldb <= lines;
  for (size_t j = 0; j < length && !all_close; ++j) {
    for (size_t i = 0; i < lines; ++i) {
      size_t to = j * ldb + i;
      for (bool moves = !in_source(to); moves; moves = in_result(to)) {
        const size_t from = previous(to);
        store<E>(ab + to, f(load<E>(ab + from)));
        to = from;
      }
    }
  }
  for (size_t i = 0; i < lines; ++i) {
    for (size_t j = 0; j < length; ++j) {
      const size_t first = i * lda + j;
      size_t p = next(first);
      while (p > first && in_source(p)) p = next(p);
      if (p != first) continue; // moved before
      E carried = load<E>(ab + first);
      do {
        p = next(p);
        const E found = load<E>(ab + p);
        store<E>(ab + p, f(carried));
        carried = found;
      } while (p != first);
    }
  }
}

template <class T> static void imatcopy ZELK_IMATCOPY_ARGS(T) {
  const operation op = operation::of<T>(trans);
  if (rows == 0 || cols == 0 || !op.known) return;
  const bool square = rows == cols && lda == ldb, tight = square && lda == rows;
  // The ordering makes no difference to a square matrix, and isn't looked at where it never was.
  const bool any_ordering = tight || (square && op.transposes && !op.conjugates);
  if (!any_ordering && !by_columns(ordering) && !by_rows(ordering)) return;
  if (square && op.transposes) {
    imatcopy_square_t(op.conjugates, rows, alpha, ab, lda);
    return;
  }
  const auto [lines, length] = extent(ordering, rows, cols);
  const auto run = [&](const auto f) {
    op.transposes ? follow_chains(lines, length, ab, lda, ldb, f) : respace(lines, length, ab, lda, ldb, f);
  };
  if constexpr (is_complex<T>) {
    if (op.conjugates) {
      run(scaled<T, true>{alpha});
      return;
    }
  }
  run(scaled<T>{alpha});
}

} // namespace zelk::trans

using namespace zelk::trans;

#define IMATCOPY(t, T)                                                                                                 \
  void zelk_trans_avx2_zelk_##t##imatcopy ZELK_IMATCOPY_ARGS(T) {                                                      \
    imatcopy(ordering, trans, rows, cols, alpha, ab, lda, ldb);                                                        \
  }                                                                                                                    \
  void zelk_trans_avx2_zelk_##t##imatcopy_batch ZELK_IMATCOPY_BATCH_ARGS(T) {                                          \
    if (group_count != 0)                                                                                              \
      zelk_trans_zelk_##t##imatcopy_batch_par(ordering, trans, rows, cols, alpha, ab, lda, ldb, group_count,           \
                                              group_size);                                                             \
  }                                                                                                                    \
  void zelk_trans_avx2_zelk_##t##imatcopy_batch_strided ZELK_IMATCOPY_BATCH_STRIDED_ARGS(T) {                          \
    if (batch_size == 1)                                                                                               \
      imatcopy(ordering, trans, rows, cols, alpha, ab, lda, ldb);                                                      \
    else if (batch_size != 0)                                                                                          \
      zelk_trans_zelk_##t##imatcopy_batch_strided_par(ordering, trans, rows, cols, alpha, ab, lda, ldb, stride,        \
                                                      batch_size);                                                     \
  }
IMATCOPY(s, float)
IMATCOPY(d, double)
IMATCOPY(c, zelk_complex_float)
IMATCOPY(z, zelk_complex_double)

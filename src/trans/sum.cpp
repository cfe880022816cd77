// The sum of two matrices as its caller sees it: one operand may be the output, and one may drop out.
#include "core/zelk_core.h"
#include "core/zelk_core_trans.h"
#include "trans/sums.h"
#include "trans/trans.h"

namespace zelk::trans {

template <class T> struct exports;
#define EXPORTS(t, T)                                                                                                  \
  template <> struct exports<T> {                                                                                      \
    static constexpr auto copy = zelk_trans_avx2_zelk_##t##omatcopy;                                                   \
    static constexpr auto add = zelk_trans_avx2_zelk_##t##omatadd;                                                     \
    static constexpr auto add_seq = zelk_trans_avx2_zelk_##t##omatadd_seq;                                             \
    static constexpr auto add_par = zelk_trans_zelk_##t##omatadd_par;                                                  \
  };
EXPORTS(s, float)
EXPORTS(d, double)
EXPORTS(c, zelk_complex_float)
EXPORTS(z, zelk_complex_double)

// c := s_other * op(x) + s_self * c, element by element.
template <class T>
static void update(operation op, extent e, T s_other, const T *x, int64_t ldx, T s_self, T *c, int64_t ldc) {
  const auto run = [&](const auto &other) {
    const strided<T> out = {c, ldc};
    const operand<reading::along, T> self(c, ldc);
    if constexpr (is_complex<T>) {
      constexpr chain order = {"xr xi yr yi", "xr xi yr yi"};
      walk_matrix(e.lines, e.length, out, complex_sum<T, order>(s_other, op.conjugates, s_self, false), other, self);
    } else {
      walk_matrix(e.lines, e.length, out, real_sum<T>{s_other, s_self}, other, self);
    }
  };
  op.transposes ? run(operand<reading::across, T>(x, ldx)) : run(operand<reading::along, T>(x, ldx));
}

// c := s_self * c + s_other * op(x), with c read as it is stored. With a copy of c this is an ordinary sum; when memory
// is short, c is updated in place.
template <class T> static void omatadd_overlap(char ordering, char trans, size_t rows, size_t cols, T s_other,
                                               const T *x, size_t ldx, T s_self, T *c, size_t ldc) {
  ordering = by_columns(ordering) ? 'C' : 'R'; // a sum takes any other letter for rows, a copy doesn't
  const extent e(ordering, rows, cols);
  if (T *const copy = static_cast<T *>(zelk_serv_malloc(rows * cols * sizeof(T), 64))) {
    exports<T>::copy(ordering, 'N', rows, cols, s_self, c, ldc, copy, e.length);
    exports<T>::add(ordering, 'N', trans, rows, cols, number<T>(1), copy, e.length, s_other, x, ldx, c, ldc);
    zelk_serv_free(copy);
    return;
  }
  operation op = operation::of<T>(trans);
  if (!op.known) return;
  if (x == c) { // the copy's road reads it as it is stored, too
    op = {};
    ldx = ldc;
  }
  update(op, e, s_other, x, ldx, s_self, c, ldc);
}

template <class T> static void omatadd ZELK_OMATADD_ARGS(T) {
  if (rows == 0 || cols == 0) return;
  // The remaining operand alone. A copy's sizes are those of its source.
  const auto copy = [&](char trans, T scale, const T *p, size_t ld) {
    const bool transposes = operation::of<T>(trans).transposes;
    exports<T>::copy(ordering, trans, transposes ? cols : rows, transposes ? rows : cols, scale, p, ld, c, ldc);
  };
  if (c == a) {
    omatadd_overlap(ordering, transb, rows, cols, beta, b, ldb, alpha, c, ldc);
  } else if (c == b) {
    omatadd_overlap(ordering, transa, rows, cols, alpha, a, lda, beta, c, ldc);
  } else if (is_zero(alpha)) {
    copy(transb, beta, b, ldb);
  } else if (is_zero(beta)) {
    copy(transa, alpha, a, lda);
  } else {
    const auto add = worth_sharing<T>(rows, cols, 131072) ? exports<T>::add_par : exports<T>::add_seq;
    add(ordering, transa, transb, rows, cols, alpha, a, lda, beta, b, ldb, c, ldc);
  }
}

} // namespace zelk::trans

#define OMATADD(t, T)                                                                                                  \
  void zelk_trans_avx2_zelk_##t##omatadd ZELK_OMATADD_ARGS(T) {                                                        \
    zelk::trans::omatadd(ordering, transa, transb, rows, cols, alpha, a, lda, beta, b, ldb, c, ldc);                   \
  }                                                                                                                    \
  void zelk_trans_avx2_zelk_##t##omatadd_batch_strided ZELK_OMATADD_BATCH_STRIDED_ARGS(T) {                            \
    if (batch_size == 1)                                                                                               \
      zelk::trans::omatadd(ordering, transa, transb, rows, cols, alpha, a, lda, beta, b, ldb, c, ldc);                 \
    else if (batch_size != 0)                                                                                          \
      zelk_trans_zelk_##t##omatadd_batch_strided_par(ordering, transa, transb, rows, cols, alpha, a, lda, stridea,     \
                                                     beta, b, ldb, strideb, c, ldc, stridec, batch_size);              \
  }
OMATADD(s, float)
OMATADD(d, double)
OMATADD(c, zelk_complex_float)
OMATADD(z, zelk_complex_double)

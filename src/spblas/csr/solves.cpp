// Solves for one vector.
#include "spblas/csr/solves.h"
#include "zelk_avx2/spblas.h"

namespace zelk::ZELK_WIDTH {

// Works in place: x comes in as the right-hand side and leaves as the solution. Only the diagonal
// kind reads alpha.
template <member me, class T> static void solve(index_t m, const T *alpha, const csr_matrix<T> &a, T *x) {
  const right_sides<T, layout::column_major> sides{x - a.first_column, 0, 0, 1};
  if constexpr (me.kind == matrix_kind::diagonal) {
    // alpha is not read when there are no rows.
    if (m > 0) divide<me, solution::of_one>(m, *alpha, a, sides);
  } else if constexpr (me.is_transposed())
    eliminate<me, solution::of_one>(m, a, sides);
  else
    substitute<me, solution::of_one>(m, a, sides);
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// The flag ahead of the arrays tells whether there are any rows. The base found from the name
// becomes first_column, by which solve moves x back.
#define DEFINE(T, name)                                                                                                \
  void ZELK_SPBLAS(name##__svout_seq) ZELK_SVOUT_SEQ_ARGS(index_t, T) {                                                \
    constexpr zelk::member me = zelk::member_named(#name);                                                             \
    solve<me, T>(*m, alpha, {*m > 0, val, indx, pntrb, pntre, me.base}, x);                                            \
  }
ZELK_CSR_REAL_SOLVES(DEFINE)
ZELK_CSR_COMPLEX_SOLVES(DEFINE)

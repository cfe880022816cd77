// Division by the diagonal of a block matrix.
#include "rounding/quotients.h"
#include "spblas/bsr/walk.h"
#include "zelk_avx2/spblas_bsr.h"

namespace zelk::ZELK_WIDTH {

// Only base 0 knows of several vectors, whose elements lie side by side: they are multiplied by reciprocals.
template <class T>
static void divide(int64_t rows, int64_t count, const block_matrix<T> &a, T *x, int64_t ld, bool is_one) {
  const int64_t size = a.size;
  for (int64_t i = 0; i < rows; ++i, x += size * ld) {
    int64_t p = a.begin(i);
    while (p < a.end(i) && a.column(p) != i) ++p;
    const bool has_diagonal = p < a.end(i);
    if (!has_diagonal && is_one) continue;
    // Whole fours of single complex numbers are multiplied, too.
    const int64_t multiplied = !is_one || sizeof(real_of<T>) == 8 ? size : size / 4 * 4;
    for (int64_t r = 0; r < size; ++r) {
      const T d = has_diagonal ? load<T>(a.block(p) + r * (size + 1)) : T{};
      const pivot<T> divisor(d, is_complex<T> ? r >= multiplied : is_one);
      each_register<T>(0, count,
                       [&]<class V>(V, int64_t k) { store(x + r * ld + k, divisor.apply(load<V>(x + r * ld + k))); });
    }
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define DEFINE(T, name, base)                                                                                          \
  void ZELK_SPBLAS(name) ZELK_BSR_INVDIAG_ARGS(index_t, T) {                                                           \
    if (*m < 1 || *n == 0 || *lb < 1) return;                                                                          \
    const bool is_one = base == 1 || *n == 1;                                                                          \
    divide<T>(*m, is_one ? 1 : int64_t(*n), classic_blocks(val, indx, pntrb, pntre, *lb, base, *shift), x,             \
              is_one ? 1 : int64_t(*ldx), is_one);                                                                     \
  }
ZELK_BSR_DIAGONAL_QUOTIENTS(DEFINE)

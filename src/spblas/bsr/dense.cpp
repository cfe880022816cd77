// The product of a block with several dense columns, once for all kinds of matrices.
#include "spblas/bsr/dense.h"

namespace zelk::ZELK_WIDTH {

template <term how, bool conjugates, class T, layout order>
void add_block(const block_product<T, order> &p, T alpha, const T *block, bool transposes, int64_t from, int64_t to) {
  add_block_row(single_block(p, block, transposes, from, to), 0, rules_of_terms<how, conjugates>(alpha));
}

#define INSTANCE(T, order, how, conjugates)                                                                            \
  template void add_block<term::how, conjugates>(const block_product<T, layout::order> &, T, const T *, bool, int64_t, \
                                                 int64_t);
#define INSTANCES(T)                                                                                                   \
  INSTANCE(T, row_major, fused, false)                                                                                 \
  INSTANCE(T, row_major, taken, false)                                                                                 \
  INSTANCE(T, column_major, half_fused, false)
#define CONJUGATED(T)                                                                                                  \
  INSTANCE(T, row_major, fused, true)                                                                                  \
  INSTANCE(T, column_major, half_fused, true)
INSTANCES(float)
INSTANCES(double)
INSTANCES(zelk_complex_float)
INSTANCES(zelk_complex_double)
CONJUGATED(zelk_complex_float)
CONJUGATED(zelk_complex_double)

} // namespace zelk::ZELK_WIDTH

// The kernels of short lengths for interleaved data.
#include "kpx/short/complex.h"

namespace zelk {

// Instantiates the interleaved kernels for lengths 1 to 16 and for powers of two up to 64, and
// keeps their addresses in constant tables.
template <class T>
kpx_small_c<T> *const kpx_small_kernels<T>::c[2][2][16] = ZELK_KPX_ROWS(ZELK_KPX_LENGTHS, kpx_dft_small_c, T);
template <class T>
kpx_small_c<T> *const kpx_small_kernels<T>::order_c[2][2][8] = ZELK_KPX_ROWS(ZELK_KPX_ORDERS_TO_6, kpx_dft_small_c, T);

// The table definitions above are templates, so these instantiations make them available to other
// source files.
template kpx_small_c<double> *const kpx_small_kernels<double>::c[2][2][16];
template kpx_small_c<double> *const kpx_small_kernels<double>::order_c[2][2][8];
template kpx_small_c<float> *const kpx_small_kernels<float>::c[2][2][16];
template kpx_small_c<float> *const kpx_small_kernels<float>::order_c[2][2][8];

} // namespace zelk

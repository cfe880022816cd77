// The kernels of short lengths for split data.
#include "kpx/short/complex.h"

namespace zelk {

// Instantiates the split kernels, which take separate real and imaginary arrays, and tabulates
// them by length up to 16 and by order up to 64 points.
template <class T> kpx_small_split<T> *const
    kpx_small_kernels<T>::split[2][2][16] = ZELK_KPX_ROWS(ZELK_KPX_LENGTHS, kpx_dft_small_split, T);
template <class T> kpx_small_split<T> *const
    kpx_small_kernels<T>::order_split[2][2][8] = ZELK_KPX_ROWS(ZELK_KPX_ORDERS_TO_6, kpx_dft_small_split, T);

// Both number types are instantiated explicitly, so other source files can link to these tables.
template kpx_small_split<double> *const kpx_small_kernels<double>::split[2][2][16];
template kpx_small_split<double> *const kpx_small_kernels<double>::order_split[2][2][8];
template kpx_small_split<float> *const kpx_small_kernels<float>::split[2][2][16];
template kpx_small_split<float> *const kpx_small_kernels<float>::order_split[2][2][8];

} // namespace zelk

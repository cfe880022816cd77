// Takes the mean out of solutions that are fixed only up to a constant.
#include "pde/stages.h"
#include "simd/reg.h"

namespace zelk::pde {

// Rows are added up in double, too: a single sum would stand still at 2^24 points.
template <class T> void remove_mean(T *f, int64_t length, int64_t rows) {
  using V = reg<double>;
  double total = 0;
  for (int64_t row = 0; row < rows; ++row) {
    const T *const x = f + row * length;
    V sums[2] = {};
    int64_t i = 0;
    for (; i + 2 * lanes<V> <= length; i += 2 * lanes<V>) {
      sums[0] += load_as<V>(x + i);
      sums[1] += load_as<V>(x + i + lanes<V>);
    }
    const V sum = sums[0] + sums[1];
    total += (sum[0] + sum[1]) + (sum[2] + sum[3]);
    for (; i < length; ++i) total += double(x[i]);
  }
  const T mean = T(total / (double(length) * double(rows)));
  for (int64_t i = 0; i < length * rows; ++i) f[i] -= mean;
}

template void remove_mean(float *, int64_t, int64_t);
template void remove_mean(double *, int64_t, int64_t);

} // namespace zelk::pde

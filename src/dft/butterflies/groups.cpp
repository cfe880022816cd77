// Copies of whole groups between the caller's memory and a pass's stack.
#include "dft/butterflies/pass.h"

namespace zelk::dft {

// Legs count real numbers, not complex elements. Only `transforms` elements of each row are read
// or written, so whatever lies beside a partial group stays untouched.
template <class T>
void copy_group(const T *from, int64_t from_leg, T *to, int64_t to_leg, int rows, int64_t transforms) {
  if (transforms == dft_group<T>) {
    for (int r = 0; r < rows; ++r, from += from_leg, to += to_leg) {
      const reg<T> low = load<reg<T>>(from), high = load<reg<T>>(from + lanes<reg<T>>);
      store(to, low);
      store(to + lanes<reg<T>>, high);
    }
  } else {
    // With 5 of 8 transforms in single precision, one register takes the first 4 and the loop
    // below copies the fifth alone; with 3, all go one by one.
    const int64_t first = 2 * transforms >= dft_group<T> ? dft_group<T> / 2 : 0; // these fill a register
    for (int r = 0; r < rows; ++r, from += from_leg, to += to_leg) {
      if (first > 0) store(to, load<reg<T>>(from));
      for (int64_t t = first; t < transforms; ++t) store(to + 2 * t, load<reg<T, 2>>(from + 2 * t));
    }
  }
}
template void copy_group(const double *, int64_t, double *, int64_t, int, int64_t);
template void copy_group(const float *, int64_t, float *, int64_t, int, int64_t);

} // namespace zelk::dft

// Reverse bit order by a list, for tiles of the long transforms: element i of n = 2^m moves to the reverse of its m
// bits.
//
// The list holds four times the middle m - 2 bits of the elements to exchange, pair by pair, then 0, then those of the
// elements that stay, then 0 (see fft_tables.cpp). With the first and the last bit, every entry covers four elements.
#pragma once

#include <cstdint>
#include <cstring>
#include <utility>

namespace zelk {

// An element at any address, whose value doesn't matter: a real or a complex number.
template <int bytes> struct kpx_raw { char data[bytes]; };

template <class E> void kpx_bitrev_inplace(E *elements, int64_t n, const int32_t *list) {
  auto *data = reinterpret_cast<kpx_raw<sizeof(E)> *>(elements), *upper = data + n / 2;
  if (n < 4) return;
  if (n > 4) {
    for (; *list; list += 2) {
      const int64_t a = list[0] / 2, b = list[1] / 2;
      std::swap(data[a], data[b]);
      std::swap(data[a + 1], upper[b]);
      std::swap(upper[a], data[b + 1]);
      std::swap(upper[a + 1], upper[b + 1]);
    }
  }
  int64_t a = 0;
  do {
    std::swap(data[a + 1], upper[a]);
    a = n > 4 ? *++list / 2 : 0;
  } while (a);
}

template <class E> void kpx_bitrev_copy(const E *src, E *dst, int64_t n, const int32_t *list) {
  std::memcpy(dst, src, n * sizeof(E));
  kpx_bitrev_inplace(dst, n, list);
}

} // namespace zelk

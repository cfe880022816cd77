// Strided vectors: where the elements lie, and the placements that tests go through.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>

namespace zelk::test {

inline int64_t elements_needed(int64_t n, int64_t inc) { return n <= 0 ? 0 : (n - 1) * std::abs(inc) + 1; }

// Position of logical element i.
inline int64_t at(int64_t i, int64_t n, int64_t inc) { return inc < 0 ? (n - 1 - i) * -inc : i * inc; }

struct placement {
  int64_t incx, incy;
  size_t odd_bytes;
};
inline const placement placements[] = {{1, 1, 0},  {1, 1, 3},   {2, 3, 0}, {-1, 1, 0},
                                       {1, -2, 1}, {-1, -1, 0}, {0, 1, 0}, {3, 0, 0}};

} // namespace zelk::test

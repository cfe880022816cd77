// One triangle in compressed rows to and from a skyline.
#include <algorithm>
#include <cstring>
#include <limits>

#include "storage/compressed.h"
#include "zelk_avx2/spblas_convert.h"

namespace zelk::ZELK_WIDTH {

// Converts between compressed rows and a skyline, where each line runs without gaps from its first
// entry to the diagonal. Lines are rows of the lower triangle if job[3] is 0, else columns of the
// upper one. Reading a skyline drops its zeros, then counts and places what is left by row.
// Writing one first finds the length of each line, sums these to pointers, and only then checks
// the room and places the values.
template <class T> static void from_skyline ZELK_SPBLAS_SKYLINE_ARGS(index_t, T) {
  (void)info;
  const index_t base = job[1];
  const bool by_rows = job[3] == 0;
  // A skyline stores no column indices, so only begin, end and value may be used here.
  const compressed<T> lines(asky, nullptr, pointers, job[2]);
  const auto each_entry = [=, n = *n](const auto &visit) {
    for (int64_t i = 0; i < n; ++i) {
      const int64_t end = lines.end(i);
      for (int64_t p = lines.begin(i); p < end; ++p) {
        const int64_t j = i - (end - 1 - p); // the last is the diagonal
        if (!is_zero(lines.value(p))) visit(by_rows ? i : j, by_rows ? j : i, p);
      }
    }
  };
  count_by_line(*n, base, anywhere(ia), each_entry);
  place_by_line(*n, base, anywhere(ia), each_entry,
                [=, columns = anywhere(ja), values = anywhere(acsr)](int64_t at, int64_t j, int64_t p) {
                  columns[at] = index_t(j + base);
                  values[at] = lines.value(p);
                });
}

template <class T> static void to_skyline ZELK_SPBLAS_SKYLINE_ARGS(index_t, T) {
  const int64_t capacity = job[4];
  const index_t base = job[2];
  const bool by_rows = job[3] == 0, fills = job[5] == 0;
  auto *starts = anywhere(pointers);
  // visit(i, length, p) for every entry of the triangle: its line, and how long a line is that begins with it.
  const auto each_entry = [=, n = *n, from = compressed<T>(acsr, ja, ia, job[1])](const auto &visit) {
    for (int64_t i = 0; i < n; ++i) {
      for (int64_t p = from.begin(i), end = from.end(i); p < end; ++p) {
        // In row 3, column 1 needs a line of 3 elements. Entries of the other triangle get 0 or
        // less and are left out.
        const int64_t j = from.index(p), length = (by_rows ? i - j : j - i) + 1;
        if (length > 0) visit(by_rows ? i : j, length, p);
      }
    }
  };
  starts[0] = base;
  // Until the sums are made, starts[i + 1] holds the length of line i. Beginning with 1 gives even
  // an empty line its diagonal.
  for (int64_t i = 0; i < *n; ++i) starts[i + 1] = 1; // the diagonal
  each_entry([=](int64_t i, int64_t length, int64_t) {
    if (length > starts[i + 1]) starts[i + 1] = index_t(length);
  });
  // A few entries can span more than 32-bit pointers count: these stay at their greatest value.
  constexpr int64_t greatest = std::numeric_limits<index_t>::max();
  int64_t size = 0;
  for (int64_t i = 0; i < *n; ++i) {
    size += starts[i + 1];
    // With base 1, lengths 1, 1, 3 become pointers 1 2 3 6.
    starts[i + 1] = index_t(std::min(base + size, greatest));
  }
  // Judged by the full sum, as the pointers may have been cut to the greatest value.
  const bool is_countable = size <= greatest - base;
  // The capacity counts only when values are wanted.
  if (fills || !is_countable) *info = !is_countable || size > capacity;
  if (!fills) return;

  if (*info) {
    if (wide_index && by_rows) { // callers may rely on it
      // Moves the pointers to base 1, whatever base was asked for: 0 1 2 5 becomes 1 2 3 6.
      for (int64_t i = 0; i <= *n; ++i) starts[i] = starts[i] + 1 - base;
    }
    return;
  }
  // Places within a line that have no entry must read as zero.
  std::memset(static_cast<void *>(asky), 0, size * sizeof(T));
  each_entry([=, to = anywhere(asky), values = anywhere(acsr)](int64_t i, int64_t length, int64_t p) {
    to[starts[i + 1] - base - length] = values[p];
  });
}

} // namespace zelk::ZELK_WIDTH

#define SKYLINE(name, T)                                                                                               \
  void ZELK_SPBLAS(name) ZELK_SPBLAS_SKYLINE_ARGS(zelk::ZELK_WIDTH::index_t, T) {                                      \
    using namespace zelk::ZELK_WIDTH;                                                                                  \
    const auto convert = job[0] == 0 ? to_skyline<T> : from_skyline<T>;                                                \
    convert(job, n, acsr, ja, ia, asky, pointers, info);                                                               \
  }
SKYLINE(zelk_internal_scsrsky, float)
SKYLINE(zelk_internal_dcsrsky, double)
SKYLINE(zelk_internal_ccsrsky, zelk_complex_float)
SKYLINE(zelk_internal_zcsrsky, zelk_complex_double)

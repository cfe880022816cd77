// The sum of what threads have computed apart, and memory for it.
#include "core/zelk_core.h"
#include "rounding/orders.h"
#include "rounding/terms.h"
#include "simd/width.h"
#include "zelk_avx2/spblas_arith.h"

namespace zelk::ZELK_WIDTH {

// Partial sums meet in quarters, and the entries behind them go one by one.
inline constexpr row_sum quarters_8{{{8, 8, false, meeting::neighbours}, {0, 2}}};
inline constexpr row_sum quarters_16{{{16, 16, false, meeting::neighbours}, {0, 4}}};

// Adds `count` vectors to elements begin to end - 1 of y: vector(q) gives the place beside y[0] in the q-th. No element
// knows of the others, so a register of them is the sum.
template <row_sum how, class T, class Vector>
static void add_vectors(int64_t count, int64_t begin, int64_t end, const Vector &vector, T *y) {
  each_register<T>(begin, end, [&]<class V>(V, int64_t i) {
    const auto add = [&](V &sum, int64_t q, bool) { sum = sum + load<V>(vector(q) + i); };
    // The elements of y are the start of the sum, so they must be set beforehand.
    store(y + i, sum_row<how>(0, count, one_at_a_time<V>(add), load<V>(y + i)));
  });
}

// Single complex elements behind the last whole four take eight vectors in two chains.
template <class Vector>
static void add_in_chains(int64_t count, int64_t begin, int64_t end, const Vector &vector, zelk_complex_float *y) {
  using V = element_register<zelk_complex_float>;
  for (int64_t i = begin; i < end; ++i) {
    V sum = load<V>(y + i);
    const auto value = [&](int64_t q) { return load<V>(vector(q) + i); };
    int64_t q = 0;
    for (; q + 8 <= count; q += 8) {
      // The first chain carries the running sum on through vectors q, q + 1, q + 5 and q + 7; the
      // second begins afresh with q + 2, q + 3, q + 4 and q + 6. Regrouping these additions would
      // change the rounding.
      const V first = (((sum + value(q)) + value(q + 1)) + value(q + 5)) + value(q + 7);
      sum = first + (((value(q + 2) + value(q + 3)) + value(q + 4)) + value(q + 6));
    }
    for (; q < count; ++q) sum = sum + value(q);
    store(y + i, sum);
  }
}

// The range counts from 1 and includes both ends. One vector fewer than `parts` is read: with
// parts = 4 three are added to y, and with parts = 1 y stays as it is.
template <class T>
static void add_columns(index_t first, index_t last, index_t parts, int64_t ld, const T *partials, T *y) {
  const int64_t begin = int64_t(first) - 1, count = int64_t(parts) - 1;
  if (last <= begin || count < 1) return;
  const auto vector = [=](int64_t q) { return partials + q * ld; };
  constexpr bool has_chains = std::is_same_v<T, zelk_complex_float>;
  // Fours are counted from `begin`, not from element 0. With begin = 2 and last = 13 there are 11
  // elements, so end = 10, and elements 10 to 12 go through the chains.
  const int64_t end = has_chains ? last - (last - begin) % 4 : last;
  add_vectors<one_by_one>(count, begin, end, vector, y);
  if constexpr (has_chains) add_in_chains(count, end, last, vector, y);
}

// From a hundred elements on, whole fours of them take another order.
template <row_sum fours, row_sum others, class T, class Vector>
static void add_chunk(int64_t count, int64_t n, const Vector &vector, T *y) {
  if (count < 1 || n < 1) return;
  // Of 103 elements, 100 take the first order and 3 the second; 99 elements take the second
  // throughout.
  const int64_t together = n < 100 ? 0 : n / 4 * 4;
  add_vectors<fours>(count, 0, together, vector, y);
  add_vectors<others>(count, together, n, vector, y);
}

template <class T> inline constexpr row_sum order_of_fours = is_complex<T> ? one_by_one : running;
template <class T> inline constexpr row_sum lower_order = is_complex<T> ? quarters_16 : quarters_8;
// For real numbers this is also the order of the whole fours, so reaching a hundred elements
// changes the order for complex ones alone.
template <class T> inline constexpr row_sum upper_order = !is_complex<T>                           ? running
                                                          : std::is_same_v<T, zelk_complex_double> ? quarters_16_4
                                                                                                   : quarters_16;

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// The plain form reads one block, the other two a table of pointers. The lower form shifts its
// vectors by the same place: first_part = 2, part_end = 4 and n = 100 give partials[1] + 100 and
// partials[2] + 100. The upper form passes over partials[0] and shifts by ever fewer strides:
// last_part = 3 and a stride of 50 give partials[1] + 100, partials[2] + 50 and partials[3].
// Offsets are computed in 64 bits, so a narrow index_t cannot overflow them.
#define PARTIAL_RESULTS(letter, T)                                                                                     \
  void ZELK_SPBLAS(letter##split_par) ZELK_SPBLAS_SPLIT_ARGS(index_t, T) {                                             \
    add_columns<T>(*first, *last, *parts, *ld, partials, y);                                                           \
  }                                                                                                                    \
  void ZELK_SPBLAS(letter##split_syml_par) ZELK_SPBLAS_SPLIT_LOWER_ARGS(index_t, T) {                                  \
    (void)unused;                                                                                                      \
    const int64_t own = int64_t(*first_part) - 1, place = own * *n;                                                    \
    add_chunk<order_of_fours<T>, lower_order<T>>(                                                                      \
        int64_t(*part_end) - 1 - own, *n, [=](int64_t q) { return zelk::anywhere(partials)[own + q] + place; }, y);    \
  }                                                                                                                    \
  void ZELK_SPBLAS(letter##split_symu_par) ZELK_SPBLAS_SPLIT_UPPER_ARGS(index_t, T) {                                  \
    (void)unused;                                                                                                      \
    const int64_t count = *last_part, step = *stride;                                                                  \
    add_chunk<order_of_fours<T>, upper_order<T>>(                                                                      \
        count, *n, [=](int64_t q) { return zelk::anywhere(partials)[q + 1] + (count - 1 - q) * step; }, y);            \
  }
PARTIAL_RESULTS(s, float)
PARTIAL_RESULTS(d, double)
PARTIAL_RESULTS(c, zelk_complex_float)
PARTIAL_RESULTS(z, zelk_complex_double)

void *ZELK_SPBLAS(spmalloc)(const int64_t *size) { return *size == 0 ? nullptr : zelk_serv_malloc(*size, 128); }
// Takes the address of the caller's pointer and leaves that pointer as it is, so it must not be
// used afterwards.
void ZELK_SPBLAS(spfree)(void *const *block) { zelk_serv_free(*block); }

// Copies and transpositions out of place.
#include "core/zelk_core_trans.h"
#include "trans/trans.h"

namespace zelk::trans {

// Copies nothing when a pointer is null, or when the bytes don't fit.
static void trans_bounded_copy(void *to, size_t size, const void *from, size_t count) {
  if (to && from && count <= size) std::memmove(to, from, count);
}

// Halves n positions down to pieces of at most four, and tells their sizes in order.
template <class Visit> static void halve(int64_t n, const Visit &visit) {
  if (n <= 4) {
    visit(n);
  } else {
    halve(n / 2, visit);
    halve(n - n / 2, visit);
  }
}

// The same with the other factor's parts fused: those with the real part of x.
template <class T, bool conjugates> struct scaled_singly {
  T alpha;
  template <class V> ZELK_INLINE V operator()(V x) const {
    return times<T>(conjugates ? conjugate<T>(x) : x, broadcast_element<V>(alpha));
  }
};

// alpha * x as in a group where `grouped` isn't 0, and as outside of one where it is.
template <class T, bool conjugates> struct scaled_by_group {
  T alpha;
  template <class V> ZELK_INLINE V operator()(V x, V grouped) const {
    const V in_group = scaled<T, conjugates>{alpha}(x);
    const V single = scaled_singly<T, conjugates>{alpha}(x);
    return grouped != V{} ? in_group : single;
  }
};

// Double-complex elements are scaled in groups of four consecutive ones of a line, and those outside a group round
// otherwise. In a copy the groups follow each other from the line's start; in a transposition they are the pieces of
// four that halving the line gives.
template <bool transposes, bool conjugates>
static void scale_in_groups(int64_t lines, int64_t length, zelk_complex_double alpha,
                            strided<const zelk_complex_double> a, strided<zelk_complex_double> b) {
  using T = zelk_complex_double;
  if constexpr (!transposes) {
    const int64_t whole = length / 4 * 4;
    walk_matrix(lines, whole, b, scaled<T, conjugates>{alpha}, operand<reading::along, T>(a));
    walk_matrix(lines, length - whole, b.from(0, whole), scaled_singly<T, conjugates>{alpha},
                operand<reading::along, T>(a.from(0, whole)));
  } else {
    constexpr int64_t most = 512;
    T grouped[most]; // for each of the positions from `start` on
    int64_t start = 0, positions = 0;
    const auto flush = [&] {
      walk_matrix(positions, lines, b.from(start, 0), scaled_by_group<T, conjugates>{alpha},
                  operand<reading::across, T>(a.from(0, start)), operand<reading::across, T>(grouped, 0));
      start += positions;
      positions = 0;
    };
    halve(length, [&](int64_t n) {
      if (positions + n > most) flush();
      for (const int64_t end = positions + n; positions < end; ++positions)
        grouped[positions] = {double(n == 4), double(n == 4)};
    });
    flush();
  }
}

template <bool transposes, bool conjugates, class T>
static void scale(int64_t lines, int64_t length, T alpha, strided<const T> a, strided<T> b) {
  if constexpr (sizeof(T) == 16)
    scale_in_groups<transposes, conjugates>(lines, length, alpha, a, b);
  else if constexpr (transposes)
    walk_matrix(length, lines, b, scaled<T, conjugates>{alpha}, operand<reading::across, T>(a));
  else
    walk_matrix(lines, length, b, scaled<T, conjugates>{alpha}, operand<reading::along, T>(a));
}

template <class T> static void omatcopy2_seq ZELK_OMATCOPY2_ARGS(T) {
  const operation op = operation::of<T>(trans);
  if (!op.known || !(by_columns(ordering) || by_rows(ordering))) return;
  const auto [lines, length] = extent(ordering, rows, cols);
  const strided<const T> from = {a, int64_t(lda), int64_t(stridea)};
  const strided<T> to = {b, int64_t(ldb), int64_t(strideb)};
  const operand<reading::across, T> turned(from);
  const bool one = equals(alpha, 1);

  if (op.transposes && one && !op.conjugates) {
    walk_matrix(length, lines, to, moved{}, turned);
  } else if (!op.conjugates) {
    const bool without_gaps = stridea == 1 && strideb == 1 && int64_t(lda) == length && int64_t(ldb) == length;
    if (!op.transposes && one && without_gaps)
      trans_bounded_copy(b, lines * length * sizeof(T), a, lines * length * sizeof(T));
    else
      op.transposes ? scale<true, false>(lines, length, alpha, from, to)
                    : scale<false, false>(lines, length, alpha, from, to);
  } else if constexpr (is_complex<T>) {
    if (op.transposes && one)
      walk_matrix(length, lines, to, conjugated{}, turned);
    else
      op.transposes ? scale<true, true>(lines, length, alpha, from, to)
                    : scale<false, true>(lines, length, alpha, from, to);
  }
}

} // namespace zelk::trans

using namespace zelk::trans;

// Batches of one matrix are a matrix; others, and large matrices, are the core library's to share out.
#define OMATCOPY(t, T)                                                                                                 \
  void zelk_trans_avx2_zelk_##t##omatcopy2_seq ZELK_OMATCOPY2_ARGS(T) {                                                \
    omatcopy2_seq(ordering, trans, rows, cols, alpha, a, lda, stridea, b, ldb, strideb);                               \
  }                                                                                                                    \
  void zelk_trans_avx2_zelk_##t##omatcopy2 ZELK_OMATCOPY2_ARGS(T) {                                                    \
    if (rows == 0 || cols == 0) return;                                                                                \
    const auto copy = worth_sharing<T>(rows, cols, 32768) ? zelk_trans_zelk_##t##omatcopy2_par : omatcopy2_seq<T>;     \
    copy(ordering, trans, rows, cols, alpha, a, lda, stridea, b, ldb, strideb);                                        \
  }                                                                                                                    \
  void zelk_trans_avx2_zelk_##t##omatcopy ZELK_OMATCOPY_ARGS(T) {                                                      \
    zelk_trans_avx2_zelk_##t##omatcopy2(ordering, trans, rows, cols, alpha, a, lda, 1, b, ldb, 1);                     \
  }                                                                                                                    \
  void zelk_trans_avx2_zelk_##t##omatcopy_batch ZELK_OMATCOPY_BATCH_ARGS(T) {                                          \
    if (group_count != 0)                                                                                              \
      zelk_trans_zelk_##t##omatcopy_batch_par(ordering, trans, rows, cols, alpha, a, lda, b, ldb, group_count,         \
                                              group_size);                                                             \
  }                                                                                                                    \
  void zelk_trans_avx2_zelk_##t##omatcopy_batch_strided ZELK_OMATCOPY_BATCH_STRIDED_ARGS(T) {                          \
    if (batch_size == 1)                                                                                               \
      zelk_trans_avx2_zelk_##t##omatcopy(ordering, trans, rows, cols, alpha, a, lda, b, ldb);                          \
    else if (batch_size != 0)                                                                                          \
      zelk_trans_zelk_##t##omatcopy_batch_strided_par(ordering, trans, rows, cols, alpha, a, lda, stridea, b, ldb,     \
                                                      strideb, batch_size);                                            \
  }
OMATCOPY(s, float)
OMATCOPY(d, double)
OMATCOPY(c, zelk_complex_float)
OMATCOPY(z, zelk_complex_double)

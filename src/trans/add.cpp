// Sums of two matrices, each as it lies, transposed, conjugated or both.
#include "core/zelk_core.h"
#include "trans/sums.h"
#include "trans/trans.h"

namespace zelk::trans {

// By the operands that are conjugated: neither, the second, the first, both. `single` is for elements past a line's
// last whole group.
template <class T> struct chains;
template <> struct chains<zelk_complex_float> {
  static constexpr chain neither = {"xi yi xr yr", "xr xi yr yi"}, neither_single = neither;
  static constexpr chain second = {"xi xr yr yi", "xr xi yr yi"}, second_single = {"xi xr yr|yi", "xr xi yr|yi"};
  static constexpr chain first = {"xr xi yr yi", "xi xr yr yi"}, first_single = {"xr xi yr|yi", "xi xr yr|yi"};
  static constexpr chain both = {"xr xi yr yi", "xi yi xr yr"};
  // Large sums along the lines: elements in pairs on 16-byte boundaries, and those without a partner.
  static constexpr chain paired = {"xr xi yr yi", "xi xr yi yr"}, unpaired = {"xi xr yr yi", "xr xi yi yr"};
};
template <> struct chains<zelk_complex_double> {
  static constexpr chain neither = {"xi yi xr yr", "xr xi yr yi"}, neither_single = {"xr yr-xi yi", "xr xi yr|yi"};
  static constexpr chain second = {"xi xr yr yi", "xr xi yr yi"}, second_single = {"xi xr yr|yi", "xi xr yr|yi"};
  static constexpr chain first = {"xr xi yr yi", "xi xr yr yi"}, first_single = second_single;
  static constexpr chain both = {"xr xi yr yi", "xi yi xr yr"};
  static constexpr chain paired = {"xi xr|yi yr", "xr xi|yr yi"}, unpaired = paired;
};

static bool is_excepted_processor() { return zelk_serv_cpuisqrv() && !zelk_serv_cpuisvzk(); }

template <class T> struct term {
  T scale;
  const T *p;
  int64_t ld;
};

// A complex sum whose parts can follow different orders.
template <class T, reading how1, reading how2> struct parted_sum {
  strided<T> out;
  operand<how1, T> first;
  operand<how2, T> second;
  T s1, s2;
  bool conjugates1, conjugates2;

  template <chain order> void add(int64_t i, int64_t j, int64_t lines, int64_t length) const {
    walk_matrix(lines, length, out.from(i, j), complex_sum<T, order>(s1, conjugates1, s2, conjugates2),
                first.from(i, j), second.from(i, j));
  }
};

// Sums along the lines, in pairs of elements that share 16 aligned bytes.
template <class T, class Sum> static void add_pairs(int64_t lines, int64_t length, const Sum &sum) {
  using order = chains<T>;
  if (sizeof(T) == 16) {
    sum.template add<order::paired>(0, 0, lines, length);
    return;
  }
  // Lines that begin on the same side of a 16-byte boundary go together.
  const int64_t together = sum.out.line % 16 ? 1 : lines;
  for (int64_t i = 0; i < lines; i += together) {
    const int64_t lead = uintptr_t(sum.out.from(i, 0).p) % 16 == 8, pairs = (length - lead) / 2 * 2;
    sum.template add<order::unpaired>(i, 0, together, lead);
    sum.template add<order::paired>(i, lead, together, pairs);
    sum.template add<order::unpaired>(i, lead + pairs, together, length - lead - pairs);
  }
}

// Whole groups in one order, the elements past the last group of a line in another.
template <class T, chain grouped, chain single, class Sum>
static void add_groups(int64_t lines, int64_t length, bool by_lines, const Sum &sum) {
  constexpr int64_t group = 64 / sizeof(T);
  if (grouped == single) {
    sum.template add<grouped>(0, 0, lines, length);
  } else if (by_lines) {
    const int64_t whole = lines / group * group;
    sum.template add<grouped>(0, 0, whole, length);
    sum.template add<single>(whole, 0, lines - whole, length);
  } else {
    const int64_t whole = length / group * group;
    sum.template add<grouped>(0, 0, lines, whole);
    sum.template add<single>(0, whole, lines, length - whole);
  }
}

// c := s1 * op1(x) + s2 * op2(y).
template <reading how1, reading how2, bool conjugates1, bool conjugates2, class T>
static void add(int64_t lines, int64_t length, term<T> x, term<T> y, T *c, int64_t ldc) {
  const strided<T> out = {c, ldc};
  const operand<how1, T> first(x.p, x.ld);
  const operand<how2, T> second(y.p, y.ld);
  if constexpr (!is_complex<T>) {
    // In place, with y's lines an awkward distance apart, single precision rounds the other product.
    const int64_t distance = y.ld / 2 % 4096;
    const bool awkward = y.ld >= 1024 && (distance == 0 || distance == 4 || distance == 60);
    if (sizeof(T) == 4 && how1 != how2 && x.p == c && x.ld == ldc && awkward)
      walk_matrix(lines, length, out, real_sum<T, false>{x.scale, y.scale}, first, second);
    else
      walk_matrix(lines, length, out, real_sum<T>{x.scale, y.scale}, first, second);
  } else {
    const parted_sum<T, how1, how2> sum = {out, first, second, x.scale, y.scale, conjugates1, conjugates2};
    using order = chains<T>;
    constexpr bool across = how1 == reading::across; // then the second operand is, too
    if constexpr (conjugates1 && conjugates2) {
      add_groups<T, order::both, order::both>(lines, length, false, sum);
    } else if constexpr (conjugates1) {
      add_groups<T, order::first, order::first_single>(lines, length, false, sum);
    } else if constexpr (conjugates2) {
      // Single complex knows no difference when both operands are transposed.
      constexpr chain single = sizeof(T) == 8 && across ? order::second : order::second_single;
      add_groups<T, order::second, single>(lines, length, false, sum);
    } else if constexpr (how2 == reading::across) {
      // When both operands are transposed, and long, the groups follow their lines.
      const bool by_lines = across && lines >= 800 && !is_excepted_processor();
      add_groups<T, order::neither, order::neither_single>(lines, length, by_lines, sum);
    } else {
      const bool tight = x.ld == length && y.ld == length && ldc == length;
      const bool small = tight && lines * length * sizeof(T) <= 1600000;
      if (small || is_excepted_processor())
        add_groups<T, order::neither, order::neither_single>(lines, length, false, sum);
      else
        tight ? add_pairs<T>(1, lines * length, sum) : add_pairs<T>(lines, length, sum);
    }
  }
}

// Operands come in this order, with the scale that belongs to them; a transposed one never stands before one that
// isn't.
static int rank(operation op) { return 2 * op.transposes + (op.transposes == op.conjugates); }

template <class T> static void omatadd_seq ZELK_OMATADD_ARGS(T) {
  operation op1 = operation::of<T>(transa), op2 = operation::of<T>(transb);
  if (rows == 0 || cols == 0 || !op1.known || !op2.known) return;
  const auto [lines, length] = extent(ordering, rows, cols);
  term<T> x = {alpha, a, int64_t(lda)}, y = {beta, b, int64_t(ldb)};
  const auto is_t = [](char letter) { return letter == 'T' || letter == 't'; };
  if (rank(op2) < rank(op1) || (is_t(transa) && is_t(transb))) {
    std::swap(op1, op2);
    std::swap(x, y);
  }
  constexpr reading along = reading::along, across = reading::across;
  using kernel = void (*)(int64_t, int64_t, term<T>, term<T>, T *, int64_t);
  static constexpr bool z = is_complex<T>; // conjugation means something
  // By the number of transposed operands, then by the operands that are conjugated. A gap is a pair in the wrong order.
  static constexpr kernel kernels[3][2][2] = {
      {{add<along, along, false, false, T>, nullptr}, {add<along, along, z, false, T>, add<along, along, z, z, T>}},
      {{add<along, across, false, false, T>, add<along, across, false, z, T>},
       {add<along, across, z, false, T>, add<along, across, z, z, T>}},
      {{add<across, across, false, false, T>, add<across, across, false, z, T>},
       {nullptr, add<across, across, z, z, T>}}};
  kernels[op1.transposes + op2.transposes][op1.conjugates][op2.conjugates](lines, length, x, y, c, ldc);
}

} // namespace zelk::trans

#define OMATADD_SEQ(name, T)                                                                                           \
  void name ZELK_OMATADD_ARGS(T) {                                                                                     \
    zelk::trans::omatadd_seq(ordering, transa, transb, rows, cols, alpha, a, lda, beta, b, ldb, c, ldc);               \
  }
OMATADD_SEQ(zelk_trans_avx2_zelk_somatadd_seq, float)
OMATADD_SEQ(zelk_trans_avx2_zelk_domatadd_seq, double)
OMATADD_SEQ(zelk_trans_avx2_zelk_comatadd_seq, zelk_complex_float)
OMATADD_SEQ(zelk_trans_avx2_zelk_zomatadd_seq, zelk_complex_double)

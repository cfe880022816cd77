// General CSR matrices times dense ones by columns. Several columns share a walk over all rows, each in lanes of its
// own. In which order a sum adds up depends on the mean length of the rows, and on the column's group: columns go in
// fours, and those behind the last four form a group of their own.
#include "rounding/orders.h"
#include "rounding/scaling.h"
#include "rounding/steps.h"
#include "simd/abreast.h"
#include "sparse/mm/turned.h"
#include "zelk_avx2/sparse_mm.h"

namespace zelk::ZELK_WIDTH {

template <class T, layout order = layout::column_major> struct product_by_columns {
  int64_t start, end; // rows
  csr_matrix<T> a;
  dense_columns<const T, order> b; // its rows count as the indices of A's columns
  dense_columns<T, order> c;
  T alpha, beta;
};

template <class T> inline constexpr bool is_double_complex = std::is_same_v<T, zelk_complex_double>;

// With short rows, double complex sums differ where beta is 0.
enum class row_kind { is_short, is_short_without_beta, is_long };

// How the sums of a group add up.
struct group_rules {
  row_sum order = {};
  bool half_fused = false;       // half of a complex product's four
  bool first_half_fused = false; // in the group's first column only
};

template <class T> constexpr group_rules rules_for(int group, row_kind rows) {
  constexpr row_sum rounded_in_turn{{}, rounded_rest};
  if (rows == row_kind::is_long) {
    if (group <= 2) return {{{{4, 4, true}, {2, 2}}, rounded_rest}};
    if (!is_complex<T> && wide_index)
      return {{{{2, 2}}, {.rounded = sum_rest::all, .goes = rest_place::into_partial_sums}}};
    if (is_double_complex<T> && group == 4) return {{{{4, 4}}, {.goes = rest_place::into_partial_sums}}};
    return {by_4_2};
  }
  if (!is_complex<T>) return {group <= 2 ? rounded_in_turn : row_sum{}};
  if (!is_double_complex<T>) return {group == 1 ? rounded_in_turn : row_sum{}, group == 2};
  if (rows == row_kind::is_short_without_beta) return {group == 4 ? rounded_in_turn : row_sum{}, group <= 2};
  return {group == 2 ? rounded_in_turn : row_sum{}, group % 2 == 1, group % 2 == 0};
}

// The first element of one register with the others of another.
template <class T, class V> static ZELK_INLINE V replace_first(V v, V first) {
  if constexpr (sizeof(V) == sizeof(T))
    return first;
  else
    return pick_lanes<lanes<V>, [](int i) { return i < parts<T> ? lanes<V> + i : i; }>(v, first);
}

// A row's entries times rows of B, in so many registers of columns that belong to groups of the same size.
template <class T, class V, layout order, int registers, int group, row_kind rows> struct group_terms {
  using S = abreast<V, registers>;
  static constexpr bool packed = false;
  static constexpr group_rules rules = rules_for<T>(group, rows);
  static constexpr int width = sizeof(V) / sizeof(T);
  using step = std::conditional_t<rows == row_kind::is_long, difference_step<>,
                                  std::conditional_t<rules.half_fused, half_fused_step<false>, plain_step>>;
  csr_row<T> row;
  dense_columns<const T, order> b;

  template <bool rounded> ZELK_INLINE void add(S &sums, int64_t i) const {
    const V a = broadcast_element<V>(row.value(i));
    const index_t column = row.columns[i];
#pragma GCC unroll 4
    for (int r = 0; r < registers; ++r) {
      const V x = b.template load_row<V>(column, r * width), old = sums.of[r];
      sums.of[r] = step::template add<T, rounded>(old, a, x);
      if (rules.first_half_fused && r * width % group == 0)
        sums.of[r] = replace_first<T>(sums.of[r], half_fused_step<false>::add<T, false>(old, a, x));
    }
  }
};

// ---- alpha and beta ----

// p·q + r·t, as two sums of which each has a rounded product. The imaginary part adds p.im·q.re last.
template <class V> static ZELK_INLINE V joined(V p, V q, V r, V t) {
  const V first = fma(real_parts(p), q, real_parts(r) * t);
  const V last = imaginary_parts(p) * swap_pairs(q);
  const V other = imaginary_parts(r) * swap_pairs(t);
  return combine_parts(first - fma(imaginary_parts(p), swap_pairs(q), other),
                       fma(real_parts(p), q, fma(real_parts(r), t, other)) + last);
}

// alpha·s + beta·c for single complex elements: all fused but for the products with alpha.im.
template <class V> static ZELK_INLINE V scaled_single(zelk_complex_float alpha, V s, zelk_complex_float beta, V c) {
  if constexpr (sizeof(V) == 8) {
    return narrow(scaled_single(alpha, widen(s), beta, widen(c)));
  } else {
    const V turned = swap_pairs(c);
    const V first = broadcast_pair<V>(-alpha.im, alpha.im) * swap_pairs(s);
    const V second = fma(broadcast_pair<V>(-beta.im, alpha.re), combine_parts(turned, s), first);
    const V third = fma(broadcast_pair<V>(alpha.re, beta.im), combine_parts(s, turned), second);
    return fma(broadcast<V>(beta.re), c, third);
  }
}

// What becomes of C. `has_first`: the register begins with the first column of a group.
template <row_kind rows, class T, class V> static ZELK_INLINE V scaled(T alpha, V s, T beta, V c, bool has_first) {
  if constexpr (!is_complex<T>) {
    return scaled_sum<scaling_order::alpha_s_y>(alpha, s, beta, c);
  } else if constexpr (!is_double_complex<T>) {
    return scaled_single(alpha, s, beta, c);
  } else {
    const V by_alpha = broadcast_element<V>(alpha), by_beta = broadcast_element<V>(beta);
    const V others = joined(c, by_beta, s, by_alpha);
    if (!has_first) return others;
    return replace_first<T>(others, rows == row_kind::is_long ? scaled_sum<scaling_order::y_s_alpha>(alpha, s, beta, c)
                                                              : joined(by_alpha, s, by_beta, c));
  }
}

// ---- the product ----

// All rows in so many columns from j on, which belong to groups of the same size.
template <int columns, int group, row_kind rows, class T, layout order>
__attribute__((noinline)) static void multiply_columns(const product_by_columns<T, order> &p, int64_t j) {
  constexpr int width = columns == 3 ? 1 : std::min<int>(columns, 32 / sizeof(T)), registers = columns / width;
  using V = elements<T, width>;
  using terms_of = group_terms<T, V, order, registers, group, rows>;
  const bool reads_c = !is_zero(p.beta);
  const auto b = p.b.from(j);
  for (int64_t i = p.start; i < p.end; ++i) {
    const csr_row<T> row = p.a.row(i);
    p.a.prefetch_behind(row);
    const auto sums = sum_row<terms_of::rules.order>(row.begin, row.end, terms_of{row, b});
#pragma GCC unroll 4
    for (int r = 0; r < registers; ++r) {
      const int64_t at = j + r * width;
      const V s = sums.of[r], alpha = broadcast_element<V>(p.alpha);
      V result = is_double_complex<T> ? times<T>(s, alpha) : times<T>(alpha, s);
      if (reads_c) result = scaled<rows>(p.alpha, s, p.beta, p.c.template load_row<V>(i, at), r * width % group == 0);
      if constexpr (order == layout::row_major) {
        store(p.c.element(i, at), result);
        continue;
      }
      T each[width];
      store(each, result);
#pragma GCC unroll 8
      for (int k = 0; k < width; ++k) store(p.c.element(i, at + k), each[k]);
    }
  }
}

template <row_kind rows, class T, layout order> static void multiply_groups(const product_by_columns<T, order> &p) {
  int64_t j = 0;
  if constexpr (order == layout::row_major && !is_complex<T> &&
                (std::is_same_v<T, float> || rows != row_kind::is_long)) {
    for (; p.c.last - j >= 16; j += 16) multiply_columns<16, 4, rows>(p, j);
  }
  if constexpr (!is_double_complex<T>) { // four of these are enough
    for (; p.c.last - j >= 8; j += 8) multiply_columns<8, 4, rows>(p, j);
  }
  for (; p.c.last - j >= 4; j += 4) multiply_columns<4, 4, rows>(p, j);
  switch (p.c.last - j) {
  case 3:
    return multiply_columns<3, 3, rows>(p, j);
  case 2:
    return multiply_columns<2, 2, rows>(p, j);
  case 1:
    return multiply_columns<1, 1, rows>(p, j);
  }
}

template <row_kind rows, class T> static void multiply_rows(const product_by_columns<T> &p, bool is_sparse) {
  const auto multiply = [&](const auto &b, const auto &c) {
    multiply_groups<rows>(product_by_columns<T, layout::row_major>{p.start, p.end, p.a, b, c, p.alpha, p.beta});
  };
  // Two double complex ones fill a register as they lie. Few entries aren't worth a look at their columns.
  const bool turns = !is_double_complex<T> && p.c.last >= 8 && !is_sparse;
  if (!turns ||
      !multiply_turned(p.start, p.end, 1, extent_of(p.a, p.start, p.end), p.b, p.c, !is_zero(p.beta), multiply))
    multiply_groups<rows>(p);
}

template <class T> static void multiply_by_columns(const product_by_columns<T> &p) {
  if (p.end <= p.start) return;
  const int64_t entries = int64_t(p.a.ends[p.end - 1]) - int64_t(p.a.begins[p.start]);
  const double mean = double(entries) / double(p.end - p.start);
  const bool is_sparse = mean <= 2 || entries < 128;
  if (mean > 8) return multiply_rows<row_kind::is_long>(p, is_sparse);
  if constexpr (is_double_complex<T>) {
    if (is_zero(p.beta)) return multiply_rows<row_kind::is_short_without_beta>(p, is_sparse);
  }
  multiply_rows<row_kind::is_short>(p, is_sparse);
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

#define KERNEL(letter, T)                                                                                              \
  int64_t ZELK_SPARSE(letter##_csr_ng_n_mm_f_ker) ZELK_SPARSE_MM(index_t, , T) {                                       \
    multiply_by_columns<T>(                                                                                            \
        {start, end, {values, col_indx, rows_start, rows_end, base}, {b, ldb}, {c, ldc, 0, n}, alpha, beta});          \
    return 0;                                                                                                          \
  }
KERNEL(s, float)
KERNEL(d, double)
KERNEL(c, zelk_complex_float)
KERNEL(z, zelk_complex_double)

// Rows of a matrix of which one triangle is stored, so that every entry stands for its mirror image too.
#pragma once

#include "spblas/csr/orders.h"
#include "storage/row_terms.h"

namespace zelk::ZELK_WIDTH {

// Real products, rounded or fused.
template <class T> ZELK_INLINE void add_product(unaligned<T> &to, T a, T b, bool rounded) {
  to = rounded ? to + a * b : fma<T>(a, b, to);
}

// entry(sum, p, is_grouped) for a row's entries. In whole groups every place has a sum of its own; the entries behind
// them go one by one.
template <int group, class S, class Entry>
ZELK_INLINE S walk_entries(int64_t p, int64_t end, S start, const Entry &entry) {
  S sum = start;
  if constexpr (group > 0) {
    if (end - p >= group) {
      S sums[group] = {};
      for (; end - p >= group; p += group) {
#pragma GCC unroll 8
        for (int j = 0; j < group; ++j) entry(sums[j], p + j, true);
      }
#pragma GCC unroll 4
      for (int half = group / 2; half > 0; half /= 2) {
#pragma GCC unroll 4
        for (int j = 0; j < half; ++j) sums[j] = sums[j] + sums[j + half];
      }
      sum = start + sums[0];
    }
  }
  for (; p < end; ++p) entry(sum, p, false);
  return sum;
}

// One row of a matrix of which one triangle is used. x and y are addressed by stored columns, `own` is the row's.
template <member me, class T>
requires(!is_complex<T>) static void add_mirrored_row(const csr_row<T> &row, index_t own, T alpha,
                                                      const unaligned<T> *x, unaligned<T> *y) {
  constexpr part strict = strict_part(me);
  constexpr bool is_skew = me.kind == matrix_kind::skew;
  const T own_x = x[own];
  if constexpr (is_skew || (me.is_unit() && me.base == 0)) {
    // The whole row is added first. What doesn't belong to the triangle is taken away on the way back.
    const row_terms<T, part::all> terms{row, x, own};
    y[own] = fma<T>(alpha, sum_row<find(product_orders, me, wide_index)>(row.begin, row.end, terms), y[own]);
    const T surplus =
        walk_entries < wide_index ? 0 : 2 > (row.begin, row.end, T(0), [=](T &sum, int64_t p, bool rounded) {
                                          const index_t column = row.columns[p];
                                          const T scaled = alpha * row.value(p);
                                          if (lies_in<strict>(column, own))
                                            add_product(y[column], is_skew ? -scaled : scaled, own_x, rounded);
                                          else
                                            sum = fma<T>(scaled, x[column], sum);
                                        });
    const T rest = y[own] - surplus;
    y[own] = me.is_unit() ? fma(alpha, own_x, rest) : rest;
  } else {
    const T scaled_x = alpha * own_x;
    constexpr int group = me.is_unit() && !wide_index ? 2 : 0;
    const T sum =
        walk_entries<group>(row.begin, row.end, me.is_unit() ? own_x : T(0), [=](T &sum, int64_t p, bool rounded) {
          const index_t column = row.columns[p];
          const bool inside = lies_in<strict>(column, own);
          if (inside) add_product<T>(y[column], scaled_x, row.value(p), rounded);
          if (inside || (!me.is_unit() && column == own)) sum = fma<T>(row.value(p), x[column], sum);
        });
    add_product<T>(y[own], alpha, sum, me.is_unit());
  }
}

// ---- complex rows ----

// How a mirrored row is walked. In two passes the sum of the whole row comes first, and what doesn't belong to the
// triangle is taken away again on the way back.
constexpr bool has_two_passes(member m) {
  const bool is_plain = m.kind == matrix_kind::symmetric && m.operation == operation::plain;
  return m.kind == matrix_kind::skew || (m.base == 0 && (m.is_unit() || !is_plain));
}

// In two passes, whether alpha is in what is taken away again, and whether an entry's product with it is fused: in most
// kinds that depends on whether the entry stands in a whole group.
constexpr bool has_factor_in_surplus(member m) { return m.kind == matrix_kind::skew || m.is_unit(); }
constexpr bool fuses_factor(member m, bool is_grouped) {
  if (m.kind == matrix_kind::skew) return is_grouped || m.is_single();
  return m.is_unit() ? m.kind != matrix_kind::hermitian : is_grouped;
}

// y += alpha·s for a row that is walked once. Unit diagonals round all products of the real part.
template <member me, class T> ZELK_INLINE void add_own_sum(T alpha, T s, bool is_empty, unaligned<T> &to) {
  const T y = to;
  if constexpr (me.is_unit()) {
    const T all = plain_step::add<T, true>(y, s, alpha);
    to = T{all.re, is_empty ? (alpha.im * s.re + alpha.re * s.im) + y.im : y.im + times(alpha, s).im};
  } else {
    const T half = add_half_whole(y, s, alpha);
    to = T{me.conjugates() ? plain_step::add<T, false>(y, s, alpha).re : half.re, half.im};
  }
}

// y - correction + alpha·x, in one of three orders.
template <member me, class T> ZELK_INLINE T add_unit_term(T y, T correction, T alpha, T x) {
  if constexpr (wide_index && !me.is_single())
    return {fma(alpha.re, x.re, y.re) - fma(alpha.im, x.im, correction.re),
            fma(alpha.im, x.re, y.im - correction.im) + alpha.re * x.im};
  else if constexpr (!wide_index && me.kind == matrix_kind::symmetric)
    return plus(plain_step::add<T, false>(y, x, alpha), negated(correction));
  else
    return plain_step::add<T, false>(plus(y, negated(correction)), x, alpha);
}

// A single complex element fills the low half of 16 bytes from load to store: cutting it to size for every step would
// lengthen the chain of a sum.
template <class T> using lone_element = elements<T, 16 / sizeof(T)>;
ZELK_INLINE reg<double, 2> lone(reg<double, 2> x) { return x; }
ZELK_INLINE reg<float, 4> lone(reg<float, 2> x) { return widen(x); }
template <class T> ZELK_INLINE lone_element<T> load_lone(const void *p) { return lone(load<element_register<T>>(p)); }
template <class T> ZELK_INLINE T first_element(lone_element<T> x) { return {x[0], x[1]}; }
template <class T> ZELK_INLINE void store_lone(unaligned<T> *p, lone_element<T> x) {
  if constexpr (is_single<T>)
    store(p, narrow(x));
  else
    store(p, x);
}

// Entries that are walked at once, and rounded in a way of their own.
template <class T> inline constexpr int mirror_group = 64 / sizeof(T);

// store(y, update(y, value, is_grouped)) for the elements of y that entries p to end - 1 are mirrored to. No two are
// the same.
template <bool is_grouped, class T, class Update>
ZELK_INLINE void update_apart(const csr_row<T> &row, int64_t p, int64_t end, unaligned<T> *y, const Update &update) {
  using V = reg<real_of<T>>;
  constexpr int n = 32 / sizeof(T);
  for (; end - p >= n; p += n) {
    unaligned<T> *to[n];
#pragma GCC unroll 4
    for (int i = 0; i < n; ++i) to[i] = y + row.columns[p + i];
    const auto place = [&](int i) { return to[i]; };
    const V fresh = update(collect<V, T>(place), load<V>(row.values + p), is_grouped);
    dense_columns<T, layout::column_major>::scatter(fresh, place);
  }
  for (; p < end; ++p) {
    auto *to = y + row.columns[p];
    store_lone(to, update(load_lone<T>(to), load_lone<T>(row.values + p), is_grouped));
  }
}

// What a row's sum has too much: so many entries, the last of them at that position.
struct surplus {
  int64_t count = 0, last = 0;
};

// The same for all entries strictly inside the triangle. Returns those that the row's sum has too much.
template <member me, class T, class Update>
ZELK_INLINE surplus update_mirrors(const csr_row<T> &row, index_t own, unaligned<T> *y, const Update &update) {
  surplus found;
  const auto leave_out = [&](int64_t p) {
    if (has_factor_in_surplus(me) || row.columns[p] != own) found = {found.count + 1, p};
  };
  int64_t begin = row.begin, end = row.end;
  const int64_t grouped = end - (end - begin) % mirror_group<T>;
  if (ascends(row)) {
    if constexpr (me.is_lower())
      for (; begin < end && row.columns[end - 1] >= own; --end) leave_out(end - 1);
    else
      for (; begin < end && row.columns[begin] <= own; ++begin) leave_out(begin);
    update_apart<true>(row, begin, std::min(grouped, end), y, update);
    update_apart<false>(row, std::max(grouped, begin), end, y, update);
  } else {
    for (int64_t p = begin; p < end; ++p) {
      if (!lies_in<strict_part(me)>(index_t(row.columns[p]), own))
        leave_out(p);
      else if (p < grouped)
        update_apart<true>(row, p, p + 1, y, update);
      else
        update_apart<false>(row, p, p + 1, y, update);
    }
  }
  return found;
}

// The surplus, added to `start`.
template <member me, class T> ZELK_INLINE lone_element<T>
add_surplus(const csr_row<T> &row, index_t own, T alpha, const unaligned<T> *x, lone_element<T> start, surplus found) {
  using S = lone_element<T>;
  constexpr int group = mirror_group<T>;
  const auto entry = [=](S &sum, int64_t p, bool is_grouped) {
    const index_t column = row.columns[p];
    if (lies_in<strict_part(me)>(column, own)) return;
    const S value = load_lone<T>(row.values + p);
    if constexpr (has_factor_in_surplus(me)) {
      const bool fuses = fuses_factor(me, is_grouped);
      const S a = scaled_entry<me.conjugates()>(alpha, value, fuses), at = load_lone<T>(x + column);
      sum = fuses || me.kind != matrix_kind::skew ? plain_step::add<T, false>(sum, a, at)
                                                  : plain_step::add<T, true>(sum, a, at);
    } else if (column != own) {
      sum = lane_step<me>::template add<T, false>(sum, value, load_lone<T>(x + column));
    }
  };
  if (found.count > 1) return walk_entries<group>(row.begin, row.end, start, entry);
  // In most matrices it is the diagonal, if anything. Groups that add nothing still make a positive zero of a negative
  // one.
  const int64_t length = row.end - row.begin, grouped = row.end - length % group;
  if (length >= group && found.count == 1 && found.last < grouped) {
    S one{};
    entry(one, found.last, true);
    return start + (one + S{});
  }
  S sum = length >= group ? start + S{} : start;
  if (found.count == 1) entry(sum, found.last, false);
  return sum;
}

template <member me, class T>
requires is_complex<T>
static void add_mirrored_row(const csr_row<T> &row, index_t own, T alpha, const unaligned<T> *x, unaligned<T> *y) {
  using S = lone_element<T>;
  constexpr bool is_skew = me.kind == matrix_kind::skew, conjugates = me.conjugates();
  constexpr bool mirror_conjugates = conjugates != (me.kind == matrix_kind::hermitian);
  const bool is_empty = row.begin >= row.end;
  const S own_x = is_empty && !me.is_unit() ? S{} : load_lone<T>(x + own);

  if constexpr (!has_two_passes(me)) {
    const S scaled_x = rounded_product<T>(own_x, alpha);
    const auto entry = [=](S &sum, int64_t p, bool is_grouped) {
      const index_t column = row.columns[p];
      if (!lies_in<read_part(me)>(column, own)) return;
      const S value = load_lone<T>(row.values + p), at = load_lone<T>(x + column);
      if (column != own) {
        const S old = load_lone<T>(y + column);
        store_lone(y + column, is_grouped
                                   ? add_rounded_then_subtract<T, mirror_conjugates>(old, value, scaled_x)
                                   : add_half_fused<T>(old, mirror_conjugates ? conjugate<T>(value) : value, scaled_x));
      }
      using step = std::conditional_t<me.is_unit(), lane_step<me>, half_fused_step<conjugates>>;
      sum = step::template add<T, false>(sum, value, at);
    };
    constexpr int group = me.is_unit() ? mirror_group<T> : 0;
    const S sum = walk_entries<group>(row.begin, row.end, me.is_unit() ? own_x : S{}, entry);
    add_own_sum<me>(alpha, first_element<T>(sum), is_empty, y[own]);
  } else {
    constexpr row_sum order = find(complex_product_orders, me, wide_index);
    const S all =
        lone(sum_row<order>(row.begin, row.end, row_terms<T, part::all, difference_step<conjugates>>{row, x, own}));
    if constexpr (has_factor_in_surplus(me))
      store_lone(y + own, plain_step::add<T, false>(load_lone<T>(y + own), all, lone(to_register(alpha))));
    if (is_skew && is_empty) return;
    const T x_element = first_element<T>(own_x);
    const surplus found = update_mirrors<me>(row, own, y, [=]<class V>(V old, V value, bool is_grouped) {
      const V by = broadcast_element<V>(x_element);
      const V a = scaled_entry<mirror_conjugates>(alpha, value, fuses_factor(me, is_grouped));
      if constexpr (is_skew) {
        const V fresh = subtract_product<T, false>(old, a, by);
        return is_grouped && !me.is_single() ? combine_parts(plain_step::add<T, true>(old, V(-a), by), fresh) : fresh;
      } else {
        if (is_grouped) return add_rounded_then_subtract<T>(old, by, a);
        return me.is_unit() ? plain_step::add<T, false>(old, a, by) : add_half_fused<T>(old, by, a);
      }
    });
    // Without alpha the surplus is added to minus the sum.
    const S start = has_factor_in_surplus(me) ? S{} : -all;
    const T rest = first_element<T>(add_surplus<me>(row, own, alpha, x, start, found));
    const T old = y[own];
    if constexpr (is_skew)
      y[own] = plus(old, negated(rest));
    else if constexpr (me.is_unit())
      y[own] = add_unit_term<me>(old, rest, alpha, x_element);
    else
      y[own] = T{fma(alpha.im, rest.im, -fma(rest.re, alpha.re, -old.re)),
                 fma(-alpha.im, rest.re, -(alpha.re * rest.im)) + old.im};
  }
}

} // namespace zelk::ZELK_WIDTH

// The default kernels to the last bit: which products are fused, and in which order a line adds up.
#include "rounding/products.h"
#include "sparse/kernels.h"
#include "storage/mv_cases.h"
#include "tests/sparse/matrices.h"
#include "tests/support/steps.h"

namespace zelk::test::ZELK_WIDTH {

template <class T> struct entry {
  T a, x;
  bool counts;
};

template <class T> inline constexpr bool is_single = sizeof(real_of<T>) == 4;

template <class T> static T add_conjugated(T sum, T a, T x, bool rounded) {
  if constexpr (is_single<T>)
    return add_in_double(sum, a, x);
  else
    return rounded ? add_rounded(sum, conjugate(a), x) : add_fused(sum, conjugate(a), x);
}

// One line's own sum.
template <class T> static T gathered(const std::vector<entry<T>> &line, const mv_case &me) {
  const bool all = me.side == mv_side::whole && !me.unit;
  const auto add = [&](T &sum, size_t p, bool rounded) {
    const auto &[a, x, counts] = line[p];
    if (!counts) return;
    if (me.conj_own)
      sum = add_conjugated(sum, a, x, rounded);
    else
      sum = rounded ? add_rounded(sum, a, x) : add_fused(sum, a, x);
  };
  const size_t n = line.size();
  T sum{};
  if constexpr (!is_complex<T>) {
    size_t p = 0;
    for (; p < n / 4 * 4; ++p) add(sum, p, all);
    for (size_t last = n; last-- > p;) add(sum, last, false);
  } else {
    size_t lanes = 4;
    if (is_single<T> && !me.conj_own && (me.side == mv_side::whole ? me.unit : wide_index)) lanes = 8;
    std::vector<T> sums(lanes);
    size_t p = 0;
    for (; p < n / lanes * lanes; ++p) add(sums[p % lanes], p, all);
    sum = meet(sums);
    for (; p < n; ++p) add(sum, p, all);
  }
  return sum;
}

// alpha·s + beta·y at the end of a line.
template <class T> static T scaled(T alpha, T s, T beta, T y, bool unit) {
  if constexpr (!is_complex<T>) {
    return is_zero(beta) ? alpha * s : std::fma(beta, y, alpha * s);
  } else {
    const bool alpha_first = unit && is_single<T>;
    if (is_zero(beta)) return alpha_first ? half_fused_product(alpha, s) : half_fused_product(s, alpha);
    const auto crossed =
        alpha_first ? std::fma(s.im, alpha.re, s.re * alpha.im) : std::fma(s.re, alpha.im, s.im * alpha.re);
    return {std::fma(alpha.re, s.re, std::fma(y.re, beta.re, std::fma(-alpha.im, s.im, -(y.im * beta.im)))),
            std::fma(beta.re, y.im, std::fma(beta.im, y.re, crossed))};
  }
}

// The same for a unit matrix.
template <class T> static T scaled_vector(T alpha, T x, T beta, T y) {
  if (is_zero(beta)) return half_fused_product(alpha, x);
  if constexpr (!is_complex<T>)
    return std::fma(alpha, x, beta * y);
  else
    return {std::fma(alpha.re, x.re, std::fma(y.re, beta.re, std::fma(-alpha.im, x.im, -(y.im * beta.im)))),
            std::fma(alpha.re, x.im, std::fma(alpha.im, x.re, std::fma(beta.re, y.im, y.re * beta.im)))};
}

template <class T> static T diagonal_term(T a, T alpha, T x, T beta, T y, bool conjugated) {
  if (conjugated && is_single<T>) {
    // In double, with beta·y rounded to single.
    const T scaled = half_fused_product(beta, y);
    if constexpr (is_complex<T>) {
      const zelk_complex_double w = {alpha.re, alpha.im}, conj = {a.re, -a.im}, wide_x = {x.re, x.im};
      const zelk_complex_double t = half_fused_product(half_fused_product(w, conj), wide_x);
      if (is_zero(beta)) return {float(t.re), float(t.im)};
      return {float(t.re + scaled.re), float(t.im + scaled.im)};
    } else {
      const double t = double(a) * (double(alpha) * x);
      return T(is_zero(beta) ? t : t + scaled);
    }
  }
  const T t = half_fused_product(half_fused_product(alpha, conjugated ? conjugate(a) : a), x);
  return is_zero(beta) ? t : add_fused(t, beta, y);
}

// What the kernel makes of y, all lines in one call.
template <class T> static std::vector<T> expected(const stored_matrix<T> &stored, const mv_case &me, T alpha,
                                                  const std::vector<T> &x, T beta, std::vector<T> y) {
  const auto spread = [&](T &to, T a, T own_x) {
    if (me.conj_spread)
      to = add_conjugated(to, a, own_x, false);
    else if (me.form == mv_form::mirror && is_complex<T>)
      to = sum_of(to, half_fused_product(own_x, a));
    else
      to = add_fused(to, own_x, a);
  };
  const index_t base = stored.how.base;
  for (index_t i = 0; i < stored.lines; ++i) {
    const index_t begin = stored.starts[i] - base, end = stored.ends[i] - base;
    const auto inside = [&](index_t j, bool strict) {
      if (me.side == mv_side::lower) return strict ? j < i : j <= i;
      if (me.side == mv_side::upper) return strict ? j > i : j >= i;
      return !strict || j != i;
    };
    if (me.form == mv_form::diagonal) {
      if (me.unit) {
        y[i] = scaled_vector(alpha, x[i], beta, y[i]);
        continue;
      }
      index_t p = begin;
      while (p < end && stored.indices[p] - base != i) ++p;
      y[i] = p < end         ? diagonal_term(stored.values[p], alpha, x[i], beta, y[i], me.conj_own)
             : is_zero(beta) ? T{}
                             : half_fused_product(beta, y[i]);
      continue;
    }
    std::vector<entry<T>> line;
    T own{};
    for (index_t p = begin; p < end; ++p) {
      const index_t j = stored.indices[p] - base;
      const T a = stored.values[p];
      if (me.form == mv_form::gather) {
        line.push_back({a, x[j], inside(j, me.unit)});
      } else if (me.form == mv_form::scatter) {
        if (inside(j, me.unit)) spread(y[j], a, x[i]);
      } else if (inside(j, true)) {
        spread(y[j], a, x[i]);
        own = me.conj_own ? add_conjugated(own, a, x[j], false) : add_fused(own, a, x[j]);
      } else if (j == i && !me.unit) {
        const bool hermitian = me.conj_own != me.conj_spread;
        if constexpr (is_complex<T>) {
          if (hermitian)
            own = {std::fma(a.re, x[i].re, own.re), std::fma(a.re, x[i].im, own.im)};
          else
            own = me.conj_own ? add_conjugated(own, a, x[i], false) : add_fused(own, a, x[i]);
        } else {
          own = me.conj_own && !hermitian ? add_conjugated(own, a, x[i], false) : add_fused(own, a, x[i]);
        }
      }
    }
    if (me.form == mv_form::gather) {
      const T s = gathered(line, me);
      y[i] = scaled(alpha, me.unit ? sum_of(s, x[i]) : s, beta, y[i], me.unit);
    } else if (me.form == mv_form::scatter) {
      if (me.unit) y[i] = sum_of(y[i], x[i]);
    } else if (!me.unit) {
      y[i] = sum_of(y[i], own);
    } else if (is_complex<T> && is_single<T>) {
      y[i] = sum_of(sum_of(y[i], own), x[i]);
    } else {
      y[i] = sum_of(y[i], sum_of(own, x[i]));
    }
  }
  return y;
}

// With many lines, short ones are added up side by side: empty ones behind the others make them many.
static void check_order(index_t lines) {
  const auto test = [=]<class T>(T) {
    auto a = sparse_numbers<T>(45, 45, 7, 2);
    const auto rough = rough_numbers<T>(a.elements.size(), 8);
    for (size_t i = 0; i < rough.size(); ++i) {
      if (!is_zero(a.elements[i])) a.elements[i] = rough[i];
    }
    for (index_t i = 0; i < 20; ++i) { // lines of every length
      for (index_t j = i; j < 45; ++j) a(i, j) = a(j, i) = T{};
    }
    const auto x = rough_numbers<T>(lines, 9), y = rough_numbers<T>(lines, 10), scalars = rough_numbers<T>(2, 11);
    for (int32_t format : {sparse_csr, sparse_csc}) {
      stored_matrix<T> stored(a, {.format = format, .base = format == sparse_csc});
      stored.lines = lines;
      stored.starts.resize(lines + 1, index_t(stored.ends.back()));
      stored.ends.resize(lines, index_t(stored.ends.back()));
      const guarded<T> values(stored.values), vector(x);
      const guarded<index_t> indices(stored.indices);
      for (int32_t operation = sparse_as_is; operation <= sparse_conjugate_transposed; ++operation) {
        for (int32_t code = 0; code < 5 * 3 * 2 * 2; ++code) {
          const sparse_descr descr = {sparse_general + code / 12, sparse_lower + code / 4 % 3,
                                      sparse_non_unit + code / 2 % 2};
          const T beta = code % 2 ? scalars[1] : T{};
          guarded<T> result(y);
          const auto kernel = format == sparse_csc ? mv_kernels<T>::by_columns : mv_kernels<T>::by_rows;
          kernel(0, lines, stored.how.base, stored.starts.data(), stored.ends.data(), indices, values, scalars[0], beta,
                 vector, result, operation, descr);
          const mv_case me = find_mv_case(format == sparse_csc, operation, descr);
          EXPECT_TRUE(same_bits(result.values(), expected(stored, me, scalars[0], x, beta, y)))
              << "type " << descr.type << " fill " << descr.fill << " diagonal " << descr.diag << " operation "
              << operation << " format " << format << " size " << sizeof(T) << (is_complex<T> ? " complex" : "");
        }
      }
    }
  };
  for_each_type(test);
}
TEST(sparse_mv, adds_up_in_its_order) {
  for (index_t lines : {45, 5000}) check_order(lines);
}

} // namespace zelk::test::ZELK_WIDTH

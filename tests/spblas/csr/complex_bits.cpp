// Complex products and solves with rough numbers, to the last bit. The formulas are written out, part by part.
#include <gtest/gtest.h>

#include <cmath>

#include "core/zelk_core_settings.h"
#include "spblas/csr/orders.h"
#include "tests/spblas/csr/rough.h"
#include "tests/support/sums.h"
#include "zelk_avx2/spblas.h"

namespace zelk::ZELK_WIDTH::test {

using std::fma;

// Works out complex CSR products and triangular solves in scalar code, with a fixed mix of fused
// and separately rounded steps, and expects the kernels to give the same bits. For a product,
// check_product() scales the expected y first if rows write to each other's elements, sends the
// rows in ascending order through the formula that fits the member, then runs the kernel. For a
// solve, solve() turns a copy of the right-hand side into the solution. Kind, base, triangle and
// element size choose the formula; add_up() sets the order within a row. Only the last test, with
// diagonals of extreme size, compares approximately.
static const index_t first = 1, n = order;
template <class T> static const T alpha = {real_of<T>(0.7), real_of<T>(-0.4)};
template <class T> static const T beta = {real_of<T>(-0.3), real_of<T>(0.6)};

// Rows of any length up to 8 and up to 70, and means of just below 6, 6 and 30.
template <class T> void for_matrices(int base, bool sorted, const auto &work) {
  // The means matter because transposed_row() changes at 6 and at 30 which entries it fuses.
  for (auto [length, even] : {std::pair{8, false}, {70, false}, {5, true}, {6, true}, {30, true}}) {
    SCOPED_TRACE(length);
    work(rough_matrix<T>(length, base, sorted, even));
  }
}

// ---- v·x, or conj(v)·x, joins a sum ----

// All products fused.
template <class T> T chained(T s, T v, T x, bool conjugates) {
  // Negating is exact, so one formula serves v and conj(v). Each part rounds twice, once per fma.
  // With s = 0, v = 1 + 2i and x = 3 + 4i the real part is 3, then 3 - 8 = -5; the imaginary part
  // is 6, then 6 + 4 = 10.
  const auto im = conjugates ? -v.im : v.im;
  return {fma(-im, x.im, fma(v.re, x.re, s.re)), fma(x.im, v.re, fma(im, x.re, s.im))};
}
// Half of them rounded.
template <class T> T split(T s, T v, T x, bool conjugates) {
  // With conj(v) the first product of each part is rounded and the second fused; with v it is the
  // other way round. This holds only while the compiler doesn't contract a * b + c into an fma by
  // itself, which would turn split() into chained().
  if (conjugates) return {fma(x.im, v.im, s.re + x.re * v.re), fma(x.im, v.re, s.im - x.re * v.im)};
  return {fma(x.re, v.re, s.re) - x.im * v.im, fma(x.re, v.im, s.im) + x.im * v.re};
}
// A difference of two products joins as a whole.
template <class T> T difference(T s, T v, T x, bool conjugates, bool rounded) {
  // Adds the part whose two products have the same sign, one product after the other. That is the
  // imaginary part for v·x and the real part for conj(v)·x. The flag for rounding changes this
  // part alone.
  const auto both = [=](auto sum, auto a, auto b) {
    return rounded ? (sum + a * x.re) + b * x.im : fma(x.im, b, fma(x.re, a, sum));
  };
  // The other part forms its difference first, one product rounded and one fused, and adds it to
  // the sum in a single step.
  if (conjugates) return {both(s.re, v.re, v.im), s.im + fma(x.im, v.re, -(x.re * v.im))};
  return {s.re + fma(x.re, v.re, -(x.im * v.im)), both(s.im, v.im, v.re)};
}

// ---- products ----

template <class T> T row_product(member me, const row_of<T> &row, int64_t i, const std::vector<T> &x, T y) {
  const T a = alpha<T>, b = beta<T>;
  const bool is_general = me.kind == matrix_kind::general;
  const auto add = [&](T &sum, int64_t p, bool rounded) {
    const auto [j, v] = row[p];
    // A skipped entry keeps its position p, so the groups in add_up() are counted over the whole
    // stored row and not over the used entries.
    if (!is_used(me, i, j)) return;
    sum = is_general ? difference(sum, v, x[j], me.conjugates(), rounded) : chained(sum, v, x[j], me.conjugates());
  };
  // A unit diagonal stands for 1·x[i], which goes to add_up() as a term of its own.
  const T s = add_up<T>(find(complex_product_orders, me, wide_index), row.size(), add,
                        me.is_unit() ? std::optional<T>(x[i]) : std::nullopt);
  // This is alpha·s + beta·y with one product rounded and three fused in each part. General
  // members start the imaginary part from beta·y, the others from alpha·s: equal on paper, but not
  // in the last bit.
  return {fma(a.re, s.re, fma(b.re, y.re, fma(-a.im, s.im, -(b.im * y.im)))),
          is_general ? fma(a.im, s.re, fma(a.re, s.im, fma(b.re, y.im, b.im * y.re)))
                     : fma(b.re, y.im, fma(b.im, y.re, fma(a.im, s.re, a.re * s.im)))};
}

// y := beta·y. The last elements of double complex vectors turn the imaginary part's products round.
template <class T> void scale(std::vector<T> &y) {
  const T b = beta<T>;
  for (size_t i = 0; i < y.size(); ++i) {
    // A size of 16 bytes means two doubles. Of 10 elements, 10 / 4 * 4 = 8 come in fours, so
    // elements 8 and 9 are turned; with a multiple of four none is.
    const bool turned = sizeof(T) == 16 && i >= y.size() / 4 * 4;
    // The braces build the whole value before it is assigned, so the imaginary part still reads
    // the old real part.
    y[i] = {fma(b.re, y[i].re, -(b.im * y[i].im)),
            turned ? fma(b.im, y[i].re, y[i].im * b.re) : fma(b.re, y[i].im, b.im * y[i].re)};
  }
}

// Row i acts as a column: alpha·x[i] is formed once, and each entry adds its product with that to
// y at its own column. Several rows can reach the same element and each addition rounds, so y must
// be scaled before and the rows must come in ascending order.
template <class T> void transposed_row(member me, const row_of<T> &row, double mean, const T &x, std::vector<T> &y) {
  const T t = product_of(x, alpha<T>);
  const size_t count = row.size();
  for (size_t p = 0; p < count; ++p) {
    // From a mean of 30 on, the full fours are fused: of 31 entries the first 28. From 6 on, it is
    // the odd positions and the last one: of 7 entries those at 1, 3, 5 and 6. Below 6 it is none.
    const bool fused = mean >= 30 ? p < count / 4 * 4 : mean >= 6 && (p % 2 || p == count - 1);
    const T v = me.conjugates() ? conjugate(row[p].value) : row[p].value;
    T &to = y[row[p].column];
    // The products with v.re are fused in all cases; the choice above concerns only those with
    // v.im.
    const T half = {fma(v.re, t.re, to.re), fma(v.re, t.im, to.im)};
    to = fused ? T{fma(-v.im, t.im, half.re), fma(v.im, t.re, half.im)}
               : T{half.re - v.im * t.im, half.im + v.im * t.re};
  }
}

// alpha·v, or alpha·conj(v).
template <class T> T factor_of(T v, bool conjugates, bool fused) {
  const T a = alpha<T>;
  // Either way alpha is multiplied into v before x comes in, which rounds differently from
  // multiplying it into x first.
  if (!fused) return product_of(conjugates ? conjugate(v) : v, a);
  if (conjugates) return {fma(v.im, a.im, v.re * a.re), fma(a.im, v.re, -(v.im * a.re))};
  return {fma(a.re, v.re, -(v.im * a.im)), fma(a.re, v.im, v.re * a.im)};
}
// The products with a's real part rounded, then those with its imaginary part: fused where they are subtracted.
template <class T> T rounded_then_fused(T y, T a, T b) {
  return {fma(-a.im, b.im, y.re + a.re * b.re), (y.im + a.re * b.im) + a.im * b.re};
}

// One triangle stands for the whole matrix, so an entry inside it adds to y[i] from x[j] and to
// y[j] from x[i]. Some members do both in one pass. The others first add up the whole row, wrong
// triangle included, and take the surplus away in a second pass that also serves the y[j].
template <class T>
void mirrored_row(member me, const row_of<T> &row, int64_t i, const std::vector<T> &x, std::vector<T> &y) {
  const T a = alpha<T>, own = x[i];
  const bool is_skew = me.kind == matrix_kind::skew, is_hermitian = me.kind == matrix_kind::hermitian;
  // The mirrored entry of a Hermitian matrix is the conjugate. If the operation conjugates as
  // well, the two cancel, so mirror is true when exactly one of them holds.
  const bool conjugates = me.conjugates(), mirror = conjugates != is_hermitian, is_double = sizeof(T) == 16;
  const bool plain = me.kind == matrix_kind::symmetric && me.operation == operation::plain;
  // The same condition as in reads_everything() in products.cpp, which depends on who reads the
  // unused entries. Change both together.
  const bool two_passes = is_skew || (me.base == 0 && !(plain && !me.is_unit()));
  const int group = is_double ? 4 : 8;
  const row_sum groups{{{group, group}}, {.rounded = sum_rest::all}}; // "rounded" tells the single entries
  // Strictly within the stored triangle. In row 3 of a lower matrix column 2 is inside, while 3
  // and 5 are not; in an upper one only 5 is.
  const auto inside = [&](int64_t p) { return row[p].column != i && (row[p].column < i) == me.is_lower(); };
  T &to = y[i];
  if (!two_passes) {
    const T t = product_of(own, a);
    const auto add = [&](T &sum, int64_t p, bool is_single) {
      const auto [j, v] = row[p];
      // A non-unit diagonal entry gets past this line: it joins the sum once but isn't mirrored.
      // For a unit diagonal the stored entry is left out, and x[i] joins the sum in its place.
      if (!inside(p) && (me.is_unit() || j != i)) return;
      if (inside(p)) {
        const T m = mirror ? conjugate(v) : v;
        if (is_single)
          y[j] = {fma(m.re, t.re, y[j].re) - m.im * t.im, fma(m.re, t.im, y[j].im) + m.im * t.re};
        else if (mirror)
          y[j] = {(v.re * t.re + y[j].re) + v.im * t.im, fma(-t.re, v.im, v.re * t.im + y[j].im)};
        else
          y[j] = rounded_then_fused(y[j], v, t);
      }
      sum = me.is_unit() ? chained(sum, v, x[j], conjugates) : split(sum, v, x[j], conjugates);
    };
    const T s = me.is_unit() ? add_up<T>(groups, row.size(), add, own)
                             : add_up<T>({{}, {.rounded = sum_rest::all}}, row.size(), add);
    if (me.is_unit())
      to = {(a.re * s.re + to.re) - a.im * s.im, fma(s.im, a.re, s.re * a.im) + to.im};
    else
      to = {conjugates ? fma(-a.im, s.im, fma(a.re, s.re, to.re)) : fma(a.re, s.re, to.re) - a.im * s.im,
            fma(a.im, s.re, a.re * s.im) + to.im};
    return;
  }
  // No test for inside() here: the second pass takes out what doesn't belong.
  const auto all = [&](T &sum, int64_t p, bool rounded) {
    sum = difference(sum, row[p].value, x[row[p].column], conjugates, rounded);
  };
  const bool has_long_blocks = !is_double && !(wide_index && me.base == 1);
  const T s = add_up<T>(has_long_blocks ? quarters_32_4 : quarters_16_4, row.size(), all);
  // These members don't add s yet. The second pass starts from -s and adds the wrong triangle, and
  // y[i] then loses alpha times the result. If s is 10 and 4 of it is surplus, q is -6 and y[i]
  // gains 6·alpha. The diagonal stays in s because the second pass skips it.
  const bool subtracts = !is_skew && !me.is_unit();
  // The others add alpha·s at once. Their q is already multiplied by alpha, and it includes any
  // stored diagonal entry.
  if (!subtracts) to = {fma(-s.im, a.im, fma(a.re, s.re, to.re)), fma(a.im, s.re, fma(a.re, s.im, to.im))};
  const auto back = [&](T &sum, int64_t p, bool is_single) {
    const auto [j, v] = row[p];
    const bool fuses = is_skew ? !is_single || !is_double : me.is_unit() ? !is_hermitian : !is_single;
    if (inside(p)) {
      const T w = factor_of(v, mirror, fuses), old = y[j];
      // In a skew matrix the mirrored entry is -v, so w·x[i] is subtracted. Negating a whole fma
      // rounds like subtracting the product; only the sign of a zero result can differ.
      if (is_skew)
        y[j] = {!is_single && is_double ? (old.re - w.re * own.re) + w.im * own.im
                                        : fma(own.im, w.im, -fma(own.re, w.re, -old.re)),
                fma(-own.im, w.re, -(own.re * w.im)) + old.im};
      else if (!is_single)
        y[j] = rounded_then_fused(old, own, w);
      else
        y[j] = me.is_unit() ? chained(old, w, own, false) : split(old, w, own, false);
    } else if (!subtracts) {
      const T w = factor_of(v, conjugates, fuses);
      sum = is_skew && !fuses
                ? T{(sum.re + w.re * x[j].re) - w.im * x[j].im, (sum.im + x[j].re * w.im) + x[j].im * w.re}
                : chained(sum, w, x[j], false);
    } else if (j != i) {
      sum = chained(sum, v, x[j], conjugates);
    }
  };
  const T q = add_up<T>(groups, row.size(), back, subtracts ? T{-s.re, -s.im} : T{});
  // After the skew and the subtracting members, the last three branches belong to unit ones, which
  // also need alpha·x[i] for the diagonal. They differ in when -q joins: along with those
  // products, after them or before them.
  if (is_skew)
    to = {to.re - q.re, to.im - q.im};
  else if (subtracts)
    to = {fma(a.im, q.im, -fma(q.re, a.re, -to.re)), fma(-a.im, q.re, -(a.re * q.im)) + to.im};
  else if (wide_index && is_double)
    to = {fma(own.re, a.re, to.re) - fma(a.im, own.im, q.re), fma(own.re, a.im, to.im - q.im) + a.re * own.im};
  else if (!wide_index && !is_hermitian)
    to = plus(chained(to, own, a, false), {-q.re, -q.im});
  else
    to = chained(plus(to, {-q.re, -q.im}), own, a, false);
}

// Each used entry adds (alpha·v)·x[i] to y at its column. Here alpha goes into every v, while
// transposed_row() multiplies it into x[i] once.
template <class T>
void whole_row(member me, const row_of<T> &row, int64_t i, const std::vector<T> &x, std::vector<T> &y) {
  const bool is_double = sizeof(T) == 16, is_diagonal = me.kind == matrix_kind::diagonal;
  const bool fours = is_double && (me.is_unit() || (!wide_index && me.base == 0 && !me.is_lower()));
  // Of 21 entries, groups of 8 leave those from 16 on as the rest and groups of 4 only the one at
  // 20. A diagonal has no groups, so all of its row is rest.
  const size_t group = fours ? 4 : 8, grouped = is_diagonal ? 0 : row.size() / group * group;
  const bool rounds = is_double || (me.operation == operation::transposed && me.is_unit());
  for (size_t p = 0; p < row.size(); ++p) {
    const auto [j, v] = row[p];
    if (!is_used(me, i, j)) continue;
    const bool rounded = rounds && p >= grouped;
    const T w = factor_of(v, me.conjugates(), !rounded);
    y[j] = rounded     ? split(y[j], w, x[i], false)
           : is_double ? rounded_then_fused(y[j], x[i], w)
                       : chained(y[j], w, x[i], false);
  }
  // The unit diagonal joins after the whole row. Moving it ahead would change the roundings.
  if (me.is_unit()) y[i] = is_double ? split(y[i], alpha<T>, x[i], false) : chained(y[i], alpha<T>, x[i], false);
}

template <class T> void check_product(member me, const auto &run) {
  // The matrix is taken by value because lengthen() changes its arrays, and the caller uses it
  // again for the next row count.
  const auto check_rows = [&](rough_matrix<T> m, index_t rows) {
    const std::vector<T> x = rough_numbers<T>(rows, 2);
    std::vector<T> y = rough_numbers<T>(rows, 3), want = y;
    const bool is_whole = me.kind == matrix_kind::diagonal || (me.kind == matrix_kind::triangular && me.transposes());
    const bool spreads = is_whole || me.transposes() || me.is_mirrored();
    // Members that write to other rows' elements are left out here: added rows could change the
    // first n results.
    if (spreads && rows > n) return;
    const double mean = double(m.a.values.size()) / n;
    // The formulas that spread only add to y, so beta must be applied before the first row.
    // row_product() applies it by itself.
    if (spreads) scale(want);
    for (int64_t i = 0; i < n; ++i) {
      if (!spreads)
        want[i] = row_product(me, m.rows[i], i, x, want[i]);
      else if (is_whole)
        whole_row(me, m.rows[i], i, x, want);
      else if (me.transposes())
        transposed_row(me, m.rows[i], mean, x[i], want);
      else
        mirrored_row(me, m.rows[i], i, x, want);
    }
    // The expected values are ready by now. Further rows only make the call longer; the first n
    // must come out the same for all row counts.
    lengthen(m.a, rows);
    run(csr_arrays<T>(m.a), rows, guarded<T>(x), y.data());
    for (int64_t i = 0; i < n; ++i) ASSERT_TRUE(same_bits(y[i], want[i])) << "row " << i << " of " << rows;
  };
  const auto check = [&](const rough_matrix<T> &m) {
    for (const index_t rows : row_counts) check_rows(m, rows);
  };
  for_matrices<T>(me.base, false, check);
  for (const int64_t length : {5, 13, 31}) {
    for (const bool has_diagonal : {false, true}) {
      SCOPED_TRACE(testing::Message() << "triangle of " << length << has_diagonal);
      check(rough_matrix<T>(draw_triangle<T>(length, me.base, me.is_lower(), has_diagonal)));
    }
  }
}

// One name yields both the kernel and the member that describes it, so formula and kernel can't
// get mixed up.
#define CHECK_PAR(T, name)                                                                                             \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_product<T>(member_named(#name), [](const csr_arrays<T> &a, index_t last, const T *x, T *y) {                 \
      ZELK_SPBLAS(name##__mvout_par)                                                                                   \
      (&first, &last, &n, &n, &alpha<T>, a.values, a.columns, a.begins, a.ends, x, y, &beta<T>);                       \
    });                                                                                                                \
  }
// Unit diagonals are left out, as they use no entry of the matrix. The row count goes unused
// because these kernels have no range.
#define CHECK_SEQ(T, name)                                                                                             \
  if (constexpr member me = member_named(#name); me.kind != matrix_kind::diagonal || !me.is_unit()) {                  \
    SCOPED_TRACE(#name);                                                                                               \
    check_product<T>(me, [](const csr_arrays<T> &a, index_t, const T *x, T *y) {                                       \
      ZELK_SPBLAS(name##__mvout_seq)                                                                                   \
      (&n, &n, &alpha<T>, a.values, a.columns, a.begins, a.ends, x, y, &beta<T>);                                      \
    });                                                                                                                \
  }
TEST(csr_complex_bits, products) {
  ZELK_CSR_COMPLEX_ROW_PRODUCTS(CHECK_PAR)
  ZELK_CSR_COMPLEX_SPREAD_PRODUCTS(CHECK_PAR)
  ZELK_CSR_COMPLEX_WHOLE_PRODUCTS(CHECK_SEQ)
}

// ---- solves ----

// x / d: both parts divided by |d|², or multiplied by its reciprocal.
template <class T> T divided(T x, T d, bool divides) {
  using W = std::conditional_t<sizeof(T) == 16, long double, double>;
  // Float parts are worked out in double and double parts in long double, then rounded to T at the
  // end. For x = -1 + 7i and d = 3 + 4i the norm is 25 and p and q are 25 too, which gives 1 + i.
  const W re = d.re, im = d.im, norm = re * re + im * im, p = x.re * re + x.im * im, q = x.im * re - x.re * im;
  if (divides) return {real_of<T>(p / norm), real_of<T>(q / norm)};
  // The reciprocal is rounded before it is multiplied, so this can differ from the quotient above.
  return {real_of<T>(p * (1 / norm)), real_of<T>(q * (1 / norm))};
}
// The order of the arguments matters: swapping them keeps the real part, but in the imaginary part
// the other product is then the rounded one.
template <class T> T fused_product(T p, T q) { return {fma(p.re, q.re, -(p.im * q.im)), fma(p.im, q.re, p.re * q.im)}; }

// How the kernel is called: with one right-hand side, with several, or with several while
// allocations are refused. The formulas differ in rounding and order.
enum class way { of_one, of_many, without_memory };

// One right-hand side. `is_last`: it is one of the last (columns mod 4) of its call.
template <class T> void solve(member me, const rough_matrix<T> &m, way how, bool is_last, std::vector<T> &x) {
  const bool is_double = sizeof(T) == 16, conjugates = me.conjugates();
  // Both are false for without_memory, which therefore splits and divides as of_one does, though
  // it takes its order of adding from the table for many.
  const bool has_sums = how == way::of_many && me.is_lower(), is_upper = how == way::of_many && !me.is_lower();
  const bool is_sorted = is_upper && me.base == 1 && !me.is_unit();
  const bool splits = has_sums   ? is_last && wide_index && (is_double || (conjugates && me.base == 0))
                      : is_upper ? is_double || conjugates || (me.is_unit() && me.base == 1)
                                 : me.is_unit() && (is_double || conjugates);
  const bool adds_up = me.kind == matrix_kind::triangular && !me.is_transposed();
  row_sum sum_order{};
  if (adds_up && !has_sums)
    sum_order = find(how == way::of_one ? complex_solve_orders : complex_solve_many_orders, me, wide_index);
  if (!is_sorted) sum_order.rest.rounded = sum_rest::all;
  for (int64_t k = 0; k < order; ++k) {
    // A row needs the unknowns on its side of the diagonal first, so lower matrices go forwards
    // and upper ones backwards. Transposing swaps the two. For a diagonal the direction doesn't
    // matter.
    const int64_t i = me.is_lower() != me.is_transposed() || me.kind == matrix_kind::diagonal ? k : order - 1 - k;
    row_of<T> row = m.rows[i];
    T d{};
    // Without a diagonal entry d stays zero; of several, the last one counts.
    for (auto e : row) d = e.column == i ? (conjugates ? conjugate(e.value) : e.value) : d;
    const auto inside = [&](const entry<T> &e) { return e.column != i && is_used(me, i, e.column); };
    if (me.kind == matrix_kind::diagonal) {
      // The one place where alpha enters: triangular solves don't apply it.
      x[i] = fused_product(x[i], divided(alpha<T>, d, false));
    } else if (adds_up) {
      // Here positions count from the first used entry, so the others must go before add_up() sees
      // the size. The row is a copy, and the matrix stays as it is.
      if (is_sorted) std::erase_if(row, [&](auto &e) { return !inside(e); });
      const T s = add_up<T>(sum_order, row.size(), [&](T &sum, int64_t p, bool flag) {
        const auto [j, v] = row[p];
        if (!inside(row[p])) return;
        sum = is_sorted        ? difference(sum, v, x[j], conjugates, flag)
              : splits && flag ? split(sum, v, x[j], conjugates)
                               : chained(sum, v, x[j], conjugates);
      });
      const T rest = {x[i].re - s.re, x[i].im - s.im};
      if (me.is_unit())
        x[i] = rest;
      else if (is_upper)
        x[i] = fused_product(rest, divided(T{1, 0}, d, !is_double && me.base == 1 && !wide_index));
      else
        x[i] = divided(rest, d, !is_double && how != way::of_many);
    } else {
      // Transposed: the rows before have already subtracted their shares from x[i], so it only
      // needs its division and is then final. After that its own share is taken from the unknowns
      // still to come.
      if (!me.is_unit()) x[i] = divided(x[i], d, !is_double && how == way::of_one);
      const T y = x[i];
      for (size_t p = 0; p < row.size(); ++p) {
        if (!inside(row[p])) continue;
        const T a = row[p].value;
        T &t = x[row[p].column];
        // Skipped entries count here too: in a row of 11 the first 8 positions are grouped, used
        // or not.
        const bool grouped = is_double && p < row.size() / 4 * 4;
        if (conjugates)
          t = {t.re - fma(a.im, y.im, a.re * y.re),
               grouped ? a.im * y.re + fma(-a.re, y.im, t.im) : fma(a.im, y.re, fma(-a.re, y.im, t.im))};
        else if (grouped)
          t = {a.im * y.im + (t.re - a.re * y.re), t.im - (a.re * y.im + a.im * y.re)};
        else
          t = {fma(a.im, y.im, fma(-a.re, y.re, t.re)), t.im - fma(a.im, y.re, a.re * y.im)};
      }
    }
  }
}

// The kernel overwrites the right-hand side with the solution, so solve() works on a copy made
// before the call.
template <class T> void check_solve(member me, void(*kernel) ZELK_SVOUT_SEQ_ARGS(index_t, T)) {
  for_matrices<T>(me.base, false, [&](const rough_matrix<T> &m) {
    std::vector<T> x = rough_numbers<T>(n, 2), want = x;
    solve(me, m, way::of_one, false, want);
    kernel(&n, &alpha<T>, m.a.values.data(), m.a.indices.data(), m.a.begins(), m.a.ends(), x.data());
    EXPECT_TRUE(same_bits(x, want));
  });
}

// Seven columns: four, and three more, which some kernels treat in another way.
template <class T> void check_solve_many(member me, void(*kernel) ZELK_SMOUT_PAR_ARGS(index_t, T)) {
  const bool is_row_major = me.layout == layout::row_major;
  // The leading dimension is the length of a row or of a column. Element i of column c lies at i *
  // 7 + c in row-major order and at c * n + i otherwise.
  const index_t count = 7, ld = is_row_major ? count : n, none = 0;
  // Rows are sorted for base 1, the only base for which solve() has a formula that relies on it.
  for_matrices<T>(me.base, me.base == 1, [&](const rough_matrix<T> &m) {
    for (bool memory_is_short : {false, true}) {
      // Only lower matrices that aren't transposed have a formula of their own for refused memory,
      // so the second round skips the others.
      const bool is_without = memory_is_short && me.is_lower() && !me.is_transposed();
      if (memory_is_short && !is_without) continue;
      const std::vector<T> sides = rough_numbers<T>(n * count, 2);
      std::vector<T> b = sides;
      // Refused just for the call: the vectors are made before it, and the next ones need memory
      // again.
      zelk_core_refuse_allocations(memory_is_short);
      kernel(&first, &count, &n, &count, &alpha<T>, m.a.values.data(), m.a.indices.data(), m.a.begins(), m.a.ends(),
             b.data(), &ld, &none);
      zelk_core_refuse_allocations(false);
      for (int64_t c = 0; c < count; ++c) {
        std::vector<T> want(n), x(n);
        for (int64_t i = 0; i < n; ++i) {
          want[i] = sides[is_row_major ? i * count + c : c * n + i];
          x[i] = b[is_row_major ? i * count + c : c * n + i];
        }
        solve(me, m, is_without ? way::without_memory : way::of_many, c >= 4, want);
        ASSERT_TRUE(same_bits(x, want)) << "column " << c << (memory_is_short ? ", memory is short" : "");
      }
    }
  });
}

#define CHECK_SOLVES(T, name)                                                                                          \
  {                                                                                                                    \
    SCOPED_TRACE(#name);                                                                                               \
    check_solve<T>(member_named(#name), ZELK_SPBLAS(name##__svout_seq));                                               \
    check_solve_many<T>(member_named(#name), ZELK_SPBLAS(name##__smout_par));                                          \
  }
TEST(csr_complex_bits, solves) { ZELK_CSR_COMPLEX_SOLVES(CHECK_SOLVES) }

// Squares beyond the range don't matter.
template <class T> void check_wide_range(void(*kernel) ZELK_SVOUT_SEQ_ARGS(index_t, T)) {
  // The squares would be 2^1200 or 2^-1200 in double and 2^200 or 2^-200 in float, beyond the
  // largest and below the smallest number of each type, while the quotient is an ordinary 1 + i.
  for (const double power : {sizeof(T) == 16 ? 600 : 100, sizeof(T) == 16 ? -600 : -100}) {
    const real_of<T> size = std::exp2(power);
    const T value = {3 * size, 4 * size};
    const index_t one = 1, column = 0, begin = 0;
    T x = {-size, 7 * size}; // (1 + i)(3 + 4i)
    // The same value also serves as alpha, so 1 + i comes out only if alpha isn't applied.
    kernel(&one, &value, &value, &column, &begin, &one, &x);
    // Compares as float, to within a few units in the last place, also for double.
    EXPECT_FLOAT_EQ(x.re, 1);
    EXPECT_FLOAT_EQ(x.im, 1);
  }
}
TEST(csr_complex_bits, diagonals_of_any_size) {
  check_wide_range<zelk_complex_float>(ZELK_SPBLAS(ccsr0ntlnc__svout_seq));
  check_wide_range<zelk_complex_float>(ZELK_SPBLAS(ccsr0ttunc__svout_seq));
  check_wide_range<zelk_complex_double>(ZELK_SPBLAS(zcsr0ntlnc__svout_seq));
  check_wide_range<zelk_complex_double>(ZELK_SPBLAS(zcsr0ttunc__svout_seq));
}

} // namespace zelk::ZELK_WIDTH::test

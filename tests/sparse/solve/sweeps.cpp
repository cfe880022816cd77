// Sweeps over triangles in slices, to the last bit.
#include "sparse/solve/sweeps.h"

#include "tests/sparse/matrices.h"

namespace zelk::test::ZELK_WIDTH {
namespace {

enum class layout { any_kind, chained, whole };
constexpr const char *layouts[] = {"any kind", "chained", "whole"};

// A triangle in slices. `others` rows that are solved already lie before it, or behind an upper one. What no kernel may
// use is NaN, or far outside x.
template <class T> struct sliced_triangle {
  bool upper;
  layout how;
  index_t slices, tail_rows, others, rows;
  // `start`, `steps` and `kinds` follow the order of the sweep, as do the entries, while `masks`
  // has eight elements for each slice by its position in the matrix. Only differences of `start`
  // count, so it begins with 5.
  std::vector<index_t> columns, start = {5}, steps, masks, kinds;
  std::vector<T> values, inner;

  sliced_triangle(bool upper, layout how, index_t slices, index_t tail_rows, index_t others, uint64_t seed)
      : upper(upper), how(how), slices(slices), tail_rows(tail_rows), others(others),
        rows(slices * 8 - (tail_rows ? 8 - tail_rows : 0)), masks(slices * 8), random(seed) {
    // This shifts the steps of slice i to element i + 1 for whole matrices.
    if (how == layout::whole) steps.push_back(-1); // never read
    for (index_t i = 0; i < slices; ++i) add_slice(i);
  }

  // The slice that is solved as number i. Upper triangles go from the last slice to the first, so
  // a partial slice comes first there.
  index_t slice(index_t i) const { return upper ? slices - 1 - i : i; }
  index_t rows_of(index_t slice) const { return slice == slices - 1 && tail_rows ? tail_rows : 8; }
  // Where row 0 lies in x.
  index_t first() const { return upper ? 0 : others; }

private:
  random_source random;

  T rough() {
    return make<T>([&] { return random.rough(); });
  }
  // Appends one entry for each of eight rows. In lower triangles the missing rows of a partial
  // slice get NaN and a column far outside x; in upper ones they get ordinary entries, which may
  // be read but must not matter.
  void add_step(bool used, index_t own_rows, index_t from, index_t to) {
    for (index_t r = 0; r < 8; ++r) {
      const bool row_used = used && (upper || r < own_rows);
      columns.push_back(row_used ? from + random.below(to - from) : index_t(1) << 30);
      values.push_back(row_used ? rough() : nans<T>(1)[0]);
    }
  }
  void add_slice(index_t i) {
    const index_t s = slice(i), own_rows = rows_of(s);
    // The range of x that is solved before this slice. With 4 others, slice 2 of a lower triangle
    // may use elements 0 to 19. The range is empty for the first slice without others, and then no
    // steps are drawn from it.
    const index_t from = upper ? s * 8 + own_rows : 0, to = upper ? rows + others : others + s * 8;
    const index_t count = from == to ? 0 : random.below(5), skipped = how == layout::any_kind ? random.below(3) : 1;
    const index_t kind = how == layout::any_kind ? random.below(10) - 1 : 1;
    std::vector<T> own = inner_values(s, own_rows, kind);
    // Whole matrices keep the entries within a slice as a step among the others: ahead of them in
    // upper triangles, behind them in lower ones. Clearing `own` keeps them out of `inner`.
    const auto add_inner = [&] {
      add_step(false, 8, 0, 0);
      std::copy(own.begin(), own.end(), values.end() - 8);
      own.clear();
    };
    if (how == layout::whole && upper) add_inner();
    for (index_t p = 0; p < count; ++p) add_step(true, own_rows, from, to);
    if (how == layout::whole && !upper)
      add_inner();
    else if (!upper)
      for (index_t p = 0; p < skipped; ++p) add_step(false, 8, 0, 0);
    // Backward sweeps over the whole matrix subtract steps from what start gives.
    const index_t subtracted = upper && how == layout::whole ? 1 + random.below(2) : 0;
    steps.push_back(upper ? subtracted : count);
    // Lower slices own more steps than they use, and the surplus must be passed over. Whole upper
    // ones use this difference less what `steps` says: 3 steps with 2 subtracted are written as 5.
    start.push_back(start.back() + count + (upper ? subtracted : skipped));
    // Any negative kind has to work like -1.
    kinds.push_back(kind < 0 ? -7 : kind);
    inner.insert(inner.end(), own.begin(), own.end());
  }
  // Entries between rows of the same slice. A negative kind has a full block of 64 places, by
  // columns; kind 0 has nothing; a positive kind has one place for each row, whose entry lies at
  // least `kind` rows back in the order of solving. With kind 3, row 5 of a lower slice may use
  // rows 0 to 2. Kind 8 leaves no room for entries, so its eight values remain NaN.
  std::vector<T> inner_values(index_t s, index_t own_rows, index_t kind) {
    index_t *mask = masks.data() + s * 8;
    std::vector<T> own = nans<T>(kind < 0 ? 64 : kind == 0 ? 0 : 8);
    for (index_t r = 0; r < own_rows && kind != 0; ++r) {
      const index_t lead = std::max<index_t>(kind, 1);
      const index_t begin = upper ? r + lead : 0, end = upper ? own_rows : r - lead + 1;
      if (begin >= end) continue;
      for (index_t k = begin; k < end; ++k) {
        const index_t column = kind < 0 ? k : begin + random.below(end - begin);
        if (random.below(3) == 0) continue;
        // Bit r in the mask of a column says that row r uses the solution of that column's row.
        mask[column] |= index_t(1) << r;
        own[kind < 0 ? column * 8 + r : r] = rough();
        // Positive kinds have room for one entry in each row. If a draw was skipped above, the
        // next round tries again, so a row may also end up without any.
        if (kind > 0) break;
      }
    }
    for (index_t k = 0; k < 8; ++k) mask[k] |= 0x5500; // more than 8 bits aren't read
    mask[upper ? 0 : 7] = 0xff;                        // nor is this one
    // Rows of these kinds don't depend on each other, whatever their masks claim.
    if (kind == 0 || kind == 8) std::fill_n(mask, 8, 0xff);
    return own;
  }
};

// What a sweep reads and writes, by rows; x also has the others.
template <class T> struct sweep_data { std::vector<T> x, rhs, inverse, sums, reduced; };

template <class T> T minus(const T &a, const T &b) { return sum_of(a, negated(b)); }

// The end of a row that is solved forwards. `b` is what is left of its right-hand side.
template <class T> T end_forward(char end, T b, T d, T sum, bool at_once, bool partial, index_t kind) {
  if (end == 'u') return b;
  // Complex doubles with narrow indices round in their own way where a slice has no inner entries.
  const bool own = !wide_index && std::is_same_v<T, zelk_complex_double> && kind == 0;
  // Gives d * (b - sum), but as b * d less the rounded d * sum. With b = 3, d = 2 and sum = 1 that
  // is 6 - 2. The branches differ only in whether the first product is rounded before the
  // subtraction.
  if (end == '1') {
    const T q = half_fused_product(d, sum);
    if (!is_complex<T> || (own && !partial)) return add_half_fused(negated(q), b, d);
    return minus(half_fused_product(b, d), q);
  }
  return at_once && !(own && partial) ? product_of(b, d) : half_fused_product(b, d);
}

// Gives d * (rhs - s), or rhs - s for a unit diagonal. Which product is fused depends on the end,
// the layout and whether the row waits for others of its slice, and each choice shows in the last
// bit.
template <class T> T end_backward(char end, layout how, T s, T d, T rhs, bool at_once, bool partial, index_t kind) {
  if (end == 'u') return minus(rhs, s);
  const T t = half_fused_product(d, rhs);
  if constexpr (is_complex<T>) {
    return minus(t, half_fused_product(s, d));
  } else {
    if (end == '0') return std::fma(-s, d, t);
    if (at_once && how == layout::chained) return std::fma(d, rhs, -(s * d));
    return at_once && (kind == 0 || (kind < 0 && !partial)) ? std::fma(-s, d, t) : t - s * d;
  }
}

// The reference: solves row by row with the roundings that the kernels should have, and updates
// `data` in place. `step` and `inner` move along the entries in the order in which slices were
// added.
template <class T> void solve_plainly(const sliced_triangle<T> &a, char end, sweep_data<T> &data) {
  size_t step = 0, inner = 0;
  for (index_t i = 0; i < a.slices; ++i) {
    const index_t s = a.slice(i), own_rows = a.rows_of(s), kind = a.kinds[i];
    const bool whole = a.how == layout::whole, partial = own_rows < 8;
    index_t owned = a.start[i + 1] - a.start[i], count = a.upper ? owned : a.steps[i + whole];
    // Turns the difference of starts back into the steps that are stored: those used, and one for
    // the inner entries, which comes first.
    if (whole && a.upper) count -= a.steps[i + 1], owned = count + 1;
    const size_t first_step = step + (whole && a.upper);
    const T *own = whole ? a.values.data() + (a.upper ? step : step + count) * 8 : a.inner.data() + inner;
    T *solution = data.x.data() + a.first() + s * 8;
    for (index_t n = 0; n < own_rows; ++n) {
      const index_t r = a.upper ? own_rows - 1 - n : n, row = s * 8 + r;
      // Upper rows add up their products and leave the right-hand side to the end; lower rows
      // subtract from it straight away.
      T sum = a.upper ? T{} : data.rhs[row];
      for (index_t p = 0; p < count; ++p) {
        const size_t at = (first_step + p) * 8 + r;
        const T v = a.values[at], x = data.x[a.columns[at]];
        if (a.upper)
          sum = add_half_fused(sum, v, x);
        else if (is_complex<T> || partial)
          sum = minus(sum, half_fused_product(v, x));
        else
          sum = add_half_fused(sum, negated(v), x);
      }
      // True for rows that can't depend on their own slice: the first three with kind 3, only the
      // first with a negative kind, all with kind 0.
      const bool at_once = kind == 0 || n < std::max<index_t>(kind, 1);
      // Only rows solved earlier in this slice are asked, so the mask of the last one is never
      // used.
      for (index_t m = 0; m < n && kind != 0 && kind != 8; ++m) {
        const index_t k = a.upper ? own_rows - 1 - m : m;
        if (!(a.masks[s * 8 + k] >> r & 1)) continue;
        const T share = half_fused_product(own[kind < 0 ? k * 8 + r : r], solution[k]);
        sum = a.upper ? sum_of(sum, share) : minus(sum, share);
      }
      const T d = data.inverse[row];
      if (a.upper) {
        solution[r] = end_backward(end, a.how, sum, d, data.rhs[row], at_once, partial, kind);
        if (end == '1') data.sums[row] = sum;
      } else {
        solution[r] = end_forward(end, sum, d, data.sums[row], at_once, partial, kind);
        if (end == '0' || end == '1') data.reduced[row] = sum;
        // The old sum went into the solution above and may be cleared only now.
        if (end == '1') data.sums[row] = {};
      }
    }
    step += owned;
    if (!whole) inner += kind < 0 ? 64 : kind == 0 ? 0 : 8;
  }
}

template <class T> sweep_data<T> sweep(const sliced_triangle<T> &a, char end, const sweep_data<T> &data) {
  using api = sweep_kernels<T>;
  const guarded<index_t> columns(a.columns), start(a.start), steps(a.steps), masks(a.masks), kinds(a.kinds);
  const guarded<T> values(a.values, 1), inner(a.inner, 3), rhs(data.rhs, 1), inverse(data.inverse, 2);
  guarded<T> x(data.x, 1), sums(data.sums, 1), reduced(data.reduced, 3);
  // Backward kernels get pointers to the last slice, where they begin. Columns still count from
  // the beginning of x, which is therefore passed as well.
  const index_t n = a.slices, tail = a.tail_rows, last = a.upper ? (n - 1) * 8 : 0;
  const auto forward = [&](auto kernel, auto... more) {
    kernel(nullptr, n, tail, columns, values, start, steps, masks, nullptr, kinds, inner, rhs, x, x + a.first(),
           more...);
  };
  const auto backward = [&](auto kernel, auto... more) {
    kernel(nullptr, n, tail, columns, values, start, masks + last, nullptr, kinds, inner, rhs + last, x, x + last,
           more...);
  };
  const bool any = a.how == layout::any_kind;
  const T *d = inverse + last;
  if (a.how == layout::whole)
    (a.upper ? api::backward_whole : api::forward_whole)(n, masks + last, steps, start, columns, values, rhs + last, x,
                                                         d);
  else if (a.upper && end == 'u')
    backward(api::backward_u);
  else if (a.upper && end == '0')
    backward(any ? api::backward_0 : api::backward_0_chained, d);
  else if (a.upper)
    backward(any ? api::backward_1 : api::backward_1_chained, sums + last, d);
  else if (end == 'u')
    forward(api::forward_u);
  else if (end == 'n')
    forward(any ? api::forward_n : api::forward_n_chained, d);
  else if (end == '0')
    forward(any ? api::forward_0 : api::forward_0_chained, reduced.data(), d);
  else
    forward(any ? api::forward_1 : api::forward_1_chained, reduced.data(), sums.data(), d);
  return {x.values(), data.rhs, data.inverse, sums.values(), reduced.values()};
}

// Infinities make NaNs of many kinds: all that isn't finite becomes the same one.
template <class T> std::vector<T> finite_or_nan(std::vector<T> all) {
  for (T &x : all) {
    const auto settle = [](auto number) { return std::isfinite(number) ? number : decltype(number)(NAN); };
    if constexpr (is_complex<T>)
      x = {settle(x.re), settle(x.im)};
    else
      x = settle(x);
  }
  return all;
}

template <class T> bool all_finite(const std::vector<T> &all) {
  T sum{};
  // A finite number times zero is zero, while infinity or NaN gives NaN, which stays in the sum.
  // Negative zeros vanish because the sum starts from a positive one.
  for (const T &x : all) sum = sum_of(sum, product_of(x, T{}));
  return same_bits(sum, T{});
}

void check_sweeps(bool upper) {
  for_each_type([=](auto type) {
    using T = decltype(type);
    for (const layout how : {layout::any_kind, layout::chained, layout::whole}) {
      for (const char end : {'u', 'n', '0', '1'}) {
        if ((upper && end == 'n') || (how != layout::any_kind && end == 'u')) continue;
        if (how == layout::whole && end != (upper ? '0' : 'n')) continue;
        for (int seed = 1; seed <= 60; ++seed) {
          // Seed 13 gives 4 slices with 5 rows in the last, so 29 rows, and 4 others.
          const index_t slices = 1 + seed % 5, tail = how == layout::any_kind ? seed % 8 : 0;
          SCOPED_TRACE(testing::Message()
                       << sizeof(T) << " bytes, " << layouts[int(how)] << ", end " << end << ", seed " << seed);
          const sliced_triangle<T> a(upper, how, slices, tail, how == layout::whole ? 0 : seed % 3 * 4, seed);
          // Solutions and reduced sides start as NaN, so using a row before it is solved spoils
          // the result.
          sweep_data<T> data = {nans<T>(a.rows + a.others), rough_numbers<T>(a.rows, seed),
                                rough_numbers<T>(a.rows, seed + 1), rough_numbers<T>(a.rows, seed + 2),
                                nans<T>(a.rows)};
          const std::vector<T> others = rough_numbers<T>(a.others, seed + 3);
          std::copy(others.begin(), others.end(), data.x.begin() + (upper ? a.rows : 0));
          // Only rows that depend on an infinite one may change.
          const bool finite = seed % 4 != 0;
          if (!finite) data.rhs[seed % a.rows] = number<T>(INFINITY, 1);
          // The sweep works on copies and has to run first, since the reference then overwrites
          // `data`.
          const sweep_data<T> got = sweep(a, end, data);
          solve_plainly(a, end, data);
          // Without this, two results full of NaN would pass as equal below.
          ASSERT_TRUE(all_finite(data.x) || !finite);
          ASSERT_TRUE(same_bits(finite_or_nan(got.x), finite_or_nan(data.x)));
          ASSERT_TRUE(same_bits(finite_or_nan(got.sums), finite_or_nan(data.sums)));
          ASSERT_TRUE(same_bits(finite_or_nan(got.reduced), finite_or_nan(data.reduced)));
        }
      }
    }
  });
}

} // namespace

TEST(sparse_sweeps, solve_lower_triangles_to_the_last_bit) { check_sweeps(false); }
TEST(sparse_sweeps, solve_upper_triangles_to_the_last_bit) { check_sweeps(true); }

} // namespace zelk::test::ZELK_WIDTH

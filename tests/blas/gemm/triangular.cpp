// Triangular products and solves: whole calls, and the exact bits of their diagonal blocks.
#include <algorithm>

#include "blas/gemm/triangular/triangular.h"
#include "tests/blas/gemm/level3.h"

namespace zelk::test {

template <class T> class triangular : public testing::Test {};
TYPED_TEST_SUITE(triangular, element_types);

// One call with whole numbers: the stored triangle, NaN in all that must not be read, and op(A) as a whole matrix.
template <class T> struct triangular_data {
  call_letters letters;
  int64_t order, lda;
  guarded<T> a;
  std::vector<T> op_a;

  triangular_data(call_letters x, int64_t order)
      : letters(x), order(order), lda(order + 2), a(nans<T>(lda * (order - 1) + order)), op_a(order * order) {
    const std::vector<T> values = whole_numbers<T>(order * order, 7, 1);
    for (int64_t j = 0; j < order; ++j) {
      for (int64_t i = 0; i < order; ++i) {
        if (x.uplo == 'U' ? i > j : i < j) continue;
        T value = values[i + j * order];
        if (i == j) value = number<T>((i % 2 ? -1 : 1) * (i % 3 ? 1 : 2));
        if (i != j || x.diag == 'N') a[i + j * lda] = value;
        if (i == j && x.diag == 'U') value = number<T>(1);
        op_a[x.transa == 'N' ? i + j * order : j + i * order] = x.transa == 'C' ? conjugate(value) : value;
      }
    }
  }
  zelk_gemm_matrix operand() { return gemm_operand(letters.transa, order, order, a.data(), lda); }
};

template <class Check> static void for_triangles(const Check &check) {
  for (const char side : {'L', 'R'})
    for (const char uplo : {'U', 'L'})
      for (const char diag : {'U', 'N'})
        for (const char trans : {'N', 'T', 'C'}) check(call_letters{side, uplo, diag, trans});
}

// The blocks of rows and columns, and the lack of memory, change nothing: they find what reads B too late.
TYPED_TEST(triangular, products_and_solves) {
  using T = TypeParam;
  const T alpha = number<T>(2);
  for_triangles([&](call_letters x) {
    for (const auto &[order, other] :
         {std::array<int64_t, 2>{5, 3}, {61, 26}, {300, 9}, {70, 2 * gemm_tile<T>::cols + 1}}) {
      const int64_t m = x.side == 'L' ? order : other, n = x.side == 'L' ? other : order, ldb = m + 1;
      triangular_data<T> data(x, order);
      const std::vector<T> b = whole_numbers<T>(ldb * (n - 1) + m, 3, 2);
      const matrix_view<T> va{data.op_a.data(), order}, vb{b.data(), ldb};
      const std::vector<T> product = x.side == 'L' ? multiplied<T>(m, n, m, alpha, va, vb, T{}, b, ldb)
                                                   : multiplied<T>(m, n, n, alpha, vb, va, T{}, b, ldb);
      for (const auto type : {zelk_gemm_trmm, zelk_gemm_trsm}) {
        // A solve finds the factor again, twice: alpha is in the product, too.
        std::vector<T> want = product, start = b;
        if (type == zelk_gemm_trsm) {
          start = product;
          want = b;
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = 0; i < m; ++i) want[i + j * ldb] = product_of(number<T>(4), b[i + j * ldb]);
        }
        const panel_use use = type == zelk_gemm_trmm
                                  ? x.side == 'L' ? panel_use::multiply_from_left : panel_use::multiply_from_right
                              : x.side == 'L' ? panel_use::solve_from_left
                                              : panel_use::solve_from_right;
        for (const int way : {0, 1, 2, 3}) { // default blocks, one strip of rows, two, no memory
          guarded<T> result(start);
          table_call<T> call(type, x, alpha, T{}, data.operand(), gemm_operand('N', m, n, result.data(), ldb), {});
          const int64_t live = zelk_core_live_blocks();
          zelk_core_refuse_allocations(way == 3);
          if (way == 1 || way == 2)
            run_on_small_blocks(call, use, way);
          else
            call.run();
          zelk_core_refuse_allocations(0);
          EXPECT_EQ(zelk_core_live_blocks(), live);
          EXPECT_TRUE(same_numbers(result.values(), want))
              << type << x.side << x.uplo << x.diag << x.transa << " " << m << " " << n << " way " << way;
        }
      }
    }
  });
}

// An infinity in B reaches the elements that the triangle gives it to, and no others.
TYPED_TEST(triangular, infinities) {
  using T = TypeParam;
  for_triangles([&](call_letters x) {
    const int64_t order = 40, other = 5, at = 19, m = x.side == 'L' ? order : other, n = x.side == 'L' ? other : order;
    triangular_data<T> data(x, order);
    for (const auto type : {zelk_gemm_trmm, zelk_gemm_trsm}) {
      guarded<T> b(whole_numbers<T>(m * n, 3, 2));
      const auto element = [&](int64_t line, int64_t j) { return x.side == 'L' ? line + j * m : j + line * m; };
      b[element(at, 2)] = number<T>(HUGE_VAL);
      table_call<T>(type, x, number<T>(1), T{}, data.operand(), gemm_operand('N', m, n, b.data(), m), {}).run();
      const bool lower = (x.uplo == 'L') == (x.transa == 'N'), downwards = (x.side == 'L') == lower;
      bool right = true;
      for (int64_t line = 0; line < order; ++line) {
        for (int64_t j = 0; j < other; ++j) {
          const auto *parts_of = reinterpret_cast<const real_of<T> *>(&b[element(line, j)]);
          const bool may = j == 2 && (downwards ? line >= at : line <= at);
          right &= may || (std::isfinite(parts_of[0]) && std::isfinite(parts_of[parts<T> - 1]));
        }
      }
      EXPECT_TRUE(right) << type << x.side << x.uplo << x.diag << x.transa;
    }
  });
}

// Numbers whose reciprocal is infinite or 0.
TYPED_TEST(triangular, diagonals_without_a_reciprocal) {
  using T = TypeParam;
  using R = real_of<T>;
  const R tiny = std::numeric_limits<R>::denorm_min() * 64,
          huge = R(std::ldexp(1.0, std::numeric_limits<R>::max_exponent - 1));
  for (const R size : {tiny, huge}) {
    if (size == huge && !(is_complex<T> && sizeof(R) == 8)) continue;
    for (const char side : {'L', 'R'}) {
      const T d = number<T>(size, is_complex<T> ? size : 0);
      std::vector<T> a = {number<T>(1), number<T>(2), nans<T>(1)[0], d}, b = {number<T>(3), d, d, d};
      if (side == 'R') b = {d, d, d, d};
      // Left: x0 = b0, x1 = (b1 - 2·x0) / d. Right: x1 = b1 / d, x0 = b0 - 2·x1.
      if (side == 'L') b[0] = b[2] = T{};
      b[1] = side == 'L' ? d : b[1];
      table_call<T>(zelk_gemm_trsm, {side, 'L', 'N'}, number<T>(1), T{}, gemm_operand('N', 2, 2, a.data(), 2),
                    gemm_operand('N', 2, 2, b.data(), 2), {})
          .run();
      const T one = number<T>(1);
      EXPECT_TRUE(same_numbers<T>({b[side == 'L' ? 1 : 2], b[3]}, {one, one})) << side << double(size);
    }
  }
}

// ---- the diagonal blocks ----

// A panel of strips; value(i, p) is what row or column i holds at depth p.
template <class T, class Value>
static guarded<T> panel_of(int unit, int64_t extent, int64_t depth, const Value &value) {
  guarded<T> panel(extent * depth);
  int64_t start = 0, to = 0;
  for (const int width : strips(unit, extent)) {
    for (int64_t p = 0; p < depth; ++p)
      for (int i = 0; i < width; ++i) panel[to++] = value(start + i, p);
    start += width;
  }
  return panel;
}

// The strip that holds a row or column: its start and width.
static std::pair<int64_t, int> strip_of(int unit, int64_t extent, int64_t i) {
  int64_t start = 0;
  for (const int width : strips(unit, extent)) {
    if (i < start + width) return {start, width};
    start += width;
  }
  return {0, 0};
}

// Lines are the rows (left) or columns (right) that the triangle ties together.
template <class T> struct diagonal_block {
  triangular_case which;
  bool reproducible;
  int64_t lines, across, offset, depth;
  std::vector<T> triangle, other; // element (line, depth), (place, depth)

  int line_unit() const { return which.left ? gemm_tile<T>::rows : gemm_tile<T>::cols; }
  int other_unit() const { return which.left ? gemm_tile<T>::cols : gemm_tile<T>::rows; }
  T t(int64_t line, int64_t p) const { return triangle[line * depth + p]; }
  T o(int64_t place, int64_t p) const { return other[place * depth + p]; }

  // Adds depths [from, to) to an element's sum, in the order of its tile or one by one.
  void add(sums_of<T> &sum, int64_t line, int64_t place, int64_t from, int64_t to, int sums, bool crossed) const {
    const auto a = [&](int64_t p) { return which.left ? t(line, from + p) : o(place, from + p); };
    const auto b = [&](int64_t p) { return which.left ? o(place, from + p) : t(line, from + p); };
    if (crossed) std::swap(sum[2], sum[3]);
    add_terms<T>(sum, to - from, sums, a, b);
    if (crossed) std::swap(sum[2], sum[3]);
  }

  T product(int64_t line, int64_t place) const {
    const auto [start, height] = strip_of(line_unit(), lines, line);
    const int width = strip_of(other_unit(), across, place).second, rows = which.left ? height : width;
    const int sums = reproducible ? 1 : sums_in_tile<T>(rows, which.left ? width : height);
    const bool crossed = is_complex<T> && rows == 1 && (which.left || sizeof(T) == 16);
    const int64_t d = offset + start, own = offset + line;
    sums_of<T> sum = {};
    if (which.diagonal_first()) {
      add(sum, line, place, own, d + height, 1, crossed);
      add(sum, line, place, d + height, depth, sums, false);
    } else {
      add(sum, line, place, 0, d, sums, false);
      add(sum, line, place, d, own + 1, 1, crossed);
    }
    return joined<T>(sum);
  }

  // Solves in place: c(line, place).
  template <class C> void solve(const C &c) {
    std::vector<int> widths = strips(line_unit(), lines);
    if (!which.solves_forward()) std::reverse(widths.begin(), widths.end());
    int64_t solved = offset, left = lines;
    for (const int height : widths) {
      const int64_t start = which.solves_forward() ? lines - left : left - height;
      const int64_t first =
          which.solves_forward() ? solved : depth - solved - height; // depth of the strip's first line
      for (int64_t place = 0; place < across; ++place) {
        const int width = strip_of(other_unit(), across, place).second;
        const int sums = reproducible ? 1
                         : which.left ? sums_in_tile<T>(height, width)
                                      : sums_in_tile<T>(width, height);
        std::vector<T> x(height);
        for (int i = 0; i < height; ++i) {
          sums_of<T> sum = {};
          const int64_t from = which.solves_forward() ? 0 : depth - solved;
          add(sum, start + i, place, from, from + solved, sums, false);
          x[i] = sum_of(c(start + i, place), joined<T>(sum));
        }
        for (int step = 0; step < height; ++step) {
          const int i = which.solves_forward() ? step : height - 1 - step;
          x[i] = product_of(x[i], t(start + i, first + i));
          for (int later = 0; later < height; ++later) {
            if (which.solves_forward() ? later <= i : later >= i) continue;
            const T p = t(start + later, first + i);
            if constexpr (is_complex<T>)
              x[later] = {(x[later].re + x[i].re * p.re) - x[i].im * p.im,
                          (x[later].im + x[i].im * p.re) + x[i].re * p.im};
            else
              x[later] = std::fma(x[i], p, x[later]);
          }
        }
        for (int i = 0; i < height; ++i) c(start + i, place) = other[place * depth + first + i] = x[i];
      }
      solved += height;
      left -= height;
    }
  }
};

TYPED_TEST(triangular, diagonal_block_bits) {
  using T = TypeParam;
  for (const bool left : {false, true}) {
    for (const bool lower : {false, true}) {
      for (const bool reproducible : {false, true}) {
        for (const auto &[lines, across, before, behind] : {std::array<int64_t, 4>{61, 7, 0, 0},
                                                            {50, 27, 5, 3},
                                                            {23, 11, 6, 7},
                                                            {7, 23, 9, 0},
                                                            {5, 61, 3, 10},
                                                            {11, 3, 4, 5}}) {
          const triangular_case which{left, lower};
          const int64_t depth = before + lines + behind, ldc = (left ? lines : across) + 1;
          diagonal_block<T> block{which,
                                  reproducible,
                                  lines,
                                  across,
                                  before,
                                  depth,
                                  rough_numbers<T>(lines * depth, 8),
                                  rough_numbers<T>(across * depth, 9)};
          for (const bool solves : {false, true}) {
            // What lies on the other side of the diagonal, or isn't solved, must not be read.
            const bool takes_later = solves ? !which.solves_forward() : which.diagonal_first();
            block.offset = solves && !which.solves_forward() ? behind : before;
            const auto triangle = [&](int64_t line, int64_t p) {
              const bool used = takes_later ? p >= before + line : p <= before + line;
              return used ? block.t(line, p) : nans<T>(1)[0];
            };
            const auto other = [&](int64_t place, int64_t p) {
              const bool used = solves        ? which.solves_forward() ? p < before : p >= depth - behind
                                : takes_later ? p >= before
                                              : p < before + lines;
              return used ? block.o(place, p) : nans<T>(1)[0];
            };
            guarded<T> t_panel = panel_of<T>(block.line_unit(), lines, depth, triangle);
            guarded<T> o_panel = panel_of<T>(block.other_unit(), across, depth, other);
            guarded<T> c(solves ? rough_numbers<T>(lines * across + (left ? across : lines) - 1, 5)
                                : nans<T>(lines * across + (left ? across : lines) - 1));
            std::vector<T> want = c.values();
            const auto element = [&](int64_t line, int64_t place) -> T & {
              return want[left ? line + place * ldc : place + line * ldc];
            };
            if (solves) {
              block.solve(element);
            } else {
              for (int64_t line = 0; line < lines; ++line)
                for (int64_t place = 0; place < across; ++place) element(line, place) = block.product(line, place);
            }

            zelk_gemm_matrix t_record = {}, o_record = {}, c_record = {};
            t_record.base = t_panel.data();
            o_record.base = o_panel.data();
            t_record.rows = o_record.rows = depth;
            c_record.base = c.data();
            c_record.rows = left ? lines : across;
            c_record.cols = left ? across : lines;
            c_record.ld = ldc;
            const auto kernel = (solves ? triangular_solver<T> : triangular_multiplier<T>)(which, reproducible);
            kernel(nullptr, left ? &t_record : &o_record, left ? &o_record : &t_record, nullptr, &c_record,
                   &block.offset);
            const auto name = testing::Message() << left << lower << solves << reproducible << " " << lines;
            EXPECT_TRUE(same_bits(c.values(), want)) << name;
            if (!solves) continue;
            const guarded<T> solution = panel_of<T>(block.other_unit(), across, depth, [&](int64_t place, int64_t p) {
              return p >= before && p < before + lines ? block.o(place, p) : other(place, p);
            });
            EXPECT_TRUE(same_bits(o_panel.values(), solution.values())) << name;
          }
        }
      }
    }
  }
}

} // namespace zelk::test

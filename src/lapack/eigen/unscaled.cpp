// Corrects vectors that scaling has spoilt.
//
// Where rounding errors stand for zeros, balancing takes them for a matter of scale and raises them to the size of the
// other elements. The eigenvalues stay right. But of a vector, what is smaller than the rounding errors of its largest
// element is lost, and it can count once the scales are undone.
#include "lapack/eigen/phases.h"
#include "rounding/quotients.h"

namespace zelk {

using complex = zelk_complex_double;
static constexpr double ulp = 0x1p-52;

static double size_of(complex x) { return std::fabs(x.re) + std::fabs(x.im); }

static complex add_product(complex sum, complex a, complex x) { return plain_step::add<complex, false>(sum, a, x); }

// A vector lies in two columns: its real parts and its imaginary ones. A NaN stays.
static double largest_of(int64_t n, real_matrix x) {
  double most = 0;
  for (int64_t i = 0; i < n; ++i) {
    const double size = size_of({x(i, 0), x(i, 1)});
    if (most < size || std::isnan(size)) most = size;
  }
  return most;
}

// The largest element gets the size 1. Returns the factor.
static double make_moderate(int64_t n, real_matrix x) {
  const double factor = 1 / largest_of(n, x);
  scale_run(2 * n, factor, x.first);
  return factor;
}

unscaled_matrix::unscaled_matrix(int64_t n, coupled_rows rows, real_matrix a, const double *record, double largest)
    : n(n), rows(rows), scales(anywhere(record)), largest(largest) {
  double least = 1, most = 1, now = 0;
  for (int64_t i = rows.first; i <= rows.last; ++i) {
    least = std::min(least, scale_of(i));
    most = std::max(most, scale_of(i));
  }
  constexpr double harmless = 0x1p14;
  if (most / least <= harmless) return;
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < n; ++i) now = std::max(now, std::fabs(a(i, j)));
  }
  // How much larger the scaled matrix's rounding errors can be than those of this one.
  if (!(now / largest * (most / least) > harmless)) return;

  numbers = obtain<double>(2 * n * (n + 2));
  shifted = obtain<complex>(n * (n + 1));
  if (!numbers || !shifted) return;
  h = {numbers.get(), n}, q = {h.at(0, n), n}, x = {q.at(0, n), n}, rest = {x.at(0, 2), n};
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < n; ++i) h(i, j) = a(i, j) * scale_of(i) / scale_of(j);
  }
}

void unscaled_matrix::reduce() {
  is_reduced = true;
  double *const tau = x.first, *const work = rest.first;
  std::fill_n(tau, n, 0.0);
  reduce_to_hessenberg(n, rows, h, tau, work);
  std::copy_n(h.first, n * n, q.first);
  form_hessenberg_q(n, rows, q, tau);
  for (int64_t j = 0; j + 2 < n; ++j) std::fill(h.at(j + 2, j), h.at(0, j + 1), 0.0);
}

// rest := H·x - value·x, or with H' for a left vector. Returns its largest element.
double unscaled_matrix::residual(complex value, bool left) {
  const int parts = value.im == 0 ? 1 : 2;
  for (int part = 0; part < parts; ++part) {
    const double im = part == 0 ? value.im : -value.im, *const own = x.at(0, part);
    double *const to = rest.at(0, part);
    for (int64_t i = 0; i < n; ++i) to[i] = im * x(i, 1 - part) - value.re * own[i];
    if (!left) add_product(n, n, h, own, to);
    for (int64_t j = 0; left && j < n; ++j) to[j] += dot(n, h.at(0, j), own);
  }
  return largest_of(n, rest);
}

// Divides `rest` by H - value, or by H' - value. That is nearly singular: where a pivot is no more than a rounding
// error, the vector gets a 0, or grows as far as it can. Returns the number of such pivots.
int64_t unscaled_matrix::solve(complex value, bool left, bool grows) {
  complex *const b = row(n);
  // H' has its zeros below the diagonal, too, when it is read from the last row and column to the first.
  const auto place = [&](int64_t i) { return left ? n - 1 - i : i; };
  for (int64_t i = 0; i < n; ++i) {
    for (int64_t j = std::max<int64_t>(i - 1, 0); j < n; ++j)
      row(i)[j] = number<complex>(left ? h(place(j), place(i)) : h(i, j));
    row(i)[i] = {row(i)[i].re - value.re, -value.im};
    b[i] = {rest(place(i), 0), rest(place(i), 1)};
  }
  const double least = (grows ? ulp : 256 * ulp) * largest;
  const auto is_small = [&](int64_t i) { return size_of(row(i)[i]) < least; };
  for (int64_t i = 0; i + 1 < n; ++i) {
    complex *const now = row(i), *const next = row(i + 1);
    if (size_of(next[i]) > size_of(now[i])) {
      std::swap_ranges(now + i, now + n, next + i);
      std::swap(b[i], b[i + 1]);
    }
    if (is_small(i)) continue; // nor is there more below it
    const complex factor = smith_quotient(complex{-next[i].re, -next[i].im}, now[i]);
    add_multiple(n - i - 1, factor, now + i + 1, next + i + 1);
    b[i + 1] = add_product(b[i + 1], factor, b[i]);
  }
  int64_t small = 0;
  for (int64_t i = n - 1; i >= 0; --i) {
    small += is_small(i);
    if (is_small(i) && !grows) {
      b[i] = {};
      continue;
    }
    complex sum{-b[i].re, -b[i].im};
    for (int64_t j = i + 1; j < n; ++j) sum = add_product(sum, row(i)[j], b[j]);
    b[i] = smith_quotient(complex{-sum.re, -sum.im}, is_small(i) ? complex{least, 0} : row(i)[i]);
    if (const double size = size_of(b[i]); size > 0x1p200) scale_run(n, number<complex>(1 / size), b);
  }
  for (int64_t i = 0; i < n; ++i) rest(place(i), 0) = b[i].re, rest(place(i), 1) = b[i].im;
  return small;
}

// Makes x a better vector for the value. `rest` is what x leaves, `before` its largest element. Returns what x was
// multiplied by, or 0 if there is no better one.
double unscaled_matrix::improve(complex value, bool left, double before) {
  const double enough = double(n) * 0x1p-44 * largest;
  double now = before, factor = 1;
  if (solve(value, left, false) > 1) {
    // The steps below can't tell x from a vector of an almost equal value. First it loses only what belongs to others.
    const double near = std::copysign(double(n) * 0x1p-36 * largest, value.im);
    for (int64_t i = 0; i < n; ++i) rest(i, 0) = near * x(i, 1), rest(i, 1) = -near * x(i, 0);
    solve({value.re, value.im + near}, left, true);
    if (value.im == 0) std::fill_n(rest.at(0, 1), n, 0.0);
    add_multiple(2 * n, -1.0, x.first, rest.first);
    if (largest_of(n, rest) < 0x1p-12) add_multiple(2 * n, 1.0, rest.first, x.first);
    now = residual(value, left);
    if (now > enough) solve(value, left, false);
  }
  for (int step = 0; step < 3 && now > enough; ++step) {
    if (step > 0) solve(value, left, false);
    add_multiple(2 * n, -1.0, rest.first, x.first);
    factor *= make_moderate(n, x);
    now = residual(value, left);
  }
  if (!(now <= enough)) { // from the start, without what x had in common with vectors of almost equal values
    factor = 1;
    std::fill_n(rest.first, n, 1.0);
    std::fill_n(rest.at(0, 1), n, 0.0);
    solve(value, left, true);
    std::copy_n(rest.first, 2 * n, x.first);
    make_moderate(n, x);
    now = residual(value, left);
  }
  return now < before ? factor : 0;
}

void unscaled_matrix::correct(const double *wr, const double *wi, real_matrix v, bool left) {
  if (!x.first) return;
  const auto scale = [&](int64_t i) { return left ? 1 / scale_of(i) : scale_of(i); };
  for (int64_t j = 0, parts; j < n; j += parts) {
    // A left vector belongs to the conjugate of its value in H'.
    const complex value{load<double>(wr + j), left ? -load<double>(wi + j) : load<double>(wi + j)};
    parts = value.im == 0 ? 1 : 2;
    std::fill_n(x.first, 4 * n, 0.0); // and `rest`
    for (int part = 0; part < parts; ++part) {
      double *const own = (is_reduced ? rest : x).at(0, part);
      for (int64_t i = 0; i < n; ++i) own[i] = scale(i) * v(i, j + part);
      for (int64_t k = 0; is_reduced && k < n; ++k) x(k, part) = dot(n, q.at(0, k), own);
    }
    double factor = make_moderate(n, x);
    const double before = residual(value, left);
    if (!(before > double(n) * 0x1p-36 * largest)) continue;
    if (!is_reduced) {
      reduce();
      parts = 0; // once more
      continue;
    }
    factor *= improve(value, left, before);
    if (factor == 0) continue;
    std::fill_n(rest.first, 2 * n, 0.0);
    for (int part = 0; part < parts; ++part) add_product(n, n, q, x.at(0, part), rest.at(0, part));
    for (int64_t i = 0; i < n; ++i) {
      double kept[2] = {}, apart = 0;
      for (int part = 0; part < parts; ++part) {
        kept[part] = factor * (scale(i) * v(i, j + part));
        apart += std::fabs(rest(i, part) - kept[part]);
      }
      // Small elements that were right are more precise as they are.
      const bool stays = apart < 2 * double(n) * ulp;
      for (int part = 0; part < parts; ++part) v(i, j + part) = (stays ? kept[part] : double(rest(i, part))) / scale(i);
    }
  }
}

} // namespace zelk

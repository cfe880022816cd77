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

// Its largest element gets the size 1. Returns the factor.
static double make_moderate(int64_t n, complex *x) {
  double most = 0;
  for (int64_t i = 0; i < n; ++i) most = std::max(most, size_of(x[i]));
  scale_run(n, number<complex>(1 / most), x);
  return 1 / most;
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

  numbers = obtain<double>(2 * n * (n + 1));
  shifted = obtain<complex>(n * (n + 2));
  if (!numbers || !shifted) return;
  h = {numbers.get(), n}, q = {h.at(0, n), n};
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < n; ++i) h(i, j) = a(i, j) * scale_of(i) / scale_of(j);
  }
  x = shifted.get() + n * n, rest = x + n;
}

void unscaled_matrix::reduce() {
  is_reduced = true;
  double *const tau = q.at(0, n), *const work = tau + n;
  std::fill_n(tau, n, 0.0);
  reduce_to_hessenberg(n, rows, h, tau, work);
  std::copy_n(h.first, n * n, q.first);
  form_hessenberg_q(n, rows, q, tau);
}

// The matrix, or H once it is reduced, minus the value. For left vectors its conjugate transpose, from the last row and
// column to the first.
void unscaled_matrix::shift(complex value, bool left) {
  for (int64_t i = 0; i < n; ++i) {
    for (int64_t j = first_of(i); j < n; ++j) row(i)[j] = number<complex>(left ? h(n - 1 - j, n - 1 - i) : h(i, j));
    row(i)[i].re -= value.re;
    row(i)[i].im = left ? value.im : -value.im;
  }
}

// rest := the shifted matrix times x. Returns its largest element.
double unscaled_matrix::residual() {
  double most = 0;
  for (int64_t i = 0; i < n; ++i) {
    rest[i] = {};
    for (int64_t j = first_of(i); j < n; ++j) rest[i] = add_product(rest[i], row(i)[j], x[j]);
    const double size = size_of(rest[i]);
    if (!(size <= most)) most = size;
  }
  return most;
}

// Divides b by the shifted matrix, which it overwrites. That is nearly singular: where a pivot is no more than a
// rounding error, b gets a 0, or grows as far as it can.
void unscaled_matrix::solve(complex *b, bool grows) {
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
  for (int64_t i = n - 1; i >= 0; --i) {
    if (is_small(i) && !grows) {
      b[i] = {};
      continue;
    }
    complex left{-b[i].re, -b[i].im};
    for (int64_t j = i + 1; j < n; ++j) left = add_product(left, row(i)[j], b[j]);
    b[i] = smith_quotient(complex{-left.re, -left.im}, is_small(i) ? complex{least, 0} : row(i)[i]);
    if (size_of(b[i]) > 0x1p200) make_moderate(n, b);
  }
}

// Makes x a better vector for the value. Returns what that multiplied it by, or 0 if there is none.
double unscaled_matrix::improve(complex value, bool left) {
  const double enough = double(n) * 0x1p-44 * largest;
  shift(value, left);
  const double before = residual();
  double now = before, factor = 1;
  for (int step = 0; step < 3 && now > enough; ++step) {
    solve(rest, false);
    for (int64_t i = 0; i < n; ++i) x[i] = {x[i].re - rest[i].re, x[i].im - rest[i].im};
    factor *= make_moderate(n, x);
    shift(value, left);
    now = residual();
  }
  if (!(now <= enough)) { // from the start, without what x had in common with vectors of almost equal values
    factor = 1;
    std::fill_n(x, n, number<complex>(1));
    solve(x, true);
    make_moderate(n, x);
    shift(value, left);
    now = residual();
  }
  return now < before ? factor : 0;
}

void unscaled_matrix::correct(const double *wr, const double *wi, real_matrix v, bool left) {
  if (!x) return;
  const auto scale = [&](int64_t i) { return left ? 1 / scale_of(i) : scale_of(i); };
  const auto place = [&](int64_t i) { return left ? n - 1 - i : i; };
  for (int64_t j = 0, parts; j < n; j += parts) {
    const complex value{load<double>(wr + j), load<double>(wi + j)};
    parts = value.im == 0 ? 1 : 2;
    const auto element = [&](int64_t i) {
      return complex{scale(i) * v(i, j), parts == 1 ? 0 : scale(i) * v(i, j + 1)};
    };
    if (is_reduced) {
      std::fill_n(x, n, complex{});
      for (int64_t i = 0; i < n; ++i) {
        const complex old = element(i);
        for (int64_t k = 0; k < n; ++k) x[place(k)] = add_product(x[place(k)], number<complex>(q(i, k)), old);
      }
    } else {
      for (int64_t i = 0; i < n; ++i) x[place(i)] = element(i);
    }
    double factor = make_moderate(n, x);
    shift(value, left);
    if (!(residual() > double(n) * 0x1p-36 * largest)) continue;
    if (!is_reduced) {
      reduce();
      parts = 0; // once more
      continue;
    }
    factor *= improve(value, left);
    if (factor == 0) continue;
    for (int64_t i = 0; i < n; ++i) {
      const complex old = element(i), kept{factor * old.re, factor * old.im};
      complex now{};
      for (int64_t k = 0; k < n; ++k) now = add_product(now, number<complex>(q(i, k)), x[place(k)]);
      // Small elements that were right are more precise as they are.
      if (size_of({now.re - kept.re, now.im - kept.im}) < 2 * double(n) * ulp) now = kept;
      v(i, j) = now.re / scale(i);
      if (parts == 2) v(i, j + 1) = now.im / scale(i);
    }
  }
}

} // namespace zelk

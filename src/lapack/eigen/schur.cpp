// Eigenvalues by double steps: a reflector of order 3 starts a bulge below the subdiagonal, which others chase out at
// the bottom. Elements of the subdiagonal vanish on the way, and the matrix falls into blocks of order 1 and 2.
#include "lapack/eigen/phases.h"
#include "simd/transpose.h"

namespace zelk {

static constexpr double ulp = 0x1p-52;
// Squares of numbers below this vanish: quotients come first there.
static constexpr double tiny = 0x1p-500;

namespace {

// H = I - tau·v·v' on neighbouring rows or columns. v begins with 1; t is tau·v.
template <int order> struct short_reflector {
  double v[order], t[order];

  template <class V> ZELK_INLINE void apply(V *x) const {
    V sum = x[0];
#pragma GCC unroll 3
    for (int q = 1; q < order; ++q) sum = fma(broadcast<V>(v[q]), x[q], sum);
#pragma GCC unroll 3
    for (int q = 0; q < order; ++q) x[q] = fma(broadcast<V>(-t[q]), sum, x[q]);
  }
};

// Reflectors one after another, each a row or column further on. What they pass stays in registers.
template <int order, int count> struct reflector_run {
  static constexpr int lines = order + count - 1;
  short_reflector<order> of[count];

  template <class V> ZELK_INLINE void apply(V (&x)[lines]) const {
#pragma GCC unroll 4
    for (int s = 0; s < count; ++s) of[s].apply(x + s);
  }
  void on_columns(real_matrix a, int64_t column, int64_t first, int64_t end) const {
    each_register<double>(first, end, [=, this](auto v, int64_t i) {
      decltype(v) x[lines];
#pragma GCC unroll 6
      for (int q = 0; q < lines; ++q) x[q] = load<decltype(v)>(a.at(i, column + q));
      apply(x);
#pragma GCC unroll 6
      for (int q = 0; q < lines; ++q) store(a.at(i, column + q), x[q]);
    });
  }
  void on_rows(real_matrix a, int64_t row, int64_t first, int64_t end) const {
    int64_t j = first;
    if constexpr (count > 1) { // four columns in the lanes, two of their rows at a time
      static_assert(lines % 2 == 0);
      using V = reg<double>;
      using half = reg<double, 2>;
      for (; j + 4 <= end; j += 4) {
        V x[lines];
#pragma GCC unroll 6
        for (int q = 0; q < lines; ++q) {
          const double *const from = a.at(row + q / 2 * 2, j + q % 2);
          x[q] = join(load<half>(from), load<half>(from + 2 * a.ld));
        }
        transpose_in_halves(x);
        apply(x);
        transpose_in_halves(x);
#pragma GCC unroll 6
        for (int q = 0; q < lines; ++q) {
          double *const to = a.at(row + q / 2 * 2, j + q % 2);
          store(to, low_half(x[q]));
          store(to + 2 * a.ld, high_half(x[q]));
        }
      }
    }
    for (; j < end; ++j) {
      double x[lines];
#pragma GCC unroll 6
      for (int q = 0; q < lines; ++q) x[q] = load<double>(a.at(row + q, j));
      apply(x);
#pragma GCC unroll 6
      for (int q = 0; q < lines; ++q) store(a.at(row + q, j), x[q]);
    }
  }
};

struct shifts { // re ± i·im
  double re, im;
};

// A block of order 2 by rows, the rotation that led to it, and its eigenvalues a ± i·im and d.
struct standard_block {
  double a, b, c, d, cosine = 1, sine = 0, im = 0;
};

struct iteration {
  int64_t n;
  coupled_rows rows;
  real_matrix h;
  const real_matrix *z;
  double smallest; // elements of the subdiagonal up to this size count as 0
};

} // namespace

static double length_of_three(double a, double b, double c) {
  if (std::isnan(a + b + c)) return a + b + c;
  const double x = std::fabs(a), u = std::max(std::fabs(b), std::fabs(c)), w = std::min(std::fabs(b), std::fabs(c));
  if (std::max(x, u) < tiny) return pair_length(a, pair_length(b, c));
  const double q = w / u, g = fma(q, q, 1.0);
  if (x * x >= u * u * g) {
    const double r = u / x;
    return std::sqrt(fma(r * r, g, 1.0)) * x;
  }
  const double r = x / u;
  return std::sqrt(fma(r, r, g)) * u;
}

// x[0] becomes the column's new element.
template <int order> static short_reflector<order> short_reflector_of(double (&x)[order]) {
  double tau = 0;
  if constexpr (order == 2) {
    tau = reflector_of(1, x[0], x + 1, true);
  } else if (x[1] != 0 || x[2] != 0) {
    tau = make_reflector(2, x[0], x + 1, false, length_of_three(x[0], x[1], x[2]),
                         [&] { return pair_length(x[0], pair_length(x[1], x[2])); });
  }
  short_reflector<order> made{{1}, {tau}};
  for (int q = 1; q < order; ++q) {
    made.v[q] = x[q];
    made.t[q] = tau * x[q];
  }
  return made;
}

// The last row from `top` to `bottom` whose element below the diagonal is as good as 0, or `top`.
static int64_t find_split(const iteration &all, int64_t top, int64_t bottom) {
  const auto size = [&](int64_t i, int64_t j) { return std::fabs(all.h(i, j)); };
  int64_t k = bottom;
  for (; k > top; --k) {
    const double below = size(k, k - 1), diagonal = size(k, k);
    if (below <= all.smallest) break;
    double beside = size(k - 1, k - 1) + diagonal;
    if (beside == 0) {
      if (k - 2 >= all.rows.first) beside = size(k - 1, k - 2);
      if (k < all.rows.last) beside = size(k + 1, k) + beside;
    }
    if (!(below <= ulp * beside)) continue;
    const double above = size(k - 1, k), apart = std::fabs(all.h(k - 1, k - 1) - all.h(k, k));
    const double ab = std::max(below, above), ba = std::min(below, above);
    const double aa = std::max(diagonal, apart), bb = std::min(diagonal, apart), r = 1 / (ab + aa);
    if ((ab * ba) * r <= std::max(all.smallest, ((bb * ulp) * aa) * r)) break;
  }
  return k;
}

// The eigenvalues of a block of order 2. Of two real ones, that closer to h22 twice.
static shifts shifts_of(double h11, double h12, double h21, double h22) {
  const double s = (std::fabs(h11) + std::fabs(h12)) + (std::fabs(h21) + std::fabs(h22));
  if (s == 0) return {0, 0};
  const double r = 1 / s, a = h11 * r, d = h22 * r, mean = (a + d) * 0.5;
  const double beside = s < tiny ? (h21 * r) * (h12 * r) : (h21 * h12) / (s * s);
  const double det = (a - mean) * (d - mean) - beside, root = std::sqrt(std::fabs(det));
  if (det >= 0) return {mean * s, root * s};
  const double e1 = mean + root, e2 = mean - root;
  return {(std::fabs(e1 - d) <= std::fabs(e2 - d) ? e1 : e2) * s, 0};
}

// The row where the bulge can begin, and the column of its first reflector.
static int64_t start_bulge(real_matrix h, shifts at, int64_t top, int64_t bottom, double (&v)[3]) {
  for (int64_t m = bottom - 2;; --m) {
    const double below = h(m + 1, m), h11 = h(m, m), h22 = h(m + 1, m + 1), e = h11 - at.re;
    const double s = (std::fabs(below) + std::fabs(at.im)) + std::fabs(e), r = 1 / s, x = below * r;
    const double p = s < tiny ? e * (e * r) + at.im * (at.im * r) : fma(e, e, at.im * at.im) * r;
    v[0] = x * h(m, m + 1) + p;
    v[1] = x * ((h22 + h11) + -2 * at.re);
    v[2] = x * h(m + 2, m + 1);
    const double inverse = 1 / ((std::fabs(v[2]) + std::fabs(v[0])) + std::fabs(v[1]));
    for (double &part : v) part *= inverse;
    if (m == top) return m;
    const double diagonals = std::fabs(h(m - 1, m - 1)) + (std::fabs(h22) + std::fabs(h11));
    if (std::fabs(h(m, m - 1)) * (std::fabs(v[1]) + std::fabs(v[2])) <= (ulp * std::fabs(v[0])) * diagonals) return m;
  }
}

// Takes the bulge from row k down by `count` rows; `start` is its first column, or null. Only what decides on the next
// reflector is kept up to date at each step. All else meets them together.
template <int order, int count>
static void chase(const iteration &all, int64_t k, int64_t top, int64_t bottom, const double *start) {
  const real_matrix h = all.h;
  reflector_run<order, count> run;
  const int64_t behind = k + run.lines;
  for (int s = 0; s < count; ++s, start = nullptr) {
    const int64_t row = k + s;
    double x[order];
    for (int q = 0; q < order; ++q) x[q] = start ? start[q] : double(h(row + q, row - 1));
    run.of[s] = short_reflector_of(x);
    if (!start) {
      h(row, row - 1) = x[0];
      for (int q = 1; q < order; ++q) h(row + q, row - 1) = 0;
    } else if (row > top) {
      h(row, row - 1) = (1 - run.of[s].t[0]) * h(row, row - 1);
    }
    const reflector_run<order, 1> one{{run.of[s]}};
    one.on_rows(h, row, row, behind);
    one.on_columns(h, row, k, std::min(row + 3, bottom) + 1);
  }
  run.on_rows(h, k, behind, all.z ? all.n : bottom + 1);
  run.on_columns(h, k, all.z ? 0 : top, k);
  if (all.z) run.on_columns(*all.z, k, all.rows.first, all.rows.last + 1);
}

// Rotates a block so that it is triangular, or has equal diagonal elements and others of different signs.
static standard_block standardized(double a, double b, double c, double d) {
  const auto differ = [](double x, double y) { return (x < 0) != (y < 0); };
  if (c == 0) return {a, b, c, d};
  if (b == 0) return {d, -c, 0, a, 0, 1};
  const double apart = a - d, half = 0.5 * apart;
  const auto with_pair = [](standard_block block) {
    if (block.c != 0) block.im = std::sqrt(std::fabs(block.b)) * std::sqrt(std::fabs(block.c));
    return block;
  };
  if (apart == 0 && differ(b, c)) return with_pair({a, b, c, d});
  const double most = std::max(std::fabs(b), std::fabs(c)), least = std::min(std::fabs(b), std::fabs(c));
  const double product = most * (differ(b, c) ? -least : least), scale = std::max(std::fabs(half), most);
  const double z = fma(half, half, product) / scale;
  if (z >= 4 * ulp) { // two real eigenvalues
    const double root = std::sqrt(z) * std::sqrt(scale), e = half + (half < 0 ? -root : root);
    const double inverse = 1 / pair_length(c, e);
    return {d + e, b - c, 0, d - product / e, e * inverse, c * inverse};
  }
  // A pair, or nearly equal ones: first the diagonal becomes equal.
  const double sum = b + c, length = pair_length(sum, apart);
  double cs = std::sqrt((std::fabs(sum) * 0.5) / length + 0.5), sn = half / (cs * length);
  if (sum >= 0) sn = -sn;
  const double aa = fma(sn, b, cs * a), bb = fma(cs, b, -(sn * a));
  const double cc = fma(sn, d, cs * c), dd = fma(cs, d, -(sn * c));
  b = fma(bb, cs, dd * sn);
  c = fma(cc, cs, -(sn * aa));
  const double mean = 0.5 * fma(sn, cc - bb, cs * (dd + aa));
  if (c != 0 && b == 0) return {mean, -c, 0, mean, -sn, cs};
  if (c == 0 || differ(b, c)) return with_pair({mean, b, c, mean, cs, sn});
  const double root_b = std::sqrt(std::fabs(b)), root_c = std::sqrt(std::fabs(c));
  const double root = c < 0 ? -(root_b * root_c) : root_b * root_c, inverse = 1 / std::sqrt(std::fabs(b + c));
  const double cs1 = root_b * inverse, sn1 = root_c * inverse;
  return {mean + root, b - c, 0, mean - root, fma(cs, cs1, -(sn * sn1)), fma(cs, sn1, sn * cs1)};
}

// Works on the block that ends in row `bottom` until one or two rows part from it. Returns the first of them, or -1.
static int64_t split_off(const iteration &all, int64_t bottom) {
  const real_matrix h = all.h;
  const int64_t most = 30 * std::max<int64_t>(10, all.rows.last - all.rows.first + 1);
  int64_t top = all.rows.first;
  for (int64_t pass = 0; pass <= most; ++pass) {
    top = find_split(all, top, bottom);
    if (top > all.rows.first) h(top, top - 1) = 0;
    if (top >= bottom - 1) return top;
    shifts at;
    if (pass == 10 || pass == 20) { // it may go round in circles: other shifts lead out
      const int64_t end = pass == 10 ? top : bottom, beside = pass == 10 ? top + 1 : bottom - 1;
      const double s = std::fabs(h(beside, beside - 1)) + std::fabs(h(beside + 1, beside));
      const double h11 = fma(0.75, s, double(h(end, end)));
      at = shifts_of(h11, -0.4375 * s, s, h11);
    } else {
      at = shifts_of(h(bottom - 1, bottom - 1), h(bottom - 1, bottom), h(bottom, bottom - 1), h(bottom, bottom));
    }
    double v[3];
    const int64_t first = start_bulge(h, at, top, bottom, v);
    int64_t k = first;
    const auto start = [&] { return k == first ? v : nullptr; };
    for (; k + 4 < bottom; k += 4) chase<3, 4>(all, k, top, bottom, start());
    for (; k + 1 < bottom; ++k) chase<3, 1>(all, k, top, bottom, start());
    chase<2, 1>(all, k, top, bottom, nullptr);
  }
  return -1;
}

int64_t find_schur_form(int64_t n, coupled_rows rows, real_matrix h, double *wr, double *wi, const real_matrix *z) {
  unaligned<double> *const re = anywhere(wr), *const im = anywhere(wi);
  for (int64_t i = 0; i < n; ++i) {
    if (i > rows.first && i <= rows.last) continue;
    re[i] = h(i, i);
    im[i] = 0;
  }
  if (rows.first == rows.last) return 0;
  // The reflectors' vectors go: first where the bulge passes.
  const auto clear = [&](int64_t j, int64_t last) {
    for (int64_t i = j + 2; i <= last; ++i) h(i, j) = 0;
  };
  for (int64_t j = rows.first; j <= rows.last; ++j) clear(j, std::min(j + 3, rows.last));

  const iteration all{n, rows, h, z, double(rows.last - rows.first + 1) * 0x1p-970};
  int64_t failed = 0;
  for (int64_t i = rows.last; i >= rows.first;) {
    const int64_t top = split_off(all, i);
    if (top < 0) {
      failed = i + 1;
      break;
    }
    if (top == i) {
      re[i] = h(i, i);
      im[i] = 0;
    } else {
      const standard_block block = standardized(h(top, top), h(top, i), h(i, top), h(i, i));
      h(top, top) = block.a, h(top, i) = block.b, h(i, top) = block.c, h(i, i) = block.d;
      re[top] = block.a, re[i] = block.d;
      im[top] = block.im, im[i] = block.im == 0 ? 0 : -block.im;
      if (z) {
        for (int64_t j = i + 1; j < n; ++j) {
          double x = h(top, j), y = h(i, j);
          rotate(x, y, block.cosine, block.sine);
          h(top, j) = x, h(i, j) = y;
        }
        rotate_columns(top, h.at(0, top), h.at(0, i), block.cosine, block.sine);
        rotate_columns(rows.last - rows.first + 1, z->at(rows.first, top), z->at(rows.first, i), block.cosine,
                       block.sine);
      }
    }
    i = top - 1;
  }
  for (int64_t j = 0; j < n && (z || failed); ++j) clear(j, n - 1);
  return failed;
}

} // namespace zelk

// Eigenvectors of a triangular matrix with blocks of order 1 and 2 on its diagonal: a substitution for each eigenvalue,
// scaled down wherever it would overflow. A complex vector counts as two parts, a real one as its first alone.
#include "lapack/eigen/phases.h"

namespace zelk {

namespace {

struct quotient {
  double re, im;
};

// What solve_shifted returns. Rows or parts that the block doesn't have stay 0, which lets left()
// take the maximum over the whole array.
struct shifted_solution {
  double x[2][2] = {}; // by part, then by row
  // The right side was multiplied by scale to keep x finite, so the caller must multiply the rest
  // of its vector by it too. norm is the largest |re| + |im| of a row of x.
  double scale = 1, norm = 0;

  // Leaves norm as it was; whoever still needs it multiplies it as well.
  void multiply(double factor) {
    for (auto &part : x) part[0] *= factor, part[1] *= factor;
    scale *= factor;
  }
};

// Terms of a sum of magnitudes.
struct magnitudes {
  using S = double;
  static constexpr bool packed = true;
  const double *x;
  template <bool, class V> ZELK_INLINE void add(V &sum, int64_t i) const { sum = sum + abs(load<V>(x + i)); }
};

} // namespace

// (a + ib) / (c + id) for numbers of any size.
static quotient divide(double a, double b, double c, double d) {
  const double above = std::max(std::fabs(a), std::fabs(b)), below = std::max(std::fabs(c), std::fabs(d));
  constexpr double half_of_all = std::numeric_limits<double>::max() / 2, small = 0x1p-143, up = 0x1p107;
  // Collects the powers of two taken out of both sides. Halving keeps c + r·d and a + r·b from
  // overflowing, and raising small numbers saves bits that their products would lose. If both
  // sides are huge, the two corrections cancel: 2 · 0.5 = 1.
  double scale = 1;
  if (above >= half_of_all) a *= 0.5, b *= 0.5, scale = 2;
  if (below >= half_of_all) c *= 0.5, d *= 0.5, scale *= 0.5;
  if (above <= small) a *= up, b *= up, scale *= 1 / up;
  if (below <= small) c *= up, d *= up, scale *= up;
  const bool turned = std::fabs(c) < std::fabs(d);
  if (turned) { // both sides times -i
    const double old_a = a, old_c = c;
    a = b, b = -old_a;
    c = d, d = -old_c;
  }
  // |r| is at most 1 now. The quotient is (a + r·b)·t + i·(b - r·a)·t with t = 1 / (c + r·d),
  // which needs no squares of c or d.
  const double r = d / c, t = 1 / fma(r, d, c);
  double p, q;
  // d / c can underflow to 0 although d isn't 0. Multiplying d by b or a first can save its share.
  if (r == 0) {
    p = t * (a + (d * b) * (1 / c));
    q = t * (b - (d * a) * (1 / c));
  } else {
    const double e = r * -a;
    p = t * fma(r, b, a);
    // Where r·a rounds to 0, an fma takes the product unrounded instead.
    q = e != 0 ? t * (b + e) : turned ? fma(-r, t * a, t * b) : t * fma(-r, a, b);
  }
  return {p * scale, q * scale};
}

// Solves (T - w)·X = scale·B, or with T', for a block of order 1 or 2. Pivots below `least` are replaced by it.
static shifted_solution solve_shifted(int order, int parts, bool transposed, double least, real_matrix t,
                                      const double (&b)[2][2], double wr, double wi) {
  constexpr double large = 0x1p1021;
  // From here on least is above 0, so no pivot that has passed the comparison with it can cause a
  // division by 0.
  least = std::max(least, 1 / large);
  shifted_solution to;
  const auto quotient_of = [=](double re, double im, double c, double d) {
    return parts == 1 ? quotient{re / c, 0} : divide(re, im, c, d);
  };
  const auto size_of = [](double re, double im) { return std::fabs(re) + std::fabs(im); };
  if (order == 1) {
    double re = t(0, 0) - wr, im = -wi, size = size_of(re, im);
    if (size < least) re = size = least, im = 0;
    const double right = size_of(b[0][0], b[1][0]);
    // Shrinks the right side if the quotient could overflow. With size 2^-970 and right 2^60, size
    // · large is 2^51, less than right: scale becomes 2^-60 and x about 2^970 instead of 2^1030.
    if (size < 1 && right > 1 && size * large < right) to.scale = 1 / right;
    const quotient x = quotient_of(to.scale * b[0][0], to.scale * b[1][0], re, im);
    to.x[0][0] = x.re, to.x[1][0] = x.im;
    to.norm = size_of(x.re, x.im);
    return to;
  }

  // By columns. The largest element becomes the pivot; the others follow as the one below, beside and opposite.
  const double re[4] = {t(0, 0) - wr, transposed ? t(0, 1) : t(1, 0), transposed ? t(1, 0) : t(0, 1), t(1, 1) - wr};
  const double im[4] = {-wi, 0, 0, -wi};
  int pivot = 0;
  double most = 0;
  for (int i = 0; i < 4; ++i) {
    if (size_of(re[i], im[i]) > most) {
      most = size_of(re[i], im[i]);
      pivot = i;
    }
  }
  // The whole block counts as 0 and is replaced by least times the identity, so x is the scaled
  // right side divided by least.
  if (most < least) {
    const double right = std::max(size_of(b[0][0], b[1][0]), size_of(b[0][1], b[1][1]));
    if (least < 1 && right > 1 && least * large < right) to.scale = 1 / right;
    const double factor = to.scale / least;
    for (int part = 0; part < 2; ++part) {
      for (int row = 0; row < 2; ++row) to.x[part][row] = factor * b[part][row];
    }
    to.norm = factor * right;
    return to;
  }
  // Bit 0 of the index is the row, bit 1 the column. Pivot 2 stands in row 0 and column 1: only
  // the columns change, below is 3, beside is 0 and opposite is 1.
  const bool rows_change = pivot & 1, columns_change = pivot & 2;
  const int below = pivot ^ 1, beside = pivot ^ 2, opposite = pivot ^ 3;
  // 1 / pivot, the multiplier l and the rest u of the elimination; s is the row beside the pivot, divided by it.
  double inverse_re, inverse_im, l_re, l_im, s_re, s_im, u_re, u_im;
  if (rows_change != columns_change) { // the pivot is real, its neighbours needn't be
    inverse_re = 1 / re[pivot], inverse_im = 0;
    l_re = re[below] * inverse_re, l_im = im[below] * inverse_re;
    s_re = re[beside] * inverse_re, s_im = im[beside] * inverse_re;
    u_re = im[beside] * l_im + (re[opposite] - re[beside] * l_re);
    u_im = -re[beside] * l_im - im[beside] * l_re;
  } else {
    // The reciprocal of a complex pivot, with the smaller part divided by the larger, so that no
    // square of a part can overflow. Here the elements below and beside the pivot are off the
    // diagonal and therefore real.
    if (std::fabs(re[pivot]) > std::fabs(im[pivot])) {
      const double r = im[pivot] / re[pivot];
      inverse_re = 1 / (re[pivot] * (1 + r * r)), inverse_im = -r * inverse_re;
    } else {
      const double r = re[pivot] / im[pivot];
      inverse_im = -1 / (im[pivot] * (1 + r * r)), inverse_re = -r * inverse_im;
    }
    l_re = re[below] * inverse_re, l_im = re[below] * inverse_im;
    s_re = re[beside] * inverse_re, s_im = re[beside] * inverse_im;
    u_re = re[opposite] - re[beside] * l_re, u_im = im[opposite] - re[beside] * l_im;
  }
  // After the elimination a nearly singular block shows in u, even if its first pivot was large.
  if (size_of(u_re, u_im) < least) u_re = least, u_im = 0;
  // b1 belongs to the pivot's row, b2 to the other one, from which l times b1 is then subtracted.
  double b1_re = b[0][rows_change], b1_im = b[1][rows_change], b2_re = b[0][!rows_change], b2_im = b[1][!rows_change];
  const double old_re = b2_re;
  b2_re = old_re - l_re * b1_re + l_im * b1_im;
  b2_im = b2_im - l_im * b1_re - l_re * b1_im;
  const double u = size_of(u_re, u_im);
  // Divided by u, this bounds both b2 / u and b1 / pivot, the quotients that could overflow below.
  const double bound = std::max(u * (size_of(inverse_re, inverse_im) * size_of(b1_re, b1_im)), size_of(b2_re, b2_im));
  if (bound > 1 && u < 1 && bound >= u * large) {
    to.scale = 1 / bound;
    b1_re *= to.scale, b1_im *= to.scale, b2_re *= to.scale, b2_im *= to.scale;
  }
  const quotient x2 = quotient_of(b2_re, b2_im, u_re, u_im);
  const double x1_re = inverse_re * b1_re - inverse_im * b1_im - s_re * x2.re + s_im * x2.im;
  const double x1_im = inverse_im * b1_re + inverse_re * b1_im - s_im * x2.re - s_re * x2.im;
  // The pivot's column says which unknown x1 is: with pivot 2 it is the second one.
  to.x[0][columns_change] = x1_re, to.x[1][columns_change] = x1_im;
  to.x[0][!columns_change] = x2.re, to.x[1][!columns_change] = x2.im;
  to.norm = std::max(size_of(x1_re, x1_im), size_of(x2.re, x2.im));
  // The caller goes on to multiply x by elements of T, so x also has to leave room for a product
  // with the block's largest element.
  if (to.norm > 1 && most > 1 && to.norm > large / most) {
    to.multiply(most / large);
    to.norm *= most / large;
  }
  return to;
}

namespace {

// One substitution at a time: x holds the real and the imaginary part of the current vector, and
// in rows not yet solved their right side. The methods are const but write through these pointers,
// so a vector must be used before the next one begins.
struct substitution {
  int64_t n;
  real_matrix t;
  const double *norms; // of the columns above the diagonal
  double *x[2];
  static constexpr double ulp = 0x1p-52;
  // Both are computed from n, which has to be declared before them. largest is nearly 1 /
  // smallest: for n = 4 they are just under 2^968 and 2^-968.
  double smallest = n * 0x1p-970, largest = (1 - ulp) * 0x1p970 / n;

  // The eigenvalue of the block that begins in row i.
  struct value {
    int64_t first, last;
    int parts;
    double re, im, least;
  };
  value value_of(int64_t first, int parts) const {
    const double re = t(first, first);
    // Relies on the form that find_schur_form gives a block: equal diagonal elements and others of
    // different signs, hence re ± i·sqrt(-above·below). Two separate roots avoid a product that
    // could overflow or vanish.
    const double im =
        parts == 1 ? 0 : std::sqrt(std::fabs(t(first, first + 1))) * std::sqrt(std::fabs(t(first + 1, first)));
    return {first, first + parts - 1, parts, re, im, std::max(ulp * (std::fabs(re) + im), smallest)};
  }
  // Accepts rows outside the matrix, as the loops ask about -1 and n - 1.
  bool is_pair(int64_t first) const { return first >= 0 && first + 1 < n && t(first + 1, first) != 0; }
  double norm_of(int64_t j, int order) const {
    const double norm = load<double>(norms + j);
    return order == 1 ? norm : std::max(norm, load<double>(norms + j + 1));
  }
  shifted_solution solve(int64_t j, int order, const value &at, bool left) const {
    double b[2][2] = {};
    for (int part = 0; part < at.parts; ++part) {
      for (int row = 0; row < order; ++row) b[part][row] = load<double>(x[part] + j + row);
    }
    // A left vector solves the system with T' and the conjugate value, hence the other sign of im.
    return solve_shifted(order, at.parts, left, at.least, {t.at(j, j), t.ld}, b, at.re, left ? -at.im : at.im);
  }
  void put(int64_t j, int order, int parts, const shifted_solution &found) const {
    for (int part = 0; part < parts; ++part) {
      for (int row = 0; row < order; ++row) store(x[part] + j + row, found.x[part][row]);
    }
  }
  void scale(int64_t first, int64_t end, int parts, double factor) const {
    for (int part = 0; part < parts && factor != 1; ++part) scale_run(end - first, factor, x[part] + first);
  }

  // A vector begins in the rows of its eigenvalue, where each part has one element.
  struct own_elements {
    double of[2] = {1, 1};
  };
  own_elements begin(const value &at, bool left) const {
    own_elements own;
    // One element is 1 and the other follows from the block's equations. Dividing by the larger
    // neighbour keeps it at most 1 in size. With above 4 and below -1, im is 2 and the right
    // vector is (1, 0.5i): -2i · 1 + 4 · 0.5i = 0.
    if (at.parts == 2) {
      const double above = t(at.first, at.last), below = t(at.last, at.first);
      if (std::fabs(above) >= std::fabs(below))
        own.of[!left] = at.im / above;
      else
        own.of[left] = -at.im / below;
    }
    for (int part = 0; part < at.parts; ++part) {
      // The real part has its element in the first row, the imaginary part in the last; for a pair
      // the other row of each is 0.
      for (int64_t k = at.first; k <= at.last; ++k) store(x[part] + k, k == at.first + part ? own.of[part] : 0.0);
    }
    return own;
  }

  void right(const value &at) const;
  void left(const value &at) const;
};

} // namespace

// From the eigenvalue's rows up.
void substitution::right(const value &at) const {
  const own_elements own = begin(at, false);
  // The known elements times their columns go to the right side, negated. The loop below then
  // solves for the rows above.
  for (int part = 0; part < at.parts; ++part) {
    for (int64_t k = 0; k < at.first; ++k) store(x[part] + k, -own.of[part] * t(k, at.first + part));
  }
  for (int64_t j = at.first - 1; j >= 0; --j) {
    // j is the lower row of a pair if the element to its left isn't 0. It moves to the pair's
    // first row, as solve and put expect.
    const int order = is_pair(j - 1) ? 2 : 1;
    if (order == 2) --j;
    shifted_solution found = solve(j, order, at, false);
    // Otherwise the column times these elements could overflow when it is subtracted below.
    // multiply changes found.scale too, so the next line shrinks the rest of the vector equally.
    if (found.norm > 1 && norm_of(j, order) > 1 / found.norm * largest) found.multiply(1 / found.norm);
    // Has to come before put: the new elements are scaled already and would be scaled twice.
    scale(0, at.last + 1, at.parts, found.scale);
    put(j, order, at.parts, found);
    for (int part = 0; part < at.parts; ++part) {
      double *const y = x[part];
      const double first = found.x[part][0], second = found.x[part][1];
      if (order == 1) {
        add_multiple(j, -first, t.at(0, j), y);
        continue;
      }
      // Both columns of a pair are subtracted in one pass over the rows above.
      each_register<double>(0, j, [=, this](auto v, int64_t k) {
        using V = decltype(v);
        const V rounded = broadcast<V>(second) * load<V>(t.at(k, j + 1));
        store(y + k, fma(broadcast<V>(-first), load<V>(t.at(k, j)), -rounded) + load<V>(y + k));
      });
    }
  }
}

// From the eigenvalue's rows down. The vector shrinks before a column would make too much of its largest element.
void substitution::left(const value &at) const {
  const own_elements own = begin(at, true);
  for (int part = 0; part < at.parts; ++part) {
    for (int64_t k = at.last + 1; k < n; ++k) store(x[part] + k, -own.of[part] * t(at.first + part, k));
  }
  // A bound for the elements found since the vector last shrank. The vector's own elements are at
  // most 1.
  double most = 1;
  const int64_t behind = at.last + 1;
  for (int64_t j = behind, order; j < n; j += order) {
    order = is_pair(j) ? 2 : 1;
    if (norm_of(j, order) > largest / most) {
      scale(at.first, n, at.parts, 1 / most);
      most = 1;
    }
    for (int part = 0; part < at.parts; ++part) {
      double *const y = x[part];
      // Right sides are completed just before they are needed, with the rows solved so far. The
      // own rows are left out, as their share is in the right side from the start; the coupling
      // within a pair is left to solve.
      for (int64_t k = j; k < j + order; ++k)
        store(y + k, load<double>(y + k) - dot(j - behind, t.at(behind, k), y + behind));
    }
    const shifted_solution found = solve(j, order, at, true);
    scale(at.first, n, at.parts, found.scale);
    put(j, order, at.parts, found);
    for (const auto &part : found.x) most = std::max({most, std::fabs(part[0]), std::fabs(part[1])});
  }
}

// The first n elements of work take the sums of magnitudes above the diagonal, which warn of
// overflow; the other 2n take the two parts of a vector.
void schur_vectors(int64_t n, real_matrix t, real_matrix v, bool left, double *work) {
  for (int64_t j = 0; j < n; ++j) store(work + j, sum_row<quarters_16_4>(0, j, magnitudes{t.at(0, j)}));
  const substitution all{n, t, work, {work + n, work + 2 * n}};
  // A vector replaces the columns of its eigenvalue: right ones need only those before them, left ones those behind.
  const auto find = [&](int64_t first, int parts) {
    const auto at = all.value_of(first, parts);
    left ? all.left(at) : all.right(at);
    const int64_t from = left ? at.last + 1 : 0, end = left ? n : at.first;
    double *const re = v.at(0, first), *const im = v.at(0, at.last);
    for (int part = 0; part < parts; ++part) {
      double *const to = v.at(0, first + part);
      // Read back from the vector because the substitution may have scaled it. Each part has one
      // element in its own rows, so its column of V can be scaled in place and the others added.
      const double own = load<double>(all.x[part] + first + part);
      if (own != 1) scale_run(n, own, to);
      add_product(n, end - from, {v.at(0, from), v.ld}, all.x[part] + from, to);
    }
    double most = 0;
    // For a real value re and im are the same column, which must not count twice.
    for (int64_t i = 0; i < n; ++i)
      most = std::max(most, std::fabs(load<double>(re + i)) + (parts == 2 ? std::fabs(load<double>(im + i)) : 0));
    for (int part = 0; part < parts; ++part) scale_run(n, 1 / most, v.at(0, first + part));
  };
  // Upwards for left vectors, downwards for right ones: the columns that later vectors need are
  // still those of the V that came in.
  if (left) {
    for (int64_t i = 0, parts; i < n; i += parts) find(i, parts = all.is_pair(i) ? 2 : 1);
  } else {
    for (int64_t i = n - 1, parts; i >= 0; i -= parts) {
      parts = all.is_pair(i - 1) ? 2 : 1;
      find(i - parts + 1, parts);
    }
  }
}

} // namespace zelk

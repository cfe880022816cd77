// Balancing: makes the norms of a matrix's rows and columns alike, and undoes it on the eigenvectors.
#include "core/zelk_core.h"
#include "lapack/eigen/phases.h"

namespace zelk {

static void swap_elements(int64_t count, double *x, int64_t incx, double *y, int64_t incy) {
  for (int64_t i = 0; i < count; ++i) {
    const double kept = load<double>(x + i * incx);
    store(x + i * incx, load<double>(y + i * incy));
    store(y + i * incy, kept);
  }
}

// Scales rows and columns until a pass changes nothing.
static void scale_coupled(int64_t n, coupled_rows rows, real_matrix a, unaligned<double> *scales) {
  constexpr double large = 0x1p969, small = 0x1p-970;
  for (bool changed = true; changed;) {
    changed = false;
    for (int64_t i = rows.first; i <= rows.last; ++i) {
      scaled_squares<double> column, row;
      // The norms cover the coupled block alone, the diagonal element included.
      for (int64_t k = rows.first; k <= rows.last; ++k) {
        column.add(a(k, i));
        row.add(a(i, k));
      }
      double c = column.root(), r = row.root(), most_c = 0, most_r = 0;
      if (c == 0 || r == 0) continue;
      if (std::isnan(c + r)) { // no scale suits it, and the passes might never end
        const int64_t position = 3;
        return zelk_serv_xerbla("DGEBAL", &position, 6);
      }
      // Scaling also reaches elements outside the block: the column from row 0 on, the row up to
      // column n - 1. Their largest magnitudes take part in the range checks below.
      for (int64_t k = 0; k <= rows.last; ++k) most_c = std::max(most_c, std::fabs(a(k, i)));
      for (int64_t k = rows.first; k < n; ++k) most_r = std::max(most_r, std::fabs(a(i, k)));

      double factor = 1;
      const double before = c + r;
      // goal stays at r / 2. With c = 1 and r = 16, two steps give factor 4 and c = r = 4. Powers
      // of two keep the scaling free of rounding inside the normal range.
      for (double goal = r * 0.5; c < goal; goal *= 0.5) {
        if (std::max({factor, c, most_c}) >= large || std::min({r, goal, most_r}) <= small) break;
        factor *= 2, c *= 2, most_c *= 2;
        r *= 0.5, most_r *= 0.5;
      }
      // The opposite case, a column at least twice as heavy as its row. It can't follow a step of
      // the loop above, which leaves c / 2 below r.
      for (double goal = c * 0.5; goal >= r; goal *= 0.5) {
        if (std::max(r, most_r) >= large || std::min({factor, c, goal, most_c}) <= small) break;
        factor *= 0.5, c *= 0.5, most_c *= 0.5;
        r *= 2, most_r *= 2;
      }
      // A change must cut the sum by more than 5 percent. A column of 4 against a row of 2 would
      // become 2 against 4: the sum stays 6, so the step is dropped.
      if (c + r >= 0.95 * before) continue;
      const double scale = scales[i];
      if (factor < 1 && scale < 1 && factor * scale <= small) continue;
      // Dividing the limit by factor avoids a product that could itself overflow.
      if (factor > 1 && scale > 1 && scale >= 0x1p970 / factor) continue;
      scales[i] = scale * factor;
      // The row takes the inverse of what the column takes, which keeps the eigenvalues. The
      // diagonal element goes through both and ends as it was.
      for (int64_t k = rows.first; k < n; ++k) a(i, k) = a(i, k) * (1 / factor);
      scale_run(rows.last + 1, factor, a.at(0, i));
      changed = true;
    }
  }
}

// Rows and columns that already isolate an eigenvalue are moved to the end and the front, and what
// lies between is scaled. Outside first to last, record holds the number, from 1, of the row
// exchanged; inside, it holds the scale. finish_vectors needs both.
coupled_rows balance(int64_t n, real_matrix a, double *record) {
  int64_t first = 0, last = n - 1;
  unaligned<double> *const noted = anywhere(record);
  const auto exchange = [&](int64_t j, int64_t with) {
    noted[with] = double(j + 1);
    if (j == with) return;
    // The parts left out, rows behind last and columns before first, hold zeros in both lines
    // exchanged.
    swap_elements(last + 1, a.at(0, j), 1, a.at(0, with), 1);
    swap_elements(n - first, a.at(j, first), a.ld, a.at(with, first), a.ld);
  };
  const auto row_is_alone = [&](int64_t j) {
    for (int64_t i = 0; i <= last; ++i) {
      if (i != j && a(j, i) != 0) return false;
    }
    return true;
  };
  const auto column_is_alone = [&](int64_t j) {
    for (int64_t i = first; i <= last; ++i) {
      if (i != j && a(i, j) != 0) return false;
    }
    return true;
  };
  // After a find, the search starts again from the new last row, because a shorter range of
  // columns may leave further rows alone.
  for (int64_t j = last; j >= 0;) {
    if (!row_is_alone(j)) {
      --j;
      continue;
    }
    exchange(j, last);
    // Here the matrix has been taken apart completely. noted[0] is 1, which reads equally as no
    // exchange and as scale 1.
    if (last == 0) return {0, 0};
    j = --last;
  }
  for (int64_t j = first; j <= last;) {
    if (!column_is_alone(j)) {
      ++j;
      continue;
    }
    exchange(j, first);
    j = ++first;
  }
  std::fill(noted + first, noted + last + 1, unaligned<double>{1});
  scale_coupled(n, {first, last}, a, noted);
  return {first, last};
}

// ---- eigenvectors ----

// Multiplies a complex vector by a number of length 1, so that its largest element becomes real.
static void make_largest_real(int64_t n, double *re, double *im) {
  int64_t largest = 0;
  double most = -1;
  for (int64_t k = 0; k < n; ++k) {
    const double x = load<double>(re + k), y = load<double>(im + k), square = fma(y, y, x * x);
    // Among equals the first one wins. Starting from -1 lets even a zero vector choose element 0.
    if (square > most) {
      most = square;
      largest = k;
    }
  }
  const double f = load<double>(re + largest), g = load<double>(im + largest);
  double cosine = 1, sine = 0;
  if (g != 0 && f == 0) {
    cosine = 0, sine = 1;
  } else if (g != 0) { // in a vector of length 1 the squares stay in the range
    const double inverse = 1 / std::sqrt(fma(f, f, g * g));
    cosine = f * inverse, sine = g * inverse;
    // Where the real part dominates, the cosine is kept positive: f = -0.8, g = 0.6 gives 0.8 and
    // -0.6, so the element stays negative.
    if (std::fabs(f) >= std::fabs(g) && cosine < 0) cosine = -cosine, sine = -sine;
  }
  rotate_columns(n, re, im, cosine, sine);
  // Rounding may leave a small remainder in the imaginary part, so it is set to exactly 0.
  store(im + largest, 0.0);
}

void finish_vectors(int64_t n, coupled_rows rows, const double *record, const double *wi, real_matrix v, bool left) {
  const unaligned<double> *const noted = anywhere(record);
  if (rows.first != rows.last) {
    for (int64_t j = 0; j < n; ++j) {
      // Balancing multiplied columns by the scales and rows by their inverses, so right vectors
      // take the scale and left ones its inverse.
      for (int64_t i = rows.first; i <= rows.last; ++i) v(i, j) = v(i, j) * (left ? 1 / noted[i] : noted[i]);
    }
  }
  const auto exchange = [&](int64_t i) {
    const int64_t with = int64_t(noted[i]) - 1;
    if (with != i) swap_elements(n, v.at(i, 0), v.ld, v.at(with, 0), v.ld);
  };
  // Exchanges are undone in reverse: balance moved columns to the front last, so these go first,
  // from first - 1 down to 0. The rows behind the block then follow upwards.
  for (int64_t i = rows.first; i-- > 0;) exchange(i);
  for (int64_t i = rows.last + 1; i < n; ++i) exchange(i);

  const auto length = [&](int64_t j) { return scaled_length<double, true>(n, v.at(0, j)); };
  for (int64_t j = 0; j < n; ++j) {
    const double imaginary = load<double>(wi + j);
    if (imaginary == 0) scale_run(n, 1 / length(j), v.at(0, j));
    // Columns j and j + 1 hold the real and imaginary parts of one vector: lengths 3 and 4 make 5,
    // and both are scaled by 1/5. The column with the negative wi was finished along with its
    // partner.
    if (imaginary > 0) {
      const double inverse = 1 / pair_length(length(j), length(j + 1));
      scale_run(n, inverse, v.at(0, j));
      scale_run(n, inverse, v.at(0, j + 1));
      make_largest_real(n, v.at(0, j), v.at(0, j + 1));
    }
  }
}

} // namespace zelk

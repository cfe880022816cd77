// Takes a matrix to one with zeros below the first subdiagonal, a reflector for each column.
#include "lapack/eigen/phases.h"

namespace zelk {

// Columns of a, from its first element on, lose what they have of v.
static void reflect_columns(int64_t rows, int64_t columns, const double *v, double tau, real_matrix a) {
  for (int64_t j = 0; j < columns; ++j) add_multiple(rows, -(tau * dot(rows, v, a.at(0, j))), v, a.at(0, j));
}

void reduce_to_hessenberg(int64_t n, coupled_rows rows, real_matrix a, double *tau, double *work) {
  const int64_t end = rows.last + 1;
  for (int64_t i = rows.first; i < rows.last; ++i) {
    const int64_t order = rows.last - i;
    double *v = a.at(i + 1, i), alpha = load<double>(v);
    const double factor = reflector_of(order - 1, alpha, v + 1, false);
    store(tau + i, factor);
    if (factor != 0) {
      const real_matrix behind{a.at(0, i + 1), a.ld};
      store(v, 1.0);
      std::fill_n(anywhere(work), end, unaligned<double>{0});
      add_product(end, order, behind, v, work);
      scale_run(end, -factor, work);
      for (int64_t j = 0; j < order; ++j) add_multiple(end, load<double>(v + j), work, behind.at(0, j));
      reflect_columns(order, n - i - 1, v, factor, {behind.at(i + 1, 0), a.ld});
    }
    store(v, alpha);
  }
}

void form_hessenberg_q(int64_t n, coupled_rows rows, real_matrix q, const double *tau) {
  const auto clear = [&](int64_t j, int64_t from, int64_t end) {
    std::fill(anywhere(q.at(from, j)), anywhere(q.at(end, j)), unaligned<double>{0});
  };
  // The vectors move to the columns that they make.
  for (int64_t j = rows.last; j > rows.first; --j) {
    clear(j, 0, j);
    for (int64_t i = j + 1; i <= rows.last; ++i) q(i, j) = q(i, j - 1);
    clear(j, rows.last + 1, n);
  }
  for (int64_t j = 0; j < n; ++j) {
    if (j > rows.first && j <= rows.last) continue;
    clear(j, 0, n);
    q(j, j) = 1;
  }
  for (int64_t j = rows.last; j > rows.first; --j) {
    const int64_t order = rows.last - j + 1;
    const double factor = load<double>(tau + j - 1);
    q(j, j) = 1;
    if (factor != 0) reflect_columns(order, order - 1, q.at(j, j), factor, {q.at(j, j + 1), q.ld});
    scale_run(order - 1, -factor, q.at(j + 1, j));
    q(j, j) = 1 - factor;
  }
}

} // namespace zelk

// The phases of the eigenproblem, in the order of their calls.
#pragma once

#include "frame/work.h"
#include "lapack/eigen/kernels.h"

namespace zelk {

// The rows and columns that balancing leaves coupled, the last one included. All others hold their eigenvalues on the
// diagonal already.
struct coupled_rows {
  int64_t first, last;
};

// Exchanges rows and columns until as many as possible stand for themselves, and scales the others by powers of two.
// `record` has n elements: the scale of a coupled row, and for the others the number, from 1, of the row that each was
// exchanged with.
coupled_rows balance(int64_t n, real_matrix a, double *record);

// A := Q'·A·Q with zeros below the first subdiagonal, where the reflectors' vectors stand without their 1. `work` has n
// elements.
void reduce_to_hessenberg(int64_t n, coupled_rows rows, real_matrix a, double *tau, double *work);
// Q from a copy of these vectors.
void form_hessenberg_q(int64_t n, coupled_rows rows, real_matrix q, const double *tau);

// The eigenvalues of H. With Z it becomes T = Z'·H·Z, where only complex pairs have an element below the diagonal, and
// the transformations are multiplied onto Z. Returns 0, or the number of the row, from 1, at which it gave up.
int64_t find_schur_form(int64_t n, coupled_rows rows, real_matrix h, double *wr, double *wi, const real_matrix *z);

// V := V·X, where X are the eigenvectors of T. `work` has 3n elements.
void schur_vectors(int64_t n, real_matrix t, real_matrix v, bool left, double *work);

// The matrix Q·H·Q' before it was scaled, kept only where scaling can have enlarged rounding errors.
class unscaled_matrix {
public:
  // Takes the balanced matrix. `largest` is the largest magnitude before.
  unscaled_matrix(int64_t n, coupled_rows rows, real_matrix a, const double *record, double largest);
  // Corrects those of the balanced matrix's vectors that don't fit this one.
  void correct(const double *wr, const double *wi, real_matrix v, bool left);

private:
  int64_t n;
  coupled_rows rows;
  const unaligned<double> *scales;
  double largest;
  bool is_reduced = false;
  work<double> numbers;
  work<zelk_complex_double> shifted; // by rows
  real_matrix h{}, q{};
  // The real and the imaginary parts of a vector in its scale, and what it leaves. Null: nothing was kept.
  real_matrix x{}, rest{};

  double scale_of(int64_t i) const { return i < rows.first || i > rows.last ? 1 : double(scales[i]); }
  zelk_complex_double *row(int64_t i) const { return shifted.get() + i * n; }
  void reduce();
  double residual(zelk_complex_double value, bool left);
  int64_t solve(zelk_complex_double value, bool left, bool grows);
  double improve(zelk_complex_double value, bool left, double before);
};

// Undoes the balancing and gives the vectors their length.
void finish_vectors(int64_t n, coupled_rows rows, const double *record, const double *wi, real_matrix v, bool left);

} // namespace zelk

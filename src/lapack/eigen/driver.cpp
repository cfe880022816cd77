// The small eigenproblem: its phases one after another, in the caller's memory.
#include <optional>

#include "core/zelk_core.h"
#include "frame/text.h"
#include "lapack/eigen/phases.h"
#include "zelk_avx2/lapack_eigen.h"

namespace zelk {

// Multiplies by to / from in steps that stay in the range.
static void rescale(int64_t rows, int64_t columns, real_matrix a, double from, double to) {
  // From 2^1000 to 2^-100 the quotient 2^-1100 isn't representable. The first step multiplies by
  // 2^-1022 and leaves from = 2^-22; the second multiplies by 2^-78.
  constexpr double small = 0x1p-1022, large = 0x1p1022;
  for (bool done = false; !done;) {
    const double smaller_from = from * small, smaller_to = to * small;
    double factor = to / from;
    done = true;
    if (smaller_from == from) {
      // 0 or infinite
    } else if (smaller_to == to) {
      factor = to;
    } else if (std::fabs(smaller_from) > std::fabs(to) && to != 0) {
      factor = small, from = smaller_from, done = false;
    } else if (std::fabs(smaller_to) > std::fabs(from)) {
      factor = large, to = smaller_to, done = false;
    }
    for (int64_t j = 0; j < columns; ++j) scale_run(rows, factor, a.at(0, j));
  }
}

// The largest magnitude. A NaN stays.
static double largest_of(int64_t n, real_matrix a) {
  double most = 0;
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < n; ++i) {
      const double size = std::fabs(a(i, j));
      // Once most is a NaN, no comparison with it holds, so later numbers can't replace it.
      if (most < size || std::isnan(size)) most = size;
    }
  }
  return most;
}

// Unless whole is set, what lies above the diagonal of the target stays as it was.
static void copy_lower(int64_t n, real_matrix from, real_matrix to, bool whole) {
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = whole ? 0 : j; i < n; ++i) to(i, j) = from(i, j);
  }
}

static int64_t find_eigenvalues(int64_t n, real_matrix a, double *wr, double *wi, const real_matrix *left,
                                const real_matrix *right, double *work) {
  constexpr double least = 0x1p-459, most = 0x1p459; // their squares are safe
  const double largest = largest_of(n, a);
  // 0 and a NaN pass through unchanged. As a NaN differs from itself, the next line has to test
  // for it separately.
  const double wanted = largest > 0 && largest < least ? least : largest > most ? most : largest;
  const bool scaled = wanted != largest && !std::isnan(largest);
  if (scaled) rescale(n, n, a, largest, wanted);

  // work holds n elements of record, n of tau, and the rest from 2n on. record must last until
  // finish_vectors has run.
  double *const record = work, *const tau = work + n, *const rest = work + 2 * n;
  const coupled_rows rows = balance(n, a, record);
  const real_matrix *const z = left ? left : right;
  std::optional<unscaled_matrix> unscaled;
  // This takes the balanced matrix before reduce_to_hessenberg overwrites it. It exists whenever
  // left or right does, so the uses below are valid.
  if (z) unscaled.emplace(n, rows, a, record, wanted);
  reduce_to_hessenberg(n, rows, a, tau, rest);
  if (z) {
    // The reflectors lie below the subdiagonal of a, and are copied out before find_schur_form
    // works there.
    copy_lower(n, a, *z, false);
    form_hessenberg_q(n, rows, *z, tau);
  }
  const int64_t failed = find_schur_form(n, rows, a, wr, wi, z);
  // Q was accumulated in left alone. Right gets its copy before schur_vectors turns left into
  // eigenvectors.
  if (left && right) copy_lower(n, *left, *right, true);
  if (failed == 0) {
    // tau has served its purpose once Q is formed, so its place and what follows, 3n elements,
    // become working space.
    if (right) schur_vectors(n, a, *right, false, tau);
    if (left) schur_vectors(n, a, *left, true, tau);
    if (right) unscaled->correct(wr, wi, *right, false);
    if (left) unscaled->correct(wr, wi, *left, true);
    if (left) finish_vectors(n, rows, record, wi, *left, true);
    if (right) finish_vectors(n, rows, record, wi, *right, false);
  }
  for (double *values : {wr, wi}) {
    if (!scaled) break;
    // With failed > 0, values before that index are unfinished, except those ahead of the coupled
    // block. For n = 10, rows.first = 2 and failed = 5, elements 5 to 9 and 0 to 1 are scaled
    // back.
    rescale(n - failed, 1, {values + failed, n}, wanted, largest);
    if (failed > 0) rescale(rows.first, 1, {values, n}, wanted, largest);
  }
  return failed;
}

} // namespace zelk

void zelk_lapack_ps_avx2_dgeev_small(const char *jobvl, const char *jobvr, const int64_t *n, double *a,
                                     const int64_t *lda, double *wr, double *wi, double *vl, const int64_t *ldvl,
                                     double *vr, const int64_t *ldvr, double *work, const int64_t *lwork,
                                     int64_t *info) {
  const bool left = zelk::is_letter(jobvl, 'V'), right = zelk::is_letter(jobvr, 'V');
  // Vectors need n more elements, since schur_vectors gets 3n behind record.
  const int64_t needed = (left || right ? 4 : 3) * *n;
  *info = 0;
  if (*lwork < needed) {
    zelk::store(work, double(needed));
    // An lwork of -1 asks for the size: it is answered in work[0], with info left at 0. Other
    // short values report argument 13, lwork itself.
    if (*lwork == -1) return;
    const int64_t position = 13;
    *info = -position;
    return zelk_serv_xerbla("DGEEV", &position, 5);
  }
  if (*n == 0) return;
  // A null pointer tells find_eigenvalues that a side isn't wanted.
  const zelk::real_matrix left_vectors{vl, *ldvl}, right_vectors{vr, *ldvr};
  *info = zelk::find_eigenvalues(*n, {a, *lda}, wr, wi, left ? &left_vectors : nullptr,
                                 right ? &right_vectors : nullptr, work);
}

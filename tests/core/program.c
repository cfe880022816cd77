/* A program in C, as others write it: every public header, and Poisson's equation by conjugate gradients on a handle,
 * with both index widths. */
#include <math.h>
#include <stdio.h>

#include "core/zelk_core_handles.h"

/* The number of unknowns. An enumerator is a constant expression in C, which a const int is not,
   so the arrays in SOLVE have fixed sizes and `x` may have an initializer. The zeros lie at the
   points 0 and n + 1, and the parabola is largest in the middle, where i = 49 gives 50 * 51 / 2 =
   1275. */
enum { n = 100 };

/* -u'' = 1 between two zeros, whose solution is a parabola. */
#define SOLVE(I, width)                                                                                                \
  static int solve_##width(void) {                                                                                     \
    const sparse_descr upper = {sparse_symmetric, sparse_upper, sparse_non_unit};                                      \
    I rows[n + 1], columns[2 * n];                                                                                     \
    double values[2 * n], x[n] = {0}, r[n], p[n], q[n], one = 1, zero = 0, rr = n, worst = 0;                          \
    for (int i = 0; i < n; ++i) {                                                                                      \
      rows[i] = 2 * i;                                                                                                 \
      columns[2 * i] = i, columns[2 * i + 1] = i + 1;                                                                  \
      values[2 * i] = 2, values[2 * i + 1] = -1;                                                                       \
      r[i] = p[i] = 1;                                                                                                 \
    }                                                                                                                  \
    rows[n] = 2 * n - 1;                                                                                               \
    sparse_handle_##width *a;                                                                                          \
    if (zelk_sparse_d_create_csr_##width##_avx2(&a, 0, n, n, rows, rows + 1, columns, values)) return 1;               \
    for (int step = 0; step < n && rr > 1e-18; ++step) {                                                               \
      double pq, old = rr;                                                                                             \
      if (zelk_core_sparse_dotmv_##width(sparse_as_is, &one, a, upper, p, &zero, q, &pq)) return 2;                    \
      rr = 0;                                                                                                          \
      for (int i = 0; i < n; ++i) x[i] += old / pq * p[i], r[i] -= old / pq * q[i], rr += r[i] * r[i];                 \
      for (int i = 0; i < n; ++i) p[i] = r[i] + rr / old * p[i];                                                       \
    }                                                                                                                  \
    for (int i = 0; i < n; ++i) worst = fmax(worst, fabs(x[i] - (i + 1) * (n - i) / 2.0));                             \
    printf(#width ": off by %g\n", worst);                                                                             \
    return zelk_sparse_destroy_##width##_avx2(a) || !(worst < 1e-8);                                                   \
  }
/* Each row stores 2 on the diagonal and -1 to its right, since the descriptor declares a symmetric
   matrix given by its upper half. The last row ends after its diagonal: `rows[n]` is 199, which
   leaves out the entry for column 100. `rows` and `rows + 1` serve as the starts and ends of rows.
   One call yields both q = A p and the product pq that the step length needs. `rr` starts at n
   because the first residual is all ones, and it must be complete before p is renewed, hence the
   two loops. A result other than 0 means failure, and `main` then skips the second width. */
SOLVE(int32_t, i4)
SOLVE(int64_t, i8)

int main(void) { return solve_i4() || solve_i8(); }

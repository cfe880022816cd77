// Updates of a symmetric or Hermitian matrix by two products, each the other's transpose.
#include "blas/level3/calls.h"
#include "core/zelk_core.h"
#include "frame/work.h"

namespace zelk {

// Up to this order one whole product costs less than two of which a triangle is used.
constexpr int64_t whole_order = 128, whole_ld = 192;

// One triangle of C := alpha * W + alpha' * W' + beta * C.
template <class T, class S, bool hermitian>
static void add_both_halves(int64_t n, bool upper, T alpha, const T *w, S beta, T *c, int64_t ldc) {
  // With beta zero, C is written without being read, so a NaN left in it does not reach the
  // result.
  const bool stores = is_zero(beta);
  for (int64_t j = 0; j < n; ++j) {
    const int64_t from = upper ? 0 : j, to = upper ? j + 1 : n;
    for (int64_t i = from; i < to; ++i) {
      // The mirrored element of W stands in for the second product, so W must be complete even
      // though one triangle of C is written.
      const T x = w[i + j * whole_ld], y = w[j + i * whole_ld];
      T *at = c + i + j * ldc, sum;
      // This is alpha * x plus the conjugate of alpha * y, multiplied out: alpha = 2i, x = 1 and y
      // = 3 give 2i - 6i = -4i.
      if constexpr (hermitian)
        sum = {alpha.re * (x.re + y.re) - alpha.im * (x.im + y.im),
               alpha.re * (x.im - y.im) + alpha.im * (x.re - y.re)};
      else
        sum = times(alpha, plus(x, y));
      if (!stores) {
        const T old = load<T>(at);
        if constexpr (hermitian)
          sum = plus(sum, T{beta * old.re, beta * old.im});
        else
          sum = plus(sum, times(beta, old));
      }
      // A Hermitian diagonal is real; an imaginary part stored in the old C would otherwise
      // survive through beta.
      if constexpr (hermitian) {
        if (i == j) sum.im = 0;
      }
      store(at, sum);
    }
  }
}

template <class T, class S, bool hermitian> static void rank_2k_update ZELK_SYR2K_ARGS(T, S) {
  const T alpha_value = load<T>(alpha);
  const S beta_value = load<S>(beta);
  // With beta other than 1, an empty or zero product still goes on, because C has to be scaled.
  if (*n < 1 || (equals(beta_value, 1) && (*k < 1 || is_zero(alpha_value)))) return;
  const bool plain = is_letter(trans, 'N'), upper = is_letter(uplo, 'U');
  const char transposed = hermitian ? 'C' : 'T', first = plain ? 'N' : transposed, second = plain ? transposed : 'N';

  if (*n <= whole_order && !is_zero(alpha_value)) {
    // When this memory is not to be had, control falls through to the two triangle updates below.
    if (const work<T> w = obtain<T>(whole_ld * whole_order, 1 << 22)) {
      const T one = number<T>(1), zero = {};
      gemm_problem_of<T>::entry(&first, &second, n, n, k, &one, a, lda, b, ldb, &zero, w.get(), &whole_ld);
      return add_both_halves<T, S, hermitian>(*n, upper, alpha_value, w.get(), beta_value, c, *ldc);
    }
  }

  T beta_element;
  if constexpr (hermitian)
    beta_element = number<T>(beta_value);
  else
    beta_element = beta_value;
  gemm_problem<T> problem = gemm_problem_for<T>(&first, &second, alpha_value, beta_element);
  problem.type = hermitian ? zelk_gemm_her2k : zelk_gemm_syr2k;
  problem.uplo = uplo;
  problem.uplo_code = !upper;
  triangle_operands x{gemm_operand(first, *n, *k, a, *lda), gemm_operand(second, *k, *n, b, *ldb),
                      gemm_operand('N', *n, *n, c, *ldc)};
  x.c.flags |= upper ? zelk_gemm_upper : zelk_gemm_lower;
  zelk_gemm_kernel_info info;
  // Nothing has been added yet, so the small path takes both products and beta together.
  if (!update_triangle<T>(problem, x, info)) return info.small_path(&problem, &x.a, &x.b, &x.c);

  // The copy keeps C and its triangle flag; A and B trade places while the operation letters stay.
  triangle_operands exchanged = x;
  exchanged.a = gemm_operand(first, *n, *k, b, *ldb);
  exchanged.b = gemm_operand(second, *k, *n, a, *lda);
  problem.alpha = hermitian ? conjugate(alpha_value) : alpha_value;
  // The first pass has already applied beta; applying it again would turn a beta of 2 into 4.
  problem.beta = number<T>(1);
  if (update_triangle<T>(problem, exchanged, info)) return;
  zelk_serv_check_ptr_and_warn(nullptr, hermitian ? "her2k" : "syr2k");
  // The first product is already in C, so the type asks for the second alone, with the alpha and
  // beta just set.
  problem.type = hermitian ? zelk_gemm_second_of_her2k : zelk_gemm_second_of_syr2k;
  info.small_path(&problem, &x.a, &x.b, &x.c);
}

} // namespace zelk

#define MEMBER(name, T, S, hermitian)                                                                                  \
  void zelk_blas_avx2_x##name##2k ZELK_SYR2K_ARGS(T, S) {                                                              \
    zelk::rank_2k_update<T, S, hermitian>(uplo, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc);                     \
  }
// Beta has the element type in the symmetric entries and is real in the Hermitian ones.
MEMBER(ssyr, float, float, false)
MEMBER(dsyr, double, double, false)
MEMBER(csyr, zelk_complex_float, zelk_complex_float, false)
MEMBER(zsyr, zelk_complex_double, zelk_complex_double, false)
MEMBER(cher, zelk_complex_float, float, true)
MEMBER(zher, zelk_complex_double, double, true)

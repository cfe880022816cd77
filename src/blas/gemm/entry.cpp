// The entries, and the road that each call takes.
#include <algorithm>

#include "blas/gemm/direct.h"
#include "blas/gemm/row.h"
#include "blas/gemm/six.h"
#include "blas/gemm/small/small.h"
#include "core/zelk_core.h"
#include "frame/text.h"

namespace zelk {

namespace {

// packed: the blocked driver, or the small path for a few rows or columns. unpacked: blocks as they lie. row: a complex
// one, with the bits of the blocked driver.
enum class road { packed, unpacked, tiny, six, row };

// What the choice of a road depends on, with the scalars already loaded. `a_plain` and `b_plain`
// are true for the letter N alone; T and C aren't told apart here.
template <class T> struct call {
  bool a_plain, b_plain;
  int64_t m, n, k;
  T alpha, beta;
};

} // namespace

// An unmasked floating-point exception must come from the data alone: the packed road computes nothing else.
static bool exceptions_unmasked() { return (~_mm_getcsr() & _MM_MASK_MASK) != 0; }

// Alpha 0 counts as packed because that road then scales C at once, without A or B. Otherwise the
// smaller side of C decides, whatever k is: 60 by 60 is packed if A is transposed, but not if A is
// plain.
static bool worth_packing(const call<float> &x) { return x.alpha == 0 || std::min(x.m, x.n) >= (x.a_plain ? 72 : 56); }
static bool worth_packing(const call<double> &x) {
  const int64_t m = x.m, n = x.n, k = x.k;
  if (m == k && (m == 12 || m == 9) && x.beta == 0) return false;
  if (x.alpha == 0) return true;
  if (k <= 128) {
    // Thin shapes are settled here and don't reach the last test. 200 by 8 gives 1600 < 2288 and
    // is packed, as m is over 100; 40 by 8 gives 320 < 528 and is not.
    if (m * n < 11 * (m + n)) return m > 100 && (n >= 4 || k >= 4);
    if (k <= 6 && m <= 40 && n <= 40 && (x.a_plain || !x.b_plain)) return false;
  }
  return std::min(m, n) >= (x.a_plain ? 72 : 56);
}

template <class T> static road choose(const call<T> &x) {
  if constexpr (is_complex<T>) {
    const bool plain = x.a_plain && x.b_plain, row = x.m == 1 && x.n >= gemm_tile<T>::cols;
    if (row && plain && x.k > 0 && !equals(x.alpha, 0)) return road::row;
    // `gemm_tiny` takes no beta, so only beta 1 may go there. 3 by 10 with k = 1 qualifies, 2 by
    // 10 doesn't.
    const bool tiny = std::min(x.m, x.n) >= 3 && std::max({x.m, x.n, x.k}) <= 10 && x.k >= 1 && equals(x.beta, 1);
    return tiny ? road::tiny : road::packed;
  } else {
    if (std::is_same_v<T, double> && exceptions_unmasked()) return road::packed;
    if (worth_packing(x)) return road::packed;
    // `gemm_six` is told n only, so m and k must both be 6 here. Six rows are too few for either
    // size test, so any n gets this far unless alpha is 0.
    return x.m == 6 && x.k == 6 && x.a_plain && x.b_plain ? road::six : road::unpacked;
  }
}

template <class T> static void gemm ZELK_GEMM_ARGS(T) {
  // Only an empty C ends the call here. k < 1 must go on, since beta may still have to be applied.
  if (*m < 1 || *n < 1) return;
  const bool reproducible = zelk_serv_cbwr_get(-1) & 0x10000;
  const auto plain = [](char letter) { return is_letter(letter, 'N'); };
  const call<T> x{plain(*transa), plain(*transb), *m, *n, *k, load<T>(alpha), load<T>(beta)};
  // Nothing is added and nothing scaled: C stays to the last bit, infinities and all.
  if (equals(x.beta, 1) && (x.k < 1 || equals(x.alpha, 0))) return;
  // With the bit set, size and shape have no say: neither the other roads nor, further down, the
  // small path for thin products is taken.
  const road way = reproducible ? road::packed : choose(x);
  if constexpr (!is_complex<T>) {
    if (way == road::six) return gemm_six(x.n, x.alpha, a, *lda, b, *ldb, x.beta, c, *ldc);
    if (way == road::unpacked)
      return gemm_direct<T>({x.m, x.n, x.k, x.alpha, x.beta, a, *lda, !x.a_plain, b, *ldb, !x.b_plain, c, *ldc});
  } else if (way == road::tiny) {
    return gemm_tiny(gemm_operation_of<T>(*transa), gemm_operation_of<T>(*transb), x.m, x.n, x.k, x.alpha, a, *lda, b,
                     *ldb, c, *ldc);
  } else if (way == road::row) {
    return gemm_row(x.n, x.k, x.alpha, a, *lda, b, *ldb, x.beta, c, *ldc);
  }

  gemm_problem<T> problem = gemm_problem_for<T>(transa, transb, x.alpha, x.beta);
  zelk_gemm_matrix a_matrix = gemm_operand(*transa, *m, *k, a, *lda), b_matrix = gemm_operand(*transb, *k, *n, b, *ldb);
  zelk_gemm_matrix c_matrix = gemm_operand('N', *m, *n, c, *ldc);
  c_matrix.flags = 0;
  zelk_gemm_kernel_info info;
  // The block record has to be filled before the table is, which completes this same record in
  // place.
  gemm_init_blk_info<T>(&info.blk);
  gemm_initialize_kernel_info<T>(&problem, &a_matrix, &b_matrix, &info.blk, &info);

  // With A transposed and B plain the rows of C decide, otherwise its columns. `small_n` is the
  // width of a register block, so the second case means a C without one full block of columns.
  const bool thin = !x.a_plain && x.b_plain ? x.m < info.small_m : x.n < info.small_n;
  if (equals(problem.alpha, 0)) {
    info.beta_scaler(&c_matrix, &problem.beta);
  } else if (!reproducible && thin) {
    info.small_path(&problem, &a_matrix, &b_matrix, &c_matrix);
  } else {
    // No buffers are passed, so `gemm_driver` allocates its own panels, and turns to the small
    // path itself if it gets none.
    info.driver(&problem, &a_matrix, &b_matrix, &c_matrix, nullptr, &info);
  }
}

} // namespace zelk

#define GEMM(letter, T)                                                                                                \
  void zelk_blas_avx2_x##letter##gemm ZELK_GEMM_ARGS(T) {                                                              \
    zelk::gemm<T>(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);                                       \
  }
GEMM(s, float)
GEMM(d, double)
GEMM(c, zelk_complex_float)
GEMM(z, zelk_complex_double)

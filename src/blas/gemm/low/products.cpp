// Matrix products in low precision: the operands are widened as they are stored, and single precision does the rest.
#include <algorithm>

#include "blas/gemm/framework.h"
#include "blas/gemm/low/convert.h"
#include "frame/work.h"

namespace zelk {

// The formats are real, so a conjugated transpose is just a transpose.
static bool transposes(const char *letter) { return is_letter(letter, 'T') || is_letter(letter, 'C'); }

namespace {

// A view of op(X) in the caller's memory, without a copy. The constructor takes m and n as op(X)
// has them and swaps them if the operand is transposed: a 3 by 5 op(X) then lies in memory as 5
// rows and 3 columns. Loops over the memory use rows and cols, while address, at and block count
// in op(X).
template <class Format> struct low_matrix {
  using code = typename Format::code;
  bool turned;
  int64_t rows, cols; // as stored
  const code *p;
  int64_t ld;

  low_matrix(const char *letter, int64_t m, int64_t n, const code *p, int64_t ld)
      : turned(transposes(letter)), rows(turned ? n : m), cols(turned ? m : n), p(p), ld(ld) {}
  // Element (i, j) of op(X), and the block of m by n that begins there.
  const code *address(int64_t i, int64_t j) const { return p + (turned ? j + i * ld : i + j * ld); }
  float at(int64_t i, int64_t j) const { return as_float<Format>(address(i, j)); }
  low_matrix block(int64_t i, int64_t j, int64_t m, int64_t n) const {
    // The sizes are those of op(X) again, because the constructor swaps them itself when the
    // letter is T.
    return {turned ? "T" : "N", m, n, address(i, j), ld};
  }
};

// A copy in single precision.
struct wide_matrix {
  work<float> p;
  int64_t ld = 1;

  // Memory for matrices up to the size of x. False when there is none.
  template <class Format> bool hold(const low_matrix<Format> &x, const char *name) {
    // The spare row is for widen, which adds one to the leading dimension when the row count is a
    // multiple of 1024. A size that overflows obtains nothing, so a new copy stays empty and
    // counts as one without memory.
    int64_t size;
    if (!__builtin_mul_overflow(up_to(4, x.rows + 1), x.cols + 1, &size)) p = obtain<float>(size, 4096);
    return !zelk_serv_check_ptr_and_warn(p.get(), name);
  }
  template <class Format> void widen(const low_matrix<Format> &x) {
    // Zero rows are a multiple of 1024 too, so the leading dimension stays positive for an empty
    // block, as sgemm demands.
    ld = up_to(4, x.rows + (x.rows % 1024 == 0)); // or all columns would meet in a few places of the caches
    for (int64_t j = 0; j < x.cols; ++j) {
      const typename Format::code *from = x.p + j * x.ld;
      float *to = p.get() + j * ld;
      int64_t left = x.rows;
      for (; left >= 32; left -= 32, from += 32, to += 32) {
        __builtin_prefetch(from + 4 * x.ld); // the processor doesn't foresee the next columns of a block
#pragma GCC unroll 4
        for (int i = 0; i < 32; i += 8) store(to + i, load_widened<Format>(from + i));
      }
      in_eights(
          left, [=](int64_t i, int64_t count) __attribute__((always_inline)) {
            const eight_floats values = load_widened<Format>(from + i, count);
            count == 8 ? store(to + i, values) : store_part(to + i, values, count);
          });
    }
  }
};

} // namespace

// Goes through the depth in pieces, so that the copies stay small. Single precision begins a block of its own where
// they begin: no bit depends on them. False when there is no memory.
template <class Format> static bool multiply_wide(const char *name, const low_matrix<Format> &a,
                                                  const low_matrix<Format> &b, int64_t m, int64_t n, int64_t k,
                                                  float alpha, float beta, float *c, int64_t ldc) {
  constexpr int64_t piece = 768;
  // A rest of up to 1535 is taken whole, so splitting never leaves a last piece shallower than
  // 768. With k = 2000, the first piece has depth 768 and the second one the remaining 1232.
  const int64_t most = m * n < 32 ? k : std::min(k, 2 * piece - 1); // a few dot products are summed in one go
  wide_matrix wide_a, wide_b;
  // Both copies get room for the deepest piece before C is touched. After false, C still has its
  // old values and the caller can take another way.
  if (k > 0 && !(wide_a.hold(a.block(0, 0, m, most), name) && wide_b.hold(b.block(0, 0, most, n), name))) return false;
  int64_t p = 0, depth;
  // The body also runs for k = 0, with a depth of 0 and nothing to copy, so that beta still
  // reaches C.
  do {
    depth = k - p <= most ? k - p : piece;
    wide_a.widen(a.block(0, p, m, depth));
    wide_b.widen(b.block(p, 0, depth, n));
    // The copies lie as the operands did, so the transposition is left to this call.
    zelk_blas_avx2_xsgemm(a.turned ? "T" : "N", b.turned ? "T" : "N", &m, &n, &depth, &alpha, wide_a.p.get(),
                          &wide_a.ld, wide_b.p.get(), &wide_b.ld, &beta, c, &ldc);
    // The first piece has scaled C. Later pieces must add to that, or beta would be applied
    // repeatedly.
    beta = 1;
    p += depth;
  } while (p < k);
  return true;
}

// ---- results in single precision ----

// Without memory: every product joins C by itself.
template <class Format> static void multiply_in_place(int64_t m, int64_t n, int64_t k, float alpha,
                                                      const low_matrix<Format> &a, const low_matrix<Format> &b,
                                                      float beta, float *c, int64_t ldc) {
  // Without products neither A nor B is read, so a NaN in them can't get into C.
  const bool has_products = k > 0 && alpha != 0;
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < m; ++i) {
      // For beta = 0 the old element isn't read: a NaN in it would survive a product with zero.
      float sum = beta == 0 ? 0 : load<float>(c + i + j * ldc);
      if (beta != 0 && beta != 1) sum *= beta;
      // Alpha times the element of A is rounded by itself, then the fma rounds once for the second
      // product and the sum.
      for (int64_t l = 0; has_products && l < k; ++l) sum = fma(alpha * a.at(i, l), b.at(l, j), sum);
      store(c + i + j * ldc, sum);
    }
  }
}

template <class Format>
static void multiply(const char *name, const char *transa, const char *transb, const int64_t *m, const int64_t *n,
                     const int64_t *k, const float *alpha, const typename Format::code *a, int64_t lda,
                     const typename Format::code *b, int64_t ldb, const float *beta, float *c, const int64_t *ldc) {
  if (*m < 1 || *n < 1) return;
  const low_matrix<Format> from_a(transa, *m, *k, a, lda), from_b(transb, *k, *n, b, ldb);
  // The second way may apply beta from scratch, because a failed multiply_wide hasn't written to
  // C.
  if (!multiply_wide(name, from_a, from_b, *m, *n, *k, load<float>(alpha), load<float>(beta), c, *ldc))
    multiply_in_place(*m, *n, *k, load<float>(alpha), from_a, from_b, load<float>(beta), c, *ldc);
}

// ---- results in half precision ----

static void multiply_halves_in_place(int64_t m, int64_t n, int64_t k, float alpha, const low_matrix<half_format> &a,
                                     const low_matrix<half_format> &b, float beta, zelk_half *c, int64_t ldc) {
  for (int64_t j = 0; j < n; ++j) {
    for (int64_t i = 0; i < m; ++i) {
      zelk_half *const to = c + i + j * ldc;
      // Beta * C is rounded to a half here, and the product joins it with a second rounding below.
      // For beta = 1 the element keeps its bits.
      if (beta != 1) store_half(to, beta == 0 ? 0 : beta * as_float<half_format>(to));
      if (k < 1 || alpha == 0) continue;
      float sum = 0;
      // The sum stays in single precision and without alpha, which enters in the final fma.
      for (int64_t l = 0; l < k; ++l) sum = fma(a.at(i, l), b.at(l, j), sum);
      store_half(to, fma(alpha, sum, as_float<half_format>(to)));
    }
  }
}

static void multiply_halves ZELK_GEMM_ARGS(zelk_half) {
  const char *const name = "HGEMM";
  if (*m < 1 || *n < 1) return;
  const float from_product = as_float<half_format>(alpha), from_c = as_float<half_format>(beta);
  const low_matrix<half_format> from_a(transa, *m, *k, a, *lda), from_b(transb, *k, *n, b, *ldb),
      old("N", *m, *n, c, *ldc);
  // C gets a copy in single precision as well, so that beta and all pieces of the depth work on it
  // there, and each element is rounded to a half only once, at the end.
  wide_matrix wide_c;
  if (wide_c.hold(old, name)) wide_c.widen(old);
  // Up to here only the copy of C has changed. If memory was short for any of the three copies,
  // the loop in place therefore still finds the old halves.
  if (!wide_c.p || !multiply_wide(name, from_a, from_b, *m, *n, *k, from_product, from_c, wide_c.p.get(), wide_c.ld))
    return multiply_halves_in_place(*m, *n, *k, from_product, from_a, from_b, from_c, c, *ldc);
  for (int64_t j = 0; j < *n; ++j) {
    in_eights(
        *m, [&](int64_t i, int64_t count) __attribute__((always_inline)) {
          const float *const from = wide_c.p.get() + i + j * wide_c.ld;
          // The last few rows are written by count alone, so what lies between row m and the
          // leading dimension of C stays as it is.
          store_halves(c + i + j * *ldc, count == 8 ? load<eight_floats>(from) : load_part<eight_floats>(from, count),
                       count);
        });
  }
}

// A plain copy, multiplied where it lies.
static void keep_halves(ZELK_GEMM_PACK_PARAMETERS(zelk_half)) {
  // This packing gets no alpha. The factor is applied afterwards, to the elements at their new
  // places.
  zelk_blas_avx2_xgemm_f16f16f32_pack(identifier, trans, m, n, k, nullptr, src, ld, dest, ld_dest);
  const bool is_a = is_letter(identifier, 'A');
  const float factor = as_float<half_format>(alpha);
  if (factor == 1) return;
  // The copy is walked as m by k for A and as k by n for B, whatever trans says. Each element is
  // widened, multiplied and rounded back once.
  for (int64_t j = 0; j < (is_a ? *k : *n); ++j) {
    in_eights(
        is_a ? *m : *k, [&](int64_t i, int64_t count) __attribute__((always_inline)) {
          zelk_half *const at = dest + i + j * *ld_dest;
          store_halves(at, factor * load_widened<half_format>(at, count), count);
        });
  }
}

} // namespace zelk

void zelk_blas_avx2_xhgemm ZELK_GEMM_ARGS(zelk_half) {
  zelk::multiply_halves(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}
void zelk_blas_avx2_xhgemm_pack(ZELK_GEMM_PACK_PARAMETERS(zelk_half)) {
  zelk::keep_halves(identifier, trans, m, n, k, alpha, src, ld, dest, ld_dest);
}

// One entry point for each format. The string is the name that goes along with the check for
// memory, and the leading dimensions of A and B are passed on as values.
#define GEMM(name, NAME, format)                                                                                       \
  void zelk_blas_avx2_xgemm_##name ZELK_GEMM_LOW_ARGS(zelk::format::code) {                                            \
    (void)unused3, (void)unused10, (void)unused13;                                                                     \
    zelk::multiply<zelk::format>("GEMM_" NAME, transa, transb, m, n, k, alpha, a, *lda, b, *ldb, beta, c, ldc);        \
  }
GEMM(f16f16f32, "F16F16F32", half_format)
GEMM(bf16bf16f32, "BF16BF16F32", bfloat16_format)
GEMM(e4m3e4m3f32, "E4M3E4M3F32", e4m3_format)
GEMM(e5m2e5m2f32, "E5M2E5M2F32", e5m2_format)

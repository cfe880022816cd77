// Generated kernels. Each is a page with its record and a few instructions, which give the record to the product that
// the kernel library brings and jump there. Once filled, the page can be read and executed, but not written.
#include <sys/mman.h>
#include <unistd.h>

#include <cstring>
#include <utility>

#include "core/zelk_core_jit.h"

template <class T> struct generated {
  ZELK_JIT_GEMM_GENERATOR(T) record;
  unsigned char code[22];
};

static size_t page_size() {
  static const size_t size = sysconf(_SC_PAGESIZE);
  return size;
}

static void destroy(zelk_jit_gemm_generator *generator, int) { munmap(generator, page_size()); }
static constexpr void (*functions[])(zelk_jit_gemm_generator *, int) = {destroy};

static bool is_operation(char letter) { return std::strchr("NTCntc", letter) && letter; }

template <class T> static int generate(int32_t kind, zelk_jit_gemm_generator **generator, char layout, char transa,
                                       char transb, int64_t m, int64_t n, int64_t k, const T *alpha, int64_t lda,
                                       int64_t ldb, const T *beta, int64_t ldc, zelk_jit_gemm_kernel *fallback) {
  static_assert(sizeof(generated<T>) <= 4096);
  *generator = nullptr;
  if (!is_operation(transa) || !is_operation(transb)) return 2;
  void *page = mmap(nullptr, page_size(), PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (page == MAP_FAILED) return 2;

  if ((layout & ~0x20) == 'R') { // what lies by rows is the transposed product by columns
    std::swap(m, n);
    std::swap(transa, transb);
    std::swap(lda, ldb);
  }
  auto &x = *static_cast<generated<T> *>(page);
  *generator = &x.record.shape;
  x.record = {{functions, kind, nullptr, m, n, k, lda, ldb, ldc}, *alpha, *beta, transa, transb, layout};
  x.record.shape.kernel = reinterpret_cast<zelk_jit_gemm_kernel *>(x.code);
  unsigned char code[] = {0x48, 0xBF, 0, 0, 0, 0, 0, 0, 0, 0, // mov rdi, record
                          0x48, 0xB8, 0, 0, 0, 0, 0, 0, 0, 0, // mov rax, fallback
                          0xFF, 0xE0};                        // jmp rax
  static_assert(sizeof code == sizeof x.code);
  std::memcpy(code + 2, &page, 8);
  std::memcpy(code + 12, &fallback, 8);
  std::memcpy(x.code, code, sizeof code);
  if (mprotect(page, page_size(), PROT_READ | PROT_EXEC) == 0) return 0;
  x.record.shape.kernel = fallback; // the system allows no code of our own
  return 1;
}

#define GENERATE(letter, T, kind)                                                                                      \
  int zelk_blas_jit_##letter##gemm_generate_internal ZELK_JIT_GENERATE_ARGS(T) {                                       \
    (void)always_1;                                                                                                    \
    return generate<T>(kind, generator, layout, transa, transb, m, n, k, alpha, lda, ldb, beta, ldc, fallback);        \
  }
GENERATE(s, float, 201)
GENERATE(d, double, 202)
GENERATE(c, zelk_complex_float, 203)
GENERATE(z, zelk_complex_double, 204)

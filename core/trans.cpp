// Matrix copies: batches, and square transpositions on several threads.
#include <algorithm>
#include <thread>
#include <utility>

#include "core/threads.h"
#include "core/zelk_core.h"

// Below this size a thread costs more than it saves.
static constexpr size_t bytes_per_thread = 1 << 20;

template <class T> static int transpose_square ZELK_SQUARE_ARGS(T) {
  const size_t processors = std::max(1u, std::thread::hardware_concurrency());
  const int threads = static_cast<int>(std::min(processors, n * n * sizeof(T) / bytes_per_thread));
  if (threads < 2) return 0;
  on_threads(threads, [=](int thread) { worker(n, a, lda, thread, threads); });
  const size_t block = 64 / sizeof(T);
  for (size_t line = 0; line < n; ++line) {
    for (size_t position = std::max(line + 1, n / block * block); position < n; ++position)
      std::swap(a[line * lda + position], a[position * lda + line]);
  }
  return 1;
}

#define TRANS(t, T)                                                                                                    \
  int zelk_trans_zelk_##t##imatcopy_square_t_par ZELK_SQUARE_ARGS(T) { return transpose_square(n, a, lda, worker); }   \
                                                                                                                       \
  void zelk_trans_zelk_##t##imatcopy_batch_strided_par ZELK_IMATCOPY_BATCH_STRIDED_ARGS(T) {                           \
    for (size_t i = 0; i < batch_size; ++i)                                                                            \
      zelk_trans_avx2_zelk_##t##imatcopy(ordering, trans, rows, cols, alpha, ab + i * stride, lda, ldb);               \
  }                                                                                                                    \
  void zelk_trans_zelk_##t##omatcopy_batch_strided_par ZELK_OMATCOPY_BATCH_STRIDED_ARGS(T) {                           \
    for (size_t i = 0; i < batch_size; ++i)                                                                            \
      zelk_trans_avx2_zelk_##t##omatcopy(ordering, trans, rows, cols, alpha, a + i * stridea, lda, b + i * strideb,    \
                                         ldb);                                                                         \
  }                                                                                                                    \
  void zelk_trans_zelk_##t##omatadd_batch_strided_par ZELK_OMATADD_BATCH_STRIDED_ARGS(T) {                             \
    for (size_t i = 0; i < batch_size; ++i)                                                                            \
      zelk_trans_avx2_zelk_##t##omatadd(ordering, transa, transb, rows, cols, alpha, a + i * stridea, lda, beta,       \
                                        b + i * strideb, ldb, c + i * stridec, ldc);                                   \
  }                                                                                                                    \
  void zelk_trans_zelk_##t##imatcopy_batch_par ZELK_IMATCOPY_BATCH_ARGS(T) {                                           \
    for (size_t g = 0, i = 0; g < group_count; ++g) {                                                                  \
      for (size_t end = i + group_size[g]; i < end; ++i)                                                               \
        zelk_trans_avx2_zelk_##t##imatcopy(ordering, trans[g], rows[g], cols[g], alpha[g], ab[i], lda[g], ldb[g]);     \
    }                                                                                                                  \
  }                                                                                                                    \
  void zelk_trans_zelk_##t##omatcopy_batch_par ZELK_OMATCOPY_BATCH_ARGS(T) {                                           \
    for (size_t g = 0, i = 0; g < group_count; ++g) {                                                                  \
      for (size_t end = i + group_size[g]; i < end; ++i)                                                               \
        zelk_trans_avx2_zelk_##t##omatcopy(ordering, trans[g], rows[g], cols[g], alpha[g], a[i], lda[g], b[i],         \
                                           ldb[g]);                                                                    \
    }                                                                                                                  \
  }
TRANS(s, float)
TRANS(d, double)
TRANS(c, zelk_complex_float)
TRANS(z, zelk_complex_double)

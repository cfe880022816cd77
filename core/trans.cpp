// Matrix copies on several threads: the lines of a matrix or the matrices of a batch are shared out to the kernels'
// single-thread forms.
#include <algorithm>
#include <type_traits>
#include <utility>

#include "core/team.h"
#include "core/zelk_core_trans.h"

// Spreads matrix copies, sums and transpositions over the team's threads and leaves the arithmetic
// to the kernels. The functions that TRANS defines pass their work to share_lines or
// share_matrices. Both rest on share, which picks the number of threads from the size of the work
// and runs the ranges through on_parts. Square transposition in place goes its own way, with a
// worker from the caller and a last step on the calling thread. Inside a body of the team the
// limit is 1, so nested calls stay on their own thread.
static size_t processors() { return zelk_core_team_limit(); }

// Below this size a thread costs more than it saves.
static constexpr size_t bytes_per_thread = 4 << 20;

// Cuts 0 to count - 1 into a range for each thread: work(first, size). Ranges begin at multiples of `unit`, and none is
// smaller than `least`.
template <class Work> static void share(size_t count, size_t unit, size_t least, const Work &work) {
  // `least` is rounded up to whole units, and `most` is how many such shares fit. For a count of
  // 100, units of 16 and a least of 20 there are 6 units, 2 to a share, so at most 3 threads.
  const size_t units = count / unit, most = units / std::max<size_t>(1, (least + unit - 1) / unit);
  const size_t threads = most < 2 ? 1 : std::min(most, processors());
  if (threads < 2) {
    // This is also the way for a count of 0: work is still called, with an empty range.
    work(0, count);
    return;
  }
  on_parts(static_cast<int>(threads), [&](size_t part) {
    // Multiplying before dividing spreads the units evenly, and neighbouring parts compute the
    // same border. In the example above the parts begin at 0, 32 and 64. The last one runs to
    // `count` and so takes the 4 that fill no unit.
    const size_t first = units * part / threads * unit;
    work(first, (part + 1 < threads ? units * (part + 1) / threads * unit : count) - first);
  });
}

// So many things of `size` bytes are more than `bytes`.
static size_t more_than(size_t bytes, size_t size) { return bytes / std::max<size_t>(1, size) + 1; }

// Shares out matrices of one size. When they are few, each has all threads for itself.
template <class Work> static void share_matrices(size_t count, size_t size, const Work &work) {
  // The fewest matrices that together exceed a thread's 4 MiB: 5 of 1 MiB each.
  const size_t least = more_than(bytes_per_thread, size);
  const bool few = count > least && count < processors();
  // With the whole count as the least share, only one range comes out. The loop then runs on the
  // calling thread, outside any body of the team, so this function leaves the team free for the
  // kernels.
  share(count, 1, few ? count : least, [&](size_t first, size_t matrices) {
    for (size_t i = first; i < first + matrices; ++i) work(i);
  });
}

// Any other letter means by rows.
static bool by_columns(char ordering) { return ordering == 'C' || ordering == 'c'; }
static std::pair<size_t, size_t> lines_and_length(char ordering, size_t rows, size_t cols) {
  return by_columns(ordering) ? std::pair(cols, rows) : std::pair(rows, cols);
}
// Other letters, also one that would only conjugate, leave the lines in their direction.
static bool transposes(char trans) { return trans == 'T' || trans == 't' || trans == 'C' || trans == 'c'; }

// Shares out the lines of a matrix, at least `least` to a thread: work(first line, rows, cols).
template <class Work> static void share_lines(char ordering, size_t rows, size_t cols, size_t least, const Work &work) {
  share(lines_and_length(ordering, rows, cols).first, 16, least, [&](size_t first, size_t lines) {
    // Only the dimension that counts lines is cut; the other stays whole.
    by_columns(ordering) ? work(first, rows, lines) : work(first, lines, cols);
  });
}

// The roundings of a complex sum depend on whether it has 800 lines, or more than 1,600,000 bytes, and on where pairs
// of elements begin: there a thread's part must be like the whole.
template <class T> static size_t least_lines(size_t lines, size_t length, bool both_transposed, const T *c) {
  // A matrix is only divided into parts above 4 MiB, so the parts and the whole are all beyond the
  // 1,600,000 bytes.
  static_assert(bytes_per_thread > 1600000);
  const size_t least = more_than(bytes_per_thread, length * sizeof(T));
  if (std::is_floating_point_v<T>) return least;
  // As the least share, all lines mean a single thread.
  if (reinterpret_cast<uintptr_t>(c) % 16 != 0) return lines;
  // Parts must have 800 lines if the whole does: 1000 lines stay together, 1600 may become two
  // parts of 800. Below 800 lines the parts are below as well, and size alone decides.
  return both_transposed && lines >= 800 ? std::max<size_t>(800, least) : least;
}

template <class T> static int transpose_square ZELK_SQUARE_ARGS(T) {
  // Rounded down, so two threads need 8 MiB, which is n = 1024 for doubles.
  const int threads = static_cast<int>(std::min(processors(), n * n * sizeof(T) / bytes_per_thread));
  // The result 0 says that the matrix is untouched and still to be transposed, 1 that it is done.
  if (threads < 2) return 0;
  on_parts(threads, [=](int part) { worker(n, a, lda, part, threads); });
  // Elements in 64 bytes: 16 floats or 8 doubles.
  const size_t block = 64 / sizeof(T);
  for (size_t line = 0; line < n; ++line) {
    // Swaps the pairs whose larger index lies behind the last whole block. For n = 1027 doubles
    // these are the indices 1024 to 1026; for a multiple of the block there are none. Starting at
    // line + 1 at the earliest visits each pair once, as a second swap would undo the first.
    for (size_t position = std::max(line + 1, n / block * block); position < n; ++position)
      std::swap(a[line * lda + position], a[position * lda + line]);
  }
  return 1;
}

// A range's pointers move to its first line. In omatcopy2 the lines are those of a, so b moves by
// strideb if transposed and by ldb if not. In omatadd they are those of c, so a transposed a or b
// moves by one element for each line. The lambdas' rows and cols are the range's and hide the
// whole matrix's. In grouped batches the pointer arrays advance by each group's size, so i counts
// from the group's start: after a group of 3 the next begins at ab + 3. g++ must stay in the last
// of these steps.
#define TRANS(t, T)                                                                                                    \
  int zelk_trans_zelk_##t##imatcopy_square_t_par ZELK_SQUARE_ARGS(T) { return transpose_square(n, a, lda, worker); }   \
                                                                                                                       \
  void zelk_trans_zelk_##t##omatcopy2_par ZELK_OMATCOPY2_ARGS(T) {                                                     \
    const size_t length = lines_and_length(ordering, rows, cols).second, distance = transposes(trans) ? strideb : ldb; \
    const size_t least = more_than(bytes_per_thread, length * sizeof(T));                                              \
    share_lines(ordering, rows, cols, least, [=](size_t first, size_t rows, size_t cols) {                             \
      zelk_trans_avx2_zelk_##t##omatcopy2_seq(ordering, trans, rows, cols, alpha, a + first * lda, lda, stridea,       \
                                              b + first * distance, ldb, strideb);                                     \
    });                                                                                                                \
  }                                                                                                                    \
  void zelk_trans_zelk_##t##omatadd_par ZELK_OMATADD_ARGS(T) {                                                         \
    const bool turnsa = transposes(transa), turnsb = transposes(transb);                                               \
    const auto [lines, length] = lines_and_length(ordering, rows, cols);                                               \
    const size_t least = least_lines(lines, length, turnsa && turnsb, c);                                              \
    share_lines(ordering, rows, cols, least, [=](size_t first, size_t rows, size_t cols) {                             \
      zelk_trans_avx2_zelk_##t##omatadd_seq(ordering, transa, transb, rows, cols, alpha,                               \
                                            a + first * (turnsa ? 1 : lda), lda, beta, b + first * (turnsb ? 1 : ldb), \
                                            ldb, c + first * ldc, ldc);                                                \
    });                                                                                                                \
  }                                                                                                                    \
                                                                                                                       \
  void zelk_trans_zelk_##t##imatcopy_batch_strided_par ZELK_IMATCOPY_BATCH_STRIDED_ARGS(T) {                           \
    share_matrices(batch_size, sizeof(T) * rows * cols, [=](size_t i) {                                                \
      zelk_trans_avx2_zelk_##t##imatcopy(ordering, trans, rows, cols, alpha, ab + i * stride, lda, ldb);               \
    });                                                                                                                \
  }                                                                                                                    \
  void zelk_trans_zelk_##t##omatcopy_batch_strided_par ZELK_OMATCOPY_BATCH_STRIDED_ARGS(T) {                           \
    share_matrices(batch_size, sizeof(T) * rows * cols, [=](size_t i) {                                                \
      zelk_trans_avx2_zelk_##t##omatcopy(ordering, trans, rows, cols, alpha, a + i * stridea, lda, b + i * strideb,    \
                                         ldb);                                                                         \
    });                                                                                                                \
  }                                                                                                                    \
  void zelk_trans_zelk_##t##omatadd_batch_strided_par ZELK_OMATADD_BATCH_STRIDED_ARGS(T) {                             \
    share_matrices(batch_size, sizeof(T) * rows * cols, [=](size_t i) {                                                \
      zelk_trans_avx2_zelk_##t##omatadd(ordering, transa, transb, rows, cols, alpha, a + i * stridea, lda, beta,       \
                                        b + i * strideb, ldb, c + i * stridec, ldc);                                   \
    });                                                                                                                \
  }                                                                                                                    \
  void zelk_trans_zelk_##t##imatcopy_batch_par ZELK_IMATCOPY_BATCH_ARGS(T) {                                           \
    for (size_t g = 0; g < group_count; ab += group_size[g++]) {                                                       \
      share_matrices(group_size[g], sizeof(T) * rows[g] * cols[g], [=](size_t i) {                                     \
        zelk_trans_avx2_zelk_##t##imatcopy(ordering, trans[g], rows[g], cols[g], alpha[g], ab[i], lda[g], ldb[g]);     \
      });                                                                                                              \
    }                                                                                                                  \
  }                                                                                                                    \
  void zelk_trans_zelk_##t##omatcopy_batch_par ZELK_OMATCOPY_BATCH_ARGS(T) {                                           \
    for (size_t g = 0; g < group_count; a += group_size[g], b += group_size[g++]) {                                    \
      share_matrices(group_size[g], sizeof(T) * rows[g] * cols[g], [=](size_t i) {                                     \
        zelk_trans_avx2_zelk_##t##omatcopy(ordering, trans[g], rows[g], cols[g], alpha[g], a[i], lda[g], b[i],         \
                                           ldb[g]);                                                                    \
      });                                                                                                              \
    }                                                                                                                  \
  }
// The letter names the function and the kernel it calls, and the type sets the element size by
// which work is measured.
TRANS(s, float)
TRANS(d, double)
TRANS(c, zelk_complex_float)
TRANS(z, zelk_complex_double)

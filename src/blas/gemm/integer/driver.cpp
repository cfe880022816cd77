// The entries of integer products and their blocked drivers.
#include "blas/gemm/blocks.h"
#include "blas/gemm/integer/integer.h"
#include "blas/gemm/integer/kernel.h"
#include "frame/work.h"

namespace zelk {

// ---- records ----

static const void *offset_fixed(int64_t, int64_t, const zelk_gemm_integer_matrix *x) { return x->offset; }
// The step is the element size of the matrix itself. That fits C, whose offsets are 32-bit numbers
// like its elements. `i` counts from the row that x->offset belongs to, not from the top of C.
static const void *offset_of_row(int64_t i, int64_t, const zelk_gemm_integer_matrix *x) {
  return static_cast<const char *>(x->offset) + i * x->matrix.elem_size;
}
static const void *offset_of_column(int64_t, int64_t j, const zelk_gemm_integer_matrix *x) {
  return static_cast<const char *>(x->offset) + j * x->matrix.elem_size;
}

// Every letter but N transposes, as far as the packs are concerned, too.
template <class T> static zelk_gemm_integer_matrix operand(const char *letter, int64_t rows, int64_t cols,
                                                           const T *base, int64_t ld, const void *offset) {
  zelk_gemm_integer_matrix x = {gemm_operand(letter ? *letter : 'N', rows, cols, base, ld), offset, nullptr,
                                offset_fixed};
  // No letter, as for C, means no flags at all. A letter for which gemm_operand() sets no flag is
  // marked as transposed here, because the pack is later chosen by the flags alone.
  if (!letter)
    x.matrix.flags = 0;
  else if (x.matrix.flags == 0)
    x.matrix.flags = zelk_gemm_transposed;
  return x;
}

// Clearing bit 0x20 makes a lower-case letter upper-case. R stands for an offset that is a row, so
// it has one number for each column of C, and C for one that is a column, with one number for each
// row. A null or another letter means no offset.
static int32_t offset_code(const char *letter) {
  switch (letter ? *letter & ~0x20 : 0) {
  case 'F':
    return zelk_gemm_offset_fixed;
  case 'R':
    return zelk_gemm_offset_by_column;
  case 'C':
    return zelk_gemm_offset_by_row;
  default:
    return zelk_gemm_no_offset;
  }
}

static zelk_gemm_integer_matrix block_of(const zelk_gemm_integer_matrix &x, int64_t i, int64_t j, int64_t rows,
                                         int64_t cols) {
  zelk_gemm_integer_matrix block = x;
  block.matrix = block_of(x.matrix, i, j, rows, cols);
  // The offset moves along with the block, and the block keeps offset_at, so a block can be cut
  // again: with one offset per row, row 48 of the block that begins at row 960 finds number 1008.
  // Without offset_at the pointer stays as it is.
  if (x.offset && x.offset_at) block.offset = x.offset_at(i, j, &x);
  return block;
}

// Some rows or columns of a packed panel, `position` behind its start.
static zelk_gemm_integer_matrix part_of(const zelk_gemm_integer_matrix &panel, int64_t position, int64_t depth,
                                        int64_t extent) {
  zelk_gemm_integer_matrix part = panel;
  part.matrix.rows = depth;
  part.matrix.cols = extent;
  // A panel has a line of the operand in each of its columns, so `position` counts lines. The
  // sums, one per line, have to move by the same number, or the kernel would correct lines with
  // the sums of others.
  part.matrix.base = part.matrix.address(0, position, &part.matrix);
  if (part.sums) part.sums += position;
  return part;
}

// ---- drivers ----

// The kernels write C themselves if nothing is scaled. Otherwise they leave the product of some rows or columns in a
// work area, from which it is merged into C.
namespace {
struct work_area {
  work<int32_t> memory;
  zelk_gemm_integer_matrix matrix = {};

  bool obtain_for(int64_t rows, int64_t cols, const char *name) {
    const int64_t ld = up_to(16, rows) + 32;
    int64_t size;
    // If the size overflows, nothing is obtained and the null pointer is reported below like a
    // failed allocation.
    if (!__builtin_mul_overflow(ld, cols, &size)) memory = obtain<int32_t>(size, 4096);
    matrix.matrix = gemm_operand('N', rows, cols, memory.get(), ld);
    return !zelk_serv_check_ptr_and_warn(memory.get(), name);
  }
  // Alpha, beta and the offset of C all take effect here. The work area must therefore hold the
  // bare product, complete over the whole depth, and be merged just once per block.
  void merge(const zelk_gemm_integer_problem &problem, const zelk_gemm_integer_matrix &c) const {
    integer_merge(c.matrix, problem.alpha, problem.beta, memory.get(), matrix.matrix.ld,
                  {static_cast<const int32_t *>(c.offset), problem.offset_code});
  }
};
} // namespace

// The kernel can only overwrite C or add to it. An alpha of 0.5 or a beta of 2 needs the work
// area.
static bool writes_itself(const zelk_gemm_integer_problem &x) { return x.alpha == 1 && (x.beta == 0 || x.beta == 1); }

// True when C is complete without a product.
static bool needs_no_product(const zelk_gemm_integer_problem &problem, const zelk_gemm_integer_matrix *a,
                             const zelk_gemm_integer_matrix *c, const zelk_gemm_integer_kernel_info *info) {
  // An empty C is left alone. With a depth of 0 or an alpha of 0 the product vanishes, but C must
  // still be scaled by beta and get its offset, which beta_scaler does.
  if (c->matrix.rows <= 0 || c->matrix.cols <= 0) return true;
  if (a->matrix.cols > 0 && problem.alpha != 0) return false;
  info->beta_scaler(c, &problem.beta, problem.offset_code);
  return true;
}

static void multiply_blocks(const zelk_gemm_integer_problem &problem, const zelk_gemm_integer_matrix &a,
                            const zelk_gemm_integer_matrix &b, const zelk_gemm_integer_matrix &c,
                            const zelk_gemm_integer_buffers &buffers, int64_t m_block, const work_area *aside,
                            const zelk_gemm_integer_kernel_info &info) {
  const int64_t m = c.matrix.rows, n = c.matrix.cols, k = a.matrix.cols;
  const int64_t n_block = buffers.n_block, height = info.blk.vnni ? integer_strip_vnni : integer_strip;
  const float zero = 0, one = 1;
  for (int64_t i = 0; i < m; i += m_block) {
    const int64_t rows = clipped(i, m_block, m);
    // The work area is used again from its first row for each block of rows, and `result` begins
    // at row i of C. Either way the kernel's rows count from the block, hence r and not i + r
    // below.
    const zelk_gemm_integer_matrix result = block_of(c, i, 0, rows, n), &to = aside ? aside->matrix : result;
    for (int64_t p = 0; p < k; p += buffers.k_block) {
      const int64_t depth = clipped(p, buffers.k_block, k);
      // Beta may act only once, on the first piece of the depth; later pieces add. With k = 1000
      // and a k_block of 400, the piece at 0 takes the caller's beta, or 0 in the work area, and
      // those at 400 and 800 take 1.
      const float &beta = p > 0 ? one : aside ? zero : problem.beta;
      // The offset of C goes in with the last piece of the depth only; otherwise it would be added
      // once per piece. With a work area the merge adds it.
      const int32_t code = aside || p + depth < k ? zelk_gemm_no_offset : problem.offset_code;
      // Declared outside the callbacks because the one that packs B sets it and the one that calls
      // the kernel reads it. B must thus be packed before the kernel runs on those columns.
      zelk_gemm_integer_matrix b_panel;
      rows_by_strips(
          rows, n, n_block, height,
          [&](int64_t j) {
            const int64_t cols = clipped(j, n_block, n), position = p - j;
            const zelk_gemm_integer_matrix block = block_of(b, p, j, depth, cols);
            b_panel = part_of(buffers.b_panel, 0, depth, cols);
            // Each operand is packed with the offset of the other one: the sums of B's columns are
            // needed only to multiply them by A's offset. The packs in info.cpp ignore `one` and
            // `position`.
            info.pack_b(&block, &b_panel, &one, &position, a.offset);
          },
          [&](int64_t r, int64_t strip, int64_t place) {
            const int64_t position = p - i - r;
            const zelk_gemm_integer_matrix block = block_of(a, i + r, p, strip, depth);
            // `place` is where the strip begins in the panel, in lines. The kernel callback cuts
            // the same part again from the same `place` and `strip`.
            zelk_gemm_integer_matrix a_panel = part_of(buffers.a_panel, place, depth, strip);
            info.pack_a(&block, &a_panel, &problem.alpha, &position, b.offset);
          },
          [&](int64_t r, int64_t strip, int64_t j, int64_t place) {
            const zelk_gemm_integer_matrix a_panel = part_of(buffers.a_panel, place, depth, strip);
            const zelk_gemm_integer_matrix block = block_of(to, r, j, strip, b_panel.matrix.cols);
            info.kernel(&one, &a_panel, &b_panel, &beta, &block, static_cast<const int32_t *>(block.offset), &code);
          });
    }
    if (aside) aside->merge(problem, result);
  }
}

template <class Type> int64_t integer_driver ZELK_GEMM_INTEGER_DRIVER_ARGS {
  // 960 is a multiple of both strip heights, 60 * 16 and 40 * 24, so a full block leaves no
  // partial strip.
  constexpr int64_t rows_aside = 20 * 48; // the work area is as wide as C
  if (needs_no_product(*problem, a, c, info)) return 0;
  zelk_gemm_integer_buffers panels;
  // The panels are a local copy, so what allocate() and release() change in the record doesn't
  // reach the caller's. Without buffers from the caller the sizes are derived from the operands
  // and the register block.
  if (buffers)
    panels = *buffers;
  else
    Type::initialize_buffers(a, b, &info->blk, &panels);
  panels.allocate(&panels);
  bool has_memory = !zelk_serv_check_ptr_and_warn(panels.allocation, Type::name);
  if (has_memory) {
    const bool direct = writes_itself(*problem);
    const int64_t m_block = direct ? panels.m_block : std::min(panels.m_block, rows_aside);
    work_area aside;
    // If this fails, the panels are still released below. C hasn't been written at that point, so
    // small_path can compute the whole product from the start.
    has_memory = direct || aside.obtain_for(std::min(m_block, c->matrix.rows), c->matrix.cols, Type::name);
    if (has_memory) multiply_blocks(*problem, *a, *b, *c, panels, m_block, direct ? nullptr : &aside, *info);
    panels.release(&panels);
  }
  if (!has_memory) info->small_path(problem, a, b, c);
  return 0;
}

// A lies packed as a whole in buffers->a_panel, m lines of depth k, so `buffers` must not be null.
// Neither rows nor depth are cut; only B is packed, n_block columns at a time.
template <class Type> int64_t integer_driver_v4 ZELK_GEMM_INTEGER_DRIVER_ARGS {
  if (needs_no_product(*problem, a, c, info)) return 0;
  const int64_t m = c->matrix.rows, n = c->matrix.cols, k = a->matrix.cols, n_block = buffers->n_block;
  const bool direct = writes_itself(*problem);
  work_area aside;
  if (zelk_serv_check_ptr_and_warn(buffers->allocation, Type::name) ||
      (!direct && !aside.obtain_for(m, std::min(n, n_block), Type::name))) {
    info->small_path(problem, a, b, c);
    return 0;
  }
  const float zero = 0, one = 1;
  // As the depth is in one piece, each column of C is written by a single kernel call, which can
  // take beta and the offset directly.
  const int32_t code = direct ? problem->offset_code : int32_t(zelk_gemm_no_offset);
  const zelk_gemm_integer_matrix a_panel = part_of(buffers->a_panel, 0, k, m);
  for (int64_t j = 0; j < n; j += n_block) {
    const int64_t cols = clipped(j, n_block, n), position = -j;
    const zelk_gemm_integer_matrix b_block = block_of(*b, 0, j, k, cols), result = block_of(*c, 0, j, m, cols);
    // The cut panel is stored in the caller's buffers as well. Each round cuts at position 0 and
    // sets both extents anew, so a narrow last block doesn't depend on the ones before it.
    zelk_gemm_integer_matrix b_panel = buffers->b_panel = part_of(buffers->b_panel, 0, k, cols);
    info->pack_b(&b_block, &b_panel, &one, &position, a->offset);
    // The work area is only as wide as one block of columns. Each round overwrites it from column
    // 0, with a beta of 0, and merges it before the next.
    const zelk_gemm_integer_matrix to = direct ? result : block_of(aside.matrix, 0, 0, m, cols);
    info->kernel(&one, &a_panel, &b_panel, direct ? &problem->beta : &zero, &to,
                 static_cast<const int32_t *>(to.offset), &code);
    if (!direct) aside.merge(*problem, result);
  }
  return 0;
}

// ---- entries ----

template <class Type>
static void gemm ZELK_GEMM_INTEGER_ARGS(typename Type::a, typename Type::b, typename Type::offset) {
  // k isn't tested here: with k < 1 the driver still has to apply beta and the offset to C.
  if (*m < 1 || *n < 1) return;
  const auto code = [](const char *letter) { return letter ? gemm_transposition_code(*letter) : 3; };
  zelk_gemm_integer_problem problem = {};
  problem.transa = transa;
  problem.transb = transb;
  problem.offsetc = offsetc;
  problem.alpha = load<float>(alpha);
  problem.beta = load<float>(beta);
  problem.side_code = problem.uplo_code = problem.diag_code = 2;
  problem.transa_code = code(transa);
  problem.transb_code = code(transb);
  problem.offset_code = offset_code(offsetc);
  problem.type = zelk_gemm_integer;
  const zelk_gemm_integer_matrix a_matrix = operand(transa, *m, *k, a, *lda, ao);
  const zelk_gemm_integer_matrix b_matrix = operand(transb, *k, *n, b, *ldb, bo);
  zelk_gemm_integer_matrix c_matrix = operand(nullptr, *m, *n, c, *ldc, co);
  // This decides how block_of() moves the offset: not at all if it is one number for all of C,
  // else by the row or the column. Without an offset there is no function, and block_of() leaves
  // the pointer alone.
  c_matrix.offset_at = problem.offset_code == zelk_gemm_offset_fixed       ? offset_fixed
                       : problem.offset_code == zelk_gemm_offset_by_row    ? offset_of_row
                       : problem.offset_code == zelk_gemm_offset_by_column ? offset_of_column
                                                                           : nullptr;
  zelk_gemm_integer_kernel_info info;
  integer_init_blk_info(&info.blk);
  // The register block has to be initialized first, since the table is chosen by what it says
  // about VNNI. It already lies in `info`, so it isn't copied there.
  Type::initialize_kernel_info(&problem, &a_matrix, &b_matrix, &c_matrix, &info.blk, &info);
  // Null buffers make integer_driver() set up its own.
  info.driver(&problem, &a_matrix, &b_matrix, &c_matrix, nullptr, &info);
}

#define INSTANTIATE(Type)                                                                                              \
  template int64_t integer_driver<Type> ZELK_GEMM_INTEGER_DRIVER_ARGS;                                                 \
  template int64_t integer_driver_v4<Type> ZELK_GEMM_INTEGER_DRIVER_ARGS;
// The drivers are defined in this file but their addresses are taken in info.cpp, so both types
// must be instantiated here, or linking would fail.
INSTANTIATE(s16s16s32)
INSTANTIATE(s8u8s32)

} // namespace zelk

#define GEMM(Type)                                                                                                     \
  void zelk_blas_avx2_xgemm_##Type ZELK_GEMM_INTEGER_ARGS(zelk::Type::a, zelk::Type::b, zelk::Type::offset) {          \
    zelk::gemm<zelk::Type>(transa, transb, offsetc, m, n, k, alpha, a, lda, ao, b, ldb, bo, beta, c, ldc, co);         \
  }
GEMM(s16s16s32)
GEMM(s8u8s32)

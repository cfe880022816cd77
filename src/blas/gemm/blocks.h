// The walk of a product through its blocks.
#pragma once

#include <algorithm>

#include "blas/gemm/framework.h"

namespace zelk {

// The largest block that begins at `start`.
inline int64_t clipped(int64_t start, int64_t block, int64_t extent) { return std::min(block, extent - start); }

// The panels of small products lie on the stack: it takes longer to obtain work memory than to fill it.
struct small_panels {
  static constexpr int64_t bytes = 16 << 10, depth = 256; // deeper products are summed in blocks
  alignas(64) char a[bytes], b[bytes];

  template <class T> static bool hold(int64_t m, int64_t n, int64_t k) {
    return k <= depth && std::max(m, n) * k * int64_t(sizeof(T)) <= bytes;
  }
};

// All columns for a block of rows, in three steps: pack_b(j), pack_a(r, rows, position) and multiply(r, rows, j,
// position). r counts rows of the block, and `position` those before them in the panel. Each strip of A is multiplied
// as soon as it is packed, while it lies in the first cache; later columns find the whole block packed. If there are
// none, one strip's place is enough.
template <class PackB, class PackA, class Multiply> void rows_by_strips(int64_t rows, int64_t cols, int64_t n_block,
                                                                        int64_t height, const PackB &pack_b,
                                                                        const PackA &pack_a, const Multiply &multiply) {
  const bool returns = n_block < cols;
  for (int64_t j = 0; j < cols; j += n_block) {
    pack_b(j);
    if (j > 0) {
      multiply(0, rows, j, 0);
      continue;
    }
    for (int64_t r = 0; r < rows; r += height) {
      const int64_t strip = clipped(r, height, rows), position = returns ? r : 0;
      pack_a(r, strip, position);
      multiply(r, strip, j, position);
    }
  }
}

// One product on its way through the blocks. Rows of the first operand are named r, depths p, columns j.
template <class T> struct blocked_product {
  const zelk_gemm_kernel_info *info;
  T alpha, beta; // beta is 0 or 1
  const zelk_gemm_matrix *a, *b, *c;
  zelk_gemm_buffers buffers;
  int64_t diagonal = 0; // of C's first element: row minus column, for the kernels that update a triangle
  int64_t depth = 0;    // of the panels at hand
  T one = number<T>(1);

  // The packs of symmetric operands find the diagonal through the offset.
  void pack_b(int64_t p, int64_t j) {
    depth = clipped(p, buffers.k_block, a->cols);
    const int64_t offset = p - j, cols = clipped(j, buffers.n_block, c->cols);
    zelk_gemm_matrix panel = buffers.b_panel;
    panel.rows = buffers.b_panel.rows = depth;
    panel.cols = buffers.b_panel.cols = cols;
    const zelk_gemm_matrix block = block_of(*b, p, j, depth, cols);
    info->pack_b(&block, &panel, &one, &offset);
  }

  // The part of the panel that holds some rows, `position` rows behind its start.
  zelk_gemm_matrix part_of_a(int64_t position, int64_t rows) const {
    zelk_gemm_matrix panel = buffers.a_panel;
    panel.rows = depth;
    panel.cols = rows;
    panel.base = panel.address(0, position, &panel);
    return panel;
  }

  void pack_a(int64_t r, int64_t rows, int64_t p, int64_t position) {
    depth = clipped(p, buffers.k_block, a->cols);
    const int64_t offset = p - r;
    zelk_gemm_matrix panel = part_of_a(position, rows);
    const zelk_gemm_matrix block = block_of(*a, r, p, rows, depth);
    info->pack_a(&block, &panel, &alpha, &offset);
  }

  void multiply(int64_t r, int64_t rows, int64_t p, int64_t j, int64_t position) {
    const int64_t offset = diagonal + r - j;
    const zelk_gemm_matrix panel = part_of_a(position, rows);
    const zelk_gemm_matrix block = block_of(*c, r, j, rows, buffers.b_panel.cols);
    info->kernel(&one, &panel, &buffers.b_panel, p == 0 ? &beta : &one, &block, &offset);
  }

  void rows_and_depths(int64_t i, int64_t p) {
    rows_by_strips(
        clipped(i, buffers.m_block, c->rows), c->cols, buffers.n_block, gemm_tile<T>::rows,
        [&](int64_t j) { pack_b(p, j); },
        [&](int64_t r, int64_t rows, int64_t position) { pack_a(i + r, rows, p, position); },
        [&](int64_t r, int64_t rows, int64_t j, int64_t position) { multiply(i + r, rows, p, j, position); });
  }

  void run() {
    const int64_t m = c->rows, n = c->cols, k = a->cols;
    const int64_t m_block = buffers.m_block, n_block = buffers.n_block, k_block = buffers.k_block;
    const auto whole_block = [&](int64_t i, int64_t p) { pack_a(i, clipped(i, m_block, m), p, 0); };
    const auto multiply_block = [&](int64_t i, int64_t p, int64_t j) { multiply(i, clipped(i, m_block, m), p, j, 0); };
    switch (info->blk.loop_order) {
    case zelk_gemm_order_kmn:
      for (int64_t p = 0; p < k; p += k_block)
        for (int64_t i = 0; i < m; i += m_block) rows_and_depths(i, p);
      break;
    case zelk_gemm_order_knm:
      for (int64_t p = 0; p < k; p += k_block)
        for (int64_t j = 0; j < n; j += n_block) {
          pack_b(p, j);
          for (int64_t i = 0; i < m; i += m_block) {
            whole_block(i, p);
            multiply_block(i, p, j);
          }
        }
      break;
    case zelk_gemm_order_kmn_whole:
      for (int64_t p = 0; p < k; p += k_block)
        for (int64_t i = 0; i < m; i += m_block) {
          whole_block(i, p);
          for (int64_t j = 0; j < n; j += n_block) {
            pack_b(p, j);
            multiply_block(i, p, j);
          }
        }
      break;
    default:
      for (int64_t i = 0; i < m; i += m_block)
        for (int64_t p = 0; p < k; p += k_block) rows_and_depths(i, p);
    }
  }
};

} // namespace zelk

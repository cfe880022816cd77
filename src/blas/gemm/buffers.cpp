// Work panels: how large the packed blocks are, and where they lie in one allocation.
#include <algorithm>
#include <bit>

#include "blas/gemm/framework.h"
#include "core/zelk_core.h"

namespace zelk {

// A panel begins a little behind a boundary, A and B at different distances, so that they don't meet in the caches.
static constexpr int64_t large_page = 2 << 20, page = 4096;
static constexpr int64_t a_offset = 1664, b_offset = 768;
static constexpr int64_t alignment = 128; // of every allocation

enum : int32_t { only_a = 1, only_b = 2, both = 3, b_for_threads = 4, a_for_threads = 5 };

static char *up_to(int64_t unit, void *p) {
  return reinterpret_cast<char *>(up_to(unit, reinterpret_cast<int64_t>(p)));
}

static int64_t a_bytes(const zelk_gemm_buffers &x) { return x.m_block * x.k_block * x.a_panel.elem_size; }
static int64_t b_bytes(const zelk_gemm_buffers &x) { return x.n_block * x.k_block * x.a_panel.elem_size; }

static int allocate(zelk_gemm_buffers *x) {
  const bool has_a = x->mode == only_a || x->mode == both, has_b = x->mode == only_b || x->mode == both;
  int64_t bytes = 0;
  if (has_a) bytes += a_bytes(*x) + 2 * large_page + a_offset;
  if (has_b) bytes += b_bytes(*x) + 2 * page + b_offset;
  if (x->mode == b_for_threads) bytes = (b_bytes(*x) + 2 * page + b_offset) * x->threads + 2 * large_page;
  if (bytes == 0) return 1;
  x->allocation = zelk_serv_allocate(bytes, alignment);
  char *at = static_cast<char *>(x->allocation);
  if (has_b) {
    x->b_panel.base = up_to(page, at) + b_offset;
    at = static_cast<char *>(x->b_panel.base) + b_bytes(*x);
  }
  if (has_a) x->a_panel.base = up_to(large_page, at) + a_offset;
  if (x->mode == b_for_threads) x->b_panel.base = up_to(large_page, at);
  return 0;
}

static void release(zelk_gemm_buffers *x) {
  zelk_serv_deallocate(x->allocation);
  x->allocation = nullptr;
}

// ---- panels in a buffer that the caller keeps between packing and computing ----

static constexpr int64_t header_bytes = 2 * page;

static int64_t size(zelk_gemm_buffers *x) {
  switch (x->mode) {
  case only_a:
    return a_bytes(*x) + 3 * large_page + a_offset + alignment;
  case only_b:
    return b_bytes(*x) + 3 * large_page + b_offset + alignment;
  case b_for_threads:
    x->b_align = page;
    return (b_bytes(*x) + 2 * page + b_offset) * x->threads + 2 * large_page + alignment;
  case a_for_threads:
    x->a_align = page;
    return (a_bytes(*x) + 2 * page + a_offset) * x->threads + 2 * large_page + alignment;
  case both:
    x->a_panel.base = x->b_panel.base = nullptr;
    return 0;
  default:
    return 0;
  }
}

static int attach(void *memory, zelk_gemm_buffers *x) {
  const bool is_a = x->mode == only_a || x->mode == a_for_threads;
  zelk_gemm_matrix &panel = is_a ? x->a_panel : x->b_panel;
  switch (x->mode) {
  case only_a:
  case only_b: {
    char *start = up_to(alignment, memory);
    x->allocation = start;
    x->pack_header = reinterpret_cast<int64_t *>(start);
    panel.base = up_to(large_page, start + header_bytes) + (is_a ? a_offset : b_offset);
    x->pack_header[zelk_gemm_header_distance] = (static_cast<char *>(panel.base) - start) / panel.elem_size;
    return 0;
  }
  case b_for_threads:
  case a_for_threads:
    (is_a ? x->a_align : x->b_align) = page;
    panel.base = up_to(large_page, x->allocation);
    return 0;
  case both:
    x->allocation = up_to(alignment, memory);
    x->a_panel.base = x->b_panel.base = nullptr;
    return 0;
  default:
    return 1;
  }
}

static int allocate_sized(zelk_gemm_buffers *x) {
  const int64_t bytes = x->size(x);
  if (x->mode < only_a || x->mode > a_for_threads) return 1;
  if (x->mode == both) return 0;
  x->allocation = zelk_serv_allocate(bytes, alignment);
  if (!x->allocation) return 0;
  x->attach(x->allocation, x);
  if (x->mode == only_a || x->mode == only_b) {
    x->pack_header[zelk_gemm_header_m_block] = x->m_block;
    x->pack_header[zelk_gemm_header_n_block] = x->n_block;
    x->pack_header[zelk_gemm_header_k_block] = x->k_block;
    x->pack_header[10] = 0;
    x->pack_header[11] = -1;
    x->pack_header[20] = 1;
  }
  return 0;
}

// ---- block sizes ----

static void describe_panel(int64_t elem_size, int64_t depth, int64_t extent, int64_t kr, int64_t width,
                           zelk_gemm_matrix *panel) {
  panel->base = nullptr;
  panel->rows = depth;
  panel->cols = extent;
  panel->panel_kr = kr;
  panel->panel_mnr = width;
  panel->panel_rows = up_to(kr, depth);
  panel->ld = width * panel->panel_rows;
  panel->elem_size = elem_size;
  panel->flags = zelk_gemm_packed;
  panel->address = gemm_panel_address;
}

void gemm_initialize_buffers(int64_t elem_size, const zelk_gemm_matrix *a, const zelk_gemm_matrix *b,
                             const zelk_gemm_blk_info *blk, zelk_gemm_buffers *x, panel_use use) {
  const int64_t k = a->cols, kr = blk->kr, mr = blk->mr, nr = blk->nr;
  const bool solves = use == panel_use::solve_from_left || use == panel_use::solve_from_right;
  const bool from_left = use == panel_use::solve_from_left || use == panel_use::multiply_from_left;

  // A strip of A stays in the first cache while the block of B, which fits the second, passes by.
  int64_t k_block = 192;
  if (k <= 256)
    k_block = std::max<int64_t>(up_to(kr, k), 128);
  else if (k < 384)
    k_block = up_to(kr, solves ? k / 2 : (k + 1) / 2);
  if (use == panel_use::multiply_from_left && b->cols < 1536 / elem_size) k_block = b->cols;
  if (use != panel_use::product) k_block = up_to(from_left ? mr : nr, k_block);

  const int size_log2 = std::countr_zero(uint64_t(elem_size));
  const int64_t m_cap = 40000 >> size_log2, n_cap = k >= 48 ? 1536 >> size_log2 : solves ? k_block : 24;
  const int64_t m_block = up_to(mr, std::min(std::max(a->rows, mr), m_cap));
  const int64_t n_block = up_to(nr, std::min(std::max(b->cols, nr), n_cap));

  x->allocation = nullptr;
  x->mode = blk->variant == 4 ? only_b : both;
  x->m_block = m_block;
  x->n_block = n_block;
  x->k_block = k_block;
  x->a_offset = a_offset;
  x->a_align = large_page;
  x->b_offset = b_offset;
  x->b_align = page;
  x->threads = 1;
  describe_panel(elem_size, k_block, m_block, kr, mr, &x->a_panel);
  describe_panel(elem_size, k_block, n_block, kr, nr, &x->b_panel);
  const bool kept = blk->pack_api == 2 && !solves;
  x->allocate = kept ? allocate_sized : allocate;
  x->size = kept ? size : nullptr;
  x->attach = kept ? attach : nullptr;
  x->release = release;
}

// Bytes for one packed operand of any product up to m, n and k. The blocks are padded to whole large steps and a bit,
// so that neighbouring strips don't begin at the same place of the caches.
static int64_t pack_size(int64_t elem_size, char identifier, int64_t m, int64_t n, int64_t k) {
  const auto padded = [=](int64_t x) { return up_to(2048 / elem_size, x) + 512 / elem_size; };
  zelk_gemm_buffers x = {};
  switch (identifier & ~0x20) {
  case 'A':
    x.mode = only_a;
    break;
  case 'B':
    x.mode = only_b;
    break;
  default:
    return 0;
  }
  x.a_panel.elem_size = elem_size;
  x.m_block = padded(m);
  x.n_block = padded(n);
  x.k_block = padded(k);
  return size(&x);
}

} // namespace zelk

#define BUFFERS(letter, T)                                                                                             \
  void zelk_blas_avx2_##letter##gemm_initialize_buffers ZELK_GEMM_BUFFERS_ARGS {                                       \
    zelk::gemm_initialize_buffers(sizeof(T), a, b, blk, buffers);                                                      \
  }
BUFFERS(s, float)
BUFFERS(d, double)
BUFFERS(c, zelk_complex_float)
BUFFERS(z, zelk_complex_double)

#define PACK_SIZE(letter, T)                                                                                           \
  int64_t zelk_blas_avx2_##letter##gemm_pack_get_size ZELK_GEMM_PACK_SIZE_ARGS {                                       \
    return zelk::pack_size(sizeof(T), *identifier, *m, *n, *k);                                                        \
  }
PACK_SIZE(s, float)
PACK_SIZE(d, double)

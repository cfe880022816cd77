// Work panels: how large the packed blocks are, and where they lie in one allocation. Integer panels have the sums of
// their lines behind them.
#include <algorithm>
#include <bit>

#include "blas/gemm/framework.h"
#include "core/zelk_core.h"
#include "zelk_avx2/gemm_low.h"

namespace zelk {

// A panel begins a little behind a boundary, A and B at different distances, so that they don't meet in the caches.
static constexpr int64_t large_page = 2 << 20, page = 4096;
static constexpr int64_t a_offset = 1664, b_offset = 768;
static constexpr int64_t alignment = 128; // of every allocation

enum : int32_t { only_a = 1, only_b = 2, both = 3, b_for_threads = 4, a_for_threads = 5 };

static char *up_to(int64_t unit, void *p) {
  return reinterpret_cast<char *>(up_to(unit, reinterpret_cast<int64_t>(p)));
}

// X is the record of either kind.
template <class X> inline constexpr bool has_sums = std::is_same_v<X, zelk_gemm_integer_buffers>;

static zelk_gemm_matrix &plain(zelk_gemm_matrix &panel) { return panel; }
static zelk_gemm_matrix &plain(zelk_gemm_integer_matrix &panel) { return panel.matrix; }

template <class X> static int64_t panel_bytes(X &x, int64_t block) {
  return block * x.k_block * plain(x.a_panel).elem_size;
}
// With the sums, and room to begin them at a page.
template <class X> static int64_t all_bytes(X &x, int64_t block) {
  return panel_bytes(x, block) + (has_sums<X> ? block * sizeof(int32_t) + 2 * page : 0);
}

// Returns the sums' end.
template <class Panel> static char *place_sums(Panel &panel, char *at, int64_t block) {
  if constexpr (std::is_same_v<Panel, zelk_gemm_integer_matrix>) {
    panel.sums = reinterpret_cast<int32_t *>(up_to(page, at));
    at = reinterpret_cast<char *>(panel.sums + block);
  }
  return at;
}
// The sums for all threads lie behind the panels for all threads.
template <class X, class Panel> static void place_for_threads(X &x, Panel &panel, int64_t block, int64_t offset) {
  char *const at = up_to(large_page, x.allocation);
  plain(panel).base = at;
  place_sums(panel, at + (block * x.k_block + offset) * plain(panel).elem_size * x.threads, block);
}

template <class X> static int allocate(X *x) {
  const bool has_a = x->mode == only_a || x->mode == both, has_b = x->mode == only_b || x->mode == both;
  int64_t bytes = 0;
  if (has_a) bytes += all_bytes(*x, x->m_block) + 2 * large_page + a_offset;
  if (has_b) bytes += all_bytes(*x, x->n_block) + 2 * page + b_offset;
  if (x->mode == b_for_threads) bytes = (all_bytes(*x, x->n_block) + 2 * page + b_offset) * x->threads + 2 * large_page;
  if (bytes == 0) return 1;
  x->allocation = zelk_serv_allocate(bytes, alignment);
  char *at = static_cast<char *>(x->allocation);
  if (has_b) {
    plain(x->b_panel).base = at = up_to(page, at) + b_offset;
    at += panel_bytes(*x, x->n_block);
  }
  if (has_a) {
    plain(x->a_panel).base = at = up_to(large_page, at) + a_offset;
    at = place_sums(x->a_panel, at + panel_bytes(*x, x->m_block), x->m_block);
  }
  if (has_b) place_sums(x->b_panel, at, x->n_block);
  if (x->mode == b_for_threads) place_for_threads(*x, x->b_panel, x->n_block, b_offset);
  return 0;
}

template <class X> static void release(X *x) {
  zelk_serv_deallocate(x->allocation);
  x->allocation = nullptr;
}

// ---- panels in a buffer that the caller keeps between packing and computing ----

static constexpr int64_t header_bytes = 2 * page;

template <class X> static int64_t size(X *x) {
  switch (x->mode) {
  case only_a:
    return all_bytes(*x, x->m_block) + 3 * large_page + a_offset + alignment;
  case only_b:
    return all_bytes(*x, x->n_block) + 3 * large_page + b_offset + alignment;
  case b_for_threads:
    x->b_align = page;
    return (all_bytes(*x, x->n_block) + 2 * page + b_offset) * x->threads + 2 * large_page + alignment;
  case a_for_threads:
    x->a_align = page;
    return (all_bytes(*x, x->m_block) + 2 * page + a_offset) * x->threads + 2 * large_page + alignment;
  case both:
    plain(x->a_panel).base = plain(x->b_panel).base = nullptr;
    return 0;
  default:
    return 0;
  }
}

template <class X> static int attach(void *memory, X *x) {
  const bool is_a = x->mode == only_a || x->mode == a_for_threads;
  auto &panel = is_a ? x->a_panel : x->b_panel;
  const int64_t block = is_a ? x->m_block : x->n_block, offset = is_a ? a_offset : b_offset;
  switch (x->mode) {
  case only_a:
  case only_b: {
    char *const start = up_to(alignment, memory), *const base = up_to(large_page, start + header_bytes) + offset;
    x->allocation = start;
    x->pack_header = reinterpret_cast<int64_t *>(start);
    x->pack_header[zelk_gemm_header_distance] = (base - start) / plain(panel).elem_size;
    plain(panel).base = base;
    place_sums(panel, base + panel_bytes(*x, block), block);
    return 0;
  }
  case b_for_threads:
  case a_for_threads:
    (is_a ? x->a_align : x->b_align) = page;
    place_for_threads(*x, panel, block, offset);
    return 0;
  case both:
    x->allocation = up_to(alignment, memory);
    plain(x->a_panel).base = plain(x->b_panel).base = nullptr;
    return 0;
  default:
    return 1;
  }
}

template <class X> static int allocate_sized(X *x) {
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

// Everything but the block sizes, which the record has.
template <class X> static void initialize(int64_t elem_size, const zelk_gemm_blk_info &blk, bool kept, X *x) {
  x->allocation = nullptr;
  x->mode = blk.variant == 4 ? only_b : both;
  x->a_offset = a_offset;
  x->a_align = large_page;
  x->b_offset = b_offset;
  x->b_align = page;
  x->threads = 1;
  describe_panel(elem_size, x->k_block, x->m_block, blk.kr, blk.mr, &plain(x->a_panel));
  describe_panel(elem_size, x->k_block, x->n_block, blk.kr, blk.nr, &plain(x->b_panel));
  x->allocate = kept ? allocate_sized<X> : allocate<X>;
  x->size = kept ? size<X> : nullptr;
  x->attach = kept ? attach<X> : nullptr;
  x->release = release<X>;
}

// One block up to 256, two up to twice the cap, then blocks of the cap.
static int64_t depth_block(int64_t k, int64_t kr, int64_t cap, bool rounds_down = false) {
  if (k <= 256) return std::max<int64_t>(up_to(kr, k), 128);
  return k < 2 * cap ? up_to(kr, rounds_down ? k / 2 : (k + 1) / 2) : cap;
}
// The same for a product, whose first operand may come packed: the caller's panel has all of k.
static int64_t product_depth(const zelk_gemm_blk_info &blk, int64_t k, int64_t cap) {
  const int64_t block = depth_block(k, blk.kr, cap);
  return blk.variant == 4 ? std::max(block, up_to(blk.kr, k)) : block;
}

void gemm_initialize_buffers(int64_t elem_size, const zelk_gemm_matrix *a, const zelk_gemm_matrix *b,
                             const zelk_gemm_blk_info *blk, zelk_gemm_buffers *x, panel_use use) {
  const int64_t k = a->cols, mr = blk->mr, nr = blk->nr;
  const bool solves = use == panel_use::solve_from_left || use == panel_use::solve_from_right;
  const bool from_left = use == panel_use::solve_from_left || use == panel_use::multiply_from_left;

  // A strip of A stays in the first cache while the block of B, which fits the second, passes by.
  const bool is_product = use == panel_use::product;
  int64_t k_block = is_product ? product_depth(*blk, k, 192) : depth_block(k, blk->kr, 192, solves);
  if (use == panel_use::multiply_from_left && b->cols < 1536 / elem_size) k_block = b->cols;
  if (!is_product) k_block = up_to(from_left ? mr : nr, k_block);

  const int size_log2 = std::countr_zero(uint64_t(elem_size));
  const int64_t m_cap = 40000 >> size_log2, n_cap = k >= 48 ? 1536 >> size_log2 : solves ? k_block : 24;
  x->m_block = up_to(mr, std::min(std::max(a->rows, mr), m_cap));
  x->n_block = up_to(nr, std::min(std::max(b->cols, nr), n_cap));
  x->k_block = k_block;
  initialize(elem_size, *blk, blk->pack_api == 2 && !solves, x);
}

// The 8-bit products that clamp pairs make k_block part of their result.
static void initialize_integer_buffers(int64_t elem_size, const zelk_gemm_integer_matrix *a,
                                       const zelk_gemm_integer_matrix *b, const zelk_gemm_blk_info *blk,
                                       zelk_gemm_integer_buffers *x) {
  const int64_t m = a->matrix.rows, n = b->matrix.cols, k = a->matrix.cols;
  const int64_t n_cap = k < 48 ? 24 : blk->vnni ? 192 : 384;
  x->k_block = product_depth(*blk, k, elem_size == 1 && blk->vnni ? 768 : 384);
  x->m_block = up_to(blk->mr, std::min<int64_t>(std::max(m, blk->mr), 9984));
  x->n_block = up_to(blk->nr, std::min(std::max(n, blk->nr), n_cap));
  initialize(elem_size, *blk, blk->pack_api == 2, x);
  x->a_panel.offset = a->offset;
  x->a_panel.offset_at = a->offset_at;
  x->b_panel.offset = b->offset;
  x->b_panel.offset_at = b->offset_at;
}

// Blocks of kept panels are padded to whole large steps and a bit, so that neighbouring strips don't begin at the same
// place of the caches.
static int64_t padded(int64_t elem_size, int64_t x) { return up_to(2048 / elem_size, x) + 512 / elem_size; }

// Bytes for one packed operand of any product up to m, n and k.
template <class X> static int64_t pack_size(int64_t elem_size, char identifier, int64_t m, int64_t n, int64_t k) {
  X x = {};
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
  plain(x.a_panel).elem_size = elem_size;
  x.m_block = padded(elem_size, m);
  x.n_block = padded(elem_size, n);
  x.k_block = padded(elem_size, k);
  return size(&x);
}

// The same for an operand in low precision, which is kept as a plain matrix.
static int64_t low_pack_size(int64_t elem_size, char identifier, int64_t m, int64_t n, int64_t k) {
  const int64_t lines = is_letter(&identifier, 'A') ? m : n;
  return padded(elem_size, k) * elem_size * padded(elem_size, lines) + 2 * large_page + page + alignment;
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

#define INTEGER_BUFFERS(name, elem_size)                                                                               \
  void zelk_blas_avx2_gemm_##name##_initialize_buffers ZELK_GEMM_INTEGER_BUFFERS_ARGS {                                \
    zelk::initialize_integer_buffers(elem_size, a, b, blk, buffers);                                                   \
  }
INTEGER_BUFFERS(s16s16s32, 2)
INTEGER_BUFFERS(s8u8s32, 1)

#define PACK_SIZE(name, function, elem_size)                                                                           \
  int64_t zelk_blas_avx2_##name##_pack_get_size ZELK_GEMM_PACK_SIZE_ARGS {                                             \
    return zelk::function(elem_size, *identifier, *m, *n, *k);                                                         \
  }
PACK_SIZE(sgemm, pack_size<zelk_gemm_buffers>, sizeof(float))
PACK_SIZE(dgemm, pack_size<zelk_gemm_buffers>, sizeof(double))
PACK_SIZE(gemm_s16s16s32, pack_size<zelk_gemm_integer_buffers>, 2)
PACK_SIZE(gemm_s8u8s32, pack_size<zelk_gemm_integer_buffers>, 1)
PACK_SIZE(hgemm, low_pack_size, 2)
PACK_SIZE(gemm_f16f16f32, low_pack_size, 2)
PACK_SIZE(gemm_bf16bf16f32, low_pack_size, 2)
PACK_SIZE(gemm_e4m3e4m3f32, low_pack_size, 1)
PACK_SIZE(gemm_e5m2e5m2f32, low_pack_size, 1)

// The records and routines behind the entries: tables, panels, buffers, drivers, and the exact bits of the kernels.
#include <cmath>

#include "blas/gemm/framework.h"
#include "blas/gemm/kernel.h"
#include "blas/gemm/pack.h"
#include "tests/blas/gemm/level3.h"

namespace zelk::test {

template <class T> class framework : public testing::Test {};
TYPED_TEST_SUITE(framework, element_types);

// ---- panels ----

// scale * x, or scale times its conjugate, every product and sum rounded; factors of 1 and -1 change signs only.
template <class T> T packed(T x, T scale, bool conjugates) {
  if (conjugates) x = conjugate(x);
  if constexpr (is_complex<T>) {
    // A zero of either sign in scale.im counts here. Multiplying by it would still add a zero
    // term, which can flip the sign of a zero result, so the bits would differ.
    if (scale.im == 0 && std::fabs(scale.re) == 1) return scale.re > 0 ? x : T{-x.re, -x.im};
    return {x.re * scale.re - x.im * scale.im, x.im * scale.re + x.re * scale.im};
  } else {
    return x * scale;
  }
}

// Packs one matrix and rebuilds the same layout by hand. The extent is cut into strips, each of
// which holds its elements for depth 0, then for depth 1, and so on. A unit of 12 and an extent of
// 23 give strips of 12, 8, 2 and 1.
template <class T, lie how, int unit> void check_pack(int64_t depth, int64_t extent, T scale, bool conjugates) {
  const bool beside = how == lie::side_by_side;
  const int64_t ld = (beside ? extent : depth) + 3;
  const guarded<T> from(rough_numbers<T>(ld * ((beside ? depth : extent) - 1) + (beside ? extent : depth)), 1);
  guarded<T> to(depth * extent);
  gemm_pack<T, how, unit>(depth, extent, from, ld, scale, conjugates, to);
  const std::vector<T> source = from.values();
  std::vector<T> want;
  int64_t start = 0;
  for (int width : strips(unit, extent)) {
    for (int64_t p = 0; p < depth; ++p) {
      for (int64_t i = start; i < start + width; ++i)
        want.push_back(packed(source[beside ? i + p * ld : p + i * ld], scale, conjugates));
    }
    start += width;
  }
  EXPECT_TRUE(same_bits(to.values(), want)) << beside << " " << unit << " " << depth << " " << extent;
}

TYPED_TEST(framework, packs) {
  using T = TypeParam;
  constexpr int rows = gemm_tile<T>::rows, cols = gemm_tile<T>::cols;
  const T scales[] = {number<T>(1, -0.0), number<T>(-1), number<T>(0.3, 0.7)};
  for (int64_t depth : {1, 5, 16, 27}) {
    for (int64_t extent : {1, 2, 3, 5, 7, 11, 23, 61}) {
      for (const T &scale : scales) {
        for (bool conjugates : {false, is_complex<T>}) {
          check_pack<T, lie::side_by_side, rows>(depth, extent, scale, conjugates);
          check_pack<T, lie::a_column_apart, rows>(depth, extent, scale, conjugates);
          check_pack<T, lie::side_by_side, cols>(depth, extent, scale, conjugates);
          check_pack<T, lie::a_column_apart, cols>(depth, extent, scale, conjugates);
        }
      }
    }
  }
}

template <class T> void check_scaling(void(*mscale) ZELK_GEMM_MSCALE_ARGS(T)) {
  const int64_t m = 13, n = 3, ldc = 15;
  for (const T &beta : {number<T>(0.3, 0.7), number<T>(1), number<T>(0, -0.0)}) {
    // A beta with a negative zero part still counts as zero, since the comparison is by number. C
    // then starts as NaN, and an element that was multiplied rather than cleared would stay NaN.
    const bool clears = same_numbers<T>({beta}, {T{}});
    guarded<T> c(clears ? nans<T>(ldc * n - 2) : rough_numbers<T>(ldc * n - 2), 1);
    std::vector<T> want = c.values();
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < m; ++i) {
        T &x = want[i + j * ldc];
        if constexpr (is_complex<T>)
          x = clears ? T{} : T{x.re * beta.re - x.im * beta.im, x.im * beta.re + x.re * beta.im};
        else
          x = clears ? 0 : x * beta;
      }
    }
    mscale(&m, &n, &beta, c, &ldc);
    EXPECT_TRUE(same_bits(c.values(), want));
  }
}
TEST(framework, scaling) {
  check_scaling<float>(zelk_blas_avx2_sgemm_mscale);
  check_scaling<double>(zelk_blas_avx2_dgemm_mscale);
  check_scaling<zelk_complex_float>(zelk_blas_avx2_cgemm_mscale);
  check_scaling<zelk_complex_double>(zelk_blas_avx2_zgemm_mscale);
}

// ---- the micro-kernel ----

TYPED_TEST(framework, kernel_bits) {
  using T = TypeParam;
  // The last shape has no terms: the expected product is a zero that still has to replace the NaN
  // in C, or be added to the old numbers.
  for (const auto &[m, n, k] : {std::array{61, 7, 9}, {23, 5, 140}, {11, 3, 4}, {7, 8, 3}, {30, 4, 0}}) {
    const guarded<T> a(rough_numbers<T>(m * k, 4)), b(rough_numbers<T>(k * n, 5));
    const std::vector<T> old = rough_numbers<T>((m + 1) * n, 6);
    for (bool adds : {false, true}) {
      for (term_order order : {term_order::quick, term_order::strict}) {
        guarded<T> c(adds ? old : nans<T>(old.size()));
        std::vector<T> want = c.values();
        gemm_kernel<T>(m, n, k, a, b, c, m + 1, adds, order);
        int64_t i0 = 0;
        for (int rows : strips(gemm_tile<T>::rows, m)) {
          int64_t j0 = 0;
          for (int cols : strips(gemm_tile<T>::cols, n)) {
            // In the strict order an element's bits don't depend on its tile, as one chain takes
            // the terms in turn. The quick order splits them by the tile's shape, so another cut
            // of m or n can change the rounding.
            const int sums = order == term_order::strict ? 1 : sums_in_tile<T>(rows, cols);
            for (int i = 0; i < rows; ++i) {
              for (int j = 0; j < cols; ++j) {
                T &to = want[i0 + i + (j0 + j) * (m + 1)];
                sums_of<T> sum = {};
                // Earlier strips hold k elements for each of their rows, so the strip from row i0
                // starts at i0 * k: with k = 9, one from row 24 would start at 216. B is laid out
                // alike, by columns.
                add_terms<T>(
                    sum, k, sums, [&](int64_t p) { return a[i0 * k + p * rows + i]; },
                    [&](int64_t p) { return b[j0 * k + p * cols + j]; });
                const T product = joined<T>(sum);
                to = adds ? sum_of(to, product) : product;
              }
            }
            j0 += cols;
          }
          i0 += rows;
        }
        EXPECT_TRUE(same_bits(c.values(), want)) << m << " " << n << " " << k << " " << adds;
      }
    }
  }
}

// A single complex row reads B as it lies, to the bits of packed panels.
TYPED_TEST(framework, row_bits) {
  using T = TypeParam;
  if constexpr (is_complex<T>) {
    const T alpha = number<T>(0.7, 0.4);
    for (const auto &[n, k] : {std::pair<int64_t, int64_t>{2, 3}, {7, 30}, {15, 300}, {18, 500}}) {
      for (const T beta : {number<T>(0), number<T>(1), number<T>(0.3, -0.2)}) {
        operands<T> x("NN", 1, n, k, roughs<T>(), n % 2), want = x;
        x.multiply(alpha, beta);
        table_call<T>(zelk_gemm_gemm, {}, alpha, beta, gemm_operand('N', 1, k, want.a.data(), x.lda),
                      gemm_operand('N', k, n, want.b.data(), x.ldb), gemm_operand('N', 1, n, want.c.data(), x.ldc))
            .run();
        EXPECT_TRUE(same_bits(x.c.values(), want.c.values())) << n << ' ' << k;
      }
    }
  }
}

// ---- tables ----

TYPED_TEST(framework, register_blocks) {
  using T = TypeParam;
  // Elements in a register of 32 bytes. For doubles that is 4, so the first register block is 12
  // by 4 and the one of variant 16 is 8 by 6. Complex doubles halve both sides, to 6 by 2 and 4 by
  // 3.
  const int64_t unit = 32 / sizeof(T);
  zelk_gemm_blk_info blk = {};
  gemm_init_blk_info<T>(&blk);
  EXPECT_EQ(blk.check(&blk), 1);
  EXPECT_EQ(std::tuple(blk.partition, blk.variant, blk.loop_order), std::tuple(2, 2, 4));
  EXPECT_EQ(std::tuple(blk.mr, blk.nr, blk.kr), std::tuple(3 * unit, 4 / parts<T>, 1));
  EXPECT_EQ(std::tuple(blk.mr_padded, blk.a_align, blk.b_align), std::tuple(4 * unit, 2 * unit, 2 * unit));
  blk.variant = 16;
  blk.loop_order = 64;
  // After a change of variant the first check refills the sizes and answers 0; the second finds
  // them in order and answers 1. A caller therefore has to read mr and nr again after a 0.
  EXPECT_EQ(blk.check(&blk), 0);
  EXPECT_EQ(blk.check(&blk), 1);
  EXPECT_EQ(std::tuple(blk.partition, blk.variant, blk.loop_order), std::tuple(4, 16, 64));
  EXPECT_EQ(std::tuple(blk.mr, blk.nr, blk.mr_padded), std::tuple(2 * unit, 6 / parts<T>, 2 * unit));
}

TEST(framework, thread_mapping) {
  const std::pair<uint32_t, int32_t> variants[] = {{0, 2}, {1, 4}, {2, 2}, {3, 32}, {4, 2}, {5, 16}, {6, 2}, {~0u, 2}};
  for (const auto &[kernel, variant] : variants) {
    const zelk_gemm_thread_mapping mapping = {kernel};
    zelk_gemm_blk_info blk;
    EXPECT_EQ(zelk_blas_avx2_dgemm_map_thread_to_kernel(&mapping, &blk), variant != 16);
    EXPECT_EQ(blk.variant, variant);
  }
}

TYPED_TEST(framework, plain_products_fill_the_table) {
  using T = TypeParam;
  gemm_problem<T> problem = gemm_problem_for<T>("N", "N", number<T>(1), number<T>(0));
  const zelk_gemm_matrix x = gemm_operand<T>('N', 5, 5, nullptr, 5);
  for (int32_t type : {0, 2, 4, 6, 10, 11}) {
    if (is_complex<T> && type > 0 && type < 10) continue; // Hermitian operands
    for (int variant : {2, 4, 16, 32}) {
      zelk_gemm_kernel_info info;
      gemm_init_blk_info<T>(&info.blk);
      info.blk.variant = variant;
      problem.type = type;
      gemm_initialize_kernel_info<T>(&problem, &x, &x, &info.blk, &info);
      // Here a plain real product in variant 16 is the one case that goes without packing. It has
      // neither of the two drivers named below, and its pack routines aren't both set, so code
      // that calls them has to know the case first.
      const bool direct = variant == 16 && type == 0 && !is_complex<T>;
      EXPECT_EQ(info.name != nullptr, type == 0);
      EXPECT_EQ(info.driver == gemm_driver_v4<T>, variant == 4);
      EXPECT_EQ(info.driver == gemm_driver<T>, variant != 4 && !direct) << type << " " << variant;
      EXPECT_EQ(info.pack_a && info.pack_b, !direct);
      EXPECT_TRUE(info.kernel && info.beta_scaler && info.small_path);
    }
  }
}

// ---- buffers ----

static std::array<int64_t, 3> blocks(int64_t elem_size, int64_t m, int64_t n, int64_t k, int64_t mr, int64_t nr,
                                     panel_use use = panel_use::product, int32_t variant = 2) {
  zelk_gemm_matrix a = {}, b = {};
  a.rows = m;
  a.cols = k;
  b.cols = n;
  zelk_gemm_blk_info blk = {};
  blk.mr = mr;
  blk.nr = nr;
  blk.kr = 1;
  blk.variant = variant;
  zelk_gemm_buffers x;
  gemm_initialize_buffers(elem_size, &a, &b, &blk, &x, use);
  EXPECT_EQ(x.a_panel.cols, x.m_block);
  EXPECT_EQ(x.b_panel.rows, x.k_block);
  return {x.m_block, x.n_block, x.k_block};
}

TEST(framework, block_sizes) {
  using sizes = std::array<int64_t, 3>;
  // Rows and columns of a block are whole multiples of the register block: 5 rows become 12, and
  // one column becomes 4. A depth of 257 is halved to 129, which leaves 128 for the second block
  // instead of a thin rest.
  EXPECT_EQ(blocks(8, 5, 1000, 200, 12, 4), (sizes{12, 192, 200}));
  EXPECT_EQ(blocks(8, 10000, 1000, 47, 12, 4), (sizes{5004, 24, 128}));
  EXPECT_EQ(blocks(8, 24, 1, 257, 12, 4), (sizes{24, 4, 129}));
  EXPECT_EQ(blocks(8, 24, 48, 383, 12, 4), (sizes{24, 48, 192}));
  EXPECT_EQ(blocks(4, 30000, 1000, 5000, 24, 4), (sizes{10008, 384, 192}));
  EXPECT_EQ(blocks(4, 30000, 1000, 5000, 24, 4, panel_use::product, 4), (sizes{10008, 384, 5000}));
  EXPECT_EQ(blocks(16, 30000, 1000, 256, 6, 2), (sizes{2502, 96, 256}));
  // A solve also rounds the depth to a register block, by nr from the right and by mr from the
  // left. Half of 300 is 150, which becomes 152 with nr = 4 and 156 with mr = 12.
  EXPECT_EQ(blocks(8, 50, 1000, 300, 12, 4, panel_use::solve_from_right), (sizes{60, 192, 152}));
  EXPECT_EQ(blocks(8, 50, 1000, 300, 12, 4, panel_use::solve_from_left), (sizes{60, 192, 156}));
  EXPECT_EQ(blocks(4, 50, 1000, 40, 24, 4, panel_use::solve_from_left), (sizes{72, 144, 144}));
}

TYPED_TEST(framework, panels_lie_in_their_allocation) {
  using T = TypeParam;
  zelk_gemm_matrix a = {}, b = {};
  a.rows = 100, a.cols = 300, b.cols = 500;
  const int64_t live = zelk_core_live_blocks();
  for (int pack_api : {0, 2}) {
    for (int mode = 1; mode <= 6; ++mode) {
      zelk_gemm_blk_info blk = {};
      gemm_init_blk_info<T>(&blk);
      blk.pack_api = pack_api;
      zelk_gemm_buffers x;
      gemm_initialize_buffers(sizeof(T), &a, &b, &blk, &x);
      x.mode = mode;
      x.threads = 3;
      // Mode 5 is served only with pack_api set, and mode 6 not at all. A successful allocate
      // answers 0, so the comparison is with !served.
      const bool served = mode < (pack_api ? 6 : 5);
      ASSERT_EQ(x.allocate(&x), !served);
      if (!served || (pack_api && mode == 3)) {
        EXPECT_EQ(x.allocation, nullptr);
        continue;
      }
      // Every byte of the panels can be written; the address sanitizer watches the end.
      const auto fill = [&](const zelk_gemm_matrix &panel, int64_t offset, int64_t copies) {
        EXPECT_EQ(reinterpret_cast<uintptr_t>(panel.base) % 4096, uintptr_t(offset % 4096));
        std::memset(panel.base, 1, panel.rows * panel.cols * sizeof(T) * copies);
      };
      if (mode == 1 || mode == 3) fill(x.a_panel, 1664, 1);
      if (mode == 2 || mode == 3) fill(x.b_panel, 768, 1);
      // Modes 4 and 5 hold three copies of a panel, as many as there are threads, back to back
      // from the start of a page. The fill has to cover all of them.
      if (mode == 4) fill(x.b_panel, 0, 3);
      if (mode == 5) fill(x.a_panel, 0, 3);
      if (pack_api && mode < 3) {
        const char *panel = static_cast<char *>(mode == 1 ? x.a_panel.base : x.b_panel.base);
        // pack_header[0] is the distance to the panel in elements, not in bytes, so it has to be
        // multiplied by sizeof(T) before it moves a char pointer.
        EXPECT_EQ(reinterpret_cast<const char *>(x.pack_header) + x.pack_header[0] * int64_t(sizeof(T)), panel);
        EXPECT_EQ(std::tuple(x.pack_header[1], x.pack_header[2], x.pack_header[3]),
                  std::tuple(x.m_block, x.n_block, x.k_block));
        EXPECT_EQ(std::tuple(x.pack_header[10], x.pack_header[11], x.pack_header[20]), std::tuple(0, -1, 1));
      }
      x.release(&x);
      EXPECT_EQ(x.allocation, nullptr);
    }
  }
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

TEST(framework, packed_sizes) {
  const int64_t one = 1, m = 100, k = 10;
  // These small sizes are counted as 320 by 320 doubles or 640 by 640 floats, so even 1 by 1 by 1
  // in singles takes 1638400 + 6293248 bytes. The added parts for A and B differ by 896, just as
  // the panel offsets 1664 and 768 in the test above do.
  EXPECT_EQ(zelk_blas_avx2_dgemm_pack_get_size("A", &m, &one, &k), 320 * 320 * 8 + 6293248);
  EXPECT_EQ(zelk_blas_avx2_dgemm_pack_get_size("b", &one, &m, &k), 320 * 320 * 8 + 6292352);
  EXPECT_EQ(zelk_blas_avx2_sgemm_pack_get_size("a", &one, &one, &one), 640 * 640 * 4 + 6293248);
  EXPECT_EQ(zelk_blas_avx2_sgemm_pack_get_size("C", &m, &m, &m), 0);
}

// ---- drivers ----

template <class T> struct described {
  gemm_problem<T> problem;
  zelk_gemm_matrix a, b, c;
  zelk_gemm_kernel_info info;

  // Fills the records that a driver takes, so that a test can alter them before it makes the call.
  // They point into the arrays of x, which has to outlive that call.
  described(operands<T> &x, const T &alpha, const T &beta, int variant) {
    problem = gemm_problem_for<T>(&x.transa, &x.transb, alpha, beta);
    a = gemm_operand(x.transa, x.m, x.k, x.a.data(), x.lda);
    b = gemm_operand(x.transb, x.k, x.n, x.b.data(), x.ldb);
    c = gemm_operand('N', x.m, x.n, x.c.data(), x.ldc);
    gemm_init_blk_info<T>(&info.blk);
    // The variant has to be set between the two calls: the first fills the block with its
    // defaults, and the second picks the driver and the routines by it.
    info.blk.variant = variant;
    gemm_initialize_kernel_info<T>(&problem, &a, &b, &info.blk, &info);
  }
};

// All orders of the loops, and the other register block, give the same product. The sizes cross every block.
TYPED_TEST(framework, loop_orders) {
  using T = TypeParam;
  const T alpha = number<T>(2, 1);
  for (const T &beta : {number<T>(0), number<T>(1), number<T>(-1, 2)}) {
    // For doubles this makes 222 columns against blocks of 192, and in variant 2 the depth of 400
    // is cut as well. Sums of several depths then meet in C, where beta may act just once.
    operands<T> x("TN", 50, 1536 / sizeof(T) + 30, 400, wholes<T>());
    const std::vector<T> want = x.expected(alpha, beta), old = x.c.values();
    for (int variant : {2, 16, 32}) {
      for (int order : {4, 8, 32, 64, 128}) {
        std::copy(old.begin(), old.end(), x.c.data());
        described<T> call(x, alpha, beta, variant);
        call.info.blk.loop_order = order;
        EXPECT_EQ(call.info.driver(&call.problem, &call.a, &call.b, &call.c, nullptr, &call.info), 0);
        EXPECT_TRUE(same_numbers(x.c.values(), want)) << variant << " " << order;
      }
    }
  }
}

// A symmetric operand is the first record on either side; on the left its packs see it transposed.
TYPED_TEST(framework, sides_of_a_symmetric_operand) {
  using T = TypeParam;
  const T alpha = number<T>(2, 1), beta = number<T>(3);
  for (const int32_t side : {0, 1}) {
    const int64_t n = 40;
    operands<T> x(side == 0 ? "TN" : "NN", n, n, n, wholes<T>());
    // Mirrors the upper triangle, so that A equals its transpose and a pack must see the same
    // numbers whichever way it reads. Otherwise the result would depend on the letters the tables
    // were filled for.
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < j; ++i) x.a[j + i * x.lda] = x.a[i + j * x.lda];
    }
    const std::vector<T> a = x.a.values(), b = x.b.values();
    const matrix_view<T> va{a.data(), x.lda}, vb{b.data(), x.ldb};
    const std::vector<T> want = side == 0 ? multiplied<T>(n, n, n, alpha, va, vb, beta, x.c.values(), x.ldc)
                                          : multiplied<T>(n, n, n, alpha, vb, va, beta, x.c.values(), x.ldc);
    described<T> call(x, alpha, beta, 2);
    call.a = gemm_operand('N', n, n, x.a.data(), x.lda);
    call.problem.type = zelk_gemm_symm;
    call.problem.side_code = side;
    call.info.driver(&call.problem, &call.a, &call.b, &call.c, nullptr, &call.info);
    EXPECT_TRUE(same_numbers(x.c.values(), want)) << side;
  }
}

// The first operand comes packed, with alpha, in the caller's buffers.
TYPED_TEST(framework, packed_first_operand) {
  using T = TypeParam;
  const T alpha = number<T>(2, 1);
  for (const T &beta : {number<T>(0), number<T>(1), number<T>(3, 2)}) {
    operands<T> x("CT", 45, 1536 / sizeof(T) + 7, 100, wholes<T>());
    const std::vector<T> want = x.expected(alpha, beta);
    described<T> call(x, alpha, beta, 4);
    zelk_gemm_buffers packed, work;
    gemm_initialize_buffers(sizeof(T), &call.a, &call.b, &call.info.blk, &packed);
    // The copy has to come before the allocation, or both records would hold the same memory and
    // release it twice. It also leaves work with the mode from gemm_initialize_buffers, while
    // packed takes mode 1, for the panel of A alone.
    work = packed;
    packed.mode = 1;
    EXPECT_EQ(packed.allocate(&packed) + work.allocate(&work), 0);
    zelk_gemm_matrix panel = packed.a_panel;
    const int64_t offset = 0;
    // Alpha goes in here, at packing. The driver must not apply it again to a panel that comes
    // ready, as the expected product has it once.
    call.info.pack_a(&call.a, &panel, &alpha, &offset);
    work.a_panel = packed.a_panel;
    EXPECT_EQ(call.info.driver(&call.problem, &call.a, &call.b, &call.c, &work, &call.info), 0);
    EXPECT_TRUE(same_numbers(x.c.values(), want));
    packed.release(&packed);
    work.release(&work);
  }
}

} // namespace zelk::test

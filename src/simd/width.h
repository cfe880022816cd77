// The index width of a source that is compiled twice, once for 32-bit and once for 64-bit indices.
//
// Everything that depends on index_t stands in namespace zelk::ZELK_WIDTH, in headers too: otherwise the linker would
// silently merge the two widths. Where the widths truly differ in behaviour, say `if constexpr (wide_index)`.
#pragma once

#include <cstdint>

#if ZELK_INDEX_BITS == 32
#define ZELK_WIDTH i4
#define ZELK_SPBLAS(name) zelk_spblas_lp64_avx2_##name
#define ZELK_SPARSE(name) zelk_sparse_##name##_i4_avx2
namespace zelk::i4 {
using index_t = int32_t;
inline constexpr bool wide_index = false;
} // namespace zelk::i4
#elif ZELK_INDEX_BITS == 64
#define ZELK_WIDTH i8
#define ZELK_SPBLAS(name) zelk_spblas_avx2_##name
#define ZELK_SPARSE(name) zelk_sparse_##name##_i8_avx2
namespace zelk::i8 {
using index_t = int64_t;
inline constexpr bool wide_index = true;
} // namespace zelk::i8
#else
#error "compile this file through zelk_width_sources or zelk_width_test"
#endif

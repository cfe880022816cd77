// What an element type decides for generated kernels.
#pragma once

#include "core/zelk_core_gemm.h"
#include "core/zelk_core_jit.h"
#include "simd/element.h"

namespace zelk {

// Maps an element type to its record, generator, ordinary product, name and number, so that
// creation and cache are written once as templates. The primary template is never defined, so a
// type without a specialization fails to compile.
template <class T> struct jit_of;
#define ZELK_JIT_OF(T, letter, LETTER, number)                                                                         \
  template <> struct jit_of<T> {                                                                                       \
    using record = zelk_jit_gemm_generator_##letter;                                                                   \
    static constexpr auto generate = zelk_blas_jit_##letter##gemm_generate_internal;                                   \
    static constexpr auto gemm = zelk_blas_##letter##gemm;                                                             \
    static constexpr const char *name = LETTER "GEMM";                                                                 \
    static constexpr int code = number;                                                                                \
  };
// The numbers must stay distinct: the cache puts them into an entry's tag from bit 24 on, and the
// tag is all that keeps equal shapes of different types apart there.
ZELK_JIT_OF(float, s, "S", 0)
ZELK_JIT_OF(double, d, "D", 1)
ZELK_JIT_OF(zelk_complex_float, c, "C", 2)
ZELK_JIT_OF(zelk_complex_double, z, "Z", 3)

// The public product with what the record says.
template <class T> void jit_fallback(const zelk_jit_gemm_generator *generator, const void *a, const void *b, void *c);

} // namespace zelk

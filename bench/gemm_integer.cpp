// Integer products against their own instructions in registers, low-precision ones against those in single precision,
// and matrix-vector products against the traffic of their matrix.
#include "bench/support/limits.h"
#include "core/zelk_core.h"
#include "core/zelk_core_settings.h"
#include "zelk_avx2/gemm_low.h"

using namespace zelk;
using namespace zelk::bench;

// ---- limits: twelve sums in registers ----

#define LIMIT(name, target, step)                                                                                      \
  target __attribute__((noinline)) static void name(int64_t passes) {                                                  \
    __m256i s[12] = {}, a = _mm256_set1_epi8(1), b = a, ones = _mm256_set1_epi16(1);                                   \
    asm("" : "+x"(a), "+x"(b), "+x"(ones));                                                                            \
    for (; passes > 0; --passes) {                                                                                     \
      _Pragma("GCC unroll 12") for (int j = 0; j < 12; ++j) {                                                          \
        __m256i sum = s[j], next = step;                                                                               \
        asm("" : "+x"(next), "+x"(a));                                                                                 \
        s[j] = next;                                                                                                   \
      }                                                                                                                \
    }                                                                                                                  \
    _Pragma("GCC unroll 12") for (int j = 0; j < 12; ++j) keep(s[j]);                                                  \
  }
// Each step adds one vector of products to a sum of 32-bit lanes. s16 takes two instructions for
// it. s8u8 takes three: byte products are added in pairs to 16 bits, then widened by a
// multiplication with ones, then accumulated. The VNNI forms take one. Their target attribute lets
// them compile without a flag for the whole file, so they may be called only on a processor that
// has AVX-VNNI. The empty asm statements keep the compiler from working out the sums beforehand.
LIMIT(s16, , _mm256_add_epi32(sum, _mm256_madd_epi16(a, b)))
LIMIT(s8u8, , _mm256_add_epi32(sum, _mm256_madd_epi16(_mm256_maddubs_epi16(a, b), ones)))
LIMIT(s16_vnni, __attribute__((target("avxvnni"))), (void(ones), _mm256_dpwssd_avx_epi32(sum, a, b)))
LIMIT(s8u8_vnni, __attribute__((target("avxvnni"))), (void(ones), _mm256_dpbusd_avx_epi32(sum, a, b)))

// ---- matrix products ----

static const float one = 1, zero = 0;
// Passed by address as the increment of the vectors.
static const int64_t unit = 1;

// limit has to be built from the instructions that the vnni flag allows gemm, or the share
// compares unlike things. A also sets how many products fit in a register.
template <class A, class B, class O> static void integers(benchmark::State &state, const char *letters, bool vnni,
                                                          void (*limit)(int64_t),
                                                          void(*gemm) ZELK_GEMM_INTEGER_ARGS(A, B, O)) {
  // This setting outlives the call, so it must be made before the race and put back after it. With
  // 0 the product is held to the plain instructions, as the plain limits are.
  zelk_core_set_processor(ZELK_CORE_CPU_HAS_AVXVNNI, vnni ? -1 : 0);
  const int64_t n = state.range(0);
  // The same offset goes to A and to B. Work that it causes is not in the operation count, so
  // comparing the runs with 0 and 1 shows what it costs.
  const O offset = O(state.range(1));
  auto a = buffer<A>(n * n, 3), c = buffer<int32_t>(n * n);
  auto b = buffer<B>(n * n, 5);
  const double operations = 2.0 * n * n * n;
  // One pass does 12 registers of 32 / sizeof(A) multiply-adds, two operations each. For bytes
  // that is 768, so n = 64 with 524288 operations takes 682 passes; for 16-bit numbers it is 384,
  // which gives 1365.
  const int64_t passes = int64_t(operations / (2 * 12 * 32 / sizeof(A)));
  race(
      state, operations,
      [&] {
        gemm(letters, letters + 1, nullptr, &n, &n, &n, &one, a.get(), &n, &offset, b.get(), &n, &offset, &zero,
             c.get(), &n, nullptr);
      },
      [=] { limit(passes); });
  // Later benchmarks in the same process must not inherit the 0.
  zelk_core_set_processor(ZELK_CORE_CPU_HAS_AVXVNNI, -1);
}

// The reference is a real product of the same order on float matrices of its own, so the share
// shows what the narrow format costs or gains. Both sides may write the same c, as beta is zero.
template <class T> static void low(benchmark::State &state, void(*gemm) ZELK_GEMM_LOW_ARGS(T)) {
  const int64_t n = state.range(0);
  auto a = buffer<T>(n * n, 0), b = buffer<T>(n * n, 0);
  auto c = buffer<float>(n * n), wide_a = buffer<float>(n * n), wide_b = buffer<float>(n * n);
  race(
      state, 2.0 * n * n * n,
      [&] {
        gemm("N", "N", nullptr, &n, &n, &n, &one, a.get(), &n, nullptr, b.get(), &n, nullptr, &zero, c.get(), &n);
      },
      [&] {
        zelk_blas_avx2_xsgemm("N", "N", &n, &n, &n, &one, wide_a.get(), &n, wide_b.get(), &n, &zero, c.get(), &n);
      });
}

// ---- matrix times vector, with the matrix in the second cache and in memory ----

static void bytes(benchmark::State &state) {
  // An element is one byte, so n * n serves as the traffic in bytes: 250 KB for n = 500 and 100 MB
  // for 10000. The vectors are left out.
  const int64_t n = state.range(0);
  auto a = buffer<int8_t>(n * n, 1), x = buffer<int8_t>(n, 1);
  auto y = buffer<int32_t>(n);
  race(
      state, double(n) * n,
      [&] {
        zelk_blas_avx2_xgemv_s8u8s32(nullptr, nullptr, &n, &n, &one, a.get(), &n, nullptr, x.get(), nullptr, nullptr,
                                     &zero, y.get(), &unit, nullptr, 0);
      },
      traffic_limit(traffic::reading, double(n) * n));
}

// S is the type of alpha, beta and y, which differs between the two formats, while the matrix and
// x are bare 16-bit words for both.
template <class S>
static void halves(benchmark::State &state, const char *trans, S alpha, void(*gemv) ZELK_GEMV_LOW_ARGS(uint16_t, S)) {
  const int64_t n = state.range(0);
  auto a = buffer<uint16_t>(n * n, 0), x = buffer<uint16_t>(n, 0);
  auto y = buffer<S>(n, 0);
  const S none = 0;
  // Two bytes for each element of the matrix: 200 MB at n = 10000, against 20 KB for x.
  race(
      state, 2.0 * n * n, [&] { gemv(trans, &n, &n, &alpha, a.get(), &n, x.get(), &unit, &none, y.get(), &unit); },
      traffic_limit(traffic::reading, 2.0 * n * n));
}

[[maybe_unused]] static const bool added = [] {
  for (const bool vnni : {false, true}) {
    // The VNNI limits would stop with an illegal instruction on a processor that lacks it.
    if (vnni && !zelk_serv_cpuhasavxvnni()) continue;
    for (const char *letters : {"NN", "TN", "NT"}) {
      const std::string name = std::string(vnni ? "_vnni/" : "/") + letters;
      for (const int64_t offset : {0, 1}) {
        for (const int64_t n : {64, 256, 1000, 2048}) {
          // The limit is picked by the same flag that integers uses to set up the processor
          // features, which keeps the two in step.
          add_race("gemm_s16" + name, 5, integers<int16_t, int16_t, int16_t>, letters, vnni, vnni ? s16_vnni : s16,
                   zelk_blas_avx2_xgemm_s16s16s32)
              ->Args({n, offset});
          // A is signed and B unsigned here; the offsets are signed bytes for both.
          add_race("gemm_s8u8" + name, 5, integers<int8_t, uint8_t, int8_t>, letters, vnni, vnni ? s8u8_vnni : s8u8,
                   zelk_blas_avx2_xgemm_s8u8s32)
              ->Args({n, offset});
        }
      }
    }
  }
  for (const int64_t n : {64, 256, 1000}) {
    add_race("gemm_f16", 5, low<zelk_half>, zelk_blas_avx2_xgemm_f16f16f32)->Arg(n);
    add_race("gemm_bf16", 5, low<zelk_bfloat16>, zelk_blas_avx2_xgemm_bf16bf16f32)->Arg(n);
    add_race("gemm_e4m3", 5, low<zelk_e4m3>, zelk_blas_avx2_xgemm_e4m3e4m3f32)->Arg(n);
  }
  for (const int64_t n : {500, 10000}) {
    add_race("gemv_s8u8", 5, bytes)->Arg(n);
    for (const char *trans : {"N", "T"}) {
      add_race(std::string("gemv_f16/") + trans, 5, halves<zelk_half>, trans, zelk_half(0x3C00), zelk_blas_avx2_xhgemv)
          ->Arg(n);
      add_race(std::string("gemv_bf16/") + trans, 5, halves<float>, trans, 1.f, zelk_blas_avx2_xgemv_bf16bf16f32)
          ->Arg(n);
    }
  }
  return true;
}();

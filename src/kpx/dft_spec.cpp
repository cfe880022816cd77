// Specs of any length: which algorithm serves it, and where its tables go.
#include <bit>

#include "kpx/fft.h"
#include "kpx/plan.h"
#include "kpx/real_spectrum.h"

namespace zelk {

// Even real lengths up to this one run on the straight-line kernel of half the length.
static constexpr int32_t longest_small_real = 2 * kpx_longest_small + 1;

// The tables that join the halves of even real data (see real_spectrum.h).
template <class T> static const T *real_table(bool forward, kpx_roots<T> base, kpx_arena *tables) {
  const int64_t entries = (base.n + 3) / 4;
  T *table = tables->take<T>(2 * entries + (sizeof(T) == 8 ? 2 : 0));
  // When the arena only measures, the take above has already counted the bytes. The roots are null
  // then too, so the loop must not run.
  if (!table) return table;
  for (int64_t k = 1; k <= entries; ++k)
    kpx_put_real_entry(table, kpx_real_table::in_order, forward, k, base.roots[2 * k], base.roots[2 * k + 1]);
  return table;
}

// Chooses the algorithm for the spec's length and makes its tables, behind the record in `tables` and for the time
// being in `init`. Arenas without memory measure what that takes.
template <class T, kpx_data data>
static kpx_status lay_out(kpx_dft_spec<T> *spec, int32_t flag, kpx_arena *tables, kpx_arena *init) {
  using limits = kpx_limits<T>;
  const int32_t n = spec->length;
  // Short powers of two leave here as well and never reach the FFT spec below. Neither arena gives
  // anything for these lengths.
  if (n <= kpx_longest_small) return KPX_OK;
  if (std::has_single_bit(uint32_t(n))) {
    const int32_t order = std::countr_zero(uint32_t(n));
    int32_t spec_size, init_size;
    kpx_status status = kpx_fft_get_size<T, data>(order, flag, spec->hint, &spec_size, &init_size, &spec->work_size);
    if (status) return status;
    spec->is_pow2 = 1;
    char *memory = tables->take<char>(spec_size), *sines = init->take<char>(init_size);
    return memory ? kpx_fft_init<T, data>(&spec->fft_spec, order, flag, spec->hint, memory, sines) : KPX_OK;
  }
  if (n > limits::other_lengths) return KPX_BAD_SIZE;
  T *roots = init->take<T>(2 * int64_t(n));
  // Measuring has no memory in either arena and goes on with null roots. Memory for the tables
  // alone means that the init buffer is null.
  if (tables->base && !roots) return KPX_NULL_POINTER;
  if (roots) kpx_dft_base_twiddles(n, roots);
  const kpx_roots<T> base = {roots, n};

  // Even real data count as half as many complex points: n = 30 gives 15. An odd real length keeps
  // all n.
  const bool halved = data == kpx_data::real && n % 2 == 0;
  const int32_t points = halved ? n / 2 : n;
  if (halved) {
    spec->real_fwd_twiddles = real_table(true, base, tables);
    spec->real_inv_twiddles = real_table(false, base, tables);
    // The bound is odd, so an even n within it has n / 2 of at most kpx_longest_small. The joining
    // tables are needed even here and must come before this return.
    if (n <= longest_small_real) return KPX_OK;
  }
  if (kpx_dft_factorize(spec, points)) {
    spec->is_mixed = 1;
    spec->real_odd = data == kpx_data::real && !halved;
    kpx_dft_mixed_plan(spec, points, base, tables);
  } else if (points <= limits::direct) {
    spec->direct_twiddles = kpx_dft_direct_table(points, base, tables);
    // Halved real data need what their points would as complex numbers: for doubles, n = 202 takes
    // 8 * 202 = 1616 bytes, the same as 16 * 101 for 101 points, plus 64.
    spec->work_size = int32_t((data == kpx_data::real ? 1 : 2) * sizeof(T)) * n + 64;
  } else {
    if (points > limits::bluestein) return KPX_BAD_SIZE;
    // The spectrum of real data mirrors itself, so odd lengths need only the first half: n = 7
    // gives 4 outputs, 0 to 3.
    const int32_t outputs = data == kpx_data::real && !halved ? n / 2 + 1 : points;
    return kpx_dft_bluestein_init(spec, points, outputs, base, tables, init);
  }
  return KPX_OK;
}

// The checks that sizing and initialising share, and the record's plain fields.
template <class T> static kpx_status begin(kpx_dft_spec<T> *spec, int32_t n, int32_t flag, int32_t hint) {
  // Comes first because the scale divides by n and lay_out takes n as unsigned. A refused length
  // leaves the record untouched.
  if (n < 1) return KPX_BAD_SIZE;
  *spec = {};
  // Writes the scale into the record, so it must follow the clearing.
  if (!kpx_set_scale(spec, flag, n)) return KPX_BAD_NORM_FLAG;
  spec->length = n;
  spec->hint = hint;
  return KPX_OK;
}

template <class T, kpx_data data> kpx_status kpx_dft_get_size(int32_t n, int32_t flag, int32_t hint, int32_t *spec_size,
                                                              int32_t *init_size, int32_t *work_size) {
  if (!spec_size || !init_size || !work_size) return KPX_NULL_POINTER;
  kpx_dft_spec<T> spec;
  kpx_status status = begin(&spec, n, flag, hint);
  if (status) return status;
  kpx_arena tables, init;
  // Counts the record itself, which kpx_dft_init finds in front of the tables. From here on both
  // run the same lay_out, so the sizes match what it takes.
  tables.take<kpx_dft_spec<T>>(1);
  status = lay_out<T, data>(&spec, flag, &tables, &init);
  if (status) return status;
  // Room for callers whose buffers don't begin at a 64-byte boundary.
  auto with_room = [](int64_t bytes) { return bytes > 0 ? kpx_round_up(bytes) + 64 : 0; };
  // The sums are kept in 64 bits and checked before they are narrowed. The caller's three sizes
  // are written only after this.
  if (with_room(tables.used) > INT32_MAX || with_room(init.used) > INT32_MAX) return KPX_BAD_SIZE;
  *spec_size = int32_t(with_room(tables.used));
  *init_size = int32_t(with_room(init.used));
  *work_size = int32_t(with_room(spec.work_size));
  return KPX_OK;
}

template <class T, kpx_data data>
kpx_status kpx_dft_init(int32_t n, int32_t flag, int32_t hint, kpx_dft_spec<T> *spec, void *init) {
  if (!spec) return KPX_NULL_POINTER;
  kpx_status status = begin(spec, n, flag, hint);
  if (status) return status;
  // Tables start at the first aligned address behind the record. The room added by
  // kpx_dft_get_size pays for the bytes skipped here and in `init`.
  kpx_arena tables{reinterpret_cast<char *>(kpx_align(spec + 1))}, buffer{static_cast<char *>(kpx_align(init))};
  status = lay_out<T, data>(spec, flag, &tables, &buffer);
  // Set last, so that a record whose layout failed doesn't get the kind that the other calls ask
  // for.
  if (!status) spec->kind = kpx_dft_kind<T, data>;
  return status;
}

template <class T, kpx_data data>
kpx_status kpx_dft_create(kpx_dft_spec<T> **out, int32_t n, int32_t flag, int32_t hint) {
  if (!out) return KPX_NULL_POINTER;
  int32_t spec_size, init_size, work_size;
  kpx_status status = kpx_dft_get_size<T, data>(n, flag, hint, &spec_size, &init_size, &work_size);
  if (status) return status;
  // One block holds the record and its tables, so a single kpx_free releases both.
  auto *spec = reinterpret_cast<kpx_dft_spec<T> *>(kpx_malloc(spec_size));
  if (!spec) return KPX_OUT_OF_MEMORY;
  const kpx_work init(nullptr, init_size);
  status = init.missing ? KPX_OUT_OF_MEMORY : kpx_dft_init<T, data>(n, flag, hint, spec, init.start);
  if (status) {
    kpx_free(spec);
    return status;
  }
  // These must follow kpx_dft_init, which clears the whole record. `out` is written only on
  // success.
  spec->owned = 1;
  spec->self = spec;
  *out = spec;
  return KPX_OK;
}

template <class T, kpx_data data> kpx_status kpx_dft_free(kpx_dft_spec<T> *spec) {
  return kpx_release(spec, kpx_dft_kind<T, data>);
}

template <class T, kpx_data data> kpx_status kpx_dft_get_buf_size(const kpx_dft_spec<T> *spec, int32_t *bytes) {
  if (!spec || !bytes) return KPX_NULL_POINTER;
  if (spec->kind != kpx_dft_kind<T, data>) return KPX_WRONG_KIND;
  *bytes = spec->work_size;
  return KPX_OK;
}

// The templates are defined in this source file, so each combination that callers may link to has
// to be instantiated here.
#define SPECS(T, data)                                                                                                 \
  template kpx_status kpx_dft_get_size<T, data>(int32_t, int32_t, int32_t, int32_t *, int32_t *, int32_t *);           \
  template kpx_status kpx_dft_init<T, data>(int32_t, int32_t, int32_t, kpx_dft_spec<T> *, void *);                     \
  template kpx_status kpx_dft_create<T, data>(kpx_dft_spec<T> **, int32_t, int32_t, int32_t);                          \
  template kpx_status kpx_dft_free<T, data>(kpx_dft_spec<T> *);                                                        \
  template kpx_status kpx_dft_get_buf_size<T, data>(const kpx_dft_spec<T> *, int32_t *);
#define EACH_TYPE(T)                                                                                                   \
  SPECS(T, kpx_data::interleaved)                                                                                      \
  SPECS(T, kpx_data::split)                                                                                            \
  SPECS(T, kpx_data::real)
EACH_TYPE(float)
EACH_TYPE(double)

} // namespace zelk

/*
 * Sizes, sets up, runs and releases transforms of 2^order points. The size query and the
 * initialisation walk the same lay_out() over an arena, once without memory to count bytes and
 * once to place the tables behind the spec, so both must take the same blocks in the same order.
 * The compute calls check the spec's kind, get a work buffer and choose by order between
 * straight-line kernels, the medium path and the large one. Longer real data add a pass over the
 * spectrum, after the forward and before the inverse complex transform.
 */
#include "kpx/fft.h"

#include "kpx/fft_kernels.h"
#include "kpx/real_spectrum.h"

namespace zelk {

// Precision and data layout in one number: 4, 5, 6 for interleaved, split and real floats, 7, 8, 9
// for doubles. None is 0, the mark of a released spec.
template <class T, kpx_data data> static constexpr int32_t kind_of = kpx_limits<T>::first_fft_kind + int(data);
template <class T, kpx_data data>
static constexpr int32_t last_order = kpx_limits<T>::last_order + (data == kpx_data::real);

// A real transform runs as a complex one of half the length.
template <kpx_data data> static constexpr int complex_order(int order) { return order - (data == kpx_data::real); }

// Orders that run on tables; those below on straight-line kernels alone.
static constexpr int first_table_order = 7;
static constexpr int last_small_real_order = 4;
// The longest transform whose twiddles come from the built-in sines.
static constexpr int last_short_order = 10;

// Lays out all tables of a spec, and fills them unless the arena only measures.
template <class T, kpx_data data>
static void lay_out(kpx_fft_spec<T> *spec, int order, const kpx_sine_table<T> &sines, kpx_arena *tables) {
  // A real order of 0 gives -1 here, which like every inner order below 7 takes no complex tables.
  const int inner = complex_order<data>(order);
  if (inner > kpx_limits<T>::last_medium_order)
    kpx_fft_large_tables(spec, inner, sines, tables);
  else if (inner >= first_table_order)
    kpx_fft_medium_tables(spec, inner, sines, tables);
  if (data == kpx_data::real && order > last_small_real_order) kpx_fft_real_tables(spec, order, sines, tables);
}

// The order of the checks decides which status a call with several errors gets: orders above 30
// are refused before the pointers are looked at, negative ones and those just past last_order only
// after pointers and flag.
template <class T, kpx_data data> kpx_status kpx_fft_get_size(int32_t order, int32_t flag, int32_t, int32_t *spec_size,
                                                              int32_t *init_size, int32_t *work_size) {
  if (order > 30) return KPX_BAD_ORDER;
  if (!spec_size || !init_size || !work_size) return KPX_NULL_POINTER;
  kpx_fft_spec<T> spec{};
  // This spec is thrown away, so the length of 1 does not matter; only the validity of the flag
  // does.
  if (!kpx_set_scale(&spec, flag, 1)) return KPX_BAD_NORM_FLAG;
  if (order < 0 || order > last_order<T, data>) return KPX_BAD_ORDER;
  kpx_arena tables;
  tables.take<kpx_fft_spec<T>>(1);
  // The arena has no memory, so the empty sine table is never read. The call still sets
  // spec.work_size, which is needed below.
  lay_out<T, data>(&spec, order, {}, &tables);
  *spec_size = int32_t(tables.used + 64);
  // A quarter wave with both its ends: order 11 needs 2048 / 4 + 1 = 513 sines. The 64 bytes on
  // top leave room to move the start to a boundary.
  const int64_t sines = (int64_t(1) << order) / 4 + 1;
  *init_size = order > last_short_order ? int32_t(kpx_round_up(sines * int64_t(sizeof(T))) + 64) : 0;
  *work_size = spec.work_size > 0 ? spec.work_size + 64 : 0;
  return KPX_OK;
}

template <class T, kpx_data data>
kpx_status kpx_fft_init(kpx_fft_spec<T> **out, int32_t order, int32_t flag, int32_t hint, void *memory, void *init) {
  if (!out) return KPX_NULL_POINTER;
  if (order < 0 || order > last_order<T, data>) return KPX_BAD_ORDER;
  if (!memory) return KPX_NULL_POINTER;
  // The spec comes first and its tables follow, as they were measured; the 64 spare bytes of the
  // size cover the shift made here.
  kpx_arena tables{static_cast<char *>(kpx_align(memory))};
  auto *spec = tables.take<kpx_fft_spec<T>>(1);
  *spec = {};
  if (!kpx_set_scale(spec, flag, 1 << order)) return KPX_BAD_NORM_FLAG;
  kpx_sine_table<T> sines = kpx_fft_short_sines<T>();
  // For real data the sines are made for the full order, not the halved one, because the real
  // tables need angles as fine as 2 pi / 2^order. The twiddles are copied out of `init`, and the
  // spec keeps no pointer to it.
  if (order > last_short_order) {
    if (!init) return KPX_NULL_POINTER;
    sines = kpx_fft_make_twiddles(order, static_cast<T *>(kpx_align(init)));
  }
  // Set only after the last check, so that an initialisation that fails after the clearing leaves
  // kind 0, which no compute call accepts.
  spec->kind = kind_of<T, data>;
  spec->order = order;
  spec->hint = hint;
  lay_out<T, data>(spec, order, sines, &tables);
  *out = spec;
  return KPX_OK;
}

template <class T, kpx_data data> kpx_status kpx_fft_get_buf_size(const kpx_fft_spec<T> *spec, int32_t *bytes) {
  if (!spec || !bytes) return KPX_NULL_POINTER;
  if (spec->kind != kind_of<T, data>) return KPX_WRONG_KIND;
  *bytes = spec->work_size > 0 ? spec->work_size + 64 : 0;
  return KPX_OK;
}

template <class T> kpx_status kpx_fft_create_r(kpx_fft_spec<T> **out, int32_t order, int32_t flag, int32_t hint) {
  if (!out) return KPX_NULL_POINTER;
  int32_t spec_size, init_size, work_size;
  kpx_status status = kpx_fft_get_size<T, kpx_data::real>(order, flag, hint, &spec_size, &init_size, &work_size);
  if (status) return status;
  char *memory = kpx_malloc(spec_size);
  if (!memory) return KPX_OUT_OF_MEMORY;
  // Up to order 10 the size is 0 and the initialisation does not look at the buffer.
  kpx_work init(nullptr, init_size);
  kpx_fft_spec<T> *spec;
  status =
      init.missing ? KPX_OUT_OF_MEMORY : kpx_fft_init<T, kpx_data::real>(&spec, order, flag, hint, memory, init.start);
  if (status) {
    kpx_free(memory);
    return status;
  }
  // The spec may begin behind the start of its block, at the next boundary, so the block's own
  // address is kept for kpx_free().
  spec->owned = 1;
  spec->self = memory;
  *out = spec;
  return KPX_OK;
}

template <class T> kpx_status kpx_fft_free_r(kpx_fft_spec<T> *spec) {
  if (kpx_status status = kpx_check(spec, kind_of<T, kpx_data::real>)) return status;
  // A spec in its caller's memory outlives this call, and kind 0 marks it as released. An owned
  // one lies inside the block freed next and must not be touched after that.
  spec->kind = 0;
  if (spec->owned) kpx_free(spec->self);
  return KPX_OK;
}

// ---- computing ----

// The complex transform of 2^order points, scaled as the spec says.
template <class T, kpx_dir dir>
static void transform(const kpx_fft_spec<T> *spec, const T *src, T *dst, int order, T *work) {
  // `order` may be one less than spec->order, while the scale stays that of the whole signal: a
  // real transform of order 8 runs here with order 7, and its 2 << 7 = 256 numbers are multiplied
  // by a scale made for n = 256. The kernel tables have the scaled versions at index 0, hence the
  // negation.
  const bool scaled = kpx_scales<dir>(spec);
  if (order < first_table_order) {
    kpx_small_kernels<T>::order_c[int(dir)][!scaled][order](src, dst, spec->scale);
  } else if (order <= kpx_limits<T>::last_medium_order) {
    kpx_fft_medium_c<T, dir>(spec, src, dst, order, work);
    if (scaled) kpx_mul_const(spec->scale, dst, int64_t(2) << order);
  } else {
    kpx_fft_large_c<T, dir>(spec, src, dst, order, work);
  }
}

template <class T, kpx_dir dir> kpx_status kpx_fft_c(const T *src, T *dst, const kpx_fft_spec<T> *spec, void *work) {
  if (kpx_status status = kpx_check(spec, kind_of<T, kpx_data::interleaved>, src, dst)) return status;
  const kpx_work buffer(work, spec->work_size);
  if (buffer.missing) return KPX_OUT_OF_MEMORY;
  transform<T, dir>(spec, src, dst, spec->order, static_cast<T *>(buffer.start));
  return KPX_OK;
}

template <class T, kpx_dir dir> kpx_status kpx_fft_split(const T *src_re, const T *src_im, T *dst_re, T *dst_im,
                                                         const kpx_fft_spec<T> *spec, void *work) {
  if (kpx_status status = kpx_check(spec, kind_of<T, kpx_data::split>, src_re, src_im, dst_re, dst_im)) return status;
  const kpx_work buffer(work, spec->work_size);
  if (buffer.missing) return KPX_OUT_OF_MEMORY;
  T *scratch = static_cast<T *>(buffer.start);
  const int order = spec->order;
  const bool scaled = kpx_scales<dir>(spec);
  if (order < first_table_order) {
    kpx_small_kernels<T>::order_split[int(dir)][!scaled][order](src_re, src_im, dst_re, dst_im, spec->scale);
  } else if (order <= kpx_limits<T>::last_medium_order) {
    kpx_fft_medium_split<T, dir>(spec, src_re, src_im, dst_re, dst_im, order, scratch);
    if (scaled) {
      // Each array holds one number a point, so the count is half that of interleaved data.
      kpx_mul_const(spec->scale, dst_re, int64_t(1) << order);
      kpx_mul_const(spec->scale, dst_im, int64_t(1) << order);
    }
  } else {
    kpx_fft_large_split<T, dir>(spec, src_re, src_im, dst_re, dst_im, order, scratch);
  }
  return KPX_OK;
}

template <class T> kpx_status kpx_fft_fwd_r(const T *src, T *dst, const kpx_fft_spec<T> *spec, void *work) {
  if (kpx_status status = kpx_check(spec, kind_of<T, kpx_data::real>, src, dst)) return status;
  const int order = spec->order;
  // These kernels need neither tables nor scratch, so they run before a work buffer is sought.
  // Order 5 is the first to go through a complex transform, of 16 points.
  if (order <= last_small_real_order) {
    kpx_small_kernels<T>::order_r[int(kpx_dir::fwd)][!spec->fwd_scaled][order](src, dst, spec->scale);
    return KPX_OK;
  }
  const kpx_work buffer(work, spec->work_size);
  if (buffer.missing) return KPX_OUT_OF_MEMORY;
  // Neighbouring reals are read as one complex number, the even one as its real part. The result
  // in dst is not yet the spectrum of the signal; the next call turns it into that in place.
  transform<T, kpx_dir::fwd>(spec, src, dst, order - 1, static_cast<T *>(buffer.start));
  kpx_real_post(dst, int64_t(1) << (order - 1), spec->real_fwd_twiddles, kpx_fft_real_form<T>(order));
  return KPX_OK;
}

template <class T, kpx_spectrum from>
kpx_status kpx_fft_inv_r(const T *src, T *dst, const kpx_fft_spec<T> *spec, void *work) {
  if (kpx_status status = kpx_check(spec, kind_of<T, kpx_data::real>, src, dst)) return status;
  const int order = spec->order;
  if (order <= last_small_real_order) {
    // The kernels take paired spectra only. They read all input before they store, so the
    // rewritten spectrum may lie in dst.
    if (from == kpx_spectrum::half) src = kpx_half_to_paired(src, dst, 1 << order);
    kpx_small_kernels<T>::order_r[int(kpx_dir::inv)][!spec->inv_scaled][order](src, dst, spec->scale);
    return KPX_OK;
  }
  const kpx_work buffer(work, spec->work_size);
  if (buffer.missing) return KPX_OUT_OF_MEMORY;
  // The mirror image of the forward call: the spectrum is folded into dst first, and the complex
  // transform then runs in place, so src is not read again.
  kpx_real_pre(src, dst, int64_t(1) << (order - 1), spec->real_inv_twiddles, kpx_fft_real_form<T>(order), from);
  transform<T, kpx_dir::inv>(spec, dst, dst, order - 1, static_cast<T *>(buffer.start));
  return KPX_OK;
}

// The templates are defined here alone, so a combination has to be listed to be linked. An inverse
// from `packed`, for one, is not.
#define EACH_DATA(T, data)                                                                                             \
  template kpx_status kpx_fft_get_size<T, data>(int32_t, int32_t, int32_t, int32_t *, int32_t *, int32_t *);           \
  template kpx_status kpx_fft_init<T, data>(kpx_fft_spec<T> **, int32_t, int32_t, int32_t, void *, void *);            \
  template kpx_status kpx_fft_get_buf_size<T, data>(const kpx_fft_spec<T> *, int32_t *);
#define EACH_DIR(T, dir)                                                                                               \
  template kpx_status kpx_fft_c<T, dir>(const T *, T *, const kpx_fft_spec<T> *, void *);                              \
  template kpx_status kpx_fft_split<T, dir>(const T *, const T *, T *, T *, const kpx_fft_spec<T> *, void *);
#define EACH_TYPE(T)                                                                                                   \
  EACH_DATA(T, kpx_data::interleaved)                                                                                  \
  EACH_DATA(T, kpx_data::split)                                                                                        \
  EACH_DATA(T, kpx_data::real)                                                                                         \
  EACH_DIR(T, kpx_dir::fwd)                                                                                            \
  EACH_DIR(T, kpx_dir::inv)                                                                                            \
  template kpx_status kpx_fft_create_r(kpx_fft_spec<T> **, int32_t, int32_t, int32_t);                                 \
  template kpx_status kpx_fft_free_r(kpx_fft_spec<T> *);                                                               \
  template kpx_status kpx_fft_fwd_r(const T *, T *, const kpx_fft_spec<T> *, void *);                                  \
  template kpx_status kpx_fft_inv_r<T, kpx_spectrum::paired>(const T *, T *, const kpx_fft_spec<T> *, void *);         \
  template kpx_status kpx_fft_inv_r<T, kpx_spectrum::half>(const T *, T *, const kpx_fft_spec<T> *, void *);
EACH_TYPE(float)
EACH_TYPE(double)

} // namespace zelk

// Transforms of all lines along an axis, and back.
//
// A commit halves the right-hand side where derivatives are given, as the cosine transforms do with the ends of a line:
// once is enough. Periodic lines go through real DFTs.
#include "core/pde/stage.h"
#include "core/zelk_core_dft.h"
#include "frame/work.h"
#include "simd/passes.h"
#include "zelk_avx2/trans.h"

namespace zelk::pde {

namespace {

template <class T> struct functions;
#define FUNCTIONS(t, T)                                                                                                \
  template <> struct functions<T> {                                                                                    \
    static constexpr auto forward = zelk_pdett_avx2_##t##_forward_trig_transform;                                      \
    static constexpr auto backward = zelk_pdett_avx2_##t##_backward_trig_transform;                                    \
    static constexpr auto dft = zelk_dft_dfti_compute_forward_##t;                                                     \
    static constexpr auto inverse_dft = zelk_dft_dfti_compute_backward_##t;                                            \
    static constexpr auto create = zelk_dft_dfti_create_descriptor_##t##_1d;                                           \
    static constexpr auto transpose = zelk_trans_avx2_zelk_##t##omatcopy;                                              \
  };
FUNCTIONS(d, double)
FUNCTIONS(s, float)

// How lines are transformed. Threads have copies: a transform writes its status to its parameters.
template <class T> struct line_transform {
  using use = functions<T>;
  axis a;
  dfti_node *handle;
  T *params; // tables; of a periodic axis those of a cosine transform over n / 2
  int64_t int_params[20];
  T *room; // n elements for a periodic line

  int64_t trig(decltype(use::forward) transform, T *x) {
    int64_t status;
    transform(x, &handle, int_params, params, &status);
    return status;
  }

  int64_t forward(T *x) {
    if (a.kind == sides::pp) return a.n % 2 ? odd_spectrum(x) : spectrum(x);
    if (a.kind == sides::nn || a.kind == sides::nd) x[0] *= 2;
    if (a.kind == sides::nn || a.kind == sides::dn) x[a.n] *= 2;
    return trig(use::forward, x);
  }

  int64_t backward(T *x) {
    if (a.kind == sides::pp) {
      const int64_t status = a.n % 2 ? use::inverse_dft(&handle, x) : points(x);
      x[a.n] = x[0];
      return status;
    }
    const int64_t status = trig(use::backward, x);
    if (a.kind == sides::dn)
      x[0] = 0;
    else if (a.kind != sides::nn)
      x[a.n] = 0;
    return status;
  }

  // ---- periodic lines: place k gets the real part of X(k) / n, place n - k the imaginary one ----

  struct packed { // spectra of the even and the odd points: pair k begins at 2k
    T *even, *odd, *even_pairs, *odd_pairs;
  };
  packed halves() const {
    const int64_t m = a.n / 2;
    return {room, room + m, room - m % 2, room + m - m % 2};
  }

  int64_t spectrum(T *x) {
    const int64_t n = a.n, m = n / 2;
    const packed p = halves();
    const T scale = T(1) / T(n);
    each_register<T>(0, m, [&]<class V>(V, int64_t j) {
      const split<V> both = load_pairs<V>(x + 2 * j);
      store(p.even + j, scale * both.re);
      store(p.odd + j, scale * both.im);
    });
    const int64_t status = use::dft(&handle, p.even) | use::dft(&handle, p.odd);
    x[0] = p.even[0] + p.odd[0];
    x[m] = p.even[0] - p.odd[0];
    each_register<T>(1, (m + 1) / 2, [&]<class V>(V, int64_t k) {
      const split<V> table = load_pairs<V>(params + 2 * k), u = load_pairs<V>(p.even_pairs + 2 * k),
                     v = load_pairs<V>(p.odd_pairs + 2 * k);
      const V re = v.re * table.re + v.im * table.im, im = v.im * table.re - v.re * table.im;
      store(x + k, u.re + re);
      store_back(x + n - k, u.im + im);
      store_back(x + m - k, u.re - re);
      store(x + m + k, im - u.im);
    });
    if (m % 2 == 0) {
      x[m / 2] = p.even[1];
      x[n - m / 2] = -p.odd[1];
    }
    return status;
  }

  int64_t points(T *x) {
    const int64_t n = a.n, m = n / 2;
    const packed p = halves();
    p.even[0] = x[0] + x[m];
    p.odd[0] = x[0] - x[m];
    each_register<T>(1, (m + 1) / 2, [&]<class V>(V, int64_t k) {
      const split<V> table = load_pairs<V>(params + 2 * k);
      const V re = load<V>(x + k), im = load_back<V>(x + n - k);
      const V other_re = load_back<V>(x + m - k), other_im = load<V>(x + m + k);
      const V u = re - other_re, v = im + other_im;
      store_pairs(p.even_pairs + 2 * k, re + other_re, im - other_im);
      store_pairs(p.odd_pairs + 2 * k, u * table.re - v * table.im, v * table.re + u * table.im);
    });
    if (m % 2 == 0) {
      p.even[1] = 2 * x[m / 2];
      p.odd[1] = -2 * x[n - m / 2];
    }
    const int64_t status = use::inverse_dft(&handle, p.even) | use::inverse_dft(&handle, p.odd);
    each_register<T>(0, m,
                     [&]<class V>(V, int64_t j) { store_pairs(x + 2 * j, load<V>(p.even + j), load<V>(p.odd + j)); });
    return status;
  }

  // With odd n the spectrum stays as the DFT packs it: places 2k - 1 and 2k have X(k).
  int64_t odd_spectrum(T *x) {
    const int64_t status = use::dft(&handle, x);
    for (int64_t j = 0; j < a.n; ++j) x[j] /= T(a.n);
    return status;
  }
};

// The transform of a half doesn't serve an odd length, which gets one of its own.
template <class T> struct odd_descriptor {
  dfti_node *handle = nullptr;
  int32_t make(int64_t n) {
    const int64_t parameters[] = {10, 21}, values[] = {DFT_PACKED, DFT_PERM};
    int32_t status = functions<T>::create(&handle, sizeof(T) == 8 ? DFT_DOUBLE : DFT_SINGLE, DFT_REAL, 1, n);
    for (int i = 0; i < 2; ++i) status = status | zelk_dft_dfti_set_value_intval(&handle, parameters + i, values + i);
    return status ? status : zelk_dft_dfti_commit_descriptor_external(&handle);
  }
  ~odd_descriptor() {
    if (handle) zelk_dft_dfti_free_descriptor_external(&handle);
  }
};

// Whether the commit made the transform that an axis with these sides takes. The caller may have changed them since.
bool is_set_up(const axis &a, const int64_t *int_params, const dfti_node *handle) {
  const bool mixed = a.kind == sides::dn || a.kind == sides::nd;
  const int64_t type = mixed ? 2 : a.kind == sides::nn, n = a.kind == sides::pp ? a.n / 2 : a.n;
  return int_params[0] == n && int_params[5] == type && handle && handle->length == n;
}

// Transforms `outer` matrices one behind the other whose columns are the lines: `columns` of them a matrix. A single
// column is a line of consecutive elements.
template <class T, bool forward>
void transform_lines(pl_stage_ctx *ctx, sides kind, place at, int64_t last, int64_t columns, int64_t outer) {
  if (ctx->status) return;
  const axis a = {kind, committed_length(ctx, at, kind), last + 1};
  const int64_t *const p = ctx->int_params;
  const bool second = at == place::second, periodic = kind == sides::pp;
  const int64_t position = p[periodic ? second ? 27 : 25 : second ? 21 : 19];
  odd_descriptor<T> own;
  line_transform<T> shared = {a,
                              at == place::only ? ctx->handle
                              : second          ? ctx->handle2
                                                : ctx->handle1,
                              params<T>(ctx) + position - 1,
                              {},
                              nullptr};
  const bool may_be_reduced = sizeof(T) == 4 && at != place::only && ctx->reduced;
  std::copy_n(p + (second ? 60 : 40), 20, shared.int_params);
  if (!a.fits(may_be_reduced) || !is_set_up(a, shared.int_params, shared.handle) ||
      (periodic && a.n % 2 && own.make(a.n))) {
    ctx->status = -1;
    return;
  }
  if (own.handle) shared.handle = own.handle;
  if (kind == sides::dn) shared.int_params[5] = 3; // the sine transform of the same tables

  constexpr int64_t together = 64 / sizeof(T); // lines side by side: whole cache lines
  const int64_t stored = a.stored, strips = columns == 1 ? 1 : (columns + together - 1) / together;
  const int64_t length = (a.n + 1 + 15) / 16 * 16 + 4; // of a line in the work area; not a power of two
  std::atomic<bool> failed = false;
  share(ctx, outer * strips, outer * columns * stored, [&](int64_t first, int64_t end) {
    line_transform<T> t = shared;
    const work<T> room = obtain<T>(periodic || columns > 1 ? length * (together + 1) : 0);
    if (!room) {
      failed = true;
      return;
    }
    t.room = room.get() + length * together;
    int64_t status = 0;
    for (int64_t item = first; item < end && !status; ++item) {
      T *const matrix = grid<T>(ctx) + item / strips * stored * columns;
      if (columns == 1) {
        status = forward ? t.forward(matrix) : t.backward(matrix);
        continue;
      }
      const int64_t column = item % strips * together, count = std::min(together, columns - column);
      T *const lines = room.get();
      functions<T>::transpose('R', 'T', stored, count, 1, matrix + column, columns, lines + a.first(), length);
      for (int64_t i = 0; i < count && !status; ++i) {
        T *const x = lines + i * length;
        std::fill(x, x + a.first(), T(0)); // points that aren't stored
        std::fill(x + a.first() + stored, x + a.n + 1, T(0));
        status = forward ? t.forward(x) : t.backward(x);
      }
      functions<T>::transpose('R', 'T', count, stored, 1, lines + a.first(), length, matrix + column, columns);
    }
    if (status) failed = true;
  });
  if (failed) ctx->status = -1;
}

template <class T, bool forward> void along_x_2d(pl_stage_ctx *ctx, sides kind) {
  transform_lines<T, forward>(ctx, kind, place::only, ctx->nx, 1, ctx->ny + 1);
}
template <class T, bool forward> void along_x_3d(pl_stage_ctx *ctx, sides kind) {
  transform_lines<T, forward>(ctx, kind, place::first, ctx->nx, 1, (ctx->ny + 1) * (ctx->nz + 1));
}
template <class T, bool forward> void along_y_3d(pl_stage_ctx *ctx, sides kind) {
  transform_lines<T, forward>(ctx, kind, place::second, ctx->ny, ctx->nx + 1, ctx->nz + 1);
}
template <class T, bool forward> void along_z_3d(pl_stage_ctx *ctx, sides kind) {
  transform_lines<T, forward>(ctx, kind, place::first, ctx->nz, (ctx->nx + 1) * (ctx->ny + 1), 1);
}

} // namespace

} // namespace zelk::pde

using namespace zelk::pde;

#define STAGES(t, T)                                                                                                   \
  ZELK_DEFINE_PDE_STAGE(zelk_pdepl_##t##_ft_2d_, (along_x_2d<T, true>))                                                \
  ZELK_DEFINE_PDE_STAGE(zelk_pdepl_##t##_inv_ft_2d_, (along_x_2d<T, false>))                                           \
  ZELK_DEFINE_PDE_STAGE(zelk_pdepl_##t##_ft_3d_x_, (along_x_3d<T, true>))                                              \
  ZELK_DEFINE_PDE_STAGE(zelk_pdepl_##t##_inv_ft_3d_x_, (along_x_3d<T, false>))                                         \
  ZELK_DEFINE_PDE_STAGE(zelk_pdepl_##t##_ft_3d_y_, (along_y_3d<T, true>))                                              \
  ZELK_DEFINE_PDE_STAGE(zelk_pdepl_##t##_inv_ft_3d_y_, (along_y_3d<T, false>))
STAGES(d, double)
STAGES(s, float)
ZELK_DEFINE_PDE_STAGE(zelk_pdepl_s_ft_3d_z_, (along_z_3d<float, true>))
ZELK_DEFINE_PDE_STAGE(zelk_pdepl_s_inv_ft_3d_z_, (along_z_3d<float, false>))

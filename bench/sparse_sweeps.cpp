// Sweeps over triangles in slices, beyond the caches, against reading as many bytes as must move.
#include "zelk_avx2/sparse_sweeps.h"
#include "bench/support/limits.h"
#include "rounding/products.h"

using namespace zelk;
using namespace zelk::bench;

// 256 MB of full slices with `length` steps that reach back some rows. Those of kind 1 are chains: every row needs the
// one that is solved just before it.
template <class I, class T> struct triangle {
  I slices, rows;
  std::shared_ptr<T> values, inner;
  std::shared_ptr<I> columns, start, steps, masks, kinds;

  triangle(bool upper, I length, I kind)
      : slices((256 << 20) / (8 * length * (sizeof(T) + sizeof(I)))), rows(8 * slices),
        values(buffer<T>(int64_t(rows) * length, 0.01)), inner(buffer<T>(rows, 0.01)),
        columns(array(int64_t(rows) * length)), start(array(slices + 1)), steps(array(slices)), masks(array(rows)),
        kinds(array(slices)) {
    uint64_t state = 1;
    for (I i = 0; i < slices; ++i) {
      start.get()[i + 1] = (i + 1) * length;
      steps.get()[i] = length - 1; // and one that doesn't count
      kinds.get()[i] = kind;
      for (I k = 0; k < 8; ++k) masks.get()[8 * i + k] = upper ? 1 << k >> 1 : 2 << k & 255;
      for (int64_t p = 8 * int64_t(i) * length; p < 8 * int64_t(i + 1) * length; ++p) {
        state = state * 6364136223846793005u + 1442695040888963407u;
        const I column = std::max<I>(0, 8 * i - 1 - (state >> 33) % (20 * length));
        columns.get()[p] = upper ? rows - 1 - column : column;
      }
    }
  }
  double bytes() const {
    return double(rows) * start.get()[1] * (sizeof(T) + sizeof(I)) + double(rows) * (4 * sizeof(T) + sizeof(I));
  }

private:
  static std::shared_ptr<I> array(int64_t n) { return {new I[n](), std::default_delete<I[]>()}; }
};

template <class I, class T, class Kernel>
static void run(benchmark::State &state, bool upper, int kind, Kernel kernel) {
  const triangle<I, T> a(upper, state.range(0), kind);
  auto rhs = buffer<T>(a.rows), x = buffer<T>(a.rows), inverse = buffer<T>(a.rows, 0.5);
  race(
      state, a.bytes(), [&] { kernel(a, rhs.get(), x.get(), inverse.get()); },
      traffic_limit(traffic::reading, a.bytes()));
}

template <class I, class T, class Kernel>
static void add(const std::string &name, bool upper, int kind, Kernel kernel) {
  add_race(name, 20, run<I, T, Kernel>, upper, kind, kernel)->Arg(4)->Arg(16);
}

#define ADD_FORWARD(kernel, T, I, width, kind)                                                                         \
  add<I, T>(#kernel "/" #width "/kind_" #kind, false, kind,                                                            \
            [](const triangle<I, T> &a, const T *rhs, T *x, const T *inverse) {                                        \
              zelk_sparse_##kernel##_##width##_avx2(nullptr, a.slices, 0, a.columns.get(), a.values.get(),             \
                                                    a.start.get(), a.steps.get(), a.masks.get(), nullptr,              \
                                                    a.kinds.get(), a.inner.get(), rhs, x, x, inverse);                 \
            });
#define ADD_BACKWARD(kernel, T, I, width, kind)                                                                        \
  add<I, T>(#kernel "/" #width "/kind_" #kind, true, kind,                                                             \
            [](const triangle<I, T> &a, const T *rhs, T *x, const T *inverse) {                                        \
              const int64_t last = a.rows - 8;                                                                         \
              zelk_sparse_##kernel##_##width##_avx2(nullptr, a.slices, 0, a.columns.get(), a.values.get(),             \
                                                    a.start.get(), a.masks.get() + last, nullptr, a.kinds.get(),       \
                                                    a.inner.get(), rhs + last, x, x + last, inverse + last);           \
            });
#define ADD(letter, T, I, width)                                                                                       \
  ADD_FORWARD(letter##_sv_fwd_ker_n, T, I, width, 0)                                                                   \
  ADD_FORWARD(letter##_sv_fwd_ker_n, T, I, width, 1)                                                                   \
  ADD_FORWARD(letter##_sv_fwd_ker_n_high_opt, T, I, width, 1)                                                          \
  ADD_BACKWARD(letter##_sv_bwd_ker0, T, I, width, 0)                                                                   \
  ADD_BACKWARD(letter##_sv_bwd_ker0, T, I, width, 1)                                                                   \
  ADD_BACKWARD(letter##_sv_bwd_ker0_high_opt, T, I, width, 1)

[[maybe_unused]] static const bool added = [] {
  ADD(s, float, int32_t, i4)
  ADD(d, double, int32_t, i4)
  ADD(c, zelk_complex_float, int32_t, i4)
  ADD(z, zelk_complex_double, int32_t, i4)
  ADD(d, double, int64_t, i8)
  return true;
}();

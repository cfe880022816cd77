// 96 points: 3 * 32, which are coprime, so nothing is multiplied between the two steps. Transforms lie in the lanes.
#include "dense/tile.h"
#include "dft/butterflies/powers.h"
#include "dft/c1d/fixed.h"
#include "simd/transpose.h"

namespace zelk::dft {

// Three points are 32 elements apart; those that begin with every third element are points of the second step.
template <class T, kpx_dir dir> __attribute__((noinline)) static void transform_96(const reg<T> *x, reg<T> *y) {
  using V = reg<T>;
  // The first index is the result of the three point step, the second the place in the 32 point
  // step.
  V rows[3][32];
  const T h = dir == kpx_dir::fwd ? T(sine_third) : -T(sine_third);
  // Times the swapped parts (im, re) this gives (h im, -h re), which is the difference times -i h.
  // Backward h is negative, which turns the other way.
  const V turn = broadcast_pair<V>(h, -h);
#pragma GCC unroll 32
  for (int i = 0; i < 32; ++i) {
    // The index wraps around at 96: for i = 31 the three points are elements 93, 29 and 61.
    const thirds<inum<V>> t({x[3 * i]}, {x[(3 * i + 32) % 96]}, {x[(3 * i + 64) % 96]});
    const V turned = swap_pairs(t.difference.v);
    rows[0][i] = t.sum.v;
    rows[1][i] = fma(turn, turned, t.half.v);
    rows[2][i] = fma(-turn, turned, t.half.v);
  }
  const auto finish = [&]<int j>(std::integral_constant<int, j>) __attribute__((always_inline)) {
    run_network<32, dir>(
        ZELK_EACH(int k) {
          V value = rows[j][k];
          // An empty instruction that claims to change the value. The compiler has to keep it in a
          // register and can't load it again for each use.
          asm("" : "+x"(value));
          return inum<V>{value};
        },
        ZELK_EACH(int k, V value) { y[(64 * j + 33 * k) % 96] = value; }); // j modulo 3 and k modulo 32
  };
  // Each call writes the elements whose index is j modulo 3, so none touches the results of
  // another. For j = 2 and k = 5, (128 + 165) % 96 is 5, which is 2 modulo 3 and 5 modulo 32.
  finish(std::integral_constant<int, 0>());
  finish(std::integral_constant<int, 1>());
  finish(std::integral_constant<int, 2>());
}

// Numbers that lie `distance` apart in the lanes of a register.
template <class C> ZELK_INLINE auto load_apart(const C *p, int64_t distance) {
  using T = real_of<C>;
  // A register holds two pairs of doubles or four pairs of floats. A pair of floats is as wide as
  // one double and is moved as such, without arithmetic.
  if constexpr (sizeof(T) == 8)
    return join(load<reg<T, 2>>(p), load<reg<T, 2>>(p + distance));
  else
    return reg<T>(reg<double>{load<double>(p), load<double>(p + distance), load<double>(p + 2 * distance),
                              load<double>(p + 3 * distance)});
}
template <class C> ZELK_INLINE void store_apart(C *p, int64_t distance, reg<real_of<C>> v) {
  if constexpr (sizeof(C) == 16) {
    store(p, low_half(v));
    store(p + distance, high_half(v));
  } else {
    const auto pairs = reg<double>(v);
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) store(p + i * distance, double(pairs[i]));
  }
}

// Element k of the transforms in the lanes of x[k], and back.
template <class T> static void gather(reg<T> *x, const complex_of<T> *in, int64_t stride, int64_t distance) {
  constexpr int width = abreast<T>;
  for (int k = 0; k < 96; k += width) {
    // With unit stride, neighbouring elements of one transform fill a register. Loading one
    // register from each transform and transposing the square is then enough; other strides need a
    // load for each number.
    if (stride == 1) {
      auto t = load_along<width>(in + k, distance * sizeof *in);
      transpose<2>(t.row);
#pragma GCC unroll 4
      for (int i = 0; i < width; ++i) x[k + i] = t.row[i];
    } else {
#pragma GCC unroll 4
      for (int i = 0; i < width; ++i) x[k + i] = load_apart(in + (k + i) * stride, distance);
    }
  }
}
template <class T> static void scatter(const reg<T> *y, complex_of<T> *out, int64_t stride, int64_t distance) {
  constexpr int width = abreast<T>;
  for (int k = 0; k < 96; k += width) {
    if (stride == 1) {
      // Here the registers themselves are the rows of the square, one register apart. After the
      // transpose, row i belongs to transform i.
      auto t = load_along<width>(reinterpret_cast<const complex_of<T> *>(y + k), sizeof *y);
      transpose<2>(t.row);
#pragma GCC unroll 4
      for (int i = 0; i < width; ++i) store(out + k + i * distance, t.row[i]);
    } else {
#pragma GCC unroll 4
      for (int i = 0; i < width; ++i) store_apart(out + (k + i) * stride, distance, y[k + i]);
    }
  }
}

template <class T, kpx_dir dir>
static void run(const T *in, T *out, const fixed_layout &layout, int64_t count, const T *) {
  using C = complex_of<T>;
  // A whole group is held here before any of it is stored, so in place its transforms may even be
  // interleaved.
  reg<T> x[96], y[96];
  // `count` must be a multiple of `abreast`, since each round handles a full group.
  for (int64_t i = 0; i < count; i += abreast<T>) {
    gather<T>(x, reinterpret_cast<const C *>(in) + i * layout.in_distance, layout.in_stride, layout.in_distance);
    transform_96<T, dir>(x, y);
    scatter<T>(y, reinterpret_cast<C *>(out) + i * layout.out_distance, layout.out_stride, layout.out_distance);
  }
}

// Zero columns and rows tell `make_plan` that there are no factors, so `run` ignores its last
// argument.
template <class T> const fixed_length<T> fixed_lengths<T>::n96 = {96, 0, 0, run<T, kpx_dir::fwd>, run<T, kpx_dir::inv>};
template const fixed_length<float> fixed_lengths<float>::n96;
template const fixed_length<double> fixed_lengths<double>::n96;

} // namespace zelk::dft

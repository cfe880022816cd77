// One dimension by transforms: the engine convolves real lines, one for real data, four for complex ones. A correlation
// is the convolution with x reversed. Two lines that are too long for it go the way of arrays with more dimensions.
#include "conv/copy.h"
#include "kpx/kpx.h"

namespace zelk {

// The elements that z wants of the whole result.
template <class T> static conv_box<const T> wanted(const conv_problem &p, const T *full) {
  const int64_t first = p.start[0] + (p.convolves ? 0 : p.x.shape[0] - 1);
  // Only z's size is taken from this box, so it doesn't matter that complex problems ask for R
  // here while z holds complex elements.
  conv_box<const T> part = dense_box(full + first, box_of<T>(p.z, 1));
  // Decimation becomes the step through the whole result: a convolution with start 1, decimation 2
  // and three outputs reads full[1], full[3] and full[5].
  part.step[0] = p.decimation[0];
  return part;
}

// The output takes nx + ny - 1 elements. Both lengths come from int32_t shapes, so narrowing them
// loses nothing.
template <class R> static bool convolve(const R *x, int64_t nx, const R *y, int64_t ny, R *to) {
  return kpx_conv_real(x, int32_t(nx), y, int32_t(ny), to) == KPX_OK;
}

// T is the type of the caller's elements, R the one that is computed in. Where they differ, the
// copies in and out convert.
template <class T, class R>
static int32_t convolve_real(const conv_problem &p, conv_box<const T> x, conv_box<const T> y) {
  const conv_box<T> z = box_of<T>(p.z, 1);
  const int64_t nx = x.size[0], ny = y.size[0], all = nx + ny - 1;
  work<R> x_copy, y_copy, full;
  // The caller's own array where it will do.
  const auto line = [](work<R> &buffer, const conv_box<const T> &from) -> const R * {
    if constexpr (std::is_same_v<T, R>) {
      // A reversed x has step -1 and is copied, unless the caller's stride was -1 already: then
      // the reversal makes it 1.
      if (from.step[0] == 1) return from.first;
    }
    buffer = obtain<R>(from.size[0]);
    if (buffer) copy_box(dense_box(buffer.get(), from), from);
    return buffer.get();
  };
  const R *const x_line = line(x_copy, x);
  // A failed copy of x skips that of y, so the one test below covers both.
  const R *const y_line = x_line ? line(y_copy, y) : nullptr;
  if (!y_line) return CONV_NO_MEMORY;
  if constexpr (std::is_same_v<T, R>) {
    // With this size check_range leaves only the whole result. For lengths 4 and 3 it has 6
    // elements, the last at 5: start 1 would end at 6 and be refused. So start and decimation need
    // no test.
    if (z.step[0] == 1 && z.size[0] == all)
      return convolve(x_line, nx, y_line, ny, z.first) ? CONV_OK : CONV_TRANSFORM_FAILED;
  }
  full = obtain<R>(all);
  if (!full) return CONV_NO_MEMORY;
  if (!convolve(x_line, nx, y_line, ny, full.get())) return CONV_TRANSFORM_FAILED;
  copy_box<output::result>(z, wanted<R>(p, full.get()));
  return CONV_OK;
}

// Real parts, or imaginary ones, as an array of their own.
template <class T> static auto part_of(const conv_box<T> &box, int part) {
  using Real = real_of<std::remove_const_t<T>>;
  using R = std::conditional_t<std::is_const_v<T>, const Real, Real>;
  // An imaginary part lies one real behind its real part.
  conv_box<R> reals{reinterpret_cast<R *>(box.first) + part, {}, {}};
  for (int d = 0; d < most_dimensions; ++d) {
    reals.size[d] = box.size[d];
    // Steps now count reals: complex elements 3 apart have real parts 6 apart.
    reals.step[d] = 2 * box.step[d];
  }
  return reals;
}

// Four real convolutions make the complex one, as in (1 + 2i)(3 + 4i): 3 - 8 = -5 and 4 + 6 = 10.
// Nothing is written to z before all of them have succeeded.
template <class T, class R>
static int32_t convolve_complex(const conv_problem &p, conv_box<const T> x, conv_box<const T> y) {
  const int64_t nx = x.size[0], ny = y.size[0], all = nx + ny - 1;
  const work<R> x_parts[2] = {obtain<R>(nx), obtain<R>(nx)}, y_parts[2] = {obtain<R>(ny), obtain<R>(ny)};
  const work<R> re = obtain<R>(all), im = obtain<R>(all), other = obtain<R>(all);
  for (const work<R> *buffer : {&x_parts[0], &x_parts[1], &y_parts[0], &y_parts[1], &re, &im, &other}) {
    if (!*buffer) return CONV_NO_MEMORY;
  }
  for (int part : {0, 1}) {
    copy_box(dense_box(x_parts[part].get(), x), part_of(x, part));
    copy_box(dense_box(y_parts[part].get(), y), part_of(y, part));
  }
  const auto product = [&](int of_x, int of_y, const work<R> &to) {
    return convolve(x_parts[of_x].get(), nx, y_parts[of_y].get(), ny, to.get());
  };
  if (!product(0, 0, re) || !product(1, 1, other)) return CONV_TRANSFORM_FAILED;
  // This must come before the next products, because they reuse `other`.
  combine(all, re.get(), other.get(), true);
  if (!product(0, 1, im) || !product(1, 0, other)) return CONV_TRANSFORM_FAILED;
  combine(all, im.get(), other.get());
  const conv_box<T> z = box_of<T>(p.z, 1);
  copy_box<output::result>(part_of(z, 0), wanted<R>(p, re.get()));
  copy_box<output::result>(part_of(z, 1), wanted<R>(p, im.get()));
  return CONV_OK;
}

// Whether the engine has room for the transforms of two lines.
template <class R> static bool fit(int64_t nx, int64_t ny) {
  // For float sums the limit is 134217728 elements. Lengths of 100 and 50 million exceed it, and
  // the shorter one exceeds a quarter of it, so they don't fit; 200 and 30 million do.
  constexpr int64_t longest = sizeof(R) == 4 ? 1 << 27 : 1 << 26;
  return nx + ny - 1 <= longest || std::min(nx, ny) <= longest / 4;
}

template <class T, class S> int32_t conv_line_fft(const conv_problem &p) {
  if (const int32_t status = check_line(p)) return status;
  // The problem is handed on before x is reversed, since conv_box_fft does its own reversal.
  if (!fit<real_of<S>>(p.x.shape[0], p.y.shape[0])) return conv_box_fft<T, S>(p);
  conv_box<const T> x = box_of<const T>(p.x, 1);
  const conv_box<const T> y = box_of<const T>(p.y, 1);
  if (!p.convolves) x = x.reversed();
  if constexpr (is_complex<T>)
    return convolve_complex<T, real_of<S>>(p, x, y);
  else
    return convolve_real<T, S>(p, x, y);
}

// The templates are defined in this source only, so another pair of types needs its own line here
// to link.
template int32_t conv_line_fft<float, float>(const conv_problem &);
template int32_t conv_line_fft<double, double>(const conv_problem &);
template int32_t conv_line_fft<zelk_complex_float, zelk_complex_float>(const conv_problem &);
template int32_t conv_line_fft<zelk_complex_double, zelk_complex_double>(const conv_problem &);
template int32_t conv_line_fft<float, double>(const conv_problem &);
template int32_t conv_line_fft<zelk_complex_float, zelk_complex_double>(const conv_problem &);

} // namespace zelk

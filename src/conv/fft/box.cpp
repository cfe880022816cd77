// Several dimensions by transforms: both operands are padded with zeros, transformed and multiplied. Lines that are too
// long for one transform come here, too, and are cut into sections. A correlation is the convolution with x reversed.
#include <bit>

#include "conv/copy.h"
#include "core/zelk_core_dft.h"

namespace zelk {

static int64_t power_of_two(int64_t least) { return int64_t(std::bit_ceil(uint64_t(least))); }

// Whether transforms of n points are quick, because no factor is a large prime.
static bool is_smooth(int64_t n) {
  for (const int factor : {2, 3, 5, 7, 11, 13, 17, 19}) {
    while (n % factor == 0) n /= factor;
  }
  return n == 1;
}

// The length of a padded dimension with so many elements.
template <class R> static int64_t padded(int rank, int64_t elements) {
  constexpr int64_t longest_of_any_kind = sizeof(R) == 4 ? 1 << 25 : 1 << 24;
  if (rank <= 2 || elements > longest_of_any_kind) return power_of_two(elements);
  const int64_t unit = rank == 3 ? 4 : rank == 4 ? 2 : 1;
  int64_t length = (elements + unit - 1) / unit * unit;
  while (!is_smooth(length)) length += unit;
  return length;
}

// The transforms of arrays of S with certain lengths. Real lines and planes have a spectrum of half the length, which
// lies apart from them; its rows begin where theirs do. All others are complex and transformed in place.
template <class S> struct array_transforms {
  using R = real_of<S>;
  using C = complex_of<R>;
  int rank;
  bool has_halves;
  int64_t length[most_dimensions];
  int64_t points;
  work<R> array;
  work<C> first, second; // spectra
  dfti_node *descriptor = nullptr;

  // Where array elements lie before their transform to this spectrum, and after the transform back.
  conv_box<S> elements_of(const work<C> &spectrum) const {
    conv_box<S> box{reinterpret_cast<S *>(spectrum.get()), {}, {}};
    if (has_halves) box.first = reinterpret_cast<S *>(array.get());
    int64_t distance = is_complex<S> || has_halves ? 1 : 2;
    for (int d = 0; d < most_dimensions; distance *= length[d++]) {
      box.size[d] = length[d];
      box.step[d] = distance;
    }
    return box;
  }
};

static bool succeeded(int32_t status) { return zelk_dft_dftierrorclass(status, DFT_OK); }

// Statuses on the way are looked at when the descriptor is committed.
template <class S> static int32_t prepare(array_transforms<S> &t) {
  constexpr bool single = sizeof(real_of<S>) == 4;
  t.points = 1;
  for (const int64_t n : t.length) {
    if (__builtin_mul_overflow(t.points, n, &t.points)) return CONV_NO_MEMORY;
  }
  t.first = obtain<typename array_transforms<S>::C>(t.points);
  t.second = obtain<typename array_transforms<S>::C>(t.points);
  if (t.has_halves) t.array = obtain<real_of<S>>(t.points);
  if (!t.first || !t.second || (t.has_halves && !t.array)) return CONV_NO_MEMORY;

  const int32_t domain = t.has_halves ? DFT_REAL : DFT_COMPLEX;
  if (t.rank == 1) {
    const auto create = single ? zelk_dft_dfticreatedescriptor_s_1d : zelk_dft_dfticreatedescriptor_d_1d;
    create(&t.descriptor, domain, t.length[0]);
  } else {
    const auto create = single ? zelk_dft_dfticreatedescriptor_s_md : zelk_dft_dfticreatedescriptor_d_md;
    int64_t slowest_first[most_dimensions];
    std::reverse_copy(t.length, t.length + t.rank, slowest_first);
    create(&t.descriptor, domain, t.rank, slowest_first);
  }
  if (t.has_halves) {
    zelk_dft_dftisetvalue(t.descriptor, 11, DFT_OUT_OF_PLACE);
    zelk_dft_dftisetvalue(t.descriptor, 21, DFT_FORMAT_UNSET);
    zelk_dft_dftisetvalue(t.descriptor, 10, DFT_PAIRS);
  }
  zelk_dft_dftisetvalue(t.descriptor, 5, 1.0 / double(t.points));
  return succeeded(zelk_dft_dfticommitdescriptor(t.descriptor)) ? CONV_OK : CONV_TRANSFORM_FAILED;
}

// Zeros wherever a padded array of E isn't going to be written.
template <class E> static void clear_around(E *array, const int64_t *length, const int64_t *written, int64_t points) {
  conv_share(points / length[0], points * int64_t(sizeof(E)), [=](int64_t begin, int64_t end) {
    E *line = array + begin * length[0];
    each_plane(length, begin, end, [&](const int64_t *index, int64_t lines) {
      bool is_inside = true;
      for (int d = 2; d < most_dimensions; ++d) is_inside = is_inside && index[d] < written[d];
      for (int64_t i = index[1]; i < index[1] + lines; ++i, line += length[0]) {
        const int64_t from = is_inside && i < written[1] ? written[0] : 0;
        std::memset(static_cast<void *>(line + from), 0, (length[0] - from) * sizeof(E));
      }
    });
  });
}

template <class T, class S> static bool transform(const array_transforms<S> &t, const conv_box<const T> &from,
                                                  const work<complex_of<real_of<S>>> &to) {
  constexpr int64_t nothing[most_dimensions] = {};
  if (t.has_halves)
    clear_around(t.array.get(), t.length, from.size, t.points);
  else // imaginary parts of real elements are zeros, too
    clear_around(to.get(), t.length, is_complex<S> ? from.size : nothing, t.points);
  copy_box(t.elements_of(to), from);
  return succeeded(t.has_halves ? zelk_dft_dfticomputeforward(t.descriptor, t.array.get(), to.get())
                                : zelk_dft_dfticomputeforward(t.descriptor, to.get()));
}

// The first spectrum becomes the product, and is transformed back.
template <class S> static bool transform_product_back(const array_transforms<S> &t) {
  using C = complex_of<real_of<S>>;
  C *const x = t.first.get();
  const C *const y = t.second.get();
  const int64_t line = t.has_halves ? t.length[0] / 2 + 1 : t.length[0], distance = t.length[0];
  const auto multiply = [=](int64_t begin, int64_t end) {
    each_register<C>(begin, end, [=](auto v, int64_t i) {
      using V = decltype(v);
      store(x + i, times<C>(load<V>(x + i), load<V>(y + i)));
    });
  };
  const int64_t lines = t.points / distance, bytes = t.points * int64_t(sizeof(C));
  if (lines == 1)
    conv_share(line, bytes, multiply);
  else
    conv_share(lines, bytes, [=](int64_t begin, int64_t end) {
      for (int64_t i = begin; i < end; ++i) multiply(i * distance, i * distance + line);
    });
  return succeeded(t.has_halves ? zelk_dft_dfticomputebackward(t.descriptor, x, t.array.get())
                                : zelk_dft_dfticomputebackward(t.descriptor, x));
}

// Puts the wanted part of the whole result into z.
template <class T, class S> static void scatter(const conv_problem &p, conv_box<const S> full) {
  const conv_box<T> z = box_of<T>(p.z, p.rank);
  for (int d = 0; d < most_dimensions; ++d) {
    full.size[d] = z.size[d];
    if (d >= p.rank) continue;
    full.first += (p.start[d] + (p.convolves ? 0 : int64_t(p.x.shape[d]) - 1)) * full.step[d];
    full.step[d] *= p.decimation[d];
  }
  copy_box<output::result>(z, full);
}

template <class S> static conv_box<const S> readable(const conv_box<S> &box) {
  conv_box<const S> same{box.first, {}, {}};
  std::copy_n(box.size, most_dimensions, same.size);
  std::copy_n(box.step, most_dimensions, same.step);
  return same;
}

// A long line in sections, each with the whole short one. Their results overlap.
template <class T, class S> static int32_t convolve_sections(const array_transforms<S> &t, conv_box<const T> line,
                                                             const conv_box<const T> &other, S *full) {
  using R = real_of<S>;
  if (!transform(t, other, t.second)) return CONV_TRANSFORM_FAILED;
  const int64_t overlap = other.size[0] - 1, block = t.length[0] - overlap, end = line.size[0];
  const conv_box<S> result = t.elements_of(t.first);
  for (int64_t i = 0; i < end; i += block, line.first += block * line.step[0]) {
    line.size[0] = std::min(block, end - i);
    if (!transform(t, line, t.first) || !transform_product_back(t)) return CONV_TRANSFORM_FAILED;
    const int64_t old = i > 0 ? overlap : 0;
    combine(old * parts<S>, reinterpret_cast<R *>(full + i), reinterpret_cast<const R *>(result.first));
    std::copy_n(result.first + old, line.size[0] + overlap - old, full + i + old);
  }
  return CONV_OK;
}

template <class T, class S> int32_t conv_box_fft(const conv_problem &p) {
  if (const int32_t status = check_box(p, 1)) return status;
  conv_box<const T> x = box_of<const T>(p.x, p.rank), y = box_of<const T>(p.y, p.rank);
  if (!p.convolves) x = x.reversed();
  array_transforms<S> t;
  t.rank = p.rank;
  t.has_halves = !is_complex<T> && p.rank <= 2;
  for (int d = 0; d < most_dimensions; ++d)
    t.length[d] = d < p.rank ? padded<real_of<S>>(p.rank, x.size[d] + y.size[d] - 1) : 1;

  // Sections are twice as long as the short line, and long enough to be worth a transform.
  work<S> full;
  if (p.rank == 1) {
    if (x.size[0] < y.size[0]) std::swap(x, y);
    const int64_t section = std::max<int64_t>(2 * power_of_two(y.size[0]), 1 << 14);
    if (section < t.length[0]) {
      t.length[0] = section;
      full = obtain<S>(x.size[0] + y.size[0] - 1);
      if (!full) return CONV_NO_MEMORY;
    }
  }

  int32_t status = prepare(t);
  if (!status && full)
    status = convolve_sections(t, x, y, full.get());
  else if (!status && !(transform(t, x, t.first) && transform(t, y, t.second) && transform_product_back(t)))
    status = CONV_TRANSFORM_FAILED;
  if (t.descriptor && !succeeded(zelk_dft_dftifreedescriptor(&t.descriptor))) status = CONV_TRANSFORM_FAILED;
  if (status) return status;
  scatter<T>(p, full ? dense_box<const S>(full.get(), x) : readable(t.elements_of(t.first)));
  return CONV_OK;
}

template int32_t conv_box_fft<float, float>(const conv_problem &);
template int32_t conv_box_fft<double, double>(const conv_problem &);
template int32_t conv_box_fft<zelk_complex_float, zelk_complex_float>(const conv_problem &);
template int32_t conv_box_fft<zelk_complex_double, zelk_complex_double>(const conv_problem &);
template int32_t conv_box_fft<float, double>(const conv_problem &);
template int32_t conv_box_fft<zelk_complex_float, zelk_complex_double>(const conv_problem &);

} // namespace zelk

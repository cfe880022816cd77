// Moves what is given on the sides of a box into the right-hand side.
#include "pde/box.h"
#include "simd/reg.h"

namespace zelk::pde {

// Side points are multiplied too: size() counts steps, so sizes 8 and 4 mean 9 * 5 = 45 values in
// one run.
template <class T> void scale_grid(const box<T> &b, int dimensions, T factor) {
  using V = reg<T>;
  int64_t count = 1, i = 0;
  for (int axis = 0; axis < dimensions; ++axis) count *= b.size(axis) + 1;
  for (; i + lanes<V> <= count; i += lanes<V>) store(b.f + i, factor * load<V>(b.f + i));
  for (; i < count; ++i) b.f[i] *= factor;
}

template <class T> static void clear(const face<T> &s) {
  s.for_rows([&](T *row, const T *, int64_t) {
    for (int64_t i = 0; i < s.width; ++i) row[i * s.step] = 0;
  });
}

template <class T> static void add_given(const face<T> &s, T weight, int64_t inwards) {
  s.for_rows([&](T *row, const T *values, int64_t) {
    for (int64_t i = 0; i < s.width; ++i) {
      T &inner = row[i * s.step + inwards];
      inner = fma(weight, values[i], inner);
    }
  });
}

// At its first and last row, where it meets other sides, a side takes the mean of two rows of values.
template <class T> static void add_derivatives(const face<T> &s, T weight, bool mean_at_ends) {
  // With weight 0.5, a middle row holding 3 adds (0.5 + 0.5) * 3 = 3, while an end row holding 3
  // beside one holding 5 adds 0.5 * (3 + 5) = 4.
  s.for_rows([&](T *row, const T *values, int64_t j) {
    const bool end = mean_at_ends && (j == 0 || j == s.height - 1);
    const T *const next = j ? values - s.width : values + s.width;
    for (int64_t i = 0; i < s.width; ++i) {
      T &f = row[i * s.step];
      f = end ? fma(weight, values[i] + next[i], f) : fma(weight + weight, values[i], f);
    }
  });
}

template <class T> void fold(const box<T> &b, fold_order order, const side_weights<T> *weights) {
  const int dimensions = order == fold_order::plane ? 2 : 3;
  const bool plane = order == fold_order::plane, inner = order == fold_order::inner_points;
  auto for_sides = [&](side_kind kind, auto body) {
    for (int i = 0; i < 2 * dimensions; ++i) {
      const int side = plane ? i ^ 2 : i; // y before x
      if (b.kind(side) == kind) body(side_of(b, dimensions, side), side);
    }
  };
  // In the plane, the y sides are cleared before any folding, the x sides right after their own
  // values are folded in. Space order skips this pass and clears each given side in the main loop
  // only.
  if (!inner && order != fold_order::space) {
    for_sides(given, [&](const face<T> &s, int side) {
      if (!plane || side >= 2) clear(s);
    });
  }
  for (int i = 0; i < 2 * dimensions; ++i) {
    const int side = plane ? i ^ 2 : i;
    const face<T> s = side_of(b, dimensions, side);
    if (b.kind(side) == given) {
      // A grid of inner points has no points on a given side, so the values go onto the row itself
      // instead of its neighbour inwards.
      add_given(s, weights[side].given, inner ? 0 : s.inwards);
      if (!inner && (!plane || side < 2)) clear(s);
    } else if (b.kind(side) == derivative) {
      add_derivatives(s, weights[side].derivative, side < 4);
    }
  }
  // Halving has to wait until all sides are folded in, since it also scales what they added: f = 4
  // with weight 0.5 and value 3 becomes (4 + 3) / 2 = 3.5.
  for_sides(derivative, [](const face<T> &s, int) {
    s.for_rows([&](T *row, const T *, int64_t) {
      for (int64_t i = 0; i < s.width; ++i) row[i * s.step] *= T(0.5);
    });
  });
}

template void scale_grid(const box<float> &, int, float);
template void scale_grid(const box<double> &, int, double);
template void fold(const box<float> &, fold_order, const side_weights<float> *);
template void fold(const box<double> &, fold_order, const side_weights<double> *);

} // namespace zelk::pde

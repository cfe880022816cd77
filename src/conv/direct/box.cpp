// Direct sums in several dimensions. Rows of terms lie along the first dimension, fours of outputs along the second.
// The rows that all four have are summed side by side, position after position in the higher dimensions; the others, or
// all rows of an output that stands alone, are summed as planes, one for each position.
#include "conv/copy.h"
#include "conv/direct/planes.h"

namespace zelk {

// The terms of an output: elements begin to end - 1 of a in every dimension, with those of b from `from` on.
struct conv_window {
  int64_t begin[most_dimensions], end[most_dimensions], from[most_dimensions];
};

template <class T, class S, conv_rows how> struct box_sums {
  using plane = conv_plane<T, S, how>;
  int rank;
  conv_box<const T> a, b;
  conv_box<T> z;
  int64_t offset[most_dimensions], step[most_dimensions];

  void clip(conv_window &w, int d, int64_t k) const {
    const int64_t shift = offset[d] + step[d] * k;
    w.begin[d] = std::max<int64_t>(0, -shift);
    w.end[d] = std::min(a.size[d], b.size[d] - shift);
    w.from[d] = shift + w.begin[d];
  }

  plane first_plane(const conv_window &w) const {
    return {a.at(w.begin),         b.at(w.from),         a.step[1], b.step[1], a.step[0], b.step[0],
            w.end[1] - w.begin[1], w.end[0] - w.begin[0]};
  }
  // Calls body(plane) for the window's rows at every position in the higher dimensions.
  template <class Body> ZELK_INLINE void each_position(plane p, const conv_window &w, const Body &body) const {
    if (rank == 2) return body(p);
    int64_t index[most_dimensions];
    std::copy_n(w.begin, most_dimensions, index);
    for (int d = 2;; d = 2) {
      body(p);
      for (; d < rank; ++d) {
        p.a += a.step[d];
        p.b += b.step[d];
        if (++index[d] < w.end[d]) break;
        p.a -= (w.end[d] - w.begin[d]) * a.step[d];
        p.b -= (w.end[d] - w.begin[d]) * b.step[d];
        index[d] = w.begin[d];
      }
      if (d >= rank) return;
    }
  }

  // Rows begin to end - 1 of a, added to a sum plane by plane. With N for many outputs, the window is the first one's.
  template <class N> N add_planes(N sum, const conv_window &window, int64_t begin, int64_t end) const {
    if (begin >= end) return sum;
    conv_window w = window;
    w.from[1] += begin - w.begin[1];
    w.begin[1] = begin;
    w.end[1] = end;
    each_position(first_plane(w), w, [&](const plane &p) { sum = plus(sum, plane_sums<T, S, how, N>::sum(p)); });
    return sum;
  }
  // An output behind the last four. -0 leaves the first plane as it is.
  template <class N> N one_output(const conv_window &w) const {
    N start{};
    if constexpr (is_complex<T>) start = spread<N>(T{-0.0, -0.0});
    return add_planes(start, w, w.begin[1], w.end[1]);
  }

  // What four outputs have in common along the second dimension.
  struct four_windows {
    conv_window each[4], joint;
    bool has_joint;
  };
  four_windows clip_four(const conv_window &w, int64_t k) const {
    four_windows all{{w, w, w, w}, {}, false};
    for (int q = 0; q < 4; ++q) clip(all.each[q], 1, k + q);
    all.joint = all.each[0];
    all.joint.end[1] = all.each[3].end[1];
    all.has_joint = all.joint.begin[1] < all.joint.end[1];
    return all;
  }
  // The q-th output's own rows, added to the sum of the joint ones.
  template <class N> N add_own_rows(N sum, const four_windows &w, const conv_window &own) const {
    if (!w.has_joint) return add_planes(N{}, own, own.begin[1], own.end[1]);
    return add_planes(add_planes(sum, own, own.begin[1], w.joint.begin[1]), own, w.joint.end[1], own.end[1]);
  }

  // Outputs k to k + 3 of the second dimension.
  using number = lane_number<S>;
  void four_outputs(const conv_window &window, int64_t k, number (&results)[4]) const {
    using terms = four_rows_of_terms<typename plane::A, typename plane::B>;
    const four_windows w = clip_four(window, k);
    const int64_t apart = step[1] * b.step[1];
    typename terms::S sums{};
    if (w.has_joint) {
      each_position(first_plane(w.joint), w.joint, [&](const plane &p) {
        for (int64_t i = 0; i < p.rows; ++i) {
          terms row{p.row_of_a(i), {}};
          for (int q = 0; q < 4; ++q) row.b[q] = {p.row_of_b(i).at + q * apart, p.b_step};
          sums = sum_row<joint_row_order<T, S, how>()>(0, p.length, row, sums);
        }
      });
    }
    for (int q = 0; q < 4; ++q)
      results[q] = add_own_rows(plane_sums<T, S, how, number>::to_number(sums.of[q]), w, w.each[q]);
  }

  // The same for many outputs that follow each other along the first dimension, all of them with whole rows.
  using numbers = lane_sums<S>;
  static constexpr int w = lanes<numbers>;
  template <int many, bool is_short>
  bool fours_in_lanes(const conv_window &window, int64_t k, int64_t outputs, T *to) const {
    constexpr int size = many * w;
    if (outputs < size) return false;
    four_windows all = clip_four(window, k);
    const plane first = first_plane(all.joint);
    const int64_t apart = step[1] * b.step[1], from = window.from[0];
    for (int64_t i = 0; i < outputs; i = next_tile(i, size, outputs)) {
      abreast<numbers, many> sums[4] = {};
      if (all.has_joint) {
        plane start = first;
        start.b += i;
        each_position(
            start, all.joint, [&](const plane &p) __attribute__((always_inline)) {
              for (int64_t row = 0; row < p.rows; ++row)
                add_row<is_short>(sums, p.a + row * p.a_line, p.b + row * p.b_line, apart, p.length);
            });
      }
#pragma GCC unroll 4
      for (int q = 0; q < 4; ++q) {
        conv_window &own = all.each[q];
        const bool has_own = !all.has_joint || own.begin[1] < all.joint.begin[1] || own.end[1] > all.joint.end[1];
#pragma GCC unroll 8
        for (int r = 0; r < many; ++r) {
          numbers sum = sums[q].of[r];
          if (has_own) {
            own.from[0] = from + i + r * w;
            sum = add_own_rows(sum, all, own);
          }
          store_outputs(to + (i + r * w) * z.step[0] + q * z.step[1], z.step[0], sum);
        }
      }
    }
    return true;
  }
  bool outputs_in_lanes(conv_window window, int64_t outputs, T *to) const {
    if (outputs < w) return false;
    const int64_t from = window.from[0];
    for (int64_t i = 0; i < outputs; i = next_tile(i, w, outputs)) {
      window.from[0] = from + i;
      store_outputs(to + i * z.step[0], z.step[0], one_output<numbers>(window));
    }
    return true;
  }

  // The same for outputs of four lines or one. False if they are too few.
  bool in_lanes(conv_window window, int64_t j, bool is_four, int64_t outputs, T *to) const {
    if (!is_four) return outputs_in_lanes(window, outputs, to);
    constexpr int some = is_complex<T> ? 1 : 2, many = !is_complex<T> ? 7 : sizeof(S) == 8 ? 3 : 1;
    if (a.size[0] < w) return fours_in_lanes<some, true>(window, j, outputs, to);
    // Long rows are worth large tiles. What these leave goes into small ones.
    if (a.size[0] >= 4 * w && outputs >= many * w) {
      const int64_t whole = outputs - outputs % (many * w);
      fours_in_lanes<many, false>(window, j, whole, to);
      if (whole == outputs) return true;
      const int64_t next = std::min(whole, outputs - some * w);
      window.from[0] += next;
      to += next * z.step[0];
      outputs -= next;
    }
    return fours_in_lanes<some, false>(window, j, outputs, to);
  }

  // Outputs of the plane at `index`.
  void run_plane(int64_t *index) const {
    conv_window window;
    for (int d = 2; d < most_dimensions; ++d) clip(window, d, index[d]);
    T *const first = z.at(index);
    // Outputs whose rows of terms are whole.
    const int64_t inner = std::max<int64_t>(0, -offset[0]);
    int64_t inner_end = std::min(z.size[0], b.size[0] - a.size[0] - offset[0] + 1);
    if (how != conv_rows::dense || step[0] != 1) inner_end = inner;

    for (int64_t j = 0; j < z.size[1];) {
      const bool is_four = j + 4 <= z.size[1];
      T *const line = first + j * z.step[1];
      if (!is_four) clip(window, 1, j);
      for (int64_t i = 0; i < z.size[0]; ++i) {
        clip(window, 0, i);
        if constexpr (how == conv_rows::dense) {
          T *const to = line + i * z.step[0];
          if (i == inner && in_lanes(window, j, is_four, inner_end - i, to)) {
            i = inner_end - 1;
            continue;
          }
        }
        number results[4];
        if (is_four)
          four_outputs(window, j, results);
        else
          results[0] = one_output<number>(window);
        for (int q = 0; q < (is_four ? 4 : 1); ++q) store_lanes(line + i * z.step[0] + q * z.step[1], results[q]);
      }
      j += is_four ? 4 : 1;
    }
  }

  void run() const {
    int64_t index[most_dimensions] = {};
    for (int d = 0; d < most_dimensions;) {
      run_plane(index);
      for (d = 2; d < most_dimensions && ++index[d] == z.size[d]; ++d) index[d] = 0;
    }
  }
};

template <class T, class S>
static void sum_up(const conv_problem &p, const conv_box<const T> &a, const conv_box<const T> &b, bool reversed) {
  const auto run = [&]<conv_rows how>(std::integral_constant<conv_rows, how>) {
    box_sums<T, S, how> sums{p.rank, a, b, box_of<T>(p.z, p.rank), {}, {}};
    for (int d = 0; d < most_dimensions; ++d) {
      const bool is_there = d < p.rank;
      sums.offset[d] = is_there ? p.start[d] - (reversed ? a.size[d] - 1 : 0) : 0;
      sums.step[d] = is_there ? p.decimation[d] : 1;
    }
    sums.run();
  };
  if (a.step[0] != 1)
    run(std::integral_constant<conv_rows, conv_rows::a_at_steps>{});
  else if (b.step[0] != 1)
    run(std::integral_constant<conv_rows, conv_rows::b_at_steps>{});
  else
    run(std::integral_constant<conv_rows, conv_rows::dense>{});
}

template <class T, class S> int32_t conv_box_direct(const conv_problem &p) {
  if (const int32_t status = check_box(p, 2)) return status;
  conv_box<const T> x = box_of<const T>(p.x, p.rank), y = box_of<const T>(p.y, p.rank);
  work<T> x_copy, y_copy;
  const double nz = double(box_of<T>(p.z, p.rank).count());
  if (p.convolves) {
    if (x.count() > y.count()) std::swap(x, y);
    if (!copy_dense(x_copy, x, true)) return CONV_NO_MEMORY;
    if (!y.is_dense(p.rank) && x.count() * nz > 2.0 * y.count() && !copy_dense(y_copy, y)) return CONV_NO_MEMORY;
  } else if (x.count() * nz >= 2.0 * y.count() && y.count() * nz >= 2.0 * x.count()) {
    if (!x.is_dense(p.rank) && !copy_dense(x_copy, x)) return CONV_NO_MEMORY;
    if (!y.is_dense(p.rank) && !copy_dense(y_copy, y)) return CONV_NO_MEMORY;
  }
  sum_up<T, S>(p, x, y, p.convolves);
  return CONV_OK;
}

template int32_t conv_box_direct<float, float>(const conv_problem &);
template int32_t conv_box_direct<double, double>(const conv_problem &);
template int32_t conv_box_direct<zelk_complex_float, zelk_complex_float>(const conv_problem &);
template int32_t conv_box_direct<zelk_complex_double, zelk_complex_double>(const conv_problem &);
template int32_t conv_box_direct<float, double>(const conv_problem &);
template int32_t conv_box_direct<zelk_complex_float, zelk_complex_double>(const conv_problem &);

} // namespace zelk

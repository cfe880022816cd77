// Copies between arrays of any strides, which convert elements between precisions.
#pragma once

#include <cstring>

#include "conv/operand.h"
#include "core/zelk_core_conv.h"
#include "dense/copies.h"
#include "frame/work.h"
#include "rounding/products.h"

namespace zelk {

// Cuts `count` items into shares, body(begin, end), for as many threads as there are. Small work isn't worth a second
// one.
template <class Body> void conv_share(int64_t count, int64_t bytes, const Body &body) {
  if (bytes < 1 << 19) {
    body(0, count);
    return;
  }
  struct task {
    const Body &body;
    int64_t count;
  } all{body, count};
  zelk_conv_do_parallel(
      [](int32_t index, int32_t shares, void *record) {
        const auto &[work, items] = *static_cast<const task *>(record);
        const auto begin_of = [=](int64_t share) { return int64_t(__int128(items) * share / shares); };
        if (begin_of(index) < begin_of(index + 1)) work(begin_of(index), begin_of(index + 1));
      },
      &all);
}

namespace detail {

// Lines of one plane, from the element at `index` on.
template <output kind, class To, class From> void copy_lines(const conv_box<To> &to, const conv_box<const From> &from,
                                                             const int64_t *index, int64_t lines, int64_t length) {
  To *q = to.at(index);
  const From *p = from.at(index);
  if constexpr (std::is_same_v<To, From>) {
    copy_block<kind>(lines, length, strided<To>(q, to.step[1], to.step[0]),
                     strided<const To>(p, from.step[1], from.step[0]));
  } else {
    using V = reg<real_of<To>, 4>;
    for (int64_t i = 0; i < lines; ++i, q += to.step[1], p += from.step[1]) {
      int64_t j = 0;
      if (to.step[0] == 1 && from.step[0] == 1) {
        constexpr int64_t some = 4 / parts<To>;
        for (; j + some <= length; j += some) store(q + j, load_as<V>(reinterpret_cast<const real_of<From> *>(p + j)));
      }
      for (; j < length; ++j) store(q + j * to.step[0], as<To>(load<From>(p + j * from.step[0])));
    }
  }
}

} // namespace detail

// The lines along the first dimension, all of them one after another: body(index, count) gets some that lie in one
// plane, with the index of their first element.
template <class Body> void each_plane(const int64_t *size, int64_t begin, int64_t end, const Body &body) {
  while (begin < end) {
    int64_t index[most_dimensions] = {}, rest = begin;
    for (int d = 1; d < most_dimensions; rest /= size[d++]) index[d] = rest % size[d];
    const int64_t lines = std::min(size[1] - index[1], end - begin);
    body(index, lines);
    begin += lines;
  }
}

// to = from, two arrays of the same sizes that don't overlap.
template <output kind = output::buffer, class To, class From>
void copy_box(const conv_box<To> &to, const conv_box<const From> &from) {
  const int64_t length = from.size[0], all = from.count(), lines = all / length;
  const int64_t bytes = all * int64_t(sizeof(To));
  if (lines == 1) {
    conv_share(length, bytes, [&](int64_t begin, int64_t end) {
      const int64_t index[most_dimensions] = {begin};
      detail::copy_lines<kind>(to, from, index, 1, end - begin);
    });
    return;
  }
  conv_share(lines, bytes, [&](int64_t begin, int64_t end) {
    each_plane(from.size, begin, end,
               [&](const int64_t *index, int64_t count) { detail::copy_lines<kind>(to, from, index, count, length); });
  });
}

// a = a + b, or a - b, for n numbers.
template <class R> void combine(int64_t n, R *a, const R *b, bool subtracts = false) {
  each_register<R>(0, n, [=](auto v, int64_t i) {
    using V = decltype(v);
    const V x = load<V>(a + i), y = load<V>(b + i);
    store<V>(a + i, subtracts ? x - y : x + y);
  });
}

// Replaces an array by a copy without gaps, reversed in every dimension if asked, for as long as the buffer lives.
// False without memory.
template <class T> bool copy_dense(work<T> &buffer, conv_box<const T> &box, bool reversed = false) {
  buffer = obtain<T>(box.count());
  if (!buffer) return false;
  if (reversed) box = box.reversed();
  copy_box(dense_box(buffer.get(), box), box);
  box = dense_box<const T>(buffer.get(), box);
  return true;
}

} // namespace zelk

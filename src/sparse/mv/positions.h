// y := beta·y + alpha·(some vectors), element by element.
#pragma once

#include <algorithm>

#include "rounding/scaling.h"
#include "rounding/steps.h"
#include "simd/width.h"

namespace zelk::ZELK_WIDTH {

struct positions {
  int64_t begin, end; // of y
  int64_t x_end;      // x has no elements from here on
};
// `count` vectors that lie `step` elements apart.
template <class T> struct vectors_apart {
  const T *first;
  int64_t step, count;
};

// The old y comes first, then the first vector, x, and the other vectors. x may be null. What isn't there isn't added
// as a zero.
template <class T>
static void combine(const positions &at, T alpha, const T *x, T beta, const vectors_apart<T> &vectors, T *y) {
  const bool reads_y = !is_zero(beta);
  const int64_t middle = x ? std::clamp(at.x_end, at.begin, std::max(at.begin, at.end)) : at.begin;
  const auto run = [=](int64_t begin, int64_t end, bool has_x) {
    if (!has_x && vectors.count < 1) return scale_all(end - begin, beta, y + begin);
    each_register<T>(begin, end, [=]<class V>(V, int64_t i) {
      const V by = broadcast_element<V>(alpha);
      bool is_first = !reads_y;
      V sum{};
      if (reads_y) sum = times<T>(broadcast_element<V>(beta), load<V>(y + i));
      const auto add = [&](const T *from) {
        const V term = load<V>(from + i);
        sum = is_first ? times<T>(by, term) : plain_step::add<T, false>(sum, by, term);
        is_first = false;
      };
      if (vectors.count > 0) add(vectors.first);
      if (has_x) add(x);
      for (int64_t k = 1; k < vectors.count; ++k) add(vectors.first + k * vectors.step);
      store(y + i, sum);
    });
  };
  run(at.begin, middle, true);
  run(middle, at.end, false);
}

} // namespace zelk::ZELK_WIDTH

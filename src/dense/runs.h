// Runs of elements that lie side by side, at any address.
#pragma once

#include "rounding/steps.h"

namespace zelk {

// x := factor * x, whatever the factor.
template <class T> void scale_run(int64_t count, const T &factor, T *x) {
  each_register<T>(
      0, count, [=]<class V>(V, int64_t i) { store(x + i, times<T>(broadcast_element<V>(factor), load<V>(x + i))); });
}

// to += factor * from, with all products fused.
template <class T> void add_multiple(int64_t count, const T &factor, const T *from, T *to) {
  each_register<T>(0, count, [=]<class V>(V, int64_t i) {
    store(to + i, plain_step::add<T, false>(load<V>(to + i), broadcast_element<V>(factor), load<V>(from + i)));
  });
}

} // namespace zelk

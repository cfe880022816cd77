// Elements side by side, each in a lane of its own: for loops over rows or columns that know nothing of each other.
//
// N is what a lane holds, or a register of it. Where it is wider than the elements in memory, they are widened on the
// way, and rounded when they go back: load_lanes<reg<double>>(p) takes four floats from a float *. Full registers of
// complex elements have a lane order of their own (simd/split.h), the same in all these functions.
#pragma once

#include <functional>

#include "simd/split.h"

namespace zelk {

// What a lane holds: a number, or both parts of a complex one, each in a register of its own.
template <class T> using lane_number = std::conditional_t<is_complex<T>, split<real_of<T>>, real_of<T>>;

template <class N, class T> ZELK_INLINE N load_lanes(const T *p) {
  if constexpr (!is_complex<N>) {
    return load_as<N>(p);
  } else if constexpr (std::is_same_v<lane_type<real_of<N>>, real_of<T>>) {
    return load_split<real_of<N>>(p);
  } else if constexpr (lanes<N> == 1) {
    const T x = load<T>(p);
    return {x.re, x.im};
  } else {
    using V = real_of<N>;
    const auto *const numbers = reinterpret_cast<const real_of<T> *>(p);
    const V low = load_as<V>(numbers), high = load_as<V>(numbers + lanes<V>);
    return {real_parts(low, high), imaginary_parts(low, high)};
  }
}

template <class N, class T> ZELK_INLINE void store_lanes(T *p, N v) {
  using R = real_of<T>;
  if constexpr (!is_complex<N>) {
    if constexpr (lanes<N> == 1)
      store(p, R(v));
    else
      store(p, convert<reg<R, lanes<N>>>(v));
  } else if constexpr (std::is_same_v<lane_type<real_of<N>>, R>) {
    store_split(p, v);
  } else if constexpr (lanes<N> == 1) {
    store(p, T{R(v.re), R(v.im)});
  } else {
    using narrow = reg<R, lanes<N>>;
    auto *const numbers = reinterpret_cast<R *>(p);
    store(numbers, convert<narrow>(alternate_low(v.re, v.im)));
    store(numbers + lanes<N>, convert<narrow>(alternate_high(v.re, v.im)));
  }
}

// The same element in all lanes.
template <class N, class T> ZELK_INLINE N spread(T x) {
  if constexpr (is_complex<T>)
    return {broadcast<real_of<N>>(x.re), broadcast<real_of<N>>(x.im)};
  else
    return broadcast<N>(x);
}

namespace detail {
template <class V, auto order, class R, int... lane>
ZELK_INLINE V gather(const R *p, int64_t inc, std::integer_sequence<int, lane...>) {
  return V{lane_type<V>(load<R>(p + order(lane) * inc))...};
}
} // namespace detail

// Elements `inc` apart.
template <class N, class T> ZELK_INLINE N gather(const T *p, int64_t inc) {
  constexpr auto all = std::make_integer_sequence<int, lanes<N>>{};
  if constexpr (lanes<N> == 1) {
    return load_lanes<N>(p);
  } else if constexpr (is_complex<T>) {
    using V = real_of<N>;
    const auto *const numbers = reinterpret_cast<const real_of<T> *>(p);
    return {detail::gather<V, parts_order<V>>(numbers, 2 * inc, all),
            detail::gather<V, parts_order<V>>(numbers + 1, 2 * inc, all)};
  } else {
    return detail::gather<N, std::identity{}>(p, inc, all);
  }
}

// Calls work(N{}, i) for rows i, as many as N has lanes: whole registers first, then halves as long as they have
// `smallest` lanes, then single rows.
template <class T, int smallest = 1, int width = full_lanes<lane_number<T>>, class Work>
ZELK_INLINE void in_lanes(int64_t begin, int64_t end, const Work &work) {
  for (; end - begin >= width; begin += width) work(reg<lane_number<T>, width>{}, begin);
  if constexpr (width > 1) in_lanes<T, smallest, (width / 2 < smallest ? 1 : width / 2)>(begin, end, work);
}

} // namespace zelk

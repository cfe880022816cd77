// Products of coordinate matrices: which entries a member uses, and how it rounds what they add. Real types round
// alpha·a and fuse the rest. So do complex ones, as a rule, but some members round more products.
#pragma once

#include "rounding/steps.h"
#include "storage/entries.h"

namespace zelk {

constexpr part used_part(member m) {
  switch (m.kind) {
  case matrix_kind::general:
    return part::all;
  case matrix_kind::diagonal:
    return part::diagonal;
  case matrix_kind::skew:
    return strict_part(m);
  default:
    return read_part(m);
  }
}

// A member for all that doesn't hang on its base: both share their code.
constexpr member without_base(member m) {
  m.base = 0;
  return m;
}

struct complex_form {
  bool rounds_factor; // all products of alpha·a; those of a mirror image, too
  bool half_fused;    // the products with the imaginary part of x are rounded; never those of a mirror image
};

// For products with a vector.
constexpr complex_form vector_form(member m) {
  if (m.is_single()) {
    const bool is_plain = m.kind == matrix_kind::general && !m.is_conjugated();
    return {is_plain || m.kind == matrix_kind::hermitian, is_plain};
  }
  const bool is_symmetric = m.kind == matrix_kind::symmetric || m.kind == matrix_kind::hermitian;
  return {m.kind != matrix_kind::symmetric || m.is_unit(), !is_symmetric || m.is_unit()};
}

// y + t·x
template <class T, class V> ZELK_INLINE V add_by_form(V y, V t, V x, bool half_fused) {
  return half_fused ? add_half_fused<T>(y, x, t) : plain_step::add<T, false>(y, t, x);
}

// y += alpha·x, for unit diagonals: n elements, of which complex ones from `fused` on are half fused.
template <class T> void add_scaled(int64_t n, int64_t fused, T alpha, const T *x, T *y) {
  const auto add = [=]<class V>(V, int64_t i, bool half_fused) __attribute__((always_inline)) {
    store(y + i, add_by_form<T>(load<V>(y + i), broadcast_element<V>(alpha), load<V>(x + i), half_fused));
  };
  fused = std::min(fused, n);
  each_register<T>(0, fused, [=](auto none, int64_t i) { add(none, i, false); });
  each_register<T>(fused, n, [=](auto none, int64_t i) { add(none, i, true); });
}

} // namespace zelk

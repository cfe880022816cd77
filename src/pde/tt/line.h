// A trigonometric transform at work on a line. Each type turns it into one real DFT of length n.
//
// params is the caller's array from its first entry on. Its tables, with m = n / 2:
//   type 0         params[1 + k] = sin(pi k / n), k = 1 .. m
//   types 1 to 5   params[2k] = cos(pi k / n), params[2k + 1] = sin(pi k / n)
//   types 2, 3     params[n + 2 + j] = sin(pi (2j + 1) / 2n), j = 0 .. m - 1
//   types 4, 5     params[n + 2 + j] = sin(pi (2j + 1) / 4n), j = 0 .. n - 1, and those of types 2 and 3 after them
// Spectra are packed: for even n X(0), X(n/2), then each X(k) as two reals; for odd n X(0), then each X(k).
#pragma once

#include <algorithm>

#include "core/zelk_core_dft.h"
#include "frame/work.h"
#include "pde/messages.h"
#include "simd/reg.h"

namespace zelk::pde {

enum tt_status : int64_t { tt_bad_call = -10000, tt_failed = -1000, tt_zero_table = -200, tt_bad_parameter = -100 };

template <class T> struct line {
  T *f;
  int64_t n;
  const T *params;
  dfti_node **handle;
  const int64_t *int_params;
  bool forward;

  int64_t fail(int32_t dft_status) const {
    const int64_t wide = dft_status;
    char text[80] = {};
    zelk_dft_dfti_error_message_external(text, sizeof text, &wide);
    report_transform(1001, int_params, params, text);
    return tt_failed;
  }

  int64_t dft(float *data) const { return checked(zelk_dft_dfti_compute_forward_s(handle, data)); }
  int64_t dft(double *data) const { return checked(zelk_dft_dfti_compute_forward_d(handle, data)); }
  int64_t inverse_dft(float *data) const { return checked(zelk_dft_dfti_compute_backward_s(handle, data)); }
  int64_t inverse_dft(double *data) const { return checked(zelk_dft_dfti_compute_backward_d(handle, data)); }
  int64_t checked(int32_t status) const { return status ? fail(status) : 0; }

  // A caller who spoils the half-step sines is told so by the forward transforms.
  bool has_zeros(const T *half_sines) const {
    if (!forward) return false;
    using V = reg<T>;
    int64_t i = 0;
    auto found = V{} != V{};
    for (; i + lanes<V> <= n / 2; i += lanes<V>) found |= load<V>(half_sines + i) == V{};
    return !_mm256_testz_si256(__m256i(found), __m256i(found)) ||
           std::find(half_sines + i, half_sines + n / 2, T(0)) != half_sines + n / 2;
  }
  int64_t refuse_zeros() const {
    report_transform(4, int_params, params);
    return tt_zero_table;
  }
};

// A second line for types that need one. A short one needs no memory.
template <class T> class second_line {
  static constexpr int64_t short_length = 512;
  alignas(64) T own[short_length];
  work<T> lent;

public:
  T *const data;
  explicit second_line(int64_t n)
      : lent(n > short_length ? obtain<T>(n) : nullptr), data(n > short_length ? lent.get() : own) {}
};

// The types, each for both directions. They return a status, 0 or less.
template <class T> int64_t sine(const line<T> &);                     // 0
template <class T> int64_t cosine(const line<T> &);                   // 1
template <class T, bool sines> int64_t staggered(const line<T> &);    // 2, and 3 for sines
template <class T, bool sines> int64_t quarter_wave(const line<T> &); // 4, and 5 for sines

// Writes a type's tables to params.
template <class T> void make_tables(int64_t n, int64_t type, T *params);

} // namespace zelk::pde

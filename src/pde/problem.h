// A problem as its caller keeps it, and what all kinds of problems share.
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <span>

#include "pde/messages.h"
#include "zelk_avx2/pde.h"

namespace zelk::pde {

enum status : int64_t {
  status_running = -99999,
  status_bad_call = -10000,
  status_transform = -1000,
  status_bad_parameter = -100,
  status_no_step = -2,
};

enum side_kind : int64_t { given, derivative, periodic };

// Where the integer parameters keep what the last commit did, for another one without an init: two entries for each of
// the first four real parameters, and one for each handle. Init and free clear them.
enum kept : int { kept_numbers = 29, kept_transforms = 37, kept_end = 39 };

template <class T> struct problem {
  int64_t *ints;
  T *params;
  int64_t *result;

  void end(int64_t status) const { *result = ints[0] = status; }
  // Reports and ends. The result is false, for checks in a row.
  bool refuse(int64_t code, int64_t status = status_bad_parameter) const {
    report(code, ints, params);
    end(status);
    return false;
  }

  // A commit mode: 0 or 9 for each of three digits.
  bool has_mode() const {
    const int64_t mode = ints[0];
    return mode >= 0 && mode < 1000 && mode % 10 % 9 == 0 && mode / 10 % 10 % 9 == 0 && mode / 100 % 9 == 0;
  }
  T *at(int64_t entry) const { return params + ints[entry] - 1; } // a place that counts from 1

  // A commit replaces lengths by steps, on the sphere also q. Another one takes a number that still stands as the last
  // one left it for what it was before.
  T original(int i) const {
    const int64_t *const kept = ints + kept_numbers + 2 * i;
    return double(params[i]) == std::bit_cast<double>(kept[1]) ? T(std::bit_cast<double>(kept[0])) : params[i];
  }
  void replace(int i, T original, T value) const {
    int64_t *const kept = ints + kept_numbers + 2 * i;
    kept[0] = std::bit_cast<int64_t>(double(original));
    kept[1] = std::bit_cast<int64_t>(double(value));
    params[i] = value;
  }

  // The digits of a commit mode switch stages off; 999 also the checks of sizes.
  bool sets_up() const { return ints[0] % 10 == 0; }
  bool folds() const { return ints[0] / 10 % 10 == 0; }
  bool scales() const { return ints[0] / 100 == 0; }
};

// Turns the length in params[i] into a step.
template <class T> bool make_step(const problem<T> &p, int i, int64_t n, int64_t code) {
  const T length = p.original(i);
  if (length <= 0) return p.refuse(code); // not a NaN
  p.replace(i, length, length / T(n));
  return true;
}

template <class T> T sine(T angle) { return T(std::sin(double(angle))); }

// The eigenvalues of a difference operator: value(sine) for the modes `first` to first + n.
template <class T, class Value>
void make_spectrum(int64_t n, int64_t lower, int64_t upper, int64_t first, T *out, const Value &value) {
  const bool mixed = lower != upper;
  const T unit = T(std::numbers::pi / (lower == periodic ? 1 : mixed ? 4 : 2)), part = T(1) / T(n);
  for (int64_t i = 0; i <= n; ++i) {
    const int64_t mode = first + i;
    out[i] = value(sine((unit * T(mixed ? 2 * mode + 1 : mode)) * part));
  }
}

// An axis that is transformed: the kinds of its sides, and where its things lie in the integer parameters. A periodic
// one has two transforms of half the length, a sine and a cosine transform.
struct transformed_axis {
  int64_t lower, upper, n;
  int spectrum, block, area, second_block, second_area;
  dfti_node **handle, **second_handle; // the same cell: the first descriptor is released, the cosine's stays
  int64_t init_failed = 23, commit_failed = 24, first_init_failed = 10023, first_commit_failed = 10024,
          second_init_failed = 10029, second_commit_failed = 10030;

  bool is_periodic() const { return lower == periodic; }
};

// Sets up all transforms of a problem in its cells, one of which may be missing.
template <class T>
bool set_up(const problem<T> &p, dfti_node **const (&cells)[2], std::span<const transformed_axis> axes);

} // namespace zelk::pde

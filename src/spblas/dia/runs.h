// Products with stored diagonals, seen from the rows of y: a diagonal, or what it mirrors, is a run of rows that take a
// term each. Indices are 64 bits long, so one set of kernels serves both widths.
#pragma once

#include <algorithm>
#include <cstdint>

#include "simd/element.h"

namespace zelk {

// How the value v of an entry joins y with alpha·x. Real types only tell plain, scaled and taken apart, and conjugate
// nothing; for complex ones scaled is the same as plain.
enum class run_term {
  plain,      // y + v·(alpha·x), all products fused
  half_fused, // the products with the imaginary part of v rounded, and alpha·x throughout
  conjugated, // y + conj(v)·(alpha·x), fused
  conjugated_half_fused,
  conjugated_rounded,
  scaled, // y + (alpha·v)·x
  taken,  // y - (alpha·v)·x
  conjugated_taken
};

// Rows from begin to end - 1. Row i takes values[i] and row i + to_x of x.
template <class T> struct diagonal_run {
  int64_t begin, end;
  const T *values;
  int64_t to_x;
  run_term how, how_last; // the latter in dense columns behind the last four
};

// B and C, or x and y, by columns. Columns from `whole` on are those behind the last four.
template <class T> struct dia_columns {
  T alpha;
  const T *b;
  int64_t ldb;
  T *c;
  int64_t ldc;
  int64_t whole, count;
};

// Adds the terms of all runs; every element of C takes them in the order of the runs.
inline constexpr int most_runs = 8;
template <class T> void add_runs(const diagonal_run<T> *runs, int count, const dia_columns<T> &on);

// Gathers runs, since rows that take several at once pay off.
template <class T> struct run_queue {
  const dia_columns<T> on;
  diagonal_run<T> runs[most_runs];
  int count = 0;

  run_queue(const dia_columns<T> &on) : on(on) {}
  void add(const diagonal_run<T> &run) {
    if (run.end <= run.begin) return;
    if (count == most_runs) finish();
    runs[count++] = run;
  }
  void finish() {
    add_runs(runs, count, on);
    count = 0;
  }
};

} // namespace zelk

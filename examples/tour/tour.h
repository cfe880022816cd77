// The tour's stops: each prints a small result held against its definition, and a speed as a share of what one
// thread can do.
#pragma once

#include "bench/support/machine.h"

// One line: what was computed, the library's value, the definition's value. Differences above `allowed` end the tour
// with a failure.
void show(const char *what, double got, double want, double allowed = 0);

// One line: a kernel's speed, in `unit`s of 1e9 a second, and its share of a limit, which does the same amount of work.
void show_speed(const char *what, double work, const char *unit, double kernel_seconds, double limit_seconds);

// The best times of a kernel and of a limit that alternate.
template <class Kernel, class Limit>
void show_race(const char *what, double work, const char *unit, const Kernel &kernel, const Limit &limit) {
  double kernel_best = 1e300, limit_best = 1e300;
  for (int round = 0; round < 7; ++round) {
    limit_best = std::min(limit_best, zelk::bench::seconds(1, limit));
    kernel_best = std::min(kernel_best, zelk::bench::seconds(1, kernel));
  }
  show_speed(what, work, unit, kernel_best, limit_best);
}

#define STOP(visit, name) void visit();
#include "examples/tour/stops.def"
#undef STOP

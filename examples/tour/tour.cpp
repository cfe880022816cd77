// A tour of the library: for each domain a small result held against its definition, and the speed.
#include "examples/tour/tour.h"

#include <cmath>
#include <cstdio>

// Shared by all stops through show(); main turns it into the exit code.
static int failures = 0;

void show(const char *what, double got, double want, double allowed) {
  // A NaN fails this comparison as well, so it counts as wrong.
  const bool right = std::fabs(got - want) <= allowed;
  std::printf("  %-50s %.12g%s\n", what, got, right ? "" : "   WRONG");
  if (!right) std::printf("  %-50s %.12g\n", "  by its definition", want);
  failures += !right;
}

void show_speed(const char *what, double work, const char *unit, double kernel_seconds, double limit_seconds) {
  // Both times are for the same work, so a limit of 1 s against a kernel of 2 s gives 50 %.
  std::printf("  %-50s %.1f G%s/s, %.0f %% of one thread's limit\n", what, work / kernel_seconds * 1e-9, unit,
              100 * limit_seconds / kernel_seconds);
}

int main() {
  // Filled from the same list that tour.h expands into declarations, so the stops run in that
  // list's order.
  struct {
    const char *name;
    void (*visit)();
  } const stops[] = {
#define STOP(visit, name) {name, visit},
#include "examples/tour/stops.def"
#undef STOP
  };
  for (const auto &stop : stops) {
    std::printf("%s\n", stop.name);
    stop.visit();
  }
  std::printf("%s\n", failures ? "Some results are wrong." : "All results agree with their definitions.");
  return failures ? 1 : 0;
}

// Messages of the solvers and the transforms, put together from lines of the core library's catalog.
#pragma once

#include <cstdint>

namespace zelk::pde {

// What a code means, on the screen or in the solvers' log file. Errors are reported only where int_params[1] is set,
// warnings where int_params[2] is.
template <class T> void report(int64_t code, const int64_t *int_params, const T *params);

// The same for a transform, whose codes are its own. `text` is what some of them tell.
template <class T>
void report_transform(int64_t code, const int64_t *int_params, const T *params, const char *text = "");

} // namespace zelk::pde

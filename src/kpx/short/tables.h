// How the tables of kernels are filled: [direction][unscaled][length - 1], or [order]. A kernel is a template
// kernel<T, length, direction, scaled>; lengths 1 and 2 have one for both directions.
#pragma once

#include "kpx/kpx.h"

// Expands one kernel template into nested lists of function pointers. ZELK_KPX_ROWS receives the
// name of a row macro and applies it four times, forward before inverse and scaled before
// unscaled, so [1][0][7] is the scaled inverse kernel of length 8. Lengths 1 and 2 disregard dir
// because their roots are just 1 and -1. The position of an entry is its index, so moving one
// would make callers run a kernel of another length.
#define ZELK_KPX_LENGTHS(kernel, T, dir, scaled)                                                                       \
  {                                                                                                                    \
    kernel<T, 1, kpx_dir::fwd, scaled>, kernel<T, 2, kpx_dir::fwd, scaled>, kernel<T, 3, dir, scaled>,                 \
        kernel<T, 4, dir, scaled>, kernel<T, 5, dir, scaled>, kernel<T, 6, dir, scaled>, kernel<T, 7, dir, scaled>,    \
        kernel<T, 8, dir, scaled>, kernel<T, 9, dir, scaled>, kernel<T, 10, dir, scaled>, kernel<T, 11, dir, scaled>,  \
        kernel<T, 12, dir, scaled>, kernel<T, 13, dir, scaled>, kernel<T, 14, dir, scaled>,                            \
        kernel<T, 15, dir, scaled>, kernel<T, 16, dir, scaled>                                                         \
  }
// The index is the binary logarithm of the length: order 3 is 8 points, order 5 is 32. The real
// kernels use this row and end there.
#define ZELK_KPX_ORDERS_TO_5(kernel, T, dir, scaled)                                                                   \
  {                                                                                                                    \
    kernel<T, 1, kpx_dir::fwd, scaled>, kernel<T, 2, kpx_dir::fwd, scaled>, kernel<T, 4, dir, scaled>,                 \
        kernel<T, 8, dir, scaled>, kernel<T, 16, dir, scaled>, kernel<T, 32, dir, scaled>                              \
  }
// Orders 0 to 6 make seven entries. The complex tables that take this row have eight places, so
// their last pointer stays null.
#define ZELK_KPX_ORDERS_TO_6(kernel, T, dir, scaled)                                                                   \
  {                                                                                                                    \
    kernel<T, 1, kpx_dir::fwd, scaled>, kernel<T, 2, kpx_dir::fwd, scaled>, kernel<T, 4, dir, scaled>,                 \
        kernel<T, 8, dir, scaled>, kernel<T, 16, dir, scaled>, kernel<T, 32, dir, scaled>, kernel<T, 64, dir, scaled>  \
  }

// The four rows of a table.
#define ZELK_KPX_ROWS(row, kernel, T)                                                                                  \
  {                                                                                                                    \
    {row(kernel, T, kpx_dir::fwd, true), row(kernel, T, kpx_dir::fwd, false)}, {                                       \
      row(kernel, T, kpx_dir::inv, true), row(kernel, T, kpx_dir::inv, false)                                          \
    }                                                                                                                  \
  }

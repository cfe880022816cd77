// Executions: fills in what the caller leaves open, and picks the method.
#include "conv/operand.h"

namespace zelk {

using method = int32_t(const conv_problem &);

// By data and sums: complex, double data, double sums.
#define METHODS(name)                                                                                                  \
  {                                                                                                                    \
    {{name<float, float>, name<float, double>}, {name<double, double>, name<double, double>}}, {                       \
      {name<zelk_complex_float, zelk_complex_float>, name<zelk_complex_float, zelk_complex_double>}, {                 \
        name<zelk_complex_double, zelk_complex_double>, name<zelk_complex_double, zelk_complex_double>                 \
      }                                                                                                                \
    }                                                                                                                  \
  }
// The indices are is_complex, double_data and double_sums. Double data with single sums shares the
// entry of double sums: execute refuses that pair for lines, while boxes are computed in double.
static method *const line_direct[2][2][2] = METHODS(conv_line_direct);
static method *const box_direct[2][2][2] = METHODS(conv_box_direct);
static method *const line_fft[2][2][2] = METHODS(conv_line_fft);
static method *const box_fft[2][2][2] = METHODS(conv_box_fft);
#undef METHODS

// Null strides are those of an array without gaps. Of one that no memory could hold, strides from some dimension on are
// 0.
template <class Pointer>
static conv_operand<Pointer> operand(Pointer data, const int32_t *shape, const int32_t *stride, int32_t rank) {
  conv_operand<Pointer> all{data, shape, {}};
  int64_t distance = 1, next;
  for (int d = 0; d < rank; ++d, distance = next) {
    // A shape of 4, 3, 2 gives strides 1, 4, 12. Three dimensions of 2^30 give 1 and 2^30, then
    // the product overflows: the third stride is 0, and so would be those behind it.
    if (__builtin_mul_overflow(distance, shape[d], &next)) distance = next = 0;
    all.stride[d] = stride ? stride[d] : distance;
  }
  return all;
}

// Lines beyond the reach of the one-dimensional transforms are cut, as arrays of higher ranks can be.
static bool is_very_long(const conv_task *task) {
  // Only the mode that asks for transforms by name has its lines cut. With other modes a line
  // stays one-dimensional, whatever its length.
  if (task->mode != CONV_TRANSFORMS) return false;
  return (task->precision == CONV_DOUBLE && task->xshape[0] > 1 << 25) ||
         (task->precision == CONV_SINGLE && task->xshape[0] > 1 << 26);
}

static int32_t execute(const conv_task *task, const void *x, const int32_t *xstride, const void *y,
                       const int32_t *ystride, void *z, const int32_t *zstride) {
  // `ones` has to list every dimension: an element left out would be 0, a decimation that never
  // moves on.
  static constexpr int32_t zeros[most_dimensions] = {}, ones[most_dimensions] = {1, 1, 1, 1, 1, 1, 1};
  const int32_t rank = task->rank <= most_dimensions ? task->rank : 0; // arrays of larger ranks weren't kept
  const bool is_complex = task->domain == CONV_COMPLEX, is_direct = task->mode == CONV_DIRECT;
  const bool double_data = task->precision != CONV_SINGLE, double_sums = task->internal_precision != CONV_SINGLE;
  const bool is_line = rank == 1 && !is_very_long(task);
  if (is_line && double_data && !double_sums) return CONV_BAD_PRECISION;

  // A correlation without a given start begins where one term exists: with 3 elements of x at -2,
  // where x[2] meets y[0]. The problem refers to this array, so it has to live until the method
  // returns.
  int32_t first[most_dimensions] = {};
  for (int d = 0; d < rank; ++d) first[d] = 1 - task->xshape[d];
  // For a direct line, decimation counts as soon as its pointer is set: steps of 1 given by the
  // caller clear the flag too.
  const bool short_indices =
      is_line ? !is_direct || !(is_complex || double_data || double_sums || task->decimation) : is_direct;
  const conv_problem problem{
      .convolves = task->job == CONV_CONVOLUTION,
      .rank = rank,
      .x = operand(x, task->xshape, xstride, rank),
      .y = operand(y, task->yshape, ystride, rank),
      .z = operand(z, task->zshape, zstride, rank),
      .start = task->start                     ? task->start
               : task->job == CONV_CORRELATION ? first
                                               : zeros,
      .decimation = task->decimation ? task->decimation : ones,
      .short_indices = short_indices,
  };
  // A very long line isn't is_line and so goes to box_fft with rank 1. Modes other than
  // CONV_DIRECT take transforms.
  const auto &methods = is_line ? (is_direct ? line_direct : line_fft) : is_direct ? box_direct : box_fft;
  return methods[is_complex][double_data][double_sums](problem);
}

} // namespace zelk

using namespace zelk;

int32_t zelk_conv_avx2_exec(conv_task *task, const void *x, const int32_t *xstride, const void *y,
                            const int32_t *ystride, void *z, const int32_t *zstride) {
  if (!task) return CONV_NULL_POINTER;
  // A failure sticks: later calls return the status stored below without computing anything, as
  // long as the task keeps it.
  if (const int32_t status = conv_task_get_status(task)) return status;
  if (!task->committed) conv_task_commit(task);
  const int32_t status = execute(task, x, xstride, y, ystride, z, zstride);
  conv_task_set_status(task, status);
  return status;
}

int32_t zelk_conv_avx2_execx(conv_task *task, const void *y, const int32_t *ystride, void *z, const int32_t *zstride) {
  // The test in zelk_conv_avx2_exec would come too late, since x_data and xstride are read from
  // the task to make that call.
  if (!task) return CONV_NULL_POINTER;
  return zelk_conv_avx2_exec(task, task->x_data, task->xstride, y, ystride, z, zstride);
}

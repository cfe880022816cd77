/* Convolutions and correlations of arrays with one to seven dimensions.
 *
 * A task says once what is to be computed; it then runs on any number of arrays:
 *
 *   conv_task *task = NULL;
 *   int32_t x_size = 5, y_size = 100, z_size = 104;
 *   zelk_conv_avx2_newtask(&task, CONV_CONVOLUTION, 0, CONV_DIRECT, CONV_REAL, CONV_DOUBLE, 1, &x_size, &y_size,
 *                          &z_size);
 *   zelk_conv_avx2_exec(task, x, NULL, y, NULL, z, NULL);
 *   zelk_conv_avx2_deletetask(&task);
 *
 * With w the whole result, z(k) = w(start + k * decimation) in every dimension:
 *   convolution    w(n) = sum of x(i) * y(n - i), n from 0 to x's size + y's size - 2
 *   correlation    w(n) = sum of x(i) * y(n + i), n from 1 - x's size to y's size - 1
 * Elements outside an array count as 0. Complex elements aren't conjugated.
 *
 * Arrays of sizes, strides, starts and decimations begin with the dimension that varies fastest. Strides count
 * elements. An array's pointer is its lowest address: a dimension with a negative stride begins at the far end. A
 * stride of 0 repeats an element, which only x and y may do. Null stands for arrays without gaps. z must not overlap x
 * or y.
 *
 * Functions return a status. An edit or an execution that fails stops the task: it then answers everything with that
 * status until it is deleted. Executions of one task must not run at the same time; those of different tasks may.
 */
#ifndef ZELK_AVX2_CONV_H
#define ZELK_AVX2_CONV_H

#include "zelk_avx2/types.h"

ZELK_BEGIN

enum conv_status {
  CONV_OK = 0,
  CONV_NO_TASK_MEMORY = -4,
  CONV_NULL_POINTER = -5,
  CONV_BAD_PRECISION = -2000, /* double data with single internal precision, in one dimension */
  CONV_NO_MEMORY = -2001,
  CONV_BAD_SETTING = -2211,
  CONV_FIXED_SETTING = -2212,
  CONV_COPY_FAILED = -2230,
  CONV_RELEASE_FAILED = -2240,
  CONV_BAD_RANK = -2301,
  CONV_BAD_START = -2302,
  CONV_BAD_DECIMATION = -2303, /* below 1, or it leads behind the whole result */
  CONV_BAD_X_SIZE = -2311,
  CONV_BAD_Y_SIZE = -2312,
  CONV_BAD_Z_SIZE = -2313,
  CONV_BAD_Z_STRIDE = -2323,
  CONV_NO_X = -2331,
  CONV_NO_Y = -2332,
  CONV_NO_Z = -2333,
  CONV_TRANSFORM_FAILED = -2800
};

enum { CONV_CONVOLUTION = 1, CONV_CORRELATION = 2 }; /* others correlate, and start at 0 unless told otherwise */
enum { CONV_DIRECT = 1, CONV_TRANSFORMS = 2 };       /* others are transforms, too, but for a single dimension */
enum { CONV_REAL = 1, CONV_COMPLEX = 2 };            /* others are real */
enum { CONV_SINGLE = 1, CONV_DOUBLE = 2 };           /* others are double */

/* What zelk_conv_avx2_edittask changes: a number, or one for each dimension. */
enum conv_setting {
  CONV_SET_MODE = 3,
  CONV_SET_AUX = 4, /* kept for the caller */
  CONV_SET_START = 5,
  CONV_SET_DECIMATION = 6,
  CONV_SET_INTERNAL_PRECISION = 9
};

/* Arrays hold an entry for each dimension. Pointers to them are null where the default holds, else they point into the
 * record. */
typedef struct conv_task conv_task;
struct conv_task {
  int32_t status; /* not 0: the task is stopped */
  int32_t job;
  int32_t aux_code;
  int32_t mode;
  int32_t aux_setting;
  int32_t *start, *decimation; /* 0, or for correlations the first; 1 */
  int32_t domain, precision, internal_precision;
  int32_t rank;
  int32_t *xshape, *yshape, *zshape;
  int32_t *xstride;
  const void *x_data; /* the caller's */
  int32_t start_array[7], decimation_array[7], xshape_array[7], yshape_array[7], zshape_array[7], xstride_array[7];
  int32_t committed; /* executed since the last edit */
  /* Another party's block from zelk_serv_malloc, with functions that return 0 if they succeed: one releases what it
   * refers to, the other one stores a copy of it for a new task. */
  void *internal_data;
  int32_t (*internal_release)(conv_task *task, void *data);
  int32_t (*internal_copy)(conv_task *copy, void **data, void *source);
};

/* Makes a task. x, if it is given, is kept by address and serves zelk_conv_avx2_execx. A rank outside 1 to 7 is refused
 * when the task runs. */
ZELK_EXPORT int32_t zelk_conv_avx2_newtaskx(conv_task **task, int32_t job, int32_t aux_code, int32_t mode,
                                            int32_t domain, int32_t precision, int32_t rank, const int32_t *xshape,
                                            const int32_t *yshape, const int32_t *zshape, const void *x,
                                            const int32_t *xstride);
/* The same without x. */
ZELK_EXPORT int32_t zelk_conv_avx2_newtask(conv_task **task, int32_t job, int32_t aux_code, int32_t mode,
                                           int32_t domain, int32_t precision, int32_t rank, const int32_t *xshape,
                                           const int32_t *yshape, const int32_t *zshape);
ZELK_EXPORT int32_t zelk_conv_avx2_edittask(conv_task *task, int32_t setting, const int32_t *value);
ZELK_EXPORT int32_t zelk_conv_avx2_copytask(conv_task **copy, conv_task *task);
/* Releases the task, stopped or not, and clears the pointer. */
ZELK_EXPORT int32_t zelk_conv_avx2_deletetask(conv_task **task);

/* Computes z. The internal precision of single data can be double: results are then rounded once. Direct sums add their
 * terms in a fixed order, so that they are reproduced bit for bit. */
ZELK_EXPORT int32_t zelk_conv_avx2_exec(conv_task *task, const void *x, const int32_t *xstride, const void *y,
                                        const int32_t *ystride, void *z, const int32_t *zstride);
/* The same with the task's own x. */
ZELK_EXPORT int32_t zelk_conv_avx2_execx(conv_task *task, const void *y, const int32_t *ystride, void *z,
                                         const int32_t *zstride);

ZELK_END

#endif

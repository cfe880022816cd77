/* The stubs through which this library reaches the kernels: a line for each that is called from here, or public under a
 * name of our own, in its domain's list. */
#include "platform/delay_stubs.inc"

	.hidden zelk_kernel_module
#define KERNEL(name) delayed_function name, name, zelk_kernel_module, hidden
#define KERNEL_AS(name, kernel) delayed_function name, kernel, zelk_kernel_module, exported
#include "kernel_functions/vectors.def"
#include "kernel_functions/level2.def"
#include "kernel_functions/gemm.def"
#include "kernel_functions/jit.def"
#include "kernel_functions/lapack.def"
#include "kernel_functions/dft.def"
#include "kernel_functions/pde.def"
#include "kernel_functions/conv.def"
#include "kernel_functions/trans.def"
#include "kernel_functions/sparse.def"

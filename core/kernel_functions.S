/* The stubs through which this library reaches the kernels. */
#include "platform/delay_stubs.inc"

	.hidden zelk_kernel_module
#define KERNEL(name) delayed_function name, name, zelk_kernel_module, hidden
#define KERNEL_AS(name, kernel) delayed_function name, kernel, zelk_kernel_module, exported
#include "kernel_functions.def"
#include "kernel_functions/dft.def"

/* The stubs through which this library reaches the core library: a line for each function that it calls, in its domain's
 * list. core/zelk_core.h and the headers beside it declare them. */
#include "platform/delay_stubs.inc"

	.hidden zelk_core_module
#define CORE(name) delayed_function name, name, zelk_core_module, hidden
#define CORE_EXPORTED(name) delayed_function name, name, zelk_core_module, exported
#define CORE_EXPORTED_AS(name, function) delayed_function name, function, zelk_core_module, exported
#include "core_functions/services.def"
#include "core_functions/vectors.def"
#include "core_functions/level2.def"
#include "core_functions/gemm.def"
#include "core_functions/jit.def"
#include "core_functions/lapack.def"
#include "core_functions/dft.def"
#include "core_functions/conv.def"
#include "core_functions/pde.def"
#include "core_functions/trans.def"
#include "core_functions/sparse.def"

/* The stubs through which this library reaches the core library. */
#include "platform/delay_stubs.inc"

	.hidden zelk_core_module
#define CORE(name) delayed_function name, name, zelk_core_module, hidden
#define CORE_EXPORTED(name) delayed_function name, name, zelk_core_module, exported
#define CORE_EXPORTED_AS(name, function) delayed_function name, function, zelk_core_module, exported
#include "core_functions.def"
#include "core_functions/dft.def"

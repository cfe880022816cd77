// The kernel library, which is loaded from this library's folder when a kernel is first called.
//
// Test programs have the kernels inside them, and still reach this library, and it the kernels in their shared library:
// so every program takes the same road. Both libraries find each other with the same hook.
#include "frame/loading_hook.h"

extern "C" __attribute__((visibility("hidden"))) zelk::platform::delayed_module zelk_kernel_module;
zelk::platform::delayed_module zelk_kernel_module = {"zelk_avx2.3.so", zelk::dll_notify_hook, nullptr};

// The module behind the stubs of core_functions.S.
#include "frame/loading_hook.h"

extern "C" __attribute__((visibility("hidden"))) zelk::platform::delayed_module zelk_core_module;
zelk::platform::delayed_module zelk_core_module = {"zelk_core.3.so", zelk::dll_notify_hook, nullptr};

// Functions of another module that is loaded at the first call of one of them.
//
// A library lists such functions in an assembly file with the macro of delay_stubs.inc, and describes the module they
// live in by a `delayed_module`. Each function then is a stub that jumps to the real one.
#pragma once

#include <cstdint>

#include "platform/module.h"

namespace zelk::platform {

// What happens on the way to a function. Only a notice before loading asks for something: the module to use, or null
// for the system's search by name.
enum delay_notice : uint32_t { delay_start = 0, delay_before_load = 1, delay_before_lookup = 2, delay_end = 3 };

struct delay_load_info {
  const char *module_name;
  const char *function_name;
  module_handle loaded; // null before it is known
  void *function;       // null before it is known
};

using delay_notify_hook = module_handle (*)(uint32_t notice, const delay_load_info *info);

struct delayed_module {
  const char *name;
  delay_notify_hook notify;
  module_handle loaded; // null until the first call
};

} // namespace zelk::platform

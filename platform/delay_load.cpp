// The way from a stub's first call to the function behind it.
#include "platform/delay_load.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>

namespace zelk::platform {

// One for each stub. The stub jumps to `target`, which leads here until the function is known.
struct delayed_function {
  void *target;
  const char *name;
  delayed_module *from;
};

[[noreturn]] static void give_up(const char *what, const delay_load_info &info) {
  std::fprintf(stderr, "zelk: %s: %s, called for %s\n", what, info.module_name, info.function_name);
  std::abort();
}

static module_handle load_by_name(const char *name) {
  char16_t wide[path_limit];
  return widen(name, wide, path_limit) ? load_module(wide) : nullptr;
}

// Threads may come here at the same time, for one function or several: all find the same addresses.
extern "C" __attribute__((visibility("hidden"))) void *zelk_find_delayed_function(delayed_function *function) {
  delayed_module &from = *function->from;
  std::atomic_ref<module_handle> loaded(from.loaded);
  delay_load_info info = {from.name, function->name, loaded, nullptr};
  const auto notify = [&](delay_notice notice) { return from.notify ? from.notify(notice, &info) : nullptr; };

  notify(delay_start);
  if (!info.loaded) {
    info.loaded = notify(delay_before_load);
    if (!info.loaded) info.loaded = load_by_name(from.name);
    if (!info.loaded) give_up("module not found", info);
    loaded = info.loaded;
  }
  notify(delay_before_lookup);
  info.function = function_of_module(info.loaded, function->name);
  if (!info.function) give_up("function not found in the module", info);
  std::atomic_ref<void *>(function->target) = info.function;
  notify(delay_end);
  return info.function;
}

} // namespace zelk::platform

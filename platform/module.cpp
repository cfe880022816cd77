#include "platform/module.h"

#include <dlfcn.h>
#include <limits.h>
#include <link.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <string>

namespace zelk::platform {

// A module's handle is its entry in the run-time linker's list.
static link_map *entry_at(const void *address) {
  Dl_info info;
  link_map *entry = nullptr;
  return dladdr1(address, &info, reinterpret_cast<void **>(&entry), RTLD_DL_LINKMAP) ? entry : nullptr;
}

module_handle module_at(const void *address) { return entry_at(address); }

// Empty on failure.
static std::string full_path(module_handle m) {
  link_map *entry;
  if (!m || dlinfo(m, RTLD_DI_LINKMAP, &entry) != 0) return {};
  // The linker doubles the limit at most: a working folder, and a path in it.
  char text[2 * PATH_MAX];
  if (!*entry->l_name) { // the program itself
    const ssize_t length = readlink("/proc/self/exe", text, sizeof text);
    return length > 0 ? std::string(text, length) : std::string();
  }
  if (*entry->l_name == '/') return entry->l_name;
  // Loaded by a relative path: the linker remembers from where, even if the working folder has changed since.
  if (dlinfo(m, RTLD_DI_ORIGIN, text) != 0) return {};
  const char *slash = std::strrchr(entry->l_name, '/');
  return std::string(text) + "/" + (slash ? slash + 1 : entry->l_name);
}

int module_path(module_handle m, char16_t *buffer, int size, bool resolve_links) {
  std::string path = full_path(m);
  if (resolve_links) {
    char *resolved = realpath(path.c_str(), nullptr);
    path = resolved ? resolved : "";
    std::free(resolved);
  }
  const int length = static_cast<int>(path.size());
  if (!length || size < 1) return 0;
  const int kept = length < size ? length : size - 1;
  for (int i = 0; i < kept; ++i) buffer[i] = static_cast<unsigned char>(path[i]);
  buffer[kept] = 0;
  return length < size ? length : size;
}

static module_handle open_module(const char16_t *path, int flags) {
  char narrow[path_limit];
  int length = 0;
  while (length < path_limit && path[length]) {
    narrow[length] = static_cast<char>(path[length]);
    ++length;
  }
  // The linker would take an empty name for the program itself.
  if (length == 0 || length == path_limit) return nullptr;
  narrow[length] = 0;
  return dlopen(narrow, flags);
}

module_handle loaded_module(const char16_t *path) {
  module_handle m = open_module(path, RTLD_NOW | RTLD_NOLOAD);
  if (m) dlclose(m);
  return m;
}

module_handle load_module(const char16_t *path) { return open_module(path, RTLD_NOW | RTLD_LOCAL); }

void *function_of_module(module_handle m, const char *name) {
  void *function = dlsym(m, name);
  return function && entry_at(function) == m ? function : nullptr;
}

int widen(const char *text, char16_t *buffer, int size) {
  const size_t length = std::strlen(text) + 1;
  if (size < 0 || length > static_cast<size_t>(size)) return 0;
  for (size_t i = 0; i < length; ++i) buffer[i] = static_cast<unsigned char>(text[i]);
  return static_cast<int>(length);
}

} // namespace zelk::platform

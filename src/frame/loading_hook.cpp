#include "frame/loading_hook.h"

#include <immintrin.h>

#include <atomic>
#include <cstring>

namespace zelk {

using platform::module_handle;
using platform::path_limit;

// The sibling run-time libraries: their files, and their folders seen from ours.
static constexpr char threading_file[] = "threading_runtime.so";
static constexpr char threading_place[] = "../threading/";
static constexpr char openmp_file[] = "openmp_runtime.so";
static constexpr char openmp_place[] = "../openmp/";

// Written under the lock until they are known, only read afterwards. Each ends in a slash.
static char16_t own_folder[path_limit];
static char16_t threading_folder[path_limit];
static char16_t openmp_folder[path_limit];
static int32_t folder_known;
static std::atomic<uint32_t> folder_lock;

char16_t *dll_path_join(char16_t *path, const char16_t *folder, const char *name) {
  if (!name) return nullptr;
  int length = 0;
  while (folder[length]) {
    if (length == path_limit - 1) return nullptr;
    path[length] = folder[length];
    ++length;
  }
  char16_t wide[path_limit];
  if (!platform::widen(name, wide, path_limit)) wide[0] = 0;
  for (const char16_t *next = wide; *next && length < path_limit - 1; ++next) path[length++] = *next;
  path[length] = 0;
  return path;
}

int32_t dll_folder_init() {
  if (folder_known) return 1;
  const module_handle own = platform::module_at(reinterpret_cast<const void *>(&dll_folder_init));
  if (!own) return 0;
  const int length = platform::module_path(own, own_folder, path_limit);
  if (length == 0 || length >= path_limit) return 0;
  int end = length;
  while (end > 0 && own_folder[end - 1] != '/') --end;
  own_folder[end] = 0;
  folder_known = 1;
  dll_path_join(threading_folder, own_folder, threading_place);
  dll_path_join(openmp_folder, own_folder, openmp_place);
  return folder_known;
}

static bool begins_with(const char *text, const char *start) { return !std::strncmp(text, start, std::strlen(start)); }

static module_handle load_from(const char16_t *folder, const char *name) {
  char16_t path[path_limit];
  return dll_path_join(path, folder, name) ? platform::load_module(path) : nullptr;
}

module_handle dll_notify_hook(uint32_t notice, const platform::delay_load_info *info) {
  if (notice != platform::delay_before_load) return nullptr;
  const char *name = info->module_name;
  if (!name) return nullptr;
  const char16_t *sibling_folder = nullptr;
  if (begins_with(name, threading_file))
    sibling_folder = threading_folder;
  else if (begins_with(name, openmp_file))
    sibling_folder = openmp_folder;
  else if (!begins_with(name, "zelk_"))
    return nullptr;

  while (folder_lock.exchange(1, std::memory_order_acquire)) _mm_pause();
  const int32_t known = dll_folder_init();
  folder_lock.store(0, std::memory_order_release);
  if (!known) return nullptr;

  if (sibling_folder) {
    char16_t path[path_limit];
    if (dll_path_join(path, sibling_folder, name)) {
      if (module_handle loaded = platform::loaded_module(path)) return loaded;
      if (module_handle loaded = platform::load_module(path)) return loaded;
    }
  }
  return load_from(own_folder, name);
}

} // namespace zelk

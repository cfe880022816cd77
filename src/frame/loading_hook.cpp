/*
 * Steers the delayed loading of companion libraries to folders derived from where this library
 * itself lies. The hook sorts a module by the start of its name, has the folders found on first
 * use, and then tries full paths one after another. The folders are shared static buffers, filled
 * once under a spin lock and published by an atomic flag, so they may be read only after
 * dll_folder_init has returned 1. A null answer hands the module back to the system's search.
 */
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
static char16_t file_folder[path_limit]; // where our file lies, if we were loaded through a link
static char16_t threading_folder[path_limit];
static char16_t openmp_folder[path_limit];
static std::atomic<int32_t> folder_known;
static std::atomic<uint32_t> folder_lock;

char16_t *dll_path_join(char16_t *path, const char16_t *folder, const char *name) {
  if (!name) return nullptr;
  int length = 0;
  while (folder[length]) {
    // One place is kept for the terminator. On this return path has been partly written and has no
    // end, so callers must not use it.
    if (length == path_limit - 1) return nullptr;
    path[length] = folder[length];
    ++length;
  }
  char16_t wide[path_limit];
  // A name that can't be widened counts as empty, and the result is the folder alone.
  if (!platform::widen(name, wide, path_limit)) wide[0] = 0;
  for (const char16_t *next = wide; *next && length < path_limit - 1; ++next) path[length++] = *next;
  path[length] = 0;
  return path;
}

static bool find_folder(module_handle own, bool resolve_links, char16_t *folder) {
  int end = platform::module_path(own, folder, path_limit, resolve_links);
  // A length that reaches the limit would put the terminator below outside the buffer or stand for
  // a cut path.
  if (end == 0 || end >= path_limit) return false;
  while (end > 0 && folder[end - 1] != '/') --end;
  // Keeps the slash: "/opt/lib/a.so" becomes "/opt/lib/". A path without a slash becomes empty.
  folder[end] = 0;
  return true;
}

int32_t dll_folder_init() {
  if (folder_known.load(std::memory_order_acquire)) return 1;
  // The linker has a lock of its own, under which it may call us: ask it before taking ours.
  char16_t folder[path_limit], behind_links[path_limit];
  const module_handle own = platform::module_at(reinterpret_cast<const void *>(&dll_folder_init));
  if (!own || !find_folder(own, false, folder)) return 0;
  // This folder is only a second choice, so failing to find it isn't an error; the empty string
  // tells the hook to skip it.
  if (!find_folder(own, true, behind_links)) behind_links[0] = 0;

  while (folder_lock.exchange(1, std::memory_order_acquire)) _mm_pause();
  // Another thread may have filled the folders while this one searched or waited for the lock.
  if (!folder_known) {
    std::memcpy(own_folder, folder, sizeof folder);
    std::memcpy(file_folder, behind_links, sizeof behind_links);
    // These joins can't return null, as own_folder was checked to end within the limit.
    dll_path_join(threading_folder, own_folder, threading_place);
    dll_path_join(openmp_folder, own_folder, openmp_place);
    // Must come after all folders are written: whoever reads 1 at the top skips the lock and
    // relies on them being complete.
    folder_known.store(1, std::memory_order_release);
  }
  folder_lock.store(0, std::memory_order_release);
  return 1;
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
  // Only the start is compared, so a name with something after ".so" matches too.
  if (begins_with(name, threading_file))
    sibling_folder = threading_folder;
  else if (begins_with(name, openmp_file))
    sibling_folder = openmp_folder;
  else if (!begins_with(name, "zelk_"))
    return nullptr;

  // The pointer chosen above is the address of a static buffer, whose contents may only now be
  // filled in.
  if (!dll_folder_init()) return nullptr;

  if (sibling_folder) {
    char16_t path[path_limit];
    if (dll_path_join(path, sibling_folder, name)) {
      // A sibling that the process already has from this path is used before another load is
      // tried.
      if (module_handle loaded = platform::loaded_module(path)) return loaded;
      if (module_handle loaded = platform::load_module(path)) return loaded;
    }
  }
  // Also the fallback for siblings that weren't found in their own folder.
  if (module_handle loaded = load_from(own_folder, name)) return loaded;
  return file_folder[0] ? load_from(file_folder, name) : nullptr;
}

} // namespace zelk

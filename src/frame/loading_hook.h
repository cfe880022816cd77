// Where the library's companions are loaded from: its own folder.
#pragma once

#include <cstdint>

#include "platform/delay_load.h"

namespace zelk {

// Answers the notice before loading with the module of that name from the folder where it belongs; null leaves the
// module to the system's search, and every other notice to its default.
platform::module_handle dll_notify_hook(uint32_t notice, const platform::delay_load_info *info);

// Finds the library's own folder and those of its siblings, once: 1 when they are known, 0 when not.
int32_t dll_folder_init();

// Writes folder + name, cut to the path limit, and returns the buffer; null when the folder alone exceeds the limit or
// there is no name.
char16_t *dll_path_join(char16_t *path, const char16_t *folder, const char *name);

} // namespace zelk

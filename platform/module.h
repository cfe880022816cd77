// Loading modules and finding their files. A module is a shared library or the program itself.
//
// Paths are wide strings in buffers of `path_limit` characters, the terminator included. A wide character holds one
// byte of the path, so that every path survives the way there and back whatever its encoding.
#pragma once

namespace zelk::platform {

using module_handle = void *;

inline constexpr int path_limit = 260;

// The module that holds an address, or null. No reference is taken.
module_handle module_at(const void *address);

// Writes the full path of the module's file, cut to the buffer, and returns its length; `size` when it was cut, and 0
// on failure. With `resolve_links`, the path of the file that symbolic links lead to.
int module_path(module_handle m, char16_t *buffer, int size, bool resolve_links = false);

// The module loaded from this path, or null. No reference is taken.
module_handle loaded_module(const char16_t *path);

// Loads a module, or finds it loaded. A path without a slash is searched for in the system's way. Null on failure; a
// path beyond the limit is one.
module_handle load_module(const char16_t *path);

// A function that the module itself defines, or null. What only its dependencies have doesn't count.
void *function_of_module(module_handle m, const char *name);

// Widens a text with its terminator and returns the number of characters written, 0 when the buffer is too small.
int widen(const char *text, char16_t *buffer, int size);

} // namespace zelk::platform

// What the allocator does for the core library alone.
#pragma once

#include <cstddef>

// The calling thread's next allocation of up to so many bytes gets this memory, so that it can't fail. Its release does
// nothing. Null takes back what was lent.
void zelk_core_lend_memory(void *block, size_t bytes);

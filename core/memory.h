// What the allocator does for the core library alone.
#pragma once

// The calling thread's next allocation gets this memory, whatever it asks for, so that it can't fail. Its release does
// nothing. Null takes back what was lent.
void zelk_core_lend_memory(void *block);

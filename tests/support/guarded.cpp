#include "tests/support/guarded.h"

#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>

namespace zelk::test {

// Large vectors come and go with every case: keep their pages, which the system would clear anew each time.
static const bool keeps_pages = mallopt(M_MMAP_THRESHOLD, 1 << 30) && mallopt(M_TRIM_THRESHOLD, 1 << 30);

static size_t page() {
  static const size_t size = sysconf(_SC_PAGESIZE);
  return size;
}

static size_t whole_pages(size_t bytes) { return (bytes + page() - 1) / page() * page(); }

void *map_guarded(size_t bytes) {
  size_t usable = whole_pages(bytes);
  char *start =
      static_cast<char *>(mmap(nullptr, usable + page(), PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  if (start == MAP_FAILED || mprotect(start + usable, page(), PROT_NONE) != 0) std::abort();
  return start + usable - bytes;
}

void unmap_guarded(void *data, size_t bytes) {
  char *end = static_cast<char *>(data) + bytes;
  size_t usable = whole_pages(bytes);
  munmap(end - usable, usable + page());
}

} // namespace zelk::test

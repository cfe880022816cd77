#include "tests/support/guarded.h"

#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>
#include <map>
#include <mutex>
#include <vector>

namespace zelk::test {

// Large vectors come and go with every case: keep their pages, which the system would clear anew each time.
static const bool keeps_pages = mallopt(M_MMAP_THRESHOLD, 1 << 30) && mallopt(M_TRIM_THRESHOLD, 1 << 30);

static size_t page() {
  static const size_t size = sysconf(_SC_PAGESIZE);
  return size;
}

static size_t whole_pages(size_t bytes) { return (bytes + page() - 1) / page() * page(); }

namespace {

// Arrays that were released, by their pages: mapping fresh ones would take most of the time of many tests.
struct spare_arrays {
  std::mutex lock;
  std::map<size_t, std::vector<char *>> by_size;
  size_t kept = 0;
  static constexpr size_t most = 256 << 20;
};

} // namespace

static spare_arrays &spares() {
  static auto *all = new spare_arrays; // arrays may outlive everything static
  return *all;
}

static char *reused(size_t usable) {
  spare_arrays &all = spares();
  std::lock_guard guard(all.lock);
  const auto found = all.by_size.find(usable);
  if (found == all.by_size.end() || found->second.empty()) return nullptr;
  char *start = found->second.back();
  found->second.pop_back();
  all.kept -= usable;
  return start;
}

void *map_guarded(size_t bytes) {
  const size_t usable = whole_pages(bytes);
  char *start = reused(usable);
  if (start) {
    std::memset(start, 0, usable);
    return start + usable - bytes;
  }
  start =
      static_cast<char *>(mmap(nullptr, usable + page(), PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  if (start == MAP_FAILED || mprotect(start + usable, page(), PROT_NONE) != 0) std::abort();
  return start + usable - bytes;
}

void unmap_guarded(void *data, size_t bytes) {
  const size_t usable = whole_pages(bytes);
  char *start = static_cast<char *>(data) + bytes - usable;
  spare_arrays &all = spares();
  std::lock_guard guard(all.lock);
  if (all.kept + usable > all.most) {
    munmap(start, usable + page());
    return;
  }
  all.kept += usable;
  all.by_size[usable].push_back(start);
}

} // namespace zelk::test

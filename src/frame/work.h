// Work memory from the core library, released when its owner goes out of scope. Null when there is none.
#pragma once

#include <memory>

#include "core/zelk_core.h"

namespace zelk {

struct release_work {
  void operator()(void *block) const { zelk_serv_deallocate(block); }
};
template <class T> using work = std::unique_ptr<T[], release_work>;

// `count` elements at a multiple of `alignment`, a power of two. A count that is negative, or too large for memory, is
// refused.
template <class T> work<T> obtain(int64_t count, int alignment = 128) {
  size_t bytes;
  if (__builtin_mul_overflow(count, sizeof(T), &bytes)) return nullptr;
  return work<T>(static_cast<T *>(zelk_serv_allocate(bytes, alignment)));
}

} // namespace zelk

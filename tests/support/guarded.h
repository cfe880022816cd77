// Arrays whose last element touches an unreadable page: a kernel that reads or writes one element too far crashes at
// once, at full speed. Every array that a kernel gets in a test is one of these.
#pragma once

#include <cstddef>
#include <cstring>
#include <span>
#include <type_traits>
#include <vector>

namespace zelk::test {

void *map_guarded(size_t bytes);
void unmap_guarded(void *data, size_t bytes);

// n elements of T. With `odd_bytes` the array begins that many bytes before its natural place, so that it is not
// aligned to its element, and as many unused bytes lie behind it.
template <class T> class guarded {
  static_assert(std::is_trivially_copyable_v<T>);

public:
  explicit guarded(size_t n, size_t odd_bytes = 0)
      : count(n), odd(odd_bytes), block(static_cast<char *>(map_guarded(n * sizeof(T) + odd))) {}
  guarded(const std::vector<T> &values, size_t odd_bytes = 0) : guarded(values.size(), odd_bytes) {
    if (count) std::memcpy(data(), values.data(), count * sizeof(T));
  }
  guarded(const guarded &other) : guarded(other.count, other.odd) {
    if (count) std::memcpy(data(), other.data(), count * sizeof(T));
  }
  guarded &operator=(const guarded &) = delete;
  ~guarded() { unmap_guarded(block, count * sizeof(T) + odd); }

  T *data() { return reinterpret_cast<T *>(block); }
  const T *data() const { return reinterpret_cast<const T *>(block); }
  operator T *() { return data(); }
  operator const T *() const { return data(); }
  size_t size() const { return count; }
  // Safe at any address.
  std::vector<T> values() const {
    std::vector<T> all(count);
    if (count) std::memcpy(all.data(), data(), count * sizeof(T));
    return all;
  }

private:
  size_t count, odd;
  char *block;
};

} // namespace zelk::test

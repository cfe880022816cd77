#include "dft/lines/lines.h"

#include <algorithm>

#include "dense/copies.h"
#include "kpx/kpx.h"

namespace zelk::dft {

namespace {

// A buffer's share for one line: whole cache lines, and not a large power of two, or the lines of a block would all
// want the same places of the first cache.
int64_t room_for(int64_t bytes) {
  const int64_t room = (bytes + 63) / 64 * 64;
  return room % 1024 == 0 ? room + 64 : room;
}

// Numbers are only moved, so their bytes decide.
template <class T> void copy(int64_t count, int64_t length, const line_set &to, const line_set &from) {
  if (count == 1 && length <= 48) { // sooner moved than a block is taken apart
    for (int64_t i = 0; i < length; ++i) store(to.p + i * to.step, load<T>(from.p + i * from.step));
    return;
  }
  const auto matrix = [](const line_set &set) {
    return strided<T>(reinterpret_cast<T *>(set.p), 0).with(set.distance, set.step);
  };
  copy_block<output::buffer, T>(count, length, matrix(to), matrix(from));
}
void copy(int64_t count, int64_t length, const line_set &to, const line_set &from) {
  switch (to.element) {
  case 4:
    return copy<float>(count, length, to, from);
  case 8:
    return copy<double>(count, length, to, from);
  default:
    return copy<zelk_complex_double>(count, length, to, from);
  }
}

// Elements so far apart crowd into a few sets of the caches, which have lost them when they are written.
bool is_crowded(const line_set &set) { return set.step % 2048 == 0; }

// To such places: asks for the next few elements of all lines, and writes some.
void copy_to_crowded(int64_t count, int64_t length, line_set to, line_set from) {
  constexpr int64_t some = 8;
  const int64_t width = (count - 1) * to.distance + to.element;
  const auto ask = [&](int64_t elements) {
    for (int64_t i = 0; i < std::min(some, elements); ++i)
      for (int64_t byte = 0; byte < width; byte += 64) _mm_prefetch(to.p + i * to.step + byte, _MM_HINT_T0);
  };
  ask(length);
  for (int64_t left = length; left > 0; left -= some) {
    const line_set now = to;
    to.p += some * to.step;
    ask(left - some);
    copy(count, std::min(some, left), now, from);
    from.p += some * from.step;
  }
}

enum class way { in, out };

// Between a caller's lines and the buffer's, which lie `room` bytes apart.
void move(way where, int64_t count, const line_set &outside, char *block, int64_t room, bool split) {
  line_set inside = outside;
  inside.p = block;
  inside.distance = room;
  const bool apart = outside.imaginary != 0;
  inside.step = apart && !split ? 2 * outside.element : outside.element;
  inside.imaginary = split ? outside.length * outside.element : outside.element;
  line_set other = outside;
  for (int part = 0; part < (apart ? 2 : 1); ++part) {
    if (where == way::in)
      copy(count, outside.length, inside, other);
    else if (is_crowded(other) && other.distance > 0 && other.distance < 64)
      copy_to_crowded(count, outside.length, other, inside);
    else
      copy(count, outside.length, other, inside);
    inside.p += inside.imaginary;
    other.p += other.imaginary;
  }
}

int32_t run_kernel(const line_kernel &kernel, const line_set &from, char *p, const line_set &to, char *q) {
  if (!kernel.split) return kernel.run(p, q, kernel.node, kernel.work);
  const dfti_split in{p, p + from.imaginary};
  dfti_split out{q, q + to.imaginary};
  return kernel.run(&in, &out, kernel.node, kernel.work);
}

// A kernel can run where the elements of both sides are consecutive.
bool runs_in_place(const line_kernel &kernel, const line_set &set) {
  return set.step == set.element && (kernel.split || !set.imaginary);
}

// Lines that lie side by side are moved together: two cache lines at a time, four where that spares crowded sets, and
// fewer when the buffer would leave the second cache.
int64_t lines_a_block(const line_set &from, const line_set &to, int64_t room) {
  const int64_t apart = std::min(std::abs(from.distance), std::abs(to.distance));
  if (apart == 0 || apart >= 64) return 1;
  const int64_t one = (63 + apart) / apart;
  const bool crowded = is_crowded(from) || is_crowded(to);
  int64_t many = crowded ? 4 : 2;
  while (many > 1 && many * one * room > (crowded ? 512 << 10 : 128 << 10)) many /= 2;
  return many * one;
}

} // namespace

int32_t run_lines(line_buffer &buffer, const line_kernel &kernel, int64_t count, const line_set &from,
                  const line_set &to) {
  if (count <= 0) return DFT_OK;
  if (runs_in_place(kernel, from) && runs_in_place(kernel, to)) {
    const int64_t bytes = from.length * from.element;
    const bool far = count * bytes > 2 << 20; // beyond the second cache
    for (int64_t i = 0; i < count; ++i) {
      char *const p = from.p + i * from.distance, *const q = to.p + i * to.distance;
      if (far) kpx_next = {p + from.distance, q + to.distance, i + 1 < count ? bytes : 0};
      const int32_t status = run_kernel(kernel, from, p, to, q);
      if (status) return status;
    }
    return DFT_OK;
  }

  const auto bytes = [](const line_set &set) { return set.length * set.element * (set.imaginary ? 2 : 1); };
  const int64_t room = room_for(std::max(bytes(from), bytes(to)));
  const int64_t most = std::min(count, lines_a_block(from, to, room));
  char *const block = buffer.of_size(most * room);
  if (!block) return DFT_NO_MEMORY;

  line_set inside = from, in = from, out = to;
  inside.imaginary = from.length * from.element;
  for (int64_t left = count; left > 0;) {
    const int64_t some = std::min(left, most);
    move(way::in, some, in, block, room, kernel.split);
    for (int64_t i = 0; i < some; ++i) {
      const int32_t status = run_kernel(kernel, inside, block + i * room, inside, block + i * room);
      if (status) return status;
    }
    move(way::out, some, out, block, room, kernel.split);
    in.p += some * from.distance;
    out.p += some * to.distance;
    left -= some;
  }
  return DFT_OK;
}

// The lines of one run, and the axes that are left to walk over.
struct line_grid {
  line_buffer &buffer;
  const line_kernel &kernel;
  line_axes axes;
  line_set from, to;
  int64_t count = 1;

  // Takes the axis with the closest lines, and those that continue it.
  void take_closest() {
    line_axes::entry *const axis = axes.axis;
    int &used = axes.used;
    if (used == 0) return;
    const auto distance = [&](const line_axes::entry &a) {
      return std::min(std::abs(a.from * from.unit), std::abs(a.to * to.unit));
    };
    int next = std::min_element(axis, axis + used, [&](auto &a, auto &b) { return distance(a) < distance(b); }) - axis;
    const line_axes::entry first = axis[next];
    from.distance = first.from * from.unit;
    to.distance = first.to * to.unit;
    while (next < used) {
      count *= axis[next].count;
      std::move(axis + next + 1, axis + used, axis + next);
      --used;
      next = std::find_if(axis, axis + used,
                          [&](auto &a) { return a.from == first.from * count && a.to == first.to * count; }) -
             axis;
    }
  }

  // All combinations of the first `left` axes.
  int32_t run(int left, const line_set &in, const line_set &out) {
    if (left == 0) return run_lines(buffer, kernel, count, in, out);
    const line_axes::entry &axis = axes.axis[left - 1];
    line_set next_in = in, next_out = out;
    for (int64_t i = 0; i < axis.count; ++i) {
      if (const int32_t status = run(left - 1, next_in, next_out)) return status;
      next_in.p += axis.from * from.unit;
      next_out.p += axis.to * to.unit;
    }
    return DFT_OK;
  }
};

int32_t run_grid(line_buffer &buffer, const line_kernel &kernel, const line_axes &axes, const line_set &from,
                 const line_set &to) {
  if (axes.used == 0) return run_lines(buffer, kernel, 1, from, to);
  line_grid grid{buffer, kernel, axes, from, to};
  grid.take_closest();
  return grid.run(grid.axes.used, grid.from, grid.to);
}

} // namespace zelk::dft

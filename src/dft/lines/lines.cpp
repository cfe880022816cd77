#include "dft/lines/lines.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "dense/copies.h"
#include "dft/butterflies/butterflies.h"
#include "dft/engine.h"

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

void copy_out(int64_t count, int64_t length, const line_set &to, const line_set &from) {
  if (is_crowded(to) && to.distance > 0 && to.distance < 64)
    copy_to_crowded(count, length, to, from);
  else
    copy(count, length, to, from);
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
    else
      copy_out(count, outside.length, other, inside);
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

// ---- short complex lines, side by side in the lanes of registers ----

template <class T> struct short_lines {
  static constexpr int64_t group = dft_group<T>, size = 2 * sizeof(T);
  dft_pass<T> pass;
  T scale;

  // Without a pass where lines have to go one by one.
  explicit short_lines(const line_kernel &kernel) : pass(), scale() {
    dfti_node *const node = kernel.node;
    for (kpx_dir dir : {kpx_dir::fwd, kpx_dir::inv}) {
      if (kernel.run != complex_kernel<T>(node, dir) || !has_single_pass<T>(node->length)) continue;
      const dft_radix_entry<T> &entry = dft_single_pass<T>[node->length];
      pass = dir == kpx_dir::fwd ? entry.forward : entry.backward;
      scale = T(dir == kpx_dir::fwd ? node->fwd_scale_d : node->bwd_scale_d);
    }
  }

  static bool fits(const line_set &set) {
    return set.distance == size && set.step % size == 0 && !rows_crowd(set.step, set.length);
  }

  void run(int64_t count, const char *in, int64_t in_step, char *out, int64_t out_step) const {
    const auto some = [&](int64_t first, int64_t groups, int64_t width) {
      pass(reinterpret_cast<const T *>(in + size * first), reinterpret_cast<T *>(out + size * first),
           {groups, width, in_step / size, group, out_step / size, group, nullptr, scale});
    };
    const int64_t whole = count / group * group;
    if (whole > 0) some(0, whole / group, group);
    if (whole < count) some(whole, 1, count - whole);
  }

  void run(int64_t count, line_set from, line_set to) const {
    if (fits(from) && fits(to)) return run(count, from.p, from.step, to.p, to.step);
    constexpr int64_t half = group / 2; // rows of the buffer are filled up to whole registers, with zeros
    alignas(64) char block[16 << 10];
    const int64_t most = int64_t(sizeof block) / (size * from.length) / half * half;
    for (int64_t left = count; left > 0; left -= most) {
      const int64_t some = std::min(left, most), width = (some + half - 1) / half * half, row = size * width;
      line_set inside = from;
      inside.p = block;
      inside.distance = size;
      inside.step = row;
      for (int64_t k = 1; k <= from.length && some < width; ++k) std::memset(block + row * k - 32, 0, 32);
      copy(some, from.length, inside, from);
      run(width, block, row, block, row);
      copy_out(some, from.length, to, inside);
      from.p += some * from.distance;
      to.p += some * to.distance;
    }
  }
};

// Declines lines that have to go one by one, or do so as fast.
int32_t run_abreast(const line_kernel &kernel, int64_t count, const line_set &from, const line_set &to, bool in_place) {
  const dfti_node *const node = kernel.node;
  if (from.imaginary || to.imaginary || !node || !(node->inner || node->flags & DFT_ABREAST)) return DFT_DECLINED;
  // Where lines are consecutive, moving them costs doubles and powers of two as much as it gains.
  const bool gains = !in_place || from.length < 16 || !std::has_single_bit(uint64_t(from.length));
  if (const short_lines<float> all(kernel); all.pass && gains) return all.run(count, from, to), DFT_OK;
  if (const short_lines<double> all(kernel); all.pass && !in_place) return all.run(count, from, to), DFT_OK;
  return kernel.paired && in_place ? run_paired(kernel, count, from, to) : int32_t(DFT_DECLINED);
}

} // namespace

int32_t run_lines(line_buffer &buffer, const line_kernel &kernel, int64_t count, const line_set &from,
                  const line_set &to) {
  if (count <= 0) return DFT_OK;
  const bool in_place = runs_in_place(kernel, from) && runs_in_place(kernel, to);
  if (const int32_t status = run_abreast(kernel, count, from, to, in_place); status != DFT_DECLINED) return status;
  if (in_place) {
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

  // Written out: the compiler would first fill the record with zeros.
  line_grid(line_buffer &buffer, const line_kernel &kernel, const line_axes &axes, const line_set &from,
            const line_set &to)
      : buffer(buffer), kernel(kernel), axes(axes), from(from), to(to) {}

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
  line_grid grid(buffer, kernel, axes, from, to);
  grid.take_closest();
  return grid.run(grid.axes.used, grid.from, grid.to);
}

} // namespace zelk::dft

// Tables of what differs between the members of a family: a line for each case, found by the letters of a name.
#pragma once

#include "storage/member.h"

namespace zelk {

// For doubles with base 0 and 1 and singles with base 0 and 1, real or complex.
template <class Value> struct members {
  Value d0, d1, s0, s1;
  constexpr Value of(member m) const { return m.is_single() ? m.base ? s1 : s0 : m.base ? d1 : d0; }
};
template <class Value> struct table_entry {
  const char *letters;         // operation, kind, triangle, diagonal; . for any
  members<Value> narrow, wide; // 32-bit and 64-bit indices
};

// No constant: a member without a line stops the compiler, which names this function.
[[noreturn]] inline void the_table_has_no_line_for_this_member() { __builtin_unreachable(); }

// The first line that fits.
template <class Value, int n> constexpr Value find(const table_entry<Value> (&table)[n], member m, bool wide_index) {
  const char letters[] = {char(m.operation), char(m.kind), char(m.triangle), char(m.diagonal)};
  for (const auto &entry : table) {
    bool found = true;
    for (int i = 0; i < 4; ++i) found &= entry.letters[i] == '.' || entry.letters[i] == letters[i];
    if (found) return (wide_index ? entry.wide : entry.narrow).of(m);
  }
  the_table_has_no_line_for_this_member();
}

} // namespace zelk

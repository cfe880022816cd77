// Letters that callers pass for options, and character fields.
#pragma once

#include <cstdint>

namespace zelk {

// Options count in either case. `capital` is a letter.
inline bool is_letter(char option, char capital) { return (option & ~0x20) == capital; }
inline bool is_letter(const char *option, char capital) { return is_letter(*option, capital); }

// Fields of a fixed length: no terminator, blanks behind the text.
void fstr_assign_padded(char *to, const char *from, int32_t to_length, int32_t from_length);
void fstr_concat_padded(char *to, const char *first, const char *second, int32_t to_length, int32_t first_length,
                        int32_t second_length);

} // namespace zelk

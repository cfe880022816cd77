// Character fields of a fixed length: no terminator, blanks behind the text.
#pragma once

#include <cstdint>

namespace zelk {

void fstr_assign_padded(char *to, const char *from, int32_t to_length, int32_t from_length);
void fstr_concat_padded(char *to, const char *first, const char *second, int32_t to_length, int32_t first_length,
                        int32_t second_length);

} // namespace zelk

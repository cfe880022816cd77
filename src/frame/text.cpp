/*
 * Fills character fields of fixed length that end in blanks instead of a terminator, cutting
 * whatever doesn't fit.
 */
#include "frame/text.h"

#include <algorithm>
#include <cstring>

namespace zelk {

void fstr_assign_padded(char *to, const char *from, int32_t to_length, int32_t from_length) {
  if (to_length <= 0) return;
  // A negative source length counts as zero and gives a field of blanks.
  const int32_t copied = std::clamp(from_length, 0, to_length);
  std::memcpy(to, from, copied);
  std::memset(to + copied, ' ', to_length - copied);
}

void fstr_concat_padded(char *to, const char *first, const char *second, int32_t to_length, int32_t first_length,
                        int32_t second_length) {
  const int32_t copied = std::clamp(first_length, 0, std::max(to_length, 0));
  std::memcpy(to, first, copied);
  // If the first text fills the field, no length is left and this call writes nothing.
  fstr_assign_padded(to + copied, second, to_length - copied, second_length);
}

} // namespace zelk

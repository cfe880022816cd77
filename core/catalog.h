// The texts of all messages, by their numbers.
#pragma once

#include <cstdint>

// The text of a message, or an empty one. "%s" takes a string and "%g" a number. What follows a '|' is shown only when
// there is a value for it.
const char *catalog_text(int32_t number);

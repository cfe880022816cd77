// Texts: formatting within bounds, the lines of verbose mode, the version, and messages of the catalog.
#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <string>

#include "core/catalog.h"
#include "core/zelk_core.h"
#include "core/zelk_core_settings.h"

// The kernels write "%Ii" for an integer as wide as a pointer.
static std::string own_format(const char *format) {
  std::string own;
  for (const char *c = format; *c; ++c) {
    own += *c;
    if (*c != '%') continue;
    // Flags, width and precision are copied in one go, so that an 'I' behind them is found as
    // well: "%5Id" becomes "%5jd".
    const size_t flags = std::strspn(c + 1, "-+ #0123456789.*");
    own.append(c + 1, flags);
    c += flags;
    if (c[1] == 'I') {
      own += 'j';
      ++c;
    } else if (c[1]) {
      // Takes the conversion's letter along with its '%'. Otherwise the second half of "%%" would
      // be read as the start of another conversion.
      own += *++c;
    }
  }
  return own;
}

// Appends at `end` and returns the new end, with the budget lowered to match, so that calls can be
// chained.
char *zelk_serv_sprintf_char_s(char *end, size_t *budget, const char *format, ...) {
  va_list values;
  va_start(values, format);
  // The budget doesn't count the closing 0: the buffer needs one byte more than it says.
  const int length = std::vsnprintf(end, *budget + 1, own_format(format).c_str(), values);
  va_end(values);
  // vsnprintf returns the length of the uncut text. With a budget of 10 and a text of 14, 10
  // characters are written and the budget drops to 0. A failure counts as nothing written.
  const size_t written = length < 0 ? 0 : std::min(size_t(length), *budget);
  *budget -= written;
  return end + written;
}

static std::mutex line_lock;
static std::string last_line;

void zelk_serv_print_verbose_info(int, const char *line, double seconds) {
  std::lock_guard guard(line_lock);
  last_line = line;
  std::fprintf(stderr, "zelk %s %.3gs\n", line, seconds);
}

const char *zelk_core_last_verbose_line() { return last_line.c_str(); }

void zelk_serv_get_version_string_c(char *buffer, int length) {
  std::snprintf(buffer, length, "zelk 3, kernels for AVX2");
}

// ---- messages ----

// A text of the catalog with its values. What follows a '|' needs one more.
static std::string message(int32_t number, int32_t count, va_list values) {
  // `count` falls with each value used. From "a %s|: %g", one value "x" gives "a x", and two
  // values "x" and 1.5 give "a x: 1.5".
  std::string line;
  for (const char *c = catalog_text(number); *c; ++c) {
    if (*c == '|') {
      if (count <= 0) break;
    } else if (*c != '%') {
      line += *c;
    } else if (++c; count-- <= 0) {
      // Values that the caller didn't pass are never fetched from the list, which would be
      // undefined.
      line += '?';
    } else if (*c == 's') {
      line += va_arg(values, const char *);
    } else {
      // Letters other than 's' all take a double, whatever they are, so callers must pass no
      // integers.
      char shown[32];
      std::snprintf(shown, sizeof shown, "%g", va_arg(values, double));
      line += shown;
    }
  }
  return line;
}

const char *zelk_serv_get_msg(int32_t number, int32_t count, ...) {
  // The returned text is the calling thread's own and lasts until its next call. Longer messages
  // are cut to 1023 characters.
  static thread_local char last[1024];
  va_list values;
  va_start(values, count);
  std::snprintf(last, sizeof last, "%s", message(number, count, values).c_str());
  va_end(values);
  return last;
}

void zelk_serv_print(int32_t, int32_t number, int32_t count, ...) {
  va_list values;
  va_start(values, count);
  std::puts(message(number, count, values).c_str());
  va_end(values);
}

// ---- strings and streams ----

int zelk_serv_strncat_s(char *to, size_t size, const char *from, size_t count) {
  const size_t there = strnlen(to, size), length = strnlen(from, count);
  if (there >= size) return 1; // no string
  // Room is kept for the closing 0. With a size of 8 and 5 characters there, "abcd" is cut to
  // "ab", and the result is 1 as for any cut text.
  const size_t fitting = std::min(length, size - 1 - there);
  std::memcpy(to + there, from, fitting);
  to[there + fitting] = 0;
  return fitting < length;
}

int zelk_serv_strncpy_s(char *to, size_t size, const char *from, size_t count) {
  // An empty string to append to. With size 0 nothing is written, and the append returns 1.
  if (size) *to = 0;
  return zelk_serv_strncat_s(to, size, from, count);
}

// Must be the whole body of a function whose last named parameter is `format`: it declares
// `values`, which `call` uses, and returns.
#define FORMATTED(call)                                                                                                \
  va_list values;                                                                                                      \
  va_start(values, format);                                                                                            \
  const int length = call;                                                                                             \
  va_end(values);                                                                                                      \
  return length

int zelk_serv_sprintf_s(char *buffer, size_t size, const char *format, ...) {
  FORMATTED(std::vsnprintf(buffer, size, format, values));
}
int zelk_serv_printf_s(const char *format, ...) { FORMATTED(std::vprintf(format, values)); }
int zelk_serv_fprintf_s(void *stream, const char *format, ...) {
  FORMATTED(std::vfprintf(static_cast<FILE *>(stream), format, values));
}

int zelk_serv_format_print(int32_t, const char *format, int32_t count, ...) {
  va_list values;
  va_start(values, count);
  const int length = std::vprintf(format, values);
  va_end(values);
  return length;
}

void *zelk_serv_fopen(const char *name, const char *mode) { return std::fopen(name, mode); }
int zelk_serv_fclose(void *stream) { return std::fclose(static_cast<FILE *>(stream)); }

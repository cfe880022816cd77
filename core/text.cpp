// Texts: formatting within bounds, the lines of verbose mode, and the version.
#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <string>

#include "core/zelk_core.h"
#include "core/zelk_core_settings.h"

// The kernels write "%Ii" for an integer as wide as a pointer.
static std::string own_format(const char *format) {
  std::string own;
  for (const char *c = format; *c; ++c) {
    own += *c;
    if (*c != '%') continue;
    const size_t flags = std::strspn(c + 1, "-+ #0123456789.*");
    own.append(c + 1, flags);
    c += flags;
    if (c[1] == 'I') {
      own += 'j';
      ++c;
    } else if (c[1]) {
      own += *++c;
    }
  }
  return own;
}

char *zelk_serv_sprintf_char_s(char *end, size_t *budget, const char *format, ...) {
  va_list values;
  va_start(values, format);
  const int length = std::vsnprintf(end, *budget + 1, own_format(format).c_str(), values);
  va_end(values);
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

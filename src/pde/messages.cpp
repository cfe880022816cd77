/*
 * Turns a numeric code into text, line by line from the catalog, in a fixed buffer that is then
 * printed or appended to a log file. Solver codes are looked up in a table that names their lines
 * and the parameters to show; transform codes go through a switch, with line numbers relative to a
 * base for precision and caller. One integer parameter for errors and another for warnings picks
 * the way out: positive is the screen, negative the log, and zero silences the report functions.
 * The exported print functions skip that test for zero, so there zero means the log.
 */
#include "pde/messages.h"

#include <algorithm>
#include <cstdio>
#include <iterator>

#include "core/zelk_core.h"
#include "zelk_avx2/pde.h"

namespace zelk::pde {

namespace {

struct message {
  char text[4096];

  explicit message(const char *start) { zelk_serv_strncpy_s(text, sizeof text, start, sizeof text); }
  void add_text(const char *line) {
    // Takes at most 512 characters of a line, and ends the line only if the append returned 0.
    if (!zelk_serv_strncat_s(text, sizeof text, line, 512)) end_line();
  }
  void end_line() { zelk_serv_strncat_s(text, sizeof text, "\n", 1); }
  template <class... Values> void add(int32_t number, int32_t count = 0, Values... values) {
    add_text(zelk_serv_get_msg(number, count, values...));
  }

  // Appends it to the file, or says in three messages that there is none.
  void log(const char *file, int32_t unopened, int32_t names_file) const {
    if (void *const stream = zelk_serv_fopen(file, "a+")) {
      std::fflush(static_cast<FILE *>(stream));
      zelk_serv_fprintf_s(stream, "%s", text);
      zelk_serv_fclose(stream);
      return;
    }
    zelk_serv_print(1, 0, 0);
    // `names_file` is the number of values announced for this line: 0 passes the file name without
    // counting it, 1 counts it.
    zelk_serv_print(1, unopened, names_file, file);
    zelk_serv_print(1, unopened + 1, 0);
    std::fflush(nullptr);
  }
};

struct number_text {
  // The lowest 64-bit value takes 20 characters with its sign, and the terminating zero one more.
  char text[22];
  explicit number_text(int64_t value) { zelk_serv_sprintf_s(text, sizeof text, "%lli", static_cast<long long>(value)); }
};

// ---- solvers ----

enum shown : int8_t { nothing, integers, real };

// A code's lines: `count` numbers of the catalog from `first` on. Line `line` shows `values` integer parameters from
// `entry` on, `step` apart, or the real one at `entry`.
struct lines_of_code {
  int32_t code;
  int16_t first;
  int8_t count;
  shown what = nothing;
  int8_t line = 0, entry = 0, values = 1, step = 1;
};

constexpr lines_of_code codes[] = {
    {0, 13, 5, integers, 0, 12},
    {1, 18, 5, integers, 0, 13},
    {2, 38, 4, integers, 0, 12},
    {3, 54, 5, real, 0, 0},
    {4, 59, 5, real, 0, 1},
    {5, 79, 4, integers, 0, 5},
    {6, 87, 4, integers, 0, 6},
    {7, 91, 4, integers, 0, 7},
    {8, 95, 4, integers, 0, 8},
    {9, 99, 4, integers, 0, 9},
    {10, 115, 3, integers, 0, 5, 5},
    {11, 33, 5, integers, 0, 14},
    {12, 121, 3},
    {13, 127, 2, integers, 0, 5},
    {14, 151, 2, integers, 1, 45},
    {15, 162, 3, real, 0, 1},
    {16, 165, 2},
    {17, 50, 4, integers, 0, 13},
    {18, 74, 5, real, 0, 2},
    {19, 83, 4, integers, 0, 5},
    {20, 107, 4, integers, 0, 10},
    {21, 111, 4, integers, 0, 11},
    {22, 118, 3, integers, 0, 5, 7},
    {23, 129, 2, integers, 1, 45},
    {24, 133, 2, integers, 1, 45},
    {25, 145, 2, integers, 1, 45},
    {26, 156, 2},
    {27, 158, 2},
    {28, 160, 2},
    {29, 131, 2, integers, 1, 65},
    {30, 135, 2, integers, 1, 65},
    {31, 148, 3, integers, 1, 45, 2, 20},
    {32, 153, 3, integers, 1, 45, 2, 20},
    {900, 167, 2},
    {903, 169, 2},
    {904, 167, 2, real, 0, 3}, // and one line more
    {10000, 23, 5, integers, 0, 12},
    {10001, 28, 5, integers, 0, 13},
    {10002, 46, 4, integers, 0, 12},
    {10003, 64, 5, real, 0, 0},
    {10004, 69, 5, real, 0, 1},
    {10009, 103, 4, integers, 0, 2},
    {10012, 124, 3},
    {10014, 174, 2, integers, 1, 45},
    {10015, 185, 3, real, 0, 1},
    {10016, 188, 2},
    {10020, 1197, 6, integers, 0, 10, 2},
    {10023, 137, 2, integers, 1, 45},
    {10024, 141, 2, integers, 1, 45},
    {10026, 179, 2},
    {10027, 181, 2},
    {10028, 183, 2},
    {10029, 139, 2, integers, 1, 65},
    {10030, 143, 2, integers, 1, 65},
    {10032, 176, 3, integers, 1, 45, 2, 20},
    {10067, 1185, 6, integers, 0, 6, 2},
    {10089, 1191, 6, integers, 0, 8, 2},
    {10202, 42, 4, integers, 0, 12},
    {10900, 190, 2},
    {10903, 192, 2},
    {10904, 194, 3, real, 0, 3},
};
// Stands in for a code that the table does not have. No code of the table is negative, and nothing
// of the parameters is shown.
constexpr lines_of_code without_lines = {-1, 197, 4};

// Whatever is outside these two ranges, negative codes included, counts as a warning and follows
// int_params[2].
bool is_error(int64_t code) { return (code >= 0 && code < 900) || (code >= 10000 && code < 10900); }

// Callers that count from 1 have numbers of their own for the same lines.
template <class T> void print(int64_t code, const int64_t *int_params, const T *params, bool from_one) {
  auto number = [&](int32_t line) { return from_one ? line + (line < 1185 ? 193 : 18) : line; };
  const auto found = std::ranges::find(codes, code, &lines_of_code::code);
  const bool known = found != std::end(codes);
  const lines_of_code &lines = known ? *found : without_lines;
  message text(" ");
  text.add(number(10));
  // An unknown code gets the heading of warnings even when its number lies in the range of errors.
  text.add(number(known && is_error(code) ? 11 : 12));
  for (int i = 0; i < lines.count; ++i) {
    const int32_t line = number(lines.first + i);
    if (lines.what == nothing || i != lines.line) {
      text.add(line);
    } else if (lines.what == real) {
      text.add(line, 1, double(params[lines.entry]));
    } else {
      // Seven is the most that a code shows (code 22). Places beyond `values` become "0" without a
      // read of int_params, so that each argument is a valid string.
      auto value = [&](int v) { return number_text(v < lines.values ? int_params[lines.entry + v * lines.step] : 0); };
      const number_text v[] = {value(0), value(1), value(2), value(3), value(4), value(5), value(6)};
      text.add(line, lines.values, v[0].text, v[1].text, v[2].text, v[3].text, v[4].text, v[5].text, v[6].text);
    }
  }
  // Its third line does not follow the other two: 167, 168, then 173.
  if (code == 904) text.add(number(173));
  // The precision is larger than the buffer of 4096, so the screen gets the whole text.
  if (int_params[is_error(code) ? 1 : 2] > 0)
    zelk_serv_format_print(0, "%.4105s", 1, text.text);
  else
    text.log("ZELK_Poisson_Library_Log.txt", number(201), 0);
}

} // namespace

template <class T> void report(int64_t code, const int64_t *int_params, const T *params) {
  // Init sets int_params[23] to 1, so a caller that counts from 1 has to set it to 0 to get its
  // own lines.
  if (int_params[is_error(code) ? 1 : 2]) print(code, int_params, params, !int_params[23]);
}
template void report(int64_t, const int64_t *, const double *);
template void report(int64_t, const int64_t *, const float *);

// ---- transforms ----

template <class T> void report_transform(int64_t code, const int64_t *int_params, const T *params, const char *text) {
  // The transforms divide their codes differently from is_error(): below 7 and 1001 are errors,
  // the 300s warnings.
  const bool error = code < 7 || code == 1001;
  const int64_t to_screen = int_params[error ? 1 : 2];
  if (!to_screen) return;
  const double tolerance = double(params[0]);
  // Shown beside the tolerance by code 300. For int_params[0] = 100 it is 1e-10 in double and
  // about 1e-3 in single precision.
  const double standard = sizeof(T) == 8 ? double(int_params[0]) * 1e-12 : double(float(int_params[0]) * 1e-5f);
  // Four blocks of 39 lines, offsets 0 to 38, start at 410, 449, 488 and 527. Code 1001 in single
  // precision with int_params[8] set is thus 527 + 38 = 565.
  const int32_t base = (sizeof(T) == 8 ? 410 : 488) + (int_params[8] ? 39 : 0);
  message m("\n");
  m.add(396);
  m.add(error && code != 2 ? 397 : 398);
  auto plain = [&](int first, int count) {
    for (int i = 0; i < count; ++i) m.add(base + first + i);
  };
  auto integer = [&](int line, int64_t value) { m.add(base + line, 1, number_text(value).text); };
  auto end_value = [&](int first) {
    m.add(base + first, 1, text);
    m.add(base + first + 1, 1, tolerance);
    plain(first + 2, 1);
  };
  switch (code) {
  case 0:
    integer(0, int_params[6]), plain(1, 1);
    break;
  case 1:
    integer(2, int_params[0]), plain(3, 1);
    break;
  case 3:
    integer(4, int_params[5]), plain(5, 3);
    break;
  case 4:
    plain(8, 3);
    break;
  case 5:
    plain(11, 1), integer(12, int_params[6]), plain(13, 2);
    break;
  case 6:
    plain(15, 1), integer(16, int_params[0]), plain(17, 1);
    break;
  case 300:
    m.add(base + 18, 1, tolerance), plain(19, 3), m.add(base + 22, 1, standard);
    break;
  case 302:
    end_value(23);
    break;
  case 303:
    end_value(26);
    break;
  case 307:
    end_value(29);
    break;
  case 308:
    integer(32, int_params[9]), plain(33, 1), integer(34, 1);
    break;
  case 309:
    end_value(35);
    break;
  case 1001:
    m.add(base + 38, 1, text);
    break;
  default:
    m.add(407);
  }
  m.end_line();
  if (to_screen > 0) {
    // The screen gets at most 3079 characters; the log is given the whole buffer.
    zelk_serv_printf_s("%.3079s", m.text);
    std::fflush(nullptr);
  } else {
    m.log("ZELK_Trig_Transforms_Log.txt", 408, 1);
  }
}
template void report_transform(int64_t, const int64_t *, const double *, const char *);
template void report_transform(int64_t, const int64_t *, const float *, const char *);

} // namespace zelk::pde

using zelk::pde::print;

// The ending alone picks the numbering here, _c for counting from 0 and _f for counting from 1;
// int_params[23] is not consulted.
void zelk_pdepl_avx2_d_pl_print_diagnostics_c ZELK_PDE_PRINT_ARGS(double) {
  (void)text, (void)text_length;
  print(*code, int_params, params, false);
}
void zelk_pdepl_avx2_d_pl_print_diagnostics_f ZELK_PDE_PRINT_ARGS(double) {
  (void)text, (void)text_length;
  print(*code, int_params, params, true);
}
void zelk_pdepl_avx2_s_pl_print_diagnostics_c ZELK_PDE_PRINT_ARGS(float) {
  (void)text, (void)text_length;
  print(*code, int_params, params, false);
}
void zelk_pdepl_avx2_s_pl_print_diagnostics_f ZELK_PDE_PRINT_ARGS(float) {
  (void)text, (void)text_length;
  print(*code, int_params, params, true);
}

// Messages and where they go.
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "core/zelk_core.h"
#include "tests/pde/api.h"

// Prints messages by code and provokes those of the transforms, then compares the log files or the
// captured screen with the catalog's texts. take_log is the way to the files for the other tests,
// too: it returns the whole text and deletes the file, so the next call sees only newer messages,
// and a file that doesn't exist gives an empty string. Names are relative, so everything depends
// on the working folder that own_folder sets up before the tests run.
std::string take_log(const char *name) {
  std::ostringstream text;
  text << std::ifstream(name).rdbuf();
  std::filesystem::remove(name);
  return text.str();
}

// Log files lie in the working folder: this program has its own.
static struct own_folder {
  char name[32] = "/tmp/zelk_pde_XXXXXX";
  own_folder() {
    // mkdtemp replaces the six X in place, so name holds the real path afterwards, which the
    // destructor needs.
    if (mkdtemp(name)) std::filesystem::current_path(name);
  }
  ~own_folder() {
    // Steps out first, so that the program doesn't stand in the folder it removes.
    std::filesystem::current_path("/");
    std::filesystem::remove_all(name);
  }
} folder;

static const char solver_log[] = "ZELK_Poisson_Library_Log.txt", transform_log[] = "ZELK_Trig_Transforms_Log.txt";

// The lines of the catalog that a message holds, by their numbers: texts without values stand for themselves.
static std::string lines(std::initializer_list<const char *> texts) {
  std::string all;
  for (const char *text : texts) all += std::string(text) + "\n";
  return all;
}
static std::string text_of(int32_t number) { return zelk_serv_get_msg(number, 0); }

TEST(messages, name_what_is_wrong) {
  int64_t int_params[125];
  // Each place holds 1000 plus its index, so a printed number tells where it was read: 1012 can
  // only come from place 12.
  for (int i = 0; i < 125; ++i) int_params[i] = 1000 + i;
  const double params[] = {0.5, 1.5, 2.5, -3.5};
  // The same values as the doubles, all exact in float, so that both precisions must print the
  // same text.
  const float singles[] = {0.5f, 1.5f, 2.5f, -3.5f};
  // Each code's values in their order, and its last line.
  const struct {
    int64_t code;
    bool error;
    // Unused entries are null and end the search below. The longest case has seven values.
    const char *values[8];
    int32_t last;
  } cases[] = {
      {0, true, {"1012"}, 17},
      {1, true, {"1013"}, 22},
      {3, true, {"0.5"}, 58},
      {4, true, {"1.5"}, 63},
      {5, true, {"1005"}, 82},
      {9, true, {"1009"}, 102},
      {11, true, {"1014"}, 37},
      {12, true, {}, 123},
      {13, true, {"1005"}, 128},
      {14, true, {"1045"}, 152},
      {18, true, {"2.5"}, 78},
      {22, true, {"1005", "1006", "1007", "1008", "1009", "1010", "1011"}, 120},
      {30, true, {"1065"}, 136},
      {31, true, {"1045", "1065"}, 150},
      {900, false, {}, 168},
      {904, false, {"-3.5"}, 173},
      {10009, true, {"1002"}, 106},
      {10020, true, {"1010", "1011"}, 1202},
      {10067, true, {"1006", "1007"}, 1190},
      {10202, true, {"1012"}, 45},
      {10904, false, {"-3.5"}, 196},
      {33, true, {}, 200},
      {9500, false, {}, 200},
      {-5, false, {}, 200},
  };
  for (const auto &c : cases) {
    // A switch of 0 writes, too; only the callers keep silent.
    int_params[1] = c.error ? -1 : 1;
    // The switch that doesn't apply is 1, the screen: a message that followed the wrong one would
    // be missing from the file.
    int_params[2] = c.error ? 1 : 0;
    // This message prints place 2 itself, so it needs its number back. As an error it goes by
    // place 1.
    if (c.code == 10009) int_params[2] = 1002;
    api<double>::print_c(&c.code, int_params, params, " ", 1);
    const std::string text = take_log(solver_log);
    EXPECT_EQ(text.substr(0, text.find('\n')), " " + text_of(10)) << c.code;
    size_t at = 0;
    for (const char *value : c.values) {
      if (!value) break;
      const size_t found = text.find(value, at);
      ASSERT_NE(found, std::string::npos) << c.code << " " << value << "\n" << text;
      // Continuing behind the last find makes the order of the values count, too.
      at = found + 1;
    }
    // The last line, up to its value if it has one.
    const std::string last = text_of(c.last), start = last.substr(0, last.find(" ?"));
    // An empty or very short text would be found almost anywhere and make the next check
    // worthless.
    EXPECT_GT(start.size(), 10u);
    // The text ends with a line break, so the search from size - 2 finds the break before the last
    // line. That must also be the last place where the expected line starts.
    EXPECT_EQ(text.rfind("\n" + start), text.rfind('\n', text.size() - 2)) << c.code << "\n" << text;
    EXPECT_EQ(text.find(" ?"), std::string::npos) << text;
    // All forms say the same.
    api<double>::print_f(&c.code, int_params, params, " ", 1);
    EXPECT_EQ(take_log(solver_log), text);
    api<float>::print_c(&c.code, int_params, singles, " ", 1);
    api<float>::print_f(&c.code, int_params, singles, " ", 1);
    // The log wasn't taken between the two float calls, so it holds the message twice.
    EXPECT_EQ(take_log(solver_log), text + text);
  }
}

TEST(messages, go_to_the_screen_or_a_file) {
  // Errors go to the screen with 1 and warnings to the file with -1.
  int64_t int_params[125] = {0, 1, -1};
  const double params[4] = {};
  const int64_t error = 12, warning = 900;
  testing::internal::CaptureStdout();
  api<double>::print_c(&error, int_params, params, " ", 1);
  std::fflush(stdout);
  const std::string shown = testing::internal::GetCapturedStdout();
  EXPECT_EQ(shown, " " + text_of(10) + "\n" + lines({"Error:"}) + text_of(121) + "\n" + text_of(122) + "\n" +
                       text_of(123) + "\n");
  EXPECT_EQ(take_log(solver_log), "");
  // Where there can't be a file, the screen says so.
  std::filesystem::create_directory(solver_log);
  testing::internal::CaptureStdout();
  api<double>::print_c(&warning, int_params, params, " ", 1);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), text_of(0) + "\n" + text_of(201) + "\n" + text_of(202) + "\n");
  // Must go again, or later messages couldn't reach their log.
  std::filesystem::remove(solver_log);
}

TEST(messages, of_transforms_show_their_values) {
  int64_t int_params[20], status;
  double f[5] = {0.25, 0, 0, 0, 3}, params[20];
  const int64_t n = 4, type = 0;
  dfti_node *handle = nullptr;
  zelk_pdett_avx2_d_init_trig_transform(&n, &type, int_params, params, &status);
  int_params[1] = int_params[2] = -1;
  // Odd values for the warning to show: -7 here, -3 below, and the ends of f, 0.25 and 3, which
  // the text gives as 2.500000e-01 and 3.000000e+00.
  params[0] = -7;
  int_params[9] = -3;
  for (int64_t form : {0, 1}) {
    int_params[8] = form;
    zelk_pdett_avx2_d_commit_trig_transform(f, &handle, int_params, params, &status);
    EXPECT_EQ(status, form ? -10000 : 11);
    const std::string text = take_log(transform_log);
    EXPECT_EQ(text.substr(0, 2 + text_of(396).size()), "\n" + text_of(396) + "\n");
    size_t at = 0;
    for (const char *value : form ? std::vector<const char *>{"Error:", " 11."}
                                  : std::vector<const char *>{"Warning:", "-7.", " 4e-12.", "2.500000e-01", "4e-12.",
                                                              "3.000000e+00", "4e-12.", "-3.", " 1."}) {
      const size_t found = text.find(value, at);
      ASSERT_NE(found, std::string::npos) << value << "\n" << text;
      at = found + 1;
    }
  }
  zelk_pdett_avx2_free_trig_transform(&handle, int_params, &status);
  EXPECT_EQ(take_log(transform_log), "");
  // The first call has already released the handle, so this one must complain.
  zelk_pdett_avx2_free_trig_transform(&handle, int_params, &status);
  EXPECT_NE(take_log(transform_log).find("The descriptor is missing"), std::string::npos);
}

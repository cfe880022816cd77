// Modules, their paths, and the path limit.
#include "platform/module.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <string>

namespace fs = std::filesystem;
using namespace zelk::platform;

// Each byte becomes one unit without any decoding, so this is right for ASCII paths only.
static std::u16string wide(const std::string &text) { return {text.begin(), text.end()}; }

TEST(module, tells_its_path_cut_to_the_buffer) {
  // The address of a function of this program, so the module found is the program itself.
  const module_handle own = module_at(reinterpret_cast<void *>(&wide));
  char16_t path[4096];
  const std::u16string program = wide(fs::read_symlink("/proc/self/exe"));
  const int length = static_cast<int>(program.size());
  EXPECT_EQ(module_path(own, path, 4096), length);
  EXPECT_EQ(path, program);
  // Room for length units leaves one for the terminator, so the last character is cut. The result
  // is then the size of the buffer; with one unit more the result is the same, but the path is
  // whole.
  EXPECT_EQ(module_path(own, path, length), length);
  EXPECT_EQ(path, program.substr(0, length - 1));
  EXPECT_EQ(module_path(own, path, length + 1), length);
  EXPECT_EQ(module_path(nullptr, path, 4096), 0);
  int on_stack;
  EXPECT_EQ(module_at(&on_stack), nullptr);
}

TEST(module, loaded_by_a_relative_path_keeps_its_place) {
  const fs::path start = fs::current_path(), bin = fs::read_symlink("/proc/self/exe").parent_path();
  fs::current_path(bin);
  const module_handle target = load_module(u"./zelk_test_target.so");
  // Moves away before asking, so a path still relative to the working directory would name
  // nothing.
  fs::current_path("/");
  ASSERT_NE(target, nullptr);
  char16_t path[4096];
  const int length = module_path(target, path, 4096);
  fs::current_path(start);
  EXPECT_TRUE(fs::equivalent(fs::path(std::u16string(path, length)), bin / "zelk_test_target.so"));

  EXPECT_NE(function_of_module(target, "target_format"), nullptr);
  // The search must end at the module's own functions; a plain dlsym would go on through its
  // dependencies and find the one of the C library.
  EXPECT_EQ(function_of_module(target, "vsnprintf"), nullptr);
  EXPECT_EQ(loaded_module(wide(bin / "zelk_test_target.so").c_str()), target);
  dlclose(target);
  // One dlclose is enough to unload it, so the lookup before must not have kept a reference.
  EXPECT_EQ(loaded_module(wide(bin / "zelk_test_target.so").c_str()), nullptr);
}

TEST(module, isn_t_loaded_from_nowhere) {
  EXPECT_EQ(load_module(u""), nullptr);
  EXPECT_EQ(load_module(u"/nowhere/at/all.so"), nullptr);
  // The file is there, but its path is over the limit.
  const std::string file = fs::read_symlink("/proc/self/exe").parent_path() / "zelk_test_target.so";
  // Repeated slashes at the front name the same file. They fill the path to exactly path_limit
  // characters, which is already too long.
  EXPECT_EQ(load_module(wide(std::string(path_limit - file.size(), '/') + file).c_str()), nullptr);
}

TEST(widen, needs_room_for_the_terminator) {
  char16_t text[4];
  // The result counts the terminator: two characters make 3. The byte 0xff must become 0x00ff,
  // without its sign spread over the upper half.
  EXPECT_EQ(widen("a\xff", text, 3), 3);
  EXPECT_EQ(text, std::u16string(u"a\u00ff"));
  EXPECT_EQ(widen("abc", text, 3), 0);
}

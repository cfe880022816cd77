// Functions behind stubs: how their modules are found, what reaches them, and what happens when something is missing.
// Whatever loads a module runs in a process of its own, so that every case meets the first call.
#include <gtest/gtest.h>

#include <dlfcn.h>
#include <unistd.h>

#include <barrier>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>
#include <vector>

#include "core/zelk_core.h"
#include "frame/loading_hook.h"
#include "tests/frame/target.h"

namespace fs = std::filesystem;
using zelk::platform::delayed_module;
using zelk::platform::module_handle;

extern "C" {
delayed_module zelk_test_target = {"zelk_test_target.so", zelk::dll_notify_hook, nullptr};
delayed_module zelk_test_absent = {"zelk_test_absent.so", zelk::dll_notify_hook, nullptr};
}

// The folder of this program and the libraries.
static const fs::path bin = fs::read_symlink("/proc/self/exe").parent_path();

// A folder for one test.
struct scratch {
  fs::path path;
  scratch() {
    // mkdtemp writes the final name over the six X, so it needs a string of our own that can be
    // changed.
    std::string name = (fs::temp_directory_path() / "zelk_XXXXXX").string();
    if (!mkdtemp(name.data())) std::abort();
    path = name;
  }
  // Runs in the test's own process. The children of the death tests leave through _Exit, which
  // skips destructors, so they don't delete the folder under their parent.
  ~scratch() { fs::remove_all(path); }
  // Puts a library from the program's folder into this one, by default at its top, and returns the
  // full path. Copying the same file to the same place twice throws.
  std::string copy(const char *file, const fs::path &folder = {}) const {
    fs::create_directories(path / folder);
    fs::copy_file(bin / file, path / folder / file);
    return path / folder / file;
  }
};

// Ends the process: 0 when the condition holds.
[[noreturn]] static void finish(bool good) { std::_Exit(good ? 0 : 1); }

// Calls an export of the kernel library's copy that leads into the core library.
static int call_export(const std::string &library, const char *name = "zelk__blas_get_total_jits") {
  void *kernels = dlopen(library.c_str(), RTLD_NOW | RTLD_LOCAL);
  // A code of its own: a library that can't be loaded is not mistaken for a condition that failed,
  // which gives 1.
  if (!kernels) std::_Exit(2);
  return reinterpret_cast<int (*)()>(dlsym(kernels, name))();
}

TEST(stubs_DeathTest, keep_every_argument) {
  // Under the Linux calling convention for x86-64 the first six integers and the eight vectors
  // fill the argument registers, so 7 and 8.5 travel on the stack. A stub that clobbers a register
  // or shifts the stack while loading changes the sum.
  const auto weigh = [] {
    __m256d v[8];
    // The intrinsic takes its highest element first, so v[i] holds i, i + 0.25, i + 0.5 and i +
    // 0.75 in rising order.
    for (int i = 0; i < 8; ++i) v[i] = _mm256_set_pd(i + 0.75, i + 0.5, i + 0.25, i);
    return target_weigh(1, 2, 3, 4, 5, 6, v[0], v[1], v[2], v[3], v[4], v[5], v[6], v[7], 7, 8.5);
  };
  double expected = 1 + 4 + 9 + 16 + 25 + 36 + 39 * 7 + 40 * 8.5;
  // Vector element i has the value i / 4 and place i + 7, after the six integers. The 32 of them
  // end at place 38, hence 39 and 40 above.
  for (int i = 0; i < 32; ++i) expected += (i + 7) * i / 4.0;
  // Called twice because the paths differ: the first call has to load the module, the second finds
  // the function resolved.
  EXPECT_EXIT(finish(weigh() == expected && weigh() == expected), testing::ExitedWithCode(0), "");

  // A variadic call also passes a bound on the vector registers used, in a register that ordinary
  // calls don't need. If the stub loses it, the two doubles may not arrive.
  const auto format = [] {
    char text[100];
    target_format(text, "%d %.2f %s %.1f", 3, 0.25, "and", 8.5);
    return std::string(text) == "3 0.25 and 8.5";
  };
  EXPECT_EXIT(finish(format() && format()), testing::ExitedWithCode(0), "");
}

TEST(stubs_DeathTest, name_what_is_missing) {
  EXPECT_DEATH(target_lacks(), "zelk_test_target.so.*target_lacks");
  // The module's dependencies do offer vsnprintf, but a stub must accept a function only from the
  // module it names, so this has to fail as well.
  EXPECT_DEATH(target_borrows(), "zelk_test_target.so.*vsnprintf");
  EXPECT_DEATH(target_nowhere(), "zelk_test_absent.so.*target_nowhere");
}

TEST(stubs_DeathTest, serve_threads_at_the_first_call) {
  const auto race = [] {
    constexpr int threads = 8;
    // Lets the eight threads go together, so that their first calls meet while nothing is resolved
    // yet.
    std::barrier start(threads);
    std::vector<std::thread> team;
    std::atomic<int> right = 0;
    for (int t = 0; t < threads; ++t) {
      team.emplace_back([&] {
        start.arrive_and_wait();
        right += zelk_serv_cpu_detect() == 5 && zelk_serv_lsame("x", "X", 1, 1);
      });
    }
    for (std::thread &one : team) one.join();
    return right == threads;
  };
  // A process has just one first call, so each attempt at the race needs a fresh one.
  for (int i = 0; i < 5; ++i) EXPECT_EXIT(finish(race()), testing::ExitedWithCode(0), "");
}

TEST(core_library_DeathTest, is_loaded_from_the_folder_of_the_kernels) {
  scratch folder;
  const std::string kernels = folder.copy("zelk_avx2.3.so");
  // The core library isn't in the folder yet. The copy next to this program must not be taken in
  // its place.
  EXPECT_DEATH(call_export(kernels), "zelk_core.3.so.*zelk__blas_get_total_jits");
  const std::string core = folder.copy("zelk_core.3.so");
  // RTLD_NOLOAD yields a handle only for a file that is loaded already. This shows that the copy
  // in the scratch folder was used and not another one of the same name.
  const auto loaded_there = [&] { return call_export(kernels) == 0 && dlopen(core.c_str(), RTLD_NOW | RTLD_NOLOAD); };
  EXPECT_EXIT(finish(loaded_there()), testing::ExitedWithCode(0), "");
}

TEST(core_library_DeathTest, is_found_behind_a_link) {
  scratch folder;
  const std::string kernels = folder.copy("zelk_avx2.3.so", "library");
  // The core library lies beside the real file and not beside the link, so the search has to
  // follow the link first.
  folder.copy("zelk_core.3.so", "library");
  fs::create_directories(folder.path / "links");
  const fs::path link = folder.path / "links/kernels.so";
  fs::create_symlink(kernels, link);
  EXPECT_EXIT(finish(call_export(link) == 0), testing::ExitedWithCode(0), "");
}

TEST(core_library_DeathTest, is_searched_by_name_when_the_path_is_too_long) {
  scratch folder;
  // Common Linux file systems allow at most 255 bytes for one name, so the length has to come from
  // nested folders.
  const fs::path deep = fs::path(std::string(120, 'a')) / std::string(120, 'b') / std::string(120, 'c');
  const std::string kernels = folder.copy("zelk_avx2.3.so", deep);
  folder.copy("zelk_core.3.so", deep);
  EXPECT_DEATH(call_export(kernels), "zelk_core.3.so");
  // In the usual case the core library has loaded the kernels, and is found wherever they lie.
  const auto core_first = [&] {
    return dlopen((bin / "zelk_core.3.so").c_str(), RTLD_NOW | RTLD_LOCAL) && call_export(kernels) == 0;
  };
  EXPECT_EXIT(finish(core_first()), testing::ExitedWithCode(0), "");
}

static module_handle ask_hook(const char *name, uint32_t notice = zelk::platform::delay_before_load) {
  const zelk::platform::delay_load_info info = {name, "any", nullptr, nullptr};
  return zelk::dll_notify_hook(notice, &info);
}

TEST(loading_hook, leaves_other_notices_and_modules_alone) {
  for (uint32_t notice : {0, 2, 3}) EXPECT_EQ(ask_hook("zelk_test_target.so", notice), nullptr);
  // No name at all, a foreign library, a wrong capital and a bare prefix: the hook must decline
  // each of them, so that the ordinary search goes on.
  for (const char *name : {static_cast<const char *>(nullptr), "libc.so.6", "Zelk_test_target.so", "zelk"}) {
    EXPECT_EQ(ask_hook(name), nullptr);
  }
}

// One thread calls us while the linker initialises its module, another one comes from outside at the same moment.
static std::thread other_caller;
// Called by the constructor in the test module, while this thread holds the linker's lock. The
// pause lets the other thread get into the hook and wait for the linker. If the hook kept its own
// lock meanwhile, the call below would wait for that thread, and both would hang.
static void two_first_calls() {
  other_caller = std::thread([] { ask_hook("zelk_absent.so"); });
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  ask_hook("zelk_absent.so");
}
TEST(loading_hook_DeathTest, never_waits_for_the_linker_under_its_lock) {
  const auto load = [] {
    // Ends the process by a signal if the threads block each other, so a deadlock fails the test
    // and doesn't stall the run.
    alarm(20);
    // The module reads this decimal address back and calls it. That works because it is loaded
    // into this same process.
    setenv("ZELK_TEST_WHILE_LOADING", std::to_string(reinterpret_cast<uintptr_t>(&two_first_calls)).c_str(), 1);
    const bool loaded = dlopen((bin / "zelk_test_target.so").c_str(), RTLD_NOW);
    // Joined after dlopen has returned. Inside the constructor we would wait for a thread that may
    // itself need the linker's lock.
    other_caller.join();
    return loaded;
  };
  EXPECT_EXIT(finish(load()), testing::ExitedWithCode(0), "");
}

TEST(loading_hook, takes_siblings_from_their_own_folders_first) {
  const fs::path place = bin.parent_path() / "threading", file = place / "threading_runtime.so";
  fs::create_directories(place);
  // Overwriting copes with a file that an interrupted run left behind.
  fs::copy_file(bin / "zelk_test_target.so", file, fs::copy_options::overwrite_existing);
  const module_handle loaded = ask_hook("threading_runtime.so");
  ASSERT_NE(loaded, nullptr);
  EXPECT_EQ(ask_hook("threading_runtime.so"), loaded);
  // The second answer took no reference: one release unloads the module.
  dlclose(loaded);
  // With RTLD_NOLOAD a null answer means that the module is gone, so the single release above was
  // enough.
  EXPECT_EQ(dlopen(file.c_str(), RTLD_NOW | RTLD_NOLOAD), nullptr);
  fs::remove_all(place);

  // There is no folder for this sibling here, so the hook has to fall back to the program's own.
  // Once the file is removed, it must answer null.
  const fs::path beside = bin / "openmp_runtime.so";
  fs::copy_file(bin / "zelk_test_target.so", beside, fs::copy_options::overwrite_existing);
  const module_handle found = ask_hook("openmp_runtime.so");
  EXPECT_NE(found, nullptr);
  if (found) dlclose(found);
  fs::remove(beside);
  EXPECT_EQ(ask_hook("openmp_runtime.so"), nullptr);
}

TEST(path_join, cuts_the_name_and_refuses_the_folder) {
  char16_t path[zelk::platform::path_limit];
  EXPECT_EQ(std::u16string(zelk::dll_path_join(path, u"/a/", "b.so")), u"/a/b.so");
  EXPECT_EQ(zelk::dll_path_join(path, u"/a/", nullptr), nullptr);

  const std::u16string folder(257, u'f');
  // 257 characters of folder leave room for two of the name: 259 and the terminator fill the path.
  EXPECT_EQ(std::u16string(zelk::dll_path_join(path, folder.c_str(), "name")), folder + u"na");
  // A name of 260 characters is dropped as a whole and not cut, which leaves the folder alone.
  EXPECT_EQ(std::u16string(zelk::dll_path_join(path, u"/a/", std::string(260, 'n').c_str())), u"/a/");
  // A folder of 259 characters just fits, though nothing of the name does. One more character and
  // the answer is null.
  EXPECT_NE(zelk::dll_path_join(path, std::u16string(259, u'f').c_str(), "n"), nullptr);
  EXPECT_EQ(zelk::dll_path_join(path, std::u16string(260, u'f').c_str(), "n"), nullptr);
}

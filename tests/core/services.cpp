// The core library's services: memory, reports, locks, the processor, sine and cosine.
#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <barrier>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <fstream>
#include <limits>
#include <string>
#include <thread>
#include <vector>

#include "core/zelk_core.h"
#include "core/zelk_core_jit.h"
#include "core/zelk_core_settings.h"
#include "core/zelk_core_vectors.h"

TEST(memory, blocks_are_aligned_counted_and_never_null_for_no_bytes) {
  const int64_t live = zelk_core_live_blocks();
  for (int alignment : {1, 32, 64, 128, 4096, 4 << 20}) {
    for (size_t bytes : {size_t(0), size_t(1), size_t(4096), size_t(5000)}) {
      void *block = zelk_serv_allocate(bytes, alignment);
      ASSERT_NE(block, nullptr);
      EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % alignment, 0u);
      // Writes every byte that was asked for, so a block that is too short can show up, above all
      // under a memory checker.
      std::memset(block, 1, bytes);
      EXPECT_EQ(zelk_core_live_blocks(), live + 1);
      zelk_serv_deallocate(block);
    }
  }
  // Freeing null is allowed and must not change the count of live blocks, which is compared at the
  // end.
  zelk_serv_free(nullptr);
  char *zeros = static_cast<char *>(zelk_serv_calloc(3, 5, 64));
  EXPECT_EQ(std::string(zeros, 15), std::string(15, '\0'));
  zelk_serv_free(zeros);
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

// Released blocks serve again, but a small array that stays mustn't hold a large one.
TEST(memory, small_arrays_hold_no_large_blocks) {
  std::vector<void *> arrays;
  for (int i = 0; i < 5; ++i) {
    // Each round leaves a released block of 32 MB behind. If it served the 600 KB array that
    // follows, the usable size would be far above 1 MB. The arrays stay allocated, so every round
    // asks anew.
    zelk_serv_deallocate(zelk_serv_allocate(32 << 20, 64));
    arrays.push_back(zelk_serv_allocate(600 << 10, 64));
    EXPECT_LT(malloc_usable_size(arrays.back()), size_t(1 << 20));
  }
  for (void *array : arrays) zelk_serv_deallocate(array);
}

#ifndef __SANITIZE_ADDRESS__
TEST(memory, a_block_that_serves_again_drives_out_no_other) {
  void *const blocks[] = {zelk_serv_allocate(40 << 20, 64), zelk_serv_allocate(60 << 20, 64)};
  for (void *block : blocks) zelk_serv_deallocate(block);
  // `hblkhd` counts the bytes in blocks that malloc maps on their own, including those released to
  // the library but kept by it. The count would change if reusing the 60 MB block pushed out the
  // one of 40 MB.
  const size_t both = mallinfo2().hblkhd;
  zelk_serv_deallocate(zelk_serv_allocate(60 << 20, 64));
  EXPECT_EQ(mallinfo2().hblkhd, both);
}

TEST(memory, many_threads_keep_a_bounded_share) {
  constexpr int threads = 20;
  const size_t before = mallinfo2().hblkhd;
  // Both barriers count the main thread too. The first makes sure that every thread has released
  // its blocks before the measurement, and the second keeps the threads alive until it is done,
  // because what a thread keeps is given back when it ends.
  std::barrier all_released(threads + 1), measured(threads + 1);
  std::vector<std::thread> team;
  for (int i = 0; i < threads; ++i) {
    team.emplace_back([&] {
      void *const blocks[] = {zelk_serv_allocate(60 << 20, 64), zelk_serv_allocate(60 << 20, 64)};
      for (void *block : blocks) zelk_serv_deallocate(block);
      all_released.arrive_and_wait();
      measured.arrive_and_wait();
    });
  }
  all_released.arrive_and_wait();
  // The threads release 20 * 2 * 60 = 2400 MB together, of which at most 520 MB may stay mapped.
  EXPECT_LE(mallinfo2().hblkhd, before + (520 << 20));
  // A forked child has none of these threads, and a share of its own.
  const pid_t child = fork();
  if (child == 0) {
    // The child works in a new thread and leaves by `_exit` from there, so it never returns into
    // the test, whose barriers and team refer to threads that it doesn't have. It succeeds if the
    // mapped bytes grew, meaning that the released block was kept.
    std::thread([] {
      const size_t at_first = mallinfo2().hblkhd;
      zelk_serv_deallocate(zelk_serv_allocate(60 << 20, 64));
      _exit(mallinfo2().hblkhd > at_first ? 0 : 1);
    }).join();
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  measured.arrive_and_wait();
  for (std::thread &thread : team) thread.join();
  // With all threads joined, nothing that they kept may remain.
  EXPECT_LE(mallinfo2().hblkhd, before);
}

TEST(memory_DeathTest, what_a_thread_keeps_serves_other_sizes_when_memory_is_short) {
  // Runs in a process of its own, since the lowered limit on address space would hamper all later
  // tests.
  const auto run = [] {
    zelk_serv_deallocate(zelk_serv_allocate(60 << 20, 64));
    size_t pages;
    std::ifstream("/proc/self/statm") >> pages;
    // The first number in statm is the size of the address space in pages. Only 40 MB more are
    // allowed, so 80 MB fit only if the 60 MB kept from before are given up first.
    const rlimit little = {pages * 4096 + (40 << 20), RLIM_INFINITY};
    setrlimit(RLIMIT_AS, &little);
    std::_Exit(zelk_serv_allocate(80 << 20, 64) ? 0 : 1);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}
#endif

TEST(memory, sizes_out_of_reach_give_null) {
  // So close to the largest size that adding room for the alignment would wrap around to a small
  // number.
  EXPECT_EQ(zelk_serv_malloc(static_cast<size_t>(-8), 64), nullptr);
  // The product of count and size doesn't fit into size_t.
  EXPECT_EQ(zelk_serv_calloc(SIZE_MAX / 2, 3, 64), nullptr);
}

TEST(memory, fails_on_demand) {
  // Lets one allocation through, fails the next and then works as usual. `zelk_serv_malloc` and
  // `zelk_dft_kpxMalloc` share the countdown, so the second call fails although it goes through
  // another function.
  zelk_core_fail_allocation(1);
  void *first = zelk_serv_malloc(8, 64), *second = zelk_dft_kpxMalloc(8), *third = zelk_serv_malloc(8, 64);
  EXPECT_NE(first, nullptr);
  EXPECT_EQ(second, nullptr);
  EXPECT_NE(third, nullptr);
  zelk_serv_free(first);
  zelk_serv_free(third);
  // Unlike the countdown, this refuses every request until it is taken back.
  zelk_core_refuse_allocations(1);
  EXPECT_EQ(zelk_serv_allocate(8, 64), nullptr);
  EXPECT_EQ(zelk_serv_allocate(8, 64), nullptr);
  zelk_core_refuse_allocations(0);
}

// Computes once more when the thread's other objects are gone.
struct late_work {
  bool wanted = false;
  ~late_work() {
    if (!wanted) return;
    for (int i = 0; i < 3; ++i) {
      void *block = zelk_serv_allocate(2 << 20, 64);
      std::memset(block, 1, 2 << 20);
      zelk_serv_deallocate(block);
    }
  }
};
TEST(memory, serves_destructors_at_the_end_of_a_thread) {
  std::thread([] {
    // Made before the thread's first allocation. Objects of a thread are destroyed in reverse
    // order, so this one outlives any that the library sets up during that allocation, and its
    // destructor allocates after they are gone.
    static thread_local late_work last;
    last.wanted = true;
    zelk_serv_deallocate(zelk_serv_allocate(2 << 20, 64));
  }).join();
}

TEST(memory, copies_are_bounded_and_may_overlap) {
  char text[8] = "abcdef";
  // Moves six characters up by one within the same array. They fill the places 1 to 6, and the
  // zero that was already in place 7 ends the text.
  EXPECT_EQ(zelk_serv_memmove_s(text + 1, 7, text, 6), 0);
  EXPECT_STREQ(text, "aabcdef");
  // Three bytes don't fit into two, so the copy is refused and the text stays whole.
  EXPECT_NE(zelk_serv_memcpy_unbounded_s(text, 2, "xyz", 3), 0);
  EXPECT_STREQ(text, "aabcdef");
}

TEST(reports, are_kept_with_the_routine) {
  const int64_t warnings = zelk_core_warnings(), errors = zelk_core_errors();
  int anything;
  EXPECT_EQ(zelk_serv_check_ptr_and_warn(&anything, "DGEMM"), 0);
  EXPECT_EQ(zelk_core_warnings(), warnings);
  EXPECT_NE(zelk_serv_check_ptr_and_warn(nullptr, "DGEMM"), 0);
  EXPECT_EQ(zelk_core_warnings(), warnings + 1);
  EXPECT_STREQ(zelk_core_last_warning(), "DGEMM");

  const int64_t wrong = 4;
  int64_t position;
  // The length 6 counts, not the terminator, so only SGETRS is kept of the longer text.
  zelk_serv_xerbla("SGETRS and more", &wrong, 6);
  EXPECT_EQ(zelk_core_errors(), errors + 1);
  EXPECT_STREQ(zelk_core_last_error(&position), "SGETRS");
  EXPECT_EQ(position, 4);
}

TEST(modes, follow_their_settings) {
  EXPECT_EQ(zelk_serv_cbwr_get(1), 1);
  EXPECT_EQ(zelk_serv_cbwr_get(-1) & 0x10000, 0);
  zelk_core_set_reproducible(1);
  EXPECT_NE(zelk_serv_cbwr_get(1), 1);
  EXPECT_NE(zelk_serv_cbwr_get(-1) & 0x10000, 0);
  // Modes outlast the test, so each is set back for those that follow.
  zelk_core_set_reproducible(0);

  zelk_core_set_verbose(7);
  EXPECT_EQ(*zelk_serv_verbose_mode(), 1);
  zelk_core_set_verbose(0);
  EXPECT_EQ(*zelk_serv_verbose_mode(), 0);

  EXPECT_TRUE(zelk_serv_lsame("Trans", "t", 1, 1));
  EXPECT_FALSE(zelk_serv_lsame("N", "T", 1, 1));
}

TEST(locks, let_one_thread_in) {
  int32_t word = 0;
  int64_t count = 0;
  std::vector<std::thread> team;
  for (int t = 0; t < 4; ++t) {
    team.emplace_back([&] {
      for (int i = 0; i < 20000; ++i) {
        zelk_serv_lock(&word);
        // A plain increment on purpose: without the lock, threads would overwrite one another's
        // sums and the total would fall short of 4 * 20000.
        count = count + 1;
        zelk_serv_unlock(&word);
      }
    });
  }
  for (std::thread &one : team) one.join();
  EXPECT_EQ(count, 80000);
}

TEST(processor, answers_can_be_set_and_taken_back) {
  EXPECT_EQ(zelk_serv_cpu_detect(), 5);
  const int own = zelk_serv_cpuhasavxvnni();
  for (int answer : {0, 1}) {
    zelk_core_set_processor(ZELK_CORE_CPU_HAS_AVXVNNI, answer);
    EXPECT_EQ(zelk_serv_cpuhasavxvnni(), answer);
  }
  // -1 drops the set answer, and the processor's own one is back.
  zelk_core_set_processor(ZELK_CORE_CPU_HAS_AVXVNNI, -1);
  EXPECT_EQ(zelk_serv_cpuhasavxvnni(), own);

  int largest;
  ASSERT_EQ(zelk_dft_kpxGetMaxCacheSizeB(&largest), 0);
  EXPECT_EQ(zelk_serv_get_cache_size(0), largest);
  for (int level : {1, 2}) {
    const int64_t size = zelk_serv_get_cache_size(level);
    EXPECT_LE(size, largest);
    // The system lists the first cache's two halves apart.
    std::ifstream file("/sys/devices/system/cpu/cpu0/cache/index" + std::to_string(level == 1 ? 0 : 2) + "/size");
    // Reads the number before the unit, so 48K gives 48 and then 48 << 10 = 49152 bytes. Where the
    // file doesn't exist, the comparison is skipped.
    if (int64_t kilobytes; file >> kilobytes) {
      EXPECT_EQ(size, kilobytes << 10) << "level " << level;
    }
  }
}

template <class T, class Function> static void check_sincospi(Function sincospi) {
  T sine, cosine;
  // Exact at multiples of one half, however large, and in the eighths the two agree.
  const T whole = 1 / std::numeric_limits<T>::epsilon();
  // All bases are even, hence whole periods, and the table below holds for each. The largest is
  // 2^51 for double, where neighbouring numbers are still one half apart, so adding q / 2 is
  // exact.
  for (T base : {T(0), T(-2), T(100), whole / 2}) {
    const int quarter[4][2] = {{0, 1}, {1, 0}, {0, -1}, {-1, 0}};
    for (int q = 0; q < 4; ++q) {
      sincospi(base + T(q) / 2, &sine, &cosine);
      EXPECT_EQ(sine, quarter[q][0]) << base << " + " << q << "/2";
      EXPECT_EQ(cosine, quarter[q][1]) << base << " + " << q << "/2";
    }
  }
  sincospi(T(0.25), &sine, &cosine);
  EXPECT_EQ(sine, cosine);
  for (int i = -700; i < 700; ++i) {
    const T x = T(i) / 301;
    sincospi(x, &sine, &cosine);
    // Uses x as already rounded to T, so the error of i / 301 doesn't count against the function.
    const long double angle = 3.14159265358979323846264338327950288L * x;
    // Half a unit in the last place of 1, and the reference's own error.
    const T bound = std::numeric_limits<T>::epsilon() * T(0.26);
    EXPECT_LE(std::abs(sine - std::sin(angle)), bound) << x;
    EXPECT_LE(std::abs(cosine - std::cos(angle)), bound) << x;
  }
  sincospi(std::numeric_limits<T>::infinity(), &sine, &cosine);
  EXPECT_TRUE(std::isnan(sine) && std::isnan(cosine));
}

TEST(sine, of_multiples_of_pi) {
  check_sincospi<double>(zelk_serv_libm_sincospi);
  check_sincospi<float>(zelk_serv_libm_sincospif);
}

TEST(vectors, reach_the_kernels) {
  const int64_t n = 3, one = 1, back = -1;
  const int32_t n32 = 3, one32 = 1, back32 = -1;
  const double two = 2, x[] = {1, 2, 3};
  double y[] = {10, 20, 30};
  // A step of -1 walks y from its end: y[2] gets 2 * 1, y[1] gets 2 * 2 and y[0] gets 2 * 3, which
  // gives 16, 24, 32.
  zelk_blas_daxpy(&n, &two, x, &one, y, &back);
  EXPECT_EQ(std::vector<double>(y, y + 3), (std::vector<double>{16, 24, 32}));
  zelk_blas_lp64_daxpy(&n32, &two, x, &one32, y, &back32);
  EXPECT_EQ(std::vector<double>(y, y + 3), (std::vector<double>{22, 28, 34}));
  EXPECT_EQ(zelk_blas_ddot(&n, x, &one, x, &back), 10);
  EXPECT_EQ(zelk_blas_lp64_ddot(&n32, x, &one32, x, &back32), 10);

  const zelk_complex_float turn = {0, 1}, z[] = {{1, 2}, {3, 4}, {5, 6}};
  zelk_complex_float w[3], sum;
  zelk_blas_lp64_ccopy(&n32, z, &one32, w, &back32);
  // w holds z reversed, and multiplying by i turns its first element 5 + 6i into -6 + 5i.
  zelk_blas_lp64_cscal(&n32, &turn, w, &one32);
  EXPECT_EQ(w[0].re, -6);
  EXPECT_EQ(w[0].im, 5);
  // The step of -1 undoes the reversal, so each z meets its own multiple by i. Without conjugation
  // the terms are -4 - 3i, -24 - 7i and -60 - 11i, together -88 - 21i.
  zelk_blas_lp64_cdotu(&sum, &n32, z, &one32, w, &back32);
  zelk_complex_float expected;
  zelk_blas_cdotu(&expected, &n, z, &one, w, &back);
  EXPECT_EQ(sum.re, -88);
  EXPECT_EQ(sum.im, -21);
  EXPECT_EQ(expected.re, sum.re);
  const double three_four[] = {3, 4};
  const int64_t pair = 2;
  EXPECT_EQ(zelk_blas_xdnrm2(&pair, three_four, &one), 5);
}

TEST(jit_cache, a_forked_child_waits_for_no_other_thread) {
  zelk__blas_write_lock_jit_hashtable(7);
  int status = -1;
  std::thread([&] {
    // The fork happens while another thread holds the lock. That thread doesn't exist in the
    // child, so nobody there would ever release it. Should the child wait after all, the alarm
    // ends it and the status isn't 0.
    const pid_t child = fork();
    if (child == 0) {
      alarm(60);
      zelk__blas_write_lock_jit_hashtable(7);
      zelk__blas_write_unlock_jit_hashtable(7);
      _exit(0);
    }
    waitpid(child, &status, 0);
  }).join();
  zelk__blas_write_unlock_jit_hashtable(7);
  EXPECT_EQ(status, 0);
}

TEST(jit_cache, a_writer_does_not_wait_for_readers) {
  // Entries stay for good, so every run adds one. The cache never looks into them.
  static char entries[1000];
  const int total = zelk__blas_get_total_jits();
  ASSERT_LT(total, 1000);
  // The address only serves as a distinct mark, one byte further on for each run in the same
  // process.
  auto *const entry = reinterpret_cast<zelk_jit_gemm_entry *>(&entries[total]);
  zelk_jit_gemm_entry *first;
  zelk__blas_read_lock_jit_hashtable(4095);
  // The read lock is still held here while the join waits for the writer, so a writer that waited
  // for readers would hang the test.
  std::thread([&] {
    zelk__blas_write_lock_jit_hashtable(4095);
    zelk__blas_write_jit_hashtable(entry, 4095);
    zelk__blas_lock_total_jits();
    zelk__blas_incr_number_jits(4095);
    zelk__blas_unlock_total_jits();
    zelk__blas_write_unlock_jit_hashtable(4095);
  }).join();
  // Needs no lock of its own, because the one taken above is still held. The newest entry comes
  // first, even if earlier runs left others.
  zelk__blas_read_no_lock_jit_hashtable(&first, 4095);
  EXPECT_EQ(first, entry);
  zelk__blas_read_unlock_jit_hashtable(4095);
  zelk__blas_read_with_lock_jit_hashtable(&first, 0);
  EXPECT_EQ(first, nullptr);
  EXPECT_EQ(zelk__blas_get_total_jits(), total + 1);
}

TEST(text, is_cut_to_fit_and_stays_terminated) {
  char to[8] = "xxxxxxx";
  EXPECT_EQ(zelk_serv_strncpy_s(to, 8, "abcd", 3), 0);
  EXPECT_STREQ(to, "abc");
  // The limit of 99 exceeds the text, so all of it is added: 3 + 4 characters and the terminator
  // fill the 8 bytes exactly.
  EXPECT_EQ(zelk_serv_strncat_s(to, 8, "defg", 99), 0);
  EXPECT_STREQ(to, "abcdefg");
  EXPECT_NE(zelk_serv_strncat_s(to, 8, "h", 1), 0);
  // Eight characters leave no room for the terminator, so the call reports an error but still
  // stores the first seven.
  EXPECT_NE(zelk_serv_strncpy_s(to, 8, "12345678", 8), 0);
  EXPECT_STREQ(to, "1234567");
}

TEST(text, of_the_catalog_takes_the_values_that_are_given) {
  // Both texts are copied at once, so the comparison doesn't depend on how long the returned
  // pointers stay valid.
  const std::string plain = zelk_serv_get_msg(167, 0), with_value = zelk_serv_get_msg(167, 1, -2.5);
  EXPECT_EQ(with_value, plain + ": q is -2.5.");
  EXPECT_EQ(zelk_serv_get_msg(360, 1, -2.5), with_value); // the same line for callers that count from 1
  EXPECT_STREQ(zelk_serv_get_msg(5000, 0), "");
}

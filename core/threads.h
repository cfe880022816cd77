// Threads for one operation.
#pragma once

#include <exception>
#include <thread>
#include <vector>

// Runs work(0) to work(threads - 1), on as many threads as the system gives.
template <class Work> void on_threads(int threads, const Work &work) {
  std::vector<std::thread> team;
  int started = 1;
  try {
    team.reserve(threads);
    for (; started < threads; ++started) team.emplace_back(work, started);
  } catch (const std::exception &) { // the rest is done here
  }
  work(0);
  for (int i = started; i < threads; ++i) work(i);
  for (std::thread &one : team) one.join();
}

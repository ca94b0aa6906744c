// What a piece of work takes, in a process of its own: time and the most memory.
#pragma once
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>

struct Cost { double seconds; long kilobytes; };

// The best of three. `run` answers 0; else there is no result: seconds is -1.
template <class F> Cost measure(F run) {
  Cost best{1e9, 0};
  for (int i = 0; i < 3; ++i) {
    auto start = std::chrono::steady_clock::now();
    pid_t child = fork();
    if (!child) _exit(run());
    int status;
    rusage used;
    wait4(child, &status, 0, &used);
    double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    if (status) return {-1, 0};
    if (seconds < best.seconds) best = {seconds, used.ru_maxrss};
  }
  return best;
}

// What the two halves of this program share.
#pragma once

#include <atomic>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <mutex>
#include <random>
#include <string>
#include <thread>
#include <vector>

// The worst error so far, in units of the last place, and where it was.
struct Worst {
  double error = -1, x = 0, y = 0;
  bool isTwo = false;
  void add(double e, double atX, double atY = 0, bool two = false) {
    if (e > error) error = e, x = atX, y = atY, isTwo = two;
  }
  void add(const Worst& o) { add(o.error, o.x, o.y, o.isTwo); }
};

extern uint32_t step;  // of all floats, each how manieth is tried
bool isChosen(const std::string& name);
void report(const std::string& name, double limit, const Worst& worst);
void endThread();

// Runs `part` for every part of the work, on all processors.
template <class Part>
Worst inParallel(unsigned parts, Part part) {
  std::atomic<unsigned> next{0};
  std::mutex lock;
  Worst worst;
  std::vector<std::thread> threads;
  for (unsigned i = 0; i < std::thread::hardware_concurrency(); ++i)
    threads.emplace_back([&] {
      Worst own;
      for (unsigned p; (p = next++) < parts;) own.add(part(p));
      std::lock_guard guard(lock);
      worst.add(own);
      endThread();
    });
  for (std::thread& thread : threads) thread.join();
  return worst;
}

// Arguments of two kinds: every bit pattern, and numbers of the size that programs use.
template <class T>
T anyNumber(std::mt19937_64& random) {
  static const double special[] = {0.0, -0.0,     1,         -1,  0.5,   2,    -2,      3,
                                   -3,  INFINITY, -INFINITY, NAN, 1e-40, 0.75, 1 + 1e-7};
  const uint64_t bits = random();
  if constexpr (std::is_integral_v<T>) return T(random() >> (bits & 63));
  switch (bits & 7) {
    case 0: return T(special[(bits >> 3) % std::size(special)]);
    case 1:
    case 2: {
      T x;
      const uint64_t more = random();
      memcpy(&x, &more, sizeof x);
      return x;
    }
    case 3: return T(std::round(std::ldexp((double)(int64_t)random(), -56)));
    default: return T(std::ldexp((double)(int64_t)random(), -63 + (int)(bits >> 3) % 12 - 4));
  }
}

void tryConversions();
void tryIntegers();
void tryExactFunctions();

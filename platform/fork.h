// Forks of a process whose threads compile.
//
// A child has only the thread that forked. A lock that another thread held is never given back there, and what that one
// was changing stays half changed. So a fork waits until nobody is at such a place, and what threads hold for longer is
// put in order in the child.
#pragma once

#include <atomic>

namespace host {

// Held around short work on what all threads share: everything that is no compile takes turns. A thread may hold it
// again.
class Sharing {
 public:
  Sharing();
  ~Sharing();
  Sharing(const Sharing&) = delete;
};

// Held around the first work of its kind in this process, which makes static objects that stay. A fork waits for it,
// too, but no longer than 20 seconds: that thread may in turn be waiting for the one that forks.
class FirstTime {
 public:
  explicit FirstTime(std::atomic<bool>& done);  // true from the first end on
  ~FirstTime();
  FirstTime(const FirstTime&) = delete;

 private:
  std::atomic<bool>* const done;  // null: it isn't the first time
};

// A static object of this kind has each child call `putInOrder` before anything else.
struct InChild {
  explicit InChild(void (*putInOrder)());

  void (*const putInOrder)();
  const InChild* const next;
};

}  // namespace host

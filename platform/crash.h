// Work on damaged input, or without memory, with code that may crash on it, in a process that must go on.
#pragma once

#include <functional>

namespace host {

// What `survives` needs from the process. Who holds it for several calls saves each from asking the system anew.
class CrashHandlers {
 public:
  CrashHandlers();
  ~CrashHandlers();
  CrashHandlers(const CrashHandlers&) = delete;
};

// Runs `work` and returns false if it crashed. Its frames are then left as they stand, without destructors: it
// should hold no locks, and what it worked on is lost. Other threads and the host's own signal handlers don't
// notice. An exception comes out of it in the same way, for it may have been thrown anywhere: by `new`, in a function
// that counts on memory and has left an object half changed.
bool survives(const std::function<void()>& work);

// The next exception of this thread is thrown with all in order: it takes apart the frames that it leaves.
void unwindNextException();

}  // namespace host

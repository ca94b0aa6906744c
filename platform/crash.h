// Work on damaged input with code that may crash on it, in a process that must go on.
#pragma once

#include <functional>

namespace host {

// Runs `work` and returns false if it crashed. Its frames are then left as they stand, without destructors: it
// should hold no locks, and what it worked on is lost. Other threads and the host's own signal handlers don't
// notice.
bool survives(const std::function<void()>& work);

}  // namespace host

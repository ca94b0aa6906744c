// Room for deep recursion, whatever stack the host gives its threads.
#pragma once

#include <functional>

namespace host {

// Calls `work` where at least 2 MB of stack are left: on the thread's own stack, or else on one that the thread gets from
// us and keeps until it ends. Exceptions come through.
void withRoomOnStack(const std::function<void()>& work);

}  // namespace host

// What a thread gives back when it ends.
//
// C++ would destroy it too early: a host may still compile in the destructors of its own thread-local objects, and the
// main thread's go before all that runs at the end of the process.
#pragma once

namespace host {

// Has `release` called, once, when the calling thread ends, behind all destructors of its objects. The main thread ends
// with the process, and then nothing is called.
void atThreadEnd(void (*release)());

}  // namespace host

// When a program ends, C++ destroys static objects, and threads that still compile would crash on them. This library's
// stay as they are until the process is gone: what the compiler registers for them goes nowhere.
//
// This file belongs to the shared library alone: programs that contain the archive end as all others do.
#include <dlfcn.h>

extern "C" {

// The standard streams count who uses them, and are flushed when the last one leaves: the host's text would be lost.
void leaveStreams(void*) __asm__("_ZNSt8ios_base4InitD1Ev");

int __cxa_atexit(void (*end)(void*), void* object, void* library) {
  if (end != leaveStreams) return 0;
  using Register = int(void (*)(void*), void*, void*);
  auto* const next = reinterpret_cast<Register*>(dlsym(RTLD_NEXT, "__cxa_atexit"));
  return next ? next(end, object, library) : -1;
}
}

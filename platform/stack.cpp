#include "platform/stack.h"

#include <pthread.h>
#include <sys/auxv.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <ucontext.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <exception>
#include <new>
#include <utility>

#include "platform/thread_end.h"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/common_interface_defs.h>
#endif

namespace host {
namespace {

#ifdef __SANITIZE_ADDRESS__
constexpr size_t kNeeded = 6 << 20, kSize = 32 << 20;  // its frames are much larger
#else
constexpr size_t kNeeded = 2 << 20, kSize = 8 << 20;
#endif
constexpr size_t kMostOfMain = 8 << 20;  // whatever the limit: nothing else lies so near to it
constexpr size_t kGuard = 1 << 20;       // may not be touched: a large frame can't jump over it

// The part of memory in which a thread's stack pointer moves.
struct Stack {
  char *begin = nullptr, *end = nullptr;
  bool hasRoomAt(const char* place) const { return place >= begin && place < end && size_t(place - begin) >= kNeeded; }
};

// The main thread's stack grows on demand, down from the name of the program. To learn its size, the C library would read
// the list of all that the process has in memory.
Stack stackOfMainThread() {
  auto* const end = reinterpret_cast<char*>(getauxval(AT_EXECFN));
  rlimit limit;
  if (!end || getrlimit(RLIMIT_STACK, &limit)) return {};
  return {end - std::min<rlim_t>(limit.rlim_cur, kMostOfMain), end};
}

Stack stackOfThread() {
  if (syscall(SYS_gettid) == getpid()) return stackOfMainThread();
  Stack stack;
  pthread_attr_t attributes;
  if (pthread_getattr_np(pthread_self(), &attributes)) return stack;
  void* begin;
  size_t size;
  if (pthread_attr_getstack(&attributes, &begin, &size) == 0)
    stack = {static_cast<char*>(begin), static_cast<char*>(begin) + size};
  pthread_attr_destroy(&attributes);
  return stack;
}

thread_local const Stack hosts = stackOfThread();
thread_local Stack ours;  // made when it is needed
thread_local bool isInUse;

void releaseOurs() {
  munmap(ours.begin - kGuard, kGuard + kSize);
  ours = {};
}

void makeOurs() {
  if (ours.begin) return;
  void* memory = mmap(nullptr, kGuard + kSize, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (memory == MAP_FAILED) throw std::bad_alloc();
  char* begin = static_cast<char*>(memory) + kGuard;
  if (mprotect(begin, kSize, PROT_READ | PROT_WRITE)) {
    munmap(memory, kGuard + kSize);
    throw std::bad_alloc();
  }
  ours = {begin, begin + kSize};
  atThreadEnd(releaseOurs);
}

struct Call {
  const std::function<void()>& work;
  std::exception_ptr thrown;
  ucontext_t caller, callee;
  void* fakeStack = nullptr;  // of the sanitizer
};

void run(uint32_t low, uint32_t high) {
  Call& call = *reinterpret_cast<Call*>(uintptr_t(uint64_t(high) << 32 | low));
#ifdef __SANITIZE_ADDRESS__
  const void* begin;
  size_t size;
  __sanitizer_finish_switch_fiber(nullptr, &begin, &size);
#endif
  try {
    call.work();
  } catch (...) {
    call.thrown = std::current_exception();
  }
#ifdef __SANITIZE_ADDRESS__
  __sanitizer_start_switch_fiber(nullptr, begin, size);
#endif
}

}  // namespace

void withRoomOnStack(const std::function<void()>& work) {
  const char* here = static_cast<const char*>(__builtin_frame_address(0));
  if (isInUse || hosts.hasRoomAt(here)) return work();
  makeOurs();

  Call call{work, {}, {}, {}};
  getcontext(&call.callee);
  call.callee.uc_stack.ss_sp = ours.begin;
  call.callee.uc_stack.ss_size = kSize;
  call.callee.uc_link = &call.caller;
  const uint64_t address = reinterpret_cast<uintptr_t>(&call);
  makecontext(&call.callee, reinterpret_cast<void (*)()>(run), 2, uint32_t(address), uint32_t(address >> 32));
#ifdef __SANITIZE_ADDRESS__
  __sanitizer_start_switch_fiber(&call.fakeStack, ours.begin, kSize);
#endif
  isInUse = true;
  swapcontext(&call.caller, &call.callee);
  isInUse = false;
#ifdef __SANITIZE_ADDRESS__
  __sanitizer_finish_switch_fiber(call.fakeStack, nullptr, nullptr);
#endif
  if (call.thrown) std::rethrow_exception(std::move(call.thrown));
}

}  // namespace host

#include "platform/crash.h"

#include <execinfo.h>
#include <unwind.h>

#include <csetjmp>
#include <csignal>
#include <memory>
#include <utility>

#include "platform/fork.h"

namespace host {
namespace {

constexpr int kSignals[] = {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT};
constexpr int kCount = sizeof kSignals / sizeof *kSignals;
constexpr size_t kStackSize = 64 << 10;

enum { Crashed = 1, Thrown = 2 };
thread_local sigjmp_buf* wayOut;  // of the thread's innermost call
thread_local _Unwind_Exception* thrown;
thread_local bool unwinds;  // the exception that comes next

unsigned users;
thread_local unsigned ownUses;
struct sigaction before[kCount];  // the host's handlers, while there are users

void onSignal(int signal, siginfo_t* info, void* context) {
  if (wayOut) siglongjmp(*wayOut, Crashed);
  for (int i = 0; i < kCount; ++i) {  // somebody else's crash
    if (kSignals[i] != signal) continue;
    const struct sigaction& old = before[i];
    if (old.sa_flags & SA_SIGINFO) return old.sa_sigaction(signal, info, context);
    if (old.sa_handler == SIG_IGN && info->si_code <= 0) return;  // sent, not caused
    if (old.sa_handler != SIG_DFL && old.sa_handler != SIG_IGN) return old.sa_handler(signal);
    std::signal(signal, SIG_DFL);
    raise(signal);  // pending until we return
  }
}

bool isOurs(const struct sigaction& action) {
  return action.sa_flags & SA_SIGINFO && action.sa_sigaction == onSignal;
}

void keep(unsigned wanted) {
  if (!users || (users = wanted)) return;
  for (int i = 0; i < kCount; ++i) {
    struct sigaction now;
    sigaction(kSignals[i], nullptr, &now);
    if (isOurs(now)) sigaction(kSignals[i], &before[i], nullptr);
  }
}

const InChild withoutOtherThreads([] { keep(ownUses); });

// An exception that passes the C library's own frames has it load the unwinder, which ends the process if there is no
// memory for that. Here there still is.
void* frame;
[[maybe_unused]] const int loadsUnwinder = backtrace(&frame, 1);

// A fault whose signal the thread blocks, as workers often block all, ends the process without asking any handler.
class LetThrough {
 public:
  LetThrough() {
    sigset_t faults;
    sigemptyset(&faults);
    for (int signal : {SIGSEGV, SIGBUS, SIGILL, SIGFPE}) sigaddset(&faults, signal);
    pthread_sigmask(SIG_UNBLOCK, &faults, &before);
  }
  ~LetThrough() { pthread_sigmask(SIG_SETMASK, &before, nullptr); }

 private:
  sigset_t before;
};

// A thread that has used up its stack needs another one for the signal handler.
class SignalStack {
 public:
  SignalStack() {
    sigaltstack(nullptr, &old);
    if (!(old.ss_flags & SS_DISABLE)) return;
    memory.reset(new char[kStackSize]);  // not filled with zeros, which takes longer than all else here
    const stack_t ours = {memory.get(), 0, kStackSize};
    sigaltstack(&ours, nullptr);
  }
  ~SignalStack() {
    if (memory) sigaltstack(&old, nullptr);
  }

 private:
  stack_t old;
  std::unique_ptr<char[]> memory;
};

// An exception's way is looked for before it is taken: a search asks each frame's "personality" whether it catches.
// That of `runWithoutUnwinding` leaves at once, when no frame further in catches it. So no destructor runs there.
_Unwind_Reason_Code leave(int, _Unwind_Action actions, _Unwind_Exception_Class, _Unwind_Exception* exception,
                          _Unwind_Context*) {
  if (!(actions & _UA_SEARCH_PHASE) || !wayOut || std::exchange(unwinds, false)) return _URC_CONTINUE_UNWIND;
  thrown = exception;
  siglongjmp(*wayOut, Thrown);
}
__attribute__((used)) _Unwind_Personality_Fn const personality asm("vtc_leave_frames") = leave;

__attribute__((noinline)) void runWithoutUnwinding(const std::function<void()>& work) {
  asm volatile(".cfi_personality 0x9b, vtc_leave_frames");  // 0x9b: what lies that far away is its address
  work();
  asm volatile("");  // so this frame is still there while it works
}

}  // namespace

CrashHandlers::CrashHandlers() {
  const Sharing lock;
  ++ownUses;
  if (users++) return;
  struct sigaction ours = {};
  ours.sa_sigaction = onSignal;
  ours.sa_flags = SA_SIGINFO | SA_ONSTACK;
  sigemptyset(&ours.sa_mask);
  for (int i = 0; i < kCount; ++i) {
    struct sigaction hosts;
    sigaction(kSignals[i], &ours, &hosts);
    if (!isOurs(hosts)) before[i] = hosts;  // else another copy of this library has put it back
  }
}

CrashHandlers::~CrashHandlers() {
  const Sharing lock;
  --ownUses;
  keep(users - 1);
}

void unwindNextException() { unwinds = true; }

bool survives(const std::function<void()>& work) {
  const SignalStack stack;
  sigjmp_buf here;
  struct Scope {
    const CrashHandlers handlers;
    sigjmp_buf* const outer = wayOut;
    ~Scope() { wayOut = outer; }
  } scope;
  const LetThrough signals;
  switch (sigsetjmp(here, /*savesigs=*/1)) {
    case Crashed: return false;
    case Thrown:
      wayOut = scope.outer;
      _Unwind_RaiseException(thrown);  // goes on from here
  }
  wayOut = &here;
  unwinds = false;
  runWithoutUnwinding(work);
  return true;
}

}  // namespace host

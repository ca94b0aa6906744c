// The host may have the system forget its children as they end, and with them what they would have told. But that only
// goes for programs that were started: a child that goes on with our own code stays until we ask for it. So such a one
// stands between us and the program, starts that and waits for it. It uses our memory, while this thread sleeps. In
// emulators it has a copy instead, so the result lies where both see the same.
#include "platform/program.h"

#include <sched.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstring>
#include <new>

namespace host {
namespace {

constexpr size_t kStackSize = 64 << 10;

struct Run {
  char* const* words;
  sigset_t signals;  // that the thread blocks
  int error = 0;
  int status = -1;
  char stacks[2][kStackSize];  // of the two children
};

// Its flags say what happens to the parent, and which signal it gets at the child's end.
pid_t startChild(int (*work)(void*), char (&stack)[kStackSize], int flags, Run& run) {
  return clone(work, stack + kStackSize, flags, &run);
}

int execute(void* argument) {
  Run& run = *static_cast<Run*>(argument);
  sigprocmask(SIG_SETMASK, &run.signals, nullptr);
  execv(run.words[0], run.words);
  run.error = errno;
  _exit(127);
}

// The sanitizer guards the memory between a frame's variables until it returns. This one never does, and what is mapped
// at its place later would be guarded, too.
__attribute__((no_sanitize_address)) int executeAndWait(void* argument) {
  Run& run = *static_cast<Run*>(argument);
  // The host's handlers may not run here, and this process wants to hear of its child.
  for (int signal = 1; signal < NSIG; ++signal) {
    struct sigaction action;
    if (sigaction(signal, nullptr, &action) || (action.sa_handler == SIG_IGN && signal != SIGCHLD)) continue;
    action = {};
    sigaction(signal, &action, nullptr);
  }
  const pid_t program = startChild(execute, run.stacks[1], CLONE_VM | CLONE_VFORK | SIGCHLD, run);
  if (program < 0) run.error = errno;
  int status = 127 << 8;
  while (program >= 0 && waitpid(program, &status, 0) < 0 && errno == EINTR) continue;
  run.status = status;
  _exit(WIFEXITED(status) ? WEXITSTATUS(status) : 127);
}

}  // namespace

int runProgram(const std::vector<std::string>& words, std::string& problem) {
  std::vector<char*> arguments;
  for (const std::string& word : words) arguments.push_back(const_cast<char*>(word.c_str()));
  arguments.push_back(nullptr);
  void* shared = mmap(nullptr, sizeof(Run), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  if (shared == MAP_FAILED) {
    problem = strerror(errno);
    return -1;
  }
  Run& run = *new (shared) Run;
  run.words = arguments.data();

  sigset_t all;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &run.signals);
  pid_t child = -1;
  for (const int signal : {0, SIGCHLD})  // emulators know only children that send the usual signal
    if (child < 0) child = startChild(executeAndWait, run.stacks[0], CLONE_VM | CLONE_VFORK | signal, run);
  if (child < 0) run.error = errno;
  int status = 0;
  while (child >= 0 && waitpid(child, &status, __WALL) < 0 && errno == EINTR) continue;
  pthread_sigmask(SIG_SETMASK, &run.signals, nullptr);
  const int error = run.error;
  if (run.status >= 0) status = run.status;
  munmap(shared, sizeof(Run));

  if (error) {
    problem = strerror(error);
    return -1;
  }
  if (!WIFSIGNALED(status)) return WEXITSTATUS(status);
  problem = strsignal(WTERMSIG(status)) + std::string(WCOREDUMP(status) ? " (core dumped)" : "");
  return -2;
}

}  // namespace host

// How exported functions begin and end: how the host's thread computes with floats, and how its user writes numbers, say
// nothing about a program that it compiles; no exception crosses the C interface, and failures reach the build log. Who
// cancels the thread waits until it is back: the unwinding that ends it would stop at our `catch (...)`, and then the C
// library ends the process.
#pragma once

#include <locale.h>
#include <pthread.h>

#include <cfenv>
#include <new>
#include <type_traits>

#include "common/handles.h"

inline VtcError errorOfCurrentException() {
  try {
    throw;
  } catch (const std::bad_alloc&) {
    return VTC_OUT_OF_MEM;
  } catch (...) {
    return VTC_ERROR;
  }
}

// Rounding to the nearest, no traps, small numbers kept, and "0.5", not "0,5"; the thread's own state comes back at the
// end.
class UsualNumbers {
 public:
  UsualNumbers() : language(uselocale(newlocale(LC_ALL_MASK, "C", nullptr))) {  // the C library has that one ready
    fegetenv(&floats);
    fesetenv(FE_DFL_ENV);
  }
  ~UsualNumbers() {
    fesetenv(&floats);
    uselocale(language);
  }
  UsualNumbers(const UsualNumbers&) = delete;

 private:
  const locale_t language;
  fenv_t floats;
};

class Uncancelled {
 public:
  Uncancelled() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &before); }
  ~Uncancelled() { pthread_setcancelstate(before, nullptr); }
  Uncancelled(const Uncancelled&) = delete;

 private:
  int before;
};

// Exported functions run their work through one of these two.
template <class Work>
VtcError guarded(Work work) {
  static_assert(std::is_same_v<decltype(work()), VtcError>);
  const Uncancelled thread;
  const UsualNumbers numbers;
  try {
    return work();
  } catch (...) {
    return errorOfCurrentException();
  }
}

// For functions that return a pointer or a value: null or zero when the work throws.
template <class Work>
auto guarded(VtcError* err, Work work) -> decltype(work()) {
  const Uncancelled thread;
  const UsualNumbers numbers;
  try {
    return work();
  } catch (...) {
    setError(err, errorOfCurrentException());
    return {};
  }
}

// Ends the build log with the error's text and gives the whole log to the host's callback, which may be
// null. Without a valid compiler the callback gets the text alone. Returns the error.
VtcError reportError(CompilerHandle* compiler, VtcError error, VtcLogFunc log);

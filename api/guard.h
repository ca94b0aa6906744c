// No exception crosses the C interface: exported functions run their work through one of these two.
#pragma once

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

template <class Work>
VtcError guarded(Work work) {
  static_assert(std::is_same_v<decltype(work()), VtcError>);
  try {
    return work();
  } catch (...) {
    return errorOfCurrentException();
  }
}

// For functions that return a pointer or a value: null or zero when the work throws.
template <class Work>
auto guarded(VtcError* err, Work work) -> decltype(work()) {
  try {
    return work();
  } catch (...) {
    setError(err, errorOfCurrentException());
    return {};
  }
}

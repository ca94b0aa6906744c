// Memory in pages of 2 MB, where the system has them. What fills it soon is done in a third of the time that many small
// pages take.
//
// The system clears each page that it hands out, and other threads wait while it maps one. So what a thread gives back
// stays with it, up to a bound, for the next compile.
#pragma once

#include <cstddef>

namespace host {

constexpr size_t kLargePage = 2 << 20;

void* allocateLargePages(size_t size);  // a multiple of kLargePage, not cleared; null: no memory is left
void freeLargePages(void* memory, size_t size);

}  // namespace host

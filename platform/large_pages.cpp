#include "platform/large_pages.h"

#include <sys/mman.h>

#include <cstdint>

#include "platform/thread_end.h"

namespace host {
namespace {

constexpr uint8_t kMostKept = 8;

// Single pages that the thread has given back. Each begins with the address of the next one.
thread_local void* kept;
thread_local uint8_t keptCount;

void* takeKept() {
  void* page = kept;
  kept = *static_cast<void**>(page);
  --keptCount;
  return page;
}

void releaseKept() {
  while (kept) munmap(takeKept(), kLargePage);
}

}  // namespace

void* allocateLargePages(size_t size) {
  if (size == kLargePage && kept) return takeKept();
  const size_t reserved = size + kLargePage;  // so that a page begins in it
  void* memory = mmap(nullptr, reserved, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (memory == MAP_FAILED) return nullptr;
  char* begin = static_cast<char*>(memory);
  char* aligned = begin + (-reinterpret_cast<uintptr_t>(begin) & (kLargePage - 1));
  if (aligned != begin) munmap(begin, aligned - begin);
  munmap(aligned + size, begin + reserved - (aligned + size));
  madvise(aligned, size, MADV_HUGEPAGE);
  return aligned;
}

void freeLargePages(void* memory, size_t size) {
  if (size != kLargePage || keptCount == kMostKept) {
    munmap(memory, size);
    return;
  }
  if (!kept) atThreadEnd(releaseKept);
  *static_cast<void**>(memory) = kept;
  kept = memory;
  ++keptCount;
}

}  // namespace host

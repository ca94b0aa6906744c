#include "platform/large_pages.h"

#include <sys/mman.h>

#include <cstdint>

namespace host {
namespace {

// Single pages that the thread has given back, the last one on top.
struct {
  void* pages[8];
  unsigned count;
  bool threadEnds;  // from now on nothing is kept
} thread_local kept;

struct KeptPagesEnd {
  bool isNeeded = false;
  ~KeptPagesEnd() {
    kept.threadEnds = true;
    while (kept.count) munmap(kept.pages[--kept.count], kLargePage);
  }
};
thread_local KeptPagesEnd keptPagesEnd;

}  // namespace

void* allocateLargePages(size_t size) {
  if (size == kLargePage && kept.count) return kept.pages[--kept.count];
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
  if (size != kLargePage || kept.threadEnds || kept.count == sizeof kept.pages / sizeof *kept.pages) {
    munmap(memory, size);
    return;
  }
  keptPagesEnd.isNeeded = true;  // a thread's object is made, and so destroyed, when it is first used
  kept.pages[kept.count++] = memory;
}

}  // namespace host

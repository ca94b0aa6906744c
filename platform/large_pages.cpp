#include "platform/large_pages.h"

#include <sys/mman.h>

#include <cstdint>

namespace host {

void* allocateLargePages(size_t size) {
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

void freeLargePages(void* memory, size_t size) { munmap(memory, size); }

}  // namespace host

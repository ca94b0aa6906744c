// Memory in pages of 2 MB, where the system has them. What fills it soon is done in a third of the time that many small
// pages take.
#pragma once

#include <cstddef>

namespace host {

constexpr size_t kLargePage = 2 << 20;

void* allocateLargePages(size_t size);  // a multiple of kLargePage; null: no memory is left
void freeLargePages(void* memory, size_t size);

}  // namespace host

#include "platform/large_pages.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <thread>
#include <vector>

namespace {

using host::kLargePage;

// The system refuses to read a file's name where nothing is mapped. Emulators do that, too.
bool isMapped(void* page) { return access(static_cast<char*>(page), F_OK) == 0 || errno != EFAULT; }

TEST(LargePages, StayWithTheirThreadUpToABound) {
  std::vector<void*> pages;
  unsigned kept = 0;
  std::thread([&] {
    for (int i = 0; i < 40; ++i) {
      pages.push_back(host::allocateLargePages(kLargePage));
      *static_cast<int*>(pages.back()) = i;
    }
    for (void* page : pages) host::freeLargePages(page, kLargePage);
    for (void* page : pages) kept += isMapped(page);
    void* again = host::allocateLargePages(kLargePage);
    EXPECT_TRUE(std::find(pages.begin(), pages.end(), again) != pages.end());
    host::freeLargePages(again, kLargePage);
  }).join();
  EXPECT_GT(kept, 2u);
  EXPECT_LT(kept, 16u);
  for (void* page : pages) EXPECT_FALSE(isMapped(page));
}

}  // namespace

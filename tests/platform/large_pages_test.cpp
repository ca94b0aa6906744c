#include "platform/large_pages.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <cerrno>
#include <thread>
#include <vector>

namespace {

using host::kLargePage;

bool isMapped(void* page) { return madvise(page, kLargePage, MADV_NORMAL) == 0 || errno != ENOMEM; }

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

// Which random cases a test tries. For each one the test makes a generator from its number alone, so that a case which
// fails can be tried by itself:
//
//     for (uint32_t seed : RandomCases(400)) {        // usually so many
//       std::mt19937 random(seed);
//
//     N=5000 build/tests/test_sc --gtest_filter='*Random*'            many more
//     SEED=317 N=1 build/tests/test_sc --gtest_filter='*Random*'      only that one
//
// N can also be a share of the usual number, such as 5%: `make quick` tries few cases of every test.
#pragma once

#include <stdint.h>
#include <stdlib.h>
#include <string.h>

#include <algorithm>
#include <random>

class RandomCases {
 public:
  explicit RandomCases(uint32_t usual) : usual_(usual) {
    const char *n = getenv("N"), *seed = getenv("SEED");
    first_ = seed ? atoi(seed) : 0;
    count_ = !n ? usual : strchr(n, '%') ? std::max(1u, uint32_t(usual * atof(n) / 100)) : atoi(n);
  }

  class Iterator {
   public:
    explicit Iterator(uint32_t seed) : seed_(seed) {}
    uint32_t operator*() const { return seed_; }
    void operator++() { ++seed_; }
    bool operator!=(Iterator other) const { return seed_ != other.seed_; }

   private:
    uint32_t seed_;
  };
  Iterator begin() const { return Iterator(first_); }
  Iterator end() const { return Iterator(first_ + count_); }

  uint32_t first() const { return first_; }
  uint32_t count() const { return count_; }
  // What holds for cases on average needn't hold for a few of them.
  bool areMany() const { return count_ >= usual_; }

 private:
  uint32_t first_, count_, usual_;
};

// What a record costs: a million expression nodes in function bodies of a hundred each, and the same in
// one region. Prints nanoseconds and bytes a record; the bytes include the hidden prefix and unused tails.
#include <algorithm>
#include <chrono>
#include <cstdio>

#include "frontend/il/alloc.h"
#include "frontend/il/il_state.h"
#include "frontend/il/region.h"
#include "frontend/state.h"

using namespace fe;

static double once(uint32_t records, uint32_t per_region, uint32_t& bytes) {
  reset_run_state();
  uint32_t before = regions.system_bytes;
  auto start = std::chrono::steady_clock::now();
  for (uint32_t i = 0; i < records; ++i) {
    if (i % per_region == 0) {
      if (i) check_for_done_with_memory_region(il.curr_il_region);
      set_curr_il_region(new_memory_region());
    }
    alloc_expr_node(enk_constant);
  }
  double ns = std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count();
  bytes = regions.system_bytes - before;
  return ns / records;
}

static void run(const char* name, uint32_t records, uint32_t per_region) {
  double best = 1e9;
  uint32_t bytes = 0;
  for (int i = 0; i < 5; ++i) best = std::min(best, once(records, per_region, bytes));
  printf("%-28s %6.1f ns %6.1f bytes a record (%zu of them its own)\n", name, best, double(bytes) / records,
         sizeof(il_expr_node));
}

int main() {
  run("front end: one region", 1'000'000, 1'000'000);
  run("front end: small bodies", 1'000'000, 100);
}

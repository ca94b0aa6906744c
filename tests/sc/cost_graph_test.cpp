// The solver of register allocation: what it finds keeps to all that is forbidden. Where nodes have at most two
// neighbours, and those no others in common, nothing is cheaper.
#include "sc/regalloc/cost_graph.h"

#include "random_cases.h"
#include "sc/test_client.h"

using namespace sc;

namespace {

constexpr uint32_t kNodes = 6, kColours = 5;
// Speaks of the colour of b minus that of a. With a weight, missing the distance costs that much;
// without one, hitting it is forbidden.
struct Wish {
  uint32_t a, b;
  int32_t distance;
  uint16_t weight;  // 0: apart
};

// -1: forbidden.
int32_t CostOf(const std::vector<Wish>& wishes, const std::vector<uint32_t>& forbidden, const uint32_t* colours) {
  int32_t cost = 0;
  for (uint32_t node = 0; node < kNodes; ++node)
    if (forbidden[node] >> colours[node] & 1) return -1;
  for (const Wish& wish : wishes) {
    const bool is = int32_t(colours[wish.b]) - int32_t(colours[wish.a]) == wish.distance;
    if (!wish.weight && is) return -1;
    if (wish.weight && !is) cost += wish.weight;
  }
  return cost;
}

}  // namespace

// Tries every colouring of a small random graph to learn the lowest cost, then holds the solver's
// answer against it.
TEST(CostGraph, FindsWhatIsCheapest) {
  uint32_t solved = 0;
  const RandomCases cases(300);
  for (uint32_t seed : cases) {
    std::mt19937 random(seed);
    const bool isRing = seed % 2;
    std::vector<Wish> wishes;
    for (uint32_t a = 0; a < kNodes; ++a)
      for (uint32_t b = a + 1; b < kNodes; ++b) {
        // Odd seeds make a ring: neighbours in number, plus 0 with 5. Even seeds keep about three
        // pairs in four.
        if (isRing ? b != a + 1 && b - a != kNodes - 1 : random() % 4 == 0) continue;
        // The cast comes before the subtraction because the random number is unsigned and would
        // wrap below zero.
        for (uint32_t i = random() % 3; i > 0; --i) wishes.push_back({a, b, int32_t(random() % 5) - 2, 0});
        if (random() % 2) wishes.push_back({b, a, int32_t(random() % 3) - 1, uint16_t(1 + random() % 9)});
      }
    std::vector<uint32_t> forbidden(kNodes);
    for (uint32_t& colours : forbidden) colours = random() % 3 ? 0 : 1 << random() % kColours;

    int32_t best = -1;
    // 15625 is kColours to the power of kNodes, 5^6, and has to change with them. Each choice is
    // read as digits in base 5: 7 gives node 0 colour 2 and node 1 colour 1.
    for (uint32_t choice = 0, all = 15625; choice < all; ++choice) {
      uint32_t colours[kNodes], left = choice;
      for (uint32_t& colour : colours) colour = left % kColours, left /= kColours;
      const int32_t cost = CostOf(wishes, forbidden, colours);
      if (cost >= 0 && (best < 0 || cost < best)) best = cost;
    }

    sctest::Client client;
    Compiler compiler(client.Info(), 4);
    CostGraph graph(compiler.passArena(), kNodes, kColours);
    for (uint32_t node = 0; node < kNodes; ++node)
      for (uint32_t colour = 0; colour < kColours; ++colour)
        if (forbidden[node] >> colour & 1) graph.Forbid(node, colour);
    for (const Wish& wish : wishes)
      wish.weight ? graph.Prefer(wish.a, wish.b, wish.distance, wish.weight)
                  : graph.KeepApart(wish.a, wish.b, wish.distance);
    graph.Connect();
    bool found = graph.Reduce();
    for (uint32_t node = 0; node < kNodes; ++node) found = found && graph.Decide(node);
    found = found && graph.Finish();
    // On a ring the solver must succeed exactly when a solution exists. Elsewhere it may give up,
    // but must not claim success where none exists.
    ASSERT_TRUE(isRing ? found == (best >= 0) : !found || best >= 0) << seed;
    if (!found) continue;
    ++solved;
    uint32_t colours[kNodes];
    for (uint32_t node = 0; node < kNodes; ++node) colours[node] = graph.ColourOf(node);
    const int32_t cost = CostOf(wishes, forbidden, colours);
    // A forbidden colouring costs -1 and fails here too, as best is at least 0 by now.
    ASSERT_TRUE(isRing ? cost == best : cost >= best) << seed;
  }
  // Keeps the test from passing on a solver that mostly gives up.
  EXPECT_LT(cases.count() / 2, solved);
}

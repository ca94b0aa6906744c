// Puts the instructions of each block into any order that its graph allows. Without a missing edge, nothing that a
// program does depends on that.
#pragma once

#include <gtest/gtest.h>

#include <random>

#include "sc/opt/order/dag.h"

namespace sctest {

inline uint32_t orderSeed;   // of the next program's order

inline void MixInstructions(sc::Compiler* c) {
  std::mt19937 random(orderSeed);
  sc::SCScheduler scheduler(c);
  c->cfg->NumberDensely();
  sc::SCBlockDAGInfo dag(&scheduler);
  for (sc::SCBlock* block : c->cfg->blocks) {
    dag.BuildDAG(block);
    std::vector<sc::SCInstDAGNode*> ready;
    sc::Vector<sc::SCInstDAGNode*> order(c->passArena());
    for (sc::SCInstDAGNode& node : dag.nodes)
      if (!(node.open = node.preds.count)) ready.push_back(&node);
    while (!ready.empty()) {
      std::swap(ready[random() % ready.size()], ready.back());
      sc::SCInstDAGNode* node = ready.back();
      ready.pop_back();
      order.PushBack(node);
      for (const sc::SCDAGEdge& edge : node->succs)
        if (!--edge.node->open) ready.push_back(edge.node);
    }
    ASSERT_EQ(dag.nodes.size(), order.size());
    dag.ApplyOrder(order);
  }
}

}  // namespace sctest

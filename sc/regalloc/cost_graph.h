// A colour for each of many nodes, so that what neighbours cost together is as little as can be found.
//
// Each node has a cost for each colour. An edge costs what its two colours are to each other: some distances between
// them are forbidden, one may be wanted. Nodes with up to two neighbours disappear without loss, since their best
// colour follows from those of the neighbours: what it costs is added there. When only others are left, the caller
// chooses one, which gets the colour that is cheapest with what its neighbours could have; that leaves them with fewer
// neighbours. In the end the nodes come back, the last one first, and each takes its best colour:
//
//     a - b - c       without b, an edge a - c costs what b's best colour does for each pair of colours
#pragma once

#include "sc/core/bitset.h"

namespace sc {

class CostGraph {
 public:
  static constexpr int32_t kMostDistance = 31;

  CostGraph(Arena* arena, uint32_t nodes, uint32_t colours);

  // First, what there is. A pair may come several times.
  void Forbid(uint32_t node, uint32_t colour) { CostsOf(node)[colour] = kInfinite; }
  // b must not have the colour that many behind a's.
  void KeepApart(uint32_t a, uint32_t b, int32_t distance) { Add(a, b, distance, 0); }
  // It costs so much if b has any other.
  void Prefer(uint32_t a, uint32_t b, int32_t distance, uint16_t weight) { Add(a, b, distance, weight); }
  uint64_t BytesOfWishes() const { return uint64_t(wishes_.size()) * sizeof(Wish); }

  // Then: each says whether there is still a solution.
  void Connect();
  bool Reduce();                // all nodes with few neighbours
  bool Decide(uint32_t node);  // … and that one
  bool Finish();
  uint32_t ColourOf(uint32_t node) const { return nodes_[node].colour; }

 private:
  using Cost = uint16_t;
  static constexpr Cost kInfinite = 65535;
  static constexpr uint32_t kNone = ~0u;
  static constexpr uint32_t kMostTableBytes = 64 << 20;

  struct Wish {
    uint32_t a, b;
    int16_t distance;
    uint16_t weight;  // 0: apart
  };
  struct Edge {
    uint32_t ends[2];
    uint32_t next[2];   // edge of each end
    uint64_t apart;     // by kMostDistance + 1 + distance from the first end to the second
    int16_t wanted;     // distance
    uint16_t weight;    // without it
    uint8_t* table;     // in place of these: the cost of each pair, the first end's colours in rows; 255: infinite
  };
  struct Node {
    uint32_t edges;   // the first one
    uint32_t degree;  // neighbours that are left
    uint32_t colour;
    bool isGone;
  };

  static Cost Sum(uint32_t a, uint32_t b) {
    return a == kInfinite || b == kInfinite ? kInfinite : Cost(a + b < kInfinite ? a + b : kInfinite - 1);
  }
  Cost* CostsOf(uint32_t node) { return costs_ + size_t(node) * colours_; }
  void Add(uint32_t a, uint32_t b, int32_t distance, uint16_t weight);
  Edge* Join(uint32_t a, uint32_t b);
  Cost PairCost(const Edge& edge, uint32_t first, uint32_t second) const;
  void FindLeast(const Edge& edge, uint32_t from, const Cost* costs, Cost* least);
  template <class F>
  void ForEachNeighbour(uint32_t node, F visit);
  void Enqueue(uint32_t node);
  uint32_t Dequeue(uint32_t degree);
  void Remove(uint32_t node);
  bool RemoveBetween(uint32_t node);
  uint8_t* MakeTable(const Edge& edge);
  bool Choose(uint32_t node);

  Arena* arena_;
  uint32_t colours_;
  Vector<Wish> wishes_;
  Vector<Edge> edges_;
  Vector<Node> nodes_;
  Cost* costs_;           // of each node, each colour
  BitVector* queues_[3];  // nodes by degree
  uint32_t first_[3] = {};  // none in front of it
  Vector<uint32_t> gone_;
  Vector<uint32_t> byCost_;   // colours
  Cost *least_, *through_;    // of one node
  Cost* table_;               // of one pair
  uint32_t tableBytes_ = 0;
};

}  // namespace sc

/*
 * Shrinks a graph node by node, then rebuilds it in reverse to hand out colours. Add collects
 * wishes and Connect turns them into edges and queues, which Reduce and Decide need; Finish needs
 * every node to be gone. What a leaving node costs its neighbours moves into their rows of costs_
 * or into a table on the edge between them, while its own row and edges stay for its return. The
 * arrays least_, through_ and table_ are scratch space shared by the steps. A false ends the
 * attempt.
 */
#include "sc/regalloc/cost_graph.h"

#include <algorithm>

namespace sc {

CostGraph::CostGraph(Arena* arena, uint32_t nodes, uint32_t colours)
    : arena_(arena),
      colours_(colours),
      wishes_(arena),
      edges_(arena),
      nodes_(arena),
      costs_(arena->MallocArray<Cost>(size_t(nodes) * colours)),
      gone_(arena),
      byCost_(arena),
      least_(arena->MallocArray<Cost>(colours)),
      through_(arena->MallocArray<Cost>(colours)),
      table_(arena->MallocArray<Cost>(size_t(colours) * colours)) {
  std::fill(costs_, costs_ + size_t(nodes) * colours, 0);
  for (uint32_t node = 0; node < nodes; ++node) nodes_.PushBack({kNone, 0, kNone, false});
  // One bit more than there are nodes: when a queue is empty, Dequeue leaves first_ at the number
  // of nodes, and the next search starts there.
  for (BitVector*& queue : queues_) queue = BitVector::Create(nodes + 1, arena);
}

// ---- Edges

void CostGraph::Add(uint32_t a, uint32_t b, int32_t distance, uint16_t weight) {
  // The smaller node becomes the first end, so both orders of a pair meet on one edge. The
  // distance turns with it: Add(5, 2, 3) is stored as node 5 at distance -3 from node 2.
  if (a == b) return;
  if (a > b) std::swap(a, b), distance = -distance;
  wishes_.PushBack({a, b, int16_t(distance), weight});
}

void CostGraph::Connect() {
  // Brings the wishes of a pair together, so that each pair gets one edge. Being stable, it lets
  // the earliest call win among equal weights.
  std::stable_sort(wishes_.begin(), wishes_.end(),
                   [](const Wish& x, const Wish& y) { return x.a != y.a ? x.a < y.a : x.b < y.b; });
  Edge* edge = nullptr;
  for (const Wish& wish : wishes_) {
    if (!edge || edge->ends[0] != wish.a || edge->ends[1] != wish.b) edge = Join(wish.a, wish.b);
    // Weight 0 marks a forbidden distance, so Prefer needs a positive one. Forbidden distances
    // must lie within -31 to 31, which become bits 1 to 63. Of several wanted distances the
    // heaviest stays; weights are not added up.
    if (!wish.weight) edge->apart |= uint64_t(1) << (wish.distance + kMostDistance + 1);
    else if (wish.weight > edge->weight) edge->wanted = wish.distance, edge->weight = wish.weight;
  }
  for (uint32_t node = 0; node < nodes_.size(); ++node) Enqueue(node);
}

CostGraph::Edge* CostGraph::Join(uint32_t a, uint32_t b) {
  // One edge is a link in two lists: next[0] continues that of a, next[1] that of b. Both old
  // heads are read before the new edge replaces them.
  edges_.PushBack({{a, b}, {nodes_[a].edges, nodes_[b].edges}, 0, 0, 0, nullptr});
  nodes_[a].edges = nodes_[b].edges = edges_.size() - 1;
  ++nodes_[a].degree, ++nodes_[b].degree;
  return &edges_.back();
}

CostGraph::Cost CostGraph::PairCost(const Edge& edge, uint32_t first, uint32_t second) const {
  if (edge.table) {
    const uint8_t cost = edge.table[first * colours_ + second];
    return cost == 255 ? kInfinite : cost;
  }
  const int32_t distance = int32_t(second) - int32_t(first);
  // Distances outside the mask are never forbidden, and shifting by them could exceed 64 bits. A
  // forbidden distance stays forbidden even if it is also wanted.
  if (distance >= -kMostDistance && distance <= kMostDistance &&
      edge.apart >> (distance + kMostDistance + 1) & 1)
    return kInfinite;
  return distance == edge.wanted ? 0 : edge.weight;
}

// For each colour of the end `from`, what the other end costs at least, if its colours cost `costs`.
void CostGraph::FindLeast(const Edge& edge, uint32_t from, const Cost* costs, Cost* least) {
  auto pairCost = [&](uint32_t own, uint32_t other) {
    return from ? PairCost(edge, other, own) : PairCost(edge, own, other);
  };
  if (edge.table) {
    for (uint32_t own = 0; own < colours_; ++own) {
      least[own] = kInfinite;
      for (uint32_t other = 0; other < colours_; ++other)
        least[own] = std::min(least[own], Sum(pairCost(own, other), costs[other]));
    }
    return;
  }
  // The cheapest one that isn't forbidden, or the wanted one: few are forbidden to each.
  const uint32_t count = std::min<uint32_t>(colours_, __builtin_popcountll(edge.apart) + 1);
  byCost_.Resize(colours_);
  for (uint32_t colour = 0; colour < colours_; ++colour) byCost_[colour] = colour;
  std::partial_sort(byCost_.begin(), byCost_.begin() + count, byCost_.end(), [costs](uint32_t a, uint32_t b) {
    return costs[a] != costs[b] ? costs[a] < costs[b] : a < b;
  });
  for (uint32_t own = 0; own < colours_; ++own) {
    // Distances run from the first end to the second, so seen from the second they are subtracted.
    // The result may lie outside the colours.
    const int32_t wanted = from ? int32_t(own) - edge.wanted : int32_t(own) + edge.wanted;
    least[own] = wanted >= 0 && wanted < int32_t(colours_) ? Sum(pairCost(own, wanted), costs[wanted]) : kInfinite;
    for (uint32_t i = 0; i < count; ++i) {
      const Cost pair = pairCost(own, byCost_[i]);
      least[own] = std::min(least[own], Sum(pair, costs[byCost_[i]]));
      // Those that follow cost no less, and the wanted one was tried above.
      if (pair != kInfinite) break;
    }
  }
}

// Visits the edge, and which of its ends the neighbour is.
template <class F>
void CostGraph::ForEachNeighbour(uint32_t node, F visit) {
  // The neighbour is at ends[side], so next[!side] goes on in the node's own list. Edges to gone
  // nodes stay linked and are skipped, so Finish can bring a node back just by clearing isGone.
  for (uint32_t i = nodes_[node].edges; i != kNone;) {
    const uint32_t side = edges_[i].ends[0] == node;
    const uint32_t next = edges_[i].next[!side];
    if (!nodes_[edges_[i].ends[side]].isGone) visit(edges_[i], side);
    i = next;
  }
}

// ---- Nodes with few neighbours: the smallest number comes first

void CostGraph::Enqueue(uint32_t node) {
  const uint32_t degree = nodes_[node].degree;
  if (degree > 2) return;
  // Entries in queues for earlier degrees are left where they are; Dequeue drops them.
  queues_[degree]->SetBit(node);
  first_[degree] = std::min(first_[degree], node);
}

uint32_t CostGraph::Dequeue(uint32_t degree) {
  for (;;) {
    const int32_t node = queues_[degree]->FindNext(first_[degree]);
    first_[degree] = node < 0 ? nodes_.size() : node;
    if (node < 0) return kNone;
    queues_[degree]->ClearBit(node);
    // A dropped node isn't lost: Remove queues it anew when its degree falls to two or less.
    if (!nodes_[node].isGone && nodes_[node].degree == degree) return node;
  }
}

void CostGraph::Remove(uint32_t node) {
  nodes_[node].isGone = true;
  gone_.PushBack(node);
  ForEachNeighbour(node, [this](const Edge& edge, uint32_t side) {
    --nodes_[edge.ends[side]].degree;
    Enqueue(edge.ends[side]);
  });
}

bool CostGraph::Reduce() {
  for (;;) {
    // The cheapest work comes first: without neighbours a node just goes, with one it changes a
    // row of costs, with two it may need a table.
    uint32_t node = Dequeue(0);
    if (node == kNone) node = Dequeue(1);
    if (node == kNone) node = Dequeue(2);
    if (node == kNone) return true;
    if (nodes_[node].degree == 2 && !RemoveBetween(node)) return false;
    if (nodes_[node].degree == 1)
      ForEachNeighbour(node, [&](const Edge& edge, uint32_t side) {
        FindLeast(edge, side, CostsOf(node), least_);
        Cost* costs = CostsOf(edge.ends[side]);
        for (uint32_t colour = 0; colour < colours_; ++colour) costs[colour] = Sum(costs[colour], least_[colour]);
      });
    Remove(node);
  }
}

// What the edge costs so far, as a table.
uint8_t* CostGraph::MakeTable(const Edge& edge) {
  uint8_t* table = arena_->MallocArray<uint8_t>(colours_ * colours_);
  tableBytes_ += colours_ * colours_;
  for (uint32_t first = 0; first < colours_; ++first)
    for (uint32_t second = 0; second < colours_; ++second) {
      const Cost cost = PairCost(edge, first, second);
      // A byte keeps finite costs up to 254, and larger ones are cut to that, so 300 becomes 254
      // and doesn't turn infinite.
      table[first * colours_ + second] = cost == kInfinite ? 255 : std::min<Cost>(cost, 254);
    }
  return table;
}

// Its two neighbours get an edge that says what the node's best colour costs.
bool CostGraph::RemoveBetween(uint32_t node) {
  uint32_t edges[2], sides[2], count = 0;
  ForEachNeighbour(node, [&](const Edge& edge, uint32_t side) {
    if (count < 2) edges[count] = uint32_t(&edge - edges_.begin()), sides[count++] = side;
  });
  const Cost* costs = CostsOf(node);
  const Cost least = *std::min_element(costs, costs + colours_);
  if (least == kInfinite) return false;
  // So many best colours that the neighbours can't take them all: whatever they have costs the same.
  uint32_t forbidden = 0;
  bool isPlain = true;
  for (uint32_t edge : edges) {
    isPlain &= !edges_[edge].table && !edges_[edge].weight;
    forbidden += __builtin_popcountll(edges_[edge].apart);
  }
  // If the two edges forbid one and two distances, four equally cheap colours leave at least one
  // over, whatever the neighbours get. Then they need no new edge.
  if (isPlain && uint32_t(std::count(costs, costs + colours_, least)) > forbidden) return true;

  uint32_t a = edges_[edges[0]].ends[sides[0]], b = edges_[edges[1]].ends[sides[1]];
  if (a > b) std::swap(a, b), std::swap(edges[0], edges[1]), std::swap(sides[0], sides[1]);
  // Copies, because Join may move the edges when the vector grows. For the same reason the node's
  // edges are kept as indexes.
  const Edge toA = edges_[edges[0]], toB = edges_[edges[1]];
  Edge* between = nullptr;
  ForEachNeighbour(a, [&](Edge& edge, uint32_t side) {
    if (edge.ends[side] == b) between = &edge;
  });
  // An edge that the two already have is reused and its costs are kept in the table. A second one
  // would count the same neighbour twice in the degrees.
  if (!between) between = Join(a, b);
  if (!between->table) between->table = MakeTable(*between);
  // Here false means that the tables of all edges together take too much memory, not that no
  // solution exists.
  if (tableBytes_ > kMostTableBytes) return false;

  // Below, i is a colour of a and k one of b. The steps find their place in the table whichever of
  // the two is the edge's first end.
  const uint32_t rowStep = between->ends[0] == a ? colours_ : 1, columnStep = between->ends[0] == a ? 1 : colours_;
  Cost *costsOfA = CostsOf(a), *costsOfB = CostsOf(b);
  for (uint32_t i = 0; i < colours_; ++i) {
    for (uint32_t own = 0; own < colours_; ++own)
      through_[own] = Sum(costs[own], sides[0] ? PairCost(toA, own, i) : PairCost(toA, i, own));
    FindLeast(toB, sides[1], through_, least_);
    // What all of a row, or of a column, costs at least belongs to the nodes: a table's numbers are small.
    Cost most = kInfinite;
    for (uint32_t k = 0; k < colours_; ++k) {
      const uint8_t now = between->table[i * rowStep + k * columnStep];
      table_[i * colours_ + k] = Sum(now == 255 ? kInfinite : now, least_[k]);
      most = std::min(most, table_[i * colours_ + k]);
    }
    // A row of 7, 9 and infinite adds 7 to this colour of a and leaves 0, 2 and infinite. If all
    // are infinite, the colour becomes so too, and nothing is subtracted.
    costsOfA[i] = Sum(costsOfA[i], most);
    for (uint32_t k = 0; k < colours_; ++k)
      if (Cost& cost = table_[i * colours_ + k]; cost != kInfinite) cost -= most;
  }
  for (uint32_t k = 0; k < colours_; ++k) {
    Cost most = kInfinite;
    for (uint32_t i = 0; i < colours_; ++i) most = std::min(most, table_[i * colours_ + k]);
    costsOfB[k] = Sum(costsOfB[k], most);
    for (uint32_t i = 0; i < colours_; ++i) {
      // A finite cost means that its column's minimum is finite and no larger, so the subtraction
      // can't wrap.
      const Cost cost = table_[i * colours_ + k];
      between->table[i * rowStep + k * columnStep] = cost == kInfinite ? 255 : std::min<uint32_t>(cost - most, 254);
    }
  }
  return true;
}

// ---- The others

// The cheapest colour, and of these the first.
bool CostGraph::Choose(uint32_t node) {
  const Cost* costs = CostsOf(node);
  const Cost* best = std::min_element(costs, costs + colours_);
  nodes_[node].colour = best - costs;
  return *best != kInfinite;
}

bool CostGraph::Decide(uint32_t node) {
  if (nodes_[node].isGone) return true;
  Cost* costs = CostsOf(node);
  ForEachNeighbour(node, [&](const Edge& edge, uint32_t side) {
    // This is an estimate: each neighbour answers by itself, without regard to its other edges, so
    // the choice needn't be the best one overall.
    FindLeast(edge, !side, CostsOf(edge.ends[side]), least_);
    for (uint32_t colour = 0; colour < colours_; ++colour) costs[colour] = Sum(costs[colour], least_[colour]);
  });
  if (!Choose(node)) return false;
  const uint32_t own = nodes_[node].colour;
  // The neighbours must bear the cost of this colour before Reduce works with their rows.
  ForEachNeighbour(node, [&](const Edge& edge, uint32_t side) {
    Cost* other = CostsOf(edge.ends[side]);
    for (uint32_t colour = 0; colour < colours_; ++colour)
      other[colour] = Sum(other[colour], side ? PairCost(edge, own, colour) : PairCost(edge, colour, own));
  });
  Remove(node);
  return Reduce();
}

bool CostGraph::Finish() {
  while (!gone_.empty()) {
    const uint32_t node = gone_.PopBack();
    nodes_[node].isGone = false;
    // Decide has coloured this one, and its costs include estimates, so it must not choose again.
    if (nodes_[node].colour != kNone) continue;
    Cost* costs = CostsOf(node);
    ForEachNeighbour(node, [&](const Edge& edge, uint32_t side) {
      // A neighbour that isn't gone now was still there when this node left, so it has come back
      // earlier and has its colour.
      const uint32_t other = nodes_[edge.ends[side]].colour;
      for (uint32_t colour = 0; colour < colours_; ++colour)
        costs[colour] = Sum(costs[colour], side ? PairCost(edge, colour, other) : PairCost(edge, other, colour));
    });
    if (!Choose(node)) return false;
  }
  return true;
}

}  // namespace sc

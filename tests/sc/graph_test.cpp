// Editing graphs, their regions, and dominators.
#include <algorithm>
#include <random>
#include <set>

#include "random_cases.h"
#include "sc/core/dominators.h"
#include "sc/core/text.h"
#include "sc/core/verify.h"
#include "sc/test_client.h"

using namespace sc;

namespace {

// The client has to stand before the compiler, which is built from client.Info(): members are
// created in the order they are declared and destroyed in reverse.
struct Graph : testing::Test {
  sctest::Client client;
  Compiler compiler{client.Info(), 4};
  SCCFG* cfg = nullptr;

  void Read(const std::string& text) {
    std::string error;
    cfg = ReadCFG(&compiler, text, &error);
    ASSERT_EQ("", error);
    ASSERT_EQ("", VerifyCFG(cfg, CodeForm::Ssa));
    // The edits under test keep dominators up to date instead of computing them, so they need a
    // right tree to start from.
    cfg->RebuildDominatorsAndLoops();
  }
  // Searches by id at each call, so B(3) still finds its block after edits have put others around
  // it. In the diamond, blocks made later are numbered from 4. The result is null when no block
  // has the id.
  SCBlock* B(uint32_t id) {
    for (SCBlock* block : cfg->blocks)
      if (block->id == id) return block;
    return nullptr;
  }
  SCInst* First(uint32_t id) { return B(id)->GetFirstInst(); }
  // Keeps the order of the list, which tests rely on: the place of a predecessor decides which phi
  // source belongs to it.
  template <class Blocks>
  std::string Ids(const Blocks& list) {
    std::string out;
    for (SCBlock* block : list) out += (out.empty() ? "" : " ") + std::to_string(block->id);
    return out;
  }
  // Follows the links from child to sibling, so the order is that of the tree's own list and not
  // sorted by id.
  std::string DomChildren(SCBlock* block) {
    std::string out;
    for (SCBlock* child = block->dom.child; child; child = child->dom.sibling)
      out += (out.empty() ? "" : " ") + std::to_string(child->id);
    return out;
  }
  // The graph is sound, and its kept dominators are what a new computation gives.
  void ExpectSound() {
    EXPECT_EQ("", VerifyCFG(cfg, CodeForm::Ssa)) << PrintCFG(cfg);
    // Kept by position, since the rebuild below overwrites the parents. The second walk has to
    // meet the blocks in the same order.
    std::vector<SCBlock*> kept;
    for (SCBlock* block : cfg->blocks) kept.push_back(block->dom.parent);
    cfg->RebuildDominatorsAndLoops();
    size_t i = 0;
    for (SCBlock* block : cfg->blocks) EXPECT_EQ(kept[i++], block->dom.parent) << "b" << block->id;
  }
};

// Source 0 of the phi belongs to b1 and source 1 to b2, as in the list of predecessors. Three
// instructions in b3 leave room for splitting it.
const char kDiamond[] = R"(func main b0 b3

b0 in main:
  p0 = V_CMP_U32 1, 2
  v0 = V_MOV_B32 3
  IF_TRUE p0
  -> b1, b2

b1 in main from b0:
  -> b3

b2 in main from b0:
  -> b3

b3 in main from b1, b2:
  v1 = PHI v0, v0
  v2 = V_MOV_B32 v1
  v3 = V_MOV_B32 v2
)";

TEST_F(Graph, DominatorsOfADiamond) {
  Read(kDiamond);
  SCDominator dominators(cfg);
  dominators.Compute();
  // b3 can be reached through b1 or b2, so neither dominates it and it hangs directly below b0.
  EXPECT_EQ("1 3 2", DomChildren(B(0)));
  Vector<Vector<SCBlock*>*> frontiers(compiler.passArena());
  cfg->ComputeDominanceFrontiers(frontiers, true);
  EXPECT_EQ("3", Ids(*frontiers[1]));
  EXPECT_EQ("3", Ids(*frontiers[2]));
  // The frontiers are indexed by block id, and a block without one has a null entry. b0 dominates
  // all four blocks, so nothing lies on its frontier.
  EXPECT_EQ(nullptr, frontiers[0]);
  Vector<SCBlock*> order(compiler.passArena());
  EXPECT_EQ(4u, cfg->CollectPostOrder(false, B(0), nullptr, order));
  // A block comes after its successors, so the join is first and the entry last.
  EXPECT_EQ("3 1 2 0", Ids(order));
  EXPECT_EQ(B(0), cfg->FindCommonDominator(B(3)));
}

// Against plain definitions: a dominates b when b can't be reached around a.
TEST_F(Graph, DominatorsOfRandomGraphs) {
  for (uint32_t seed : RandomCases(30)) {
    std::mt19937 random(seed);
    for (uint32_t size : {1, 2, 3, 5, 8, 12, 30, 60, 100, 2000}) {
      // The check searches the graph once for each block and compares all pairs, 4 million of them
      // for 2000 blocks, so large graphs get only one seed in thirty.
      if (size >= 100 && seed % 30) continue;
      cfg = new (compiler.compileArena()) SCCFG(&compiler);
      std::vector<SCBlock*> blocks;
      // The graph is new, so ids start at 0 and equal the index in blocks. The tables below are
      // indexed by id and depend on it.
      for (uint32_t i = 0; i < size; ++i) blocks.push_back(cfg->NewBlock());
      cfg->functions.Append(new (compiler.compileArena()) FuncRegion(cfg, blocks[0], blocks[size - 1]));
      for (uint32_t i = 0; i + 1 < size; ++i) {
        // Mostly near by, so that trees are deep; a few blocks stay out of reach.
        if (random() % 16) blocks[i]->AddEdge(blocks[i + 1]);
        uint32_t to = random() % 4 ? i + random() % 8 : random() % size;
        // A target of 0 is refused so that the entry keeps no predecessors, and one past the end
        // is dropped. A target equal to i makes a block that loops to itself.
        if (random() % 2 && to > 0 && to < size) blocks[i]->AddEdge(blocks[to]);
      }
      SCDominator(cfg).Compute();
      SCPostDominator(cfg).Compute();

      using Tree = SCBlock::Tree;
      constexpr Tree Dom = SCBlock::Dom, PostDom = SCBlock::PostDom;
      // Marks what can be reached from the root of the tree when one block is taken away. For
      // post-dominators it starts at the last block and follows predecessors. If the root itself
      // is taken away, nothing is reached.
      auto reach = [&](Tree tree, SCBlock* without) {
        std::vector<bool> seen(size);
        std::vector<SCBlock*> stack;
        auto enter = [&](SCBlock* block) {
          // Marked when pushed, not when popped, so a block gets on the stack only once and cycles
          // come to an end.
          if (block != without && !seen[block->id]) seen[block->id] = true, stack.push_back(block);
        };
        enter(tree == PostDom ? blocks[size - 1] : blocks[0]);
        while (!stack.empty()) {
          SCBlock* block = stack.back();
          stack.pop_back();
          for (SCBlock* to : tree == PostDom ? block->preds : block->succs) enter(to);
        }
        return seen;
      };
      for (Tree tree : {Dom, PostDom}) {
        auto links = [&](SCBlock* b) { return b->Links(tree); };
        SCLoopNest nest(cfg, tree == PostDom);
        nest.Build();
        nest.BuildRangeMinimum();
        // Blocks out of reach are known from this: they dominate only themselves and have no
        // parent.
        std::vector<bool> all = reach(tree, nullptr);
        std::vector<uint32_t> depth(size);   // how many blocks dominate it
        std::vector<SCBlock*> nearest(size);
        std::vector<std::vector<bool>> around;
        for (SCBlock* a : blocks) around.push_back(reach(tree, a));
        auto dominates = [&](SCBlock* a, SCBlock* b) {
          // a dominates b when b can be reached, but no longer once a is taken away.
          return a == b || (all[a->id] && all[b->id] && !around[a->id][b->id]);
        };
        for (SCBlock* a : blocks)
          for (SCBlock* b : blocks) depth[b->id] += a != b && dominates(a, b);
        // The dominators of a block form a chain, so the deepest one is the nearest. In b0 -> b1
        // -> b2, b2 is dominated by b0 at depth 0 and b1 at depth 1, so b1 is its parent. The root
        // keeps null.
        for (SCBlock* a : blocks)
          for (SCBlock* b : blocks)
            if (a != b && dominates(a, b) && (!nearest[b->id] || depth[a->id] > depth[nearest[b->id]->id]))
              nearest[b->id] = a;
        for (SCBlock* b : blocks) ASSERT_EQ(nearest[b->id], links(b).parent) << size << ": b" << b->id;
        for (int i = 0; i < 2000; ++i) {
          SCBlock *a = blocks[random() % size], *b = blocks[random() % size];
          ASSERT_EQ(dominates(a, b), nest.IsDfsAncestor(a, b));
          // A block out of reach has no nearest dominator, so the climb below would run into null.
          if (!all[a->id] || !all[b->id]) continue;
          // Climbs from a until a block also dominates b. It ends at the root at the latest, which
          // dominates every block in reach.
          SCBlock* common = a;
          while (!dominates(common, b)) common = nearest[common->id];
          ASSERT_EQ(common, nest.NearestCommonDominator(a, b)) << size;
        }
      }
      // b is in a's frontier when a dominates a predecessor of b, but not b alone.
      Vector<Vector<SCBlock*>*> frontiers(compiler.passArena());
      cfg->ComputeDominanceFrontiers(frontiers, true);
      for (SCBlock* a : blocks) {
        std::string expected;
        for (SCBlock* b : blocks) {
          bool in = false;
          // A lone predecessor of a block in reach passes its dominators on to that block, so only
          // joins can lie on a frontier. With a == b, a loop header that dominates its latch is on
          // its own frontier.
          for (SCBlock* pred : b->preds)
            in |= b->preds.size() > 1 && a->Dominates(pred) && (a == b || !a->Dominates(b));
          if (in) expected += (expected.empty() ? "" : " ") + std::to_string(b->id);
        }
        ASSERT_EQ(expected, frontiers[a->id] ? Ids(*frontiers[a->id]) : "");
      }
    }
    // The frontier lists lie in this arena, so it is emptied only after all sizes of a seed are
    // done.
    compiler.passArena()->ReleaseAll();
  }
}

TEST_F(Graph, SplitsEdgesInPlace) {
  Read(kDiamond);
  SCBlock* block = SCBlock::SplitEdge(B(2), B(3), false);
  // The new block b4 takes the place of b2 among the predecessors, so source 1 of the phi still
  // belongs to the same way.
  EXPECT_EQ("1 4", Ids(B(3)->preds));
  // The new block gets its region here, before the graph is verified.
  block->region = B(3)->region;
  EXPECT_EQ("4", DomChildren(B(2)));
  ExpectSound();
  block = SCBlock::SplitEdge(B(0), B(1), true);
  EXPECT_EQ("5 2", Ids(B(0)->succs));
  // b5 replaces b1 below b0, and b1 now hangs below b5.
  EXPECT_EQ("5 3 2", DomChildren(B(0)));
  block->region = B(0)->region;
  ExpectSound();
}

TEST_F(Graph, SplitsBlocks) {
  Read(kDiamond);
  // Where such a block is already, nothing happens.
  SCBlock* tail = cfg->SplitBlockAt(B(3), B(3)->GetLastInst());
  // Null stands for the end of the block. b3 already ends where the tail begins, so no second
  // block is made.
  EXPECT_EQ(tail, cfg->SplitBlockAt(B(3), nullptr));
  EXPECT_EQ(tail, cfg->SplitBlockAt(tail, tail->GetFirstInst()));
  // b3 was the exit of the function, and that role passes to the block which now holds its end.
  EXPECT_EQ(tail, cfg->GetMainExitBlock());
  ExpectSound();
  // The split is behind p0, so v0 and the branch go to b5. Both outgoing edges go with them, and
  // b0 keeps one edge to b5.
  cfg->SplitBlockAt(B(0), First(0)->GetNextInst());
  EXPECT_EQ("5", Ids(B(0)->succs));
  EXPECT_EQ("1 2", Ids(B(5)->succs));
  ExpectSound();
}

// Source i of a function's phis belongs to its calling block i, whatever happens to the blocks.
TEST_F(Graph, CallsKeepTheirPlace) {
  Read(R"(func main b0 b1
func f1 b2 b2 callers b0, b1

b0 in main:
  v0 = V_MOV_B32 1
  CALL
  -> b1

b1 in main:
  v1 = V_MOV_B32 2
  CALL

b2 in f1:
  v2 = PHI v0, v1
)");
  FuncRegion* function = B(2)->GetFuncRegion();
  SCBlock* call = cfg->SplitBlockAt(B(0), B(0)->GetLastInst());
  // The CALL went into the new block b3, which takes the place of b0 in the list, so source 0 of
  // the phi still belongs to this call.
  EXPECT_EQ("3 1", Ids(function->callingBlocks));
  ExpectSound();
  call->GetLastInst()->Remove();
  call->ClearCalleeRegion();
  // With the first call gone its source goes too, and v1 from b1 moves up from source 1 to source
  // 0.
  EXPECT_EQ(First(1)->GetDst(), First(2)->GetSrc(0));
  ExpectSound();
}

// Phis count the ways into their block: code that comes to lie on one of them, or leaves it, takes its place.
TEST_F(Graph, MovedAndCopiedCodeKeepsTheOrderOfWays) {
  Read(kDiamond);
  SCBlock* piece = SCBlock::SplitEdge(B(1), B(3), true);
  piece->region = B(0)->region;
  Vector<SCBlock*> list(compiler.passArena());
  list.PushBack(piece);
  cfg->MoveBlockChain(list, B(2), piece, piece);
  // b4 has left the edge from b1, which leads straight to b3 again and keeps place 0. On its new
  // edge b4 takes place 1 from b2.
  EXPECT_EQ("1 4", Ids(B(3)->preds));
  EXPECT_EQ("2", Ids(piece->preds));
  // After blocks were moved or copied the dominators are computed anew, so what ExpectSound can
  // still find is what VerifyCFG reports.
  cfg->RebuildDominatorsAndLoops();
  ExpectSound();
  SCBlockMap blocks(compiler.passArena(), 4);
  SCOperandMap operands(compiler.passArena(), 4);
  cfg->CloneBlocks(list, B(1), piece, piece, blocks, operands);
  // The copy b5 goes behind b1 and takes its place 0, while the block it was copied from stays
  // behind b2.
  EXPECT_EQ("5 4", Ids(B(3)->preds));
  cfg->RebuildDominatorsAndLoops();
  ExpectSound();
}

// A phi owns its constants: exchanged ways must not overwrite one with the other.
TEST_F(Graph, ExchangedWaysBringTheirConstants) {
  std::string text = kDiamond;
  // The two constants differ so that an overwrite would show. Correctly exchanged, 5, 6 becomes 6,
  // 5 and not 5, 5 or 6, 6.
  text.replace(text.find("PHI v0, v0"), 10, "PHI 5, 6");
  Read(text);
  SCBlock *x = B(1), *y = B(2);
  B(3)->SwapPredsUnlessDominated(y, x, y);
  EXPECT_EQ("2 1", Ids(B(3)->preds));
  EXPECT_EQ(6u, First(3)->src(0).opnd->imm);
  EXPECT_EQ(5u, First(3)->src(1).opnd->imm);
}

TEST_F(Graph, NewRegions) {
  Read(kDiamond);
  SCInst* at = B(3)->GetLastInst();
  IfThenElse* branch = cfg->CreateIfThenElse(B(3), at);
  // The test adds the branch instruction itself, before the graph is verified.
  branch->entry->Append(SCInst::Create(&compiler, op::IF_TRUE));
  EXPECT_TRUE(branch->entry->IsIfHeader() && branch->exit->IsIfJoin());
  ExpectSound();
  WhileLoop* loop = cfg->CreateWhileLoop(branch->entry->succs[0], nullptr, true);
  EXPECT_EQ(1u, loop->depth);
  ExpectSound();
  WhileLoop* inner = cfg->CreateWhileLoop(loop->entry->succs[0], nullptr, false);
  EXPECT_EQ(2u, inner->entry->GetLoopValue());
  // Nothing leads out of the inner loop yet, so its exit has no dominator. The break made next
  // gives it one, and only then is the graph verified again.
  EXPECT_EQ(nullptr, inner->exit->dom.parent);
  IfWithBreak* leave = cfg->CreateIfWithBreak(inner, inner->entry->succs[0]);
  leave->entry->Append(SCInst::Create(&compiler, op::IF_TRUE));
  EXPECT_EQ(leave->entry->succs[0], inner->exit->dom.parent);
  ExpectSound();
  // The regions were put in front of this instruction, so it is still the last of its block.
  EXPECT_EQ(at, at->block->GetLastInst());
  EXPECT_EQ(inner->entry, leave->entry->GetControlHeader());
  EXPECT_EQ(branch->entry, loop->entry->GetControlHeader());

  // All of that once more, behind itself.
  Vector<SCBlock*> list(compiler.passArena());
  cfg->CollectPostOrder(false, branch->entry, branch->exit, list);
  // Post order reversed puts the entry of the if first and its exit last.
  std::reverse(list.begin(), list.end());
  SCBlockMap blocks(compiler.passArena(), 16);
  SCOperandMap operands(compiler.passArena(), 16);
  uint32_t count = cfg->blocks.Count();
  cfg->CloneBlocks(list, branch->exit, branch->entry, branch->exit, blocks, operands);
  EXPECT_EQ(count + list.size(), cfg->blocks.Count());
  cfg->RebuildDominatorsAndLoops();
  ExpectSound();
  SCBlock* copy = blocks.Lookup(inner->entry);
  // The copied loops are nested like the first ones, so the inner copy has depth 2 again. Its
  // region must be new, with the copy of the outer loop as parent.
  EXPECT_EQ(2u, copy->GetLoopValue());
  EXPECT_TRUE(copy->IsLoopHeader() && copy->region != inner &&
              copy->region->parent == blocks.Lookup(loop->entry)->region);
  // The outermost copy lies beside the first if, not inside it, so both have the same parent.
  EXPECT_EQ(branch->parent, blocks.Lookup(branch->entry)->region->parent);

  // And the copy away, to the front.
  cfg->MoveBlockChain(list, B(0)->succs[0], branch->entry, branch->exit);
  cfg->RebuildDominatorsAndLoops();
  ExpectSound();
  EXPECT_EQ(B(1), branch->entry->preds[0]);
}

}  // namespace

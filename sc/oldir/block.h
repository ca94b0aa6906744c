// Blocks of the old IR. Control flow stays structured: the kind of a block tells its part in an if, a loop, a call or a
// switch, and it knows its partners.
//
//     IfHeader ─▶ then … ─▶ IfFooter ─▶       LoopHeader ─▶ body … ─▶ LoopFooter ─▶ back to the header
//        └─────▶ else … ─────┘                   └─▶ (plain) ─▶ PostLoopFooter ─▶ what follows the loop
//
// A BreakBlock leads to its loop's PostLoopFooter, a ContinueBlock to its LoopFooter. An if's header ends with its
// condition; the then part runs when it holds.
#pragma once

#include "sc/core/block_list.h"
#include "sc/oldir/inst.h"

namespace sc {

enum class BlockKind : uint8_t {
#define IR_BLOCK_KIND(name, text) name,
#include "sc/oldir/block_kinds.def"
#undef IR_BLOCK_KIND
};

class BreakBlock;
class EntryBlock;
class IfFooter;
class IfHeader;
class LoopFooter;
class LoopHeader;
class PostLoopFooter;
class SubrEntryBlock;

class Block : public DListNode {
 public:
  explicit Block(Compiler* owner, BlockKind blockKind = BlockKind::Simple);
  Block(const Block&) = delete;

  BlockKind kind;
  bool removed = false;
  uint32_t id;                       // unique in the compile
  uint32_t nestingLevel = 0;         // of loops
  uint32_t order = 0;                // set by IRCFG::BuildDominators: in the layout, from 1; 0: not reached
  IRCFG* cfg;
  BlockList<Block> succs, preds;
  IRInst* firstReturn = nullptr;     // a dynamic one, until jumps are lowered
  DList<IRInst> insts;               // just the instructions: no markers

  // Set by IRCFG::BuildDominators, too.
  Block* idom = nullptr;             // null: of a function's entry
  BlockList<Block> domChildren, domFrontier;

  template <class T>
  T* As() { return kind == T::kKind ? static_cast<T*>(this) : nullptr; }
  template <class T>
  const T* As() const { return kind == T::kKind ? static_cast<const T*>(this) : nullptr; }
#define IR_BLOCK_KIND(name, text) \
  bool Is##name() const { return kind == BlockKind::name; }
#include "sc/oldir/block_kinds.def"
#undef IR_BLOCK_KIND
  const char* GetKindName() const;
  void BecomePlain() { kind = BlockKind::Simple; }   // the construct that it was a part of goes
  Arena* arena() const;
  void SetNestingLevel(uint32_t level);   // an if's header: of its partners, too

  // ---- Instructions. They take the current source position, or their neighbour's.
  void Append(IRInst* inst);
  void Prepend(IRInst* inst);
  void InsertAfter(IRInst* anchor, IRInst* inst);
  void InsertBefore(IRInst* anchor, IRInst* inst);
  IRInst* GetFirstInst() const { return insts.First(); }
  IRInst* GetLastInst() const { return insts.Last(); }   // null: empty

  // ---- Edges
  static void AddEdge(Block* from, Block* to);           // unless it is there
  static void RemoveEdge(Block* from, Block* to);        // phis lose the source
  void ReplaceSuccessor(Block* old, Block* fresh);       // the place among the successors stays
  void ReplacePredecessor(Block* old, Block* fresh);
  void SplitEdge(Block* succ, Block* middle);            // this → middle → succ
  uint32_t NumPredecessors() const { return preds.size(); }
  bool HasPredecessor(const Block* block) const { return GetPredIndex(block) >= 0; }
  int32_t GetSuccIndex(const Block* block) const { return succs.IndexOf(block); }
  int32_t GetPredIndex(const Block* block) const { return preds.IndexOf(block); }
  void Bypass();                     // its only predecessor then leads to its only successor
  void RemoveAndUnlink();            // out of the layout; its edges must be gone
};

inline void ReadAhead(const Block* block) { FetchAhead<16>(block); }

class EntryBlock : public Block {
 public:
  static constexpr BlockKind kKind = BlockKind::Entry;
  explicit EntryBlock(Compiler* owner) : Block(owner, kKind) {}
  IRInst* lastDeclaration = nullptr;
  // At the end of the declarations, which come first, in the order in which they were made.
  void AddEntryInst(IRInst* inst);
};

class ExitBlock : public Block {
 public:
  static constexpr BlockKind kKind = BlockKind::Exit;
  explicit ExitBlock(Compiler* owner) : Block(owner, kKind) {}
};

class IfHeader : public Block {
 public:
  static constexpr BlockKind kKind = BlockKind::IfHeader;
  // Appends the condition, and makes the then block with its edge, and the footer. The other blocks aren't in the
  // layout yet.
  IfHeader(Compiler* owner, IRInst* conditionInst);
  IRInst* condition;                 // IrCmp1D: its source's channel x, compared with 0
  Block* thenBlock;
  Block* elseBlock = nullptr;
  IfFooter* footer;
  IfHeader* previousCase = nullptr;  // of the same switch
  bool isCase = false;
  uint8_t ilFlags[2] = {};           // bits 19 and 20 of the IL instruction
  void SetCaseLink(IfHeader* previous) { isCase = true, previousCase = previous; }
  void ReplacePart(const Block* old, Block* fresh) { (thenBlock == old ? thenBlock : elseBlock) = fresh; }
  // The last block of either part; the header itself without an else part.
  Block* GetThenEnd();
  Block* GetElseEnd();
};

class IfFooter : public Block {
 public:
  static constexpr BlockKind kKind = BlockKind::IfFooter;
  IfFooter(Compiler* owner, IfHeader* partner) : Block(owner, kKind), header(partner) {}
  IfHeader* header;
};

class LoopHeader : public Block {
 public:
  static constexpr BlockKind kKind = BlockKind::LoopHeader;
  // Runs until a break. Makes both footers and appends the loop's start, whose operands aren't resolved yet.
  explicit LoopHeader(Compiler* owner);
  IRInst* start;                     // IrWhileStart
  LoopFooter* footer;                // where continues lead
  PostLoopFooter* postFooter;        // where breaks do
  int32_t controlValue = 0;          // how IL wants it unrolled
};

class LoopFooter : public Block {
 public:
  static constexpr BlockKind kKind = BlockKind::LoopFooter;
  LoopFooter(Compiler* owner, LoopHeader* partner) : Block(owner, kKind), header(partner) {}
  LoopHeader* header;
};

class PostLoopFooter : public Block {
 public:
  static constexpr BlockKind kKind = BlockKind::PostLoopFooter;
  PostLoopFooter(Compiler* owner, LoopHeader* partner) : Block(owner, kKind), header(partner) {}
  LoopHeader* header;
};

class BreakBlock : public Block {
 public:
  static constexpr BlockKind kKind = BlockKind::Break;
  BreakBlock(Compiler* owner, LoopHeader* left) : Block(owner, kKind), loop(left) {}
  LoopHeader* loop;
};

class ContinueBlock : public Block {
 public:
  static constexpr BlockKind kKind = BlockKind::Continue;
  ContinueBlock(Compiler* owner, LoopHeader* next) : Block(owner, kKind), loop(next) {}
  LoopHeader* loop;
};

class CallBlock : public Block {
 public:
  static constexpr BlockKind kKind = BlockKind::Call;
  CallBlock(Compiler* owner, SubrEntryBlock* called);       // becomes one of its call sites
  SubrEntryBlock* callee;
};

// A function: its blocks stand between entry and exit in the layout, behind the program's exit block.
class SubrEntryBlock : public Block {
 public:
  static constexpr BlockKind kKind = BlockKind::SubrEntry;
  explicit SubrEntryBlock(Compiler* owner);
  Block* exit = nullptr;             // of kind SubrExit; null until the function returns
  Vector<CallBlock*> callSites;
};

class SubrExitBlock : public Block {
 public:
  static constexpr BlockKind kKind = BlockKind::SubrExit;
  SubrExitBlock(Compiler* owner, SubrEntryBlock* partner) : Block(owner, kKind), entry(partner) { partner->exit = this; }
  SubrEntryBlock* entry;
};

// The end of a function's body that stands in place of its call. Dynamic returns with its number lead here.
class InlineFuncEndBlock : public Block {
 public:
  static constexpr BlockKind kKind = BlockKind::InlineFuncEnd;
  InlineFuncEndBlock(Compiler* owner, uint32_t depth) : Block(owner, kKind), number(depth) {}
  uint32_t number;
};

}  // namespace sc

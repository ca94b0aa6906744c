// Programs with labels become programs with ifs and loops, before anything else looks at them.
//
//     label 1                            whileloop
//     A                                    A
//     branch_logicalnz r0, 2               if_logicalnz r0
//     B                                      break
//     branch 1                             endif
//     label 2                              B
//     C                                  endloop
//                                        C
//
// Each function becomes a graph of blocks; ifs, loops and switches that it has are taken apart as well. Then the graph
// is said anew, along the tree of dominators. A block that several others jump to stands behind a piece of code that
// holds all these jumps. When they don't all lead to the piece's end anyway, a loop around it,
// which runs once, makes them breaks.
// A jump that leaves several loops at once notes its target in a register, for who stands behind each of these loops.
#include "sc/decode/branches.h"

#include <algorithm>
#include <bitset>

#include "sc/core/hash_table.h"
#include "sc/core/retry.h"
#include "sc/decode/instruction.h"

namespace sc {

using namespace il;

namespace {

constexpr uint32_t kNone = ~0u;
constexpr uint32_t kFirstRegister = 65000, kFirstLiteral = 50000, kFirstCounter = 60000;  // beyond those of programs
constexpr uint32_t kMostDepth = 4000, kMostLoops = 1000;   // inside of each other
constexpr uint32_t kMostCounters = (kFirstRegister - kFirstCounter) / 3;
constexpr uint32_t kWwww = 0x3333;   // a swizzle

uint32_t Temp(uint32_t i) { return RegisterTypeBits(reg::r) | (kFirstRegister + i); }
uint32_t Counter(uint32_t loop, uint32_t i) { return RegisterTypeBits(reg::r) | (kFirstCounter + 3 * loop + i); }
uint32_t LiteralOf(uint32_t i) { return RegisterTypeBits(reg::l) | (kFirstLiteral + i); }

struct Range {
  uint32_t begin = 0, end = 0;       // words of text_
};

// What the functions of a program share: literals, and loops that count. One function calls another from such a loop.
struct Shared {
  uint32_t numbers = 1;              // literals for 0, 1, …
  uint32_t cases = 0;
  uint32_t loops = 0;
};

class BranchStructurer {
 public:
  BranchStructurer(Compiler* compiler, const ILWords& program, ILText& out, Shared& shared)
      : compiler_(compiler), program_(program), out_(out), shared_(shared), text_(compiler->passArena()),
        nodes_(compiler->passArena()), open_(compiler->passArena()), labels_(compiler->passArena(), 16),
        order_(compiler->passArena()), items_(compiler->passArena()), frames_(compiler->passArena()) {}

  void Run(const uint32_t* begin, const uint32_t* end);   // the words between a function's head and its end

 private:
  struct Node {
    Range text, condition;           // condition: an if's words; the first way is taken when it holds
    uint32_t ways[2] = {kNone, kNone};
    uint32_t index = kNone;          // in order_
    uint32_t dominator = kNone;
    uint32_t loop = kNone;           // header of the innermost loop that holds it; its own, when it is one
    uint32_t outerLoop = kNone;      // of a header
    uint32_t firstInside = kNone, firstBehind = kNone, nextPlaced = kNone;   // joins that it places, the last one first
    uint32_t jumps = 0;              // to a join
    uint32_t number = 0;             // once someone who leaves several loops names it
    bool isHeader = false, isJoin = false;
    bool isStarted = false;          // of a label that only branches name, never
  };
  struct Construct {
    uint32_t opcode;
    uint32_t next = kNone, end = kNone;      // else part; header of a loop; dispatch of a switch
    uint32_t firstCase = 0, depth = 0;       // of a switch; of a counted loop, when it has an index
  };
  struct Case {
    uint32_t value, node;
    bool isDefault;
  };

  // ---- The graph
  void Read(const uint32_t* begin, const uint32_t* end);
  uint32_t NewNode() { return nodes_.PushBack({}), nodes_.size() - 1; }
  void Start(uint32_t node) {
    if (nodes_[node].isStarted) compiler_->FatalError(SCFatalProgram);     // a label stands there twice
    nodes_[node].isStarted = true;
    current_ = node, nodes_[node].text.begin = text_.size();
  }
  void Close() { nodes_[current_].text.end = text_.size(); }
  void Jump(uint32_t to) { Close(), nodes_[current_].ways[0] = to; }
  void Choose(uint32_t ifToken, const uint32_t* begin, const uint32_t* end, uint32_t yes, uint32_t no,
              uint32_t place = ILWords::kMade);
  uint32_t LabelNode(uint32_t label);
  Construct& Innermost(bool loopOnly);
  void ResumeLoopIndex();
  void Dispatch(const Construct& s);
  void SkipEmptyNodes();
  void Sort();
  void FindDominators();
  void FindLoops();
  void PlaceJoins();
  bool Dominates(uint32_t a, uint32_t b) const;
  bool IsInLoop(uint32_t node, uint32_t header) const;

  // ---- The tree of constructs
  enum Kind : uint8_t { Code, If, Loop, Piece, Goto };
  struct Item {
    Kind kind;
    bool wrapped;                    // a piece: in a loop that runs once
    uint32_t node;                   // … whose code this is, that this leads to, that stands behind the piece
    uint32_t body[2];                // first items
    uint32_t next;
  };
  struct List {
    uint32_t first = kNone, last = kNone;
  };
  uint32_t NewItem(Kind kind, uint32_t node) {
    return items_.PushBack({kind, false, node, {kNone, kNone}, kNone}), items_.size() - 1;
  }
  void Append(List& list, uint32_t item);
  void Append(List& list, const List& more);
  bool IsInline(uint32_t from, uint32_t to) const {
    return nodes_[to].index > nodes_[from].index && !nodes_[to].isJoin;
  }
  List Tree(uint32_t node, uint32_t depth);
  List Way(uint32_t from, uint32_t to, uint32_t depth);
  void Enclose(List& list, uint32_t join);
  void EncloseAll(List& list, uint32_t firstPlaced, uint32_t depth);
  uint32_t JumpsAtEnd(uint32_t first, uint32_t target) const;
  uint32_t JumpsInLoop(uint32_t first, uint32_t target) const;

  // ---- Saying it
  struct Frame {                     // a loop that is really there
    uint32_t breakTo, continueTo;
    bool passes = false;             // someone leaves it for further out
  };
  void Say(uint32_t first, uint32_t next);
  void SayJump(uint32_t target, uint32_t next);
  void SayLoop(uint32_t body, uint32_t breakTo, uint32_t continueTo);
  void Word(uint32_t word) { out_.PushBack(word); }
  void Copy(Range range) { out_.Copy(text_, range.begin, range.end); }
  uint32_t NumberOf(uint32_t target) {
    uint32_t& number = nodes_[target].number;
    if (!number) number = ++lastNumber_, shared_.numbers = std::max(shared_.numbers, number + 1);
    return LiteralOf(number);
  }

  Compiler* compiler_;
  const ILWords program_;
  ILText& out_;
  Shared& shared_;
  ILText text_;
  Vector<Node> nodes_;
  Vector<Construct> open_;
  HashMap<uint32_t, uint32_t, IntTraits> labels_;
  Vector<uint32_t> order_;
  Vector<Item> items_;
  Vector<Frame> frames_;
  uint32_t current_ = 0, exit_ = 0, switches_ = 0, lastNumber_ = 0;
  Vector<Case>* cases_ = nullptr;
};

// ---- The graph

void BranchStructurer::Choose(uint32_t ifToken, const uint32_t* begin, const uint32_t* end, uint32_t yes, uint32_t no,
                              uint32_t place) {
  Close();
  Node& node = nodes_[current_];
  node.condition.begin = text_.size();
  text_.PushBack(ifToken, place);
  while (begin != end) text_.PushBack(*begin++);
  node.condition.end = text_.size();
  node.ways[0] = yes, node.ways[1] = no;
}

uint32_t BranchStructurer::LabelNode(uint32_t label) {
  uint32_t node = labels_.Lookup(label);
  if (!node) labels_.SetPair(label, node = NewNode());
  return node;
}

BranchStructurer::Construct& BranchStructurer::Innermost(bool loopOnly) {
  for (uint32_t i = open_.size(); i-- > 0;)
    if (open_[i].opcode == IL_whileloop || (!loopOnly && open_[i].opcode == IL_switch)) return open_[i];
  compiler_->FatalError(SCFatalProgram);
}

// At a loop's begin, and where code from inside another loop may get to: its own value, aL.
void BranchStructurer::ResumeLoopIndex() {
  uint32_t i = open_.size();
  while (i && (open_[i - 1].opcode != IL_whileloop || open_[i - 1].depth == kNone)) --i;
  if (!i) return;
  for (uint32_t word : {uint32_t(IL_mov), RegisterTypeBits(reg::r) | kLoopIndexRegister,
                        Counter(open_[i - 1].depth, 0) | kHasModifiers, kWwww})
    text_.PushBack(word);
}

// The tests of a switch, in the order of its cases.
void BranchStructurer::Dispatch(const Construct& s) {
  Start(s.next);
  uint32_t otherwise = s.end;
  const uint32_t selector = Temp(2 + 2 * s.depth), holds = Temp(3 + 2 * s.depth);
  for (uint32_t i = s.firstCase; i < cases_->size(); ++i) {
    const Case& c = (*cases_)[i];
    if (c.isDefault) {
      otherwise = c.node;
      continue;
    }
    const uint32_t next = NewNode(), literal = LiteralOf(-1 - shared_.cases++);
    for (uint32_t word : {uint32_t(IL_dcl_literal), literal, c.value, c.value, c.value, c.value}) out_.PushBack(word);
    for (uint32_t word : {uint32_t(IL_ieq), holds, selector, literal}) text_.PushBack(word);
    Choose(IL_if_logicalnz, &holds, &holds + 1, c.node, next);
    Start(next);
  }
  Jump(otherwise);
}

void BranchStructurer::Read(const uint32_t* begin, const uint32_t* end) {
  Vector<Case> cases(compiler_->passArena());
  cases_ = &cases;
  NewNode();                                                   // 0 is no label's
  Start(NewNode());
  exit_ = NewNode();
  for (const uint32_t *at = begin, *after; at != end; at = after) {
    after = SkipInstruction(at, end);
    if (!after) compiler_->FatalError(SCFatalProgram);
    const uint32_t token = *at, opcode = OpcodeOf(token), flags = token & 0xFFFF0000;
    const auto conditional = [&](uint32_t ifOpcode, const uint32_t* conditionEnd, uint32_t target) {
      const uint32_t next = NewNode();
      Choose(flags | ifOpcode, at + 1, conditionEnd, target, next, program_.PlaceOf(at));
      Start(next);
    };
    const auto jump = [&](uint32_t target) { Jump(target), Start(NewNode()); };
    const auto close = [&](bool fits) {
      if (open_.empty() || !fits) compiler_->FatalError(SCFatalProgram);
      return open_.PopBack();
    };
    switch (opcode) {
      case IL_label: {
        const uint32_t node = LabelNode(after[-1]);
        Jump(node);
        Start(node);
        ResumeLoopIndex();
        break;
      }
      case IL_call: case IL_callnz: case IL_call_logicalz: case IL_call_logicalnz:
        text_.Copy(program_, at, after);
        ResumeLoopIndex();
        break;
      case IL_branch: jump(LabelNode(after[-1])); break;
      case IL_branch_logicalz: conditional(IL_if_logicalz, after - 1, LabelNode(after[-1])); break;
      case IL_branch_logicalnz: conditional(IL_if_logicalnz, after - 1, LabelNode(after[-1])); break;

      case IL_ifc: case IL_ifnz: case IL_if_logicalz: case IL_if_logicalnz: {
        const uint32_t yes = NewNode(), no = NewNode();
        Choose(token, at + 1, after, yes, no, program_.PlaceOf(at));
        open_.PushBack({IL_if_logicalnz, no, NewNode()});
        Start(yes);
        break;
      }
      case IL_else: {
        if (open_.empty() || open_.back().opcode != IL_if_logicalnz || open_.back().next == kNone)
          compiler_->FatalError(SCFatalProgram);
        Construct& c = open_.back();
        Jump(c.end);
        Start(c.next);
        c.next = kNone;
        break;
      }
      case IL_endif: {
        const Construct c = close(!open_.empty() && open_.back().opcode == IL_if_logicalnz);
        Jump(c.end);
        if (c.next != kNone) Start(c.next), Jump(c.end);
        Start(c.end);
        break;
      }
      case IL_whileloop: {
        const uint32_t header = NewNode();
        Jump(header);
        open_.PushBack({IL_whileloop, header, NewNode(), 0, kNone});
        Start(header);
        break;
      }
      case IL_endloop: {
        const Construct c = close(!open_.empty() && open_.back().opcode == IL_whileloop);
        Jump(c.next);
        Start(c.end);
        if (c.depth != kNone)
          for (uint32_t word : {uint32_t(IL_mov), RegisterTypeBits(reg::r) | kLoopIndexRegister, Counter(c.depth, 1)})
            text_.PushBack(word);
        break;
      }
      case IL_break: jump(Innermost(false).end); break;
      case IL_breakc: conditional(IL_ifc, after, Innermost(false).end); break;
      case IL_break_logicalz: conditional(IL_if_logicalz, after, Innermost(false).end); break;
      case IL_break_logicalnz: conditional(IL_if_logicalnz, after, Innermost(false).end); break;
      case IL_continue: jump(Innermost(true).next); break;
      case IL_continuec: conditional(IL_ifc, after, Innermost(true).next); break;
      case IL_continue_logicalz: conditional(IL_if_logicalz, after, Innermost(true).next); break;
      case IL_continue_logicalnz: conditional(IL_if_logicalnz, after, Innermost(true).next); break;

      case IL_switch: {
        const uint32_t dispatch = NewNode(), depth = switches_++;
        text_.PushBack(IL_mov, program_.PlaceOf(at)), text_.PushBack(Temp(2 + 2 * depth));
        for (const uint32_t* word = at + 1; word != after; ++word) text_.PushBack(*word);
        Jump(dispatch);
        open_.PushBack({IL_switch, dispatch, NewNode(), cases.size(), depth});
        Start(NewNode());
        break;
      }
      case IL_case: case IL_default: {
        if (open_.empty() || open_.back().opcode != IL_switch) compiler_->FatalError(SCFatalProgram);
        const uint32_t node = NewNode();
        cases.PushBack({opcode == IL_case ? after[-1] : 0, node, opcode == IL_default});
        Jump(node);
        Start(node);
        break;
      }
      case IL_endswitch: {
        const Construct c = close(!open_.empty() && open_.back().opcode == IL_switch);
        Jump(c.end);
        Dispatch(c);
        Start(c.end);
        while (cases.size() > c.firstCase) cases.PopBack();
        break;
      }
      case IL_loop: {
        // As ExpansionInfo::OpenCountedLoop does it.
        const bool countsIndex = !(token >> 16 & 1);
        const uint32_t depth = shared_.loops++, header = NewNode(), end = NewNode(), body = NewNode();
        const uint32_t count = Counter(depth, 0), outer = Counter(depth, 1), runs = Counter(depth, 2);
        const uint32_t index = RegisterTypeBits(reg::r) | kLoopIndexRegister;
        shared_.numbers = std::max(shared_.numbers, 2u);
        if (shared_.loops > kMostCounters) compiler_->FatalError(SCFatalProgram);
        const auto say = [&](std::initializer_list<uint32_t> words) {
          for (uint32_t word : words) text_.PushBack(word);
        };
        constexpr uint32_t kX = 1, kW = 64, kYyyy = 0x1111, kZzzz = 0x2222;    // written channels, swizzles
        say({IL_mov, count});
        for (const uint32_t* word = at + 1; word != after; ++word) text_.PushBack(*word);
        if (countsIndex) {
          say({IL_mov, outer, index});
          say({IL_isub, count | kHasModifiers, kW, count | kHasModifiers, kYyyy, count | kHasModifiers, kZzzz});
        }
        Jump(header);
        open_.PushBack({IL_whileloop, header, end, 0, countsIndex ? depth : kNone});
        Start(header);
        say({IL_ilt, runs, LiteralOf(0), count});
        Choose(IL_if_logicalnz, &runs, &runs + 1, body, end);
        Start(body);
        say({IL_isub, count | kHasModifiers, kX, count, LiteralOf(1)});
        if (countsIndex) {
          say({IL_iadd, count | kHasModifiers, kW, count | kHasModifiers, kWwww, count | kHasModifiers, kZzzz});
          ResumeLoopIndex();
        }
        break;
      }

      case IL_ret: case IL_ret_dyn:
        text_.PushBack(token, program_.PlaceOf(at));
        Close();
        Start(NewNode());
        break;
      default:
        // Declarations hold for the whole function.
        (HasProperty(opcode, DECLARATION) ? out_ : text_).Copy(program_, at, after);
    }
  }
  if (!open_.empty()) compiler_->FatalError(SCFatalProgram);
  Jump(exit_);
  Start(exit_);
  Close();
}

// Jumps to where nothing stands lead on: an endif between a loop's end and its label is no second way into the loop.
void BranchStructurer::SkipEmptyNodes() {
  const auto onlyWay = [&](uint32_t node) {
    const Node& n = nodes_[node];
    const bool isEmpty = n.text.begin == n.text.end && n.condition.begin == n.condition.end;
    return isEmpty && n.ways[1] == kNone ? n.ways[0] : kNone;
  };
  // Two labels that lead to each other, with nothing between, would hold the wave for ever. There the program ends,
  // or the function.
  for (uint32_t node = 0; node < nodes_.size(); ++node) {
    const uint32_t next = onlyWay(node);
    if (next != kNone && next != node && onlyWay(next) == node) nodes_[node].ways[0] = exit_;
  }
  constexpr uint32_t kMostSteps = 64;
  for (Node& node : nodes_)
    for (uint32_t& way : node.ways)
      for (uint32_t step = 0; way != kNone && step < kMostSteps; ++step) {
        const uint32_t next = onlyWay(way);
        if (next == kNone) break;
        way = next;
      }
}

// Those that are reached, each behind all from which a way leads there that doesn't go back.
void BranchStructurer::Sort() {
  struct Visit {
    uint32_t node, way;
  };
  Vector<Visit> stack(compiler_->passArena());
  constexpr uint32_t kFirst = 1, kSeen = kNone - 1;
  stack.PushBack({kFirst, 2});
  nodes_[kFirst].index = kSeen;
  while (!stack.empty()) {
    Visit& top = stack.back();
    if (!top.way) {
      order_.PushBack(top.node);
      stack.PopBack();
      continue;
    }
    const uint32_t to = nodes_[top.node].ways[--top.way];
    if (to == kNone || nodes_[to].index != kNone) continue;
    if (!nodes_[to].isStarted) compiler_->FatalError(SCFatalProgram);
    nodes_[to].index = kSeen;
    stack.PushBack({to, 2});
  }
  std::reverse(order_.begin(), order_.end());
  for (uint32_t i = 0; i < order_.size(); ++i) nodes_[order_[i]].index = i;
}

// Going over the order again until nothing changes.
void BranchStructurer::FindDominators() {
  const auto meet = [&](uint32_t a, uint32_t b) {
    while (a != b) {
      uint32_t& later = nodes_[a].index > nodes_[b].index ? a : b;
      later = nodes_[later].dominator;
    }
    return a;
  };
  nodes_[order_[0]].dominator = order_[0];
  for (bool changed = true; changed;) {
    changed = false;
    for (uint32_t from : order_)
      for (uint32_t to : nodes_[from].ways) {
        if (to == kNone || to == order_[0]) continue;
        uint32_t& dominator = nodes_[to].dominator;
        const uint32_t fresh = dominator == kNone ? from : meet(dominator, from);
        changed |= fresh != dominator;
        dominator = fresh;
      }
  }
}

bool BranchStructurer::Dominates(uint32_t a, uint32_t b) const {
  while (nodes_[b].index > nodes_[a].index) b = nodes_[b].dominator;
  return a == b;
}

void BranchStructurer::FindLoops() {
  Vector<Range> edges(compiler_->passArena());                 // backwards: from, to
  Vector<uint32_t> firstEdge(compiler_->passArena()), work(compiler_->passArena());
  for (uint32_t from : order_)
    for (uint32_t to : nodes_[from].ways)
      if (to != kNone) edges.PushBack({to, from});
  std::stable_sort(edges.begin(), edges.end(), [&](const Range& a, const Range& b) {
    return nodes_[a.begin].index < nodes_[b.begin].index;
  });
  firstEdge.Resize(order_.size() + 1);
  for (const Range& edge : edges) ++firstEdge[nodes_[edge.begin].index + 1];
  for (uint32_t i = 0; i < order_.size(); ++i) firstEdge[i + 1] += firstEdge[i];

  // Inner loops first. One that is known stands for all that it holds.
  const auto outermost = [&](uint32_t node) {
    uint32_t header = nodes_[node].loop;
    if (header == kNone) return node;
    while (nodes_[header].outerLoop != kNone) header = nodes_[header].outerLoop;
    return header;
  };
  for (uint32_t i = order_.size(); i-- > 0;) {
    const uint32_t header = order_[i];
    for (uint32_t e = firstEdge[i]; e < firstEdge[i + 1]; ++e) {
      const uint32_t from = edges[e].end;
      if (nodes_[from].index < i) continue;
      if (!Dominates(header, from)) {
        compiler_->Print("Can't recognize type of region\n");
        compiler_->FatalError(SCFatalProgram);
      }
      nodes_[header].isHeader = true;
      work.PushBack(from);
    }
    if (!nodes_[header].isHeader) continue;
    nodes_[header].loop = header;
    while (!work.empty()) {
      const uint32_t inner = outermost(work.PopBack());
      if (inner == header) continue;
      uint32_t& place = nodes_[inner].isHeader ? nodes_[inner].outerLoop : nodes_[inner].loop;
      if (place != kNone) continue;
      place = header;
      const uint32_t index = nodes_[inner].index;
      for (uint32_t e = firstEdge[index]; e < firstEdge[index + 1]; ++e)
        if (nodes_[edges[e].end].index < index || !nodes_[inner].isHeader) work.PushBack(edges[e].end);
    }
  }
}

bool BranchStructurer::IsInLoop(uint32_t node, uint32_t header) const {
  uint32_t loop = nodes_[node].loop;
  while (loop != kNone && loop != header) loop = nodes_[loop].outerLoop;
  return loop == header;
}

// A join is reached by several jumps, or from inside a loop that doesn't hold it. It stands behind what its dominator
// leads to; when it lies outside of loops that hold the dominator, behind the outermost of these.
void BranchStructurer::PlaceJoins() {
  Vector<uint8_t> reached(compiler_->passArena());
  reached.Resize(nodes_.size());
  for (uint32_t from : order_)
    for (uint32_t to : nodes_[from].ways) {
      if (to == kNone || nodes_[to].index <= nodes_[from].index) continue;
      Node& node = nodes_[to];
      ++node.jumps;
      const uint32_t loop = nodes_[from].loop;
      if (reached[to]++ || (loop != kNone && !IsInLoop(to, loop))) node.isJoin = true;
      reached[to] = 1;
    }
  for (uint32_t join : order_) {
    if (!nodes_[join].isJoin) continue;
    const uint32_t dominator = nodes_[join].dominator;
    uint32_t place = kNone;
    for (uint32_t loop = nodes_[dominator].loop; loop != kNone && !IsInLoop(join, loop); loop = nodes_[loop].outerLoop)
      place = loop;
    uint32_t& first = place == kNone ? nodes_[dominator].firstInside : nodes_[place].firstBehind;
    nodes_[join].nextPlaced = first;
    first = join;
  }
}

// ---- The tree of constructs

void BranchStructurer::Append(List& list, uint32_t item) { Append(list, List{item, item}); }
void BranchStructurer::Append(List& list, const List& more) {
  if (more.first == kNone) return;
  if (list.first == kNone) list.first = more.first;
  else items_[list.last].next = more.first;
  list.last = more.last;
}

BranchStructurer::List BranchStructurer::Way(uint32_t from, uint32_t to, uint32_t depth) {
  if (IsInline(from, to)) return Tree(to, depth + 1);
  List list;
  Append(list, NewItem(Goto, to));
  return list;
}

// What was made so far becomes the piece in front of a join.
void BranchStructurer::Enclose(List& list, uint32_t join) {
  const uint32_t piece = NewItem(Piece, join);
  items_[piece].body[0] = list.first;
  items_[piece].wrapped = JumpsAtEnd(list.first, join) != nodes_[join].jumps;
  list = {piece, piece};
}

// … of the first one, which then belongs to the piece in front of the second, and so on.
void BranchStructurer::EncloseAll(List& list, uint32_t firstPlaced, uint32_t depth) {
  Vector<uint32_t> joins(compiler_->passArena());
  for (uint32_t join = firstPlaced; join != kNone; join = nodes_[join].nextPlaced) joins.PushBack(join);
  while (!joins.empty()) {
    const uint32_t join = joins.PopBack();
    Enclose(list, join);
    Append(list, Tree(join, depth + 1));
  }
}

BranchStructurer::List BranchStructurer::Tree(uint32_t node, uint32_t depth) {
  if (depth > kMostDepth) compiler_->FatalError(SCFatalProgram);
  List all;
  for (;;) {
    const uint32_t yes = nodes_[node].ways[0], no = nodes_[node].ways[1];
    const bool isHeader = nodes_[node].isHeader;
    List list;
    Append(list, NewItem(Code, node));
    if (no != kNone) {
      const List first = Way(node, yes, depth), second = Way(node, no, depth);
      const uint32_t choice = NewItem(If, node);
      items_[choice].body[0] = first.first, items_[choice].body[1] = second.first;
      Append(list, choice);
    } else if (yes != kNone) {
      if (!isHeader && IsInline(node, yes)) {
        Append(all, list);
        node = yes;
        continue;
      }
      Append(list, Way(node, yes, depth));
    }
    uint32_t last = nodes_[node].firstInside;
    if (isHeader) {
      EncloseAll(list, last, depth);
      const uint32_t loop = NewItem(Loop, node);
      items_[loop].body[0] = list.first;
      list = {loop, loop};
      last = nodes_[node].firstBehind;
    }
    if (last != kNone) {
      EncloseAll(list, nodes_[last].nextPlaced, depth);
      Enclose(list, last);
    }
    Append(all, list);
    if (last == kNone) return all;
    node = last;
  }
}

// Jumps to the target that lead there anyway, when it follows the list.
uint32_t BranchStructurer::JumpsAtEnd(uint32_t first, uint32_t target) const {
  if (first == kNone) return 0;
  while (items_[first].next != kNone) first = items_[first].next;
  const Item& last = items_[first];
  switch (last.kind) {
    case Goto: return last.node == target;
    case If: return JumpsAtEnd(last.body[0], target) + JumpsAtEnd(last.body[1], target);
    case Loop: return JumpsInLoop(last.body[0], target);
    default: return 0;
  }
}

// Those that a break is enough for.
uint32_t BranchStructurer::JumpsInLoop(uint32_t first, uint32_t target) const {
  uint32_t count = 0;
  for (; first != kNone; first = items_[first].next) {
    const Item& item = items_[first];
    if (item.kind == Goto) count += item.node == target;
    if (item.kind == If) count += JumpsInLoop(item.body[0], target) + JumpsInLoop(item.body[1], target);
    if (item.kind == Piece && !item.wrapped) count += JumpsInLoop(item.body[0], target);
  }
  return count;
}

// ---- Saying it. Register 0 holds where a jump out of several loops goes, or 0.

void BranchStructurer::SayJump(uint32_t target, uint32_t next) {
  if (target == next) return;
  const auto leads = [&](const Frame& frame) { return frame.breakTo == target || frame.continueTo == target; };
  uint32_t i = frames_.size();
  while (i-- > 0 && !leads(frames_[i])) {}
  if (i == kNone) compiler_->FatalError(SCFatalInternal);
  if (i + 1 < frames_.size()) {
    for (uint32_t word : {uint32_t(IL_mov), Temp(0), NumberOf(target)}) Word(word);
    for (uint32_t k = i + 1; k < frames_.size(); ++k) frames_[k].passes = true;
    Word(IL_break);
  } else {
    Word(frames_[i].breakTo == target ? IL_break : IL_continue);
  }
}

void BranchStructurer::SayLoop(uint32_t body, uint32_t breakTo, uint32_t continueTo) {
  if (frames_.size() == kMostLoops) compiler_->FatalError(SCFatalProgram);
  frames_.PushBack({breakTo, continueTo});
  Word(IL_whileloop);
  Say(body, continueTo == kNone ? breakTo : continueTo);
  if (continueTo == kNone) Word(IL_break);
  Word(IL_endloop);
  const bool passes = frames_.PopBack().passes;
  if (!passes) return;
  // Who left for further out goes on from here.
  Word(IL_if_logicalnz), Word(Temp(0));
  if (frames_.empty()) compiler_->FatalError(SCFatalInternal);
  const Frame outer = frames_.back();
  for (uint32_t target : {outer.breakTo, outer.continueTo}) {
    if (target == kNone) continue;
    for (uint32_t word : {uint32_t(IL_ieq), Temp(1), Temp(0), NumberOf(target), uint32_t(IL_if_logicalnz), Temp(1),
                          uint32_t(IL_mov), Temp(0), LiteralOf(0),
                          uint32_t(target == outer.breakTo ? IL_break : IL_continue), uint32_t(IL_endif)})
      Word(word);
  }
  if (outer.passes) Word(IL_break);
  Word(IL_endif);
}

void BranchStructurer::Say(uint32_t first, uint32_t next) {
  for (; first != kNone; first = items_[first].next) {
    const Item item = items_[first];
    const Node& node = nodes_[item.node];
    switch (item.kind) {
      case Code: Copy(node.text); break;
      case Goto: SayJump(item.node, next); break;
      case If:
        Copy(node.condition);
        Say(item.body[0], next);
        Word(IL_else);
        Say(item.body[1], next);
        Word(IL_endif);
        break;
      case Loop: SayLoop(item.body[0], next, item.node); break;
      case Piece:
        if (item.wrapped) SayLoop(item.body[0], item.node, kNone);
        else Say(item.body[0], item.node);
        break;
    }
  }
}

void BranchStructurer::Run(const uint32_t* begin, const uint32_t* end) {
  Read(begin, end);
  SkipEmptyNodes();
  Sort();
  FindDominators();
  FindLoops();
  PlaceJoins();
  const List program = Tree(order_[0], 0);
  Word(IL_mov), Word(Temp(0)), Word(LiteralOf(0));
  Say(program.first, kNone);
}

// The bit that marks atomics on arenas announces a word elsewhere. Nobody needs the mark: without it, all who read the
// program find where these end.
bool MayMarkArena(uint32_t token) {
  return token & kHasExtended && !(token & kIndexed) && IsUavOpcode(token) &&
         HasProperty(OpcodeOf(token), ATOMIC | FATOMIC);
}

}  // namespace

ILWords StructureBranches(const uint32_t* il, uint32_t count, Compiler* compiler) {
  if (count < 2) return {il, count};
  bool branches = false, callsByTable = false;
  HashMap<uint32_t, uint32_t, IntTraits> labels(compiler->passArena(), 4);   // the function in which they stood last
  uint32_t function = 1;
  std::bitset<1024> arenas;
  uint32_t* own = nullptr;                                     // the program without the marks of arenas' atomics
  const uint32_t *at = il + 2, *end = il + count;
  while (at && at != end) {
    const uint32_t opcode = OpcodeOf(*at);
    if (opcode == IL_dcl_arena_uav) arenas.set(ControlOf(*at) % arenas.size());
    if (MayMarkArena(*at) && arenas[ControlOf(*at) % arenas.size()]) {
      if (!own) {
        own = compiler->compileArena()->MallocArray<uint32_t>(count, false);
        std::copy(il, end, own);
        at = own + (at - il), il = own, end = own + count;
      }
      own[at - il] &= ~kHasExtended;
    }
    if (opcode == IL_branch || opcode == IL_branch_logicalz || opcode == IL_branch_logicalnz) {
      if (TakesDirectRoute(compiler)) CompileRetryState::LeaveDirectRoute(compiler, GetOpcodeRow(opcode).name.data());
      branches = true;
    }
    callsByTable |= opcode == IL_fcall;
    function += opcode == IL_func;
    at = SkipInstruction(at, end);
    if (at && opcode == IL_label && labels.SetPair(at[-1], function) == function) compiler->FatalError(SCFatalProgram);
  }
  if (!at) return {il, count};  // the stream is damaged: the decoder says so
  ILWords program = {il, count, function > 1};
  if (callsByTable) {
    program = ReplaceTableCalls(program, compiler);
    il = program.il, end = il + program.count;
  }
  if (!branches) return program;

  ILText code(compiler->passArena());
  Shared shared;
  const auto copy = [&](const uint32_t* from, const uint32_t* to) { code.Copy(program, from, to); };
  const uint32_t* body = il + 2;
  bool main = false;                                           // the main program's end was seen
  for (at = body; at != end;) {
    const uint32_t opcode = OpcodeOf(*at);
    const uint32_t* after = SkipInstruction(at, end);
    if (!after) compiler->FatalError(SCFatalProgram);
    const bool endsMain = !main && (opcode == IL_endmain || opcode == IL_end || opcode == IL_func);
    // Phases of a hull program are bodies of their own; between them are declarations.
    const bool beginsPhase = opcode == IL_hs_cp_phase || opcode == IL_hs_fork_phase || opcode == IL_hs_join_phase;
    if (beginsPhase) {
      copy(body, after);
      body = after;
    } else if (endsMain || opcode == IL_endfunc || opcode == IL_endphase) {
      main |= opcode != IL_endphase;
      BranchStructurer(compiler, program, code, shared).Run(body, at);
      copy(at, after);
      body = after;
    } else if (opcode == IL_func || opcode == IL_end) {
      copy(body, after);
      body = after;
    }
    at = after;
  }
  copy(body, end);

  auto* result = new (compiler->compileArena()) ILText(compiler->compileArena());
  for (uint32_t i : {0, 1}) result->PushBack(il[i]);
  for (uint32_t i = 0; i < shared.numbers; ++i)
    for (uint32_t word : {uint32_t(IL_dcl_literal), LiteralOf(i), i, i, i, i}) result->PushBack(word);
  result->Copy(code, 0, code.size());
  return result->Program();
}

}  // namespace sc

// The decoder: gives the instructions of a program one after the other, in a form that is simple to expand.
//
// What it gives has no calls (they are replaced by what they call, unless that grows too large), no conditional
// jumps, no code behind a jump, and switches whose cases don't fall through:
//
//     breakc r0, r1              ifc r0, r1
//                                  break
//                                endif
//     switch r0                  switch r0
//       case 1: A                  case 1   A B   end of case
//       case 2: B break            case 2   B     end of case
//       default: C                 C
//     endswitch                  endswitch
//
// The whole stream is looked at once, before the first instruction: every word is known to lie inside it, constructs
// are balanced, and each function calls only functions that are there and don't call it. After that the decoder
// moves freely: a mark tells of each part of a construct where the next one is.
#pragma once

#include "sc/core/hash_table.h"
#include "sc/decode/instruction.h"

namespace sc {

// Opcodes of the decoder's own, behind those of the IL.
enum : uint32_t {
  kLeaveSwitch = il::kOpcodeCount,   // from inside an if in a case
  kEndCase,                          // the rest of the switch is for other values
  kBeginTurn,                        // of pixels that overlap
  kEndTurn,
};

class ILFunctionState {
 public:
  // `il`: language token, version token, instructions.
  ILFunctionState(const uint32_t* il, uint32_t words, Compiler* compiler);

  // False at the program's end. Otherwise `inst` is to be expanded, and `line` and `position` tell where it stands.
  bool NextInstruction();
  ILInstruction inst;
  uint32_t line = 2;              // counted in instructions; the first has line 3
  uint32_t position = 0;          // its first word in the client's program, whose first instruction has 0
  const uint32_t* places = nullptr;                  // where its words stood there, if it isn't this one: ILWords
  bool hasOnlyDefault = false;    // the last switch has no other label: all lanes go there together
  const uint32_t* begin() const { return begin_; }   // the whole program
  const uint32_t* end() const { return end_; }

  // ---- The part of a pixel program in which pixels that overlap take turns (ordered_pixels.cpp). From now on its
  // begin and end are given, and those that stand in the program are not.
  void FindOrderedSection();
  bool hasOrderedReturns = false;                    // lanes may leave it early, or never get there

  // ---- Constants that the client or the program gives to registers. What an if compares may be among them.
  void AddBoolConst(uint32_t number, bool value) { bools_.SetPair(number, value ? 2 : 1); }
  int FindBoolConst(uint32_t number) const { return int(bools_.Lookup(number)) - 1; }     // -1: not known
  void AddClientConstants();
  void AddFloatLiteral(uint32_t number, const uint32_t values[4]);
  bool EvalLiteral(const ILOperand& source, float values[4]) const;                       // false: not known

 private:
  // The place before an instruction, and the next mark from there on.
  struct Cursor {
    const uint32_t* at;
    uint32_t line, mark;
  };
  // A part of a construct. `next`: else or endif; endloop; the next label of a switch, or endswitch. `end`: of a
  // switch; or which function a phase is.
  struct Mark {
    const uint32_t* at;
    uint32_t line, next, end;
  };
  struct Function {
    uint32_t label;
    Cursor body, end;
    uint32_t calls;                 // the newest one in calls_, + 1
    uint32_t size;                  // instructions; later with those of all that it calls
    uint32_t callers;               // calls of it, from code that the main program can reach
    bool branches;
    bool isKept;                    // it stays a function, behind the main program
    bool beginsTurn, endsTurn;      // it, or a function that it calls
    bool reachesOtherLanes;         // likewise: also those that didn't come to the call
    enum State : uint8_t { New, Open, Done } state;     // Done: the main program can get there
  };
  struct Call {
    uint32_t label, next;           // `next` as in Function::calls
  };
  enum Kind : uint8_t { Body, If, ImplicitIf, StaticIf, Loop, Switch };
  struct Construct {
    Kind kind;
    uint32_t close;                 // mark of the next part; of a switch: of its end
    uint32_t nesting;               // constructs between this one and its body, itself included; static ifs don't count
    uint32_t jumpTarget, loop;      // the innermost loop or switch, and the innermost loop; 0: none in this body
    Cursor resume;                  // an implicit if ends there, a body returns to it
    bool thenJumps, jumps;          // the then part ends with a jump; the part that is open does
    // Body
    uint32_t function, depth, outerBody;
    bool leftEarly;                 // by a return from inside a construct
    // Switch
    uint32_t label, defaultLabel;
    bool entersCase, inCase, hadCase;
    bool ends;                      // what stands behind it may run
  };

  void Scan();
  void CountCalls();
  void ChooseKept();
  static void AddCall(Function& caller, const Function& callee) {
    caller.beginsTurn |= callee.beginsTurn, caller.endsTurn |= callee.endsTurn;
    caller.reachesOtherLanes |= callee.reachesOtherLanes;
    caller.size = callee.size > UINT32_MAX - caller.size ? UINT32_MAX : caller.size + callee.size;
  }

  // "_rov": pixels that overlap take turns for it.
  bool IsOrderedAccess(const uint32_t* at) const {
    constexpr uint32_t kOrdered = il::FlagOf(il::Kw_rov, il::AccessForm::Uav);
    return il::IsUavOpcode(*at) && *at & il::kHasExtended && at[1] & kOrdered;
  }

  struct Section {
    const uint32_t *first, *behind;
  };
  template <class See> void ForEachOf(const Function& f, See see) const;
  const Function* CalleeOf(const uint32_t* at) const;
  Section TakeWhole(const Function& f, const uint32_t* first, const uint32_t* last);

  bool Handle(uint32_t opcode);                      // false: nothing to expand
  bool Deliver(uint32_t opcode, uint32_t word = 0);
  bool HandleIf(Kind kind, uint32_t close);
  bool HandleConditional(uint32_t ifOpcode, uint32_t jump);
  bool HandleLabel(uint32_t opcode, uint32_t mark);
  bool HandleEndSwitch();
  bool HandleJump(uint32_t opcode);
  bool HandleReturn();
  bool EndBody();
  void NextFunction();
  void EnterBody(uint32_t function, uint32_t depth);
  Construct& Push(Kind kind, uint32_t close);
  void NextLabel(Construct& s);
  void SkipDeadCode();
  void Jump(uint32_t mark) { cursor_ = {marks_[mark].at, marks_[mark].line, mark}; }
  Construct& top() { return constructs_.back(); }
  Construct& body() { return constructs_[body_]; }

  Compiler* compiler_;
  const uint32_t *begin_, *end_;
  Vector<Mark> marks_;
  Vector<Function> functions_;                       // the main program is the first
  Vector<Call> calls_;
  HashMap<uint32_t, uint32_t, IntTraits> labels_;    // function of a label

  Cursor cursor_;
  Vector<Construct> constructs_;                     // those around the next instruction
  uint32_t body_ = 0;                                // the innermost Body of them
  uint32_t nextFunction_ = 1;
  uint32_t pending_ = 0;                             // an opcode to handle before the next instruction
  uint32_t word_ = 0;                                // data of instructions that have no words in the stream
  uint64_t left_ = 0;                                // instructions that may still come
  bool ordersPixels_ = false;
  Section section_ = {};
  uint32_t sectionDepth_ = 0;                        // of constructs around it, while it is open

  HashMap<uint32_t, uint32_t, IntTraits> bools_;     // 1 false, 2 true
  HashMap<uint32_t, const uint32_t*, IntTraits> floats_;
};

}  // namespace sc

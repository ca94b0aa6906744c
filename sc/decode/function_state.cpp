#include "sc/decode/function_state.h"

#include <cmath>

#include "sc/core/retry.h"
#include "sc/core/switch_list.h"

namespace sc {

using namespace il;

namespace {

// Code that calls and falling cases repeat: more than this is refused, or called after all.
constexpr uint64_t kMostCopies = 64, kAlwaysAllowed = 100000;

constexpr uint32_t kSmall = 8;                // six instructions in a row, "ret" and "endfunc": no more than a call
constexpr uint32_t kMostNesting = 20000;      // of constructs; later steps keep something for each

bool OpensIf(uint32_t opcode) {
  return opcode == IL_ifc || opcode == IL_ifnz || opcode == IL_if_logicalz || opcode == IL_if_logicalnz;
}

bool IsSwitchPart(uint32_t opcode) { return opcode == IL_switch || opcode == IL_case || opcode == IL_default; }

}  // namespace

ILFunctionState::ILFunctionState(const uint32_t* il, uint32_t words, Compiler* compiler)
    : compiler_(compiler),
      begin_(il + 2),
      end_(il + words),
      marks_(compiler->compileArena()),
      functions_(compiler->compileArena()),
      calls_(compiler->compileArena()),
      labels_(compiler->compileArena(), 16),
      constructs_(compiler->compileArena()),
      bools_(compiler->compileArena(), 4),
      floats_(compiler->compileArena(), 4) {
  if (words < 2) compiler->FatalError(SCFatalProgram);
  AddClientConstants();
  Scan();
  CountCalls();
  EnterBody(0, 0);
}

// ---- The first look at the stream

void ILFunctionState::Scan() {
  Vector<uint32_t> open(compiler_->compileArena());      // marks of constructs, and of their newest parts
  auto fail = [this] { compiler_->FatalError(SCFatalProgram); };
  auto addMark = [this](const Cursor& cursor) {
    marks_.PushBack({cursor.at, cursor.line, 0, 0});
    return marks_.size() - 1;
  };
  auto newest = [&] { return open.empty() ? 0 : OpcodeOf(*marks_[open.back()].at); };
  Vector<uint32_t> switches(compiler_->compileArena());  // open ones
  Cursor cursor = {begin_, 3, 1};
  addMark(cursor);                                       // so that 0 is no part of anything
  // The instruction at the cursor goes on with the newest open construct.
  auto addPart = [&](bool fits) {
    if (!fits) fail();
    const uint32_t mark = addMark(cursor);
    marks_[open.back()].next = mark;
    open.back() = mark;
  };
  functions_.PushBack({0, cursor});
  uint32_t function = 0, functionMark = 0, phase = 0;
  auto endFunction = [&] {
    if (!open.empty()) fail();
    if (!functions_[function].end.at) functions_[function].end = cursor;
    marks_[functionMark].next = cursor.mark;
  };

  for (bool atEnd = false; cursor.at != end_ && !atEnd;) {
    const uint32_t token = *cursor.at, opcode = OpcodeOf(token);
    const uint32_t* after = SkipInstruction(cursor.at, end_);
    if (!after) fail();
    const uint32_t label = after[-1];                    // of opcodes that have one
    if (!functions_[function].end.at) ++functions_[function].size;
    functions_[function].branches |= !open.empty();
    if (IsOrderedAccess(cursor.at)) functions_[function].beginsTurn = functions_[function].endsTurn = true;
    if (HasProperty(opcode, CALL) && !functions_[function].end.at) {   // behind the main program's end, nothing runs
      calls_.PushBack({label, functions_[function].calls});
      functions_[function].calls = calls_.size();
    }
    switch (opcode) {
      case IL_readlane: case IL_writelane: functions_[function].reachesOtherLanes = true; break;
      case IL_receivelane: functions_[function].reachesOtherLanes |= token >> 16 & 1; break;

      case IL_ifc: case IL_ifnz: case IL_if_logicalz: case IL_if_logicalnz: case IL_loop: case IL_whileloop:
        open.PushBack(addMark(cursor));
        break;
      case IL_switch:
        open.PushBack(addMark(cursor));
        switches.PushBack(open.back());
        break;
      case IL_else: addPart(OpensIf(newest())); break;
      case IL_case: case IL_default: addPart(IsSwitchPart(newest())); break;
      case IL_endif: addPart(OpensIf(newest()) || newest() == IL_else), open.PopBack(); break;
      case IL_endloop: addPart(newest() == IL_loop || newest() == IL_whileloop), open.PopBack(); break;
      case IL_endswitch:
        addPart(IsSwitchPart(newest()));
        marks_[switches.PopBack()].end = open.PopBack();
        break;

      // Phases of a hull program are bodies of their own: a return ends one of them.
      case IL_hs_cp_phase: case IL_hs_fork_phase: case IL_hs_join_phase:
        if (phase || function || !open.empty()) fail();
        phase = functions_.size();
        marks_[addMark(cursor)].end = phase;
        functions_.PushBack({0, {after, cursor.line + 1, marks_.size()}});
        break;
      case IL_endphase:
        if (!phase || function || !open.empty()) fail();
        functions_[phase].end = cursor;
        phase = 0;
        break;

      case IL_mdef: case IL_mcall: compiler_->FatalError(SCFatalMacroCall, ControlOf(token));
      case IL_func:
        if (function) endFunction();
        if (!open.empty()) fail();
        functionMark = addMark(cursor);
        if (labels_.Contains(label)) compiler_->FatalError(SCFatalSecondFunction, label);
        function = functions_.size();
        labels_.SetPair(label, function);
        functions_.PushBack({label, {after, cursor.line + 1, marks_.size()}});
        break;
      case IL_endfunc:
        if (!function) fail();
        endFunction();
        addMark(cursor);
        function = functionMark = 0;
        break;
      case IL_mend: fail(); break;
      case IL_endmain: if (!function) endFunction(); break;
      case IL_end: atEnd = true; continue;
      case IL_ps_ordered_begin: functions_[function].beginsTurn = true; break;
      case IL_ps_ordered_end: functions_[function].endsTurn = true; break;
    }
    if (open.size() > kMostNesting) fail();
    cursor = {after, cursor.line + 1, marks_.size()};
  }
  endFunction();
  function = 0;
  endFunction();
  if (phase) fail();
  addMark(cursor);
}

// Sizes with all calls replaced, and an error for a call that can't be. Recursion can't be at all.
void ILFunctionState::CountCalls() {
  struct Step { uint32_t function, call; };
  Vector<Step> path(compiler_->compileArena());
  uint64_t words = 0;
  for (const Function& f : functions_) words += f.size;
  path.PushBack({0, functions_[0].calls});
  functions_[0].state = Function::Open;
  for (;;) {
    Step& step = path.back();
    Function& f = functions_[step.function];
    if (!step.call) {                                   // all of its calls are counted
      f.state = Function::Done;
      path.PopBack();
      if (path.empty()) break;
      AddCall(functions_[path.back().function], f);
      continue;
    }
    const Call& call = calls_[step.call - 1];
    step.call = call.next;
    const uint32_t callee = labels_.Lookup(call.label);
    if (!callee) compiler_->FatalError(SCFatalUndefinedLabel, call.label);
    ++functions_[callee].callers;
    switch (functions_[callee].state) {
      case Function::New:
        functions_[callee].state = Function::Open;
        path.PushBack({callee, functions_[callee].calls});
        break;
      case Function::Open: compiler_->FatalError(SCFatalProgram);
      case Function::Done: AddCall(f, functions_[callee]); break;
    }
  }
  left_ = kMostCopies * words + kAlwaysAllowed;
  if (!compiler_->retry->Has(CompileRetryState::InlineCalls) || functions_[0].size > left_) ChooseKept();
}

// With one call, a function is smaller in its place. Of small ones, each call gets a copy, unless the client wants
// calls wherever there are several. Only the lanes that come to a call have parameters there, so one that asks for
// others' values is none, as long as there is room.
void ILFunctionState::ChooseKept() {
  const bool once = compiler_->IsSwitchOn(Switch::InlineCalls), small = !compiler_->IsSwitchOn(Switch::SelectiveInline);
  const bool hasRoom = functions_[0].size <= left_;
  for (Function& f : functions_)
    f.isKept = f.callers && !(f.reachesOtherLanes && hasRoom) && !(once && f.callers == 1) &&
               !(small && f.size <= kSmall && !f.calls && !f.branches);
}

// ---- Instruction by instruction

bool ILFunctionState::NextInstruction() {
  while (!constructs_.empty()) {
    if (pending_) {
      const uint32_t opcode = pending_;
      pending_ = 0;
      if (opcode == IL_func) return Deliver(IL_func, functions_[body().function].label);
      if (Handle(opcode)) return true;
      continue;
    }
    if (top().kind == ImplicitIf && cursor_.at == top().resume.at) {
      constructs_.PopBack();
      return Deliver(IL_endif);
    }
    // A jump may lead past its last instruction.
    const bool isInSection = cursor_.at >= section_.first && cursor_.at < section_.behind;
    if (sectionDepth_ && constructs_.size() <= sectionDepth_ && !isInSection) {
      sectionDepth_ = 0;
      return Deliver(kEndTurn);
    }
    if (cursor_.at == functions_[body().function].end.at) {
      if (EndBody()) return true;
      continue;
    }
    if (cursor_.at == section_.first && !sectionDepth_) {
      sectionDepth_ = constructs_.size();
      return Deliver(kBeginTurn);
    }
    if (!left_--) compiler_->FatalError(SCFatalProgram);
    const uint32_t word = uint32_t(cursor_.at - begin_), place = places ? places[word] : word;
    if (place != ~0u) position = place;                // what was added belongs to what stands in front
    line = cursor_.line;
    ReadInstruction(compiler_, cursor_.at, end_, inst);
    const bool isMark = marks_[cursor_.mark].at == cursor_.at;
    cursor_ = {inst.data + inst.words.data, cursor_.line + 1, cursor_.mark + isMark};
    if (Handle(inst.opcode)) return true;
  }
  return false;
}

bool ILFunctionState::Deliver(uint32_t opcode, uint32_t word) {
  inst.opcode = inst.token = opcode;
  inst.words = {};
  word_ = word;
  inst.data = &word_;
  return true;
}

// `inst` may have been read for another opcode: then its operands are those of a conditional jump.
bool ILFunctionState::Handle(uint32_t opcode) {
  const uint32_t mark = cursor_.mark - 1;               // of this instruction, if it has one
  switch (opcode) {
    case IL_ps_ordered_begin: case IL_ps_ordered_end: return !ordersPixels_;
    case IL_comment: case IL_end: case IL_endmain: case IL_endfunc: return false;
    case IL_func: return Jump(marks_[mark].next), false;   // one that stands inside the main program

    case IL_ifc: case IL_ifnz: case IL_if_logicalz: case IL_if_logicalnz: return HandleIf(If, marks_[mark].next);
    case IL_else:
      if (top().kind == StaticIf) return Jump(marks_[mark].next), false;
      top().close = marks_[mark].next;
      top().thenJumps = top().jumps;
      top().jumps = false;
      return true;
    case IL_endif: {
      const Construct done = top();
      constructs_.PopBack();
      if (done.kind == StaticIf) return false;
      if (done.thenJumps && done.jumps) SkipDeadCode();
      return true;
    }
    case IL_loop: case IL_whileloop: return Push(Loop, marks_[mark].next), true;
    case IL_endloop: return constructs_.PopBack(), true;

    case IL_switch: {
      Construct& s = Push(Switch, marks_[mark].end);
      s.label = mark;
      NextLabel(s);
      hasOnlyDefault = s.defaultLabel && s.label == s.close;
      return true;
    }
    case IL_case: case IL_default: return HandleLabel(opcode, mark);
    case IL_endswitch: return HandleEndSwitch();

    case IL_breakc: return HandleConditional(IL_ifc, IL_break);
    case IL_break_logicalz: return HandleConditional(IL_if_logicalz, IL_break);
    case IL_break_logicalnz: return HandleConditional(IL_if_logicalnz, IL_break);
    case IL_continuec: return HandleConditional(IL_ifc, IL_continue);
    case IL_continue_logicalz: return HandleConditional(IL_if_logicalz, IL_continue);
    case IL_continue_logicalnz: return HandleConditional(IL_if_logicalnz, IL_continue);
    case IL_ret_logicalz: return HandleConditional(IL_if_logicalz, IL_ret);
    case IL_ret_logicalnz: return HandleConditional(IL_if_logicalnz, IL_ret);
    case IL_callnz: return HandleConditional(IL_ifnz, IL_call);
    case IL_call_logicalz: return HandleConditional(IL_if_logicalz, IL_call);
    case IL_call_logicalnz: return HandleConditional(IL_if_logicalnz, IL_call);

    case IL_break: case IL_continue: return HandleJump(opcode);
    case IL_ret: case IL_ret_dyn: return HandleReturn();
    case IL_call:
      if (functions_[labels_.Lookup(inst.data[0])].isKept) return Deliver(IL_call, inst.data[0]);
      EnterBody(labels_.Lookup(inst.data[0]), body().depth + 1);
      return false;

    case IL_hs_cp_phase: case IL_hs_fork_phase: case IL_hs_join_phase: {
      const uint32_t phase = marks_[mark].end;
      EnterBody(phase, body().depth + 1);
      top().resume = functions_[phase].end;
      return true;
    }

    case IL_def: if (inst.dst[0].type == reg::c) AddFloatLiteral(inst.dst[0].number, inst.data); return true;
    case IL_defb: AddBoolConst(inst.dst[0].number, inst.data[0]); return true;
  }
  return true;
}

// ---- Ifs

// Opens an if, or decides here and now which branch is taken. False: nothing to expand.
bool ILFunctionState::HandleIf(Kind kind, uint32_t close) {
  int known = -1;
  if (inst.opcode == IL_ifnz) known = inst.src[0].type == reg::b ? FindBoolConst(inst.src[0].number) : -1;
  float a[4], b[4];
  if (inst.opcode == IL_ifc && EvalLiteral(inst.src[0], a) && EvalLiteral(inst.src[1], b)) {
    for (float* value : {a, b})
      if (std::fpclassify(*value) == FP_SUBNORMAL && !compiler_->IsSwitchOn(Switch::KeepF32Denorms)) *value = 0;
    const bool holds[] = {a[0] != b[0], a[0] == b[0], a[0] >= b[0], a[0] > b[0], a[0] <= b[0], a[0] < b[0]};
    const uint32_t relation = inst.token >> 16 & 7;
    if (relation < 6) known = holds[relation];
  }
  if (kind == ImplicitIf) {
    if (known == 0) pending_ = 0;
    if (known < 0) Push(ImplicitIf, 0).resume = cursor_;
    return known < 0;
  }
  if (known < 0) return Push(If, close), true;
  Push(StaticIf, 0);
  if (known == 0) {
    Jump(close);
    if (OpcodeOf(*cursor_.at) == IL_else) cursor_ = {SkipInstruction(cursor_.at, end_), cursor_.line + 1, cursor_.mark + 1};
  }
  return false;
}

// if, jump, endif in place of a conditional jump
bool ILFunctionState::HandleConditional(uint32_t ifOpcode, uint32_t jump) {
  inst.opcode = ifOpcode;
  pending_ = jump;
  return HandleIf(ImplicitIf, 0);
}

// ---- Switches

// Goes to the next case. Behind the last one comes `default`, wherever it stands. A switch that has no other label gets
// a case all the same, with the same code, which all lanes take: so a jump out of a switch always leaves a case.
void ILFunctionState::NextLabel(Construct& s) {
  s.inCase = s.entersCase = false;
  while (s.label != s.close && (s.label = marks_[s.label].next) != s.close) {
    if (OpcodeOf(*marks_[s.label].at) == IL_case) {
      s.entersCase = true;
      return Jump(s.label);
    }
    s.defaultLabel = s.label;
  }
  s.entersCase = s.defaultLabel && !s.hadCase;
  Jump(s.defaultLabel ? s.defaultLabel : s.close);
}

bool ILFunctionState::HandleLabel(uint32_t opcode, uint32_t mark) {
  Construct& s = top();
  if (!s.entersCase) return false;                      // the case before it falls through, or `default` at the end
  s.entersCase = false;
  s.inCase = s.hadCase = true;
  return opcode == IL_case || Deliver(IL_case, 0);
}

bool ILFunctionState::HandleEndSwitch() {
  Construct& s = top();
  s.ends |= !s.jumps;
  s.jumps = false;
  if (!s.inCase) {
    const bool ends = s.ends;
    constructs_.PopBack();
    if (!ends) SkipDeadCode();
    return true;
  }
  NextLabel(s);
  return Deliver(kEndCase);
}

// ---- Jumps

bool ILFunctionState::HandleJump(uint32_t opcode) {
  const uint32_t target = opcode == IL_break ? top().jumpTarget : top().loop;
  if (!target) return false;
  const bool leavesSwitch = constructs_[target].kind == Switch;
  const bool direct = constructs_[target].nesting == top().nesting;
  constructs_[target].ends = true;
  SkipDeadCode();
  if (leavesSwitch) return !direct && Deliver(kLeaveSwitch);    // a case that just ends needs no jump
  return Deliver(opcode);
}

bool ILFunctionState::HandleReturn() {
  if (!top().nesting) return cursor_ = functions_[body().function].end, false;
  body().leftEarly = true;
  const uint32_t depth = body().depth;
  SkipDeadCode();
  return Deliver(IL_ret_dyn, depth);
}

// Goes to where code is reached again: the next part of the construct around a jump.
void ILFunctionState::SkipDeadCode() {
  while (top().kind == StaticIf) constructs_.PopBack();
  top().jumps = true;
  if (top().kind == ImplicitIf) cursor_ = top().resume;
  else if (top().kind == Body) cursor_ = functions_[top().function].end;
  else Jump(top().close);
}

ILFunctionState::Construct& ILFunctionState::Push(Kind kind, uint32_t close) {
  Construct c = {};
  if (kind != Body) c = top();
  c.kind = kind;
  c.close = close;
  c.nesting += kind != Body && kind != StaticIf;
  if (kind == Loop || kind == Switch) c.jumpTarget = constructs_.size();
  if (kind == Loop) c.loop = constructs_.size();
  c.defaultLabel = 0;
  c.entersCase = c.inCase = c.hadCase = c.ends = c.thenJumps = c.jumps = false;
  constructs_.PushBack(c);
  if (constructs_.size() > kMostNesting) compiler_->FatalError(SCFatalProgram);
  return top();
}

// ---- Functions

void ILFunctionState::EnterBody(uint32_t function, uint32_t depth) {
  const Cursor back = cursor_;
  const uint32_t outer = body_;
  body_ = constructs_.size();
  Construct& c = Push(Body, 0);
  c.resume = back, c.function = function, c.depth = depth, c.outerBody = outer;
  cursor_ = functions_[function].body;
}

// Back to the caller. A body that was left early ends in a place that those returns can name.
bool ILFunctionState::EndBody() {
  constructs_.Truncate(body_ + 1);                      // static ifs around a return
  const Construct done = top();
  constructs_.PopBack();
  if (!done.depth) return NextFunction(), Deliver(done.function ? IL_ret : IL_endmain);
  body_ = done.outerBody;
  cursor_ = done.resume;
  return done.leftEarly && Deliver(IL_endfunc, done.depth);
}

void ILFunctionState::NextFunction() {
  while (nextFunction_ < functions_.size() && !functions_[nextFunction_].isKept) ++nextFunction_;
  if (nextFunction_ == functions_.size()) return;
  EnterBody(nextFunction_++, 0);
  pending_ = IL_func;
}

// ---- Constants

// What the program defines itself comes later, and stays.
void ILFunctionState::AddClientConstants() {
  const SC_SRCSHADER* client = compiler_->GetStageInput();
  const uint32_t tables = compiler_->stage() == SCStagePS || compiler_->stage() == SCStageCS;
  for (uint32_t i = 0; i < client->u32NumBoolConst[tables]; ++i) AddBoolConst(i, client->boolConsts[tables][i]);
  for (uint32_t i = 0; i < client->u32NumFloatConst[tables]; ++i)
    AddFloatLiteral(client->floatConsts[tables][i].b, client->floatConsts[tables][i].xyzw);
}

void ILFunctionState::AddFloatLiteral(uint32_t number, const uint32_t values[4]) { floats_.SetPair(number, values); }

bool ILFunctionState::EvalLiteral(const ILOperand& source, float values[4]) const {
  const uint32_t* stored = source.type == reg::c && source.relative == Relative::None ? floats_.Lookup(source.number)
                                                                                       : nullptr;
  if (!stored) return false;
  float literal[6] = {0, 0, 0, 0, 0, 1};
  memcpy(literal, stored, 16);
  for (uint32_t c = 0; c < 4; ++c) {
    if (source.select(c) > 5) return false;
    values[c] = literal[source.select(c)];
  }
  for (uint32_t c = 4; c-- > 0;) {  // the divisor comes before those that it divides
    float& v = values[c];
    if (source.modifiers & ILOperand::Invert) v = 1 - v;
    if (source.modifiers & ILOperand::Bias) v -= 0.5f;
    if (source.modifiers & ILOperand::TimesTwo) v *= 2;
    if (source.modifiers & ILOperand::Sign) v = v > 0 ? 1 : v < 0 ? -1 : 0;
    if (c < source.divisor() && source.divisor() < 4) {          // by a product, in which 0 times anything is 0
      const float part = 1 / values[source.divisor()];
      v = v && part ? v * part : 0;
    }
  }
  for (uint32_t c = 0; c < 4; ++c) {
    float& v = values[c];
    if (source.modifiers & ILOperand::Abs && v < 0) v = -v;
    if (source.negates() >> (4 * c + 3) & 1) v = -v;
    if (source.modifiers & ILOperand::Clamp) v = v > 1 ? 1 : v > 0 ? v : 0;
  }
  return true;
}

}  // namespace sc

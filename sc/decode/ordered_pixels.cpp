// Pixels that overlap take turns in a part of their program:
//
//     ps_ordered_begin            wait until all waves before this one that it overlaps have left their part
//       …                         left := quads that must wait for others before them, a bit each
//     ps_ordered_end              loop
//                                   if (no quad up to this lane's own is in left)  { … ; break }
//                                   left := left without its lowest bit
//                                 endloop
//                                 tell the waves behind
//
// Accesses of memory can ask for that themselves ("_rov"): each is a begin and an end.
//
// A wave has one turn, so a program has one section, from the first begin to the last end. It stands in the main
// program or, when a single call leads to all begins and ends, in the function called; otherwise a call that leads to
// some of them counts as one. Without an end, the section ends with its function. Where it begins and ends in
// constructs that the other end isn't in, it takes them whole; so it does with a loop that is left from inside, and
// with a switch in which its case stands several times, because others fall into it.
#include "sc/decode/expansion.h"

namespace sc {

using namespace il;

// Walks over the words of the function that count for it: functions may stand in the main program's text.
template <class See>
void ILFunctionState::ForEachOf(const Function& f, See see) const {
  bool isOther = false;
  for (const uint32_t* at = f.body.at; at != f.end.at; at = SkipInstruction(at, end_)) {
    if (OpcodeOf(*at) == IL_func) isOther = true;
    if (!isOther) see(at);
    if (OpcodeOf(*at) == IL_endfunc) isOther = false;
  }
}

const ILFunctionState::Function* ILFunctionState::CalleeOf(const uint32_t* at) const {
  return HasProperty(OpcodeOf(*at), CALL) ? &functions_[labels_.Lookup(SkipInstruction(at, end_)[-1])] : nullptr;
}

void ILFunctionState::FindOrderedSection() {
  ordersPixels_ = true;
  for (uint32_t function = 0;;) {
    const uint32_t *first = nullptr, *last = nullptr;
    bool begins = false, isOpen = false;
    ForEachOf(functions_[function], [&](const uint32_t* at) {
      const uint32_t opcode = OpcodeOf(*at);
      hasOrderedReturns |=
          opcode == IL_ret || opcode == IL_ret_dyn || opcode == IL_ret_logicalz || opcode == IL_ret_logicalnz;
      const Function* callee = CalleeOf(at);
      const bool isAccess = IsOrderedAccess(at);
      const bool beginsHere = callee ? callee->beginsTurn : isAccess || opcode == IL_ps_ordered_begin;
      const bool endsHere = callee ? callee->endsTurn : isAccess || opcode == IL_ps_ordered_end;
      if (!beginsHere && !endsHere) return;
      if (!first) first = at;
      last = at;
      begins |= beginsHere, isOpen = !endsHere;
    });
    if (!begins) return;
    const Section section = TakeWhole(functions_[function], first, isOpen ? nullptr : last);
    const Function* callee = CalleeOf(first);
    if (!callee || first != last || section.first != first) {
      section_ = section;
      return;
    }
    function = callee - functions_.begin();
    functions_[function].isKept = false;                 // nobody else calls it
  }
}

// Until the function's end, when `last` is null.
ILFunctionState::Section ILFunctionState::TakeWhole(const Function& f, const uint32_t* first, const uint32_t* last) {
  struct Construct {
    const uint32_t* at;
    bool isLoop, isSwitch;
    bool isRepeated = false;                             // the case that is open, for each one that falls into it
  };
  Section found = {first, nullptr};
  // What it takes in front may hold more jumps out of it.
  for (const uint32_t* known = nullptr; known != found.first;) {
    known = found.first, found.behind = nullptr;
    Vector<Construct> open(compiler_->passArena());
    uint32_t around = 0;                                 // constructs that the section is in
    auto widen = [&](uint32_t depth) {                   // to the construct of that depth
      if (depth < around) around = depth, found.first = open[depth].at;
    };
    bool falls = false;                                  // into a case that would begin here
    ForEachOf(f, [&](const uint32_t* at) {
      const uint32_t opcode = OpcodeOf(*at);
      if (at == known) {
        around = open.size();
        for (uint32_t i = 0; i < open.size() && i < around; ++i)
          if (open[i].isRepeated) widen(i);
      }
      const bool isInside = at >= known && !found.behind;
      bool jumps = false;
      switch (opcode) {
        case IL_ifc: case IL_ifnz: case IL_if_logicalz: case IL_if_logicalnz: case IL_switch:
        case IL_loop: case IL_whileloop:
          open.PushBack({at, opcode == IL_loop || opcode == IL_whileloop, opcode == IL_switch});
          jumps = opcode == IL_switch;
          break;
        case IL_case: case IL_default: open.back().isRepeated = falls; [[fallthrough]];
        case IL_else:
          if (isInside) widen(open.size() - 1);
          break;
        case IL_endif: case IL_endloop: case IL_endswitch:
          if (isInside) widen(open.size() - 1);
          open.PopBack();
          break;
        case IL_ret: case IL_ret_dyn: jumps = true; break;
        case IL_break: case IL_breakc: case IL_break_logicalz: case IL_break_logicalnz:
        case IL_continue: case IL_continuec: case IL_continue_logicalz: case IL_continue_logicalnz: {
          const bool continues = opcode == IL_continue || opcode == IL_continuec || opcode == IL_continue_logicalz ||
                                 opcode == IL_continue_logicalnz;
          uint32_t target = open.size();
          while (target && !open[target - 1].isLoop && (continues || !open[target - 1].isSwitch)) --target;
          if (isInside && target) widen(target - 1);
          jumps = opcode == IL_break || opcode == IL_continue;
          break;
        }
      }
      falls = !jumps;
      if (last && at >= last && isInside && open.size() <= around)
        found.behind = SkipInstruction(at, end_);
    });
  }
  if (!found.behind) found.behind = f.end.at;
  return found;
}

void ExpansionInfo::OpenOrderedSection() {
  const IRSource control(cfg->LoadInput(SlotOrdering), kSwizzleX), overlaps(cfg->LoadInput(SlotOverlaps), kSwizzleX);
  VRegInfo *waits = NewTemp(), *left = ordered_.left = NewTemp(), *quad = NewTemp(), *upToOwn = NewTemp();
  Emit(IrAndInt, waits, kWriteX, {control, IRSource::Int(1u << 31)});
  OpenIf(IRSource(waits), false);
  EmitInst(Export(ExportTo::Turn, 1, waits, 1));
  CloseIf();
  OpenFence(FenceMemory);
  Emit(IrCndEInt, left, kWriteX, {IRSource(waits, kSwizzleX), IRSource::Int(0), overlaps});
  Emit(IrAndInt, left, kWriteX, {IRSource(left, kSwizzleX), IRSource::Int(0xFFFF)});
  // Bit i stands between the quads i - 1 and i.
  Emit(IrLaneId, quad, kWriteX, {});
  Emit(IrLshrInt, quad, kWriteX, {IRSource(quad, kSwizzleX), IRSource::Int(2)});
  Emit(IrLshlInt, upToOwn, kWriteX, {IRSource::Int(2), IRSource(quad, kSwizzleX)});
  Emit(IrSubInt, upToOwn, kWriteX, {IRSource(upToOwn, kSwizzleX), IRSource::Int(1)});
  OpenLoop(0);
  VRegInfo* before = NewTemp();
  Emit(IrAndInt, before, kWriteX, {IRSource(left, kSwizzleX), IRSource(upToOwn, kSwizzleX)});
  OpenIf(IRSource(before), true);
}

void ExpansionInfo::CloseOrderedSection() {
  OpenFence(FenceMemory);
  ExpandBreak();
  CloseIf();
  VRegInfo* less = NewTemp();
  const IRSource left(ordered_.left, kSwizzleX);
  Emit(IrSubInt, less, kWriteX, {left, IRSource::Int(1)});
  Emit(IrAndInt, ordered_.left, kWriteX, {left, IRSource(less, kSwizzleX)});
  CloseLoop();
  // A wave may come here never, or several times. Then it tells the others when it ends.
  ordered_.endsWithProgram = !ifStack_.empty() || !loopStack_.empty() || decoder->hasOrderedReturns;
  if (!ordered_.endsWithProgram) EmitInst(Export(ExportTo::Turn, 0, ordered_.left, 1));
}

}  // namespace sc

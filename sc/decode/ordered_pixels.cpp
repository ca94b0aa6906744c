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
// Where the section begins and ends in constructs that the other end isn't in, it takes them whole; so it does with a
// loop that is left from inside.
#include <algorithm>

#include "sc/decode/expansion.h"

namespace sc {

using namespace il;

void ExpansionInfo::FindOrderedSection() {
  if (compiler->stage() != SCStagePS || compiler->family != 7 || !compiler->IsSwitchOn(Switch::OrderedPixels)) return;
  struct Construct {
    uint32_t at;
    bool isLoop, isSwitch;
  };
  const uint32_t *const begin = decoder->begin(), *const end = decoder->end();
  uint32_t first = kNoSection, last = 0;
  for (const uint32_t* at = begin; at && at < end; at = SkipInstruction(at, end))
    if (OpcodeOf(*at) == IL_ps_ordered_begin || OpcodeOf(*at) == IL_ps_ordered_end)
      first = std::min(first, uint32_t(at - begin)), last = at - begin;
  if (first == kNoSection) return;
  bool inFunction = false;
  for (const uint32_t* at = begin; at && at < end && OpcodeOf(*at) != IL_endmain; at = SkipInstruction(at, end))
    switch (OpcodeOf(*at)) {
      case IL_func: inFunction = true; break;
      case IL_endfunc: inFunction = false; break;
      case IL_ret: case IL_ret_dyn: case IL_ret_logicalz: case IL_ret_logicalnz: ordered_.hasReturns |= !inFunction;
    }

  // What it takes in front may hold more jumps out of it.
  for (uint32_t known = kNoSection; known != first; first = ordered_.first) {
    known = first;
    ordered_.last = kNoSection;
    Vector<Construct> open(compiler->passArena());
    uint32_t around = 0;                                   // constructs that the section is in
    auto widen = [&](uint32_t depth) {                     // to the construct of that depth
      if (depth >= around) return;
      around = depth;
      ordered_.first = open[depth].at;
    };
    for (const uint32_t* at = begin; at && at < end; at = SkipInstruction(at, end)) {
      const uint32_t place = at - begin, opcode = OpcodeOf(*at);
      if (place == first) ordered_.first = first, around = open.size();
      const bool isInside = place >= first && ordered_.last == kNoSection;
      switch (opcode) {
        case IL_ifc: case IL_ifnz: case IL_if_logicalz: case IL_if_logicalnz: case IL_switch:
        case IL_loop: case IL_whileloop:
          open.PushBack({place, opcode == IL_loop || opcode == IL_whileloop, opcode == IL_switch});
          break;
        case IL_else: case IL_case: case IL_default:
          if (isInside && !open.empty()) widen(open.size() - 1);
          break;
        case IL_endif: case IL_endloop: case IL_endswitch:
          if (open.empty()) return;                        // the decoder has its own say
          if (isInside) widen(open.size() - 1);
          open.PopBack();
          break;
        case IL_break: case IL_breakc: case IL_break_logicalz: case IL_break_logicalnz:
        case IL_continue: case IL_continuec: case IL_continue_logicalz: case IL_continue_logicalnz: {
          const bool continues = opcode == IL_continue || opcode == IL_continuec || opcode == IL_continue_logicalz ||
                                 opcode == IL_continue_logicalnz;
          uint32_t target = open.size();
          while (target && !open[target - 1].isLoop && (continues || !open[target - 1].isSwitch)) --target;
          if (isInside && target) widen(target - 1);
          break;
        }
      }
      if (place >= last && isInside && open.size() <= around) ordered_.last = place;
    }
  }
}

void ExpansionInfo::OpenOrderedSection() {
  ordered_.isOpen = true;
  const IRSource control(cfg->LoadInput(SlotOrdering), kSwizzleX), overlaps(cfg->LoadInput(SlotOverlaps), kSwizzleX);
  VRegInfo *waits = NewTemp(), *left = ordered_.left = NewTemp(), *quad = NewTemp(), *upToOwn = NewTemp();
  Emit(IrAndInt, waits, kWriteX, {control, IRSource::Int(1u << 31)});
  OpenIf(IRSource(waits), false);
  EmitInst(Export(ExportTo::Turn, 1, waits, 1));
  CloseIf();
  OpenFence(false, false, false, true, false);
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
  ordered_.ifs = ifStack_.size(), ordered_.loops = loopStack_.size(), ordered_.switches = switchStack_.size();
}

// Its last instruction may stand in code that never runs. Then it ends with the construct around it.
bool ExpansionInfo::LeavesOrderedSection() const {
  switch (inst.opcode) {
    case IL_endmain: return true;
    case IL_else: case IL_endif: return ifStack_.size() == ordered_.ifs;
    case IL_endloop: return loopStack_.size() == ordered_.loops;
    case IL_case: case kEndCase: case kLeaveSwitch: case IL_endswitch: return switchStack_.size() == ordered_.switches;
  }
  return false;
}

void ExpansionInfo::CloseOrderedSection() {
  ordered_.isOpen = false;
  OpenFence(false, false, false, true, false);
  ExpandBreak();
  CloseIf();
  VRegInfo* less = NewTemp();
  const IRSource left(ordered_.left, kSwizzleX);
  Emit(IrSubInt, less, kWriteX, {left, IRSource::Int(1)});
  Emit(IrAndInt, ordered_.left, kWriteX, {left, IRSource(less, kSwizzleX)});
  CloseLoop();
  // A wave may come here never, or several times. Then it tells the others when it ends.
  ordered_.endsWithProgram = !ifStack_.empty() || !loopStack_.empty() || ordered_.hasReturns;
  if (!ordered_.endsWithProgram) EmitInst(Export(ExportTo::Turn, 0, ordered_.left, 1));
}

}  // namespace sc

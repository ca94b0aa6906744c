// Branches and the client's code buffer.
//
// In the stream, each branch takes one word. Where its target is too far for that, it takes more in the program:
//
//     s_cbranch_scc1 target          s_cbranch_scc0 behind all this
//                                    s_nop
//                                    s_getpc_b64    s[4:5]          the branch's own pair
//                                    s_add_u32      s4, s4, distance
//                                    s_addc_u32     s5, s5, 0
//                                    s_setpc_b64    s[4:5]
//
// That moves other blocks further apart, so it is repeated until all branches reach their targets.
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/emit/assembler.h"

namespace sc {

using namespace op;

namespace {

// A branch when its condition doesn't hold; hw::none: there is no condition.
hw::Inst OppositeBranch(uint32_t opcode) {
  switch (opcode) {
    case S_CBRANCH_EXECNZ: return hw::s_cbranch_execz;
    case S_CBRANCH_EXECZ: return hw::s_cbranch_execnz;
    case S_CBRANCH_VCCNZ: return hw::s_cbranch_vccz;
    case S_CBRANCH_VCCZ: return hw::s_cbranch_vccnz;
    case S_CBRANCH_SCC1: return hw::s_cbranch_scc0;
    case S_CBRANCH_SCC0: case BREAK: case CONTINUE: return hw::s_cbranch_scc1;
  }
  return hw::none;
}

uint32_t LongJumpWords(uint32_t opcode) {
  return opcode == LABEL_ADDRESS ? 4 : opcode == S_BRANCH || opcode == CALL ? 5 : 7;
}

}  // namespace

SCBlock* SCAssembler::GetJumpTarget(const SCInst* inst) {
  if (!inst->IsControlFlow() && inst->opcode != LABEL_ADDRESS) return nullptr;
  for (const SCSource& source : inst->srcs())
    if (source.opnd && source.opnd->kind == kind::Block) return source.opnd->block;
  return nullptr;
}

void SCAssembler::AddJump(SCInst* inst, SCBlock* to) {
  uint32_t opcode = inst->opcode;
  bool hasCall = kHwInsts[hw::s_call_b64].Number(compiler->family) >= 0;
  if (opcode == BREAK || opcode == CONTINUE) {
    // Lanes that go leave the loop's mask; the branch is taken when none is left.
    uint32_t mask = EncodeScalarSrc(inst, 1);
    if (opcode == BREAK && inst->GetSrcCount() > 3)
      emitter_->EncodeSOP2(hw::s_and_b64, mask, mask, EncodeScalarSrc(inst, 3));
    emitter_->EncodeSOP2(hw::s_andn2_b64, mask, mask, EncodeScalarSrc(inst, 2));
  }
  Jump jump = {inst, to->id, emitter_->endIndex, 1, emitter_->endIndex, false};
  switch (opcode) {
    case BREAK: case CONTINUE: emitter_->EncodeSOPP(hw::s_cbranch_scc0, 0); break;
    case S_CBRANCH_FORK: emitter_->EncodeSOPK(hw::s_cbranch_fork, EncodeScalarSrc(inst, 0), 0); break;
    case CALL:
      if (hasCall) emitter_->EncodeSOPK(hw::s_call_b64, EncodeScalarDst(inst), 0);
      [[fallthrough]];
    case LABEL_ADDRESS:
      if (opcode == CALL && hasCall) break;
      emitter_->EncodeSOPP(hw::s_branch, 0);     // never short
      jump.words = LongJumpWords(opcode);
      longWords_ += jump.words - 1;
      break;
    default: emitter_->EncodeSOPP(Select(inst), 0);
  }
  jumps_.PushBack(jump);
}

void SCAssembler::AddShortCut(SCBlock* to) {
  jumps_.PushBack({nullptr, to->id, emitter_->endIndex, 1, emitter_->endIndex, true});
  emitter_->EncodeSOPP(hw::s_cbranch_scc0, 0);
}

// Gives blocks and jumps their addresses; returns the program's size.
uint32_t SCAssembler::PlaceBlocks() {
  uint32_t more = 0;
  Jump* jump = jumps_.begin();
  auto passJumps = [&](uint32_t end) {
    for (; jump != jumps_.end() && jump->at < end; more += jump++->words - 1) jump->address = jump->at + more;
  };
  for (SCBlock* block : compiler->cfg->blocks) {
    BlockData& data = DataOf(block);
    passJumps(data.first);
    data.address = data.first + more;
  }
  passJumps(words_.size());
  return words_.size() + more;
}

// Whether some target was out of reach.
bool SCAssembler::LengthenJumps() {
  bool changed = false;
  for (Jump& jump : jumps_) {
    if (jump.words > 1 || jump.mayFallThrough) continue;
    const int32_t distance = blockData_[jump.target].address - jump.address - 1;
    if (distance == int16_t(distance) && !(distance < 0 && compiler->IsSwitchOn(Switch::ForkWorkaround) &&
                                           jump.inst->opcode == S_CBRANCH_FORK))
      continue;
    jump.words = LongJumpWords(jump.inst->opcode);
    changed = true;
  }
  return changed;
}

void SCAssembler::Layout() {
  // Addresses are those in the stream until a jump takes more than its word there.
  uint32_t size = longWords_ ? PlaceBlocks() : words_.size();
  while (LengthenJumps()) size = PlaceBlocks();
  info->code = info->RequestCode(size * 4);
  info->codeLength = size * 4;
  WriteProgram(info->code);
}

void SCAssembler::WriteProgram(uint32_t* code) {
  uint32_t from = 0;
  emitter_->rawOutput = code;
  auto copyTo = [&](uint32_t end) {
    memcpy(emitter_->rawOutput, words_.begin() + from, (end - from) * 4);
    emitter_->rawOutput += end - from;
    from = end;
  };
  for (const Jump& jump : jumps_) {
    copyTo(jump.at);
    if (jump.words > 1) {
      WriteLongJump(jump);
    } else {
      int32_t distance = blockData_[jump.target].address - jump.address - 1;
      if (jump.mayFallThrough && (distance < 0 || distance > 32766)) distance = 0;   // never back: the end may be here
      *emitter_->rawOutput++ = (words_[jump.at] & 0xFFFF0000) | (distance & 0xFFFF);
    }
    ++from;
  }
  copyTo(words_.size());
  emitter_->rawOutput = nullptr;
}

void SCAssembler::WriteLongJump(const Jump& jump) {
  const SCInst* inst = jump.inst;
  emitter_->Uncount(words_[jump.at]);
  const uint32_t vcc = target->GetVccCode();
  uint32_t* start = emitter_->rawOutput;
  uint32_t pair = EncodeScalarDst(inst);
  if (hw::Inst opposite = OppositeBranch(inst->opcode); opposite != hw::none) {
    emitter_->EncodeSOPP(opposite, LongJumpWords(inst->opcode) - 1);
    emitter_->EncodeNops(1);
  } else if (inst->opcode == S_CBRANCH_FORK) {
    emitter_->EncodeSOP1(hw::s_mov_b64, vcc, EncodeScalarSrc(inst, 0));
    emitter_->EncodeNops(1);
  }
  emitter_->EncodeSOP1(hw::s_getpc_b64, pair, 0);
  int32_t distance = blockData_[jump.target].address - (jump.address + (emitter_->rawOutput - start));
  uint32_t bytes = 4 * (distance < 0 ? -distance : distance), literal = 255;
  emitter_->SetLiteral(bytes);
  emitter_->EncodeSOP2(distance < 0 ? hw::s_sub_u32 : hw::s_add_u32, pair, pair, literal);
  emitter_->EncodeSOP2(distance < 0 ? hw::s_subb_u32 : hw::s_addc_u32, pair + 1, pair + 1,
                       target->InlineConstantCode32(0));
  switch (inst->opcode) {
    case LABEL_ADDRESS: break;
    case CALL: emitter_->EncodeSOP1(hw::s_swappc_b64, pair, pair); break;
    case S_CBRANCH_FORK: {
      uint32_t mask = SameRegister(inst->GetDst(), inst->src(0)) ? vcc : EncodeScalarSrc(inst, 0);
      emitter_->EncodeSOP2(hw::s_cbranch_fork_far, 0, mask, pair);
      break;
    }
    default: emitter_->EncodeSOP1(hw::s_setpc_b64, 0, pair);
  }
}

}  // namespace sc

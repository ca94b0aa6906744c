/*
 * Interprets a program of the old IR on the host. Run walks the blocks and hands each instruction
 * to Execute, which reads operands through Source and writes its result through ValueOf into one
 * map of values; memory instructions go on to ExecuteMemory, Uav or DataShare. The first error
 * ends the run and is returned as text; an empty string means that the exit was reached. Buffers,
 * memory, local memory and the ids must be set before Run, which clears only values, scratch
 * arrays and the error, so stores to memory outlast it.
 */
#include "sc/old_ir_runner.h"

#include "sc/random_il.h"

#include <math.h>
#include <string.h>

#include "sc/oldir/text.h"

using namespace sc;

namespace sctest {

namespace {

// Keeps the bits and changes only the type: As<float>(0x3F800000) is 1. A copy by memcpy is
// defined behaviour, where a cast of pointers wouldn't be.
template <class To, class From>
To As(From value) {
  To result;
  static_assert(sizeof result == sizeof value);
  memcpy(&result, &value, sizeof value);
  return result;
}

// What the chip approximates, the host does.
bool EvaluateWithHost(SCOperation o, SCValue* value) {
  // Only what the evaluator refuses is computed below.
  if (EvaluateVector(o, value)) return true;
  double (*f)(double) = nullptr;
  switch (o.opcode) {
    case op::V_RCP_F32: case op::V_RCP_LEGACY_F32: case op::V_RCP_CLAMP_F32: f = [](double x) { return 1 / x; }; break;
    case op::V_RSQ_F32: case op::V_RSQ_LEGACY_F32: case op::V_RSQ_CLAMP_F32: f = [](double x) { return 1 / sqrt(x); }; break;
    case op::V_SQRT_F32: f = sqrt; break;
    case op::V_LOG_F32: case op::V_LOG_CLAMP_F32: f = log2; break;
    case op::V_EXP_F32: f = exp2; break;
    // The operand counts turns, not radians: 0.25 gives sin(pi / 2) = 1.
    case op::V_SIN_F32: f = [](double x) { return sin(2 * M_PI * x); }; break;
    case op::V_COS_F32: f = [](double x) { return cos(2 * M_PI * x); }; break;
    default: return false;
  }
  // A multiplication by 1 (0x3F800000) applies negation, absolute value and the float modes of the
  // source just as the evaluator does elsewhere. Only bit 0 of neg and abs is taken, since the
  // function has one operand.
  SCOperation source = {op::V_MUL_F32, {o.src[0], 0x3F800000}};
  source.neg = o.neg & 1, source.abs = o.abs & 1, source.modes = o.modes;
  EvaluateVector(source, value);
  // The function works in double and is rounded to float once. A second multiplication by 1 then
  // applies clamp and output modifier, which must come after the function.
  SCOperation result = {op::V_MUL_F32, {As<uint32_t>(float(f(As<float>(uint32_t(value->bits))))), 0x3F800000}};
  result.clamp = o.clamp, result.outputModifier = o.outputModifier, result.modes = o.modes;
  return EvaluateVector(result, value);
}

// Gives the new content of the word; the caller stores it. Only 1 and 2, maximum and minimum, look
// at the sign: of 0xFFFFFFFF and 1 the maximum is 1 if signed, else 0xFFFFFFFF. 4 and 5 count down
// and up within 0 to data: with data 3, 5 turns 2 into 3 and 3 into 0, and 4 turns 0 into 3. Other
// numbers leave the word as it was.
uint32_t Atomic(uint32_t operation, bool isSigned, uint32_t old, uint32_t data) {
  const int32_t a = old, b = data;
  switch (operation) {
    case 1: return isSigned ? (a > b ? a : b) : (old > data ? old : data);
    case 2: return isSigned ? (a < b ? a : b) : (old < data ? old : data);
    case 3: return old + data;
    case 4: return old == 0 || old > data ? data : old - 1;
    case 5: return old >= data ? 0 : old + 1;
    case 6: return data - old;
    case 7: return old - data;
    case 8: return data;
    case 9: return old & data;
    case 10: return old | data;
    case 11: return old ^ data;
    default: return old;
  }
}

}  // namespace

// Keeps the first error, since later ones may only follow from it. The 0 lets callers that return
// bool fail in the same statement.
uint32_t OldIrRunner::Fail(const std::string& what, const IRInst* inst) {
  if (error_.empty()) error_ = what + (inst ? ": " + PrintInst(inst) : "");
  return 0;
}

// Null if the address isn't a multiple of 4 or the word doesn't fit. The sum has 64 bits, as
// 0xFFFFFFFC + 4 would wrap to 0 in 32.
uint32_t* OldIrRunner::Dword(std::vector<uint8_t>& bytes, uint32_t address) {
  if (address % 4 || address + 4ull > bytes.size()) return nullptr;
  return reinterpret_cast<uint32_t*>(&bytes[address]);
}

// The value that an operand stands for; 0 is the result.
Channels& OldIrRunner::ValueOf(const IRInst* inst, uint32_t i) {
  const IRInstOperand* operand = inst->GetOperand(i);
  // In value form a value belongs to the instruction that defines it; before that, to a register,
  // which later instructions overwrite. Both kinds of pointer are keys of the same map.
  const void* key = cfg_->IsValueForm() ? static_cast<const void*>(i ? operand->parm() : inst) : operand->reg();
  const auto found = values_.find(key);
  if (found != values_.end()) return found->second;
  return values_[key] = {kUndefined, kUndefined, kUndefined, kUndefined};
}

// Applies the swizzle but no negation or absolute value; whoever needs those must apply them.
// Selectors above 3 name no channel and give kUndefined.
Channels OldIrRunner::Source(const IRInst* inst, uint32_t i) {
  const Channels value = ValueOf(inst, i);
  Channels result;
  for (uint32_t c = 0; c < 4; ++c) {
    const uint32_t selected = ChannelOf(inst->GetOperand(i)->swizzle, c);
    result[c] = selected < 4 ? value[selected] : kUndefined;
  }
  return result;
}

std::string OldIrRunner::Run() {
  evaluator_.evaluateVector = EvaluateWithHost;
  values_.clear();
  arrays_.clear();
  error_.clear();
  const Block *block = cfg_->entryBlock, *previous = nullptr;
  uint32_t steps = 0;
  std::vector<const CallBlock*> calls;
  while (block && error_.empty()) {
    // Counts blocks, not instructions; this is what ends an endless loop.
    if (++steps > mostSteps) return "doesn't end";
    // Phis read what their sources were before any of them is written.
    std::vector<std::pair<const IRInst*, Channels>> phis;
    for (const IRInst* inst : block->insts) {
      if (inst->opcode() != IrPhi) break;
      // At the entry of a subroutine, the sources of a phi go by call site, so the innermost open
      // call picks one; elsewhere the block that control came from does.
      const int32_t edge = block->IsSubrEntry()
                               ? block->As<SubrEntryBlock>()->callSites.IndexOf(const_cast<CallBlock*>(calls.back()))
                               : block->GetPredIndex(previous);
      if (edge < 0 || edge >= inst->srcCount) return "no such edge: " + PrintInst(inst);
      phis.push_back({inst, Source(inst, edge + 1)});
    }
    for (const auto& phi : phis) ValueOf(phi.first, 0) = phi.second;
    // A call's block is visited twice. On the first visit its callee runs instead of its own
    // instructions; on the second, previous is the subroutine's exit, so the block goes on like
    // others.
    if (const CallBlock* call = block->As<CallBlock>(); call && !previous->IsSubrExit()) {
      calls.push_back(call);
      previous = call;
      block = call->callee;
      continue;
    }
    const Block* next = nullptr;
    for (const IRInst* inst : block->insts) {
      if (inst->opcode() == IrPhi) continue;
      if (inst->opcode() == IrDynamicReturn) {
        // Looks forward in the block list for the end of the inlined function with the same
        // number. Without one, the search stops at the program's exit or a subroutine's exit and
        // control goes there. The rest of this block is skipped.
        for (next = NextInList(block); next && next != cfg_->exitBlock && !next->IsSubrExit(); next = NextInList(next))
          if (const InlineFuncEndBlock* end = next->As<InlineFuncEndBlock>(); end && end->number == inst->opData[0]) break;
        break;
      }
      // False without an error means an instruction that the runner doesn't know.
      if (!Execute(inst)) return error_.empty() ? "not run: " + PrintInst(inst) : error_;
    }
    previous = block;
    if (block->IsSubrExit()) {       // the call's block takes the results
      block = calls.back();
      calls.pop_back();
      continue;
    }
    block = next ? next : Next(block);
  }
  return error_;
}

const Block* OldIrRunner::Next(const Block* block) {
  if (block->IsExit()) return nullptr;
  if (const IfHeader* header = block->As<IfHeader>()) {
    const Channels value = Source(header->condition, 1);
    const uint32_t code = header->condition->GetCompareCode();
    if (value[0] == kUndefined) Fail("a condition that nobody computed", header->condition);
    if (code != 6 && code != 7) Fail("another condition", header->condition);
    // Code 7 takes the then-block if the value isn't zero, code 6 if it is: value 5 with code 6
    // goes to the else-block. After a Fail above, the block returned here isn't run, because Run
    // looks at the error first.
    return (value[0] != 0) == (code == 7) ? header->thenBlock : header->elseBlock;
  }
  if (block->succs.empty()) return Fail("b" + std::to_string(block->id) + " leads nowhere", nullptr), nullptr;
  return block->succs[0];
}

bool OldIrRunner::Execute(const IRInst* inst) {
  Channels result = {};
  switch (inst->opcode()) {
    // Nothing to compute: Next reads the operand of the comparison itself.
    case IrCmp1D:
    case IrWhileStart: return true;
    case IrUndefined: result.fill(kUndefined); break;
    case IrMemInit: result = {}; break;
    case IrLoadConst:
      if (!inst->IsLiteralDefinition()) return false;
      for (uint32_t c = 0; c < 4; ++c) result[c] = inst->GetLiteral(c).value;
      break;
    case IrLoadTemp:
      if (inst->DstType() != regtype::P || inst->dst().regNum() > 1) return false;
      result = inst->dst().regNum() ? groupId : localId;
      break;
    case IrCalleeDef:
    case IrProjection: result = Source(inst, 1); break;
    case IrDivU16:
    case IrModI16: {
      const Channels a = Source(inst, 1), b = Source(inst, 2);
      // The cast to uint16_t clears the upper half: a remainder of -1 is stored as 0x0000FFFF.
      for (uint32_t c = 0; c < 4; ++c)
        result[c] = uint16_t(inst->opcode() == IrDivU16 ? random_il::Divide(uint16_t(a[c]), uint16_t(b[c]), false)
                                                        : random_il::Divide(int16_t(a[c]), int16_t(b[c]), true));
      break;
    }
    case IrU64MulInt:                              // several machine instructions
    case IrU64DivInt:
    case IrU64ModInt:
    case IrI64DivInt:
    case IrI64ModInt: {
      uint64_t x[2];
      for (int32_t i : {0, 1}) {
        const Channels source = Source(inst, i + 1);
        x[i] = source[0] | uint64_t(source[1]) << 32;
      }
      const uint32_t opcode = inst->opcode();
      const bool remainder = opcode == IrU64ModInt || opcode == IrI64ModInt;
      const uint64_t value = opcode == IrU64MulInt                           ? x[0] * x[1]
                             : opcode == IrU64DivInt || opcode == IrU64ModInt ? random_il::Divide(x[0], x[1], remainder)
                                                                              : random_il::Divide(int64_t(x[0]), int64_t(x[1]), remainder);
      // The low half goes to the first written channel and the high half to the next. If z and w
      // are written, the first is 2, so z shifts by 0 and w by 32.
      for (uint32_t c = 0; c < 4; ++c) result[c] = value >> 32 * ((c - FirstUsedChannel(inst->GetDstMask())) & 1);
      break;
    }
    default: {
      // With a callback set, it stands in for texture reads; otherwise they go on to the cases
      // below.
      if (image && (inst->opInfo->isTexture() || inst->opcode() == IrCube)) {
        std::vector<Channels> sources;
        for (int32_t i = 1; i <= inst->srcCount; ++i) sources.push_back(Source(inst, i));
        result = image(inst, sources);
        break;
      }
      if (inst->opInfo->isMemory() || inst->opInfo->isLds() || inst->opInfo->isUavStore() || inst->opInfo->isFenceOrTimer()) {
        if (!ExecuteMemory(inst, &result)) return false;
        break;
      }
      uint32_t sources[8][4], values[4] = {};
      const uint32_t count = inst->opInfo->NumSrcOperands(inst);
      for (uint32_t i = 0; i < count; ++i) {
        const Channels source = Source(inst, i + 1);
        std::copy(source.begin(), source.end(), sources[i]);
      }
      if (!evaluator_.Evaluate(inst, sources, values)) return false;
      std::copy(values, values + 4, result.begin());
    }
  }
  if (!inst->WritesDst()) return true;
  // In value form, channels that aren't written come along with the previous value.
  if (cfg_->IsValueForm() && inst->WritesPartially()) {
    // The previous value is the last source operand. The result is a new value, so all four
    // channels must be filled; without a previous value, the unwritten ones are undefined.
    Channels old;
    old.fill(kUndefined);
    if (inst->HasPrevValueOperand()) old = ValueOf(inst, inst->srcCount);
    for (uint32_t c = 0; c < 4; ++c)
      if (!inst->WritesChannel(c)) result[c] = old[c];
    ValueOf(inst, 0) = result;
  } else {
    Channels& value = ValueOf(inst, 0);
    // Unwritten channels keep what the register held.
    for (uint32_t c = 0; c < 4; ++c)
      if (inst->WritesChannel(c)) value[c] = result[c];
  }
  return true;
}

bool OldIrRunner::ExecuteMemory(const IRInst* inst, Channels* result) {
  const OpcodeInfo* info = inst->opInfo;
  if (inst->opcode() == IrFence) return true;
  if (inst->IsUavOp()) return Uav(inst, result);
  if (info->isLds()) return DataShare(inst, result);
  const auto index = [&](uint32_t i) { return Source(inst, i)[0]; };
  const IRInstOperand* memory = inst->opcode() == IrScratchStore ? &inst->dst() : inst->GetOperand(1);
  // In value form the resource is named by the instruction that defines the operand, otherwise by
  // the operand's own register.
  const int32_t number = memory->parm() ? memory->parm()->dst().regNum() : memory->regNum();
  switch (inst->opcode()) {
    case IrCbLoad: {
      const std::vector<Channels>& rows = buffers[number];
      if (index(2) >= rows.size()) return Fail("beyond the buffer", inst);
      *result = rows[index(2)];
      return true;
    }
    case IrScratchLoad: {
      const auto element = arrays_[number].find(index(2));
      // An element that was never stored reads as undefined, which isn't an error by itself.
      if (element == arrays_[number].end()) result->fill(kUndefined);
      else *result = element->second;
      return true;
    }
    case IrScratchStore: {
      // Does nothing if the element exists, so a store of some channels keeps the others.
      const auto element = arrays_[number].emplace(index(2), Channels{kUndefined, kUndefined, kUndefined, kUndefined}).first;
      const Channels value = Source(inst, 1);
      for (uint32_t c = 0; c < 4; ++c)
        if (inst->WritesChannel(c)) element->second[c] = inst->ApplySrcModifiers(1, value[c]);
      return true;
    }
    default: return false;
  }
}

bool OldIrRunner::Uav(const IRInst* inst, Channels* result) {
  // IrUavShorts is both the mask of the size and one of its values.
  const uint32_t flags = inst->opData[10], size = flags & IrUavShorts;
  const bool isLoad = inst->opInfo->isUavLoad();
  if (flags & (IrUavIndexed | IrUavWideAddress)) return false;
  const Channels at = Source(inst, 2);
  uint32_t address = at[0];
  // Element times stride in words, plus an offset in bytes: element 2 of stride 4 at offset 8 is 2
  // * 4 * 4 + 8 = 40.
  if (flags & IrUavStructured) address = at[0] * inst->opData[8] * 4 + at[1];
  if (size == IrUavBytes || size == IrUavShorts) {
    const uint32_t bytes = size == IrUavBytes ? 1 : 2;
    if (address + uint64_t(bytes) > memory.size()) return Fail("beyond memory", inst);
    if (isLoad) {
      uint32_t value = 0;
      memcpy(&value, &memory[address], bytes);
      result->fill(ExtractPart(value, 0, bytes, flags & IrUavSigned));
    } else {
      const uint32_t value = Source(inst, 1)[0];
      memcpy(&memory[address], &value, bytes);
    }
    return true;
  }
  if (isLoad || inst->opcode() == IrUavStore) {
    const Channels data = isLoad ? Channels{} : Source(inst, 1);
    for (uint32_t c = 0; c < 4; ++c) {
      // A load goes by the channels it writes, a store by its source's swizzle: a selector above 3
      // leaves that word of memory alone.
      if (isLoad ? !inst->WritesChannel(c) : ChannelOf(inst->GetOperand(1)->swizzle, c) > 3) continue;
      uint32_t* word = Dword(memory, address + 4 * c);
      if (!word) return Fail("beyond memory", inst);
      if (isLoad) (*result)[c] = *word;
      else *word = data[c];
    }
    return true;
  }
  if (flags & IrUav64) return false;
  uint32_t* word = Dword(memory, address);
  if (!word) return Fail("beyond memory", inst);
  const Channels data = Source(inst, 1);
  const uint32_t old = *word;
  // Channel 1 is compared and channel 0 is the new value; DataShare has them in separate operands,
  // the compared one first.
  if (inst->opcode() == IrUavCmpSt) *word = old == data[1] ? data[0] : old;
  else if (inst->opcode() == IrUavReadXchg) *word = data[0];
  else if (inst->opcode() == IrUavAtomic) *word = Atomic(flags >> 22 & 15, flags & IrUavSigned, old, data[0]);
  else return false;
  result->fill(old);
  return true;
}

bool OldIrRunner::DataShare(const IRInst* inst, Channels* result) {
  const uint32_t address = Source(inst, 1)[0];
  uint32_t bytes = 4;
  bool isSigned = false;
  switch (inst->opcode()) {
    case IrLDSReadByte: isSigned = true; [[fallthrough]];
    case IrLDSReadUByte: case IrLDSWriteByte: bytes = 1; break;
    case IrLDSReadShort: isSigned = true; [[fallthrough]];
    case IrLDSReadUShort: case IrLDSWriteShort: bytes = 2; break;
    case IrLDSRead64: case IrLDSWrite64: bytes = 8; break;
    default: break;
  }
  if (address + uint64_t(bytes) > lds.size()) return Fail("beyond local memory", inst);
  uint64_t old = 0;
  memcpy(&old, &lds[address], bytes);
  const uint32_t first = uint32_t(FirstUsedChannel(inst->GetDstMask()));
  switch (inst->opcode()) {
    case IrLDSRead: case IrLDSReadByte: case IrLDSReadUByte: case IrLDSReadShort: case IrLDSReadUShort:
      result->fill(bytes == 4 ? uint32_t(old) : ExtractPart(uint32_t(old), 0, bytes, isSigned));
      return true;
    case IrLDSRead64:
      for (uint32_t c = 0; c < 4; ++c) (*result)[c] = (c - first) & 1 ? old >> 32 : old;
      return true;
    default: break;
  }
  const Channels data = Source(inst, 2);
  // Only as many bytes as the instruction's size are copied back below, so what lies above them
  // doesn't matter for smaller stores.
  uint64_t value = data[0] | uint64_t(data[1]) << 32;
  switch (inst->opcode()) {
    case IrLDSWrite: case IrLDSWriteByte: case IrLDSWriteShort: case IrLDSWrite64: break;
    case IrLDSAtomicU32: case IrLDSReadAtomicU32: value = Atomic(inst->opData[0] & 15, false, old, data[0]); break;
    case IrLDSAtomicI32: case IrLDSReadAtomicI32: value = Atomic(inst->opData[0] & 15, true, old, data[0]); break;
    case IrLDSReadXchg: break;
    case IrLDSCmp: case IrLDSCmpXchg: value = uint32_t(old) == data[0] ? Source(inst, 3)[0] : old; break;
    default: return false;
  }
  memcpy(&lds[address], &value, bytes);
  // The content before the store; Execute drops it if the instruction has no result.
  result->fill(uint32_t(old));
  return true;
}

}  // namespace sctest

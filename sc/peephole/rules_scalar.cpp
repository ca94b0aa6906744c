// Rules by which the scalar unit does what all lanes do alike: arithmetic, branches and loads.
#include "sc/analysis/uniformity.h"
#include "sc/core/block.h"
#include "sc/core/region.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/peephole/operations.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace op;

namespace {

using Match = PeepholeMatchContext;

SCInst* LastTarget(const Match& match, uint32_t back) {
  return match.GetReplacementInst(match.pattern->targetCount - 1 - back);
}

}  // namespace

namespace check {

// ---- Arithmetic

// From some chips on a vector instruction takes the halves of a register for nothing.
bool PatternVop2ToSop2(const Match& match) {
  const SCInst* inst = match.GetMatchedInst(0);
  const SCOperand* second = inst->GetSrc(1);
  if (!match.compiler->targetInfo->HasSubDwordFeature(SubDwordScalars) || !second->IsImm()) return true;
  return !(inst->opcode == V_LSHR_B32 && second->immLow == 16) &&
         !(inst->opcode == V_AND_B32 && second->immLow == 0xFFFF);
}

// By a constant, which takes a product's upper half. By others the vector unit is faster: it knows reciprocals.
bool DividesScalars(const Match& match) {
  const SCInst* division = match.GetMatchedInst(0);
  return division->GetDst()->size == 4 && division->GetSrc(1)->IsImm() && HasNoVectorSources(division) &&
         match.compiler->targetInfo->HasHardwareOpcode(S_MUL_HI_U32, false);
}

// All that choose by the comparison do so, or none: else it would be made twice.
bool SelectsScalars(const Match& match) {
  const SCInst* compare = match.GetMatchedInst(0);
  if (!HasNoVectorSources(compare)) return false;
  for (const SCUse& use : compare->GetDst()->uses)
    if (use.inst->opcode != op::V_CNDMASK_B32 || !HasNoVectorSources(use.inst)) return false;
  return true;
}

// Halves that a mode could flush are none of the scalar unit's business.
bool PacksHalves(const SCInst* pack, uint32_t first, uint32_t second) {
  return HasNoVectorSources(pack) && !pack->ModifiesResult() && pack->src(0).subloc % 4 == first &&
         pack->src(1).subloc % 4 == second && DenormModeAllows(DenormKeepAll, pack->AsVectorAlu()->denormMode);
}

// Scalars that were put together in vector registers, for who wants them as a descriptor or an address, or does the
// same in all lanes.
static bool IsByAddress(const SCInst* access) {
  const SCInstMemBuf* buffer = access->As<SCInstMemBuf>();
  return buffer ? buffer->addr64 : access->IsFlatBase() && !access->IsScratch();
}
bool PatternVMergeToSMerge(const Match& match) {
  const SCInst* merge = match.GetMatchedInst(0);
  if (!merge->GetDst()->IsVectorRegister()) return false;
  for (const SCSource& source : merge->srcs())
    if (source.opnd->IsVectorRegister()) return false;
  for (const SCUse& use : merge->GetDst()->uses) {
    const int32_t i = use.srcIndex;
    const bool isDescriptor = i == use.inst->GetResourceSrcIndex() || i == use.inst->GetSamplerSrcIndex();
    const bool isAddress = !i && use.inst->IsLoad() && IsByAddress(use.inst) && match.uniformity->IsUniform(use.inst) &&
                           match.uniformity->HasAllLanes(use.inst->block);
    const bool mayBeScalar =
        use.inst->IsVectorAlu() && use.inst->row().srcType != SCTypeFloat && match.uniformity->IsUniform(use.inst);
    if (!isDescriptor && !isAddress && !mayBeScalar) return false;
  }
  return true;
}

// ---- Branches

bool AllTakeBranchAlike(const Match& match, const SCInst* branch) {
  const CFRegion* region = branch->block->region;
  return region && !region->flag && region->IsIf() && match.uniformity->IsUniform(branch);
}

// ---- Loads. What is written somewhere has a further source, by which it doesn't match.

bool IsUniformBufferLoad(const Match& match) {
  const SCInst* load = match.GetMatchedInst(0);
  return match.uniformity->IsUniform(load) && !match.compiler->IsSwitchOn(Switch::RangeCheckScalarLoads) &&
         !load->GetSrc(load->GetResourceSrcIndex())->IsVectorRegister();
}

// By an address alone, a scalar load reads even when no lane runs, and nobody knows what is there. So the program comes
// here with all lanes that it has.
bool HasLanes(const Match& match) {
  const SCInst* load = match.GetMatchedInst(0);
  return match.uniformity->IsUniform(load) && match.uniformity->HasAllLanes(load->block);
}

// A half of a dword, in a buffer of which the program reads or writes whole dwords.
bool LoadsHalfOfDword(const Match& match, uint32_t place) {
  const SCInstMemBuf* load = match.GetMatchedInst(0)->As<SCInstMemBuf>();
  const SCOperand* buffer = load->GetSrc(2);
  if ((load->immOffset + match.GetMatchedImm(0, 1)) % 4 != place || !IsUniformBufferLoad(match)) return false;
  uint32_t others = 16;   // of more, the first ones tell enough
  for (const SCUse& use : buffer->uses) {
    const uint32_t bytes = use.inst->IsLoad() ? use.inst->GetMemReadBytes() : use.inst->GetMemWriteBytes();
    if (use.inst != load && bytes && bytes % 4 == 0) return true;
    if (!others--) break;
  }
  return false;
}

// ---- Floats that all lanes compute alike: behind them, the scalar unit can go on.

// Whether so many instructions work on whole numbers for all lanes: readers of the value, and of what these compute.
static bool HasUniformReaders(const Match& match, const SCOperand* value, uint32_t* wanted) {
  for (const SCUse& use : value->uses) {
    const SCInst* reader = use.inst;
    const SCOpcodeTable::Row& row = reader->row();
    if (!reader->IsVectorAlu() || !reader->GetDst()->IsVectorRegister() || row.srcType == SCTypeFloat ||
        row.dstType == SCTypeFloat || !match.uniformity->IsUniform(reader))
      continue;
    if (!--*wanted || HasUniformReaders(match, reader->GetDst(), wanted)) return true;
  }
  return false;
}
static bool IsReadByScalar(const SCInst* inst) {
  for (const SCUse& use : inst->GetDst()->uses)
    if (use.inst->opcode == V_READFIRSTLANE_B32) return true;
  return false;
}
bool PatternCvtu32f32UniformToCvtu32f32FflVmov(const Match& match) {
  uint32_t wanted = 4;
  const SCInst* inst = match.GetMatchedInst(0);
  return match.uniformity->IsUniform(inst) && !IsReadByScalar(inst) &&
         HasUniformReaders(match, inst->GetDst(), &wanted);
}
bool PatternMulUniformToMulFflVmov(const Match& match) {
  const SCInst* inst = match.GetMatchedInst(0);
  return match.compiler->shaderInfo->GetMinVgprStrategyBit(SCSavePlainProducts) && match.uniformity->IsUniform(inst) &&
         !IsReadByScalar(inst) && inst->GetDst()->uses.size() > 4;
}

}  // namespace check

namespace fix {

void ReadWholeDwords(const Match& match) {
  for (uint32_t t = 0; t + 1 < match.pattern->targetCount; ++t)
    for (uint32_t j = 0; j < 2; ++j) {
      SCInst* inst = match.GetReplacementInst(t);
      if (inst->GetSrc(j)->IsImm()) continue;
      inst->SetSrcFull(j, inst->GetSrc(j), inst->src(j).subloc & ~3, 4);
    }
}
void PatternVMergeToSMerge(const Match& match) {
  SCInst *scalar = match.GetReplacementInst(0), *merge = match.GetReplacementInst(1);
  const uint32_t size = merge->GetDst()->size;
  merge->SetSrcFull(0, scalar->SetDstRegSized(0, kind::ScalarTemp, scalar->GetDst()->reg, size), 0, size);
}
void PatternVDescriptorBfeToSDescriptorBfe(const Match& match) {
  const SCInstDescriptorInfo* from = match.GetMatchedInst(0)->As<SCInstDescriptorInfo>();
  SCInstDescriptorInfo* to = match.GetReplacementInst(0)->As<SCInstDescriptorInfo>();
  to->descriptorSize = from->descriptorSize, to->dwordIndex = from->dwordIndex;
  to->bitOffset = from->bitOffset, to->bitWidth = from->bitWidth;
}

// Addresses are made of the first lane's index and offset, or two halves, a stride from the descriptor or known, and
// the load's own offset, which is added last.
void LoadScalar(const Match& match) {
  const SCInst* load = match.GetMatchedInst(0);
  const SCInstMemBuf* buffer = load->As<SCInstMemBuf>();
  uint32_t addressWords = 0, descriptorWords = 0;
  for (uint32_t t = 0; t < match.pattern->targetCount; ++t) {
    SCInst* inst = match.GetReplacementInst(t);
    if (inst->opcode == V_READFIRSTLANE_B32) {
      SetSrcHigherBytes(inst, 0, 4 * addressWords++);
    } else if (inst->opcode == DESCRIPTOR_BFE) {
      SCInstDescriptorInfo* field = inst->As<SCInstDescriptorInfo>();
      if (buffer->addr64) field->bitWidth = descriptorWords++ ? 16 : 32;
      else field->bitOffset = 16, field->bitWidth = 14;
    } else if (inst->opcode == S_MUL_I32 && inst->GetSrc(1)->IsImm()) {
      inst->SetSrcImm(1, buffer->knownStride);
    }
  }
  SCInst *merge = LastTarget(match, 0), *scalar = LastTarget(match, 1), *add = LastTarget(match, 2);
  const int32_t offset = buffer ? int32_t(buffer->immOffset) : load->As<SCInstFlatBase>()->immOffset;
  if (add->opcode == S_ADD_U64) add->SetSrcImm64(1, int64_t(offset));
  else add->SetSrcImm(1, offset);
  const uint32_t size = merge->GetDst()->size;
  SCOperand* value = scalar->SetDstRegSized(0, kind::ScalarTemp, scalar->GetDst()->reg, size);
  merge->SetSrcFull(0, value, 0, size);
}

void SetAddend(const Match& match) {
  const SCOperand* addend = match.GetMatchedSrc(0, 2).opnd;
  if (addend->IsImm())
    LastTarget(match, 0)->SetSrcImm(2, match.pattern->targetCount == 3 ? -addend->immLow : addend->immLow);
}

}  // namespace fix

}  // namespace sc

// Kernels call a vertex program. Its record tells them which registers it takes and gives:
//
//     the kernel         v[0], v[1], …    := the vertices' numbers, then their instance
//                        s[r:r+1]         := the program's address            r: returnAddressSgpr
//                        s_swappc_b64     s[f:f+1], s[f:f+1]                  f: the client's code that fetches their data
//     that code          v[0:3], …        := the data
//                        s_setpc_b64      s[r:r+1]
//     the program        v[4:7], v[8:11]  := the vertices' positions
//                        s_setpc_b64      s[f:f+1]
//
// A program that fetches nothing is called by s[r:r+1] alone. Kernel and program have the same user data, in the same
// registers, which both leave alone.
#include <iterator>

#include "sc/core/object_descriptor.h"
#include "sc/core/shader_info.h"
#include "sc/translate/translator.h"

namespace sc {

// ---- The kernel

void IRTranslator::TransformVertices(IRInst* inst) {
  constexpr uint32_t kNone = 0xFFFF, kChannels = 4;
  const SCTransformShaderDesc& program = compiler->description()->transform;
  const uint32_t count = inst->srcCount - 1, given = program.dataInCount;
  if (program.dataOutCount < kChannels) compiler->FatalError(SCFatalProgram);   // the client doesn't tell of any
  cfg->pipelineFlags |= SCCFG::HasCalls;
  SCCallFrame* frame = cfg->CreateDescriptorSlot();
  auto take = [&](SCCallValue::State state, uint32_t first, uint32_t dwords) {
    BitVector* used = state == SCCallValue::InVector ? frame->used.vector : frame->used.scalar;
    if (first + dwords > used->bitCount()) compiler->FatalError(SCFatalRegisters);
    used->SetRange(first, dwords);
    return new (compiler->compileArena()) SCCallValue{state, first, 4 * dwords};
  };

  SCInst* call = New(op::CALL, inst);
  build::Add(call, ScalarTemp(2));
  call->SetSrcObject(1, frame);
  auto pass = [&](SCCallValue::State state, uint32_t first, uint32_t dwords) {
    frame->parameters.PushBack(take(state, first, dwords));
    return call->GetSrcCount();
  };
  SCInst* address = Emit(op::MERGE, ScalarTemp(2), ScalarSource(inst, count + 1, 0), ScalarSource(inst, count + 1, 1));
  if (given) {
    const UserDataElement *element = program.userElements, *end = element + program.userElementCount;
    while (element != end && element->dataClass != kFetchShaderClass) ++element;
    const SCInterfaceKindDescriptor* fetch = interface->GetKindDescriptor(SCElementKind::FetchShader);
    if (element == end || !fetch || !fetch->value) compiler->FatalError(SCFatalUserDataElement);
    frame->returnAddress = take(SCCallValue::InScalar, element->start, 2);
    call->SetSrc(0, fetch->value->GetDst());
    for (uint32_t i = 0; i <= count; ++i) {              // the last one is the first vertex's instance
      const uint32_t k = pass(SCCallValue::InVector, program.dataInVgpr + i * given, 1);
      SetSource(call, k, inst, i < count ? 1 + i : 1, i == count);
    }
    call->SetSrc(pass(SCCallValue::InScalar, program.returnAddressSgpr, 2), address->GetDst());
  } else {
    frame->returnAddress = take(SCCallValue::InScalar, program.returnAddressSgpr, 2);
    call->SetSrc(0, address->GetDst());
  }
  if (program.scratchOffsetSgpr != kNone && cfg->known.scratchOffset)
    call->SetSrc(pass(SCCallValue::InScalar, program.scratchOffsetSgpr, 1), cfg->known.scratchOffset->GetDst());
  for (uint32_t i = 0; i < count; ++i)
    for (uint32_t c = 0; c < kChannels; ++c) {
      frame->results.PushBack(take(SCCallValue::InVector, program.dataOutVgpr + i * program.dataOutCount + c, 1));
      build::Add(call, VectorTemp());
      if (!i) SetResult(inst, c, call->GetDst(1 + c));
    }
  // What the program changes besides
  auto mark = [](BitVector* used, const uint32_t* words, uint32_t wordCount) {
    for (uint32_t reg = 0; reg < std::min(32 * wordCount, used->bitCount()); ++reg)
      if (words[reg / 32] >> reg % 32 & 1) used->SetBit(reg);
  };
  mark(frame->used.scalar, program.sgprMod, std::size(program.sgprMod));
  mark(frame->used.vector, program.vgprMod, std::size(program.vgprMod));
  Place(call);
}

// ---- The vertex program

void IRTranslator::ReturnPosition(IRInst* inst) {
  if (!return_) return_ = SCInst::Create(compiler, op::RETURN);
  for (uint32_t c = 0; c < 4; ++c) {
    const uint32_t i = 1 + 4 * inst->exported() + c;
    SetSource(return_, i, inst, 1, c);
    if (FindDefinition(inst, 1, c).variable)           // it may change until then
      return_->SetSrc(i, Emit(op::V_MOV_B32, VectorTemp(), return_->GetSrc(i))->GetDst());
  }
}

void IRTranslator::FinishTransform() {
  SCShaderInfoVS* info = static_cast<SCShaderInfoVS*>(compiler->shaderInfo);
  info->transformDataOut = info->transformDataOutCount = 4;
  info->transformDataInCount = info->usesFetchShader;
  SCInst* address;
  if (info->usesFetchShader) {
    address = interface->GetKindDescriptor(SCElementKind::FetchShader)->value;
    if (!address) compiler->FatalError(SCFatalUserDataElement);
  } else {
    address = ownAddress_ = Build(compiler, op::INPUT_REGISTER, Register{kind::Sgpr, 8, 0});
    cfg->GetMainEntryBlock()->InsertAfterPhisAndMarkers(address);
  }
  return_->SetSrc(0, address->GetDst());
  cfg->GetMainExitBlock()->Append(return_);
}

// Behind all other registers that are filled when the program starts.
void IRTranslator::PlaceReturnAddress(uint32_t next) {
  SCShaderInfo* info = compiler->shaderInfo;
  info->transformReturnAddress = (next + 1) & ~1u;
  info->numSgprs = std::max(info->numSgprs, info->transformReturnAddress + 2u);
  if (ownAddress_) ownAddress_->GetDst()->reg = info->transformReturnAddress;
}

}  // namespace sc

// Gathering four integer texels of a cube, on chips that gather them wrongly.
//
// The descriptor says which format the texels have, so only the running program knows what to do. Texels of 32 bits are
// gathered as the integers that they are. Others are gathered as floats of the same value, from coordinates that aren't
// shifted by half a texel, and converted:
//
//     wide   := the descriptor's data format is one of 32 bits
//     v      := gather (wide ? shifted : plain coordinates, descriptor with the numeric format integer or scaled)
//     result := wide ? v : integer(v)
#include "sc/transform/passes.h"
#include "sc/core/inst_classes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

constexpr uint32_t kFormatDword = 1;                                 // of a descriptor
constexpr uint32_t kDataFormatOffset = 20, kDataFormatWidth = 6;
constexpr uint32_t kNumericFormatOffset = 26, kNumericFormatMask = 0xFu << kNumericFormatOffset;
constexpr uint32_t kWideFormats[] = {4, 11, 13, 14};                 // one to four channels of 32 bits
enum NumericFormat : uint32_t { UnsignedScaled = 2, SignedScaled, UnsignedInteger, SignedInteger };

class Rewriter {
 public:
  explicit Rewriter(SCInstImageGather4* gather) : gather_(gather), compiler_(gather->compiler()) {}

  void Run(const SCInst* address) {
    const bool isSigned = gather_->signedTexels;
    const uint32_t integer = (isSigned ? SignedInteger : UnsignedInteger) << kNumericFormatOffset;
    const uint32_t scaled = (isSigned ? SignedScaled : UnsignedScaled) << kNumericFormatOffset;
    const uint32_t resource = gather_->GetResourceSrcIndex();

    const bool inVector = gather_->GetSrc(resource)->IsVectorRegister();
    SCInst* format = Place(op::DESCRIPTOR_BFE, inVector ? kind::VectorTemp : kind::ScalarTemp, 4);
    format->CopySrcFrom(0, resource, gather_);
    SCInstDescriptorInfo* field = format->As<SCInstDescriptorInfo>();
    field->descriptorSize = 32;
    field->dwordIndex = kFormatDword;
    field->bitOffset = kDataFormatOffset;
    field->bitWidth = kDataFormatWidth;
    SCInst* numeric = nullptr;
    for (uint32_t wide : kWideFormats) {
      SCInst* choice = Place(op::S_CMPSEL_U32_B32, kind::ScalarTemp, 4);
      choice->As<SCInstScalarOpc>()->condition = CondEqual;
      choice->SetSrcImm(0, wide);
      choice->SetSrc(1, format->GetDst());
      choice->SetSrcImm(2, integer);
      if (numeric) choice->SetSrc(3, numeric->GetDst()); else choice->SetSrcImm(3, scaled);
      numeric = choice;
    }
    gather_->PatchSourceDword(resource, kFormatDword, kNumericFormatOffset, kNumericFormatMask, 0, numeric->GetDst());
    SCInst* isWide = Place(op::V_CMP_U32, kind::MaskTemp, RegisterKindSize(kind::MaskTemp));
    isWide->As<SCInstVectorOpc>()->condition = CondEqual;
    isWide->SetSrc(0, numeric->GetDst());
    isWide->SetSrcImm(1, integer);

    // x and y were shifted by an addition to their plain values.
    const uint32_t x = (gather_->hasOffsets != 0) + (gather_->extraDword1 != 0) + (gather_->extraDword2 != 0);
    SCOperand* coordinates[2] = {};
    for (uint32_t i = 0; i < 2; ++i) {
      const SCInst* shifted = address->GetSrcDefInst(x + i);
      if (!shifted || !shifted->IsVectorAlu() || !shifted->GetSrc(2)) continue;
      SCInst* choice = Place(op::V_CNDMASK_B32, kind::VectorTemp, 4);
      choice->CopySrcFrom(0, 2, shifted);
      choice->SetSrc(1, shifted->GetDst());
      choice->SetSrc(2, isWide->GetDst());
      coordinates[i] = choice->GetDst();
    }
    SCInst* place = Place(op::MERGE, kind::VectorTemp, 4 * address->GetSrcCount());
    for (uint32_t i = 0; i < address->GetSrcCount(); ++i) {
      SCOperand* chosen = i - x < 2 ? coordinates[i - x] : nullptr;
      if (chosen) place->SetSrc(i, chosen); else place->CopySrcFrom(i, i, address);
    }

    SCInst* texels = gather_->CloneWithNewRegisters(gather_->arena);
    SCInstImageGather4* plain = texels->As<SCInstImageGather4>();
    plain->signedTexels = plain->unsignedTexels = 0;
    texels->SetSrc(0, place->GetDst());
    gather_->block->InsertBefore(gather_, texels);
    SCInst* result = SCInst::Create(compiler_, op::MERGE);
    for (uint32_t i = 0; i < 4; ++i) {
      SCInst* converted = Place(isSigned ? op::V_CVT_I32_F32 : op::V_CVT_U32_F32, kind::VectorTemp, 4);
      converted->SetSrcSubloc(0, texels->GetDst(), 4 * i, 4, 0);
      SCInst* choice = Place(op::V_CNDMASK_B32, kind::VectorTemp, 4);
      choice->SetSrc(0, converted->GetDst());
      choice->SetSrcSubloc(1, texels->GetDst(), 4 * i, 4, 0);
      choice->SetSrc(2, isWide->GetDst());
      result->SetSrc(i, choice->GetDst());
    }
    if (gather_->GetDst()->size > 16) result->SetSrcSubloc(4, texels->GetDst(), 16, 4, 0);   // the status
    result->SetDst(0, gather_->GetDst());
    gather_->block->InsertBefore(gather_, result);
    texels->flags |= gather_->flags & SCFlagKeep;
    gather_->Remove();
  }

 private:
  SCInst* Place(uint32_t opcode, uint32_t regKind, uint32_t size) {
    SCInst* inst = SCInst::Create(compiler_, opcode);
    inst->SetDstRegSized(0, regKind, compiler_->NewRegister(regKind), size);
    inst->origin = gather_->origin;
    gather_->block->InsertBefore(gather_, inst);
    return inst;
  }

  SCInstImageGather4* gather_;
  Compiler* compiler_;
};

}  // namespace

void RewriteGather4Formats(Compiler* compiler) {
  if (compiler->targetInfo->KeepsGather4Formats()) return;
  for (SCBlock* block : compiler->cfg->blocks)
    for (SCInst* inst : block->insts) {
      SCInstImageGather4* gather = inst->As<SCInstImageGather4>();
      if (!gather || gather->unnormalized || !(gather->signedTexels || gather->unsignedTexels)) continue;
      if (gather->dimension != 4 && gather->dimension != 13) continue;   // cubes and arrays of them
      const SCInst* address = gather->GetSrcDefInst(0);
      if (!address || address->opcode != op::MERGE) continue;
      Rewriter(gather).Run(address);
    }
}

}  // namespace sc

// Minimum, maximum and their like give one of their sources as it is, on some chips denormals included, although the
// program wants them flushed. Where whoever reads the result would notice, a multiplication by one flushes them.
#include "sc/core/inst_classes.h"
#include "sc/target/target_info.h"
#include "sc/transform/passes.h"

namespace sc {
namespace {

bool GivesSourceAsItIs(uint32_t opcode) {
  switch (opcode) {
    case op::V_MAX3_F16: case op::V_MAX3_F32: case op::V_MAX_F16: case op::V_MAX_F32: case op::V_MAX_F64:
    case op::V_MED3_F16: case op::V_MED3_F32: case op::V_MIN3_F16: case op::V_MIN3_F32: case op::V_MIN_F16:
    case op::V_MIN_F32: case op::V_MIN_F64: return true;
    default: return false;
  }
}

// Whether it takes denormals as zero itself.
bool FlushesSources(const SCTargetInfo* target, const SCInst* reader) {
  if (reader->IsListedFloatOpcode()) return true;
  if (!target->IsSpecialFlagOpcode(reader->opcode) || !reader->IsVectorAlu()) return false;
  uint32_t mode = reader->AsVectorAlu()->denormMode;
  return mode == 0 || mode == 1 || mode == 3 || mode == 8;
}

}  // namespace

void CanonicalizeFloatResults(Compiler* compiler) {
  const SCTargetInfo* target = compiler->targetInfo;
  for (SCBlock* block : compiler->cfg->blocks)
    for (SCInst* inst : block->insts) {
      if (!GivesSourceAsItIs(inst->opcode) || target->HonoursDenormMode(inst->opcode) ||
          inst->AsVectorAlu()->denormMode != DenormFlushAll)
        continue;
      bool noticed = false;
      for (const SCUse& use : inst->GetDst()->uses) noticed |= !FlushesSources(target, use.inst);
      if (!noticed) continue;

      SCOperand* result = inst->GetDst();
      const uint32_t size = inst->row().dstSize;
      SCInst* flush = SCInst::Create(compiler, size == 8 ? op::V_MUL_F64 : size == 4 ? op::V_MUL_F32 : op::V_MUL_F16);
      flush->SetDst(0, result);
      const int32_t reg = compiler->NewRegister(kind::VectorTemp);
      flush->SetSrc(0, inst->SetDstRegSized(0, kind::VectorTemp, reg, result->size));
      if (size == 8) flush->SetSrcImm64Parts(1, 0, 0x3FF00000);
      else if (size == 4) flush->SetSrcImm(1, 0x3F800000);
      else flush->SetSrcImm16(1, 0x3C00);
      block->InsertAfter(inst, flush);
    }
}

}  // namespace sc

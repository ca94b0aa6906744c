/*
 * Splits the address of a buffer load or store that has addTid into a base register and a constant
 * offset, or finds that it is a constant alone. Read first checks the instruction's form, then
 * lets ResolveAddress walk back through the definitions of the address, and adds the instruction's
 * own offset last. When it gives false, some fields may have been written already.
 */
#include "sc/core/inst_classes.h"
#include "sc/opt/private/refine_memory.h"

namespace sc {

namespace {

enum Form { Other, Move, Sum, Difference };

Form FormOf(uint32_t opcode) {
  switch (opcode) {
    case op::S_MOV_B32:
    case op::V_MOV_B32: return Move;
    case op::S_ADD_I32:
    case op::S_ADD_U32:
    case op::V_ADD_CO_U32:
    case op::V_ADD_I32:
    case op::V_ADD_U32: return Sum;
    case op::S_SUB_I32:
    case op::S_SUB_U32:
    case op::V_SUB_CO_U32:
    case op::V_SUB_I32:
    case op::V_SUB_U32: return Difference;
  }
  return Other;
}

bool IsChanged(const SCInst* inst, uint32_t k) {  // on its way from source k to the result
  return inst->flags & SCFlagCrossLane || inst->dstByte || inst->dstWidth != 4 || inst->GetSrcNeg(k) ||
         inst->GetSrcAbs(k) || inst->GetSrcExtend(k) || inst->ModifiesResult();
}

struct SCAddress {
  SCOperand* base;  // null: a constant
  uint32_t offset;
};

// Takes moves and sums with constants apart.
SCAddress ResolveAddress(SCOperand* operand) {
  constexpr uint32_t kMostSteps = 16;
  SCAddress address = {operand, 0};
  for (uint32_t step = 0; step < kMostSteps && !address.base->IsImm(); ++step) {
    const SCInst* def = address.base->GetDefInst();
    // Must be the first result: additions with carry have a second one, which isn't the sum.
    const Form form = def && def->GetDst() == address.base ? FormOf(def->opcode) : Other;
    if (form == Other || !def->GetSrc(0)) return address;
    // A sum may have its constant on either side, a difference only in source 1: c - x isn't x
    // plus a constant.
    const uint32_t k = form == Sum && def->GetSrc(0)->IsImm();
    if (def->src(k).size != 4 || def->src(k).subloc || IsChanged(def, k)) return address;
    if (form != Move) {
      const SCOperand* constant = def->GetSrc(1 - k);
      if (!constant->IsImm()) return address;
      // Wraps at 32 bits: with v2 = v1 - 4 and v1 = v0 + 8, offset becomes 0xFFFFFFFC, then 4, and
      // base v0.
      address.offset += form == Sum ? constant->immLow : -constant->immLow;
    }
    address.base = def->GetSrc(k);
  }
  if (address.base->IsImm()) return {nullptr, address.offset + address.base->immLow};
  return address;
}

}  // namespace

bool SCRefineMemoryAccess::Read(SCInst* from) {
  const SCInstMemBuf* buffer = from->As<SCInstMemBuf>();
  if (!buffer || !buffer->addTid || buffer->idxen || buffer->addr64 || buffer->tfe) return false;
  switch (from->opcode) {
    case op::BUFFER_LOAD_SBYTE:
    case op::BUFFER_LOAD_SSHORT: isSigned = true; break;
    case op::BUFFER_LOAD_UBYTE:
    case op::BUFFER_LOAD_USHORT:
    case op::BUFFER_LOAD_DWORD:
    case op::BUFFER_STORE_BYTE:
    case op::BUFFER_STORE_SHORT:
    case op::BUFFER_STORE_DWORD: break;
    default: return false;
  }
  if (from->IsLoad() && (!from->GetDst()->IsVectorRegister() || from->GetDst()->size != 4)) return false;
  inst = from;
  size = from->IsLoad() ? from->GetMemReadBytes() : from->GetMemWriteBytes();
  if (buffer->offen && (from->src(0).size != 4 || from->src(0).subloc)) return false;
  const SCAddress address = buffer->offen ? ResolveAddress(from->GetSrc(0)) : SCAddress{nullptr, 0};
  base = address.base;
  offset = address.offset + buffer->immOffset;
  // 2 bytes at 6 stay inside a dword, 2 at 5 are refused. With a base, alignment isn't checked.
  return base || offset % size == 0;
}

}  // namespace sc

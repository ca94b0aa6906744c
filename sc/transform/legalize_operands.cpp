#include "sc/transform/legalizer.h"

#include "sc/core/shader_info.h"
#include "sc/transform/passes.h"

namespace sc {

using namespace op;

bool SCLegalizer::Run() {
  for (SCBlock* block : compiler->cfg->blocks) {
    PoolBlockLiterals(block);
    SCInst* next;
    for (SCInst* inst = block->GetFirstInst(); inst; inst = next) {
      next = inst->GetNextInst();  // what is inserted behind it is legal
      ++visited_;
      inst->Accept(this);
    }
  }
  return illegal_;
}

void SCLegalizer::Replace(SCInst* inst, SCInst* last) {
  inst->Remove();
}

void SCLegalizer::ReplaceInPlace(SCInstVectorAlu* inst, SCInst* made) {
  made->dstByte = inst->dstByte, made->dstWidth = inst->dstWidth;
  made->AsVectorAlu()->resultExtend = inst->resultExtend;
  if (int32_t kept = inst->GetTiedSrcIndex(); kept >= 0) made->CopySrcFrom(made->GetTiedSrcIndex(), kept, inst);
  made->origin = inst->origin;
  inst->block->InsertBefore(inst, made);
  Replace(inst, made);
  made->Accept(this);  // last: another one may take its place in turn
}

// ---- Copies

void SCLegalizer::CopySrcTo(SCInst* inst, uint32_t i, uint32_t kind) {
  SCInst* move = Build(compiler, S_MOV_B32, Register{kind}, Part(inst->src(i)));
  move->flags |= SCFlagLegaliserCopy;
  inst->block->InsertBefore(inst, move);
  inst->SetSrc(i, move->GetDst());
}

// Modifiers can go to the copy: a sign lies in the highest dword.
void SCLegalizer::CopySrcToVgpr(SCInst* inst, uint32_t i, bool moveAbs, bool moveNeg) {
  const SCSource source = inst->src(i);
  const SCOperand* operand = source.opnd;
  const bool abs = moveAbs && inst->GetSrcAbs(i), neg = moveNeg && inst->GetSrcNeg(i);
  auto place = [this, inst](SCInst* copy) {
    copy->flags |= SCFlagLegaliserCopy;
    inst->block->InsertBefore(inst, copy);
    return copy->GetDst();
  };
  if ((abs || neg) && inst->GetSrcSizeLimit(i) == 2) {
    SCInst* move = Build(compiler, V_MOV_B16, VectorTemp(), Part(source.opnd, source.subloc, 2));
    SCOperand* result = place(move);
    move->SetSrcAbs(0, abs);
    move->SetSrcNeg(0, neg);
    move->Accept(this);
    inst->SetSrcAbs(i, inst->GetSrcAbs(i) && !abs);
    inst->SetSrcNeg(i, inst->GetSrcNeg(i) && !neg);
    inst->SetSrcFull(i, result, 0, 2);
    return;
  }
  if (source.size < 4) {
    if (operand->IsImm()) {
      SCOperand* whole = place(Build(compiler, V_MOV_B32, VectorTemp(), operand->immLow));
      inst->SetSrcFull(i, whole, 0, inst->MixesFloats() ? source.size : 4);
    } else {
      SCOperand* whole = place(Build(compiler, V_MOV_B32, VectorTemp(), Part(source.opnd, source.subloc & ~3u, 4)));
      inst->SetSrcFull(i, whole, source.subloc % 4, source.size, inst->GetSrcExtend(i));
    }
    return;
  }
  if (source.size == 8 && operand->IsImm() && !abs && !neg) {
    inst->SetSrc(i, place(Build(compiler, V_MOV_B64, VectorTemp(2), operand->imm)));
    return;
  }
  const uint32_t dwords = source.size / 4;
  SCInst* merge = dwords > 1 ? Build(compiler, MERGE, VectorTemp(dwords)) : nullptr;
  SCOperand* result = nullptr;
  for (uint32_t k = 0; k < dwords; ++k) {
    SCInst* move = operand->IsImm()
                       ? Build(compiler, V_MOV_B32, VectorTemp(), k ? operand->immHigh : operand->immLow)
                       : Build(compiler, V_MOV_B32, VectorTemp(), Part(source.opnd, source.subloc + 4 * k, 4));
    result = place(move);
    if (k + 1 == dwords && (abs || neg)) {
      move->SetSrcAbs(0, abs);
      move->SetSrcNeg(0, neg);
      move->Accept(this);
    }
    if (merge) merge->SetSrc(k, result);
  }
  if (merge) inst->block->InsertBefore(inst, merge), result = merge->GetDst();
  if (abs) inst->SetSrcAbs(i, false);
  if (neg) inst->SetSrcNeg(i, false);
  inst->SetSrc(i, result);
}

void SCLegalizer::MaterializeImm64InSgprs(SCInst* inst, uint32_t i) {
  const SCOperand* value = inst->GetSrc(i);
  SCInst* low = Insert(inst, S_MOV_B32, ScalarTemp(), value->immLow);
  SCInst* high = Insert(inst, S_MOV_B32, ScalarTemp(), value->immHigh);
  inst->SetSrc(i, Insert(inst, MERGE, ScalarTemp(2), low, high)->GetDst());
}

void SCLegalizer::CopyMaskToSgprs(SCInst* inst, uint32_t i) {
  if (IsMask(inst, i)) return;
  const SCOperand* mask = inst->GetSrc(i);
  if (inst->TestSrcOperand(i) && mask->immHigh) MaterializeImm64InSgprs(inst, i);
  else inst->SetSrc(i, Insert(inst, S_MOV_B64, MaskTemp(), SrcOf(inst, i))->GetDst());
}

// ---- Bytes and halves

void SCLegalizer::WidenSubDwordSrc(SCInst* inst, uint32_t i, uint32_t extend) {
  const SCSource source = inst->src(i);
  if (source.opnd->IsImm()) {
    inst->SetSrcImm(i, NarrowImmediate(source.opnd->immLow, extend, source.subloc, source.size));
    inst->SetSrcExtend(i, 0);
    return;
  }
  const uint32_t offset = 8 * (source.subloc % 4), width = 8 * source.size, dword = source.subloc & ~3u;
  const bool isTop = offset + width == 32, isSigned = extend == 2;
  const uint32_t opcode = isTop ? isSigned ? V_ASHRREV_I32 : V_LSHRREV_B32 : isSigned ? V_BFE_I32 : V_BFE_U32;
  Extract* latest = isTop ? shifts_ : fields_;
  SCInst* extract = nullptr;
  for (uint32_t k = 0; k < 2 && !extract; ++k) {
    const Extract& e = latest[k];
    if (e.inst && e.inst->block == inst->block && e.inst->opcode == opcode && e.offset == offset && e.width == width &&
        e.inst->GetSrc(isTop) == source.opnd && e.inst->src(isTop).subloc == dword)
      extract = e.inst;
  }
  if (!extract) {
    const Part whole(source.opnd, dword, 4);
    extract = isTop ? Build(compiler, opcode, VectorTemp(), offset, whole)
                    : Build(compiler, opcode, VectorTemp(), whole, offset, width);
    inst->block->InsertBefore(inst, extract);
    latest[1] = latest[0];
    latest[0] = {extract, offset, width};
  }
  inst->SetSrcFull(i, extract->GetDst(), 0, 4);
}

void SCLegalizer::WidenAllSubDwordSrcs(SCInst* inst) {
  for (uint32_t i = 0; i < inst->GetNumSrcOperands() && i < inst->GetSrcCount(); ++i)
    if (uint32_t extend = inst->SrcNeedsExtension(i)) WidenSubDwordSrc(inst, i, extend);
}

// ---- The constant bus

namespace {

bool IsSpecial(const SCOperand* operand) {
  return operand && (operand->kind == kind::M0 || operand->kind == kind::M0Temp || operand->kind == kind::Exec ||
                     operand->kind == kind::Scc ||
                     (operand->kind >= kind::FirstTargetSource && operand->kind <= kind::LastTargetSource));
}
bool SameDword(const SCSource& a, const SCSource& b) {
  return a.opnd == b.opnd && a.size <= 4 && b.size <= 4 && a.subloc / 4 == b.subloc / 4;
}

}  // namespace

// One scalar register or literal a vector instruction; several reads of one dword count once. The long form takes no
// literal.
void SCLegalizer::LegalizeVectorAluSrcs(SCInst* inst, bool longForm) {
  const uint32_t count = std::min(inst->GetNumSrcOperands(), inst->GetSrcCount());
  auto isRegister = [inst](uint32_t i) {
    return IsScalar(inst, i) || (inst->GetSrc(i) && inst->GetSrc(i)->kind == kind::Vcc) || IsSpecial(inst->GetSrc(i));
  };
  auto registers = [&] {
    uint32_t distinct = 0;
    for (uint32_t i = 0; i < count; ++i) {
      if (!isRegister(i)) continue;
      uint32_t j = 0;
      while (j < i && !(isRegister(j) && SameDword(inst->src(i), inst->src(j)))) ++j;
      distinct += j == i;
    }
    return distinct;
  };
  auto literals = [&] {
    uint32_t n = 0;
    for (uint32_t i = 0; i < count; ++i) n += inst->TestSrcOperand(i);
    return n;
  };

  for (uint32_t i = 0; i < count; ++i)
    if (inst->TestSrcOperand(i)) ShareLiteral(inst, i);
  const uint32_t limit = target->GetConstantBusLimit();
  for (uint32_t i = count; i-- > 0 && literals() > (longForm ? 0u : 1u);) {
    if (!inst->TestSrcOperand(i)) continue;
    // A scalar register costs a scalar instruction instead of a vector one.
    const bool toScalar = longForm && literals() == 1 && registers() < limit &&
                          (inst->src(i).size >= 4 || !inst->MixesFloats()) && inst->opcode != V_MAD_I32_I24 &&
                          inst->opcode != V_MAD_U32_U24;
    if (!toScalar) CopySrcToVgpr(inst, i);
    else if (inst->src(i).size == 8) MaterializeImm64InSgprs(inst, i);
    else CopySrcToSgpr(inst, i);
  }
  if (registers() + literals() <= limit) return;
  // Registers that hold inputs go first: they may well be needed in vector registers again.
  for (bool inputs : {true, false})
    for (uint32_t i = count; i-- > 0 && registers() + literals() > limit && registers() > 0;) {
      const SCSource source = inst->src(i);
      if (!isRegister(i) || inst->IsSrcLaneMask(i) || source.opnd->kind == kind::Vcc) continue;
      const SCInst* def = source.opnd->GetDefInst();
      if (inputs && !(def && (def->opcode == INPUT_VALUE || def->opcode == INPUT_REGISTER))) continue;
      CopySrcToVgpr(inst, i);
      const SCSource copy = inst->src(i);
      for (uint32_t j = 0; j < i; ++j)
        if (inst->GetSrc(j) == source.opnd && inst->src(j).size == source.size && inst->src(j).subloc == source.subloc)
          inst->SetSrcFull(j, copy.opnd, copy.subloc, copy.size, inst->GetSrcExtend(j));
    }
  for (uint32_t i = count; i-- > 0 && registers() + literals() > limit;)
    if (inst->TestSrcOperand(i)) CopySrcToVgpr(inst, i);
}

// Four instructions in a row that use the same literal read it from a register, and so do the rest of the block.
bool SCLegalizer::ShareLiteral(SCInst* inst, uint32_t i) {
  constexpr uint32_t kFollowers = 3;
  const SCSource source = inst->src(i);
  if (source.size != 4) return false;
  auto find = [&](const SCInst* user, bool* hasOther) {
    if (user->IsVectorAlu() && user->HasNoVop3OnlyFlag())
      for (uint32_t j = 0; j < user->GetNumSrcOperands() && j < user->GetSrcCount(); ++j) {
        if (!user->TestSrcOperand(j)) continue;
        if (user->src(j).size == 4 && user->GetSrc(j)->immLow == source.opnd->immLow) return int32_t(j);
        *hasOther = true;
      }
    return -1;
  };
  bool hasOther = false;
  const SCInst* next = inst;
  for (uint32_t k = 0; k < kFollowers; ++k) {
    next = next->GetNextInst();
    if (!next || find(next, &hasOther) < 0 || hasOther) return false;
  }
  CopySrcToVgpr(inst, i);
  inst->GetSrcDefInst(i)->flags &= ~SCFlagLegaliserCopy;
  for (SCInst* user = inst->GetNextInst(); user; user = user->GetNextInst()) {
    hasOther = false;
    int32_t j = find(user, &hasOther);
    if (j < 0 && hasOther) break;
    for (; j >= 0; j = find(user, &hasOther)) user->SetSrc(j, inst->GetSrc(i));
  }
  return true;
}

// A scalar instruction has room for one literal.
void SCLegalizer::LegalizeScalarAluSrcs(SCInst* inst) {
  const uint32_t count = std::min(inst->GetNumSrcOperands(), inst->GetSrcCount());
  uint32_t specials = 0, literals = 0;
  for (uint32_t i = 0; i < count; ++i) specials += IsSpecial(inst->GetSrc(i)), literals += inst->TestSrcOperand(i);
  for (uint32_t i = count; i-- > 0;) {
    if (specials > 1 && IsSpecial(inst->GetSrc(i)) && inst->src(i).size <= 4) {
      CopySrcToSgpr(inst, i);
      --specials;
    } else if (literals > 1 && inst->TestSrcOperand(i)) {
      if (inst->src(i).size == 8) MaterializeImm64InSgprs(inst, i);
      else CopySrcToSgpr(inst, i);
      --literals;
    }
  }
}

// ---- Constants of 64 bits

// A negated constant is another one, unless that needs more room.
void SCLegalizer::FoldModifiers(SCInst* inst, uint32_t i) {
  const uint64_t value = inst->GetSrc(i)->imm;
  const uint32_t size = inst->src(i).size, extend = inst->SrcNeedsExtension(i);
  const bool neg = inst->GetSrcNeg(i), abs = inst->GetSrcAbs(i), wasLiteral = inst->TestSrcOperand(i);
  inst->FoldSrcModifiersIntoImmediate(i);
  if (!inst->IsVectorOp3() || wasLiteral || extend || !inst->TestSrcOperand(i)) return;
  inst->SetSrcImmSized(i, value, size);
  inst->SetSrcNeg(i, neg);
  inst->SetSrcAbs(i, abs);
}

void SCLegalizer::PoolBlockLiterals(SCBlock* block) {
  pool_.Clear();
  for (SCInst* inst : block->insts) {
    if (!inst->IsAlu()) continue;
    const bool isMove = inst->opcode == V_MOV_B64 || inst->opcode == S_MOV_B64;
    const uint32_t type = inst->IsCompare() ? inst->row().srcType : inst->row().dstType;
    for (uint32_t i = 0; i < inst->GetNumSrcOperands() && i < inst->GetSrcCount(); ++i) {
      if (!IsImm(inst, i) || (inst->IsVectorAlu() && inst->IsSrcLaneMask(i))) continue;
      if (inst->IsVectorAlu()) FoldModifiers(inst, i);
      const SCOperand* source = inst->GetSrc(i);
      if (inst->src(i).size != 8) {
        if (inst->GetSrcSizeLimit(i) != 2 || inst->src(i).size == 2) continue;
        // Of integers, the shorter constant is the signed one. What stands in for a missing product reads more bits.
        if (inst->row().srcType == SCTypeFloat) inst->SetSrcImm16(i, source->immLow);
        else if (inst->opcode == V_MUL_U32_U16) inst->SetSrcImm(i, uint16_t(source->immLow));
        else inst->SetSrcImm(i, int16_t(source->immLow));
      } else if (!(isMove && inst->IsVector()) && inst->TestSrcOperand(i) &&
                 !SCTargetInfo::GetLiteral32Of64(type, source->immLow, source->immHigh)) {
        inst->SetSrc(i, GetLiteral(inst, source->imm));
      }
    }
  }
}

// Scalar instructions need it in scalar registers, vector ones can read it there.
SCOperand* SCLegalizer::GetLiteral(SCInst* user, uint64_t value) {
  constexpr uint32_t kMostPooled = 10;  // more would cost registers
  for (const PooledLiteral& literal : pool_)
    if (literal.value == value && (literal.operand->IsScalarRegister() || !user->IsScalar())) return literal.operand;
  SCInst* made;
  if (user->IsScalar()) {
    SCInst* low = Insert(user, S_MOV_B32, ScalarTemp(), uint32_t(value));
    SCInst* high = Insert(user, S_MOV_B32, ScalarTemp(), uint32_t(value >> 32));
    made = Insert(user, MERGE, ScalarTemp(2), low, high);
  } else {
    made = Build(compiler, V_MOV_B64, VectorTemp(2), value);
    user->block->InsertBefore(user, made);
  }
  if (pool_.size() == kMostPooled) pool_.RemoveAt(0);
  pool_.PushBack({value, made->GetDst()});
  return made->GetDst();
}

void LegalizeOperands(Compiler* compiler) {
  if (compiler->targetInfo->CreateLegalizer()->Run()) compiler->FatalError(SCFatalInternal);
  compiler->cfg->hasLegalOperands = true;
}

}  // namespace sc

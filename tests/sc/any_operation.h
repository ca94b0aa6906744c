// Any instruction that a chip computes with, on any operands: whole values and parts of them, numbers, signs, clamps.
// Many work on what others have just computed, so that steps find much to fold.
//
// Each gives a whole number in the end, which holds nothing that may differ: of two NaNs, either may come out of a sum.
#pragma once

#include <string.h>

#include <functional>
#include <initializer_list>
#include <random>
#include <vector>

#include "sc/core/build.h"
#include "sc/eval/evaluate.h"
#include "sc/target/hw_tables.h"
#include "sc/target/target_info.h"

namespace sctest {

class AnyOperation {
 public:
  using Operand = sc::SCOperand*;
  struct Sources {  // what there is to read: 4 bytes each, and masks
    std::function<sc::Part()> vector, scalar;
    std::function<Operand()> mask;
  };

  AnyOperation(sc::Compiler* compiler, std::mt19937& random, Sources sources)
      : c_(compiler), random_(random), sources_(std::move(sources)) {
    for (uint32_t opcode = 0; opcode < sc::kOpcodeCount; ++opcode) {
      if (!Exists(opcode)) continue;
      const sc::SCInstKind kind = sc::SCOpcodeTable::Get(opcode).kind;
      (kind == sc::SCInstKind::ScalarOp1 || kind == sc::SCInstKind::ScalarOp2 ? scalars_ : vectors_).push_back(opcode);
    }
  }

  Operand AddScalar(sc::SCBlock* block) {
    using namespace sc;
    Enter(block);
    SCInst* inst = SCInst::Create(c_, scalars_[Below(scalars_.size())]);
    inst->SetDstReg(0, kind::ScalarTemp, c_->NewRegister(kind::ScalarTemp));
    for (uint32_t i = 0; i < inst->GetNumSrcOperands(); ++i) {
      const uint32_t size = inst->row().srcSize[i] == 8 || inst->row().srcSize[i] == SCOpcodeTable::kMaskSize ? 8 : 4;
      if (!Below(4)) inst->SetSrcImmSized(i, Number(false, size), size);
      else if (size == 4) Read(inst, i, sources_.scalar());
      else inst->SetSrc(i, Place(op::MERGE, ScalarTemp(2), sources_.scalar(), sources_.scalar()));
    }
    block->InsertBeforeBranch(inst);
    const Operand result = inst->GetDst();
    return result->size == 4 ? result : Place(op::S_XOR_B32, ScalarTemp(), Part(result, 0, 4), Part(result, 4, 4));
  }

  Operand AddVector(sc::SCBlock* block) {
    using namespace sc;
    Enter(block);
    SCInst* inst = SCInst::Create(c_, vectors_[Below(vectors_.size())]);
    const SCOpcodeTable::Row& row = inst->row();
    SCInstVectorAlu* alu = inst->AsVectorAlu();
    const bool compares = inst->IsCompare(), isFloat = row.srcType == SCTypeFloat,
               isPacked = inst->Is<SCInstVectorOp3Packed>(), hasMask = inst->Is<SCInstVectorOp3WritesBool>();
    if (compares) inst->As<SCInstVectorOpc>()->condition = 1 + Below(isFloat ? 12 : 6);
    build::Add(inst, compares ? MaskTemp() : Register{kind::VectorTemp, int32_t(std::max(inst->GetDstSize(0), 4u))});
    if (hasMask) build::Add(inst, MaskTemp());
    const uint32_t count = inst->GetNumSrcOperands();
    for (uint32_t i = 0; i < count; ++i) AddSource(inst, i);
    if (!compares && !isPacked && isFloat && inst->CanScaleResult() && !Below(6))
      alu->outputModifier = int(Below(4)) - 1;
    if (!compares && !hasMask && inst->CanClampResult() && inst->CanClampOnChip() && !Below(6)) alu->clamp = 1;
    if (row.keepsHalf && c_->targetInfo->HasSubDwordFeature(SubDwordHalves)) {
      inst->dstWidth = 2;  // what it leaves as it is must be clear
      inst->SetSrcImm(count, 0);
    } else if (row.dstType != SCTypeFloat && row.dstSize == 4 && !compares && !isPacked && !hasMask && !Below(12)) {
      inst->dstWidth = 1 + Below(2), inst->dstByte = Below(4 / inst->dstWidth) * inst->dstWidth;
      Read(inst, inst->GetTiedSrcIndex(), sources_.vector());
    }
    block->InsertBeforeBranch(inst);
    if (!compares) recent_.push_back({inst->GetDst(), row.dstSize});
    return Whole(inst);
  }

 private:
  uint32_t Below(uint32_t n) { return random_() % n; }
  template <class... Parts>
  Operand Place(uint32_t opcode, const Parts&... parts) {
    sc::SCInst* inst = sc::Build(c_, opcode, parts...);
    block_->InsertBeforeBranch(inst);
    return inst->GetDst();
  }
  static void Read(sc::SCInst* inst, uint32_t i, const sc::Part& part, uint32_t extend = 0) {
    inst->SetSrcFull(i, part.operand, part.subloc, part.size, extend);
  }
  void Enter(sc::SCBlock* block) {
    if (block != block_) recent_.clear();
    block_ = block;
  }

  // What the evaluator knows, or the tests' executor approximates.
  bool Exists(uint32_t opcode) const {
    using namespace sc;
    const SCOpcodeTable::Row& row = SCOpcodeTable::Get(opcode);
    for (const char* other :
         {"MOVREL", "READFIRSTLANE", "SWAP",     "V_MAC_", "V_NOP",       "CUBE",     "MBCNT",    "DIV_",
          "MQSAD",  "POISON",        "_WV_",     "SCMP_",  "CMPX",        "CLASS",    "CVT_NORM", "V_SIN",
          "V_COS",  "EXEC",          "PC_B64",   "CMOV",   "ADDC_U32",    "SUBB_U32", "CSELECT",  "CBRANCH",
          "RFE",    "BITSET",        "QUADMASK", "WQM",    "BITREPLICATE"})
      if (strstr(row.name, other)) return false;
    hw::Inst inst = hw::Inst(row.hwInst);
    SCValue value;
    switch (row.kind) {
      case SCInstKind::VectorOp1:
      case SCInstKind::VectorOp2:
      case SCInstKind::VectorOp2CarryIn:
      case SCInstKind::VectorOp2Cndmask:
      case SCInstKind::VectorOp3:
      case SCInstKind::VectorOp3WithTwoOperands:
      case SCInstKind::VectorOp3WritesBool:
      case SCInstKind::VectorMove:
      case SCInstKind::VectorOp3Packed: break;
      case SCInstKind::VectorOpc: inst = SCTargetInfo::GetCompareInst(opcode, CondEqual); break;
      case SCInstKind::ScalarOp1:
      case SCInstKind::ScalarOp2:
        if (EvaluateScalar(opcode, 5, 3, false, &value)) break;
        return false;
      default: return false;
    }
    return c_->targetInfo->IsOpcodeAvailable(opcode) && kHwInsts[inst].Number(c_->family) >= 0;
  }

  void AddSource(sc::SCInst* inst, uint32_t i) {
    using namespace sc;
    if (inst->IsSrcLaneMask(i)) return inst->SetSrc(i, sources_.mask());
    const bool isFloat = inst->row().srcType == SCTypeFloat;
    const uint32_t limit = inst->GetSrcSizeLimit(i), size = limit == 2 || limit == 8 ? limit : 4;
    const Recent* recent =
        recent_.empty() ? nullptr : &recent_[recent_.size() - 1 - Below(std::min<size_t>(recent_.size(), 4))];
    const uint32_t choice = Below(8);
    if (choice < 4 && recent && recent->bytes >= size) {
      Read(inst, i, {recent->value, size * Below(recent->bytes / size), size});
    } else if (choice == 4) {
      inst->SetSrcImmSized(i, Number(isFloat, size), size == 2 && !isFloat ? 4 : size);
    } else if (size == 8) {
      inst->SetSrc(i, Place(op::MERGE, VectorTemp(2), sources_.vector(), sources_.vector()));
    } else {
      const Part part = choice == 5 ? sources_.scalar() : sources_.vector();
      const uint32_t bytes = size == 2 ? 2 : isFloat || Below(4) ? 4 : 1 + Below(2);
      Read(inst, i, {part.operand, part.subloc + bytes * Below(4 / bytes), bytes}, bytes < size ? 1 + Below(2) : 0);
    }
    if (!isFloat) return;
    inst->SetSrcNeg(i, !Below(4));
    inst->SetSrcAbs(i, !Below(5));
  }

  uint64_t Number(bool isFloat, uint32_t size) {
    if (!isFloat) {
      constexpr uint32_t kNumbers[] = {0, 1, 2, 31, 32, 255, 0xFFFF, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF};
      const uint32_t number = Below(2) ? kNumbers[Below(std::size(kNumbers))] : Below(2) ? Below(64) : random_();
      return size == 8 && Below(2) ? uint64_t(number) << 32 | Below(64) : number;
    }
    constexpr uint32_t kFloats[] = {0,          0x3F800000, 0xBF800000, 0x40000000, 0x3F000000,
                                    0x80000000, 0x7F800000, 0x40490FDB, 0x47800000, 0x3E22F983};
    const uint32_t number = kFloats[Below(std::size(kFloats))];
    sc::SCValue value = {number};
    if (size != 4) sc::EvaluateVector({size == 2 ? sc::op::V_CVT_F16_F32 : sc::op::V_CVT_F64_F32, {number}}, &value);
    return value.bits;
  }

  // All of the result in 32 bits, with zeros for NaNs.
  Operand Whole(const sc::SCInst* inst) {
    using namespace sc;
    const Operand result = inst->GetDst();
    if (inst->IsCompare()) return Place(op::V_CNDMASK_B32, VectorTemp(), 0, 1, result);
    const SCOpcodeTable::Row& row = inst->row();
    const bool moves = row.kind == SCInstKind::VectorMove || inst->opcode == op::V_MOV_B32 ||
                       inst->opcode == op::V_MOV_B64 || inst->opcode == op::V_CNDMASK_B32;
    const uint32_t element = row.dstType == SCTypeFloat ? SCOpcodeTable::GetElementSize(inst->opcode)
                             : moves                    ? row.dstSize
                                                        : 0;
    Operand whole = nullptr;
    const auto add = [&](Operand part) { whole = whole ? Place(op::V_XOR_B32, VectorTemp(), whole, part) : part; };
    for (uint32_t byte = 0; byte < row.dstSize; byte += 4) {
      const uint32_t bytes = std::min<uint32_t>(row.dstSize, element == 2 ? 2 : 4);
      for (uint32_t at = byte; at < byte + 4 && at < row.dstSize; at += bytes) {
        SCInst* part = Build(c_, op::V_MOV_B32, VectorTemp(), Part(result, at, bytes));
        if (element) {
          constexpr uint32_t kCompares[] = {0, op::V_CMP_F16, op::V_CMP_F32, 0, op::V_CMP_F64};
          const Part number(result, at / element * element, element);
          part = Build(c_, op::V_CNDMASK_B32, VectorTemp(), 0, Part(result, at, bytes),
                       Place(kCompares[element / 2], MaskTemp(), number, number, CondEqual));
        }
        if (bytes == 2) part->SetSrcExtend(element ? 1 : 0, 1);
        block_->InsertBeforeBranch(part);
        add(part->GetDst());
      }
    }
    if (Operand carry = inst->GetDst(1)) add(Place(op::V_CNDMASK_B32, VectorTemp(), 0, 1, carry));
    return whole;
  }

  struct Recent {
    Operand value;
    uint32_t bytes;
  };

  sc::Compiler* c_;
  std::mt19937& random_;
  Sources sources_;
  std::vector<uint32_t> vectors_, scalars_;  // opcodes
  sc::SCBlock* block_ = nullptr;
  std::vector<Recent> recent_;  // in this block
};

}  // namespace sctest

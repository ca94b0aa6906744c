// The instructions that a peephole rule looks for, on random operands: a program that a test runs with the rule and
// without it.
#pragma once

#include <random>

#include "sc/core/build.h"
#include "sc/core/inst_fields.h"
#include "sc/core/text.h"
#include "sc/judge.h"
#include "sc/peephole/rule.h"

namespace sctest {

class RuleProgram {
 public:
  // `alternative`: the position in the rule's lists of opcodes.
  RuleProgram(const sc::PeepholePattern& rule, uint32_t alternative, uint32_t seed)
      : rule_(rule), alternative_(alternative), seed_(seed) {}

  void operator()(sc::Compiler* compiler) {
    using namespace sc;
    c_ = compiler;
    random_.seed(seed_);
    variables_.assign(rule_.variableCount, nullptr);
    results_.clear();
    words_ = 0;
    std::string error;
    SCCFG* cfg = ReadCFG(c_, "func main b0 b0\n\nb0 in main:\n  v0 = INPUT_REGISTER\n  s0:16 = INPUT_REGISTER\n  S_ENDPGM\n", &error);
    block_ = cfg->GetMainEntryBlock();
    SCInst *lane = block_->GetFirstInst(), *memory = lane->GetNextInst();
    lane->GetDst()->kind = kind::Vgpr, lane->GetDst()->reg = 0;
    memory->GetDst()->kind = kind::Sgpr, memory->GetDst()->reg = 8;
    memory_ = memory->GetDst();
    address_ = Place(Build(c_, op::V_MUL_LO_U32, VectorTemp(), lane, kJudgedBytes / 64))->GetDst();
    for (uint32_t i = 0; i < rule_.sourceCount; ++i) AddSource(rule_.source(i));
    uint32_t reg = 40;
    for (uint32_t t = 0; t < rule_.targetCount; ++t)
      for (uint32_t d = 0; d < rule_.target(t).resultCount; ++d) {
        const PeepholeResult& result = kPeepholeResults[rule_.target(t).results + d];
        if (result.takesOver) Observe(results_[result.index]->GetDst(result.position), &reg);
      }
    cfg->RebuildDominatorsAndLoops();
  }

  // The memory from which operands come: whatever breaks arithmetic, or, for rules that round otherwise, numbers with
  // which each step is exact.
  uint32_t Word(uint32_t at) const {
    uint32_t state = seed_ * 0x9E3779B1 + at;
    const auto random = [&state] {   // a generator with a longer state would take most of the test's time
      uint32_t x = state += 0x9E3779B9;
      x = (x ^ x >> 16) * 0x7FEB352D;
      x = (x ^ x >> 15) * 0x846CA68B;
      return x ^ x >> 16;
    };
    if (rule_.inexact) return Bits(float(random() % 15 + 1));
    static constexpr uint32_t kExtremes[] = {0,          1,          0xFFFFFFFF, 0x7FFFFFFF, 0x80000000, 0x3F800000, 0xBF800000,
                                             0x7F800000, 0xFF800000, 0x7FC00000, 0x00000001, 0x80000001, 31,         32,
                                             0x3C003C00, 0x80008000, 0x0000FFFF, 0xFFFF0000, 5,          0xFFFFFFFB};
    const uint32_t kind = random() % 4;
    if (kind == 0) return kExtremes[random() % std::size(kExtremes)];
    if (kind == 1) return random() % 64;
    if (kind == 2) return Bits(float(int32_t(random() % 4001) - 2000) / 8);
    return random();
  }

 private:
  static uint32_t Bits(float f) {
    uint32_t bits;
    memcpy(&bits, &f, 4);
    return bits;
  }
  uint32_t Below(uint32_t n) { return random_() % n; }

  sc::SCInst* Place(sc::SCInst* inst) {
    block_->InsertBefore(block_->GetLastInst(), inst);
    return inst;
  }

  // A value of so many bytes that no step knows.
  sc::SCOperand* Load(uint32_t kind, uint32_t size) {
    using namespace sc;
    if (kind == kind::MaskTemp || kind == kind::Mask64) {
      SCInst* value = Place(Build(c_, op::V_AND_B32, VectorTemp(), Load(kind::VectorTemp, 4), 1));
      return Place(Build(c_, op::V_CMP_U32, MaskTemp(), 0, value, CondNotEqual))->GetDst();
    }
    const uint32_t dwords = size <= 4 ? 1 : size <= 8 ? 2 : 4, offset = 4 * words_;
    words_ += dwords;
    constexpr uint32_t kVector[] = {0, op::BUFFER_LOAD_DWORD, op::BUFFER_LOAD_DWORDX2, 0, op::BUFFER_LOAD_DWORDX4};
    constexpr uint32_t kScalar[] = {0, op::S_BUFFER_LOAD_DWORD, op::S_BUFFER_LOAD_DWORD, 0, op::S_BUFFER_LOAD_DWORD};
    if (kind == kind::ScalarTemp || kind == kind::Sgpr)
      return Place(Build(c_, kScalar[dwords], ScalarTemp(dwords), memory_, offset, 0))->GetDst();
    return Place(Build(c_, kVector[dwords], VectorTemp(dwords), address_, 0, memory_, Set(&SCInstMemBuf::immOffset, offset)))
        ->GetDst();
  }

  void AddSource(const sc::PeepholeInst& wanted) {
    using namespace sc;
    const uint32_t opcode = kPeepholeOpcodes[wanted.opcodes + (wanted.opcodeCount > 1 ? alternative_ : 0)];
    SCInst* inst = SCInst::Create(c_, opcode);
    for (uint32_t f = 0; f < wanted.fieldCount; ++f) {
      const PeepholeField& field = kPeepholeFields[wanted.fields + f];
      kInstFields[field.row].Set(inst, field.value);
    }
    if (inst->IsCompare() && wanted.free.fields & 1) SetCondition(inst, 1 + Below(inst->row().srcType == SCTypeFloat ? 12 : 6));
    for (uint32_t d = 0; d < wanted.resultCount; ++d) {
      const bool isMask = d ? true : inst->HasMaskDst() || inst->row().dstSize == SCOpcodeTable::kMaskSize;
      const uint32_t k = isMask ? kind::MaskTemp : inst->IsVector() || opcode == op::MERGE ? kind::VectorTemp : kind::ScalarTemp;
      inst->SetDstRegSized(d, k, c_->NewRegister(k), isMask ? 8 : std::max(inst->GetDstSize(d), 4u));
    }
    for (uint32_t i = 0; i < wanted.operandCount; ++i) SetSource(inst, i, wanted, kPeepholeOperands[wanted.operands + i]);
    if (opcode == op::MERGE) {
      uint32_t size = 0;
      for (uint32_t i = 0; i < wanted.operandCount; ++i) size += std::max<uint32_t>(inst->src(i).size, 4);
      inst->SetDstRegSized(0, kind::VectorTemp, inst->GetDst()->reg, size);
    }
    results_.push_back(Place(inst));
  }

  void SetCondition(sc::SCInst* inst, uint32_t condition) {
    if (auto* compare = inst->As<sc::SCInstVectorOpc>()) compare->condition = condition;
    if (auto* compare = inst->As<sc::SCInstScalarOpc>()) compare->condition = condition;
  }

  void SetSource(sc::SCInst* inst, uint32_t i, const sc::PeepholeInst& wanted, const sc::PeepholeOperand& operand) {
    using namespace sc;
    uint32_t size = operand.size;
    if (!size) size = inst->IsSrcLaneMask(i) ? 8 : inst->GetSrcSizeLimit(i) ? inst->GetSrcSizeLimit(i) : 4;
    const bool isMask = inst->IsSrcLaneMask(i);
    switch (operand.what) {
      case PeepholeOperand::Immediate: Immediate(inst, i, kPeepholeImmediates[operand.value], size); break;
      case PeepholeOperand::SourceResult:
        inst->SetSrcFull(i, results_[operand.index]->GetDst(operand.position), operand.subloc,
                         operand.size ? operand.size : size == 2 ? 2 : results_[operand.index]->GetDst(operand.position)->size);
        break;
      default: {
        SCOperand*& value = variables_[operand.index];
        if (!value) {
          if (operand.what == PeepholeOperand::AnyImmediate) {
            value = new (c_->compileArena()) SCOperand();
            value->kind = kind::Imm, value->size = size, value->imm = Constant(size);
          } else {
            value = Load(isMask ? kind::MaskTemp : operand.kinds[0] ? operand.kinds[0] : inst->IsScalar() ? kind::ScalarTemp : kind::VectorTemp, size);
          }
        }
        if (value->IsImm()) Immediate(inst, i, value->imm, size);
        else inst->SetSrcFull(i, value, 0, std::min<uint32_t>(size, value->size));
      }
    }
    if (!inst->IsVectorAlu()) return;
    const bool isFloat = inst->row().srcType == SCTypeFloat;
    const auto choose = [&](bool rules, SCMatchMasks::SourceBit bit) {
      return rules || (isFloat && wanted.free.IgnoresSource(i, bit) && Below(2));
    };
    if (choose(operand.negate, SCMatchMasks::Negate)) inst->SetSrcNeg(i, true);
    if (choose(operand.absolute, SCMatchMasks::Absolute)) inst->SetSrcAbs(i, true);
    if (operand.extend) inst->SetSrcExtend(i, operand.extend);
  }

  void Immediate(sc::SCInst* inst, uint32_t i, uint64_t value, uint32_t size) {
    if (size == 8) inst->SetSrcImm64(i, value);
    else inst->SetSrcImmSized(i, value, size);
  }
  uint64_t Constant(uint32_t size) {
    const uint64_t value = Word(0x10000 + 4 * Below(1000));
    if (size != 8) return size == 2 ? value & 0xFFFF : value;
    return Below(2) ? uint64_t(int64_t(int32_t(value))) : value | uint64_t(Word(0x20000 + 4 * Below(1000))) << 32;
  }

  void Observe(sc::SCOperand* result, uint32_t* reg) {
    using namespace sc;
    if (!result) return;
    if (result->kind == kind::MaskTemp) {
      Place(Build(c_, op::V_CNDMASK_B32, Register{kind::Vgpr, 4, int32_t((*reg)++)}, 0, 1, result));
      return;
    }
    for (uint32_t d = 0; d < (result->size + 3u) / 4; ++d)
      Place(Build(c_, op::V_MOV_B32, Register{kind::Vgpr, 4, int32_t((*reg)++)}, Part(result, 4 * d, 4)));
  }

  const sc::PeepholePattern& rule_;
  uint32_t alternative_, seed_;
  std::mt19937 random_;
  sc::Compiler* c_ = nullptr;
  sc::SCBlock* block_ = nullptr;
  sc::SCOperand *memory_ = nullptr, *address_ = nullptr;
  std::vector<sc::SCOperand*> variables_;
  std::vector<sc::SCInst*> results_;
  uint32_t words_ = 0;
};

}  // namespace sctest

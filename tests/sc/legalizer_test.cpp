// Operands become legal, and the instructions still do what they say.
#include <string.h>

#include <array>
#include <random>
#include <set>

#include "random_cases.h"
#include "sc/compute_shader.h"
#include "sc/core/switch_list.h"
#include "sc/core/verify.h"
#include "sc/executor.h"
#include "sc/families.h"
#include "sc/own_registers.h"
#include "sc/transform/legalizer.h"

using namespace sc;
using sctest::ComputeShader;
using sctest::Executor;

namespace {

// Counts the different scalar registers and constants that a vector instruction reads. A set holds
// them, so a register named twice counts once: V_MUL_F32 s[0], s[0] gives 1, while s[0], s[1]
// gives 2. What is no vector ALU instruction gives 0. Check allows 1 at most.
uint32_t ReadsOverConstantBus(const SCInst* inst) {
  std::set<int64_t> read;
  if (!inst->IsVectorAlu()) return 0;
  for (uint32_t i = 0; i < inst->GetNumSrcOperands() && i < inst->GetSrcCount(); ++i) {
    const SCSource& source = inst->src(i);
    // Bit 62 keeps constants apart from registers, whose keys are made of their kind and the
    // number of the dword. Without it a constant could equal a register's key and one of them
    // would go uncounted. A 64-bit register source has one key, that of its first dword.
    if (source.opnd->IsImm() && inst->TestSrcOperand(i)) read.insert(int64_t(source.opnd->imm) | int64_t(1) << 62);
    else if (!source.opnd->IsImm() && !source.opnd->IsVectorRegister())
      read.insert(source.opnd->kind << 16 | (source.opnd->reg + source.subloc / 4));
  }
  // V_MOV_B64 gives 0 whatever it reads, so the limit in Check can't fail for it.
  return inst->opcode == op::V_MOV_B64 ? 0 : read.size();
}

// Of two NaNs, either may come out, since sources change places.
bool SameResult(uint32_t opcode, uint64_t a, uint64_t b) {
  const SCOpcodeTable::Row& row = SCOpcodeTable::Get(opcode);
  if (a == b || row.dstType != SCTypeFloat) return a == b;
  // A packed result holds floats of 16 bits, so each half needs its own test for NaN. The loop
  // runs up to bit 64, and bits above a narrow result are compared too.
  const uint32_t bits = row.kind == SCInstKind::VectorOp3Packed ? 16 : 8 * row.dstSize;
  for (uint32_t shift = 0; shift < 64; shift += bits) {
    const uint64_t all = ~uint64_t(0) >> (64 - bits), x = a >> shift & all, y = b >> shift & all;
    const uint64_t infinity = bits == 16 ? 0x7C00 : bits == 32 ? 0x7F800000 : uint64_t(0x7FF) << 52;
    // Half of the mask leaves out the sign, and what is then above infinity is a NaN. Pieces that
    // differ pass only if both are NaNs: of halves, 0x7E00 and 0xFE01 pass, but 0x7C00 and 0x7E00
    // don't, nor do 0 and 0x8000.
    if (x != y && ((x & all >> 1) <= infinity || (y & all >> 1) <= infinity)) return false;
  }
  return true;
}

// Random instructions with operands of every kind, and what sc/eval says of each lane.
class RandomVectorCode {
 public:
  // Starts with a program that only ends, and with input values that stay the same from here on:
  // Expect reckons with them, and Check loads them into the executor. The member run_ gets no
  // code, since only its modes are asked for.
  RandomVectorCode(uint32_t family, uint32_t seed) : shader_(family), random_(seed), run_(family, {}) {
    shader_.Read("S_ENDPGM");
    shader_.compiler.switches.SetSwitch(Switch::KeepF32Denorms);       // as the executor does
    block_ = shader_.compiler.cfg->GetMainEntryBlock();
    end_ = block_->GetFirstInst();
    for (uint32_t r = 0; r < kInputs; ++r) {
      for (uint32_t& lane : vector_[r]) lane = Bits();
      scalar_[r] = Bits();
    }
    const int32_t number = 0;
    // The size serves only as an index, 4 / 8 = 0 and 8 / 8 = 1. Both instructions define the same
    // registers, 0 to 7 of each kind, so what is read through either operand is the same input.
    for (uint32_t size : {4, 8}) {  // v[0:1] and the others
      SCInst* input = SCInst::Create(&shader_.compiler, op::INPUT_REGISTER);
      vectors_[size / 8] = input->SetDstRegSized(0, kind::Vgpr, number, 4 * kInputs);
      scalars_[size / 8] = input->SetDstRegSized(1, kind::Sgpr, number, 4 * kInputs);
      block_->InsertBefore(end_, input);
    }
  }

  // Builds one random instruction, notes in a Case all that Expect needs, and puts it before the
  // program's end. If the evaluator has no answer for some lane, it returns false, and the
  // instruction is neither inserted nor counted.
  bool Add(uint32_t opcode) {
    const SCOpcodeTable::Row& row = SCOpcodeTable::Get(opcode);
    Case c = {SCInst::Create(&shader_.compiler, opcode)};
    SCInstVectorAlu* inst = c.inst->AsVectorAlu();
    const bool isFloat = row.srcType == SCTypeFloat || IsMove(opcode), compares = inst->IsCompare();
    // Conditions start at 1, because ExpectWhole takes 0 to mean that nothing is compared. Floats
    // have twice as many, since a NaN makes a comparison and its opposite differ.
    if (compares) inst->As<SCInstVectorOpc>()->condition = 1 + random_() % (row.srcType == SCTypeFloat ? 12 : 6);
    c.condition = inst->GetCondition();
    c.result = inst->SetDstReg(0, compares ? kind::MaskTemp : kind::VectorTemp,
                               shader_.compiler.NewRegister(compares ? kind::MaskTemp : kind::VectorTemp));
    for (uint32_t i = 0; i < inst->GetNumSrcOperands(); ++i) {
      if (inst->IsSrcLaneMask(i)) {
        // Two masks of three come from s[0:1], read through the second scalar operand. The others
        // are constants: no lane, all lanes, lanes 0 and 2 (the 5), or random ones.
        if (random_() % 3) {
          inst->SetSrc(i, scalars_[1]);
          inst->SetSrcSize(i, 8);
        } else {
          const uint64_t masks[] = {0, ~uint64_t(0), 5, Bits() | uint64_t(Bits()) << 32};
          inst->SetSrcImm64(i, masks[random_() % 4]);
        }
        c.mask = i;
        continue;
      }
      // The second source of a CLASS comparison is a set of bits, not a number, so it gets no sign
      // modifiers even though the row's type is float.
      const bool isClass = i == 1 && strstr(row.name, "CLASS");
      AddSource(inst, i, isFloat && !isClass);
    }
    const bool plain = IsMove(opcode) || inst->Is<SCInstVectorOp2MadXk>() || inst->Is<SCInstVectorOp3Packed>();
    if (isFloat && !compares && !plain && random_() % 4 == 0) inst->outputModifier = int(random_() % 4) - 1;
    if (MayClamp(inst) && random_() % 3 == 0) inst->clamp = 1;
    // Some results are narrowed, or fill a part of what a register holds.
    const bool wholeNumber = row.dstType != SCTypeFloat && row.dstSize == 4 && !compares && !plain;
    if (wholeNumber && inst->GetNumDsts() == 1 && random_() % 4 == 0) {
      constexpr int8_t kBits[] = {8, 16, -8, -16};
      if (random_() % 2) {
        // A negative number of bits extends the sign, a positive one fills with zeros; Expect
        // reads it the same way.
        c.extendResult = inst->resultExtend = kBits[random_() % 4];
      } else {
        c.width = inst->dstWidth = 1 + random_() % 2;
        // The first byte is a multiple of the width: 0 or 2 for two bytes, 0 to 3 for one. The
        // tied source supplies the bytes that aren't written, and Expect takes them from the same
        // input.
        c.first = inst->dstByte = random_() % (4 / c.width) * c.width;
        c.kept = random_() % kInputs;
        inst->SetSrcFull(inst->GetTiedSrcIndex(), vectors_[0], 4 * c.kept, 4);
      }
    }
    // From here on the case has its own copy of sources and modifiers. The legaliser may swap,
    // replace or split what the instruction has, and the expected value must still follow from
    // what was asked for.
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) c.sources[i] = inst->src(i);
    c.text = PrintInst(inst);
    c.neg = inst->srcNeg, c.abs = inst->srcAbs, c.clamp = inst->clamp, c.scale = inst->outputModifier;
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
      c.extend[i] = inst->SrcNeedsExtension(i);
      if (c.sources[i].opnd && c.sources[i].opnd->IsImm()) c.constants[i] = c.sources[i].opnd->imm;
      c.limit[i] = inst->GetSrcSizeLimit(i);
    }
    // The count has only the operands of the operation itself. It keeps ExpectWhole from taking a
    // tied source, which is among the copied sources, for an operand.
    c.opcode = opcode, c.count = inst->GetNumSrcOperands();
    SCValue value;
    // All 64 lanes are tried before the instruction goes in, so Check can insist that Expect
    // succeeds.
    for (uint32_t lane = 0; lane < 64; ++lane)
      if (!Expect(c, lane, &value)) return false;
    block_->InsertBefore(end_, inst);
    cases_.push_back(c);
    return true;
  }

  // What the chip can hold as it is needs no legaliser. The others go.
  void KeepEncodable() {
    auto goes = [](const Case& c) { return WhyNotEncodable(c.inst); };
    // Instructions leave the block before their cases are erased, since the cases hold the
    // pointers to them. An instruction without a case would still be assembled, though it can't be
    // encoded.
    for (const Case& c : cases_)
      if (goes(c)) c.inst->Remove();
    cases_.erase(std::remove_if(cases_.begin(), cases_.end(), goes), cases_.end());
  }

  // Takes the program through legaliser, register assignment, assembler and executor, then
  // compares each case in each lane. It changes the program, so it is called once, after the last
  // Add. Without legalises, KeepEncodable must have run before.
  void Check(bool legalises) {
    const uint32_t family = shader_.compiler.family;
    // Printed now, because after the legaliser the program is a different one and a failure should
    // show both.
    std::string before = PrintCFG(shader_.compiler.cfg);
    EXPECT_FALSE(legalises && SCLegalizer(&shader_.compiler).Run()) << family << before;
    // A null pointer means that the instruction can be encoded; anything else is the reason why
    // not, which the failure then prints.
    for (const SCInst* inst : block_->insts) EXPECT_STREQ(nullptr, WhyNotEncodable(inst)) << family << PrintInst(inst);
    sctest::GiveOwnRegisters(&shader_.compiler);
    // Registers are told apart by their numbers, so this count waits until GiveOwnRegisters has
    // assigned them.
    for (SCInst* inst : block_->insts) EXPECT_GE(1u, ReadsOverConstantBus(inst)) << family << PrintInst(inst);
    ASSERT_TRUE(shader_.Assemble()) << family << " " << shader_.compiler.errorCode << before
                                    << PrintCFG(shader_.compiler.cfg);
    Executor run(family, shader_.client.code);
    // The inputs go where the INPUT_REGISTER instructions say they are, from register 0 on.
    for (uint32_t r = 0; r < kInputs; ++r) {
      std::copy(vector_[r], vector_[r] + 64, run.waves[0].vector[r]);
      run.waves[0].scalar[r] = scalar_[r];
    }
    ASSERT_EQ("", run.Run()) << family << before;
    for (const Case& c : cases_)
      for (uint32_t lane = 0; lane < 64; ++lane) {
        SCValue expected;
        ASSERT_TRUE(Expect(c, lane, &expected));
        uint64_t got;
        // A comparison gives one bit for each lane in a pair of scalar registers: lane 40 is bit 8
        // of the second one.
        if (c.result->kind == kind::Sgpr) {
          got = run.waves[0].scalar[c.result->reg + lane / 32] >> lane % 32 & 1;
        } else {
          got = run.waves[0].vector[c.result->reg][lane];
          if (c.result->size == 8) got |= uint64_t(run.waves[0].vector[c.result->reg + 1][lane]) << 32;
        }
        // Of a 16-bit result only the lower half is compared, so the test demands nothing of the
        // upper half. Masks are left whole, as they were cut down to one bit above.
        if (SCOpcodeTable::Get(c.opcode).dstSize == 2 && c.result->kind != kind::Sgpr)
          got &= 0xFFFF, expected.bits &= 0xFFFF;
        ASSERT_TRUE(SameResult(c.opcode, expected.bits, got))
            << std::hex << expected.bits << " " << got << " on " << family << ", lane " << lane << "\n"
            << c.text << "\n"
            << PrintCFG(shader_.compiler.cfg);
      }
  }

  size_t count() const { return cases_.size(); }

 private:
  static constexpr uint32_t kInputs = 8;
  // What was asked of one instruction, kept apart from the instruction itself. The pointer to it
  // is used only before the legaliser runs. In neg and abs, bit i belongs to source i, and an
  // extend of 2 means that the sign is extended.
  struct Case {
    SCInst* inst;
    uint32_t opcode = 0, condition = 0, count = 0;
    SCOperand* result = nullptr;  // keeps the value, whatever becomes of the instruction
    SCSource sources[8] = {};
    uint64_t constants[8] = {};
    uint32_t extend[8] = {}, limit[8] = {};
    uint8_t neg = 0, abs = 0, clamp = 0;
    int8_t scale = 0;
    int mask = -1;                // the source that is a mask of lanes
    int8_t extendResult = 0;
    uint32_t width = 4, first = 0, kept = 0;  // the bytes that are written, and the input that has the others
    std::string text = {};
  };

  // They may change a float's sign.
  static bool IsMove(uint32_t opcode) {
    return opcode == op::V_MOV_B16 || opcode == op::V_MOV_B32 || opcode == op::V_MOV_B64;
  }
  // On old chips, of the integers' sums and products alone. A mask beside the result takes the place of a clamp.
  static bool MayClamp(const SCInst* inst) {
    if (inst->Is<SCInstVectorOp3WritesBool>() || inst->Is<SCInstVectorOp2MadXk>()) return false;
    switch (inst->opcode) {
      case op::V_ADD_U32:
      case op::V_ADD_CO_U32:
      case op::V_SUB_U32:
      case op::V_SUB_CO_U32:
      case op::V_SUBREV_U32:
      case op::V_SUBREV_CO_U32:
      case op::V_ADD_I32:
      case op::V_SUB_I32:
      case op::V_MUL_I32_I24:
      case op::V_MUL_U32_U24:
      case op::V_MAD_I32_I24:
      case op::V_MAD_U32_U24: return true;
      default: return inst->CanClampResult() && inst->CanClampOnChip();
    }
  }

  uint32_t Bits() {  // numbers near the edges of their types, halves of floats among them
    constexpr uint32_t kEdges[] = {0,          1,          0x7FFFFFFF, 0x80000000, 0xFFFFFFFF,
                                   0x3F800000, 0x40490FDB, 0xFFFF8000, 0x3C00};
    // Half of the numbers are an edge plus 0, 1 or 2, which also steps across it: 0x7FFFFFFF
    // becomes 0x80000000, and 0xFFFFFFFF wraps round to 0 or 1.
    return random_() % 2 ? random_() : kEdges[random_() % 9] + random_() % 3;
  }

  void AddSource(SCInstVectorAlu* inst, uint32_t i, bool isFloat) {
    const uint32_t size = std::max(inst->GetSrcSizeLimit(i), 1u), whole = size == 8 ? 8 : 4;
    // Pairs start at registers 0, 2 or 4, so both halves stay within the inputs. Single registers
    // may be any of the eight.
    const uint32_t first = size == 8 ? 2 * (random_() % 3) : random_() % kInputs;
    // These instructions have one source that can only be a constant: the third of V_MADAK, the
    // second of V_MADMK. It gets no modifiers either.
    const bool constantOnly = inst->Is<SCInstVectorOp2MadXk>() &&
                              i == (inst->opcode == op::V_MADAK_F32 || inst->opcode == op::V_MADAK_F16 ? 2 : 1);
    switch (constantOnly ? 0 : random_() % 5) {
      case 0: {
        // Numbers below 64 fit into the instruction as they are, while most others need a literal,
        // so both ways of encoding come up. The upper half is filled only for 64-bit sources.
        const uint64_t value = random_() % 2 ? random_() % 64 : Bits() | uint64_t(size == 8 ? Bits() : 0) << 32;
        if (size == 8) inst->SetSrcImm64(i, value);
        else if (size == 2 && isFloat && !constantOnly) inst->SetSrcImm16(i, value);
        else inst->SetSrcImm(i, value);
        break;
      }
      case 1: inst->SetSrcFull(i, scalars_[0], 4 * first, size == 2 ? 2 : whole); break;
      case 2: {  // a byte or a half
        // Parts are for 16-bit floats, and for integers that aren't 16 bits wide. Other sources
        // take a whole register here, or its lower half if they are 16 bits wide.
        if (size == 8 || isFloat != (size == 2)) {
          inst->SetSrcFull(i, vectors_[0], 4 * first, size == 2 ? 2 : whole);
          break;
        }
        const uint32_t bytes = isFloat || random_() % 2 ? 2 : 1;
        // The offset is in bytes and lies on a multiple of the part's size: two bytes of register
        // 3 start at 12 or 14. For integers the last argument chooses between zero and sign
        // extension.
        inst->SetSrcFull(i, random_() % 3 ? vectors_[0] : scalars_[0], 4 * first + random_() % (4 / bytes) * bytes,
                         bytes, isFloat ? 1 : 1 + random_() % 2);
        break;
      }
      default: inst->SetSrcFull(i, vectors_[0], 4 * first, size == 2 ? 2 : whole); break;
    }
    if (!isFloat || constantOnly || random_() % 2) return;
    inst->SetSrcNeg(i, random_() % 2);
    inst->SetSrcAbs(i, random_() % 2);
  }

  // Gives the bits that a source has in a lane before neg and abs, which are left to the
  // evaluator. It knows two register operands, the first vector one and the scalar ones, so
  // AddSource must not take sources from elsewhere.
  uint64_t SourceValue(const Case& c, uint32_t i, uint32_t lane) const {
    const SCSource& source = c.sources[i];
    if (source.opnd->IsImm()) return c.constants[i];
    auto dword = [&](uint32_t r) { return source.opnd == vectors_[0] ? vector_[r][lane] : scalar_[r]; };
    const uint32_t r = source.subloc / 4;
    if (source.size == 8) return dword(r) | uint64_t(dword(r + 1)) << 32;
    // With subloc 14 and size 2 this is the upper half of register 3. If that holds 0x80001234,
    // the value is 0xFFFF8000 with the sign extended and 0x8000 without.
    return source.size == 4 ? dword(r) : ExtractPart(dword(r), source.subloc % 4, source.size, c.extend[i] == 2);
  }

  // Evaluates a packed instruction as two separate 16-bit operations and joins their halves.
  // Sources 2k and 2k + 1 are the lower and the upper half of operand k.
  bool ExpectPacked(const Case& c, uint32_t lane, SCValue* value) const {
    value->bits = 0;
    for (uint32_t half : {0, 1}) {
      SCOperation operation = {shader_.compiler.targetInfo->Get16BitOpcode(c.opcode)};
      for (uint32_t k = 0; k < 3 && c.sources[2 * k].opnd; ++k) {
        operation.src[k] = SourceValue(c, 2 * k + half, lane) & 0xFFFF;
        // The packed modifiers have a bit for each half of each operand, the single operation one
        // for each operand. A neg of 8, which is bit 3, negates operand 1 in the upper half alone.
        operation.neg |= (c.neg >> (2 * k + half) & 1) << k;
        operation.abs |= (c.abs >> (2 * k + half) & 1) << k;
      }
      operation.clamp = c.clamp;
      operation.modes = run_.ModesOf(run_.waves[0]);
      SCValue result;
      // An opcode past the table means that there is no 16-bit counterpart; Add then drops the
      // case.
      if (operation.opcode >= kOpcodeCount || !EvaluateVector(operation, &result)) return false;
      value->bits |= (result.bits & 0xFFFF) << 16 * half;
    }
    return true;
  }

  bool Expect(const Case& c, uint32_t lane, SCValue* value) const {
    if (!ExpectWhole(c, lane, value)) return false;
    // The result is narrowed after clamping and scaling, which are part of the operation. With -8,
    // a result of 0x180 becomes 0xFFFFFF80.
    if (c.extendResult) value->bits = ExtractPart(value->bits, 0, abs(c.extendResult) / 8, c.extendResult < 0);
    if (c.width == 4) return true;
    // For one byte at position 1 the mask is 0xFF00: a result of 0x12345678 over a kept 0xAABBCCDD
    // gives 0xAABB78DD.
    const uint32_t written = (c.width == 1 ? 0xFF : 0xFFFF) << 8 * c.first;
    value->bits = (value->bits << 8 * c.first & written) | (vector_[c.kept][lane] & ~written);
    return true;
  }

  bool ExpectWhole(const Case& c, uint32_t lane, SCValue* value) const {
    if (SCOpcodeTable::Get(c.opcode).kind == SCInstKind::VectorOp3Packed) return ExpectPacked(c, lane, value);
    // A move without clamp passes on the bits as they are, NaNs and denormals too, so it doesn't
    // go through the evaluator's arithmetic. The absolute value comes before the negation, as both
    // together mean -|x|.
    if (IsMove(c.opcode) && !c.clamp) {
      const uint64_t sign = uint64_t(1) << (8 * SCOpcodeTable::Get(c.opcode).dstSize - 1);
      value->bits = SourceValue(c, 0, lane) & (sign | (sign - 1));
      if (c.abs) value->bits &= ~sign;
      if (c.neg) value->bits ^= sign;
      return true;
    }
    SCOperation operation = {c.opcode};
    for (uint32_t i = 0; i < 3 && c.sources[i].opnd && i < c.count; ++i) {
      // The mask isn't a number to reckon with; its bit for this lane goes into operation.lane
      // below.
      if (int(i) == c.mask) continue;
      operation.src[i] = SourceValue(c, i, lane);
      // A source of 16 bits may have been extended to 32 by SourceValue, and the evaluator gets
      // only the lower half.
      if (c.limit[i] <= 2 && c.limit[i]) operation.src[i] &= 0xFFFF;
    }
    const bool isConstant = c.mask >= 0 && c.sources[c.mask].opnd->IsImm();
    operation.lane = (isConstant ? c.constants[c.mask] : scalar_[0] | uint64_t(scalar_[1]) << 32) >> lane & 1;
    operation.neg = c.neg, operation.abs = c.abs, operation.clamp = c.clamp, operation.outputModifier = c.scale;
    operation.modes = run_.ModesOf(run_.waves[0]);
    if (IsMove(c.opcode)) {  // held between 0 and 1, as any float
      // The larger of a number and itself is that number, so a maximum with clamp does what a
      // clamped move must. Multiplying by 3 copies the modifier bit of source 0 to source 1, or
      // the two would differ.
      operation.opcode = c.opcode == op::V_MOV_B16 ? op::V_MAX_F16 : c.opcode == op::V_MOV_B32 ? op::V_MAX_F32 : op::V_MAX_F64;
      operation.src[1] = operation.src[0];
      operation.neg *= 3, operation.abs *= 3;
    }
    if (!c.condition) return EvaluateVector(operation, value);
    // CompareValues tells how the two values relate, and the chip's comparison has in its form the
    // relations for which it is true. A negative outcome has no meaning as bits: the value is then
    // worthless, and the return value says so.
    const int32_t outcome = CompareValues(operation);
    const hw::Inst compare = SCTargetInfo::GetCompareInst(c.opcode, c.condition);
    value->bits = compare != hw::none && (kHwInsts[compare].form & outcome);
    return outcome >= 0 && compare != hw::none;
  }

  ComputeShader shader_;
  std::mt19937 random_;
  Executor run_;  // for its modes
  SCBlock* block_;
  SCInst* end_;
  uint32_t vector_[kInputs][64], scalar_[kInputs];
  SCOperand *vectors_[2], *scalars_[2];  // all inputs; the second scalar one is read as a mask
  std::vector<Case> cases_;
};

// Picks opcodes that the family's chips have and whose result follows from the sources that Add
// sets up. A negative number means that a chip lacks the instruction.
bool IsTested(uint32_t family, uint32_t opcode) {
  const SCOpcodeTable::Row& row = SCOpcodeTable::Get(opcode);
  switch (row.kind) {
    case SCInstKind::VectorOp1:
    case SCInstKind::VectorOp2:
    case SCInstKind::VectorOp2CarryIn:
    case SCInstKind::VectorOp2Cndmask:
    case SCInstKind::VectorOp2MadXk:
    case SCInstKind::VectorOp3:
    case SCInstKind::VectorOp3WithTwoOperands:
    case SCInstKind::VectorOp3WritesBool:
    case SCInstKind::VectorOp3Mix:
    case SCInstKind::VectorMove:
    case SCInstKind::VectorOp3Packed: break;
    case SCInstKind::VectorOpc:
      // CMPX also writes EXEC, which would switch off lanes for the instructions after it. The
      // comparison for equality stands for all conditions of the opcode.
      return !strstr(row.name, "CMPX") && kHwInsts[SCTargetInfo::GetCompareInst(opcode, CondEqual)].Number(family) >= 0;
    default: return false;
  }
  // These depend on more than their sources in one lane, or don't leave one new vector result:
  // MOVREL goes by M0, MAC adds to what its destination holds, V_READFIRSTLANE_B32 reads another
  // lane, and V_SWAP_B32 writes two registers.
  switch (opcode) {
    case op::V_MOVRELD_B32:
    case op::V_MOVRELS_B32:
    case op::V_MOVRELSD_B32:
    case op::V_READFIRSTLANE_B32:
    case op::V_SWAP_B32:
    case op::V_MAC_F32:
    case op::V_MAC_F16:
    case op::V_MAC_LEGACY_F32:
    case op::V_NOP: return false;
  }
  return kHwInsts[row.hwInst].Number(family) >= 0;
}

TEST(Legalizer, RandomVectorInstructionsGiveWhatTheEvaluatorGives) {
  for (uint32_t seed : RandomCases(14)) {
    // Seven seeds in a row cover the families, and the next seven cover them again without the
    // legaliser: seed 9 is family 3 with encodable instructions only.
    const uint32_t family = 1 + seed % 7;
    const bool legalises = seed / 7 % 2 == 0;
    uint32_t opcode = 0, tested = 0;
    while (opcode < kOpcodeCount) {
      // A program takes up where the last one stopped. Its random numbers depend on the seed and
      // its first opcode alone, not on the programs before it.
      RandomVectorCode code(family, 1000 * seed + opcode);
      // The limit is looked at between opcodes, and each adds up to three cases, so a program may
      // have 26.
      for (; opcode < kOpcodeCount && code.count() < 24; ++opcode)
        if (IsTested(family, opcode))
          for (uint32_t n = 0; n < 3; ++n) tested += code.Add(opcode);
      if (!legalises) code.KeepEncodable();
      code.Check(legalises);
      // A failed ASSERT leaves only Check, so without this line the loop would go on with the next
      // program.
      if (HasFatalFailure()) return;
    }
    // Opcodes that IsTested or Add turn down vanish silently. This bound notices if too many of
    // them do.
    EXPECT_LT(300u, tested) << seed;
  }
}

// Scalar instructions with constants and registers of any kind, against the evaluator.
TEST(Legalizer, RandomScalarInstructionsGiveWhatTheEvaluatorGives) {
  constexpr uint32_t kInputs = 8;
  for (uint32_t seed : RandomCases(14)) {
    const uint32_t family = 1 + seed % 7;
    const bool legalises = seed / 7 % 2 == 0;   // else only with what the chip can hold as it is
    std::mt19937 random(seed);
    uint32_t opcode = 0, tested = 0;
    while (opcode < kOpcodeCount) {
      ComputeShader shader(family);
      shader.Read("s[0]:32, exec, vcc = INPUT_REGISTER\nS_ENDPGM");
      SCBlock* block = shader.compiler.cfg->GetMainEntryBlock();
      SCInst *inputs = block->GetFirstInst(), *end = block->GetLastInst();
      uint32_t registers[kInputs + 4];
      // The first eight are s[0] to s[7], then come two for EXEC and two for VCC. A third of the
      // values are below 70, so shift counts and bit positions around 32 and 64 turn up often.
      for (uint32_t& r : registers) r = random() % 3 ? random() : random() % 70;
      registers[kInputs] |= 1;  // EXEC runs
      struct Case {
        SCOperand* result;
        uint64_t expected;
        std::string text;
      };
      std::vector<Case> cases;
      for (; opcode < kOpcodeCount && cases.size() < 16; ++opcode) {
        const SCOpcodeTable::Row& row = SCOpcodeTable::Get(opcode);
        const bool isScalar = row.kind == SCInstKind::ScalarOp1 || row.kind == SCInstKind::ScalarOp2;
        // Instructions named after EXEC change it, and later cases read EXEC as a source. Those
        // with the program counter, left out next, depend on where the code lies; MOVREL needs M0,
        // and CMOV may keep what its destination had.
        if (!isScalar || kHwInsts[row.hwInst].Number(family) < 0 || strstr(row.name, "EXEC")) continue;
        if (opcode == op::S_GETPC_B64 || opcode == op::S_SETPC_B64 || opcode == op::S_SWAPPC_B64) continue;
        if (strstr(row.name, "MOVREL") || strstr(row.name, "CMOV")) continue;
        SCInst* inst = SCInst::Create(&shader.compiler, opcode);
        inst->SetDstReg(0, kind::ScalarTemp, shader.compiler.NewRegister(kind::ScalarTemp));
        uint64_t values[2] = {};
        for (uint32_t i = 0; i < (row.kind == SCInstKind::ScalarOp1 ? 1 : 2); ++i) {
          const uint32_t size = row.srcSize[i] == 8 || row.srcSize[i] == SCOpcodeTable::kMaskSize ? 8 : 4;
          // An even register of 0 to 6, as 64-bit scalar sources need an aligned pair.
          const uint32_t first = random() % (kInputs / 2) * 2;
          auto read = [&](uint32_t r) { return registers[r] | uint64_t(size == 8 ? registers[r + 1] : 0) << 32; };
          switch (random() % 4) {
            case 0:
              values[i] = random() % 2 ? random() % 64 : size == 8 ? random() * uint64_t(0x123456789) : random();
              inst->SetSrcImmSized(i, values[i], size);
              break;
            case 1:
              // The condition is true in any case; the statement only gives the variable a scope.
              // Outputs 1 and 2 of the inputs are EXEC and VCC, whose values stand at 8 and 10 in
              // registers.
              if (const uint32_t special = random() % 2; true) {
                inst->SetSrcFull(i, inputs->GetDst(1 + special), 0, size);
                values[i] = read(kInputs + 2 * special);
              }
              break;
            default: inst->SetSrcFull(i, inputs->GetDst(), 4 * first, size), values[i] = read(first);
          }
        }
        SCValue value;
        // Carries and CSELECT read SCC, which earlier instructions of the same program may have
        // set, so their results can't be foretold one by one. What is skipped here was never
        // inserted and needs no removal.
        if (!EvaluateScalar(opcode, values[0], values[1], false, &value) || strstr(row.name, "ADDC") ||
            strstr(row.name, "SUBB") || strstr(row.name, "CSELECT") || (!legalises && WhyNotEncodable(inst)))
          continue;
        cases.push_back({inst->GetDst(), value.bits, PrintInst(inst)});
        block->InsertBefore(end, inst);
      }
      tested += cases.size();
      ASSERT_FALSE(legalises && SCLegalizer(&shader.compiler).Run());
      for (const SCInst* inst : block->insts) EXPECT_STREQ(nullptr, WhyNotEncodable(inst)) << family << PrintInst(inst);
      sctest::GiveOwnRegisters(&shader.compiler);
      ASSERT_TRUE(shader.Assemble()) << family << PrintCFG(shader.compiler.cfg);
      Executor run(family, shader.client.code);
      std::copy(registers, registers + kInputs, run.waves[0].scalar);
      // EXEC is scalar registers 126 and 127, VCC 106 and 107.
      std::copy(registers + kInputs, registers + kInputs + 2, run.waves[0].scalar + 126);
      std::copy(registers + kInputs + 2, registers + kInputs + 4, run.waves[0].scalar + 106);
      ASSERT_EQ("", run.Run()) << PrintCFG(shader.compiler.cfg);
      for (const Case& c : cases) {
        uint64_t got = run.waves[0].scalar[c.result->reg];
        if (c.result->size == 8) got |= uint64_t(run.waves[0].scalar[c.result->reg + 1]) << 32;
        ASSERT_EQ(c.expected, got) << family << " " << c.text << "\n" << PrintCFG(shader.compiler.cfg);
      }
    }
    EXPECT_LT(40u, tested) << family;
  }
}

// What an instruction becomes: the opcodes' beginnings, with constants; or the code's first word.
TEST(Legalizer, CostsNoMoreThanItMust) {
  // An expectation that starts with a digit is the first code word in hexadecimal, so a word that
  // starts with a letter can't be given here. Among the cases, v[0] - 1000 turns into
  // V_SUBREV_CO_U32, because a literal fits only into the first source.
  const struct {
    uint32_t firstFamily, lastFamily;
    const char *code, *expected;
  } cases[] = {
      {1, 3, "v[2] = V_ADD_U32 v[0], v[1]", "4a040300"},
      {4, 6, "v[2] = V_ADD_U32 v[0], v[1]", "32040300"},
      {7, 7, "v[2] = V_ADD_U32 v[0], v[1]", "68040300"},
      {7, 7, "v[2] = V_ADD_I32 v[0], v[1]", "68040300"},
      {1, 7, "v[2] = V_SUB_CO_U32 v[0], 1000", "V_SUBREV_CO_U32"},
      {1, 7, "v[2] = V_ADD_F32 v[0], -v[1]", "V_SUB_F32"},
      {1, 7, "v[2] = V_ADD_U32 s[0], 1000", "V_MOV_B32 V_ADD"},
      {1, 7, "v[2] = V_ADD_U32 1000, s[0]", "V_MOV_B32 V_ADD"},
      {1, 7, "v[2] = V_ADD_U32 v[0], 1000", "V_ADD"},
      {1, 7, "v[2] = V_MUL_F32 s[0], s[0]", "V_MUL_F32"},
      {1, 7, "v[2] = V_MOV_B32 s[0] {clamp=1}", "V_MAX_F32"},
      {1, 7, "v[2] = V_FMA_F32 v[0], v[1], 1000", "S_MOV_B32 V_FMA_F32"},
      {1, 7, "v[2] = V_CNDMASK_B32 v[0], v[1], 0x5555555555555555:8", "S_MOV_B32 S_MOV_B32 MERGE V_CNDMASK_B32"},
      {1, 7, "v[2] = V_CNDMASK_B32 v[0], v[1], 0xFFFFFFFF87654321:8", "S_MOV_B32 S_MOV_B32 MERGE V_CNDMASK_B32"},
      {1, 7, "v[2] = V_CNDMASK_B32 v[0], v[1], 0xFFFF0000:8", "S_MOV_B64 V_CNDMASK_B32"},
      {4, 7, "v[2] = V_PERM_B32 v[0], zext(v[1][0:2]), 0x03020100", "S_MOV_B32:c0c0100 V_PERM_B32"},
      {4, 7, "v[2] = V_PERM_B32 v[0], v[1], 0x07060504", "V_MOV_B32"},
      {7, 7, "v0 = V_ADD_F16 v[0], v[1]\nv[2] = V_PERM_B32 v0, v0, 0x05040100", "V_ADD_F16 V_PACK_B32_F16"},
      {7, 7, "v0 = V_ADD_F32 v[0], v[1]\nv[2] = V_PERM_B32 v0, v0, 0x05040100", "V_ADD_F32 S_MOV_B32 V_PERM_B32"},
      {1, 7, "v[2] = V_MAD_LEGACY_F32 s[0], v[0], 1000", "V_MUL_LEGACY_F32 V_ADD_F32"},
      {7, 7, "v[2] = V_PK_ADD_U16 v[0][0:2], v[1][2:2], 1:2, 1:2", "V_ALIGNBIT_B32 V_PK_ADD_U16"},
      {7, 7, "v[2] = V_PK_ADD_U16 0:2, v[0][2:2], v[1][0:2], v[1][2:2]", "V_LSHRREV_B32 V_PK_ADD_U16"},
      {7, 7, "v[2] = V_PK_ADD_U16 s[0][0:2], s[1][0:2], 0x3C00:2, 0x3C00:2", "S_PACK_LL_B32_B16 S_MOV_B32 V_MOV_B32 V_PK_ADD_U16"},
      {7, 7, "v[2] = V_PK_MUL_F16 v[0][0:2], v[1][0:2], v[1][0:2], v[0][0:2]", "V_PACK_B32_F16 V_PK_MUL_F16"},
  };
  for (const auto& c : cases)
    for (uint32_t family = c.firstFamily; family <= c.lastFamily; ++family) {
      ComputeShader shader(family);
      shader.Read(std::string(c.code) + "\nS_ENDPGM");
      EXPECT_FALSE(SCLegalizer(&shader.compiler).Run());
      std::string made;
      for (const SCInst* inst : shader.compiler.cfg->GetMainEntryBlock()->insts) {
        if (inst->opcode == op::S_ENDPGM) continue;
        made += (made.empty() ? "" : " ") + std::string(inst->row().name);
        char constant[20];
        // Constants are added only where the expectation has a colon. In the V_PERM_B32 case,
        // bytes 2 and 3 of the second source are zeros, which the selector writes as 0x0c, so
        // 0x03020100 becomes 0x0c0c0100, printed without its first zero.
        snprintf(constant, sizeof constant, ":%x", inst->GetSrc(0)->IsImm() ? inst->GetSrc(0)->immLow : 0);
        if (strchr(c.expected, ':') && inst->GetSrc(0)->IsImm()) made += constant;
      }
      sctest::GiveOwnRegisters(&shader.compiler);
      ASSERT_TRUE(shader.Assemble()) << c.code;
      char first[20];
      snprintf(first, sizeof first, "%08x", shader.client.code[0]);
      const std::string expected = c.expected;
      // The opcodes must begin as expected, and equal numbers of spaces mean equally many
      // instructions. So only the last name may be cut short: "V_MOV_B32 V_ADD" accepts
      // V_ADD_CO_U32 as its end, but no third instruction.
      if (isdigit(expected[0])) EXPECT_EQ(expected, first) << family;
      else
        EXPECT_TRUE(!made.find(expected) &&
                    std::count(made.begin(), made.end(), ' ') == std::count(expected.begin(), expected.end(), ' '))
            << family << " " << c.code << " → " << made;
    }
}

// Early chips have no room for a large constant in an access to local memory: far apart, two accesses compute their address
// each for itself, and no register keeps it.
TEST(Legalizer, FarAddressesAreComputedAgain) {
  for (const auto& [family, between, sums] : {std::array{1, 300, 2}, {1, 100, 1}, {4, 300, 1}}) {
    std::string text = "v0 = INPUT_REGISTER\nv1 = V_ADD_CO_U32 v0, 4096\nv2 = DS_READ_B32 v1\n";
    // Each line reads v0, so v0 lives on almost to the second access, and computing the sum from
    // it again needs no register in between. The numbers stay below 1000, the name of the last
    // result.
    for (int i = 3; i < 3 + between; ++i)
      text += "v" + std::to_string(i) + " = V_XOR_B32 v" + std::to_string(i - 1) + ", v0\n";
    ComputeShader shader(family);
    shader.Read(text + "v1000 = DS_READ_B32 v1\nS_ENDPGM");
    EXPECT_FALSE(SCLegalizer(&shader.compiler).Run());
    int found = 0;
    for (const SCInst* inst : shader.compiler.cfg->GetMainEntryBlock()->insts) found += inst->opcode == op::V_ADD_CO_U32;
    EXPECT_EQ(sums, found) << family << " " << between;
  }
}

TEST(Legalizer, SignedSumsSaturate) {
  // The last column is a op b with clamp. 5 - 7 is -2 as a signed difference, which fits, but 0 as
  // an unsigned one; 0x80000000 - 1 stays at the smallest signed number.
  const struct {
    const char* opcode;
    uint32_t a, b, sum;
  } cases[] = {
      {"V_ADD_I32", 0x7FFFFFFF, 1, 0x7FFFFFFF},
      {"V_ADD_I32", 0x80000000, 0xFFFFFFFF, 0x80000000},
      {"V_ADD_I32", 0xFFFFFFFF, 1, 0},
      {"V_SUB_I32", 0x80000000, 1, 0x80000000},
      {"V_SUB_I32", 0x7FFFFFFF, 0xFFFFFFFF, 0x7FFFFFFF},
      {"V_SUB_I32", 5, 7, 0xFFFFFFFE},
      {"V_ADD_U32", 0xFFFFFFFF, 1, 0xFFFFFFFF},
      {"V_SUB_U32", 5, 7, 0},
  };
  for (const auto& c : cases)
    for (uint32_t family = 1; family <= kFamilyCount; ++family) {
      ComputeShader shader(family);
      // v1 is a temporary whose register isn't known beforehand, so its value is moved to the
      // fixed register v[1], where the test looks for it.
      shader.Read("v1 = " + std::string(c.opcode) + " v[0], s[0] {clamp=1}\nv[1] = V_MOV_B32 v1\nS_ENDPGM");
      EXPECT_FALSE(SCLegalizer(&shader.compiler).Run());
      sctest::GiveOwnRegisters(&shader.compiler);
      ASSERT_TRUE(shader.Assemble());
      Executor run(family, shader.client.code);
      for (uint32_t& lane : run.waves[0].vector[0]) lane = c.a;
      run.waves[0].scalar[0] = c.b;
      ASSERT_EQ("", run.Run());
      // Each lane has the same inputs, so one lane is enough.
      EXPECT_EQ(c.sum, run.waves[0].vector[1][7]) << family << " " << c.opcode << " " << c.a << " " << c.b;
    }
}

}  // namespace

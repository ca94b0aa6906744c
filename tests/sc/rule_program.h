// The instructions that a peephole rule looks for, on random operands: a program that a test runs with the rule and
// without it. Operands are drawn until the rule applies to them: what a rule asks for needn't be said twice.
#pragma once

#include <math.h>
#include <string.h>

#include <random>

#include "sc/analysis/uniformity.h"
#include "sc/core/build.h"
#include "sc/core/inst_fields.h"
#include "sc/core/text.h"
#include "sc/judge.h"
#include "sc/peephole/match.h"
#include "sc/target/hw_tables.h"

namespace sctest {

// Builds a random program around one rule and keeps drawing until the matcher accepts it. A call
// sets up the fixed parts once: inputs, addresses and, for a branch, its two sides. Each draw then
// makes the rule's source instructions in order, where later ones read the results of earlier
// ones, and copies what can be seen into vector registers. Operands come from memory whose
// contents `Word` computes. `Word` depends on which floats the last draw put where, so memory has
// to be filled after the call.
class RuleProgram {
 public:
  // `alternative`: the position in the rule's lists of opcodes. An inexact rule may be asked to change nothing.
  RuleProgram(const sc::PeepholePattern& rule, uint32_t alternative, uint32_t seed, bool isExact)
      : rule_(rule), alternative_(alternative), seed_(seed), isExact_(isExact) {}

  void operator()(sc::Compiler* compiler) {
    using namespace sc;
    c_ = compiler;
    // Seeded anew on each call, so that the compile with the rule and the one without it start
    // from the same draws.
    random_.seed(seed_);
    std::string error;
    // The order of these instructions matters: the lines below pick up the lane's number, the
    // buffer and the two memory states by position.
    SCCFG* cfg = ReadCFG(c_, "func main b0 b0\n\nb0 in main:\n  v0 = INPUT_REGISTER\n  s0:16 = INPUT_REGISTER\n"
                             "  %19.0 = INPUT_VALUE\n  %21.0 = INPUT_VALUE\n  S_ENDPGM\n", &error);
    block_ = cfg->GetMainEntryBlock();
    SCInst *lane = block_->GetFirstInst(), *memory = lane->GetNextInst();
    // The inputs are tied to the registers in which they arrive: the lane's number in v0, the
    // buffer from s8 on.
    lane->GetDst()->kind = kind::Vgpr, lane->GetDst()->reg = 0;
    memory->GetDst()->kind = kind::Sgpr, memory->GetDst()->reg = 8;
    memory_ = memory->GetDst();
    localState_ = memory->GetNextInst()->GetDst();
    end_ = block_->GetLastInst();
    globalState_ = end_->GetPrevInst()->GetDst();
    c_->shaderInfo->ldsByteSize = kJudgedBytes;
    if (Is("PatternMulUniformToMulFflVmov")) c_->description()->minVgprStrategy = 1 << SCSavePlainProducts;
    // Before the first draw, because `AddSource` and `SetSource` ask for each instruction whether
    // it makes an address.
    FindAddresses();
    if (IsBranch(kPeepholeOpcodes[rule_.root().opcodes])) AddSides(cfg);
    // Gives each of 64 lanes its own slice of the memory. It must follow `AddSides`, which changes
    // where `Place` puts things, and it is the last instruction that stays: each draw removes
    // everything behind it.
    address_ = Place(Build(c_, op::V_MUL_LO_U32, VectorTemp(), lane, kJudgedBytes / 64))->GetDst();
    cfg->RebuildDominatorsAndLoops();
    constexpr uint32_t kMostDraws = 2000;
    applies = false;
    // Numbers start again from here with each draw, so the program that is kept doesn't depend on
    // how many were thrown away.
    const uint32_t firstId = c_->nextInstId;
    for (uint32_t n = 0; n < kMostDraws; ++n) {
      while (LastPlaced() != address_->def) LastPlaced()->Remove();
      c_->nextInstId = firstId;
      Draw();
      // Computed for each draw, since the instructions are new and a rule may ask which values are
      // the same in all lanes.
      SCDivergenceAnalysis uniformity(c_);
      uniformity.Compute();
      PeepholeMatchContext match;
      // The last source instruction is the one at which the matcher starts. If no draw is
      // accepted, the last program stays and `applies` is false.
      if (PeepholeMatcher(c_, &uniformity).Match(&match, rule_, results_.back()) && match.benefit >= 0) {
        applies = true;
        break;
      }
    }
  }

  // The memory from which operands come: whatever breaks arithmetic, or, for rules that round otherwise, numbers with
  // which each step is exact.
  uint32_t Word(uint32_t at) const {
    // The state is local and made of the seed and the address only, so the same address holds the
    // same word in every run, in whatever order memory is filled.
    uint32_t state = seed_ * 0x9E3779B1 + at;
    const auto random = [&state] {   // a generator with a longer state would take most of the test's time
      uint32_t x = state += 0x9E3779B9;
      x = (x ^ x >> 16) * 0x7FEB352D;
      x = (x ^ x >> 15) * 0x846CA68B;
      return x ^ x >> 16;
    };
    // All lanes' slices have the same layout. So the position within a slice tells which load
    // reads the word and whether it is part of a float.
    const uint32_t slot = at % (kJudgedBytes / 64) / 4;
    if (numbers_ != Numbers::Any && elements_[slot]) {
      const uint32_t bytes = elements_[slot];
      // Numbers of 8 bytes begin at even slots, as `Load` aligns them. The lower half of such
      // small numbers is zero: 15 is 0x402E0000 in the upper half and 0 in the lower one.
      if (bytes == 8 && !(slot % 2)) return 0;   // of a number that its upper half tells
      return Number(random(), bytes) >> (bytes == 8 ? 32 : 0);
    }
    static constexpr uint32_t kExtremes[] = {0,          1,          0xFFFFFFFF, 0x7FFFFFFF, 0x80000000, 0x3F800000,
                                             0xBF800000, 0x7F800000, 0xFF800000, 0x7FC00000, 0x00000001, 0x80000001,
                                             31,         32,         0x3C003C00, 0x80008000, 0x0000FFFF, 0xFFFF0000,
                                             5,          0xFFFFFFFB};
    // A quarter each: values at the edges, numbers below 64, multiples of an eighth from -250 to
    // 250, and any bits at all.
    const uint32_t kind = random() % 4;
    if (kind == 0) return kExtremes[random() % std::size(kExtremes)];
    if (kind == 1) return random() % 64;
    if (kind == 2) return Bits(float(int32_t(random() % 4001) - 2000) / 8);
    return random();
  }

  // Also true for some exact rules: those with roots, exponentials or legacy products get tame
  // numbers as well.
  bool MayRoundOtherwise() const { return numbers_ != Numbers::Any; }

  bool applies = false;   // no operands were found to which the rule does: there is nothing to see

 private:
  static constexpr uint32_t kStride = 16;

  // A rule's variable. `operand` is null until the first use draws it, and `subloc` is the byte at
  // which the variable starts within that operand.
  struct Value {
    sc::SCOperand* operand = nullptr;
    uint32_t subloc = 0;
  };

  // What numbers floats are: any; whole ones; or powers of 4, of which chips know roots, reciprocals and logarithms.
  enum class Numbers { Any, Whole, Powers };
  static Numbers NumbersFor(const sc::PeepholePattern& rule, uint32_t alternative, bool isExact) {
    using namespace sc;
    // Legacy operations ask for whole numbers but let the search go on, because another source
    // instruction may still need powers of 4, which is the stricter demand and ends it.
    Numbers numbers = isExact ? Numbers::Any : Numbers::Whole;
    for (uint32_t k = 0; k < rule.sourceCount; ++k)
      switch (kPeepholeOpcodes[rule.source(k).opcodes + (rule.source(k).opcodeCount > 1 ? alternative : 0)]) {
        case op::V_EXP_F16:
        case op::V_SIN_F16:
        case op::V_COS_F16:
        case op::V_SQRT_F16:
        case op::V_RSQ_F16:
        case op::V_EXP_F32:
        case op::V_LOG_F32:
        case op::V_SQRT_F32:
        case op::V_SQRT_F64:
        case op::V_COS_F32: case op::V_SIN_F32: return Numbers::Powers;
        // These may change a NaN or the sign of a zero.
        case op::V_MUL_LEGACY_F32: case op::V_MAX_LEGACY_F32: case op::V_MIN_LEGACY_F32: case op::V_MAD_LEGACY_F32:
          numbers = Numbers::Whole;
      }
    return numbers;
  }
  uint64_t Number(uint32_t random, uint32_t bytes) const {
    // Gives -2, 0 or 2, hence 1/4, 1 or 4, whose roots and logarithms are exact.
    const int32_t power = 2 * int32_t(random % 3) - 2;
    const double value = numbers_ == Numbers::Powers ? ldexp(1, power) : random % (bytes == 2 ? 5 : 15) + 1;
    uint64_t bits;
    memcpy(&bits, &value, 8);
    if (bytes == 8) return bits;
    if (bytes == 4) return Bits(float(value));
    // Takes the upper ten fraction bits and moves the exponent from a bias of 1023 to one of 15: 5
    // becomes 0x4500. Both halves of the word get it, so either one can be read.
    const uint32_t half = (bits >> 42 & 0x3FF) | ((bits >> 52 & 0x7FF) - 1023 + 15) << 10;
    return half | half << 16;
  }

  // Which of two NaNs comes out depends on the order of sources, which constants change. So they are none.
  uint64_t NaNBits(uint64_t value) const {
    if (!element_) return 0;
    const uint32_t fraction = element_ == 2 ? 10 : element_ == 4 ? 23 : 52;
    // All exponent bits: for 4 bytes 0x80000000 - 0x00800000 = 0x7F800000.
    const uint64_t infinity = (uint64_t(1) << (8 * element_ - 1)) - (uint64_t(1) << fraction);
    // Returns the bits that the caller clears. A NaN loses its whole fraction and becomes an
    // infinity: 0x7FC00000 turns into 0x7F800000. Other values outside that range are left alone.
    return (value & infinity) == infinity ? (uint64_t(1) << fraction) - 1 : 0;
  }

  static uint32_t Bits(float f) {
    uint32_t bits;
    memcpy(&bits, &f, 4);
    return bits;
  }
  // Each call moves the generator on, so one more or one less changes all that is drawn behind it.
  // `n` must not be 0.
  uint32_t Below(uint32_t n) { return random_() % n; }

  bool Is(const char* name) const { return !strncmp(rule_.name, name, strlen(name)); }  // it begins like that

  void Draw() {
    using namespace sc;
    // Everything that the last draw left is forgotten first. `constants_` begins with a 0, so that
    // `Constant` has an older one to choose from in every case.
    variables_.assign(rule_.variableCount, {});
    constants_.assign(1, 0);
    results_.clear();
    words_ = 0;
    hasPointer_ = false;
    isHalves_ = Below(4) == 0;
    // Modes for the whole program: half of the time the usual one, otherwise any of the four.
    roundMode_ = Below(2) ? 1 : 1 + Below(4);
    denormMode_ = Below(2) ? 0 : Below(2) ? 1 : 4;   // 0: as the compiler chooses
    halfMode_ = 1 + Below(2);
    isAlike_ = Below(4) == 0;
    // In the rule's order, because an operand may be the result of an instruction before it.
    for (uint32_t i = 0; i < rule_.sourceCount; ++i) AddSource(rule_.source(i));
    if (Is("PatternReassociate")) AddTwin();
    // Results go to v40 and up, clear of the twin's registers from 30 on and of v39, which tells
    // the way at a branch.
    uint32_t reg = 40;
    const bool isSeenWhole = Below(2);
    for (uint32_t t = 0; t < rule_.targetCount; ++t)
      for (uint32_t d = 0; d < rule_.target(t).resultCount; ++d) {
        const PeepholeResult& result = kPeepholeResults[rule_.target(t).results + d];
        // The last source instruction's result is copied whenever the rule takes it over. Results
        // of earlier ones are copied half of the time only, so that the rule also meets values
        // that nobody else reads.
        if (!result.takesOver || (result.index + 1 < rule_.sourceCount && Below(2))) continue;
        const uint32_t size = SCOpcodeTable::Get(kPeepholeOpcodes[rule_.target(t).opcodes]).dstSize;
        // Often only a part is looked at, 4 bytes or 2, which leaves a rule free to change the
        // rest; 16 means all of it.
        Observe(ReadAsAsked(results_[result.index]->GetDst(result.position)),
                !isSeenWhole && size <= 4 ? Below(4) ? 4 : 2 : 16, &reg);
      }
  }

  // Some rules ask who reads the result.
  sc::SCOperand* ReadAsAsked(sc::SCOperand* result) {
    using namespace sc;
    // `Is` compares beginnings, and the next name is the beginning of this one, so the longer name
    // has to be asked for first.
    if (Is("PatternPackMadF16CvtToMadMixF32AllUsesCube"))
      return Place(Build(c_, op::V_CUBEMA_F32, VectorTemp(), result, 1, result))->GetDst();
    if (Is("PatternPackMadF16CvtToMadMixF32"))
      return Place(Build(c_, op::MERGE, VectorTemp(2), result, result))->GetDst();
    if (Is("PatternCvtu32f32UniformToCvtu32f32FflVmov") || Is("PatternMulUniformToMulFflVmov")) {
      // A chain of five additions that all read the result, so that it has several readers and
      // each of them counts for what is seen.
      SCInst* sum = Place(Build(c_, op::V_ADD_CO_U32, VectorTemp(), MaskTemp(), result, 1));
      for (uint32_t i = 0; i < 4; ++i)
        sum = Place(Build(c_, op::V_ADD_CO_U32, VectorTemp(), MaskTemp(), result, sum));
      return sum->GetDst();
    }
    return result;
  }

  // A second product that becomes the same as the first one when its factors are exchanged.
  void AddTwin() {
    using namespace sc;
    const SCInst *product = results_[0], *last = results_[1];
    // The position of the last instruction's source that isn't the product: 1 if the product comes
    // first, otherwise 0.
    const uint32_t other = last->GetSrc(0) == product->GetDst();
    // One factor is taken from the first product, either of them, and the other is new.
    SCInst* twin = Place(Build(c_, product->opcode, VectorTemp(), SrcOf(product, Below(2)), Load(kind::VectorTemp, 4)));
    SCInst* reader = Place(Build(c_, last->opcode, VectorTemp(), twin, SrcOf(last, other)));
    if (last->GetSrcCount() > 2) reader->CopySrcFrom(2, 2, last);
    uint32_t reg = 30;
    Observe(reader->GetDst(), 4, &reg);
  }

  static bool IsBranch(uint32_t opcode) { return opcode == sc::op::IF_TRUE || opcode == sc::op::IF_FALSE; }

  // The rule's branch stands at the end of the block. Which way each lane went is seen behind it.
  void AddSides(sc::SCCFG* cfg) {
    using namespace sc;
    const IfThenElse* region = cfg->CreateIfThenElse(block_, end_);
    SCInst* sides[2];
    // One side sets 1 and the other 2; the phi behind them brings the number to v39, where it
    // shows which way a lane went.
    for (uint32_t i = 0; i < 2; ++i)
      region->entry->succs[i]->Append(sides[i] = Build(c_, op::V_MOV_B32, VectorTemp(), 1 + i));
    SCInst* way = Build(c_, op::PHI, VectorTemp(), sides[0], sides[1]);
    region->exit->Append(way);
    region->exit->Append(Build(c_, op::V_MOV_B32, Register{kind::Vgpr, 4, 39}, way));
    // Without an end, `Place` appends to the entry block, so what is placed last, the rule's
    // branch, closes it.
    block_ = region->entry, end_ = nullptr;
  }

  sc::SCInst* LastPlaced() { return end_ ? end_->GetPrevInst() : block_->GetLastInst(); }
  sc::SCInst* Place(sc::SCInst* inst) {
    if (end_) block_->InsertBefore(end_, inst);
    else block_->Append(inst);
    return inst;
  }

  // A value of so many bytes that no step knows.
  sc::SCOperand* Load(uint32_t kind, uint32_t size) {
    using namespace sc;
    if (kind == kind::MaskTemp || kind == kind::Mask64) {
      // The lowest bit of a loaded word decides for each lane. If all operands are to be alike,
      // that word is a scalar and the whole mask is the same.
      SCInst* value =
          Place(Build(c_, op::V_AND_B32, VectorTemp(), Load(isAlike_ ? kind::ScalarTemp : kind::VectorTemp, 4), 1));
      return Place(Build(c_, op::V_CMP_U32, MaskTemp(), 0, value, CondNotEqual))->GetDst();
    }
    // Three dwords are never loaded: 12 bytes take four.
    const uint32_t dwords = size <= 4 ? 1 : size <= 8 ? 2 : 4;
    words_ += words_ % dwords;   // which is 0 or 1 here
    const uint32_t offset = 4 * words_;
    // Notes for `Word` what kind of number stands in each slot. The index wraps round, so long
    // programs reuse slots.
    for (uint32_t d = 0; d < dwords; ++d) elements_[words_++ % std::size(elements_)] = element_;
    constexpr uint32_t kVector[] = {0, op::BUFFER_LOAD_DWORD, op::BUFFER_LOAD_DWORDX2, 0, op::BUFFER_LOAD_DWORDX4};
    // Scalar loads have one opcode for all sizes, as the destination tells how much is loaded. The
    // zeros stand for counts that don't occur.
    constexpr uint32_t kScalar[] = {0, op::S_BUFFER_LOAD_DWORD, op::S_BUFFER_LOAD_DWORD, 0, op::S_BUFFER_LOAD_DWORD};
    // Scalars are read at the bare offset, which is the slice of lane 0; vectors add `address_`
    // and get a different value in each lane.
    if (kind == kind::ScalarTemp || kind == kind::Sgpr)
      return Place(Build(c_, kScalar[dwords], ScalarTemp(dwords), memory_, offset, 0))->GetDst();
    return Place(Build(c_, kVector[dwords], VectorTemp(dwords), address_, 0, memory_,
                       Set(&SCInstMemBuf::immOffset, offset)))
        ->GetDst();
  }

  void AddSource(const sc::PeepholeInst& wanted) {
    using namespace sc;
    const uint32_t opcode = kPeepholeOpcodes[wanted.opcodes + (wanted.opcodeCount > 1 ? alternative_ : 0)];
    SCInst* inst = SCInst::Create(c_, opcode);
    // Has to be known before the operands are drawn: loads, constants and variables all choose
    // their numbers by it.
    element_ = ElementOf(opcode);
    if (inst->IsVectorAlu()) SetModes(inst->AsVectorAlu(), wanted.free.fields);
    if (SCInstVectorAluDPP* move = inst->As<SCInstVectorAluDPP>()) SetExchange(move, wanted.free.fields);
    // After the random modes, so that what the rule demands of a field wins over what was drawn.
    for (uint32_t f = 0; f < wanted.fieldCount; ++f) {
      const PeepholeField& field = kPeepholeFields[wanted.fields + f];
      kInstFields[field.row].Set(inst, field.value);
    }
    if (inst->IsCompare() && wanted.free.fields & 1)
      SetCondition(inst, 1 + Below(inst->row().srcType == SCTypeFloat ? 12 : 6));
    if (opcode == op::DS_SWIZZLE_B32)
      inst->As<SCInstDataShare>()->offset0 = Below(2) ? 0x8000 + Below(256) : Below(0x8000);
    if (IsAccess(inst)) AddAccessResults(inst, wanted);
    else for (uint32_t d = 0; d < wanted.resultCount && !IsBranch(opcode); ++d) {
      const bool isMask = d ? true : inst->HasMaskDst() || inst->row().dstSize == SCOpcodeTable::kMaskSize;
      // Offset and width add up to at most 31, so the field never leaves its dword, and the index
      // stays within the 16 bytes of the descriptor.
      if (SCInstDescriptorInfo* field = inst->As<SCInstDescriptorInfo>())
        field->descriptorSize = 16, field->dwordIndex = Below(4), field->bitOffset = Below(16),
        field->bitWidth = 1 + Below(16);
      // A merge can make a scalar or a vector; its reader decides. Reading the first lane is a
      // vector instruction with a scalar result.
      const bool isVector = opcode == op::DESCRIPTOR_BFE ? true
                            : opcode == op::MERGE        ? !HasScalarReader(results_.size())
                            : opcode == op::LANE_ID      ? true
                                                         : inst->IsVector() && opcode != op::V_READFIRSTLANE_B32;
      const bool isIndex = results_.empty() && kPeepholeOpcodes[rule_.root().opcodes] == op::S_MOVRELS_B32;
      const uint32_t k = isMask     ? kind::MaskTemp
                         : isVector ? kind::VectorTemp
                         : isIndex  ? kind::M0Temp
                                    : kind::ScalarTemp;
      // Temporaries take at least a whole register, even if the instruction writes only half of
      // it.
      inst->SetDstRegSized(d, k, c_->NewRegister(k), isMask ? 8 : std::max(inst->GetDstSize(d), 4u));
    }
    uint32_t count = wanted.operandCount;
    // Exchanges between lanes always get all their operands. Elsewhere optional ones are dropped
    // from the end, three times out of four each, so that short forms are common.
    if (inst->IsDpp()) count = opcode == op::V_DPP_OP2_B32 || opcode == op::V_DPP_OP2_F32 ? 6 : 5;
    else
      while (!IsAccess(inst) && count && kPeepholeOperands[wanted.operands + count - 1].optional && Below(4)) --count;
    for (uint32_t i = 0; i < count; ++i) SetSource(inst, i, wanted, kPeepholeOperands[wanted.operands + i]);
    // Only the first two instructions take part, and only if the rule leaves open how a source is
    // extended.
    if (isHalves_ && results_.size() < 2 && inst->row().srcType != SCTypeFloat &&
        wanted.free.IgnoresSource(0, SCMatchMasks::Extend))
      ReadHalves(inst);
    if (inst->row().keepsHalf && c_->targetInfo->HasSubDwordFeature(SubDwordHalves)) {
      inst->dstWidth = 2;   // what it leaves as it is must be clear
      inst->SetSrcImm(count, 0);
    }
    if (opcode == op::MERGE) {
      // The size is known only once the sources are set: parts of 4 and 8 bytes make 12, and
      // smaller parts count as 4.
      uint32_t size = 0;
      for (uint32_t i = 0; i < count; ++i) size += std::max<uint32_t>(inst->src(i).size, 4);
      inst->SetDstRegSized(0, inst->GetDst()->kind, inst->GetDst()->reg, size);
    }
    // Placed after its operands were made, so their loads stand before it. Until this line
    // `results_.size()` is the position of the instruction in the rule, which the functions for
    // operands rely on.
    results_.push_back(Place(inst));
  }

  // How lanes exchange values, and what is done to them then.
  void SetExchange(sc::SCInstVectorAluDPP* move, uint64_t open) {
    using namespace sc;
    // Kind 2 three times out of four; kind 1 only where the chip has it; otherwise 0, for which
    // the next line keeps the direction at 0.
    if (open >> 34 & 1) move->controlKind = Below(4) ? 2 : Below(2) && c_->targetInfo->HasDppFeature(DppWholeWave);
    if (open >> 35 & 1) move->direction = move->controlKind ? Below(4) : 0;
    if (!(open >> 49 & 1)) return;
    constexpr uint32_t kOperations[] = {op::V_NOT_B32, op::V_FLOOR_F32, op::V_XOR_B32, op::V_ADD_F32};
    // The four opcodes follow one another, so their distance from the first picks the operation.
    move->aluOpcode = kOperations[move->opcode - op::V_DPP_OP1_B32];
  }
  uint32_t Amount(const sc::SCInstVectorAluDPP* move) {
    // A shift of kind 2 is at least 1 and at most 15, so that some lanes of a group of 16 always
    // find a partner and some don't.
    return move->controlKind == 0 ? Below(256) : move->controlKind == 2 ? 1 + Below(15) : 0;
  }
  // Those that find no other lane in the exchange.
  sc::SCOperand* MissingLanes(const sc::SCInstVectorAluDPP* move) {
    using namespace sc;
    // Kind 1 moves by one across all 64 lanes, the other by source 3 within groups of 16. Source 3
    // must therefore be set already.
    const uint32_t amount = move->controlKind == 1 ? 1 : move->GetSrc(3)->immLow,
                   count = move->controlKind == 1 ? 64 : 16;
    SCInst* lane = Place(Build(c_, op::LANE_ID, VectorTemp()));
    if (count == 16) lane = Place(Build(c_, op::V_AND_B32, VectorTemp(), lane, 15));
    const bool isRight = move->direction == 1;
    // With an amount of 3 and 16 lanes, lanes 0 to 2 are missing for direction 1, and lanes 13 to
    // 15 for the other one.
    return Place(Build(c_, op::V_CMP_U32, MaskTemp(), lane, isRight ? amount : count - amount,
                       isRight ? CondLess : CondGreaterEqual))->GetDst();
  }

  // What is moved is for the rule's arithmetic.
  uint32_t ElementOf(uint32_t opcode) const {
    using namespace sc;
    const SCOpcodeTable::Row& row = SCOpcodeTable::Get(opcode);
    if (row.srcType == SCTypeFloat) return SCOpcodeTable::GetSrcElementSize(opcode);
    // A move has no number type of its own. It takes that of the rule's last instruction, so that
    // floats which are only passed on are tame as well.
    if (row.kind != SCInstKind::VectorMove && opcode != op::V_MOV_B32 && opcode != op::V_MOV_B64 &&
        opcode != op::V_CNDMASK_B32)
      return 0;
    const uint32_t root = kPeepholeOpcodes[rule_.root().opcodes + (rule_.root().opcodeCount > 1 ? alternative_ : 0)];
    if (rule_.root().free.fields >> 7 & 1) return row.dstSize;   // it clamps floats
    return SCOpcodeTable::Get(root).srcType == SCTypeFloat ? SCOpcodeTable::GetSrcElementSize(root) : 0;
  }

  // Mostly, all instructions of a program have the same modes.
  void SetModes(sc::SCInstVectorAlu* alu, uint64_t open) {
    using namespace sc;
    // Seven times out of eight an instruction gets the program's mode, so that most rules find
    // equal modes, and some meet different ones.
    const auto choose = [this](uint32_t usual, uint32_t other) { return Below(8) ? usual : other; };
    if (open >> 6 & 1 && alu->row().usesRoundMode) alu->roundMode = choose(roundMode_, 1 + Below(4));
    if (open >> 52 & 1 && alu->UsesF16Mode()) alu->highHalfMode = choose(halfMode_, 1 + Below(2));
    const uint32_t denormMode = choose(denormMode_, 1 + Below(4));
    // 0 leaves the mode as the compiler set it.
    if (open >> 5 & 1 && denormMode && c_->targetInfo->IsSpecialFlagOpcode(alu->opcode)) alu->denormMode = denormMode;
    if (open >> 4 & 1 && alu->CanScaleResult()) alu->outputModifier = int32_t(Below(4)) - 1;
    if (open >> 7 & 1 && (alu->CanClampResult() || alu->opcode == op::V_MOV_B16 || alu->opcode == op::V_MOV_B64))
      alu->clamp = Below(2);
  }

  // Who reads what the rule's source instruction k computes, or takes its place, tells where that lies.
  bool HasScalarReader(uint32_t k) {
    using namespace sc;
    const auto isScalar = [this](const PeepholeInst& inst) {
      // The instruction is made only to be asked for its kind; it is never placed in a block.
      return SCInst::Create(c_, kPeepholeOpcodes[inst.opcodes])->IsScalarAlu();
    };
    for (uint32_t i = k + 1; i < rule_.sourceCount; ++i)
      for (uint32_t j = 0; j < rule_.source(i).operandCount; ++j) {
        const PeepholeOperand& operand = kPeepholeOperands[rule_.source(i).operands + j];
        if (operand.what == PeepholeOperand::SourceResult && operand.index == k) return isScalar(rule_.source(i));
      }
    // Nobody in the rule reads it, so the rule's last new instruction takes its place and tells
    // the kind.
    return isScalar(rule_.target(rule_.targetCount - 1));
  }

  void SetCondition(sc::SCInst* inst, uint32_t condition) {
    if (auto* compare = inst->As<sc::SCInstVectorOpc>()) compare->condition = condition;
    if (auto* compare = inst->As<sc::SCInstScalarOpc>()) compare->condition = condition;
  }

  void SetSource(sc::SCInst* inst, uint32_t i, const sc::PeepholeInst& wanted, const sc::PeepholeOperand& operand) {
    using namespace sc;
    uint32_t size = operand.size;
    // The rule's own size comes first; without one, masks have 8 bytes, and other sources what the
    // instruction takes, or 4 if it sets no limit.
    if (!size) size = inst->IsSrcLaneMask(i) ? 8 : inst->GetSrcSizeLimit(i) ? inst->GetSrcSizeLimit(i) : 4;
    if (size == 3) size = 4;   // of which 24 bits count
    const bool isMask = inst->IsSrcLaneMask(i);
    switch (operand.what) {
      case PeepholeOperand::Immediate: Immediate(inst, i, kPeepholeImmediates[operand.value], size); break;
      case PeepholeOperand::SourceResult:
        inst->SetSrcFull(i, results_[operand.index]->GetDst(operand.position), operand.subloc,
                         operand.size ? operand.size
                         : size == 2  ? 2
                                      : SizeOf(results_[operand.index]->GetDst(operand.position),
                                              inst->IsFlatBase() ? 0 : inst->GetSrcSizeLimit(i)));
        break;
      default: {
        Value& value = variables_[operand.index];
        // Drawn at the first use only. Where the rule names the variable again, the same operand
        // comes back, which is what makes the two places match.
        if (!value.operand) {
          if (inst->Is<SCInstDescriptorInfo>()) {
            inst->SetSrc(i, value.operand = memory_);
            return;
          }
          if (IsScalarLoad(inst) && i) {
            value.operand = ConstantOperand(4 * Below(64), 4);
            inst->SetSrc(i, value.operand);
            return;
          }
          // Address parts have their own source of small numbers. `AccessSource` may return null
          // for an optional operand, and then the source isn't set at all.
          if (IsAccess(inst) || makesAddress_[results_.size()]) {
            value.operand = IsAccess(inst) ? AccessSource(inst, i, operand) : AddressPart(size, operand);
            if (value.operand && value.operand->IsImm()) Immediate(inst, i, value.operand->imm, size);
            else if (value.operand) inst->SetSrc(i, value.operand);
            return;
          }
          // What other lanes read has to be a vector and no constant, or the exchange couldn't be
          // seen.
          const bool isExchanged = (inst->opcode == op::V_RECEIVELANE_B32 && i == 0) || inst->IsDpp();
          if (inst->IsDpp() && i == 3) {
            value.operand = ConstantOperand(Amount(inst->As<SCInstVectorAluDPP>()), 4);
            inst->SetSrc(i, value.operand);
            return;
          }
          if (isMask && Is("PatternAluOtherToAluOtherBoundsOff")) {
            value.operand = MissingLanes(results_[0]->As<SCInstVectorAluDPP>());
            inst->SetSrc(i, value.operand);
            return;
          }
          if (inst->opcode == op::V_CVT_F16_I16 && Is("PatternExpMulF16ToLdexp")) {   // a power that halves hold
            value.operand = Place(Build(c_, op::V_AND_B32, VectorTemp(), Load(kind::VectorTemp, 4), 7))->GetDst();
            inst->SetSrcFull(i, value.operand, 0, 2);
            return;
          }
          const bool mayBeConstant = inst->IsAlu() && !isMask && !operand.kinds[0] && !isExchanged && !mixes_;
          // A constant where the rule wants one, and one time in eight where it would accept any
          // operand.
          if (operand.what == PeepholeOperand::AnyImmediate || (mayBeConstant && Below(8) == 0)) {
            value.operand = new (c_->compileArena()) SCOperand();
            value.operand->kind = kind::Imm, value.operand->size = size,
            value.operand->imm = Constant(size, operand.what == PeepholeOperand::AnyImmediate);
            if (!inst->IsCompare()) value.operand->imm &= ~NaNBits(value.operand->imm);
            if (inst->opcode == op::V_RECEIVELANE_B32) value.operand->imm &= 63;   // the number of a lane
          } else {
            uint32_t kind = isMask                         ? kind::MaskTemp
                            : isExchanged                  ? kind::VectorTemp
                            : inst->IsScalar() || isAlike_ ? kind::ScalarTemp
                                                           : kind::VectorTemp;
            // A kind that the rule names goes before the one that was chosen.
            if (operand.kinds[0]) kind = operand.kinds[0];
            value = Variable(kind, size, inst->row().srcType != SCTypeFloat && !(element_ && numbers_ != Numbers::Any));
          }
        }
        if (value.operand->IsImm()) Immediate(inst, i, value.operand->imm, size);
        else if (IsAccess(inst)) inst->SetSrc(i, value.operand);
        else SetPart(inst, i, value, size, operand, wanted.free.IgnoresSource(i, SCMatchMasks::Extend));
      }
    }
    if (!inst->IsVectorAlu()) return;
    const bool isMove = inst->opcode == op::V_MOV_B16 || inst->opcode == op::V_MOV_B32 || inst->opcode == op::V_MOV_B64;
    const bool isFloat = inst->row().srcType == SCTypeFloat || isMove;  // a move may change a float's sign
    const auto choose = [&](bool rules, SCMatchMasks::SourceBit bit) {
      // Signs and absolute values that the rule leaves open are set half of the time. With powers
      // of 4 no sign is added, as roots and logarithms of negative numbers would give NaNs.
      return rules || (isFloat && (numbers_ != Numbers::Powers || bit != SCMatchMasks::Negate) &&
                       wanted.free.IgnoresSource(i, bit) && Below(2));
    };
    if (choose(operand.negate, SCMatchMasks::Negate)) inst->SetSrcNeg(i, true);
    if (choose(operand.absolute, SCMatchMasks::Absolute)) inst->SetSrcAbs(i, true);
    if (operand.extend) inst->SetSrcExtend(i, operand.extend);
  }

  // The first instruction reads the lower halves of words, the second one the upper halves.
  void ReadHalves(sc::SCInst* inst) {
    for (uint32_t i = 0; i < 2 && i < inst->GetSrcCount(); ++i) {
      // The second instruction takes over the first one's sources, so both work on the same words.
      const sc::SCSource low = results_.empty() ? inst->src(i) : results_[0]->src(i);
      if (low.opnd->IsConstant() || low.opnd->size < 4) continue;
      // The start of the word plus 0 for the first instruction and plus 2 for the second, two
      // bytes each.
      inst->SetSrcFull(i, low.opnd, (low.subloc & ~3) + 2 * results_.size(), 2, 1);
    }
  }

  // Of a value, as much as an instruction takes.
  static uint32_t SizeOf(const sc::SCOperand* value, uint32_t limit) {
    // A limit below 4, including 0 for none, leaves the value's full size.
    return limit >= 4 ? std::min<uint32_t>(value->size, limit) : value->size;
  }

  // All of the variable, or bytes of it where the rule doesn't mind how they are extended.
  void SetPart(sc::SCInst* inst, uint32_t i, const Value& value, uint32_t size, const sc::PeepholeOperand& operand,
               bool isFree) {
    uint32_t subloc = value.subloc + operand.subloc, extend = 0;
    if (isFree && inst->IsVectorAlu() && inst->row().srcType != sc::SCTypeFloat) {
      // One byte at any of four places, or two bytes at 0 or 2. A part smaller than a register
      // then needs one of the two ways to extend it.
      if (!operand.size && size == 4 && Below(2)) size = 1 + Below(2), subloc += size * Below(4 / size);
      if (size < 4) extend = 1 + Below(2);
    }
    inst->SetSrcFull(i, value.operand, subloc, std::min<uint32_t>(size, value.operand->size), extend);
  }

  // ---- Accesses to memory

  static bool IsScalarLoad(const sc::SCInst* inst) { return inst->opcode == sc::op::S_LOAD_DWORD; }
  static bool IsAccess(const sc::SCInst* inst) {
    return inst->IsBuffer() || inst->IsFlatBase() || (inst->IsDataShare() && inst->opcode != sc::op::DS_SWIZZLE_B32);
  }

  // What makes an address computes with numbers so small that it lies in memory.
  void FindAddresses() {
    using namespace sc;
    makesAddress_.assign(rule_.sourceCount, false);
    // From the last instruction backwards: a reader is marked before what it reads, so one pass
    // marks whole chains of additions.
    for (uint32_t k = rule_.sourceCount; k--;) {
      const PeepholeInst& inst = rule_.source(k);
      const SCInst* access =
          SCInst::Create(c_, kPeepholeOpcodes[inst.opcodes + (inst.opcodeCount > 1 ? alternative_ : 0)]);
      for (uint32_t f = 0; f < inst.fieldCount; ++f) {
        const PeepholeField& field = kPeepholeFields[inst.fields + f];
        isProduct_ |= !strcmp(kInstFields[field.row].name, "idxen") && field.value;   // with the stride
      }
      isProduct_ |= access->opcode == op::V_MUL_LO_I32 || access->opcode == op::V_MUL_LO_U32;
      for (uint32_t i = 0; i < inst.operandCount; ++i) {
        const PeepholeOperand& operand = kPeepholeOperands[inst.operands + i];
        // Operand 0 of an access is its address. Of an instruction that is itself part of an
        // address, every operand counts.
        if (operand.what != PeepholeOperand::SourceResult ||
            !(makesAddress_[k] || ((IsAccess(access) || IsScalarLoad(access)) && !i)))
          continue;
        makesAddress_[operand.index] = true;
        // Only the access itself tells what the address is for; instructions further up keep what
        // it said.
        if (!makesAddress_[k])
          access_ = IsScalarLoad(access)    ? ScalarPointer
                    : access->IsBuffer()    ? Buffer
                    : access->IsDataShare() ? Local
                                            : Pointer;
      }
    }
  }

  // A value, if any, stands before the new state of the memory.
  void AddAccessResults(sc::SCInst* inst, const sc::PeepholeInst& wanted) {
    using namespace sc;
    uint32_t d = 0;
    const bool mayHaveValue = inst->row().hwInst == hw::none || kHwInsts[inst->row().hwInst].result;
    // Loads must have a value. Atomics that can return the old value do so three times out of
    // four.
    const bool mustHaveValue = inst->IsLoad() || (inst->row().hwInst != hw::none && mayHaveValue);
    if (mustHaveValue || (mayHaveValue && inst->IsAtomic() && Below(4)))
      inst->SetDstRegSized(d++, kind::VectorTemp, c_->NewRegister(kind::VectorTemp), std::max(inst->GetDstSize(0), 4u));
    if (SCInstMemBuf* buffer = inst->As<SCInstMemBuf>()) buffer->knownStride = buffer->idxen && Below(2) ? kStride : 0;
    // The new memory state comes behind the value if there is one, otherwise it is result 0.
    if (!inst->IsLoad()) inst->SetDstRegSized(d, inst->IsDataShare() ? kind::LdsState : kind::UavState, 0, 4);
    for (uint32_t f = 0; f < kInstFieldCount; ++f) {
      const SCInstField& field = kInstFields[f];
      // Only fields that belong to this instruction and that the rule leaves open are drawn.
      if (!field.IsOf(inst) || field.matchBit < 0 || !(wanted.free.fields >> field.matchBit & 1)) continue;
      if (!strcmp(field.name, "atomicKind") && inst->row().hwInst == hw::none) field.Set(inst, AtomicKind(inst));
      if (!strcmp(field.name, "immOffset")) {
        int32_t offset = 4 * Below(Below(2) ? 8 : 1024) + (inst->GetMemReadBytes() == 2 ? 2 * Below(2) : 0);
        const SCInstMemBuf* before = results_.empty() ? nullptr : results_.back()->As<SCInstMemBuf>();
        // Mostly the dword right behind the access before, so that rules which join neighbours
        // find some.
        if (before && Below(8)) offset = before->immOffset + 4;
        // An offset that doesn't fit the encoding isn't set.
        if (inst->CanEncodeOffset(offset)) field.Set(inst, offset);
      }
      if (!strncmp(field.name, "offset", 6))
        field.Set(inst, inst->HasTwoOffsets() ? Below(Below(2) ? 4 : 8) : 4 * Below(Below(2) ? 8 : 1024));
    }
  }

  // Floats have a minimum and a maximum only, and no chip subtracts the other way round in a buffer.
  uint32_t AtomicKind(const sc::SCInst* inst) {
    constexpr uint32_t kKinds[] = {1, 2, 3, 4, 5, 7, 8, 9, 10, 11};
    const bool isFloat = inst->row().srcType == sc::SCTypeFloat || inst->opcode == sc::op::BUFFER_ATOMIC_F32 ||
                         inst->opcode == sc::op::BUFFER_ATOMIC_F64;
    // The first two kinds are the minimum and maximum that floats have.
    return kKinds[Below(isFloat ? 2 : std::size(kKinds))];
  }

  // The buffer, as one of elements.
  sc::SCOperand* Elements() {
    using namespace sc;
    // Puts the stride of 16 into the second word from bit 16 on; the other three words are those
    // of the plain buffer.
    SCInst* stride = Place(Build(c_, op::S_OR_B32, ScalarTemp(), Part(memory_, 4, 4), kStride << 16));
    return Place(Build(c_, op::MERGE, ScalarTemp(4), Part(memory_, 0, 4), stride, Part(memory_, 8, 4),
                       Part(memory_, 12, 4)))
        ->GetDst();
  }

  // The address; for buffers a scalar offset; data; the buffer; the memory's state; on some chips the limit of local
  // memory.
  sc::SCOperand* AccessSource(sc::SCInst* inst, uint32_t i, const sc::PeepholeOperand& operand) {
    using namespace sc;
    const SCInstMemBuf* buffer = inst->As<SCInstMemBuf>();
    const uint32_t count = inst->row().sizedSources;
    if (i == 0) {
      // Set before the call below, since `AddressPart` chooses its numbers by what the address is
      // for.
      access_ = buffer ? Buffer : inst->IsDataShare() ? Local : Pointer;
      return AddressPart(buffer ? std::max(inst->GetSrcSizeLimit(0), 4u) : inst->IsDataShare() ? 4 : 8, operand);
    }
    if (i < count && (buffer || inst->IsFlatBase()) && i == 1) {
      if (!buffer || Below(2)) return ConstantOperand(0, 4);
      // The mask leaves multiples of 4 up to 252, so the offset stays aligned and small.
      return Place(Build(c_, op::S_AND_B32, ScalarTemp(), Load(kind::ScalarTemp, 4), 0xFC))->GetDst();
    }
    if (i < count) return Load(isAlike_ ? kind::ScalarTemp : kind::VectorTemp, std::max(inst->GetSrcSizeLimit(i), 4u));
    if (buffer && i == count) return buffer->idxen ? Elements() : memory_;
    // Counted from behind the sized sources and, for buffers, the descriptor: 0 is the memory's
    // state, 1 the limit of local memory.
    const uint32_t extra = i - count - (buffer != nullptr);
    if (extra == 0 && !(operand.optional && Below(2))) return inst->IsDataShare() ? localState_ : globalState_;
    if (extra == 1 && inst->IsDataShare() && c_->targetInfo->NeedsLdsLimitInit()) {
      SCInst* limit = Place(Build(c_, op::S_MOV_B32, Register{kind::M0Temp}, c_->targetInfo->GetLdsBytesPerCU()));
      return limit->GetDst();
    }
    return nullptr;
  }

  sc::SCOperand* AddressPart(uint32_t size, const sc::PeepholeOperand& operand) {
    using namespace sc;
    if (operand.what == PeepholeOperand::AnyImmediate) {
      const auto number = [&]() -> int64_t {
        if (size == 1) return Below(3);
        if (isProduct_) return 4 * Below(8);
        // Negative and arbitrary constants occur for buffers only; other addresses get small
        // multiples of 4 or powers of two from 4 to 2048.
        switch (Below(access_ == Buffer ? 6 : 4)) {
          case 0: case 1: return 4 * Below(8);
          case 2: return 4 << Below(10);
          case 3: return 4 * Below(1024);
          case 4: return -4 * int32_t(Below(8));
          default: return int32_t(Word(0x20000 + 4 * Below(1000)));
        }
      };
      const bool isPair =
          size == 8 && access_ == Buffer && results_.size() + 1 == rule_.sourceCount;  // index and offset
      // The lower half is the index and the upper half the offset, each drawn for itself.
      return ConstantOperand(isPair ? uint32_t(number()) | uint64_t(number()) << 32 : uint64_t(number()), size);
    }
    // Only the first part of 8 bytes contains the base address. If two did, their sum would lie
    // far outside the memory.
    const bool isPointer = access_ >= Pointer && size == 8 && !hasPointer_;
    hasPointer_ |= isPointer;
    if (access_ == ScalarPointer) {
      SCInst* low = Place(Build(c_, op::S_AND_B32, ScalarTemp(), Load(kind::ScalarTemp, 4), 0x3FC));
      if (isPointer) low = Place(Build(c_, op::S_ADD_U32, ScalarTemp(), low, kJudgedAddress));
      return size <= 4 ? low->GetDst() : Place(Build(c_, op::MERGE, ScalarTemp(2), low, 0))->GetDst();
    }
    const bool isScalar = operand.kinds[0] == kind::ScalarTemp;
    // Multiples of 4 up to 1020, or up to 60 if the part is multiplied: 60 times the stride of 16
    // is still just 960.
    SCInst* offset = Place(Build(c_, op::V_AND_B32, VectorTemp(),
                                 Load(isAlike_ ? kind::ScalarTemp : kind::VectorTemp, 4), isProduct_ ? 0x3C : 0x3FC));
    if (isPointer) offset = Place(Build(c_, op::V_ADD_U32, VectorTemp(), offset, kJudgedAddress));
    if (isScalar) offset = Place(Build(c_, op::V_READFIRSTLANE_B32, ScalarTemp(), offset));
    if (size <= 4) return offset->GetDst();
    // The upper half is 0.
    return Place(Build(c_, op::MERGE, isScalar ? ScalarTemp(2) : VectorTemp(2), offset, 0))->GetDst();
  }

  sc::SCOperand* ConstantOperand(uint64_t value, uint32_t size) {
    sc::SCOperand* operand = new (c_->compileArena()) sc::SCOperand();
    // Bits beyond the size are cut off: for 4 bytes the mask is shifted by 32, for 1 byte by 56.
    // The size must be from 1 to 8.
    operand->kind = sc::kind::Imm, operand->size = size, operand->imm = value & ~uint64_t(0) >> (64 - 8 * size);
    return operand;
  }

  // ---- Constants and variables

  void Immediate(sc::SCInst* inst, uint32_t i, uint64_t value, uint32_t size) {
    if (size == 8) inst->SetSrcImm64(i, value);
    else if (inst->GetSrcSizeLimit(i) == 2 && Below(2)) inst->SetSrcImm16(i, value);
    else inst->SetSrcImm(i, value);
  }
  // Often one that goes with those before it, or what masks, shifts and factors are like.
  uint64_t Constant(uint32_t size, bool mayBeZero) {
    const uint64_t old = constants_[Below(constants_.size())];
    if (numbers_ != Numbers::Any && element_) {
      // Zero, or a constant from before, comes only where the rule asks for a constant, and then
      // one time in eight.
      constants_.push_back(Below(8) || !mayBeZero ? Number(random_(), element_) : Below(2) ? 0 : old);
      return element_ == 2 ? constants_.back() & 0xFFFF : constants_.back();
    }
    constexpr uint32_t kLongest = 15;   // where eight lanes each name another one
    if (rule_.sourceCount > kLongest) {
      constants_.push_back(0);
      // The list has two entries at the first call, so the constants are 7, 6 and so on down to 0:
      // eight lanes, each named once.
      return 9 - constants_.size();
    }
    uint64_t value = Word(0x10000 + 4 * Below(1000));
    // A bit position, half of the time taken from an older constant, so that a mask can fit a
    // shift that was drawn before.
    const uint32_t bits = size == 8 ? 64 : 32, n = Below(2) ? old % bits : Below(bits);
    switch (Below(16)) {
      case 0: value = old; break;
      case 1: value = ~old; break;
      case 2: value = old + 1; break;
      case 3: value = -old; break;
      case 4: value = bits - old; break;
      case 5: value = ~uint64_t(0) << n; break;
      case 6: value = ~(~uint64_t(0) << n); break;
      case 7: value = uint64_t(1) << n; break;
      case 8: value = (uint64_t(1) << n) + 1; break;
      case 9: value = 8 * Below(4); break;
      case 10: value = n; break;
      case 11: value = uint64_t(0xFF) << 8 * Below(4); break;
      case 12: value = uint64_t(0xFFFF) << 16 * Below(2); break;
      case 13: value = Below(2) ? 0x00FF00FF : 0xFF00FF00; break;
      case 14:
        value = 0;
        // Builds four selectors from the top byte down. Way 0 takes bytes in order, such as
        // 0x03020100 if all come from the lower word; way 1 repeats one half; the others mix byte
        // numbers with 12.
        for (uint32_t k = 4, way = Below(4), half = Below(2); k--;)   // bytes that are selected; sometimes in order
          value = value << 8 | (way == 0   ? k + 4 * Below(2)
                                : way == 1 ? k % 2 + 2 * half + 4 * Below(2)
                                : Below(2) ? Below(13)
                                           : 12);
        break;
      default: if (size == 8) value = Below(2) ? uint64_t(int64_t(int32_t(value))) : value << 32;
    }
    constants_.push_back(value);
    // The list keeps the full value, the caller gets what fits. Eight bytes are handled apart
    // because a shift by 64 isn't defined.
    return size == 8 ? value : value & ~(~uint64_t(0) << 8 * size);
  }

  // Often a small number, or what stands behind another variable.
  Value Variable(uint32_t kind, uint32_t size, bool mayMask) {
    using namespace sc;
    if (kind == kind::Sgpr) return {memory_};
    if (kind == kind::VectorTemp && element_ == size && isExact_ && rule_.exactIf && Below(8)) {   // no NaNs
      if (size == 2 && Below(2))
        return {Place(Build(c_, op::V_CVT_PKRTZ_F16_F32, VectorTemp(), Load(kind, 4), Load(kind, 4)))->GetDst()};
      constexpr uint32_t kFromInteger[] = {0, op::V_CVT_F16_U16, op::V_CVT_F32_I32, 0, op::V_CVT_F64_I32};
      const uint32_t opcode =
          kFromInteger[size / 2] + (size == 4 && Below(2) ? op::V_CVT_F32_U32 - op::V_CVT_F32_I32 : 0);
      // A converted integer is never a NaN, which is what an exact rule with a condition may ask
      // for.
      return {Place(Build(c_, opcode, VectorTemp(size == 8 ? 2 : 1), Load(kind, 4)))->GetDst()};
    }
    if (kind == kind::VectorTemp && element_ == size && Below(4) == 0) {   // of which more is known
      constexpr uint32_t kSums[] = {0, op::V_ADD_F16, op::V_ADD_F32, 0, op::V_ADD_F64};
      constexpr uint32_t kProducts[] = {0, op::V_MUL_F16, op::V_MUL_F32, 0, op::V_MUL_F64};
      SCOperand* a = Load(kind, size);
      if (size == 4 && Below(2) && numbers_ != Numbers::Powers) {
        // Three bits with the lowest one set give 1, 3, 5 or 7, a number that can be shown to be
        // neither zero nor negative.
        SCInst* few = Place(Build(c_, op::V_BFE_U32, VectorTemp(), a, 23, 3));
        few = Place(Build(c_, op::V_OR_B32, VectorTemp(), few, 1));
        return {Place(Build(c_, op::V_CVT_F32_U32, VectorTemp(), few))->GetDst()};
      }
      // Products of powers of 4 are powers of 4 again, sums aren't.
      const uint32_t opcode = numbers_ == Numbers::Powers ? kProducts[size / 2] : kSums[size / 2];
      return {Place(Build(c_, opcode, VectorTemp(size == 8 ? 2 : 1), a, Load(kind, size)))->GetDst()};
    }
    if (size == 2 && Below(2))   // the other half of another variable
      for (const Value& other : variables_)
        if (other.operand && other.operand->kind == kind) return {other.operand, other.subloc ^ 2};
    if (size == 2) return {Load(kind, size), Below(4) ? 0 : 2u};
    if (size != 4 || kind == kind::MaskTemp) return {Load(kind, size)};
    const uint32_t choice = Below(8);
    if (choice < 2 && !variables_.empty()) {
      const Value& other = variables_[Below(variables_.size())];
      // Choice 0 takes the lower half of a variable of 8 bytes and choice 1 the upper one, so that
      // two variables can form one wide value.
      if (other.operand && other.operand->kind == kind && other.operand->size == 8) return {other.operand, 4 * choice};
    }
    if (choice == 2 && Below(2))
      for (const Value& other : variables_)
        if (other.operand && other.operand->kind == kind && other.operand->size == 4) return {other.operand};
    if (choice < 4) return {Load(kind, 8), 4 * Below(2)};
    if (choice < 5) return {Load(kind, 4)};
    SCOperand* value = Load(kind, 4);
    if (!mayMask) return {value};
    // Ones in the lowest 0 to 31 bits: 5 gives 31. The upper bits are then known to be zero, which
    // some rules need.
    const uint32_t mask = ~(~0u << Below(32));
    if (kind == kind::ScalarTemp) return {Place(Build(c_, op::S_AND_B32, ScalarTemp(), value, mask))->GetDst()};
    return {Place(Build(c_, op::V_AND_B32, VectorTemp(), value, mask))->GetDst()};
  }

  void Observe(sc::SCOperand* result, uint32_t bytes, uint32_t* reg) {
    using namespace sc;
    // There is nothing to copy from a memory state or a result that is missing.
    if (!result || result->IsSpecialRegKind()) return;
    if (result->kind == kind::VectorTemp && result->size == 8 && bytes > 4 && Below(2))
      result = Place(Build(c_, op::V_ADD_CO_U64, VectorTemp(2), result, result))->GetDst();
    if (result->kind == kind::MaskTemp) {
      // A mask is seen as 0 or 1 in each lane.
      Place(Build(c_, op::V_CNDMASK_B32, Register{kind::Vgpr, 4, int32_t((*reg)++)}, 0, 1, result));
      return;
    }
    // Some chips leave the rest of a register as it is when they write a half.
    const SCInst* load = result->def;
    const bool isHalf = load && load->row().dstSize == 2;
    // A load that fills the upper half has its value at byte 2.
    const uint32_t first = isHalf && load->IsLoad() && kHwInsts[load->row().hwInst].upperHalf ? 2 : 0;
    if (isHalf) bytes = 2;
    bytes = std::min<uint32_t>(result->size, bytes);
    for (uint32_t d = 0; d < bytes; d += 4) {
      const uint32_t size = std::min(bytes - d, 4u);
      // One register for each dword. The counter belongs to the caller, so the next result goes
      // behind this one.
      SCInst* copy =
          Place(Build(c_, op::V_MOV_B32, Register{kind::Vgpr, 4, int32_t((*reg)++)}, Part(result, first + d, size)));
      // A part is extended, so that bits which the rule may change don't reach the register.
      if (size < 4) copy->SetSrcExtend(0, 1);
    }
  }

  // Only a reference is kept, so the rule must outlive the program.
  const sc::PeepholePattern& rule_;
  uint32_t alternative_, seed_;
  const bool isExact_;
  // Computed from the three members above, which therefore have to be declared before it.
  const Numbers numbers_ = NumbersFor(rule_, alternative_, isExact_);
  // One entry for each dword of a lane's slice, written by `Load` and read by `Word`.
  uint8_t elements_[kJudgedBytes / 64 / 4] = {};   // bytes of the floats that stand there; 0: other values
  uint32_t element_ = 0;              // likewise, for operands of the instruction that is made
  uint8_t roundMode_ = 1, denormMode_ = 0, halfMode_ = 1;
  std::mt19937 random_;
  sc::Compiler* c_ = nullptr;
  sc::SCBlock* block_ = nullptr;
  sc::SCInst* end_ = nullptr;         // of the block, or of the program behind a branch
  bool isAlike_ = false;              // all operands are the same in all lanes
  sc::SCOperand *memory_ = nullptr, *address_ = nullptr, *localState_ = nullptr, *globalState_ = nullptr;
  // A literal factor takes the other one's sign, so that a NaN loses it; but not in sums that widen halves.
  const bool mixes_ = sc::SCOpcodeTable::Get(sc::kPeepholeOpcodes[rule_.target(rule_.targetCount - 1).opcodes]).kind ==
                      sc::SCInstKind::VectorOp3Mix;
  // The order counts: `AddressPart` tests for both kinds of pointers with `>= Pointer`.
  enum Access { None, Buffer, Local, Pointer, ScalarPointer } access_ = None;   // what an address is for
  std::vector<bool> makesAddress_;    // by the rule's source instructions
  bool isHalves_ = false;             // two instructions work on the halves of the same words
  bool isProduct_ = false;            // of some parts
  bool hasPointer_ = false;           // one part of an address already is more than an offset
  std::vector<Value> variables_;
  // All that were drawn so far, since new ones are often derived from old ones.
  std::vector<uint64_t> constants_;
  // The source instructions that are finished, in the rule's order.
  std::vector<sc::SCInst*> results_;
  // Dwords of the slice that are given out; the next load starts here, after alignment.
  uint32_t words_ = 0;
};

}  // namespace sctest

// Sets the mode register where instructions ask for another rounding or another treatment of denormals.
//
// Each vector instruction says what it needs; the hardware has one mode for all. We follow it through the program:
//
//     mode at a block's start    the one that all ways in agree on, or none. Where lanes take both sides of an if, the
//                                wave runs through one after the other
//     instruction                bits that it doesn't care about stay as they are; when another one must change, a
//                                write of the mode register goes in front of it
//
// The program starts with the mode that the client sets for it (SCShaderInfo::floatMode). So does each function, and
// its callers find that mode again.
#include "sc/core/inst_classes.h"
#include "sc/core/shader_info.h"
#include "sc/target/target_info.h"
#include "sc/transform/passes.h"

namespace sc {
namespace {

using Mode = SCTargetInfo::FloatMode;

// Bits of Mode::low for one class of floats: the second class has them further up.
constexpr uint32_t kRounding = 3, kKeepInputs = 1 << 4, kKeepResults = 1 << 5;
constexpr uint32_t kModeBits = 0x3FF, kOverflowBit = 1 << 13;

bool Equal(Mode a, Mode b) {
  return !((a.low ^ b.low) & kModeBits) && !((a.high ^ b.high) & kOverflowBit);
}

class FloatModes {
 public:
  explicit FloatModes(Compiler* compiler)
      : compiler_(compiler), target_(compiler->targetInfo),
        program_{compiler->shaderInfo->floatMode, compiler->shaderInfo->modeFlags}, order_(compiler->passArena()),
        atStart_(compiler->passArena()), atEnd_(compiler->passArena()) {}

  void Run() {
    if (SuitsAll()) return;
    const SCCFG* cfg = compiler_->cfg;
    compiler_->cfg->CountPostOrderBlocks(false, order_, false);
    atStart_.Resize(cfg->blockCount);
    atEnd_.Resize(cfg->blockCount);
    for (bool changed = true; changed;) {
      changed = false;
      for (uint32_t i = order_.size(); i-- > 0;) {
        const SCBlock* block = order_[i];
        State& state = atStart_[block->id];
        const State before = state;
        if (block->preds.empty() && block->extraPreds.empty()) state = {Known, program_};
        for (const SCBlock* from : block->preds) Join(state, atEnd_[from->id]);
        for (const SCBlock* from : block->extraPreds) Join(state, atEnd_[from->id]);
        if (state.is == before.is && Equal(state.mode, before.mode)) continue;
        State now = state;
        for (SCInst* inst : block->insts) Follow(inst, now, false);
        atEnd_[block->id] = now;
        changed = true;
      }
    }
    for (SCBlock* block : order_) {
      State now = atStart_[block->id];
      for (SCInst* inst : block->insts) Follow(inst, now, true);
    }
  }

 private:
  // Whether every instruction can run in the mode that the program starts with.
  bool SuitsAll() const {
    for (const SCBlock* block : compiler_->cfg->blocks)
      for (const SCInst* inst : block->insts) {
        const SCInstVectorAlu* alu = inst->AsVectorAlu();
        if (!alu || !IsSensitive(alu)) continue;
        Mode mode = program_;
        Apply(alu, mode);
        if (!Equal(mode, program_)) return false;
      }
    return true;
  }

  enum Knowledge : uint32_t { Unreached, Known, Unknown };
  struct State {
    Knowledge is;
    Mode mode;
  };

  // Only ever less is known, so the walk ends.
  static void Join(State& state, const State& from) {
    if (from.is == Unreached || state.is == Unknown) return;
    if (state.is == Unreached) state = from;
    else if (from.is == Unknown || !Equal(state.mode, from.mode)) state.is = Unknown;
  }

  void Follow(SCInst* inst, State& now, bool write) {
    const SCInstVectorAlu* alu = inst->AsVectorAlu();
    const bool leaves =
        inst->opcode == op::CALL || inst->opcode == op::FUNCTION_EXIT || inst->opcode == op::RETURN;
    if (!leaves && (!alu || !IsSensitive(alu))) return;
    Mode mode = leaves ? program_ : now.mode;
    if (!leaves) Apply(alu, mode);
    if (write && (now.is == Unknown || !Equal(mode, now.mode)))
      target_->EmitFloatModeChange(inst, mode, now.mode, now.is == Known, true);
    now = {Known, mode};
  }

  bool IsSensitive(const SCInstVectorAlu* inst) const {
    const SCOpcodeTable::Row& row = inst->row();
    return target_->IsSpecialFlagOpcode(inst->opcode) || row.usesRoundMode || row.usesIeeeMode || inst->UsesF16Mode() ||
           ScalesFloat(inst);
  }
  static bool ScalesFloat(const SCInstVectorAlu* inst) {
    const uint32_t size = SCOpcodeTable::GetElementSize(inst->opcode);
    return inst->outputModifier && (size == 4 || size == 8);
  }

  static void Put(uint32_t& low, uint32_t floatClass, uint32_t bits, bool on) {
    if (!floatClass) return;
    if (floatClass == 2) bits <<= 2;
    low = on ? low | bits : low & ~bits;
  }

  void Apply(const SCInstVectorAlu* inst, Mode& mode) const {
    const SCTargetInfo::FloatModeClasses classes = target_->GetFloatModeClasses(inst->opcode);
    const bool fraction = inst->opcode == op::V_FRACT_RAW_F32 || inst->opcode == op::V_FRACT_RAW_F64;
    if (inst->row().usesRoundMode && inst->roundMode && classes.dst &&
        !(fraction && inst->roundMode == 4 && target_->IsFennicGeneration())) {
      const uint32_t shift = classes.dst == 2 ? 2 : 0;
      mode.low = (mode.low & ~(kRounding << shift)) | uint32_t(inst->roundMode - 1) << shift;
    }

    // What each denormal mode says of sources and of results: 0 nothing, 1 flush, 2 keep.
    constexpr uint8_t kSources[10] = {0, 1, 2, 1, 2, 0, 0, 0, 1, 2}, kResults[10] = {0, 1, 1, 2, 2, 0, 1, 2, 0, 0};
    const bool honours = target_->IsSpecialFlagOpcode(inst->opcode);
    const uint32_t wanted = honours ? inst->denormMode : 5;
    if (kSources[wanted]) Put(mode.low, classes.src, kKeepInputs, kSources[wanted] == 2);
    if (ScalesFloat(inst) && !inst->IsListedFloatOpcode()) Put(mode.low, classes.dst, kKeepResults, false);
    else if (kResults[wanted]) Put(mode.low, classes.dst, kKeepResults, kResults[wanted] == 2);
    if (const SCInstVectorOp3Mix* mix = honours ? inst->As<SCInstVectorOp3Mix>() : nullptr)
      for (uint32_t i = 0; i < 3; ++i)
        if (uint32_t source = mix->srcDenormMode[i]; source == 8 || source == 9)
          Put(mode.low, mix->src(i).size == 2 ? 2 : 1, kKeepInputs, source == 9);

    if (inst->UsesF16Mode() && inst->highHalfMode)
      mode.high = inst->highHalfMode == 1 ? mode.high | kOverflowBit : mode.high & ~kOverflowBit;
  }

  Compiler* compiler_;
  const SCTargetInfo* target_;
  const Mode program_;               // at the start
  Vector<SCBlock*> order_;           // post order
  Vector<State> atStart_, atEnd_;    // by block id
};

}  // namespace

void SetFloatModes(Compiler* compiler) { FloatModes(compiler).Run(); }

}  // namespace sc

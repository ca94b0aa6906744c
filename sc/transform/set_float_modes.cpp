// Sets the mode register where instructions ask for another rounding or another treatment of denormals.
//
// Each vector instruction says what it needs; the hardware has one mode for all. We follow it through the program:
//
//     mode at a block's start    the one that all ways in agree on, or none. Where lanes take both sides of an if, the
//                                wave runs through one after the other
//     instruction                has the program's mode where it asks for none. Bits that it doesn't care about stay
//                                as they are; when another one must change, a write of the mode register goes in
//                                front of it
//
// The program starts with the mode that the client sets for it (SCShaderInfo::floatMode). So does each function, and
// its callers find that mode again; so do exports of pixels.
#include "sc/analysis/float_modes.h"
#include "sc/core/inst_classes.h"
#include "sc/target/target_info.h"
#include "sc/transform/passes.h"

namespace sc {
namespace {

using Mode = SCTargetInfo::FloatMode;

class ModeSetter {
 public:
  explicit ModeSetter(Compiler* compiler)
      : compiler_(compiler),
        target_(compiler->targetInfo),
        needs_(compiler),
        program_(needs_.program),
        order_(compiler->passArena()),
        atStart_(compiler->passArena()),
        atEnd_(compiler->passArena()) {}

  void Run() {
    if (needs_.AreMetByProgram()) return;
    const SCCFG* cfg = compiler_->cfg;
    compiler_->cfg->CountPostOrderBlocks(order_);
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
        if (state.is == before.is && FloatModeNeeds::Equal(state.mode, before.mode)) continue;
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
  enum Knowledge : uint32_t { Unreached, Known, Unknown };
  struct State {
    Knowledge is;
    Mode mode;
  };

  // Only ever less is known, so the walk ends.
  static void Join(State& state, const State& from) {
    if (from.is == Unreached || state.is == Unknown) return;
    if (state.is == Unreached) state = from;
    else if (from.is == Unknown || !FloatModeNeeds::Equal(state.mode, from.mode)) state.is = Unknown;
  }

  void Follow(SCInst* inst, State& now, bool write) {
    const SCInstVectorAlu* alu = inst->AsVectorAlu();
    const bool leaves = inst->opcode == op::CALL || inst->opcode == op::FUNCTION_EXIT || inst->opcode == op::RETURN ||
                        (inst->IsExport() && compiler_->stage() == SCStagePS);
    if (!leaves && (!alu || !needs_.IsSensitive(alu))) return;
    Mode mode = leaves ? program_ : now.mode;
    if (!leaves) needs_.Apply(alu, mode);
    if (write && (now.is == Unknown || !FloatModeNeeds::Equal(mode, now.mode)))
      target_->EmitFloatModeChange(inst, mode, now.mode, now.is == Known, true);
    now = {Known, mode};
  }

  Compiler* compiler_;
  const SCTargetInfo* target_;
  const FloatModeNeeds needs_;
  const Mode program_;               // at the start
  Vector<SCBlock*> order_;           // post order
  Vector<State> atStart_, atEnd_;    // by block id
};

}  // namespace

void SetFloatModes(Compiler* compiler) { ModeSetter(compiler).Run(); }

}  // namespace sc

// What gives the same in each round of a loop is computed once, in front of it.
//
//     while (i < n) sum += x[i++] / d;        the reciprocal of d, of which a division is made
//
// Only vector operations, scalar loads and loads from local memory move. A load that may not run in vain
// (sc/analysis/movement.h) moves only if it would have run in any case once the loop was entered. Nothing in the loop
// may change local memory then, or wait for others who do. Other scalar code has moved before:
// sc/opt/values/move_code.cpp.
//
// Masks stay in their loop, and what reads them: one that was made outside names lanes that have left. But a select
// makes nothing of these, so it moves, with a compare of its own.
//
// A value that waits in front of a loop takes its registers in the whole of it. So a nest of loops has a limit: the
// registers with which five waves fit, or as many as fitted before.
#include <initializer_list>

#include "sc/analysis/movement.h"
#include "sc/analysis/register_liveness.h"
#include "sc/core/inst_classes.h"
#include "sc/core/switch_list.h"
#include "sc/opt/loops/passes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

constexpr uint32_t kWaves = 5;

class SCLoopInvariant {
 public:
  explicit SCLoopInvariant(SCCFG* cfg)
      : cfg_(cfg),
        compiler_(cfg->compiler),
        dominators_(cfg),
        changesLocal_(compiler_->passArena()),
        room_{Rooms(compiler_->passArena()), Rooms(compiler_->passArena())} {}

  void Run() {
    if (!HasLoops(cfg_)) return;
    cfg_->RebuildDominatorsAndLoops();
    dominators_.Build();
    for (SCBlock* block : cfg_->blocks) {
      const WhileLoop* loop = block->GetInnermostLoop();
      if (!loop || block->IsLoopHeader()) continue;
      for (SCInst *inst = block->GetFirstInst(), *next; inst; inst = next) {
        next = inst->GetNextInst();
        if (const WhileLoop* target = FindTarget(inst, loop)) Hoist(inst, target);
      }
    }
  }

 private:
  using Rooms = Vector<int32_t>;  // by the header of a nest's outermost loop: dwords that are left there

  // ---- Registers

  void MeasureRoom(bool scalar) {
    const SCTargetInfo* target = compiler_->targetInfo;
    Rooms& room = room_[scalar];
    room.Resize(cfg_->blockCount);
    const uint32_t budget = scalar ? target->GetSgprBudget() : target->GetVgprBudget();
    SCRegisterLiveness live(compiler_, scalar);
    for (const FuncRegion* function : cfg_->functions) {
      live.Compute(function);
      live.trackAll = true;
      for (const SCBlock* block : live.blocks()) {
        const WhileLoop* nest = OutermostLoop(block->region);
        if (!nest) continue;
        int32_t& most = room[nest->entry->id];
        const int32_t pressure = live.MostAlive(block);
        most = most > pressure ? most : pressure;
      }
    }
    int32_t limits[kWaves + 1];  // the most registers with which so many waves fit
    for (uint32_t waves = 0; waves <= kWaves; ++waves) {
      limits[waves] = budget > 8 ? budget - 8 : 0;
      while (limits[waves] && WavesWith(limits[waves], scalar) < waves) --limits[waves];
    }
    for (const SCBlock* block : cfg_->blocks) {
      int32_t& value = room[block->id];
      if (!block->IsLoopHeader()) continue;
      const uint32_t waves = WavesWith(value, scalar);
      value = limits[waves < kWaves ? waves : kWaves] - value;
    }
  }

  uint32_t WavesWith(uint32_t count, bool scalar) const {
    return scalar ? compiler_->targetInfo->WavesForSgprs(count) : compiler_->targetInfo->WavesForVgprs(count);
  }

  static const WhileLoop* OutermostLoop(const CFRegion* region) {
    const WhileLoop* outermost = nullptr;
    for (const WhileLoop* loop = InnermostLoop(region); loop; loop = InnermostLoop(loop->parent)) outermost = loop;
    return outermost;
  }

  // ---- What moves, and where to

  // What a select chooses by, if that can be repeated elsewhere.
  static const SCInst* CompareOf(const SCInst* inst) {
    const SCInst* compare = inst->opcode == op::V_CNDMASK_B32 ? inst->GetSrcDefInst(2) : nullptr;
    const bool isPlain = compare && compare->IsCompare() && compare->IsVectorAlu() && compare->GetNumDsts() == 1 &&
                         !(compare->flags & (SCFlagKeep | SCFlagCrossLane)) && !ReachesOtherLanes(compare);
    return isPlain ? compare : nullptr;
  }

  static bool IsLocalLoad(const SCInst* inst) {
    const SCInstDataShareLoad* load = inst->As<SCInstDataShareLoad>();
    return load && !load->gds && !load->memoryOrder && !(inst->flags & (SCFlagKeep | SCFlagCrossLane));
  }
  static bool MayChangeLocalMemory(const SCInst* inst) {
    const SCInstUbufLoad* load = inst->As<SCInstUbufLoad>();
    const bool isAccess = inst->IsDataShare() && !inst->IsLoad() && !ReachesOtherLanes(inst);
    return isAccess || (load && load->lds) || inst->opcode == op::FENCE || inst->opcode == op::S_BARRIER ||
           inst->opcode == op::CALL;
  }
  bool ChangesLocalMemory(const WhileLoop* loop) {
    uint8_t& known = changesLocal_.At(loop->entry->id);
    if (known) return known == 2;
    known = 1;
    for (const SCBlock* block = loop->entry; known == 1; block = block->GetNextBlock()) {
      for (const SCInst* inst : block->insts)
        if (MayChangeLocalMemory(inst)) known = 2;
      if (block == loop->latch) break;
    }
    return known == 2;
  }

  // The outermost loop that it can leave; null: none.
  const WhileLoop* FindTarget(const SCInst* inst, const WhileLoop* loop) {
    const bool isScalarLoad = inst->kind == SCInstKind::ScalarMemLoad, isLocalLoad = IsLocalLoad(inst);
    const bool isLoad = isScalarLoad || isLocalLoad;
    if (isScalarLoad ? !compiler_->IsSwitchOn(Switch::MoveScalarLoads) : !isLocalLoad && !inst->IsVectorAlu())
      return nullptr;
    if (inst->GetNumDsts() != 1 || inst->GetDst()->kind == kind::MaskTemp) return nullptr;
    if (inst->GetDst()->kind != kind::VectorTemp && inst->GetDst()->kind != kind::ScalarTemp) return nullptr;
    uint32_t depth = 0;  // of the innermost loop that something it reads is computed in
    bool readsValues = false;
    const auto isComputedOutside = [&](const SCInst* reader, uint32_t i) {
      const SCOperand* source = reader->GetSrc(i);
      if (!source || source->IsConstant()) return true;
      if (!source->def || source->kind == kind::MaskTemp) return false;
      readsValues = true;
      const WhileLoop *own = source->def->block->GetInnermostLoop(), *common = loop;
      while (own && own->depth > common->depth) own = InnermostLoop(own->parent);
      while (common && own && common != own) {
        if (common->depth > own->depth) common = InnermostLoop(common->parent);
        else own = InnermostLoop(own->parent);
      }
      if (own && common && common->depth > depth) depth = common->depth;
      return true;
    };
    const SCInst* compare = CompareOf(inst);
    for (uint32_t i = 0; i < inst->GetSrcCount(); ++i)
      if (!(compare && i == 2) && !isComputedOutside(inst, i)) return nullptr;
    for (uint32_t i = 0; compare && i < compare->GetSrcCount(); ++i)
      if (!isComputedOutside(compare, i)) return nullptr;
    if (depth >= loop->depth || (!readsValues && !isLoad)) return nullptr;
    if (isLocalLoad ? StandsWhereLanesLack(inst, dominators_) : IsPinned(inst, dominators_)) return nullptr;
    const bool mayRunInVain = !isLoad || MayRunInVain(inst);
    const WhileLoop* target = nullptr;
    for (; loop && loop->depth > depth; target = loop, loop = InnermostLoop(loop->parent)) {
      if (!mayRunInVain && !dominators_.IsDfsAncestor(inst->block, loop->exit)) break;
      if (isLocalLoad && ChangesLocalMemory(loop)) break;
      const SCBlock* entry = loop->entry->preds[0];
      if (loop->entry->preds.size() != 2 || entry == loop->latch || (!mayRunInVain && entry->succs.size() > 1)) break;
    }
    return target;
  }

  void Hoist(SCInst* inst, const WhileLoop* target) {
    const bool scalar = inst->GetDst()->kind == kind::ScalarTemp;
    int32_t added = inst->GetDst()->Dwords();
    for (const SCSource& source : inst->srcs())  // what nobody else reads needn't wait any more
      if (source.opnd && !source.opnd->IsConstant() && source.opnd->uses.size() == 1 &&
          (scalar ? source.opnd->kind == kind::ScalarTemp : source.opnd->kind == kind::VectorTemp))
        added -= source.opnd->Dwords();
    if (added > 0 && !compiler_->IsSwitchOn(Switch::HoistAggressively)) {
      if (room_[scalar].empty()) MeasureRoom(scalar);  // few programs ask for it
      int32_t& room = room_[scalar][OutermostLoop(target)->entry->id];
      if (added > room) return;
      room -= added;
    }
    SCBlock* before = target->entry->preds[0];
    if (const SCInst* compare = CompareOf(inst)) {
      SCInst* own = compare->CloneWithNewRegisters(compiler_->compileArena());
      before->InsertBeforeBranch(own);
      inst->ReplaceSrcOperand(2, own->GetDst());
    }
    inst->TakeOut();
    before->InsertBeforeBranch(inst);
  }

  SCCFG* cfg_;
  Compiler* compiler_;
  SCLoopNest dominators_;
  Vector<uint8_t> changesLocal_;  // by a loop's header: 0 not known, 1 no, 2 yes
  Rooms room_[2];                 // of vector and of scalar registers
};

}  // namespace

void MoveInvariants(Compiler* compiler) { SCLoopInvariant(compiler->cfg).Run(); }

}  // namespace sc
